#pragma once

#include "ozafilesdk/kozaexporter.h"
#include "ozafilesdk/kozaimporter.h"
#include "ozafilesdk/scene/kozascene.h"
#include "tests/kbaselib/scratchdirectory.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

namespace ozaplugins_200602 {

/// Saves scenes into a file of their own and loads them again.
class SceneFileTest : public SceneTest {
protected:
    static constexpr const char* kFileName = "scene.oza";

    bool Save(KOzaScene& scene, KOzaExporter::EFileFormat format) {
        KOzaExporter* exporter = mManager->CreateKOzaExporter();
        exporter->Initialize(mFile.c_str());
        exporter->SetFileFormat(format);
        const bool saved = exporter->Export(scene);
        EXPECT_TRUE(saved) << exporter->GetLastErrorString();
        exporter->GetMessage(mMessage);
        mManager->DestroyKOzaExporter(exporter);
        return saved;
    }
    bool Load(KOzaScene& scene) {
        KOzaImporter* importer = mManager->CreateKOzaImporter();
        importer->Initialize(mFile.c_str());
        const bool loaded = importer->Import(scene);
        EXPECT_TRUE(loaded) << importer->GetLastErrorString();
        importer->GetMessage(mMessage);
        mManager->DestroyKOzaImporter(importer);
        return loaded;
    }

    /// The scene after a save and a load.
    KOzaScene& Reload(KOzaScene& scene, KOzaExporter::EFileFormat format) {
        KOzaScene* loaded = mManager->CreateKOzaScene();
        if (Save(scene, format))
            Load(*loaded);
        return *loaded;
    }

    /// Replaces the first occurrence of a text in the file, which damages it on purpose.
    void Replace(const std::string& text, const std::string& replacement) {
        std::string content = mFolder.Read(kFileName);
        const std::size_t position = content.find(text);
        ASSERT_NE(position, std::string::npos) << text;
        mFolder.Write(kFileName, content.replace(position, text.size(), replacement));
    }

    ScratchDirectory mFolder;
    std::string mFile = mFolder / kFileName;
    /// What the last save or load had to tell.
    KString mMessage;
};

} // namespace ozaplugins_200602
