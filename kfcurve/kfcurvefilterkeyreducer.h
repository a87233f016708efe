#pragma once

#include "kfcurve/kfcurvefilter.h"

namespace ozaplugins_200602_KFCurve {

/// Replaces the keys of a curve by fewer, mostly smooth ones. The curve is nowhere further away from the old
/// one than the precision, and as it was outside the time span.
class KFCurveFilterKeyReducer : public KFCurveFilter {
    K_DECLARE_CLASS(KFCurveFilterKeyReducer, KFCurveFilter)
public:
    KFCurveFilterKeyReducer();

    /// In units of the curve's value; 1 at first.
    double GetPrecision() const { return mPrecision; }
    void SetPrecision(double precision) { mPrecision = precision; }

    /// Gives the reduced curves of an array, or of a node's children, their keys at the same times. Off at
    /// first.
    bool GetKeySync() const { return mKeySync; }
    void SetKeySync(bool keySync) { mKeySync = keySync; }

    void Reset() override;

    bool Apply(KFCurveNode& node, bool recursive) override;
    bool Apply(KFCurve** curves, int count) override;
    bool Apply(KFCurve& curve) override;

    // The steps of the work. They add keys to a target for the keys of a source, which must not be the same
    // curve.

    /// Fits the source between the keys that enclose a span. False without keys.
    bool KeyReducer(const KFCurve& source, KFCurve& target, KTime start, KTime stop);

    /// Adds the source's keys from first to last that a smooth curve between those two needs. The target has
    /// keys at their times. True when there was any to add.
    bool Subdivise(const KFCurve& source, KFCurve& target, int first, int last);

    /// The largest squared distance of the source from the target, between two of its keys. The index is that
    /// of the key next to it, and untouched for 0.
    double FindMaxError(const KFCurve& source, const KFCurve& target, int first, int last, int& index) const;

private:
    template <typename... Target> void SyncKeys(Target&&... target) const;

    double mPrecision = 1.0;
    bool mKeySync = false;
};

} // namespace ozaplugins_200602_KFCurve
