#pragma once

#include "kbaselib/kalloc.h"
#include "kbaselib/karray.h"
#include "kobject/kclass.h"
#include "kobject/kplughandle.h"

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace ozaplugins_200602_KBaselib {

class KConnectionListExt;
class KWorld;
template <typename T> class KConnectedPlugs;

/// What a notification tells. The request actions may be refused by answering false.
enum kPlugAction : int {
    kPlugRequestSrc = 0,
    kPlugRequestDst = 1,
    kPlugConnectSrcBefore = 2,
    kPlugConnectDstBefore = 3,
    kPlugConnectSrcAfter = 4,
    kPlugConnectDstAfter = 5,
    kPlugDisconnectSrcBefore = 6,
    kPlugDisconnectDstBefore = 7,
    kPlugDisconnectSrcAfter = 8,
    kPlugDisconnectDstAfter = 9,
    kPlugReplaceOfSrcBegin = 10,
    kPlugReplaceOfSrcEnd = 11,
    kPlugReplaceOfDstBegin = 12,
    kPlugReplaceOfDstEnd = 13,
    kPlugMoveBefore = 14,
    kPlugMoveAfter = 15,
    kPlugChangeBegin = 16,
    kPlugChangeEnd = 17,
    kPlugValueBefore = 20,
    kPlugValueAfter = 21,
    kPlugDestroyed = 23,
    kPlugSelected = 24,
    kPlugUnselected = 25,
    kPlugSelectedAgain = 26,
    kPlugNameBefore = 27,
    kPlugNameAfter = 28,
    kPlugPrefixBefore = 29,
    kPlugPrefixModified = 30,
    kPlugAttributesChanged = 31,
};

/// Kept with a connection on both of its ends. A one-way connection is known to its destination only.
enum kConnectionType : std::uint8_t {
    kConnectionDefault = 0,
    kConnectionOneWay = 2,
};

/// What IsInState is asked about.
enum kPlugState : int {
    kPlugUnconnected = 0,
};

/// One of the lists of a plug's connections. The destinations of its one-way connections stand apart: only
/// the plug's own destruction asks for them.
enum kConnectionSide : int {
    kSrcSide = 0,
    kDstSide = 1,
    kOneWayDstSide = 2,
};

/// Plugs in order, each with the type of its connection; cheap to change at both ends.
///
/// A long row, such as the children of a scene's root, finds a plug at once and is cheap to change anywhere.
class KPlugRow {
public:
    struct Entry {
        KPlug* Plug;
        kConnectionType Type;
    };

    int GetCount() const { return mBlock ? mBlock->Count : 0; }
    const Entry& operator[](int index) const { return IsLong() ? GetLongAt(index) : GetEntries()[index]; }
    bool IsLong() const { return mBlock && mBlock->Capacity == kLongCapacity; }

    /// Makes sure that the next entry finds room; false when no memory is left.
    bool MakeRoom() { return HasRoomAtEnd() || MakeMoreRoom(); }

    /// The count itself appends. Nothing changes for an index outside the row, nor when no memory is left.
    void InsertAt(int index, KPlug* plug, kConnectionType type);
    void Add(KPlug* plug) {
        if (HasRoomAtEnd())
            GetEntries()[mBlock->Count++] = {plug, kConnectionDefault};
        else
            InsertAt(GetCount(), plug, kConnectionDefault);
    }
    void RemoveAt(int index);
    /// Removes the last entry of the plug.
    void Remove(const KPlug* plug) {
        if (mBlock && !IsLong() && mBlock->Count > 0 && GetEntries()[mBlock->Count - 1].Plug == plug)
            --mBlock->Count;
        else
            FindAndRemove(plug);
    }
    void Clear();

    int CountPlug(const KPlug* plug) const {
        int count = 0;
        for (int i = 0; i < GetCount(); ++i)
            count += (*this)[i].Plug == plug;
        return count;
    }

    /// Where the plug stands, when the row has it exactly once; kMissing or kSeveral when not.
    int FindOnly(const KPlug* plug) const;
    static constexpr int kMissing = -1;
    static constexpr int kSeveral = -2;

    /// The last position of an entry for which the function answers true, or -1.
    template <typename IsWanted> int FindLastWhere(IsWanted isWanted) const {
        int index = GetCount() - 1;
        while (index >= 0 && !isWanted((*this)[index]))
            --index;
        return index;
    }
    int FindLast(const KPlug* plug) const {
        if (const int only = IsLong() ? FindOnly(plug) : kSeveral; only != kSeveral)
            return only;
        return FindLastWhere([plug](const Entry& entry) { return entry.Plug == plug; });
    }

    /// The position that is nearest to an end of the row, or -1.
    template <typename IsWanted> int FindNearEndWhere(IsWanted isWanted) const {
        for (int front = 0, back = GetCount() - 1; front <= back; ++front, --back) {
            if (isWanted((*this)[back]))
                return back;
            if (isWanted((*this)[front]))
                return front;
        }
        return -1;
    }

private:
    /// Stands in front of the entries, which begin at Start and have room on both sides.
    struct alignas(Entry) Block {
        int Capacity;
        int Start;
        int Count;
    };
    /// What stands there instead, when the row is long.
    struct LongRow;
    static constexpr int kLongCapacity = -1;

    Entry* GetStorage() const { return reinterpret_cast<Entry*>(mBlock + 1); }
    Entry* GetEntries() const { return GetStorage() + mBlock->Start; }
    /// Nearly all entries come and go at the end. A long row has room of another kind.
    bool HasRoomAtEnd() const { return mBlock && mBlock->Start + mBlock->Count < mBlock->Capacity; }
    bool MakeMoreRoom();
    void FindAndRemove(const KPlug* plug);
    void MoveTo(int start);
    LongRow& GetLong() const;
    const Entry& GetLongAt(int index) const;
    bool MakeLong();

    Block* mBlock = nullptr;
};

/// The connections of one plug.
class KConnectionList {
public:
    int GetCount(kConnectionSide side) const { return mRows[side].GetCount(); }
    KPlug* GetPlug(kConnectionSide side, int index) const { return mRows[side][index].Plug; }
    kConnectionType GetType(kConnectionSide side, int index) const { return mRows[side][index].Type; }
    const KPlugRow& GetRow(kConnectionSide side) const { return mRows[side]; }

    /// The last position of the plug on that side, or -1.
    int Find(kConnectionSide side, const KPlug* plug) const { return mRows[side].FindLast(plug); }

    /// Makes sure that the next entry of a side finds room; false when no memory is left.
    bool MakeRoom(kConnectionSide side) { return mRows[side].MakeRoom(); }

    /// An index outside the list changes nothing; the count itself appends.
    void InsertAt(kConnectionSide side, int index, KPlug* plug, kConnectionType type) {
        mRows[side].InsertAt(index, plug, type);
    }
    void RemoveAt(kConnectionSide side, int index) { mRows[side].RemoveAt(index); }
    void Clear();

    void InsertSrcAt(int index, KPlug* plug, kConnectionType type) { InsertAt(kSrcSide, index, plug, type); }
    void AddSrc(KPlug* plug, kConnectionType type) { InsertAt(kSrcSide, GetCount(kSrcSide), plug, type); }
    void RemoveSrcAt(int index) { RemoveAt(kSrcSide, index); }
    void InsertDstAt(int index, KPlug* plug, kConnectionType type) { InsertAt(kDstSide, index, plug, type); }
    void AddDst(KPlug* plug, kConnectionType type) { InsertAt(kDstSide, GetCount(kDstSide), plug, type); }
    void RemoveDstAt(int index) { RemoveAt(kDstSide, index); }
    int FindSrc(const KPlug* plug) const { return Find(kSrcSide, plug); }

private:
    KPlugRow mRows[3];
};

/// The way that a connection notification took upwards; the frames live on the stack.
struct KPlugCallstack {
    const KPlugCallstack* Previous;
    KPlug* Plug;
};

/// A replacement in progress: the plug notified, the other end, the new plug, and which side was notified.
struct KReplaceActionInfo {
    KReplaceActionInfo(KPlug* plug, KPlug* other, KPlug* replacement, bool isSrc)
        : Plug(plug), Other(other), Replacement(replacement), IsSrc(isSrc) {}

    bool operator==(const KReplaceActionInfo& other) const = default;

    KPlug* Plug;
    KPlug* Other;
    KPlug* Replacement;
    bool IsSrc;
};

/// Tells whether some plugs still live after a call that may have destroyed them; null never dies. Lives on
/// the stack.
///
/// Every notification may end in a handler that destroys plugs, so whoever sends one and goes on with a plug
/// watches it.
class KPlugWatch {
public:
    explicit KPlugWatch(const KPlug* first, const KPlug* second = nullptr, const KPlug* third = nullptr,
                        const KPlug* fourth = nullptr)
        : mPlugs{first, second, third, fourth}, mPrevious(smTop) {
        smTop = this;
    }
    ~KPlugWatch() { smTop = mPrevious; }
    KPlugWatch(const KPlugWatch&) = delete;
    KPlugWatch& operator=(const KPlugWatch&) = delete;

    /// Whether all of them live, or that one of them.
    bool IsAlive() const { return mAlive; }
    bool IsAlive(const KPlug* plug) const {
        return std::find(std::begin(mPlugs), std::end(mPlugs), plug) != std::end(mPlugs);
    }
    static void PlugDestroyed(const KPlug* plug) {
        if (smTop)
            TellWatches(plug);
    }

private:
    static void TellWatches(const KPlug* plug);

    const KPlug* mPlugs[4];
    bool mAlive = true;
    KPlugWatch* mPrevious;
    static KPlugWatch* smTop;
};

/// Keeps a list true while handlers may destroy plugs that stand in it: their places become null. Lives on
/// the stack, and the list does not change in any other way.
class KPlugListWatch {
public:
    explicit KPlugListWatch(KArrayTemplate<KPlug*>& plugs) : mPlugs(plugs), mPrevious(smTop) { smTop = this; }
    ~KPlugListWatch() { smTop = mPrevious; }
    KPlugListWatch(const KPlugListWatch&) = delete;
    KPlugListWatch& operator=(const KPlugListWatch&) = delete;

    static void PlugDestroyed(const KPlug* plug) {
        if (smTop)
            TellWatches(plug);
    }

private:
    static void TellWatches(const KPlug* plug);

    KArrayTemplate<KPlug*>& mPlugs;
    KPlugListWatch* mPrevious;
    static KPlugListWatch* smTop;
};

/// A node of the connection graph on which the object model stands: every object and every property is one.
/// Call KBaseLib_Init (kbaselib.h) before the first: handles and object properties need it.
///
/// A plug has sources, which are connected into it, and destinations, which it is connected to. It may be
/// owned by another plug, as a property is by its object, and passes its notifications up to its owner. Both
/// ends are asked before a connection is made, and told before and after every change; a handler may change
/// or destroy plugs itself. Expected refusals answer false and leave the graph as it was.
///
/// K_DECLARE_CLASS gives a derived class the destructor that announces the end of the plug while all of it
/// still exists.
class KPlug : public ICallback {
public:
    /// Sub-plug or not: a sub-plug is a filtered view of its owner's connections.
    enum kType : int { kPlugType = 0, kSubPlugType = 8 };

    /// Which connections a plug accepts.
    enum kDirection : int { kDirectionSrc = 1, kDirectionDst = 2, kDirectionBoth = 3 };

    enum kFlags : std::uint32_t {
        kAcceptsSrc = 0x01,
        kAcceptsDst = 0x02,
        kOneWay = 0x04,
        kSubPlug = 0x08,
        kOwnedSubPlug = 0x10,
        /// Set on every new plug. The owner of a member or stack object clears it, and Destroy leaves it
        /// alone.
        kDeletable = 0x20,
        kDestructed = 0x40,
    };

    K_SDK_ALLOCATED

    static int ClassId;
    static KClassDefinition ClassDefinition;
    static constexpr int ClassGroupId = 2;
    static constexpr const char* ClassGroupName = "";

    KPlug() { ++smLivePlugCount; }
    KPlug(const KPlug&) = delete;
    KPlug& operator=(const KPlug&) = delete;

    void* IQuery(unsigned long interfaceId, int request = 0) override;

    /// Deletes the plug, unless its owner keeps it in place (kDeletable) or it is being deleted already.
    void Destroy(bool force = false) override;
    virtual ~KPlug();

    virtual void Construct(KWorld* world);
    virtual void Destruct();
    virtual void SystemAttach();
    virtual void SystemDetach();

    virtual bool Is(int classId) const;
    virtual int GetClassId() const;
    virtual const char* GetClassIdName() const;
    virtual KClassDefinition* GetClassDefinition() const;
    virtual int GetClassGroupId() const;
    virtual const char* GetClassGroupName() const;

    virtual KPlug* SubPlugInstanciate(KPlugFilter* filter);
    virtual bool IsInReplace(KPlug* plug, KPlug* other);
    virtual bool IsInState(kPlugState state);

    /// The three notifications. Each goes on to the owner; without one, to the external handlers.
    virtual bool PlugDataNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, const void* data,
                                const void* previous, int value);
    virtual bool PlugStateNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, const void* data,
                                 const void* previous, int value);
    virtual bool PlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, int index,
                            KPlug* other, kConnectionType type, KPlug* extra);

    /// Called after a connection of the plug was cut; a plug that makes no sense without it may destroy
    /// itself.
    virtual void PlugCleanUp(KPlug* plug);

    virtual bool SetOwnerPlug(KPlug* owner);
    virtual int GetOwnedPlugCount();
    virtual KPlug* GetOwnedPlug(int index);
    virtual bool ConnectOwnedPlug(KPlug* plug);
    virtual bool DisconnectOwnedPlug(KPlug* plug);

    virtual bool BeginChange();
    virtual bool EndChange();
    virtual void DisconnectBegin();
    virtual void DisconnectEnd();
    virtual void ConnectBegin();
    virtual void ConnectEnd();
    virtual bool ValidateConnections();

    // Connecting. An index that is not a position of its list appends.
    bool ConnectSrc(KPlug* source, kConnectionType type = kConnectionDefault);
    bool ConnectDst(KPlug* destination, kConnectionType type = kConnectionDefault);
    bool ConnectSrcAt(int index, KPlug* source, kConnectionType type = kConnectionDefault);
    bool ConnectDstAt(int index, KPlug* destination, kConnectionType type = kConnectionDefault);
    static bool ConnectAt(KPlug* source, int sourceIndex, KPlug* destination, int destinationIndex,
                          kConnectionType type = kConnectionDefault);
    static bool ConnectPlug(KPlug* source, KPlug* destination, kConnectionType type = kConnectionDefault);

    // Disconnecting. A pair that is connected more than once loses its last connection.
    bool DisconnectSrc(KPlug* source) { return DisconnectPlug(source, this); }
    bool DisconnectDst(KPlug* destination) { return DisconnectPlug(this, destination); }
    bool DisconnectSrcAt(int index);
    bool DisconnectDstAt(int index);
    static bool DisconnectPlug(KPlug* source, KPlug* destination);
    void DisconnectAllSrc() { DisconnectAllOf(kSrcSide, nullptr); }
    void DisconnectAllDst() { DisconnectAllOf(kDstSide, nullptr); }
    void DisconnectAllSrc(int classId);
    void DisconnectAllDst(int classId);

    // Replacing and moving.
    bool ReplaceInSrc(KPlug* oldSource, KPlug* newSource, int index);
    bool ReplaceInDst(KPlug* oldDestination, KPlug* newDestination, int index);
    bool ReplaceSrcAt(int index, KPlug* newSource);
    bool ReplaceDstAt(int index, KPlug* newDestination);
    bool MoveSrcAt(int from, int to);
    bool MoveSrcAt(KPlug* plug, KPlug* atPlug);
    bool SwapSrc(int first, int second);

    // The connections, all of them or those of one class. Positions count within the class asked for.
    int GetSrcCount() const { return GetConnections().GetCount(kSrcSide); }
    int GetDstCount() const { return GetConnections().GetCount(kDstSide); }
    KPlug* GetSrc(int index) const { return GetConnections().GetPlug(kSrcSide, index); }
    KPlug* GetDst(int index) const { return GetConnections().GetPlug(kDstSide, index); }
    int GetSrcCount(int classId) { return GetCount(kSrcSide, classId); }
    int GetDstCount(int classId) { return GetCount(kDstSide, classId); }
    KPlug* GetSrc(int index, int classId) { return GetAt(kSrcSide, index, classId); }
    KPlug* GetDst(int index, int classId) { return GetAt(kDstSide, index, classId); }

    /// Walks over the connections of a class T, and of one more class when it is named, while they change:
    ///     for (KObject* child : node->GetSources<KObject>())
    template <typename T> KConnectedPlugs<T> GetSources(int classId = K_CLASS_ANY);
    template <typename T> KConnectedPlugs<T> GetSourcesFromLast(int classId = K_CLASS_ANY);
    template <typename T> KConnectedPlugs<T> GetDestinations(int classId = K_CLASS_ANY);

    /// The last position, or -1. The end with fewer connections is asked, so the other plug has to live.
    int FindSrc(const KPlug* source) const { return FindConnection(kSrcSide, source); }
    int FindDst(const KPlug* destination) const { return FindConnection(kDstSide, destination); }
    bool IsConnectedSrc(const KPlug* source) const { return FindSrc(source) >= 0; }
    bool IsConnectedDst(const KPlug* destination) const { return FindDst(destination) >= 0; }

    /// Whether flags and filter allow the connection; the requests also ask the plug itself.
    bool IsValidSrc(const KPlug* candidate, kConnectionType type = kConnectionDefault) const;
    bool IsValidDst(const KPlug* candidate, kConnectionType type = kConnectionDefault) const;
    bool RequestValidSrc(KPlug* candidate, kConnectionType type = kConnectionDefault);
    bool RequestValidDst(KPlug* candidate, kConnectionType type = kConnectionDefault);

    /// On a sub-plug: where a position of the owner's list falls in the sub-plug's own.
    int FindSrcIndexFromOwnerPlugIndex(KPlug* owner, int ownerIndex);
    int FindDstIndexFromOwnerPlugIndex(KPlug* owner, int ownerIndex);

    // Sub-plugs: views that hold only the connections of one class.
    // One that finds no memory for all of them is not added.
    void SubPlugAdd(KPlug* subPlug);
    void SubPlugRemove(KPlug* subPlug);
    KPlug* SubPlugFind(KPlugFilter* filter);
    /// Null when no memory is left.
    KPlug* SubPlugGetOrCreate(KPlugFilter* filter);
    bool SubPlugFill(KPlug* subPlug);
    void SubPlugRemoveAll();
    void InternalClear();
    void SetFilter(KPlugFilter* filter, kType type);
    KPlugFilter* GetFilter() const {
        return mExtras->Filter ? mExtras->Filter : KPlug_GetFilter(K_CLASS_ANY);
    }

    KPlug* GetOwnerPlug() const { return mOwner; }

    /// Gives back the room for owned plugs that all went into a list of properties.
    void TrimOwnedRoom() {
        if (HasExtras() && mExtras->Owned.GetCount() == 0)
            mExtras->Owned.Clear();
    }

    /// A number that the plug's owner keeps with it; 0 at first.
    std::uint32_t GetTag() const { return mExtras->Tag; }
    void SetTag(std::uint32_t tag) {
        if (tag != GetTag() && MakeExtras())
            mExtras->Tag = tag;
    }

    bool HasPlugFlags(std::uint32_t flags) const { return (mFlags & flags) != 0; }
    void ModifyPlugFlags(std::uint32_t flags, bool on) { mFlags = on ? mFlags | flags : mFlags & ~flags; }
    kDirection GetDirection() const { return static_cast<kDirection>(mFlags & kDirectionBoth); }
    void SetDirection(kDirection direction) { mFlags = (mFlags & ~7u) | direction; }

    /// The entry that handles of this plug share, made on first use; null while the plug system is stopped.
    KHdlEntry* GetPlugHdl();

    // External handlers hear the notifications that end at a plug without owner, until their target goes or
    // the plug system stops.
    using PlugDataHandler = bool (KPlug::*)(KPlugCallstack*, kPlugAction, KPlug*, const void*, const void*,
                                            int);
    using PlugStateHandler = PlugDataHandler;
    using PlugConnectionHandler = bool (KPlug::*)(KPlugCallstack*, kPlugAction, KPlug*, int, KPlug*,
                                                  kConnectionType, KPlug*);
    void RegisterExternalPlugNotify(KPlug* target, PlugDataHandler data, PlugStateHandler state,
                                    PlugConnectionHandler connection);
    void UnregisterExternalPlugNotify(KPlug* target);
    bool ExternalPlugDataNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, const void* data,
                                const void* previous, int value);
    bool ExternalPlugStateNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, const void* data,
                                 const void* previous, int value);
    bool ExternalPlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, int index,
                            KPlug* other, kConnectionType type, KPlug* extra);

    // A record of the connections, from which they can be made again.
    void AllocConnections();
    void FreeConnections();
    KConnectionListExt* GetBackupConnections() const { return mExtras->Backup; }
    void BackupConnections(KConnectionListExt* list, bool clearFirst);
    void RestoreConnections(KConnectionListExt* list);

    /// The number of live plugs of the process.
    static int GetLivePlugCount() { return smLivePlugCount; }

