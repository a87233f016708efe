#include "kbaselib/kpolygonsplitter.h"
#include "kbaselib/ktrigonometry.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometryformats/kozawriter3ds.h"
#include "ozafilesdk/io/kozageometryplace.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <algorithm>
#include <array>
#include <bit>
#include <climits>
#include <map>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr std::size_t kMostItems = UINT16_MAX;

/// A texture that the format can hold: an image by the mesh's own coordinates, and nothing else.
bool IsUsable(const KOzaTexture* texture) {
    return texture && texture->GetMappingType() == KOzaTexture::eUV &&
           texture->GetTextureUse() == KOzaTexture::eStandard && *texture->GetFileName();
}

/// Null for an index that has none.
const KOzaTexture* GetTexture(const KOzaMesh& mesh, int layer, int index) {
    const auto* textures = mesh.FindElement<KOzaLayerElementTexture>(layer);
    return textures ? textures->mDirectArray[index] : nullptr;
}

/// The vertices of a mesh in the file: its control points, each with one texture coordinate. Corners with
/// other coordinates get vertices of their own, or else the last corner at a point has its way.
class Vertices {
public:
    Vertices(const KOzaMesh& mesh, bool splitsPoints) : mSplitsPoints(splitsPoints) {
        for (int point = 0; point < mesh.GetControlPointsCount(); ++point)
            mVertices.push_back({point, {}});
    }

    std::size_t GetCount() const { return mVertices.size(); }
    int GetPoint(int vertex) const { return mVertices[vertex].Point; }
    textvert3ds GetUV(int vertex) const { return mVertices[vertex].UV; }

    /// The vertex for a corner at that control point.
    int Add(int point, const textvert3ds& UV) {
        int vertex = point;
        if (mSplitsPoints) {
            const Source source = {std::uint32_t(point), std::bit_cast<std::uint32_t>(UV.u),
                                   std::bit_cast<std::uint32_t>(UV.v)};
            const auto [known, isNew] = mBySource.try_emplace(source, point);
            if (isNew && mVertices[point].IsUsed) {
                known->second = static_cast<int>(mVertices.size());
                mVertices.push_back({point, {}});
            }
            vertex = known->second;
        }
        mVertices[vertex].UV = UV;
        mVertices[vertex].IsUsed = true;
        return vertex;
    }

private:
    struct Vertex {
        int Point;
        textvert3ds UV;
        bool IsUsed = false;
    };
    using Source = std::array<std::uint32_t, 3>;

    bool mSplitsPoints;
    KSdkVector<Vertex> mVertices;
    std::map<Source, int, std::less<>, KSdkAllocator<std::pair<const Source, int>>> mBySource;
};

/// Finds what the corners of a mesh have as texture coordinates.
class Coordinates {
public:
    Coordinates(const KOzaMesh& mesh, bool isMapped)
        : mMesh(mesh), mUVs(isMapped ? mesh.FindElement<KOzaLayerElementUV>(0) : nullptr) {
        // One coordinate for all stands for the mesh as seen from the front.
        mIsPlanar = mUVs && mUVs->mMappingMode == KOzaLayerElement::eAllSame && mesh.GTC(0) > 0;
        const KOzaVector4* points = mesh.GetControlPoints();
        for (int i = 0; mIsPlanar && i < mesh.GetControlPointsCount(); ++i) {
            for (int axis = 0; axis < 2; ++axis) {
                mMin[axis] = i > 0 ? std::min(mMin[axis], points[i][axis]) : points[i][axis];
                mMax[axis] = i > 0 ? std::max(mMax[axis], points[i][axis]) : points[i][axis];
            }
        }
    }

    textvert3ds Get(const KOzaCorner& corner, bool areSwapped) const {
        KOzaVector2 UV;
        const int index = mUVs ? mUVs->FindCornerValue(corner) : -1;
        if (mIsPlanar) {
            const KOzaVector4& point = mMesh.GetControlPoints()[corner.Point];
            for (int axis = 0; axis < 2; ++axis)
                if (mMax[axis] > mMin[axis])
                    UV[axis] = (point[axis] - mMin[axis]) / (mMax[axis] - mMin[axis]);
        } else if (index >= 0) {
            UV = mUVs->mDirectArray[index];
        }
        return {static_cast<float>(UV[areSwapped]), static_cast<float>(UV[!areSwapped])};
    }

private:
    const KOzaMesh& mMesh;
    const KOzaLayerElementUV* mUVs;
    bool mIsPlanar;
    KOzaVector2 mMin, mMax;
};

