/*
 * Runs script commands as text and compares their answers, or the nodes they leave, with what is
 * expected. Each test builds a small scene by hand, often a strip of points with joints beside it,
 * and then mixes commands with direct access to nodes, plugs and the plug-in interface. A command
 * that is refused throws ScriptError, and several tests go on to check that the scene is as it
 * was. The up axis outlasts a scene, so the test that changes it has to set it back.
 */
#include "host/api/mfndata.h"
#include "host/api/mfndeformer.h"
#include "host/api/mfngeometry.h"
#include "host/api/mselection.h"
#include "host/curve.h"
#include "host/deformers.h"
#include "tests/host/hosttest.h"

#include <gmock/gmock.h>

using tavo::Answer;
using tavo::GetScene;
using tavo::Mesh;
using tavo::Node;
using tavo::ScriptError;
using testing::ElementsAre;
using testing::IsEmpty;

class CommandsTest : public HostTest {
protected:
    /// A strip of points along X, one apart.
    static Node& MakeStrip(int count) {
        // The mesh has points but no faces, and point n lies at x = n. Commands mostly name the
        // transform, strip, while the shape is returned for callers that need the geometry's own
        // node.
        Node& strip = Make("transform", "strip");
        Node& shape = Make("mesh", "stripShape", &strip);
        tavo::EditGeometry<Mesh>(shape, [&](Mesh& mesh) {
            for (int point = 0; point < count; ++point)
                mesh.points.emplace_back(point, 0);
        });
        return shape;
    }

    static Node& MakeJoint(const std::string& name, double x) {
        Node& joint = Make("joint", name);
        joint["translateX"].SetValue(x);
        return joint;
    }
};

TEST_F(CommandsTest, AttributesKeepWhatScriptsSet) {
    Make("transform", "box");
    Make("mesh", "boxShape", GetScene().Find("box"));
    Make("polySmoothFacet", "smooth");
    const std::string matrix = "1 0 0 0 0 1 0 0 0 0 1 0 0.1 -2 3e-07 1";
    Make("joint", "bone");
    Make("file", "picture");

    // The first row has no blank between the quoted name and its value. In the string row the
    // script sees a leading dash, a semicolon, an escaped quote and an escaped backslash, none of
    // which may be taken for a flag or the end of the command. The matrix is compared with a list
    // assigned in the script, so both sides have their numbers written the same way.
    const struct {
        std::string set, get;
        Answer answer;
    } cases[] = {
        {"setAttr \"smooth.divisions\"2", "getAttr smooth.divisions", {"2"}},
        {"setAttr box.visibility false", "getAttr \"|box.visibility\"", {"0"}},
        {"setAttr box.translate 1 -2 0.1", "getAttr box.translate", {"1", "-2", "0.1"}},
        {"setAttr picture.fileTextureName -type \"string\" \"-a;\\\"b\\\\\"",
         "getAttr picture.fileTextureName",
         {"-a;\"b\\"}},
        {"setAttr bone.bindPose -type \"matrix\" " + matrix, "$all = `getAttr bone.bindPose`",
         Run("$all = " + matrix)},
    };
    for (const auto& [set, get, answer] : cases) {
        Run(set);
        EXPECT_EQ(Run(get), answer) << set;
    }
    EXPECT_THROW(Run("setAttr box.translateX far"), ScriptError);
    EXPECT_THROW(Run("setAttr box.nothing 1"), ScriptError);

    // A driven attribute is not set; its driver is found from both ends.
    Run("connectAttr bone.translateX box.translateX");
    EXPECT_THROW(Run("setAttr box.translateX 5"), ScriptError);
    EXPECT_THAT(Run("listConnections -s 0 -d 1 bone.translateX"), ElementsAre("box"));
    // The box is a transform, so a filter for meshes leaves an empty answer and not an error.
    EXPECT_THAT(Run("listConnections -type mesh -s 0 -d 1 bone.translateX"), IsEmpty());
}

