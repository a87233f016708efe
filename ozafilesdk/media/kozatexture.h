#pragma once

#include "ozafilesdk/media/kozamediahandler.h"

namespace ozaplugins_200602 {

class KOzaTextureProperties;

/// An image on a surface: the image file with the clip that holds it, how it is projected, wrapped, blended
/// and cropped, and a transform and an alpha that can be animated.
///
/// A node uses a texture that is connected to it as a source; the layers of its geometry tell where. The clip
/// is a source of the texture, and the two keep each other's file names equal. The SDK manager creates and
/// destroys textures.
class KOzaTexture : public KOzaTakeNodeContainer {
public:
    enum ETextureUse6 : int {
        eUse6Color = 0,
        eUse6SphericalReflectionMap = 1,
        eUse6SphereMap = 2,
        eUse6ShadowMap = 3,
        eUse6LightMap = 4,
        eUse6BumpNormalMap = 5,
    };
    enum EBlendMode : int { eTranslucent = 0, eAdditive = 1, eModulate = 2, eModulate2 = 3 };
    enum EUnifiedMappingType : int {
        eUnifiedUV = 0,
        eUnifiedPlanarZ = 1,
        eUnifiedPlanarX = 2,
        eUnifiedPlanarY = 3,
        eUnifiedSpherical = 4,
        eUnifiedCylindrical = 5,
        eUnifiedEnvironment = 6,
        eUnifiedProjection = 7,
        eUnifiedBox = 8,
        eUnifiedFace = 9,
        eUnifiedNone = 10,
    };
    enum EWrapMode : int { eRepeat = 0, eClamp = 1 };

    // What older formats say in place of the unified mapping type and of the version-6 use.
    enum EMappingType : int {
        eNoMapping = 0,
        ePlanar = 1,
        eSpherical = 2,
        eCylindrical = 3,
        eBox = 4,
        eFace = 5,
        eUV = 6,
        eEnvironment = 7,
    };
    enum EPlanarMappingNormal : int { ePlanarNormalX = 0, ePlanarNormalY = 1, ePlanarNormalZ = 2 };
    enum ETextureUse : int {
        eStandard = 0,
        eShadowMap = 1,
        eLightMap = 2,
        eSphericalReflectionMap = 3,
        eSphereReflectionMap = 4,
        eBumpNormalMap = 5,
    };

    enum EMaterialUse : int { eModelMaterial = 0, eDefaultMaterial = 1 };
    enum EAlphaSource : int { eNoAlpha = 0, eRGBIntensity = 1, eAlphaBlack = 2 };

    KOzaTexture(KOzaSdkManager& manager, const char* name);
    ~KOzaTexture() override;
    void Destruct() override;

    /// Copies all but the connections. An empty file name is not copied.
    KOzaTexture& operator=(const KOzaTexture& other);
    /// Whether the textures show the same image in the same way: readers fold such together. Relative file
    /// names, blend and wrap modes, mipmaps and pivots are not compared.
    bool operator==(const KOzaTexture& other) const;
    /// The name as it is compared: without trailing digits and blanks. Group textures by it before you
    /// compare them with each other.
    KString GetComparedName() const;

    /// Gives everything but the names, mipmaps and pivots its first value.
    void Init();
    /// The same, without any take from before.
    void Reset();

    ENameSpace GetNameSpace() const override { return eTextureNameSpace; }
    KOzaPropertyHandler* GetPropertyHandler() override;
    KString GetTypeName() override { return mTextureType; }
    void AddChannels(KOzaTakeNode* takeNode) override;
    static int GetClassID();

    // The image. Its names go on to the texture's clip, and from there to whatever else shows that clip. Null
    // and empty names are refused with false.

