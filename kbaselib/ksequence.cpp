#include "kbaselib/ksequence.h"

#include <cstdint>

namespace ozaplugins_200602_KBaselib {

namespace {

int CountItems(const KSequencePlace* place) { return place ? place->Count : 0; }

/// A number that looks random. Each item stands below one with a higher number, which keeps the tree flat
/// whatever the order of changes.
std::uint32_t GetPriority(const KSequencePlace* place) {
    auto bits = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(place) >> 2);
    bits = (bits ^ bits >> 16) * 0x85EBCA6Bu;
    bits = (bits ^ bits >> 13) * 0xC2B2AE35u;
    return bits ^ bits >> 16;
}

} // namespace

KSequencePlace* KSequenceTree::GetPlaceAt(int index) const {
    if (index < 0 || index >= GetCount())
        return nullptr;
    KSequencePlace* place = mRoot;
    for (;;) {
        const int before = CountItems(place->Sides[0]);
        if (index == before)
            return place;
        const bool isBehind = index > before;
        if (isBehind)
            index -= before + 1;
        place = place->Sides[isBehind];
    }
}

int KSequenceTree::GetIndexOf(const KSequencePlace* place) {
    int index = CountItems(place->Sides[0]);
    for (; place->Parent; place = place->Parent) {
        if (place->Parent->Sides[1] == place)
            index += CountItems(place->Parent->Sides[0]) + 1;
    }
    return index;
}

KSequencePlace* KSequenceTree::GetNeighbour(const KSequencePlace* place, int side) {
    if (KSequencePlace* below = place->Sides[side]) {
        while (below->Sides[!side])
            below = below->Sides[!side];
        return below;
    }
    while (place->Parent && place->Parent->Sides[side] == place)
        place = place->Parent;
    return place->Parent;
}

void KSequenceTree::InsertPlaceAt(int index, KSequencePlace* place) {
    // Go down to where nothing stands yet.
    KSequencePlace* parent = nullptr;
    KSequencePlace** link = &mRoot;
    while (*link) {
        parent = *link;
        ++parent->Count;
        const int before = CountItems(parent->Sides[0]);
        const bool isBehind = index > before;
        if (isBehind)
            index -= before + 1;
        link = &parent->Sides[isBehind];
    }
    *place = {parent, {nullptr, nullptr}, 1};
    *link = place;

    while (place->Parent && GetPriority(place->Parent) < GetPriority(place))
        Lift(place);
}

void KSequenceTree::RemovePlace(KSequencePlace* place) {
    // Sink it until nothing stands below.
    for (;;) {
        KSequencePlace* const* sides = place->Sides;
        if (!sides[0] && !sides[1])
            break;
        const bool liftsSecond = !sides[0] || (sides[1] && GetPriority(sides[0]) < GetPriority(sides[1]));
        Lift(sides[liftsSecond]);
    }
    GetLinkTo(place) = nullptr;
    for (KSequencePlace* above = place->Parent; above; above = above->Parent)
        --above->Count;
}

KSequencePlace*& KSequenceTree::GetLinkTo(KSequencePlace* place) {
    KSequencePlace* parent = place->Parent;
    return parent ? parent->Sides[parent->Sides[1] == place] : mRoot;
}

/// Exchanges a place with the one above it; the order of the items stays.
void KSequenceTree::Lift(KSequencePlace* place) {
    KSequencePlace* parent = place->Parent;
    const bool side = parent->Sides[1] == place;
    KSequencePlace* between = place->Sides[!side];

    GetLinkTo(parent) = place;
    place->Parent = parent->Parent;
    place->Sides[!side] = parent;
    parent->Parent = place;
    parent->Sides[side] = between;
    if (between)
        between->Parent = parent;

    place->Count = parent->Count;
    parent->Count = CountItems(parent->Sides[0]) + CountItems(parent->Sides[1]) + 1;
}

} // namespace ozaplugins_200602_KBaselib
