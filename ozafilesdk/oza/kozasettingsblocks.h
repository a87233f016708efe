#pragma once

#include "ozafilesdk/oza/kozareadcontext.h"
#include "ozafilesdk/oza/kozawritecontext.h"

namespace ozaplugins_200602 {

// The settings of the whole scene: light, fog, shadows, time and default camera.

// Writing.

/// All blocks of settings, where the caller stands. Before version 6, "Settings" holds the producer cameras.
void WriteGlobalSettings(KOzaWriteContext& context);

// Reading.

/// The same, with the defaults for what is missing. Call it when the cameras hang in the scene, since the
/// default camera must be one of them.
void ReadGlobalSettings(KOzaReadContext& context);

} // namespace ozaplugins_200602
