/*
 * Checks poses, which are lists of names with a matrix and, where there is one, a node. The rule
 * behind the first tests is that the bind poses listed by a scene agree on one matrix for a node,
 * up to a small difference, while other poses are free. Add enforces it by giving the index of the
 * entry, or -1 when a matrix contradicts one that is already there. The other tests are about
 * finding names, and about what follows when entries, nodes or poses go.
 */
#include "ozafilesdk/scene/kozapose.h"

#include "ozafilesdk/scene/kozascene.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

namespace ozaplugins_200602 {
namespace {

using testing::ElementsAre;

KOzaMatrix MakeMatrix(double x) {
    KOzaMatrix matrix;
    // Matrices made here differ in this one cell, so whether two of them agree depends on x alone.
    matrix.Set(3, 0, x);
    return matrix;
}

class KOzaPoseTest : public SceneTest {
protected:
    KOzaPose* CreatePose(const char* name, bool isBindPose) {
        KOzaPose* pose = mManager->CreateKOzaPose(name, isBindPose);
        mScene->AddPose(pose);
        return pose;
    }

    std::vector<int> GetBindPoseIndices(const char* name) {
        KArrayTemplate<KOzaPose*> poses;
        KArrayTemplate<int> indices;
        const bool isFound = KOzaPose::GetBindPoseContaining(*mManager, name, poses, indices);
        // The result has to agree with the list: found means that at least one pose was added.
        EXPECT_EQ(isFound, poses.GetCount() > 0);
        return {indices.begin(), indices.end()};
    }

