#include "kbaselib/kquaternion.h"

using namespace ozaplugins_200602_KBaselib;

namespace ozaplugins_200602 {

namespace {
constexpr int kSphericalXYZ = 12;
}

void KOzaQuaternion::Set(double x, double y, double z, double w) {
    mComponents[0] = x;
    mComponents[1] = y;
    mComponents[2] = z;
    mComponents[3] = w;
}

KOzaQuaternion KOzaQuaternion::Product(const KOzaQuaternion& other) const {
    KOzaQuaternion product;
    KmQQ(product, *this, other);
    return product;
}

void KOzaQuaternion::Normalize() { KVNNormalize(*this, *this, 4); }

void KOzaQuaternion::Conjugate() {
    for (int i = 0; i < 3; ++i)
        mComponents[i] = -mComponents[i];
}

void KOzaQuaternion::ComposeSphericalXYZ(KOzaVector4 angles) {
    KmVtoQspherical(*this, angles);
    Normalize();
}

KOzaVector4 KOzaQuaternion::DecomposeSphericalXYZ() const {
    KgeRMatrix rotation;
    KOzaVector4 angles;
    KKVRotationOrder(kSphericalXYZ).M2V(angles, KmQtoR(rotation, *this));
    return angles * kDegreesToRadians;
}

bool KOzaQuaternion::operator==(const KOzaQuaternion& other) const { return KVNIsNear(*this, other, 4); }

} // namespace ozaplugins_200602
