#include "kbaselib/kpolygonsplitter.h"

#include "kbaselib/kgeometry.h"

#include <algorithm>
#include <cmath>

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::kRoundingRest;
using ozaplugins_200602_KBaselib::KTriangulation;

namespace {

/// Points this near to each other are at one place. As all distances here, it is a part of the polygon's
/// size.
constexpr double kSamePlace = 1e-6;

template <typename Point> double GetDistance(const Point& a, const Point& b) {
    return std::max(std::abs(b.X - a.X), std::abs(b.Y - a.Y));
}

/// Twice the area of a triangle, below 0 when it goes round clockwise. It is also how far c lies to the left
/// of the way from a to b, times the length of that.
template <typename Point> double GetDoubleArea(const Point& a, const Point& b, const Point& c) {
    return (b.X - a.X) * (c.Y - a.Y) - (b.Y - a.Y) * (c.X - a.X);
}

/// Whether the way from a to b to c goes back at b, or stands still.
template <typename Point> bool GoesBack(const Point& a, const Point& b, const Point& c) {
    return (b.X - a.X) * (c.X - b.X) + (b.Y - a.Y) * (c.Y - b.Y) <= 0;
}

} // namespace

const KSdkVector<int>& KPolygonSplitter::Split(const KSdkVector<KOzaVector4>& points) {
    const int count = static_cast<int>(points.size());
    mTriangles.clear();
    if (!HasInwardCorners(points)) {
        mTriangles.resize(3 * std::max(count - 2, 0));
        KTriangulation(mTriangles.data(), count);
        return mTriangles;
    }

    // Doubles are gone already, and leave flat triangles.
    for (int i = 0; i < count; ++i)
        if (mCorners[i].Turn < 0)
            AddTriangle(i);

    mWork = 0;
    mBoxes.resize(2 * mCorners.size());
    for (std::size_t i = mBoxes.size() - 1; i > 0; --i)
        mBoxes[i] = MakeBox(i);

    // Where a cut goes through another corner, a flat triangle remains: other ears come first. Outlines that
    // were rounded, aren't flat or cross themselves may leave none, unless something may reach into them.
    for (const double gap : {kSamePlace, -kRoundingRest, -2 * kSamePlace, -1e-4, -1e-2})
        CutEars(gap * mSize);
    SplitRest();
    return mTriangles;
}

bool KPolygonSplitter::HasInwardCorners(const KSdkVector<KOzaVector4>& points) {
    if (points.size() <= 3)
        return false;
    Flatten(points);
    RemoveDoubles();
    for (const Corner& corner : mCorners) {
        const Point &a = mCorners[corner.Previous].Place, &b = corner.Place, &c = mCorners[corner.Next].Place;
        const double rest = kRoundingRest * mSize * (GetDistance(a, b) + GetDistance(b, c));
        const double area = GetDoubleArea(a, b, c);
        if (corner.Turn >= 0 && (area < -rest || (area <= rest && GoesBack(a, b, c))))
            return true;
    }
    return false;
}

/// Moves the polygon along its normal onto one of the planes between the axes.
void KPolygonSplitter::Flatten(const KSdkVector<KOzaVector4>& points) {
    mFirst = 0;
    mCount = static_cast<int>(points.size());
    const KOzaVector4 normal =
        GetPolygonNormal(mCount, [&points](int i) -> const KOzaVector4& { return points[i]; });
    int z = 0;
    for (const int axis : {1, 2})
        if (std::abs(normal[axis]) > std::abs(normal[z]))
            z = axis;
    const int x = (z + (normal[z] < 0 ? 2 : 1)) % 3;
    const int y = 3 - x - z;
    const double slopeX = normal[x] / normal[z], slopeY = normal[y] / normal[z];

    mCorners.clear();
    Point min{0, 0}, max{0, 0};
    for (int i = 0; i < mCount; ++i) {
        const KOzaVector4 point = points[i] - points[0];
        const Point place{point[x] - point[z] * slopeX, point[y] - point[z] * slopeY};
        min = {std::min(min.X, place.X), std::min(min.Y, place.Y)};
        max = {std::max(max.X, place.X), std::max(max.Y, place.Y)};
        mCorners.push_back({place, i > 0 ? i - 1 : mCount - 1, i + 1 < mCount ? i + 1 : 0, 0});
    }
    mSize = GetDistance(min, max);
}

