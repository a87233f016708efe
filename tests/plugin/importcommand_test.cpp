/*
 * Runs the import's script commands in a loaded plugin and checks what a user would notice:
 * results, printed errors, dialogs, the log, the import window, saved settings and the scene
 * itself. Helpers write small files, often with the takes Walk and Run, whose different ends let
 * the playback range tell which take came in. Options last from one command to the next, and so
 * does the file opened by OZARead, until an import or a failed read closes it. Tests therefore set
 * the options they depend on before they import.
 */
#include "host/api/mfngeometry.h"
#include "host/api/miterators.h"
#include "ozafilesdk/kozaexporter.h"
#include "tests/plugin/loadedplugin.h"

#include <gmock/gmock.h>
#include <sstream>

using namespace ozaplugins_200602;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

class ImportCommandTest : public LoadedPlugin {
protected:
    // With the window on, an import without a caller only shows it and leaves the scene alone, so
    // tests that want the window turn it on themselves.
    ImportCommandTest() { Run("OZAImportShowUI -v false; OZAExportShowUI -v false; OZAImportMode -v merge"); }

    // A file that cannot be opened gives an empty text, not an exception.
    static std::string Read(const std::filesystem::path& name) {
        std::stringstream text;
        text << std::ifstream(name).rdbuf();
        return text.str();
    }
    /// What a file with a password holds.
    std::string WriteLocked() const {
        // This writes over the common file, so a test that still needs the old content has to read
        // it first.
        KOzaSdkManager manager;
        KOzaExporter* exporter = manager.CreateKOzaExporter();
        exporter->Initialize(file.c_str());
        exporter->SetFileFormat(KOzaExporter::eOZAEncrypted);
        exporter->SetPassword("sesame");
        EXPECT_TRUE(exporter->Export(*manager.CreateKOzaScene())) << exporter->GetLastErrorString();
        return Read(file);
    }
    static std::string Quote(const std::filesystem::path& name) { return tavo::QuoteText(name.string()); }

    /// A file with some takes. "Run" lasts from 1 to 3 seconds, the others to 2.
    void WriteTakes(std::initializer_list<const char*> names = {"Walk", "Run"}) const {
        KOzaSdkManager manager;
        KOzaScene* scene = manager.CreateKOzaScene();
        KOzaNode* node = manager.CreateKOzaNode("Arm");
        // The node joins the scene before the takes are made, so that each take has a node for it
        // when FindTakeNode asks below.
        scene->GetRootNode()->AddChild(node);
        for (const char* name : names) {
            scene->CreateTake(name);
            KOzaTakeInfo info;
            info.mName = info.mImportName = name;
            info.mDescription = KString("The ") + name;
            KTime start, stop;
            // The first letter alone picks the span, so a new name with an R would also last from
            // 1 to 3.
            start.SetSecondDouble(name[0] == 'R' ? 1 : 0);
            stop.SetSecondDouble(name[0] == 'R' ? 3 : 2);
            info.mLocalTimeSpan.Set(start, stop);
            scene->SetTakeInfo(info);
            KFCurve* curve = node->FindTakeNode(name)->GetTranslationX();
            curve->KeyInsertValue(start, 0);
            curve->KeyInsertValue(stop, 5);
        }
        // The list must not be empty, for its first name becomes the current take.
        scene->SetCurrentTake(*names.begin());
        KOzaExporter* exporter = manager.CreateKOzaExporter();
        exporter->Initialize(file.c_str());
        ASSERT_TRUE(exporter->Export(*scene)) << exporter->GetLastErrorString();
    }

    // The space, the quotes and the backslash before an n would break a command that passed the
    // name on without escaping it.
    const std::filesystem::path file = directory / "a \"b\" \\n.oza";
    const std::filesystem::path log = directory / "ozatavolog.txt";
};

} // namespace

