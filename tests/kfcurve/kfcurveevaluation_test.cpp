/*
 * Checks the values and slopes that a curve gives between its keys, outside them and for extreme
 * input. The cases cover interpolation, extrapolation with its numbering of repeated keys, and
 * weighted tangents, which are compared with a slower solver in double precision. The last test
 * reduces many samples to one number, so that a change in a single bit shows.
 */
#include "tests/kfcurve/curves.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

using namespace ozaplugins_200602_KFCurve;

TEST(KFCurveEvaluation, DrawsEachInterpolation) {
    const struct {
        unsigned Interpolation;
        unsigned Mode;
        float Value;
        float Slope;
    } cases[] = {
        {kCurveConstant, kConstantStandard, 0.0f, 0.0f},
        {kCurveConstant, kConstantNext, 4.0f, 0.0f},
        {kCurveLinear, 0, 1.0f, 2.0f},
        // Leaves flat and arrives with the slope 2.
        {kCurveCubic, kTangeantUser, 0.4375f, 1.625f},
    };
    for (const auto& entry : cases) {
        KFCurve curve;
        // The sample is a quarter of the way through a segment of 2 seconds. The cubic gives
        // 0.15625 * 4 from the values and -0.046875 * 2 * 2 from the arriving slope, together
        // 0.4375. Its slope is (1.125 * 4 - 0.3125 * 4) / 2 = 1.625.
        AddKeys(curve, {{0, 0, entry.Interpolation, entry.Mode, 0, 2}, {2, 4}});
        EXPECT_FLOAT_EQ(curve.Evaluate(Seconds(0.5)), entry.Value);
        EXPECT_FLOAT_EQ(curve.EvaluateLeftDerivative(Seconds(0.5)), entry.Slope);
        EXPECT_FLOAT_EQ(curve.EvaluateRightDerivative(Seconds(0.5)), entry.Slope);
        EXPECT_EQ(curve.EvaluateLeftDerivative(Seconds(3)), 0.0f);
    }
}

TEST(KFCurveEvaluation, IsFlatWithoutTwoKeys) {
    KFCurve curve;
    // A curve without keys returns this value. Once there is one key, its value counts instead.
    curve.SetValue(3.0f);
    EXPECT_EQ(curve.Evaluate(Seconds(1)), 3.0f);
    AddKeys(curve, {{1, 5}});
    // One key spans no time to repeat and has no segment to take a slope from, so no type may
    // change the value.
    for (const unsigned type : {0u, 1u, 2u, 3u, 4u}) {
        curve.SetPostExtrapolation(type);
        curve.SetPostExtrapolationCount(kExtrapolationEndless);
        EXPECT_EQ(curve.Evaluate(Seconds(100)), 5.0f);
    }
}

TEST(KFCurveEvaluation, GoesOnOutsideItsKeys) {
    const struct {
        unsigned Type;
        // The count limits how many lengths of the curve, here one second each, the extrapolation
        // lasts. One repetition ends at 2 seconds, so 2.5 gives the end value 10. A mirror turns
        // the first copy about, so 1.25 reads 0.75, and the second copy runs forwards again, so
        // 2.25 reads 0.25. One length of kept slope climbs from 10 to 20 and stays there.
        unsigned Count;
        double Seconds;
        double Value;
    } cases[] = {
        {0, 5, 1.25, 10},
        {kExtrapolationConstant, 5, 1.25, 10},
        {kExtrapolationRepetition, 1, 1.25, 2.5},
        {kExtrapolationRepetition, 1, 2.5, 10},
        {kExtrapolationRepetition, kExtrapolationEndless, 1000000.25, 2.5},
        {kExtrapolationMirror, 2, 1.25, 7.5},
        {kExtrapolationMirror, 2, 2.25, 2.5},
        {kExtrapolationKeepSlope, 0, 1.5, 10},
        {kExtrapolationKeepSlope, 1, 1.5, 15},
        {kExtrapolationKeepSlope, 1, 3, 20},
        {kExtrapolationKeepSlope, kExtrapolationEndless, 3, 30},
    };
    for (const auto& entry : cases) {
        // Before its keys, the curve does the same turned about.
        KFCurve after, before;
        AddKeys(after, {{0, 0, kCurveLinear}, {1, 10, kCurveLinear}});
        after.SetPostExtrapolation(entry.Type);
        after.SetPostExtrapolationCount(entry.Count);
        AddKeys(before, {{0, 10, kCurveLinear}, {1, 0, kCurveLinear}});
        before.SetPreExtrapolation(entry.Type);
        before.SetPreExtrapolationCount(entry.Count);
        EXPECT_FLOAT_EQ(after.Evaluate(Seconds(entry.Seconds)), entry.Value)
            << entry.Type << " " << entry.Seconds;
        // This curve is the other one reflected about 0.5 seconds, so 1.25 seconds there matches
        // -0.25 here.
        EXPECT_FLOAT_EQ(before.Evaluate(Seconds(1 - entry.Seconds)), entry.Value)
            << entry.Type << " " << entry.Seconds;
    }
}

