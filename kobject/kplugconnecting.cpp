#include "kobject/kplug.h"

#include <algorithm>

namespace ozaplugins_200602_KBaselib {

namespace {

kConnectionSide GetOtherSide(kConnectionSide side) { return side == kSrcSide ? kDstSide : kSrcSide; }

constexpr int kShortRow = 8;

/// The position of an entry that is the only one of its kind, or -1. Whoever moves or destroys the neighbours
/// in a long row, one after the other, finds each where the one before was, or at an end.
template <typename IsWanted> int FindOnlyWhere(const KPlugRow& row, IsWanted isWanted) {
    static constinit int lastFound = 0;
    const int count = row.GetCount();
    if (count <= kShortRow)
        return row.FindLastWhere(isWanted);
    for (int distance = 0; distance < kShortRow; ++distance) {
        for (const int index : {lastFound - distance, lastFound + distance}) {
            if (index >= 0 && index < count && isWanted(row[index]))
                return lastFound = index;
        }
    }
    return lastFound = row.FindNearEndWhere(isWanted);
}

} // namespace

// Positions. A connection stands in the lists of both ends, so the shorter list tells what to look for in the
// longer one. Two plugs may be connected more than once; the connections of a pair then correspond in their
// order.

int KPlug::CountConnections(const KPlug* source, const KPlug* destination) {
    const KPlugRow& sources = destination->GetConnections().GetRow(kSrcSide);
    const KPlugRow& destinations = source->GetConnections().GetRow(kDstSide);
    const KPlugRow& oneWayDestinations = source->GetConnections().GetRow(kOneWayDstSide);
    if (sources.GetCount() <= destinations.GetCount() + oneWayDestinations.GetCount())
        return sources.CountPlug(source);
    return destinations.CountPlug(destination) + oneWayDestinations.CountPlug(destination);
}

/// The last position of the other plug.
int KPlug::FindConnection(kConnectionSide side, const KPlug* other) const {
    const KPlugRow& row = GetConnections().GetRow(side);
    if (!other || row.GetCount() <= kShortRow)
        return row.FindLast(other);

    if (row.IsLong())
        return row.FindLast(other);
    const KPlug* self = GetConnectedPlug(this);
    const int count = side == kSrcSide ? CountConnections(other, self) : CountConnections(self, other);
    if (count != 1)
        return count == 0 ? -1 : row.FindLast(other);
    return FindOnlyWhere(row, [other](const KPlugRow::Entry& entry) { return entry.Plug == other; });
}

/// Where the connection at a position of this plug stands at its other end.
int KPlug::FindAtOtherEnd(kConnectionSide side, int index) const {
    const KPlugRow& row = GetConnections().GetRow(side);
    const KPlugRow::Entry entry = row[index];
    const int oneWay = entry.Type & kConnectionOneWay;
    const KPlugRow& otherRow = entry.Plug->GetConnections().GetRow(side != kSrcSide ? kSrcSide
                                                                   : oneWay         ? kOneWayDstSide
                                                                                    : kDstSide);
    if (const int only = otherRow.IsLong() ? otherRow.FindOnly(this) : KPlugRow::kSeveral; only >= 0)
        return only;
    const auto isSameHere = [&](const KPlugRow::Entry& candidate) {
        return candidate.Plug == entry.Plug && (candidate.Type & kConnectionOneWay) == oneWay;
    };
    const auto isSameThere = [&](const KPlugRow::Entry& candidate) {
        return candidate.Plug == this && (candidate.Type & kConnectionOneWay) == oneWay;
    };

    // Most pairs are connected once.
    int count = 0;
    if (row.GetCount() < otherRow.GetCount())
        row.FindLastWhere(
            [&](const KPlugRow::Entry& candidate) { return isSameHere(candidate) && ++count > 1; });
    else
        otherRow.FindLastWhere(
            [&](const KPlugRow::Entry& candidate) { return isSameThere(candidate) && ++count > 1; });
    if (count == 1)
        return FindOnlyWhere(otherRow, isSameThere);

    // The place among the others of the pair, counted from the end that is nearer.
    if (index < row.GetCount() - index) {
        int earlierOnes = 0;
        for (int i = 0; i < index; ++i)
            earlierOnes += isSameHere(row[i]);
        int otherIndex = 0;
        while (!isSameThere(otherRow[otherIndex]) || earlierOnes-- > 0)
            ++otherIndex;
        return otherIndex;
    }
    int laterOnes = 0;
    for (int i = index + 1; i < row.GetCount(); ++i)
        laterOnes += isSameHere(row[i]);
    return otherRow.FindLastWhere(
        [&](const KPlugRow::Entry& candidate) { return isSameThere(candidate) && laterOnes-- == 0; });
}

KPlug::Connection KPlug::GetConnection(kConnectionSide side, int index) {
    KPlug* other = GetConnections().GetPlug(side, index);
    const kConnectionType type = GetConnections().GetType(side, index);
    const int otherIndex = FindAtOtherEnd(side, index);
    return side == kSrcSide ? Connection{other, this, otherIndex, index, type}
                            : Connection{this, other, index, otherIndex, type};
}

KPlug* KPlug::GetEntryAt(kConnectionSide side, int index) const {
    return index >= 0 && index < GetConnections().GetCount(side) ? GetConnections().GetPlug(side, index)
                                                                 : nullptr;
}

/// A view's position becomes that of its owner.
KPlug::Place KPlug::GetPlace(kConnectionSide side, int index) const {
    const KPlug* entry = GetEntryAt(side, index);
    if (!entry)
        return {};
    return {HasPlugFlags(kSubPlug) ? FindInOwner(side, index) : index, entry};
}

/// Where the place is by now; the end when there is none any more.
int KPlug::FindPlace(kConnectionSide side, const Place& place) const {
    if (place.Entry && GetEntryAt(side, place.Index) == place.Entry)
        return place.Index;
    const int index = place.Entry ? GetConnections().Find(side, place.Entry) : -1;
    return index >= 0 ? index : GetConnections().GetCount(side);
}

// Sub-plugs. Their lists are subsequences of their owner's, in the same order, so each position is found from
// the end of the lists that is nearer.

KPlug::ViewPlace KPlug::FindInView(kConnectionSide side, const KPlug* owner, int ownerIndex) const {
    const KPlugRow& row = GetConnections().GetRow(side);
    const KPlugRow& ownerRow = owner->GetConnections().GetRow(side);
    const int count = row.GetCount();
    const KPlug* entry = owner->GetEntryAt(side, ownerIndex);
    if (!entry)
        return {count, false};

    // Most views show everything that their owner has: a parent's view of its children.
    if (count == ownerRow.GetCount() && row[ownerIndex].Plug == entry)
        return {ownerIndex, true};
    if (ownerRow.IsLong()) {
        // The place of the entry, or the one behind what the view shows before it.
        int index = ownerIndex;
        int found = row.FindOnly(entry);
        while (found == KPlugRow::kMissing && index > 0)
            found = row.FindOnly(ownerRow[--index].Plug);
        if (found != KPlugRow::kSeveral)
            return {index == ownerIndex ? std::max(found, 0) : found + 1, index == ownerIndex && found >= 0};
    }
    if (ownerIndex < ownerRow.GetCount() - ownerIndex) {
        int before = 0;
        for (int i = 0; i < ownerIndex && before < count; ++i)
            before += ownerRow[i].Plug == row[before].Plug;
        return {before, entry && before < count && row[before].Plug == entry};
    }
    int behind = 0;
    for (int i = ownerRow.GetCount() - 1; i > ownerIndex && behind < count; --i)
        behind += ownerRow[i].Plug == row[count - 1 - behind].Plug;
    const bool isShown = entry && behind < count && row[count - 1 - behind].Plug == entry;
    return {count - behind - isShown, isShown};
}

/// Where this view has an entry of its owner, or -1.
int KPlug::FindShown(kConnectionSide side, const KPlug* owner, int ownerIndex) const {
    const KPlugRow& ownerRow = owner->GetConnections().GetRow(side);
    if (ownerRow.IsLong()) {
        const int only = GetConnections().GetRow(side).FindOnly(ownerRow[ownerIndex].Plug);
        if (only != KPlugRow::kSeveral)
            return only;
    }
    const ViewPlace place = FindInView(side, owner, ownerIndex);
    return place.IsShown ? place.Index : -1;
}

/// The other way round, for a position of this view.
int KPlug::FindInOwner(kConnectionSide side, int index) const {
    const KPlugRow& row = GetConnections().GetRow(side);
    const KPlugRow& ownerRow = mOwner->GetConnections().GetRow(side);
    if (row.GetCount() == ownerRow.GetCount())
        return index;
    int ownerIndex = ownerRow.IsLong() ? ownerRow.FindOnly(row[index].Plug) : KPlugRow::kSeveral;
    if (ownerIndex >= 0)
        return ownerIndex;
    if (index < row.GetCount() - index) {
        ownerIndex = -1;
        for (int i = 0; i <= index; ++i) {
            do
                ++ownerIndex;
            while (ownerRow[ownerIndex].Plug != row[i].Plug);
        }
        return ownerIndex;
    }
    ownerIndex = ownerRow.GetCount();
    for (int i = row.GetCount() - 1; i >= index; --i) {
        do
            --ownerIndex;
        while (ownerRow[ownerIndex].Plug != row[i].Plug);
    }
    return ownerIndex;
}

int KPlug::FindSrcIndexFromOwnerPlugIndex(KPlug* owner, int ownerIndex) {
    return ownerIndex < 0 ? -1 : FindInView(kSrcSide, owner, ownerIndex).Index;
}

int KPlug::FindDstIndexFromOwnerPlugIndex(KPlug* owner, int ownerIndex) {
    return ownerIndex < 0 ? -1 : FindInView(kDstSide, owner, ownerIndex).Index;
}

/// The sub-plugs of one plug that a change of its connections concerns, each with its own position.
class KPlug::SubPlugChange {
public:
    SubPlugChange(KPlug* plug, kConnectionSide side, KPlug* other, kConnectionType type)
        : mPlug(plug), mSide(side), mOther(other), mType(type), mWatch(plug, other) {}

