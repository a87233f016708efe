/*
 * Checks how curves are written to a file and read back, in the present key layout and in older
 * ones. Write creates the file, lets the test fill it and opens it again for reading. ReadKeys
 * sends hand-made values of a chosen key version through that path into mCurve, while ExpectKeys
 * stores a curve and checks its raw fields one by one. Curves come back in the order in which they
 * were written, so a test has to read them in that order.
 */
#include "tests/kfcurve/shapes.h"
#include "tests/token/projectfolder.h"
#include "token/koza.h"

#include <functional>
#include <initializer_list>
#include <memory>
#include <variant>
#include <vector>

using namespace ozaplugins_200602_KFCurve;

namespace {

/// A file in binary or ASCII form, written first and read then.
class KFCurveStorage : public ProjectFolder, public testing::WithParamInterface<bool> {
protected:
    // A failed assertion ends only this function, so the calling test goes on. Tests may call it
    // several times, and each call creates the same file anew.
    void Write(const std::function<void()>& write) {
        ASSERT_TRUE(mFile.ProjectCreate(GetPath("curve").c_str(), GetParam()));
        write();
        ASSERT_TRUE(mFile.ProjectClose());
        ASSERT_TRUE(mFile.ProjectOpen(GetPath("curve").c_str(), false, true));
    }

    using Value = std::variant<KTime, double, char>;

    /// Writes a curve with these values of its keys, and reads it.
    void ReadKeys(int version, int keyCount, std::initializer_list<Value> values) {
        // The type of each value picks the kind of field, so a number has to be given as 1.0.
        // Version and count are written as they are and need not fit the values. The default of 42
        // shows whether a key's value strays into it.
        Write([&] {
            mFile.FieldWriteD("Default", 42.0);
            mFile.FieldWriteI("KeyVer", version);
            mFile.FieldWriteI("KeyCount", keyCount);
            mFile.FieldWriteBegin("Key");
            for (const Value& value : values) {
                if (const KTime* time = std::get_if<KTime>(&value))
                    mFile.FieldWriteT(*time);
                else if (const double* number = std::get_if<double>(&value))
                    mFile.FieldWriteD(*number);
                else
                    mFile.FieldWriteCH(std::get<char>(value));
            }
            mFile.FieldWriteEnd();
        });
        ASSERT_TRUE(mCurve.OzaRetrieve(&mFile));
    }

    /// Writes the curve's keys, which shall have these values in the file.
    void ExpectKeys(KFCurve& curve, bool versionFive, int version, std::initializer_list<Value> values) {
        Write([&] { curve.OzaStore(&mFile, false, false, versionFive); });
        EXPECT_EQ(mFile.FieldReadI("KeyVer", 0), version);
        EXPECT_EQ(mFile.FieldReadI("KeyCount", 0), curve.KeyGetCount());
        ASSERT_TRUE(mFile.FieldReadBegin("Key"));
        // Counted before the first value is read, so surplus fields are found as well as missing
        // ones.
        EXPECT_EQ(mFile.FieldReadGetRemain(), static_cast<int>(values.size()));
        for (const Value& value : values) {
            const int place = static_cast<int>(&value - values.begin());
            if (const KTime* time = std::get_if<KTime>(&value))
                EXPECT_EQ(mFile.FieldReadT(), *time) << place;
            else if (const double* number = std::get_if<double>(&value))
                EXPECT_FLOAT_EQ(mFile.FieldReadD(), *number) << place;
            else
                EXPECT_EQ(mFile.FieldReadCH(), std::get<char>(value)) << place;
        }
        mFile.FieldReadEnd();
    }

    std::vector<float> GetValues() const {
        std::vector<float> values;
        for (int index = 0; index < mCurve.KeyGetCount(); ++index)
            values.push_back(mCurve.KeyGetValue(index));
        return values;
    }

    struct Tangeants {
        unsigned Mode; ///< 0 where they don't matter
        /// The slope or amount with which the curve leaves the key, and that with which it arrives at the
        /// next one.
        float Leaving, Arriving;
    };
    /// No segment has weights.
    void ExpectTangeants(std::initializer_list<Tangeants> keys) {
        ASSERT_EQ(mCurve.KeyGetCount(), static_cast<int>(keys.size()));
        for (int index = 0; const Tangeants& key : keys) {
            if (key.Mode != 0) {
                EXPECT_EQ(mCurve.KeyGetTangeantMode(index), key.Mode) << index;
                // Both ends of a segment are stored with the key that starts it, so the slope of
                // arrival at key 1 is found under key 0.
                EXPECT_FLOAT_EQ(mCurve.KeyGetDataFloat(index, eKFCurveRightWord), key.Leaving) << index;
                EXPECT_FLOAT_EQ(mCurve.KeyGetDataFloat(index, eKFCurveNextLeftWord), key.Arriving) << index;
                EXPECT_EQ(mCurve.KeyGetTangeantWeightMode(index), 0u) << index;
            }
            ++index;
        }
    }