TEST_F(ImportCommandTest, AnEmptyFileChangesNothing) {
    Run("OZAExport -f " + Quote(file));
    const std::string before = tavo::GetScene().Write();
    EXPECT_THAT(Run("OZAImport -f " + Quote(file)), ElementsAre("Success"));
    EXPECT_EQ(tavo::GetScene().Write(), before);
    EXPECT_FALSE(std::filesystem::exists(log));
}

TEST_F(ImportCommandTest, WhatCannotBeReadLeavesTheOpenSceneAlone) {
    WriteTakes();
    const std::string whole = Read(file);
    // Of the 13 bytes before the name 12 are overwritten; the one right before it stays as it was.
    std::string damaged = whole;
    // The lengths of a field stand before its name.
    std::fill_n(damaged.begin() + whole.find("Objects") - 13, 12, '\xff');
    const struct {
        const char *name, *reason;
        std::string content;
    } rows[] = {
        {"lost.oza", "No such file", ""},       {"cut.oza", "corrupted", whole.substr(0, whole.size() / 2)},
        {"damaged.oza", "corrupted", damaged},  {"locked.oza", "password", WriteLocked()},
        {"picture.oza", "corrupted", "GIF89a"},
    };
    tavo::GetScene().CreateNode("transform", "work");
    const std::string before = tavo::GetScene().Write();
    for (const auto& [name, reason, content] : rows) {
        const std::filesystem::path path = directory / name;
        // The first row has no content, and its file must not exist at all.
        if (!content.empty())
            std::ofstream(path, std::ios::binary) << content;
        for (const char* hasWindow : {"false", "true"})
            for (const char* mode : {"add", "merge", "exmerge"}) {
                // The caller named below makes the import run at once, even where the window is
                // on.
                Run(std::string("OZAImportShowUI -v ") + hasWindow + "; OZAImportMode -v " + mode);
                EXPECT_THROW(Run("OZAImport -caller OZAImportDialog -f " + Quote(path)), tavo::ScriptError);
                EXPECT_THAT(
                    tavo::GetPrinted().back(),
                    AllOf(StartsWith("File Import Failed. " + path.string() + ": "), HasSubstr(reason)));
                EXPECT_EQ(tavo::GetScene().Write(), before) << name << mode;
            }
        // Each file is tried six times but brings three dialogs, one for each mode while windows
        // are on. With them off, the printed line and the log have to tell the reason.
        EXPECT_EQ(tavo::Windows::Get().GetDialogs().size(), 3u);
        EXPECT_EQ(tavo::Windows::Get().GetDialogs().back().title, "OZA import Error");
        EXPECT_THAT(Read(log), AllOf(HasSubstr("File import: " + path.string()), HasSubstr(reason)));
        // The next row counts its dialogs from none again.
        tavo::Windows::Get().Clear();
    }
}

