#pragma once

#include "kfcurve/kfcurvefilter.h"

namespace ozaplugins_200602_KFCurve {

class KFCurveRotationKeys;

/// Keeps a rotation from swinging the long way round between keys: each key gets those of its equal angles
/// that are closest to the key before it, and where they still are far apart, keys are added along the
/// shortest way. A rotation that steps still does.
///
/// It works on a rotation node with children X, Y and Z, or on three such curves (in the order XYZ).
class KFCurveFilterGimbleKiller : public KFCurveFilter {
    K_DECLARE_CLASS(KFCurveFilterGimbleKiller, KFCurveFilter)
public:
    KFCurveFilterGimbleKiller();

    /// On at first: gives the curves their keys at the same times. Off, curves with different ones are
    /// refused.
    bool GetApplyKeySyncFilter() const { return mApplyKeySyncFilter; }
    void SetApplyKeySyncFilter(bool apply) { mApplyKeySyncFilter = apply; }

    void Reset() override;

    bool Apply(KFCurveNode& node, bool recursive) override;
    bool Apply(KFCurve** curves, int count) override;
    bool Apply(KFCurve& curve) override;

private:
    bool mApplyKeySyncFilter = true;
};

} // namespace ozaplugins_200602_KFCurve
