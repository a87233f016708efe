#pragma once

#include "host/api/mfnanimcurve.h"
#include "host/api/mfngeometry.h"
#include "kbaselib/kaddressmap.h"
#include "kbaselib/kmatrix.h"
#include "ozafilesdk/io/kozapluginbase.h"
#include "ozafilesdk/kozaimporter.h"
#include "plugin/import/importtexts.h"
#include "plugin/ozatavosdkmanager.h"
#include "plugin/ozatavowarnings.h"

#include <map>
#include <optional>
#include <set>
#include <span>

namespace ozaplugins_200602 {
class KOzaConstraint;
class KOzaConstraintAim;
class KOzaConstraintSingleChainIK;
class KOzaLink;
class KOzaMaterial;
class KOzaMesh;
class KOzaTexture;
class KOzaTransformConverter;
} // namespace ozaplugins_200602

class GeometryHistory;
class ImportedShaders;
class MDGModifier;
class TemporaryHostChanges;

// What the stages below work on.
using ozaplugins_200602::KFCurve;
using ozaplugins_200602::KFCurveNode;
using ozaplugins_200602::KgeAMatrix;
using ozaplugins_200602::KOzaConstraint;
using ozaplugins_200602::KOzaConstraintAim;
using ozaplugins_200602::KOzaConstraintSingleChainIK;
using ozaplugins_200602::KOzaGeometry;
using ozaplugins_200602::KOzaImporter;
using ozaplugins_200602::KOzaLink;
using ozaplugins_200602::KOzaMaterial;
using ozaplugins_200602::KOzaMatrix;
using ozaplugins_200602::KOzaMesh;
using ozaplugins_200602::KOzaNode;
using ozaplugins_200602::KOzaNurb;
using ozaplugins_200602::KOzaObject;
using ozaplugins_200602::KOzaPose;
using ozaplugins_200602::KOzaScene;
using ozaplugins_200602::KOzaTakeNode;
using ozaplugins_200602::KOzaTexture;
using ozaplugins_200602::KOzaUserProperty;
using ozaplugins_200602::KOzaVector4;
using ozaplugins_200602::KOzaXMatrix;
using ozaplugins_200602::KProperty;
using ozaplugins_200602::KSdkVector;
using ozaplugins_200602::KString;
using ozaplugins_200602::KTime;

/// One import: reads a file of any format that the SDK knows into the host.
///
///     OzaTavoImport import;
///     import.OpenProject("scene.oza");
///     import.SetTakeName(import.GetImporter()->GetTakeInfo(0)->mImportName);
///     status = import.Import(nullptr);
///
/// The options are those of OzaTavoUserParams. Its load mode decides what becomes of the open scene: the file
/// moves the nodes of the same names there (exclusive merge), adds what is missing as well (merge), or comes
/// in as a whole (create), in place of the open scene when imports have a window.
///
/// The file goes through stages, in the order of Import: it is read, made ready in the SDK's scene, and only
/// then built in the host. What fails before that leaves the open scene as it was. Each stage stands in a
/// source of its own, and begins below with what the driver calls. Those that build ask OzaSdkIsMemoryLow()
/// between two nodes, and stop then.
class OzaTavoImport : public ozaplugins_200602::KOzaPluginImportBase {
public:
    /// Opens the file, in place of the one before. Fails for want of memory alone: the import tells what is
    /// wrong with the file.
    MStatus OpenProject(const MString& fileName);
    /// Knows the takes of the open file; null before there is one.
    KOzaImporter* GetImporter() const { return mImporter; }
    /// The take to import from an OZA file.
    void SetTakeName(const char* name) { mTakeName = name; }

    /// A file imports once. The options are the importer's, or null, and stay the caller's. A failure has
    /// been told to the user and to the log; the status tells the reason, too.
    MStatus Import(ozaplugins_200602::KStreamOptions* options);

