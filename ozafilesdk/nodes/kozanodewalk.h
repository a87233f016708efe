#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/knamespaces.h"

namespace ozaplugins_200602 {

class KOzaNode;

/// Walks over a node and everything below it, without recursion: files nest nodes 100,000 deep.
///
/// Parents come before their children, and children in their order:
///
///     for (KOzaNodeWalk walk(root); KOzaNode* node = walk.NextNode();)
///         node->SetSelected(true, false);
///
/// Who needs the way up as well takes single steps; each node then comes twice:
///
///     for (KOzaNodeWalk walk(root); walk.Step();)
///         if (walk.IsWayUp())
///             Finish(walk.GetNode()); // everything below it is done
///
/// Children may be added or removed below the current node on its way down, and the current node itself may
/// leave the tree on its way up.
class KOzaNodeWalk {
public:
    /// A null root gives no step.
    explicit KOzaNodeWalk(KOzaNode* root) : mRoot(root) {}

    /// The next node on the way down; null at the end.
    KOzaNode* NextNode();

    /// False at the end.
    bool Step();
    KOzaNode* GetNode() const { return mNode; }
    bool IsWayUp() const { return mWayUp; }
    /// Does not go below the current node, which is on its way down.
    void SkipChildren() { mSkipChildren = true; }

private:
    struct Level {
        KOzaNode* Node;
        int NextChild;
    };

    KOzaNode* mRoot;
    KOzaNode* mNode = nullptr;
    bool mWayUp = false;
    bool mSkipChildren = false;
    /// The nodes from the root to the current one that are on their way down.
    KArrayTemplate<Level> mLevels;
};

} // namespace ozaplugins_200602
