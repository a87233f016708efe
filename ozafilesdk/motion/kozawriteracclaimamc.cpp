/*
 * Writes the motion of a figure as an AMC file for a skeleton that the options must already hold.
 * MergeOZAToASF pairs the skeleton's bones with nodes of the scene, and the sampler then gives the
 * local transform of each joint, frame by frame. A bone refers to its joint by index, so the list
 * of joints must keep its order between the two.
 */
#include "ozafilesdk/motion/kozawriteracclaimamc.h"

#include "ozafilesdk/motion/kozawriteracclaimasf.h"
#include "ozafilesdk/nodes/kozanodewalk.h"

#include <algorithm>
#include <climits>
#include <cmath>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

KOzaFileAcclaimAmc* KOzaWriterAcclaimAmc::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFileAcclaimAmc>(fileName, "w");
}

void KOzaWriterAcclaimAmc::SetWriteOptions(KStreamOptionsMotion& options) { SetAcclaimOptions(options); }

/// Finds the joints of the bones by their names.
KSdkVector<KOzaWriterAcclaimAmc::Bone>
KOzaWriterAcclaimAmc::MergeOZAToASF(const KOzaAsfScene& skeleton, KOzaNode& root,
                                    KSdkVector<KOzaFigureJoint>& joints) {
    KNameMap<KOzaNode> nodes(true);
    // Names are compared without their namespace prefix, so a figure with a prefix still matches
    // the skeleton.
    for (KOzaNodeWalk walk(&root); KOzaNode* node = walk.NextNode();)
        nodes.Add(node->GetNameWithoutNameSpacePrefix(), node);

    KSdkVector<Bone> bones;
    for (int i = 0; i < skeleton.GetCount(); ++i) {
        const KOzaAsfNode& node = skeleton.GetNode(i);
        Bone bone;
        bone.Node = &node;
        KmMset(bone.Rest, node.mRest);
        if (node.mParent) {
            // This relies on parents standing before their children in the skeleton, each at its
            // own index.
            const Bone& above = bones[node.mParent->mIndex];
            bone.LastJoint = above.LastJoint;
            // The joint hangs on one further up when there is none for the bone above.
            if (above.Joint < 0)
                KmAA(bone.Rest, above.Rest, bone.Rest);
        }
        // The root bone takes the root node whatever its name is.
        if (KOzaNode* joint = node.mParent ? nodes.Find(node.mName) : &root) {
            // The joint is stored with the one above it, so LastJoint may change only after this.
            joints.push_back({joint, bone.LastJoint});
            bone.Joint = bone.LastJoint = static_cast<int>(joints.size()) - 1;
        }
        bones.push_back(bone);
    }
    return bones;
}

bool KOzaWriterAcclaimAmc::WriteMotion(KOzaScene& scene, KStreamOptionsMotion& options) {
    const KObject* object = options.GetASFScene();
    // The cast below depends on this check of the class.
    if (!object || !object->Is(KOzaAsfScene::ClassId))
        return Fail(eStreamOptionsNotSet, "An AMC file needs the skeleton of its ASF file");
    const auto& skeleton = static_cast<const KOzaAsfScene&>(*object);
    KOzaNode* root = FindFigure(scene, options, "AMC", "Scene must have a single root node.");
    if (!root)
        return false;

    KSdkVector<KOzaFigureJoint> joints;
    const KSdkVector<Bone> bones = MergeOZAToASF(skeleton, *root, joints);
    KOzaFigureSampler figure(GetFigureTop(scene, *root, options), joints);

    const int count = options.GetFrameCount();
    const double rate = options.GetFrameRate();
    // The start is rounded to the nearest frame: 2 seconds at a rate of 30 give frame 60.
    const double start = std::floor(options.GetStart().GetSecondDouble() * rate + 0.5);
    // The upper limit leaves room for the count, so the last frame in the header can't overflow.
    const int first = static_cast<int>(std::clamp<double>(start, INT_MIN, INT_MAX - count));
    mFile->WriteHeader(skeleton, options.GetOption(KStreamOptionsMotion::kExportFrameRate) != kOptionOff,
                       rate, options.GetOption(KStreamOptionsMotion::kExportFrameRange) != kOptionOff, first,
                       first + count - 1);
    for (int frame = 0; frame < count; ++frame) {
        if (frame % 64 == 0)
            options.ProgressCallback(nullptr, "Writing AMC animation frames", 100.0f * frame / count);
        if (!figure.Sample(options.GetStart() + options.GetFramePeriod() * frame))
            return false;
        // Frames are numbered from 1 here, whatever first frame the header states.
        mFile->WriteFrame(frame + 1);
        for (const Bone& bone : bones) {
            // A bone without degrees of freedom gets no line, though its rest has already counted
            // for the bones below.
            if (bone.Node->mDofCount == 0)
                continue;
            // A bone that has no joint in the scene is still written, with zeros.
            double values[KOzaAsfNode::eDofCount] = {};
            if (bone.Joint >= 0)
                bone.Node->GetValues(figure.GetLocal(bone.Joint), bone.Rest, values);
            mFile->WriteBone(skeleton, *bone.Node, values);
        }
    }
    return true;
}

} // namespace ozaplugins_200602
