/*
 * Sends a characterized rig through export and import and checks what arrives. The fixture builds
 * the rig, GetOnly exports it, and the tests compare body parts, controls, effectors, settings and
 * curves of the resulting KOzaCharacter with the host's. The merge test goes on to import the
 * exported file in two modes and looks at which characters the host then has. The last test hands
 * an exported character to ExtractCharacterFromOza and reads the script commands that this leaves
 * in the history.
 */
#include "plugin/charactersolver.h"

#include "host/api/mfnanimcurve.h"
#include "ozafilesdk/constraints/kozacharacter.h"
#include "plugin/import/ozatavoimport.h"
#include "tests/plugin/export/exportscene.h"

#include <gmock/gmock.h>

using namespace ozaplugins_200602;
using testing::ElementsAre;

namespace {

class CharacterSolverTest : public ExportScene {
protected:
    CharacterSolverTest() {
        Set(Params::kExportCharacter, true);
        Make("joint", "hips");
        Make("joint", "leg", "hips");
        Make("joint", "legControl");
        // The characterize call below does not name this node. It is tied to the rig as the parent
        // of hipsEffector, and the first test expects it as the control for eCharacterReference.
        Make("transform", "reference");
        Make("zelEffector", "hipsEffector", "reference");
        Make("zelEffector", "legEffector");
        Make("zelEffector", "movedEffector");
        Run("setAttr movedEffector.pivotOffset 0 1 0");
        // The nine numbers after leg are translation 1 2 3, rotation 0 0 90 and scaling 1 1 2,
        // which come back as the offsets of the LeftLeg link. The first item of the answer is the
        // name of the character node.
        rig = Run("characterize -sk \"hips Hips,leg LeftLeg\" -fk \"legControl LeftLeg\" "
                  "-ef \"hipsEffector Hips,legEffector LeftLeg,movedEffector Head\" "
                  "-sp \"leg 1 2 3 0 0 90 1 1 2\"")
                  .at(0);
    }

    // Exports anew and hands out a reference into the exporter's scene. Export replaces the
    // exporter, so the reference must not be used after the next export.
    KOzaCharacter& GetOnly() {
        KOzaScene& scene = Export();
        EXPECT_EQ(scene.GetCharacterCount(), 1);
        return *scene.GetCharacter(0);
    }
    // An unknown name is reported with its text, but the test goes on.
    static ECharacterNodeId GetPart(const char* name) {
        ECharacterNodeId id{};
        EXPECT_TRUE(KOzaCharacter::GetCharacterNodeIdFromNodeName(name, id)) << name;
        return id;
    }

    std::string rig;
};

} // namespace

TEST_F(CharacterSolverTest, BodyPartsAndControlsKeepTheirNodes) {
    KOzaCharacter& character = GetOnly();
    EXPECT_EQ(character.GetNameOnly(), rig.c_str());
    KOzaCharacterLink link;
    ASSERT_TRUE(character.GetCharacterLink(GetPart("LeftLeg"), &link));
    EXPECT_EQ(link.mNode, FindExported("leg"));
    EXPECT_TRUE(link.mTranslationOffset == KOzaVector4(1, 2, 3, 1));
    EXPECT_NEAR(link.mRotationOffset[2], 90, 1e-9);
    EXPECT_TRUE(link.mScalingOffset == KOzaVector4(1, 1, 2, 1));

    KOzaControlSet& controls = character.GetControlSet();
    KOzaControlSetLink control;
    ASSERT_TRUE(controls.GetControlSetLink(GetPart("LeftLeg"), &control));
    EXPECT_EQ(control.mNode, FindExported("legControl"));
    ASSERT_TRUE(controls.GetControlSetLink(eCharacterReference, &control));
    EXPECT_EQ(control.mNode, FindExported("reference"));
    KOzaEffector effector;
    ASSERT_TRUE(controls.GetEffector(EEffectorNodeId(5), &effector));
    EXPECT_EQ(effector.mNode, FindExported("legEffector"));
    // What is moved away from its body part controls nothing.
    EXPECT_FALSE(controls.GetEffector(EEffectorNodeId(15), nullptr));

    KOzaScene& scene = exporter->GetScene();
    ASSERT_EQ(scene.GetControlSetPlugCount(), 1);
    EXPECT_EQ(scene.GetControlSetPlug(0)->GetNameOnly(), (rig + "Control").c_str());
    EXPECT_TRUE(controls.IsInPlug(*scene.GetControlSetPlug(0)));

    // From here on character, controls and scene must not be used, as this export replaces the
    // exporter they came from.
    Set(Params::kExportCharacter, false);
    EXPECT_EQ(Export().GetCharacterCount(), 0);
}

