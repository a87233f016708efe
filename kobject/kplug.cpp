#include "kobject/kplug.h"

#include "kbaselib/ksequence.h"
#include "kobject/kplugbackup.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

namespace ozaplugins_200602_KBaselib {

constinit KClassDefinition KPlug::ClassDefinition(KPlug::ClassId, "KPlug", nullptr);
constinit int KPlug::ClassId = 2;
K_DEFINE_CLASS(KPlugList, KPlug)
K_DEFINE_CLASS(KDataPlug, KPlug)

constinit int KPlug::smLivePlugCount = 0;
constinit int KPlug::smLastPlugIdentifier = 0;
constinit KPlugWatch* KPlugWatch::smTop = nullptr;
constinit KPlugListWatch* KPlugListWatch::smTop = nullptr;

void KPlugWatch::TellWatches(const KPlug* plug) {
    for (KPlugWatch* watch = smTop; watch; watch = watch->mPrevious) {
        if (!watch->IsAlive(plug))
            continue;
        watch->mAlive = false;
        std::replace(std::begin(watch->mPlugs), std::end(watch->mPlugs), plug,
                     static_cast<const KPlug*>(nullptr));
    }
}

void KPlugListWatch::TellWatches(const KPlug* plug) {
    for (KPlugListWatch* watch = smTop; watch; watch = watch->mPrevious)
        std::replace(watch->mPlugs.begin(), watch->mPlugs.end(), const_cast<KPlug*>(plug),
                     static_cast<KPlug*>(nullptr));
}

// Long rows of connections.

/// The entries as a sequence, and by their plugs.
struct KPlugRow::LongRow : Block {
    K_SDK_ALLOCATED

    struct Item : KSequencePlace {
        K_SDK_ALLOCATED

        Entry Value;
        Item* Next;
        Item** Link; ///< what points to this item in its bucket
    };
    struct Sequence : KSequence<Item> {
        Item* GetNeighbour(Item* item, int side) const {
            return static_cast<Item*>(KSequenceTree::GetNeighbour(item, side));
        }
    };

    LongRow() : Block{kLongCapacity, 0, 0} {}
    ~LongRow() {
        Order.Clear([](Item* item) { delete item; });
        delete Spare;
    }

    Item*& GetBucket(const KPlug* plug) {
        const auto hash =
            static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(plug) >> 4) * 2654435761u;
        return Buckets[static_cast<int>(hash >> 8) & (Buckets.GetCount() - 1)];
    }
    void Link(Item* item) {
        Item*& bucket = GetBucket(item->Value.Plug);
        item->Next = bucket;
        item->Link = &bucket;
        if (bucket)
            bucket->Link = &item->Next;
        bucket = item;
    }
    void GrowBuckets() {
        KArrayTemplate<Item*> larger;
        if (larger.Resize(std::max(2 * Buckets.GetCount(), 1024)) <= Buckets.GetCount())
            return;
        Buckets.Swap(larger);
        for (Item* item = Order.GetAt(0); item; item = Order.GetNext(item))
            Link(item);
    }

    /// The item at an index. Most callers go from neighbour to neighbour.
    Item* GetAt(int index) {
        const int distance = LastItem ? index - LastIndex : 2;
        if (distance == 1 || distance == -1)
            LastItem = Order.GetNeighbour(LastItem, distance == 1);
        else if (distance != 0)
            LastItem = Order.GetAt(index);
        LastIndex = index;
        return LastItem;
    }

    Sequence Order;
    KArrayTemplate<Item*> Buckets;
    Item* Spare = nullptr; ///< for the next entry
    Item* LastItem = nullptr;
    int LastIndex = 0;
};

KPlugRow::LongRow& KPlugRow::GetLong() const { return *static_cast<LongRow*>(mBlock); }

const KPlugRow::Entry& KPlugRow::GetLongAt(int index) const { return GetLong().GetAt(index)->Value; }

