#pragma once

#include "ozafilesdk/oza/kozareadcontext.h"

namespace ozaplugins_200602 {

// "Objects": the one block that holds everything since version 6.

/// Reads the objects of each type that "Definitions" lists, type by type.
void ReadObjectSection(KOzaReadContext& context);

/// Gives nodes that no connection has put anywhere a place below the root. Copies of producer cameras go.
void HangLooseNodes(KOzaReadContext& context);

} // namespace ozaplugins_200602
