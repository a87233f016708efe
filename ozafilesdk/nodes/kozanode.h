#pragma once

#include "kbaselib/kxmatrix.h"
#include "ozafilesdk/nodes/kozanodeattribute.h"
#include "ozafilesdk/nodes/kozanodelimits.h"
#include "ozafilesdk/nodes/kozanodeproperties.h"
#include "ozafilesdk/nodes/kozatakenodecontainer.h"

namespace ozaplugins_200602 {

class KOzaCamera;
class KOzaCameraSwitcher;
class KOzaCharacter;
class KOzaEntity;
class KOzaGeometry;
class KOzaLight;
class KOzaMarker;
class KOzaMesh;
class KOzaNull;
class KOzaNurb;
class KOzaOpticalReference;
class KOzaPatch;
class KOzaSkeleton;

/// A node of the scene's hierarchy: a place with a name, animated in every take, that may carry an attribute
/// which says what stands there.
///
/// The manager makes and destroys nodes. A node belongs to the scene of its parent: what is added below a
/// node of a scene enters the scene with everything below it, and what is removed leaves it. Files nest nodes
/// 100,000 deep, so walk over trees with KOzaNodeWalk.
class KOzaNode : public KOzaTakeNodeContainer {
public:
    enum EShadingMode : int {
        eShadingUnset = 0,
        eShadingWireframe = 1,
        eShadingFlat = 2,
        eShadingHard = 3,
        eShadingTexture = 4,
        eShadingLight = 5,
    };
    enum EMultiTakeMode : int { eOneTake = 0, eManyTakes = 1 };
    enum ECullingType : int { eCullingOff = 0, eCullingOnCCW = 1, eCullingOnCW = 2 };

    /// Evaluation uses the source set; the destination set is the target of a pivot conversion.
    enum EPivotSet : int { eSourceSet = 0, eDestinationSet = 1 };
    /// Only the pivots of an active set are to be used.
    enum EPivotState : int { ePivotActive = 0, ePivotReference = 1 };

    KOzaNode(KOzaSdkManager& manager, const char* name);
    ~KOzaNode() override;

    /// Copies attribute, look-at target, display settings, pivots, limits, static properties and all takes.
    /// Parent, children and scene stay.
    KOzaNode& operator=(const KOzaNode& source);

    /// Pivots and limits become those of a new node.
    void Reset();
    void Destruct() override;

    // Hierarchy.

    /// Null for a root.
    KOzaNode* GetParent() const;
    /// Makes the node the last child, and takes it from its old parent. False, and no change, for null, and
    /// for a node that this one is or stands below (error 6).
    bool AddChild(KOzaNode* child);
    /// Answers the child.
    KOzaNode* RemoveChild(KOzaNode* child);
    /// With recursive, all nodes below this one.
    int GetChildCount(bool recursive = false) const;
    /// Null when out of range.
    KOzaNode* GetChild(int index) const;
    /// -1 for a node that is no child. Of many children, this costs no more than of few.
    int GetChildIndex(const KOzaNode* child) const;
    /// The first node of that name, whatever prefix the name has; with initial, by the name it first got. In
    /// a scene, names that few nodes have are found at once, and initial names by a walk over the tree.
    KOzaNode* FindChild(const char* name, bool recursive = true, bool initial = false) const;

    /// Names of children that a file lists before the nodes are known.
    int AddChildName(const char* name);
    const char* GetChildName(unsigned index) const;
    int GetChildNameCount() const { return mChildNames.GetCount(); }

    /// The register of the scene that the node belongs to; null outside any scene.
    KOzaEntity* GetEntity() const { return mEntity; }
    /// Moves the node and all below it into a scene's register, or out of its own with null; with makeRoot,
    /// it leaves its parent, becomes the root there and takes the place of everything else. False, and no
    /// change, when names clash (errors 1 to 4). A node that is there already stays as it is.
    bool SetEntity(KOzaEntity* entity, bool makeRoot);

    // Attribute.

    /// Attaches an attribute, and detaches the one before, which is returned and still exists. Null detaches.
    /// Null comes back when nothing changed. An attribute is on one node at a time: it leaves the one it was
    /// on, and its animation there.
    KOzaNodeAttribute* SetNodeAttribute(KOzaNodeAttribute* attribute);
    KOzaNodeAttribute* GetNodeAttribute() const { return mAttribute; }

