#pragma once

#include "host/api/mfnnode.h"
#include "host/api/mselection.h"

#include <deque>

namespace tavo {
struct Mesh;
}

/// Every path of the hierarchy, so a node once for each of its instances. The first is the world's, which has
/// no parents. A filter lets only nodes of that kind pass, or of kinds built on it. A node's children are
/// looked up when the walk leaves it.
class MItDag {
public:
    enum TraversalType { kDepthFirst = 1, kBreadthFirst = 2 };

    explicit MItDag(TraversalType traversal = kDepthFirst, MFn::Type filter = MFn::kNone,
                    MStatus* status = nullptr);

    /// Starts anew at a node, which comes first itself. The walk stays where it is when that fails.
    MStatus reset(const MObject& root);
    /// Nodes below shapes are always visited.
    MStatus traverseUnderWorld(bool) { return MStatus::kSuccess; }

    bool isDone() const { return mWaiting.empty(); }
    MStatus next();
    MObject currentItem(MStatus* status = nullptr) const;
    MStatus getPath(MDagPath& path) const;

private:
    void start(const MDagPath& root);
    void step();
    bool isPassing(const MDagPath& path) const;

    TraversalType mTraversal;
    MFn::Type mFilter;
    /// The current path, then those that the walk has met and not visited.
    std::deque<MDagPath> mWaiting;
};

/// Every node of a kind, in the order of their creation.
class MItDependencyNodes {
public:
    explicit MItDependencyNodes(MFn::Type filter = MFn::kNone, MStatus* status = nullptr);

    bool isDone() const { return mNext >= mNodes.size(); }
    MStatus next();
    MObject thisNode(MStatus* status = nullptr) const;

private:
    std::vector<MObject> mNodes;
    std::size_t mNext = 0;
};

/// The nodes connected to a node or plug, directly or through others: the root first, each one once. At plug
/// level, the way through a deformer keeps to the geometry with which it came.
class MItDependencyGraph {
public:
    enum Direction { kDownstream = 0, kUpstream = 1 };
    enum Traversal { kDepthFirst = 0, kBreadthFirst = 1 };
    enum Level { kNodeLevel = 0, kPlugLevel = 1 };

    explicit MItDependencyGraph(const MObject& root, MFn::Type filter = MFn::kNone,
                                Direction direction = kDownstream, Traversal traversal = kDepthFirst,
                                Level level = kNodeLevel, MStatus* status = nullptr);
    /// Starts with what this one plug is connected to.
    explicit MItDependencyGraph(const MPlug& root, MFn::Type filter = MFn::kNone,
                                Direction direction = kDownstream, Traversal traversal = kDepthFirst,
                                Level level = kNodeLevel, MStatus* status = nullptr);

    bool isDone() const { return mNext >= mNodes.size(); }
    /// Fails at the end.
    MStatus next();
    MObject thisNode(MStatus* status = nullptr) const;

private:
    void collect(const MObject& root, const MPlug& plug, MFn::Type filter, Direction direction,
                 Traversal traversal, Level level);

    std::vector<MObject> mNodes;
    std::size_t mNext = 0;
};

/// The items of a selection. The filter kComponent leaves only parts of shapes.
class MItSelectionList {
public:
    explicit MItSelectionList(const MSelectionList& list, MFn::Type filter = MFn::kNone,
                              MStatus* status = nullptr);

    bool isDone() const { return mNext >= mList.length(); }
    MStatus next();
    MStatus getDependNode(MObject& node) const { return mList.getDependNode(unsigned(mNext), node); }
    MStatus getDagPath(MDagPath& path) const { return mList.getDagPath(unsigned(mNext), path); }
    MStatus getDagPath(MDagPath& path, MObject& component) const {
        return mList.getDagPath(unsigned(mNext), path, component);
    }

private:
    MSelectionList mList;
    std::size_t mNext = 0;
};

/// The vertices of a mesh, or those of a component.
class MItMeshVertex {
public:
    explicit MItMeshVertex(const MDagPath& path, MStatus* status = nullptr)
        : MItMeshVertex(path, MObject(), status) {}
    MItMeshVertex(const MDagPath& path, const MObject& component, MStatus* status = nullptr);

    bool isDone() const { return mNext >= mVertices.size(); }
    MStatus next();
    int index(MStatus* status = nullptr) const;
    /// The mean of the normals at the polygons around the vertex.
    MStatus getNormal(MVector& normal, MSpace::Space space = MSpace::kObject) const;
    /// One for each polygon at the vertex.
    MStatus getNormals(MVectorArray& normals, MSpace::Space space = MSpace::kObject) const;

private:
    std::shared_ptr<tavo::Mesh> mMesh;
    MMatrix mWorld;
    std::vector<int> mVertices;
    std::size_t mNext = 0;
};

/// The polygons of a mesh, or those of a component.
class MItMeshPolygon {
public:
    explicit MItMeshPolygon(const MDagPath& path, MStatus* status = nullptr)
        : MItMeshPolygon(path, MObject(), status) {}
    MItMeshPolygon(const MDagPath& path, const MObject& component, MStatus* status = nullptr);

    bool isDone() const { return mNext >= mPolygons.size(); }
    MStatus next();

    unsigned polygonVertexCount(MStatus* status = nullptr) const;
    int vertexIndex(int corner, MStatus* status = nullptr) const;
    /// Into the list of MFnMesh::getNormals().
    int normalIndex(int corner, MStatus* status = nullptr) const;

private:
    /// The mesh's number of a corner of this polygon, or -1.
    int getCorner(int corner) const;

    std::shared_ptr<tavo::Mesh> mMesh;
    std::vector<int> mPolygons;
    std::size_t mNext = 0;
};

/// The control points of a surface, or those of a component. Rows in U let V run fastest.
class MItSurfaceCV {
public:
    explicit MItSurfaceCV(const MDagPath& path, const MObject& component = MObject(), bool rowsInU = true,
                          MStatus* status = nullptr);

    bool isDone() const { return mNext >= mPoints.size(); }
    MStatus next();
    /// The point's number by which deformers keep its weight.
    int index(MStatus* status = nullptr) const;
    MStatus getIndex(int& u, int& v) const;

private:
    int mColumns = 0;
    std::vector<std::pair<int, int>> mPoints;
    std::size_t mNext = 0;
};
