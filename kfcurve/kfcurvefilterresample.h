#pragma once

#include "kfcurve/kfcurvefilter.h"

namespace ozaplugins_200602_KFCurve {

/// Replaces the keys of a curve by evenly spaced ones that follow the same shape.
///
/// An open end of the time span is that of the curve's keys. The last new key lies at the end of the span.
class KFCurveFilterResample : public KFCurveFilter {
    K_DECLARE_CLASS(KFCurveFilterResample, KFCurveFilter)
public:
    KFCurveFilterResample();

    /// One frame of the global time mode at first.
    KTime GetPeriodTime() const { return mPeriod; }
    void SetPeriodTime(const KTime& period) { mPeriod = period; }

    /// Begins at a multiple of the period, as KFCurveUtils::GetFirstFrame has it. Off at first.
    bool GetKeysOnFrame() const { return mKeysOnFrame; }
    void SetKeysOnFrame(bool onFrame) { mKeysOnFrame = onFrame; }

    /// Makes new keys of the kind that the curve has there, instead of smooth ones. Off at first.
    bool GetIntelligentMode() const { return mIntelligentMode; }
    void SetIntelligentMode(bool intelligent) { mIntelligentMode = intelligent; }

    void Reset() override;

    using KFCurveFilter::Apply;
    bool Apply(KFCurve& curve) override;

private:
    KTime mPeriod;
    bool mKeysOnFrame;
    bool mIntelligentMode;
};

} // namespace ozaplugins_200602_KFCurve
