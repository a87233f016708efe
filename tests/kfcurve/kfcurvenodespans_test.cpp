/*
 * Replaces and deletes spans of keys and checks that rotations stay joined at the seams. The same
 * rotation can be written with different angles, so new keys and those behind them may be
 * rewritten to come close to the keys before. The tests therefore compare matrices for the meaning
 * and single keys for the smoothness. Quaternions are fitted by length instead, and plain nodes
 * are handled curve by curve.
 */
#include "tests/kfcurve/nodes.h"

#include <cmath>
#include <gmock/gmock.h>
#include <vector>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;
using testing::ElementsAre;

namespace {

using Values = std::vector<double>;

KFCurveNodeOwner CreateRotation(std::initializer_list<std::pair<double, Values>> keys,
                                int layerType = KFCL_EULER_XYZ) {
    KFCurveNodeOwner node(CreateNode("R", KDataTypeLclRotation::DataType, {}));
    // The type comes before the keys, since it decides whether a key takes three angles or four
    // components.
    node->SetLayerType(layerType, nullptr);
    for (auto [seconds, values] : keys)
        node->KeyAppend(Seconds(seconds), values.data(), false);
    return node;
}

Values GetKeys(const KFCurveNode& node, int member) {
    const KFCurve& curve = *node.Get(member)->FCurveGet();
    Values values;
    for (int i = 0; i < curve.KeyGetCount(); ++i)
        values.push_back(curve.KeyGetValue(i));
    return values;
}

// Angles are read in the rotation order of the node, so the order must be set before this is
// called. The matrix is equal for all angles that mean the same rotation.
KgeRMatrix GetRotation(const KFCurveNode& node, double seconds) {
    double angles[3];
    KgeRMatrix rotation;
    node.Evaluate(angles, Seconds(seconds));
    KKVRotationOrder(node.GetRotationOrder()).V2M(rotation, angles);
    return rotation;
}

} // namespace

// The offset is what has to be added to the rotation to come near the reference. If the result is
// mirrored, the middle angle changes its sign first: -20 + 180 = 160, while 10 + 180 = 190 and 30
// + 180 = 210. Both sets of angles mean the same rotation.
TEST(KFCurveNodeSpans, FindsTheOffsetOfTheNearestEqualAngles) {
    const struct {
        int Order;
        Values Rotation, Reference, Offset;
        bool IsMirrored;
    } cases[] = {
        // A spherical rotation is another one when its swing takes a whole turn.
        {12, {10, 20, 30}, {370, 20, -330}, {360, 0, 0}, false},
        // Half a turn stays, whole ones go.
        {12, {0, 0, 0}, {540, 0, 0}, {360, 0, 0}, false},
        {0, {10, 20, 30}, {190, 160, 210}, {180, 180, 180}, true},
        {0, {10, 20, 30}, {190, 160, 570}, {180, 180, 540}, true},
        // In the order YXZ, X is the middle axis.
        {6, {20, 10, 30}, {160, 190, 210}, {180, 180, 180}, true},
    };
    for (auto [order, rotation, reference, offset, isMirrored] : cases) {
        const KFCurveNodeOwner node = CreateRotation({});
        node->SetRotationOrder(order);
        Values result(3);
        EXPECT_EQ(node->GetContinuousOffset(result.data(), rotation.data(), reference.data()), isMirrored);
        EXPECT_EQ(result, offset) << order;
    }
}

