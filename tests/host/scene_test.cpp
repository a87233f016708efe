#include "host/api/mfnattribute.h"
#include "host/api/mglobal.h"
#include "host/api/miterators.h"
#include "host/record.h"
#include "host/scene.h"

#include <gtest/gtest.h>

using namespace tavo;

namespace {

class SceneTest : public testing::Test {
protected:
    SceneTest() { scene.Clear(); }
    ~SceneTest() override { ClearFailures(); }

    Scene& scene = GetScene();
};

TEST_F(SceneTest, NamesAreUniqueAmongSiblingsAndPathsTellTheRest) {
    Node* group = scene.CreateNode("transform", "group");
    Node* first = scene.CreateNode("transform", "box");
    Node* second = scene.CreateNode("transform", "box");
    Node* inside = scene.CreateNode("transform", "box", group);
    EXPECT_EQ(second->GetName(), "box1");
    EXPECT_EQ(inside->GetName(), "box");
    EXPECT_EQ(GetFullName(GetPath(*inside)), "|group|box");
    EXPECT_EQ(GetPartialName(GetPath(*inside)), "group|box");
    EXPECT_EQ(GetPartialName(GetPath(*second)), "box1");
    EXPECT_EQ(scene.Find("group|box"), inside);
    EXPECT_EQ(scene.Find("|box"), first);

    // Moving beside a namesake gives a new name.
    ASSERT_TRUE(scene.SetParent(*first, *group));
    EXPECT_EQ(first->GetName(), "box1");
    EXPECT_FALSE(scene.SetParent(*group, *first));
}

TEST_F(SceneTest, ANewNameLandsInTheCurrentNamespace) {
    Node* node = scene.CreateNode("transform", "wheel");
    ASSERT_TRUE(scene.AddNamespace("car"));
    EXPECT_FALSE(scene.AddNamespace("car"));
    ASSERT_TRUE(scene.SetNamespace("car"));
    scene.Rename(*node, "other:left wheel");
    EXPECT_EQ(node->GetName(), "car:left_wheel");
    ASSERT_TRUE(scene.SetNamespace(":"));
    EXPECT_EQ(scene.GetNamespaces(), std::vector<std::string>{"car"});
    EXPECT_EQ(scene.Find("car:left_wheel"), node);
}

TEST_F(SceneTest, ConnectionsCarryValuesAndEndWithTheirNodes) {
    Node* a = scene.CreateNode("transform", "a");
    Node* b = scene.CreateNode("transform", "b");
    (*a)["translate"].SetVector({1, 2, 3});
    ASSERT_TRUE(scene.Connect((*a)["translate"], (*b)["translate"]));
    EXPECT_EQ((*b)["translateY"].GetNumber(), 2);
    EXPECT_FALSE((*b)["ty"].SetValue(5.0)) << "driven";
    EXPECT_FALSE(scene.Connect((*a)["rotate"], (*b)["translate"])) << "driven already";

    const MObject handle(a->shared_from_this());
    scene.Delete(*a);
    EXPECT_EQ((*b)["translateY"].GetNumber(), 2) << "the last value stays";
    EXPECT_TRUE((*b)["ty"].SetValue(5.0));
    MStatus status;
    EXPECT_EQ(MFnDependencyNode(handle, &status).name(), "a") << "a handle to a deleted node stays whole";
    MDagPath path;
    EXPECT_FALSE(MDagPath::getAPathTo(handle, path));
}

TEST_F(SceneTest, PathsFollowTheirNodesAndKeepTheirInstance) {
    Node* left = scene.CreateNode("transform", "left");
    Node* right = scene.CreateNode("transform", "right");
    Node* shared = scene.CreateNode("transform", "shared", left);
    ASSERT_TRUE(scene.AddInstance(*shared, *right));
    MDagPathArray paths;
    ASSERT_TRUE(MDagPath::getAllPathsTo(MObject(shared->shared_from_this()), paths));
    ASSERT_EQ(paths.length(), 2u);
    EXPECT_EQ(paths[1].instanceNumber(), 1u);

    Node* above = scene.CreateNode("transform", "above");
    scene.SetParent(*right, *above);
    EXPECT_EQ(paths[1].fullPathName(), "|above|right|shared");
    EXPECT_EQ(paths[0].fullPathName(), "|left|shared");

    int visits = 0;
    for (MItDag walk(MItDag::kDepthFirst, MFn::kTransform); !walk.isDone(); walk.next())
        visits += walk.currentItem() == MObject(shared->shared_from_this());
    EXPECT_EQ(visits, 2);
}

TEST_F(SceneTest, ArrayPlugsKeepLogicalIndicesAndNeedTheirElement) {
    Node* node = scene.CreateNode("cluster", "soft");
    const MFnDependencyNode fn(MObject(node->shared_from_this()));
    (*node)["weightList[2].weights[7]"].SetValue(0.25);

    MPlug weights = fn.findPlug("weights");
    ASSERT_FALSE(weights.isNull());
    EXPECT_FALSE(weights.isConnected()) << "no element told yet";
    ASSERT_TRUE(weights.selectAncestorLogicalIndex(2, fn.attribute("wl")));
    double weight = 0;
    ASSERT_TRUE(weights.elementByPhysicalIndex(0).getValue(weight));
    EXPECT_EQ(weight, 0.25);
    EXPECT_EQ(weights.elementByPhysicalIndex(0).logicalIndex(), 7u);
    EXPECT_EQ(weights[7].name(), "soft.weightList[2].weights[7]");
    EXPECT_EQ(weights[7].partialName(), "wl[2].w[7]");
}

TEST_F(SceneTest, DynamicAttributesRefuseTakenAndUnfitNames) {
    MFnTransform transform;
    transform.create();
    MFnNumericAttribute attribute;
    EXPECT_EQ(transform.addAttribute(attribute.create("visibility", "vis", MFnNumericData::kDouble)),
              MStatus::kNameTaken);
    EXPECT_EQ(transform.addAttribute(attribute.create("two words", "w2", MFnNumericData::kDouble)),
              MStatus::kFailure);
    ASSERT_TRUE(transform.addAttribute(attribute.createColor("tint", "tint")));
    EXPECT_TRUE(transform.findPlug("tintG").setValue(0.5));
    EXPECT_EQ(transform.attributeClass(attribute.object()), MFnDependencyNode::kLocalDynamicAttr);
}

TEST_F(SceneTest, TheSceneTextTellsEveryChangeAndNoReading) {
    Node* node = scene.CreateNode("joint", "bone");
    const std::string before = scene.Write();
    const MFnDependencyNode fn(MObject(node->shared_from_this()));
    for (unsigned i = 0; i < fn.attributeCount(); i++) {
        const MPlug plug = fn.findPlug(fn.attribute(i));
        double value;
        MObject object;
        plug.getValue(value);
        plug.getValue(object);
        plug.elementByLogicalIndex(3);
    }
    EXPECT_EQ(scene.Write(), before);

    (*node)["ry"].SetValue(0.1);
    const std::string turned = scene.Write();
    EXPECT_NE(turned, before);
    (*node)["ry"].isLocked = true;
    EXPECT_NE(scene.Write(), turned);
}

TEST_F(SceneTest, ATestCanMakeOneCallFail) {
    MakeFail("MFnTransform::create", 1, 1);
    MStatus first, second, third;
    MFnTransform().create(MObject(), &first);
    MFnTransform().create(MObject(), &second);
    MFnTransform().create(MObject(), &third);
    EXPECT_TRUE(first && !second && third);
}

TEST_F(SceneTest, SelectionsFindTheirNodesWithoutASearch) {
    MSelectionList list;
    Node* node = scene.CreateNode("transform", "a");
    const MObject object(node->shared_from_this());
    ASSERT_TRUE(list.add("a"));
    ASSERT_TRUE(list.add(object));
    EXPECT_EQ(list.length(), 1u);
    EXPECT_TRUE(list.hasItem(object));
    EXPECT_FALSE(list.add("nobody"));
    ASSERT_TRUE(list.remove(object));
    EXPECT_FALSE(list.hasItem(object));
    EXPECT_TRUE(list.isEmpty());
}

} // namespace