TEST_F(CommandsTest, SelectionTogglesObjectsAndPoints) {
    MakeStrip(6);
    MakeJoint("a", 0);
    MakeJoint("b", 5);
    // After a and b are selected, toggling takes a out again and brings the points 1 to 3 in.
    // Point 5 comes from a separate command but joins the item that the strip already has, which
    // gives one name with two ranges.
    Run("select -r a b; select -tgl a strip.vtx[1:3]; select -tgl strip.vtx[5]");
    std::vector<std::string> names;
    for (const auto& item : GetScene().selection)
        names.push_back(GetItemName(item));
    EXPECT_THAT(names, ElementsAre("b", "strip.vtx[1:3][5]"));
    Run("select -cl");
    EXPECT_THAT(GetScene().selection, IsEmpty());
}

TEST_F(CommandsTest, AmbiguousNamesAreRefused) {
    for (const char* side : {"Left", "Right"})
        Make("transform", "wheel", &Make("transform", side));
    // The interface's list has to refuse the name just as the commands do, though it reports this
    // by its result and throws nothing.
    MSelectionList list;
    EXPECT_THROW(Run("select -r wheel"), ScriptError);
    EXPECT_FALSE(list.add("wheel"));
    EXPECT_THROW(Run("setAttr wheel.translateX 1"), ScriptError);
    // Either a partial or a full path is enough to tell the two wheels apart.
    Run("select -r Left|wheel; select -tgl |Right|wheel");
    EXPECT_EQ(GetScene().selection.size(), 2u);

    // One node with two places is no matter of doubt.
    Node& hub = Make("transform", "hub", GetScene().Find("Left"));
    ASSERT_TRUE(GetScene().AddInstance(hub, *GetScene().Find("Right")));
    Run("select -r hub");
    EXPECT_EQ(GetScene().selection[0].node.get(), &hub);
}

TEST_F(CommandsTest, DefaultNamesAreNewToTheWholeScene) {
    Node& first = Make("joint", "");
    GetScene().Rename(first, "hips");
    // Renaming the first joint does not give its number back, and a new parent does not start the
    // count again: the names go on with joint2 and joint3 although neither has a sibling of that
    // name.
    EXPECT_EQ(Make("joint", "", &first).GetName(), "joint2");
    EXPECT_EQ(Make("joint", "", GetScene().Find("joint2")).GetName(), "joint3");

    // A second camera with a target, after the first was renamed and moved away.
    const std::string make = "camera -focalLength 35; cameraMakeNode 3 \"\"";
    // Collects the group names of both rounds; insert reports false for a repeated one. By the
    // second round the first group lies below another parent, so a check among siblings alone
    // would give its name again.
    std::set<std::string> groups;
    for (const char* name : {"near", "far"}) {
        Run(make);
        Node& camera = *GetScene().selection[0].node;
        Node& group = *camera.GetParents().at(0);
        GetScene().Rename(camera, name);
        GetScene().SetParent(group, Make("transform", std::string(name) + "Place"));
        EXPECT_TRUE(group.GetName().ends_with("_group")) << group.GetName();
        EXPECT_TRUE(groups.insert(group.GetName()).second) << group.GetName();
    }
}

TEST_F(CommandsTest, NamespacesNest) {
    // Names are relative to the current namespace, so b is made inside a, and the box made next
    // belongs to a:b.
    Run(R"(namespace -add "a"; namespace -set "a"; namespace -add "b"; namespace -set "b")");
    Make("transform", "box");
    EXPECT_TRUE(GetScene().Find("a:b:box"));
    Run(R"(namespace -add "c"; namespace -set "c"; namespace -add "d")");
    // The answer holds direct children only, each led by the last part of the current namespace:
    // from a:b:c it is c:d, from a:b it is b:c without d. At the root nothing is put in front.
    EXPECT_THAT(Run("namespaceInfo -lon"), ElementsAre("c:d"));
    EXPECT_THAT(Run(R"(namespace -set ":a:b"; namespaceInfo -lon)"), ElementsAre("b:c"));
    EXPECT_THAT(Run(R"(namespace -set ":a"; namespaceInfo -lon)"), ElementsAre("a:b"));
    EXPECT_THAT(Run(R"(namespace -set ":"; namespaceInfo -lon)"), ElementsAre("a"));
    // At the root, a exists already and b does not exist, since it lies in a. Both commands fail
    // and leave the root current.
    EXPECT_THROW(Run(R"(namespace -add "a")"), ScriptError);
    EXPECT_THROW(Run(R"(namespace -set "b")"), ScriptError);
    EXPECT_EQ(GetScene().GetNamespace(), "");
}

