#include "kobject/kentity.h"

#include <algorithm>
#include <cstring>

namespace ozaplugins_200602_KBaselib {

K_DEFINE_CLASS(KObjectSet, KQvObject)
K_DEFINE_CLASS(KEntity, KObjectSet)
K_DEFINE_CLASS(KEntityList, KGenericObjectList)

constinit KEvaluateInfo GlobalDisplayEvaluateInfo;

namespace {

constinit bool gDisplayEvaluateInfoInitialised = false;
constinit HdlKEntity gUserEntity;

constexpr int kNameTableHashBits = 10;
constexpr int kNameTableGrowth = 64;

} // namespace

void SetDisplayEvaluateInfo(const KEvaluateInfo* info) {
    GlobalDisplayEvaluateInfo = *info;
    gDisplayEvaluateInfoInitialised = true;
}

bool IsDisplayEvaluateInfoInitialised() { return gDisplayEvaluateInfoInitialised; }

// Object sets.

void KObjectSet::RemoveExactClassId(int classId) {
    KPlugWatch watch(this);
    int index = GetSrcCount() - 1;
    while (index >= 0) {
        if (GetSrc(index)->GetClassId() == classId)
            DisconnectSrcAt(index);
        if (!watch.IsAlive())
            return;
        index = std::min(index, GetSrcCount()) - 1;
    }
}

void KObjectSet::ListObjects(KObjectList& list, int classId) {
    for (int i = 0; i < GetSrcCount(); ++i) {
        KObject* object = Cast(GetSrc(i));
        if (object && (classId == K_CLASS_ANY || object->Is(classId)))
            list.Add(HdlKObject(object));
    }
}

void KObjectSet::ListObjectsOfExactClassId(KObjectList& list, int classId) {
    for (int i = 0; i < GetSrcCount(); ++i) {
        KObject* object = Cast(GetSrc(i));
        if (object && object->GetClassId() == classId)
            list.Add(HdlKObject(object));
    }
}

void KObjectSet::AddObjectList(KObjectList& list) {
    KPlugWatch watch(this, &list);
    const int count = list.GetCount();
    for (int i = 0; watch.IsAlive() && i < count; ++i) {
        if (KObject* object = list[i].Get())
            ConnectSrc(object);
    }
}

// Entities.

KEntity::KEntity() : mNames(new KUniqueNameObjectList(kNameTableHashBits, kNameTableGrowth)) {
    RebuildSelection();
}

void KEntity::Destruct() {
    delete mNames;
    mNames = nullptr;
    KObject::Destruct();

    // A listener that heard of the end may have asked for the selection again.
    DropSelection();
}

HdlKEntity KEntityCreate(const char* name) {
    auto* entity = new KEntity;
    entity->SetObjectFullName(name);
    return HdlKEntity(entity);
}

void KEntity_SetUser(const HdlKEntity& entity) { gUserEntity = entity; }
KEntity* KEntity_GetUser() { return gUserEntity.Get(); }
bool KEntity_Init() { return true; }
bool KEntity_Release() { return true; }

// Members.

bool KEntity::PlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, int index, KPlug* other,
                         kConnectionType type, KPlug* extra) {
    // Events climb from entity to entity, so none may be inside itself.
    if (action == kPlugRequestSrc && plug == this && (IsMember(Cast(other)) || IsInside(other)))
        return false;
    KPlugWatch watch(this, plug, other, extra);
    return KObject::PlugNotify(callstack, action, plug, index, other, type, extra) && watch.IsAlive() &&
           EntityPlugNotify(callstack, action, plug, index, other, type, extra);
}

bool KEntity::ChildrenListNotify(kObjectListEvent event, KObject* child, int) {
    KPlugWatch watch(this, child);
    switch (event) {
    case kListAddBefore:
        if (KEntity* previous = child->GetEntity())
            previous->DisconnectSrc(child);
        if (watch.IsAlive() && !IsInside(child))
            child->EntitySet(this);
        return true;
    case kListRemoveBefore:
        return IsMember(child);
    case kListAdded:
        return EntityNotify(this, kEntityObjectEntered, child, nullptr, -1);
    case kListRemoved:
        EntityNotify(this, kEntityObjectLeft, child, nullptr, -1);
        if (watch.IsAlive() && IsMember(child))
            child->EntitySet(nullptr);
        return true;
    default:
        return true;
    }
}

