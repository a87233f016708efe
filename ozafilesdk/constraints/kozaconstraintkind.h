#pragma once

#include "kobject/kpropertytable.h"
#include "ozafilesdk/constraints/kozaconstraint.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KPropertyRow;

/// What the property handlers of all constraints but characters have in common.
class KOzaConstraintKindProperties : public KOzaConstraintProperty {
public:
    K_DECLARE_PROPERTY(bool, Active)
    K_DECLARE_PROPERTY(bool, Lock)
    KPropertyObjectList Source;

protected:
    using KOzaConstraintProperty::KOzaConstraintProperty;
};

/// Reads and writes a property of the handler. Nobody hears of it.
#define K_CONSTRAINT_SETTING(Type, Name)                                                                     \
    void Set##Name(Type value) { this->mProperties->Name.SetStoredValue(value); }                            \
    Type Get##Name() { return this->mProperties->Name.Get(); }

/// The constraints of one type, with their property handler.
template <typename Properties, EOzaConstraintType Type> class KOzaConstraintKind : public KOzaConstraint {
public:
    KOzaConstraintKind(KOzaSdkManager& manager, const char* name)
        : KOzaConstraint(manager, name), mProperties(new Properties(*this)) {
        Init();
        mProperties->SetObjectName(name);
        PublishProperties();
    }
    ~KOzaConstraintKind() override { mProperties->Destroy(); }
    KOzaConstraintKind& operator=(const KOzaConstraintKind&) = delete;

    static int GetClassID() { return Properties::ClassId; }
    EConstraintType GetConstraintType() const override { return Type; }
    Properties* GetPropertyHandler() override { return mProperties; }
    void Destruct() override { mProperties->Destruct(); }

    K_CONSTRAINT_SETTING(bool, Active)
    K_CONSTRAINT_SETTING(bool, Lock)

protected:
    KPropertyObjectList* GetSourceList() override { return &mProperties->Source; }

    Properties* const mProperties;
};

/// What the source of a type defines: K_DEFINE_CONSTRAINT(Aim) for KOzaConstraintAim.
#define K_DEFINE_CONSTRAINT(Kind)                                                                            \
    K_DEFINE_CLASS(KOzaConstraint##Kind##Properties, KOzaConstraintProperty)                                 \
    KOzaConstraint##Kind* KOzaSdkManager::AllocateKOzaConstraint##Kind(const char* name) {                   \
        return name ? new KOzaConstraint##Kind(*this, name) : nullptr;                                       \
    }

} // namespace ozaplugins_200602
