#pragma once

#include "kobject/kpropertylist.h"
#include "ozafilesdk/attributes/kozapropertyattribute.h"
#include "ozafilesdk/nodes/kozacolor.h"

namespace ozaplugins_200602 {

/// The properties of a light. Behind the members follow the animated ones: "Color", "Intensity", "Cone angle"
/// and "Fog".
class KOzaLightProperties : public KObject {
    K_DECLARE_CLASS(KOzaLightProperties, KObject)
public:
    enum ELightType : int { ePoint = 0, eInfinite = 1, eSpot = 2 };

    KOzaLightProperties();

    /// Another animated property; the data type has the same name.
    void AddAnimatedProperty(const char* name);

    K_DECLARE_PROPERTY(ELightType, LightType)
    K_DECLARE_PROPERTY(bool, CastLightOnObject)
    K_DECLARE_PROPERTY(bool, DrawVolumetricLight)
    K_DECLARE_PROPERTY(bool, DrawGroundProjection)
    K_DECLARE_PROPERTY(bool, DrawFrontFacingVolumetricLight)
    ozaplugins_200602_KBaselib::KPropertyObjectList GoboProperty;
    bool GoboPropertySet(int index, KObject* object) { return GoboProperty.SetAt(index, object); }
    KObject* GoboPropertyGet(int index) { return GoboProperty.GetAt(index); }

    /// The text of a value, null for one without text.
    const char* LightTypeAsString(ELightType type);
};

/// Makes a node a light.
///
/// Colour, intensity, cone angle (in degrees) and fog are animated: while the light is on a node they live in
/// the node's takes. The getters below answer the default take's values, and the setters reach that take and
/// the current one. Attaching a light gives these values their defaults, so set them afterwards.
///
/// A light may project an image, its gobo. Files hold it as a video clip, which is a source of the light's
/// node; a file name set on one of the two reaches the other.
class KOzaLight : public KOzaPropertyAttribute<KOzaLightProperties> {
public:
    using ELightType = KOzaLightProperties::ELightType;
    using enum KOzaLightProperties::ELightType;

    explicit KOzaLight(KOzaSdkManager& manager) : KOzaPropertyAttribute(manager) {}
    /// The animated values are not copied: these go with the takes of the node. A light on a node gets a clip
    /// of its own that shows the gobo as the other's does.
    KOzaLight& operator=(const KOzaLight& other);
    K_DECLARE_NODE_ATTRIBUTE(KOzaLight, eLight)

    K_ATTRIBUTE_VALUE(ELightType, LightType, LightType)
    K_ATTRIBUTE_VALUE(bool, CastLight, CastLightOnObject)
    K_ATTRIBUTE_VALUE(bool, GroundProjection, DrawGroundProjection)
    K_ATTRIBUTE_VALUE(bool, VolumetricProjection, DrawVolumetricLight)
    K_ATTRIBUTE_VALUE(bool, FrontVolumetricProjection, DrawFrontFacingVolumetricLight)

    /// The gobo's image file. An empty name takes the gobo away, and all clips off the node; null is ignored
    /// and answers false.
    bool SetFileName(const char* name);
    /// Null without gobo.
    const char* GetFileName() const;
    void SetFileNameFromVideo(const char* name) override;

    /// These read and write red, green and blue as they are.
    KOzaColor& GetDefaultColor(KOzaColor& color) const;
    void SetDefaultColor(const KOzaColor& color);
    void SetDefaultIntensity(double intensity);
    double GetDefaultIntensity() const;
    void SetDefaultConeAngle(double angle);
    double GetDefaultConeAngle() const;
    void SetDefaultFog(double fog);
    double GetDefaultFog() const;

    /// The node may have a clip already. It gets the light's file name, or else the light gets that of the
    /// clip.
    void SetNode(KOzaNode& node) override;
    KString GetTypeName() override { return "Light"; }
    KStringList GetTypeFlags() override { return {"Light"}; }
    int GetMultiTakeMode() const override { return 0; }
    void AddChannels(KOzaTakeNode* takeNode) override;
    void RemoveChannels(KOzaTakeNode* takeNode) override;

private:
    void TellVideo();
    void CopyClip(const KOzaLight& other);

    KString mFileName;
};

} // namespace ozaplugins_200602
