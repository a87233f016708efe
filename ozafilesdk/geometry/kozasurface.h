#pragma once

#include "ozafilesdk/geometry/kozageometry.h"

namespace ozaplugins_200602 {

/// What NURBS and patches share: a grid of control points along two directions, U and V, and how finely it is
/// tessellated and shown. Control point (u, v) is entry v * GetUCount() + u.
class KOzaSurface : public KOzaGeometry {
public:
    int GetUCount() const { return mUCount; }
    int GetVCount() const { return mVCount; }

    /// The samples that the converter makes along each span; below 1 counts as 1.
    void SetStep(int u, int v) {
        mUStep = u;
        mVStep = v;
    }
    int GetUStep() const { return mUStep; }
    int GetVStep() const { return mVStep; }

    void SetSurfaceMode(ESurfaceMode mode) { mSurfaceMode = mode; }
    ESurfaceMode GetSurfaceMode() const { return mSurfaceMode; }

    /// Whether every point of the grid exists: a shape, for one, may come with fewer points than its surface.
    bool HasGridPoints(const KOzaGeometryBase& points) const {
        return std::int64_t(mUCount) * mVCount <= points.GetControlPointsCount();
    }

protected:
    explicit KOzaSurface(KOzaSdkManager& manager) : KOzaGeometry(manager) {}
    KOzaSurface& operator=(const KOzaSurface&) = default;

    /// Makes the control points. Counts below 0, or of more points than fit, leave none and counts of 0.
    void InitGrid(int uCount, int vCount);
    void ResetGrid();
    /// Exchanges U and V: counts, steps and the order of the points, those of the shapes too. Links stay.
    void TransposeGrid();

private:
    int mUCount = 0;
    int mVCount = 0;
    int mUStep = 0;
    int mVStep = 0;
    ESurfaceMode mSurfaceMode = eSurfaceModeDefault;
};

} // namespace ozaplugins_200602
