/*
 * Checks the calls that copy, delete, insert or replace a span of a curve, mostly by the keys that
 * are left afterwards. AddUserKeys builds source and target with different values and slopes,
 * GetKeys lists the result as pairs of seconds and value, and the derivatives at the seams show
 * whose tangents survived.
 */
#include "tests/kfcurve/curves.h"

#include <gmock/gmock.h>

#include <vector>

using namespace ozaplugins_200602_KFCurve;
using testing::ElementsAre;
using testing::Pair;

namespace {

std::vector<std::pair<double, float>> GetKeys(const KFCurve& curve) {
    std::vector<std::pair<double, float>> keys;
    for (int index = 0; index < curve.KeyGetCount(); ++index)
        keys.emplace_back(curve.KeyGetTime(index).GetSecondDouble(), curve.KeyGetValue(index));
    return keys;
}

// Appends keys one second apart, all with one value and one slope. The slope need not fit the flat
// run of values, which lets a derivative tell which curve a tangent came from.
void AddUserKeys(KFCurve& curve, double first, int count, float value, float slope) {
    for (int key = 0; key < count; ++key)
        curve.KeySet(curve.KeyGetCount(), Seconds(first + key), value, kCurveCubic, kTangeantUser, slope,
                     slope);
}

} // namespace

TEST(KFCurveSpans, CopiesACurve) {
    KFCurve source;
    AddUserKeys(source, 0, 40, 2.0f, 3.0f);
    source.SetValue(9.0f);
    source.SetPostExtrapolation(kExtrapolationMirror);

    KFCurve copy;
    // More keys than the source has, so that any left over would show.
    AddUserKeys(copy, 0, 100, 1.0f, 0.0f);
    copy.CopyFrom(source);
    EXPECT_EQ(GetKeys(copy), GetKeys(source));
    EXPECT_EQ(copy.KeyGetRightDerivative(20), 3.0f);
    copy.CopyFrom(source, false);
    EXPECT_EQ(copy.KeyGetCount(), 0);
    EXPECT_EQ(copy.GetValue(), 9.0f);
    EXPECT_EQ(copy.GetPostExtrapolation(), kExtrapolationMirror);
    source.CopyFrom(KFCurve());
    EXPECT_EQ(source.KeyGetCount(), 0);

    AddKeys(source, {{0, 0}, {1, 1}, {2, 2}, {3, 3}});
    // The key at the stop belongs to the copy, and no key is made at 0.5. The caller has to
    // release the result with Destroy.
    KFCurve* part = source.Copy(Seconds(0.5), Seconds(2));
    EXPECT_THAT(GetKeys(*part), ElementsAre(Pair(1, 1), Pair(2, 2)));
    part->Destroy();
}

TEST(KFCurveSpans, DeletesBetweenTwoTimes) {
    // Keys lie at 0 to 4, and those exactly at the two times stay: from 1 to 3 only the key at 2
    // goes. With the stop before the start nothing goes, yet the call returns true.
    const struct {
        KTime Start, Stop;
        int Left;
    } cases[] = {{Seconds(1), Seconds(3), 4},
                 {Seconds(0.5), Seconds(3.5), 2},
                 {Seconds(1.2), Seconds(1.8), 5},
                 {kMinusInfinity, kPlusInfinity, 0},
                 {Seconds(3), Seconds(1), 5}};
    for (const auto& entry : cases) {
        KFCurve curve;
        AddUserKeys(curve, 0, 5, 4.0f, 1.0f);
        EXPECT_TRUE(curve.Delete(entry.Start, entry.Stop));
        EXPECT_EQ(curve.KeyGetCount(), entry.Left);
        // A curve that loses all its keys takes over their value as its default.
        EXPECT_EQ(curve.GetValue(), entry.Left == 0 ? 4.0f : 0.0f);
    }
    EXPECT_FALSE(KFCurve().Delete(kMinusInfinity, kPlusInfinity));
}

TEST(KFCurveSpans, InsertsTheKeysOfAnotherCurve) {
    KFCurve source;
    AddUserKeys(source, 10, 2, 7.0f, 5.0f);
    source.KeySetRightTangeantWeight(0, 0.5f);
    KFCurve curve;
    AddUserKeys(curve, 0, 3, 1.0f, 2.0f);

    curve.Insert(&source, Seconds(0.25), 4.0f);
    EXPECT_THAT(GetKeys(curve),
                ElementsAre(Pair(0, 1), Pair(0.25, 7), Pair(1, 1), Pair(1.25, 7), Pair(2, 1)));
    // Entry 0 isn't read. The first inserted key arrives with the 4 given to Insert, the second
    // with 5 from the source, and the curve's own keys with their old 2.
    const float arriving[] = {2, 4, 2, 5, 2};
    for (int index = 1; index < 5; ++index)
        EXPECT_EQ(curve.KeyGetLeftDerivative(index), arriving[index]) << index;

    curve.Insert(&source, Seconds(20), 6.0f);
    ASSERT_EQ(curve.KeyGetCount(), 7);
    EXPECT_EQ(curve.KeyGetTime(6), Seconds(21));
    EXPECT_EQ(curve.KeyGetLeftDerivative(5), 6.0f);
}

