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

namespace {

/// A half turn about an axis at right angles to a direction: X, or what is nearest to it.
KgeQuaternion GetHalfTurn(const KgeTVector& direction) {
    const bool isAlongX = std::abs(direction.x) > 0.9;
    double axis[3] = {isAlongX ? 0.0 : 1.0, isAlongX ? 1.0 : 0.0, 0.0};
    const double part = KVNDot(axis, direction, 3);
    for (int i = 0; i < 3; ++i)
        axis[i] -= part * direction[i];
    return {axis[0], axis[1], axis[2], 0.0};
}

} // namespace

bool KOzaVector4::AxisAlignmentInEulerAngle(KOzaVector4 origin, KOzaVector4 first, KOzaVector4 second,
                                            KOzaVector4& angles) {
    first -= origin;
    second -= origin;
    first.Normalize();
    second.Normalize();

    const auto isSmall = [](const KOzaVector4& difference) {
        return std::all_of(&difference[0], &difference[3], [](double d) { return std::abs(d) <= 0.001; });
    };
    const bool agree = isSmall(first - second), oppose = isSmall(first + second);

    const KgeTVector from{first[0], first[1], first[2]};
    KgeQuaternion turn;
    if (!agree && oppose)
        turn = GetHalfTurn(from);
    else if (!agree)
        GetQuaternionFromPositionToPosition(turn, from, KgeTVector{second[0], second[1], second[2]});

    KgeRMatrix matrix;
    KgeRVector rotation;
    KmRtoVXYZ(rotation, KmQtoR(matrix, turn));
    std::copy_n(static_cast<const double*>(rotation), 3, &angles[0]);
    return true;
}

void KOzaVector2::Normalize() { KVNNormalize(*this, *this, 2); }

bool KOzaVector2::operator==(const KOzaVector2& other) const {
    return mComponents[0] == other[0] && mComponents[1] == other[1];
}

} // namespace ozaplugins_200602
