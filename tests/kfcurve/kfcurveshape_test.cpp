/*
 * Checks that a curve still runs as it did after its keys were edited, scaled, converted, filtered
 * or replaced. Every test but the last gets its curves from ForRandomCurves, records a Shape or a
 * copy before the change, and measures the changed curve against that record. The last test
 * compares rotation matrices instead of values, because different angles can mean the same
 * rotation.
 */
#include "tests/kfcurve/rotations.h"
#include "tests/kfcurve/shapes.h"

#include "kfcurve/kfcurvefilterconstantkeyreducer.h"
#include "kfcurve/kfcurvefilterkeyreducer.h"
#include "kfcurve/kfcurvefilterkeysync.h"
#include "kfcurve/kfcurvefiltertimeshiftandscale.h"
#include "kfcurve/kfcurveutils.h"

#include <gtest/gtest.h>

using namespace ozaplugins_200602_KFCurve;

namespace {

/// Runs a check on many curves with keys of all kinds.
template <typename Check> void ForRandomCurves(Check check) {
    // The fixed seed makes a failing round come back on the next run. The check draws from the
    // same generator, so a change in how many numbers it draws changes the curves of the rounds
    // after it.
    std::mt19937 random(7);
    for (int round = 0; round < 40 && !testing::Test::HasFailure(); ++round) {
        SCOPED_TRACE(round);
        KFCurve curve;
        AddRandomKeys(curve, random, 2 + static_cast<int>(random() % 7));
        check(curve, random);
    }
}

// An absolute bound in units of the curve's value. Tests whose values are scaled or may grow large
// multiply it to match.
constexpr double kRounding = 2e-3;

} // namespace

TEST(KFCurveShape, InsertedKeysChangeNeitherShapeNorSlopes) {
    ForRandomCurves([](KFCurve& curve, std::mt19937& random) {
        // Taken once, before the first insertion, so the errors of all three insertions add up in
        // the comparison.
        const Shape shape(curve);
        for (int i = 0; i < 3; ++i) {
            const KTime time =
                Seconds(shape.GetStart() + (shape.GetStop() - shape.GetStart()) * (random() % 1000) / 1000.0);
            // Has to be read before the new key exists. A slope of 200 may be off by 0.01 + 2 =
            // 2.01.
            const float slope = curve.EvaluateRightDerivative(time);
            const int key = curve.KeyInsert(time);
            EXPECT_EQ(curve.KeyGetTime(key), time);
            EXPECT_NEAR(curve.KeyGetRightDerivative(key), slope, 0.01 + 0.01 * std::fabs(slope));
        }
        EXPECT_LT(shape.GetDifference(curve), kRounding);
    });

    // Right before a key that the curve jumps to, too.
    KFCurve stepped, changed;
    // The first key holds 19 until the curve jumps to 3 at one second. A key put one KTime unit
    // before the jump must not pull the curve behind it towards 19.
    AddKeys(stepped, {{0, 19, kCurveConstant, kConstantStandard}, {1, 3}, {1.2, 3}, {2, 5}});
    changed.CopyFrom(stepped);
    changed.KeyInsert(Seconds(1) - KTime(1));
    EXPECT_NEAR(changed.Evaluate(Seconds(1.05)), stepped.Evaluate(Seconds(1.05)), 1e-3);
}

