/*
 * Writes NURBS and patch surfaces and the shapes of a geometry as named fields of a KOza file, and
 * converts shape names for version 5 files and back. Output appears in the order of the calls, and
 * a WriteField or WriteBlock object stays open until it goes out of scope, so the braces decide
 * what is nested in what. Control points and shape offsets pass through the pivot of the geometry
 * on their way out. For surfaces, IsBeforeVersion6 decides whether the common geometry part comes
 * before or after the surface data. ConvertShapeNamesToV5Format and RevertShapeNamesToV6Format
 * work on the scene itself, not on the file.
 */
#include "ozafilesdk/geometry/kozageometryconverter.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/geometry/kozapatch.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/oza/kozageometryblocks.h"
#include "ozafilesdk/oza/kozasurfacefields.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

// The length of the braced list at the call is the number of values in the field, and its order is
// their order in the file.
void WriteIntegers(KOza& file, const char* name, std::initializer_list<int> values) {
    file.FieldWriteIn(name, values.begin(), static_cast<unsigned>(values.size()));
}

// A null text is left out, so the field may hold two texts, one or none. With only one, the file
// does not tell whether it was for u or v.
void WriteTexts(KOza& file, const char* name, const char* u, const char* v) {
    const KOza::WriteField field(file, name);
    for (const char* text : {u, v})
        if (text)
            file.FieldWriteC(text);
}

/// Before version 6, surfaces end with the number of their materials.
void WriteMaterialCount(KOzaWriteContext& context, const KOzaSurface& surface) {
    if (context.IsBeforeVersion6())
        context.File.FieldWriteI("Materials", surface.GMC());
}

// The node comes separately because the nurb may be a flipped copy, which is written with the node
// of the original.
void WriteNurbContent(KOzaWriteContext& context, KOzaNurb& nurb, KOzaNode* node) {
    KOza& file = context.File;
    const bool isBefore = context.IsBeforeVersion6();
    // WriteKOzaGeometry runs once on either path: here for files before version 6, after the knot
    // vectors for the others.
    if (isBefore) {
        file.FieldWriteC("Type", "Nurb");
        WriteKOzaGeometry(context, nurb, node);
    }
    file.FieldWriteI("NurbVersion", isBefore ? 100 : 200);
    WriteIntegers(file, "SurfaceDisplay", {nurb.GetSurfaceMode(), nurb.GetUStep(), nurb.GetVStep()});
    WriteIntegers(file, "NurbOrder", {nurb.GetUOrder(), nurb.GetVOrder()});
    WriteIntegers(file, "Dimensions", {nurb.GetUCount(), nurb.GetVCount()});
    WriteIntegers(file, "Step", {nurb.GetUStep(), nurb.GetVStep()});
    WriteTexts(file, "Form", kNurbForms.GetText(nurb.GetNurbUType(), "Open"),
               kNurbForms.GetText(nurb.GetNurbVType(), "Open"));
    {
        KOzaXMatrix pivot;
        nurb.GetPivot(pivot);
        const KOza::WriteField points(file, "Points");
        for (int i = 0; i < nurb.GetControlPointsCount(); ++i) {
            // The weight is read from the point as stored, not from the product with the pivot,
            // and replaces the fourth component. A weight equal to kLeastNurbWeight or below it is
            // written as 1.
            const double weight = nurb.GetControlPoints()[i][3];
            const KOzaVector4 point = pivot.MultT(nurb.GetControlPoints()[i]);
            const double values[] = {point[0], point[1], point[2], weight > kLeastNurbWeight ? weight : 1.0};
            file.FieldWriteDn(values, 4);
        }
    }
    // Multiplicities are counted by control points in their direction, knots by the knot count of
    // their own.
    file.FieldWriteIn("MultiplicityU", nurb.GetUMultiplicityVector(), nurb.GetUCount());
    file.FieldWriteIn("MultiplicityV", nurb.GetVMultiplicityVector(), nurb.GetVCount());
    file.FieldWriteDn("KnotVectorU", nurb.GetUKnotVector(), nurb.GetUKnotCount());
    file.FieldWriteDn("KnotVectorV", nurb.GetVKnotVector(), nurb.GetVKnotCount());
    if (!isBefore)
        WriteKOzaGeometry(context, nurb, node);
    WriteMaterialCount(context, nurb);
}

