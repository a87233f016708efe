#include "bench/files.h"
#include "bench/joint.h"
#include "bench/measure.h"

#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/scene/kozascene.h"

#include <cstring>
#include <fstream>
#include <string>
#include <vector>

using namespace ozaplugins_200602;
using ozaplugins_200602_KBaselib::Joint;

namespace {

enum EShape { eFlat, eTree, eChain };

/// The parent's number. Node 0 is the root.
int GetParent(EShape shape, int node) {
    return shape == eFlat ? 0 : shape == eChain ? node - 1 : (node - 1) / 4;
}

/// Nodes as readers begin with them: nobody asks for a curve.
void MeasureNodes(int count) {
    const std::string what = std::to_string(count) + " nodes without a further take: ";
    const std::size_t before = GetUsedMemory();
    KOzaSdkManager* manager = nullptr;
    const auto make = [&] {
        manager = KOzaSdkManager::CreateKOzaSdkManager();
        for (int i = 0; i < count; ++i)
            manager->CreateKOzaNode("Joint");
    };
    // The first ones also touch the memory, which the process is to keep.
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
    make();
    manager->DestroyKOzaSdkManager();
    Measure(what + "made", count, make);
    PrintFigure("the memory that one takes", (GetUsedMemory() - before) / count, "bytes");
    Measure(what + "destroyed", count, [&] { manager->DestroyKOzaSdkManager(); });
}

/// One scene from the cradle to the grave. The nodes have one name, a transform, and in a second take a
/// translation with two keys on each axis.
class SceneRun {
public:
    SceneRun(EShape shape, int count) : mShape(shape), mNodes(count) {}
    ~SceneRun() { mManager->DestroyKOzaSdkManager(); }

    void Build() {
        mNodes[0] = mScene->GetRootNode();
        for (std::size_t i = 1; i < mNodes.size(); ++i) {
            KOzaNode* node = mManager->CreateKOzaNode("Joint");
            node->SetDefaultT({1, 2, 3, 1});
            node->SetDefaultR({10, 20, 30, 1});
            mNodes[GetParent(mShape, i)]->AddChild(node);
            mNodes[i] = node;
        }
        mScene->CreateTake("Walk");
        for (KOzaNode* node : mNodes) {
            KOzaTakeNode* take = node->GetTakeNode(1);
            for (KFCurve* curve :
                 {take->GetTranslationX(), take->GetTranslationY(), take->GetTranslationZ()}) {
                curve->KeyInsertValue(KTime(0), 1);
                curve->KeyInsertValue(KTime(KTime::kTicksPerSecond), 2);
            }
        }
    }

    void Evaluate() {
        mScene->SetCurrentTake("Walk");
        for (KOzaNode* node : mNodes)
            node->GetGlobalFromCurrentTake(KTime(KTime::kTicksPerSecond / 2));
    }

    /// What evaluation comes down to.
    void Multiply() {
        std::vector<KOzaXMatrix> matrices(mNodes.size());
        for (std::size_t i = 1; i < matrices.size(); ++i)
            matrices[i] = matrices[GetParent(mShape, i)] *
                          KOzaXMatrix({1.5, 1.5, 1.5, 1}, {10, 20, 30, 1}, {1, 1, 1, 1});
    }

    /// Half of the nodes, into another scene. They are taken out of the middle of their row, where it is
    /// slowest.
    void Move() {
        KOzaNode* target = mManager->CreateKOzaScene()->GetRootNode();
        if (mShape == eChain) {
            target->AddChild(mNodes[mNodes.size() / 2]);
            return;
        }
        KOzaNode* root = mNodes[0];
        for (int i = root->GetChildCount() / 2; i > 0; --i)
            target->AddChild(root->GetChild(i));
    }

