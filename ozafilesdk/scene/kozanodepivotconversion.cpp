#include "kfcurve/kfcurvefiltermatrixconverter.h"
#include "kfcurve/kfcurvenode.h"
#include "ozafilesdk/geometry/kozageometry.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozanodewalk.h"

#include <algorithm>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using ozaplugins_200602_KFCurve::KFCurveFilterMatrixConverter;

namespace {

using EPivotSet = KOzaNode::EPivotSet;

EPivotSet GetOtherSet(EPivotSet set) {
    return set == KOzaNode::eSourceSet ? KOzaNode::eDestinationSet : KOzaNode::eSourceSet;
}

bool IsActive(const KOzaNode& node, EPivotSet set) {
    KOzaNode::EPivotState state;
    node.GetPivotState(set, state);
    return state == KOzaNode::ePivotActive;
}

KOzaXMatrix ToMatrix(const KOzaVector4& T, const KOzaVector4& R = {}) { return {T, R, {1, 1, 1, 0}}; }
KOzaXMatrix ToRotation(const KOzaVector4& R) { return ToMatrix({}, R); }

/// One pivot set with what counts of it: one that is not active has no pivots.
struct PivotFrame {
    PivotFrame(const KOzaNode& node, EPivotSet set, bool isActive);
    PivotFrame(const KOzaNode& node, EPivotSet set) : PivotFrame(node, set, IsActive(node, set)) {}

