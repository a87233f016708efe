/*
 * Runs an export around the format's WriteMotion and offers the steps that formats share before
 * printing: choosing nodes, baking their curves and checking names. Write checks the output and
 * the options, lets the format print, and only then closes the file and finishes the output; when
 * printing fails, the output is discarded. The checks among the helpers leave their reason in the
 * error, so that a format need only return false.
 */
#include "ozafilesdk/motion/kozamotionwriter.h"

#include "kbaselib/ksets.h"
#include "ozafilesdk/motion/kozamotionframes.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/scene/kozascene.h"

#include <string>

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
    // Refused before anything is printed. Only a format that overrides IsWholeWithoutFrames gets
    // past this with 0 frames.
    if (motionOptions.GetFrameCount() == 0 && !IsWholeWithoutFrames())
        return Fail(eStreamOptionsNotSet, "The options have no frames");
    MakeFramesUsable(motionOptions);
    ForgetPlaces(scene.GetRootNode());

    const bool isWritten = kWithoutMemory(false, [&] { return WriteMotion(scene, motionOptions); });
    PostprocessScene(scene);
    // The file is closed before the output is finished, because buffered text may fail to reach
    // the disk only then. The memory test also stops a file whose WriteMotion answered true
    // although memory ran short.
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
    // Write has done this for the whole scene, but baking changes the curves again.
    ForgetPlaces(&root);
}

KOzaNodeSampler KOzaMotionWriter::SampleSelectedNodes(KOzaScene& scene, const KStreamOptionsMotion& options) {
    const bool isGlobal = options.GetOption(KStreamOptionsMotion::kExportFromGlobalPosition) == kOptionOn;
    // With the option on, the walk starts at the scene's root. Otherwise it starts at the node
    // that FindRootNode finds, or at the scene's root when there is none.
    KOzaNode* top = isGlobal ? nullptr : FindRootNode(scene);
    if (!top)
        top = scene.GetRootNode();
    BakeAnimation(*top, options);

    KSdkVector<KOzaNode*> nodes;
    // The order of this walk becomes the order of the sampler's indices.
    for (KOzaNodeWalk walk(top); KOzaNode* node = walk.NextNode();)
        if (node->GetSelected(false) && !node->GetOpticalReference())
            nodes.push_back(node);

    // Seen from itself, a node never moves.
    KOzaNode* parent = top->GetParent();
    // Taking the parent as origin lets the motion of top itself show. An optical reference, or a
    // node without a parent, is the origin itself.
    return {parent && !top->GetOpticalReference() ? *parent : *top, nodes};
}

bool KOzaMotionWriter::CheckMarkerCount(const KOzaNodeSampler& sampler) {
    if (sampler.GetCount() == 0)
        return Fail(eFileNotCreated, "No nodes are selected");
    return sampler.GetCount() <= kMostMarkers ||
           Fail(eUnidentifiedError, KString("More than ") + kMostMarkers + " markers");
}

KOzaNode* KOzaMotionWriter::FindFigure(KOzaScene& scene, const KStreamOptionsMotion& options,
                                       const char* format, const char* reason) {
    KOzaNode* root = FindRootNode(scene);
    KString message = KString("Spaces are not allowed in ") + format + " node names:";
    if (!root)
        Fail(eFileNotCreated, reason);
    else if (!CheckSpaceInNodeNameRecursive(root, message))
        Refuse(options, message);
    else {
        // Baking waits until the names have passed, so that a figure refused for its names keeps
        // its curves as they were.
        BakeAnimation(*root, options);
        return root;
    }
    return nullptr;
}

KOzaNode& KOzaMotionWriter::GetFigureTop(KOzaScene& scene, KOzaNode& root,
                                         const KStreamOptionsMotion& options) {
    const bool isGlobal = options.GetOption(KStreamOptionsMotion::kExportFromGlobalPosition) == kOptionOn;
    // Unless the options ask for the world, root must have a parent, so the scene's own root can't
    // be given here.
    return isGlobal ? *scene.GetRootNode() : *root.GetParent();
}

bool KOzaMotionWriter::CheckWrittenNames(const KSdkVector<KString>& names, const char* format,
                                         const char* separators, const char* signs,
                                         const KStreamOptionsMotion& options) {
    KCharPtrSet known;
    // "Hip" and "hip" count as two names here, unlike in MakeNamesUnique.
    known.SetCaseSensitive(true);
    // Adding to a text itself would copy all of it for each name.
    std::basic_string<char, std::char_traits<char>, KSdkAllocator<char>> faulty;
    for (const KString& name : names) {
        // A separator is refused at any position, a sign only at position 0. With " " as separator
        // and "#" as sign, "Left Hand" and "#1" are faulty, but "A#1" passes. Of three equal names
        // that are otherwise good, the second and third are listed.
        if (name.IsEmpty() || name.FindOneOf(separators) >= 0 || name.FindOneOf(signs) == 0 ||
            known.FindEqual(name))
            faulty.append("\n    ").append(name);
        known.Add(name, 0);
    }
    return faulty.empty() ||
           Refuse(options, KString("Names that ") + format + " files can't tell apart:" + faulty.c_str());
}

bool KOzaMotionWriter::Refuse(const KStreamOptionsMotion& options, const KString& text) {
    options.MessageCallback2("Error", text, "OK", nullptr, nullptr, 0);
    // With the text as the error, Write finds a reason and does not put its general one there.
    return Fail(eUnidentifiedError, text);
}

} // namespace ozaplugins_200602
