#include "ozafilesdk/geometry/kozageometryconverter.h"

#include "kbaselib/kpolygonsplitter.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozareference.h"

#include <cstring>
#include <numeric>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

KOzaGeometryConverter* KOzaSdkManager::AllocateKOzaGeometryConverter() {
    return new KOzaGeometryConverter(*this);
}
KOzaGeometryConverter* KOzaSdkManager::CreateKOzaGeometryConverter() {
    return Keep(eGeometryConverters, AllocateKOzaGeometryConverter());
}
bool KOzaSdkManager::DestroyKOzaGeometryConverter(KOzaGeometryConverter* converter) {
    return Destroy(eGeometryConverters, converter);
}

// In place.

bool KOzaGeometryConverter::TriangulateInPlace(KOzaNode* node) {
    if (!node)
        return false;
    if (KOzaMesh* mesh = node->GetMesh())
        return ReplaceGeometry(*node, TriangulateMesh(mesh));
    if (KOzaPatch* patch = node->GetPatch())
        return ReplaceGeometry(*node, TriangulatePatch(patch));
    return ReplaceGeometry(*node, TriangulateNurb(node->GetNurb()));
}

bool KOzaGeometryConverter::ConvertPatchToNurbInPlace(KOzaNode* node) {
    return node && ReplaceGeometry(*node, ConvertPatchToNurb(node->GetPatch()));
}

namespace {

/// Takes the channels of a geometry's shapes out of the node, in the order of the new geometry's shapes: for
/// each of them one of every take, null where there is none. Some shapes may be missing there.
void TakeShapeChannels(const KOzaNode& node, KOzaGeometry& old, KOzaGeometry& replacement,
                       KArrayTemplate<KFCurveNode*>& channels) {
    const int takeCount = node.GetTakeNodeCount();
    for (int shape = 0, oldShape = 0; shape < replacement.GetShapeCount(); ++shape, ++oldShape) {
        while (std::strcmp(replacement.GetShapeName(shape), old.GetShapeName(oldShape)) != 0)
            ++oldShape;
        for (int take = 0; take < takeCount; ++take) {
            KFCurveNode* channel = old.GetShapeCurveNode(node.GetTakeNode(take), oldShape);
            if (channel)
                channel->GetParent()->Remove(channel->GetParent()->Find(channel));
            channels[shape * takeCount + take] = channel;
        }
    }
}

/// They take the places, and the names, of the new ones.
void PutShapeChannels(const KOzaNode& node, KOzaGeometry& geometry,
                      const KArrayTemplate<KFCurveNode*>& channels) {
    const int takeCount = node.GetTakeNodeCount();
    for (int i = 0; i < channels.GetCount(); ++i) {
        if (!channels[i])
            continue;
        const KOzaTakeNode* takeNode = node.GetTakeNode(i % takeCount);
        if (KFCurveNode* newChannel = geometry.GetShapeCurveNode(takeNode, i / takeCount)) {
            channels[i]->SetNameInfo(newChannel->GetNameInfo());
            takeNode->GetKFCurveNode()->Delete(newChannel);
        }
        takeNode->GetKFCurveNode()->AddNew(channels[i]);
    }
}

} // namespace

/// Puts a converted geometry in the place of the one that it was made from. Its shapes are those of the old
/// one, in the same order, though some may be missing.
bool KOzaGeometryConverter::ReplaceGeometry(KOzaNode& node, KOzaGeometry* replacement) {
    const KSdkReserve reserve;
    const KOzaReference<KOzaGeometry> old = node.GetGeometry();
    const KOzaReference<KOzaGeometry> shown = replacement;
    KArrayTemplate<KFCurveNode*> channels;
    if (replacement)
        channels.Resize(replacement->GetShapeCount() * node.GetTakeNodeCount());
    if (!TakeWhole(replacement, reserve))
        return false;

    // The channels of the shapes would leave the node with the old geometry.
    TakeShapeChannels(node, *old, *replacement, channels);

    // Materials and textures that only the geometry uses keep their place in the scene's register when the
    // new one enters first.
    const KPlugWatch watch(node.GetPropertyHandler());
    replacement->SetEntity(node.GetEntity());
    node.SetNodeAttribute(replacement);

    // Whoever hears of it may end the node, its takes, or the new geometry with its shapes.
    const bool isShown = watch.IsAlive() && shown && node.GetGeometry() == shown;
    if (isShown && channels.GetCount() == shown->GetShapeCount() * node.GetTakeNodeCount())
        PutShapeChannels(node, *shown, channels);
    else
        DeleteAndClear(channels);
    if (!isShown)
        return false;
    node.BindDefaultTake();
    if (old)
        mManager.DestroyKOzaNodeAttribute(old);
    return true;
}

