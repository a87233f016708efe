/*
 * Holds what a texture knows of its image, its mapping, its modes and its placement. The state is
 * spread over plain members, stored values of the property handler, and channels in the takes for
 * translation, rotation, scaling and alpha. The mapping exists in an older form in members and a
 * unified form in a property; a change to either is carried to the other through one table. File
 * names are also passed on to the texture's video clip. Methods that announce values do so last,
 * because a listener may destroy the texture.
 */
#include "ozafilesdk/media/kozatexture.h"

#include "ozafilesdk/media/kozavideo.h"
#include "ozafilesdk/nodes/kozaentity.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

K_DEFINE_CLASS(KOzaTextureProperties, KOzaMediaHandler)
K_DEFINE_SDK_MEDIA(Texture)
K_DEFINE_ENTITY_OBJECTS(Texture)

namespace {

constexpr const char* kMessages[] = {"Take node error"};

// The first four rows are tied by name to kChannels, and GetDefaultAlpha looks up "Texture alpha"
// by its text, so a new name has to be changed in all these places.
constexpr KPropertyRow kProperties[] = {
    K_ANIMATED_PROPERTY("Translation", "Vector"),
    K_ANIMATED_PROPERTY("Rotation", "Vector"),
    K_ANIMATED_PROPERTY("Scaling", "Vector").Initially(1.0, 1.0, 1.0),
    K_ANIMATED_PROPERTY("Texture alpha", "Number").Initially(1.0),
    K_ENUM_PROPERTY(KOzaTextureProperties, TextureTypeUse),
    K_ENUM_PROPERTY(KOzaTextureProperties, CurrentTextureBlendMode),
    K_PROPERTY(KOzaTextureProperties, UseMaterial),
    K_PROPERTY(KOzaTextureProperties, UseMipMap),
    K_ENUM_PROPERTY(KOzaTextureProperties, CurrentMappingType),
    K_PROPERTY(KOzaTextureProperties, UVSwap),
    K_ENUM_PROPERTY(KOzaTextureProperties, WrapModeU),
    K_ENUM_PROPERTY(KOzaTextureProperties, WrapModeV),
    K_PROPERTY(KOzaTextureProperties, TextureRotationPivot),
    K_PROPERTY(KOzaTextureProperties, TextureScalingPivot),
    K_OBJECT_LIST_PROPERTY(KOzaTextureProperties, VideoProperty, 1).OfClass(KOzaTextureProperties::ClassId),
};

// The layer type is a parameter because values on several layers combine differently: translations
// add up, scalings multiply, and rotations are combined as XYZ Euler angles.
constexpr KOzaChannelRow MakeVectorRow(const char* name, KDataType* const* dataType, int layerType) {
    return {.Name = name,
            .DataType = dataType,
            .LayerType = layerType,
            .ComponentCount = 3,
            .StartsWithProperty = true};
}
// EChannel is the index into this table, so both must keep one order. The last row needs
// PropertyName because its channel and its property have different names.
constexpr KOzaChannelRow kChannels[] = {
    MakeVectorRow("Translation", &KDataTypeTranslation::DataType, KFCL_ADD),
    MakeVectorRow("Rotation", &KDataTypeRotation::DataType, KFCL_EULER_XYZ),
    MakeVectorRow("Scaling", &KDataTypeScaling::DataType, KFCL_MULT),
    {.Name = "Alpha",
     .DataType = &KDataTypeNumber::DataType,
     .LayerType = KFCL_ADD,
     .StartsWithProperty = true,
     .PropertyName = "Texture alpha"},
};

/// The mapping types in their older and their unified form.
constexpr struct {
    // Together with PlanarNormal, this is what UpdateUnifiedMappingType searches for. A type other
    // than ePlanar needs one row only, since its normal does not matter.
    KOzaTexture::EMappingType Type;
    /// Only planar mappings have one; -1 stands for any.
    int PlanarNormal;
    // What FollowUnifiedMappingType searches for. Each value stands in one row, so the way back is
    // unambiguous.
    KOzaTexture::EUnifiedMappingType Unified;
} kMappingTypes[] = {
    {KOzaTexture::ePlanar, KOzaTexture::ePlanarNormalX, KOzaTexture::eUnifiedPlanarX},
    {KOzaTexture::ePlanar, KOzaTexture::ePlanarNormalY, KOzaTexture::eUnifiedPlanarY},
    {KOzaTexture::ePlanar, KOzaTexture::ePlanarNormalZ, KOzaTexture::eUnifiedPlanarZ},
    {KOzaTexture::eSpherical, -1, KOzaTexture::eUnifiedSpherical},
    {KOzaTexture::eCylindrical, -1, KOzaTexture::eUnifiedCylindrical},
    {KOzaTexture::eBox, -1, KOzaTexture::eUnifiedBox},
    {KOzaTexture::eFace, -1, KOzaTexture::eUnifiedFace},
    {KOzaTexture::eUV, -1, KOzaTexture::eUnifiedUV},
    {KOzaTexture::eEnvironment, -1, KOzaTexture::eUnifiedEnvironment},
};

/// Turns each form of the texture use into the other; what the other does not know becomes 0.
int ExchangeTextureUse(int use) {
    // The table is its own inverse, which lets one function serve both SetTextureUse and
    // GetTextureUse: 1 and 3 change places, so do 2 and 4, and 0 and 5 stay. A new entry has to
    // keep this symmetry.
    constexpr int others[] = {0, 3, 4, 1, 2, 5};
    return use >= 0 && use < static_cast<int>(std::size(others)) ? others[use] : 0;
}

} // namespace

