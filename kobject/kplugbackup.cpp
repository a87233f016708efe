/*
 * Records the connections of plugs so that they can be made again later, even when a property at
 * one end has gone meanwhile. BackupConnections walks a plug's sources and destinations and adds
 * one record for each, with handles to both ends and, where needed, a copy of a property's
 * description. RestoreConnections takes the records out of the list, finds or recreates the
 * properties and connects only what is missing. Property descriptions are owned by hand: a record
 * has no destructor, so the list releases each one it drops.
 */
#include "kobject/kplugbackup.h"

#include "kobject/kobject.h"
#include "kobject/kpropertylist.h"

#include <functional>
#include <initializer_list>
#include <map>
#include <utility>

namespace ozaplugins_200602_KBaselib {

// Overwrites PropertyInfo without freeing it, so the record must be new or already released.
void KConnectionExt::Init(KPlug* plug, kConnectionType type, KPlug* secondPlug, KProperty* property) {
    Plug = HdlKPlug(plug);
    Type = type;
    SecondPlug = HdlKPlug(secondPlug);
    PropertyInfo = property ? new KPropertyInfo(*property->GetPropertyInfo()) : nullptr;
    if (PropertyInfo)
        PropertyInfo->SetAllocatedName(PropertyInfo->GetName());
    PropertyOwner = HdlKObject(property ? property->GetOwnerObject() : nullptr);
    ReferenceProperty = HdlKPlug(property ? property->GetRefProperty() : nullptr);

    // The other list fields are set only for object lists, so this one has to be checked before
    // they are read.
    ListClassId = K_CLASS_NONE;
    if (property && property->Is(KPropertyObjectList::ClassId)) {
        static_cast<KPropertyObjectList*>(property)->GetContentSpec(ListContentValue, ListClassId);
        ListDirection = property->GetDirection();
        ListPlugType = property->HasPlugFlags(KPlug::kSubPlug) ? KPlug::kSubPlugType : KPlug::kPlugType;
    }
}

KProperty* KConnectionExt::GetOrMakeProperty() const {
    KObject* owner = PropertyOwner.Get();
    if (!owner)
        return nullptr;
    if (ListClassId == K_CLASS_NONE)
        return owner->CreatePropertyFromPropInfo(PropertyInfo,
                                                 static_cast<KProperty*>(ReferenceProperty.GetPlug()), true);
    // A list that the owner still has, or has regained, is used as it is instead of adding a
    // second one of the same name.
    if (KProperty* existing = owner->FindPropertyByName(PropertyInfo->GetName()))
        return existing;
    return KPropertyObjectList::Create(owner, PropertyInfo->GetName(), ListPlugType, ListClassId,
                                       ListContentValue, ListDirection, kPropertyFlagNone);
}

void KConnectionExt::Release() {
    delete PropertyInfo;
    PropertyInfo = nullptr;
}

void KConnectionListExt::InsertAt(kConnectionSide side, int index, KPlug* plug, kConnectionType type,
                                  KPlug* secondPlug, KProperty* property) {
    // An index equal to the count appends: with 3 records, 0 to 3 are accepted.
    if (index < 0 || index > GetCount(side))
        return;
    KConnectionExt record;
    record.Init(plug, type, secondPlug, property);
    // The array's copy shares the PropertyInfo pointer and becomes its owner; only after a failed
    // insertion must it be freed here.
    if (mRecords[side].InsertAt(index, record) < 0)
        record.Release();
}

void KConnectionListExt::RemoveAt(kConnectionSide side, int index) {
    if (mRecords[side].ValidateIndex(index))
        mRecords[side].RemoveAt(index).Release();
}

void KConnectionListExt::Clear() {
    for (KArrayTemplate<KConnectionExt>& records : mRecords) {
        // Emptying the array alone would lose the PropertyInfo pointers, so they are deleted
        // first.
        for (int i = 0; i < records.GetCount(); ++i)
            records[i].Release();
        records.Clear();
    }
}

void KConnectionListExt::Swap(KConnectionListExt& other) {
    for (const kConnectionSide side : {kSrcSide, kDstSide})
        mRecords[side].Swap(other.mRecords[side]);
}

void KPlug::AllocConnections() {
    FreeConnections();
    if (MakeExtras())
        mExtras->Backup = new KConnectionListExt;
}

void KPlug::FreeConnections() {
    if (mExtras->Backup)
        delete std::exchange(mExtras->Backup, nullptr);
}

void KPlug::BackupConnections(KConnectionListExt* list, bool clearFirst) {
    if (clearFirst)
        list->Clear();
    const auto asProperty = [](KPlug* plug) {
        return plug->Is(KProperty::ClassId) ? static_cast<KProperty*>(plug) : nullptr;
    };
    for (int i = 0; i < GetSrcCount(); ++i) {
        KPlug* source = GetSrc(i);
        // The property to make again is this plug, and only when both ends are properties.
        list->AddSrc(source, GetConnections().GetType(kSrcSide, i), this,
                     asProperty(source) ? asProperty(this) : nullptr);
    }

    // A destination that is a property can be made again, and then finds this plug.
    for (int i = 0; i < GetDstCount(); ++i) {
        KPlug* destination = GetDst(i);
        KProperty* property = asProperty(destination);
        list->AddDst(property ? this : destination, GetConnections().GetType(kDstSide, i), this, property);
    }
}

void KPlug::RestoreConnections(KConnectionListExt* list) {
    // Handlers may record connections anew meanwhile, so the records are taken out of the list first.
    KPlugWatch watch(this);
    // Handlers may free or replace the plug's own backup, so its identity is noted for the check
    // before the list is touched again.
    const bool isOwnBackup = list == GetBackupConnections();
    KConnectionListExt records;
    records.Swap(*list);

    for (const kConnectionSide side : {kSrcSide, kDstSide}) {
        // A connection may be on record at both ends, or never have gone: only what is missing is made.
        using Pair = std::pair<KPlug*, KPlug*>;
        // Counting starts anew for each side, so a connection on record as a source and as a
        // destination is not demanded twice.
        std::map<Pair, int, std::less<Pair>, ozaplugins_200602::KSdkAllocator<std::pair<const Pair, int>>>
            wanted;
        const auto countWanted = [&wanted](const Pair& pair) {
            return ozaplugins_200602::kWithoutMemory(0, [&] { return ++wanted[pair]; });
        };
        for (int i = 0; watch.IsAlive() && i < records.GetCount(side); ++i) {
            const KConnectionExt& record = records.Get(side, i);
            KPlug* source = record.Plug.GetPlug();
            KPlug* destination = record.SecondPlug.GetPlug();
            if (record.PropertyInfo) {
                KProperty* property = record.GetOrMakeProperty();
                // Making the property may have ended the source, so its handle is read again.
                source = record.Plug.GetPlug();
                destination = property && !property->IsReferenceProperty() ? property : nullptr;
            } else if (side == kDstSide) {
                // Without a property, a destination record holds the other plug first and the
                // recording plug second.
                std::swap(source, destination);
            }
            // With two records of a pair and one existing connection, the first gives 1 > 1 and is
            // passed over, the second gives 2 > 1 and connects.
            if (source && destination &&
                countWanted({source, destination}) >
                    CountConnections(GetConnectedPlug(source), GetConnectedPlug(destination)))
                ConnectPlug(source, destination, record.Type);
        }
    }

    if (!watch.IsAlive() || (isOwnBackup && list != GetBackupConnections()))
        return;
    // The old records return only to a list that stayed empty; otherwise the newer ones stand and
    // the old are released with the local list.
    if (list->GetCount(kSrcSide) + list->GetCount(kDstSide) == 0)
        list->Swap(records);
}

} // namespace ozaplugins_200602_KBaselib
