#pragma once

#include "kbaselib/kerror.h"
#include "kbaselib/ksequence.h"
#include "kbaselib/kvector.h"
#include "kfcurve/kfcurvenode.h"
#include "kobject/kdatatype.h"
#include "ozafilesdk/nodes/kozaobjecttypes.h"

#include <memory>

namespace ozaplugins_200602 {

using ozaplugins_200602_KFCurve::KFCurve;
using ozaplugins_200602_KFCurve::KFCurveNode;

class KOzaGeometry;
class KOzaObject;
class KOzaTakeNodeContainer;
class KOzaUserProperty;

/// What a node's default take has in place of its curves while nobody has asked for them.
struct KOzaRestCurves {
    K_SDK_ALLOCATED

    struct Channel {
        /// Takes the value of a property.
        void Update(KProperty& property);

        int Count = 3;
        float Values[3] = {0, 0, 0};
        /// What the curves will be bound to.
        KProperty* Property = nullptr;
    };
    /// By the name of the node's property; null for one that has none of these channels.
    Channel* Find(const char* propertyName);
    /// Null stands for all properties.
    void Unbind(const KProperty* property);

    Channel Translation;
    Channel Rotation;
    Channel Scaling{.Values = {1, 1, 1}};
    Channel Visibility{.Count = 1, .Values = {1}};
};

/// The animation of one object in one take: a tree of curve nodes, whose root is called "Defaults" and whose
/// children are the object's channels.
///
/// The curves of a channel are found by a path of up to three names, or by the accessors of this class, which
/// know the paths of the SDK's own channels. Colours have the components "X", "Y" and "Z" as well. What is
/// missing is null, and leaves the error 0.
///
/// The tree is made when somebody first asks for it or for a curve. Few nodes ever need that of their default
/// take, which is 40% of a node's memory: who passes by every node uses HasTree, GetRestCurves and VisitTree.
class KOzaTakeNode : public ozaplugins_200602_KBaselib::KSequencePlace {
public:
    K_SDK_ALLOCATED

    explicit KOzaTakeNode(const char* name);
    /// Copies all curves, layers and time warps.
    KOzaTakeNode(const KOzaTakeNode& other) : KOzaTakeNode(other, other.mName) {}
    KOzaTakeNode(const KOzaTakeNode& other, const char* name);
    ~KOzaTakeNode();
    KOzaTakeNode& operator=(const KOzaTakeNode&) = delete;

    void SetName(const char* name);
    const char* GetName() const { return mName; }
    /// Whether this is the take whose curves are bound to the properties: the first one of its object,
    /// whatever others are called.
    bool IsDefaultTake() const;

    /// The root. The take node owns the tree.
    KFCurveNode* GetKFCurveNode() const { return mRoot ? mRoot : MakeTree(); }
    /// False for a node's default take while nobody has asked for its tree. It has no keys then, no layers
    /// and no time warps.
    bool HasTree() const { return !mRest; }
    /// What such a take has instead; null when there is a tree.
    const KOzaRestCurves* GetRestCurves() const { return mRest.get(); }
    /// Calls the function with the root, or with that of a copy that goes again. For reading only.
    template <typename Function> void VisitTree(Function function) const {
        if (HasTree())
            function(*GetKFCurveNode());
        else
            function(*KOzaTakeNode(*this).GetKFCurveNode());
    }
    /// Replaces the tree by a copy of that of another take.
    void CopyTree(const KOzaTakeNode& other);

    /// The root's child of that name, without regard to case; null when there is none.
    KFCurveNode* FindChannel(const char* name) const;
    /// The node's local translation, rotation or scaling: "T", "R" or "S". Null in a take that lacks it.
    KFCurveNode* FindTransformChannel(const char* name) const;

    /// Widens the interval to all keys; false when there are none.
    bool GetAnimationInterval(KTime& start, KTime& stop) const;

    /// Each level is searched at any depth below the one before and without regard to case; null passes a
    /// level over.
    KFCurve* GetKFCurve(const char* level1, const char* level2, const char* level3);
    KFCurve* GetKFCurve(const char* level1, const char* level2, const KDataType* type);
    /// Whether the curve exists and has keys.
    bool IsChannelAnimated(const char* level1, const char* level2, const char* level3);
    bool IsChannelAnimated(const char* level1, const char* level2, const KDataType* type);

