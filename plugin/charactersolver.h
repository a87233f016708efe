#pragma once

#include "plugin/ozatavosdkmanager.h"

class OzaTavoImport;

namespace ozaplugins_200602 {
class KOzaCharacter;
}

// The way between the characters of the host's solver, another plug-in, and those of the SDK. The solver is
// reached by its commands, its nodes and their attributes alone.

/// Makes a character of the scene for each of the solver's, with its body parts, its control rig and its
/// settings, when the options ask for characters. Its nodes must have their records.
void OZACharacterPostSave(ozaplugins_200602::KOzaScene& scene, OzaTavoSdkManager& manager);

/// The way back, when the options ask for characters and the host has the nodes of the import's scene. Merges
/// only make characters that the host doesn't have yet, exclusive ones none; all bring the settings over.
void OZACharacterPostLoad(OzaTavoImport& import);

/// Makes a character by the commands of older solvers, which number characters: its body parts alone. False
/// when the solver lacks them.
bool ExtractCharacterFromOza(ozaplugins_200602::KOzaCharacter& character, int characterIndex);