    KOza mFile;
    // Kept between the reads of a test, so keys left from an earlier read would show.
    KFCurve mCurve;
};

// Runs each test twice, with the parameter that Write hands to ProjectCreate as the choice between
// the two forms.
INSTANTIATE_TEST_SUITE_P(Forms, KFCurveStorage, testing::Values(true, false),
                         [](const auto& info) { return info.param ? "Binary" : "ASCII"; });

/// Adds keys of every kind side by side.
void AddKeysOfAllKinds(KFCurve& curve) {
    // Every mode is followed by every mode, itself included: 6 * 6 pairs of 2 keys, with 4 further
    // keys after each 6 pairs, 96 keys in all.
    const unsigned modes[] = {kTangeantAuto,      kTangeantAutoBreak, kTangeantUser,
                              kTangeantUserBreak, kTangeantTCB,       kTangeantAuto | kTangeantClamp};
    double seconds = -0.1;
    for (const unsigned mode : modes) {
        for (const unsigned next : modes) {
            AddKeys(curve, {{seconds += 0.7, float(seconds), kCurveCubic, mode, 1.5f, -2.5f},
                            {seconds += 0.1, 0.1f, kCurveCubic, next, -20.25f, 20.25f}});
            // A TCB key gets no weight, as the file holds three numbers and no weight letter for
            // it. The index is that of the pair's first key.
            if (mode != kTangeantTCB)
                curve.KeySetRightTangeantWeight(curve.KeyGetCount() - 2, 0.6f);
        }
        AddKeys(curve,
                {{seconds += 0.3, 7, kCurveLinear}, {seconds += 0.3, 8, kCurveConstant, kConstantNext}});
        AddKeys(curve, {{seconds += 0.3, 9, kCurveConstant, kConstantStandard}, {seconds += 0.3, 9}});
        curve.KeySetLeftTangeantWeight(curve.KeyGetCount() - 1, 0.2f);
    }
}

} // namespace

TEST_P(KFCurveStorage, KeepsKeysOfAllKinds) {
    KFCurve source;
    AddKeysOfAllKinds(source);
    source.SetValue(3.25f);
    source.SetPreExtrapolation(kExtrapolationMirror);
    source.SetPreExtrapolationCount(kExtrapolationEndless);
    source.SetPostExtrapolation(kExtrapolationKeepSlope);
    const float color[] = {0.25f, 0.5f, 0.75f};
    source.SetColor(color);
    Write([&] { source.OzaStore(&mFile, false, true); });

    const std::unique_ptr<KFCurve> read(KFCurveCreate(&mFile, false, true));
    ASSERT_TRUE(read);
    EXPECT_FALSE(KFCurveCreate(&mFile, false, true));
    EXPECT_EQ(read->GetValue(), 3.25f);
    EXPECT_EQ(read->GetPreExtrapolation(), kExtrapolationMirror);
    EXPECT_EQ(read->GetPreExtrapolationCount(), kExtrapolationEndless);
    EXPECT_EQ(read->GetPostExtrapolation(), kExtrapolationKeepSlope);
    EXPECT_EQ(read->GetColor()[2], 0.75f);
    ASSERT_EQ(read->KeyGetCount(), source.KeyGetCount());
    for (int index = 0; index < source.KeyGetCount(); ++index) {
        const KFCurveKey key = source.KeyGet(index), stored = read->KeyGet(index);
        EXPECT_EQ(stored.GetTime(), key.GetTime());
        EXPECT_EQ(stored.GetInterpolation(), key.GetInterpolation()) << index;
        EXPECT_EQ(stored.GetTangeantWeightMode(), key.GetTangeantWeightMode()) << index;
        if (key.GetInterpolation() == kCurveCubic) {
            EXPECT_EQ(stored.GetTangeantMode(true) & ~kTangeantBreak,
                      key.GetTangeantMode(true) & ~kTangeantBreak);
        }
    }
    const double end = source.KeyGetTime(source.KeyGetCount() - 1).GetSecondDouble();
    // Starts before the first key and ends behind the last, so the extrapolation is covered too.
    // The values have to be equal, not just close, even in the ASCII form.
    for (double seconds = -2; seconds < end + 2; seconds += 0.05)
        ASSERT_EQ(read->Evaluate(Seconds(seconds)), source.Evaluate(Seconds(seconds))) << seconds;
}

