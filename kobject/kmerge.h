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

/// The objects that a merge is about. Connections to objects of the first and the last list are cut, not
/// moved.
class KMergeInfo {
public:
    KObjectList ReplacedObjects;
    KObjectList ConflictingObjects;
    KObjectList KeptObjects;
    KObjectList NewObjects;
    KObjectList OldObjects;
    /// From the old object to the new one; filled by FillOldToNewSet.
    KSet OldToNew;
};

/// Pairs the old and new objects by their places; nothing when the map already holds entries.
void FillOldToNewSet(KMergeInfo& info);

} // namespace ozaplugins_200602_KBaselib
