#include "kfcurve/kfcurveextrapolatedkeys.h"

#include "kfcurve/kfcurvedistances.h"

#include <algorithm>
#include <tuple>

namespace ozaplugins_200602_KFCurve {

namespace {

constexpr KTime kOneTick(1);

using CurveOwner = std::unique_ptr<KFCurve>;

/// The keys with slopes only, so that each segment can stand alone.
CurveOwner CopyWithSlopes(const KFCurve& curve) {
    CurveOwner copy(curve.Copy());
    for (int key = 0; key < copy->KeyGetCount(); ++key)
        copy->KeyUseSlopes(key);
    return copy;
}

/// The keys of such a curve in reverse, from the same first time on.
CurveOwner Reverse(const KFCurve& curve) {
    const int last = curve.KeyGetCount() - 1;
    CurveOwner reversed(KFCurveCreate());
    for (int key = last; key >= 0; --key) {
        const int model = std::max(key - 1, 0); // starts the segment that now leaves the key
        const KTime time = curve.KeyGetTime(0) + (curve.KeyGetTime(last) - curve.KeyGetTime(key));
        const unsigned interpolation = curve.KeyGetInterpolation(model);
        if (interpolation == kCurveConstant) {
            reversed->KeySet(last - key, time, curve.KeyGetValue(key), interpolation,
                             curve.KeyGetConstantMode(model) ^ kConstantNext);
            continue;
        }
        const unsigned weights = (curve.KeyIsLeftTangeantWeighted(key) ? kWeightedRight : 0) |
                                 (curve.KeyIsRightTangeantWeighted(model) ? kWeightedNextLeft : 0);
        reversed->KeySet(last - key, time, curve.KeyGetValue(key), interpolation, kTangeantUserBreak,
                         -curve.KeyGetLeftDerivative(key), -curve.KeyGetRightDerivative(model), weights,
                         curve.KeyGetLeftTangeantWeight(key), curve.KeyGetRightTangeantWeight(model));
    }
    return reversed;
}

/// Adds a cycle of keys at a time. When the curve jumps there, one of the two keys that meet gives way by a
/// tick, or goes when it would never show.
void AppendCycle(KFCurve& curve, const KFCurve& cycle, KTime time, bool showsCycleAtTime) {
    const KTime offset = time - cycle.KeyGetTime(0);
    const int seam = curve.KeyGetCount() - 1;
    int next = 0;
    if (seam >= 0 && curve.KeyGetValue(seam) == cycle.KeyGetValue(0)) {
        const float arriving = curve.KeyGetLeftDerivative(seam);
        KFCurveKey key = cycle.KeyGet(0);
        key.SetTime(time);
        curve.KeySet(seam, key);
        next = 1;
        for (; next < cycle.KeyGetCount() && next < 2; ++next)
            curve.KeyAppend(cycle.KeyGetTime(next) + offset, &cycle, next);
        curve.KeySetSlopes(seam, arriving, cycle.KeyGetRightDerivative(0));
    } else if (seam >= 0) {
        const bool isHeldUntilSeam = seam > 0 && curve.KeyGetInterpolation(seam - 1) == kCurveConstant &&
                                     curve.KeyGetConstantMode(seam - 1) == kConstantStandard;
        if (showsCycleAtTime && isHeldUntilSeam)
            curve.KeyRemove(seam);
        else if (showsCycleAtTime)
            curve.KeySetTime(seam, time - kOneTick);
        curve.KeyAppend(showsCycleAtTime ? time : time + kOneTick, &cycle, next++);
    }
    for (; next < cycle.KeyGetCount(); ++next)
        curve.KeyAppend(cycle.KeyGetTime(next) + offset, &cycle, next);
}

/// How a curve goes on at one side of its keys, and how far that is asked for.
struct Side {
    unsigned Type;
    unsigned Count;
    std::uint64_t Distance;
    std::uint64_t Span; ///< the length of all keys