protected:
    /// What the destructor of every derived class begins with.
    void DestructOnce() {
        // A handler that hears of the end may ask for it as well.
        ModifyPlugFlags(kDeletable, false);
        if (!HasPlugFlags(kDestructed)) {
            SystemDetach();
            Destruct();
        }
    }

    /// Holds back the clean-up of one plug, which has connections, while they are cut in a row.
    class CleanUpDelay {
    public:
        explicit CleanUpDelay(KPlug* plug) : mPlug(plug), mWatch(plug) { ++plug->mExtras->CleanUpDelays; }
        ~CleanUpDelay();
        bool IsPlugAlive() const { return mWatch.IsAlive(); }

    private:
        KPlug* mPlug;
        KPlugWatch mWatch;
    };

    /// Disconnects the entries of one side from the last, those the filter accepts (null for all) and except
    /// one plug. Ends when this plug is gone.
    void DisconnectAllOf(kConnectionSide side, KPlugFilter* filter, const KPlug* except = nullptr);

    /// Whether the plug has, or ever had, anything that only few plugs have: connections above all.
    bool HasExtras() const { return mExtras != &kNoExtras; }

    /// The object whose list of properties the plug stands in, whoever owns it.
    KPlug* GetListedIn() const { return HasPlugFlags(kListedByOwner) ? mOwner : mExtras->ListedIn; }
    /// For a plug that stands in no such list; false when no memory is left to note it.
    bool EnterList(KPlug* object) {
        if (object == mOwner) {
            mOwner->mExtras->Owned.Remove(this);
            ModifyPlugFlags(kListedByOwner, true);
            return true;
        }
        if (!MakeExtras())
            return false;
        mExtras->ListedIn = object;
        return true;
    }
    /// Whether nobody has owned, listed or connected the plug yet.
    bool IsUnused() const { return !mOwner && !HasExtras() && !HasPlugFlags(kSubPlug | kDestructed); }
    /// An unused plug gets its owner with its place in the owner's list, and loses both together.
    void EnterListOfOwner(KPlug* owner) {
        mOwner = owner;
        ModifyPlugFlags(kListedByOwner, true);
    }
    bool LeaveListOfOwner() {
        if (HasExtras() || !HasPlugFlags(kListedByOwner))
            return false;
        ModifyPlugFlags(kListedByOwner, false);
        mOwner = nullptr;
        return true;
    }
    /// Without memory to note its owner elsewhere, the plug loses that too.
    void LeaveList() {
        if (!HasPlugFlags(kListedByOwner)) {
            if (HasExtras())
                mExtras->ListedIn = nullptr;
            return;
        }
        ModifyPlugFlags(kListedByOwner, false);
        if (mOwner->MakeRoomForOwned())
            mOwner->mExtras->Owned.Add(this);
        else
            mOwner = nullptr;
    }

