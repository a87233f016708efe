/*
 * Carries out the merging of one object with another and keeps the name index that merge lists
 * use. MergeOver runs the passes it is given in a fixed order: values, deselection, destinations,
 * sources, then replacement. SubstituteRelation moves connections through MergeSide, for the
 * object itself and for properties matched by name. The virtual hooks at the top let classes
 * refuse or adapt a merge. Hooks and handlers may destroy the objects involved, so each step
 * checks a KPlugWatch before going on.
 */
#include "kobject/kobject.h"

#include "kobject/kentity.h"
#include "kobject/kmerge.h"

#include <algorithm>
#include <cstring>

namespace ozaplugins_200602_KBaselib {

bool KObject::EditMergeConflicts(IMergeManager&) { return false; }
bool KObject::CanMergeOverNow(KObject&, IMergeManager&, KString*) { return true; }
bool KObject::MergeOverCustom(bool, IApplyManager&, KMergeInfo&) { return false; }
bool KObject::AcceptMergeSrc(KPlug*) { return true; }
// By default everything but a KEntity may become a destination of the object.
bool KObject::AcceptMergeDst(KPlug* plug) { return !plug->Is(KEntity::ClassId); }
void KObject::MergeCleanup(IApplyManager&) {}
bool KObject::IsMergeableSrc(KPlug*) { return true; }
bool KObject::CustomConflict() { return false; }

// One refusal is enough to make the object unmergeable. A destination that has an owner, such as a
// property, is represented by that owner, and destinations that lead to no object are ignored.
bool KObject::IsMergeable() {
    for (KPlug* destination : GetDestinations<KPlug>()) {
        KObject* object = Cast(destination->GetOwnerPlug() ? destination->GetOwnerPlug() : destination);
        if (object && !object->IsMergeableSrc(this))
            return false;
    }
    return true;
}

void FillOldToNewSet(KMergeInfo& info) {
    // A set that is already filled is kept, so repeated calls cost nothing and later changes to
    // the two lists are not picked up.
    if (info.OldToNew.GetCount() > 0)
        return;
    // Objects are paired by position up to the end of the shorter list: 5 old and 3 new ones give
    // 3 pairs.
    for (int i = 0; i < std::min(info.NewObjects.GetCount(), info.OldObjects.GetCount()); ++i) {
        info.OldToNew.Add(reinterpret_cast<std::uintptr_t>(info.OldObjects[i].Get()),
                          reinterpret_cast<std::uintptr_t>(info.NewObjects[i].Get()));
    }
}

// Lists with an index.

bool KMergeObjectList::ListNotify(KObject* list, kObjectListEvent event, KObject* object, int index) {
    // Only what is added at the end leaves the index valid; an entry that was overwritten does not.
    if (event == kListAddBefore)
        mCountBefore = GetCount();
    else if (event != kListAdded || GetCount() == mCountBefore)
        mIsIndexValid = false;
    else if (mIsIndexValid)
        AddToIndex(object);
    return KObjectList::ListNotify(list, event, object, index);
}

void KMergeObjectList::AddToIndex(KObject* object) {
    if (!object)
        return;
    object->SetObjectStatusFlag(kNameListed, true);
    // Places count from 1 because the maps answer 0 for a missing key. The first object gets place
    // 1, and a failed Add, which returns -1, gives 0.
    const int place = mIndexed.Add(HdlKObject(object)) + 1;
    const bool added = *object->GetObjectName()
                           ? mByName.Add(object->GetObjectFullName(), place)
                           : mNameless.Add(reinterpret_cast<std::uintptr_t>(object), place);
    // An incomplete index is marked invalid, so the next HasNameOf builds it again.
    if (place == 0 || !added)
        mIsIndexValid = false;
}

void KMergeObjectList::RebuildIndex() {
    mIndexed.Clear();
    mByName.Clear();
    // Full names that differ only in letter case have to count as different names.
    mByName.SetCaseSensitive(true);
    mNameless.Clear();
    mNameChangeCount = ListedNameChangeCount;
    // Set before the loop, because AddToIndex clears it again when an entry cannot be indexed.
    mIsIndexValid = true;
    for (int i = 0; i < GetCount(); ++i)
        AddToIndex(InternalGet(i).Get());
}

bool KMergeObjectList::HasNameOf(KObject* object) {
    // The index holds names as they were when it was built, so a changed count of renames makes it
    // stale even if the list itself did not change.
    if (!mIsIndexValid || mNameChangeCount != ListedNameChangeCount)
        RebuildIndex();

    // Entries whose objects are gone leave the index when they are met.
    const auto has = [this](auto& places, auto key) {
        // Several places may be tried for one key until a living object or no place is left. For
        // nameless objects this matters because a new object can reuse the address of one that is
        // gone.
        while (const std::uintptr_t place = places.Get(key)) {
            if (mIndexed[static_cast<int>(place) - 1].IsValid())
                return true;
            places.Remove(key);
        }
        return false;
    };
    return *object->GetObjectName() ? has(mByName, object->GetObjectFullName())
                                    : has(mNameless, reinterpret_cast<std::uintptr_t>(object));
}

namespace {

/// The object at the top of a plug's chain of owners, or null.
KObject* GetOwner(KPlug* plug) {
    while (plug->GetOwnerPlug())
        plug = plug->GetOwnerPlug();
    return KObject::Cast(plug);
}

/// Whether a connection of one plug to another is to move on to a third.
bool IsMoved(kConnectionSide side, KPlug* other, KPlug* to, KMergeInfo& info) {
    KObject* owner = GetOwner(other);
    // A connection to an object that is itself being replaced is not carried over; MergeSide then
    // disconnects it.
    if (owner && info.IsBeingReplaced(owner))
        return false;
    KObject* target = KObject::Cast(to);
    // An existing connection is not doubled. When the third plug is not an object, there is nobody
    // to ask for acceptance and this check alone decides.
    if (side == kSrcSide)
        return !to->IsConnectedSrc(other) && (!target || target->AcceptMergeSrc(other));
    return !to->IsConnectedDst(other) && (!target || target->AcceptMergeDst(other));
}

/// Moves the connections of one side of a plug to another plug, behind those that it has already.
void MergeSide(kConnectionSide side, KPlug* from, KPlug* to, KMergeInfo& info) {
    const bool isSrc = side == kSrcSide;
    // Taken once, before anything moves. The loop runs from last to first and hands over this same
    // position, so A, B and C arrive behind the existing connections in their old order.
    const int firstMoved = isSrc ? to->GetSrcCount() : to->GetDstCount();
    KPlugWatch watch(from, to);
    int index = (isSrc ? from->GetSrcCount() : from->GetDstCount()) - 1;
    while (index >= 0) {
        KPlug* other = isSrc ? from->GetSrc(index) : from->GetDst(index);
        KObject* fromOwner = GetOwner(from);
        // Sources that the owner declares unmergeable, and destinations that are entities, are
        // neither moved nor disconnected.
        const bool stays =
            isSrc ? fromOwner && !fromOwner->IsMergeableSrc(other) : other->Is(KEntity::ClassId);
        if (!stays) {
            // The objects asked may end what they are asked about.
            KPlugWatch otherWatch(from, to, other);
            const bool isMoved = IsMoved(side, other, to, info);
            if (otherWatch.IsAlive() && isMoved)
                isSrc ? other->ReplaceInDst(from, to, firstMoved) : other->ReplaceInSrc(from, to, firstMoved);
            else if (otherWatch.IsAlive())
                isSrc ? from->DisconnectSrc(other) : from->DisconnectDst(other);
        }
        if (!watch.IsAlive())
            return;
        // Handlers may remove more than one connection. Normally this steps from 5 to 4, but if
        // only 3 connections are left it goes on at 2.
        index = std::min(index, isSrc ? from->GetSrcCount() : from->GetDstCount()) - 1;
    }
}

} // namespace

bool KObject::SubstituteRelation(kRelation relation, KObject&, KObject& other, KMergeInfo& info) {
    if (&other == this || (relation != kRelationSources && relation != kRelationDestinations))
        return true;
    const kConnectionSide side = relation == kRelationSources ? kSrcSide : kDstSide;
    KPlugWatch watch(this, &other);
    MergeSide(side, this, &other, info);
    // The watch is tested before each property is fetched, since the previous MergeSide may have
    // destroyed either object.
    for (int i = 0; watch.IsAlive() && i < GetPropertyCount(); ++i) {
        KProperty* property = GetProperty(i);
        // Sub-plugs, and properties without a namesake in the other object, keep their
        // connections.
        KProperty* counterpart = property->HasPlugFlags(kSubPlug)
                                     ? nullptr
                                     : other.FindPropertyByName(property->GetPropertyName());
        if (counterpart)
            MergeSide(side, property, counterpart, info);
    }
    return true;
}

namespace {

/// Hands the replaced object to the apply manager, and its name to the one that stays.
void TakePlaceOf(KObject& replaced, KObject& object, IApplyManager& apply) {
    // Both names are copied first, because the cleanup and the apply manager may end the replaced
    // object.
    const KString name(replaced.GetObjectName());
    const KString prefix(replaced.GetObjectPrefixName());
    KPlugWatch watch(&object), replacedWatch(&replaced);
    replaced.MergeCleanup(apply);
    if (replacedWatch.IsAlive()) {
        replaced.EnableObjectFlags(KObject::kMayBeMergedAway);
        KObjectList objects;
        objects.Add(HdlKObject(&replaced));
        apply.ObjectsReplaced(objects, 0, 0);
    }
    // Each setter may trigger handlers, so the watch is asked again before the second one.
    if (watch.IsAlive())
        object.SetObjectPrefixName(prefix);
    if (watch.IsAlive())
        object.SetObjectName(name);
}

} // namespace

// Values and connections go from this object to the other, whereas kMergeReplace lets this object
// take the place and name of the other.
bool KObject::MergeOver(KObject& other, kMergePasses passes, IApplyManager& apply, KMergeInfo& info) {
    if (&other == this)
        return false;

    // Each step tells handlers, which may destroy either object and so end the merge.
    KPlugWatch watch(this, &other);
    if (passes & kMergeValues)
        other.TransferStaticPropertiesFrom(*this);
    if (watch.IsAlive() && (passes & (kMergeDestinations | kMergeSources | kMergeDeselect)) &&
        mSelectFlags != 0)
        SetSelectFlag(0);
    if (watch.IsAlive() && (passes & kMergeDestinations))
        SubstituteRelation(kRelationDestinations, *this, other, info);
    if (watch.IsAlive() && (passes & kMergeSources))
        SubstituteRelation(kRelationSources, *this, other, info);
    if (!watch.IsAlive())
        return false;

    if (passes & kMergeReplace)
        TakePlaceOf(other, *this, apply);
    // Passes that only deselect or move connections return false even when they were carried out;
    // true needs kMergeValues or kMergeReplace among the passes.
    return (passes & (kMergeValues | kMergeReplace)) != 0;
}

} // namespace ozaplugins_200602_KBaselib
