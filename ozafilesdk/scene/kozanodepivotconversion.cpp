#include "kfcurve/kfcurvenode.h"
#include "ozafilesdk/geometry/kozageometry.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/scene/kozatransformconverter.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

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

/// Whether files can hold what is laid over a channel: no time warps, and layers of its own kind only.
bool IsStorable(const KFCurveNode& channel, int layerType) {
    for (const KFCurveNode* layer = &channel; layer; layer = layer->LayerGet()) {
        if (layer->TimeWarpGet() || (layer->LayerGet() && layer->GetLayerType() != layerType))
            return false;
        for (int i = 0; i < layer->GetCount(); ++i)
            if (layer->Get(i)->TimeWarpGet())
                return false;
    }
    return true;
}

bool IsStorable(const KOzaTakeNode& take) {
    constexpr std::pair<const char*, int> channels[] = {
        {"T", KFCL_ADD}, {"R", KFCL_EULER_XYZ}, {"S", KFCL_MULT}};
    const KFCurveNode* transform = take.FindChannel("Transform");
    if (take.GetKFCurveNode()->TimeWarpGet() || (transform && transform->TimeWarpGet()))
        return false;
    return std::ranges::all_of(channels, [&take](const auto& row) {
        const KFCurveNode* channel = take.FindTransformChannel(row.first);
        return !channel || IsStorable(*channel, row.second);
    });
}

bool AreTakesStorable(const KOzaNode& node) {
    for (int i = 0; i < node.GetTakeNodeCount(); ++i)
        if (node.GetTakeNode(i)->HasTree() && !IsStorable(*node.GetTakeNode(i)))
            return false;
    return true;
}

/// Tells the converter what the rotation stands in, in both sets. False when that is the same.
bool SetRotationSpaces(KOzaTransformConverter& converter, const KOzaNode& node, bool isRotationActive,
                       EPivotSet sourceSet, const PivotFrame& source, EPivotSet targetSet,
                       const PivotFrame& target) {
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
    converter.SetSourceMatrix(KOzaTransformConverter::ePreRotation, sourcePre);
    converter.SetSourceMatrix(KOzaTransformConverter::eInversePostRotation, sourcePost);
    converter.SetDestMatrix(KOzaTransformConverter::ePreRotation, targetPre);
    converter.SetDestMatrix(KOzaTransformConverter::eInversePostRotation, targetPost);
    return sourceOrder != targetOrder || !(sourcePre == targetPre) || !(sourcePost == targetPost) ||
           node.GetUseQuaternionForInterpolation(sourceSet) !=
               node.GetUseQuaternionForInterpolation(targetSet);
}

