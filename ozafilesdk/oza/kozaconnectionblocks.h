#pragma once

#include "ozafilesdk/oza/kozareadcontext.h"
#include "ozafilesdk/oza/kozawritecontext.h"

namespace ozaplugins_200602 {

// What belongs to what, since version 6: "Relations" and "Connections".

void WriteObjectRelations(KOzaWriteContext& context);
void WriteObjectConnections(KOzaWriteContext& context);

/// The relations say nothing more, and are not read.
void ReadConnectionSection(KOzaReadContext& context);

} // namespace ozaplugins_200602
