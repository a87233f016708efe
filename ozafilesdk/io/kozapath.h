#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/knamespaces.h"

namespace ozaplugins_200602 {

class KOzaNode;

/// Where a node stands in its hierarchy: the index of a child for each level from the root down.
///
/// Two paths are equal when they lead to the same place, also in two hierarchies. The nodes have to live as
/// long as the path is asked for them.
class KOzaPath {
public:
    KOzaPath() = default;
    explicit KOzaPath(KOzaNode* node) { Set(node); }

    /// Null makes the path empty.
    void Set(KOzaNode* node);
    void Set(const KOzaPath& path) { *this = path; }

    KOzaNode* GetNode() const { return mNode; }
    KOzaNode* GetRootNode() const { return mRoot; }

    /// The levels below the root.
    int GetParentCount() const { return mIndices.GetCount(); }
    /// What the first levels lead to now: the root for 0, the node itself for all. Null when nothing stands
    /// there any more.
    KOzaNode* GetParentNode(int levels) const;
    KOzaNode* operator[](int levels) const { return GetParentNode(levels); }
    /// "" for null.
    const char* GetParentNodeName(int levels) const;

    bool operator==(const KOzaPath& path) const;

private:
    KOzaNode* mNode = nullptr;
    KOzaNode* mRoot = nullptr;
    KArrayTemplate<int> mIndices;
};

} // namespace ozaplugins_200602
