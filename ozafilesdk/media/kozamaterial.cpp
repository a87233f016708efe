/*
 * Gives a material four colours and three numbers, which live as properties of its handler and as
 * channels in its takes. The public accessors all pass through SetColor, GetColor, SetNumber and
 * GetNumber, which pick a row of the channel table by EChannel. Shininess alone changes its scale
 * on that way. The shading model and the multi-layer flag are plain members beside it, with no
 * part in the takes.
 */
#include "ozafilesdk/media/kozamaterial.h"

#include "ozafilesdk/nodes/kozaentity.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <algorithm>
#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

K_DEFINE_CLASS(KOzaMaterialProperties, KOzaMediaHandler)
K_DEFINE_SDK_MEDIA(Material)
K_DEFINE_ENTITY_OBJECTS(Material)

namespace {

constexpr const char* kMessages[] = {"Take node error"};

/// What the properties and curves hold for a shininess of 1.
constexpr double kFullShininess = 128.0;

#define K_MATERIAL_PROPERTY(Name)                                                                            \
    K_PROPERTY(KOzaMaterialProperties, Name).Animatable().WithFlags(kPropertyFlagAnimated)
// A new material's shininess of 6.4 is 6.4 / 128 = 0.05 on the scale of GetShininess.
constexpr KPropertyRow kProperties[] = {
    K_MATERIAL_PROPERTY(Emissive),
    K_MATERIAL_PROPERTY(Ambient).Initially(0.2, 0.2, 0.2),
    K_MATERIAL_PROPERTY(Diffuse).Initially(0.8, 0.8, 0.8),
    K_MATERIAL_PROPERTY(Specular).Initially(0.2, 0.2, 0.2),
    K_MATERIAL_PROPERTY(Opacity).Initially(1.0),
    K_MATERIAL_PROPERTY(Reflectivity).Initially(0.3),
    K_MATERIAL_PROPERTY(Shininess).Initially(6.4),
};

constexpr KOzaChannelRow MakeColorRow(const char* name) {
    return {.Name = name,
            .DataType = &KDataTypeColor::DataType,
            .LayerType = KFCL_ADD,
            .ComponentCount = 3,
            .StartsWithProperty = true};
}
constexpr KOzaChannelRow MakeNumberRow(const char* name) {
    return {.Name = name,
            .DataType = &KDataTypeNumber::DataType,
            .LayerType = KFCL_ADD,
            .StartsWithProperty = true};
}
// EChannel is the index into this table, so a row moved or inserted here without the same change
// there makes SetColor and SetNumber write to another property.
constexpr KOzaChannelRow kChannels[] = {
    MakeColorRow("Emissive"),   MakeColorRow("Ambient"),  MakeColorRow("Diffuse"),
    MakeColorRow("Specular"),   MakeNumberRow("Opacity"), MakeNumberRow("Reflectivity"),
    MakeNumberRow("Shininess"),
};

} // namespace

KOzaMaterialProperties::KOzaMaterialProperties(KOzaMaterial& owner) : KOzaMediaHandler(owner) {
    DeclareProperties(*this, kProperties);
}

// The unchecked cast holds because the constructor accepts no other owner than a KOzaMaterial.
KOzaMaterial* KOzaMaterialProperties::GetKOzaMaterial() { return static_cast<KOzaMaterial*>(&mOwner); }

// Life.

KOzaMaterial::KOzaMaterial(KOzaSdkManager& manager, const char* name)
    : KOzaTakeNodeContainer(manager, name, &mError), mProperties(new KOzaMaterialProperties(*this)),
      mError(kMessages, std::size(kMessages)) {
    KOzaTakeNodeContainer::Init();
    PublishProperties();
    Init();
}

// Sets only the plain members. The colours and numbers of a new material start from kProperties
// instead.
void KOzaMaterial::Init() {
    mShadingModel = "phong";
    mMultiLayer = false;
}

void KOzaMaterial::Reset() {
    KOzaTakeNodeContainer::Reset();
    Init();
}

// The multi-layer flag is not copied here and keeps its value.
KOzaMaterial& KOzaMaterial::operator=(const KOzaMaterial& other) {
    // The new values are announced, and a listener may destroy the material: they come last.
    mShadingModel = other.mShadingModel;
    KOzaTakeNodeContainer::operator=(other);
    return *this;
}

bool KOzaMaterial::operator==(const KOzaMaterial& other) const {
    // Readers compare thousands, and nearly all differ in their names.
    if (std::strcmp(GetName(), other.GetName()) != 0 || mShadingModel.CompareNoCase(other.mShadingModel) != 0)
        return false;
    for (const EChannel channel : {eAmbient, eDiffuse, eSpecular, eEmissive}) {
        // GetColor fills in red, green and blue alone, so the alpha that someone passed to a
        // setter has no influence on the result.
        KOzaColor color, otherColor;
        if (!(GetColor(channel, color) == other.GetColor(channel, otherColor)))
            return false;
    }
    // Shininess is compared after GetNumber has limited it: stored values of 128 and 200 both read
    // as 1 and count as equal. Opacity and reflectivity are compared as they are stored.
    return GetOpacity() == other.GetOpacity() && GetShininess() == other.GetShininess() &&
           GetReflectivity() == other.GetReflectivity();
}

// Values.

void KOzaMaterial::AddChannels(KOzaTakeNode* takeNode) {
    GetChannels().Add(*takeNode, kChannels);
    KOzaTakeNodeContainer::AddChannels(takeNode);
}

bool KOzaMaterial::IsChannelReserved(const char* name, const KProperty&) const {
    return IsChannelOfOther(kChannels, name);
}

// Unlike SetNumber, this limits nothing: a red of 1.5 is passed on as 1.5. Alpha is dropped, as
// the channels have three components.
void KOzaMaterial::SetColor(EChannel channel, const KOzaColor& color) {
    const double values[] = {color.mRed, color.mGreen, color.mBlue};
    GetChannels().SetValues(kChannels[channel], values);
}

KOzaColor& KOzaMaterial::GetColor(EChannel channel, KOzaColor& color) const {
    double values[3];
    GetChannels().GetValues(kChannels[channel], values);
    color.mRed = values[0];
    color.mGreen = values[1];
    color.mBlue = values[2];
    return color;
}

// Limits first and scales afterwards, so a shininess of 0.5 is stored as 64 and one of 1.7 as 128,
// while an opacity of 1.7 is stored as 1.
void KOzaMaterial::SetNumber(EChannel channel, double value) {
    const double full = channel == eShininess ? kFullShininess : 1.0;
    GetChannels().SetValue(kChannels[channel], std::clamp(value, 0.0, 1.0) * full);
}

double KOzaMaterial::GetNumber(EChannel channel) const {
    // Files bring values outside the range, and only those of the shininess are limited.
    const double value = GetChannels().GetValue(kChannels[channel]);
    // A stored shininess of 200 gives 1.5625 and is returned as 1; a stored opacity of 1.5 is
    // returned as 1.5.
    return channel == eShininess ? std::clamp(value / kFullShininess, 0.0, 1.0) : value;
}

} // namespace ozaplugins_200602