    /// Another name than before ends the relative one.
    bool SetFileName(const char* name);
    bool SetRelativeFileName(const char* name);
    const char* GetFileName() const { return mFileName; }
    const char* GetRelativeFileName() const { return mRelativeFileName; }
    /// Brings a name to the clip alone.
    void SyncVideoFileName(const char* name);
    void SyncVideoRelativeFileName(const char* name);
    /// The name of the clip; null is ignored.
    void SetMediaName(const char* name) {
        if (name)
            mMediaName = name;
    }
    const KString& GetMediaName() const { return mMediaName; }
    const KString& GetTextureType() const { return mTextureType; }

    // How the image lies on the surface. The two forms of the mapping type follow each other.

    void SetMappingType(EMappingType type);
    EMappingType GetMappingType() const { return mMappingType; }
    void SetPlanarMappingNormal(EPlanarMappingNormal normal);
    EPlanarMappingNormal GetPlanarMappingNormal() const { return mPlanarMappingNormal; }
    void SetWrapMode(EWrapMode u, EWrapMode v);
    EWrapMode GetWrapModeU() const;
    EWrapMode GetWrapModeV() const;
    void SetSwapUV(bool swap);
    bool GetSwapUV() const;
    void SetUVTranslation(const KOzaVector2& translation) { mUVTranslation = translation; }
    const KOzaVector2& GetUVTranslation() const { return mUVTranslation; }
    void SetUVScaling(const KOzaVector2& scaling) { mUVScaling = scaling; }
    const KOzaVector2& GetUVScaling() const { return mUVScaling; }
    /// What is cut off at each border of the image.
    void SetCropping(int left, int top, int right, int bottom);
    int GetCroppingLeft() const { return mCropping.Left; }
    int GetCroppingTop() const { return mCropping.Top; }
    int GetCroppingRight() const { return mCropping.Right; }
    int GetCroppingBottom() const { return mCropping.Bottom; }

    // What the image does there.

    void SetTextureUse(ETextureUse use);
    ETextureUse GetTextureUse() const;
    void SetMaterialUse(EMaterialUse use);
    EMaterialUse GetMaterialUse() const;
    void SetBlendMode(EBlendMode mode);
    EBlendMode GetBlendMode() const;
    void SetAlphaSource(EAlphaSource source) { mAlphaSource = source; }
    EAlphaSource GetAlphaSource() const { return mAlphaSource; }

    // The animated values, in the default take; the setters reach the current take as well. The last
    // component of a vector plays no part.

    void SetDefaultT(const KOzaVector4& translation) { SetVector(eTranslation, translation); }
    void SetDefaultR(const KOzaVector4& rotation) { SetVector(eRotation, rotation); }
    void SetDefaultS(const KOzaVector4& scaling) { SetVector(eScaling, scaling); }
    KOzaVector4& GetDefaultT(KOzaVector4& translation) const { return GetVector(eTranslation, translation); }
    KOzaVector4& GetDefaultR(KOzaVector4& rotation) const { return GetVector(eRotation, rotation); }
    KOzaVector4& GetDefaultS(KOzaVector4& scaling) const { return GetVector(eScaling, scaling); }
    void SetDefaultAlpha(double alpha);
    double GetDefaultAlpha() const;

    void SetTranslation(double u, double v) { SetDefaultT({u, v, 0, 1}); }
    void SetRotation(double u, double v, double w) { SetDefaultR({u, v, w, 1}); }
    void SetScale(double u, double v) { SetDefaultS({u, v, 1, 1}); }
    double GetTranslationU() const { return GetComponent(eTranslation, 0); }
    double GetTranslationV() const { return GetComponent(eTranslation, 1); }
    double GetRotationU() const { return GetComponent(eRotation, 0); }
    double GetRotationV() const { return GetComponent(eRotation, 1); }
    double GetRotationW() const { return GetComponent(eRotation, 2); }
    double GetScaleU() const { return GetComponent(eScaling, 0); }
    double GetScaleV() const { return GetComponent(eScaling, 1); }

