/*
 * Keeps a scene together: the register of its nodes and constraints, a camera switcher, settings,
 * and lists of poses, character poses, control-set plugs and take infos. Clear empties a scene
 * without replacing it: children and generic nodes go first, then RenewNode resets the root and
 * the switcher in place, then DestroyDescription empties the lists. Disconnecting or destroying
 * can reach listeners that destroy more, so many steps look again at a reference or a watch before
 * going on. Poses belong to the manager and are only listed here, while character poses and
 * control-set plugs are the scene's own.
 */
#include "ozafilesdk/scene/kozascene.h"

#include "ozafilesdk/attributes/kozacameraswitcher.h"
#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/constraints/kozaconstraintaim.h"
#include "ozafilesdk/constraints/kozaconstraintposition.h"
#include "ozafilesdk/constraints/kozaconstraintsinglechainik.h"
#include "ozafilesdk/constraints/kozacontrolset.h"
#include "ozafilesdk/nodes/kozagenericnode.h"
#include "ozafilesdk/nodes/kozareference.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozacharacterpose.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"
#include "ozafilesdk/scene/kozagloballightsettings.h"
#include "ozafilesdk/scene/kozaglobaltimesettings.h"
#include "ozafilesdk/scene/kozapose.h"
#include "ozafilesdk/scene/kozasceneconnections.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

// What the manager does with scenes and scene infos.

KOzaScene* KOzaSdkManager::AllocateKOzaScene() { return new KOzaScene(*this); }
KOzaScene* KOzaSdkManager::CreateKOzaScene() { return Keep(eScenes, AllocateKOzaScene()); }
KOzaScene* KOzaSdkManager::GetKOzaScene(int index) const { return GetKept<KOzaScene>(eScenes, index); }

// The pointer is looked up in the manager's list before it is dereferenced, so null or an unknown
// scene never reaches IsHeld. A held scene only gets a note of what to do afterwards; the answer
// is then true although it still exists.
bool KOzaSdkManager::DestroyKOzaScene(KOzaScene* scene, bool recursive) {
    const bool isKnown = mLists[eScenes].Contains(scene);
    if (isKnown && scene->IsHeld()) {
        scene->mAfterHold = recursive ? KOzaScene::eDestroyWithNodes : KOzaScene::eDestroy;
        return true;
    }
    // A camera of the scene takes along what somebody put below it, be it the root.
    const KOzaReference<KOzaNode> root = isKnown ? scene->GetRootNode() : nullptr;
    // The scene goes first and its root second. A root that has already gone along with the scene
    // counts as success.
    return Destroy(eScenes, scene) && (!recursive || !root || DestroyKOzaNode(root, true));
}

KOzaSceneInfo* KOzaSdkManager::AllocateKOzaSceneInfo() { return new KOzaSceneInfo; }
KOzaSceneInfo* KOzaSdkManager::CreateKOzaSceneInfo() { return Keep(eSceneInfos, AllocateKOzaSceneInfo()); }
bool KOzaSdkManager::DestroyKOzaSceneInfo(KOzaSceneInfo* info) { return Destroy(eSceneInfos, info); }

namespace {

constexpr const char* kMessages[] = {"Take error."};
constexpr const char* kRootName = "RootNode";
constexpr const char* kCameraSwitcherName = "Camera Switcher";

// Destruct has to run while the object still exists, so it comes before delete. Null is let
// through, so callers can pass on what a list gives them.
template <typename T> void DestroyOwned(T* object) {
    if (!object)
        return;
    object->Destruct();
    delete object;
}

} // namespace

// Life.

KOzaScene::KOzaScene(KOzaSdkManager& manager)
    : mManager(manager), mEntity(new KOzaEntity(manager)),
      mCameraSwitcher(manager.CreateKOzaNode(kCameraSwitcherName)),
      mLightSettings(new KOzaGlobalLightSettings),
      mCameraSettings(new KOzaGlobalCameraSettings(manager, *this)),
      mTimeSettings(new KOzaGlobalTimeSettings), mError(kMessages, std::size(kMessages)) {
    // Without a switcher node the scene lives on with none. HideCameraSwitcher dereferences it
    // unchecked and must not be reached then.
    if (!mCameraSwitcher)
        return;
    mCameraSwitcher->SetNodeAttribute(manager.CreateKOzaCameraSwitcher());
    HideCameraSwitcher();
}

