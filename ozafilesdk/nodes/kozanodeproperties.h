#pragma once

#include "kbaselib/kvector.h"
#include "kobject/kpropertytable.h"
#include "ozafilesdk/nodes/kkvtransform.h"
#include "ozafilesdk/nodes/kozatakenodecontainer.h"

#include <memory>

namespace ozaplugins_200602 {

class KOzaNode;

/// The property handler of a node. A child's handler is a source of its parent's, and a node that comes to or
/// leaves a parent that way follows into the parent's scene.
///
/// The pivot and limit properties are what files store. The node works with its pivot sets and its transform,
/// which stand here as well; KOzaNode brings them into line where files are read and written.
class KOzaNodeProperties : public KOzaAnimatedHandler {
    K_DECLARE_CLASS(KOzaNodeProperties, KOzaAnimatedHandler)
public:
    /// One pivot set. KOzaNode tells what its fields mean.
    struct KOzaPivot {
        K_SDK_ALLOCATED

        KOzaVector4 mRotationOffset{0, 0, 0, 1};
        KOzaVector4 mRotationPivot{0, 0, 0, 1};
        KOzaVector4 mRotationPivotUpdateOffset{0, 0, 0, 1};
        KOzaVector4 mPreRotation{0, 0, 0, 1};
        KOzaVector4 mPostRotation{0, 0, 0, 1};
        KOzaVector4 mScalingOffset{0, 0, 0, 1};
        KOzaVector4 mScalingPivot{0, 0, 0, 1};
        KOzaVector4 mScalingPivotUpdateOffset{0, 0, 0, 1};
        KOzaVector4 mGeometricTranslation{0, 0, 0, 1};
        KOzaVector4 mGeometricRotation{0, 0, 0, 1};
        KOzaVector4 mGeometricScaling{1, 1, 1, 1};
        ERotationOrder mRotationOrder = eEulerXYZ;
        bool mRotationSpaceForLimitOnly = false;
        bool mQuaternionInterpolate = false;
        int mPivotState = 1;
    };

    explicit KOzaNodeProperties(KOzaNode& owner);

    KOzaNode* GetKOzaNode();
    bool PlugNotify(ozaplugins_200602_KBaselib::KPlugCallstack* callstack,
                    ozaplugins_200602_KBaselib::kPlugAction action, KPlug* plug, int index, KPlug* other,
                    ozaplugins_200602_KBaselib::kConnectionType type, KPlug* extra) override;

    /// The text of a value, null for one without text.
    const char* RotationOrderAsString(ERotationOrder order);
    const char* InheritTypeAsString(ETransformInheritType type);

    // In the order of the property list. The local translation, rotation and scaling and "Visibility" follow
    // them there; these are animated and no members.

