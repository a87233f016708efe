/*
 * Ties a generic node to at most one scene and lets the SDK manager make, find and destroy such
 * nodes. The node registers as a referrer of its scene, so that ObjectDestroyed clears mEntity
 * when the scene goes first. Its properties live in a separate handler, made in the constructor
 * and destroyed with the node.
 */
#include "ozafilesdk/nodes/kozagenericnode.h"

#include "ozafilesdk/nodes/kozaentity.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KOzaGenericNodeProperties, KOzaAnimatedHandler)
K_DEFINE_ENTITY_OBJECTS(GenericNode)

namespace {

constexpr const char* kMessages[] = {"Error"};

} // namespace

KOzaGenericNodeProperties::KOzaGenericNodeProperties(KOzaGenericNode& owner) : KOzaAnimatedHandler(owner) {}

KOzaGenericNode* KOzaGenericNodeProperties::GetKOzaGenericNode() {
    return static_cast<KOzaGenericNode*>(&mOwner);
}

KOzaGenericNode::KOzaGenericNode(KOzaSdkManager& manager, const char* name)
    : KOzaTakeNodeContainer(manager, name, &mError), mProperties(new KOzaGenericNodeProperties(*this)),
      mError(kMessages, std::size(kMessages)) {
    Init();
}

KOzaGenericNode::~KOzaGenericNode() {
    if (mEntity)
        mEntity->RemoveReferrer(this);
    mProperties->Destroy();
}

bool KOzaGenericNode::SetEntity(KOzaEntity* entity) {
    if (entity == mEntity)
        return true;
    // Registration with the new scene comes first, so a failure returns false with the node still
    // in its old scene.
    if (entity && !entity->AddReferrer(this))
        return false;
    if (mEntity) {
        mEntity->RemoveReferrer(this);
        mEntity->RemoveGenericNode(this);
    }
    // RemoveGenericNode still sees the old scene in mEntity, AddGenericNode already the new one.
    mEntity = entity;
    if (entity) {
        entity->AddGenericNode(this);
    }
    return true;
}

// The manager's part.

KOzaGenericNode* KOzaSdkManager::AllocateKOzaGenericNode(const char* name) {
    return name ? new KOzaGenericNode(*this, name) : nullptr;
}

KOzaGenericNode* KOzaSdkManager::CreateKOzaGenericNode(const char* name) {
    return Keep(eGenericNodes, AllocateKOzaGenericNode(name));
}

bool KOzaSdkManager::DestroyKOzaGenericNode(KOzaGenericNode* node) { return Destroy(eGenericNodes, node); }

KOzaGenericNode* KOzaSdkManager::FindKOzaGenericNode(const char* name) {
    return FindKept<KOzaGenericNode>(eGenericNodes, name);
}

} // namespace ozaplugins_200602
