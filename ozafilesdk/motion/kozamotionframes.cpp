/*
 * Fits the timing that a motion file claims into the range of KTime, finds a name for its take and
 * presents that take to the scene. MakeFramesUsable should run before GetFrameSpan, which
 * multiplies without a check.
 */
#include "ozafilesdk/motion/kozamotionframes.h"

#include "kbaselib/kpath.h"
#include "ozafilesdk/scene/kozascene.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

bool DoFramesFit(const KTakeFrames& frames) {
    const std::int64_t period = frames.GetFramePeriod().GetTicks();
    const std::int64_t start = frames.GetStart().GetTicks();
    if (period <= 0 || frames.GetStart().IsInfinite())
        return false;
    // A negative start gains no extra room, so the length of all frames must fit as well. Dividing
    // the room, rather than multiplying the period, can't overflow.
    const std::int64_t room = KTime::kPlusInfinityTicks - std::max<std::int64_t>(start, 0);
    return period < room / std::max(frames.GetFrameCount(), 1);
}

/// The first of "Walk", "Walk 1", "Walk 2" ... that is free.
template <typename IsTaken> KString FindFreeTakeName(const char* fileName, IsTaken isTaken) {
    const KString base = ExtractFileName(fileName, false);
    KString name = base;
    // The number is added to the base each time, giving "Walk 2" and not "Walk 1 2".
    for (int number = 1; isTaken(name); ++number)
        name = base + ' ' + number;
    return name;
}

bool IsDefaultTake(const KString& name) { return name.IsEmpty() || name.CompareNoCase("Default") == 0; }

} // namespace

void MakeFramesUsable(KTakeFrames& frames) {
    const KTime start = frames.GetStart();
    // The rate is judged from 0 first, so that a bad start does not cost the file a good rate.
    // Only then is the start tried with the rate that was settled.
    frames.SetStart(KTime());
    if (!DoFramesFit(frames))
        frames.SetTimeMode(KTime::eModeGlobal, 0.0);
    frames.SetStart(start);
    if (!DoFramesFit(frames))
        frames.SetStart(KTime());
}

KTimeSpan GetFrameSpan(const KTakeFrames& frames) {
    const KTime start = frames.GetStart();
    // Ten frames span nine periods; one frame or none gives a span without length.
    return {start, start + frames.GetFramePeriod() * std::max(frames.GetFrameCount() - 1, 0)};
}

KString GetMotionTakeName(const char* fileName) { return FindFreeTakeName(fileName, IsDefaultTake); }

KString GenerateMotionTakeName(KOzaScene& scene, const char* fileName) {
    return FindFreeTakeName(
        fileName, [&](const KString& name) { return IsDefaultTake(name) || scene.FindTakeName(name); });
}

void ShowMotionTake(KOzaScene& scene, const KString& name, const KTimeSpan& span) {
    KOzaTakeInfo info;
    info.mName = name;
    info.mLocalTimeSpan = info.mReferenceTimeSpan = span;
    scene.SetTakeInfo(info);
    scene.SetCurrentTake(name);
    // It tells what lacks the take, which is no failure here.
    scene.GetError().ClearLastError();
}

} // namespace ozaplugins_200602
