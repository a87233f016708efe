#include "kbaselib/kgematrix.h"

#include <algorithm>
#include <cmath>

namespace ozaplugins_200602_KBaselib {

namespace {

constexpr double kDegreesToHalfRadians = 0.008726646259971648;
constexpr double kHalfRadiansToDegrees = 114.59155902616465;

// Below this sine or cosine the first and the last axis of an order count as one.
constexpr double kLockedAxesLimit = 16 * 1e-10;

bool RepeatsFirstAxis(int order) { return order & 1; }
bool IsOddPermutation(int order) { return order & 2; }

// The swing quaternion that carries the X axis onto row 0 by the shortest way, taken apart into the half
// angles about Y and Z. It is (0, sin y, sin z, cos y · cos z) divided by the length of that, which is found
// first.
void GetSwingHalfAngles(double& y, double& z, const double* swing) {
    const double product = swing[1] * swing[1] * swing[2] * swing[2];
    const double length = std::sqrt(2 / (1 + std::sqrt(std::max(0.0, 1 - 4 * product))));
    y = KmAsin(std::clamp(swing[1] * length, -1.0, 1.0));
    z = KmAsin(std::clamp(swing[2] * length, -1.0, 1.0));
}

void GetSphericalAngles(double* angles, const KmRow* rotation) {
    // X onto -X: every swing by half a turn does that, so none can be told.
    if (rotation[0][0] <= -0.9999999999) {
        std::fill_n(angles, 3, 180.0);
        return;
    }

    double swing[4] = {0, -rotation[0][2], rotation[0][1], 1 + rotation[0][0]};
    KVNNormalize(swing, swing, 4);
    double halfY, halfZ;
    GetSwingHalfAngles(halfY, halfZ, swing);

    // The twist about X is what the swing leaves of the rotation.
    const double swingBack[4] = {0, -swing[1], -swing[2], swing[3]};
    double twist[4];
    KmQQ(twist, swingBack, KmRtoQ(twist, rotation));
    KVNNormalize(twist, twist, 4);
    const auto [x, y, z, w] = twist;

    angles[0] = KmAtan2(2 * (w * x + y * z), 2 * (0.5 - x * x - z * z)) * kRadiansToDegrees;
    angles[1] = halfY * kHalfRadiansToDegrees;
    angles[2] = halfZ * kHalfRadiansToDegrees;
}

} // namespace

double KVNDot(const double* a, const double* b, int count) {
    double sum = 0;
    for (int i = 0; i < count; ++i)
        sum += a[i] * b[i];
    return sum;
}

double KVNLength(const double* vector, int count) { return std::sqrt(KVNDot(vector, vector, count)); }

void KVNAdd(double* result, const double* a, const double* b, int count) {
    for (int i = 0; i < count; ++i)
        result[i] = a[i] + b[i];
}

void KVNScale(double* result, const double* source, double factor, int count) {
    for (int i = 0; i < count; ++i)
        result[i] = factor * source[i];
}

void KVNNormalize(double* result, const double* source, int count) {
    const double length = KVNLength(source, count);
    if (length == 0)
        return;
    for (int i = 0; i < count; ++i)
        result[i] = source[i] / length;
}

bool KVNIsNear(const double* a, const double* b, int count) {
    return std::equal(a, a + count, b, [](double x, double y) { return std::abs(x - y) <= 1e-6; });
}

double* KVNCross(double* result, const double* a, const double* b) {
    const double x = a[1] * b[2] - a[2] * b[1];
    const double y = a[2] * b[0] - a[0] * b[2];
    const double z = a[0] * b[1] - a[1] * b[0];
    result[0] = x;
    result[1] = y;
    result[2] = z;
    return result;
}

KmRow* KmAA(KmRow* result, const KmRow* a, const KmRow* b) {
    double translation[3];
    for (int j = 0; j < 3; ++j)
        translation[j] = b[3][0] * a[0][j] + b[3][1] * a[1][j] + b[3][2] * a[2][j] + a[3][j];

    KmRR(result, a, b);
    for (int j = 0; j < 3; ++j)
        result[3][j] = translation[j];
    return result;
}

KmRow* KmRR(KmRow* result, const KmRow* a, const KmRow* b) {
    double product[3][3];
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            product[i][j] = b[i][0] * a[0][j] + b[i][1] * a[1][j] + b[i][2] * a[2][j];

    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            result[i][j] = product[i][j];
    return result;
}

KmRow* KmMM(KmRow* result, const KmRow* a, const KmRow* b) {
    KgeRows product;
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j)
            product.m[i][j] = b[i][0] * a[0][j] + b[i][1] * a[1][j] + b[i][2] * a[2][j] + b[i][3] * a[3][j];
    return KmMset(result, product);
}

