/*
 * Provides the iterators that walk the scene: the DAG, all nodes, the dependency graph, a
 * selection, and the vertices, polygons or control points of one shape. Except for the DAG walk,
 * each gathers its items in the constructor, and next only moves an index along that list. The DAG
 * walk keeps a queue of paths and looks up children as it leaves each path. The walks over nodes
 * skip those deleted in the meantime. Reading an item is allowed only while the iterator is not
 * done.
 */
#include "host/api/miterators.h"

#include "host/call.h"
#include "host/deformers.h"
#include "host/transform.h"

#include <deque>
#include <set>
#include <unordered_set>

using namespace tavo;

namespace {

/// Goes on to the next item that still exists. Fails at the end.
template <typename Item, typename IsThere>
MStatus Advance(const std::vector<Item>& items, std::size_t& next, IsThere isThere) {
    // Calling it at the end fails without moving the index. Stepping past the last item fails too:
    // with three items, the third call sets the index to 3 and reports failure.
    if (next >= items.size())
        return MStatus::kFailure;
    do
        next++;
    while (next < items.size() && !isThere(items[next]));
    return next < items.size() ? MStatus::kSuccess : MStatus::kFailure;
}

bool IsAlive(const MObject& object) {
    const Node* node = GetNode(object);
    return node && node->IsAlive();
}

/// The shape that a path leads to, with its geometry.
Node* GetShape(const MDagPath& path) {
    // A path may end at a transform, in which case its shape is used. The result is null when the
    // path has no node or the transform no shape.
    Node* node = GetNode(path);
    return !node || node->Is(MFn::kShape) ? node : node->GetShape();
}

} // namespace

MItDag::MItDag(TraversalType traversal, MFn::Type filter, MStatus* status)
    : mTraversal(traversal), mFilter(filter) {
    if (Allow(true, status))
        start(MDagPath(GetPath(GetScene().GetWorld())));
}

MStatus MItDag::reset(const MObject& root) {
    MStatus status;
    Node* node = GetNode(root);
    if (Allow(node && node->IsAlive() && node->Is(MFn::kDagNode), &status))
        start(MDagPath(GetPath(*node)));
    return status;
}

void MItDag::start(const MDagPath& root) {
    // The front of the queue is the current item and the rest is still to come, so this assignment
    // drops any earlier walk. A root that the filter rejects is stepped over, but its children are
    // still visited.
    mWaiting = {root};
    while (!isDone() && !isPassing(mWaiting.front()))
        step();
}

/// Leaves the current path for the next one.
void MItDag::step() {
    // Copied, because removing the front would leave a reference dangling while the children are
    // still being looked up.
    const MDagPath path = mWaiting.front();
    mWaiting.pop_front();

    // The children come next when going into depth, else last.
    std::vector<MDagPath> children;
    // The filter is not asked here, so the walk also goes through nodes it doesn't stop at. Paths
    // are queued rather than nodes, so an instanced node is met once for each path to it.
    for (Node* child : path.get().GetNode()->GetChildren())
        children.push_back(MDagPath(path.get().GetChild(*child)));
    // If a root has the children A and C, and A has the child B, going into depth gives root, A,
    // B, C, and going by level gives root, A, C, B.
    mWaiting.insert(mTraversal == kDepthFirst ? mWaiting.begin() : mWaiting.end(), children.begin(),
                    children.end());
}

/// Whether the walk stops at a path: its node still exists and is of the wanted kind.
bool MItDag::isPassing(const MDagPath& path) const {
    const Node* node = GetNode(path);
    return node && (mFilter == MFn::kNone || node->Is(mFilter));
}

MStatus MItDag::next() {
    if (isDone())
        return MStatus::kFailure;
    do
        step();
    while (!isDone() && !isPassing(mWaiting.front()));
    return isDone() ? MStatus::kFailure : MStatus::kSuccess;
}

MObject MItDag::currentItem(MStatus* status) const {
    return Allow(!isDone(), status) ? MObject(mWaiting.front().get().GetNode()) : MObject();
}

