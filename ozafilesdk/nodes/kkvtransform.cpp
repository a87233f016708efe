#include "ozafilesdk/nodes/kkvtransform.h"

#include "kbaselib/ktrigonometry.h"
#include "kbaselib/kvector.h"

#include <algorithm>
#include <cmath>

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

/// Unlike KmRtoVXYZ, this loses nothing where the middle axis turns by nearly 90 degrees.
void ToAngles(double* angles, KKVRotationOrder order, const KgeRMatrix& rotation) {
    if (order.mOrder > 0 && order.mOrder <= 2 * eSphericXYZ)
        order.M2V(angles, rotation);
    else
        KmRtoVord(angles, rotation, 2 * eEulerXYZ);
}

/// Finds, of all angles that stand for the same rotation, those that limits change least. Each may have full
/// turns more or less, and all three change when the middle axis is turned over: a knee that may bend by 150
/// degrees about Y, and does by 120, is not one that bends by 60 and turns by 180 about X and Z.
class AngleChoice {
public:
    AngleChoice(KKVRotationOrder order, const KKVLimit& limit) : mLimit(limit), mOrder(order.mOrder) {
        mLimit.Clamp(mRest);
        for (int i = 0; i < 3; ++i) {
            const bool hasBoth = limit.HasFlags(KKVLimit::kMinX << i) && limit.HasFlags(KKVLimit::kMaxX << i);
            if (hasBoth)
                mRest[i] = (limit.mMin[i] + limit.mMax[i]) / 2;
            mIsOpen[i] = !hasBoth || limit.mMax[i] - limit.mMin[i] >= 360;
        }
    }

    void Apply(KgeRVector& angles) const {
        Unwind(angles, 0);
        if (mOrder == 2 * eSphericXYZ)
            return;
        // Unknown orders count as XYZ.
        const auto [first, middle, last] = KmEulerAxis[mOrder > 0 && mOrder < 12 ? mOrder : 0];
        KgeRVector others;
        for (int i = 0; i < 3; ++i) {
            others[i] = 180 + (i == middle ? -angles[i] : angles[i]);
            Unwind(others, i);
            Unwind(angles, i);
        }
        if (GetCost(others) < GetCost(angles))
            angles = others;

        const bool isEven = (middle - first + 3) % 3 == 1;
        const auto [sine, cosine] = KmSinCos(angles[middle] * kDegreesToRadians);
        if (std::abs(cosine) < 1e-5)
            ShareTurn(angles, first, last, isEven == (sine > 0) ? 1 : -1);
    }

private:
    KgeRVector Clamp(KgeRVector angles) const {
        mLimit.Clamp(angles);
        return angles;
    }

    /// Brings an angle within half a turn of where its axis rests.
    void Unwind(KgeRVector& angles, int axis) const {
        angles[axis] = mRest[axis] + std::remainder(angles[axis] - mRest[axis], 360);
    }

    /// How much limits change, and how far axes without limits turn. Else a single limit would never hold
    /// anything, since the other two axes could turn over.
    double GetCost(const KgeRVector& angles) const {
        const KgeRVector limited = Clamp(angles);
        // A change counts twice, as two axes may turn for one. Nearly: round angles must not lead to a tie.
        double cost = 2.001 * KOzaVector4(angles).Distance(KOzaVector4(limited));
        for (int i = 0; i < 3; ++i)
            cost += mIsOpen[i] ? std::abs(std::remainder(limited[i], 360)) : 0;
        return cost;
    }

    /// With the middle axis at 90 degrees the other two are in line. What one of them may not turn, the other
    /// one does.
    void ShareTurn(KgeRVector& angles, int first, int last, int direction) const {
        KgeRVector limited = Clamp(angles);
        if (limited[first] == angles[first] && limited[last] == angles[last])
            return;
        angles[last] += direction * (mRest[first] - angles[first]);
        Unwind(angles, last);
        limited = Clamp(angles);
        angles[first] = mRest[first] + direction * (limited[last] - angles[last]);
        angles[last] = limited[last];
    }

    const KKVLimit& mLimit;
    const int mOrder;
    KgeRVector mRest; ///< the middle between the limits or, with one of them, what it allows next to 0
    bool mIsOpen[3];  ///< whether an axis may turn all the way round, or has a limit on one side only
};

} // namespace