    // The attribute when it is of that kind, else null. The classes define these: K_DEFINE_NODE_ATTRIBUTE.
    KOzaNull* GetNull() const;
    KOzaMarker* GetMarker() const;
    KOzaSkeleton* GetSkeleton() const;
    KOzaGeometry* GetGeometry() const; ///< meshes, NURBS and patches
    KOzaMesh* GetMesh() const;
    KOzaNurb* GetNurb() const;
    KOzaPatch* GetPatch() const;
    KOzaCamera* GetCamera() const;
    KOzaCameraSwitcher* GetCameraSwitcher() const;
    KOzaLight* GetLight() const;
    KOzaOpticalReference* GetOpticalReference() const;

    // Looking at other nodes. A new target is added behind the ones before; the first one counts.

    void SetTarget(KOzaNode* target);
    KOzaNode* GetTarget() const;
    void SetPostTargetRotation(const KOzaVector4& rotation) { mPostTargetRotation = rotation; }
    KOzaVector4 GetPostTargetRotation() const { return mPostTargetRotation; }
    void SetTargetUp(KOzaNode* node);
    KOzaNode* GetTargetUp() const;
    void SetTargetUpVector(const KOzaVector4& up) { mTargetUpVector = up; }
    KOzaVector4 GetTargetUpVector() const { return mTargetUpVector; }

    // Display.

    /// In the default take and the current one.
    void SetVisibility(bool visible);
    bool GetVisibility() const;
    void SetShadingMode(EShadingMode mode) { mShadingMode = mode; }
    EShadingMode GetShadingMode() const { return mShadingMode; }
    void SetMultiLayer(bool multiLayer) { mMultiLayer = multiLayer; }
    bool GetMultiLayer() const { return mMultiLayer; }
    void SetMultiTakeMode(EMultiTakeMode mode) { mMultiTakeMode = mode; }
    EMultiTakeMode GetMultiTakeMode() const { return mMultiTakeMode; }
    ECullingType mCullingType = eCullingOff;

    /// Set by readers of old files, whose inherit types need repair.
    bool mIsFromOldVersion = false;

    void SetSelected(bool selected, bool recursive);
    /// With recursive, whether this node or any below it is selected.
    bool GetSelected(bool recursive) const;

    // Characters and control sets note here in which of their slots the node stands; kind 0 is a character's
    // node, 1 a link, 2 an effector and 3 an auxiliary effector of its control set.

    int GetCharacterLinkCount() const { return mCharacterLinks.GetCount(); }
    bool GetCharacterLink(int index, KOzaCharacter** character, int* type, int* linkIndex,
                          int* subIndex) const;
    /// The position of the first such link, or -1.
    int FindCharacterLink(KOzaCharacter* character, int type, int index, int subIndex) const;
    int AddCharacterLink(KOzaCharacter* character, int type, int index, int subIndex);
    int RemoveCharacterLink(KOzaCharacter* character, int type, int index, int subIndex);

    // Takes.

    bool SetCurrentTakeNode(int index) override;
    bool SetCurrentTakeNode(const char* name) override;
    /// Also covers everything below the node.
    bool GetAnimationInterval(KTime& start, KTime& stop) override;
    bool GetAnimationIntervalRecursive(KTime& start, KTime& stop);
    /// The same in a take of that name, whichever is current.
    bool GetAnimationInterval(const char* takeName, KTime& start, KTime& stop);
    void AddChannels(KOzaTakeNode* takeNode) override;

    // Properties.

    ENameSpace GetNameSpace() const override { return eNodeNameSpace; }
    KString GetTypeName() override;
    KStringList GetTypeFlags() override;
    KOzaNodeProperties* GetPropertyHandler() override { return mProperties; }
    const KOzaNodeProperties* GetPropertyHandler() const { return mProperties; }
    void FillPropertyList(void* list) override;
    static int GetClassID() { return KOzaNodeProperties::ClassId; }

    // Pivots and transforms. What the source set gets, evaluation uses at once; a vector that is written
    // through a reference is not noticed before PivotSetToKVTransform. Angles are in degrees.

    void SetPivotState(EPivotSet set, EPivotState state);
    void GetPivotState(EPivotSet set, EPivotState& state) const;
    void SetRotationOrder(EPivotSet set, ERotationOrder order);
    void GetRotationOrder(EPivotSet set, ERotationOrder& order) const;
    /// The rotation limits are meant in the rotation's own space, while its values stay XYZ angles.
    void SetUseRotationSpaceForLimitOnly(EPivotSet set, bool use);
    bool GetUseRotationSpaceForLimitOnly(EPivotSet set) const;
    void SetUseQuaternionForInterpolation(EPivotSet set, bool use);
    bool GetUseQuaternionForInterpolation(EPivotSet set) const;

#define K_PIVOT_VECTOR(Name)                                                                                 \
    void Set##Name(EPivotSet set, const KOzaVector4& vector);                                                \
    KOzaVector4& Get##Name(EPivotSet set) { return mProperties->GetPivot(set).m##Name; }                     \
    const KOzaVector4& Get##Name(EPivotSet set) const { return mProperties->ReadPivot(set).m##Name; }

