/*
 * Brings a file into an open scene and checks that nodes already there are found again instead of
 * being made a second time. A test builds a scene through host commands or the file writer, gets
 * it into a file, changes or clears the open scene and merges the file. The outcome is judged by
 * the listed nodes and, where places matter, by world matrices. Scene, parameters and the
 * fixture's one file outlive a single step, so the order of Export, Clear and ImportFile decides
 * what a check proves.
 */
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
        // Both sides have an Arm, so in the second pass the bare name would fit left|Arm as well
        // as right|Arm; the path tells them apart.
        Make("joint", "Hand", (std::string(side) + "|Arm").c_str());
    }
    MakeSheet("top");
    Run("namespace -add \"kitchen\"; namespace -set \"kitchen\"");
    Make("transform", "table");
    Run("namespace -set \":\"");
    Make("transform", "crane");
    // Three arrangements: the first camera's whole group goes below crane, the second gives away
    // its aim alone, and a fourth camera without an aim hangs below the aim of the third.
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
    // Taken after a round trip, so that changes the first trip makes belong to the baseline. The
    // written scene is compared besides the list, which tells paths and types but no values.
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

// Two merges: first the file has the right side at the top while the scene has both sides below
// people, then the file has them below people while the scene has moved them to town. Paths differ
// in both cases, yet no node may be added or moved.
TEST_F(MergingTest, NodesAreFoundWhereTheUserPutThem) {
    const auto makeSide = [this](const std::string& side) {
        Make("transform", side.c_str());
        Make("joint", "Arm", side.c_str());
        Make("joint", "Hand", (side + "|Arm").c_str());
    };
    // Points are multiplied from the left, so row 3 of the matrix holds the translation, and
    // column 1 is y.
    const auto getHeight = [](const char* name) { return FindPath(name).inclusiveMatrix()[3][1]; };
    makeSide("right");
    Run("setAttr Hand.translateY 7");
    Export();
    tavo::GetScene().Clear();
    Make("transform", "people");
    // An empty root helper stays the only one, too.
    Make("transform", "Oza_Root");
    // The sides are rebuilt after Clear with their hands at height 0, so the 7 checked below can
    // come from the file alone and must reach the right hand, not the first Hand found.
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
    // The file keeps the 5 while the scene goes back to 0; a merge that misses the moved hand
    // would leave the 0.
    Run("setAttr \"left|Arm|Hand.translateY\" 0");
    Make("transform", "town");
    for (const char* side : {"left", "right"})
        Run(std::string("parent ") + side + " town");
    const std::vector<std::string> moved = ListNodes();
    ASSERT_FALSE(ImportFile().error());
    EXPECT_THAT(ListNodes(), ElementsAreArray(moved));
    EXPECT_EQ(getHeight("left|Arm|Hand"), 5);
}

// Exports a sheet from a scene with z up and merges it into an empty scene of either axis. Where
// the axes agree the sheet stands at the top; where they differ Oza_Root comes above it. The
// second round must add no further helper.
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

TEST_F(MergingTest, NothingIsLeftAboveCharactersOfMotionFiles) {
    // Such a file has a plain node above its root.
    const std::filesystem::path skeleton = directory / "bob.asf";
    std::ofstream(skeleton) << ":version 1.10\n:name Bob\n:units\n length 1\n angle deg\n"
                               ":root\n order TX TY TZ\n:bonedata\n:hierarchy\n begin\n end\n";
    tavo::GetScene().upAxis = 'z';
    Make("joint", "root");
    // The skeleton is not the fixture's file, so the importer is driven by hand: first the type,
    // then OpenProject, which takes the path, then Import.
    Params::UserParamsRef()->SetImportType(Params::kMerge);
    OzaTavoImport import;
    import.OpenProject(skeleton.c_str());
    ASSERT_FALSE(import.Import(nullptr).error());
    EXPECT_THAT(ListNodes(), ElementsAre("|root joint"));
}

