/*
 * Builds the import window as a list of script commands for the host. DisplayImportDialog needs a
 * file that doIt has opened, since the take list and the pivot box depend on its format, version
 * and takes. The controls have fixed names, by which the import command reads them back when the
 * button is pressed.
 */
#include "plugin/importcommand.h"

#include "kbaselib/knumbertext.h"
#include "plugin/optioncontrols.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/scripttext.h"

using ozaplugins_200602_KBaselib::KNumberText;
using Params = OzaTavoUserParams;

/// The last take is chosen at first. Other formats than OZA have one motion, and no choice.
static MString MakeTakeList(KOzaImporter& importer) {
    MString list = "textScrollList -w 280 -p OZAIMPORTWINDOW -h 64 -allowMultiSelection false";
    if (importer.IsOZAFileFormat()) {
        list += " -append \"No Animation.\"";
        for (int i = 0; i < importer.GetTakeCount(); ++i)
            list += " -append " + QuoteText(importer.GetTakeInfo(i)->mName.ToChars());
        // "No Animation." is entry 1, so the last take is entry count + 1: with 3 takes, 4 is
        // selected. A file without takes thus starts on "No Animation.".
        list += MString(" -selectIndexedItem ") + KNumberText::Integer(importer.GetTakeCount() + 1).ToChars();
    }
    return list + " OZATAKELIST";
}

/// Pivot nodes are a matter of old files. Merges always fold them back.
static MString MakePivotBox(KOzaImporter& importer) {
    int major, minor, revision;
    importer.GetFileVersion(major, minor, revision);
    const MString box = MakeCheckBox(Params::kImportNullsToPivot, "-p OZAIMPORTWINDOW") + "; ";
    const MString edit = "checkBox -e -en ";
    // For other formats and for major versions above 5, the box is greyed out and unticked.
    const MString off = edit + "false -v false OZAREPLACENULLBYPIVOTS";
    if (!importer.IsOZAFileFormat() || major > 5)
        return box + off;

    const MString fixed = edit + "false -v true OZAREPLACENULLBYPIVOTS";
    const MString open = edit + "true OZAREPLACENULLBYPIVOTS";
    const bool isMerge = Params::UserParamsRef()->GetImportType() != Params::kCreate;
    // The buttons' change commands keep the box in step with the mode: merging ticks and locks it,
    // a new scene unlocks it but leaves the tick as it is. Script variables name the buttons, so
    // the mode buttons have to be built earlier.
    return box + (isMerge ? fixed : open) + "; radioButton -edit -cc " + QuoteText(fixed) +
           " $rb1_ExclusiveMerge; radioButton -edit -cc " + QuoteText(fixed) +
           " $rb3_Merge; radioButton -edit -cc " + QuoteText(open) + " $rb2_AddToNewScene";
}

MStatus CommandImport::DisplayImportDialog(const MString& fileName) {
    MGlobal::executeCommand("commandEcho -st false");
    // The controls' names are fixed, so a second window would clash with the first.
    if (IsOptionWindowOpen())
        return MStatus::kFailure;

    KOzaImporter& importer = *smImporter->GetImporter();
    const MString inWindow = "-p OZAIMPORTWINDOW";
    const MString line = "separator -w 280";
    // The order counts: a control must come after the window or layout that it names as its
    // parent.
    BuildControls({
        MString("window -rtf true -s false -t \"OZA Importer ") + kPluginVersion +
            "  for Tavo 7.0\" OZAIMPORTWINDOW",
        "columnLayout -p OZAIMPORTWINDOW -w 300 -co \"both\" 10 -rs 5 OZACOLUMNLAYOUT",
        MakeFileLabel(fileName),
        "separator -hr true -st \"none\"",
        "text -label \"Choose the animation take to import\" -al \"left\"",
        MakeTakeList(importer),
        line,
        MakeImportModeButtons(),
        line,
        "text -label \"Convert quaternion rotation as :\" -al \"left\"",
        MakeQuaternionModeButtons(),
        line,
        "setParent ..",

        MakeUnitTexts(true),
        line,
        MakeCheckBox(Params::kImportForceWeightNormalize, inWindow),
        MakeCheckBox(Params::kImportConstraints, inWindow),
        MakeCheckBox(Params::kImportCharacter, inWindow),
        MakeCheckBox(Params::kImportDeformNullsAsJoints, inWindow),
        MakePivotBox(importer),
        MakeCheckBox(Params::kImportHardEdges, inWindow),
        MakeCheckBox(Params::kProtectDrivenKeys, inWindow),
        MakeCheckBox(Params::kMergeAnimationLayers, inWindow),
        MakeResamplingRateRow("OZAIMPORTWINDOW", true),
    });
    // The button sends the same file name, so OpenFile finds the file still open and doesn't read
    // it again unless it was written since.
    BuildButtons("OZAIMPORTWINDOW", "Import", "$OZAImportButtonCommand",
                 "OZAImport -f " + QuoteText(fileName) + " -caller \"OZAImportDialog\"");
    BuildControls({MakeAboutText("OZAIMPORTWINDOW"), "showWindow OZAIMPORTWINDOW"});
    return MStatus::kSuccess;
}
