#pragma once

#include "kfcurve/kfcurvefilter.h"

namespace ozaplugins_200602_KFCurve {

/// Moves all keys of a curve by a time and then scales their times, whatever the filter's time span.
class KFCurveFilterTimeShiftAndScale : public KFCurveFilter {
    K_DECLARE_CLASS(KFCurveFilterTimeShiftAndScale, KFCurveFilter)
public:
    KFCurveFilterTimeShiftAndScale();

    KTime GetShift() const { return mShift; }
    void SetShift(const KTime& shift) { mShift = shift; }

    /// Scales the distance from time 0. A factor that is not positive does nothing.
    double GetScale() const { return mScale; }
    void SetScale(double scale) { mScale = scale; }

    using KFCurveFilter::Apply;
    bool Apply(KFCurve& curve) override;

private:
    bool IsScaling() const { return mScale > 0.0 && mScale != 1.0; }
    KTime GetNewTime(KTime time) const;

    KTime mShift;
    double mScale = 1.0;
};

} // namespace ozaplugins_200602_KFCurve
