/*
 * Checks that resampling puts keys at a regular period into a time span of a curve and leaves the
 * keys outside that span in place. The tests build a curve, set up one filter, let it change the
 * curve in place, and then read back key times, values or the last error.
 */
#include "kfcurve/kfcurvefilterresample.h"

#include "tests/kfcurve/curves.h"
#include "tests/kfcurve/keytimes.h"

#include <gmock/gmock.h>
#include <vector>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

TEST(KFCurveFilterResample, ReplacesTheKeysOfItsSpan) {
    // From 1 to 2.5 with period 1, samples fall on 1 and 2 and a last one on the stop itself,
    // while the keys at 0 and 4 lie outside and stay.
    const struct {
        double Start, Stop, Period;
        bool OnFrame;
        std::vector<double> Times;
    } cases[] = {
        {-1, -1, 1, false, {0, 1, 2, 3, 4}},
        {1, 2.5, 1, false, {0, 1, 2, 2.5, 4}},
        {2.5, 4, 1, true, {0, 3, 4}},
        {0.5, 2, 1, true, {0, 0.5, 1.5, 2, 4}},
    };
    for (const auto& [start, stop, period, onFrame, times] : cases) {
        KFCurve curve;
        AddKeys(curve, {{0, 0, kCurveLinear}, {4, 8}});
        KFCurveFilterResample filter;
        filter.SetPeriodTime(Seconds(period));
        filter.SetKeysOnFrame(onFrame);
        // A negative start means that the filter keeps its default span, which takes in the whole
        // curve.
        if (start >= 0) {
            filter.SetStartTime(Seconds(start));
            filter.SetStopTime(Seconds(stop));
        }
        EXPECT_TRUE(filter.Apply(curve));
        EXPECT_EQ(GetKeyTimes(curve), times);
        for (int i = 0; i < curve.KeyGetCount(); ++i)
            EXPECT_NEAR(curve.KeyGetValue(i), 2 * curve.KeyGetTime(i).GetSecondDouble(), 1e-5);
    }
}

TEST(KFCurveFilterResample, IntelligentModeKeepsSteps) {
    for (const bool intelligent : {false, true}) {
        KFCurve curve;
        AddKeys(curve, {{0, 0, kCurveConstant, kConstantStandard}, {1, 5}});
        KFCurveFilterResample filter;
        filter.SetPeriodTime(Seconds(0.25));
        filter.SetIntelligentMode(intelligent);
        filter.Apply(curve);
        // The step holds 0 until second 1. Plain samples at 0.75 and 1 have the values 0 and 5 and
        // the curve climbs between them, so at 0.9 it has left 0.
        EXPECT_EQ(curve.Evaluate(Seconds(0.9)) == 0, intelligent);
    }
}

TEST(KFCurveFilterResample, RefusesPeriodsAndSpansThatHaveNoSamples) {
    KFCurve curve;
    KFCurveFilterResample filter;
    EXPECT_FALSE(filter.Apply(curve));
    EXPECT_STREQ(filter.GetLastErrorString(), "Bad Interval");

    AddKeys(curve, {{0, 0}, {1, 5}});
    filter.SetPeriodTime(KTime(0));
    EXPECT_FALSE(filter.Apply(curve));
    EXPECT_STREQ(filter.GetLastErrorString(), "Bad Period");

    // A damaged file may hold a key at the end of time.
    AddKeys(curve, {{1e8, 5}});
    // 1e8 seconds in steps of 0.01 are 1e10 samples, more than a 32-bit int can count. The refusal
    // must come before any key changes, so all three are still there.
    filter.SetPeriodTime(Seconds(0.01));
    EXPECT_FALSE(filter.Apply(curve));
    EXPECT_STREQ(filter.GetLastErrorString(), "Bad Interval");
    EXPECT_EQ(curve.KeyGetCount(), 3);
}