TEST(KFCurveEvaluation, StaysWithinItsKeysForAnyTimeAndIndex) {
    KFCurve curve;
    AddKeys(curve, {{0, 1, kCurveLinear}, {1, 2, kCurveLinear}});
    // 77 stands for a type that is none of the named ones; it too must give finite values.
    for (const unsigned type : {0u, 2u, 3u, 4u, 77u}) {
        curve.SetPreExtrapolation(type);
        curve.SetPostExtrapolation(type);
        curve.SetPreExtrapolationCount(kExtrapolationEndless);
        curve.SetPostExtrapolationCount(kExtrapolationEndless);
        // The lowest 64-bit integer has no positive counterpart, so negating it or subtracting
        // from it carelessly would overflow. With endless extrapolation such times still have to
        // fold back between the two keys.
        for (const KTime time :
             {KTime(INT64_MIN), kMinusInfinity, Seconds(-1e8), Seconds(1e8), kPlusInfinity}) {
            const double index = curve.KeyFindAll(time);
            EXPECT_TRUE(index >= 0.0 && index <= 1.0) << type;
            EXPECT_TRUE(std::isfinite(curve.Evaluate(time))) << type;
        }
    }
    // Indices beyond the keys take the value of the nearest end. NaN compares false with
    // everything and gets the first key.
    EXPECT_EQ(curve.EvaluateIndex(-0.5), 1.0f);
    EXPECT_EQ(curve.EvaluateIndex(5.0), 2.0f);
    EXPECT_EQ(curve.EvaluateIndex(std::nan("")), 1.0f);
}

TEST(KFCurveEvaluation, NumbersTheKeysOfAllCopies) {
    const struct {
        unsigned Type;
        bool Before;
        unsigned Count;
        // Counts through all copies, starting with the earliest one before the curve. With one
        // mirrored copy before, index 0 is key 3 at -4 and the curve's own keys start at index 3.
        int AllIndex;
        int Key;
        double Seconds;
    } cases[] = {
        {kExtrapolationMirror, false, 1, 5, 1, 7},     {kExtrapolationMirror, false, 1, 6, 0, 8},
        {kExtrapolationRepetition, false, 1, 4, 1, 5}, {kExtrapolationRepetition, false, 2, 6, 0, 8},
        {kExtrapolationMirror, true, 1, 0, 3, -4},     {kExtrapolationMirror, true, 1, 1, 2, -3},
        {kExtrapolationMirror, true, 1, 2, 1, -1},     {kExtrapolationMirror, true, 1, 6, 3, 4},
        {kExtrapolationMirror, true, 2, 1, 1, -7},
    };
    for (const auto& entry : cases) {
        KFCurve curve;
        AddKeys(curve, {{0, 0}, {1, 1}, {3, 3}, {4, 4}});
        if (entry.Before) {
            curve.SetPreExtrapolation(entry.Type);
            curve.SetPreExtrapolationCount(entry.Count);
        } else {
            curve.SetPostExtrapolation(entry.Type);
            curve.SetPostExtrapolationCount(entry.Count);
        }
        // Neighbouring copies share the key where they meet, so a copy of four keys adds only
        // three.
        EXPECT_EQ(curve.KeyGetCountAll(), 4 + 3 * static_cast<int>(entry.Count));
        EXPECT_EQ(curve.KeyGetRawAll(entry.AllIndex), curve.KeyGetPtr(entry.Key)) << entry.AllIndex;
        // A mirrored copy after the curve runs from 4 to 8 seconds, so key 1 comes at 8 - 1 = 7. A
        // repetition has it at 4 + 1 = 5.
        EXPECT_EQ(curve.KeyGetTimeAll(entry.AllIndex), Seconds(entry.Seconds)) << entry.AllIndex;
    }
}

namespace {

/// A weighted segment solved by bisection, in double precision.
double SolveWeighted(double part, double w1, double w2, double p0, double slopeOut, double slopeIn,
                     double p3) {
    // A cubic Bézier with the control values a, b, c and d, used for time as well as for value.
    const auto bezier = [](double u, double a, double b, double c, double d) {
        const double v = 1 - u;
        return v * v * v * a + 3 * v * v * u * b + 3 * v * u * u * c + u * u * u * d;
    };
    double low = 0, high = 1;
    // For weights from 0 to 1 the time only grows with the parameter, so halving finds the one
    // solution. Sixty steps narrow it to 2^-60, beyond the precision of the result.
    for (int step = 0; step < 60; ++step) {
        const double middle = (low + high) / 2;
        (bezier(middle, 0, w1, 1 - w2, 1) < part ? low : high) = middle;
    }
    // The inner control values lie on the tangents, a weight away from each end. The slopes need
    // no scaling because the segment lasts one second.
    return bezier(low, p0, p0 + w1 * slopeOut, p3 - w2 * slopeIn, p3);
}

} // namespace

