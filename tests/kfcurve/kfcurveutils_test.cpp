/*
 * Checks the helpers that compare, summarise, convert, resample and merge whole curves. Most of
 * the tests start from one curve that mixes the kinds of segments, run a helper on it, and then
 * compare either the times of the resulting keys or the values of both curves at close steps.
 * Result curves are reused between calls, so a helper has to replace the old keys, and some checks
 * rely on what the call before has left. The last error is shared by the helpers as well, so a
 * test clears it before it expects none.
 */
#include "kfcurve/kfcurveutils.h"

#include "tests/kfcurve/keytimes.h"
#include "tests/kfcurve/nodes.h"

#include <gmock/gmock.h>
#include <vector>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;
using testing::ElementsAre;

namespace {

// The step of 1/64 has an exact binary form, so adding it up does not drift and a stop on the grid
// is included. A failed ASSERT_NEAR leaves only this function, which gives one message for a bad
// span while the calling test goes on.
void ExpectSameShape(const KFCurve& a, const KFCurve& b, double start, double stop, double tolerance) {
    for (double time = start; time <= stop; time += 1.0 / 64)
        ASSERT_NEAR(a.Evaluate(Seconds(time)), b.Evaluate(Seconds(time)), tolerance) << "at " << time;
}

/// Ends of segments in many ways: slopes that break, TCB, straight and stepped ones.
void AddMixedKeys(KFCurve& curve) {
    // The last two numbers are the slope that leaves a key and the one that arrives at the next:
    // the curve leaves 0 seconds with 4 and arrives at 1 second with -6.
    AddKeys(curve, {{0, 0, kCurveCubic, kTangeantUserBreak, 4, -6},
                    {1, 3, kCurveCubic, kTangeantAuto, 0, 0},
                    {2, -2, kCurveCubic, kTangeantUserBreak, 5, 1},
                    {3, 4, kCurveLinear},
                    {4, 1, kCurveCubic, kTangeantTCB},
                    {5, 6, kCurveCubic, kTangeantUser, 2, 8},
                    {6, 7, kCurveConstant, kConstantStandard},
                    {7, 2}});
}

} // namespace

TEST(KFCurveUtils, ComparesWhatIsDrawn) {
    const auto areEqual = [](TestKey a, TestKey b) {
        KFCurve first, second;
        // The common key at 5 seconds gives the tested key a segment, without which its slopes
        // would draw nothing.
        AddKeys(first, {a, {5, 1}});
        AddKeys(second, {b, {5, 1}});
        return KFCurveUtils::CompareCurve(&first, &second);
    };
    const TestKey user{1, 2, kCurveCubic, kTangeantUser, 3, 4};
    EXPECT_TRUE(areEqual(user, user));
    EXPECT_FALSE(areEqual(user, {1, 2, kCurveCubic, kTangeantUser, 3, 4.5f}));
    EXPECT_FALSE(areEqual(user, {1, 2, kCurveCubic, kTangeantUserBreak, 3, 4}));
    EXPECT_FALSE(areEqual(user, {1, 2.5f, kCurveCubic, kTangeantUser, 3, 4}));
    EXPECT_FALSE(areEqual(user, {1.5, 2, kCurveCubic, kTangeantUser, 3, 4}));
    // A straight segment is drawn without slopes, so different ones do not make the curves
    // unequal.
    EXPECT_TRUE(areEqual({1, 2, kCurveLinear, 0, 3, 4}, {1, 2, kCurveLinear, 0, 5, 6}));

    KFCurve empty, other;
    EXPECT_TRUE(KFCurveUtils::CompareCurve(&empty, &other));
    // Without keys the default values are compared, and with no tolerance.
    other.SetValue(1e-15f);
    EXPECT_FALSE(KFCurveUtils::CompareCurve(&empty, &other));
}