TEST_F(CharacterSolverTest, SettingsKeepValueModeAndAnimation) {
    Run("setAttr " + rig + ".ReachActorHead 0.5; setAttr " + rig + ".expertMode true; setAttr " + rig +
        ".modeFloorContact 1; setAttr " + rig + ".ReachActorChest 0.25");
    MFnAnimCurve curve;
    curve.create(FindPlug(rig.c_str(), "CtrlPullHead"));
    curve.addKey(MTime(0, MTime::kSeconds), 0.1);
    curve.addKey(MTime(1, MTime::kSeconds), 0.75);

    KOzaCharacter& character = GetOnly();
    // Finds the exported property behind a solver parameter. One parameter name maps to two
    // property names, one for the value and one for the mode, and the flag picks between them.
    const auto getMapped = [&](const char* parameter, bool mode) {
        const char *value, *modeName;
        int component;
        EXPECT_TRUE(character.GetPropertyNameAndModeNameAndIndexFromFilterSetName(value, modeName, component,
                                                                                  parameter));
        return character.GetPropertyHandler()->FindPropertyByName(mode ? modeName : value);
    };
    // The file holds a hundred times the host's value: 0.5 becomes 50 here, and further down the
    // key of 0.75 becomes 75 and 0.25 becomes 25.
    EXPECT_EQ(getMapped("ReachActorHead", false)->AsDouble(), 50);
    EXPECT_EQ(getMapped("FloorContact", true)->AsInteger(), 1);
    // The expertMode that was set to true arrives as SyncMode 0.
    EXPECT_EQ(character.GetPropertyHandler()->FindPropertyByName("SyncMode")->AsInteger(), 0);
    // The parameters of old files follow.
    const KOzaFilterSet& parameters = character.GetFilterSet();
    EXPECT_EQ(parameters.GetParameterValue(KOzaFilterSet::GetParameterIndex("ReachActorHead")), 50);

    KProperty& pull = *getMapped("CtrlPullHead", false);
    const KOzaTakeNode& take = *character.FindTakeNode("Take 001");
    const KFCurveNode* channel = character.FindPropertyChannel(pull, take);
    ASSERT_TRUE(channel);
    // Two keys went in and two come out, so the curve is carried over key by key instead of being
    // sampled.
    ASSERT_EQ(channel->FCurveGet()->KeyGetCount(), 2);
    EXPECT_EQ(channel->FCurveGet()->KeyGetValue(1), 75);
    // What isn't animated shows its value in that take, too.
    EXPECT_EQ(
        character.FindPropertyChannel(*getMapped("ReachActorChest", false), take)->FCurveGet()->GetValue(),
        25);
}

