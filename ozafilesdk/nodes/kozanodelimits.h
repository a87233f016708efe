#pragma once

#include "kbaselib/kvector.h"
#include "ozafilesdk/nodes/kkvtransform.h"

namespace ozaplugins_200602 {

class KOzaNode;

/// The minima and maxima of a node's translation, rotation or scaling: a view of one limit block of a
/// transform. Each axis has its own; limits that are on count whether or not the kind as a whole is active.
///
/// One without node stands for itself, as the rotation limits of a character's links do.
class KOzaLimits {
public:
    K_SDK_ALLOCATED

    enum ELimitKind : int { eTranslationLimits = 0, eRotationLimits = 1, eScalingLimits = 2 };

    /// Limits of a node's transform; null for limits that stand for themselves.
    explicit KOzaLimits(KOzaNode* node = nullptr, ELimitKind kind = eRotationLimits)
        : mNode(node), mKind(kind) {}
    /// A copy addresses the same node, or has limits of its own.
    KOzaLimits(const KOzaLimits& other);
    virtual ~KOzaLimits();

    /// Copies the whole transform that the other addresses: pivots, rotation order and all three limit
    /// blocks.
    KOzaLimits& operator=(const KOzaLimits& other);

    void SetLimitMinActive(bool x, bool y, bool z);
    void GetLimitMinActive(bool& x, bool& y, bool& z) const;
    void SetLimitMaxActive(bool x, bool y, bool z);
    void GetLimitMaxActive(bool& x, bool& y, bool& z) const;
    /// Whether any axis has a minimum or maximum.
    bool GetLimitSomethingActive() const { return GetBlock().HasFlags(KKVLimit::kAnyAxis); }

    // x, y and z; w is not kept and reads as 0.

    void SetLimitMin(const KOzaVector4& min);
    KOzaVector4 GetLimitMin() const;
    void SetLimitMax(const KOzaVector4& max);
    KOzaVector4 GetLimitMax() const;

    /// The limit as a whole.
    void SetLimitActive(bool active);
    bool GetLimitActive() const { return GetBlock().HasFlags(KKVLimit::kActive); }

private:
    const KKVTransform& GetTransform() const;
    /// For writing: made when it is missing.
    KKVTransform& GetOwnTransform();
    const KKVLimit& GetBlock() const;
    KKVLimit& GetOwnBlock();
    void SetAxisFlags(std::uint32_t xFlag, bool x, bool y, bool z);

    KOzaNode* mNode;
    /// Without a node only, and not before something is written.
    KKVTransform* mTransform = nullptr;
    ELimitKind mKind;
};

/// All limits of one node. It only addresses them, so it may be copied; KOzaNode::GetLimits gives one.
class KOzaNodeLimits {
public:
    explicit KOzaNodeLimits(KOzaNode& node);
    KOzaNodeLimits(const KOzaNodeLimits&) = default;
    /// Would change one node's limits and go on with another's.
    KOzaNodeLimits& operator=(const KOzaNodeLimits&) = delete;

    KOzaLimits mTranslationLimits;
    KOzaLimits mRotationLimits;
    KOzaLimits mScalingLimits;

    void SetTranslationLimitActive(bool active) { mTranslationLimits.SetLimitActive(active); }
    /// Also switches the node's rotation order, pre- and post-rotation on or off.
    void SetRotationLimitActive(bool active) { mRotationLimits.SetLimitActive(active); }
    void SetScalingLimitActive(bool active) { mScalingLimits.SetLimitActive(active); }
    bool GetTranslationLimitActive() const { return mTranslationLimits.GetLimitActive(); }
    bool GetRotationLimitActive() const { return mRotationLimits.GetLimitActive(); }
    bool GetScalingLimitActive() const { return mScalingLimits.GetLimitActive(); }

    /// The length at which the axis of a joint is drawn; 1 unless set.
    void SetAxisLength(double length);
    double GetAxisLength() const;

    KOzaNode* GetLimitedNode() const { return mNode; }

private:
    KOzaNode* mNode;
};

} // namespace ozaplugins_200602
