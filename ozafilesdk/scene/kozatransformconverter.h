#pragma once

#include "kfcurve/kfcurvefiltermatrixconverter.h"
#include "ozafilesdk/nodes/kozanode.h"

#include <map>

namespace ozaplugins_200602 {

/// Converts the transforms of whole nodes for other pivots, take by take, as they are shown: within their
/// limits, and for as long as a take is played.
///
/// \code
///     KOzaTransformConverter converter(root);
///     converter.Begin(frameRate, reducesKeys);
///     converter.SetSourceMatrix(KOzaTransformConverter::eRotationPivot, pivot);
///     converter.ConvertTakes(node, offset, true);
/// \endcode
class KOzaTransformConverter : public ozaplugins_200602_KFCurve::KFCurveFilterMatrixConverter {
public:
    /// The root of the nodes to come.
    explicit KOzaTransformConverter(KOzaNode* root) : mRoot(root) {}

    /// Starts anew for the next node, without matrices and limits. A frame rate that can't be sampled with
    /// counts as 30.
    void Begin(double frameRate, bool reducesKeys);

    /// The limits that count before the conversion; null for none. They stay the caller's.
    void SetLimits(const KKVTransform* transform) { mTransform = transform; }

    /// Converts the transform in each take, if that is needed, and then moves the translation. Who listens to
    /// the curves hears nothing of it.
    void ConvertTakes(KOzaNode& node, const KOzaVector4& shift, bool isNeeded);

protected:
    void Limit(KgeTVector& T, KgeRVector& R, KgeSVector& S) const override;

private:
    void ConvertTake(KOzaTakeNode& take);
    const KTimeSpan& GetPlayedSpan(const char* takeName);
    KTimeSpan FindPlayedSpan(const char* takeName) const;

    KOzaNode* mRoot;
    const KKVTransform* mTransform = nullptr;
    bool mReducesKeys = true;
    std::map<KString, KTimeSpan, std::less<KString>, KSdkAllocator<std::pair<const KString, KTimeSpan>>>
        mPlayedSpans;
};

} // namespace ozaplugins_200602
