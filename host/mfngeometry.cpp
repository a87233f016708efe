/*
 * Reads and changes meshes and NURBS surfaces, held either by a shape node or by bare geometry
 * data in mObject. Getters fetch the geometry with get(), let Allow judge the request and then
 * copy the answer out. Changes to a mesh run through edit(), which hands a callback the mesh at
 * the start of the shape's history and then brings the node's "uvSet" array up to date. The create
 * methods check their lists and build the whole geometry first, so that lists which do not agree
 * leave no node behind. World space comes from the path in mPath; without one, points are taken in
 * the shape's own space.
 */
#include "host/api/mfngeometry.h"

#include "host/call.h"
#include "host/deformers.h"
#include "host/sets.h"
#include "host/transform.h"

#include <set>

using namespace tavo;

namespace {

/// The shape whose own geometry a change has to reach: the one at the start of the history. Null when it was
/// deleted.
Node* GetOrigin(Node& shape) {
    // Walks up the "inGeometry" connections until a node has none.
    Node* node = &shape;
    // The limit ends the walk even if connections form a loop; the node reached by then is the
    // answer.
    for (int steps = 0; node && steps < 1000; steps++) {
        Plug* source = (*node)["inGeometry"].GetSource();
        if (!source)
            break;
        Node& above = source->GetNode();
        // A deformer is not a shape and can serve several, so the index of its output picks the
        // input that belongs to this one. If a shape hangs on output 1, the walk goes on at the
        // shape behind input 1. A null from there ends the loop and is returned.
        node = above.Is(MFn::kGeometryFilter) ? GetInputShape(above, source->GetIndex()) : &above;
    }
    return node;
}

/// From the space of a shape to another one.
MMatrix GetMatrix(const MDagPath& path, MSpace::Space space) {
    // Spaces other than the world, and paths without a node, give the identity, so callers can
    // multiply without asking which case they have.
    return space == MSpace::kWorld && GetNode(path) ? GetInclusiveMatrix(path.get()) : MMatrix();
}

/// Points keep their weight, which is not for moving them.
MPoint Move(const MPoint& point, const MMatrix& matrix) {
    // Building the point anew from x, y and z gives it weight 1 for the product. With its own
    // weight of 0.5, a shift by 10 would move it by 5 only. The old weight is put back afterwards.
    MPoint moved = MPoint(point.x, point.y, point.z) * matrix;
    moved.w = point.w;
    return moved;
}

/// Normals as a space sees them; those of the shape's own space stay as they are.
MVectorArray Turn(const MVectorArray& normals, MSpace::Space space, const MMatrix& matrix) {
    if (space != MSpace::kWorld)
        return normals;
    // A matrix with scale changes lengths, hence the normal() for each product. Setters use the
    // same function for the way back by passing the inverse matrix.
    MVectorArray turned;
    const MMatrix turn = GetNormalMatrix(matrix);
    for (const MVector& normal : normals)
        turned.append((normal * turn).normal());
    return turned;
}

template <typename Item> std::vector<Item> ToVector(const MArray<Item>& items) {
    return {items.begin(), items.end()};
}

/// The polygons of a mesh as the interface's lists tell them; null when the lists do not agree.
std::shared_ptr<Mesh> MakeMesh(const MPointArray& points, const MIntArray& counts, const MIntArray& vertices,
                               bool checksSamePoint) {
    // Corners of the polygons lie one after another in a single list, and "starts" tells where a
    // polygon begins. Counts of 4 and 3 add the ends 4 and 7 to it, the end of one polygon being
    // the start of the next.
    auto mesh = std::make_shared<Mesh>();
    mesh->points = ToVector(points);
    unsigned next = 0;
    for (const int count : counts) {
        // The negative case is tested first, as the cast would turn it into a huge number.
        // Comparing with what is left, instead of adding to next, can't overflow, and next never
        // passes the length, so the subtraction can't wrap.
        if (count < 0 || unsigned(count) > vertices.length() - next)
            return nullptr;
        std::set<int> different;
        const auto first = mesh->corners.size();
        for (int i = 0; i < count; i++) {
            const int vertex = vertices[next++];
            // One unknown vertex refuses the whole mesh, even in a polygon that would have been
            // dropped below.
            if (!mesh->HasVertex(vertex))
                return nullptr;
            different.insert(vertex);
            mesh->corners.push_back({vertex, {}});
        }
        // Vertices 0, 1, 1, 2 are three different ones among four: the polygon stays unless
        // checksSamePoint is set. Vertices 0, 1, 1 leave two different ones, too few for a face,
        // so it goes in both cases. A dropped polygon gives back its corners and adds no start, so
        // those after it move down by one number and the mesh has fewer polygons than the caller
        // counted.
        const bool repeats = int(different.size()) < count;
        if (different.size() < 3 || (repeats && checksSamePoint))
            mesh->corners.resize(first);
        else
            mesh->starts.push_back(int(mesh->corners.size()));
    }
    // Vertices left over mean that the counts do not describe this list.
    if (next != vertices.length())
        return nullptr;
    // Comes last, when points, corners and starts are complete.
    mesh->UpdateNormals();
    return mesh;
}

/// The corners at vertices, or at the vertices of polygons. Nothing when one does not exist.
bool FindCorners(const Mesh& mesh, const MIntArray* polygons, const MIntArray& vertices,
                 std::vector<std::vector<int>>& corners) {
    // Polygons and vertices are pairs: entry i of both lists names one corner. Without polygons,
    // entry i stands for the corners around that vertex. The result has one entry for each vertex
    // in the list, in the same order, and callers use the same index for their values.
    if (polygons && polygons->length() != vertices.length())
        return false;
    for (unsigned i = 0; i < vertices.length(); i++) {
        if (!mesh.HasVertex(vertices[i]))
            return false;
        if (!polygons) {
            // The list is empty for a vertex that no polygon uses. That is no failure; there is
            // just nothing to change.
            corners.push_back(mesh.GetTable().cornersOfVertex[vertices[i]]);
            continue;
        }
        // A vertex that exists but is not part of the named polygon has no corner there, and the
        // whole request fails.
        const int corner = mesh.FindCorner((*polygons)[i], vertices[i]);
        if (corner < 0)
            return false;
        corners.push_back({corner});
    }
    return true;
}

// Lengths and corners are checked before the first write, so a refused request leaves the mesh as
// it was. When a corner is named twice, the later normal wins.
bool SetNormals(Mesh& mesh, const MVectorArray& normals, const MIntArray* polygons,
                const MIntArray& vertices) {
    std::vector<std::vector<int>> corners;
    if (normals.length() != vertices.length() || !FindCorners(mesh, polygons, vertices, corners))
        return false;
    for (unsigned i = 0; i < normals.length(); i++)
        for (const int corner : corners[i]) {
            mesh.corners[corner].normal = normals[i];
            // A normal given by hand counts as locked, which isNormalLocked() reports until one of
            // the unlock methods takes the mark away.
            mesh.corners[corner].isNormalLocked = true;
        }
    return true;
}

/// An unlocked normal stays as it is until points move.
bool UnlockNormals(Mesh& mesh, const MIntArray* polygons, const MIntArray& vertices) {
    std::vector<std::vector<int>> corners;
    if (!FindCorners(mesh, polygons, vertices, corners))
        return false;
    for (const auto& around : corners)
        for (const int corner : around)
            mesh.corners[corner].isNormalLocked = false;
    return true;
}

// Colors are kept by corner. One given for a vertex is therefore written to the corners around it,
// and like normals, nothing is written unless the whole request fits.
bool SetColors(Mesh& mesh, const MColorArray& colors, const MIntArray* polygons, const MIntArray& vertices) {
    std::vector<std::vector<int>> corners;
    if (colors.length() != vertices.length() || !FindCorners(mesh, polygons, vertices, corners))
        return false;
    for (unsigned i = 0; i < colors.length(); i++)
        for (const int corner : corners[i])
            mesh.corners[corner].color = colors[i];
    return true;
}

// An empty name means the first set. The result points into the mesh's own list, so it holds as
// long as the mesh lives and no set is added. Null when there is no mesh, no set or no such name.
Mesh::UVSet* FindSet(Mesh* mesh, const MString& name) {
    if (!mesh || mesh->uvSets.empty())
        return nullptr;
    return name.length() ? mesh->FindUVSet(name.asChar()) : &mesh->uvSets.front();
}

/// Scripts know UV sets by the shape's "uvSet" array.
void ShowUVSets(Node& shape, const Mesh& mesh) {
    // Child 0 of an element holds the name. Elements beyond the number of sets are left alone.
    for (std::size_t i = 0; i < mesh.uvSets.size(); i++)
        shape["uvSet"].GetElement(int(i)).GetChild(0).Store(mesh.uvSets[i].name);
}

} // namespace