// Triangulation of meshes.

namespace {

/// A polygon that was split, and where its triangles stand in the new mesh.
struct SplitPolygon {
    int Polygon;
    int FirstCorner;
    int Size;
    const int* Triangles;
    int FirstNewCorner;
    int FirstNewTriangle;
};

bool FollowsPolygons(const KOzaLayerElement& element) {
    return element.mMappingMode == KOzaLayerElement::eByPolygonVertex ||
           element.mMappingMode == KOzaLayerElement::eByPolygon;
}

/// Whether values are repeated for each triangle. All others stay as they are and are found by indices from
/// now on: no normal is shared, but UVs, colours and objects are.
template <typename Element> bool RepeatsValues(const Element& element) {
    return std::is_same_v<Element, KOzaLayerElementNormal> ||
           (element.mMappingMode == KOzaLayerElement::eByPolygon &&
            !std::is_same_v<Element, KOzaLayerElementMaterial> &&
            !std::is_same_v<Element, KOzaLayerElementTexture>);
}

/// Empties what is counted by corner or by polygon.
void ClearPolygonData(const KOzaLayerContainer& container) {
    for (int i = 0; i < container.GetLayerCount(); ++i) {
        container.GetLayer(i)->VisitElements([](auto& element) {
            if (!FollowsPolygons(element))
                return;
            element.mIndexArray.Empty();
            if (element.mReferenceMode != KOzaLayerElement::eDirect)
                return;
            if (RepeatsValues(element))
                element.mDirectArray.Clear();
            else
                element.mReferenceMode = KOzaLayerElement::eIndexToDirect;
        });
    }
}

/// Adds to an element what the triangles of a polygon get of its source.
template <typename Element>
void AddPolygonData(Element& element, const Element& source, const SplitPolygon& split) {
    const bool isByCorner = element.mMappingMode == KOzaLayerElement::eByPolygonVertex;
    const int cornerCount = 3 * (split.Size - 2);
    const int count = isByCorner ? cornerCount : cornerCount / 3;
    const auto getItem = [&](int i) {
        return isByCorner ? split.FirstCorner + split.Triangles[i] : split.Polygon;
    };

    if (element.mReferenceMode == KOzaLayerElement::eDirect) {
        for (int i = 0; i < count; ++i)
            element.mDirectArray.Add(source.mDirectArray[getItem(i)]);
        return;
    }

    // Building the polygons may have added indices to layer 0, which these replace.
    element.mIndexArray.SetCount(isByCorner ? split.FirstNewCorner : split.FirstNewTriangle);
    for (int i = 0; i < count; ++i) {
        const int item = getItem(i);
        if (source.mReferenceMode == KOzaLayerElement::eDirect)
            element.mIndexArray.Add(source.mDirectArray.ValidateIndex(item) ? item : 0);
        else if (isByCorner && split.Size > 3 && !source.mIndexArray.ValidateIndex(item))
            element.mIndexArray.Add(source.mIndexArray[0]);
        else
            element.mIndexArray.Add(source.mIndexArray[item]);
    }
}

void AddPolygonDataOfLayers(const KOzaLayerContainer& container, const KOzaLayerContainer& source,
                            const SplitPolygon& split) {
    for (int i = 0; i < container.GetLayerCount(); ++i) {
        const KOzaLayer* sourceLayer = source.GetLayer(i);
        container.GetLayer(i)->VisitElements([&](auto& element) {
            using Element = std::remove_reference_t<decltype(element)>;
            const Element* sourceElement = sourceLayer ? sourceLayer->Get<Element>() : nullptr;
            if (sourceElement && FollowsPolygons(element))
                AddPolygonData(element, *sourceElement, split);
        });
    }
}

} // namespace

