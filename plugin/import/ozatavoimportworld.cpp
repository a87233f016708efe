#include "plugin/import/ozatavoimport.h"

#include "ozafilesdk/constraints/kozaconstraintaim.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/scene/kozapose.h"
#include "ozafilesdk/scene/kozatransformconverter.h"
#include "plugin/ozatavouserparams.h"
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
        name.FindAndReplace(other, mOzaRootName);
        node->SetInitialName(name);
        node->SetName(name, true);
        return true;
    }
    return false;
}

bool OzaTavoImport::NeedOzaRoot(KOzaNode* node) {
    return KOzaPluginImportBase::NeedOzaRoot(node) && !static_cast<OzaTavoNode*>(node)->mIsMatched;
}

// What the file has in world axes.

void OzaTavoImport::ComputeWorldTransform(KgeAMatrix& matrix) { matrix = MakeWorldTransform(true); }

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
        if (!y || !z)
            continue;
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
    if (isIdentity)
        return;
    mWorldTransform = matrix;

    for (int i = 0; i < mManager->GetKOzaPoseCount(); ++i)
        mManager->GetKOzaPose(i)->TransformWorldMatrices(KOzaXMatrix(matrix));
    for (int i = 0; i < mManager->GetKOzaLinkCount(); ++i)
        MoveLink(*mManager->GetKOzaLink(i), matrix);
    for (int i = 0; IsHostZUp() && i < mScene->GetConstraintCount(eConstraintAim); ++i)
        if (KOzaConstraintAim& aim = *mScene->GetConstraintAim(i); aim.GetWorldUpType() == eAimVector)
            TurnWorldUpVector(aim);
}

// The nodes at the top.

void OzaTavoImport::ApplyWorldTransform(KOzaNode& rootHelper) {
    constexpr auto set = KOzaNode::eSourceSet;
    using Converter = KOzaTransformConverter;
    Converter converter(mRoot);
    converter.Begin(1 / OzaTavoUserParams::UserParamsRef()->SamplingPeriod(true).GetSecondDouble(), true);
    converter.SetResampleTranslation(true);
    converter.SetForceApply(true);
    converter.SetSourceMatrix(Converter::eOutermost, *mWorldTransform);

    // Its pivots stay as they are.
    const auto keep = [&converter](Converter::EMatrixID id, const KOzaXMatrix& matrix) {
        converter.SetSourceMatrix(id, matrix);
        converter.SetDestMatrix(id, matrix);
    };
    const auto toTranslation = [](const KOzaVector4& T) { return KOzaXMatrix(T, {}, {1, 1, 1, 0}); };
    const auto toRotation = [](const KOzaVector4& R) { return KOzaXMatrix({}, R, {1, 1, 1, 0}); };
    keep(Converter::eInsideTranslation, toTranslation(rootHelper.GetRotationOffset(set)));
    keep(Converter::eRotationPivot, toTranslation(rootHelper.GetRotationPivot(set)));
    keep(Converter::eScalingOffset, toTranslation(rootHelper.GetScalingOffset(set)));
    keep(Converter::eScalingPivot, toTranslation(rootHelper.GetScalingPivot(set)));
    if (rootHelper.GetKVTransform().UsesRotationSpace()) {
        keep(Converter::ePreRotation, toRotation(rootHelper.GetPreRotation(set)));
        keep(Converter::eInversePostRotation, toRotation(rootHelper.GetPostRotation(set)).Inverse());
        ERotationOrder order;
        rootHelper.GetRotationOrder(set, order);
        converter.SetSourceRotationOrder(2 * order);
        converter.SetDestRotationOrder(2 * order);
    }

    // Who takes back a scale of 1 would take back that of the world instead.
    KOzaVector4 scale(1, 1, 1, 0);
    if (rootHelper.GetDefaultS(scale) == KOzaVector4(1, 1, 1, 0))
        for (int i = 0; i < rootHelper.GetChildCount(); ++i)
            KeepParentScale(*rootHelper.GetChild(i));
    converter.ConvertTakes(rootHelper, {}, true);
    rootHelper.BindDefaultTake();
}

void OzaTavoImport::PropagateWorldTransformToChildrenOf(KOzaNode* root) {
    if (!mWorldTransform)
        return;
    // From now on, the nodes below carry it.
    root->SetDefaultT({});
    root->SetDefaultR({});
    root->SetDefaultS({1, 1, 1, 0});

    KSdkVector<KOzaNode*> tops;
    for (int i = 0; i < root->GetChildCount(); ++i) {
        KOzaNode* child = root->GetChild(i);
        if (NeedOzaRoot(child))
            tops.push_back(child);
        else if (IsOzaRootNode(child))
            ApplyWorldTransform(*child);
    }
    OzaTavoNode* world = tops.empty() ? nullptr : mManager->CreateOzaTavoNode(mOzaRootName, nullptr);
    if (!world)
        return;
    world->SetDefaultT(mWorldTransform->GetT());
    world->SetDefaultR(mWorldTransform->GetR());
    world->SetDefaultS(mWorldTransform->GetS());
    for (KOzaNode* top : tops) {
        KeepParentScale(*top);
        world->AddChild(top);
    }
    root->AddChild(world);
    mNodes.insert(mNodes.begin(), world);
}

// Meshes that were split at their hard edges.

/// Whether the mesh has polygons, and each of their corners a control point of its own.
static bool IsSplit(const KOzaMesh& mesh) {
    KSdkVector<bool> isUsed(std::size_t(mesh.GetControlPointsCount()));
    for (int i = 0; i < mesh.GetPolygonVertexCount(); ++i) {
        const int point = mesh.GetPolygonVertices()[i];
        if (point < 0 || point >= mesh.GetControlPointsCount())
            continue;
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
