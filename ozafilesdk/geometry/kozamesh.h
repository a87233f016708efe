#pragma once

#include "kbaselib/ksdkvector.h"
#include "ozafilesdk/geometry/kozageometry.h"

namespace ozaplugins_200602 {

/// A mesh of polygons over the control points of a geometry.
///
/// Set the control points first, then build one polygon after the other:
///
///     mesh->BeginPolygon(-1, -1, -1);
///     mesh->AddPolygon(0, -1); // a corner at control point 0
///     mesh->AddPolygon(1, -1);
///     mesh->AddPolygon(2, -1);
///     mesh->EndPolygon();
///
/// The corners of all polygons follow each other, and everything by polygon vertex is numbered like them.
/// Control-point indices are kept as they are given: those of files may lie outside the points.
class KOzaMesh : public KOzaGeometry {
public:
    using EMappingMode = KOzaLayerElement::EMappingMode;

    explicit KOzaMesh(KOzaSdkManager& manager) : KOzaGeometry(manager) {}
    KOzaMesh& operator=(const KOzaMesh& source);

    K_DECLARE_NODE_ATTRIBUTE(KOzaMesh, eMesh)
    KString GetTypeName() override { return "Mesh"; }

    /// Takes polygons, control points and layers away. Links, shapes and pivot stay.
    void Reset();

    // Polygons. The material and texture indices go into layer 0 when it has such an element by polygon, see
    // InitMaterialIndices; -1 stands for none.

    void BeginPolygon(int material, int texture, int group);
    /// A corner of the last polygon. The UV index goes into layer 0 when it has UVs by polygon vertex.
    void AddPolygon(int index, int textureUVIndex);
    void EndPolygon() {}

    int GetPolygonCount() const { return mPolygons.GetCount(); }
    // These answer -1 when out of range.
    int GetPolygonSize(int polygon) const;
    int GetPolygonGroup(int polygon) const;
    /// Ignored when out of range.
    void SetPolygonGroup(int polygon, int group) { mPolygons[polygon].mGroup = group; }
    int GetPolygonVertex(int polygon, int position) const;
    /// Where the corners are; a control point that does not exist counts as the origin.
    void GetPolygonPoints(int polygon, KSdkVector<KOzaVector4>& points) const;
    /// The number of a corner among those of all polygons.
    int GetPolygonVertexIndex(int polygon, int position) const;
    /// All numbers of a corner, by which FindCornerValue of a layer element tells what it shows.
    KOzaCorner GetCorner(int polygon, int position) const;
    /// The control points of all corners.
    int* GetPolygonVertices() const { return mPolygonVertices.GetArray(); }
    int GetPolygonVertexCount() const { return mPolygonVertices.GetCount(); }
    /// The normal of that corner, of those by polygon vertex; untouched when there is none. Where they may
    /// have another mapping, ask their element for FindCornerValue(GetCorner(polygon, position)).
    void GetPolygonVertexNormal(int polygon, int position, KOzaVector4& normal) const;
    /// Whether a polygon has two corners at one control point.
    bool CheckSamePointTwice() const;

    // What layer 0 holds. The initialising operations make the layer and its element.

    void InitTextureUV(int count);
    /// The index of the new UV; -1 when there is no element.
    int AddTextureUV(const KOzaVector2& UV);
    KOzaVector2* GetTextureUV() const;
    int GetTextureUVCount() const;
    /// Empties the UVs. By polygon vertex they are found by an index for each corner.
    void InitTextureUVIndices(EMappingMode mode);
    /// -1 when out of range, or when the UVs are not by polygon vertex.
    int GetTextureUVIndex(int polygon, int position) const;
    void SetTextureUVIndex(int polygon, int position, int index);
    /// By control point, by polygon vertex, or none.
    EMappingMode GetTextureUVMappingMode() const;

    /// By polygon, by control point, or all the same.
    void InitMaterialIndices(EMappingMode mode);
    int* GetMaterialIndices() const;
    EMappingMode GetMaterialMappingMode() const;

    /// By polygon, or all the same.
    void InitTextureIndices(EMappingMode mode);
    int* GetTextureIndices() const;
    EMappingMode GetTextureMappingMode() const;

    /// By control point or by polygon vertex.
    EMappingMode GetNormalsMappingMode() const;
    void SetNormalsMappingMode(EMappingMode mode);

    // Normals by control point, from the polygons.

    /// Clockwise or counter-clockwise, as seen from where the normals point to.
    void ComputeVertexNormals(bool CW = false);
    /// Whether a normal of layer 0 is the counter-clockwise one.
    bool CheckIfVertexNormalsCCW() const;

    // Hard edges. Normals by polygon vertex let one control point have several normals. Some applications
    // want a control point for each of them instead: splitting makes these, and merging takes them back.
    //
    //     KArrayTemplate<KArrayTemplate<KOzaMesh::KDuplicateVertex>*> corners;
    //     mesh->BuildSplitList(corners, KOzaMesh::eControlPoints);
    //     mesh->SplitPointsForHardEdge(corners);
    //     DeleteAndClear(corners);
    //
    // Both change the mesh itself. Hold the reserve before, see kalloc.h: when memory was low afterwards, the
    // mesh lacks something.

    /// A corner, the control point that it gets, and its normal and UV.
    struct KDuplicateVertex {
        int mVertexPolyIndex;
        int mNewVertexIndex;
        KOzaVector4 mNormal;
        KOzaVector2 mUV;
    };
    enum ESplitObject : int { eControlPoints = 0 };

    /// Appends a list of corners for each control point; the caller deletes them. The first corner keeps the
    /// point. Nothing happens without layer 0.
    void BuildSplitList(KArrayTemplate<KArrayTemplate<KDuplicateVertex>*>& splitList,
                        ESplitObject object) const;
    /// Gives each corner a control point of its own, with its normal and UV. Links, shapes and everything by
    /// control point follow.
    void SplitPointsForHardEdge(const KArrayTemplate<KArrayTemplate<KDuplicateVertex>*>& splitList);

    /// For each control point an earlier one with the same position, weights and places in all shapes, or the
    /// point itself. The full search finds the nearest one; the other only looks among the points before the
    /// first duplicate, which is what a split leaves. Answers whether there are duplicates.
    bool BuildMergeList(KArrayTemplate<int>& mergeList, ESplitObject object, bool fullSearch) const;
    /// Merges each control point into that of the list. Normals, UVs and vertex colours by control point
    /// become those of the polygon vertices, so no seam is lost; links and shapes follow.
    void MergePointsForPolygonVerteNormals(const KArrayTemplate<int>& mergeList);

    /// The grid of the parametric surface that the mesh was made from, which older files keep. 0 for a mesh
    /// of another origin.
    struct KParametricDescription {
        int mUCount = 0, mVCount = 0;
        int mUExtendedCount = 0, mVExtendedCount = 0;
        int mUStep = 0, mVStep = 0;
        bool mUClosed = false, mVClosed = false;
        bool mUTopCap = false, mVTopCap = false;
    };
    KParametricDescription mParametric;

private:
    struct KOzaPolygon {
        int mIndex; ///< of the first corner
        int mSize;
        int mGroup;
    };

    KArrayTemplate<KOzaVector4> ComputeNormals(bool CW) const;

    KArrayTemplate<KOzaPolygon> mPolygons;
    KArrayTemplate<int> mPolygonVertices;
};

} // namespace ozaplugins_200602