    K_PIVOT_VECTOR(RotationOffset) ///< a translation after the rotation
    K_PIVOT_VECTOR(RotationPivot)
    K_PIVOT_VECTOR(RotationPivotUpdateOffset)
    K_PIVOT_VECTOR(PreRotation)
    K_PIVOT_VECTOR(PostRotation) ///< its inverse comes after the rotation
    K_PIVOT_VECTOR(ScalingOffset)
    K_PIVOT_VECTOR(ScalingPivot)
    K_PIVOT_VECTOR(ScalingPivotUpdateOffset)
    // These move the geometry only, not the children.
    K_PIVOT_VECTOR(GeometricTranslation)
    K_PIVOT_VECTOR(GeometricRotation)
    K_PIVOT_VECTOR(GeometricScaling)
#undef K_PIVOT_VECTOR

    /// Loads a pivot set into the evaluation transform.
    void PivotSetToKVTransform(EPivotSet set);
    KKVTransform& GetKVTransform() { return mProperties->GetTransform(); }
    const KKVTransform& GetKVTransform() const { return mProperties->ReadTransform(); }

    void SetTransformationInheritType(ETransformInheritType type);
    void GetTransformationInheritType(ETransformInheritType& type) const;
    /// Whether rotation order, pre- and post-rotation count.
    void SetRotationActive(bool active);
    bool GetRotationActive() const;
    void SetRotationActiveProperty(bool active);

    KOzaNodeLimits GetLimits() const { return KOzaNodeLimits(const_cast<KOzaNode&>(*this)); }

    // The values of the default take, limits left aside. The setters reach the current take as well, where
    // keys go before them. The getters write x, y and z and answer their argument.

    bool SetDefaultT(const KOzaVector4& T);
    bool SetDefaultR(const KOzaVector4& R);
    bool SetDefaultS(const KOzaVector4& S);
    KOzaVector4& GetDefaultT(KOzaVector4& T) const;
    KOzaVector4& GetDefaultR(KOzaVector4& R) const;
    KOzaVector4& GetDefaultS(KOzaVector4& S) const;
    bool SetDefaultVisibility(double visibility);
    double GetDefaultVisibility() const;

    // What the inverse kinematics of other programs use; the getters answer 1 for w.

    void SetRotationStiffness(const KOzaVector4& stiffness);
    KOzaVector4 GetRotationStiffness() const;
    void SetMinDampRange(const KOzaVector4& range);
    KOzaVector4 GetMinDampRange() const;
    void SetMaxDampRange(const KOzaVector4& range);
    KOzaVector4 GetMaxDampRange() const;
    void SetMinDampStrength(const KOzaVector4& strength);
    KOzaVector4 GetMinDampStrength() const;
    void SetMaxDampStrength(const KOzaVector4& strength);
    KOzaVector4 GetMaxDampStrength() const;
    void SetPreferedAngle(const KOzaVector4& angle);
    KOzaVector4 GetPreferedAngle() const;

    /// After a node's properties were read from a file, and before they are written to one.
    void UpdatePivotsAndLimitsFromProperties();
    void UpdatePropertiesFromPivotsAndLimits();

    // Pivot conversion: the same motion with other pivots. The frame rate is that of resampling.

    void ConvertPivotAnimationRecursive(EPivotSet set, double frameRate, bool keyReduce);
    /// Has the animation of a tree do what pivots and limits do, in any state. Where it is sampled for that,
    /// time warps and layers go. Both sets are neutral afterwards. Limits stay where they leave the new
    /// curves as they are; where rotations are limited, or with keepsRotationSpace where they are active,
    /// their space stays for limits only.
    void BakePivots(double frameRate, bool keyReduce, bool keepsRotationSpace);
    void ResetPivotSetAndConvertAnimation();
    void ConvertPivotAnimation(EPivotSet set, double frameRate, bool keyReduce);
    void ResetPivotSet(EPivotSet set);

    // Evaluation. Results are kept, and follow SetDefaultT and its kin, and every change of parents and
    // current takes. After changes of curves, properties, pivots or limits, call InvalidateEvaluation.
    //
    // A node has room for one answer of each kind: the next time overwrites the one that a reference leads
    // to. Copy what you compare. Pivot set and limits only count where nothing is kept yet: call
    // InvalidateEvaluation before you choose others.

