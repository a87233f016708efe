#pragma once

#include "kbaselib/kalloc.h"
#include "kbaselib/karray.h"
#include "kbaselib/kgematrix.h"
#include "kbaselib/knamespaces.h"
#include "kfcurve/kfcurve.h"
#include "kfcurve/kfcurvenodeparts.h"
#include "kfcurve/kfcurvewatch.h"
#include "kobject/kplughandle.h"

#include <memory>

namespace ozaplugins_200602_KFCurve {

struct KFCurveNodeCandidateState;

/// How the values of a layer are laid over those below it. Type 0 stands for no choice and adds.
inline constexpr int KFCL_ADD = 1;
inline constexpr int KFCL_EULER_XYZ = 2; ///< rotations, as the angles of children "X", "Y" and "Z"
inline constexpr int KFCL_MULT = 3;
inline constexpr int KFCL_QUAT = 4; ///< rotations, as quaternions in children "X", "Y", "Z" and "W"

/// What a node tells its callbacks.
inline constexpr int kNodeVisibilityChanged = 1;
inline constexpr int kNodeDestroyed = 2;
inline constexpr int kNodeCurveChanged = 4; ///< another curve, not a change within the curve
inline constexpr int kNodeTimeWarpChanged = 8;
inline constexpr int kNodeLayersChanged = 16; ///< told by the first node of a chain of layers

/// The changes of a node since its callbacks were last called.
struct KFCurveNodeEvent {
    int Type = 0; ///< the types of all changes, combined
    int Count = 0;
};

/// The place of function curves in an animated object: a tree with one node for each property and, below it,
/// one for each of the property's members.
///
/// A translation is a node with the children "X", "Y" and "Z", which own a curve each; a number is one node
/// with a curve. A node may head a chain of layers: nodes of the same shape, with growing layer ids, whose
/// values are composed to that of the property. The head has id 0 and is called the object layer.
///
/// A node owns its curve, its children (unless it is a container), and the next layer; deleting it deletes
/// them. Whoever creates a node destroys it, unless it has been added to another one. What a node only points
/// to (its property, template, data node and object layer, and the children of a container) may die first,
/// and is then no longer pointed to.
///
/// A scene has millions of nodes: what few of them need stands in records of its own.
///
/// Vectors of values hold the value of the node's own curve first, when it has one, and then those of its
/// children in the same way. Operations on them answer the position behind the values they used. Layers are
/// composed, and candidates kept, for nodes with at most kMaxLayeredValues values.
///
/// Channel flags choose curves: flag 0 the node's own, flag i that of child i, whose own flags start there.
/// Null chooses all.
class KFCurveNode {
public:
    K_SDK_ALLOCATED

    static constexpr int kMaxLayeredValues = 4;

    /// What a node is called and what it animates. Nodes made after a template share the template's.
    struct NameInfo {
        K_SDK_ALLOCATED

        KFCurveText TimeWarpName;
        KDataType* DataType = nullptr;
        ozaplugins_200602_KBaselib::HdlKObjectTemplate<KProperty> Property;
        int ReferenceCount = 1;

    private:
        friend class KFCurveNode;

        KFCurveText Name; ///< SetName tells those who search by it
        bool IsIndexed = false;
    };

    KFCurveNode(const char* name, const char* timeWarpName, KDataType* dataType, int layerType, int layerId);

    /// A node without curve and children that shares the template's names and takes over its layer type,
    /// rotation settings and candidates.
    explicit KFCurveNode(KFCurveNode* templateNode);
    virtual ~KFCurveNode();
    KFCurveNode(const KFCurveNode&) = delete;
    KFCurveNode& operator=(const KFCurveNode&) = delete;

    /// Deletes the node, also from its own callbacks.
    void Destroy(int = 0);

    /// Takes curve, children, later layers and time warp away.
    virtual void Clear();

    // Children, numbered from 0.

    virtual int Add(KFCurveNode* child);
    /// Adds a new node, which may be null. One that finds no memory is destroyed; the answer is false then.
    bool AddNew(KFCurveNode* child);
    /// Adds before the first child whose name is not smaller; the new child does not learn of its parent.
    virtual int SortedAdd(KFCurveNode* child);
    /// Remove gives the child back to the caller. Neither does anything for an index without child.
    virtual void Remove(int index);
    virtual void Delete(int index);
    /// Destroys the node, whether or not it is a child.
    void Delete(KFCurveNode* child);

    virtual int GetCount() const { return mChildren.GetCount(); }
    virtual KFCurveNode* Get(int index) const { return mChildren[index]; }
    virtual bool IsChild(const KFCurveNode* node, bool recursive = false) const;

