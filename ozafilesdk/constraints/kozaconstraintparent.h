#pragma once

#include "ozafilesdk/constraints/kozaconstraintkind.h"

namespace ozaplugins_200602 {

class KOzaConstraintParentProperties : public KOzaConstraintKindProperties {
    K_DECLARE_CLASS(KOzaConstraintParentProperties, KOzaConstraintKindProperties)
public:
    explicit KOzaConstraintParentProperties(KOzaTakeNodeContainer& owner);

    KPropertyObjectList ConstrainedObject;
    K_DECLARE_PROPERTY(bool, AffectTranslationX)
    K_DECLARE_PROPERTY(bool, AffectTranslationY)
    K_DECLARE_PROPERTY(bool, AffectTranslationZ)
    K_DECLARE_PROPERTY(bool, AffectRotationX)
    K_DECLARE_PROPERTY(bool, AffectRotationY)
    K_DECLARE_PROPERTY(bool, AffectRotationZ)
    K_DECLARE_PROPERTY(bool, AffectScalingX)
    K_DECLARE_PROPERTY(bool, AffectScalingY)
    K_DECLARE_PROPERTY(bool, AffectScalingZ)
};

/// Makes an object follow its sources as if it were their child. Each source has its own offsets, which an
/// object that is added again gets back to 0.
class KOzaConstraintParent : public KOzaConstraintKind<KOzaConstraintParentProperties, eConstraintParent> {
public:
    using KOzaConstraintKind::KOzaConstraintKind;

    K_CONSTRAINT_SETTING(bool, AffectTranslationX)
    K_CONSTRAINT_SETTING(bool, AffectTranslationY)
    K_CONSTRAINT_SETTING(bool, AffectTranslationZ)
    K_CONSTRAINT_SETTING(bool, AffectRotationX)
    K_CONSTRAINT_SETTING(bool, AffectRotationY)
    K_CONSTRAINT_SETTING(bool, AffectRotationZ)

    // Degrees for the rotation. What is no source has the offset (0, 0, 0), and keeps it.

    void SetTranslationOffset(KOzaObject* source, const KOzaVector4& offset) {
        SetVector(FindSourceProperty(source, eSourceTranslationOffset), offset);
    }
    KOzaVector4 GetTranslationOffset(KOzaObject* source) {
        return GetVector(FindSourceProperty(source, eSourceTranslationOffset), {0, 0, 0, 1});
    }
    virtual void SetRotationOffset(KOzaObject* source, const KOzaVector4& offset) {
        SetVector(FindSourceProperty(source, eSourceRotationOffset), offset);
    }
    KOzaVector4 GetRotationOffset(KOzaObject* source) {
        return GetVector(FindSourceProperty(source, eSourceRotationOffset), {0, 0, 0, 1});
    }

protected:
    KPropertyObjectList* GetConstrainedObjectList() override { return &mProperties->ConstrainedObject; }
    int GetSourceValueCount() const override { return 3; }
};

} // namespace ozaplugins_200602