    KOzaVector4 RotationOffset, RotationPivot, ScalingOffset, ScalingPivot;
    KOzaVector4 PreRotation, PostRotation;
    KOzaXMatrix Geometric;
};

PivotFrame::PivotFrame(const KOzaNode& node, EPivotSet set, bool isActive) {
    if (!isActive)
        return;
    RotationOffset = node.GetRotationOffset(set);
    RotationPivot = node.GetRotationPivot(set);
    ScalingOffset = node.GetScalingOffset(set);
    ScalingPivot = node.GetScalingPivot(set);
    PreRotation = node.GetPreRotation(set);
    PostRotation = node.GetPostRotation(set);
    Geometric.SetTRS(node.GetGeometricTranslation(set), node.GetGeometricRotation(set),
                     node.GetGeometricScaling(set));
}

/// Moves the geometry's points to where its own pivot and the source set put them, seen from the target set.
void BakeGeometry(const KOzaNode& node, const PivotFrame& source, const PivotFrame& target) {
    KOzaGeometry* geometry = node.GetGeometry();
    if (!geometry)
        return;
    KOzaXMatrix pivot;
    geometry->GetPivot(pivot);
    const auto isEqual = [](const KgeAMatrix& a, const KgeAMatrix& b) { return a == b; };
    if (!isEqual(source.Geometric, target.Geometric))
        pivot = target.Geometric.Inverse() * (source.Geometric * pivot);
    if (isEqual(pivot, KgeAMatrix()))
        return;
    geometry->SetPivot(pivot);
    geometry->ApplyPivot();
    geometry->PivotInit();
}

void SetUp(KFCurveFilterMatrixConverter& converter, double frameRate, bool keyReduce) {
    converter.Reset();
    KTime period;
    period.SetSecondDouble(1.0 / frameRate);
    converter.SetResamplingPeriod(period);
    converter.SetApplyConstantKeyReducer(keyReduce);
    converter.SetResampleTranslation(false);
}

/// Nobody hears of it: the properties follow when the whole tree is converted.
void MoveCurve(KFCurve& curve, double shift) {
    curve.CallbackEnable(false);
    curve.SetValue(static_cast<float>(curve.GetValue() + shift));
    for (int key = 0; key < curve.KeyGetCount(); ++key)
        curve.KeyIncValue(key, static_cast<float>(shift));
    curve.CallbackClear();
    curve.CallbackEnable(true);
}

/// Moves the translation curves of every take and, unless there is no converter, runs it over the transform.
void ConvertTakes(KOzaNode& node, const KOzaVector4& shift, KFCurveFilterMatrixConverter* converter) {
    for (int i = 0; i < node.GetTakeNodeCount(); ++i) {
        KOzaTakeNode& take = *node.GetTakeNode(i);
        KFCurve* const curves[] = {take.GetTranslationX(), take.GetTranslationY(), take.GetTranslationZ()};
        if (std::count(std::begin(curves), std::end(curves), nullptr) > 0)
            continue;
        for (int axis = 0; axis < 3; ++axis) {
            if (shift[axis] != 0.0)
                MoveCurve(*curves[axis], shift[axis]);
        }
        if (converter) {
            KFCurveNode& transform = *take.GetKFCurveNode()->FindRecursive("Transform");
            if (KFCurveNode* rotation = transform.FindRecursive("R"))
                rotation->SetRotationOrder(converter->GetSourceRotationOrder().mOrder);
            converter->Apply(transform, true);
        }
    }
    node.InvalidateEvaluation();
}

/// Tells the converter what the rotation stands in, in both sets. False when that is the same.
bool SetRotationSpaces(KFCurveFilterMatrixConverter& converter, const KOzaNode& node, EPivotSet sourceSet,
                       const PivotFrame& source, EPivotSet targetSet, const PivotFrame& target) {
    // The host's export only sets the bit of the limits, its import only clears that one.
    const bool isRotationActive = node.GetRotationActive() || node.GetLimits().GetRotationLimitActive();
    const auto usesSpace = [&](EPivotSet set) {
        return isRotationActive && !node.GetUseRotationSpaceForLimitOnly(set);
    };
    const auto getOrder = [&](EPivotSet set) {
        ERotationOrder order;
        node.GetRotationOrder(set, order);
        return usesSpace(set) ? 2 * order : 0;
    };
    const int sourceOrder = getOrder(sourceSet), targetOrder = getOrder(targetSet);
    converter.SetSourceRotationOrder(sourceOrder);
    converter.SetDestRotationOrder(targetOrder);

    const KOzaVector4 none;
    const KOzaXMatrix sourcePre = ToRotation(usesSpace(sourceSet) ? source.PreRotation : none);
    const KOzaXMatrix sourcePost = ToRotation(usesSpace(sourceSet) ? source.PostRotation : none).Inverse();
    const KOzaXMatrix targetPre = ToRotation(usesSpace(targetSet) ? target.PreRotation : none);
    const KOzaXMatrix targetPost = ToRotation(usesSpace(targetSet) ? target.PostRotation : none).Inverse();
    converter.SetSourceMatrix(KFCurveFilterMatrixConverter::ePreRotation, sourcePre);
    converter.SetSourceMatrix(KFCurveFilterMatrixConverter::eInversePostRotation, sourcePost);
    converter.SetDestMatrix(KFCurveFilterMatrixConverter::ePreRotation, targetPre);
    converter.SetDestMatrix(KFCurveFilterMatrixConverter::eInversePostRotation, targetPost);
    return sourceOrder != targetOrder || !(sourcePre == targetPre) || !(sourcePost == targetPost) ||
           node.GetUseQuaternionForInterpolation(sourceSet) !=
               node.GetUseQuaternionForInterpolation(targetSet);
}

void ConvertNode(KFCurveFilterMatrixConverter& converter, KOzaNode& node, EPivotSet targetSet,
                 bool isSourceActive) {
    const EPivotSet sourceSet = GetOtherSet(targetSet);
    const PivotFrame source(node, sourceSet, isSourceActive), target(node, targetSet);
    BakeGeometry(node, source, target);

    // What the sets have in common needs no conversion.
    bool isNeeded = SetRotationSpaces(converter, node, sourceSet, source, targetSet, target);
    const auto setDifference = [&](KFCurveFilterMatrixConverter::EMatrixID id, const KOzaVector4& from,
                                   const KOzaVector4& to) {
        converter.SetSourceMatrix(id, ToMatrix(from - to));
        isNeeded |= !(from == to);
    };
    setDifference(KFCurveFilterMatrixConverter::eRotationPivot, source.RotationPivot, target.RotationPivot);
    setDifference(KFCurveFilterMatrixConverter::eScalingPivot, source.ScalingPivot, target.ScalingPivot);
    setDifference(KFCurveFilterMatrixConverter::eScalingOffset, source.ScalingOffset, target.ScalingOffset);
    converter.SetForceApply(true);
    ConvertTakes(node, source.RotationOffset - target.RotationOffset, isNeeded ? &converter : nullptr);
}

/// How old files meant it: the pivots move the geometry, and the post-rotation is stored as its inverse.
void ConvertNodeOfOldFile(KFCurveFilterMatrixConverter& converter, KOzaNode& node, EPivotSet targetSet) {
    const EPivotSet sourceSet = GetOtherSet(targetSet);
    const PivotFrame source(node, sourceSet), target(node, targetSet);
    KOzaVector4 shift = source.RotationPivot - target.RotationPivot;

    if (KOzaGeometry* geometry = node.GetGeometry()) {
        KOzaVector4 scaling, offset;
        node.GetDefaultS(scaling);
        for (int i = 0; i < 3; ++i)
            offset[i] = -shift[i] / (scaling[i] == 0.0 ? 1.0 : scaling[i]);
        offset = ToRotation(source.PostRotation).Inverse().MultT(offset);
        KOzaXMatrix pivot;
        geometry->GetPivot(pivot);
        for (int i = 0; i < 3; ++i)
            static_cast<KmRow*>(pivot)[3][i] += offset[i];
        geometry->SetPivot(pivot);
    }

    shift += source.RotationOffset - target.RotationOffset;
    if (const KOzaNode* parent = node.GetParent()) {
        const auto getPivot = [](const PivotFrame& frame) {
            return ToRotation(frame.PostRotation).Inverse().MultT(frame.RotationPivot);
        };
        shift += getPivot({*parent, targetSet}) - getPivot({*parent, sourceSet});
    }

    const auto hasRotation = [](const KOzaVector4& a, const KOzaVector4& b) {
        return !(a == KOzaVector4()) || !(b == KOzaVector4());
    };
    converter.SetSourceMatrix(KFCurveFilterMatrixConverter::ePreRotation,
                              ToRotation(target.PreRotation).Inverse() * ToRotation(source.PreRotation));
    converter.SetSourceMatrix(KFCurveFilterMatrixConverter::eInversePostRotation,
                              ToRotation(source.PostRotation) * ToRotation(target.PostRotation).Inverse());
    const bool isNeeded = hasRotation(source.PreRotation, target.PreRotation) ||
                          hasRotation(source.PostRotation, target.PostRotation);
    ConvertTakes(node, shift, isNeeded ? &converter : nullptr);
}

/// Calls the conversion for each node of a tree.
template <typename Conversion>
void ConvertTree(KOzaNode* root, double frameRate, bool keyReduce, Conversion convert) {
    KFCurveFilterMatrixConverter converter;
    KArrayTemplate<KPlug*> converted;
    for (KOzaNodeWalk walk(root); KOzaNode* node = walk.NextNode();) {
        SetUp(converter, frameRate, keyReduce);
        convert(converter, *node);
        converted.Add(node->GetPropertyHandler());
    }

    // The converter puts new curves in place of the old ones. Whoever hears of the properties' new values may
    // destroy nodes.
    KPlugListWatch watch(converted);
    for (int i = 0; i < converted.GetCount(); ++i) {
        if (auto* node = GetKOzaObjectOf<KOzaNode>(converted[i]))
            node->BindDefaultTake();
    }
}

} // namespace

