#pragma once

#include "host/api/miterators.h"
#include "host/api/mselection.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/io/kozapluginbase.h"
#include "ozafilesdk/kozaexporter.h"
#include "plugin/export/bindposes.h"
#include "plugin/export/exporttexts.h"
#include "plugin/export/fileworld.h"
#include "plugin/export/layermapping.h"
#include "plugin/geometryhistory.h"
#include "plugin/nodevisibility.h"
#include "plugin/ozatavosdkmanager.h"
#include "plugin/ozatavowarnings.h"

#include <initializer_list>
#include <optional>
#include <span>

class MFnAnimCurve;
class MFnBlendShapeDeformer;
class MFnMesh;
class MFnSkinCluster;

namespace ozaplugins_200602 {
class KOzaMesh;
class KOzaShape;
} // namespace ozaplugins_200602

// What the stages below work on.
using ozaplugins_200602::KFCurve;
using ozaplugins_200602::KFCurveNode;
using ozaplugins_200602::KOzaConstraint;
using ozaplugins_200602::KOzaExporter;
using ozaplugins_200602::KOzaGeometry;
using ozaplugins_200602::KOzaLink;
using ozaplugins_200602::KOzaMaterial;
using ozaplugins_200602::KOzaMatrix;
using ozaplugins_200602::KOzaMesh;
using ozaplugins_200602::KOzaNode;
using ozaplugins_200602::KOzaPose;
using ozaplugins_200602::KOzaScene;
using ozaplugins_200602::KOzaShape;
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
    /// For the log alone.
    void LogWarning(std::initializer_list<KString> lines);

    OzaTavoSdkManager& GetManager() { return *mManager; }
    /// Gone after a failure.
    KOzaScene& GetScene() const { return *mScene; }

    // Selections.

    /// False for what lies outside the selection that is exported, and for nothing else.
    bool IsWanted(const MObject& node) const { return !mIsSelectionOnly || mSelection.hasItem(node); }
    /// Whether a node is there for its place in the hierarchy alone, without what it shows.
    bool IsAddedParent(const MObject& node) const { return mAddedParents.hasItem(node); }

    /// The way to the shape that the record's geometry was read from.
    static MDagPath GetShapePath(const OzaTavoNode& node);

    // Curves.

    /// Fills a curve from a host curve, every value times the factor. Keys are copied, unless resampling is
    /// asked for. A host curve without keys changes nothing.
    static void SetFCurve(const MFnAnimCurve& source, KFCurve& curve, bool resample, double factor);
    /// The same for an attribute of a transform and the curve at root / channel / axis.
    static void SetFCurve(const MFnTransform& transform, const char* attribute, KFCurveNode& root,
                          const char* channel, const char* axis, bool resample, double factor);

