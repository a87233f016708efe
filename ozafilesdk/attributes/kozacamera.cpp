/*
 * Keeps the settings of a camera in three places: plain members, the properties of the attribute,
 * and the channels that takes have on the camera's node. Values with a row in kChannels go through
 * KOzaChannels; the Default functions hand it the node, while GetRoll, GetTurnTable and
 * GetBackgroundColor leave it out and read the properties alone. Position and background textures
 * belong to the node and need a camera that is attached to one. Setting a property or a connection
 * can call listeners that destroy the camera, so assignment and Reset ask a KPlugWatch before they
 * go on.
 */
#include "ozafilesdk/attributes/kozacamera.h"

#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozachannels.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_NODE_ATTRIBUTE(Camera, eCamera)

namespace {

// The field of view that a new take starts with. AddChannels derives the start of the focal length
// from it too, so that the two agree.
constexpr double kAttachedFieldOfView = 25.115;

constexpr KOzaChannelRow kChannels[] = {
    {.Name = "FieldOfView", .Start = {kAttachedFieldOfView}, .Color = {0.55f, 0.55f, 0.81f}},
    {.Name = "FieldOfViewX", .Start = {40}, .Color = {0.06f, 0.06f, 0.94f}},
    {.Name = "FieldOfViewY", .Start = {40}, .Color = {0.04f, 0.04f, 0.4f}},
    {.Name = "FocalLength", .Color = {0.7f, 0.4f, 0.5f}},
    {.Name = "OpticalCenterX", .Color = {0.5f, 0.88f, 0.73f}},
    {.Name = "OpticalCenterY", .Color = {0.13f, 0.56f, 0.34f}},
    {.Name = "Roll", .Color = {0.13f, 0.18f, 0.4f}},
    {.Name = "TurnTable", .Color = {0.4f, 0.13f, 0.18f}},
    {.Name = "BackgroundColor", .ComponentCount = 3},
};
// These refer to the rows by place, so a row that is inserted or moved above needs the same change
// here. K_DEFAULT_VALUE builds their names from those of its functions.
constexpr const KOzaChannelRow& kFieldOfView = kChannels[0];
constexpr const KOzaChannelRow& kFieldOfViewX = kChannels[1];
constexpr const KOzaChannelRow& kFieldOfViewY = kChannels[2];
constexpr const KOzaChannelRow& kFocalLength = kChannels[3];
constexpr const KOzaChannelRow& kOpticalCenterX = kChannels[4];
constexpr const KOzaChannelRow& kOpticalCenterY = kChannels[5];
constexpr const KOzaChannelRow& kRoll = kChannels[6];
constexpr const KOzaChannelRow& kTurnTable = kChannels[7];
constexpr const KOzaChannelRow& kBackgroundColor = kChannels[8];

/// Whether the value belongs to the takes of the camera's node.
bool HasChannel(const KProperty& property) {
    return std::ranges::any_of(kChannels, [&](const KOzaChannelRow& row) {
        return std::strcmp(row.Name, property.GetPropertyName()) == 0;
    });
}

// The channel has three components, so the alpha is always 1.
KOzaColor GetColor(const KOzaChannels& channels) {
    double values[3];
    channels.GetValues(kBackgroundColor, values);
    return {values[0], values[1], values[2], 1.0};
}

// Callers get null for a name that was never set as well as for one set to an empty text.
const char* TextOrNull(const KString& text) { return text.IsEmpty() ? nullptr : text.ToChars(); }

} // namespace

// Life.

KOzaCamera& KOzaCamera::operator=(const KOzaCamera& other) {
    if (this == &other)
        return *this;
    // Plain members have no listeners, so they can be copied before any watch is needed.
    mUpVector = other.mUpVector;
    mInterestPosition = other.mInterestPosition;
    mBackgroundMediaName = other.mBackgroundMediaName;
    mBackgroundFileName = other.mBackgroundFileName;
    mBackgroundRelativeFileName = other.mBackgroundRelativeFileName;
    mOrthoZoom = other.mOrthoZoom;
    mShowInfoOnMoving = other.mShowInfoOnMoving;
    mDisplaySafeAreaOnRender = other.mDisplaySafeAreaOnRender;
    mShowAudio = other.mShowAudio;
    mAudioColor = other.mAudioColor;
    mAntialiasingMethod = other.mAntialiasingMethod;
    mSamplingType = other.mSamplingType;

    // These are announced, and a listener may destroy both cameras.
    const double roll = other.GetRoll();
    // Read before the first property is written. The steps below then need only this camera to be
    // alive; just the textures still need the other one.
    const double turnTable = other.GetTurnTable();
    const KOzaColor backgroundColor = other.GetDefaultBackgroundColor();
    const KOzaVector4 position = other.GetPosition();
    // The loop goes through these references because mProperties can't be read any more once a
    // listener has destroyed the camera.
    KObject &properties = *mProperties, &otherProperties = *other.mProperties;
    const KPlugWatch watch(&properties), otherWatch(&otherProperties);
    // Whether both are alive is asked before the count, which is read anew in each round because a
    // listener may have changed it.
    for (int i = 0; watch.IsAlive() && otherWatch.IsAlive() && i < properties.GetPropertyCount(); ++i) {
        KProperty* property = properties.GetProperty(i);
        // Values that belong to takes are passed over. Roll, turntable and background color follow
        // below by their setters; the fields of view, the focal length and the optical center are
        // not copied at all.
        if (!HasChannel(*property))
            property->CopyPropertyValueFrom(otherProperties.FindPropertyByName(property->GetPropertyName()));
    }
    if (watch.IsAlive())
        SetPosition(position);
    if (watch.IsAlive())
        SetRoll(roll);
    if (watch.IsAlive())
        SetTurnTable(turnTable);
    if (watch.IsAlive())
        SetDefaultBackgroundColor(backgroundColor);
    if (watch.IsAlive() && otherWatch.IsAlive())
        CopyBackgroundTexture(other);
    return *this;
}

