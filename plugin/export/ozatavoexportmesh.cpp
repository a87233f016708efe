/*
 * Turns a host mesh into a KOzaMesh on its node, gives blend targets their normals and splits
 * points along hard edges. WriteNodeMesh decides once whether normals go by point or by corner,
 * and stores that as the mapping mode of the mesh. ReadTargetNormals and
 * SplitMeshOnNormalPerPolyVertex read the mode back, so both need a mesh that is already written.
 * Colours and materials come last, because they run over the polygons of the finished mesh.
 */
#include "plugin/export/ozatavoexport.h"

#include "host/api/mfngeometry.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "plugin/ozatavouserparams.h"

#include <cstdio>

using namespace ozaplugins_200602;
using Params = OzaTavoUserParams;

// Points, polygons and normals.

static KOzaVector4 ToVector4(const MPoint& point) { return {point.x, point.y, point.z, point.w}; }
static KOzaVector4 ToVector4(const MVector& normal) { return {normal.x, normal.y, normal.z, 1}; }

/// The points, and a normal for each when these are wanted.
static void WritePoints(const MFnMesh& source, KOzaMesh& mesh, KArrayTemplate<KOzaVector4>* normals) {
    // This sets the number of points that the loop reads back, and makes the room it writes to.
    mesh.InitControlPoints(source.numVertices());
    for (int i = 0; i < mesh.GetControlPointsCount(); ++i) {
        MPoint point;
        source.getPoint(i, point);
        mesh.GetControlPoints()[i] = ToVector4(point);
        MVector normal;
        if (normals && source.getVertexNormal(i, normal))
            normals->Add(ToVector4(normal));
    }
}

/// The polygons, and a normal for each of their corners when these are wanted.
static void WritePolygons(const MFnMesh& source, KOzaMesh& mesh, KArrayTemplate<KOzaVector4>* normals) {
    // Corners refer to normals by number, so the whole table is fetched once and then only looked
    // up.
    MVectorArray allNormals;
    source.getNormals(allNormals);
    MDagPath path;
    source.getPath(path);
    for (MItMeshPolygon polygon(path); !polygon.isDone(); polygon.next()) {
        mesh.BeginPolygon(-1, -1, -1);
        for (int corner = 0; corner < int(polygon.polygonVertexCount()); ++corner) {
            mesh.AddPolygon(polygon.vertexIndex(corner), -1);
            // As unsigned, an index of -1 becomes a huge number, so one comparison catches both
            // ends. A corner without a valid normal still adds an empty one: entries belong to
            // corners by position, and a gap would shift all that follow.
            const auto normal = unsigned(polygon.normalIndex(corner));
            if (normals)
                normals->Add(normal < allNormals.length() ? ToVector4(allNormals[normal]) : KOzaVector4());
        }
        mesh.EndPolygon();
    }
}

void OzaTavoExport::WriteNodeMesh(const MFnMesh& shape, OzaTavoNode& node, const GeometrySource& source) {
    // Without deformers, this is the shape itself.
    const MFnMesh undeformed(source.Undeformed);
    // Polygons come from the undeformed mesh, but colours and materials from the shape, matched by
    // polygon number. With other counts they would land on the wrong polygons, so the node is left
    // without a mesh and marked.
    if (undeformed.numVertices() != shape.numVertices() || undeformed.numPolygons() != shape.numPolygons()) {
        Warn({KString(sgConstructionHistoryError) + node.GetName(), sgConstructionHistoryError2});
        node.mHasMeshMismatch = true;
        return;
    }
    KOzaMesh& mesh = *mManager->CreateKOzaMesh();
    // Must come before SetMeshMaterials, which gets the mesh through the node.
    node.SetNodeAttribute(&mesh);
    node.SetShadingMode(KOzaNode::eShadingTexture);

    // Hard edges need a normal for each corner.
    const bool hasHardEdges = Params::UserParamsRef()->GetBoolParam(Params::kExportHardEdges) &&
                              undeformed.numNormals() > undeformed.numVertices();
    // A cube with 24 normals for its 8 points gets one for each corner if the option is on. With 8
    // normals it gets one for each point. Only one of the two writers below receives the array.
    auto& normals = mesh.GetOrCreateLayer(0)->GetOrCreate<KOzaLayerElementNormal>();
    normals.mMappingMode =
        hasHardEdges ? KOzaLayerElement::eByPolygonVertex : KOzaLayerElement::eByControlPoint;
    // The points may come from another mesh than the polygons, which refer to them by number, so
    // both must count their points alike.
    const MFnMesh points(source.Input.isNull() ? source.Undeformed : source.Input);
    WritePoints(points, mesh, hasHardEdges ? nullptr : &normals.mDirectArray);
    WritePolygons(undeformed, mesh, hasHardEdges ? &normals.mDirectArray : nullptr);
    SetVertexColors(mesh, shape);
    SetMeshMaterials(shape, node);
}

