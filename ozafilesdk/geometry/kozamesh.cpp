/*
 * Stores a mesh as one flat run of corners, each a control-point index, with polygons that hold
 * the start and size of their stretch in it. The position in that run is the corner number by
 * which per-corner UV indices are found. Building goes strictly forward: a polygon is begun, its
 * corners are appended, and the index arrays of layer 0 grow in step. The initialising functions
 * empty those arrays, so they belong before the polygons. Normals are worked out from the same
 * corners, both to be stored and to be compared with stored ones.
 */
#include "ozafilesdk/geometry/kozamesh.h"

#include "kbaselib/kpolygonsplitter.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <algorithm>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

// Makes layer 0 and the element when they are missing, so calling it can change what FindElement
// answers afterwards.
template <typename Element> Element& MakeElement(KOzaMesh& mesh) {
    return mesh.GetOrCreateLayer(0)->GetOrCreate<Element>();
}

/// UVs for which each corner has an index.
bool HasCornerIndices(const KOzaLayerElementUV* element) {
    return element && element->mMappingMode == KOzaLayerElement::eByPolygonVertex &&
           element->mReferenceMode == KOzaLayerElement::eIndexToDirect;
}

/// Notes the material or texture of the polygon that was begun last. The first polygon makes the element.
template <typename Element> void SetLastPolygonIndex(KOzaMesh& mesh, int index) {
    // The new polygon is already counted here, so its entry is at count - 1.
    const int count = mesh.GetPolygonCount();
    Element* element = mesh.FindElement<Element>(0);
    // When the first polygon has -1, no later one makes the element either, because count is then
    // above 1. An index that starts later needs the element to be initialised beforehand.
    if (!element && count == 1 && index != -1)
        element = &MakeElement<Element>(mesh);
    if (!element || element->mMappingMode != KOzaLayerElement::eByPolygon ||
        element->mReferenceMode == KOzaLayerElement::eDirect)
        return;
    // Growing to the polygon count before writing keeps entry i with polygon i, even when the
    // element came after some polygons.
    element->mIndexArray.SetCount(count);
    element->mIndexArray.SetLast(index);
}

// The pointer leads to the element's own indices, so do not keep it across calls that resize them.
// Direct elements answer null.
template <typename Element> int* GetIndices(const KOzaMesh& mesh) {
    const Element* element = mesh.FindElement<Element>(0);
    return element && element->mReferenceMode != KOzaLayerElement::eDirect ? element->mIndexArray.GetArray()
                                                                           : nullptr;
}

/// The element's mapping mode when it is one of the two, else the third.
template <typename Element>
KOzaMesh::EMappingMode GetMappingMode(const KOzaMesh& mesh, KOzaMesh::EMappingMode first,
                                      KOzaMesh::EMappingMode second, KOzaMesh::EMappingMode otherwise) {
    const Element* element = mesh.FindElement<Element>(0);
    return element && (element->mMappingMode == first || element->mMappingMode == second)
               ? element->mMappingMode
               : otherwise;
}

} // namespace

K_DEFINE_NODE_ATTRIBUTE(Mesh, eMesh)

KOzaMesh& KOzaMesh::operator=(const KOzaMesh& source) {
    KOzaGeometry::operator=(source);
    // Polygons are only offsets into the corner array. If that copy came up short they would point
    // past its end, hence the check below.
    mPolygons = source.mPolygons;
    mPolygonVertices = source.mPolygonVertices;
    // Without memory for their corners, there are no polygons.
    if (GetPolygonVertexCount() < source.GetPolygonVertexCount())
        mPolygons.Clear();
    mParametric = source.mParametric;
    return *this;
}

void KOzaMesh::Reset() {
    mPolygons.Clear();
    mPolygonVertices.Clear();
    mParametric = {};
    InitControlPoints(0);
    ClearLayers();
}

// Polygons.

void KOzaMesh::BeginPolygon(int material, int texture, int group) {
    // The polygon starts empty where the next corner will be appended: after a triangle and a
    // quad, mIndex is 7. This must come before the material and texture, which are written for the
    // last polygon.
    mPolygons.Add({GetPolygonVertexCount(), 0, group});
    // The layer is made even when both indices are -1; BuildSplitList does nothing without it.
    GetOrCreateLayer(0);
    SetLastPolygonIndex<KOzaLayerElementMaterial>(*this, material);
    SetLastPolygonIndex<KOzaLayerElementTexture>(*this, texture);
}

