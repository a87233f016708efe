/*
 * Checks the candidate of a curve, a value held at one time apart from the keys until CandidateKey
 * turns it into a key. A candidate comes from CandidateSet, or from CandidateEvaluate, which takes
 * the value of the curve itself. CandidateKey then adds a key or changes one close by, and its
 * mode, continuity and override arguments decide the tangents. The tests compare the curve before
 * and after, both at the new key and away from it.
 */
#include "tests/kfcurve/curves.h"

#include <gtest/gtest.h>

using namespace ozaplugins_200602_KFCurve;

TEST(KFCurveCandidates, LiveUntilTheKeysChange) {
    KFCurve curve;
    EXPECT_FALSE(curve.CandidateKey());
    AddKeys(curve, {{0, 0, kCurveLinear}, {1, 10, kCurveLinear}});
    // Without a candidate this gives the value of the curve, halfway between 0 and 10. After
    // CandidateSet it gives 7 for the same time, while Evaluate goes on reading the keys alone.
    EXPECT_EQ(curve.CandidateEvaluate(Seconds(0.5)), 5.0f);
    curve.CandidateSet(Seconds(0.5), 7.0);
    EXPECT_EQ(curve.CandidateEvaluate(Seconds(0.5)), 7.0f);
    EXPECT_EQ(curve.Evaluate(Seconds(0.5)), 5.0f);
    // A candidate belongs to the keys it was made for, so appending one drops it.
    curve.KeyAppendFast(Seconds(2), 0.0f);
    EXPECT_FALSE(curve.IsCandidate());
}

TEST(KFCurveCandidates, KeepTheShapeWhenTheyAreInserted) {
    constexpr unsigned kModes[] = {kTangeantAuto, kTangeantAutoBreak, kTangeantUser, kTangeantUserBreak,
                                   kTangeantTCB};
    for (const unsigned neighbours : kModes) {
        for (const unsigned mode : kModes) {
            for (const bool isWeighted : {false, true}) {
                // TCB keys have no weights, and no room for the second slope of a broken key after them.
                const bool hasTCB = neighbours == kTangeantTCB || mode == kTangeantTCB;
                // Leaves out the pairs that the keys cannot store, so the loops cover the
                // remaining mixes of old and new modes.
                if (hasTCB && (isWeighted || ((neighbours | mode) & kTangeantBreak)))
                    continue;
                KFCurve curve;
                AddKeys(curve,
                        {{0, 0}, {1, 3, kCurveCubic, neighbours}, {2, 5, kCurveCubic, neighbours}, {3, -4}});
                // The weights lie on the two sides of the segment from 1 to 2 seconds, the one
                // that the new key at 1.3 splits.
                if (isWeighted) {
                    curve.KeySetRightTangeantWeight(1, 0.6f);
                    curve.KeySetLeftTangeantWeight(2, 0.2f);
                }
                KFCurve inserted;
                inserted.CopyFrom(curve);
                // Makes a candidate of the curve's own value at 1.3 seconds, so the key to be
                // inserted lies on the curve already and only its tangents could bend the shape.
                inserted.CandidateEvaluate(Seconds(1.3));
                ASSERT_TRUE(
                    inserted.CandidateKey(nullptr, kCurveCubic, static_cast<int>(mode), kContinuityInsert));
                ASSERT_EQ(inserted.KeyGetCount(), 5);
                // Samples all three segments, since a new key can also disturb the tangents of its
                // neighbours and so the segments beyond them.
                for (double seconds = 0; seconds <= 3; seconds += 0.05)
                    EXPECT_NEAR(inserted.Evaluate(Seconds(seconds)), curve.Evaluate(Seconds(seconds)), 2e-3)
                        << neighbours << " " << mode << " " << isWeighted << " at " << seconds;
            }
        }
    }
}

