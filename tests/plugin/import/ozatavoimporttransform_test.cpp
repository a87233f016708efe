/*
 * Sends transforms and joints from the host's scene through a file and back, then compares where
 * they stand and what their attributes hold; one test reads a hand-written old file instead. All
 * tests share the host's one scene, its current time and the user parameters. What is to be
 * compared is therefore read out as plain numbers before the scene is cleared, and places that
 * move are read only after the time is set.
 */
#include "host/api/mfnanimcurve.h"
#include "tests/plugin/import/roundtripscene.h"
#include "tests/plugin/randomnodes.h"

#include <gmock/gmock.h>

using namespace ozaplugins_200602;

namespace {

class OzaTavoImportTransformTest : public RandomNodes<RoundTripScene> {
protected:
    OzaTavoImportTransformTest() { Set(Params::kExportApplyCstKeyRed, false); }

    static void SetTime(double seconds) { MAnimControl::setCurrentTime(MTime(seconds, MTime::kSeconds)); }
};

/// What brings places of the host's world to that of files.
MMatrix MakeFileWorld(char upAxis, double scale) {
    // Points are rows that stand left of the matrix, so (x, y, z) becomes (x, z, -y): (1, 2, 3)
    // goes to (1, 3, -2), and the Z axis, up in the host, ends as Y.
    constexpr double kTurn[4][4] = {{1, 0, 0, 0}, {0, 0, -1, 0}, {0, 1, 0, 0}, {0, 0, 0, 1}};
    return (upAxis == 'z' ? MMatrix(kTurn) : MMatrix()) * MMatrix::scaling({scale, scale, scale});
}

} // namespace

TEST_F(OzaTavoImportTransformTest, ChainsStandAndMoveAsTheyDidInAllWorlds) {
    const struct {
        char ExportAxis, ImportAxis;
        double ExportScale, ImportScale;
    } worlds[] = {{'y', 'y', 1, 1}, {'y', 'z', 1, 2}, {'z', 'y', 2, 1}, {'z', 'z', 1, 1}, {'z', 'z', 2, 2}};
    constexpr const char* kNames[] = {"a", "b", "c", "d"};
    constexpr double kTimes[] = {0, 0.3, 0.5, 1.25, 2};
    // Time is the outer loop and the name the inner one, so entry i belongs to kNames[i % 4] at
    // kTimes[i / 4]: entry 6 is "c" at 0.3 seconds. The comparison below relies on this order.
    const auto getPlaces = [&] {
        std::vector<MMatrix> places;
        for (const double seconds : kTimes) {
            SetTime(seconds);
            for (const char* name : kNames)
                places.push_back(FindPath(name).inclusiveMatrix());
        }
        return places;
    };
    for (const auto& world : worlds)
        for (int chain = 0; chain < 10; ++chain) {
            tavo::GetScene().Clear();
            tavo::GetScene().upAxis = world.ExportAxis;
            for (int i = 0; i < 4; ++i) {
                // Pivots of joints would be sampled.
                const bool isJoint = random() % 2;
                MakeRandomNode(isJoint ? "joint" : "transform", kNames[i], i > 0 ? kNames[i - 1] : nullptr,
                               !isJoint);
            }
            const std::vector<MMatrix> before = getPlaces();
            Params::UserParamsRef()->SetMasterScale(world.ExportScale, false);
            Params::UserParamsRef()->SetMasterScale(world.ImportScale, true);
            Export();
            tavo::GetScene().Clear();
            tavo::GetScene().upAxis = world.ImportAxis;
            ASSERT_FALSE(ImportFile(Params::kCreate).error());

            const std::vector<MMatrix> after = getPlaces();
            // From the exporting host to the file, then by the inverse to the importing one. The
            // import's scale goes in as a reciprocal because an import multiplies by it. From y to
            // z with scales 1 and 2, (1, 2, 3) becomes (2, -6, 4).
            const MMatrix toHost = MakeFileWorld(world.ExportAxis, world.ExportScale) *
                                   MakeFileWorld(world.ImportAxis, 1 / world.ImportScale).inverse();
            for (std::size_t i = 0; i < before.size(); ++i) {
                // The change of world stands on the right only, so it moves nodes in the world but
                // does not turn their own axes.
                const MMatrix wanted = before[i] * toHost;
                for (unsigned j = 0; j < 16; ++j)
                    ASSERT_NEAR(after[i][j / 4][j % 4], wanted[j / 4][j % 4], 1e-3)
                        << kNames[i % 4] << " " << j << " at " << kTimes[i / 4] << " " << chain << " "
                        << world.ExportAxis << world.ImportAxis << world.ExportScale << world.ImportScale;
            }
        }
}

