/*
 * Edits many keys of a curve at once, either all or the selected ones: shifts them in time and
 * value, changes their tangent modes, and scales values and slopes. The numbered slopes from
 * AddNumberedKeys show which key a tangent belongs to after keys have changed places.
 */
#include "tests/kfcurve/curves.h"

#include <gmock/gmock.h>

#include <vector>

using namespace ozaplugins_200602_KFCurve;
using testing::ElementsAre;

namespace {

std::vector<double> GetTimes(const KFCurve& curve) {
    std::vector<double> times;
    for (int index = 0; index < curve.KeyGetCount(); ++index)
        times.push_back(curve.KeyGetTime(index).GetSecondDouble());
    return times;
}

/// Keys at 0, 1, 2 ... seconds that number their slopes: 1, 2, 3 ... arrive, -1, -2, -3 ... leave.
void AddNumberedKeys(KFCurve& curve, int count) {
    // KeySet takes the slope that leaves this key and the one that arrives at the next. Key 1 thus
    // gets its arriving 2 from the call for key 0, and the first key has no arriving slope of its
    // own.
    for (int key = 0; key < count; ++key)
        curve.KeySet(key, Seconds(key), 10.0f * key, kCurveCubic, kTangeantUserBreak, -(key + 1.0f),
                     key + 2.0f);
}

} // namespace

TEST(KFCurveSelection, MovesKeysPastOthersWithTheirTangents) {
    // A key that moves to the exact time of another lands right behind it, at 2.00001 in the case
    // for 2, while 1.999995 is free and kept as it is. When the first key gets another one before
    // it, its leaving slope -1 serves as its arriving slope too.
    const struct {
        int Key;
        double Target;
        int Landed;
        std::vector<double> Times;
        std::vector<float> Arriving; // from the second key on
    } cases[] = {
        {1, 1.5, 1, {0, 1.5, 2, 3}, {2, 3, 4}},           {1, 2.5, 2, {0, 2, 2.5, 3}, {3, 2, 4}},
        {0, 1.5, 1, {1, 1.5, 2, 3}, {-1, 3, 4}},          {1, 2, 2, {0, 2, 2.00001, 3}, {3, 2, 4}},
        {3, 0.5, 1, {0, 0.5, 1, 2}, {4, 2, 3}},           {2, -1, 0, {-1, 0, 1, 3}, {-1, 2, 4}},
        {1, 1.999995, 1, {0, 1.999995, 2, 3}, {2, 3, 4}}, {2, 1.000005, 2, {0, 1, 1.000005, 3}, {2, 3, 4}},
    };
    for (const auto& entry : cases) {
        KFCurve curve;
        AddNumberedKeys(curve, 4);
        EXPECT_EQ(curve.KeyMove(entry.Key, Seconds(entry.Target)), entry.Landed) << entry.Target;
        const std::vector<double> times = GetTimes(curve);
        for (int index = 0; index < 4; ++index)
            EXPECT_NEAR(times[index], entry.Times[index], 1e-9) << entry.Target;
        for (int index = 1; index < 4; ++index)
            EXPECT_EQ(curve.KeyGetLeftDerivative(index), entry.Arriving[index - 1]) << entry.Target;
    }
}

TEST(KFCurveSelection, ShiftsAllOrSelectedKeys) {
    KFCurve curve;
    AddNumberedKeys(curve, 3);
    curve.KeySetSelected(2, true);
    curve.KeyMoveOf(true, Seconds(-1.5), 1.0f);
    // Key 2 passes key 1 and lands at 0.5 with its value 20 raised to 21.
    EXPECT_THAT(GetTimes(curve), ElementsAre(0, 0.5, 1));
    EXPECT_EQ(curve.KeyGetValue(1), 21.0f);

    curve.KeyMoveOf(false, Seconds(2), 1.0f);
    EXPECT_THAT(GetTimes(curve), ElementsAre(2, 2.5, 3));

    curve.KeySelectAll();
    curve.KeySetSelected(2, false);
    EXPECT_EQ(curve.KeyGetSelectionCount(), 2);
    curve.KeyMoveOf(true, Seconds(2), 0.0f);
    // The selected keys at 2 and 2.5 move to 4 and 4.5, so the unselected one at 3 becomes the
    // first.
    EXPECT_THAT(GetTimes(curve), ElementsAre(3, 4, 4.5));
}

