/*
 * Imports a skeleton whose motion is stored segment by segment, not frame by frame. CreateNodes
 * makes the nodes and fills mJoints with the turns of the base positions; ReadFrames then goes
 * through the blocks and takes these turns out of the motion, so the nodes must exist before
 * frames are read. The base positions themselves are kept as a pose, which RetrieveRestPose finds
 * again by its name.
 */
#include "ozafilesdk/motion/kozareadermotionanalysishtr.h"

#include "kbaselib/kconfigfile.h"
#include "ozafilesdk/motion/kozamotionframes.h"
#include "ozafilesdk/motion/kozamotionkeys.h"
#include "ozafilesdk/motion/kozaskeletonnodes.h"
#include "ozafilesdk/scene/kozapose.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

KOzaFileMotionAnalysisHtr* KOzaReaderMotionAnalysisHtr::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFileMotionAnalysisHtr>(fileName, "r");
}

bool KOzaReaderMotionAnalysisHtr::ReadOptions(KStreamOptionsMotion& options) {
    options.SetOption(KStreamOptionsMotion::kImportCreateReferenceNode, kOptionOn);
    return mFile->ReadOptions(&options);
}

bool KOzaReaderMotionAnalysisHtr::ReadMotion(KOzaScene& scene, KStreamOptionsMotion& options) {
    options.ProgressCallback(nullptr, "Reading HTR nodes", 0.0f);
    if (!mFile->ReadMain())
        return false;
    options.SetFrameCount(std::min(options.GetFrameCount(), mFile->GetFrameCount()));

    const KString takeName = GetMotionTakeName(mFileName);
    KOzaNode* reference = mManager.CreateKOzaNode("Model::HTR:reference");
    CreateNodes(*reference, takeName);
    MakeReferenceNameUnique(*reference);
    if (OzaSdkIsMemoryLow() || !CheckNames(reference, options) || !ReadFrames(options))
        return false;
    StoreRestPose(scene, GetFigureHolder(scene, *reference, options));
    AddFigure(scene, *reference, options);
    ShowMotionTake(scene, takeName, GetFrameSpan(options));
    return true;
}

// Nodes.

void KOzaReaderMotionAnalysisHtr::CreateNodes(KOzaNode& reference, const KString& takeName) {
    KConfigFile settings("@Application.txt", false);
    // Without the key the answer is Yes. Letter case doesn't matter, and any other word leaves
    // each Turn at its default.
    const KString isMinimized = settings.Get("MotionImportHTR", "MinimizeRotationOffset", "Yes");
    const KSdkVector<KOzaHtrSegment>& segments = mFile->GetSegments();
    // Also clears IsRead for a new import. Parents must come before their children in the
    // segments, since a child uses its parent's entry at once.
    mJoints.assign(segments.size(), {});
    for (std::size_t i = 0; i < segments.size() && !OzaSdkIsMemoryLow(); ++i) {
        const KOzaHtrSegment& segment = segments[i];
        CreateNode(segment, mJoints[i], isMinimized.CompareNoCase("Yes") == 0);
        CreateJointTake(*mJoints[i].Node, takeName);
        (segment.Parent < 0 ? &reference : mJoints[segment.Parent].Node)->AddChild(mJoints[i].Node);
    }

    // A bone without others at its end shows where that is.
    for (std::size_t i = 0; i < segments.size() && !OzaSdkIsMemoryLow(); ++i) {
        // Needs a second pass: until all segments are attached, a node without children may still
        // get some.
        KOzaNode* node = mJoints[i].Node;
        if (node->GetChildCount() > 0)
            continue;
        KOzaNode* end = CreateJointNode(mManager, segments[i].Name + "_End");
        const KOzaVector4 T = GetBoneEnd(*node);
        end->SetDefaultT(T);
        SetJointPlace(*end, T);
        end->GetLimits().mTranslationLimits.SetLimitMinActive(true, true, true);
        end->GetLimits().mTranslationLimits.SetLimitMaxActive(true, true, true);
        SetBoneEnd(*end);
        node->AddChild(end);
    }
}

void KOzaReaderMotionAnalysisHtr::CreateNode(const KOzaHtrSegment& segment, Joint& joint, bool isMinimized) {
    const KgeAMatrix& parentTurn = GetParentTurn(segment);
    // Accumulates the turns from the root down: the parent's total, then the segment's own base.
    // It must be set before MinimizeRotationOffset, which inverts it.
    if (isMinimized)
        KmRR(joint.Turn, parentTurn, segment.Base);
    const KgeAMatrix local = joint.MinimizeRotationOffset(segment.Base, parentTurn);
    KOzaVector4 R;
    KmRtoVXYZ(R, local);

    joint.Node = CreateJointNode(mManager, segment.Name);
    joint.Node->SetDefaultT(local[3]);
    joint.Node->SetDefaultR(R);
    SetJointPlace(*joint.Node, local[3]);
    KgeRMatrix axes;
    // The node has lost its turn, so the bone's axes take it over and the bone still points the
    // way it does in the base position.
    KmRR(axes, joint.Turn, GetBoneAxes(mFile->GetBoneAxis()));
    SetBone(*joint.Node, axes, segment.BoneLength);
}

