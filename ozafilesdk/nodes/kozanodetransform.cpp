/*
 * Gives KOzaNode its access to pivot sets, inheritance, the default local transform and the values
 * for inverse kinematics. Pivot values live in the sets of KOzaNodeProperties; what is written to
 * the source set is repeated in the evaluation transform where that has a counterpart, with flag
 * bits that tell which vectors are not zero. PivotSetToKVTransform does the same for a whole set
 * at once, and for either set. Default translation, rotation and scaling go to animated properties
 * found by name, and such a write also drops the take caches.
 */
#include "ozafilesdk/nodes/kozanode.h"

#include <algorithm>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

using ozaplugins_200602_KBaselib::KPropertyTemplate;

namespace {

// The comparison is exact and leaves out w, so the default 0, 0, 0, 1 is zero while 1e-12 in x is
// not.
bool IsZero(const KOzaVector4& vector) { return vector[0] == 0.0 && vector[1] == 0.0 && vector[2] == 0.0; }

/// Copies x, y and z, and notes in the flags whether one of them is not 0.
void Mirror(const KOzaVector4& vector, KgeTVector& copy, std::uint32_t& flags, std::uint32_t flag) {
    // Three numbers move; w of the copy keeps what it had.
    std::copy_n(&vector[0], 3, static_cast<double*>(copy));
    // The bit is cleared as well as set, so a vector put back to 0 takes its flag back. Other bits
    // stay: with flags 5 and flag 4, a zero vector gives 1.
    flags = IsZero(vector) ? flags & ~flag : flags | flag;
}

// The overload for rotations: the transform keeps a matrix made from the angles, not the angles.
// It is always built in the order XYZ, whatever rotation order the pivot set has, and is written
// for zero angles too, so that no earlier rotation stays behind.
void Mirror(const KOzaVector4& angles, KgeRMatrix& matrix, std::uint32_t& flags, std::uint32_t flag) {
    ozaplugins_200602_KBaselib::KmXYZtoR(matrix, angles[0], angles[1], angles[2]);
    flags = IsZero(angles) ? flags & ~flag : flags | flag;
}

} // namespace

// Pivot sets. What the source set gets, the transform gets as well.

void KOzaNode::SetPivotState(EPivotSet set, EPivotState state) {
    // Comparing first keeps an unwritten set unallocated: its state reads as 1, so setting 1
    // changes nothing and HasPivot stays false.
    if (mProperties->ReadPivot(set).mPivotState != state)
        mProperties->GetPivot(set).mPivotState = state;
}

void KOzaNode::GetPivotState(EPivotSet set, EPivotState& state) const {
    state = static_cast<EPivotState>(mProperties->ReadPivot(set).mPivotState);
}

void KOzaNode::SetRotationOrder(EPivotSet set, ERotationOrder order) {
    mProperties->GetPivot(set).mRotationOrder = order;
    // The transform holds twice the value of the enum, so an order of 3 is kept there as 6.
    // PivotSetToKVTransform uses the same factor; the two must agree.
    if (set == eSourceSet)
        GetKVTransform().mRotationOrder = 2 * order;
}

void KOzaNode::GetRotationOrder(EPivotSet set, ERotationOrder& order) const {
    order = mProperties->ReadPivot(set).mRotationOrder;
}

void KOzaNode::SetUseRotationSpaceForLimitOnly(EPivotSet set, bool use) {
    // Unlike SetPivotState, this creates the set even when the value is the default one.
    mProperties->GetPivot(set).mRotationSpaceForLimitOnly = use;
    if (set == eSourceSet)
        GetKVTransform().mRotationSpaceForLimitOnly = use;
}

bool KOzaNode::GetUseRotationSpaceForLimitOnly(EPivotSet set) const {
    return mProperties->ReadPivot(set).mRotationSpaceForLimitOnly;
}

void KOzaNode::SetUseQuaternionForInterpolation(EPivotSet set, bool use) {
    // Kept in the set only; PivotSetToKVTransform does not carry it over either.
    mProperties->GetPivot(set).mQuaternionInterpolate = use;
}

bool KOzaNode::GetUseQuaternionForInterpolation(EPivotSet set) const {
    return mProperties->ReadPivot(set).mQuaternionInterpolate;
}

