/*
 * Checks how names are made unique for files and brought back on reading. A renaming strategy
 * handles one name at a time and remembers those it has met, while the scene renamer applies this
 * to the nodes of a scene and then to whatever refers to them by name. Clashes are told by
 * endings: _ncl1_ with a running number for equal names, _ncl2_ for names that differ in case
 * only, and _NSclash for name spaces. Most tests rename towards the file, compare, and rename
 * back.
 */
#include "ozafilesdk/io/kozascenerenamer.h"

#include "ozafilesdk/attributes/kozacameraswitcher.h"
#include "ozafilesdk/io/kozarenamingstrategy.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"
#include "ozafilesdk/scene/kozapose.h"
#include "ozafilesdk/scene/kozascene.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

#include <string>
#include <vector>

namespace ozaplugins_200602 {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using Names = std::vector<std::string>;

// One strategy gets the whole list, since a clash only shows against the names it met before.
Names RenameAll(KOzaRenamingStrategy& strategy, const Names& names) {
    Names renamed;
    for (const std::string& text : names) {
        KName name(text.c_str());
        const bool isRenamed = strategy.Rename(name);
        // The return value and the state of the name have to tell the same.
        EXPECT_EQ(isRenamed, name.IsRenamed());
        renamed.emplace_back(name.GetCurrentName().ToChars());
    }
    return renamed;
}

TEST(KOzaRenamingStrategyTest, MakesNamesUniqueAndBringsThemBack) {
    const std::string common(31, 'a');
    const struct {
        KOzaRenamingStrategy::EClashType Type;
        bool IsCaseSensitive;
        Names Original, InFile;
    } cases[] = {
        {KOzaRenamingStrategy::eAllClashes,
         false,
         {"Arm", "arm", "Arm", "ARM", "arm"},
         {"Arm", "Arm_ncl2_ul1", "Arm_ncl1_1", "Arm_ncl2_lu6", "Arm_ncl2_ul1_ncl1_1"}},
        {KOzaRenamingStrategy::eAllClashes,
         false,
         {"arm", "ARM", "aRm"},
         {"arm", "arm_ncl2_lu7", "arm_ncl2_lu2"}},
        {KOzaRenamingStrategy::eAllClashes, true, {"Arm", "arm", "Arm"}, {"Arm", "arm", "Arm_ncl1_1"}},
        {KOzaRenamingStrategy::eCaseClashes, false, {"Arm", "arm", "Arm"}, {"Arm", "Arm_ncl2_ul1", "Arm"}},
        {KOzaRenamingStrategy::eExactClashes, false, {"Arm", "arm", "Arm"}, {"Arm", "arm", "Arm_ncl1_1"}},
        {KOzaRenamingStrategy::eAllClashes,
         false,
         {common + "a", common + "A"},
         {common + "a", common + "a_ncl2_lu-2147483648"}},
    };
    // Both strategies are new for each row, or names from earlier rows would clash with these.
    for (const auto& row : cases) {
        KOzaRenamingStrategy toFile(KOzaRenamingStrategy::eToOza), fromFile(KOzaRenamingStrategy::eFromOza);
        toFile.SetClashSoverType(row.Type);
        toFile.SetCaseSensibility(row.IsCaseSensitive);
        EXPECT_THAT(RenameAll(toFile, row.Original), ElementsAreArray(row.InFile));
        EXPECT_THAT(RenameAll(fromFile, row.InFile), ElementsAreArray(row.Original));
    }
}

TEST(KOzaRenamingStrategyTest, GivesNoNameTwice) {
    KOzaRenamingStrategy strategy(KOzaRenamingStrategy::eToOza);
    // Number 1 is taken by the second name and number 2 by the third, whose different case does
    // not matter. The next free ones are 3 and 4.
    EXPECT_THAT(RenameAll(strategy, {"A", "A_ncl1_1", "a_NCL1_2", "A", "A"}),
                ElementsAre("A", "A_ncl1_1", "a_NCL1_2", "A_ncl1_3", "A_ncl1_4"));

    // Some files have apostrophes for quotes.
    EXPECT_THAT(RenameAll(strategy, {"It's", "It\"s", "it\"s"}),
                ElementsAre("It's", "It\"s_ncl1_1", "It\"s_ncl2_ul1"));
}

TEST(KOzaRenamingStrategyTest, CleansNamesFromFiles) {
    const struct {
        const char *InFile, *Name, *NameSpace;
    } cases[] = {
        {"Leg(3)_ncl1_2", "Leg", ""},
        {"Leg(x)_ncl1_2", "Leg_x__ncl1_2", ""},
        {"ns:a b", "ns:a_b", "ns"},
        {"a.b", "a_b", ""},
        {"my ns:in:a_ncl1_4", "my_ns:in:a", "my_ns:in"},
        {"_ncl2_ul1", "", ""},
        {"Arm_ncl2_ul", "Arm", ""},
        {"R_NSclash12:A_ncl2_ul1", "r_NSclash12:A", "r_NSclash12"},
        {"_ncl1_1", "_ncl1_1", ""},
    };
    // Spaces, dots and brackets become underscores, and endings are removed. A number in brackets
    // goes as a whole, but (x) is no number and stays as _x_. The name space is all that stands
    // before the last colon. The case mask counts from the start of the full name, so ul1 turns
    // the R of R_NSclash12 into r and not the A.
    KOzaRenamingStrategy strategy(KOzaRenamingStrategy::eFromOza);
    for (const auto& row : cases) {
        KName name(row.InFile);
        strategy.Rename(name);
        EXPECT_STREQ(name.GetCurrentName(), row.Name);
        EXPECT_STREQ(name.GetNameSpace(), row.NameSpace);
    }
}

class KOzaSceneRenamerTest : public SceneTest {
protected:
    KOzaNode* Add(const char* name, KOzaNode* parent = nullptr) {
        return CreateNode(name, parent ? parent : mScene->GetRootNode());
    }

