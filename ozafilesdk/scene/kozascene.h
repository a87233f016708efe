#pragma once

#include "kbaselib/knamemap.h"
#include "ozafilesdk/nodes/kozaentity.h"
#include "ozafilesdk/nodes/kozareference.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozasceneinfo.h"
#include "ozafilesdk/scene/kozatakeinfo.h"

namespace ozaplugins_200602 {

class KOzaCharacter;
class KOzaCharacterPose;
class KOzaConstraintAim;
class KOzaConstraintPosition;
class KOzaConstraintRotation;
class KOzaConstraintScale;
class KOzaConstraintSingleChainIK;
class KOzaControlSetPlug;
class KOzaGlobalCameraSettings;
class KOzaGlobalLightSettings;
class KOzaGlobalTimeSettings;
class KOzaPose;

/// What a reader fills and a writer walks: a hierarchy of nodes below one root, all that these use, poses,
/// takes and settings.
///
///     KOzaScene* scene = manager->CreateKOzaScene();
///     scene->GetRootNode()->AddChild(manager->CreateKOzaNode("Arm"));
///     scene->CreateTake("Walk");
///     scene->SetCurrentTake("Walk");
///
/// Lengths are in centimetres, angles in degrees, and Y is up.
///
/// The manager makes and destroys scenes, and owns the objects in them. The scene itself owns its settings,
/// its take infos, control-set plugs and character poses.
class KOzaScene : public KOzaManaged, private IKOzaReferrer {
public:
    explicit KOzaScene(KOzaSdkManager& manager);
    ~KOzaScene() override;
    KOzaScene(const KOzaScene&) = delete;
    KOzaScene& operator=(const KOzaScene&) = delete;

    /// Destroys the nodes below the root, generic nodes, control-set plugs, character poses and the scene
    /// info, and restores all settings; the root and the cameras become like new ones. Poses stay with the
    /// manager, and materials, textures, clips, deformers and constraints in the scene.
    void Clear();

    // The hierarchy. What the nodes use, the scene's register lists.

    KOzaNode* GetRootNode() const { return mEntity->GetRootNode(); }
    KOzaEntity* GetEntity() const { return mEntity; }
    KOzaSdkManager& GetSdkManager() const { return mManager; }

    /// The hidden node outside the hierarchy that tells which camera shows the scene.
    KOzaNode* GetCameraSwitcher() const { return mCameraSwitcher; }
    /// Destroys the old one. Null is ignored.
    void ReplaceCameraSwitcher(KOzaNode* node);

    // These clear the array first.

    void FillNodeArray(KArrayTemplate<KOzaNode*>& nodes);
    void FillMaterialArray(KArrayTemplate<KOzaMaterial*>& materials);
    void FillTextureArray(KArrayTemplate<KOzaTexture*>& textures);
    void FillPoseArray(KArrayTemplate<KOzaPose*>& poses) { poses = mPoses; }

    bool AddGenericNode(KOzaGenericNode* node);
    bool RemoveGenericNode(KOzaGenericNode* node);
    int GetGenericNodeCount() const { return mEntity->GetGenericNodeCount(); }
    KOzaGenericNode* GetGenericNode(int index) { return mEntity->GetGenericNode(index); }

    bool AddDeformer(KOzaDeformer* deformer) { return mEntity->AddDeformer(deformer); }
    bool RemoveDeformer(KOzaDeformer* deformer) { return mEntity->RemoveDeformer(deformer); }
    int GetDeformerCount(EOzaDeformerType type = eDeformerAny) { return mEntity->GetDeformerCount(type); }
    KOzaDeformer* GetDeformer(int index, EOzaDeformerType type = eDeformerAny) {
        return mEntity->GetDeformer(index, type);
    }
    KOzaDeformer* GetDeformer(const char* name) { return mEntity->GetDeformer(name); }