MStatus MItDag::getPath(MDagPath& path) const {
    MStatus status;
    if (Allow(!isDone(), &status))
        path = mWaiting.front();
    return status;
}

MItDependencyNodes::MItDependencyNodes(MFn::Type filter, MStatus* status) {
    // The nodes are noted now. Those created later are not visited, and those deleted later are
    // skipped by next.
    if (Allow(true, status))
        for (const auto& node : GetScene().GetNodes())
            if (filter == MFn::kNone || node->Is(filter))
                mNodes.push_back(MObject(node));
}

MStatus MItDependencyNodes::next() { return Advance(mNodes, mNext, IsAlive); }

MObject MItDependencyNodes::thisNode(MStatus* status) const {
    return Allow(!isDone(), status) ? mNodes[mNext] : MObject();
}

MItDependencyGraph::MItDependencyGraph(const MObject& root, MFn::Type filter, Direction direction,
                                       Traversal traversal, Level level, MStatus* status) {
    if (Allow(IsAlive(root), status))
        collect(root, MPlug(), filter, direction, traversal, level);
}

MItDependencyGraph::MItDependencyGraph(const MPlug& root, MFn::Type filter, Direction direction,
                                       Traversal traversal, Level level, MStatus* status) {
    const Plug* plug = root.get();
    // Here only the given plug's connections are followed from the root. Nodes reached further on
    // are followed through all their plugs.
    if (Allow(plug && plug->GetNode().IsAlive(), status))
        collect(MakeObject(&plug->GetNode()), root, filter, direction, traversal, level);
}

void MItDependencyGraph::collect(const MObject& root, const MPlug& plug, MFn::Type filter,
                                 Direction direction, Traversal traversal, Level level) {
    // A deformer is entered for one of its geometries, or with -1 for them all.
    using Step = std::pair<Node*, int>;
    // Each step is a node together with the geometry it was entered for. A node may come up again
    // for another geometry, so the nodes already listed and the steps already followed are
    // remembered apart.
    std::deque<Step> waiting{{GetNode(root), -1}};
    std::set<Step> done;
    std::unordered_set<Node*> met;
    // On the node level each step carries -1, so geometries play no part and a node is followed
    // once.
    const auto getGeometry = [&](const Plug& each) {
        return level == kPlugLevel ? GetGeometryIndex(each) : -1;
    };

    while (!waiting.empty()) {
        const auto [node, geometry] = waiting.front();
        waiting.pop_front();
        // Must be asked before the insertion below, which ends the emptiness that marks the first
        // round.
        const bool isRoot = met.empty();
        // A node enters the result the first time it is met, if it suits the filter. One that
        // doesn't suit is still followed, so nodes behind it are found.
        if (met.insert(node).second && (filter == MFn::kNone || node->Is(filter)))
            mNodes.push_back(MakeObject(node));

        std::vector<Step> next;
        const int entered = geometry;
        const auto follow = [&](Plug& each) {
            const int own = getGeometry(each);
            // Keeps the walk on one geometry through a deformer: entered for geometry 2, it
            // ignores the plugs of geometry 5 but follows those of geometry 2 and those that
            // belong to none.
            if (entered >= 0 && own >= 0 && own != entered)
                return;
            // An output may feed many plugs, while an input has one source at most. The
            // neighbour's step gets the geometry of the plug at its own end of the connection.
            if (direction == kDownstream)
                for (Plug* fed : each.GetDestinations())
                    next.emplace_back(&fed->GetNode(), getGeometry(*fed));
            else if (each.GetSource())
                next.emplace_back(&each.GetSource()->GetNode(), getGeometry(*each.GetSource()));
        };
        // The root's step is not noted as done in this case, so a cycle leading back to the root
        // can still follow its other plugs. Otherwise a step is skipped if it was taken before or
        // if the node was already followed for all geometries. This also ends the walk in a cyclic
        // graph.
        if (isRoot && plug.get())
            plug.get()->ForEach(follow);
        else if (!done.count({node, -1}) && done.insert({node, geometry}).second)
            node->ForEachPlug(follow);
        waiting.insert(traversal == kDepthFirst ? waiting.begin() : waiting.end(), next.begin(), next.end());
    }
}

