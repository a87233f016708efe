/*
 * Turns knot vectors into the samples that the base class evaluates. MakeSamples walks the spans
 * of a direction and skips those without length, and MakeSample computes the basis values and
 * slopes at one parameter. Both read knots through GetKnot, which also answers for indices beyond
 * the array. Weights play no part here; the base class asks for them when it blends the control
 * points.
 */
#include "ozafilesdk/geometry/kozanurbsurfaceevaluator.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace ozaplugins_200602 {

/// A shorter stretch between two knots counts as none.
static constexpr double kShortestSpan = 1e-8;

// The comparison also turns away negative lengths and NaN, so knots that run backwards make no
// span.
static bool IsSpan(double length) { return length > kShortestSpan && std::isfinite(length); }

void KOZANURBSurfaceEvaluator::SetAuxSourceArray(int kind, const double* array, unsigned count) {
    // Weights do not go through Change as knots do, since no sample depends on them. The arrays
    // are kept as pointers, so they must outlive the evaluation.
    if (kind == kWeights) {
        mWeights = array;
    } else if (kind == kKnotsU || kind == kKnotsV) {
        const int direction = kind - kKnotsU;
        mKnots[direction] = {array, array ? count : 0};
        Change(direction);
    }
}

double KOZANURBSurfaceEvaluator::GetKnot(int index, unsigned knot) const {
    const Knots& knots = mKnots[index];
    if (knot < knots.Count)
        return knots.Values[knot];

    const Direction& direction = GetDirection(index);
    const unsigned period = direction.PointCount;
    const unsigned start = direction.Order - 1;
    if (direction.Mode != kClosed || start + period >= knots.Count)
        return knots.Values[knots.Count - 1];

    // Example with order 4, 5 points and knots 0 to 9: start is 3 and the period is 5 knots, 8 - 3
    // = 5 long. Knot 11 is one turn on from knot 6, so it is 6 + 5 = 11.
    const double length = knots.Values[start + period] - knots.Values[start];
    const unsigned turns = (knot - start) / period;
    return knots.Values[start + (knot - start) % period] + turns * length;
}

void KOZANURBSurfaceEvaluator::MakeSamples(int index, KArrayTemplate<Sample>& samples) const {
    const Direction& direction = GetDirection(index);
    const unsigned order = direction.Order;
    const unsigned count = direction.PointCount;
    // A sample has room for four basis values, hence the limit on the order. Without knots GetKnot
    // would have no last one to repeat, and an open direction with fewer points than its order
    // would take firstCount below 0.
    if (order < 1 || order > 4 || mKnots[index].Count == 0 || (direction.Mode != kClosed && count < order))
        return;

    // The first control point of each span that has a length.
    const unsigned firstCount = direction.Mode == kClosed ? count : count - order + 1;
    const auto getLength = [&](unsigned first) {
        return GetKnot(index, first + order) - GetKnot(index, first + order - 1);
    };
    // Spans are counted before a sample is made, so that too many give none at all, and so that
    // the last span with a length is known even when empty ones follow it.
    std::uint64_t spanCount = 0;
    unsigned last = 0;
    for (unsigned first = 0; first < firstCount; ++first) {
        if (IsSpan(getLength(first))) {
            ++spanCount;
            last = first;
        }
    }
    const unsigned step = std::max(direction.EvaluationStep, 1u);
    // Reaching the limit is already too much, because an open direction adds one more sample for
    // its end.
    if (spanCount * step >= kMaxSampleCount)
        return;

    for (unsigned first = 0; first < firstCount; ++first) {
        const double length = getLength(first);
        if (!IsSpan(length))
            continue;
        const double start = GetKnot(index, first + order - 1);
        for (unsigned i = 0; i < step; ++i)
            samples.Add(MakeSample(index, first, start + length * i / step));
        // Each span leaves its end to the start of the next, so only the last one adds it. Order 4
        // with 5 points, knots 0 0 0 0 1 2 2 2 2 and step 2 gives samples at 0, 0.5, 1, 1.5 and 2.
        if (first == last && direction.Mode != kClosed)
            samples.Add(MakeSample(index, first, start + length));
    }
}

/// The basis functions that are not 0 between the span's two knots, built up from order 1. They are
/// polynomials there, so the end of a span is no special case.
KOZASurfaceEvaluator::Sample KOZANURBSurfaceEvaluator::MakeSample(int index, unsigned firstPoint,
                                                                  double t) const {
    const unsigned order = GetDirection(index).Order;
    const unsigned span = firstPoint + order - 1;

    Sample sample{firstPoint, {1.0}, {}};
    for (unsigned k = 2; k <= order; ++k) {
        double lower[4];
        std::copy_n(sample.Basis, 4, lower);
        std::fill_n(sample.Basis, 4, 0.0);
        // Slopes are made anew in each round, so those of the full order remain; order 1 keeps
        // slopes of 0.
        std::fill_n(sample.Derivative, 4, 0.0);
        for (unsigned i = 0; i + 1 < k; ++i) {
            // The function of order k - 1 that starts at this knot has a part in two of order k.
            const double start = GetKnot(index, span + 2 + i - k);
            const double length = GetKnot(index, span + 1 + i) - start;
            // With knots in rising order this stretch contains the whole span and has a length.
            // The test matters for knots that run backwards, where the division below could fail.
            if (!IsSpan(length))
                continue;
            const double rising = lower[i] / length;
            // Between knots 1 and 2, order 2 at t = 1.25 gives the second function 0.25 and the
            // first 0.75, with slopes of 1 and -1.
            sample.Basis[i + 1] += (t - start) * rising;
            sample.Basis[i] += (start + length - t) * rising;
            sample.Derivative[i + 1] += (k - 1) * rising;
            sample.Derivative[i] -= (k - 1) * rising;
        }
    }
    return sample;
}

KOZANURBSurfaceEvaluator* KOZANURBSurfaceEvaluatorCreate(unsigned uOrder, unsigned vOrder) {
    // Only the orders are set here. Until knots are handed over, MakeSamples makes no samples.
    auto* evaluator = new KOZANURBSurfaceEvaluator;
    evaluator->SetOrderU(uOrder);
    evaluator->SetOrderV(vOrder);
    return evaluator;
}

} // namespace ozaplugins_200602