TEST_F(OzaTavoImportTransformTest, OldFilesTellOrientsAndNoPivots) {
    constexpr char kFile[] = R"(; OZA 5.7.0 project file

OZAHeaderExtension:  {
    OZAHeaderVersion: 1003
    OZAVersion: 5700
}
Model: "Model::bone" {
    Version: 194
    Pivots:  {
        Package:  {
            PivotEnabled: 1
            PreRotation: 0,0,90
            PostRotation: 90,0,0
        }
    }
    TypeFlags: "Null", "Skeleton", "Root"
    Channel: "Transform" {
        Channel: "T" {
            Channel: "X" {
                Default: 7
            }
        }
        Channel: "R" {
            Channel: "X" {
                Default: 90
            }
            Channel: "Y" {
                Default: 45
            }
        }
    }
}
)";
    std::ofstream(file) << kFile;
    // The angles are XYZ there, whatever order the host's node has.
    Make("joint", "bone");
    // None of these values may survive the import: the expected text below has no line for them.
    Run("setAttr bone.rotateOrder 3; setAttr bone.rotatePivot 1 2 3; setAttr bone.scalePivotTranslate 4 5 6");
    ASSERT_FALSE(ImportFile().error());
    // The host turns by the rotate axis, the rotation and then the joint orient: X 90, Y 45, Z
    // -90, Z 90 degrees. The last two cancel, which leaves X 90 and Y 45, the angles of the file's
    // R channel. Those angles thus hold the whole turn, not just the part between the orients.
    EXPECT_EQ(Describe("bone"),
              "translateX = 7\nrotateY = 0.7853981633974483\nrotateZ = -1.5707963267948966\n"
              "rotateAxisX = 1.5707963267948966\njointOrientZ = 1.5707963267948966\n");
}

TEST_F(OzaTavoImportTransformTest, LimitsJointSettingsAndVisibilityComeBack) {
    Make("joint", "bone");
    // Only some sides are switched on: the lower one for rotate X, both for translate Y, the upper
    // one for scale Z.
    Run("transformLimits -rx -45 45 -erx 1 0 -ty 1 2 -ety 1 1 -sz 0.5 3 -esz 0 1 bone;"
        "setAttr bone.stiffnessX 0.5; setAttr bone.minRotateDampRangeY 0.25; setAttr bone.preferredAngleZ 2");
    MFnAnimCurve curve;
    curve.create(FindPlug("bone", "visibility"));
    // The steps give 0, 1, 0 from seconds 0, 1 and 2, so the eight readings at thirds of a second
    // are 0, 0, 0, 1, 1, 1, 0, 0.
    for (int second = 0; second < 3; ++second)
        curve.addKey(MTime(second, MTime::kSeconds), second % 2, MFnAnimCurve::kTangentStep,
                     MFnAnimCurve::kTangentStep);
    const auto list = [] {
        std::vector<double> values;
        const MFnTransform bone(Find("bone"));
        for (int i = 0; i < 24; ++i) {
            const auto type = MFnTransform::LimitType(i);
            // A side that is off counts as 0 whatever value it holds, and the 100 keeps a limit
            // that is on at 0 apart from that. Translate Y gives 101 and 102.
            values.push_back(bone.isLimited(type) ? 100 + bone.limitValue(type) : 0);
        }
        for (const char* setting : {"stiffnessX", "minRotateDampRangeY", "preferredAngleZ"})
            FindPlug("bone", setting).getValue(values.emplace_back());
        for (int i = 0; i < 8; ++i) {
            SetTime(i / 3.0);
            FindPlug("bone", "visibility").getValue(values.emplace_back());
        }
        return values;
    };
    const std::vector<double> before = list();
    GoRound();
    EXPECT_THAT(list(), testing::Pointwise(testing::DoubleNear(1e-6), before));
}

TEST_F(OzaTavoImportTransformTest, MergesReplaceMotionOrderAndLimits) {
    const auto keyAll = [this] {
        for (const char* channel : {"translate", "rotate", "scale"})
            for (unsigned axis = 0; axis < 3; ++axis) {
                MStatus status;
                // The status is an error when no curve drives the channel yet. A curve that is
                // already there gets the key, instead of a second curve being made.
                MFnAnimCurve curve(FindPlug("bone", channel).child(axis), &status);
                if (status.error())
                    curve.create(FindPlug("bone", channel).child(axis));
                curve.addKey(MTime(1, MTime::kSeconds), Pick(0.5, 2));
            }
    };
    const auto getPlaces = [] {
        std::vector<double> places;
        for (const double seconds : {0.0, 0.7, 2.0}) {
            SetTime(seconds);
            const MMatrix place = FindPath("bone").inclusiveMatrix();
            places.insert(places.end(), place[0], place[0] + 16);
        }
        return places;
    };
    MakeRandomNode("joint", "bone", nullptr, false);
    keyAll();
    const std::vector<double> wanted = getPlaces();
    Export();

    // All channels are driven there, and the angles mean something else.
    tavo::GetScene().Clear();
    MakeRandomNode("joint", "bone", nullptr, false);
    keyAll();
    // The last check wants this limit gone after the merge, not left beside the new motion.
    Run("transformLimits -rx 1 2 -erx 1 1 bone");
    ASSERT_FALSE(ImportFile().error());
    EXPECT_THAT(getPlaces(), testing::Pointwise(testing::DoubleNear(1e-4), wanted));
    EXPECT_FALSE(MFnTransform(Find("bone")).isLimited(MFnTransform::kRotateMinX));
}
