#pragma once

#include "kbaselib/ktrigonometry.h"

#include <concepts>
#include <cstddef>

/// The arithmetic of transforms, on plain arrays of doubles.
///
/// A matrix is four rows of four doubles. A point is a row vector and transforms as p · M: rows 0 to 2 are
/// the images of the X, Y and Z axes, row 3 is the translation, column 3 is (0, 0, 0, 1). Euler angles are in
/// degrees; in the order XYZ, X is applied first. A quaternion is x, y, z, w.
///
/// The functions are named after what they work on: A an affine matrix, R a rotation (the 3x3 part), M a full
/// matrix, Q a quaternion, S a scaling, V Euler angles, i an inverse, "to" a conversion. Each takes its
/// output first and returns it; the output may be an input too. R functions write the 3x3 part only, A
/// functions the 3x4 part (the translation included), and the rest of the output stays as it was. In a
/// product (A, B), B is applied first.
namespace ozaplugins_200602_KBaselib {

using KmRow = double[4];

/// Lets a value be passed where a pointer to what it holds is taken, and nowhere else: with plain
/// conversions, the difference of two matrices or the comparison of unlike vectors would compile, and use
/// their addresses.
#define K_PASSED_AS(type, place)                                                                             \
    template <std::same_as<type*> Pointer> operator Pointer() { return place; }                              \
    template <std::same_as<const type*> Pointer> operator Pointer() const { return place; }

/// Sixteen doubles, the identity at first; what of them has a meaning is told by the types below.
struct KgeRows {
    double m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

    KmRow& operator[](int row) { return m[row]; }
    const KmRow& operator[](int row) const { return m[row]; }
    K_PASSED_AS(KmRow, m)
    bool operator==(const KgeRows&) const = default;
};

/// An affine matrix.
struct KgeAMatrix : KgeRows {};

/// A rotation: only the 3x3 part has a meaning.
struct KgeRMatrix : KgeRows {};

/// A scaling, in any frame: only the 3x3 part has a meaning.
struct KgeSMatrix : KgeRows {};

/// The types below are passed as their doubles, and compare exactly.
#define KGE_AS_DOUBLES(type)                                                                                 \
    K_PASSED_AS(double, GetDoubles())                                                                        \
    double& operator[](std::ptrdiff_t index) { return GetDoubles()[index]; }                                 \
    const double& operator[](std::ptrdiff_t index) const { return GetDoubles()[index]; }                     \
    double* GetDoubles() { return reinterpret_cast<double*>(this); }                                         \
    const double* GetDoubles() const { return reinterpret_cast<const double*>(this); }                       \
    bool operator==(const type&) const = default;

/// A translation or position; nothing here reads or writes w.
struct KgeTVector {
    double x = 0, y = 0, z = 0, w = 1;

    KGE_AS_DOUBLES(KgeTVector)
};

/// Euler angles in degrees.
struct KgeRVector {
    double x = 0, y = 0, z = 0;

    KGE_AS_DOUBLES(KgeRVector)
};

/// A scale factor for each axis.
struct KgeSVector {
    double x = 1, y = 1, z = 1;

    KGE_AS_DOUBLES(KgeSVector)
};

struct KgeQuaternion {
    double x = 0, y = 0, z = 0, w = 1;

    KGE_AS_DOUBLES(KgeQuaternion)
};

/// A colour; a stays 1.
struct KgeRGBVector {
    double r = 0, g = 0, b = 0, a = 1;

    KGE_AS_DOUBLES(KgeRGBVector)
};

/// A colour with its opacity.
struct KgeRGBAVector {
    double r = 0, g = 0, b = 0, a = 0;

