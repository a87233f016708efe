#include "kobject/kplug.h"

#include "kobject/kplugbackup.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace ozaplugins_200602_KBaselib {

constinit KClassDefinition KPlug::ClassDefinition(KPlug::ClassId, "KPlug", nullptr);
constinit int KPlug::ClassId = 2;
K_DEFINE_CLASS(KPlugList, KPlug)
K_DEFINE_CLASS(KDataPlug, KPlug)

constinit int KPlug::smLivePlugCount = 0;
constinit int KPlug::smLastPlugIdentifier = 0;
constinit KPlugWatch* KPlugWatch::smTop = nullptr;
constinit KPlugListWatch* KPlugListWatch::smTop = nullptr;

void KPlugWatch::PlugDestroyed(const KPlug* plug) {
    for (KPlugWatch* watch = smTop; watch; watch = watch->mPrevious) {
        if (std::find(std::begin(watch->mPlugs), std::end(watch->mPlugs), plug) != std::end(watch->mPlugs))
            watch->mAlive = false;
    }
}

void KPlugListWatch::PlugDestroyed(const KPlug* plug) {
    for (KPlugListWatch* watch = smTop; watch; watch = watch->mPrevious)
        std::replace(watch->mPlugs.begin(), watch->mPlugs.end(), const_cast<KPlug*>(plug),
                     static_cast<KPlug*>(nullptr));
}

// Connection lists.

int KConnectionList::GetStart(kConnectionSide side) const {
    int start = 0;
    for (int i = 0; i < side; ++i)
        start += mCounts[i];
    return start;
}

int KConnectionList::Find(kConnectionSide side, const KPlug* plug) const {
    const Entry* entries = GetEntries(side);
    int index = mCounts[side] - 1;
    while (index >= 0 && entries[index].Plug != plug)
        --index;
    return index;
}

void KConnectionList::InsertAt(kConnectionSide side, int index, KPlug* plug, kConnectionType type) {
    if (index < 0 || index > mCounts[side])
        return;

    // Half as much again, so that a scene's root takes a hundred thousand children without copying them each
    // time.
    const int total = GetTotal();
    if (total == mCapacity) {
        mCapacity += std::max(2, mCapacity / 2);
        mEntries = static_cast<Entry*>(ozaplugins_200602::OzaSdkRealloc(mEntries, mCapacity * sizeof(Entry)));
    }

    const int place = GetStart(side) + index;
    std::memmove(mEntries + place + 1, mEntries + place, (total - place) * sizeof(Entry));
    mEntries[place] = {plug, type};
    ++mCounts[side];
}

void KConnectionList::RemoveAt(kConnectionSide side, int index) {
    if (index < 0 || index >= mCounts[side])
        return;
    const int place = GetStart(side) + index;
    std::memmove(mEntries + place, mEntries + place + 1, (GetTotal() - place - 1) * sizeof(Entry));
    --mCounts[side];
}

void KConnectionList::Clear() {
    ozaplugins_200602::OzaSdkFree(mEntries);
    mEntries = nullptr;
    mCapacity = 0;
    std::fill_n(mCounts, 3, 0);
}

// Life cycle.

KPlug::KPlug() : mFilter(KPlug_GetFilter(K_CLASS_ANY)) { ++smLivePlugCount; }

KPlug::~KPlug() {
    // Neighbours can no longer refuse to let go of a plug that is marked as destructed.
    ModifyPlugFlags(kDeletable, false);
    ModifyPlugFlags(kDestructed, true);
    if (!HasPlugFlags(kSubPlug))
        DisconnectEverything();
    SubPlugRemoveAll();
    ReleaseOwnedPlugs();
    SetOwnerPlug(nullptr);

    if (mHandleEntry && HdlKPlug::Global_ObjectHdlManager)
        HdlKPlug::Global_ObjectHdlManager->FreeHdl(mHandleEntry, this);
    if (mExternalHandlers)
        DeleteAndClear(*mExternalHandlers);
    delete mExternalHandlers;
    delete mSubPlugs;
    FreeConnections();

    KPlugWatch::PlugDestroyed(this);
    KPlugListWatch::PlugDestroyed(this);
    --smLivePlugCount;
}

void* KPlug::IQuery(unsigned long interfaceId, int) {
    switch (interfaceId) {
    case kInterfaceObject:
        return static_cast<IKObject*>(this);
    case kInterfaceCallback:
        return static_cast<ICallback*>(this);
    case kInterfaceKPlug:
        return this;
    default:
        return nullptr;
    }
}

void KPlug::Destroy(bool) {
    if (HasPlugFlags(kDeletable))
        delete this;
}

void KPlug::Construct(KWorld*) {}

