/*
 * Tests a curve of keys over time: their order, finding them, slopes across removals, and the
 * events sent to registered callbacks. A Listener copies each event it hears for later checks. A
 * single change sends its event by itself, while a modification bracket gathers several into one.
 * The last tests let callbacks change or even destroy the curve while a change is being announced.
 */
#include "tests/kfcurve/curves.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <map>
#include <random>
#include <vector>

using namespace ozaplugins_200602_KFCurve;
using testing::ElementsAre;

namespace {

std::vector<float> GetValues(const KFCurve& curve) {
    std::vector<float> values;
    for (int index = 0; index < curve.KeyGetCount(); ++index)
        values.push_back(curve.KeyGetValue(index));
    return values;
}

/// Collects the events of a curve, which must die first.
struct Listener {
    void ListenTo(KFCurve& curve) { curve.CallbackRegister(&Listener::Hear, this); }
    static void Hear(KFCurve*, KFCurveEvent* event, void* data) {
        static_cast<Listener*>(data)->Events.push_back(*event);
    }
    std::vector<KFCurveEvent> Events;
};

} // namespace

TEST(KFCurve, KeepsKeysInOrderThroughRandomEdits) {
    std::mt19937 random(7);
    // Taken before the inner block, whose end destroys the curve; afterwards the count has to be
    // back at this value.
    const int memoryBefore = GetRecordingMemory();
    {
        KFCurve curve;
        // The map is the model: it keeps one value for each time, in order, so the distance to an
        // entry is the index that KeyAdd has to return.
        std::map<std::int64_t, float> expected;
        // Kept through removals too, so KeyAdd must cope with a hint that no longer fits.
        int hint = 0;
        for (int edit = 0; edit < 6000; ++edit) {
            // With 6000 edits over 5000 times, additions also hit times that have a key, and must
            // then replace its value instead of adding a second one.
            const std::int64_t ticks = random() % 5000;
            if (random() % 5 < 3 || expected.empty()) {
                KFCurveKey key;
                key.Set(KTime(0), static_cast<float>(edit), kCurveLinear, 0, 0.0f, 0.0f);
                const int index = curve.KeyAdd(KTime(ticks), key, &hint);
                expected[ticks] = static_cast<float>(edit);
                ASSERT_EQ(index, std::distance(expected.begin(), expected.find(ticks)));
            } else {
                const int index = static_cast<int>(random() % expected.size());
                ASSERT_TRUE(curve.KeyRemove(index));
                expected.erase(std::next(expected.begin(), index));
            }
            if (edit % 500 == 0) {
                curve.KeyShrink();
                const int first = static_cast<int>(random() % (expected.size() + 1));
                // Covers 0 to 99 keys; with none, last is first - 1 and the range is skipped.
                const int last = first + static_cast<int>(random() % 100) - 1;
                if (last < static_cast<int>(expected.size()) && last >= first) {
                    curve.Delete(first, last);
                    // Delete includes the last index, while erase stops before its end, hence last
                    // + 1.
                    expected.erase(std::next(expected.begin(), first), std::next(expected.begin(), last + 1));
                }
            }
            ASSERT_TRUE(curve.CheckCurve());
        }
        std::vector<float> values;
        for (const auto& [ticks, value] : expected) {
            ASSERT_EQ(curve.KeyGetTime(static_cast<int>(values.size())), KTime(ticks));
            values.push_back(value);
        }
        EXPECT_EQ(GetValues(curve), values);
    }
    EXPECT_EQ(GetRecordingMemory(), memoryBefore);
}

TEST(KFCurve, FindsTimesFromAnyHint) {
    KFCurve curve;
    EXPECT_EQ(curve.KeyFind(Seconds(1)), -1.0);
    for (int key = 0; key < 100; ++key)
        curve.KeyAppendFast(Seconds(key), 0.0f);
    // The index of a time between keys is a fraction, 41.25 being a quarter of the way from key 41
    // to 42; times outside lie half a step beyond the ends. Between keys the returned hint is
    // either neighbour, depending on the side the search came from.
    const struct {
        double Seconds;
        double Index;
        int HintFromBelow;
        int HintFromAbove;
    } cases[] = {
        {-1, -0.5, 0, 0}, {0, 0, 0, 0}, {41.25, 41.25, 42, 41}, {42, 42, 42, 42}, {200, 99.5, 100, 100}};
    for (const auto& entry : cases) {
        // Both hints start outside the range of the keys, which the search has to accept.
        int fromBelow = -5, fromAbove = 1000;
        EXPECT_EQ(curve.KeyFind(Seconds(entry.Seconds), &fromBelow), entry.Index);
        EXPECT_EQ(curve.KeyFind(Seconds(entry.Seconds), &fromAbove), entry.Index);
        EXPECT_EQ(fromBelow, entry.HintFromBelow) << entry.Seconds;
        EXPECT_EQ(fromAbove, entry.HintFromAbove) << entry.Seconds;
    }
}

