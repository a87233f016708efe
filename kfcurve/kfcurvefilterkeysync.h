#pragma once

#include "kfcurve/kfcurvefilter.h"

#include <span>

namespace ozaplugins_200602_KFCurve {

/// Gives curves a key wherever one of them has one. From the first to the last of all keys, no curve changes
/// its shape: one that ends earlier gets keys for its repetitions, too.
///
/// It works on at least two curves: those of an array, or those of a node's children, whose own children take
/// no part.
class KFCurveFilterKeySync : public KFCurveFilter {
    K_DECLARE_CLASS(KFCurveFilterKeySync, KFCurveFilter)
public:
    static constexpr int kMaxCurves = 20;

    KFCurveFilterKeySync();

    /// Regards all keys, and leaves the reason for true in the error.
    bool NeedApply(KFCurveNode& node, bool recursive) override;
    bool NeedApply(KFCurve** curves, int count) override;
    bool NeedApply(KFCurve& curve) override;

    bool Apply(KFCurveNode& node, bool recursive) override;
    bool Apply(KFCurve** curves, int count) override;
    bool Apply(KFCurve& curve) override;

private:
    bool AcceptCount(int count);
    bool WriteOutExtrapolations(std::span<KFCurve*> curves) const;
    bool GetChildCurves(KArrayTemplate<KFCurve*>& curves, const KFCurveNode& node);
};

} // namespace ozaplugins_200602_KFCurve
