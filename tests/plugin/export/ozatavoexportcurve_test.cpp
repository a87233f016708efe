/*
 * Turns host curves into file curves with SetFCurve alone, without exporting a scene, and compares
 * shape, key types and samples. The fixture holds one source and one target curve, and AddKey
 * fills the source at times in seconds. SetFCurve either copies keys or samples at the rate set in
 * the options, depending on its third argument. Those options outlive a test, so tests that change
 * the rate set it back to 30.
 */
#include "host/api/mfnanimcurve.h"
#include "tests/plugin/export/exportscene.h"

#include <algorithm>
#include <cmath>
#include <random>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KFCurve;

namespace {

class OzaTavoExportCurveTest : public ExportScene {
protected:
    // Without the key reducer the number of keys shows just what SetFCurve does.
    OzaTavoExportCurveTest() {
        Set(Params::kExportApplyCstKeyRed, false);
        source.create(MFnAnimCurve::kTimeToUnitless);
    }

    void AddKey(double seconds, double value, MFnAnimCurve::TangentType in = MFnAnimCurve::kTangentSmooth,
                MFnAnimCurve::TangentType out = MFnAnimCurve::kTangentSmooth) {
        source.addKey(MTime(seconds, MTime::kSeconds), value, in, out);
    }

    MFnAnimCurve source;
    KFCurve curve;
};

} // namespace

TEST_F(OzaTavoExportCurveTest, CurvesWithAnyTangentsKeepTheirShape) {
    // The fixed seed gives the same thousand curves in each run, so a failing round can be
    // repeated by its number.
    std::mt19937 random(5);
    const auto pick = [&random](double low, double high) {
        return low + (high - low) * double(random()) / double(std::mt19937::max());
    };
    for (int round = 0; round < 1000; ++round) {
        source.create(MFnAnimCurve::kTimeToUnitless);
        // Rounds take turns between plain and weighted tangents. Each curve has two to seven keys,
        // at least a tenth of a second apart, with any pair of the eleven tangent types.
        const bool isWeighted = round % 2;
        source.setIsWeighted(isWeighted);
        double time = pick(-5, 5);
        const unsigned count = 2 + random() % 6;
        for (unsigned key = 0; key < count; ++key, time += pick(0.1, 2)) {
            const auto type = [&] { return MFnAnimCurve::TangentType(random() % 11); };
            AddKey(time, pick(-10, 10), type(), type());
        }
        // Handles of any direction, none longer than its span.
        for (unsigned key = 0; isWeighted && key + 1 < count; ++key) {
            const double span =
                source.time(key + 1).as(MTime::uiUnit()) - source.time(key).as(MTime::uiUnit());
            // The two sides of a key must come apart first, or a new outgoing tangent would turn
            // the incoming one as well. The last key is left out because no span follows it.
            source.setTangentsLocked(key, false);
            source.setTangent(key, float(pick(0.1, 2.9) * span), float(pick(-9, 9)), false);
        }

        // A factor other than 1 shows that values and slopes are both scaled. The comparison below
        // divides by it again.
        constexpr double kFactor = 2;
        OzaTavoExport::SetFCurve(source, curve, false, kFactor);
        const double start = source.time(0).as(MTime::kSeconds);
        const double length = source.time(count - 1).as(MTime::kSeconds) - start;
        double low = source.value(0), high = low, error = 0;
        for (int step = 1; step < 200; ++step) {
            // Steps may lie a tick apart.
            const double seconds = start + length * (step + 0.123) / 201;
            const double wanted = source.evaluate(MTime(seconds, MTime::kSeconds));
            KTime at;
            at.SetSecondDouble(seconds);
            low = std::min(low, wanted);
            high = std::max(high, wanted);
            error = std::max(error, std::abs(curve.Evaluate(at) / kFactor - wanted));
        }
        // Allows half a percent of the range that the curve covers. The small constant is for
        // curves that hardly move, where this range is close to zero.
        ASSERT_LE(error, 0.005 * (high - low) + 1e-5) << "round " << round;
    }
}