    KOzaVector4& GetLocalTFromDefaultTake(bool applyLimits);
    KOzaVector4& GetLocalRFromDefaultTake(bool applyLimits);
    KOzaVector4& GetLocalSFromDefaultTake(bool applyLimits);
    KOzaVector4& GetLocalTFromCurrentTake(KTime time, bool applyLimits);
    KOzaVector4& GetLocalRFromCurrentTake(KTime time, bool applyLimits);
    KOzaVector4& GetLocalSFromCurrentTake(KTime time, bool applyLimits);
    void ComputeTRSLocalFromDefaultTake(bool applyLimits);
    void ComputeTRSLocalFromCurrentTake(KTime time, bool applyLimits);
    KOzaXMatrix& GetGlobalFromDefaultTake(EPivotSet set = eSourceSet);
    KOzaXMatrix& GetGlobalFromCurrentTake(KTime time, EPivotSet set = eSourceSet);
    /// Forgets what was evaluated here, and where everything below the node stands.
    void InvalidateEvaluation();

    // A local and a global state that callers fill and read themselves. A state is computed again when it is
    // asked for with an id that it does not have yet.

    /// Limits apply to this node only, not to those below it.
    void SetLocalStateFromDefaultTake(bool recursive, bool applyLimits);
    void SetLocalStateFromCurrentTake(KTime time, bool recursive, bool applyLimits);
    void SetDefaultTakeFromLocalState(bool recursive);
    void SetCurrentTakeFromLocalState(KTime time, bool recursive);
    void ComputeGlobalState(unsigned id, bool recursive, EPivotSet set = eSourceSet);
    void ComputeLocalState(unsigned id, bool recursive);
    void SetGlobalState(const KOzaXMatrix& matrix);
    KOzaXMatrix& GetGlobalState();
    void SetLocalState(const KOzaVector4& T, const KOzaVector4& R, const KOzaVector4& S);
    void GetLocalState(KOzaVector4& T, KOzaVector4& R, KOzaVector4& S);
    void SetGlobalStateId(unsigned id, bool recursive);
    unsigned GetGlobalStateId() const;
    void SetLocalStateId(unsigned id, bool recursive);
    unsigned GetLocalStateId() const;

    // Errors.

    enum EError : int {
        eTakeNodeError = 0,
        eNodeNameClash = 1,
        eMaterialNameClash = 2,
        eTextureNameClash = 3,
        eVideoNameClash = 4,
        eTargetNotChild = 5,
        eCyclicGraph = 6,
        eIndexOutOfRange = 7,
    };
    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    bool IsChannelReserved(const char* name, const KProperty& property) const override;

private:
    friend class KOzaEntity;
    friend class KOzaNodeLimits;
    friend class KOzaNodeProperties;
    friend class KOzaSdkManager;

    /// The parts of a local transform, in the order of their channels and of what is kept of them.
    enum ETransformPart : int { eTranslation, eRotation, eScaling, eTransformPartCount };

    /// A place in the scene, with the rotation and the scaling that children inherit.
    struct KOzaGlobal {
        KOzaXMatrix mMatrix;
        KgeRMatrix mR;
        KgeSMatrix mS; ///< may hold shear
    };
    /// What was evaluated of one take. The time counts for the current take only.
    ///
    /// Global places are worked out from the one above. A cache knows those that were worked out from its
    /// own, so forgetting them costs no more than working them out did, however many nodes stand below.
    struct KOzaTRSCache {
        K_SDK_ALLOCATED

        KOzaTRSCache() = default;
        ~KOzaTRSCache() { ForgetGlobal(); }
        KOzaTRSCache(const KOzaTRSCache&) = delete;
        KOzaTRSCache& operator=(const KOzaTRSCache&) = delete;

        struct KValidity {
            bool mIsValid = false;
            KTime mTime;

            bool IsFor(const KTime* time) const { return mIsValid && (!time || mTime == *time); }
            void SetFor(const KTime* time) { *this = {true, time ? *time : KTime()}; }
        };
        struct KLocal : KValidity {
            int mKey = 0; ///< where the search for keys begins
            KOzaVector4 mValue;
        };
        struct KTakeGlobal : KValidity, KOzaGlobal {
            /// The node's own scaling at that time, which some children leave out.
            KgeSVector mLocalS;
        };

