#pragma once

#include "kbaselib/kalloc.h"
#include "kbaselib/karray.h"
#include "kobject/kclass.h"
#include "kobject/kplughandle.h"

#include <cstdint>

namespace ozaplugins_200602_KBaselib {

class KConnectionListExt;
class KWorld;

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

/// The connections of one plug, all sides in one block.
class KConnectionList {
public:
    struct Entry {
        KPlug* Plug;
        kConnectionType Type;
    };

    KConnectionList() = default;
    ~KConnectionList() { Clear(); }
    KConnectionList(const KConnectionList&) = delete;
    KConnectionList& operator=(const KConnectionList&) = delete;

    int GetCount(kConnectionSide side) const { return mCounts[side]; }
    KPlug* GetPlug(kConnectionSide side, int index) const { return GetEntries(side)[index].Plug; }
    kConnectionType GetType(kConnectionSide side, int index) const { return GetEntries(side)[index].Type; }

    /// The last position of the plug on that side, or -1. Recent connections are found at once.
    int Find(kConnectionSide side, const KPlug* plug) const;

    /// An index outside the list changes nothing; the count itself appends.
    void InsertAt(kConnectionSide side, int index, KPlug* plug, kConnectionType type);
    void RemoveAt(kConnectionSide side, int index);
    void Clear();

    void InsertSrcAt(int index, KPlug* plug, kConnectionType type) { InsertAt(kSrcSide, index, plug, type); }
    void AddSrc(KPlug* plug, kConnectionType type) { InsertAt(kSrcSide, mCounts[kSrcSide], plug, type); }
    void RemoveSrcAt(int index) { RemoveAt(kSrcSide, index); }
    void InsertDstAt(int index, KPlug* plug, kConnectionType type) { InsertAt(kDstSide, index, plug, type); }
    void AddDst(KPlug* plug, kConnectionType type) { InsertAt(kDstSide, mCounts[kDstSide], plug, type); }
    void RemoveDstAt(int index) { RemoveAt(kDstSide, index); }
    int FindSrc(const KPlug* plug) const { return Find(kSrcSide, plug); }

private:
    const Entry* GetEntries(kConnectionSide side) const { return mEntries + GetStart(side); }
    int GetStart(kConnectionSide side) const;
    int GetTotal() const { return mCounts[0] + mCounts[1] + mCounts[2]; }

    Entry* mEntries = nullptr;
    int mCapacity = 0;
    int mCounts[3] = {0, 0, 0};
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

    /// Whether all of them live.
    bool IsAlive() const { return mAlive; }
    static void PlugDestroyed(const KPlug* plug);

private:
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

    static void PlugDestroyed(const KPlug* plug);

private:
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

    KPlug();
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
    int GetSrcCount() const { return mConnections.GetCount(kSrcSide); }
    int GetDstCount() const { return mConnections.GetCount(kDstSide); }
    KPlug* GetSrc(int index) const { return mConnections.GetPlug(kSrcSide, index); }
    KPlug* GetDst(int index) const { return mConnections.GetPlug(kDstSide, index); }
    int GetSrcCount(int classId) { return OfClass(classId)->GetSrcCount(); }
    int GetDstCount(int classId) { return OfClass(classId)->GetDstCount(); }
    KPlug* GetSrc(int index, int classId) { return OfClass(classId)->GetSrc(index); }
    KPlug* GetDst(int index, int classId) { return OfClass(classId)->GetDst(index); }
    int FindSrc(const KPlug* source) const { return mConnections.Find(kSrcSide, source); }
    int FindDst(const KPlug* destination) const { return mConnections.Find(kDstSide, destination); }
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
    void SubPlugAdd(KPlug* subPlug);
    void SubPlugRemove(KPlug* subPlug);
    KPlug* SubPlugFind(KPlugFilter* filter);
    KPlug* SubPlugGetOrCreate(KPlugFilter* filter);
    void SubPlugFill(KPlug* subPlug);
    void SubPlugRemoveAll();
    void InternalClear();
    void SetFilter(KPlugFilter* filter, kType type);
    KPlugFilter* GetFilter() const { return mFilter; }

    KPlug* GetOwnerPlug() const { return mOwner; }

    /// A number that the plug's owner keeps with it; 0 at first.
    std::uint32_t GetTag() const { return mTag; }
    void SetTag(std::uint32_t tag) { mTag = tag; }

