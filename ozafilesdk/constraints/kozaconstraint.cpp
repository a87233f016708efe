/*
 * Maps constraint types to class ids and names, and implements what constraints of different types
 * share, with the manager's and the entity's access to them. A lookup by type goes through the
 * table to a class id, which selects among the connected objects; a cast then yields the
 * constraint or null. Derived classes supply their lists and property names, and the setters here
 * write through these. SetEntity keeps the constraint and its entity pointing at each other.
 */
#include "ozafilesdk/constraints/kozaconstraint.h"

#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/constraints/kozaconstraintaim.h"
#include "ozafilesdk/constraints/kozaconstraintparent.h"
#include "ozafilesdk/constraints/kozaconstraintposition.h"
#include "ozafilesdk/constraints/kozaconstraintsinglechainik.h"
#include "ozafilesdk/nodes/kozaentity.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// By type, from 1.
constexpr struct {
    const char* Name;
    // Kept as a function, so the id is read when it is asked for and not when the table is built.
    int (*GetClassID)();
} kTypes[] = {
    {"Position From Positions", KOzaConstraintPosition::GetClassID},
    {"Rotation From Rotations", KOzaConstraintRotation::GetClassID},
    {"Scale From Scales", KOzaConstraintScale::GetClassID},
    {"Parent-Child", KOzaConstraintParent::GetClassID},
    {"Single Chain IK", KOzaConstraintSingleChainIK::GetClassID},
    {"Aim", KOzaConstraintAim::GetClassID},
    {"Character", KOzaCharacter::GetClassID},
};

/// Deformers stand in the same lists.
KOzaConstraint* AsConstraint(KOzaObject* object) { return dynamic_cast<KOzaConstraint*>(object); }

} // namespace

// Types.

bool IsConstraintTypeValid(EOzaConstraintType type) {
    // Guards the index into the table, so the enum and the rows must keep the same order and
    // extent: type 1 reads row 0, type 7 reads row 6.
    return type >= eConstraintPosition && type <= eConstraintCharacter;
}

int GetConstraintClassIdFromType(EOzaConstraintType type) {
    return IsConstraintTypeValid(type) ? kTypes[type - 1].GetClassID() : -1;
}

const char* GetConstraintTypeName(EOzaConstraintType type) {
    return IsConstraintTypeValid(type) ? kTypes[type - 1].Name : nullptr;
}

KString KOzaConstraint::GetTypeName() { return GetConstraintTypeName(GetConstraintType()); }

KStringList KOzaConstraint::GetTypeFlags() {
    KStringList flags;
    flags.Add("");
    return flags;
}

// Life.

KOzaConstraint& KOzaConstraint::operator=(const KOzaConstraint& other) {
    // Only the base part is copied; this constraint keeps its own entity, error state and sources.
    KOzaTakeNodeContainer::operator=(other);
    return *this;
}

bool KOzaConstraint::SetEntity(KOzaEntity* entity) {
    if (entity == mEntity)
        return true;
    // Registering with the new entity comes first, so a refusal returns while the old entity is
    // still fully connected.
    if (entity && !entity->AddReferrer(this))
        return false;
    if (mEntity) {
        mEntity->RemoveReferrer(this);
        mEntity->RemoveConstraint(this);
    }
    mEntity = entity;
    if (mEntity) {
        mEntity->AddConstraint(this);
    }
    return true;
}

// Forgets the entity without calling back into it, since it is already being destroyed.
void KOzaConstraint::ObjectDestroyed(KOzaManaged&) { mEntity = nullptr; }

// Properties.

void KOzaConstraint::AddChannels(KOzaTakeNode* takeNode) { CreateChannelsOfHandler(takeNode); }

void KOzaConstraint::SetAnimatedValue(KProperty* property, const double* components) {
    KPlugWatch watch(property);
    // Setting the value may have effects that end the property's life, so the watch is asked
    // before the property is passed on. The order of the conditions matters: a null property is
    // never written, and a failed write reports no change.
    if (property && property->SetDoubleBuffer(components) && watch.IsAlive())
        PropertyDefaultValueChanged(property);
}

double KOzaConstraint::GetNumber(KProperty* property, double missing) {
    return property ? property->AsDouble() : missing;
}

