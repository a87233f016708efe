#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

// The operations of classes that do not exist yet. The source of a class defines its own, which then take the
// place of these.
#define K_PENDING_ATTRIBUTE(Kind)                                                                            \
    [[gnu::weak]] KOza##Kind* KOzaSdkManager::AllocateKOza##Kind() { return nullptr; }
#define K_PENDING_MEDIA(Kind)                                                                                \
    [[gnu::weak]] KOza##Kind* KOzaSdkManager::AllocateKOza##Kind(const char*) { return nullptr; }            \
    [[gnu::weak]] bool KOzaSdkManager::DestroyKOza##Kind(KOza##Kind*) { return false; }                      \
    [[gnu::weak]] KOza##Kind* KOzaSdkManager::FindKOza##Kind(const char*, int) { return nullptr; }
#define K_PENDING_OBJECT(Kind)                                                                               \
    K_PENDING_ATTRIBUTE(Kind)                                                                                \
    [[gnu::weak]] bool KOzaSdkManager::DestroyKOza##Kind(KOza##Kind*) { return false; }
#define K_PENDING_CONSTRAINT(Kind)                                                                           \
    [[gnu::weak]] KOzaConstraint##Kind* KOzaSdkManager::AllocateKOzaConstraint##Kind(const char*) {          \
        return nullptr;                                                                                      \
    }

K_PENDING_ATTRIBUTE(Null)
K_PENDING_ATTRIBUTE(Marker)
K_PENDING_ATTRIBUTE(Camera)
K_PENDING_ATTRIBUTE(Light)
K_PENDING_ATTRIBUTE(Skeleton)
K_PENDING_ATTRIBUTE(Mesh)
K_PENDING_ATTRIBUTE(Patch)
K_PENDING_ATTRIBUTE(Nurb)
K_PENDING_ATTRIBUTE(OpticalReference)
K_PENDING_ATTRIBUTE(GeometryConverter)
K_PENDING_ATTRIBUTE(ImageConverter)
K_PENDING_OBJECT(Link)
K_PENDING_OBJECT(Shape)
K_PENDING_OBJECT(Thumbnail)
K_PENDING_OBJECT(SceneInfo)
K_PENDING_MEDIA(Material)
K_PENDING_MEDIA(Texture)
K_PENDING_MEDIA(Video)
K_PENDING_CONSTRAINT(Position)
K_PENDING_CONSTRAINT(Rotation)
K_PENDING_CONSTRAINT(Scale)
K_PENDING_CONSTRAINT(Parent)
K_PENDING_CONSTRAINT(SingleChainIK)
K_PENDING_CONSTRAINT(Aim)

[[gnu::weak]] KOzaScene* KOzaSdkManager::AllocateKOzaScene() { return nullptr; }
[[gnu::weak]] bool KOzaSdkManager::DestroyKOzaScene(KOzaScene*, bool) { return false; }
[[gnu::weak]] KOzaPose* KOzaSdkManager::AllocateKOzaPose(const char*, bool) { return nullptr; }
[[gnu::weak]] bool KOzaSdkManager::DestroyKOzaPose(KOzaPose*) { return false; }
[[gnu::weak]] KOzaPose* KOzaSdkManager::FindKOzaPose(const char*) { return nullptr; }
[[gnu::weak]] KOzaGenericNode* KOzaSdkManager::AllocateKOzaGenericNode(const char*) { return nullptr; }
[[gnu::weak]] bool KOzaSdkManager::DestroyKOzaGenericNode(KOzaGenericNode*) { return false; }
[[gnu::weak]] KOzaGenericNode* KOzaSdkManager::FindKOzaGenericNode(const char*) { return nullptr; }
[[gnu::weak]] KOzaDeformer* KOzaSdkManager::AllocateKOzaDeformer(const char*, const char*) { return nullptr; }
[[gnu::weak]] bool KOzaSdkManager::DestroyKOzaDeformer(KOzaDeformer*) { return false; }

[[gnu::weak]] void KOzaNode::LeaveCharacters() {}

} // namespace ozaplugins_200602
