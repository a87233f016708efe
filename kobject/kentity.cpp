/*
 * Keeps objects together in an entity, with a table of unique names, a list of the selected
 * members and listeners for their events. A new connection passes through PlugNotify and
 * ChildrenListNotify, which settle membership and raise an event. EntityNotify carries an event to
 * the outer entities first, then lets React bring names and selection up to date, and calls the
 * listeners last. Nearly every call out of here can run listeners that end, move or rename
 * objects, so the code holds a KPlugWatch over such calls and asks it before touching the entity
 * or the object again.
 */
#include "kobject/kentity.h"

#include "kbaselib/kaddressmap.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace ozaplugins_200602_KBaselib {

K_DEFINE_CLASS(KObjectSet, KQvObject)
K_DEFINE_CLASS(KEntity, KObjectSet)
K_DEFINE_CLASS(KEntityList, KGenericObjectList)

constinit KEvaluateInfo GlobalDisplayEvaluateInfo;

namespace {

// Kept apart from the info itself, whose constant initial value does not show whether anybody has
// set it.
constinit bool gDisplayEvaluateInfoInitialised = false;
// A handle and not a pointer, so that the entity may end without leaving a stale address here.
constinit HdlKEntity gUserEntity;

constexpr int kNameTableHashBits = 10;
constexpr int kNameTableGrowth = 64;

} // namespace

// Copies the info, so the caller's need not outlive the call. It must not be null.
void SetDisplayEvaluateInfo(const KEvaluateInfo* info) {
    GlobalDisplayEvaluateInfo = *info;
    gDisplayEvaluateInfoInitialised = true;
}

bool IsDisplayEvaluateInfoInitialised() { return gDisplayEvaluateInfoInitialised; }

// Object sets.

void KObjectSet::RemoveExactClassId(int classId) {
    // From the last to the first, since each disconnection takes an entry out of the list being
    // walked.
    for (KPlug* member : GetSourcesFromLast<KPlug>()) {
        if (member->GetClassId() == classId)
            DisconnectSrc(member);
    }
}

void KObjectSet::ListObjects(KObjectList& list, int classId) {
    for (KObject* object : GetSources<KObject>(classId))
        list.Add(HdlKObject(object));
}

void KObjectSet::ListObjectsOfExactClassId(KObjectList& list, int classId) {
    for (KObject* object : GetSources<KObject>()) {
        // Compares the ids themselves, so an object of a derived class, having its own id, is left
        // out.
        if (object->GetClassId() == classId)
            list.Add(HdlKObject(object));
    }
}

void KObjectSet::AddObjectList(KObjectList& list) {
    KPlugWatch watch(this, &list);
    // Taken beforehand, so entries that a listener appends while objects are being connected are
    // not picked up.
    const int count = list.GetCount();
    for (int i = 0; watch.IsAlive() && i < count; ++i) {
        // A handle whose object has ended gives null and is passed over.
        if (KObject* object = list[i].Get())
            ConnectSrc(object);
    }
}

// Entities.

KEntity::KEntity() : mNames(new KUniqueNameObjectList(kNameTableHashBits, kNameTableGrowth)) {
    // Starts with an empty list, so that a kEntitySelected event finds somewhere to enter the
    // object.
    RebuildSelection();
}

// The name table goes first and its pointer is cleared, because ending the base still raises
// events of the members. FindObjectByName, AddName and RemoveName check for null and then do
// nothing.
void KEntity::Destruct() {
    delete mNames;
    mNames = nullptr;
    KObject::Destruct();

    // A listener that heard of the end may have asked for the selection again.
    DropSelection();
}

// The handle comes back empty when memory is missing, be it for the entity or for the handle.
HdlKEntity KEntityCreate(const char* name) {
    auto* entity = new KEntity;
    if (!entity)
        return HdlKEntity();
    entity->SetObjectFullName(name);
    const HdlKEntity handle(entity);
    // Without memory for a handle, nobody would find it.
    if (!handle.IsValid())
        entity->Destroy();
    return handle;
}

void KEntity_SetUser(const HdlKEntity& entity) { gUserEntity = entity; }
KEntity* KEntity_GetUser() { return gUserEntity.Get(); }
// Nothing to prepare: the statics above are constant-initialized.
bool KEntity_Init() { return true; }
bool KEntity_Release() { return true; }