// The hierarchy is not asked to go here; DestroyKOzaScene destroys the root afterwards when it is
// called recursively.
KOzaScene::~KOzaScene() {
    delete mEntity;
    if (mCameraSwitcher)
        mManager.DestroyKOzaNode(mCameraSwitcher, true);
    DestroyDescription();
    delete mTimeSettings;
    delete mCameraSettings;
    delete mLightSettings;
}

void KOzaScene::Clear() {
    // From the last child on, so that none of them moves up. Whoever hears of it may destroy nodes himself.
    const KOzaReference<KOzaNode> root = GetRootNode();
    // With three children i runs 2, 1, 0; without a root it starts at -1 and nothing happens. The
    // root is tested again on each turn because a listener may have ended it meanwhile.
    for (int i = root ? root->GetChildCount() - 1 : -1; root && i >= 0; --i) {
        const KOzaReference<KOzaNode> child = root->GetChild(i);
        root->RemoveChild(child);
        if (child)
            mManager.DestroyKOzaNode(child, true);
    }
    // Leaving the entity shortens the register, so this loop also counts down.
    for (int i = GetGenericNodeCount() - 1; i >= 0; --i) {
        KOzaGenericNode* node = GetGenericNode(i);
        if (!node)
            continue;
        node->SetEntity(nullptr);
        mManager.DestroyKOzaGenericNode(node);
    }

    // The root of a new scene shows nothing itself.
    if (KOzaNodeAttribute* attribute = root ? root->SetNodeAttribute(nullptr) : nullptr)
        mManager.DestroyKOzaNodeAttribute(attribute);
    // A surviving root is reset in place, so pointers to it stay valid. One that was lost in the
    // steps above is replaced by a new node in the same entity.
    if (root)
        RenewNode(*root, kRootName);
    else if (KOzaNode* newRoot = mManager.CreateKOzaNode(kRootName))
        newRoot->SetEntity(mEntity, true);
    ResetCameraSwitcher();

    DestroyDescription();
    mCurrentTakeName.Empty();
    mLightSettings->RestoreDefaultSettings();
    mCameraSettings->RestoreDefaultSettings();
    mTimeSettings->RestoreDefaultSettings();
}

/// Disconnects a node from what it looks at and uses: materials, or the picture behind a camera.
static void LetGoOfUsed(KOzaNodeProperties& properties) {
    // The watch must exist before the first disconnection, since each one may end the owner of
    // these properties.
    const KPlugWatch watch(&properties);
    properties.LookAtProperty.Clear();
    if (watch.IsAlive())
        properties.UpVectorProperty.Clear();
    if (!watch.IsAlive())
        return;
    // Sources that belong to a node stay connected; only the others are let go.
    for (KOzaPropertyHandler* used : properties.GetSourcesFromLast<KOzaPropertyHandler>()) {
        if (!GetKOzaObjectOf<KOzaNode>(used))
            properties.DisconnectSrc(used);
    }
}

// Resets a node by assigning a fresh one to it, so its address stays the same. The fresh node
// serves only as a pattern and is destroyed at the end, even if the node itself did not survive;
// the manager is fetched first for that reason.
void KOzaScene::RenewNode(KOzaNode& node, const char* name) {
    KOzaSdkManager& manager = node.GetSdkManager();
    KOzaNode* newNode = manager.CreateKOzaNode(name);
    if (!newNode)
        return;

    // Whoever hears of a step may destroy the node.
    KOzaNodeProperties& properties = *node.GetPropertyHandler();
    const KPlugWatch watch(&properties);
    LetGoOfUsed(properties);

    // What was added to its properties stands behind those that every node has.
    const int count = newNode->GetPropertyHandler()->GetPropertyCount();
    // If a fresh node has 40 properties and this one 42, those at 41 and 40 are destroyed and the
    // loop stops at 39. Going down keeps the remaining indices right.
    for (int i = watch.IsAlive() ? properties.GetPropertyCount() - 1 : -1; watch.IsAlive() && i >= count; --i)
        properties.PropertyDestroy(properties.GetProperty(i));

    // Attached anew, the attribute has no keys from before.
    KOzaNodeAttribute* attribute = watch.IsAlive() ? node.SetNodeAttribute(nullptr) : nullptr;
    if (watch.IsAlive())
        node = *newNode;
    if (watch.IsAlive())
        node.SetNodeAttribute(attribute);
    manager.DestroyKOzaNode(newNode, true);
}

