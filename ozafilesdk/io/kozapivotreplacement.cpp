#include "ozafilesdk/io/kozapivotreplacement.h"

#include "kbaselib/kaddressmap.h"
#include "kfcurve/kfcurvewatch.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/nodes/kozaentity.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/nodes/kozareference.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <cmath>
#include <utility>
#include <vector>

namespace ozaplugins_200602 {

using ozaplugins_200602_KFCurve::KFCurveWatch;

namespace {

constexpr const char* kPrePivot = "__Pre_";
constexpr const char* kPostPivot = "__Post_";

/// Whoever hears of the changes may destroy nodes.
using NodeReference = KOzaReference<KOzaNode>;
template <typename T> using Vector = std::vector<T, KSdkAllocator<T>>;

/// Moves nodes with all that stands below them.
///
/// What moves leaves its scene and enters it again. So everything leaves first, the deepest nodes before
/// those above them, and comes back in the same order: then each node leaves and enters once, however deep it
/// is.
class HierarchyMoves {
public:
    /// The node leaves its parent at once.
    void Add(KOzaNode* node, KOzaNode* newParent) {
        if (!node)
            return;
        mMoves.push_back({node, newParent});
        if (KOzaNode* parent = node->GetParent())
            parent->RemoveChild(node);
    }
    void AddChildren(const NodeReference& parent, const NodeReference& newParent) {
        while (KOzaNode* child = parent ? parent->GetChild(0) : nullptr)
            Add(child, newParent);
    }

