#include "host/api/mmath.h"
#include "host/record.h"
#include "host/script.h"

#include <cmath>
#include <cstring>
#include <utility>

MString& MString::operator+=(const MString& text) {
    mText += text.mText;
    return *this;
}

MString& MString::operator+=(const char* text) {
    mText += text ? text : "";
    return *this;
}

MString& MString::operator+=(int number) {
    mText += std::to_string(number);
    return *this;
}

MString& MString::operator+=(double number) {
    mText += tavo::NumberText(number);
    return *this;
}

MString MStatus::errorString() const {
    if (mText.length())
        return mText;
    switch (mCode) {
    case kSuccess:
        return "Success";
    case kNameTaken:
        return "The name is taken";
    case kNotAllowed:
        return "The host does not allow this";
    case kNotFound:
        return "Not found";
    default:
        return "The operation failed";
    }
}

void MStatus::perror(const char* text) const {
    tavo::Print(std::string(text ? text : "") + ": " + errorString().asChar());
}

double MVector::length() const { return std::sqrt(x * x + y * y + z * z); }

MVector MVector::normal() const {
    const double size = length();
    return size > 0 ? *this * (1 / size) : *this;
}

bool MVector::isEquivalent(const MVector& other, double tolerance) const {
    return std::abs(x - other.x) <= tolerance && std::abs(y - other.y) <= tolerance &&
           std::abs(z - other.z) <= tolerance;
}

MVector operator+(const MVector& a, const MVector& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }

MVector operator-(const MVector& a, const MVector& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }

MVector operator-(const MVector& a) { return {-a.x, -a.y, -a.z}; }

MVector operator*(const MVector& a, double factor) { return {a.x * factor, a.y * factor, a.z * factor}; }

MVector operator*(double factor, const MVector& a) { return a * factor; }

double operator*(const MVector& a, const MVector& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }

