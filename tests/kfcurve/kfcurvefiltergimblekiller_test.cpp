/*
 * Runs the gimbal filter over three-curve rotations, which it rewrites in place, and reads the
 * result back as key times, key values or evaluated poses. The filter may give a key other angles
 * of the same pose, so the broad test compares matrices instead of angles. It also divides long
 * turns with extra keys, whose number the tests limit from above. The last two tests cover input
 * that it turns down, together with the error IDs.
 */
#include "kfcurve/kfcurvefiltergimblekiller.h"

#include "tests/kfcurve/keytimes.h"
#include "tests/kfcurve/rotations.h"

#include <algorithm>
#include <cmath>
#include <gmock/gmock.h>
#include <limits>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;

TEST(KFCurveFilterGimbleKiller, AddsKeysAlongTheShortestWay) {
    const KFCurveNodeOwner node = CreateRotation({{0, {0, 0, 0}}, {1, {0, 0, 20}}});
    EXPECT_TRUE(KFCurveFilterGimbleKiller().Apply(*node, true));
    // The turn runs at 20 degrees a second, so the new keys lie on the straight way: 0.25 s gives
    // 5 and 0.625 s gives 12.5 degrees.
    EXPECT_THAT(GetKeyTimes(*node->Get(0)->FCurveGet()),
                Pointwise(DoubleNear(1e-9), Angles{0, 0.25, 0.625, 1}));
    EXPECT_THAT(GetKeyValues(*node, 2), Pointwise(DoubleNear(0.1), Angles{0, 5, 12.5, 20}));

    // The same pose in other angles is no way at all, and close keys are never divided.
    const KFCurveNodeOwner flipped = CreateRotation({{0, {10, 0, 0}}, {1, {-170, 180, 180}}});
    EXPECT_TRUE(KFCurveFilterGimbleKiller().Apply(*flipped, true));
    // The second key is the first one with X less 180, Y mirrored to 180 - Y and Z plus 180.
    // Rewritten to the nearer angles, X stays at 10 instead of swinging through 180 degrees.
    EXPECT_THAT(GetKeyValues(*flipped, 0), Pointwise(DoubleNear(1e-4), Angles{10, 10}));
    const KFCurveNodeOwner close = CreateRotation({{0, {0, 0, 0}}, {0.0008, {0, 0, 90}}});
    EXPECT_TRUE(KFCurveFilterGimbleKiller().Apply(*close, true));
    EXPECT_THAT(GetKeyValues(*close, 2), ElementsAre(0, 90));
}

TEST(KFCurveFilterGimbleKiller, KeepsThePosesOfAllKeys) {
    for (const int order : {0, 4, 6, 10, 12}) {
        std::vector<std::pair<double, Angles>> keys;
        for (int i = 0; i < 40; ++i)
            keys.push_back({i * 0.5, {i * 77 % 360 - 180.0, i * 31 % 180 - 90.0, i * 113 % 360 - 180.0}});
        const KFCurveNodeOwner node = CreateRotation(keys);
        node->SetRotationOrder(order);
        EXPECT_TRUE(KFCurveFilterGimbleKiller().Apply(*node, true));
        const std::vector<double> times = GetKeyTimes(*node->Get(0)->FCurveGet());
        EXPECT_TRUE(std::is_sorted(times.begin(), times.end()));
        // Forty keys leave 39 gaps, so this allows about 100 keys a gap and catches a division
        // that does not settle.
        EXPECT_LT(times.size(), 4000u);

        const KKVRotationOrder rotationOrder(order);
        for (const auto& [seconds, angles] : keys) {
            double found[3];
            node->Evaluate(found, Seconds(seconds));
            KgeRMatrix expected, rotation;
            rotationOrder.V2M(expected, angles.data());
            rotationOrder.V2M(rotation, found);
            for (int row = 0; row < 3; ++row)
                ASSERT_THAT(rotation.m[row], Pointwise(DoubleNear(1e-4), expected.m[row]))
                    << order << seconds;
        }
    }
}

TEST(KFCurveFilterGimbleKiller, StepsStaySteps) {
    // Drawn by two close keys.
    const KFCurveNodeOwner node =
        CreateRotation({{0, {0, 0, 0}}, {1, {0, 0, 5}}, {3, {0, 0, 50}}, {4, {0, 0, 55}}});
    // The third key moves on all three curves, which keeps their key times equal and lets Z jump
    // from 5 to 50 within one tick.
    for (int axis = 0; axis < 3; ++axis)
        node->Get(axis)->FCurveGet()->KeySetTime(2, Seconds(1) + KTime(1));
    EXPECT_TRUE(KFCurveFilterGimbleKiller().Apply(*node, true));
    EXPECT_NEAR(node->Get(2)->FCurveGet()->Evaluate(Seconds(0.75)), 3.75, 0.1);
    // A quarter second into the three seconds from 50 to 55 gives 50 + 5 * 0.25 / 3, about 50.4.
    EXPECT_NEAR(node->Get(2)->FCurveGet()->Evaluate(Seconds(1.25)), 50.4, 0.1);

    // Held, also where another angle has keys, too.
    for (const unsigned mode : {kConstantStandard, kConstantNext}) {
        KFCurve x, y, z;
        KFCurve* curves[] = {&x, &y, &z};
        AddKeys(x, {{0, 10}, {2, 10}});
        AddKeys(z, {{0, 0, kCurveConstant, mode}, {1, 40, kCurveConstant, mode}, {2, -170}, {3, -165}});
        EXPECT_TRUE(KFCurveFilterGimbleKiller().Apply(curves, 3));
        const bool isNext = mode == kConstantNext;
        EXPECT_THAT(GetKeyTimes(z), ElementsAre(0, 1, 2, 3));
        // kConstantStandard holds a key's own value up to the next key, while kConstantNext takes
        // the next key's value at once.
        EXPECT_NEAR(z.Evaluate(Seconds(0.5)), isNext ? 40 : 0, 1e-4);
        // -170 becomes 190, which is 150 degrees from 40 instead of 210. The last key follows with
        // -165 + 360 = 195, hence 192.5 halfway.
        EXPECT_NEAR(z.Evaluate(Seconds(1.5)), isNext ? 190 : 40, 1e-4);
        EXPECT_NEAR(z.Evaluate(Seconds(2.5)), 192.5, 0.1);
    }
}

