#include "bench/files.h"
#include "bench/measure.h"
#include "bench/memory.h"

#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

using namespace ozaplugins_200602;

namespace {

// Scenes.

/// Nodes with a transform, four below each.
void MakeNodes(KOzaScene& scene, int count) {
    std::vector<KOzaNode*> nodes{scene.GetRootNode()};
    for (int i = 0; i < count; ++i) {
        KOzaNode* node = scene.GetSdkManager().CreateKOzaNode(("Node " + std::to_string(i)).c_str());
        node->SetDefaultT({1, 2, 3, 1});
        node->SetDefaultR({10, 20, 30, 1});
        nodes[i / 4]->AddChild(node);
        nodes.push_back(node);
    }
}

/// A sheet of squares with a normal for each point and UVs by corner.
void MakePolygons(KOzaScene& scene, int count) {
    constexpr int kColumns = 1000;
    constexpr int kPointsInRow = kColumns + 1;
    KOzaMesh* mesh = scene.GetSdkManager().CreateKOzaMesh();
    mesh->InitControlPoints(kPointsInRow * (count / kColumns + 1));
    mesh->InitTextureUVIndices(KOzaLayerElement::eByPolygonVertex);
    for (int i = 0; i < mesh->GetControlPointsCount(); ++i) {
        const double x = i % kPointsInRow;
        const double y = i / kPointsInRow;
        mesh->GetControlPoints()[i].Set(x, y, std::sin(x + y), 1);
        mesh->AddTextureUV(KOzaVector2(x / kColumns, y / kColumns));
    }
    for (int i = 0; i < count; ++i) {
        const int first = i / kColumns * kPointsInRow + i % kColumns;
        mesh->BeginPolygon(-1, -1, -1);
        for (const int point : {first, first + 1, first + kPointsInRow + 1, first + kPointsInRow})
            mesh->AddPolygon(point, point);
        mesh->EndPolygon();
    }
    mesh->ComputeVertexNormals();
    KOzaNode* node = scene.GetSdkManager().CreateKOzaNode("Sheet");
    node->SetNodeAttribute(mesh);
    scene.GetRootNode()->AddChild(node);
}

/// Nodes that move and turn for a second, with a key in each frame.
void MakeKeys(KOzaScene& scene, int count) {
    constexpr int kFrames = 30;
    MakeNodes(scene, count);
    scene.CreateTake("Walk");
    for (int i = 0; i < scene.GetEntity()->GetNodeCount(); ++i) {
        KOzaTakeNode* take = scene.GetEntity()->GetNode(i)->GetTakeNode(1);
        for (KFCurve* curve :
             {take->GetTranslationX(), take->GetTranslationY(), take->GetTranslationZ(),
              take->GetEulerRotationX(), take->GetEulerRotationY(), take->GetEulerRotationZ()})
            for (int frame = 0; frame < kFrames; ++frame)
                curve->KeyInsertValue(KTime(KTime::kTicksPerSecond / kFrames * frame), std::sin(i + frame));
    }
}

void MeasureScene(const std::string& what, void (*make)(KOzaScene& scene, int count), int count,
                  const std::string& path) {
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene* scene = manager->CreateKOzaScene();
    make(*scene, count);
    const int nodeCount = scene->GetEntity()->GetNodeCount();
    Memory::PrintPeak([&] { Measure(what + " written", count, [&] { Save(*scene, path); }); });
    manager->DestroyKOzaSdkManager();

    manager = KOzaSdkManager::CreateKOzaSdkManager();
    scene = manager->CreateKOzaScene();
    Memory::PrintPeak([&] { Measure(what + " read", count, [&] { Load(*scene, path); }); });
    if (scene->GetEntity()->GetNodeCount() != nodeCount)
        std::puts("Nodes are missing.");
    manager->DestroyKOzaSdkManager();
}

} // namespace

/// Runs all scenes, or the one that is named, as large as it is told. Twice the scene is to take about twice
/// the time.
int main(int argc, char** argv) {
    constexpr struct {
        const char* Name;
        int Count;
        void (*Make)(KOzaScene& scene, int count);
    } scenes[] = {{"nodes", 100000, MakeNodes},
                  {"polygons", 1000000, MakePolygons},
                  {"nodes with keys", 10000, MakeKeys}};

    const BenchFolder folder;
    Memory::Begin();
    for (const auto& [name, standardCount, make] : scenes) {
        if (argc > 1 && std::strcmp(argv[1], name) != 0)
            continue;
        const int fullCount = argc > 2 ? std::atoi(argv[2]) : standardCount;
        for (const int count : {fullCount / 2, fullCount})
            MeasureScene(std::to_string(count) + " " + name, make, count, folder / "scene.oza");
    }
}