/// The corner's normal; null when it has none.
const KOzaVector4* FindNormal(const KOzaMesh& mesh, int polygon, int position) {
    const auto* normals = mesh.FindElement<KOzaLayerElementNormal>(0);
    const int index = normals ? normals->FindCornerValue(mesh.GetCorner(polygon, position)) : -1;
    return index >= 0 ? &normals->mDirectArray[index] : nullptr;
}

/// The control points at which corners have different normals: hard edges meet there.
KSdkVector<char> FindHardPoints(const KOzaMesh& mesh) {
    constexpr double kTolerance = 1e-3;
    const auto pointCount = static_cast<std::size_t>(mesh.GetControlPointsCount());
    KSdkVector<char> isHard(pointCount);
    KSdkVector<const KOzaVector4*> firstNormals(pointCount);
    for (int polygon = 0; polygon < mesh.GetPolygonCount(); ++polygon) {
        for (int i = 0; i < mesh.GetPolygonSize(polygon); ++i) {
            const auto point = static_cast<std::size_t>(mesh.GetPolygonVertex(polygon, i));
            const KOzaVector4* normal = point < pointCount ? FindNormal(mesh, polygon, i) : nullptr;
            if (!normal)
                continue;
            if (!firstNormals[point])
                firstNormals[point] = normal;
            else if (firstNormals[point]->Distance(*normal) > kTolerance)
                isHard[point] = true;
        }
    }
    return isHard;
}

/// The first corner of a polygon answers for all of it.
KFaceLook3ds GetLook(const KOzaMesh& mesh, int polygon, bool isTextured) {
    KFaceLook3ds look;
    const KOzaCorner corner = mesh.GetCorner(polygon, 0);
    const auto* materials = mesh.FindElement<KOzaLayerElementMaterial>(0);
    const int material = materials ? materials->FindCornerValue(corner) : -1;
    if (material < 0 || !materials->mDirectArray[material])
        return look;
    look.Material = material;
    for (int layer = 0; layer < 2 && isTextured; ++layer) {
        const auto* textures = mesh.FindElement<KOzaLayerElementTexture>(layer);
        const int texture = textures ? textures->FindCornerValue(corner) : -1;
        if (IsUsable(GetTexture(mesh, layer, texture)))
            look.Textures[layer] = texture;
    }
    return look;
}

/// A mesh as triangles over the vertices of the file.
class Triangles {
public:
    KSdkVector<face3ds> Faces;
    KSdkVector<std::uint32_t> SmoothGroups;
    /// The faces that show the same.
    KFacesByLook3ds Looks;

    explicit Triangles(const KOzaMesh& mesh) : mMesh(mesh), mIsHard(FindHardPoints(mesh)) {
        mFlatGroups.resize(static_cast<std::size_t>(mesh.GetControlPointsCount()));
    }

    /// Adds a polygon, whose corners are at these vertices.
    void Add(int polygon, const KSdkVector<int>& vertices, const KFaceLook3ds& look) {
        constexpr std::uint16_t kAllEdges = FaceABVisable3ds | FaceBCVisable3ds | FaceCAVisable3ds;
        mMesh.GetPolygonPoints(polygon, mPoints);
        KOzaVector4 normal =
            GetPolygonNormal(mMesh.GetPolygonSize(polygon), [&](int i) { return mPoints[i]; });
        normal.Normalize();
        const KSdkVector<int>& corners = mSplitter.Split(mPoints);
        for (auto corner = corners.begin(); corner != corners.end(); corner += 3) {
            const int triangle[] = {corner[0], corner[1], corner[2]};
            const auto getVertex = [&](int i) { return static_cast<std::uint16_t>(vertices[triangle[i]]); };
            Looks[look].push_back(static_cast<std::uint16_t>(Faces.size()));
            Faces.push_back({getVertex(0), getVertex(1), getVertex(2), kAllEdges});
            SmoothGroups.push_back(IsFlat(polygon, triangle, normal) ? TakeFlatGroup(polygon, triangle) : 1);
        }
    }

private:
    /// Whether three corners of a polygon all have its normal, or that of the plane between them.
    bool IsFlat(int polygon, const int (&corners)[3], const KOzaVector4& polygonNormal) const {
        const auto haveNormal = [&](const KOzaVector4& wanted, double tolerance) {
            return std::ranges::all_of(corners, [&](int corner) {
                const KOzaVector4* normal = FindNormal(mMesh, polygon, corner);
                return normal && normal->Distance(wanted) <= tolerance;
            });
        };
        // At hard edges, normals may come from text files, which have some four digits. Elsewhere, slightly
        // curved ground would fall apart with so much room.
        if (std::ranges::any_of(
                corners, [&](int corner) { return mIsHard[mMesh.GetPolygonVertex(polygon, corner)] != 0; }))
            return haveNormal(polygonNormal, 1e-4);
        KOzaVector4 plane = (mPoints[corners[2]] - mPoints[corners[1]])
                                .CrossProduct(mPoints[corners[0]] - mPoints[corners[1]]);
        plane.Normalize();
        return haveNormal(plane, 1e-6);
    }

