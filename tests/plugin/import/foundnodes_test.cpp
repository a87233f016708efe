/*
 * Exports scenes, changes or rebuilds their nodes, and imports the files over them to see what of
 * the scene survives and what the file replaces. The usual path is to make nodes, note their
 * state, export, disturb the scene, import and compare. States are compared as matrices at several
 * times, as the text that Describe returns, or as single plugs. Several tests switch the file
 * version by a parameter, which then holds for the later exports of that test.
 */
#include "host/api/mfnattribute.h"
#include "host/api/mfndeformer.h"
#include "tests/host/sheet.h"
#include "tests/plugin/import/roundtripscene.h"
#include "tests/plugin/randomnodes.h"

#include <gmock/gmock.h>

using testing::DoubleNear;
using testing::Pointwise;

namespace {

/// Files that come back into a scene that has their nodes.
class FoundNodesTest : public RandomNodes<RoundTripScene> {
protected:
    FoundNodesTest() { Set(Params::kExportApplyCstKeyRed, false); }

    // Takes a path such as cast.unitlessValues[3]. The node has to be there already, since the
    // result is dereferenced.
    static MPlug GetPlug(const char* name) { return MPlug(*tavo::GetScene().FindPlug(name)); }

    /// Where the nodes of an arm stand at some times.
    static std::vector<double> GetPlaces() {
        std::vector<double> places;
        // Time 0 comes last, so that the scene is left there for whatever is read or exported
        // next.
        for (const double seconds : {0.7, 2.0, 0.0}) {
            MAnimControl::setCurrentTime(MTime(seconds, MTime::kSeconds));
            for (const char* name : {"shoulder", "elbow", "finger"}) {
                // World matrices hold the parents' part as well, so they stay equal however
                // rotation is split between orient, axis and keys.
                const MMatrix place = FindPath(name).inclusiveMatrix();
                places.insert(places.end(), place[0], place[0] + 16);
            }
        }
        return places;
    }
};

} // namespace

TEST_F(FoundNodesTest, JointsAndTransformsStayWhatTheyAre) {
    MakeRandomNode("joint", "shoulder", nullptr, false);
    MakeRandomNode("joint", "elbow", "shoulder", false);
    MakeRandomNode("joint", "finger", "elbow", false);
    // Seven numbers a joint: three orients, the rotate order, and the key counts of three
    // rotations. Together they tell whether a joint kept its own make-up, which equal places alone
    // wouldn't show.
    const auto getSettings = [] {
        std::vector<double> settings;
        for (const char* name : {"shoulder", "elbow", "finger"}) {
            for (const char* attribute : {"jointOrientX", "jointOrientY", "jointOrientZ", "rotateOrder"})
                FindPlug(name, attribute).getValue(settings.emplace_back());
            for (const char* attribute : {"rotateX", "rotateY", "rotateZ"})
                settings.push_back(MFnAnimCurve(FindPlug(name, attribute)).numKeys());
        }
        return settings;
    };
    const std::vector<double> settings = getSettings();
    std::vector<double> places = GetPlaces();

    // In this file, the joints above the finger are mere places.
    Run("select -r finger");
    Set(Params::kExportSelectionOnly, true);
    Export();
    ASSERT_FALSE(ImportFile().error());
    EXPECT_THAT(getSettings(), Pointwise(DoubleNear(1e-5), settings));
    EXPECT_THAT(GetPlaces(), Pointwise(DoubleNear(1e-4), places));

    // Transforms have no orient, and take no scale back.
    Run("setAttr elbow.segmentScaleCompensate 0; setAttr finger.segmentScaleCompensate 0");
    // The new settings may move the joints, so the places to expect are taken again.
    places = GetPlaces();
    Set(Params::kExportSelectionOnly, false);
    Export();
    // Only names and parents carry over to the new nodes, so all motion in the comparison has to
    // come from the file.
    tavo::GetScene().Clear();
    Make("transform", "shoulder");
    Make("transform", "elbow", "shoulder");
    Make("transform", "finger", "elbow");
    ASSERT_FALSE(ImportFile().error());
    EXPECT_THAT(GetPlaces(), Pointwise(DoubleNear(1e-2), places));
}

TEST_F(FoundNodesTest, KeysOfOtherPivotsDontStay) {
    // Old files have all of a pivot in their keys, the others have keys on some axes only.
    MakeRandomNode("transform", "shoulder", nullptr);
    MakeRandomNode("joint", "elbow", "shoulder", false);
    MakeRandomNode("joint", "finger", "elbow", false);
    Make("joint", "thumb", "elbow");
    const std::vector<double> places = GetPlaces();
    const std::filesystem::path present = directory / "present.oza";
    Export();
    // Export writes to the same path each time, so the first file steps aside before the older
    // version is written.
    std::filesystem::rename(file, present);
    Params::UserParamsRef()->SetStringParam(Params::kExportFileVersion, "OZA53_KV55");
    Export();
    ASSERT_FALSE(ImportFile().error());
    std::filesystem::rename(present, file);
    // The newer file comes second and has to clear away the pivots and keys that the older one
    // brought.
    ASSERT_FALSE(ImportFile().error());
    EXPECT_THAT(GetPlaces(), Pointwise(DoubleNear(1e-4), places));

    // Where pivots stay the same, so do keys that the file lacks.
    Key("thumb", "rotateX", {0, 1});
    ASSERT_FALSE(ImportFile().error());
    EXPECT_EQ(MFnAnimCurve(FindPlug("thumb", "rotateX")).numKeys(), 2u);
}

