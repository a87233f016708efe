/*
 * Runs whole exports into the project folder of a test and compares the result, the last error and
 * what is on disk. The usual order is Initialize with a path, SetFileFormat, which already
 * prepares the output, and then Export. The rule checked most is that a failed export leaves an
 * older file byte for byte as it was and no new files beside it. Other tests read files back with
 * an importer or look at the messages and progress that a caller receives.
 */
#include "ozafilesdk/kozaexporter.h"

#include "kfcurve/kfcurvenode.h"
#include "ozafilesdk/constraints/kozaconstraint.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/io/kstreamoptionsdxf.h"
#include "ozafilesdk/io/kstreamoptionsoza.h"
#include "ozafilesdk/kozaimporter.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/scene/kozascene.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"
#include "tests/token/projectfolder.h"

namespace ozaplugins_200602 {
namespace {

class KOzaExporterTest : public ProjectFolder {
protected:
    // Runs before the destructor of ProjectFolder, so the manager and its exporters end first.
    ~KOzaExporterTest() override { mManager->DestroyKOzaSdkManager(); }

    // Joins the names with a space behind each one, so an empty result means no versions. The
    // lists follow the format set in the exporter even though eDxf is passed here.
    std::string GetVersions() const {
        std::string names;
        for (const KString* name : mExporter->GetWritableVersions(KOzaExporter::eDxf))
            names += std::string(*name) + " ";
        return names;
    }

