/*
 * Carries the links of one geometry over to another whose control points are weighted mixes of the
 * first one's points. Two mappings meet at the source points: one from links to source points,
 * built here, and one from source points to destination points, which the caller brings already
 * filled. A new link copies the settings and transforms of its source link, then gets its points
 * by multiplying the weights along both mappings.
 */
#include "ozafilesdk/geometry/kozageometryconverter.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozaweightedmapping.h"

#include <algorithm>
#include <cmath>

namespace ozaplugins_200602 {

// The new links are finished before the old ones of the destination are destroyed, so the source
// links are still there while they are read, even if both geometries are the same. Without source
// links, or without a mapping, the destination ends up with no links.
void KOzaGeometryConverter::ConvertLinks(KOzaGeometry* source, KOzaGeometry* destination,
                                         KOzaWeightedMapping* mapping) {
    KArrayTemplate<KOzaLink*> sourceLinks;
    for (int i = 0; i < source->GetLinkCount(); ++i)
        sourceLinks.Add(source->GetLink(i));
    KArrayTemplate<KOzaLink*> links;
    ConvertLinks(sourceLinks, source->GetControlPointsCount(), links, destination->GetControlPointsCount(),
                 mapping);

    while (destination->GetLinkCount() > 0)
        mManager.DestroyKOzaLink(destination->RemoveLink(destination->GetLinkCount() - 1));
    for (KOzaLink* link : links)
        destination->AddLink(link);
}

void KOzaGeometryConverter::ConvertLinks(const KArrayTemplate<KOzaLink*>& sourceLinks, int sourcePointCount,
                                         KArrayTemplate<KOzaLink*>& destinationLinks, int,
                                         KOzaWeightedMapping* mapping) {
    if (sourceLinks.GetCount() == 0 || !mapping)
        return;
    mapping->Normalize(KOzaWeightedMapping::kDestinationSet, true);

    const KOzaLink::ELinkMode mode = sourceLinks[0]->GetLinkMode();
    KOzaWeightedMapping linkMapping(sourceLinks.GetCount(), sourcePointCount);
    BuildLinkToSourceMapping(sourceLinks, &linkMapping);
    // Normalised for each control point, the weights that the links give it add up to 1: 2 and 6
    // become 0.25 and 0.75. This is why the new links can be marked eTotal1 below.
    if (mode == KOzaLink::eNormalize)
        linkMapping.Normalize(KOzaWeightedMapping::kDestinationSet, true);

    for (int i = 0; i < sourceLinks.GetCount(); ++i) {
        const KOzaLink& source = *sourceLinks[i];
        KOzaLink* link = mManager.CreateKOzaLink();
        // The links finished so far stay in destinationLinks, so the caller can get fewer than
        // there are sources.
        if (!link)
            return;
        link->SetLink(source.GetLink());
        link->SetAssociateModel(source.GetAssociateModel());
        link->SetUserData(source.GetUserDataID(), source.GetUserData());
        link->SetLinkMode(mode == KOzaLink::eNormalize ? KOzaLink::eTotal1 : mode);

        KOzaVector4 vector;
        link->SetTransformT(source.GetTransformT(vector));
        link->SetTransformR(source.GetTransformR(vector));
        link->SetTransformS(source.GetTransformS(vector));
        link->SetTransformLinkT(source.GetTransformLinkT(vector));
        link->SetTransformLinkR(source.GetTransformLinkR(vector));
        link->SetTransformLinkS(source.GetTransformLinkS(vector));
        link->SetTransformAssociateModelT(source.GetTransformAssociateModelT(vector));
        link->SetTransformAssociateModelR(source.GetTransformAssociateModelR(vector));
        link->SetTransformAssociateModelS(source.GetTransformAssociateModelS(vector));

        ConvertLink(i, &linkMapping, mapping, link);
        destinationLinks.Add(link);
    }
}

// The link's index stands on the source side and its control points on the destination side.
// ConvertLink looks links up that way round, and normalising the destination side works across
// links, not within one.
void KOzaGeometryConverter::BuildLinkToSourceMapping(const KArrayTemplate<KOzaLink*>& links,
                                                     KOzaWeightedMapping* mapping) {
    for (int i = 0; i < links.GetCount(); ++i) {
        const int* indices = links[i]->GetControlPointIndices();
        const double* weights = links[i]->GetControlPointWeights();
        for (int j = 0; j < links[i]->GetControlPointIndicesCount(); ++j)
            mapping->Add(i, indices[j], weights[j]);
    }
}

void KOzaGeometryConverter::ConvertLink(int linkIndex, const KOzaWeightedMapping* linkMapping,
                                        const KOzaWeightedMapping* pointMapping, KOzaLink* link) {
    constexpr auto kSource = KOzaWeightedMapping::kSourceSet;

    /// What one source point gives to a destination point.
    struct Part {
        int Point;
        int Order;
        double Weight;
    };
    KArrayTemplate<Part> parts;
    for (int i = 0; i < linkMapping->GetRelationCount(kSource, linkIndex); ++i) {
        const auto& source = linkMapping->GetRelation(kSource, linkIndex, i);
        for (int j = 0; j < pointMapping->GetRelationCount(kSource, source.Index); ++j) {
            const auto& destination = pointMapping->GetRelation(kSource, source.Index, j);
            // If a link weighs 0.5 on a source point that gives 0.25 to destination point 7, this
            // part is 0.125 for point 7. Since the absolute value is taken, parts of opposite sign
            // do not cancel out.
            parts.Add({destination.Index, parts.GetCount(), std::abs(source.Weight * destination.Weight)});
        }
    }

    // Sorted, each point's parts stand together, and are summed in the order in which they came.
    std::sort(parts.begin(), parts.end(), [](const Part& a, const Part& b) {
        // std::sort may reorder equal elements, and a floating-point sum depends on the order of
        // its terms. Comparing Order as well keeps the result the same each time.
        return a.Point != b.Point ? a.Point < b.Point : a.Order < b.Order;
    });
    for (int i = 0; i < parts.GetCount();) {
        const int point = parts[i].Point;
        double weight = 0.0;
        for (; i < parts.GetCount() && parts[i].Point == point; ++i)
            weight += parts[i].Weight;
        // Points whose parts are all zero are left out of the link.
        if (weight != 0.0)
            link->AddControlPointIndex(point, weight);
    }
}

} // namespace ozaplugins_200602
