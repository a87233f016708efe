/*
 * Builds nurbs and meshes from a KObjContent and hangs a node for each below the root. A mesh is
 * made in a fixed order: its faces are sorted by smoothing group, corners without normals get
 * computed ones, corners that look the same are numbered as one point, and then points, media and
 * polygons go into the mesh. The steps pass their results on in the shared corners, as Normal and
 * Point. mPoints, mBuckets and mSmoothings serve one mesh at a time, while mLastFound keeps old
 * entries that are checked before use.
 */
#include "ozafilesdk/geometryformats/kobjscenebuilder.h"

#include "kbaselib/kalloc.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/geometryformats/knumberhash.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

// mNormalCount has to be taken here, before AddNormal adds to VertexNormals: an index from
// mNormalCount on means a computed normal. mLastFound starts with 0 throughout, which its readers
// test against the vertex before they believe it.
KObjSceneBuilder::KObjSceneBuilder(KOzaSdkManager& manager, KObjContent& content)
    : mManager(manager), mContent(content), mNormalCount(static_cast<int>(content.VertexNormals.size())),
      mLastFound(content.VertexPositions.size()) {}

bool KObjSceneBuilder::LoadScene(KOzaNode& root, const KString& referenceNodeName) {
    for (const KObjSurf& surface : mContent.Surfaces) {
        if (KOzaNurb* nurb = CreateOzaGeometryFromObjSurf(surface))
            AddNode(root, surface.GroupName, nurb);
    }

    KOzaNode* parent = &root;
    if (!referenceNodeName.IsEmpty()) {
        parent = mManager.CreateKOzaNode(referenceNodeName);
        root.AddChild(parent);
    }
    for (auto& [name, group] : mContent.GroupMeshes) {
        if (OzaSdkIsMemoryLow())
            return false;
        KOzaNode* node = AddNode(*parent, name, CreateOzaMeshFromObjMesh(group));
        if (mContent.UsesTexturedMaterial)
            node->SetShadingMode(KOzaNode::eShadingLight);
    }
    return true;
}

KOzaNode* KObjSceneBuilder::AddNode(KOzaNode& parent, const char* name, KOzaNodeAttribute* attribute) {
    // Surfaces and groups share mNodeRenaming, as a surface and a mesh may come from one group and
    // would bring the same name.
    KName unique(name);
    mNodeRenaming.Rename(unique);
    KOzaNode* node = mManager.CreateKOzaNode(unique.GetCurrentName());
    node->SetNodeAttribute(attribute);
    parent.AddChild(node);
    return node;
}

// Surfaces.

namespace {

/// Where control vertex i of nu × nv goes when U and V are exchanged.
int SwapArrayIndex(int i, int nv, int nu) { return i / nu + i % nu * nv; }

/// Shows a material or texture everywhere.
template <typename Element, typename Media> void ShowEverywhere(KOzaNurb& nurb, Media* media) {
    auto& element = nurb.GetOrCreateLayer(0)->GetOrCreate<Element>();
    element.mMappingMode = KOzaLayerElement::eAllSame;
    element.mReferenceMode = KOzaLayerElement::eDirect;
    element.mDirectArray.Add(media);
}

} // namespace