    /// The curve of one component of an animated property of the object.
    KFCurve* GetPropertyAnimation(const KOzaUserProperty* property, unsigned component);

    /// Turns every translation by Euler angles in degrees. Each key of one axis becomes a key of all three,
    /// with automatic tangents. False, and no change, when one of the curves is missing.
    bool AddRotationToTranslation(const KOzaVector4& rotation);

#define K_CHANNEL(Accessor, Level1, Level2, Level3)                                                          \
    KFCurve* Accessor() { return GetKFCurve(Level1, Level2, Level3); }
#define K_CHANNEL_OF_THREE(Accessor, First, Second, Third, Level1, Level2)                                   \
    K_CHANNEL(Accessor##First, Level1, Level2, "X")                                                          \
    K_CHANNEL(Accessor##Second, Level1, Level2, "Y")                                                         \
    K_CHANNEL(Accessor##Third, Level1, Level2, "Z")
#define K_VECTOR_CHANNEL(Accessor, Level1, Level2) K_CHANNEL_OF_THREE(Accessor, X, Y, Z, Level1, Level2)
#define K_COLOR_CHANNEL(Accessor, Level2) K_CHANNEL_OF_THREE(Accessor, R, G, B, nullptr, Level2)
#define K_NUMBER_CHANNEL(Accessor, Level3) K_CHANNEL(Accessor, nullptr, nullptr, Level3)

    // Nodes.
    K_VECTOR_CHANNEL(GetTranslation, "Transform", "T")
    K_VECTOR_CHANNEL(GetEulerRotation, "Transform", "R")
    K_VECTOR_CHANNEL(GetScale, "Transform", "S")
    K_NUMBER_CHANNEL(GetVisibility, ozaplugins_200602_KBaselib::KDataTypeVisibility::DataType)

    // Lights and markers.
    K_COLOR_CHANNEL(GetColor, "Color")
    K_NUMBER_CHANNEL(GetLightIntensity, "Intensity")
    K_NUMBER_CHANNEL(GetLightConeAngle, "Cone angle")
    K_NUMBER_CHANNEL(GetLightFog, "Fog")
    K_NUMBER_CHANNEL(GetOcclusion, ozaplugins_200602_KBaselib::KDataTypeOcclusion::DataType)
    K_NUMBER_CHANNEL(GetIKReachTranslation, ozaplugins_200602_KBaselib::KDataTypeIKReachTranslation::DataType)
    K_NUMBER_CHANNEL(GetIKReachRotation, ozaplugins_200602_KBaselib::KDataTypeIKReachRotation::DataType)

    // Cameras.
    K_NUMBER_CHANNEL(GetCameraFieldOfView, "FieldOfView")
    K_NUMBER_CHANNEL(GetCameraFieldOfViewX, "FieldOfViewX")
    K_NUMBER_CHANNEL(GetCameraFieldOfViewY, "FieldOfViewY")
    K_NUMBER_CHANNEL(GetCameraFocalLength, "FocalLength")
    K_NUMBER_CHANNEL(GetCameraOpticalCenterX, "OpticalCenterX")
    K_NUMBER_CHANNEL(GetCameraOpticalCenterY, "OpticalCenterY")
    K_NUMBER_CHANNEL(GetCameraRoll, "Roll")
    K_NUMBER_CHANNEL(GetCameraTurnTable, "TurnTable")
    K_COLOR_CHANNEL(GetBackgroundColor, "BackgroundColor")
    K_NUMBER_CHANNEL(GetCameraIndex, "Camera Index")

    // Textures.
    K_VECTOR_CHANNEL(GetTextureTranslation, nullptr, "Translation")
    K_VECTOR_CHANNEL(GetTextureEulerRotation, nullptr, "Rotation")
    K_VECTOR_CHANNEL(GetTextureScale, nullptr, "Scaling")
    K_NUMBER_CHANNEL(GetTextureAlpha, "Alpha")

    // Materials.
    K_COLOR_CHANNEL(GetMaterialEmissiveColor, "Emissive")
    K_COLOR_CHANNEL(GetMaterialAmbientColor, "Ambient")
    K_COLOR_CHANNEL(GetMaterialDiffuseColor, "Diffuse")
    K_COLOR_CHANNEL(GetMaterialSpecularColor, "Specular")
    K_NUMBER_CHANNEL(GetMaterialOpacity, "Opacity")
    K_NUMBER_CHANNEL(GetMaterialReflectivity, "Reflectivity")
    K_NUMBER_CHANNEL(GetMaterialShininess, "Shininess")

    // Constraints.
    K_VECTOR_CHANNEL(GetPositionConstraintOffset, nullptr, "Translation")
    K_VECTOR_CHANNEL(GetRotationConstraintOffset, nullptr, "Rotation")
    K_VECTOR_CHANNEL(GetScaleConstraintOffset, nullptr, "Scaling")
    K_VECTOR_CHANNEL(GetAimConstraintOffset, nullptr, "RotationOffset")
    K_VECTOR_CHANNEL(GetAimConstraintWorldUpVector, nullptr, "WorldUpVector")
    K_VECTOR_CHANNEL(GetAimConstraintAimVector, nullptr, "AimVector")
    K_VECTOR_CHANNEL(GetAimConstraintUpVector, nullptr, "UpVector")
    K_NUMBER_CHANNEL(GetSCIKConstraintWeight, "Weight")
    K_NUMBER_CHANNEL(GetSCIKConstraintTwist, "Twist")
    K_VECTOR_CHANNEL(GetSCIKConstraintPoleVector, nullptr, "PoleVector")

    // Those of a constraint's source, whatever it is called by now. Null in a take without constraint.
#define K_SOURCE_CHANNEL(Accessor, Value, Component)                                                         \
    KFCurve* Accessor(KOzaObject* source) { return GetSourceCurve(source, Value, Component); }

    K_SOURCE_CHANNEL(GetConstraintObjectWeight, eSourceWeight, 0)
    K_SOURCE_CHANNEL(GetParentConstraintTranslationOffsetX, eSourceTranslationOffset, 0)
    K_SOURCE_CHANNEL(GetParentConstraintTranslationOffsetY, eSourceTranslationOffset, 1)
    K_SOURCE_CHANNEL(GetParentConstraintTranslationOffsetZ, eSourceTranslationOffset, 2)
    K_SOURCE_CHANNEL(GetParentConstraintRotationOffsetX, eSourceRotationOffset, 0)
    K_SOURCE_CHANNEL(GetParentConstraintRotationOffsetY, eSourceRotationOffset, 1)
    K_SOURCE_CHANNEL(GetParentConstraintRotationOffsetZ, eSourceRotationOffset, 2)

#undef K_SOURCE_CHANNEL
#undef K_CHANNEL
#undef K_CHANNEL_OF_THREE
#undef K_VECTOR_CHANNEL
#undef K_COLOR_CHANNEL
#undef K_NUMBER_CHANNEL

    /// The curve of a geometry's shape.
    KFCurve* GetShapeChannel(KOzaGeometry* geometry, int index);

    /// Made with the first question or failure.
    KError& GetError();
    int GetLastErrorID() const { return mError ? mError->GetLastErrorID() : -1; }
    const char* GetLastErrorString() const { return mError ? mError->GetLastErrorString() : ""; }

private:
    friend class KOzaNode;
    friend class KOzaTakeNodeContainer;

    KFCurve* GetSourceCurve(KOzaObject* source, EOzaSourceValue value, int component);
    KFCurve* Checked(KFCurve* curve);
    KFCurveNode* MakeTree() const;
    /// Gives the take the channels of a node's transform and visibility: the default take when it is asked.
    void AddNodeChannels(const KOzaRestCurves& rest);

    KString mName;
    mutable KFCurveNode* mRoot = nullptr;
    /// Only while there is no tree.
    mutable std::unique_ptr<KOzaRestCurves> mRest;
    KError* mError = nullptr;
    /// The object that lists it; null while there is none.
    KOzaTakeNodeContainer* mContainer = nullptr;
};

} // namespace ozaplugins_200602
