#include "ozafilesdk/scene/kozacharacterpose.h"

#include "kbaselib/kaddressmap.h"
#include "kbaselib/knamemap.h"
#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozascene.h"

#include <list>
#include <vector>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// A node that may be destroyed by whoever hears of a change.
class KOzaNodeHandle {
public:
    explicit KOzaNodeHandle(KOzaNode* node) : mHandler(node->GetPropertyHandler()) {}
    KOzaNode* Get() const { return GetKOzaObjectOf<KOzaNode>(mHandler.GetPlug()); }

private:
    HdlKObject mHandler;
};

/// Nodes with their copies.
class KOzaNodeCopies {
public:
    void Add(const KOzaNode* node, KOzaNode* copy) {
        mCopies.emplace_back(copy);
        mPlaces.Set(node, mCopies.size());
    }
    /// Null for a node without copy.
    KOzaNode* Find(const KOzaNode* node) const {
        const std::size_t place = mPlaces.Find(node);
        return place ? mCopies[place - 1].Get() : nullptr;
    }

private:
    /// From 1.
    KAddressMap<KOzaNode, std::size_t> mPlaces;
    std::vector<KOzaNodeHandle> mCopies;
};

void CopySubtree(KOzaNode* source, KOzaNode* target, KOzaNodeCopies& copies) {
    // The target may stand below the source, so the nodes are listed before any is added.
    std::vector<KOzaNodeHandle> nodes;
    for (KOzaNodeWalk walk(source); KOzaNode* node = walk.NextNode();)
        nodes.emplace_back(node);

    KOzaSdkManager& manager = target->GetSdkManager();
    copies.Add(source, target);
    for (std::size_t i = 1; i < nodes.size(); ++i) {
        const KOzaNode* node = nodes[i].Get();
        KOzaNode* parent = node ? copies.Find(node->GetParent()) : nullptr;
        if (!parent)
            continue;
        KOzaNode* copy = manager.CreateKOzaNode(node->GetName());
        *copy = *node;
        copies.Add(node, copy);
        parent->AddChild(copy);
    }
}

/// Nodes that go by the same names so far: their own, and those of their nearest parents. The parent above
/// tells them apart, which is looked at when somebody asks.
class KOzaNamesakes {
public:
    /// With the node whose name comes next.
    void Add(KOzaNode* node, const KOzaNode* next) { mNodes.push_back({node, next}); }

    /// The node that has another one's name, and of several the one whose parents' names agree furthest up.
    /// Null when none has it.
    KOzaNode* Find(const KOzaNode* node) {
        // Names further up tell no joints apart, and thousands of nodes may be nested in each other.
        constexpr int mostNames = 32;
        KOzaNode* found = nullptr;
        KOzaNamesakes* namesakes = this;
        for (int i = 0; i < mostNames && node; ++i, node = node->GetParent()) {
            namesakes = namesakes->FindByNextName(node->GetName());
            if (!namesakes)
                break;
            found = namesakes->mNodes.front().Node;
        }
        return found;
    }

private:
    struct Entry {
        KOzaNode* Node;
        const KOzaNode* Next;
    };

    KOzaNamesakes* FindByNextName(const char* name) {
        if (mGroups.empty())
            Split();
        return mGroupsByName.Find(name);
    }

    void Split() {
        for (const auto& [node, next] : mNodes) {
            if (!next)
                continue;
            KOzaNamesakes* group = mGroupsByName.Find(next->GetName());
            if (!group) {
                group = &mGroups.emplace_back();
                mGroupsByName.Add(next->GetName(), group);
            }
            group->Add(node, next->GetParent());
        }
    }

    std::vector<Entry> mNodes;
    std::list<KOzaNamesakes> mGroups;
    KNameMap<KOzaNamesakes> mGroupsByName{true};
};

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
    KPlugWatch watch(GetRootHandler());
    for (int i = mScene->GetCharacterCount() - 1; i >= 0 && watch.IsAlive(); --i)
        mScene->DestroyCharacter(i);
}

void KOzaCharacterPose::Reset() {
    KPlugWatch watch(GetRootHandler());
    DestroyCharacters();
    if (watch.IsAlive())
        mScene->Clear();
    if (watch.IsAlive())
        mScene->CreateCharacter("PoseCharacter");
}

KOzaNode* KOzaCharacterPose::GetRootNode() const { return mScene->GetRootNode(); }
KOzaCharacter* KOzaCharacterPose::GetCharacter() const { return mScene->GetCharacter(0); }

KPlug* KOzaCharacterPose::GetRootHandler() const {
    return GetRootNode() ? GetRootNode()->GetPropertyHandler() : nullptr;
}

KOzaCharacterPose& KOzaCharacterPose::operator=(const KOzaCharacterPose& source) {
    if (this == &source)
        return *this;
    KOzaObject::operator=(source);
    KOzaNodeCopies copies;
    KPlugWatch watch(GetRootHandler(), source.GetRootHandler());
    CopySubtree(source.GetRootNode(), GetRootNode(), copies);
    if (watch.IsAlive() && source.GetCharacter() && GetCharacter())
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
    KOzaNamesakes namesakes;
    for (KOzaNodeWalk walk(root); KOzaNode* node = walk.NextNode();) {
        if (node != root)
            namesakes.Add(node, node);
    }

    // Whoever hears of the copy may end nodes, so all are found before.
    KOzaNodeCopies copies;
    for (const KOzaNode* node : source->GetNodes()) {
        KOzaNode* namesake = copies.Find(node) ? nullptr : namesakes.Find(node);
        if (namesake)
            copies.Add(node, namesake);
    }
    target->CopyRigFrom(*source, [&](KOzaNode* node) { return copies.Find(node); });
}

} // namespace ozaplugins_200602
