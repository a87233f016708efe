#pragma once

#include "ozafilesdk/oza/kozareadcontext.h"
#include "ozafilesdk/oza/kozawritecontext.h"

namespace ozaplugins_200602 {

class KOzaGeometry;
class KOzaMesh;
class KOzaNode;
class KOzaNurb;
class KOzaPatch;
class KOzaShape;

// Meshes with their layers, NURBS surfaces, patches and shapes: the content of "Model" blocks.

// Writing.

void WriteKOzaMesh(KOzaWriteContext& context, KOzaMesh& mesh);
void WriteKOzaNurb(KOzaWriteContext& context, KOzaNurb& nurb);
void WriteKOzaPatch(KOzaWriteContext& context, KOzaPatch& patch);

// Names that shape channels have before version 6, for the time of a write.

void ConvertShapeNamesToV5Format(KOzaNode& root);
void RevertShapeNamesToV6Format(KOzaNode& root);

// Reading.

void ReadKOzaMesh(KOzaReadContext& context, KOzaMesh& mesh);
void ReadKOzaNurb(KOzaReadContext& context, KOzaNurb& nurb);
void ReadKOzaPatch(KOzaReadContext& context, KOzaPatch& patch);

} // namespace ozaplugins_200602