KmRow* KmAiA(KmRow* result, const KmRow* a, const KmRow* b) {
    KgeAMatrix inverse;
    return KmAA(result, KmAi(inverse, a), b);
}

KmRow* KmRiR(KmRow* result, const KmRow* a, const KmRow* b) {
    KgeRMatrix inverse;
    return KmRR(result, KmRi(inverse, a), b);
}

KmRow* KmRS(KmRow* result, const KmRow* a, const double* scaling) {
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            result[i][j] = scaling[i] * a[i][j];
    return result;
}

KmRow* KmAi(KmRow* result, const KmRow* a) {
    const double translation[3] = {a[3][0], a[3][1], a[3][2]};
    double squares[3];
    for (int j = 0; j < 3; ++j)
        squares[j] = KVNDot(a[j], a[j], 3);

    KmRi(result, a);
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            result[i][j] = squares[j] == 0 ? 0 : result[i][j] / squares[j];

    for (int j = 0; j < 3; ++j)
        result[3][j] = 0.0 - (translation[0] * result[0][j] + translation[1] * result[1][j] +
                              translation[2] * result[2][j]);
    return result;
}

KmRow* KmRi(KmRow* result, const KmRow* a) {
    const double transposed[3][3] = {
        {a[0][0], a[1][0], a[2][0]}, {a[0][1], a[1][1], a[2][1]}, {a[0][2], a[1][2], a[2][2]}};
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            result[i][j] = transposed[i][j];
    return result;
}

KmRow* KmMt(KmRow* result, const KmRow* m) {
    KgeRows transposed;
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j)
            transposed.m[i][j] = m[j][i];
    return KmMset(result, transposed);
}

KmRow* KmMset(KmRow* result, const KmRow* m) {
    for (int i = 0; i < 4; ++i)
        std::copy_n(m[i], 4, result[i]);
    return result;
}

double KmRdet(const KmRow* m) {
    double normal[3];
    return KVNDot(KVNCross(normal, m[0], m[1]), m[2], 3);
}

void KmAtoRS(KmRow* rotation, double* scaling, const KmRow* a, bool properRotation) {
    const double sign = properRotation && KmRdet(a) < 0 ? -1 : 1;
    for (int i = 0; i < 3; ++i)
        scaling[i] = sign * KVNLength(a[i], 3);

    // Adding 0 turns a negative zero into a plain one; otherwise half turns would read as -180 degrees.
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            rotation[i][j] = scaling[i] == 0 ? (i == j) : a[i][j] * (1 / scaling[i]) + 0.0;

    // With two axes known, the third follows. Until then a lost one stands at its place in the identity, and
    // stays there when the others are parallel.
    for (int i = 0; i < 3; ++i)
        if (scaling[i] == 0) {
            double axis[3];
            KVNCross(axis, rotation[(i + 1) % 3], rotation[(i + 2) % 3]);
            KVNNormalize(rotation[i], axis, 3);
        }
}

KmRow* KmTRStoA(KmRow* result, const double* translation, const KmRow* rotation, const double* scaling) {
    KmRS(result, rotation, scaling);
    std::copy_n(translation, 3, result[3]);
    return result;
}

