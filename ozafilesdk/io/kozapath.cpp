/*
 * Records the way from a node up to its root as child indices, and follows them down again through
 * the hierarchy as it is when asked. Comparison looks at the indices alone, not at the nodes.
 */
#include "ozafilesdk/io/kozapath.h"

#include "ozafilesdk/nodes/kozanode.h"

#include <algorithm>

namespace ozaplugins_200602 {

void KOzaPath::Set(KOzaNode* node) {
    mNode = node;
    mRoot = node;
    mIndices.Clear();
    while (KOzaNode* parent = mRoot ? mRoot->GetParent() : nullptr) {
        mIndices.Add(parent->GetChildIndex(mRoot));
        mRoot = parent;
    }
    // The climb gathers the indices from the node upwards: 2, 0 becomes 0, 2, which is child 0 of
    // the root and then child 2 of that.
    std::reverse(mIndices.begin(), mIndices.end());
}

KOzaNode* KOzaPath::GetParentNode(int levels) const {
    KOzaNode* node = mRoot;
    for (int i = 0; node && i < levels; ++i)
        node = node->GetChild(mIndices.ValidateIndex(i) ? mIndices[i] : -1);
    return node;
}

const char* KOzaPath::GetParentNodeName(int levels) const {
    const KOzaNode* node = GetParentNode(levels);
    return node ? node->GetName() : "";
}

bool KOzaPath::operator==(const KOzaPath& path) const {
    return std::equal(mIndices.begin(), mIndices.end(), path.mIndices.begin(), path.mIndices.end());
}

} // namespace ozaplugins_200602
