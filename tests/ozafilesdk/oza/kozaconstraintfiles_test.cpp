/*
 * Saves scenes with constraints and characters, loads them again and checks what the copies refer
 * to. Each test builds its scene through the manager and passes it to Reload, or to Save and Load
 * with Replace between them to change the text that was written. Several objects share a name, so
 * the tests tell them apart by their order in the scene, and the order in which they are created
 * is part of the check. The control rig tests read their result through GetHipsControl, which
 * gives a name that can be compared from one scene to the next.
 */
#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/constraints/kozaconstraintparent.h"
#include "ozafilesdk/constraints/kozacontrolset.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/scene/kozacharacterpose.h"
#include "tests/ozafilesdk/oza/scenefilefixture.h"

namespace ozaplugins_200602 {

using ConstraintFiles = SceneFileTest;

/// The offsets belong to their sources, which may have changed places and names.
TEST_F(ConstraintFiles, SourcesKeepTheirOffsets) {
    KOzaScene* scene = mManager->CreateKOzaScene();
    // Both nodes have the same name, so offsets that were matched to their sources by name alone
    // would be mixed up.
    KOzaNode* sources[] = {CreateNode("Arm", scene->GetRootNode()), CreateNode("Arm", scene->GetRootNode())};
    auto* constraint =
        static_cast<KOzaConstraintParent*>(mManager->CreateKOzaConstraint("Hold", eConstraintParent));
    constraint->SetConstrainedObject(CreateNode("Ball", scene->GetRootNode()));
    for (int i = 0; i < 2; ++i) {
        constraint->AddConstraintSource(sources[i], 50);
        constraint->SetTranslationOffset(sources[i], {i + 1.0, 2, 3, 1});
        constraint->SetRotationOffset(sources[i], {i + 10.0, 20, 30, 1});
    }
    auto* list = static_cast<KPropertyObjectList*>(
        constraint->GetPropertyHandler()->FindPropertyByName("Source (Parent)"));
    ASSERT_TRUE(list);
    // Taking the first source out and adding it again puts it behind the second, while the nodes
    // below the root keep their order. Offsets kept by position in the list would now go to the
    // wrong source.
    list->DisconnectSrc(sources[0]->GetPropertyHandler());
    list->Add(sources[0]->GetPropertyHandler());
    scene->AddConstraint(constraint);

    // The index is the place of the node below the root, not its place in the source list.
    // ASSERT_EQ leaves the function it stands in, here the lambda alone, which must therefore
    // return nothing.
    const auto expectOffsets = [](KOzaScene& loaded, int index, const KOzaVector4& T, const KOzaVector4& R) {
        ASSERT_EQ(loaded.GetConstraintCount(), 1);
        auto* copy = static_cast<KOzaConstraintParent*>(loaded.GetConstraint(0));
        KOzaNode* source = loaded.GetRootNode()->GetChild(index);
        for (int axis = 0; axis < 3; ++axis) {
            EXPECT_EQ(copy->GetTranslationOffset(source)[axis], T[axis]) << index;
            EXPECT_EQ(copy->GetRotationOffset(source)[axis], R[axis]) << index;
        }
    };
    KOzaScene& loaded = Reload(*scene, KOzaExporter::eOZAASCII);
    for (const int i : {0, 1})
        expectOffsets(loaded, i, {i + 1.0, 2, 3, 1}, {i + 10.0, 20, 30, 1});

    // The first ones stand apart as well, and count there: older programs know no other place.
    Replace("Offset: 10,20,30,1,2,3,", "Offset: 4,5,6,7,8,9,");
    // The replaced numbers are the rotation of the first source, 10,20,30, followed by its
    // translation, 1,2,3. With the new text 4,5,6 is the rotation and 7,8,9 the translation, while
    // the second source keeps 11,20,30 and 2,2,3.
    KOzaScene& changed = *mManager->CreateKOzaScene();
    ASSERT_TRUE(Load(changed));
    expectOffsets(changed, 0, {7, 8, 9, 1}, {4, 5, 6, 1});
    expectOffsets(changed, 1, {2, 2, 3, 1}, {11, 20, 30, 1});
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
        // The enumerators are given as plain numbers here and again in the checks below, so both
        // places have to change together.
        controls.SetType(KOzaControlSet::EType(2));
        controls.SetControlSetLink(ECharacterNodeId(1), {handle});
        controls.SetEffector(EEffectorNodeId(3), {goal});
        controls.SetEffectorAux(EEffectorNodeId(3), handle, EEffectorSetId(1));
        KOzaControlSetPlug* plug = scene->GetControlSetPlug(scene->CreateControlSetPlug("Rig"));
        controls.ToPlug(*plug);
        characters[1]->SetInput(eCharacterInputControlSet, plug);
        // The input is a character that comes later in the scene and has the same name, so neither
        // the order nor the name is enough to find it again.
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
        // The auxiliary was set to the same node as the link, so both must lead to one copy.
        EXPECT_EQ(auxiliary, link.mNode);
    }
}

