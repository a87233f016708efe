/*
 * Times imports into the host beside the plain reading of the same file. A maker builds an SDK
 * scene, which is saved and destroyed before the host is cleared and the import runs. The import
 * mode is a shared user parameter that Import sets anew each time. Rows marked as merges import
 * the file once beforehand, so the timed import meets a host that has the nodes already.
 */
#include "bench/files.h"
#include "bench/hostscene.h"
#include "bench/scenes.h"

#include "kbaselib/klib.h"
#include "ozafilesdk/attributes/kozanull.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "plugin/import/ozatavoimport.h"
#include "plugin/ozatavouserparams.h"

#include <cstring>

using namespace ozaplugins_200602;
using Params = OzaTavoUserParams;

namespace {

// Scenes.

KOzaNode* AddNull(KOzaNode* parent, const std::string& name) {
    KOzaSdkManager& manager = parent->GetSdkManager();
    KOzaNode* node = manager.CreateKOzaNode(name.c_str());
    node->SetNodeAttribute(manager.CreateKOzaNull());
    // A small step that is not zero: 100,000 nested nodes end up 100 from the root.
    node->SetDefaultT({0.001, 0, 0, 1});
    parent->AddChild(node);
    return node;
}

void MakeNeighbours(KOzaScene& scene, int count) {
    for (int i = 0; i < count; ++i)
        AddNull(scene.GetRootNode(), "Node " + std::to_string(i));
}

void MakeNestedNodes(KOzaScene& scene, int count) {
    KOzaNode* parent = scene.GetRootNode();
    // Each node becomes the parent of the next, so the depth equals the count.
    for (int i = 0; i < count; ++i)
        parent = AddNull(parent, "Node " + std::to_string(i));
}

/// Polygons with many materials in turn.
void MakePaintedMesh(KOzaScene& scene, int polygonCount) {
    constexpr int kMaterialCount = 60;
    MakePolygons(scene, polygonCount);
    // MakePolygons must have left a node of this name with a mesh; the result is used without a
    // check.
    KOzaMesh& mesh = *scene.GetRootNode()->FindChild("Sheet")->GetMesh();
    mesh.InitMaterialIndices(KOzaLayerElement::eByPolygon);
    for (int i = 0; i < kMaterialCount; ++i) {
        KOzaMaterial* material =
            scene.GetSdkManager().CreateKOzaMaterial(("Colour " + std::to_string(i)).c_str());
        // Red goes from 0 to 59/60, so no two materials have the same colour.
        material->SetDiffuse({double(i) / kMaterialCount, 0.5, 0, 1});
        mesh.AM(material);
    }
    for (int i = 0; i < polygonCount; ++i)
        mesh.GetLayer(0)->GetMaterials()->mIndexArray.Add(i % kMaterialCount);
}

/// A chain of joints, each of which moves its part of the points and a little of the next part.
void MakeSkin(KOzaScene& scene, int pointCount) {
    constexpr int kJointCount = 100;
    KOzaSdkManager& manager = scene.GetSdkManager();
    MakePolygons(scene, pointCount);
    KOzaNode* sheet = scene.GetRootNode()->FindChild("Sheet");
    KOzaNode* parent = scene.GetRootNode();
    for (int i = 0; i < kJointCount; ++i) {
        KOzaNode* joint = manager.CreateKOzaNode(("Joint " + std::to_string(i)).c_str());
        joint->SetNodeAttribute(manager.CreateKOzaSkeleton());
        joint->SetDefaultT({1, 0, 0, 1});
        // The joint must hang in the chain before its global matrix is asked for below. Joint i
        // then stands at i + 1 along X.
        parent->AddChild(joint);
        parent = joint;

        KOzaLink* link = manager.CreateKOzaLink();
        link->SetLink(joint);
        // Point 205 gets 0.75 from Joint 5 and 0.25 from Joint 4, which makes 1. The remainder
        // leads from the last point back to point 0, which gets its 0.25 from Joint 99 when the
        // count is a multiple of 100.
        for (int point = i; point < pointCount; point += kJointCount) {
            link->AddControlPointIndex(point, 0.75);
            link->AddControlPointIndex((point + 1) % pointCount, 0.25);
        }
        link->SetTransformMatrix(sheet->GetGlobalFromDefaultTake());
        // Both matrices record where the sheet and the joint stand at binding, so they are taken
        // once the two are in place.
        link->SetTransformLinkMatrix(joint->GetGlobalFromDefaultTake());
        sheet->GetMesh()->AddLink(link);
    }
}

// Imports.

void Import(const std::string& file, Params::ELoadMode mode) {
    Params::UserParamsRef()->SetImportType(mode);
    OzaTavoImport import;
    Require(!import.OpenProject(file.c_str()).error(), "OzaTavoImport::OpenProject");
    // Takes are known only after the project is opened, and the choice must be made before Import.
    // A file without takes gives null and keeps the default.
    if (const KOzaTakeInfo* take = import.GetImporter()->GetTakeInfo(0))
        import.SetTakeName(take->mImportName);
    Require(!import.Import(nullptr).error(), "OzaTavoImport::Import");
}

struct Row {
    const char* Name;
    int Count;
    void (*Make)(KOzaScene& scene, int count);
    /// Whether the host has the scene already.
    bool IsMerge = false;
};

/// Imports half the scene and the whole, each beside the reading of the file alone.
void MeasureImport(const Row& row, int fullCount, const std::string& file) {
    for (const int count : {fullCount / 2, fullCount}) {
        KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
        KOzaScene* scene = manager->CreateKOzaScene();
        row.Make(*scene, count);
        Save(*scene, file);
        // Frees the source scene, so that only the file is left for the import.
        manager->DestroyKOzaSdkManager();

        tavo::GetScene().Clear();
        if (row.IsMerge)
            Import(file, Params::kCreate);
        Compare(
            std::to_string(count) + " " + row.Name + (row.IsMerge ? " merged" : " imported"), count,
            [&] { Import(file, row.IsMerge ? Params::kMerge : Params::kCreate); }, "    the file read alone",
            [&] {
                // The reader has a manager of its own, whose making and destruction count towards
                // the time, and nothing is left for the next read.
                KOzaSdkManager* reader = KOzaSdkManager::CreateKOzaSdkManager();
                Load(*reader->CreateKOzaScene(), file);
                reader->DestroyKOzaSdkManager();
            });
    }
}

} // namespace