TEST_P(KFCurveStorage, ReadsTheSameCurveFromBothForms) {
    std::mt19937 random(3);
    std::vector<Shape> shapes;
    Write([&] {
        for (int round = 0; round < 60; ++round) {
            KFCurve source;
            AddRandomKeys(source, random, 2 + round % 7);
            // Each curve goes into the file twice, once per key version, and the loops below have
            // to read with the same nesting.
            shapes.emplace_back(source);
            for (const bool versionFive : {false, true})
                source.OzaStore(&mFile, false, false, versionFive);
        }
    });
    for (const Shape& shape : shapes) {
        for (const bool versionFive : {false, true}) {
            ASSERT_TRUE(mCurve.OzaRetrieve(&mFile));
            ASSERT_LT(shape.GetDifference(mCurve), 1e-4) << &shape - shapes.data() << ' ' << versionFive;
        }
    }
}

TEST_P(KFCurveStorage, WritesWhatOtherReadersExpect) {
    const KTime times[] = {Seconds(0), Seconds(1), Seconds(2), Seconds(3),
                           Seconds(4), Seconds(5), Seconds(6), Seconds(7)};
    KFCurve curve;
    AddKeys(curve, {{0, 1, kCurveCubic, kTangeantAuto | kTangeantClamp},
                    {1, 2, kCurveLinear},
                    {2, 3, kCurveConstant, kConstantNext},
                    {3, 4, kCurveCubic, kTangeantAuto, 25, -25},
                    {4, 5, kCurveCubic, kTangeantAutoBreak, 50, 75},
                    {5, 6, kCurveCubic, kTangeantUser, 1, 2},
                    {6, 7, kCurveCubic, kTangeantUserBreak, 3, 4}});
    curve.KeySetTCB(7, times[7], 8, 0.25f, 0.5f, 0.75f);
    // Only the weight modes are set, so the weights come out as a third: two for key 5, one for
    // key 6.
    curve.KeySetTangeantWeightMode(5, kWeightedAll);
    curve.KeySetTangeantWeightMode(6, kWeightedNextLeft);
    const double third = 1.0 / 3.0;
    // Each key is its time, its value and a letter for its kind, and a straight key ends there. A
    // cubic one goes on with a letter for its tangents, their numbers and a letter for its
    // weights, which clamped and TCB keys lack.
    ExpectKeys(curve, false, 4005, {times[0], 1.0, 'U', 'a', 'c',                            // clamped
                                    times[1], 2.0, 'L',                                      //
                                    times[2], 3.0, 'C', 'n',                                 //
                                    times[3], 4.0, 'U', 'p', 25.0, -25.0, 'n', 'n',          //
                                    times[4], 5.0, 'U', 'q', 50.0, 75.0,  'n', 'n',          //
                                    times[5], 6.0, 'U', 's', 1.0,  2.0,   'a', third, third, //
                                    times[6], 7.0, 'U', 'b', 3.0,  4.0,   'l', third,        //
                                    times[7], 8.0, 'U', 't', 0.25, 0.5,   0.75});

    KFCurve older;
    AddKeys(older, {{0, 0, kCurveCubic, kTangeantAuto, 0, 2},
                    {1, 1, kCurveCubic, kTangeantUser, 3, 0},
                    {2, 2, kCurveCubic, kTangeantAuto | kTangeantClamp},
                    {3, 2, kCurveLinear},
                    {4, 4, kCurveCubic, kTangeantAutoBreak, 100, 1.5f},
                    {5, 6, kCurveCubic, kTangeantUser, 5, 7}});
    // Slopes take the place of clamps and amounts here. Key 2 leaves flat, as the next value is 2
    // as well, and arrives at key 3 with (4 - 2) / (4 - 2) = 1, the slope between that key's
    // neighbours. The amount 100 of key 4 becomes (6 - 4) / 1 = 2.
    ExpectKeys(older, true, 4004, {times[0], 0.0, 'U', 'd', 2.0, 'n',      //
                                   times[1], 1.0, 'U', 's', 3.0, 0.0, 'n', //
                                   times[2], 2.0, 'U', 's', 0.0, 1.0, 'n', // clamped
                                   times[3], 2.0, 'L',                     //
                                   times[4], 4.0, 'U', 'b', 2.0, 1.5, 'n', //
                                   times[5], 6.0, 'U', 's', 5.0, 7.0, 'n'});
}

