#include "ozafilesdk/nodes/kozanodeattribute.h"

#include "ozafilesdk/nodes/kozanode.h"

namespace ozaplugins_200602 {

void KOzaNodeAttribute::SetNode(KOzaNode& node) {
    mNode = &node;
    for (int i = 0; i < node.GetTakeNodeCount(); ++i)
        AddChannels(node.GetTakeNode(i));
}

void KOzaNodeAttribute::UnsetNode() {
    if (!mNode)
        return;
    for (int i = 0; i < mNode->GetTakeNodeCount(); ++i)
        RemoveChannels(mNode->GetTakeNode(i));
    mNode = nullptr;
}

} // namespace ozaplugins_200602
