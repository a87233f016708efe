/*
 * Checks that nodes keep their names, parents, kinds and places between a file and the host. Some
 * tests build a host scene, send it round with GoRound and compare it with its former state;
 * others fill a file scene through writer, call Import and look at what the host then holds.
 * ListNodes gives one line of path and kind for a node, which lets whole hierarchies be compared
 * at once. Places are compared as world matrices.
 */
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozanull.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "plugin/ozatavoutility.h"
#include "tests/host/sheet.h"
#include "tests/plugin/import/roundtripscene.h"

#include <gmock/gmock.h>
#include <random>

using namespace ozaplugins_200602;
using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

class OzaTavoImportGeometryTest : public RoundTripScene {
protected:
    // The skeleton type is kept apart from the node, on its attribute. A null parent is handed on
    // to Add unchanged.
    KOzaNode* AddSkeleton(const char* name, KOzaSkeleton::ESkeletonType type, KOzaNode* parent = nullptr) {
        KOzaSkeleton* skeleton = writer.CreateKOzaSkeleton();
        skeleton->SetSkeletonType(type);
        KOzaNode* node = Add(name, parent);
        node->SetNodeAttribute(skeleton);
        return node;
    }
    KOzaNode* AddNull(const char* name, KOzaNode* parent = nullptr) {
        KOzaNode* node = Add(name, parent);
        node->SetNodeAttribute(writer.CreateKOzaNull());
        return node;
    }
};

} // namespace

TEST_F(OzaTavoImportGeometryTest, NodesOfAllKindsKeepTheirPlacesInEveryRound) {
    MakeSheet("actor");
    Make("transform", "stage");
    // The names that the host gives to shapes.
    Make("transform", "locator1", "stage");
    Make("transform", "mesh1", "actor");
    Make("joint", "hip", "stage");
    Make("joint", "knee", "hip");
    // The joint's compensation for its parent's scale needs both the connection and the flag, so
    // both are checked after the rounds.
    Run("connectAttr hip.scale knee.inverseScale; setAttr knee.segmentScaleCompensate 1");
    MFnSpotLight().create(Find("stage"), true);
    MFnPointLight().create(MObject(), true);
    // Namespaces are nested: table goes into kitchen, and spoon into the drawer inside it while
    // its parent stays in kitchen. The last namespace command returns to the root, so the cameras
    // below are made outside both.
    Run("namespace -add \"kitchen\"; namespace -set \"kitchen\"; namespace -add \"drawer\"");
    Make("transform", "table");
    Run("namespace -set \"drawer\"");
    Make("transform", "spoon", "kitchen:table");
    Run("namespace -set \":\"");

    // Two cameras in groups that bear other names, one that looks at what stands elsewhere, and a plain one.
    Make("transform", "crane", "stage");
    for (const char* name : {"left", "right"}) {
        const std::string camera = Run("camera").at(0);
        Run("objectMoveCommand; cameraMakeNode 3 \"\"");
        // Only the camera is renamed. Its group keeps the name made from the old one, which the
        // parent command below still uses.
        MFnDependencyNode(Find(camera.c_str())).setName(name);
        Run("parent " + camera + "_group crane; select -cl");
    }
    // This camera is the third one made, hence camera3, and its aim moves out of its group to the
    // stage.
    Run("camera; cameraMakeNode 2 \"\"; parent camera3_aim stage; camera; cameraMakeNode 1 \"\"");

    const std::vector<std::string> before = ListNodes();
    // Several rounds also reveal changes that appear only when an imported scene is sent out
    // again. The list is taken once, so small shifts cannot add up unnoticed.
    for (int round = 0; round < 3; ++round) {
        GoRound();
        EXPECT_THAT(ListNodes(), ElementsAreArray(before)) << round;
    }
    // The list names transforms, not the shapes below them or their attribute values, so lights
    // and scale compensation need checks of their own.
    EXPECT_TRUE(FindPath("spotLight1").hasFn(MFn::kSpotLight));
    EXPECT_TRUE(FindPath("pointLight1").hasFn(MFn::kPointLight));
    EXPECT_EQ(Run("getAttr knee.segmentScaleCompensate").at(0), "1");
    EXPECT_TRUE(FindPlug("knee", "inverseScale").isConnected());
}

