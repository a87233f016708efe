/*
 * Drives the plugin's option dialogs by script, as a user would, and compares the controls with
 * the options and with what ReadSettings finds stored. Options set by command show up in the batch
 * window; its button, or OZASetUserParams without the window, stores them. The DXF options go
 * through DXFOZAOptions, where post builds the controls and query reads them. LoadedPlugin
 * supplies Run, ReadSettings, Load and Unload.
 */
#include "tests/plugin/loadedplugin.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

using BatchWindowTest = LoadedPlugin;

TEST_F(BatchWindowTest, ShowsTheOptionsAndStoresWhatTheUserChose) {
    Run("OZAExportShowUI -v false; OZAImportMode -v merge; OZAResamplingRate -v 24");
    Run("OZABatchDialog; OZABatchDialog");
    const std::string ask = "$all = `checkBox -q -v OZAIMPORTUI` `checkBox -q -v OZAEXPORTUI`"
                            " `radioButton -q -sl $rb3_Merge` `floatField -q -v OZAFRAMERATEFIELD`"
                            " `window -q -vis OZABATCHUIWINDOW`";
    // The two UI boxes show the opposite of their options: export UI was turned off, so its box is
    // 1. That is also why checking the import box below stores a 0.
    EXPECT_THAT(Run(ask), ElementsAre("0", "1", "1", "24", "1"));

    Run("changeControl OZAIMPORTUI true; changeControl $rb1_ExclusiveMerge true;"
        "changeControl OZAAPPLYCONSTANTKEYREDUCER false; changeControl OZAFRAMERATEFIELD 50;"
        "pressButton OZATAVOBUTTON");
    EXPECT_THAT(Run("window -q -vis OZABATCHUIWINDOW"), ElementsAre("0"));
    Settings settings = ReadSettings();
    EXPECT_EQ(settings["kImportShowUI"] + settings["kExportShowUI"] + settings["kExportApplyCstKeyRed"],
              "000");
    EXPECT_EQ(settings["kImportLoadMode"], "kExclusiveMerge");
    // One field serves both directions: 50 is stored as the import and as the export rate.
    EXPECT_EQ(settings["kImportSamplingRate"] + " " + settings["kExportSamplingRate"], "50.000000 50.000000");

    // There was one window all the time.
    Run("deleteUI OZABATCHUIWINDOW");
    EXPECT_THAT(Run("window -ex OZABATCHUIWINDOW"), ElementsAre("0"));
}

TEST_F(BatchWindowTest, WithoutItsWindowTheOptionsStay) {
    Run("OZAImportShowUI -v false; OZAImportMode -v merge; OZAResamplingRate -v 24");
    const Settings before = ReadSettings();
    // No caller, a caller in lower case and an extra argument: the command has to turn down all
    // three without output and store nothing.
    for (const char* call : {"OZASetUserParams", "OZASetUserParams -caller ozacommandbatchdialog",
                             "OZASetUserParams -caller OZACommandBatchDialog more"}) {
        EXPECT_THAT(Run(call), IsEmpty());
        EXPECT_EQ(ReadSettings(), before) << call;
    }

    Run("OZASetUserParams -caller OZACommandBatchDialog");
    // Starts from a copy of the old settings, so that options not named here are compared as well.
    Settings expected = before;
    expected["kImportShowUI"] = "0";
    expected["kImportLoadMode"] = "kMerge";
    expected["kImportSamplingRate"] = expected["kExportSamplingRate"] = "24.000000";
    EXPECT_EQ(ReadSettings(), expected);
}

TEST_F(BatchWindowTest, DxfOptionsGoThroughTheFileDialog) {
    // Without its controls there is nothing to read, and other actions are none.
    const Settings before = ReadSettings();
    Run("window DIALOG; DXFOZAOptions parent query \"\" \"\"; DXFOZAOptions parent Post \"\" \"\"");
    Run("OZASetUserParams -caller OZATavoTranslator");
    EXPECT_EQ(ReadSettings(), before);

    // Another window with radio buttons must not disturb the choice.
    Run("OZABatchDialog; DXFOZAOptions parent post \"\" \"\"");
    EXPECT_THAT(Run("$all = `checkBox -q -v DXFEXPORTDEFORMED` `checkBox -q -v DXFIMPORTWELD`"
                    " `radioButton -q -sl $rb_ByLayer`"),
                ElementsAre("1", "1", "1"));
    Run("changeControl DXFEXPORTDEFORMED false; changeControl DXFIMPORTWELD false;"
        "changeControl $rb_ByBlock true; DXFOZAOptions parent query \"\" \"\"");
    // Unloading first means that the choice has to be in the stored settings, not just in the
    // plugin's memory.
    Unload();
    Settings settings = ReadSettings();
    EXPECT_EQ(settings["kExportDXFDeformedModels"] + settings["kImportDXFWeldVertices"], "00");
    EXPECT_EQ(settings["kImportDXFObjectDerivation"], "kByBlock");

    // The next session shows the choice.
    Load();
    Run("DXFOZAOptions parent post \"\" \"\"");
    EXPECT_THAT(Run("radioButton -q -sl $rb_ByBlock"), ElementsAre("1"));
}
