#pragma once

#include "host/scene.h"

namespace tavo {

/// A polygon mesh as plain data. A shape keeps one in its attribute "geometry"; deformers pass copies on.
/// Corners are numbered polygon after polygon.
struct Mesh : Object {
    struct Corner {
        int vertex = 0;
        MVector normal;
        /// A locked normal stays when points move; others are averaged over the polygons at their vertex.
        bool isNormalLocked = false;
        /// Negative components: no colour.
        MColor color{-1, -1, -1, -1};
    };

    struct UVSet {
        std::string name;
        std::vector<float> u, v;
        /// One for each corner, -1 for none.
        std::vector<int> ids;
    };

    std::vector<MPoint> points;
    std::vector<Corner> corners;
    /// The first corner of each polygon, then the number of corners.
    std::vector<int> starts{0};
    std::vector<UVSet> uvSets{{"map1", {}, {}, {}}};

    int GetKind() const override { return MFn::kMesh; }
    std::string Describe() const override;

    int GetPolygonCount() const { return int(starts.size()) - 1; }
    int GetCornerCount(int polygon) const { return starts[polygon + 1] - starts[polygon]; }
    bool HasPolygon(int polygon) const { return polygon >= 0 && polygon < GetPolygonCount(); }
    bool HasVertex(int vertex) const { return vertex >= 0 && vertex < int(points.size()); }
    /// The corner of a polygon at a vertex, or -1.
    int FindCorner(int polygon, int vertex) const;
    UVSet* FindUVSet(const std::string& name);

    MVector GetPolygonNormal(int polygon) const;
    /// Works out every normal that is not locked.
    void UpdateNormals();

    /// What can be looked up about vertices and normals, worked out once.
    struct Table {
        std::vector<std::vector<int>> cornersOfVertex;
        /// Each different normal of each vertex, a zero one for a vertex without corners, and for each corner
        /// its place there.
        std::vector<MVector> normals;
        std::vector<int> normalOfCorner;
    };
    const Table& GetTable() const;
    /// The mean of the normals that the vertex has at its corners.
    MVector GetVertexNormal(int vertex) const;
    /// To be dropped whenever corners or normals change.
    mutable std::shared_ptr<const Table> table;
};

/// A NURBS surface as plain data. V runs fastest in the control points. A periodic direction holds its
/// wrapped points, too.
struct Surface : Object {
    std::vector<MPoint> points;
    int countU = 0, countV = 0;
    int degreeU = 3, degreeV = 3;
    /// 1 open, 2 closed, 3 periodic.
    int formU = 1, formV = 1;
    std::vector<double> knotsU, knotsV;

    int GetKind() const override { return MFn::kNurbsSurface; }
    std::string Describe() const override;
};

/// The geometry that a shape shows, deformed; null for a node without any.
std::shared_ptr<Mesh> GetMesh(Node& shape);
std::shared_ptr<Surface> GetSurface(Node& shape);
/// What the shape would show without deformers: the same polygons and as many points. It costs nothing to ask
/// for, whatever has changed.
std::shared_ptr<Object> GetUndeformedGeometry(Node& shape);
/// Has deformed geometry worked out anew when it is asked for next.
void ForgetGeometry();
/// For normals what the matrix is for points: they stay at right angles to their surface.
MMatrix GetNormalMatrix(const MMatrix& matrix);
/// The points of mesh or surface data, or null.
std::vector<MPoint>* GetPoints(Object* geometry);
/// Null for an object that is no geometry.
std::shared_ptr<Object> CopyGeometry(const std::shared_ptr<Object>& geometry);

/// Changes the geometry that a shape keeps itself: edit gets a copy of it, which then takes its place.
template <typename Geometry, typename Edit> void EditGeometry(Node& shape, Edit edit) {
    auto copy = std::make_shared<Geometry>();
    if (const auto old = std::dynamic_pointer_cast<Geometry>(shape["geometry"].GetObject()))
        *copy = *old;
    edit(*copy);
    if constexpr (std::is_same_v<Geometry, Mesh>)
        copy->table.reset();
    shape["geometry"].Store(copy);
}

} // namespace tavo
