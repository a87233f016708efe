#include "kfcurve/kfcurvefilterkeyreducer.h"

#include "kfcurve/kfcurvefilterkeysync.h"
#include "kfcurve/kfcurvenode.h"
#include "kfcurve/kfcurveutils.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <utility>
#include <vector>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KFCurveFilterKeyReducer, KFCurveFilter)

namespace {

/// Adds a key with the value and the slopes of a source key.
int AddKeyOf(KFCurve& target, const KFCurve& source, int sourceKey) {
    const float leaving = source.KeyGetRightDerivative(sourceKey);
    const bool hasBreak = source.KeyGetLeftDerivative(sourceKey) != leaving;
    KFCurveKey key;
    key.Set(source.KeyGetTime(sourceKey), source.KeyGetValue(sourceKey), kCurveCubic,
            hasBreak ? kTangeantUserBreak : kTangeantUser, leaving, 0.0f);
    return target.KeyAdd(key.GetTime(), key);
}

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

    AddKeyOf(target, source, first);
    const int end = AddKeyOf(target, source, last);
    // The last key of a curve has no slope of its own to lead on with.
    if (last == count - 1)
        target.KeySetTangeantMode(end, kTangeantAuto);
    target.KeySetLeftDerivative(end, source.KeyGetLeftDerivative(last));
    Subdivise(source, target, first, last);
    return true;
}

bool KFCurveFilterKeyReducer::Subdivise(const KFCurve& source, KFCurve& target, int first, int last) {
    const double largestError = mPrecision * mPrecision;
    const int countBefore = target.KeyGetCount();
    std::vector<std::pair<int, int>> stretches{{first, last}};
    while (!stretches.empty()) {
        const auto [from, to] = stretches.back();
        stretches.pop_back();
        int worst = from;
        if (!(FindMaxError(source, target, from, to, worst) > largestError) || worst == from) {
            UpdateProgressInformation(KTime(from), KTime(to));
            continue;
        }

        const int added = AddKeyOf(target, source, worst);
        target.KeySetLeftDerivative(added, source.KeyGetLeftDerivative(worst));
        target.KeySetLeftDerivative(added + 1, source.KeyGetLeftDerivative(to));
        stretches.emplace_back(worst, to);
        stretches.emplace_back(from, worst);
    }
    return target.KeyGetCount() > countBefore;
}

double KFCurveFilterKeyReducer::FindMaxError(const KFCurve& source, const KFCurve& target, int first,
                                             int last, int& index) const {
    double largest = 0.0;
    int hint = 0;
    for (int i = first; i < last; ++i) {
        const double distance = target.Evaluate(source.KeyGetTime(i), &hint) - source.KeyGetValue(i);
        if (distance * distance > largest) {
            largest = distance * distance;
            index = i;
        }
    }
    return largest;
}

} // namespace ozaplugins_200602_KFCurve
