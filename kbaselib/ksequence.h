#pragma once

namespace ozaplugins_200602_KBaselib {

/// The place of an item in its KSequence. Whatever is to stand in one derives from it.
struct KSequencePlace {
    KSequencePlace* Parent = nullptr;
    /// What stands directly below, on the side of the start and on that of the end.
    KSequencePlace* Sides[2] = {nullptr, nullptr};
    /// How many items there are from here down, this one included.
    int Count = 1;
};

/// What all sequences share: a balanced tree.
class KSequenceTree {
public:
    int GetCount() const { return mRoot ? mRoot->Count : 0; }

protected:
    KSequencePlace* GetPlaceAt(int index) const;
    static int GetIndexOf(const KSequencePlace* place);
    static KSequencePlace* GetNeighbour(const KSequencePlace* place, int side);
    void InsertPlaceAt(int index, KSequencePlace* place);
    void RemovePlace(KSequencePlace* place);

    KSequencePlace* mRoot = nullptr;

private:
    KSequencePlace*& GetLinkTo(KSequencePlace* place);
    void Lift(KSequencePlace* place);
};

/// Items in a row, like an array, but one that is as quick to change at the start and in the middle as at the
/// end: finding, inserting and removing cost the logarithm of the count.
///
/// The items bring their places along (KSequencePlace) and stay their owner's. An item stands in one sequence
/// at a time.
template <typename Item> class KSequence : public KSequenceTree {
public:
    /// Null for an index outside the sequence.
    Item* GetAt(int index) const { return static_cast<Item*>(GetPlaceAt(index)); }
    static int GetIndex(const Item* item) { return GetIndexOf(item); }
    /// Null behind the last item.
    static Item* GetNext(const Item* item) { return static_cast<Item*>(GetNeighbour(item, 1)); }

    struct Iterator {
        Item* At;
        Item* operator*() const { return At; }
        Iterator& operator++() {
            At = GetNext(At);
            return *this;
        }
        bool operator==(const Iterator&) const = default;
    };
    Iterator begin() const { return {GetAt(0)}; }
    Iterator end() const { return {nullptr}; }

    /// How many of the first count items stand before a place. The function answers whether an item does:
    /// true up to that place, and false from there on.
    template <typename IsBefore> int FindIndex(int count, IsBefore isBefore) const {
        int index = 0;
        for (const KSequencePlace* place = mRoot; place;) {
            const int before = place->Sides[0] ? place->Sides[0]->Count : 0;
            const bool goesOn = index + before < count && isBefore(static_cast<const Item*>(place));
            if (goesOn)
                index += before + 1;
            place = place->Sides[goesOn];
        }
        return index;
    }
    template <typename IsBefore> int FindIndex(IsBefore isBefore) const {
        return FindIndex(GetCount(), isBefore);
    }

    void Add(Item* item) { InsertPlaceAt(GetCount(), item); }
    /// The index is at most the count.
    void InsertAt(int index, Item* item) { InsertPlaceAt(index, item); }
    void Remove(Item* item) { RemovePlace(item); }

    /// Empties the sequence and calls the function with each item, in no particular order.
    template <typename Release> void Clear(Release release) {
        KSequencePlace* place = mRoot;
        mRoot = nullptr;
        while (place) {
            KSequencePlace*& below = place->Sides[place->Sides[0] ? 0 : 1];
            KSequencePlace* next = below ? below : place->Parent;
            if (below)
                below = nullptr;
            else
                release(static_cast<Item*>(place));
            place = next;
        }
    }
};

} // namespace ozaplugins_200602_KBaselib
