/*
 * Checks the scene and the API laid over it: how nodes are named, nested, connected, deleted and
 * written as text, and how handles, paths and plugs follow them. The fixture empties the one
 * global scene before each of its tests and clears requested failures afterwards, so that nothing
 * carries over. Several tests compare the text from Write before and after a step, which also
 * catches changes that no other expectation looks for. Node pointers serve for direct access,
 * while MObject handles from shared_from_this can be used past a deletion.
 */
#include "host/api/mfnanimcurve.h"
#include "host/api/mfnattribute.h"
#include "host/api/mfndeformer.h"
#include "host/api/mfngeometry.h"
#include "host/api/mfnset.h"
#include "host/api/mglobal.h"
#include "host/api/miterators.h"
#include "host/record.h"
#include "host/scene.h"

#include <gtest/gtest.h>

#include <functional>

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
    // Both boxes lie at the top, so the later one gives way. The one inside the group has no
    // sibling of that name and keeps it.
    EXPECT_EQ(second->GetName(), "box1");
    EXPECT_EQ(inside->GetName(), "box");
    EXPECT_EQ(GetFullName(GetPath(*inside)), "|group|box");
    // The partial name is only as long as it must be: plain "box" would also fit the first node,
    // so the group is added, while "box1" is enough by itself.
    EXPECT_EQ(GetPartialName(GetPath(*inside)), "group|box");
    EXPECT_EQ(GetPartialName(GetPath(*second)), "box1");
    EXPECT_EQ(scene.Find("group|box"), inside);
    EXPECT_EQ(scene.Find("|box"), first);

    // Moving beside a namesake gives a new name.
    ASSERT_TRUE(scene.SetParent(*first, *group));
    EXPECT_EQ(first->GetName(), "box1");
    // The first box already lies below the group, so this move would close a circle.
    EXPECT_FALSE(scene.SetParent(*group, *first));

    // The node above all others is in no path, whatever users call theirs.
    Node* world = scene.CreateNode("transform", "world");
    Node* below = scene.CreateNode("transform", "world", world);
    EXPECT_EQ(scene.Find("world|world"), below);
}

TEST_F(SceneTest, ANewNameLandsInTheCurrentNamespace) {
    Node* node = scene.CreateNode("transform", "wheel");
    ASSERT_TRUE(scene.AddNamespace("car"));
    EXPECT_FALSE(scene.AddNamespace("car"));
    ASSERT_TRUE(scene.SetNamespace("car"));
    // The name's own prefix gives way to the current namespace, and the space, which no name may
    // hold, becomes an underscore.
    scene.Rename(*node, "other:left wheel");
    EXPECT_EQ(node->GetName(), "car:left_wheel");
    // A lone colon leads back to the root namespace, which the list below does not mention.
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
    // The connection is on the whole of translate, yet it also shuts its child, here called by its
    // short name.
    EXPECT_FALSE((*b)["ty"].SetValue(5.0)) << "driven";
    EXPECT_FALSE(scene.Connect((*a)["rotate"], (*b)["translate"])) << "driven already";

    // Must be made before the deletion: the handle's share is what keeps the node in being once
    // the scene lets go of it.
    const MObject handle(a->shared_from_this());
    scene.Delete(*a);
    EXPECT_EQ((*b)["translateY"].GetNumber(), 2) << "the last value stays";
    // With the source gone the connection is gone too, so the plug takes values again.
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
    // The second path is the one through "right", the parent that was added as an instance.
    EXPECT_EQ(paths[1].instanceNumber(), 1u);

    Node* above = scene.CreateNode("transform", "above");
    scene.SetParent(*right, *above);
    // The path was fetched before the move, so its text must come from where the nodes are now.
    // The other instance's path stays as it was.
    EXPECT_EQ(paths[1].fullPathName(), "|above|right|shared");
    EXPECT_EQ(paths[0].fullPathName(), "|left|shared");

    int visits = 0;
    // Adds 1 for each time the walk stands on the shared node, which must be once per instance and
    // not once per node.
    for (MItDag walk(MItDag::kDepthFirst, MFn::kTransform); !walk.isDone(); walk.next())
        visits += walk.currentItem() == MObject(shared->shared_from_this());
    EXPECT_EQ(visits, 2);
}

