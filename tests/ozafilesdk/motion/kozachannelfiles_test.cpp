/*
 * Reads and writes three text formats in which each marker has places and turns but no parent.
 * Small texts are built in memory, read into a scene, and compared frame by frame with places in
 * centimetres and turns in degrees. The fixture keeps what the last reading found, with the time
 * settings in mFrames and the error in mError, so checks of times belong right after the reading
 * they concern. Damaged texts show how much of a file each reader keeps and when it refuses the
 * whole.
 */
#include "ozafilesdk/scene/kozaglobaltimesettings.h"
#include "ozafilesdk/scene/kozascene.h"
#include "tests/ozafilesdk/motion/motionfixture.h"

namespace ozaplugins_200602 {
namespace {

using Options = KStreamOptionsMotion;

/// BRD, VPM and MOV files: places and turns, node by node, without a hierarchy.
class KOzaChannelFilesTest : public MotionTest {
protected:
    /// The rotation of a node in the frame, in degrees.
    KOzaVector4 GetTurn(KOzaScene& scene, const char* name, int frame) {
        // Frames count from 1, so frame 3 lies two periods after the start. The times come from
        // mFrames, which has to fit the scene, and the name has to exist, as the child is not
        // checked for null.
        const KTime time = mFrames.GetStart() + mFrames.GetFramePeriod() * (frame - 1);
        return scene.GetRootNode()->FindChild(name)->GetGlobalFromCurrentTake(time).GetR();
    }

