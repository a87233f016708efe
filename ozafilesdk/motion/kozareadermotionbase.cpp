/*
 * Turns a marker file into nodes and curves in two passes. ReadOptions takes the frames and rate
 * from the header and lets the format add its defaults; ReadMotion reads the header again, then
 * the names and all frames into memory, and only then creates nodes and fills their curves. Names,
 * children of the reference node and markers in the frames share one order, so an index means the
 * same marker in each. The reference node joins the scene as one of the last steps, when nothing
 * more can fail.
 */
#include "ozafilesdk/motion/kozareadermotionbase.h"

#include "ozafilesdk/motion/kozamarkerframes.h"
#include "ozafilesdk/motion/kozamarkernodes.h"
#include "ozafilesdk/motion/kozamotionframes.h"
#include "ozafilesdk/motion/kozamotionkeys.h"
#include "ozafilesdk/motion/kozamotionnames.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

namespace {

/// Writes the motion of one marker into the current take of its node. False when no memory is left.
bool FillCurves(KOzaTakeNode& take, const KOzaMarkerFrames& frames, int marker, bool holdsPlace, KTime start,
                KTime period) {
    KOzaVectorKeyWriter places;
    KOzaKeyWriter occlusion;
    if (!places.Begin(take, KOzaVectorKeyWriter::eTranslation, frames.GetCount()))
        return false;
    // The occlusion is a flag, so its curve is constant and does not blend from one key to the
    // next.
    const bool hasMemory = occlusion.Begin(take.GetOcclusion(), frames.GetCount(), kCurveConstant);
    KOzaMarkerSample last;
    for (int i = 0; hasMemory && i < frames.GetCount(); ++i) {
        KOzaMarkerSample sample = frames.Get(i, marker);
        // The first frame has none before it and keeps its own place. Since the replaced sample
        // becomes the last one, a place lasts through a whole gap: if frames 5 and 6 are occluded,
        // both get the place of frame 4.
        if (holdsPlace && i > 0 && sample.Occlusion == 1.0f)
            sample = {last.X, last.Y, last.Z, sample.Occlusion};
        last = sample;

        const KTime time = start + period * i;
        const double place[] = {sample.X, sample.Y, sample.Z};
        places.Add(time, place);
        occlusion.Add(time, sample.Occlusion);
    }
    // The places have begun even when the occlusion could not, so they are ended in both cases.
    places.End();
    if (hasMemory)
        occlusion.End();
    return hasMemory;
}

} // namespace

// The marker count sizes the names and the sample array, so a count below zero or above
// kMostMarkers must fail here.
bool KOzaReaderMotionBase::ReadHeader(Header& header) {
    return mFile->ReadHeader(header.MarkerCount, header.Start, header.FrameCount, header.FrameRate,
                             header.ScaleFactor) &&
           header.MarkerCount >= 0 && header.MarkerCount <= kMostMarkers;
}

bool KOzaReaderMotionBase::ReadOptions(KStreamOptionsMotion& options) {
    Header header;
    if (!ReadHeader(header))
        return false;
    options.SetStart(header.Start);
    options.SetFrameCount(header.FrameCount);
    options.SetTimeMode(KTime::eModeGlobal, header.FrameRate);
    // This comes last because a format may replace the start set above or add to it.
    SetReadOptions(options);
    return true;
}

bool KOzaReaderMotionBase::ReadMotion(KOzaScene& scene, KStreamOptionsMotion& options) {
    Header header;
    if (!ReadHeader(header))
        return false;
    // The caller may ask for fewer frames than the file has, but not for more: 500 asked of a file
    // with 300 gives 300.
    options.SetFrameCount(std::min(options.GetFrameCount(), header.FrameCount));

    KSdkVector<KString> names(header.MarkerCount);
    KOzaMarkerFrames frames;
    if (!ReadNames(options, names) || !ReadFrames(header, options, frames))
        return false;
    // Frames can hold more markers than the header names. With 3 names and 5 markers, the new ones
    // are "*Unnamed_4" and "*Unnamed_5".
    while (static_cast<int>(names.size()) < frames.GetMarkerCount())
        names.push_back(KString("*Unnamed_") + static_cast<int>(names.size() + 1));
    // A file without markers counts as read, but adds neither node nor take.
    if (names.empty())
        return true;

    const KString takeName = GetMotionTakeName(mFileName);
    KOzaNode* reference = CreateNodes(names, takeName, options);
    if (!CheckNames(reference, options) || !CreateAnimation(options, *reference, frames))
        return false;
    scene.GetRootNode()->AddChild(reference);
    ShowMotionTake(scene, takeName, GetFrameSpan(options));
    mSceneTimeMode = options.GetTimeMode();
    return true;
}