// The character is exported first and set aside under another name, then the motion alone goes to
// the usual file. After a Clear the motion is imported, then the character, and the points must
// lie where they lay at second 1.
TEST_F(MergingTest, CharactersGetTheirMeshesAfterTheirMotion) {
    const std::filesystem::path character = directory / "character.oza";
    const auto listPlaces = [] {
        std::vector<double> places;
        MAnimControl::setCurrentTime(MTime(1, MTime::kSeconds));
        for (const char* name : {"coat", "hat", "tube"})
            for (int i = 0; i < 4; ++i) {
                MPoint point;
                const MDagPath path = FindPath(name);
                name == std::string("tube") ? MFnNurbsSurface(path).getCV(i, i, point)
                                            : MFnMesh(path).getPoint(i, point);
                point = point * path.inclusiveMatrix();
                places.insert(places.end(), {point.x, point.y, point.z});
            }
        return places;
    };
    for (const char* version : {"", "OZA53_KV55"}) {
        Params::UserParamsRef()->SetStringParam(Params::kExportFileVersion, version);
        // The pass before left this on, and the character file needs the meshes.
        Set(Params::kExportAnimationOnly, false);
        tavo::GetScene().Clear();
        Make("joint", "hip");
        MakeSheet("coat");
        MakeSheet("hat");
        MakeTube("tube", MFnNurbsSurface::kOpen);
        Run("parent hat coat; select -r hip coat; newSkinCluster \"-toSelectedBones\"");
        MFnDependencyNode(Find("coat"))
            .addAttribute(MFnTypedAttribute().create("size", "size", MFnData::kString));
        Run("setAttr coat.size -type \"string\" \"XL\"");
        Export();
        std::filesystem::rename(file, character);
        // Changed after the character was written: an XL at the end shows that the text came from
        // that file.
        Run("setAttr coat.size -type \"string\" \"S\"");
        Key("hip", "translateX", {0, 5});
        Key("hat", "translateY", {0, 7});
        Key("tube", "rotateZ", {0, 1});
        const std::vector<double> places = listPlaces();
        const std::vector<std::string> nodes = ListNodes();
        Set(Params::kExportAnimationOnly, true);
        Export();

        tavo::GetScene().Clear();
        ASSERT_FALSE(ImportFile().error());
        // Replaces the motion file, which has been read by now, as ImportFile reads that name.
        std::filesystem::rename(character, file);
        ASSERT_FALSE(ImportFile(Params::kExclusiveMerge).error());
        EXPECT_EQ(MFnMesh(FindPath("coat")).numVertices(), 0) << "made in an exclusive merge";
        ASSERT_FALSE(ImportFile().error());
        EXPECT_THAT(ListNodes(), testing::UnorderedElementsAreArray(nodes)) << version;
        EXPECT_THAT(listPlaces(), testing::Pointwise(testing::DoubleNear(1e-5), places)) << version;
        MObjectArray groups;
        MIntArray groupOfPolygon;
        MFnMesh(FindPath("coat")).getConnectedShaders(0, groups, groupOfPolygon);
        EXPECT_EQ(groups.length(), 1u);
        // Old files hold no texts.
        MString size;
        FindPlug("coat", "size").getValue(size);
        EXPECT_TRUE(size == "XL" || *version) << size.asChar();
    }
}

TEST_F(MergingTest, CharactersStandUprightAtTheTop) {
    const struct {
        const char *FileParent, *HostParent;
        double ParentAngle;
        bool IsTurned;
    } rows[] = {
        {nullptr, nullptr, 0, true},
        {"people", nullptr, 0, true},
        // Whatever stands above the character may be what keeps it upright.
        {"people", nullptr, 0.5, false},
        {nullptr, "people", 0, false},
    };
    constexpr double kHeight = 10;
    const auto makeCharacter = [](const char* parent) {
        if (parent)
            Make("transform", parent);
        Make("joint", "hip", parent);
        Make("joint", "head", "hip");
        Run("setAttr head.translateY 10");
    };
    for (const char up : {'y', 'z'})
        for (const auto& row : rows) {
            tavo::GetScene().Clear();
            tavo::GetScene().upAxis = up;
            makeCharacter(row.FileParent);
            // The character is built along y; a quarter turn of the hip puts the head at height 10
            // on z.
            if (up == 'z')
                Run("setAttr hip.rotateX 1.5707963267948966");
            if (row.FileParent)
                FindPlug(row.FileParent, "rotateY").setValue(row.ParentAngle);
            Key("hip", "translateX", {0, 5});
            Run("transformLimits -tx 0 9 -etx 1 1 hip");
            Export();

            tavo::GetScene().Clear();
            tavo::GetScene().upAxis = up == 'y' ? 'z' : 'y';
            makeCharacter(row.HostParent);
            // The first merge may add what the file has above the character.
            for (int round = 0; round < 2; ++round) {
                ASSERT_FALSE(ImportFile().error());
                const MMatrix head = FindPath("head").inclusiveMatrix();
                // Read on the host's up axis. With y up in the file, the head at y = 10 goes to z
                // = 10 when the hip is turned and stays at z = 0 otherwise; with z up the two axes
                // change places.
                EXPECT_NEAR(head[3][up == 'y' ? 2 : 1], row.IsTurned ? kHeight : 0, 1e-5) << up << round;
                // A turned hip loses its limits, an unturned one keeps them.
                EXPECT_NE(MFnTransform(Find("hip")).isLimited(MFnTransform::kTranslateMinX), row.IsTurned);
            }
            MAnimControl::setCurrentTime(MTime(1, MTime::kSeconds));
            // The turn goes about x, so the keyed 5 stays the same whether it happened or not.
            EXPECT_NEAR(FindPath("head").inclusiveMatrix()[3][0], 5, 1e-5);
        }
}