TEST(KFCurveShape, EditsLeaveTheCurveBehindThemAsItWas) {
    // Automatic tangents follow their neighbours, so the curve is the same from the next key on.
    const auto getStartBehind = [](const KFCurve& curve, int key) {
        // With five keys, an automatic key 2 gives the time of key 3. With four, no stretch is
        // left behind key 3, and the 1e9 lies past the end of the shape, so the caller skips the
        // comparison.
        const bool follows = curve.KeyGetPtr(key)->IsCubicWith(kTangeantAuto | kTangeantTCB);
        return key + follows < curve.KeyGetCount() - 1 ? curve.KeyGetTime(key + follows).GetSecondDouble()
                                                       : 1e9;
    };
    const struct {
        const char* Name;
        void (*Run)(KFCurve& curve);
    } edits[] = {
        {"remove", [](KFCurve& curve) { curve.KeyRemove(1); }},
        {"delete", [](KFCurve& curve) { curve.Delete(0, 1); }},
        {"move", [](KFCurve& curve) { curve.KeyMove(1, curve.KeyGetTime(0) - Seconds(1)); }},
        {"insert",
         [](KFCurve& curve) {
             KFCurve source;
             AddKeys(source, {{0, 5, kCurveCubic, kTangeantUser, 20}, {0.02, 6, kCurveLinear}});
             curve.Insert(&source, curve.KeyGetTime(1) + Seconds(0.01), 0);
         }},
        {"interpolation",
         [](KFCurve& curve) {
             curve.KeySetSelected(1, true);
             curve.KeyTangeantSetInterpolation(true, kCurveLinear);
         }},
    };
    ForRandomCurves([&](KFCurve& curve, std::mt19937&) {
        if (curve.KeyGetCount() < 4)
            return;
        const Shape shape(curve);
        // Found on the unedited curve, because an edit such as removing key 1 renumbers the keys
        // behind it.
        const double start = getStartBehind(curve, 2);
        for (const auto& [name, run] : edits) {
            KFCurve edited;
            edited.CopyFrom(curve);
            run(edited);
            if (start < shape.GetStop()) {
                EXPECT_LT(shape.GetDifference(edited, start, shape.GetStop()), kRounding) << name;
            }
        }
    });
}

TEST(KFCurveShape, ReplacedSpansHaveTheShapeOfTheSource) {
    ForRandomCurves([](KFCurve& curve, std::mt19937& random) {
        KFCurve source;
        AddRandomKeys(source, random, 6);
        // Puts the source's key 2 just behind the curve's first key, so that the replaced span
        // reaches into the curve. The shapes are taken after this move.
        source.KeyMoveOf(false, curve.KeyGetTime(0) - source.KeyGetTime(2) + Seconds(0.05), 0);
        const Shape before(curve), inside(source);
        const KTime start = source.KeyGetTime(1), stop = source.KeyGetTime(4);
        curve.Replace(&source, start, stop, true);
        EXPECT_LT(inside.GetDifference(curve, start.GetSecondDouble(), stop.GetSecondDouble()), kRounding);
        // The segment from the stop to the next old key has a new beginning, so the old shape is
        // expected only from that key on.
        const int next = curve.KeyFindAtOrAfter(stop + KTime(1));
        if (next < curve.KeyGetCount() - 1) {
            EXPECT_LT(before.GetDifference(curve, curve.KeyGetTime(next).GetSecondDouble(), before.GetStop()),
                      kRounding);
        }
    });
}

TEST(KFCurveShape, ScalingACurveScalesItsShape) {
    ForRandomCurves([](KFCurve& curve, std::mt19937&) {
        const Shape shape(curve);
        for (const float factor : {10.0f, -0.001f}) {
            KFCurve scaled;
            scaled.CopyFrom(curve);
            // Scaling by 10 and 0.1, or by -0.001 and -1000, must lead back to the old shape. The
            // third scaling leaves the factor applied once, and the bound follows it: 0.02 for 10,
            // 0.000002 for -0.001.
            scaled.KeyScaleValueAndTangeant(false, factor);
            scaled.KeyScaleValueAndTangeant(false, 1 / factor);
            EXPECT_LT(shape.GetDifference(scaled), kRounding);
            scaled.KeyScaleValueAndTangeant(false, factor);
            EXPECT_LT(shape.GetDifference(scaled, shape.GetStart(), shape.GetStop(), factor),
                      kRounding * std::fabs(factor));
        }

        KFCurveFilterTimeShiftAndScale stretching;
        stretching.SetScale(2.5);
        stretching.Apply(curve);
        EXPECT_LT(shape.GetDifference(curve, shape.GetStart(), shape.GetStop(), 1, 2.5), kRounding);
    });
}

TEST(KFCurveShape, ChangesOfKindKeepTheShapeThatTheNewKindHasRoomFor) {
    ForRandomCurves([](KFCurve& curve, std::mt19937& random) {
        bool isCubic = true;
        for (int i = 0; i < curve.KeyGetCount(); ++i)
            isCubic = isCubic && curve.KeyGetInterpolation(i) == kCurveCubic;
        const Shape shape(curve);
        const bool selectedOnly = random() % 2;
        for (int i = 0; i < curve.KeyGetCount(); ++i)
            curve.KeySetSelected(i, random() % 2);
        // The modes are set one after the other on the same curve, each on the tangents that the
        // one before left, while the comparison stays with the shape from before the first.
        for (const unsigned mode : {kTangeantUser, kTangeantAuto, kTangeantUserBreak}) {
            curve.KeyTangeantSetMode(selectedOnly, mode);
            EXPECT_LT(shape.GetDifference(curve), kRounding) << mode;
        }
        // A step has no cubic counterpart of the same shape, so only curves that are cubic
        // throughout are converted.
        if (isCubic) {
            KFCurve converted;
            KFCurveUtils::ConvertCurve(curve, converted, kCurveCubic, kTangeantUserBreak, KTime(0));
            EXPECT_LT(shape.GetDifference(converted), kRounding);
        }
    });
}

