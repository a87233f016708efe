#pragma once

#include "host/api/mtypes.h"

/// The space in which a value is read or written. Only kWorld takes the parents into account.
class MSpace {
public:
    enum Space { kTransform = 1, kObject = 2, kWorld = 4 };
};

struct MVector {
    double x = 0, y = 0, z = 0;

    MVector() = default;
    MVector(double x, double y, double z = 0) : x(x), y(y), z(z) {}

    double& operator[](unsigned i) { return i == 0 ? x : i == 1 ? y : z; }
    double operator[](unsigned i) const { return i == 0 ? x : i == 1 ? y : z; }

    double length() const;
    /// The vector at length one; the zero vector stays.
    MVector normal() const;
    bool isEquivalent(const MVector& other, double tolerance = 1e-10) const;

    friend bool operator==(const MVector&, const MVector&) = default;
};

MVector operator+(const MVector& a, const MVector& b);
MVector operator-(const MVector& a, const MVector& b);
MVector operator-(const MVector& a);
MVector operator*(const MVector& a, double factor);
MVector operator*(double factor, const MVector& a);
/// The dot product.
double operator*(const MVector& a, const MVector& b);
/// The cross product.
MVector operator^(const MVector& a, const MVector& b);

struct MPoint {
    double x = 0, y = 0, z = 0, w = 1;

    MPoint() = default;
    MPoint(double x, double y, double z = 0, double w = 1) : x(x), y(y), z(z), w(w) {}
    explicit MPoint(const MVector& v) : x(v.x), y(v.y), z(v.z) {}

    double& operator[](unsigned i) { return i == 0 ? x : i == 1 ? y : i == 2 ? z : w; }
    double operator[](unsigned i) const { return i == 0 ? x : i == 1 ? y : i == 2 ? z : w; }

    friend bool operator==(const MPoint&, const MPoint&) = default;
};

MVector operator-(const MPoint& a, const MPoint& b);
MPoint operator+(const MPoint& a, const MVector& b);
/// Multiplies x, y and z; the weight stays.
MPoint operator*(const MPoint& a, double factor);
MPoint operator*(double factor, const MPoint& a);

struct MColor {
    float r = 0, g = 0, b = 0, a = 1;

    MColor() = default;
    MColor(float r, float g, float b, float a = 1) : r(r), g(g), b(b), a(a) {}

    friend bool operator==(const MColor&, const MColor&) = default;
};

using MVectorArray = MArray<MVector>;
using MPointArray = MArray<MPoint>;
using MColorArray = MArray<MColor>;

/// Four rows of four values for row vectors: a product a * b applies a first, row 3 is the translation.
struct MMatrix {
    double matrix[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

    MMatrix() = default;
    explicit MMatrix(const double values[4][4]);

    static MMatrix translation(const MVector& offset);
    static MMatrix scaling(const MVector& factors);

    double* operator[](unsigned row) { return matrix[row]; }
    const double* operator[](unsigned row) const { return matrix[row]; }
    double operator()(unsigned row, unsigned column) const { return matrix[row][column]; }

    /// The identity when there is no inverse.
    MMatrix inverse() const;
    double det3x3() const;
    bool isEquivalent(const MMatrix& other, double tolerance = 1e-10) const;

    friend bool operator==(const MMatrix&, const MMatrix&) = default;
};

using MMatrixArray = MArray<MMatrix>;

MMatrix operator*(const MMatrix& a, const MMatrix& b);
MPoint operator*(const MPoint& p, const MMatrix& m);
/// Turns and scales; a vector has no place to move.
MVector operator*(const MVector& v, const MMatrix& m);

struct MQuaternion;

/// Three angles in radians, turned about in the order that the name tells: kXYZ turns about X first.
struct MEulerRotation {
    enum RotationOrder { kXYZ, kYZX, kZXY, kXZY, kYXZ, kZYX };

    double x = 0, y = 0, z = 0;
    RotationOrder order = kXYZ;

    MEulerRotation() = default;
    MEulerRotation(double x, double y, double z, RotationOrder order = kXYZ)
        : x(x), y(y), z(z), order(order) {}
    /// The angles that give the rotation part of a matrix without scale.
    MEulerRotation(const MMatrix& rotation, RotationOrder order);

    MMatrix asMatrix() const;
    MQuaternion asQuaternion() const;
    MVector asVector() const { return {x, y, z}; }
    /// The same orientation in another order.
    MEulerRotation reorder(RotationOrder newOrder) const { return {asMatrix(), newOrder}; }
};

struct MQuaternion {
    double x = 0, y = 0, z = 0, w = 1;

    MQuaternion() = default;
    MQuaternion(double x, double y, double z, double w) : x(x), y(y), z(z), w(w) {}
    explicit MQuaternion(const MMatrix& rotation);

    MMatrix asMatrix() const;
};

/// A matrix seen as scale, then rotation, then translation.
class MTransformationMatrix {
public:
    /// Rotation orders as the transform function set numbers them.
    enum RotationOrder { kInvalid, kXYZ, kYZX, kZXY, kXZY, kYXZ, kZYX };

    MTransformationMatrix() = default;
    explicit MTransformationMatrix(const MMatrix& matrix) : mMatrix(matrix) {}

    MMatrix asMatrix() const { return mMatrix; }

    MVector translation(MSpace::Space space = MSpace::kTransform, MStatus* status = nullptr) const;
    /// Negative in all three when the matrix mirrors.
    MStatus getScale(double scale[3], MSpace::Space space = MSpace::kTransform) const;
    MEulerRotation eulerRotation() const;
    MQuaternion rotation() const;

    /// Adds a rotation: before the present one in transform space, else after it.
    MTransformationMatrix& rotateBy(const MEulerRotation& more, MSpace::Space space,
                                    MStatus* status = nullptr);

private:
    MMatrix mMatrix;
};
