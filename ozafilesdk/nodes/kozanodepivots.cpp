/*
 * Carries pivots and limits between the stored properties of a node and the pivot set and
 * transform that evaluation works with. One method takes the properties in, the other writes them
 * back, and both run over the same two tables, so a row added there counts in both directions.
 * Pivots are taken in only when they change something, limits in any case.
 */
#include "kfcurve/kfcurvenode.h"
#include "ozafilesdk/nodes/kozanode.h"

#include <algorithm>

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KPropertyTemplate;

namespace {

using Pivot = KOzaNodeProperties::KOzaPivot;
using Flag = KPropertyTemplate<bool> KOzaNodeProperties::*;
using Vector = KPropertyTemplate<KgeTVector> KOzaNodeProperties::*;

/// The vectors of a pivot set, and the properties that files store them as.
constexpr struct {
    // Both are pointers to members, so one loop serves all the vectors. The macro relies on
    // matching names: K_ROW(PreRotation) pairs the property PreRotation with the field
    // mPreRotation.
    Vector Property;
    KOzaVector4 Pivot::*Field;
} kPivotVectors[] = {
#define K_ROW(Name)                                                                                          \
    { &KOzaNodeProperties::Name, &Pivot::m##Name }
    K_ROW(RotationOffset),
    K_ROW(RotationPivot),
    K_ROW(RotationPivotUpdateOffset),
    K_ROW(PreRotation),
    K_ROW(PostRotation),
    K_ROW(ScalingOffset),
    K_ROW(ScalingPivot),
    K_ROW(ScalingPivotUpdateOffset),
    K_ROW(GeometricTranslation),
    K_ROW(GeometricRotation),
    K_ROW(GeometricScaling),
#undef K_ROW
};

/// The three kinds of limits, and the properties that files store them as.
constexpr struct {
    KOzaLimits KOzaNodeLimits::*Limits;
    Flag Active;
    // In the order x, y, z, which the loops below index with 0 to 2.
    Flag MinActive[3];
    Flag MaxActive[3];
    Vector Min;
    Vector Max;
} kLimits[] = {
#define K_FLAG(Name) &KOzaNodeProperties::Name
#define K_ROW(Kind)                                                                                          \
    {                                                                                                        \
        &KOzaNodeLimits::m##Kind##Limits, K_FLAG(Kind##Active),                                              \
            {K_FLAG(Kind##MinX), K_FLAG(Kind##MinY), K_FLAG(Kind##MinZ)},                                    \
            {K_FLAG(Kind##MaxX), K_FLAG(Kind##MaxY), K_FLAG(Kind##MaxZ)}, K_FLAG(Kind##Min),                 \
            K_FLAG(Kind##Max)                                                                                \
    }
    K_ROW(Translation),
    K_ROW(Rotation),
    K_ROW(Scaling),
#undef K_ROW
#undef K_FLAG
};

/// Damaged files hold numbers that an enumeration lacks. These count as its first one.
template <typename Enumeration> Enumeration GetKnown(Enumeration value, Enumeration last) {
    // Negative numbers are caught as well: with a last of 2, both 7 and -1 give 0. The enumeration
    // has to run from 0 to last without gaps.
    return value >= 0 && value <= last ? value : Enumeration(0);
}

Pivot ReadPivot(const KOzaNodeProperties& properties) {
    Pivot pivot;
    for (const auto& row : kPivotVectors)
        pivot.*row.Field = (properties.*row.Property).GetStoredValue();
    pivot.mRotationOrder = GetKnown(properties.RotationOrder.GetStoredValue(), eSphericXYZ);
    pivot.mRotationSpaceForLimitOnly = properties.RotationSpaceForLimitOnly.GetStoredValue();
    pivot.mQuaternionInterpolate = properties.QuaternionInterpolate.GetStoredValue();
    // Set here and not read from a property, so the pivot set that receives this pivot is an
    // active one.
    pivot.mPivotState = KOzaNode::ePivotActive;
    return pivot;
}

/// A rotation space for limits alone changes nothing.
bool HasPivots(const Pivot& pivot) {
    // Compares with a fresh pivot and not with zero, so that whatever value a field starts from
    // counts as unchanged. A single differing vector is enough.
    const Pivot initial;
    return pivot.mRotationOrder != eEulerXYZ || pivot.mQuaternionInterpolate ||
           std::any_of(std::begin(kPivotVectors), std::end(kPivotVectors),
                       [&](const auto& row) { return !(pivot.*row.Field == initial.*row.Field); });
}

} // namespace

void KOzaNode::UpdatePivotsAndLimitsFromProperties() {
    const Pivot pivot = ReadPivot(*mProperties);
    if (HasPivots(pivot)) {
        // The source set must be stored before PivotSetToKVTransform brings it into the transform.
        // When HasPivots finds nothing, both sets are left as they are.
        mProperties->GetPivot(eSourceSet) = pivot;
        mProperties->ResetPivot(eDestinationSet);
        PivotSetToKVTransform(eSourceSet);
    }
    SetTransformationInheritType(GetKnown(mProperties->InheritType.GetStoredValue(), eInheritRrs));

    // This object is a copy, but it addresses the node, so the setters below reach the node's own
    // transform.
    KOzaNodeLimits nodeLimits = GetLimits();
    for (const auto& row : kLimits) {
        KOzaLimits& limits = nodeLimits.*row.Limits;
        const auto isSet = [this](Flag flag) { return (mProperties->*flag).GetStoredValue(); };
        limits.SetLimitActive(isSet(row.Active));
        limits.SetLimitMinActive(isSet(row.MinActive[0]), isSet(row.MinActive[1]), isSet(row.MinActive[2]));
        limits.SetLimitMaxActive(isSet(row.MaxActive[0]), isSet(row.MaxActive[1]), isSet(row.MaxActive[2]));
        limits.SetLimitMin((mProperties->*row.Min).GetStoredValue());
        limits.SetLimitMax((mProperties->*row.Max).GetStoredValue());
    }

    // Each take node has its own rotation channel, and those without one are passed over.
    // HasPivots counts quaternion interpolation, so by now the transform has been given the pivot
    // set whose angle order the channels take over.
    for (int i = 0; pivot.mQuaternionInterpolate && i < GetTakeNodeCount(); ++i) {
        if (KFCurveNode* rotation = FindTransformChannel(GetTakeNode(i), eRotation)) {
            rotation->SetUseQuaternion(true);
            rotation->SetRotationOrder(GetKVTransform().GetAngleOrder().mOrder);
        }
    }
}

void KOzaNode::UpdatePropertiesFromPivotsAndLimits() {
    // Only the source set is stored. Each row is written, initial values too, so that nothing
    // older stays behind in these properties.
    const Pivot& pivot = mProperties->ReadPivot(eSourceSet);
    const auto setVector = [this](Vector property, const KOzaVector4& vector) {
        (mProperties->*property).SetStoredValue({vector[0], vector[1], vector[2]});
    };
    for (const auto& row : kPivotVectors)
        setVector(row.Property, pivot.*row.Field);
    mProperties->RotationOrder.SetStoredValue(pivot.mRotationOrder);
    mProperties->RotationSpaceForLimitOnly.SetStoredValue(pivot.mRotationSpaceForLimitOnly);
    mProperties->QuaternionInterpolate.SetStoredValue(pivot.mQuaternionInterpolate);

    KOzaNodeLimits nodeLimits = GetLimits();
    for (const auto& row : kLimits) {
        const KOzaLimits& limits = nodeLimits.*row.Limits;
        bool min[3] = {}, max[3] = {};
        limits.GetLimitMinActive(min[0], min[1], min[2]);
        limits.GetLimitMaxActive(max[0], max[1], max[2]);
        (mProperties->*row.Active).SetStoredValue(limits.GetLimitActive());
        for (int i = 0; i < 3; ++i) {
            (mProperties->*row.MinActive[i]).SetStoredValue(min[i]);
            (mProperties->*row.MaxActive[i]).SetStoredValue(max[i]);
        }
        setVector(row.Min, limits.GetLimitMin());
        setVector(row.Max, limits.GetLimitMax());
    }
}

} // namespace ozaplugins_200602
