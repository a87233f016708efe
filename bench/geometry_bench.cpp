/*
 * Times polygon splitting on ever larger outlines, then takes one mesh through a chain of
 * conversions. The sheet is triangulated, its corners are listed, the points are split by that
 * list and finally merged again. Each step works on what the last one left, so the order in main
 * matters. Copies of the mesh serve as the measure for most steps.
 */
#include "bench/measure.h"

#include "kbaselib/kpolygonsplitter.h"
#include "ozafilesdk/geometry/kozageometryconverter.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <cmath>

using namespace ozaplugins_200602;

namespace {

/// A sheet of squares with normals and UVs by polygon vertex and one skin link.
void MakeSheet(KOzaMesh& mesh, KOzaLink& link, int size) {
    mesh.InitControlPoints((size + 1) * (size + 1));
    for (int i = 0; i < mesh.GetControlPointsCount(); ++i) {
        // Points run row by row: with size 707, point 709 is at column 1, row 1.
        mesh.GetControlPoints()[i].Set(i % (size + 1), i / (size + 1), 0, 1);
        link.AddControlPointIndex(i, 0.5);
    }
    mesh.InitNormals(size * size * 4);
    mesh.InitTextureUVIndices(KOzaLayerElement::eByPolygonVertex);
    // One UV serves all corners, which pass index 0 to AddPolygon.
    mesh.AddTextureUV({0.25, 0.75});
    for (int row = 0; row < size; ++row) {
        for (int column = 0; column < size; ++column) {
            const int first = row * (size + 1) + column;
            mesh.BeginPolygon(-1, -1, -1);
            // The corners go around the square: with size 707 the first has points 0, 1, 709 and
            // 708.
            for (int point : {first, first + 1, first + size + 2, first + size + 1})
                mesh.AddPolygon(point, 0);
            mesh.EndPolygon();
        }
    }
    mesh.AddLink(&link);
}

/// An outline with bays, which have bays of their own.
KSdkVector<KOzaVector4> MakeCoast(int cornerCount) {
    KSdkVector<KOzaVector4> corners;
    for (int i = 0; i < cornerCount; ++i) {
        const double angle = i * 6.283185307179586 / cornerCount;
        // The radius stays between 0.799 and 1.201 and depends on the angle alone, so the outline
        // cannot cross itself. The small bays show from 100,000 corners on, with 20 corners to a
        // wave; at 1000 and 10,000 the corners fall where that sine is about zero.
        const double radius = 1 + 0.2 * std::sin(50 * angle) + 0.001 * std::sin(5000 * angle);
        corners.emplace_back(radius * std::cos(angle), radius * std::sin(angle), 0, 1);
    }
    return corners;
}

} // namespace

int main() {
    for (const int count : {1000, 10'000, 100'000, 1'000'000}) {
        const KSdkVector<KOzaVector4> coast = MakeCoast(count);
        KPolygonSplitter splitter;
        Measure("a polygon of " + std::to_string(count) + " corners split", count,
                [&] { splitter.Split(coast); });
    }

    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaMesh& mesh = *manager->CreateKOzaMesh();
    // 707 * 707 is 499,849 squares, the 500,000 of the labels.
    MakeSheet(mesh, *manager->CreateKOzaLink(), 707);

    KOzaMesh* triangles = nullptr;
    const auto copy = [&](const KOzaMesh& source) {
        KOzaMesh* copied = manager->CreateKOzaMesh();
        *copied = source;
        // Each copy is given back at once, so copies do not pile up in the memory figure below.
        manager->DestroyKOzaNodeAttribute(copied);
    };
    KOzaGeometryConverter& converter = *manager->CreateKOzaGeometryConverter();
    Compare(
        "500,000 squares triangulated", mesh.GetPolygonCount(),
        [&] { triangles = converter.TriangulateMesh(&mesh); }, "500,000 squares copied", [&] { copy(mesh); });

    // The pointer is set only inside the measured call above, so it cannot be used earlier.
    const int triangleCount = triangles->GetPolygonCount();
    KArrayTemplate<KArrayTemplate<KOzaMesh::KDuplicateVertex>*> corners;
    Measure("the corners of a million triangles listed", triangleCount,
            [&] { triangles->BuildSplitList(corners, KOzaMesh::eControlPoints); });
    Compare(
        "and given a point each", triangleCount, [&] { triangles->SplitPointsForHardEdge(corners); },
        "a million triangles copied", [&] { copy(*triangles); });
    // Printed before the list is freed, so that the list counts. The shift by 20 divides by
    // 1,048,576.
    PrintFigure("memory in use with the list of corners", GetUsedMemory() >> 20, "MB");
    DeleteAndClear(corners);

    KArrayTemplate<int> merged;
    Compare(
        "their 3 million points merged again", triangles->GetControlPointsCount(),
        [&] {
            // The merge follows the list made just before it from the same points.
            triangles->BuildMergeList(merged, KOzaMesh::eControlPoints, false);
            triangles->MergePointsForPolygonVerteNormals(merged);
        },
        "copied in that state", [&] { copy(*triangles); });
    PrintFigure("what remains", triangles->GetControlPointsCount(), "points");
    Measure("full search for points at one position", triangles->GetControlPointsCount(),
            [&] { triangles->BuildMergeList(merged, KOzaMesh::eControlPoints, true); });
    manager->DestroyKOzaSdkManager();
}
