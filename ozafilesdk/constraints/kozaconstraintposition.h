#pragma once

#include "ozafilesdk/constraints/kozaconstraintkind.h"

namespace ozaplugins_200602 {

/// What the property handlers of position, rotation and scale constraints have in common.
class KOzaConstraintChannelProperties : public KOzaConstraintKindProperties {
public:
    KPropertyObjectList ConstrainedObject;
    K_DECLARE_PROPERTY(bool, AffectX)
    K_DECLARE_PROPERTY(bool, AffectY)
    K_DECLARE_PROPERTY(bool, AffectZ)

    /// "Translation", "Rotation" or "Scaling".
    const char* GetOffsetName() const { return mOffset.Info.Name; }

protected:
    KOzaConstraintChannelProperties(KOzaTakeNodeContainer& owner, const KPropertyRow& offset);

private:
    const KPropertyRow& mOffset;
};

#define K_CONSTRAINT_CHANNEL_PROPERTIES(Kind)                                                                \
    class KOzaConstraint##Kind##Properties : public KOzaConstraintChannelProperties {                        \
        K_DECLARE_CLASS(KOzaConstraint##Kind##Properties, KOzaConstraintChannelProperties)                   \
    public:                                                                                                  \
        explicit KOzaConstraint##Kind##Properties(KOzaTakeNodeContainer& owner);                             \
    };
K_CONSTRAINT_CHANNEL_PROPERTIES(Position)
K_CONSTRAINT_CHANNEL_PROPERTIES(Rotation)
K_CONSTRAINT_CHANNEL_PROPERTIES(Scale)
#undef K_CONSTRAINT_CHANNEL_PROPERTIES

/// Drives the translation, the rotation or the scaling of an object by that of its sources, on some axes.
template <typename Properties, EOzaConstraintType Type>
class KOzaConstraintChannel : public KOzaConstraintKind<Properties, Type> {
public:
    using KOzaConstraintKind<Properties, Type>::KOzaConstraintKind;

    K_CONSTRAINT_SETTING(bool, AffectX)
    K_CONSTRAINT_SETTING(bool, AffectY)
    K_CONSTRAINT_SETTING(bool, AffectZ)

    /// Added to the blend of the sources: degrees for a rotation, and for a scaling too (0, 0, 0) at first.
    void SetOffset(const KOzaVector4& offset) override { this->SetVector(FindOffset(), offset); }
    KOzaVector4 GetOffset() { return this->GetVector(FindOffset(), {0, 1, 0, 1}); }

protected:
    KPropertyObjectList* GetConstrainedObjectList() override { return &this->mProperties->ConstrainedObject; }

private:
    KProperty* FindOffset() { return this->FindProperty(this->mProperties->GetOffsetName()); }
};

class KOzaConstraintPosition
    : public KOzaConstraintChannel<KOzaConstraintPositionProperties, eConstraintPosition> {
public:
    using KOzaConstraintChannel::KOzaConstraintChannel;

    /// Ends one use of a source; its weight stays. False for null only.
    bool RemoveConstraintSource(KOzaObject* source);
    /// False for an index without object.
    bool RemoveConstraintSource(int index);
};

class KOzaConstraintRotation
    : public KOzaConstraintChannel<KOzaConstraintRotationProperties, eConstraintRotation> {
public:
    using KOzaConstraintChannel::KOzaConstraintChannel;
};

class KOzaConstraintScale : public KOzaConstraintChannel<KOzaConstraintScaleProperties, eConstraintScale> {
public:
    using KOzaConstraintChannel::KOzaConstraintChannel;
};

} // namespace ozaplugins_200602
