/*
 * Computes normals and lookups for polygon meshes, writes meshes and surfaces out as text, and
 * hands geometry from node to node. A shape's geometry is pulled through outGeometry, which
 * ComputeShape answers either from what feeds inGeometry or from the shape's own data. Polygon
 * normals go into UpdateNormals, which stores their average at the corners; GetTable then indexes
 * those corner normals, and GetVertexNormal reads them through it.
 */
#include "host/geometry.h"

#include "host/nodetypes.h"
#include "host/script.h"

namespace tavo {

namespace {

std::string DescribePoints(const std::vector<MPoint>& points) {
    std::string text = " points";
    for (const MPoint& p : points)
        text += " (" + NumberText(p.x) + " " + NumberText(p.y) + " " + NumberText(p.z) + " " +
                NumberText(p.w) + ")";
    return text;
}

template <typename Numbers> std::string DescribeNumbers(const char* title, const Numbers& numbers) {
    std::string text = std::string(" ") + title;
    for (const auto number : numbers)
        text += " " + NumberText(number);
    return text;
}

} // namespace

// A polygon out of range gives -1 as well. If a vertex occurs twice in a polygon, its first corner
// is the answer.
int Mesh::FindCorner(int polygon, int vertex) const {
    if (HasPolygon(polygon))
        for (int corner = starts[polygon]; corner < starts[polygon + 1]; corner++)
            if (corners[corner].vertex == vertex)
                return corner;
    return -1;
}

Mesh::UVSet* Mesh::FindUVSet(const std::string& name) {
    for (UVSet& set : uvSets)
        if (set.name == name)
            return &set;
    return nullptr;
}

MVector Mesh::GetPolygonNormal(int polygon) const {
    // Summing over the edges also holds for polygons that are not flat.
    MVector sum;
    // The remainder by count joins the last point to the first. For a unit square (0,0), (1,0),
    // (1,1), (0,1) the cross products are 0, 1, 1 and 0 along z, so the sum is (0,0,2), twice the
    // area, and the normal (0,0,1).
    const int count = GetCornerCount(polygon);
    for (int i = 0; i < count; i++) {
        const MPoint& a = points[corners[starts[polygon] + i].vertex];
        const MPoint& b = points[corners[starts[polygon] + (i + 1) % count].vertex];
        sum = sum + (MVector(a.x, a.y, a.z) ^ MVector(b.x, b.y, b.z));
    }
    return sum.normal();
}

// Built at the first call and kept until the table is reset, so the reference may not outlive
// that. A copied mesh shares its source's table, which works because a stored table is not written
// to again.
const Mesh::Table& Mesh::GetTable() const {
    if (table)
        return *table;
    auto fresh = std::make_shared<Table>();
    fresh->cornersOfVertex.resize(points.size());
    fresh->normalOfCorner.resize(corners.size());
    for (std::size_t corner = 0; corner < corners.size(); corner++)
        fresh->cornersOfVertex[corners[corner].vertex].push_back(int(corner));

    for (const auto& around : fresh->cornersOfVertex) {
        // The search below starts at this vertex's own first entry, so equal normals of two
        // vertices stay separate. Corners with normals up, up and side get the places first, first
        // and first + 1.
        const auto first = fresh->normals.size();
        if (around.empty())
            fresh->normals.emplace_back();
        for (const int corner : around) {
            auto place = first;
            while (place < fresh->normals.size() &&
                   !fresh->normals[place].isEquivalent(corners[corner].normal, 1e-6))
                place++;
            if (place == fresh->normals.size())
                fresh->normals.push_back(corners[corner].normal);
            fresh->normalOfCorner[corner] = int(place);
        }
    }
    table = fresh;
    return *table;
}

// Sums over corners, so a normal shared by two corners weighs twice. The vertex index is not
// checked.
MVector Mesh::GetVertexNormal(int vertex) const {
    MVector sum;
    for (const int corner : GetTable().cornersOfVertex[vertex])
        sum = sum + corners[corner].normal;
    return sum.normal();
}

// Polygon normals enter with unit length, so a tiny polygon weighs as much as a large one.
// Polygons at locked corners still add to the sums.
void Mesh::UpdateNormals() {
    std::vector<MVector> sums(points.size());
    for (int polygon = 0; polygon < GetPolygonCount(); polygon++) {
        const MVector normal = GetPolygonNormal(polygon);
        for (int corner = starts[polygon]; corner < starts[polygon + 1]; corner++)
            sums[corners[corner].vertex] = sums[corners[corner].vertex] + normal;
    }
    for (Corner& corner : corners)
        if (!corner.isNormalLocked)
            corner.normal = sums[corner.vertex].normal();
    table.reset();
}

std::string Mesh::Describe() const {
    std::string text = DescribePoints(points) + " polygons";
    for (int polygon = 0; polygon < GetPolygonCount(); polygon++) {
        text += " [";
        for (int i = starts[polygon]; i < starts[polygon + 1]; i++) {
            const Corner& c = corners[i];
            text += " " + std::to_string(c.vertex) + (c.isNormalLocked ? "!" : "") + "(" +
                    NumberText(c.normal.x) + " " + NumberText(c.normal.y) + " " + NumberText(c.normal.z) +
                    ")";
            if (c.color.a >= 0)
                text +=
                    DescribeNumbers("color", std::vector<float>{c.color.r, c.color.g, c.color.b, c.color.a});
        }
        text += " ]";
    }
    for (const UVSet& set : uvSets)
        text += " uvSet " + QuoteText(set.name) + DescribeNumbers("u", set.u) + DescribeNumbers("v", set.v) +
                DescribeNumbers("ids", set.ids);
    return text;
}

std::string Surface::Describe() const {
    return DescribePoints(points) +
           DescribeNumbers("shape", std::vector<int>{countU, countV, degreeU, degreeV, formU, formV}) +
           DescribeNumbers("knotsU", knotsU) + DescribeNumbers("knotsV", knotsV);
}

std::shared_ptr<Mesh> GetMesh(Node& shape) {
    return shape.Is(MFn::kMesh) ? std::dynamic_pointer_cast<Mesh>(shape["outGeometry"].GetObject()) : nullptr;
}

std::shared_ptr<Surface> GetSurface(Node& shape) {
    return shape.Is(MFn::kNurbsSurface) ? std::dynamic_pointer_cast<Surface>(shape["outGeometry"].GetObject())
                                        : nullptr;
}

// The transposed inverse of the upper 3 by 3 part; translation stays out. Scaling x by 2 halves
// the x of a normal, so lengths are not kept.
MMatrix GetNormalMatrix(const MMatrix& matrix) {
    const MMatrix inverse = matrix.inverse();
    MMatrix result;
    for (unsigned row = 0; row < 3; row++)
        for (unsigned column = 0; column < 3; column++)
            result[row][column] = inverse(column, row);
    return result;
}

// The pointer leads into the object itself: writing through it changes the geometry for everyone
// who shares it, unless CopyGeometry was called first.
std::vector<MPoint>* GetPoints(Object* geometry) {
    if (auto* mesh = dynamic_cast<Mesh*>(geometry))
        return &mesh->points;
    auto* surface = dynamic_cast<Surface*>(geometry);
    return surface ? &surface->points : nullptr;
}

std::shared_ptr<Object> CopyGeometry(const std::shared_ptr<Object>& geometry) {
    if (const auto mesh = std::dynamic_pointer_cast<Mesh>(geometry))
        return std::make_shared<Mesh>(*mesh);
    const auto surface = std::dynamic_pointer_cast<Surface>(geometry);
    return surface ? std::make_shared<Surface>(*surface) : nullptr;
}

// False means that the plug is not handled here. A shape falls back on its own geometry when
// nothing feeds inGeometry; other nodes use inGeometry even when it is unconnected.
bool ComputeShape(Plug& plug, Value& value) {
    if (plug.GetAttribute().name != "outGeometry")
        return false;
    Node& node = plug.GetNode();
    Plug& in = node["inGeometry"];
    value = in.GetSource() || !node.Is(MFn::kShape) ? in.GetValue() : node["geometry"].GetValue();
    return true;
}

} // namespace tavo
