/*
 * Reads a file of segments that follow one another, each with its own header and frames.
 * ReadOptions takes the frame count and rate from the first segment, and ReadMotion then calls
 * ReadNode until one fails. The name that ReadNode leaves behind helps to tell the end of the file
 * from damage. Segments before the damage are kept.
 */
#include "ozafilesdk/motion/kozareaderpuppeteer.h"

#include "ozafilesdk/motion/kozamarkernodes.h"
#include "ozafilesdk/motion/kozamotionframes.h"
#include "ozafilesdk/motion/kozamotionkeys.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>

namespace ozaplugins_200602 {

KOzaFilePuppeteer* KOzaReaderPuppeteer::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFilePuppeteer>(fileName, "r");
}

bool KOzaReaderPuppeteer::ReadOptions(KStreamOptionsMotion& options) {
    KString name;
    int frameCount;
    double frameTime;
    if (!mFile->ReadHeader(name, frameCount, frameTime, true))
        return false;
    options.SetFrameCount(frameCount);
    // The header gives the time of one frame, and the rate is its inverse: 0.02 becomes 50.
    options.SetTimeMode(KTime::eModeGlobal, 1.0 / frameTime);
    options.SetOption(KStreamOptionsMotion::kImportAsOpticalSegments, kOptionOff);
    return true;
}

bool KOzaReaderPuppeteer::ReadMotion(KOzaScene& scene, KStreamOptionsMotion& options) {
    const KString takeName = GetMotionTakeName(mFileName);
    KOzaNode* reference = CreateMarkerReference(mManager, "VPM", options);
    KString name;
    if (!ReadNode(reference, takeName, options, true, name))
        return false;
    // The loop may go one marker past the limit. That is how the check below tells a file with too
    // many from one that has exactly kMostMarkers.
    while (reference->GetChildCount() <= kMostMarkers && ReadNode(reference, takeName, options, false, name))
        ;
    if (reference->GetChildCount() > kMostMarkers || OzaSdkIsMemoryLow())
        return false;
    // A name left over means that a segment began but could not be finished. If the fourth fails,
    // three children remain and the warning speaks of segment 4.
    if (!mFile->IsAtEnd() || !name.IsEmpty())
        Tell(options, "Warning",
             "The file is damaged. Segment " + KString(reference->GetChildCount() + 1) + " \"" + name +
                 "\" and all that follow are missing.");

    if (!CheckNames(reference, options))
        return false;
    scene.GetRootNode()->AddChild(reference);
    ShowMotionTake(scene, takeName, GetFrameSpan(options));
    return true;
}

/// Adds the next segment to the parent. The name is empty when there was none.
bool KOzaReaderPuppeteer::ReadNode(KOzaNode* parent, const KString& takeName,
                                   const KStreamOptionsMotion& options, bool first, KString& name) {
    int frameCount;
    double frameTime;
    // Otherwise the name of the previous segment would look like a damaged one at the end of the
    // file.
    name.Empty();
    // Nine values per frame are three each for translation, rotation and scaling.
    if (!mFile->ReadHeader(name, frameCount, frameTime, first) || !mFile->ReadAnimationHeader() ||
        !CanHold(std::int64_t(frameCount) * 9))
        return false;

    KOzaNode* node = CreateMarker(mManager, parent, name, takeName);
    const int readCount = std::min(frameCount, options.GetFrameCount());
    if (!ReadFrames(*node, readCount, options)) {
        // The unfinished node must not count among the segments that were read.
        mManager.DestroyKOzaNode(node, true);
        return false;
    }
    // The next header lies behind all frames of this segment. With 100 frames and 60 wanted, 40
    // lines are skipped.
    for (int i = readCount; i < frameCount && mFile->NextLine(); ++i)
        ;
    return true;
}

bool KOzaReaderPuppeteer::ReadFrames(KOzaNode& node, int frameCount, const KStreamOptionsMotion& options) {
    using Keys = KOzaVectorKeyWriter;
    Keys keys[3];
    const KOzaTakeNode& take = *node.GetCurrentTakeNode();
    for (const auto kind : {Keys::eTranslation, Keys::eRotation, Keys::eScaling})
        if (!keys[kind].Begin(take, kind, frameCount))
            return false;

    const KTime period = options.GetFramePeriod();
    bool isRead = true;
    for (int i = 0; isRead && i < frameCount; ++i) {
        if (i % 64 == 0)
            options.ProgressCallback(nullptr, "Reading VPM nodes", 100.0f * i / frameCount);
        KOzaVector4 values[3];
        // A frame that fails adds no key to any of the three curves.
        isRead = mFile->ReadAnimationFrame(values[0], values[1], values[2]) && !OzaSdkIsMemoryLow();
        for (int part = 0; isRead && part < 3; ++part)
            keys[part].Add(options.GetStart() + period * i, &values[part][0]);
    }
    // The writers are finished after a failed frame too, while the node still exists; ReadNode
    // destroys it afterwards.
    for (Keys& part : keys) {
        part.End();
        part.Clean();
    }
    return isRead;
}

} // namespace ozaplugins_200602
