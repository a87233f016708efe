/*
 * Builds an affine matrix from its parts and reads the parts back, with mRows as the only state.
 * Whole transforms are composed in SetTRS and SetTQS; the getters of rotation and scaling take the
 * matrix apart with KmAtoRS first. Composing overwrites the matrix, so whoever replaces one part
 * must have read the others before.
 */
#include "kbaselib/kxmatrix.h"

using namespace ozaplugins_200602_KBaselib;

namespace ozaplugins_200602 {

KOzaXMatrix& KOzaXMatrix::operator=(const KgeAMatrix& other) {
    // Three elements a row: column 3 keeps what it held, which in a new matrix is that of the
    // identity.
    for (int i = 0; i < 4; ++i)
        std::copy_n(other.m[i], 3, mRows.m[i]);
    return *this;
}

KOzaVector4 KOzaXMatrix::GetColumn(int column) const {
    return {mRows.m[0][column], mRows.m[1][column], mRows.m[2][column], mRows.m[3][column]};
}

KOzaVector4 KOzaXMatrix::GetT() const { return {mRows.m[3][0], mRows.m[3][1], mRows.m[3][2], 0}; }

void KOzaXMatrix::GetRS(KOzaVector4& R, KOzaVector4& S) const {
    KgeRMatrix rotation;
    KmAtoRS(rotation, S, mRows, true);
    KmRtoVXYZ(R, rotation);
}

KOzaVector4 KOzaXMatrix::GetR() const {
    KOzaVector4 angles, scaling;
    GetRS(angles, scaling);
    return angles;
}

KOzaQuaternion KOzaXMatrix::GetQ() const {
    // Going by way of GetR makes the quaternion describe the same rotation as the angles, their
    // rounding included.
    const KOzaVector4 angles = GetR();
    KgeRMatrix rotation;
    KOzaQuaternion quaternion;
    KmRtoQ(quaternion, KmXYZtoR(rotation, angles[0], angles[1], angles[2]));
    return quaternion;
}

KOzaVector4 KOzaXMatrix::GetS() const {
    KgeRMatrix rotation;
    KOzaVector4 scaling;
    KmAtoRS(rotation, scaling, mRows, true);
    return scaling;
}

void KOzaXMatrix::SetT(const KOzaVector4& T) {
    KOzaVector4 angles, scaling;
    GetRS(angles, scaling);
    SetTRS(T, angles, scaling);
}

void KOzaXMatrix::SetTRS(const KOzaVector4& T, const KOzaVector4& R, const KOzaVector4& S) {
    KgeRMatrix rotation;
    KmTRStoA(mRows, T, KmXYZtoR(rotation, R[0], R[1], R[2]), S);
}

void KOzaXMatrix::SetTQS(const KOzaVector4& T, const KOzaQuaternion& Q, const KOzaVector4& S) {
    KgeRMatrix rotation;
    KmTRStoA(mRows, T, KmQtoR(rotation, Q), S);
}

KOzaXMatrix KOzaXMatrix::operator*(const KOzaXMatrix& other) const {
    KOzaXMatrix product;
    KmAA(product.mRows, mRows, other.mRows);
    return product;
}

KOzaXMatrix& KOzaXMatrix::operator*=(const KOzaXMatrix& other) {
    KmAA(mRows, mRows, other.mRows);
    return *this;
}

KOzaXMatrix KOzaXMatrix::Inverse() const {
    KOzaXMatrix inverse;
    KmAi(inverse.mRows, mRows);
    return inverse;
}

KOzaXMatrix KOzaXMatrix::Transpose() const {
    KOzaXMatrix transposed;
    KmMt(transposed.mRows, mRows);
    return transposed;
}

KOzaXMatrix KOzaXMatrix::operator-() const {
    KOzaXMatrix negated(*this);
    for (double(&row)[4] : negated.mRows.m)
        std::transform(row, row + 4, row, std::negate());
    return negated;
}

KOzaXMatrix KOzaXMatrix::Scaled(double factor) const {
    KOzaXMatrix scaled(*this);
    // Scale leaves row 3 alone, so the translation is cleared in the copy beforehand.
    std::fill_n(scaled.mRows.m[3], 3, 0.0);
    return scaled.Scale(factor);
}

KOzaXMatrix& KOzaXMatrix::Scale(double factor) {
    const double factors[] = {factor, factor, factor};
    KmRS(mRows, mRows, factors);
    return *this;
}

KOzaVector4 KOzaXMatrix::MultT(const KOzaVector4& T) const {
    KOzaVector4 transformed;
    for (int j = 0; j < 3; ++j)
        transformed[j] = T[0] * mRows.m[0][j] + T[1] * mRows.m[1][j] + T[2] * mRows.m[2][j] + mRows.m[3][j];
    return transformed;
}

KOzaVector4 KOzaXMatrix::MultR(const KOzaVector4& R) const {
    KOzaXMatrix product;
    // The product first lends its storage to the rotation of R and then receives the result, so
    // KmRR reads and writes the same matrix here.
    KmRR(product.mRows, mRows, KmXYZtoR(product.mRows, R[0], R[1], R[2]));
    return product.GetR();
}

KOzaVector4 KOzaXMatrix::MultS(const KOzaVector4& S) const {
    KOzaXMatrix product;
    KmRS(product.mRows, mRows, S);
    // The factors are read back from the product, not multiplied: on an identity, S = (-1, 1, 1)
    // mirrors and comes back as (-1, -1, -1).
    return product.GetS();
}

KOzaQuaternion KOzaXMatrix::MultQ(const KOzaQuaternion& Q) const {
    KOzaQuaternion product;
    KmQQ(product, KmRtoQ(product, mRows), Q);
    return product;
}

bool KOzaXMatrix::operator==(const KOzaXMatrix& other) const {
    for (int i = 0; i < 4; ++i)
        if (!KVNIsNear(mRows.m[i], other.mRows.m[i], 3))
            return false;
    return true;
}

KOzaVector4 GetExactR(const KOzaXMatrix& matrix) {
    KgeRMatrix rotation;
    KOzaVector4 angles, scaling;
    KmAtoRS(rotation, scaling, matrix, true);
    // Takes the matrix apart as GetRS does; only this last conversion to angles differs.
    KmRtoVord(angles, rotation, 0);
    return angles;
}

} // namespace ozaplugins_200602
