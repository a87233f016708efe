#pragma once

#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozascene.h"

#include <string>

namespace ozaplugins_200602 {

/// Puts something of every kind into a scene: surfaces, a skin, cameras, lights, media, constraints, a
/// character with a pose, takes and settings.
void FillScene(KOzaScene& scene);

/// What users would miss if it were lost, line by line and independent of addresses. Whatever files before
/// version 6 cannot hold is left out on request.
std::string DescribeScene(KOzaScene& scene, bool beforeVersion6 = false);

} // namespace ozaplugins_200602