/// The first layer with normals, when there is one for each control point.
const KOzaLayerElementNormal* FindPointNormals(const KOzaGeometryBase& geometry) {
    // Only the first element is looked at. When it is mapped in another way, the result is null
    // even if a later layer would fit.
    const auto* normals = geometry.FindFirstElement<KOzaLayerElementNormal>();
    const bool isByPoint = normals && normals->mMappingMode == KOzaLayerElement::eByControlPoint &&
                           normals->mReferenceMode == KOzaLayerElement::eDirect &&
                           normals->mDirectArray.GetCount() == geometry.GetControlPointsCount();
    return isByPoint ? normals : nullptr;
}

/// The difference of two vectors as the pivot turns and scales it.
void WriteOffset(KOza& file, const KOzaXMatrix& pivot, const KOzaVector4& to, const KOzaVector4& from) {
    // Subtracting after the transformation cancels the pivot's translation. With a pivot that
    // doubles and then moves by 5, going from 1 to 3 gives 11 - 7 = 4, which is the doubled
    // difference without the 5.
    const KOzaVector4 movedTo = pivot.MultT(to);
    const KOzaVector4 movedFrom = pivot.MultT(from);
    const double values[] = {movedTo[0] - movedFrom[0], movedTo[1] - movedFrom[1], movedTo[2] - movedFrom[2]};
    file.FieldWriteDn(values, 3);
}

// The index must be below GetShapeCount, as the shape is used without a null check. If points 2
// and 5 differ, Indexes holds 2 and 5, and Vertices holds six numbers, three for each of them in
// the same order.
void WriteKOzaShape(KOza& file, KOzaGeometry& geometry, int index) {
    const KOzaShape& shape = *geometry.GetShape(index);
    // Files hold what differs from the geometry, and when nothing does, an entry for the first point.
    const KOzaVector4* from = geometry.GetControlPoints();
    const KOzaVector4* to = shape.GetControlPoints();
    KArrayTemplate<int> indices;
    // Shapes with another number of points are not compared at all and end up as unchanged. The
    // comparison is exact, so even the smallest difference makes an entry.
    if (shape.GetControlPointsCount() == geometry.GetControlPointsCount())
        for (int i = 0; i < shape.GetControlPointsCount(); ++i)
            if (!(to[i][0] == from[i][0] && to[i][1] == from[i][1] && to[i][2] == from[i][2]))
                indices.Add(i);
    // This has to be settled before index 0 is added, since afterwards the list is never empty.
    // For an unchanged shape, the vertex offset below is then that of a vector from itself, which
    // is zero.
    const bool isChanged = indices.GetCount() > 0;
    if (!isChanged)
        indices.Add(0);

    KOzaXMatrix pivot;
    geometry.GetPivot(pivot);
    const KOza::WriteField field(file, "Shape");
    const KString name = geometry.GetShapeName(index);
    file.FieldWriteC(name);
    // The channel name follows only when there is one and it differs from the shape's name, so a
    // single text stands for both.
    if (const char* channelName = geometry.GetShapeChannelName(index); name != channelName)
        file.FieldWriteC(channelName);
    const KOza::WriteBlock block(file);
    file.FieldWriteIn("Indexes", indices.GetArray(), indices.GetCount());
    const KOzaVector4 nothing;
    {
        // The braces end this field before Normals begins; otherwise Normals would be nested in
        // it.
        const KOza::WriteField vertices(file, "Vertices");
        for (int i : indices)
            WriteOffset(file, pivot, isChanged ? to[i] : nothing, isChanged ? from[i] : nothing);
    }
    // Shapes of other geometries have no Normals field. The block and the Shape field are still
    // closed by their destructors.
    if (geometry.GetAttributeType() != KOzaNodeAttribute::eMesh)
        return;
    const KOzaLayerElementNormal* fromNormals = FindPointNormals(geometry);
    const KOzaLayerElementNormal* toNormals = FindPointNormals(shape);
    // Each count matches the points of its own geometry, so equal counts make every collected
    // index valid in both arrays. Without usable normals on both sides, zeros are written, which
    // keeps three numbers for each index.
    const bool hasNormals = fromNormals && toNormals &&
                            fromNormals->mDirectArray.GetCount() == toNormals->mDirectArray.GetCount();
    const KOza::WriteField normals(file, "Normals");
    for (int i : indices)
        WriteOffset(file, pivot, hasNormals ? toNormals->mDirectArray[i] : nothing,
                    hasNormals ? fromNormals->mDirectArray[i] : nothing);
}

/// Calls the operation for every take of every geometry below the root.
template <typename Operation> void VisitShapeTakes(KOzaNode& root, Operation operation) {
    // The operation is called once for a node whose geometry has shapes, and goes through the
    // takes of that node itself.
    for (KOzaNodeWalk walk(&root); KOzaNode* node = walk.NextNode();) {
        KOzaGeometry* geometry = node->GetGeometry();
        if (geometry && geometry->GetShapeCount() > 0)
            operation(*node, *geometry);
    }
}

} // namespace

