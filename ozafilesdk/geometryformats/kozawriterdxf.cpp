/*
 * Turns a scene into DXF text, pair by pair of group code and value. FileCreate opens the output,
 * Write fills and finishes it, and FileClose drops what is left. Write first lets MakeStillMeshes
 * prepare the scene, then walks the nodes twice, for the layer table and for the meshes. A mesh
 * becomes a list of faces with three or four corners, which goes out as one polyface mesh or, when
 * 16 bits are too few for its counts, as several. Faces name points by their position in the list
 * written just before them.
 */
#include "ozafilesdk/geometryformats/kozawriterdxf.h"

#include "kbaselib/knumbertext.h"
#include "kbaselib/kpolygonsplitter.h"
#include "ozafilesdk/geometryformats/kdxfcolors.h"
#include "ozafilesdk/geometryformats/kozastillmesh.h"
#include "ozafilesdk/geometryformats/ktextwords.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>
#include <cstdint>
#include <numeric>

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KNumberText;

namespace {

// The fixed texts form a chain: this one leaves the TABLES section open, kFromTablesToEntities
// closes it and opens ENTITIES, and kEnd closes that. They have to be printed in this order, with
// the tables before the second and the meshes before the third.
constexpr const char* kBegin = "999\nQuorbel Dxf writer for OZA\n"
                               "  0\nSECTION\n  2\nHEADER\n"
                               "  9\n$ACADVER\n  1\nAC1008\n"
                               "  9\n$UCSORG\n 10\n0.0\n 20\n0.0\n 30\n0.0\n"
                               "  9\n$UCSXDIR\n 10\n1.0\n 20\n0.0\n 30\n0.0\n"
                               "  9\n$TILEMODE\n 70\n   1\n"
                               "  9\n$UCSYDIR\n 10\n0.0\n 20\n1.0\n 30\n0.0\n"
                               "  0\nENDSEC\n"
                               "  0\nSECTION\n  2\nTABLES\n";
// Defines CONTINUOUS, the line type that the entries of the layer table refer to.
constexpr const char* kLineTypeTable = "  0\nTABLE\n  2\nLTYPE\n 70\n   1\n"
                                       "  0\nLTYPE\n  2\nCONTINUOUS\n 70\n   64\n  3\nSolid line\n"
                                       " 72\n   65\n 73\n   0\n 40\n0.0\n"
                                       "  0\nENDTAB\n";
constexpr const char* kFromTablesToEntities = "  0\nENDSEC\n"
                                              "  0\nSECTION\n  2\nBLOCKS\n  0\nENDSEC\n"
                                              "  0\nSECTION\n  2\nENTITIES\n";
constexpr const char* kEnd = "  0\nENDSEC\n  0\nEOF\n";
constexpr const char* kOrigin = " 10\n0.0\n 20\n0.0\n 30\n0.0\n";

/// Counts and the numbers of points have 16 bits.
constexpr int kMostItems = INT16_MAX;

/// The colour of the mesh as a whole; 0 without a material.
int GetColor(const KOzaMesh& mesh) {
    const KOzaMaterial* material = mesh.GM(mesh.GMC(0) - 1, 0);
    // Callers treat 0 differently: WritePolyfaceMesh leaves the colour out, while the layer table
    // writes the number as it is.
    return material ? GetACIFromOZAColor(material->GetDiffuse()) : 0;
}

/// Layers are named like their nodes.
KString GetLayerName(const KOzaNode& node) { return ToWord(node.GetName()); }

} // namespace

// The file.

bool KOzaWriterDxf::FileCreate(const char* fileName) {
    return mFile.Create(fileName) || Fail(eFileNotOpened, KString("File can't be written: ") + fileName);
}

bool KOzaWriterDxf::FileClose() {
    // Reports no failure of its own; whether the text reached the file is answered by Finish at
    // the end of Write.
    mFile.Discard();
    return true;
}

bool KOzaWriterDxf::Write(KOzaScene& scene, KStreamOptions* options) {
    if (!IsFileOpen())
        return Fail(eFileNotOpened);
    // The class has to be checked here, because the static_cast below checks nothing.
    if (!options || !options->Is(KStreamOptionsDxf::ClassId))
        return Fail(eStreamOptionsNotSet);

    const auto& dxfOptions = static_cast<const KStreamOptionsDxf&>(*options);
    // Has to come before the first look at a mesh: it works on the scene itself, and the layer
    // table and the mesh output must both see the prepared meshes.
    MakeStillMeshes(scene, dxfOptions.GetTriangulateMesh(), dxfOptions.GetBakeDeformations(), mMessage);
    KOzaNode& root = *scene.GetRootNode();
    mFile.Print(kBegin);
    // With no nodes below the root both tables are left out; the TABLES section is then empty, but
    // the next text still closes it.
    if (root.GetChildCount() > 0)
        WriteLayerTable(root);
    mFile.Print(kFromTablesToEntities);
    for (KOzaNodeWalk walk(&root); KOzaNode* node = walk.NextNode();) {
        // The same condition as in WriteLayerTable, so that a mesh written here has its layer in
        // the table.
        if (node != &root && node->GetMesh())
            WriteMesh(*node);
    }
    mFile.Print(kEnd);
    return mFile.Finish() ||
           Fail(eOutOfDiskSpace, KString("Not everything could be written to ") + mFile.GetName());
}

