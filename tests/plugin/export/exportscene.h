#pragma once

#include "host/api/mfnset.h"
#include "ozafilesdk/kozaimporter.h"
#include "plugin/export/ozatavoexport.h"
#include "tests/host/sheet.h"
#include "tests/plugin/transferscene.h"

/// A scene in the host, and what an export makes of it.
class ExportScene : public TransferScene {
protected:
    using KOzaImporter = ozaplugins_200602::KOzaImporter;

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
    /// The same for each form that a scene file can have.
    template <typename Check> void LoadEveryForm(Check check) {
        for (const char* version : {"OZA200602_KV75", "OZA53_KV55"})
            for (const bool isText : {false, true}) {
                SCOPED_TRACE(std::string(version) + (isText ? " as text" : ""));
                Params::UserParamsRef()->SetStringParam(Params::kExportFileVersion, version);
                Set(Params::kAsciiOza, isText);
                Export();
                check(Load());
            }
    }
    /// An exported node; null when there is none.
    KOzaNode* FindExported(const char* name) const {
        return exporter->GetScene().GetRootNode()->FindChild(name);
    }

    std::optional<OzaTavoExport> exporter;
    ozaplugins_200602::KOzaSdkManager reader;
};