private:
    // The whole.

    OzaTavoWarnings GetWarnings() const;
    /// A dialog alone, for what the log tells in more detail.
    void ShowWarning(const KString& message) const;
    MStatus BuildScene();
    MStatus WriteOzaFile(const char* fileName, KOzaExporter::EFileFormat format);
    MStatus FindSelection();
    void ExportDeformers();
    void DestroyTemporaryNodes();
    void SetTakeInfos();

    // The hierarchy: a record for each host node that is exported, and then its place.

    MStatus BuildGeometry();
    void BuildHierarchy();
    static bool IsExportable(const MDagPath& path);
    // What a host node becomes, by its kind; null when it is left out. Some are there for their place in the
    // hierarchy alone.
    OzaTavoNode* BuildNode(const MDagPath& path, bool isForItsPlace);
    /// Without attribute.
    OzaTavoNode* BuildPlainNode(const MDagPath& path);
    OzaTavoNode* BuildNullGeometry(const MDagPath& path);
    OzaTavoNode* BuildTransformGeometry(const MDagPath& path);
    OzaTavoNode* BuildJointGeometry(const MDagPath& path);
    OzaTavoNode* BuildEffectorGeometry(const MDagPath& path);
    OzaTavoNode* BuildLightGeometry(const MDagPath& path);
    OzaTavoNode* BuildCameraGeometry(const MDagPath& path);
    void WriteNodeJoint(OzaTavoNode& node);
    void SetTheParent(OzaTavoNode& node);
    void AddUserProperties(OzaTavoNode* root);
    void AddUserProperties(const MFnTransform& transform, OzaTavoNode& node);

    // Meshes and surfaces, with their materials.

    /// What the geometry of a transform is read from.
    struct GeometrySource {
        /// Which child of the transform shows it.
        int ShapeIndex = -1;
        MObject Shape;
        /// The shape before it was bound to joints or handles; the shape itself when it isn't bound.
        MObject Undeformed;
        /// What the first deformer that binds it gets; null when there is none.
        MObject Input;
    };

    OzaTavoNode* BuildMeshGeometry(const MDagPath& path);
    OzaTavoNode* ExportGeometryNurb(const MDagPath& path);
    /// Finds the first shape of a kind below a transform, or a later one when only that is bound. What would
    /// get into its points is turned off for a while.
    bool FindObject(const MDagPath& path, MFn::Type kind, TemporaryHostChanges& changes,
                    GeometrySource& source);
    void WriteNodeMesh(const MFnMesh& shape, OzaTavoNode& node, const GeometrySource& source);
    void WriteNodeNurb(OzaTavoNode& node, const GeometrySource& source);
    void WarnForDuplicates(const KOzaMesh& mesh, const char* name);
    /// Gives each corner of a mesh with hard edges a point of its own. Links and shapes follow.
    void SplitMeshOnNormalPerPolyVertex(OzaTavoNode* root);

    void SetVertexColors(KOzaMesh& mesh, const MFnMesh& source);
    /// Materials, textures and UV sets.
    void SetMeshMaterials(const MFnMesh& shape, OzaTavoNode& node);
    /// The same for a surface; other nodes stay as they are.
    void SetNodeGeometryMaterial(OzaTavoNode& node);
    /// The surface shader of a shading group; null when it has none.
    static MObject FindShader(const MObject& shadingGroup);
    /// Brings a shader into the layers of the node's geometry. Null is that of polygons without one.
    KLayerMapping DefineMapping(const MObject& shader, OzaTavoNode& node);
    /// Tells each polygon what its mapping has in each layer.
    static void FillLayerData(KOzaGeometry& geometry,
                              const ozaplugins_200602::KSdkVector<KLayerMapping>& mappings,
                              const ozaplugins_200602::KSdkVector<int>& mappingOfPolygon);

    // Transforms, and what moves.

    void ExportTransform(OzaTavoNode& root);
    void ExportTransformOf(OzaTavoNode& node);
    void ExportPivots(OzaTavoNode& node, KOzaNode::EPivotSet set);
    void AdjustTransform(OzaTavoNode& node, const MFnTransform& transform);
    void ExportRotationOrder(OzaTavoNode& node);
    void ExportLimits(OzaTavoNode& node);
    void ExportIKSettings(OzaTavoNode& node);
    void ExportDefaultTransform(const MFnTransform& transform, OzaTavoNode& node);
    bool ExportAnimatedVisibility(OzaTavoNode& node);
    void ExportAnimation(OzaTavoNode& node, const MFnTransform& transform);
    void ExportUserProperties(OzaTavoNode& node, const MFnTransform& transform);

    /// A value of a node's takes, and the host's attribute that it comes from.
    struct AnimatedValue {
        KFCurve* (KOzaTakeNode::*GetCurve)();
        const char* Attribute;
        double Factor;
    };
    /// Brings what is animated of these values into the node's export take. False when nothing is.
    bool ExportAnimatedValues(OzaTavoNode& node, const MObject& source,
                              std::span<const AnimatedValue> values);

    // What moves a node, and isn't a curve over time: files don't hold it.

    /// Takes note of what drives a value that has a curve in the file.
    void NoteDriver(const OzaTavoNode& node, const MPlug& plug);
    /// The same for all connected plugs of the node's transform.
    void NoteDrivers(const OzaTavoNode& node, const MFnTransform& transform, const MPlugArray& connected);
    void NoteChains();
    /// Names the nodes that this moves as time goes by.
    void WarnOfDrivenNodes();

    // Lights, cameras and effectors. What exports curves tells whether there are any.

    bool ExportNodeAttribute(OzaTavoNode& node);
    void ExportLightAttributesDefaults(const MDagPath& path, OzaTavoNode& node);
    bool ExportLightAttributesCurves(OzaTavoNode& node);
    void ExportCameraAttributesDefaults(OzaTavoNode& node, const KTavoExportCameraInfo& info);
    void ExportCameraTargets(OzaTavoNode& node, const MFnDependencyNode& group);
    void ExportCameraCurvesDefaults(OzaTavoNode& node, const KTavoExportCameraInfo& info);
    bool ExportCameraCurves(OzaTavoNode& node, const KTavoExportCameraInfo& info);
    void ExportIKMarkerAttributesDefaults(const MDagPath& path, OzaTavoNode& node);
    bool ExportIKMarkerAttributesCurves(OzaTavoNode& node);

    // Clusters, skins and their bind poses.

    void ExtractGlobalTransforms(OzaTavoNode* root);
    void ExportRigidBinding(OzaTavoNode* root);
    void ExportRigidBinding(OzaTavoNode& handle, const MObject& cluster);
    void ExportClusterMember(const MObject& cluster, const MDagPath& shape, const MObject& component,
                             const BindPoses::Members& nodes);
    void ExportSmoothBinding();
    void ExportSmoothBinding(const MFnSkinCluster& skin, const MObject& shape);
    /// The record whose geometry was read from a shape; null when there is none. Of several instances, it is
    /// the first.
    OzaTavoNode* FindNodeOfGeometry(const MObject& shape) const;
    /// The same for a shape whose deformers are exported.
    OzaTavoNode* FindBoundNode(const MObject& shape) const;
    /// Ties no points yet.
    KOzaLink& AddLink(const BindPoses::Member& geometry, const BindPoses::Member& node,
                      KOzaLink::ELinkMode mode);

    // Blend shapes.

    void ExportShape(OzaTavoNode* root);
    void SetShapeOnModels(OzaTavoNode& node, const MObject& shape, const MFnBlendShapeDeformer& deformer);
    void AddShape(OzaTavoNode& node, const MPlug& weight, const MObject& target,
                  KTavoWarnOnce& invalidTarget);
    void SetWeight(OzaTavoNode& node, int shapeIndex, const MPlug& weight);
    /// The normals of a target as a mesh has its own: by point or by corner.
    static void ReadTargetNormals(const MObject& target, const KOzaMesh& mesh, KOzaShape& shape);

    // Constraints.

    struct ConstraintKind;
    void ExportConstraint();
    void ExportConstraint(const ConstraintKind& kind, const MFnDagNode& source);
    void ExportConstrainedObject(const ConstraintKind& kind, const MFnDagNode& source,
                                 KOzaConstraint& constraint);
    /// The record of a host node; null when it is not exported.
    OzaTavoNode* FindExportedNode(const MObject& node) const;
    /// The record of the node that feeds an element of "target"; null when there is none.
    OzaTavoNode* FindConstraintSource(const MPlug& target) const;
    void ExportConstraintSources(const MFnDependencyNode& source, KOzaConstraint& constraint);

    // What the kinds have beside these.
    void ExportOffset(const MFnDagNode& source, KOzaConstraint& constraint);
    void ExportPositionOffset(const MFnDagNode& source, KOzaConstraint& constraint);
    void ExportAim(const MFnDagNode& source, KOzaConstraint& constraint);
    void ExportSingleChainIK(const MFnDagNode& source, KOzaConstraint& constraint);

    // Settings of the scene.

    void WarnForNamespacesInFirstChildren();
    void SetGlobalTimeFrame();

    // These come with the export. The manager owns the scene and all in it.
    std::optional<OzaTavoSdkManager> mManager;
    KOzaScene* mScene = nullptr;
    OzaTavoNode* mRoot = nullptr;
    ozaplugins_200602::OzaLogFile* mLog = nullptr;
    /// What the writer of the file had to tell.
    KString mMessage;

    bool mIsSelectionOnly = false;
    MSelectionList mSelection;
    MSelectionList mAddedParents;

    /// What something else than the time may move, with the node that the file has for it.
    struct DrivenPlug {
        MObject Node;
        MPlug Plug;
    };
    ozaplugins_200602::KSdkVector<DrivenPlug> mDrivenPlugs;

    /// Converts what the host tells in terms of its world, such as bind poses.
    FileWorld mWorld;
    BindPoses mBindPoses{*this, mWorld};

    /// By their shaders.
    HostObjectMap<KOzaMaterial*> mMaterials;
    KTavoWarnOnce mWrapWarning{sgPoppedOnce_UI_NOTE};
    /// The size of limb nodes.
    double mJointDisplayScale = 100;
    /// Targets whose points went into a shape: they are not written themselves.
    ozaplugins_200602::KSdkVector<OzaTavoNode*> mTemporaryNodes;
};
