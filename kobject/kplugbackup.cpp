#include "kobject/kplugbackup.h"

#include "kobject/kobject.h"

#include <initializer_list>

namespace ozaplugins_200602_KBaselib {

void KConnectionExt::Init(KPlug* plug, kConnectionType type, KPlug* secondPlug, KProperty* property) {
    Plug = HdlKPlug(plug);
    Type = type;
    SecondPlug = HdlKPlug(secondPlug);
    PropertyInfo = property ? new KPropertyInfo(*property->GetPropertyInfo()) : nullptr;
    PropertyOwner = HdlKObject(property ? property->GetOwnerObject() : nullptr);
    ReferenceProperty = HdlKPlug(property ? property->GetRefProperty() : nullptr);
}

void KConnectionExt::Release() {
    delete PropertyInfo;
    PropertyInfo = nullptr;
}

void KConnectionListExt::InsertAt(kConnectionSide side, int index, KPlug* plug, kConnectionType type,
                                  KPlug* secondPlug, KProperty* property) {
    if (index < 0 || index > GetCount(side))
        return;
    KConnectionExt record;
    record.Init(plug, type, secondPlug, property);
    mRecords[side].InsertAt(index, record);
}

void KConnectionListExt::RemoveAt(kConnectionSide side, int index) {
    if (mRecords[side].ValidateIndex(index))
        mRecords[side].RemoveAt(index).Release();
}

void KConnectionListExt::Clear() {
    for (KArrayTemplate<KConnectionExt>& records : mRecords) {
        for (int i = 0; i < records.GetCount(); ++i)
            records[i].Release();
        records.Clear();
    }
}

void KPlug::AllocConnections() {
    FreeConnections();
    mBackup = new KConnectionListExt;
}

void KPlug::FreeConnections() {
    delete mBackup;
    mBackup = nullptr;
}

void KPlug::BackupConnections(KConnectionListExt* list, bool clearFirst) {
    if (clearFirst)
        list->Clear();
    const auto asProperty = [](KPlug* plug) {
        return plug->Is(KProperty::ClassId) ? static_cast<KProperty*>(plug) : nullptr;
    };
    for (int i = 0; i < GetSrcCount(); ++i) {
        KPlug* source = GetSrc(i);
        list->AddSrc(source, mConnections.GetType(kSrcSide, i), this,
                     asProperty(source) ? asProperty(this) : nullptr);
    }

    // A destination that is a property can be made again, and then finds this plug.
    for (int i = 0; i < GetDstCount(); ++i) {
        KPlug* destination = GetDst(i);
        KProperty* property = asProperty(destination);
        list->AddDst(property ? this : destination, mConnections.GetType(kDstSide, i), this, property);
    }
}

void KPlug::RestoreConnections(KConnectionListExt* list) {
    // The list may be this plug's own.
    KPlugWatch watch(this);
    for (const kConnectionSide side : {kSrcSide, kDstSide}) {
        for (int i = 0; watch.IsAlive() && i < list->GetCount(side); ++i) {
            const KConnectionExt& record = list->Get(side, i);
            KPlug* plug = record.Plug.GetPlug();
            KPlug* secondPlug = record.SecondPlug.GetPlug();
            if (!record.PropertyInfo) {
                if (plug && secondPlug)
                    side == kSrcSide ? ConnectPlug(plug, secondPlug, record.Type)
                                     : ConnectPlug(secondPlug, plug, record.Type);
                continue;
            }

            KObject* owner = record.PropertyOwner.Get();
            KProperty* referred = static_cast<KProperty*>(record.ReferenceProperty.GetPlug());
            KProperty* property =
                owner ? owner->CreatePropertyFromPropInfo(record.PropertyInfo, referred, true) : nullptr;
            if (property && plug && !property->IsReferenceProperty())
                ConnectPlug(plug, property, record.Type);
        }
    }
}

} // namespace ozaplugins_200602_KBaselib
