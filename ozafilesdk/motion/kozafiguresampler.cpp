/*
 * Lists the joints of a node tree and tells their frames for the sampled time. Sample has the node
 * sampler work out the places, and UpdateFrames reduces them to turns and moves, from which
 * GetLocal and GetPoint answer. All lists share the joint's index.
 */
#include "ozafilesdk/motion/kozafiguresampler.h"

#include "kbaselib/kgeometry.h"
#include "ozafilesdk/nodes/kozanodewalk.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

KSdkVector<KOzaFigureJoint> CollectFigureJoints(KOzaNode& root, bool (*isEndSite)(const KOzaNode& node)) {
    KSdkVector<KOzaFigureJoint> joints;
    int above = -1;
    for (KOzaNodeWalk walk(&root); walk.Step();) {
        KOzaNode* node = walk.GetNode();
        if (walk.IsWayUp()) {
            // Leaving a joint makes its parent the current one again. Nodes left out don't match
            // and change nothing.
            if (joints[above].Node == node)
                above = joints[above].Parent;
        } else if (node != &root && isEndSite(*node)) {
            walk.SkipChildren();
        } else {
            joints.push_back({node, above});
            above = static_cast<int>(joints.size()) - 1;
        }
    }
    return joints;
}

KOzaFigureSampler::KOzaFigureSampler(KOzaNode& top, const KSdkVector<KOzaFigureJoint>& joints)
    : mSampler(top, GetNodes(joints)), mFrames(joints.size()) {
    for (const KOzaFigureJoint& joint : joints)
        mParents.push_back(joint.Parent);
}

KSdkVector<KOzaNode*> KOzaFigureSampler::GetNodes(const KSdkVector<KOzaFigureJoint>& joints) {
    KSdkVector<KOzaNode*> nodes;
    for (const KOzaFigureJoint& joint : joints)
        nodes.push_back(joint.Node);
    return nodes;
}

KgeAMatrix KOzaFigureSampler::GetLocal(int index) const {
    KgeAMatrix local = mFrames[index].Global;
    if (mParents[index] >= 0)
        KmAiA(local, mFrames[mParents[index]].Global, local);
    return local;
}

// GetPlace still has the scaling that the frame lacks: with a node scaled by 2 and no other axes
// set, (1, 0, 0) becomes (2, 0, 0).
KOzaVector4 KOzaFigureSampler::GetPoint(int index, const KOzaVector4& point) const {
    return KOzaXMatrix(mFrames[index].Global).Inverse().MultT(mSampler.GetPlace(index).MultT(point));
}

bool KOzaFigureSampler::UpdateFrames() {
    for (int i = 0; i < GetCount(); ++i) {
        KgeTVector place;
        KgeRMatrix rotation;
        KgeSVector scaling;
        KgeSetRightHandTRMS(place, rotation, scaling, mSampler.GetPlace(i));
        // Scaling and turns above a joint may leave it with shear.
        Orthogonalize(rotation);
        // The axes are given in the joint, so they apply before its rotation. Unit scaling then
        // leaves a parent's scaling visible only in how far its children are moved.
        KmRR(rotation, rotation, mFrames[i].Axes);
        KmTRStoA(mFrames[i].Global, place, rotation, KgeSVector());
    }
    return true;
}

} // namespace ozaplugins_200602