    /// Those that accept the new connection.
    void FindForConnecting() {
        for (int i = 0; mWatch.IsAlive() && i < mPlug->GetSubPlugCount(); ++i) {
            KPlug* subPlug = mPlug->GetSubPlug(i);
            if (subPlug->Request(mSide, mOther, kConnectionDefault) && mChanges.Add({subPlug, -1}) < 0)
                mIsComplete = false;
        }
    }

    /// Whether all of them can take the connection; false when no memory is left.
    bool MakeRoom() {
        for (const Change& change : mChanges)
            mIsComplete = mIsComplete && (!IsThere(change.SubPlug) || change.SubPlug->MakeRoom(mSide));
        return mIsComplete;
    }

    /// Those whose class fits, and those that have the connection at a position of the plug whatever they
    /// accept now.
    void FindForDisconnecting(int plugIndex) {
        for (int i = 0; i < mPlug->GetSubPlugCount(); ++i) {
            KPlug* subPlug = mPlug->GetSubPlug(i);
            if (subPlug->Accepts(mSide, mOther) || subPlug->FindShown(mSide, mPlug, plugIndex) >= 0)
                mChanges.Add({subPlug, -1});
        }
    }

    /// Those in which the connection changes its place when it moves; a view that keeps its order hears
    /// nothing.
    void FindForMoving(int from, int before) {
        for (int i = 0; i < mPlug->GetSubPlugCount(); ++i) {
            KPlug* subPlug = mPlug->GetSubPlug(i);
            const int index = subPlug->FindShown(mSide, mPlug, from);
            const int target = index >= 0 ? subPlug->FindInView(mSide, mPlug, before).Index : index;
            if (target != index && target != index + 1)
                mChanges.Add({subPlug, index});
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
            change.Index = change.SubPlug->FindInView(mSide, mPlug, plugIndex).Index;
            change.SubPlug->ChangeConnections().InsertAt(mSide, change.Index, mOther, mType);
        }
    }

