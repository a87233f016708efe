/*
 * Evaluates nodes at given times and compares the result with values worked out by hand. The tests
 * follow a value on its way: a time warp changes the time, the curves are read there, rotations
 * may be interpolated as a whole, and the layers are laid over the base in turn. Quaternions come
 * out as angles in the end. Candidates are kept beside the curves and show up in evaluations that
 * ask for them.
 */
#include "tests/kfcurve/nodes.h"

#include <gmock/gmock.h>
#include <string>
#include <vector>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;

namespace {

using Values = std::vector<double>;

Values EvaluateAt(KFCurveNode& node, double seconds, bool candidate = false) {
    Values values(16);
    const double* end = node.GeneralEvaluate(values.data(), Seconds(seconds), nullptr, candidate);
    values.resize(end - values.data());
    return values;
}

KFCurveNodeOwner CreateTranslation() {
    return KFCurveNodeOwner(CreateNode("T", KDataTypeLclTranslation::DataType, {1, 2, 3}));
}

/// A rotation that is interpolated as a whole.
KFCurveNodeOwner CreateRotation() {
    KFCurveNodeOwner node(CreateNode("R", KDataTypeLclRotation::DataType, {0, 0, 0}));
    // The curves go on holding angles; what changes is the way taken between their keys.
    node->SetUseQuaternion(true);
    return node;
}

} // namespace

TEST(KFCurveNodeEvaluation, LaysLayersOverEachOther) {
    // Two equal layers lie over the base 1, 2, 3. For X, adding gives 1 + 10 + 10 = 21 and
    // multiplying 1 * 10 * 10 = 100. As rotations, layers of zero angles leave the base as it is.
    const struct {
        int LayerType;
        Values Layer, Result;
    } cases[] = {
        {KFCL_ADD, {10, 20, 30}, {21, 42, 63}},
        {KFCL_MULT, {10, 20, 30}, {100, 800, 2700}},
        {KFCL_EULER_XYZ, {0, 0, 0}, {1, 2, 3}},
    };
    for (auto [layerType, layer, result] : cases) {
        const KFCurveNodeOwner node = CreateTranslation();
        node->SetLayerType(layerType, nullptr);
        for (const int id : {1, 2}) {
            node->CreateLayerAt(id);
            node->LayerGet(id)->SetValue(layer.data());
        }
        EXPECT_THAT(EvaluateAt(*node, 1), Pointwise(DoubleNear(1e-9), result)) << layerType;
    }
}

TEST(KFCurveNodeEvaluation, LeavesOutLayersOfAnotherShape) {
    const KFCurveNodeOwner node = CreateTranslation();
    node->CreateLayerAt(1);
    // With 20 more members the layer has 23 values, more than the result buffer of the helper
    // holds. None of the fives may reach the result.
    for (int i = 0; i < 20; ++i)
        node->LayerGet(1)->FindOrCreate(std::to_string(i).c_str())->FCurveGet()->SetValue(5);
    EXPECT_THAT(EvaluateAt(*node, 0), ElementsAre(1, 2, 3));

    // Those behind them count.
    KFCurveNode* last = CreateNode("T", KDataTypeLclTranslation::DataType, {10, 20, 30});
    // The new layer gets its ID before it is hung behind layer 1, so the chain reads 0, 1, 2.
    // Evaluation must step over layer 1 and go on: 1 + 10 = 11.
    last->SetLayerID(2);
    node->LayerGet(1)->LayerSet(last, false);
    EXPECT_THAT(EvaluateAt(*node, 0), ElementsAre(11, 22, 33));
}

TEST(KFCurveNodeEvaluation, TellsQuaternionsInAngles) {
    KFCurveNode root("root", "root", nullptr, 0, 0);
    KFCurveNode* rotation = CreateNode("R", KDataTypeLclRotation::DataType, {0, 0, 0});
    root.Add(rotation);
    root.Add(CreateNode("V", KDataTypeNumber::DataType, {7}));
    rotation->SetLayerType(KFCL_QUAT, nullptr);
    // The components are x, y, z, w and need not have length 1: z = w means a turn of 2 * atan(1)
    // = 90 degrees.
    double halfTurnAboutX[] = {1, 0, 0, 0}, quarterTurnAboutZ[] = {0, 0, 1, 1};
    rotation->SetValue(halfTurnAboutX);
    // Four stored components become three angles, so the 7 of the next child must follow directly
    // behind them.
    EXPECT_THAT(EvaluateAt(root, 0), Pointwise(DoubleNear(1e-9), Values{180, 0, 0, 7}));

    rotation->CreateLayerAt(1);
    rotation->LayerGet(1)->SetValue(quarterTurnAboutZ);
    // First the quarter turn takes X to Y, then the half turn takes it to -Y.
    EXPECT_THAT(EvaluateAt(root, 0), Pointwise(DoubleNear(1e-9), Values{180, 0, -90, 7}));
}

TEST(KFCurveNodeEvaluation, EvaluatesAtTheTimeOfTheWarp) {
    const KFCurveNodeOwner node = CreateTranslation();
    AddKeys(*node->Get(0)->FCurveGet(), {{0, 0, kCurveLinear}, {10, 100, kCurveLinear}});
    KFCurveNode* warp = CreateNode("warp", KDataTypeTimeWarp::DataType, {});
    AddKeys(*warp->FCurveGet(), {{0, 2, kCurveLinear}, {10, 4, kCurveLinear}});
    node->TimeWarpSet(warp);
    // At 5 seconds the warp is halfway from 2 to 4, so X is read at 3 seconds, where the line to
    // 100 has reached 30.
    EXPECT_NEAR(EvaluateAt(*node, 5)[0], 30, 1e-4);

    // Of a warp with many values, the first one counts.
    for (int i = 0; i < 20; ++i)
        warp->FindOrCreate(std::to_string(i).c_str());
    EXPECT_NEAR(EvaluateAt(*node, 5)[0], 30, 1e-4);
}

