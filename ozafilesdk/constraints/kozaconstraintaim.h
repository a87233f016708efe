#pragma once

#include "ozafilesdk/constraints/kozaconstraintkind.h"

namespace ozaplugins_200602 {

/// Where the up vector of an aiming object is kept: KOzaConstraintAim::EAimConstraintWoldUpType.
enum EOzaAimWorldUpType : int {
    eAimSceneUp = 0,
    eAimObjectUp = 1,
    eAimObjectRotationUp = 2,
    eAimVector = 3,
    eAimNone = 4,
};

class KOzaConstraintAimProperties : public KOzaConstraintKindProperties {
    K_DECLARE_CLASS(KOzaConstraintAimProperties, KOzaConstraintKindProperties)
public:
    explicit KOzaConstraintAimProperties(KOzaTakeNodeContainer& owner);

    KPropertyObjectList ConstrainedObject;
    KPropertyObjectList WorldUpObject;
    K_DECLARE_PROPERTY(EOzaAimWorldUpType, WorldUpType)
    K_DECLARE_PROPERTY(bool, AffectX)
    K_DECLARE_PROPERTY(bool, AffectY)
    K_DECLARE_PROPERTY(bool, AffectZ)

    const char* WorldUpTypeAsString(EOzaAimWorldUpType type);
};

/// Turns an object so that its aim vector points at the sources and its up vector to the world's up side.
class KOzaConstraintAim : public KOzaConstraintKind<KOzaConstraintAimProperties, eConstraintAim> {
public:
    using EAimConstraintWoldUpType = EOzaAimWorldUpType;
    using KOzaConstraintKind::KOzaConstraintKind;

    K_CONSTRAINT_SETTING(bool, AffectX)
    K_CONSTRAINT_SETTING(bool, AffectY)
    K_CONSTRAINT_SETTING(bool, AffectZ)

    /// Files may hold other values, which are kept.
    K_CONSTRAINT_SETTING(EAimConstraintWoldUpType, WorldUpType)
    void SetWorldUpObject(KOzaObject* object) { SetOnlyObject(mProperties->WorldUpObject, object); }
    KOzaObject* GetWorldUpObject() { return GetOnlyObject(mProperties->WorldUpObject); }

    // Vectors and offset are animated values: what is set also becomes the value of the curves in the current
    // and the default take. Keys stay.

    void SetWorldUpVector(const KOzaVector4& vector) { SetVector(FindProperty("WorldUpVector"), vector); }
    KOzaVector4 GetWorldUpVector() { return GetVector(FindProperty("WorldUpVector"), {0, 1, 0, 1}); }
    void SetUpVector(const KOzaVector4& vector) { SetVector(FindProperty("UpVector"), vector); }
    KOzaVector4 GetUpVector() { return GetVector(FindProperty("UpVector"), {0, 1, 0, 1}); }
    void SetAimVector(const KOzaVector4& vector) { SetVector(FindProperty("AimVector"), vector); }
    KOzaVector4 GetAimVector() { return GetVector(FindProperty("AimVector"), {1, 0, 0, 1}); }

    /// A rotation in degrees.
    void SetOffset(const KOzaVector4& offset) override { SetVector(FindProperty("RotationOffset"), offset); }
    KOzaVector4 GetOffset() { return GetVector(FindProperty("RotationOffset"), {0, 1, 0, 1}); }

protected:
    KPropertyObjectList* GetConstrainedObjectList() override { return &mProperties->ConstrainedObject; }
};

} // namespace ozaplugins_200602