TEST(KFCurveSpans, ReplacesASpanAndKeepsTheSlopesAtItsSeams) {
    KFCurve source;
    AddUserKeys(source, 1, 3, 7.0f, 5.0f);
    KFCurve curve;
    AddUserKeys(curve, 0, 5, 1.0f, 2.0f);
    curve.Replace(&source, Seconds(1), Seconds(2), true);
    EXPECT_THAT(GetKeys(curve), ElementsAre(Pair(0, 1), Pair(1, 7), Pair(2, 7), Pair(3, 1), Pair(4, 1)));
    // The keys at the ends have the source's value but keep the curve's slope of 2 on their outer
    // sides.
    EXPECT_EQ(curve.KeyGetLeftDerivative(1), 2.0f);
    EXPECT_EQ(curve.KeyGetRightDerivative(2), 2.0f);
    EXPECT_EQ(curve.KeyGetLeftDerivative(3), 2.0f);

    // The whole source, moved.
    curve.Replace(&source, kMinusInfinity, kPlusInfinity, true, false, Seconds(2));
    // Moved by 2 seconds, the source's keys lie at 3, 4 and 5. The open ends reach no further than
    // these, so the keys at 0 to 2 stay.
    EXPECT_THAT(GetKeys(curve),
                ElementsAre(Pair(0, 1), Pair(1, 7), Pair(2, 7), Pair(3, 7), Pair(4, 7), Pair(5, 7)));
    EXPECT_EQ(curve.KeyGetRightDerivative(4), 5.0f);
}

TEST(KFCurveSpans, FillsASpanWithTheDefaultValueOfAnEmptySource) {
    KFCurve source;
    source.SetValue(20.0f);
    for (const unsigned interpolation : {kCurveConstant, kCurveLinear, kCurveCubic}) {
        KFCurve before, curve;
        AddKeys(before, {{0, 0, interpolation}, {1, 10, interpolation}, {2, 0, interpolation}, {3, 5}});
        curve.CopyFrom(before);
        curve.Replace(&source, Seconds(0.5), Seconds(1.5), true, true);
        // Samples 5 and 15 are the ends of the span and belong to it.
        for (int sample = 0; sample <= 30; ++sample) {
            const KTime time = Seconds(sample / 10.0);
            const bool isInside = sample >= 5 && sample <= 15;
            EXPECT_NEAR(curve.Evaluate(time), isInside ? 20.0f : before.Evaluate(time), 1e-4)
                << interpolation << " at " << sample;
        }
    }

    // An open end gets no key.
    KFCurve curve;
    AddUserKeys(curve, 0, 5, 1.0f, 0.0f);
    curve.Replace(&source, Seconds(2.5), kPlusInfinity, true, true);
    EXPECT_EQ(curve.KeyGetCount(), 5);
    EXPECT_EQ(curve.Evaluate(Seconds(100)), 20.0f);
    EXPECT_EQ(curve.Evaluate(Seconds(2)), 1.0f);
    curve.Replace(&source, kMinusInfinity, kPlusInfinity, true, true);
    EXPECT_EQ(curve.KeyGetCount(), 0);
    EXPECT_EQ(curve.GetValue(), 20.0f);
}

TEST(KFCurveSpans, ShiftsAndMirrorsAngles) {
    KFCurve source;
    AddUserKeys(source, 1, 2, 10.0f, 5.0f);
    KFCurve curve;
    AddUserKeys(curve, 0, 4, 30.0f, 2.0f);
    curve.ReplaceForEulerXYZ(&source, Seconds(1), Seconds(2), 180.0f, 360.0f, true, false, true);
    // The source's 10 becomes 180 - 10 = 170, and the 30 behind the span becomes 30 + 360 = 390.
    // The second call mirrors what follows as well: 180 - 390 = -210, and its slope of 2 turns
    // into -2.
    EXPECT_THAT(GetKeys(curve), ElementsAre(Pair(0, 30), Pair(1, 170), Pair(2, 170), Pair(3, 390)));

    curve.ReplaceForEulerXYZ(&source, Seconds(1), Seconds(2), 0.0f, 180.0f, true, true, true);
    EXPECT_THAT(GetKeys(curve), ElementsAre(Pair(0, 30), Pair(1, -10), Pair(2, -10), Pair(3, -210)));
    EXPECT_EQ(curve.KeyGetLeftDerivative(3), -2.0f);
}

TEST(KFCurveSpans, ScalesValuesAlongTheSpan) {
    KFCurve source;
    AddUserKeys(source, 1, 3, 10.0f, 0.0f);
    KFCurve curve;
    AddUserKeys(curve, 0, 5, 30.0f, 0.0f);
    curve.ReplaceForQuaternion(&source, Seconds(1), Seconds(3), 1.0f, -1.0f, true);
    // The factor runs evenly from 1 to -1 over the span, so it is 0 at 2 seconds.
    EXPECT_THAT(GetKeys(curve), ElementsAre(Pair(0, 30), Pair(1, 10), Pair(2, 0), Pair(3, -10), Pair(4, 30)));

    // Without exact ends, the span goes on to the next key of the source. What follows keeps its tangents.
    KFCurve numbered;
    // Key n arrives at the next one with slope n + 1, so the 3 expected at key 3 is the one that
    // the old key 2 held.
    for (int key = 0; key < 5; ++key)
        AddKeys(numbered, {{double(key), 0, kCurveCubic, kTangeantUserBreak, 0, key + 1.0f}});
    numbered.ReplaceForQuaternion(&source, Seconds(1), Seconds(1.5), 1.0f, 1.0f);
    EXPECT_THAT(GetKeys(numbered), ElementsAre(Pair(0, 0), Pair(1, 10), Pair(2, 10), Pair(3, 0), Pair(4, 0)));
    EXPECT_EQ(numbered.KeyGetLeftDerivative(3), 3.0f);

    // A span without length takes the first factor.
    curve.ReplaceForQuaternion(&source, Seconds(2), Seconds(2), 2.0f, 3.0f);
    EXPECT_EQ(curve.Evaluate(Seconds(2)), 20.0f);
}
