#pragma once

#include "kfcurve/kfcurve.h"

#include <algorithm>

namespace ozaplugins_200602_KFCurve {

// How far curves go between their keys. Segments with weights are taken in small parts, so that their results
// are very close; all others are exact.

/// The lowest and the highest value.
struct KFCurveRange {
    double Low;
    double High;

    void Include(const KFCurveRange& range) {
        Low = std::min(Low, range.Low);
        High = std::max(High, range.High);
    }
};

/// The values of the segment that a key, which is not the last, starts.
KFCurveRange GetValueRange(const KFCurve& curve, int key);

/// Whether a curve has one value from its first key to its last, also when it has no keys.
bool IsFlat(const KFCurve& curve, double tolerance = 0);

/// The largest difference of two curves between two times. Neither has a key between them.
double GetLargestDifference(const KFCurve& a, const KFCurve& b, KTime start, KTime stop,
                            int* lastOfA = nullptr, int* lastOfB = nullptr);

} // namespace ozaplugins_200602_KFCurve