void KEntity::RecursiveEntityAddCheck(KObject* object, const KStackItem* path) {
    if (!object || object == this || object->IsPartOfEntity(this) || KStackItem::Contains(path, object))
        return;
    KPlugWatch watch(this, object);
    ConnectSrc(object);
    const KStackItem step{object, path};
    for (int i = 0; watch.IsAlive() && object->Is(KObjectSet::ClassId) && i < object->GetSrcCount(); ++i)
        RecursiveEntityAddCheck(Cast(object->GetSrc(i)), &step);
}

void KEntity::RecursiveRemove(KObject* object) {
    // What was a member no longer is when the walk comes back to it on a cycle.
    if (!IsMember(object))
        return;
    KPlugWatch watch(this, object);
    DisconnectSrc(object);
    for (int i = 0; watch.IsAlive() && object->Is(KObjectSet::ClassId) && i < object->GetSrcCount(); ++i)
        RecursiveRemove(Cast(object->GetSrc(i)));
}

// Events of the members.

bool KEntity::EntityNotify(KObject* object, kEntityEventType event, KObject* other, const char* text,
                           int index) {
    KPlugWatch watch(this, object, other);
    if (KEntity* outer = GetEntity())
        outer->EntityNotify(object, event, other, text, index);
    if (watch.IsAlive() && React(object, event, other, text) && watch.IsAlive() &&
        mEntityListeners.GetCount() > 0) {
        KEntityEvent entityEvent(object, event, other, text, index);
        mEntityListeners.Call(nullptr, &entityEvent);
    }
    return true;
}

bool KEntity::React(KObject* object, kEntityEventType event, KObject* other, const char* text) {
    const bool named = IsMember(object) && object->HasObjectFlags(kNamedInEntity);
    switch (event) {
    case kEntityObjectDestruct:
        if (!IsMember(object))
            return object && object->GetEntity();
        DisconnectSrc(object);
        return false;
    case kEntityObjectEntered:
        if (other && other->IsSelected())
            DropSelection();
        if (IsMember(other) && other->GetPrefixClassId() == K_CLASS_ANY)
            AddName(other);
        return true;
    case kEntityObjectLeft: {
        if (other && other->IsSelected())
            DropSelection();

        // Also an object that a stop of the library has made forget its entity.
        const int classId = other ? other->GetPrefixClassId() : K_CLASS_ANY;
        if (other && (classId == K_CLASS_ANY || other->GetDstCount(classId) > 0))
            RemoveName(other);
        return true;
    }
    case kEntityChildConnected:
        if (IsMember(object))
            ReactToNewChild(object, other);
        return true;
    case kEntityChildDisconnected: {
        const KString prefix = object->GetObjectFullPrefixName();
        if (other && !prefix.IsEmpty())
            other->RecursiveNotifyChildPrefixModification(prefix, kPlugPrefixModified);
        return true;
    }
    case kEntitySelected:
        if (mSelection)
            mSelection->ConnectSrc(object);
        return true;
    case kEntityUnselected:
        DropSelection();
        return true;
    case kEntityNameBefore:
        return !IsMember(object) || EntityNotify(object, kEntityRemoveNames, other, text, -1);
    case kEntityNameAfter:
        return !IsMember(object) || EntityNotify(object, kEntityAddNames, other, text, -1);
    case kEntityPrefixBefore:
        if (IsMember(object))
            RecursiveNames(object, kEntityRemoveNames);
        return true;
    case kEntityPrefixAfter:
        if (IsMember(object))
            RecursiveNames(object, kEntityAddNames);
        return true;
    case kEntityRemoveNames:
        if (named)
            RemoveName(object);
        return true;
    case kEntityAddNames:
        if (named)
            AddName(object);
        return true;
    case kEntityChildDisconnectBefore: {
        const int classId = IsMember(other) ? other->GetPrefixClassId() : K_CLASS_ANY;
        if (classId != K_CLASS_ANY && object->Is(classId) && object->HasObjectFlags(kNamedInEntity)) {
            KPlugWatch watch(other);
            RecursiveNames(other, kEntityRemoveNames);
            if (watch.IsAlive())
                other->RecursiveSetObjectFlag(kNamedInEntity, false);
        }
        return true;
    }
    case kEntitySelectedAgain:
        return false;
    default:
        // Marks, hard selection and moves concern the members' own listeners only.
        if (event == 0)
            return false;
        if ((event >= kEntityMarkSet && event <= 20) || event == kEntityChildConnectBefore ||
            event > kEntityChildrenChanged)
            return IsMember(object);
        return true;
    }
}