    /// All textures share one error object.
    KError& GetError() { return smError; }
    int GetLastErrorID() const { return smError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return smError.GetLastErrorString(); }

protected:
    bool IsChannelReserved(const char* name, const KProperty& property) const override;

private:
    friend class KOzaTextureProperties;
    /// Leaves its names here, since those that a texture got from its clip go no further.
    friend class KOzaVideo;

    enum EChannel : int { eTranslation, eRotation, eScaling, eAlpha };

    struct Cropping {
        int Left = 0, Top = 0, Right = 0, Bottom = 0;
        bool operator==(const Cropping&) const = default;
    };

    void TakeFileName(const char* name);
    void UpdateUnifiedMappingType();
    void FollowUnifiedMappingType(EUnifiedMappingType type);
    void SetVector(EChannel channel, const KOzaVector4& vector);
    KOzaVector4& GetVector(EChannel channel, KOzaVector4& vector) const;
    double GetComponent(EChannel channel, int component) const;
    KOzaChannels GetChannels() const;

    static KError smError;

    KOzaTextureProperties* mProperties;
    KString mFileName;
    KString mRelativeFileName;
    KString mMediaName;
    KString mTextureType;
    KOzaVector2 mUVScaling;
    KOzaVector2 mUVTranslation;
    Cropping mCropping;
    EAlphaSource mAlphaSource = eNoAlpha;
    EMappingType mMappingType = eUV;
    EPlanarMappingNormal mPlanarMappingNormal = ePlanarNormalX;
};

class KOzaTextureProperties : public KOzaMediaHandler {
    K_DECLARE_CLASS(KOzaTextureProperties, KOzaMediaHandler)
public:
    explicit KOzaTextureProperties(KOzaTexture& owner);
    KOzaTexture* GetKOzaTexture();

    /// Another animated property.
    void AddAnimatedProperty(const char* name, const char* dataTypeName);

    K_DECLARE_PROPERTY(KOzaTexture::ETextureUse6, TextureTypeUse)
    K_DECLARE_PROPERTY(KOzaTexture::EBlendMode, CurrentTextureBlendMode)
    K_DECLARE_PROPERTY(bool, UseMaterial)
    K_DECLARE_PROPERTY(bool, UseMipMap)
    ozaplugins_200602_KBaselib::KPropertyTemplate<KOzaTexture::EUnifiedMappingType> CurrentMappingType;
    /// Brings the texture's older mapping type and its planar normal along.
    virtual void CurrentMappingTypeSet(KOzaTexture::EUnifiedMappingType type);
    virtual KOzaTexture::EUnifiedMappingType CurrentMappingTypeGet() {
        return CurrentMappingType.GetStoredValue();
    }
    K_DECLARE_PROPERTY(bool, UVSwap)
    K_DECLARE_PROPERTY(KOzaTexture::EWrapMode, WrapModeU)
    K_DECLARE_PROPERTY(KOzaTexture::EWrapMode, WrapModeV)
    K_DECLARE_PROPERTY(KgeTVector, TextureRotationPivot)
    K_DECLARE_PROPERTY(KgeTVector, TextureScalingPivot)
    /// Filled by files only.
    ozaplugins_200602_KBaselib::KPropertyObjectList VideoProperty;
    bool VideoPropertySet(int index, KObject* object) { return VideoProperty.SetAt(index, object); }
    KObject* VideoPropertyGet(int index) { return VideoProperty.GetAt(index); }

    const char* TextureTypeUseAsString(KOzaTexture::ETextureUse6 use);
    const char* CurrentTextureBlendModeAsString(KOzaTexture::EBlendMode mode);
    const char* CurrentMappingTypeAsString(KOzaTexture::EUnifiedMappingType type);
    const char* WrapModeUAsString(KOzaTexture::EWrapMode mode);
    const char* WrapModeVAsString(KOzaTexture::EWrapMode mode) { return WrapModeUAsString(mode); }
};

} // namespace ozaplugins_200602
