#include "plugin/exportcommand.h"

#include "plugin/export/exporttexts.h"
#include "plugin/optioncontrols.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/scripttext.h"

#include <string>

using Params = OzaTavoUserParams;

static bool IsWindowOpen(const char* window) {
    return Ask<int>(MString("window -ex ") + window).value_or(0) != 0;
}

/// The start and the end of a long name.
static MString MakeFileLabel(const MString& fileName) {
    constexpr std::size_t kLongest = 48, kStart = 3, kEnd = 42;
    const std::string name = fileName.asChar();
    if (name.size() <= kLongest)
        return "File : " + fileName;
    return "File : " + name.substr(0, kStart) + "..." + name.substr(name.size() - kEnd);
}

/// The host's unit of length, in two lines.
static MString MakeUnitTexts() {
    Params::UserParamsRef()->ResetExport();
    const std::string unit = Params::UserParamsRef()->GetMasterUnitStr(false).ToChars();
    const std::size_t end = std::min(unit.find('\n'), unit.size());
    const std::string rest = unit.substr(std::min(end + 1, unit.size()));
    return "text -al \"left\" -label " + QuoteText(" " + unit.substr(0, end)) +
           "; text -al \"left\" -label " + QuoteText(" " + rest);
}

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
    const bool isSelectionOnly = Params::UserParamsRef()->GetBoolParam(Params::kExportSelectionOnly);
    return "OZAExport -f " + QuoteText(fileName) + " -caller \"OZAExportDialog\"" +
           (isSelectionOnly ? " -selectionOnly" : "");
}

MStatus CommandExport::DisplayExportDialog(const MString& fileName) {
    // One window at a time: they share their controls' names.
    MGlobal::executeCommand("commandEcho -st false");
    if (IsWindowOpen("OZAIMPORTWINDOW") || IsWindowOpen("OZAEXPORTWINDOW"))
        return MStatus::kFailure;

    const Params& params = *Params::UserParamsRef();
    const MString inWindow = "-p OZAEXPORTWINDOW";
    const MString line = "separator -w 280";
    const auto enabledBy = [&](bool isEnabled) {
        return inWindow + (isEnabled ? " -en true" : " -en false");
    };
    BuildControls({
        MString("window -rtf true -s false -t \"OZA Exporter ") + kPluginVersion +
            "  for Tavo 7.0\" OZAEXPORTWINDOW",
        "columnLayout -p OZAEXPORTWINDOW -w 300 -co \"both\" 10 -rs 5 OZACOLUMNLAYOUT",
        "text -al \"left\" -label " + QuoteText(MakeFileLabel(fileName)),
        "separator -hr true -st \"none\"",
        line,
        "setParent ..",

        MakeUnitTexts(),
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
        "separator -p OZAEXPORTWINDOW -hr true -st \"none\"",

        "rowLayout -p OZAEXPORTWINDOW -numberOfColumns 4 -columnWidth4 65 75 5 75"
        " -columnAlign 2 \"center\" -columnAlign 4 \"center\""
        " -columnAttach 2 \"both\" 0 -columnAttach 4 \"both\" 0",
        "separator -st \"none\"",
        "$OZAExportButtonCommand = " + QuoteText(MakeExportCommand(fileName)),
        "button -rs false -label \"Export\" -c $OZAExportButtonCommand OZATAVOBUTTON",
        "separator -st \"none\"",
        "button -rs false -label \"Cancel\" -c \"deleteUI -window OZAEXPORTWINDOW\" OZACANCELBUTTON",
        "setParent ..",

        line + " -st \"single\"",
        "text -p OZAEXPORTWINDOW -label \" \" -al \"center\" OZATAVOSTATUS",
        "text -p OZAEXPORTWINDOW -label \" \" -al \"center\" OZATAVOPROGRESSMETER",
        line + " -st \"single\"",
        "separator -p OZAEXPORTWINDOW -st \"none\"",
        MakeAboutText("OZAEXPORTWINDOW"),
        "showWindow OZAEXPORTWINDOW",
    });
    return MStatus::kSuccess;
}
