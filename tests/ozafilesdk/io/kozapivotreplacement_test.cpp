/*
 * Checks the exchange between pre- and post-rotations kept in a node and separate pivot nodes that
 * stand for them. Export puts a "__Pre_" node above the turned node and a "__Post_" node below it,
 * and the children move under the latter. Import folds such nodes back into the rotations. The
 * tests build small trees below mRoot, run one or both directions on the same pivot set, and
 * compare the tree as text, the values or the global position.
 */
#include "ozafilesdk/io/kozapivotreplacement.h"

#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

#include <string>

namespace ozaplugins_200602 {
namespace {

constexpr auto kSource = KOzaNode::eSourceSet;

class PivotReplacementTest : public SceneTest {
protected:
    // Rotation is switched on here because Export passes over nodes where it is off, whatever
    // their pre- and post-rotations are.
    KOzaNode* AddTurned(const char* name, KOzaNode* parent, const KOzaVector4& preRotation,
                        const KOzaVector4& postRotation) {
        KOzaNode* node = CreateNode(name, parent);
        node->SetRotationActive(true);
        node->SetPreRotation(kSource, preRotation);
        node->SetPostRotation(kSource, postRotation);
        return node;
    }

    bool Export() { return ReplacePivotExport(mRoot, kSource, *mManager); }
    void Import() { ReplacePivotImport(mRoot, kSource, *mManager); }

    /// "Root(Arm(Hand)Leg)".
    std::string GetTree() {
        // A node adds its name and "(" on the way down and ")" on the way up, so a childless Leg
        // reads "Leg()".
        std::string tree;
        for (KOzaNodeWalk walk(mRoot); walk.Step();) {
            if (!walk.IsWayUp())
                tree += std::string(walk.GetNode()->GetNameWithoutNameSpacePrefix()) + "(";
            else
                tree += ")";
        }
        return tree;
    }