TEST_F(CommandsTest, CameraGroupAimsItsCamera) {
    Run("camera -focalLength 50 -filmFit Vertical -cameraScale 1; objectMoveCommand; cameraMakeNode 3 \"\"");
    const auto& selection = GetScene().selection;
    ASSERT_EQ(selection.size(), 3u);
    // The selection has the camera, the up node and the aim node in this order, whereas the group
    // lists aim before up.
    Node& camera = *selection[0].node;
    Node& up = *selection[1].node;
    Node& aim = *selection[2].node;
    Node& group = *camera.GetParents().at(0);
    EXPECT_EQ((*camera.GetShape())["focalLength"].GetNumber(), 50);
    EXPECT_EQ((*camera.GetShape())["filmFit"].GetNumber(), 2);

    EXPECT_EQ(group.GetKind(), MFn::kLookAt);
    EXPECT_THAT(group.GetChildren(), ElementsAre(&camera, &aim, &up));
    // The group stands between its parts: it reads the up node's world matrix and the aim node's
    // position, and drives the camera's rotation with the result. Moving either node therefore
    // turns the camera.
    EXPECT_EQ(camera["rotate"].GetSource(), &group["constraintRotate"]);
    EXPECT_EQ(group["worldUpMatrix"].GetSource(), &up["worldMatrix[0]"]);
    // The target's parts are reached by their index, so this test depends on the order in which
    // the children of the compound are declared.
    tavo::Plug& target = group["target[0]"];
    EXPECT_EQ(target.GetChild(0).GetChild(2).GetSource(), &aim["tz"]);
    EXPECT_EQ(target.GetChild(3).GetSource(), &aim["pm[0]"]);
}

TEST_F(CommandsTest, LimitsLandOnTheirAxis) {
    Node& box = Make("transform", "box");
    // The two numbers of -ry are the lower and the upper limit, stored in neighbouring entries and
    // in radians: -90 degrees become -pi / 2 and 180 become pi. The flags of -ery follow the same
    // order, so only the upper limit is on.
    Run("transformLimits -ry -90 180 -ery 0 1 |box");
    EXPECT_DOUBLE_EQ(box["#limit[14].#value"].GetNumber(), -1.5707963267948966);
    EXPECT_DOUBLE_EQ(box["#limit[15].#value"].GetNumber(), 3.141592653589793);
    EXPECT_EQ(box["#limit[14].#enabled"].GetNumber(), 0);
    EXPECT_EQ(box["#limit[15].#enabled"].GetNumber(), 1);
}

TEST_F(CommandsTest, BakingKeepsWhatWasDriven) {
    Node& driver = Make("transform", "driver");
    Node& box = Make("transform", "box");
    // The keys lie at 0 s and 1 s, which are the frames 0 and 24.
    tavo::EditCurve(*tavo::CreateCurveNode(driver["translateX"])).keys = {{0, 1, {}, {}}, {1, 25, {}, {}}};
    driver["translateY"].SetValue(7.0);
    // Only translateX of the driver is animated; translateY is a plain 7 that reaches the box
    // through the connection. The value at frame 12 is read before baking, so the test needs no
    // knowledge of the curve's shape.
    Run("connectAttr driver.translate box.translate; currentTime 12");
    const double middle = box["translateX"].GetNumber();

    // Baking has to come before the driver goes, as it samples what the driver gives. Frames 0 to
    // 24 with both ends make 25 keys, and the current time is still 12 afterwards.
    Run("select -r box; bakeResults -simulation true -t \"0:24\"\n; delete driver");
    EXPECT_THAT(Run("currentTime -q"), ElementsAre("12"));
    EXPECT_DOUBLE_EQ(box["translateX"].GetNumber(), middle);
    EXPECT_DOUBLE_EQ(box["translateY"].GetNumber(), 7);
    EXPECT_EQ(tavo::GetCurve(*tavo::FindCurveNode(box["translateX"])).keys.size(), 25u);

    // The box is still selected from the baking, and this command works on the selection.
    Run("delete -channels -unitlessAnimationCurves false -hierarchy 0 -controlPoints 0 -shape 0");
    EXPECT_FALSE(box["translateX"].FindDriver());
}

