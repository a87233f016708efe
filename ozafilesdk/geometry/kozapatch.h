#pragma once

#include "ozafilesdk/geometry/kozasurface.h"

namespace ozaplugins_200602 {

/// A surface of evenly spaced curves of one kind along U and of one kind along V. The w of its control points
/// means nothing.
class KOzaPatch : public KOzaSurface {
public:
    K_DECLARE_NODE_ATTRIBUTE(KOzaPatch, ePatch)

    enum EPatchType : int { eBezier = 0, eBezierQuadric = 1, eCardinal = 2, eBSpline = 3, eLinear = 4 };

    explicit KOzaPatch(KOzaSdkManager& manager) : KOzaSurface(manager) {}
    KOzaPatch& operator=(const KOzaPatch&) = default;

    KString GetTypeName() override { return "Patch"; }

    /// Everything but the geometry part, control points included, becomes that of a new patch.
    void Reset();

    /// Replaces the control points.
    void InitControlPoints(int uCount, EPatchType uType, int vCount, EPatchType vType);
    EPatchType GetPatchUType() const { return mUType; }
    EPatchType GetPatchVType() const { return mVType; }

    /// A closed direction goes on from its last control point to its first.
    void SetClosed(bool u, bool v) {
        mUClosed = u;
        mVClosed = v;
    }
    bool GetUClosed() const { return mUClosed; }
    bool GetVClosed() const { return mVClosed; }

    // Whether the ends are capped; files keep it.

    void SetUCapped(bool bottom, bool top) {
        mUCappedBottom = bottom;
        mUCappedTop = top;
    }
    void SetVCapped(bool bottom, bool top) {
        mVCappedBottom = bottom;
        mVCappedTop = top;
    }
    bool GetUCappedBottom() const { return mUCappedBottom; }
    bool GetUCappedTop() const { return mUCappedTop; }
    bool GetVCappedBottom() const { return mVCappedBottom; }
    bool GetVCappedTop() const { return mVCappedTop; }

private:
    EPatchType mUType = eLinear;
    EPatchType mVType = eLinear;
    bool mUClosed = false;
    bool mVClosed = false;
    bool mUCappedBottom = false;
    bool mUCappedTop = false;
    bool mVCappedBottom = false;
    bool mVCappedTop = false;
};

} // namespace ozaplugins_200602