    /// Flat faces that meet have different groups, as far as there are any.
    std::uint32_t TakeFlatGroup(int polygon, const int (&corners)[3]) {
        constexpr std::uint32_t kEvenGroups = 0x55555554;
        constexpr std::uint32_t kOddGroups = 0xAAAAAAAA;
        std::uint32_t free = ~0u;
        for (const int corner : corners)
            free &= ~mFlatGroups[mMesh.GetPolygonVertex(polygon, corner)];

        // The next even one has its turn, then the first one again. The others are for crowded points.
        const std::uint32_t next = kEvenGroups & ~(2 * mFlatGroup - 1);
        for (const std::uint32_t groups :
             {next & free, kEvenGroups & free, kOddGroups & free, next, kEvenGroups}) {
            mFlatGroup = groups & (0 - groups);
            if (groups)
                break;
        }
        for (const int corner : corners)
            mFlatGroups[mMesh.GetPolygonVertex(polygon, corner)] |= mFlatGroup;
        return mFlatGroup;
    }

    const KOzaMesh& mMesh;
    KSdkVector<char> mIsHard;
    KPolygonSplitter mSplitter;
    KSdkVector<KOzaVector4> mPoints;
    /// The groups of the flat faces at each control point.
    KSdkVector<std::uint32_t> mFlatGroups;
    /// The one that was taken last.
    std::uint32_t mFlatGroup = 0;
};

/// Whether a polygon is an area between control points.
bool IsArea(const KOzaMesh& mesh, int polygon) {
    const int size = mesh.GetPolygonSize(polygon);
    bool isArea = size >= 3;
    for (int i = 0; i < size && isArea; ++i) {
        const int point = mesh.GetPolygonVertex(polygon, i);
        isArea = point >= 0 && point < mesh.GetControlPointsCount();
    }
    return isArea;
}

/// The corners find their vertices on the way. A mesh that is too large ends early.
Triangles MakeTriangles(const KOzaMesh& mesh, bool isMapped, bool isTextured, Vertices& vertices) {
    const Coordinates coordinates(mesh, isMapped);
    Triangles triangles(mesh);
    KSdkVector<int> corners;
    for (int polygon = 0; polygon < mesh.GetPolygonCount() && triangles.Faces.size() <= kMostItems;
         ++polygon) {
        if (!IsArea(mesh, polygon))
            continue;
        const KFaceLook3ds look = GetLook(mesh, polygon, isTextured);
        const KOzaTexture* texture = GetTexture(mesh, 0, look.Textures[0]);
        corners.clear();
        for (int i = 0; i < mesh.GetPolygonSize(polygon); ++i) {
            const KOzaCorner corner = mesh.GetCorner(polygon, i);
            corners.push_back(
                vertices.Add(corner.Point, coordinates.Get(corner, texture && texture->GetSwapUV())));
        }
        triangles.Add(polygon, corners, look);
    }
    triangles.Looks.erase(KFaceLook3ds());
    return triangles;
}

