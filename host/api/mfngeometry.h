#pragma once

#include "host/api/mfnnode.h"

namespace tavo {
struct Mesh;
struct Surface;
} // namespace tavo

/// A polygon mesh: a shape, as its deformers leave it, or mesh data by itself. Changes go to the undeformed
/// mesh, and fail when that was deleted.
class MFnMesh : public MFnDagNode {
public:
    MFnMesh() = default;
    explicit MFnMesh(const MObject& mesh, MStatus* status = nullptr) { attach(mesh, MFn::kMesh, status); }
    explicit MFnMesh(const MDagPath& path, MStatus* status = nullptr) { attach(path, MFn::kMesh, status); }

    /// Makes a shape under the parent, or under a new transform, which is then the answer. Fails when the
    /// counts and vertex numbers do not agree. Polygons with fewer than three different points are left out,
    /// and those that repeat a point too, unless that check is off.
    MObject create(int vertexCount, int polygonCount, const MPointArray& points,
                   const MIntArray& cornerCounts, const MIntArray& vertices,
                   const MObject& parent = MObject(), MStatus* status = nullptr);
    MStatus setCheckSamePointTwice(bool check);
    /// A new shape with the same mesh.
    MObject copy(const MObject& source, const MObject& parent = MObject(), MStatus* status = nullptr);
    MStatus updateSurface();

    int numVertices(MStatus* status = nullptr) const;
    int numPolygons(MStatus* status = nullptr) const;
    int polygonVertexCount(int polygon, MStatus* status = nullptr) const;
    MStatus getPolygonVertices(int polygon, MIntArray& vertices) const;
    MStatus getPoint(int vertex, MPoint& point, MSpace::Space space = MSpace::kObject) const;
    MStatus setPoints(const MPointArray& points, MSpace::Space space = MSpace::kObject);

    /// Each vertex counts once for every different normal at its corners.
    int numNormals(MStatus* status = nullptr) const;
    MStatus getNormals(MVectorArray& normals, MSpace::Space space = MSpace::kObject) const;
    MStatus getVertexNormal(int vertex, MVector& normal, MSpace::Space space = MSpace::kObject) const;
    /// Normals that are set are locked: they stay when points move.
    MStatus setVertexNormals(const MVectorArray& normals, const MIntArray& vertices,
                             MSpace::Space space = MSpace::kObject);
    MStatus setFaceVertexNormals(const MVectorArray& normals, const MIntArray& polygons,
                                 const MIntArray& vertices, MSpace::Space space = MSpace::kObject);
    MStatus unlockVertexNormals(const MIntArray& vertices);
    MStatus unlockFaceVertexNormals(const MIntArray& polygons, const MIntArray& vertices);
    bool isNormalLocked(int polygon, int vertex, MStatus* status = nullptr) const;

    /// One for each corner, polygon after polygon; negative components where there is no colour.
    MStatus getFaceVertexColors(MColorArray& colors) const;
    /// The place of a polygon's corner in that list.
    int getFaceVertexColorIndex(int polygon, int corner, MStatus* status = nullptr) const;
    MStatus setVertexColors(const MColorArray& colors, const MIntArray& vertices);
    MStatus setFaceVertexColors(const MColorArray& colors, const MIntArray& polygons,
                                const MIntArray& vertices);

    /// The shading groups of one instance, and for each polygon its place among them or -1.
    MStatus getConnectedShaders(unsigned instance, MObjectArray& groups, MIntArray& groupOfPolygon) const;

    /// A new mesh has one empty set, "map1". An empty name stands for the first set.
    int numUVSets(MStatus* status = nullptr) const;
    MStatus getUVSetNames(MStringArray& names) const;
    MStatus createUVSet(const MString& name);
    MStatus renameUVSet(const MString& name, const MString& newName);
    int numUVs(const MString& set = "", MStatus* status = nullptr) const;
    MStatus getUVs(MFloatArray& u, MFloatArray& v, const MString& set = "") const;
    MStatus setUVs(const MFloatArray& u, const MFloatArray& v, const MString& set = "");
    /// Fails for a corner without UV.
    MStatus getPolygonUVid(int polygon, int corner, int& id, const MString& set = "") const;
    /// Fails when the counts are not those of the polygons or the ids do not fill them.
    MStatus assignUVs(const MIntArray& cornerCounts, const MIntArray& ids, const MString& set = "");
    /// The textures that were linked to a set of this shape.
    MStatus getAssociatedUVSetTextures(const MString& set, MObjectArray& textures) const;

private:
    std::shared_ptr<tavo::Mesh> get() const;
    template <typename Edit>
    MStatus edit(Edit edit, std::source_location caller = std::source_location::current());

    bool mChecksSamePoint = true;
};

/// A NURBS surface: a shape or surface data by itself. V runs fastest in lists of its control points.
class MFnNurbsSurface : public MFnDagNode {
public:
    enum Form { kInvalid = 0, kOpen = 1, kClosed = 2, kPeriodic = 3 };

    MFnNurbsSurface() = default;
    explicit MFnNurbsSurface(const MObject& surface, MStatus* status = nullptr) {
        attach(surface, MFn::kNurbsSurface, status);
    }
    explicit MFnNurbsSurface(const MDagPath& path, MStatus* status = nullptr) {
        attach(path, MFn::kNurbsSurface, status);
    }

    /// A direction with n knots and degree d has n - d + 1 control points. Fails when there are more or
    /// fewer.
    MObject create(const MPointArray& points, const MDoubleArray& knotsU, const MDoubleArray& knotsV,
                   unsigned degreeU, unsigned degreeV, Form formU, Form formV, bool rational,
                   const MObject& parent = MObject(), MStatus* status = nullptr);

    int numCVsInU(MStatus* status = nullptr) const;
    int numCVsInV(MStatus* status = nullptr) const;
    MStatus getCV(int u, int v, MPoint& point, MSpace::Space space = MSpace::kObject) const;
    int degreeU(MStatus* status = nullptr) const;
    int degreeV(MStatus* status = nullptr) const;
    Form formInU(MStatus* status = nullptr) const;
    Form formInV(MStatus* status = nullptr) const;
    MStatus getKnotsInU(MDoubleArray& knots) const;
    MStatus getKnotsInV(MDoubleArray& knots) const;

private:
    std::shared_ptr<tavo::Surface> get() const;
};