        void Reset();
        /// Forgets the global place and all that were worked out from it.
        void ForgetGlobal();
        /// The global place is there, worked out from that of another cache; null at the top.
        void SetGlobalFor(const KTime* time, KOzaTRSCache* above);

        KLocal mLocal[eTransformPartCount];
        KTakeGlobal mGlobal;

    private:
        void LeaveAbove();

        KOzaTRSCache* mAbove = nullptr;
        KOzaTRSCache* mFirstBelow = nullptr;
        // Beside it, below the same one.
        KOzaTRSCache* mPrevious = nullptr;
        KOzaTRSCache* mNext = nullptr;
    };
    struct KOzaLocalState {
        K_SDK_ALLOCATED

        unsigned mId = kNoId;
        KOzaVector4 mT;
        KgeRMatrix mR; ///< what the angles stand for, without pre- and post-rotation
        KgeSVector mS;
    };
    struct KOzaGlobalState : KOzaGlobal {
        K_SDK_ALLOCATED

        unsigned mId = kNoId;
    };
    static constexpr unsigned kNoId = ~0u;

    struct KOzaLinkToCharacter {
        KOzaCharacter* Character;
        int Type;
        int Index;
        int SubIndex;

        bool operator==(const KOzaLinkToCharacter&) const = default;
    };

    // Made on first use. Without a time, these mean the default take and its values that are no keys.
    KOzaTRSCache& GetTakeCache(const KTime* time);
    KOzaLocalState& GetLocalStateRecord();
    KOzaGlobalState& GetGlobalStateRecord();

    /// The default take while there is no current one.
    const KOzaTakeNode* GetEvaluatedTake() const;
    /// Null in a take that lacks the curves.
    static KFCurveNode* FindTransformChannel(const KOzaTakeNode* takeNode, ETransformPart part);
    KOzaVector4& GetLocalFromTake(ETransformPart part, const KTime* time, bool applyLimits);
    KOzaXMatrix& GetGlobalFromTake(const KTime* time, EPivotSet set);
    /// Brings every node from the first one above that is known down to this one up to date.
    template <typename IsKnown, typename Compose>
    void ComposeFromAbove(EPivotSet set, IsKnown isKnown, Compose compose);
    void ComposeGlobal(KOzaGlobal& global, const KOzaVector4& T, const KgeRMatrix& rotation,
                       const KgeSVector& S, const KOzaGlobal* parent, const KgeSVector& parentS) const;
    void DecomposeGlobal(unsigned id);
    void SetLocalStateFromTake(const KTime* time, bool recursive, bool applyLimits);

    KOzaNode* GetLastChild() const;
    bool FindOnlyChild(const char* name, bool recursive, KOzaNode*& found) const;
    /// Whether the child may come below this node: it is neither this node nor above it.
    bool IsAboveOrSame(const KOzaNode* node) const;
    /// Moves the subtree, whatever its names.
    void MoveToEntity(KOzaEntity* entity);
    /// The error of names that would clash, or -1. With a root, the names below it count too.
    int FindNameClash(KOzaNode* root);
    void FillUsedObjects(KArrayTemplate<KOzaObject*>& objects) const;
    void CountUses(bool isUsed);
    static void ConnectTarget(ozaplugins_200602_KBaselib::KPropertyObjectList& list, KOzaNode* target);
    bool SetDefaultVector(const char* property, const KOzaVector4& vector);
    KOzaVector4& GetDefaultVector(const char* property, KOzaVector4& vector) const;
    /// Forgets what was evaluated of the node's takes, and where everything below it stands.
    void ResetTakeCaches();
    void ResetPivot(EPivotSet set);
    void LeaveCharacters();

    KOzaNodeProperties* mProperties;
    KOzaEntity* mEntity = nullptr;
    KOzaPlace mEntityPlace;
    KOzaNodeAttribute* mAttribute = nullptr;
    KArrayTemplate<KString*> mChildNames;
    KArrayTemplate<KOzaLinkToCharacter> mCharacterLinks;
    KOzaVector4 mPostTargetRotation;
    KOzaVector4 mTargetUpVector;
    double mAxisLength = 1.0;
    EShadingMode mShadingMode = eShadingHard;
    EMultiTakeMode mMultiTakeMode = eManyTakes;
    bool mMultiLayer = false;
    bool mSelected = false;
    KOzaTRSCache* mCurrentTakeCache = nullptr;
    KOzaTRSCache* mDefaultTakeCache = nullptr;
    KOzaLocalState* mLocalState = nullptr;
    KOzaGlobalState* mGlobalState = nullptr;
    KError mError;
};

} // namespace ozaplugins_200602