TEST_F(OzaTavoExportCurveTest, KeysAreCopiedAsWhatTheyAre) {
    using enum MFnAnimCurve::TangentType;
    AddKey(0, 1, kTangentLinear, kTangentLinear);
    AddKey(1, 3, kTangentLinear, kTangentLinear);
    AddKey(2, 3, kTangentFlat, kTangentStep);
    AddKey(3, 5, kTangentFlat, kTangentStepNext);
    AddKey(4, 2, kTangentSmooth, kTangentSmooth);
    AddKey(5, 2, kTangentFlat, kTangentFast);
    AddKey(6, 4, kTangentFlat, kTangentFlat);
    OzaTavoExport::SetFCurve(source, curve, false, 1);

    // A key's interpolation is that of the span which it starts. The second key is linear on both
    // sides, but its span ends in a flat tangent, so it must be cubic with broken tangents. Smooth
    // or flat on both sides gives joined tangents, and the two kinds of step differ in their
    // constant mode.
    const struct {
        unsigned interpolation, mode;
    } expected[] = {
        {kCurveLinear, kTangeantAuto},       {kCurveCubic, kTangeantUserBreak},
        {kCurveConstant, kConstantStandard}, {kCurveConstant, kConstantNext},
        {kCurveCubic, kTangeantUser},        {kCurveCubic, kTangeantUserBreak},
        {kCurveCubic, kTangeantUser},
    };
    ASSERT_EQ(curve.KeyGetCount(), int(std::size(expected)));
    for (int key = 0; key < curve.KeyGetCount(); ++key) {
        EXPECT_EQ(curve.KeyGetInterpolation(key), expected[key].interpolation) << key;
        const bool isConstant = curve.KeyGetInterpolation(key) == kCurveConstant;
        // Constant keys tell their kind by the constant mode and others by the tangent mode, so
        // just one of the two is compared.
        EXPECT_EQ(isConstant ? curve.KeyGetConstantMode(key) : curve.KeyGetTangeantMode(key),
                  expected[key].mode)
            << key;
    }
}

TEST_F(OzaTavoExportCurveTest, SamplesStandOnTheGridAtAnyRate) {
    AddKey(0.17, 0);
    AddKey(1, 4);
    // More samples than make sense leave the host's own keys; rates that mean nothing count as 30.
    const struct {
        double rate;
        int count;
        double start;
    } cases[] = {{30, 26, 5 / 30.0}, {10, 10, 0.1}, {0, 26, 5 / 30.0}, {-5, 26, 5 / 30.0}, {1e9, 2, 0.17}};
    for (const auto& [rate, count, start] : cases) {
        Params::UserParamsRef()->SetDoubleParam(Params::kExportSamplingRate, rate);
        OzaTavoExport::SetFCurve(source, curve, true, 1);
        EXPECT_EQ(curve.KeyGetCount(), count) << rate;
        EXPECT_EQ(curve.KeyGetValue(count - 1), 4) << rate;
        EXPECT_NEAR(curve.KeyGetTime(0).GetSecondDouble(), start, 1e-9) << rate;
    }

    // Less than a period is no animation.
    Params::UserParamsRef()->SetDoubleParam(Params::kExportSamplingRate, 30);
    // A fresh curve is needed, as the other one still has keys from the rounds above. The two keys
    // now lie 0.01 seconds apart, which is less than a thirtieth.
    KFCurve untouched;
    source.remove(1);
    AddKey(0.18, 4);
    OzaTavoExport::SetFCurve(source, untouched, true, 1);
    EXPECT_EQ(untouched.KeyGetCount(), 0);
}

TEST_F(OzaTavoExportCurveTest, SamplesMeetTheStepsOfFramesWithoutWholeTicks) {
    // A frame of this rate has no whole number of ticks, so a sample and the step meant for the
    // same frame can be rounded apart. A sample just before its step would show the value of four
    // frames earlier.
    const double frameRate = 24000 / 1001.0;
    for (int frame = 0; frame <= 100; frame += 4)
        AddKey(frame / frameRate, frame, MFnAnimCurve::kTangentFlat, MFnAnimCurve::kTangentStep);
    Params::UserParamsRef()->SetDoubleParam(Params::kExportSamplingRate, frameRate);
    OzaTavoExport::SetFCurve(source, curve, true, 1);
    // Set back before the first check that can leave the test, since later tests rely on 30.
    Params::UserParamsRef()->SetDoubleParam(Params::kExportSamplingRate, 30);
    ASSERT_EQ(curve.KeyGetCount(), 101);
    for (int frame = 0; frame <= 100; ++frame)
        EXPECT_EQ(curve.KeyGetValue(frame), frame / 4 * 4) << frame;
}
