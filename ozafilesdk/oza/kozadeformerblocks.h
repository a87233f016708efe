#pragma once

#include "ozafilesdk/oza/kozareadcontext.h"
#include "ozafilesdk/oza/kozawritecontext.h"

namespace ozaplugins_200602 {

class KOzaDeformer;
class KOzaGeometry;
class KOzaLink;
class KOzaPose;

// Skins, as deformers or before version 6 as links within geometry, and the poses that they are bound in.

// Writing.

void WriteDeformers(KOzaWriteContext& context);
/// Bind and rest poses.
void WritePose(KOzaWriteContext& context);
/// The links of a geometry, before version 6.
void WriteKOzaGeometryLinks(KOzaWriteContext& context, KOzaGeometry& geometry);

// Reading.

void ReadKOzaDeformer(KOzaReadContext& context, KOzaDeformer& deformer);
void ReadKOzaGeometryLinks(KOzaReadContext& context, KOzaGeometry& geometry);
void ReadKOzaPose(KOzaReadContext& context, KOzaPose& pose, bool bindPose);
/// The "SceneGenericPersistence" block of files before version 6, with all poses and the scene information.
void ReadSceneGenericPersistenceSection(KOzaReadContext& context);

} // namespace ozaplugins_200602
