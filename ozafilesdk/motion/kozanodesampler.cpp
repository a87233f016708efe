/*
 * Finds where chosen nodes stand at a given time without evaluating the rest of the scene. The
 * constructor works out once which nodes lie between the root and the chosen ones; each sampling
 * then goes through them in that order. The results stay in the nodes themselves, so a second
 * sampler over the same nodes overwrites them.
 */
#include "ozafilesdk/motion/kozanodesampler.h"

#include "ozafilesdk/nodes/kozanodewalk.h"

#include <unordered_set>

namespace ozaplugins_200602 {

KOzaNodeSampler::KOzaNodeSampler(KOzaNode& root, const KSdkVector<KOzaNode*>& nodes)
    : mRoot(&root), mNodes(nodes.begin(), nodes.end()) {
    using Nodes = std::unordered_set<const KOzaNode*, std::hash<const KOzaNode*>,
                                     std::equal_to<const KOzaNode*>, KSdkAllocator<const KOzaNode*>>;
    Nodes evaluated{&root};
    // Each climb ends at the first node already in the set, so shared ancestors are passed once.
    // The root is in it from the start and stops the climb there.
    for (KOzaNode* node : nodes)
        while (node && evaluated.insert(node).second)
            node = node->GetParent();

    for (KOzaNodeWalk walk(&root); KOzaNode* node = walk.NextNode();) {
        // A node outside the set has no chosen node below it, so its whole branch can go.
        if (!evaluated.contains(node))
            walk.SkipChildren();
        else if (node != &root)
            mEvaluated.push_back(node);
    }
}

bool KOzaNodeSampler::Sample(KTime time) {
    mTime = time;
    return Evaluate([time](KOzaNode& node) { node.SetLocalStateFromCurrentTake(time, false, false); });
}

bool KOzaNodeSampler::SampleDefault() {
    return Evaluate([](KOzaNode& node) { node.SetLocalStateFromDefaultTake(false, false); });
}

double KOzaNodeSampler::GetOcclusion(int index) const {
    KOzaTakeNode* take = GetNode(index)->GetMarker() ? GetNode(index)->GetCurrentTakeNode() : nullptr;
    const KFCurve* occlusion = take ? take->GetOcclusion() : nullptr;
    // The time is that of the last Sample; SampleDefault does not change it.
    return occlusion ? occlusion->Evaluate(mTime) : 0.0;
}

template <typename SetLocalState> bool KOzaNodeSampler::Evaluate(SetLocalState setLocalState) {
    constexpr unsigned kOutdated = 0, kCurrent = 1;
    if (!mRoot)
        return false;
    mRoot->SetLocalState({}, {}, {1, 1, 1, 1});
    mRoot->SetGlobalState({});
    mRoot->SetGlobalStateId(kCurrent, false);

    for (KOzaNode* node : mEvaluated) {
        if (!node)
            return false;
        setLocalState(*node);
        // The node may still be marked current from the sampling before, and would then keep its
        // old place. Its parent has been computed already.
        node->SetGlobalStateId(kOutdated, false);
        node->ComputeGlobalState(kCurrent, false);
    }
    return true;
}

} // namespace ozaplugins_200602
