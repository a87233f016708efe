/*
 * Computes the value and the slope of a curve at a time, or its value at a fractional key index.
 * Evaluate deals with times outside the keys first, by a kept slope or an end value, and then
 * looks up the segment around the time. Values and slopes inside a cubic segment both go through
 * FindCubicPoint, which makes a Bezier curve of the segment and finds the parameter that belongs
 * to the time, so the two agree on its shape. The optional last index is handed to the key search
 * as a hint.
 */
#include "kfcurve/kfcurve.h"
#include "kfcurve/kfcurvedistances.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace ozaplugins_200602_KFCurve {

namespace {

float Blend(float low, float high, float part) { return low + part * (high - low); }

/// The four control values of a cubic Bezier curve.
struct CubicBezier {
    float P0, P1, P2, P3;

    // Blends neighbouring control values in three rounds until one is left; the middle blend of
    // the first round serves both of the second. For 0, 3, 3, 3 at u = 0.5 the rounds give 1.5, 3,
    // 3, then 2.25, 3, then 2.625.
    float Evaluate(float u) const {
        const float middle = Blend(P1, P2, u);
        return Blend(Blend(Blend(P0, P1, u), middle, u), Blend(middle, Blend(P2, P3, u), u), u);
    }

    // The slope against the parameter, not against time: three times the blend of the differences
    // between neighbours. Evenly spaced values such as 0, 1, 2, 3 give 3 everywhere.
    float GetSlope(float u) const {
        const float middle = P2 - P1;
        return 3.0f * Blend(Blend(P1 - P0, middle, u), Blend(middle, P3 - P2, u), u);
    }
};

/// Where an evaluation meets a cubic segment: its values, and the Bezier parameter that belongs to the time.
struct CubicPoint {
    CubicBezier Values;
    float Parameter;
    float TimeSlope; ///< how fast the time goes there, against the parameter
};

/// Weights bend the time of a segment as slopes bend its values. A TCB key has its bias in their place.
bool IsWeighted(const KFCurveKey& key) {
    return key.GetTangeantWeightMode() != 0 && !key.IsCubicWith(kTangeantTCB);
}

// The inner control values lie on the tangents of the two keys. Without weights, a duration of 3
// seconds, a start value of 10 and a right slope of 2 put P1 at 10 + 2 · 1 = 12.
CubicPoint FindCubicPoint(const KFCurve& curve, int index, float part, float duration) {
    float leaving = duration / 3.0f;
    float arriving = leaving;
    float parameter = part;
    float timeSlope = 1.0f;
    // The key that starts the segment decides for both ends. Without weights time runs evenly with
    // the parameter, so the part is the parameter and nothing has to be solved.
    if (IsWeighted(*curve.KeyGetPtr(index))) {
        const float leavingWeight = curve.KeyGetRightTangeantWeight(index);
        const float arrivingWeight = curve.KeyGetLeftTangeantWeight(index + 1);
        leaving = leavingWeight * duration;
        arriving = arrivingWeight * duration;
        parameter = 1.0f - rtsec(CubicWarp, 0.0f, 1.0f, part, leavingWeight, arrivingWeight);
        timeSlope = CubicBezier{0.0f, leavingWeight, 1.0f - arrivingWeight, 1.0f}.GetSlope(parameter);
    }
    const float start = curve.KeyGetValue(index);
    const float end = curve.KeyGetValue(index + 1);
    return {{start, start + curve.KeyGetRightDerivative(index) * leaving,
             end - curve.KeyGetLeftDerivative(index + 1) * arriving, end},
            parameter,
            timeSlope};
}

} // namespace

// Zero where the weighted time reaches x. The argument a counts back from the end of the segment,
// which is why FindCubicPoint takes 1 minus the root.
float CubicWarp(float a, float x, float w1, float w2) {
    return CubicBezier{0.0f, w1, 1.0f - w2, 1.0f}.Evaluate(1.0f - a) - x;
}

// Secant method: the line through the last two points tells where to go next. With both weights
// 1/3 and a part of 0.25, CubicWarp is 0.75 at 0 and -0.25 at 1, so the change is -0.25, the root
// 0.75 and the parameter 0.25.
float rtsec(float (*function)(float, float, float, float), float x1, float x2, float p1, float p2, float p3) {
    constexpr int kMostSteps = 15;
    constexpr float kSmallStep = 1e-6f;

    float previous = x1, previousValue = function(x1, p1, p2, p3);
    float current = x2, value = function(x2, p1, p2, p3);
    // The search goes on from whichever end is nearer to zero.
    if (std::fabs(value) > std::fabs(previousValue)) {
        std::swap(previous, current);
        std::swap(previousValue, value);
    }
    // Equal values give no direction to go on; the current point is then as near as it gets.
    for (int step = 0; step < kMostSteps && value != previousValue; ++step) {
        const float change = (previous - current) * value / (value - previousValue);
        previous = current;
        previousValue = value;
        current += change;
        value = function(current, p1, p2, p3);
        if (std::fabs(change) < kSmallStep || value == 0.0f)
            break;
    }
    return current;
}

// Values.