    KGE_AS_DOUBLES(KgeRGBAVector)
};

#undef KGE_AS_DOUBLES

struct KgeVertex {
    float x = 0, y = 0, z = 0;
};

/// What a vector of the SDK converts to and from.
template <typename T>
concept KgeVector = std::same_as<T, KgeTVector> || std::same_as<T, KgeRVector> || std::same_as<T, KgeSVector>;

constexpr double kDegreesToRadians = 0.017453292519943295;
constexpr double kRadiansToDegrees = 57.29577951308232;

/// What rounding leaves of nothing: a length, an area or a volume is none when it is no larger than this part
/// of what the lengths that it comes from would allow.
constexpr double kRoundingRest = 1e-12;

// Vectors of any number of doubles.

double KVNDot(const double* a, const double* b, int count);
double KVNLength(const double* vector, int count);

void KVNAdd(double* result, const double* a, const double* b, int count);
void KVNScale(double* result, const double* source, double factor, int count);

/// Scales to length 1; a source of length 0 leaves the result untouched.
void KVNNormalize(double* result, const double* source, int count);

/// Whether no two components are further apart than 1e-6.
bool KVNIsNear(const double* a, const double* b, int count);

/// The cross product of two vectors of three doubles.
double* KVNCross(double* result, const double* a, const double* b);

// Products, inverses and copies.

KmRow* KmAA(KmRow* result, const KmRow* a, const KmRow* b);
KmRow* KmRR(KmRow* result, const KmRow* a, const KmRow* b);
KmRow* KmMM(KmRow* result, const KmRow* a, const KmRow* b);

/// b, then the inverse of a.
KmRow* KmAiA(KmRow* result, const KmRow* a, const KmRow* b);
KmRow* KmRiR(KmRow* result, const KmRow* a, const KmRow* b);

/// The scaling first, then the rotation: row i of a times scaling[i].
KmRow* KmRS(KmRow* result, const KmRow* a, const double* scaling);

/// The inverse of a matrix whose first three rows are at right angles. An axis scaled to 0 stays 0.
KmRow* KmAi(KmRow* result, const KmRow* a);
KmRow* KmRi(KmRow* result, const KmRow* a);

/// The transpose of the whole matrix.
KmRow* KmMt(KmRow* result, const KmRow* m);
KmRow* KmMset(KmRow* result, const KmRow* m);

/// The determinant of the 3x3 part.
double KmRdet(const KmRow* m);

/// Whether the 3x3 part mirrors, which a flattened one does not.
bool KmRmirrors(const KmRow* m);

/// Takes the 3x3 part of a matrix apart into its scaling (the lengths of its rows) and the rotation left
/// over. An axis scaled to 0 gets the direction at right angles to the other two. When properRotation is set,
/// a mirrored matrix has three negative factors; otherwise the mirroring stays in the rotation.
void KmAtoRS(KmRow* rotation, double* scaling, const KmRow* a, bool properRotation);

/// Puts an affine matrix together from a translation, a rotation and a scaling.
KmRow* KmTRStoA(KmRow* result, const double* translation, const KmRow* rotation, const double* scaling);

// Rotations as Euler angles, matrices and quaternions.

/// The first, second and third axis (0 X, 1 Y, 2 Z) of the rotation orders XYZ (0), XZY (2), YZX (4), YXZ
/// (6), ZXY (8) and ZYX (10). Each order plus 1 is the form that repeats its first axis in place of the
/// third.
constexpr int KmEulerAxis[12][3] = {{0, 1, 2}, {0, 1, 2}, {0, 2, 1}, {0, 2, 1}, {1, 2, 0}, {1, 2, 0},
                                    {1, 0, 2}, {1, 0, 2}, {2, 0, 1}, {2, 0, 1}, {2, 1, 0}, {2, 1, 0}};

KmRow* KmXYZtoR(KmRow* result, double x, double y, double z);

/// A Y angle within 0.081 degree of ±90 becomes ±90, Z becomes 0, and X carries the whole turn about both.
double* KmRtoVXYZ(double* angles, const KmRow* rotation);

/// The angles are those about the first, second and third axis of the order (0 to 11).
KmRow* KmIJKtoR(KmRow* result, double first, double second, double third, int order);
double* KmRtoVord(double* angles, const KmRow* rotation, int order);

/// The quaternion may have any length; that of length 0 stands for no rotation.
KmRow* KmQtoR(KmRow* result, const double* quaternion);

/// Of the two quaternions of a rotation, the one whose w is positive; for a half turn, whose w is 0, the one
/// whose first component other than 0 is.
double* KmRtoQ(double* result, const KmRow* rotation);

/// The Hamilton product p ⊗ q: q's rotation first, then p's.
double* KmQQ(double* result, const double* p, const double* q);

/// The quaternion of spherical XYZ angles (a twist about X, then the swing that Y and Z describe together).
double* KmVtoQspherical(double* result, const double* angles);

/// One rotation order: an order value of KmEulerAxis, or 12 for spherical XYZ. Any other value counts as XYZ.
struct KKVRotationOrder {
    int mOrder = 0;

    KKVRotationOrder() = default;
    KKVRotationOrder(int order) : mOrder(order) {}

    /// Angles are always stored as x, y, z, whatever their order of application.
    void V2M(KmRow* rotation, const double* angles) const;
    void M2V(double* angles, const KmRow* rotation) const;
};

} // namespace ozaplugins_200602_KBaselib
