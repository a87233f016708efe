/*
 * Finds the range of values of a curve, and the largest gap between two curves, from formulas
 * instead of dense sampling. GetCubic describes a stretch of curve by its end values and slopes,
 * and GetRange finds the extremes of such a cubic from the roots of its slope. The difference of
 * two cubics is a cubic again, so the same method serves for comparing curves.
 */
#include "kfcurve/kfcurvedeviation.h"

#include "kfcurve/kfcurvedistances.h"

#include <cmath>

namespace ozaplugins_200602_KFCurve {

namespace {

// A weighted segment isn't a cubic in time, so it is cut into parts and each part is approximated
// by one.
constexpr int kPartsOfWeightedSegment = 16;

/// A cubic in time, by its values and slopes right behind its start and right before its end.
struct Cubic {
    double Start, StartSlope, End, EndSlope, Seconds;

    // Both cubics must span the same time; the duration is taken from the left one.
    Cubic operator-(const Cubic& other) const {
        return {Start - other.Start, StartSlope - other.StartSlope, End - other.End,
                EndSlope - other.EndSlope, Seconds};
    }

    KFCurveRange GetRange() const {
        const double p1 = Start + StartSlope * Seconds / 3.0, p2 = End - EndSlope * Seconds / 3.0;
        KFCurveRange range{std::min(Start, End), std::max(Start, End)};
        // A Bezier curve stays within its control values, so when the inner two lie between the
        // ends, the ends are the range.
        if (std::min(p1, p2) >= range.Low && std::max(p1, p2) <= range.High)
            return range;

        // The slope, a parabola, is 0 at the extremes. Of its two roots, the second follows from the first.
        const double a = p1 - Start, b = p2 - p1, c = End - p2;
        // Halving the linear term saves the factors 2 and 4 of the usual formula. Values 0 at both
        // ends with slopes of 3 over one second give 6, -3 and a discriminant of 3: roots near
        // 0.211 and 0.789, extremes near 0.289 and -0.289.
        const double square = a - 2.0 * b + c, linear = b - a;
        const double discriminant = linear * linear - square * a;
        // Written as a negation so that NaN ends here too.
        if (!(discriminant >= 0.0))
            return range;
        const double sum = -(linear + std::copysign(std::sqrt(discriminant), linear));
        for (const double u : {sum / square, a / sum}) {
            if (!(u > 0.0 && u < 1.0))
                continue;
            const double v = 1.0 - u;
            const double value = v * v * v * Start + 3.0 * v * u * (v * p1 + u * p2) + u * u * u * End;
            range.Include({value, value});
        }
        return range;
    }
};

bool IsWeighted(const KFCurve& curve, int key) {
    return key >= 0 && key < curve.KeyGetCount() - 1 && curve.KeyGetInterpolation(key) == kCurveCubic &&
           (curve.KeyIsRightTangeantWeighted(key) || curve.KeyIsLeftTangeantWeighted(key + 1));
}

/// A part of the segment that a key starts; of the extrapolation for a key that starts none.
Cubic GetCubic(const KFCurve& curve, int key, KTime start, KTime stop) {
    const double seconds = GetSecondsBetween(start, stop);
    const bool isSegment = key >= 0 && key < curve.KeyGetCount() - 1;
    if (isSegment && curve.KeyGetInterpolation(key) == kCurveConstant) {
        // The comparison adds 1 when the step takes the value of the key behind.
        const double value = curve.KeyGetValue(key + (curve.KeyGetConstantMode(key) == kConstantNext));
        return {value, 0.0, value, 0.0, seconds};
    }
    int hint = std::max(key, 0);
    const double first = curve.Evaluate(start, &hint), last = curve.Evaluate(stop, &hint);
    // Outside the keys a straight line through both values is used, so start must lie before stop.
    if (!isSegment)
        return {first, (last - first) / seconds, last, (last - first) / seconds, seconds};
    // At a key the slopes on its two sides can differ; these are the ones that face into the
    // stretch.
    return {first, curve.EvaluateRightDerivative(start, &hint), last,
            curve.EvaluateLeftDerivative(stop, &hint), seconds};
}

template <typename Visit> void VisitParts(KTime start, KTime stop, bool isWeighted, Visit visit) {
    // The division drops a remainder, which the last part takes up: of 100 ticks, fifteen parts
    // get 6 and the last gets 10. A span below 16 ticks is visited whole.
    const KTime step(static_cast<std::int64_t>(GetTicksBetween(start, stop) / kPartsOfWeightedSegment));
    if (!isWeighted || step <= KTime(0))
        return visit(start, stop);
    for (int part = 0; part < kPartsOfWeightedSegment; ++part)
        visit(start + step * part, part + 1 < kPartsOfWeightedSegment ? start + step * (part + 1) : stop);
}

} // namespace

KFCurveRange GetValueRange(const KFCurve& curve, int key) {
    KFCurveRange range{curve.KeyGetValue(key), curve.KeyGetValue(key)};
    VisitParts(curve.KeyGetTime(key), curve.KeyGetTime(key + 1), IsWeighted(curve, key),
               [&](KTime start, KTime stop) { range.Include(GetCubic(curve, key, start, stop).GetRange()); });
    return range;
}

bool IsFlat(const KFCurve& curve, double tolerance) {
    const int last = curve.KeyGetCount() - 1;
    if (last <= 0)
        return true;
    const double lastValue = curve.KeyGetValue(last);
    KFCurveRange range{lastValue, lastValue};
    // Stops at the first segment that takes the range past the tolerance.
    for (int key = 0; key < last && range.High - range.Low <= tolerance; ++key)
        range.Include(GetValueRange(curve, key));
    return range.High - range.Low <= tolerance;
}

// The segments are looked up from stop alone, so no key of either curve may lie strictly between
// start and stop. An index of -1 or of the last key stands for extrapolation.
double GetLargestDifference(const KFCurve& a, const KFCurve& b, KTime start, KTime stop, int* lastOfA,
                            int* lastOfB) {
    const int keyOfA = a.KeyFindAtOrAfter(stop, lastOfA) - 1, keyOfB = b.KeyFindAtOrAfter(stop, lastOfB) - 1;
    double largest = 0.0;
    VisitParts(start, stop, IsWeighted(a, keyOfA) || IsWeighted(b, keyOfB), [&](KTime from, KTime to) {
        const KFCurveRange range = (GetCubic(a, keyOfA, from, to) - GetCubic(b, keyOfB, from, to)).GetRange();
        // A difference that ranges from -3 to 1 counts as 3.
        largest = std::max({largest, -range.Low, range.High});
    });
    return largest;
}

} // namespace ozaplugins_200602_KFCurve