// A node is asked for its mesh, while bare data is the mesh itself. Null when the object is
// neither, which callers have to test before use. The shared pointer keeps the mesh alive while a
// caller works with it.
std::shared_ptr<Mesh> MFnMesh::get() const {
    Node* node = GetNode(mObject);
    return node ? GetMesh(*node) : std::dynamic_pointer_cast<Mesh>(mObject.get());
}

// Runs a change on the mesh. The callback returns false when it refuses, which becomes kFailure.
// It should check its input before it writes, since a half-made change is not taken back here.
template <typename Edit> MStatus MFnMesh::edit(Edit edit, std::source_location caller) {
    MStatus status;
    if (!Allow(get() != nullptr, &status, MStatus::kFailure, caller))
        return status;
    bool isDone = false;
    if (Node* node = GetNode(mObject)) {
        // Changing the shape itself would not do when it has history, as its geometry comes from
        // there. If the origin was deleted, the callback does not run and isDone stays false.
        if (Node* origin = GetOrigin(*node))
            EditGeometry<Mesh>(*origin, [&](Mesh& mesh) { isDone = edit(mesh); });
        // The mesh is fetched anew, because the change was made on the origin, which can be
        // another node than this one.
        ShowUVSets(*node, *get());
    } else {
        // Bare data has no history and is changed in place. Its table is derived from the corners
        // and has to go, or getters would keep answering with the state before the change.
        isDone = edit(*get());
        get()->table.reset();
    }
    return isDone ? MStatus::kSuccess : MStatus::kFailure;
}

