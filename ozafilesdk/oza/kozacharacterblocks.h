#pragma once

#include "ozafilesdk/oza/kozareadcontext.h"
#include "ozafilesdk/oza/kozawritecontext.h"

namespace ozaplugins_200602 {

class KOzaCharacter;
class KOzaControlSetPlug;
class KOzaObject;

// Characters, their control sets and poses; and gobos, the pictures that lights throw.

// Writing.

/// Files hold control rigs as plugs since version 6, so each character gets one with what its control set
/// holds by now. Call it before objects get the names of the file.
void FillControlSetPlugs(KOzaScene& scene);
/// A new plug in the scene with the character's control set. Null when somebody ends it at once.
KOzaControlSetPlug* CreateControlSetPlug(KOzaScene& scene, const KOzaCharacter& character);

/// The content of a character's block.
void WriteKOzaCharacter(KOzaWriteContext& context, KOzaCharacter& character);
void WriteControlSetPlug(KOzaWriteContext& context);
void WriteCharacterPose(KOzaWriteContext& context);
/// The "CHARACTER" blocks of files before version 6.
void WriteCharacter(KOzaWriteContext& context);
/// The "GoboManager" block of files before version 6.
void WriteGobo(KOzaWriteContext& context);

// Reading.

void ReadKOzaCharacter(KOzaReadContext& context, KOzaCharacter& character);
/// The way back from FillControlSetPlugs, for when all connections are there.
void FillControlSets(KOzaScene& scene);
/// Makes the object and reads it from the block that is open. Null when that fails.
KOzaObject* ReadControlSetPlug(KOzaReadContext& context, const char* name);
/// The same for a pose.
bool ReadCharacterPose(KOzaReadContext& context, const char* name);

// The blocks of files before version 6.

void ReadCharacter(KOzaReadContext& context);
void ReadCharacterPoses(KOzaReadContext& context);
void ReadGobo(KOzaReadContext& context);

} // namespace ozaplugins_200602