MStatus MItDependencyGraph::next() { return Advance(mNodes, mNext, IsAlive); }

MObject MItDependencyGraph::thisNode(MStatus* status) const {
    return Allow(!isDone(), status) ? mNodes[mNext] : MObject();
}

MItSelectionList::MItSelectionList(const MSelectionList& list, MFn::Type filter, MStatus* status) {
    if (!Allow(true, status))
        return;
    ItemList passing;
    // An item passes by its node's kind or by its component's kind, so a filter for polygon
    // components finds selected faces although their node is a mesh. The passing items go into a
    // list of the iterator's own.
    for (const Item& item : list.get())
        if (filter == MFn::kNone || item.node->Is(filter) ||
            (item.component && IsKindOf(item.component->kind, filter)))
            passing.Add(item);
    mList = MSelectionList(passing);
}

MStatus MItSelectionList::next() {
    if (isDone())
        return MStatus::kFailure;
    // Unlike the other iterators, this one reports success even when it steps past the last item,
    // and it doesn't skip deleted nodes. Loops should test isDone.
    mNext++;
    return MStatus::kSuccess;
}

namespace {

/// The elements of a component, or all when it is null. False when the component is of another kind.
bool ReadElements(const MObject& component, int kind, int count, std::vector<int>& elements) {
    if (component.isNull()) {
        for (int i = 0; i < count; i++)
            elements.push_back(i);
        return true;
    }
    const auto* parts = Get<Component>(component);
    if (!parts || parts->kind != kind)
        return false;
    // Numbers outside the shape are dropped without an error, as the component may stem from an
    // earlier state of it: with 8 vertices, 2, 7 and 8 become 2 and 7.
    for (const auto& element : parts->elements)
        if (element.first >= 0 && element.first < count)
            elements.push_back(element.first);
    return true;
}

// Elements are plain numbers and can't vanish by themselves, so only the end of the list matters
// here.
template <typename Item> MStatus Step(const std::vector<Item>& items, std::size_t& next) {
    return Advance(items, next, [](const Item&) { return true; });
}

} // namespace

MItMeshVertex::MItMeshVertex(const MDagPath& path, const MObject& component, MStatus* status) {
    Node* shape = GetShape(path);
    const auto mesh = shape ? GetMesh(*shape) : nullptr;
    const int count = mesh ? int(mesh->points.size()) : 0;
    const bool isRead = mesh && ReadElements(component, MFn::kMeshVertexComponent, count, mVertices);
    // Allow has the last word and may refuse after the elements have been read. The list is then
    // emptied, so no index remains without a mesh behind it.
    if (!Allow(isRead, status)) {
        mVertices.clear();
        return;
    }
    mMesh = mesh;
    mWorld = GetInclusiveMatrix(path.get());
}

MStatus MItMeshVertex::next() { return Step(mVertices, mNext); }

int MItMeshVertex::index(MStatus* status) const { return Allow(!isDone(), status) ? mVertices[mNext] : -1; }

MStatus MItMeshVertex::getNormal(MVector& normal, MSpace::Space space) const {
    MStatus status;
    if (!Allow(!isDone(), &status))
        return status;
    // In any space but the world, the normal is returned as the mesh stores it. For the world it
    // goes through the normal matrix, since the plain one would tilt normals under uneven scaling,
    // and it is brought back to length 1.
    normal = mMesh->GetVertexNormal(mVertices[mNext]);
    if (space == MSpace::kWorld)
        normal = (normal * GetNormalMatrix(mWorld)).normal();
    return status;
}

MStatus MItMeshVertex::getNormals(MVectorArray& normals, MSpace::Space space) const {
    MStatus status;
    normals.clear();
    if (!Allow(!isDone(), &status))
        return status;
    const MMatrix turn = GetNormalMatrix(mWorld);
    // Yields one normal per corner that meets at the vertex, with repeats: a cube's vertex gives
    // three, whether its edges are hard or soft.
    for (const int corner : mMesh->GetTable().cornersOfVertex[mVertices[mNext]]) {
        const MVector& normal = mMesh->corners[corner].normal;
        normals.append(space == MSpace::kWorld ? (normal * turn).normal() : normal);
    }
    return status;
}

