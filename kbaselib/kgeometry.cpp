/*
 * Builds and converts transforms, quaternions and look-at frames with vector algebra, and adds
 * small solvers for triangles, polygons, boxes and joint chains. No state is kept between calls;
 * results leave through the output arguments or the return value. Frames come from cross products
 * taken by the two GetNormal helpers, which answer parallel or zero input with a zero vector that
 * frame builders test before choosing a substitute. The shortest turns all go through
 * SetShortestTurn, which gives a zero quaternion when no single shortest turn exists.
 */
#include "kbaselib/kgeometry.h"

#include "kbaselib/kxmatrix.h"

#include <algorithm>
#include <cmath>

using ozaplugins_200602::KOzaVector4;

namespace ozaplugins_200602_KBaselib {

namespace {

// Of vectors kept in single precision, rounding leaves more.
constexpr double kSingleRoundingRest = 1e-6;

KOzaVector4 GetDifference(const KgeTVector& to, const KgeTVector& from) {
    return {to.x - from.x, to.y - from.y, to.z - from.z, 0};
}

// The direction at right angles to both; zero when they are parallel.
KOzaVector4 GetNormal(const KOzaVector4& a, const KOzaVector4& b) {
    KOzaVector4 normal = a.CrossProduct(b);
    // The length of a cross product is |a| · |b| · sine, so this compares the sine with the
    // rounding rest, whatever the lengths. Written as a negated "greater", it also catches zero
    // vectors (0 > 0 is false) and NaN before Normalize can divide by them.
    if (!(normal.Length() > kRoundingRest * a.Length() * b.Length()))
        return {};
    normal.Normalize();
    return normal;
}

// For a direction alone: X, or what is nearest to it.
KOzaVector4 GetNormal(const KOzaVector4& direction) {
    // X is unusable as a helper when the direction almost coincides with it, so Y steps in there.
    // The two nested products leave the part of the helper at right angles to the direction: (0,
    // 0, 1) gives X, and (1, 0, 0) gives Y. A zero direction gives zero.
    const bool isAlongX = std::abs(direction[0]) > 0.9 * direction.Length();
    const KOzaVector4 near = isAlongX ? KOzaVector4(0, 1, 0, 0) : KOzaVector4(1, 0, 0, 0);
    return GetNormal(direction, GetNormal(near, direction));
}

// Copies x, y and z only, so it serves rows of a matrix and points alike.
void Store(double* target, const KOzaVector4& vector) { std::copy_n(&vector[0], 3, target); }

void SetOutsideRotationToIdentity(KmRow* matrix) {
    for (int i = 0; i < 3; ++i)
        matrix[i][3] = matrix[3][i] = 0;
    matrix[3][3] = 1;
}

void SetShortestTurn(KgeQuaternion& result, const KOzaVector4& from, const KOzaVector4& to,
                     double roundingRest = kRoundingRest) {
    // Axis and scalar are both 2 · |from| · |to| · cos(half angle) times those of the unit
    // quaternion, so no trigonometry is needed and the lengths do not matter. From X to Y the
    // result is (0, 0, 1, 1), a quarter turn of length √2.
    const KOzaVector4 axis = from.CrossProduct(to);
    const double lengths = from.Length() * to.Length(), cosine = from.DotProduct(to);
    Store(result, axis);
    result.w = lengths + cosine;
    // Near opposite directions axis and scalar both shrink to rounding noise that would name a
    // random axis; the exact zero lets callers detect the case by comparison. A from or to of
    // length 0 ends in a zero quaternion as well.
    if (cosine < 0 && axis.Length() <= roundingRest * lengths)
        result = {0, 0, 0, 0};
}

KOzaVector4 ToVector(const KgeVertex& vertex) { return {vertex.x, vertex.y, vertex.z, 0}; }

} // namespace

void KgeSetTRMS(KgeTVector& translation, KgeRMatrix& rotation, KgeSVector& scaling,
                const KgeAMatrix& matrix) {
    // The last argument decides where a mirroring goes: with false it stays in the rotation, with
    // true it moves into the signs of the scale factors.
    KmAtoRS(rotation, scaling, matrix, false);
    std::copy_n(matrix.m[3], 3, &translation.x);
}

void KgeSetRightHandTRMS(KgeTVector& translation, KgeRMatrix& rotation, KgeSVector& scaling,
                         const KgeAMatrix& matrix) {
    KmAtoRS(rotation, scaling, matrix, true);
    std::copy_n(matrix.m[3], 3, &translation.x);
}

void KgeSetTRMS(KgeAMatrix& matrix, const KgeTVector& translation, const KgeRMatrix& rotation,
                const KgeSVector& scaling) {
    KmTRStoA(matrix, translation, rotation, scaling);
}

void KgeSetRM(KgeRMatrix& rotation, const KgeAMatrix& matrix) {
    KgeSVector scaling;
    KmAtoRS(rotation, scaling, matrix, false);
}

void KgeSetRM(KgeAMatrix& matrix, const KgeRMatrix& rotation) {
    // The lengths must be taken before KmRS overwrites the same rows. They carry no sign, so
    // whether the result mirrors depends on the new rotation alone.
    const double lengths[] = {KVNLength(matrix.m[0], 3), KVNLength(matrix.m[1], 3),
                              KVNLength(matrix.m[2], 3)};
    KmRS(matrix, rotation, lengths);
}

bool IsLeftHand(const KgeAMatrix& matrix) { return KmRmirrors(matrix); }

// Row 2 is never read but rebuilt from the other two, so a mirrored input comes back unmirrored.
// With X (2, 0, 0) and Y (1, 1, 0) the rows become (1, 0, 0), (0, 1, 0) and (0, 0, 1).
void Orthogonalize(KgeRMatrix& rotation) {
    KOzaVector4 x(rotation.m[0]), y(rotation.m[1]);
    x.Normalize();
    KOzaVector4 z = GetNormal(x, y);
    if (z.Length() == 0)
        z = GetNormal(x);
    // The product of two unit vectors at right angles already has length 1, so Y needs no
    // normalizing.
    y = z.CrossProduct(x);

    Store(rotation.m[0], x);
    Store(rotation.m[1], y);
    Store(rotation.m[2], z);
}

void KLookAtRoll2Transformation(KgeAMatrix& matrix, const KgeTVector& position, const KgeTVector& target,
                                double roll, const KgeTVector& up) {
    KOzaVector4 x = GetDifference(target, position);
    if (x.Length() == 0)
        x = {1, 0, 0, 0};
    x.Normalize();
    // With x first, z × x below is the part of up at right angles to X, which puts Y on the side
    // of up.
    KOzaVector4 z = GetNormal(x, up);
    if (z.Length() == 0)
        z = GetNormal(x);

    KgeRMatrix frame;
    Store(frame.m[0], x);
    Store(frame.m[1], z.CrossProduct(x));
    Store(frame.m[2], z);

    KgeRMatrix rolled;
    KVNSetXYZRotation(rolled, KgeRVector{roll, 0, 0});
    // The roll is applied first, about the frame's own X, and the frame after it; swapped, it
    // would turn about the world's X. The product also resets row 3, so the position can only be
    // stored afterwards.
    KVNRot44MultRot44(matrix, frame, rolled);
    std::copy_n(&position.x, 3, matrix.m[3]);
}

void KTransformation2LookAtRoll(KgeTVector& target, double* roll, KgeTVector& position,
                                const KgeAMatrix& matrix) {
    for (int i = 0; i < 3; ++i) {
        position[i] = matrix.m[3][i];
        target[i] = matrix.m[3][i] + matrix.m[0][i];
    }
    KgeRVector angles;
    KVNGetXYZRotation(angles, matrix);
    *roll = angles.x;
}

double ComputeAxisRM(KgeRMatrix& rotation, const KgeTVector& axis, const KgeTVector& up) {
    KOzaVector4 x(axis);
    const double length = x.Length();
    x.Normalize();

    // Here up comes first, unlike in KLookAtRoll2Transformation, so that x × y, the Z axis, falls
    // on the side of up.
    const KOzaVector4 y = GetNormal(up, x);
    if (y.Length() == 0) {
        rotation = KgeRMatrix();
        return length;
    }
    Store(rotation.m[0], x);
    Store(rotation.m[1], y);
    Store(rotation.m[2], x.CrossProduct(y));
    return length;
}

void ThreePointsTransform(KgeAMatrix& matrix, double& doubleArea, double& sine, const KgeTVector& a,
                          const KgeTVector& b, const KgeTVector& c) {
    for (int i = 0; i < 3; ++i)
        matrix.m[3][i] = (a[i] + b[i] + c[i]) / 3;

    const KOzaVector4 toB = GetDifference(b, a), toC = GetDifference(c, a);
    const KOzaVector4 normal = GetNormal(toB, toC);
    doubleArea = toB.CrossProduct(toC).Length();
    // Leaving here also avoids dividing by a side of length 0. The area keeps its computed value,
    // which may be a tiny rest rather than exactly 0.
    if (normal.Length() == 0) {
        sine = 0;
        for (int i = 0; i < 3; ++i)
            std::copy_n(KgeRMatrix().m[i], 3, matrix.m[i]);
        return;
    }
    sine = doubleArea / toB.Length() / toC.Length();

    // Y ends up along toB + toC, from a towards the middle of the side bc. For a (0, 0, 0), b (2,
    // 0, 0) and c (0, 2, 0), X is (0, 0, 1), Y is about (0.71, 0.71, 0), the double area is 4 and
    // the sine is 1. Column 3 of the matrix is not written.
    KOzaVector4 side = normal.CrossProduct(toB + toC);
    side.Normalize();
    Store(matrix.m[0], normal);
    Store(matrix.m[1], side.CrossProduct(normal));
    Store(matrix.m[2], side);
}

void GetRToH(KgeRMatrix& rotation, const KgeTVector& pivot, const KgeTVector& end, double height) {
    KgeQuaternion turn;
    const KOzaVector4 segment = GetDifference(end, pivot);
    if (segment.SquareLength() > 0) {
        const double horizontal[] = {segment[0], 0, segment[2]};
        double direction[] = {1, 0, 0};
        KVNNormalize(direction, horizontal, 3);

        // Out of reach, the segment points straight up or down.
        const double drop = height - pivot.y;
        // Pythagoras gives the horizontal distance left at the wanted height, in the compass
        // direction the segment already has. A segment of length 5 with a drop of 3 aims at 4
        // across and 3 up. With a drop of 9 the root is held at 0 and the aim is vertical.
        const double reach = std::sqrt(std::max(0.0, segment.SquareLength() - drop * drop));
        SetShortestTurn(turn, segment, {reach * direction[0], drop, reach * direction[2], 0});

        // An upright segment to the other side.
        if (turn == KgeQuaternion{0, 0, 0, 0})
            turn = KgeHalfTurn(segment);
    }
    KmQtoR(rotation, turn);
}

KgeQuaternion KgeHalfTurn(const KgeTVector& direction) {
    const KOzaVector4 axis = GetNormal(direction);
    // A scalar of 0 is the cosine of 90 degrees, half of the 180 degree turn. A zero direction has
    // no normal and gives a zero quaternion.
    return {axis[0], axis[1], axis[2], 0};
}

void GetQuaternionFromPositionToPosition(KgeQuaternion& result, const KgeTVector& from,
                                         const KgeTVector& to) {
    SetShortestTurn(result, from, to);
}

void GetQuaternionFromPositionToPosition(KgeQuaternion& result, const KgeVertex& from, const KgeVertex& to) {
    // The coarser threshold is needed because opposite directions rounded to single precision miss
    // being parallel by more than kRoundingRest allows.
    SetShortestTurn(result, ToVector(from), ToVector(to), kSingleRoundingRest);
}

void GetQuaternionFromPositionToPosition(KgeQuaternion& result, const KgeTVector& origin,
                                         const KgeTVector& from, const KgeTVector& to) {
    SetShortestTurn(result, GetDifference(from, origin), GetDifference(to, origin));
}

void GetQuaternionFromPositionToPositionFromUnitVector(KgeQuaternion& result, const KgeVertex& from,
                                                       const KgeVertex& to) {
    GetQuaternionFromPositionToPosition(result, from, to);
}

void KgeSetQuaternion(KgeQuaternion& result, const KgeTVector& direction) {
    SetShortestTurn(result, {1, 0, 0, 0}, direction);
}

void QuaternionFromAngularDisplacement(KgeQuaternion& result, const KgeTVector& axis, double angle) {
    const auto [sine, cosine] = KmSinCos(angle / 2);
    // The vector part takes the length of the axis, so an axis that is not of length 1 would
    // change the angle as well. A quarter turn about Z gives about (0, 0, 0.71, 0.71).
    result = {axis.x * sine, axis.y * sine, axis.z * sine, cosine};
}

void ConstraintQuaternion(KgeQuaternion& quaternion, double limit) {
    // No rotation turns further than half a turn, so a larger limit is none.
    const double cosine = KmCos(std::min(limit, 180.0) / 2 * kDegreesToRadians);
    const double square = KVNDot(quaternion, quaternion, 4);
    const double scalarSquare = quaternion.w * quaternion.w;
    // Squares make this independent of the quaternion's length and sign; a smaller squared cosine
    // means a wider turn. A zero quaternion yields NaN, fails the comparison and returns
    // unchanged.
    if (!(cosine * cosine > scalarSquare / square))
        return;

    // Reaching this line means the vector part is not 0, so the division holds. It is rescaled to
    // the sine of half the limit: (1, 0, 0, 1), a quarter turn, limited to 60 degrees has a factor
    // of 0.5 and becomes about (0.5, 0, 0, 0.87).
    const double factor = std::sqrt((1 - cosine * cosine) / (square - scalarSquare));
    quaternion = {quaternion.x * factor, quaternion.y * factor, quaternion.z * factor,
                  quaternion.w > 0 ? cosine : -cosine};
}

void ProjectQuaternionOnAxis(KgeQuaternion& result, const KgeTVector& axis, const KgeQuaternion& quaternion) {
    const double along = KVNDot(quaternion, axis, 3);
    // The scalar is whatever brings the length to 1. Rounding can push along slightly past 1, and
    // the maximum keeps the root from becoming NaN.
    result = {axis.x * along, axis.y * along, axis.z * along, std::sqrt(std::max(0.0, 1 - along * along))};
}

void KgeLinearInterpolation(KgeTVector& result, const KgeTVector& from, const KgeTVector& to, double ratio) {
    ratio = std::clamp(ratio, 0.0, 1.0);
    for (int i = 0; i < 3; ++i)
        result[i] = from[i] * (1 - ratio) + to[i] * ratio;
}

void KgeLinearInterpolation(KgeRMatrix& result, const KgeRMatrix& from, const KgeRMatrix& to, double ratio) {
    // At and beyond the ends the matrix is copied, so it returns exactly, without a detour through
    // quaternions.
    if (ratio <= 0 || ratio >= 1) {
        const KgeRMatrix end = ratio <= 0 ? from : to;
        for (int i = 0; i < 3; ++i)
            std::copy_n(end.m[i], 3, result.m[i]);
        return;
    }
    KgeQuaternion a, b;
    KmRtoQ(a, from);
    KmRtoQ(b, to);

    // Of the two quaternions of the first rotation, the one on the side of the second gives the shorter way.
    const double fromRatio = KVNDot(a, b, 4) < 0 ? ratio - 1 : 1 - ratio;
    for (int i = 0; i < 4; ++i)
        a[i] = a[i] * fromRatio + b[i] * ratio;
    KmQtoR(result, a);
}

void KgeRotateScaleAprox(KgeSVector& result, const KgeRMatrix& rotation, const KgeSVector& scaling) {
    KgeRMatrix scale;
    KmRS(scale, scale, scaling);
    KgeRMatrix rotatedScale;
    // The inner product is written to rotatedScale and read from there by the outer call.
    KmRiR(rotatedScale, rotation, KmRR(rotatedScale, scale, rotation));
    // The rotation part is not wanted; scale merely gives it a place to go.
    KmAtoRS(scale, result, rotatedScale, true);
}

void KVNRot44MultRot44(KmRow* result, const KmRow* a, const KmRow* b) {
    KmRR(result, a, b);
    SetOutsideRotationToIdentity(result);
}

void KVNSetXYZRotation(KmRow* result, const double* angles) {
    KmXYZtoR(result, angles[0], angles[1], angles[2]);
    SetOutsideRotationToIdentity(result);
}

void KVNGetXYZRotation(double* angles, const KmRow* rotation) { KmRtoVXYZ(angles, rotation); }

double TriangleBaseAngle(double a, double b, double c) {
    // The law of cosines: sides 5, 3 and 4 give (9 + 16 - 25) / 24 = 0, a right angle. An a of 9
    // is cut to 7 and gives -1, a straight angle. The clamp catches an a that is too short, which
    // would exceed 1, and rounding. Neither b nor c may be 0.
    const double opposite = std::min(a, b + c);
    return KmAcos(std::clamp((b * b + c * c - opposite * opposite) / (2 * b * c), -1.0, 1.0));
}

int KTriangulation(int* corners, int count) {
    if (count < 3)
        return 0;

    int* end = corners;
    const auto write = [&end](int a, int b, int c) {
        *end++ = a;
        *end++ = b;
        *end++ = c;
    };

    // Triangles are cut off from both ends of the remaining corners in turn.
    write(0, 1, 2);
    int left = 2, right = 0;
    // Left and right are the ends of the last cut, and first to last are the corners still unused.
    // Six corners give 0 1 2, 2 3 0, 0 3 5 and 3 4 5; the second write is skipped when a single
    // corner remains. The caller's array needs room for 3 · (count - 2) numbers.
    for (int first = 3, last = count - 1; first <= last; ++first, --last) {
        write(left, first, right);
        if (first < last)
            write(right, first, last);
        left = first;
        right = last;
    }
    return static_cast<int>(end - corners);
}

void KFitBoxInBox(double width, double height, double outerX, double outerY, double outerWidth,
                  double outerHeight, bool centre, bool fit, bool keepRatio, bool fill, bool, double& x,
                  double& y, double& fittedWidth, double& fittedHeight) {
    fittedWidth = fit ? outerWidth : width;
    fittedHeight = fit ? outerHeight : height;
    if (fit && keepRatio) {
        const double ratio = width / height, outerRatio = outerWidth / outerHeight;
        // Fitting follows the side that hits the outer box first, filling the side that reaches it
        // last. A box of 200 by 100 in one of 100 by 100 is fitted by width to 100 by 50, but
        // filled by height at 200 by 100, where centring puts x 50 before the outer edge.
        const bool scaleByWidth = fill ? outerRatio > ratio : ratio > outerRatio;
        const double scale = scaleByWidth ? outerWidth / width : outerHeight / height;
        fittedWidth = width * scale;
        fittedHeight = height * scale;
    }
    x = centre ? outerX + (outerWidth - fittedWidth) / 2 : outerX;
    y = centre ? outerY + (outerHeight - fittedHeight) / 2 : outerY;
}

void IKSolve(KgeTVector* chain, int count, double reference, const KgeTVector& target, int iterations) {
    for (int iteration = 0; iteration < iterations; ++iteration)
        for (int joint = count - 2; joint >= 0; --joint) {
            const KOzaVector4 toEnd = GetDifference(chain[count - 1], chain[joint]);
            const KOzaVector4 toTarget = GetDifference(target, chain[joint]);

            KgeQuaternion turn;
            SetShortestTurn(turn, toEnd, toTarget);
            // Shrinking only the vector part scales the tangent of the half angle. At half the
            // reference length the factor is 0.25, so a turn of 90 degrees becomes about 28. The
            // reference should not be shorter than the chain's reach, or the factor exceeds 1.
            const double damping = toEnd.SquareLength() / (reference * reference);
            turn = {turn.x * damping, turn.y * damping, turn.z * damping, turn.w};

            ozaplugins_200602::KOzaXMatrix rotation;
            rotation.SetTQS(KOzaVector4(), {turn.x, turn.y, turn.z, turn.w}, {1, 1, 1, 0});
            // Everything beyond the joint turns rigidly about it, which keeps the distances
            // between neighbouring joints.
            for (int moved = joint + 1; moved < count; ++moved) {
                const KOzaVector4 arm = GetDifference(chain[moved], chain[joint]);
                Store(chain[moved], KOzaVector4(chain[joint]) + rotation.MultT(arm));
            }
        }
}

} // namespace ozaplugins_200602_KBaselib
