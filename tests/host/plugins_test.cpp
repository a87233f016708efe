/*
 * Checks how the host loads and unloads plug-ins and runs the commands and file translators they
 * register. Small plug-ins are started from functions in this program instead of from a library,
 * and scripts then call what they registered. The plug-in registry is shared by the tests, so each
 * has to leave it empty for the next. The start and end functions are paired in different ways to
 * show that nothing stays registered after a failed start or an incomplete end.
 */
#include "host/plugins.h"
#include "host/record.h"
#include "host/script.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>

using tavo::Plugins;
using tavo::ScriptError;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// Answers its arguments as the plug-in interface converts them; fails without any.
class Convert : public MPxCommand {
public:
    static void* create() { return new Convert; }

    MStatus doIt(const MArgList& arguments) override {
        if (arguments.length() == 0) {
            displayError("Use syntax: convert value");
            return MStatus::kNotFound;
        }
        // Answers one argument in four ways. Index 7 is past the end, so the last number is the
        // length of the string given for a missing argument, which the tests expect to be 0.
        setResult(MDoubleArray{double(arguments.asBool(0)), double(arguments.asInt(0)), arguments.asDouble(0),
                               double(arguments.asString(7).length())});
        return MStatus::kSuccess;
    }
};

/// Takes files that begin with "note" and remembers what it was asked.
class NoteTranslator : public MPxFileTranslator {
public:
    static void* create() { return new NoteTranslator; }
    // Static, because the host creates the translators and a test has no hold on them. Nothing
    // empties the list, so another test that moves files would have to do so first.
    static inline std::vector<std::string> calls;

    MStatus reader(const MFileObject& file, const MString&, FileAccessMode) override {
        calls.push_back(std::string("read ") + file.name().asChar());
        return MStatus::kSuccess;
    }
    MStatus writer(const MFileObject&, const MString&, FileAccessMode mode) override {
        calls.push_back("write " + std::to_string(mode));
        // The failure lets a test see that it reaches the script as an error.
        return MStatus::kFailure;
    }
    bool haveReadMethod() const override { return true; }
    bool haveWriteMethod() const override { return true; }
    FileKind identifyFile(const MFileObject&, const char* buffer, short size) const override {
        // The view is built with the given size, so the buffer need not end in a zero byte.
        return std::string_view(buffer, std::size_t(size)).starts_with("note") ? kMine : kNotMine;
    }
};

MStatus start(MObject plugin) {
    MFnPlugin registry(plugin, "Tests", "1", "Any");
    registry.registerCommand("convert", Convert::create);
    // The translator comes last and its status is the answer, so when it fails the command is
    // already registered and the host has to take it back.
    return registry.registerFileTranslator("Notes", "", NoteTranslator::create);
}

MStatus endCleanly(MObject plugin) {
    MFnPlugin registry(plugin, "Tests", "1", "Any");
    registry.deregisterCommand("convert");
    return registry.deregisterFileTranslator("Notes");
}

MStatus endCarelessly(MObject) { return MStatus::kSuccess; }

tavo::Answer RunScript(const std::string& text) { return tavo::Script::Get().Run(text); }

} // namespace

TEST(Plugins, CommandsLiveAsLongAsTheirPlugin) {
    Plugins::Get().Start("notes", start, endCleanly);
    // The word true converts to a bool but to no number. The quoted 12 below is the reverse case,
    // and -2.5 is no whole number, so asInt answers 0 and not -2.
    EXPECT_THAT(RunScript("convert true"), ElementsAre("1", "0", "0", "0"));
    EXPECT_THAT(RunScript("convert \"12\""), ElementsAre("0", "12", "12", "0"));
    EXPECT_THAT(RunScript("convert -2.5"), ElementsAre("0", "0", "-2.5", "0"));

    try {
        RunScript("convert");
        ADD_FAILURE() << "a failed command must end the script";
    } catch (const ScriptError& error) {
        // The error carries the status that doIt returned, not a general failure.
        EXPECT_EQ(error.GetCode(), MStatus::kNotFound);
    }
    EXPECT_EQ(tavo::GetPrinted().back(), "Use syntax: convert value");

    // Once loaded, a name is taken; once unloaded, nothing is left.
    EXPECT_THROW(Plugins::Get().Start("notes", start, endCleanly), ScriptError);
    // The plug-in's name is new, but what it registers is taken. The failed start must not remove
    // the command of the first plug-in, as the next line checks.
    EXPECT_THROW(Plugins::Get().Start("others", start, endCleanly), ScriptError);
    EXPECT_THAT(RunScript("exists convert"), ElementsAre("1"));
    Plugins::Get().Unload("notes");
    EXPECT_THAT(RunScript("exists convert"), ElementsAre("0"));
    EXPECT_THAT(Plugins::Get().GetNames(), IsEmpty());
}

TEST(Plugins, FailedStartAndCarelessEndLeaveNothingBehind) {
    // Makes the second registration in start fail. The next start is expected to succeed without a
    // reset, so the failure must be used up here.
    tavo::MakeFail("MFnPlugin::registerFileTranslator");
    EXPECT_THROW(Plugins::Get().Start("notes", start, endCleanly), ScriptError);
    EXPECT_THAT(RunScript("exists convert"), ElementsAre("0"));

    Plugins::Get().Start("notes", start, endCarelessly);
    // The end function reports success but deregisters nothing. Unloading complains about that and
    // still has to clear the command, the translator and the name.
    EXPECT_THROW(Plugins::Get().Unload("notes"), ScriptError);
    EXPECT_THAT(RunScript("exists convert"), ElementsAre("0"));
    EXPECT_THAT(Plugins::Get().GetTranslators(), IsEmpty());
    EXPECT_THAT(Plugins::Get().GetNames(), IsEmpty());
}

TEST(Plugins, FilesGoThroughTheTranslatorThatKnowsThem) {
    const auto folder = std::filesystem::temp_directory_path() / "tavo_plugins_test";
    std::filesystem::create_directory(folder);
    std::ofstream(folder / "a.txt") << "note: one";
    std::ofstream(folder / "b.txt") << "other";
    // Holds the opening quote alone; each command adds the file's name and the closing quote.
    const std::string quoted = "\"" + folder.string();

    Plugins::Get().Start("notes", start, endCleanly);
    // No type is given, so the translator is chosen by the file's first bytes. The file b.txt
    // begins otherwise and finds none.
    RunScript("file -import " + quoted + "/a.txt\"");
    EXPECT_THROW(RunScript("file -import " + quoted + "/b.txt\""), ScriptError);
    EXPECT_THROW(RunScript("file -import " + quoted + "/missing.txt\" -type Notes"), ScriptError);
    EXPECT_THROW(RunScript("file -exportSelection " + quoted + "/c.txt\" -type Notes"), ScriptError);
    // The missing file never reached the reader, even though its type was named. The export did
    // reach the writer, with the access mode 6, and threw because the writer fails.
    EXPECT_THAT(NoteTranslator::calls, ElementsAre("read a.txt", "write 6"));

    Plugins::Get().Unload("notes");
    std::filesystem::remove_all(folder);
}
