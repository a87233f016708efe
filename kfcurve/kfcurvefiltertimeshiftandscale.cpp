#include "kfcurve/kfcurvefiltertimeshiftandscale.h"

#include "kfcurve/kfcurvedistances.h"

#include <algorithm>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KFCurveFilterTimeShiftAndScale, KFCurveFilter)

namespace {

/// Scales the slopes that a key stores: that of the curve behind it, and that with which it arrives at the
/// next key. Automatic and TCB tangents have other values in their place, which hold for all key distances.
void ScaleSlopes(KFCurve& curve, int index, double factor) {
    const KFCurveKey& key = *curve.KeyGetPtr(index);
    const auto scale = [&](EKFCurveDataIndex word) {
        curve.KeySetDataFloat(index, word, static_cast<float>(factor * key.GetDataFloat(word)));
    };
    if (key.HasUserSlopes())
        scale(eKFCurveRightWord);

    // A cubic key reads the arriving slope in its own way; any other key reads it as the key before it does.
    const bool isNextCubic =
        index + 1 < curve.KeyGetCount() && curve.KeyGetInterpolation(index + 1) == kCurveCubic;
    const KFCurveKey& reader = isNextCubic ? *curve.KeyGetPtr(index + 1) : key;
    if (reader.HasUserSlopes() && !key.IsCubicWith(kTangeantTCB))
        scale(eKFCurveNextLeftWord);
}

} // namespace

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

    // Keys that would leave the time line could not be told apart there.
    if (GetNewTime(curve.KeyGetTime(0)) <= kMinusInfinity ||
        GetNewTime(curve.KeyGetTime(count - 1)) >= KTime(kPlusInfinity.GetTicks() - count))
        return Fail(eLeftUnchanged, "TimeShiftAndScaleFilter, No key were changed by filter.");

    KFCurveModification modification(curve);
    for (int i = 0; i < count; ++i) {
        // Keys that are closer than a tick after scaling stay a tick apart.
        const KTime time = GetNewTime(curve.KeyGetTime(i));
        curve.KeySetTime(i, i > 0 ? std::max(time, curve.KeyGetTime(i - 1) + KTime(1)) : time);
        // Slopes are those of a second.
        if (IsScaling())
            ScaleSlopes(curve, i, 1.0 / mScale);
    }
    return true;
}

} // namespace ozaplugins_200602_KFCurve
