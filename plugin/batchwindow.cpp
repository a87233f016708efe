/*
 * Builds the window for batch settings out of script commands, and takes over what it shows when
 * its button is pressed. The two commands meet only through script: the button runs a text that
 * names the second command and a caller token, and that command checks the token before it reads
 * the controls, hides the window and saves.
 */
#include "plugin/batchwindow.h"

#include "plugin/optioncontrols.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/scripttext.h"

using Params = OzaTavoUserParams;

static constexpr char kCallerToken[] = "OZACommandBatchDialog";

MStatus CommandBatchDialog::doIt(const MArgList&) {
    // A window from an earlier call shows old values.
    MGlobal::executeCommand("commandEcho -st false");
    CloseWindow("OZABATCHUIWINDOW");

    const MString gap = "separator -hr true -st \"none\"";
    const MString line = "separator -w 280 -st \"single\"";
    // The token is quoted here, and the whole command is quoted once more where it is assigned to
    // $OZAOKButtonCommand, so that the inner quotes outlast the assignment. The variable must be
    // set before the button that uses it is made.
    const MString storeCommand = MString("OZASetUserParams -caller ") + QuoteText(kCallerToken);
    BuildControls({
        "window -rtf true -s false -t \"OZA Batch Import/Export Settings Dialog\" OZABATCHUIWINDOW;"
        "columnLayout -p OZABATCHUIWINDOW -w 350 -co \"both\" 10 -rs 5 OZACOLUMNLAYOUT",

        "text -al \"left\" -label \"OZA Import Settings\"",
        line,
        MakeCheckBox(Params::kImportShowUI),
        MakeImportModeButtons(),
        gap,
        gap,

        "text -al \"left\" -label \"OZA Export Settings\"",
        line,
        MakeCheckBox(Params::kExportShowUI),
        MakeCheckBox(Params::kExportApplyCstKeyRed),
        gap,
        gap,
        line,

        MakeResamplingRateRow("OZABATCHUIWINDOW", false),
        gap + " -p OZABATCHUIWINDOW",

        "rowLayout -p OZABATCHUIWINDOW -numberOfColumns 4 -columnWidth4 65 75 5 75"
        " -columnAlign 2 \"center\" -columnAlign 4 \"center\""
        " -columnAttach 2 \"both\" 0 -columnAttach 4 \"both\" 0 OZABATCHROWLAYOUT",
        "separator -p OZABATCHROWLAYOUT -st \"none\"",
        "$OZAOKButtonCommand = " + QuoteText(storeCommand),
        "button -rs false -label \"   Store as Defaults   \" -c $OZAOKButtonCommand OZATAVOBUTTON",
        "separator -p OZABATCHROWLAYOUT -st \"none\"",

        "separator -p OZABATCHUIWINDOW -st \"none\"",
        MakeAboutText("OZABATCHUIWINDOW"),
        "showWindow OZABATCHUIWINDOW",
    });
    return MStatus::kSuccess;
}

MStatus CommandSetUserParams::doIt(const MArgList& arguments) {
    MGlobal::executeCommand("commandEcho -st false");
    const MString caller = arguments.asString(1);
    // A refused call still reports success, so a script that makes one goes on.
    if (arguments.length() != 2 || !(arguments.asString(0) == "-caller") ||
        !(caller == kCallerToken || caller == "OZATavoTranslator"))
        return MStatus::kSuccess;

    StoreCheckBox(Params::kImportShowUI);
    StoreCheckBox(Params::kExportShowUI);
    StoreCheckBox(Params::kExportApplyCstKeyRed);
    StoreImportMode();
    StoreResamplingRate();

    // The window is only hidden; the next batch dialog closes it before it builds another under
    // the same name. The result isn't looked at, so the settings are saved even when there is no
    // such window.
    MGlobal::executeCommand("window -e -vis false OZABATCHUIWINDOW");
    return SaveSettings();
}