// Members.

bool KEntity::PlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, int index, KPlug* other,
                         kConnectionType type, KPlug* extra) {
    // Events climb from entity to entity, so none may be inside itself.
    if (action == kPlugRequestSrc && plug == this && (IsMember(Cast(other)) || IsInside(other)))
        return false;
    // The base class runs first and may end any of these four; the entity's own listeners are then
    // not called.
    KPlugWatch watch(this, plug, other, extra);
    return KObject::PlugNotify(callstack, action, plug, index, other, type, extra) && watch.IsAlive() &&
           EntityPlugNotify(callstack, action, plug, index, other, type, extra);
}

// Membership is settled before the connection is made, but the entity's listeners hear of it only
// afterwards. Since other listeners run in between, both later events look at the connection again
// instead of relying on the earlier step.
bool KEntity::ChildrenListNotify(kObjectListEvent event, KObject* child, int) {
    KPlugWatch watch(this, child);
    switch (event) {
    case kListAddBefore:
        TakeFromOtherEntity(child);
        return true;
    case kListRemoveBefore:
        // An object that has meanwhile gone to another entity is no longer this one's to give up.
        return IsMember(child);
    case kListAdded:
        // A listener may have cut the connection since, or put the object into another entity, and may
        // insist.
        if (!child->IsConnectedDst(this))
            return true;
        TakeFromOtherEntity(child);
        // The object could not be won over, for instance because its previous entity kept it. A
        // connection without membership is not left standing.
        if (watch.IsAlive() && !IsMember(child))
            DisconnectSrc(child);
        return watch.IsAlive() && EntityNotify(this, kEntityObjectEntered, child, nullptr, -1);
    case kListRemoved:
        // Listeners may have connected it twice, and may connect it again.
        if (child->IsConnectedDst(this))
            return true;
        // Told while the object is still a member, so listeners can ask it for its entity.
        EntityNotify(this, kEntityObjectLeft, child, nullptr, -1);
        // A listener may have ended the object, moved it or connected it again; only one that is
        // still a member without a connection is released.
        if (watch.IsAlive() && IsMember(child) && !child->IsConnectedDst(this))
            child->EntitySet(nullptr);
        return true;
    default:
        return true;
    }
}

// Makes this the object's entity, provided no other one holds it. Disconnecting it from the
// previous entity runs that entity's kListRemoved, which sets the object's entity to null; only
// when that has happened is it set to this one.
void KEntity::TakeFromOtherEntity(KObject* child) {
    KPlugWatch watch(this, child);
    KEntity* previous = child->GetEntity();
    if (previous && previous != this)
        previous->DisconnectSrc(child);
    // Refuses a child that this entity lies inside. EntityNotify climbs by GetEntity, and a ring
    // of entities would keep it climbing without end.
    if (watch.IsAlive() && !child->GetEntity() && !IsInside(child))
        child->EntitySet(this);
}

namespace {

/// Visits an object and, where a visit answers true and the object is a set, the members of a class below it.
/// Sets may be nested to any depth, and in rings; a visit may end any of them.
template <typename Visit> void VisitSets(KObject* root, int classId, Visit visit) {
    // A list of its own instead of recursion, so deep nesting cannot exhaust the stack. It holds
    // handles, because a visit may end objects that still wait.
    KArrayTemplate<HdlKObject> pending;
    // Holds the sets whose members have been listed, which is what ends the walk in a ring. An
    // object that was not opened can be visited again by another path.
    KAddressMap<KObject> seen;
    for (KObject* object = root; object || pending.GetCount() > 0;) {
        KPlugWatch watch(object);
        // The order matters: the object is used after the visit only if it still lives, and its
        // members are listed only once it has been recorded as seen.
        if (object && !seen.Contains(object) && visit(object) && watch.IsAlive() &&
            object->Is(KObjectSet::ClassId) && seen.Set(object)) {
            // Backwards, because the last entry is taken out first. Members A, B, C are put in as
            // C, B, A, so A is visited next, with all below it, before B.
            for (int i = object->GetSrcCount() - 1; i >= 0; --i) {
                KObject* member = KObject::Cast(object->GetSrc(i));
                if (member && (classId == K_CLASS_ANY || member->Is(classId)))
                    pending.Add(HdlKObject(member));
            }
        }
        // Null for an object that has ended; the loop goes on as long as others wait.
        object = pending.GetCount() > 0 ? pending.RemoveLast().Get() : nullptr;
    }
}

} // namespace

