/*
 * Implements a list of object handles whose changes pass through a notification target. The adding
 * methods share Insert, which asks first, changes mHandles and then reports. Handlers may destroy
 * the list, so a KPlugWatch guards the use of members after a notification.
 */
#include "kobject/kobjectlist.h"

#include <cstring>

namespace ozaplugins_200602_KBaselib {

K_DEFINE_CLASS(KGenericObjectList, KObject)
K_DEFINE_CLASS(KObjectList, KGenericObjectList)

void KGenericObjectList::Destruct() {
    // Objects are left alive, since the list does not own them. This comes before the base is
    // destructed because Clear still notifies.
    Clear(false);
    KObject::Destruct();
}

bool KGenericObjectList::Notify(kObjectListEvent event, const HdlKObject& handle, int index) {
    KObject* target = mNotificationTarget.Get();
    return (target ? target : this)->ListNotify(this, event, handle.Get(), index);
}

template <typename Change> int KGenericObjectList::Insert(const HdlKObject& handle, Change change) {
    // Whoever hears of a change may end the list.
    const HdlKObject kept = handle;
    KPlugWatch watch(this);
    if (!Notify(kListAddBefore, kept, 0) || !watch.IsAlive())
        return -1;
    const int index = change(kept);
    // The handler may end the list here, so what follows uses only the local index.
    Notify(kListAdded, kept, 0);
    return index;
}

int KGenericObjectList::InternalAdd(const HdlKObject& handle) {
    return Insert(handle, [&](const HdlKObject& kept) { return mHandles.Add(kept); });
}

int KGenericObjectList::InternalAddList(KGenericObjectList& other) {
    int added = 0;
    // The count is fixed beforehand, so a list of 3 added to itself gains 3 entries and the loop
    // ends. Refused entries are skipped and not counted.
    const int count = other.GetCount();
    for (int i = 0; i < count; ++i)
        added += InternalAdd(HdlKObject(other.InternalGet(i))) >= 0;
    return added;
}

int KGenericObjectList::InternalInsertAt(int index, const HdlKObject& handle) {
    return Insert(handle, [&](const HdlKObject& kept) { return mHandles.InsertAt(index, kept); });
}

// An overwrite is announced as an addition only; the entry that is replaced gets no removal event.
int KGenericObjectList::InternalSetAt(int index, const HdlKObject& handle) {
    return Insert(handle, [&](const HdlKObject& kept) {
        mHandles.SetAt(index, kept);
        return index;
    });
}

bool KGenericObjectList::InternalRemove(int index) {
    const HdlKObject handle = mHandles[index];
    KPlugWatch watch(this);
    if (!mHandles.ValidateIndex(index) || !Notify(kListRemoveBefore, handle, index) || !watch.IsAlive())
        return false;
    mHandles.RemoveAt(index);
    // The result is the target's answer to the event, so false can also follow a completed
    // removal.
    return Notify(kListRemoved, handle, index);
}

bool KGenericObjectList::InternalRemove(const HdlKObject& handle) {
    const int index = mHandles.FindBefore(mHandles.GetCount(), handle);
    if (index < 0)
        return false;
    KPlugWatch watch(this);
    // Success is judged by the count, not by the answer of the other overload; a list that ended
    // meanwhile counts as success too.
    const int count = GetCount();
    InternalRemove(index);
    return !watch.IsAlive() || GetCount() < count;
}

void KGenericObjectList::Clear(bool destroyObjects) {
    KPlugWatch watch(this);
    if (GetCount() == 0 || !Notify(kListClearBefore, HdlNull, 0) || !watch.IsAlive())
        return;

    // The objects go after the list has let them go: one of them may own the list.
    const KArrayTemplate<HdlKObject> handles = mHandles;
    mHandles.Clear();
    for (int i = handles.GetCount() - 1; destroyObjects && i >= 0; --i) {
        // Each handle is resolved just before use, because destroying one object may have ended
        // others.
        if (KObject* object = handles[i].Get())
            object->Destroy();
    }
}

bool KGenericObjectList::Cleanup() {
    const int count = GetCount();
    // Going backwards keeps the indexes still to be visited valid after a removal. No notification
    // is sent.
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
    // A handle without an object is turned away first, so it cannot match an entry whose object is
    // gone.
    return handle.IsValid() ? mHandles.Find(handle) : -1;
}

} // namespace ozaplugins_200602_KBaselib
