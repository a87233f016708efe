#pragma once

#include "ozafilesdk/motion/kozanodesampler.h"

namespace ozaplugins_200602 {

/// A joint and the one above it, by its index; -1 when there is none.
struct KOzaFigureJoint {
    KOzaNode* Node;
    int Parent;
};

/// The joints of a tree, parents first. What isEndSite tells to be no joint is left out with all below it,
/// but not the root.
KSdkVector<KOzaFigureJoint> CollectFigureJoints(KOzaNode& root, bool (*isEndSite)(const KOzaNode& node));

/// Tells how the joints of a figure stand in each other, the way files of skeletons have it: as turns and
/// moves, while all scaling shows in the moves.
///
/// It is used like KOzaNodeSampler. Limits are left aside, so bake them before.
class KOzaFigureSampler {
public:
    /// Joints without one above them are seen from top, which all stand below.
    KOzaFigureSampler(KOzaNode& top, const KSdkVector<KOzaFigureJoint>& joints);

    int GetCount() const { return static_cast<int>(mParents.size()); }
    KOzaNode* GetNode(int index) const { return mSampler.GetNode(index); }
    int GetParent(int index) const { return mParents[index]; }

    /// Some files want the frames of joints turned: these axes, given in the joint, become its own.
    void SetAxes(int index, const KgeRMatrix& axes) { mFrames[index].Axes = axes; }

    bool Sample(KTime time) { return mSampler.Sample(time) && UpdateFrames(); }
    bool SampleDefault() { return mSampler.SampleDefault() && UpdateFrames(); }

    /// The joint's frame, seen from that of the joint above.
    KgeAMatrix GetLocal(int index) const;
    /// What is given in the space of the joint's node, scaled as that is, in the joint's frame.
    KOzaVector4 GetPoint(int index, const KOzaVector4& point) const;

private:
    struct Frame {
        KgeAMatrix Global;
        KgeRMatrix Axes;
    };

    bool UpdateFrames();
    static KSdkVector<KOzaNode*> GetNodes(const KSdkVector<KOzaFigureJoint>& joints);

    KOzaNodeSampler mSampler;
    KSdkVector<int> mParents;
    KSdkVector<Frame> mFrames;
};

} // namespace ozaplugins_200602
