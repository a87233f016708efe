#pragma once

#include "ozafilesdk/constraints/kozacharacternodes.h"
#include "ozafilesdk/constraints/kozacharacterproperties.h"
#include "ozafilesdk/constraints/kozaconstraint.h"
#include "ozafilesdk/constraints/kozacontrolset.h"
#include "ozafilesdk/constraints/kozafilterset.h"

#include <functional>
#include <memory>

namespace ozaplugins_200602 {

/// What a character says about one body part. Angles are in degrees.
struct KOzaCharacterLink {
    K_SDK_ALLOCATED

    KOzaNode* mNode = nullptr;
    /// The name of the node that is expected, kept also without node.
    KString mTemplateName{};
    KOzaVector4 mTranslationOffset{0, 0, 0, 1};
    KOzaVector4 mRotationOffset{0, 0, 0, 1};
    KOzaVector4 mScalingOffset{1, 1, 1, 1};
    KOzaVector4 mParentRotationOffset{0, 0, 0, 1};

    /// Whether files store what follows.
    bool mHasRotationSpace = false;
    KOzaLimits mRotationLimits{};
    KOzaVector4 mPreRotation{0, 0, 0, 1};
    KOzaVector4 mPostRotation{0, 0, 0, 1};
    int mRotationOrder = 0;
    double mAxisLength = 1.0;
};

/// What moves a character.
enum ECharacterInputType : int {
    eCharacterInputActor = 0,
    eCharacterInputCharacter = 1,
    eCharacterInputControlSet = 2,
    eCharacterInputNone = 4,
};

/// The rig of a character for the host's solver: which node plays which body part, a control rig, and the
/// solver's parameters.
///
/// A scene makes and destroys characters. Nodes know in which slots of a character they stand, and leave them
/// when they die. Each body part with a name also has a list in the property handler, which files store:
/// connecting a node to the list puts it into the slot, and the other way round.
class KOzaCharacter : public KOzaConstraint {
public:
    /// The name is taken as it is; the scene passes it with its prefix.
    KOzaCharacter(KOzaSdkManager& manager, const char* name);
    ~KOzaCharacter() override;

    /// Copies names, takes, properties, input, links, filter set and control set. The copy refers to the same
    /// nodes. What is empty in the source stays as it is; so do the locks of the control set and its use of
    /// axes.
    KOzaCharacter& operator=(const KOzaCharacter& source);

    /// Takes all nodes out of the character and its control set, and clears the names. Input, filter set and
    /// properties stay.
    void Reset();
    void Destruct() override { mProperties->Destruct(); }

    EConstraintType GetConstraintType() const override { return eConstraintCharacter; }
    ENameSpace GetNameSpace() const override { return eCharacterNameSpace; }
    KString GetTypeName() override { return "Character"; }
    KStringList GetTypeFlags() override;
    KOzaCharacterProperties* GetPropertyHandler() override { return mProperties; }
    static int GetClassID() { return KOzaCharacterProperties::ClassId; }

    // The body parts.

    /// With updateProperty, the node is also the only one in the part's list: so call it, unless you are the
    /// list. False for a part that does not exist.
    bool SetCharacterLink(ECharacterNodeId id, const KOzaCharacterLink& link, bool updateProperty = true);
    /// False for a part without node and template name. The link may be null.
    bool GetCharacterLink(ECharacterNodeId id, KOzaCharacterLink* link) const;

    /// The nodes of all body parts and of the control set; one that stands in several slots comes as often.
    KArrayTemplate<KOzaNode*> GetNodes() const;

    KOzaControlSet& GetControlSet() { return mControlSet; }
    const KOzaControlSet& GetControlSet() const { return mControlSet; }
    /// Whoever fills it as a whole brings the properties into line, and the other way round: see
    /// KOzaCharacterProperties.
    KOzaFilterSet& GetFilterSet() { return mFilterSet; }
    const KOzaFilterSet& GetFilterSet() const { return mFilterSet; }

    // The input. An object of another kind than the type says is ignored, and so is the character itself.
    // There is no class of actors.

    /// A control-set plug is filled before it comes here: it replaces the character's control set, which
    /// later changes of the plug do not reach.
    void SetInput(ECharacterInputType type, KOzaObject* object);
    ECharacterInputType GetInputType() const;
    KOzaObject* GetInputObject() const;
    /// The plug that holds the control set for files, whether or not it is the input. Null when there is
    /// none: a writer makes it.
    KOzaControlSetPlug* GetControlSetPlug() const;

    /// For KOzaNode: takes a node that dies out of the slot that it has noted; the slot's other fields stay.
    void ReleaseNode(int kind, int index, int subIndex);

    /// Copies input, links, filter set, properties and control set of a character in another scene. The
    /// function gives the node that takes the place of another, or null; parts without one stay as they are.
    void CopyRigFrom(const KOzaCharacter& source, const std::function<KOzaNode*(KOzaNode*)>& getCopy);

    // The names of body parts, which files store. An index outside a group answers 0 or null, -1 for a body
    // part. What is not found answers false and changes nothing.

    static int GetCharacterGroupCount(ECharacterGroupId group);
    static ECharacterNodeId GetCharacterGroupElementByIndex(ECharacterGroupId group, int index);
    static const char* GetCharacterGroupNameByIndex(ECharacterGroupId group, int index);
    /// The solver's version that brought the body part: 4000 or 4500.
    static int GetCharacterGroupVersionByIndex(ECharacterGroupId group, int index);
    /// With upToGroup, later groups than the given one are not searched.
    static bool FindCharacterGroupIndexByName(const char* name, bool upToGroup, ECharacterGroupId& group,
                                              int& index);
    static bool GetCharacterGroupIndexByElement(ECharacterNodeId id, ECharacterGroupId& group, int& index);

    // These also know the reference, which is in no group.

    static bool GetCharacterNodeNameFromNodeId(ECharacterNodeId id, const char*& name);
    static bool GetCharacterGroupVersionByElement(ECharacterNodeId id, int& version);
    static bool GetCharacterNodeIdFromNodeName(const char* name, ECharacterNodeId& id);

    // Which properties show a parameter of the filter set.

    /// Either property may be missing, and is null then; the component is that of a vector.
    bool GetPropertyNameAndModeNameAndIndexFromFilterSetName(const char*& propertyName, const char*& modeName,
                                                             int& component, const char* filterSetName) const;
    /// Null and false when the property shows no parameter.
    bool GetFilterSetNameFromPropertyNameOrModeAndIndex(const char*& filterSetName, const char* name,
                                                        int component) const;

private:
    friend class KOzaCharacterProperties;

    KOzaCharacterLink& GetOrCreateLink(ECharacterNodeId id);
    /// Only changes the node of a part.
    void SetLinkNode(ECharacterNodeId id, KOzaNode* node);
    KOzaNode* GetLinkNode(ECharacterNodeId id) const { return mLinks[id] ? mLinks[id]->mNode : nullptr; }

    // The property handler's constructor reads the filter set.
    KOzaControlSet mControlSet;
    KOzaFilterSet mFilterSet;
    /// By body part; made with the first change.
    std::unique_ptr<KOzaCharacterLink> mLinks[kCharacterNodeCount];
    KOzaCharacterProperties* mProperties;
};

} // namespace ozaplugins_200602
