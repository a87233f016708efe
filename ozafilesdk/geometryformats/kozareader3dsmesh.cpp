#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometryformats/kozareader3ds.h"
#include "ozafilesdk/nodes/kkvtransform.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// The control points of a mesh: at each vertex one for the faces that are smooth with each other there.
class SmoothPoints {
public:
    SmoothPoints(const mesh3ds& record, bool splitsVertices)
        : mRecord(record), mSplitsVertices(splitsVertices && record.smoothgroups) {
        for (int vertex = 0; vertex < record.vertexcount; ++vertex)
            mPoints.push_back({vertex});
        for (int face = 0; face < record.facecount; ++face) {
            if (IsValid(face))
                for (const int vertex : GetCorners(face))
                    Add(vertex, GetBits(face));
        }
    }

    /// Whether the face has its three corners in the mesh.
    bool IsValid(int face) const {
        const auto corners = GetCorners(face);
        return *std::max_element(corners.begin(), corners.end()) < mRecord.vertexcount;
    }
    std::array<int, 3> GetCorners(int face) const {
        const face3ds& record = mRecord.faces[face];
        return {record.a, record.b, record.c};
    }

    int GetCount() const { return static_cast<int>(mPoints.size()); }
    int GetVertex(int point) const { return mPoints[point].Vertex; }
    /// The point of a face at one of its vertices.
    int Find(int vertex, int face) const { return FindMatch(vertex, GetBits(face)); }

private:
    struct Point {
        int Vertex;
        std::uint32_t Bits = 0;
        bool IsUsed = false;
        int Next = -1; ///< of the same vertex
    };

    std::uint32_t GetBits(int face) const { return mSplitsVertices ? mRecord.smoothgroups[face] : 0; }

    /// The first point of the vertex that shares a group, or is without any as well; -1 when there is none.
    int FindMatch(int vertex, std::uint32_t bits) const {
        int point = vertex;
        while (point >= 0 && !(mPoints[point].Bits & bits) && (mPoints[point].Bits | bits))
            point = mPoints[point].Next;
        return point;
    }

    void Add(int vertex, std::uint32_t bits) {
        int point = mPoints[vertex].IsUsed ? FindMatch(vertex, bits) : vertex;
        if (point < 0) {
            point = GetCount();
            mPoints.push_back({vertex});
            int last = vertex;
            while (mPoints[last].Next >= 0)
                last = mPoints[last].Next;
            mPoints[last].Next = point;
        }
        mPoints[point].Bits |= bits;
        mPoints[point].IsUsed = true;
    }

    const mesh3ds& mRecord;
    bool mSplitsVertices;
    KSdkVector<Point> mPoints;
};

/// From the space of the file to the mesh's own. They are the same where the file tells none, or a flat one.
KOzaXMatrix GetInverseMatrix(const mesh3ds& record) {
    constexpr double kFlat = 1e-6;
    KgeAMatrix matrix;
    double volume = 1.0;
    for (int row = 0; row < 4; ++row) {
        std::copy_n(record.localmatrix + 3 * row, 3, matrix[row]);
        if (row < 3)
            volume *= KVNLength(matrix[row], 3);
    }
    const bool isFlat = !(std::abs(KmRdet(matrix)) > kFlat * volume);
    return isFlat ? KOzaXMatrix() : KKVInverse(matrix);
}

/// The first map is on layer 0. Layer 1 has the second one and is laid over it; what its indices count stands
/// there as well.
void AddSecondLayer(KOzaMesh& mesh, const KArrayTemplate<int>& textures) {
    KOzaLayer& layer = *mesh.GetOrCreateLayer(1);
    layer = *mesh.GetLayer(0);
    KOzaLayerElementTexture& element = *layer.GetTextures();
    element.mIndexArray = textures;
    element.mBlendMode = KOzaLayerElementTexture::eAdd;
    element.mAlpha = 1.0;
}

} // namespace

KOzaVector4 KOzaReader3DS::ToScene(const KOzaVector4& point) const {
    const double scale = IsOn(KStreamOptions3ds::kCreateReferenceNode) ? 1.0 : mScale;
    return {point[0] * scale, point[2] * scale, -point[1] * scale, 1};
}

/// What a face shows, as indices into the elements of layer 0; -1 is nothing.
struct KOzaReader3DS::FaceLook {
    int Material = -1;
    int Textures[2] = {-1, -1};
};

/// Gives the mesh the materials and images of its groups. Several groups may list a face: the last one
/// counts.
KSdkVector<KOzaReader3DS::FaceLook> KOzaReader3DS::ConvertGroups(const mesh3ds& record, KOzaMesh& mesh) {
    KSdkVector<FaceLook> looks(record.facecount);
    for (int i = 0; i < record.matgroupcount; ++i) {
        const meshmatgroup3ds& group = record.matgroups[i];
        FaceLook groupLook;
        if (const Look* look = FindLook(group.name)) {
            groupLook.Material = mesh.AM(look->Material);
            for (int map = 0; map < 2 && record.texvertcount > 0; ++map)
                groupLook.Textures[map] = mesh.AT(look->Textures[map]);
        }
        for (int j = 0; j < group.facecount; ++j)
            if (group.faceindices[j] < record.facecount)
                looks[group.faceindices[j]] = groupLook;
    }
    return looks;
}

void KOzaReader3DS::ConvertMesh3DStoQv(const mesh3ds& record, KOzaMesh& mesh, const point3ds* pivot) {
    if (record.facecount == 0)
        return;

    // Points. The node's own space begins at its pivot.
    const SmoothPoints points(record, IsOn(KStreamOptions3ds::kSmoothGroups));
    const KOzaXMatrix toNode = pivot ? GetInverseMatrix(record) : KOzaXMatrix();
    const KOzaVector4 origin = pivot ? KOzaVector4(pivot->x, pivot->y, pivot->z, 1) : KOzaVector4();
    mesh.InitControlPoints(points.GetCount());
    for (int i = 0; i < mesh.GetControlPointsCount(); ++i) {
        const point3ds& vertex = record.vertices[points.GetVertex(i)];
        mesh.GetControlPoints()[i] = ToScene(toNode.MultT({vertex.x, vertex.y, vertex.z, 1}) - origin);
    }

    // Texture coordinates, one for each vertex.
    mesh.InitTextureUVIndices(KOzaLayerElement::eByPolygonVertex);
    mesh.InitTextureUV(record.vertexcount);
    for (int i = 0; i < std::min<int>(record.texvertcount, mesh.GetTextureUVCount()); ++i)
        mesh.GetTextureUV()[i] = {record.texverts[i].u, record.texverts[i].v};

    // Faces.
    mesh.InitMaterialIndices(KOzaLayerElement::eByPolygon);
    mesh.InitTextureIndices(KOzaLayerElement::eByPolygon);
    const KSdkVector<FaceLook> looks = ConvertGroups(record, mesh);
    KArrayTemplate<int> secondTextures;
    for (int face = 0; face < record.facecount; ++face) {
        if (!points.IsValid(face))
            continue;
        mesh.BeginPolygon(looks[face].Material, looks[face].Textures[0], -1);
        for (const int vertex : points.GetCorners(face))
            mesh.AddPolygon(points.Find(vertex, face), vertex);
        mesh.EndPolygon();
        secondTextures.Add(looks[face].Textures[1]);
    }
    if (std::ranges::any_of(secondTextures, [](int texture) { return texture >= 0; }))
        AddSecondLayer(mesh, secondTextures);
    mesh.ComputeVertexNormals();
}

} // namespace ozaplugins_200602