KOzaVector4 KOzaConstraint::GetVector(KProperty* property, const KOzaVector4& missing) {
    double components[4] = {};
    if (!property || !property->AsDoubleBuffer(components))
        return missing;
    // The fourth component is fixed at 1 whatever the property holds: a stored (0, 90, 0) comes
    // back as (0, 90, 0, 1).
    return {components[0], components[1], components[2], 1};
}

void KOzaConstraint::SetWeight(double weight) { SetNumber(FindProperty("Weight"), weight); }

void KOzaConstraint::SetOnlyObject(KPropertyObjectList& list, KOzaObject* object) {
    // Null leaves the present entry in place, so this cannot be used to empty the list.
    if (object && object->GetPropertyHandler())
        list.SetAt(0, object->GetPropertyHandler());
}

KOzaObject* KOzaConstraint::GetOnlyObject(KPropertyObjectList& list) {
    return GetKOzaObjectOf(list.GetAt(0));
}

void KOzaConstraint::SetConstrainedObject(KOzaObject* object) {
    if (KPropertyObjectList* list = GetConstrainedObjectList())
        SetOnlyObject(*list, object);
}

KOzaObject* KOzaConstraint::GetConstrainedObject() {
    KPropertyObjectList* list = GetConstrainedObjectList();
    return list ? GetOnlyObject(*list) : nullptr;
}

// What the manager does with constraints.

KOzaConstraint* KOzaSdkManager::CreateKOzaConstraint(const char* name, EOzaConstraintType type) {
    const KString fullName = PrefixName("Constraint::", name);
    KOzaConstraint* constraint = nullptr;
    switch (type) {
    case eConstraintPosition:
        constraint = AllocateKOzaConstraintPosition(fullName);
        break;
    case eConstraintRotation:
        constraint = AllocateKOzaConstraintRotation(fullName);
        break;
    case eConstraintScale:
        constraint = AllocateKOzaConstraintScale(fullName);
        break;
    case eConstraintParent:
        constraint = AllocateKOzaConstraintParent(fullName);
        break;
    case eConstraintSingleChainIK:
        constraint = AllocateKOzaConstraintSingleChainIK(fullName);
        break;
    case eConstraintAim:
        constraint = AllocateKOzaConstraintAim(fullName);
        break;
    // A character ends up here as well, although its type is valid, and the caller gets null just
    // as for an unknown type.
    default:
        break;
    }
    if (constraint)
        AdoptConnected(*constraint);
    return constraint;
}

bool KOzaSdkManager::DestroyKOzaConstraint(KOzaConstraint* constraint) {
    return DestroyConnected(constraint);
}

int KOzaSdkManager::GetKOzaConstraintCount() { return mObjects->GetSrcCount(KOzaConstraint::GetClassID()); }

int KOzaSdkManager::GetKOzaConstraintCount(EOzaConstraintType type) {
    // An invalid type counts as 0, so the id -1 never reaches the connections.
    return IsConstraintTypeValid(type) ? mObjects->GetSrcCount(GetConstraintClassIdFromType(type)) : 0;
}

KOzaConstraint* KOzaSdkManager::GetKOzaConstraint(int index, EOzaConstraintType type) {
    return AsConstraint(GetConnected(index, GetConstraintClassIdFromType(type)));
}

// What the register of a scene does with them.

bool KOzaEntity::AddConstraint(KOzaConstraint* constraint) { return Connect(constraint); }
bool KOzaEntity::RemoveConstraint(KOzaConstraint* constraint) {
    return Disconnect(constraint, eConstraintNotFound);
}

int KOzaEntity::GetConstraintCount() { return GetConnectedCount(KOzaConstraint::GetClassID()); }
int KOzaEntity::GetConstraintCount(EOzaConstraintType type) {
    return GetConnectedCount(GetConstraintClassIdFromType(type));
}

KOzaConstraint* KOzaEntity::GetConstraint(int index) {
    // Uses the same class id as GetConstraintCount(), so the index runs over constraints of mixed
    // types.
    return AsConstraint(GetConnected(index, KOzaConstraint::GetClassID()));
}
KOzaConstraint* KOzaEntity::GetConstraint(int index, EOzaConstraintType type) {
    return AsConstraint(GetConnected(index, GetConstraintClassIdFromType(type)));
}
KOzaConstraint* KOzaEntity::GetConstraint(const char* name) {
    return AsConstraint(FindConnected(name, KOzaConstraint::GetClassID()));
}

} // namespace ozaplugins_200602
