#include "ozafilesdk/geometry/kozamesh.h"

#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozashape.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace ozaplugins_200602 {

namespace {

using CornerLists = KArrayTemplate<KArrayTemplate<KOzaMesh::KDuplicateVertex>*>;

/// Makes an element direct and by control point. What belonged to corners or polygons goes to the control
/// points that have them; without a corner they get zero.
template <typename Element>
void MakeByControlPoint(Element& element, const KArrayTemplate<int>& corners,
                        const KArrayTemplate<int>& polygons) {
    decltype(element.mDirectArray) values;
    values.Resize(corners.GetCount());
    for (int i = 0; i < values.GetCount(); ++i)
        values[i] = element.mDirectArray[element.FindCornerValue({corners[i], i, polygons[i]})];
    element.mMappingMode = KOzaLayerElement::eByControlPoint;
    element.mReferenceMode = KOzaLayerElement::eDirect;
    element.mDirectArray = values;
    element.mIndexArray.Clear();
}

void MakeNormalsAndUVsByControlPoint(const KOzaGeometryBase& geometry, const KArrayTemplate<int>& corners,
                                     const KArrayTemplate<int>& polygons) {
    if (auto* normals = geometry.FindElement<KOzaLayerElementNormal>(0))
        MakeByControlPoint(*normals, corners, polygons);
    if (auto* UVs = geometry.FindElement<KOzaLayerElementUV>(0))
        MakeByControlPoint(*UVs, corners, polygons);
}

/// Turns an element by control point into one by polygon vertex, with the same values at all corners.
template <typename Element> void SpreadToCorners(Element& element, const int* points, int cornerCount) {
    if (element.mMappingMode != KOzaLayerElement::eByControlPoint)
        return;
    KArrayTemplate<int> indices;
    indices.Resize(cornerCount);
    for (int i = 0; i < indices.GetCount(); ++i)
        indices[i] = std::max(element.GetDirectIndex(points[i]), 0);
    element.mMappingMode = KOzaLayerElement::eByPolygonVertex;

    // Everybody expects a normal itself at each corner; for the others, an index is the usual form.
    if constexpr (std::is_same_v<Element, KOzaLayerElementNormal>) {
        const KArrayTemplate<KOzaVector4> normals(element.mDirectArray);
        element.mReferenceMode = KOzaLayerElement::eDirect;
        element.mIndexArray.Clear();
        element.mDirectArray.Resize(indices.GetCount());
        for (int i = 0; i < indices.GetCount(); ++i)
            element.mDirectArray[i] = normals[indices[i]];
    } else {
        element.mReferenceMode = KOzaLayerElement::eIndexToDirect;
        element.mIndexArray = indices;
    }
}

void SpreadSeamsToCorners(const KOzaGeometryBase& geometry, const int* points, int cornerCount) {
    for (int i = 0; i < geometry.GetLayerCount(); ++i) {
        const KOzaLayer* layer = geometry.GetLayer(i);
        if (layer->GetNormals())
            SpreadToCorners(*layer->GetNormals(), points, cornerCount);
        if (layer->GetUVs())
            SpreadToCorners(*layer->GetUVs(), points, cornerCount);
        if (layer->GetVertexColors())
            SpreadToCorners(*layer->GetVertexColors(), points, cornerCount);
    }
}

std::uint64_t Mix(std::uint64_t hash, double value) {
    // Adding zero turns -0 into 0.
    value += 0.0;
    std::uint64_t bits;
    std::memcpy(&bits, &value, sizeof(bits));
    hash = (hash ^ bits) * 0x9E3779B97F4A7C15u;
    return hash ^ hash >> 32;
}

/// For each control point a number that stands for how it moves: its weights, and its places in all shapes.
/// Lips that are closed lie together, but open with different ones.
KArrayTemplate<std::uint64_t> GetMotions(const KOzaGeometry& geometry) {
    KArrayTemplate<std::uint64_t> motions;
    motions.Resize(geometry.GetControlPointsCount());
    for (int i = 0; i < geometry.GetLinkCount(); ++i) {
        const KOzaLink& link = *geometry.GetLink(i);
        for (int j = 0; j < link.GetControlPointIndicesCount(); ++j) {
            // The sum does not depend on the order in which a link lists its points.
            if (const double weight = link.GetControlPointWeights()[j]; weight != 0.0)
                motions[link.GetControlPointIndices()[j]] += Mix(i + 1, weight);
        }
    }
    for (int i = 0; i < geometry.GetShapeCount(); ++i) {
        const KOzaShape& shape = *geometry.GetShape(i);
        for (int j = 0; j < std::min(shape.GetControlPointsCount(), motions.GetCount()); ++j) {
            for (int axis = 0; axis < 3; ++axis)
                motions[j] = Mix(motions[j], shape.GetControlPoints()[j][axis]);
        }
    }
    return motions;
}

/// Finds the last earlier point that lies where another one does and moves as it does: a grid with cells a
/// few times as wide as equal positions may lie apart, so that only the cells at which a point nearly touches
/// are looked at.
class PointGrid {
public:
    PointGrid(const KArrayTemplate<KOzaVector4>& points, const KArrayTemplate<std::uint64_t>& motions)
        : mPoints(points), mMotions(motions) {
        int bucketCount = 16;
        while (bucketCount < points.GetCount() && bucketCount < (1 << 28))
            bucketCount *= 2;
        mBuckets.Resize(bucketCount);
        mNext.Resize(points.GetCount());
    }

