#pragma once

#include "ozafilesdk/io/ktakeframes.h"

#include <algorithm>
#include <cstdint>

namespace ozaplugins_200602 {

class KOzaScene;

using ozaplugins_200602_KBaselib::KTimeSpan;

/// Files claim any rate and any start. The global time mode replaces a rate at which the frames can't be told
/// apart or do not end, and 0 a start that leaves no time for them.
void MakeFramesUsable(KTakeFrames& frames);

/// From the first frame to the last one.
KTimeSpan GetFrameSpan(const KTakeFrames& frames);

/// More are refused, read and written: some formats count them in 16 bits, and a few bytes can claim any
/// number.
inline constexpr int kMostMarkers = 65535;

/// Whether a reader may make up so many samples that a file leaves out, beside those that are there. A few
/// numbers can ask for more than any memory holds.
constexpr bool CanMakeUpSamples(std::int64_t missing, std::int64_t present) {
    return missing <= std::max<std::int64_t>(1'000'000, 100 * present);
}

/// The name of the take with a file's motion: that of the file, without folder and extension. With a number
/// for "Default", which no OZA file keeps as a take of its own.
KString GetMotionTakeName(const char* fileName);
/// The same, with a number as well when the scene has that take already.
KString GenerateMotionTakeName(KOzaScene& scene, const char* fileName);

/// Tells the scene what time a new take covers, and makes it current. What lacks the take shows its default
/// take.
void ShowMotionTake(KOzaScene& scene, const KString& name, const KTimeSpan& span);

} // namespace ozaplugins_200602