MObject MFnMesh::create(int vertexCount, int polygonCount, const MPointArray& points,
                        const MIntArray& cornerCounts, const MIntArray& vertices, const MObject& parent,
                        MStatus* status) {
    const OneCall call;
    // The two numbers only repeat the lengths of the lists; a difference means that the caller's
    // data is not in order.
    const bool agrees = vertexCount == int(points.length()) && polygonCount == int(cornerCounts.length());
    const auto mesh = agrees ? MakeMesh(points, cornerCounts, vertices, mChecksSamePoint) : nullptr;
    if (!Allow(mesh != nullptr, status))
        return {};
    const MObject object = createNode("mesh", parent, status);
    // createNode() returns the transform when it had to make one, but leaves the shape in mObject,
    // so the mesh is stored there. The test of object matters as well: after a failed creation
    // mObject may still hold an earlier node, whose geometry would be overwritten.
    if (Node* node = GetNode(mObject); node && !object.isNull()) {
        (*node)["geometry"].Store(mesh);
        ShowUVSets(*node, *mesh);
    }
    return object;
}

// Counts for later calls of create() with this function set; meshes that exist already keep their
// polygons.
MStatus MFnMesh::setCheckSamePointTwice(bool check) {
    MStatus status;
    if (Allow(true, &status))
        mChecksSamePoint = check;
    return status;
}

