/*
 * Checks that moving a node's pivots into its animation curves leaves the visible motion as it
 * was. The larger tests build a chain of nodes with a moving take, follow one mesh point of the
 * last node through the world, convert, and compare the same samples again. The smaller tests use
 * a single node with values simple enough to work out by hand, and look at the curves themselves:
 * their keys, their identity, their events and the time they cover.
 */
#include "ozafilesdk/nodes/kozanode.h"

#include "ozafilesdk/geometry/kozamesh.h"
#include "tests/ozafilesdk/nodes/randomchain.h"

#include <cmath>
#include <limits>

namespace ozaplugins_200602 {
namespace {

using namespace ozaplugins_200602_KBaselib;

class KOzaNodePivotConversionTest : public ChainTest {
protected:
    static constexpr int kFrames = 4;

    /// A time at which conversions make keys.
    static KTime GetFrame(int frame) {
        KTime time;
        time.SetSecondDouble(frame / 30.0);
        return time;
    }

    /// Gives the nodes a second take that moves, and the last one a mesh with a pivot of its own.
    Chain CreateMovingChain(ERotationOrder order, ETransformInheritType type) {
        const Chain chain = CreateChain(order, type);
        // What stands below a mirrored node inherits its scaling and its rotation apart.
        chain.Nodes[1]->SetDefaultS({1, order % 2 ? -1.0 : 1.0, 2, 0});
        for (KOzaNode* node : chain.Nodes) {
            KOzaTakeNode* take = node->CreateTakeNode("Take");
            // One curve each of translation, rotation and scaling moves, on three different axes.
            // The keys begin at the curve's own value and end 1 higher, so the pose differs from
            // frame to frame.
            for (KFCurve* curve : {take->GetTranslationX(), take->GetEulerRotationY(), take->GetScaleZ()}) {
                curve->KeyInsertValue(GetFrame(0), curve->GetValue());
                curve->KeyInsertValue(GetFrame(kFrames), curve->GetValue() + 1);
            }
        }
        KOzaNode* last = chain.Nodes[chain.Count - 1];
        last->SetGeometricTranslation(KOzaNode::eSourceSet, {1, 2, 3, 1});
        last->SetGeometricRotation(KOzaNode::eSourceSet, {40, 50, 60, 1});
        last->SetGeometricScaling(KOzaNode::eSourceSet, {2, 3, 4, 1});
        KOzaMesh* mesh = mManager->CreateKOzaMesh();
        mesh->InitControlPoints(1);
        mesh->GetControlPoints()[0] = {5, 6, 7, 1};
        // The mesh's pivot and the geometric transform above are both set and both scale unevenly,
        // so losing either, or applying them in the wrong order, moves the point.
        mesh->SetPivot(KOzaXMatrix({1, 1, 1, 0}, {10, 20, 30, 0}, {1, 2, 1, 0}));
        last->SetNodeAttribute(mesh);
        return chain;
    }

    /// Where the mesh's point stands: in the default take, then in the other one from frame to frame.
    static std::vector<KOzaVector4> GetWorldPoints(const Chain& chain, KOzaNode::EPivotSet set) {
        KOzaNode* last = chain.Nodes[chain.Count - 1];
        KOzaXMatrix pivot;
        last->GetMesh()->GetPivot(pivot);
        const KOzaXMatrix geometric(last->GetGeometricTranslation(set), last->GetGeometricRotation(set),
                                    last->GetGeometricScaling(set));
        // The point passes through the mesh's pivot first and through the node's geometric
        // transform second; the global transform follows below.
        const KOzaVector4 point = geometric.MultT(pivot.MultT(last->GetMesh()->GetControlPoints()[0]));

        // The whole chain has to be on the take, since the global place of the last node depends
        // on its parents as well.
        for (KOzaNode* node : chain.Nodes)
            node->SetCurrentTakeNode("Take");
        // Entry 0 belongs to the default take and entries 1 to 5 to frames 0 to 4. A failure that
        // prints index 3 is therefore about frame 2.
        std::vector<KOzaVector4> points = {last->GetGlobalFromDefaultTake(set).MultT(point)};
        for (int frame = 0; frame <= kFrames; ++frame)
            points.push_back(last->GetGlobalFromCurrentTake(GetFrame(frame), set).MultT(point));
        return points;
    }

