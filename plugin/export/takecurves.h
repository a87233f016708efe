#pragma once

#include "kbaselib/ksdkvector.h"
#include "ozafilesdk/nodes/kozatakenodecontainer.h"

#include <functional>

// The take that exports write animation to, and the way to keys where the host's own can't be copied.

inline constexpr char kExportTakeName[] = "Take 001";

/// Makes that take the object's current one, and answers it. A new one begins as a copy of the default take,
/// so set the default values first.
ozaplugins_200602::KOzaTakeNode* EnsureExportTake(ozaplugins_200602::KOzaTakeNodeContainer& object);

using KTimeList = ozaplugins_200602::KSdkVector<ozaplugins_200602::KTime>;

/// The times to sample an animation at: from the start on one each period of the export's rate, the last one
/// at the stop or less than a period behind it. One that would come right before a key has the time of that.
/// Where this makes more samples than make sense, they are at the source's own keys only, whose times rise.
/// None when the stop comes before the start.
KTimeList GetSampleTimes(ozaplugins_200602::KTime start, ozaplugins_200602::KTime stop,
                         const KTimeList& keyTimes);

/// Gives a curve a smooth key at each time, in place of the keys that it has. The times rise.
void SampleCurve(ozaplugins_200602::KFCurve& curve, const KTimeList& times,
                 const std::function<double(ozaplugins_200602::KTime)>& getValue);