    /// An index, or -1. Names are compared without regard to case. Of many children, this costs no more than
    /// of few.
    virtual int Find(const char* name) const;
    virtual int Find(const KFCurveNode* node) const;
    virtual KFCurveNode* Find(const KDataType* type) const;

    /// Finds a node below this one by names joined by "/"; levels between them may be left out. "T", "R" and
    /// "S" also find the local translation, rotation and scaling.
    KFCurveNode* FindRecursive(const char* path) const;
    KFCurveNode* FindRecursive(const KDataType* type) const;

    /// The child of that name, which is added when it is missing and gets an empty curve when asked for.
    KFCurveNode* FindOrCreate(const char* name, bool createCurve = true);

    virtual void SetParent(KFCurveNode* parent) { mParent = parent; }
    virtual KFCurveNode* GetParent() const { return mParent; }

    // Names and types.

    /// The name of the bound property, when there is one.
    const char* GetName() const;
    /// Renames all nodes that share the names. It shows once no property is bound.
    void SetName(const char* name);
    /// A second name, which users may give; files hold it as "UserName".
    const char* GetTimeWarpName() const { return mNameInfo->TimeWarpName; }
    void SetTimeWarpName(const char* name) { mNameInfo->TimeWarpName = name; }
    const char* GetTypeName() const;
    KDataType* GetDataType() const { return mNameInfo->DataType; }

    /// Binding a property renames all nodes that share the names, for as long as the property lives.
    KProperty* GetProperty() const;
    void SetProperty(KProperty* property);

    NameInfo* GetNameInfo() const { return mNameInfo; }
    /// Shares the names of another node. Null gives the node empty names of its own.
    void SetNameInfo(NameInfo* info);

    /// These flags are bits: 16 for a take and 8 for a container, which refers to its children without owning
    /// them.
    int GetTakeType() const { return mFlags & eTakeType; }
    void SetTakeType(int type) { SetFlag(eTakeType, type & eTakeType); }
    int GetContainerType() const { return mFlags & eContainer; }
    void SetContainerType(int type) { SetFlag(eContainer, type & eContainer); }
    int GetIOType() const { return mFlags & eIOType; }
    void SetIOType(int type) { SetFlag(eIOType, type & eIOType); }

    bool IsExpended() const { return mFlags & eExpanded; }
    void SetExpended(bool expanded) { SetFlag(eExpanded, expanded); }

    /// Whether the node may have layers beside the object layer. Set for the children as well.
    bool IsMultiLayer() const { return mFlags & eMultiLayer; }
    void SetMultiLayer(bool multiLayer);

    // Links to other nodes.

    /// The node whose value, in seconds, is the time at which this one is evaluated. It is held by a counted
    /// reference and dies with the last one. A node that is warped by this one is refused.
    void TimeWarpSet(KFCurveNode* node);
    KFCurveNode* TimeWarpGet() const { return mExtras ? mExtras->TimeWarp : nullptr; }
    /// The time at which the curves are evaluated: that which the time warp gives for it, when there is one.
    KTime GetWarpedTime(KTime time, bool candidate) const;

    /// Counted references: whoever lists a time warp retains it, and releases it when it leaves the list.
    void Retain() { ++mReferenceCount; }
    void Release();

    /// Shares the template's names, and those of its children with the children here.
    void TemplateSet(KFCurveNode* templateNode);
    KFCurveNode* TemplateGet() const { return mExtras ? mExtras->Template.Get() : nullptr; }

    /// DataNodeGet follows the links to the last node.
    void DataNodeSet(KFCurveNode* node, bool recursive = false);
    KFCurveNode* DataNodeGet() const;

    // The node's own curve.

    KFCurve* FCurveGet() const { return mCurve; }
    /// Answers the curve before, which is then the caller's, unless it was to be destroyed.
    KFCurve* FCurveSet(KFCurve* curve, bool destroyOld = false);
    void FCurveReplace(KFCurve* curve) { FCurveSet(curve, true); }

    /// Gives every leaf of the tree a curve; FCurveCreated tells whether all have one.
    void CreateFCurve();
    bool FCurveCreated() const;

    /// False without a curve, and, when the lock is to be respected, for a locked node.
    bool SetPreExtrapolation(unsigned int mode, bool respectLock);
    bool SetPreExtrapolationCount(unsigned int count, bool respectLock);
    bool SetPostExtrapolation(unsigned int mode, bool respectLock);
    bool SetPostExtrapolationCount(unsigned int count, bool respectLock);

    /// The colour of the curve; black without one.
    const float* GetColor() const;
    void SetColor(const float* color);

    // The tree as a whole. Layers take no part, unless stated.

