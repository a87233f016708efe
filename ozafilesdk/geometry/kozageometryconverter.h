#pragma once

#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/geometry/kozapatch.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

class KOZASurfaceEvaluator;
class KOzaWeightedMapping;

/// Turns geometry from one form into another, and carries along what hangs on it: layers, links, shapes, and
/// their animation.
///
/// What is made belongs to the manager. A conversion that cannot be made, or finds no memory for all of it,
/// answers null or false and changes nothing. The operations "in place" put the result on the node and
/// destroy what was there.
class KOzaGeometryConverter : public KOzaManaged {
public:
    explicit KOzaGeometryConverter(KOzaSdkManager& manager) : mManager(manager) {}

    /// Replaces a mesh, a patch or a NURBS surface by triangles.
    bool TriangulateInPlace(KOzaNode* node);

    // Meshes.

    /// A copy with triangles only, which have no polygon group. Corners keep their normals, UVs and colours,
    /// and triangles have what their polygon had.
    KOzaMesh* TriangulateMesh(KOzaMesh* mesh);

    /// Gives every corner a control point of its own, so that normals by polygon vertex become normals by
    /// control point. The mesh and all its shapes need one normal for each corner. The mesh itself changes:
    /// when memory ends meanwhile, which OzaSdkIsMemoryLow() tells, it lacks something.
    bool EmulateNormalsByPolygonVertex(KOzaMesh* mesh);

    // The steps of a triangulation: empty what the copy has for each corner or polygon, and after each
    // polygon that was split, add what its triangles get. These are three positions in the polygon for each
    // triangle; firstCorner is the number of the polygon's first corner among all.

    void ClearPolygonVertex(KOzaMesh* mesh);
    void UpdatePolygonVertex(KOzaMesh* mesh, KOzaMesh* source, int polygon, int firstCorner,
                             const int* triangles);

    // Surfaces.

    /// The surface as triangles, with normals and UVs. Null for a surface that cannot be sampled or would
    /// give over a million points; shapes with too few points are left out.
    KOzaMesh* TriangulatePatch(KOzaPatch* patch);
    KOzaMesh* TriangulateNurb(KOzaNurb* nurb);

    /// The same surface with knots, for Bezier, B-spline and linear patches.
    KOzaNurb* ConvertPatchToNurb(KOzaPatch* patch);
    bool ConvertPatchToNurbInPlace(KOzaNode* node);
    /// Without the repair of the shapes.
    KOzaNurb* CreateNurbFromPatch(KOzaPatch* patch);
    /// Control points and normals of shapes that weigh 0 or less get the weight 1.
    void CheckForZeroWeightInShape(KOzaGeometry* geometry);

    /// A copy with U and V exchanged, with the links renumbered as that exchange asks, or both.
    KOzaNurb* FlipNurb(const KOzaNurb* nurb, bool swapUV, bool swapLinks);

    // The steps of a tessellation.

    /// A mesh with the layers and the pivot of a geometry, and nothing else.
    KOzaMesh* CreateMeshFromParametricSurface(const KOzaGeometry* geometry);
    /// Samples the shapes of a surface, and adds them to the destination.
    void ConvertShapes(KOzaGeometry* source, KOzaGeometry* destination, KOZASurfaceEvaluator* evaluator,
                       int uCount, int vCount);
    /// Adds the triangles between the samples, which are the control points of the mesh, and their UVs. With
    /// reverse, they face the other way.
    void TriangulateContinuousSurface(KOzaMesh* mesh, KOZASurfaceEvaluator* evaluator, unsigned pointCountX,
                                      unsigned pointCountY, bool reverse);

    // Links. The mapping tells of which source points each destination point is made, and is normalised on
    // that side. All links follow the mode of the first one.

    /// Replaces the links of the destination.
    void ConvertLinks(KOzaGeometry* source, KOzaGeometry* destination, KOzaWeightedMapping* mapping);
    /// Appends new links.
    void ConvertLinks(const KArrayTemplate<KOzaLink*>& sourceLinks, int sourcePointCount,
                      KArrayTemplate<KOzaLink*>& destinationLinks, int destinationPointCount,
                      KOzaWeightedMapping* mapping);
    /// Relates the links, by their index, to their control points.
    void BuildLinkToSourceMapping(const KArrayTemplate<KOzaLink*>& links, KOzaWeightedMapping* mapping);
    /// Nothing to do: a mapping has no relations outside its sets.
    void CheckLinkToSourceMapping(KOzaWeightedMapping*) {}
    /// Gives a link the points that the link of that index reaches through both mappings.
    void ConvertLink(int linkIndex, const KOzaWeightedMapping* linkMapping,
                     const KOzaWeightedMapping* pointMapping, KOzaLink* link);

    // Small ones.

    /// Replaces the points by those at the indices; an index outside them gives a zero point.
    void DuplicateControlPoints(KArrayTemplate<KOzaVector4>& points, const KArrayTemplate<int>& indices);
    void InitializeWeightInControlPoints(KOzaGeometryBase* geometry);
    /// Of the first layer with normals.
    void InitializeWeightInNormals(KOzaLayerContainer* container);

private:
    /// Answers the result of a conversion, or null: one for which memory was short is destroyed.
    template <typename Geometry> Geometry* TakeWhole(Geometry* result, const KSdkReserve& reserve) {
        if (!result || !reserve.IsMemoryLow())
            return result;
        mManager.DestroyKOzaNodeAttribute(result);
        return nullptr;
    }
    bool ReplaceGeometry(KOzaNode& node, KOzaGeometry* replacement);
    KOzaMesh* Tessellate(KOzaSurface& surface, KOZASurfaceEvaluator& evaluator);
    bool EvaluatePoints(KOzaGeometryBase& destination, KOZASurfaceEvaluator& evaluator,
                        KOzaWeightedMapping* mapping);

    KOzaSdkManager& mManager;
};

} // namespace ozaplugins_200602