/// Only rational B-splines become surfaces. Their U direction is the V of the file. Null for other kinds, and
/// when the numbers of knots and control vertices don't agree.
KOzaNurb* KObjSceneBuilder::CreateOzaGeometryFromObjSurf(const KObjSurf& surface) {
    // A direction with n knots and degree d has n - d - 1 control vertices: 8 knots of degree 3
    // make 4. In signed 64-bit numbers, missing knots come out below 1 and are refused.
    const std::int64_t uCount = std::int64_t(surface.KnotsU.size()) - surface.DegreeU - 1;
    const std::int64_t vCount = std::int64_t(surface.KnotsV.size()) - surface.DegreeV - 1;
    const auto vertexCount = static_cast<std::int64_t>(surface.ControlVertices.size());
    if (surface.CurveType != KObjSurf::eBSpline || !surface.IsRational || surface.DegreeU < 1 ||
        surface.DegreeV < 1 || uCount < 1 || vCount < 1 || uCount * vCount != vertexCount)
        return nullptr;

    const int nu = static_cast<int>(uCount);
    const int nv = static_cast<int>(vCount);
    KOzaNurb* nurb = mManager.CreateKOzaNurb();
    // From here on U and V are exchanged: nv points and the order DegreeV + 1 go with U. Together
    // they make the size of KnotsV, such as 4 + 4 = 8, which the copies below count on.
    nurb->SetOrder(surface.DegreeV + 1, surface.DegreeU + 1);
    nurb->InitControlPoints(nv, KOzaNurb::eOpen, nu, KOzaNurb::eOpen);
    nurb->SetStep(3, 3);
    std::copy_n(surface.KnotsV.begin(), nurb->GetUKnotCount(), nurb->GetUKnotVector());
    std::copy_n(surface.KnotsU.begin(), nurb->GetVKnotCount(), nurb->GetVKnotVector());
    // The file lets U run fastest, at u + v * nu; the nurb wants v + u * nv. With nu = 2 and nv =
    // 3, vertex 3 (u = 1, v = 1) goes to place 4.
    for (int i = 0; i < nurb->GetControlPointsCount(); ++i)
        nurb->GetControlPoints()[SwapArrayIndex(i, nv, nu)] =
            mContent.VertexPositions[surface.ControlVertices[i]];

    if (surface.Material)
        ShowEverywhere<KOzaLayerElementMaterial>(*nurb, surface.Material->Material);
    if (surface.Material && surface.Material->Texture) {
        surface.Material->Texture->SetSwapUV(true);
        ShowEverywhere<KOzaLayerElementTexture>(*nurb, surface.Material->Texture);
    }
    return nurb;
}

// Meshes.

KOzaMesh* KObjSceneBuilder::CreateOzaMeshFromObjMesh(KObjMesh& group) {
    Faces& faces = group.Faces;
    // FillNormals finds its groups by binary search and needs them in order. The stable sort keeps
    // the file's order within a group. Corners stay where they are, as a face holds just their
    // place and number.
    if (!std::ranges::is_sorted(faces, {}, &KObjFace::SmoothingGroup))
        std::ranges::stable_sort(faces, {}, &KObjFace::SmoothingGroup);
    // Normals come before points, since corners are told apart by their normals.
    FillNormals(faces);
    NumberPoints(faces);

    KOzaMesh* mesh = mManager.CreateKOzaMesh();
    FillPoints(*mesh);
    InitMedia(*mesh, faces);
    FillPolygons(*mesh, faces);
    return mesh;
}

// Normals.

/// Gives normals to the corners that lack them.
void KObjSceneBuilder::FillNormals(Faces& faces) {
    for (auto begin = faces.begin(); begin != faces.end();) {
        const auto end = std::ranges::upper_bound(begin, faces.end(), begin->SmoothingGroup, {},
                                                  &KObjFace::SmoothingGroup);
        // Group 0 means no smoothing, so its faces become flat one by one. In other groups a
        // single face without normals is enough to smooth the whole run, but corners keep the
        // normals they have.
        if (begin->SmoothingGroup == 0)
            std::for_each(begin, end, [this](const KObjFace& face) { FlattenFace(face); });
        else if (!std::all_of(begin, end, [](const KObjFace& face) { return face.HasNormals; }))
            SmoothFaces(&*begin, &*begin + (end - begin));
        begin = end;
    }
}

void KObjSceneBuilder::FlattenFace(const KObjFace& face) {
    if (face.HasNormals)
        return;
    // One normal serves the whole face, and replaces those that some of its corners had.
    const int normal = AddNormal(ComputeDefaultNormal(face));
    for (int i = 0; i < face.CornerCount; ++i)
        GetCorners(face)[i].Normal = normal;
}

