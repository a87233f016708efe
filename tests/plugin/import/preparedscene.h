#pragma once

#include "tests/plugin/import/importscene.h"

/// What an import makes of the file's scene before it turns to the host.
class PreparedScene : public ImportScene {
protected:
    class Preparation : public OzaTavoImport {
    public:
        MStatus Run() {
            const MStatus status = ReadScene(nullptr);
            return status.error() ? status : PrepareScene();
        }
        OzaTavoNode* Find(const char* name) { return static_cast<OzaTavoNode*>(mRoot->FindChild(name)); }
    };

    /// Gives all nodes that are there a take, and makes it current.
    void AddTake(const char* name) {
        scene->CreateTake(name);
        scene->SetCurrentTake(name);
        ozaplugins_200602::KOzaTakeInfo info;
        info.mName = info.mImportName = name;
        scene->SetTakeInfo(info);
    }

    /// Writes the scene to the file, and prepares that.
    void Prepare(Params::ELoadMode mode = Params::kCreate) {
        KOzaExporter* exporter = writer.CreateKOzaExporter();
        exporter->Initialize(file.c_str());
        ASSERT_TRUE(exporter->Export(*scene)) << exporter->GetLastErrorString();
        Params::UserParamsRef()->SetImportType(mode);
        import.emplace();
        ASSERT_FALSE(import->OpenProject(file.c_str()).error());
        if (const auto* take = import->GetImporter()->GetTakeInfo(0))
            import->SetTakeName(take->mImportName);
        const MStatus status = import->Run();
        ASSERT_FALSE(status.error()) << status.errorString().asChar();
    }

    std::optional<Preparation> import;
};
