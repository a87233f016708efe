/*
 * Checks that shifting and scaling the key times of a curve keeps the shape between the keys. The
 * filter works in place, so the tests on shape copy the curve first and compare both at matching
 * times. The others cover rounding to ticks, times out of range and calls that have nothing to
 * change.
 */
#include "kfcurve/kfcurvefiltertimeshiftandscale.h"

#include "tests/kfcurve/curves.h"

#include <gtest/gtest.h>
#include <memory>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

TEST(KFCurveFilterTimeShiftAndScale, MovesTheKeysWithTheirShape) {
    // The shift is added before the scale multiplies: with 1 and 2, the key at 1 goes to (1 + 1) *
    // 2 = 4. A scale of -2 gives the same times as a scale of 1.
    const struct {
        double Shift, Scale, First, Second;
    } cases[] = {{1, 2, 2, 4}, {1, 1, 1, 2}, {1, -2, 1, 2}, {0, 0.5, 0, 0.5}, {-1, 4, -4, 0}};
    for (const auto& [shift, scale, first, second] : cases) {
        KFCurve curve;
        AddKeys(curve, {{0, 0, kCurveCubic, kTangeantUserBreak, 8, -4}, {1, 2, kCurveCubic, kTangeantUser}});
        const std::unique_ptr<KFCurve> source(curve.Copy());
        KFCurveFilterTimeShiftAndScale filter;
        filter.SetShift(Seconds(shift));
        filter.SetScale(scale);
        EXPECT_TRUE(filter.Apply(curve));
        EXPECT_EQ(curve.KeyGetTime(0), Seconds(first));
        EXPECT_EQ(curve.KeyGetTime(1), Seconds(second));
        const double part = 0.3;
        EXPECT_NEAR(curve.Evaluate(Seconds(first + part * (second - first))), source->Evaluate(Seconds(part)),
                    1e-4);
    }
}

TEST(KFCurveFilterTimeShiftAndScale, ScalesSlopesBetweenKeysOfDifferentKinds) {
    KFCurve curve;
    // The last two numbers are the slope right of the key and the slope left of the next key. So
    // 30 is stored with the automatic key at 0 but belongs to the user key at 1, and the mode of
    // the storing key alone does not tell whether a number is a slope to be scaled.
    AddKeys(curve, {{0, 0, kCurveCubic, kTangeantAuto, 0, 30},
                    {1, 5, kCurveCubic, kTangeantUserBreak, -20, 60},
                    {2, 1, kCurveCubic, kTangeantAutoBreak},
                    {3, 8, kCurveCubic, kTangeantUser, 9, -40},
                    {4, 0, kCurveLinear}});
    const std::unique_ptr<KFCurve> source(curve.Copy());
    KFCurveFilterTimeShiftAndScale filter;
    filter.SetScale(2);
    EXPECT_TRUE(filter.Apply(curve));
    for (double time = 0; time < 4; time += 0.25)
        EXPECT_NEAR(curve.Evaluate(Seconds(2 * time)), source->Evaluate(Seconds(time)), 1e-4) << time;
}

TEST(KFCurveFilterTimeShiftAndScale, KeepsKeysApart) {
    KFCurve curve;
    // Scaled by 0.1, ticks 10 to 13 become 1 to 1.3, which would all be tick 1. The filter has to
    // spread them, as keys need rising times.
    for (int tick = 10; tick < 14; ++tick)
        curve.KeyAppendFast(KTime(tick), 1);
    KFCurveFilterTimeShiftAndScale filter;
    filter.SetScale(0.1);
    EXPECT_TRUE(filter.Apply(curve));
    for (int i = 1; i < 4; ++i)
        EXPECT_LT(curve.KeyGetTime(i - 1), curve.KeyGetTime(i));

    filter.SetScale(1);
    // A shift to the end of time is refused as a whole: the last key is still near its old place.
    filter.SetShift(KTime(KTime::kPlusInfinityTicks));
    EXPECT_FALSE(filter.Apply(curve));
    EXPECT_LT(curve.KeyGetTime(3), Seconds(1));
}

TEST(KFCurveFilterTimeShiftAndScale, ReportsWhenThereIsNothingToDo) {
    KFCurve curve;
    KFCurveFilterTimeShiftAndScale filter;
    // The curve is empty here as well, but error 1, for a filter that would change nothing, is
    // found first. With a shift set, the missing keys are reported as error 0.
    EXPECT_FALSE(filter.Apply(curve));
    EXPECT_EQ(filter.GetLastErrorID(), 1);
    filter.SetShift(Seconds(1));
    EXPECT_FALSE(filter.Apply(curve));
    EXPECT_EQ(filter.GetLastErrorID(), 0);
}