// Properties.

KOzaTextureProperties::KOzaTextureProperties(KOzaTexture& owner) : KOzaMediaHandler(owner) {
    DeclareProperties(*this, kProperties);
}

// The constructor takes nothing but a KOzaTexture as the owner, so the cast needs no check.
KOzaTexture* KOzaTextureProperties::GetKOzaTexture() { return static_cast<KOzaTexture*>(&mOwner); }

void KOzaTextureProperties::AddAnimatedProperty(const char* name, const char* dataTypeName) {
    KDeclareAnimated(KMakeAnimatedRow(name, dataTypeName), *this);
}

// The unified value is stored first, then the older members follow. FollowUnifiedMappingType does
// not write to the property again, so the two forms cannot call each other in a circle.
void KOzaTextureProperties::CurrentMappingTypeSet(KOzaTexture::EUnifiedMappingType type) {
    CurrentMappingType.SetStoredValue(type);
    GetKOzaTexture()->FollowUnifiedMappingType(type);
}

const char* KOzaTextureProperties::TextureTypeUseAsString(KOzaTexture::ETextureUse6 use) {
    // In the order of ETextureUse6, the form that the property stores. A value of the older
    // ETextureUse must go through ExchangeTextureUse first, or 1 to 4 give the wrong text.
    static constexpr const char* texts[] = {
        "Color", "Spherical Reflection Map", "Sphere Map", "Shadow Map", "Light Map", "Bump Map (NormalMap)"};
    return KGetEnumText(texts, use);
}

const char* KOzaTextureProperties::CurrentTextureBlendModeAsString(KOzaTexture::EBlendMode mode) {
    static constexpr const char* texts[] = {"Translucent", "Additive", "Modulate", "Modulate2"};
    return KGetEnumText(texts, mode);
}

const char* KOzaTextureProperties::CurrentMappingTypeAsString(KOzaTexture::EUnifiedMappingType type) {
    // The position is the enum's value. The order differs from that of kMappingTypes, which is
    // searched by value and may have its rows in another order.
    static constexpr const char* texts[] = {
        "UV", "Z", "X", "Y", "Spherical", "Cylindrical", "Environment", "Projection", "Box", "Face", "None"};
    return KGetEnumText(texts, type);
}

const char* KOzaTextureProperties::WrapModeUAsString(KOzaTexture::EWrapMode mode) {
    static constexpr const char* texts[] = {"Repeat", "Clamp"};
    return KGetEnumText(texts, mode);
}

// Life.

KError KOzaTexture::smError(kMessages, std::size(kMessages));

// The error object is static, so all textures share it, and an error found there may come from
// another texture. Init runs last because it writes through mProperties.
KOzaTexture::KOzaTexture(KOzaSdkManager& manager, const char* name)
    : KOzaTakeNodeContainer(manager, name, &smError), mProperties(new KOzaTextureProperties(*this)) {
    KOzaTakeNodeContainer::Init();
    PublishProperties();
    Init();
}

KOzaTexture::~KOzaTexture() { mProperties->Destroy(); }

void KOzaTexture::Destruct() { mProperties->Destruct(); }

