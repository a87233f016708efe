#pragma once

#include "kbaselib/kgematrix.h"

/// Builds, takes apart and adjusts transforms.
///
/// Conventions are those of kgematrix.h: row vectors, angles in degrees unless a line says otherwise. Outputs
/// come first. Of a KgeTVector only x, y and z are read and written.
namespace ozaplugins_200602_KBaselib {

// Translation, rotation and scaling of an affine matrix. An axis scaled to 0 reads as a direction at right
// angles to the other two.

/// The scale factors are never negative: a mirrored matrix leaves a mirroring in rotation.
void KgeSetTRMS(KgeTVector& translation, KgeRMatrix& rotation, KgeSVector& scaling, const KgeAMatrix& matrix);

/// A mirrored matrix has three negative scale factors, so rotation is always one.
void KgeSetRightHandTRMS(KgeTVector& translation, KgeRMatrix& rotation, KgeSVector& scaling,
                         const KgeAMatrix& matrix);

void KgeSetTRMS(KgeAMatrix& matrix, const KgeTVector& translation, const KgeRMatrix& rotation,
                const KgeSVector& scaling);

/// Reads the rotation; a mirroring stays in it.
void KgeSetRM(KgeRMatrix& rotation, const KgeAMatrix& matrix);

/// Replaces the rotation and keeps the scaling and the translation.
void KgeSetRM(KgeAMatrix& matrix, const KgeRMatrix& rotation);

/// Whether the matrix mirrors.
bool IsLeftHand(const KgeAMatrix& matrix);

/// Makes the axes orthonormal; X keeps its direction, Y its side. An X of length 0 leaves no axes.
void Orthogonalize(KgeRMatrix& rotation);

// Frames.

/// A frame at position with X towards target and Y on the side of up, rolled about X. Y may be any axis at
/// right angles when the target stands straight above or below; a target at the position counts as lying
/// along X.
void KLookAtRoll2Transformation(KgeAMatrix& matrix, const KgeTVector& position, const KgeTVector& target,
                                double roll, const KgeTVector& up);

/// The target is one unit of X away from the position; roll is the X angle of the matrix, which is the roll
/// that it was built with when it looks along the horizon and up was Y.
void KTransformation2LookAtRoll(KgeTVector& target, double* roll, KgeTVector& position,
                                const KgeAMatrix& matrix);

/// A frame with X along axis and Z on the side of up; the identity when axis is zero or parallel to up.
/// Returns the length of axis.
double ComputeAxisRM(KgeRMatrix& rotation, const KgeTVector& axis, const KgeTVector& up);

/// The frame of a triangle, at its centroid: X is the normal, Y halves the angle at a. Also gives twice the
/// area and the sine of the angle at a. A triangle without area has no rotation.
void ThreePointsTransform(KgeAMatrix& matrix, double& doubleArea, double& sine, const KgeTVector& a,
                          const KgeTVector& b, const KgeTVector& c);

/// The rotation about pivot that brings end to the height (Y) given, or as near to it as its distance allows.
void GetRToH(KgeRMatrix& rotation, const KgeTVector& pivot, const KgeTVector& end, double height);

// Quaternions. They are not normalised; KmQtoR accepts them as they are.

/// Half a turn about an axis at right angles to the direction, which takes it to the other side.
KgeQuaternion KgeHalfTurn(const KgeTVector& direction);

/// The shortest turn from one direction to the other. Opposite directions, for which any half turn would do,
/// give a zero quaternion.
void GetQuaternionFromPositionToPosition(KgeQuaternion& result, const KgeTVector& from, const KgeTVector& to);
void GetQuaternionFromPositionToPosition(KgeQuaternion& result, const KgeVertex& from, const KgeVertex& to);

/// The same for the directions from origin to each point.
void GetQuaternionFromPositionToPosition(KgeQuaternion& result, const KgeTVector& origin,
                                         const KgeTVector& from, const KgeTVector& to);

/// The same for directions of length 1.
void GetQuaternionFromPositionToPositionFromUnitVector(KgeQuaternion& result, const KgeVertex& from,
                                                       const KgeVertex& to);

/// Turns the X axis onto a direction of length 1.
void KgeSetQuaternion(KgeQuaternion& result, const KgeTVector& direction);

/// The angle is in radians, the axis of length 1.
void QuaternionFromAngularDisplacement(KgeQuaternion& result, const KgeTVector& axis, double angle);

/// Limits the angle of a rotation; a rotation that had to be limited comes back with length 1.
void ConstraintQuaternion(KgeQuaternion& quaternion, double limit);

/// The part of a rotation that turns about the axis; both are of length 1.
void ProjectQuaternionOnAxis(KgeQuaternion& result, const KgeTVector& axis, const KgeQuaternion& quaternion);

// Interpolation: from at a ratio of 0 and below, to at 1 and above.

void KgeLinearInterpolation(KgeTVector& result, const KgeTVector& from, const KgeTVector& to, double ratio);
void KgeLinearInterpolation(KgeRMatrix& result, const KgeRMatrix& from, const KgeRMatrix& to, double ratio);

/// The scaling along the axes that comes nearest to one applied in a rotated frame: exact when the rotation
/// takes axes to axes, else without the shear that this would need.
void KgeRotateScaleAprox(KgeSVector& result, const KgeRMatrix& rotation, const KgeSVector& scaling);

// Rotations whose output also gets the identity's row 3 and column 3.

/// As KmRR: b first, then a.
void KVNRot44MultRot44(KmRow* result, const KmRow* a, const KmRow* b);
void KVNSetXYZRotation(KmRow* result, const double* angles);
void KVNGetXYZRotation(double* angles, const KmRow* rotation);

// Triangles, polygons and boxes.

/// The angle in radians between the sides b and c of a triangle. An a that is too long counts as b + c.
double TriangleBaseAngle(double a, double b, double c);

/// Splits a polygon of count corners into triangles and writes three corner numbers for each. Returns how
/// many numbers it wrote: 3 · (count - 2), or none for fewer than three corners. Where corners look inward,
/// the triangles cover too much; see KPolygonSplitter.
int KTriangulation(int* corners, int count);

/// Places a box of the given size in an outer one, centred or at its corner. With fit set it is stretched to
/// the outer box; with keepRatio too it is enlarged or reduced until it just fits, or, with fill, until it
/// just covers the outer box. The last flag has no effect.
void KFitBoxInBox(double width, double height, double outerX, double outerY, double outerWidth,
                  double outerHeight, bool centre, bool fit, bool keepRatio, bool fill, bool unused,
                  double& x, double& y, double& fittedWidth, double& fittedHeight);

/// Bends a chain of count joints so that its last one approaches the target. A joint turns less the nearer it
/// is to the end of the chain, compared to the reference length, which must be positive.
void IKSolve(KgeTVector* chain, int count, double reference, const KgeTVector& target, int iterations);

} // namespace ozaplugins_200602_KBaselib
