/*
 * Builds the export window from script statements that the host runs, and returns without waiting
 * for the user. The version to preselect and the boxes to enable come from OzaTavoUserParams,
 * while the button carries a finished OZAExport command as text. Window and layout have to exist
 * before the controls that name them as parent, and the window is shown last, once it is filled.
 */
#include "plugin/exportcommand.h"

#include "plugin/export/exporttexts.h"
#include "plugin/optioncontrols.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/scripttext.h"

using Params = OzaTavoUserParams;

// Joins the menu, its items and the selection into one statement list. The selection goes to the
// end because it can only name an item that was added before. When the stored version is in
// neither list, choice stays empty and no item is selected explicitly.
static MString MakeVersionMenu() {
    const auto chosen = Params::UserParamsRef()->GetStringParam(Params::kExportFileVersion);
    MString menu = "optionMenu -p OZAEXPORTWINDOW -label \"Export to version:\" OZAEXPORTVERSION";
    MString choice;
    for (const char* const* version : {KOZA_OZA6_SUPPORTED_VERSIONS, KOZA_OZA_SUPPORTED_VERSIONS})
        for (; *version; ++version) {
            menu += MString("; menuItem -label ") + QuoteText(*version) + " OZAEXPORTVERSION" + *version;
            if (chosen == *version)
                choice = MString("; optionMenu -e -v ") + QuoteText(*version) + " OZAEXPORTVERSION";
        }
    return menu + choice;
}

/// What the button runs. The choice between everything and the selection holds for this one export.
static MString MakeExportCommand(const MString& fileName) {
    // Read while the window is built, so the button keeps this answer even if the parameter
    // changes afterwards.
    const bool isSelectionOnly = Params::UserParamsRef()->GetBoolParam(Params::kExportSelectionOnly);
    return "OZAExport -f " + QuoteText(fileName) + " -caller \"OZAExportDialog\"" +
           (isSelectionOnly ? " -selectionOnly" : "");
}

MStatus CommandExport::DisplayExportDialog(const MString& fileName) {
    MGlobal::executeCommand("commandEcho -st false");
    if (IsOptionWindowOpen())
        return MStatus::kFailure;

    const Params& params = *Params::UserParamsRef();
    const MString inWindow = "-p OZAEXPORTWINDOW";
    const MString line = "separator -w 280";
    // Gives the parent and the state that a box starts with. For the TIFF box, the -cc statement
    // below then follows each change of the embedding box.
    const auto enabledBy = [&](bool isEnabled) {
        return inWindow + (isEnabled ? " -en true" : " -en false");
    };
    BuildControls({
        MString("window -rtf true -s false -t \"OZA Exporter ") + kPluginVersion +
            "  for Tavo 7.0\" OZAEXPORTWINDOW",
        "columnLayout -p OZAEXPORTWINDOW -w 300 -co \"both\" 10 -rs 5 OZACOLUMNLAYOUT",
        MakeFileLabel(fileName),
        "separator -hr true -st \"none\"",
        line,
        "setParent ..",

        MakeUnitTexts(false),
        line,
        MakeCheckBox(Params::kExportApplyCstKeyRed),
        MakeResamplingRateRow("OZAEXPORTWINDOW", false),
        MakeCheckBox(Params::kExportAnimationOnly, inWindow),
        MakeCheckBox(Params::kExportHardEdges, enabledBy(!params.GetBoolParam(Params::kExportAnimationOnly))),
        MakeCheckBox(Params::kExportConstraints, inWindow),
        MakeCheckBox(Params::kExportCharacter, inWindow),
        MakeCheckBox(Params::kExportEmbedTextures, enabledBy(true)),
        MakeCheckBox(Params::kExportConvert_2Tiff,
                     enabledBy(params.GetBoolParam(Params::kExportEmbedTextures))),
        "checkBox -edit -cc \"checkBox -edit -en `checkBox -q -v OZAEXPORTEMBEDTEXTURES` "
        "OZAEXPORTCONVERT2TIF\""
        " OZAEXPORTEMBEDTEXTURES",
        MakeCheckBox(Params::kAsciiOza, inWindow),
        MakeVersionMenu(),
    });
    BuildButtons("OZAEXPORTWINDOW", "Export", "$OZAExportButtonCommand", MakeExportCommand(fileName));
    // These follow the buttons, so that the window appears complete.
    BuildControls({
        "separator -p OZAEXPORTWINDOW -st \"none\"",
        MakeAboutText("OZAEXPORTWINDOW"),
        "showWindow OZAEXPORTWINDOW",
    });
    return MStatus::kSuccess;
}
