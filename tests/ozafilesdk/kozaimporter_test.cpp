#include "ozafilesdk/kozaimporter.h"

#include "ozafilesdk/io/kstreamoptionsoza.h"
#include "ozafilesdk/kozaexporter.h"
#include "ozafilesdk/scene/kozascene.h"
#include "tests/kbaselib/limitedmemory.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"
#include "tests/token/projectfolder.h"

namespace ozaplugins_200602 {
namespace {

using Exporter = KOzaExporter;
using Importer = KOzaImporter;

/// An exporter, an importer and a scene with one node.
class FrontEndTest : public ProjectFolder {
protected:
    FrontEndTest() { mScene->GetRootNode()->AddChild(mManager->CreateKOzaNode("Arm")); }
    ~FrontEndTest() override { mManager->DestroyKOzaSdkManager(); }

    bool Export(const char* name, Exporter::EFileFormat format) {
        mExporter->Initialize(GetPath(name).c_str());
        mExporter->SetFileFormat(format);
        return mExporter->Export(*mScene);
    }

    /// A file of today that says it is of another version.
    void WriteSceneOfVersion(const char* title, const char* number) {
        ASSERT_TRUE(Export("scene.oza", Exporter::eOZAASCII));
        std::string text = ReadFile("scene.oza");
        text.replace(text.find("6.0.0"), 5, title);
        text.replace(text.find("6000"), 4, number);
        WriteFile("scene.oza", text);
    }