/// Each vertex gets one normal for all corners that have none.
void KObjSceneBuilder::SmoothFaces(const KObjFace* begin, const KObjFace* end) {
    const auto forEachCorner = [&](auto operation) {
        for (const KObjFace* face = begin; face != end; ++face) {
            const KOzaVector4 flat = ComputeDefaultNormal(*face);
            for (int i = 0; i < face->CornerCount; ++i)
                operation(GetCorners(*face)[i], flat);
        }
    };
    mSmoothings.clear();
    forEachCorner([this](const KIndexGroup& corner, const KOzaVector4& flat) {
        // The reference lasts until GetSmoothing adds an entry, so it is not kept across corners.
        // Flat normals have length 1, which gives a small face as much weight as a large one.
        Smoothing& smoothing = GetSmoothing(corner.Vertex);
        smoothing.Sum += corner.Normal < 0 ? flat : mContent.VertexNormals[corner.Normal];
        smoothing.IsWanted |= corner.Normal < 0;
    });
    for (Smoothing& smoothing : mSmoothings) {
        if (smoothing.IsWanted)
            smoothing.Normal = AddNormal(smoothing.Sum);
    }
    forEachCorner([this](KIndexGroup& corner, const KOzaVector4&) {
        if (corner.Normal < 0)
            corner.Normal = GetSmoothing(corner.Vertex).Normal;
    });
}

KObjSceneBuilder::Smoothing& KObjSceneBuilder::GetSmoothing(int vertex) {
    int& found = mLastFound[vertex];
    // The entry may come from an earlier run or from FindPoint. With 2 smoothings in the list, an
    // old 5 is out of range, and an old 1 fails if it belongs to another vertex; both give way to
    // a new entry 2.
    if (found >= static_cast<int>(mSmoothings.size()) || mSmoothings[found].Vertex != vertex) {
        found = static_cast<int>(mSmoothings.size());
        mSmoothings.push_back({vertex});
    }
    return mSmoothings[found];
}

/// Where the face looks as a whole: its first corners may lie in line, or at an inward corner.
KOzaVector4 KObjSceneBuilder::ComputeDefaultNormal(const KObjFace& face) const {
    const auto getEdge = [&](int i) {
        const KIndexGroup* corners = GetCorners(face);
        return mContent.VertexPositions[corners[i].Vertex] - mContent.VertexPositions[corners[0].Vertex];
    };
    KOzaVector4 normal;
    // The face is taken as a fan of triangles around corner 0, whose cross products add up by
    // area. For the unit square (0,0), (1,0), (1,1), (0,1) each of the two gives 1 along Z, in sum
    // 2, which becomes 1.
    for (int i = 2; i < face.CornerCount; ++i)
        normal += getEdge(i - 1).CrossProduct(getEdge(i));
    normal.Normalize();
    return normal;
}

int KObjSceneBuilder::AddNormal(KOzaVector4 normal) {
    normal.Normalize();
    normal[3] = 0;
    mContent.VertexNormals.push_back(normal);
    return static_cast<int>(mContent.VertexNormals.size()) - 1;
}

// Points. Corners at one vertex share a point when they look the same.

void KObjSceneBuilder::NumberPoints(const Faces& faces) {
    std::size_t cornerCount = 0;
    for (const KObjFace& face : faces)
        cornerCount += static_cast<std::size_t>(face.CornerCount);
    mPoints.clear();
    // GetBucket masks with the size less 1, so the size must be a power of two. 100 corners give
    // 51 and thus 64 buckets, and no corners give 1.
    mBuckets.assign(std::bit_ceil(cornerCount / 2 + 1), -1);

    int coordinateCount = 0;
    for (const KObjFace& face : faces) {
        for (int i = 0; i < face.CornerCount; ++i) {
            KIndexGroup& corner = GetCorners(face)[i];
            // FindPoint may move mPoints as it grows, so the reference to the point is taken
            // afterwards.
            corner.Point = FindPoint(corner);
            Point& point = mPoints[corner.Point];
            // A point takes its place among the mesh's coordinates once, at its first corner.
            // Points without a coordinate take up none, so FillPoints counts as many as were
            // handed out here.
            if (point.TextureCoordinate < 0 && corner.TextureCoordinate >= 0)
                point.TextureCoordinate = coordinateCount++;
        }
    }
}

