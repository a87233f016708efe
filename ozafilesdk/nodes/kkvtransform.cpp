#include "ozafilesdk/nodes/kkvtransform.h"

#include <algorithm>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

double Divide(double dividend, double divisor) { return divisor == 0.0 ? 0.0 : dividend / divisor; }

/// The parent's scaling as the node sees it: turned into its frame, without the parent's own scaling for the
/// inherit type that leaves it out.
void GetInheritedScaling(KmRow* result, ETransformInheritType type, const KgeSMatrix& parentGlobal,
                         const KgeRMatrix& localRotation, const KgeSVector& parentLocalScaling) {
    KgeSMatrix inherited = parentGlobal;
    const double* own = parentLocalScaling;
    for (int i = 0; type == eInheritRrs && i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            inherited.m[i][j] = Divide(inherited.m[i][j], own[i]);

    // From here on in row vectors: the rotation, the scaling, the rotation undone.
    for (int i = 0; i < 3; ++i) {
        double row[3] = {};
        for (int j = 0; j < 3; ++j)
            for (int k = 0; k < 3; ++k)
                row[j] += localRotation.m[i][k] * inherited.m[k][j];
        for (int j = 0; j < 3; ++j)
            result[i][j] = row[0] * localRotation.m[j][0] + row[1] * localRotation.m[j][1] +
                           row[2] * localRotation.m[j][2];
    }
}

/// The product of 3x3 parts, the first applied first; the result may be neither of them.
void Multiply(KmRow* result, const KmRow* first, const KmRow* second) {
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            result[i][j] =
                first[i][0] * second[0][j] + first[i][1] * second[1][j] + first[i][2] * second[2][j];
}

/// The inverse of a 3x3 part by its cofactors; a singular one gives 0.
void Invert(KmRow* result, const KmRow* m) {
    double cofactors[3][3];
    for (int i = 0; i < 3; ++i) {
        const int i1 = (i + 1) % 3, i2 = (i + 2) % 3;
        for (int j = 0; j < 3; ++j) {
            const int j1 = (j + 1) % 3, j2 = (j + 2) % 3;
            cofactors[i][j] = m[i1][j1] * m[i2][j2] - m[i1][j2] * m[i2][j1];
        }
    }
    const double determinant =
        m[0][0] * cofactors[0][0] + m[0][1] * cofactors[0][1] + m[0][2] * cofactors[0][2];
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            result[i][j] = Divide(cofactors[j][i], determinant);
}

} // namespace

void KKVLimit::Clamp(double* vector) const {
    if (!HasFlags(kAnyAxis))
        return;
    const double* min = mMin;
    const double* max = mMax;
    for (int i = 0; i < 3; ++i) {
        if (HasFlags(kMinX << i) && min[i] > vector[i])
            vector[i] = min[i];
        if (HasFlags(kMaxX << i) && vector[i] > max[i])
            vector[i] = max[i];
    }
}

void KKVTransform::SumPivots(KgeTVector& out, const KgeRMatrix& rotation, const KgeSMatrix& scaling) const {
    double sum[3] = {0, 0, 0};
    const auto add = [&sum](const double* vector, double factor) {
        for (int i = 0; i < 3; ++i)
            sum[i] += factor * vector[i];
    };
    const auto rotate = [&sum, &rotation] {
        const double old[3] = {sum[0], sum[1], sum[2]};
        for (int i = 0; i < 3; ++i)
            sum[i] = old[0] * rotation.m[0][i] + old[1] * rotation.m[1][i] + old[2] * rotation.m[2][i];
    };

    // A point goes through the scaling about its pivot, then through the rotation about its own.
    if (mPivotFlags & kScalingPivot) {
        const double* pivot = mScalingPivot;
        for (int i = 0; i < 3; ++i)
            sum[i] = (1.0 - scaling.m[i][i]) * pivot[i];
    }
    if (mPivotFlags & kScalingOffset)
        add(mScalingOffset, 1.0);
    if (mPivotFlags & kRotationPivot) {
        add(mRotationPivot, -1.0);
        rotate();
        add(mRotationPivot, 1.0);
    } else if (mPivotFlags & (kScalingOffset | kScalingPivot)) {
        rotate();
    }
    if (mPivotFlags & kRotationOffset)
        add(mRotationOffset, 1.0);
    std::copy_n(sum, 3, static_cast<double*>(out));
}

void KKVTransform::LSM2GSM(KgeSMatrix& global, const KgeSMatrix& parentGlobal, const KgeSMatrix& local,
                           const KgeRMatrix& localRotation, const KgeSVector& parentLocalScaling) const {
    if (mInheritType == eInheritRrSs) {
        for (int i = 0; i < 3; ++i)
            for (int j = 0; j < 3; ++j)
                global.m[i][j] = i == j ? parentGlobal.m[i][i] * local.m[i][i] : 0.0;
    } else if (mInheritType == eInheritRSrs || mInheritType == eInheritRrs) {
        double inherited[3][4];
        GetInheritedScaling(inherited, mInheritType, parentGlobal, localRotation, parentLocalScaling);
        const KgeSMatrix own = local;
        Multiply(global.m, own.m, inherited);
    }
}

void KKVTransform::GSM2LSM(KgeSMatrix& local, const KgeSMatrix& parentGlobal, const KgeSMatrix& global,
                           const KgeRMatrix& localRotation, const KgeSVector& parentLocalScaling) const {
    if (mInheritType == eInheritRrSs) {
        for (int i = 0; i < 3; ++i)
            for (int j = 0; j < 3; ++j)
                local.m[i][j] = i == j ? Divide(global.m[i][i], parentGlobal.m[i][i]) : 0.0;
    } else if (mInheritType == eInheritRSrs || mInheritType == eInheritRrs) {
        double inherited[3][4], inverse[3][4];
        GetInheritedScaling(inherited, mInheritType, parentGlobal, localRotation, parentLocalScaling);
        Invert(inverse, inherited);
        const KgeSMatrix all = global;
        Multiply(local.m, all.m, inverse);
    }
}

} // namespace ozaplugins_200602
