#pragma once

#include "kobject/kpropertylist.h"
#include "ozafilesdk/nodes/kozanode.h"

namespace ozaplugins_200602 {

/// The list of nodes that belongs to one slot of a character or control set, and knows which.
class KOzaSlotList : public ozaplugins_200602_KBaselib::KPropertyObjectList {
    K_DECLARE_CLASS(KOzaSlotList, KPropertyObjectList)
public:
    /// What says all about such a list but its slot. Lists share it, so it has to outlive them.
    static constexpr ozaplugins_200602_KBaselib::KPropertyDescription Describe(const char* name) {
        return {.Name = name,
                .Type = ozaplugins_200602_KBaselib::kPropertyObject,
                .Flags = KPropertyInfo::kPropertyList | KPropertyInfo::kPropertyObjectList};
    }

    /// Binds the list and adds it to the owner's properties.
    void Declare(const ozaplugins_200602_KBaselib::KPropertyDescription& description, KObject& owner,
                 int slot, int contentValue);
    /// Whether the owner has the list: not every slot has one.
    bool IsDeclared() const { return GetOwnerPlug() != nullptr; }
    int GetSlot() const { return mSlot; }

    /// The nodes in the list. Files connect anything to anything; what is no node is passed over.
    KArrayTemplate<KOzaNode*> GetNodes();
    /// Makes these nodes the list. One that holds them already does not change.
    void SetNodes(const KArrayTemplate<KOzaNode*>& nodes);
    bool HasNodes(const KArrayTemplate<KOzaNode*>& nodes);

private:
    int mSlot = -1;
};

} // namespace ozaplugins_200602