TEST(KFCurveUtils, SummarisesTheKindsOfKeys) {
    KFCurve curve;
    // Starts at 1 to show that an empty curve sets it to 0 and does not leave it alone.
    unsigned combined = 1;
    EXPECT_FALSE(KFCurveUtils::GetGlobalInterpolation(combined, curve));
    EXPECT_EQ(combined, 0u);
    EXPECT_EQ(KFCurveUtils::GetLastErrorID(), 0);

    AddMixedKeys(curve);
    EXPECT_TRUE(KFCurveUtils::GetGlobalInterpolation(combined, curve));
    EXPECT_EQ(combined, kCurveConstant | kCurveLinear | kCurveCubic);
    EXPECT_EQ(KFCurveUtils::GetLastErrorID(), 1);
    EXPECT_STREQ(KFCurveUtils::GetLastErrorString(), "KFCurveFilter, No single interpolation type.");

    int counts[KFCurveUtils::kKeyKindCount];
    // The counts add up to the eight keys, and one kind has none.
    KFCurveUtils::GetInterpolationAndTangeantCount(curve, counts);
    EXPECT_THAT(counts, ElementsAre(1, 1, 2, 0, 1, 2, 1));

    // Removes the error 1 from above. The -1 at the end then shows that a curve with a single kind
    // of key reports nothing.
    KFCurveUtils::GetError()->ClearLastError();
    const KFCurveNodeOwner node(CreateNode("T", KDataTypeVector::DataType, {}));
    node->Get(1)->FCurveGet()->CopyFrom(curve);
    // The call gets the parent node while the keys are in the curve of a member, so the conversion
    // has to go down to it.
    KFCurveUtils::ConvertCurveInterpolationRecursive(kCurveCubic, kTangeantTCB, *node);
    KFCurveUtils::GetGlobalTangeant(combined, *node->Get(1)->FCurveGet());
    EXPECT_EQ(combined, kTangeantTCB);
    EXPECT_EQ(KFCurveUtils::GetLastErrorID(), -1);
}

TEST(KFCurveUtils, ConvertedCurvesKeepTheirShape) {
    KFCurve source, converted;
    AddMixedKeys(source);
    source.SetPostExtrapolation(kExtrapolationMirror);
    for (const unsigned mode : {kTangeantUserBreak, kTangeantUser}) {
        SCOPED_TRACE(mode);
        KFCurveUtils::ConvertCurve(source, converted, kCurveCubic, mode, Seconds(1.0 / 128));
        // Ends before the stepped segment from 6 to 7 seconds. The tolerance leaves room for cubic
        // segments between samples 1/128 second apart.
        ExpectSameShape(converted, source, 0, 5.95, 0.05);
        EXPECT_EQ(converted.GetPostExtrapolation(), kExtrapolationMirror);
    }
    KFCurveUtils::ConvertCurve(source, converted, kCurveLinear, 0, KTime(0));
    EXPECT_EQ(GetKeyTimes(converted), GetKeyTimes(source));

    // Far keys ask for more samples than there is room for.
    KFCurve far;
    // From -2^62 to 2^62 is a distance of 2^63, one more than a signed 64-bit number can hold, so
    // even the length of the range is an edge case. The two keys are expected to remain the only
    // ones.
    far.KeySet(0, KTime(-(1ll << 62)), 1, kCurveLinear);
    far.KeySet(1, KTime(1ll << 62), 2, kCurveLinear);
    KFCurveUtils::ConvertCurve(far, converted, kCurveCubic, kTangeantAuto, Seconds(1));
    EXPECT_EQ(converted.KeyGetCount(), 2);
}

