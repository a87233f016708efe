/*
 * Tries the helpers that carry data between host nodes and nodes of the export scene: names, plugs
 * and connections, attributes and properties, animation layers, transforms and bind poses. The
 * tests build nodes on one or both sides, tie them together through the manager where a helper
 * needs a record, and compare what arrives with values worked out by hand or read before. Several
 * failing calls are followed by a check that the output or the target is as it was.
 */
#include "plugin/ozatavoutility.h"

#include "host/api/mfnanimcurve.h"
#include "host/api/mfngeometry.h"
#include "kobject/kdatatype.h"
#include "tests/plugin/hostscene.h"

#include <gmock/gmock.h>
#include <random>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;
using testing::Contains;
using testing::HasSubstr;
using Utility = OzaTavoUtility;

namespace {

class OzaTavoUtilityTest : public HostScene {
protected:
    OzaTavoNode& Create(const char* name) {
        const MDagPath path = FindPath(name);
        return *manager.CreateOzaTavoNode(name, &path);
    }

    // A tolerance of 0 asks for equal numbers. ASSERT_NEAR leaves only this function at the first
    // difference, so the calling test goes on.
    static void ExpectNear(const KOzaMatrix& matrix, const MMatrix& expected, double tolerance,
                           const std::string& what) {
        for (int row = 0; row < 4; ++row)
            for (int column = 0; column < 4; ++column)
                ASSERT_NEAR(matrix.Get(row, column), expected(unsigned(row), unsigned(column)), tolerance)
                    << what << " " << row << " " << column;
    }

    OzaTavoSdkManager manager{OzaTavoSdkManager::eExport};
};

} // namespace

TEST_F(OzaTavoUtilityTest, KindsOfSkeletonNodesStayWithTheirJoints) {
    const MObject joint = MFnIkJoint().create();
    EXPECT_EQ(QmGetTarnselID(joint), 0);
    QmSetTarnselID(joint, 3);
    // Counted after the first call, which may add an attribute; the second call has to reuse it
    // and change only its value.
    const unsigned count = MFnDependencyNode(joint).attributeCount();
    QmSetTarnselID(joint, 4);
    EXPECT_EQ(QmGetTarnselID(joint), 4);
    EXPECT_EQ(MFnDependencyNode(joint).attributeCount(), count);
}

TEST_F(OzaTavoUtilityTest, Names) {
    EXPECT_STREQ(Utility::Replace("a b  c", " ", "_"), "a_b__c");
    // The new text contains the one searched for. The search has to go on behind what was put in,
    // or it would never end.
    EXPECT_STREQ(Utility::Replace("a|b", "|", "||"), "a||b");
    // An empty search text would match everywhere, so the text comes back unchanged.
    EXPECT_STREQ(Utility::Replace("abc", "", "_"), "abc");

    for (const auto& [text, cut] : {std::pair("|a|b|c", "|a"), std::pair("|a", "|a"), std::pair("a", "a")}) {
        KString path = text;
        // True needs a "|" at the start. The text is then cut before the second one, so "|a|b|c"
        // becomes "|a", while a text with no second one stays whole.
        EXPECT_EQ(Utility::GetStringBetweenToken(path, '|', '|'), *text == '|');
        EXPECT_STREQ(path, cut);
    }
    EXPECT_TRUE(Utility::IsCameraNameReserved("Producer Right"));
    EXPECT_FALSE(Utility::IsCameraNameReserved("Persp"));

    // A path is shown with " / " for each "|": the first name makes 3 more characters of its own length.
    for (const auto& [length, shown] : {std::pair(177, 180), std::pair(178, 180)}) {
        const std::string name(std::size_t(length), 'n');
        Make("transform", name.c_str());
        const MDagPath path = FindPath(name.c_str());
        const KString text = Utility::MakeReadablePath(&path);
        // With 177 letters the text has 3 + 177 = 180 characters and fits. With 178 it would have
        // 181, so the middle gives way: 87 characters, the 5 of " ... " and 88 more make 180
        // again.
        EXPECT_EQ(text.GetLen(), shown);
        EXPECT_EQ(text.Find(" ... "), length == 177 ? -1 : 87);
    }
    EXPECT_STREQ(Utility::MakeReadablePath(nullptr), "");
}

