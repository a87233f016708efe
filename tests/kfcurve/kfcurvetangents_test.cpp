/*
 * Checks the slopes with which a curve arrives at and leaves a key, for automatic, user and TCB
 * tangents. Apart from the round trip of amounts, the tests build three keys one second apart, so
 * that a chord's slope is the difference of two values, and read the derivatives back. The slope
 * arriving at a key is stored with the key before it, which decides where it is written and which
 * modes can keep it.
 */
#include "tests/kfcurve/curves.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace ozaplugins_200602_KFCurve;

namespace {

constexpr unsigned kAllModes[] = {kTangeantAuto, kTangeantAutoBreak, kTangeantUser, kTangeantUserBreak,
                                  kTangeantTCB};

/// Keys at 0, 1 and 2 seconds with the chords 1 and 3.
void AddBentKeys(KFCurve& curve, unsigned middleMode, float right = 0.0f, float nextLeft = 0.0f) {
    // The last two numbers belong to the middle key: what leaves it, and what arrives at key 2.
    // What arrives at the middle key is held by key 0.
    AddKeys(curve, {{0, 0}, {1, 1, kCurveCubic, middleMode, right, nextLeft}, {2, 4}});
}

} // namespace

// At 0 both slopes are the mean of the chords, (1 + 3) / 2 = 2, and at 100 each side takes its own
// chord. At 500 the same line gives 2 - 5 = -3 and 2 + 5 = 7. At 1000 it would give -8 and 12, but
// both sides are expected 1000 further out.
TEST(KFCurveTangents, LeadsAutoKeysBetweenTheirChords) {
    const struct {
        float ArrivingAmount, LeavingAmount;
        float ArrivingSlope, LeavingSlope;
    } cases[] = {
        {0, 0, 2, 2}, {100, 100, 1, 3}, {-100, -100, 3, 1}, {500, 500, -3, 7}, {1000, 1000, -1008, 1012}};
    for (const auto& entry : cases) {
        KFCurve curve;
        AddBentKeys(curve, kTangeantAutoBreak, entry.LeavingAmount);
        curve.KeySetDataFloat(0, eKFCurveNextLeftWord, entry.ArrivingAmount);
        EXPECT_FLOAT_EQ(curve.KeyGetLeftDerivative(1), entry.ArrivingSlope);
        EXPECT_FLOAT_EQ(curve.KeyGetRightDerivative(1), entry.LeavingSlope);
    }
}

TEST(KFCurveTangents, FindsTheAutoAmountOfASlope) {
    const double chords[][2] = {{2, 1}, {1, 2}, {-3, 0.5}};
    for (const auto& [toLeft, toRight] : chords) {
        // The sizes lie below and above 500, since the inverse has to undo the steeper growth out
        // there as well as the straight part.
        for (const double amount : {-800.0, -500.5, -120.0, 0.0, 33.0, 499.0, 700.0, 1000.0}) {
            double slope, found;
            KFCURVE_ComputeLeftBezierFromAuto(slope, amount, toLeft, toRight);
            KFCURVE_ComputeLeftAutoFromBezier(found, slope, toLeft, toRight);
            EXPECT_NEAR(found, amount, 1e-6);
            KFCURVE_ComputeRightBezierFromAuto(slope, amount, toLeft, toRight);
            KFCURVE_ComputeRightAutoFromBezier(found, slope, toLeft, toRight);
            EXPECT_NEAR(found, amount, 1e-6);
        }
    }
}

TEST(KFCurveTangents, HoldsClampedKeysFlatBesideAnEqualValue) {
    for (const bool isBroken : {false, true}) {
        KFCurve curve;
        AddBentKeys(curve, kTangeantAuto | kTangeantClamp | (isBroken ? kTangeantBreak : 0));
        EXPECT_EQ(curve.KeyGetRightDerivative(1), 2.0f);
        // 1.00005 counts as equal to 1, so the leaving slope is 0 instead of about 0.5, the mean
        // of the chords 1 and 0.00005. With broken tangents only the side towards the equal value
        // is flat.
        curve.KeySetValue(2, 1.00005f);
        EXPECT_EQ(curve.KeyGetRightDerivative(1), 0.0f);
        EXPECT_EQ(curve.KeyGetLeftDerivative(1) == 0.0f, !isBroken);
    }
}

// Tension 1 takes both slopes to 0. Continuity 1 gives each side the chord across the key, and
// bias 1 gives both the chord before it.
TEST(KFCurveTangents, LeadsTCBKeysByTheirValues) {
    const struct {
        float Tension, Continuity, Bias;
        float Arriving, Leaving;
    } cases[] = {{0, 0, 0, 2, 2}, {1, 0, 0, 0, 0}, {0, 1, 0, 3, 1}, {0, 0, 1, 1, 1}};
    for (const auto& entry : cases) {
        KFCurve curve;
        AddBentKeys(curve, kTangeantAuto);
        curve.KeySetTCB(1, Seconds(1), 1, entry.Tension, entry.Continuity, entry.Bias);
        EXPECT_FLOAT_EQ(curve.KeyGetLeftDerivative(1), entry.Arriving);
        EXPECT_FLOAT_EQ(curve.KeyGetRightDerivative(1), entry.Leaving);

        // The switch belongs to no curve, so it has to go back to false, or later tests would see
        // swapped slopes too.
        KFCURVE_SetTCB4051EvalMode(true);
        EXPECT_FLOAT_EQ(curve.KeyGetLeftDerivative(1), entry.Leaving);
        KFCURVE_SetTCB4051EvalMode(false);
    }
}

