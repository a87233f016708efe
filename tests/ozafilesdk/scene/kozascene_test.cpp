/*
 * Puts a scene through changes of takes, take infos, nodes and owners, and checks what is left
 * after each. The manager makes the objects and they are then joined to a scene, so a test can ask
 * the manager whether something is gone or has only left the scene. Fill gives a scene objects of
 * many kinds, for the tests that need to see how far a call reaches. Pointers taken early stay in
 * use across later calls, so the order of statements is part of what is tested.
 */
#include "ozafilesdk/scene/kozascene.h"

#include "ozafilesdk/attributes/kozacameraswitcher.h"
#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/constraints/kozaconstraintposition.h"
#include "ozafilesdk/constraints/kozacontrolset.h"
#include "ozafilesdk/geometry/kozadeformer.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/nodes/kozagenericnode.h"
#include "ozafilesdk/scene/kozacharacterpose.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"
#include "ozafilesdk/scene/kozapose.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

#include <algorithm>
#include <functional>
#include <numeric>
#include <string>
#include <vector>

namespace ozaplugins_200602 {
namespace {

using testing::ElementsAre;

class KOzaSceneTest : public SceneTest {
protected:
    // The names that the scene puts into the array are the caller's to delete, so they are copied
    // into strings before DeleteAndClear ends them.
    std::vector<std::string> GetTakeNames() {
        KArrayTemplate<KString*> names;
        mScene->FillTakeNameArray(names);
        std::vector<std::string> result;
        for (const KString* name : names)
            result.push_back(name->ToChars());
        DeleteAndClear(names);
        return result;
    }

    // The connection to the user's property handler is what makes the material part of a scene; no
    // call on the scene itself is needed.
    KOzaMaterial* CreateMaterial(const char* name, KOzaNode* user) {
        KOzaMaterial* material = mManager->CreateKOzaMaterial(name);
        user->GetPropertyHandler()->ConnectSrc(material->GetPropertyHandler());
        return material;
    }

    /// One of everything that a scene can hold.
    void Fill(KOzaScene& scene) {
        KOzaNode* arm = CreateNode("Arm", scene.GetRootNode());
        CreateNode("Hand", arm);
        CreateMaterial("Skin", arm);
        scene.AddGenericNode(mManager->CreateKOzaGenericNode("Data"));
        scene.AddDeformer(mManager->CreateKOzaDeformer("Bend", "Skin"));
        scene.AddConstraint(mManager->CreateKOzaConstraint("Follow", eConstraintPosition));
        KOzaPose* pose = mManager->CreateKOzaPose("Bind", true);
        pose->Add("Arm", arm, KOzaMatrix(), false);
        scene.AddPose(pose);
        scene.CreateCharacter("Hero");
        scene.CreateControlSetPlug("Controls");
        scene.CreateCharacterPose("Stance");
        scene.SetSceneInfo(mManager->CreateKOzaSceneInfo());
        scene.GetSceneInfo()->SetSceneThumbnail(mManager->CreateKOzaThumbnail());
        scene.CreateTake("Run");
        KOzaTakeInfo info;
        // SetTakeInfo finds the take by this name and refuses a name without a take, so CreateTake
        // has to come first.
        info.mName = "Run";
        // The take shares the thumbnail of the scene info, which gives one object two users when
        // the scene is cleared or destroyed.
        info.SetTakeThumbnail(scene.GetSceneInfo()->GetSceneThumbnail());
        scene.SetTakeInfo(info);
    }