TEST_F(OzaTavoUtilityTest, FindsPlugsAndWhatTheyAreConnectedTo) {
    for (const char* name : {"a", "b", "c"})
        Make("transform", name);
    OzaTavoNode& a = Create("a");
    MPlug plug, found;
    ASSERT_TRUE(Utility::FindPlug(a, plug, "translate"));
    // A node without a path has no host node to search. The plug found before must survive the
    // failure, which the next line checks.
    EXPECT_FALSE(Utility::FindPlug(*manager.CreateOzaTavoNode("x", nullptr), plug, "translate"));
    EXPECT_TRUE(plug == FindPlug("a", "translate"));
    EXPECT_FALSE(Utility::GetPlug(MFnDependencyNode(Find("a")), "bend", found));
    EXPECT_THAT(tavo::GetPrinted().back(), HasSubstr("Plug not found : bend"));

    // The index is only where the search begins.
    EXPECT_TRUE(Utility::GetChildPlugWithNameValidation(plug, 0, "tz", found));
    EXPECT_TRUE(found == FindPlug("a", "translateZ"));
    // Starting behind the last child is no error by itself, but translate has no child named rz to
    // be found.
    EXPECT_FALSE(Utility::GetChildPlugWithNameValidation(plug, 7, "rz", found));

    const MFnDependencyNode from(Find("a")), to(Find("b")), other(Find("c"));
    // Connections wait in the modifier until doIt, so the checks of what is connected come after
    // it.
    MDGModifier modifier;
    EXPECT_TRUE(Utility::ConnectDepNode_DepNode(modifier, from, "translateX", to, "translateY"));
    // Index 2 would be tz; the name decides, and the connection goes to tx, as the check of c
    // below shows.
    EXPECT_TRUE(
        Utility::ConnectDepNode_ArrayPlug(modifier, from, "translateZ", FindPlug("c", "translate"), "tx", 2));
    ASSERT_TRUE(modifier.doIt());
    // translateY of b has a source by now, and a second one is refused.
    EXPECT_FALSE(Utility::ConnectDepNode_DepNode(modifier, from, "translateZ", to, "translateY"));
    ASSERT_TRUE(Utility::FindConstrainedPlug(FindPlug("a", "translateX"), found, false, true));
    EXPECT_TRUE(found == FindPlug("b", "translateY"));
    EXPECT_TRUE(FindPlug("c", "translateX").isConnected());

    // With one target the search could name it. A second target makes the answer ambiguous, and
    // the same search has to fail.
    EXPECT_TRUE(Utility::ConnectDepNode_DepNode(modifier, from, "translateX", other, "translateY"));
    ASSERT_TRUE(modifier.doIt());
    EXPECT_FALSE(Utility::FindConstrainedPlug(FindPlug("a", "translateX"), found, false, true));
}

TEST_F(OzaTavoUtilityTest, CopiesAttributesAndPropertiesBothWays) {
    Make("joint", "a");
    Run("setAttr a.stiffnessX 1.5");
    OzaTavoNode& node = Create("a");
    KDataType* number = KDataTypeNumber::DataType;
    // The last argument is a factor: 1.5 * 2 gives 3.
    EXPECT_TRUE(Utility::ExportAttribute(node, "stiffnessX", "RotationStiffnessX", number, 2));
    EXPECT_EQ(node.GetRotationStiffness()[0], 3);
    EXPECT_FALSE(Utility::ExportAttribute(node, "bend", "Bend", number, 2));
    // A single number does not fit a vector property. Neither this failure nor the missing
    // attribute above may leave a property named Bend behind.
    EXPECT_FALSE(Utility::ExportAttribute(node, "stiffnessX", "Bend", KDataTypeVector::DataType, 2));
    EXPECT_FALSE(node.GetPropertyHandler()->FindPropertyByName("Bend"));

    // The factor works on the way back too: 3 * 0.25 gives 0.75.
    EXPECT_TRUE(Utility::ImportAttribute(node, "RotationStiffnessX", "stiffnessX", 0.25));
    EXPECT_EQ(Utility::GetTavoDoublePlugValue(FindPath("a"), "stiffnessX"), 0.75);
    // A locked plug takes no value, and the import has to report that.
    FindPlug("a", "stiffnessX").setLocked(true);
    EXPECT_FALSE(Utility::ImportAttribute(node, "RotationStiffnessX", "stiffnessX", 1));

    // A missing property is made, and tells whether it can move and does.
    MFnAnimCurve().create(FindPlug("a", "translateX"));
    MFnAnimCurve(FindPlug("a", "translateX")).addKey(MTime(1, MTime::kSeconds), 4);
    EXPECT_TRUE(Utility::ExportAttribute(node, "translateX", "Way", number, 10));
    EXPECT_TRUE(Utility::ExportAttribute(node, "segmentScaleCompensate", "Keeps", number, 1));
    const auto find = [&](const char* name) { return node.GetPropertyHandler()->FindPropertyByName(name); };
    // The curve has a single key, so it gives 4 at any time, and the factor 10 makes 40 of it.
    EXPECT_EQ(find("Way")->AsDouble(), 40);
    EXPECT_TRUE(find("Way")->IsAnimatable() && find("Way")->IsAnimated());
    EXPECT_FALSE(find("Keeps")->IsAnimatable() || find("Keeps")->IsAnimated());
}