// The file names, the media name, the mip map flag and the two pivots are not touched here.
void KOzaTexture::Init() {
    mCropping = {};
    mAlphaSource = eNoAlpha;
    SetMappingType(eUV);
    // A plain assignment is enough, since the type is eUV by now and the normal has no influence
    // on the unified type. With ePlanar it would have to be SetPlanarMappingNormal.
    mPlanarMappingNormal = ePlanarNormalX;
    SetMaterialUse(eDefaultMaterial);
    SetSwapUV(false);
    mTextureType = "TextureVideoClip";
    mUVScaling.Set(1, 1);
    mUVTranslation.Set(0, 0);
    SetTextureUse(eStandard);
    SetBlendMode(eAdditive);
    SetWrapMode(eRepeat, eRepeat);

    // These are announced, and a listener may destroy the texture.
    KPlugWatch watch(mProperties);
    // Each of these calls may be the last one the texture lives through. The watch is therefore
    // asked before every further call, and no member is used after the final one; whatever is
    // added here must do the same.
    SetTranslation(0, 0);
    if (watch.IsAlive())
        SetRotation(0, 0, 0);
    if (watch.IsAlive())
        SetScale(1, 1);
    if (watch.IsAlive())
        SetDefaultAlpha(1);
}

void KOzaTexture::Reset() {
    KOzaTakeNodeContainer::Reset();
    Init();
}

KOzaTexture& KOzaTexture::operator=(const KOzaTexture& other) {
    if (this == &other)
        return *this;
    // The order matters: a changed file name empties the relative name, so the other way round the
    // relative name just copied would be lost. Both calls also rename the clip of this texture.
    SetFileName(other.mFileName);
    SetRelativeFileName(other.mRelativeFileName);
    mMediaName = other.mMediaName;
    mTextureType = other.mTextureType;
    mAlphaSource = other.mAlphaSource;
    mCropping = other.mCropping;
    // Copied without SetMappingType, because the unified form is copied as well, with the stored
    // values below, and the two stay in step.
    mMappingType = other.mMappingType;
    mPlanarMappingNormal = other.mPlanarMappingNormal;
    mUVScaling = other.mUVScaling;
    mUVTranslation = other.mUVTranslation;
    using P = KOzaTextureProperties;
    // A new property with a stored value has to be added to this list to be copied. VideoProperty,
    // the list of connected objects, is not in it.
    CopyStoredValues<&P::TextureTypeUse, &P::CurrentTextureBlendMode, &P::UseMaterial, &P::UseMipMap,
                     &P::CurrentMappingType, &P::UVSwap, &P::WrapModeU, &P::WrapModeV,
                     &P::TextureRotationPivot, &P::TextureScalingPivot>(*mProperties, *other.mProperties);

    // The curve has fewer digits. New values are announced, and a listener may destroy both textures.
    const double alpha = other.GetDefaultAlpha();
    KPlugWatch watch(mProperties);
    KOzaTakeNodeContainer::operator=(other);
    // Restores the digits that the curves lost. The other texture may be gone by now, so only the
    // local alpha is used.
    if (watch.IsAlive())
        SetDefaultAlpha(alpha);
    return *this;
}

// Cuts digits and white space off the end, so that copies with running numbers compare as one
// name: "Brick 12" becomes "Brick", "Map2a" stays whole, and "12" becomes empty.
KString KOzaTexture::GetComparedName() const {
    constexpr const char* ignored = "0123456789 \t\n\v\f\r";
    const char* name = GetName();
    int length = static_cast<int>(std::strlen(name));
    // strchr would also find the terminating zero, but the characters below strlen are never zero,
    // so the loop stops at the first other character.
    while (length > 0 && std::strchr(ignored, name[length - 1]))
        --length;
    return KString(name, length);
}