    /// A copy of the tree with its curves, owned by the caller. An attached copy has this node as template.
    KFCurveNode* Clone(bool attach);
    /// The layer id is that of all copies; -1 means this node's. An attached copy gets 0.
    KFCurveNode* CloneTemplate(bool attach, bool copyCurves, bool createEmptyCurves, int layerId);

    /// Without a curve, the smallest number stays the largest int, and the largest the smallest one.
    void KeyGetCount(int& curveCount, int& keyCount, int& minKeys, int& maxKeys) const;
    void KeyGetCountRecursive(int& curveCount, int& keyCount, int& minKeys, int& maxKeys) const;

    /// Sums that change whenever a curve does, or when the value of the node may have. The second includes
    /// later layers, time warps, and that a part was replaced by another one.
    int GetUpdateId() const;
    int GetValuesUpdateId() const;

    /// The X, Y and Z curves of translation, rotation and scaling. False when one is missing; the curves
    /// before it are written all the same.
    bool GetTransformCurves(KFCurve** t, KFCurve** r, KFCurve** s) const;

    // Layers.

    int GetLayerType() const { return mLayerType; }
    /// Adds or deletes the child "W" when the node changes between angles and quaternions. The object layer
    /// is that of a new "W", null for itself.
    ///
    /// Each layer has a type of its own, which tells how the layers above are laid over it. Layers that have
    /// another number of values than the first take no part.
    void SetLayerType(int type, KFCurveNode* objectLayer);

    int GetLayerID() const { return mLayerId; }
    void SetLayerID(int layerId) { mLayerId = layerId; }
    KFCurveNode* ObjectLayerGet() const {
        KFCurveNode* objectLayer = mObjectLayer.Get();
        return objectLayer ? objectLayer : const_cast<KFCurveNode*>(this);
    }
    void ObjectLayerSet(KFCurveNode* objectLayer);

    KFCurveNode* LayerGet() const { return mNextLayer; }
    /// Unless it is destroyed, the next layer before is the caller's.
    void LayerSet(KFCurveNode* layer, bool destroyOld);

    /// The layer with that id, from this node on, or null.
    KFCurveNode* LayerGet(int layerId);
    /// The same; for a node without layers, itself.
    KFCurveNode* GetLayerNode(int layerId) { return LayerGet(GetCorrectLayerID(layerId)); }
    KFCurveNode* GetCorrectLayer(int layerId, bool create);
    int GetCorrectLayerID(int layerId) const { return IsMultiLayer() ? layerId : 0; }
    /// The last layer whose id is smaller; null for layer 0.
    KFCurveNode* GetPreviousLayer(int layerId);

    /// Makes the next layer: the same tree with empty curves, whose values change nothing. Null for a node
    /// that takes no layers.
    KFCurveNode* LayerCreate(int layerId, bool destroyOld);
    /// Makes sure that the chain has a layer with that id, at its place.
    void CreateLayerAt(int layerId);
    /// Answers the removed layer, which is the caller's; null when there was none or it was destroyed.
    KFCurveNode* RemoveLayer(int layerId, bool destroy);
    /// Makes the layer with that id a copy of the source's own layer. Null when the node takes no layers.
    KFCurveNode* InsertOrCopyLayer(int layerId, KFCurveNode* source);

    /// The values that change nothing when they are laid over this node's.
    void GetZeroValues(double* values) const;
    /// The values with which a layer, there or not, changes nothing.
    void GetNeutralValues(double* values, int layerId);

    /// These hold for this node and all later layers. With quaternions, a rotation is interpolated as a whole
    /// between keys instead of angle by angle.
    bool GetUseQuaternion() const { return mFlags & eUseQuaternion; }
    void SetUseQuaternion(bool useQuaternion);
    int GetRotationOrder() const { return mRotationOrder; }
    void SetRotationOrder(int order);

    // Locks and visibility.

    /// Locks are counted, and reach the children and the later layers.
    void UserLockAdd() { AddUserLocks(1); }
    void UserLockRemove() { AddUserLocks(-1); }
    bool IsUserLocked() const { return mExtras && mExtras->UserLockCount != 0; }

    bool GetVisibility() const { return mFlags & eVisible; }
    /// A child index of -1 means the node itself.
    void SetVisibility(bool visible, bool recursive = false, bool layers = false, int childIndex = -1);
    bool IsEditable() const { return GetVisibility() && mCurve; }

    // Evaluation. The hint is where the search for keys begins, and holds where it ended.

    /// The number of values that Evaluate writes.
    int GetValueCount() const;

    /// The curves as they are, without layers and time warp.
    double* Evaluate(double* values, KTime time, int* keyIndexHint = nullptr) const;

