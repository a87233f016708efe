/*
 * Round-trip helpers for tests that import and export motion files and check what comes back.
 * Reading and writing share state: mSkeleton is offered to each import and export, mFrames carries
 * the frame range from one call to the next, and mError holds the text of the latest one. The
 * checks for damaged files and full disks are built on these two calls, so they overwrite the same
 * members. A test that needs earlier frames or an earlier error has to copy them before the next
 * call.
 */
#include "tests/ozafilesdk/motion/motionfixture.h"

#include "kbaselib/kpath.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/scene/kozascene.h"
#include "tests/token/projectfolder.h"

#include <cstring>

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::ExtractFileExtension;

MotionTest::~MotionTest() {
    // Skeletons replaced during a test are destroyed here too, because mSkeletons keeps each one
    // that was ever taken over.
    for (KObject* skeleton : mSkeletons)
        skeleton->Destroy();
}

void MotionTest::KeepSkeleton(KStreamOptionsMotion& options) {
    // An unchanged skeleton is already in mSkeletons; adding it again would make the destructor
    // destroy it twice.
    if (options.GetASFScene() == mSkeleton)
        return;
    mSkeleton = options.GetASFScene();
    mSkeletons.push_back(mSkeleton);
    options.SetASFScene(mSkeleton, false);
}

bool MotionTest::Read(KOzaScene& scene, const std::string& path, const ChangeOptions& change) {
    KOzaImporter* importer = mManager->CreateKOzaImporter();
    importer->Initialize(path.c_str());
    auto* options = static_cast<KStreamOptionsMotion*>(importer->GetImportOptions(KOzaImporter::eParseFile));
    bool isRead = false;
    if (options) {
        options->SetASFScene(mSkeleton, false);
        // Runs after the defaults are set, so a test can replace the skeleton or other options.
        if (change)
            change(*options);
        isRead = importer->Import(scene, options);
        // The skeleton must be taken over before the options are released.
        KeepSkeleton(*options);
        // Keeps just the KTakeFrames part of the options, which a later Write passes on.
        mFrames = *options;
        importer->ReleaseImportOptions(options);
    }
    mError = importer->GetLastErrorString();
    mManager->DestroyKOzaImporter(importer);
    return isRead;
}

KOzaScene* MotionTest::Read(const std::string& path, const ChangeOptions& change) {
    KOzaScene* scene = mManager->CreateKOzaScene();
    return Read(*scene, path, change) ? scene : nullptr;
}

KOzaScene* MotionTest::ReadText(const std::string& fileName, const std::string& text,
                                const ChangeOptions& change) {
    mFolder.Write(fileName, text);
    return Read(mFolder / fileName, change);
}

void MotionTest::Listen(KStreamOptionsMotion& options) {
    sMessage.clear();
    // The lambda captures nothing, so the text goes to a static member. Each message replaces the
    // one before.
    options.MessageCallback2 = [](const char* caption, const char* text, const char*, const char*,
                                  const char*, int) {
        sMessage = std::string(caption) + ": " + text;
        return 1;
    };
}

bool MotionTest::Write(KOzaScene& scene, const std::string& path, const ChangeOptions& change) {
    const KString extension = ExtractFileExtension(path.c_str());
    // Searches from the last format down, so the highest index wins when several share an
    // extension. The path must have an extension that some format reports, in the same case, since
    // nothing else ends the loop.
    int format = KOzaExporter::eFileFormatCount - 1;
    while (std::strcmp(KOzaExporter::GetFileFormatExtension(KOzaExporter::EFileFormat(format)), extension) !=
           0)
        --format;

    KOzaNode* root = scene.GetRootNode();
    // A colon counts only from the eighth character of the child's name on, so the name must have
    // at least seven.
    const bool hasReference =
        root->GetChildCount() == 1 && std::strchr(root->GetChild(0)->GetName() + 7, ':');
    // The order matters: the later calls take back part of the selection made by the first.
    root->SetSelected(true, true);
    root->SetSelected(false, false);
    if (hasReference)
        root->GetChild(0)->SetSelected(false, false);

    KOzaExporter* exporter = mManager->CreateKOzaExporter();
    exporter->Initialize(path.c_str());
    exporter->SetFileFormat(KOzaExporter::EFileFormat(format));
    mError = exporter->GetLastErrorString();
    // An error from Initialize skips the export and stays in mError for the caller.
    auto* options =
        mError.empty() ? static_cast<KStreamOptionsMotion*>(exporter->GetExportOptions()) : nullptr;
    bool isWritten = false;
    if (options) {
        // Starts from the frames of the last read or write; the change may still override them.
        static_cast<KTakeFrames&>(*options) = mFrames;
        options->SetASFScene(mSkeleton, false);
        if (change)
            change(*options);
        isWritten = exporter->Export(scene, options);
        KeepSkeleton(*options);
        mFrames = *options;
        exporter->ReleaseExportOptions(options);
        mError = exporter->GetLastErrorString();
    }
    mManager->DestroyKOzaExporter(exporter);
    return isWritten;
}

