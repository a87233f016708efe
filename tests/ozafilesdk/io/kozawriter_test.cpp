/*
 * Checks what the base classes of writers and readers do by themselves, through subclasses whose
 * overrides do no work. It covers the list of file versions, the choice of the node an export
 * starts from, and the checks of node names. The tests grow one node tree step by step and ask
 * again after each change, so the order of their statements matters.
 */
#include "ozafilesdk/io/kozareader.h"
#include "ozafilesdk/io/kozawriter.h"
#include "ozafilesdk/scene/kozascene.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

namespace ozaplugins_200602 {
namespace {

// Fills in the overrides that a writer needs to be created. The using declaration opens
// FillSupportedVersionArray to the tests.
class SomeWriter : public KOzaWriter {
public:
    explicit SomeWriter(KOzaSdkManager& manager) : KOzaWriter(manager) {}
    bool FileCreate(const char*) override { return true; }
    bool FileClose() override { return true; }
    bool IsFileOpen() const override { return false; }
    KStreamOptions* GetWriteOptions() override { return nullptr; }
    bool Write(KOzaScene&, KStreamOptions*) override { return true; }
    bool PreprocessScene(KOzaScene&) override { return false; }
    bool PostprocessScene(KOzaScene&) override { return false; }

    using KOzaWriter::FillSupportedVersionArray;
};

class SomeReader : public KOzaReader {
public:
    explicit SomeReader(KOzaSdkManager& manager) : KOzaReader(manager) {}
    bool FileOpen(const char*) override { return true; }
    bool FileClose() override { return true; }
    bool IsFileOpen() const override { return false; }
    KStreamOptions* GetReadOptions(bool) override { return nullptr; }
    bool Read(KOzaScene&, KStreamOptions*) override { return true; }
};

using KOzaWriterTest = SceneTest;
using KOzaReaderTest = SceneTest;

TEST_F(KOzaWriterTest, WritesTheVersionsThatItKnows) {
    SomeWriter writer(*mManager);
    // As long as no version is known nothing is accepted, not even the empty name that the getter
    // returns.
    EXPECT_FALSE(writer.SetFileExportVersion(""));
    EXPECT_STREQ(writer.GetFileExportVersion(), "");

    const char* const none[] = {nullptr};
    const char* const versions[] = {"OZA200602_KV75", "OZA200508_KV70", nullptr};
    // Neither a null array nor one that holds just its terminator adds a version, so the count
    // below is 2.
    writer.FillSupportedVersionArray(nullptr);
    writer.FillSupportedVersionArray(none);
    writer.FillSupportedVersionArray(versions);
    EXPECT_EQ(writer.GetSupportedVersions().GetCount(), 2);
    // Until a version is chosen, the first one of the list applies.
    EXPECT_STREQ(writer.GetFileExportVersion(), "OZA200602_KV75");
    EXPECT_TRUE(writer.SetFileExportVersion("OZA200508_KV70"));
    // Names are compared with their case, and a refused name leaves the earlier choice in place.
    EXPECT_FALSE(writer.SetFileExportVersion("oza200602_kv75"));
    EXPECT_STREQ(writer.GetFileExportVersion(), "OZA200508_KV70");
}

TEST_F(KOzaWriterTest, FindsTheRootOfASingleChain) {
    SomeWriter writer(*mManager);
    KOzaScene* scene = mManager->CreateKOzaScene();
    EXPECT_EQ(writer.FindRootNode(*scene), nullptr);
    KOzaNode* hips = CreateNode("Hips", scene->GetRootNode());
    KOzaNode* spine = CreateNode("Spine", hips);
    KOzaNode* head = CreateNode("Head", spine);
    // A chain without a branch is not enough while no node is selected.
    EXPECT_EQ(writer.FindRootNode(*scene), nullptr);
    // The selected node is the answer, not the top of the chain that leads to it.
    head->SetSelected(true, false);
    EXPECT_EQ(writer.FindRootNode(*scene), head);
    // Spine has two children now, so the way down to the selected Head is no longer the only one.
    CreateNode("Arm", spine);
    EXPECT_EQ(writer.FindRootNode(*scene), nullptr);
    // The branch lies below Hips and does not matter once Hips is selected.
    hips->SetSelected(true, false);
    EXPECT_EQ(writer.FindRootNode(*scene), hips);
    // A second child of the scene's root is a branch above Hips.
    CreateNode("Floor", scene->GetRootNode());
    EXPECT_EQ(writer.FindRootNode(*scene), nullptr);
}

TEST_F(KOzaWriterTest, ListsNamesWithWhiteSpace) {
    SomeWriter writer(*mManager);
    KOzaNode* hips = CreateNode("Hips");
    KString message = "Bad:";
    // A carriage return does not count as white space here, unlike the space, line feed and tab
    // below.
    CreateNode("Tail\r", hips);
    EXPECT_TRUE(writer.CheckSpaceInNodeNameRecursive(hips, message));
    CreateNode("Toe\n", CreateNode("Left leg", hips));
    CreateNode("Right\tleg", hips);
    EXPECT_FALSE(writer.CheckSpaceInNodeNameRecursive(hips, message));
    // Each name stands on a line of its own behind four spaces, children before the next sibling.
    // The empty line comes from the line feed within "Toe\n".
    EXPECT_STREQ(message, "Bad:\n    Left leg\n    Toe\n\n    Right\tleg");
}

TEST_F(KOzaReaderTest, ListsRepeatedNamesOnce) {
    SomeReader reader(*mManager);
    KString message;
    KOzaNode* root = CreateNode("A");
    KOzaNode* b = CreateNode("B", root);
    // Differs from "A" by its case and so is no repetition.
    CreateNode("a", b);
    EXPECT_TRUE(reader.CheckDuplicateNodeNames(root, message));
    CreateNode("A", b);
    for (const char* name : {"C", "B", "A"})
        CreateNode(name, root);
    EXPECT_FALSE(reader.CheckDuplicateNodeNames(root, message));
    // A occurs three times and B twice, but each is listed once; C and "a" are unique. The
    // successful check before has added nothing to the message.
    EXPECT_STREQ(message, "\n    A\n    B");
}

} // namespace
} // namespace ozaplugins_200602