    void Clear() {
        mScene->Clear();
        mManager->Clear();
    }

private:
    EShape mShape;
    KOzaSdkManager* mManager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene* mScene = mManager->CreateKOzaScene();
    std::vector<KOzaNode*> mNodes;
};

/// Twice as many nodes are to take twice as long.
void MeasureScene(const char* name, EShape shape, int count) {
    const std::string what = std::to_string(count) + " nodes, " + name + ": ";
    const std::size_t before = GetUsedMemory();
    SceneRun run(shape, count);

    std::vector<Joint*> objects(count);
    Compare(
        what + "built", count, [&] { run.Build(); }, "as many objects with 70 properties",
        [&] {
            for (Joint*& object : objects)
                object = new Joint;
        });
    for (Joint* object : objects)
        object->Destroy();
    Compare(
        what + "all matrices", count, [&] { run.Evaluate(); }, "as many matrix products",
        [&] { run.Multiply(); });
    PrintFigure("the memory that one takes", (GetUsedMemory() - before) / count, "bytes");
    Measure(what + "half of them moved to another scene", count / 2, [&] { run.Move(); });
    Measure(what + "cleared", count, [&] { run.Clear(); });
}

// Scenes as drawings and game levels have them.

KOzaMesh* MakeCube(KOzaSdkManager& manager) {
    constexpr int kSides[][4] = {{0, 4, 6, 2}, {1, 3, 7, 5}, {0, 1, 5, 4},
                                 {2, 6, 7, 3}, {0, 2, 3, 1}, {4, 5, 7, 6}};
    KOzaMesh* mesh = manager.CreateKOzaMesh();
    mesh->InitControlPoints(8);
    for (int i = 0; i < 8; ++i)
        mesh->GetControlPoints()[i].Set(i & 1, i >> 1 & 1, i >> 2, 1);
    for (const auto& side : kSides) {
        mesh->BeginPolygon(-1, -1, -1);
        for (const int point : side)
            mesh->AddPolygon(point, -1);
    }
    mesh->InitNormals(mesh->GetPolygonVertexCount());
    for (int i = 0; i < mesh->GetNormalsCount(); ++i)
        mesh->GetNormals()[i][i / 8] = i / 4 % 2 ? 1 : -1;
    return mesh;
}

/// The most memory that the process had so far, all of its libraries included.
std::size_t GetPeakMemory() {
    std::ifstream status("/proc/self/status");
    for (std::string field; status >> field;) {
        std::size_t kilobytes = 0;
        if (field == "VmPeak:" && status >> kilobytes)
            return kilobytes << 10;
    }
    return 0;
}

/// Nodes with the default take and a cube each. 100,000 of them are to fit into 1,200 MB of the 32-bit
/// process.
void MeasureCubes(int count) {
    const std::string what = std::to_string(count) + " nodes with a cube each: ";
    const BenchFolder folder;
    const std::string path = folder / "cubes.oza";
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene* scene = manager->CreateKOzaScene();
    Measure(what + "made", count, [&] {
        for (int i = 0; i < count; ++i) {
            KOzaNode* node = manager->CreateKOzaNode(("Cube " + std::to_string(i)).c_str());
            node->SetNodeAttribute(MakeCube(*manager));
            scene->GetRootNode()->AddChild(node);
        }
    });
    PrintFigure("the memory that one takes", GetUsedMemory() / count, "bytes");
    Measure(what + "saved", count, [&] { Save(*scene, path); });
    Measure(what + "destroyed", count, [&] { manager->DestroyKOzaSdkManager(); });

    manager = KOzaSdkManager::CreateKOzaSdkManager();
    scene = manager->CreateKOzaScene();
    Measure(what + "loaded", count, [&] { Load(*scene, path); });
    if (scene->GetRootNode()->GetChildCount() != count)
        std::puts("Nodes are missing.");
    manager->DestroyKOzaSdkManager();
    PrintFigure("the most memory of the process", GetPeakMemory() >> 20, "MB");
}

} // namespace

/// Runs the cubes, the nodes and all shapes, or what is named.
int main(int argc, char** argv) {
    // These come first: a process never shows less than its peak.
    if (argc < 2 || std::strcmp(argv[1], "cubes") == 0)
        MeasureCubes(100000);
    if (argc < 2 || std::strcmp(argv[1], "nodes") == 0)
        MeasureNodes(30000);
    constexpr struct {
        const char* Name;
        EShape Shape;
    } shapes[] = {{"tree", eTree}, {"flat", eFlat}, {"chain", eChain}};
    for (const auto& [name, shape] : shapes) {
        for (const int count : {25000, 50000, 100000}) {
            if (argc < 2 || std::strcmp(argv[1], name) == 0)
                MeasureScene(name, shape, count);
        }
    }
}
