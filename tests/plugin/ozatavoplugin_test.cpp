/*
 * Follows the plug-in through loading, translating and unloading, with failures forced at several
 * points. Settings are checked by way of the file, which is written when the plug-in ends or when
 * OZASetUserParams runs. For the translators, ListenTo puts a listener in place of the import and
 * export commands; it keeps the arguments and options of the last call in the fixture, where the
 * test reads them.
 */
#include "tests/plugin/loadedplugin.h"

#include <gmock/gmock.h>
#include <sstream>

using tavo::Plugins;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class PluginTest : public LoadedPlugin {
protected:
    // The raw text, where order and spacing count, unlike the map from ReadSettings.
    std::string ReadText() const {
        std::stringstream text;
        text << std::ifstream(settingsFile).rdbuf();
        return text.str();
    }

    /// Stands for the commands that the translators run: notes its arguments and the options that it finds.
    void ListenTo(const char* command) {
        // The loaded plug-in has a command of this name already, which has to go first.
        tavo::Script::Get().RemoveCommand(command);
        tavo::Script::Get().AddCommand(command, [this](const std::vector<std::string>& arguments) {
            // Noted before the failure, so the arguments are known even for a call that throws.
            heard = arguments;
            if (isToFail)
                throw tavo::ScriptError("the file is damaged", MStatus::kNotFound);
            // Saving shows the options as they are during the call.
            Run("OZASetUserParams -caller OZATavoTranslator");
            settings = ReadSettings();
            return tavo::Answer();
        });
    }

    // The listeners hold a pointer to this object and must be gone before its members are.
    ~PluginTest() override {
        for (const char* command : {"OZAImport", "OZAExport"})
            tavo::Script::Get().RemoveCommand(command);
    }

    std::vector<std::string> heard;
    Settings settings;
    bool isToFail = false;
};

} // namespace

TEST_F(PluginTest, TenSessionsLeaveTheSettingsAsTheyWere) {
    // 29.97 has no exact binary form, so a rate that drifts a little with each reading and writing
    // would show.
    Run("OZAImportMode -v add; OZAResamplingRate -v 29.97");
    Unload();
    const std::string text = ReadText();
    EXPECT_NE(text.find("kImportLoadMode = kCreate\n"), std::string::npos);

    for (int session = 0; session < 10; ++session) {
        Load();
        Unload();
    }
    // Compares the text itself, so lines that pile up or change places are noticed too.
    EXPECT_EQ(ReadText(), text);
    EXPECT_THAT(Run("exists OZAImportMode"), ElementsAre("0"));
    EXPECT_THAT(Plugins::Get().GetTranslators(), IsEmpty());
}

TEST_F(PluginTest, DamagedSettingsKeepTheirDefaults) {
    Unload();
    const Settings defaults = ReadSettings();
    // The temporary stream closes at the end of the statement, so the text is complete before Load
    // reads it.
    std::ofstream(settingsFile) << "[Tavo70]\n"
                                   "kImportShowUI = perhaps\n"
                                   "kExportSamplingRate = fast\n"
                                   "kImportLoadMode = kReplace\n"
                                   "kExportHardEdges = 5\n";
    Load();
    Unload();
    Settings expected = defaults;
    // kReplace is accepted and written back as kMerge, and 5 counts as true and becomes 1. The two
    // unreadable values, and the keys that the file lacks, come back with their defaults.
    expected["kImportLoadMode"] = "kMerge";
    expected["kExportHardEdges"] = "1";
    EXPECT_EQ(ReadSettings(), expected);
}

TEST_F(PluginTest, WithoutAMainTranslatorThereIsNoPlugin) {
    Unload();
    tavo::MakeFail("MFnPlugin::registerFileTranslator");
    EXPECT_THROW(Load(), tavo::ScriptError);
    // The failed loading must leave no command behind.
    EXPECT_THAT(Run("exists OZAImportMode"), ElementsAre("0"));

    // The translator of DXF files can be missing; its options then are no command.
    tavo::MakeFail("MFnPlugin::registerFileTranslator", 1, 1);
    Load();
    // The first registration goes through and the second fails.
    EXPECT_THAT(Plugins::Get().GetTranslators(), ElementsAre("Oza"));
    EXPECT_THAT(Run("$all = `exists OZAImportMode` `exists DXFOZAOptions`"), ElementsAre("1", "0"));

    // What can't end stays as it is and ends later.
    tavo::MakeFail("MFnPlugin::deregisterFileTranslator");
    EXPECT_THROW(Unload(), tavo::ScriptError);
    EXPECT_THAT(Run("exists OZAImportMode"), ElementsAre("1"));
    // The plug-in must still be whole enough to end properly on the second try.
    Unload();
}