TEST_F(CommandsTest, DeletedTogetherNodesMayNeedEachOther) {
    Node& box = Make("transform", "box");
    Node& below = Make("transform", "below");
    GetScene().SetParent(below, box);
    // Deleting the box takes its child along, so the second name no longer has a node when its
    // turn comes. That must not count as a failure.
    Run("delete box below");
    EXPECT_FALSE(GetScene().Find("below"));

    Node& driven = Make("transform", "driven");
    Node& curve = *tavo::CreateCurveNode(driven["translateX"]);
    // The curve's own input is driven by a second curve. With both nodes selected, the first curve
    // is at once a selected node and the channel of another, and may be gone before it is reached.
    tavo::CreateCurveNode(curve["input"]);
    Run("select -r driven " + curve.GetName() + "; delete -channels");
    EXPECT_FALSE(driven["translateX"].FindDriver());
}

TEST_F(CommandsTest, QuaternionsPassOverChannelsWithoutCurve) {
    Node& box = Make("transform", "box");
    Node& x = *tavo::CreateCurveNode(box["rotateX"]);
    Node& z = *tavo::CreateCurveNode(box["rotateZ"]);
    // rotateY has no curve and is passed over without an error; the curves on either side of it
    // still get the setting.
    Run("rotationInterpolation -c quaternion box.rotateX box.rotateY box.rotateZ ");
    EXPECT_THAT(Run("rotationInterpolation -q " + x.GetName()), ElementsAre("quaternion"));
    EXPECT_THAT(Run("rotationInterpolation -q " + z.GetName()), ElementsAre("quaternion"));
}

TEST_F(CommandsTest, TexturesAreLinkedToUVSets) {
    Node& box = Make("transform", "box");
    MFnMesh mesh;
    // One triangle is enough: the new mesh already has a UV set, map1, with index 0, which the
    // link below refers to by its plug.
    mesh.create(3, 1, {{0, 0}, {1, 0}, {0, 1}}, {3}, {0, 1, 2}, MObject(box.shared_from_this()));
    EXPECT_THAT(Run("polyUVSet -q -allUVSets |box"), ElementsAre("map1"));
    EXPECT_THAT(Run("polyUVSet -q -allUVSetsIndices |box"), ElementsAre("0"));

    const std::string file = Run("shadingNode -at file").at(0);
    Run("uvLink -uvSet |box.uvSet[0].uvSetName -texture " + file);
    MObjectArray textures;
    // The link was made by a command from the texture's side, and is looked up here from the mesh
    // by the name of the set.
    EXPECT_TRUE(mesh.getAssociatedUVSetTextures("map1", textures));
    ASSERT_EQ(textures.length(), 1u);
    EXPECT_EQ(MFnDependencyNode(textures[0]).name(), file.c_str());
}

TEST_F(CommandsTest, TheUpAxisOutlivesANewScene) {
    EXPECT_THROW(Run("upAxis -axis x"), ScriptError);
    Run("upAxis -axis z; file -f -new");
    EXPECT_THAT(Run("upAxis -q -axis"), ElementsAre("z"));
    // The axis would otherwise stay z for the tests that run later in this process.
    Run("upAxis -axis y");
}

