#include "kfcurve/kfcurvefilterkeyreducer.h"

#include "kbaselib/ksdkvector.h"
#include "kfcurve/kfcurvedeviation.h"
#include "kfcurve/kfcurvefilterkeysync.h"
#include "kfcurve/kfcurvenode.h"
#include "kfcurve/kfcurveutils.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <memory>
#include <utility>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;
using ozaplugins_200602::KSdkVector;

K_DEFINE_CLASS(KFCurveFilterKeyReducer, KFCurveFilter)

namespace {

/// Adds a source key that leads to another one: by a smooth segment, or by that of the source when the other
/// one is the next. Steps and weights are only kept so.
void AddKeyOf(KFCurve& target, const KFCurve& source, int sourceKey, int nextKey) {
    const KFCurveKey& model = *source.KeyGetPtr(sourceKey);
    const float leaving = source.KeyGetRightDerivative(sourceKey);
    const bool hasBreak = source.KeyGetLeftDerivative(sourceKey) != leaving;
    const bool isSameSegment = nextKey == sourceKey + 1;
    KFCurveKey key;
    key.Set(model.GetTime(), model.GetValue(), kCurveCubic, hasBreak ? kTangeantUserBreak : kTangeantUser,
            leaving, source.KeyGetLeftDerivative(nextKey));
    if (isSameSegment && model.GetInterpolation() == kCurveConstant) {
        key.SetInterpolation(kCurveConstant);
        key.SetTangeantMode(model.GetConstantMode());
    } else if (isSameSegment && model.GetInterpolation() == kCurveCubic && !model.IsCubicWith(kTangeantTCB)) {
        key.SetTangeantWeightMode(model.GetTangeantWeightMode());
        for (const EKFCurveDataIndex weight : {eKFCurveRightWeight, eKFCurveNextLeftWeight})
            key.SetDataDouble(weight, model.GetDataDouble(weight));
    }
    target.KeyAdd(key.GetTime(), key);
}

/// A stretch of source keys that still has to be looked at.
struct Stretch {
    int First;
    int Last;
    int Depth; ///< how often it was divided
};

} // namespace

KFCurveFilterKeyReducer::KFCurveFilterKeyReducer() : KFCurveFilter("Bezier Fit/Key Reducer") {}

void KFCurveFilterKeyReducer::Reset() {
    mPrecision = 1.0;
    mKeySync = false;
    KFCurveFilter::Reset();
}

template <typename... Target> void KFCurveFilterKeyReducer::SyncKeys(Target&&... target) const {
    KFCurveFilterKeySync keySync;
    keySync.SetStartTime(GetStartTime());
    keySync.SetStopTime(GetStopTime());
    keySync.Apply(target...);
}

bool KFCurveFilterKeyReducer::Apply(KFCurveNode& node, bool recursive) {
    // Only the children of this node are synchronised, not theirs in turn.
    const bool keySync = std::exchange(mKeySync, false);
    KFCurveFilter::Apply(node, recursive);
    mKeySync = keySync;
    if (mKeySync && node.GetCount() > 1)
        SyncKeys(node, recursive);
    return true;
}

bool KFCurveFilterKeyReducer::Apply(KFCurve** curves, int count) {
    KFCurveFilter::Apply(curves, count);
    if (mKeySync && count > 1)
        SyncKeys(curves, count);
    return true;
}

bool KFCurveFilterKeyReducer::Apply(KFCurve& curve) {
    const int count = curve.KeyGetCount();
    if (count < 2)
        return Fail(eLeftUnchanged, "KeyReducer, No key were changed by filter.");
    const KTime start = std::max(GetStartTime(), curve.KeyGetTime(0));
    const KTime stop = std::min(GetStopTime(), curve.KeyGetTime(count - 1));
    if (stop <= start)
        return Fail(eLeftUnchanged, "KeyReducer, Invalid Time Span. No key were changed by filter.");
    if (!HasMemoryFor(count))
        return false;

    const std::unique_ptr<KFCurve> source(curve.Copy()), fit(KFCurveCreate());
    fit->CopyFrom(curve, false);
    KeyReducer(*source, *fit, start, stop);
    KFCurveUtils::Merge(*source, *fit, curve);
    return true;
}

