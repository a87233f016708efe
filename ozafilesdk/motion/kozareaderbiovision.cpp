/*
 * Builds a node tree from the joints of a BVH file, then fills its curves frame by frame.
 * CreateNodes returns the nodes in the order of the file's joints, and BeginKeys relies on this to
 * pair them by index. ReadFrames reads a frame as one row of numbers, from which each JointMotion
 * takes its share. The nodes need their take before the keys begin, and the figure joins the scene
 * only after the frames are read.
 */
#include "ozafilesdk/motion/kozareaderbiovision.h"

#include "kfcurve/kfcurvecontinuousrotation.h"
#include "ozafilesdk/motion/kozamotionframes.h"
#include "ozafilesdk/motion/kozaskeletonnodes.h"

#include <algorithm>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

KOzaFileBiovision* KOzaReaderBiovision::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFileBiovision>(fileName, "r");
}

bool KOzaReaderBiovision::ReadOptions(KStreamOptionsMotion& options) {
    options.SetOption(KStreamOptionsMotion::kImportCreateReferenceNode, kOptionOn);
    return mFile->ReadOptions(&options);
}

bool KOzaReaderBiovision::ReadMotion(KOzaScene& scene, KStreamOptionsMotion& options) {
    options.ProgressCallback(nullptr, "Reading BVH nodes", 0.0f);
    // The lower bound of 1 keeps a huge frame count from passing as zero numbers when no joint has
    // channels. The 64-bit product can't overflow.
    if (!mFile->ReadMain() ||
        !CanHold(std::int64_t(mFile->GetFrameCount()) * std::max(mFile->GetChannelCount(), 1)))
        return false;
    options.SetFrameCount(std::min(options.GetFrameCount(), mFile->GetFrameCount()));

    const KString takeName = GetMotionTakeName(mFileName);
    KOzaNode* reference = mManager.CreateKOzaNode("Model::BVH:reference");
    const KSdkVector<KOzaNode*> nodes = CreateNodes(*reference, takeName);
    MakeReferenceNameUnique(*reference);
    if (OzaSdkIsMemoryLow() || !CheckNames(reference, options) || !ReadFrames(nodes, options))
        return false;
    AddFigure(scene, *reference, options);
    ShowMotionTake(scene, takeName, GetFrameSpan(options));
    return true;
}

// Nodes.

KSdkVector<KOzaNode*> KOzaReaderBiovision::CreateNodes(KOzaNode& reference, const KString& takeName) {
    const KSdkVector<KBVHJoint>& joints = mFile->GetJoints();
    KSdkVector<KOzaNode*> nodes;
    for (const KBVHJoint& joint : joints) {
        if (OzaSdkIsMemoryLow())
            break;
        // A node has the same index as its joint. A parent must stand before its children in the
        // list, since its node is looked up right away.
        KOzaNode* node = nodes.emplace_back(CreateJointNode(mManager, joint.Name));
        // Where the root stands, only the frames tell.
        const bool isRoot = joint.Parent < 0;
        if (!isRoot) {
            node->SetDefaultT(joint.Offset);
            SetJointPlace(*node, joint.Offset);
        }
        CreateJointTake(*node, takeName);
        (isRoot ? &reference : nodes[joint.Parent])->AddChild(node);

        // Only a sole child gives the bone a clear direction; otherwise the vector stays zero and
        // no bone is set. The length is taken before Normalize makes it 1: an offset of (0, 3, 4)
        // gives 5 and the direction (0, 0.6, 0.8).
        KOzaVector4 bone = joint.ChildCount == 1 ? joints[joint.LastChild].Offset : KOzaVector4();
        const double length = bone.Length();
        bone.Normalize();
        if (joint.IsEndSite)
            SetBoneEnd(*node);
        else if (!isRoot && length > 0.0)
            SetBone(*node, GetBoneAxes(bone), length);
    }
    return nodes;
}

// Frames.

