/*
 * Writes scenes with an exporter, reads them back with an importer and compares nodes, takes and
 * names. Between the two steps some tests edit or cut the file, and the later ones interfere from
 * callbacks or take memory away. The fixture shares one manager, scene, exporter and importer
 * within a test. An import starts with Initialize, which opens an Oza file and finds its version,
 * while other formats are opened only by Import. Throughout, a failure has to leave an error and
 * no half-filled scene, and the importer has to stay usable.
 */
#include "ozafilesdk/kozaimporter.h"

#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/io/kstreamoptionsoza.h"
#include "ozafilesdk/kozaexporter.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/scene/kozascene.h"
#include "tests/kbaselib/limitedmemory.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"
#include "tests/ozafilesdk/oza/fullscene.h"
#include "tests/token/projectfolder.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <map>
#include <sys/stat.h>

namespace ozaplugins_200602 {
namespace {

using Exporter = KOzaExporter;
using Importer = KOzaImporter;

/// An exporter, an importer and a scene with one node.
class FrontEndTest : public ProjectFolder {
protected:
    // The members below are initialized before this body runs, so the scene already exists.
    FrontEndTest() { mScene->GetRootNode()->AddChild(mManager->CreateKOzaNode("Arm")); }
    ~FrontEndTest() override { mManager->DestroyKOzaSdkManager(); }

    // Starts over with Initialize each time, and sets the format after the path, since the output
    // is prepared for the path known at that moment.
    bool Export(const char* name, Exporter::EFileFormat format) {
        mExporter->Initialize(GetPath(name).c_str());
        mExporter->SetFileFormat(format);
        return mExporter->Export(*mScene);
    }

    /// Changes the first place where the file holds that text.
    void ReplaceInFile(const char* text, const char* newText) {
        std::string content = ReadFile("scene.oza");
        const std::size_t place = content.find(text);
        // Ends only this helper. The test counts as failed but continues with the unchanged file.
        ASSERT_NE(place, std::string::npos) << text;
        WriteFile("scene.oza", content.replace(place, std::strlen(text), newText));
    }

    /// A file of today that says it is of another version.
    void WriteSceneOfVersion(const char* title, const char* number) {
        // Text is needed here, because the version is replaced in the file as plain characters:
        // once with dots and once as a number.
        ASSERT_TRUE(Export("scene.oza", Exporter::eOZAASCII));
        ReplaceInFile("6.0.0", title);
        ReplaceInFile("6000", number);
    }

    // Stops at the first step that fails, so false may come from opening as well as from reading.
    bool Import(KOzaScene& scene) {
        return mImporter->Initialize(GetPath("scene.oza").c_str()) && mImporter->Import(scene);
    }

    /// The nodes of a scene, each behind the one that it stands below.
    static std::string GetHierarchy(KOzaScene& scene) {
        // Nodes directly below the root appear as "/Leg ", deeper ones behind their parent as in
        // "Producer Top/Leg ". The root has no parent and is skipped, and its name is left empty
        // for its children.
        std::string names;
        for (KOzaNodeWalk walk(scene.GetRootNode()); const KOzaNode* node = walk.NextNode();)
            if (const KOzaNode* parent = node->GetParent())
                names += (parent->GetParent() ? std::string(parent->GetNameWithoutNameSpacePrefix()) : "") +
                         "/" + std::string(node->GetNameWithoutNameSpacePrefix()) + " ";
        return names;
    }

