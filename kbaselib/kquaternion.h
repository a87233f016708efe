#pragma once

#include "kbaselib/kvector.h"

namespace ozaplugins_200602 {

/// A quaternion: x, y, z and, last, the scalar part w. A new one is (0, 0, 0, 0), which is no rotation yet.
class KOzaQuaternion : public KOzaComponents<KOzaQuaternion, 4> {
public:
    KOzaQuaternion() = default;
    KOzaQuaternion(double x, double y, double z, double w) { Set(x, y, z, w); }
    KOzaQuaternion(const KgeQuaternion& other) { Set(other.x, other.y, other.z, other.w); }
    operator KgeQuaternion() const { return {GetAt(0), GetAt(1), GetAt(2), GetAt(3)}; }

    void Set(double x, double y, double z, double w);

    /// The Hamilton product, this one on the left: the other's rotation first, then this one's.
    KOzaQuaternion Product(const KOzaQuaternion& other) const;

    /// A quaternion of length 0 stays as it is.
    void Normalize();
    void Conjugate();

    /// Spherical XYZ angles in degrees: a twist about X, then the swing that Y and Z describe together.
    void ComposeSphericalXYZ(KOzaVector4 angles);

    /// Angles of the same rotation, in radians: those that it was composed of, unless they turn X onto -X.
    KOzaVector4 DecomposeSphericalXYZ() const;

    /// Equal when no component is further apart than 1e-6.
    bool operator==(const KOzaQuaternion& other) const;
    bool operator==(const KgeQuaternion& other) const { return *this == KOzaQuaternion(other); }
};

} // namespace ozaplugins_200602