// Lays out the normals of a target just as the mesh has its own, so that entry n of the shape
// belongs to entry n of the mesh. The loops therefore count by the mesh and not by the target.
void OzaTavoExport::ReadTargetNormals(const MObject& target, const KOzaMesh& mesh, KOzaShape& shape) {
    const MFnMesh source(target);
    auto& normals = shape.GetOrCreateLayer(0)->GetOrCreate<KOzaLayerElementNormal>();
    normals.mMappingMode = mesh.GetNormalsMappingMode();
    // Adds an entry whatever the host answers, which keeps the count right.
    const auto addOfPoint = [&](int point) {
        MVector normal;
        source.getVertexNormal(point, normal);
        normals.mDirectArray.Add(ToVector4(normal));
    };
    if (normals.mMappingMode != KOzaLayerElement::eByPolygonVertex) {
        for (int i = 0; i < mesh.GetControlPointsCount(); ++i)
            addOfPoint(i);
        return;
    }

    // Where the target has other polygons, a corner gets the normal of its point.
    MVectorArray allNormals;
    source.getNormals(allNormals);
    MDagPath path;
    source.getPath(path);
    MItMeshPolygon polygon(path);
    for (int i = 0; i < mesh.GetPolygonCount(); ++i, polygon.next())
        for (int corner = 0; corner < mesh.GetPolygonSize(i); ++corner) {
            const int point = mesh.GetPolygonVertex(i, corner);
            const bool isSame = !polygon.isDone() && polygon.vertexIndex(corner) == point;
            // The length of the table stands for "no normal here": it fails the test below and
            // leads to the normal of the point, as an index out of range does.
            const unsigned normal = isSame ? unsigned(polygon.normalIndex(corner)) : allNormals.length();
            if (normal < allNormals.length())
                normals.mDirectArray.Add(ToVector4(allNormals[normal]));
            else
                addOfPoint(point);
        }
}

// Hard edges.

void OzaTavoExport::WarnForDuplicates(const KOzaMesh& mesh, const char* name) {
    KArrayTemplate<int> firstPoints;
    if (!mesh.BuildMergeList(firstPoints, KOzaMesh::eControlPoints, true))
        return;

    // The log has them all.
    constexpr int kMostShown = 39;
    KString message;
    // An entry names the first point at the same place, or the point itself. With 0, 1, 0 only
    // point 2 is reported, as a duplicate of 0.
    for (int i = 0, count = 0; i < firstPoints.GetCount(); ++i)
        if (firstPoints[i] != i) {
            char text[1024];
            std::snprintf(text, sizeof(text), sgDuplicateVertexInMesh, firstPoints[i], i, name);
            *mLog += text;
            // Of 50 duplicates, all go to the log and the first 39 into the message.
            if (++count <= kMostShown)
                message += KString(text) + "\\n";
        }
    ShowWarning(message + "\\n\\n" + sgDuplicateVertexInMesh2 + "\\n");
}

void OzaTavoExport::SplitMeshOnNormalPerPolyVertex(OzaTavoNode* root) {
    for (KOzaNodeWalk walk(root); KOzaNode* node = walk.NextNode();) {
        // When memory is low, each remaining node counts as one without a mesh, so the walk ends
        // without further work.
        KOzaMesh* mesh = OzaSdkIsMemoryLow() ? nullptr : node->GetMesh();
        if (!mesh || mesh->GetNormalsMappingMode() != KOzaLayerElement::eByPolygonVertex)
            continue;
        // Has to come before the split, which itself makes points that share a place.
        WarnForDuplicates(*mesh, node->GetName());
        KArrayTemplate<KArrayTemplate<KOzaMesh::KDuplicateVertex>*> corners;
        mesh->BuildSplitList(corners, KOzaMesh::eControlPoints);
        mesh->SplitPointsForHardEdge(corners);
        // The list holds pointers to lists of its own, so these must be deleted too, once the
        // split has used them.
        DeleteAndClear(corners);
    }
}
