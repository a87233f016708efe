#pragma once

#include "kbaselib/ksdkvector.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozareference.h"

namespace ozaplugins_200602 {

/// Tells where nodes stand at one time after another, seen from a node above them.
///
///     KOzaNodeSampler sampler(root, nodes);
///     for (KTime time = start; time < stop; time = time + period) {
///         if (!sampler.Sample(time))
///             return false;
///         for (int i = 0; i < sampler.GetCount(); ++i)
///             Print(sampler.GetPlace(i).GetT());
///     }
///
/// It evaluates these nodes and those between them and the root, and nothing else of the scene.
class KOzaNodeSampler {
public:
    /// The nodes are the root or stand below it. The root itself is at the origin, unturned and unscaled, at
    /// all times.
    KOzaNodeSampler(KOzaNode& root, const KSdkVector<KOzaNode*>& nodes);

    int GetCount() const { return static_cast<int>(mNodes.size()); }
    KOzaNode* GetNode(int index) const { return mNodes[index]; }
    const KSdkVector<KOzaReference<KOzaNode>>& GetNodes() const { return mNodes; }

    /// Evaluates the current takes, limits left aside: bake them before. False when one of the nodes has been
    /// destroyed meanwhile.
    bool Sample(KTime time);
    /// The same for the default takes.
    bool SampleDefault();

    /// Where a node stood at the time last sampled.
    const KOzaXMatrix& GetPlace(int index) const { return GetNode(index)->GetGlobalState(); }
    /// How far its take hides an optical marker at that time, from 0 to 1; 0 for all other nodes.
    double GetOcclusion(int index) const;

private:
    template <typename SetLocalState> bool Evaluate(SetLocalState setLocalState);

    KTime mTime;
    KOzaReference<KOzaNode> mRoot;
    KSdkVector<KOzaReference<KOzaNode>> mNodes;
    /// What these hang on, parents first and without the root.
    KSdkVector<KOzaReference<KOzaNode>> mEvaluated;
};

} // namespace ozaplugins_200602
