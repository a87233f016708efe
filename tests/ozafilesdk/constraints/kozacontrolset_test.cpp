/*
 * Checks how a character's control set stores nodes in link, effector and auxiliary effector
 * slots, and how its contents pass through a plug. A slot and its node know each other, so
 * replacing, clearing or destroying one side has to update the other. ToPlug writes the set out as
 * properties holding lists of nodes, and FromPlug or SetInput on another character fills a set
 * from them. The plug carries less than the set does, which is why a character connected to its
 * own plug must keep what it has.
 */
#include "characterfixture.h"

namespace ozaplugins_200602 {
namespace {

constexpr EEffectorNodeId kHipsEffector{0}, kLeftWristEffector{3}, kLeftHandEffector{18};

class ControlSetTest : public CharacterTest {
protected:
    // Members initialise in this order: the character has to exist before its control set can be
    // bound. mControlSet refers to the set inside the character, not to a copy.
    KOzaCharacter& mCharacter = *CreateCharacter("Bob");
    KOzaControlSet& mControlSet = mCharacter.GetControlSet();
    KOzaControlSetPlug mPlug{*mManager, "ControlSetPlug::Rig"};
};

TEST_F(ControlSetTest, NodesKnowInWhichSlotsTheyStand) {
    KOzaNode *node = CreateNode("Node"), *other = CreateNode("Other");
    mControlSet.SetControlSetLink(ECharacterNodeId(5), {node, "Leg"});
    // Of the flags only the first, mShow, is turned off, so the read below can tell it apart from
    // its neighbours.
    mControlSet.SetEffector(kHipsEffector, {node, false, true, true, true, true});
    EXPECT_TRUE(mControlSet.SetEffectorAux(kLeftWristEffector, node, EEffectorSetId(1)));
    // Each entry reads kind.slot.set, with links as 1, effectors as 2 and auxiliaries as 3. The
    // last number counts from zero, so left wrist (3) in set 1 appears as 3.3.0.
    EXPECT_EQ(GetSlots(node), "1.5.0 2.0.0 3.3.0 ");

    KOzaEffector effector;
    EXPECT_TRUE(mControlSet.GetEffector(kHipsEffector, &effector));
    EXPECT_FALSE(effector.mShow);
    EXPECT_TRUE(effector.mCandidateRotationActive);
    // An effector without a node counts as unset, so the getter then returns false. It also
    // accepts null for a caller that needs no details.
    mControlSet.SetEffector(kHipsEffector, {});
    EXPECT_FALSE(mControlSet.GetEffector(kHipsEffector, nullptr));
    // Putting another node in an occupied slot takes the slot away from the former node.
    mControlSet.SetEffectorAux(kLeftWristEffector, other, EEffectorSetId(1));
    EXPECT_EQ(GetSlots(node), "1.5.0 ");
    EXPECT_EQ(GetSlots(other), "3.3.0 ");

    // A node that dies leaves the rest of its slot.
    mManager->DestroyKOzaNode(node, false);
    // An auxiliary slot holds nothing besides its node, so it reads as unset afterwards, while the
    // link survives through its template name.
    mManager->DestroyKOzaNode(other, false);
    KOzaControlSetLink link;
    EXPECT_TRUE(mControlSet.GetControlSetLink(ECharacterNodeId(5), &link));
    EXPECT_EQ(link.mNode, nullptr);
    EXPECT_STREQ(link.mTemplateName, "Leg");
    EXPECT_FALSE(mControlSet.GetEffectorAux(kLeftWristEffector, nullptr, EEffectorSetId(1)));
    // Reset leaves the link slot filled, so the getter still returns true.
    mControlSet.Reset();
    EXPECT_TRUE(mControlSet.GetControlSetLink(ECharacterNodeId(5), nullptr));

    // Slots that do not exist.
    for (const int set : {0, 15})
        EXPECT_FALSE(mControlSet.SetEffectorAux(kLeftWristEffector, nullptr, EEffectorSetId(set)));
    // Both values lie outside the id ranges: setters and getters refuse them, and the name lookup
    // returns null.
    for (const int id : {-1, 191}) {
        EXPECT_FALSE(mControlSet.SetControlSetLink(ECharacterNodeId(id), {}));
        EXPECT_FALSE(mControlSet.SetEffector(EEffectorNodeId(id), {}));
        EXPECT_FALSE(mControlSet.GetEffector(EEffectorNodeId(id), nullptr));
        EXPECT_EQ(KOzaControlSet::GetEffectorNodeName(EEffectorNodeId(id)), nullptr);
    }
    // Names are matched with case, and an unknown one gives -1.
    EXPECT_EQ(KOzaControlSet::GetEffectorNodeId("HeadEffector"), 15);
    EXPECT_EQ(KOzaControlSet::GetEffectorNodeId("headeffector"), -1);
}

TEST_F(ControlSetTest, GoesThroughAPlug) {
    KOzaNode *node = CreateNode("Node"), *auxiliary = CreateNode("Auxiliary");
    mControlSet.SetType(KOzaControlSet::EType(1));
    mControlSet.SetUseAxis(false);
    mControlSet.SetControlSetLink(eCharacterReference, {node, "Root"});
    mControlSet.SetEffector(kLeftHandEffector, {node, false});
    mControlSet.SetEffectorAux(kLeftHandEffector, auxiliary, EEffectorSetId(2));
    EXPECT_FALSE(mControlSet.IsInPlug(mPlug));
    mControlSet.ToPlug(mPlug);
    EXPECT_TRUE(mControlSet.IsInPlug(mPlug));

    KOzaControlSetPlugProperties& properties = *mPlug.GetPropertyHandler();
    // Two scalars come first, then 187 links at 2 to 188, then 44 effectors from 189, which is
    // where HipsEffector stands.
    EXPECT_EQ(properties.GetPropertyCount(), 2 + 187 + 44);
    EXPECT_STREQ(properties.GetProperty(0)->GetPropertyName(), "UseAxis");
    EXPECT_STREQ(properties.GetProperty(1)->GetPropertyName(), "ControlSetType");
    EXPECT_STREQ(properties.GetProperty(2)->GetPropertyName(), "Hips");
    EXPECT_STREQ(properties.GetProperty(189)->GetPropertyName(), "HipsEffector");
    // The effector's node and its auxiliary share one list, in that order.
    EXPECT_EQ(FindList(mPlug, "LeftHandEffector")->GetCount(), 2);

    // The lists have no gaps, so the second set comes back as the first.
    KOzaControlSet& other = CreateCharacter("Alice")->GetControlSet();
    other.FromPlug(mPlug);
    EXPECT_EQ(other.GetType(), 1);
    EXPECT_FALSE(other.GetUseAxis());
    KOzaEffector effector;
    EXPECT_TRUE(other.GetEffector(kLeftHandEffector, &effector));
    EXPECT_EQ(effector.mNode, node);
    // The source had mShow off, but reading from the plug yields true.
    EXPECT_TRUE(effector.mShow);
    KOzaNode* found = nullptr;
    EXPECT_TRUE(other.GetEffectorAux(kLeftHandEffector, &found, EEffectorSetId(1)));
    EXPECT_EQ(found, auxiliary);
}

// The plug has no place for flags, locks and template names.
TEST_F(ControlSetTest, ConnectingItsOwnPlugLosesNothing) {
    KOzaNode* node = CreateNode("Node");
    mControlSet.SetControlSetLink(kHips, {node, "Pelvis"});
    mControlSet.SetEffector(kHipsEffector, {node, false});
    mControlSet.SetLockTransform(true);
    mControlSet.ToPlug(mPlug);
    // If this refilled the set from the plug, mShow would turn true again, as in the test above.
    mCharacter.SetInput(eCharacterInputControlSet, &mPlug);
    EXPECT_EQ(mCharacter.GetInputType(), eCharacterInputControlSet);
    EXPECT_TRUE(mControlSet.GetLockTransform());
    KOzaEffector effector;
    mControlSet.GetEffector(kHipsEffector, &effector);
    EXPECT_FALSE(effector.mShow);

    // Another character is filled from it.
    KOzaCharacter& other = *CreateCharacter("Alice");
    other.SetInput(eCharacterInputControlSet, &mPlug);
    EXPECT_TRUE(other.GetControlSet().GetControlSetLink(kHips, nullptr));

    // A copy has what the character has by now.
    mControlSet.SetControlSetLink(kHips, {});
    // The plug still lists the hips link written earlier, so a copy filled from the plug would
    // wrongly have it.
    other = mCharacter;
    EXPECT_FALSE(other.GetControlSet().GetControlSetLink(kHips, nullptr));
    EXPECT_TRUE(other.GetControlSet().GetEffector(kHipsEffector, nullptr));
}

} // namespace
} // namespace ozaplugins_200602