    /// Notes where the sub-plugs have the connection that stands at a position of the plug; forgets those
    /// that don't have it.
    void Locate(int plugIndex) {
        for (int i = mChanges.GetCount() - 1; i >= 0; --i) {
            Change& change = mChanges[i];
            change.Index = IsThere(change.SubPlug) ? change.SubPlug->FindShown(mSide, mPlug, plugIndex) : -1;
            if (change.Index < 0)
                mChanges.RemoveAt(i);
        }
    }

private:
    struct Change {
        KPlug* SubPlug;
        int Index;
        bool operator==(const Change&) const = default;
    };

    // A handler may have destroyed the sub-plug, or one of the two ends.
    bool IsThere(KPlug* subPlug) const { return mWatch.IsAlive() && mPlug->HasSubPlug(subPlug); }

    KPlug* mPlug;
    kConnectionSide mSide;
    KPlug* mOther;
    kConnectionType mType;
    KPlugWatch mWatch;
    KArrayTemplate<Change> mChanges;
    bool mIsComplete = true;
};

// Asking.

bool KPlug::Accepts(kConnectionSide side, const KPlug* candidate) const {
    return HasPlugFlags(side == kSrcSide ? kAcceptsSrc : kAcceptsDst) &&
           (!mExtras->Filter || mExtras->Filter->Is(candidate));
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

bool KPlug::ConnectSrc(KPlug* source, kConnectionType type) { return Connect(source, {}, this, {}, type); }

bool KPlug::ConnectDst(KPlug* destination, kConnectionType type) {
    return Connect(this, {}, destination, {}, type);
}

bool KPlug::ConnectSrcAt(int index, KPlug* source, kConnectionType type) {
    return Connect(source, {}, this, GetPlace(kSrcSide, index), type);
}

bool KPlug::ConnectDstAt(int index, KPlug* destination, kConnectionType type) {
    return Connect(this, GetPlace(kDstSide, index), destination, {}, type);
}

bool KPlug::ConnectAt(KPlug* source, int sourceIndex, KPlug* destination, int destinationIndex,
                      kConnectionType type) {
    return source && destination &&
           Connect(source, source->GetPlace(kDstSide, sourceIndex), destination,
                   destination->GetPlace(kSrcSide, destinationIndex), type);
}

bool KPlug::ConnectPlug(KPlug* source, KPlug* destination, kConnectionType type) {
    return Connect(source, {}, destination, {}, type);
}

bool KPlug::Connect(KPlug* source, const Place& sourcePlace, KPlug* destination,
                    const Place& destinationPlace, kConnectionType type) {
    return RequestConnection(source, destination, type) &&
           MakeConnection(source, sourcePlace, destination, destinationPlace, type);
}

/// Asks both ends. Views are asked for themselves, and then give way to their owners.
bool KPlug::RequestConnection(KPlug*& source, KPlug*& destination, kConnectionType& type) {
    while (true) {
        if (!source || !destination || source == destination)
            return false;

        // What is connected to a plug at its end would outlive it.
        if (source->HasPlugFlags(kDestructed) || destination->HasPlugFlags(kDestructed))
            return false;
        if (destination->HasPlugFlags(kOneWay))
            type = static_cast<kConnectionType>(type | kConnectionOneWay);

        // The source of a one-way connection has no say.
        KPlugWatch watch(source, destination);
        if (!destination->Request(kSrcSide, source, kConnectionDefault) || !watch.IsAlive())
            return false;
        if (!(type & kConnectionOneWay) &&
            (!source->Request(kDstSide, destination, kConnectionDefault) || !watch.IsAlive()))
            return false;

        if (!source->HasPlugFlags(kSubPlug) && !destination->HasPlugFlags(kSubPlug))
            return true;
        source = GetConnectedPlug(source);
        destination = GetConnectedPlug(destination);
    }
}

/// Connects without asking; false when a handler that heard of it has ended one of the two, or when no memory
/// is left.
bool KPlug::MakeConnection(KPlug* source, const Place& sourcePlace, KPlug* destination,
                           const Place& destinationPlace, kConnectionType type) {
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
        return false;

    // Enter it everywhere or nowhere. The positions are looked up last, since a handler may have changed the
    // lists.
    const kConnectionSide sourceSide = twoWay ? kDstSide : kOneWayDstSide;
    if (!destination->MakeRoom(kSrcSide) || !source->MakeRoom(sourceSide) ||
        !destinationSubPlugs.MakeRoom() || !sourceSubPlugs.MakeRoom())
        return false;
    const int destinationIndex = destination->FindPlace(kSrcSide, destinationPlace);
    const int sourceIndex = source->FindPlace(sourceSide, twoWay ? sourcePlace : Place());
    destinationSubPlugs.Insert(destinationIndex);
    sourceSubPlugs.Insert(sourceIndex);
    destination->ChangeConnections().InsertSrcAt(destinationIndex, source, type);
    source->ChangeConnections().InsertAt(sourceSide, sourceIndex, destination, type);

    // Report it.
    destination->Notify(kPlugConnectSrcAfter, destinationIndex, source, type);
    if (twoWay && watch.IsAlive())
        source->Notify(kPlugConnectDstAfter, sourceIndex, destination, type);
    destinationSubPlugs.Notify(kPlugConnectSrcAfter);
    sourceSubPlugs.Notify(kPlugConnectDstAfter);
    return true;
}

// Disconnecting.

bool KPlug::DisconnectSrcAt(int index) { return DisconnectAt(kSrcSide, index); }
bool KPlug::DisconnectDstAt(int index) { return DisconnectAt(kDstSide, index); }

bool KPlug::DisconnectPlug(KPlug* source, KPlug* destination) {
    source = source ? GetConnectedPlug(source) : nullptr;
    destination = destination ? GetConnectedPlug(destination) : nullptr;
    return source && destination && destination->DisconnectAt(kSrcSide, destination->FindSrc(source));
}

bool KPlug::DisconnectAt(kConnectionSide side, int index) {
    if (!GetEntryAt(side, index))
        return false;
    if (HasPlugFlags(kSubPlug))
        return mOwner->DisconnectAt(side, FindInOwner(side, index));

    const Connection connection = GetConnection(side, index);
    if (!CanDisconnect(connection.Source, connection.Destination))
        return false;
    KPlugWatch sourceWatch(connection.Source), destinationWatch(connection.Destination);
    CutConnection(connection);
    FinishDisconnecting(sourceWatch, connection.Source, destinationWatch, connection.Destination);

    // A plug may have lost what it was for; in a replacement it gets a new one at once.
    if (sourceWatch.IsAlive() && connection.Source->IsInReplace(connection.Destination, connection.Source))
        return true;
    if (destinationWatch.IsAlive())
        RequestCleanUp(connection.Destination);
    if (sourceWatch.IsAlive())
        RequestCleanUp(connection.Source);
    return true;
}

/// Flags and filters may have changed since the connection was made; they cannot hold a plug that dies.
bool KPlug::CanDisconnect(const KPlug* source, const KPlug* destination) {
    return source->HasPlugFlags(kDestructed) || destination->HasPlugFlags(kDestructed) ||
           (destination->Accepts(kSrcSide, source) && source->Accepts(kDstSide, destination));
}

/// Takes the connection off, telling both ends; false when it had gone before its turn came. Each end still
/// has to hear that the disconnecting is over.
bool KPlug::CutConnection(Connection connection) {
    KPlug* source = connection.Source;
    KPlug* destination = connection.Destination;
    const kConnectionType type = connection.Type;
    const bool twoWay = !connection.IsOneWay();
    KPlugWatch watch(source, destination);
    SubPlugChange destinationSubPlugs(destination, kSrcSide, source, type);
    SubPlugChange sourceSubPlugs(source, kDstSide, destination, type);
    destinationSubPlugs.FindForDisconnecting(connection.DestinationIndex);
    if (twoWay)
        sourceSubPlugs.FindForDisconnecting(connection.SourceIndex);

    // Announce it.
    destination->DisconnectBegin();
    if (watch.IsAlive())
        source->DisconnectBegin();
    if (watch.IsAlive())
        destination->Notify(kPlugDisconnectSrcBefore, connection.DestinationIndex, source, type);
    if (twoWay && watch.IsAlive())
        source->Notify(kPlugDisconnectDstBefore, connection.SourceIndex, destination, type);
    destinationSubPlugs.Notify(kPlugDisconnectSrcBefore);
    sourceSubPlugs.Notify(kPlugDisconnectDstBefore);
    if (!watch.IsAlive())
        return false;

    // A handler may have moved it, or taken it off itself.
    int index = connection.DestinationIndex;
    if (destination->GetEntryAt(kSrcSide, index) != source ||
        destination->GetConnections().GetType(kSrcSide, index) != type)
        index = destination->GetConnections().GetRow(kSrcSide).FindLastWhere(
            [&](const KPlugRow::Entry& entry) { return entry.Plug == source && entry.Type == type; });
    if (index < 0)
        return false;
    connection = destination->GetConnection(kSrcSide, index);
    destinationSubPlugs.Locate(connection.DestinationIndex);
    sourceSubPlugs.Locate(connection.SourceIndex);
    RemoveConnection(connection);

    // Report it.
    destination->Notify(kPlugDisconnectSrcAfter, connection.DestinationIndex, source, type);
    if (twoWay && watch.IsAlive())
        source->Notify(kPlugDisconnectDstAfter, connection.SourceIndex, destination, type);
    destinationSubPlugs.Notify(kPlugDisconnectSrcAfter);
    sourceSubPlugs.Notify(kPlugDisconnectDstAfter);
    return true;
}

void KPlug::FinishDisconnecting(const KPlugWatch& sourceWatch, KPlug* source,
                                const KPlugWatch& destinationWatch, KPlug* destination) {
    if (destinationWatch.IsAlive())
        destination->DisconnectEnd();
    if (sourceWatch.IsAlive())
        source->DisconnectEnd();
}

/// Takes the connection off both lists and all views, and tells nobody.
void KPlug::RemoveConnection(const Connection& connection) {
    connection.Destination->RemoveEntry(kSrcSide, connection.DestinationIndex);
    connection.Source->RemoveEntry(connection.GetSourceSide(), connection.SourceIndex);
}

void KPlug::RemoveEntry(kConnectionSide side, int index) {
    for (int i = 0; side != kOneWayDstSide && i < GetSubPlugCount(); ++i) {
        const int shown = GetSubPlug(i)->FindShown(side, this, index);
        if (shown >= 0)
            GetSubPlug(i)->ChangeConnections().RemoveAt(side, shown);
    }
    ChangeConnections().RemoveAt(side, index);
}

void KPlug::DisconnectAllOf(kConnectionSide side, KPlugFilter* filter, const KPlug* except) {
    // Most plugs are properties without connections.
    int index = GetConnections().GetCount(side) - 1;
    if (index < 0)
        return;

    CleanUpDelay delay(this);
    while (index >= 0) {
        KPlug* other = GetConnections().GetPlug(side, index);
        if (other != except && (!filter || filter->Is(other)))
            DisconnectAt(side, index);

        // One disconnection may cause others, and even end this plug.
        if (!delay.IsPlugAlive())
            return;
        index = std::min(index, GetConnections().GetCount(side)) - 1;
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
    if (plug->mExtras->CleanUpDelays > 0)
        plug->mExtras->CleanUpPending = true;
    else
        plug->PlugCleanUp(plug);
}

KPlug::CleanUpDelay::~CleanUpDelay() {
    if (!mWatch.IsAlive() || --mPlug->mExtras->CleanUpDelays > 0 || !mPlug->mExtras->CleanUpPending)
        return;
    mPlug->mExtras->CleanUpPending = false;
    RequestCleanUp(mPlug);
}

// Replacing.

/// The connection at a position goes over to a new plug, which enters this plug at a position of its own
/// list. When the new plug refuses, the old one gets its place back.
bool KPlug::Replace(kConnectionSide side, int index, KPlug* newPlug, int newPlugIndex) {
    KPlug* oldPlug = GetEntryAt(side, index);
    if (!oldPlug || !newPlug)
        return false;
    if (HasPlugFlags(kSubPlug))
        return Accepts(side, newPlug) &&
               mOwner->Replace(side, FindInOwner(side, index), newPlug, newPlugIndex);

    // What can never be connected is refused before anybody hears of it.
    const Connection old = GetConnection(side, index);
    if (newPlug == this || newPlug->HasPlugFlags(kDestructed) || !Accepts(side, newPlug) ||
        !newPlug->Accepts(GetOtherSide(side), this) || !CanDisconnect(old.Source, old.Destination))
        return false;

    KPlugWatch sourceWatch(old.Source), destinationWatch(old.Destination), newWatch(newPlug);
    const auto notify = [&](kPlugAction destinationAction, kPlugAction sourceAction) {
        // The plugs themselves, then their views; whoever is gone by then is not named any more.
        const auto getIfAlive = [](KPlug* plug, const KPlugWatch& watch) {
            return watch.IsAlive() ? plug : nullptr;
        };
        for (const bool toViews : {false, true}) {
            for (const bool toSource : {false, true}) {
                KPlug* plug = toSource ? old.Source : old.Destination;
                const KPlugWatch& watch = toSource ? sourceWatch : destinationWatch;
                for (int i = 0; watch.IsAlive() && i < (toViews ? plug->GetSubPlugCount() : 1); ++i) {
                    KPlug* target = toViews ? plug->GetSubPlug(i) : plug;
                    target->PlugNotify(nullptr, toSource ? sourceAction : destinationAction, plug, -1,
                                       toSource ? getIfAlive(old.Destination, destinationWatch)
                                                : getIfAlive(old.Source, sourceWatch),
                                       kConnectionDefault, getIfAlive(newPlug, newWatch));
                }
            }
        }
    };
    const auto areOldAlive = [&] { return sourceWatch.IsAlive() && destinationWatch.IsAlive(); };
    notify(kPlugReplaceOfDstBegin, kPlugReplaceOfSrcBegin);

    // The new plug takes the old one's place, and this plug the asked place among the new one's connections.
    bool connected = false;
    if (areOldAlive() && newWatch.IsAlive()) {
        const bool cut = CutConnection(old);
        const KPlugWatch& selfWatch = side == kSrcSide ? destinationWatch : sourceWatch;
        const Place newPlace =
            newWatch.IsAlive() ? newPlug->GetPlace(GetOtherSide(side), newPlugIndex) : Place();
        if (cut && selfWatch.IsAlive() && newWatch.IsAlive()) {
            const Place place = GetPlace(side, index);
            connected = side == kDstSide ? Connect(this, place, newPlug, newPlace, kConnectionDefault)
                                         : Connect(newPlug, newPlace, this, place, kConnectionDefault);
        }
        if (cut && !connected && areOldAlive() && !old.Source->HasPlugFlags(kDestructed) &&
            !old.Destination->HasPlugFlags(kDestructed))
            MakeConnection(old.Source, old.Source->GetPlace(old.GetSourceSide(), old.SourceIndex),
                           old.Destination, old.Destination->GetPlace(kSrcSide, old.DestinationIndex),
                           old.Type);
        FinishDisconnecting(sourceWatch, old.Source, destinationWatch, old.Destination);
    }

    // Whoever heard of the begin hears of the end, even when the other plugs are gone.
    notify(kPlugReplaceOfDstEnd, kPlugReplaceOfSrcEnd);
    if (sourceWatch.IsAlive())
        RequestCleanUp(old.Source);
    if (destinationWatch.IsAlive())
        RequestCleanUp(old.Destination);
    return connected;
}

bool KPlug::ReplaceInSrc(KPlug* oldSource, KPlug* newSource, int index) {
    return Replace(kSrcSide, FindSrc(oldSource), newSource, index);
}

bool KPlug::ReplaceInDst(KPlug* oldDestination, KPlug* newDestination, int index) {
    return Replace(kDstSide, FindDst(oldDestination), newDestination, index);
}

bool KPlug::ReplaceSrcAt(int index, KPlug* newSource) {
    return GetEntryAt(kSrcSide, index) ? Replace(kSrcSide, index, newSource, -1) : ConnectSrc(newSource);
}

bool KPlug::ReplaceDstAt(int index, KPlug* newDestination) {
    return GetEntryAt(kDstSide, index) ? Replace(kDstSide, index, newDestination, -1)
                                       : ConnectDst(newDestination);
}

// Moving.

bool KPlug::MoveSrcAt(int from, int to) {
    if (from == to || !GetEntryAt(kSrcSide, from) || !GetEntryAt(kSrcSide, to))
        return false;
    if (HasPlugFlags(kSubPlug))
        return mOwner->MoveSrcAt(FindInOwner(kSrcSide, from), FindInOwner(kSrcSide, to));
    return InternalMoveSrcBefore(from, to > from ? to + 1 : to);
}

bool KPlug::MoveSrcAt(KPlug* plug, KPlug* atPlug) { return MoveSrcAt(FindSrc(plug), FindSrc(atPlug)); }

bool KPlug::InternalMoveSrcBefore(int from, int before) {
    if (!GetEntryAt(kSrcSide, from) || before < 0 || before > GetSrcCount() || before == from ||
        before == from + 1)
        return false;

    KPlug* plug = GetSrc(from);
    const kConnectionType type = GetConnections().GetType(kSrcSide, from);
    KPlugWatch watch(this, plug);
    SubPlugChange subPlugs(this, kSrcSide, plug, type);
    subPlugs.FindForMoving(from, before);
    subPlugs.Notify(kPlugMoveBefore);
    if (watch.IsAlive())
        Notify(kPlugMoveBefore, from, plug, type);
    if (!watch.IsAlive() || GetEntryAt(kSrcSide, from) != plug)
        return true;

    // A handler may have shortened the list.
    const int to = std::min(before > from ? before - 1 : before, GetSrcCount() - 1);
    MoveEntry(from, to);
    subPlugs.Locate(to);
    subPlugs.Notify(kPlugMoveAfter);
    if (watch.IsAlive())
        Notify(kPlugMoveAfter, to, plug, type);
    return true;
}

/// Moves a source within the list and within all views that show it.
void KPlug::MoveEntry(int from, int to) {
    const KPlugRow::Entry entry = GetConnections().GetRow(kSrcSide)[from];
    for (int i = 0; i < GetSubPlugCount(); ++i) {
        KPlug* view = GetSubPlug(i);
        const int shown = view->FindShown(kSrcSide, this, from);
        if (shown < 0)
            continue;
        const int before = view->FindInView(kSrcSide, this, to > from ? to + 1 : to).Index;
        view->ChangeConnections().RemoveSrcAt(shown);
        view->ChangeConnections().InsertSrcAt(before > shown ? before - 1 : before, entry.Plug, entry.Type);
    }
    ChangeConnections().RemoveSrcAt(from);
    ChangeConnections().InsertSrcAt(to, entry.Plug, entry.Type);
}

bool KPlug::SwapSrc(int first, int second) {
    const int earlier = std::min(first, second);
    const int later = std::max(first, second);
    KPlugWatch watch(this);
    if (MoveSrcAt(later, earlier) && watch.IsAlive())
        MoveSrcAt(earlier + 1, later);
    return true;
}

// Keeping sub-plugs.

void KPlug::SubPlugAdd(KPlug* subPlug) {
    if (!MakeExtras())
        return;
    auto*& subPlugs = mExtras->SubPlugs;
    if (!subPlugs)
        subPlugs = new KArrayTemplate<KPlug*>(4);
    if (subPlugs && subPlugs->Add(subPlug) >= 0 && !SubPlugFill(subPlug))
        SubPlugRemove(subPlug);
}

void KPlug::SubPlugRemove(KPlug* subPlug) {
    // Without its owner a view would not hear when a plug that it shows is gone.
    if (mExtras->SubPlugs && mExtras->SubPlugs->RemoveIt(subPlug) && subPlug->HasExtras())
        subPlug->ChangeConnections().Clear();
}

bool KPlug::SubPlugFill(KPlug* subPlug) {
    for (const kConnectionSide side : {kSrcSide, kDstSide}) {
        for (int i = 0; i < GetConnections().GetCount(side); ++i) {
            KPlug* plug = GetConnections().GetPlug(side, i);
            if (!subPlug->Accepts(side, plug))
                continue;
            if (!subPlug->MakeRoom(side))
                return false;
            subPlug->ChangeConnections().InsertAt(side, subPlug->GetConnections().GetCount(side), plug,
                                                  GetConnections().GetType(side, i));
        }
    }
    return true;
}

KPlug* KPlug::SubPlugFind(KPlugFilter* filter) {
    if (!filter || filter->IsEqual(K_CLASS_ANY) || filter->IsEqual(ClassId))
        return this;

    // A view that somebody else made may be restricted to one side.
    for (int i = GetSubPlugCount() - 1; i >= 0; --i) {
        KPlug* subPlug = GetSubPlug(i);
        if (subPlug->HasPlugFlags(kOwnedSubPlug) && filter->IsEqual(subPlug->mExtras->Filter))
            return subPlug;
    }
    return nullptr;
}

KPlug* KPlug::SubPlugGetOrCreate(KPlugFilter* filter) {
    if (KPlug* subPlug = SubPlugFind(filter))
        return subPlug;

    KPlug* subPlug = SubPlugInstanciate(filter);
    if (!subPlug)
        return nullptr;
    if (subPlug->MakeExtras() && ConnectOwnedPlug(subPlug)) {
        subPlug->mExtras->Filter = filter;
        if (!subPlug->HasPlugFlags(kSubPlug)) {
            subPlug->ModifyPlugFlags(kSubPlug, true);
            SubPlugAdd(subPlug);
        }
    }
    subPlug->ModifyPlugFlags(kOwnedSubPlug, true);
    if (HasSubPlug(subPlug))
        return subPlug;
    subPlug->ModifyPlugFlags(kDestructed, true);
    subPlug->Destroy();
    return nullptr;
}

KPlug* KPlug::OfClass(int classId) {
    // No plug is of a class that does not exist.
    static constinit KPlugFilter noClassFilter(K_CLASS_NONE);
    KPlugFilter* filter = KPlug_GetFilter(classId);
    return SubPlugGetOrCreate(filter ? filter : &noClassFilter);
}

// Without memory for a view, its owner's connections are searched each time.

int KPlug::GetCount(kConnectionSide side, int classId) {
    if (const KPlug* view = OfClass(classId))
        return view->GetConnections().GetCount(side);
    int count = 0;
    for (int i = 0; i < GetConnections().GetCount(side); ++i)
        count += GetConnections().GetPlug(side, i)->Is(classId);
    return count;
}

KPlug* KPlug::GetAt(kConnectionSide side, int index, int classId) {
    if (const KPlug* view = OfClass(classId))
        return view->GetConnections().GetPlug(side, index);
    int ownerIndex = -1;
    for (int i = 0; i <= index; ++i) {
        do
            ++ownerIndex;
        while (!GetConnections().GetPlug(side, ownerIndex)->Is(classId));
    }
    return GetConnections().GetPlug(side, ownerIndex);
}

void KPlug::SubPlugRemoveAll() {
    while (GetSubPlugCount() > 0) {
        KPlug* subPlug = mExtras->SubPlugs->GetLast();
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

    if (GetFilter() != filter && MakeExtras())
        mExtras->Filter = filter;
    ModifyPlugFlags(kSubPlug, isSubPlug);
    if (isSubPlug && mOwner)
        mOwner->SubPlugAdd(this);
}

} // namespace ozaplugins_200602_KBaselib