// Filters.

namespace {

void SetRandomExtrapolation(KFCurve& curve, std::mt19937& random) {
    constexpr unsigned kCounts[] = {0, 1, 2, 3, kExtrapolationEndless};
    curve.SetPreExtrapolation(1 + random() % 4);
    curve.SetPreExtrapolationCount(kCounts[random() % 5]);
    curve.SetPostExtrapolation(1 + random() % 4);
    curve.SetPostExtrapolationCount(kCounts[random() % 5]);
}

/// The largest difference of two curves at a thousand times.
double GetLargestStep(const KFCurve& a, const KFCurve& b, double start, double stop) {
    double largest = 0.0;
    for (int i = 0; i <= 1000; ++i) {
        // Keeps the samples strictly inside the span: the first lies 0.37 and the last 1000.37
        // steps of 1001 behind the start.
        const KTime time = Seconds(start + (stop - start) * (i + 0.37) / 1001.0);
        largest = std::max(largest, std::fabs(double(a.Evaluate(time)) - b.Evaluate(time)));
    }
    return largest;
}

} // namespace

TEST(KFCurveShape, ReducedCurvesStayWithinTheirTolerance) {
    ForRandomCurves([](KFCurve& curve, std::mt19937& random) {
        // Rests between the keys, not quite still.
        KFCurve restless;
        // Lays the keys out anew from time 0, each followed by up to 8 * 19 = 152 keys whose
        // values lie at most 0.012 above its own. This gives the reducers long, nearly constant
        // runs.
        for (int key = 0; key < curve.KeyGetCount(); ++key) {
            restless.KeyAppend(restless.KeyGetCount()
                                   ? restless.KeyGetTime(restless.KeyGetCount() - 1) + Seconds(0.3)
                                   : Seconds(0),
                               &curve, key);
            const float value = curve.KeyGetValue(key);
            for (unsigned i = random() % 9 * (random() % 20); i > 0; --i)
                restless.KeyAppendFast(restless.KeyGetTime(restless.KeyGetCount() - 1) + Seconds(0.1),
                                       value + static_cast<float>(random() % 13) / 1000.0f);
        }
        SetRandomExtrapolation(restless, random);
        KFCurve reduced;
        reduced.CopyFrom(restless);
        KFCurveFilterConstantKeyReducer constant;
        constant.Apply(reduced);
        // Eight keys with 152 rests each would end before 124 seconds, so the range reaches past
        // both ends and covers the extrapolation too.
        EXPECT_LE(GetLargestStep(reduced, restless, -30, 150), 0.0091);

        reduced.CopyFrom(restless);
        // The stop runs from 0.1 to 20 seconds, so it may lie before the start. The comparison
        // covers the curve outside the span as well.
        const double start = 0.5, stop = 0.1 + 0.1 * static_cast<double>(random() % 200);
        KFCurveFilterKeyReducer reducer;
        reducer.SetPrecision(0.5);
        reducer.SetStartTime(Seconds(start));
        reducer.SetStopTime(Seconds(stop));
        reducer.Apply(reduced);
        EXPECT_LE(GetLargestStep(reduced, restless, -30, 150), 0.502);
    });
}