    /// Adds a warning to the log and, when imports have a window, shows it in a dialog: a line for each text.
    void Warn(const char* title, OzaTavoWarnings::Lines lines, KTavoWarnOnce* once = nullptr);
    /// The same with a list of names between the texts.
    void WarnOfNames(const char* title, OzaTavoWarnings::Lines lines, const KSdkVector<KString>& names,
                     OzaTavoWarnings::Lines moreLines = {});

    OzaTavoSdkManager& GetManager() { return *mManager; }
    KOzaScene& GetScene() const { return *mScene; }

    // Curves: all motion goes this way. Each value is divided by the divisor, and slopes follow the type of
    // the host's curve. The file's own curve may change: keys at one time are moved apart.

    /// Gives an attribute the keys of a curve, in place of those that it has. Where a character node animates
    /// the attribute, that node gets them. A curve without keys changes nothing but a lock and the value that
    /// such a node has for the attribute.
    ///
    /// The user decides about attributes that are locked. Fails when the attribute is missing or takes no
    /// keys.
    MStatus SetTavoCurve(const MFnDependencyNode& node, const char* attribute, KFCurve& curve,
                         MFnAnimCurve::AnimCurveType type, double divisor);
    MStatus SetTavoCurve(const MPlug& plug, KFCurve& curve, MFnAnimCurve::AnimCurveType type, double divisor);
    /// The same for a curve of the host, which exists whatever it drives. A curve without keys leaves it one
    /// key at time 0, if it has any.
    MStatus SetTavoCurve(MFnAnimCurve& hostCurve, KFCurve& curve, MFnAnimCurve::AnimCurveType type,
                         double divisor);
    /// The plug that an attribute's keys and values go to: the attribute's own, or that of a character node
    /// which animates it. Null when the node lacks the attribute.
    static MPlug FindAnimatedPlug(const MFnDependencyNode& node, const char* attribute);
    static MPlug FindAnimatedPlug(const MPlug& plug);
    /// Whether another value than the time drives the plug, and the user protects such keys. Then the log
    /// tells that those of the curve are left out.
    bool HasProtectedDriver(const MPlug& plug, const KFCurve& curve);

protected:
    // The whole. Whoever derives from the import sees its scene between these.

    MStatus ReadScene(ozaplugins_200602::KStreamOptions* options);
    MStatus PrepareScene();
    MStatus BuildHostScene();
    void DestroyScene();
    /// What the reader had to tell, and why the import failed, if it did.
    void TellOutcome(const MStatus& status);

    // The file's scene, ready for the host.

    /// Whether transforms are told as in old versions of OZA files.
    bool IsOldVersion() const;
    /// Whether the file tells orients and pivots. OZA files before version 6 and other formats don't.
    bool HasPivotsInFile() const;
    void MakeMissingBindPoses();
    void SetTake();
    void ConvertPivots();
    void FillTarnSelNodeArray();
    void ReplaceReservedCameras();
    void GiveHostNames();
    void ReplaceNullsUsedAsLinks();
    void SetPlaybackRange();
    void SetDeferredTexts();
    void DisplayBlendShapeImportWarningDialog();

    // Pivots and rotation spaces.

    void CheckBadScale();
    void ValidatePreAndPostJoints(KOzaNode* root);
    void EnablePivotUse(KOzaNode* root);
    void RemoveRotationPivotOnNotPresentNode(KOzaNode* root);
    void SetTavoPivotsRecursive(KOzaNode* root);
    void SetTavoPivots(KOzaNode& node);
    void SetHostRotationSpace(KOzaNode& node);
    void RemoveRotationSpace(KOzaNode& node);
    void RemoveRotationLimits(KOzaNode& node, const char* reason);

    // The world transform.