void KPlug::Destruct() {
    PlugStateNotify(nullptr, kPlugDestroyed, this, nullptr, nullptr, 0);
    ModifyPlugFlags(kDestructed, true);
    if (!HasPlugFlags(kSubPlug))
        DisconnectEverything();
    SubPlugRemoveAll();

    // Members of a derived class die after its destructor's body; they must not report to what is left of it.
    ReleaseOwnedPlugs();
}

void KPlug::SystemAttach() {}

void KPlug::SystemDetach() {}

void KPlug::DisconnectEverything() {
    constexpr kConnectionSide sides[] = {kSrcSide, kDstSide, kOneWayDstSide};
    KPlugWatch watch(this);
    for (const kConnectionSide side : sides) {
        DisconnectAllOf(side, nullptr);
        if (!watch.IsAlive())
            return;
    }

    // Flags or filters that have changed may hold a connection, and a handler may have made a new one.
    for (const kConnectionSide side : sides) {
        while (const int count = mConnections.GetCount(side)) {
            KPlug* other = mConnections.GetPlug(side, count - 1);
            side == kSrcSide ? CutConnection(other, this) : CutConnection(this, other);
        }
    }
}

KHdlEntry* KPlug::GetPlugHdl() {
    if (!HdlKPlug::Global_ObjectHdlManager)
        return nullptr;
    if (mHandleEntry && mHandleEntry->IsOf(this))
        return mHandleEntry;

    do {
        smLastPlugIdentifier = static_cast<int>(static_cast<unsigned>(smLastPlugIdentifier) + 1);
    } while (smLastPlugIdentifier == 0 || smLastPlugIdentifier == KHdlEntry::kDeadIdentifier);
    mHandleEntry = HdlKPlug::Global_ObjectHdlManager->AllocateHdl(this, smLastPlugIdentifier);
    return mHandleEntry;
}

// Class identity.

bool KPlug::Is(int classId) const { return classId == ClassId; }
int KPlug::GetClassId() const { return ClassId; }
const char* KPlug::GetClassIdName() const { return ClassDefinition.GetName(); }
KClassDefinition* KPlug::GetClassDefinition() const { return &ClassDefinition; }
int KPlug::GetClassGroupId() const { return ClassGroupId; }
const char* KPlug::GetClassGroupName() const { return ClassGroupName; }

// What derived classes refine.

KPlug* KPlug::SubPlugInstanciate(KPlugFilter*) {
    auto* subPlug = new KPlug;
    subPlug->Construct(nullptr);
    return subPlug;
}

bool KPlug::IsInReplace(KPlug* plug, KPlug* other) { return mOwner && mOwner->IsInReplace(plug, other); }

bool KPlug::IsInState(kPlugState) { return mOwner != nullptr; }

void KPlug::PlugCleanUp(KPlug* plug) {
    if (mOwner)
        mOwner->PlugCleanUp(plug);
}

int KPlug::GetOwnedPlugCount() { return 0; }
KPlug* KPlug::GetOwnedPlug(int) { return nullptr; }
bool KPlug::BeginChange() { return Notify(kPlugChangeBegin, -1, nullptr, kConnectionDefault); }
bool KPlug::EndChange() { return Notify(kPlugChangeEnd, -1, nullptr, kConnectionDefault); }
void KPlug::DisconnectBegin() {}
void KPlug::DisconnectEnd() {}
void KPlug::ConnectBegin() {}
void KPlug::ConnectEnd() {}
bool KPlug::ValidateConnections() { return true; }

// Ownership.

bool KPlug::SetOwnerPlug(KPlug* owner) {
    if (owner == mOwner)
        return false;

    if (mOwner) {
        if (HasPlugFlags(kSubPlug))
            mOwner->SubPlugRemove(this);
        KPlug** link = &mOwner->mFirstOwned;
        while (*link != this)
            link = &(*link)->mNextOwned;
        *link = mNextOwned;
        mNextOwned = nullptr;
    }

    mOwner = owner;
    if (owner) {
        mNextOwned = owner->mFirstOwned;
        owner->mFirstOwned = this;
        if (HasPlugFlags(kSubPlug))
            owner->SubPlugAdd(this);
    }
    return true;
}

bool KPlug::ConnectOwnedPlug(KPlug* plug) {
    if (plug->mOwner == this)
        return false;
    if (plug->mOwner)
        plug->mOwner->DisconnectOwnedPlug(plug);
    plug->SetOwnerPlug(this);
    return true;
}

bool KPlug::DisconnectOwnedPlug(KPlug* plug) {
    if (plug->mOwner != this)
        return false;
    plug->SetOwnerPlug(nullptr);
    return true;
}