TEST(KFCurveSelection, KeepsSlopesWhenModesChange) {
    KFCurve curve;
    AddKeys(curve, {{0, 0}, {1, 3}, {2, 5}, {3, -4}});
    std::vector<float> values;
    // Adding up 0.1 is not exact, so the loop can end just before or at 3. The comparison below
    // goes by the number of values taken.
    for (double seconds = 0; seconds <= 3; seconds += 0.1)
        values.push_back(curve.Evaluate(Seconds(seconds)));
    for (const unsigned mode : {kTangeantUser, kTangeantAuto | kTangeantClamp, kTangeantUserBreak}) {
        curve.KeyTangeantSetMode(false, mode);
        EXPECT_EQ(curve.KeyGetTangeantMode(1, true), mode);
        for (int sample = 0; sample < static_cast<int>(values.size()); ++sample)
            EXPECT_NEAR(curve.Evaluate(Seconds(sample / 10.0)), values[sample], 1e-4)
                << mode << " " << sample;
    }
    // No key is selected, so this must not change anything.
    curve.KeyTangeantSetInterpolation(true, kCurveLinear);
    EXPECT_EQ(curve.KeyGetInterpolation(0), kCurveCubic);
    curve.KeyTangeantSetInterpolation(false, kCurveLinear);
    // On the line from 3 to 5, the middle is 4.
    EXPECT_FLOAT_EQ(curve.Evaluate(Seconds(1.5)), 4.0f);
}

TEST(KFCurveSelection, SetsAndScalesValuesAndSlopes) {
    using Edit = bool (KFCurve::*)(bool, float);
    // Each edit gets the argument 3 on a curve with the default 5, whose key 1 has the value 10
    // and the leaving slope -2. Scaling the value gives 15 and 30, scaling the slope gives -6. The
    // default can depend on whether there are keys: KeyMoveValueTo sets it to 3 only without them.
    const struct {
        Edit Operation;
        float DefaultWithoutKeys, Default, Value, Slope;
    } cases[] = {
        {&KFCurve::KeyMoveValueTo, 3, 5, 3, -2},
        {&KFCurve::KeyScaleValue, 15, 15, 30, -2},
        {&KFCurve::KeyScaleTangeant, 5, 15, 10, -6},
        {&KFCurve::KeyScaleValueAndTangeant, 15, 15, 30, -6},
    };
    for (const auto& entry : cases) {
        KFCurve curve;
        curve.SetValue(5.0f);
        (curve.*entry.Operation)(false, 3.0f);
        EXPECT_EQ(curve.GetValue(), entry.DefaultWithoutKeys);

        for (const bool selectedOnly : {false, true}) {
            KFCurve keyed;
            keyed.SetValue(5.0f);
            AddNumberedKeys(keyed, 3);
            keyed.KeySetSelected(1, true);
            (keyed.*entry.Operation)(selectedOnly, 3.0f);
            EXPECT_EQ(keyed.GetValue(), selectedOnly ? 5.0f : entry.Default);
            EXPECT_EQ(keyed.KeyGetValue(1), entry.Value);
            EXPECT_EQ(keyed.KeyGetRightDerivative(1), entry.Slope);
            // Key 2 is not selected. Its 20 stays if just selected keys are edited, or if the edit
            // leaves values alone, as the unchanged 10 of key 1 tells.
            EXPECT_EQ(keyed.KeyGetValue(2) == 20.0f, selectedOnly || entry.Value == 10.0f);
        }
    }
}
