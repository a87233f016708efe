#pragma once

#include "kbaselib/ksdkvector.h"
#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurvenode.h"

#include <algorithm>
#include <memory>
#include <span>

namespace ozaplugins_200602_KFCurve {

using ozaplugins_200602::KSdkVector;

// Samples of stepped curves. They change when the curves do, and not with the next sample.

/// When to sample a node with its layers, as GetSampleTime has it for a curve.
inline KTime GetSampleTime(KTime time, const KFCurveNode& node, KTime period) {
    return GetSampleTime(time, node.GetNextKeyTime(time - KTime(1), nullptr, true), period);
}

/// The times of that many samples from the start on, none behind the stop. One that would come right before a
/// key of the source, a curve or a node, or before the stop is taken there.
template <typename Source>
KSdkVector<KTime> GetSampleTimes(const Source& source, KTime start, KTime stop, KTime period, int count) {
    KSdkVector<KTime> times;
    for (int i = 0; i < count; ++i) {
        const KTime time = GetSampleTime(start + period * i, source, period);
        times.push_back(GetSampleTime(std::min(time, stop), stop, period));
    }
    return times;
}

/// The curve with keys for what it repeats in the span. When it gets any, it is copied.
const KFCurve& GetCurveInSpan(const KFCurve& curve, const KTimeSpan& span,
                              KSdkVector<std::unique_ptr<KFCurve>>& copies);

/// The curves of a node, its layers and those of its members that make up one of its values, or all of them
/// with -1. They have keys for what they repeat in the span: repeated steps are steps, too.
///
/// What a time warp plays is left out: its keys don't tell when it steps. Without one, a value's own curve
/// comes first.
KSdkVector<const KFCurve*> GetCurvesInSpan(KFCurveNode& node, int value, const KTimeSpan& span,
                                           KSdkVector<std::unique_ptr<KFCurve>>& copies);

/// Adds the times at which curves step to those of samples, which rise. A sample right beside such a time
/// gives way to it, but the last one stays.
void AddStepTimes(KSdkVector<KTime>& times, std::span<const KFCurve* const> curves, KTime period);

/// Has samples, taken at such times, jump where one of the curves that move them steps, and nowhere else. The
/// sample before a step holds until then.
void KeepSteps(KFCurve& samples, std::span<const KFCurve* const> curves, KTime period);

} // namespace ozaplugins_200602_KFCurve