MObject MFnMesh::copy(const MObject& source, const MObject& parent, MStatus* status) {
    const OneCall call;
    const MFnMesh other(source);
    const auto mesh = other.get();
    if (!Allow(mesh != nullptr, status))
        return {};
    const MObject object = createNode("mesh", parent, status);
    // The new shape gets a Mesh object of its own, with the geometry the source has now.
    // Connections of the source are not taken over.
    if (Node* node = GetNode(mObject); node && !object.isNull()) {
        (*node)["geometry"].Store(std::make_shared<Mesh>(*mesh));
        ShowUVSets(*node, *mesh);
    }
    return object;
}

// Only checks that there is a mesh. Nothing has to be refreshed here, as edit() finishes its work
// before it returns.
MStatus MFnMesh::updateSurface() {
    MStatus status;
    Allow(get() != nullptr, &status);
    return status;
}

int MFnMesh::numVertices(MStatus* status) const {
    const auto mesh = get();
    return Allow(mesh != nullptr, status) ? int(mesh->points.size()) : 0;
}

int MFnMesh::numPolygons(MStatus* status) const {
    const auto mesh = get();
    return Allow(mesh != nullptr, status) ? mesh->GetPolygonCount() : 0;
}

int MFnMesh::polygonVertexCount(int polygon, MStatus* status) const {
    const auto mesh = get();
    return Allow(mesh && mesh->HasPolygon(polygon), status) ? mesh->GetCornerCount(polygon) : 0;
}

MStatus MFnMesh::getPolygonVertices(int polygon, MIntArray& vertices) const {
    MStatus status;
    vertices.clear();
    const auto mesh = get();
    // The corners of a polygon run from its start up to the next start, not included. With starts
    // 0, 4, 7, polygon 1 has the corners 4, 5 and 6. The result is empty on failure, since it was
    // cleared before.
    if (Allow(mesh && mesh->HasPolygon(polygon), &status))
        for (int corner = mesh->starts[polygon]; corner < mesh->starts[polygon + 1]; corner++)
            vertices.append(mesh->corners[corner].vertex);
    return status;
}

MStatus MFnMesh::getPoint(int vertex, MPoint& point, MSpace::Space space) const {
    MStatus status;
    const auto mesh = get();
    // On failure the caller's point keeps its value.
    if (Allow(mesh && mesh->HasVertex(vertex), &status))
        point = Move(mesh->points[vertex], GetMatrix(mPath, space));
    return status;
}

MStatus MFnMesh::setPoints(const MPointArray& points, MSpace::Space space) {
    // Brings points back into the shape's own space, in which the mesh keeps them. For a shape
    // moved by 5 in x, a world point at x = 7 is stored at x = 2.
    const MMatrix back = GetMatrix(mPath, space).inverse();
    return edit([&](Mesh& mesh) {
        // This moves the vertices there are and can't add or remove one; another number of points
        // is refused.
        if (points.length() != mesh.points.size())
            return false;
        for (unsigned i = 0; i < points.length(); i++)
            mesh.points[i] = Move(points[i], back);
        // Normals depend on where the points are, so they follow once the last one is in place.
        mesh.UpdateNormals();
        return true;
    });
}

// Counts the same list that getNormals() hands out, so its indices run from 0 to this number less
// one.
int MFnMesh::numNormals(MStatus* status) const {
    const auto mesh = get();
    return Allow(mesh != nullptr, status) ? int(mesh->GetTable().normals.size()) : 0;
}

MStatus MFnMesh::getNormals(MVectorArray& normals, MSpace::Space space) const {
    MStatus status;
    normals.clear();
    const auto mesh = get();
    if (Allow(mesh != nullptr, &status)) {
        const auto& all = mesh->GetTable().normals;
        normals = Turn(MVectorArray(all.data(), unsigned(all.size())), space, GetMatrix(mPath, space));
    }
    return status;
}