KOzaMesh* KOzaGeometryConverter::TriangulateMesh(KOzaMesh* mesh) {
    const KSdkReserve reserve;
    KOzaMesh* triangles = mesh ? mManager.CreateKOzaMesh() : nullptr;
    if (!triangles)
        return nullptr;
    triangles->KOzaGeometry::operator=(*mesh);
    triangles->mParametric = mesh->mParametric;
    ClearPolygonVertex(triangles);

    kWithoutMemory(false, [&] {
        KPolygonSplitter splitter;
        KSdkVector<KOzaVector4> points;
        int firstCorner = 0;
        for (int polygon = 0; polygon < mesh->GetPolygonCount() && !reserve.IsMemoryLow(); ++polygon) {
            mesh->GetPolygonPoints(polygon, points);
            const KSdkVector<int>& corners = splitter.Split(points);
            const int* vertices = mesh->GetPolygonVertices() + firstCorner;
            for (std::size_t i = 0; i < corners.size(); ++i) {
                if (i % 3 == 0)
                    triangles->BeginPolygon(-1, -1, -1);
                triangles->AddPolygon(vertices[corners[i]], -1);
            }
            UpdatePolygonVertex(triangles, mesh, polygon, firstCorner, corners.data());
            firstCorner += mesh->GetPolygonSize(polygon);
        }
        return true;
    });
    return TakeWhole(triangles, reserve);
}

void KOzaGeometryConverter::ClearPolygonVertex(KOzaMesh* mesh) {
    ClearPolygonData(*mesh);
    for (int i = 0; i < mesh->GetShapeCount(); ++i)
        ClearPolygonData(*mesh->GetShape(i));
}

void KOzaGeometryConverter::UpdatePolygonVertex(KOzaMesh* mesh, KOzaMesh* source, int polygon,
                                                int firstCorner, const int* triangles) {
    const int size = source->GetPolygonSize(polygon);
    if (size < 3)
        return;
    const SplitPolygon split{polygon,
                             firstCorner,
                             size,
                             triangles,
                             mesh->GetPolygonVertexCount() - 3 * (size - 2),
                             mesh->GetPolygonCount() - (size - 2)};
    AddPolygonDataOfLayers(*mesh, *source, split);
    for (int i = 0; i < mesh->GetShapeCount(); ++i)
        AddPolygonDataOfLayers(*mesh->GetShape(i), *source->GetShape(i), split);
}

// A control point for each corner.

namespace {

/// The normals that a geometry has for its corners, if their number is right.
KOzaLayerElementNormal* FindCornerNormals(const KOzaGeometryBase& geometry, int cornerCount) {
    auto* normals = geometry.FindFirstElement<KOzaLayerElementNormal>();
    return normals && normals->mDirectArray.GetCount() == cornerCount ? normals : nullptr;
}

} // namespace

bool KOzaGeometryConverter::EmulateNormalsByPolygonVertex(KOzaMesh* mesh) {
    if (!mesh)
        return false;

    const int cornerCount = mesh->GetPolygonVertexCount();
    KArrayTemplate<KOzaLayerElementNormal*> normals;
    normals.Add(FindCornerNormals(*mesh, cornerCount));
    for (int i = 0; i < mesh->GetShapeCount(); ++i) {
        const KOzaShape& shape = *mesh->GetShape(i);
        const bool hasAllPoints = shape.GetControlPointsCount() == mesh->GetControlPointsCount();
        normals.Add(hasAllPoints ? FindCornerNormals(shape, cornerCount) : nullptr);
    }
    if (normals.Find(nullptr) >= 0)
        return false;

    KArrayTemplate<int> sources;
    sources.SetCount(cornerCount);
    std::copy_n(mesh->GetPolygonVertices(), sources.GetCount(), sources.GetArray());
    mesh->RenumberControlPoints(sources);
    std::iota(mesh->GetPolygonVertices(), mesh->GetPolygonVertices() + cornerCount, 0);
    for (KOzaLayerElementNormal* element : normals)
        element->mMappingMode = KOzaLayerElement::eByControlPoint;
    return true;
}

// Small ones.

void KOzaGeometryConverter::DuplicateControlPoints(KArrayTemplate<KOzaVector4>& points,
                                                   const KArrayTemplate<int>& indices) {
    const KArrayTemplate<KOzaVector4> sources = points;
    points.Empty();
    for (const int index : indices)
        points.Add(sources[index]);
}

void KOzaGeometryConverter::InitializeWeightInControlPoints(KOzaGeometryBase* geometry) {
    for (int i = 0; i < geometry->GetControlPointsCount(); ++i)
        geometry->GetControlPoints()[i][3] = 1.0;
}

void KOzaGeometryConverter::InitializeWeightInNormals(KOzaLayerContainer* container) {
    if (const auto* normals = container->FindFirstElement<KOzaLayerElementNormal>()) {
        for (KOzaVector4& normal : normals->mDirectArray)
            normal[3] = 1.0;
    }
}

} // namespace ozaplugins_200602