TEST_F(ImportCommandTest, TheUserHearsWhatTheReaderTells) {
    // The last row puts this in twice, which gives two joints called Leg.
    const std::string joint = "JOINT Leg\n{\nOFFSET 0 1 0\nCHANNELS 0\n}\n";
    const struct {
        const char* Name;
        std::string Content;
        bool IsRead;
        const char *Title, *Told;
    } rows[] = {
        {"a.obj", "mtllib gone.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n", true, "OZA import Warning",
         "\tUnable to load material library\n"},
        // Two markers of one name get different ones.
        {"a.trc",
         "PathFileType\t4\t(X/Y/Z)\ta.trc\n"
         "DataRate\tCameraRate\tNumFrames\tNumMarkers\tUnits\tOrigDataRate\tOrigDataStartFrame\tOrigNumFrames"
         "\n"
         "60\t60\t1\t2\tmm\t60\t1\t1\nFrame#\tTime\tArm\t\t\tArm\n\t\tX1\tY1\tZ1\tX2\tY2\tZ2\n\n"
         "1\t0\t1\t2\t3\t4\t5\t6\n",
         true, "OZA import Warning", "\tArm  -->  Arm 1\n"},
        {"a.bvh",
         "HIERARCHY\nROOT Hips\n{\nOFFSET 0 0 0\nCHANNELS 1 Xposition\n" + joint + joint +
             "}\nMOTION\nFrames: 1\nFrame Time: 1\n0\n",
         false, "OZA import Error", "\tFile is corrupted\n\tDuplicate names found in a.bvh:\n"},
    };
    Run("OZAImportShowUI -v true");
    for (const auto& row : rows) {
        const std::filesystem::path path = directory / row.Name;
        std::ofstream(path) << row.Content;
        tavo::Windows::Get().Clear();
        // A warning still lets the command succeed; only the row with an error is expected to
        // throw.
        bool isRead = true;
        try {
            Run("OZAImport -caller OZAImportDialog -f " + Quote(path));
        } catch (const tavo::ScriptError&) {
            isRead = false;
        }
        EXPECT_EQ(isRead, row.IsRead) << row.Name;
        EXPECT_THAT(Read(log), HasSubstr(row.Told));
        ASSERT_EQ(tavo::Windows::Get().GetDialogs().size(), 1u) << row.Name;
        EXPECT_EQ(tavo::Windows::Get().GetDialogs()[0].title, row.Title);
    }
}

TEST_F(ImportCommandTest, AnswersAboutTheTakesOfTheFileThatIsOpen) {
    EXPECT_THROW(Run("OZAGetTakeCount"), tavo::ScriptError);
    EXPECT_EQ(tavo::GetPrinted().back(), "No OZA file to query. Use command OZARead first.");

    WriteTakes();
    EXPECT_THAT(Run("OZARead -f " + Quote(file)), ElementsAre("Success"));
    EXPECT_THAT(Run("OZAGetTakeCount"), ElementsAre("2"));
    EXPECT_THAT(Run("OZAGetTakeIndex Run"), ElementsAre("1"));
    EXPECT_THAT(Run("OZAGetTakeName 0"), ElementsAre("Walk"));
    EXPECT_THAT(Run("OZAGetTakeComment 1"), ElementsAre("The Run"));
    // The span comes in frames, 24 to the second: Run goes from second 1 to second 3.
    EXPECT_THAT(Run("OZAGetTakeLocalTimeSpan 1"), ElementsAre("24", "72"));
    // Takes count from 0, so with two of them both -1 and 2 miss, and the case of a name matters.
    // The last two rows have one argument too many and one too few.
    const struct {
        const char *statement, *error;
    } rows[] = {
        {"OZAGetTakeName -1", "No such take."},
        {"OZAGetTakeLocalTimeSpan 2", "No such take."},
        {"OZAGetTakeIndex run", "No such take."},
        {"OZAGetTakeCount 1", "Use syntax: OZAGetTakeCount"},
        {"OZAGetTakeReferenceTimeSpan", "Use syntax: OZAGetTakeReferenceTimeSpan takeindex"},
    };
    for (const auto& row : rows) {
        EXPECT_THROW(Run(row.statement), tavo::ScriptError);
        EXPECT_EQ(tavo::GetPrinted().back(), row.error);
    }

    // An import closes the file, a syntax error too.
    Run("OZAImport -f " + Quote(file));
    EXPECT_THROW(Run("OZAGetTakeCount"), tavo::ScriptError);
    Run("OZARead -f " + Quote(file));
    // The flag is missing here, which is the syntax error. The file opened just before is closed
    // all the same, as the next line shows.
    EXPECT_THROW(Run("OZARead " + Quote(file)), tavo::ScriptError);
    EXPECT_THROW(Run("OZAGetTakeCount"), tavo::ScriptError);
    Run("OZARead -f " + Quote(file)); // unloading closes it
}

