/*
 * Thins out curves with the key reducer and compares them with a copy taken beforehand, since the
 * filter changes its curve in place. The main promise under test is a bound: at the old key times
 * the new curve may differ from the old one by the precision at most. Other tests look at which
 * tangent modes the remaining keys get, at time spans, at refusals, and at nodes whose curves must
 * share their key times after the reduction.
 */
#include "kfcurve/kfcurvefilterkeyreducer.h"

#include "tests/kfcurve/nodes.h"

#include <cmath>
#include <gmock/gmock.h>
#include <memory>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

namespace {

/// Samples of a movement, as plotting leaves them.
void AddSamples(KFCurve& curve, int count, double scale = 10.0) {
    // Thirty samples a second of a slow sine times a faster cosine, so the values stay within the
    // scale and the curve bends often enough to need keys.
    for (int i = 0; i < count; ++i)
        AddKeys(curve, {{i / 30.0, static_cast<float>(scale * std::sin(i / 25.0) * std::cos(i / 7.0))}});
}

} // namespace

TEST(KFCurveFilterKeyReducer, FewerKeysStayWithinThePrecision) {
    for (const double scale : {10.0, 5000.0}) {
        for (const double precision : {1.0, 0.1, 0.0}) {
            KFCurve curve;
            AddSamples(curve, 300, scale);
            const std::unique_ptr<KFCurve> source(curve.Copy());
            KFCurveFilterKeyReducer filter;
            filter.SetPrecision(precision);
            EXPECT_TRUE(filter.Apply(curve));
            // Fewer than 100 of the 300 keys may remain at the small scale with some tolerance. In
            // the other cases the bound of 301 just says that no keys are added.
            EXPECT_LT(curve.KeyGetCount(), precision > 0 && scale < 100 ? 100 : 301) << precision;
            for (int i = 0; i < source->KeyGetCount(); ++i) {
                const KTime time = source->KeyGetTime(i);
                // With a precision of 0 this asks for exactly the old values.
                ASSERT_NEAR(curve.Evaluate(time), source->KeyGetValue(i), precision)
                    << time.GetSecondDouble();
                // Nothing strange happens between the keys either.
                const KTime between = time + Seconds(1.0 / 60);
                // Half a sample further on the curve has no old key to hold it, so the bound is
                // wider by a 500th of the scale: 0.02 for 10, and 10 for 5000.
                ASSERT_NEAR(curve.Evaluate(between), source->Evaluate(between), precision + scale / 500);
            }
        }
    }
}

TEST(KFCurveFilterKeyReducer, KeepsOnlyKeysThatBendTheCurve) {
    const auto reduce = [](float middle, unsigned mode, float right) {
        KFCurve curve;
        AddKeys(curve, {{0, 0, kCurveCubic, kTangeantUser, 1, 1},
                        {1, middle, kCurveCubic, mode, right, 1},
                        {2, 2, kCurveCubic, kTangeantUser, 1}});
        KFCurveFilterKeyReducer().Apply(curve);
        // Reports the mode of the middle key, or 0 when the key was removed.
        return curve.KeyGetCount() == 3 ? curve.KeyGetTangeantMode(1) : 0;
    };
    EXPECT_EQ(reduce(1, kTangeantUser, 1), 0u);
    // Without the middle key the curve is the line from 0 to 2, which passes 1 at 1 s. A middle
    // value of 2 is off by 1 and still goes; 2.5 is off by 1.5 and stays.
    EXPECT_EQ(reduce(2, kTangeantUser, 1), 0u);
    EXPECT_EQ(reduce(2.5f, kTangeantUser, 1), kTangeantUser);
    EXPECT_EQ(reduce(2.5f, kTangeantUserBreak, 3), kTangeantUserBreak);

    KFCurve curve;
    AddKeys(curve, {{0, 0, kCurveCubic, kTangeantUserBreak, 900, -700}, {1, 2, kCurveCubic, kTangeantUser}});
    const std::unique_ptr<KFCurve> source(curve.Copy());
    KFCurveFilterKeyReducer().Apply(curve);
    // Nothing lies to the left of the first key, so its tangent needs no break, and the last key
    // can do with an automatic one. The shape has to survive both changes.
    EXPECT_EQ(curve.KeyGetTangeantMode(0), kTangeantUser);
    EXPECT_EQ(curve.KeyGetTangeantMode(1), kTangeantAuto);
    for (const double time : {0.2, 0.5, 0.9})
        EXPECT_NEAR(curve.Evaluate(Seconds(time)), source->Evaluate(Seconds(time)), 0.01);
}

TEST(KFCurveFilterKeyReducer, KeepsTheCurveOutsideItsTimeSpan) {
    KFCurve curve;
    AddSamples(curve, 300);
    const std::unique_ptr<KFCurve> source(curve.Copy());
    KFCurveFilterKeyReducer filter;
    filter.SetStartTime(Seconds(3.01));
    filter.SetStopTime(Seconds(6.01));
    EXPECT_TRUE(filter.Apply(curve));
    // About 90 keys lie within the span, so more than 50 of them have to go.
    EXPECT_LT(curve.KeyGetCount(), 250);
    for (double time = 0; time < 9.9; time += 0.01) {
        // Both limits fall between two samples. The segments they cut, from 3 s and up to about
        // 6.033 s, may change as well and get the wider bound.
        const bool isInside = time > 3 && time < 6.04;
        ASSERT_NEAR(curve.Evaluate(Seconds(time)), source->Evaluate(Seconds(time)), isInside ? 1.01 : 0.01)
            << time;
    }
}

TEST(KFCurveFilterKeyReducer, RefusesWhatItCannotReduce) {
    KFCurve curve;
    KFCurveFilterKeyReducer filter;
    AddKeys(curve, {{0, 0}});
    EXPECT_FALSE(filter.Apply(curve));
    EXPECT_STREQ(filter.GetLastErrorString(), "KeyReducer, No key were changed by filter.");
    AddKeys(curve, {{1, 0}, {2, 0}});
    // The start lies behind the last key at 2 s, which gets a message of its own.
    filter.SetStartTime(Seconds(5));
    EXPECT_FALSE(filter.Apply(curve));
    EXPECT_STREQ(filter.GetLastErrorString(),
                 "KeyReducer, Invalid Time Span. No key were changed by filter.");
    EXPECT_EQ(curve.KeyGetCount(), 3);
}

TEST(KFCurveFilterKeyReducer, SynchronisesTheReducedCurvesOfANode) {
    const KFCurveNodeOwner node(CreateNode("T", KDataTypeVector::DataType, {}));
    for (int i = 0; i < 3; ++i)
        AddSamples(*node->Get(i)->FCurveGet(), 200, 5 + 10 * i);
    KFCurveFilterKeyReducer filter;
    filter.SetKeySync(true);
    EXPECT_TRUE(filter.Apply(*node, true));
    EXPECT_TRUE(filter.GetKeySync());
    const KFCurve& first = *node->Get(0)->FCurveGet();
    // Synchronising adds the key times of the other curves to each one, yet the result must stay
    // below half of the 200 samples.
    EXPECT_LT(first.KeyGetCount(), 100);
    for (int i = 1; i < 3; ++i) {
        const KFCurve& curve = *node->Get(i)->FCurveGet();
        ASSERT_EQ(curve.KeyGetCount(), first.KeyGetCount());
        for (int key = 0; key < curve.KeyGetCount(); ++key)
            EXPECT_EQ(curve.KeyGetTime(key), first.KeyGetTime(key));
    }
}
