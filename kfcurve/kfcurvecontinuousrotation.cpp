#include "kfcurve/kfcurvecontinuousrotation.h"

#include <algorithm>
#include <cmath>

namespace ozaplugins_200602_KBaselib {

double MoveNear(double angle, double reference) {
    const double turns = (reference - angle) / 360;
    double wholeTurns = std::trunc(turns);
    if (turns - wholeTurns > 0.5)
        ++wholeTurns;
    else if (turns - wholeTurns < -0.5)
        --wholeTurns;
    return angle + 360 * wholeTurns;
}

namespace {

double GetSquareDistance(const double* a, const double* b) {
    return (a[0] - b[0]) * (a[0] - b[0]) + (a[1] - b[1]) * (a[1] - b[1]) + (a[2] - b[2]) * (a[2] - b[2]);
}

// With the second angle at 90 or 270 degrees, or at 180 or 0 in an order that repeats its first axis, the
// first and the third turn about one axis: they can both grow, or one grow as the other shrinks, and the
// rotation stays. Takes them closest to the reference.
void SpreadLockedTurn(double* angles, const double* reference, const int* axisOrder, bool repeatsFirstAxis) {
    const auto isNear = [](double a, double b) { return std::abs(std::remainder(a - b, 360)) <= 1e-6; };
    const double upper = repeatsFirstAxis ? 180 : 90;
    const double second = angles[axisOrder[1]];
    const bool isUpper = isNear(second, upper);
    if (!isUpper && !isNear(second, upper + 180))
        return;

    // Orders of three axes that run backwards through X, Y and Z turn the other way.
    const bool runsBackwards = !repeatsFirstAxis && axisOrder[1] != (axisOrder[0] + 1) % 3;
    const double side = isUpper != runsBackwards ? 1 : -1;

    double &first = angles[axisOrder[0]], &third = angles[axisOrder[2]];
    const double shift = ((reference[axisOrder[0]] - first) + side * (reference[axisOrder[2]] - third)) / 2;
    first += shift;
    third += side * shift;
}

} // namespace

bool KVNGetContinuousRotation(double* result, const double* rotation, const double* reference,
                              const int* axisOrder, bool repeatsFirstAxis) {
    const double mirror = repeatsFirstAxis ? 0 : 180;
    double plain[3], flipped[3];
    for (int axis = 0; axis < 3; ++axis) {
        const double flippedAngle = axis == axisOrder[1] ? mirror - rotation[axis] : rotation[axis] + 180;
        plain[axis] = MoveNear(rotation[axis], reference[axis]);
        flipped[axis] = MoveNear(flippedAngle, reference[axis]);
    }

    const bool isFlipped = GetSquareDistance(flipped, reference) <= GetSquareDistance(plain, reference);
    std::copy_n(isFlipped ? flipped : plain, 3, result);
    SpreadLockedTurn(result, reference, axisOrder, repeatsFirstAxis);
    return isFlipped;
}

} // namespace ozaplugins_200602_KBaselib