TEST_F(ImportCommandTest, ThePlaybackRangeIsThatOfTheTake) {
    WriteTakes();
    const auto getRange = [&](const std::string& flags) {
        // No take starts at 7, so a 7 afterwards means that the import did not touch the range.
        tavo::GetScene().minTime = 7;
        Run("OZAImport -f " + Quote(file) + flags);
        return std::pair(tavo::GetScene().minTime, tavo::GetScene().maxTime);
    };
    // Without a take given it is Walk, which is both the first and the current one in the file.
    EXPECT_EQ(getRange(""), std::pair(0.0, 2.0));
    EXPECT_EQ(getRange(" -t 1"), std::pair(1.0, 3.0));
    EXPECT_EQ(tavo::GetScene().currentTime, 1.0);
    EXPECT_THROW(getRange(" -t 2"), tavo::ScriptError);
    EXPECT_EQ(tavo::GetPrinted().back(), "OZAImport error: take not found.");
    EXPECT_EQ(tavo::GetScene().minTime, 7);
}

TEST_F(ImportCommandTest, TheWindowsChoicesHoldAndItCloses) {
    WriteTakes();
    const std::filesystem::path other = directory / "other.oza";
    Run("OZAExport -f " + Quote(other));
    // The test makes the window itself, with only some of its controls. The list counts from 1 and
    // starts with "No Animation.", so item 3 is Run, the take with index 1.
    Run("window OZAIMPORTWINDOW; columnLayout -p OZAIMPORTWINDOW;"
        "textScrollList -append \"No Animation.\" -append Walk -append Run -selectIndexedItem 3 OZATAKELIST;"
        "checkBox -v false OZAIMPORTCONSTRAINTS; floatField -v 25 OZAFRAMERATEFIELD");

    // Another file was read since the window was shown.
    Run("OZARead -f " + Quote(other));
    tavo::GetScene().minTime = 7;
    // The caller makes the import take its choices from the window. The take has to come from the
    // file named here, not from the one that was read last.
    EXPECT_THAT(Run("OZAImport -f " + Quote(file) + " -caller OZAImportDialog"), ElementsAre("Success"));
    EXPECT_EQ(tavo::GetScene().minTime, 1);
    EXPECT_THAT(Run("window -ex OZAIMPORTWINDOW"), ElementsAre("0"));
    Settings settings = ReadSettings();
    // Constraints are off, as the box says. This window has no box for the pivots, so that option
    // stays on.
    EXPECT_EQ(settings["kImportConstraints"] + settings["kImportNullsToPivot"], "01");
    EXPECT_THAT(settings["kImportSamplingRate"], StartsWith("25"));
}

TEST_F(ImportCommandTest, TheWindowShowsTakesAndOptionsAndItsButtonImports) {
    WriteTakes();
    Run("OZAImportShowUI -v true; OZAImportConstraints -v false; OZAImportMode -v exmerge");
    const auto import = [&] { return Run("OZAImport -f " + Quote(file)); };
    tavo::GetScene().minTime = 7;
    import();
    // So far the import has only shown its window.
    EXPECT_EQ(tavo::GetScene().minTime, 7);
    EXPECT_THAT(tavo::Windows::Get().Find("OZATAKELIST")->settings["append"],
                ElementsAre("No Animation.", "Walk", "Run"));
    // Item 3 is Run, although Walk is the file's current take.
    EXPECT_THAT(Run("textScrollList -q -sii OZATAKELIST"), ElementsAre("3"));
    EXPECT_THAT(Run("checkBox -q -v OZAIMPORTCONSTRAINTS"), ElementsAre("0"));
    EXPECT_THAT(Run("radioButton -q -sl $rb1_ExclusiveMerge"), ElementsAre("1"));
    // There are no pivot nodes in new files.
    EXPECT_THAT(
        Run("$all = `checkBox -q -en OZAREPLACENULLBYPIVOTS` `checkBox -q -v OZAREPLACENULLBYPIVOTS`"),
        ElementsAre("0", "0"));
    // There is one window at a time.
    EXPECT_THROW(import(), tavo::ScriptError);
    EXPECT_THROW(Run("OZAExportShowUI -v true; OZAExport -f " + Quote(directory / "b.oza")),
                 tavo::ScriptError);

    // Item 2 is Walk, so the range ends at 2, where the take selected before would give 3.
    Run("changeControl OZATAKELIST 2; changeControl OZAIMPORTCONSTRAINTS true; pressButton OZATAVOBUTTON");
    EXPECT_THAT(Run("window -ex OZAIMPORTWINDOW"), ElementsAre("0"));
    EXPECT_EQ(tavo::GetScene().maxTime, 2);
    EXPECT_EQ(ReadSettings()["kImportConstraints"], "1");

    // Cancelling has to leave the scene as it was, so its text is kept before the window is shown
    // again.
    const std::string before = tavo::GetScene().Write();
    import();
    Run("pressButton OZACANCELBUTTON");
    EXPECT_THAT(Run("window -ex OZAIMPORTWINDOW"), ElementsAre("0"));
    EXPECT_EQ(tavo::GetScene().Write(), before);
}

