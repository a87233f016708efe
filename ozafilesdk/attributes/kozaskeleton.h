#pragma once

#include "ozafilesdk/attributes/kozapropertyattribute.h"
#include "ozafilesdk/nodes/kozacolor.h"

namespace ozaplugins_200602 {

class KOzaSkeletonProperties : public KObject {
    K_DECLARE_CLASS(KOzaSkeletonProperties, KObject)
public:
    KOzaSkeletonProperties();

    K_DECLARE_PROPERTY(double, Size)
    K_DECLARE_PROPERTY(double, LimbLength)
    /// Files store it for limbs and limb nodes only.
    K_DECLARE_PROPERTY(KgeRGBVector, Color)
};

/// Makes a node one element of a skeleton. What was set since the last reset is known: other programs give
/// only part of the values.
class KOzaSkeleton : public KOzaPropertyAttribute<KOzaSkeletonProperties> {
public:
    /// Files call an effector a root, and it comes back as one.
    enum ESkeletonType : int { eRoot = 0, eLimb = 1, eLimbNode = 2, eEffector = 3 };

    explicit KOzaSkeleton(KOzaSdkManager& manager);
    KOzaSkeleton& operator=(const KOzaSkeleton& other);
    K_DECLARE_NODE_ATTRIBUTE(KOzaSkeleton, eSkeleton)

    void Reset();

    void SetSkeletonType(ESkeletonType type);
    ESkeletonType GetSkeletonType() const { return mType; }
    bool GetSkeletonTypeIsSet() const { return mIsSet.Type; }
    ESkeletonType GetSkeletonTypeDefaultValue() const { return eRoot; }

    /// Only a limb has a length: false for all others.
    bool SetLimbLength(double length);
    double GetLimbLength() const { return mProperties->LimbLength.GetStoredValue(); }
    bool GetLimbLengthIsSet() const { return mIsSet.LimbLength; }
    double GetLimbLengthDefaultValue() const;

    bool SetLimbNodeSize(double size);
    double GetLimbNodeSize() const { return mProperties->Size.GetStoredValue(); }
    bool GetLimbNodeSizeIsSet() const { return mIsSet.LimbNodeSize; }
    double GetLimbNodeSizeDefaultValue() const;

    /// Only limbs and limb nodes have a colour: false for the others. Its alpha is always 1.
    bool SetLimbNodeColor(const KOzaColor& color);
    KOzaColor GetLimbNodeColor() const;
    bool GetLimbNodeColorIsSet() const { return mIsSet.LimbNodeColor; }
    KOzaColor GetLimbNodeColorDefaultValue() const;

    KString GetTypeName() override;
    KStringList GetTypeFlags() override;

private:
    struct KIsSet {
        bool LimbLength = false;
        bool LimbNodeSize = false;
        bool LimbNodeColor = false;
        bool Type = false;
    };

    bool HasColor() const { return mType == eLimb || mType == eLimbNode; }
    /// Files get the colour only of a type that has one. Its listeners hear of a change.
    void StoreColorByType();

    ESkeletonType mType = eRoot;
    KIsSet mIsSet;
};

} // namespace ozaplugins_200602