void KPlug::ReleaseOwnedPlugs() {
    while (mFirstOwned)
        mFirstOwned->SetOwnerPlug(nullptr);
}

// Notifications climb from owner to owner; those of an owned sub-plug stay with it.

bool KPlug::PlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, int index, KPlug* other,
                       kConnectionType type, KPlug* extra) {
    if (!mOwner || HasPlugFlags(kOwnedSubPlug))
        return ExternalPlugNotify(callstack, action, plug, index, other, type, extra);
    KPlugCallstack frame{callstack, this};
    return mOwner->PlugNotify(&frame, action, plug, index, other, type, extra);
}

bool KPlug::PlugStateNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, const void* data,
                            const void* previous, int value) {
    if (!mOwner || HasPlugFlags(kOwnedSubPlug))
        return ExternalPlugStateNotify(callstack, action, plug, data, previous, value);
    return mOwner->PlugStateNotify(callstack, action, plug, data, previous, value);
}

bool KPlug::PlugDataNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, const void* data,
                           const void* previous, int value) {
    if (!mOwner || HasPlugFlags(kOwnedSubPlug))
        return ExternalPlugDataNotify(callstack, action, plug, data, previous, value);
    return mOwner->PlugDataNotify(callstack, action, plug, data, previous, value);
}

// External handlers.

struct KPlug::ExternalHandler {
    K_SDK_ALLOCATED

    HdlKPlug Target;
    PlugDataHandler Data;
    PlugStateHandler State;
    PlugConnectionHandler Connection;
    bool Active;
};

void KPlug::RegisterExternalPlugNotify(KPlug* target, PlugDataHandler data, PlugStateHandler state,
                                       PlugConnectionHandler connection) {
    if (!mExternalHandlers)
        mExternalHandlers = new KArrayTemplate<ExternalHandler*>;
    mExternalHandlers->Add(new ExternalHandler{target, data, state, connection, true});
}

void KPlug::UnregisterExternalPlugNotify(KPlug* target) {
    for (int i = 0; mExternalHandlers && i < mExternalHandlers->GetCount(); ++i) {
        ExternalHandler* handler = (*mExternalHandlers)[i];
        if (handler->Active && handler->Target.GetPlug() == target) {
            handler->Active = false;
            return;
        }
    }
}

template <typename Handler, typename... Arguments>
bool KPlug::CallExternalHandlers(const KPlugWatch& concerned, Handler ExternalHandler::*member,
                                 Arguments... arguments) {
    if (!mExternalHandlers)
        return true;

    // A handler may destroy the plug, or cause the next notification; records go when no call is running.
    KPlugWatch watch(this);
    ++mHandlerCalls;
    const int count = mExternalHandlers->GetCount();
    for (int i = 0; i < count && concerned.IsAlive(); ++i) {
        ExternalHandler* handler = (*mExternalHandlers)[i];
        KPlug* target = handler->Target.GetPlug();
        handler->Active = handler->Active && target;
        if (handler->Active && handler->*member)
            (target->*(handler->*member))(arguments...);
        if (!watch.IsAlive())
            return true;
    }
    if (--mHandlerCalls == 0)
        FreeInactiveHandlers();
    return true;
}

void KPlug::FreeInactiveHandlers() {
    for (int i = mExternalHandlers->GetCount() - 1; i >= 0; --i) {
        if (!(*mExternalHandlers)[i]->Active)
            delete mExternalHandlers->RemoveAt(i);
    }
}

bool KPlug::ExternalPlugDataNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug,
                                   const void* data, const void* previous, int value) {
    KPlugWatch concerned(plug);
    return CallExternalHandlers(concerned, &ExternalHandler::Data, callstack, action, plug, data, previous,
                                value);
}

bool KPlug::ExternalPlugStateNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug,
                                    const void* data, const void* previous, int value) {
    KPlugWatch concerned(plug);
    return CallExternalHandlers(concerned, &ExternalHandler::State, callstack, action, plug, data, previous,
                                value);
}

bool KPlug::ExternalPlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, int index,
                               KPlug* other, kConnectionType type, KPlug* extra) {
    KPlugWatch concerned(plug, other, extra);
    return CallExternalHandlers(concerned, &ExternalHandler::Connection, callstack, action, plug, index,
                                other, type, extra);
}

// An array of objects ends each of them the way its kind wants it.

bool KBaseArray::DeleteOrDestroy(IKObject* object) {
    if (object)
        object->Destroy();
    return true;
}

bool KBaseArray::DeleteOrDestroy(KPlug* plug) {
    return DeleteOrDestroy(plug ? static_cast<IKObject*>(plug->IQuery(kInterfaceObject)) : nullptr);
}

} // namespace ozaplugins_200602_KBaselib