TEST(KFCurveNodeSpans, ReplacedAnglesJoinThoseAroundThem) {
    for (const int order : {0, 6}) {
        // The middle axis is Y in the first order and X in the second.
        const int first = order == 0 ? 0 : 1, middle = 1 - first;
        const auto getAngles = [&](double a, double b, double c) {
            Values angles = {0, 0, c};
            angles[first] = a;
            angles[middle] = b;
            return angles;
        };
        // The first keys are the mirrored form of 10, 20, 30 with a further turn on the last axis:
        // 30 + 180 + 360 = 570.
        const KFCurveNodeOwner node = CreateRotation({{0, getAngles(190, 160, 570)},
                                                      {1, getAngles(190, 160, 570)},
                                                      {2, getAngles(10, 20, 30)},
                                                      {3, getAngles(12, 22, 32)}});
        const KFCurveNodeOwner source =
            CreateRotation({{0, getAngles(10, 20, 30)}, {1, getAngles(11, 21, 31)}});
        for (KFCurveNode* rotation : {node.get(), source.get()})
            rotation->SetRotationOrder(order);
        // The matrix of the last key is taken before the replacement, which rewrites its angles.
        const KgeRMatrix added = GetRotation(*source, 1), after = GetRotation(*node, 3);

        // The last argument moves the source by a second, so its keys land at 1 and 2 seconds. To
        // follow 190, 160, 570, the second one has to become 191, 159, 571 and the untouched last
        // rotation 192, 158, 572.
        node->Replace(source.get(), Seconds(0), Seconds(1), false, false, Seconds(1));
        for (int axis = 0; axis < 3; ++axis) {
            const Values keys = GetKeys(*node, axis);
            ASSERT_EQ(keys.size(), 4u);
            for (int i = 1; i < 4; ++i)
                EXPECT_LT(std::fabs(keys[i] - keys[i - 1]), 2) << order << " " << axis << " " << i;
        }
        // The angles change, what they mean does not.
        for (int row = 0; row < 3; ++row) {
            for (int column = 0; column < 3; ++column) {
                EXPECT_NEAR(GetRotation(*node, 2)[row][column], added[row][column], 1e-5);
                EXPECT_NEAR(GetRotation(*node, 3)[row][column], after[row][column], 1e-5);
            }
        }
    }
}

TEST(KFCurveNodeSpans, ReplacedQuaternionsGetTheLengthOfThoseAround) {
    const KFCurveNodeOwner source = CreateRotation({{0, {0, 0, 0, 1}}, {1, {0, 0, 1, 0}}}, KFCL_QUAT);
    const KFCurveNodeOwner node = CreateRotation({{0, {0, 0, 0, 2}}, {1, {0, 3, 0, 0}}}, KFCL_QUAT);
    // The new quaternions have length 1, those they replace 2 and 3. The w of the first becomes 2
    // and the z of the second 3.
    node->Replace(source.get(), Seconds(0), Seconds(1), true);
    EXPECT_THAT(GetKeys(*node, 3), ElementsAre(2, 0));
    EXPECT_THAT(GetKeys(*node, 2), ElementsAre(0, 3));

    // A node without keys has quaternions of length 0.
    const KFCurveNodeOwner empty = CreateRotation({}, KFCL_QUAT);
    empty->Replace(source.get());
    // There is no length to adapt to, so the source keeps its own instead of shrinking to nothing.
    EXPECT_THAT(GetKeys(*empty, 3), ElementsAre(1, 0));
}

TEST(KFCurveNodeSpans, DeletesAndReplacesPlainNodesCurveByCurve) {
    const KFCurveNodeOwner source =
        CreateRotation({{0, {1, 2, 3}}, {1, {4, 5, 6}}, {2, {7, 8, 9}}}, KFCL_ADD);
    const KFCurveNodeOwner node(source->Copy());
    node->Delete(Seconds(0), Seconds(2));
    // The keys at both ends of the span stay; the one between them goes.
    EXPECT_THAT(GetKeys(*node, 1), ElementsAre(2, 8));
    node->Replace(source.get());
    // The replacement brings back the 5 and does not double the keys at the ends.
    EXPECT_THAT(GetKeys(*node, 1), ElementsAre(2, 5, 8));

    // Trees of another shape have nothing that fits, whatever their layer type.
    for (const int layerType : {KFCL_ADD, KFCL_EULER_XYZ, KFCL_QUAT}) {
        node->SetLayerType(layerType, nullptr);
        // A leaf has no members to set against X, Y and Z. Both ways of replacing must then leave
        // the keys as they are.
        KFCurveNode leaf("leaf", "leaf", nullptr, layerType, 0);
        node->Replace(&leaf);
        node->ReplaceForQuaternion(&leaf, Seconds(0), Seconds(1), 1, 1, true, false, Seconds(0));
        EXPECT_THAT(GetKeys(*node, 1), ElementsAre(2, 5, 8));
    }
}