KmRow* KmXYZtoR(KmRow* result, double x, double y, double z) {
    const double cx = KmCos(x * kDegreesToRadians), sx = KmSin(x * kDegreesToRadians);
    const double cy = KmCos(y * kDegreesToRadians), sy = KmSin(y * kDegreesToRadians);
    const double cz = KmCos(z * kDegreesToRadians), sz = KmSin(z * kDegreesToRadians);

    result[0][0] = cy * cz;
    result[0][1] = cy * sz;
    result[0][2] = 0.0 - sy;
    result[1][0] = sx * sy * cz - cx * sz;
    result[1][1] = sx * sy * sz + cx * cz;
    result[1][2] = sx * cy;
    result[2][0] = cx * sy * cz + sx * sz;
    result[2][1] = cx * sy * sz - sx * cz;
    result[2][2] = cx * cy;
    return result;
}

double* KmRtoVXYZ(double* angles, const KmRow* rotation) {
    double x, y, z = 0;
    if (rotation[0][2] >= 0.999999) {
        x = KmAtan2(0.0 - rotation[2][1], 0.0 - rotation[2][0]) * kRadiansToDegrees;
        y = -90;
    } else if (rotation[0][2] <= -0.999999) {
        x = KmAtan2(rotation[1][0], rotation[1][1]) * kRadiansToDegrees;
        y = 90;
    } else {
        x = KmAtan2(rotation[1][2], rotation[2][2]) * kRadiansToDegrees;
        y = 0.0 - KmAsin(rotation[0][2]) * kRadiansToDegrees;
        z = KmAtan2(rotation[0][1], rotation[0][0]) * kRadiansToDegrees;
    }
    angles[0] = x;
    angles[1] = y;
    angles[2] = z;
    return angles;
}

KmRow* KmIJKtoR(KmRow* result, double first, double second, double third, int order) {
    const auto [i, j, k] = KmEulerAxis[order];
    const double factor = IsOddPermutation(order) ? -kDegreesToRadians : kDegreesToRadians;
    const double ci = KmCos(first * factor), si = KmSin(first * factor);
    const double cj = KmCos(second * factor), sj = KmSin(second * factor);
    const double ch = KmCos(third * factor), sh = KmSin(third * factor);

    if (RepeatsFirstAxis(order)) {
        result[i][i] = cj;
        result[i][j] = sj * sh;
        result[i][k] = 0.0 - sj * ch;
        result[j][i] = sj * si;
        result[j][j] = ci * ch - cj * si * sh;
        result[j][k] = ci * sh + cj * si * ch;
        result[k][i] = sj * ci;
        result[k][j] = 0.0 - cj * ci * sh - si * ch;
        result[k][k] = cj * ci * ch - si * sh;
    } else {
        result[i][i] = cj * ch;
        result[i][j] = cj * sh;
        result[i][k] = 0.0 - sj;
        result[j][i] = sj * si * ch - ci * sh;
        result[j][j] = sj * si * sh + ci * ch;
        result[j][k] = cj * si;
        result[k][i] = sj * ci * ch + si * sh;
        result[k][j] = sj * ci * sh - si * ch;
        result[k][k] = cj * ci;
    }
    return result;
}

double* KmRtoVord(double* angles, const KmRow* rotation, int order) {
    const auto [i, j, k] = KmEulerAxis[order];
    double first, second, third = 0;

    if (RepeatsFirstAxis(order)) {
        const double sine = std::sqrt(rotation[j][i] * rotation[j][i] + rotation[k][i] * rotation[k][i]);
        second = KmAtan2(sine, rotation[i][i]);
        if (sine > kLockedAxesLimit) {
            first = KmAtan2(rotation[j][i], rotation[k][i]);
            third = KmAtan2(rotation[i][j], 0.0 - rotation[i][k]);
        } else
            first = KmAtan2(0.0 - rotation[k][j], rotation[j][j]);
    } else {
        const double cosine = std::sqrt(rotation[i][i] * rotation[i][i] + rotation[i][j] * rotation[i][j]);
        second = KmAtan2(0.0 - rotation[i][k], cosine);
        if (cosine > kLockedAxesLimit) {
            first = KmAtan2(rotation[j][k], rotation[k][k]);
            third = KmAtan2(rotation[i][j], rotation[i][i]);
        } else
            first = KmAtan2(0.0 - rotation[k][j], rotation[j][j]);
    }

    const double factor = IsOddPermutation(order) ? -kRadiansToDegrees : kRadiansToDegrees;
    angles[0] = first * factor + 0.0;
    angles[1] = second * factor + 0.0;
    angles[2] = third * factor + 0.0;
    return angles;
}