TEST_F(SceneTest, NodesNestAsDeepAsFilesNestThem) {
    // Deep enough that work which calls itself once per level, be it for matrices, writing or
    // deleting, would be likely to run out of stack.
    constexpr int kDepth = 100000;
    Node* top = scene.CreateNode("transform", "top_of_all");
    Node* node = top;
    std::vector<MDagPath> paths;
    for (int depth = 1; depth < kDepth; depth++) {
        node = scene.CreateNode("transform", "", node);
        (*node)["translateX"].SetValue(1.0);
        paths.push_back(MDagPath(GetPath(*node)));
        ASSERT_EQ(paths.back().partialPathName(), node->GetName());
        // Each node adds 1 along x and the top still adds 0, so the node at depth 3 stands at 3.
        // Asking at each level also gives any kept matrix the chance to become stale.
        ASSERT_EQ(paths.back().inclusiveMatrix()(3, 0), double(depth));
    }
    (*top)["translateX"].SetValue(1.0);
    // Moving the top after all matrices were asked for must reach the deepest node: 99999 steps
    // below it and its own make 100000.
    EXPECT_EQ(paths.back().inclusiveMatrix()(3, 0), double(kDepth));
    EXPECT_EQ(paths.back().length(), unsigned(kDepth));
    EXPECT_FALSE(scene.Write().empty());
    scene.Delete(*top);
    // Deleting the top takes all below it along, so a path to the deepest node ends as well.
    EXPECT_FALSE(paths.back().isValid());
}

TEST_F(SceneTest, ArrayPlugsKeepLogicalIndicesAndNeedTheirElement) {
    Node* node = scene.CreateNode("cluster", "soft");
    const MFnDependencyNode fn(MObject(node->shared_from_this()));
    (*node)["weightList[2].weights[7]"].SetValue(0.25);

    // Weights lie inside the elements of weightList, and a name alone does not say which element
    // is meant. Until an ancestor index is selected, the plug has to answer without a real place
    // behind it.
    MPlug weights = fn.findPlug("weights");
    ASSERT_FALSE(weights.isNull());
    EXPECT_FALSE(weights.isConnected()) << "no element told yet";
    ASSERT_TRUE(weights.selectAncestorLogicalIndex(2, fn.attribute("wl")));
    double weight = 0;
    // Physical indices count the elements that exist, logical ones are their numbers. Only
    // weights[7] was set, so physical 0 is logical 7.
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
    // A taken name and a name with a space in it fail with different statuses, so callers can tell
    // them apart.
    EXPECT_EQ(transform.addAttribute(attribute.create("visibility", "vis", MFnNumericData::kDouble)),
              MStatus::kNameTaken);
    EXPECT_EQ(transform.addAttribute(attribute.create("two words", "w2", MFnNumericData::kDouble)),
              MStatus::kFailure);
    ASSERT_TRUE(transform.addAttribute(attribute.createColor("tint", "tint")));
    EXPECT_TRUE(transform.findPlug("tintG").setValue(0.5));
    EXPECT_EQ(transform.attributeClass(attribute.object()), MFnDependencyNode::kLocalDynamicAttr);

    // A child's name counts, too; names that only the host uses inside do not.
    ASSERT_TRUE(transform.addAttribute(attribute.create("SizeX", "SizeX", MFnNumericData::kDouble)));
    // Three numbers bring the children SizeX, SizeY and SizeZ, and the first of these is already
    // taken by the attribute above.
    EXPECT_EQ(transform.addAttribute(attribute.create("Size", "Size", MFnNumericData::k3Double)),
              MStatus::kNameTaken);
    for (const char* name : {"limit", "lim", "len", "freeAxis", "t", "s", "msg"})
        EXPECT_TRUE(transform.addAttribute(attribute.create(name, name, MFnNumericData::kDouble))) << name;
    // The attributes just added, "limit" and "lim" among them, must not be taken for the
    // transform's own limits.
    EXPECT_FALSE(transform.isLimited(MFnTransform::kScaleMinX));
}