    K_DECLARE_PROPERTY(bool, QuaternionInterpolate)
    K_DECLARE_PROPERTY(KgeTVector, RotationOffset)
    K_DECLARE_PROPERTY(KgeTVector, RotationPivot)
    K_DECLARE_PROPERTY(KgeTVector, RotationPivotUpdateOffset)
    K_DECLARE_PROPERTY(KgeTVector, ScalingOffset)
    K_DECLARE_PROPERTY(KgeTVector, ScalingPivot)
    K_DECLARE_PROPERTY(KgeTVector, ScalingPivotUpdateOffset)
    K_DECLARE_PROPERTY(bool, TranslationActive)
    K_DECLARE_PROPERTY(KgeTVector, TranslationMin)
    K_DECLARE_PROPERTY(KgeTVector, TranslationMax)
    K_DECLARE_PROPERTY(bool, TranslationMinX)
    K_DECLARE_PROPERTY(bool, TranslationMinY)
    K_DECLARE_PROPERTY(bool, TranslationMinZ)
    K_DECLARE_PROPERTY(bool, TranslationMaxX)
    K_DECLARE_PROPERTY(bool, TranslationMaxY)
    K_DECLARE_PROPERTY(bool, TranslationMaxZ)
    K_DECLARE_PROPERTY(ERotationOrder, RotationOrder)
    K_DECLARE_PROPERTY(bool, RotationSpaceForLimitOnly)
    K_DECLARE_PROPERTY(double, RotationStiffnessX)
    K_DECLARE_PROPERTY(double, RotationStiffnessY)
    K_DECLARE_PROPERTY(double, RotationStiffnessZ)
    K_DECLARE_PROPERTY(double, AxisLen)
    K_DECLARE_PROPERTY(KgeTVector, PreRotation)
    K_DECLARE_PROPERTY(KgeTVector, PostRotation)
    K_DECLARE_PROPERTY(bool, RotationActive)
    K_DECLARE_PROPERTY(KgeTVector, RotationMin)
    K_DECLARE_PROPERTY(KgeTVector, RotationMax)
    K_DECLARE_PROPERTY(bool, RotationMinX)
    K_DECLARE_PROPERTY(bool, RotationMinY)
    K_DECLARE_PROPERTY(bool, RotationMinZ)
    K_DECLARE_PROPERTY(bool, RotationMaxX)
    K_DECLARE_PROPERTY(bool, RotationMaxY)
    K_DECLARE_PROPERTY(bool, RotationMaxZ)
    K_DECLARE_PROPERTY(ETransformInheritType, InheritType)
    K_DECLARE_PROPERTY(bool, ScalingActive)
    K_DECLARE_PROPERTY(KgeTVector, ScalingMin)
    K_DECLARE_PROPERTY(KgeTVector, ScalingMax)
    K_DECLARE_PROPERTY(bool, ScalingMinX)
    K_DECLARE_PROPERTY(bool, ScalingMinY)
    K_DECLARE_PROPERTY(bool, ScalingMinZ)
    K_DECLARE_PROPERTY(bool, ScalingMaxX)
    K_DECLARE_PROPERTY(bool, ScalingMaxY)
    K_DECLARE_PROPERTY(bool, ScalingMaxZ)
    K_DECLARE_PROPERTY(KgeTVector, GeometricTranslation)
    K_DECLARE_PROPERTY(KgeTVector, GeometricRotation)
    K_DECLARE_PROPERTY(KgeTVector, GeometricScaling)
    K_DECLARE_PROPERTY(double, MinDampRangeX)
    K_DECLARE_PROPERTY(double, MinDampRangeY)
    K_DECLARE_PROPERTY(double, MinDampRangeZ)
    K_DECLARE_PROPERTY(double, MaxDampRangeX)
    K_DECLARE_PROPERTY(double, MaxDampRangeY)
    K_DECLARE_PROPERTY(double, MaxDampRangeZ)
    K_DECLARE_PROPERTY(double, MinDampStrengthX)
    K_DECLARE_PROPERTY(double, MinDampStrengthY)
    K_DECLARE_PROPERTY(double, MinDampStrengthZ)
    K_DECLARE_PROPERTY(double, MaxDampStrengthX)
    K_DECLARE_PROPERTY(double, MaxDampStrengthY)
    K_DECLARE_PROPERTY(double, MaxDampStrengthZ)
    K_DECLARE_PROPERTY(double, PreferedAngleX)
    K_DECLARE_PROPERTY(double, PreferedAngleY)
    K_DECLARE_PROPERTY(double, PreferedAngleZ)

    /// The node that this one looks at, and the one above it; the first of each counts.
    ozaplugins_200602_KBaselib::KPropertyObjectList LookAtProperty;
    ozaplugins_200602_KBaselib::KPropertyObjectList UpVectorProperty;
    bool LookAtPropertySet(int index, KObject* object) { return LookAtProperty.SetAt(index, object); }
    KObject* LookAtPropertyGet(int index) { return LookAtProperty.GetAt(index); }
    bool UpVectorPropertySet(int index, KObject* object) { return UpVectorProperty.SetAt(index, object); }
    KObject* UpVectorPropertyGet(int index) { return UpVectorProperty.GetAt(index); }

    K_DECLARE_PROPERTY(bool, Show)
    K_DECLARE_PROPERTY(bool, NegativePercentShapeSupport)

    // Pivot sets (0 the source set, 1 the destination set) and the evaluation transform. Most nodes never
    // change theirs: they exist from the first write on, and read as new ones before it.

    bool HasPivot(int set) const { return mPivots[set] != nullptr; }
    bool HasTransform() const { return mTransform != nullptr; }
    const KOzaPivot& ReadPivot(int set) const;
    KOzaPivot& GetPivot(int set);
    const KKVTransform& ReadTransform() const;
    KKVTransform& GetTransform();
    /// Both sets and the transform, limits included.
    void CopyPivotsFrom(const KOzaNodeProperties& source);
    /// The set becomes a new one; the transform does not hear of it.
    void ResetPivot(int set) { mPivots[set].reset(); }
    /// Both sets and the transform, limits included, become new ones, and so do the properties that files
    /// store for them.
    void ResetPivots();

private:
    std::unique_ptr<KOzaPivot> mPivots[2];
    std::unique_ptr<KKVTransform> mTransform;
};

/// Exact, w included.
inline bool operator!=(const KgeTVector& a, const KOzaVector4& b) {
    return !(a.x == b[0] && a.y == b[1] && a.z == b[2] && a.w == b[3]);
}

} // namespace ozaplugins_200602