/// The three axes and the translation of a transform, in the file's axes.
void ConvMatrix(const KOzaXMatrix& transform, float (&matrix)[12]) {
    const point3ds rows[] = {ConvTQvto3DS(transform.GetRow(0)), ConvTQvto3DS(-transform.GetRow(2)),
                             ConvTQvto3DS(transform.GetRow(1)), ConvTQvto3DS(transform.GetRow(3))};
    for (int i = 0; i < 4; ++i) {
        matrix[3 * i] = rows[i].x;
        matrix[3 * i + 1] = rows[i].y;
        matrix[3 * i + 2] = rows[i].z;
    }
}

/// The image that lies where the texture's own rules put it, as the format tells it: turned and scaled about
/// the middle of the surface.
void PlaceMap(const KOzaTexture& texture, bitmap3ds& map) {
    const double p = 0.5 - texture.GetTranslationU();
    const double q = 0.5 - texture.GetTranslationV();
    const auto [sine, cosine] = KmSinCos(-texture.GetRotationW() * kDegreesToRadians);
    const double scaleU = texture.GetScaleU();
    const double scaleV = texture.GetScaleV();
    map.uoffset = scaleU != 0 ? static_cast<float>((p * cosine - q * sine) / scaleU - 0.5) : 0.0f;
    map.voffset = scaleV != 0 ? static_cast<float>(0.5 - (p * sine + q * cosine) / scaleV) : 0.0f;
    map.uscale = static_cast<float>(scaleU);
    map.vscale = static_cast<float>(scaleV);
    map.rotation = static_cast<float>(-texture.GetRotationW());
}

double GetSum(const KOzaColor& color) { return color.mRed + color.mGreen + color.mBlue; }

} // namespace

// Meshes.

/// Textures need a material that shows them.
void KOzaWriter3DS::AddDefaultMaterial(KOzaMesh& mesh) {
    if (!mDefaultMaterial) {
        mDefaultMaterial = mManager.CreateKOzaMaterial(mMaterialNames.AddWhole("Default"));
        mDefaultMaterial->SetAmbient({0.588, 0.588, 0.588, 1});
        mDefaultMaterial->SetDiffuse({0.588, 0.588, 0.588, 1});
        mDefaultMaterial->SetSpecular({0, 0, 0, 1});
    }
    mesh.AM(mDefaultMaterial);
    mesh.InitMaterialIndices(KOzaLayerElement::eAllSame);
}

KRecord3ds<mesh3ds> KOzaWriter3DS::ConvMeshQvto3DS(KOzaNode& node) {
    KOzaMesh* mesh = node.GetMesh();
    if (!mesh || mesh->GetPolygonCount() == 0 || mesh->GetControlPointsCount() == 0)
        return nullptr;
    ++mMeshCounter;
    const bool isMapped =
        IsOn(KStreamOptions3ds::kTextureMapping) && !mSurfaces.Get(reinterpret_cast<std::uintptr_t>(&node));
    const bool isTextured = isMapped && mesh->GTC(0) > 0;
    if (isTextured && IsOn(KStreamOptions3ds::kMaterials) && mesh->GMC(0) == 0)
        AddDefaultMaterial(*mesh);

    Vertices vertices(*mesh, isTextured && IsOn(KStreamOptions3ds::kUVPerPolygon));
    const Triangles triangles = MakeTriangles(*mesh, isMapped, isTextured, vertices);
    if (triangles.Faces.empty())
        return nullptr;
    if (std::max(triangles.Faces.size(), vertices.GetCount()) > kMostItems) {
        mMessage += KString("The mesh \"") + GetName3ds(node) +
                    "\" is left out: it has more points or triangles than a 3DS file can hold.\n";
        mIsMeshLeftOut = true;
        return nullptr;
    }

    auto record = NewRecord3ds<mesh3ds>(InitMeshObj3ds, vertices.GetCount(), triangles.Faces.size(),
                                        MeshTexVerts3ds | MeshSmoothGroups3ds | MeshVertexFlags3ds);
    SetName3ds(record->name, GetName3ds(node));
    record->fast = True3ds;
    std::ranges::copy(triangles.Faces, record->faces);
    std::ranges::copy(triangles.SmoothGroups, record->smoothgroups);

    // Points are told as they stand in the scene, with the way back to the node's own space.
    const KOzaXMatrix transform = GetTransform(node, nullptr, KTime());
    const KOzaXMatrix pointTransform = transform * GetGeometryOffset(node);
    ConvMatrix(transform, record->localmatrix);
    for (int i = 0; i < record->vertexcount; ++i) {
        const KOzaVector4& point = mesh->GetControlPoints()[vertices.GetPoint(i)];
        record->vertices[i] = ConvTQvto3DS(pointTransform.MultT(point));
        record->texverts[i] = vertices.GetUV(i);
    }
    if (IsOn(KStreamOptions3ds::kMaterials))
        PutMaterials(*mesh, triangles.Looks, *record);
    return record;
}

