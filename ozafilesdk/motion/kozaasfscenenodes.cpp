/*
 * Turns an ASF skeleton into skeleton nodes and back. ASFToOZA makes a new tree, while
 * MergeASFToOZA reuses nodes that match the bones, makes the missing ones, fills a take with the
 * curves and only then adds new nodes to the scene. OZAToASF builds bones from sampled joints and
 * lets SetupPosition derive their frames. Both ways need parents to come before their children,
 * among bones as among joints.
 */
#include "ozafilesdk/motion/kozaasfscene.h"

#include "ozafilesdk/motion/kozaskeletonnodes.h"
#include "ozafilesdk/scene/kozalimitsutilities.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

// From the skeleton to the scene.

namespace {

/// Has X, Y and Z turn in an order.
void EulerOrderCorrectionMatrix(KgeRMatrix& matrix, int order) {
    // The rows tell where X, Y and Z go: to the axes in their order. The cross product keeps this
    // a rotation, so the third may point backwards: axes 0, 2, 1 give X, Z and minus Y.
    const auto& axes = KmEulerAxis[order];
    std::ranges::fill(matrix.m[0], 0.0);
    std::ranges::fill(matrix.m[1], 0.0);
    matrix[0][axes[0]] = matrix[1][axes[1]] = 1.0;
    KVNCross(matrix[2], matrix[0], matrix[1]);
}

/// Keeps a node from what its bone can't do.
void SetLimits(const KOzaAsfNode& bone, KOzaNode& node) {
    if (!bone.mParent)
        return;
    KOzaLimitsUtilities limits(node.GetLimits());
    if (!bone.HasTranslation()) {
        SetJointPlace(node, bone.mRest[3]);
        limits.SetEnable(KOzaLimitsUtilities::eTranslation, true);
    }

    // The bone's own turns, the last one first.
    KOzaVector4 max;
    // The bone's turns are last in its rotation order, so max is filled from the back: rx and rz
    // give (0, 180, 180), which holds the turn about Y at 0. Stopping at three keeps the index
    // within max.
    int turnCount = 0;
    for (int i = 0; i < bone.mDofCount; ++i)
        if (bone.mDofs[i] >= KOzaAsfNode::eRZ && turnCount < 3)
            max[2 - turnCount++] = 180.0;
    if (turnCount == 3)
        return;

    KgeRMatrix correction, rotation;
    KOzaVector4 axis, preRotation;
    // The limits are told about X, Y and Z, so the correction lays these along the bone's turns.
    // The rest rotation has to include it too.
    EulerOrderCorrectionMatrix(correction, bone.GetRotationOrder());
    KmRtoVXYZ(axis, correction);
    KmRtoVXYZ(preRotation, KmRR(rotation, bone.mRest, correction));
    limits.SetAuto(KOzaLimitsUtilities::eRotation, false);
    limits.SetEnable(KOzaLimitsUtilities::eRotation, true);
    limits.SetDefault(KOzaLimitsUtilities::eRotation, preRotation);
    limits.SetMin(KOzaLimitsUtilities::eRotation, -max);
    limits.SetMax(KOzaLimitsUtilities::eRotation, max);
    limits.SetRotationAxis(axis);
    limits.SetAxisLength(bone.mLength);
}

KOzaNode* CreateBoneNode(KOzaSdkManager& manager, const KOzaAsfNode& bone, bool limits) {
    KOzaNode* node = CreateJointNode(manager, bone.mName);
    KOzaVector4 R;
    KmRtoVXYZ(R, bone.mRest);
    node->SetDefaultT(bone.mParent ? KOzaVector4(bone.mRest[3]) : bone.mPosition);
    node->SetDefaultR(R);
    if (limits)
        SetLimits(bone, *node);

    // No child shows where the last bone of a chain ends, so an extra node does. It needs no
    // turning, since mEnd is told in the bone's axes.
    if (bone.mChildren.empty() && bone.mLength > 0.0) {
        KOzaNode* end = CreateJointNode(manager, bone.mName + "_End");
        end->SetDefaultT(bone.mEnd);
        node->AddChild(end);
    }
    return node;
}

} // namespace

