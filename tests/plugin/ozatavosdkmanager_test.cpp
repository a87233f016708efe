/*
 * Makes nodes of the export scene for nodes of a small host scene, then asks the manager which
 * record belongs to a path or to a shape. A record gets its path when it is made, can lose it or
 * get it back through SetDagPath, and ends through DestroyOzaTavoNode or Clear; after such steps
 * the lookups are repeated to see which record answers. Host nodes are renamed, moved and
 * instanced in between, and the answers have to stay the same.
 */
#include "plugin/ozatavosdkmanager.h"

#include "ozafilesdk/scene/kozascene.h"
#include "tests/plugin/hostscene.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class OzaTavoSdkManagerTest : public HostScene {
protected:
    // The path is a local that ends with this call; the tests take paths of their own for the
    // lookups that follow.
    OzaTavoNode* Create(const char* name) {
        const MDagPath path = FindPath(name);
        return manager.CreateOzaTavoNode(name, &path);
    }

    OzaTavoSdkManager manager{OzaTavoSdkManager::eExport};
};

} // namespace

TEST_F(OzaTavoSdkManagerTest, EveryNodeIsARecord) {
    auto* root = dynamic_cast<OzaTavoNode*>(manager.CreateKOzaScene()->GetRootNode());
    ASSERT_TRUE(root);
    EXPECT_FALSE(root->GetDagPath());
    EXPECT_STREQ(manager.CreateOzaTavoNode("arm", nullptr)->GetName(), "Model::arm");
    // The root belongs to the export manager, so a second manager, which did not make it, has to
    // refuse to destroy it.
    EXPECT_FALSE(OzaTavoSdkManager(OzaTavoSdkManager::eImport).DestroyOzaTavoNode(root, true));
}

TEST_F(OzaTavoSdkManagerTest, FindsRecordsOfHostNodesWhateverBecomesOfThese) {
    Make("transform", "a");
    Make("transform", "b", "a");
    const MDagPath path = FindPath("b");
    OzaTavoNode* first = Create("b");
    // Two records for one path are allowed. The one made first answers until it loses its path.
    OzaTavoNode* second = Create("b");
    EXPECT_EQ(manager.FindOzaTavoNodeFromDagPath(path), first);
    EXPECT_EQ(manager.FindOzaTavoNodeFromDagPath(FindPath("a")), nullptr);

    // The rename and the move to the top of the scene turn |a|b into |c while the node stays the
    // same, so a lookup by the old text would now miss.
    MFnDependencyNode(Find("b")).setName("c");
    MDagModifier modifier;
    modifier.reparentNode(Find("c"));
    ASSERT_TRUE(modifier.doIt());
    EXPECT_EQ(manager.FindOzaTavoNodeFromDagPath(FindPath("c")), first);

    first->SetDagPath(nullptr);
    EXPECT_EQ(manager.FindOzaTavoNodeFromDagPath(path), second);
    // The first record gets its path back before the second goes, so the next lookup can only
    // succeed through the restored path.
    first->SetDagPath(&path);
    EXPECT_TRUE(manager.DestroyOzaTavoNode(second, true));
    EXPECT_EQ(manager.FindOzaTavoNodeFromDagPath(path), first);
    manager.Clear();
    EXPECT_EQ(manager.FindOzaTavoNodeFromDagPath(path), nullptr);
}

TEST_F(OzaTavoSdkManagerTest, TellsManyInstancesApart) {
    tavo::Scene& scene = tavo::GetScene();
    Make("transform", "group0");
    Make("transform", "shared", "group0");
    Make("transform", "low", "shared");
    std::vector<std::pair<MDagPath, OzaTavoNode*>> records;
    for (int i = 0; i < 20; ++i) {
        const std::string group = "group" + std::to_string(i);
        // group0 is there already and holds the original; each later group gets an instance of
        // shared, so low ends with 20 paths to one node.
        if (i > 0)
            scene.AddInstance(*scene.Find("shared"), *scene.CreateNode("transform", group));
        records.emplace_back(FindPath(("|" + group + "|shared|low").c_str()), nullptr);
        records.back().second = manager.CreateOzaTavoNode("low", &records.back().first);
    }
    const auto expectAll = [&] {
        for (const auto& [path, record] : records)
            EXPECT_EQ(manager.FindOzaTavoNodeFromDagPath(path), record) << path.fullPathName().asChar();
    };
    expectAll();
    // Names that go from one group to another mislead nobody.
    MFnDependencyNode(Find("group3")).setName("other");
    // group3 must have given up its name before this, or the two names would clash.
    MFnDependencyNode(Find("group4")).setName("group3");
    expectAll();
    // Record 5 is expected to be null from here on, and the other 19 have to be found as before.
    manager.DestroyOzaTavoNode(records[5].second, true);
    records[5].second = nullptr;
    expectAll();
}

TEST_F(OzaTavoSdkManagerTest, FindsAllThatShowAShape) {
    tavo::Scene& scene = tavo::GetScene();
    Make("transform", "all");
    Make("transform", "copy");
    Make("transform", "box", "all");
    Make("mesh", "boxShape", "box");
    ASSERT_TRUE(scene.AddInstance(*scene.Find("box"), *scene.Find("copy")));
    const MDagPath inAll = FindPath("|all|box"), inCopy = FindPath("|copy|box");
    OzaTavoNode* copy = manager.CreateOzaTavoNode("box", &inCopy);
    // Made after copy and yet expected before it below, so the list of a shape is not in the order
    // in which records were made.
    OzaTavoNode* all = manager.CreateOzaTavoNode("box", &inAll);
    // Without a record for the parent, the lookup of loose below would give null even if it
    // climbed to the node above.
    Create("all");

    MDagPath shape = inCopy;
    ASSERT_TRUE(shape.extendToShape());
    EXPECT_EQ(manager.FindOzaTavoNodeOfShape(shape), copy);
    EXPECT_THAT(manager.FindOzaTavoNodesOfShape(shape.node()), ElementsAre(all, copy));

    // Something without a record is not shown by the node above it.
    Make("transform", "loose", "all");
    EXPECT_EQ(manager.FindOzaTavoNodeOfShape(FindPath("|all|loose")), nullptr);
    EXPECT_THAT(manager.FindOzaTavoNodesOfShape(Find("persp")), IsEmpty());
}