void KEntity::ReactToNewChild(KObject* object, KObject* child) {
    KPlugWatch watch(this, object, child);
    RecursiveEntityAddCheck(child, nullptr);
    const int classId = child && watch.IsAlive() ? child->GetPrefixClassId() : K_CLASS_ANY;
    if (classId == K_CLASS_ANY || !object->Is(classId) || !object->HasObjectFlags(kNamedInEntity))
        return;

    child->RecursiveSetObjectFlag(kNamedInEntity, true);
    RecursiveNames(child, kEntityAddNames);
    if (!watch.IsAlive())
        return;
    const KString prefix = object->GetObjectFullPrefixName();
    if (!prefix.IsEmpty())
        object->RecursiveNotifyChildPrefixModification(prefix, kPlugPrefixModified);
}

// Names.

KObject* KEntity::FindObjectByName(const char* name) const {
    return mNames ? static_cast<KObject*>(const_cast<void*>(mNames->GetObjectByName(name))) : nullptr;
}

const char* KEntity::FindObjectNameByIndex(int index) const {
    return mNames ? mNames->GetObjectNameByIndex(index) : nullptr;
}

void KEntity::RecursiveNames(KObject* object, kEntityEventType event, const KStackItem* path) {
    if (KStackItem::Contains(path, object))
        return;
    KPlugWatch watch(this, object);
    EntityNotify(object, event, nullptr, "", -1);
    const int classId = watch.IsAlive() ? object->GetPrefixClassId() : K_CLASS_ANY;
    if (classId == K_CLASS_ANY || !object->Is(KObjectSet::ClassId))
        return;
    const KStackItem step{object, path};
    for (int i = 0; watch.IsAlive() && i < object->GetSrcCount(classId); ++i) {
        if (KObject* child = Cast(object->GetSrc(i, classId)))
            RecursiveNames(child, event, &step);
    }
}

void KEntity::AddName(KObject* object) {
    if (!mNames)
        return;
    KPlugWatch watch(this, object);

    // The prefix, with that of the prefix parent in front. The table may make it unique.
    if (*object->GetObjectOriginalPrefixName()) {
        KObject* parent = object->GetPrefixParent();
        const KString parentPrefix = parent ? parent->GetObjectFullPrefixName() : KString();
        KString prefix;
        ConcatPrefixes(prefix, parentPrefix, object->GetObjectOriginalPrefixName());
        const KString key = KString(":") + prefix;
        if (mNames->GetObjectByName(key) != object) {
            if (const char* stored = mNames->AddObject(key, object)) {
                const int length = parentPrefix.GetLen();
                const bool hasParent = length > 0 && std::strncmp(stored + 1, parentPrefix, length) == 0 &&
                                       stored[1 + length] == ':';
                object->SetObjectUniquePrefixName(KString(stored + 1 + (hasParent ? length + 1 : 0)));
            }
        }
    }

    if (!watch.IsAlive() || !mNames)
        return;
    const KString fullName = MakeFullName(nullptr, object->GetClassGroupName(),
                                          object->GetObjectFullPrefixName(), object->GetObjectName());
    if (mNames->GetObjectByName(fullName) == object)
        return;
    if (const char* stored = mNames->AddObject(fullName, object)) {
        KString entity, group, prefix, name;
        ExtractNameParts(stored, entity, group, prefix, name);
        object->SetObjectUniqueName(name);
        if (watch.IsAlive())
            object->SetDirtyName(false);
    }
}

void KEntity::RemoveName(KObject* object) {
    if (!mNames)
        return;
    const KString prefix = object->GetObjectFullPrefixName();
    const auto removeOwn = [&](const char* key) {
        if (mNames->GetObjectByName(key) == object)
            mNames->RemoveObject(key, object);
    };
    if (*object->GetObjectOriginalPrefixName())
        removeOwn(KString(":") + prefix);
    removeOwn(MakeFullName(nullptr, object->GetClassGroupName(), prefix, object->GetObjectName()));
    object->SetDirtyName(false);
}

// Selection and focus.

void KEntity::SetFocus(const HdlKObject& object) {
    mFocus = object;
    EntityNotify(mFocus.Get(), kEntityFocusChanged, nullptr, nullptr, -1);
}

void KEntity::SelectAll(bool select, KObject* except, std::uint32_t flags) {
    KPlugWatch watch(this);
    ObjectTransactionBegin();
    for (int i = 0; watch.IsAlive() && i < GetSrcCount(); ++i) {
        KObject* member = Cast(GetSrc(i));
        if (member && member != except && !member->HasObjectFlags(flags))
            member->SetSelectFlag(select ? member->GetSelectFlags() | kSelected
                                         : member->GetSelectFlags() & ~kSelected);
    }
    if (watch.IsAlive())
        ObjectTransactionEnd();
}