bool KOzaReaderMotionBase::ReadNames(const KStreamOptionsMotion& options, KSdkVector<KString>& names) {
    const bool keepsActors = options.GetOption(KStreamOptionsMotion::kImportActorPrefix) == kOptionOn;
    if (!mFile->ReadAnimationHeader(names, keepsActors))
        return false;
    if (options.GetOption(KStreamOptionsMotion::kRenameDuplicateNames) != kOptionOn)
        return true;
    // This changes the names in place, before any node is made from them, and returns the text for
    // the warning.
    const KString changes = MakeNamesUnique(names);
    if (!changes.IsEmpty())
        Tell(options, "Warning",
             "Some objects have been renamed due to naming conflicts:\n" + changes + "\n\n");
    return true;
}

bool KOzaReaderMotionBase::ReadFrames(const Header& header, const KStreamOptionsMotion& options,
                                      KOzaMarkerFrames& frames) {
    const bool isZeroOccluded =
        options.GetOption(KStreamOptionsMotion::kImportExactZeroAsOccluded) == kOptionOn;
    const int frameCount = options.GetFrameCount();
    const KTime period = options.GetFramePeriod();
    KArrayTemplate<KOzaVector4> samples(header.MarkerCount);
    int counter = 0;
    for (int i = 0; i < frameCount; ++i) {
        options.ProgressCallback(nullptr, "Reading animation frames", 50.0f * i / frameCount);
        // The array serves all frames, so the samples of the previous one must go first.
        samples.Empty();
        KTime time;
        if (!mFile->ReadAnimationFrame(samples, header.MarkerCount, time, counter, period, isZeroOccluded))
            return FailAfterFrames(i, header.FrameCount);
        if (samples.GetCount() > kMostMarkers || OzaSdkIsMemoryLow())
            return false;
        frames.Add(samples, header.ScaleFactor);
    }

    const int markerCount = std::max(header.MarkerCount, frames.GetMarkerCount());
    // Frames may have fewer samples than there are markers. With 10 markers, 100 frames and 940
    // samples, 60 are missing. The product is taken in 64 bits so that it can't overflow an int.
    const std::int64_t missing = std::int64_t(markerCount) * frameCount - frames.GetSampleCount();
    return CanMakeUpSamples(missing, frames.GetSampleCount()) && mFile->ReadFooter();
}

KOzaNode* KOzaReaderMotionBase::CreateNodes(const KSdkVector<KString>& names, const char* takeName,
                                            const KStreamOptionsMotion& options) {
    KOzaNode* reference = CreateMarkerReference(mManager, mShortName, options);
    // The children must follow the order of the names, because CreateAnimation takes child i for
    // marker i.
    for (const KString& name : names) {
        if (OzaSdkIsMemoryLow())
            break;
        CreateMarker(mManager, reference, name, takeName);
    }
    return reference;
}

bool KOzaReaderMotionBase::CreateAnimation(const KStreamOptionsMotion& options, const KOzaNode& reference,
                                           const KOzaMarkerFrames& frames) {
    const bool holdsPlace =
        options.GetOption(KStreamOptionsMotion::kImportSetOccludedToLastValidPosition) == kOptionOn;
    const int count = reference.GetChildCount();
    for (int i = 0; i < count; ++i) {
        // Reading the frames filled the first half of the progress, so this part runs from 50 to
        // 100.
        options.ProgressCallback(nullptr, "Loading animation frames in nodes", 50.0f + 50.0f * i / count);
        const KOzaNode* node = reference.GetChild(i);
        if (!node || OzaSdkIsMemoryLow() ||
            !FillCurves(*node->GetCurrentTakeNode(), frames, i, holdsPlace, options.GetStart(),
                        options.GetFramePeriod()))
            return false;
    }
    return true;
}

} // namespace ozaplugins_200602
