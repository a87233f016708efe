#include "ozafilesdk/scene/kozalimitsutilities.h"

#include "kbaselib/kgeometry.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/geometry/kozageometry.h"

#include <algorithm>
#include <utility>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr auto kSet = KOzaNode::eSourceSet;

/// Below this, the cross product of two directions is what rounding left of parallel ones.
constexpr double kParallel = 1e-6;

/// Which nodes belong to the same bone; 0 for those that never do.
enum EBoneKind { eNoBone, ePlainNode, eMarkerNode, eSkeletonRoot, eSkeletonPart };

EBoneKind GetBoneKind(const KOzaNode& node) {
    if (!node.GetNodeAttribute())
        return ePlainNode;
    if (const KOzaSkeleton* skeleton = node.GetSkeleton())
        return skeleton->GetSkeletonType() == KOzaSkeleton::eRoot ? eSkeletonRoot : eSkeletonPart;
    return node.GetMarker() ? eMarkerNode : eNoBone;
}

/// Keeps the longer of two vectors, and the first of equal ones.
void KeepLonger(KOzaVector4& longest, const KOzaVector4& vector) {
    if (vector.Length() > longest.Length())
        longest = vector;
}

/// The joint's frame: X along its end, and Z at right angles to the plane that the end and the way from the
/// parent lie in. A straight chain has no such plane; the frame then turns no further than it must.
KgeRMatrix GetJointFrame(const KgeRMatrix& rotation, const KOzaVector4& end, const KOzaVector4& way) {
    KOzaVector4 normal = way.CrossProduct(end);
    KgeRMatrix frame;
    if (normal.Length() >= kParallel) {
        normal.Normalize();
        const KOzaVector4 side = normal.CrossProduct(end);
        const KOzaVector4* axes[] = {&end, &side, &normal};
        for (int i = 0; i < 3; ++i)
            std::copy_n(&(*axes[i])[0], 3, frame.m[i]);
        return frame;
    }
    const KgeTVector x = KOzaVector4(rotation.m[0]);
    KgeQuaternion turn;
    GetQuaternionFromPositionToPosition(turn, x, end);
    if (KVNLength(turn, 4) == 0)
        turn = KgeHalfTurn(x);
    KmRR(frame, KmQtoR(frame, turn), rotation);
    return frame;
}

} // namespace

/// What is set in the limits of an unknown type, nobody keeps.
KOzaLimits KOzaLimitsUtilities::GetLimits(ELimitType type) const {
    switch (type) {
    case eTranslation:
        return KOzaLimits(&mNode, KOzaLimits::eTranslationLimits);
    case eRotation:
        return KOzaLimits(&mNode, KOzaLimits::eRotationLimits);
    case eScaling:
        return KOzaLimits(&mNode, KOzaLimits::eScalingLimits);
    }
    return KOzaLimits();
}

void KOzaLimitsUtilities::SetAuto(ELimitType type, bool automatic) {
    GetLimits(type).SetLimitActive(!automatic);
    if (type == eRotation && !automatic)
        mNode.SetUseRotationSpaceForLimitOnly(kSet, true);
}

bool KOzaLimitsUtilities::GetAuto(ELimitType type) const { return !GetLimits(type).GetLimitActive(); }

void KOzaLimitsUtilities::SetEnable(ELimitType type, bool enable) {
    if (enable == GetEnable(type))
        return;
    GetLimits(type).SetLimitMinActive(enable, enable, enable);
    GetLimits(type).SetLimitMaxActive(enable, enable, enable);
}

bool KOzaLimitsUtilities::GetEnable(ELimitType type) const {
    return GetLimits(type).GetLimitSomethingActive();
}

void KOzaLimitsUtilities::SetDefault(ELimitType type, const KOzaVector4& value) {
    if (type == eRotation) {
        mNode.SetPreRotation(kSet, value);
    } else {
        SetMin(type, value);
        SetMax(type, value);
    }
}

KOzaVector4 KOzaLimitsUtilities::GetDefault(ELimitType type) const {
    return type == eRotation ? std::as_const(mNode).GetPreRotation(kSet) : GetMin(type);
}

void KOzaLimitsUtilities::SetMin(ELimitType type, const KOzaVector4& min) {
    GetLimits(type).SetLimitMin(min);
}
KOzaVector4 KOzaLimitsUtilities::GetMin(ELimitType type) const { return GetLimits(type).GetLimitMin(); }
void KOzaLimitsUtilities::SetMax(ELimitType type, const KOzaVector4& max) {
    GetLimits(type).SetLimitMax(max);
}
KOzaVector4 KOzaLimitsUtilities::GetMax(ELimitType type) const { return GetLimits(type).GetLimitMax(); }

