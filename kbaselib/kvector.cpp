/*
 * Hands products, lengths and comparisons to shared routines, with a component count of 3 or 2
 * that keeps w out, and finds the Euler angles that turn one direction onto another.
 */
#include "kbaselib/kvector.h"

#include "kbaselib/kgeometry.h"

using namespace ozaplugins_200602_KBaselib;

namespace ozaplugins_200602 {

KOzaVector4 KOzaVector4::CrossProduct(const KOzaVector4& other) const {
    KOzaVector4 product(0, 0, 0, 1);
    KVNCross(product, *this, other);
    return product;
}

void KOzaVector4::Normalize() { KVNNormalize(*this, *this, 3); }

bool KOzaVector4::operator==(const KOzaVector4& other) const { return KVNIsNear(*this, other, 3); }

bool KOzaVector4::AxisAlignmentInEulerAngle(KOzaVector4 origin, KOzaVector4 first, KOzaVector4 second,
                                            KOzaVector4& angles) {
    first -= origin;
    second -= origin;
    first.Normalize();
    second.Normalize();

    const auto isSmall = [](const KOzaVector4& difference) {
        // The end pointer &difference[3] stands one past z, so w is not tested.
        return std::all_of(&difference[0], &difference[3], [](double d) { return std::abs(d) <= 0.001; });
    };
    // Opposite directions have a cross product of 0 and so give no axis, hence the half turn
    // below. Two vectors of length 0 count as agreeing and leave turn as constructed.
    const bool agree = isSmall(first - second), oppose = isSmall(first + second);

    KgeQuaternion turn;
    if (!agree && oppose)
        turn = KgeHalfTurn(first);
    else if (!agree)
        GetQuaternionFromPositionToPosition(turn, first, second);

    KgeRMatrix matrix;
    KmRtoVXYZ(angles, KmQtoR(matrix, turn));
    return true;
}

void KOzaVector2::Normalize() { KVNNormalize(*this, *this, 2); }

bool KOzaVector2::operator==(const KOzaVector2& other) const {
    return mComponents[0] == other[0] && mComponents[1] == other[1];
}

} // namespace ozaplugins_200602
