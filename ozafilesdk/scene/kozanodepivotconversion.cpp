#include "kfcurve/kfcurvefiltermatrixconverter.h"
#include "kfcurve/kfcurvenode.h"
#include "ozafilesdk/geometry/kozageometry.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozanodewalk.h"

#include <algorithm>
#include <array>
#include <cmath>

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

/// A converter that starts from what limits leave of the curves.
class Converter : public KFCurveFilterMatrixConverter {
public:
    /// Null for none. The translation curves have been moved, of which the limits don't know.
    void SetLimits(const KKVTransform* transform, const KOzaVector4& shift = {}) {
        mTransform = transform;
        mShift = shift;
    }

protected:
    void Limit(KgeTVector& T, KgeRVector& R, KgeSVector& S) const override {
        if (!mTransform)
            return;
        for (int i = 0; i < 3; ++i)
            T[i] -= mShift[i];
        mTransform->mTranslationLimit.Clamp(T);
        for (int i = 0; i < 3; ++i)
            T[i] += mShift[i];
        mTransform->ClampRotation(R);
        mTransform->mScalingLimit.Clamp(S);
    }

private:
    const KKVTransform* mTransform = nullptr;
    KOzaVector4 mShift;
};

void SetUp(Converter& converter, double frameRate, bool keyReduce) {
    converter.Reset();
    KTime period;
    period.SetSecondDouble(1.0 / frameRate);
    converter.SetResamplingPeriod(period);
    converter.SetApplyConstantKeyReducer(keyReduce);
    converter.SetResampleTranslation(false);
    converter.SetLimits(nullptr);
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
bool SetRotationSpaces(Converter& converter, const KOzaNode& node, bool isRotationActive, EPivotSet sourceSet,
                       const PivotFrame& source, EPivotSet targetSet, const PivotFrame& target) {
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

/// With isNeeded clear, curves are sampled only where the sets ask for it; answers whether they were.
bool ConvertNode(Converter& converter, KOzaNode& node, bool isRotationActive, EPivotSet sourceSet,
                 const PivotFrame& source, EPivotSet targetSet, bool isNeeded = false) {
    const PivotFrame target(node, targetSet);
    BakeGeometry(node, source, target);

    // What the sets have in common needs no conversion.
    isNeeded |= SetRotationSpaces(converter, node, isRotationActive, sourceSet, source, targetSet, target);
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
    return isNeeded;
}

/// Where a node's rotation limits count. For limits only, old files know no orders but XYZ and the spheric
/// one.
struct RotationSpace {
    explicit RotationSpace(const KOzaNode& node)
        : PreRotation(node.GetPreRotation(KOzaNode::eSourceSet)),
          PostRotation(node.GetPostRotation(KOzaNode::eSourceSet)) {
        node.GetRotationOrder(KOzaNode::eSourceSet, Order);
    }
    bool HasOldOrder() const { return Order == eEulerXYZ || Order == eSphericXYZ; }
    void SetForLimitsOnly(KOzaNode& node) const {
        node.SetPreRotation(KOzaNode::eSourceSet, PreRotation);
        node.SetPostRotation(KOzaNode::eSourceSet, PostRotation);
        node.SetRotationOrder(KOzaNode::eSourceSet, HasOldOrder() ? Order : eEulerXYZ);
        node.SetUseRotationSpaceForLimitOnly(KOzaNode::eSourceSet, true);
    }

    KOzaVector4 PreRotation, PostRotation;
    ERotationOrder Order;
};

/// Asks about all that three curves hold: their values at each key, or the only ones. False when one is
/// missing.
template <typename Question>
bool IsAnyValue(const std::array<KFCurve*, 3>& curves, const Question& question) {
    if (std::count(curves.begin(), curves.end(), nullptr) > 0)
        return false;
    const auto isTrueAt = [&](KTime time) {
        return question({curves[0]->Evaluate(time), curves[1]->Evaluate(time), curves[2]->Evaluate(time)});
    };
    if (isTrueAt(KTime(0)))
        return true;
    for (const KFCurve* curve : curves)
        for (int key = 0; key < curve->KeyGetCount(); ++key)
            if (isTrueAt(curve->KeyGetTime(key)))
                return true;
    return false;
}

/// More than rounding, that is: near locked axes, angles lose up to a tenth of a degree.
bool AreDifferent(const double* a, const double* b, int count) {
    return !std::equal(a, a + count, b,
                       [](double x, double y) { return std::abs(x - y) <= 2e-3 * (1 + std::abs(x)); });
}

/// Switches the limits off that would change what the curves hold by now. Those of the translation never had
/// a say in curves that were only moved.
void RemoveCuttingLimits(KOzaNode& node, bool withTranslation) {
    const KKVTransform& transform = node.GetPropertyHandler()->ReadTransform();
    const auto isCutBy = [](const KKVLimit& limit) {
        return [&limit](const KgeTVector& value) {
            KgeTVector limited = value;
            limit.Clamp(limited);
            return AreDifferent(limited, value, 3);
        };
    };
    // Other angles may stand for the same rotation.
    const auto isTurned = [&transform](const KgeTVector& angles) {
        KgeTVector limited = angles;
        transform.ClampRotation(limited);
        KgeRMatrix before, after;
        KmXYZtoR(before, angles.x, angles.y, angles.z);
        KmXYZtoR(after, limited.x, limited.y, limited.z);
        return AreDifferent(before.m[0], after.m[0], 12);
    };

    bool isTranslationCut = false, isRotationCut = false, isScalingCut = false;
    for (int i = 0; i < node.GetTakeNodeCount(); ++i) {
        KOzaTakeNode& take = *node.GetTakeNode(i);
        const std::array T{take.GetTranslationX(), take.GetTranslationY(), take.GetTranslationZ()};
        const std::array R{take.GetEulerRotationX(), take.GetEulerRotationY(), take.GetEulerRotationZ()};
        const std::array S{take.GetScaleX(), take.GetScaleY(), take.GetScaleZ()};
        isTranslationCut |= withTranslation && IsAnyValue(T, isCutBy(transform.mTranslationLimit));
        isRotationCut |= IsAnyValue(R, isTurned);
        isScalingCut |= IsAnyValue(S, isCutBy(transform.mScalingLimit));
    }
    if (isTranslationCut)
        node.GetKVTransform().mTranslationLimit.ModifyFlags(KKVLimit::kAnyAxis, false);
    if (isRotationCut)
        node.GetKVTransform().mRotationLimit.ModifyFlags(KKVLimit::kAnyAxis, false);
    if (isScalingCut)
        node.GetKVTransform().mScalingLimit.ModifyFlags(KKVLimit::kAnyAxis, false);
}

/// Keeps the translation within what its limits meant before it was moved.
void MoveTranslationLimits(KOzaNode& node, const KOzaVector4& shift) {
    if (shift == KOzaVector4() ||
        !node.GetPropertyHandler()->ReadTransform().mTranslationLimit.HasFlags(KKVLimit::kAnyAxis))
        return;
    KOzaLimits limits = node.GetLimits().mTranslationLimits;
    limits.SetLimitMin(limits.GetLimitMin() + shift);
    limits.SetLimitMax(limits.GetLimitMax() + shift);
}

/// How old files meant it: the pivots move the geometry, and the post-rotation is stored as its inverse.
void ConvertNodeOfOldFile(Converter& converter, KOzaNode& node, EPivotSet targetSet) {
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
    Converter converter;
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
    ConvertTree(this, frameRate, keyReduce, [set](Converter& converter, KOzaNode& node) {
        // The host's export only sets the bit of the limits, its import only clears that one.
        const bool isRotationActive = node.GetRotationActive() || node.GetLimits().GetRotationLimitActive();
        const EPivotSet source = GetOtherSet(set);
        ConvertNode(converter, node, isRotationActive, source, PivotFrame(node, source), set);
    });
}

void KOzaNode::ConvertPivotAnimation(EPivotSet set, double frameRate, bool keyReduce) {
    ConvertTree(this, frameRate, keyReduce,
                [set](Converter& converter, KOzaNode& node) { ConvertNodeOfOldFile(converter, node, set); });
}

void KOzaNode::BakePivots(double frameRate, bool keyReduce, bool keepsRotationSpace) {
    ResetPivotSet(eDestinationSet);
    ConvertTree(this, frameRate, keyReduce, [=](Converter& converter, KOzaNode& node) {
        // Evaluation takes the pivots in any state, and asks the limits whether the rotation is active.
        const KKVTransform& transform = node.mProperties->ReadTransform();
        const bool isRotationActive = transform.IsRotationActive();
        const bool hasRotationLimits = transform.mRotationLimit.HasFlags(KKVLimit::kAnyAxis);
        const PivotFrame source(node, eSourceSet, true);
        const RotationSpace space(node);
        converter.SetLimits(&transform, source.RotationOffset);
        const bool isLimitedOtherwise = isRotationActive && hasRotationLimits && !space.HasOldOrder();
        const bool isConverted = ConvertNode(converter, node, isRotationActive, eSourceSet, source,
                                             eDestinationSet, isLimitedOtherwise);

        node.ResetPivot(eSourceSet);
        if (isRotationActive && (keepsRotationSpace || hasRotationLimits))
            space.SetForLimitsOnly(node);
        MoveTranslationLimits(node, source.RotationOffset);
        if (isConverted)
            RemoveCuttingLimits(node, converter.GetResampleTranslation());
    });
}

void KOzaNode::ResetPivotSetAndConvertAnimation() { BakePivots(30.0, false, false); }

void KOzaNode::ResetPivotSet(EPivotSet set) {
    for (KOzaNodeWalk walk(this); KOzaNode* node = walk.NextNode();)
        node->ResetPivot(set);
}

void KOzaNode::ResetPivot(EPivotSet set) {
    if (mProperties->HasPivot(set)) {
        KOzaNodeProperties::KOzaPivot& pivot = mProperties->GetPivot(set);
        KOzaNodeProperties::KOzaPivot neutral;
        neutral.mPivotState = pivot.mPivotState;
        neutral.mRotationPivotUpdateOffset = pivot.mRotationPivotUpdateOffset;
        neutral.mScalingPivotUpdateOffset = pivot.mScalingPivotUpdateOffset;
        pivot = neutral;
    }
    if (set == eSourceSet)
        PivotSetToKVTransform(set);
    ResetTakeCaches();
}

} // namespace ozaplugins_200602
