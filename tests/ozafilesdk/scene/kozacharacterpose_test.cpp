/*
 * Checks that a copied pose has a character bound to the copy's own nodes, and that poses and
 * scenes can be destroyed in different orders. Fill gives a pose two nodes of one name below
 * different parents, so the name alone does not tell them apart, and StandsBelow tells by the
 * parent which of them a link has got. Where the two copying steps are called by themselves, the
 * nodes come first, since the character is bound to what stands below the given root.
 */
#include "ozafilesdk/scene/kozacharacterpose.h"

#include "ozafilesdk/scene/kozascene.h"
#include "tests/ozafilesdk/constraints/characterfixture.h"

namespace ozaplugins_200602 {
namespace {

class CharacterPoseTest : public CharacterTest {
protected:
    /// Below the root stand an arm and a leg, each with a hand, which is what the character holds.
    void Fill(KOzaCharacterPose& pose) {
        // The order counts: the arm becomes child 0 of the root and the leg child 1, the numbers
        // that the tests pass to StandsBelow.
        for (const auto& [limb, id] : {std::pair("Arm", kHips), std::pair("Leg", kLeftFoot)}) {
            KOzaNode* hand = CreateNode("Hand", CreateNode(limb, pose.GetRootNode()));
            pose.GetCharacter()->SetCharacterLink(id, {.mNode = hand});
        }
    }
    static KOzaNode* GetPart(const KOzaCharacterPose& pose, ECharacterNodeId id) {
        KOzaCharacterLink link;
        pose.GetCharacter()->GetCharacterLink(id, &link);
        return link.mNode;
    }
    /// Whether a part's node stands below the child of the pose's root with that number.
    static bool StandsBelow(const KOzaCharacterPose& pose, ECharacterNodeId id, int child) {
        // A part without a node yields false, so a missing link fails the expectation instead of
        // dereferencing null.
        return GetPart(pose, id) && GetPart(pose, id)->GetParent() == pose.GetRootNode()->GetChild(child);
    }
};

TEST_F(CharacterPoseTest, CopiesAreBoundToTheirOwnNodes) {
    KOzaCharacterPose pose(*mManager, "Pose::Stand"), copy(*mManager, "Pose::Copy");
    EXPECT_STREQ(copy.GetCharacter()->GetName(), "Constraint::PoseCharacter");
    Fill(pose);
    KOzaControlSet& controlSet = pose.GetCharacter()->GetControlSet();
    controlSet.SetEffector(EEffectorNodeId(0), {GetPart(pose, kLeftFoot), false});
    Find(*pose.GetCharacter(), "ScaleCompensation")->SetDouble(30);

    // Two nodes have the same name, and a copy may be made again.
    for (int round = 0; round < 2; ++round) {
        copy = pose;
        EXPECT_STREQ(copy.GetName(), "Pose::Stand");
        EXPECT_EQ(copy.GetRootNode()->GetChildCount(true), 4);
        EXPECT_TRUE(StandsBelow(copy, kHips, 0));
        EXPECT_TRUE(StandsBelow(copy, kLeftFoot, 1));
        EXPECT_EQ(copy.GetScene().GetCharacterCount(), 1);
        KOzaEffector effector;
        EXPECT_TRUE(copy.GetCharacter()->GetControlSet().GetEffector(EEffectorNodeId(0), &effector));
        // The effector was set to the source's hand, so the copy has to translate it just as it
        // does the links.
        EXPECT_EQ(effector.mNode, GetPart(copy, kLeftFoot));
        EXPECT_FALSE(effector.mShow);
        EXPECT_EQ(Find(*copy.GetCharacter(), "ScaleCompensation")->AsDouble(), 30);

        // Reset takes away the nodes and the links but leaves the character, so the second round
        // copies into an emptied pose that still has one.
        copy.Reset();
        EXPECT_EQ(copy.GetRootNode()->GetChildCount(), 0);
        EXPECT_EQ(copy.GetScene().GetCharacterCount(), 1);
        EXPECT_FALSE(copy.GetCharacter()->GetCharacterLink(kHips, nullptr));
    }
    // The two slots match the link and the effector set on this hand above; two rounds of copying
    // must add none to the source.
    EXPECT_EQ(GetSlots(GetPart(pose, kLeftFoot)), "0.3.0 2.0.0 ");

    // Without a character, only the nodes are copied.
    pose.DestroyCharacters();
    copy = pose;
    EXPECT_EQ(copy.GetRootNode()->GetChildCount(true), 4);
    copy.DestroyCharacters();
    copy = pose;
    EXPECT_EQ(copy.GetCharacter(), nullptr);
}

// Of two hands, the one below the arm is that of the arm.
TEST_F(CharacterPoseTest, CharactersTellNodesOfOneNameByTheirParents) {
    KOzaCharacterPose pose(*mManager, "Pose::Stand"), copy(*mManager, "Pose::Copy");
    Fill(pose);
    KOzaCharacterPose::CopyNode(pose.GetRootNode(), copy.GetRootNode());
    KOzaCharacterPose::CopyCharacter(pose.GetCharacter(), copy.GetCharacter(), copy.GetRootNode());
    EXPECT_TRUE(StandsBelow(copy, kHips, 0));
    EXPECT_TRUE(StandsBelow(copy, kLeftFoot, 1));
}

// The plug of the other scene must not leave its nodes in the copy.
TEST_F(CharacterPoseTest, CharactersAreBoundByNameAlone) {
    KOzaCharacterPose pose(*mManager, "Pose::Stand"), copy(*mManager, "Pose::Copy");
    Fill(pose);
    KOzaNode* hand = CreateNode("Hand", copy.GetRootNode());
    KOzaNode* other = CreateNode("Other", pose.GetRootNode());
    KOzaControlSetPlug plug(*mManager, "ControlSetPlug::Rig");
    KOzaCharacter& character = *pose.GetCharacter();
    character.SetCharacterLink(eCharacterReference, {.mNode = other});
    character.GetControlSet().SetControlSetLink(kHips, {GetPart(pose, kHips)});
    character.GetControlSet().SetEffector(EEffectorNodeId(1), {other});
    character.GetControlSet().SetEffectorAux(EEffectorNodeId(1), other, EEffectorSetId(2));
    character.GetControlSet().SetEffector(EEffectorNodeId(2), {GetPart(pose, kHips)});
    character.GetControlSet().ToPlug(plug);
    character.SetInput(eCharacterInputControlSet, &plug);

    KOzaCharacterPose::CopyCharacter(&character, copy.GetCharacter(), copy.GetRootNode());
    EXPECT_EQ(copy.GetCharacter()->GetInputObject(), &plug);
    // One node takes four slots: both character links, since both hands of the source bear its
    // name, then the control set link and effector 2.
    EXPECT_EQ(GetSlots(hand), "0.0.0 0.3.0 1.0.0 2.2.0 ");
    // The copy has no node of this name, so the three slots are those the source itself has set:
    // the reference link, effector 1 and its auxiliary.
    EXPECT_EQ(GetSlots(other), "0.67.0 2.1.0 3.1.1 ");
}

TEST_F(CharacterPoseTest, CopiesASubtreeIntoItself) {
    KOzaNode* node = CreateNode("Node");
    KOzaNode* child = CreateNode("Child", node);
    CreateNode("Grandchild", child);
    // The target lies inside what is copied. Child and Grandchild are copied once below Child,
    // which makes 2 + 2 = 4 nodes; a copy that walked on into its own new nodes would not end.
    KOzaCharacterPose::CopyNode(node, child);
    EXPECT_EQ(node->GetChildCount(true), 4);
    EXPECT_EQ(child->GetChild(1)->GetChildCount(), 1);
}

// Whoever hears of a copied node may end either pose.
TEST_F(CharacterPoseTest, MayEndWhileItIsCopied) {
    KOzaScene& scene = *mManager->CreateKOzaScene();
    for (const int ended : {0, 1}) {
        KOzaCharacterPose* poses[2];
        for (KOzaCharacterPose*& pose : poses) {
            pose = scene.GetCharacterPose(scene.CreateCharacterPose("Pose"));
            Fill(*pose);
        }
        // The hook on the target's root destroys pose 0, the source, or pose 1, the target, in the
        // middle of the assignment.
        Interruption end(*poses[1]->GetRootNode(), 0, [&] { scene.DestroyCharacterPose(ended); });
        *poses[1] = *poses[0];
        EXPECT_TRUE(end.HasHappened());
        EXPECT_EQ(scene.GetCharacterPoseCount(), 1);
        // Whichever pose is left has index 0. It has to go so that the poses of the next round are
        // 0 and 1 again.
        scene.DestroyCharacterPose(0);
    }
}

// Characters, plugs, poses and nodes refer to each other across their scenes.
TEST_F(CharacterPoseTest, ScenesGoInAnyOrder) {
    for (const int first : {0, 1, 2}) {
        KOzaScene* scenes[] = {mManager->CreateKOzaScene(), mManager->CreateKOzaScene()};
        // This node lives in the first scene and the plugs live in the second, so references cross
        // between the scenes in both directions.
        KOzaNode* node = CreateNode("Hips", scenes[0]->GetRootNode());
        for (KOzaScene* scene : scenes) {
            KOzaCharacter& character = *scene->GetCharacter(scene->CreateCharacter("Bob"));
            character.SetCharacterLink(kHips, {.mNode = node});
            KOzaControlSetPlug& plug = *scenes[1]->GetControlSetPlug(scenes[1]->CreateControlSetPlug("Rig"));
            character.GetControlSet().SetControlSetLink(kHips, {node, ""});
            character.GetControlSet().ToPlug(plug);
            character.SetInput(eCharacterInputControlSet, &plug);
            KOzaCharacterPose& pose = *scene->GetCharacterPose(scene->CreateCharacterPose("Pose"));
            KOzaCharacterPose::CopyNode(scenes[0]->GetRootNode(), pose.GetRootNode());
            KOzaCharacterPose::CopyCharacter(&character, pose.GetCharacter(), pose.GetRootNode());
            EXPECT_EQ(GetPart(pose, kHips), pose.GetRootNode()->GetChild(0));
        }
        // Rounds 0 and 1 destroy one scene while the other still refers to it; round 2 clears the
        // manager with both. Getting through the destruction is the test.
        if (first == 2)
            mManager->Clear();
        else
            mManager->DestroyKOzaScene(scenes[first], true);
    }
}

} // namespace
} // namespace ozaplugins_200602
