#pragma once

#include "kfcurve/kfcurve.h"

#include <cstdint>

namespace ozaplugins_200602_KFCurve {

// Distances between key times. Times from files may lie further apart than a signed tick count can tell.

inline std::uint64_t GetTicksBetween(KTime earlier, KTime later) {
    return static_cast<std::uint64_t>(later.GetTicks()) - static_cast<std::uint64_t>(earlier.GetTicks());
}

inline double TicksToSeconds(std::uint64_t ticks) {
    return static_cast<double>(static_cast<long double>(ticks) / KTime::kTicksPerSecond);
}

inline double GetSecondsBetween(KTime earlier, KTime later) {
    return TicksToSeconds(GetTicksBetween(earlier, later));
}

/// The slope of the straight line from a key to the next.
inline double GetChord(const KFCurve& curve, int index) {
    const double rise = curve.KeyGetValue(index + 1) - curve.KeyGetValue(index);
    return rise / GetSecondsBetween(curve.KeyGetTime(index), curve.KeyGetTime(index + 1));
}

/// The sum of two times, which ends at plus and minus infinity instead of wrapping.
inline KTime AddSaturated(KTime time, KTime offset) {
    std::int64_t sum;
    if (__builtin_add_overflow(time.GetTicks(), offset.GetTicks(), &sum))
        return offset < KTime(0) ? kMinusInfinity : kPlusInfinity;
    return KTime(sum);
}

/// More samples than any animation needs: only damaged key times and periods ask for them.
inline constexpr std::uint64_t kMaxSampleCount = 1 << 22;

/// The number of times start, start + period, start + 2 · period ... up to stop. 0, for nothing to do, also
/// for a period that is not positive, for more than kMaxSampleCount samples, and where no time follows them.
inline int GetSampleCount(KTime start, KTime stop, KTime period) {
    if (stop < start || period <= KTime(0) || AddSaturated(stop, period) == kPlusInfinity)
        return 0;
    const std::uint64_t steps = GetTicksBetween(start, stop) / static_cast<std::uint64_t>(period.GetTicks());
    return steps < kMaxSampleCount ? static_cast<int>(steps) + 1 : 0;
}

/// Whether less than 1/40 period lies between a time and a later one. Where frames are no whole number of
/// ticks, samples miss the keys on them by less.
inline bool IsRightBefore(KTime time, KTime later, KTime period) {
    return time <= later &&
           GetTicksBetween(time, later) <= static_cast<std::uint64_t>(period.GetTicks() - 1) / 40;
}

/// When to take a sample: with the next key if it comes right before that. A step there would not show yet.
inline KTime GetSampleTime(KTime time, KTime nextKey, KTime period) {
    return IsRightBefore(time, nextKey, period) ? nextKey : time;
}
inline KTime GetSampleTime(KTime time, const KFCurve& curve, KTime period) {
    const int next = curve.KeyFindAtOrAfter(time);
    return next < curve.KeyGetCount() ? GetSampleTime(time, curve.KeyGetTime(next), period) : time;
}

} // namespace ozaplugins_200602_KFCurve
