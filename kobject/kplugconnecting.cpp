#include "kobject/kplug.h"

#include <algorithm>

namespace ozaplugins_200602_KBaselib {

namespace {

kConnectionSide GetOtherSide(kConnectionSide side) { return side == kSrcSide ? kDstSide : kSrcSide; }

/// A sub-plug is only a view: its owner has the connections.
KPlug* GetConnectedPlug(KPlug* plug) {
    return plug->HasPlugFlags(KPlug::kSubPlug) ? plug->GetOwnerPlug() : plug;
}

} // namespace

/// The sub-plugs of one plug that a change of its connections concerns, each with its own position.
class KPlug::SubPlugChange {
public:
    SubPlugChange(KPlug* plug, kConnectionSide side, KPlug* other, kConnectionType type)
        : mPlug(plug), mSide(side), mOther(other), mType(type), mWatch(plug, other) {}

    /// Those that accept the new connection.
    void FindForConnecting() {
        for (int i = 0; mWatch.IsAlive() && i < GetSubPlugCount(); ++i) {
            KPlug* subPlug = (*mPlug->mSubPlugs)[i];
            if (subPlug->Request(mSide, mOther, kConnectionDefault))
                mChanges.Add({subPlug, -1});
        }
    }

    /// Those whose class fits, and those that have the connection at a position of the plug whatever they
    /// accept now.
    void FindForChanging(int plugIndex) {
        for (int i = 0; i < GetSubPlugCount(); ++i) {
            KPlug* subPlug = (*mPlug->mSubPlugs)[i];
            if (subPlug->Accepts(mSide, mOther) || subPlug->HasOwnerEntry(mSide, mPlug, plugIndex))
                mChanges.Add({subPlug, -1});
        }
    }

    void Notify(kPlugAction action) {
        for (int i = 0; i < mChanges.GetCount(); ++i) {
            const Change change = mChanges[i];
            if (IsThere(change.SubPlug))
                change.SubPlug->Notify(action, change.Index, mOther, mType);
        }
    }

    /// Enters the connection where the position that the plug is about to give it falls.
    void Insert(int plugIndex) {
        for (Change& change : mChanges) {
            if (!IsThere(change.SubPlug))
                continue;
            change.Index = change.SubPlug->FindIndexFromOwnerPlugIndex(mSide, mPlug, plugIndex);
            change.SubPlug->mConnections.InsertAt(mSide, change.Index, mOther, mType);
        }
    }

    /// Notes where the sub-plugs have the connection that stands at a position of the plug; forgets those
    /// that don't have it.
    void Locate(int plugIndex) {
        for (int i = mChanges.GetCount() - 1; i >= 0; --i) {
            Change& change = mChanges[i];
            if (IsThere(change.SubPlug) && change.SubPlug->HasOwnerEntry(mSide, mPlug, plugIndex))
                change.Index = change.SubPlug->FindIndexFromOwnerPlugIndex(mSide, mPlug, plugIndex);
            else
                mChanges.RemoveAt(i);
        }
    }

    /// Removes the connection where it was located.
    void Remove() {
        for (const Change& change : mChanges)
            change.SubPlug->mConnections.RemoveAt(mSide, change.Index);
    }

private:
    struct Change {
        KPlug* SubPlug;
        int Index;
        bool operator==(const Change&) const = default;
    };

    int GetSubPlugCount() const { return mPlug->mSubPlugs ? mPlug->mSubPlugs->GetCount() : 0; }

    // A handler may have destroyed the sub-plug, or one of the two ends.
    bool IsThere(KPlug* subPlug) const { return mWatch.IsAlive() && mPlug->HasSubPlug(subPlug); }