TEST_F(CommandsTest, SkinWeightsFollowTheSelection) {
    MakeStrip(4);
    MakeJoint("a", 0);
    MakeJoint("b", 3);
    const std::string skin = Run("select -tgl \"a\" \"b\"; select -tgl strip.vtx[0:3]; newSkinCluster "
                                 "\"-toSelectedBones -mi 5 -dr 4\"")
                                 .at(0);
    EXPECT_THAT(Run("skinCluster -q -inf |strip"), ElementsAre("a", "b"));

    Node& node = *GetScene().Find(skin);
    // Selecting the shape covers all its points, so every weight is 0 before two are set by hand.
    Run("select -r stripShape; skinPercent -tv a 0 -tv b 0 " + skin);
    SetSkinWeight(node, 1, 0, 1);
    SetSkinWeight(node, 1, 1, 3);
    // Only point 1 is selected: its weights 1 and 3 add up to 4 and become 0.25 and 0.75. Point 0
    // lies outside the selection and keeps its zero.
    Run("select -r strip.vtx[1]; skinPercent -normalize true " + skin);
    EXPECT_DOUBLE_EQ(GetSkinWeight(node, 1, 0), 0.25);
    EXPECT_DOUBLE_EQ(GetSkinWeight(node, 1, 1), 0.75);
    EXPECT_DOUBLE_EQ(GetSkinWeight(node, 0, 0), 0);

    Run("skinCluster -e -ri a |strip");
    EXPECT_THAT(Run("skinCluster -q -inf |strip"), ElementsAre("b"));
}

TEST_F(CommandsTest, ThoseInfluencesThatAreLeftKeepTheirWeights) {
    Node& shape = MakeStrip(4);
    for (const char* name : {"a", "b", "c"})
        MakeJoint(name, name[0] - 'a');
    Node& skin =
        *GetScene().Find(Run("select -r a b c strip; newSkinCluster \"-toSelectedBones -mi 5 -dr 4\"").at(0));
    const MFnSkinCluster fn(MObject(skin.shared_from_this()));
    MDagPath path(tavo::GetPath(shape));
    // Reads the weight of point 1 for an influence, counted among those that are left. If nothing
    // comes back the answer is -1, which none of the expected weights equals.
    const auto getWeight = [&](unsigned influence) {
        MFnSingleIndexedComponent point;
        MFloatArray weights;
        point.create(MFn::kMeshVertexComponent);
        point.addElement(1);
        EXPECT_TRUE(fn.getWeights(path, point.object(), influence, weights));
        return weights.length() ? weights[0] : -1;
    };

    // With a removed, b and c move up to the positions 0 and 1.
    Run("skinCluster -e -ri a |strip; select -r strip; skinPercent -tv b 0 -tv c 0 " + skin.GetName());
    EXPECT_TRUE(getWeight(0) == 0 && getWeight(1) == 0);
    // The point is named in the command here, which spares changing the selection. Deleting b as a
    // node must take it out of the skin as well; c moves to position 0 with its 0.75 untouched.
    Run("skinPercent -tv b 0.25 -tv c 0.75 " + skin.GetName() + " strip.vtx[1]; delete b");
    MDagPathArray influences;
    ASSERT_EQ(fn.influenceObjects(influences), 1u);
    EXPECT_EQ(influences[0].partialPathName(), "c");
    EXPECT_EQ(getWeight(0), 0.75f);
    // The strip is still selected. Point 1 has one weight left, so 0.75 / 0.75 makes 1.
    Run("skinPercent -normalize true " + skin.GetName());
    EXPECT_EQ(getWeight(0), 1);
    // The plug's own indices do not close up: c stays at 2, where it was bound, although the
    // interface now counts it as 0.
    EXPECT_THAT(skin["bindPreMatrix"].GetIndices(), ElementsAre(2));
    EXPECT_THROW(Run("skinPercent -tv a 0 " + skin.GetName()), ScriptError);
}

TEST_F(CommandsTest, ClustersMoveTheirMembers) {
    Node& shape = MakeStrip(4);
    MakeJoint("mover", 0);
    const Answer names = Run("select -cl; cluster -n soft -rel -bf -bs 1.0  -wn mover  mover");
    ASSERT_THAT(names, ElementsAre("soft", "mover"));
    // The strip is not yet among the shapes that the cluster deforms, so its points have no weight
    // to set. AddDeformedShape below changes that.
    EXPECT_THROW(Run("percent -v 0.500000 soft  strip.vtx[1:2]"), ScriptError) << "no member yet";

    Node& cluster = *GetScene().Find("soft");
    tavo::AddDeformedShape(cluster, shape);
    Run("percent -v 0.250000 soft  strip.vtx[1:2]");
    EXPECT_EQ(GetClusterWeight(cluster, 0, 2), 0.25);
    // Point 3 was not named in the command and keeps the full weight of a new member.
    EXPECT_EQ(GetClusterWeight(cluster, 0, 3), 1);
}

