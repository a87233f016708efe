/*
 * Checks what a curve can tell about its own keys: their spacing in time, whether they look like
 * sampled data, where a cubic segment turns, and which sides of a key are clamped. The tests fill
 * a new curve through AddKeys, ask one question of it and compare the answer with values worked
 * out by hand. Apart from the spacing test, they run a small table or list of cases, with a new
 * curve for each entry so that no keys carry over.
 */
#include "tests/kfcurve/curves.h"

#include <gtest/gtest.h>

#include <initializer_list>

using namespace ozaplugins_200602_KFCurve;

TEST(KFCurveAnalysis, MeasuresTheTimeBetweenKeys) {
    KFCurve curve;
    KTime average, smallest, largest;
    AddKeys(curve, {{0, 0}});
    // One key has no gap, so the average and the smallest period are infinite and the largest is
    // zero.
    curve.KeyGetPeriods(average, smallest, largest);
    EXPECT_EQ(average, kPlusInfinity);
    EXPECT_EQ(smallest, kPlusInfinity);
    EXPECT_EQ(largest, KTime(0));

    bool isRegular;
    // AddKeys appends to the key at 0, which gives two gaps of one second.
    AddKeys(curve, {{1, 0}, {2, 0}});
    EXPECT_EQ(curve.KeyGetAverageRate(&isRegular), Seconds(1));
    EXPECT_TRUE(isRegular);
    // The gaps are now 1 and 2 seconds: the average is 3 / 2 = 1.5, the largest is 2, and the keys
    // are no longer regular.
    curve.KeySetTime(2, Seconds(3));
    EXPECT_EQ(curve.KeyGetAverageRate(&isRegular, nullptr, &largest), Seconds(1.5));
    EXPECT_FALSE(isRegular);
    EXPECT_EQ(largest, Seconds(2));
}

TEST(KFCurveAnalysis, GuessesSampledData) {
    const struct {
        std::initializer_list<TestKey> Keys;
        // Linear keys give 2 when evenly spaced and 1 when not. One key of another interpolation
        // among two gives 0, while fewer than two keys give 1.
        int Guess;
    } cases[] = {
        {{{0, 0, kCurveLinear}, {1, 0, kCurveLinear}, {2, 0, kCurveLinear}}, 2},
        {{{0, 0, kCurveLinear}, {1, 0, kCurveLinear}, {3, 0, kCurveLinear}}, 1},
        {{{0, 0}, {1, 0, kCurveCubic, kTangeantUser}}, 0},
        {{{0, 0}, {1, 0, kCurveLinear}}, 0},
        {{{5, 0}}, 1},
        {{}, 1},
    };
    for (const auto& entry : cases) {
        KFCurve curve;
        AddKeys(curve, entry.Keys);
        EXPECT_EQ(curve.GuessWasData(), entry.Guess);
    }
}

TEST(KFCurveAnalysis, FindsThePeaksOfASegment) {
    const struct {
        // The segment lasts one second. Slopes 1 and 1 with equal ends give 2t³ - 3t² + t, whose
        // derivative 6t² - 6t + 1 is zero at (3 ± √3) / 6. Slopes 3 and 0 also level out at t = 1,
        // but that lies on the end key and does not count. The last case is a straight line.
        float Leaving, Arriving, End;
        int Count;
        double Peak1, Peak2;
    } cases[] = {
        {3, 0, 0, 1, 1.0 / 3, 0},
        {1, 1, 0, 2, 0.21132487, 0.78867513},
        {1, -1, 0, 1, 0.5, 0},
        {1, 1, 1, 0, 0, 0},
    };
    for (const auto& entry : cases) {
        KFCurve curve;
        AddKeys(curve, {{0, 0, kCurveCubic, kTangeantUserBreak, entry.Leaving, entry.Arriving},
                        {1, entry.End, kCurveCubic, kTangeantUserBreak}});
        // Nine seconds lies outside the segment, so a peak that is counted but not written fails
        // the comparison.
        KTime peak1 = Seconds(9), peak2 = Seconds(9);
        float value1 = 0, value2 = 0;
        ASSERT_EQ(curve.FindPeaks(0, peak1, value1, peak2, value2), entry.Count);
        if (entry.Count > 0) {
            EXPECT_NEAR(peak1.GetSecondDouble(), entry.Peak1, 1e-6);
            EXPECT_EQ(value1, curve.Evaluate(peak1));
        }
        if (entry.Count > 1) {
            EXPECT_NEAR(peak2.GetSecondDouble(), entry.Peak2, 1e-6);
            EXPECT_EQ(value2, curve.Evaluate(peak2));
        }
    }
}

TEST(KFCurveAnalysis, TellsWhichSidesAreClamped) {
    const struct {
        // Key 1 has the value 0, as does the key before it. A side is clamped if its neighbour has
        // the same value and its segment is cubic, so a linear segment before the key rules out
        // the left. With unbroken tangents the clamped left side holds the right one flat too,
        // even though the next value is 5; with broken tangents it does not.
        unsigned Before, Mode;
        float Next;
        bool Left, Right;
    } cases[] = {
        {kCurveCubic, kTangeantAuto | kTangeantClamp, 5, true, true},
        {kCurveCubic, kTangeantAutoBreak | kTangeantClamp, 5, true, false},
        {kCurveCubic, kTangeantAuto, 0, false, false},
        {kCurveLinear, kTangeantAuto | kTangeantClamp, 0, false, true},
        {kCurveLinear, kTangeantAuto | kTangeantClamp, 5, false, false},
    };
    for (const auto& entry : cases) {
        KFCurve curve;
        AddKeys(curve, {{0, 0, entry.Before}, {1, 0, kCurveCubic, entry.Mode}, {2, entry.Next}});
        bool left, right;
        curve.IsClamped(1, left, right);
        EXPECT_EQ(left, entry.Left);
        EXPECT_EQ(right, entry.Right);
    }
}

TEST(KFCurveAnalysis, FindsThePeakOfAThrownBall) {
    // Rounding makes a parabola a cubic that is nearly one.
    for (const float start : {0.0f, 0.3f, 0.7f}) {
        // This is the derivative of getHeight, so the cubic through both keys follows the parabola
        // but for rounding. It is zero at 1 second wherever the segment starts, and the tiny cubic
        // term must not add a second peak.
        const auto getSlope = [](float seconds) { return 9.81f * (1.0f - seconds); };
        const auto getHeight = [](float seconds) { return 7.0f + 9.81f * (seconds - seconds * seconds / 2); };
        KFCurve curve;
        AddKeys(curve,
                {{start, getHeight(start), kCurveCubic, kTangeantUser, getSlope(start), getSlope(2.2f)},
                 {2.2f, getHeight(2.2f), kCurveCubic, kTangeantUser}});
        KTime peak, other;
        EXPECT_EQ(curve.FindPeaks(0, peak, other), 1);
        EXPECT_NEAR(peak.GetSecondDouble(), 1.0, 1e-5);
    }
}
