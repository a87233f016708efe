#pragma once

#include "kobject/kpropertytable.h"
#include "ozafilesdk/constraints/kozacharacternodes.h"
#include "ozafilesdk/constraints/kozaslotlist.h"

#include <functional>
#include <memory>

namespace ozaplugins_200602 {

class KOzaCharacter;
class KOzaControlSetPlug;

/// The node that controls a body part, and the name of the node that is expected there.
struct KOzaControlSetLink {
    K_SDK_ALLOCATED

    KOzaNode* mNode = nullptr;
    KString mTemplateName{};
};

/// A handle of the solver. The candidate flags are those that it gets when it is next used.
struct KOzaEffector {
    KOzaNode* mNode = nullptr;
    bool mShow = true;
    bool mTranslationActive = false;
    bool mRotationActive = false;
    bool mCandidateTranslationActive = false;
    bool mCandidateRotationActive = false;
};

/// The solver's handles, from 0 to 43. KOzaControlSet gives their names.
enum EEffectorNodeId : int {};
inline constexpr int kEffectorNodeCount = 44;

/// Which of an effector's nodes: 0 stands for the effector itself, 1 to 14 for the auxiliary ones.
enum EEffectorSetId : int {};
inline constexpr int kEffectorSetCount = 14;

/// The control rig of a character, which owns it: a node for each body part and for each handle of the
/// solver.
///
/// Nodes know in which slots they stand, and leave them when they die. Old files store the rig itself; for
/// new ones a scene has a plug that is filled from it.
class KOzaControlSet {
public:
    /// A number that files keep: 0 without control rig.
    enum EType : int {};

    explicit KOzaControlSet(KOzaCharacter& owner);
    ~KOzaControlSet() { Reset(); }
    KOzaControlSet(const KOzaControlSet&) = delete;
    KOzaControlSet& operator=(const KOzaControlSet&) = delete;

    /// Takes all nodes out. What only has a template name keeps it, and the use of axes stays as it is.
    void Reset();

    void SetType(EType type) { mType = type; }
    EType GetType() const { return mType; }
    void SetUseAxis(bool use) { mUseAxis = use; }
    bool GetUseAxis() const { return mUseAxis; }
    void SetLockTransform(bool lock) { mLockTransform = lock; }
    bool GetLockTransform() const { return mLockTransform; }
    void SetLock3DPick(bool lock) { mLock3DPick = lock; }
    bool GetLock3DPick() const { return mLock3DPick; }

    // The slots. Setting answers false for a slot that does not exist, getting also for an empty one. What
    // is got may go to null.

    bool SetControlSetLink(ECharacterNodeId id, const KOzaControlSetLink& link);
    bool GetControlSetLink(ECharacterNodeId id, KOzaControlSetLink* link) const;
    /// Without node, the flags get their plain defaults.
    bool SetEffector(EEffectorNodeId id, const KOzaEffector& effector);
    bool GetEffector(EEffectorNodeId id, KOzaEffector* effector) const;
    bool SetEffectorAux(EEffectorNodeId id, KOzaNode* node, EEffectorSetId set);
    bool GetEffectorAux(EEffectorNodeId id, KOzaNode** node, EEffectorSetId set) const;

    /// Null for an effector that does not exist.
    static const char* GetEffectorNodeName(EEffectorNodeId id);
    /// -1 for an unknown name.
    static EEffectorNodeId GetEffectorNodeId(const char* name);

    // The plug holds type, use of axes and nodes; locks, flags and template names have no place there. An
    // effector's nodes are stored without gaps: one that stands behind an empty set comes back in that set.