    // Has to stay the first member, because the next two are created from it.
    KOzaSdkManager* mManager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene* mScene = mManager->CreateKOzaScene();
    KOzaExporter* mExporter = mManager->CreateKOzaExporter();
};

TEST_F(KOzaExporterTest, AFormatCreatesTheFileWithItsVersions) {
    // There is no file name yet, so choosing a format already fails and leaves no versions to
    // offer.
    mExporter->SetFileFormat(KOzaExporter::eOZABinary);
    EXPECT_EQ(mExporter->GetLastErrorID(), KOzaIO::eUninitializedFileName);
    EXPECT_EQ(GetVersions(), "");
    EXPECT_FALSE(mExporter->Export(*mScene));
    EXPECT_EQ(mExporter->GetLastErrorID(), KOzaIO::eFileNotCreated);
    // Export has an error code of its own but keeps the reason found earlier in its text.
    EXPECT_THAT(mExporter->GetLastErrorString(), testing::StartsWith("Uninitialized filename"));
    // The folder in this path does not exist, so the text below ends with the reason given by the
    // system.
    const std::string missing = GetPath("missing/scene.oza");
    mExporter->Initialize(missing.c_str());
    EXPECT_FALSE(mExporter->Export(*mScene));
    EXPECT_EQ(mExporter->GetLastErrorString(),
              "Unable to create file " + missing + ": No such file or directory");

    mExporter->Initialize(GetPath("scene.oza").c_str());
    mExporter->SetFileFormat(KOzaExporter::eOZABinary);
    EXPECT_EQ(GetVersions(), "OZA200602_KV75 OZA200508_KV70 OZA60_KV60 ");
    EXPECT_TRUE(mExporter->SetFileExportVersion("OZA60_KV60", KOzaSceneRenamer::eToOzaOfVersion));
    // A version of the older formats is refused while a version 6 format is set.
    EXPECT_FALSE(mExporter->SetFileExportVersion("OZA53_KV55", KOzaSceneRenamer::eToOzaOfVersion));

    mExporter->Initialize(GetPath("scene.oza").c_str());
    mExporter->SetFileFormat(KOzaExporter::eOZA5ASCII);
    EXPECT_EQ(GetVersions(), "OZA53_KV55 ");
}

TEST_F(KOzaExporterTest, AFailedExportLeavesTheOlderFile) {
    mExporter->Initialize(GetPath("scene.oza").c_str());
    ASSERT_TRUE(mExporter->Export(*mScene)) << mExporter->GetLastErrorString();
    const std::string older = ReadFile("scene.oza");
    ASSERT_FALSE(older.empty());
    // Makes the scene differ from the one in the file, so that an overwritten file would be
    // noticed.
    mScene->GetRootNode()->AddChild(mManager->CreateKOzaNode("Arm"));

    // Options of a different format make the writer fail when the export is already under way.
    KStreamOptionsDxf foreign;
    EXPECT_FALSE(mExporter->Export(*mScene, &foreign));
    EXPECT_EQ(mExporter->GetLastErrorID(), KOzaIO::eOutOfDiskSpace);
    EXPECT_STREQ(mExporter->GetLastErrorString(), "Stream options not set");
    EXPECT_TRUE(ReadFile("scene.oza") == older);

    // Prepares an output that is then abandoned by Reset without an export.
    mExporter->SetFileFormat(KOzaExporter::eOZABinary);
    mExporter->Reset();
    EXPECT_TRUE(ReadFile("scene.oza") == older);

    // A check of its own is needed for this: POSIX allows a read-only file to be replaced by a
    // rename, as that takes rights on the folder only.
    std::filesystem::permissions(GetPath("scene.oza"), std::filesystem::perms::owner_read);
    EXPECT_FALSE(mExporter->Export(*mScene));
    EXPECT_EQ(mExporter->GetLastErrorString(),
              "Can't overwrite " + GetPath("scene.oza") + ". File is read-only.");
    EXPECT_TRUE(ReadFile("scene.oza") == older);

    // Nor does it leave half a file where there was none.
    mExporter->Initialize(GetPath("other.oza").c_str());
    EXPECT_FALSE(mExporter->Export(*mScene, &foreign));
    // Only scene.oza is left: neither other.oza nor a temporary file remains.
    EXPECT_EQ(CountFiles(), 1);
}

TEST_F(KOzaExporterTest, OfTwoExportsToANewFileTheFirstToEndStays) {
    KOzaExporter* other = mManager->CreateKOzaExporter();
    // Both exporters are prepared before either one writes, so each starts out with no file under
    // that name.
    for (KOzaExporter* exporter : {mExporter, other}) {
        exporter->Initialize(GetPath("scene.oza").c_str());
        exporter->SetFileFormat(KOzaExporter::eOZABinary);
    }
    ASSERT_TRUE(other->Export(*mScene));
    const std::string written = ReadFile("scene.oza");
    // The file that appeared in the meantime is not the one this exporter knew of, so it gives up
    // instead of overwriting it.
    EXPECT_FALSE(mExporter->Export(*mScene));
    EXPECT_EQ(mExporter->GetLastErrorString(),
              "File " + GetPath("scene.oza") + " was replaced or removed while it was written");
    EXPECT_TRUE(ReadFile("scene.oza") == written);
}

TEST_F(KOzaExporterTest, AFileNeedsARoot) {
    mManager->DestroyKOzaNode(mScene->GetRootNode(), true);
    mExporter->Initialize(GetPath("scene.oza").c_str());
    EXPECT_FALSE(mExporter->Export(*mScene));
    EXPECT_STREQ(mExporter->GetLastErrorString(), "Scene has no root node");
    // The failure leaves no empty file behind.
    EXPECT_EQ(CountFiles(), 0);

    // An emptied scene has one again.
    mScene->Clear();
    EXPECT_TRUE(mExporter->Export(*mScene));
}

TEST_F(KOzaExporterTest, AFullDiskLeavesTheOlderFile) {
    for (const auto format : {KOzaExporter::eOZABinary, KOzaExporter::eOZAASCII, KOzaExporter::eOZAEncrypted,
                              KOzaExporter::eOZA5Binary, KOzaExporter::eOZA5ASCII}) {
        SCOPED_TRACE(KOzaExporter::GetFileFormatDescription(format));
        const auto exportWith = [&](rlim_t space) {
            // Limits the space only until the lambda returns, so the test's own reading and
            // writing of files is not affected.
            const FullDisk disk(space);
            mExporter->Initialize(GetPath("scene.oza").c_str());
            mExporter->SetFileFormat(format);
            return mExporter->Export(*mScene);
        };
        ASSERT_TRUE(exportWith(RLIM_INFINITY)) << mExporter->GetLastErrorString();
        // In a text, the time of its creation takes more or fewer digits.
        const bool isText = format == KOzaExporter::eOZAASCII || format == KOzaExporter::eOZA5ASCII;
        // Ten bytes less for a text make needed - 1 too small however many digits the time takes.
        const std::size_t needed = ReadFile("scene.oza").size() - (isText ? 10 : 0);
        WriteFile("scene.oza", "older");

        // The last byte counts, too.
        for (std::size_t space = 0; space < needed; space += (needed - 1) / 12) {
            // The step gives about thirteen sizes: with needed at 1201 it is 100, and space runs
            // through 0, 100, 200 and on to 1200.
            EXPECT_FALSE(exportWith(space)) << space;
            EXPECT_EQ(mExporter->GetLastErrorID(), KOzaIO::eOutOfDiskSpace);
            EXPECT_EQ(ReadFile("scene.oza"), "older") << space;
        }
        // The division above is seldom exact, so the size that lacks a single byte is tried
        // separately.
        EXPECT_FALSE(exportWith(needed - 1));
        EXPECT_EQ(ReadFile("scene.oza"), "older");
        EXPECT_EQ(CountFiles(), 1);
    }
}

TEST_F(KOzaExporterTest, AnimationStaysOutWhenItIsOff) {
    mScene->GetRootNode()->AddChild(mManager->CreateKOzaNode("Arm"));
    mScene->CreateTake("Walk");
    for (const auto format : {KOzaExporter::eOZABinary, KOzaExporter::eOZA5Binary}) {
        for (const bool isOn : {true, false}) {
            mExporter->Initialize(GetPath("scene.oza").c_str());
            mExporter->SetFileFormat(format);
            mExporter->SetState(KOzaExporter::eAnimation, isOn);
            ASSERT_TRUE(mExporter->Export(*mScene));
            KOzaImporter* importer = mManager->CreateKOzaImporter();
            importer->Initialize(GetPath("scene.oza").c_str());
            // The flag serves as the expected count: one take when animation is on, none when it
            // is off. The count is asked before the import, so it comes from the file alone.
            EXPECT_EQ(importer->GetTakeCount(), isOn) << format;
            KOzaScene* loaded = mManager->CreateKOzaScene();
            ASSERT_TRUE(importer->Import(*loaded));
            EXPECT_EQ(loaded->FindTakeName("Walk"), isOn) << format;
        }
    }
}

TEST_F(KOzaExporterTest, WhatAFileLeavesOutIsTold) {
    // Exports anew and returns the message of that run, empty when nothing was left out.
    const auto exportTo = [&](KOzaExporter::EFileFormat format) {
        mExporter->Initialize(GetPath("scene.oza").c_str());
        mExporter->SetFileFormat(format);
        EXPECT_TRUE(mExporter->Export(*mScene)) << mExporter->GetLastErrorString();
        KString message;
        mExporter->GetMessage(message);
        return std::string(message);
    };
    mExporter->SetPassword("open sesame");
    EXPECT_EQ(exportTo(KOzaExporter::eOZABinary), "");
    for (const auto format : {KOzaExporter::eOZAASCII, KOzaExporter::eOZA5ASCII})
        EXPECT_EQ(exportTo(format), "Text files have no password: anybody can open this one\n");
    // Without this, the text export at the end would bring the password message again.
    mExporter->SetPassword("");

    // Keys outside of takes, whatever has them.
    KOzaNode* arm = mManager->CreateKOzaNode("Arm");
    KOzaMesh* mesh = mManager->CreateKOzaMesh();
    KOzaMaterial* material = mManager->CreateKOzaMaterial("Skin");
    KOzaTexture* texture = mManager->CreateKOzaTexture("Freckles");
    KOzaConstraint* constraint = mManager->CreateKOzaConstraint("Follow", eConstraintPosition);
    mesh->AM(material);
    mesh->AT(texture);
    arm->SetNodeAttribute(mesh);
    mScene->GetRootNode()->AddChild(arm);
    mScene->AddConstraint(constraint);
    for (KOzaTakeNodeContainer* object :
         std::initializer_list<KOzaTakeNodeContainer*>{arm, material, texture, constraint}) {
        // The object has no keys yet, so whatever is told below comes from the one key inserted
        // after this.
        EXPECT_EQ(exportTo(KOzaExporter::eOZABinary), "") << object->GetName();
        KFCurveNode* channel = object->GetDefaultTakeNode()->GetKFCurveNode();
        // Goes down along the first children until a node has a curve, since a node that groups
        // channels has none itself.
        while (!channel->FCurveGet())
            channel = channel->Get(0);
        channel->FCurveGet()->KeyInsertValue(KTime(), 1);
        EXPECT_EQ(exportTo(KOzaExporter::eOZABinary),
                  "The animation was not saved: it is in the default take, and there is no other\n")
            << object->GetName();
        // Takes the key away again, so that the next object is the only one with animation.
        channel->FCurveGet()->KeyClear();
    }
    arm->GetDefaultTakeNode()->GetTranslationX()->KeyInsertValue(KTime(), 1);
    // The key in the default take is no longer reported once another take exists. The space and
    // the tab of the name both become underscores in the file name that is written for the take.
    mScene->CreateTake("Walk in\tcircles");
    EXPECT_EQ(exportTo(KOzaExporter::eOZAASCII), "");
    EXPECT_NE(ReadFile("scene.oza").find("FileName: \"Walk_in_circles.tak\""), std::string::npos);
}

TEST_F(KOzaExporterTest, ProgressReachesTheOptionsInUse) {
    // Static, because the callback is a lambda without captures and could not reach a local
    // variable.
    static std::string shown;
    KStreamOptionsOza options;
    options.ProgressCallback = [](const char*, const char* text, float) { shown += text; };
    // No export is running, so the options are not in use yet and must not receive this text.
    mExporter->ProgressUpdate("Export", "idle", nullptr, 0);
    mExporter->Initialize(GetPath("scene.oza").c_str());
    ASSERT_TRUE(mExporter->Export(*mScene, &options));
    EXPECT_NE(shown, "");
    EXPECT_EQ(shown.find("idle"), std::string::npos);
}

} // namespace
} // namespace ozaplugins_200602
