#include "kbaselib/kalloc.h"
#include "kbaselib/ksets.h"
#include "ozafilesdk/geometry/kozadeformer.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozascene.h"
#include "ozafilesdk/scene/kozasceneconnections.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

// From deformers to links.

namespace {

/// The first node that is a source of the plug.
KOzaNode* FindSourceNode(KPlug& plug) {
    for (KPlug* handler : plug.GetSources<KPlug>(KOzaNode::GetClassID()))
        return GetKOzaObjectOf<KOzaNode>(handler);
    return nullptr;
}

void AddLink(KOzaGeometry& geometry, KOzaDeformer& cluster) {
    KOzaLink* link = geometry.GetSdkManager().CreateKOzaLink();
    auto& properties = static_cast<KOzaClusterDeformerProperties&>(*cluster.GetPropertyHandler());
    *link = cluster;
    link->SetLink(FindSourceNode(properties));
    link->SetAssociateModel(FindSourceNode(properties.SrcModelReference));
    geometry.AddLink(link);
}

} // namespace

void BuildKOzaLinkFromKOzaDeformer(KOzaScene& scene) {
    for (int i = 0; i < scene.GetDeformerCount(eDeformerSkin); ++i) {
        KOzaDeformerProperties& skin = *scene.GetDeformer(i, eDeformerSkin)->GetPropertyHandler();
        for (KPlug* user : skin.GetDestinations<KPlug>(KOzaNode::GetClassID())) {
            const auto* node = GetKOzaObjectOf<KOzaNode>(user);
            KOzaGeometry* geometry = node ? node->GetGeometry() : nullptr;
            if (!geometry)
                continue;
            for (auto* cluster : skin.GetSources<KOzaClusterDeformerProperties>()) {
                if (OzaSdkIsMemoryLow())
                    return;
                AddLink(*geometry, *cluster->GetKOzaDeformer());
            }
        }
    }
}

// From links to deformers.

namespace {

/// The names of a scene's deformers, each with the number to try next when it is wanted again.
class DeformerNames {
public:
    explicit DeformerNames(KOzaScene& scene) {
        mNumbers.SetCaseSensitive(true);
        for (int i = 0; i < scene.GetDeformerCount(); ++i)
            mNumbers.Add(scene.GetDeformer(i)->GetName(), 1);
    }

    /// The name, or with the first number behind it that makes it new.
    KString MakeUnique(const KString& name) {
        KString unique = name;
        if (std::uintptr_t number = mNumbers.Get(name)) {
            do
                unique = name + " " + static_cast<int>(number++);
            while (mNumbers.Get(unique));
            mNumbers.Remove(name);
            mNumbers.Add(name, number);
        }
        mNumbers.Add(unique, 1);
        return unique;
    }

private:
    KCharPtrSet mNumbers;
};

/// Null when somebody who heard of it took objects out of the scene.
KOzaDeformer* AddCluster(KOzaScene& scene, KOzaDeformer& skin, const KOzaLink& link, DeformerNames& names) {
    const KOzaEntityWatch watch(*scene.GetEntity());
    const KString name = "SubDeformer::Cluster " + link.GetLink()->GetNameWithoutNameSpacePrefix();
    KOzaDeformer* cluster = scene.GetSdkManager().CreateKOzaDeformer(names.MakeUnique(name), "Cluster");
    cluster->SetEntity(scene.GetEntity());
    *cluster = link;

    auto& properties = static_cast<KOzaClusterDeformerProperties&>(*cluster->GetPropertyHandler());
    properties.ConnectSrc(link.GetLink()->GetPropertyHandler());
    if (watch.IsComplete() && link.GetAssociateModel())
        properties.SrcModelReference.ConnectSrc(link.GetAssociateModel()->GetPropertyHandler());
    if (watch.IsComplete())
        skin.GetPropertyHandler()->ConnectSrc(&properties);
    return watch.IsComplete() ? cluster : nullptr;
}

} // namespace

void BuildKOzaDeformerFromKOzaLink(KOzaScene& scene) {
    DeformerNames names(scene);
    const KOzaEntityWatch watch(*scene.GetEntity());
    for (int i = 0; i < scene.GetEntity()->GetNodeCount(); ++i) {
        KOzaNode& node = *scene.GetEntity()->GetNode(i);
        KOzaGeometry* geometry = node.GetGeometry();
        if (!geometry || geometry->GetLinkCount() == 0)
            continue;

        const KString name = "Deformer::Skin " + node.GetNameWithoutNameSpacePrefix();
        KOzaDeformer* skin = scene.GetSdkManager().CreateKOzaDeformer(names.MakeUnique(name), "Skin");
        skin->SetEntity(scene.GetEntity());
        node.GetPropertyHandler()->ConnectSrc(skin->GetPropertyHandler());
        if (!watch.IsComplete())
            return;
        const KOzaNurb* nurb = node.GetNurb();
        for (int link = 0; link < geometry->GetLinkCount(); ++link) {
            if (OzaSdkIsMemoryLow())
                return;
            if (!geometry->GetLink(link)->GetLink())
                continue;
            KOzaDeformer* cluster = AddCluster(scene, *skin, *geometry->GetLink(link), names);
            if (!cluster)
                return;
            // The file gets the surface with U and V exchanged.
            if (nurb && nurb->GetApplyFlipLinks())
                for (int& point : cluster->mControlPointIndices)
                    point = nurb->GetSwappedPoint(point);
        }
    }
}

// The end of deformers.

namespace {

/// A cluster of the same scene that the skin still has, or null.
KOzaDeformer* FindLastCluster(KOzaDeformer& skin) {
    if (skin.GetDeformerType() != eDeformerSkin)
        return nullptr;
    for (auto* cluster : skin.GetPropertyHandler()->GetSourcesFromLast<KOzaClusterDeformerProperties>()) {
        if (cluster->GetKOzaDeformer()->GetEntity() == skin.GetEntity())
            return cluster->GetKOzaDeformer();
    }
    return nullptr;
}

} // namespace

void RemoveKOzaDeformers(KOzaScene& scene) {
    // From the end of the scene's list, where removing is cheap; but a skin goes after its clusters.
    while (KOzaDeformer* last = scene.GetDeformer(scene.GetDeformerCount() - 1)) {
        KOzaDeformer* cluster = FindLastCluster(*last);
        KOzaDeformer* deformer = cluster ? cluster : last;
        scene.RemoveDeformer(deformer);
        scene.GetSdkManager().DestroyKOzaDeformer(deformer);
    }
}

} // namespace ozaplugins_200602
