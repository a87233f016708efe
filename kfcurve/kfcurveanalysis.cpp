/*
 * Answers questions about the keys of a curve without changing it: how evenly they are spaced,
 * whether they look like sampled data, where a segment peaks and which tangents clamping holds
 * flat. The peak methods rest on FindPeaksOfSegment, which solves for the roots of the slope and
 * returns their times; the FindPeaks overloads pass those times on or evaluate the curve there.
 * Methods that take an index expect a valid key, and the peak methods expect another key behind
 * it.
 */
#include "kfcurve/kfcurve.h"
#include "kfcurve/kfcurvedistances.h"

#include <algorithm>
#include <cmath>

namespace ozaplugins_200602_KFCurve {

namespace {

/// Values that differ by no more count as equal to a clamped tangent.
constexpr double kClampTolerance = 0.0001;

bool IsNearly(float value, float other) {
    return std::fabs(static_cast<double>(value) - other) <= kClampTolerance;
}

} // namespace

// With fewer than two keys there is no period: average and smallest stay at infinity, largest at
// zero.
void KFCurve::KeyGetPeriods(KTime& average, KTime& smallest, KTime& largest) const {
    average = kPlusInfinity;
    smallest = kPlusInfinity;
    largest = KTime(0);
    for (int index = 1; index < mKeyCount; ++index) {
        const KTime period = KeyGetTime(index) - KeyGetTime(index - 1);
        smallest = std::min(smallest, period);
        largest = std::max(largest, period);
    }
    // The periods add up to the whole span, so keys at 0, 10 and 40 ticks give an average of 20.
    if (mKeyCount > 1)
        average = (GetLastTime() - GetFirstTime()) / KTime(mKeyCount - 1);
}

KTime KFCurve::KeyGetAverageRate(bool* regular, KTime* period, KTime* largest) const {
    KTime average, smallestPeriod, largestPeriod;
    KeyGetPeriods(average, smallestPeriod, largestPeriod);

    KTime tolerance;
    tolerance.SetSecondDouble(0.0001);
    const bool isRegular = average - tolerance < smallestPeriod && smallestPeriod < average + tolerance;
    if (regular) {
        *regular = isRegular;
        if (period)
            *period = average;
    }
    if (largest)
        *largest = largestPeriod;
    return average;
}

bool KFCurve::NormalsSeemsToComeFromAPlot() const {
    for (int index = 1; index < mKeyCount; ++index) {
        const KFCurveKey& key = *KeyGetPtr(index);
        if (key.GetInterpolation() == kCurveCubic && key.GetTangeantMode() == kTangeantAuto &&
            key.GetDataFloat(eKFCurveRightWord) == 0.0f && key.GetDataFloat(eKFCurveNextLeftWord) == 0.0f)
            return true;
    }
    return false;
}

// A mixture of kinds ends the search at once and so outranks uneven spacing, which is just noted
// while the loop goes on. The start is written from one key on, the period from two.
int KFCurve::GuessWasData(KTime* start, KTime* period) const {
    constexpr int kMixed = 0, kUneven = 1, kSampled = 2;

    if (mKeyCount > 0 && start)
        *start = GetFirstTime();
    if (mKeyCount < 2)
        return kUneven;

    const KTime firstPeriod = KeyGetTime(1) - KeyGetTime(0);
    if (period)
        *period = firstPeriod;
    int guess = kSampled;
    for (int index = 1; index < mKeyCount; ++index) {
        const KFCurveKey& key = *KeyGetPtr(index);
        const bool changesKind = (key.GetInterpolation() & ~KeyGetInterpolation(index - 1)) != 0;
        const bool hasOtherTangeants =
            key.GetInterpolation() == kCurveCubic && !key.IsCubicWith(kTangeantAuto);
        if (changesKind || hasOtherTangeants)
            return kMixed;
        // Gaps are held against the first one, give or take a tick: keys at 0, 10 and 21 still
        // count as sampled, keys at 0, 10 and 22 don't.
        const KTime deviation = key.GetTime() - KeyGetTime(index - 1) - firstPeriod;
        if (deviation < KTime(-1) || KTime(1) < deviation)
            guess = kUneven;
    }
    return guess;
}

KFCurve::Peaks KFCurve::FindPeaksOfSegment(int index) const {
    // The control values of the segment without weights.
    const KTime start = KeyGetTime(index);
    const KTime end = KeyGetTime(index + 1);
    const double duration = GetSecondsBetween(start, end);
    const double p0 = KeyGetValue(index);
    const double p3 = KeyGetValue(index + 1);
    const double p1 = p0 + KeyGetRightDerivative(index) * duration / 3.0;
    const double p2 = p3 - KeyGetLeftDerivative(index + 1) * duration / 3.0;

    // The slope is a parabola in the Bezier parameter; its roots are the peaks.
    const double a = 9.0 * p1 - 9.0 * p2 + 3.0 * p3 - 3.0 * p0;
    const double b = 6.0 * p2 - 12.0 * p1 + 6.0 * p0;
    const double c = 3.0 * p1 - 3.0 * p0;
    // For control values 0, 1, -1, 0 the coefficients are 18, -18 and 3, and the roots lie at
    // about 0.211 and 0.789.
    const double discriminant = b * b - 4.0 * a * c;

    Peaks peaks;
    const auto addRoot = [&](double root) {
        constexpr double longestSeconds = 1e8;
        // A straight line has a and b of zero; the 0 / 0 for its double root gives NaN, which is
        // dropped here, so it has no peak.
        if (!std::isfinite(root))
            return;
        KTime distance;
        distance.SetSecondDouble(std::clamp(duration * root, -longestSeconds, longestSeconds));
        const KTime time = AddSaturated(start, distance);
        peaks.Times[peaks.RootCount++] = time;
        // A root exactly on a key is kept in Times but doesn't count as inside.
        if (start < time && time < end)
            peaks.Inside[peaks.InsideCount++] = time;
    };
    if (discriminant > 0.0) {
        // A plain parabola has one peak, and rounding puts another one far away. So neither root is a
        // difference of numbers that are nearly equal.
        const double sum = -(b + std::copysign(std::sqrt(discriminant), b)) / 2.0;
        addRoot(std::fmin(sum / a, c / sum));
        if (a != 0.0)
            addRoot(std::fmax(sum / a, c / sum));
    } else if (discriminant == 0.0) {
        // The slope touches zero without changing sign, as it does at 0.5 for control values 0, 1,
        // 0, 1. That root counts as a peak too.
        addRoot(-b / (2.0 * a));
    }
    return peaks;
}

// The result counts the peaks inside the segment, yet times are written for roots outside it as
// well. If only the later root is inside, both times hold that one.
int KFCurve::FindPeaks(int index, KTime& peak1, KTime& peak2) const {
    const Peaks peaks = FindPeaksOfSegment(index);
    if (peaks.RootCount > 0)
        peak1 = peaks.InsideCount > 0 ? peaks.Inside[0] : peaks.Times[0];
    if (peaks.RootCount > 1)
        peak2 = peaks.Times[1];
    return peaks.InsideCount;
}

int KFCurve::FindPeaks(int index, float& value1, float& value2) const {
    const Peaks peaks = FindPeaksOfSegment(index);
    if (peaks.InsideCount > 0)
        value1 = Evaluate(peaks.Inside[0]);
    if (peaks.InsideCount > 1)
        value2 = Evaluate(peaks.Inside[1]);
    return peaks.InsideCount;
}

int KFCurve::FindPeaks(int index, KTime& peak1, float& value1, KTime& peak2, float& value2) const {
    FindPeaks(index, value1, value2);
    return FindPeaks(index, peak1, peak2);
}

bool KFCurve::IsKeyInterpolationPureCubicAuto(int index) const {
    return KeyGetPtr(index)->IsCubicWith(kTangeantAuto) && KeyGetLeftAuto(index) == 0.0f &&
           KeyGetRightAuto(index) == 0.0f && !KeyIsLeftTangeantWeighted(index) &&
           !KeyIsRightTangeantWeighted(index);
}

void KFCurve::IsClamped(int index, bool& left, bool& right) const {
    left = right = false;
    const KFCurveKey& key = *KeyGetPtr(index);
    constexpr unsigned kClampedAuto = kTangeantAuto | kTangeantClamp;
    if ((key.GetTangeantMode(true) & kClampedAuto) != kClampedAuto)
        return;

    // Flatness on one side holds the other side too, unless the tangent is broken.
    const bool isBroken = key.GetBreak();
    // The key before decides how the left side is interpolated, so left stays false unless that
    // key is cubic.
    const bool followsCubic = index >= 1 && KeyGetInterpolation(index - 1) == kCurveCubic;
    if (followsCubic && IsNearly(key.GetValue(), KeyGetValue(index - 1))) {
        left = true;
        right = !isBroken;
    }
    // With unbroken cubic keys of values 1, 5 and 5.00005, the middle one is near its right
    // neighbour: right is set, and left follows.
    if (!right && index < mKeyCount - 1 && IsNearly(key.GetValue(), KeyGetValue(index + 1))) {
        right = true;
        left = left || (!isBroken && followsCubic);
    }
}

} // namespace ozaplugins_200602_KFCurve
