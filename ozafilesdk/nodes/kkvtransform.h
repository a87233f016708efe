#pragma once

#include "kbaselib/kalloc.h"
#include "kbaselib/kgematrix.h"
#include "kbaselib/knamespaces.h"
#include "kbaselib/kxmatrix.h"

#include <cstdint>

namespace ozaplugins_200602 {

/// The order in which a node's rotation angles apply. The names and numbers are file content.
enum ERotationOrder : int {
    eEulerXYZ = 0,
    eEulerXZY = 1,
    eEulerYZX = 2,
    eEulerYXZ = 3,
    eEulerZXY = 4,
    eEulerZYX = 5,
    eSphericXYZ = 6,
};

/// How a node inherits its parent's scaling: axis by axis, in the parent's frame, or in the parent's frame
/// without the parent's own local scaling.
enum ETransformInheritType : int {
    eInheritRrSs = 0,
    eInheritRSrs = 1,
    eInheritRrs = 2,
};

/// The minima and maxima of one vector, each switched on by itself.
struct KKVLimit {
    enum kFlags : std::uint32_t {
        kActive = 1, ///< the limit as a whole; evaluation does not ask for it
        kMinX = 2,
        kMinY = 4,
        kMinZ = 8,
        kMaxX = 16,
        kMaxY = 32,
        kMaxZ = 64,
        kAnyAxis = 126,
    };

    std::uint32_t mFlags = 0;
    KgeTVector mMin;
    KgeTVector mMax;

    bool HasFlags(std::uint32_t flags) const { return (mFlags & flags) != 0; }
    void ModifyFlags(std::uint32_t flags, bool on) { mFlags = on ? mFlags | flags : mFlags & ~flags; }

    /// Brings x, y and z between the limits that are on. The maximum has the last word.
    void Clamp(double* vector) const;
};

/// What places a node's rotation and scaling, in the form in which evaluation reads it: one pivot set, the
/// inherit type and the limits.
struct KKVTransform {
    K_SDK_ALLOCATED

    enum kPivotFlags : std::uint32_t {
        kRotationOffset = 1,
        kRotationPivot = 2,
        kScalingOffset = 4,
        kScalingPivot = 8,
    };
    enum kRotationFlags : std::uint32_t { kPreRotation = 1, kPostRotation = 2 };

    KKVTransform() { mScalingLimit.mMin = mScalingLimit.mMax = {1, 1, 1, 1}; }

    std::uint32_t mPivotFlags = 0; ///< which of the four vectors are not 0
    ETransformInheritType mInheritType = eInheritRrSs;
    KgeTVector mRotationOffset;
    KgeTVector mRotationPivot;
    KgeTVector mScalingOffset;
    KgeTVector mScalingPivot;
    bool mRotationSpaceForLimitOnly = false;
    std::uint32_t mRotationFlags = 0; ///< which of the two matrices is no identity
    KgeRMatrix mPreRotation;
    KgeRMatrix mPostRotation;        ///< not inverted
    KKVRotationOrder mRotationOrder; ///< twice the ERotationOrder
    /// kActive also switches the rotation order, pre- and post-rotation on.
    KKVLimit mRotationLimit;
    KKVLimit mTranslationLimit;
    KKVLimit mScalingLimit;

    // A node's rotation angles stand for a matrix in their order. Before the rotation comes the inverse of
    // the post-rotation, after it the pre-rotation. All three count while the rotation limits are active,
    // unless only limits use them: the angles then are plain XYZ angles.

    bool IsRotationActive() const { return mRotationLimit.HasFlags(KKVLimit::kActive); }
    bool UsesRotationSpace() const { return IsRotationActive() && !mRotationSpaceForLimitOnly; }
    KKVRotationOrder GetAngleOrder() const { return UsesRotationSpace() ? mRotationOrder : eEulerXYZ; }
    /// The local rotation of a matrix that angles stand for; and back.
    void ToLocalRotation(KgeRMatrix& local, const KgeRMatrix& rotation) const;
    void FromLocalRotation(KgeRMatrix& rotation, const KgeRMatrix& local) const;
    /// Limits rotation angles. Where only limits use the rotation space, they act there, on those angles of
    /// the same rotation that they change least; an axis without limits counts as turning little. What is
    /// within the limits stays as it is.
    void ClampRotation(double* angles) const;

    /// The translation that offsets and pivots add for a local rotation and a local scaling, of which only
    /// the diagonal counts.
    void SumPivots(KgeTVector& out, const KgeRMatrix& rotation, const KgeSMatrix& scaling) const;

    /// The node's global scaling from its local one, by the inherit type; and back. An unknown type writes
    /// nothing; a scaling of 0 divides to 0.
    void LSM2GSM(KgeSMatrix& global, const KgeSMatrix& parentGlobal, const KgeSMatrix& local,
                 const KgeRMatrix& localRotation, const KgeSVector& parentLocalScaling) const;
    void GSM2LSM(KgeSMatrix& local, const KgeSMatrix& parentGlobal, const KgeSMatrix& global,
                 const KgeRMatrix& localRotation, const KgeSVector& parentLocalScaling) const;

private:
    void AddRotationSpace(KgeRMatrix& rotation) const;
    void RemoveRotationSpace(KgeRMatrix& rotation) const;
};

/// The inverse of a 3x3 part, which may hold shear. An axis scaled to 0 stays 0. Row 3 is overwritten.
void KKVInvert(KgeAMatrix& result, const KgeAMatrix& matrix);

/// The inverse of a whole transform, by the same rules: unlike KOzaXMatrix::Inverse, it is right with shear,
/// which nodes have that are turned below an unevenly scaled one.
KOzaXMatrix KKVInverse(const KOzaXMatrix& matrix);

} // namespace ozaplugins_200602
