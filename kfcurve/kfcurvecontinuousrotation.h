#pragma once

namespace ozaplugins_200602_KBaselib {

/// The angle plus the whole turns that bring it within half a turn of the reference.
double MoveNear(double angle, double reference);

/// Finds, among all Euler angles of one rotation, those closest to a reference, so that curves keyed with
/// them do not swing the long way round.
///
/// Angles are in degrees, stored as x, y, z; axisOrder is a row of KmEulerAxis, and the odd rows are those of
/// orders whose third turn is about the first axis again. The result may be the rotation itself. Returns
/// whether it is the flipped form: first and third angle half a turn on, the second mirrored, at 90 degrees
/// or, in such orders, at 0.
bool KVNGetContinuousRotation(double* result, const double* rotation, const double* reference,
                              const int* axisOrder, bool repeatsFirstAxis = false);

} // namespace ozaplugins_200602_KBaselib
