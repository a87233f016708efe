/*
 * Thins out curves by dropping keys where the value hardly changes. A node first picks the
 * tolerance for its curve, then each curve goes through two passes: one marks candidates by
 * comparing neighbouring keys, the other checks them against the values the curve takes between
 * keys. The keys that stay are put back from a copy, with slopes adjusted beside the gaps. The
 * options are the state that all steps share, and a node changes them just for the length of its
 * own call.
 */
#include "kfcurve/kfcurvefilterconstantkeyreducer.h"

#include "kbaselib/ksdkvector.h"
#include "kfcurve/kfcurvedeviation.h"
#include "kfcurve/kfcurveextrapolatedkeys.h"
#include "kfcurve/kfcurvenode.h"
#include "kfcurve/kfcurveplotting.h"

#include <algorithm>
#include <cstring>
#include <memory>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;
using ozaplugins_200602::KSdkVector;

K_DEFINE_CLASS(KFCurveFilterConstantKeyReducer, KFCurveFilter)

KFCurveFilterConstantKeyReducer::KFCurveFilterConstantKeyReducer() : KFCurveFilter("Constant Key Reducer") {}

void KFCurveFilterConstantKeyReducer::Reset() {
    mOptions = Options();
    KFCurveFilter::Reset();
}

// Rotation is tested first, then scaling, then translation, each against the node and its parent.
// So a node "X" below "T" gets the translation threshold, but a node "T" below "R" gets that for
// rotation.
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
    // Leaves before the options are touched. The nodes below are not visited either.
    if (node.GetUseQuaternion() || KFCURVE_IsAllSameInterpolation(&node, kCurveConstant, false))
        return false;

    // The base class handles the children first, and each comes back here with a threshold of its
    // own. Since each call restores what it found, this node's tolerance is in force again when
    // its own curve is filtered.
    const Options options = mOptions;
    mOptions.ValueTolerance = mOptions.DerivativeTolerance = GetThreshold(node);
    KFCurveFilter::Apply(node, recursive);
    mOptions = options;
    return true;
}

KSdkVector<bool> KFCurveFilterConstantKeyReducer::FindConstantKeys(const KFCurve& curve) const {
    const int start = GetStartKey(curve), stop = GetStopKey(curve);
    // The flag counts as 0 or 1, so it moves both bounds inwards by one key.
    const int lowest = start + mOptions.KeepFirstAndLastKeys;
    KSdkVector<bool> isConstant(curve.KeyGetCount());

    // Those in a row are compared with the last of them.
    for (int key = stop - mOptions.KeepFirstAndLastKeys; key >= lowest; --key) {
        const double value = curve.KeyGetValue(key);
        const auto low = static_cast<float>(value - mOptions.ValueTolerance);
        const auto high = static_cast<float>(value + mOptions.ValueTolerance);
        // The key that ends a row stays unmarked, and the one before it sets the next band. With
        // values 0 0 0 0 0 5 5 5 5 5 and straight segments, keys 9 to 7 and 2 to 0 are marked; 6
        // to 3 are not, as their neighbours reach across the jump.
        while (key >= lowest && IsKeyConstant(curve, key, start, stop, low, high))
            isConstant[key--] = true;
    }

    // Where the curve goes on outside of its keys, both ends tell how far; a slope needs the keys that make
    // it.
    const int last = curve.KeyGetCount() - 1;
    if (GoesOnBeyondKeys(curve))
        for (const int key : {0, std::min(1, last), std::max(last - 1, 0), last})
            isConstant[key] = false;
    return isConstant;
}

KSdkVector<int> KFCurveFilterConstantKeyReducer::FindKeysToKeep(const KFCurve& curve) const {
    const KSdkVector<bool> isConstant = FindConstantKeys(curve);
    const int last = curve.KeyGetCount() - 1;
    const auto isNear = [&](const KFCurveRange& range, double value) {
        const double tolerance = static_cast<float>(mOptions.ValueTolerance);
        // Both extremes must be near: with a tolerance of 0.009, a range from 0 to 0.010 is not
        // near to 0.
        return range.High - value <= tolerance && value - range.Low <= tolerance;
    };

    // A key may go when all that the curve did since the last one that stays is near to the values of both
    // that one and the key behind: between these two, the reduced curve only takes values between theirs.
    KSdkVector<int> kept;
    const float firstValue = curve.KeyGetValue(0);
    KFCurveRange passed{firstValue, firstValue};
    for (int key = 0; key <= last; ++key) {
        if (!isConstant[key]) {
            kept.push_back(key);
            continue;
        }
        // True as long as no key has been kept, not when the first one has.
        const bool isFirstKept = kept.empty();
        const double keptValue = isFirstKept ? firstValue : curve.KeyGetValue(kept.back());
        // The range starts afresh behind a kept key, with the segment that leaves it. Otherwise it
        // keeps growing over dropped keys, so that a slow drift can't add up unnoticed.
        if (!isFirstKept && kept.back() == key - 1)
            passed = GetValueRange(curve, key - 1);
        const double value = curve.KeyGetValue(key);
        passed.Include(key < last ? GetValueRange(curve, key) : KFCurveRange{value, value});
        // Before the first kept key, only the value of the key behind matters, as the curve will
        // be flat up to there. If even the last key could go with none kept, all must be near to
        // the first value, which then becomes the curve's default.
        if (!(key == last || isNear(passed, curve.KeyGetValue(key + 1))) ||
            !((isFirstKept && key < last) || isNear(passed, keptValue)))
            kept.push_back(key);
    }
    if (kept.empty() && mOptions.KeepOneKey)
        kept.push_back(0);
    return kept;
}

bool KFCurveFilterConstantKeyReducer::Apply(KFCurve& curve) {
    if (curve.KeyGetCount() == 0)
        return Fail(eNoKey, "ConstantKeyReducer, No key to be filtered.");
    if (!HasMemoryFor(curve.KeyGetCount()))
        return false;
    const KSdkVector<int> kept = FindKeysToKeep(curve);
    // Nothing to remove, so the curve is not rewritten and its slopes stay as they are.
    if (std::ssize(kept) == curve.KeyGetCount())
        return true;

    KFCurveModification modification(curve);
    // Must be made before the keys are cleared: values, keys and slopes are all read from it
    // afterwards.
    const std::unique_ptr<KFCurve> former(curve.Copy());
    curve.KeyClear();
    if (kept.empty())
        curve.SetValue(former->KeyGetValue(0));
    for (const int key : kept)
        curve.KeyAppend(former->KeyGetTime(key), former.get(), key);

    // Where keys are gone, the curve is flat at both ends; automatic slopes would leave the value in between.
    // A key that still has both neighbours has its slopes, too.
    for (int i = 0; i < curve.KeyGetCount(); ++i) {
        // Key i of the new curve was key kept[i] of the former one. With 0, 3 and 4 kept, key 0
        // gets two flat slopes, key 3 keeps just its right one and key 4 just its left one.
        const int key = kept[i];
        const bool followsKey = i > 0 && kept[i - 1] == key - 1;
        const bool leadsToKey = i + 1 < std::ssize(kept) && kept[i + 1] == key + 1;
        if (followsKey && leadsToKey)
            continue;
        curve.KeySetSlopes(i, followsKey ? former->KeyGetLeftDerivative(key) : 0.0f,
                           leadsToKey ? former->KeyGetRightDerivative(key) : 0.0f);
    }
    return true;
}

bool IsKeyConstant(const KFCurve& curve, int key, int first, int last, float low, float high) {
    // The window is cut off at the given ends: for key 0 with first 0, keys 2, 1 and 0 are looked
    // at.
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
