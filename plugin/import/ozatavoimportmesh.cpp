/*
 * Builds the host mesh of a node: the transform, then points and polygons, then normals, colours
 * and UV sets, and at last the deformer for shapes. The host can end up with fewer polygons than
 * the file, because broken ones are passed over. FindFilePolygons therefore lists the file's
 * polygon for a host polygon, and colours and UVs are read through that list. Points keep their
 * numbers and need no such list.
 */
#include "plugin/import/ozatavoimport.h"

#include "host/api/mfndeformer.h"
#include "plugin/import/meshconversion.h"
#include "plugin/ozatavouserparams.h"

#include <algorithm>

using namespace ozaplugins_200602;
using Params = OzaTavoUserParams;

// Polygons.

/// A host mesh of the same points and polygons.
static MStatus Create(MFnMesh& hostMesh, const KOzaMesh& mesh, const MObject& transform) {
    MPointArray points;
    // Points that no polygon uses go over as well, so a point has the same number on both sides.
    for (int i = 0; i < mesh.GetControlPointsCount(); ++i) {
        const KOzaVector4& point = mesh.GetControlPoints()[i];
        points.append({float(point[0]), float(point[1]), float(point[2])});
    }

    MIntArray counts, corners;
    const int* vertices = mesh.GetPolygonVertices();
    for (int polygon = 0; polygon < mesh.GetPolygonCount(); ++polygon) {
        const int size = mesh.GetPolygonSize(polygon), first = mesh.GetPolygonVertexIndex(polygon, 0);
        // The host refuses the whole mesh for one corner without point.
        const auto isPoint = [&](int vertex) { return vertex >= 0 && vertex < int(points.length()); };
        // The size is tested first, as all_of needs a proper range. With 4 points, a polygon of 0,
        // 1 and 4 is left out as a whole, because 4 is not below 4.
        if (size <= 0 || !std::all_of(vertices + first, vertices + first + size, isPoint))
            continue;
        counts.append(size);
        for (int corner = 0; corner < size; ++corner)
            corners.append(vertices[first + corner]);
    }

    MStatus status;
    // The host's check is off for a mesh whose polygons use a point twice, and is switched on
    // again when the mesh is made.
    hostMesh.setCheckSamePointTwice(!mesh.CheckSamePointTwice());
    hostMesh.create(int(points.length()), int(counts.length()), points, counts, corners, transform, &status);
    hostMesh.setCheckSamePointTwice(true);
    return status;
}

// What corners show.

static void SetVertexColors(MFnMesh& hostMesh, const KOzaMesh& mesh, const KSdkVector<int>& filePolygons) {
    const auto* colors = mesh.FindFirstElement<KOzaLayerElementVertexColor>();
    if (!colors || colors->mDirectArray.GetCount() == 0)
        return;
    MColorArray values;
    MIntArray polygons, vertices;
    for (int polygon = 0; polygon < int(filePolygons.size()); ++polygon)
        for (int i = 0; i < mesh.GetPolygonSize(filePolygons[std::size_t(polygon)]); ++i) {
            // The loop counts host polygons. With 0 and 2 in the list, host polygon 1 gets the
            // colours of file polygon 2.
            const KOzaCorner corner = mesh.GetCorner(filePolygons[std::size_t(polygon)], i);
            const int index = colors->FindCornerValue(corner);
            // All zero stands for no colour.
            const KOzaColor color = index < 0 ? KOzaColor(0, 0, 0, 0) : colors->mDirectArray[index];
            if (color == KOzaColor(0, 0, 0, 0))
                continue;
            // The three arrays grow together, one entry for a coloured corner. Corners without
            // colour are simply not listed.
            values.append({float(color.mRed), float(color.mGreen), float(color.mBlue), float(color.mAlpha)});
            polygons.append(polygon);
            vertices.append(corner.Point);
        }
    if (values.length() > 0)
        hostMesh.setFaceVertexColors(values, polygons, vertices);
}

