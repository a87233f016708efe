#pragma once

#include "kbaselib/kgematrix.h"
#include "kbaselib/ksdkvector.h"
#include "kfcurve/kfcurvefilter.h"

#include <initializer_list>

namespace ozaplugins_200602_KFCurve {

using ozaplugins_200602::KSdkVector;

/// Expresses the animation of an object for another set of fixed matrices around its translation, rotation
/// and scaling: pivots, offsets, pre-rotations.
///
/// With Mi the matrix in place i, T, R and S the animated parts and the innermost on the right, an object's
/// transform is
///
///     M0 · M1 · T · M2 · C · (M11 · M3 · R · M4 · M11⁻¹) · (M12 · M5 · S · M6 · M12⁻¹) · M7
///
/// where C is the translation of M3 · R · M4 · M8, and M9 and M10 stand in there for an M3 and M4 that are
/// the identity.
///
/// The filter samples the transform that the curves describe with the source matrices. Its samples, which
/// describe it with the destination matrices, become the keys of the curves and take the place of all layers
/// and time warps. The node "R" then has the destination's rotation order. It needs a node with the curves X,
/// Y and Z of "T", "R" and "S", and a resampling period.
///
/// Stepped curves are also sampled where they step, and what they move jumps there. With time warps, the new
/// keys are of the kinds that the base curves have at their times.
///
/// What goes on beyond its keys still does when all curves repeat together; else it is sampled as far as it
/// is played, but for no more than 20,000 samples on either side.
class KFCurveFilterMatrixConverter : public KFCurveFilter {
    K_DECLARE_CLASS(KFCurveFilterMatrixConverter, KFCurveFilter)
public:
    /// The places of the matrices. What is called inverse here holds the inverse of what it is named after.
    enum EMatrixID {
        eOutermost = 0,
        eOutsideTranslation = 1,
        eInsideTranslation = 2,
        ePreRotation = 3,
        eInversePostRotation = 4,
        eOutsideScaling = 5,
        eInsideScaling = 6,
        eInnermost = 7,
        eScalingOffset = 8,
        eOffsetPreRotation = 9,
        eOffsetInversePostRotation = 10,
        eRotationPivot = 11,
        eScalingPivot = 12,
    };
    static constexpr int kMatrixCount = 13;

    static constexpr KgeAMatrix smId{};

    KFCurveFilterMatrixConverter();

    /// Column 3 of a matrix is neither read nor written. The destination's pivots must be translations.
    void SetSourceMatrix(EMatrixID id, const KgeAMatrix& matrix) { mSource.Set(id, matrix); }
    void SetDestMatrix(EMatrixID id, const KgeAMatrix& matrix) { mDestination.Set(id, matrix); }
    void GetSourceMatrix(EMatrixID id, KgeAMatrix& matrix) const { mSource.Get(id, matrix); }
    void GetDestMatrix(EMatrixID id, KgeAMatrix& matrix) const { mDestination.Get(id, matrix); }

    /// How the rotation curves are to be read and written; XYZ at first.
    KKVRotationOrder GetSourceRotationOrder() const { return mSourceRotationOrder; }
    void SetSourceRotationOrder(KKVRotationOrder order) { mSourceRotationOrder = order; }
    KKVRotationOrder GetDestRotationOrder() const { return mDestRotationOrder; }
    void SetDestRotationOrder(KKVRotationOrder order) { mDestRotationOrder = order; }

    /// Converts although the matrices agree.
    bool GetForceApply() const { return mForceApply; }
    void SetForceApply(bool force) { mForceApply = force; }

    /// The distance of samples; 0 at first, which converts nothing but curves without keys.
    KTime GetResamplingPeriod() const { return mResamplingPeriod; }
    void SetResamplingPeriod(const KTime& period) { mResamplingPeriod = period; }

    /// Where the animation is played; else for as long as it repeats a number of times.
    void SetPlayedSpan(const KTimeSpan& span) { mPlayedSpan = span; }

    // These are on at first.

