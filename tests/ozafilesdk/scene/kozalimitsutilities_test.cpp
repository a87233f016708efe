/*
 * Checks the old interface to a node's limits, which keeps no state of its own but reads and
 * writes the node. The tests cover where each kind of value ends up, how UpdateAutomatic derives
 * limits and a rotation space from the pose of a joint, and which point counts as the end of a
 * bone.
 */
#include "ozafilesdk/scene/kozalimitsutilities.h"

#include "ozafilesdk/attributes/kozamarker.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

namespace ozaplugins_200602 {
namespace {

using namespace ozaplugins_200602_KBaselib;

class KOzaLimitsUtilitiesTest : public SceneTest {};

TEST_F(KOzaLimitsUtilitiesTest, OldWordsMeanTheNodesLimits) {
    KOzaNode* node = CreateNode("Node");
    KOzaLimitsUtilities utilities(node->GetLimits());
    for (const auto type :
         {KOzaLimitsUtilities::eTranslation, KOzaLimitsUtilities::eRotation, KOzaLimitsUtilities::eScaling}) {
        EXPECT_TRUE(utilities.GetAuto(type));
        utilities.SetAuto(type, false);
        EXPECT_FALSE(utilities.GetAuto(type));
        utilities.SetEnable(type, true);
        EXPECT_TRUE(utilities.GetEnable(type));
        // The fourth component is dropped: a 1 goes in and a 0 comes out.
        utilities.SetDefault(type, {2, 3, 4, 1});
        EXPECT_EQ(utilities.GetDefault(type), KOzaVector4(2, 3, 4, 0));
    }
    EXPECT_EQ(node->GetLimits().mScalingLimits.GetLimitMax(), KOzaVector4(2, 3, 4, 0));
    // The default of a rotation goes into the node's pre-rotation, so the rotation limits
    // themselves stay zero.
    EXPECT_EQ(node->GetLimits().mRotationLimits.GetLimitMax(), KOzaVector4());
    EXPECT_EQ(node->GetPreRotation(KOzaNode::eSourceSet), KOzaVector4(2, 3, 4, 0));
    EXPECT_TRUE(node->GetUseRotationSpaceForLimitOnly(KOzaNode::eSourceSet));

    // The value 3 is none of the three types tested above. Setters ignore it, and getters answer
    // with automatic and with zeros.
    const auto unknown = static_cast<KOzaLimitsUtilities::ELimitType>(3);
    utilities.SetAuto(unknown, false);
    utilities.SetMin(unknown, {1, 1, 1, 1});
    EXPECT_TRUE(utilities.GetAuto(unknown));
    EXPECT_EQ(utilities.GetMin(unknown), KOzaVector4());

    // Every utility object of the node reads what another one has set.
    utilities.SetAxisLength(5);
    utilities.SetRotationType(KOzaLimitsUtilities::eSpheric);
    EXPECT_EQ(KOzaLimitsUtilities(node->GetLimits()).GetAxisLength(), 5);
    EXPECT_EQ(KOzaLimitsUtilities(node->GetLimits()).GetRotationClampType(), 1);
}

TEST_F(KOzaLimitsUtilitiesTest, AutomaticLimitsKeepThePose) {
    // Chains that bend, go straight on, and turn back on themselves; the last joint mirrors.
    const struct {
        // Way leads from the parent to the joint and End from the joint to its end; S is the
        // scaling of the joint.
        KOzaVector4 Way, End, S;
    } rows[] = {{{3, 0, 0, 0}, {0, 5, 0, 0}, {1, 1, 1, 0}},
                {{3, 0, 0, 0}, {5, 0, 0, 0}, {1, 1, 1, 0}},
                {{3, 0, 0, 0}, {-5, 0, 0, 0}, {1, 1, 1, 0}},
                {{1, 2, 3, 0}, {3, 4, 0, 0}, {-2, -2, -2, 0}}};
    for (const auto& row : rows) {
        KOzaNode* parent = CreateNode("Parent");
        KOzaNode* joint = CreateNode("Joint", parent);
        KOzaNode* end = CreateNode("End", joint);
        // The parent is turned so that local and global directions differ, and a mix-up of the two
        // shows.
        parent->SetDefaultR({10, 20, 30, 0});
        joint->SetDefaultT(row.Way);
        joint->SetDefaultS(row.S);
        end->SetDefaultT(row.End);
        const KOzaVector4 place = end->GetGlobalFromDefaultTake().GetT();

        // What is limited now is not what the limits are to be.
        joint->GetLimits().mTranslationLimits.SetLimitMinActive(true, false, false);
        // An active minimum of 100 would move a joint that stands at 3. The automatic minimum must
        // be the 3 of the pose and not the clamped 100.
        joint->GetLimits().mTranslationLimits.SetLimitMin({100, 0, 0, 0});
        KOzaLimitsUtilities utilities(joint->GetLimits());
        utilities.UpdateAutomatic(joint);
        EXPECT_EQ(utilities.GetMin(KOzaLimitsUtilities::eTranslation), row.Way);
        EXPECT_EQ(utilities.GetMax(KOzaLimitsUtilities::eScaling), row.S);
        // Each End is 5 long, the last one as the root of 9 + 16. The scaling of -2 does not
        // count.
        EXPECT_EQ(utilities.GetAxisLength(), 5);
        EXPECT_EQ(utilities.GetRotationType(), KOzaLimitsUtilities::eEuler);

        // In its rotation space the joint stands as before without any rotation, and its end lies along X.
        joint->SetRotationActive(true);
        for (KOzaNode* node : {parent, joint, end})
            node->SetCurrentTakeNode(0);
        EXPECT_EQ(end->GetGlobalFromDefaultTake().GetT(), place);
        const KOzaXMatrix toJoint = KOzaXMatrix({}, utilities.GetRotationAxis(), {1, 1, 1, 0});
        // The rotation axis turns X onto End: in the first row (5, 0, 0) becomes (0, 5, 0). A
        // mirrored joint needs -5, because its scaling turns the direction round. In the third row
        // X and End are opposite, where a rotation between the two has no unique axis.
        EXPECT_EQ(toJoint.MultT({row.S[0] < 0 ? -5.0 : 5.0, 0, 0, 0}), row.End);
    }
}

TEST_F(KOzaLimitsUtilitiesTest, BonesEndAtTheirOwnKind) {
    KOzaNode* node = CreateNode("Node");
    EXPECT_EQ(KOzaLimitsUtilities::GetEndPointTranslation(node), KOzaVector4());
    KOzaMesh* mesh = mManager->CreateKOzaMesh();
    mesh->InitControlPoints(3);
    // Points 1 and 2 are equally far away, at 7. The first of them is the end point.
    mesh->GetControlPoints()[1] = {0, 0, 7, 1};
    mesh->GetControlPoints()[2] = {7, 0, 0, 1};
    node->SetNodeAttribute(mesh);
    EXPECT_EQ(KOzaLimitsUtilities::GetEndPointTranslation(node), KOzaVector4(0, 0, 7, 1));

    // The farthest child has another attribute, which counts only while none of the kind is there.
    node->SetNodeAttribute(mManager->CreateKOzaMarker());
    CreateNode("Far", node)->SetDefaultT({9, 0, 0, 0});
    EXPECT_EQ(KOzaLimitsUtilities::GetEndPointTranslation(node), KOzaVector4(9, 0, 0, 1));
    KOzaNode* near = CreateNode("Near", node);
    near->SetDefaultT({1, 0, 0, 0});
    near->SetNodeAttribute(mManager->CreateKOzaMarker());
    // The marker at distance 1 wins over the child at 9, because it has the same kind of attribute
    // as the node.
    EXPECT_EQ(KOzaLimitsUtilities::GetEndPointTranslation(node), KOzaVector4(1, 0, 0, 1));
}

} // namespace
} // namespace ozaplugins_200602