static void SetUVs(MFnMesh& hostMesh, const KOzaMesh& mesh, const KLayerUVSet& set,
                   const KSdkVector<int>& filePolygons) {
    MFloatArray u, v;
    // The whole array goes over unchanged, because the ids assigned below are positions in it.
    for (const KOzaVector2& UV : set.UVs->mDirectArray) {
        u.append(float(UV[0]));
        v.append(float(UV[1]));
    }
    MStatus status = hostMesh.setUVs(u, v, set.Name.ToChars());
    if (status.error())
        return status.perror("UVs set problems");

    MIntArray counts, ids;
    for (const int polygon : filePolygons) {
        // Where the ids of this polygon begin, so that they can be taken back. If 3 of 4 corners
        // have a UV, the count becomes 0 and the 3 ids are cut off again.
        const unsigned first = ids.length();
        const int size = mesh.GetPolygonSize(polygon);
        for (int i = 0; i < size; ++i)
            if (const int UV = set.UVs->FindCornerValue(mesh.GetCorner(polygon, i)); UV >= 0)
                ids.append(UV);
        // A polygon has UVs at all its corners or at none.
        const bool isComplete = int(ids.length() - first) == size;
        // A polygon without UVs still needs its count of 0: the host expects a count for every
        // polygon, and their sum must be the length of ids.
        counts.append(isComplete ? size : 0);
        if (!isComplete)
            ids.setLength(first);
    }
    status = hostMesh.assignUVs(counts, ids, set.Name.ToChars());
    if (status.error())
        status.perror("UV assign problems");
}

static void SetUVSets(MFnMesh& hostMesh, const KOzaMesh& mesh, const KSdkVector<int>& filePolygons) {
    bool isFirst = true;
    for (const KLayerUVSet& set : ListUVSets(mesh)) {
        if (!set.IsNew)
            continue;
        const MString name = set.Name.ToChars();
        // A new host mesh comes with one set already, so the first set of the file takes it over
        // and no empty one is left. Sets that were passed over above don't use it up.
        isFirst ? hostMesh.renameUVSet(kFirstUVSet, name) : hostMesh.createUVSet(name);
        isFirst = false;
        SetUVs(hostMesh, mesh, set, filePolygons);
    }
}

// Nodes.

void OzaTavoImport::PrepareShapes(const KOzaGeometry& geometry, const MObject& transform) {
    // The deformer takes the geometry below the transform, so the mesh must be there by now.
    if (geometry.GetShapeCount() > 0)
        MFnBlendShapeDeformer().create(transform);
}

void OzaTavoImport::CreateMeshGeometry(OzaTavoNode& node) {
    const KOzaMesh& mesh = *node.GetMesh();
    // For a node from CompleteHostNode this is the transform that the host had before.
    const MObject transform = CreateTransform(node, GetTransformType(node), "Cannot create Mesh Node");
    if (transform.isNull())
        return;

    if (mesh.CheckSamePointTwice())
        *mLog += (KString(sgSamePointTwice) + node.GetName() + sgSamePointTwice_1).ToChars();
    MFnMesh hostMesh;
    const MStatus status = Create(hostMesh, mesh, transform);
    // The transform stays and the node keeps its path. BuildMaterialInformation later finds no
    // shape below it and leaves it alone.
    if (status.error())
        return status.perror("Cannot create Mesh");
    NameShape(node, hostMesh.object());
    const KSdkVector<int> filePolygons = FindFilePolygons(hostMesh, mesh);
    // A difference is reported but stops nothing: the polygons that the host has still get their
    // normals, colours and UVs.
    if (int(filePolygons.size()) != mesh.GetPolygonCount())
        MStatus(MStatus::kFailure)
            .perror(MString(sgPolygonCount) + mesh.GetPolygonCount() + sgPolygonCount_1 +
                    int(filePolygons.size()) + sgPolygonCount_2);

    // Locked normals would not follow when shapes deform the mesh, so a mesh with shapes gets
    // unlocked ones even without the option.
    const bool isUnlocked =
        Params::UserParamsRef()->GetBoolParam(Params::kImportOverrideNormalsLock) || mesh.GetShapeCount() > 0;
    if (const auto* normals = mesh.FindElement<KOzaLayerElementNormal>(0))
        SetMeshNormals(hostMesh, mesh, *normals, filePolygons, !isUnlocked);
    SetVertexColors(hostMesh, mesh, filePolygons);
    SetUVSets(hostMesh, mesh, filePolygons);
    hostMesh.updateSurface();
    PrepareShapes(mesh, transform);
}
