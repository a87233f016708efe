// Stand-ins while the blocks are being written.
#include "ozafilesdk/oza/kozacharacterblocks.h"
#include "ozafilesdk/oza/kozaconnectionblocks.h"
#include "ozafilesdk/oza/kozaconstraintblocks.h"
#include "ozafilesdk/oza/kozadeformerblocks.h"
#include "ozafilesdk/oza/kozageometryblocks.h"
#include "ozafilesdk/oza/kozamediablocks.h"
#include "ozafilesdk/oza/kozasummary.h"
#include "ozafilesdk/oza/kozatakeblocks.h"
#define W __attribute__((weak))
// The one-letter macros have to follow the includes, or they would replace the same letters inside
// the headers.
#define C KOzaWriteContext&
#define R KOzaReadContext&
namespace ozaplugins_200602 {
W void WriteKOzaMesh(C, KOzaMesh&) {}
W void WriteKOzaNurb(C, KOzaNurb&) {}
W void WriteKOzaPatch(C, KOzaPatch&) {}
W void ConvertShapeNamesToV5Format(KOzaNode&) {}
W void RevertShapeNamesToV6Format(KOzaNode&) {}
W void ReadKOzaMesh(R, KOzaMesh&) {}
W void ReadKOzaNurb(R, KOzaNurb&) {}
W void ReadKOzaPatch(R, KOzaPatch&) {}
W void WriteDeformers(C) {}
W void WritePose(C) {}
W void WriteKOzaGeometryLinks(C, KOzaGeometry&) {}
W void ReadKOzaDeformer(R, KOzaDeformer&) {}
W void ReadKOzaGeometryLinks(R, KOzaGeometry&) {}
W void ReadKOzaPose(R, KOzaPose&, bool) {}
W void ReadSceneGenericPersistenceSection(R) {}
W void WriteObjectRelations(C) {}
W void WriteObjectConnections(C) {}
W void ReadConnectionSection(R) {}
W void WriteMaterials(C) {}
W void WriteTextures(C) {}
W void WriteVideos(C) {}
W void WriteKOzaMaterial(C, KOzaMaterial&) {}
W void WriteKOzaTexture(C, KOzaTexture&) {}
W int WriteMedia(C) { return 0; }
W void ReadKOzaMaterial(R, KOzaMaterial&) {}
W void ReadKOzaTexture(R, KOzaTexture&) {}
W void ReadKOzaVideo(R, KOzaVideo&) {}
W void ReadMedia(R) {}
W void RemoveDuplicateTextures(R) {}
W void RemoveDuplicateMaterials(R) {}
W void WriteAnimation(C) {}
W void FindAnimatedChannels(C) {}
W bool ReadAnimation(R) { return true; }
W void WriteExtensionSection(C, int) {}
W void WriteSceneInfo(IOzaObject&, KOzaSceneInfo*) {}
W void WriteThumbnail(IOzaObject&, KOzaThumbnail*) {}
W KOzaSceneInfo* ReadSceneInfo(IOzaObject&, KOzaSdkManager&) { return nullptr; }
// Overloads are separate symbols, so a real definition of the one above does not replace this one.
W KOzaSceneInfo* ReadSceneInfo(IOzaObject&, KOzaSdkManager&, const char*) { return nullptr; }
W KOzaThumbnail* ReadThumbnail(IOzaObject&, KOzaSdkManager&) { return nullptr; }
W bool ReadOptionsInExtensionSection(IOzaObject&, KStreamOptionsOza&, KOzaSdkManager&) { return false; }
W void ReadOptionsInMainSection(IOzaObject&, KStreamOptionsOza&, KOzaSdkManager&, KOzaIO&) {}
W bool WriteOptionsInExtensionSection(IOzaObject&, KStreamOptionsOza&, bool) { return false; }
W void UpdateOptionsInExtensionSection(IOzaObject&, const KStreamOptionsOza&, KOzaSdkManager&) {}
W void WriteConstraints(C) {}
// Null is the only answer here, whatever the strings say, so a caller gets no object to fill.
W KOzaConstraint* ReadConstraint(R, const char*, const char*) { return nullptr; }
W void WriteKOzaCharacter(C, KOzaCharacter&) {}
W void WriteControlSetPlugs(C) {}
W void WriteCharacterPoses(C) {}
W void WriteCharacters(C) {}
W void WriteGobos(C) {}
W void ReadKOzaCharacter(R, KOzaCharacter&) {}
W KOzaObject* ReadControlSetPlug(R, const char*) { return nullptr; }
W bool ReadCharacterPose(R, const char*) { return false; }
W void ReadCharacters(R) {}
W void ReadCharacterPoses(R) {}
W void ReadGobos(R) {}
} // namespace ozaplugins_200602