    /// The root helpers of motion capture files. They are renamed.
    bool IsAlternativeOzaRootNode(KOzaNode* node) override;
    /// Neither do nodes that the host has already.
    bool NeedOzaRoot(KOzaNode* node) override;
    void ComputeWorldTransform(KgeAMatrix& matrix) override;
    void CustomApplyWorldTransform(KOzaNode* node, KgeAMatrix& matrix, bool isIdentity) override;
    /// Has a node's motion hold a transform that would stand above it. Its limits go.
    void ApplyTransform(KOzaNode& node, const KOzaXMatrix& above,
                        ozaplugins_200602::KOzaTransformConverter& converter);
    void ApplyWorldTransform(KOzaNode& rootHelper);
    void PropagateWorldTransformToChildrenOf(KOzaNode* root);
    /// Nodes that a merge found at the top of the host's scene have nothing there that keeps them upright:
    /// they get the turn that a new one would get from the file's world and the root helper above it. What
    /// stands below anything in the host keeps the file's values.
    void SetFoundNodesUpright();
    void MergeMeshOnNormalPerPolyVertex(KOzaNode* root);

    // The host's nodes, with their user properties. Each kind makes what the node becomes, and gives the node
    // its path; where the host refuses, there is none.

    void ImportGeometry();
    /// Makes the node, unless it is there, and before it whatever is missing above.
    void ImportGeometry(OzaTavoNode* node);
    /// Makes what the node is by itself, whatever constraints would make of it.
    void CreateHostNode(OzaTavoNode& node);
    /// Gives a host node that a merge found the geometry that it lacks. Its transform and keys stay.
    void CompleteHostNode(OzaTavoNode& node);
    void CreateMarkerGeometry(OzaTavoNode& node);
    /// The type is that of KOzaSkeleton.
    void CreateSkeletonGeometry(OzaTavoNode& node, int type);
    /// A null, or the group of a camera with that camera.
    void CreateGroupGeometry(OzaTavoNode& node);
    void CreateNullGeometry(OzaTavoNode& node);
    void CreateJointGeometry(OzaTavoNode& node);
    void CreateZelEffectorGeometry(OzaTavoNode& node);
    /// Makes a namespace current. Answers whether it is new.
    bool createNameSpace(const KString& nameSpace, bool keepCurrent);

    /// The host node that the node's own is to stand below; null at the top.
    MObject FindHostParent(const KOzaNode& node) const;
    /// A new host node of a type for the node, unless it has one. When the host refuses, prints the error and
    /// answers null.
    MObject CreateTransform(OzaTavoNode& node, const char* type, const char* error);
    /// A shape is called after its node: the host's own names would clash with those of children.
    static MObject CreateShape(const OzaTavoNode& node, const char* type, const MObject& transform);
    static void NameShape(const OzaTavoNode& node, const MObject& shape);
    /// Gives a host node to the node, whose name and user properties it gets.
    void TakeHostNode(OzaTavoNode& node, const MObject& object);

    void CreateMeshGeometry(OzaTavoNode& node);
    void CreateNurbGeometry(OzaTavoNode& node);
    /// A deformer for the shapes of a geometry, which are added to it with their animation.
    static void PrepareShapes(const KOzaGeometry& geometry, const MObject& transform);

    void CreateLightGeometry(OzaTavoNode& node);
    /// With the group above it, if the file has one.
    void CreateCameraGeometry(OzaTavoNode& node, OzaTavoNode* group);
    void ConnectCameraTargets();
    /// Has a camera's locator become the node that it stands for. False when that is another one.
    bool TakeLocator(OzaTavoNode& target, const MObject& locator);

    void AddUserProperties(const MFnTransform& transform, OzaTavoNode& node);
    void AddUserProperty(KOzaUserProperty& property, const MFnTransform& transform, OzaTavoNode& node);

    // Materials and textures.

    void BuildMaterialInformation(KOzaNode* root);
    void BuildMaterialInformation(OzaTavoNode& node, ImportedShaders& shaders);

    // Constraints.

    /// They come with new scenes only.
    static bool AreConstraintsWanted();
    void ImportConstraints();