// At one second the base gives 1 and the added layer 20, so the channel shows 21. After the merge
// the layer is gone and the plain keys have to give the same 21.
TEST_F(OzaTavoUtilityTest, MergesLayersIntoPlainKeys) {
    OzaTavoNode& parent = *manager.CreateOzaTavoNode("parent", nullptr);
    OzaTavoNode& node = *manager.CreateOzaTavoNode("node", nullptr);
    parent.AddChild(&node);
    KFCurveNode& channel = *node.GetCurrentTakeNode()->FindTransformChannel("T");
    channel.SetMultiLayer(true);
    channel.SetLayerType(ozaplugins_200602_KFCurve::KFCL_ADD, nullptr);
    KFCurveNode* layer = channel.LayerCreate(1, false);
    ASSERT_TRUE(layer);
    KTime end;
    end.SetSecondDouble(1);
    channel.Get(0)->FCurveGet()->KeyAppendFast(KTime(), 1);
    layer->Get(0)->FCurveGet()->KeyAppendFast(KTime(), 10);
    layer->Get(0)->FCurveGet()->KeyAppendFast(end, 20);
    double values[KFCurveNode::kMaxLayeredValues];
    channel.GeneralEvaluate(values, end);
    ASSERT_EQ(values[0], 21);

    // Called for the parent, while the layer belongs to its child: the merge has to go down the
    // tree.
    Utility::MergeAllLayerAnimation(&parent);
    EXPECT_FALSE(channel.LayerGet());
    channel.GeneralEvaluate(values, end);
    EXPECT_EQ(values[0], 21);
}

/// Chains of joints and transforms with all that a transform can have. A node that is given the place of
/// another one has it then.
TEST_F(OzaTavoUtilityTest, NodesStandWhereTheyAreTold) {
    // The fixed seed gives the same chains in each run, so a round that fails can be repeated.
    std::mt19937 random(7);
    const auto draw = [&](const char* node, const char* attribute, double low, double high) {
        const MPlug plug = FindPlug(node, attribute);
        for (unsigned i = 0; i < 3; ++i)
            plug.child(i).setValue(std::uniform_real_distribution<>(low, high)(random));
    };
    const auto move = [&](const char* node) {
        draw(node, "translate", -3, 3);
        draw(node, "rotate", -3, 3);
        draw(node, "scale", 0.5, 2);
    };
    for (int round = 0; round < 60; ++round) {
        tavo::GetScene().Clear();
        const char* parent = nullptr;
        for (const char* name : {"a", "b", "c"}) {
            Make("joint", name, parent);
            move(name);
            for (const char* attribute : {"rotatePivot", "scalePivot", "rotatePivotTranslate",
                                          "scalePivotTranslate", "rotateAxis", "jointOrient"})
                draw(name, attribute, -3, 3);
            // 60 rounds go through the six rotation orders ten times.
            FindPlug(name, "rotateOrder").setValue(round % 6);
            // In odd rounds a joint undoes the scale of its parent, which changes how the two
            // matrices combine; in even rounds it inherits that scale.
            if (parent && round % 2)
                Connect(FindPlug(parent, "scale"), FindPlug(name, "inverseScale"));
            parent = name;
        }

        // The node goes back to where it was.
        const MMatrix wanted = FindPath("c").inclusiveMatrix();
        KOzaMatrix matrix;
        MFnTransform node(FindPath("c"));
        Utility::GetMFnTransformNode(node, matrix, true);
        ExpectNear(matrix, wanted, 0, "read");
        // Only translation, rotation and scale change. Pivots, rotate axis, joint orient and
        // rotation order stay, and the setter has to reckon with them to reach the old place.
        move("c");
        Utility::SetMFnTransformNode(node, matrix, true);
        Utility::GetMFnTransformNode(node, matrix, true);
        // Splitting the matrix into channels and building it again costs some rounding, so this
        // comparison needs a tolerance, unlike the plain read above.
        ExpectNear(matrix, wanted, 1e-9, "round " + std::to_string(round));
    }
}

TEST_F(OzaTavoUtilityTest, OnlyBoundNodesHaveABindPose) {
    Make("transform", "group");
    Make("joint", "a", "group");
    Make("joint", "loose");
    Make("transform", "box");
    const MObject box = Find("box");
    MFnMesh().create(3, 1, {{0, 0}, {1, 0}, {0, 1}}, {3}, {0, 1, 2}, box);
    // The joint is bound at x = 3 and moved to 5 afterwards, and the group above it goes from 0 to
    // 1. The bind pose has to tell the earlier places, 3 and 0.
    Run("setAttr a.translateX 3; setAttr loose.translateX 3; select -r a; select -tgl box.vtx[0:2];"
        "newSkinCluster \"-toSelectedBones\"; setAttr a.translateX 5; setAttr group.translateX 1");
    KOzaMatrix matrix;
    EXPECT_TRUE(Utility::GetBindPoseMatrix(&Create("a"), matrix));
    EXPECT_EQ(matrix.Get(3, 0), 3);
    // The group is not bound itself but stands above a bound joint, which is enough.
    EXPECT_TRUE(Utility::GetBindPoseMatrix(&Create("group"), matrix));
    EXPECT_EQ(matrix.Get(3, 0), 0);

    // A mark that neither of the failing calls below may overwrite.
    matrix.Set(3, 0, 7);
    EXPECT_FALSE(Utility::GetBindPoseMatrix(&Create("loose"), matrix));
    EXPECT_FALSE(Utility::GetBindPoseMatrix(manager.CreateOzaTavoNode("x", nullptr), matrix));
    EXPECT_EQ(matrix.Get(3, 0), 7);
}
