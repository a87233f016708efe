/*
 * Checks the filter that rewrites the X, Y and Z angles of a rotation so that each key lies close
 * to the one before it, without changing the orientation at the keys. It may add whole turns or
 * take the second form of the same orientation, X + 180, 180 - Y, Z + 180. The three curves have
 * to be handled together, so they first get keys at common times. The tests go through the values,
 * the time span, the optional path test, refusals, and then the tangents, which have to fit the
 * new values.
 */
#include "kfcurve/kfcurvefilterunroll.h"

#include "kfcurve/kfcurveglobal.h"
#include "tests/kfcurve/rotations.h"

#include <cmath>
#include <gmock/gmock.h>
#include <limits>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;
using testing::DoubleNear;
using testing::Pointwise;

TEST(KFCurveFilterUnroll, FollowsTheKeyBefore) {
    // In the first case -170 becomes 190, only 20 away from 170. In the second, -170, 180, 180 is
    // the second form of 10, 0, 0: -170 + 180 = 10, 180 - 180 = 0, and 180 + 180 is a whole turn.
    // In the third, the first key has none before it and is itself brought from 370 to 10.
    const struct {
        std::vector<Angles> Keys, Unrolled;
        int Order;
    } cases[] = {
        {{{0, 0, 170}, {0, 0, -170}, {0, 0, 150}}, {{0, 0, 170}, {0, 0, 190}, {0, 0, 150}}, 0},
        {{{10, 0, 0}, {-170, 180, 180}}, {{10, 0, 0}, {10, 0, 0}}, 0},
        {{{370, 0, 0}, {20, 0, 0}}, {{10, 0, 0}, {20, 0, 0}}, 0},
        // Of spherical angles, only that about X takes whole turns.
        {{{170, 0, 350}, {-170, 350, 0}}, {{170, 0, 350}, {190, 350, 0}}, 12},
        // What can't be followed, is passed over.
        {{{0, 0, 170}, {0, 1e30, 0}, {0, 0, -170}}, {{0, 0, 170}, {0, 1e30f, 0}, {0, 0, 190}}, 0},
    };
    for (const auto& [keys, unrolled, order] : cases) {
        std::vector<std::pair<double, Angles>> timedKeys;
        // The size is read before the new entry goes in, so the keys get the seconds 0, 1, 2 and
        // so on.
        for (const Angles& key : keys)
            timedKeys.emplace_back(timedKeys.size(), key);
        const KFCurveNodeOwner node = CreateRotation(timedKeys);
        node->SetRotationOrder(order);
        EXPECT_TRUE(KFCurveFilterUnroll().Apply(*node, true));
        for (int axis = 0; axis < 3; ++axis) {
            std::vector<double> expected;
            for (const Angles& angles : unrolled)
                expected.push_back(angles[axis]);
            // Curves store their values as floats, so the angles are compared with a tolerance.
            EXPECT_THAT(GetKeyValues(*node, axis), Pointwise(DoubleNear(1e-4), expected));
        }
    }
}

TEST(KFCurveFilterUnroll, WorksOnThreeCurvesWithKeysAtDifferentTimes) {
    KFCurve x, y, z;
    KFCurve* curves[] = {&x, &y, &z};
    AddKeys(x, {{0, 0, kCurveLinear}, {2, 20}});
    // Together the curves have keys at 0, 1, 1.01 and 2. Each one ends up with all four, even Y,
    // which starts without a key, and X reads 10 at second 1 from its line between 0 and 20.
    AddKeys(z, {{0, 170, kCurveLinear}, {1, 179, kCurveLinear}, {1.01, -179, kCurveLinear}, {2, -170}});
    KFCurveFilterUnroll filter;
    EXPECT_TRUE(filter.Apply(curves, 3));
    for (const KFCurve* curve : curves)
        ASSERT_EQ(curve->KeyGetCount(), 4);
    EXPECT_NEAR(x.KeyGetValue(1), 10, 1e-4);
    // The turns add up along the keys: -179 becomes 181, and -170 follows that to 190.
    EXPECT_EQ(z.KeyGetValue(3), 190);
    EXPECT_FALSE(filter.Apply(curves, 2));
}

TEST(KFCurveFilterUnroll, ChangesOnlyItsTimeSpan) {
    const KFCurveNodeOwner node =
        CreateRotation({{0, {0, 0, 730}}, {1, {0, 0, 10}}, {2, {0, 0, 380}}, {3, {0, 0, 30}}});
    KFCurveFilterUnroll filter;
    // Only the key at 1 lies in this span. As the first one there it does not follow the 730
    // before it, and the 380 behind the span is not pulled to 20.
    filter.SetStartTime(Seconds(1));
    filter.SetStopTime(Seconds(1.5));
    EXPECT_TRUE(filter.Apply(*node, true));
    EXPECT_THAT(GetKeyValues(*node, 2), testing::ElementsAre(730, 10, 380, 30));

    // Where the keys in the span take the other form of their angles, those behind it go on from them.
    const Angles angles = {-100, 40, 150};
    const KFCurveNodeOwner still = CreateRotation({{0, angles}, {1, angles}, {2, angles}});
    filter.Reset();
    // The keys at 0 and 1 lie in the span and change to the second form: -100 + 180 = 80 and 180 -
    // 40 = 140. The key at 2 has to change with them although it lies behind the stop, or the
    // curves would jump between two forms of one orientation.
    filter.SetStopTime(Seconds(1.75));
    EXPECT_TRUE(filter.Apply(*still, true));
    EXPECT_THAT(GetKeyValues(*still, 0), testing::ElementsAre(80, 80, 80));
    EXPECT_THAT(GetKeyValues(*still, 1), testing::ElementsAre(140, 140, 140));
}