    void ToPlug(KOzaControlSetPlug& plug) const;
    void FromPlug(KOzaControlSetPlug& plug);
    /// Whether the plug holds all that ToPlug would write.
    bool IsInPlug(KOzaControlSetPlug& plug) const;
    /// Reads the plug unless it says nothing new, so that what has no place there is kept.
    void UpdateFromPlug(KOzaControlSetPlug& plug) {
        if (!IsInPlug(plug))
            FromPlug(plug);
    }
    /// Whether there is neither a type nor a node, so nothing that a plug could hold.
    bool IsEmpty() const { return mType == 0 && GetNodes().GetCount() == 0; }
    /// Those of all slots; one that stands in several comes as often.
    KArrayTemplate<KOzaNode*> GetNodes() const;

private:
    friend class KOzaCharacter;

    /// In which kind of slot a node stands; see KOzaNode::AddCharacterLink.
    enum ESlotKind : int { eLinkSlot = 1, eEffectorSlot = 2, eAuxiliarySlot = 3 };

    /// Copies type, links and effectors with the auxiliary ones. The function gives the node that takes
    /// the place of another; null leaves effectors as they are.
    void CopyFrom(const KOzaControlSet& source, const std::function<KOzaNode*(KOzaNode*)>& getCopy);
    /// Empties the slot of a node that dies; its other fields stay.
    void ReleaseNode(int kind, int index, int subIndex);
    void SetNode(KOzaNode*& slot, KOzaNode* node, ESlotKind kind, int index, int subIndex = 0);
    void SetDefaultEffectorFlags();
    KArrayTemplate<KOzaNode*> GetLinkNodes(int id) const;
    KArrayTemplate<KOzaNode*> GetEffectorNodes(int id) const;

    KOzaCharacter& mOwner;
    EType mType{};
    bool mUseAxis = true;
    bool mLockTransform = false;
    bool mLock3DPick = false;
    /// By body part; null for an empty one.
    std::unique_ptr<KOzaControlSetLink> mLinks[kCharacterNodeCount];
    KOzaEffector mEffectors[kEffectorNodeCount];
    KOzaNode* mEffectorAux[kEffectorNodeCount][kEffectorSetCount] = {};
};

/// The property handler of a control-set plug, with a list for each body part that has a name and for each
/// effector.
class KOzaControlSetPlugProperties : public KOzaAnimatedHandler {
    K_DECLARE_CLASS(KOzaControlSetPlugProperties, KOzaAnimatedHandler)
public:
    explicit KOzaControlSetPlugProperties(KOzaControlSetPlug& owner);

    KOzaControlSetPlug* GetKOzaControlSetPlug();

    K_DECLARE_PROPERTY(KOzaControlSet::EType, ControlSetType)
    K_DECLARE_PROPERTY(bool, UseAxis)
    /// The values have no texts.
    const char* ControlSetTypeAsString(KOzaControlSet::EType) { return nullptr; }

private:
    friend class KOzaControlSet;

    /// By body part; those without name are not declared.
    KOzaSlotList mLinks[kCharacterNodeCount];
    KOzaSlotList mEffectors[kEffectorNodeCount];
};

/// A control set as an object of a scene, which makes and destroys it. Connecting it to a character fills the
/// character's control set.
class KOzaControlSetPlug : public KOzaTakeNodeContainer {
public:
    /// The name is taken as it is; the scene passes it with its prefix.
    KOzaControlSetPlug(KOzaSdkManager& manager, const char* name);
    ~KOzaControlSetPlug() override { mProperties->Destroy(); }
    KOzaControlSetPlug& operator=(const KOzaControlSetPlug&) = delete;

    void Destruct() override { mProperties->Destruct(); }

    ENameSpace GetNameSpace() const override { return eControlSetPlugNameSpace; }
    KString GetTypeName() override { return "ControlSetPlug"; }
    KStringList GetTypeFlags() override;
    KOzaControlSetPlugProperties* GetPropertyHandler() override { return mProperties; }
    void AddChannels(KOzaTakeNode* takeNode) override { CreateChannelsOfHandler(takeNode); }
    static int GetClassID() { return KOzaControlSetPlugProperties::ClassId; }

    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

private:
    KOzaControlSetPlugProperties* mProperties;
    KError mError;
};

} // namespace ozaplugins_200602
