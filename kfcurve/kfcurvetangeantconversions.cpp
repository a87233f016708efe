/*
 * Converts the slopes at a key to auto amounts or TCB values, and auto amounts back to slopes. An
 * auto amount places a slope relative to the chords on both sides of the key. The left functions
 * hold the formulas, and the right ones reuse them with the sign of the amount reversed. The
 * functions for a key take both chords from the curve first and then run the plain conversion. The
 * two directions undo each other only while they share the same chords, limit and signs.
 */
#include "kfcurve/kfcurve.h"
#include "kfcurve/kfcurvedistances.h"

#include <cmath>

namespace ozaplugins_200602_KFCurve {

namespace {

/// Below this, slopes and their differences count as zero.
constexpr double kSmallSlope = 0.00001;

/// Auto amounts beyond this, on either side, bend the slope further.
constexpr double kLinearAutoLimit = 500.0;

double FiniteOrZero(double value) { return std::isfinite(value) ? value : 0.0; }

} // namespace

// Auto amounts and slopes.

void KFCURVE_ComputeToLeftAndToRight(double& toLeft, double& toRight, const KFCurve* curve, int index) {
    // A key at either end copies the one chord it has to both sides; a lone key, or an index past
    // the last, gets 0 for both.
    const int last = curve->KeyGetCount() - 1;
    // Auto tangents were made with chords rounded like this; the exact slope would move stored curves.
    const auto getChord = [curve](int start) {
        const float rise = curve->KeyGetValue(start + 1) - curve->KeyGetValue(start);
        const double run = GetSecondsBetween(curve->KeyGetTime(start), curve->KeyGetTime(start + 1));
        return static_cast<double>(rise) / static_cast<float>(run);
    };
    toLeft = index > 0 && index <= last ? getChord(index - 1) : 0.0;
    toRight = index < last ? getChord(index) : toLeft;
    if (index == 0)
        toLeft = toRight;
}

void KFCURVE_ComputeLeftBezierFromAuto(double& slope, double amount, double toLeft, double toRight) {
    if (std::fabs(amount - 100.0) < kSmallSlope) {
        slope = toLeft;
        return;
    }
    if (std::fabs(amount + 100.0) < kSmallSlope) {
        slope = toRight;
        return;
    }
    // Amount 0 gives the mean of the chords. With chords 2 and 4, amount 50 gives (2 * 150 + 4 *
    // 50) / 200 = 2.5, nearer to the left chord.
    slope = (toLeft * (100.0 + amount) + toRight * (100.0 - amount)) / 200.0;

    const double excess = std::fabs(amount) - kLinearAutoLimit;
    if (excess > 0.0) {
        // The bend starts from 0 at the limit, so the slope doesn't jump there, and grows with the
        // square of the excess: amount 750 has an excess of 250 and a bend of 1000 * 0.5 * 0.5 =
        // 250.
        const double bend = 1000.0 * (excess / kLinearAutoLimit) * (excess / kLinearAutoLimit);
        // The bend goes the way the linear part already moves, so the mapping doesn't turn back.
        // Equal chords give no such way; a positive amount then lowers the slope, and
        // KFCURVE_ComputeLeftAutoFromBezier counts on that choice.
        slope += (amount > 0.0) == (toRight >= toLeft) ? -bend : bend;
    }
}

// The right side mirrors the left one: the same slope belongs to the negated amount.
void KFCURVE_ComputeRightBezierFromAuto(double& slope, double amount, double toLeft, double toRight) {
    KFCURVE_ComputeLeftBezierFromAuto(slope, -amount, toLeft, toRight);
}

void KFCURVE_ComputeBezierFromAuto(double& leftSlope, double& rightSlope, double leftAmount,
                                   double rightAmount, double toLeft, double toRight) {
    KFCURVE_ComputeLeftBezierFromAuto(leftSlope, leftAmount, toLeft, toRight);
    KFCURVE_ComputeRightBezierFromAuto(rightSlope, rightAmount, toLeft, toRight);
}

void KFCURVE_ComputeLeftAutoFromBezier(double& amount, double& slope, double toLeft, double toRight) {
    const auto zeroIfSmall = [](double value) { return std::fabs(value) < kSmallSlope ? 0.0 : value; };
    // This snaps the caller's slope too, so one close to zero comes back as exactly 0.
    slope = zeroIfSmall(slope);

    // The slopes at the ends of the linear part tell which part of the mapping the slope belongs to.
    double slopeAtUpperLimit, slopeAtLowerLimit;
    KFCURVE_ComputeLeftBezierFromAuto(slopeAtUpperLimit, kLinearAutoLimit, toLeft, toRight);
    KFCURVE_ComputeLeftBezierFromAuto(slopeAtLowerLimit, -kLinearAutoLimit, toLeft, toRight);
    const bool rising = toLeft > toRight;
    const double direction = rising ? 1.0 : -1.0;
    const bool isAbove = (slope - zeroIfSmall(slopeAtUpperLimit)) * direction > 0.0;
    const bool isBelow = (slope - zeroIfSmall(slopeAtLowerLimit)) * direction < 0.0;

    if (!isAbove && !isBelow) {
        const double difference = toLeft - toRight;
        // Solves the weighted sum for the amount: chords 2 and 4 with slope 2.5 give (500 - 200 -
        // 400) / -2 = 50. Equal chords give the same slope for every amount in this part, so 0 is
        // picked.
        amount = std::fabs(difference) < kSmallSlope
                     ? 0.0
                     : (200.0 * slope - 100.0 * toLeft - 100.0 * toRight) / difference;
        return;
    }

    // Beyond the limit the mapping is a parabola; of its two roots the outer one counts.
    const double side = isAbove ? 1.0 : -1.0;
    const double bend = 1000.0 * direction * side;
    // These come from expanding slope = linear part + bend * (|amount| / 500 - 1)^2. With both
    // chords 0 and slope 250, side is -1, bend 1000, a 0.004, b 4 and c 750, so root is 2 and the
    // amount -750.
    const double a = bend / (kLinearAutoLimit * kLinearAutoLimit);
    const double b = (toLeft - toRight) / 200.0 - side * 2.0 * bend / kLinearAutoLimit;
    const double c = bend + (toLeft + toRight) / 2.0 - slope;
    // Rounding can push the discriminant slightly below 0, and the square root would then be NaN.
    const double root = std::sqrt(std::fmax(b * b - 4.0 * a * c, 0.0));
    // Where a is negative, its sign on root cancels that of the divisor, so side alone picks the
    // root.
    amount = (-b + side * std::copysign(root, a)) / (2.0 * a);
}

void KFCURVE_ComputeRightAutoFromBezier(double& amount, double& slope, double toLeft, double toRight) {
    KFCURVE_ComputeLeftAutoFromBezier(amount, slope, toLeft, toRight);
    amount = -amount;
}

void KFCURVE_ComputeAutoFromBezier(double& leftAmount, double& rightAmount, double& leftSlope,
                                   double& rightSlope, double toLeft, double toRight) {
    KFCURVE_ComputeLeftAutoFromBezier(leftAmount, leftSlope, toLeft, toRight);
    KFCURVE_ComputeRightAutoFromBezier(rightAmount, rightSlope, toLeft, toRight);
}

void KFCURVE_ComputeLeftBezierFromAutoForKey(double& slope, double amount, const KFCurve* curve, int index) {
    double toLeft, toRight;
    slope = 0.0;
    if (curve->KeyGetCount() == 0)
        return;
    KFCURVE_ComputeToLeftAndToRight(toLeft, toRight, curve, index);
    KFCURVE_ComputeLeftBezierFromAuto(slope, amount, toLeft, toRight);
}

void KFCURVE_ComputeRightBezierFromAutoForKey(double& slope, double amount, const KFCurve* curve, int index) {
    KFCURVE_ComputeLeftBezierFromAutoForKey(slope, -amount, curve, index);
}

void KFCURVE_ComputeBezierFromAutoForKey(double& leftSlope, double& rightSlope, double leftAmount,
                                         double rightAmount, const KFCurve* curve, int index) {
    KFCURVE_ComputeLeftBezierFromAutoForKey(leftSlope, leftAmount, curve, index);
    KFCURVE_ComputeRightBezierFromAutoForKey(rightSlope, rightAmount, curve, index);
}

void KFCURVE_ComputeLeftAutoFromBezierForKey(double& amount, double& slope, const KFCurve* curve, int index) {
    double toLeft, toRight;
    amount = 0.0;
    if (curve->KeyGetCount() == 0)
        return;
    KFCURVE_ComputeToLeftAndToRight(toLeft, toRight, curve, index);
    KFCURVE_ComputeLeftAutoFromBezier(amount, slope, toLeft, toRight);
}

void KFCURVE_ComputeRightAutoFromBezierForKey(double& amount, double& slope, const KFCurve* curve,
                                              int index) {
    KFCURVE_ComputeLeftAutoFromBezierForKey(amount, slope, curve, index);
    amount = -amount;
}

void KFCURVE_ComputeAutoFromBezierForKey(double& leftAmount, double& rightAmount, double& leftSlope,
                                         double& rightSlope, const KFCurve* curve, int index) {
    if (curve->KeyGetCount() == 0) {
        leftSlope = rightSlope = 0.0;
        return;
    }
    KFCURVE_ComputeLeftAutoFromBezierForKey(leftAmount, leftSlope, curve, index);
    KFCURVE_ComputeRightAutoFromBezierForKey(rightAmount, rightSlope, curve, index);
}

// TCB values and slopes.

void KFCURVE_ComputeTCBFromBezierForKey(double& tension, double& continuity, double& bias, double leftSlope,
                                        double rightSlope, const KFCurve* curve, int index) {
    // An end key has one chord and one slope, which the formulas see as half a slope.
    double toLeft = 0.0;
    double toRight = 0.0;
    if (index > 0) {
        toLeft = GetChord(*curve, index - 1);
    } else {
        leftSlope = 0.0;
        // For the first key, chord 2, slope 3 and tension 0 give bias 0.25 and continuity -1,
        // which GetTCBRightSlope turns back into 1 * 2 * 0.75 * 2 = 3.
        rightSlope /= 2.0;
    }
    if (index < curve->KeyGetCount() - 1) {
        toRight = GetChord(*curve, index);
    } else {
        rightSlope = 0.0;
        leftSlope /= 2.0;
    }

    const double slopes = leftSlope + rightSlope;
    const double chords = toLeft + toRight;
    if (std::fabs(toRight - toLeft) < 1e-10) {
        // Equal chords leave the bias free; with 1 the continuity alone parts the slopes.
        const bool smooth = std::fabs(rightSlope - leftSlope) < 1e-10;
        tension = FiniteOrZero(1.0 - slopes / chords);
        continuity = smooth ? 0.0 : FiniteOrZero((rightSlope - leftSlope) / slopes);
        bias = smooth ? 0.0 : 1.0;
        return;
    }
    // Where the chords differ, the tension passed in is kept, since two slopes can't settle three
    // values. The steps below divide by 1 - tension, so a tension close to 1 is replaced by 0.
    if (std::fabs(1.0 - tension) < 0.01)
        tension = 0.0;
    const double difference = toLeft - toRight;
    bias = FiniteOrZero((slopes / (1.0 - tension) - chords) / difference);
    continuity = 2.0 * rightSlope / (1.0 - tension) - chords - difference * bias;
    // A remainder this small already means continuity 0, and its divisor may vanish as well.
    if (std::fabs(continuity) > 1e-10)
        continuity /= difference + chords * bias;
    continuity = FiniteOrZero(continuity);
}

} // namespace ozaplugins_200602_KFCurve