TEST(KFCurveFilterUnroll, TellsDetoursFromTheShortestWay) {
    const auto getQuality = [](KgeRVector from, KgeRVector to) {
        return KFCurveFilterUnroll::InterpolationQualityFactor(from, to);
    };
    // A direct turn scores 1, a full turn that ends where it began scores 0, and equal angles,
    // which have no way between them, get the special value 100.
    EXPECT_NEAR(getQuality({0, 0, 0}, {0, 0, 90}), 1, 1e-9);
    EXPECT_NEAR(getQuality({0, 0, 0}, {0, 0, 360}), 0, 1e-9);
    EXPECT_EQ(getQuality({1, 2, 3}, {1, 2, 3}), 100);

    // Next to each other, X and Z undo each other when Y is near 90: the angles make a detour there, and the
    // last key does not follow them.
    KFCURVE_SetRotationFilterUnrollTestForPath(true);
    // The filter takes the global setting when it is constructed. Setting that back afterwards
    // does not reach this filter, and keeps the change from leaking into other tests.
    KFCurveFilterUnroll filter;
    KFCURVE_SetRotationFilterUnrollTestForPath(false);
    EXPECT_TRUE(filter.GetTestForPath());
    for (const bool test : {true, false}) {
        filter.SetTestForPath(test);
        // The second form of the last key is 180, 180, 85. Its Z is only 3 away from the 88 before
        // it, where -95 is 183 away, so without the path test the filter takes 85.
        const KFCurveNodeOwner node = CreateRotation({{0, {0, 85, 0}}, {1, {88, 85, 88}}, {2, {0, 0, -95}}});
        EXPECT_TRUE(filter.Apply(*node, true));
        EXPECT_NEAR(GetKeyValues(*node, 2)[2], test ? -95 : 85, 1e-3);
    }
}

TEST(KFCurveFilterUnroll, RefusesOtherNodes) {
    KFCurveFilterUnroll filter;
    EXPECT_FALSE(filter.DoUnroll(nullptr));
    const KFCurveNodeOwner keyless = CreateRotation({});
    // The only key sits on a nested node, which does not count as a key of the rotation itself.
    keyless->Get(0)->FindOrCreate("Nested")->FCurveGet()->KeyAdd(KTime(0));
    EXPECT_FALSE(filter.Apply(*keyless, true));
    EXPECT_EQ(filter.GetLastErrorID(), 0);

    const KFCurveNodeOwner node = CreateRotation({{0, {0, 0, 170}}, {1, {0, 0, -170}}});
    node->SetLayerType(KFCL_ADD, nullptr);
    EXPECT_FALSE(filter.Apply(*node, true));
    EXPECT_EQ(filter.GetLastErrorID(), 2);
    node->SetLayerType(KFCL_EULER_XYZ, nullptr);
    // Without a curve for Y the orientation is not complete. The filter must refuse before it
    // writes to Z, which keeps its -170.
    node->Get(1)->FCurveSet(nullptr, true);
    EXPECT_FALSE(filter.Apply(*node, true));
    EXPECT_EQ(GetKeyValues(*node, 2)[1], -170);
}

TEST(KFCurveFilterUnroll, ClosedJumpsLeaveNoTraceInTheTangents) {
    // With and without a key that another angle has in between.
    for (const unsigned tangeants : {kTangeantAuto, kTangeantTCB}) {
        for (const bool hasKeyBetween : {true, false}) {
            const KFCurveNodeOwner node = CreateRotation({});
            AddKeys(*node->Get(0)->FCurveGet(), {{0, 0}, {4, 0}});
            AddKeys(*node->Get(1)->FCurveGet(), {{0, 0}, {4, 0}});
            // The extra key gives X a time that Z lacks, so Z gets a sixth key at 1.5. That one
            // has to lie on the line too, at 160.
            if (hasKeyBetween)
                node->Get(0)->FCurveGet()->KeyInsertValue(Seconds(1.5), 0);
            KFCurve& z = *node->Get(2)->FCurveGet();
            for (const auto& [second, angle] : {std::pair(0, 130), {1, 150}, {2, 170}, {3, -170}, {4, -150}})
                AddKeys(z, {{double(second), float(angle), kCurveCubic, tangeants}});
            EXPECT_TRUE(KFCurveFilterUnroll().Apply(*node, true));
            EXPECT_EQ(z.KeyGetCount(), 5 + hasKeyBetween);
            // Unrolled, the angles are 130, 150, 170, 190 and 210, a straight line. Tangents still
            // shaped by the old jump from 170 to -170 would bend it between the keys, which is why
            // times off the keys are compared as well.
            for (double time = 0; time <= 4; time += 0.125)
                EXPECT_NEAR(z.Evaluate(Seconds(time)), 130 + 20 * time, 1e-3) << time << ' ' << tangeants;
        }
    }
}

