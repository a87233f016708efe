#pragma once

#include "host/api/miterators.h"
#include "host/api/mselection.h"
#include "kbaselib/klogfile.h"
#include "ozafilesdk/io/kozapluginbase.h"
#include "ozafilesdk/kozaexporter.h"
#include "plugin/export/fileworld.h"
#include "plugin/ozatavosdkmanager.h"

#include <initializer_list>
#include <optional>

class MFnAnimCurve;
class MFnMesh;

namespace ozaplugins_200602 {
class KOzaMesh;
}

// What the stages below work on.
using ozaplugins_200602::KFCurve;
using ozaplugins_200602::KFCurveNode;
using ozaplugins_200602::KOzaConstraint;
using ozaplugins_200602::KOzaExporter;
using ozaplugins_200602::KOzaMatrix;
using ozaplugins_200602::KOzaMesh;
using ozaplugins_200602::KOzaNode;
using ozaplugins_200602::KOzaPose;
using ozaplugins_200602::KOzaScene;
using ozaplugins_200602::KOzaTakeNode;
using ozaplugins_200602::KString;

/// What an export has to know of a camera, beside its record: it may be aimed by a group above it.
struct KTavoExportCameraInfo {
    /// The path is that of the camera's record.
    explicit KTavoExportCameraInfo(const MDagPath& path);

    /// The look-at group that is the camera's parent; null when it has none.
    MObject mLookAtObject;
    /// The camera's shape; null when the path shows no camera.
    MObject mCameraObject;
};

/// Shows a kind of warning to the user once only. Later ones of the kind stand in the log alone, and the
/// dialog says so with its note.
struct KTavoWarnOnce {
    const char* mNote;
    bool mWasShown = false;
};

/// One export: builds a scene of the SDK from what the host shows, or from what is selected there, and writes
/// it to a file.
///
///     OzaTavoExport exporter;
///     status = exporter.Export("scene.oza", KOzaExporter::eOZABinary);
///
/// The options are those of OzaTavoUserParams. The host's scene stays as it is: whoever has to change it for
/// a while does so through TemporaryHostChanges.
///
/// The export goes through stages, in the order of BuildScene. Each stands in a source of its own, and begins
/// below with what BuildScene calls. Between two nodes they ask OzaSdkIsMemoryLow(), and stop then: nothing
/// with holes is written.
class OzaTavoExport : public ozaplugins_200602::KOzaPluginBase {
public:
    /// An object exports once. A failure has been told to the user and to the log; the status tells the
    /// reason, too. An older file stays whole then.
    MStatus Export(const char* fileName, KOzaExporter::EFileFormat format);

    /// Adds a warning to the log and, when exports have a window, shows it in a dialog: a line for each text.
    void Warn(std::initializer_list<KString> lines, KTavoWarnOnce* once = nullptr);

    OzaTavoSdkManager& GetManager() { return *mManager; }
    KOzaScene& GetScene() const { return *mScene; }

    // Selections.

    /// False for what lies outside the selection that is exported, and for nothing else.
    bool IsWanted(const MObject& node) const { return !mIsSelectionOnly || mSelection.hasItem(node); }
    /// Whether a node is there for its place in the hierarchy alone, without what it shows.
    bool IsAddedParent(const MObject& node) const { return mAddedParents.hasItem(node); }

    /// Whether the host shows a node itself. A shape also needs its transform's leave.
    static bool GetNodeVisibility(const MFnDagNode& node);

    // Curves.

    enum TransformationType : int { eTranslation = 0, eRotation = 1 };

    /// Fills a curve from a host curve, every value times the factor. Keys are copied, unless resampling is
    /// asked for. A host curve without keys changes nothing.
    void SetFCurve(const MFnAnimCurve& source, KFCurve& curve, bool resample, double factor);
    /// The same for an attribute of a transform and the curve at root / channel / axis.
    void SetFCurve(const MFnTransform& transform, const char* attribute, KFCurveNode& root,
                   const char* channel, const char* axis, bool resample, double factor);

private:
    // The whole.

    MStatus BuildScene();
    MStatus WriteOzaFile(const char* fileName, KOzaExporter::EFileFormat format);
    MStatus FindSelection();
    void DestroyTemporaryNodes();
    void SetTakeInfos();

    // The hierarchy: a node for each host node that is exported, and then its place.