    bool Keeps() const { return Type == kExtrapolationKeepSlope && Count > 0 && Distance > 0; }
    std::uint64_t CountCycles() const {
        const bool repeats = Type == kExtrapolationRepetition || Type == kExtrapolationMirror;
        return repeats && Distance > 0 ? std::min<std::uint64_t>(Count, Distance / Span + 1) : 0;
    }
};

/// Replaces the keys by those of all cycles from start to stop.
void WriteCycles(KFCurve& keys, const Side& before, const Side& after, KTime start, KTime stop) {
    const CurveOwner forward = CopyWithSlopes(keys), backward = Reverse(*forward);
    const int lastKey = keys.KeyGetCount() - 1;
    const KTime first = keys.KeyGetTime(0), last = keys.KeyGetTime(lastKey);
    const auto getCycle = [&](const Side& side, std::uint64_t distance) -> const KFCurve& {
        return side.Type == kExtrapolationMirror && distance % 2 == 0 ? *backward : *forward;
    };
    const auto getDistance = [&](std::uint64_t cycles) {
        return (last - first) * static_cast<std::int64_t>(cycles);
    };
    const std::uint64_t cyclesBefore = before.CountCycles(), cyclesAfter = after.CountCycles();
    const KTime writtenStart = first - getDistance(cyclesBefore),
                writtenStop = last + getDistance(cyclesAfter);
    const auto createRest = [](KTime from, KTime to, float value) {
        CurveOwner rest(KFCurveCreate());
        for (const KTime time : {from, to}) {
            rest->KeyAppendFast(time, value);
            rest->KeySetTangeantMode(rest->KeyGetCount() - 1, kTangeantUser);
        }
        return rest;
    };

    // When all cycles are shown, the end values go on before the first and behind the last one.
    keys.KeyClear();
    if (cyclesBefore > 0 && start < writtenStart)
        AppendCycle(keys, *createRest(start, writtenStart, forward->KeyGetValue(0)), start, true);
    for (std::uint64_t cycle = cyclesBefore; cycle > 0; --cycle)
        AppendCycle(keys, getCycle(before, cycle - 1), first - getDistance(cycle), false);
    AppendCycle(keys, *forward, first, true);
    for (std::uint64_t cycle = 0; cycle < cyclesAfter; ++cycle)
        AppendCycle(keys, getCycle(after, cycle), last + getDistance(cycle), cycle > 0);
    if (cyclesAfter > 0 && writtenStop < stop)
        AppendCycle(keys, *createRest(writtenStop, stop, forward->KeyGetValue(lastKey)), writtenStop, true);

    // What lies beyond the span is cut off.
    if (cyclesBefore > 0)
        keys.Delete(0, keys.KeyInsert(start) - 1);
    if (cyclesAfter > 0) {
        const int end = keys.KeyInsert(stop);
        keys.Delete(end + 1, keys.KeyGetCount() - 1);
    }
}

/// Adds the keys of a kept slope from an end key to a time. The slope ends after as many times the length of
/// the keys, and the value stays from there on.
void WriteKeptSlope(KFCurve& keys, const Side& side, KTime from, KTime to) {
    std::uint64_t reach;
    const bool isEndless = side.Count == kExtrapolationEndless ||
                           __builtin_mul_overflow(side.Span, std::uint64_t(side.Count), &reach);
    if (!isEndless && reach < side.Distance) {
        const KTime ticks(static_cast<std::int64_t>(reach));
        const bool isBefore = to < from;
        keys.KeyInsert(isBefore ? from - ticks : from + ticks);
        if (isBefore)
            keys.SetPreExtrapolation(kExtrapolationConstant);
        else
            keys.SetPostExtrapolation(kExtrapolationConstant);
    }
    keys.KeyInsert(to);
}

} // namespace

std::unique_ptr<KFCurve> CopyWithExtrapolatedKeys(const KFCurve& curve, KTime start, KTime stop) {
    if (!HasMemoryToEdit(curve.KeyGetCount()))
        return nullptr;
    CurveOwner result(curve.Copy());
    const int count = curve.KeyGetCount();
    if (count < 2)
        return result;
    const KTime first = curve.KeyGetTime(0), last = curve.KeyGetTime(count - 1);
    const std::uint64_t span = GetTicksBetween(first, last);
    const Side before = {curve.GetPreExtrapolation(), curve.GetPreExtrapolationCount(),
                         start < first ? GetTicksBetween(start, first) : 0, span};
    const Side after = {curve.GetPostExtrapolation(), curve.GetPostExtrapolationCount(),
                        last < stop ? GetTicksBetween(last, stop) : 0, span};
    if (before.CountCycles() + after.CountCycles() == 0 && !before.Keeps() && !after.Keeps())
        return result;

    // Only damaged times are so far away that cycles would leave the time line.
    constexpr KTime farthest(std::int64_t(1) << 61);
    const std::uint64_t mostCycles = kMaxSampleCount / count;
    if (before.CountCycles() > mostCycles || after.CountCycles() > mostCycles ||
        std::min(start, first) < KTime(-farthest.GetTicks()) || farthest < std::max(stop, last) ||
        !HasMemoryToEdit(static_cast<std::int64_t>(before.CountCycles() + after.CountCycles() + 1) * count))
        return nullptr;
    if (before.CountCycles() + after.CountCycles() > 0)
        WriteCycles(*result, before, after, start, stop);
    if (before.Keeps())
        WriteKeptSlope(*result, before, first, start);
    if (after.Keeps())
        WriteKeptSlope(*result, after, last, stop);
    return result;
}

void CopyExtrapolation(KFCurve& curve, const KFCurve& model) {
    curve.SetPreExtrapolation(model.GetPreExtrapolation());
    curve.SetPreExtrapolationCount(model.GetPreExtrapolationCount());
    curve.SetPostExtrapolation(model.GetPostExtrapolation());
    curve.SetPostExtrapolationCount(model.GetPostExtrapolationCount());
}

bool HaveSameCycle(const KFCurve& a, const KFCurve& b) {
    const auto describe = [](const KFCurve& curve) {
        return std::tuple(curve.KeyGetTime(0), curve.KeyGetTime(curve.KeyGetCount() - 1),
                          curve.GetPreExtrapolation(), curve.GetPreExtrapolationCount(),
                          curve.GetPostExtrapolation(), curve.GetPostExtrapolationCount());
    };
    return describe(a) == describe(b) && a.GetPreExtrapolation() != kExtrapolationKeepSlope &&
           a.GetPostExtrapolation() != kExtrapolationKeepSlope;
}

} // namespace ozaplugins_200602_KFCurve