void KOzaWriterDxf::WriteLayerTable(KOzaNode& root) {
    mFile.Print(kLineTypeTable);
    WritePair(0, "TABLE");
    WritePair(2, "LAYER");
    // The count includes nodes without a mesh, which the loop below skips: ten nodes of which four
    // have meshes give 10 here and four layers. Readers take it as an upper limit.
    WriteInteger(70, std::min(root.GetChildCount(true), kMostItems));
    for (KOzaNodeWalk walk(&root); KOzaNode* node = walk.NextNode();) {
        if (node == &root || !node->GetMesh())
            continue;
        const int color = GetColor(*node->GetMesh());
        WritePair(0, "LAYER");
        WritePair(2, GetLayerName(*node));
        WriteInteger(70, 0);
        // A negative colour number turns a layer off, so a hidden node with colour 5 gets -5.
        WriteInteger(62, node->GetVisibility() ? color : 0 - color);
        WritePair(6, "CONTINUOUS");
    }
    WritePair(0, "ENDTAB");
}

// Meshes.

namespace {

/// Adds a polygon without inward corners: faces have four corners at most, so larger ones become triangles
/// around their first corner.
void AddFaces(KSdkVector<KDxfFace>& faces, int color, const KSdkVector<KOzaCorner>& corners) {
    if (corners.size() == 4) {
        faces.push_back({color, 4, {corners[0].Point, corners[1].Point, corners[2].Point, corners[3].Point}});
        return;
    }
    // Five corners 0 to 4 give the triangles 0-1-2, 0-2-3 and 0-3-4. Three corners give one
    // triangle, fewer give nothing.
    for (std::size_t last = 2; last < corners.size(); ++last)
        faces.push_back({color, 3, {corners[0].Point, corners[last - 1].Point, corners[last].Point}});
}

// Collects the faces of the whole mesh, with corners that are still point numbers of the mesh.
// Polygons with inward corners go through the splitter first, because a fan around one corner
// could reach outside them.
KSdkVector<KDxfFace> FindFaces(const KOzaStillMesh& mesh) {
    const KOzaMesh::EMappingMode mapping = mesh.GetMesh().GetMaterialMappingMode();
    const bool haveMaterials =
        mapping == KOzaLayerElement::eByPolygon || mapping == KOzaLayerElement::eAllSame;
    const int meshColor = GetColor(mesh.GetMesh());
    KSdkVector<KDxfFace> faces;
    KSdkVector<KOzaCorner> corners;
    KSdkVector<KOzaVector4> points;
    KPolygonSplitter splitter;
    for (int i = 0; i < mesh.GetPolygonCount(); ++i) {
        if (!mesh.GetPolygon(i, corners))
            continue;
        const KOzaMaterial* material = haveMaterials ? mesh.GetMaterial(i) : nullptr;
        // A polygon that lacks a material although the mapping provides for one gets 0, and
        // WriteFace then writes no colour. The colour of the mesh is used for the other mappings.
        const int color = material        ? GetACIFromOZAColor(material->GetDiffuse())
                          : haveMaterials ? 0
                                          : meshColor;

        // Kept in step with corners: points[k] is the place of corners[k], so the splitter's
        // indices can be used on corners directly.
        points.clear();
        for (const KOzaCorner& corner : corners)
            points.push_back(mesh.GetMesh().GetControlPoints()[corner.Point]);
        if (!splitter.HasInwardCorners(points)) {
            AddFaces(faces, color, corners);
            continue;
        }
        const KSdkVector<int>& triangles = splitter.Split(points);
        // The indices come as a flat list with three per triangle: 0, 1, 2, 0, 2, 3 makes two
        // faces.
        for (auto corner = triangles.begin(); corner != triangles.end(); corner += 3)
            AddFaces(faces, color, {corners[corner[0]], corners[corner[1]], corners[corner[2]]});
    }
    return faces;
}

} // namespace

void KOzaWriterDxf::WriteMesh(KOzaNode& node) {
    const KOzaStillMesh mesh(node);
    const KString layer = GetLayerName(node);
    const KSdkVector<KDxfFace> faces = FindFaces(mesh);
    // Both numbers have to fit, as splitting can make more faces than there are polygons: 20000
    // polygons with five corners become 60000 triangles, too many for one polyface mesh.
    const int faceCount = std::max(mesh.GetPolygonCount(), static_cast<int>(faces.size()));
    if (std::max(mesh.GetPointCount(), faceCount) > kMostItems) {
        WriteParts(mesh, layer, faces);
        return;
    }
    // Each point keeps its own number here, so the corners found by FindFaces are valid without a
    // change.
    KSdkVector<int> points(static_cast<std::size_t>(mesh.GetPointCount()));
    std::iota(points.begin(), points.end(), 0);
    WritePolyfaceMesh(mesh, layer, points, faces, mesh.GetPolygonCount());
}

