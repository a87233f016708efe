#pragma once

#include "ozafilesdk/collada/daeelement.h"
#include "ozafilesdk/nodes/kkvtransform.h"

namespace ozaplugins_200602 {

class KOzaNodeAttribute;

/// What an element of a transform is to the node.
enum DAE_TransformPart : int {
    eTranslationPart,
    eCompensationPart, ///< undoes the scaling of the node above
    eRotationOffsetPart,
    eRotationPivotPart,
    ePreRotationPart,
    eRotationPart,
    ePostRotationPart,
    eAimPart, ///< undoes the post-rotation of a camera or a light, which stands in a node below
    eRotationPivotInversePart,
    eScalingOffsetPart,
    eScalingPivotPart,
    eScalingPart,
    eScalingPivotInversePart,
    eTransformPartCount,
};

/// An element of a node's transform. Turns have one for each axis; elsewhere, the axis is -1.
struct DAE_TransformElement {
    const char* Type;
    const char* Sid;
    DAE_TransformPart Part;
    int Axis;
};

/// All elements in the order in which documents have them: what stands first is applied last. Those of the
/// rotation change places with its order.
inline constexpr DAE_TransformElement kDaeTransformElements[] = {
    {"translate", "translate", eTranslationPart, -1},
    {"scale", "compensation", eCompensationPart, -1},
    {"translate", "rotatePivotTranslation", eRotationOffsetPart, -1},
    {"translate", "rotatePivot", eRotationPivotPart, -1},
    {"rotate", "jointOrientZ", ePreRotationPart, 2},
    {"rotate", "jointOrientY", ePreRotationPart, 1},
    {"rotate", "jointOrientX", ePreRotationPart, 0},
    {"rotate", "rotateZ", eRotationPart, 2},
    {"rotate", "rotateY", eRotationPart, 1},
    {"rotate", "rotateX", eRotationPart, 0},
    {"rotate", "post-rotationZ", ePostRotationPart, 2},
    {"rotate", "post-rotationY", ePostRotationPart, 1},
    {"rotate", "post-rotationX", ePostRotationPart, 0},
    {"rotate", "aimX", eAimPart, 0},
    {"rotate", "aimY", eAimPart, 1},
    {"rotate", "aimZ", eAimPart, 2},
    {"translate", "rotatePivotInverse", eRotationPivotInversePart, -1},
    {"translate", "scalePivotTranslation", eScalingOffsetPart, -1},
    {"translate", "scalePivot", eScalingPivotPart, -1},
    {"scale", "scale", eScalingPart, -1},
    {"translate", "scalePivotInverse", eScalingPivotInversePart, -1},
};

/// The node above all others that turns and scales a document for its reader.
inline constexpr char kDaeRootNodeName[] = "Oza_Root";

/// The "sid" of the turn that brings a camera or a light from its own node into the one above.
inline constexpr char kDaeAimSid[] = "aim";

/// How a node is turned that carries a camera, or an infinite or spot light: these look along another axis
/// here than in documents. Null for all other attributes.
const KOzaVector4* DAE_GetPostRotation(const KOzaNodeAttribute* attribute);

/// The axis (0 to 2) of the first, second or third "rotate" element of a rotation order, in a document.
int DAE_GetRotationAxis(ERotationOrder order, int place);

/// The order whose elements stand like that: the position of each axis, or -1 for one without element. These
/// count as standing behind all others. Without any element, it is XYZ.
ERotationOrder ExtrapolateRotationOrder(const int* positions, int count);

} // namespace ozaplugins_200602