/// Everything that the scene owns or lists apart from its hierarchy and its settings.
void KOzaScene::DestroyDescription() {
    if (mSceneInfo)
        mManager.DestroyKOzaSceneInfo(mSceneInfo);
    // Each object leaves its list before it is destroyed, so the list never holds a dead one.
    while (mControlSetPlugs.GetCount() > 0)
        DestroyOwned(mControlSetPlugs.RemoveLast());
    while (mCharacterPoses.GetCount() > 0)
        DestroyOwned(mCharacterPoses.RemoveLast());
    // Poses are only taken off the list and live on in the manager. The index is valid each time,
    // so every turn shortens the list.
    while (mPoses.GetCount() > 0)
        RemovePose(mPoses.GetCount() - 1);
    DeleteAndClear(mTakeInfos);
    mTakeInfosByName.Clear();
    mHasGivenTakeInfo = false;
}

// The camera switcher.

void KOzaScene::HideCameraSwitcher() {
    // Callers must have made sure that there is a switcher.
    mCameraSwitcher->SetShadingMode(KOzaNode::eShadingWireframe);
    mCameraSwitcher->SetVisibility(false);
}

void KOzaScene::ResetCameraSwitcher() {
    if (!mCameraSwitcher)
        return;
    // Whoever hears of a change may destroy it.
    RenewNode(*mCameraSwitcher, kCameraSwitcherName);
    // RenewNode puts the same attribute back on the node, so its camera names and default index
    // still have to be reset here.
    if (KOzaCameraSwitcher* switcher = mCameraSwitcher ? mCameraSwitcher->GetCameraSwitcher() : nullptr) {
        switcher->ClearCameraNames();
        switcher->SetDefaultCameraIndex(0);
    }
    if (mCameraSwitcher)
        HideCameraSwitcher();
}

void KOzaScene::ReplaceCameraSwitcher(KOzaNode* node) {
    if (!node || node == mCameraSwitcher)
        return;
    // The old one takes along what stands below it, be it the new one.
    KOzaNode* old = mCameraSwitcher;
    // The new node is stored before the old one goes. Stored afterwards, a node destroyed along
    // with the old one would be kept as a dead pointer.
    mCameraSwitcher = node;
    if (old)
        mManager.DestroyKOzaNode(old, true);
}

// What the register lists.

void KOzaScene::FillNodeArray(KArrayTemplate<KOzaNode*>& nodes) {
    // The caller's array loses what it had and gets a copy of the list; later changes to the
    // register do not show in it.
    nodes.Clear();
    for (int i = 0; i < mEntity->GetNodeCount(); ++i)
        nodes.Add(mEntity->GetNode(i));
}

void KOzaScene::FillMaterialArray(KArrayTemplate<KOzaMaterial*>& materials) {
    materials.Clear();
    for (int i = 0; i < mEntity->GetMaterialCount(); ++i)
        materials.Add(mEntity->GetMaterial(i));
}

void KOzaScene::FillTextureArray(KArrayTemplate<KOzaTexture*>& textures) {
    textures.Clear();
    for (int i = 0; i < mEntity->GetTextureCount(); ++i)
        textures.Add(mEntity->GetTexture(i));
}

bool KOzaScene::AddGenericNode(KOzaGenericNode* node) { return node && node->SetEntity(mEntity); }
bool KOzaScene::RemoveGenericNode(KOzaGenericNode* node) { return node && node->SetEntity(nullptr); }

// The type asked for and the cast come from the same argument, so they cannot disagree. Rotate
// with Rotation, for example, gives GetConstraintRotate, which asks for eConstraintRotation and
// returns a KOzaConstraintRotation.
#define K_TYPED_CONSTRAINT(Name, Class)                                                                      \
    KOzaConstraint##Class* KOzaScene::GetConstraint##Name(int index) {                                       \
        return static_cast<KOzaConstraint##Class*>(mEntity->GetConstraint(index, eConstraint##Class));       \
    }

K_TYPED_CONSTRAINT(Position, Position)
K_TYPED_CONSTRAINT(Rotate, Rotation)
K_TYPED_CONSTRAINT(Scale, Scale)
K_TYPED_CONSTRAINT(SingleChainIK, SingleChainIK)
K_TYPED_CONSTRAINT(Aim, Aim)

// Characters, control-set plugs and character poses.

KOzaCharacter* KOzaScene::GetCharacter(int index) {
    return static_cast<KOzaCharacter*>(mEntity->GetConstraint(index, eConstraintCharacter));
}