    // Declared before mRoot, which is taken from it.
    KOzaEntity mEntity{*mManager};
    KOzaNode* mRoot = mEntity.GetRootNode();
};

// The getter fills a vector of the caller. Returning it by value lets a check stand on one line.
KOzaVector4 GetDefaultT(const KOzaNode& node) {
    KOzaVector4 T;
    return node.GetDefaultT(T);
}
KOzaVector4 GetDefaultR(const KOzaNode& node) {
    KOzaVector4 R;
    return node.GetDefaultR(R);
}

TEST_F(PivotReplacementTest, RotationsBecomeNodesAndComeBack) {
    KOzaNode* arm = AddTurned("Arm_ncl1_2", mRoot, {10, 0, 0, 1}, {0, 20, 0, 1});
    KOzaSkeleton* bone = mManager->CreateKOzaSkeleton();
    bone->SetSkeletonType(KOzaSkeleton::eLimbNode);
    bone->SetLimbNodeSize(3);
    arm->SetNodeAttribute(bone);
    // 5e-7 degrees is too little to count as a rotation, so Leg gets no pivot node.
    KOzaNode* leg = AddTurned("Leg", mRoot, {5e-7, 0, 0, 1}, KOzaVector4());
    KOzaNode* hand = AddTurned("Hand", arm, {30, 0, 0, 1}, KOzaVector4());
    AddTurned("Finger", hand, KOzaVector4(), {0, 0, 40, 1});
    CreateNode("Ring", arm);

    arm->SetDefaultT({1, 2, 3, 1});
    KOzaTakeNode* run = arm->CreateTakeNode("Run");
    // One curve has a key and the next only a constant value, since both kinds have to move to the
    // pivot node.
    run->GetTranslationX()->KeyInsertValue(KTime(0), 7);
    run->GetTranslationY()->SetValue(8);
    arm->SetCurrentTakeNode("Run");
    hand->SetDefaultT({4, 0, 0, 1});

    EXPECT_FALSE(Export());
    // The mark goes before the clash ending: Arm_ncl1_2 gives Arm__Pre__ncl1_2. New pivot nodes
    // are added as last children, so Leg now stands before the arm and Ring before the hand. Hand
    // has no post-rotation and Finger no pre-rotation, so each gets one pivot node only.
    EXPECT_EQ(GetTree(), "RootNode(Leg()Arm__Pre__ncl1_2(Arm_ncl1_2(Arm__Post__ncl1_2("
                         "Ring()Hand__Pre_(Hand(Finger(Finger__Post_())))))))");
    const KOzaNode* armPivot = arm->GetParent();
    EXPECT_EQ(armPivot->GetEntity(), &mEntity);
    // The pivot node is a limb node of the same size, so the skeleton has no gap where it was put
    // in.
    EXPECT_EQ(armPivot->GetSkeleton()->GetLimbNodeSize(), 3);
    EXPECT_EQ(GetDefaultR(*armPivot), KOzaVector4(10, 0, 0, 1));
    EXPECT_EQ(GetDefaultT(*armPivot), KOzaVector4(1, 2, 3, 1));
    // The pivot node has a take of the same name, with the translation of the arm and the
    // pre-rotation of 10 as its Euler rotation.
    KOzaTakeNode* pivotRun = armPivot->GetCurrentTakeNode();
    EXPECT_STREQ(pivotRun->GetName(), "Run");
    EXPECT_EQ(pivotRun->GetTranslationX()->Evaluate(KTime(0)), 7);
    EXPECT_EQ(pivotRun->GetTranslationY()->GetValue(), 8);
    EXPECT_EQ(pivotRun->GetEulerRotationX()->GetValue(), 10);
    // The translation has moved and was not copied. If both nodes kept it, the arm would be
    // shifted twice.
    EXPECT_EQ(GetDefaultT(*arm), KOzaVector4());
    EXPECT_EQ(run->GetTranslationX()->KeyGetCount(), 0);
    EXPECT_EQ(run->GetTranslationY()->GetValue(), 0);
    EXPECT_EQ(arm->GetPreRotation(kSource), KOzaVector4());

    for (KOzaNode* node : {arm, leg})
        node->SetPivotState(kSource, KOzaNode::ePivotReference);
    // So are pivot nodes of files, where the rotation is not inverted.
    KOzaNode* finger = hand->GetChild(0);
    // Export stored the inverse of the post-rotation of 40 in this node. With this state Import
    // takes the value as it is, so the finger ends with -40, while the arm's post-rotation comes
    // back as 20.
    finger->GetChild(0)->SetPivotState(kSource, KOzaNode::ePivotReference);
    // Files of other programs have no rotation space.
    arm->SetRotationActive(false);
    // Import has to switch the rotation on again and set the order to XYZ, both of which are
    // checked below.
    arm->SetRotationOrder(kSource, eEulerZYX);
    Import();
    EXPECT_EQ(GetTree(), "RootNode(Leg()Arm_ncl1_2(Ring()Hand(Finger())))");
    EXPECT_EQ(arm->GetPreRotation(kSource), KOzaVector4(10, 0, 0, 1));
    EXPECT_EQ(arm->GetPostRotation(kSource), KOzaVector4(0, 20, 0, 1));
    EXPECT_EQ(finger->GetPostRotation(kSource), KOzaVector4(0, 0, -40, 1));
    EXPECT_EQ(GetDefaultT(*arm), KOzaVector4(1, 2, 3, 1));
    EXPECT_EQ(run->GetTranslationX()->Evaluate(KTime(0)), 7);
    EXPECT_EQ(run->GetTranslationY()->GetValue(), 8);
    EXPECT_TRUE(arm->GetRotationActive());
    ERotationOrder order;
    arm->GetRotationOrder(kSource, order);
    EXPECT_EQ(order, eEulerXYZ);
    // The pivot node is out of the tree but still exists, so it can be asked for its parent.
    EXPECT_EQ(armPivot->GetParent(), nullptr);

    KOzaNode::EPivotState state;
    arm->GetPivotState(kSource, state);
    // Both nodes were set to the reference state before Import. The arm, which had pivot nodes,
    // keeps it, and Leg, which had none, becomes active.
    EXPECT_EQ(state, KOzaNode::ePivotReference);
    leg->GetPivotState(kSource, state);
    EXPECT_EQ(state, KOzaNode::ePivotActive);
}

TEST_F(PivotReplacementTest, NodesStayInPlace) {
    // As joints do, these take over no scaling.
    KOzaNode* shoulder = CreateNode("Shoulder", mRoot);
    // The scaling is uneven on purpose: if a pivot node passed it on, the nodes below would
    // visibly shift or shear.
    shoulder->SetDefaultS({1, 2, 3, 1});
    KOzaNode* arm = AddTurned("Arm", shoulder, {10, 20, 30, 1}, {40, 0, 50, 1});
    arm->SetDefaultT({1, 2, 3, 1});
    arm->SetDefaultR({5, 0, 50, 1});
    KOzaLimits limits = arm->GetLimits().mTranslationLimits;
    limits.SetLimitMin({0, 3, 0, 0});
    limits.SetLimitMinActive(false, true, false);
    KOzaNode* hand = CreateNode("Hand", arm);
    hand->SetDefaultT({4, 5, 6, 1});
    // The inherit type has to hold for the pivot nodes too, or the scaling of the shoulder would
    // reach the hand after Export.
    for (KOzaNode* node : {arm, hand})
        node->SetTransformationInheritType(eInheritRrs);
    // A copy taken before Export, so later evaluations cannot change what they are compared with.
    const KOzaXMatrix before = hand->GetGlobalFromDefaultTake();
    const auto expectSamePlace = [&] {
        // Without this, the global transform from before the change could be returned again and
        // the comparison would prove nothing.
        for (KOzaNode* node : {arm, hand})
            node->InvalidateEvaluation();
        const KOzaXMatrix& after = hand->GetGlobalFromDefaultTake();
        // Runs over a 4 by 4 matrix: i = 6 is row 1, column 2.
        for (int i = 0; i < 16; ++i)
            EXPECT_NEAR(after.Get(i / 4, i % 4), before.Get(i / 4, i % 4), 1e-5);
    };
    Export();
    expectSamePlace();
    arm->SetRotationActive(false);
    Import();
    expectSamePlace();
}

TEST_F(PivotReplacementTest, OnlyRotationsThatANodeCanReplaceGetOne) {
    // Each of these three nodes has one reason to be passed over: its rotation is off, it serves
    // limits only, or it turns about a point other than its origin.
    AddTurned("Unused", mRoot, {10, 0, 0, 1}, {0, 20, 0, 1})->SetRotationActive(false);
    AddTurned("Limits", mRoot, {10, 0, 0, 1}, {0, 20, 0, 1})->SetUseRotationSpaceForLimitOnly(kSource, true);
    AddTurned("Door", mRoot, {10, 0, 0, 1}, {0, 20, 0, 1})->SetRotationPivot(kSource, {1, 0, 0, 1});
    // The pivot node would stand below the scaling.
    KOzaNode* balloon = AddTurned("Balloon", mRoot, KOzaVector4(), {0, 20, 0, 1});
    // One scaling key in a take is enough to rule the node out, though its default scaling is
    // untouched.
    balloon->CreateTakeNode("Grow")->GetScaleX()->KeyInsertValue(KTime(0), 2);
    // What stands below a camera does not turn it.
    AddTurned("Eye", mRoot, KOzaVector4(), {0, 90, 0, 1})->SetNodeAttribute(mManager->CreateKOzaCamera());
    const std::string tree = GetTree();
    Export();
    EXPECT_EQ(GetTree(), tree);
}

TEST_F(PivotReplacementTest, NodesOfUsersStay) {
    // The names here end like those of pivot nodes, but the nodes do other work: Lens carries a
    // camera, Parts holds three children, and Late has siblings. Folding them away would lose what
    // the user made.
    KOzaNode* shown = CreateNode("Lens__Pre_", mRoot);
    shown->SetNodeAttribute(mManager->CreateKOzaCamera());
    CreateNode("Cap", shown);
    KOzaNode* group = CreateNode("Parts__Pre_", mRoot);
    CreateNode("First", group);
    CreateNode("Second", group);
    KOzaNode* second = CreateNode("Late__Post_", group);
    CreateNode("Third", second);
    const std::string tree = GetTree();
    Import();
    EXPECT_EQ(GetTree(), tree);
}

TEST_F(PivotReplacementTest, WhoeverListensMayDestroyTheNode) {
    for (const bool isImport : {false, true}) {
        bool hasHappened = true;
        // Each round destroys the arm one step later than the round before. The loop ends with the
        // first round that finishes before its step is reached, so each step at which the arm
        // reports something is tried once.
        for (int step = 0; hasHappened; ++step) {
            KOzaNode* arm = AddTurned("Arm", mRoot, {10, 0, 0, 1}, {0, 20, 0, 1});
            CreateNode("Hand", arm);
            // Import needs pivot nodes to fold back, so they are made before the interruption is
            // set up.
            if (isImport)
                Export();
            const Interruption interruption(*arm, step, [&] { mManager->DestroyKOzaNode(arm, true); });
            isImport ? Import() : void(Export());
            hasHappened = interruption.HasHappened();
            // Removes what the round left, pivot nodes included, so the next one starts with an
            // empty root.
            while (KOzaNode* child = mRoot->GetChild(0))
                mManager->DestroyKOzaNode(child, true);
        }
    }
}

TEST_F(PivotReplacementTest, WhoeverListensToCurvesMayRemoveTheirTake) {
    for (const bool isImport : {false, true}) {
        KOzaNode* arm = AddTurned("Arm", mRoot, {10, 0, 0, 1}, KOzaVector4());
        KFCurve* curve = arm->CreateTakeNode("Run")->GetTranslationX();
        if (isImport)
            Export();
        // Registered after the Export above, so that in the import round only Import sets it off.
        // The take is removed while one of its own curves is being changed.
        curve->CallbackRegister([](KFCurve*, ozaplugins_200602_KFCurve::KFCurveEvent*,
                                   void* node) { static_cast<KOzaNode*>(node)->RemoveTakeNode("Run"); },
                                arm);
        isImport ? Import() : void(Export());
        // Run is gone and only the default take is left.
        EXPECT_EQ(arm->GetTakeNodeCount(), 1);
    }
}

TEST_F(PivotReplacementTest, ManyLevelsAndTakesByName) {
    KOzaNode* parent = mRoot;
    // Each link hangs below the one before, which makes a chain of 300 nodes after Export.
    for (int i = 0; i < 100; ++i)
        parent = AddTurned("Link", parent, {10, 0, 0, 1}, {0, 10, 0, 1});
    Export();
    // The root and three nodes for each of the 100 links: pre, link and post. After Import it is
    // the root and 100 links.
    EXPECT_EQ(mEntity.GetNodeCount(), 301);

    // The takes of the pivot node and of its node stand in different orders.
    KOzaNode* pivotNode = parent->GetParent();
    // The first letter serves as the value, so 'R' and 'W' show which take a translation came
    // from.
    for (const char* name : {"Run", "Walk"})
        pivotNode->CreateTakeNode(name)->GetTranslationX()->SetValue(*name);
    for (const char* name : {"Walk", "Run"})
        parent->CreateTakeNode(name);
    Import();
    EXPECT_EQ(mEntity.GetNodeCount(), 101);
    // Take 1 of the link is Walk, though take 1 of the pivot node was Run. Matching takes by index
    // would give 'R' here.
    EXPECT_EQ(parent->GetTakeNode(1)->GetTranslationX()->GetValue(), 'W');
    EXPECT_EQ(parent->GetTakeNode(2)->GetTranslationX()->GetValue(), 'R');
}

} // namespace
} // namespace ozaplugins_200602
