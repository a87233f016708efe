/*
 * Keeps every relation twice, once on each side, and lets each copy know the place of its twin
 * among the other element's relations, so that a weight changed from one side reaches the other
 * without a search. The relations of a side share one list, where each element owns a stretch with
 * room to spare; twins count from the start of a stretch and stay right when it moves. Add gets
 * room on both sides before it writes to either.
 */
#include "ozafilesdk/geometry/kozaweightedmapping.h"

#include <algorithm>
#include <cmath>

namespace ozaplugins_200602 {

void KOzaWeightedMapping::Reset(int sourceSize, int destinationSize) {
    const int sizes[] = {sourceSize, destinationSize};
    for (const ESet set : {kSourceSet, kDestinationSet}) {
        mSides[set].Relations.Clear();
        mSides[set].Elements.Clear();
        mSides[set].Elements.AddMultiple(sizes[set]);
    }
}

bool KOzaWeightedMapping::Add(int sourceIndex, int destinationIndex, double weight) {
    Side& source = mSides[kSourceSet];
    Side& destination = mSides[kDestinationSet];
    if (!source.Elements.ValidateIndex(sourceIndex) ||
        !destination.Elements.ValidateIndex(destinationIndex) || !source.MakeRoom(sourceIndex) ||
        !destination.MakeRoom(destinationIndex))
        return false;

    // The counts before appending are the places that the two entries are about to take: when the
    // source has 2 relations and the destination 1, the source's entry gets twin 1 and the
    // destination's twin 2.
    const int sourceTwin = destination.Elements[destinationIndex].Count;
    const int destinationTwin = source.Elements[sourceIndex].Count;
    source.Append(sourceIndex, {{destinationIndex, weight}, sourceTwin});
    destination.Append(destinationIndex, {{sourceIndex, weight}, destinationTwin});
    return true;
}

int KOzaWeightedMapping::GetRelationIndex(ESet set, int element, int index) const {
    const Relation* relations = GetRelations(set, element);
    for (int i = 0; i < GetRelationCount(set, element); ++i)
        if (relations[i].Element.Index == index)
            return i;
    return -1;
}

double KOzaWeightedMapping::GetRelationSum(ESet set, int element, bool absoluteValue) const {
    double sum = 0.0;
    for (int i = 0; i < GetRelationCount(set, element); ++i) {
        const double weight = GetRelation(set, element, i).Weight;
        sum += absoluteValue ? std::abs(weight) : weight;
    }
    return sum;
}

void KOzaWeightedMapping::Normalize(ESet set, bool absoluteValue) {
    const ESet other = set == kSourceSet ? kDestinationSet : kSourceSet;
    for (int element = 0; element < GetElementCount(set); ++element) {
        const double sum = GetRelationSum(set, element, absoluteValue);
        Relation* relations = GetRelations(set, element);
        for (int i = 0; i < GetRelationCount(set, element); ++i) {
            double& weight = relations[i].Element.Weight;
            // Weights of -1 and 3 become -0.5 and 1.5, or 0.25 and 0.75 with absolute values,
            // whose sum is 4.
            weight = sum == 0.0 ? 0.0 : weight / sum;
            if (absoluteValue)
                weight = std::abs(weight);
            GetRelations(other, relations[i].Element.Index)[relations[i].Twin].Element.Weight = weight;
        }
    }
}

/// Room for one more relation of the element; each move doubles it, so that adding stays cheap.
bool KOzaWeightedMapping::Side::MakeRoom(int element) {
    Stretch& stretch = Elements[element];
    if (stretch.Count < stretch.Capacity)
        return true;

    // The last stretch can grow where it is.
    const int end = Relations.GetCount();
    const int capacity = std::max(stretch.Capacity * 2, 1);
    // In a list of 7, a full stretch of 2 that starts at 5 grows by 2 in place. One that starts at
    // 0 moves to 7, adds 4 entries, and leaves its old places unused.
    const bool isLast = stretch.Start + stretch.Capacity == end;
    const int start = isLast ? stretch.Start : end;
    Relations.AddMultiple(start + capacity - end);
    // An unchanged count means that no memory was left. The stretch has not been touched yet and
    // stays usable.
    if (Relations.GetCount() == end)
        return false;
    if (!isLast)
        std::copy_n(Relations.GetArray() + stretch.Start, stretch.Count, Relations.GetArray() + start);
    stretch.Start = start;
    stretch.Capacity = capacity;
    return true;
}

void KOzaWeightedMapping::Side::Append(int element, const Relation& relation) {
    Stretch& stretch = Elements[element];
    Relations[stretch.Start + stretch.Count++] = relation;
}

} // namespace ozaplugins_200602
