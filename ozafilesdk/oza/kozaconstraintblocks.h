#pragma once

#include "ozafilesdk/oza/kozareadcontext.h"
#include "ozafilesdk/oza/kozawritecontext.h"

namespace ozaplugins_200602 {

class KOzaConstraint;

// Constraints. Characters are constraints too: their blocks stand in kozacharacterblocks.h.

/// Constraints and characters, as the options say. Before version 6, the "Constraints" block.
void WriteConstraints(KOzaWriteContext& context);

/// Makes and reads a constraint or character of that kind text from the block that is open. Null when the
/// options leave it out or the kind is unknown.
KOzaConstraint* ReadKOzaConstraint(KOzaReadContext& context, const char* name, const char* kind);

} // namespace ozaplugins_200602
