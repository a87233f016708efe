/*
 * Brings what a file holds into the axes of the host. CustomApplyWorldTransform moves poses and
 * links, which keep world matrices of their own, and stores the matrix in mWorldTransform.
 * PropagateWorldTransformToChildrenOf needs it there and hands it from the root to the nodes
 * below: root helpers take it into their own channels, while nodes that need a root get a new
 * helper above them. SetFoundNodesUpright gives nodes matched at the host's top the turn that
 * their parent has in the file. Both bake through ApplyTransform. Root names and split meshes are
 * handled independently of this.
 */
#include "plugin/import/ozatavoimport.h"

#include "ozafilesdk/constraints/kozaconstraintaim.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/scene/kozapose.h"
#include "ozafilesdk/scene/kozatransformconverter.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/ozatavoutility.h"
#include "plugin/worldtransform.h"

#include <cstring>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

// Root helpers.

bool OzaTavoImport::IsAlternativeOzaRootNode(KOzaNode* node) {
    static constexpr const char* toBeReplaced[] = {"BVH:reference", "HTR:reference", "ASF:reference",
                                                   "AMC:reference"};
    // Below the top, it is a node like any other, and keeps its name.
    if (!node || node->GetParent() != mRoot)
        return false;
    KString name = node->GetNameWithoutNameSpacePrefix();
    for (const char* other : toBeReplaced) {
        if (!std::strstr(name, other))
            continue;
        // Asking renames the node: a hit puts mOzaRootName in place of the found text, wherever it
        // stands in the name, so a later call tests the new name.
        name.FindAndReplace(other, mOzaRootName);
        node->SetInitialName(name);
        node->SetName(name, true);
        return true;
    }
    return false;
}

// A matched node has its place in the host already, so it gets no new helper, whatever the base
// class answers.
bool OzaTavoImport::NeedOzaRoot(KOzaNode* node) {
    return KOzaPluginImportBase::NeedOzaRoot(node) && !static_cast<OzaTavoNode*>(node)->mIsMatched;
}

// What the file has in world axes.

void OzaTavoImport::ComputeWorldTransform(KgeAMatrix& matrix) { matrix = MakeWorldTransform(true); }

// Moves the world matrices that a link stores. The world matrix goes on the left, outside the
// stored place. The associate model and the parent are optional, so their matrices are moved just
// where the link has them.
static void MoveLink(KOzaLink& link, const KOzaXMatrix& world) {
    const auto move = [&](auto get, auto set) {
        KOzaXMatrix place;
        (link.*get)(place);
        (link.*set)(world * place);
    };
    move(&KOzaLink::GetTransformMatrix, &KOzaLink::SetTransformMatrix);
    move(&KOzaLink::GetTransformLinkMatrix, &KOzaLink::SetTransformLinkMatrix);
    if (link.GetAssociateModel())
        move(&KOzaLink::GetTransformAssociateModelMatrix, &KOzaLink::SetTransformAssociateModelMatrix);
    if (link.IsTransformParentSet())
        move(&KOzaLink::GetTransformParentMatrix, &KOzaLink::SetTransformParentMatrix);
}

/// A constraint that aims with a fixed side up: (x, y, z) is (x, -z, y) in a Z-up host.
static void TurnWorldUpVector(KOzaConstraintAim& aim) {
    for (int i = 0; i < aim.GetTakeNodeCount(); ++i) {
        KOzaTakeNode& take = *aim.GetTakeNode(i);
        KFCurve *y = take.GetAimConstraintWorldUpVectorY(), *z = take.GetAimConstraintWorldUpVectorZ();
        // A take that lacks one of the two curves stays as it is, since the swap needs a value
        // from both.
        if (!y || !z)
            continue;
        // Y is overwritten before Z reads it, hence the copy. Keys of y = 1 and z = 0.25 become y
        // = -0.25 and z = 1.
        KFCurve up;
        up.CopyFrom(*y);
        y->CopyFrom(*z);
        y->KeyScaleValueAndTangeant(false, -1);
        z->CopyFrom(up);
    }
    aim.BindDefaultTake();
}

void OzaTavoImport::CustomApplyWorldTransform(KOzaNode* node, KgeAMatrix& matrix, bool isIdentity) {
    KOzaPluginImportBase::CustomApplyWorldTransform(node, matrix, isIdentity);
    // With an identity, mWorldTransform isn't set here, which is how
    // PropagateWorldTransformToChildrenOf knows that there is nothing to hand down.
    if (isIdentity)
        return;
    mWorldTransform = matrix;

    // Poses and links aren't nodes, so what the nodes get later doesn't reach them. The matrix is
    // multiplied onto what they hold, so a second call would move them twice.
    for (int i = 0; i < mManager->GetKOzaPoseCount(); ++i)
        mManager->GetKOzaPose(i)->TransformWorldMatrices(KOzaXMatrix(matrix));
    for (int i = 0; i < mManager->GetKOzaLinkCount(); ++i)
        MoveLink(*mManager->GetKOzaLink(i), matrix);
    // The swap is a fixed quarter turn that isn't derived from the matrix, so the loop doesn't
    // start unless the host is Z-up.
    for (int i = 0; IsHostZUp() && i < mScene->GetConstraintCount(eConstraintAim); ++i)
        if (KOzaConstraintAim& aim = *mScene->GetConstraintAim(i); aim.GetWorldUpType() == eAimVector)
            TurnWorldUpVector(aim);
}