TEST(KFCurveUtils, ResamplesACurveIntoAnother) {
    KFCurve source, result;
    AddMixedKeys(source);
    const auto resample = [&](double stop, double period, bool lastKeyAtStop) {
        KFCurveUtils::Resample(source, result, Seconds(0), Seconds(stop), Seconds(period), kCurveCubic,
                               kTangeantAuto, lastKeyAtStop);
        return GetKeyTimes(result);
    };
    using testing::DoubleNear;
    const auto at = [](double seconds) { return DoubleNear(seconds, 1e-9); };
    // Samples start at 0, and the next after 0.9 would be past the stop. Only lastKeyAtStop puts a
    // key at 1 itself.
    EXPECT_THAT(resample(1, 0.3, false), ElementsAre(at(0), at(0.3), at(0.6), at(0.9)));
    EXPECT_THAT(resample(1, 0.3, true), ElementsAre(at(0), at(0.3), at(0.6), at(0.9), at(1)));
    // Here the stop falls on a sample, and it must not get a second key.
    EXPECT_THAT(resample(0.5, 0.25, true), ElementsAre(at(0), at(0.25), at(0.5)));
    // A period of zero, a stop before the start and a range of 400 million samples are refused.
    // The 3 is the number of keys that the call above has left in the result.
    EXPECT_EQ(resample(0.5, 0, true).size(), 3u);
    EXPECT_EQ(resample(-1, 0.25, true).size(), 3u);
    EXPECT_EQ(resample(1e8, 0.25, true).size(), 3u);

    // With the kinds of the source, steps stay steps, and slopes belong to the keys at which they arrive.
    KFCurveUtils::Resample(source, result, Seconds(0), Seconds(7), Seconds(0.25), true);
    // The tolerance follows the kind of segment: 0.05 where cubic ones are sampled, 1e-5 on the
    // straight one from 3 to 4 seconds. The TCB segment from 4 to 5 is not compared.
    ExpectSameShape(result, source, 0, 2.99, 0.05);
    ExpectSameShape(result, source, 3, 4, 1e-5);
    ExpectSameShape(result, source, 5, 6.99, 1e-4);

    // They stay where they are, too.
    KFCurveUtils::Resample(source, result, Seconds(0), Seconds(7), Seconds(0.3), true);
    // The samples fall on 6.9 and then 7.2 seconds, so the step at 7 is off the grid and must not
    // move to a sample.
    ExpectSameShape(result, source, 6, 7, 1e-4);
}

TEST(KFCurveUtils, ResamplesASpanInPlace) {
    const auto resample = [](double start, double stop, bool onFrame) {
        KFCurve curve;
        AddKeys(curve, {{0, 0, kCurveLinear}, {5, 5}});
        // A negative number stands for an open end, which makes the span reach over all keys.
        KFCurveUtils::Resample(curve, Seconds(1), start < 0 ? kMinusInfinity : Seconds(start),
                               stop < 0 ? kPlusInfinity : Seconds(stop), onFrame);
        return GetKeyTimes(curve);
    };
    EXPECT_THAT(resample(-1, -1, false), ElementsAre(0, 1, 2, 3, 4, 5));
    // Without onFrame the samples count from the start of the span. The keys at 0 and 5 lie
    // outside it and stay.
    EXPECT_THAT(resample(2.5, 4.5, false), ElementsAre(0, 2.5, 3.5, 4.5, 5));
    // With onFrame the start at 2.5 moves up to 3, and the stop at 4.5 gets no key.
    EXPECT_THAT(resample(2.5, 4.5, true), ElementsAre(0, 3, 4, 5));
    EXPECT_THAT(resample(0.5, 3, true), ElementsAre(0, 0.5, 1.5, 2.5, 5));
    // No whole second lies between 2.5 and 2.75, so no key is added.
    EXPECT_THAT(resample(2.5, 2.75, true), ElementsAre(0, 5));
}

// At these rates a frame such as 1001 / 24000 seconds is no whole number of ticks. Adding up a
// rounded period therefore drifts away from the keys, which are rounded once from their frame
// number.
TEST(KFCurveUtils, SamplesMeetTheKeysOfFramesWithoutWholeTicks) {
    constexpr int frameCount = 40;
    using Resample = void (*)(KFCurve & curve, const KFCurve& source, KTime period, KTime start, KTime stop);
    const std::pair<const char*, Resample> ways[] = {
        {"of the source's kind",
         [](KFCurve& curve, const KFCurve& source, KTime period, KTime start, KTime stop) {
             KFCurveUtils::Resample(source, curve, start, stop, period, true);
         }},
        {"of a chosen kind",
         [](KFCurve& curve, const KFCurve& source, KTime period, KTime start, KTime stop) {
             KFCurveUtils::Resample(source, curve, start, stop, period, kCurveLinear, 0, true);
         }},
        {"in place",
         [](KFCurve& curve, const KFCurve&, KTime period, KTime, KTime) {
             KFCurveUtils::Resample(curve, period, kMinusInfinity, kPlusInfinity, true);
         }},
    };
    for (const auto& [name, resample] : ways)
        for (const double frameRate : {24000 / 1001.0, 30000 / 1001.0, 60000 / 1001.0}) {
            SCOPED_TRACE(testing::Message() << name << " at " << frameRate);
            const auto getTime = [=](int frame) { return Seconds(frame / frameRate); };
            KFCurve source, curve;
            // Gives keys at the frames 3, 9, 15 and so on to 39, and one at 40, so that the last
            // key is off the pattern.
            for (int frame = 3; frame <= frameCount; ++frame)
                if (frame % 6 == 3 || frame == frameCount)
                    source.KeySet(source.KeyGetCount(), getTime(frame), frame, kCurveConstant);
            // Only the way that works in place needs these keys; the other two write over them.
            curve.CopyFrom(source);
            resample(curve, source, getTime(1), getTime(3), getTime(frameCount));
            // A second key some ticks beside one would bend the curve.
            EXPECT_EQ(curve.KeyGetCount(), frameCount - 2);
            // The keys are steps whose value is their frame number, so a sample a tick too early
            // shows at once: just before frame 9 it would read 3.
            for (int frame = 3; frame <= frameCount; ++frame)
                EXPECT_EQ(curve.Evaluate(getTime(frame)), source.Evaluate(getTime(frame))) << frame;
        }
}