TEST_F(ImportCommandTest, AFileThatWasWrittenSinceIsReadAnew) {
    const std::string import = "OZAImport -f " + Quote(file);
    WriteTakes({"Walk"});
    Run("OZARead -f " + Quote(file));
    // Walk, which ends at 2, was read already when Run takes its place. An end of 3 shows that the
    // import did not use what was read earlier.
    WriteTakes({"Run"});
    Run(import);
    EXPECT_EQ(tavo::GetScene().maxTime, 3);

    Run("OZAImportShowUI -v true; " + import);
    // The same with a window in between: it was shown for the file with Run, and its button has to
    // read the newer one with Walk.
    WriteTakes({"Walk"});
    Run("pressButton OZATAVOBUTTON");
    EXPECT_EQ(tavo::GetScene().maxTime, 2);
}

TEST_F(ImportCommandTest, DrawingsBecomeWhatTheirOptionsSay) {
    // Two triangles on one edge.
    const std::filesystem::path drawing = directory / "a.dxf";
    // The third and fourth corners of each face are the same, which makes it a triangle.
    std::ofstream(drawing) << "0\nSECTION\n2\nENTITIES\n"
                              "0\n3DFACE\n8\nwall\n10\n0\n20\n0\n11\n1\n21\n0\n12\n0\n22\n1\n13\n0\n23\n1\n"
                              "0\n3DFACE\n8\nwall\n10\n1\n20\n0\n11\n1\n21\n1\n12\n0\n22\n1\n13\n0\n23\n1\n"
                              "0\nENDSEC\n0\nEOF\n";
    // Welded, the two triangles have four distinct points; unwelded, three each, so six. With an
    // object for each entity there are two meshes of three points.
    const struct {
        const char* settings;
        int meshCount, pointCount;
    } rows[] = {{"kImportDXFWeldVertices = 1", 1, 4},
                {"kImportDXFWeldVertices = 0", 1, 6},
                {"kImportDXFObjectDerivation = kByEntity", 2, 3}};
    for (const auto& row : rows) {
        // The settings file is replaced while the plugin is out, so that it starts with just these
        // settings. The fixture's choice of no window is not among them unless it is written
        // again.
        Unload();
        std::ofstream(settingsFile) << "[Tavo70]\nkImportShowUI = 0\n" << row.settings << "\n";
        Load();
        tavo::GetScene().Clear();
        Run("OZAImport -f " + Quote(drawing));
        std::vector<unsigned> points;
        for (MItDag iterator(MItDag::kDepthFirst, MFn::kMesh); !iterator.isDone(); iterator.next())
            points.push_back(unsigned(MFnMesh(iterator.currentItem()).numVertices()));
        // The round brackets matter: with braces this would be a vector of two elements, the mesh
        // count and the point count.
        EXPECT_EQ(points, std::vector<unsigned>(std::size_t(row.meshCount), unsigned(row.pointCount)))
            << row.settings;
    }
}