TEST_F(OzaTavoImportGeometryTest, CamerasLookAtWhatTheyLookedAt) {
    // One mesh is followed by two cameras, and shows a third one what is up.
    KOzaNode* actor = AddNull("actor");
    KOzaMesh* mesh = writer.CreateKOzaMesh();
    mesh->InitControlPoints(1);
    actor->SetNodeAttribute(mesh);
    KOzaNode* dolly = AddNull("dolly");
    KOzaNode* point = AddNull("point", dolly);
    AddNull("below the point", point);
    for (const char* name : {"first", "second", "third"}) {
        KOzaNode* camera = Add(name, dolly);
        camera->SetNodeAttribute(writer.CreateKOzaCamera());
        // Only "third" begins with t: it looks at the point and takes the actor as its up object,
        // while the other two share the actor as target.
        camera->SetTarget(*name == 't' ? point : actor);
        if (*name == 't')
            camera->SetTargetUp(actor);
    }
    ASSERT_FALSE(Import().error());

    EXPECT_THAT(ListNodes(), ElementsAre("|actor transform", "|dolly transform", "|dolly|point transform",
                                         "|dolly|point|below_the_point transform",
                                         "|dolly|first_group lookAt", "|dolly|first_group|first transform",
                                         "|dolly|second_group lookAt", "|dolly|second_group|second transform",
                                         "|dolly|third_group lookAt", "|dolly|third_group|third transform"));
    // Goes two levels down into the first target of the lookAt group and follows the connection
    // back to the node that feeds it.
    const auto getTarget = [&](const char* group) {
        MPlug source;
        const MPlug target = FindPlug(group, "target").elementByLogicalIndex(0);
        OzaTavoUtility::FindConstrainedPlug(target.child(0).child(1), source, true, false);
        return source.node();
    };
    EXPECT_EQ(getTarget("first_group"), Find("actor"));
    EXPECT_EQ(getTarget("second_group"), Find("actor"));
    EXPECT_EQ(getTarget("third_group"), Find("point"));
    EXPECT_EQ(Run("aimConstraint -q -worldUpObject third_group"), tavo::Answer{"actor"});
    EXPECT_EQ(Run("getAttr third_group.worldUpType").at(0), "1");
}

TEST_F(OzaTavoImportGeometryTest, CamerasThatTheHostHasAreNotMadeAgain) {
    for (const char* name : {"persp", "front"})
        Add(name)->SetNodeAttribute(writer.CreateKOzaCamera());
    // A child of a camera that is not made again must still arrive.
    AddNull("headlight", scene->GetRootNode()->FindChild("persp"));
    const auto countCameras = [] {
        int count = 0;
        for (MItDag iterator(MItDag::kDepthFirst, MFn::kCamera); !iterator.isDone(); iterator.next())
            ++count;
        return count;
    };
    const int before = countCameras();
    ASSERT_FALSE(Import().error());
    EXPECT_EQ(countCameras(), before);
    EXPECT_FALSE(Find("headlight").isNull());
}

TEST_F(OzaTavoImportGeometryTest, SkeletonsBecomeWhatTheirPartsAre) {
    KOzaNode* hip = AddSkeleton("hip", KOzaSkeleton::eRoot);
    KOzaNode* knee = AddSkeleton("knee", KOzaSkeleton::eLimbNode, hip);
    AddSkeleton("foot", KOzaSkeleton::eLimb, knee);
    // The root has no limbs below it, only a null, so it becomes a transform, unlike hip. The
    // child's name holds quotes, semicolons and spaces; each becomes an underscore, and hip is
    // still there afterwards.
    AddNull("two\"; delete hip; \"", AddSkeleton("lone", KOzaSkeleton::eRoot));
    ASSERT_FALSE(Import().error());

    EXPECT_THAT(ListNodes(), ElementsAre("|hip joint", "|hip|knee joint", "|hip|knee|foot joint",
                                         "|lone transform", "|lone|two___delete_hip___ transform"));
    // The number follows the skeleton type in the file, not the kind of host node: hip and lone
    // were both eRoot and both give 2, though only hip is a joint.
    for (const auto& [name, id] : {std::pair("hip", 2), {"knee", 5}, {"foot", 4}, {"lone", 2}})
        EXPECT_EQ(QmGetTarnselID(Find(name)), id) << name;
}