// The nodes at the top.

/// Takes a node's limits away, which are meant along the axes from before. Answers whether there were any.
static bool RemoveLimits(KOzaNode& node) {
    KOzaNodeLimits limits = node.GetLimits();
    bool isLimited = false;
    for (KOzaLimits* each : {&limits.mTranslationLimits, &limits.mRotationLimits}) {
        if (!each->GetLimitSomethingActive())
            continue;
        isLimited = true;
        each->SetLimitMinActive(false, false, false);
        each->SetLimitMaxActive(false, false, false);
    }
    return isLimited;
}

// Bakes a matrix that stood above the node into the node's own animation, in its takes. The source
// side of the converter gets the matrix as its outermost one and the destination side doesn't, so
// the node's channels have to make up the difference.
void OzaTavoImport::ApplyTransform(KOzaNode& node, const KOzaXMatrix& above,
                                   KOzaTransformConverter& converter) {
    constexpr auto set = KOzaNode::eSourceSet;
    using Converter = KOzaTransformConverter;
    // The sampling period is turned into a rate: 0.04 seconds give 25 samples per second.
    converter.Begin(1 / OzaTavoUserParams::UserParamsRef()->SamplingPeriod(true).GetSecondDouble(), true);
    converter.SetResampleTranslation(true);
    converter.SetForceApply(true);
    converter.SetSourceMatrix(Converter::eOutermost, above);
    converter.SetLimits(&node.GetKVTransform());

    // Pivots stay as they are.
    const auto keep = [&converter](Converter::EMatrixID id, const KOzaXMatrix& matrix) {
        // The same matrix on both sides means that the conversion has no difference to make up for
        // it, so it doesn't end up in the channels.
        converter.SetSourceMatrix(id, matrix);
        converter.SetDestMatrix(id, matrix);
    };
    const auto toTranslation = [](const KOzaVector4& T) { return KOzaXMatrix(T, {}, {1, 1, 1, 0}); };
    keep(Converter::eInsideTranslation, toTranslation(node.GetRotationOffset(set)));
    keep(Converter::eRotationPivot, toTranslation(node.GetRotationPivot(set)));
    keep(Converter::eScalingOffset, toTranslation(node.GetScalingOffset(set)));
    keep(Converter::eScalingPivot, toTranslation(node.GetScalingPivot(set)));
    // Pre- and post-rotation and the rotation order are handed over just for nodes that use them.
    // The post-rotation goes in as its inverse, as the converter's slot asks.
    if (node.GetKVTransform().UsesRotationSpace()) {
        keep(Converter::ePreRotation, MakeRotation(node.GetPreRotation(set)));
        keep(Converter::eInversePostRotation, MakeRotation(node.GetPostRotation(set)).Inverse());
        ERotationOrder order;
        node.GetRotationOrder(set, order);
        converter.SetSourceRotationOrder(2 * order);
        converter.SetDestRotationOrder(2 * order);
    }
    converter.ConvertTakes(node, {}, true);
    node.BindDefaultTake();
    if (RemoveLimits(node))
        Warn(sgImportSmallWarning, {node.GetNameWithoutNameSpacePrefix() + sgTurnedLimits});
}

void OzaTavoImport::ApplyWorldTransform(KOzaNode& rootHelper) {
    // Who takes back a scale of 1 would take back that of the world instead.
    KOzaVector4 scale(1, 1, 1, 0);
    // This must be asked before ApplyTransform, which puts the world's scale into the helper. A
    // helper with another scale of its own leaves its children's setting alone.
    if (rootHelper.GetDefaultS(scale) == KOzaVector4(1, 1, 1, 0))
        for (int i = 0; i < rootHelper.GetChildCount(); ++i)
            KeepParentScale(*rootHelper.GetChild(i));
    KOzaTransformConverter converter(mRoot);
    ApplyTransform(rootHelper, *mWorldTransform, converter);
}

