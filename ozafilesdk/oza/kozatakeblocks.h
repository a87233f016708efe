#pragma once

#include "ozafilesdk/oza/kozareadcontext.h"
#include "ozafilesdk/oza/kozawritecontext.h"

namespace ozaplugins_200602 {

// "Takes": the animation of everything in the scene, take by take.

void WriteAnimation(KOzaWriteContext& context);
/// Fills AnimatedTextures and AnimatedMaterials.
void FindAnimatedChannels(KOzaWriteContext& context);

/// The selected takes. False when one of them could not be read; the others are there all the same.
bool ReadAnimation(KOzaReadContext& context);

} // namespace ozaplugins_200602