// The answer is the last index: with two characters before, the count is now 3 and the new one is
// at 2.
int KOzaScene::CreateCharacter(const char* name) {
    auto* character = new KOzaCharacter(mManager, KOzaSdkManager::PrefixName("Constraint::", name));
    mManager.AdoptConnected(*character);
    mEntity->AddConstraint(character);
    return GetCharacterCount() - 1;
}

void KOzaScene::DestroyCharacter(int index) {
    KOzaCharacter* character = GetCharacter(index);
    if (!character)
        return;
    // Whoever hears that it leaves may end it, and the scene.
    KOzaSdkManager& manager = mManager;
    // The manager was copied to a local because the member cannot be read once the scene is gone.
    // The watch prevents destroying a character that ended when it left the register.
    KPlugWatch watch(character->GetPropertyHandler());
    mEntity->RemoveConstraint(character);
    if (watch.IsAlive())
        manager.DestroyKOzaConstraint(character);
}

// The scene owns the plug: it is not handed to a manager list, and DestroyOwned deletes it.
int KOzaScene::CreateControlSetPlug(const char* name) {
    return mControlSetPlugs.Add(
        new KOzaControlSetPlug(mManager, KOzaSdkManager::PrefixName("ControlSetPlug::", name)));
}
void KOzaScene::DestroyControlSetPlug(int index) { DestroyOwned(mControlSetPlugs.RemoveAt(index)); }

// The name gets the same prefix as that of a KOzaPose, but the object goes into a list of its own
// and does not count among the poses.
int KOzaScene::CreateCharacterPose(const char* name) {
    return mCharacterPoses.Add(new KOzaCharacterPose(mManager, KOzaSdkManager::PrefixName("Pose::", name)));
}
void KOzaScene::DestroyCharacterPose(int index) { DestroyOwned(mCharacterPoses.RemoveAt(index)); }

// Poses.

bool KOzaScene::AddPose(KOzaPose* pose) {
    // The pose must know its referrer before it is listed, or its end would leave a dead pointer
    // here. If the list then refuses it, the referrer is taken back. A null pose takes a place
    // without either.
    if (pose && !pose->AddReferrer(this))
        return false;
    if (mPoses.Add(pose) < 0) {
        if (pose)
            pose->RemoveReferrer(this);
        return false;
    }
    // Going from 0 to 1 makes a bind pose binding for others. Listed twice it has 2, so one
    // removal leaves it binding.
    if (pose)
        pose->SetSceneCount(pose->mSceneCount + 1);
    return true;
}

bool KOzaScene::RemovePose(int index) {
    if (!mPoses.ValidateIndex(index))
        return false;
    // Undoes one AddPose: one referrer and one count. An empty place is removed too and answers
    // true.
    if (KOzaPose* pose = mPoses.RemoveAt(index)) {
        pose->RemoveReferrer(this);
        pose->SetSceneCount(pose->mSceneCount - 1);
    }
    return true;
}

// The pose is ending, so neither its referrers nor its count are touched. It may be listed more
// than once, and counting down skips none: with places 1 and 2, removing 2 first leaves 1 where it
// was.
void KOzaScene::ObjectDestroyed(KOzaManaged& pose) {
    for (int i = mPoses.GetCount() - 1; i >= 0; --i) {
        if (mPoses[i] == &pose)
            mPoses.RemoveAt(i);
    }
}

// Connections.

#define K_CONNECTION_OPERATION(Name)                                                                         \
    void KOzaScene::Name() { ozaplugins_200602::Name(*this); }

// The macro spells out the namespace because the bare name would find the member itself instead of
// the free function.
K_CONNECTION_OPERATION(ConnectMaterials)
K_CONNECTION_OPERATION(ConnectTextures)
K_CONNECTION_OPERATION(ConnectVideos)
K_CONNECTION_OPERATION(BuildMaterialLayersDirectArray)
K_CONNECTION_OPERATION(BuildTextureLayersDirectArray)
K_CONNECTION_OPERATION(BuildKOzaLinkFromKOzaDeformer)
K_CONNECTION_OPERATION(BuildKOzaDeformerFromKOzaLink)
K_CONNECTION_OPERATION(RemoveKOzaDeformers)

void KOzaScene::FixInheritType(KOzaNode* node) { ozaplugins_200602::FixInheritType(node); }

} // namespace ozaplugins_200602
