#pragma once

#include "kbaselib/kxmatrix.h"

namespace ozaplugins_200602 {
class KOzaNode;
}

// Between the worlds of files, which are Y-up, and that of the host.

bool IsHostZUp();

/// What stands in one world gets to its place in the other: turned upright, and scaled by the master scale of
/// imports or exports.
ozaplugins_200602::KOzaXMatrix MakeWorldTransform(bool import);

/// For a node that leaves the top for a place below the transform: one that takes back its parent's scale had
/// none to take back there; that of the transform is to stay.
void KeepParentScale(ozaplugins_200602::KOzaNode& node);
