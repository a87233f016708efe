/*
 * Gives benchmarks a temporary folder and one-call saving and loading of scenes. Save and Load
 * take an exporter or importer from the manager of the scene and hand it back before they return;
 * the scene stays with the caller. A failure is printed and does not stop the program.
 */
#pragma once

#include "ozafilesdk/kozaexporter.h"
#include "ozafilesdk/kozaimporter.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

using ozaplugins_200602::KOzaExporter;

/// A folder for the files of one benchmark, removed with all that it holds.
class BenchFolder {
public:
    // mkdtemp writes the real name over the six X, so the path must be writable and end with them.
    BenchFolder() : mPath(std::filesystem::temp_directory_path() / "benchXXXXXX") {
        if (!mkdtemp(mPath.data()))
            std::puts("There is no folder for files.");
    }
    ~BenchFolder() { std::filesystem::remove_all(mPath); }
    // A copy would remove the folder while the other object still uses it.
    BenchFolder(const BenchFolder&) = delete;
    BenchFolder& operator=(const BenchFolder&) = delete;

    std::string operator/(const std::string& name) const { return mPath + "/" + name; }

private:
    std::string mPath;
};

inline void Save(ozaplugins_200602::KOzaScene& scene, const std::string& path,
                 KOzaExporter::EFileFormat format = KOzaExporter::eOZABinary) {
    KOzaExporter* exporter = scene.GetSdkManager().CreateKOzaExporter();
    exporter->Initialize(path.c_str());
    exporter->SetFileFormat(format);
    // The error text is asked for while the exporter still exists.
    if (!exporter->Export(scene))
        std::printf("The scene was not written: %s\n", exporter->GetLastErrorString());
    scene.GetSdkManager().DestroyKOzaExporter(exporter);
}

inline void Load(ozaplugins_200602::KOzaScene& scene, const std::string& path) {
    ozaplugins_200602::KOzaImporter* importer = scene.GetSdkManager().CreateKOzaImporter();
    importer->Initialize(path.c_str());
    if (!importer->Import(scene))
        std::printf("The scene was not read: %s\n", importer->GetLastErrorString());
    scene.GetSdkManager().DestroyKOzaImporter(importer);
}