void KOzaMesh::AddPolygon(int index, int textureUVIndex) {
    // A corner that could not be stored is not counted, so mSize never covers more than the array
    // holds.
    if (mPolygons.GetCount() == 0 || mPolygonVertices.Add(index) < 0)
        return;
    // Only the last polygon can grow, since its corners are the ones at the end of the shared
    // array.
    ++mPolygons[mPolygons.GetCount() - 1].mSize;
    if (textureUVIndex == -1)
        return;
    auto& UVs = MakeElement<KOzaLayerElementUV>(*this);
    if (HasCornerIndices(&UVs)) {
        // Corners added with -1 leave the array short. Catching up to the corner count puts this
        // index at its own corner again.
        UVs.mIndexArray.SetCount(GetPolygonVertexCount());
        UVs.mIndexArray.SetLast(textureUVIndex);
    }
}

int KOzaMesh::GetPolygonSize(int polygon) const {
    return mPolygons.ValidateIndex(polygon) ? mPolygons[polygon].mSize : -1;
}

int KOzaMesh::GetPolygonGroup(int polygon) const {
    return mPolygons.ValidateIndex(polygon) ? mPolygons[polygon].mGroup : -1;
}

int KOzaMesh::GetPolygonVertexIndex(int polygon, int position) const {
    // A bad polygon has size -1, so no position passes the test. With a triangle followed by a
    // quad, polygon 1 and position 2 give 3 + 2 = 5.
    return position >= 0 && position < GetPolygonSize(polygon) ? mPolygons[polygon].mIndex + position : -1;
}

// Even for a valid corner the result may lie outside the control points, because AddPolygon stores
// what it is given.
int KOzaMesh::GetPolygonVertex(int polygon, int position) const {
    const int corner = GetPolygonVertexIndex(polygon, position);
    return corner < 0 ? -1 : mPolygonVertices[corner];
}

void KOzaMesh::GetPolygonPoints(int polygon, KSdkVector<KOzaVector4>& points) const {
    points.clear();
    for (int i = 0; i < GetPolygonSize(polygon); ++i)
        points.push_back(mControlPoints[GetPolygonVertex(polygon, i)]);
}

KOzaCorner KOzaMesh::GetCorner(int polygon, int position) const {
    const int corner = GetPolygonVertexIndex(polygon, position);
    return corner < 0 ? KOzaCorner() : KOzaCorner{corner, mPolygonVertices[corner], polygon};
}

void KOzaMesh::GetPolygonVertexNormal(int polygon, int position, KOzaVector4& normal) const {
    const auto* normals = FindElement<KOzaLayerElementNormal>(0);
    const int index = normals ? normals->GetDirectIndex(GetPolygonVertexIndex(polygon, position)) : -1;
    if (index >= 0)
        normal = normals->mDirectArray[index];
}

bool KOzaMesh::CheckSamePointTwice() const {
    // The last polygon that had a corner at each point, counted from 1.
    KArrayTemplate<int> lastPolygons;
    // Marking points with the polygon's number spares clearing the array between polygons, and
    // counting from 1 leaves zero for untouched points. If polygon 0 has corners 4, 7, 4, the
    // first marks point 4 with 1 and the third finds that 1 again.
    lastPolygons.Resize(GetControlPointsCount());
    for (int i = 0; i < mPolygons.GetCount(); ++i) {
        for (int j = 0; j < mPolygons[i].mSize; ++j) {
            const int point = mPolygonVertices[mPolygons[i].mIndex + j];
            if (!lastPolygons.ValidateIndex(point))
                continue;
            if (lastPolygons[point] == i + 1)
                return true;
            lastPolygons[point] = i + 1;
        }
    }
    return false;
}

// UVs of layer 0.

void KOzaMesh::InitTextureUV(int count) {
    // Only the values are replaced; mapping mode and corner indices stay as they are.
    auto& UVs = MakeElement<KOzaLayerElementUV>(*this);
    UVs.mDirectArray.Clear();
    if (count > 0)
        UVs.mDirectArray.Resize(count);
}

int KOzaMesh::AddTextureUV(const KOzaVector2& UV) {
    // The index that comes back is what AddPolygon and SetTextureUVIndex take.
    auto* UVs = FindElement<KOzaLayerElementUV>(0);
    return UVs ? UVs->mDirectArray.Add(UV) : -1;
}

KOzaVector2* KOzaMesh::GetTextureUV() const {
    const auto* UVs = FindElement<KOzaLayerElementUV>(0);
    return UVs ? UVs->mDirectArray.GetArray() : nullptr;
}

