#pragma once

#include "kfcurve/kfcurvenode.h"
#include "kobject/kproperty.h"

#include <algorithm>

namespace ozaplugins_200602_KFCurve {

/// The first children of a node, by name. They are numbered as they came, so that those that go move nobody.
struct KFCurveNode::NameIndex {
    K_SDK_ALLOCATED

    /// Counts the changes of indexed names. Names are shared, and don't know their nodes.
    inline static unsigned TotalNameChanges = 0;

    KArrayTemplate<KFCurveNode*> Children; ///< by number; null once they have gone
    int GoneCount = 0;
    /// Numbers from 1. Those of children that have gone go when they are met.
    ozaplugins_200602_KBaselib::KCharPtrSet Numbers;
    /// The numbers of those with a property. It changes its name, or dies, without telling: they are asked.
    KArrayTemplate<int> Bound;
    unsigned NameChanges = TotalNameChanges;

    bool IsTrue() const { return NameChanges == TotalNameChanges && GoneCount <= Children.GetCount() / 2; }

    /// Takes in the children that came last; false when no memory is left.
    bool Extend(const KFCurveNode& parent) {
        for (int i = Children.GetCount() - GoneCount; i < parent.GetCount(); ++i) {
            KFCurveNode* child = parent.mChildren[i];
            NameInfo& info = *child->mNameInfo;
            const int number = Children.GetCount();
            const bool isAdded =
                info.Property.Get() ? Bound.Add(number) >= 0 : Numbers.Add(info.Name, number + 1);
            if (!isAdded || Children.Add(child) < 0)
                return false;
            info.IsIndexed = true;
        }
        return true;
    }

    void Remove(KFCurveNode* child, int index) {
        if (index >= Children.GetCount() - GoneCount)
            return;
        Children[FindBetween(Children, child, index, index + GoneCount)] = nullptr;
        ++GoneCount;
    }

    int Find(const KFCurveNode& parent, const char* name) {
        int number = static_cast<int>(Numbers.Get(name)) - 1;
        for (; number >= 0 && !Children[number]; number = static_cast<int>(Numbers.Get(name)) - 1)
            Numbers.Remove(name);
        for (const int bound : Bound) {
            if (number >= 0 && bound > number)
                break;
            if (Children[bound] &&
                ozaplugins_200602_KBaselib::kCompareNoCase(Children[bound]->GetName(), name) == 0) {
                number = bound;
                break;
            }
        }
        if (number < 0)
            return -1;
        return FindBetween(parent.mChildren, Children[number], std::max(number - GoneCount, 0),
                           std::min(number, parent.GetCount() - 1));
    }

private:
    /// Looks from both ends for a node that is there: whoever empties a list begins at one of them.
    template <typename Nodes>
    static int FindBetween(const Nodes& nodes, const KFCurveNode* node, int first, int last) {
        for (; first < last && nodes[first] != node; ++first, --last)
            if (nodes[last] == node)
                return last;
        return first;
    }
};

} // namespace ozaplugins_200602_KFCurve