TEST(KFCurve, TellsKeysApartThatAreOneTickApart) {
    KFCurve curve;
    for (int key = 0; key < 5000; ++key)
        curve.KeyAppendFast(Seconds(key * 100.0), 0.0f);
    // One tick is 1 / (100 x 46186158000), about 2.2e-13, of the step between two keys, while
    // doubles near 4000 are about 4.5e-13 apart. A fractional index would round to exactly 4000,
    // so KeyAdd must compare the times themselves or it would overwrite that key.
    const KTime time = curve.KeyGetTime(4000) + KTime(1);
    EXPECT_EQ(curve.KeyAdd(time), 4001);
    EXPECT_EQ(curve.KeyInsert(time + KTime(1)), 4002);
    EXPECT_EQ(curve.KeyGetCount(), 5002);
}

TEST(KFCurve, RefusesKeysOutOfOrder) {
    KFCurve curve;
    AddKeys(curve, {{0, 0}, {1, 1}, {2, 2}});
    KFCurveKey key = curve.KeyGet(1);
    // Equal times are refused too: 0 and 2 belong to the neighbours.
    for (const double seconds : {0.0, 2.0, 3.0}) {
        key.SetTime(Seconds(seconds));
        EXPECT_FALSE(curve.KeySet(1, key));
    }
    EXPECT_EQ(curve.KeyGetTime(1), Seconds(1));
    EXPECT_FALSE(curve.KeyRemove(3));
}

TEST(KFCurve, KeepsTheSlopeAfterARemovedKey) {
    KFCurve curve;
    AddKeys(curve, {{0, 0, kCurveCubic, kTangeantUserBreak, 1, 2},
                    {1, 5, kCurveCubic, kTangeantUserBreak, 3, 4},
                    {2, 1, kCurveCubic, kTangeantUserBreak, 5, 6}});
    curve.KeySetLeftTangeantWeight(2, 0.5f);
    curve.KeyRemove(1);
    // The left slope of the last key, 4, was given along with the key before it, and has to
    // survive when that key goes.
    EXPECT_EQ(curve.KeyGetLeftDerivative(1), 4.0f);
    EXPECT_NEAR(curve.KeyGetLeftTangeantWeight(1), 0.5f, 0.0001f);
}

TEST(KFCurve, LeavesTheValueOfItsLastKeyAsDefault) {
    KFCurve curve;
    AddKeys(curve, {{3, 7}});
    curve.KeyRemove(0);
    EXPECT_EQ(curve.Evaluate(Seconds(10)), 7.0f);
}

TEST(KFCurve, DeliversTheChangesOfABracketOnce) {
    Listener listener;
    KFCurve curve;
    for (int key = 0; key < 10; ++key)
        curve.KeyAppendFast(Seconds(key), 0.0f);
    listener.ListenTo(curve);
    const int valuesBefore = curve.GetValuesUpdateId();
    {
        // Only the end of the outer bracket delivers. Keys 5, 2 and 9 become one event that spans
        // 2 to 9 with a count of 3.
        KFCurveModification outer(curve);
        KFCurveModification inner(curve);
        for (const int index : {5, 2, 9})
            curve.KeySetValue(index, 1.0f);
    }
    ASSERT_EQ(listener.Events.size(), 1u);
    EXPECT_EQ(listener.Events[0].Type, kCurveKeyValueChanged);
    EXPECT_EQ(listener.Events[0].FirstIndex, 2);
    EXPECT_EQ(listener.Events[0].LastIndex, 9);
    EXPECT_EQ(listener.Events[0].Count, 3);
    // The id counts changed values and not events, so the selection below leaves it alone though
    // it sends an event.
    EXPECT_EQ(curve.GetValuesUpdateId(), valuesBefore + 3);

    curve.KeySetSelected(1, true);
    EXPECT_EQ(curve.GetValuesUpdateId(), valuesBefore + 3);
    EXPECT_EQ(listener.Events.size(), 2u);

    curve.CallbackEnable(false);
    curve.SetValue(3.0f);
    curve.CallbackClear();
    curve.CallbackEnable(true);
    // The change made while callbacks were off does not arrive after CallbackClear, even once they
    // are on again.
    EXPECT_EQ(listener.Events.size(), 2u);
}

TEST(KFCurve, DeliversWhatACallbackChangesAfterwards) {
    Listener listener;
    KFCurve curve;
    curve.CallbackRegister(
        [](KFCurve* changed, KFCurveEvent*, void*) {
            // Stops at 3, or each change would cause another without end. The values 1, 2 and 3
            // make three events.
            if (changed->GetValue() < 3.0f)
                changed->SetValue(changed->GetValue() + 1.0f);
        },
        nullptr);
    listener.ListenTo(curve);
    curve.SetValue(1.0f);
    EXPECT_EQ(curve.GetValue(), 3.0f);
    EXPECT_EQ(listener.Events.size(), 3u);
}