TEST_P(KFCurveStorage, KeepsCurvesWithoutKeysAndDefaultsAlone) {
    KFCurve source;
    source.SetValue(5.0f);
    Write([&] {
        source.OzaStore(&mFile, false, true);
        AddKeys(source, {{0, 0}, {1, 1}});
        // The curve has keys by now, but the first flag stores the default value alone, so both
        // reads give a curve without keys.
        source.OzaStore(&mFile, true, true);
    });
    // The key must be gone after reading, while the extrapolation must be left as it was.
    mCurve.SetPostExtrapolation(kExtrapolationMirror);
    AddKeys(mCurve, {{7, 7}});
    for (int curve = 0; curve < 2; ++curve) {
        ASSERT_TRUE(mCurve.OzaRetrieve(&mFile));
        EXPECT_EQ(mCurve.GetValue(), 5.0f);
        EXPECT_EQ(mCurve.KeyGetCount(), 0);
        EXPECT_EQ(mCurve.GetPostExtrapolation(), kExtrapolationMirror);
    }
    EXPECT_FALSE(mCurve.OzaRetrieve(&mFile));
}

TEST_P(KFCurveStorage, WritesKeysWithoutATangentMode) {
    KFCurve source;
    AddKeys(source, {{0, 1, kCurveCubic, 0}, {1, 2, kCurveCubic, 0}, {2, 3, 0}, {3, 4}});
    // Keys without a tangent mode or an interpolation must still give fields that the reader can
    // follow, or the keys behind them would be lost.
    Write([&] { source.OzaStore(&mFile); });
    ASSERT_TRUE(mCurve.OzaRetrieve(&mFile));
    EXPECT_EQ(GetValues(), (std::vector<float>{1, 2, 3, 4}));
    EXPECT_EQ(mCurve.KeyGetRightDerivative(0), 0.0f);
}

TEST_P(KFCurveStorage, LeavesOutKeysThatMakeNoSense) {
    const KTime lowest(INT64_MIN);
    // The count promises far more keys than there are. Times 5 and 7 are dropped because they lie
    // before 10, the last key kept; 7 goes although it comes after 5. The key at 30 has an unknown
    // letter, and the last two have times at the limits of the range.
    ReadKeys(4005, 1000000000,
             {KTime(0),  1.0, 'L', KTime(10), 2.0, 'L', KTime(5),      3.0, 'L', KTime(7), 4.0, 'L',
              KTime(20), 5.0, 'L', KTime(30), 6.0, 'X', kPlusInfinity, 7.0, 'L', lowest,   8.0, 'L'});
    EXPECT_EQ(GetValues(), (std::vector<float>{1, 2, 5}));
    EXPECT_TRUE(mCurve.CheckCurve());

    // The default value is not that of the last key left out.
    ReadKeys(4005, 1, {KTime(0), 1.0, 'X'});
    EXPECT_EQ(mCurve.KeyGetCount(), 0);
    EXPECT_EQ(mCurve.GetValue(), 42.0f);

    // The key after one that is left out keeps its tangent.
    ReadKeys(4005, 3, {KTime(10), 1.0, 'U', 'b',       1.0, 2.0, 'n', KTime(5), 2.0, 'U', 'b',
                       3.0,       4.0, 'n', KTime(20), 3.0, 'U', 'b', 5.0,      6.0, 'n'});
    // A key's second slope is for the arrival at the next key. The key at 5 is dropped, but its
    // 4.0 belongs to the key at 20 and replaces the 2.0 of the key at 10.
    EXPECT_EQ(mCurve.KeyGetLeftDerivative(1), 4.0f);
}

TEST_P(KFCurveStorage, SurvivesCountsThatLie) {
    for (const int version : {3999, 4005}) {
        for (const int count : {-5, 0, 1, 100}) {
            // An empty list and a key cut off after its time both give a curve without keys,
            // whatever the count says, and reading still succeeds.
            ReadKeys(version, count, {});
            EXPECT_EQ(mCurve.KeyGetCount(), 0);
            ReadKeys(version, count, {KTime(0)});
            EXPECT_EQ(mCurve.KeyGetCount(), 0);
        }
    }
}

