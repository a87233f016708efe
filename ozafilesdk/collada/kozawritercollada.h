#pragma once

#include "ozafilesdk/collada/daelog.h"
#include "ozafilesdk/io/kozaoutputfile.h"
#include "ozafilesdk/io/kozawriter.h"
#include "ozafilesdk/nodes/kozanode.h"

#include <libxml/tree.h>
#include <memory>

namespace ozaplugins_200602 {

class KOzaMaterial;
class KOzaSceneInfo;
class KOzaTexture;

/// Writes COLLADA 1.4 documents.
///
/// A document has the nodes of the scene with their meshes, materials, skins, shapes, cameras and lights, as
/// they stand in the current take, and their motion in that take. Each value also stands where other programs
/// look for it. What the format lacks is left out, with a warning in "log.txt".
///
/// The scene keeps the names that documents have, and nothing else of it changes.
class KOzaWriterCollada : public KOzaWriter {
public:
    explicit KOzaWriterCollada(KOzaSdkManager& manager);
    ~KOzaWriterCollada() override;

    /// Makes missing folders. An older file stays until the new one is complete.
    bool FileCreate(const char* fileName) override;
    bool FileClose() override;
    bool IsFileOpen() const override { return mFile.IsCreated(); }

    KStreamOptions* GetWriteOptions() override;
    /// The options must be there, and change nothing.
    bool Write(KOzaScene& scene, KStreamOptions* options) override;

    // Nothing has to be prepared or taken back.
    bool PreprocessScene(KOzaScene&) override { return false; }
    bool PostprocessScene(KOzaScene&) override { return false; }

private:
    struct Writing;
    /// In the order in which a document has its libraries.
    enum ELibrary : int {
        eImages,
        eMaterials,
        eEffects,
        eGeometries,
        eControllers,
        eAnimations,
        eLights,
        eCameras,
        eVisualScenes,
        eLibraryCount,
    };

    bool Fail(EError error, const char* reason);
    void Warn(const KString& message) { mLog.Add(message); }

    // The document.

    void MakeDocument(KOzaScene& scene);
    bool SaveDocument();
    /// The library, which is made with the first question.
    xmlNode* GetLibrary(ELibrary library);
    void ExportLibraries(xmlNode* asset);
    xmlNode* ExportAsset(xmlNode* parent, const KOzaSceneInfo* info);
    xmlNode* ExportScene(xmlNode* parent, KOzaScene& scene);
    const KString& MakeName(KOzaNode& node);
    const KString& GetName(const KOzaNode& node);
    const KString& GetName(const KOzaTexture& texture);

    // Nodes.

    void ExportNodeRecursive(xmlNode* visualScene);
    xmlNode* ExportNode(xmlNode* parent, KOzaNode& node, const KString& name);
    static xmlNode* AddNode(xmlNode* parent, const KString& name);
    void ExportNodeAttribute(xmlNode* element, KOzaNode& node);
    void ExportInstance(xmlNode* element, KOzaNode& node, const char* type, xmlNode* library);
    void ExportTransform(xmlNode* parent, KOzaNode& node);

    // Meshes.

    struct Look;
    struct MeshExport;

    void CreateMeshLibrary(xmlNode* element, KOzaNode& node);
    void SortPolygons(MeshExport& mesh);
    xmlNode* ExportMesh(const MeshExport& mesh);
    void ExportVertexPositions(xmlNode* parent, const MeshExport& mesh);
    void ExportLayerElements(xmlNode* parent, const MeshExport& mesh);
    void ExportPolygons(xmlNode* parent, const MeshExport& mesh);
    void ExportMeshInstance(xmlNode* element, const MeshExport& mesh);

    // Materials.

    KString GetName(const Look& look);
    KString GetSymbol(const Look& look);
    void ExportMeshMaterials(const MeshExport& mesh);
    void ExportMaterial(const Look& look, const KString& id);
    void ExportEffect(const Look& look, const KString& id);
    static bool HasImage(const KOzaTexture* texture);
    void ExportMeshTextures(const KOzaMesh& mesh);
    KString ExportImage(const KOzaTexture& texture);
    void AddMaterialTextureInput(xmlNode* phong, const Look& look, int layer);
    static void ExportTexture(xmlNode* parent, const KOzaTexture& texture, const KString& image, int layer);

    // Cameras and lights.

    xmlNode* ExportCamera(KOzaNode& node);
    xmlNode* ExportLight(KOzaNode& node);

    // Skins and shapes.

    struct SkinExport;

    /// Whether any node moves the mesh.
    static bool IsSkin(KOzaMesh& mesh);
    void ExportController(const MeshExport& mesh);
    void CollectJoints(const MeshExport& mesh, SkinExport& skin);
    void ExportSkeletons(xmlNode* parent, KOzaGeometry& geometry);
    void ExportControllerShape(const MeshExport& mesh);
    void ExportShapeGeometry(const MeshExport& mesh);
    void UpdateMeshLibraryWithShapes(xmlNode* visualScene);

    // Animation.

    struct CurveTarget;

    void ExportAnimation();
    void ExportAnimationCurves(KOzaNode& node, xmlNode* animation, KOzaTakeNode& takeNode);
    void ExportCameraAngle(KOzaNode& node, xmlNode* animation, KOzaTakeNode& takeNode);
    void ExportCurve(xmlNode* animation, KFCurve* curve, const CurveTarget& target);
    static int ConvertFocalLengthCurveToFOV(KFCurve& dest, const KFCurve& source, const KOzaCamera& camera);

    KOzaOutputFile mFile;
    DAE_Log mLog;
    std::unique_ptr<Writing> mWriting;
};

} // namespace ozaplugins_200602