void KOzaCamera::Reset() {
    // The focal length is that of 40 degrees on the film from before.
    const double focalLength = ComputeFocalLength(40.0);

    mUpVector = {0, 1, 0, 1};
    mInterestPosition = {0, 0, 0, 1};
    mBackgroundMediaName.Empty();
    mBackgroundFileName.Empty();
    mBackgroundRelativeFileName.Empty();
    mOrthoZoom = 1.0;
    mShowInfoOnMoving = true;
    mDisplaySafeAreaOnRender = false;
    mShowAudio = false;
    mAudioColor.Set(0, 1, 0, 1);
    mAntialiasingMethod = ECameraAntialiasingMethod{0};
    mSamplingType = ECameraSamplingType{1};

    // These are announced, and a listener may destroy the camera.
    KPlugWatch watch(mProperties);
    mProperties->Reset();
    // Written to the property itself and not by SetDefaultFocalLength, which would go through the
    // channels of the node.
    if (watch.IsAlive())
        mProperties->FindPropertyByName(kFocalLength.Name)->SetDouble(focalLength);
    // On a node, the values of its takes go before these.
    if (watch.IsAlive() && GetNode())
        GetNode()->BindDefaultTake();
    // Does nothing for a camera without a node, as the position is kept there.
    if (watch.IsAlive())
        SetPosition({0, 0, -50, 1});
    if (watch.IsAlive())
        SetRoll(0.0);
    if (watch.IsAlive())
        SetTurnTable(0.0);
}

// Channels.

void KOzaCamera::AddChannels(KOzaTakeNode* takeNode) {
    // A copy, because the table is constant while the start of the focal length depends on this
    // camera.
    auto channels = std::to_array(kChannels);
    // kFocalLength refers to a row of kChannels and is no copy, so the difference of the addresses
    // is its index: 3 with the present order.
    channels[&kFocalLength - kChannels].Start[0] = ComputeFocalLength(kAttachedFieldOfView);
    KOzaChannels(GetNode(), mProperties).Add(*takeNode, channels);
}

void KOzaCamera::RemoveChannels(KOzaTakeNode* takeNode) {
    KOzaChannels(GetNode(), mProperties).Remove(*takeNode, kChannels);
}

// Defines SetDefaultName and GetDefaultName for a row called kName. With an empty Clamp, the
// setter passes on (value) unchanged, as for FocalLength; the fields of view go through
// ClampFieldOfView first.
#define K_DEFAULT_VALUE(Name, Clamp)                                                                         \
    void KOzaCamera::SetDefault##Name(double value) {                                                        \
        KOzaChannels(GetNode(), mProperties).SetValue(k##Name, Clamp(value));                                \
    }                                                                                                        \
    double KOzaCamera::GetDefault##Name() const {                                                            \
        return KOzaChannels(GetNode(), mProperties).GetValue(k##Name);                                       \
    }

K_DEFAULT_VALUE(FieldOfView, ClampFieldOfView)
K_DEFAULT_VALUE(FieldOfViewX, ClampFieldOfView)
K_DEFAULT_VALUE(FieldOfViewY, ClampFieldOfView)
K_DEFAULT_VALUE(FocalLength, )
K_DEFAULT_VALUE(OpticalCenterX, )
K_DEFAULT_VALUE(OpticalCenterY, )
K_DEFAULT_VALUE(Roll, )
K_DEFAULT_VALUE(TurnTable, )

void KOzaCamera::SetDefaultBackgroundColor(const KOzaColor& color) {
    // The alpha is dropped here, and the getter answers 1 for it.
    const double values[] = {color.mRed, color.mGreen, color.mBlue};
    KOzaChannels(GetNode(), mProperties).SetValues(kBackgroundColor, values);
}
KOzaColor KOzaCamera::GetDefaultBackgroundColor() const {
    return GetColor(KOzaChannels(GetNode(), mProperties));
}

// These read the properties, which keep all digits.

double KOzaCamera::GetProperty(const KOzaChannelRow& row) const {
    // Without a node, KOzaChannels has no take to ask and reads the property.
    return KOzaChannels(nullptr, mProperties).GetValue(row);
}
double KOzaCamera::GetRoll() const { return GetProperty(kRoll); }
double KOzaCamera::GetTurnTable() const { return GetProperty(kTurnTable); }
KOzaColor KOzaCamera::GetBackgroundColor() const { return GetColor(KOzaChannels(nullptr, mProperties)); }