    /// The value of the property: time warp and layers applied, rotations as angles in degrees. With
    /// candidates, these take the place of the curves' values, and the result becomes the node's candidate.
    double* GeneralEvaluate(double* values, KTime time, int* keyIndexHint = nullptr, bool candidate = false);
    double* CandidateEvaluate(double* values, KTime time, int* keyIndexHint = nullptr) {
        return GeneralEvaluate(values, time, keyIndexHint, true);
    }

    /// The own layer of a rotation, without time warp.
    double* RotationNodeEvaluate(double* values, KTime time, int* keyIndexHint, bool candidate);

    /// The own values of one layer. Nothing is written when there is no such layer.
    double* EvaluateSpecificLayer(double* values, KTime time, int layerId, int* keyIndexHint = nullptr);
    double* CandidateEvaluateSpecificLayer(double* values, KTime time, int layerId,
                                           int* keyIndexHint = nullptr);

    /// Whether a curve of the tree has evenly spaced keys, no further apart than the period, as plotting
    /// leaves them.
    bool LookLikeSampledData(KTime period) const;

    // Candidates: values that are proposed for a time, until they are keyed or cleared. A total candidate is
    // the wanted value of the property; a layer's candidate is what that layer has to hold.

    /// A child without a key in any layer takes its value at once, as the default value of the layer's curve.
    double* CandidateSet(KTime time, double* values, int layerId, int childIndex = -1);
    double* CandidateGet(double* values, int = 0) const;
    bool IsCandidate() const { return GetCandidate().State == eTotalCandidate; }
    /// Writes kMaxLayeredValues values, whether or not there is a candidate.
    void CandidateGetTotalCandidate(double* values, KTime& time) const;
    /// Turns the total candidate into that of one layer.
    void FromTotalCandidateToSpecificCandidate(int layerId);

    /// Creates the layer when it is missing.
    double* CandidateSetSpecificLayer(KTime time, double* values, int layerId);
    /// Null for a layer that does not exist; the values then are those that change nothing.
    double* CandidateGetSpecificLayer(double* values, KTime& time, int layerId);
    double* CandidateGetWithTime(double* values, KTime& time) const;

    bool CandidateClear(int layerId, bool clearLayers);
    bool CandidateClearSubLayers();

    /// What a layer must hold for the composition of all layers to equal the total.
    /// Rotations held as quaternions are given and answered as such. Where another layer's factor is 0, the
    /// layer keeps its value.
    void ComputeCandidateForLayer(double* values, const double* total, KTime time, int layerId,
                                  int* keyIndexHint = nullptr);

    // These compose the layers from this node on, all but one or those on one side of it, onto what is given.
    void EvaluateCurvesExceptLayerRecursiveAdd(double* values, KTime time, int layerId, int* keyIndexHint);
    void EvaluateCurvesExceptLayerRecursiveMult(double* values, KTime time, int layerId, int* keyIndexHint);
    void EvaluateCurvesBeforeLayerRecursiveEulerXYZ(KgeRMatrix& rotation, KTime time, int layerId,
                                                    int* keyIndexHint);
    void EvaluateCurvesAfterLayerRecursiveEulerXYZ(KgeRMatrix& rotation, KTime time, int layerId,
                                                   int* keyIndexHint);
    void EvaluateCurvesBeforeLayerRecursiveQuat(KgeQuaternion& rotation, KTime time, int layerId,
                                                int* keyIndexHint);
    void EvaluateCurvesAfterLayerRecursiveQuat(KgeQuaternion& rotation, KTime time, int layerId,
                                               int* keyIndexHint);

    /// Keys the candidate on a layer, at its own time or at another one, and clears all candidates.
    /// keyNeutral keys the values that change nothing instead. The other arguments are those of
    /// KFCurve::CandidateKey. False, and nothing done, for a node with too many values for candidates.
    bool CandidateKey(int* keyIndexHint = nullptr, int layerId = 0, const bool* channels = nullptr,
                      bool keyNeutral = false, int interpolation = kCurveCubic) {
        return CandidateKey(keyIndexHint, layerId, channels, keyNeutral, interpolation,
                            static_cast<int>(GetDefaultTangeantMode(interpolation)));
    }
    bool CandidateKey(int* keyIndexHint, int layerId, const bool* channels, bool keyNeutral,
                      int interpolation, int tangeantMode, int continuity = kContinuitySmooth,
                      bool overrideKey = false, KTime time = kPlusInfinity, double tolerance = 0.0);
    bool CandidateKeySpecificLayer(int* keyIndexHint, int layerId, const bool* channels, int interpolation,
                                   int tangeantMode, int continuity, bool overrideKey, KTime time,
                                   double tolerance);

