#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/constraints/kozaconstraintparent.h"
#include "ozafilesdk/constraints/kozacontrolset.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "tests/ozafilesdk/oza/scenefilefixture.h"

namespace ozaplugins_200602 {

using ConstraintFiles = SceneFileTest;

/// The offsets belong to their sources, which may have changed places and names.
TEST_F(ConstraintFiles, SourcesKeepTheirOffsets) {
    KOzaScene* scene = mManager->CreateKOzaScene();
    KOzaNode* sources[] = {CreateNode("Arm", scene->GetRootNode()), CreateNode("Arm", scene->GetRootNode())};
    auto* constraint =
        static_cast<KOzaConstraintParent*>(mManager->CreateKOzaConstraint("Hold", eConstraintParent));
    constraint->SetConstrainedObject(CreateNode("Ball", scene->GetRootNode()));
    for (int i = 0; i < 2; ++i) {
        constraint->AddConstraintSource(sources[i], 50);
        constraint->SetTranslationOffset(sources[i], {i + 1.0, 0, 0, 1});
        constraint->SetRotationOffset(sources[i], {i + 10.0, 0, 0, 1});
    }
    auto* list = static_cast<KPropertyObjectList*>(
        constraint->GetPropertyHandler()->FindPropertyByName("Source (Parent)"));
    ASSERT_TRUE(list);
    list->DisconnectSrc(sources[0]->GetPropertyHandler());
    list->Add(sources[0]->GetPropertyHandler());
    scene->AddConstraint(constraint);

    KOzaScene& loaded = Reload(*scene, KOzaExporter::eOZAASCII);
    ASSERT_EQ(loaded.GetConstraintCount(), 1);
    auto* copy = static_cast<KOzaConstraintParent*>(loaded.GetConstraint(0));
    for (int i = 0; i < 2; ++i) {
        KOzaNode* source = loaded.GetRootNode()->GetChild(i);
        EXPECT_EQ(copy->GetTranslationOffset(source)[0], i + 1);
        EXPECT_EQ(copy->GetRotationOffset(source)[0], i + 10);
    }
}

TEST_F(ConstraintFiles, CharactersKeepTheirInputsAndSolver) {
    for (const auto format : {KOzaExporter::eOZAASCII, KOzaExporter::eOZA5ASCII}) {
        KOzaScene* scene = mManager->CreateKOzaScene();
        KOzaNode* handle = CreateNode("Handle", scene->GetRootNode());
        KOzaNode* goal = CreateNode("Goal", scene->GetRootNode());
        KOzaCharacter* characters[3];
        for (KOzaCharacter*& character : characters)
            character = scene->GetCharacter(scene->CreateCharacter("Walker"));

        KOzaControlSet& controls = characters[1]->GetControlSet();
        controls.SetType(KOzaControlSet::EType(2));
        controls.SetControlSetLink(ECharacterNodeId(1), {handle});
        controls.SetEffector(EEffectorNodeId(3), {goal});
        controls.SetEffectorAux(EEffectorNodeId(3), handle, EEffectorSetId(1));
        KOzaControlSetPlug* plug = scene->GetControlSetPlug(scene->CreateControlSetPlug("Rig"));
        controls.ToPlug(*plug);
        characters[1]->SetInput(eCharacterInputControlSet, plug);
        characters[0]->SetInput(eCharacterInputCharacter, characters[2]);
        const int offset = KOzaFilterSet::GetParameterIndex("HipsTOffsetY");
        characters[2]->GetFilterSet().SetParameterValue(offset, 4.5);
        characters[2]->GetPropertyHandler()->FilterSetToProperties();

        KOzaScene& loaded = Reload(*scene, format);
        ASSERT_EQ(loaded.GetCharacterCount(), 3);
        ASSERT_EQ(loaded.GetControlSetPlugCount(), 1);
        EXPECT_EQ(loaded.GetCharacter(0)->GetInputObject(), loaded.GetCharacter(2));
        EXPECT_EQ(loaded.GetCharacter(1)->GetInputObject(), loaded.GetControlSetPlug(0));
        EXPECT_EQ(loaded.GetCharacter(2)->GetInputType(), eCharacterInputNone);
        EXPECT_EQ(loaded.GetCharacter(2)->GetFilterSet().GetParameterValue(offset), 4.5);

        const KOzaControlSet& copy = loaded.GetCharacter(1)->GetControlSet();
        KOzaControlSetLink link;
        KOzaEffector effector;
        KOzaNode* auxiliary = nullptr;
        EXPECT_TRUE(copy.GetControlSetLink(ECharacterNodeId(1), &link));
        EXPECT_TRUE(copy.GetEffector(EEffectorNodeId(3), &effector));
        EXPECT_TRUE(copy.GetEffectorAux(EEffectorNodeId(3), &auxiliary, EEffectorSetId(1)));
        EXPECT_EQ(copy.GetType(), 2);
        EXPECT_EQ(link.mNode, loaded.GetRootNode()->FindChild("Model::Handle"));
        EXPECT_EQ(effector.mNode, loaded.GetRootNode()->FindChild("Model::Goal"));
        EXPECT_EQ(auxiliary, link.mNode);
    }
}

} // namespace ozaplugins_200602