TEST(KFCurveShape, SynchronisedCurvesKeepTheirShapes) {
    ForRandomCurves([](KFCurve& curve, std::mt19937& random) {
        KFCurve other, third;
        AddRandomKeys(other, random, 1 + static_cast<int>(random() % 12));
        AddRandomKeys(third, random, 2);
        KFCurve* curves[] = {&curve, &other, &third};
        KFCurve former[3];
        // These become the first and last key time of all three curves, so a shorter curve is
        // compared in its extrapolated stretch as well.
        double start = 1e9, stop = -1e9;
        for (int i = 0; i < 3; ++i) {
            SetRandomExtrapolation(*curves[i], random);
            former[i].CopyFrom(*curves[i]);
            start = std::min(start, curves[i]->KeyGetTime(0).GetSecondDouble());
            stop = std::max(stop, curves[i]->KeyGetTime(curves[i]->KeyGetCount() - 1).GetSecondDouble());
        }
        KFCurveFilterKeySync keySync;
        EXPECT_TRUE(keySync.Apply(curves, 3));
        EXPECT_FALSE(keySync.NeedApply(curves, 3));
        for (int i = 0; i < 3; ++i) {
            // Extrapolation can carry a curve to large values, where float rounding grows, so the
            // bound grows too: ends at 300 and 600 allow 0.002 * 1000 = 2.
            const double range = 100 + std::fabs(former[i].Evaluate(Seconds(start))) +
                                 std::fabs(former[i].Evaluate(Seconds(stop)));
            EXPECT_LT(GetLargestStep(*curves[i], former[i], start, stop), kRounding * range) << i;
        }
    });
}

TEST(KFCurveShape, ReplacedRotationsTurnAsTheyDid) {
    // The source is the rotation itself, by other angles that mean the same: nothing may be seen of it.
    using ozaplugins_200602_KBaselib::KgeRMatrix;
    using ozaplugins_200602_KBaselib::KKVRotationOrder;
    std::mt19937 random(5);
    // Takes each of the 12 orders four times. The remainders by 2 and 3 put the ends of the span
    // on a key or between two.
    for (int round = 0; round < 48; ++round) {
        const int order = round % 12, second = ozaplugins_200602_KBaselib::KmEulerAxis[order][1];
        const bool hasOtherForm = round % 5 < 3, repeatsFirstAxis = order % 2 == 1;
        SCOPED_TRACE(testing::Message() << "order " << order << (hasOtherForm ? ", other form" : ""));
        const KFCurveNodeOwner node = CreateRotation({}), source = CreateRotation({}),
                               former = CreateRotation({});
        for (int axis = 0; axis < 3; ++axis) {
            KFCurve &curve = *node->Get(axis)->FCurveGet(), &other = *source->Get(axis)->FCurveGet();
            // At its keys the second angle stays away from where the first and third axes line up:
            // 60 to 119 degrees if the first axis comes again, clear of 0 and 180, otherwise -30
            // to 29, clear of 90 either way.
            for (int key = 0; key < 6; ++key)
                AddKeys(curve,
                        {{double(key), float(random() % 60) + (axis == second && repeatsFirstAxis ? 60 : -30),
                          kCurveCubic, random() % 2 ? kTangeantUser : kTangeantAuto, float(random() % 50)}});
            // The negation must come before the shift: 20 degrees become -20, then 160. If the
            // first axis comes again, 80 just becomes -80, and only the other two angles get the
            // half turn. The full turns added besides change no rotation.
            other.CopyFrom(curve);
            if (hasOtherForm && axis == second)
                other.KeyScaleValueAndTangeant(false, -1);
            const bool isHalfTurn = hasOtherForm && !(axis == second && repeatsFirstAxis);
            other.KeyMoveOf(false, KTime(0),
                            (isHalfTurn ? 180.0f : 0.0f) + 360.0f * static_cast<float>(axis - 1));
            former->Get(axis)->FCurveGet()->CopyFrom(curve);
        }
        node->SetRotationOrder(order);
        node->Replace(source.get(), Seconds(round % 2 ? 1 : 1.5), Seconds(round % 3 ? 3 : 3.25), true);
        // Steps of 1/16 are exact in a double, so the samples hit both ends of the span and the
        // last key.
        for (double time = 0; time <= 5; time += 1.0 / 16) {
            double angles[3], formerAngles[3];
            KgeRMatrix rotation, formerRotation;
            node->Evaluate(angles, Seconds(time));
            former->Evaluate(formerAngles, Seconds(time));
            KKVRotationOrder(order).V2M(rotation, angles);
            KKVRotationOrder(order).V2M(formerRotation, formerAngles);
            for (int row = 0; row < 3; ++row)
                for (int column = 0; column < 3; ++column)
                    ASSERT_NEAR(rotation.m[row][column], formerRotation.m[row][column], 1e-3) << time;
        }
    }
}