void OzaTavoImport::PropagateWorldTransformToChildrenOf(KOzaNode* root) {
    if (!mWorldTransform)
        return;
    // From now on, the nodes below carry it.
    root->SetDefaultT({});
    root->SetDefaultR({});
    root->SetDefaultS({1, 1, 1, 0});

    KSdkVector<KOzaNode*> tops;
    // Nodes in need of a root are gathered first and moved after the loop, because AddChild would
    // change the children that are being counted. A child that is neither kind, such as a matched
    // node, gets nothing here.
    for (int i = 0; i < root->GetChildCount(); ++i) {
        KOzaNode* child = root->GetChild(i);
        if (NeedOzaRoot(child))
            tops.push_back(child);
        else if (IsOzaRootNode(child))
            ApplyWorldTransform(*child);
    }
    OzaTavoNode* world = tops.empty() ? nullptr : mManager->CreateOzaTavoNode(mOzaRootName, nullptr);
    // Null means that no node needs a helper, or that none could be made. In both cases the root
    // has already been reset.
    if (!world)
        return;
    world->SetDefaultT(mWorldTransform->GetT());
    world->SetDefaultR(mWorldTransform->GetR());
    world->SetDefaultS(mWorldTransform->GetS());
    for (KOzaNode* top : tops) {
        // The new helper carries the world's scale, which a node that cancels its parent's scale
        // would lose.
        KeepParentScale(*top);
        world->AddChild(top);
    }
    root->AddChild(world);
    // At the front, the helper comes before the nodes that now stand below it.
    mNodes.insert(mNodes.begin(), world);
}

// Nodes that the host has at the top.

/// Whether a node turns what stands below it, be it only for a while.
static bool IsTurning(const KOzaNode& node) {
    const auto isTurned = [](const KOzaVector4& angles) { return !(angles == KOzaVector4()); };
    constexpr auto set = KOzaNode::eSourceSet;
    KOzaVector4 rotation;
    if (isTurned(node.GetDefaultR(rotation)) ||
        (node.GetKVTransform().UsesRotationSpace() &&
         (isTurned(node.GetPreRotation(set)) || isTurned(node.GetPostRotation(set)))))
        return true;

    const KOzaTakeNode* take = node.GetCurrentTakeNode();
    // Without a take, a tree or a rotation channel, the loop below is skipped and the default
    // values have decided.
    const KFCurveNode* channel = take && take->HasTree() ? take->FindTransformChannel("R") : nullptr;
    for (int axis = 0; channel && axis < 3; ++axis) {
        const KFCurve* curve = GetComponentCurve(*channel, axis, 3);
        // One key off zero is enough: keys of 0, 0 and 45 degrees count as turning, though the
        // default rotation may be zero.
        for (int key = 0; curve && key < curve->KeyGetCount(); ++key)
            if (curve->KeyGetValue(key) != 0)
                return true;
    }
    return false;
}

void OzaTavoImport::SetFoundNodesUpright() {
    // All turns are known before the first node is turned.
    KSdkVector<std::pair<KOzaNode*, KOzaXMatrix>> turns;
    // The global rotations read below would otherwise come from evaluations made before nodes were
    // changed.
    mRoot->InvalidateEvaluation();
    for (KOzaNodeWalk walk(mRoot); KOzaNode* each = walk.NextNode();) {
        auto& node = static_cast<OzaTavoNode&>(*each);
        if (&node == mRoot || IsOzaRootNode(&node))
            continue;
        // A path of length 1 lies directly below the host's world, where the file's parent has no
        // counterpart. If that parent is turned by -90 degrees about X, the node has to take these
        // -90 degrees into its own rotation.
        if (node.mIsMatched && node.GetDagPath()->length() == 1)
            turns.emplace_back(&node, MakeRotation(node.GetParent()->GetGlobalFromDefaultTake().GetR()));
        // What turns by itself may be what keeps the nodes below upright.
        if (node.GetChildCount() > 0 && IsTurning(node))
            walk.SkipChildren();
    }
    KOzaTransformConverter converter(mRoot);
    for (const auto& [node, turn] : turns)
        if (!IsIdentity(turn))
            ApplyTransform(*node, turn, converter);
}

// Meshes that were split at their hard edges.

/// Whether the mesh has polygons, and each of their corners a control point of its own.
static bool IsSplit(const KOzaMesh& mesh) {
    KSdkVector<bool> isUsed(std::size_t(mesh.GetControlPointsCount()));
    for (int i = 0; i < mesh.GetPolygonVertexCount(); ++i) {
        const int point = mesh.GetPolygonVertices()[i];
        if (point < 0 || point >= mesh.GetControlPointsCount())
            continue;
        // A cube with 24 corners and 24 points passes. With 8 points, a repeat shows up by the
        // ninth corner at the latest.
        if (isUsed[std::size_t(point)])
            return false;
        isUsed[std::size_t(point)] = true;
    }
    return mesh.GetPolygonVertexCount() > 0;
}

void OzaTavoImport::MergeMeshOnNormalPerPolyVertex(KOzaNode* root) {
    for (KOzaNodeWalk walk(root); KOzaNode* node = walk.NextNode();) {
        KOzaMesh* mesh = node->GetMesh();
        if (!mesh || !IsSplit(*mesh))
            continue;
        KArrayTemplate<int> mergeList;
        if (mesh->BuildMergeList(mergeList, KOzaMesh::eControlPoints, true))
            mesh->MergePointsForPolygonVerteNormals(mergeList);
    }
}