TEST_F(OzaTavoImportGeometryTest, NodesOfAllKindsStandWhereTheFileHasThem) {
    std::mt19937 random(7);
    const auto pickVector = [&](double low, double high) {
        std::uniform_real_distribution<double> pick(low, high);
        return KOzaVector4(pick(random), pick(random), pick(random), 0);
    };
    KSdkVector<KOzaNode*> nodes;
    for (int i = 0; i < 120; ++i) {
        const std::string name = "n" + std::to_string(i);
        // Chains of four: nodes 0, 4, 8 and so on have no parent, and the others hang below the
        // node before. As node 0 takes the null branch, back() is not called on an empty list.
        KOzaNode* parent = i % 4 ? nodes.back() : nullptr;
        KOzaNode* node = random() % 2
                             ? AddNull(name.c_str(), parent)
                             : AddSkeleton(name.c_str(), KOzaSkeleton::ESkeletonType(random() % 4), parent);
        nodes.push_back(node);
        if (i % 5 == 0) {
            KOzaMesh* mesh = writer.CreateKOzaMesh();
            mesh->InitControlPoints(1);
            node->SetNodeAttribute(mesh);
        }
        node->SetTransformationInheritType(random() % 2 ? eInheritRrs : eInheritRSrs);
        node->SetPivotState(KOzaNode::eSourceSet, KOzaNode::ePivotActive);
        // Pre-rotation counts only while rotation is active, so without this the values set next
        // would have no effect.
        node->SetRotationActive(true);
        node->SetPreRotation(KOzaNode::eSourceSet, pickVector(-80, 80));
        node->SetDefaultT(pickVector(-9, 9));
        node->SetDefaultR(pickVector(-80, 80));
        // About half the nodes are scaled unevenly. Together with the rotations and the two
        // inherit types, this tells apart orders of multiplication that would agree under even
        // scales.
        if (random() % 2)
            node->SetDefaultS(pickVector(0.5, 2));
    }
    ASSERT_FALSE(Import(Params::kCreate).error());
    for (KOzaNode* node : nodes) {
        const MMatrix place = FindPath(node->GetNameOnly()).inclusiveMatrix();
        // Drops results computed earlier, so that the wanted matrix comes from the values set
        // above. Entry i stands in row i / 4 and column i % 4: 7 is row 1, column 3.
        node->InvalidateEvaluation();
        const KOzaXMatrix& wanted = node->GetGlobalFromDefaultTake();
        for (int i = 0; i < 16; ++i)
            ASSERT_NEAR(place[unsigned(i / 4)][i % 4], wanted.Get(i / 4, i % 4), 0.01)
                << node->GetName() << " " << i;
    }
}

TEST_F(OzaTavoImportGeometryTest, SelectionsFromBelowScaledJointsStandWhereTheyStood) {
    for (const bool isKeyed : {false, true}) {
        tavo::GetScene().Clear();
        Make("joint", "shoulder");
        Make("joint", "elbow", "shoulder");
        Make("transform", "glove", "elbow");
        Run("connectAttr shoulder.scale elbow.inverseScale; setAttr glove.translate 1 1 1; select -r glove");
        // Scale is tested both as a plain value and as keys. The casts to void give the two
        // branches one type, as the conditional operator requires.
        isKeyed ? void(Key("shoulder", "scaleY", {3, 2})) : void(Run("setAttr shoulder.scale 1 2 3"));
        const MMatrix before = FindPath("glove").inclusiveMatrix();
        // Only the glove is selected, so the scaled joints above it stay behind and their effect
        // has to end up in its own transform.
        Set(Params::kExportSelectionOnly, true);
        GoRound();
        EXPECT_TRUE(FindPath("glove").inclusiveMatrix().isEquivalent(before)) << isKeyed;
    }
}

TEST_F(OzaTavoImportGeometryTest, WhatOnlyHoldsANodeTogetherGetsNone) {
    // Readers of such files put all objects below a node of their own.
    std::ofstream(directory / "a.obj") << "v 0 0 0\nv 1 0 0\nv 0 1 0\ng first\nf 1 2 3\ng second\nf 1 3 2\n";
    // The stream above is a temporary, closed at the end of its statement, so the file is complete
    // before it is opened here.
    OzaTavoImport import;
    import.OpenProject((directory / "a.obj").c_str());
    ASSERT_FALSE(import.Import(nullptr).error());
    EXPECT_THAT(ListNodes(), ElementsAre("|first transform", "|second transform"));
}