int KObjSceneBuilder::FindPoint(const KIndexGroup& corner) {
    // Most corners look like the one before at their vertex.
    int& found = mLastFound[corner.Vertex];
    const bool isVertexKnown =
        found < static_cast<int>(mPoints.size()) && mPoints[found].Corner.Vertex == corner.Vertex;
    if (isVertexKnown && mPoints[found].Corner == corner)
        return found;

    // A point alone at its vertex is not sought in the table. That is so in most meshes.
    const int added = static_cast<int>(mPoints.size());
    if (!isVertexKnown) {
        mPoints.push_back({corner});
        return found = added;
    }
    // The first point of this vertex was left out of the table. It has to go in now, or the search
    // below would miss it.
    if (!mPoints[found].IsInTable)
        AddToTable(found);
    const std::uint32_t hash = GetHash(corner);
    for (found = GetBucket(hash); found >= 0; found = mPoints[found].Next) {
        if (mPoints[found].Hash == hash && LookSame(mPoints[found].Corner, corner))
            return found;
    }
    mPoints.push_back({corner});
    AddToTable(added);
    return found = added;
}

void KObjSceneBuilder::AddToTable(int index) {
    Point& point = mPoints[index];
    point.IsInTable = true;
    point.Hash = GetHash(point.Corner);
    // The new point goes to the front: with 4 as the first of the bucket, adding 7 makes 7 the
    // first and 4 its Next.
    point.Next = std::exchange(GetBucket(point.Hash), index);
}

std::uint32_t KObjSceneBuilder::GetHash(const KIndexGroup& corner) const {
    // Whatever LookSame takes as equal must get the same hash. So values are hashed where it
    // compares values, and the index where it compares indices; if one changes, the other has to
    // follow.
    KNumberHash hash(static_cast<std::uint32_t>(corner.Vertex));
    if (corner.TextureCoordinate >= 0)
        hash.Add(mContent.VertexTextureCoordinates[corner.TextureCoordinate], 2);
    if (corner.Normal >= mNormalCount)
        hash.Add(static_cast<std::uint32_t>(corner.Normal));
    else
        hash.Add(mContent.VertexNormals[corner.Normal], 3);
    return hash.Get();
}

/// Files may repeat coordinates and normals for each corner, so these count by their values. Computed normals
/// count by themselves: flat faces do not share points.
bool KObjSceneBuilder::LookSame(const KIndexGroup& a, const KIndexGroup& b) const {
    const auto& UVs = mContent.VertexTextureCoordinates;
    const auto& normals = mContent.VertexNormals;
    const bool haveSameUV =
        a.TextureCoordinate == b.TextureCoordinate || (a.TextureCoordinate >= 0 && b.TextureCoordinate >= 0 &&
                                                       UVs[a.TextureCoordinate] == UVs[b.TextureCoordinate]);
    const bool haveSameNormal =
        a.Normal == b.Normal ||
        (a.Normal < mNormalCount && b.Normal < mNormalCount &&
         std::equal(&normals[a.Normal][0], &normals[a.Normal][3], &normals[b.Normal][0]));
    return a.Vertex == b.Vertex && haveSameUV && haveSameNormal;
}

// The mesh.

