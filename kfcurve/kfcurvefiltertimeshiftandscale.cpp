#include "kfcurve/kfcurvefiltertimeshiftandscale.h"

#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurvekeptslopes.h"

#include <algorithm>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KFCurveFilterTimeShiftAndScale, KFCurveFilter)

KFCurveFilterTimeShiftAndScale::KFCurveFilterTimeShiftAndScale() : KFCurveFilter("TimeShiftAndScaleFilter") {}

KTime KFCurveFilterTimeShiftAndScale::GetNewTime(KTime time) const {
    time = AddSaturated(time, mShift);
    if (IsScaling())
        time.SetSecondDouble(time.GetSecondDouble() * mScale);
    return time;
}

bool KFCurveFilterTimeShiftAndScale::Apply(KFCurve& curve) {
    const int count = curve.KeyGetCount();
    if (!IsScaling() && mShift == KTime(0))
        return Fail(eLeftUnchanged, "TimeShiftAndScaleFilter, No key were changed by filter.");
    if (count == 0)
        return Fail(eNoKey, "TimeShiftAndScaleFilter, No key to be filtered.");
    if (!HasMemoryFor(count))
        return false;

    // Keys that would leave the time line could not be told apart there.
    if (GetNewTime(curve.KeyGetTime(0)) <= kMinusInfinity ||
        GetNewTime(curve.KeyGetTime(count - 1)) >= KTime(kPlusInfinity.GetTicks() - count))
        return Fail(eLeftUnchanged, "TimeShiftAndScaleFilter, No key were changed by filter.");

    KFCurveModification modification(curve);
    const KFCurveKeptSlopes slopes(curve);
    for (int i = 0; i < count; ++i) {
        // Keys that are closer than a tick after scaling stay a tick apart.
        const KTime time = GetNewTime(curve.KeyGetTime(i));
        curve.KeySetTime(i, i > 0 ? std::max(time, curve.KeyGetTime(i - 1) + KTime(1)) : time);
    }
    // Slopes are those of a second.
    if (IsScaling())
        slopes.Restore(curve, static_cast<float>(1.0 / mScale));
    return true;
}

} // namespace ozaplugins_200602_KFCurve
