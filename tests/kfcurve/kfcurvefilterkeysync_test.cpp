/*
 * Gives sets of curves to the key synchroniser, which inserts keys until the curves share their
 * key times, and checks that the inserted keys do not alter the shapes. NeedApply reports
 * beforehand whether there is anything to do, and the error ID then tells in what way the curves
 * differ. The other tests deal with time spans, repeated curves, neighbouring ticks and the limit
 * on the number of curves.
 */
#include "kfcurve/kfcurvefilterkeysync.h"

#include "tests/kfcurve/keytimes.h"
#include "tests/kfcurve/nodes.h"

#include <gmock/gmock.h>
#include <vector>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;
using testing::ElementsAre;

TEST(KFCurveFilterKeySync, GivesAllCurvesTheSameKeyTimesAndKeepsTheirShapes) {
    KFCurve a, b, keyless;
    AddKeys(a, {{0, 0, kCurveLinear}, {10, 10, kCurveLinear}, {20, 0}});
    AddKeys(b, {{0, 5, kCurveConstant, kConstantStandard}, {5, 7, kCurveLinear}, {20, 22}});
    keyless.SetValue(3);
    KFCurve* curves[] = {&a, &b, &keyless};

    KFCurveFilterKeySync filter;
    // The first two curves have three keys each at different times, which gives ID 3. The keyless
    // third one makes the key counts differ, which gives ID 2.
    EXPECT_TRUE(filter.NeedApply(curves, 2));
    EXPECT_EQ(filter.GetLastErrorID(), 3);
    EXPECT_TRUE(filter.NeedApply(curves, 3));
    EXPECT_EQ(filter.GetLastErrorID(), 2);

    EXPECT_TRUE(filter.Apply(curves, 3));
    for (const KFCurve* curve : curves)
        EXPECT_THAT(GetKeyTimes(*curve), ElementsAre(0, 5, 10, 20));
    for (const double time : {2.0, 5.0, 7.0, 10.0, 15.0}) {
        EXPECT_NEAR(a.Evaluate(Seconds(time)), time < 10 ? time : 20 - time, 1e-4);
        // From 5 s on the curve climbs from 7 to 22 in 15 s, one unit a second, hence time + 2.
        // Before that it is held at 5, so the new key at 10 s must continue the line and not the
        // step.
        EXPECT_NEAR(b.Evaluate(Seconds(time)), time < 5 ? 5 : time + 2, 1e-4);
        EXPECT_EQ(keyless.Evaluate(Seconds(time)), 3);
    }
    EXPECT_FALSE(filter.NeedApply(curves, 3));
    // The ID is still 2 although nothing is left to do, so it means something only together with
    // the returned value.
    EXPECT_EQ(filter.GetLastErrorID(), 2);
}

TEST(KFCurveFilterKeySync, LeavesKeysOutsideTheTimeSpanAlone) {
    KFCurve a, b;
    AddKeys(a, {{0, 0}, {10, 10}, {21, 0}});
    AddKeys(b, {{1, 5}, {5, 7}, {20, 22}});
    KFCurve* curves[] = {&a, &b};
    KFCurveFilterKeySync filter;
    // Both limits belong to the span: the key of b at 5 s and the one of a at 10 s are passed on,
    // those at 0, 1, 20 and 21 s are not.
    filter.SetStartTime(Seconds(5));
    filter.SetStopTime(Seconds(10));
    EXPECT_TRUE(filter.Apply(curves, 2));
    EXPECT_THAT(GetKeyTimes(a), ElementsAre(0, 5, 10, 21));
    EXPECT_THAT(GetKeyTimes(b), ElementsAre(1, 5, 10, 20));
}

TEST(KFCurveFilterKeySync, RepeatedCurvesKeepTheirShapeOnBothSidesOfTheSpan) {
    KFCurve a, b;
    AddKeys(a, {{0, 0, kCurveLinear}, {0.5, 1, kCurveLinear}, {2, 0}});
    a.SetPreExtrapolation(kExtrapolationRepetition);
    a.SetPreExtrapolationCount(kExtrapolationEndless);
    a.SetPostExtrapolation(kExtrapolationRepetition);
    a.SetPostExtrapolationCount(kExtrapolationEndless);
    AddKeys(b, {{-7, 0}, {9, 0}});
    for (const bool isStart : {true, false}) {
        KFCurve synchronised, other;
        synchronised.CopyFrom(a);
        other.CopyFrom(b);
        KFCurve* curves[] = {&synchronised, &other};
        KFCurveFilterKeySync filter;
        // New keys on one side lengthen the stretch between the first and last key, which is what
        // the other side repeats. The curve must still repeat its old two seconds there.
        isStart ? filter.SetStartTime(Seconds(1)) : filter.SetStopTime(Seconds(1));
        EXPECT_TRUE(filter.Apply(curves, 2));
        for (double time = -7; time <= 9; time += 0.25)
            EXPECT_NEAR(synchronised.Evaluate(Seconds(time)), a.Evaluate(Seconds(time)), 1e-5) << time;
    }

    // What one of them repeats beyond the keys of the others gets none.
    KFCurve* curves[] = {&a, &b};
    // The repetition of a is endless, so the last key of b at 9 s has to end the new keys.
    EXPECT_TRUE(KFCurveFilterKeySync().Apply(curves, 2));
    EXPECT_EQ(GetKeyTimes(a).back(), 9);
}

TEST(KFCurveFilterKeySync, SynchronisesKeysThatAreOneTickApart) {
    KFCurve a, b;
    for (int tick = 0; tick < 4; ++tick)
        (tick < 2 ? a : b).KeyAppendFast(KTime(tick), 1);
    KFCurve* curves[] = {&a, &b};
    KFCurveFilterKeySync filter;
    filter.Apply(curves, 2);
    EXPECT_EQ(a.KeyGetCount(), 4);
    EXPECT_FALSE(filter.NeedApply(curves, 2));
}

TEST(KFCurveFilterKeySync, RefusesSetsThatItCannotSynchronise) {
    KFCurveNode node("All", "All", nullptr, 0, 0);
    const auto addChildren = [&node](int count) {
        while (node.GetCount() < count)
            node.FindOrCreate(("C" + std::to_string(node.GetCount())).c_str());
        // The number of children serves as the tick, so each call below gives the first child one
        // more key at a new time.
        node.Get(0)->FCurveGet()->KeyAdd(KTime(node.GetCount()));
    };
    KFCurveFilterKeySync filter;
    addChildren(1);
    EXPECT_FALSE(filter.Apply(node, true));
    EXPECT_STREQ(filter.GetLastErrorString(), "KeySyncFilter, No key were changed by filter.");

    addChildren(20);
    // Twenty curves are still accepted: the last child gets the first one's keys at ticks 1 and
    // 20.
    EXPECT_TRUE(filter.Apply(node, true));
    EXPECT_EQ(node.Get(19)->FCurveGet()->KeyGetCount(), 2);

    addChildren(21);
    EXPECT_FALSE(filter.NeedApply(node, true));
    EXPECT_FALSE(filter.Apply(node, true));
    EXPECT_EQ(filter.GetLastErrorID(), 4);
    // The first child has three keys by now, but the refused call has passed none of them on.
    EXPECT_EQ(node.Get(19)->FCurveGet()->KeyGetCount(), 2);
}
