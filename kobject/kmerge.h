#pragma once

#include "kbaselib/ksets.h"
#include "kobject/kobjectlist.h"

namespace ozaplugins_200602_KBaselib {

/// Settles the conflicts of a merge.
class IMergeManager : public IKObject {
protected:
    ~IMergeManager() = default;
};

/// Carries a merge out.
class IApplyManager : public IKObject {
public:
    /// Takes over the objects that were replaced.
    virtual bool ObjectsReplaced(KObjectList& objects, int, int) = 0;

protected:
    ~IApplyManager() = default;
};

/// An object list that is asked for its names all the time. It finds them through an index, which follows the
/// list and the names of its objects.
class KMergeObjectList : public KObjectList {
public:
    ~KMergeObjectList() override { DestructOnce(); }

    /// Whether an entry has the full name of the object; without a name, whether it is the object.
    bool HasNameOf(KObject* object);

    bool ListNotify(KObject* list, kObjectListEvent event, KObject* object, int index) override;

private:
    void AddToIndex(KObject* object);
    void RebuildIndex();

    KArrayTemplate<HdlKObject> mIndexed;
    // The values are positions in mIndexed + 1. Nameless objects stand under their addresses.
    KCharPtrSet mByName;
    KSet mNameless;
    bool mIsIndexValid = false;
    int mNameChangeCount = 0;
    int mCountBefore = 0;
};

/// The objects that a merge is about. Connections to objects of the first and the last list are cut, not
/// moved.
class KMergeInfo {
public:
    /// Whether the object counts as one of the first or the last list.
    bool IsBeingReplaced(KObject* object) {
        return ReplacedObjects.HasNameOf(object) || OldObjects.HasNameOf(object);
    }

    KMergeObjectList ReplacedObjects;
    KObjectList ConflictingObjects;
    KObjectList KeptObjects;
    KObjectList NewObjects;
    KMergeObjectList OldObjects;
    /// From the old object to the new one; filled by FillOldToNewSet.
    KSet OldToNew;
};

/// Pairs the old and new objects by their places; nothing when the map already holds entries.
void FillOldToNewSet(KMergeInfo& info);

} // namespace ozaplugins_200602_KBaselib
