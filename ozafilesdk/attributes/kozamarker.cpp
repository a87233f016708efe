/*
 * Keeps a marker's look, size, colour, label and pivot as properties that are not animated, and
 * gives it channels according to its type. GetChannels is the one place that maps a type to its
 * channels; adding, removing, reading and writing them all go through it. The type must therefore
 * not change between adding channels to a take and removing them, which is why SetType takes the
 * marker off its node first.
 */
#include "ozafilesdk/attributes/kozamarker.h"

#include "ozafilesdk/nodes/kozachannels.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

K_DEFINE_CLASS(KOzaMarkerProperties, KObject)
K_DEFINE_NODE_ATTRIBUTE(Marker, eMarker)

namespace {

constexpr KPropertyRow kRows[] = {
    K_ENUM_PROPERTY(KOzaMarkerProperties, Look).Initially(KOzaMarkerProperties::eCube),
    K_PROPERTY(KOzaMarkerProperties, Size).Initially(100.0),
    K_PROPERTY(KOzaMarkerProperties, Color).Initially(1.0, 0.0, 0.0),
    K_PROPERTY(KOzaMarkerProperties, ShowLabel).Initially(false),
    K_PROPERTY(KOzaMarkerProperties, IKPivot).Initially(0.0, 0.0, 0.0),
};

constexpr KOzaChannelRow kOcclusion = {.Name = "Occlusion", .DataType = &KDataTypeOcclusion::DataType};
// The accessors at the end pick these rows by position, translation as 0 and rotation as 1.
constexpr KOzaChannelRow kIKReach[] = {
    {.Name = "IK Reach Translation",
     .DataType = &KDataTypeIKReachTranslation::DataType,
     .LayerType = KFCL_ADD},
    {.Name = "IK Reach Rotation", .DataType = &KDataTypeIKReachRotation::DataType, .LayerType = KFCL_ADD},
};

} // namespace

KOzaMarkerProperties::KOzaMarkerProperties() { DeclareProperties(*this, kRows); }

const char* KOzaMarkerProperties::LookAsString(ELook look) {
    static constexpr const char* texts[] = {"Cube", "Hard Cross", "Light Cross", "Sphere"};
    return KGetEnumText(texts, look);
}

// Life.

KOzaMarker& KOzaMarker::operator=(const KOzaMarker& other) {
    mType = other.mType;
    SetLook(other.GetLook());
    SetSize(other.GetSize());
    mProperties->Color.SetStoredValue(other.mProperties->Color.GetStoredValue());
    SetShowLabel(other.GetShowLabel());
    SetIKPivot(other.GetIKPivot());
    return *this;
}

void KOzaMarker::Reset() {
    mType = eStandard;
    // The constructor uses the same table, so a reset marker has the values of a new one: a red
    // cube of size 100 without label.
    SetInitialValues(*mProperties, kRows);
}

void KOzaMarker::SetType(EType type) {
    // Setting the present type again leaves the node and its curves alone.
    if (type == mType)
        return;
    KOzaNode* node = GetNode();
    // The marker leaves its node under the old type and joins it under the new one. From eOptical
    // to eEffectorIK, the occlusion has to go before mType changes, since GetChannels would
    // afterwards name only the two reach channels.
    UnsetNode();
    mType = type;
    if (node)
        SetNode(*node);
}

KString KOzaMarker::GetTypeName() {
    static constexpr const char* names[] = {"Marker", "OpticalMarker", "IKEffector", "FKEffector"};
    const char* name = KGetEnumText(names, mType);
    // A type outside the four names counts as a plain marker, so the result is never empty.
    return name ? name : names[eStandard];
}

// Values.

void KOzaMarker::SetColor(const KOzaColor& color) {
    mProperties->Color.SetStoredValue({color.mRed, color.mGreen, color.mBlue});
}

KOzaColor KOzaMarker::GetColor() const {
    const KgeRGBVector& color = mProperties->Color.GetStoredValue();
    return {color.r, color.g, color.b, 1.0};
}

void KOzaMarker::SetIKPivot(const KOzaVector4& pivot) {
    // The fourth component is dropped, and GetIKPivot answers 1 for it: a pivot set as (2, 3, 4,
    // 0) comes back as (2, 3, 4, 1).
    mProperties->IKPivot.SetStoredValue({pivot[0], pivot[1], pivot[2]});
}

KOzaVector4 KOzaMarker::GetIKPivot() const {
    const KgeTVector& pivot = mProperties->IKPivot.GetStoredValue();
    return {pivot.x, pivot.y, pivot.z, 1.0};
}

// Channels.

std::span<const KOzaChannelRow> KOzaMarker::GetChannels() const {
    // An optical marker has one channel and an IK effector two. Other types get an empty span, so
    // callers can loop over it without a special case.
    if (mType == eOptical)
        return {&kOcclusion, 1};
    return mType == eEffectorIK ? std::span(kIKReach) : std::span<const KOzaChannelRow>();
}

void KOzaMarker::AddChannels(KOzaTakeNode* takeNode) {
    KOzaChannels(GetNode()).Add(*takeNode, GetChannels());
}

void KOzaMarker::RemoveChannels(KOzaTakeNode* takeNode) {
    KOzaChannels(GetNode()).Remove(*takeNode, GetChannels());
}

void KOzaMarker::SetDefaultValue(const KOzaChannelRow& row, double value) {
    for (const KOzaChannelRow& own : GetChannels()) {
        // Rows are compared by address, so callers must pass the constants of this file and not
        // copies. A row that the present type lacks matches nothing, and the value is dropped.
        if (&own == &row)
            KOzaChannels(GetNode(), mProperties).SetValue(row, value);
    }
}

double KOzaMarker::GetDefaultValue(const KOzaChannelRow& row) const {
    for (const KOzaChannelRow& own : GetChannels()) {
        if (&own == &row)
            return KOzaChannels(GetNode()).GetValue(row);
    }
    // Asking an IK effector for its occlusion ends here, as neither of its two rows is kOcclusion.
    return 0.0;
}

void KOzaMarker::SetDefaultOcclusion(double occlusion) { SetDefaultValue(kOcclusion, occlusion); }
double KOzaMarker::GetDefaultOcclusion() const { return GetDefaultValue(kOcclusion); }
void KOzaMarker::SetDefaultIKReachTranslation(double reach) { SetDefaultValue(kIKReach[0], reach); }
double KOzaMarker::GetDefaultIKReachTranslation() const { return GetDefaultValue(kIKReach[0]); }
void KOzaMarker::SetDefaultIKReachRotation(double reach) { SetDefaultValue(kIKReach[1], reach); }
double KOzaMarker::GetDefaultIKReachRotation() const { return GetDefaultValue(kIKReach[1]); }

} // namespace ozaplugins_200602
