#pragma once

#include "host/api/mfnset.h"
#include "host/windows.h"
#include "kbaselib/klib.h"
#include "ozafilesdk/kozaimporter.h"
#include "plugin/export/ozatavoexport.h"
#include "plugin/ozatavouserparams.h"
#include "tests/host/sheet.h"
#include "tests/plugin/hostscene.h"

#include <filesystem>
#include <fstream>
#include <sstream>
#include <unistd.h>

/// A scene in the host, and what an export makes of it.
class ExportScene : public HostScene {
protected:
    using Params = OzaTavoUserParams;
    using KOzaImporter = ozaplugins_200602::KOzaImporter;

    ExportScene() {
        std::filesystem::create_directories(directory);
        // The log and the settings lie there.
        ozaplugins_200602_KBaselib::KLib_SetMasterDirectory((directory.string() + "/").c_str());
        ozaplugins_200602_KBaselib::KLib_SetConfigDirectory(directory.c_str());
        Params::UserParamsRef()->Reset();
        tavo::Windows::Get().Clear();
    }
    ~ExportScene() override {
        Params::FreeUserParams();
        ozaplugins_200602_KBaselib::KLib_SetConfigDirectory("");
        ozaplugins_200602_KBaselib::KLib_SetMasterDirectory("");
        std::filesystem::remove_all(directory);
    }

    static void Set(int option, bool value) { Params::UserParamsRef()->SetBoolParam(option, value); }

    static std::string Read(const std::filesystem::path& name) {
        std::stringstream text;
        text << std::ifstream(name).rdbuf();
        return text.str();
    }

    /// A shader that these shapes or polygons show.
    static void MakeShader(const char* name, std::initializer_list<const char*> shown) {
        MFnPhongShader shader;
        shader.create();
        shader.setName(name);
        MSelectionList members;
        for (const char* each : shown)
            members.add(each);
        MFnSet group;
        group.create(members, MFnSet::kRenderableOnly);
        Connect(shader.findPlug("outColor"), group.findPlug("surfaceShader"));
    }

    /// The finished scene of the SDK. The host's must be as it was.
    KOzaScene& Export() {
        const std::string before = tavo::GetScene().Write();
        exporter.emplace();
        const MStatus status = exporter->Export(file.c_str(), KOzaExporter::eOZABinary);
        EXPECT_FALSE(status.error()) << status.errorString().asChar();
        EXPECT_EQ(tavo::GetScene().Write(), before);
        return exporter->GetScene();
    }
    /// What others read from the file that was exported last.
    KOzaScene& Load() {
        KOzaImporter* importer = reader.CreateKOzaImporter();
        importer->Initialize(file.c_str());
        KOzaScene* scene = reader.CreateKOzaScene();
        EXPECT_TRUE(importer->Import(*scene)) << importer->GetLastErrorString();
        return *scene;
    }
    /// An exported node; null when there is none.
    KOzaNode* FindExported(const char* name) const {
        return exporter->GetScene().GetRootNode()->FindChild(name);
    }

    const std::filesystem::path directory =
        std::filesystem::temp_directory_path() / ("ozatavoexport_test" + std::to_string(getpid()));
    const std::filesystem::path file = directory / "a.oza";
    const std::filesystem::path log = directory / "ozatavolog.txt";
    std::optional<OzaTavoExport> exporter;
    ozaplugins_200602::KOzaSdkManager reader;
};
