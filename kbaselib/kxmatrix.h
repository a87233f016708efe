#pragma once

#include "kbaselib/knamespaces.h"
#include "kbaselib/kquaternion.h"

namespace ozaplugins_200602 {

/// An affine transform: translation, rotation and scaling in one matrix, the identity at first.
///
/// Points are row vectors; A * B applies B first. Rows 0 to 2 are the scaled axes, row 3 is the translation.
/// Angles are in degrees, in the order XYZ. The vectors returned have a w of 0.
///
/// Reading the parts back: the scale factors are the lengths of the first three rows, all three negative when
/// the transform mirrors; the rotation is what remains. Shear is lost. An axis scaled to 0 keeps a direction,
/// at right angles to the other two. Operations leave column 3 alone unless they say otherwise.
class KOzaXMatrix {
public:
    KOzaXMatrix() = default;
    KOzaXMatrix(const KOzaXMatrix& other) { *this = other; }
    KOzaXMatrix(const KgeAMatrix& other) { *this = other; }
    KOzaXMatrix(const KOzaVector4& T, const KOzaVector4& R, const KOzaVector4& S) { SetTRS(T, R, S); }

    KOzaXMatrix& operator=(const KOzaXMatrix& other) { return *this = other.mRows; }
    KOzaXMatrix& operator=(const KgeAMatrix& other);

    /// Sets all sixteen elements.
    void SetIdentity() { mRows = KgeAMatrix(); }

    /// Indexes from 0 to 3; they are not tested.
    double Get(int row, int column) const { return mRows.m[row][column]; }
    KOzaVector4 GetRow(int row) const { return mRows.m[row]; }
    KOzaVector4 GetColumn(int column) const;

    /// The sixteen elements themselves, row after row.
    K_PASSED_AS(double, mRows.m[0])
    K_PASSED_AS(ozaplugins_200602_KBaselib::KmRow, mRows.m)
    operator KgeAMatrix&() { return mRows; }
    operator const KgeAMatrix&() const { return mRows; }

    KOzaVector4 GetT() const;
    KOzaVector4 GetR() const;
    KOzaQuaternion GetQ() const;
    KOzaVector4 GetS() const;

    void SetTRS(const KOzaVector4& T, const KOzaVector4& R, const KOzaVector4& S);

    /// The quaternion may have any length.
    void SetTQS(const KOzaVector4& T, const KOzaQuaternion& Q, const KOzaVector4& S);

    /// Each replaces one part, reads the others back and builds the matrix anew, without its shear.
    void SetT(const KOzaVector4& T);
    void SetR(const KOzaVector4& R) { SetTRS(GetT(), R, GetS()); }
    void SetQ(const KOzaQuaternion& Q) { SetTQS(GetT(), Q, GetS()); }
    void SetS(const KOzaVector4& S) { SetTRS(GetT(), GetR(), S); }

    KOzaXMatrix operator*(const KOzaXMatrix& other) const;
    KOzaXMatrix& operator*=(const KOzaXMatrix& other);

    /// The inverse of a transform without shear; an axis scaled to 0 stays 0.
    KOzaXMatrix Inverse() const;

    /// Of all sixteen elements, as the negation.
    KOzaXMatrix Transpose() const;
    KOzaXMatrix operator-() const;

    /// These scale the 3x3 part. The result of the first two has no translation; the others keep theirs.
    KOzaXMatrix operator*(double factor) const { return Scaled(factor); }
    KOzaXMatrix operator/(double divisor) const { return Scaled(1.0 / divisor); }
    KOzaXMatrix& operator*=(double factor) { return Scale(factor); }
    KOzaXMatrix& operator/=(double divisor) { return Scale(1.0 / divisor); }

    /// The point transformed.
    KOzaVector4 MultT(const KOzaVector4& T) const;

    /// The rotation, or the scaling, of this transform applied after the given one.
    KOzaVector4 MultR(const KOzaVector4& R) const;
    KOzaVector4 MultS(const KOzaVector4& S) const;

    /// The quaternion of the 3x3 part as it is, scaling included, times the given one.
    KOzaQuaternion MultQ(const KOzaQuaternion& Q) const;

    /// Equal when no element outside column 3 is further apart than 1e-6.
    bool operator==(const KOzaXMatrix& other) const;

private:
    void GetRS(KOzaVector4& R, KOzaVector4& S) const;
    KOzaXMatrix Scaled(double factor) const;
    KOzaXMatrix& Scale(double factor);

    KgeAMatrix mRows;
};

/// The angles of a transform that must come back as it was: GetR rounds them where the transform turns by
/// nearly 90 degrees about Y.
KOzaVector4 GetExactR(const KOzaXMatrix& matrix);

} // namespace ozaplugins_200602