TEST(KFCurveEvaluation, FollowsWeightedTangents) {
    for (const float w1 : {0.05f, 0.3f, kDefaultWeight, 0.95f}) {
        for (const float w2 : {0.05f, 0.6f, 0.95f}) {
            KFCurve curve;
            AddKeys(curve, {{0, 1, kCurveCubic, kTangeantUserBreak, 2, -3},
                            {1, 4, kCurveCubic, kTangeantUserBreak}});
            curve.KeySetRightTangeantWeight(0, w1);
            curve.KeySetLeftTangeantWeight(1, w2);
            // The solver gets the weights as read back from the curve, so rounding when they are
            // stored does not count as an error of evaluation.
            for (const double part : {0.01, 0.25, 0.5, 0.75, 0.99})
                EXPECT_NEAR(curve.Evaluate(Seconds(part)),
                            SolveWeighted(part, curve.KeyGetRightTangeantWeight(0),
                                          curve.KeyGetLeftTangeantWeight(1), 1, 2, -3, 4),
                            1e-4)
                    << w1 << " " << w2 << " " << part;
        }
    }
}

TEST(KFCurveEvaluation, StaysFiniteWithExtremeWeights) {
    // With both weights at 1, time stands still in the middle of the segment: its derivative is 3
    // * (0.25 - 0.5 + 0.25) = 0. A slope found by dividing by that would be infinite, and sample
    // 500 falls exactly there.
    for (const float w1 : {0.0f, 0.5f, 1.0f}) {
        for (const float w2 : {0.0f, 0.5f, 1.0f}) {
            KFCurve curve;
            AddKeys(curve, {{0, 0, kCurveCubic, kTangeantUserBreak, 1, 1}, {1, 1}});
            curve.KeySetRightTangeantWeight(0, w1);
            curve.KeySetLeftTangeantWeight(1, w2);
            for (int sample = 1; sample < 1000; ++sample) {
                ASSERT_TRUE(std::isfinite(curve.Evaluate(Seconds(sample / 1000.0))));
                ASSERT_TRUE(std::isfinite(curve.EvaluateLeftDerivative(Seconds(sample / 1000.0))));
            }
        }
    }
}

TEST(KFCurveEvaluation, IgnoresLeftoverWeightsOfTCBKeys) {
    KFCurve plain, leftover;
    for (KFCurve* curve : {&plain, &leftover}) {
        AddKeys(*curve, {{0, 0, kCurveCubic, kTangeantUser}, {1, 1}, {2, 4}});
        // One of the two curves has key 0 marked as weighted before it becomes a TCB key. The mark
        // must not make evaluation read weights there, so both curves have to agree exactly.
        if (curve == &leftover)
            curve->KeySetTangeantWeightMode(0, kWeightedAll);
        curve->KeySetTCB(0, Seconds(0), 0.0f, 0.0f, 0.0f, 0.5f);
    }
    EXPECT_EQ(leftover.Evaluate(Seconds(0.3)), plain.Evaluate(Seconds(0.3)));
}

/// Files are compared byte by byte between machines, so curves must agree to the last bit.
TEST(KFCurveEvaluation, GivesTheSameBitsInEveryBuild) {
    KFCurve curve;
    // Mixes automatic, weighted, TCB, broken and linear segments, with some very steep slopes, so
    // that the digest passes through many branches of the evaluation.
    AddKeys(curve, {{0, 0.1f, kCurveCubic, kTangeantAuto, 30, -20},
                    {0.7, 3.3f, kCurveCubic, kTangeantUserBreak, 1.7f, -2.9f},
                    {1.9, -1.1f, kCurveCubic, kTangeantTCB, 0.3f, 0.2f},
                    {2.3, 5.7f, kCurveCubic, kTangeantAutoBreak, 700, -650},
                    {3.1, 0.9f, kCurveLinear},
                    {4.7, 1.3f}});
    curve.KeySetRightTangeantWeight(1, 0.77f);
    curve.SetPostExtrapolation(kExtrapolationMirror);
    curve.SetPostExtrapolationCount(3);
    std::uint32_t digest = 2166136261u;
    // Runs from just before the first key to 19.99 seconds. The keys and their three mirrored
    // copies end at 4 * 4.7 = 18.8, so the flat part behind them is included.
    for (int sample = -10; sample < 2000; ++sample) {
        const float values[] = {curve.Evaluate(Seconds(sample / 100.0)),
                                curve.EvaluateLeftDerivative(Seconds(sample / 100.0))};
        for (const float value : values) {
            std::uint32_t bits;
            // Copies the bits, because reading a float through an integer pointer is undefined in
            // C++.
            std::memcpy(&bits, &value, sizeof bits);
            digest = (digest ^ bits) * 16777619u;
        }
    }
    // A deliberate change to the evaluation needs a new number here, even if it alters only the
    // last bit of a sample.
    EXPECT_EQ(digest, 3367174473u);
}