    /// Save all candidates of the tree and its layers, and put them back. Layers that were created in between
    /// can be removed.
    void GetCandidateState(KFCurveNodeCandidateState& state) const;
    void SetCandidateState(const KFCurveNodeCandidateState& state, bool removeNewLayers);

    // Keys of the whole tree.

    int KeyGetCount(bool withLayers) const;
    /// Over this and all later layers.
    int KeyGetCountOnChild(int childIndex) const;

    /// The earliest or latest key takes the place of the given one, when it lies further out; start with
    /// null.
    void KeyGetFirst(KFCurveKey*& key, const bool* channels = nullptr, bool withLayers = false) const {
        InternalKeyGetFirst(key, channels, withLayers);
    }
    void KeyGetLast(KFCurveKey*& key, const bool* channels = nullptr, bool withLayers = false) const {
        InternalKeyGetLast(key, channels, withLayers);
    }
    void InternalKeyGetFirst(KFCurveKey*& key, const bool* channels, bool withLayers) const;
    void InternalKeyGetLast(KFCurveKey*& key, const bool* channels, bool withLayers) const;
    /// Without keys, minus and plus infinity.
    KTime GetFirstKeyTime(const bool* channels = nullptr, bool withLayers = false) const;
    KTime GetLastKeyTime(const bool* channels = nullptr, bool withLayers = false) const;

    /// The nearest key before or after a time; the time itself when there is none.
    KTime GetPrevKeyTime(KTime time, const bool* channels = nullptr) const;
    KTime GetNextKeyTime(KTime time, const bool* channels = nullptr, bool withLayers = false) const;

    /// 2 when all curves have a key at the time with a value between the limits, 1 when some have, else 0.
    /// The tolerance is a part of the distance between keys.
    int IsKey(const KTime& time, int* keyIndexHint, const bool* channels, double tolerance, double minValue,
              double maxValue) const;
    void IsKeyRecursive(const KTime& time, int& tested, int& keyed, int* keyIndexHint, const bool* channels,
                        double tolerance, double minValue, double maxValue) const;
    bool DeleteKey(const KTime& time, const bool* channels = nullptr, double tolerance = 0.0);

    /// Adds a smooth key to every curve.
    double* KeyAdd(KTime time, double* values);
    /// Adds behind the last keys. With continuity, a rotation gets the angles next to its last ones.
    double* KeyAppend(KTime time, double* values, bool continuity);
    /// Of all angles that mean the same rotation, those next to the node's at the key before the time.
    void GetContinuousRotation(double* result, const double* rotation, KTime time) const;

    /// These include the later layers. The first widens the given span; false when there are no keys.
    bool GetAnimationInterval(KTime& start, KTime& stop) const;
    bool GetAnimationIntervalRecursive(KTime& start, KTime& stop) const;
    void GetTimeSpan(KTime& start, KTime& stop) const;

    /// The curves' default values.
    double* GetValue(double* values) const;
    double* SetValue(double* values);

    // Copying. Curves that are moved leave the source.

    void CopyFrom(KFCurveNode* source, bool moveCurves = false);
    void SingleLayerCopyFrom(KFCurveNode* source, bool moveCurves = false);
    void LayerCopyFromRecursive(KFCurveNode* source, bool moveCurves = false);
    /// New trees, owned by the caller, whose first layer holds the keys of the span.
    KFCurveNode* Copy(KTime start = kMinusInfinity, KTime stop = kPlusInfinity);
    KFCurveNode* SingleLayerCopy(KTime start = kMinusInfinity, KTime stop = kPlusInfinity);

    // Spans of keys of the own layer, as KFCurve has them.

    void Delete(KTime start, KTime stop);
    /// Rotations join the angles or quaternions around the span without a jump.
    void Replace(KFCurveNode* source, KTime start = kMinusInfinity, KTime stop = kPlusInfinity,
                 bool exactSpan = false, bool fillEmpty = false, KTime offset = KTime(0));
    void ReplaceForQuaternion(KFCurveNode* source, KTime start, KTime stop, double startFactor,
                              double stopFactor, bool exactSpan, bool fillEmpty, KTime offset);
    /// What to add to a rotation's angles to bring them next to the reference. True for the mirrored form:
    /// then the angle about the middle axis of the rotation order is subtracted from its offset.
    bool GetContinuousOffset(double* offset, const double* rotation, const double* reference) const;

    // Changes and who hears of them.

    using Callback = void (*)(KFCurveNode* node, KFCurveNodeEvent* event, void* data);

    /// A callback may register and unregister callbacks, and destroy the node.
    void CallbackRegister(Callback callback, void* data);
    void CallbackUnregister(Callback callback, void* data);

