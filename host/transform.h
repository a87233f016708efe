#pragma once

#include "host/scene.h"

namespace tavo {

/// Rotation orders of the attribute "rotateOrder" are those of MEulerRotation.
MEulerRotation GetRotation(Node& transform, std::string_view attribute = "rotate");

/// What a transform adds to its parents' matrices: pivots, joint orient, rotate axis and scale compensation
/// included.
MMatrix GetLocalMatrix(Node& transform);
/// The world matrix of a node through its first parents, worked out anew only after it or something above it
/// has changed.
MMatrix GetWorldMatrix(Node& node);
/// Has it worked out anew, for the node and all below it, and the geometry that was made with it, too.
void ForgetWorldMatrix(Node& node);
/// The matrix of everything above and including the last node.
MMatrix GetInclusiveMatrix(const DagPath& path);

} // namespace tavo
