#include "kfcurve/kfcurvefilterconstantkeyreducer.h"

#include "kfcurve/kfcurvenode.h"
#include "kfcurve/kfcurveplotting.h"

#include <algorithm>
#include <cstring>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KFCurveFilterConstantKeyReducer, KFCurveFilter)

KFCurveFilterConstantKeyReducer::KFCurveFilterConstantKeyReducer() : KFCurveFilter("Constant Key Reducer") {}

void KFCurveFilterConstantKeyReducer::Reset() {
    mOptions = Options();
    KFCurveFilter::Reset();
}

double KFCurveFilterConstantKeyReducer::GetThreshold(const KFCurveNode& node) const {
    const auto isNamed = [&node](const char* shortName, const char* name) {
        const auto hasName = [=](const KFCurveNode* candidate) {
            return candidate && (!std::strcmp(candidate->GetName(), shortName) ||
                                 !std::strcmp(candidate->GetName(), name));
        };
        return hasName(&node) || hasName(node.GetParent());
    };
    if (isNamed("R", "Lcl Rotation"))
        return mOptions.RotationThreshold;
    if (isNamed("S", "Lcl Scaling"))
        return mOptions.ScalingThreshold;
    if (isNamed("T", "Lcl Translation"))
        return mOptions.TranslationThreshold;
    return mOptions.DefaultThreshold;
}

bool KFCurveFilterConstantKeyReducer::Apply(KFCurveNode& node, bool recursive) {
    if (node.GetUseQuaternion() || KFCURVE_IsAllSameInterpolation(&node, kCurveConstant, false))
        return false;

    const Options options = mOptions;
    mOptions.ValueTolerance = mOptions.DerivativeTolerance = GetThreshold(node);
    KFCurveFilter::Apply(node, recursive);
    mOptions = options;
    return true;
}

bool KFCurveFilterConstantKeyReducer::Apply(KFCurve& curve) {
    if (curve.KeyGetCount() == 0)
        return Fail(eNoKey, "ConstantKeyReducer, No key to be filtered.");

    const int start = GetStartKey(curve);
    int stop = GetStopKey(curve);
    const int lowest = start + mOptions.KeepFirstAndLastKeys;
    KFCurveModification modification(curve);

    // Go through the keys from the last to the first, and remove those that are constant in a row.
    for (int key = stop - mOptions.KeepFirstAndLastKeys; key >= lowest; --key) {
        const double value = curve.KeyGetValue(key);
        const auto low = static_cast<float>(value - mOptions.ValueTolerance);
        const auto high = static_cast<float>(value + mOptions.ValueTolerance);
        const int last = key;
        while (key >= lowest && IsKeyConstant(curve, key, start, stop, low, high))
            --key;

        const int first = key + 1;
        const int count = last - key;
        if (count == 0)
            continue;
        const bool keepsFirst = mOptions.KeepOneKey && count == curve.KeyGetCount();
        if (first + keepsFirst <= last)
            curve.Delete(first + keepsFirst, last);
        stop -= count;
    }
    return true;
}

bool IsKeyConstant(const KFCurve& curve, int key, int first, int last, float low, float high) {
    for (int i = std::min(key + 2, last); i >= std::max(key - 2, first); --i) {
        const float value = curve.KeyGetValue(i);
        const bool isInside = low <= value && value <= high;
        const bool isBent =
            curve.KeyGetInterpolation(i) == kCurveCubic && !curve.IsKeyInterpolationPureCubicAuto(i);
        if (!isInside || isBent)
            return false;
    }
    return true;
}

} // namespace ozaplugins_200602_KFCurve