    /// False when no memory was left for it.
    bool IsOK() const {
        return mBuckets.GetCount() > 0 && mNext.GetCount() == mPoints.GetCount() &&
               mMotions.GetCount() == mPoints.GetCount();
    }

    /// -1 when there is none.
    int FindLast(int index) const {
        const KOzaVector4& point = mPoints[index];
        double cells[3][2];
        for (int axis = 0; axis < 3; ++axis) {
            cells[axis][0] = GetCell(point[axis] - kReach);
            cells[axis][1] = GetCell(point[axis] + kReach);
        }
        int last = -1;
        for (int i = 0; i < 8; ++i) {
            const int side[3] = {i & 1, i >> 1 & 1, i >> 2 & 1};
            // An axis on which both sides lie in one cell has only the first.
            bool isRepeated = false;
            for (int axis = 0; axis < 3; ++axis)
                isRepeated |= side[axis] && cells[axis][0] == cells[axis][1];
            if (isRepeated)
                continue;
            int found = *GetBucket(index, cells[0][side[0]], cells[1][side[1]], cells[2][side[2]]) - 1;
            while (found > last && !(mMotions[found] == mMotions[index] && mPoints[found] == point))
                found = mNext[found] - 1;
            last = std::max(last, found);
        }
        return last;
    }

    /// Points are added in their order. One that moves like a point before at exactly the same place takes
    /// its place, so that a heap of them is as quickly searched as one.
    void Add(int index) {
        const KOzaVector4& point = mPoints[index];
        int* bucket = GetBucket(index, GetCell(point[0]), GetCell(point[1]), GetCell(point[2]));
        int* link = bucket;
        for (int tries = 0; *link > 0 && tries < kMaxTries; ++tries) {
            const int other = *link - 1;
            if (mMotions[other] == mMotions[index] &&
                std::equal(&point[0], &point[0] + 3, &mPoints[other][0])) {
                *link = mNext[other];
                break;
            }
            link = &mNext[other];
        }
        mNext[index] = *bucket;
        *bucket = index + 1;
    }

private:
    /// A little more than equal positions are apart.
    static constexpr double kReach = 1.01e-6;
    static constexpr double kCellWidth = 8e-6;
    static constexpr int kMaxTries = 64;

    static double GetCell(double coordinate) { return std::floor(coordinate / kCellWidth); }

    /// Where the points of a cell are that move like this one.
    int* GetBucket(int index, double x, double y, double z) const {
        const std::uint64_t hash = Mix(Mix(Mix(mMotions[index], x), y), z);
        return &mBuckets[static_cast<int>(hash & static_cast<unsigned>(mBuckets.GetCount() - 1))];
    }

    const KArrayTemplate<KOzaVector4>& mPoints;
    const KArrayTemplate<std::uint64_t>& mMotions;
    /// The last point of each bucket, and for each point the one before it there. They count from 1.
    KArrayTemplate<int> mBuckets;
    KArrayTemplate<int> mNext;
};

} // namespace

// Splitting.

void KOzaMesh::BuildSplitList(CornerLists& splitList, ESplitObject object) const {
    if (object != eControlPoints || !GetLayer(0))
        return;

    // The lists get the size that they need.
    KArrayTemplate<int> cornerCounts;
    cornerCounts.Resize(GetControlPointsCount());
    for (int point : mPolygonVertices) {
        if (cornerCounts.ValidateIndex(point))
            ++cornerCounts[point];
    }
    for (int count : cornerCounts) {
        auto* entries = new KArrayTemplate<KDuplicateVertex>(count);
        if (splitList.Add(entries) < 0)
            delete entries;
    }
    // Without memory for all of them, nothing is split.
    if (splitList.GetCount() < GetControlPointsCount() || splitList.Find(nullptr) >= 0)
        return DeleteAndClear(splitList);

    const auto* normals = FindElement<KOzaLayerElementNormal>(0);
    const auto* UVs = FindElement<KOzaLayerElementUV>(0);
    const bool hasCornerNormals = normals && normals->mMappingMode == KOzaLayerElement::eByPolygonVertex;
    int newPoint = GetControlPointsCount();
    for (int polygon = 0; polygon < mPolygons.GetCount(); ++polygon) {
        for (int i = 0; i < mPolygons[polygon].mSize; ++i) {
            const int corner = mPolygons[polygon].mIndex + i;
            const int point = mPolygonVertices[corner];
            if (!mControlPoints.ValidateIndex(point))
                continue;
            KDuplicateVertex entry{corner, point, KOzaVector4(0, 0, 0, hasCornerNormals ? 0 : 1), {}};
            if (splitList[point]->GetCount() > 0)
                entry.mNewVertexIndex = newPoint++;
            const int normal = normals ? normals->FindCornerValue({corner, point, polygon}) : -1;
            if (normal >= 0)
                entry.mNormal = normals->mDirectArray[normal];
            const int UV = UVs ? UVs->FindCornerValue({corner, point, polygon}) : -1;
            if (UV >= 0)
                entry.mUV = UVs->mDirectArray[UV];
            if (splitList[point]->Add(entry) < 0)
                return DeleteAndClear(splitList);
        }
    }
}