// Connects the object and what hangs below it. The walk does not go below a candidate that is
// already part of this entity.
void KEntity::RecursiveEntityAddCheck(KObject* object) {
    KPlugWatch watch(this);
    VisitSets(object, K_CLASS_ANY, [&](KObject* candidate) {
        if (!watch.IsAlive() || candidate == this || candidate->IsPartOfEntity(this))
            return false;
        ConnectSrc(candidate);
        return true;
    });
}

void KEntity::RecursiveRemove(KObject* object) {
    KPlugWatch watch(this);
    VisitSets(object, K_CLASS_ANY, [&](KObject* candidate) {
        // Asked before disconnecting, as the answer is lost afterwards. It also steers the walk:
        // below an object that was not a member, nothing is removed.
        const bool isMember = watch.IsAlive() && IsMember(candidate);
        if (isMember)
            DisconnectSrc(candidate);
        return isMember;
    });
}

// Events of the members.

bool KEntity::EntityNotify(KObject* object, kEntityEventType event, KObject* other, const char* text,
                           int index) {
    KPlugWatch watch(this, object, other);
    // The recursion comes before the entity's own reaction, so the outermost entity reacts and
    // tells its listeners first. It may end this entity, hence the check that follows.
    if (KEntity* outer = GetEntity())
        outer->EntityNotify(object, event, other, text, index);
    // A false answer of React keeps the event from this entity's listeners only; the outer ones
    // have already heard it. The caller gets true in either case.
    if (watch.IsAlive() && React(object, event, other, text) && watch.IsAlive() &&
        mEntityListeners.GetCount() > 0) {
        KEntityEvent entityEvent(object, event, other, text, index);
        mEntityListeners.Call(nullptr, &entityEvent);
    }
    return true;
}

