/*
 * Turns fuzzer input into a scene file, imports it and, if that works, describes the scene and
 * saves it again. Seeds are written once at the start, and their words join the command line.
 * Every run ends with the same steps: the manager goes first, then the temporary files and the
 * folder are cleared, so that no run finds what an earlier one wrote.
 */
#include "kbaselib/kbaselib.h"
#include "ozafilesdk/kozaimporter.h"
#include "tests/fuzz/scenefiles.h"
#include "tests/fuzz/seeds.h"
#include "tests/ozafilesdk/oza/fullscene.h"
#include "token/ktemporaryfilemanager.h"

#include <iterator>

using namespace ozaplugins_200602;

static constexpr KOzaExporter::EFileFormat kFormats[] = {KOzaExporter::eOZAASCII, KOzaExporter::eOZABinary,
                                                         KOzaExporter::eOZA5ASCII, KOzaExporter::eOZA5Binary};

extern "C" int LLVMFuzzerInitialize(int* argumentCount, char*** arguments) {
    ozaplugins_200602_KBaselib::KBaseLib_Init();
    AddSeeds(argumentCount, arguments, WriteSceneSeeds);
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string path = GetFolder() + "/scene.oza";
    WriteSceneFile(path, data, size);

    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaImporter* importer = manager->CreateKOzaImporter();
    // What is encrypted cannot be looked through.
    if (importer->Initialize(path.c_str()) && importer->GetFileFormat() != KOzaImporter::eOZAEncrypted) {
        KOzaScene* scene = manager->CreateKOzaScene();
        if (importer->Import(*scene)) {
            DescribeScene(*scene);
            // The size alone picks the format, so an input repeats its run: 10 bytes give 10 % 4 =
            // 2, the third format.
            SaveScene(*scene, GetFolder() + "/saved.oza", kFormats[size % std::size(kFormats)]);
        }
    }
    manager->DestroyKOzaSdkManager();
    ozaplugins_200602_KOzaObject::GetTempFileManager()->CleanAllFile();
    EmptyFolder();
    return 0;
}
