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

    static MPlug GetPlug(const char* name) { return MPlug(*tavo::GetScene().FindPlug(name)); }

    /// Where the nodes of an arm stand at some times.
    static std::vector<double> GetPlaces() {
        std::vector<double> places;
        for (const double seconds : {0.7, 2.0, 0.0}) {
            MAnimControl::setCurrentTime(MTime(seconds, MTime::kSeconds));
            for (const char* name : {"shoulder", "elbow", "finger"}) {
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
    places = GetPlaces();
    Set(Params::kExportSelectionOnly, false);
    Export();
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
    std::filesystem::rename(file, present);
    Params::UserParamsRef()->SetStringParam(Params::kExportFileVersion, "OZA53_KV55");
    Export();
    ASSERT_FALSE(ImportFile().error());
    std::filesystem::rename(present, file);
    ASSERT_FALSE(ImportFile().error());
    EXPECT_THAT(GetPlaces(), Pointwise(DoubleNear(1e-4), places));

    // Where pivots stay the same, so do keys that the file lacks.
    Key("thumb", "rotateX", {0, 1});
    ASSERT_FALSE(ImportFile().error());
    EXPECT_EQ(MFnAnimCurve(FindPlug("thumb", "rotateX")).numKeys(), 2u);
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
        const MObject hidden = name.back() == '0' ? Find(name.c_str()) : FindPath(name.c_str()).child(0);
        MFnDependencyNode(hidden).findPlug("visibility").setValue(false);
    }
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
    expectSame();
}

TEST_F(FoundNodesTest, CharacterNodesGetTheValuesOfWhatTheyFeed) {
    Make("camera", "eye");
    Make("zelEffector", "goal");
    MFnDependencyNode actor(Make("transform", "actor"));
    MFnNumericAttribute number;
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
    for (const auto& row : kRows)
        GetPlug(row.Member).setValue(1.0);
    ASSERT_FALSE(ImportFile().error());
    for (const auto& row : kRows) {
        double value = 0;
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
    for (int round = 0; round < 2; ++round) {
        Export();
        ASSERT_FALSE(ImportFile().error());
        EXPECT_EQ(Describe("box"), before) << round;
    }
}