/// Without memory, the row stays as it is.
bool KPlugRow::MakeLong() {
    auto* row = new LongRow;
    if (!row)
        return false;
    row->GrowBuckets();
    KPlugRow other;
    other.mBlock = row;
    for (int i = 0; i < GetCount(); ++i) {
        if (row->Buckets.GetCount() == 0 || !other.MakeRoom()) {
            delete row;
            return false;
        }
        other.InsertAt(i, (*this)[i].Plug, (*this)[i].Type);
    }
    Clear();
    mBlock = row;
    return true;
}

int KPlugRow::FindOnly(const KPlug* plug) const {
    int found = kMissing;
    if (!IsLong()) {
        for (int i = 0; i < GetCount(); ++i) {
            if (GetEntries()[i].Plug != plug)
                continue;
            if (found != kMissing)
                return kSeveral;
            found = i;
        }
        return found;
    }
    const LongRow::Item* only = nullptr;
    for (const LongRow::Item* item = GetLong().GetBucket(plug); item; item = item->Next) {
        if (item->Value.Plug != plug)
            continue;
        if (only)
            return kSeveral;
        only = item;
    }
    return only ? LongRow::Sequence::GetIndex(only) : kMissing;
}

// Connection lists.

void KPlugRow::MoveTo(int start) {
    std::memmove(GetStorage() + start, GetEntries(), mBlock->Count * sizeof(Entry));
    mBlock->Start = start;
}

bool KPlugRow::MakeMoreRoom() {
    constexpr int kLongCount = 500;
    const int count = GetCount();
    if (mBlock && count < mBlock->Capacity)
        return true;
    if (IsLong() || (count >= kLongCount && MakeLong())) {
        LongRow& row = GetLong();
        if (!row.Spare)
            row.Spare = new LongRow::Item;
        return row.Spare != nullptr;
    }

    // Half as much again, so that a scene's root takes a hundred thousand children without copying them each
    // time.
    const int capacity = count + std::max(2, count / 2);
    auto* block = static_cast<Block*>(ozaplugins_200602::OzaSdkNewSmall(
        sizeof(Block) + static_cast<std::size_t>(capacity) * sizeof(Entry)));
    if (!block)
        return false;
    *block = {capacity, 0, count};
    if (mBlock)
        std::memcpy(static_cast<void*>(block + 1), GetEntries(), count * sizeof(Entry));
    ozaplugins_200602::OzaSdkDelete(mBlock);
    mBlock = block;
    return true;
}

void KPlugRow::InsertAt(int index, KPlug* plug, kConnectionType type) {
    const int count = GetCount();
    if (index < 0 || index > count)
        return;

    if (index == count && HasRoomAtEnd()) {
        GetEntries()[mBlock->Count++] = {plug, type};
        return;
    }
    if (!MakeRoom())
        return;
    if (IsLong()) {
        LongRow& row = GetLong();
        LongRow::Item* item = std::exchange(row.Spare, nullptr);
        item->Value = {plug, type};
        row.Order.InsertAt(index, item);
        row.LastItem = nullptr;
        ++mBlock->Count;
        row.Link(item);
        if (mBlock->Count > row.Buckets.GetCount())
            row.GrowBuckets();
        return;
    }

    // The room may all be on the other side.
    const int room = mBlock->Capacity - count;
    const bool atFront = index < count - index;
    if (atFront && mBlock->Start == 0)
        MoveTo((room + 1) / 2);
    else if (!atFront && mBlock->Start == room)
        MoveTo(room / 2);

    // The shorter part makes way.
    if (atFront) {
        --mBlock->Start;
        std::memmove(GetEntries(), GetEntries() + 1, index * sizeof(Entry));
    } else {
        std::memmove(GetEntries() + index + 1, GetEntries() + index, (count - index) * sizeof(Entry));
    }
    GetEntries()[index] = {plug, type};
    ++mBlock->Count;
}