void KOzaMesh::SplitPointsForHardEdge(const CornerLists& splitList) {
    if (splitList.GetCount() == 0)
        return;

    // Of each control point after the split: which one it copies, its corner, and the polygon of that.
    const int oldCount = GetControlPointsCount();
    int newCount = oldCount;
    for (const auto* entries : splitList)
        newCount += std::max(entries->GetCount() - 1, 0);
    KArrayTemplate<int> sources;
    KArrayTemplate<int> corners;
    KArrayTemplate<int> polygons;
    for (KArrayTemplate<int>* list : {&sources, &corners, &polygons}) {
        if (list->Reserve(newCount) < newCount)
            return;
    }

    // A corner without control point must not get one of the new ones by chance.
    for (int& point : mPolygonVertices) {
        if (!mControlPoints.ValidateIndex(point))
            point = -1;
    }

    for (int i = 0; i < newCount; ++i) {
        sources.Add(i < oldCount ? i : -1);
        corners.Add(-1);
        polygons.Add(-1);
    }
    for (int point = 0; point < std::min(splitList.GetCount(), oldCount); ++point) {
        for (const KDuplicateVertex& entry : *splitList[point]) {
            sources.SetAt(entry.mNewVertexIndex, point);
            corners.SetAt(entry.mNewVertexIndex, entry.mVertexPolyIndex);
            mPolygonVertices.SetAt(entry.mVertexPolyIndex, entry.mNewVertexIndex);
        }
    }
    for (int polygon = 0; polygon < mPolygons.GetCount(); ++polygon) {
        for (int i = 0; i < mPolygons[polygon].mSize; ++i)
            polygons.SetAt(mPolygonVertices[mPolygons[polygon].mIndex + i], polygon);
    }

    RenumberControlPoints(sources);
    MakeNormalsAndUVsByControlPoint(*this, corners, polygons);
    for (int i = 0; i < GetShapeCount(); ++i)
        MakeNormalsAndUVsByControlPoint(*GetShape(i), corners, polygons);

    // What the list says counts.
    auto* normals = FindElement<KOzaLayerElementNormal>(0);
    auto* UVs = FindElement<KOzaLayerElementUV>(0);
    for (const auto* entries : splitList) {
        for (const KDuplicateVertex& entry : *entries) {
            if (normals)
                normals->mDirectArray.SetAt(entry.mNewVertexIndex, entry.mNormal);
            if (UVs)
                UVs->mDirectArray.SetAt(entry.mNewVertexIndex, entry.mUV);
        }
    }
}

// Merging.

bool KOzaMesh::BuildMergeList(KArrayTemplate<int>& mergeList, ESplitObject object, bool fullSearch) const {
    if (object != eControlPoints)
        return false;
    mergeList.Resize(GetControlPointsCount());
    for (int i = 0; i < mergeList.GetCount(); ++i)
        mergeList[i] = i;

    const KArrayTemplate<std::uint64_t> motions = GetMotions(*this);
    PointGrid grid(mControlPoints, motions);
    bool hasDuplicates = false;
    for (int i = 0; grid.IsOK() && i < mergeList.GetCount(); ++i) {
        const int earlier = grid.FindLast(i);
        if (earlier >= 0) {
            mergeList[i] = earlier;
            hasDuplicates = true;
        }
        if (fullSearch || !hasDuplicates)
            grid.Add(i);
    }
    return hasDuplicates;
}

void KOzaMesh::MergePointsForPolygonVerteNormals(const KArrayTemplate<int>& mergeList) {
    // The points that stay, and for each old point the place of the one that it is merged into.
    KArrayTemplate<int> sources;
    KArrayTemplate<int> newPoints;
    for (KArrayTemplate<int>* list : {&sources, &newPoints}) {
        if (list->Reserve(GetControlPointsCount()) < GetControlPointsCount())
            return;
    }
    for (int i = 0; i < GetControlPointsCount(); ++i) {
        const int target = mergeList.ValidateIndex(i) ? mergeList[i] : i;
        const bool isMerged = target >= 0 && target < i;
        newPoints.Add(isMerged ? newPoints[target] : sources.Add(i));
    }
    if (sources.GetCount() == GetControlPointsCount())
        return;

    SpreadSeamsToCorners(*this, GetPolygonVertices(), GetPolygonVertexCount());
    for (int i = 0; i < GetShapeCount(); ++i)
        SpreadSeamsToCorners(*GetShape(i), GetPolygonVertices(), GetPolygonVertexCount());
    for (int& point : mPolygonVertices) {
        if (newPoints.ValidateIndex(point))
            point = newPoints[point];
    }
    RenumberControlPoints(sources);
}

} // namespace ozaplugins_200602
