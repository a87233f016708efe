/*
 * Times how long generated scenes take to save to a file and to load again. For each scene picked,
 * main runs the measurement at half size and then at full size, so that the two times can be
 * compared. Each run builds the scene, saves it, destroys its manager and loads the file into a
 * new one. All runs share one path in the bench folder.
 */
#include "bench/files.h"
#include "bench/measure.h"
#include "bench/memory.h"
#include "bench/scenes.h"

#include "ozafilesdk/scene/kozascene.h"

#include <cstdlib>
#include <cstring>
#include <string>

using namespace ozaplugins_200602;

namespace {

void MeasureScene(const std::string& what, void (*make)(KOzaScene& scene, int count), int count,
                  const std::string& path) {
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene* scene = manager->CreateKOzaScene();
    make(*scene, count);
    // Taken while the first scene still exists, as its manager is destroyed before the count is
    // compared with that of the loaded scene.
    const int nodeCount = scene->GetEntity()->GetNodeCount();
    Memory::PrintPeak([&] { Measure(what + " written", count, [&] { Save(*scene, path); }); });
    manager->DestroyKOzaSdkManager();

    // A new manager gives the load an empty scene, so the node count afterwards comes from the
    // file and not from what was built.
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
        // With the argument "nodes" and no count, this gives 50,000 and then 100,000 nodes.
        for (const int count : {fullCount / 2, fullCount})
            MeasureScene(std::to_string(count) + " " + name, make, count, folder / "scene.oza");
    }
}
