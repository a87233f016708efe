#pragma once

#include "ozafilesdk/nodes/kozanode.h"

namespace ozaplugins_200602 {

/// A node's limits in the words of older files: for translation, rotation and scaling an automatic mode, a
/// switch, a default, a minimum and a maximum; for the rotation its kind, its axes and the length at which
/// they are drawn.
///
/// It keeps nothing itself. Everything is read from and written to the node's limits and its source pivot
/// set.
class KOzaLimitsUtilities {
public:
    enum ELimitType : int { eTranslation = 0, eRotation = 1, eScaling = 2 };
    enum ERotationType : int { eSpheric = 0, eEuler = 1 };
    enum ERotationClampType : int { eClampEuler = 0, eClampSpheric = 1 };

    explicit KOzaLimitsUtilities(const KOzaNodeLimits& limits) : mNode(*limits.GetLimitedNode()) {}

    // An unknown type is automatic, switched off and 0; setting it does nothing.

    /// Automatic limits are not active, and UpdateAutomatic fills them.
    void SetAuto(ELimitType type, bool automatic);
    bool GetAuto(ELimitType type) const;
    /// Switches the minima and maxima of all axes. On means that any is.
    void SetEnable(ELimitType type, bool enable);
    bool GetEnable(ELimitType type) const;
    /// That of the rotation is its pre-rotation; the others become both minimum and maximum.
    void SetDefault(ELimitType type, const KOzaVector4& value);
    KOzaVector4 GetDefault(ELimitType type) const;
    void SetMin(ELimitType type, const KOzaVector4& min);
    KOzaVector4 GetMin(ELimitType type) const;
    void SetMax(ELimitType type, const KOzaVector4& max);
    KOzaVector4 GetMax(ELimitType type) const;

    /// Either spheric or Euler angles, in the order XYZ.
    void SetRotationType(ERotationType type);
    ERotationType GetRotationType() const;
    /// Follows from the rotation type, so setting it does nothing.
    void SetRotationClampType(ERotationClampType) {}
    ERotationClampType GetRotationClampType() const;
    /// The post-rotation.
    void SetRotationAxis(const KOzaVector4& axis);
    KOzaVector4 GetRotationAxis() const;
    void SetAxisLength(double length) { mNode.GetLimits().SetAxisLength(length); }
    double GetAxisLength() const { return mNode.GetLimits().GetAxisLength(); }

    /// Derives the automatic limits, and the frame in which a joint turns, from the pose of a node in the
    /// default take. Nothing happens for a root.
    void UpdateAutomatic(KOzaNode* node);

    /// Where the bone of a node ends, seen from the node: at its farthest child of the same kind, else at its
    /// farthest child, else at its end site.
    static KOzaVector4 GetEndPointTranslation(const KOzaNode* node);
    /// The control point farthest from the node; 0 without geometry.
    static KOzaVector4 GetEndSite(const KOzaNode* node);

private:
    KOzaLimits GetLimits(ELimitType type) const;
    void UpdateRotation(KOzaNode& node);

    KOzaNode& mNode;
};

} // namespace ozaplugins_200602
