#pragma once

#include "kbaselib/ksdkvector.h"
#include "kfcurve/kfcurvefilter.h"

namespace ozaplugins_200602_KFCurve {

using ozaplugins_200602::KSdkVector;

/// Removes keys that add nothing, because the curve is flat around them. The curve stays within the tolerance
/// at all times, also before its first and after its last key.
///
/// Of a flat stretch, the two keys at each end stay. A curve that is flat as a whole loses all its keys and
/// keeps the value as its default.
class KFCurveFilterConstantKeyReducer : public KFCurveFilter {
    K_DECLARE_CLASS(KFCurveFilterConstantKeyReducer, KFCurveFilter)
public:
    KFCurveFilterConstantKeyReducer();

    /// How far values may lie from each other in a flat stretch. For nodes, the thresholds take its place.
    double GetValueTolerance() const { return mOptions.ValueTolerance; }
    void SetValueTolerance(double tolerance) { mOptions.ValueTolerance = tolerance; }

    /// The value tolerances for the curves of a node, chosen by its name or that of its parent.
    double GetTranslationThreshold() const { return mOptions.TranslationThreshold; }
    void SetTranslationThreshold(double threshold) { mOptions.TranslationThreshold = threshold; }
    double GetRotationThreshold() const { return mOptions.RotationThreshold; }
    void SetRotationThreshold(double threshold) { mOptions.RotationThreshold = threshold; }
    double GetScalingThreshold() const { return mOptions.ScalingThreshold; }
    void SetScalingThreshold(double threshold) { mOptions.ScalingThreshold = threshold; }
    double GetDefaultThreshold() const { return mOptions.DefaultThreshold; }
    void SetDefaultThreshold(double threshold) { mOptions.DefaultThreshold = threshold; }

    /// Kept for callers; slopes are not compared.
    double GetDerivativeTolerance() const { return mOptions.DerivativeTolerance; }
    void SetDerivativeTolerance(double tolerance) { mOptions.DerivativeTolerance = tolerance; }

    /// Never removes the keys at the ends of the time span.
    bool GetKeepFirstAndLastKeys() const { return mOptions.KeepFirstAndLastKeys; }
    void SetKeepFirstAndLastKeys(bool keep) { mOptions.KeepFirstAndLastKeys = keep; }

    /// Leaves a flat curve its first key.
    bool GetKeepOneKey() const { return mOptions.KeepOneKey; }
    void SetKeepOneKey(bool keep) { mOptions.KeepOneKey = keep; }

    void Reset() override;

    using KFCurveFilter::Apply;
    /// False, and nothing done, for rotations that are interpolated as quaternions and for stepped curves.
    bool Apply(KFCurveNode& node, bool recursive) override;
    bool Apply(KFCurve& curve) override;

private:
    struct Options {
        double DerivativeTolerance = 0.009;
        double ValueTolerance = 0.009;
        double TranslationThreshold = 0.00009;
        double RotationThreshold = 0.009;
        double ScalingThreshold = 0.004;
        double DefaultThreshold = 0.009;
        bool KeepFirstAndLastKeys = false;
        bool KeepOneKey = false;
    };

    double GetThreshold(const KFCurveNode& node) const;
    KSdkVector<bool> FindConstantKeys(const KFCurve& curve) const;
    KSdkVector<int> FindKeysToKeep(const KFCurve& curve) const;

    Options mOptions;
};

/// Whether a key and its neighbours, two on each side, have values from low to high and no tangents that make
/// the curve leave them. Only keys from first to last are regarded.
bool IsKeyConstant(const KFCurve& curve, int key, int first, int last, float low, float high);

} // namespace ozaplugins_200602_KFCurve