    bool AddConstraint(KOzaConstraint* constraint) { return mEntity->AddConstraint(constraint); }
    int GetConstraintCount() { return mEntity->GetConstraintCount(); }
    int GetConstraintCount(EOzaConstraintType type) { return mEntity->GetConstraintCount(type); }
    KOzaConstraint* GetConstraint(int index) { return mEntity->GetConstraint(index); }
    // The index counts the constraints of the kind.
    KOzaConstraintPosition* GetConstraintPosition(int index);
    KOzaConstraintRotation* GetConstraintRotate(int index);
    KOzaConstraintScale* GetConstraintScale(int index);
    KOzaConstraintSingleChainIK* GetConstraintSingleChainIK(int index);
    KOzaConstraintAim* GetConstraintAim(int index);
    KOzaCharacter* GetConstraintCharacter(int index) { return GetCharacter(index); }

    /// Whether no other object of the kind, nor a generic node, has that name.
    bool ValidateNewName(KOzaObject& object, const char* name) {
        return mEntity->ValidateNewName(object, name);
    }

    // Characters, control-set plugs and character poses. Creating answers the index, by which they are found
    // and destroyed; those behind move up. An index that does not exist gives null, or changes nothing.

    int GetCharacterCount() { return mEntity->GetConstraintCount(eConstraintCharacter); }
    KOzaCharacter* GetCharacter(int index);
    int CreateCharacter(const char* name);
    void DestroyCharacter(int index);

    int GetControlSetPlugCount() const { return mControlSetPlugs.GetCount(); }
    KOzaControlSetPlug* GetControlSetPlug(int index) const { return mControlSetPlugs[index]; }
    int CreateControlSetPlug(const char* name);
    void DestroyControlSetPlug(int index);

    int GetCharacterPoseCount() const { return mCharacterPoses.GetCount(); }
    KOzaCharacterPose* GetCharacterPose(int index) const { return mCharacterPoses[index]; }
    int CreateCharacterPose(const char* name);
    void DestroyCharacterPose(int index);

    // Bind and rest poses. The scene only lists them; one that is destroyed leaves the list.

    int GetPoseCount() const { return mPoses.GetCount(); }
    KOzaPose* GetPose(int index) const { return mPoses[index]; }
    /// A pose may be listed twice. False when no memory is left.
    bool AddPose(KOzaPose* pose);
    /// False when it is not there.
    bool RemovePose(KOzaPose* pose) { return RemovePose(mPoses.Find(pose)); }
    bool RemovePose(int index);

    // Takes. These act on everything in the scene that can be animated, the camera switcher first, and answer
    // whether all of it could follow. What can't does not hold up the rest; the error says what was asked.
    // What enters the scene later lacks its takes: keys set there go into the default take, which no file
    // keeps.

    bool CreateTake(const char* name);
    /// Its take info goes along.
    bool RemoveTake(const char* name);
    /// What lacks the take falls back to its default take.
    bool SetCurrentTake(const char* name);
    /// The name that was given last.
    const char* GetCurrentTakeName() const { return mCurrentTakeName; }

    /// The names of all takes, each once, "Default" first. The strings that were in the array are deleted,
    /// and the new ones are the caller's: DeleteAndClear(names).
    void FillTakeNameArray(KArrayTemplate<KString*>& names);
    /// Whether any object has a take of that name.
    bool FindTakeName(const KString& name);
    /// Whether something has keys in its default take, and nothing has another take that files would keep.
    bool IsAnimatedInDefaultTakeOnly() const;

    /// Keeps a copy, in place of that of the same name. False when no object has such a take.
    bool SetTakeInfo(const KOzaTakeInfo& info);
    /// Null when there is none.
    KOzaTakeInfo* GetTakeInfo(const KString& name);
    const KOzaTakeInfo* GetTakeInfo(const KString& name) const;

    // Description and settings.

    KOzaSceneInfo* GetSceneInfo() const { return mSceneInfo; }
    /// The scene destroys it in the end, but not the one before.
    void SetSceneInfo(KOzaSceneInfo* info) { mSceneInfo = info; }