/// Where the outline turns inwards, several corners at one place may hide that.
void KPolygonSplitter::RemoveDoubles() {
    for (int i = mCount - 1; i >= 0 && mCount > 3; --i)
        if (GetDistance(mCorners[i].Place, mCorners[mCorners[i].Next].Place) <= kSamePlace * mSize)
            Remove(i);
}

/// The corner keeps the neighbours that it had.
void KPolygonSplitter::Remove(int corner) {
    Corner& removed = mCorners[corner];
    mCorners[removed.Previous].Next = removed.Next;
    mCorners[removed.Next].Previous = removed.Previous;
    removed.Turn = -1;
    mFirst = removed.Next;
    --mCount;
}

/// Between a corner and its neighbours.
void KPolygonSplitter::AddTriangle(int corner) {
    mTriangles.insert(mTriangles.end(), {mCorners[corner].Previous, corner, mCorners[corner].Next});
}

// Ears: corners whose triangle has no part of the outline in it.

/// The last side of its triangle is the cut. Distances come times the length of their side.
struct KPolygonSplitter::Ear {
    Point Corners[3];
    Box Bounds;
    double Reaches[3]; ///< how far the outline may come in over each side
    double Gap;        ///< between the cut and other corners
    int Next;          ///< the corner after it
};

/// Cuts off ears until none are left. Other corners keep the gap to each cut; below 0, it is how far the
/// outline may reach into the ear.
void KPolygonSplitter::CutEars(double gap) {
    mWaiting.clear();
    for (int corner = mFirst, i = 0; i < mCount; ++i, corner = mCorners[corner].Next)
        Wait(corner);

    // That takes half a second. Only outlines of many thousand corners need more.
    constexpr int kMostWork = 50'000'000;
    for (int turn = 0; turn < static_cast<int>(mWaiting.size()) && mWork < kMostWork; ++turn) {
        int ear = mWaiting[turn];
        if (mCorners[ear].Turn != turn || !(IsSpike(ear, gap) || IsEar(ear, gap)))
            continue;
        // Spikes that remain lie outside the polygon, and so would ears beside them.
        while (ear >= 0 && mCount > 3) {
            CutOff(ear);
            const int previous = mCorners[ear].Previous, next = mCorners[ear].Next;
            ear = IsSpike(previous, gap) ? previous : IsSpike(next, gap) ? next : -1;
        }
    }
}

void KPolygonSplitter::Wait(int corner) {
    mCorners[corner].Turn = static_cast<int>(mWaiting.size());
    mWaiting.push_back(corner);
}

void KPolygonSplitter::CutOff(int corner) {
    AddTriangle(corner);
    Remove(corner);
    const Corner& removed = mCorners[corner];
    for (const int changed : {corner, removed.Previous})
        for (std::size_t i = mCorners.size() + changed; i > 0; i /= 2, ++mWork)
            mBoxes[i] = MakeBox(i);

    // When the neighbours wait again, behind all others, no triangle gets much longer than the rest.
    Wait(removed.Previous);
    Wait(removed.Next);
}

/// Whether the outline goes back at a corner the way it came, with nothing between.
bool KPolygonSplitter::IsSpike(int number, double gap) const {
    const Corner& corner = mCorners[number];
    const Point &a = mCorners[corner.Previous].Place, &b = corner.Place, &c = mCorners[corner.Next].Place;
    const double reach = std::max(-gap, kRoundingRest * mSize) * (GetDistance(a, b) + GetDistance(b, c));
    return std::abs(GetDoubleArea(a, b, c)) <= reach && GoesBack(a, b, c);
}