KSdkVector<KOzaNode*> KOzaAsfScene::GetNodes(KOzaSdkManager& manager, KOzaNode* oldRoot, bool limits) {
    KSdkVector<KOzaNode*> nodes;
    // The node above is already in nodes, at its bone's index. A node that has the right name but
    // no skeleton is not used; a new one is made.
    for (const auto& bone : mNodes) {
        KOzaNode* above = bone->mParent ? nodes[bone->mParent->mIndex] : nullptr;
        KOzaNode* node = above && oldRoot ? above->FindChild(bone->mName, false) : oldRoot;
        if (!node || !node->GetSkeleton()) {
            node = CreateBoneNode(manager, *bone, limits);
            // Below an older one, it joins the scene, which comes last.
            if (above && !above->GetEntity())
                above->AddChild(node);
        }
        nodes.push_back(node);
    }
    mImportedRoot = nodes.front();
    return nodes;
}

KOzaNode* KOzaAsfScene::ASFToOZA(KOzaSdkManager& manager, bool limits) {
    return GetNodes(manager, nullptr, limits).front();
}

void KOzaAsfScene::MergeASFToOZA(KOzaScene& scene, const KString& takeName,
                                 const KStreamOptionsMotion& options, Curves& curves) {
    // Whoever hears of a change may destroy any of these.
    KOzaReference<KOzaNode> holder(scene.GetRootNode());
    KOzaNode* oldRoot = mImportedRoot;
    // A root that was destroyed or is now in another scene doesn't count, and the name decides
    // instead.
    if (!oldRoot || oldRoot->GetEntity() != holder->GetEntity()) {
        if (options.GetOption(KStreamOptionsMotion::kImportCreateReferenceNode) == kOptionOn)
            holder = GetReference(scene);
        oldRoot = holder->FindChild(GetRoot()->mName);
    }
    // The found root may hang deeper than where the search began. If it is no skeleton, the new
    // root gets the same parent.
    if (oldRoot)
        holder = oldRoot->GetParent();

    const bool limits = options.GetOption(KStreamOptionsMotion::kImportLimits) == kOptionOn;
    // Limits reach only nodes made here; those found keep theirs. The references become null when
    // a node is destroyed while takes are made, so the loop checks them again.
    const KSdkVector<KOzaNode*> foundNodes = GetNodes(scene.GetSdkManager(), oldRoot, limits);
    const KSdkVector<KOzaReference<KOzaNode>> nodes(foundNodes.begin(), foundNodes.end());
    for (int i = 0; i < GetCount(); ++i) {
        if (nodes[i])
            CreateJointTake(*nodes[i], takeName);
        KOzaTakeNode* take = nodes[i] ? nodes[i]->FindTakeNode(takeName) : nullptr;
        if (take && curves[i])
            curves[i]->MoveTo(*take);
    }
    AddNewNodes(scene, holder, nodes);
}

/// Brings into the scene what is not there yet: the bones' nodes, and what the root's hangs on.
void KOzaAsfScene::AddNewNodes(KOzaScene& scene, const KOzaReference<KOzaNode>& holder,
                               const KSdkVector<KOzaReference<KOzaNode>>& nodes) {
    for (int i = 0; i < GetCount(); ++i) {
        const KOzaAsfNode* parent = GetNode(i).mParent;
        KOzaNode* above = parent ? nodes[parent->mIndex] : holder;
        if (above && nodes[i] && !nodes[i]->GetParent())
            above->AddChild(nodes[i]);
    }
    // A new reference node joins after the bones hang on it, so they enter the scene together.
    if (holder && holder != scene.GetRootNode() && !holder->GetParent())
        scene.GetRootNode()->AddChild(holder);
}

KString KOzaAsfScene::GetReferenceName() const { return (mName.IsEmpty() ? "ASF" : mName) + ":reference"; }