void KEntity::RebuildSelection() {
    if (mSelection)
        return;
    mSelection = new KPlugList;
    mSelection->SetDirection(kDirectionSrc);
    mSelection->ModifyPlugFlags(kOneWay, true);
    mSelection->Construct(nullptr);
    for (int i = 0; i < GetSrcCount(); ++i) {
        KObject* member = Cast(GetSrc(i));
        if (member && member->IsSelected())
            mSelection->ConnectSrc(member);
    }
}

void KEntity::DropSelection() {
    if (KPlugList* selection = mSelection) {
        mSelection = nullptr;
        selection->Destroy();
    }
}

int KEntity::ObjectGetSelectedCount(int classId) {
    RebuildSelection();
    return mSelection->GetSrcCount(classId);
}

KObject* KEntity::ObjectGetSelected(int index, int classId) {
    return index >= 0 && index < ObjectGetSelectedCount(classId) ? Cast(mSelection->GetSrc(index, classId))
                                                                 : nullptr;
}

// Clean-up.

bool KEntity::CleanupIfInState(kPlugState state, KObject* object) {
    if (!object->IsInState(state))
        return false;
    object->Destroy();
    return true;
}

void KEntity::CleanupIfInState(kPlugState state, int classId) {
    KPlugWatch watch(this);
    int index = GetSrcCount() - 1;
    while (index >= 0) {
        KObject* member = Cast(GetSrc(index));
        if (member && (classId == K_CLASS_ANY || member->Is(classId)))
            CleanupIfInState(state, member);
        if (!watch.IsAlive())
            return;
        index = std::min(index, GetSrcCount()) - 1;
    }
}

// Brackets.

void KEntity::NotifyLoadEnd() {
    ++mLoadCount;
    EntityNotify(this, kEntityLoadEnd, nullptr, nullptr, -1);
}

void KEntity::NotifyClearEnd() {
    ++mLoadCount;
    EntityNotify(this, kEntityClearEnd, nullptr, nullptr, -1);
}

bool KEntity::ObjectTransactionBegin() {
    return EntityNotify(this, kEntityTransactionBegin, nullptr, nullptr, -1);
}

bool KEntity::ObjectTransactionEnd() {
    return EntityNotify(this, kEntityTransactionEnd, nullptr, nullptr, -1);
}

// Listeners.

#define K_DEFINE_ENTITY_LISTENERS(Name, Listeners)                                                           \
    bool KEntity::Name##Register(ICallback* callback, KEventHandler handler) {                               \
        return Listeners.Add(callback, handler, RegisterEntryList::kAllEvents);                              \
    }                                                                                                        \
    bool KEntity::Name##Unregister(ICallback* callback, KEventHandler handler) {                             \
        Listeners.Remove(callback, handler);                                                                 \
        return true;                                                                                         \
    }

K_DEFINE_ENTITY_LISTENERS(Entity, mEntityListeners)
K_DEFINE_ENTITY_LISTENERS(EntityPlugNotify, mConnectionListeners)
K_DEFINE_ENTITY_LISTENERS(EntityPlugDataNotify, mDataListeners)
K_DEFINE_ENTITY_LISTENERS(EntityPlugStateNotify, mStateListeners)

namespace {

/// The notifications of destination lists repeat what the source lists tell.
bool HasListenersFor(const RegisterEntryList& listeners, kPlugAction action) {
    return listeners.GetCount() > 0 && (action > kPlugDisconnectDstAfter || action % 2 == 0);
}

bool CallWithChange(RegisterEntryList& listeners, KPlugCallstack* callstack, kPlugAction action, KPlug* plug,
                    const void* data, const void* previous, int value) {
    if (!HasListenersFor(listeners, action))
        return true;
    KEntityPlugEvent event(callstack, action, plug);
    event.Data = data;
    event.Previous = previous;
    event.Value = value;
    return listeners.Call(nullptr, &event);
}

} // namespace

bool KEntity::EntityPlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, int index,
                               KPlug* other, kConnectionType type, KPlug* extra) {
    if (!HasListenersFor(mConnectionListeners, action))
        return true;
    KEntityPlugEvent event(callstack, action, plug);
    event.Index = index;
    event.Other = other;
    event.Type = type;
    event.Extra = extra;
    return mConnectionListeners.Call(nullptr, &event);
}

bool KEntity::EntityPlugDataNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug,
                                   const void* data, const void* previous, int value) {
    return CallWithChange(mDataListeners, callstack, action, plug, data, previous, value);
}

bool KEntity::EntityPlugStateNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug,
                                    const void* data, const void* previous, int value) {
    return CallWithChange(mStateListeners, callstack, action, plug, data, previous, value);
}

} // namespace ozaplugins_200602_KBaselib