TEST_F(FoundNodesTest, KeysOutliveFilesWithoutPivots) {
    // Plug is what gets the keys. Fed, where given, is the bone's plug that Plug drives. IsKept
    // tells whether an import must leave the whole description of the bone as it was, which
    // includes its values and not just the keys.
    const struct {
        const char *Type, *Plug, *Fed;
        std::initializer_list<double> Keys;
        bool IsKept;
    } rows[] = {
        {"joint", "bone.rotateX", nullptr, {0, 1}, true},
        {"transform", "bone.scaleZ", nullptr, {1, 2}, true},
        {"camera", "bone.translateX", nullptr, {0, 1}, true},
        {"joint", "bone.translateY", nullptr, {7}, true},
        {"joint", "cast.angularValues[0]", "bone.rotateX", {0, 1}, true},
        // These are no keys of its transform.
        {"joint", "bone.visibility", nullptr, {1, 1}, false},
        {"joint", "slider.translateX", "bone.translateX", {0, 1}, false},
    };
    Params::UserParamsRef()->SetStringParam(Params::kExportFileVersion, "OZA53_KV55");
    for (const bool isCollada : {false, true})
        for (const auto& row : rows) {
            const std::filesystem::path path = directory / (isCollada ? "a.dae" : "a.oza");
            tavo::GetScene().Clear();
            const bool isJoint = row.Type == std::string("joint");
            Make(isJoint ? row.Type : "transform", "bone");
            // The bone stays a transform here, with the camera as its shape.
            if (row.Type == std::string("camera"))
                Make(row.Type, "boneShape", "bone");
            // The file gets translateZ 5 and limits 0 to 9. Afterwards the scene has 6 and limits
            // 1 to 2, so a file that is applied to the bone shows in its description.
            Run("setAttr bone.translateZ 5; transformLimits -ty 0 9 -ety 1 1 bone");
            ASSERT_FALSE(
                OzaTavoExport()
                    .Export(path.c_str(), isCollada ? KOzaExporter::eCollada : KOzaExporter::eOZABinary)
                    .error());

            SetVector("bone", "rotateAxis", -3, 3);
            SetVector("bone", isJoint ? "jointOrient" : "rotatePivot", -3, 3);
            for (const char* pivot : {"rotatePivotTranslate", "scalePivot", "scalePivotTranslate"})
                SetVector("bone", pivot, -3, 3);
            Run("setAttr bone.rotateOrder 3; setAttr bone.translateZ 6; transformLimits -ty 1 2 -ety 1 1 "
                "bone");
            Make("transform", "slider");
            tavo::GetScene().CreateNode("character", "cast");
            // The plug may belong to the bone, to the slider or to the character, so all of these
            // must exist by now.
            Key(GetPlug(row.Plug), row.Keys);
            if (row.Fed)
                Connect(GetPlug(row.Plug), GetPlug(row.Fed));
            const std::string before = Describe("bone");
            // This mode brings no new nodes, so only what is done to the bone counts.
            ASSERT_FALSE(ImportFile(path, Params::kExclusiveMerge).error());
            EXPECT_EQ(Describe("bone") == before, row.IsKept)
                << row.Plug << isCollada << before << Describe("bone");
        }
}

TEST_F(FoundNodesTest, TheLogNamesNodesWhoseKeysGaveWay) {
    // Old files replace keys, too, when they have some for the node.
    for (const char* version : {"", "OZA53_KV55"})
        for (const bool isMoving : {false, true}) {
            Params::UserParamsRef()->SetStringParam(Params::kExportFileVersion, version);
            tavo::GetScene().Clear();
            Make("transform", "box");
            if (*version)
                Key("box", "scaleX", {1, 2});
            Export();
            // Set after the export, so that the scene has another pivot and axis than the file.
            Run("setAttr box.rotatePivotX 2; setAttr box.rotateAxisY 0.5");
            // Two keys count as motion that gets lost, a single one doesn't, and only the first is
            // to be logged.
            for (const char* attribute : {"rotateX", "rotateY", "translateZ"})
                isMoving ? Key("box", attribute, {1, 2}) : Key("box", attribute, {1});
            // Else the text could hold the message of an earlier round.
            std::filesystem::remove(log);
            ASSERT_FALSE(ImportFile().error());
            const std::string text = Read(log);
            const bool isTold = text.find("\tbox: keys of the scene gave way to the file's values, since it "
                                          "has other pivots or axes.\n") != std::string::npos;
            EXPECT_EQ(isTold, isMoving) << version << text;
            // Equal positions mean one mention at most, though three attributes have keys; without
            // a mention both are npos.
            EXPECT_EQ(text.find("gave way"), text.rfind("gave way")) << version;
        }
}