    struct ConstraintKind;
    struct ConstraintValue;
    // These answer false for a constraint that can't be made.
    bool ImportConstraint(const ConstraintKind& kind, KOzaConstraint& constraint);
    bool ImportSingleChainIK(KOzaConstraintSingleChainIK& ik, KString& lostEffectors);

    /// Null, and a line in the log, for an object that has no node in the host.
    OzaTavoNode* FindHostNode(const KOzaConstraint& constraint, KOzaObject* object);
    KSdkVector<OzaTavoNode*> FindHostSources(KOzaConstraint& constraint);
    void ConnectSources(KOzaConstraint& constraint, const KSdkVector<OzaTavoNode*>& sources,
                        const MFnDependencyNode& target, MDGModifier& modifier);
    void ConnectConstrainedNode(const ConstraintKind& kind, KOzaConstraint& constraint, OzaTavoNode& node,
                                const MFnDependencyNode& target, MDGModifier& modifier);
    void ImportWorldUp(KOzaConstraintAim& aim, const MFnDagNode& target);
    void ImportPoleVectorConstraint(KOzaConstraintSingleChainIK& ik, const OzaTavoNode& first,
                                    const MFnIkHandle& handle);
    void ImportHandleValues(KOzaConstraintSingleChainIK& ik, MFnIkHandle& handle);
    /// Has the effector's place taken by the handle of a chain.
    static void BecomeHandle(OzaTavoNode& effector, MFnIkHandle& handle);
    /// Puts the host nodes of the children below that of the node.
    static void AdoptChildren(const OzaTavoNode& node);

    void SetSourceWeight(const MPlug& plug, KOzaObject* source, KOzaConstraint& constraint);
    void ImportConstraintValue(const KOzaConstraint& constraint, KProperty* property, const MPlug& plug,
                               const ConstraintValue& value);

    // What moves. Nodes that a merge found keep the keys of what the file leaves still.

    void ImportAnimation(KOzaNode* root);
    void ImportAttributeAnimation(OzaTavoNode& node);
    /// A found node that the file doesn't move stays as it is, rather than lose its keys, where the axes or
    /// pivots differ only because the file has none.
    void ImportTransformAnimation(OzaTavoNode& node);
    /// Values and keys alone: the transform has its pivots and order already.
    void ImportTransformAnimation(MFnTransform& transform, OzaTavoNode& node);
    /// Has the file's values replace the host's keys for rotation or translation on axes where the file has
    /// none. Answers whether a curve with more than one key was among them.
    bool ReplaceRemainingKeys(const MFnTransform& transform, const OzaTavoNode& node, bool isRotation);
    /// Where the node stands at the host's time.
    void SetDefaultGeometry(OzaTavoNode& node, MFnTransform& transform);
    static void ImportRotationOrder(MFnTransform& transform, const OzaTavoNode& node);
    static void ImportPivots(MFnTransform& transform, OzaTavoNode& node);
    static void ImportPivotsOfOldFile(MFnTransform& transform, OzaTavoNode& node);
    static void ImportLimits(const MFnTransform& transform, OzaTavoNode& node);
    static void ImportIKSettings(OzaTavoNode& node);
    void ImportAnimationVisibility(OzaTavoNode& node);

    struct AnimatedValue;
    /// Keys come from one take, present values from the other; each may be null.
    void ImportAnimatedValues(const MFnDependencyNode& target, KOzaTakeNode* motion, KOzaTakeNode* rest,
                              std::span<const AnimatedValue> values);
    void ImportEffectorAnimation(OzaTavoNode& node);
    void ImportAnimationLight(OzaTavoNode& node);
    void ImportAnimationCamera(OzaTavoNode& node);
    void ImportCameraGroupAnimation(OzaTavoNode& camera);

    void ImportUserProperties(OzaTavoNode& node);
    void ImportUserProperty(KOzaUserProperty& property, const MFnTransform& transform, const MPlug& plug,
                            OzaTavoNode& node);
    void ImportShapeAnimation(OzaTavoNode& node);
    /// Targets for the shapes, on that deformer or on a new one.
    void BuildShapes(OzaTavoNode& node, const MObject& base, const MObject& existingDeformer);
    /// Leaves the shapes as they are.
    void AnimateShapes(OzaTavoNode& node, const GeometryHistory& history);