TEST(KFCurveUtils, MergeKeepsTheShapeAroundTheInsert) {
    // Automatic tangents follow their neighbours, so they would change with the insert.
    KFCurve base, insert, result;
    AddMixedKeys(base);
    // Replaces the automatic key and the TCB key by ones with fixed slopes.
    for (const int key : {1, 4})
        base.KeySet(key, base.KeyGetTime(key), base.KeyGetValue(key), kCurveCubic, kTangeantUserBreak, 3, -2);
    // The spans begin and end on keys and between them, lie within one segment, and touch the
    // first and the last key.
    for (const auto& [start, stop] : {std::pair(1.0, 2.0),
                                      {1.5, 2.5},
                                      {0.5, 5.5},
                                      {2.0, 5.0},
                                      {3.5, 6.5},
                                      {2.25, 2.75},
                                      {0.0, 3.0},
                                      {2.0, 7.0}}) {
        SCOPED_TRACE(testing::Message() << start << " to " << stop);
        insert.KeyClear();
        // The insert meets the base at both ends, so there is no jump, but its slopes of 50 and
        // -70 make it differ clearly in between.
        for (const double time : {start, stop})
            AddKeys(insert, {{time, base.Evaluate(Seconds(time)), kCurveCubic, kTangeantUser, 50, -70}});
        KFCurveUtils::Merge(base, insert, result);
        ExpectSameShape(result, base, 0, start, 1e-4);
        ExpectSameShape(result, base, stop, 7, 1e-4);
        // What arrives at the end of the insert comes from the insert.
        ExpectSameShape(result, insert, start, stop, 1e-4);
    }

    insert.KeyClear();
    KFCurveUtils::Merge(base, insert, result);
    EXPECT_TRUE(KFCurveUtils::CompareCurve(&base, &result));
    // An insert from -1 to 9 seconds covers all keys of the base, so nothing of the base is left.
    AddKeys(insert, {{-1, 1}, {9, 1}});
    KFCurveUtils::Merge(base, insert, result);
    EXPECT_TRUE(KFCurveUtils::CompareCurve(&insert, &result));
}

// The offset is what has to be added to reach the nearest end key: -1 + 2 = 1 for the first and 3
// - 1 = 2 for the last. It is zero on the other side, at the end key and without keys.
TEST(KFCurveUtils, FindsHowFarATimeLiesOutsideTheKeys) {
    KFCurve curve;
    EXPECT_EQ(KFCurveUtils::FindTimeOffsetBefore(curve, Seconds(-1)), KTime(0));
    AddKeys(curve, {{1, 0}, {2, 0}});
    EXPECT_EQ(KFCurveUtils::FindTimeOffsetBefore(curve, Seconds(-1)), Seconds(2));
    EXPECT_EQ(KFCurveUtils::FindTimeOffsetBefore(curve, Seconds(3)), KTime(0));
    EXPECT_EQ(KFCurveUtils::FindTimeOffsetAfter(curve, Seconds(3)), Seconds(-1));
    EXPECT_EQ(KFCurveUtils::FindTimeOffsetAfter(curve, Seconds(2)), KTime(0));
}
