#pragma once

#include "kbaselib/kxmatrix.h"

namespace ozaplugins_200602 {

class KOzaNode;

// Where the points of a node's geometry lie, which is not always where the node stands.

/// The geometry's own offset: its pivot, then what the node adds for the geometry alone and not for its
/// children. The identity for a node without geometry.
KOzaXMatrix GetGeometryOffset(const KOzaNode& node);

/// From the geometry's points to the world, in the default take; in the current one that is
/// GetGlobalFromCurrentTake(time) * GetGeometryOffset(node). Where the matrix mirrors (KmRmirrors), polygons
/// face outwards only with their corners in reverse order.
KOzaXMatrix GetGeometryToWorld(KOzaNode& node);

} // namespace ozaplugins_200602
