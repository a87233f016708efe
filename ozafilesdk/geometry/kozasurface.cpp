/*
 * Keeps the two counts of a surface grid in agreement with its control points when the grid is
 * made or transposed.
 */
#include "ozafilesdk/geometry/kozasurface.h"

#include "ozafilesdk/geometry/kozashape.h"

#include <limits>
#include <utility>

namespace ozaplugins_200602 {

void KOzaSurface::InitGrid(int uCount, int vCount) {
    const std::int64_t count = std::int64_t(uCount) * vCount;
    const bool isValid = uCount >= 0 && vCount >= 0 && count <= std::numeric_limits<int>::max();
    InitControlPoints(isValid ? static_cast<int>(count) : 0);

    // Two negative counts have a positive product, but then no points were made and the comparison
    // fails.
    const bool hasPoints = count > 0 && GetControlPointsCount() == count;
    mUCount = hasPoints ? uCount : 0;
    mVCount = hasPoints ? vCount : 0;
}

void KOzaSurface::ResetGrid() {
    mUCount = mVCount = 0;
    mUStep = mVStep = 0;
    mSurfaceMode = eSurfaceModeDefault;
}

void KOzaSurface::TransposeGrid() {
    KArrayTemplate<int> sources;
    // Entry i names the old place of new point i: a grid of 3 by 2 gives 0, 3, 1, 4, 2, 5. The old
    // counts are needed here, so they are swapped last.
    for (int u = 0; u < mUCount; ++u) {
        for (int v = 0; v < mVCount; ++v)
            sources.Add(v * mUCount + u);
    }
    KOzaGeometryBase::RenumberControlPoints(sources);
    for (int i = 0; i < GetShapeCount(); ++i)
        GetShape(i)->RenumberControlPoints(sources);

    std::swap(mUCount, mVCount);
    std::swap(mUStep, mVStep);
}

} // namespace ozaplugins_200602