TEST(KFCurve, UnregistersTheLastOfEqualCallbacks) {
    static std::vector<int> calls;
    calls.clear();
    int first = 1, second = 2;
    const KFCurve::Callback record = [](KFCurve*, KFCurveEvent*, void* data) {
        calls.push_back(*static_cast<int*>(data));
    };
    KFCurve curve;
    for (int* data : {&first, &second, &first})
        curve.CallbackRegister(record, data);
    // The last match goes: first, second, first becomes first, second, so the calls are 1, 2.
    // Taking the earliest match would leave 2, 1.
    curve.CallbackUnregister(record, &first);
    // The function alone is not enough: with data that was never registered, nothing is removed.
    curve.CallbackUnregister(record, &calls);
    curve.SetValue(1.0f);
    EXPECT_THAT(calls, ElementsAre(1, 2));
}

TEST(KFCurve, AnnouncesItsEnd) {
    Listener listener;
    KFCurve* curve = KFCurveCreate();
    AddKeys(*curve, {{0, 0}, {1, 1}});
    listener.ListenTo(*curve);
    curve->Destroy();
    ASSERT_EQ(listener.Events.size(), 2u);
    EXPECT_EQ(listener.Events[0].Type, kCurveKeyRemoved);
    EXPECT_EQ(listener.Events[1].Type, kCurveDestroyed);
}

TEST(KFCurve, CallbacksMayDestroyTheCurve) {
    // Each entry changes the curve in one way that sends an event, which the first callback
    // answers with Destroy. The changing method is still running at that moment, so it must cope
    // with losing its curve on the way out.
    const std::vector<std::pair<const char*, void (*)(KFCurve&)>> changes = {
        {"value", [](KFCurve& curve) { curve.SetValue(1); }},
        {"set", [](KFCurve& curve) { curve.KeySet(curve.KeyGetCount(), Seconds(9), 1, kCurveCubic); }},
        {"add", [](KFCurve& curve) { curve.KeyAdd(Seconds(0.5)); }},
        {"insert", [](KFCurve& curve) { curve.KeyInsert(Seconds(0.5)); }},
        {"append", [](KFCurve& curve) { curve.KeyAppend(Seconds(9), &curve, 0); }},
        {"remove", [](KFCurve& curve) { curve.KeyRemove(1); }},
        {"delete", [](KFCurve& curve) { curve.Delete(0, 2); }},
        {"move", [](KFCurve& curve) { curve.KeyMove(0, Seconds(1.5)); }},
        {"left slope", [](KFCurve& curve) { curve.KeySetLeftDerivative(1, 3); }},
        {"right slope", [](KFCurve& curve) { curve.KeySetRightDerivative(1, 3); }},
        {"tangent", [](KFCurve& curve) { curve.KeySetLeftDerivativeInfo(1, KFCurveTangeantInfo(), true); }},
        {"weight", [](KFCurve& curve) { curve.KeySetRightTangeantWeight(1, 0.5f); }},
        {"modes", [](KFCurve& curve) { curve.KeyTangeantSetMode(false, kTangeantUser); }},
        {"selection", [](KFCurve& curve) { curve.KeySelectAll(); }},
        {"scaling", [](KFCurve& curve) { curve.KeyScaleValueAndTangeant(false, 2); }},
        {"candidate",
         [](KFCurve& curve) {
             // The first call must leave the curve alive, since the second still uses it.
             curve.CandidateSet(Seconds(0.5), 3);
             curve.CandidateKey();
         }},
        {"copy", [](KFCurve& curve) { curve.CopyFrom(KFCurve()); }},
        {"bracket",
         [](KFCurve& curve) {
             curve.KeyModifyBegin();
             curve.SetValue(1);
             curve.KeyModifyEnd();
         }},
        {"end", [](KFCurve& curve) { curve.Destroy(); }},
    };
    for (const auto& [name, change] : changes) {
        SCOPED_TRACE(name);
        KFCurve* curve = KFCurveCreate();
        AddKeys(*curve, {{0, 0}, {1, 1}, {2, 3}});
        // Outlives the curve, which is gone after the change, so the checks can rest on this
        // record alone.
        std::vector<int> heard;
        const KFCurve::Callback note = [](KFCurve*, KFCurveEvent* event, void* data) {
            static_cast<std::vector<int>*>(data)->push_back(event->Type);
        };
        curve->CallbackRegister([](KFCurve* changed, KFCurveEvent*, void*) { changed->Destroy(); }, nullptr);
        curve->CallbackRegister(note, &heard);
        change(*curve);
        ASSERT_FALSE(heard.empty());
        // Event types are bits that may be joined, so the test is by mask.
        EXPECT_EQ(heard.back() & kCurveDestroyed, kCurveDestroyed);
        // Exactly one, even where Destroy is called again from within the destruction, as in the
        // last entry.
        EXPECT_EQ(std::ranges::count_if(heard, [](int type) { return type & kCurveDestroyed; }), 1);
    }
}