MStatus MFnMesh::getVertexNormal(int vertex, MVector& normal, MSpace::Space space) const {
    MStatus status;
    const auto mesh = get();
    // Turn() works on arrays, so the single normal travels in an array of one.
    if (Allow(mesh && mesh->HasVertex(vertex), &status))
        normal = Turn({mesh->GetVertexNormal(vertex)}, space, GetMatrix(mPath, space))[0];
    return status;
}

// Gives one normal to the corners around a vertex, which makes the surface look smooth there. For
// a hard edge, use setFaceVertexNormals(), which reaches a single corner for each pair of polygon
// and vertex.
MStatus MFnMesh::setVertexNormals(const MVectorArray& normals, const MIntArray& vertices,
                                  MSpace::Space space) {
    const MVectorArray own = Turn(normals, space, GetMatrix(mPath, space).inverse());
    return edit([&](Mesh& mesh) { return SetNormals(mesh, own, nullptr, vertices); });
}

MStatus MFnMesh::setFaceVertexNormals(const MVectorArray& normals, const MIntArray& polygons,
                                      const MIntArray& vertices, MSpace::Space space) {
    const MVectorArray own = Turn(normals, space, GetMatrix(mPath, space).inverse());
    return edit([&](Mesh& mesh) { return SetNormals(mesh, own, &polygons, vertices); });
}

MStatus MFnMesh::unlockVertexNormals(const MIntArray& vertices) {
    return edit([&](Mesh& mesh) { return UnlockNormals(mesh, nullptr, vertices); });
}

MStatus MFnMesh::unlockFaceVertexNormals(const MIntArray& polygons, const MIntArray& vertices) {
    return edit([&](Mesh& mesh) { return UnlockNormals(mesh, &polygons, vertices); });
}

bool MFnMesh::isNormalLocked(int polygon, int vertex, MStatus* status) const {
    const auto mesh = get();
    // Stays -1 without a mesh or when the vertex is not in that polygon; the && below then keeps
    // the corner list from being read.
    const int corner = mesh ? mesh->FindCorner(polygon, vertex) : -1;
    return Allow(corner >= 0, status) && mesh->corners[corner].isNormalLocked;
}

// The colors come in the order of the corners, so getFaceVertexColorIndex() gives the place of one
// in this array.
MStatus MFnMesh::getFaceVertexColors(MColorArray& colors) const {
    MStatus status;
    colors.clear();
    const auto mesh = get();
    if (Allow(mesh != nullptr, &status))
        for (const Mesh::Corner& corner : mesh->corners)
            colors.append(corner.color);
    return status;
}

int MFnMesh::getFaceVertexColorIndex(int polygon, int corner, MStatus* status) const {
    const auto mesh = get();
    const bool isThere =
        mesh && mesh->HasPolygon(polygon) && corner >= 0 && corner < mesh->GetCornerCount(polygon);
    // With starts 0, 4, 7, corner 2 of polygon 1 is at 4 + 2 = 6. The corner is counted within the
    // polygon and is not a vertex number.
    return Allow(isThere, status) ? mesh->starts[polygon] + corner : -1;
}

MStatus MFnMesh::setVertexColors(const MColorArray& colors, const MIntArray& vertices) {
    return edit([&](Mesh& mesh) { return SetColors(mesh, colors, nullptr, vertices); });
}

MStatus MFnMesh::setFaceVertexColors(const MColorArray& colors, const MIntArray& polygons,
                                     const MIntArray& vertices) {
    return edit([&](Mesh& mesh) { return SetColors(mesh, colors, &polygons, vertices); });
}