    /// Off holds events back, on delivers them as one.
    bool CallbackEnable(bool enable);
    bool CallbackIsEnable() const { return !GetNotifier() || GetNotifier()->Enabled; }
    void CallbackClear();
    void CallbackAddEvent(int type);

    /// The number of events since the first callback was registered.
    int GetNodeUpdateId() const { return mExtras ? mExtras->NodeUpdateId : 0; }

    // Storage in an OZA file.

    /// Writes the tree with its layers as one field. With shortNames, the local transforms are called "T",
    /// "R" and "S"; the other options are those of KFCurve. Without keys, there are no layers either. False
    /// once the file has an error, such as more layers than blocks can nest.
    bool OzaStore(KOza* oza, bool defaultOnly = false, bool shortNames = false, bool noUserName = false,
                  const char* fieldName = "Channel", bool color = false, bool versionFive = false);

    /// Reads the next "Channel" field of the block being read into this node; false when there is none. What
    /// the tree lacks is created or skipped.
    bool OzaRetrieve(KOza* oza, bool defaultOnly = false, bool create = true, bool color = false);
    /// The same for a field that is already open; false when it has no block.
    bool OzaInternalRetrieve(KOza* oza, bool defaultOnly = false, bool create = true, bool color = false);

private:
    enum EFlag : unsigned {
        eIOType = 1,
        eVisible = 2,
        eContainer = 8,
        eTakeType = 16,
        eExpanded = 32,
        eMultiLayer = 64,
        eUseQuaternion = 128,
        eTaken = 256, ///< read from the block that the parent is being read from
        eDying = 512,
    };

    /// What a node's candidate state and layer candidate state tell.
    enum ECandidateState : int {
        eNoTotalCandidate = 1,   ///< there are at most candidates that were set on a layer's curves
        eTotalCandidate = 2,     ///< candidate values and time hold the wanted value of the property
        eConvertedCandidate = 3, ///< it has also been turned into the candidate of a layer
    };

    /// What has been proposed to the node; exists while there is something.
    struct Candidate {
        K_SDK_ALLOCATED

        int State = eNoTotalCandidate;
        int LayerState = eNoTotalCandidate;
        double Values[kMaxLayeredValues] = {};
        KTime Time = kPlusInfinity;

        bool operator==(const Candidate& other) const = default;
    };
    struct Registration {
        Callback Function; ///< null once it has been removed
        void* Data;
    };
    /// Exists from the first registration on.
    struct Notifier {
        K_SDK_ALLOCATED

        KFCurveNodeEvent Pending;
        KArrayTemplate<Registration> Registrations{1};
        bool Enabled = true;
        int DeliveryDepth = 0;
    };
    struct ChannelSearch;
    struct NameIndex;
    /// What few nodes have. Made on first use.
    struct Extras {
        K_SDK_ALLOCATED

        Extras();
        ~Extras();

        KFCurveNode* TimeWarp = nullptr;
        KFCurveNodeLink Template;
        KFCurveNodeLink DataNode;
        KFCurveNodeLink Self;    ///< what the links to this node share
        KFCurveNodeList Listers; ///< nodes that have this one as a child without being its parent
        int UserLockCount = 0;
        int NodeUpdateId = 0;
        std::unique_ptr<Notifier> Listeners;
        std::unique_ptr<ChannelSearch> Search; ///< while channels are read into the node
        std::unique_ptr<NameIndex> Names;      ///< since one of many children was searched for
    };

    static NameInfo* MakeNameInfo();

    /// Numbers that don't exist stay numbers that don't exist.
    static std::int16_t Saturate(int number) {
        return static_cast<std::int16_t>(number < INT16_MIN   ? INT16_MIN
                                         : number > INT16_MAX ? INT16_MAX
                                                              : number);
    }
    void SetFlag(EFlag flag, bool on) { mFlags = on ? mFlags | flag : mFlags & ~flag; }
    /// Gives the node its own; false when no memory is left.
    bool MakeExtras();
    void ReleaseUnusedExtras();
    Notifier* GetNotifier() const { return mExtras ? mExtras->Listeners.get() : nullptr; }
    const KFCurveNodeLink& GetLink();
    void ReleaseNameInfo();
    /// "T", "R" or "S" for the local translation, rotation and scaling; else null.
    const char* GetShortName() const;
    bool IsShortName(const char* name) const;
    KFCurveNode* FindByPathName(const char* name) const;
    KFCurveNode* CopyWithoutTree(int layerId) const;
    bool ChangeCurve(bool respectLock, void (KFCurve::*change)(unsigned int), unsigned int value);

