#pragma once

namespace ozaplugins_200602_KBaselib {

/// Finds, among all Euler angles of one rotation, those closest to a reference, so that curves keyed with
/// them do not swing the long way round.
///
/// Angles are in degrees, stored as x, y, z; axisOrder is a row of KmEulerAxis. The result may be the
/// rotation itself. Returns whether it is the flipped form: first and third angle half a turn on, the second
/// mirrored.
bool KVNGetContinuousRotation(double* result, const double* rotation, const double* reference,
                              const int* axisOrder);

} // namespace ozaplugins_200602_KBaselib