// Tells which shading groups one instance of the shape uses, and for each polygon the place of its
// group in that list. Shading belongs to a path, so two instances of one shape can differ. Needs a
// node; bare data has no sets.
MStatus MFnMesh::getConnectedShaders(unsigned instance, MObjectArray& groups,
                                     MIntArray& groupOfPolygon) const {
    MStatus status;
    groups.clear();
    groupOfPolygon.clear();
    Node* node = GetNode(mObject);
    const auto paths = node ? GetAllPaths(*node) : std::vector<DagPath>();
    if (!Allow(instance < paths.size() && get(), &status))
        return status;

    // -1 stands for a polygon without a group.
    groupOfPolygon = MIntArray(unsigned(get()->GetPolygonCount()), -1);
    for (Node* set : node->sets) {
        if (!IsShadingGroup(*set))
            continue;
        // The place is given out before it is known whether the set has this instance. If not,
        // nothing is appended and the next set gets the same place, so places and groups stay in
        // step.
        const int place = int(groups.length());
        bool isUsed = false;
        for (const Item* member : GetMembers(*set).Find(*node)) {
            if (!(member->path == paths[instance]))
                continue;
            isUsed = true;
            // A member without a component is the whole shape and claims all polygons. Where sets
            // overlap, the one that comes later in the node's list wins.
            if (!member->component)
                groupOfPolygon = MIntArray(groupOfPolygon.length(), place);
            else if (member->component->kind == MFn::kMeshPolygonComponent)
                for (const auto& element : member->component->elements)
                    if (element.first < int(groupOfPolygon.length()))
                        groupOfPolygon[unsigned(element.first)] = place;
        }
        if (isUsed)
            groups.append(MakeObject(set));
    }
    return status;
}

int MFnMesh::numUVSets(MStatus* status) const {
    const auto mesh = get();
    return Allow(mesh != nullptr, status) ? int(mesh->uvSets.size()) : 0;
}

MStatus MFnMesh::getUVSetNames(MStringArray& names) const {
    MStatus status;
    names.clear();
    const auto mesh = get();
    if (Allow(mesh != nullptr, &status))
        for (const Mesh::UVSet& set : mesh->uvSets)
            names.append(set.name);
    return status;
}

MStatus MFnMesh::createUVSet(const MString& name) {
    return edit([&](Mesh& mesh) {
        // A set without a name could not be reached, since an empty name already means the first
        // set. A name in use is refused too, as lookups go by name.
        if (!name.length() || mesh.FindUVSet(name.asChar()))
            return false;
        // The set starts without UVs and without ids; setUVs() and then assignUVs() fill it.
        mesh.uvSets.push_back({name.asChar(), {}, {}, {}});
        return true;
    });
}

MStatus MFnMesh::renameUVSet(const MString& name, const MString& newName) {
    return edit([&](Mesh& mesh) {
        Mesh::UVSet* set = mesh.FindUVSet(name.asChar());
        Mesh::UVSet* other = mesh.FindUVSet(newName.asChar());
        // The set has to be named here, as the first one is no default for this call. Giving a set
        // the name it already has succeeds.
        if (!set || !newName.length() || (other && other != set))
            return false;
        set->name = newName.asChar();
        return true;
    });
}

int MFnMesh::numUVs(const MString& set, MStatus* status) const {
    const auto mesh = get();
    const auto* found = FindSet(mesh.get(), set);
    return Allow(found, status) ? int(found->u.size()) : 0;
}

MStatus MFnMesh::getUVs(MFloatArray& u, MFloatArray& v, const MString& set) const {
    MStatus status;
    const auto mesh = get();
    const auto* found = FindSet(mesh.get(), set);
    if (Allow(found, &status)) {
        u = MFloatArray(found->u.data(), unsigned(found->u.size()));
        v = MFloatArray(found->v.data(), unsigned(found->v.size()));
    }
    return status;
}