// Brings the entity up to date with an event and answers whether its listeners should hear of it.
// The object is the one the event happened to; the other is its partner, such as the child of a
// new connection.
bool KEntity::React(KObject* object, kEntityEventType event, KObject* other, const char* text) {
    // A member that loses its place in the selection may end itself.
    KPlugWatch watch(this, object, other);
    const bool named = IsMember(object) && object->HasObjectFlags(kNamedInEntity);
    switch (event) {
    case kEntityObjectDestruct:
        // An object that is not a direct member belongs to an entity further in, and its end is
        // merely passed on. A member is disconnected, and listeners learn of that as
        // kEntityObjectLeft.
        if (!IsMember(object))
            return object && object->GetEntity();
        DisconnectSrc(object);
        return false;
    case kEntityObjectEntered:
        // The list is dropped and not amended; the next question for the selection builds it anew
        // from the members.
        if (other && other->IsSelected())
            DropSelection();
        // Only objects without a prefix class are named on entering. The others wait for a prefix
        // parent, and ReactToNewChild names them.
        if (watch.IsAlive() && IsMember(other) && other->GetPrefixClassId() == K_CLASS_ANY)
            AddName(other);
        return true;
    case kEntityObjectLeft: {
        if (other && other->IsSelected())
            DropSelection();
        if (!watch.IsAlive())
            return false;

        // Also an object that a stop of the library has made forget its entity.
        const int classId = other ? other->GetPrefixClassId() : K_CLASS_ANY;
        // With a prefix class, an object has names here only through a destination of that class.
        if (other && (classId == K_CLASS_ANY || other->GetDstCount(classId) > 0))
            RemoveName(other);
        return true;
    }
    case kEntityChildConnected:
        if (IsMember(object))
            ReactToNewChild(object, other);
        return true;
    case kEntityChildDisconnected: {
        // An empty prefix adds nothing to the names below, so nobody has to be told.
        const KString prefix = object->GetObjectFullPrefixName();
        if (other && !prefix.IsEmpty())
            other->RecursiveNotifyChildPrefixModification(prefix, kPlugPrefixModified);
        return true;
    }
    case kEntitySelected:
        // Without a list nothing is lost, as RebuildSelection asks each member whether it is
        // selected.
        if (mSelection)
            mSelection->ConnectSrc(object);
        return true;
    case kEntityUnselected:
        DropSelection();
        return true;
    case kEntityNameBefore:
        // The keys are worked out from the present name, so they have to go before it changes;
        // kEntityNameAfter enters the new ones.
        return !IsMember(object) || EntityNotify(object, kEntityRemoveNames, other, text, -1);
    case kEntityNameAfter:
        return !IsMember(object) || EntityNotify(object, kEntityAddNames, other, text, -1);
    // A prefix is part of the names of all objects that hang below by prefix class, so the whole
    // branch is taken out and entered again.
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
    // Mirrors ReactToNewChild. The names have to go while the child still has its prefix parent,
    // since the keys contain the parent's prefix.
    case kEntityChildDisconnectBefore: {
        const int classId = IsMember(other) ? other->GetPrefixClassId() : K_CLASS_ANY;
        if (classId != K_CLASS_ANY && object->Is(classId) && object->HasObjectFlags(kNamedInEntity)) {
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

// Takes in the branch below a new child. The names follow only if the object is of the child's
// prefix class and is named itself, so naming spreads downwards from a named parent.
void KEntity::ReactToNewChild(KObject* object, KObject* child) {
    KPlugWatch watch(this, object, child);
    // Membership comes first, because AddName passes over objects that are not members.
    RecursiveEntityAddCheck(child);
    const int classId = child && watch.IsAlive() ? child->GetPrefixClassId() : K_CLASS_ANY;
    if (classId == K_CLASS_ANY || !object->Is(classId) || !object->HasObjectFlags(kNamedInEntity))
        return;

    // Before the names are entered, as kEntityAddNames skips an object without this flag.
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
    // The table keeps untyped pointers, and this cast does not adjust them. Whatever is entered
    // must therefore be a KObject pointer, as EnterKey does.
    return mNames ? static_cast<KObject*>(const_cast<void*>(mNames->GetObjectByName(name))) : nullptr;
}

const char* KEntity::FindObjectNameByIndex(int index) const {
    return mNames ? mNames->GetObjectNameByIndex(index) : nullptr;
}

// Sends the event for the object and, along its prefix class, for the members below. Without such
// a class the walk ends at the object itself.
void KEntity::RecursiveNames(KObject* object, kEntityEventType event) {
    KPlugWatch watch(this);
    const int classId = object->GetPrefixClassId();
    VisitSets(object, classId, [&](KObject* named) {
        KPlugWatch namedWatch(this, named);
        if (watch.IsAlive())
            EntityNotify(named, event, nullptr, "", -1);
        return namedWatch.IsAlive() && classId != K_CLASS_ANY;
    });
}

namespace {

// The leading colon sets the keys of prefixes apart: the prefix "a:b" is kept as ":a:b".
KString GetPrefixKey(KObject* object) { return KString(":") + object->GetObjectFullPrefixName(); }

KString GetNameKey(KObject* object) {
    return MakeFullName(nullptr, object->GetClassGroupName(), object->GetObjectFullPrefixName(),
                        object->GetObjectName());
}

} // namespace

void KEntity::AddName(KObject* object) {
    // What the object is told of its unique name may move it, end it or name it anew; then another round is
    // due. A listener that never leaves it at that is not followed for ever.
    constexpr int kMaxRounds = 10;
    // The object is being named further up the stack, and its change of name has led back here.
    // The loop there checks the result itself.
    if (mNamedObject == object)
        return;
    KPlugWatch watch(this);
    KPlugWatch objectWatch(object);
    // Naming one object can lead to naming another, so the previous one is remembered and put back
    // at the end.
    KObject* outer = std::exchange(mNamedObject, object);
    for (int i = 0; i < kMaxRounds && mNames && objectWatch.IsAlive() && IsMember(object); ++i) {
        const bool isDone = EnterNames(object);
        // The entity has gone, and with it mNamedObject, which must not be restored.
        if (!watch.IsAlive())
            return;
        if (isDone)
            break;
    }
    mNamedObject = outer;
}

/// False when the object, or the entity, has changed meanwhile.
bool KEntity::EnterNames(KObject* object) {
    // The object's old entries must not compete with the keys it is about to ask for.
    RemoveName(object);

    // The prefix, with that of the prefix parent in front. The table may make it unique.
    if (*object->GetObjectOriginalPrefixName()) {
        KObject* parent = object->GetPrefixParent();
        const KString parentPrefix = parent ? parent->GetObjectFullPrefixName() : KString();
        KString prefix;
        ConcatPrefixes(prefix, parentPrefix, object->GetObjectOriginalPrefixName());
        // Gives the object only its own part of the prefix. With the parent prefix "a", the key
        // ":a:b" gives "b". The colon is checked too, so ":ab" is not taken for a child of "a" and
        // gives "ab".
        const auto tell = [&](const char* key) {
            const int length = parentPrefix.GetLen();
            const bool hasParent =
                length > 0 && std::strncmp(key + 1, parentPrefix, length) == 0 && key[1 + length] == ':';
            object->SetObjectUniquePrefixName(key + 1 + (hasParent ? length + 1 : 0));
        };
        // The prefix is settled before the name, because the key of the name contains it. When it
        // fails, AddName starts another round.
        if (!EnterKey(object, KString(":") + prefix, GetPrefixKey, tell))
            return false;
    }

    // The stored key holds group and prefix as well; only the name is handed back to the object.
    return EnterKey(object, GetNameKey(object), GetNameKey, [object](const char* key) {
        KString entity, group, prefix, name;
        ExtractNameParts(key, entity, group, prefix, name);
        object->SetObjectUniqueName(name);
    });
}

/// Enters a key of the object and tells the object what has become of it. A key that the object does not have
/// afterwards is taken back, and the answer is false.
template <typename GetKey, typename Tell>
bool KEntity::EnterKey(KObject* object, const KString& wanted, GetKey getKey, Tell tell) {
    const char* stored = mNames->AddObject(wanted, object);
    // Nothing was stored, so there is nothing to tell. The answer is true, which keeps AddName
    // from trying again.
    if (!stored)
        return true;
    // A copy, since telling the object may remove the entry or the whole table, and the stored
    // text with it.
    const KString key(stored);
    KPlugWatch watch(this);
    KPlugWatch objectWatch(object);
    tell(key);
    if (!watch.IsAlive() || !mNames)
        return false;
    // The key has passed to another object or is gone, so there is nothing here to take back.
    if (mNames->GetObjectByName(key) != object)
        return false;
    // The entry stays only if the object, asked anew, arrives at exactly this key.
    if (objectWatch.IsAlive() && IsMember(object) && getKey(object) == key)
        return true;
    mNames->RemoveObject(key, object);
    return false;
}

void KEntity::RemoveName(KObject* object) {
    if (!mNames)
        return;
    const auto removeOwn = [&](const char* key) {
        // Another object may hold the same key; its entry has to stay.
        if (mNames->GetObjectByName(key) == object)
            mNames->RemoveObject(key, object);
    };
    if (*object->GetObjectOriginalPrefixName())
        removeOwn(GetPrefixKey(object));
    // The key comes from the object's present names, so this has to run before they change.
    removeOwn(GetNameKey(object));
    object->SetDirtyName(false);
}

void KEntity::NameChanges(KObject* object) {
    // While AddName is at work on this object, the entry just made is left for EnterKey to check.
    if (mNamedObject != object)
        RemoveName(object);
}

void KEntity::UniqueNameChanged(KObject* object) {
    if (object->HasObjectFlags(kNamedInEntity))
        AddName(object);
}

// Selection and focus.

void KEntity::SetFocus(const HdlKObject& object) {
    // Stored before the event, so a listener that asks for the focus gets the new one.
    mFocus = object;
    EntityNotify(mFocus.Get(), kEntityFocusChanged, nullptr, nullptr, -1);
}

void KEntity::SelectAll(bool select, KObject* except, std::uint32_t flags) {
    KPlugWatch watch(this);
    ObjectTransactionBegin();
    for (KObject* member : GetSources<KObject>()) {
        // The exception and members that carry the given flags keep their state. For the rest only
        // the kSelected bit changes; their other selection flags stay.
        if (member != except && !member->HasObjectFlags(flags))
            member->SetSelectFlag(select ? member->GetSelectFlags() | kSelected
                                         : member->GetSelectFlags() & ~kSelected);
    }
    // Selecting runs listeners, which may have ended the entity; the bracket is closed only if it
    // still exists.
    if (watch.IsAlive())
        ObjectTransactionEnd();
}

// Builds the list of selected members if there is none. It can come out without a list, for lack
// of memory or because a member had it dropped, so callers check mSelection afterwards.
void KEntity::RebuildSelection() {
    if (mSelection)
        return;
    mSelection = new KPlugList;
    if (!mSelection)
        return;
    mSelection->SetDirection(kDirectionSrc);
    mSelection->ModifyPlugFlags(kOneWay, true);
    mSelection->Construct(nullptr);

    // The members are asked, and may drop the selection again.
    for (KObject* member : GetSources<KObject>()) {
        if (!mSelection)
            return;
        if (member->IsSelected())
            mSelection->ConnectSrc(member);
    }
}

void KEntity::DropSelection() {
    if (KPlugList* selection = mSelection) {
        // Cleared before the list ends, so that a call coming back here finds nothing to destroy a
        // second time.
        mSelection = nullptr;
        selection->Destroy();
    }
}

int KEntity::ObjectGetSelectedCount(int classId) {
    RebuildSelection();
    // Zero also when no list could be built.
    return mSelection ? mSelection->GetSrcCount(classId) : 0;
}

KObject* KEntity::ObjectGetSelected(int index, int classId) {
    // Asking for the count builds the list. An index below that count therefore means that
    // mSelection is not null.
    return index >= 0 && index < ObjectGetSelectedCount(classId) ? Cast(mSelection->GetSrc(index, classId))
                                                                 : nullptr;
}

// Clean-up.

bool KEntity::CleanupIfInState(kPlugState state, KObject* object) {
    // The answer tells whether the object was destroyed; after true the caller must not use it.
    if (!object->IsInState(state))
        return false;
    object->Destroy();
    return true;
}

void KEntity::CleanupIfInState(kPlugState state, int classId) {
    // From the last to the first, since a destroyed member drops out of the list being walked.
    for (KObject* member : GetSourcesFromLast<KObject>(classId))
        CleanupIfInState(state, member);
}

// Brackets.

void KEntity::NotifyLoadEnd() {
    // Raised before the event, so listeners already see the new count. Loading and clearing share
    // it, which makes a changed count a sign of new content.
    ++mLoadCount;
    EntityNotify(this, kEntityLoadEnd, nullptr, nullptr, -1);
}

void KEntity::NotifyClearEnd() {
    ++mLoadCount;
    EntityNotify(this, kEntityClearEnd, nullptr, nullptr, -1);
}

// The brackets are plain events: no depth is kept here, so pairing them is up to the caller.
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

// Four separate lists, so that a kind of event nobody listens to costs no more than a look at a
// count.
K_DEFINE_ENTITY_LISTENERS(Entity, mEntityListeners)
K_DEFINE_ENTITY_LISTENERS(EntityPlugNotify, mConnectionListeners)
K_DEFINE_ENTITY_LISTENERS(EntityPlugDataNotify, mDataListeners)
K_DEFINE_ENTITY_LISTENERS(EntityPlugStateNotify, mStateListeners)

namespace {

/// The notifications of destination lists repeat what the source lists tell.
bool HasListenersFor(const RegisterEntryList& listeners, kPlugAction action) {
    // Up to kPlugDisconnectDstAfter only the even actions are passed on, those of the source
    // lists; beyond it, all are.
    return listeners.GetCount() > 0 && (action > kPlugDisconnectDstAfter || action % 2 == 0);
}

bool CallWithChange(RegisterEntryList& listeners, KPlugCallstack* callstack, kPlugAction action, KPlug* plug,
                    const void* data, const void* previous, int value) {
    // True means no objection, so without listeners the action goes ahead.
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
    // The listeners' answer goes back through PlugNotify to whoever announced the action.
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