// Equal does not mean identical: the relative file name, the blend mode, the wrap modes, the mip
// map flag and the pivots are not compared, and names may differ in their trailing digits.
bool KOzaTexture::operator==(const KOzaTexture& other) const {
    // Readers compare thousands, and nearly all differ in their names.
    if (GetComparedName() != other.GetComparedName() || mFileName != other.mFileName ||
        mMediaName != other.mMediaName || mTextureType != other.mTextureType)
        return false;
    if (mCropping != other.mCropping || mAlphaSource != other.mAlphaSource ||
        mMappingType != other.mMappingType || mPlanarMappingNormal != other.mPlanarMappingNormal ||
        !(mUVScaling == other.mUVScaling) || !(mUVTranslation == other.mUVTranslation) ||
        GetMaterialUse() != other.GetMaterialUse() || GetSwapUV() != other.GetSwapUV() ||
        mProperties->TextureTypeUse.GetStoredValue() != other.mProperties->TextureTypeUse.GetStoredValue())
        return false;
    // These go through the property handler and its channels, so they come after the cheaper
    // members. The comparison is exact, without a tolerance.
    return GetTranslationU() == other.GetTranslationU() && GetTranslationV() == other.GetTranslationV() &&
           GetRotationU() == other.GetRotationU() && GetRotationV() == other.GetRotationV() &&
           GetRotationW() == other.GetRotationW() && GetScaleU() == other.GetScaleU() &&
           GetScaleV() == other.GetScaleV() && GetDefaultAlpha() == other.GetDefaultAlpha();
}

KOzaPropertyHandler* KOzaTexture::GetPropertyHandler() { return mProperties; }

int KOzaTexture::GetClassID() { return KOzaTextureProperties::ClassId; }

// The image.

bool KOzaTexture::SetFileName(const char* name) {
    if (!name || !*name)
        return false;
    TakeFileName(name);
    // Done even when the name is the one the texture already has, so a clip with another name is
    // brought into line.
    SyncVideoFileName(mFileName);
    return true;
}

/// The relative name belongs to the file before.
void KOzaTexture::TakeFileName(const char* name) {
    // Setting the same file again keeps its relative name; only a different file empties it.
    if (mFileName == name)
        return;
    mFileName = name;
    mRelativeFileName.Empty();
}

// To be called after SetFileName, which drops the relative name whenever the file changes. A null
// or empty name changes nothing and returns false.
bool KOzaTexture::SetRelativeFileName(const char* name) {
    if (!name || !*name)
        return false;
    mRelativeFileName = name;
    SyncVideoRelativeFileName(mRelativeFileName);
    return true;
}

void KOzaTexture::SyncVideoFileName(const char* name) {
    // A texture without a clip keeps the name to itself.
    if (KOzaVideo* clip = KOzaVideo::FindClipOf(*this))
        clip->SetFileName(name);
}

void KOzaTexture::SyncVideoRelativeFileName(const char* name) {
    if (KOzaVideo* clip = KOzaVideo::FindClipOf(*this))
        clip->SetRelativeFileName(name);
}

// Mapping.

void KOzaTexture::SetMappingType(EMappingType type) {
    mMappingType = type;
    UpdateUnifiedMappingType();
}

void KOzaTexture::SetPlanarMappingNormal(EPlanarMappingNormal normal) {
    // The normal is remembered for every type, though it counts for planar ones only. Set to Y on
    // a spherical mapping, it takes effect when SetMappingType(ePlanar) comes later and finds
    // eUnifiedPlanarY.
    mPlanarMappingNormal = normal;
    if (mMappingType == ePlanar)
        UpdateUnifiedMappingType();
}

// The first fitting row decides. For ePlanar with the normal Y, the X row is passed over and the
// next gives eUnifiedPlanarY. eNoMapping has no row and ends as eUnifiedNone.
void KOzaTexture::UpdateUnifiedMappingType() {
    for (const auto& row : kMappingTypes) {
        if (row.Type == mMappingType && (row.PlanarNormal < 0 || row.PlanarNormal == mPlanarMappingNormal))
            return mProperties->CurrentMappingType.SetStoredValue(row.Unified);
    }
    // An unknown normal leaves it as it was.
    if (mMappingType != ePlanar)
        mProperties->CurrentMappingType.SetStoredValue(eUnifiedNone);
}

// Sets only the older members, as the caller has stored the unified value. The older form can hold
// less: after a projection it is eNoMapping, and passing that to SetMappingType would turn the
// property into eUnifiedNone.
void KOzaTexture::FollowUnifiedMappingType(EUnifiedMappingType type) {
    // Projections have no older form.
    mMappingType = eNoMapping;
    for (const auto& row : kMappingTypes) {
        if (row.Unified != type)
            continue;
        mMappingType = row.Type;
        // Other types leave the normal as it was, so changing from planar Y to box and back with
        // SetMappingType restores planar Y.
        if (row.PlanarNormal >= 0)
            mPlanarMappingNormal = static_cast<EPlanarMappingNormal>(row.PlanarNormal);
    }
}