TEST_F(CommandsTest, RigidBindingGivesEveryBoneItsCluster) {
    MakeStrip(4);
    MakeJoint("a", 0);
    MakeJoint("b", 3);
    Run("select -cl; select -tgl |a |b ; select -tgl |strip; newBindSkin \"-byClosestPoint "
        "-toSelectedBones\"");
    int clusters = 0;
    // The comparison adds 1 for each node of the kind. One cluster for each of the two joints is
    // expected, whatever else the scene holds.
    for (const auto& node : GetScene().GetNodes())
        clusters += node->GetKind() == MFn::kJointCluster;
    EXPECT_EQ(clusters, 2);
}

TEST_F(CommandsTest, CharacterizeLinksJointsControlsAndStances) {
    MakeJoint("hips", 0);
    MakeJoint("foot", 0);
    MakeJoint("footControl", 0);
    Make("zelEffector", "footEffector");
    // Each list holds pairs of a node and the name of a body part, divided by commas. A stance is
    // a node with nine numbers: translation, rotation in degrees and scale.
    const std::string handle =
        Run("characterize -sk \"hips Hips,foot LeftFoot\" -ef \"footEffector LeftFoot\" "
            "-fk \"footControl LeftFoot\" -sp \"foot 1 2 3 0 0 90 1 1 1\"")
            .at(0);
    EXPECT_THAT(Run("listConnections -type zelHandle -s 0 -d 1 foot.message"), ElementsAre(handle));

    Node& node = *GetScene().Find(handle);
    // The foot has index 1 everywhere, even in the lists for effectors and controls where it comes
    // first. The index thus belongs to the body part and not to the place in a list.
    EXPECT_EQ(&node["joints[1]"].GetSource()->GetNode(), GetScene().Find("foot"));
    EXPECT_EQ(&node["fkjoints[1]"].GetSource()->GetNode(), GetScene().Find("footControl"));
    EXPECT_EQ((*GetScene().Find("footEffector"))["effectorID"].GetNumber(), 1);
    // Vectors are rows: the turn of 90 degrees about Z puts its sine, 1, at [0][1], and the
    // translation 1 2 3 fills the last row, with 3 at [3][2].
    const MMatrix stance = node["stancePoseMatrix[1]"].GetMatrix();
    EXPECT_DOUBLE_EQ(stance[0][1], 1);
    EXPECT_DOUBLE_EQ(stance[3][2], 3);

    EXPECT_THAT(Run("characterize -attributeFromZELProperty Damping -q " + handle), ElementsAre("Damping"));
    EXPECT_THAT(Run("characterize -attributeFromZELPropertyMode Damping -q " + handle), ElementsAre("NULL"));
}

TEST_F(CommandsTest, CommandsThatFailLeaveNothingBehind) {
    MakeJoint("hips", 0);
    MakeJoint("foot", 0);
    // The whole scene as text, so that a leftover node, connection or value shows up as a
    // difference.
    const std::string before = GetScene().Write();
    // The faults come at different depths: a joint that does not exist, a pair without its second
    // half after a good one, a stance with three numbers of nine. In the last text hips does
    // exist, but must survive because the name after it is unknown.
    for (const char* text :
         {"characterize -sk \"nosuch Hips\" -ef \"\" -fk \"\" -sp \"\"",
          "characterize -sk \"hips Hips,foot\" -ef \"\" -fk \"\" -sp \"\"",
          "characterize -sk \"hips Hips\" -ef \"\" -fk \"\" -sp \"hips 1 2 3\"", "camera -e persp",
          "camera -q -focalLength persp", "transformLimits -q -tx hips", "delete hips nosuch"}) {
        EXPECT_THROW(Run(text), ScriptError) << text;
        // Compared with the same text after each command, since none of them may change the scene
        // that the next one starts from.
        EXPECT_EQ(GetScene().Write(), before) << text;
    }
}
