#include "kbaselib/kaddressmap.h"
#include "ozafilesdk/geometry/kozageometry.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozapose.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>
#include <cmath>

namespace ozaplugins_200602 {

namespace {

/// Programs write the same matrix with very different precision.
bool IsNear(const KOzaXMatrix& a, const KOzaXMatrix& b) {
    for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 3; ++column) {
            if (!(std::abs(a.Get(row, column) - b.Get(row, column)) <= 0.5))
                return false;
        }
    }
    return true;
}

KOzaXMatrix GetGeometryMatrix(const KOzaLink* link) {
    KOzaXMatrix matrix;
    return link->GetTransformMatrix(matrix);
}

KOzaXMatrix GetBoneMatrix(const KOzaLink* link) {
    KOzaXMatrix matrix;
    return link->GetTransformLinkMatrix(matrix);
}

KArrayTemplate<KOzaLink*> GetLinksWithBone(KOzaGeometry* geometry) {
    KArrayTemplate<KOzaLink*> links;
    for (int i = 0; geometry && i < geometry->GetLinkCount(); ++i) {
        KOzaLink* link = geometry->GetLink(i);
        if (link && link->GetLink())
            links.Add(link);
    }
    return links;
}

void AddNode(KOzaPose& pose, KOzaNode& node, const KOzaXMatrix& matrix) {
    pose.Add(KOzaSdkManager::PrefixName("", node.GetInitialName()), &node, matrix, false);
}

/// Adds a geometry's node and its bones as they stood when they were bound.
void AddSkin(KOzaPose& pose, KOzaNode& node, const KArrayTemplate<KOzaLink*>& links) {
    const KOzaXMatrix bound = GetGeometryMatrix(links[0]);
    const bool areBonesUnset = std::all_of(links.begin(), links.end(), [](const KOzaLink* link) {
        return IsNear(GetBoneMatrix(link), KOzaXMatrix());
    });
    const bool isGeometryOne = std::all_of(links.begin(), links.end(), [&](const KOzaLink* link) {
        return IsNear(GetGeometryMatrix(link), bound);
    });

    // Some programs store where the geometry stood as seen from each bone. Both are then brought to where the
    // geometry stands now.
    if (areBonesUnset && !isGeometryOne) {
        const KOzaXMatrix global = node.GetGlobalFromCurrentTake(KTime(0), KOzaNode::eSourceSet);
        AddNode(pose, node, global);
        for (const KOzaLink* link : links)
            AddNode(pose, *link->GetLink(), global * GetGeometryMatrix(link).Inverse() * GetBoneMatrix(link));
        return;
    }
    AddNode(pose, node, bound);
    for (const KOzaLink* link : links)
        AddNode(pose, *link->GetLink(), GetBoneMatrix(link));
}

} // namespace

void KOzaSdkManager::CreateMissingBindPoses(KOzaScene* scene) {
    // What other scenes have in their poses is missing in this one's file. A pose that has lost its nodes
    // takes the new ones.
    ozaplugins_200602_KBaselib::KAddressMap<KOzaPose> scenePoses;
    KOzaPose *pose = nullptr, *newPose = nullptr;
    for (int i = 0; scene && i < scene->GetPoseCount(); ++i) {
        KOzaPose* known = scene->GetPose(i);
        if (known && known->IsBindPose() && known->GetCount() == 0)
            pose = known;
        else
            scenePoses.Set(known);
    }
    const auto isInScenePose = [&](const KOzaNode& node) {
        return std::ranges::any_of(KOzaPose::GetBindPosesOf(node),
                                   [&](const KOzaPose* known) { return scenePoses.Contains(known); });
    };

    for (int i = 0; scene && i < GetKOzaNodeCount(); ++i) {
        KOzaNode* node = GetKOzaNode(i);
        const KArrayTemplate<KOzaLink*> links = GetLinksWithBone(node->GetGeometry());
        if (node->GetEntity() != scene->GetEntity() || links.GetCount() == 0 || isInScenePose(*node))
            continue;
        if (!pose) {
            pose = newPose = CreateKOzaPose("OzaSDKBindPose", true);
            if (!pose)
                return;
            scene->AddPose(pose);
        }
        AddSkin(*pose, *node, links);
    }
    // Other poses may have refused all of it.
    if (newPose && newPose->GetCount() == 0)
        DestroyKOzaPose(newPose);
}

int KOzaSdkManager::GetBindPoseCount(KOzaScene* scene) {
    int count = 0;
    for (int i = 0; scene && i < scene->GetPoseCount(); ++i)
        count += scene->GetPose(i) && scene->GetPose(i)->IsBindPose();
    return count;
}

} // namespace ozaplugins_200602
