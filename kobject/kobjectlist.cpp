#include "kobject/kobjectlist.h"

#include <cstring>

namespace ozaplugins_200602_KBaselib {

K_DEFINE_CLASS(KGenericObjectList, KObject)
K_DEFINE_CLASS(KObjectList, KGenericObjectList)

void KGenericObjectList::Destruct() {
    Clear(false);
    KObject::Destruct();
}

bool KGenericObjectList::Notify(kObjectListEvent event, const HdlKObject& handle, int index) {
    KObject* target = mNotificationTarget.Get();
    return (target ? target : this)->ListNotify(this, event, handle.Get(), index);
}

template <typename Change> int KGenericObjectList::Insert(const HdlKObject& handle, Change change) {
    if (!Notify(kListAddBefore, handle, 0))
        return -1;
    const int index = change();
    Notify(kListAdded, handle, 0);
    return index;
}

int KGenericObjectList::InternalAdd(const HdlKObject& handle) {
    return Insert(handle, [&] { return mHandles.Add(handle); });
}

int KGenericObjectList::InternalAddList(KGenericObjectList& other) {
    int added = 0;
    const int count = other.GetCount();
    for (int i = 0; i < count; ++i)
        added += InternalAdd(HdlKObject(other.InternalGet(i))) >= 0;
    return added;
}

int KGenericObjectList::InternalInsertAt(int index, const HdlKObject& handle) {
    return Insert(handle, [&] { return mHandles.InsertAt(index, handle); });
}

int KGenericObjectList::InternalSetAt(int index, const HdlKObject& handle) {
    return Insert(handle, [&] {
        mHandles.SetAt(index, handle);
        return index;
    });
}

bool KGenericObjectList::InternalRemove(int index) {
    const HdlKObject handle = mHandles[index];
    if (!mHandles.ValidateIndex(index) || !Notify(kListRemoveBefore, handle, index))
        return false;
    mHandles.RemoveAt(index);
    return Notify(kListRemoved, handle, index);
}

bool KGenericObjectList::InternalRemove(const HdlKObject& handle) {
    const int index = mHandles.FindBefore(mHandles.GetCount(), handle);
    if (index < 0 || !Notify(kListRemoveBefore, handle, index))
        return false;
    mHandles.RemoveAt(index);
    Notify(kListRemoved, handle, index);
    return true;
}

void KGenericObjectList::Clear(bool destroyObjects) {
    if (GetCount() == 0 || !Notify(kListClearBefore, HdlNull, 0))
        return;
    for (int i = GetCount() - 1; destroyObjects && i >= 0; --i) {
        if (KObject* object = mHandles[i].Get())
            object->Destroy();
    }
    mHandles.Clear();
}

bool KGenericObjectList::Cleanup() {
    const int count = GetCount();
    for (int i = count - 1; i >= 0; --i) {
        if (!mHandles[i].IsValid())
            mHandles.RemoveAt(i);
    }
    return GetCount() < count;
}

int KGenericObjectList::FindIndex(const char* name) const {
    for (int i = 0; i < GetCount(); ++i) {
        KObject* object = mHandles[i].Get();
        if (object && std::strcmp(object->GetObjectFullName(), name) == 0)
            return i;
    }
    return -1;
}

int KGenericObjectList::FindIndex(const HdlKObject& handle) const {
    return handle.IsValid() ? mHandles.Find(handle) : -1;
}

} // namespace ozaplugins_200602_KBaselib
