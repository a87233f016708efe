#include "host/api/mfnattribute.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozanull.h"
#include "tests/host/sheet.h"
#include "tests/plugin/import/roundtripscene.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

class MergingTest : public RoundTripScene {};

} // namespace

TEST_F(MergingTest, WhatIsThereIsFoundAgainEachTime) {
    // Nodes of one name on both sides, names that the host changes, and cameras that look at something.
    for (const char* side : {"left", "right"}) {
        Make("transform", side);
        Make("joint", "Arm", side);
        Make("joint", "Hand", (std::string(side) + "|Arm").c_str());
    }
    MakeSheet("top");
    Run("namespace -add \"kitchen\"; namespace -set \"kitchen\"");
    Make("transform", "table");
    Run("namespace -set \":\"");
    Make("transform", "crane");
    Run("camera; cameraMakeNode 3 \"\"; parent camera1_group crane; camera; cameraMakeNode 2 \"\"; parent "
        "camera2_aim crane; camera; cameraMakeNode 2 \"\"; camera; parent camera4 camera3_aim");
    MFnDependencyNode(Find("camera1")).setName("eye");
    MFnNumericAttribute number;
    MFnTypedAttribute text;
    for (const char* name : {"visibility1", "speed"})
        MFnDependencyNode(Find("crane")).addAttribute(number.create(name, name, MFnNumericData::kDouble));
    MFnDependencyNode(Find("crane")).addAttribute(text.create("note", "note", MFnData::kString));
    Run("setAttr crane.note -type \"string\" \"\"");

    GoRound();
    const std::vector<std::string> nodes = ListNodes();
    const std::string before = tavo::GetScene().Write();
    MString note;
    FindPlug("crane", "note").getValue(note);
    EXPECT_EQ(note, "");
    for (int round = 0; round < 3; ++round) {
        ASSERT_FALSE(ImportFile(Params::kMerge).error());
        EXPECT_THAT(ListNodes(), ElementsAreArray(nodes)) << round;
        EXPECT_EQ(tavo::GetScene().Write(), before) << round;
    }
}

TEST_F(MergingTest, CamerasThatLookAtSomethingAreFoundAgain) {
    // The host puts them into groups, which the file has not.
    for (const char* side : {"left", "right"}) {
        KOzaNode* crane = Add(side);
        crane->SetNodeAttribute(writer.CreateKOzaNull());
        KOzaNode* eye = Add("eye", crane);
        eye->SetNodeAttribute(writer.CreateKOzaCamera());
        eye->SetTarget(Add("stage", crane));
    }
    ASSERT_FALSE(Import(Params::kCreate).error());
    const std::vector<std::string> nodes = ListNodes();
    for (int round = 0; round < 3; ++round) {
        ASSERT_FALSE(ImportFile(Params::kMerge).error());
        EXPECT_THAT(ListNodes(), ElementsAreArray(nodes)) << round;
    }
}

TEST_F(MergingTest, NodesAreFoundWhereTheUserPutThem) {
    const auto makeSide = [this](const std::string& side) {
        Make("transform", side.c_str());
        Make("joint", "Arm", side.c_str());
        Make("joint", "Hand", (side + "|Arm").c_str());
    };
    const auto getHeight = [](const char* name) { return FindPath(name).inclusiveMatrix()[3][1]; };
    makeSide("right");
    Run("setAttr Hand.translateY 7");
    Export();
    tavo::GetScene().Clear();
    Make("transform", "people");
    // An empty root helper stays the only one, too.
    Make("transform", "Oza_Root");
    for (const char* side : {"left", "right"}) {
        makeSide(side);
        Run(std::string("parent ") + side + " people");
    }
    const std::vector<std::string> nodes = ListNodes();

    // One file has one side, the other both, which stood elsewhere.
    ASSERT_FALSE(ImportFile().error());
    EXPECT_THAT(ListNodes(), ElementsAreArray(nodes));
    EXPECT_EQ(getHeight("left|Arm|Hand"), 0);
    EXPECT_EQ(getHeight("right|Arm|Hand"), 7);

    Run("setAttr \"left|Arm|Hand.translateY\" 5");
    Export();
    Run("setAttr \"left|Arm|Hand.translateY\" 0");
    Make("transform", "town");
    for (const char* side : {"left", "right"})
        Run(std::string("parent ") + side + " town");
    const std::vector<std::string> moved = ListNodes();
    ASSERT_FALSE(ImportFile().error());
    EXPECT_THAT(ListNodes(), ElementsAreArray(moved));
    EXPECT_EQ(getHeight("left|Arm|Hand"), 5);
}

TEST_F(MergingTest, RootHelpersComeWhereTheyAreNeededAndOnce) {
    MakeSheet("ground");
    tavo::GetScene().upAxis = 'z';
    Export();
    for (const bool isZUp : {false, true}) {
        tavo::GetScene().Clear();
        tavo::GetScene().upAxis = isZUp ? 'z' : 'y';
        for (int round = 0; round < 2; ++round) {
            ASSERT_FALSE(ImportFile(Params::kMerge).error());
            if (isZUp)
                EXPECT_THAT(ListNodes(), ElementsAre("|ground transform"));
            else
                EXPECT_THAT(ListNodes(), ElementsAre("|Oza_Root transform", "|Oza_Root|ground transform"));
        }
    }

    // What was found stays where it is, and needs none.
    tavo::GetScene().Clear();
    MakeSheet("ground");
    ASSERT_FALSE(ImportFile(Params::kMerge).error());
    EXPECT_THAT(ListNodes(), ElementsAre("|ground transform"));
}
