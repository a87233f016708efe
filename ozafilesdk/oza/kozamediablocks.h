#pragma once

#include "ozafilesdk/oza/kozareadcontext.h"
#include "ozafilesdk/oza/kozawritecontext.h"

namespace ozaplugins_200602 {

class KOzaMaterial;
class KOzaTexture;
class KOzaVideo;

// Materials, textures and their images. Binary files can hold the images themselves.

// Writing.

void WriteMaterials(KOzaWriteContext& context);
void WriteTextures(KOzaWriteContext& context);
void WriteVideos(KOzaWriteContext& context);
/// One whole block. Before version 6 it stands within that of the geometry.
void WriteKOzaMaterial(KOzaWriteContext& context, KOzaMaterial& material);
void WriteKOzaTexture(KOzaWriteContext& context, KOzaTexture& texture);
/// The "Media" block of files before version 6. Answers the number of clips.
int WriteMedia(KOzaWriteContext& context);

// Reading.

void ReadKOzaMaterial(KOzaReadContext& context, KOzaMaterial& material);
void ReadKOzaTexture(KOzaReadContext& context, KOzaTexture& texture);
void ReadKOzaVideo(KOzaReadContext& context, KOzaVideo& video);
/// The "Media" block of files before version 6.
void ReadMedia(KOzaReadContext& context);

// Of objects that differ in nothing but a number behind their name, the first takes the place of the others.

void RemoveDuplicateTextures(KOzaReadContext& context);
void RemoveDuplicateMaterials(KOzaReadContext& context);

} // namespace ozaplugins_200602
