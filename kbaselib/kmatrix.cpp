/*
 * Implements the operations of the 4x4 matrix that the header leaves open. Composition, products
 * and transposition go to the Km functions, which work on the bare rows; sums, differences and
 * negation go row by row through GetRow and SetRow.
 */
#include "kbaselib/kmatrix.h"

using namespace ozaplugins_200602_KBaselib;

namespace ozaplugins_200602 {

KOzaMatrix::KOzaMatrix(const KOzaXMatrix& matrix) { KmMset(mRows, static_cast<const KgeAMatrix&>(matrix)); }

void KOzaMatrix::SetTRS(const KOzaVector4& T, const KOzaVector4& R, const KOzaVector4& S) {
    KgeRMatrix rotation;
    // Only the first three components of R are read as angles; R[3] has no effect.
    KmTRStoA(mRows, T, KmXYZtoR(rotation, R[0], R[1], R[2]), S);
}

void KOzaMatrix::SetTQS(const KOzaVector4& T, const KOzaQuaternion& Q, const KOzaVector4& S) {
    KgeRMatrix rotation;
    KmTRStoA(mRows, T, KmQtoR(rotation, Q), S);
}

void KOzaMatrix::SetRow(int row, const KOzaVector4& values) { std::copy_n(&values[0], 4, mRows.m[row]); }

KOzaVector4 KOzaMatrix::GetColumn(int column) const {
    return {Get(0, column), Get(1, column), Get(2, column), Get(3, column)};
}

void KOzaMatrix::SetColumn(int column, const KOzaVector4& values) {
    for (int row = 0; row < 4; ++row)
        Set(row, column, values[row]);
}

KOzaMatrix& KOzaMatrix::operator+=(const KOzaMatrix& other) {
    // Each row is computed in full before it is stored, so a matrix may be added to itself.
    for (int row = 0; row < 4; ++row)
        SetRow(row, GetRow(row) + other.GetRow(row));
    return *this;
}

KOzaMatrix& KOzaMatrix::operator-=(const KOzaMatrix& other) {
    for (int row = 0; row < 4; ++row)
        SetRow(row, GetRow(row) - other.GetRow(row));
    return *this;
}

KOzaMatrix KOzaMatrix::operator-() const {
    KOzaMatrix negated;
    for (int row = 0; row < 4; ++row)
        negated.SetRow(row, -GetRow(row));
    return negated;
}

KOzaMatrix& KOzaMatrix::operator*=(const KOzaMatrix& other) {
    // The result overwrites the left operand, so KmMM must accept a target that is also its input.
    KmMM(mRows, mRows, other.mRows);
    return *this;
}

KOzaMatrix KOzaMatrix::Transpose() const {
    KOzaMatrix transposed;
    KmMt(transposed.mRows, mRows);
    return transposed;
}

// Nearness does not carry over: with 0, 0.8e-6 and 1.6e-6 in one element, the first matrix equals
// the second and the second the third, but not the first the third.
bool KOzaMatrix::operator==(const KOzaMatrix& other) const { return KVNIsNear(*this, other, 16); }

} // namespace ozaplugins_200602
