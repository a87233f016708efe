#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/knamespaces.h"

namespace ozaplugins_200602 {

/// A weighted relation between the elements of two numbered sets, readable from either side.
///
/// Surfaces say with it which of their control points make up each tessellated point, so that what hangs on
/// the one can be carried over to the other.
class KOzaWeightedMapping {
public:
    K_SDK_ALLOCATED

    enum ESet : int { kSourceSet = 0, kDestinationSet = 1 };

    /// A relation as its element sees it: the element of the other set, and the weight that both sides share.
    struct KElement {
        int Index;
        double Weight;
    };

    KOzaWeightedMapping(int sourceSize, int destinationSize) { Reset(sourceSize, destinationSize); }

    /// Forgets all relations and gives both sets new sizes.
    void Reset(int sourceSize, int destinationSize);
    void Clear() { Reset(0, 0); }

    /// A pair may be added more than once. False, with nothing added, for an index outside its set and when
    /// no memory is left.
    bool Add(int sourceIndex, int destinationIndex, double weight);

    int GetElementCount(ESet set) const { return mSides[set].Elements.GetCount(); }
    int GetRelationCount(ESet set, int element) const { return mSides[set].Elements[element].Count; }

    /// Valid until the next Add.
    const KElement& GetRelation(ESet set, int element, int relation) const {
        return GetRelations(set, element)[relation].Element;
    }

    /// The first relation of the element to that element of the other set, or -1.
    int GetRelationIndex(ESet set, int element, int index) const;

    double GetRelationSum(ESet set, int element, bool absoluteValue) const;

    /// Gives each element of the set weights that sum to 1; those that sum to 0 all become 0.
    void Normalize(ESet set, bool absoluteValue);

private:
    struct Relation {
        KElement Element;
        /// Its place among the relations of the other element, whose weight is the same.
        int Twin;
    };

    /// The relations of one element: a stretch of its side's list, which moves to the end when it is full.
    struct Stretch {
        int Start;
        int Count;
        int Capacity;
    };

    struct Side {
        KArrayTemplate<Stretch> Elements;
        KArrayTemplate<Relation> Relations;

        bool MakeRoom(int element);
        void Append(int element, const Relation& relation);
    };

    Relation* GetRelations(ESet set, int element) const {
        return mSides[set].Relations.GetArray() + mSides[set].Elements[element].Start;
    }

    Side mSides[2];
};

} // namespace ozaplugins_200602
