#include "tests/ozafilesdk/oza/fullscene.h"
#include "tests/ozafilesdk/oza/scenefilefixture.h"

namespace ozaplugins_200602 {

using Exporter = KOzaExporter;

struct Form {
    const char* Name;
    Exporter::EFileFormat Format;
    bool IsBeforeVersion6 = false;
};

class SceneFiles : public SceneFileTest, public testing::WithParamInterface<Form> {};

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
                         testing::Values(Form{"Binary", Exporter::eOZABinary},
                                         Form{"ASCII", Exporter::eOZAASCII},
                                         Form{"Encrypted", Exporter::eOZAEncrypted},
                                         Form{"Version5", Exporter::eOZA5Binary, true},
                                         Form{"Version5ASCII", Exporter::eOZA5ASCII, true}),
                         [](const auto& info) { return info.param.Name; });

/// Each round trip through another version of the file would add what it does not take back.
TEST_F(SceneFileTest, HoldTheSameAfterEverySave) {
    for (const auto format : {Exporter::eOZAASCII, Exporter::eOZA5ASCII}) {
        KOzaScene* scene = mManager->CreateKOzaScene();
        FillScene(*scene);
        std::string contents[3];
        for (std::string& content : contents) {
            scene = &Reload(*scene, format);
            content = mFolder.Read(kFileName);
            content.erase(0, content.find('\n', content.find("\nCreationTime:") + 1));
        }
        EXPECT_EQ(contents[1], contents[2]);
    }
}

} // namespace ozaplugins_200602
