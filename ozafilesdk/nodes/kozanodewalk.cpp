#include "ozafilesdk/nodes/kozanodewalk.h"

#include "ozafilesdk/nodes/kozanode.h"

namespace ozaplugins_200602 {

KOzaNode* KOzaNodeWalk::NextNode() {
    while (Step()) {
        if (!mWayUp)
            return mNode;
    }
    return nullptr;
}

bool KOzaNodeWalk::Step() {
    if (!mNode) {
        mNode = mRoot;
        mRoot = nullptr;
        if (!mNode)
            return false;
        mLevels.Add({mNode, 0});
        return true;
    }

    // A node that was left on the way up may be gone; the one above it knows where to go on.
    if (mWayUp) {
        if (mLevels.GetCount() == 0)
            return false;
    } else if (mSkipChildren) {
        mLevels[mLevels.GetCount() - 1].NextChild = -1;
        mSkipChildren = false;
    }

    Level& level = mLevels[mLevels.GetCount() - 1];
    KOzaNode* child = level.NextChild >= 0 ? level.Node->GetChild(level.NextChild++) : nullptr;
    mWayUp = !child;
    if (child) {
        mNode = child;
        mLevels.Add({child, 0});
    } else {
        mNode = level.Node;
        mLevels.RemoveLast();
    }
    return true;
}

} // namespace ozaplugins_200602
