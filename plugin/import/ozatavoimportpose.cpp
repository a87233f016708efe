/*
 * Keeps links and poses in step with nodes that are turned, and moves the host's nodes into the
 * bind pose. TurnBindings multiplies the stored matrices by the turn that the given function finds
 * for a node, and GoToBindPoses later reads those same pose entries. The turning therefore has to
 * be done before the host is posed.
 */
#include "plugin/import/ozatavoimport.h"

#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/scene/kozapose.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/ozatavoutility.h"
#include "plugin/temporaryhostchanges.h"

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

// Nodes that are turned on their way to the host.

using FindTurn = std::optional<KOzaXMatrix> (*)(const KOzaNode& node);

static void TurnPoses(const KOzaScene& scene, FindTurn findTurn) {
    struct Entry {
        KOzaPose* Pose;
        KOzaNode* Node;
        KOzaMatrix Matrix;
    };
    KSdkVector<Entry> turned;
    for (int i = 0; i < scene.GetPoseCount(); ++i) {
        KOzaPose* pose = scene.GetPose(i);
        // Counts down because Remove takes out entry j: those still to be visited keep their
        // indices.
        for (int j = pose->GetCount(); j-- > 0;) {
            KOzaNode* node = pose->GetNode(j);
            const auto turn = node ? findTurn(*node) : std::nullopt;
            if (!turn)
                continue;
            turned.push_back({pose, node, pose->GetMatrix(j) * KOzaMatrix(*turn)});
            pose->Remove(j);
        }
    }
    // A pose refuses what stands elsewhere in another one, so all leave before the first comes back.
    for (const Entry& entry : turned)
        entry.Pose->Add(entry.Node->GetName(), entry.Node, entry.Matrix, false);
}

// The turn is multiplied from the right here and in TurnPoses alike, so the link matrix of a bone
// and its pose entry go on agreeing. Links without a node keep their matrix.
void OzaTavoImport::TurnBindings(FindTurn findTurn) {
    for (int i = 0; i < mManager->GetKOzaLinkCount(); ++i) {
        KOzaLink& link = *mManager->GetKOzaLink(i);
        KOzaXMatrix matrix;
        if (const auto turn = link.GetLink() ? findTurn(*link.GetLink()) : std::nullopt)
            link.SetTransformLinkMatrix(link.GetTransformLinkMatrix(matrix) * *turn);
    }
    TurnPoses(*mScene, findTurn);
}

// The host in the bind pose.

/// Moves a host node to its place in a pose, whatever drives it.
static void Pose(const MDagPath& path, const KOzaPoseInfo& entry, TemporaryHostChanges& changes) {
    MStatus status;
    MFnTransform transform(path, &status);
    DebugCheckStatus(status, nullptr);
    if (status.error())
        return;
    for (const char* attribute : {"translateX", "translateY", "translateZ", "rotateX", "rotateY", "rotateZ",
                                  "scaleX", "scaleY", "scaleZ"})
        changes.Free(transform.findPlug(attribute));

    MMatrix place(entry.Matrix);
    // A local entry is relative to the parents, and their present matrix makes it global. That is
    // right only if the parents are in the bind pose already, which the walk in GoToBindPoses sees
    // to.
    if (entry.IsLocal)
        place = place * path.exclusiveMatrix();
    KOzaMatrix matrix;
    for (int row = 0; row < 4; ++row)
        matrix.SetRow(row, place[unsigned(row)]);
    OzaTavoUtility::SetMFnTransformNode(transform, matrix, true);
}

void OzaTavoImport::GoToBindPoses(TemporaryHostChanges& changes) {
    // The first entry wins: a node in two bind poses goes where the earlier one has it.
    KAddressMap<KOzaNode, const KOzaPoseInfo*> entries;
    for (int i = 0; i < mScene->GetPoseCount(); ++i) {
        const KOzaPose* pose = mScene->GetPose(i);
        for (int j = 0; pose->IsBindPose() && j < pose->GetCount(); ++j)
            if (pose->GetNode(j) && !entries.Contains(pose->GetNode(j)))
                entries.Set(pose->GetNode(j), pose->GetItem(j));
    }

    // What stands above others goes first.
    for (KOzaNodeWalk walk(mRoot); KOzaNode* each = walk.NextNode();) {
        auto& node = static_cast<OzaTavoNode&>(*each);
        const KOzaPoseInfo* entry = entries.Find(&node);
        // Nodes that a merge found stay where the user has them. The flag is written for the
        // others too, so nothing remains from an earlier call.
        node.mIsPosed = entry && !node.mIsMatched && node.GetDagPath() && node.GetDagPath()->isValid();
        if (node.mIsPosed)
            Pose(*node.GetDagPath(), *entry, changes);
    }
}