void KOzaTexture::SetWrapMode(EWrapMode u, EWrapMode v) {
    mProperties->WrapModeU.SetStoredValue(u);
    mProperties->WrapModeV.SetStoredValue(v);
}
KOzaTexture::EWrapMode KOzaTexture::GetWrapModeU() const { return mProperties->WrapModeU.GetStoredValue(); }
KOzaTexture::EWrapMode KOzaTexture::GetWrapModeV() const { return mProperties->WrapModeV.GetStoredValue(); }

void KOzaTexture::SetSwapUV(bool swap) { mProperties->UVSwap.SetStoredValue(swap); }
bool KOzaTexture::GetSwapUV() const { return mProperties->UVSwap.GetStoredValue(); }

void KOzaTexture::SetCropping(int left, int top, int right, int bottom) {
    mCropping = {left, top, right, bottom};
}

// Uses and modes.

void KOzaTexture::SetTextureUse(ETextureUse use) {
    // The property holds the other numbering, so a use of 1 is stored as 3. Code that reads
    // TextureTypeUse directly must not take it for an ETextureUse.
    mProperties->TextureTypeUse.SetStoredValue(static_cast<ETextureUse6>(ExchangeTextureUse(use)));
}
KOzaTexture::ETextureUse KOzaTexture::GetTextureUse() const {
    return static_cast<ETextureUse>(ExchangeTextureUse(mProperties->TextureTypeUse.GetStoredValue()));
}

void KOzaTexture::SetMaterialUse(EMaterialUse use) {
    // Only a flag is kept: whatever is not eModelMaterial reads back as eDefaultMaterial.
    mProperties->UseMaterial.SetStoredValue(use == eModelMaterial);
}
KOzaTexture::EMaterialUse KOzaTexture::GetMaterialUse() const {
    return mProperties->UseMaterial.GetStoredValue() ? eModelMaterial : eDefaultMaterial;
}

void KOzaTexture::SetBlendMode(EBlendMode mode) { mProperties->CurrentTextureBlendMode.SetStoredValue(mode); }
KOzaTexture::EBlendMode KOzaTexture::GetBlendMode() const { return mProperties->CurrentTextureBlendMode; }

// Animated values.

void KOzaTexture::AddChannels(KOzaTakeNode* takeNode) {
    GetChannels().Add(*takeNode, kChannels);
    KOzaTakeNodeContainer::AddChannels(takeNode);
}

// A property with the effective name "Alpha" is reserved unless it is spelled "Texture alpha", the
// property to which that channel belongs.
bool KOzaTexture::IsChannelReserved(const char* name, const KProperty&) const {
    return IsChannelOfOther(kChannels, name);
}

// The const is cast away so that getters and setters share one accessor. Const methods must
// therefore keep to its reading calls, as the compiler no longer stops them from writing.
KOzaChannels KOzaTexture::GetChannels() const {
    return KOzaChannels(const_cast<KOzaTexture*>(this), mProperties);
}

// The fourth component is dropped, as these channels have three.
void KOzaTexture::SetVector(EChannel channel, const KOzaVector4& vector) {
    const double values[] = {vector[0], vector[1], vector[2]};
    GetChannels().SetValues(kChannels[channel], values);
}

KOzaVector4& KOzaTexture::GetVector(EChannel channel, KOzaVector4& vector) const {
    double values[3];
    GetChannels().GetValues(kChannels[channel], values);
    // The fourth component is passed back in, so the caller's vector keeps its own.
    vector.Set(values[0], values[1], values[2], vector[3]);
    return vector;
}

// Reads all three components to return one. The component must be 0, 1 or 2; 3 would return the
// fourth element of the local vector, which no channel fills.
double KOzaTexture::GetComponent(EChannel channel, int component) const {
    KOzaVector4 vector;
    return GetVector(channel, vector)[component];
}

void KOzaTexture::SetDefaultAlpha(double alpha) { GetChannels().SetValue(kChannels[eAlpha], alpha); }

// Reads the property itself rather than going through GetChannels like the other getters. If the
// property is not found, the result is 1, which is also its initial value.
double KOzaTexture::GetDefaultAlpha() const {
    KProperty* property = mProperties->FindPropertyByName("Texture alpha");
    return property ? property->AsDouble() : 1.0;
}

} // namespace ozaplugins_200602