int KOzaMesh::GetTextureUVCount() const {
    const auto* UVs = FindElement<KOzaLayerElementUV>(0);
    return UVs ? UVs->mDirectArray.GetCount() : 0;
}

void KOzaMesh::InitTextureUVIndices(EMappingMode mode) {
    auto& UVs = MakeElement<KOzaLayerElementUV>(*this);
    UVs.mDirectArray.Clear();
    UVs.mIndexArray.Clear();
    // A mode other than these three, such as by polygon, becomes none.
    UVs.mMappingMode = mode == KOzaLayerElement::eByControlPoint ||
                               mode == KOzaLayerElement::eByPolygonVertex ||
                               mode == KOzaLayerElement::eAllSame
                           ? mode
                           : KOzaLayerElement::eNone;
    // By polygon vertex, corners can share a UV through their indices. Otherwise the values are
    // read directly.
    UVs.mReferenceMode = mode == KOzaLayerElement::eByPolygonVertex ? KOzaLayerElement::eIndexToDirect
                                                                    : KOzaLayerElement::eDirect;
}

int KOzaMesh::GetTextureUVIndex(int polygon, int position) const {
    const auto* UVs = FindElement<KOzaLayerElementUV>(0);
    const int corner = GetPolygonVertexIndex(polygon, position);
    // The index array may be shorter than the corners when the last ones were added without a UV,
    // so the corner number is checked against it too.
    return HasCornerIndices(UVs) && UVs->mIndexArray.ValidateIndex(corner) ? UVs->mIndexArray[corner] : -1;
}

void KOzaMesh::SetTextureUVIndex(int polygon, int position, int index) {
    auto* UVs = FindElement<KOzaLayerElementUV>(0);
    const int corner = GetPolygonVertexIndex(polygon, position);
    if (!HasCornerIndices(UVs) || corner < 0)
        return;
    // The array only grows here, so indices of later corners are kept.
    if (UVs->mIndexArray.GetCount() < GetPolygonVertexCount())
        UVs->mIndexArray.SetCount(GetPolygonVertexCount());
    UVs->mIndexArray.SetAt(corner, index);
}

KOzaMesh::EMappingMode KOzaMesh::GetTextureUVMappingMode() const {
    return GetMappingMode<KOzaLayerElementUV>(*this, KOzaLayerElement::eByControlPoint,
                                              KOzaLayerElement::eByPolygonVertex, KOzaLayerElement::eNone);
}

// Materials and textures of layer 0.

void KOzaMesh::InitMaterialIndices(EMappingMode mode) {
    auto& materials = MakeElement<KOzaLayerElementMaterial>(*this);
    materials.mReferenceMode = KOzaLayerElement::eIndexToDirect;
    materials.mIndexArray.Clear();
    if (mode == KOzaLayerElement::eByControlPoint) {
        // The control points must be set first: without them the mapping mode stays what it was.
        if (GetControlPointsCount() == 0)
            return;
        materials.mMappingMode = mode;
        materials.mIndexArray.Resize(GetControlPointsCount());
    } else if (mode == KOzaLayerElement::eByPolygon) {
        // The array stays empty, and BeginPolygon adds an entry for each polygon.
        materials.mMappingMode = mode;
    } else {
        // Every other mode ends here, with the single index 0 for the whole mesh.
        materials.mMappingMode = KOzaLayerElement::eAllSame;
        materials.mIndexArray.Add(0);
    }
}

int* KOzaMesh::GetMaterialIndices() const { return GetIndices<KOzaLayerElementMaterial>(*this); }

KOzaMesh::EMappingMode KOzaMesh::GetMaterialMappingMode() const {
    const auto* materials = FindElement<KOzaLayerElementMaterial>(0);
    return materials ? materials->mMappingMode : KOzaLayerElement::eNone;
}

void KOzaMesh::InitTextureIndices(EMappingMode mode) {
    auto& textures = MakeElement<KOzaLayerElementTexture>(*this);
    textures.mReferenceMode = KOzaLayerElement::eIndexToDirect;
    textures.mIndexArray.Clear();
    textures.mMappingMode =
        mode == KOzaLayerElement::eByPolygon ? KOzaLayerElement::eByPolygon : KOzaLayerElement::eAllSame;
    if (textures.mMappingMode == KOzaLayerElement::eAllSame)
        textures.mIndexArray.Add(0);
}

int* KOzaMesh::GetTextureIndices() const { return GetIndices<KOzaLayerElementTexture>(*this); }

