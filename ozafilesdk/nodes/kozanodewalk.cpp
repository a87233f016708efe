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

    if (mWayUp && mLevels.GetCount() == 0)
        return false;
    Level& level = mLevels[mLevels.GetCount() - 1];
    if (mWayUp) {
        // A node that was left on the way up may be gone. What came behind it has taken its place then.
        if (level.Node->GetChild(level.NextChild - 1) != mNode)
            --level.NextChild;
    } else if (mSkipChildren) {
        level.NextChild = -1;
        mSkipChildren = false;
    }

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
