#pragma once

#include "kbaselib/ksdkvector.h"
#include "kbaselib/kvector.h"

#include <cstddef>

namespace ozaplugins_200602 {

/// At right angles to a polygon, on the side from where its corners go round counter-clockwise; twice as long
/// as its area is large. The function answers the point of a corner.
template <typename GetPoint> KOzaVector4 GetPolygonNormal(int cornerCount, GetPoint getPoint) {
    KOzaVector4 normal, side;
    for (int i = 1; i < cornerCount; ++i) {
        const KOzaVector4 next = getPoint(i) - getPoint(0);
        if (i > 1)
            normal += side.CrossProduct(next);
        side = next;
    }
    return normal;
}

/// Splits polygons into triangles that cover them once, whatever their shape and the plane that they lie in.
///
///     KPolygonSplitter splitter;
///     for (const KSdkVector<KOzaVector4>& points : polygons)
///         AddTriangles(splitter.Split(points));
///
/// A polygon may have holes that a cut joins to the outline, and need not be quite flat. An outline that
/// crosses itself, or that would take too long, gets triangles that overlap. One splitter serves many
/// polygons, and keeps its memory from one to the next.
class KPolygonSplitter {
public:
    /// Three corner numbers for each triangle, which hold until the next call. There are two triangles fewer
    /// than corners. Without inward corners, they are those of KTriangulation.
    const KSdkVector<int>& Split(const KSdkVector<KOzaVector4>& points);

    /// Whether the polygon is more than 180 degrees wide at some corner.
    bool HasInwardCorners(const KSdkVector<KOzaVector4>& points);

private:
    struct Point {
        double X, Y;
        bool operator==(const Point&) const = default;
    };
    struct Corner {
        Point Place;
        int Previous, Next;
        /// Which of those that wait it is; -1 once it is removed.
        int Turn;
    };
    struct Box {
        Point Min, Max;
    };
    struct Ear;

    void Flatten(const KSdkVector<KOzaVector4>& points);
    void RemoveDoubles();
    void Remove(int corner);
    void AddTriangle(int corner);

    void CutEars(double gap);
    void Wait(int corner);
    void CutOff(int corner);
    bool IsSpike(int corner, double gap) const;
    bool IsEar(int corner, double gap);
    bool IsFree(const Ear& ear, std::size_t box);
    bool IsFree(const Ear& ear, const Point& from, const Point& to) const;
    Box MakeBox(std::size_t index) const;
    void SplitRest();

    KSdkVector<int> mTriangles;

    /// The polygon as seen from the side that it faces, and how large it is.
    KSdkVector<Corner> mCorners;
    double mSize = 0.0;
    /// One of the corners that are left, and their number.
    int mFirst = 0;
    int mCount = 0;

    KSdkVector<int> mWaiting;
    /// A tree: each box is around those at twice its index and after that. The last ones are around the edges
    /// that begin at each corner.
    KSdkVector<Box> mBoxes;
    /// How many of them were looked at or made anew.
    int mWork = 0;
};

} // namespace ozaplugins_200602
