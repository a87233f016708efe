#include "bench/joint.h"
#include "bench/measure.h"

#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozascene.h"

#include <cstring>
#include <malloc.h>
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

std::size_t GetUsedMemory() { return mallinfo2().uordblks + mallinfo2().hblkhd; }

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
    Compare((what + "built").c_str(), [&] { run.Build(); }, "as many objects with 70 properties",
            [&] {
                for (Joint*& object : objects)
                    object = new Joint;
            });
    for (Joint* object : objects)
        object->Destroy();
    Compare((what + "all matrices").c_str(), [&] { run.Evaluate(); }, "as many matrix products",
            [&] { run.Multiply(); });
    std::printf("%-64s %10zu bytes\n", "the memory that one takes", (GetUsedMemory() - before) / count);
    Measure((what + "half of them moved to another scene").c_str(), [&] { run.Move(); });
    Measure((what + "cleared").c_str(), [&] { run.Clear(); });
}

} // namespace

/// Runs all shapes, or the one that is named.
int main(int argc, char** argv) {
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
