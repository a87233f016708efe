#pragma once

#include "kbaselib/kvector.h"
#include "ozafilesdk/attributes/kozapropertyattribute.h"
#include "ozafilesdk/nodes/kozacolor.h"

namespace ozaplugins_200602 {

class KOzaMarkerProperties : public KObject {
    K_DECLARE_CLASS(KOzaMarkerProperties, KObject)
public:
    enum ELook : int { eCube = 0, eHardCross = 1, eLightCross = 2, eSphere = 3 };

    KOzaMarkerProperties();

    K_DECLARE_PROPERTY(ELook, Look)
    K_DECLARE_PROPERTY(double, Size)
    K_DECLARE_PROPERTY(KgeRGBVector, Color)
    K_DECLARE_PROPERTY(bool, ShowLabel)
    K_DECLARE_PROPERTY(KgeTVector, IKPivot)

    /// The text of a value, null for one without text.
    const char* LookAsString(ELook look);
};

struct KOzaChannelRow;

/// Makes a node a marker: a plain one, a point tracked by motion capture, or the goal of a chain of joints.
///
/// The type decides which channels the marker has in the takes of its node: an optical marker its occlusion,
/// an IK effector how far it is reached.
class KOzaMarker : public KOzaPropertyAttribute<KOzaMarkerProperties> {
public:
    using ELook = KOzaMarkerProperties::ELook;
    using enum KOzaMarkerProperties::ELook;
    enum EType : int { eStandard = 0, eOptical = 1, eEffectorIK = 2, eEffectorFK = 3 };

    explicit KOzaMarker(KOzaSdkManager& manager) : KOzaPropertyAttribute(manager) {}
    /// Neither this nor Reset changes the channels: copy and reset a marker before it comes to its node.
    KOzaMarker& operator=(const KOzaMarker& other);
    K_DECLARE_NODE_ATTRIBUTE(KOzaMarker, eMarker)
    void Reset();

    /// Changes the channels, but not what the node is told to store of takes and layers.
    void SetType(EType type);
    EType GetType() const { return mType; }

    K_ATTRIBUTE_VALUE(ELook, Look, Look)
    K_ATTRIBUTE_VALUE(double, Size, Size)
    K_ATTRIBUTE_VALUE(bool, ShowLabel, ShowLabel)
    /// The colour is not animated, and its alpha is always 1.
    void SetColor(const KOzaColor& color);
    KOzaColor GetColor() const;
    void SetDefaultColor(const KOzaColor& color) { SetColor(color); }
    KOzaColor& GetDefaultColor(KOzaColor& color) const { return color = GetColor(); }
    void SetIKPivot(const KOzaVector4& pivot);
    KOzaVector4 GetIKPivot() const;

    // The values of the default take; the setters reach the current take as well. A marker without the
    // channel has 0 and ignores the write.

    void SetDefaultOcclusion(double occlusion);
    double GetDefaultOcclusion() const;
    void SetDefaultIKReachTranslation(double reach);
    double GetDefaultIKReachTranslation() const;
    void SetDefaultIKReachRotation(double reach);
    double GetDefaultIKReachRotation() const;

    KString GetTypeName() override;
    KStringList GetTypeFlags() override { return {"Marker"}; }
    int GetMultiTakeMode() const override { return mType == eOptical ? 0 : 1; }
    bool GetMultiLayer() const override { return mType == eEffectorIK || mType == eEffectorFK; }
    void AddChannels(KOzaTakeNode* takeNode) override;
    void RemoveChannels(KOzaTakeNode* takeNode) override;

private:
    std::span<const KOzaChannelRow> GetChannels() const;
    void SetDefaultValue(const KOzaChannelRow& row, double value);
    double GetDefaultValue(const KOzaChannelRow& row) const;

    EType mType = eStandard;
};

} // namespace ozaplugins_200602