TEST_F(CharacterSolverTest, MergesFindTheCharacterOrMakeItOnce) {
    Set(Params::kImportCharacter, true);
    Set(Params::kImportShowUI, false);
    Run("setAttr " + rig + ".ReachActorHead 0.5; setAttr " + rig + ".modeFloorContact 1; setAttr " + rig +
        ".expertMode true");
    MFnAnimCurve curve;
    curve.create(FindPlug(rig.c_str(), "CtrlPullHead"));
    curve.addKey(MTime(0, MTime::kSeconds), 0.1);
    curve.addKey(MTime(1, MTime::kSeconds), 0.75);
    // heel becomes a pivot of legEffector, a connection that the merges at the end have to
    // restore.
    Make("zelEffector", "heel");
    Run("connectAttr heel.message legEffector.pivots; select -r heel; characterize -e -apv");
    const auto rename = [](const std::string& from, const char* to) {
        MFnDependencyNode(Find(from.c_str())).setName(to);
    };
    rename(rig, "Mia");
    Export();
    const auto getHandles = [] {
        std::vector<std::string> names;
        for (MItDag handles(MItDag::kDepthFirst, MFn::kZelHandle); !handles.isDone(); handles.next())
            names.push_back(MFnDependencyNode(handles.currentItem()).name().asChar());
        return names;
    };
    // Reads the same exported file at each call, so a different outcome comes from the mode, the
    // options or the host's scene.
    const auto import = [&](Params::ELoadMode mode) {
        Params::UserParamsRef()->SetImportType(mode);
        OzaTavoImport import;
        import.OpenProject(file.c_str());
        import.SetTakeName(import.GetImporter()->GetTakeInfo(0)->mImportName);
        EXPECT_FALSE(import.Import(nullptr).error());
    };

    // Exclusive merges bring the settings, and make nothing.
    Run("setAttr Mia.ReachActorHead 0; setAttr Mia.expertMode false");
    // The file still says Mia, so comparing exact names would not find this character. Its
    // settings were reset just before; the 0.5 and the 1 below therefore come from the file.
    rename("Mia", "Mia3");
    import(Params::kExclusiveMerge);
    EXPECT_THAT(getHandles(), ElementsAre("Mia3"));
    EXPECT_THAT(Run("getAttr Mia3.ReachActorHead"), ElementsAre("0.5"));
    EXPECT_THAT(Run("getAttr Mia3.expertMode"), ElementsAre("1"));
    Run("delete Mia3");
    import(Params::kExclusiveMerge);
    EXPECT_THAT(getHandles(), ElementsAre());

    // The connection between heel and legEffector outlives the deleted character. It is cut here,
    // so that finding it again after the merges proves that the import made it.
    MPlugArray pivots;
    const MPlug heel = FindPlug("heel", "message");
    ASSERT_TRUE(heel.connectedTo(pivots, false, true));
    MDGModifier modifier;
    modifier.disconnect(heel, pivots[0]);
    modifier.doIt();

    // The solver names what it makes itself; later merges find it all the same.
    Make("transform", "Mia");
    // The first pass makes the character, as Mia1 because a transform holds the name Mia. The
    // second has to find it: one handle, two keys and the counts after the loop show that nothing
    // was added twice.
    for (int merge = 0; merge < 2; ++merge) {
        import(Params::kMerge);
        ASSERT_THAT(getHandles(), ElementsAre("Mia1"));
        EXPECT_THAT(Run("getAttr Mia1.ReachActorHead"), ElementsAre("0.5"));
        EXPECT_THAT(Run("getAttr Mia1.modeFloorContact"), ElementsAre("1"));
        const MFnAnimCurve pull(FindPlug("Mia1", "CtrlPullHead"));
        ASSERT_EQ(pull.numKeys(), 2u);
        // Back on the host's scale, 75 in the file is 0.75 again, within rounding.
        EXPECT_NEAR(pull.value(1), 0.75, 1e-6);
    }
    const MFnDependencyNode mia(Find("Mia1"));
    // Hips and leg are the two joints, and legControl is the one entry of fkjoints. Of the three
    // effectors two return, because the moved one was not exported.
    EXPECT_EQ(mia.findPlug("joints").numElements(), 2u);
    EXPECT_EQ(mia.findPlug("fkjoints").numElements(), 1u);
    EXPECT_EQ(mia.findPlug("effectors").numElements(), 2u);

    ASSERT_TRUE(heel.connectedTo(pivots, false, true));
    EXPECT_EQ(pivots[0].node(), Find("legEffector"));

    Run("delete Mia1");
    // The same mode made a character above; with the option off it must make none.
    Set(Params::kImportCharacter, false);
    import(Params::kMerge);
    EXPECT_THAT(getHandles(), ElementsAre());
}

TEST_F(CharacterSolverTest, OlderSolversGetTheBodyPartsOneByOne) {
    KOzaCharacter& character = GetOnly();
    // The 3 is the character's index and comes back as -ci 3 in the commands below.
    EXPECT_TRUE(ExtractCharacterFromOza(character, 3));
    // The last ones are those of the second part.
    const auto& history = tavo::Script::Get().GetHistory();
    // The checks below count back from the end, so they need at least three entries.
    ASSERT_GE(history.size(), 3u);
    EXPECT_EQ(history.end()[-3], "ZELSetCharacterNodeLink -ci 3 -lti 1 -li 2 -nn \"leg\"");
    // Just the beginning is compared, which leaves open how the rotation and what follows it are
    // printed.
    EXPECT_THAT(history.end()[-2],
                testing::StartsWith("ZELSetCharacterNodeLinkTRS -ci 3 -lti 1 -li 2 -t 1 2 3 -r "));
    // The command that completes the character has to come after those that set its body parts.
    EXPECT_EQ(history.back(), "ZELCharacterize -ci 3 -keepTstance");
}
