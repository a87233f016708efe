/*
 * Holds a slot's nodes as connections from their property handlers, which GetNodes turns back into
 * nodes and SetNodes rebuilds only where HasNodes finds a difference.
 */
#include "ozafilesdk/constraints/kozaslotlist.h"

#include <algorithm>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KOzaSlotList, KPropertyObjectList)

void KOzaSlotList::Declare(const KPropertyDescription& description, KObject& owner, int slot,
                           int contentValue) {
    mSlot = slot;
    SetPropertyInfo(description, &owner);
    SetContentSpec(contentValue, K_CLASS_ANY);
    owner.PropertyAddToList(this);
}

KArrayTemplate<KOzaNode*> KOzaSlotList::GetNodes() {
    KArrayTemplate<KOzaNode*> nodes;
    for (int i = 0; i < GetSrcCount(); ++i) {
        if (KOzaNode* node = GetKOzaObjectOf<KOzaNode>(GetSrc(i)))
            nodes.Add(node);
    }
    return nodes;
}

bool KOzaSlotList::HasNodes(const KArrayTemplate<KOzaNode*>& nodes) {
    // Counts every source, so two nodes and a foreign object differ from the same two nodes alone,
    // and SetNodes then drops the foreign one.
    if (GetSrcCount() != nodes.GetCount())
        return false;
    const KArrayTemplate<KOzaNode*> held = GetNodes();
    // Order counts too: A, B is not the same as B, A.
    return std::equal(held.begin(), held.end(), nodes.begin(), nodes.end());
}

void KOzaSlotList::SetNodes(const KArrayTemplate<KOzaNode*>& nodes) {
    if (HasNodes(nodes))
        return;

    // Whoever hears of the change may end the list or a node.
    KArrayTemplate<KPlug*> handlers;
    for (KOzaNode* node : nodes)
        handlers.Add(node->GetPropertyHandler());
    KPlugListWatch handlerWatch(handlers);
    KPlugWatch watch(this);
    Clear();
    // Asked anew before each connection, because the one before may have ended this list.
    for (int i = 0; watch.IsAlive() && i < handlers.GetCount(); ++i)
        ConnectSrc(handlers[i]);
}

} // namespace ozaplugins_200602
