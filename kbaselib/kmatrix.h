#pragma once

#include "kbaselib/kxmatrix.h"

namespace ozaplugins_200602 {

/// A full 4x4 matrix, the identity at first: for bind poses and others that need not be affine.
///
/// Layout and conventions are those of KOzaXMatrix; here column 3 is copied, multiplied and compared too.
class KOzaMatrix {
public:
    KOzaMatrix() = default;
    KOzaMatrix(const KOzaXMatrix& matrix);
    KOzaMatrix(const KOzaVector4& T, const KOzaVector4& R, const KOzaVector4& S) { SetTRS(T, R, S); }
    KOzaMatrix(const KOzaVector4& T, const KOzaQuaternion& Q, const KOzaVector4& S) { SetTQS(T, Q, S); }

    void SetIdentity() { *this = KOzaMatrix(); }

    /// These leave column 3 as it was.
    void SetTRS(const KOzaVector4& T, const KOzaVector4& R, const KOzaVector4& S);
    void SetTQS(const KOzaVector4& T, const KOzaQuaternion& Q, const KOzaVector4& S);

    /// Indexes from 0 to 3; they are not tested.
    double Get(int row, int column) const { return mRows.m[row][column]; }
    void Set(int row, int column, double value) { mRows.m[row][column] = value; }
    KOzaVector4 GetRow(int row) const { return mRows.m[row]; }
    void SetRow(int row, const KOzaVector4& values);
    KOzaVector4 GetColumn(int column) const;
    void SetColumn(int column, const KOzaVector4& values);

    /// The sixteen elements themselves, row after row.
    K_PASSED_AS(double, mRows.m[0])
    K_PASSED_AS(ozaplugins_200602_KBaselib::KmRow, mRows.m)

    KOzaMatrix& operator+=(const KOzaMatrix& other);
    KOzaMatrix& operator-=(const KOzaMatrix& other);
    KOzaMatrix operator+(const KOzaMatrix& other) const { return KOzaMatrix(*this) += other; }
    KOzaMatrix operator-(const KOzaMatrix& other) const { return KOzaMatrix(*this) -= other; }
    KOzaMatrix operator-() const;

    /// The other matrix applied first, then this one.
    KOzaMatrix operator*(const KOzaMatrix& other) const { return KOzaMatrix(*this) *= other; }
    KOzaMatrix& operator*=(const KOzaMatrix& other);

    KOzaMatrix Transpose() const;

    /// Equal when none of the sixteen elements is further apart than 1e-6.
    bool operator==(const KOzaMatrix& other) const;
    bool operator==(const KOzaXMatrix& other) const { return *this == KOzaMatrix(other); }

private:
    ozaplugins_200602_KBaselib::KgeRows mRows;
};

} // namespace ozaplugins_200602
