#include "ozafilesdk/geometryformats/kdxfshape.h"

#include "ozafilesdk/geometryformats/knumberhash.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace ozaplugins_200602 {

namespace {

/// A little more than what equal points may be apart, and a cell with room for several of those.
constexpr double kReach = 2e-6;
constexpr double kCellSize = 16 * kReach;

double GetCell(double coordinate) { return std::floor(coordinate / kCellSize); }

/// The cells along one axis where a coordinate like this one may be: near a border, there are two.
struct Cells {
    explicit Cells(double coordinate) : Numbers{GetCell(coordinate - kReach), GetCell(coordinate + kReach)} {}
    const double* begin() const { return Numbers; }
    const double* end() const { return Numbers + (Numbers[0] == Numbers[1] ? 1 : 2); }

    double Numbers[2];
};

} // namespace

void KDxfShape::Clear() {
    Points.clear();
    Faces.clear();
    mGrid.clear();
    mIndexedCount = 0;
}

void KDxfShape::Add(const KDxfShape& shape, bool weld) {
    const int first = static_cast<int>(Points.size());
    if (!weld)
        Points.insert(Points.end(), shape.Points.begin(), shape.Points.end());
    for (KDxfFace face : shape.Faces) {
        for (int i = 0; i < face.CornerCount; ++i)
            face.Corners[i] = weld ? FindPoint(shape.Points[face.Corners[i]]) : first + face.Corners[i];
        Faces.push_back(face);
    }
}

/// The first point that equals this one, which is added when there is none.
int KDxfShape::FindPoint(const KOzaVector4& point) {
    IndexPoints();
    int found = -1;
    const auto compare = [&](int candidate) {
        if ((found < 0 || candidate < found) && Points[candidate] == point)
            found = candidate;
    };
    for (const double x : Cells(point[0]))
        for (const double y : Cells(point[1]))
            for (const double z : Cells(point[2]))
                VisitCell(x, y, z, compare);
    if (found >= 0)
        return found;
    Points.push_back(point);
    return static_cast<int>(Points.size()) - 1;
}

/// Brings the points into the grid that are new since then.
void KDxfShape::IndexPoints() {
    if (2 * Points.size() >= mGrid.size()) {
        mGrid.assign(std::bit_ceil(4 * Points.size() + 16), {0, -1});
        mIndexedCount = 0;
    }
    for (; mIndexedCount < Points.size(); ++mIndexedCount) {
        const KOzaVector4& point = Points[mIndexedCount];
        // Where many points lie in one place, the first one is enough.
        bool isKnown = false;
        Place& place = VisitCell(GetCell(point[0]), GetCell(point[1]), GetCell(point[2]), [&](int candidate) {
            isKnown = isKnown || std::equal(&point[0], &point[3], &Points[candidate][0]);
        });
        if (!isKnown)
            place.Point = static_cast<int>(mIndexedCount);
    }
}

/// Calls the operation with each point of a cell, and answers the place for the next one.
template <typename Operation>
KDxfShape::Place& KDxfShape::VisitCell(double x, double y, double z, Operation operation) {
    const double cell[] = {x, y, z};
    KNumberHash hash;
    hash.Add(cell, 3);
    std::size_t i = hash.Get();
    while (mGrid[i &= mGrid.size() - 1].Point >= 0) {
        if (mGrid[i].Hash == hash.Get())
            operation(mGrid[i].Point);
        ++i;
    }
    mGrid[i].Hash = hash.Get();
    return mGrid[i];
}

} // namespace ozaplugins_200602