void KObjSceneBuilder::FillPoints(KOzaMesh& mesh) const {
    // Without memory, there are none.
    mesh.InitControlPoints(static_cast<int>(mPoints.size()));
    mesh.InitNormals();
    std::transform(mPoints.begin(), mPoints.begin() + mesh.GetControlPointsCount(), mesh.GetControlPoints(),
                   [this](const Point& point) { return mContent.VertexPositions[point.Corner.Vertex]; });
    std::transform(mPoints.begin(), mPoints.begin() + mesh.GetNormalsCount(), mesh.GetNormals(),
                   [this](const Point& point) { return mContent.VertexNormals[point.Corner.Normal]; });

    const auto hasCoordinate = [](const Point& point) { return point.TextureCoordinate >= 0; };
    const auto count = static_cast<int>(std::ranges::count_if(mPoints, hasCoordinate));
    if (count == 0)
        return;
    mesh.InitTextureUVIndices(KOzaLayerElement::eByPolygonVertex);
    mesh.InitTextureUV(count);
    KOzaVector2* coordinates = mesh.GetTextureUV();
    for (const Point& point : mPoints) {
        if (coordinates && hasCoordinate(point))
            coordinates[point.TextureCoordinate] =
                mContent.VertexTextureCoordinates[point.Corner.TextureCoordinate];
    }
}

void KObjSceneBuilder::InitMedia(KOzaMesh& mesh, const Faces& faces) {
    mesh.InitMaterialIndices(mContent.HasMaterialLibrary ? KOzaLayerElement::eByPolygon
                                                         : KOzaLayerElement::eAllSame);
    const auto isTextured = [](const KObjFace& face) { return face.Material && face.Material->Texture; };
    if (std::ranges::none_of(faces, isTextured))
        return;
    mesh.InitTextureIndices(KOzaLayerElement::eByPolygon);
    if (std::ranges::all_of(faces, isTextured))
        return;
    // One such texture is made for the whole scene, by the first mesh that mixes textured faces
    // with others.
    if (!mEmptyTexture) {
        mEmptyTexture = mManager.CreateKOzaTexture("_empty_");
        mEmptyTexture->SetDefaultAlpha(0);
        mEmptyTexture->SetMaterialUse(KOzaTexture::eModelMaterial);
    }
    mesh.AT(mEmptyTexture);
}

void KObjSceneBuilder::FillPolygons(KOzaMesh& mesh, const Faces& faces) {
    auto* UVs = mesh.FindElement<KOzaLayerElementUV>(0);
    for (const KObjFace& face : faces) {
        int material = -1;
        int texture = 0;
        if (face.Material) {
            AddMedia(mesh, *face.Material);
            material = face.Material->MaterialIndex;
            texture = face.Material->TextureIndex;
        }
        mesh.BeginPolygon(material, texture, -1);
        for (int i = 0; i < face.CornerCount; ++i) {
            // Polygon corners and UV indices go in step, one for each corner; a point without a
            // coordinate brings -1.
            const int point = GetCorners(face)[i].Point;
            mesh.AddPolygon(point, -1);
            if (UVs)
                UVs->mIndexArray.Add(mPoints[point].TextureCoordinate);
        }
        mesh.EndPolygon();
    }
}

/// Finds out which indices the mesh has for material and texture.
void KObjSceneBuilder::AddMedia(KOzaMesh& mesh, KObjMaterial& material) {
    // Meshes are filled one after another, so remembering the last mesh is enough: a material used
    // by 1000 faces of a mesh is added to it once.
    if (material.Mesh == &mesh)
        return;
    material.Mesh = &mesh;
    if (mContent.HasMaterialLibrary)
        material.MaterialIndex =
            mesh.FindElement<KOzaLayerElementMaterial>(0)->mDirectArray.Add(material.Material);
    // Relies on InitMedia, which calls InitTextureIndices as soon as one face is textured.
    material.TextureIndex =
        material.Texture ? mesh.FindElement<KOzaLayerElementTexture>(0)->mDirectArray.Add(material.Texture)
                         : 0;
}

} // namespace ozaplugins_200602