    /// What a part adds to the sum of values ids; 0 for none.
    template <typename Part> static unsigned GetValuesIdOf(const Part* part) {
        return part ? part->GetValuesUpdateId() : 0;
    }
    /// Raises the sum by 1, whatever the part that went and the one that came add to it.
    void TellOfReplacedPart(unsigned formerId, unsigned id) { mValuesUpdateId += formerId - id + 1; }
    void TellOfChangedValues() { TellOfReplacedPart(0, 0); }
    KFCurve* ExchangeCurve(KFCurve* curve);
    void ExchangeTimeWarp(KFCurveNode* timeWarp);
    KFCurveNode* ExchangeNextLayer(KFCurveNode* layer);
    /// False when no memory is left, and for null.
    bool InsertChild(int index, KFCurveNode* child);
    void RemoveChild(int index);

    /// The value of a layer that changes nothing, for one place of the vector.
    static double GetNeutralValue(int layerType, int index) {
        return layerType == KFCL_MULT || (layerType == KFCL_QUAT && index == 3) ? 1.0 : 0.0;
    }
    KFCurveNode* CreateNeutralLayer(int layerId);
    /// Makes a layer right behind this one, before those that follow it, and tells the object layer. Null
    /// when the node takes no layers.
    KFCurveNode* LayerInsert(int layerId);
    void AddUserLocks(int count);

    /// May end this node.
    void Deliver(bool lastFirst);
    void RemoveUnregistered();

    void RetrieveCurve(KOza* oza, bool defaultOnly, bool color);
    void RetrieveTimeWarp(KOza* oza);
    void CorrectLayerType(int sectionVersion);
    KFCurveNode* TakeChannel(unsigned reading, const char* name);
    void TellChannelSearch(const KFCurveNode* addedLast);
    /// To be called before the names of this node change.
    void TellOfNewName() const;
    void EndChannelSearch();
    void ShareWithObjectLayer(const KFCurveNode& parent, const char* name);

    /// Visits the chosen curves in the order of their values, one layer after the other.
    template <typename Visit>
    void VisitCurves(const bool* channels, bool withLayers, const Visit& visit) const {
        for (const KFCurveNode* layer = this; layer; layer = withLayers ? layer->mNextLayer : nullptr) {
            if (layer->mCurve && (!channels || channels[0]))
                visit(*layer->mCurve);
            for (int i = 0; i < layer->GetCount(); ++i)
                if (!channels || channels[i])
                    layer->mChildren[i]->VisitCurves(channels ? channels + i : nullptr, withLayers, visit);
        }
    }

    /// The same for changes, each of which may end in a callback that destroys nodes. False once this one is
    /// gone.
    template <typename Change> bool ChangeCurves(const bool* channels, const Change& change) {
        KFCurveWatch watch(this);
        if (mCurve && (!channels || channels[0]))
            change(*mCurve);
        for (int i = 0; watch.IsAlive() && i < GetCount(); ++i)
            if (!channels || channels[i])
                mChildren[i]->ChangeCurves(channels ? channels + i : nullptr, change);
        return watch.IsAlive();
    }

    /// Changes this node and, when asked for, all later layers. A callback may destroy any of them.
    template <typename Change> void ChangeLayers(bool withLayers, const Change& change) {
        for (KFCurveNode* layer = this; layer;) {
            KFCurveNode* next = withLayers ? layer->mNextLayer : nullptr;
            KFCurveWatch watch(next);
            change(*layer);
            layer = watch.IsAlive() ? next : nullptr;
        }
    }

    double EvaluateFirstValue(KTime time, bool candidate);

    /// Whether the node holds a quaternion as a property, whose value is told in angles. Its layers hold
    /// quaternions too, and tell them as such.
    bool IsQuaternion() const;
    /// Whether the node consists of that number of children with a curve each.
    bool HasMemberCurves(int count) const;
    /// The number of values that GeneralEvaluate writes.
    int GetTotalCount() const;
    /// Not with too many values, nor above a quaternion, whose angles say nothing of a layer's components.
    bool CanHoldCandidate() const;

    double* EvaluateChildren(double* values, KTime time, int* keyIndexHint, bool candidate);
    double* EvaluateWithLayers(double* values, KTime time, int* keyIndexHint, bool candidate);
    /// Without later layers, but with the time warps and layers that children have of their own.
    double* EvaluateOwnValues(double* values, KTime time, int* keyIndexHint, bool candidate);
    double* EvaluateOwnLayer(double* values, KTime time, int* keyIndexHint, bool candidate);

    // Candidates. These take times to which the time warp has been applied.

