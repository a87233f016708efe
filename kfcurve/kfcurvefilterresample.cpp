/*
 * Samples a curve at a fixed period and merges the samples back into it. Apply settles the span
 * first, then reads from a copy and collects the new keys in a separate curve. The caller's curve
 * is written only by the final merge, so a failure before it leaves the keys alone.
 */
#include "kfcurve/kfcurvefilterresample.h"

#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurveutils.h"

#include <memory>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KFCurveFilterResample, KFCurveFilter)

namespace {

enum EError { eBadPeriod = 0, eBadInterval = 1 };

// Indexed by EError, so both must keep the same order.
const char* const kErrors[] = {"Bad Period", "Bad Interval"};

} // namespace

KFCurveFilterResample::KFCurveFilterResample()
    : KFCurveFilter("FCurve Resample", kErrors, std::size(kErrors)) {
    // Gives the fields their first values, as they have no initializers.
    Reset();
}

void KFCurveFilterResample::Reset() {
    mPeriod.SetTime(0, 0, 0, 1);
    mKeysOnFrame = false;
    mIntelligentMode = false;
    KFCurveFilter::Reset();
}

bool KFCurveFilterResample::Apply(KFCurve& curve) {
    if (mPeriod <= KTime(0))
        return Fail(eBadPeriod);

    KTime start = GetStartTime(), stop = GetStopTime();
    if (const int count = curve.KeyGetCount(); count > 0) {
        if (start == kMinusInfinity)
            start = curve.KeyGetTime(0);
        if (stop == kPlusInfinity)
            stop = curve.KeyGetTime(count - 1);
    }
    if (mKeysOnFrame)
        start = KFCurveUtils::GetFirstFrame(start, mPeriod);
    // With both ends open and mKeysOnFrame off, a single key at time t gives start = stop = t and
    // fails here.
    if (start == kMinusInfinity || stop <= start || GetSampleCount(start, stop, mPeriod) == 0)
        return Fail(eBadInterval);
    if (!HasMemoryFor(curve.KeyGetCount() + GetSampleCount(start, stop, mPeriod)))
        return false;

    const std::unique_ptr<KFCurve> source(curve.Copy()), samples(KFCurveCreate());
    samples->CopyFrom(curve, false);
    if (mIntelligentMode)
        KFCurveUtils::Resample(*source, *samples, start, stop, mPeriod, true);
    else
        KFCurveUtils::Resample(*source, *samples, start, stop, mPeriod, kCurveCubic, kTangeantAuto, true);
    if (samples->KeyGetCount() == 0)
        return Fail(eLeftUnchanged, "No memory left.");
    KFCurveUtils::Merge(*source, *samples, curve);
    return true;
}

} // namespace ozaplugins_200602_KFCurve
