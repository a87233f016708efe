/*
 * Checks how nodes work out local and global transforms from takes, states, pivots and limits.
 * Random chains are compared with matrices that the fixture multiplies by itself. Results are kept
 * in the nodes between calls, so many tests change something after an evaluation and ask again:
 * some changes must show at once, while edited keys show only after the take is selected again.
 * The last tests cover rotation limits and the exchange of pivots and limits with properties.
 */
#include "ozafilesdk/nodes/kozanode.h"

#include "kfcurve/kfcurvenode.h"
#include "randomchain.h"

#include <cmath>
#include <random>
#include <vector>

namespace ozaplugins_200602 {
namespace {

using namespace ozaplugins_200602_KBaselib;

class KOzaNodeEvaluationTest : public ChainTest {};

TEST_F(KOzaNodeEvaluationTest, GlobalMatricesAreTheProductOfAllParts) {
    const KTime time(1000);
    // Sixty rounds give each of the six rotation orders ten chains and each way of inheriting
    // twenty.
    for (int round = 0; round < 60; ++round) {
        const ETransformInheritType type = ETransformInheritType(round % 3);
        const Chain chain = CreateChain(ERotationOrder(round % 6), type);
        const std::vector<Plain> expected = GetExpected(chain, type);
        for (int i = 0; i < chain.Count; ++i)
            ExpectNear(chain.Nodes[i]->GetGlobalFromDefaultTake(), expected[i]);

        // Another take, with other values at the time.
        Chain moved = chain;
        for (int i = 0; i < chain.Count; ++i) {
            KOzaNode* node = chain.Nodes[i];
            KOzaTakeNode* take = node->CreateTakeNode("Take");
            node->SetCurrentTakeNode("Take");
            // The references write into the expectation, and the keys below are made from the same
            // numbers. The original chain keeps its values for the default take, although both
            // share the nodes.
            auto& [T, R, S] = moved.Locals[i] = {GetRandomVector(8), GetRandomVector(90), GetRandomScaling()};
            const KOzaVector4* const values[] = {&T, &R, &S};
            for (int part = 0; part < 3; ++part) {
                for (int axis = 0; axis < 3; ++axis) {
                    constexpr const char* names[] = {"T", "R", "S"};
                    KFCurve* curve = take->FindTransformChannel(names[part])->Get(axis)->FCurveGet();
                    curve->KeyInsertValue(time, static_cast<float>((*values[part])[axis]));
                    // A second key with another value makes the curves depend on the time, so an
                    // evaluation at a wrong time gives a wrong matrix.
                    curve->KeyInsertValue(KTime(2000), 0);
                }
            }
        }
        const std::vector<Plain> expectedThen = GetExpected(moved, type);
        // From the last node up to the root, so that a node is asked before its parents were and
        // has to evaluate them itself. Both takes are asked in turn, as neither may spoil the
        // results of the other.
        for (int i = chain.Count - 1; i >= 0; --i) {
            ExpectNear(chain.Nodes[i]->GetGlobalFromCurrentTake(time), expectedThen[i]);
            ExpectNear(chain.Nodes[i]->GetGlobalFromDefaultTake(), expected[i]);
        }

        // What somebody asks of the parent for another time does not count.
        KOzaNode* last = chain.Nodes[chain.Count - 1];
        // The last node forgets its results, and its parent is then evaluated for 2000. The node
        // must not combine that with its own values for 1000.
        last->InvalidateEvaluation();
        last->GetParent()->GetLocalSFromCurrentTake(KTime(2000), true);
        ExpectNear(last->GetGlobalFromCurrentTake(time), expectedThen.back());
        if (HasFailure())
            FAIL() << "round " << round;
    }
}

TEST_F(KOzaNodeEvaluationTest, StatesLeadToEachOtherAndBackIntoTakes) {
    for (int round = 0; round < 60; ++round) {
        const ETransformInheritType type = ETransformInheritType(round % 3);
        const Chain chain = CreateChain(ERotationOrder(round % 6), type);
        const std::vector<Plain> expected = GetExpected(chain, type);
        const auto expectStates = [&] {
            for (int i = 0; i < chain.Count; ++i)
                ExpectNear(chain.Nodes[i]->GetGlobalState(), expected[i]);
        };
        KOzaNode* root = chain.Nodes[0];
        root->SetLocalStateFromDefaultTake(true, false);
        root->ComputeGlobalState(1, true);
        expectStates();

        // Local states are now derived from the global ones, and global ones from these again. An
        // error in either direction shows against the same expectation.
        root->ComputeLocalState(1, true);
        root->ComputeGlobalState(2, true);
        expectStates();

        root->SetDefaultTakeFromLocalState(true);
        for (int i = 0; i < chain.Count; ++i) {
            // Selecting a take drops the results kept so far, so the matrix comes from the values
            // just written. The tolerance is wider here because they have been through the curves.
            chain.Nodes[i]->SetCurrentTakeNode(0);
            ExpectNear(chain.Nodes[i]->GetGlobalFromDefaultTake(), expected[i], 1e-3);
        }
        if (HasFailure())
            FAIL() << "round " << round;
    }
}

TEST_F(KOzaNodeEvaluationTest, GlobalMatricesSetByHandGiveTheLocalStates) {
    KOzaNode* parent = CreateNode("Parent");
    KOzaNode* child = CreateNode("Child", parent);
    // The child mirrors its parent, whose axes are not at right angles.
    const double rows[4][4] = {{2, 1, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {5, 6, 7, 1}};
    KgeAMatrix sheared;
    KmMset(sheared, rows);
    parent->SetGlobalState(sheared);
    // A scaling of -1 on all three axes turns a right-handed system into a left-handed one, which
    // no rotation can do.
    const KOzaXMatrix mirrored({3, 0, 0, 0}, {10, 20, 30, 0}, {-1, -1, -1, 0});
    child->SetGlobalState(mirrored);
    // The state set by hand gets the number 1, the same with which the child then computes its
    // local state from it.
    parent->SetGlobalStateId(1, true);
    child->ComputeLocalState(1, false);
    child->ComputeGlobalState(2, false);
    KOzaVector4 T, R, S;
    child->GetLocalState(T, R, S);
    // The local translation, taken through the matrix of the parent, has to end where the child
    // was put, at 3, 0, 0.
    EXPECT_EQ(KOzaXMatrix(sheared).MultT(T), KOzaVector4(3, 0, 0, 0));
    EXPECT_LT(S[0], 0);

    // An axis without extent leaves numbers, in both directions.
    parent->SetDefaultS({0, 1, 1, 0});
    parent->SetLocalStateFromDefaultTake(true, false);
    for (const auto type : {eInheritRrSs, eInheritRSrs, eInheritRrs}) {
        child->SetTransformationInheritType(type);
        // The numbers 10, 12 and 14 differ for each type and from those used above, so each round
        // has its own.
        parent->ComputeGlobalState(10 + 2 * type, true);
        child->ComputeLocalState(10 + 2 * type, false);
        child->GetLocalState(T, R, S);
        for (int i = 0; i < 3; ++i)
            EXPECT_TRUE(std::isfinite(T[i]) && std::isfinite(R[i]) && std::isfinite(S[i])) << type;
    }

    // Below turned nodes, rounding is left of such an axis.
    KgeAMatrix flattened, inverse;
    // Plain division would give 1e17 here. Such an extent counts as none and gives 0, while the
    // other axes are inverted as usual.
    flattened.m[0][0] = 1e-17;
    KKVInvert(inverse, flattened);
    EXPECT_EQ(inverse.m[0][0], 0);
    EXPECT_EQ(inverse.m[1][1], 1);
}

TEST_F(KOzaNodeEvaluationTest, TransformsWithShearHaveAnInverse) {
    const KOzaXMatrix stretched({1, 2, 3, 0}, {}, {1, 2, 1, 0});
    // Uneven scaling followed by a rotation gives axes that are not at right angles, which
    // translation, rotation and scaling alone cannot describe. Inverse() does not undo such a
    // matrix, as the last line shows, but KKVInverse does.
    const KOzaXMatrix sheared = stretched * KOzaXMatrix({4, 0, 0, 0}, {30, 0, 45, 0}, {1, 1, 3, 0});
    EXPECT_EQ(KKVInverse(sheared) * sheared, KOzaXMatrix());
    EXPECT_FALSE(sheared.Inverse() * sheared == KOzaXMatrix());
}

TEST_F(KOzaNodeEvaluationTest, ResultsAreKeptUntilTheTakeIsSelectedAgain) {
    KOzaNode* node = CreateNode("Node");
    KOzaTakeNode* take = node->CreateTakeNode("Take");
    node->SetCurrentTakeNode("Take");
    KFCurve* curve = take->GetTranslationX();
    curve->KeyInsertValue(KTime(10), 1);
    EXPECT_EQ(node->GetGlobalFromCurrentTake(KTime(10)).GetT(), KOzaVector4(1, 0, 0, 0));
    curve->KeySetValue(0, 2);
    // The key is 2 by now, but the result for this time was kept and is still 1. Whoever edits
    // curves has to select the take again to see the change.
    EXPECT_EQ(node->GetLocalTFromCurrentTake(KTime(10), false), KOzaVector4(1, 0, 0, 0));
    node->SetCurrentTakeNode("Take");
    EXPECT_EQ(node->GetGlobalFromCurrentTake(KTime(10)).GetT(), KOzaVector4(2, 0, 0, 0));

    // A state goes back into the take as keys that leave the others alone.
    EXPECT_EQ(node->GetGlobalFromCurrentTake(KTime(20)).GetT()[0], 2);
    node->SetLocalState({5, 0, 0, 0}, {}, {1, 1, 1, 0});
    node->SetCurrentTakeFromLocalState(KTime(20), false);
    EXPECT_EQ(node->GetGlobalFromCurrentTake(KTime(20)).GetT()[0], 5);
    // One key was added at 20. The one at 10 keeps its value, and the default take gets no keys.
    EXPECT_EQ(curve->KeyGetCount(), 2);
    EXPECT_EQ(curve->Evaluate(KTime(10)), 2);
    EXPECT_EQ(curve->Evaluate(KTime(20)), 5);
    EXPECT_EQ(node->GetDefaultTakeNode()->GetTranslationX()->KeyGetCount(), 0);

    // The destination set counts when asked for, and leaves no trace.
    node->SetRotationOffset(KOzaNode::eDestinationSet, {0, 7, 0, 1});
    EXPECT_EQ(node->GetGlobalFromDefaultTake(KOzaNode::eDestinationSet).GetT(), KOzaVector4(0, 7, 0, 0));
    EXPECT_EQ(node->GetKVTransform().mPivotFlags, 0u);
    // Drops the result that was made with the destination set. Without asking for that set, its
    // offset of 7 does not count.
    node->SetCurrentTakeNode(0);
    EXPECT_EQ(node->GetGlobalFromDefaultTake().GetT(), KOzaVector4());
}

TEST_F(KOzaNodeEvaluationTest, NodesFollowWhatMovesAboveThem) {
    std::minstd_rand random(3);
    std::vector<KOzaNode*> nodes;
    for (int i = 0; i < 12; ++i) {
        // The first node has no parent, and each later one gets one of those before it.
        nodes.push_back(CreateNode("Node", i ? nodes[random() % i] : nullptr));
        nodes.back()->CreateTakeNode("Take");
    }
    // Nothing is turned or scaled here, so a global place is the sum of the translations up to the
    // top. They are whole numbers, so the sums can be compared exactly.
    const auto getSum = [](const KOzaNode* node) {
        KOzaVector4 sum, T;
        for (; node; node = node->GetParent())
            sum += node->GetDefaultT(T);
        return sum;
    };
    for (int step = 0; step < 3000; ++step) {
        KOzaNode* node = nodes[random() % nodes.size()];
        // Three of eight cases change something and the others ask. Many nodes therefore hold a
        // result when something above them moves, and it must not be used any more.
        switch (random() % 8) {
        case 0:
            node->SetDefaultT({double(random() % 100), double(random() % 100), 0, 0});
            break;
        case 1:
            // This may be refused, when the node would come below itself. That does no harm, as
            // the sum follows the parents that the nodes really have.
            nodes[random() % nodes.size()]->AddChild(node);
            break;
        case 2:
            if (node->GetParent())
                node->GetParent()->RemoveChild(node);
            break;
        case 3:
            ASSERT_EQ(node->GetGlobalFromCurrentTake(KTime(step)).GetT(), getSum(node)) << step;
            break;
        default:
            ASSERT_EQ(node->GetGlobalFromDefaultTake().GetT(), getSum(node)) << step;
        }
    }
}

TEST_F(KOzaNodeEvaluationTest, LimitsActInTheRotationSpace) {
    KOzaNode* node = CreateNode("Node");
    node->SetRotationActive(true);
    node->SetUseRotationSpaceForLimitOnly(KOzaNode::eSourceSet, true);
    node->SetPreRotation(KOzaNode::eSourceSet, {0, 0, 90, 1});
    KOzaLimits limits = node->GetLimits().mRotationLimits;
    limits.SetLimitMax({0, 0, 20, 0});
    limits.SetLimitMaxActive(false, false, true);

    // In that space the values begin at the pre-rotation.
    const auto getLimited = [node](const KOzaVector4& R) {
        node->SetDefaultR(R);
        node->SetCurrentTakeNode(0);
        return node->GetLocalRFromDefaultTake(true);
    };
    // With a pre-rotation of 90 and a maximum of 20, the limit lies at 110. So 100 stays, and 130
    // and 250 are cut to 110. 460 is 100 after a full turn, and it keeps that turn.
    const struct {
        double Value, Limited;
    } rows[] = {{100, 100}, {360 + 100, 360 + 100}, {130, 110}, {250, 110}};
    for (const auto& row : rows)
        EXPECT_EQ(getLimited({0, 0, row.Value, 0}), KOzaVector4(0, 0, row.Limited, 0));

    // A joint that only bends about Y, by more than a right angle. A bend of 150 is one of 30, turned over.
    limits.SetLimitMax({0, 150, 0, 0});
    // With Z at 90, only Y differs from the pre-rotation. 170 is cut to 150, which reads as 30
    // with the other two axes turned by 180. It stays 170 when the maximum is off, and 120 is
    // within the limits.
    const struct {
        bool HasMin, HasMax;
        double Value, Limited;
    } bends[] = {
        {true, true, 120, 120}, {true, true, 170, 30}, {true, false, 170, 170}, {false, false, 120, 120}};
    for (const auto& row : bends) {
        limits.SetLimitMinActive(true, row.HasMin, true);
        limits.SetLimitMaxActive(true, row.HasMax, true);
        EXPECT_NEAR(getLimited({0, row.Value, 90, 0})[1], row.Limited, 1e-6);
    }

    // What has been limited stays, also where X and Z are in line.
    limits.SetLimitMin({-10, 0, -10, 0});
    limits.SetLimitMax({10, 90, 10, 0});
    limits.SetLimitMinActive(true, true, true);
    limits.SetLimitMaxActive(true, true, true);
    // The maximum of 90 on Y is where X and Z turn about the same line and can be split in many
    // ways. Limiting twice must still give the same numbers, or a joint would creep with each
    // pass.
    const KOzaVector4 once = getLimited({15, 95, 75, 0});
    EXPECT_EQ(getLimited(once), once);
}

TEST_F(KOzaNodeEvaluationTest, PropertiesCarryPivotsAndLimits) {
    KOzaNode* source = CreateNode("Source");
    source->SetRotationOrder(KOzaNode::eSourceSet, eEulerZXY);
    source->SetPostRotation(KOzaNode::eSourceSet, {1, 2, 3, 1});
    source->SetGeometricScaling(KOzaNode::eSourceSet, {2, 2, 2, 1});
    source->SetUseQuaternionForInterpolation(KOzaNode::eSourceSet, true);
    source->SetTransformationInheritType(eInheritRrs);
    source->GetLimits().mScalingLimits.SetLimitMax({4, 5, 6, 0});
    source->GetLimits().mScalingLimits.SetLimitMaxActive(false, true, false);
    source->GetLimits().SetRotationLimitActive(true);
    // The setters above changed the transform and the limits. This writes them into the
    // properties, which are all that is handed on below.
    source->UpdatePropertiesFromPivotsAndLimits();

    KOzaNode* target = CreateNode("Target");
    // Not among the source's values: the update from properties has to clear it again.
    target->SetScalingPivot(KOzaNode::eDestinationSet, {1, 1, 1, 1});
    // Copying by index works because nodes have their properties in the same order. Those that
    // cannot be read as numbers are skipped.
    for (int i = 0; i < source->GetPropertyHandler()->GetPropertyCount(); ++i) {
        double values[4] = {};
        if (source->GetPropertyHandler()->GetProperty(i)->AsDoubleBuffer(values))
            target->GetPropertyHandler()->GetProperty(i)->SetDoubleBuffer(values);
    }
    target->UpdatePivotsAndLimitsFromProperties();
    EXPECT_EQ(target->GetKVTransform().mRotationOrder.mOrder, 2 * eEulerZXY);
    // Only the post-rotation is flagged. The pre-rotation was copied as well, but is zero.
    EXPECT_EQ(target->GetKVTransform().mRotationFlags, std::uint32_t(KKVTransform::kPostRotation));
    EXPECT_EQ(target->GetKVTransform().mInheritType, eInheritRrs);
    EXPECT_EQ(target->GetPostRotation(KOzaNode::eSourceSet), KOzaVector4(1, 2, 3, 1));
    EXPECT_EQ(target->GetGeometricScaling(KOzaNode::eSourceSet), KOzaVector4(2, 2, 2, 1));
    EXPECT_EQ(target->GetScalingPivot(KOzaNode::eDestinationSet), KOzaVector4());
    // The update also reaches the rotation channel of the take, which needs the order and the kind
    // of interpolation for itself.
    EXPECT_TRUE(target->GetDefaultTakeNode()->GetKFCurveNode()->FindRecursive("R")->GetUseQuaternion());
    EXPECT_EQ(target->GetDefaultTakeNode()->GetKFCurveNode()->FindRecursive("R")->GetRotationOrder(),
              2 * eEulerZXY);
    // Each begins as the opposite of what is expected, so all three have to be written.
    bool x = true, y = false, z = true;
    target->GetLimits().mScalingLimits.GetLimitMaxActive(x, y, z);
    EXPECT_TRUE(!x && y && !z);
    EXPECT_EQ(target->GetLimits().mScalingLimits.GetLimitMax(), KOzaVector4(4, 5, 6, 0));
    EXPECT_TRUE(target->GetLimits().GetRotationLimitActive());

    // Damaged files have other numbers, too.
    for (const char* name : {"RotationOrder", "InheritType"})
        target->GetPropertyHandler()->FindPropertyByName(name)->SetDouble(2147483647);
    // Numbers outside the enumerations fall back to eEulerXYZ and eInheritRrSs instead of being
    // taken over.
    target->UpdatePivotsAndLimitsFromProperties();
    EXPECT_EQ(target->GetKVTransform().mRotationOrder.mOrder, eEulerXYZ);
    EXPECT_EQ(target->GetKVTransform().mInheritType, eInheritRrSs);
}

} // namespace
} // namespace ozaplugins_200602
