#pragma once

#include "kbaselib/kxmatrix.h"

// Between the worlds of files, which are Y-up, and that of the host.

bool IsHostZUp();

/// What stands in one world gets to its place in the other: turned upright, and scaled by the master scale of
/// imports or exports.
ozaplugins_200602::KOzaXMatrix MakeWorldTransform(bool import);
