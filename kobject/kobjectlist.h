#pragma once

#include "kobject/kobject.h"

namespace ozaplugins_200602_KBaselib {

/// An ordered list of objects that does not keep them: an entry whose object is gone stops resolving, and the
/// look-ups skip it.
///
/// Every change is first offered to the notification target, the list itself unless a derived list names
/// another, and told to it afterwards. A refused addition answers -1, a refused removal false.
class KGenericObjectList : public KObject {
    K_DECLARE_CLASS(KGenericObjectList, KObject)
public:
    void Destruct() override;

    int GetCount() const { return mHandles.GetCount(); }
    HdlKObject InternalGet(int index) const { return mHandles[index]; }
    int InternalAdd(const HdlKObject& handle);
    int InternalAddList(KGenericObjectList& other);
    int InternalInsertAt(int index, const HdlKObject& handle);
    int InternalSetAt(int index, const HdlKObject& handle);
    bool InternalRemove(int index);
    /// Removes the last equal entry.
    bool InternalRemove(const HdlKObject& handle);

    /// Empties the list and, when asked to, destroys the objects that still exist.
    void Clear(bool destroyObjects);
    /// Removes the entries whose objects are gone; true when there was one.
    bool Cleanup();

    /// By full name or by handle; HdlNull, respectively -1, when there is none.
    HdlKObject Find(const char* name) const { return GetFound(FindIndex(name)); }
    int FindIndex(const char* name) const;
    HdlKObject Find(const HdlKObject& handle) const { return GetFound(FindIndex(handle)); }
    int FindIndex(const HdlKObject& handle) const;

protected:
    void SetNotificationTarget(KObject* target) { mNotificationTarget = HdlKObject(target); }

private:
    bool Notify(kObjectListEvent event, const HdlKObject& handle, int index);
    HdlKObject GetFound(int index) const { return index >= 0 ? mHandles[index] : HdlNull; }
    template <typename Change> int Insert(const HdlKObject& handle, Change change);

    KArrayTemplate<HdlKObject> mHandles;
    /// The null handle stands for the list itself, which also takes over when the target is gone.
    HdlKObject mNotificationTarget;
};

/// The list as its users see it, with handles of one class.
template <typename T> class KObjectListTemplate : public KGenericObjectList {
public:
    virtual T operator[](int index) const { return T(static_cast<const HdlKPlug&>(InternalGet(index))); }
    virtual int Add(const T& handle) { return InternalAdd(handle); }
    virtual int AddList(KGenericObjectList& other) { return InternalAddList(other); }
    virtual int InsertAt(int index, const T& handle) { return InternalInsertAt(index, handle); }
    virtual int SetAt(int index, const T& handle) { return InternalSetAt(index, handle); }
    virtual bool Remove(int index) { return InternalRemove(index); }
    virtual bool Remove(const T& handle) { return InternalRemove(HdlKObject(handle)); }
};

class KObjectList : public KObjectListTemplate<HdlKObject> {
    K_DECLARE_CLASS(KObjectList, KGenericObjectList)
};

/// Appends the objects of a class in the tree of sources below a root, the root included, parents first.
void ObjectListGet(KObject* root, KObjectList& list, int classId);
/// The same for selected objects.
void SelectedObjectListGet(KObject* root, KObjectList& list, int classId);

} // namespace ozaplugins_200602_KBaselib
