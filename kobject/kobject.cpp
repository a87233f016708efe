/*
 * Carries an object from construction to destruction and handles its flags, selection, entity,
 * children, connections and listeners. Changes are told to the entity and to listeners while they
 * happen, and a handler may end the object. Code that goes on after such a call therefore holds a
 * KPlugWatch and asks it before touching the object again. Teardown runs in a fixed order: tell
 * the entity, cut the connections, leave the world, then drop the properties.
 */
#include "kobject/kobject.h"

#include "kobject/kentity.h"
#include "kobject/kplugbackup.h"
#include "kobject/kworld.h"

#include <algorithm>
#include <cstring>

namespace ozaplugins_200602_KBaselib {

constinit KClassDefinition KObject::ClassDefinition(KObject::ClassId, "KObject", &KPlug::ClassDefinition);
constinit int KObject::ClassId = 1;
constinit int KObject::GlobalSelectOrderId = 1;

const HdlKObject NullHandle;
const HdlKObject HdlNull;

namespace {

constinit bool gProjectEmpty = true;
constinit bool gProjectModified = false;

} // namespace

bool Object_GetProjectEmpty() { return gProjectEmpty; }
void Object_SetProjectEmpty(bool empty) { gProjectEmpty = empty; }
bool Object_GetProjectModified() { return gProjectModified; }

void Object_SetProjectModified(bool modified) {
    gProjectModified = modified;
    if (modified)
        gProjectEmpty = false;
}

// Life cycle.

// A hundred thousand objects should not each have room for properties that they will not get.
constexpr int kPropertiesPerBlock = 2;

KObject::KObject() : mProperties(kPropertiesPerBlock) {}

KObject::KObject(const char* fullName, KEntity* entity) : KObject() {
    KObject::SetObjectFullName(fullName);
    // The name is set first, so the entity finds it in place when the object connects.
    if (entity)
        entity->ConnectSrc(this);
}

KObject::~KObject() {
    DestructOnce();
    // What was added in the meantime has no other owner.
    KObject::DestructProperties();
    delete mListeners;
    delete mReplacements;
    ForgetPropertyIndex();
    for (NameField field : {&KObject::mName, &KObject::mOriginalName, &KObject::mPrefix,
                            &KObject::mOriginalPrefix, &KObject::mFullName})
        delete (this->*field);
    KObject::ClearStates();
}

void* KObject::IQuery(unsigned long interfaceId, int request) {
    // The answer is a KObject pointer turned into void*, so the caller must cast it back to
    // KObject and to no other base.
    return interfaceId == kInterfaceKObject ? this : KPlug::IQuery(interfaceId, request);
}

void KObject::Construct(KWorld* world) {
    if (world)
        world->RegisterObject(this);
}

void KObject::Destruct() {
    // The caller still has the object, so a handler that hears of its end must not destroy it now.
    const bool deletable = HasPlugFlags(kDeletable);
    ModifyPlugFlags(kDeletable, false);
    SetObjectStatusFlag(kBeingDestructed, true);
    // The entity hears of the end while the object still has its connections and properties.
    if (GetEntity())
        EntityNotify(kEntityObjectDestruct, nullptr, nullptr, -1);
    DisconnectAll();

    // Properties give their identifiers back to the world, so they leave it first.
    WorldDetach();
    DestructProperties();
    KPlug::Destruct();
    // Puts the flag back only if it was set on entry; kBeingDestructed stays set.
    ModifyPlugFlags(kDeletable, deletable);
}

void KObject::SystemAttach() {}

void KObject::SystemDetach() {
    if (GetEntity())
        SetSelectFlag(mSelectFlags & ~kSelected);
    KPlug::SystemDetach();
}

void KObject::WorldDetach() {
    if (mWorld)
        mWorld->UnregisterObject(this);
}

void KObject::ResetToDefault() { SetSelectFlag(mSelectFlags & ~kSelected); }

KObject* KObject::ObjectClone(const char*, bool, bool) { return nullptr; }

// Flags.

void KObject::RecursiveSetObjectFlag(std::uint32_t flags, bool set) {
    set ? EnableObjectFlags(flags) : DisableObjectFlags(flags);
    // The change runs down only through children of the class that takes its prefix from this
    // object. With K_CLASS_ANY it ends here.
    const int prefixClassId = GetPrefixClassId();
    if (prefixClassId == K_CLASS_ANY)
        return;
    for (KObject* child : GetSources<KObject>(prefixClassId))
        child->RecursiveSetObjectFlag(flags, set);
}

void KObject::SetObjectStatusFlag(std::uint32_t flags, bool set) {
    mStatusFlags = set ? mStatusFlags | flags : mStatusFlags & ~flags;
}

// Selection and entity.

bool KObject::SetSelectFlag(int flags) {
    // Holds the bits that differ. Going from kSelected (1) to kSelected | kMarked (3) gives 2: the
    // selection bit is unchanged, so kEntitySelectedAgain is sent, followed by kEntityMarkSet.
    const int changed = flags ^ mSelectFlags;
    mSelectFlags = flags;

    KPlugWatch watch(this);
    const auto notify = [&](kEntityEventType event, kPlugAction action) {
        EntityNotify(event, nullptr, nullptr, -1);
        if (watch.IsAlive())
            PlugStateNotify(nullptr, action, this, nullptr, nullptr, 0);
    };
    // Any change of flags on a selected object moves it to the end of the order; setting the same
    // flags again does not, though it is still announced. The counter is raised before use, so the
    // first selection gets 2 and 0 remains for objects that were never selected.
    if ((flags & kSelected) && changed)
        mSelectOrder = ++GlobalSelectOrderId;
    if ((changed & kSelected) && (flags & kSelected))
        notify(kEntitySelected, kPlugSelected);
    else if (changed & kSelected)
        notify(kEntityUnselected, kPlugUnselected);
    else if (flags & kSelected)
        notify(kEntitySelectedAgain, kPlugSelectedAgain);

    if ((changed & kMarked) && watch.IsAlive())
        EntityNotify(flags & kMarked ? kEntityMarkSet : kEntityMarkCleared, nullptr, nullptr, -1);
    // Reads only a local, so the answer holds even if a handler has ended the object.
    return changed != 0;
}

void KObject::HardSelect() {
    KPlugWatch watch(this);
    SetSelectFlag(mSelectFlags | kSelected);
    if (watch.IsAlive())
        EntityNotify(kEntityHardSelect, nullptr, nullptr, -1);
}

// The cast relies on EntitySet, which takes nothing but a KEntity.
KEntity* KObject::GetEntity() const { return static_cast<KEntity*>(mEntity.Get()); }

void KObject::EntitySet(KEntity* entity) { mEntity = HdlKObject(entity); }

void KObject::Focus() {
    if (KEntity* entity = GetEntity())
        entity->SetFocus(HdlKObject(this));
}

bool KObject::IsFocused() {
    KEntity* entity = GetEntity();
    return entity && entity->GetFocus().Get() == this;
}

bool KObject::IsPartOfEntity(KEntity* entity) {
    // No entity means no restriction, so every object passes. Otherwise the walk climbs from
    // entity to entity: an object in A, where A lies in B, is part of both. The object itself is
    // not compared.
    if (!entity)
        return true;
    KEntity* own = GetEntity();
    while (own && own != entity)
        own = own->GetEntity();
    return own != nullptr;
}

bool KObject::IsOrphan() { return GetDstCount() == 0 || (GetDstCount() == 1 && GetDst(0) == GetEntity()); }

// Children and parents.

void KObject::ClearChildren() { DisconnectAllSrc(ClassId); }

void KObject::ObjectDestroyChildren() {
    // Each child is cut off before it is destroyed. Cutting may already end it, for instance
    // through a handler, so the watch decides whether Destroy is still due.
    for (KObject* child : GetSourcesFromLast<KObject>()) {
        KPlugWatch watch(child);
        DisconnectSrc(child);
        if (watch.IsAlive())
            child->Destroy();
    }
}

void KObject::ObjectDetachParents() { DisconnectAllDst(ClassId); }

int KObject::ObjectFindIndex(KObject* child) {
    int index = 0;
    for (int i = 0; i < GetSrcCount(); ++i) {
        if (GetSrc(i) == child)
            return index;
        // Only sources that are objects count. With an object, a plain plug and another object as
        // sources, the last has index 1, not 2.
        index += GetSrc(i)->Is(ClassId);
    }
    return -1;
}

KObject* KObject::FindByName(const char* name, kObjectSetFindType findType, int classId) {
    // Other kinds of search find nothing. The name goes straight to strcmp, so it must not be
    // null; among equal names the first child wins.
    if (findType != kFindName && findType != kFindFullName)
        return nullptr;
    for (KObject* child : GetSources<KObject>(classId)) {
        if (std::strcmp(findType == kFindName ? child->GetObjectName() : child->GetObjectFullName(), name) ==
            0)
            return child;
    }
    return nullptr;
}

bool KStackItem::Contains(const KStackItem* stack, const KObject* object) {
    // Follows the chain from the latest step back to the first; an empty chain contains nothing.
    while (stack && stack->Object != object)
        stack = stack->Previous;
    return stack != nullptr;
}

// The direction is a set of bits, and one match on either side is enough. The link to the entity
// counts as a destination here, unlike in IsInState.
bool KObject::HasConnection(KPlug::kDirection direction) {
    const auto hasConnection = [direction](const KPlug* plug) {
        return ((direction & kDirectionSrc) && plug->GetSrcCount() > 0) ||
               ((direction & kDirectionDst) && plug->GetDstCount() > 0);
    };
    for (int i = 0; i < GetPropertyCount(); ++i) {
        if (hasConnection(GetProperty(i)))
            return true;
    }
    return hasConnection(this);
}

bool KObject::IsInState(kPlugState state) {
    // One destination is tolerated when the object has an entity, since membership takes up one.
    // States other than kPlugUnconnected are answered with false.
    if (state != kPlugUnconnected || GetSrcCount() > 0 || GetDstCount() > 1 ||
        (GetDstCount() == 1 && !GetEntity()))
        return false;
    for (int i = 0; i < GetPropertyCount(); ++i) {
        if (GetProperty(i)->GetSrcCount() > 0 || GetProperty(i)->GetDstCount() > 0)
            return false;
    }
    return true;
}

void KObject::DisconnectAll() {
    KPlugWatch watch(this);
    int index = GetPropertyCount() - 1;
    while (index >= 0) {
        if (KProperty* property = GetProperty(index); property->HasExtras())
            DisconnectProperty(property);
        if (!watch.IsAlive())
            return;
        // Disconnecting may shorten the list, so the index is clamped before it steps down. If it
        // was 5 and only 3 properties are left, the next one is 2; with none gone it is 4.
        index = std::min(index, GetPropertyCount()) - 1;
    }

    DisconnectAllSrc();
    // The entity is passed as the exception, so the object remains its member.
    if (watch.IsAlive())
        DisconnectAllOf(kDstSide, nullptr, GetEntity());
}

// Connections on record.

void KObject::BackupConnections() {
    // There may be no record even after this call, hence the check. The object and its properties
    // then share one record.
    AllocConnections();
    if (!GetBackupConnections())
        return;
    KPlug::BackupConnections(GetBackupConnections(), true);
    for (int i = 0; i < GetPropertyCount(); ++i)
        GetProperty(i)->BackupConnections(GetBackupConnections(), false);
}

void KObject::RestoreConnections() {
    if (GetBackupConnections())
        KPlug::RestoreConnections(GetBackupConnections());
}

// Listeners.

bool KObject::Register(ICallback* callback, KEventHandler handler) {
    // The list is made for the first listener and deleted with the last, so objects without
    // listeners carry only a null pointer.
    if (!mListeners)
        mListeners = new RegisterEntryList;
    return mListeners && mListeners->Add(callback, handler, RegisterEntryList::kAllEvents);
}

bool KObject::Unregister(ICallback* callback, KEventHandler handler) {
    if (!mListeners)
        return true;
    mListeners->Remove(callback, handler);
    if (mListeners->GetCount() == 0) {
        delete mListeners;
        mListeners = nullptr;
    }
    return true;
}

int KObject::GetComponentClassId() {
    // Looked up by name once and kept for the rest of the run, so the class should be known before
    // the first call.
    static const int classId = KPlug_GetClassId("KComponent");
    return classId;
}

} // namespace ozaplugins_200602_KBaselib