// Where it is.

void KOzaCamera::SetPosition(const KOzaVector4& position) {
    // A position set before the camera is attached to a node is lost, not kept for later.
    if (GetNode())
        GetNode()->SetDefaultT(position);
}

KOzaVector4 KOzaCamera::GetPosition() const {
    // Answers a default vector when there is no node.
    KOzaVector4 position;
    return GetNode() ? GetNode()->GetDefaultT(position) : position;
}

// The background.

void KOzaCamera::SetBackgroundTexture(KOzaTexture* texture) {
    // Adds the texture to those already connected and replaces none. The test below keeps one from
    // being connected twice, and null does nothing.
    KOzaPropertyHandler* handler = texture ? texture->GetPropertyHandler() : nullptr;
    KOzaNodeProperties* node = GetNode() ? GetNode()->GetPropertyHandler() : nullptr;
    if (handler && node && !node->IsConnectedSrc(handler))
        node->ConnectSrc(handler);
}

void KOzaCamera::CopyBackgroundTexture(const KOzaCamera& other) {
    if (!GetNode() || !other.GetNode())
        return;
    KOzaNodeProperties& node = *GetNode()->GetPropertyHandler();
    KOzaNodeProperties& otherNode = *other.GetNode()->GetPropertyHandler();
    // Watches the handlers of both nodes, as each change of a connection may destroy either. That
    // is why both loops ask again after every round.
    const KPlugWatch watch(&node, &otherNode);
    for (auto* former : node.GetSourcesFromLast<KOzaTextureProperties>()) {
        // Textures that both nodes have stay connected throughout. With A and B here and B and C
        // on the other node, this loop disconnects only A and the next one connects only C.
        if (!otherNode.IsConnectedSrc(former))
            node.DisconnectSrc(former);
        if (!watch.IsAlive())
            return;
    }
    for (auto* texture : otherNode.GetSources<KOzaTextureProperties>()) {
        if (!node.IsConnectedSrc(texture))
            node.ConnectSrc(texture);
        if (!watch.IsAlive())
            return;
    }
}

void KOzaCamera::SetBackgroundMediaName(const char* name) {
    // Null leaves the name as it is; an empty text clears it.
    if (name)
        mBackgroundMediaName = name;
}
const char* KOzaCamera::GetBackgroundMediaName() const { return TextOrNull(mBackgroundMediaName); }

void KOzaCamera::SetBackgroundFileName(const char* name) {
    // The same name again keeps the relative one, while a new name clears it, since it belonged to
    // the former file. The relative name must therefore be set after this one.
    if (!name || mBackgroundFileName == name)
        return;
    mBackgroundFileName = name;
    mBackgroundRelativeFileName.Empty();
}
const char* KOzaCamera::GetBackgroundFileName() const { return TextOrNull(mBackgroundFileName); }

// Sets all four properties, so an option that is left out is switched off: eFit | eCrop turns on
// FitImage and Crop, and turns off Center and KeepRatio.
void KOzaCamera::SetBackgroundPlacementOptions(unsigned options) {
    mProperties->FitImage.SetStoredValue(options & eFit);
    mProperties->Center.SetStoredValue(options & eCenter);
    mProperties->KeepRatio.SetStoredValue(options & eKeepRatio);
    mProperties->Crop.SetStoredValue(options & eCrop);
}

unsigned KOzaCamera::GetBackgroundPlacementOptions() const {
    return (mProperties->FitImage.GetStoredValue() ? eFit : 0u) |
           (mProperties->Center.GetStoredValue() ? eCenter : 0u) |
           (mProperties->KeepRatio.GetStoredValue() ? eKeepRatio : 0u) |
           (mProperties->Crop.GetStoredValue() ? eCrop : 0u);
}

// What is shown, and rendering.

void KOzaCamera::SetFrameColor(const KOzaColor& color) {
    // Passes on only red, green and blue. GetFrameColor answers the alpha of the stored value, not
    // the one given here.
    mProperties->FrameColor.SetStoredValue({color.mRed, color.mGreen, color.mBlue});
}

KOzaColor KOzaCamera::GetFrameColor() const {
    const KgeRGBVector& color = mProperties->FrameColor.GetStoredValue();
    return {color.r, color.g, color.b, color.a};
}

void KOzaCamera::SetRenderOptionsUsageTime(ECameraRenderOptionsUsageTime time) {
    // One property that is on or off stands for both times, so any other value is ignored and
    // leaves the setting as it was.
    if (time == eInteractive || time == eAtRender)
        mProperties->UseRealTimeDOFAndAA.SetStoredValue(time == eInteractive);
}

KOzaCamera::ECameraRenderOptionsUsageTime KOzaCamera::GetRenderOptionsUsageTime() const {
    return mProperties->UseRealTimeDOFAndAA.GetStoredValue() ? eInteractive : eAtRender;
}

} // namespace ozaplugins_200602