std::string MotionTest::FindDifferencesAfter(KOzaScene& scene, const std::string& fileName,
                                             double placeTolerance, const ChangeOptions& change) {
    const std::string path = mFolder / fileName;
    if (!Write(scene, path, change))
        return "not written: " + mError;
    // Copied because the Read below overwrites mFrames.
    const KTakeFrames written = mFrames;
    KOzaScene* found = Read(path);
    if (!found)
        return "not read: " + mError;
    if (mFrames.GetFrameCount() != written.GetFrameCount() || mFrames.GetStart() != written.GetStart() ||
        mFrames.GetFramePeriod() != written.GetFramePeriod())
        return "other frames";

    SceneComparison comparison{.Triangles = false, .Materials = false, .Images = false, .Nodes = true};
    comparison.PlaceTolerance = placeTolerance;
    // Samples each written frame: three frames give the start, then one and two periods after it.
    for (int i = 0; i < written.GetFrameCount(); ++i)
        comparison.Times.push_back(written.GetStart() + written.GetFramePeriod() * i);
    return FindDifferences(scene, *found, comparison);
}

bool MotionTest::ReadIntoOldScene(const std::string& path) {
    KOzaScene& scene = *mManager->CreateKOzaScene();
    CreateNode("Old", scene.GetRootNode());
    scene.CreateTake("Before");
    scene.SetCurrentTake("Before");
    // Counted after "Old" is added, so a failed read must leave exactly this many nodes.
    const int nodeCount = mManager->GetKOzaNodeCount();

    const bool isRead = Read(scene, path);
    if (!isRead) {
        EXPECT_NE(mError, "");
        EXPECT_EQ(mManager->GetKOzaNodeCount(), nodeCount);
        EXPECT_EQ(scene.GetRootNode()->GetChildCount(true), 1);
        EXPECT_STREQ(scene.GetCurrentTakeName(), "Before");
        KArrayTemplate<KString*> takes;
        scene.FillTakeNameArray(takes);
        // Only "Before" was created here; the other name comes with the scene itself.
        EXPECT_EQ(takes.GetCount(), 2);
        ozaplugins_200602_KBaselib::DeleteAndClear(takes);
    }
    mManager->DestroyKOzaScene(&scene, true);
    return isRead;
}

void MotionTest::ReadCutFiles(const std::string& fileName, const std::string& content,
                              std::size_t firstLength) {
    // Tries each length short of the whole: five bytes with a first length of 2 give 2, 3 and 4.
    // Either result of the read is accepted, and the first failed check ends the loop.
    for (std::size_t length = firstLength; length < content.size() && !HasFailure(); ++length) {
        SCOPED_TRACE(length);
        mFolder.Write(fileName, content.substr(0, length));
        ReadIntoOldScene(mFolder / fileName);
    }
}

void MotionTest::ReadChangedFiles(const std::string& fileName, const std::string& content,
                                  const std::string& text, std::initializer_list<const char*> replacements) {
    const std::size_t place = content.find(text);
    ASSERT_NE(place, std::string::npos) << text;
    for (const char* replacement : replacements) {
        SCOPED_TRACE(text + " -> " + replacement);
        // Edits a fresh copy, so replacements don't pile up; only the first occurrence of the text
        // changes.
        mFolder.Write(fileName, std::string(content).replace(place, text.size(), replacement));
        ReadIntoOldScene(mFolder / fileName);
    }
}

void MotionTest::WriteOnFullDisks(KOzaScene& scene, const std::string& fileName) {
    const std::string path = mFolder / fileName;
    ASSERT_TRUE(Write(scene, path)) << mError;
    const std::size_t size = mFolder.Read(fileName).size();
    // For 1000 bytes the room is 0, 500 and 999, the last falling one byte short.
    for (const std::size_t room : {std::size_t(0), size / 2, size - 1}) {
        mFolder.Write(fileName, "old");
        {
            // The block ends the disk limit before the file is read back and written again.
            const FullDisk disk(room);
            EXPECT_FALSE(Write(scene, path)) << room << " of " << size;
        }
        EXPECT_EQ(mError, "Out of disk space");
        EXPECT_EQ(mFolder.Read(fileName), "old");
    }
    EXPECT_TRUE(Write(scene, path));
    EXPECT_EQ(mFolder.Read(fileName).size(), size);
}

KOzaVector4 MotionTest::GetPlace(KOzaScene& scene, const char* name, int frame) {
    KOzaNode* node = scene.GetRootNode()->FindChild(name);
    if (!node) {
        ADD_FAILURE() << "no " << name;
        return {};
    }
    // Frames count from 1, so frame 1 is the start and frame 3 lies two periods later.
    return node->GetGlobalFromCurrentTake(mFrames.GetStart() + mFrames.GetFramePeriod() * (frame - 1)).GetT();
}

} // namespace ozaplugins_200602