private:
    struct ExternalHandler;
    class SubPlugChange;

    /// The owner's list of properties is also its record of owning this plug.
    static constexpr std::uint32_t kListedByOwner = 0x100;

    /// What few plugs use. A plug gets its own with the first change; all others share an empty one.
    struct Extras {
        K_SDK_ALLOCATED

        KConnectionList Connections;
        /// Null accepts every plug.
        KPlugFilter* Filter = nullptr;
        KArrayTemplate<KPlug*>* SubPlugs = nullptr;
        /// The owned plugs that stand in no list of properties of this plug.
        KPlugRow Owned;
        KPlug* ListedIn = nullptr;
        KHdlEntry* HandleEntry = nullptr;
        KConnectionListExt* Backup = nullptr;
        KArrayTemplate<ExternalHandler*>* ExternalHandlers = nullptr;
        std::uint32_t Tag = 0;
        std::uint16_t CleanUpDelays = 0;
        std::uint8_t HandlerCalls = 0;
        bool CleanUpPending = false;
    };
    /// Gives the plug its own; false when no memory is left.
    bool MakeExtras() { return HasExtras() || CreateExtras(); }
    bool CreateExtras();
    const KConnectionList& GetConnections() const { return mExtras->Connections; }

    // The first of these comes before every entry that is added.
    bool MakeRoom(kConnectionSide side) { return MakeExtras() && mExtras->Connections.MakeRoom(side); }
    KConnectionList& ChangeConnections() { return mExtras->Connections; }
    bool MakeRoomForOwned() { return MakeExtras() && mExtras->Owned.MakeRoom(); }

    /// A position that a change is asked for, and what stands there: handlers may move it before the change.
    struct Place {
        int Index = -1;
        const KPlug* Entry = nullptr;
    };
    /// Where a view has an entry of its owner, or would have it.
    struct ViewPlace {
        int Index;
        bool IsShown;
    };
    /// One connection, and where it stands at its two ends.
    struct Connection {
        KPlug* Source;
        KPlug* Destination;
        int SourceIndex;
        int DestinationIndex;
        kConnectionType Type;

        bool IsOneWay() const { return Type & kConnectionOneWay; }
        kConnectionSide GetSourceSide() const { return IsOneWay() ? kOneWayDstSide : kDstSide; }
    };

    /// The plug that has the connections: a sub-plug is only a view of its owner's.
    template <typename Plug> static Plug* GetConnectedPlug(Plug* plug) {
        return plug->HasPlugFlags(kSubPlug) && plug->mOwner ? plug->mOwner : plug;
    }

    // Positions.
    static int CountConnections(const KPlug* source, const KPlug* destination);
    int FindConnection(kConnectionSide side, const KPlug* other) const;
    int FindAtOtherEnd(kConnectionSide side, int index) const;
    Connection GetConnection(kConnectionSide side, int index);
    KPlug* GetEntryAt(kConnectionSide side, int index) const;
    Place GetPlace(kConnectionSide side, int index) const;
    int FindPlace(kConnectionSide side, const Place& place) const;
    ViewPlace FindInView(kConnectionSide side, const KPlug* owner, int ownerIndex) const;
    int FindShown(kConnectionSide side, const KPlug* owner, int ownerIndex) const;
    int FindInOwner(kConnectionSide side, int index) const;

    // Connecting.
    bool Accepts(kConnectionSide side, const KPlug* candidate) const;
    bool Request(kConnectionSide side, KPlug* candidate, kConnectionType type);
    static bool RequestConnection(KPlug*& source, KPlug*& destination, kConnectionType& type);
    static bool Connect(KPlug* source, const Place& sourcePlace, KPlug* destination,
                        const Place& destinationPlace, kConnectionType type);
    static bool MakeConnection(KPlug* source, const Place& sourcePlace, KPlug* destination,
                               const Place& destinationPlace, kConnectionType type);

    // Disconnecting.
    bool DisconnectAt(kConnectionSide side, int index);
    static bool CanDisconnect(const KPlug* source, const KPlug* destination);
    static bool CutConnection(Connection connection);
    static void FinishDisconnecting(const KPlugWatch& sourceWatch, KPlug* source,
                                    const KPlugWatch& destinationWatch, KPlug* destination);
    static void RemoveConnection(const Connection& connection);
    void RemoveEntry(kConnectionSide side, int index);
    static void RequestCleanUp(KPlug* plug);

    bool Notify(kPlugAction action, int index, KPlug* other, kConnectionType type, KPlug* extra = nullptr) {
        return PlugNotify(nullptr, action, this, index, other, type, extra);
    }
    bool Replace(kConnectionSide side, int index, KPlug* newPlug, int newPlugIndex);
    bool InternalMoveSrcBefore(int from, int before);
    void MoveEntry(int from, int to);
    KPlug* OfClass(int classId);
    int GetCount(kConnectionSide side, int classId);
    KPlug* GetAt(kConnectionSide side, int index, int classId);
    int GetSubPlugCount() const { return mExtras->SubPlugs ? mExtras->SubPlugs->GetCount() : 0; }
    KPlug* GetSubPlug(int index) const { return (*mExtras->SubPlugs)[index]; }
    bool HasSubPlug(KPlug* subPlug) const {
        return mExtras->SubPlugs && mExtras->SubPlugs->Find(subPlug) >= 0;
    }
    void DisconnectEverything();
    bool ChangeOwner(KPlug* owner);
    void ReleaseOwnedPlugs();
    template <typename Handler, typename... Arguments>
    bool CallExternalHandlers(const KPlugWatch& concerned, Handler ExternalHandler::*handler,
                              Arguments... arguments);
    void FreeInactiveHandlers();

    static Extras kNoExtras;

    std::uint32_t mFlags = kAcceptsSrc | kAcceptsDst | kDeletable;
    KPlug* mOwner = nullptr;
    Extras* mExtras = &kNoExtras;

    static int smLivePlugCount;
    static int smLastPlugIdentifier;
};