bool KOzaReaderBiovision::ReadFrames(const KSdkVector<KOzaNode*>& nodes,
                                     const KStreamOptionsMotion& options) {
    const int frameCount = options.GetFrameCount();
    KSdkVector<JointMotion> motions;
    if (!BeginKeys(nodes, frameCount, motions))
        return false;

    KSdkVector<double> values(mFile->GetChannelCount());
    int frame = 0;
    for (; frame < frameCount && mFile->ReadOneFrame(values.data()) && !OzaSdkIsMemoryLow(); ++frame) {
        if (frame % 64 == 0)
            options.ProgressCallback(nullptr, nullptr, 100.0f * frame / frameCount);
        if (frame == 0)
            SetOrigins(motions, values.data());
        const double* jointValues = values.data();
        // Joints without channels have no entry here but also no numbers, so the pointer stays in
        // step: after a root with 6 channels and a joint with 3, the next one starts at index 9.
        for (JointMotion& motion : motions) {
            motion.AddFrame(options.GetStart() + options.GetFramePeriod() * frame, jointValues);
            jointValues += motion.Joint->ChannelCount;
        }
    }

    for (JointMotion& motion : motions)
        motion.End();
    return frame == frameCount || FailAfterFrames(frame, mFile->GetFrameCount());
}

/// For the joints that have channels, in their order.
bool KOzaReaderBiovision::BeginKeys(const KSdkVector<KOzaNode*>& nodes, int keyCount,
                                    KSdkVector<JointMotion>& motions) {
    const KSdkVector<KBVHJoint>& joints = mFile->GetJoints();
    for (std::size_t i = 0; i < joints.size(); ++i) {
        const KBVHJoint& joint = joints[i];
        if (joint.ChannelCount == 0)
            continue;
        JointMotion& motion = motions.emplace_back();
        motion.Joint = &joint;
        if (joint.Parent >= 0)
            motion.Offset = joint.Offset;
        const KOzaTakeNode& take = *nodes[i]->GetCurrentTakeNode();
        if ((joint.HasPosition() &&
             !motion.Places.Begin(take, KOzaVectorKeyWriter::eTranslation, keyCount)) ||
            (joint.HasRotation() && !motion.Turns.Begin(take, KOzaVectorKeyWriter::eRotation, keyCount)))
            return false;
    }
    return true;
}

/// From the values of the first frame.
void KOzaReaderBiovision::SetOrigins(KSdkVector<JointMotion>& motions, const double* values) {
    KBVHPositionForm form;
    // The walk covers rotations too, so that the pointer stays on the right number, but only
    // positions of joints below a root count. The answer holds for the whole file: with an offset
    // of 10 and a value of 0.5, AddFrame yields 10.5 if values are added to offsets, and 0.5 if
    // not.
    for (const JointMotion& motion : motions) {
        const KBVHJoint& joint = *motion.Joint;
        for (int i = 0; i < joint.ChannelCount; ++i, ++values)
            if (joint.Parent >= 0 && joint.Channels[i] <= KBVHJoint::eZPosition)
                form.Add(*values, joint.Offset[joint.Channels[i]]);
    }
    if (form.IsAddedToOffsets())
        for (JointMotion& motion : motions)
            motion.Origin = motion.Offset;
}

void KOzaReaderBiovision::JointMotion::AddFrame(KTime time, const double* values) {
    KOzaVector4 place = Offset;
    KgeRMatrix rotation;
    for (int i = 0; i < Joint->ChannelCount; ++i) {
        // Positions are channels 0 to 2 and rotations follow, so the remainder is the axis for
        // both: channel 4 gives 1, the Y axis. An axis without a position channel keeps its value
        // from Offset.
        const int axis = Joint->Channels[i] % 3;
        if (Joint->Channels[i] <= KBVHJoint::eZPosition)
            place[axis] = Origin[axis] + values[i];
        else
            // It turns what the channels behind it have turned.
            TurnFirst(rotation, axis, values[i]);
    }

    if (Joint->HasPosition())
        Places.Add(time, &place[0]);
    if (!Joint->HasRotation())
        return;
    double angles[3];
    KmRtoVXYZ(angles, rotation);
    // The first frame has no predecessor to follow. LastAngles holds the angles as they were
    // written, not as the matrix gave them, so each frame continues from the key before it.
    if (!IsFirst)
        KVNGetContinuousRotation(angles, angles, LastAngles, KmEulerAxis[0]);
    IsFirst = false;
    std::copy_n(angles, 3, LastAngles);
    Turns.Add(time, angles);
}

void KOzaReaderBiovision::JointMotion::End() {
    if (Joint->HasPosition()) {
        Places.End();
        Places.Clean();
    }
    if (Joint->HasRotation()) {
        Turns.End();
        Turns.Clean();
    }
}

} // namespace ozaplugins_200602