MVector operator^(const MVector& a, const MVector& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

MVector operator-(const MPoint& a, const MPoint& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }

MPoint operator+(const MPoint& a, const MVector& b) { return {a.x + b.x, a.y + b.y, a.z + b.z, a.w}; }

MPoint operator*(const MPoint& a, double factor) { return {a.x * factor, a.y * factor, a.z * factor, a.w}; }

MPoint operator*(double factor, const MPoint& a) { return a * factor; }

MMatrix::MMatrix(const double values[4][4]) { std::memcpy(matrix, values, sizeof(matrix)); }

MMatrix MMatrix::translation(const MVector& offset) {
    MMatrix result;
    for (unsigned i = 0; i < 3; i++)
        result[3][i] = offset[i];
    return result;
}

MMatrix MMatrix::scaling(const MVector& factors) {
    MMatrix result;
    for (unsigned i = 0; i < 3; i++)
        result[i][i] = factors[i];
    return result;
}

double MMatrix::det3x3() const {
    const MVector x(matrix[0][0], matrix[0][1], matrix[0][2]);
    const MVector y(matrix[1][0], matrix[1][1], matrix[1][2]);
    const MVector z(matrix[2][0], matrix[2][1], matrix[2][2]);
    return (x ^ y) * z;
}

MMatrix MMatrix::inverse() const {
    // Elimination with the largest pivot of each column.
    MMatrix left = *this;
    MMatrix right;
    for (unsigned column = 0; column < 4; column++) {
        unsigned best = column;
        for (unsigned row = column + 1; row < 4; row++)
            if (std::abs(left[row][column]) > std::abs(left[best][column]))
                best = row;
        if (left[best][column] == 0)
            return {};
        std::swap(left.matrix[best], left.matrix[column]);
        std::swap(right.matrix[best], right.matrix[column]);

        const double pivot = left[column][column];
        for (unsigned i = 0; i < 4; i++) {
            left[column][i] /= pivot;
            right[column][i] /= pivot;
        }
        for (unsigned row = 0; row < 4; row++) {
            const double factor = left[row][column];
            for (unsigned i = 0; row != column && i < 4; i++) {
                left[row][i] -= factor * left[column][i];
                right[row][i] -= factor * right[column][i];
            }
        }
    }
    return right;
}

bool MMatrix::isEquivalent(const MMatrix& other, double tolerance) const {
    for (unsigned row = 0; row < 4; row++)
        for (unsigned column = 0; column < 4; column++)
            if (!(std::abs(matrix[row][column] - other(row, column)) <= tolerance))
                return false;
    return true;
}

MMatrix operator*(const MMatrix& a, const MMatrix& b) {
    MMatrix product;
    for (unsigned row = 0; row < 4; row++)
        for (unsigned column = 0; column < 4; column++) {
            product[row][column] = 0;
            for (unsigned i = 0; i < 4; i++)
                product[row][column] += a(row, i) * b(i, column);
        }
    return product;
}

MPoint operator*(const MPoint& p, const MMatrix& m) {
    MPoint result;
    for (unsigned i = 0; i < 4; i++)
        result[i] = p.x * m(0, i) + p.y * m(1, i) + p.z * m(2, i) + p.w * m(3, i);
    return result;
}

MVector operator*(const MVector& v, const MMatrix& m) {
    MVector result;
    for (unsigned i = 0; i < 3; i++)
        result[i] = v.x * m(0, i) + v.y * m(1, i) + v.z * m(2, i);
    return result;
}

namespace {

/// The axes of each order, the first turned about first.
const unsigned kAxes[6][3] = {{0, 1, 2}, {1, 2, 0}, {2, 0, 1}, {0, 2, 1}, {1, 0, 2}, {2, 1, 0}};

MMatrix TurnAbout(unsigned axis, double angle) {
    const unsigned next = (axis + 1) % 3;
    const unsigned last = (axis + 2) % 3;
    MMatrix turn;
    turn[next][next] = turn[last][last] = std::cos(angle);
    turn[next][last] = std::sin(angle);
    turn[last][next] = -std::sin(angle);
    return turn;
}

} // namespace

MMatrix MEulerRotation::asMatrix() const {
    const auto& axes = kAxes[order];
    const MVector angles = asVector();
    return TurnAbout(axes[0], angles[axes[0]]) * TurnAbout(axes[1], angles[axes[1]]) *
           TurnAbout(axes[2], angles[axes[2]]);
}

MEulerRotation::MEulerRotation(const MMatrix& m, RotationOrder order) : order(order) {
    // With axes i, j, k turned about in this order, the first row of the product names the second angle.
    const unsigned i = kAxes[order][0], j = kAxes[order][1], k = kAxes[order][2];
    const double sign = (i + 1) % 3 == j ? 1 : -1;
    MVector angles;
    const double cosine = std::hypot(m(i, i), m(i, j));
    angles[j] = std::atan2(-sign * m(i, k), cosine);
    if (cosine > 1e-9) {
        angles[i] = std::atan2(sign * m(j, k), m(k, k));
        angles[k] = std::atan2(sign * m(i, j), m(i, i));
    } else {
        // The first and last axes coincide: the first one turns for both.
        angles[i] = std::atan2(-sign * m(k, j), m(j, j));
    }
    x = angles.x;
    y = angles.y;
    z = angles.z;
}

MQuaternion MEulerRotation::asQuaternion() const { return MQuaternion(asMatrix()); }

MQuaternion::MQuaternion(const MMatrix& m) {
    // Start from the largest part; the others follow from sums and differences across the diagonal.
    const double trace = m(0, 0) + m(1, 1) + m(2, 2);
    double parts[4];
    if (trace > 0) {
        const double s = std::sqrt(trace + 1) * 2;
        parts[3] = s / 4;
        for (unsigned i = 0; i < 3; i++)
            parts[i] = (m((i + 1) % 3, (i + 2) % 3) - m((i + 2) % 3, (i + 1) % 3)) / s;
    } else {
        unsigned i = m(1, 1) > m(0, 0) ? 1 : 0;
        if (m(2, 2) > m(i, i))
            i = 2;
        const unsigned j = (i + 1) % 3, k = (i + 2) % 3;
        const double s = std::sqrt(1 + m(i, i) - m(j, j) - m(k, k)) * 2;
        parts[i] = s / 4;
        parts[j] = (m(i, j) + m(j, i)) / s;
        parts[k] = (m(i, k) + m(k, i)) / s;
        parts[3] = (m(j, k) - m(k, j)) / s;
    }
    x = parts[0];
    y = parts[1];
    z = parts[2];
    w = parts[3];
}

MMatrix MQuaternion::asMatrix() const {
    const double size = x * x + y * y + z * z + w * w;
    const double s = size > 0 ? 2 / size : 0;
    const double values[4][4] = {
        {1 - s * (y * y + z * z), s * (x * y + z * w), s * (x * z - y * w), 0},
        {s * (x * y - z * w), 1 - s * (x * x + z * z), s * (y * z + x * w), 0},
        {s * (x * z + y * w), s * (y * z - x * w), 1 - s * (x * x + y * y), 0},
        {0, 0, 0, 1},
    };
    return MMatrix(values);
}

MVector MTransformationMatrix::translation(MSpace::Space, MStatus* status) const {
    if (status)
        *status = MStatus::kSuccess;
    return {mMatrix(3, 0), mMatrix(3, 1), mMatrix(3, 2)};
}

MStatus MTransformationMatrix::getScale(double scale[3], MSpace::Space) const {
    const double sign = mMatrix.det3x3() < 0 ? -1 : 1;
    for (unsigned row = 0; row < 3; row++)
        scale[row] = sign * MVector(mMatrix(row, 0), mMatrix(row, 1), mMatrix(row, 2)).length();
    return MStatus::kSuccess;
}

MEulerRotation MTransformationMatrix::eulerRotation() const {
    double scale[3];
    getScale(scale);
    MMatrix turn;
    for (unsigned row = 0; row < 3; row++)
        for (unsigned column = 0; column < 3 && scale[row] != 0; column++)
            turn[row][column] = mMatrix(row, column) / scale[row];
    return {turn, MEulerRotation::kXYZ};
}

MQuaternion MTransformationMatrix::rotation() const { return eulerRotation().asQuaternion(); }

MTransformationMatrix& MTransformationMatrix::rotateBy(const MEulerRotation& more, MSpace::Space space,
                                                       MStatus* status) {
    double scale[3];
    getScale(scale);
    const MMatrix scaling = MMatrix::scaling({scale[0], scale[1], scale[2]});
    const MMatrix place = MMatrix::translation(translation());
    const MMatrix turn = eulerRotation().asMatrix();
    const MMatrix added = more.asMatrix();
    mMatrix = scaling * (space == MSpace::kTransform ? added * turn : turn * added) * place;
    if (status)
        *status = MStatus::kSuccess;
    return *this;
}
