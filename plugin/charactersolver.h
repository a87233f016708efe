#pragma once

#include "plugin/ozatavosdkmanager.h"

// The way between the characters of the host's solver, another plug-in, and those of the SDK. The solver is
// reached by its commands, its nodes and their attributes alone.

/// Makes a character of the scene for each of the solver's, with its body parts, its control rig and its
/// settings, when the options ask for characters. Its nodes must have their records.
void OZACharacterPostSave(ozaplugins_200602::KOzaScene& scene, OzaTavoSdkManager& manager);