float KFCurve::Evaluate(KTime time, int* last) const {
    if (mKeyCount == 0)
        return mValue;
    // A first value of 5 with a slope of 2 gives 5 - 6 = -1 three seconds earlier. A single key
    // has no span to measure the reach by, so it is left to the code below.
    if (mKeyCount > 1 && mPreExtrapolation.Type == kExtrapolationKeepSlope && time < GetFirstTime()) {
        const double distance = GetKeptSlopeDistance(time, GetFirstTime(), mPreExtrapolation.Count);
        return KeyGetValue(0) + static_cast<float>(KeyGetRightDerivative(0) * -distance);
    }
    if (mKeyCount > 1 && mPostExtrapolation.Type == kExtrapolationKeepSlope && GetLastTime() < time) {
        const double distance = GetKeptSlopeDistance(GetLastTime(), time, mPostExtrapolation.Count);
        return KeyGetValue(mKeyCount - 1) +
               static_cast<float>(KeyGetLeftDerivative(mKeyCount - 1) * distance);
    }

    int endKey;
    if (!BringInside(time, endKey)) {
        if (last)
            *last = endKey;
        return KeyGetValue(endKey);
    }
    const int next = KeyFindAtOrAfter(time, last);
    // On a key its own value counts: the segment before it may hold an older value up to there,
    // and the first key has no segment before it.
    return KeyGetTime(next) == time ? KeyGetValue(next)
                                    : EvaluateSegment(next - 1, GetSegmentPart(next - 1, time));
}

double KFCurve::GetKeptSlopeDistance(KTime from, KTime to, unsigned count) const {
    // The slope goes on for as many times the length of all keys.
    const std::uint64_t span = GetTicksBetween(GetFirstTime(), GetLastTime());
    std::uint64_t reach;
    // Keys that span 2 seconds and a count of 3 give a reach of 6 seconds; a time 10 seconds away
    // then shows the value at 6. A product that does not fit 64 bits counts as endless.
    if (count == kExtrapolationEndless || __builtin_mul_overflow(span, std::uint64_t(count), &reach))
        reach = std::numeric_limits<std::uint64_t>::max();
    return TicksToSeconds(std::min(GetTicksBetween(from, to), reach));
}

/// The slope at a time outside the keys, as long as a kept slope goes on.
float KFCurve::GetExtrapolatedSlope(KTime time) const {
    const bool isBefore = time < GetFirstTime();
    const Extrapolation& extrapolation = isBefore ? mPreExtrapolation : mPostExtrapolation;
    // With a count of 0 the reach is 0, so Evaluate stays at the end value, and the slope is 0 to
    // match.
    if (mKeyCount < 2 || extrapolation.Type != kExtrapolationKeepSlope || extrapolation.Count == 0)
        return 0.0f;
    return isBefore ? KeyGetRightDerivative(0) : KeyGetLeftDerivative(mKeyCount - 1);
}

float KFCurve::EvaluateIndex(double index) const {
    if (mKeyCount == 0)
        return mValue;
    // The negated comparison also sends NaN to the first key, before the cast to int below.
    if (!(index > 0.0))
        return KeyGetValue(0);
    if (index >= mKeyCount - 1)
        return KeyGetValue(mKeyCount - 1);
    const int key = static_cast<int>(index);
    // An index of 2.25 lies a quarter of the way from key 2 to key 3. A whole index gives the
    // key's own value even if its segment shows the next one throughout.
    return index == key ? KeyGetValue(key) : EvaluateSegment(key, index - key);
}

float KFCurve::EvaluateSegment(int index, double part) const {
    const KFCurveKey& key = *KeyGetPtr(index);
    const double start = key.GetValue();
    const double end = KeyGetValue(index + 1);
    switch (key.GetInterpolation()) {
    case kCurveConstant:
        return static_cast<float>(key.GetConstantMode() == kConstantNext ? end : start);
    case kCurveLinear:
        return static_cast<float>(start + part * (end - start));
    case kCurveCubic: {
        const auto duration = static_cast<float>(GetSecondsBetween(key.GetTime(), KeyGetTime(index + 1)));
        const CubicPoint point = FindCubicPoint(*this, index, static_cast<float>(part), duration);
        return point.Values.Evaluate(point.Parameter);
    }
    default:
        return 0.0f;
    }
}

// Slopes.

float KFCurve::EvaluateLeftDerivative(KTime time, int* last) const {
    return EvaluateDerivative(time, last, &KFCurve::KeyGetLeftDerivative);
}

float KFCurve::EvaluateRightDerivative(KTime time, int* last) const {
    return EvaluateDerivative(time, last, &KFCurve::KeyGetRightDerivative);
}

// The getter matters only on a key, where the two sides may differ. Outside the keys the slope is
// 0, whatever the extrapolation.
float KFCurve::EvaluateDerivative(KTime time, int* last, float (KFCurve::*getKeySlope)(int) const) const {
    if (mKeyCount < 2)
        return 0.0f;
    const int next = KeyFindAtOrAfter(time, last);
    // This comes before the test of the ends, since next is 0 on the first key too.
    if (IsKeyAt(next, time))
        return (this->*getKeySlope)(next);
    return next == 0 || next == mKeyCount ? 0.0f : GetSegmentSlope(next - 1, GetSegmentPart(next - 1, time));
}

float KFCurve::GetSegmentSlope(int index, double part) const {
    const auto duration = static_cast<float>(GetSecondsBetween(KeyGetTime(index), KeyGetTime(index + 1)));
    switch (KeyGetInterpolation(index)) {
    case kCurveLinear:
        return (KeyGetValue(index + 1) - KeyGetValue(index)) / duration;
    case kCurveCubic: {
        const CubicPoint point = FindCubicPoint(*this, index, static_cast<float>(part), duration);
        // Value per parameter, divided by time per parameter and by seconds, is value per second:
        // control values 0, 1, 2, 3 without weights over 3 seconds give 3 / 1 / 3 = 1. Weights can
        // make the time stand still at a point, and 0 then replaces a division by zero.
        return point.TimeSlope != 0.0f ? point.Values.GetSlope(point.Parameter) / point.TimeSlope / duration
                                       : 0.0f;
    }
    default:
        return 0.0f;
    }
}

} // namespace ozaplugins_200602_KFCurve
