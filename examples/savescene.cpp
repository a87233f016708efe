// Makes a small scene, saves it in four forms, loads each file again and prints what came back.

#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/kozaexporter.h"
#include "ozafilesdk/kozaimporter.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozascene.h"

#include <cstdio>

using namespace ozaplugins_200602;

// KTime counts ticks, so one second is built from the tick rate. It is both the time of the boat's
// second key and the second moment that PrintScene samples.
static const KTime kSecond(KTime::kTicksPerSecond);

/// A boat with a red sail, and a camera that sees it pass.
static void FillScene(KOzaScene& scene, KOzaSdkManager& manager) {
    KOzaMesh* triangle = manager.CreateKOzaMesh();
    triangle->InitControlPoints(3);
    triangle->GetControlPoints()[1].Set(4, 0, 0, 1);
    triangle->GetControlPoints()[2].Set(0, 9, 0, 1);
    // With eAllSame one material entry serves the whole mesh, so the polygon below names no
    // material of its own and passes -1.
    triangle->InitMaterialIndices(KOzaLayerElement::eAllSame);
    triangle->BeginPolygon(-1, -1, -1);
    for (int corner = 0; corner < 3; ++corner)
        triangle->AddPolygon(corner, -1);
    KOzaMaterial* red = manager.CreateKOzaMaterial("Red");
    red->SetDiffuse({1, 0, 0, 1});
    triangle->AM(red);

    KOzaNode* boat = manager.CreateKOzaNode("Boat");
    KOzaNode* sail = manager.CreateKOzaNode("Sail");
    KOzaNode* eye = manager.CreateKOzaNode("Eye");
    // The sail hangs under the boat and has no keys of its own, so its global x changes only
    // because the boat moves.
    scene.GetRootNode()->AddChild(boat);
    boat->AddChild(sail);
    scene.GetRootNode()->AddChild(eye);
    sail->SetNodeAttribute(triangle);
    eye->SetNodeAttribute(manager.CreateKOzaCamera());
    eye->SetDefaultT({5, 2, 50, 1});

    // A take is for what is in the scene by now. Keys outside of takes are not saved.
    scene.CreateTake("Passage");
    // The take must be current before GetCurrentTakeNode() is asked for, because the curve fetched
    // below belongs to whichever take is current.
    scene.SetCurrentTake("Passage");
    KFCurve* x = boat->GetCurrentTakeNode()->GetTranslationX();
    // KeyAdd() answers with the key's index, which KeySetValue() then needs. The two keys move x
    // from 0 to 10 in one second.
    x->KeySetValue(x->KeyAdd(KTime(0)), 0);
    x->KeySetValue(x->KeyAdd(kSecond), 10);
}

static void PrintScene(const char* title, KOzaScene& scene) {
    std::printf("%s\n", title);
    // The walk ends when NextNode() gives null.
    for (KOzaNodeWalk walk(scene.GetRootNode()); KOzaNode* node = walk.NextNode();) {
        std::printf("    %-16s %-7s x from %g", node->GetName(), node->GetTypeName().ToChars(),
                    node->GetGlobalFromCurrentTake(KTime(0)).GetT()[0]);
        std::printf(" to %g", node->GetGlobalFromCurrentTake(kSecond).GetT()[0]);
        // Nodes without a mesh, such as the camera's, and meshes without a material skip this
        // part.
        if (const KOzaMesh* mesh = node->GetMesh(); mesh && mesh->GM(0))
            std::printf(", %d polygon of %s", mesh->GetPolygonCount(), mesh->GM(0)->GetName());
        std::printf("\n");
    }
}

int main() {
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene* scene = manager->CreateKOzaScene();
    FillScene(*scene, *manager);
    PrintScene("The scene", *scene);

    KOzaScene* loaded = manager->CreateKOzaScene();
    KOzaExporter* exporter = manager->CreateKOzaExporter();
    KOzaImporter* importer = manager->CreateKOzaImporter();
    // Each round writes to the same file name, so a form has to be read back before the next one
    // replaces it. After a full run the file left on disk is in the last form listed.
    for (const auto format : {KOzaExporter::eOZABinary, KOzaExporter::eOZAASCII, KOzaExporter::eOZAEncrypted,
                              KOzaExporter::eOZA5Binary}) {
        exporter->Initialize("boat.oza");
        exporter->SetFileFormat(format);
        if (!exporter->Export(*scene)) {
            std::fprintf(stderr, "boat.oza is not saved: %s\n", exporter->GetLastErrorString());
            return 1;
        }
        // Import() runs only if Initialize() succeeded, and the importer's error text covers
        // either failure.
        if (!importer->Initialize("boat.oza") || !importer->Import(*loaded)) {
            std::fprintf(stderr, "boat.oza can't be read: %s\n", importer->GetLastErrorString());
            return 1;
        }
        PrintScene(KOzaExporter::GetFileFormatDescription(format), *loaded);
    }
    // The scenes, exporter and importer all came from this manager, so it goes last, after their
    // final use.
    manager->DestroyKOzaSdkManager();
}
