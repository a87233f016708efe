/*
 * Computes products, inverses and decompositions of transforms, and converts rotations between
 * matrices, Euler angles and quaternions. KmAtoRS takes apart what KmTRStoA puts together, and its
 * rotation, with rows of length 1, is what the conversions to angles and quaternions expect.
 * KKVRotationOrder picks the conversion: order 12 goes through quaternions, 1 to 11 through the
 * axis table, and the rest through the fixed XYZ formulas. Nothing is kept between calls. Products
 * and inverses gather what they still need in locals before they write, because the output may
 * also be an input.
 */
#include "kbaselib/kgematrix.h"

#include <algorithm>
#include <cmath>

namespace ozaplugins_200602_KBaselib {

namespace {

constexpr double kDegreesToHalfRadians = 0.008726646259971648;
constexpr double kHalfRadiansToDegrees = 114.59155902616465;

// Below this sine or cosine the first and the last axis of an order count as one.
constexpr double kLockedAxesLimit = 16 * 1e-10;

// Bit 0 of an order marks the repeating form and bit 1 an odd permutation of the axes: order 6
// (YXZ) is binary 110, so it is odd and does not repeat, and order 7 is its repeating form.
bool RepeatsFirstAxis(int order) { return order & 1; }
bool IsOddPermutation(int order) { return order & 2; }
double GetLength(double x, double y) { return std::sqrt(x * x + y * y); }

// Below this the first and the last axis are so close that rounding would set their angles at random: the
// last one is then read as what the first leaves over.
constexpr double kNearlyLockedAxesLimit = 1e-3;

// The rotation as a twist about X and the swing that follows it, whose axis is at right angles to X. The
// swing is (0, sin y, sin z, cos y · cos z) divided by its length, with the half angles y and z.
void GetSphericalAngles(double* angles, const KmRow* rotation) {
    // The inverse of KmVtoQspherical: the twist is found first, then taken off the quaternion, and
    // what remains is the swing.
    double q[4];
    KmRtoQ(q, rotation);
    KVNNormalize(q, q, 4);

    // After half a turn of the swing any twist will do, and the one that leaves no z is the plainest.
    double twist[] = {q[0], q[3]};
    // Both numbers vanish together only after half a turn about an axis at right angles to X. With
    // the replacement below, z becomes q[1] · q[2] - q[2] · q[1] = 0 and y becomes 1, which reads
    // as 180 degrees.
    if (KVNLength(twist, 2) <= kRoundingRest) {
        twist[0] = 0.0 - q[2];
        twist[1] = q[1];
    }
    KVNNormalize(twist, twist, 2);

    // These three are the quaternion multiplied by the inverse of the twist; its X component is 0
    // by the choice of the twist.
    const double y = twist[1] * q[1] - twist[0] * q[2];
    const double z = twist[1] * q[2] + twist[0] * q[1];
    const double w = twist[0] * q[0] + twist[1] * q[3];

    // The root of 1 - 4 y² z², without the loss of digits where that is nearly 0.
    const double root = std::sqrt(((y - z) * (y - z) + w * w) * ((y + z) * (y + z) + w * w));
    // Undoes the division by the length named above. For 90 degrees about both Y and Z the
    // half-angle sines are 0.7071, the squared length is 0.5 + 0.5 + 0.25 = 1.25, and y² z² is
    // 0.16; the root is then 0.6, and 2 / 1.6 gives 1.25 again.
    const double length = std::sqrt(2 / (1 + root));

    angles[0] = KmAtan2(twist[0], twist[1]) * kHalfRadiansToDegrees;
    // Rounding may carry the product slightly past 1, where an arcsine has no value.
    angles[1] = KmAsin(std::clamp(y * length, -1.0, 1.0)) * kHalfRadiansToDegrees;
    angles[2] = KmAsin(std::clamp(z * length, -1.0, 1.0)) * kHalfRadiansToDegrees;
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
    // All three are computed before the first is stored, so that result may be a or b.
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
    // This has to come before KmRR, which overwrites the axes of a when result is a. The
    // translation of b is carried through a and then moved by that of a: with b at (1, 0, 0) and a
    // doubling and moving by (5, 0, 0), it becomes 7.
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
    // Unlike KmAA, this also uses column 3 of both matrices, so it holds for matrices that are not
    // affine.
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
    // Taken before KmRi writes, as result may be a. Transposing inverts a rotation but keeps the
    // scale of each axis, so column j is divided by the square of its length: an axis (2, 0, 0)
    // has the square 4, and its 2 becomes 0.5.
    for (int j = 0; j < 3; ++j)
        squares[j] = KVNDot(a[j], a[j], 3);

    KmRi(result, a);
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            result[i][j] = squares[j] == 0 ? 0 : result[i][j] / squares[j];

    // The old translation goes through the inverted axes and changes sign, hence the need for the
    // finished 3x3 part. Subtracting from 0.0 keeps a zero from becoming a negative one.
    for (int j = 0; j < 3; ++j)
        result[3][j] = 0.0 - (translation[0] * result[0][j] + translation[1] * result[1][j] +
                              translation[2] * result[2][j]);
    return result;
}

// A plain transpose, which is the inverse only when the rows have length 1 and are at right
// angles. KmAi relies on it being no more than that and corrects the scale itself.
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

namespace {

// The lengths of the rows; false when one of them is only what rounding left of an axis scaled to 0.
bool GetAxisLengths(double* lengths, const KmRow* m) {
    // The lengths are all filled in even when the answer is false; KmAtoRS goes on to use them
    // then.
    for (int i = 0; i < 3; ++i)
        lengths[i] = KVNLength(m[i], 3);
    // The comparison is relative, so a matrix that is tiny in every axis is still whole, while one
    // with all lengths 0 is not.
    const auto [shortest, longest] = std::minmax({lengths[0], lengths[1], lengths[2]});
    return shortest > kRoundingRest * longest;
}

bool HasNegativeVolume(const KmRow* m, const double* lengths) {
    // The product of the lengths is the largest volume such rows can span, which makes the limit
    // independent of the scale.
    return KmRdet(m) < -kRoundingRest * lengths[0] * lengths[1] * lengths[2];
}

} // namespace

bool KmRmirrors(const KmRow* m) {
    double lengths[3];
    return GetAxisLengths(lengths, m) && HasNegativeVolume(m, lengths);
}

void KmAtoRS(KmRow* rotation, double* scaling, const KmRow* a, bool properRotation) {
    double lengths[3];
    const bool isWhole = GetAxisLengths(lengths, a);
    // Turning all three axes round changes the sign of the volume. The diagonal (-2, 3, 4) gives
    // the scaling (-2, -3, -4) and the rotation (1, -1, -1), a half turn about X; without
    // properRotation it gives (2, 3, 4) and (-1, 1, 1). A flattened matrix keeps the sign 1.
    const double sign = properRotation && isWhole && HasNegativeVolume(a, lengths) ? -1 : 1;
    const double least = isWhole ? 0 : kRoundingRest * std::max({lengths[0], lengths[1], lengths[2]});

    // Adding 0 turns a negative zero into a plain one; otherwise half turns would read as -180 degrees.
    for (int i = 0; i < 3; ++i) {
        const double factor = lengths[i] <= least ? 0 : sign / lengths[i];
        for (int j = 0; j < 3; ++j)
            rotation[i][j] = factor == 0 ? (i == j) : a[i][j] * factor + 0.0;
        scaling[i] = sign * lengths[i];
    }
    if (isWhole)
        return;

    // With two axes known, the third follows. Until then a lost one stands at its place in the identity, and
    // stays there when the others are parallel.
    for (int i = 0; i < 3; ++i)
        if (lengths[i] <= least) {
            double axis[3];
            // The cyclic order of the two others keeps the result right-handed. When two axes are
            // lost, the first is built from a placeholder and the second from that result: with
            // only row 0 left as (0, 1, 0), row 1 becomes (-1, 0, 0) and row 2 (0, 0, 1). A
            // placeholder need not be at right angles to the remaining axis, so the product is
            // normalized.
            KVNCross(axis, rotation[(i + 1) % 3], rotation[(i + 2) % 3]);
            if (KVNLength(axis, 3) > kRoundingRest)
                KVNNormalize(rotation[i], axis, 3);
        }
}

// Column 3 of result is not written, so result must already have the (0, 0, 0, 1) of an affine
// matrix there.
KmRow* KmTRStoA(KmRow* result, const double* translation, const KmRow* rotation, const double* scaling) {
    KmRS(result, rotation, scaling);
    std::copy_n(translation, 3, result[3]);
    return result;
}

KmRow* KmXYZtoR(KmRow* result, double x, double y, double z) {
    const auto [sx, cx] = KmSinCos(x * kDegreesToRadians);
    const auto [sy, cy] = KmSinCos(y * kDegreesToRadians);
    const auto [sz, cz] = KmSinCos(z * kDegreesToRadians);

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
    // With Y at ±90 only the sum or the difference of X and Z can be seen. For X 30 and Z 10, this
    // branch yields 40 and the one for +90 yields 20, both with Z 0.
    if (rotation[0][2] >= 0.999999) {
        x = KmAtan2(0.0 - rotation[2][1], 0.0 - rotation[2][0]) * kRadiansToDegrees;
        y = -90;
    } else if (rotation[0][2] <= -0.999999) {
        x = KmAtan2(rotation[1][0], rotation[1][1]) * kRadiansToDegrees;
        y = 90;
    } else {
        // The cosine of Y is a factor of both arguments, here and for Z, and cancels out because
        // it is positive for angles between -90 and 90.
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
    // The formulas below are those of an even permutation, with the axes renamed through i, j and
    // k. An odd one changes the handedness, which negating all three angles makes up for.
    // KmRtoVord negates in the same way, and the two must stay in step.
    const double factor = IsOddPermutation(order) ? -kDegreesToRadians : kDegreesToRadians;
    const auto [si, ci] = KmSinCos(first * factor);
    const auto [sj, cj] = KmSinCos(second * factor);
    const auto [sh, ch] = KmSinCos(third * factor);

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
    const bool repeats = RepeatsFirstAxis(order);

    // How far the first and the last axis are apart, and what the rotation shows of each of their turns.
    const double apart =
        repeats ? GetLength(rotation[j][i], rotation[k][i]) : GetLength(rotation[i][i], rotation[i][j]);
    const double firstSine = repeats ? rotation[j][i] : rotation[j][k];
    const double firstCosine = repeats ? rotation[k][i] : rotation[k][k];
    const double thirdCosine = repeats ? 0.0 - rotation[i][k] : rotation[i][i];

    double first, third = 0;
    if (apart > kLockedAxesLimit) {
        first = KmAtan2(firstSine, firstCosine);
        third = KmAtan2(rotation[i][j], thirdCosine);
    } else
        first = KmAtan2(0.0 - rotation[k][j], rotation[j][j]);

    if (apart > kLockedAxesLimit && apart < kNearlyLockedAxesLimit) {
        // Undoing the first turn on rows j and k leaves the sine and cosine of the third without
        // the tiny factor, so the three angles together still give the rotation.
        const auto [s, c] = KmSinCos(first);
        third = KmAtan2(repeats ? c * rotation[j][k] - s * rotation[k][k]
                                : s * rotation[k][i] - c * rotation[j][i],
                        c * rotation[j][j] - s * rotation[k][j]);
    }
    // As apart is not negative, the second angle lies between 0 and 180 degrees in a repeating
    // order, and between -90 and 90 otherwise, before the sign for odd orders.
    const double second = repeats ? KmAtan2(apart, rotation[i][i]) : KmAtan2(0.0 - rotation[i][k], apart);

    const double factor = IsOddPermutation(order) ? -kRadiansToDegrees : kRadiansToDegrees;
    angles[0] = first * factor + 0.0;
    angles[1] = second * factor + 0.0;
    angles[2] = third * factor + 0.0;
    return angles;
}

KmRow* KmQtoR(KmRow* result, const double* quaternion) {
    const double x = quaternion[0], y = quaternion[1], z = quaternion[2], w = quaternion[3];
    const double square = x * x + y * y + z * z + w * w;
    // Dividing by the square makes normalizing needless: (0, 0, 1, 1) has the square 2, so s is 1,
    // and X goes to Y in a quarter turn about Z. With s at 0, the identity is left.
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
    // Four times the square of each component. The largest is safe to divide by, and gives the others.
    const double squares[] = {1 + r[0][0] - r[1][1] - r[2][2], 1 - r[0][0] + r[1][1] - r[2][2],
                              1 - r[0][0] - r[1][1] + r[2][2], 1 + r[0][0] + r[1][1] + r[2][2]};
    const int largest = static_cast<int>(std::max_element(squares, squares + 4) - squares);
    // The four squares of a rotation add up to 4, so the largest is at least 1 and the divisor at
    // least 2.
    const double component = std::sqrt(squares[largest]) / 2, divisor = 4 * component;

    double q[4];
    if (largest == 3) {
        q[0] = (r[1][2] - r[2][1]) / divisor;
        q[1] = (r[2][0] - r[0][2]) / divisor;
        q[2] = (r[0][1] - r[1][0]) / divisor;
    } else {
        const int i = largest, j = (i + 1) % 3, k = (i + 2) % 3;
        q[j] = (r[i][j] + r[j][i]) / divisor;
        q[k] = (r[i][k] + r[k][i]) / divisor;
        q[3] = (r[j][k] - r[k][j]) / divisor;
    }
    q[largest] = component;

    const auto isSomething = [](double value) { return std::abs(value) > kRoundingRest; };
    if (!isSomething(q[3]))
        q[3] = 0;
    // The search finds a component whenever w is 0, because the largest one is then among the
    // first three and at least 0.5.
    const double leading = q[3] != 0 ? q[3] : *std::find_if(q, q + 3, isSomething);
    for (int i = 0; i < 4; ++i)
        result[i] = (leading < 0 ? -q[i] : q[i]) + 0.0;
    return result;
}

double* KmQQ(double* result, const double* p, const double* q) {
    // Computed before result is written, since result may be p or q.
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
    const auto [sx, cx] = KmSinCos(angles[0] * kDegreesToHalfRadians);
    const auto [sy, cy] = KmSinCos(angles[1] * kDegreesToHalfRadians);
    const auto [sz, cz] = KmSinCos(angles[2] * kDegreesToHalfRadians);

    // The product of the swing (0, sy, sz, cy · cz) and the twist (sx, 0, 0, cx), written out. Its
    // squared length is 1 + sy² · sz², not 1, which KmQtoR allows for.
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
        // The angles are picked by axis: order 6 (YXZ) passes y, x, z. In a repeating order the
        // last one is the second turn about the first axis, though it is stored in the place of
        // the axis left out.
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
