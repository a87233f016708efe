/*
 * Guards a scene against a read that stops halfway. It notes the takes, the current take and the
 * manager's creation count at the start, and uses them to take back what came since unless Finish
 * succeeds. New nodes wait below a separate parent until Finish moves them under the root. A null
 * mScene means that the matter is settled, so the destructor then takes nothing back.
 */
#include "ozafilesdk/io/kozaunfinishedread.h"

#include "kbaselib/ksdkvector.h"
#include "ozafilesdk/nodes/kozareference.h"
#include "ozafilesdk/scene/kozascene.h"

#include <utility>

namespace ozaplugins_200602 {

namespace {

/// The names of a scene's takes, deleted with this object.
struct TakeNames {
    explicit TakeNames(KOzaScene& scene) { scene.FillTakeNameArray(Names); }
    ~TakeNames() { DeleteAndClear(Names); }

    KArrayTemplate<KString*> Names;
};

} // namespace

KOzaUnfinishedRead::KOzaUnfinishedRead(KOzaScene& scene)
    : mScene(&scene), mCreationCount(scene.GetSdkManager().GetCreationCount()),
      mCurrentTakeName(scene.GetCurrentTakeName()) {
    // The range names a data member of the temporary directly, which keeps the whole TakeNames,
    // and so the names, alive until the loop ends.
    for (const KString* name : TakeNames(scene).Names) {
        const KOzaTakeInfo* info = std::as_const(scene).GetTakeInfo(*name);
        // A take without info gets an entry too, since TakeBackTakes removes every take that it
        // doesn't find in this map.
        auto* copy = info ? new KOzaTakeInfo(*info) : new KOzaTakeInfo;
        copy->mName = *name;
        mOldTakes.Add(*name, copy);
    }
}

KOzaUnfinishedRead::~KOzaUnfinishedRead() {
    TakeBack();
    mOldTakes.DeleteAll();
}

KOzaNode& KOzaUnfinishedRead::GetNewNodes() {
    if (!mNewNodes)
        mNewNodes = mScene->GetSdkManager().CreateKOzaNode("");
    return *mNewNodes;
}

bool KOzaUnfinishedRead::Finish() {
    JoinScene();
    // Asked after JoinScene, so that memory running low during the move counts too.
    if (OzaSdkIsMemoryLow()) {
        TakeBack();
        return false;
    }
    mScene = nullptr;
    return true;
}

void KOzaUnfinishedRead::MoveChildren(KOzaNode& from, KOzaNode& to) {
    // The children are listed first, because moving them while counting through the parent would
    // shift the indices.
    KSdkVector<KOzaReference<KOzaNode>> nodes;
    for (int i = 0; i < from.GetChildCount(); ++i)
        nodes.push_back(from.GetChild(i));
    const KOzaReference<KOzaNode> target(&to);
    for (const KOzaReference<KOzaNode>& node : nodes)
        if (target && node)
            target->AddChild(node);
}

void KOzaUnfinishedRead::JoinScene() {
    if (!mNewNodes)
        return;
    const KOzaReference<KOzaNode> newNodes(mNewNodes);
    MoveChildren(*mNewNodes, *mScene->GetRootNode());
    if (newNodes)
        mScene->GetSdkManager().DestroyKOzaNode(newNodes, false);
    mNewNodes = nullptr;
}

void KOzaUnfinishedRead::TakeBack() {
    if (!mScene)
        return;
    // The scene knows its takes by the objects that have them, so these go last.
    TakeBackTakes();
    mScene->GetSdkManager().DestroyCreatedSince(mCreationCount);
    mScene = nullptr;
}

void KOzaUnfinishedRead::TakeBackTakes() {
    // True from the start when the reader switched takes. A removal sets it as well, so the old
    // current take is chosen again after either.
    bool hasChanged = mCurrentTakeName != mScene->GetCurrentTakeName();
    for (const KString* name : TakeNames(*mScene).Names) {
        const KOzaTakeInfo* oldInfo = mOldTakes.Find(*name);
        if (!oldInfo) {
            mScene->RemoveTake(*name);
            hasChanged = true;
        } else if (std::as_const(*mScene).GetTakeInfo(*name)) {
            mScene->SetTakeInfo(*oldInfo);
        }
    }
    if (hasChanged)
        mScene->SetCurrentTake(mCurrentTakeName);
    // These tell what lacked the take, which is no failure here.
    mScene->GetError().ClearLastError();
}

} // namespace ozaplugins_200602