    KPlug* mPlug;
    kConnectionSide mSide;
    KPlug* mOther;
    kConnectionType mType;
    KPlugWatch mWatch;
    KArrayTemplate<Change> mChanges;
};

// Asking.

bool KPlug::Accepts(kConnectionSide side, const KPlug* candidate) const {
    return HasPlugFlags(side == kSrcSide ? kAcceptsSrc : kAcceptsDst) && mFilter->Is(candidate);
}

bool KPlug::Request(kConnectionSide side, KPlug* candidate, kConnectionType type) {
    return Accepts(side, candidate) &&
           Notify(side == kSrcSide ? kPlugRequestSrc : kPlugRequestDst, -1, candidate, type);
}

bool KPlug::IsValidSrc(const KPlug* candidate, kConnectionType) const { return Accepts(kSrcSide, candidate); }
bool KPlug::IsValidDst(const KPlug* candidate, kConnectionType) const { return Accepts(kDstSide, candidate); }

bool KPlug::RequestValidSrc(KPlug* candidate, kConnectionType type) {
    return Request(kSrcSide, candidate, type);
}
bool KPlug::RequestValidDst(KPlug* candidate, kConnectionType type) {
    return Request(kDstSide, candidate, type);
}

// Connecting.

KPlug* KPlug::GetEntryAt(kConnectionSide side, int index) const {
    return index >= 0 && index < mConnections.GetCount(side) ? mConnections.GetPlug(side, index) : nullptr;
}

bool KPlug::ConnectSrc(KPlug* source, kConnectionType type) {
    return UserConnectBefore(source, nullptr, this, nullptr, type);
}

bool KPlug::ConnectDst(KPlug* destination, kConnectionType type) {
    return UserConnectBefore(this, nullptr, destination, nullptr, type);
}

bool KPlug::ConnectSrcAt(int index, KPlug* source, kConnectionType type) {
    return UserConnectBefore(source, nullptr, this, GetEntryAt(kSrcSide, index), type);
}

bool KPlug::ConnectDstAt(int index, KPlug* destination, kConnectionType type) {
    return UserConnectBefore(this, GetEntryAt(kDstSide, index), destination, nullptr, type);
}

bool KPlug::ConnectAt(KPlug* source, int sourceIndex, KPlug* destination, int destinationIndex,
                      kConnectionType type) {
    return source && destination &&
           UserConnectBefore(source, source->GetEntryAt(kDstSide, sourceIndex), destination,
                             destination->GetEntryAt(kSrcSide, destinationIndex), type);
}

bool KPlug::ConnectPlug(KPlug* source, KPlug* destination, kConnectionType type) {
    return UserConnectBefore(source, nullptr, destination, nullptr, type);
}

bool KPlug::UserConnectBefore(KPlug* source, KPlug* sourceSideEntry, KPlug* destination,
                              KPlug* destinationSideEntry, kConnectionType type) {
    if (!source || !destination || source == destination)
        return false;

    // What is connected to a plug at its end would outlive it.
    if (source->HasPlugFlags(kDestructed) || destination->HasPlugFlags(kDestructed))
        return false;
    if (destination->HasPlugFlags(kOneWay))
        type = static_cast<kConnectionType>(type | kConnectionOneWay);

    // Ask both ends; the source of a one-way connection has no say.
    KPlugWatch watch(source, destination);
    if (!destination->Request(kSrcSide, source, kConnectionDefault) || !watch.IsAlive())
        return false;
    if (!(type & kConnectionOneWay) &&
        (!source->Request(kDstSide, destination, kConnectionDefault) || !watch.IsAlive()))
        return false;

    if (source->HasPlugFlags(kSubPlug) || destination->HasPlugFlags(kSubPlug))
        return UserConnectBefore(GetConnectedPlug(source), sourceSideEntry, GetConnectedPlug(destination),
                                 destinationSideEntry, type);
    InternalConnectBefore(source, sourceSideEntry, destination, destinationSideEntry, type);
    return true;
}

void KPlug::InternalConnectBefore(KPlug* source, KPlug* sourceSideEntry, KPlug* destination,
                                  KPlug* destinationSideEntry, kConnectionType type) {
    const bool twoWay = !(type & kConnectionOneWay);
    KPlugWatch watch(source, destination);

    // Announce it to the plugs, then to their sub-plugs that take part.
    destination->Notify(kPlugConnectSrcBefore, -1, source, type);
    if (twoWay && watch.IsAlive())
        source->Notify(kPlugConnectDstBefore, -1, destination, type);
    SubPlugChange destinationSubPlugs(destination, kSrcSide, source, type);
    SubPlugChange sourceSubPlugs(source, kDstSide, destination, type);
    if (watch.IsAlive())
        destinationSubPlugs.FindForConnecting();
    if (twoWay && watch.IsAlive())
        sourceSubPlugs.FindForConnecting();
    destinationSubPlugs.Notify(kPlugConnectSrcBefore);
    sourceSubPlugs.Notify(kPlugConnectDstBefore);
    if (!watch.IsAlive() || source->HasPlugFlags(kDestructed | kSubPlug) ||
        destination->HasPlugFlags(kDestructed | kSubPlug))
        return;

    // Enter it everywhere. The positions are looked up last, since a handler may have changed the lists.
    const auto getPosition = [](KPlug* plug, kConnectionSide side, KPlug* entry) {
        const int index = entry ? plug->mConnections.Find(side, entry) : -1;
        return index >= 0 ? index : plug->mConnections.GetCount(side);
    };
    const kConnectionSide destinationList = twoWay ? kDstSide : kOneWayDstSide;
    const int destinationIndex = getPosition(destination, kSrcSide, destinationSideEntry);
    const int sourceIndex = getPosition(source, destinationList, sourceSideEntry);
    destinationSubPlugs.Insert(destinationIndex);
    sourceSubPlugs.Insert(sourceIndex);
    destination->mConnections.InsertSrcAt(destinationIndex, source, type);
    source->mConnections.InsertAt(destinationList, sourceIndex, destination, type);

    // Report it.
    destination->Notify(kPlugConnectSrcAfter, destinationIndex, source, type);
    if (twoWay && watch.IsAlive())
        source->Notify(kPlugConnectDstAfter, sourceIndex, destination, type);
    destinationSubPlugs.Notify(kPlugConnectSrcAfter);
    sourceSubPlugs.Notify(kPlugConnectDstAfter);
}

// Disconnecting.

bool KPlug::DisconnectSrcAt(int index) { return DisconnectPlug(GetEntryAt(kSrcSide, index), this); }
bool KPlug::DisconnectDstAt(int index) { return DisconnectPlug(this, GetEntryAt(kDstSide, index)); }

bool KPlug::DisconnectPlug(KPlug* source, KPlug* destination) {
    if (!source || !destination)
        return false;
    if (source->HasPlugFlags(kSubPlug) || destination->HasPlugFlags(kSubPlug))
        return DisconnectPlug(GetConnectedPlug(source), GetConnectedPlug(destination));

    // Flags and filters may have changed since the connection was made; they cannot hold a plug that dies.
    const bool dying = source->HasPlugFlags(kDestructed) || destination->HasPlugFlags(kDestructed);
    if (!dying && (!destination->Accepts(kSrcSide, source) || !source->Accepts(kDstSide, destination)))
        return false;

    const int destinationIndex = destination->FindSrc(source);
    const bool oneWay = destinationIndex >= 0 &&
                        (destination->mConnections.GetType(kSrcSide, destinationIndex) & kConnectionOneWay);
    const int sourceIndex = oneWay ? -1 : source->FindDst(destination);
    if (destinationIndex < 0 && sourceIndex < 0)
        return false;
    const kConnectionType type = destinationIndex >= 0
                                     ? destination->mConnections.GetType(kSrcSide, destinationIndex)
                                     : source->mConnections.GetType(kDstSide, sourceIndex);

    KPlugWatch watch(source, destination);
    SubPlugChange destinationSubPlugs(destination, kSrcSide, source, type);
    SubPlugChange sourceSubPlugs(source, kDstSide, destination, type);
    if (destinationIndex >= 0)
        destinationSubPlugs.FindForChanging(destinationIndex);
    if (sourceIndex >= 0)
        sourceSubPlugs.FindForChanging(sourceIndex);

    // Announce it.
    destination->DisconnectBegin();
    source->DisconnectBegin();
    if (destinationIndex >= 0)
        destination->Notify(kPlugDisconnectSrcBefore, destinationIndex, source, type);
    if (sourceIndex >= 0 && watch.IsAlive())
        source->Notify(kPlugDisconnectDstBefore, sourceIndex, destination, type);
    destinationSubPlugs.Notify(kPlugDisconnectSrcBefore);
    sourceSubPlugs.Notify(kPlugDisconnectDstBefore);
    if (!watch.IsAlive())
        return true;

    destinationSubPlugs.Locate(destination->FindSrc(source));
    sourceSubPlugs.Locate(source->FindDst(destination));
    CutConnection(source, destination);

    // Report it.
    if (destinationIndex >= 0)
        destination->Notify(kPlugDisconnectSrcAfter, destinationIndex, source, type);
    if (sourceIndex >= 0 && watch.IsAlive())
        source->Notify(kPlugDisconnectDstAfter, sourceIndex, destination, type);
    destinationSubPlugs.Notify(kPlugDisconnectSrcAfter);
    sourceSubPlugs.Notify(kPlugDisconnectDstAfter);
    if (!watch.IsAlive())
        return true;
    destination->DisconnectEnd();
    source->DisconnectEnd();

    // A plug may have lost what it was for; in a replacement it gets a new one at once.
    KPlugWatch sourceWatch(source);
    if (!source->IsInReplace(destination, source)) {
        RequestCleanUp(destination);
        if (sourceWatch.IsAlive())
            RequestCleanUp(source);
    }
    return true;
}

/// Takes the last connection of the pair off both lists.
void KPlug::CutConnection(KPlug* source, KPlug* destination) {
    const int index = destination->FindSrc(source);
    const bool oneWay =
        index >= 0 && (destination->mConnections.GetType(kSrcSide, index) & kConnectionOneWay);
    destination->RemoveLastConnection(kSrcSide, source);
    source->RemoveLastConnection(oneWay ? kOneWayDstSide : kDstSide, destination);
}

void KPlug::RemoveLastConnection(kConnectionSide side, KPlug* other) {
    const int index = mConnections.Find(side, other);
    for (int i = 0; mSubPlugs && i < mSubPlugs->GetCount(); ++i) {
        if ((*mSubPlugs)[i]->HasOwnerEntry(side, this, index))
            (*mSubPlugs)[i]->RemoveLastConnection(side, other);
    }
    mConnections.RemoveAt(side, index);
}

void KPlug::DisconnectAllOf(kConnectionSide side, KPlugFilter* filter, const KPlug* except) {
    // Most plugs are properties without connections.
    int index = mConnections.GetCount(side) - 1;
    if (index < 0)
        return;

    CleanUpDelay delay(this);
    while (index >= 0) {
        KPlug* other = mConnections.GetPlug(side, index);
        if (other != except && (!filter || filter->Is(other)))
            side == kSrcSide ? DisconnectPlug(other, this) : DisconnectPlug(this, other);

        // One disconnection may cause others, and even end this plug.
        if (!delay.IsPlugAlive())
            return;
        index = std::min(index, mConnections.GetCount(side)) - 1;
    }
}

void KPlug::DisconnectAllSrc(int classId) {
    if (KPlugFilter* filter = KPlug_GetFilter(classId))
        DisconnectAllOf(kSrcSide, filter);
}

void KPlug::DisconnectAllDst(int classId) {
    if (KPlugFilter* filter = KPlug_GetFilter(classId))
        DisconnectAllOf(kDstSide, filter);
}

void KPlug::RequestCleanUp(KPlug* plug) {
    if (plug->HasPlugFlags(kDestructed))
        return;
    if (plug->mCleanUpDelays > 0)
        plug->mCleanUpPending = true;
    else
        plug->PlugCleanUp(plug);
}

KPlug::CleanUpDelay::~CleanUpDelay() {
    if (!mWatch.IsAlive() || --mPlug->mCleanUpDelays > 0 || !mPlug->mCleanUpPending)
        return;
    mPlug->mCleanUpPending = false;
    RequestCleanUp(mPlug);
}

// Replacing.

void KPlug::NotifyReplace(KPlug* plug, kPlugAction action, KPlug* other, KPlug* replacement) {
    KPlugWatch watch(plug, other, replacement);
    plug->Notify(action, -1, other, kConnectionDefault, replacement);
    for (int i = 0; watch.IsAlive() && plug->mSubPlugs && i < plug->mSubPlugs->GetCount(); ++i)
        (*plug->mSubPlugs)[i]->PlugNotify(nullptr, action, plug, -1, other, kConnectionDefault, replacement);
}

bool KPlug::Replace(kConnectionSide side, KPlug* oldPlug, KPlug* newPlug, int index) {
    const int oldIndex = mConnections.Find(side, oldPlug);
    if (oldIndex < 0)
        return false;

    KPlug* source = side == kDstSide ? this : oldPlug;
    KPlug* destination = side == kDstSide ? oldPlug : this;
    KPlugWatch sourceWatch(source), destinationWatch(destination), newWatch(newPlug);
    const auto allAlive = [&] {
        return sourceWatch.IsAlive() && destinationWatch.IsAlive() && newWatch.IsAlive();
    };
    NotifyReplace(destination, kPlugReplaceOfDstBegin, source, newPlug);
    if (allAlive())
        NotifyReplace(source, kPlugReplaceOfSrcBegin, destination, newPlug);

    // The new plug takes the old one's place, and this plug the asked place among the new one's connections.
    bool connected = false;
    if (allAlive() && DisconnectPlug(source, destination) && newPlug && allAlive()) {
        KPlug* entryHere = GetEntryAt(side, oldIndex);
        KPlug* entryThere = newPlug->GetEntryAt(GetOtherSide(side), index);
        connected = side == kDstSide
                        ? UserConnectBefore(this, entryHere, newPlug, entryThere, kConnectionDefault)
                        : UserConnectBefore(newPlug, entryThere, this, entryHere, kConnectionDefault);
    }

    // Whoever heard of the begin hears of the end, even when the other plugs are gone.
    const auto getIfAlive = [](KPlug* plug, const KPlugWatch& watch) {
        return watch.IsAlive() ? plug : nullptr;
    };
    if (destinationWatch.IsAlive())
        NotifyReplace(destination, kPlugReplaceOfDstEnd, getIfAlive(source, sourceWatch),
                      getIfAlive(newPlug, newWatch));
    if (sourceWatch.IsAlive())
        NotifyReplace(source, kPlugReplaceOfSrcEnd, getIfAlive(destination, destinationWatch),
                      getIfAlive(newPlug, newWatch));
    if (sourceWatch.IsAlive())
        RequestCleanUp(source);
    if (destinationWatch.IsAlive())
        RequestCleanUp(destination);
    return connected;
}

bool KPlug::ReplaceInSrc(KPlug* oldSource, KPlug* newSource, int index) {
    return Replace(kSrcSide, oldSource, newSource, index);
}

bool KPlug::ReplaceInDst(KPlug* oldDestination, KPlug* newDestination, int index) {
    return Replace(kDstSide, oldDestination, newDestination, index);
}

bool KPlug::ReplaceAt(kConnectionSide side, int index, KPlug* newPlug) {
    if (KPlug* oldPlug = GetEntryAt(side, index))
        return Replace(side, oldPlug, newPlug, -1);
    return side == kSrcSide ? ConnectSrc(newPlug) : ConnectDst(newPlug);
}

bool KPlug::ReplaceSrcAt(int index, KPlug* newSource) { return ReplaceAt(kSrcSide, index, newSource); }
bool KPlug::ReplaceDstAt(int index, KPlug* newDestination) {
    return ReplaceAt(kDstSide, index, newDestination);
}

// Moving.

bool KPlug::MoveSrcAt(int from, int to) {
    if (from == to || !GetEntryAt(kSrcSide, from) || !GetEntryAt(kSrcSide, to))
        return false;
    if (HasPlugFlags(kSubPlug))
        return mOwner && mOwner->MoveSrcAt(GetSrc(from), GetSrc(to));
    return InternalMoveSrcBefore(from, to > from ? to + 1 : to);
}

bool KPlug::MoveSrcAt(KPlug* plug, KPlug* atPlug) { return MoveSrcAt(FindSrc(plug), FindSrc(atPlug)); }

bool KPlug::InternalMoveSrcBefore(int from, int before) {
    if (!GetEntryAt(kSrcSide, from) || before < 0 || before > GetSrcCount() || before == from ||
        before == from + 1)
        return false;

    KPlug* plug = GetSrc(from);
    const kConnectionType type = mConnections.GetType(kSrcSide, from);
    KPlugWatch watch(this, plug);
    SubPlugChange subPlugs(this, kSrcSide, plug, type);
    subPlugs.FindForChanging(from);
    subPlugs.Locate(from);
    subPlugs.Notify(kPlugMoveBefore);
    if (watch.IsAlive())
        Notify(kPlugMoveBefore, from, plug, type);
    if (!watch.IsAlive() || GetEntryAt(kSrcSide, from) != plug)
        return true;

    // A handler may have shortened the list.
    const int to = std::min(before > from ? before - 1 : before, GetSrcCount() - 1);
    subPlugs.Locate(from);
    subPlugs.Remove();
    mConnections.RemoveSrcAt(from);
    subPlugs.Insert(to);
    mConnections.InsertSrcAt(to, plug, type);
    subPlugs.Notify(kPlugMoveAfter);
    if (watch.IsAlive())
        Notify(kPlugMoveAfter, to, plug, type);
    return true;
}

bool KPlug::SwapSrc(int first, int second) {
    const int earlier = std::min(first, second);
    const int later = std::max(first, second);
    KPlugWatch watch(this);
    if (MoveSrcAt(later, earlier) && watch.IsAlive())
        MoveSrcAt(earlier + 1, later);
    return true;
}

// Sub-plugs. Their lists are subsequences of their owner's, in the same order.

int KPlug::FindIndexFromOwnerPlugIndex(kConnectionSide side, KPlug* owner, int ownerIndex) {
    if (ownerIndex < 0)
        return -1;

    // From the end, where most changes happen.
    int index = mConnections.GetCount(side);
    for (int i = owner->mConnections.GetCount(side) - 1; i >= ownerIndex && index > 0; --i) {
        if (owner->mConnections.GetPlug(side, i) == mConnections.GetPlug(side, index - 1))
            --index;
    }
    return index;
}

bool KPlug::HasOwnerEntry(kConnectionSide side, KPlug* owner, int ownerIndex) {
    KPlug* entry = owner->GetEntryAt(side, ownerIndex);
    return entry && GetEntryAt(side, FindIndexFromOwnerPlugIndex(side, owner, ownerIndex)) == entry;
}

int KPlug::FindSrcIndexFromOwnerPlugIndex(KPlug* owner, int ownerIndex) {
    return FindIndexFromOwnerPlugIndex(kSrcSide, owner, ownerIndex);
}

int KPlug::FindDstIndexFromOwnerPlugIndex(KPlug* owner, int ownerIndex) {
    return FindIndexFromOwnerPlugIndex(kDstSide, owner, ownerIndex);
}

void KPlug::SubPlugAdd(KPlug* subPlug) {
    if (!mSubPlugs)
        mSubPlugs = new KArrayTemplate<KPlug*>(4);
    mSubPlugs->Add(subPlug);
    SubPlugFill(subPlug);
}

void KPlug::SubPlugRemove(KPlug* subPlug) {
    // Without its owner a view would not hear when a plug that it shows is gone.
    if (mSubPlugs && mSubPlugs->RemoveIt(subPlug))
        subPlug->mConnections.Clear();
}

void KPlug::SubPlugFill(KPlug* subPlug) {
    for (const kConnectionSide side : {kSrcSide, kDstSide}) {
        for (int i = 0; i < mConnections.GetCount(side); ++i) {
            KPlug* plug = mConnections.GetPlug(side, i);
            if (subPlug->Accepts(side, plug))
                subPlug->mConnections.InsertAt(side, subPlug->mConnections.GetCount(side), plug,
                                               mConnections.GetType(side, i));
        }
    }
}

KPlug* KPlug::SubPlugFind(KPlugFilter* filter) {
    if (!filter || filter->IsEqual(K_CLASS_ANY) || filter->IsEqual(ClassId))
        return this;

    // A view that somebody else made may be restricted to one side.
    for (int i = mSubPlugs ? mSubPlugs->GetCount() - 1 : -1; i >= 0; --i) {
        KPlug* subPlug = (*mSubPlugs)[i];
        if (subPlug->HasPlugFlags(kOwnedSubPlug) && filter->IsEqual(subPlug->mFilter))
            return subPlug;
    }
    return nullptr;
}

KPlug* KPlug::SubPlugGetOrCreate(KPlugFilter* filter) {
    if (KPlug* subPlug = SubPlugFind(filter))
        return subPlug;

    KPlug* subPlug = SubPlugInstanciate(filter);
    ConnectOwnedPlug(subPlug);
    subPlug->mFilter = filter;
    if (!subPlug->HasPlugFlags(kSubPlug)) {
        subPlug->ModifyPlugFlags(kSubPlug, true);
        SubPlugAdd(subPlug);
    }
    subPlug->ModifyPlugFlags(kOwnedSubPlug, true);
    return subPlug;
}

KPlug* KPlug::OfClass(int classId) { return SubPlugGetOrCreate(KPlug_GetFilter(classId)); }

void KPlug::SubPlugRemoveAll() {
    while (mSubPlugs && mSubPlugs->GetCount() > 0) {
        KPlug* subPlug = mSubPlugs->GetLast();
        SubPlugRemove(subPlug);
        if (subPlug->HasPlugFlags(kOwnedSubPlug)) {
            subPlug->ModifyPlugFlags(kDestructed, true);
            subPlug->Destroy();
        }
    }
}

void KPlug::InternalClear() {
    if (!HasPlugFlags(kSubPlug)) {
        DisconnectAllSrc();
        DisconnectAllDst();
    }
    SubPlugRemoveAll();
}

void KPlug::SetFilter(KPlugFilter* filter, kType type) {
    // A view has no connections of its own, and shows others when its filter changes.
    const bool isSubPlug = type == kSubPlugType;
    KPlugWatch watch(this);
    if (HasPlugFlags(kSubPlug) && mOwner)
        mOwner->SubPlugRemove(this);
    else if (isSubPlug)
        DisconnectEverything();
    if (!watch.IsAlive())
        return;

    mFilter = filter;
    ModifyPlugFlags(kSubPlug, isSubPlug);
    if (isSubPlug && mOwner)
        mOwner->SubPlugAdd(this);
}

} // namespace ozaplugins_200602_KBaselib