    // Made by the inherited manager, which is there before this initializer runs.
    KOzaScene* mScene = mManager->CreateKOzaScene();
};

TEST_F(KOzaSceneTest, TakesReachEverythingThatCanBeAnimated) {
    Fill(*mScene);
    EXPECT_THAT(GetTakeNames(), ElementsAre("Default", "Run"));

    KOzaTakeNodeContainer* const animated[] = {
        mScene->GetCameraSwitcher(),      mScene->GetRootNode(),
        mManager->GetKOzaMaterial(0),     mScene->GetGenericNode(0),
        mScene->GetConstraintPosition(0), mScene->GetCharacter(0),
        mScene->GetDeformer(0),
    };
    EXPECT_TRUE(mScene->SetCurrentTake("Run"));
    for (const KOzaTakeNodeContainer* object : animated)
        EXPECT_STREQ(object->GetCurrentTakeNodeName(), "Run");

    // What is left over after a refusal is made all the same.
    mScene->GetRootNode()->RemoveTakeNode("Run");
    // The root has lost its "Run" while other objects still have theirs. The call reports that
    // with false, yet the root goes from one take node back to two.
    EXPECT_FALSE(mScene->CreateTake("Run"));
    EXPECT_STREQ(mScene->GetLastErrorString(),
                 "At least one node, texture or material already has a take called Run");
    EXPECT_EQ(mScene->GetRootNode()->GetTakeNodeCount(), 2);

    EXPECT_TRUE(mScene->RemoveTake("Run"));
    EXPECT_THAT(GetTakeNames(), ElementsAre("Default"));
    // Neither removing the take nor the refused selection touches the current name, so it still
    // says "Run" although no such take is listed.
    EXPECT_FALSE(mScene->SetCurrentTake("Run"));
    EXPECT_STREQ(mScene->GetCurrentTakeName(), "Run");
}

TEST_F(KOzaSceneTest, SelectingTheTakeAgainShowsItsEdits) {
    KOzaNode* arm = CreateNode("Arm", mScene->GetRootNode());
    mScene->CreateTake("Run");
    // Take node 0 is that of the default take; CreateTake has just added number 1.
    KFCurve* x = arm->GetTakeNode(1)->GetTranslationX();
    x->KeyInsertValue(KTime(0), 1);
    mScene->SetCurrentTake("Run");
    // This evaluation is needed: it works out the result 1 before the key changes, so that the 5
    // below shows that the old result was dropped.
    EXPECT_EQ(arm->GetGlobalFromCurrentTake(KTime(0)).GetT()[0], 1);

    x->KeyInsertValue(KTime(0), 5);
    // The argument comes from the scene's own getter, so the call may be setting the very name
    // that it reads.
    EXPECT_TRUE(mScene->SetCurrentTake(mScene->GetCurrentTakeName()));
    EXPECT_STREQ(mScene->GetCurrentTakeName(), "Run");
    EXPECT_EQ(arm->GetGlobalFromCurrentTake(KTime(0)).GetT()[0], 5);

    // The name belongs to what is removed, and with the take go the results.
    EXPECT_TRUE(mScene->RemoveTake(arm->GetCurrentTakeNodeName()));
    EXPECT_EQ(arm->GetGlobalFromCurrentTake(KTime(0)).GetT()[0], 0);
}

TEST_F(KOzaSceneTest, KeepsOneTakeInfoForEachTake) {
    KOzaTakeInfo info;
    info.mName = "Run";
    // There is no take called "Run" yet, so there is nothing that the info could belong to.
    EXPECT_FALSE(mScene->SetTakeInfo(info));
    mScene->CreateTake("Run");
    info.mDescription = "fast";
    EXPECT_TRUE(mScene->SetTakeInfo(info));
    info.mDescription = "faster";
    info.SetTakeThumbnail(mManager->CreateKOzaThumbnail());
    EXPECT_TRUE(mScene->SetTakeInfo(info));
    // The second call has replaced the first description. Names are told apart by case, so "run"
    // finds nothing.
    EXPECT_STREQ(mScene->GetTakeInfo("Run")->mDescription, "faster");
    EXPECT_EQ(mScene->GetTakeInfo("run"), nullptr);

    // A take may get another name, and its description with it.
    mScene->GetTakeInfo("Run")->mName = "Sprint";
    // The pointer leads to the scene's own info and the search goes by its present name, so the
    // renaming shows at once. The old name is put back for the steps below.
    EXPECT_EQ(mScene->GetTakeInfo("Run"), nullptr);
    ASSERT_NE(mScene->GetTakeInfo("Sprint"), nullptr);
    mScene->GetTakeInfo("Sprint")->mName = "Run";

    // The local info still holds the pointer that it handed over. The scene's info has to notice
    // the end of the thumbnail and answer null.
    mManager->DestroyKOzaThumbnail(info.GetTakeThumbnail());
    EXPECT_EQ(mScene->GetTakeInfo("Run")->GetTakeThumbnail(), nullptr);

    // What is made anew has nothing of the take that had its name.
    mScene->RemoveTake("Run");
    mScene->CreateTake("Run");
    EXPECT_EQ(mScene->GetTakeInfo("Run"), nullptr);
}

TEST_F(KOzaSceneTest, ClearLeavesANewScene) {
    // Counted after the scene has made its own nodes and before Fill adds any, so this is the
    // number that Clear has to come back to.
    const int nodeCount = mManager->GetKOzaNodeCount();
    KOzaNode* root = mScene->GetRootNode();
    Fill(*mScene);
    mScene->GetCameraSwitcher()->GetCameraSwitcher()->AddCameraName("Eye");
    mScene->GetGlobalCameraSettings().SetDefaultCamera("Arm");
    mScene->SetCurrentTake("Run");

    // The nodes that stay.
    KOzaNode* top = mScene->GetGlobalCameraSettings().GetCameraProducerTopNode();
    top->SetVisibility(true);
    top->GetCamera()->GetPropertyHandler()->LockInterestNavigation = true;
    root->SetNodeAttribute(mManager->CreateKOzaMesh());
    KOzaMaterial* material = mManager->CreateKOzaMaterial("Wall");
    // Root, switcher and producer node outlive Clear. Each gets a connection, a target, a
    // property, rotations and a key, so that whatever Clear forgets to reset shows up below.
    for (KOzaNode* node : {root, mScene->GetCameraSwitcher(), top}) {
        node->GetPropertyHandler()->ConnectSrc(material->GetPropertyHandler());
        node->SetTarget(mScene->GetGlobalCameraSettings().GetCameraProducerFrontNode());
        node->AddProperty(mManager->CreateKOzaUserProperty("Wind", "Real", ""));
        node->SetDefaultR({10, 20, 30, 0});
        node->SetRotationOffset(KOzaNode::eSourceSet, {1, 2, 3, 0});
        node->GetDefaultTakeNode()->GetTranslationX()->KeyInsertValue(KTime(0), 4);
    }

    // The first round has everything to undo, the second nothing; both must end in the same state.
    for (int i = 0; i < 2; ++i) {
        mScene->Clear();
        EXPECT_EQ(mScene->GetRootNode(), root);
        EXPECT_EQ(root->GetChildCount(), 0);
        EXPECT_EQ(root->GetTakeNodeCount(), 1);
        EXPECT_EQ(mManager->GetKOzaNodeCount(), nodeCount);
        EXPECT_FALSE(top->GetVisibility());
        EXPECT_FALSE(top->GetCamera()->GetPropertyHandler()->LockInterestNavigation);
        EXPECT_EQ(root->GetNodeAttribute(), nullptr);
        for (KOzaNode* node : {root, mScene->GetCameraSwitcher(), top}) {
            EXPECT_EQ(node->GetPropertyHandler()->GetSrcCount(), 0);
            EXPECT_EQ(node->GetTarget(), nullptr);
            KOzaVector4 R;
            EXPECT_EQ(node->GetDefaultR(R), KOzaVector4());
            EXPECT_EQ(node->GetRotationOffset(KOzaNode::eSourceSet), KOzaVector4());
            EXPECT_EQ(node->GetDefaultTakeNode()->GetTranslationX()->KeyGetCount(), 0);
            EXPECT_EQ(node->FindPropertyByName("Wind"), nullptr);
        }
        EXPECT_EQ(mScene->GetCameraSwitcher()->GetCameraSwitcher()->GetCameraNameCount(), 0u);
        EXPECT_STREQ(mScene->GetGlobalCameraSettings().GetDefaultCamera(), "Producer Perspective");
        EXPECT_STREQ(mScene->GetCurrentTakeName(), "");
        EXPECT_EQ(mScene->GetTakeInfo("Run"), nullptr);
        EXPECT_EQ(mScene->GetSceneInfo(), nullptr);
        // Counts are not negative, so a sum of 0 means that each of the four is 0.
        EXPECT_EQ(mScene->GetGenericNodeCount() + mScene->GetPoseCount() + mScene->GetControlSetPlugCount() +
                      mScene->GetCharacterPoseCount(),
                  0);
    }
    // Leaving the scene is not the same as being destroyed: the scene counts no pose any more, but
    // the manager still finds this one. The character even stays with the scene.
    EXPECT_NE(mManager->FindKOzaPose("Pose::Bind"), nullptr);
    EXPECT_EQ(mScene->GetCharacterCount(), 1);
}

TEST_F(KOzaSceneTest, SurvivesEveryOrderOfDestruction) {
    // Each step ends something that the others may still point at.
    const std::vector<std::function<void(KOzaScene*&)>> steps = {
        [&](KOzaScene*& scene) { scene = (mManager->DestroyKOzaScene(scene, true), nullptr); },
        [&](KOzaScene*&) { mManager->DestroyKOzaNode(mManager->FindKOzaNode("Arm"), true); },
        [&](KOzaScene*&) {
            // Asking for the first one until there is none works however many characters the
            // earlier steps have left.
            while (KOzaConstraint* constraint = mManager->GetKOzaConstraint(0, eConstraintCharacter))
                mManager->DestroyKOzaConstraint(constraint);
            // An earlier step may have taken some of these already. What the finds return is
            // passed on unchecked, so a search that finds nothing is part of the test.
            mManager->DestroyKOzaPose(mManager->FindKOzaPose("Pose::Bind"));
            mManager->DestroyKOzaGenericNode(mManager->FindKOzaGenericNode("Data"));
            mManager->DestroyKOzaMaterial(mManager->FindKOzaMaterial("Skin"));
            mManager->DestroyKOzaNode(mManager->FindKOzaNode("Producer Top"), true);
            mManager->DestroyKOzaNode(mManager->FindKOzaNode("Camera Switcher"), true);
        },
        [&](KOzaScene*& scene) {
            // Null once the first step has run, which clears the pointer through the reference.
            if (scene)
                scene->Clear();
        },
    };
    std::vector<int> order(steps.size());
    // next_permutation passes through all orders only when it starts from the sorted one: 0 1 2 3
    // up to 3 2 1 0, 24 rounds for four steps.
    std::iota(order.begin(), order.end(), 0);
    do {
        KOzaScene* scene = mManager->CreateKOzaScene();
        Fill(*scene);
        for (const int step : order)
            steps[step](scene);
        // Takes the nodes of mScene along in the first round, which is why each round works on a
        // scene of its own.
        mManager->Clear();
        EXPECT_EQ(mManager->GetKOzaNodeCount(), 0);
    } while (std::next_permutation(order.begin(), order.end()));
}

TEST_F(KOzaSceneTest, TheRootMayStandBelowItsOwnCamera) {
    KOzaScene* scene = mManager->CreateKOzaScene();
    // Two untouched scenes with equally many nodes, so half of this count must be left when one of
    // them goes. The root is then reached both as the scene's own and as a child of the switcher,
    // but may be destroyed only once.
    const int others = mManager->GetKOzaNodeCount();
    ASSERT_TRUE(scene->GetCameraSwitcher()->AddChild(scene->GetRootNode()));
    EXPECT_TRUE(mManager->DestroyKOzaScene(scene, true));
    EXPECT_EQ(mManager->GetKOzaNodeCount(), others / 2);
}

TEST_F(KOzaSceneTest, KeepsTheCameraSwitcherThatItHas) {
    KOzaNode* switcher = mScene->GetCameraSwitcher();
    // Neither null nor the same node handed in again may destroy the switcher.
    mScene->ReplaceCameraSwitcher(nullptr);
    mScene->ReplaceCameraSwitcher(switcher);
    EXPECT_EQ(mManager->FindKOzaNode("Camera Switcher"), switcher);

    KOzaNode* other = CreateNode("Other");
    mScene->ReplaceCameraSwitcher(other);
    EXPECT_EQ(mScene->GetCameraSwitcher(), other);
    EXPECT_EQ(mManager->FindKOzaNode("Camera Switcher"), nullptr);

    // A node below the old one goes with it.
    mScene->ReplaceCameraSwitcher(CreateNode("Below", other));
    EXPECT_EQ(mScene->GetCameraSwitcher(), nullptr);
}

TEST_F(KOzaSceneTest, EqualNamesDoNotHoldUpASubtree) {
    KOzaNode* arm = CreateNode("Arm", mScene->GetRootNode());
    KOzaNode* hands[] = {CreateNode("Hand", arm), CreateNode("Hand", arm)};
    KOzaScene* other = mManager->CreateKOzaScene();

    // Both hands must follow the arm into the entity of its scene, or into none when the scene is
    // null.
    const auto expectIn = [&](const KOzaScene* scene) {
        for (const KOzaNode* hand : hands)
            EXPECT_EQ(hand->GetEntity(), scene ? scene->GetEntity() : nullptr);
    };
    KOzaNode* elbow = CreateNode("Elbow", mScene->GetRootNode());
    EXPECT_TRUE(elbow->AddChild(arm));
    expectIn(mScene);
    EXPECT_TRUE(other->GetRootNode()->AddChild(arm));
    expectIn(other);
    // The arm and its two hands have left, three nodes that would still count if equal names had
    // kept one of them back.
    EXPECT_EQ(mScene->GetEntity()->GetNodeCount(), 2);
    other->GetRootNode()->RemoveChild(arm);
    expectIn(nullptr);
    // Taken from its parent, the arm belongs to no scene but still exists, so it is destroyed by
    // hand, with what is below it.
    EXPECT_TRUE(mManager->DestroyKOzaNode(arm, true));
    EXPECT_EQ(mManager->FindKOzaNode("Hand"), nullptr);
}

TEST_F(KOzaSceneTest, ListsAMaterialAsLongAsANodeUsesIt) {
    KOzaNode* nodes[] = {CreateNode("Arm", mScene->GetRootNode()), CreateNode("Leg", mScene->GetRootNode())};
    KOzaMaterial* material = CreateMaterial("Skin", nodes[0]);
    nodes[1]->GetPropertyHandler()->ConnectSrc(material->GetPropertyHandler());

    KArrayTemplate<KOzaMaterial*> materials;
    // Ends one of the two users; the other connection keeps the material listed.
    mManager->DestroyKOzaNode(nodes[0], true);
    mScene->FillMaterialArray(materials);
    EXPECT_EQ(materials.GetCount(), 1);
    nodes[1]->GetPropertyHandler()->DisconnectSrc(material->GetPropertyHandler());
    // The same array is filled again, so a count of 0 also shows that the call empties it first.
    mScene->FillMaterialArray(materials);
    EXPECT_EQ(materials.GetCount(), 0);
}

} // namespace
} // namespace ozaplugins_200602