void KOzaLimitsUtilities::SetRotationType(ERotationType type) {
    mNode.SetRotationOrder(kSet, type == eSpheric ? eSphericXYZ : eEulerXYZ);
}

KOzaLimitsUtilities::ERotationType KOzaLimitsUtilities::GetRotationType() const {
    ERotationOrder order;
    mNode.GetRotationOrder(kSet, order);
    return order == eSphericXYZ ? eSpheric : eEuler;
}

KOzaLimitsUtilities::ERotationClampType KOzaLimitsUtilities::GetRotationClampType() const {
    return GetRotationType() == eSpheric ? eClampSpheric : eClampEuler;
}

void KOzaLimitsUtilities::SetRotationAxis(const KOzaVector4& axis) { mNode.SetPostRotation(kSet, axis); }
KOzaVector4 KOzaLimitsUtilities::GetRotationAxis() const {
    return std::as_const(mNode).GetPostRotation(kSet);
}

// The pose.

void KOzaLimitsUtilities::UpdateAutomatic(KOzaNode* node) {
    if (!node || !node->GetParent())
        return;

    // What was evaluated is limited already, so the values come from the properties.
    KOzaVector4 value;
    if (GetAuto(eTranslation))
        SetDefault(eTranslation, node->GetDefaultT(value));
    if (GetAuto(eRotation))
        UpdateRotation(*node);
    if (GetAuto(eScaling))
        SetDefault(eScaling, node->GetDefaultS(value));
}

/// Pre- and post-rotation become such that a joint without rotation stands as the pose has it.
void KOzaLimitsUtilities::UpdateRotation(KOzaNode& node) {
    KgeTVector place, parentPlace;
    KgeRMatrix rotation, parentRotation;
    KgeSVector scaling, parentScaling;
    KgeSetRightHandTRMS(place, rotation, scaling, node.GetGlobalFromDefaultTake());
    KgeSetRightHandTRMS(parentPlace, parentRotation, parentScaling,
                        node.GetParent()->GetGlobalFromDefaultTake());

    KOzaVector4 end = GetEndPointTranslation(&node);
    const double length = end.Length();
    KOzaVector4 way = KOzaVector4(place) - KOzaVector4(parentPlace);
    const bool isApart = way.Length() > 0;
    way.Normalize();

    KgeRMatrix frame = rotation;
    if (length > 0) {
        // A mirrored node has its end on the other side.
        KOzaXMatrix toScene;
        KmRR(toScene, toScene, rotation);
        end = toScene.MultT(end / (scaling.x < 0 ? -length : length));
        frame = GetJointFrame(rotation, end, way);
    }

    KgeRMatrix difference;
    KOzaVector4 pre(0, 0, 0, 1), post(0, 0, 0, 1);
    KmRtoVXYZ(pre, KmRiR(difference, parentRotation, frame));
    KmRtoVXYZ(post, KmRiR(difference, rotation, frame));
    mNode.SetPreRotation(kSet, pre);
    mNode.SetPostRotation(kSet, post);
    SetAxisLength(length);
    SetRotationType(isApart ? eEuler : eSpheric);
}

KOzaVector4 KOzaLimitsUtilities::GetEndPointTranslation(const KOzaNode* node) {
    const EBoneKind kind = GetBoneKind(*node);
    KOzaVector4 farthest, farthestOfKind;
    for (int i = 0; i < node->GetChildCount(); ++i) {
        const KOzaNode& child = *node->GetChild(i);
        KOzaVector4 T(0, 0, 0, 1);
        child.GetDefaultT(T);
        KeepLonger(farthest, T);
        if (kind != eNoBone && GetBoneKind(child) == kind)
            KeepLonger(farthestOfKind, T);
    }
    if (farthestOfKind.Length() > 0)
        return farthestOfKind;
    return farthest.Length() > 0 ? farthest : GetEndSite(node);
}

KOzaVector4 KOzaLimitsUtilities::GetEndSite(const KOzaNode* node) {
    const KOzaGeometry* geometry = node->GetGeometry();
    const int count = geometry ? geometry->GetControlPointsCount() : 0;
    KOzaVector4 farthest(0, 0, 0, count > 0 ? 0 : 1);
    for (int i = 0; i < count; ++i)
        KeepLonger(farthest, geometry->GetControlPoints()[i]);
    return farthest;
}

} // namespace ozaplugins_200602
