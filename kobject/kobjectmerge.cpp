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
bool KObject::AcceptMergeDst(KPlug* plug) { return !plug->Is(KEntity::ClassId); }
void KObject::MergeCleanup(IApplyManager&) {}
bool KObject::IsMergeableSrc(KPlug*) { return true; }
bool KObject::CustomConflict() { return false; }

bool KObject::IsMergeable() {
    for (int i = 0; i < GetDstCount(); ++i) {
        KPlug* destination = GetDst(i);
        KObject* object = Cast(destination->GetOwnerPlug() ? destination->GetOwnerPlug() : destination);
        if (object && !object->IsMergeableSrc(this))
            return false;
    }
    return true;
}

void FillOldToNewSet(KMergeInfo& info) {
    if (info.OldToNew.GetCount() > 0)
        return;
    for (int i = 0; i < std::min(info.NewObjects.GetCount(), info.OldObjects.GetCount()); ++i) {
        info.OldToNew.Add(reinterpret_cast<std::uintptr_t>(info.OldObjects[i].Get()),
                          reinterpret_cast<std::uintptr_t>(info.NewObjects[i].Get()));
    }
}

namespace {

/// The object at the top of a plug's chain of owners, or null.
KObject* GetOwner(KPlug* plug) {
    while (plug->GetOwnerPlug())
        plug = plug->GetOwnerPlug();
    return KObject::Cast(plug);
}

bool IsBeingReplaced(KPlug* plug, KMergeInfo& info) {
    KObject* owner = GetOwner(plug);
    return owner && (info.ReplacedObjects.FindIndex(owner->GetObjectFullName()) >= 0 ||
                     info.OldObjects.FindIndex(owner->GetObjectFullName()) >= 0);
}

/// Moves the connections of one side of a plug to another plug, behind those that it has already.
void MergeSide(kConnectionSide side, KPlug* from, KPlug* to, KMergeInfo& info) {
    const bool isSrc = side == kSrcSide;
    const int firstMoved = isSrc ? to->GetSrcCount() : to->GetDstCount();
    KObject* target = KObject::Cast(to);

    KPlugWatch watch(from, to);
    int index = (isSrc ? from->GetSrcCount() : from->GetDstCount()) - 1;
    while (index >= 0) {
        KPlug* other = isSrc ? from->GetSrc(index) : from->GetDst(index);
        KObject* fromOwner = GetOwner(from);
        const bool stays =
            isSrc ? fromOwner && !fromOwner->IsMergeableSrc(other) : other->Is(KEntity::ClassId);
        if (!stays) {
            const bool connected = isSrc ? to->IsConnectedSrc(other) : to->IsConnectedDst(other);
            const bool accepted =
                !target || (isSrc ? target->AcceptMergeSrc(other) : target->AcceptMergeDst(other));
            if (IsBeingReplaced(other, info) || connected || !accepted)
                isSrc ? from->DisconnectSrc(other) : from->DisconnectDst(other);
            else
                isSrc ? other->ReplaceInDst(from, to, firstMoved) : other->ReplaceInSrc(from, to, firstMoved);
        }
        if (!watch.IsAlive())
            return;
        index = std::min(index, isSrc ? from->GetSrcCount() : from->GetDstCount()) - 1;
    }
}

} // namespace

bool KObject::SubstituteRelation(kRelation relation, KObject&, KObject& other, KMergeInfo& info) {
    if (relation != kRelationSources && relation != kRelationDestinations)
        return true;
    const kConnectionSide side = relation == kRelationSources ? kSrcSide : kDstSide;
    KPlugWatch watch(this, &other);
    MergeSide(side, this, &other, info);
    for (int i = 0; watch.IsAlive() && i < GetPropertyCount(); ++i) {
        KProperty* property = GetProperty(i);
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
    if (watch.IsAlive())
        object.SetObjectPrefixName(prefix);
    if (watch.IsAlive())
        object.SetObjectName(name);
}

} // namespace

bool KObject::MergeOver(KObject& other, kMergePasses passes, IApplyManager& apply, KMergeInfo& info) {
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
    return (passes & (kMergeValues | kMergeReplace)) != 0;
}

} // namespace ozaplugins_200602_KBaselib