TEST(KFCurveFilterUnroll, KeysAFewTicksApartAreOne) {
    const KFCurveNodeOwner node = CreateRotation(
        {{0, {0, 0, 130}}, {1, {0, 0, 150}}, {2, {0, 0, 170}}, {3, {0, 0, -170}}, {4, {0, 0, -150}}});
    for (int axis = 0; axis < 3; ++axis)
        for (int key = 4; key >= 0; --key)
            node->Get(axis)->FCurveGet()->KeySetTime(key, Seconds(key) + KTime((axis + key) % 3));
    EXPECT_TRUE(KFCurveFilterUnroll().Apply(*node, true));
    for (int axis = 0; axis < 3; ++axis)
        EXPECT_EQ(node->Get(axis)->FCurveGet()->KeyGetCount(), 5);
    for (double time = 0; time <= 4; time += 0.125)
        EXPECT_NEAR(node->Get(2)->FCurveGet()->Evaluate(Seconds(time)), 130 + 20 * time, 1e-3) << time;

    // At the end of time, too, where one curve has a key more.
    const KFCurveNodeOwner longer = CreateRotation({});
    for (int axis = 0; axis < 3; ++axis)
        for (int key = 0; key < 32; ++key)
            longer->Get(axis)->FCurveGet()->KeyAppendFast(Seconds(key), 0);
    // X and Y have no key at this time and get one, which makes 33. The time is so close to the
    // greatest one that arithmetic on it must not run past the end.
    longer->Get(2)->FCurveGet()->KeyAppendFast(kPlusInfinity - KTime(5), 0);
    EXPECT_TRUE(KFCurveFilterUnroll().Apply(*longer, true));
    EXPECT_EQ(longer->Get(0)->FCurveGet()->KeyGetCount(), 33);
}

TEST(KFCurveFilterUnroll, ClosedJumpsLeaveTCBKeysTheirAmounts) {
    const KFCurveNodeOwner node = CreateRotation({{0, {0, 0, 0}}, {4, {0, 0, 0}}});
    KFCurve& z = *node->Get(2)->FCurveGet();
    KFCurve smooth;
    for (int second = 0; second <= 4; ++second) {
        const float angle = 150.0f + 10 * second * second;
        // Both curves get the angles 150, 160, 190, 240 and 310, but in z those above 180 are
        // written a turn lower, as -170, -120 and -50. Once unrolled, z has to match the smooth
        // curve between the keys too, which needs the tension, continuity and bias of each key to
        // be kept.
        for (KFCurve* curve : {&z, &smooth})
            curve->KeySetTCB(second, Seconds(second), curve == &z && angle > 180 ? angle - 360 : angle, 0.25f,
                             -0.5f, 0.75f);
    }
    EXPECT_TRUE(KFCurveFilterUnroll().Apply(*node, true));
    for (double time = 0; time <= 4; time += 0.125)
        EXPECT_NEAR(z.Evaluate(Seconds(time)), smooth.Evaluate(Seconds(time)), 1e-3) << time;
}

TEST(KFCurveFilterUnroll, MirroredAnglesHaveMirroredSlopes) {
    // The same turn in both forms, with slopes of its own.
    const KFCurveNodeOwner node = CreateRotation({});
    // From second 1 on, the second form is nearer to the first key: 180, 150, 180 becomes 0, 30,
    // 0, close to 0, 10, 0.
    for (const int axis : {0, 2})
        AddKeys(*node->Get(axis)->FCurveGet(), {{0, 0}, {1, 180}, {2, 180}, {3, 180}});
    KFCurve& y = *node->Get(1)->FCurveGet();
    AddKeys(y, {{0, 10, kCurveCubic, kTangeantUser, 30, 0},
                {1, 150, kCurveCubic, kTangeantUser, -20, 15},
                {2, 140, kCurveCubic, kTangeantUser, 15, 5},
                {3, 160, kCurveCubic, kTangeantUser, 5}});
    // The filter overwrites y, so its former shape has to be copied before.
    KFCurve former;
    former.CopyFrom(y);
    EXPECT_TRUE(KFCurveFilterUnroll().Apply(*node, true));
    // Y becomes 180 - Y, so its slopes have to change sign: 15 turns into -15. Before second 1 the
    // curve runs from an unchanged key to a mirrored one and has no mirror image to compare with.
    for (double time = 1; time <= 3; time += 0.125)
        EXPECT_NEAR(y.Evaluate(Seconds(time)), 180 - former.Evaluate(Seconds(time)), 1e-3) << time;
}