    MStatus BuildGeometry(MItDag::TraversalType traversal, MFn::Type filter);
    MStatus BuildHierarchy(MItDag::TraversalType traversal, MFn::Type filter);
    bool IsExportable(const MDagPath& path) const;
    OzaTavoNode* BuildEffectorGeometry(const MDagPath& path, const MFnDagNode& dagNode, bool effector);
    OzaTavoNode* BuildLightGeometry(const MDagPath& path, const MFnDagNode& dagNode);
    OzaTavoNode* BuildCameraGeometry(const MDagPath& path, const MFnDagNode& dagNode);
    void WriteNodeJoint(OzaTavoNode& node);
    void SetTheParent(OzaTavoNode& node);
    void AddUserProperties(OzaTavoNode* root);
    void AddUserProperties(const MFnTransform& transform, OzaTavoNode& node);

    // Meshes and surfaces, with their materials.

    OzaTavoNode* BuildMeshGeometry(const MDagPath& path, const MFnDagNode& dagNode);
    OzaTavoNode* ExportGeometryNurb(const MDagPath& path, const MFnDagNode& dagNode);
    void WriteNodeMesh(const MFnMesh& shape, OzaTavoNode& node, const MObject& undeformed,
                       const MObject& input);
    void SetNodeGeometryMaterial(OzaTavoNode& node);
    bool SetVertexColors(KOzaMesh& mesh, const MFnMesh& source);
    void SplitMeshOnNormalPerPolyVertex(OzaTavoNode* root);

    // Transforms, and what moves.

    MStatus ExportTransform(OzaTavoNode& root);
    void ExportPivots(OzaTavoNode& node, KOzaNode::EPivotSet set);
    void ExportLimits(OzaTavoNode& node);
    void ExportRotationOrder(OzaTavoNode& node);
    void ExportDefaultTransform(const MFnTransform& transform, KOzaTakeNode& takeNode);
    bool ExportAnimatedVisibility(OzaTavoNode& node, KFCurve& curve);
    void ExportUserProperties(OzaTavoNode& node, const MFnTransform& transform);
    void AdjustTransform(OzaTavoNode& node, const MFnTransform& transform);

    // Lights, cameras and effectors. The curves tell whether there are any.

    void ExportLightAttributesDefaults(const MDagPath& path, OzaTavoNode& node);
    bool ExportLightAttributesCurves(OzaTavoNode& node);
    void ExportCameraAttributesDefaults(OzaTavoNode& node, const KTavoExportCameraInfo& info);
    void ExportCameraCurvesDefaults(OzaTavoNode& node, const KTavoExportCameraInfo& info);
    bool ExportCameraCurves(OzaTavoNode& node, const KTavoExportCameraInfo& info);
    void ExportIKMarkerAttributesDefaults(const MDagPath& path, OzaTavoNode& node);
    bool ExportIKMarkerAttributesCurves(OzaTavoNode& node);

    // Clusters, skins and their bind poses.

    void ExtractGlobalTransforms(OzaTavoNode* root);
    void ExportRigidBinding(OzaTavoNode* root);
    void ExportSmoothBinding();

    // Blend shapes.

    void ExportShape(OzaTavoNode* root);

    // Constraints.

    MStatus ExportConstraint(OzaTavoNode* root);
    static bool IsVectorPlugAnimated(const MPlug& plug, bool requireKeys);
    void SetConstraintFCurveValue(const MPlug& plug, KFCurve& curve, double factor);
    void SetOffsetCurve(KOzaConstraint& constraint, const MPlug& plug, double factor);
    bool SetTargetWeight(const MPlug& plug, KFCurve& curve, double& weight);
    void UpdateTransfoWithRestPose(OzaTavoNode& node, const MObject& constraint, TransformationType channel);
    static bool FindConstrainedObjectWithPairBlend(MPlug& plug, TransformationType channel);

    // Settings of the scene.

    void SetGlobalTimeFrame();

    // These come with the export. The manager owns the scene and all in it.
    std::optional<OzaTavoSdkManager> mManager;
    KOzaScene* mScene = nullptr;
    OzaTavoNode* mRoot = nullptr;
    ozaplugins_200602::OzaLogFile* mLog = nullptr;

    bool mIsSelectionOnly = false;
    MSelectionList mSelection;
    MSelectionList mAddedParents;

    /// Converts what the host tells in terms of its world, such as bind poses.
    FileWorld mWorld;

    /// The size of limb nodes.
    double mJointDisplayScale = 100;
    /// Targets whose points went into a shape: they are not written themselves.
    ozaplugins_200602::KSdkVector<OzaTavoNode*> mTemporaryNodes;
};
