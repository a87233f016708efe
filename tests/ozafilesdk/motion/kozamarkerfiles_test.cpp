/*
 * Checks how marker files in the TRC, AOA and MCD formats become scenes and how scenes are written
 * as such files. A test builds its file as text, mostly with MakeTrc, has it read from the
 * fixture's folder and compares names, places, occlusion and times. Reading leaves the frames it
 * found in mFrames and its complaint in mError, and writing takes its range from the same mFrames,
 * so the order of reads and writes within a test counts. Malformed and oversized files are read
 * into a scene that exists already, to see that a failure leaves it alone.
 */
#include "ozafilesdk/attributes/kozamarker.h"
#include "ozafilesdk/attributes/kozaopticalreference.h"
#include "ozafilesdk/motion/kozareadermotionanalysistrc.h"
#include "ozafilesdk/scene/kozaglobaltimesettings.h"
#include "ozafilesdk/scene/kozascene.h"
#include "tests/kbaselib/limitedmemory.h"
#include "tests/ozafilesdk/motion/motionfixture.h"

#include <algorithm>

namespace ozaplugins_200602 {
namespace {

using Options = KStreamOptionsMotion;

/// Three markers in centimetres. Each line of the rows ends as it is given.
std::string MakeTrc(const std::string& rows, const std::string& rate = "30",
                    const std::string& startFrame = "1",
                    const std::string& names = "Hip\t\t\tLeft Knee\t\t\tHead") {
    // Counts line ends, not rows, so a last row without a line end is left out of the promised
    // number of frames. For kTwoFrames the header says 2.
    const auto count = std::to_string(std::count(rows.begin(), rows.end(), '\n'));
    // The header promises three markers in centimetres whatever the rows hold. Tests that need
    // other counts search the finished text for "3\tcm" or "2\t3\tcm" and replace it, so this
    // order of fields has to stay.
    return "PathFileType\t4\t(X/Y/Z)\twalk.trc\n"
           "DataRate\tCameraRate\tNumFrames\tNumMarkers\tUnits\tOrigDataRate\tOrigDataStartFrame\tOrigNumFram"
           "es\n" +
           rate + "\t" + rate + "\t" + count + "\t3\tcm\t" + rate + "\t" + startFrame + "\t" + count +
           "\nFrame#\tTime\t" + names + "\n\t\tX1\tY1\tZ1\tX2\tY2\tZ2\tX3\tY3\tZ3\n\n" + rows;
}

// The second frame has ten times the numbers of the first, so a place tells both its marker and
// its frame: 40, 50, 60 can only be the second marker in frame 2.
const std::string kTwoFrames =
    "1\t0\t1\t2\t3\t4\t5\t6\t7\t8\t9\n2\t0.033\t10\t20\t30\t40\t50\t60\t70\t80\t90\n";

// Adds a reader for TRC text and a look at occlusion to what the motion tests share.
class KOzaMarkerFilesTest : public MotionTest {
protected:
    // The fixed file name matters to the tests: the take is expected to be called "walk", the
    // message about duplicate names mentions walk.trc, and the time code is looked for in walk.tc.
    KOzaScene* ReadTrc(const std::string& text, const ChangeOptions& change = {}) {
        return ReadText("walk.trc", text, change);
    }

