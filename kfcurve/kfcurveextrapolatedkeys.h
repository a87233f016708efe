#pragma once

#include "kfcurve/kfcurve.h"

#include <memory>

namespace ozaplugins_200602_KFCurve {

/// A copy of a curve that has keys from start to stop for what its extrapolation shows there, where it shows
/// more than an end value: repetitions, and kept slopes. Null when that takes more than kMaxSampleCount keys.
std::unique_ptr<KFCurve> CopyWithExtrapolatedKeys(const KFCurve& curve, KTime start, KTime stop);

/// Whether an extrapolation shows more than an end value.
inline bool GoesOn(unsigned extrapolation, unsigned count) {
    return count > 0 && extrapolation >= kExtrapolationRepetition && extrapolation <= kExtrapolationKeepSlope;
}
/// Whether a curve does so before its first key or behind its last.
inline bool GoesOnBeyondKeys(const KFCurve& curve) {
    return GoesOn(curve.GetPreExtrapolation(), curve.GetPreExtrapolationCount()) ||
           GoesOn(curve.GetPostExtrapolation(), curve.GetPostExtrapolationCount());
}

/// Has a curve go on beyond its keys as another one does.
void CopyExtrapolation(KFCurve& curve, const KFCurve& model);

/// Whether two curves have their keys in the same span, and go on alike beyond it. Curves that keep their
/// slope don't: each ends at values of its own.
bool HaveSameCycle(const KFCurve& a, const KFCurve& b);

} // namespace ozaplugins_200602_KFCurve
