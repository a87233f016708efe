#include "kbaselib/kbaselib.h"
#include "ozafilesdk/io/kstreamoptionsdxf.h"
#include "ozafilesdk/kozaexporter.h"
#include "ozafilesdk/kozaimporter.h"
#include "tests/fuzz/seeds.h"

#include <cctype>
#include <cstdint>

using namespace ozaplugins_200602;

namespace {

/// Writes the content as a file of the format that it begins like, and answers its path. What is no 3DS and
/// no DXF file is an OBJ file, and its own MTL file.
std::string WriteScene(const std::string& content) {
    const bool is3ds = content.starts_with("MM");
    const bool isDxf = std::isspace(content[0]) || std::isdigit(content[0]);
    const std::string path = GetFolder() + (is3ds ? "/scene.3ds" : isDxf ? "/scene.dxf" : "/scene.obj");
    if (!is3ds && !isDxf)
        std::ofstream(GetFolder() + "/scene.mtl", std::ios::binary) << content;
    std::ofstream(path, std::ios::binary) << (is3ds || isDxf ? "" : "mtllib scene.mtl\n") << content;
    return path;
}

/// Null where the format's own options will do.
KStreamOptions* MakeOptions(const std::string& path, std::size_t number) {
    if (!path.ends_with(".dxf"))
        return nullptr;
    KStreamOptionsDxf* options = KStreamOptionsDxfCreate();
    options->SetObjectDerivation(KStreamOptionsDxf::EObjectDerivation(number % 3));
    options->SetWeldVertices(number % 2);
    return options;
}

} // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    ozaplugins_200602_KBaselib::KBaseLib_Init();
    return 0;
}

/// Reads the file, and writes what came of it in one of the formats.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string path = WriteScene(std::string(data, data + size));
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene* scene = manager->CreateKOzaScene();
    KOzaImporter* importer = manager->CreateKOzaImporter();
    importer->Initialize(path.c_str());
    KStreamOptions* options = MakeOptions(path, size);
    if (importer->Import(*scene, options)) {
        constexpr KOzaExporter::EFileFormat kFormats[] = {KOzaExporter::eObj, KOzaExporter::eDxf,
                                                          KOzaExporter::e3ds};
        KOzaExporter* exporter = manager->CreateKOzaExporter();
        exporter->Initialize((GetFolder() + "/written").c_str());
        exporter->SetFileFormat(kFormats[size % std::size(kFormats)]);
        exporter->Export(*scene);
    }
    importer->ReleaseImportOptions(options);
    manager->DestroyKOzaSdkManager();
    EmptyFolder();
    return 0;
}