bool KFCurveFilterKeyReducer::KeyReducer(const KFCurve& source, KFCurve& target, KTime start, KTime stop) {
    const int count = source.KeyGetCount();
    if (count == 0)
        return false;
    const int first = std::max(static_cast<int>(std::floor(source.KeyFind(start))), 0);
    const int last = std::min(static_cast<int>(std::ceil(source.KeyFind(stop))), count - 1);

    if (first == last)
        return false;

    // The last key of a curve has no slope of its own to lead on with.
    const bool isEnd = last == count - 1;
    const float arriving = source.KeyGetLeftDerivative(last), leaving = source.KeyGetRightDerivative(last);
    KFCurveKey end;
    end.Set(source.KeyGetTime(last), source.KeyGetValue(last), kCurveCubic,
            isEnd ? kTangeantAuto : kTangeantUserBreak, isEnd ? 0.0f : leaving, 0.0f);
    target.KeyAdd(end.GetTime(), end);
    Subdivise(source, target, first, last);
    target.KeySetSlopes(target.KeyFindAtOrAfter(end.GetTime()), arriving, leaving);
    return true;
}

bool KFCurveFilterKeyReducer::Subdivise(const KFCurve& source, KFCurve& target, int first, int last) {
    // Curves hold single precision.
    constexpr double rounding = 1e-5;
    const double largestError = mPrecision * mPrecision * (1.0 + rounding);
    const int mostDivisions = 2 * std::bit_width(static_cast<unsigned>(last - first));

    // The keys to add come out in the order of time. Each stretch is fitted on its own, by a curve of two
    // keys.
    KSdkVector<int> kept{first};
    KSdkVector<Stretch> stretches{{first, last, 0}};
    while (!stretches.empty()) {
        const auto [from, to, depth] = stretches.back();
        stretches.pop_back();
        int worst = from;
        if (to - from > 1) {
            KFCurve fit;
            fit.KeyAppendFast(source.KeyGetTime(to), source.KeyGetValue(to));
            fit.KeySetTangeantMode(0, kTangeantUser);
            AddKeyOf(fit, source, from, to);
            if (!(FindMaxError(source, fit, from, to, worst) > largestError))
                worst = from;
        }
        if (worst == from) {
            kept.push_back(to);
            UpdateProgressInformation(KTime(from), KTime(to));
            continue;
        }

        // A curve that is worst at its ends again and again would take its length for every key.
        if (depth > mostDivisions)
            worst = from + (to - from) / 2;
        stretches.push_back({worst, to, depth + 1});
        stretches.push_back({from, worst, depth + 1});
    }

    for (std::size_t i = 0; i + 1 < kept.size(); ++i)
        AddKeyOf(target, source, kept[i], kept[i + 1]);
    return kept.size() > 2;
}

double KFCurveFilterKeyReducer::FindMaxError(const KFCurve& source, const KFCurve& target, int first,
                                             int last, int& index) const {
    double largest = 0.0;
    int sourceHint = first, targetHint = 0;
    for (int i = first; i < last; ++i) {
        const KTime start = source.KeyGetTime(i), stop = source.KeyGetTime(i + 1);
        const double difference = GetLargestDifference(source, target, start, stop, &sourceHint, &targetHint);
        if (!(difference > largest))
            continue;
        largest = difference;

        // Of the segment's two keys, the worse one, unless the target has it already.
        const auto getError = [&](int key) {
            return std::fabs(target.Evaluate(source.KeyGetTime(key)) - source.KeyGetValue(key));
        };
        const bool isBehind = i == first || (i + 1 < last && getError(i + 1) > getError(i));
        index = isBehind && i + 1 < last ? i + 1 : i;
    }
    return largest * largest;
}

} // namespace ozaplugins_200602_KFCurve