// Replaces the list of UVs but not which corner uses which. When six UVs become four, corners with
// the ids 4 and 5 end up with -1, while 0 to 3 stay and now mean the new values.
MStatus MFnMesh::setUVs(const MFloatArray& u, const MFloatArray& v, const MString& set) {
    return edit([&](Mesh& mesh) {
        Mesh::UVSet* found = FindSet(&mesh, set);
        if (!found || u.length() != v.length())
            return false;
        found->u = ToVector(u);
        found->v = ToVector(v);
        // Corners lose the UVs that are gone.
        for (int& id : found->ids)
            if (id >= int(u.length()))
                id = -1;
        return true;
    });
}

MStatus MFnMesh::getPolygonUVid(int polygon, int corner, int& id, const MString& set) const {
    MStatus status;
    const auto mesh = get();
    const auto* found = FindSet(mesh.get(), set);
    const bool isThere =
        found && mesh->HasPolygon(polygon) && corner >= 0 && corner < mesh->GetCornerCount(polygon);
    // There is one id for each corner of the mesh, or none at all until assignUVs() was called.
    // Hence the test of the size as well as of -1; both mean that the corner has no UV, and the
    // call fails without touching id.
    const auto place = isThere ? std::size_t(mesh->starts[polygon] + corner) : 0;
    if (Allow(isThere && place < found->ids.size() && found->ids[place] >= 0, &status))
        id = found->ids[place];
    return status;
}

// Replaces the assignment of the whole set. UVs have to be there first, because ids are checked
// against them.
MStatus MFnMesh::assignUVs(const MIntArray& cornerCounts, const MIntArray& ids, const MString& set) {
    return edit([&](Mesh& mesh) {
        Mesh::UVSet* found = FindSet(&mesh, set);
        if (!found || int(cornerCounts.length()) != mesh.GetPolygonCount())
            return false;

        // A polygon may also go without UVs.
        std::vector<int> all(mesh.corners.size(), -1);
        unsigned next = 0;
        for (int polygon = 0; polygon < mesh.GetPolygonCount(); polygon++) {
            const int count = cornerCounts[polygon];
            // A polygon is mapped in full or not at all; a count of 3 for a quad is refused, and
            // so is a negative one.
            if (count != 0 && count != mesh.GetCornerCount(polygon))
                return false;
            for (int corner = 0; corner < count; corner++) {
                if (next >= ids.length() || ids[next] < 0 || ids[next] >= int(found->u.size()))
                    return false;
                all[mesh.starts[polygon] + corner] = ids[next++];
            }
        }
        // Ids left over show that the counts and the ids do not belong together.
        if (next != ids.length())
            return false;
        found->ids = all;
        return true;
    });
}

// Goes by the names in the node's "uvSet" array, so bare data fails here. The nodes at the other
// end of a name's connections are the answer; one that is linked twice is listed twice.
MStatus MFnMesh::getAssociatedUVSetTextures(const MString& set, MObjectArray& textures) const {
    MStatus status;
    textures.clear();
    Node* node = GetNode(mObject);
    if (!Allow(node, &status))
        return status;
    Plug& sets = (*node)["uvSet"];
    for (const int index : sets.GetIndices()) {
        Plug& name = sets.FindElement(index)->GetChild(0);
        if (name.GetText() != set.asChar())
            continue;
        for (Plug* linked : name.GetDestinations())
            textures.append(MakeObject(&linked->GetNode()));
    }
    return status;
}

// Works as for meshes: null when the object is neither a node with a surface nor a surface itself.
std::shared_ptr<Surface> MFnNurbsSurface::get() const {
    Node* node = GetNode(mObject);
    return node ? GetSurface(*node) : std::dynamic_pointer_cast<Surface>(mObject.get());
}

