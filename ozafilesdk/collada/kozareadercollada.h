#pragma once

#include "kbaselib/knamemap.h"
#include "kbaselib/ksdkvector.h"
#include "ozafilesdk/collada/daeelement.h"
#include "ozafilesdk/collada/daelog.h"
#include "ozafilesdk/io/kozareader.h"
#include "ozafilesdk/nodes/kozanode.h"

#include <memory>

namespace ozaplugins_200602 {

struct DAE_TransformElement;
class KOzaLink;
class KOzaMaterial;
class KOzaPose;
class KOzaSceneInfo;
class KOzaShape;
class KOzaTexture;

/// Reads COLLADA 1.4 documents.
///
/// The nodes of the scene that a document shows come with their geometry, materials, skins, shapes, cameras
/// and lights, named by their ids, and with their motion in the take "Take 001". Where a document has other
/// axes or units than Y up and centimetres, the node "Oza_Root" above all others brings them here.
///
/// What the format allows and a scene can't hold is passed over, with a warning in "log.txt". What breaks the
/// format fails, and leaves the scene as it was.
class KOzaReaderCollada : public KOzaReader {
public:
    explicit KOzaReaderCollada(KOzaSdkManager& manager);
    ~KOzaReaderCollada() override;

    /// Tries the file. Read opens it again.
    bool FileOpen(const char* fileName) override;
    bool FileClose() override;
    bool IsFileOpen() const override { return mFile != nullptr; }

    /// Nothing is known of the frames before a Read: there are none.
    KStreamOptions* GetReadOptions(bool parseFile) override;
    /// The options must be there, and change nothing.
    bool Read(KOzaScene& scene, KStreamOptions* options) override;

    // Copies of what a document shows more than once. The first object becomes like the second one; links
    // and poses keep their nodes. Those with an answer say whether all of it can be copied.

    bool CopyScene(KOzaScene* dest, KOzaScene* src);
    bool CopyNodeHierarchy(KOzaNode* dest, KOzaNode* src);
    bool CopyNode(KOzaNode* dest, KOzaNode* src);
    void CopyNodeTransforms(KOzaNode* dest, KOzaNode* src);
    bool CopyNodeAttribute(KOzaNode* dest, KOzaNode* src);
    /// Cameras and lights have to be on their nodes.
    void CopyCamera(KOzaCamera* dest, KOzaCamera* src);
    void CopyLight(KOzaLight* dest, KOzaLight* src);
    void CopyMesh(KOzaMesh* dest, KOzaMesh* src);
    void CopyShape(KOzaShape* dest, KOzaShape* src);
    void CopyLink(KOzaLink* dest, KOzaLink* src);
    void CopyPose(KOzaPose* dest, KOzaPose* src);
    void CopySkeleton(KOzaSkeleton* dest, KOzaSkeleton* src);
    void CopyNull(KOzaNull*, KOzaNull*) {}
    void CopyMaterial(KOzaMaterial* dest, KOzaMaterial* src);

private:
    struct Reading;
    struct Library;

    /// The frames that the animation spans.
    struct FileInfo {
        KTime Start;
        KTime Stop;
        int FrameCount = 0;
        double FrameRate = 0;
    };

    // Steps that answer false end the reading.

    /// Logs why the reading ends, and answers false.
    bool Fail(const KString& message);
    void Warn(const KString& message) { mLog.Add(message); }
    /// Adds the name to the message.
    void WarnOnce(const char* message, const KString& name) { mLog.AddOnce(name, message + name); }
    /// Whether the url names another file, which is passed over.
    bool IsElsewhere(const KString& url);
    void ResetFileInfo() { mFileInfo = FileInfo(); }

    // The document.

    bool ParseDocument();
    bool ReadCollada(KOzaScene& scene, xmlNode* root);
    bool CheckStructure(xmlNode* root);
    bool ImportLibrary(xmlNode* element, const Library& library);
    void ImportAsset(xmlNode* element, KOzaSceneInfo& info);
    void ImportUnit(const KString& metres);
    bool IndexVisualScene(xmlNode* element);
    bool ImportGeometry(xmlNode* element);
    bool ImportScene(xmlNode* element);
    void DestroyLibraries();
    void RemoveMorphTargets();
    void MoveNodes(KOzaScene& scene);
    void ImportTake(KOzaScene& scene);
    static void RestoreNameSpace(KOzaObject& object);
    void RestoreNameSpaces();

    // Nodes.

    bool ImportVisualScene(xmlNode* element);
    bool FindInstancedNode(xmlNode*& element, const KSet& open);
    bool CheckSceneChild(xmlNode* element);
    KOzaNode& CreateNode(const KString& name, KOzaNode& parent);
    int AddNodeEntry(xmlNode* element, const KString& id, KOzaNode& node);
    xmlNode* FindNodeElement(const KString& id);
    bool IsNodeExportable(xmlNode* element, const KString& id);
    bool ImportNode(xmlNode* element, KOzaNode& node, const KString& id);
    bool ImportAim(xmlNode* element, KOzaNode& node);
    bool IsTurned(xmlNode* instance) const;
    bool ImportInstance(xmlNode* instance, KOzaNode& node, bool isAimed);
    void ImportNodeAttribute(KOzaNode& node, const KOzaNodeAttribute& source, bool isAimed);
    void ImportCameraInterest(xmlNode* element, KOzaNode& node);
    KArrayTemplate<KOzaNode*> FindInstances(const KString& id) const;

