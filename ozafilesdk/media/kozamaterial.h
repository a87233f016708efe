#pragma once

#include "ozafilesdk/media/kozamediahandler.h"
#include "ozafilesdk/nodes/kozacolor.h"

namespace ozaplugins_200602 {

class KOzaMaterial;

/// The properties of a material. Its shininess goes from 0 to 128 here and in the curves.
class KOzaMaterialProperties : public KOzaMediaHandler {
    K_DECLARE_CLASS(KOzaMaterialProperties, KOzaMediaHandler)
public:
    explicit KOzaMaterialProperties(KOzaMaterial& owner);
    KOzaMaterial* GetKOzaMaterial();

    K_DECLARE_PROPERTY(KgeRGBVector, Emissive)
    K_DECLARE_PROPERTY(KgeRGBVector, Ambient)
    K_DECLARE_PROPERTY(KgeRGBVector, Diffuse)
    K_DECLARE_PROPERTY(KgeRGBVector, Specular)
    K_DECLARE_PROPERTY(double, Opacity)
    K_DECLARE_PROPERTY(double, Reflectivity)
    K_DECLARE_PROPERTY(double, Shininess)
};

/// How a surface looks: a shading model with four colours and three numbers, all of which can be animated.
///
/// A node uses a material that is connected to it as a source; the layers of its geometry tell where. The SDK
/// manager creates and destroys materials.
class KOzaMaterial : public KOzaTakeNodeContainer {
public:
    KOzaMaterial(KOzaSdkManager& manager, const char* name);
    ~KOzaMaterial() override { mProperties->Destroy(); }
    void Destruct() override { mProperties->Destruct(); }

    /// Copies the names, the shading model and all takes.
    KOzaMaterial& operator=(const KOzaMaterial& other);
    /// Whether the materials have one name and look the same in the default take. Takes and the multi-layer
    /// flag are not compared.
    bool operator==(const KOzaMaterial& other) const;

    /// "phong", without layers.
    void Init();
    /// The same, without any take from before.
    void Reset();

    ENameSpace GetNameSpace() const override { return eMaterialNameSpace; }
    KOzaMaterialProperties* GetPropertyHandler() override { return mProperties; }
    void AddChannels(KOzaTakeNode* takeNode) override;
    static int GetClassID() { return KOzaMaterialProperties::ClassId; }

    /// The name of the shading model may be any text; null is ignored.
    void SetShadingModel(const char* model) {
        if (model)
            mShadingModel = model;
    }
    const char* GetShadingModel() const { return mShadingModel; }
    void SetMultiLayer(bool multiLayer) { mMultiLayer = multiLayer; }
    bool GetMultiLayer() const { return mMultiLayer; }

    // The values of the default take; the setters reach the current take as well. Both forms of each
    // operation do the same.

    /// Alpha plays no part: what is written to keeps its own.
#define K_MATERIAL_COLOR(Name)                                                                               \
    void SetDefault##Name##Color(const KOzaColor& color) { SetColor(e##Name, color); }                       \
    KOzaColor& GetDefault##Name##Color(KOzaColor& color) const { return GetColor(e##Name, color); }          \
    void Set##Name(const KOzaColor& color) { SetColor(e##Name, color); }                                     \
    KOzaColor Get##Name() const {                                                                            \
        KOzaColor color;                                                                                     \
        return GetColor(e##Name, color);                                                                     \
    }
    K_MATERIAL_COLOR(Ambient)
    K_MATERIAL_COLOR(Diffuse)
    K_MATERIAL_COLOR(Specular)
    K_MATERIAL_COLOR(Emissive)
#undef K_MATERIAL_COLOR

    /// From 0 to 1; what is given is brought into that range.
#define K_MATERIAL_NUMBER(Name)                                                                              \
    void SetDefault##Name(double value) { SetNumber(e##Name, value); }                                       \
    double GetDefault##Name() const { return GetNumber(e##Name); }                                           \
    void Set##Name(double value) { SetNumber(e##Name, value); }                                              \
    double Get##Name() const { return GetNumber(e##Name); }
    K_MATERIAL_NUMBER(Opacity)
    K_MATERIAL_NUMBER(Reflectivity)
    K_MATERIAL_NUMBER(Shininess)
#undef K_MATERIAL_NUMBER

    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    bool IsChannelReserved(const char* name, const KProperty& property) const override;

private:
    /// In the order of the properties.
    enum EChannel : int {
        eEmissive,
        eAmbient,
        eDiffuse,
        eSpecular,
        eOpacity,
        eReflectivity,
        eShininess,
    };
    void SetColor(EChannel channel, const KOzaColor& color);
    KOzaColor& GetColor(EChannel channel, KOzaColor& color) const;
    void SetNumber(EChannel channel, double value);
    double GetNumber(EChannel channel) const;
    KOzaChannels GetChannels() const { return KOzaChannels(const_cast<KOzaMaterial*>(this), mProperties); }

    KOzaMaterialProperties* mProperties;
    KString mShadingModel;
    KError mError;
    bool mMultiLayer = false;
};

} // namespace ozaplugins_200602
