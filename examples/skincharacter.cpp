// Makes an arm with two bones under a skin, which has two materials and a texture, saves it, and prints what
// came back.

#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/kozaexporter.h"
#include "ozafilesdk/kozaimporter.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozapose.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>
#include <cstdio>

using namespace ozaplugins_200602;

/// The arm's length, with a row of points at each unit.
constexpr int kLength = 4;

static KOzaMaterial* CreateMaterial(KOzaSdkManager& manager, const char* name, const KOzaColor& color) {
    KOzaMaterial* material = manager.CreateKOzaMaterial(name);
    material->SetDiffuse(color);
    return material;
}

/// A flat strip of quads, the first half cloth and the rest skin, with one picture over all of it.
static KOzaMesh* CreateSurface(KOzaSdkManager& manager) {
    KOzaMesh* mesh = manager.CreateKOzaMesh();
    // Each row has two points, and a length of 4 needs 5 rows, which makes 10 points.
    mesh->InitControlPoints(2 * (kLength + 1));
    // These modes decide what the later calls must supply: a material number for each polygon, no
    // texture number, and one UV for each control point, added in the order of the points.
    mesh->InitMaterialIndices(KOzaLayerElement::eByPolygon);
    mesh->InitTextureIndices(KOzaLayerElement::eAllSame);
    mesh->InitTextureUVIndices(KOzaLayerElement::eByControlPoint);
    for (int i = 0; i < mesh->GetControlPointsCount(); ++i) {
        // Even points lie on the edge y = 0 and odd ones on y = 1: point 5 is at x = 2, y = 1, and
        // its UV is (0.5, 1).
        const int x = i / 2, y = i % 2;
        mesh->GetControlPoints()[i].Set(x, y, 0, 1);
        mesh->AddTextureUV(KOzaVector2(double(x) / kLength, y));
    }

    // The materials have the numbers in which they are added.
    mesh->AM(CreateMaterial(manager, "Cloth", {0.2, 0.2, 0.8, 1}));
    mesh->AM(CreateMaterial(manager, "Skin", {0.9, 0.7, 0.6, 1}));
    KOzaTexture* texture = manager.CreateKOzaTexture("Weave");
    texture->SetFileName("weave.tif");
    mesh->AT(texture);
    for (int x = 0; x < kLength; ++x) {
        // Quads 0 and 1 get material 0, quads 2 and 3 material 1.
        mesh->BeginPolygon(x < kLength / 2 ? 0 : 1, -1, -1);
        // The corners go round the quad: for x = 1 they are points 2, 4, 5, 3. In plain number
        // order the outline would cross itself.
        for (const int point : {2 * x, 2 * x + 2, 2 * x + 3, 2 * x + 1})
            mesh->AddPolygon(point, -1);
    }
    // Normals depend on the polygons, so this waits until all of them are in place.
    mesh->ComputeVertexNormals();
    return mesh;
}

// The position is relative to the parent, so a child's global x adds up along the chain.
static KOzaNode* AddNode(KOzaNode& parent, const char* name, KOzaNodeAttribute* attribute, double x) {
    KOzaNode* node = parent.GetSdkManager().CreateKOzaNode(name);
    node->SetNodeAttribute(attribute);
    node->SetDefaultT({x, 0, 0, 1});
    parent.AddChild(node);
    return node;
}

/// Ties each point to a bone by a weight: the nearer to the hand, the more the lower arm counts.
static void Bind(KOzaNode& surface, KOzaNode& bone, bool isLower) {
    KOzaLink* link = surface.GetSdkManager().CreateKOzaLink();
    link->SetLink(&bone);
    // In this mode a point's weights over all links should sum to 1, which the pair lower and 1 -
    // lower gives.
    link->SetLinkMode(KOzaLink::eTotal1);
    for (int i = 0; i < surface.GetMesh()->GetControlPointsCount(); ++i) {
        // Whole-number division gives both points of a row the same weight. Rows 0 to 4 get 0, 0,
        // 0.5, 1, 1, so only the middle row is shared equally.
        const double lower = std::clamp(i / 2 - kLength / 2 + 0.5, 0.0, 1.0);
        link->AddControlPointIndex(i, isLower ? lower : 1 - lower);
    }
    // The two matrices record where surface and bone stand at binding, so both nodes must already
    // be placed under their parents.
    link->SetTransformMatrix(surface.GetGlobalFromDefaultTake());
    link->SetTransformLinkMatrix(bone.GetGlobalFromDefaultTake());
    surface.GetMesh()->AddLink(link);
}

static void FillScene(KOzaScene& scene, KOzaSdkManager& manager) {
    KOzaNode& root = *scene.GetRootNode();
    KOzaNode* surface = AddNode(root, "Surface", CreateSurface(manager), 0);
    KOzaNode* upper = AddNode(root, "UpperArm", manager.CreateKOzaSkeleton(), 0);
    KOzaSkeleton* limb = manager.CreateKOzaSkeleton();
    limb->SetSkeletonType(KOzaSkeleton::eLimbNode);
    // The joint is at x = 2, the row where both bones weigh 0.5.
    KOzaNode* lower = AddNode(*upper, "LowerArm", limb, kLength / 2);
    Bind(*surface, *upper, false);
    Bind(*surface, *lower, true);
    // This comes after both links exist; PrintScene() later reads pose 0.
    manager.CreateMissingBindPoses(&scene);
}

static void PrintScene(KOzaScene& scene) {
    const KOzaMesh& mesh = *scene.GetRootNode()->FindChild("Surface")->GetMesh();
    // The polygon's entry is a number into the mesh's materials, so it takes two steps to reach
    // the name.
    for (int i = 0; i < mesh.GetPolygonCount(); ++i)
        std::printf("polygon %d: %s\n", i, mesh.GM(mesh.GetMaterialIndices()[i])->GetName());
    std::printf("over all: %s, which shows %s\n", mesh.GT(0)->GetName(), mesh.GT(0)->GetFileName());
    // Row 3 of a matrix holds the translation, so Get(3, 0) is the x at which the node was bound,
    // 2 for the lower arm.
    for (int i = 0; i < scene.GetPose(0)->GetCount(); ++i)
        std::printf("bound at x = %g: %s\n", scene.GetPose(0)->GetMatrix(i).Get(3, 0),
                    scene.GetPose(0)->GetNode(i)->GetName());
}

int main() {
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene* scene = manager->CreateKOzaScene();
    FillScene(*scene, *manager);

    KOzaExporter* exporter = manager->CreateKOzaExporter();
    exporter->Initialize("arm.oza");
    if (!exporter->Export(*scene)) {
        std::fprintf(stderr, "arm.oza is not saved: %s\n", exporter->GetLastErrorString());
        return 1;
    }
    KOzaImporter* importer = manager->CreateKOzaImporter();
    // Loading into a second scene makes the printout show what the file holds, not what is still
    // in memory.
    KOzaScene* loaded = manager->CreateKOzaScene();
    if (!importer->Initialize("arm.oza") || !importer->Import(*loaded)) {
        std::fprintf(stderr, "arm.oza can't be read: %s\n", importer->GetLastErrorString());
        return 1;
    }
    PrintScene(*loaded);
    manager->DestroyKOzaSdkManager();
}