    const Candidate& GetCandidate() const;
    void SetCandidate(const Candidate& candidate);
    void SetCandidateStates(int state, int layerState);
    void SetTotalCandidate(KTime time, const double* values);
    void SetUnanimatedChannels(KTime time, const double* total, int layerId);
    double* SetLayerCandidate(KTime time, double* values, int layerId);
    void ClearOwnCandidates(bool clearLayers);
    /// ComputeCandidateForLayer for a total as the node keeps it, where rotations are angles.
    void SolveLayer(double* values, const double* total, KTime time, int layerId, int* keyIndexHint);
    void FitToLayer(double* values, KTime time, int layerId, bool keyNeutral);
    void SaveCandidates(KFCurveNodeCandidateState& state) const;
    void RestoreCandidates(const KFCurveNodeCandidateState& state);

    void ReplaceAngles(KFCurveNode* source, KTime start, KTime stop, bool exactSpan, bool fillEmpty,
                       KTime offset);

    friend class KFCurveLayerChain;
    friend KFCurveNode* KFCurveNodeCreate(KOza* oza, KFCurveNode* parent, bool defaultOnly, bool create,
                                          bool color);

    NameInfo* mNameInfo;
    unsigned mFlags = eExpanded | eMultiLayer;
    std::int16_t mLayerType = 0;
    std::int16_t mRotationOrder = 0;
    int mLayerId = 0;
    int mReferenceCount = 0;
    /// What this node itself adds to the sum of values ids.
    unsigned mValuesUpdateId = 0;

    KFCurveNodeList mChildren;
    KFCurve* mCurve = nullptr;
    KFCurveNode* mNextLayer = nullptr;

    KFCurveNode* mParent = nullptr;
    KFCurveNodeLink mObjectLayer; ///< without a node, this one

    std::unique_ptr<Candidate> mCandidate;
    std::unique_ptr<Extras> mExtras;
};

/// The candidates of a node, its children and its later layers, as KFCurveNode::GetCandidateState saves them.
struct KFCurveNodeCandidateState {
    K_SDK_ALLOCATED

    KFCurveNodeCandidateState() = default;
    ~KFCurveNodeCandidateState();
    KFCurveNodeCandidateState(const KFCurveNodeCandidateState&) = delete;
    KFCurveNodeCandidateState& operator=(const KFCurveNodeCandidateState&) = delete;

    /// Deletes the states of children and layers.
    void Clear();

    /// Writes the record to the trace.
    void Dump(int depth) const;

    int mSpecificCandidateMethod = 0;
    int mTotalCandidateMethod = 0;
    double mCandidateTotalValue[KFCurveNode::kMaxLayeredValues] = {};
    KTime mCandidateTotalTime;

    // Of the node's own curve.
    double mCandidateSpecificValue = 0.0;
    double mFCurveValue = 0.0;
    KTime mCandidateSpecificTime;

    // Owned; null where the node has none.
    KFCurveNodeCandidateState* mSubStates[KFCurveNode::kMaxLayeredValues] = {};
    KFCurveNodeCandidateState* mLayerState = nullptr;

    int mLayerID = 0;
};

// Making nodes. The caller owns them and releases them with Destroy.

/// A node without children and curve; the data type is looked up by name.
KFCurveNode* KFCurveNodeCreate(const char* name, const char* timeWarpName, const char* dataTypeName,
                               int layerType, int layerId);
KFCurveNode* KFCurveNodeCreate(const char* name, KDataType* dataType, int layerType, int layerId);
KFCurveNode* KFCurveNodeCreate(KFCurveNode* templateNode);

/// A node with a child for each member of the data type, and without curves.
KFCurveNode* FCurveNodeCreateFromDataType(KDataType* dataType, const char* name);

/// Reads the next "Channel" field of the block being read. Null when there is none left.
///
/// With a parent, which then owns the node, the field is read into the child that it belongs to, unless
/// another field of the same block was; one that matches no child is created or, always below a node with a
/// curve, skipped. The field behind a skipped one is read without colours.
KFCurveNode* KFCurveNodeCreate(KOza* oza, KFCurveNode* parent, bool defaultOnly, bool create, bool color);
KFCurveNode* KFCurveNodeCreate(KOza* oza, bool defaultOnly, bool color);

/// Reads the node's next layer, which the node then owns. Null when the block has none.
KFCurveNode* KFCurveNodeLayerCreate(KOza* oza, KFCurveNode* node, bool defaultOnly);

// Time warps by number, as files refer to them.

/// Installs the set that storage looks time warps up in, or none with null. Its keys are the nodes, its
/// values their numbers. The caller owns the set and retains the nodes in it.
void KFCurve_SetTWSet(KSet* set);
KFCurveNode* KFCurve_FindTWFromNickNumber(int nickNumber);
/// False, and the number untouched, for a node that is not in the set.
bool KFCurve_FindNickNumberFromTW(int& nickNumber, KFCurveNode* timeWarp);

} // namespace ozaplugins_200602_KFCurve
