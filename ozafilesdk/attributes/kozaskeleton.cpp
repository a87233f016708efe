/*
 * Keeps the kind, size, length and colour of one skeleton element, and remembers which of them
 * were set. The values live in a property object that takes its defaults from one table, both when
 * it is built and on Reset. The type governs the rest: the setters for length and colour refuse a
 * type that has none, so the type has to be set first. When the type changes, StoreColorByType
 * brings the colour's storage flag into line with it.
 */
#include "ozafilesdk/attributes/kozaskeleton.h"

#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KOzaSkeletonProperties, KObject)
K_DEFINE_NODE_ATTRIBUTE(Skeleton, eSkeleton)

namespace {

constexpr double kDefaultSize = 100.0;
constexpr double kDefaultLimbLength = 1.0;
constexpr double kDefaultGrey = 0.8;

// Color starts as not stored because a new skeleton is a root. The constructor doesn't call
// StoreColorByType, so this flag and the first value of mType must agree.
constexpr KPropertyRow kRows[] = {
    K_PROPERTY(KOzaSkeletonProperties, Size).Initially(kDefaultSize),
    K_PROPERTY(KOzaSkeletonProperties, LimbLength).Initially(kDefaultLimbLength),
    K_PROPERTY(KOzaSkeletonProperties, Color)
        .Initially(kDefaultGrey, kDefaultGrey, kDefaultGrey)
        .WithFlags(kPropertyFlagNotStored),
};

} // namespace

KOzaSkeletonProperties::KOzaSkeletonProperties() { DeclareProperties(*this, kRows); }

KOzaSkeleton::KOzaSkeleton(KOzaSdkManager& manager) : KOzaPropertyAttribute(manager) {}

KOzaSkeleton& KOzaSkeleton::operator=(const KOzaSkeleton& other) {
    if (this == &other)
        return *this;
    // The type comes first, as HasColor() and the choice of length below must go by the new type.
    mType = other.mType;
    mIsSet = other.mIsSet;
    // The setters are bypassed here: they would mark values as set and spoil the flags just
    // copied.
    mProperties->Size.SetStoredValue(other.GetLimbNodeSize());
    // What the type does not have gets its default.
    mProperties->LimbLength.SetStoredValue(mType == eLimb ? other.GetLimbLength() : kDefaultLimbLength);
    mProperties->Color.SetStoredValue(HasColor() ? other.mProperties->Color.GetStoredValue()
                                                 : KgeRGBVector{kDefaultGrey, kDefaultGrey, kDefaultGrey});
    StoreColorByType();
    return *this;
}

void KOzaSkeleton::Reset() {
    mType = eRoot;
    mIsSet = KIsSet();
    // The values are announced, and a listener may destroy the skeleton.
    KPlugWatch watch(mProperties);
    SetInitialValues(*mProperties, kRows);
    if (watch.IsAlive())
        StoreColorByType();
}

void KOzaSkeleton::SetSkeletonType(ESkeletonType type) {
    mType = type;
    mIsSet.Type = true;
    StoreColorByType();
}

void KOzaSkeleton::StoreColorByType() {
    // The flag is wrong exactly when both sides are equal. From root to limb both are true, so it
    // is cleared; from limb to limb node they differ, and no listener is called.
    if (mProperties->Color.GetPropertyFlag(kPropertyFlagNotStored) == HasColor())
        mProperties->Color.ModifyPropertyFlag(kPropertyFlagNotStored, !HasColor());
}

bool KOzaSkeleton::SetLimbLength(double length) {
    if (mType != eLimb)
        return false;
    mProperties->LimbLength.SetStoredValue(length);
    mIsSet.LimbLength = true;
    return true;
}

bool KOzaSkeleton::SetLimbNodeSize(double size) {
    mProperties->Size.SetStoredValue(size);
    mIsSet.LimbNodeSize = true;
    return true;
}

bool KOzaSkeleton::SetLimbNodeColor(const KOzaColor& color) {
    if (!HasColor())
        return false;
    mProperties->Color.SetStoredValue({color.mRed, color.mGreen, color.mBlue});
    mIsSet.LimbNodeColor = true;
    return true;
}

KOzaColor KOzaSkeleton::GetLimbNodeColor() const {
    const KgeRGBVector& color = mProperties->Color.GetStoredValue();
    return {color.r, color.g, color.b, 1.0};
}

double KOzaSkeleton::GetLimbLengthDefaultValue() const { return kDefaultLimbLength; }
double KOzaSkeleton::GetLimbNodeSizeDefaultValue() const { return kDefaultSize; }
KOzaColor KOzaSkeleton::GetLimbNodeColorDefaultValue() const {
    return {kDefaultGrey, kDefaultGrey, kDefaultGrey, 1.0};
}

KString KOzaSkeleton::GetTypeName() {
    // The type is the index, so the order must follow the enum: 3, an effector, gives "Root" just
    // as 0 does.
    static constexpr const char* names[] = {"Root", "Limb", "LimbNode", "Root"};
    const char* name = KGetEnumText(names, mType);
    return name ? name : "";
}

KStringList KOzaSkeleton::GetTypeFlags() {
    if (HasColor())
        return {"Skeleton"};
    return mType == eRoot || mType == eEffector ? KStringList{"Null", "Skeleton", "Root"} : KStringList();
}

} // namespace ozaplugins_200602