    ~HierarchyMoves() {
        for (const Move& move : mMoves) {
            if (move.Node && move.NewParent)
                move.NewParent->AddChild(move.Node);
        }
    }

private:
    struct Move {
        NodeReference Node;
        NodeReference NewParent;
    };
    Vector<Move> mMoves;
};

/// The nodes from the root down for which the function answers true, children before their parents.
template <typename IsWanted> Vector<NodeReference> FindFromBelow(KOzaNode* root, IsWanted isWanted) {
    Vector<NodeReference> nodes;
    for (KOzaNodeWalk walk(root); walk.Step();) {
        if (walk.IsWayUp() && isWanted(*walk.GetNode()))
            nodes.push_back(walk.GetNode());
    }
    return nodes;
}

/// Gives a node the translation of another one in every take that this has, keys, layers, time warps and
/// limits included.
void CopyTranslation(const NodeReference& from, const NodeReference& to) {
    const KKVLimit& limit = std::as_const(*from).GetKVTransform().mTranslationLimit;
    if (limit.HasFlags(KKVLimit::kAnyAxis))
        to->GetKVTransform().mTranslationLimit = limit;
    // This also reaches the current take, so it comes first.
    KOzaVector4 T;
    to->SetDefaultT(from->GetDefaultT(T));
    for (int i = 0; from && to && i < from->GetTakeNodeCount(); ++i) {
        const char* name = from->GetTakeNodeName(i);
        const KOzaTakeNode* takeNode = to->FindTakeNode(name);
        if (!takeNode)
            takeNode = to->CreateTakeNode(name);
        KFCurveNode* source = from->GetTakeNode(i)->FindTransformChannel("T");
        KFCurveNode* copy = takeNode ? takeNode->FindTransformChannel("T") : nullptr;
        if (!source || !copy)
            continue;
        const KFCurveWatch sourceWatch(source), copyWatch(copy);
        copy->CopyFrom(source);
        // Without a time warp of its own, the channel plays under the nearest one above.
        KFCurveNode* warped = source;
        while (sourceWatch.IsAlive() && !warped->TimeWarpGet() && warped->GetParent())
            warped = warped->GetParent();
        if (sourceWatch.IsAlive() && copyWatch.IsAlive())
            copy->TimeWarpSet(warped->TimeWarpGet());
        while (sourceWatch.IsAlive() && copyWatch.IsAlive() && source->LayerGet() && copy->LayerGet()) {
            source = source->LayerGet();
            copy = copy->LayerGet();
            copy->TimeWarpSet(source->TimeWarpGet());
        }
    }
}

void ClearTranslation(const NodeReference& node) {
    node->GetKVTransform().mTranslationLimit.ModifyFlags(KKVLimit::kAnyAxis, false);
    // From the last take on, so that none is passed over when others go.
    for (int i = node->GetTakeNodeCount() - 1; node && i >= 0; --i) {
        const KOzaTakeNode* takeNode = node->GetTakeNode(i);
        KFCurveNode* channel = takeNode ? takeNode->FindTransformChannel("T") : nullptr;
        if (!channel)
            continue;
        const KFCurveWatch watch(channel);
        channel->LayerSet(nullptr, true);
        if (watch.IsAlive())
            channel->TimeWarpSet(nullptr);
        for (int axis = 0; watch.IsAlive() && axis < channel->GetCount(); ++axis) {
            KFCurve* curve = channel->Get(axis)->FCurveGet();
            const KFCurveWatch curveWatch(curve);
            if (curve)
                curve->KeyClear();
            if (curveWatch.IsAlive())
                curve->SetValue(0);
        }
    }
    if (node)
        node->SetDefaultT(KOzaVector4());
}

KOzaVector4 InvertRotation(const KOzaVector4& rotation) {
    return KOzaXMatrix({}, rotation, {1, 1, 1, 1}).Inverse().GetR();
}

// Making pivot nodes.

/// A suffix that a renaming has put behind the name stays behind it.
KString GetPivotName(const KOzaNode& node, const char* marker) {
    const KString name = node.GetName();
    const int suffix = name.Find("_ncl");
    const int end = suffix > node.GetNameSpacePrefix().GetLen() ? suffix : name.GetLen();
    return name.Left(end) + marker + (name.ToChars() + end);
}

/// What is below a pivot node takes over the scaling above as the heir did, which it comes to stand above.
KOzaNode* CreatePivotNode(const KOzaNode& node, const char* marker, const KOzaVector4& rotation,
                          const KOzaNode* heir, KOzaSdkManager& manager) {
    KOzaNode* pivotNode = manager.CreateKOzaNode(GetPivotName(node, marker));
    if (const KOzaSkeleton* bone = node.GetSkeleton()) {
        KOzaSkeleton* pivotBone = manager.CreateKOzaSkeleton();
        pivotBone->SetSkeletonType(KOzaSkeleton::eLimbNode);
        pivotBone->SetLimbNodeSize(bone->GetLimbNodeSize());
        pivotNode->SetNodeAttribute(pivotBone);
    }
    pivotNode->SetDefaultR(rotation);
    // This tells it from those of old files.
    pivotNode->SetPivotState(KOzaNode::eSourceSet, KOzaNode::ePivotActive);
    if (heir) {
        ETransformInheritType type;
        heir->GetTransformationInheritType(type);
        pivotNode->SetTransformationInheritType(type);
    }
    return pivotNode;
}

/// Whether a pivot node can turn in place of the node. Many nodes have a rotation that does not count, or
/// only for their limits, and around a pivot of its own only the node itself can turn.
bool HasRotation(const KOzaNode& node, const KOzaVector4& rotation) {
    constexpr auto set = KOzaNode::eSourceSet;
    const KOzaVector4 none;
    return node.GetKVTransform().UsesRotationSpace() && rotation != none &&
           node.GetRotationPivot(set) == none && node.GetRotationOffset(set) == none &&
           node.GetScalingPivot(set) == none && node.GetScalingOffset(set) == none;
}

/// Whether a rotation changes what the node itself shows, not only what is below it.
bool ShowsSomething(const KOzaNode& node) {
    return node.GetGeometry() || node.GetCamera() || node.GetLight();
}

} // namespace

bool IsScaled(const KOzaNode& node) {
    const auto isScaling = [](double value) { return !(std::abs(value - 1) < 1e-5); };
    const auto isScaledBy = [&](const KFCurve* curve) {
        if (!curve)
            return false;
        for (int key = 0; key < curve->KeyGetCount(); ++key)
            if (isScaling(curve->KeyGetValue(key)))
                return true;
        return curve->KeyGetCount() == 0 && isScaling(curve->GetValue());
    };
    KgeTVector limited{1, 1, 1};
    node.GetKVTransform().mScalingLimit.Clamp(limited);
    if (isScaling(limited.x) || isScaling(limited.y) || isScaling(limited.z))
        return true;
    for (int i = 0; i < node.GetTakeNodeCount(); ++i) {
        const KFCurveNode* layer = node.GetTakeNode(i)->FindTransformChannel("S");
        for (; layer; layer = layer->LayerGet())
            for (int axis = 0; axis < layer->GetCount(); ++axis)
                if (isScaledBy(layer->Get(axis)->FCurveGet()))
                    return true;
    }
    return false;
}

namespace {

bool HasPreRotation(const KOzaNode& node) {
    // Nothing stands above a scene's root.
    const bool isSceneRoot = node.GetEntity() && node.GetEntity()->GetRootNode() == &node;
    return !isSceneRoot && HasRotation(node, node.GetPreRotation(KOzaNode::eSourceSet));
}
bool HasPostRotation(const KOzaNode& node) {
    // The pivot node stands below the node, which it does not turn, and below its scaling.
    return !ShowsSomething(node) && HasRotation(node, node.GetPostRotation(KOzaNode::eSourceSet)) &&
           !IsScaled(node);
}

void ReplacePostRotations(KOzaNode* root, KOzaSdkManager& manager) {
    HierarchyMoves moves;
    for (const NodeReference& turned : FindFromBelow(root, HasPostRotation)) {
        if (!turned)
            continue;
        // The node turns by the inverse of its post-rotation.
        const KOzaVector4 rotation = InvertRotation(turned->GetPostRotation(KOzaNode::eSourceSet));
        const NodeReference pivotNode =
            CreatePivotNode(*turned, kPostPivot, rotation, turned->GetChild(0), manager);
        turned->SetPostRotation(KOzaNode::eSourceSet, KOzaVector4());
        moves.AddChildren(turned, pivotNode);
        moves.Add(pivotNode, turned);
    }
}

void ReplacePreRotations(KOzaNode* root, KOzaSdkManager& manager) {
    HierarchyMoves moves;
    for (const NodeReference& turned : FindFromBelow(root, HasPreRotation)) {
        if (!turned)
            continue;
        const KOzaVector4 rotation = turned->GetPreRotation(KOzaNode::eSourceSet);
        const NodeReference pivotNode = CreatePivotNode(*turned, kPrePivot, rotation, turned, manager);
        const NodeReference parent = turned->GetParent();
        turned->SetPreRotation(KOzaNode::eSourceSet, KOzaVector4());
        CopyTranslation(turned, pivotNode);
        pivotNode->SetCurrentTakeNode(turned->GetCurrentTakeNodeName());
        ClearTranslation(turned);
        moves.Add(turned, pivotNode);
        moves.Add(pivotNode, parent);
    }
}

// Folding them back.

/// Whether a name has the marker, and the node does nothing but turn what is below it.
bool IsPivotNode(const KOzaNode& node, const char* marker) {
    return std::strstr(node.GetName(), marker) && !ShowsSomething(node);
}

/// The post-rotation that a pivot node stands for. Old files mean by it the rotation itself, not its inverse,
/// and so does KOzaNode::ConvertPivotAnimation.
KOzaVector4 GetPostRotation(const KOzaNode& pivotNode) {
    KOzaVector4 rotation;
    pivotNode.GetDefaultR(rotation);
    KOzaNode::EPivotState state;
    pivotNode.GetPivotState(KOzaNode::eSourceSet, state);
    return state == KOzaNode::ePivotActive ? InvertRotation(rotation) : rotation;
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

/// Folds the pivot nodes below the root that stand above their nodes, and notes these.
void FoldPrePivots(KOzaNode* root, ozaplugins_200602_KBaselib::KAddressMap<KOzaNode>& turnedNodes) {
    HierarchyMoves moves;
    const auto isPrePivot = [root](const KOzaNode& pivotNode) {
        return &pivotNode != root && pivotNode.GetChildCount() == 1 && IsPivotNode(pivotNode, kPrePivot) &&
               !IsPivotNode(pivotNode, kPostPivot);
    };
    for (const NodeReference& pivotNode : FindFromBelow(root, isPrePivot)) {
        const NodeReference turned = pivotNode ? pivotNode->GetChild(0) : nullptr;
        if (!turned)
            continue;
        turnedNodes.Set(turned);
        const NodeReference parent = pivotNode->GetParent();
        KOzaVector4 rotation;
        UseRotationSpace(*turned);
        turned->SetPreRotation(KOzaNode::eSourceSet, pivotNode->GetDefaultR(rotation));
        CopyTranslation(pivotNode, turned);
        moves.Add(turned, parent);
        moves.Add(pivotNode, nullptr);
    }
}

/// The same for those that stand below them.
void FoldPostPivots(KOzaNode* root, ozaplugins_200602_KBaselib::KAddressMap<KOzaNode>& turnedNodes) {
    HierarchyMoves moves;
    const auto isPostPivot = [root](const KOzaNode& pivotNode) {
        const KOzaNode* turned = &pivotNode != root ? pivotNode.GetParent() : nullptr;
        return turned && turned != root && turned->GetChild(0) == &pivotNode &&
               IsPivotNode(pivotNode, kPostPivot);
    };
    for (const NodeReference& pivotNode : FindFromBelow(root, isPostPivot)) {
        const NodeReference turned = pivotNode ? pivotNode->GetParent() : nullptr;
        if (!turned)
            continue;
        turnedNodes.Set(turned);
        UseRotationSpace(*turned);
        turned->SetPostRotation(KOzaNode::eSourceSet, GetPostRotation(*pivotNode));
        moves.AddChildren(pivotNode, turned);
        moves.Add(pivotNode, nullptr);
    }
}

} // namespace

bool ReplacePivotExport(KOzaNode* node, KOzaNode::EPivotSet, KOzaSdkManager& manager) {
    if (!node)
        return false;
    const bool isReplaced = HasPreRotation(*node) || HasPostRotation(*node);
    const NodeReference root = node;
    return kWithoutMemory(isReplaced, [&] {
        ReplacePostRotations(root, manager);
        ReplacePreRotations(root, manager);
        return isReplaced;
    });
}

void ReplacePivotImport(KOzaNode* node, KOzaNode::EPivotSet, KOzaSdkManager&) {
    const NodeReference root = node;
    ozaplugins_200602_KBaselib::KAddressMap<KOzaNode> turnedNodes;
    kWithoutMemory(false, [&] {
        FoldPrePivots(root, turnedNodes);
        FoldPostPivots(root, turnedNodes);
        return true;
    });

    for (KOzaNodeWalk walk(root); KOzaNode* plain = walk.NextNode();) {
        if (plain == root || turnedNodes.Contains(plain))
            continue;
        plain->SetPivotState(KOzaNode::eSourceSet, KOzaNode::ePivotActive);
        plain->SetPivotState(KOzaNode::eDestinationSet, KOzaNode::ePivotActive);
    }
}

std::optional<KOzaXMatrix> FindPostPivotTurn(const KOzaNode& node) {
    const KOzaNode* child = node.GetChild(0);
    if (!child || !IsPivotNode(*child, kPostPivot))
        return std::nullopt;
    KOzaVector4 rotation;
    return KOzaXMatrix({}, child->GetDefaultR(rotation), {1, 1, 1, 0});
}

} // namespace ozaplugins_200602