// The name is pasted into both KOzaPivot and KKVTransform, so the member must be called the same
// in each. The type of the transform's member picks the Mirror overload: a vector is copied, a
// matrix is computed from angles.
#define K_MIRRORED_VECTOR(Name, Flags, Flag)                                                                 \
    void KOzaNode::Set##Name(EPivotSet set, const KOzaVector4& vector) {                                     \
        mProperties->GetPivot(set).m##Name = vector;                                                         \
        if (set == eSourceSet)                                                                               \
            Mirror(vector, GetKVTransform().m##Name, GetKVTransform().Flags, KKVTransform::Flag);            \
    }
// For vectors that stay in the set, source or destination, without a copy in the transform.
#define K_PLAIN_VECTOR(Name)                                                                                 \
    void KOzaNode::Set##Name(EPivotSet set, const KOzaVector4& vector) {                                     \
        mProperties->GetPivot(set).m##Name = vector;                                                         \
    }

// Offsets and pivots have their bits in mPivotFlags, pre and post rotation in mRotationFlags.
// PivotSetToKVTransform repeats this pairing by hand, so a vector added here has to be added
// there.
K_MIRRORED_VECTOR(RotationOffset, mPivotFlags, kRotationOffset)
K_MIRRORED_VECTOR(RotationPivot, mPivotFlags, kRotationPivot)
K_MIRRORED_VECTOR(ScalingOffset, mPivotFlags, kScalingOffset)
K_MIRRORED_VECTOR(ScalingPivot, mPivotFlags, kScalingPivot)
K_MIRRORED_VECTOR(PreRotation, mRotationFlags, kPreRotation)
K_MIRRORED_VECTOR(PostRotation, mRotationFlags, kPostRotation)
K_PLAIN_VECTOR(RotationPivotUpdateOffset)
K_PLAIN_VECTOR(ScalingPivotUpdateOffset)
K_PLAIN_VECTOR(GeometricTranslation)
K_PLAIN_VECTOR(GeometricRotation)
K_PLAIN_VECTOR(GeometricScaling)

void KOzaNode::PivotSetToKVTransform(EPivotSet set) {
    // What was never written is the same on both sides.
    if (!mProperties->HasPivot(set) && !mProperties->HasTransform())
        return;
    // If the transform exists but the set does not, this is the shared default, and the lines
    // below bring the transform back to default pivots instead of leaving old ones in it.
    const KOzaNodeProperties::KOzaPivot& pivot = mProperties->ReadPivot(set);
    KKVTransform& transform = GetKVTransform();
    transform.mRotationOrder = 2 * pivot.mRotationOrder;
    transform.mRotationSpaceForLimitOnly = pivot.mRotationSpaceForLimitOnly;
    std::uint32_t& flags = transform.mPivotFlags;
    Mirror(pivot.mRotationOffset, transform.mRotationOffset, flags, KKVTransform::kRotationOffset);
    Mirror(pivot.mRotationPivot, transform.mRotationPivot, flags, KKVTransform::kRotationPivot);
    Mirror(pivot.mScalingOffset, transform.mScalingOffset, flags, KKVTransform::kScalingOffset);
    Mirror(pivot.mScalingPivot, transform.mScalingPivot, flags, KKVTransform::kScalingPivot);
    // A separate word of flags from the one above: the bits of the two rotations must not be mixed
    // with those of the offsets and pivots.
    std::uint32_t& rotationFlags = transform.mRotationFlags;
    Mirror(pivot.mPreRotation, transform.mPreRotation, rotationFlags, KKVTransform::kPreRotation);
    Mirror(pivot.mPostRotation, transform.mPostRotation, rotationFlags, KKVTransform::kPostRotation);
}

// Inheriting, and whether the rotation's order and frame count.

void KOzaNode::SetTransformationInheritType(ETransformInheritType type) {
    mProperties->InheritType.SetStoredValue(type);
    // The property always takes the value, but the transform is touched only for a difference, so
    // setting the default type does not allocate one.
    if (mProperties->ReadTransform().mInheritType != type)
        GetKVTransform().mInheritType = type;
}

void KOzaNode::GetTransformationInheritType(ETransformInheritType& type) const {
    type = mProperties->InheritType.GetStoredValue();
}

