#pragma once

#include "kbaselib/kgematrix.h"
#include "kbaselib/ksdkvector.h"
#include "kfcurve/kfcurvefilter.h"

namespace ozaplugins_200602_KFCurve {

using ozaplugins_200602::KSdkVector;
struct KFCurveRotationCurves;

/// Makes the angles of a rotation continuous: each key gets those of its equal angles that are closest to the
/// key before it. The first key of a curve gets those closest to 0.
///
/// It works on a rotation node with children X, Y and Z, or on three such curves (in the order XYZ). Curves
/// with keys at different times get them at the same ones. A jump of one angle stays where another one has a
/// key within it: the rotation does pass there.
class KFCurveFilterUnroll : public KFCurveFilter {
    K_DECLARE_CLASS(KFCurveFilterUnroll, KFCurveFilter)
public:
    KFCurveFilterUnroll();

    // These are the library's settings at first, as a new or reset filter finds them.

    /// Passes over keys that the curves reach by a detour: the key after them follows an earlier one.
    bool GetTestForPath() const { return mTestForPath; }
    void SetTestForPath(bool test) { mTestForPath = test; }
    /// The smallest quality factor that is no detour.
    double GetQualityTolerance() const { return mQualityTolerance; }
    void SetQualityTolerance(double tolerance) { mQualityTolerance = tolerance; }

    void Reset() override;

    bool Apply(KFCurveNode& node, bool) override { return DoUnroll(&node); }
    bool Apply(KFCurve** curves, int count) override;
    bool Apply(KFCurve& curve) override;

    bool DoUnroll(KFCurveNode* node);

    /// How directly angles lead from one rotation to another: 1 for the shortest way, towards 0 for detours,
    /// and 100 for no way at all.
    static double InterpolationQualityFactor(const KgeRVector& from, const KgeRVector& to);

private:
    struct NewAngles {
        int Key;
        KgeRVector Angles;
        /// Whether they are the flipped form of the old ones.
        bool HasOtherForm;
    };
    KSdkVector<NewAngles> FindNewAngles(const KFCurveRotationCurves& curves, int order) const;

    bool mTestForPath;
    double mQualityTolerance;
};

} // namespace ozaplugins_200602_KFCurve