TEST_F(FoundNodesTest, WhatIsShownOrHiddenStaysSo) {
    // Files have one visibility for a node and its shape, and no area or volume lights.
    constexpr const char* kShapes[] = {"camera",      "spotLight",    "areaLight",
                                       "volumeLight", "ambientLight", "locator"};
    MakeSheet("sheet0");
    MakeSheet("sheet1");
    MakeTube("tube0", MFnNurbsSurface::kOpen);
    MakeTube("tube1", MFnNurbsSurface::kOpen);
    std::vector<std::string> names = {"sheet0", "sheet1", "tube0", "tube1"};
    for (const std::string shape : kShapes)
        for (const char* number : {"0", "1"}) {
            names.push_back(shape + number);
            Make("transform", names.back().c_str());
            Make(shape.c_str(), (names.back() + "Shape").c_str(), names.back().c_str());
        }
    // One of each is hidden itself, the other one by its shape.
    for (const std::string& name : names) {
        // sheet0 is hidden by its transform, sheet1 by its shape, child 0.
        const MObject hidden = name.back() == '0' ? Find(name.c_str()) : FindPath(name.c_str()).child(0);
        MFnDependencyNode(hidden).findPlug("visibility").setValue(false);
    }
    // Reads the transform's own visibility only: names in 1 must stay visible there, though their
    // shape is hidden.
    const auto expectSame = [&] {
        for (const std::string& name : names) {
            bool isVisible = false;
            FindPlug(name.c_str(), "visibility").getValue(isVisible);
            EXPECT_EQ(isVisible, name.back() == '1') << name;
        }
    };
    Export();
    ASSERT_FALSE(ImportFile().error());
    expectSame();

    // Where the two differ, the file counts.
    Run("setAttr sheet0.visibility 1; setAttr locator0.visibility 1; setAttr locator1.visibility 0");
    ASSERT_FALSE(ImportFile().error());
    // sheet0 and locator0 must be hidden again, and locator1 shown.
    expectSame();
}

TEST_F(FoundNodesTest, CharacterNodesGetTheValuesOfWhatTheyFeed) {
    Make("camera", "eye");
    Make("zelEffector", "goal");
    MFnDependencyNode actor(Make("transform", "actor"));
    MFnNumericAttribute number;
    // Attributes added to a node are to be served like built-in ones, with a fraction and with a
    // whole number.
    actor.addAttribute(number.create("power", "power", MFnNumericData::kDouble));
    actor.addAttribute(number.create("count", "count", MFnNumericData::kLong));
    MakeSheet("face");
    MakeSheet("smile", 1);
    MFnBlendShapeDeformer moods;
    moods.create(Find("face"));
    moods.setName("moods");
    moods.addTarget(Find("face"), 0, Find("smile"), 1);
    tavo::GetScene().CreateNode("character", "cast");
    constexpr struct {
        const char *Member, *Fed;
        double Value;
    } kRows[] = {
        {"cast.linearValues[0]", "actor.translateX", 5},
        {"cast.angularValues[0]", "actor.rotateY", 0.5},
        {"cast.unitlessValues[0]", "actor.scaleZ", 2},
        {"cast.unitlessValues[1]", "actor.visibility", 0},
        {"cast.unitlessValues[2]", "actor.power", 0.25},
        {"cast.unitlessValues[3]", "actor.count", 3},
        {"cast.unitlessValues[4]", "eye.focalLength", 50},
        {"cast.unitlessValues[5]", "goal.pivotOffsetY", 4},
        {"cast.unitlessValues[6]", "moods.weight[0]", 0.5},
        {"cast.unitlessValues[7]", "eye.farClipPlane", 700},
    };
    for (const auto& row : kRows) {
        Connect(GetPlug(row.Member), GetPlug(row.Fed));
        GetPlug(row.Member).setValue(row.Value);
    }
    Export();
    // Each row's value differs from 1, so a member that the import leaves alone fails the check.
    for (const auto& row : kRows)
        GetPlug(row.Member).setValue(1.0);
    ASSERT_FALSE(ImportFile().error());
    for (const auto& row : kRows) {
        double value = 0;
        // What counts is the value that arrives at the fed plug.
        GetPlug(row.Fed).getValue(value);
        EXPECT_NEAR(value, row.Value, 1e-5) << row.Fed;
    }
}

TEST_F(FoundNodesTest, TextsOutliveFilesThatHaveNone) {
    MFnDependencyNode(Make("transform", "box"))
        .addAttribute(MFnTypedAttribute().create("note", "note", MFnData::kString));
    Run("setAttr box.note -type \"string\" \"made by hand\"");
    const std::string before = Describe("box");
    Params::UserParamsRef()->SetStringParam(Params::kExportFileVersion, "OZA53_KV55");
    // The second round exports what the first import left, so a loss that takes one trip to show
    // is found too.
    for (int round = 0; round < 2; ++round) {
        Export();
        ASSERT_FALSE(ImportFile().error());
        EXPECT_EQ(Describe("box"), before) << round;
    }
}
