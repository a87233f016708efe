#include "kfcurve/kfcurvesteps.h"

#include "kfcurve/kfcurveextrapolatedkeys.h"
#include "kfcurve/kfcurveplottedvalues.h"

#include <algorithm>
#include <functional>
#include <iterator>

namespace ozaplugins_200602_KFCurve {

namespace {

/// Whether a key starts a step of that kind to another value.
bool StartsStep(const KFCurve& curve, int key, unsigned constantMode) {
    return key >= 0 && key + 1 < curve.KeyGetCount() && curve.KeyGetInterpolation(key) == kCurveConstant &&
           curve.KeyGetConstantMode(key) == constantMode &&
           curve.KeyGetValue(key) != curve.KeyGetValue(key + 1);
}
bool ArrivesWithJump(const KFCurve& curve, int key) { return StartsStep(curve, key - 1, kConstantStandard); }
bool LeavesWithJump(const KFCurve& curve, int key) { return StartsStep(curve, key, kConstantNext); }

bool HasSteps(const KFCurve* curve) {
    for (int key = 0; key < curve->KeyGetCount(); ++key)
        if (curve->KeyGetInterpolation(key) == kCurveConstant)
            return true;
    return false;
}

/// Where curves jump between two samples: when they reach the second one, or right behind the first.
enum EJump { eNoJump, eJumpAtStart, eJumpAtStop };

EJump FindJump(std::span<const KFCurve* const> curves, KTime start, KTime stop, KTime period) {
    EJump jump = eNoJump;
    for (const KFCurve* curve : curves)
        for (int key = curve->KeyFindAtOrAfter(start);
             key < curve->KeyGetCount() && curve->KeyGetTime(key) <= stop; ++key) {
            const KTime time = curve->KeyGetTime(key);
            if ((start < time && ArrivesWithJump(*curve, key)) ||
                (time < stop && LeavesWithJump(*curve, key)))
                jump = std::max(jump, IsRightBefore(start, time, period) ? eJumpAtStart : eJumpAtStop);
        }
    return jump;
}

/// The times from start on at which curves step, and the stop behind them.
KSdkVector<KTime> FindStepTimes(std::span<const KFCurve* const> curves, KTime start, KTime stop,
                                KTime period) {
    // A curve that repeats itself may step twice within some ticks, and is sampled at the first of them.
    KSdkVector<KTime> found;
    for (const KFCurve* curve : curves) {
        KTime last = kMinusInfinity;
        for (int key = curve->KeyFindAtOrAfter(start);
             key < curve->KeyGetCount() && curve->KeyGetTime(key) < stop; ++key) {
            const KTime time = curve->KeyGetTime(key);
            if (!IsRightBefore(last, time, period) &&
                (ArrivesWithJump(*curve, key) || LeavesWithJump(*curve, key)))
                found.push_back(last = time);
        }
    }
    std::ranges::sort(found, std::greater());

    // Of the keys that several curves have for one frame, the last one counts: by then, all have changed.
    KSdkVector<KTime> steps = {stop};
    for (const KTime time : found)
        if (!IsRightBefore(time, steps.back(), period))
            steps.push_back(time);
    std::ranges::reverse(steps);
    return steps;
}

} // namespace

const KFCurve& GetCurveInSpan(const KFCurve& curve, const KTimeSpan& span,
                              KSdkVector<std::unique_ptr<KFCurve>>& copies) {
    std::unique_ptr<KFCurve> copy;
    if (GoesOnBeyondKeys(curve))
        copy = CopyWithExtrapolatedKeys(curve, span.GetStart(), span.GetStop());
    if (!copy)
        return curve;
    copies.push_back(std::move(copy));
    return *copies.back();
}

KSdkVector<const KFCurve*> GetCurvesInSpan(KFCurveNode& node, int value, const KTimeSpan& span,
                                           KSdkVector<std::unique_ptr<KFCurve>>& copies) {
    KSdkVector<const KFCurve*> curves;
    for (KFCurveNode* layer = &node; layer && !layer->TimeWarpGet(); layer = layer->LayerGet())
        for (int i = 0; i < KFCurveNode::kMaxLayeredValues; ++i) {
            KFCurveNode* part = value < 0 || i == value ? GetValueNode(*layer, i) : nullptr;
            // A node without members is its own part, and has no further layers as such.
            for (; part && !part->TimeWarpGet(); part = part == layer ? nullptr : part->LayerGet())
                if (part->FCurveGet())
                    curves.push_back(&GetCurveInSpan(*part->FCurveGet(), span, copies));
        }
    return curves;
}

void AddStepTimes(KSdkVector<KTime>& times, std::span<const KFCurve* const> curves, KTime period) {
    const KSdkVector<KTime> steps = FindStepTimes(curves, times.front(), times.back(), period);
    std::erase_if(times, [&](KTime time) {
        const auto next = std::ranges::lower_bound(steps, time);
        return IsRightBefore(time, *next, period) ||
               (next != steps.begin() && IsRightBefore(*std::prev(next), time, period));
    });
    KSdkVector<KTime> all;
    all.reserve(times.size() + steps.size());
    std::ranges::merge(times, steps, std::back_inserter(all));
    times = std::move(all);
}

void KeepSteps(KFCurve& samples, std::span<const KFCurve* const> curves, KTime period) {
    KSdkVector<const KFCurve*> stepped;
    std::ranges::copy_if(curves, std::back_inserter(stepped), HasSteps);
    if (stepped.empty())
        return;

    KFCurveModification modification(samples);
    for (int key = 0; key + 1 < samples.KeyGetCount(); ++key) {
        const EJump jump = FindJump(stepped, samples.KeyGetTime(key), samples.KeyGetTime(key + 1), period);
        if (jump != eNoJump) {
            samples.KeySetInterpolation(key, kCurveConstant);
            samples.KeySetConstantMode(key, jump == eJumpAtStart ? kConstantNext : kConstantStandard);
            // Smooth samples beside a jump would swing: their slopes follow it.
            for (const int neighbour : {key - 1, key + 1})
                if (neighbour >= 0 && samples.KeyGetInterpolation(neighbour) == kCurveCubic &&
                    !samples.KeyGetPtr(neighbour)->HasUserSlopes())
                    samples.KeySetInterpolation(neighbour, kCurveLinear);
        } else if (samples.KeyGetInterpolation(key) == kCurveConstant &&
                   samples.KeyGetValue(key) != samples.KeyGetValue(key + 1)) {
            // Something else moves what was held.
            samples.KeySetInterpolation(key, kCurveLinear);
        }
    }
}

} // namespace ozaplugins_200602_KFCurve