/// The connected plugs of one class, for a range-based for: what GetSources and its kin answer.
///
/// The loop may connect, disconnect and destroy whatever it likes; it ends when the plug itself is gone. Each
/// plug that stays connected in its place comes once.
template <typename T> class KConnectedPlugs {
public:
    enum Order { kFirstToLast, kLastToFirst };

    KConnectedPlugs(KPlug* plug, kConnectionSide side, int classId, Order order = kFirstToLast)
        : mPlug(plug), mSide(side), mClassId(classId), mOrder(order), mWatch(plug) {
        mIndex = order == kFirstToLast ? 0 : GetCount();
    }

    class Iterator {
    public:
        explicit Iterator(KConnectedPlugs& plugs) : mPlugs(plugs) {}
        T* operator*() const { return static_cast<T*>(mPlugs.mCurrent); }
        Iterator& operator++() {
            mPlugs.GoOn();
            return *this;
        }
        bool operator!=(std::default_sentinel_t) const { return mPlugs.mCurrent != nullptr; }

    private:
        KConnectedPlugs& mPlugs;
    };
    Iterator begin() {
        GoOn();
        return Iterator(*this);
    }
    std::default_sentinel_t end() const { return {}; }

private:
    int GetCount() const { return mSide == kSrcSide ? mPlug->GetSrcCount() : mPlug->GetDstCount(); }
    KPlug* Get(int index) const { return mSide == kSrcSide ? mPlug->GetSrc(index) : mPlug->GetDst(index); }
    bool IsWanted(const KPlug* plug) const {
        return plug->Is(T::ClassId) && (mClassId == K_CLASS_ANY || plug->Is(mClassId));
    }

    /// Makes the next plug of the class the current one. What has gone has made its neighbours move up.
    void GoOn() {
        const KPlug* previous = mCurrent;
        mCurrent = nullptr;
        if (!mWatch.IsAlive())
            return;
        if (mOrder == kLastToFirst) {
            mIndex = std::min(mIndex, GetCount()) - 1;
            while (mIndex >= 0 && !IsWanted(Get(mIndex)))
                --mIndex;
        } else {
            mIndex += previous && mIndex < GetCount() && Get(mIndex) == previous;
            while (mIndex < GetCount() && !IsWanted(Get(mIndex)))
                ++mIndex;
        }
        mCurrent = mIndex >= 0 && mIndex < GetCount() ? Get(mIndex) : nullptr;
    }

    KPlug* mPlug;
    kConnectionSide mSide;
    int mClassId;
    Order mOrder;
    KPlugWatch mWatch;
    int mIndex;
    KPlug* mCurrent = nullptr;
};

template <typename T> KConnectedPlugs<T> KPlug::GetSources(int classId) {
    return KConnectedPlugs<T>(this, kSrcSide, classId);
}
template <typename T> KConnectedPlugs<T> KPlug::GetSourcesFromLast(int classId) {
    return KConnectedPlugs<T>(this, kSrcSide, classId, KConnectedPlugs<T>::kLastToFirst);
}
template <typename T> KConnectedPlugs<T> KPlug::GetDestinations(int classId) {
    return KConnectedPlugs<T>(this, kDstSide, classId);
}

/// A plug that holds a list of plugs.
class KPlugList : public KPlug {
    K_DECLARE_CLASS(KPlugList, KPlug)
};

/// A plug that carries data.
class KDataPlug : public KPlug {
    K_DECLARE_CLASS(KDataPlug, KPlug)
};

} // namespace ozaplugins_200602_KBaselib
