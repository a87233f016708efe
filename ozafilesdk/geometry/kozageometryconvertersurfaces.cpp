/*
 * Turns parametric surfaces into triangle meshes and patches into NURBS surfaces, and exchanges U
 * and V of the latter. For triangles, an evaluator is set up for the kind of surface; Tessellate
 * samples the points and then the shapes with it, carries the links over through the mapping from
 * the first sampling, and joins the grid of samples by triangles. A patch becomes a NURBS surface
 * without sampling: its points stay where they are, and knots are written to suit its curve types.
 */
#include "ozafilesdk/geometry/kozageometryconverter.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozanurbsurfaceevaluator.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/geometry/kozaweightedmapping.h"

#include <algorithm>

namespace ozaplugins_200602 {

// Tessellation.

KOzaMesh* KOzaGeometryConverter::TriangulatePatch(KOzaPatch* patch) {
    const KSdkReserve reserve;
    if (!patch || reserve.IsMemoryLow())
        return nullptr;
    KOZASurfaceEvaluator* evaluator =
        OZACreateGeneralUniformSurface(patch->GetPatchUType(), patch->GetPatchVType());
    evaluator->SetEvaluationModeU(patch->GetUClosed());
    evaluator->SetEvaluationModeV(patch->GetVClosed());
    KOzaMesh* mesh = Tessellate(*patch, *evaluator);
    // The evaluator is ended here by hand, also when Tessellate answered null.
    evaluator->Destroy();
    return mesh;
}

KOzaMesh* KOzaGeometryConverter::TriangulateNurb(KOzaNurb* nurb) {
    const KSdkReserve reserve;
    if (!nurb || reserve.IsMemoryLow())
        return nullptr;
    KOZANURBSurfaceEvaluator* evaluator =
        KOZANURBSurfaceEvaluatorCreate(nurb->GetUOrder(), nurb->GetVOrder());
    // Each type other than eOpen is sampled as closed, so eClosed and ePeriodic are treated alike.
    evaluator->SetEvaluationModeU(nurb->GetNurbUType() != KOzaNurb::eOpen);
    evaluator->SetEvaluationModeV(nurb->GetNurbVType() != KOzaNurb::eOpen);

    KArrayTemplate<double> weights;
    // The weight of a control point is its fourth component. The evaluator gets the weights as an
    // array of their own, in the order of the points.
    for (int i = 0; i < nurb->GetControlPointsCount(); ++i)
        weights.Add(nurb->GetControlPoints()[i][3]);
    evaluator->SetAuxSourceArray(KOZANURBSurfaceEvaluator::kWeights, weights, weights.GetCount());
    evaluator->SetAuxSourceArray(KOZANURBSurfaceEvaluator::kKnotsU, nurb->GetUKnotVector(),
                                 nurb->GetUKnotCount());
    evaluator->SetAuxSourceArray(KOZANURBSurfaceEvaluator::kKnotsV, nurb->GetVKnotVector(),
                                 nurb->GetVKnotCount());

    // The array of weights may have come out too short when memory is low, so nothing is sampled
    // then.
    KOzaMesh* mesh = reserve.IsMemoryLow() ? nullptr : Tessellate(*nurb, *evaluator);
    evaluator->Destroy();
    return mesh;
}

/// Samples a surface with an evaluator that knows its curves.
KOzaMesh* KOzaGeometryConverter::Tessellate(KOzaSurface& surface, KOZASurfaceEvaluator& evaluator) {
    const KSdkReserve reserve;
    // The first control point is addressed below, so an empty or incomplete grid has to be turned
    // away here.
    if (surface.GetUCount() < 1 || !surface.HasGridPoints(surface))
        return nullptr;
    evaluator.SetEvaluationStepU(std::max(surface.GetUStep(), 1));
    evaluator.SetEvaluationStepV(std::max(surface.GetVStep(), 1));
    evaluator.SetSourceArray(surface.GetControlPoints()[0], surface.GetUCount(), surface.GetVCount());

    constexpr std::int64_t kMaxPointCount = 1'000'000;
    const int x = evaluator.GetCurvePointCountX();
    const int y = evaluator.GetCurvePointCountY();
    // The product is formed in 64 bits because it may not fit an int: 50,000 by 50,000 samples are
    // 2.5 billion. Past this check x * y is at most a million, so the int products further on
    // cannot overflow.
    if (x < 1 || y < 1 || std::int64_t(x) * y > kMaxPointCount)
        return nullptr;

    // The mapping is large, and only links need it.
    const bool hasLinks = surface.GetLinkCount() > 0;
    // The source side has the control points of the surface, the destination side the samples.
    // Without links it stays empty, which does no harm because ConvertLinks returns before using
    // it.
    KOzaWeightedMapping mapping(hasLinks ? surface.GetControlPointsCount() : 0, hasLinks ? x * y : 0);
    KOzaMesh* mesh = CreateMeshFromParametricSurface(&surface);
    if (!mesh || !EvaluatePoints(*mesh, evaluator, hasLinks ? &mapping : nullptr)) {
        mManager.DestroyKOzaNodeAttribute(mesh);
        return nullptr;
    }
    // The surface itself must have been sampled by now, because ConvertShapes points the evaluator
    // at the points of the shapes. The triangles come last and ask the evaluator just for its
    // modes.
    ConvertShapes(&surface, mesh, &evaluator, surface.GetUCount(), surface.GetVCount());
    ConvertLinks(&surface, mesh, &mapping);
    TriangulateContinuousSurface(mesh, &evaluator, x, y, false);
    return TakeWhole(mesh, reserve);
}

KOzaMesh* KOzaGeometryConverter::CreateMeshFromParametricSurface(const KOzaGeometry* geometry) {
    KOzaMesh* mesh = mManager.CreateKOzaMesh();
    if (mesh) {
        mesh->CopyLayers(geometry);
        mesh->CopyPivot(geometry);
    }
    return mesh;
}

/// Gives the destination the samples of the evaluator as its control points, each with a normal.
bool KOzaGeometryConverter::EvaluatePoints(KOzaGeometryBase& destination, KOZASurfaceEvaluator& evaluator,
                                           KOzaWeightedMapping* mapping) {
    const int count = evaluator.GetCurvePointCountX() * evaluator.GetCurvePointCountY();
    // Neither call reports a failure. Arrays that did not get their full size are recognised by
    // the counts that follow, and that check also makes sure that element 0 exists.
    destination.InitControlPoints(count);
    destination.InitNormals();
    if (count < 1 || destination.GetControlPointsCount() < count || destination.GetNormalsCount() < count)
        return false;

    InitializeWeightInControlPoints(&destination);
    InitializeWeightInNormals(&destination);
    // Both addresses are taken after the arrays have their final size, since resizing would make
    // them invalid.
    evaluator.SetDestinationArray(destination.GetControlPoints()[0]);
    evaluator.SetDestinationNormalArray(destination.GetNormals()[0]);
    return evaluator.EvaluateSurface(mapping);
}

void KOzaGeometryConverter::ConvertShapes(KOzaGeometry* source, KOzaGeometry* destination,
                                          KOZASurfaceEvaluator* evaluator, int uCount, int vCount) {
    const KSdkReserve reserve;
    const std::int64_t pointCount = std::int64_t(uCount) * vCount;
    for (int i = 0; pointCount > 0 && i < source->GetShapeCount() && !reserve.IsMemoryLow(); ++i) {
        const KOzaShape& sourceShape = *source->GetShape(i);
        // The evaluator reads a full grid of uCount by vCount points from the shape, so one with
        // fewer would be read past its end.
        if (sourceShape.GetControlPointsCount() < pointCount)
            continue;
        // Just the source points are exchanged for each shape. Steps and modes stay as they were
        // set for the surface, so a shape gets as many samples as the mesh has control points.
        evaluator->SetSourceArray(sourceShape.GetControlPoints()[0], uCount, vCount);

        KOzaShape* shape = mManager.CreateKOzaShape();
        if (!shape)
            return;
        shape->CopyLayers(&sourceShape);
        // A shape that was left out shifts the numbers of those after it. ReplaceGeometry
        // therefore finds the animation of shapes by name, and relies on names and order being
        // kept here. A shape that was not added has no owner in the destination and is destroyed.
        if (!EvaluatePoints(*shape, *evaluator, nullptr) ||
            destination->AddShape(shape, source->GetShapeName(i), source->GetShapeChannelName(i)) < 0)
            mManager.DestroyKOzaShape(shape);
    }
}

void KOzaGeometryConverter::TriangulateContinuousSurface(KOzaMesh* mesh, KOZASurfaceEvaluator* evaluator,
                                                         unsigned pointCountX, unsigned pointCountY,
                                                         bool reverse) {
    const int x = static_cast<int>(pointCountX);
    const int y = static_cast<int>(pointCountY);
    if (x < 1 || y < 1)
        return;

    // The UVs are those of the first layer that has some.
    KOzaLayer* layer = mesh->GetLayer(0, KOzaLayerElement::eUV);
    auto& UVs = (layer ? layer : mesh->GetOrCreateLayer(0))->GetOrCreate<KOzaLayerElementUV>();
    UVs.mMappingMode = KOzaLayerElement::eByPolygonVertex;
    UVs.mReferenceMode = KOzaLayerElement::eIndexToDirect;
    // There must be one index for each corner. Cutting the indices to the corners that the mesh
    // already has drops those copied from the surface, so that the ones added below line up with
    // the new corners. UV values already present stay, and new ones go after them.
    UVs.mIndexArray.SetCount(mesh->GetPolygonVertexCount());

    // A closed direction has one more cell, whose far corners are the first points again.
    const int cellCountX = evaluator->GetEvaluationModeU() == KOZASurfaceEvaluator::kClosed ? x : x - 1;
    // Four samples make 3 cells in an open direction and 4 in a closed one. A single sample in an
    // open direction makes none, so the loops do not run and the divisions by the cell count are
    // never reached with 0.
    const int cellCountY = evaluator->GetEvaluationModeV() == KOZASurfaceEvaluator::kClosed ? y : y - 1;
    for (int j = 0; j < cellCountY; ++j) {
        for (int i = 0; i < cellCountX; ++i) {
            struct Corner {
                int Point;
                int UV;
            };
            // The point index wraps around but the UV does not. With 4 closed samples in X, corner
            // (4, 1) is point 1 * 4 + 0 = 4, the first of its row, while its U is 4 / 4 = 1
            // instead of 0. Hence the texture does not run backwards across the last cell.
            const auto addCorner = [&](int cornerI, int cornerJ) {
                return Corner{
                    cornerJ % y * x + cornerI % x,
                    UVs.mDirectArray.Add({double(cornerI) / cellCountX, double(cornerJ) / cellCountY})};
            };
            const auto addTriangle = [&](const Corner& a, const Corner& b, const Corner& c) {
                mesh->BeginPolygon(-1, -1, -1);
                for (const Corner& corner : {a, reverse ? c : b, reverse ? b : c}) {
                    mesh->AddPolygon(corner.Point, -1);
                    UVs.mIndexArray.Add(corner.UV);
                }
                mesh->EndPolygon();
            };

            // The UVs of the last column of a closed direction come in an order of their own.
            const bool isWrapped = i == x - 1;
            const Corner c00 = addCorner(i, j);
            const Corner second = addCorner(i + 1, isWrapped ? j + 1 : j);
            const Corner c01 = addCorner(i, j + 1);
            const Corner fourth = addCorner(i + 1, isWrapped ? j : j + 1);
            // The references undo the exchange above, so the triangles of a wrapped cell join the
            // same corners as elsewhere. Just the order of the values in the direct array differs.
            const Corner& c10 = isWrapped ? fourth : second;
            const Corner& c11 = isWrapped ? second : fourth;
            // The two triangles share the diagonal from c01 to c10 and pass it in opposite
            // directions, so both face the same way. Exchanging the last two corners, as reverse
            // does, turns both.
            addTriangle(c00, c01, c10);
            addTriangle(c10, c01, c11);
        }
    }
}

// Patches as NURBS.

namespace {

/// How the curves of a patch are written with knots.
struct KnottedCurve {
    int Order;
    KOzaNurb::ENurbType ClosedType;
    /// Entry index of count knots.
    int (*GetKnot)(int index, int count);
};

/// Null for curves that have no such form.
const KnottedCurve* FindKnottedCurve(KOzaPatch::EPatchType type) {
    // Each Bezier segment ends in a triple knot, and the ends of the curve in one more.
    static constexpr KnottedCurve kBezier{4, KOzaNurb::eClosed, [](int index, int count) {
                                              // With 11 knots this gives 0 0 0 0 1 1 1 2 2 2 2.
                                              // Index 0 also yields 0, as -1 / 3 is rounded
                                              // towards zero, and the minimum keeps the last knot
                                              // from starting a new value.
                                              return std::min((index - 1) / 3, (count - 3) / 3);
                                          }};
    static constexpr KnottedCurve kBSpline{4, KOzaNurb::ePeriodic, [](int index, int) { return index; }};
    // With 6 knots this gives 0 0 1 2 3 3: a knot for each point, and the first and last once
    // more. The maximum catches index 0, which would give -1.
    static constexpr KnottedCurve kLinear{2, KOzaNurb::eClosed, [](int index, int count) {
                                              return std::max(std::min(index - 1, count - 3), 0);
                                          }};
    switch (type) {
    case KOzaPatch::eBezier:
        return &kBezier;
    case KOzaPatch::eBSpline:
        return &kBSpline;
    case KOzaPatch::eLinear:
        return &kLinear;
    default:
        return nullptr;
    }
}

void FillKnots(const KnottedCurve& curve, double* knots, int count) {
    for (int i = 0; i < count; ++i)
        knots[i] = curve.GetKnot(i, count);
}

} // namespace

KOzaNurb* KOzaGeometryConverter::CreateNurbFromPatch(KOzaPatch* patch) {
    const KnottedCurve* u = patch ? FindKnottedCurve(patch->GetPatchUType()) : nullptr;
    const KnottedCurve* v = patch ? FindKnottedCurve(patch->GetPatchVType()) : nullptr;
    // Both directions need a form with knots; one curve type without it rules out the whole patch.
    if (!u || !v || !patch->HasGridPoints(*patch))
        return nullptr;

    const KSdkReserve reserve;
    KOzaNurb* nurb = mManager.CreateKOzaNurb();
    if (!nurb)
        return nullptr;
    // The number of knots depends on the order as well as on the number of points, so the order is
    // set before the points are made and the knots are filled.
    nurb->SetOrder(u->Order, v->Order);
    nurb->InitControlPoints(patch->GetUCount(), patch->GetUClosed() ? u->ClosedType : KOzaNurb::eOpen,
                            patch->GetVCount(), patch->GetVClosed() ? v->ClosedType : KOzaNurb::eOpen);
    if (nurb->GetUCount() != patch->GetUCount()) {
        // No memory is left.
        mManager.DestroyKOzaNodeAttribute(nurb);
        return nullptr;
    }
    nurb->SetStep(patch->GetUStep(), patch->GetVStep());
    FillKnots(*u, nurb->GetUKnotVector(), nurb->GetUKnotCount());
    FillKnots(*v, nurb->GetVKnotVector(), nurb->GetVKnotCount());

    std::copy_n(patch->GetControlPoints(), nurb->GetControlPointsCount(), nurb->GetControlPoints());
    // This has to follow the copying, which also brings over the fourth component of the patch's
    // points. With all weights at 1 the surface is not rational.
    InitializeWeightInControlPoints(nurb);

    // Points keep their number and order, so links and shapes can be copied as they are, with no
    // mapping.
    nurb->CopyLinks(patch);
    nurb->CopyShapes(patch);
    nurb->CopyLayers(patch);
    nurb->CopyPivot(patch);
    return TakeWhole(nurb, reserve);
}

KOzaNurb* KOzaGeometryConverter::ConvertPatchToNurb(KOzaPatch* patch) {
    KOzaNurb* nurb = CreateNurbFromPatch(patch);
    // The weights set so far are those of the surface's own points. The shapes were copied from
    // the patch with whatever fourth component they had there.
    if (nurb)
        CheckForZeroWeightInShape(nurb);
    return nurb;
}

void KOzaGeometryConverter::CheckForZeroWeightInShape(KOzaGeometry* geometry) {
    const auto repair = [](KOzaVector4& vector) {
        // Positive weights are kept: 0.25 stays, while 0 and -2 become 1.
        if (vector[3] <= 0.0)
            vector[3] = 1.0;
    };
    for (int i = 0; i < geometry->GetShapeCount(); ++i) {
        const KOzaShape& shape = *geometry->GetShape(i);
        std::for_each_n(shape.GetControlPoints(), shape.GetControlPointsCount(), repair);
        // This goes through all layers that have normals, whereas InitializeWeightInNormals stops
        // at the first.
        for (int j = 0; j < shape.GetLayerCount(KOzaLayerElement::eNormal); ++j) {
            auto& normals = shape.GetLayer(j, KOzaLayerElement::eNormal)->GetNormals()->mDirectArray;
            std::for_each(normals.begin(), normals.end(), repair);
        }
    }
}

// Exchanging U and V.

KOzaNurb* KOzaGeometryConverter::FlipNurb(const KOzaNurb* nurb, bool swapUV, bool swapLinks) {
    if (!nurb)
        return nullptr;
    const KSdkReserve reserve;
    KOzaNurb* flipped = mManager.CreateKOzaNurb();
    if (!flipped)
        return nullptr;
    *flipped = *nurb;
    if (swapUV)
        flipped->SwapUV();

    for (int i = 0; swapLinks && i < flipped->GetLinkCount(); ++i) {
        KOzaLink& link = *flipped->GetLink(i);
        for (int j = 0; j < link.GetControlPointIndicesCount(); ++j) {
            int& point = link.GetControlPointIndices()[j];
            // The original is asked, not the copy, because the copy may have its U and V exchanged
            // already and the old index belongs to the old grid.
            point = nurb->GetSwappedPoint(point);
        }
    }
    return TakeWhole(flipped, reserve);
}

} // namespace ozaplugins_200602