MItMeshPolygon::MItMeshPolygon(const MDagPath& path, const MObject& component, MStatus* status) {
    Node* shape = GetShape(path);
    const auto mesh = shape ? GetMesh(*shape) : nullptr;
    const int count = mesh ? mesh->GetPolygonCount() : 0;
    const bool isRead = mesh && ReadElements(component, MFn::kMeshPolygonComponent, count, mPolygons);
    if (Allow(isRead, status))
        mMesh = mesh;
    else
        mPolygons.clear();
}

MStatus MItMeshPolygon::next() { return Step(mPolygons, mNext); }

unsigned MItMeshPolygon::polygonVertexCount(MStatus* status) const {
    return Allow(!isDone(), status) ? unsigned(mMesh->GetCornerCount(mPolygons[mNext])) : 0;
}

// Turns a corner counted within the current polygon into one counted over the whole mesh. In a
// mesh of quads, polygon 2 starts at 8, so its corner 1 is 9. The answer is -1 at the end or for a
// corner out of range, which the two callers below turn into a failure.
int MItMeshPolygon::getCorner(int corner) const {
    const bool isThere = !isDone() && corner >= 0 && corner < mMesh->GetCornerCount(mPolygons[mNext]);
    return isThere ? mMesh->starts[mPolygons[mNext]] + corner : -1;
}

int MItMeshPolygon::vertexIndex(int corner, MStatus* status) const {
    const int own = getCorner(corner);
    return Allow(own >= 0, status) ? mMesh->corners[own].vertex : -1;
}

int MItMeshPolygon::normalIndex(int corner, MStatus* status) const {
    const int own = getCorner(corner);
    return Allow(own >= 0, status) ? mMesh->GetTable().normalOfCorner[own] : -1;
}

MItSurfaceCV::MItSurfaceCV(const MDagPath& path, const MObject& component, bool rowsInU, MStatus* status) {
    Node* shape = GetShape(path);
    const auto surface = shape ? GetSurface(*shape) : nullptr;
    const bool fits = component.isNull() || component.apiType() == MFn::kSurfacePointComponent;
    if (!Allow(surface && fits, status))
        return;

    // Needed by index, which numbers the points with v running fastest, whatever order they are
    // visited in.
    mColumns = surface->countV;
    // Points of a component are visited in the component's own order, so rowsInU has no effect on
    // them. Those outside the surface are dropped.
    if (const auto* parts = Get<Component>(component)) {
        for (const auto& each : parts->elements)
            if (each.first >= 0 && each.first < surface->countU && each.second >= 0 &&
                each.second < surface->countV)
                mPoints.push_back(each);
        return;
    }
    // With 2 points in u and 3 in v, rowsInU gives (0,0), (0,1), (0,2), (1,0) and so on. Without
    // it, u runs fastest: (0,0), (1,0), (0,1).
    for (int row = 0; row < (rowsInU ? surface->countU : surface->countV); row++)
        for (int column = 0; column < (rowsInU ? surface->countV : surface->countU); column++)
            mPoints.emplace_back(rowsInU ? row : column, rowsInU ? column : row);
}

MStatus MItSurfaceCV::next() { return Step(mPoints, mNext); }

int MItSurfaceCV::index(MStatus* status) const {
    // With 3 points in v, the point (1,2) has the index 1 * 3 + 2 = 5.
    return Allow(!isDone(), status) ? mPoints[mNext].first * mColumns + mPoints[mNext].second : -1;
}

MStatus MItSurfaceCV::getIndex(int& u, int& v) const {
    MStatus status;
    if (Allow(!isDone(), &status)) {
        u = mPoints[mNext].first;
        v = mPoints[mNext].second;
    }
    return status;
}