TEST_F(SceneTest, NumbersHaveTheTypesOfTheHeader) {
    MFnTransform transform;
    transform.create();
    MFnNumericAttribute attribute;
    MStatus status;
    attribute.create("none", "none", MFnNumericData::Type(5), 0, &status);
    EXPECT_FALSE(status);
    ASSERT_TRUE(transform.addAttribute(attribute.create("pair", "pair", MFnNumericData::k2Float)));
    EXPECT_EQ(transform.findPlug("pair").numChildren(), 2u);
    EXPECT_NE(attribute.object().apiType(), MFn::kNumeric3Float);

    // A byte passes through char and back.
    ASSERT_TRUE(transform.addAttribute(attribute.create("byte", "byte", MFnNumericData::kByte)));
    MPlug plug = transform.findPlug("byte");
    char value = 0;
    int number = 0;
    // Where char is signed, 200 is read as -56, and writing -56 must store 200 again, which is -56
    // + 256. The 0 in between is needed, or the 200 from the first step would pass the test by
    // itself.
    ASSERT_TRUE(plug.setValue(200) && plug.getValue(value) && plug.setValue(0) && plug.setValue(value) &&
                plug.getValue(number));
    EXPECT_EQ(number, 200);
}

TEST_F(SceneTest, FreeAxesStayLockedForTheirOwnReasons) {
    MFnIkJoint joint;
    joint.create();
    joint.findPlug("rotateY").setLocked(true);
    bool x, y, z;
    // Writing back the very flags that were read must not undo a lock that was set on the plug
    // itself.
    ASSERT_TRUE(joint.getDegreesOfFreedom(x, y, z) && joint.setDegreesOfFreedom(x, y, z));
    EXPECT_TRUE(joint.findPlug("rotateY").isLocked());
    ASSERT_TRUE(joint.setDegreesOfFreedom(false, true, true));
    EXPECT_TRUE(joint.findPlug("rotateX").isLocked());
    // Here the lock on rotateX came from the freedom flags, so the flags may take it away again.
    ASSERT_TRUE(joint.setDegreesOfFreedom(true, true, true));
    EXPECT_FALSE(joint.findPlug("rotateX").isLocked());
}