void KKVInvert(KgeAMatrix& result, const KgeAMatrix& matrix) {
    // What is left of an axis that was scaled to 0 and then turned may be rounding.
    KgeAMatrix rows = matrix;
    double lengths[3];
    for (int i = 0; i < 3; ++i)
        lengths[i] = KVNLength(matrix[i], 3);
    const double longest = std::max({lengths[0], lengths[1], lengths[2]});
    for (int i = 0; i < 3; ++i) {
        if (!(lengths[i] > kRoundingRest * longest))
            std::fill_n(rows.m[i], 3, 0.0);
    }

    // A flattened matrix has no inverse. Its rows then count as axes that have nothing to do with each other.
    const double determinant = KmRdet(rows);
    if (!(std::abs(determinant) > kRoundingRest * lengths[0] * lengths[1] * lengths[2])) {
        KmAi(result, rows);
        return;
    }

    // Each column is at right angles to the two rows that it does not belong to.
    KgeAMatrix inverse;
    for (int j = 0; j < 3; ++j) {
        double column[3];
        KVNCross(column, matrix[(j + 1) % 3], matrix[(j + 2) % 3]);
        for (int i = 0; i < 3; ++i)
            inverse.m[i][j] = column[i] / determinant;
    }
    result = inverse;
}

KOzaXMatrix KKVInverse(const KOzaXMatrix& matrix) {
    KgeAMatrix inverse;
    KKVInvert(inverse, matrix);
    std::fill_n(inverse.m[3], 3, 0.0);
    const KOzaVector4 moved = KOzaXMatrix(inverse).MultT(matrix.GetRow(3));
    for (int i = 0; i < 3; ++i)
        inverse.m[3][i] = 0.0 - moved[i]; // never -0, which files would show
    return inverse;
}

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

void KKVTransform::AddRotationSpace(KgeRMatrix& rotation) const {
    if (mRotationFlags & kPostRotation) {
        KgeRMatrix inverse;
        KmRR(rotation, rotation, KmRi(inverse, mPostRotation));
    }
    if (mRotationFlags & kPreRotation)
        KmRR(rotation, mPreRotation, rotation);
}

void KKVTransform::RemoveRotationSpace(KgeRMatrix& rotation) const {
    if (mRotationFlags & kPostRotation)
        KmRR(rotation, rotation, mPostRotation);
    if (mRotationFlags & kPreRotation)
        KmRiR(rotation, mPreRotation, rotation);
}

void KKVTransform::ToLocalRotation(KgeRMatrix& local, const KgeRMatrix& rotation) const {
    local = rotation;
    if (UsesRotationSpace())
        AddRotationSpace(local);
}

void KKVTransform::FromLocalRotation(KgeRMatrix& rotation, const KgeRMatrix& local) const {
    rotation = local;
    if (UsesRotationSpace())
        RemoveRotationSpace(rotation);
}

void KKVTransform::ClampRotation(double* angles) const {
    // Angles that are in the space already must not become others on the way through a matrix: (0, 120, 0)
    // would come back as (180, 60, 180), and limits on X would turn it.
    const bool isPlainSpace = mRotationFlags == 0 && mRotationOrder.mOrder == eEulerXYZ;
    if (!mRotationSpaceForLimitOnly || !IsRotationActive() || isPlainSpace ||
        !mRotationLimit.HasFlags(KKVLimit::kAnyAxis)) {
        mRotationLimit.Clamp(angles);
        return;
    }
    KgeRMatrix rotation;
    KmXYZtoR(rotation, angles[0], angles[1], angles[2]);
    RemoveRotationSpace(rotation);
    KgeRVector inSpace;
    ToAngles(inSpace, mRotationOrder, rotation);
    AngleChoice(mRotationOrder, mRotationLimit).Apply(inSpace);

    // Within the limits, but for rounding, the angles stay as they are, with all their full turns.
    KgeRVector limited = inSpace;
    mRotationLimit.Clamp(limited);
    if (KOzaVector4(limited) == KOzaVector4(inSpace))
        return;
    mRotationOrder.V2M(rotation, limited);
    AddRotationSpace(rotation);
    ToAngles(angles, eEulerXYZ, rotation);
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
        KgeAMatrix inherited, inverse;
        GetInheritedScaling(inherited.m, mInheritType, parentGlobal, localRotation, parentLocalScaling);
        KKVInvert(inverse, inherited);
        const KgeSMatrix all = global;
        Multiply(local.m, all.m, inverse.m);
    }
}

} // namespace ozaplugins_200602