constexpr ECharacterNodeId kHips{1};

/// The name of the node that controls the hips.
static std::string GetHipsControl(const KOzaCharacter& character) {
    // A link without a node gives an empty name, so a lost rig shows as a failed comparison.
    KOzaControlSetLink link;
    character.GetControlSet().GetControlSetLink(kHips, &link);
    return link.mNode ? link.mNode->GetNameWithoutNameSpacePrefix().ToChars() : "";
}

/// A rig is saved as it is by then, whatever its plug held before, and whose that was.
TEST_F(ConstraintFiles, CharactersKeepTheirControlRigs) {
    KOzaScene* scene = mManager->CreateKOzaScene();
    KOzaCharacter* characters[3];
    for (KOzaCharacter*& character : characters)
        character = scene->GetCharacter(scene->CreateCharacter("Walker"));
    KOzaControlSetPlug* plug = scene->GetControlSetPlug(scene->CreateControlSetPlug("Rig"));
    // Character 1 is assigned from character 0 once this input is set, and the pose copies
    // character 0 too, so all three begin with one plug. Character 2 gets no input.
    characters[0]->SetInput(eCharacterInputControlSet, plug);
    *characters[1] = *characters[0];
    KOzaCharacterPose* pose = scene->GetCharacterPose(scene->CreateCharacterPose("Stand"));
    KOzaCharacterPose::CopyCharacter(characters[0], pose->GetCharacter(), pose->GetRootNode());

    std::string controls[] = {"First", "Copy", "Unplugged"};
    for (int i = 0; i < 3; ++i)
        characters[i]->GetControlSet().SetControlSetLink(
            kHips, {CreateNode(controls[i].c_str(), scene->GetRootNode())});
    pose->GetCharacter()->GetControlSet().SetControlSetLink(kHips,
                                                            {CreateNode("Posed", pose->GetRootNode())});
    for (int save = 0; save < 2; ++save) {
        scene = &Reload(*scene, KOzaExporter::eOZABinary);
        // One plug was made by hand, but three are expected after the first save and again after
        // the second: saving separates the rigs without adding more plugs each time.
        EXPECT_EQ(scene->GetControlSetPlugCount(), 3);
        for (int i = 0; i < 3; ++i) {
            const KOzaCharacter& character = *scene->GetCharacter(i);
            EXPECT_EQ(GetHipsControl(character), controls[i]);
            // Character 2 keeps its rig although it is not its input, so the input object stays
            // null there.
            EXPECT_EQ(character.GetInputObject(), i < 2 ? character.GetControlSetPlug() : nullptr);
        }
        const KOzaCharacter& posed = *scene->GetCharacterPose(0)->GetCharacter();
        EXPECT_EQ(GetHipsControl(posed), "Posed");
        EXPECT_EQ(posed.GetInputType(), eCharacterInputControlSet);

        // What was loaded changes like what is new.
        scene->GetCharacter(0)->GetControlSet().SetControlSetLink(kHips, {scene->GetRootNode()->GetChild(1)});
        // Child 1 of the root is the node "Copy", so the second round expects that name for the
        // first two characters.
        controls[0] = controls[1];
    }
}

TEST_F(ConstraintFiles, ControlRigsMayBeConnectedBeforeTheirNodes) {
    KOzaScene* scene = mManager->CreateKOzaScene();
    KOzaCharacter* character = scene->GetCharacter(scene->CreateCharacter("Walker"));
    character->GetControlSet().SetControlSetLink(kHips, {CreateNode("Handle", scene->GetRootNode())});
    ASSERT_TRUE(Save(*scene, KOzaExporter::eOZAASCII));
    const std::string connection =
        R"(Connect: "OP", "ControlSetPlug::Walker_Ctrl", "Constraint::Walker", "ControlSet")";
    // The old connection has to go before the new one is put in at the top of the section.
    // Otherwise the same search would find the new one as well.
    Replace(connection, "");
    Replace("Connections:  {", "Connections:  {\n" + connection);
    ASSERT_TRUE(Load(*scene));
    EXPECT_EQ(GetHipsControl(*scene->GetCharacter(0)), "Handle");
}

} // namespace ozaplugins_200602