TEST(KFCurveNodeEvaluation, KeepsCandidatesUntilTheyAreCleared) {
    const KFCurveNodeOwner node = CreateTranslation();
    // Nothing was proposed, yet this evaluation leaves its values behind as candidates. That is
    // why the next one still gives 2 for Y after the curve has changed to 50, until they are
    // cleared.
    EXPECT_THAT(EvaluateAt(*node, 1, true), ElementsAre(1, 2, 3));
    node->Get(1)->FCurveGet()->SetValue(50);
    EXPECT_THAT(EvaluateAt(*node, 1, true), ElementsAre(1, 2, 3));
    EXPECT_THAT(EvaluateAt(*node, 1), ElementsAre(1, 50, 3));
    node->CandidateClear(0, true);
    EXPECT_THAT(EvaluateAt(*node, 1, true), ElementsAre(1, 50, 3));
}

TEST(KFCurveNodeEvaluation, InterpolatesRotationsAsAWhole) {
    // From 90 degrees about X to 90 degrees about Y, the way leads about the axis between them.
    const KFCurveNodeOwner node = CreateRotation();
    AddKeys(*node->Get(0)->FCurveGet(), {{0, 90, kCurveLinear}, {1, 0, kCurveLinear}});
    AddKeys(*node->Get(1)->FCurveGet(), {{0, 0, kCurveLinear}, {1, 90, kCurveLinear}});
    KgeRMatrix rotation;
    KgeQuaternion middle;
    KmRtoQ(middle, KmXYZtoR(rotation, 90, 0, 0));
    // With s = sin 45 = cos 45, the ends are (s, 0, 0, s) and (0, s, 0, s). Their sum (s, s, 0,
    // 2s) points halfway between them, and its length does not matter for the rotation. Plain
    // interpolation of the angles would give 45, 45, 0 instead.
    middle.y = middle.x;
    middle.w *= 2;
    double expected[3];
    KmRtoVXYZ(expected, KmQtoR(rotation, middle));
    EXPECT_THAT(EvaluateAt(*node, 0.5), Pointwise(DoubleNear(1e-5), expected));

    // On keys and outside them, the angles are those of the curves.
    EXPECT_THAT(EvaluateAt(*node, 0), ElementsAre(90, 0, 0));
    EXPECT_THAT(EvaluateAt(*node, 2), ElementsAre(0, 90, 0));
}

TEST(KFCurveNodeEvaluation, InterpolatesSteadyTurnsEvenlyWithAllTangents) {
    // These are patterns, whose time and value are filled in per key below. The user tangents have
    // the slope of the turn, 40 degrees per second.
    const TestKey tangents[] = {
        {0, 0, kCurveCubic, kTangeantAuto},
        {0, 0, kCurveCubic, kTangeantTCB},
        {0, 0, kCurveCubic, kTangeantUser, 40, 40},
    };
    for (const TestKey& tangent : tangents) {
        for (const bool hasOtherKeys : {false, true}) {
            SCOPED_TRACE(testing::Message() << tangent.TangeantMode << " " << hasOtherKeys);
            const KFCurveNodeOwner node = CreateRotation();
            // In one round only X has keys, in the other the two resting axes have them too. The
            // result must be the same.
            for (int axis = 0; axis < (hasOtherKeys ? 3 : 1); ++axis)
                for (int i = 0; i < 4; ++i) {
                    TestKey key = tangent;
                    key.Seconds = i;
                    key.Value = axis == 0 ? 40.0f * i : 0.0f;
                    // The resting axes need flat tangents, or the slope of 40 would make them
                    // swing between their keys.
                    if (axis > 0)
                        key.Right = key.NextLeft = 0;
                    AddKeys(*node->Get(axis)->FCurveGet(), {key});
                }
            // Times just beside the key at 1 second would show a jump there. Between keys the turn
            // may be up to a degree off.
            for (const double seconds : {0.5, 0.99999, 1.00001, 1.5, 2.5})
                EXPECT_THAT(EvaluateAt(*node, seconds), Pointwise(DoubleNear(1), Values{40 * seconds, 0, 0}));
            // The middle of the inner segment has equal neighbours on both sides, so it is held to
            // a much closer tolerance.
            EXPECT_THAT(EvaluateAt(*node, 1.5), Pointwise(DoubleNear(1e-4), Values{60, 0, 0}));
        }
    }
}

TEST(KFCurveNodeEvaluation, RecognisesSampledData) {
    const KFCurveNodeOwner node = CreateTranslation();
    AddKeys(*node->Get(2)->FCurveGet(), {{0, 0}, {0.04, 1}, {0.08, 2}});
    EXPECT_TRUE(node->LookLikeSampledData(Seconds(0.04)));
    // The keys do lie on multiples of 0.02 seconds, but every second one is missing. Members
    // without keys do not count against the node.
    EXPECT_FALSE(node->LookLikeSampledData(Seconds(0.02)));
}