TEST_P(KFCurveStorage, KeepsTheBiasOfAKeyBeforeAnAutoKey) {
    // The third number after 't' is the bias. Reading the auto key behind it must not overwrite
    // it.
    ReadKeys(4005, 2, {KTime(0), 1.0, 'U', 't', 0.1, 0.2, 0.75, KTime(10), 2.0, 'U', 'a', 'n'});
    EXPECT_EQ(mCurve.KeyGetDataFloat(0, eKFCurveBias), 0.75f);
}

TEST_P(KFCurveStorage, ReadsTheKeysOfOlderVersions) {
    const KTime first(0), second = Seconds(2), third = Seconds(2.5);
    const auto expectKeys = [this](std::initializer_list<float> values) {
        EXPECT_EQ(GetValues(), std::vector<float>(values));
    };
    // No clamp letter; a constant mode.
    ReadKeys(4004, 3, {first, 1.0, 'U', 'a', second, 2.0, 'C', 'n', third, 3.0, 'L'});
    expectKeys({1, 2, 3});
    EXPECT_EQ(mCurve.KeyGetConstantMode(1), kConstantNext);

    // No constant mode; straight keys are reached and left along the chord, and auto keys after slopes flat.
    ReadKeys(4003, 7, {first,      1.0, 'U', 'a',                     //
                       second,     2.0, 'L',                          //
                       third,      3.0, 'U', 'a',                     //
                       Seconds(3), 4.0, 'U', 's', 1.0, 2.0, 'l', 0.5, //
                       Seconds(4), 5.0, 'U', 'a',                     //
                       Seconds(5), 6.0, 'C',                          //
                       Seconds(6), 7.0, 'U', 'a'});
    expectKeys({1, 2, 3, 4, 5, 6, 7});
    // Amounts of 100 and -100 stand for the chord on arriving and on leaving. The fourth key's 2.0
    // and its weight of 0.5 are given up, because the auto key behind it is reached flat.
    ExpectTangeants({{kTangeantAuto, 0, 100},
                     {},
                     {kTangeantAuto, -100, 0},
                     {kTangeantUser, 1, 0},
                     {kTangeantAuto, 0, 100},
                     {},
                     {kTangeantAuto, 0, 0}});

    // No weights after slopes.
    ReadKeys(4001, 4, {first,      1.0, 'U', 's', 3.0, 4.0, //
                       second,     2.0, 'U', 'b', 5.0, 6.0, //
                       third,      3.0, 'U', 'd', 7.0,      //
                       Seconds(3), 4.0, 'U', 'a'});
    expectKeys({1, 2, 3, 4});
    ExpectTangeants(
        {{kTangeantUser, 3, 4}, {kTangeantUserBreak, 5, 6}, {kTangeantAuto, 0, 7}, {kTangeantAuto, 0, 0}});

    // An amount after auto.
    ReadKeys(4000, 2, {first, 1.0, 'U', 'a', 50.0, second, 2.0, 'U', 'a', 0.0});
    expectKeys({1, 2});
    EXPECT_EQ(mCurve.KeyGetDataFloat(0, eKFCurveNextLeftWord), 50.0f);

    // The oldest: slopes and control values that arrive at their key.
    ReadKeys(3999, 3,
             {first, 1.0, 'H', 'b', 0.0, 3.0, second, 2.0, 'H', 'b', 4.0, 5.0, third, 3.0, 'H', 'a'});
    expectKeys({1, 2, 3});
    // In this version both slopes belong to the key itself: first the arriving one, then the
    // leaving one.
    EXPECT_EQ(mCurve.KeyGetRightDerivative(0), 3.0f);
    EXPECT_EQ(mCurve.KeyGetLeftDerivative(1), 4.0f);
    EXPECT_EQ(mCurve.KeyGetRightDerivative(1), 5.0f);
    ReadKeys(3999, 3,
             {first, 1.0, 'B', 'b', 0.0, 2.0, second, 2.0, 'B', 'b', 4.0, 5.0, third, 3.0, 'B', 'a'});
    // Control values lie a third of the segment away from their key. This gives (2 - 1) / (2 / 3)
    // = 1.5, then (2 - 4) / (2 / 3) = -3 and, on a segment of half a second, (5 - 2) / (1 / 6) =
    // 18.
    EXPECT_FLOAT_EQ(mCurve.KeyGetRightDerivative(0), 1.5f);
    EXPECT_FLOAT_EQ(mCurve.KeyGetLeftDerivative(1), -3.0f);
    EXPECT_FLOAT_EQ(mCurve.KeyGetRightDerivative(1), 18.0f);
}