TEST_F(SceneTest, DeletedNodesCanOnlyBeRead) {
    MFnMesh mesh, other;
    const MPointArray points{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
    mesh.create(3, 1, points, {3}, {0, 1, 2});
    other.create(3, 1, points, {3}, {0, 1, 2});
    MFnTransform box, gone;
    box.create();
    gone.create();
    gone.findPlug("translateX").setValue(3.0);
    MFnBlendShapeDeformer blend;
    blend.create(other.object());
    MDGModifier modifier;
    // Both steps are queued while the node still lives, so that doIt below meets one that has gone
    // in the meantime.
    ASSERT_TRUE(modifier.connect(gone.findPlug("translateX"), box.findPlug("translateX")));
    ASSERT_TRUE(modifier.renameNode(gone.object(), "back"));
    MGlobal::deleteNode(gone.object());
    MGlobal::deleteNode(mesh.object());
    // Taken after the deletions, so that it shows only what the refused calls might leave behind.
    const std::string before = scene.Write();

    // Reading goes on: the handle still has the 3 that was set before the deletion.
    EXPECT_EQ(gone.translation(MSpace::kTransform).x, 3);
    EXPECT_EQ(mesh.numPolygons(), 1);
    EXPECT_FALSE(modifier.doIt());
    // Once the node is gone, the step is already refused when it is queued.
    EXPECT_FALSE(modifier.renameNode(gone.object(), "back"));
    MStatus status;
    MFnAnimCurve().create(gone.findPlug("translateX"), &status);
    EXPECT_FALSE(status);
    MFnBlendShapeDeformer().create(mesh.object(), MFnBlendShapeDeformer::kLocalOrigin, &status);
    EXPECT_FALSE(status);
    EXPECT_FALSE(blend.addBaseObject(mesh.object()));
    EXPECT_FALSE(blend.addTarget(other.object(), 0, mesh.object(), 1));
    EXPECT_FALSE(
        MFnSet(MObject(scene.Find("initialShadingGroup")->shared_from_this())).addMember(mesh.object()));
    // A refused call must leave nothing half done, such as a curve without a plug or a new target
    // slot.
    EXPECT_EQ(scene.Write(), before);
}

TEST_F(SceneTest, SetsThatHoldEachOtherFlatten) {
    MFnSet a, b;
    MSelectionList both, members;
    a.create(MSelectionList());
    b.create(MSelectionList());
    both.add(a.object());
    both.add(b.object());
    both.add("persp");
    // Each set gets both sets, itself included, and the camera. Flattening has to end in spite of
    // the circle and name the camera once, not once per set.
    ASSERT_TRUE(a.addMembers(both) && b.addMembers(both) && a.getMembers(members, true));
    EXPECT_EQ(members.length(), 1u);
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
        // Asking for an element that does not exist must not create one, or the text would grow
        // through mere reading.
        plug.elementByLogicalIndex(3);
    }
    EXPECT_EQ(scene.Write(), before);

    // Whatever is set shows, each time in another text.
    MFnBlendShapeDeformer blend(MObject(scene.CreateNode("blendShape")->shared_from_this()));
    MFnNumericAttribute number;
    MFnEnumAttribute choice;
    MFnTransform transform(MObject(node->shared_from_this()));
    transform.addAttribute(number.create("number", "number", MFnNumericData::kDouble));
    transform.addAttribute(choice.create("choice", "choice"));
    // The two joint names differ only in a real line break against a backslash and an n, so the
    // text has to keep these apart. A weight set to 0 has to show as well, as having been set
    // counts and not only the number.
    const std::function<void()> changes[] = {
        [&] { (*node)["rotateY"].SetValue(0.1); },
        [&] { (*node)["rotateY"].isLocked = true; },
        [&] { number.setHidden(true); },
        [&] { number.setSoftMax(2); },
        [&] { choice.addField("low", 0); },
        [&] { MPlug(blend.findPlug("weight")[2]).setValue(0.0); },
        [&] { (*node)["#zelJointName"].SetValue(std::string("a\"\n  scaleX = 2")); },
        [&] { (*node)["#zelJointName"].SetValue(std::string("a\"\\n  scaleX = 2")); },
        [&] { transform.setName("other"); },
    };
    std::set<std::string> texts{scene.Write()};
    for (const auto& change : changes) {
        change();
        // Compares with each text so far, the first included, so a change that leads back to an
        // earlier text fails as well.
        EXPECT_TRUE(texts.insert(scene.Write()).second) << texts.size();
    }

    // An element that is only asked does not count, and an envelope comes back as it was.
    double weight = 1;
    EXPECT_TRUE(blend.findPlug("weight")[1].getValue(weight));
    // Only weight 2 was set, so reading weight 1 must leave the count at 1.
    EXPECT_EQ(blend.numWeights(), 1u);
    blend.findPlug("envelope").setValue(0.1);
    const std::string enveloped = scene.Write();
    // No float holds 0.1 exactly, so the value makes its way through a rounded number, and the
    // text must still be the same at the end.
    const float envelope = blend.envelope();
    blend.setEnvelope(0);
    blend.setEnvelope(envelope);
    EXPECT_EQ(scene.Write(), enveloped);
}

