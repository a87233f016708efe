#pragma once

#include "kbaselib/ksdkvector.h"
#include "kbaselib/kvector.h"

#include <cstdint>

namespace ozaplugins_200602 {

/// A face of a DXF file.
struct KDxfFace {
    /// From 1 to 255; 0 for none.
    int Color;
    int CornerCount;
    int Corners[4];
};

/// Points and the faces between them: what one entity of a DXF file shows, or many together.
class KDxfShape {
public:
    KSdkVector<KOzaVector4> Points;
    KSdkVector<KDxfFace> Faces;

    void Clear();
    /// Adds all of another shape. With weld, corners go to the first point that equals theirs, where there is
    /// one already.
    void Add(const KDxfShape& shape, bool weld);

private:
    struct Place {
        std::uint32_t Hash;
        int Point;
    };

    int FindPoint(const KOzaVector4& point);
    void IndexPoints();
    template <typename Operation> Place& VisitCell(double x, double y, double z, Operation operation);

    /// The points by the cells of a grid, with places between them that have none. It follows when a point is
    /// sought: many shapes need no grid.
    KSdkVector<Place> mGrid;
    std::size_t mIndexedCount = 0;
};

} // namespace ozaplugins_200602
