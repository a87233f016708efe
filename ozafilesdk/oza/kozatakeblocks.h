#pragma once

#include "ozafilesdk/oza/kozareadcontext.h"
#include "ozafilesdk/oza/kozawritecontext.h"

namespace ozaplugins_200602 {

// "Takes": the animation of everything in the scene, take by take.

/// Curves count shininess up to 128, and files before version 6 in percent.
inline constexpr float kStoredShininess = 100.0F / 128.0F;
/// Except for the oldest ones.
inline bool IsShininessInPercent(const KOza& file) {
    return file.ProjectGetSectionVersion(file.ProjectGetCurrentSection()) > 2999;
}

/// What the scene says of a take. It keeps the spans that it did not know yet.
KOzaTakeInfo DescribeTake(KOzaScene& scene, const KString& name);
void WriteAnimation(KOzaWriteContext& context);
/// Fills AnimatedTextures and AnimatedMaterials.
void FindAnimatedChannels(KOzaWriteContext& context);

/// The selected takes. False when one of them could not be read; the others are there all the same.
bool ReadAnimation(KOzaReadContext& context);

} // namespace ozaplugins_200602