void KPlugRow::RemoveAt(int index) {
    const int count = GetCount();
    if (index < 0 || index >= count)
        return;
    if (IsLong()) {
        LongRow& row = GetLong();
        LongRow::Item* item = row.GetAt(index);
        row.LastItem = nullptr;
        row.Order.Remove(item);
        *item->Link = item->Next;
        if (item->Next)
            item->Next->Link = item->Link;
        delete item;
        --mBlock->Count;
        return;
    }
    if (index == count - 1) {
        --mBlock->Count;
        return;
    }
    if (index < count - 1 - index) {
        std::memmove(GetEntries() + 1, GetEntries(), index * sizeof(Entry));
        ++mBlock->Start;
    } else {
        std::memmove(GetEntries() + index, GetEntries() + index + 1, (count - 1 - index) * sizeof(Entry));
    }
    --mBlock->Count;
}

void KPlugRow::FindAndRemove(const KPlug* plug) { RemoveAt(FindLast(plug)); }

void KPlugRow::Clear() {
    if (IsLong())
        delete &GetLong();
    else
        ozaplugins_200602::OzaSdkDelete(mBlock);
    mBlock = nullptr;
}

void KConnectionList::Clear() {
    for (KPlugRow& row : mRows)
        row.Clear();
}

// Life cycle.

constinit KPlug::Extras KPlug::kNoExtras;

bool KPlug::CreateExtras() {
    if (auto* extras = new Extras)
        mExtras = extras;
    return HasExtras();
}

KPlug::~KPlug() {
    // Neighbours can no longer refuse to let go of a plug that is marked as destructed.
    ModifyPlugFlags(kDeletable, false);
    ModifyPlugFlags(kDestructed, true);
    if (HasExtras()) {
        if (!HasPlugFlags(kSubPlug))
            DisconnectEverything();
        SubPlugRemoveAll();
        ReleaseOwnedPlugs();
    }
    if (mOwner)
        SetOwnerPlug(nullptr);

    if (HasExtras()) {
        if (mExtras->HandleEntry && HdlKPlug::Global_ObjectHdlManager)
            HdlKPlug::Global_ObjectHdlManager->FreeHdl(mExtras->HandleEntry, this);
        if (mExtras->ExternalHandlers)
            DeleteAndClear(*mExtras->ExternalHandlers);
        delete mExtras->ExternalHandlers;
        delete mExtras->SubPlugs;
        FreeConnections();
        mExtras->Connections.Clear();
        mExtras->Owned.Clear();
        delete mExtras;
    }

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
        while (const int count = GetConnections().GetCount(side))
            RemoveConnection(GetConnection(side, count - 1));
    }
}

KHdlEntry* KPlug::GetPlugHdl() {
    if (!HdlKPlug::Global_ObjectHdlManager)
        return nullptr;
    if (mExtras->HandleEntry && mExtras->HandleEntry->IsOf(this))
        return mExtras->HandleEntry;
    if (!MakeExtras())
        return nullptr;

    do {
        smLastPlugIdentifier = static_cast<int>(static_cast<unsigned>(smLastPlugIdentifier) + 1);
    } while (smLastPlugIdentifier == 0 || smLastPlugIdentifier == KHdlEntry::kDeadIdentifier);
    return mExtras->HandleEntry = HdlKPlug::Global_ObjectHdlManager->AllocateHdl(this, smLastPlugIdentifier);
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
    if (subPlug)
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

    // Most plugs are properties that enter their object, or leave it at its end.
    if (!HasExtras() && !HasPlugFlags(kSubPlug | kListedByOwner)) {
        if (owner && !owner->MakeRoomForOwned())
            return false;
        if (mOwner)
            mOwner->mExtras->Owned.Remove(this);
        if (owner)
            owner->mExtras->Owned.Add(this);
        mOwner = owner;
        return true;
    }
    return ChangeOwner(owner);
}

