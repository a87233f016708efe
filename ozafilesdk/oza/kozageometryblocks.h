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

/// What all geometry has beside its points: media, links, shapes and layers. Materials and textures are
/// counted as they are connected to the node, which a copy made for the file has not got itself.
void WriteKOzaGeometry(KOzaWriteContext& context, KOzaGeometry& geometry, KOzaNode* node);
void WriteKOzaMesh(KOzaWriteContext& context, KOzaMesh& mesh);
void WriteKOzaNurb(KOzaWriteContext& context, KOzaNurb& nurb);
void WriteKOzaPatch(KOzaWriteContext& context, KOzaPatch& patch);

void WriteKOzaGeometryShapes(KOzaWriteContext& context, KOzaGeometry& geometry);
/// The points, moved by the pivot, one field for all.
void WriteControlPoints(KOza& file, const char* name, const KOzaGeometry& geometry);

// Names that shape channels have before version 6, for the time of a write.

void ConvertShapeNamesToV5Format(KOzaNode& root);
void RevertShapeNamesToV6Format(KOzaNode& root);

// Reading.

void ReadKOzaGeometry(KOzaReadContext& context, KOzaGeometry& geometry);
/// The "Shape" blocks, when the options ask for them.
void ReadKOzaGeometryShapes(KOzaReadContext& context, KOzaGeometry& geometry);
void ReadKOzaMesh(KOzaReadContext& context, KOzaMesh& mesh);
// Errors of these name the node.
void ReadKOzaNurb(KOzaReadContext& context, KOzaNurb& nurb, const char* nodeName);
void ReadKOzaPatch(KOzaReadContext& context, KOzaPatch& patch, const char* nodeName);

} // namespace ozaplugins_200602
