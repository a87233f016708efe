// Converts a scene file into any other format: convertscene boat.oza boat.obj. The extensions tell the
// formats.

#include "kbaselib/kpath.h"
#include "ozafilesdk/kozaexporter.h"
#include "ozafilesdk/kozaimporter.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozascene.h"

#include <cstdio>

using namespace ozaplugins_200602;

/// Prints what the importer or exporter has to say, and answers whether it did its work.
static bool Report(KOzaIO& io, bool isDone) {
    KString message;
    io.GetMessage(message);
    std::printf("%s", message.ToChars());
    if (!isDone)
        std::fprintf(stderr, "%s: %s\n", io.GetFileName().ToChars(), io.GetLastErrorString());
    return isDone;
}

static bool Read(KOzaScene& scene, const char* path) {
    KOzaImporter* importer = scene.GetSdkManager().CreateKOzaImporter();
    return Report(*importer, importer->Initialize(path) && importer->Import(scene));
}

static bool Write(KOzaScene& scene, const char* path) {
    using namespace ozaplugins_200602_KBaselib;

    int format = 0;
    while (format < KOzaExporter::eFileFormatCount &&
           !TestFileExtension(path, KOzaExporter::GetFileFormatExtension(KOzaExporter::EFileFormat(format))))
        ++format;
    if (format == KOzaExporter::eFileFormatCount) {
        std::fprintf(stderr, "%s: no format has this extension\n", path);
        return false;
    }
    KOzaExporter* exporter = scene.GetSdkManager().CreateKOzaExporter();
    exporter->Initialize(path);
    exporter->SetFileFormat(KOzaExporter::EFileFormat(format));
    return Report(*exporter, exporter->Export(scene));
}

int main(int argc, char** argv) {
    if (argc != 3) {
        std::fprintf(stderr, "convertscene INPUT OUTPUT\n");
        return 2;
    }
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene* scene = manager->CreateKOzaScene();
    const bool isConverted = Read(*scene, argv[1]) && Write(*scene, argv[2]);
    if (isConverted)
        std::printf("%s has the %d nodes of %s\n", argv[2], scene->GetRootNode()->GetChildCount(true),
                    argv[1]);
    manager->DestroyKOzaSdkManager();
    return isConverted ? 0 : 1;
}