TEST_F(PluginTest, SettingsThatCannotBeWrittenAreNoSecret) {
    // A directory in the file's place stops every user, root too.
    std::filesystem::remove(settingsFile);
    // With something inside, the directory can't be removed like an empty one.
    std::filesystem::create_directories(settingsFile / "inside");

    EXPECT_THROW(Run("OZASetUserParams -caller OZACommandBatchDialog"), tavo::ScriptError);
    EXPECT_EQ(tavo::GetPrinted().back(),
              "The settings can't be written to the file " + settingsFile.string());

    tavo::GetPrinted().clear();
    // Unlike the command, unloading doesn't throw when the file can't be written; it prints the
    // message and goes on.
    Unload();
    EXPECT_THAT(tavo::GetPrinted(),
                ElementsAre(settingsFile.string() + ": the settings file can't be written"));
}

TEST_F(PluginTest, TranslatorsRunTheCommandsAndTellHowTheyEnded) {
    ListenTo("OZAImport");
    ListenTo("OZAExport");
    // Blank, quotes and backslash with n would each change or split the name if it weren't quoted
    // well for the script. It must arrive as one argument.
    const std::string file = directory / "a \"b\" \\n.oza";
    std::ofstream{file} << "x";

    Plugins::Get().Import(file);
    EXPECT_THAT(heard, ElementsAre("-f", file, "-caller", "OZATavoTranslator"));
    EXPECT_EQ(settings["kImportShowUI"], "1");

    Plugins::Get().Export(file, true);
    EXPECT_THAT(heard, ElementsAre("-f", file, "-caller", "OZATavoTranslator"));
    EXPECT_EQ(settings["kExportSelectionOnly"], "1");
    Plugins::Get().Export(file, false);
    EXPECT_EQ(settings["kExportSelectionOnly"], "0");

    // DXF files go without windows and merge, and leave the options as they were.
    const std::string dxfFile = directory / "a.dxf";
    std::ofstream{dxfFile} << "x";
    Plugins::Get().Import(dxfFile);
    EXPECT_THAT(heard, ElementsAre("-f", dxfFile, "-caller", "OZADXFTavoTranslator"));
    // The two values joined: windows off, then the mode.
    EXPECT_EQ(settings["kImportShowUI"] + settings["kImportLoadMode"], "0kMerge");
    Plugins::Get().Export(dxfFile, false);
    EXPECT_EQ(settings["kExportShowUI"], "0");

    // From here on the listener throws before it saves, so settings has to be filled by the test.
    isToFail = true;
    // Both values are tried, so options that return to a fixed value instead of the former one are
    // caught.
    for (const bool showsWindows : {true, false}) {
        const std::string value = showsWindows ? "true" : "false";
        Run("OZAImportShowUI -v " + value + "; OZAExportShowUI -v " + value);
        for (const std::string& name : {file, dxfFile}) {
            EXPECT_THROW(Plugins::Get().Import(name), tavo::ScriptError);
            EXPECT_THROW(Plugins::Get().Export(name, false), tavo::ScriptError);
        }
        // Writes the options that remained after the four failures. kCreate shows that the DXF
        // import's merge mode was undone.
        Run("OZASetUserParams -caller OZATavoTranslator");
        settings = ReadSettings();
        EXPECT_EQ(settings["kImportShowUI"] + settings["kExportShowUI"] + settings["kImportLoadMode"],
                  showsWindows ? "11kCreate" : "00kCreate");
    }
}

TEST_F(PluginTest, TranslatorsKnowTheirFilesByName) {
    ListenTo("OZAExport");
    // The ending decides, in capitals as well, and a further ".bak" does no harm. "mozart.dxf"
    // contains "oza" and "from_dxf.oza" contains "dxf", yet neither is misled. A null token means
    // that no translator takes the file.
    const std::pair<const char*, const char*> cases[] = {
        {"scene.OZA", "OZATavoTranslator"},
        {"scene.oza.bak", "OZATavoTranslator"},
        {"oza_scene.oza", "OZATavoTranslator"},
        {"dxf1.dxf", "OZADXFTavoTranslator"},
        {"from_dxf.oza", "OZATavoTranslator"},
        {"mozart.dxf", "OZADXFTavoTranslator"},
        {"ozadetails.txt", nullptr},
        {"scene.txt", nullptr},
    };
    for (const auto& [name, token] : cases) {
        if (!token) {
            EXPECT_THROW(Plugins::Get().Export(directory / name, false), tavo::ScriptError) << name;
            continue;
        }
        Plugins::Get().Export(directory / name, false);
        // The caller's token is the last argument of the command.
        EXPECT_EQ(heard.back(), token) << name;
    }
}