    bool HasPlugFlags(std::uint32_t flags) const { return (mFlags & flags) != 0; }
    void ModifyPlugFlags(std::uint32_t flags, bool on) { mFlags = on ? mFlags | flags : mFlags & ~flags; }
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
    KConnectionListExt* GetBackupConnections() const { return mBackup; }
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

    /// Holds back the clean-up of one plug while connections of it are cut in a row.
    class CleanUpDelay {
    public:
        explicit CleanUpDelay(KPlug* plug) : mPlug(plug), mWatch(plug) { ++plug->mCleanUpDelays; }
        ~CleanUpDelay();
        bool IsPlugAlive() const { return mWatch.IsAlive(); }

    private:
        KPlug* mPlug;
        KPlugWatch mWatch;
    };

    /// Disconnects the entries of one side from the last, those the filter accepts (null for all) and except
    /// one plug. Ends when this plug is gone.
    void DisconnectAllOf(kConnectionSide side, KPlugFilter* filter, const KPlug* except = nullptr);

private:
    struct ExternalHandler;
    class SubPlugChange;

    /// Connects, each end before the given entry of the other end's list; a null entry appends.
    static bool UserConnectBefore(KPlug* source, KPlug* sourceSideEntry, KPlug* destination,
                                  KPlug* destinationSideEntry, kConnectionType type);
    static void InternalConnectBefore(KPlug* source, KPlug* sourceSideEntry, KPlug* destination,
                                      KPlug* destinationSideEntry, kConnectionType type);
    static void CutConnection(KPlug* source, KPlug* destination);
    void RemoveLastConnection(kConnectionSide side, KPlug* other);
    static void RequestCleanUp(KPlug* plug);
    bool Notify(kPlugAction action, int index, KPlug* other, kConnectionType type, KPlug* extra = nullptr) {
        return PlugNotify(nullptr, action, this, index, other, type, extra);
    }
    bool Accepts(kConnectionSide side, const KPlug* candidate) const;
    bool Request(kConnectionSide side, KPlug* candidate, kConnectionType type);
    bool Replace(kConnectionSide side, KPlug* oldPlug, KPlug* newPlug, int index);
    bool ReplaceAt(kConnectionSide side, int index, KPlug* newPlug);
    static void NotifyReplace(KPlug* plug, kPlugAction action, KPlug* other, KPlug* replacement);
    bool InternalMoveSrcBefore(int from, int before);
    KPlug* GetEntryAt(kConnectionSide side, int index) const;
    int FindIndexFromOwnerPlugIndex(kConnectionSide side, KPlug* owner, int ownerIndex);
    /// Whether this sub-plug shows the connection that stands at a position of its owner.
    bool HasOwnerEntry(kConnectionSide side, KPlug* owner, int ownerIndex);
    KPlug* OfClass(int classId);
    bool HasSubPlug(KPlug* subPlug) const { return mSubPlugs && mSubPlugs->Find(subPlug) >= 0; }
    void DisconnectEverything();
    void ReleaseOwnedPlugs();
    template <typename Handler, typename... Arguments>
    bool CallExternalHandlers(const KPlugWatch& concerned, Handler ExternalHandler::*handler,
                              Arguments... arguments);
    void FreeInactiveHandlers();

    KConnectionListExt* mBackup = nullptr;
    KHdlEntry* mHandleEntry = nullptr;
    KPlug* mOwner = nullptr;
    KPlug* mFirstOwned = nullptr;
    KPlug* mNextOwned = nullptr;
    KConnectionList mConnections;
    KArrayTemplate<KPlug*>* mSubPlugs = nullptr;
    std::uint32_t mFlags = kAcceptsSrc | kAcceptsDst | kDeletable;
    std::uint16_t mCleanUpDelays = 0;
    std::uint8_t mHandlerCalls = 0;
    bool mCleanUpPending = false;
    KPlugFilter* mFilter;
    std::uint32_t mTag = 0;
    KArrayTemplate<ExternalHandler*>* mExternalHandlers = nullptr;

    static int smLivePlugCount;
    static int smLastPlugIdentifier;
};

/// A plug that holds a list of plugs.
class KPlugList : public KPlug {
    K_DECLARE_CLASS(KPlugList, KPlug)
};

/// A plug that carries data.
class KDataPlug : public KPlug {
    K_DECLARE_CLASS(KDataPlug, KPlug)
};

} // namespace ozaplugins_200602_KBaselib