/// With isNeeded clear, curves are sampled only where the sets ask for it; answers whether they were.
bool ConvertNode(KOzaTransformConverter& converter, KOzaNode& node, bool isRotationActive,
                 EPivotSet sourceSet, const PivotFrame& source, EPivotSet targetSet, bool isNeeded = false) {
    const PivotFrame target(node, targetSet);
    BakeGeometry(node, source, target);

    // What the sets have in common needs no conversion.
    isNeeded |= SetRotationSpaces(converter, node, isRotationActive, sourceSet, source, targetSet, target);
    const auto setDifference = [&](KOzaTransformConverter::EMatrixID id, const KOzaVector4& from,
                                   const KOzaVector4& to) {
        converter.SetSourceMatrix(id, ToMatrix(from - to));
        isNeeded |= !(from == to);
    };
    setDifference(KOzaTransformConverter::eRotationPivot, source.RotationPivot, target.RotationPivot);
    setDifference(KOzaTransformConverter::eScalingPivot, source.ScalingPivot, target.ScalingPivot);
    setDifference(KOzaTransformConverter::eScalingOffset, source.ScalingOffset, target.ScalingOffset);
    converter.SetForceApply(true);
    converter.ConvertTakes(node, source.RotationOffset - target.RotationOffset, isNeeded);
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

/// More than rounding, that is: near locked axes, angles lose up to a tenth of a degree.
bool AreDifferent(const double* a, const double* b, int count) {
    return !std::equal(a, a + count, b,
                       [](double x, double y) { return std::abs(x - y) <= 2e-3 * (1 + std::abs(x)); });
}

using LimitOfTransform = KKVLimit KKVTransform::*;

bool IsCut(const KKVTransform& transform, LimitOfTransform limit, const KgeTVector& values) {
    KgeTVector limited = values;
    if (limit != &KKVTransform::mRotationLimit) {
        (transform.*limit).Clamp(limited);
        return AreDifferent(limited, values, 3);
    }
    // Other angles may stand for the same rotation.
    transform.ClampRotation(limited);
    KgeRMatrix before, after;
    KmXYZtoR(before, values.x, values.y, values.z);
    KmXYZtoR(after, limited.x, limited.y, limited.z);
    return AreDifferent(before.m[0], after.m[0], 12);
}

/// Whether limits change what a channel holds: its values at each key, or the only ones.
bool IsCut(const KKVTransform& transform, LimitOfTransform limit, const KFCurveNode& channel) {
    const auto isCutAt = [&](KTime time) {
        double values[KFCurveNode::kMaxLayeredValues] = {};
        channel.Evaluate(values, time);
        return IsCut(transform, limit, {values[0], values[1], values[2]});
    };
    if (isCutAt(KTime(0)))
        return true;
    KTime time = kMinusInfinity;
    for (KTime next; (next = channel.GetNextKeyTime(time)) != time; time = next)
        if (isCutAt(next))
            return true;
    return false;
}

/// Switches the limits of each axis off that would change what the curves of a channel hold by now.
void RemoveCuttingLimits(KOzaNode& node, LimitOfTransform limit, const char* channelName) {
    const auto isCutBy = [&](std::uint32_t flags) {
        KKVTransform transform = node.GetPropertyHandler()->ReadTransform();
        (transform.*limit).ModifyFlags(KKVLimit::kAnyAxis & ~flags, false);
        for (int i = 0; i < node.GetTakeNodeCount(); ++i) {
            const KFCurveNode* channel = node.GetTakeNode(i)->FindTransformChannel(channelName);
            if (!channel || channel->GetValueCount() != 3)
                continue;
            // The default take has the node at rest, whatever its keys.
            double rest[KFCurveNode::kMaxLayeredValues] = {};
            channel->GetValue(rest);
            if ((i == 0 && IsCut(transform, limit, KgeTVector{rest[0], rest[1], rest[2]})) ||
                IsCut(transform, limit, *channel))
                return true;
        }
        return false;
    };
    for (int axis = 0; axis < 3 && isCutBy(KKVLimit::kAnyAxis); ++axis) {
        const std::uint32_t flags = (KKVLimit::kMinX | KKVLimit::kMaxX) << axis;
        if (isCutBy(flags))
            (node.GetKVTransform().*limit).ModifyFlags(flags, false);
    }
    // Some cut only together.
    if (isCutBy(KKVLimit::kAnyAxis))
        (node.GetKVTransform().*limit).ModifyFlags(KKVLimit::kAnyAxis, false);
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
void ConvertNodeOfOldFile(KOzaTransformConverter& converter, KOzaNode& node, EPivotSet targetSet) {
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
    converter.SetSourceMatrix(KOzaTransformConverter::ePreRotation,
                              ToRotation(target.PreRotation).Inverse() * ToRotation(source.PreRotation));
    converter.SetSourceMatrix(KOzaTransformConverter::eInversePostRotation,
                              ToRotation(source.PostRotation) * ToRotation(target.PostRotation).Inverse());
    const bool isNeeded = hasRotation(source.PreRotation, target.PreRotation) ||
                          hasRotation(source.PostRotation, target.PostRotation);
    converter.ConvertTakes(node, shift, isNeeded);
}

/// Calls the conversion for each node of a tree.
template <typename Conversion>
void ConvertTree(KOzaNode* root, double frameRate, bool keyReduce, Conversion convert) {
    KOzaTransformConverter converter(root);
    KArrayTemplate<KPlug*> converted;
    kWithoutMemory(false, [&] {
        for (KOzaNodeWalk walk(root); KOzaNode* node = walk.NextNode();) {
            converter.Begin(frameRate, keyReduce);
            convert(converter, *node);
            converted.Add(node->GetPropertyHandler());
        }
        return true;
    });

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
    ConvertTree(this, frameRate, keyReduce, [set](KOzaTransformConverter& converter, KOzaNode& node) {
        // The host's export only sets the bit of the limits, its import only clears that one.
        const bool isRotationActive = node.GetRotationActive() || node.GetLimits().GetRotationLimitActive();
        const EPivotSet source = GetOtherSet(set);
        ConvertNode(converter, node, isRotationActive, source, PivotFrame(node, source), set);
    });
}

void KOzaNode::ConvertPivotAnimation(EPivotSet set, double frameRate, bool keyReduce) {
    ConvertTree(this, frameRate, keyReduce, [set](KOzaTransformConverter& converter, KOzaNode& node) {
        ConvertNodeOfOldFile(converter, node, set);
    });
}

void KOzaNode::BakePivots(double frameRate, bool keyReduce, bool keepsRotationSpace) {
    ResetPivotSet(eDestinationSet);
    ConvertTree(this, frameRate, keyReduce, [=](KOzaTransformConverter& converter, KOzaNode& node) {
        // Evaluation takes the pivots in any state, and asks the limits whether the rotation is active.
        const KKVTransform& transform = node.mProperties->ReadTransform();
        const bool isRotationActive = transform.IsRotationActive();
        const bool hasRotationLimits = transform.mRotationLimit.HasFlags(KKVLimit::kAnyAxis);
        const PivotFrame source(node, eSourceSet, true);
        const RotationSpace space(node);
        const bool isLimitedOtherwise = isRotationActive && hasRotationLimits && !space.HasOldOrder();
        // What an offset is added to must come back as it is.
        const bool areTakesStorable = AreTakesStorable(node);
        const bool isMovedOtherwise = !areTakesStorable && !(source.RotationOffset == KOzaVector4());
        converter.SetLimits(&transform);
        converter.SetResampleTranslation(!areTakesStorable);
        const bool isConverted = ConvertNode(converter, node, isRotationActive, eSourceSet, source,
                                             eDestinationSet, isLimitedOtherwise || isMovedOtherwise);

        node.ResetPivot(eSourceSet);
        if (isRotationActive && (keepsRotationSpace || hasRotationLimits))
            space.SetForLimitsOnly(node);
        MoveTranslationLimits(node, source.RotationOffset);
        if (!isConverted)
            return;
        // The limits of the translation never had a say in curves that were only moved.
        if (converter.GetResampleTranslation())
            RemoveCuttingLimits(node, &KKVTransform::mTranslationLimit, "T");
        RemoveCuttingLimits(node, &KKVTransform::mRotationLimit, "R");
        RemoveCuttingLimits(node, &KKVTransform::mScalingLimit, "S");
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
