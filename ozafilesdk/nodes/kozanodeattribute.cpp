#include "ozafilesdk/nodes/kozanodeattribute.h"

#include "ozafilesdk/nodes/kozanode.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

void KOzaNodeAttribute::SetNode(KOzaNode& node) {
    mNode = &node;
    // Channels bring new values. Whoever hears of one may destroy the node, or take the attribute off it.
    KPlugWatch watch(node.GetPropertyHandler());
    for (int i = 0; watch.IsAlive() && node.GetNodeAttribute() == this && i < node.GetTakeNodeCount(); ++i)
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