TEST(KFCurveTangents, FindsTheTCBValuesOfSlopes) {
    // Chords before and after the middle key, and the slopes that it shall have.
    const double cases[][4] = {{1, 3, 2, 2}, {1, 3, 0.5, 4}, {2, 2, 2, 2},
                               {2, 2, 1, 3}, {2, 2, 1, 1},   {0, 0, 0, 0}};
    for (const auto& [toLeft, toRight, left, right] : cases) {
        for (const int index : {0, 1, 2}) {
            KFCurve curve;
            AddKeys(curve, {{0, 0}, {1, float(toLeft)}, {2, float(toLeft + toRight)}});
            double tension = 0, continuity, bias;
            KFCURVE_ComputeTCBFromBezierForKey(tension, continuity, bias, left, right, &curve, index);
            curve.KeySetTCB(index, curve.KeyGetTime(index), curve.KeyGetValue(index), float(tension),
                            float(continuity), float(bias));
            // Nothing arrives at the first key and nothing leaves the last, so those have one
            // slope to check.
            if (index > 0) {
                EXPECT_NEAR(curve.KeyGetLeftDerivative(index), left, 1e-5);
            }
            if (index < 2) {
                EXPECT_NEAR(curve.KeyGetRightDerivative(index), right, 1e-5);
            }
        }
    }
}

TEST(KFCurveTangents, ReadsBackTheSlopesThatItStores) {
    for (const unsigned before : kAllModes) {
        for (const unsigned mode : kAllModes) {
            KFCurve curve;
            AddKeys(curve, {{0, 0, kCurveCubic, before}, {1, 1, kCurveCubic, mode}, {2, 4}});
            // The order matters: a kTangeantUser key has one slope for both sides, so the later
            // 2.5 replaces -1.5.
            curve.KeySetRightDerivative(1, -1.5f);
            curve.KeySetLeftDerivative(1, 2.5f);
            // The arriving slope has its place in the key before, so a TCB key there rules it out
            // just as one here does.
            const bool storesArrival = before != kTangeantTCB && mode != kTangeantTCB;
            if (storesArrival) {
                EXPECT_NEAR(curve.KeyGetLeftDerivative(1), 2.5f, 1e-4) << before << " " << mode;
            }
            if (mode != kTangeantTCB) {
                EXPECT_NEAR(curve.KeyGetRightDerivative(1), mode == kTangeantUser ? 2.5f : -1.5f, 1e-4)
                    << before << " " << mode;
            }
        }
    }
}

TEST(KFCurveTangents, CarriesATangentAsARecord) {
    KFCurveTangeantInfo info;
    info.Derivative = 3.0f;
    info.Weight = 0.25f;
    info.Weighted = true;
    info.Velocity = -0.5f;
    info.HasVelocity = true;
    KFCurve curve;
    AddBentKeys(curve, kTangeantUserBreak);
    curve.KeySetLeftDerivativeInfo(1, info, false);
    info.Derivative = 4.0f;
    curve.KeySetRightDerivativeInfo(1, info, false);
    const KFCurveTangeantInfo left = curve.KeyGetLeftDerivativeInfo(1);
    const KFCurveTangeantInfo right = curve.KeyGetRightDerivativeInfo(1);
    EXPECT_EQ(left.Derivative, 3.0f);
    EXPECT_EQ(right.Derivative, 4.0f);
    for (const KFCurveTangeantInfo& read : {left, right}) {
        EXPECT_NEAR(read.Weight, 0.25f, 0.0001f);
        EXPECT_NEAR(read.Velocity, -0.5f, 0.0001f);
        EXPECT_TRUE(read.Weighted && read.HasVelocity);
    }
}

TEST(KFCurveTangents, PlacesBezierControlValues) {
    KFCurve curve;
    AddBentKeys(curve, kTangeantUserBreak);
    curve.KeySetLeftBezierTangeant(1, 0.5f);
    curve.KeySetRightBezierTangeant(1, 2.0f);
    // Control values lie a third of the one-second segment away from the key: 1 - 1.5 / 3 = 0.5
    // and 1 + 3 / 3 = 2.
    EXPECT_FLOAT_EQ(curve.KeyGetLeftDerivative(1), 1.5f);
    EXPECT_FLOAT_EQ(curve.KeyGetRightDerivative(1), 3.0f);
    EXPECT_FLOAT_EQ(curve.KeyGetLeftBezierTangeant(1), 0.5f);
    EXPECT_FLOAT_EQ(curve.KeyGetRightBezierTangeant(1), 2.0f);
    // There is no segment on the outer side of an end key, so its own value comes back.
    EXPECT_EQ(curve.KeyGetLeftBezierTangeant(0), 0.0f);
    EXPECT_EQ(curve.KeyGetRightBezierTangeant(2), 4.0f);
}