    KOzaGlobalLightSettings& GetGlobalLightSettings() const { return *mLightSettings; }
    KOzaGlobalCameraSettings& GetGlobalCameraSettings() const { return *mCameraSettings; }
    KOzaGlobalTimeSettings& GetGlobalTimeSettings() const { return *mTimeSettings; }

    // Connections, which files tell in other ways than the scene. Readers call these when all objects are
    // there, and writers before they begin.

    /// Connects the materials and textures of layers to their nodes.
    void ConnectMaterials();
    void ConnectTextures();
    /// Gives textures, and lights that throw a picture, the clip of their file.
    void ConnectVideos();
    /// The other way round: fills layers with the materials and textures that are connected to their nodes.
    void BuildMaterialLayersDirectArray();
    void BuildTextureLayersDirectArray();

    /// A skin is a list of links in memory, and a tree of deformers in files. Deformers are made for one
    /// writing or reading, and removed afterwards.
    void BuildKOzaLinkFromKOzaDeformer();
    void BuildKOzaDeformerFromKOzaLink();
    void RemoveKOzaDeformers();

    /// Repairs how skeletons below a node inherit scaling, when they come from an old file.
    void FixInheritType(KOzaNode* node);

    /// Whether it is being read or written; see KOzaSceneHold.
    bool IsHeld() const { return mHoldCount > 0; }

    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

private:
    friend class KOzaGlobalCameraSettings;
    friend class KOzaSceneHold;
    friend class KOzaSdkManager;

    /// Makes a node that stays when the scene is cleared like a new one. It keeps its attribute and children.
    static void RenewNode(KOzaNode& node, const char* name);

    /// A pose has gone.
    void ObjectDestroyed(KOzaManaged& object) override;

    void DestroyDescription();
    void HideCameraSwitcher();
    void ResetCameraSwitcher();

    KArrayTemplate<KOzaTakeNodeContainer*> GetAnimatedObjects(bool withDeformers) const;
    template <typename Operation>
    bool ChangeTakes(const char* name, const char* message, Operation operation);
    void RemoveTakeInfo(const KString& name);

    KOzaSdkManager& mManager;
    KOzaEntity* mEntity;
    KOzaReference<KOzaNode> mCameraSwitcher;
    KArrayTemplate<KOzaControlSetPlug*> mControlSetPlugs;
    KArrayTemplate<KOzaCharacterPose*> mCharacterPoses;
    KArrayTemplate<KOzaPose*> mPoses;
    KString mCurrentTakeName;
    KArrayTemplate<KOzaTakeInfo*> mTakeInfos;
    ozaplugins_200602_KBaselib::KNameMap<KOzaTakeInfo> mTakeInfosByName{true};
    /// Whoever got one to change may have given it another name.
    bool mHasGivenTakeInfo = false;
    KOzaReference<KOzaSceneInfo> mSceneInfo;
    KOzaGlobalLightSettings* mLightSettings;
    KOzaGlobalCameraSettings* mCameraSettings;
    KOzaGlobalTimeSettings* mTimeSettings;
    KError mError;

    int mHoldCount = 0;
    /// What the manager was asked to do when the last hold ends.
    enum { eKeep, eDestroy, eDestroyWithNodes } mAfterHold = eKeep;
};

/// Keeps a scene while it is read or written. Whoever destroys it meanwhile is obeyed afterwards.
class KOzaSceneHold {
public:
    explicit KOzaSceneHold(KOzaScene& scene) : mScene(scene) { ++scene.mHoldCount; }
    ~KOzaSceneHold() {
        if (--mScene.mHoldCount == 0 && mScene.mAfterHold != KOzaScene::eKeep)
            mScene.mManager.DestroyKOzaScene(&mScene, mScene.mAfterHold == KOzaScene::eDestroyWithNodes);
    }
    KOzaSceneHold(const KOzaSceneHold&) = delete;
    KOzaSceneHold& operator=(const KOzaSceneHold&) = delete;

private:
    KOzaScene& mScene;
};

} // namespace ozaplugins_200602
