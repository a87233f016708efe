/*
 * Loads the plugin and drives its export through script commands, as a user or a translator would.
 * The tests look at what a command returns or prints and at what it leaves behind: the exported
 * file, the log, the settings and the window. Whether the window is shown decides the path:
 * without it OZAExport writes at once, and with it the command only opens the window and its
 * button does the writing.
 */
#include "ozafilesdk/kozaimporter.h"
#include "tests/plugin/loadedplugin.h"

#include <gmock/gmock.h>
#include <sstream>

using namespace ozaplugins_200602;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

class ExportCommandTest : public LoadedPlugin {
protected:
    // Tests that need the window switch it on again themselves.
    ExportCommandTest() { Run("OZAExportShowUI -v false"); }

    static std::string Read(const std::filesystem::path& name) {
        std::stringstream text;
        text << std::ifstream(name).rdbuf();
        return text.str();
    }
    static std::string Quote(const std::filesystem::path& name) { return tavo::QuoteText(name.string()); }

    /// What a user types into the export window, in short.
    void ShowWindow() {
        // Stands in for the real window with just a few of its controls. The export finds them by
        // these names when it is called with "-caller OZAExportDialog".
        Run("window OZAEXPORTWINDOW; columnLayout -p OZAEXPORTWINDOW;"
            "checkBox -v true OZAEXPORTASCII; checkBox -v true OZAEXPORTHARDEDGES;"
            "floatField -v 25 OZAFRAMERATEFIELD;"
            "optionMenu OZAEXPORTVERSION; menuItem -label \"OZA53_KV55\"");
    }

    // Quotes, blanks and a backslash in the name show that it gets through the script unharmed.
    const std::filesystem::path file = directory / "a \"b\" \\n.oza";
    const std::filesystem::path log = directory / "ozatavolog.txt";
};

} // namespace

TEST_F(ExportCommandTest, AnEmptySceneBecomesAFile) {
    // The scene is compared as text, so an export that leaves any change in it shows up.
    const std::string before = tavo::GetScene().Write();
    EXPECT_THAT(Run("OZAExport -f " + Quote(file)), ElementsAre("Success"));
    EXPECT_EQ(tavo::GetScene().Write(), before);
    EXPECT_FALSE(std::filesystem::exists(log));

    KOzaSdkManager manager;
    KOzaImporter* importer = manager.CreateKOzaImporter();
    importer->Initialize(file.c_str());
    KOzaScene* scene = manager.CreateKOzaScene();
    ASSERT_TRUE(importer->Import(*scene)) << importer->GetLastErrorString();
    EXPECT_EQ(scene->GetRootNode()->GetChildCount(), 0);
}

TEST_F(ExportCommandTest, FailuresTellTheirReasonAndKeepTheOldFile) {
    EXPECT_THROW(Run("OZAExport -f"), tavo::ScriptError);
    EXPECT_EQ(tavo::GetPrinted().back(), "Use syntax: OZAExport -f \"filename\"");

    Run("OZAExport -file " + Quote(file));
    const std::string old = Read(file);
    // The folder "none" doesn't exist, so nothing can be written there.
    const std::filesystem::path lost = directory / "none" / "a.oza";
    EXPECT_THROW(Run("OZAExport -f " + Quote(lost)), tavo::ScriptError);
    EXPECT_THAT(tavo::GetPrinted().back(), StartsWith("File Export Failed. " + lost.string() + ": "));
    EXPECT_THAT(Read(log), HasSubstr("File Export : " + lost.string()));
    EXPECT_THAT(Read(log), HasSubstr("File Export Failed."));

    EXPECT_EQ(Read(file), old);
}

TEST_F(ExportCommandTest, TheTranslatorOfDxfFilesWritesThese) {
    const std::filesystem::path drawing = directory / "a.dxf";
    EXPECT_THAT(Run("OZAExport -caller OZADXFTavoTranslator -f " + Quote(drawing)), ElementsAre("Success"));
    // In DXF files, 999 marks the line after it as a comment.
    EXPECT_THAT(Read(drawing), StartsWith("999\nQuorbel Dxf writer for OZA\n"));
}

TEST_F(ExportCommandTest, TheWindowsChoicesHoldAndItCloses) {
    ShowWindow();
    EXPECT_THAT(Run("OZAExport -f " + Quote(file) + " -caller OZAExportDialog"), ElementsAre("Success"));
    EXPECT_THAT(Run("window -ex OZAEXPORTWINDOW"), ElementsAre("0"));
    EXPECT_THAT(Read(file), StartsWith("; OZA"));

    Settings settings = ReadSettings();
    // Joins three settings into one text: "1", "1" and the version.
    EXPECT_EQ(settings["kExportHardEdges"] + settings["kAsciiOza"] + settings["kExportFileVersion"],
              "11OZA53_KV55");
    // The window's only rate field sets the rates for both directions.
    EXPECT_EQ(settings["kExportSamplingRate"], settings["kImportSamplingRate"]);
    EXPECT_THAT(settings["kExportSamplingRate"], StartsWith("25"));

    // Without its controls, the window changes nothing.
    const std::string old = Read(settingsFile);
    Run("OZAExport -f " + Quote(file) + " -caller OZAExportDialog");
    EXPECT_EQ(Read(settingsFile), old);
}

