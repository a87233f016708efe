#include "ozafilesdk/io/kozapivotreplacement.h"

#include "kbaselib/ksets.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/nodes/kozaentity.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <cstring>
#include <utility>

namespace ozaplugins_200602 {

namespace {

constexpr const char* kPrePivot = "__Pre_";
constexpr const char* kPostPivot = "__Post_";

/// Moves nodes with all that stands below them.
///
/// What moves leaves its scene and enters it again. So everything leaves first, the deepest nodes before
/// those above them, and comes back in the same order: then each node leaves and enters once, however deep it
/// is.
class HierarchyMoves {
public:
    /// The node leaves its parent at once.
    void Add(KOzaNode* node, KOzaNode* newParent) {
        if (KOzaNode* parent = node->GetParent())
            parent->RemoveChild(node);
        if (newParent)
            mMoves.Add({node, newParent});
    }
    void AddChildren(KOzaNode* parent, KOzaNode* newParent) {
        while (KOzaNode* child = parent->GetChild(0))
            Add(child, newParent);
    }

    ~HierarchyMoves() {
        for (const Move& move : mMoves)
            move.NewParent->AddChild(move.Node);
    }

private:
    struct Move {
        KOzaNode* Node;
        KOzaNode* NewParent;
    };
    KArrayTemplate<Move> mMoves;
};

/// The nodes from the root down for which the function answers true, children before their parents.
template <typename IsWanted> KArrayTemplate<KOzaNode*> FindFromBelow(KOzaNode* root, IsWanted isWanted) {
    KArrayTemplate<KOzaNode*> nodes;
    for (KOzaNodeWalk walk(root); walk.Step();) {
        if (walk.IsWayUp() && isWanted(*walk.GetNode()))
            nodes.Add(walk.GetNode());
    }
    return nodes;
}

/// Gives a node the translation of another one in every take that this has, keys, layers and time warps
/// included.
void CopyTranslation(const KOzaNode& from, KOzaNode& to) {
    // This also reaches the current take, so it comes first.
    KOzaVector4 T;
    to.SetDefaultT(from.GetDefaultT(T));
    for (int i = 0; i < from.GetTakeNodeCount(); ++i) {
        const char* name = from.GetTakeNodeName(i);
        const KOzaTakeNode* takeNode = to.CreateTakeNode(name);
        for (int j = 0; !takeNode && j < to.GetTakeNodeCount(); ++j) {
            if (std::strcmp(to.GetTakeNodeName(j), name) == 0)
                takeNode = to.GetTakeNode(j);
        }
        KFCurveNode* source = from.GetTakeNode(i)->FindTransformChannel("T");
        KFCurveNode* copy = takeNode ? takeNode->FindTransformChannel("T") : nullptr;
        if (!source || !copy)
            continue;
        copy->CopyFrom(source);
        copy->TimeWarpSet(source->TimeWarpGet());
    }
}

void ClearTranslation(KOzaNode& node) {
    for (int i = 0; i < node.GetTakeNodeCount(); ++i) {
        KFCurveNode* channel = node.GetTakeNode(i)->FindTransformChannel("T");
        if (!channel)
            continue;
        channel->LayerSet(nullptr, true);
        channel->TimeWarpSet(nullptr);
        for (int axis = 0; axis < channel->GetCount(); ++axis) {
            if (KFCurve* curve = channel->Get(axis)->FCurveGet()) {
                curve->KeyClear();
                curve->SetValue(0);
            }
        }
    }
    node.SetDefaultT(KOzaVector4());
}

// Making pivot nodes.

/// A suffix that a renaming has put behind the name stays behind it.
KString GetPivotName(const KOzaNode& node, const char* marker) {
    const KString name = node.GetName();
    const int suffix = name.Find("_ncl");
    const int end = suffix > node.GetNameSpacePrefix().GetLen() ? suffix : name.GetLen();
    return name.Left(end) + marker + (name.ToChars() + end);
}

KOzaNode* CreatePivotNode(const KOzaNode& node, const char* marker, const KOzaVector4& rotation,
                          KOzaSdkManager& manager) {
    KOzaNode* pivotNode = manager.CreateKOzaNode(GetPivotName(node, marker));
    if (const KOzaSkeleton* bone = node.GetSkeleton()) {
        KOzaSkeleton* pivotBone = manager.CreateKOzaSkeleton();
        pivotBone->SetSkeletonType(KOzaSkeleton::eLimbNode);
        pivotBone->SetLimbNodeSize(bone->GetLimbNodeSize());
        pivotNode->SetNodeAttribute(pivotBone);
    }
    pivotNode->SetDefaultR(rotation);
    return pivotNode;
}

/// Whether the node turns by this rotation: many have one that does not count, or only for their limits.
bool HasRotation(const KOzaNode& node, const KOzaVector4& rotation) {
    return node.GetKVTransform().UsesRotationSpace() && rotation != KOzaVector4();
}

bool HasPreRotation(const KOzaNode& node) {
    // Nothing stands above a scene's root.
    const bool isSceneRoot = node.GetEntity() && node.GetEntity()->GetRootNode() == &node;
    return !isSceneRoot && HasRotation(node, node.GetPreRotation(KOzaNode::eSourceSet));
}
bool HasPostRotation(const KOzaNode& node) {
    return HasRotation(node, node.GetPostRotation(KOzaNode::eSourceSet));
}

// Folding them back.

/// Whether a name has the marker, and the node does nothing but turn what is below it.
bool IsPivotNode(const KOzaNode& node, const char* marker) {
    return std::strstr(node.GetName(), marker) && !node.GetGeometry() && !node.GetCamera() &&
           !node.GetLight();
}

/// From now on the node's pre- and post-rotation count. What it had of them so far did not.
void UseRotationSpace(KOzaNode& node) {
    if (std::as_const(node).GetKVTransform().UsesRotationSpace())
        return;
    node.SetUseRotationSpaceForLimitOnly(KOzaNode::eSourceSet, false);
    node.SetRotationOrder(KOzaNode::eSourceSet, eEulerXYZ);
    node.SetPreRotation(KOzaNode::eSourceSet, KOzaVector4());
    node.SetPostRotation(KOzaNode::eSourceSet, KOzaVector4());
    node.SetRotationActive(true);
}

} // namespace

bool ReplacePivotExport(KOzaNode* node, KOzaNode::EPivotSet, KOzaSdkManager& manager) {
    if (!node)
        return false;
    const bool isReplaced = HasPreRotation(*node) || HasPostRotation(*node);

    {
        HierarchyMoves moves;
        for (KOzaNode* turned : FindFromBelow(node, HasPostRotation)) {
            KOzaNode* pivotNode =
                CreatePivotNode(*turned, kPostPivot, turned->GetPostRotation(KOzaNode::eSourceSet), manager);
            turned->SetPostRotation(KOzaNode::eSourceSet, KOzaVector4());
            moves.AddChildren(turned, pivotNode);
            moves.Add(pivotNode, turned);
        }
    }

    HierarchyMoves moves;
    for (KOzaNode* turned : FindFromBelow(node, HasPreRotation)) {
        KOzaNode* pivotNode =
            CreatePivotNode(*turned, kPrePivot, turned->GetPreRotation(KOzaNode::eSourceSet), manager);
        turned->SetPreRotation(KOzaNode::eSourceSet, KOzaVector4());
        CopyTranslation(*turned, *pivotNode);
        ClearTranslation(*turned);
        pivotNode->SetCurrentTakeNode(turned->GetCurrentTakeNodeName());

        KOzaNode* parent = turned->GetParent();
        moves.Add(turned, pivotNode);
        moves.Add(pivotNode, parent);
    }
    return isReplaced;
}

void ReplacePivotImport(KOzaNode* node, KOzaNode::EPivotSet, KOzaSdkManager&) {
    KSet turnedNodes;
    const auto useRotationSpace = [&](KOzaNode& turned) {
        UseRotationSpace(turned);
        turnedNodes.Add(reinterpret_cast<std::uintptr_t>(&turned), 1);
    };

    {
        HierarchyMoves moves;
        const auto isPrePivot = [node](const KOzaNode& pivotNode) {
            return &pivotNode != node && pivotNode.GetChildCount() == 1 &&
                   IsPivotNode(pivotNode, kPrePivot) && !IsPivotNode(pivotNode, kPostPivot);
        };
        for (KOzaNode* pivotNode : FindFromBelow(node, isPrePivot)) {
            KOzaNode* turned = pivotNode->GetChild(0);
            KOzaVector4 rotation;
            useRotationSpace(*turned);
            turned->SetPreRotation(KOzaNode::eSourceSet, pivotNode->GetDefaultR(rotation));
            CopyTranslation(*pivotNode, *turned);
            moves.Add(turned, pivotNode->GetParent());
            moves.Add(pivotNode, nullptr);
        }
    }
    {
        HierarchyMoves moves;
        const auto isPostPivot = [node](const KOzaNode& pivotNode) {
            const KOzaNode* turned = &pivotNode != node ? pivotNode.GetParent() : nullptr;
            return turned && turned != node && turned->GetChild(0) == &pivotNode &&
                   IsPivotNode(pivotNode, kPostPivot);
        };
        for (KOzaNode* pivotNode : FindFromBelow(node, isPostPivot)) {
            KOzaNode* turned = pivotNode->GetParent();
            KOzaVector4 rotation;
            useRotationSpace(*turned);
            turned->SetPostRotation(KOzaNode::eSourceSet, pivotNode->GetDefaultR(rotation));
            moves.AddChildren(pivotNode, turned);
            moves.Add(pivotNode, nullptr);
        }
    }

    for (KOzaNodeWalk walk(node); KOzaNode* plain = walk.NextNode();) {
        if (plain == node || turnedNodes.Get(reinterpret_cast<std::uintptr_t>(plain)))
            continue;
        plain->SetPivotState(KOzaNode::eSourceSet, KOzaNode::ePivotActive);
        plain->SetPivotState(KOzaNode::eDestinationSet, KOzaNode::ePivotActive);
    }
}

} // namespace ozaplugins_200602