TEST(KFCurveCandidates, ChangeTheKeyThatTheyLieOn) {
    KFCurve curve;
    AddKeys(curve, {{0, 0}, {1, 1, kCurveCubic, kTangeantUserBreak, 3, 4}, {2, 4}});
    const int insert = kContinuityInsert;
    // Key 1 already lies at exactly 1 second, so there is nothing to insert and the call returns
    // false.
    EXPECT_FALSE(curve.CandidateKey(nullptr, kCurveCubic, kTangeantAuto, insert, false, Seconds(1)));

    // The candidate is 0.01 seconds from key 1 and within the threshold of 0.1, so the key moves
    // to it and takes the value 9 instead of a fourth key appearing. As the override argument is
    // false, the key keeps its own tangents, here the right slope of 3, although kTangeantAuto is
    // passed.
    curve.CandidateSet(Seconds(1.01), 9.0);
    EXPECT_TRUE(curve.CandidateKey(nullptr, kCurveCubic, kTangeantAuto, kContinuitySmooth, false,
                                   kPlusInfinity, 0.1));
    EXPECT_EQ(curve.KeyGetCount(), 3);
    EXPECT_EQ(curve.KeyGetValue(1), 9.0f);
    EXPECT_EQ(curve.KeyGetTime(1), Seconds(1.01));
    EXPECT_EQ(curve.KeyGetRightDerivative(1), 3.0f);

    curve.CandidateSet(Seconds(1.01), 8.0);
    // With the override set, the key takes the interpolation that is passed. It lies at 1.01 by
    // now, the time of the candidate, so no threshold is needed.
    EXPECT_TRUE(curve.CandidateKey(nullptr, kCurveLinear, 0, kContinuitySmooth, true));
    EXPECT_EQ(curve.KeyGetInterpolation(1), kCurveLinear);
}

TEST(KFCurveCandidates, BecomeFlatKeysWhenAsked) {
    for (const unsigned mode : {kTangeantAuto, kTangeantUser, kTangeantTCB}) {
        for (const int continuity : {kContinuityFlat, kContinuityBreak}) {
            KFCurve curve;
            AddKeys(curve, {{0, 0, kCurveCubic, kTangeantUser}, {2, 4, kCurveCubic, kTangeantUser}});
            // The new key at (1, 1) lies between (0, 0) and (2, 4), so its chords have the slopes
            // 1 on the left and 3 on the right.
            curve.CandidateSet(Seconds(1), 1.0);
            curve.CandidateKey(nullptr, kCurveCubic, static_cast<int>(mode), continuity);
            // User tangents become flat with either continuity, TCB tangents only with
            // kContinuityFlat.
            if (mode == kTangeantUser || (mode == kTangeantTCB && continuity == kContinuityFlat)) {
                EXPECT_EQ(curve.KeyGetRightDerivative(1), 0.0f);
                EXPECT_EQ(curve.KeyGetLeftDerivative(1), 0.0f);
            } else {
                // The tangents follow their own chords instead.
                EXPECT_FLOAT_EQ(curve.KeyGetLeftDerivative(1), 1.0f);
                EXPECT_FLOAT_EQ(curve.KeyGetRightDerivative(1), 3.0f);
            }
        }
    }
}

TEST(KFCurveCandidates, LeaveTheRestOfTheCurveAlone) {
    KFCurve curve;
    AddKeys(curve, {{0, 0}, {1, 3}, {2, 5, kCurveCubic, kTangeantUserBreak, 7, 0}, {3, -4}});
    // Taken before the insertion, which moves the key at 2 seconds from index 2 to 3. The segment
    // after that key depends on its right slope of 7, which has to stay with it, so the later
    // comparison is exact.
    const float after = curve.Evaluate(Seconds(2.5));
    curve.CandidateSet(Seconds(1.5), 20.0);
    curve.CandidateKey(nullptr, kCurveCubic, kTangeantUser);
    EXPECT_EQ(curve.Evaluate(Seconds(1.5)), 20.0f);
    EXPECT_EQ(curve.Evaluate(Seconds(2.5)), after);
}
