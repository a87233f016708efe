/*
 * Writes a BVH file in two parts: the tree of joints with their offsets, then a line of channel
 * values for each frame. One KOzaFigureSampler serves both, and its current pose is shared state:
 * SampleOffsets leaves it at the pose for the offsets, WriteNodes prints from that, and the frame
 * loop then samples over it. The walk in WriteNodes and the figure must agree on what a joint is,
 * so both use IsEndSite.
 */
#include "ozafilesdk/motion/kozawriterbiovision.h"

#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/motion/kozaskeletonnodes.h"
#include "ozafilesdk/nodes/kozanodewalk.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

KOzaFileBiovision* KOzaWriterBiovision::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFileBiovision>(fileName, "w");
}

void KOzaWriterBiovision::SetWriteOptions(KStreamOptionsMotion& options) {
    options.SetOption(KStreamOptionsMotion::kTranslation, kOptionOff);
    options.SetOption(KStreamOptionsMotion::kExportFromGlobalPosition, kOptionOff);
    options.SetOption(KStreamOptionsMotion::kExportRequireSingleRootNode, kOptionOn);
}

bool KOzaWriterBiovision::WriteMotion(KOzaScene& scene, KStreamOptionsMotion& options) {
    KOzaNode* root = FindFigure(scene, options, "BVH", "Can not find root node.");
    if (!root)
        return false;
    KOzaFigureSampler figure(GetFigureTop(scene, *root, options), CollectFigureJoints(*root, IsEndSite));
    KSdkVector<KString> names;
    for (int i = 0; i < figure.GetCount(); ++i)
        names.push_back(figure.GetNode(i)->GetNameWithoutNameSpacePrefix());
    // SampleOffsets does more than check: WriteNodes below prints the pose it leaves in the
    // figure, so nothing may sample in between.
    if (!CheckWrittenNames(names, "BVH", "", "", options) || !SampleOffsets(figure, options))
        return false;

    // The hierarchy and the frames must get the same value, since the channels declared for a
    // joint fix how many numbers each frame has for it.
    const bool rotationOnly = options.GetOption(KStreamOptionsMotion::kTranslation) != kOptionOn;
    WriteNodes(*root, figure, rotationOnly);
    const int frameCount = options.GetFrameCount();
    const KTime period = options.GetFramePeriod();
    mFile->PrintMotionHeader(frameCount, period.GetSecondDouble());
    for (int frame = 0; frame < frameCount; ++frame) {
        if (frame % 64 == 0)
            options.ProgressCallback(nullptr, "Writing BVH nodes", 100.0f * frame / frameCount);
        if (!figure.Sample(options.GetStart() + period * frame))
            return false;
        WriteNodeMotion(figure, rotationOnly);
    }
    return true;
}

// Holds for a node without children or siblings, unless it is a limb node with motion; such a limb
// still counts when its name has "_EndSite" in it. A childless node must have a parent, which is
// why WriteNodes tests for the root first.
bool KOzaWriterBiovision::IsEndSite(const KOzaNode& node) {
    if (node.GetChildCount() > 0 || node.GetParent()->GetChildCount() > 1)
        return false;
    const KOzaSkeleton* skeleton = node.GetSkeleton();
    if (!skeleton || skeleton->GetSkeletonType() != KOzaSkeleton::eLimbNode || !HasMotion(node))
        return true;
    return node.GetNameWithoutNameSpacePrefix().Find("_EndSite") >= 0;
}

/// Leaves the joints where the hierarchy has them: in the default take, or, when readers would add the
/// positions to these offsets, as the first frame has them.
bool KOzaWriterBiovision::SampleOffsets(KOzaFigureSampler& figure, const KStreamOptionsMotion& options) {
    if (!figure.SampleDefault())
        return false;
    if (options.GetOption(KStreamOptionsMotion::kTranslation) != kOptionOn || options.GetFrameCount() == 0)
        return true;
    KSdkVector<KOzaVector4> offsets;
    // Kept aside because the next sample replaces the default pose in the figure.
    for (int i = 0; i < figure.GetCount(); ++i)
        offsets.emplace_back(figure.GetLocal(i)[3]);

    if (!figure.Sample(options.GetStart()))
        return false;
    KBVHPositionForm form;
    // Starts at 1 because the root's position has no part in the choice.
    for (int i = 1; i < figure.GetCount(); ++i)
        for (int axis = 0; axis < 3; ++axis)
            form.Add(figure.GetLocal(i)[3][axis], offsets[i][axis]);
    // If the form says added, the figure stays at the first frame; otherwise the default take is
    // sampled again to bring back its offsets.
    return form.IsAddedToOffsets() || figure.SampleDefault();
}

/// The hierarchy. The figure has its joints in the same order, and where their offsets are.
void KOzaWriterBiovision::WriteNodes(KOzaNode& root, const KOzaFigureSampler& figure, bool rotationOnly) {
    // The walk meets a node on the way down and again on the way up. For a root, one child joint
    // and its end site, the levels are 0, 1 and 2 going down, then 1 and 0 for the closing lines.
    int joint = -1, level = 0;
    for (KOzaNodeWalk walk(&root); walk.Step();) {
        KOzaNode* node = walk.GetNode();
        if (node != &root && IsEndSite(*node)) {
            // An end site is printed whole on the way down and has nothing to close.
            if (walk.IsWayUp())
                continue;
            // It hangs alone on the joint before it.
            KOzaVector4 T;
            mFile->PrintJointEndSite(figure.GetPoint(joint, node->GetDefaultT(T)), level);
        } else if (!walk.IsWayUp()) {
            ++joint;
            mFile->PrintJointBegin(node->GetNameWithoutNameSpacePrefix(), node == &root,
                                   figure.GetLocal(joint)[3], level++, rotationOnly);
            // A childless node that counts as a joint, such as one of two siblings, still needs an
            // end site, made here from the end of its own bone.
            if (node->GetChildCount() == 0)
                mFile->PrintJointEndSite(figure.GetPoint(joint, GetBoneEnd(*node)), level);
        } else {
            mFile->PrintJointEnd(--level);
        }
    }
}

void KOzaWriterBiovision::WriteNodeMotion(const KOzaFigureSampler& figure, bool rotationOnly) {
    constexpr int kYXZ = 6;
    for (int i = 0; i < figure.GetCount(); ++i) {
        const KgeAMatrix local = figure.GetLocal(i);
        double angles[3];
        KmRtoVord(angles, local, kYXZ);
        // The order given to KmRtoVord and this exchange of the first and third angles belong
        // together; to change one without the other would put angles into the wrong channels.
        std::swap(angles[0], angles[2]);
        mFile->PrintMotion(i == 0, local[3], angles, rotationOnly);
    }
    mFile->PrintMotionFrameEnd();
}

} // namespace ozaplugins_200602
