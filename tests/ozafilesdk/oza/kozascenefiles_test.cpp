#include "ozafilesdk/kozaexporter.h"
#include "ozafilesdk/kozaimporter.h"
#include "tests/kbaselib/scratchdirectory.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"
#include "tests/ozafilesdk/oza/fullscene.h"
#include "tests/kbaselib/scratchdirectory.h"

namespace ozaplugins_200602 {

using Exporter = KOzaExporter;

struct Form {
    const char* Name;
    Exporter::EFileFormat Format;
    bool IsBeforeVersion6 = false;
};

class SceneFiles : public SceneTest, public testing::WithParamInterface<Form> {
protected:
    bool Save(KOzaScene& scene, Exporter::EFileFormat format) {
        Exporter* exporter = mManager->CreateKOzaExporter();
        exporter->Initialize(mFile.c_str());
        exporter->SetFileFormat(format);
        const bool saved = exporter->Export(scene);
        EXPECT_TRUE(saved) << exporter->GetLastErrorString();
        mManager->DestroyKOzaExporter(exporter);
        return saved;
    }
    bool Load(KOzaScene& scene) {
        KOzaImporter* importer = mManager->CreateKOzaImporter();
        importer->Initialize(mFile.c_str());
        // The second import replaces what the first has read.
        const bool loaded = importer->Import(scene) && importer->Import(scene);
        EXPECT_TRUE(loaded) << importer->GetLastErrorString();
        mManager->DestroyKOzaImporter(importer);
        return loaded;
    }

    ScratchDirectory mFolder;
    std::string mFile = mFolder / "scene.oza";
};

TEST_P(SceneFiles, HoldEverything) {
    KOzaScene* scene = mManager->CreateKOzaScene();
    FillScene(*scene);
    const bool isBefore = GetParam().IsBeforeVersion6;
    const std::string expected = DescribeScene(*scene, isBefore);
    ASSERT_TRUE(Save(*scene, GetParam().Format));
    EXPECT_EQ(DescribeScene(*scene, isBefore), expected) << "saving changed the scene";

    KOzaScene* loaded = mManager->CreateKOzaScene();
    ASSERT_TRUE(Load(*loaded));
    EXPECT_EQ(DescribeScene(*loaded, isBefore), expected);
}

INSTANTIATE_TEST_SUITE_P(Forms, SceneFiles,
                         testing::Values(Form{"Binary", Exporter::eOZABinary}, Form{"ASCII", Exporter::eOZAASCII},
                                         Form{"Encrypted", Exporter::eOZAEncrypted},
                                         Form{"Version5", Exporter::eOZA5Binary, true},
                                         Form{"Version5ASCII", Exporter::eOZA5ASCII, true}),
                         [](const auto& info) { return info.param.Name; });

} // namespace ozaplugins_200602