    // Has to stay before the other members, which are created from it in this order.
    KOzaSdkManager* mManager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene* mScene = mManager->CreateKOzaScene();
    KOzaExporter* mExporter = mManager->CreateKOzaExporter();
    KOzaImporter* mImporter = mManager->CreateKOzaImporter();
};

TEST_F(FrontEndTest, OzaFilesTellTheirFormatAndVersion) {
    // The importer has no separate formats for version 5: such a file reads as plain binary or
    // ASCII, and just the major version tells the difference.
    const struct {
        Exporter::EFileFormat Written;
        Importer::EFileFormat Read;
        int Major;
    } cases[] = {
        {Exporter::eOZABinary, Importer::eOZABinary, 6},
        {Exporter::eOZAASCII, Importer::eOZAASCII, 6},
        {Exporter::eOZAEncrypted, Importer::eOZAEncrypted, 6},
        {Exporter::eOZA5Binary, Importer::eOZABinary, 5},
        {Exporter::eOZA5ASCII, Importer::eOZAASCII, 5},
    };
    for (const auto& form : cases) {
        SCOPED_TRACE(Exporter::GetFileFormatDescription(form.Written));
        // The extension in capitals has to be recognized, too.
        ASSERT_TRUE(Export("scene.OZA", form.Written)) << mExporter->GetLastErrorString();

        ASSERT_TRUE(mImporter->Initialize(GetPath("scene.OZA").c_str())) << mImporter->GetLastErrorString();
        int major, minor, revision;
        mImporter->GetFileVersion(major, minor, revision);
        EXPECT_EQ(major, form.Major);
        EXPECT_EQ(mImporter->GetFileFormat(), form.Read);

        KOzaScene* scene = mManager->CreateKOzaScene();
        ASSERT_TRUE(mImporter->Import(*scene)) << mImporter->GetLastErrorString();
        EXPECT_NE(scene->GetRootNode()->FindChild("Arm"), nullptr);
    }
}

TEST_F(FrontEndTest, TheLayoutTellsWhichVersionTheLastOfVersion5Is) {
    WriteSceneOfVersion("5.8.0", "5800");
    ASSERT_TRUE(mImporter->Initialize(GetPath("scene.oza").c_str())) << mImporter->GetLastErrorString();
    int major, minor, revision;
    mImporter->GetFileVersion(major, minor, revision);
    // Puts the three parts into one number: 6, 0 and 0 give 600. The file claims 5.8.0 but has the
    // layout of version 6, and the layout wins.
    EXPECT_EQ(major * 100 + minor * 10 + revision, 600);
    EXPECT_TRUE(mImporter->Import(*mScene));
    EXPECT_NE(mScene->GetRootNode()->FindChild("Arm"), nullptr);
}

TEST_F(FrontEndTest, OtherFilesHaveTheirFormatFromTheirExtension) {
    // Starts with a value that none of the calls below should produce, so that a change can be
    // seen.
    auto format = Importer::eOZABinary;
    int major, minor, revision;
    // No such file exists: the extension alone decides, without regard to case, and the dot in the
    // folder's name is not mistaken for it.
    EXPECT_TRUE(mImporter->DetectFileFormat("a.b/run.MCD", format, major, minor, revision));
    EXPECT_EQ(format, Importer::eSuperfluoMcd);
    EXPECT_EQ(major, 0);
    // A null name, a name without a dot, a dot only in the folder and a longer extension all fail,
    // and the format found before stays untouched.
    for (const char* name : {static_cast<const char*>(nullptr), "mcd", "a.mcd/run", "run.mcd2"}) {
        EXPECT_FALSE(mImporter->DetectFileFormat(name, format, major, minor, revision));
    }
    EXPECT_EQ(format, Importer::eSuperfluoMcd);

    EXPECT_TRUE(mImporter->Initialize("scene.dxf")); // opens nothing
    // The file does not exist, which comes to light only now, as Initialize took no more than its
    // name.
    EXPECT_FALSE(mImporter->Import(*mScene));
    EXPECT_EQ(mImporter->GetFileFormat(), Importer::eDxf);
    EXPECT_EQ(mImporter->GetTakeCount(), 0);

    // The next file has its own, unless the caller chose one.
    mImporter->Initialize("scene.obj");
    EXPECT_FALSE(mImporter->Import(*mScene));
    EXPECT_EQ(mImporter->GetFileFormat(), Importer::eObj);
    // From here on the format is the caller's choice, and a new file name does not replace it.
    mImporter->SetFileFormat(Importer::eDxf);
    mImporter->Initialize("scene.txt");
    EXPECT_EQ(mImporter->GetFileFormat(), Importer::eDxf);
}

TEST_F(FrontEndTest, WhatCannotBeOpenedSaysWhy) {
    // Without a preceding Initialize there is no name to open.
    EXPECT_FALSE(mImporter->FileOpen());
    EXPECT_EQ(mImporter->GetLastErrorID(), KOzaIO::eUninitializedFileName);
    // Opening a named pipe for reading normally blocks until somebody writes to it, so the
    // importer has to refuse it before that.
    ASSERT_EQ(mkfifo(GetPath("pipe.oza").c_str(), 0600), 0);
    for (const char* name : {"missing.oza", "pipe.oza"}) {
        EXPECT_FALSE(mImporter->Initialize(GetPath(name).c_str()));
        EXPECT_EQ(mImporter->GetLastErrorID(), KOzaIO::eFileNotOpened);
    }
    EXPECT_FALSE(Export("pipe.oza", Exporter::eOZABinary));
    // No reader waits for whoever may write to a pipe.
    for (int format = 0; format < Importer::eFileFormatCount; ++format) {
        const auto fileFormat = static_cast<Importer::EFileFormat>(format);
        const std::string path = GetPath("pipe.") + Importer::GetFileFormatExtension(fileFormat);
        // Where formats share an extension the pipe is already there and this call changes
        // nothing, so its result does not matter.
        mkfifo(path.c_str(), 0600);
        mImporter->SetFileFormat(fileFormat);
        // Either step may refuse, depending on when a format opens its file. A reader that waited
        // would hang the test here.
        EXPECT_FALSE(mImporter->Initialize(path.c_str()) && mImporter->Import(*mScene)) << path;
    }
    // The loop left its last format as the caller's choice, which would otherwise apply to the
    // next file as well.
    mImporter->SetFileFormat(Importer::eOZABinary);

    WriteSceneOfVersion("7.0.0", "7000");
    EXPECT_FALSE(mImporter->Initialize(GetPath("scene.oza").c_str()));
    EXPECT_EQ(mImporter->GetLastErrorID(), KOzaIO::eFileVersionNotSupportedYet);
    EXPECT_STREQ(mImporter->GetLastErrorString(), "OZA File version 7 is not supported in this product");
}

TEST_F(FrontEndTest, PasswordsAreAskedFor) {
    mExporter->SetPassword("open sesame");
    ASSERT_TRUE(Export("scene.oza", Exporter::eOZABinary));

    // Opening succeeds without the password; it is asked for when the content is read.
    ASSERT_TRUE(mImporter->Initialize(GetPath("scene.oza").c_str()));
    EXPECT_FALSE(mImporter->Import(*mScene));
    EXPECT_EQ(mImporter->GetLastErrorID(), KOzaIO::ePasswordError);
    EXPECT_STREQ(mImporter->GetLastErrorString(),
                 "File is password protected and the provided password is wrong.");
    // The scene held Arm before, so the failed import has emptied it and put nothing in its place.
    EXPECT_EQ(mScene->GetRootNode()->GetChildCount(), 0);

    // The same importer can go on with the file, without another Initialize.
    mImporter->SetPassword("open sesame");
    EXPECT_TRUE(mImporter->Import(*mScene));
    EXPECT_EQ(mScene->GetRootNode()->GetChildCount(), 1);
}

TEST_F(FrontEndTest, ChoicesOfTheCallerStandAboveTheFile) {
    KOzaNode* arm = mScene->GetRootNode()->GetChild(0);
    for (const char* name : {"Walk", "Run"}) {
        mScene->CreateTake(name);
        // The key goes into whichever take is current, so the take has to be selected first.
        arm->SetCurrentTakeNode(name);
        arm->GetCurrentTakeNode()->GetTranslationX()->KeyInsertValue(KTime(), 3.0F);
    }
    mScene->SetCurrentTake("Run");
    mExporter->SetPassword("open sesame");
    ASSERT_TRUE(Export("scene.oza", Exporter::eOZABinary));

    // They hold whether they came before the file was asked for its takes or after.
    ASSERT_TRUE(mImporter->Initialize(GetPath("scene.oza").c_str()));
    // Set before the file is asked for its takes, while the deselected take, the pivots and the
    // password follow after. Both kinds have to reach the options below.
    mImporter->SetState(Importer::eGlobalSettings, false);
    ASSERT_EQ(mImporter->GetTakeCount(), 2);
    EXPECT_STREQ(mImporter->GetCurrentTakeName(), "Run");
    EXPECT_EQ(mImporter->GetTakeInfo(-1), nullptr);
    EXPECT_EQ(mImporter->GetTakeInfo(2), nullptr);
    // Take 0 is Walk, which the imports below therefore leave out.
    mImporter->GetTakeInfo(0)->mSelect = false;
    mImporter->SetState(Importer::ePivots, false);
    mImporter->SetPassword("open sesame");

    // Builds options from the file and lays the caller's choices over them. They have to be given
    // back with ReleaseImportOptions.
    auto* options = static_cast<KStreamOptionsOza*>(mImporter->GetImportOptions(Importer::eParseFile));
    ASSERT_NE(options, nullptr);
    EXPECT_FALSE(options->mTakeInfos[0]->mSelect);
    EXPECT_FALSE(options->GetOption(KStreamOptionsOza::kGlobalSettings));
    EXPECT_FALSE(options->GetOption(KStreamOptionsOza::kPivots));
    EXPECT_FALSE(options->GetOption(KStreamOptionsOza::kMergeLayersAndTimeWarps)); // as the file has it
    mImporter->ReleaseImportOptions(options);

    // Two rounds show that an import does not use up the choices: the second scene lacks Walk as
    // well.
    for (int i = 0; i < 2; ++i) {
        KOzaScene* scene = mManager->CreateKOzaScene();
        ASSERT_TRUE(mImporter->Import(*scene)) << mImporter->GetLastErrorString();
        EXPECT_TRUE(scene->FindTakeName("Run"));
        EXPECT_FALSE(scene->FindTakeName("Walk"));
    }

    // Options may bring the importer's own scene information.
    KStreamOptionsOza own;
    own.mSceneInfo = mManager->CreateKOzaSceneInfo();
    own.mSceneInfo->mTitle = "Runner";
    mImporter->GetImportOptionsInfo(&own);
    // Source and destination are now the same object, so a copy that cleared its destination first
    // would lose the title.
    own.mSceneInfo = mImporter->GetSceneInfo();
    mImporter->GetImportOptionsInfo(&own);
    EXPECT_STREQ(mImporter->GetSceneInfo()->mTitle, "Runner");
}

/// The product tries every cut of a small text, the slower builds with sanitizers a share. Those of gcc say
/// what they are, and clang is used for no others.
#if defined(__SANITIZE_ADDRESS__) || defined(__clang__)
constexpr int kCutStep = 13;
#else
// Bytes between two cuts of the version 5 text. The version 5 binary file uses 13 times as many,
// and the version 6 files have a fixed step.
constexpr int kCutStep = 1;
#endif

TEST_F(FrontEndTest, AFileCutAnywhereIsRefusedOrComplete) {
    const struct {
        Exporter::EFileFormat Format;
        int Step;
    } cases[] = {{Exporter::eOZA5Binary, 13 * kCutStep},
                 {Exporter::eOZA5ASCII, kCutStep},
                 {Exporter::eOZABinary, 1999},
                 {Exporter::eOZAASCII, 1999},
                 {Exporter::eOZAEncrypted, 1999}};
    KOzaScene* scene = mManager->CreateKOzaScene();
    for (const auto& form : cases) {
        SCOPED_TRACE(Exporter::GetFileFormatDescription(form.Format));
        mExporter->Initialize(GetPath("scene.oza").c_str());
        // Switching off all that can be left out keeps the file small, and with it the number of
        // imports.
        for (int state = 0; state < Exporter::eExportStateCount; ++state)
            mExporter->SetState(Exporter::EExportState(state), false);
        mExporter->SetFileFormat(form.Format);
        ASSERT_TRUE(mExporter->Export(*mScene));
        ASSERT_TRUE(Import(*scene)) << mImporter->GetLastErrorString();
        // Describes the import of the uncut file, against which each shortened one is measured.
        const std::string whole = DescribeScene(*scene);
        const std::string content = ReadFile("scene.oza");
        // Lets the importer finish with the file before it is cut.
        mImporter->Reset();

        int refused = 0;
        // The file only shrinks, so it need not be written again for each cut. The size is
        // unsigned, and the minimum keeps it from wrapping: with 5 bytes left and a step of 13, 5
        // are taken off and the loop ends.
        for (std::size_t size = content.size(); size > 0; size -= std::min<std::size_t>(size, form.Step)) {
            std::filesystem::resize_file(GetPath("scene.oza"), size);
            if (!Import(*scene)) {
                ++refused;
                // A cut file must be called corrupted, not fail with some other error.
                EXPECT_EQ(mImporter->GetLastErrorID(), KOzaIO::eFileCorrupted)
                    << size << ": " << mImporter->GetLastErrorString();
            } else if (DescribeScene(*scene) != whole) {
                // The text may end between two main blocks.
                EXPECT_EQ(mImporter->GetFileFormat(), Importer::eOZAASCII) << size;
                // As many closing as opening braces in the part that was kept mean that the cut
                // lies outside of all blocks.
                EXPECT_EQ(std::count(content.begin(), content.begin() + size, '{'),
                          std::count(content.begin(), content.begin() + size, '}'))
                    << size;
            }
            mImporter->Reset();
        }
        // Guards the loop itself: without a single refusal the cuts would have tested nothing.
        EXPECT_GT(refused, 0);
    }
}

TEST_F(FrontEndTest, NodesOfAnyNameKeepTheirPlaceAndAnimation) {
    const struct {
        Exporter::EFileFormat Format;
        const char* Version;
    } cases[] = {{Exporter::eOZABinary, nullptr},
                 {Exporter::eOZABinary, "OZA200602_KV75"},
                 {Exporter::eOZABinary, "OZA60_KV60"},
                 {Exporter::eOZA5Binary, nullptr},
                 {Exporter::eOZA5Binary, "OZA53_KV55"}};
    for (const auto& form : cases) {
        SCOPED_TRACE(std::string(Exporter::GetFileFormatDescription(form.Format)) +
                     (form.Version ? form.Version : ", no version"));
        KOzaScene* scene = mManager->CreateKOzaScene();
        // Each node gets the next power of two as its X position, so sums of parent and child are
        // unique. Scene stands at 1 and its Hand at 1 + 2 = 3, the last pair at 1024 and 1024 +
        // 2048 = 3072.
        int position = 1;
        for (const char* name : {"Scene", "Camera Switcher", "Arm", "arm", "Arm", "Arm_ncl1_1"}) {
            KOzaNode* parent = scene->GetRootNode();
            for (const char* nodeName : {name, "Hand"}) {
                KOzaNode* node = mManager->CreateKOzaNode(nodeName);
                parent->AddChild(node);
                node->CreateTakeNode("Walk");
                node->SetCurrentTakeNode("Walk");
                node->GetCurrentTakeNode()->GetTranslationX()->KeyInsertValue(KTime(), position);
                parent = node;
                position *= 2;
            }
        }

        mExporter->Initialize(GetPath("scene.oza").c_str());
        mExporter->SetFileFormat(form.Format);
        // A null version leaves the one that the format uses by default.
        if (form.Version) {
            EXPECT_TRUE(mExporter->SetFileExportVersion(form.Version, KOzaSceneRenamer::eToOzaOfVersion));
        }
        ASSERT_TRUE(mExporter->Export(*scene)) << mExporter->GetLastErrorString();
        KOzaScene* loaded = mManager->CreateKOzaScene();
        ASSERT_TRUE(Import(*loaded)) << mImporter->GetLastErrorString();
        // Turns names made unique for the file back into plain ones, so repeated names are
        // expected again below.
        KOzaSceneRenamer(*loaded).RenameFor(KOzaSceneRenamer::eFromOza);

        // The positions are keys of this take, and the global position below is computed from the
        // current one.
        loaded->SetCurrentTake("Walk");
        // Keyed by position, because the names repeat. A node that lost its parent or its
        // animation would turn up under a different key.
        std::map<double, std::string> names;
        for (KOzaNodeWalk walk(loaded->GetRootNode()); KOzaNode* node = walk.NextNode();)
            if (node->GetParent())
                names[node->GetGlobalFromCurrentTake(KTime()).GetT()[0]] =
                    node->GetNameWithoutNameSpacePrefix();
        // Names are not all as they were given: the space in "Camera Switcher" has become an
        // underscore, and "Arm_ncl1_1" reads as a renamed "Arm".
        const std::map<double, std::string> expected = {{1, "Scene"},  {3, "Hand"},   {4, "Camera_Switcher"},
                                                        {12, "Hand"},  {16, "Arm"},   {48, "Hand"},
                                                        {64, "arm"},   {192, "Hand"}, {256, "Arm"},
                                                        {768, "Hand"}, {1024, "Arm"}, {3072, "Hand"}};
        EXPECT_EQ(names, expected);
    }
}

TEST_F(FrontEndTest, NamesOfTheSceneItselfMeanNoOtherNode) {
    // All that hangs on the root names "Model::Scene", and so may a node of older files.
    mScene->GetRootNode()->AddChild(mManager->CreateKOzaNode("Leg"));
    ASSERT_TRUE(Export("scene.oza", Exporter::eOZAASCII));
    // Changes the first such line only; connections in the file that name "Model::Arm" stay as
    // they are.
    ReplaceInFile("Model: \"Model::Arm\"", "Model: \"Model::Scene\"");
    KOzaScene* scene = mManager->CreateKOzaScene();
    ASSERT_TRUE(Import(*scene)) << mImporter->GetLastErrorString();
    EXPECT_EQ(GetHierarchy(*scene), "/Leg /Scene ");

    // Nor does the root hang on a node.
    ASSERT_TRUE(Export("scene.oza", Exporter::eOZAASCII));
    // Swaps the two ends of the connection, which now puts the scene below Arm. It has to be
    // ignored, and Arm still ends up below the root.
    ReplaceInFile("\"Model::Arm\", \"Model::Scene\"", "\"Model::Scene\", \"Model::Arm\"");
    ASSERT_TRUE(Import(*scene)) << mImporter->GetLastErrorString();
    EXPECT_EQ(GetHierarchy(*scene), "/Leg /Arm ");

    // The settings have their own copy of a producer camera. What hangs on that in the file stays.
    ASSERT_TRUE(Export("scene.oza", Exporter::eOZAASCII));
    // Puts Leg below a producer camera, which then has to appear as a node of the scene for Leg to
    // keep its parent.
    ReplaceInFile("\"Model::Leg\", \"Model::Scene\"", "\"Model::Leg\", \"Model::Producer Top\"");
    ASSERT_TRUE(Import(*scene)) << mImporter->GetLastErrorString();
    EXPECT_EQ(GetHierarchy(*scene), "/Arm /Producer Top Producer Top/Leg ");
}

TEST_F(FrontEndTest, ScenesWithinOtherFilesBringTheirLayout) {
    mScene->GetRootNode()->GetChild(0)->SetNodeAttribute(mManager->CreateKOzaLight());
    for (const bool isBefore : {false, true}) {
        ozaplugins_200602_KOzaObject::IOzaObject* file = ozaplugins_200602_KOzaObject::KOzaObjectCreate();
        // Chooses the layout of the enclosing file. The scene has to be written in that layout,
        // not in the one an exporter would take for a file of its own.
        file->SetIsBeforeVersion6(isBefore);
        ASSERT_TRUE(file->ProjectCreate(GetPath("parts.oza").c_str(), true));
        // Made for this particular file, and passed to Export together with it, so no path is
        // needed.
        KStreamOptions* options = mExporter->GetExportOptions(file);
        {
            // Opens a block that its destructor closes, so the scope must end before the project
            // is closed.
            const KOza::WriteBlock block(*file, "Part");
            EXPECT_TRUE(mExporter->Export(*mScene, options, file));
        }
        mExporter->ReleaseExportOptions(options);
        // The exporter may not leave the caller's file switched to the other layout.
        EXPECT_EQ(file->IsBeforeVersion6(), isBefore);
        ASSERT_TRUE(file->ProjectClose());

        ASSERT_TRUE(file->ProjectOpen(GetPath("parts.oza").c_str(), false, true));
        KOzaScene* scene = mManager->CreateKOzaScene();
        {
            // The scene lies within this block, so both the options and the import have to be read
            // while it is open.
            const KOza::ReadBlock block(*file, "Part");
            options = mImporter->GetImportOptions(file);
            ASSERT_NE(options, nullptr);
            EXPECT_TRUE(mImporter->Import(*scene, options, file));
            mImporter->ReleaseImportOptions(options);
        }
        ASSERT_EQ(GetHierarchy(*scene), "/Arm ");
        EXPECT_TRUE(scene->GetRootNode()->GetChild(0)->GetLight());
        EXPECT_EQ(file->IsBeforeVersion6(), isBefore);
        file->Destroy();
    }
}

TEST_F(FrontEndTest, WhoeverListensToTheSceneMayDestroyWhatJoinsIt) {
    KOzaNode* arm = mScene->GetRootNode()->GetChild(0);
    for (const char* name : {"Eye", "Leg"}) {
        KOzaMesh* mesh = mManager->CreateKOzaMesh();
        // Three points form one triangle, so that the geometry formats have something to write.
        mesh->InitControlPoints(3);
        mesh->BeginPolygon(-1, -1, -1);
        for (int i = 0; i < 3; ++i) {
            // Places the points at (0, 0), (1, 1) and (2, 4), which do not lie on one line.
            mesh->GetControlPoints()[i].Set(i, i * i, 0, 1);
            mesh->AddPolygon(i, -1);
        }
        KOzaNode* node = mManager->CreateKOzaNode(name);
        node->SetNodeAttribute(mesh);
        mScene->GetRootNode()->AddChild(node);
        // Ties the node to Arm, so destroying the one while the file is read affects a link of the
        // other.
        node->SetTarget(arm);
    }
    constexpr struct {
        const char* Name;
        Exporter::EFileFormat Format;
        // How far the moment of interruption moves between two imports. The Oza files go in steps
        // of five.
        int Step;
    } files[] = {{"scene.oza", Exporter::eOZABinary, 5},
                 {"older.oza", Exporter::eOZA5Binary, 5},
                 {"scene.obj", Exporter::eObj, 1},
                 {"scene.dxf", Exporter::eDxf, 1},
                 {"scene.3ds", Exporter::e3ds, 1},
                 {"scene.dae", Exporter::eCollada, 1}};
    for (const auto& file : files) {
        ASSERT_TRUE(Export(file.Name, file.Format));
        ASSERT_TRUE(mImporter->Initialize(GetPath(file.Name).c_str()));
        bool hasHappened = true;
        // Imports the file again and again, interrupting a little later each time, and ends with
        // the first import that is over before its interruption comes.
        for (int step = 0; hasHappened; step += file.Step) {
            KOzaScene* scene = mManager->CreateKOzaScene();
            KOzaNode& root = *scene->GetRootNode();
            const Interruption interruption(root, step, [&] {
                // Goes backwards, because each destroyed child leaves the list and would shift the
                // ones behind it.
                for (int i = root.GetChildCount() - 1; i >= 0; --i)
                    mManager->DestroyKOzaNode(root.GetChild(i), true);
            });
            // Losing its nodes on the way is no error for an import.
            EXPECT_TRUE(mImporter->Import(*scene)) << file.Name << ' ' << step;
            hasHappened = interruption.HasHappened();
            // There were three nodes in the exported scene; more would mean that something was
            // added twice.
            EXPECT_LE(root.GetChildCount(), 3) << file.Name << ' ' << step;
            mManager->DestroyKOzaScene(scene, true);
        }
    }
}

/// Calls a function whenever an import or export tells how far it is.
struct ProgressOptions : KStreamOptionsOza {
    // The function is kept outside of the object, as the callback cannot capture anything.
    explicit ProgressOptions(std::function<void()> function) {
        smFunction = std::move(function);
        ProgressCallback = [](const char*, const char*, float) { smFunction(); };
    }
    // The function refers to locals of the test, so it must not stay behind when they end.
    ~ProgressOptions() override { smFunction = nullptr; }
    // Shared by all instances: the options built last decide what is called, so export and import
    // options cannot be used in turns.
    static inline std::function<void()> smFunction;
};

TEST_F(FrontEndTest, NothingElseIsDoneWithAnImporterOrExporterAtWork) {
    const std::string path = GetPath("scene.oza");
    const std::string otherPath = GetPath("other.oza");
    // This file exists and is valid, so a refused Initialize can only be due to the work in
    // progress.
    ASSERT_TRUE(Export("other.oza", Exporter::eOZABinary));
    KOzaScene* scene = mManager->CreateKOzaScene();
    scene->SetSceneInfo(mManager->CreateKOzaSceneInfo());
    scene->GetSceneInfo()->mTitle = "Legs";
    scene->GetRootNode()->AddChild(mManager->CreateKOzaNode("Leg"));

    KOzaSdkManager& manager = *mManager;
    // The attempt itself is an argument and is made before the body runs, so the error text read
    // here is already that of the attempt.
    const auto expectBusy = [](KOzaIO& frontEnd, bool isDone) {
        EXPECT_FALSE(isDone);
        EXPECT_STREQ(frontEnd.GetLastErrorString(), "Busy: an import or export is in progress");
    };
    // Serves exporters and importers alike: the first parameter takes either one, the second the
    // manager's function that destroys it.
    const auto disturb = [&](auto* frontEnd, auto destroy) {
        expectBusy(*frontEnd, frontEnd->Initialize(otherPath.c_str()));
        // These two return nothing to check. That they had no effect shows in the work itself,
        // which still succeeds.
        frontEnd->FileClose();
        frontEnd->Reset();
        EXPECT_FALSE((manager.*destroy)(frontEnd));
        // Nor with the scene, which ends when the work is done.
        Exporter* exporter = manager.CreateKOzaExporter();
        expectBusy(*exporter, exporter->Export(*scene));
        Importer* importer = manager.CreateKOzaImporter();
        expectBusy(*importer, importer->Import(*scene));
    };
    // Called at every progress report, so the attempts repeat throughout the export.
    ProgressOptions exportOptions([&] {
        disturb(mExporter, &KOzaSdkManager::DestroyKOzaExporter);
        EXPECT_FALSE(mExporter->FileCreate());
        EXPECT_FALSE(mExporter->Export(*mScene));
    });
    ASSERT_TRUE(mExporter->Initialize(path.c_str()));
    mExporter->SetFileFormat(Exporter::eOZA5Binary);
    EXPECT_TRUE(mExporter->Export(*scene, &exportOptions)) << mExporter->GetLastErrorString();

    ASSERT_TRUE(mImporter->Initialize(path.c_str()));
    ProgressOptions importOptions([&] {
        disturb(mImporter, &KOzaSdkManager::DestroyKOzaImporter);
        EXPECT_FALSE(mImporter->FileOpen());
        EXPECT_FALSE(mImporter->GetImportOptions(Importer::eParseFile));
        // Accepted even though the import is filling this scene: the scene stays until the import
        // has ended.
        EXPECT_TRUE(mManager->DestroyKOzaScene(scene, true));
    });
    const int sceneCount = mManager->GetKOzaSceneCount();
    EXPECT_TRUE(mImporter->Import(*scene, &importOptions));
    // The scene is gone now and must not be used below; only the count tells that it was
    // destroyed.
    EXPECT_EQ(mManager->GetKOzaSceneCount(), sceneCount - 1);
    // Without the options no callback interferes, and the importer still works after all the
    // attempts. The result has Leg but not the former Arm, since an import replaces the content of
    // the scene.
    EXPECT_TRUE(mImporter->Import(*mScene));
    EXPECT_EQ(GetHierarchy(*mScene), "/Leg ");
    EXPECT_EQ(mScene->GetSceneInfo()->mTitle, "Legs");
}

TEST_F(FrontEndTest, AnExporterIsAtWorkWhileItPreparesTheScene) {
    KOzaNode* arm = mScene->GetRootNode()->GetChild(0);
    KOzaMesh* mesh = mManager->CreateKOzaMesh();
    mesh->AM(mManager->CreateKOzaMaterial("Skin"));
    arm->SetNodeAttribute(mesh);
    // Step 0 asks for the first occasion at Arm, which comes while Export is running.
    const Interruption interruption(*arm, 0, [&] {
        EXPECT_FALSE(mExporter->Initialize(GetPath("other.oza").c_str()));
        EXPECT_FALSE(mExporter->FileCreate());
    });
    EXPECT_TRUE(Export("scene.oza", Exporter::eOZABinary));
    EXPECT_TRUE(interruption.HasHappened());
    // The attempts from within have not created other.oza.
    EXPECT_EQ(CountFiles(), 1);
}

TEST_F(FrontEndTest, AnImportThatRunsOutOfMemoryLeavesNothing) {
    // Enough nodes that the import exceeds each of the limits below.
    for (int i = 0; i < 500; ++i)
        mScene->GetRootNode()->AddChild(mManager->CreateKOzaNode("Leg"));
    ASSERT_TRUE(Export("scene.oza", Exporter::eOZABinary));
    KOzaScene* scene = mManager->CreateKOzaScene();

    const LimitedMemory memory;
    for (const std::size_t megabytes : {1, 3, 4}) {
        // Scales with the pointer size: 1 megabyte stays 1048576 bytes with 8-byte pointers and
        // becomes 524288 with 4-byte ones.
        LimitedMemory::BytesLeft = (megabytes << 20) * sizeof(void*) / 8;
        EXPECT_FALSE(mImporter->Initialize(GetPath("scene.oza").c_str()) && mImporter->Import(*scene));
        // Running out of memory has to be reported like any other failure, with a code and a text.
        EXPECT_NE(mImporter->GetLastErrorID(), -1);
        EXPECT_STRNE(mImporter->GetLastErrorString(), "");
        EXPECT_EQ(scene->GetRootNode()->GetChildCount(), 0);
    }
    // Practically no limit, but far enough from the largest value that adding to it does not
    // overflow. The import then shows that the failures have done the importer no lasting harm.
    LimitedMemory::BytesLeft = SIZE_MAX / 2;
    EXPECT_TRUE(mImporter->Import(*scene));
}

TEST_F(FrontEndTest, ImportsOfAllFormatsEndWithTheMemory) {
    // So many that each step of an import needs more than what is held back for single objects.
    KOzaNode* root = mScene->GetRootNode();
    for (int i = 0; i < 500; ++i) {
        KOzaMesh* mesh = mManager->CreateKOzaMesh();
        mesh->InitControlPoints(3);
        mesh->GetControlPoints()[1].Set(1, 0, 0, 1);
        mesh->GetControlPoints()[2].Set(0, 1, 0, 1);
        // Lets every polygon name its own material, so that all four are used by the mesh.
        mesh->InitMaterialIndices(KOzaLayerElement::eByPolygon);
        for (const char* name : {"Skin", "Hair", "Nail", "Sole"}) {
            // The number behind the name makes 2000 different materials out of four names. AM
            // returns the index that the polygon refers to.
            mesh->BeginPolygon(mesh->AM(mManager->CreateKOzaMaterial(KString(name) + i)), -1, -1);
            for (int point = 0; point < 3; ++point)
                mesh->AddPolygon(point, -1);
        }
        KOzaNode* node = mManager->CreateKOzaNode(KString("Leg") + i);
        node->SetNodeAttribute(mesh);
        root->AddChild(node);
    }

    const std::pair<const char*, Exporter::EFileFormat> formats[] = {
        {"scene.oza", Exporter::eOZABinary}, {"scene5.oza", Exporter::eOZA5Binary},
        {"scene.dxf", Exporter::eDxf},       {"scene.3ds", Exporter::e3ds},
        {"scene.obj", Exporter::eObj},       {"scene.dae", Exporter::eCollada},
    };
    for (const auto& [name, format] : formats) {
        ASSERT_TRUE(Export(name, format)) << name;
        std::size_t needed = 0;
        // The full amount has to come first: that round runs without a limit and measures what the
        // others get a share of.
        for (const int percent : {100, 90, 82, 65, 50, 30, 10}) {
            SCOPED_TRACE(std::string(name) + " with " + std::to_string(percent) + " %");
            KOzaScene* scene = mManager->CreateKOzaScene();
            mImporter->Initialize(GetPath(name).c_str());
            const LimitedMemory memory;
            // Sets the low mark to the present amount, so that the difference afterwards covers
            // this import alone.
            const std::size_t before = LimitedMemory::LeastBytesLeft = LimitedMemory::BytesLeft;
            // Skipped in the first round, when nothing has been measured yet. Dividing first
            // avoids an overflow and loses less than 100 bytes per percent.
            if (needed > 0)
                LimitedMemory::BytesLeft = needed / 100 * percent;
            // Each smaller share has to fail, even 90 percent, so no part of an import may go
            // missing unnoticed.
            EXPECT_EQ(mImporter->Import(*scene), percent == 100);
            EXPECT_EQ(scene->GetRootNode()->GetChildCount() > 0, percent == 100);
            // The peak, not the sum, of what was in use: with 1000 megabytes before and 700 at the
            // lowest point, the import needs 300, and 90 percent allows 270.
            if (needed == 0)
                needed = before - LimitedMemory::LeastBytesLeft;
            // Lifts the limit before cleaning up, and before the next format is exported.
            LimitedMemory::BytesLeft = before;
            mManager->DestroyKOzaScene(scene, true);
        }
    }
}

/// Does the work once, and again with so little memory that it ends amid what comes last: what is held back
/// for single objects would not be enough for the rest.
template <typename Work> void ExpectToEndWithoutMemory(Work work) {
    const LimitedMemory memory;
    // Done before the measurement, so that the reserve is not counted in what the work needs.
    ASSERT_TRUE(OzaSdkHoldReserve());
    const std::size_t before = LimitedMemory::LeastBytesLeft = LimitedMemory::BytesLeft;
    ASSERT_TRUE(work());
    const std::size_t needed = before - LimitedMemory::LeastBytesLeft;
    // Stops the work at different distances from its end: with 40 megabytes needed, the limits are
    // 35, 32 and 20.
    for (const std::size_t missing : {std::size_t(5 << 20), std::size_t(8 << 20), needed / 2}) {
        // The amounts are unsigned, so taking more than is needed would wrap around to a huge
        // limit.
        ASSERT_GT(needed, missing);
        // The round before may have used up the reserve, and each one should start with a full
        // one.
        ASSERT_TRUE(OzaSdkHoldReserve());
        LimitedMemory::BytesLeft = needed - missing;
        EXPECT_FALSE(work());
        // Restores the memory at once, so that the next round can fill the reserve again.
        LimitedMemory::BytesLeft = before;
    }
}

TEST_F(FrontEndTest, CharactersMayOutgrowTheMemory) {
    // Gives 2500 bones with 8-byte pointers and 5000 with 4-byte ones, where each bone takes less
    // memory.
    constexpr int kBoneCount = 20000 / sizeof(void*);
    KOzaNode* root = mScene->GetRootNode();
    KOzaScene* scene = mManager->CreateKOzaScene();
    // Exports the scene as it is at that moment, with all memory available, and then has only the
    // import run out.
    const auto expectImportToEnd = [&](Exporter::EFileFormat format) {
        ASSERT_TRUE(Export("scene.oza", format));
        ExpectToEndWithoutMemory([&] {
            const bool isRead = Import(*scene);
            // A failed import may not leave any node, and a successful one has to bring some.
            EXPECT_EQ(scene->GetRootNode()->GetChildCount() > 0, isRead);
            // Empties the scene after each round, so that every round starts with the same memory
            // in use.
            scene->Clear();
            return isRead;
        });
    };

    // A skin with many bones.
    KOzaMesh* mesh = mManager->CreateKOzaMesh();
    // With 200 points for every bone there are 500000 weights on a system with 8-byte pointers.
    mesh->InitControlPoints(200);
    for (int i = 0; i < kBoneCount; ++i) {
        KOzaLink* link = mManager->CreateKOzaLink();
        // All links may name the same node: it is the number of links and weights that matters
        // here, not the skeleton.
        link->SetLink(root);
        for (int point = 0; point < 200; ++point)
            link->AddControlPointIndex(point, 1);
        mesh->AddLink(link);
    }
    root->GetChild(0)->SetNodeAttribute(mesh);
    // The exporter is put to the same test before its file is used for the importer.
    ExpectToEndWithoutMemory([&] { return Export("scene.oza", Exporter::eOZABinary); });
    expectImportToEnd(Exporter::eOZABinary);
    expectImportToEnd(Exporter::eOZA5Binary);

    // Many takes.
    root->GetChild(0)->SetNodeAttribute(nullptr);
    // The skin has been taken off the node before this, so the memory needed now comes from the
    // takes.
    for (int i = 0; i < 2000; ++i)
        mScene->CreateTake(KString("Take ") + i);
    expectImportToEnd(Exporter::eOZABinary);
    // Removes the takes again, so that the last case measures the bones rather than these.
    for (int i = 0; i < 2000; ++i)
        mScene->RemoveTake(KString("Take ") + i);

    // A take with many bones.
    for (int i = 0; i < kBoneCount; ++i)
        root->AddChild(mManager->CreateKOzaNode("Bone"));
    // The nodes are there before the take is, and the one take then has all of them to cover.
    mScene->CreateTake("Walk");
    expectImportToEnd(Exporter::eOZABinary);
}

} // namespace
} // namespace ozaplugins_200602
