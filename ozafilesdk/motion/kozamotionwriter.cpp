#include "ozafilesdk/motion/kozamotionwriter.h"

#include "ozafilesdk/motion/kozamotionframes.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/scene/kozascene.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// What is kept of places may be older than the curves.
void ForgetPlaces(KOzaNode* root) {
    for (KOzaNodeWalk walk(root); KOzaNode* node = walk.NextNode();)
        node->InvalidateEvaluation();
}

} // namespace

KStreamOptionsMotion* KOzaMotionWriter::GetWriteOptions() {
    KStreamOptionsMotion* options = KStreamOptionsMotionCreate();
    if (options)
        SetWriteOptions(*options);
    return options;
}

bool KOzaMotionWriter::Write(KOzaScene& scene, KStreamOptions* options) {
    mError.ClearLastError();
    PreprocessScene(scene);
    if (!mOutput.IsCreated())
        return Fail(eFileNotOpened);
    if (!options || !options->Is(KStreamOptionsMotion::ClassId))
        return Fail(eStreamOptionsNotSet);
    auto& motionOptions = static_cast<KStreamOptionsMotion&>(*options);
    MakeFramesUsable(motionOptions);
    ForgetPlaces(scene.GetRootNode());

    const bool isWritten = kWithoutMemory(false, [&] { return WriteMotion(scene, motionOptions); });
    PostprocessScene(scene);
    if (isWritten && !OzaSdkIsMemoryLow())
        return (CloseFile() && mOutput.Finish()) || Fail(eOutOfDiskSpace);

    mOutput.Discard();
    if (OzaSdkIsMemoryLow())
        Fail(eUnidentifiedError, "Out of memory");
    else if (mError.GetLastErrorID() < 0)
        Fail(eUnidentifiedError);
    return false;
}

void KOzaMotionWriter::BakeAnimation(KOzaNode& root, const KStreamOptionsMotion& options) {
    root.BakePivots(options.GetFrameRate(), false, true);
    ForgetPlaces(&root);
}

KOzaNodeSampler KOzaMotionWriter::SampleSelectedNodes(KOzaScene& scene, const KStreamOptionsMotion& options) {
    const bool isGlobal = options.GetOption(KStreamOptionsMotion::kExportFromGlobalPosition) == kOptionOn;
    KOzaNode* top = isGlobal ? nullptr : FindRootNode(scene);
    if (!top)
        top = scene.GetRootNode();
    BakeAnimation(*top, options);

    KSdkVector<KOzaNode*> nodes;
    for (KOzaNodeWalk walk(top); KOzaNode* node = walk.NextNode();)
        if (node->GetSelected(false) && !node->GetOpticalReference())
            nodes.push_back(node);

    // Seen from itself, a node never moves.
    KOzaNode* parent = top->GetParent();
    return {parent && !top->GetOpticalReference() ? *parent : *top, nodes};
}

bool KOzaMotionWriter::Fail(EError error, const char* message) {
    mError.SetLastError(error, message ? message : mError.GetErrorString(error));
    return false;
}

} // namespace ozaplugins_200602
