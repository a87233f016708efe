#include "ozafilesdk/scene/kozacharacterpose.h"

#include "kbaselib/ksets.h"
#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozascene.h"

namespace ozaplugins_200602 {

namespace {

/// Nodes with their copies.
class KOzaNodeCopies {
public:
    void Add(const KOzaNode* node, KOzaNode* copy) {
        mCopies.Add(reinterpret_cast<std::uintptr_t>(node), reinterpret_cast<std::uintptr_t>(copy));
    }
    /// Null for a node that was not copied.
    KOzaNode* Find(const KOzaNode* node) const {
        return reinterpret_cast<KOzaNode*>(mCopies.Get(reinterpret_cast<std::uintptr_t>(node)));
    }

private:
    KSet mCopies;
};

void CopySubtree(KOzaNode* source, KOzaNode* target, KOzaNodeCopies& copies) {
    // The target may stand below the source, so the nodes are listed before any is added.
    KArrayTemplate<KOzaNode*> nodes;
    for (KOzaNodeWalk walk(source); KOzaNode* node = walk.NextNode();)
        nodes.Add(node);

    copies.Add(source, target);
    for (int i = 1; i < nodes.GetCount(); ++i) {
        KOzaNode* copy = target->GetSdkManager().CreateKOzaNode(nodes[i]->GetName());
        *copy = *nodes[i];
        copies.Find(nodes[i]->GetParent())->AddChild(copy);
        copies.Add(nodes[i], copy);
    }
}

} // namespace

KOzaCharacterPose::KOzaCharacterPose(KOzaSdkManager& manager, const char* name)
    : KOzaObject(manager, name), mScene(manager.CreateKOzaScene()) {
    Reset();
}

KOzaCharacterPose::~KOzaCharacterPose() {
    DestroyCharacters();
    GetSdkManager().DestroyKOzaScene(mScene, true);
}

void KOzaCharacterPose::DestroyCharacters() {
    for (int i = mScene->GetCharacterCount() - 1; i >= 0; --i)
        mScene->DestroyCharacter(i);
}

void KOzaCharacterPose::Reset() {
    DestroyCharacters();
    mScene->Clear();
    mScene->CreateCharacter("PoseCharacter");
}

KOzaNode* KOzaCharacterPose::GetRootNode() const { return mScene->GetRootNode(); }
KOzaCharacter* KOzaCharacterPose::GetCharacter() const { return mScene->GetCharacter(0); }

KOzaCharacterPose& KOzaCharacterPose::operator=(const KOzaCharacterPose& source) {
    if (this == &source)
        return *this;
    KOzaObject::operator=(source);
    KOzaNodeCopies copies;
    CopySubtree(source.GetRootNode(), GetRootNode(), copies);
    if (source.GetCharacter() && GetCharacter())
        GetCharacter()->CopyRigFrom(*source.GetCharacter(),
                                    [&](KOzaNode* node) { return copies.Find(node); });
    return *this;
}

void KOzaCharacterPose::CopyNode(KOzaNode* source, KOzaNode* target) {
    KOzaNodeCopies copies;
    if (source && target)
        CopySubtree(source, target, copies);
}

void KOzaCharacterPose::CopyCharacter(const KOzaCharacter* source, KOzaCharacter* target, KOzaNode* root) {
    if (!source || !target || !root || source == target)
        return;
    KOzaNameIndex names;
    for (KOzaNodeWalk walk(root); KOzaNode* node = walk.NextNode();) {
        if (node != root)
            names.Add(*node);
    }
    target->CopyRigFrom(*source, [&](KOzaNode* node) {
        return static_cast<KOzaNode*>(names.Find(KOzaSdkManager::PrefixName("Model::", node->GetName())));
    });
}

} // namespace ozaplugins_200602