    // Transforms.

    struct TransformSum;

    bool ImportTransforms(xmlNode* element, KOzaNode& node);
    void ImportPivot(xmlNode* element, const DAE_TransformElement& part, KOzaNode& node);
    TransformSum SumTransform(KSdkVector<xmlNode*>& parts, const KOzaNode& node) const;
    void ApplyTransform(const TransformSum& sum, KOzaNode& node);
    static void SetMatrix(KOzaNode& node, const KOzaXMatrix& matrix, ERotationOrder order);
    static bool ImportLookAt(xmlNode* element, KOzaVector4& eye, KOzaVector4& interest, KOzaVector4& up,
                             KOzaXMatrix& orientation);
    void ConvertSceneUpAxisAndUnits(KOzaNode& root);
    void FinishCameras();

    // Meshes.

    struct Geometry;
    struct MeshImport;

    bool ImportMesh(xmlNode* element, KOzaMesh& mesh, KArrayTemplate<KString*>& symbols);
    bool ImportVertices(MeshImport& import);
    bool ImportPolygons(MeshImport& import, KArrayTemplate<KString*>& symbols);
    bool ImportPrimitive(MeshImport& import, xmlNode* element, int material);
    bool ImportInput(MeshImport& import, xmlNode* input);

    // Materials.

    struct Look;
    /// What an effect defines for its textures, by "sid".
    using Parameters = ozaplugins_200602_KBaselib::KNameMap<xmlNode>;

    KString GetObjectName(xmlNode* element) const;
    bool ImportImage(xmlNode* element);
    KString FindImage(const KString& path) const;
    bool ImportEffect(xmlNode* element);
    KOzaMaterial* CreateMaterial(const KString& name);
    void ImportShading(xmlNode* shading, const Parameters& parameters, Look& effect);
    double GetOpacity(xmlNode* shading) const;
    static KString FindImageId(const Parameters& parameters, const KString& name);
    void ImportTexture(xmlNode* element, const Parameters& parameters, Look& effect);
    void ImportTextureSettings(xmlNode* element, KOzaTexture& texture);
    bool ImportMaterial(xmlNode* element);
    KOzaMaterial* GetPlaceholder(const KString& symbol);
    bool BindMaterials(xmlNode* instance, KOzaNode& node, const Geometry& geometry);
    static void ShowMaterials(KOzaMesh& mesh, const KSdkVector<Look>& looks);

    // Cameras and lights.

    KString GetTargetKey(const KString& owner, xmlNode* element) const;
    void AddTarget(const KString& owner, xmlNode* element, int axis = 0);
    void AddAttribute(const KString& id, KOzaNodeAttribute* attribute);
    bool ImportCamera(xmlNode* element);
    void ImportProjection(xmlNode* element, KOzaCamera& camera, const KString& id);
    void ImportFilm(xmlNode* element, KOzaCamera& camera, const KString& id);
    bool ImportLight(xmlNode* element);

    // Skins and shapes.

    struct Controller;
    struct ControllerInstance;
    struct InfluenceInputs;
    struct Skeleton;

    bool ImportController(xmlNode* element);
    bool ImportVertexWeightsInController(xmlNode* skin, Controller& controller);
    bool ImportInfluences(xmlNode* element, const InfluenceInputs& inputs, Controller& controller);
    bool ImportLinkMatricesInController(xmlNode* skin, Controller& controller);
    bool ImportTargetsInController(xmlNode* morph, Controller& controller);
    bool ImportControllerInstance(xmlNode* element, const DAE_Url& url, KOzaNode& node, KString& geometryId);
    bool ConnectControllers();
    void ConnectSkin(ControllerInstance& instance);
    KSdkVector<Skeleton> FindSkeletons(const ControllerInstance& instance) const;
    KOzaNode* FindJoint(const KString& name, const KSdkVector<Skeleton>& skeletons) const;
    bool ConnectShapes(KOzaNode& node, const Controller& morph);
    void CreateBindPoses(KOzaScene& scene);

    // Animation.

    struct Sampler;
    struct ShapeConnection;

    bool IndexAnimation(xmlNode* root);
    xmlNode* FindSource(xmlNode* animation, xmlNode* user) const;
    bool ImportAnimation(xmlNode* animation);
    void SplitReferenceTarget(const KString& target, KString& node, KString& key, KString& member) const;
    bool ImportChannel(xmlNode* channel);
    KOzaNode* FindAnimatedNode(const KString& id) const;
    KArrayTemplate<KFCurve*> FindShapeCurve(const ShapeConnection& connection, KOzaTakeNode& takeNode,
                                            const KString& member, Sampler& sampler);
    KArrayTemplate<KFCurve*> FindCurves(KOzaNode& node, KOzaTakeNode& takeNode, const KString& key,
                                        const KString& member, Sampler& sampler);
    bool ImportSampler(xmlNode* element, Sampler& sampler);
    void CheckCounts(const Sampler& sampler, int curveCount);
    void ImportKeys(KFCurve& curve, const Sampler& sampler, int component, int componentCount);
    unsigned GetInterpolation(const Sampler& sampler, int entry, int value);

    std::FILE* mFile = nullptr;
    KString mFileName;
    DAE_Log mLog;
    /// Why the last reading ended.
    KString mReason;
    FileInfo mFileInfo;
    std::unique_ptr<Reading> mReading;
};

} // namespace ozaplugins_200602
