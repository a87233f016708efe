#pragma once

namespace ozaplugins_200602_KBaselib {

/// Starts and stops what objects need: handles, memory pools and the current world. Both are counted, so
/// every user of the library starts it first and stops it last; the last stop releases everything. Objects
/// that are left over stay safe to destroy, also after the next start.
///
/// Only one thread at a time may use the library and what stands on it. The memory pools have locks of their
/// own.
bool KBaseLib_Init();
void KBaseLib_Terminate();

} // namespace ozaplugins_200602_KBaselib