KOzaMesh::EMappingMode KOzaMesh::GetTextureMappingMode() const {
    return GetMappingMode<KOzaLayerElementTexture>(*this, KOzaLayerElement::eByPolygon,
                                                   KOzaLayerElement::eAllSame, KOzaLayerElement::eNone);
}

// Normals.

KOzaMesh::EMappingMode KOzaMesh::GetNormalsMappingMode() const {
    // By control point is also the answer without normals, so this does not tell whether there are
    // any.
    return GetMappingMode<KOzaLayerElementNormal>(*this, KOzaLayerElement::eByControlPoint,
                                                  KOzaLayerElement::eByPolygonVertex,
                                                  KOzaLayerElement::eByControlPoint);
}

void KOzaMesh::SetNormalsMappingMode(EMappingMode mode) {
    // Only the mode changes; the stored normals are not rearranged to suit it.
    auto* normals = FindElement<KOzaLayerElementNormal>(0);
    if (normals && (mode == KOzaLayerElement::eByControlPoint || mode == KOzaLayerElement::eByPolygonVertex))
        normals->mMappingMode = mode;
}

/// A normal for each control point: the mean of those of its corners, each at right angles to the two edges
/// that meet there.
KArrayTemplate<KOzaVector4> KOzaMesh::ComputeNormals(bool CW) const {
    KArrayTemplate<KOzaVector4> normals;
    normals.Resize(GetControlPointsCount());
    for (const KOzaPolygon& polygon : mPolygons) {
        const int* corners = mPolygonVertices.GetArray() + polygon.mIndex;
        // A triangle has no inward corner, so the direction of the whole polygon is needed only
        // from four corners on.
        KOzaVector4 front;
        if (polygon.mSize > 3)
            front = GetPolygonNormal(polygon.mSize, [&](int i) { return mControlPoints[corners[i]]; });
        for (int i = 0; i < polygon.mSize; ++i) {
            const int point = corners[i];
            // Neighbours wrap around: corner 0 of a triangle has corner 2 before it and corner 1
            // after it.
            const int previous = corners[i > 0 ? i - 1 : polygon.mSize - 1];
            const int next = corners[i + 1 < polygon.mSize ? i + 1 : 0];
            if (!mControlPoints.ValidateIndex(point) || !mControlPoints.ValidateIndex(previous) ||
                !mControlPoints.ValidateIndex(next))
                continue;
            const KOzaVector4 toPrevious = mControlPoints[previous] - mControlPoints[point];
            const KOzaVector4 toNext = mControlPoints[next] - mControlPoints[point];
            // With the point at the origin, next at (1, 0, 0) and previous at (0, 1, 0), this
            // gives (0, 0, 1), from where the corners run counter-clockwise. The length is not
            // evened out, so longer edges weigh more in the sum.
            KOzaVector4 normal = toNext.CrossProduct(toPrevious);
            // At an inward corner, the edges go round the other way.
            if (normal.DotProduct(front) < 0)
                normal = -normal;
            // The clockwise turn comes after the inward-corner test, which compares with the
            // counter-clockwise front.
            normals[point] += CW ? -normal : normal;
        }
    }
    for (KOzaVector4& normal : normals) {
        normal.Normalize();
        // Set last, so that whatever the sums left in the fourth component does not matter.
        normal[3] = 1.0;
    }
    return normals;
}

void KOzaMesh::ComputeVertexNormals(bool CW) {
    // This has to come first, as the next line uses the element without checking for null.
    InitNormals(0);
    FindElement<KOzaLayerElementNormal>(0)->mDirectArray = ComputeNormals(CW);
}

bool KOzaMesh::CheckIfVertexNormalsCCW() const {
    // Between unit vectors, this distance is an angle of about 0.6 degrees.
    constexpr double kSameDirection = 0.01;
    const auto* stored = FindElement<KOzaLayerElementNormal>(0);
    // False also means that there is nothing to compare, not just that the normals are clockwise.
    if (!stored || stored->mDirectArray.GetCount() == 0)
        return false;
    const KArrayTemplate<KOzaVector4> computed = ComputeNormals(false);
    // One match is enough, so a mesh with mixed directions counts as counter-clockwise.
    for (int i = 0; i < std::min(computed.GetCount(), stored->mDirectArray.GetCount()); ++i) {
        if (stored->mDirectArray[i].Distance(computed[i]) <= kSameDirection)
            return true;
    }
    return false;
}

} // namespace ozaplugins_200602