    /// Two nodes, one of which turns and is larger than the other.
    KOzaScene& MakeScene() {
        KOzaScene& scene = *mManager->CreateKOzaScene();
        KOzaNode* nodes[] = {CreateNode("Left Arm", scene.GetRootNode()),
                             CreateNode("Left Leg", scene.GetRootNode())};
        scene.CreateTake("Wave");
        // The take has to be current before the keys are added, since they go to the current take
        // node.
        scene.SetCurrentTake("Wave");
        // There are 201 keys for 200 frames. Frame n stands on key n - 1, so frame 77 has X 38 and
        // has turned by 228 degrees.
        for (int i = 0; i <= 200; ++i) {
            const KTime time(KTime::kTicksPerSecond / 24 * i);
            KOzaTakeNode* arm = nodes[0]->GetCurrentTakeNode();
            arm->GetTranslationX()->KeyAppendFast(time, 0.5f * i);
            arm->GetEulerRotationZ()->KeyAppendFast(time, 3.0f * i);
            nodes[1]->GetCurrentTakeNode()->GetTranslationY()->KeyAppendFast(time, -80.0f);
        }
        mFrames.SetTimeMode(KTime::eMode24, 0.0);
        mFrames.SetFrameCount(200);
        return scene;
    }
};

// VPM.

/// A segment whose X places are 1, 2 and so on, in inches.
std::string MakeSegment(const std::string& name, int frameCount, int claimedCount) {
    // The claimed count goes into the head and frameCount rows follow, so different numbers make a
    // damaged segment. Capitals vary on purpose of the format test: the reader must not depend on
    // them.
    std::string text = "segment: " + name + "\nFrames:\t" + std::to_string(claimedCount) +
                       "\nFRAME TIME:\t0.0333333\na b c d e f g h i\na b c d e f g h i\n";
    for (int i = 1; i <= frameCount; ++i)
        text += std::to_string(i) + " 2 3 10 20 30 50 50 50\n";
    return text;
}

TEST_F(KOzaChannelFilesTest, PuppeteerSegmentsAreMarkers) {
    // The blank behind "Left Leg " is dropped, as the lookups below show.
    const std::string text = MakeSegment("Left Arm", 3, 3) + MakeSegment("Left Leg ", 5, 5);
    KOzaScene* scene = ReadText("puppet.vpm", text);
    ASSERT_TRUE(scene) << mError;
    EXPECT_STREQ(scene->GetRootNode()->GetChild(0)->GetName(), "Model::VPM:reference");
    EXPECT_STREQ(scene->GetCurrentTakeName(), "puppet");
    // The rate is slightly more than 30 and is kept as it is, while the time mode is the nearest
    // named one.
    EXPECT_EQ(mFrames.GetFrameRate(), 1 / 0.0333333);
    EXPECT_EQ(mFrames.GetTimeMode(), KTime::eMode30);
    // Row 3 holds 3, 2 and 3 inches: times 2.54, that is 7.62, 5.08 and 7.62 centimetres.
    EXPECT_THAT(GetPlace(*scene, "Left Leg", 3), IsPlace(7.62, 5.08, 7.62));
    EXPECT_THAT(GetTurn(*scene, "Left Arm", 2), IsPlace(10, 20, 30));
    // The scale of 50 in the rows is not taken over.
    EXPECT_EQ(scene->GetRootNode()->FindChild("Left Arm")->GetGlobalFromCurrentTake(KTime()).GetS()[0], 1);

    // What no curve can hold repeats the value before.
    scene = ReadText("puppet.vpm", MakeSegment("A", 1, 3) + "nan 1e39 4 10 20 30 1 1 1\n9 9 9 9 9 9 1 1 1");
    ASSERT_TRUE(scene) << mError;
    // Row 2 holds nan, 1e39 and 4. The first is no number and the second is too large for a float,
    // so X stays at 1 inch and Y at 2, while Z becomes 4 inches. The last row has no line end and
    // still counts.
    EXPECT_THAT(GetPlace(*scene, "A", 2), IsPlace(2.54, 5.08, 10.16));
}

TEST_F(KOzaChannelFilesTest, WhatFollowsADamagedSegmentIsReportedMissing) {
    const std::string good = MakeSegment("A", 3, 3) + MakeSegment("B", 3, 3);
    // C claims three rows and has two. D is whole, but comes after the damage and is dropped too.
    KOzaScene* scene = ReadText("puppet.vpm", good + MakeSegment("C", 2, 3) + MakeSegment("D", 3, 3), Listen);
    ASSERT_TRUE(scene) << mError;
    EXPECT_EQ(scene->GetRootNode()->GetChild(0)->GetChildCount(), 2);
    EXPECT_EQ(sMessage, "Warning: The file is damaged. Segment 3 \"C\" and all that follow are missing.");

    EXPECT_TRUE(ReadText("puppet.vpm", good, Listen));
    EXPECT_EQ(sMessage, "");
    // A head with nothing behind it is damage as well, yet the segments before it are still read.
    EXPECT_TRUE(ReadText("puppet.vpm", good + "Segment: C\n", Listen));
    EXPECT_NE(sMessage, "");

    // With the first segment damaged there is nothing to keep, so the reading fails. Duplicate
    // names fail too, however good the segments are.
    EXPECT_FALSE(ReadText("puppet.vpm", MakeSegment("A", 2, 3)));
    EXPECT_FALSE(ReadText("puppet.vpm", good + MakeSegment("A", 3, 3), Listen));
    EXPECT_EQ(sMessage, "Error: Duplicate names found in puppet.vpm:\n    A");
}

// MOV.

TEST_F(KOzaChannelFilesTest, LumivexColumnsAreWhatTheOptionsSay) {
    // A row is a time and then nine columns for each marker: place, turn and scale. Two markers
    // take 18 columns, and the 99 left over does not make a third.
    const std::string text = "0.5 1 2 3 10 20 30 1 1 1 4 5 6 0 0 0 2 2 2 99\n"
                             "0.54 2 2 3 10 20 30 1 1 1 4 5 6 0 0 0 2 2 2 99\n"
                             "0.54 3 2 3 10 20 30 1 1 1 4 nan\n"
                             "0.58 4 2 3 10 20 30 1 1 1 4 5 6 0 0 0 2 2 2\n";
    KOzaScene* scene = ReadText("table.mov", text);
    ASSERT_TRUE(scene) << mError;
    EXPECT_EQ(scene->GetRootNode()->GetChild(0)->GetChildCount(), 2);
    // The first step is 0.04 seconds, which gives 25 frames a second. The repeated time 0.54 does
    // not change that, and its row still counts as a frame.
    EXPECT_NEAR(mFrames.GetFrameRate(), 25, 1e-9);
    EXPECT_EQ(scene->GetGlobalTimeSettings().GetTimeMode(), KTime::eModePAL);
    EXPECT_EQ(mFrames.GetStart().GetSecondDouble(), 0.5);
    EXPECT_THAT(GetPlace(*scene, "Marker0", 4), IsPlace(4, 2, 3));
    EXPECT_THAT(GetTurn(*scene, "Marker0", 4), IsPlace(10, 20, 30));
    // Row 3 ends with "4 nan": X is 4, Y repeats the 5 from before, and Z, which is absent, is 0.
    EXPECT_THAT(GetPlace(*scene, "Marker1", 3), IsPlace(4, 5, 0));

    scene = ReadText("table.mov", "0 10 20 30 1 1 1\n", [](Options& options) {
        options.SetOption(Options::kTranslation, kOptionOff);
        options.SetOption(Options::kScaling, kOptionOff);
    });
    ASSERT_TRUE(scene) << mError;
    // With turns alone, a marker takes three columns, so 10 20 30 belong to Marker0 and 1 1 1 to
    // Marker1.
    EXPECT_THAT(GetTurn(*scene, "Marker1", 1), IsPlace(1, 1, 1));

    const auto none = [](Options& options) {
        for (const auto option : {Options::kTranslation, Options::kRotation, Options::kScaling})
            options.SetOption(option, kOptionOff);
    };
    EXPECT_FALSE(ReadText("table.mov", text, none));
    EXPECT_EQ(mError, "No animation to import.");
    EXPECT_FALSE(Write(MakeScene(), mFolder / "table.mov", none));
    EXPECT_EQ(mError, "No animation to export.");
    EXPECT_FALSE(ReadText("table.mov", "Time 1 2 3\n"));
}

// BRD.

TEST_F(KOzaChannelFilesTest, AscensionLinesComeInAnyOrder) {
    // The four numbers behind Q are a quarter turn about Z. The time is in seconds and
    // microseconds, so 1 for tenths becomes 100000, a tenth of a second.
    const auto makeLine = [](int frame, int sensor, const std::string& place, int tenths) {
        return std::to_string(frame) + " " + std::to_string(sensor) + " P " + place +
               " 0 0 Q 0 0 0.70710678 0.70710678 1700000000 " + std::to_string(tenths) + "00000\n";
    };
    KOzaScene* scene =
        ReadText("sensors.brd", makeLine(12, 7, "3", 2) + makeLine(10, 7, "9", 0) + makeLine(10, 2, "5", 0) +
                                    makeLine(10, 7, "1", 0) + makeLine(11, 2, "6", 1) + "13 7 P");
    ASSERT_TRUE(scene) << mError;
    EXPECT_EQ(scene->GetRootNode()->GetChild(0)->GetChildCount(), 2);
    // Frames run from 10 to 12. The cut line for frame 13 does not count.
    EXPECT_EQ(mFrames.GetFrameCount(), 3);
    EXPECT_NEAR(mFrames.GetFrameRate(), 10, 1e-4);
    // The start is the first frame number divided by the rate, 10 / 10, and not the large time in
    // the lines.
    EXPECT_NEAR(mFrames.GetStart().GetSecondDouble(), 1, 1e-5);
    // Sensor 7 has two lines for frame 10, and the later one, with 1, holds. It has none for frame
    // 11, which repeats the 1 and is marked as hidden. Frame 12 has 3.
    const float places[] = {1, 1, 3};
    const float hidden[] = {0, 1, 0};
    KOzaNode* sensor = scene->GetRootNode()->FindChild("Marker7");
    for (int i = 0; i < 3; ++i) {
        EXPECT_THAT(GetPlace(*scene, "Marker7", i + 1), IsPlace(places[i], 0, 0));
        EXPECT_EQ(sensor->GetCurrentTakeNode()->GetOcclusion()->KeyGetValue(i), hidden[i]);
    }
    EXPECT_THAT(GetTurn(*scene, "Marker7", 2), IsPlace(0, 0, 90));

    // Two lines ask for four thousand million frames.
    EXPECT_FALSE(ReadText("sensors.brd", makeLine(-2147483648, 1, "1", 0) + makeLine(2147483647, 1, "1", 1)));
    // A line with R in place of Q makes the reading fail, although a good line follows.
    EXPECT_FALSE(ReadText("sensors.brd", "1 1 P 0 0 0 R 0 0 0 1 0 0\n" + makeLine(1, 1, "1", 1)));
    ASSERT_TRUE(ReadText("sensors.brd", ""));
}

// All of them.

TEST_F(KOzaChannelFilesTest, WhatIsWrittenReadsBack) {
    const struct {
        const char* Format;
        const char* ArmName; ///< without names, nodes are numbered
    } formats[] = {{"vpm", "Left Arm"}, {"mov", "Marker0"}, {"brd", "Marker0"}};
    for (const auto& row : formats) {
        SCOPED_TRACE(row.Format);
        // This sets mFrames to 24 frames a second and a count of 200 again, which the reading of
        // the row before replaced.
        KOzaScene& scene = MakeScene();
        const std::string path = mFolder / "again." + row.Format;
        ASSERT_TRUE(Write(scene, path)) << mError;
        KOzaScene* found = Read(path);
        ASSERT_TRUE(found) << mError;
        EXPECT_EQ(mFrames.GetTimeMode(), KTime::eMode24);
        EXPECT_EQ(mFrames.GetFrameCount(), 200);
        for (const int frame : {1, 77, 200}) {
            EXPECT_THAT(GetPlace(*found, row.ArmName, frame), IsPlace(0.5 * (frame - 1), 0, 0));
            // mFrames now holds what the reader found, so the source is asked at the times of the
            // file, and a wrong start would show here. The turn passes 180 degrees, so it is
            // compared with what the source gives and not with 3 * (frame - 1).
            const KOzaVector4 expected = GetTurn(scene, "Left Arm", frame);
            EXPECT_THAT(GetTurn(*found, row.ArmName, frame), IsPlace(expected[0], expected[1], expected[2]));
        }
        EXPECT_EQ(FindDifferencesAfter(*found, std::string("third.") + row.Format, 2e-3), "");
        WriteOnFullDisks(*found, std::string("third.") + row.Format);
    }
}

TEST_F(KOzaChannelFilesTest, DamagedFilesLeaveTheSceneAsItWas) {
    const std::string segment = MakeSegment("A", 2, 2);
    ReadCutFiles("cut.vpm", segment);
    ReadChangedFiles("cut.vpm", segment, "Frames:\t2", {"Frames:\t-1", "Frames:\t0", "Frames:\t2147483647"});
    // 1e-320 is greater than 0, but its reciprocal is too large for a double. 1e300 gives a rate
    // that is almost 0.
    ReadChangedFiles("cut.vpm", segment, "0.0333333", {"0", "-1", "nan", "inf", "1e-320", "1e300"});
    ReadCutFiles("cut.mov", "0 1 2 3 4 5 6 7 8 9\n0.1 1 2 3 4 5 6 7 8 9\n");
    ReadCutFiles("cut.brd", "1 1 P 0 0 0 Q 0 0 0 1 0 0\n2 1 P 0 0 0 Q 0 0 0 1 1 0\n");
    // 2,000 columns in the first of 2,000 lines.
    std::string table = "0";
    for (int i = 0; i < 2000; ++i)
        table += " 1";
    for (int i = 0; i < 2000; ++i)
        table += "\n0";
    // About 8,000 characters would ask for some four million values if short lines were filled up
    // to the width of the first.
    EXPECT_FALSE(ReadText("cut.mov", table));
    // One marker more than files may have.
    std::string lines, row = "0";
    for (int i = 0; i < 65536; ++i) {
        lines += "1 " + std::to_string(i) + " P 0 0 0 Q 0 0 0 1 0 0\n";
        // Nine columns for each marker, as place, turn and scale are all read by default.
        row += " 1 2 3 4 5 6 7 8 9";
    }
    EXPECT_FALSE(ReadText("many.brd", lines));
    EXPECT_FALSE(ReadText("many.mov", row));
}

} // namespace
} // namespace ozaplugins_200602
