#pragma once

#include "kbaselib/kgematrix.h"
#include "kfcurve/kfcurvenode.h"

#include <memory>

namespace ozaplugins_200602_KFCurve {

/// The curves of a rotation node's three children, in the order X, Y and Z. Null when the node is of another
/// type, or a child is missing, without a curve, or in the place of another axis.
struct KFCurveRotationCurves {
    KFCurveRotationCurves() = default;
    explicit KFCurveRotationCurves(const KFCurveNode& node);
    explicit operator bool() const { return Curves[0]; }

    KFCurve* Curves[3] = {};

    std::int64_t CountKeys() const {
        std::int64_t count = 0;
        for (const KFCurve* curve : Curves)
            count += curve->KeyGetCount();
        return count;
    }

    bool HaveKeysAtSameTimes() const;
    /// Brings keys of different curves to one time that are less than gsTimeEpsilon apart: rounding did that.
    void JoinCloseKeys() const;

    // Of curves that do.

    KgeRVector GetAngles(int key) const;
    /// Files may hold angles that are no numbers, or so large that no others can follow them.
    bool IsUsable(int key) const;
    /// The first usable key from that one on, or the number of keys.
    int FindUsable(int key) const;
};

/// A rotation node, in the order XYZ, around three curves that stay their owner's.
class KFCurveRotationNode {
public:
    explicit KFCurveRotationNode(KFCurve* const* curves);
    ~KFCurveRotationNode();

    KFCurveNode& operator*() const { return *mNode; }

private:
    std::unique_ptr<KFCurveNode> mNode;
};

/// The keys of a rotation: one time and three angles each. Filters work on them and then put them into the
/// node that they came from.
class KFCurveRotationKeys {
public:
    /// No keys; all else is as in these curves.
    explicit KFCurveRotationKeys(const KFCurveRotationCurves& source);

    /// Copies the keys. When asked to, it first joins those that are close, and adds those that a curve lacks
    /// and another one has. False when the curves have their keys at different times.
    bool CopyFrom(const KFCurveRotationCurves& source, bool synchronise);

    const KFCurveRotationCurves& GetCurves() const { return mCurves; }
    int GetCount() const { return mCurves.Curves[0]->KeyGetCount(); }
    KTime GetTime(int key) const { return mCurves.Curves[0]->KeyGetTime(key); }
    void SetAngles(int key, const KgeRVector& angles);

    /// These add behind the last key: a smooth key, or a copy.
    void Append(KTime time, const KgeRVector& angles);
    void Append(const KFCurveRotationKeys& source, int key);

    /// Replaces the node's keys between two times by these.
    void ReplaceKeysOf(KFCurveNode& node, KTime start, KTime stop) const;

private:
    std::unique_ptr<KFCurveNode> mNode;
    KFCurveRotationCurves mCurves;
};

} // namespace ozaplugins_200602_KFCurve