bool KPlug::ChangeOwner(KPlug* owner) {
    // What the change needs is made first, so that it happens as a whole or not at all.
    const bool isListedByNew = owner && mExtras->ListedIn == owner;
    if ((HasPlugFlags(kListedByOwner) && !MakeExtras()) ||
        (owner && !isListedByNew && !owner->MakeRoomForOwned()))
        return false;

    if (mOwner) {
        if (HasPlugFlags(kSubPlug))
            mOwner->SubPlugRemove(this);
        if (HasPlugFlags(kListedByOwner)) {
            // The former owner still lists it.
            ModifyPlugFlags(kListedByOwner, false);
            mExtras->ListedIn = mOwner;
        } else {
            mOwner->mExtras->Owned.Remove(this);
        }
    }

    mOwner = owner;
    if (owner) {
        if (isListedByNew) {
            ModifyPlugFlags(kListedByOwner, true);
            mExtras->ListedIn = nullptr;
        } else {
            owner->mExtras->Owned.Add(this);
        }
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
    return plug->mOwner == this;
}

bool KPlug::DisconnectOwnedPlug(KPlug* plug) {
    if (plug->mOwner != this)
        return false;
    plug->SetOwnerPlug(nullptr);
    return true;
}

void KPlug::ReleaseOwnedPlugs() {
    while (const int count = mExtras->Owned.GetCount())
        mExtras->Owned[count - 1].Plug->SetOwnerPlug(nullptr);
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
    if (!MakeExtras())
        return;
    auto*& handlers = mExtras->ExternalHandlers;
    if (!handlers)
        handlers = new KArrayTemplate<ExternalHandler*>;
    auto* handler = handlers ? new ExternalHandler{target, data, state, connection, true} : nullptr;
    if (handler && handlers->Add(handler) < 0)
        delete handler;
}

void KPlug::UnregisterExternalPlugNotify(KPlug* target) {
    for (int i = 0; mExtras->ExternalHandlers && i < mExtras->ExternalHandlers->GetCount(); ++i) {
        ExternalHandler* handler = (*mExtras->ExternalHandlers)[i];
        if (handler->Active && handler->Target.GetPlug() == target) {
            handler->Active = false;
            return;
        }
    }
}

template <typename Handler, typename... Arguments>
bool KPlug::CallExternalHandlers(const KPlugWatch& concerned, Handler ExternalHandler::*member,
                                 Arguments... arguments) {
    // A handler may destroy the plug, or cause the next notification; records go when no call is running.
    KPlugWatch watch(this);
    ++mExtras->HandlerCalls;
    const int count = mExtras->ExternalHandlers->GetCount();
    for (int i = 0; i < count && concerned.IsAlive(); ++i) {
        ExternalHandler* handler = (*mExtras->ExternalHandlers)[i];
        KPlug* target = handler->Target.GetPlug();
        handler->Active = handler->Active && target;
        if (handler->Active && handler->*member)
            (target->*(handler->*member))(arguments...);
        if (!watch.IsAlive())
            return true;
    }
    if (--mExtras->HandlerCalls == 0)
        FreeInactiveHandlers();
    return true;
}

void KPlug::FreeInactiveHandlers() {
    for (int i = mExtras->ExternalHandlers->GetCount() - 1; i >= 0; --i) {
        if (!(*mExtras->ExternalHandlers)[i]->Active)
            delete mExtras->ExternalHandlers->RemoveAt(i);
    }
}

bool KPlug::ExternalPlugDataNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug,
                                   const void* data, const void* previous, int value) {
    return !mExtras->ExternalHandlers || CallExternalHandlers(KPlugWatch(plug), &ExternalHandler::Data,
                                                              callstack, action, plug, data, previous, value);
}

bool KPlug::ExternalPlugStateNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug,
                                    const void* data, const void* previous, int value) {
    return !mExtras->ExternalHandlers || CallExternalHandlers(KPlugWatch(plug), &ExternalHandler::State,
                                                              callstack, action, plug, data, previous, value);
}

bool KPlug::ExternalPlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, int index,
                               KPlug* other, kConnectionType type, KPlug* extra) {
    return !mExtras->ExternalHandlers ||
           CallExternalHandlers(KPlugWatch(plug, other, extra), &ExternalHandler::Connection, callstack,
                                action, plug, index, other, type, extra);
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