    static void ExpectNear(const std::vector<KOzaVector4>& points, const std::vector<KOzaVector4>& expected) {
        // The tolerance grows with the distance from the origin: 0.001 for a point at the origin,
        // 0.01 for one at distance 9. There must be at least as many points as expected ones.
        for (std::size_t i = 0; i < expected.size(); ++i)
            EXPECT_LT(points[i].Distance(expected[i]), 1e-3 * (1 + expected[i].Length())) << i;
    }
};

TEST_F(KOzaNodePivotConversionTest, PointsStayWhereTheyAreAndASecondResetChangesNothing) {
    for (int round = 0; round < 12; ++round) {
        // Twelve rounds go through the six rotation orders twice. As 3 and 2 divide 6, an order
        // meets the same inherit type and the same pivot state both times.
        const Chain chain = CreateMovingChain(ERotationOrder(round % 6), ETransformInheritType(round % 3));
        KOzaNode* root = chain.Nodes[0];
        KOzaNode* last = chain.Nodes[chain.Count - 1];
        // New nodes begin in this state, and evaluation does not ask for it.
        last->SetPivotState(KOzaNode::eSourceSet, KOzaNode::EPivotState(round % 2));
        const std::vector<KOzaVector4> points = GetWorldPoints(chain, KOzaNode::eSourceSet);
        root->ResetPivotSetAndConvertAnimation();
        ExpectNear(GetWorldPoints(chain, KOzaNode::eSourceSet), points);

        // The properties follow the curves, and still do.
        KOzaVector4 R;
        KFCurve* curve = last->GetDefaultTakeNode()->GetEulerRotationX();
        EXPECT_FLOAT_EQ(last->GetDefaultR(R)[0], curve->GetValue());
        // Changing the curve after the conversion shows that the property is still connected to it
        // and does not merely hold an equal number.
        curve->SetValue(curve->GetValue() + 1);
        EXPECT_FLOAT_EQ(last->GetDefaultR(R)[0], curve->GetValue());

        // The samples have to be taken anew, because the curve was changed just now and the
        // earlier points no longer hold.
        const std::vector<KOzaVector4> converted = GetWorldPoints(chain, KOzaNode::eSourceSet);
        const KOzaVector4 point = last->GetMesh()->GetControlPoints()[0];
        root->ResetPivotSetAndConvertAnimation();
        const std::vector<KOzaVector4> again = GetWorldPoints(chain, KOzaNode::eSourceSet);
        // No tolerance here: after the first reset nothing is left to convert, so even rounding
        // must not move a point.
        for (std::size_t i = 0; i < converted.size(); ++i)
            EXPECT_EQ(again[i].Distance(converted[i]), 0);
        // The mesh's own point must not take up a pivot a second time either.
        EXPECT_EQ(last->GetMesh()->GetControlPoints()[0].Distance(point), 0);
        if (HasFailure())
            FAIL() << "round " << round;
    }
}

TEST_F(KOzaNodePivotConversionTest, TheOtherSetShowsTheSameMotion) {
    for (int round = 0; round < 12; ++round) {
        const Chain chain = CreateMovingChain(ERotationOrder(round % 6), eInheritRSrs);
        constexpr auto set = KOzaNode::eDestinationSet;
        for (KOzaNode* node : chain.Nodes) {
            node->SetPivotState(set, KOzaNode::ePivotActive);
            // The source has order round % 6 and the destination round / 2. They are equal in
            // rounds 0 and 11 only; in round 7 they are 1 and 3.
            node->SetRotationOrder(set, ERotationOrder(round / 2));
            // The destination gets pivots of its own, unrelated to those of the source, so the
            // curves have to make up for the difference.
            node->SetPreRotation(set, GetRandomVector(90));
            node->SetPostRotation(set, GetRandomVector(90));
            node->SetRotationOffset(set, GetRandomVector(4));
            node->SetRotationPivot(set, GetRandomVector(4));
            node->SetScalingOffset(set, GetRandomVector(4));
            node->SetGeometricTranslation(set, GetRandomVector(4));
        }
        const std::vector<KOzaVector4> points = GetWorldPoints(chain, KOzaNode::eSourceSet);
        // The last argument alternates from round to round and must not change where the points
        // stand.
        chain.Nodes[0]->ConvertPivotAnimationRecursive(set, 30, round % 2 == 0);
        ExpectNear(GetWorldPoints(chain, set), points);
        if (HasFailure())
            FAIL() << "round " << round;
    }
}

TEST_F(KOzaNodePivotConversionTest, OffsetsAloneMoveTheCurves) {
    KOzaNode* node = CreateNode("Node");
    KFCurve* curve = node->CreateTakeNode("Take")->GetTranslationY();
    curve->KeyInsertValue(KTime(7), 5);
    node->SetRotationOffset(KOzaNode::eSourceSet, {1, 2, 3, 1});
    node->SetPreRotation(KOzaNode::eSourceSet, {90, 0, 0, 1});

    // A set in reference state has no pivots.
    node->ConvertPivotAnimationRecursive(KOzaNode::eDestinationSet, 30, true);
    EXPECT_EQ(curve->KeyGetValue(0), 5);

    // While rotation is not active, nothing else counts.
    node->SetPivotState(KOzaNode::eSourceSet, KOzaNode::ePivotActive);
    node->ConvertPivotAnimationRecursive(KOzaNode::eDestinationSet, 30, true);
    EXPECT_EQ(curve->KeyGetCount(), 1);
    // The offset of 2 along Y is added to the key, 5 + 2 = 7, and to the curve's value, 0 + 2 = 2.
    // The single key stays where it is, with no others made from frame to frame.
    EXPECT_EQ(curve->KeyGetValue(0), 7);
    EXPECT_EQ(curve->GetValue(), 2);
    KOzaVector4 T, R;
    EXPECT_EQ(node->GetDefaultT(T), KOzaVector4(1, 2, 3, 0));
    // The pre-rotation of 90 is left out because rotation is not active.
    EXPECT_EQ(node->GetDefaultR(R), KOzaVector4());

    // The conversion of old files has no such switch.
    node->ConvertPivotAnimation(KOzaNode::eDestinationSet, 30, true);
    // The source keeps its offset after a conversion, so converting again adds it again: (1, 2, 3)
    // becomes (2, 4, 6). This time the pre-rotation arrives in the rotation too.
    EXPECT_EQ(node->GetDefaultT(T), KOzaVector4(2, 4, 6, 0));
    EXPECT_EQ(node->GetDefaultR(R), KOzaVector4(90, 0, 0, 0));
}

TEST_F(KOzaNodePivotConversionTest, TakesMayLackCurves) {
    KOzaNode* node = CreateNode("Node");
    node->SetRotationPivot(KOzaNode::eSourceSet, {0, 5, 0, 1});
    KFCurveNode* scaling = node->CreateTakeNode("Take")->FindTransformChannel("S");
    // The take is left without its third scaling curve. The reset must get by without it and still
    // clear the pivot.
    scaling->Delete(scaling->Get(2));
    node->ResetPivotSetAndConvertAnimation();
    EXPECT_EQ(std::as_const(*node).GetRotationPivot(KOzaNode::eSourceSet), KOzaVector4());
}

/// Whoever heard of a single curve could destroy the others, or the node.
TEST_F(KOzaNodePivotConversionTest, CurvesStayAndTellNobody) {
    KOzaNode* node = CreateNode("Node");
    node->SetRotationPivot(KOzaNode::eSourceSet, {0, 5, 0, 1});
    KOzaTakeNode* take = node->CreateTakeNode("Take");
    take->GetEulerRotationX()->KeyInsertValue(GetFrame(0), 90);
    KFCurve* curve = take->GetTranslationZ();
    int eventCount = 0;
    const auto count = [](KFCurve*, ozaplugins_200602_KFCurve::KFCurveEvent*, void* data) {
        ++*static_cast<int*>(data);
    };
    // The listener sits on a curve whose value does change, so the count of 0 means that the
    // conversion itself is silent.
    curve->CallbackRegister(count, &eventCount);
    node->ResetPivotSetAndConvertAnimation();
    EXPECT_EQ(eventCount, 0);
    // This one must end the test on failure, since the curve is used right after it.
    ASSERT_EQ(take->GetTranslationZ(), curve);
    // Turned by 90 degrees about X, the pivot (0, 5, 0) goes to (0, 0, 5). The translation has to
    // make up for it with (0, 5, 0) - (0, 0, 5) = (0, 5, -5), hence -5 along Z.
    EXPECT_FLOAT_EQ(curve->Evaluate(GetFrame(0)), -5);
    // The callback writes to a local variable, so it has to be gone before the test returns.
    curve->CallbackUnregister(count, &eventCount);
}

TEST_F(KOzaNodePivotConversionTest, RatesThatMeanNothingCountAs30) {
    constexpr double infinity = std::numeric_limits<double>::infinity();
    // Besides zero, negative and non-finite rates there are two finite ones, so small and so large
    // that no usable distance between keys follows from them.
    for (const double rate : {0.0, -30.0, infinity, -infinity, std::nan(""), 1e-300, 1e300}) {
        SCOPED_TRACE(rate);
        const Chain chain = CreateMovingChain(eEulerZXY, eInheritRSrs);
        const std::vector<KOzaVector4> expected = GetWorldPoints(chain, KOzaNode::eSourceSet);
        chain.Nodes[0]->BakePivots(rate, false, false);
        // The samples lie on frames of a thirtieth of a second, where a rate of 30 puts its keys.
        ExpectNear(GetWorldPoints(chain, KOzaNode::eSourceSet), expected);
    }
}

TEST_F(KOzaNodePivotConversionTest, APoseThatIsHeldStillTakesItsTime) {
    for (const auto& [isBesideALoop, reducesKeys] : {std::pair(false, true), {true, true}, {true, false}}) {
        KOzaNode* node = CreateNode("Node");
        node->SetRotationPivot(KOzaNode::eSourceSet, {0, 5, 0, 1});
        KOzaTakeNode* take = node->CreateTakeNode("Take");
        // Beside a loop, Z turns endlessly while X is held at 90 degrees. Otherwise X itself turns
        // until frame 10 and is held from there on.
        KFCurve* moving = isBesideALoop ? take->GetEulerRotationZ() : take->GetEulerRotationX();
        moving->KeyInsertValue(GetFrame(0), 10);
        moving->KeyInsertValue(GetFrame(10), 90);
        if (isBesideALoop) {
            moving->SetPostExtrapolation(ozaplugins_200602_KFCurve::kExtrapolationRepetition);
            moving->SetPostExtrapolationCount(ozaplugins_200602_KFCurve::kExtrapolationEndless);
            take->GetEulerRotationX()->KeyInsertValue(GetFrame(0), 90);
        }
        // This key repeats the value before it and carries nothing but time: the take lasts until
        // frame 100 because of it.
        take->GetEulerRotationX()->KeyInsertValue(GetFrame(100), 90);
        node->BakePivots(30, reducesKeys, false);
        // Both ends begin in the middle of the animation, so neither can be right without having
        // been set.
        KTime start = GetFrame(50), stop = start;
        take->GetAnimationInterval(start, stop);
        EXPECT_EQ(start, GetFrame(0)) << isBesideALoop;
        // Reducing keys must not drop the last one for repeating a value, and the endless loop
        // must not move the end.
        EXPECT_EQ(stop, GetFrame(100)) << isBesideALoop;
        EXPECT_EQ(take->GetEulerRotationY()->GetPostExtrapolation(),
                  unsigned(ozaplugins_200602_KFCurve::kExtrapolationConstant));
    }
}

} // namespace
} // namespace ozaplugins_200602