// Materials.

/// Each look of a mesh is a material of the file, with the faces that have it.
void KOzaWriter3DS::PutMaterials(const KOzaMesh& mesh, const KFacesByLook3ds& looks, mesh3ds& record) {
    record.matgroupcount = static_cast<std::uint16_t>(looks.size());
    InitMeshObjField3ds(&record, MeshMatGroups3ds);
    std::uint16_t group = 0;
    for (const auto& [look, faces] : looks) {
        const auto material = ConvMaterialQvto3DS(mesh, look.Material, look.Textures[0], look.Textures[1]);
        PutMaterial3ds(mDatabase.get(), material.get());
        const auto faceCount = static_cast<std::uint16_t>(faces.size());
        InitMatArrayIndex3ds(&record, group, faceCount);
        if (HasFailed3ds())
            return;
        SetName3ds(record.matgroups[group].name, material->name);
        record.matgroups[group].facecount = faceCount;
        std::ranges::copy(faces, record.matgroups[group].faceindices);
        ++group;
    }
}

KRecord3ds<material3ds> KOzaWriter3DS::ConvMaterialQvto3DS(const KOzaMesh& mesh, int materialIndex,
                                                           int texture1, int texture2) {
    const KOzaMaterial& material = *mesh.GM(materialIndex);
    auto record = NewRecord3ds<material3ds>(InitMaterial3ds);
    record->ambient = ConvColorQvto3DS(material.GetAmbient());
    record->diffuse = ConvColorQvto3DS(material.GetDiffuse());
    record->specular = ConvColorQvto3DS(material.GetSpecular());
    record->shinstrength = 0.75f;
    record->shininess = static_cast<float>(material.GetShininess() * 0.5);
    const double brightness = GetSum(material.GetDiffuse());
    if (brightness > 0)
        record->selfillumpct = static_cast<float>(std::min(GetSum(material.GetEmissive()) / brightness, 1.0));
    record->transparency = static_cast<float>(1.0 - material.GetOpacity());
    record->twosided = True3ds;

    // The same material with other images is another one.
    const KOzaTexture* first = GetTexture(mesh, 0, texture1);
    const KOzaTexture* second = GetTexture(mesh, 1, texture2);
    if (!first && !second) {
        SetName3ds(record->name, GetName3ds(material));
        return record;
    }
    KString name = KString(mMeshCounter) + ".Mat" + materialIndex;
    name += first && second ? KString("T") + texture1 + "T" + texture2
                            : KString("Tex") + (first ? texture1 : texture2);
    SetName3ds(record->name, mMaterialNames.AddWhole(name));

    // There is no second map without a first one.
    if (first)
        ConvTextureQvto3DS(*first, texture1, record->name, record->texturemap.map);
    if (second) {
        bitmap3ds& map = first ? record->texture2map.map : record->texturemap.map;
        ConvTextureQvto3DS(*second, texture2, record->name, map);
        if (second->GetBlendMode() == KOzaTexture::eAdditive)
            map.percent /= 2;
    }
    return record;
}

void KOzaWriter3DS::ConvTextureQvto3DS(const KOzaTexture& texture, int index, const char* materialName,
                                       bitmap3ds& map) {
    CopyTextureFile(texture.GetFileName());
    KString name = mImages.GetName(texture.GetFileName());
    if (name.GetLen() > kLongestImageName) {
        const KString shortName = KString("Tex") + index;
        mMessage += KString("Texture name file: \"") + name +
                    "\" is too long.\nChange manually texture name: \"" + shortName + "\" in material \"" +
                    materialName + "\" by \"" + texture.GetFileName() + "\" for proper work\n\n";
        name = shortName;
    }
    SetName3ds(map.name, name);
    map.percent = static_cast<float>(texture.GetDefaultAlpha());
    map.tiling = texture.GetWrapModeU() == KOzaTexture::eRepeat ? 1 : 2;
    PlaceMap(texture, map);
}

} // namespace ozaplugins_200602