    // The order of the members counts, since CreatePose needs the scene. It also makes mBind pose
    // 0 and mRest pose 1, so that poses added by a test begin at 2.
    KOzaScene* mScene = mManager->CreateKOzaScene();
    KOzaPose* mBind = CreatePose("Bind", true);
    KOzaPose* mRest = CreatePose("Rest", false);
    KOzaNode* mArm = CreateNode("Arm", mScene->GetRootNode());
};

TEST_F(KOzaPoseTest, ANodeHasOneBindMatrix) {
    EXPECT_EQ(mBind->Add("Leg", nullptr, MakeMatrix(0), false), 0);
    EXPECT_EQ(mBind->Add("Arm", mArm, MakeMatrix(1), false), 1);
    // The same node with the same matrix makes no second entry but gives the index of the first.
    EXPECT_EQ(mBind->Add("Arm", mArm, MakeMatrix(1), false), 1);
    EXPECT_EQ(mBind->Add("Arm", mArm, MakeMatrix(2), false), -1);
    EXPECT_EQ(mBind->GetCount(), 2);

    KOzaPose* other = CreatePose("Other", true);
    EXPECT_EQ(other->Add("Arm", mArm, MakeMatrix(2), false), -1);
    // The prefix does not hide the contradiction: Leg already has matrix 0 in the other bind pose.
    EXPECT_EQ(other->Add("Model::Leg", nullptr, MakeMatrix(2), false), -1);
    EXPECT_EQ(other->Add("Arm", mArm, MakeMatrix(1), true), 0);
    EXPECT_EQ(mRest->Add("Arm", mArm, MakeMatrix(2), false), 0);

    // It goes by the name that the entry has now.
    mBind->ReplaceNodeName(0, "Foot");
    EXPECT_EQ(other->Add("Foot", nullptr, MakeMatrix(2), false), -1);
    // The old name is free now that its entry is called Foot, so a different matrix is accepted
    // for it.
    EXPECT_EQ(other->Add("Leg", nullptr, MakeMatrix(2), false), 1);

    // Poses that no scene lists do not count.
    mScene->RemovePose(mBind);
    mScene->RemovePose(other);
    EXPECT_EQ(CreatePose("Last", true)->Add("Arm", mArm, MakeMatrix(2), false), 0);
}

TEST_F(KOzaPoseTest, ANameMeansTheFirstEntryThatBearsIt) {
    mBind->Add("Arm", mArm, MakeMatrix(1), false);
    // A second node may have the same name and another matrix, because entries with nodes are told
    // apart by the node.
    mBind->Add("Arm", CreateNode("Arm"), MakeMatrix(2), false);
    KOzaPose* other = CreatePose("Other", true);
    for (KOzaPose* pose : {mBind, other}) {
        // Without a node only the name is left, and it stands for the first entry, whose matrix is
        // 1. The 2 is refused although the second entry has it.
        EXPECT_EQ(pose->Add("Arm", nullptr, MakeMatrix(2), false), -1);
        EXPECT_EQ(pose->Add("Arm", nullptr, MakeMatrix(1), false), 0);
    }
    other->Remove(0);
    mBind->Remove(0);
    // With the first entries gone, the name means the entry with matrix 2, and the answers are
    // reversed.
    EXPECT_EQ(other->Add("Arm", nullptr, MakeMatrix(1), false), -1);
    EXPECT_EQ(other->Add("Arm", nullptr, MakeMatrix(2), false), 0);
}

/// Each agrees with all others, however many there are.
TEST_F(KOzaPoseTest, BindMatricesMayDifferInTheirLastDigits) {
    // A new bind pose is made for each call, so an accepted matrix has index 0 and is compared
    // with later ones.
    const auto add = [&](double x) {
        return CreatePose("More", true)->Add("Arm", mArm, MakeMatrix(x), false);
    };
    for (int i = 0; i < 40; ++i)
        EXPECT_EQ(add(i * 2e-8), 0);
    // The values now reach from 0 to 39 * 2e-8 = 7.8e-7. This one is near 0 but 1.28e-6 away from
    // the largest; the next is 1.1e-6 away from 0, and the last is within 1e-6 of both ends.
    EXPECT_EQ(add(-0.5e-6), -1);
    EXPECT_EQ(add(1.1e-6), -1);
    EXPECT_EQ(add(0.9e-6), 0);

    // Without the first twenty values the smallest is 20 * 2e-8 = 4e-7. Now 1.1e-6 is only 7e-7
    // away from it and fits, and 0 no longer does.
    for (int i = 0; i < 20; ++i)
        mScene->GetPose(2 + i)->Remove(0);
    EXPECT_EQ(add(1.1e-6), 0);
    EXPECT_EQ(add(0), -1);
}

TEST_F(KOzaPoseTest, FindsNamesWithAndWithoutPrefix) {
    mRest->Add("Model::Leg", nullptr, MakeMatrix(1), true);
    mBind->Add("Head", nullptr, MakeMatrix(1), false);
    mBind->Add("Leg", nullptr, MakeMatrix(1), false);
    EXPECT_EQ(mRest->Find("Leg"), 0);
    EXPECT_EQ(mBind->Find("Model::Leg"), 1);
    EXPECT_EQ(mBind->Find("leg"), -1);
    // The other pose has this name too, but it is not a bind pose and is left out.
    EXPECT_THAT(GetBindPoseIndices("Leg"), ElementsAre(1));

    mBind->ReplaceNodeName(1, "");
    mBind->ReplaceNodeName(1, "Foot");
    mBind->Remove(0);
    EXPECT_EQ(mBind->Find("Leg"), -1);
    // Removing entry 0 moves Foot from 1 to 0, and index 1 is then out of range.
    EXPECT_EQ(mBind->Find("Foot"), 0);
    EXPECT_THAT(GetBindPoseIndices("Leg"), ElementsAre());
    EXPECT_EQ(mBind->GetMatrix(1), KOzaMatrix());
    EXPECT_STREQ(mBind->GetNodeName(-1), "");
}

TEST_F(KOzaPoseTest, ForgetsANodeThatGoes) {
    mBind->Add("Arm", mArm, MakeMatrix(1), false);
    mRest->Add("Head", nullptr, MakeMatrix(1), false);
    mRest->Add("Arm", mArm, MakeMatrix(2), false);
    mManager->DestroyKOzaNode(mArm, true);
    // Entries that refer to the destroyed node go from both poses; Head has no node and stays.
    EXPECT_EQ(mBind->GetCount(), 0);
    EXPECT_EQ(mRest->GetCount(), 1);

    // Its name is free for another one.
    EXPECT_EQ(mBind->Add("Arm", CreateNode("Arm"), MakeMatrix(3), false), 0);
    EXPECT_EQ(mBind->Find("Arm"), 0);

    mManager->DestroyKOzaPose(mBind);
    EXPECT_EQ(mScene->GetPoseCount(), 1);
    // The destroyed pose also leaves the scene's list, so the remaining one moves up to 0.
    EXPECT_EQ(mScene->GetPose(0), mRest);
}

TEST_F(KOzaPoseTest, AnimatesPropertiesOnlyOnceItHasATake) {
    EXPECT_EQ(mBind->GetDefaultTakeNode(), nullptr);
    KOzaUserProperty* property = mManager->CreateKOzaUserProperty("Strength", "Real", "");
    property->ModifyFlag(KOzaUserProperty::eAnimatable, true);
    mBind->AddProperty(property);
    // The value is set before there is a take, and the curve made with the take has to begin with
    // it. As a float, 2.5 is exact and can be compared directly.
    property->SetDefaultValue(2.5);
    KOzaTakeNode* takeNode = mBind->CreateTakeNode("Default");
    EXPECT_EQ(takeNode->GetPropertyAnimation(property, 0)->GetValue(), 2.5f);
}

} // namespace
} // namespace ozaplugins_200602