/// A new one is not in the scene yet.
KOzaNode* KOzaAsfScene::GetReference(KOzaScene& scene) const {
    KOzaNode* reference = scene.GetRootNode()->FindChild(GetReferenceName());
    return reference ? reference : scene.GetSdkManager().CreateKOzaNode("Model::" + GetReferenceName());
}

// From the scene to the skeleton.

namespace {

void SetDofs(KOzaAsfNode& bone, bool withTranslation) {
    // Listing rx, ry, rz gives rotation order 0, which is also what mAxisOrder starts with, so it
    // fits the XYZ angles that SetupNode stores. Without translation, the last three entries are
    // copied.
    constexpr int dofs[] = {KOzaAsfNode::eTX, KOzaAsfNode::eTY, KOzaAsfNode::eTZ,
                            KOzaAsfNode::eRX, KOzaAsfNode::eRY, KOzaAsfNode::eRZ};
    const int first = withTranslation ? 0 : 3;
    bone.mDofCount = KOzaAsfNode::eDofCount - first;
    std::copy(dofs + first, std::end(dofs), bone.mDofs);
}

/// Lays a bone along what stands at its end, as seen from the joint. The one above must lie already.
void SetupNode(KOzaAsfNode& bone, const KOzaVector4& end, const KgeAMatrix& rotation) {
    KmRR(bone.mGlobalRotation, bone.mParent->mGlobalRotation, rotation);
    KmRtoVXYZ(bone.mAxis, bone.mGlobalRotation);
    bone.mDirection = bone.mGlobalRotation.MultT(end);
    bone.mLength = bone.mDirection.Length();
    bone.mDirection.Normalize();
}

} // namespace

// The figure must be sampled already, and joint 0 must be the only one without a parent. Parents
// come first, so bones[i] is set before its children are added.
void KOzaAsfScene::OZAToASF(const KOzaFigureSampler& figure, bool withTranslation) {
    KSdkVector<KSdkVector<int>> children(figure.GetCount());
    for (int i = 1; i < figure.GetCount(); ++i)
        children[figure.GetParent(i)].push_back(i);

    mName = "ASF";
    KSdkVector<KOzaAsfNode*> bones(figure.GetCount());
    bones[0] = &CreateRoot();
    SetDofs(*bones[0], true);
    for (int i = 0; i < figure.GetCount(); ++i)
        if (!children[i].empty())
            AddJoints(figure, i, children[i], withTranslation, bones);
    SetupPosition();
}

/// Adds bones for the children of a joint. One that ends a bone and never moves is none itself.
void KOzaAsfScene::AddJoints(const KOzaFigureSampler& figure, int index, const KSdkVector<int>& children,
                             bool withTranslation, KSdkVector<KOzaAsfNode*>& bones) {
    KOzaAsfNode& bone = *bones[index];
    const auto getPlace = [&](int joint) { return KOzaVector4(figure.GetLocal(joint)[3]); };

    // A bone has one end, where all that hangs on it begins. Other places take a dummy for each.
    const KOzaVector4 end = bone.mParent ? getPlace(children.front()) : KOzaVector4();
    // Children at (0, 10, 0) and (3, 10, 0) leave the bone with length 0, and a dummy reaches each
    // place. If both are at (0, 10, 0), the bone is 10 long and needs none.
    const bool needsDummies =
        std::ranges::any_of(children, [&](int child) { return !(getPlace(child) == end); });
    if (bone.mParent)
        SetupNode(bone, needsDummies ? KOzaVector4() : end, figure.GetLocal(index));

    for (const int child : children) {
        const KOzaNode& node = *figure.GetNode(child);
        const KString name = node.GetNameWithoutNameSpacePrefix();
        KOzaAsfNode* above = &bone;
        if (needsDummies) {
            above = &CreateNode(name + "Dummy", bone);
            SetupNode(*above, getPlace(child), KgeAMatrix());
        }
        // The end of the bone or dummy above already marks this place.
        if (node.GetChildCount() == 0 && !HasMotion(node))
            continue;
        bones[child] = &CreateNode(name, *above);
        SetDofs(*bones[child], withTranslation);
    }
}

} // namespace ozaplugins_200602