    /// The names below the root, parents first.
    Names GetNames() {
        Names names;
        KArrayTemplate<KOzaNode*> nodes;
        mScene->FillNodeArray(nodes);
        // Starts at 1 because the first node is the root itself.
        for (int i = 1; i < nodes.GetCount(); ++i)
            names.emplace_back(nodes[i]->GetNameWithoutNameSpacePrefix().ToChars());
        return names;
    }

    // Takes an int so that a number that names no mode can be passed too. Each call uses a new
    // renamer, so nothing but the names in the scene carries over from one call to the next.
    Names Rename(int mode) {
        KOzaSceneRenamer(*mScene).RenameFor(static_cast<KOzaSceneRenamer::ERenamingMode>(mode));
        return GetNames();
    }

    KOzaScene* mScene = mManager->CreateKOzaScene();
};

TEST_F(KOzaSceneRenamerTest, NamesComeBackFromFiles) {
    for (const char* name : {"Scene", "Camera Switcher", "Arm", "arm", "Arm", "Arm_ncl1_1"})
        Add(name);
    const Names original = GetNames();
    // An unknown mode leaves the names as they are.
    EXPECT_THAT(Rename(5), ElementsAreArray(original));

    // Scene and Camera Switcher get an ending though each was added once, so these names count as
    // taken. The third Arm skips number 1, which the last node already bears.
    const Names inFile = {"Scene_ncl1_1", "Camera Switcher_ncl1_1", "Arm", "Arm_ncl2_ul1", "Arm_ncl1_2",
                          "Arm_ncl1_1"};
    EXPECT_THAT(Rename(KOzaSceneRenamer::eToOza), ElementsAreArray(inFile));
    // Renaming again changes nothing, so saving twice does not pile up endings.
    EXPECT_THAT(Rename(KOzaSceneRenamer::eToOza), ElementsAreArray(inFile));
    // The last node had its ending from the start, but it looks like a clash ending and is removed
    // too. The space does not come back either.
    EXPECT_THAT(Rename(KOzaSceneRenamer::eFromOza),
                ElementsAre("Scene", "Camera_Switcher", "Arm", "arm", "Arm", "Arm"));

    // Only equal names clash in this mode, so arm keeps its name. With an underscore,
    // Camera_Switcher is no longer a taken name.
    EXPECT_THAT(Rename(KOzaSceneRenamer::eToOzaExactly),
                ElementsAre("Scene_ncl1_1", "Camera_Switcher", "Arm", "arm", "Arm_ncl1_1", "Arm_ncl1_2"));
}

TEST_F(KOzaSceneRenamerTest, NewNamesDoNotClashWithLaterOnes) {
    for (const char* name : {"Rig:A", "Rig:A", "Rig:a_NCL1_1"})
        Add(name);
    // The second node cannot get number 1, because a node after it has that ending in other case.
    // All names have to be known before the first is changed.
    EXPECT_THAT(Rename(KOzaSceneRenamer::eToOza), ElementsAre("Rig:A", "Rig:A_ncl1_2", "Rig:a_NCL1_1"));

    Rename(KOzaSceneRenamer::eFromOzaExactly);
    EXPECT_STREQ(mScene->GetRootNode()->GetChild(1)->GetNameRecord().GetNameSpace(), "Rig");
}

TEST_F(KOzaSceneRenamerTest, EachHierarchyGetsItsOwnNameSpaces) {
    KOzaNode* first = Add("L:LeftArm");
    KOzaNode* second = Add("L:LeftArm");
    for (KOzaNode* arm : {first, second}) {
        KOzaNode* hand = Add("L:Left:Hand", arm);
        Add("L", hand);
        Add("Left:L:Thumb", hand);
    }
    const Names original = GetNames();
    // Both arms come first, then what is below the first arm, then what is below the second. In
    // the second hierarchy each part before a colon gets _NSclash1. The node L and the arm LeftArm
    // only get a number, because L is no name space there and Left is just the start of a name.
    const Names inFile = {
        "L:LeftArm",    "L_NSclash1:LeftArm_ncl1_1",
        "L:Left:Hand",  "L",
        "Left:L:Thumb", "L_NSclash1:Left_NSclash1:Hand_ncl1_1",
        "L_ncl1_1",     "Left_NSclash1:L_NSclash1:Thumb_ncl1_1",
    };
    EXPECT_THAT(Rename(KOzaSceneRenamer::eToOza6), ElementsAreArray(inFile));
    EXPECT_STREQ(second->GetNameRecord().GetNameSpace(), "L_NSclash1");
    EXPECT_THAT(Rename(KOzaSceneRenamer::eToOza6), ElementsAreArray(inFile));
    EXPECT_THAT(Rename(KOzaSceneRenamer::eFromOza), ElementsAreArray(original));
    EXPECT_STREQ(second->GetNameRecord().GetNameSpace(), "L");

    KOzaRenamingStrategy strategy(KOzaRenamingStrategy::eToOza);
    KArrayTemplate<KString*> above;
    // Collects the name spaces above the thumb, nearest first: Left and L from the hand. The L of
    // the arm is the same and is not listed twice.
    strategy.GetParentsNameSpaceList(second->GetChild(0)->GetChild(1), above);
    ASSERT_EQ(above.GetCount(), 2);
    EXPECT_STREQ(*above[0], "Left");
    EXPECT_STREQ(*above[1], "L");
    // The strings belong to the caller.
    DeleteAndClear(above);
}

TEST_F(KOzaSceneRenamerTest, WhoKnowsNodesByNameFollows) {
    KOzaNode* cameras[] = {Add("Eye"), Add("Eye"), Add("Producer Top")};
    for (KOzaNode* camera : cameras)
        camera->SetNodeAttribute(mManager->CreateKOzaCamera());
    KOzaCameraSwitcher* switcher = mScene->GetCameraSwitcher()->GetCameraSwitcher();
    // Two cameras are called Eye, but three entries name one, and no node is called Gone.
    for (const char* name : {"Model::Eye", "Model::Gone", "Model::Eye", "Model::Eye"})
        switcher->AddCameraName(name);
    const auto getSwitcherNames = [&] {
        Names names;
        for (unsigned i = 0; i < switcher->GetCameraNameCount(); ++i)
            names.emplace_back(switcher->GetCameraName(i));
        return names;
    };

    KOzaPose* pose = mManager->CreateKOzaPose("Rest", false);
    mScene->AddPose(pose);
    // The entry holds the second camera, so it has to follow that node and not the first one of
    // this name.
    pose->Add("Eye", cameras[1], KOzaMatrix(), false);
    pose->Add("Gone_ncl1_1", nullptr, KOzaMatrix(), false);

    // Takes the name space Rig first, so that Rig:Ear, in another hierarchy, has to get a new one.
    Add("Rig:Eye");
    KOzaNode* clashing = Add("Rig:Ear");
    pose->Add("Rig:Ear", clashing, KOzaMatrix(), false);
    mScene->GetGlobalCameraSettings().SetDefaultCamera("Rig:Ear");

    Rename(KOzaSceneRenamer::eToOza6);
    // Entries of one name are given to the cameras of that name in turn: the first Eye, then the
    // second. The third finds no further camera and goes back to the first. Gone stays as it is.
    EXPECT_THAT(getSwitcherNames(),
                ElementsAre("Model::Eye", "Model::Gone", "Model::Eye_ncl1_1", "Model::Eye"));
    EXPECT_STREQ(pose->GetNodeName(0), "Eye_ncl1_1");
    // Without a node there is nothing to follow, so the name stays on the way to the file. On the
    // way back its ending is still removed.
    EXPECT_STREQ(pose->GetNodeName(1), "Gone_ncl1_1");
    EXPECT_STREQ(pose->GetNodeName(2), "Rig_NSclash1:Ear");
    EXPECT_STREQ(mScene->GetGlobalCameraSettings().GetDefaultCamera(), "Rig_NSclash1:Ear");

    mScene->GetGlobalCameraSettings().SetDefaultCamera("Producer Top");
    Rename(KOzaSceneRenamer::eFromOza);
    EXPECT_THAT(getSwitcherNames(), ElementsAre("Model::Eye", "Model::Gone", "Model::Eye", "Model::Eye"));
    EXPECT_STREQ(pose->GetNodeName(0), "Eye");
    EXPECT_STREQ(pose->GetNodeName(1), "Gone");
    // This name keeps its space, which other names lose on reading.
    EXPECT_STREQ(mScene->GetGlobalCameraSettings().GetDefaultCamera(), "Producer Top");
}

// The first Eye carries no camera and keeps its name. The setting has to follow the second, which
// gets the ending, or it would point to a node that shows nothing.
TEST_F(KOzaSceneRenamerTest, TheDefaultCameraIsNoOtherNodeOfItsName) {
    Add("Eye");
    Add("Eye")->SetNodeAttribute(mManager->CreateKOzaCamera());
    mScene->GetGlobalCameraSettings().SetDefaultCamera("Eye");
    Rename(KOzaSceneRenamer::eToOza);
    EXPECT_STREQ(mScene->GetGlobalCameraSettings().GetDefaultCamera(), "Eye_ncl1_1");
}

} // namespace
} // namespace ozaplugins_200602