    // Skins, which are bound while the host stands in the bind pose.

    /// Where nodes will be turned in the host otherwise than in the file, what binds them follows. The
    /// function answers how a node is turned in its own space, or nothing.
    void TurnBindings(std::optional<KOzaXMatrix> (*findTurn)(const KOzaNode& node));
    void BindSkins();
    void GoToBindPoses(TemporaryHostChanges& changes);
    void BuildClusterInformation(KOzaNode* root);
    void BuildClusterInformation(OzaTavoNode& node);
    void BuildWeightedDeformers(OzaTavoNode& node, const KSdkVector<KOzaLink*>& links);
    void BuildRigidBinding(OzaTavoNode& node, const KSdkVector<KOzaLink*>& links);
    void BuildSmoothBinding(OzaTavoNode& node, const KSdkVector<KOzaLink*>& links);
    void WarnOfParentedSkin(const OzaTavoNode& node, const KSdkVector<KOzaLink*>& links);

    // These come with the file. The manager owns the importer, the scene and all in it.
    std::optional<OzaTavoSdkManager> mManager;
    KOzaImporter* mImporter = nullptr;
    /// Written when the import ends.
    std::optional<ozaplugins_200602::OzaLogFile> mLog;
    KString mTakeName;

    // These exist while Import runs.
    KOzaScene* mScene = nullptr;
    OzaTavoNode* mRoot = nullptr;

    /// The nodes that the host is to have, in the order of the file.
    KSdkVector<OzaTavoNode*> mNodes;
    /// By node that was built: the node or, when the host has none for it, the nearest above that has one.
    ozaplugins_200602_KBaselib::KAddressMap<KOzaNode, OzaTavoNode*> mHostNodes;
    /// The host's namespaces, by the one that they stand in.
    std::map<KString, std::set<KString>> mNameSpaces;
    std::optional<KString> mCurrentNameSpace;
    /// The locators that a new camera came with.
    struct CameraTargets {
        OzaTavoNode* Camera;
        MObject Aim;
        MObject Up;
    };
    KSdkVector<CameraTargets> mCameraTargets;
    /// OZA files of old versions tell pre- and post-rotations in another way.
    bool mIsOldFile = false;
    /// From the file's world to the host's; none where both are the same.
    std::optional<KOzaXMatrix> mWorldTransform;
    /// The time that the host shows: there its nodes get their values.
    KTime mHostCurrentTime;

    /// What the user wants with the animation of locked attributes.
    enum ELockedAnswer : int { eUnlockAll = 0, eUnlockOne = 1, eKeepAllLocked = 2 };
    bool MayUnlock(const KString& message);
    void LogDrivenKeys(const MPlug& plug, const KFCurve& curve);
    ELockedAnswer mLockedAnswer = eUnlockOne;
    KTavoWarnOnce mNonKeyableWarning;

    /// Texts of string attributes, which are set when everything is built.
    struct DeferredText {
        MPlug Plug;
        KString Text;
    };
    KSdkVector<DeferredText> mDeferredTexts;
    /// The nodes whose blend shapes took no animation, each once.
    KSdkVector<OzaTavoNode*> mFailedBlendShapes;
};

/// Whether a node is what the host makes above a camera that looks at something.
bool IsCameraGroup(const KOzaNode* node);
/// Whether a skeleton node is no more than a place, and becomes no joint.
bool IsRootWithoutLimbs(const KOzaNode& node);
/// Whether a node takes back the scale of its parent, and has one to take back. Cameras and lights are left
/// out: they have no size.
bool TakesBackScale(const KOzaNode& node);
/// The host's type for a node that is no joint by itself. Only joints can take back a scale.
const char* GetTransformType(const KOzaNode& node);