KmRow* KmQtoR(KmRow* result, const double* quaternion) {
    const double x = quaternion[0], y = quaternion[1], z = quaternion[2], w = quaternion[3];
    const double square = x * x + y * y + z * z + w * w;
    const double s = square == 0 ? 0 : 2 / square;

    result[0][0] = 1 - s * (y * y + z * z);
    result[0][1] = s * (x * y + w * z);
    result[0][2] = s * (x * z - w * y);
    result[1][0] = s * (x * y - w * z);
    result[1][1] = 1 - s * (x * x + z * z);
    result[1][2] = s * (y * z + w * x);
    result[2][0] = s * (x * z + w * y);
    result[2][1] = s * (y * z - w * x);
    result[2][2] = 1 - s * (x * x + y * y);
    return result;
}

double* KmRtoQ(double* result, const KmRow* r) {
    constexpr double smallestSquare = 1e-10;
    double x = 0, y = 0, z = 1, w = 0;

    // The first component that is not too small to divide by gives the others.
    if (const double square = (1 + r[0][0] + r[1][1] + r[2][2]) / 4; square > smallestSquare) {
        w = std::sqrt(square);
        x = (r[1][2] - r[2][1]) / (4 * w);
        y = (r[2][0] - r[0][2]) / (4 * w);
        z = (r[0][1] - r[1][0]) / (4 * w);
    } else if (const double square = -(r[1][1] + r[2][2]) / 2; square > smallestSquare) {
        x = std::sqrt(square);
        y = r[0][1] / (2 * x);
        z = r[0][2] / (2 * x);
    } else if (const double square = (1 - r[2][2]) / 2; square > smallestSquare) {
        y = std::sqrt(square);
        z = r[1][2] / (2 * y);
    }

    result[0] = x;
    result[1] = y;
    result[2] = z;
    result[3] = w;
    return result;
}

double* KmQQ(double* result, const double* p, const double* q) {
    const double w = p[3] * q[3] - p[0] * q[0] - p[1] * q[1] - p[2] * q[2];
    double vector[3];
    KVNCross(vector, p, q);
    for (int i = 0; i < 3; ++i)
        vector[i] = p[3] * q[i] + q[3] * p[i] + vector[i];

    std::copy_n(vector, 3, result);
    result[3] = w;
    return result;
}

double* KmVtoQspherical(double* result, const double* angles) {
    const double x = angles[0] * kDegreesToHalfRadians;
    const double y = angles[1] * kDegreesToHalfRadians;
    const double z = angles[2] * kDegreesToHalfRadians;
    const double cx = KmCos(x), sx = KmSin(x), cy = KmCos(y), sy = KmSin(y), cz = KmCos(z), sz = KmSin(z);

    result[0] = sx * cy * cz;
    result[1] = sy * cx + sz * sx;
    result[2] = sz * cx - sy * sx;
    result[3] = cx * cy * cz;
    return result;
}

void KKVRotationOrder::V2M(KmRow* rotation, const double* angles) const {
    if (mOrder == 12) {
        double quaternion[4];
        KmQtoR(rotation, KmVtoQspherical(quaternion, angles));
    } else if (mOrder >= 1 && mOrder <= 11) {
        const auto [i, j, k] = KmEulerAxis[mOrder];
        KmIJKtoR(rotation, angles[i], angles[j], angles[k], mOrder);
    } else
        KmXYZtoR(rotation, angles[0], angles[1], angles[2]);
}

void KKVRotationOrder::M2V(double* angles, const KmRow* rotation) const {
    if (mOrder == 12)
        GetSphericalAngles(angles, rotation);
    else if (mOrder >= 1 && mOrder <= 11) {
        double inOrder[3];
        KmRtoVord(inOrder, rotation, mOrder);
        for (int i = 0; i < 3; ++i)
            angles[KmEulerAxis[mOrder][i]] = inOrder[i];
    } else
        KmRtoVXYZ(angles, rotation);
}

} // namespace ozaplugins_200602_KBaselib