void KOzaNode::ConvertPivotAnimationRecursive(EPivotSet set, double frameRate, bool keyReduce) {
    ConvertTree(this, frameRate, keyReduce, [set](KFCurveFilterMatrixConverter& converter, KOzaNode& node) {
        ConvertNode(converter, node, set, IsActive(node, GetOtherSet(set)));
    });
}

void KOzaNode::ConvertPivotAnimation(EPivotSet set, double frameRate, bool keyReduce) {
    ConvertTree(this, frameRate, keyReduce, [set](KFCurveFilterMatrixConverter& converter, KOzaNode& node) {
        ConvertNodeOfOldFile(converter, node, set);
    });
}

void KOzaNode::ResetPivotSetAndConvertAnimation() {
    KPlugWatch watch(mProperties);
    ResetPivotSet(eDestinationSet);
    // Evaluation takes the source pivots in any state, and they are about to go.
    ConvertTree(this, 30.0, false, [](KFCurveFilterMatrixConverter& converter, KOzaNode& node) {
        ConvertNode(converter, node, eDestinationSet, true);
    });
    if (watch.IsAlive())
        ResetPivotSet(eSourceSet);
}

void KOzaNode::ResetPivotSet(EPivotSet set) {
    for (KOzaNodeWalk walk(this); KOzaNode* node = walk.NextNode();) {
        if (node->mProperties->HasPivot(set)) {
            KOzaNodeProperties::KOzaPivot& pivot = node->mProperties->GetPivot(set);
            KOzaNodeProperties::KOzaPivot neutral;
            neutral.mPivotState = pivot.mPivotState;
            neutral.mRotationPivotUpdateOffset = pivot.mRotationPivotUpdateOffset;
            neutral.mScalingPivotUpdateOffset = pivot.mScalingPivotUpdateOffset;
            pivot = neutral;
        }
        if (set == eSourceSet)
            node->PivotSetToKVTransform(set);
        node->ResetTakeCaches();
    }
}

} // namespace ozaplugins_200602