    KOzaSdkManager* mManager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene* mScene = mManager->CreateKOzaScene();
    KOzaExporter* mExporter = mManager->CreateKOzaExporter();
    KOzaImporter* mImporter = mManager->CreateKOzaImporter();
};

TEST_F(FrontEndTest, OzaFilesTellTheirFormatAndVersion) {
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
    EXPECT_EQ(major * 100 + minor * 10 + revision, 600);
    EXPECT_TRUE(mImporter->Import(*mScene));
    EXPECT_NE(mScene->GetRootNode()->FindChild("Arm"), nullptr);
}

TEST_F(FrontEndTest, OtherFilesHaveTheirFormatFromTheirExtension) {
    auto format = Importer::eOZABinary;
    int major, minor, revision;
    EXPECT_TRUE(mImporter->DetectFileFormat("a.b/run.MCD", format, major, minor, revision));
    EXPECT_EQ(format, Importer::eSuperfluoMcd);
    EXPECT_EQ(major, 0);
    for (const char* name : {static_cast<const char*>(nullptr), "mcd", "a.mcd/run", "run.mcd2"}) {
        EXPECT_FALSE(mImporter->DetectFileFormat(name, format, major, minor, revision));
    }
    EXPECT_EQ(format, Importer::eSuperfluoMcd);

    EXPECT_TRUE(mImporter->Initialize("scene.dxf")); // opens nothing
    EXPECT_FALSE(mImporter->Import(*mScene));
    EXPECT_EQ(mImporter->GetFileFormat(), Importer::eDxf);
    EXPECT_EQ(mImporter->GetTakeCount(), 0);
}

TEST_F(FrontEndTest, WhatCannotBeOpenedSaysWhy) {
    EXPECT_FALSE(mImporter->FileOpen());
    EXPECT_EQ(mImporter->GetLastErrorID(), KOzaIO::eUninitializedFileName);
    EXPECT_FALSE(mImporter->Initialize(GetPath("missing.oza").c_str()));
    EXPECT_EQ(mImporter->GetLastErrorID(), KOzaIO::eFileNotOpened);

    WriteSceneOfVersion("7.0.0", "7000");
    EXPECT_FALSE(mImporter->Initialize(GetPath("scene.oza").c_str()));
    EXPECT_EQ(mImporter->GetLastErrorID(), KOzaIO::eFileVersionNotSupportedYet);
    EXPECT_STREQ(mImporter->GetLastErrorString(), "OZA File version 7 is not supported in this product");
}

TEST_F(FrontEndTest, PasswordsAreAskedFor) {
    mExporter->SetPassword("open sesame");
    ASSERT_TRUE(Export("scene.oza", Exporter::eOZABinary));

    ASSERT_TRUE(mImporter->Initialize(GetPath("scene.oza").c_str()));
    EXPECT_FALSE(mImporter->Import(*mScene));
    EXPECT_EQ(mImporter->GetLastErrorID(), KOzaIO::ePasswordError);
    EXPECT_STREQ(mImporter->GetLastErrorString(),
                 "File is password protected and the provided password is wrong.");
    EXPECT_EQ(mScene->GetRootNode()->GetChildCount(), 0);

    mImporter->SetPassword("open sesame");
    EXPECT_TRUE(mImporter->Import(*mScene));
    EXPECT_EQ(mScene->GetRootNode()->GetChildCount(), 1);
}

TEST_F(FrontEndTest, ChoicesOfTheCallerStandAboveTheFile) {
    KOzaNode* arm = mScene->GetRootNode()->GetChild(0);
    for (const char* name : {"Walk", "Run"}) {
        mScene->CreateTake(name);
        arm->SetCurrentTakeNode(name);
        arm->GetCurrentTakeNode()->GetTranslationX()->KeyInsertValue(KTime(), 3.0F);
    }
    mScene->SetCurrentTake("Run");
    mExporter->SetPassword("open sesame");
    ASSERT_TRUE(Export("scene.oza", Exporter::eOZABinary));

    // They hold whether they came before the file was asked for its takes or after.
    ASSERT_TRUE(mImporter->Initialize(GetPath("scene.oza").c_str()));
    mImporter->SetState(Importer::eGlobalSettings, false);
    ASSERT_EQ(mImporter->GetTakeCount(), 2);
    EXPECT_STREQ(mImporter->GetCurrentTakeName(), "Run");
    EXPECT_EQ(mImporter->GetTakeInfo(-1), nullptr);
    EXPECT_EQ(mImporter->GetTakeInfo(2), nullptr);
    mImporter->GetTakeInfo(0)->mSelect = false;
    mImporter->SetState(Importer::ePivots, false);
    mImporter->SetPassword("open sesame");

    auto* options = static_cast<KStreamOptionsOza*>(mImporter->GetImportOptions(Importer::eParseFile));
    ASSERT_NE(options, nullptr);
    EXPECT_FALSE(options->mTakeInfos[0]->mSelect);
    EXPECT_FALSE(options->GetOption(KStreamOptionsOza::kGlobalSettings));
    EXPECT_FALSE(options->GetOption(KStreamOptionsOza::kPivots));
    EXPECT_FALSE(options->GetOption(KStreamOptionsOza::kMergeLayersAndTimeWarps)); // as the file has it
    mImporter->ReleaseImportOptions(options);

    for (int i = 0; i < 2; ++i) {
        KOzaScene* scene = mManager->CreateKOzaScene();
        ASSERT_TRUE(mImporter->Import(*scene)) << mImporter->GetLastErrorString();
        EXPECT_TRUE(scene->FindTakeName("Run"));
        EXPECT_FALSE(scene->FindTakeName("Walk"));
    }
}

TEST_F(FrontEndTest, AnImportThatRunsOutOfMemoryLeavesNothing) {
    for (int i = 0; i < 500; ++i)
        mScene->GetRootNode()->AddChild(mManager->CreateKOzaNode("Leg"));
    ASSERT_TRUE(Export("scene.oza", Exporter::eOZABinary));
    KOzaScene* scene = mManager->CreateKOzaScene();

    const LimitedMemory memory;
    for (const std::size_t megabytes : {1, 5, 6}) {
        LimitedMemory::BytesLeft = (megabytes << 20) * sizeof(void*) / 8;
        EXPECT_FALSE(mImporter->Initialize(GetPath("scene.oza").c_str()) && mImporter->Import(*scene));
        EXPECT_NE(mImporter->GetLastErrorID(), -1);
        EXPECT_STRNE(mImporter->GetLastErrorString(), "");
        EXPECT_EQ(scene->GetRootNode()->GetChildCount(), 0);
    }
    LimitedMemory::BytesLeft = SIZE_MAX / 2;
    EXPECT_TRUE(mImporter->Import(*scene));
}

} // namespace
} // namespace ozaplugins_200602