void WriteControlPoints(KOza& file, const char* name, const KOzaGeometry& geometry) {
    KOzaXMatrix pivot;
    geometry.GetPivot(pivot);
    const KOza::WriteField points(file, name);
    // Only the first three components are written, so a weight in the fourth does not reach the
    // file. Without points, the field is still there, but empty.
    for (int i = 0; i < geometry.GetControlPointsCount(); ++i)
        file.FieldWriteDn(pivot.MultT(geometry.GetControlPoints()[i]), 3);
}

void WriteKOzaNurb(KOzaWriteContext& context, KOzaNurb& nurb) {
    // A surface without control points leaves no trace in the file, not even its type.
    if (nurb.GetControlPointsCount() == 0)
        return;
    if (!nurb.GetApplyFlipUV() && !nurb.GetApplyFlipLinks())
        return WriteNurbContent(context, nurb, nurb.GetNode());

    KOzaGeometryConverter* converter = context.Manager.CreateKOzaGeometryConverter();
    // The flipped nurb is a separate object that outlives the converter and has to be destroyed
    // here after writing. If flipping yields null, the nurb is written as it is.
    KOzaNurb* flipped = converter->FlipNurb(&nurb, nurb.GetApplyFlipUV(), nurb.GetApplyFlipLinks());
    context.Manager.DestroyKOzaGeometryConverter(converter);
    WriteNurbContent(context, flipped ? *flipped : nurb, nurb.GetNode());
    if (flipped)
        context.Manager.DestroyKOzaNodeAttribute(flipped);
}

void WriteKOzaPatch(KOzaWriteContext& context, KOzaPatch& patch) {
    if (patch.GetControlPointsCount() == 0)
        return;
    KOza& file = context.File;
    const bool isBefore = context.IsBeforeVersion6();
    // As with nurbs, the geometry part is written once, here or after the points.
    if (isBefore) {
        file.FieldWriteC("Type", "Patch");
        WriteKOzaGeometry(context, patch, patch.GetNode());
    }
    file.FieldWriteI("PatchVersion", 100);
    WriteIntegers(file, "SurfaceDisplay", {patch.GetSurfaceMode(), patch.GetUStep(), patch.GetVStep()});
    // Unlike the nurb forms, which fall back to "Open", a type without a text has no substitute
    // and WriteTexts skips it.
    WriteTexts(file, "PatchType", kPatchTypes.GetText(patch.GetPatchUType(), nullptr),
               kPatchTypes.GetText(patch.GetPatchVType(), nullptr));
    WriteIntegers(file, "Dimensions", {patch.GetUCount(), patch.GetVCount()});
    WriteIntegers(file, "Step", {patch.GetUStep(), patch.GetVStep()});
    WriteIntegers(file, "Closed", {patch.GetUClosed(), patch.GetVClosed()});
    WriteIntegers(file, "UCapped", {patch.GetUCappedBottom(), patch.GetUCappedTop()});
    WriteIntegers(file, "VCapped", {patch.GetVCappedBottom(), patch.GetVCappedTop()});
    WriteControlPoints(file, "Points", patch);
    if (!isBefore)
        WriteKOzaGeometry(context, patch, patch.GetNode());
    WriteMaterialCount(context, patch);
}

void WriteKOzaGeometryShapes(KOzaWriteContext& context, KOzaGeometry& geometry) {
    for (int i = 0; i < geometry.GetShapeCount(); ++i)
        WriteKOzaShape(context.File, geometry, i);
}

void ConvertShapeNamesToV5Format(KOzaNode& root) {
    VisitShapeTakes(root, [](KOzaNode& node, KOzaGeometry& geometry) {
        // Names left from an earlier conversion go first, before any take of this node is
        // converted.
        geometry.ClearTemporaryShapeNames();
        for (int i = 0; i < node.GetTakeNodeCount(); ++i)
            geometry.ConvertShapeNamesToV5Format(node.GetTakeNode(i));
    });
}

void RevertShapeNamesToV6Format(KOzaNode& root) {
    VisitShapeTakes(root, [](KOzaNode& node, KOzaGeometry& geometry) {
        for (int i = 0; i < node.GetTakeNodeCount(); ++i)
            geometry.RevertShapeNamesToV6Format(node.GetTakeNode(i));
        // Clearing comes last here, so that temporary names still on the geometry last until all
        // takes of the node are reverted.
        geometry.ClearTemporaryShapeNames();
    });
}

} // namespace ozaplugins_200602