    /// Puts the last key at the end of the animation, and not at the next sample.
    bool GetGenerateLastKeyExactlyAtEndTime() const { return mGenerateLastKeyExactlyAtEndTime; }
    void SetGenerateLastKeyExactlyAtEndTime(bool exactly) { mGenerateLastKeyExactlyAtEndTime = exactly; }
    /// Begins the samples at a multiple of the period.
    bool GetResamplingOnFrameRateMultiple() const { return mResamplingOnFrameRateMultiple; }
    void SetResamplingOnFrameRateMultiple(bool onMultiple) { mResamplingOnFrameRateMultiple = onMultiple; }
    /// Unrolls the rotation afterwards, and samples it when the conversion didn't.
    bool GetApplyUnroll() const { return mApplyUnroll; }
    void SetApplyUnroll(bool apply) { mApplyUnroll = apply; }
    /// Removes keys that change nothing afterwards.
    bool GetApplyConstantKeyReducer() const { return mApplyConstantKeyReducer; }
    void SetApplyConstantKeyReducer(bool apply) { mApplyConstantKeyReducer = apply; }
    /// Off, the translation curves are kept. A conversion with pivots or a scaling offset turns it on.
    bool GetResampleTranslation() const { return mResampleTranslation; }
    void SetResampleTranslation(bool resample) { mResampleTranslation = resample; }

    /// Puts all back but the resampling period, the played span and the rotation orders.
    void Reset() override;

    /// Whether two sets of kMatrixCount matrices agree within 1e-6.
    bool MatricesEquivalence(const KgeAMatrix* a, const KgeAMatrix* b) const;

    /// False when nothing was converted. The filters that are to run afterwards do so all the same.
    bool Apply(KFCurveNode& node, bool recursive) override;
    /// These always fail.
    bool Apply(KFCurve** curves, int count) override;
    bool Apply(KFCurve& curve) override;

protected:
    /// What an object makes of the values that its curves give. Here it takes them as they are.
    virtual void Limit(KgeTVector& T, KgeRVector& R, KgeSVector& S) const;

private:
    struct Cell {
        KgeAMatrix Matrices[kMatrixCount];
        bool IsIdentity[kMatrixCount]; ///< within 1e-6

        Cell() { Reset(); }
        void Reset();
        void InverseMatrices();
        void Set(EMatrixID id, const KgeAMatrix& matrix);
        void Get(EMatrixID id, KgeAMatrix& matrix) const;

        /// Extends a product to the right.
        void MultiplyTo(KgeAMatrix& product, std::initializer_list<EMatrixID> ids) const;
        bool MovesWithRotationOrScaling() const;
    };

    /// The values of the nine curves: translation, rotation and scaling.
    struct Transform {
        KgeTVector T;
        KgeRVector R;
        KgeSVector S;
    };

    class Animation;

    bool DoConvert(KFCurveNode& node);
    KTimeSpan FindSpan(const Animation& animation, const KTimeSpan& keys, const KFCurve* cycle) const;
    KSdkVector<KTime> GetSampleTimes(const KTimeSpan& span, const KFCurveNode& node) const;
    void ConvertKeys(Animation& animation, const KSdkVector<KTime>& times, const Cell& inverses) const;
    bool KeepsRotationAndScaling() const;
    Transform Convert(Transform source, const KgeRVector& lastRotation, const Cell& inverses) const;
    KgeRVector GetInDestOrder(const KgeRVector& sourceAngles) const;
    KgeAMatrix ComputeTotalMatrix(const Cell& set, const Transform& parts, KKVRotationOrder order) const;
    void ExtractRotationAndScaling(Transform& parts, const KgeAMatrix& total, const Cell& inverses) const;
    void ExtractTranslation(Transform& parts, const KgeAMatrix& total, const Cell& inverses) const;
    void UnrollRotation(KFCurveNode& node, bool resamples) const;

    Cell mSource;
    Cell mDestination;
    KTime mResamplingPeriod;
    KTimeSpan mPlayedSpan;
    bool mResamplingOnFrameRateMultiple = true;
    bool mApplyUnroll = true;
    bool mApplyConstantKeyReducer = true;
    KKVRotationOrder mSourceRotationOrder;
    KKVRotationOrder mDestRotationOrder;
    bool mGenerateLastKeyExactlyAtEndTime = true;
    bool mResampleTranslation = true;
    bool mForceApply = false;
};

} // namespace ozaplugins_200602_KFCurve
