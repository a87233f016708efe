/*
 * Holds a light's fixed settings as properties, its colour, intensity, cone angle and fog as
 * channels of the node's takes, and the file name of its gobo as a member. The name is shared with
 * a video clip on the node: SetFileName passes it on through TellVideo, and SetFileNameFromVideo
 * takes it over without passing it on. A light without a node just remembers the name, and SetNode
 * brings both sides together later.
 */
#include "ozafilesdk/attributes/kozalight.h"

#include "ozafilesdk/media/kozavideo.h"
#include "ozafilesdk/nodes/kozachannels.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KOzaLightProperties, KObject)
K_DEFINE_NODE_ATTRIBUTE(Light, eLight)

namespace {

// The four animated rows start with the same numbers as kChannels below, for instance 45 for the
// cone angle, so a change to one table belongs in the other too.
constexpr KPropertyRow kRows[] = {
    K_ENUM_PROPERTY(KOzaLightProperties, LightType),
    K_PROPERTY(KOzaLightProperties, CastLightOnObject).Initially(true),
    K_PROPERTY(KOzaLightProperties, DrawVolumetricLight).Initially(true),
    K_PROPERTY(KOzaLightProperties, DrawGroundProjection).Initially(true),
    K_PROPERTY(KOzaLightProperties, DrawFrontFacingVolumetricLight),
    K_OBJECT_LIST_PROPERTY(KOzaLightProperties, GoboProperty, 1).OfClass(KOzaLightProperties::ClassId),
    K_ANIMATED_PROPERTY("Color", "Color").Initially(1.0, 1.0, 1.0),
    K_ANIMATED_PROPERTY("Intensity", "Intensity").Initially(100.0),
    K_ANIMATED_PROPERTY("Cone angle", "Cone angle").Initially(45.0),
    K_ANIMATED_PROPERTY("Fog", "Fog").Initially(50.0),
};

constexpr KOzaChannelRow kChannels[] = {
    {.Name = "Color", .ComponentCount = 3, .Start = {1, 1, 1}},
    {.Name = "Intensity", .Start = {100}, .Color = {0.97f, 0.91f, 0.11f}},
    {.Name = "Cone angle", .Start = {45}, .Color = {0.82f, 0.1f, 0.71f}},
    {.Name = "Fog", .Start = {50}, .Color = {0.82f, 0.38f, 0.1f}},
};
// These names stand for positions in kChannels. A row inserted or moved there must be followed
// here, or a setter would write another channel.
constexpr const KOzaChannelRow& kColor = kChannels[0];
constexpr const KOzaChannelRow& kIntensity = kChannels[1];
constexpr const KOzaChannelRow& kConeAngle = kChannels[2];
constexpr const KOzaChannelRow& kFog = kChannels[3];

} // namespace

KOzaLightProperties::KOzaLightProperties() { DeclareProperties(*this, kRows); }

void KOzaLightProperties::AddAnimatedProperty(const char* name) {
    KDeclareAnimated(KMakeAnimatedRow(name, name), *this);
}

const char* KOzaLightProperties::LightTypeAsString(ELightType type) {
    // The enumerator is the index into the texts, so eSpot, which is 2, gives "Spot Light".
    static constexpr const char* texts[] = {"Point Light", "Infinite Light", "Spot Light"};
    return KGetEnumText(texts, type);
}

KOzaLight& KOzaLight::operator=(const KOzaLight& other) {
    if (this == &other)
        return *this;
    SetLightType(other.GetLightType());
    SetCastLight(other.GetCastLight());
    SetGroundProjection(other.GetGroundProjection());
    SetVolumetricProjection(other.GetVolumetricProjection());
    SetFrontVolumetricProjection(other.GetFrontVolumetricProjection());
    // An empty name is handed on as well, since SetFileName then also takes the clips off this
    // light's node. Only a light with a gobo has clip content worth copying after that.
    const bool hasGobo = other.GetFileName();
    SetFileName(other.mFileName);
    if (hasGobo)
        CopyClip(other);
    return *this;
}

// The gobo.

bool KOzaLight::SetFileName(const char* name) {
    if (!name)
        return false;
    mFileName = name;
    TellVideo();
    return true;
}

const char* KOzaLight::GetFileName() const { return mFileName.IsEmpty() ? nullptr : mFileName.ToChars(); }

