/*
 * Checks what a single key stores and how it changes when its interpolation or tangent mode does.
 * Weights and velocities are kept in whole steps of 1 / 9999, and data that belongs to one kind of
 * key must not be taken for that of another. Most tests edit a lone key and read it back, while
 * the one on constant keys evaluates a whole curve.
 */
#include "tests/kfcurve/curves.h"

#include <gtest/gtest.h>

using namespace ozaplugins_200602_KFCurve;

TEST(KFCurveKey, KeepsWeightsAndVelocitiesWithFourDecimals) {
    // Weights are held between 1 and 9899 steps, so 0 and 1 can't be stored as such. Velocities
    // may be negative and stop at 32767, the greatest 16-bit number. For -0.5 the exact count is
    // -4999.5, of which -4999 is kept.
    const struct {
        EKFCurveDataIndex Word;
        float Stored;
        int Read; // in 1 / 9999
    } cases[] = {
        {eKFCurveRightWeight, 0.0f, 1},
        {eKFCurveRightWeight, 1.0f, 9899},
        {eKFCurveNextLeftWeight, kDefaultWeight, 3333},
        {eKFCurveRightVelocity, -0.5f, -4999},
        {eKFCurveNextLeftVelocity, 100.0f, 32767},
    };
    KFCurveKey key;
    for (const auto& entry : cases) {
        key.SetDataDouble(entry.Word, entry.Stored);
        EXPECT_EQ(key.GetDataDouble(entry.Word), entry.Read / 9999.0f) << entry.Stored;
    }
}

TEST(KFCurveKey, StoresWhatItReadWithoutDrift) {
    KFCurveKey key;
    for (int number = 1; number < 9899; ++number) {
        // The float quotient can lie just below its step. If storing simply cut it off, a weight
        // would lose a step each time it is read and written back.
        key.SetDataDouble(eKFCurveRightWeight, number / 9999.0f);
        ASSERT_EQ(key.GetDataDouble(eKFCurveRightWeight), number / 9999.0f);
    }
}

TEST(KFCurveKey, StartsCubicWithDefaultWeightsAndKeepsThemWhileCubic) {
    KFCurveKey key;
    // A linear key has no use for these weights, so they must not show up once it turns cubic.
    // Setting cubic on a key that is cubic already, as below, keeps them.
    key.Set(KTime(0), 1.0f, kCurveLinear, 0, 0.0f, 0.0f, kWeightedAll, 0.5f, 0.5f);
    key.SetInterpolation(kCurveCubic);
    EXPECT_EQ(key.GetTangeantWeightMode(), 0u);
    EXPECT_EQ(key.GetDataDouble(eKFCurveRightWeight), kDefaultWeight);

    key.SetTangeantWeightMode(kWeightedRight, kWeightedRight);
    key.SetDataDouble(eKFCurveRightWeight, 0.25f);
    key.SetInterpolation(kCurveCubic);
    EXPECT_EQ(key.GetTangeantWeightMode(), kWeightedRight);
    EXPECT_NEAR(key.GetDataDouble(eKFCurveRightWeight), 0.25f, 0.0001f);
}

TEST(KFCurveKey, NeverReadsTheBiasOfATCBKeyAsWeights) {
    KFCurveKey key;
    key.Set(KTime(0), 1.0f, kCurveCubic, kTangeantUser, 2.0f, 3.0f, kWeightedAll, 0.5f, 0.5f);
    key.SetTCB(KTime(0), 1.0f, 0.1f, 0.2f, 0.3f);
    EXPECT_EQ(key.GetDataFloat(eKFCurveBias), 0.3f);

    // The weights of 0.5 set before the TCB amounts do not come back either: the key leaves TCB
    // with the default weights and no weight mode.
    key.SetTangeantMode(kTangeantUser);
    EXPECT_EQ(key.GetTangeantWeightMode(), 0u);
    EXPECT_EQ(key.GetDataDouble(eKFCurveRightWeight), kDefaultWeight);
}

TEST(KFCurveKey, ScalesOnlySlopes) {
    for (const unsigned mode : {kTangeantAuto, kTangeantAutoBreak, kTangeantUser, kTangeantUserBreak}) {
        KFCurveKey key;
        key.Set(KTime(0), 1.0f, kCurveCubic, mode, 2.0f, 3.0f);
        key.MultTangeant(2.0f);
        // Only modes with the user bit hold slopes of their own: there 2 and 3 are doubled to 4
        // and 6. Numbers stored with an automatic mode stay as they are.
        EXPECT_EQ(key.GetDataFloat(eKFCurveRightWord), mode & kTangeantUser ? 4.0f : 2.0f);
        EXPECT_EQ(key.GetDataFloat(eKFCurveNextLeftWord), mode & kTangeantUser ? 6.0f : 3.0f);
    }
}

TEST(KFCurveKey, HoldsItsOwnValueUnlessToldOtherwise) {
    // Makes an edit that leaves a constant key before 1.5 and returns what is held there: 2 is
    // that key's own value, 3 that of the key after it. Giving a constant key a tangent mode must
    // not switch it to the next value.
    const auto getHeldValue = [](void (*edit)(KFCurve & curve)) {
        KFCurve curve;
        AddKeys(curve, {{0, 1}, {1, 2}, {2, 3}});
        edit(curve);
        return curve.Evaluate(Seconds(1.5));
    };
    EXPECT_EQ(getHeldValue([](KFCurve& curve) { curve.KeySet(1, Seconds(1), 2, kCurveConstant); }), 2);
    EXPECT_EQ(getHeldValue([](KFCurve& curve) { curve.KeySetInterpolation(1, kCurveConstant); }), 2);
    EXPECT_EQ(getHeldValue([](KFCurve& curve) {
                  curve.KeyTangeantSetInterpolation(false, kCurveConstant);
                  curve.KeyTangeantSetMode(false, kTangeantAuto);
              }),
              2);
    EXPECT_EQ(getHeldValue([](KFCurve& curve) {
                  curve.CandidateSet(Seconds(1.25), 2);
                  curve.CandidateKey(nullptr, kCurveConstant);
              }),
              2);
    EXPECT_EQ(
        getHeldValue([](KFCurve& curve) { curve.KeySet(1, Seconds(1), 2, kCurveConstant, kConstantNext); }),
        3);
}

TEST(KFCurveKey, BecomesSmoothWhenItHasHadNoTangents) {
    KFCurveKey key;
    for (const unsigned former : {kCurveLinear, kCurveConstant}) {
        // The constant key also carries the flag for holding the next value, which must not be
        // read as a tangent mode afterwards.
        key.Set(KTime(0), 1, former, former == kCurveConstant ? kConstantNext : 0, 0, 0);
        key.SetInterpolation(kCurveCubic);
        EXPECT_EQ(key.GetTangeantMode(), kTangeantAuto);
    }
}
