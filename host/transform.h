#pragma once

#include "host/scene.h"

namespace tavo {

/// Rotation orders of the attribute "rotateOrder" are those of MEulerRotation.
MEulerRotation GetRotation(Node& transform, std::string_view attribute = "rotate");

/// What a transform adds to its parents' matrices: pivots, joint orient, rotate axis and scale compensation
/// included.
MMatrix GetLocalMatrix(Node& transform);
/// The matrix of everything above and including the last node.
MMatrix GetInclusiveMatrix(const DagPath& path);
/// The same without the last node.
MMatrix GetExclusiveMatrix(const DagPath& path);

} // namespace tavo