    /// The value of the occlusion curve's key.
    float GetOcclusion(KOzaScene& scene, const char* name, int frame) {
        // Frames count from 1 and keys from 0, so frame 2 is key 1. This holds while the curve has
        // one key for each frame from the first on. The marker must exist, as nothing here checks
        // for null.
        KOzaNode* node = scene.GetRootNode()->FindChild(name);
        return node->GetCurrentTakeNode()->GetOcclusion()->KeyGetValue(frame - 1);
    }
};

TEST_F(KOzaMarkerFilesTest, MarkersHangBelowAReferenceAndMoveInATakeOfTheFilesName) {
    // Frame 31 comes 30 frames after frame 1, which at 30 frames per second puts the start at
    // exactly one second.
    KOzaScene* scene = ReadTrc(MakeTrc(kTwoFrames, "30", "31"));
    ASSERT_TRUE(scene) << mError;
    const KOzaNode* reference = scene->GetRootNode()->GetChild(0);
    EXPECT_STREQ(reference->GetName(), "Model::TRC:optical");
    EXPECT_TRUE(reference->GetOpticalReference());
    ASSERT_EQ(reference->GetChildCount(), 3);
    EXPECT_EQ(reference->GetChild(1)->GetMarker()->GetType(), KOzaMarker::eOptical);
    // The space in "Left Knee" has become an underscore in the node's name.
    EXPECT_THAT(GetPlace(*scene, "Left_Knee", 2), IsPlace(40, 50, 60));

    EXPECT_STREQ(scene->GetCurrentTakeName(), "walk");
    const KTime second(KTime::kTicksPerSecond);
    // The span ends at the time of the last frame, not behind it: two frames are one period long.
    EXPECT_EQ(scene->GetTakeInfo("walk")->mLocalTimeSpan,
              KTimeSpan(second, second + mFrames.GetFramePeriod()));
    EXPECT_EQ(scene->GetLastErrorID(), -1);
    EXPECT_EQ(scene->GetGlobalTimeSettings().GetTimeMode(), KTime::eMode30);
    const KFCurve& occlusion = *reference->GetChild(0)->GetCurrentTakeNode()->GetOcclusion();
    // A marker is either seen or hidden, so its occlusion must jump between keys and not pass
    // through values in between.
    EXPECT_EQ(occlusion.KeyGetInterpolation(0), ozaplugins_200602_KFCurve::kCurveConstant);
    EXPECT_EQ(occlusion.KeyGetConstantMode(0), ozaplugins_200602_KFCurve::kConstantNext);

    // Fewer frames than there are, and other names.
    scene = ReadTrc(MakeTrc(kTwoFrames), [](Options& options) {
        // The file has two frames, but the options ask for one, so each curve is expected to end
        // up with a single key.
        options.SetFrameCount(1);
        options.SetOption(Options::kImportAsOpticalSegments, kOptionOff);
    });
    // The earlier pointer belongs to the scene of the first read, so the reference has to be
    // fetched anew.
    reference = scene->GetRootNode()->GetChild(0);
    EXPECT_STREQ(reference->GetName(), "Model::TRC:reference");
    EXPECT_EQ(reference->GetChild(0)->GetCurrentTakeNode()->GetTranslationX()->KeyGetCount(), 1);

    // No OZA file keeps a take of this name.
    mFolder.Write("Default.trc", MakeTrc(kTwoFrames));
    EXPECT_STREQ(Read(mFolder / "Default.trc")->GetCurrentTakeName(), "Default 1");
}

TEST_F(KOzaMarkerFilesTest, HeadersOfBothTypesTellTheUnits) {
    // Factor tells how many centimetres one unit has. The capitals of "MM" check that case does
    // not matter.
    const struct {
        const char* Units;
        double Factor;
    } units[] = {{"m", 100}, {"cm", 1}, {"MM", 0.1}};
    for (const auto& [name, factor] : units) {
        // A header of type 3 has five columns and lacks the original rate, start and frame count.
        // The camera rate differs from the data rate, so the expected mode of 120 shows which of
        // them counts. Line ends with a carriage return and a padded frame count must not disturb
        // the reading.
        KOzaScene* scene = ReadTrc("PathFileType\t3\t(X/Y/Z)\twalk.trc\r\n"
                                   "DataRate\tCameraRate\tNumFrames\tNumMarkers\tUnits\r\n"
                                   "120.0\t60\t   1\t1\t" +
                                   std::string(name) +
                                   "\r\nFrame#\tTime\tUnnamed7\r\n\t\tX1\tY1\tZ1\r\n\r\n1\t0\t1\t2\t3\r\n");
        ASSERT_TRUE(scene) << mError;
        // "Unnamed7" counts as no name, so the marker is named by its own position, which is 1. In
        // millimetres its place 1, 2, 3 becomes 0.1, 0.2, 0.3.
        EXPECT_THAT(GetPlace(*scene, "*Unnamed_1", 1), IsPlace(factor, 2 * factor, 3 * factor));
        EXPECT_EQ(mFrames.GetTimeMode(), KTime::eMode120);
    }
}

TEST_F(KOzaMarkerFilesTest, HeadersMayHaveSpacesAndLackNames) {
    // Must equal the line of axes that MakeTrc writes, because it is searched for in that text and
    // replaced.
    const std::string columns = "\t\tX1\tY1\tZ1\tX2\tY2\tZ2\tX3\tY3\tZ3\n";
    // Each case changes the header of one and the same file, and Last is the name expected for the
    // third marker. In the final case neither the marker count nor the axes tell how many markers
    // there are, so the nine coordinates in a row have to: 9 / 3 = 3.
    const struct {
        const char* FirstLine;
        const char* MarkerCount;
        const char* Names;
        std::string Columns;
        const char* Last;
    } cases[] = {
        {"PathFileType  4 (X/Y/Z) my walk.trc", "3", "Hip\t\t\tLeft Knee\t\t\tHead", columns, "Head"},
        {"PathFileType\t4\t(X/Y/Z)\twalk.trc", "3", "Hip\t\t\tKnee\t\t\t", columns, "*Unnamed_3"},
        // A name belongs to the marker that it stands above, if all names do.
        {"PathFileType\t4\t(X/Y/Z)\twalk.trc", "3", "Hip\t\t\t \t\t\tHead\t\t\t\r", columns, "Head"},
        {"PathFileType\t4\t(X/Y/Z)\twalk.trc", "3", "\t\t\t\t\t\tHead", columns, "Head"},
        {"PathFileType\t4\t(X/Y/Z)\twalk.trc", "3", "Hip\tKnee\tHead", columns, "Head"},
        {"PathFileType\t4\t(X/Y/Z)\twalk.trc", "3", "Hip\t\t\t\t\t\tKnee\nHead", columns, "Head"},
        {"PathFileType\t4\t(X/Y/Z)\twalk.trc", "2", "Hip\t\t\t\t\t\tKnee", columns, "*Unnamed_3"},
        {"PathFileType\t4\t(X/Y/Z)\twalk.trc", "3", "", columns, "*Unnamed_3"},
        {"PathFileType\t4\t(X/Y/Z)\twalk.trc", "0", "", columns, "*Unnamed_3"},
        {"PathFileType\t4\t(X/Y/Z)\twalk.trc", "0", "", "\t\t\n", "*Unnamed_3"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(std::string(row.FirstLine) + ", " + row.MarkerCount + ": " + row.Names);
        std::string text = MakeTrc(kTwoFrames, "30", "1", row.Names);
        // The new first line takes the place of the old one up to its line end, which stays.
        text.replace(0, text.find('\n'), row.FirstLine);
        // Replaces one character, the marker count before the unit, so the columns behind it keep
        // their places.
        text.replace(text.find("3\tcm"), 1, row.MarkerCount);
        text.replace(text.find(columns), columns.size(), row.Columns);
        KOzaScene* scene = ReadTrc(text);
        ASSERT_TRUE(scene) << mError;
        // The count includes deeper nodes: the reference and its three markers make 4.
        EXPECT_EQ(scene->GetRootNode()->GetChildCount(true), 4);
        EXPECT_THAT(GetPlace(*scene, row.Last, 2), IsPlace(70, 80, 90));
    }
}

TEST_F(KOzaMarkerFilesTest, MissingMarkersStayWhereTheyWereSeenLast) {
    // In the first frame the markers stand at 1, 2 and 3 on each axis; in the second, those that
    // are seen stand at 4, 5 and 6.
    const std::string seen = "1\t0\t1\t1\t1\t2\t2\t2\t3\t3\t3\n";
    // One unusable coordinate hides its whole marker, as -inf does with two good zeros beside it.
    // 1e39 is a valid double but exceeds the largest float, about 3.4e38. In the last case single
    // spaces part the fields, so the four spaces in a row enclose three empty ones.
    const struct {
        const char* Row;
        const char* Missing;
    } cases[] = {
        {"2\t1\t\t\t\t5\t5\t5\t6\t6\t6", "Hip"},
        {"2\t1\t4\t4\t4\t\t\t\t6\t6\t6", "Left_Knee"},
        {"2\t1\t4\t4\t4\t5\t5\t5\t\t\t", "Head"},
        {"2\t1\t4\t4\t4\t5\t5\t5", "Head"},
        {"2\t1\tNaN\tnan\tNAN\t5\t5\t5\t6\t6\t6", "Hip"},
        {"2\t1\t4\t4\t4\t1e39\t5\t5\t6\t6\t6", "Left_Knee"},
        {"2\t1\t4\t4\t4\t \t \t \t6\t6\t6", "Left_Knee"},
        {"2\t1\t4\t4\t4\t5\t5\t5\t-inf\t0\t0", "Head"},
        {"2 1 4 4 4    6 6 6", "Left_Knee"},
    };
    const std::pair<const char*, double> markers[] = {{"Hip", 1}, {"Left_Knee", 2}, {"Head", 3}};
    for (const auto& row : cases) {
        // Separators at the end of a row must not be taken for the start of a fourth marker, which
        // the node count below would show.
        for (const char* lineEnd : {"\n", "\t\n", " \n", "\t\t\t\t\r\n", " \r\n"}) {
            SCOPED_TRACE(std::string(row.Row) + lineEnd);
            KOzaScene* scene = ReadTrc(MakeTrc(seen + row.Row + lineEnd));
            ASSERT_TRUE(scene) << mError;
            EXPECT_EQ(scene->GetRootNode()->GetChildCount(true), 4);
            for (const auto& [name, first] : markers) {
                const bool isMissing = std::string(name) == row.Missing;
                // A marker that is seen moves by 3 on each axis; a missing one repeats its first
                // frame.
                const double place = isMissing ? first : first + 3;
                EXPECT_THAT(GetPlace(*scene, name, 2), IsPlace(place, place, place)) << name;
                // A key of 1 means hidden and 0 seen, which is what the bool becomes in the
                // comparison.
                EXPECT_EQ(GetOcclusion(*scene, name, 2), isMissing) << name;
            }
        }
    }
}

TEST_F(KOzaMarkerFilesTest, NamesMustDifferOrAreMadeTo) {
    const std::string text = MakeTrc(kTwoFrames, "30", "1", "Hip\t\t\tKnee\t\t\tHip");
    // Without the option to rename, duplicate names refuse the file. Listen is passed as the
    // change of options, and the text that the user would get is then found in sMessage.
    EXPECT_FALSE(ReadTrc(text, Listen));
    EXPECT_EQ(sMessage, "Error: Duplicate names found in walk.trc:\n    Hip");

    const KOzaScene* scene = ReadTrc(text, [](Options& options) {
        Listen(options);
        options.SetOption(Options::kRenameDuplicateNames, kOptionOn);
    });
    ASSERT_TRUE(scene) << mError;
    // The first of the equal names stays as it is, and the later one gets the number.
    EXPECT_STREQ(scene->GetRootNode()->GetChild(0)->GetChild(2)->GetName(), "Model::Hip 1");
    EXPECT_EQ(sMessage, "Warning: Some objects have been renamed due to naming conflicts:\n"
                        "Hip  -->  Hip 1\n\n\n");

    // More markers than names.
    scene = ReadTrc(MakeTrc("1\t0\t1\t1\t1\t2\t2\t2\t3\t3\t3\t4\t4\t4\n"));
    // The row has twelve coordinates and therefore four markers, although the header counts and
    // names three. The extra one is named by its position.
    EXPECT_STREQ(scene->GetRootNode()->GetChild(0)->GetChild(3)->GetName(), "Model::*Unnamed_4");
}

TEST_F(KOzaMarkerFilesTest, RefusedFilesLeaveTheSceneAsItWas) {
    const std::string text = MakeTrc(kTwoFrames);
    ReadCutFiles("walk.trc", text);
    // The first search text covers the counts of both frames and markers, the second the count of
    // markers alone. The same replacement thus hits different fields: "65536\tcm" in place of the
    // first leaves out one count and shifts the columns behind it to the left.
    for (const char* field : {"2\t3\tcm", "3\tcm"})
        ReadChangedFiles("walk.trc", text, field,
                         {"0\tcm", "-1\tcm", "2147483647\tcm", "2147483647\t2147483647\tcm", "65536\tcm"});

    // Who reads that a file is too short can repair its header.
    for (const char* markerCount : {"3", "0"}) {
        const std::string counts = std::string("2147483647\t") + markerCount + "\tcm";
        // The 6 is the length of the search text, with each tab as one character.
        mFolder.Write("walk.trc", std::string(text).replace(text.find("2\t3\tcm"), 6, counts));
        EXPECT_FALSE(ReadIntoOldScene(mFolder / "walk.trc"));
        EXPECT_EQ(mError, "Only 2 of the 2147483647 frames that the file promises can be read");
    }

    // One long line asks for 5,000 samples in all those that follow.
    std::string rows = "1\t0";
    // The first row gets 5,000 markers, and the next 1,000 rows have just a frame number and a
    // time. About 34,000 characters would thus ask for some five million marker places, and such a
    // file must be refused.
    for (int i = 0; i < 5000; ++i)
        rows += "\t1\t1\t1";
    for (int i = 0; i < 1000; ++i)
        rows += "\n2\t0";
    mFolder.Write("walk.trc", MakeTrc(rows + "\n"));
    EXPECT_FALSE(ReadIntoOldScene(mFolder / "walk.trc"));
}

TEST_F(KOzaMarkerFilesTest, WhatOutgrowsTheMemoryLeavesTheSceneAsItWas) {
    std::string rows;
    for (int i = 0; i < 20000; ++i)
        rows += "1\t0\t1\t1\t1\t2\t2\t2\t3\t3\t3\n";
    // The file is written before the limit is set, so that just the reading has to live with it.
    mFolder.Write("walk.trc", MakeTrc(rows));

    const LimitedMemory memory;
    // Several limits are tried so that memory can run out at different stages of the read.
    // Shifting by 20 turns megabytes into bytes.
    for (const std::size_t megabytes : {5, 6, 8}) {
        LimitedMemory::BytesLeft = megabytes << 20;
        EXPECT_FALSE(ReadIntoOldScene(mFolder / "walk.trc")) << megabytes;
        EXPECT_EQ(mError, "Out of memory");
    }
    // The same file must be read once there is room, which shows that the limit alone had refused
    // it.
    LimitedMemory::BytesLeft = SIZE_MAX / 2;
    EXPECT_TRUE(ReadIntoOldScene(mFolder / "walk.trc"));
}

TEST_F(KOzaMarkerFilesTest, RatesAndStartsThatNoCurveCanHaveGiveWay) {
    for (const char* rate : {"1e-300", "inf", "1e300", "1e11"}) {
        KOzaScene* scene = ReadTrc(MakeTrc(kTwoFrames, rate));
        ASSERT_TRUE(scene) << rate;
        // A rate that is of no use is replaced by that of the global time mode, and the places are
        // read all the same.
        EXPECT_EQ(mFrames.GetFrameRate(), KTime::GetFrameRate(KTime::GetGlobalTimeMode())) << rate;
        EXPECT_THAT(GetPlace(*scene, "Hip", 2), IsPlace(10, 20, 30));
    }
    // At 0.001 frames per second a frame lasts 1,000 seconds, so this start frame would lie about
    // 2.1e12 seconds away. The start gives way to zero while the odd rate itself is kept.
    ASSERT_TRUE(ReadTrc(MakeTrc(kTwoFrames, "0.001", "2147483647")));
    EXPECT_EQ(mFrames.GetStart(), KTime());
    EXPECT_EQ(mFrames.GetFrameRate(), 0.001);
}

// Writing.

TEST_F(KOzaMarkerFilesTest, WhatIsWrittenReadsBack) {
    // The third frame lacks the first marker, so the round trip has an occluded key to preserve.
    KOzaScene* scene = ReadTrc(MakeTrc(kTwoFrames + "3\t1\t\t\t\t5\t5\t5\t6\t6\t6\n", "23.976", "12"));
    ASSERT_TRUE(scene) << mError;
    EXPECT_EQ(FindDifferencesAfter(*scene, "again.trc"), "");
    EXPECT_EQ(GetOcclusion(*scene, "Hip", 3), 1);
    // The file is written in millimetres although it was read in centimetres. Rate, start frame 12
    // and the three frames come back unchanged.
    EXPECT_NE(mFolder.Read("again.trc").find("\n23.976\t23.976\t3\t3\tmm\t23.976\t12\t3\t\n"),
              std::string::npos);

    // A hidden marker is written as seen on request.
    const auto showAll = [](Options& options) {
        options.SetOption(Options::kExportGapsAsValidData, kOptionOn);
    };
    EXPECT_EQ(FindDifferencesAfter(*scene, "again.trc", 1e-4, showAll), "");
    EXPECT_EQ(mFolder.Read("again.trc").find("\t\t\t"), mFolder.Read("again.trc").find("\t\t\tLeft"));
}

TEST_F(KOzaMarkerFilesTest, WritesWhereNodesAreWhateverPutsThemThere) {
    // Two actors with joints of the same names, below a turned and moved node with a pivot.
    KOzaScene& scene = *mManager->CreateKOzaScene();
    KOzaNode* stage = CreateNode("Stage", scene.GetRootNode());
    stage->SetDefaultT({0, 100, 0, 0});
    stage->SetDefaultR({0, 90, 0, 0});
    KOzaNode* hips[] = {CreateNode("Anna:Hips", stage), CreateNode("Ben:Hips", stage)};
    CreateNode("Anna:Foot", hips[0])->SetDefaultT({0, -80, 10, 0});
    hips[1]->SetRotationPivot(KOzaNode::eSourceSet, {5, 0, 0, 0});
    scene.CreateTake("Dance");
    scene.SetCurrentTake("Dance");
    for (KOzaNode* node : hips) {
        node->GetCurrentTakeNode()->GetTranslationX()->KeyAppendFast(KTime(), 10);
        node->GetCurrentTakeNode()->GetEulerRotationY()->KeyAppendFast(KTime(), 180);
    }

    // Nothing was read before, so the frames to write have to be set by hand.
    mFrames.SetTimeMode(KTime::eMode30, 0);
    mFrames.SetFrameCount(2);
    const auto inTheWorld = [](Options& options) {
        options.SetOption(Options::kExportFromGlobalPosition, kOptionOn);
    };
    ASSERT_TRUE(Write(scene, mFolder / "dance.trc", inTheWorld)) << mError;
    KOzaScene* found = Read(mFolder / "dance.trc");
    ASSERT_TRUE(found) << mError;
    // The hips stand at 10, 0, 0 on the stage. Its quarter turn about Y makes that 0, 0, -10, and
    // its height adds 100. Frame 2 has no key, so the curve goes on with the value of its only
    // one.
    EXPECT_THAT(GetPlace(*found, "Hips", 2), IsPlace(0, 100, -10));
    // The half turn of the hips takes the foot's 0, -80, 10 to 0, -80, -10, and with the hips' 10
    // along X it is at 10, -80, -10. The stage turns this to -10, -80, -10 and lifts it by 100.
    EXPECT_THAT(GetPlace(*found, "Foot", 1), IsPlace(-10, 20, -10));
    // Turning by 180 degrees about a pivot at 5 moves the node's own origin by another 10, from 10
    // to 20. Without their prefixes both actors have hips, so the second gets a number.
    EXPECT_THAT(GetPlace(*found, "Hips_1", 1), IsPlace(0, 100, -20));

    // A single marker is its own branch, and moves all the same.
    mManager->DestroyKOzaNode(stage, true);
    KOzaNode* marker = CreateNode("Marker", scene.GetRootNode());
    // This node was created after the scene's take, so it needs a take node of its own, made
    // current, before it can have keys.
    marker->CreateTakeNode("Dance");
    marker->SetCurrentTakeNode("Dance");
    marker->GetCurrentTakeNode()->GetTranslationY()->KeyAppendFast(KTime(), 7);
    ASSERT_TRUE(Write(scene, mFolder / "marker.trc")) << mError;
    EXPECT_THAT(GetPlace(*Read(mFolder / "marker.trc"), "Marker", 1), IsPlace(0, 7, 0));
}

TEST_F(KOzaMarkerFilesTest, AnOlderFileStaysUntilTheNewOneIsComplete) {
    KOzaScene* scene = ReadTrc(MakeTrc(kTwoFrames));
    ASSERT_TRUE(scene) << mError;
    WriteOnFullDisks(*scene, "again.trc");
    // There is no folder "none", so the file can't even be opened.
    EXPECT_FALSE(Write(*scene, mFolder / "none/again.trc"));
    EXPECT_EQ(mError, "Cannot open file \"" + mFolder / "none/again.trc" + "\" for writing.");
}

// AOA and MCD files.

TEST_F(KOzaMarkerFilesTest, PlainPlacesNeedAHeaderLine) {
    // Rows run through the markers of one frame before the next frame begins: two frames of two
    // markers are four rows. Lines before the counts, empty lines and words after the third number
    // are passed over.
    const std::string text = "Recorded on Monday\nFRAMES = 2 Markers = 2 hz = 50\n"
                             "1 2 3 seen\n4 5 6\n\n0 0 0\n0 0 0.001\n";
    for (const char* format : {"aoa", "mcd"}) {
        const std::string path = mFolder / "plain." + format;
        mFolder.Write(std::string("plain.") + format, text);
        KOzaScene* scene = Read(path);
        ASSERT_TRUE(scene) << mError;
        const KString name = KString("Model::") + KString(format).Upper() + ":optical";
        EXPECT_STREQ(scene->GetRootNode()->GetChild(0)->GetName(), name);
        // Exactly at the origin, a marker was not seen.
        EXPECT_THAT(GetPlace(*scene, "Marker1", 2), IsPlace(1, 2, 3));
        // The last row is 0.001 away from the origin, so this marker counts as seen and leaves its
        // first place at 4, 5, 6. The other has exact zeros and stays.
        EXPECT_THAT(GetPlace(*scene, "Marker2", 2), IsPlace(0, 0, 0));
        EXPECT_EQ(FindDifferencesAfter(*scene, std::string("again.") + format), "");
        WriteOnFullDisks(*scene, std::string("again.") + format);
    }
    ReadCutFiles("plain.aoa", text);
    ReadChangedFiles("plain.aoa", text, "FRAMES = 2", {"FRAMES= 2", "FRAMES = -1", "FRAMES = 2147483647"});
    ReadChangedFiles("plain.aoa", text, "Markers = 2",
                     {"Markers = 0", "Markers = -1", "Markers = 2147483647"});
    // With no markers, any number of frames needs no rows at all, so the length of the file can't
    // contradict the frame count here.
    ReadChangedFiles("plain.aoa", text, "FRAMES = 2 Markers = 2", {"FRAMES = 2147483647 Markers = 0"});
}

// Time codes.

TEST_F(KOzaMarkerFilesTest, ATimeCodeBesideTheFileTellsTheStart) {
    // Hours, minutes, seconds and frames become seconds: 0:0:2:15 at 30 frames per second is 2 +
    // 15 / 30 = 2.5. EBU has 25 frames per second whatever the third line says, so frame 24 is
    // 0.96 seconds and frame 25 is invalid.
    const struct {
        const char* Content;
        double Seconds; ///< 1 when the code is invalid
    } cases[] = {
        {"0:0:2:15\nSMPTE\n30\n", 2.5},   {"0:1:0:0\r\nsystem clock\r\n25.0", 60},
        {"1:0:0:24\nEBU\n30\n", 3600.96}, {"0:0:2:25\nEBU\n30\n", 1},
        {"0:0:2:31\nSMPTE\n30\n", 1},     {"0:0:2:1\nSystem Clock\n31\n", 1},
        {"0:0:2:1\nsmpte\n30\n", 1},      {"0:0:2\nSMPTE\n30\n", 1},
        {"0:0:2:1\nSMPTE\n", 1},
    };
    for (const auto& row : cases) {
        mFolder.Write("walk.tc", row.Content);
        // Start frame 31 gives one second when the code is not used, which none of the valid codes
        // gives.
        ASSERT_TRUE(ReadTrc(MakeTrc(kTwoFrames, "30", "31")));
        EXPECT_DOUBLE_EQ(mFrames.GetStart().GetSecondDouble(), row.Seconds) << row.Content;
    }
    mFolder.Write("walk.tc", cases[0].Content);
    // The switch is static and outlives this test, so it is set back at once, with no assertion in
    // between that could leave early. The valid code of 2.5 seconds still lies beside the file, so
    // a start of zero shows that it was not loaded.
    KOzaReaderMotionAnalysisTrc::smLoadTCFile = false;
    ReadTrc(MakeTrc(kTwoFrames));
    KOzaReaderMotionAnalysisTrc::smLoadTCFile = true;
    EXPECT_EQ(mFrames.GetStart(), KTime());
}

} // namespace
} // namespace ozaplugins_200602