TEST_P(KFCurveStorage, ConvertsTheOldestKeysToOnesOfTheSameShape) {
    // A TCB key and a straight one after slopes, and auto keys after a constant one.
    ReadKeys(3999, 6, {Seconds(0),  0.0, 'H', 'u', 1.0,      //
                       Seconds(2),  4.0, 'T', 0.5, 0.0, 0.0, //
                       Seconds(3),  6.0, 'L',                //
                       Seconds(5),  5.0, 'C',                //
                       Seconds(6),  8.0, 'U', 'a',           //
                       Seconds(10), 0.0, 'U', 'a'});
    // The tension of 0.5 halves the mean slope around the TCB key, 2, to 1. The arrival at the
    // straight key uses it too: (2 - 0.5) / 2 * 0.5 = 0.375. The straight key becomes a cubic one
    // with (5 - 6) / 2 = -0.5 at both ends, and the last key is reached along (0 - 8) / 4 = -2.
    ExpectTangeants({{kTangeantUser, 1, 0},
                     {kTangeantUserBreak, 1, 0.375f},
                     {kTangeantUserBreak, -0.5f, -0.5f},
                     {},
                     {kTangeantUser, 0, -2},
                     {kTangeantAuto, 0, 0}});

    // Auto keys after slopes and after a TCB key, whose shape the second one takes over.
    ReadKeys(3999, 6, {Seconds(1), 2.0, 'H', 'u', 3.0,      //
                       Seconds(3), 4.0, 'H', 'a',           //
                       Seconds(4), 8.0, 'T', 0.2, 0.1, 0.3, //
                       Seconds(6), 2.0, 'H', 'a',           //
                       Seconds(7), 1.0, 'H', 'u', 5.0,      //
                       Seconds(9), 0.0, 'U', 'a'});
    // The arrival at the TCB key weighs the slopes around it, 4 and -3, by 0.8 * 1.1 * 1.3 / 2 =
    // 0.572 and 0.8 * 0.9 * 0.7 / 2 = 0.252, which gives 1.532. The auto key at 6 leaves by the
    // same three numbers, with 0.9 and 1.1 exchanged: 0.468 * -3 + 0.308 * -1 = -1.712.
    ExpectTangeants({{kTangeantUser, 3, 0},
                     {kTangeantUser, 0, 1.532f},
                     {},
                     {kTangeantUser, -1.712f, 5},
                     {kTangeantUser, 5, 0},
                     {kTangeantUser, 0, 0}});

    // Slopes after auto and TCB keys, and TCB keys in a row.
    ReadKeys(3999, 7, {Seconds(0), 0.0, 'U', 'a',            //
                       Seconds(1), 3.0, 'U', 's', 3.0,  4.0, //
                       Seconds(3), 5.0, 'H', 'a',            //
                       Seconds(4), 1.0, 'T', 0.5, 0.25, 0.0, //
                       Seconds(6), 2.0, 'T', 0.2, 0.1,  0.3, //
                       Seconds(7), 4.0, 'H', 'u', 5.0,       //
                       Seconds(9), 0.0, 'H', 'u', 7.0});
    // The auto key at 3 leaves with the 4 that arrives at it. The first TCB key is reached with
    // 0.3125 * -4 + 0.1875 * 0.5 = -1.15625 and left with the same slope, and the second is
    // reached with 0.468 * 0.5 + 0.308 * 2 = 0.85.
    ExpectTangeants({{kTangeantUser, 3, 3},
                     {kTangeantUser, 3, 4},
                     {kTangeantUser, 4, -1.15625f},
                     {kTangeantUserBreak, -1.15625f, 0.85f},
                     {},
                     {kTangeantUserBreak, 5, 7},
                     {kTangeantUser, 7, 0}});

    // The last key is an auto one.
    ReadKeys(3999, 2, {Seconds(0), 0.0, 'U', 'a', Seconds(2), 3.0, 'U', 's', 3.0, 4.0});
    ExpectTangeants({{kTangeantAuto, 0, 3}, {kTangeantAuto, 3, 4}});
}

TEST_P(KFCurveStorage, SkipsStrayValuesBeforeATime) {
    // An ASCII value does not tell its type.
    if (!GetParam())
        return;
    // The reader has to pass over 99.0 and 'x' until it meets a time, where the next key starts.
    ReadKeys(4005, 2, {KTime(0), 1.0, 'L', 99.0, 'x', KTime(10), 2.0, 'L'});
    EXPECT_EQ(GetValues(), (std::vector<float>{1, 2}));
}