TEST_F(SceneTest, ATestCanMakeOneCallFail) {
    const MPointArray points{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
    // The curve and the path are made before a failure is requested, so that their calls do not
    // use it up.
    MFnAnimCurve curve;
    curve.create(MFnAnimCurve::kTimeToUnitless);
    curve.addKeyframe(MTime(), 1);
    MDagPath path;
    MDagPath::getAPathTo(MFnTransform().create(), path);
    const std::pair<const char*, std::function<bool()>> calls[] = {
        {"MFnTransform::create", [] { return !MFnTransform().create().isNull(); }},
        {"MFnMesh::create",
         [&] {
             return !MFnMesh().create(3, 1, points, {3}, {0, 1, 2}).isNull();
         }},
        {"MFnIkHandle::create", [&] { return !MFnIkHandle().create(path, path).isNull(); }},
        {"MFnAnimCurve::setTangent", [&] { return bool(curve.setTangent(0, 1, 1, true)); }},
        {"MFnSet::addMember", [&] { return bool(MFnSet(MFnSet().create({})).addMember(path)); }},
        {"MFnDagNode::fullPathName", [&] { return MFnDagNode(path).fullPathName().length() > 0; }},
        {"MFnTransform::translation",
         [&] {
             MStatus status;
             MFnTransform(path).translation(MSpace::kWorld, &status);
             return bool(status);
         }},
        {"MFnTransform::MFnTransform", [&] { return !MFnTransform(path).object().isNull(); }},
    };
    for (const auto& [name, call] : calls) {
        MakeFail(name, 1, 1);
        // Separate declarations run from left to right and all three are made. Joined by && in one
        // expression, the third call would be skipped after the second fails.
        const bool first = call(), second = call(), third = call();
        EXPECT_TRUE(first && !second && third) << name << first << second << third;
    }

    // What the host calls for itself is no call of the plug-in.
    MakeFail("MDagPath::fullPathName");
    // The requested failure is for the path's own method, and it must still be waiting after the
    // same question was put to the function set.
    EXPECT_GT(MFnDagNode(path).fullPathName().length(), 0u);
    EXPECT_EQ(path.fullPathName().length(), 0u);
}

TEST(FailureDeathTest, AFailureThatNoCallMetEndsTheProgramWithOne) {
    const auto run = [](const char* name, int timesMade = 1) {
        while (timesMade-- > 0)
            MakeFail(name);
        // One call is made, and it counts under the class MFnGeometryFilter, although the object
        // is of another. So a failure requested under the object's own class is never met, and of
        // two requested ones, one is left over.
        MFnBlendShapeDeformer().setEnvelope(0);
        // The program asks to end with 0, so a 1 has to come from the check for unmet failures
        // during the exit. EXPECT_EXIT runs this in a process of its own, which keeps the exit
        // away from the other tests.
        std::exit(0);
    };
    EXPECT_EXIT(run("MFnGeometryFilter::setEnvelope"), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(run("MFnBlendShapeDeformer::setEnvelope"), testing::ExitedWithCode(1), "No call met");
    EXPECT_EXIT(run("MFnGeometryFilter::setEnvelope", 2), testing::ExitedWithCode(1), "No call met");
}

TEST_F(SceneTest, SelectionsFindTheirNodesWithoutASearch) {
    MSelectionList list;
    Node* node = scene.CreateNode("transform", "a");
    const MObject object(node->shared_from_this());
    ASSERT_TRUE(list.add("a"));
    // The node is already listed by its name, so adding its handle succeeds without a second
    // entry.
    ASSERT_TRUE(list.add(object));
    EXPECT_EQ(list.length(), 1u);
    EXPECT_TRUE(list.hasItem(object));
    EXPECT_FALSE(list.add("nobody"));
    ASSERT_TRUE(list.remove(object));
    EXPECT_FALSE(list.hasItem(object));
    EXPECT_TRUE(list.isEmpty());
}

} // namespace