// A name goes to the clip found on the node, and if there is none, none is made. An empty name
// disconnects the clips instead.
void KOzaLight::TellVideo() {
    if (!GetNode())
        return;
    if (!mFileName.IsEmpty()) {
        if (KOzaVideo* video = KOzaVideo::FindClipOf(*GetNode()))
            video->SetFileName(mFileName);
        return;
    }
    KOzaNodeProperties* handler = GetNode()->GetPropertyHandler();
    KPlugWatch watch(handler);
    // Counting down keeps the remaining indices valid, because a removal moves only the sources
    // behind it. The watch is asked before each step, as disconnecting may have consequences that
    // end the handler's life.
    for (int i = handler->GetSrcCount() - 1; i >= 0 && watch.IsAlive(); --i) {
        // A clip may be connected more than once.
        if (GetKOzaObjectOf<KOzaVideo>(handler->GetSrc(i)))
            handler->DisconnectSrcAt(i);
    }
}

void KOzaLight::CopyClip(const KOzaLight& other) {
    const KOzaVideo* source = other.GetNode() ? KOzaVideo::FindClipOf(*other.GetNode()) : nullptr;
    KOzaVideo* own = GetNode() ? KOzaVideo::FindClipOf(*GetNode()) : nullptr;
    // Two nodes can share one clip, and then there is nothing to copy.
    if (!source || !GetNode() || own == source)
        return;
    KOzaVideo* clip = own ? own : GetSdkManager().CreateKOzaVideo(source->GetName());
    if (!clip)
        return;
    // A new clip is filled before it is connected, so the node never has it as a source while it
    // is still blank.
    clip->CopyContent(*source);
    if (!own)
        GetNode()->GetPropertyHandler()->ConnectSrc(clip->GetPropertyHandler());
}

void KOzaLight::SetFileNameFromVideo(const char* name) {
    // A clip without a file name leaves the light's name as it is. Only the member is written,
    // since a call to TellVideo would send the name straight back to the clip.
    if (name && *name)
        mFileName = name;
}

void KOzaLight::SetNode(KOzaNode& node) {
    // The watch is set up before the base class attaches the light, because that step may destroy
    // either object or put the light on another node. In these cases nothing more may be touched
    // here.
    KPlugWatch watch(mProperties, node.GetPropertyHandler());
    KOzaPropertyAttribute::SetNode(node);
    if (!watch.IsAlive() || GetNode() != &node)
        return;
    // When both have a name, the light's wins: a light with "a.tif" on a node whose clip says
    // "b.tif" leaves both at "a.tif".
    if (!mFileName.IsEmpty())
        TellVideo();
    else if (const KOzaVideo* video = KOzaVideo::FindClipOf(node))
        SetFileNameFromVideo(video->GetFileName());
}

// Channels.

void KOzaLight::AddChannels(KOzaTakeNode* takeNode) {
    KOzaChannels(GetNode(), mProperties).Add(*takeNode, kChannels);
}

void KOzaLight::RemoveChannels(KOzaTakeNode* takeNode) {
    KOzaChannels(GetNode(), mProperties).Remove(*takeNode, kChannels);
}

KOzaColor& KOzaLight::GetDefaultColor(KOzaColor& color) const {
    // Only three components are filled in, so any further one keeps the value the caller gave it.
    double values[3];
    KOzaChannels(GetNode(), mProperties).GetValues(kColor, values);
    color.mRed = values[0];
    color.mGreen = values[1];
    color.mBlue = values[2];
    return color;
}

void KOzaLight::SetDefaultColor(const KOzaColor& color) {
    const double values[] = {color.mRed, color.mGreen, color.mBlue};
    KOzaChannels(GetNode(), mProperties).SetValues(kColor, values);
}

// The name is pasted into both the methods and the row: Fog yields SetDefaultFog and
// GetDefaultFog, which work on kFog. A new value therefore needs a constant of that pattern and
// the two declarations in the class.
#define K_DEFAULT_VALUE(Name)                                                                                \
    void KOzaLight::SetDefault##Name(double value) {                                                         \
        KOzaChannels(GetNode(), mProperties).SetValue(k##Name, value);                                       \
    }                                                                                                        \
    double KOzaLight::GetDefault##Name() const {                                                             \
        return KOzaChannels(GetNode(), mProperties).GetValue(k##Name);                                       \
    }

K_DEFAULT_VALUE(Intensity)
K_DEFAULT_VALUE(ConeAngle)
K_DEFAULT_VALUE(Fog)

} // namespace ozaplugins_200602
