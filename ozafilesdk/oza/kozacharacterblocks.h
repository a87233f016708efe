#pragma once

#include "ozafilesdk/oza/kozareadcontext.h"
#include "ozafilesdk/oza/kozawritecontext.h"

namespace ozaplugins_200602 {

class KOzaCharacter;
class KOzaObject;

// Characters, their control sets and poses; and gobos, the pictures that lights throw.

// Writing.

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
/// Makes the object and reads it from the block that is open. Null when that fails.
KOzaObject* ReadControlSetPlug(KOzaReadContext& context, const char* name);
/// The same for a pose.
bool ReadCharacterPose(KOzaReadContext& context, const char* name);

// The blocks of files before version 6.

void ReadCharacter(KOzaReadContext& context);
void ReadCharacterPoses(KOzaReadContext& context);
void ReadGobo(KOzaReadContext& context);

} // namespace ozaplugins_200602