/// Writes a mesh that is too large for one polyface mesh as several, each with the points of its faces.
void KOzaWriterDxf::WriteParts(const KOzaStillMesh& mesh, const char* layer,
                               const KSdkVector<KDxfFace>& faces) {
    // For each point of the mesh, its position in the current part, or -1 while the part doesn't
    // have it.
    KSdkVector<int> numbers(static_cast<std::size_t>(mesh.GetPointCount()), -1);
    for (auto next = faces.begin(); next != faces.end();) {
        KSdkVector<int> points;
        KSdkVector<KDxfFace> part;
        // Each face may bring four points.
        while (next != faces.end() && std::max(part.size() + 1, points.size() + 4) <= kMostItems) {
            // Works on a copy, whose corners change from point numbers of the mesh to positions in
            // the part. An empty part has room for at least one face, so the outer loop moves on
            // each time.
            KDxfFace& face = part.emplace_back(*next++);
            for (int i = 0; i < face.CornerCount; ++i) {
                int& number = numbers[face.Corners[i]];
                if (number < 0) {
                    number = static_cast<int>(points.size());
                    points.push_back(face.Corners[i]);
                }
                face.Corners[i] = number;
            }
        }
        WritePolyfaceMesh(mesh, layer, points, part, static_cast<int>(part.size()));
        // Without this, a point shared with the next part would keep its old position there and be
        // missing from that part's list. Resetting just the points used spares a pass over the
        // whole mesh.
        for (const int point : points)
            numbers[point] = -1;
    }
}

void KOzaWriterDxf::WritePolyfaceMesh(const KOzaStillMesh& mesh, const char* layer,
                                      const KSdkVector<int>& points, const KSdkVector<KDxfFace>& faces,
                                      int polygonCount) {
    constexpr int kPolyfaceMesh = 64;
    WritePair(0, "POLYLINE");
    WritePair(8, layer);
    // An entity without a colour of its own takes that of its layer.
    if (const int color = GetColor(mesh.GetMesh()))
        WriteInteger(62, color);
    WriteInteger(66, 1);
    mFile.Print(kOrigin);
    WriteInteger(70, kPolyfaceMesh);
    WriteInteger(71, static_cast<int>(points.size()));
    WriteInteger(72, polygonCount);
    WritePoints(mesh, layer, points);
    for (const KDxfFace& face : faces)
        WriteFace(layer, face);
    WritePair(0, "SEQEND");
}

void KOzaWriterDxf::WritePoints(const KOzaStillMesh& mesh, const char* layer, const KSdkVector<int>& points) {
    // Bits 64 and 128 together mark a place; WriteFace sets 128 alone for a face.
    constexpr int kPoint = 192;
    const auto* materials = mesh.GetMesh().FindElement<KOzaLayerElementMaterial>(0);
    // This is the mapping for which FindFaces looks up no material per polygon, so the colours sit
    // on the points instead.
    const bool hasColors = materials && materials->mMappingMode == KOzaLayerElement::eByControlPoint;
    for (const int i : points) {
        WritePair(0, "VERTEX");
        WritePair(8, layer);
        const int material = hasColors ? materials->GetDirectIndex(i) : -1;
        if (material >= 0 && materials->mDirectArray[material])
            WriteInteger(62, GetACIFromOZAColor(materials->mDirectArray[material]->GetDiffuse()));
        const KOzaVector4 point = mesh.GetPoint(i);
        // Turns the scene's upward Y axis into Z: (1, 2, 3) is written as (1, -3, 2). This is a
        // rotation, not a mirroring. Subtracting from 0 also keeps a zero from becoming a negative
        // zero.
        WritePair(10, KNumberText::Fixed(point[0]));
        WritePair(20, KNumberText::Fixed(0 - point[2]));
        WritePair(30, KNumberText::Fixed(point[1]));
        WriteInteger(70, kPoint);
    }
}

/// The corners come in reverse order.
void KOzaWriterDxf::WriteFace(const char* layer, const KDxfFace& face) {
    constexpr int kFace = 128;
    WritePair(0, "VERTEX");
    WritePair(8, layer);
    if (face.Color > 0)
        WriteInteger(62, face.Color);
    mFile.Print(kOrigin);
    WriteInteger(70, kFace);
    // Positions count from 1 in the file. Corners 4, 7, 9 give 10 in group 71, 8 in 72 and 5 in
    // 73; a triangle has no group 74.
    for (int i = 0; i < face.CornerCount; ++i)
        WriteInteger(71 + i, face.Corners[face.CornerCount - 1 - i] + 1);
}

// Pairs.

void KOzaWriterDxf::WritePair(int code, const char* value) {
    // The padding brings codes below 100 to a width of three. The value must not contain a line
    // break, since readers take the lines two by two and would lose step.
    mFile.Print(code < 10 ? "  " : " ", KNumberText::Integer(code), "\n", value, "\n");
}

void KOzaWriterDxf::WriteInteger(int code, int value) {
    mFile.Print(code < 10 ? "  " : " ", KNumberText::Integer(code), "\n   ", KNumberText::Integer(value),
                "\n");
}

} // namespace ozaplugins_200602
