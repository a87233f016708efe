/*
 * Fills a scene with generated content of a chosen size: a tree of nodes, the same tree with
 * animation, or one large mesh. The content depends on the count alone, without random numbers, so
 * runs of the same size are comparable. Everything is created through the scene's own manager and
 * hung below its root.
 */
#pragma once

#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/scene/kozascene.h"

#include <cmath>
#include <string>
#include <vector>

namespace ozaplugins_200602 {

/// Nodes with a transform, four below each.
inline void MakeNodes(KOzaScene& scene, int count) {
    // The root is entry 0, so node i becomes entry i + 1 and its parent is entry i / 4. Nodes 0 to
    // 3 go below the root, nodes 4 to 7 below node 0. The parent is always in the list already.
    std::vector<KOzaNode*> nodes{scene.GetRootNode()};
    for (int i = 0; i < count; ++i) {
        KOzaNode* node = scene.GetSdkManager().CreateKOzaNode(("Node " + std::to_string(i)).c_str());
        node->SetDefaultT({1, 2, 3, 1});
        node->SetDefaultR({10, 20, 30, 1});
        nodes[i / 4]->AddChild(node);
        nodes.push_back(node);
    }
}

/// Nodes that move and turn for a second, with a key in each frame.
inline void MakeKeys(KOzaScene& scene, int count) {
    constexpr int kFrames = 30;
    MakeNodes(scene, count);
    scene.CreateTake("Walk");
    for (int i = 0; i < scene.GetEntity()->GetNodeCount(); ++i) {
        // Asks for the take created above, so CreateTake has to come before this loop.
        KOzaTakeNode* take = scene.GetEntity()->GetNode(i)->GetTakeNode(1);
        for (KFCurve* curve :
             {take->GetTranslationX(), take->GetTranslationY(), take->GetTranslationZ(),
              take->GetEulerRotationX(), take->GetEulerRotationY(), take->GetEulerRotationZ()})
            for (int frame = 0; frame < kFrames; ++frame)
                curve->KeyInsertValue(KTime(KTime::kTicksPerSecond / kFrames * frame), std::sin(i + frame));
    }
}

/// A sheet of squares with a normal for each point and UVs by corner.
inline void MakePolygons(KOzaScene& scene, int count) {
    constexpr int kColumns = 1000;
    constexpr int kPointsInRow = kColumns + 1;
    KOzaMesh* mesh = scene.GetSdkManager().CreateKOzaMesh();
    // A row of 1,000 squares needs 1,001 points, and the rows need one more line of points to
    // close them. For 1,000,000 squares that is 1,001 * 1,001 = 1,002,001 points.
    mesh->InitControlPoints(kPointsInRow * (count / kColumns + 1));
    mesh->InitTextureUVIndices(KOzaLayerElement::eByPolygonVertex);
    for (int i = 0; i < mesh->GetControlPointsCount(); ++i) {
        const double x = i % kPointsInRow;
        const double y = i / kPointsInRow;
        mesh->GetControlPoints()[i].Set(x, y, std::sin(x + y), 1);
        mesh->AddTextureUV(KOzaVector2(x / kColumns, y / kColumns));
    }
    for (int i = 0; i < count; ++i) {
        // Skips the extra point at the end of each row. Square 1000, the first of the second row,
        // starts at point 1001 and has the corners 1001, 1002, 2003 and 2002.
        const int first = i / kColumns * kPointsInRow + i % kColumns;
        mesh->BeginPolygon(-1, -1, -1);
        for (const int point : {first, first + 1, first + kPointsInRow + 1, first + kPointsInRow})
            mesh->AddPolygon(point, point);
        mesh->EndPolygon();
    }
    // Comes after the last polygon, as the normals are derived from the polygons around each
    // point.
    mesh->ComputeVertexNormals();
    KOzaNode* node = scene.GetSdkManager().CreateKOzaNode("Sheet");
    node->SetNodeAttribute(mesh);
    scene.GetRootNode()->AddChild(node);
}

} // namespace ozaplugins_200602