/// Runs all rows, or the one that is named, as large as it is told. Twice the scene is to take about twice
/// the time.
int main(int argc, char** argv) {
    // Rows that leave out the last value are plain imports.
    constexpr Row rows[] = {
        {"neighbours", 100000, MakeNeighbours},    {"nested nodes", 100000, MakeNestedNodes},
        {"nodes with keys", 10000, MakeKeys},      {"polygons with 60 materials", 1000000, MakePaintedMesh},
        {"points on 100 joints", 10000, MakeSkin}, {"nodes", 10000, MakeNodes, true}};

    const BenchFolder folder;
    // Ends with a slash, as the file name is appended to it directly.
    const std::string path = folder / "";
    ozaplugins_200602_KBaselib::KLib_SetMasterDirectory(path.c_str());
    ozaplugins_200602_KBaselib::KLib_SetConfigDirectory(path.c_str());
    Params::UserParamsRef()->SetBoolParam(Params::kImportShowUI, false);
    // A number given on the command line is the full size, and half of it runs first: 5000 imports
    // 2500 and then 5000.
    for (const Row& row : rows)
        if (argc < 2 || std::strcmp(argv[1], row.Name) == 0)
            MeasureImport(row, argc > 2 ? std::atoi(argv[2]) : row.Count, path + "scene.oza");
    Params::FreeUserParams();
}
