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
                         testing::Values(Form{"Binary", Exporter::eOZABinary}, Form{"ASCII", Exporter::eOZAASCII},
                                         Form{"Encrypted", Exporter::eOZAEncrypted},
                                         Form{"Version5", Exporter::eOZA5Binary, true},
                                         Form{"Version5ASCII", Exporter::eOZA5ASCII, true}),
                         [](const auto& info) { return info.param.Name; });

} // namespace ozaplugins_200602
