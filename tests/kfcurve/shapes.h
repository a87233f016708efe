/*
 * Gives tests a second opinion on how a curve runs, and random curves to try it on. A Shape copies
 * times, values, slopes and weights of a curve into segments of its own, so it can be taken before
 * an operation and compared with the curve afterwards. GetDifference then walks over a span,
 * evaluates both and returns one relative number. The slopes still come from the curve's getters;
 * only the path between the keys is worked out independently.
 */
#pragma once

#include "tests/kfcurve/curves.h"

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

namespace ozaplugins_200602_KFCurve {

/// What a curve looks like between its first and its last key: Bezier segments, solved by halving and without
/// any code of the curve's. It stays as it is when the curve changes.
class Shape {
public:
    // Two keys are needed at least: with fewer there is no segment, and the other methods read the
    // first or last one unchecked. The values follow the order of the members of Segment.
    explicit Shape(const KFCurve& curve) {
        for (int i = 0; i + 1 < curve.KeyGetCount(); ++i)
            mSegments.push_back({curve.KeyGetTime(i).GetSecondDouble(),
                                 curve.KeyGetTime(i + 1).GetSecondDouble(), curve.KeyGetValue(i),
                                 curve.KeyGetValue(i + 1), curve.KeyGetRightDerivative(i),
                                 curve.KeyGetLeftDerivative(i + 1), curve.KeyGetRightTangeantWeight(i),
                                 curve.KeyGetLeftTangeantWeight(i + 1), curve.KeyGetInterpolation(i),
                                 curve.KeyGetConstantMode(i)});
    }

    // The last segment that has started wins, so a time on a key belongs to the segment after it.
    // Earlier times use the first segment.
    double Evaluate(double time) const {
        const Segment* segment = &mSegments.front();
        for (const Segment& candidate : mSegments)
            if (candidate.Start <= time)
                segment = &candidate;
        return segment->Evaluate(time);
    }

    double GetStart() const { return mSegments.front().Start; }
    double GetStop() const { return mSegments.back().Stop; }

    /// The largest difference at a thousand times from start to stop, as a part of the values there.
    double GetDifference(const KFCurve& curve, double start, double stop, double factor = 1.0,
                         double stretch = 1.0) const {
        // The range starts at 1, so for small values the difference is absolute and nothing is
        // divided by zero.
        double largest = 0.0, range = 1.0;
        int hint = 0;
        for (int i = 0; i <= 1000; ++i) {
            // The 0.37 keeps the samples off start and stop. With a stretch of 2, the curve at 4
            // seconds is compared with the shape at 2.
            const KTime time = Seconds((start + (stop - start) * (i + 0.37) / 1001.0) * stretch);
            // Goes back from the rounded KTime, so both sides are evaluated at the same tick.
            const double expected = factor * Evaluate(time.GetSecondDouble() / stretch);
            largest = std::max(largest, std::fabs(curve.Evaluate(time, &hint) - expected));
            range = std::max(range, std::fabs(expected));
        }
        return largest / range;
    }
    double GetDifference(const KFCurve& curve) const { return GetDifference(curve, GetStart(), GetStop()); }

private:
    struct Segment {
        double Start, Stop, First, Last, Leaving, Arriving, LeavingWeight, ArrivingWeight;
        unsigned Interpolation, ConstantMode;

        double Evaluate(double time) const {
            // kConstantNext shows the next value at once, the other mode only when the segment's
            // stop is reached.
            if (Interpolation == kCurveConstant)
                return ConstantMode == kConstantNext || time >= Stop ? Last : First;
            const double duration = Stop - Start, part = std::clamp((time - Start) / duration, 0.0, 1.0);
            if (Interpolation == kCurveLinear)
                return First + part * (Last - First);
            const auto solve = [](double u, double p0, double p1, double p2, double p3) {
                const double v = 1 - u;
                return v * v * v * p0 + 3 * v * v * u * p1 + 3 * v * u * u * p2 + u * u * u * p3;
            };
            double low = 0, high = 1;
            // Time is itself a Bezier polynomial of u, and it rises steadily for weights from 0 to
            // 1, so halving finds the one u for this part. It takes 40 rounds to get below 1e-12.
            while (high - low > 1e-12) {
                const double middle = (low + high) / 2;
                (solve(middle, 0, LeavingWeight, 1 - ArrivingWeight, 1) < part ? low : high) = middle;
            }
            // A control value is the slope times its part of the duration away from the key: slope
            // 3 with weight 0.5 over 2 seconds gives First + 3.
            return solve(low, First, First + Leaving * LeavingWeight * duration,
                         Last - Arriving * ArrivingWeight * duration, Last);
        }
    };

    std::vector<Segment> mSegments;
};

/// Keys of all kinds at uneven times, some of them of equal values.
inline void AddRandomKeys(KFCurve& curve, std::mt19937& random, int count) {
    // Gives 0 to choices - 1, while draw includes both of its limits.
    const auto pick = [&random](int choices) { return static_cast<int>(random() % choices); };
    const auto draw = [&random](double low, double high) {
        return static_cast<float>(low + (high - low) * (random() % 100001) / 100000.0);
    };
    // The index is drawn from 0 to 7, so the list must keep eight entries. kTangeantAuto stands
    // twice and comes up twice as often.
    constexpr unsigned kModes[] = {kTangeantAuto, kTangeantAuto,      kTangeantAuto | kTangeantClamp,
                                   kTangeantUser, kTangeantUserBreak, kTangeantAutoBreak | kTangeantClamp,
                                   kTangeantTCB,  kTangeantAutoBreak};
    double seconds = draw(-3, 3);
    for (int key = 0; key < count; ++key) {
        // One key in four repeats the value before it, which is the case where clamped tangents
        // turn flat. The test for key > 0 has to come first.
        const float value = key > 0 && pick(4) == 0 ? curve.KeyGetValue(key - 1) : draw(-100, 100);
        const KTime time = Seconds(seconds);
        // 0 makes a step and 1 a straight segment; the other six of eight become cubic.
        const int kind = pick(8);
        if (kind < 2) {
            const unsigned mode = pick(2) ? kConstantNext : kConstantStandard;
            curve.KeySet(key, time, value, kind ? kCurveLinear : kCurveConstant, kind ? 0 : mode);
        } else if (const unsigned mode = kModes[pick(8)]; mode == kTangeantTCB) {
            curve.KeySetTCB(key, time, value, draw(-1, 1), draw(-1, 1), draw(-1, 1));
        } else {
            const bool isSmooth = (mode & kTangeantAuto) && pick(2);
            // For automatic modes the numbers are amounts, for user modes slopes, hence the
            // different limits.
            const float reach = mode & kTangeantAuto ? 300 : 60;
            curve.KeySet(key, time, value, kCurveCubic, mode, isSmooth ? 0 : draw(-reach, reach),
                         isSmooth ? 0 : draw(-reach, reach), pick(3) ? 0 : kWeightedAll, draw(0.1, 0.6),
                         draw(0.1, 0.6));
        }
        // At least 0.1 seconds are added, so times rise with the key index.
        seconds += draw(0.1, 2);
    }
}

} // namespace ozaplugins_200602_KFCurve
