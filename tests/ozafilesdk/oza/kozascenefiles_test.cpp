#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/io/kozascenerenamer.h"
#include "ozafilesdk/nodes/kozagenericnode.h"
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

/// Files refer to these by name, and nothing keeps an application from using one twice.
TEST_F(SceneFileTest, TellObjectsOfOneNameApart) {
    KOzaScene* scene = mManager->CreateKOzaScene();
    scene->CreateTake("Walk");
    for (const char* name : {"Left", "Right"}) {
        KOzaGenericNode* generic = mManager->CreateKOzaGenericNode("Data");
        KOzaUserProperty* property = mManager->CreateKOzaUserProperty("Size", "Real", "");
        property->ModifyFlag(KOzaUserProperty::eAnimatable, true);
        generic->AddProperty(property);
        generic->CreateTakeNode("Walk");
        generic->GetTakeNode(1)->GetPropertyAnimation(property, 0)->KeyInsertValue(KTime(0), *name);
        scene->AddGenericNode(generic);

        KOzaCharacter* character = scene->GetCharacter(scene->CreateCharacter(name));
        KOzaControlSetPlug* plug = scene->GetControlSetPlug(scene->CreateControlSetPlug("Control"));
        character->GetControlSet().SetControlSetLink(ECharacterNodeId(1),
                                                     {CreateNode(name, scene->GetRootNode())});
        character->GetControlSet().ToPlug(*plug);
        character->SetInput(eCharacterInputControlSet, plug);
    }

    KOzaScene& loaded = Reload(*scene, KOzaExporter::eOZABinary);
    for (int i = 0; i < 2; ++i) {
        const char* name = i == 0 ? "Left" : "Right";
        KOzaTakeNode* take = loaded.GetGenericNode(i)->GetTakeNode(1);
        EXPECT_EQ(take->GetKFCurve(nullptr, nullptr, "Size")->KeyGetValue(0), *name);
        KOzaControlSetLink link;
        loaded.GetCharacter(i)->GetControlSet().GetControlSetLink(ECharacterNodeId(1), &link);
        EXPECT_TRUE(link.mNode && link.mNode->GetNameOnly() == name);
    }

    // The names come back when others no longer need to differ.
    KOzaSceneRenamer(loaded).RenameFor(KOzaSceneRenamer::eFromOza);
    EXPECT_STREQ(loaded.GetGenericNode(1)->GetName(), "Data");
}

} // namespace ozaplugins_200602