TEST_F(ExportCommandTest, TheWindowShowsTheOptionsAndItsButtonExports) {
    // Gives four values in this order: whether the file is text, its version, and whether the
    // controls for hard edges and for conversion can be used.
    const std::string ask = "$all = `checkBox -q -v OZAEXPORTASCII` `optionMenu -q -v OZAEXPORTVERSION`"
                            " `checkBox -q -en OZAEXPORTHARDEDGES` `checkBox -q -en OZAEXPORTCONVERT2TIF`";
    Run("OZAExportShowUI -v true; OZAExportInAscii -v true; OZAExportAnimationOnly -v true;"
        "OZAExport -f " +
        Quote(file));
    EXPECT_THAT(Run(ask), ElementsAre("1", "OZA200602_KV75", "0", "0"));
    // With the window on, the command must not write anything before the button is pressed.
    EXPECT_FALSE(std::filesystem::exists(file));
    // There is one window at a time.
    EXPECT_THROW(Run("OZAExport -f " + Quote(directory / "other.oza")), tavo::ScriptError);

    Run("changeControl OZAEXPORTEMBEDTEXTURES true; changeControl OZAEXPORTASCII false;"
        "changeControl OZAEXPORTVERSION OZA53_KV55; changeControl OZAEXPORTANIMATIONONLY false");
    // The control for hard edges stays disabled in the open window although exporting only
    // animation is off again. It is enabled once the window is opened anew below.
    EXPECT_THAT(Run(ask), ElementsAre("0", "OZA53_KV55", "0", "1"));
    Run("pressButton OZATAVOBUTTON");
    EXPECT_THAT(Run("window -ex OZAEXPORTWINDOW"), ElementsAre("0"));
    EXPECT_GT(std::filesystem::file_size(file), 100u);

    Run("OZAExport -f " + Quote(file));
    EXPECT_THAT(Run(ask), ElementsAre("0", "OZA53_KV55", "1", "1"));
}

TEST_F(ExportCommandTest, TheWindowShortensLongNames) {
    Run("OZAExportShowUI -v true");
    const auto getLabel = [&](const std::string& name) {
        Run("OZAExport -f " + Quote(name));
        std::string label;
        // The label is taken from the script that built the window. The history grows with each
        // call, so the last match is the one that counts. Cancelling then makes room for the next
        // window.
        for (const std::string& text : tavo::Script::Get().GetHistory())
            if (const auto start = text.find("File : "); start != std::string::npos)
                label = text.substr(start + 7, text.rfind('"') - start - 7);
        Run("pressButton OZACANCELBUTTON");
        return label;
    };
    // These 48 characters still fit. One more, and the label keeps the first 3, three dots and the
    // last 42, which makes 48 again.
    const std::string name = "/abc" + std::string(44, 'd');
    EXPECT_EQ(getLabel(name), name);
    EXPECT_EQ(getLabel(name + "e"), "/ab..." + std::string(41, 'd') + "e");
}

TEST_F(ExportCommandTest, OnlyOneExportKeepsToTheSelection) {
    // The command runs first and the settings are read after it, so this shows what would carry
    // over to the next export.
    const auto isOn = [&] {
        Run("OZASetUserParams -caller OZATavoTranslator");
        return ReadSettings()["kExportSelectionOnly"];
    };
    // Counts the top nodes in the written file: 1 when only b was exported, 3 for the whole scene.
    const auto countNodes = [&] {
        KOzaSdkManager manager;
        KOzaImporter* importer = manager.CreateKOzaImporter();
        importer->Initialize(file.c_str());
        KOzaScene* scene = manager.CreateKOzaScene();
        EXPECT_TRUE(importer->Import(*scene)) << importer->GetLastErrorString();
        return scene->GetRootNode()->GetChildCount();
    };
    for (const char* name : {"a", "b", "c"})
        tavo::GetScene().CreateNode("transform", name);
    Run("select -r b");
    for (const bool hasWindow : {false, true}) {
        Run(std::string("OZAExportShowUI -v ") + (hasWindow ? "true" : "false"));
        for (const bool isSelectionOnly : {true, false}) {
            tavo::Plugins::Get().Export(file, isSelectionOnly);
            // With the window, nothing has been written at this point. The setting already has to
            // be off, while the open window still has to remember the choice until its button is
            // pressed.
            EXPECT_EQ(isOn(), "0");
            if (hasWindow)
                Run("pressButton OZATAVOBUTTON");
            EXPECT_EQ(countNodes(), isSelectionOnly ? 1 : 3) << hasWindow;
        }
    }

    // An older release has left it on.
    Unload();
    std::ofstream(settingsFile) << "[Tavo70]\nkExportSelectionOnly = 1\n";
    Load();
    EXPECT_EQ(isOn(), "0");
}