MObject MFnNurbsSurface::create(const MPointArray& points, const MDoubleArray& knotsU,
                                const MDoubleArray& knotsV, unsigned degreeU, unsigned degreeV, Form formU,
                                Form formV, bool rational, const MObject& parent, MStatus* status) {
    const OneCall call;
    // The number of points in one direction follows from knots and degree: 8 knots of degree 3
    // make 8 - 3 + 1 = 6. At least 2 * degree knots are needed, which gives degree + 1 points.
    // Zero marks an impossible pair. The 64 bits keep the product of both directions from
    // overflowing.
    const auto count = [](const MDoubleArray& knots, unsigned degree) {
        return degree > 0 && knots.length() >= 2 * degree ? std::uint64_t(knots.length() - degree + 1) : 0;
    };
    const auto countU = count(knotsU, degreeU);
    const auto countV = count(knotsV, degreeV);
    const auto isForm = [](Form form) { return form >= kOpen && form <= kPeriodic; };
    const bool isPossible =
        countU && countV && countU * countV == points.length() && isForm(formU) && isForm(formV);
    if (!Allow(isPossible, status))
        return {};

    auto surface = std::make_shared<Surface>();
    surface->points = ToVector(points);
    // Without rational, weights in the caller's points have no meaning and become 1.
    for (MPoint& point : surface->points)
        point.w = rational ? point.w : 1;
    surface->countU = int(countU);
    surface->countV = int(countV);
    surface->degreeU = int(degreeU);
    surface->degreeV = int(degreeV);
    surface->formU = formU;
    surface->formV = formV;
    surface->knotsU = ToVector(knotsU);
    surface->knotsV = ToVector(knotsV);

    const MObject object = createNode("nurbsSurface", parent, status);
    // As with meshes, the surface belongs to the shape in mObject, while object can be the
    // transform above it.
    if (Node* node = GetNode(mObject); node && !object.isNull())
        (*node)["geometry"].Store(surface);
    return object;
}

int MFnNurbsSurface::numCVsInU(MStatus* status) const {
    const auto surface = get();
    return Allow(surface != nullptr, status) ? surface->countU : 0;
}

int MFnNurbsSurface::numCVsInV(MStatus* status) const {
    const auto surface = get();
    return Allow(surface != nullptr, status) ? surface->countV : 0;
}

MStatus MFnNurbsSurface::getCV(int u, int v, MPoint& point, MSpace::Space space) const {
    MStatus status;
    const auto surface = get();
    const bool isThere = surface && u >= 0 && u < surface->countU && v >= 0 && v < surface->countV;
    // Points are stored with V running fastest. With 5 points in V, the one at u = 2, v = 3 is at
    // 2 * 5 + 3 = 13.
    if (Allow(isThere, &status))
        point = Move(surface->points[u * surface->countV + v], GetMatrix(mPath, space));
    return status;
}

int MFnNurbsSurface::degreeU(MStatus* status) const {
    const auto surface = get();
    return Allow(surface != nullptr, status) ? surface->degreeU : 0;
}

int MFnNurbsSurface::degreeV(MStatus* status) const {
    const auto surface = get();
    return Allow(surface != nullptr, status) ? surface->degreeV : 0;
}

MFnNurbsSurface::Form MFnNurbsSurface::formInU(MStatus* status) const {
    const auto surface = get();
    // The surface's form is converted to the interface's type; kInvalid tells that there is no
    // surface.
    return Allow(surface != nullptr, status) ? Form(surface->formU) : kInvalid;
}

MFnNurbsSurface::Form MFnNurbsSurface::formInV(MStatus* status) const {
    const auto surface = get();
    return Allow(surface != nullptr, status) ? Form(surface->formV) : kInvalid;
}

MStatus MFnNurbsSurface::getKnotsInU(MDoubleArray& knots) const {
    MStatus status;
    const auto surface = get();
    if (Allow(surface != nullptr, &status))
        knots = MDoubleArray(surface->knotsU.data(), unsigned(surface->knotsU.size()));
    return status;
}

MStatus MFnNurbsSurface::getKnotsInV(MDoubleArray& knots) const {
    MStatus status;
    const auto surface = get();
    if (Allow(surface != nullptr, &status))
        knots = MDoubleArray(surface->knotsV.data(), unsigned(surface->knotsV.size()));
    return status;
}