void KOzaNode::SetRotationActive(bool active) {
    // The limits and the stored property both hold this state. GetRotationActive reads the
    // property alone, and SetRotationActiveProperty changes it without telling the limits.
    GetLimits().SetRotationLimitActive(active);
    SetRotationActiveProperty(active);
}

bool KOzaNode::GetRotationActive() const { return mProperties->RotationActive.GetStoredValue(); }
void KOzaNode::SetRotationActiveProperty(bool active) { mProperties->RotationActive.SetStoredValue(active); }

// The default take.

bool KOzaNode::SetDefaultVector(const char* name, const KOzaVector4& vector) {
    KProperty* property = mProperties->FindPropertyByName(name);
    if (!property)
        return false;
    KPlugWatch watch(property);
    property->SetDoubleBuffer(vector);
    // Whoever is notified of the new value may destroy the property, and the node with it, so
    // nothing of either is touched then. The result is still true, as the value was written; false
    // means that there is no such property.
    if (watch.IsAlive()) {
        PropertyDefaultValueChanged(property);
        ResetTakeCaches();
    }
    return true;
}

KOzaVector4& KOzaNode::GetDefaultVector(const char* name, KOzaVector4& vector) const {
    // Starting from the caller's numbers means that x, y and z come back unchanged if the property
    // is missing. The fourth number is only room for the buffer; w of the caller's vector is never
    // written.
    double values[4] = {vector[0], vector[1], vector[2], 0};
    if (KProperty* property = mProperties->FindPropertyByName(name))
        property->AsDoubleBuffer(values);
    std::copy_n(values, 3, &vector[0]);
    return vector;
}

bool KOzaNode::SetDefaultT(const KOzaVector4& T) { return SetDefaultVector("Lcl Translation", T); }
bool KOzaNode::SetDefaultR(const KOzaVector4& R) { return SetDefaultVector("Lcl Rotation", R); }
bool KOzaNode::SetDefaultS(const KOzaVector4& S) { return SetDefaultVector("Lcl Scaling", S); }
KOzaVector4& KOzaNode::GetDefaultT(KOzaVector4& T) const { return GetDefaultVector("Lcl Translation", T); }
KOzaVector4& KOzaNode::GetDefaultR(KOzaVector4& R) const { return GetDefaultVector("Lcl Rotation", R); }
KOzaVector4& KOzaNode::GetDefaultS(KOzaVector4& S) const { return GetDefaultVector("Lcl Scaling", S); }

bool KOzaNode::SetDefaultVisibility(double visibility) {
    KProperty* property = mProperties->FindPropertyByName("Visibility");
    if (!property)
        return false;
    KPlugWatch watch(property);
    property->SetDouble(visibility);
    // The same precaution as in SetDefaultVector: after the write, property and node may be gone.
    if (watch.IsAlive())
        PropertyDefaultValueChanged(property);
    return true;
}

// Without the property a node counts as visible, with the same 1.0 that the property starts with.
double KOzaNode::GetDefaultVisibility() const {
    KProperty* property = mProperties->FindPropertyByName("Visibility");
    return property ? property->AsDouble() : 1.0;
}

// Inverse kinematics.

#define K_PROPERTY_TRIPLE(Name)                                                                              \
    void KOzaNode::Set##Name(const KOzaVector4& vector) {                                                    \
        mProperties->Name##X.SetStoredValue(vector[0]);                                                      \
        mProperties->Name##Y.SetStoredValue(vector[1]);                                                      \
        mProperties->Name##Z.SetStoredValue(vector[2]);                                                      \
    }                                                                                                        \
    KOzaVector4 KOzaNode::Get##Name() const {                                                                \
        return {mProperties->Name##X.GetStoredValue(), mProperties->Name##Y.GetStoredValue(),                \
                mProperties->Name##Z.GetStoredValue(), 1.0};                                                 \
    }

// Each line makes a setter and a getter over three separate properties, ending in X, Y and Z. The
// w is not stored: setting 2, 3, 4, 9 reads back as 2, 3, 4, 1.
K_PROPERTY_TRIPLE(RotationStiffness)
K_PROPERTY_TRIPLE(MinDampRange)
K_PROPERTY_TRIPLE(MaxDampRange)
K_PROPERTY_TRIPLE(MinDampStrength)
K_PROPERTY_TRIPLE(MaxDampStrength)
K_PROPERTY_TRIPLE(PreferedAngle)

} // namespace ozaplugins_200602