const KgeAMatrix& KOzaReaderMotionAnalysisHtr::GetParentTurn(const KOzaHtrSegment& segment) const {
    static const KgeAMatrix kNone;
    return segment.Parent < 0 ? kNone : mJoints[segment.Parent].Turn;
}

/// The same place in the world, without the turns that the joint and its parent have in their base positions.
KgeAMatrix KOzaReaderMotionAnalysisHtr::Joint::MinimizeRotationOffset(const KgeAMatrix& local,
                                                                      const KgeAMatrix& parentTurn) const {
    KgeAMatrix result;
    // Yields parentTurn * local * inverse of Turn. In the base position Turn equals the rotation
    // of parentTurn * local, so the rotation cancels out; for a root with a base turn of 90
    // degrees about Z, a frame with 120 about Z gives 30. The parent's turn also acts on the
    // offset, because the parent's node no longer does that itself.
    KmAi(result, Turn);
    KmAA(result, local, result);
    KmAA(result, parentTurn, result);
    return result;
}

// Frames.

bool KOzaReaderMotionAnalysisHtr::ReadFrames(const KStreamOptionsMotion& options) {
    constexpr int kNumbersPerFrame = 8;
    const KSdkVector<KOzaHtrSegment>& segments = mFile->GetSegments();
    const auto count = static_cast<int>(segments.size());
    if (!CanHold(std::int64_t(mFile->GetFrameCount()) * kNumbersPerFrame * count))
        return false;
    for (int block = 0; block < count; ++block) {
        options.ProgressCallback(nullptr, nullptr, 100.0f * block / count);
        if (block > 0 && !mFile->NextLine())
            return false;
        // Each block names its segment, so the order of the blocks is free. A negative index
        // fails, and so does a segment met twice; with as many blocks as segments, success means
        // that each was read exactly once.
        const int index = mFile->ReadSegmentName();
        if (index < 0 || std::exchange(mJoints[index].IsRead, true) ||
            !ReadSegmentFrames(segments[index], mJoints[index], options))
            return false;
    }
    return true;
}

bool KOzaReaderMotionAnalysisHtr::ReadSegmentFrames(const KOzaHtrSegment& segment, const Joint& joint,
                                                    const KStreamOptionsMotion& options) {
    using Keys = KOzaVectorKeyWriter;
    Keys keys[3];
    const KOzaTakeNode& take = *joint.Node->GetCurrentTakeNode();
    const int frameCount = options.GetFrameCount();
    for (const auto kind : {Keys::eTranslation, Keys::eRotation, Keys::eScaling})
        if (!keys[kind].Begin(take, kind, frameCount))
            return false;

    constexpr double kScaling[] = {1, 1, 1};
    double values[6] = {};
    KgeAMatrix local;
    int frame = 0;
    for (; frame < frameCount && mFile->ReadFrame(segment, values, local) && !OzaSdkIsMemoryLow(); ++frame) {
        local = joint.MinimizeRotationOffset(local, GetParentTurn(segment));
        const KTime time = options.GetStart() + options.GetFramePeriod() * frame;
        double angles[3];
        keys[Keys::eTranslation].Add(time, local[3]);
        keys[Keys::eRotation].Add(time, KmRtoVXYZ(angles, local));
        keys[Keys::eScaling].Add(time, kScaling);
    }
    for (Keys& part : keys) {
        part.End();
        part.Clean();
    }
    const int promisedCount = mFile->GetFrameCount();
    // The next block starts after all promised frames, so those beyond the wanted count are
    // stepped over: of 100 frames with 60 wanted, 40 are skipped. If reading stopped early,
    // nothing is skipped and FailAfterFrames gets the count reached.
    if (frame == frameCount)
        while (frame < promisedCount && mFile->SkipFrame())
            ++frame;
    return frame == promisedCount || FailAfterFrames(frame, promisedCount);
}

// The rest pose.

namespace {

// Forms the name for both storing and finding: a holder Hips gives Hips_RESTPOSE. Once the holder
// is renamed, the lookup no longer matches the stored pose.
KString GetRestPoseName(const KOzaNode& holder) {
    return holder.GetNameWithoutNameSpacePrefix() + "_RESTPOSE";
}

} // namespace

void KOzaReaderMotionAnalysisHtr::StoreRestPose(KOzaScene& scene, const KOzaNode& holder) {
    KOzaPose* pose = mManager.CreateKOzaPose("Pose::" + GetRestPoseName(holder), false);
    for (const KOzaHtrSegment& segment : mFile->GetSegments()) {
        // Base goes in unchanged, including the turn that was taken out of the node.
        KOzaMatrix matrix;
        KmMset(matrix, segment.Base);
        pose->Add(segment.Name, nullptr, matrix, true);
    }
    scene.AddPose(pose);
}

// Names are compared without namespace prefixes, and the first match wins when several poses share
// the name.
KOzaPose* KOzaReaderMotionAnalysisHtr::RetrieveRestPose(const KOzaScene& scene, const KOzaNode& holder) {
    for (int i = 0; i < scene.GetPoseCount(); ++i)
        if (scene.GetPose(i)->GetNameWithoutNameSpacePrefix() == GetRestPoseName(holder))
            return scene.GetPose(i);
    return nullptr;
}

} // namespace ozaplugins_200602