TEST(KFCurveFilterGimbleKiller, LeavesAPoseInWhichTwoAxesFallTogether) {
    // With Y at 90 degrees, X and Z turn about the same axis, so a small turn near this key can
    // need a large change of angle and tempt the filter into very many keys.
    const KFCurveNodeOwner node = CreateRotation({{0, {0, 90, 0}}, {4, {0, 45, 70}}});
    EXPECT_TRUE(KFCurveFilterGimbleKiller().Apply(*node, true));
    EXPECT_LT(GetKeyTimes(*node->Get(0)->FCurveGet()).size(), 60u);

    // The turn goes on evenly: half of it takes about half of the time.
    double angles[3];
    KgeRMatrix rotations[3];
    for (int i = 0; i < 3; ++i) {
        node->Evaluate(angles, Seconds(2 * i));
        KKVRotationOrder(0).V2M(rotations[i], angles);
    }
    const auto getAngle = [](const KgeRMatrix& from, const KgeRMatrix& to) {
        KgeRMatrix turn;
        KgeQuaternion rotation;
        // The fourth component of a unit quaternion is the cosine of half the angle, so this
        // returns half the turn. The factor drops out of the ratio below.
        return std::acos(KmRtoQ(rotation, KmRiR(turn, from, to))[3]);
    };
    EXPECT_NEAR(getAngle(rotations[0], rotations[1]) / getAngle(rotations[0], rotations[2]), 0.5, 0.05);
}

TEST(KFCurveFilterGimbleKiller, PassesOverAnglesThatNothingCanFollow) {
    for (const double bad : {std::numeric_limits<double>::quiet_NaN(), 1e30}) {
        const KFCurveNodeOwner node = CreateRotation({{0, {0, 0, bad}},
                                                      {1, {0, 0, 170}},
                                                      {2, {0, bad, 0}},
                                                      {100000, {0, 0, -185}},
                                                      {100001, {0, 0, -180}}});
        EXPECT_TRUE(KFCurveFilterGimbleKiller().Apply(*node, true));
        EXPECT_THAT(GetKeyTimes(*node->Get(0)->FCurveGet()), ElementsAre(0, 1, 2, 100000, 100001));
        const std::vector<double> z = GetKeyValues(*node, 2);
        // Counted from the last usable key at 170, -185 becomes 175 and -180 becomes 180. The bad
        // key in between is passed over.
        EXPECT_NEAR(z[3], 175, 1e-4);
        EXPECT_NEAR(z[4], 180, 1e-4);
    }
}

TEST(KFCurveFilterGimbleKiller, NeedsKeysAtTheSameTimes) {
    KFCurve x, y, z;
    KFCurve* curves[] = {&x, &y, &z};
    KFCurveFilterGimbleKiller filter;
    EXPECT_FALSE(filter.Apply(curves, 3));
    EXPECT_EQ(filter.GetLastErrorID(), 0);

    AddKeys(x, {{0, 0}, {1, 4}, {2, 0}});
    AddKeys(y, {{0, 0}, {2, 2}});
    filter.SetApplyKeySyncFilter(false);
    EXPECT_FALSE(filter.Apply(curves, 3));
    EXPECT_EQ(y.KeyGetCount(), 2);
    // Reset turns the key synchronisation on again, so the next call fills in Y and the keyless Z
    // instead of refusing them.
    filter.Reset();
    EXPECT_TRUE(filter.Apply(curves, 3));
    EXPECT_EQ(y.KeyGetCount(), 3);
    EXPECT_EQ(z.KeyGetCount(), 3);

    // Only the span is written, though all keys are compared.
    y.KeyRemove(1);
    // The key just taken from Y at 1 s lies before this start, so it is not put back.
    filter.SetStartTime(Seconds(1.5));
    EXPECT_TRUE(filter.Apply(curves, 3));
    EXPECT_EQ(y.KeyGetCount(), 2);
}

TEST(KFCurveFilterGimbleKiller, RefusesOtherNodes) {
    KFCurveFilterGimbleKiller filter;
    const KFCurveNodeOwner node = CreateRotation({{0, {0, 0, 0}}, {1, {0, 0, 20}}});
    node->SetLayerType(KFCL_ADD, nullptr);
    EXPECT_FALSE(filter.Apply(*node, true));
    EXPECT_EQ(filter.GetLastErrorID(), 3);
    // The layer type is put right first, so that the next refusal comes from the missing curve
    // alone.
    node->SetLayerType(KFCL_EULER_XYZ, nullptr);
    node->Delete(2);
    EXPECT_FALSE(filter.Apply(*node, true));
    EXPECT_EQ(filter.GetLastErrorID(), 2);
    EXPECT_EQ(GetKeyTimes(*node->Get(0)->FCurveGet()).size(), 2u);
}