bool KPolygonSplitter::IsEar(int number, double gap) {
    const Corner& corner = mCorners[number];
    const Point &a = mCorners[corner.Previous].Place, &b = corner.Place, &c = mCorners[corner.Next].Place;
    const double ab = GetDistance(a, b), bc = GetDistance(b, c), ca = GetDistance(c, a);
    const double rest = kRoundingRest * mSize;
    if (GetDoubleArea(a, b, c) <= std::max(gap, rest) * (ab + bc))
        return false;
    const Box bounds = {{std::min({a.X, b.X, c.X}), std::min({a.Y, b.Y, c.Y})},
                        {std::max({a.X, b.X, c.X}), std::max({a.Y, b.Y, c.Y})}};
    const double reach = std::max(-gap, rest);
    return IsFree({{a, b, c}, bounds, {reach * ab, reach * bc, reach * ca}, gap * ca, corner.Next}, 1);
}

/// Whether the outline stays out of an ear, as far as a box is around it.
bool KPolygonSplitter::IsFree(const Ear& ear, std::size_t box) {
    const auto& [min, max] = mBoxes[box];
    if (min.X > ear.Bounds.Max.X || max.X < ear.Bounds.Min.X || min.Y > ear.Bounds.Max.Y ||
        max.Y < ear.Bounds.Min.Y)
        return true;

    ++mWork;
    if (box < mCorners.size())
        return IsFree(ear, 2 * box) && IsFree(ear, 2 * box + 1);
    const int number = static_cast<int>(box - mCorners.size());
    const Point& from = mCorners[number].Place;
    const Point& to = mCorners[mCorners[number].Next].Place;
    // With an edge back along the cut, the ear is the last of a part that holds others together at its
    // corners. These come first.
    if (from == ear.Corners[2] && to == ear.Corners[0] && number != ear.Next)
        return false;
    return IsFree(ear, from, to);
}

/// The same for one edge. The corner where it begins keeps the gap to the cut, too.
bool KPolygonSplitter::IsFree(const Ear& ear, const Point& from, const Point& to) const {
    // Each side leaves a part of the edge that lies within it.
    double begin = 0, end = 1;
    bool isCornerNear = true;
    for (int i = 0; i < 3; ++i) {
        const Point &a = ear.Corners[i], &b = ear.Corners[(i + 1) % 3];
        const double area = GetDoubleArea(a, b, from);
        const double first = area - ear.Reaches[i];
        const double last = GetDoubleArea(a, b, to) - ear.Reaches[i];
        isCornerNear = isCornerNear && (i < 2 ? first > 0 : area > -ear.Gap);
        if (first <= 0 && last <= 0)
            end = 0;
        else if (first < 0)
            begin = std::max(begin, first / (first - last));
        else if (last < 0)
            end = std::min(end, first / (first - last));
    }
    return begin >= end && !isCornerNear;
}

KPolygonSplitter::Box KPolygonSplitter::MakeBox(std::size_t index) const {
    const auto surround = [](const Box& a, const Box& b) {
        return Box{{std::min(a.Min.X, b.Min.X), std::min(a.Min.Y, b.Min.Y)},
                   {std::max(a.Max.X, b.Max.X), std::max(a.Max.Y, b.Max.Y)}};
    };
    if (index < mCorners.size())
        return surround(mBoxes[2 * index], mBoxes[2 * index + 1]);

    const Corner& corner = mCorners[index - mCorners.size()];
    if (corner.Turn < 0)
        return {{INFINITY, INFINITY}, {-INFINITY, -INFINITY}};
    const Point& next = mCorners[corner.Next].Place;
    return surround({corner.Place, corner.Place}, {next, next});
}

/// Splits the last triangle, or whatever has no ears.
void KPolygonSplitter::SplitRest() {
    mWaiting.clear();
    for (int corner = mFirst, i = 0; i < mCount; ++i, corner = mCorners[corner].Next)
        mWaiting.push_back(corner);
    const std::size_t first = mTriangles.size();
    mTriangles.resize(first + 3 * (mCount - 2));
    KTriangulation(mTriangles.data() + first, mCount);
    for (std::size_t i = first; i < mTriangles.size(); ++i)
        mTriangles[i] = mWaiting[mTriangles[i]];
}

} // namespace ozaplugins_200602
