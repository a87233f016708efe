#pragma once

#include "ozafilesdk/kozaexporter.h"
#include "plugin/import/ozatavoimport.h"
#include "tests/plugin/transferscene.h"

/// A scene of the SDK, and what an import makes of it in the host. At first, imports have no window and
/// merge.
class ImportScene : public TransferScene {
protected:
    using KOzaExporter = ozaplugins_200602::KOzaExporter;

    ImportScene() { Set(Params::kImportShowUI, false); }
    ~ImportScene() override {
        // These outlive the scene.
        tavo::GetScene().upAxis = 'y';
        tavo::GetScene().units = {};
    }

    /// Puts a new node into the file's scene.
    KOzaNode* Add(const char* name, KOzaNode* parent = nullptr) {
        KOzaNode* node = writer.CreateKOzaNode(name);
        (parent ? parent : scene->GetRootNode())->AddChild(node);
        return node;
    }

    /// Writes the scene to the file, and imports that.
    MStatus Import(Params::ELoadMode mode = Params::kMerge) {
        KOzaExporter* exporter = writer.CreateKOzaExporter();
        exporter->Initialize(file.c_str());
        EXPECT_TRUE(exporter->Export(*scene)) << exporter->GetLastErrorString();
        return ImportFile(mode);
    }
    MStatus ImportFile(Params::ELoadMode mode = Params::kMerge) { return ImportFile(file, mode); }
    static MStatus ImportFile(const std::filesystem::path& file, Params::ELoadMode mode) {
        Params::UserParamsRef()->SetImportType(mode);
        OzaTavoImport import;
        const MStatus status = import.OpenProject(file.c_str());
        if (status.error())
            return status;
        if (const auto* take = import.GetImporter()->GetTakeInfo(0))
            import.SetTakeName(take->mImportName);
        return import.Import(nullptr);
    }

    ozaplugins_200602::KOzaSdkManager writer;
    KOzaScene* scene = writer.CreateKOzaScene();
};
