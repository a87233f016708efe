/*
 * Checks how jointed figures are read from ASF with AMC, BVH and HTR files and written to them.
 * Small builders make files whose places can be worked out by hand, ReadText and ReadDoll turn
 * these into scenes, and GetDistanceAfter sends a figure through a format and measures how far its
 * joints have moved. Two members of the fixture carry state between steps: mSkeleton ties a motion
 * to the skeleton that was read last, and each read sets mFrames, which writing and measuring then
 * use. An ASF file therefore has to be read before its AMC file, and frames must be set after a
 * read.
 */
#include "kbaselib/kconfigfile.h"
#include "kbaselib/klib.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "tests/kbaselib/limitedmemory.h"
#include "tests/ozafilesdk/motion/motionfixture.h"

#include <random>

namespace ozaplugins_200602 {
namespace {

using namespace ozaplugins_200602_KBaselib;
using Options = KStreamOptionsMotion;

/// A skeleton whose arm can turn about all axes of its own, and its hand about one. The root's arm bone
/// starts behind a bone that can't move.
std::string MakeAsf(const std::string& armAxis = "0 0 0 XYZ", const std::string& units = "",
                    const std::string& armDofs = "rx ry rz") {
    // The shoulder has no dof line, which is what makes it immovable. Its direction 0 2 0 is not
    // of length one, so the expected places also show that just the length of 10 counts. Extra
    // units go into the section of units, so each of them must be a full line with its line end.
    return ":version 1.10\n:name Doll\n:units\n mass 1\n length 2.54\n" + units +
           ":documentation\n text\n:root\n axis XYZ\n order TX TY TZ RZ RY RX\n position 0 50 0\n"
           " orientation 0 0 0\n:bonedata\n"
           "begin\n id 1\n name shoulder\n direction 0 2 0\n length 10\n axis 0 90 0 XYZ\nend\n"
           "begin\n id 2\n name endSpine\n direction 1 0 0\n length 5\n axis " +
           armAxis + "\n dof " + armDofs +
           "\n limits (-10 10)\n (-inf inf)\n (-20 20)\nend\n"
           "begin\n id 3\n name 1stHand\n direction 0 0 1\n length 2\n axis 0 0 0 XYZ\n dof rx\nend\n"
           ":hierarchy\nbegin\n root shoulder\n shoulder endSpine\n endSpine 1stHand\nend\n";
}

/// A root and a joint with one bone, which is 10 long.
std::string MakeBvh(const std::string& jointChannels, const std::string& frames,
                    const std::string& frameTime = "0.04", const std::string& joint = "Left Arm") {
    // The channels start with their count, which tests set wrong on purpose. The root has position
    // channels, so its odd offset of 7 8 9 must not show in any place. Each frame needs six
    // numbers for the root and then those of the joint, and the promised number of frames is the
    // number of line ends.
    return "HIERARCHY\nROOT Hips\n{\n OFFSET 7 8 9\n CHANNELS 6 Xposition Yposition Zposition Zrotation "
           "Xrotation Yrotation\n JOINT " +
           joint + " \n {\n  OFFSET 0 5 0\n  CHANNELS " + jointChannels +
           "\n  End Site\n  {\n   OFFSET 10 0 0\n  }\n }\n}\nMOTION\nFrames: " +
           std::to_string(std::count(frames.begin(), frames.end(), '\n')) + "\nFrame Time: " + frameTime +
           "\n" + frames;
}

/// Three segments with turned base positions, in millimetres.
std::string MakeHtr(const std::string& order = "ZYX", const std::string& boneAxis = "Y") {
    // The block of the hand stands before that of the arm, so motions have to be found by name and
    // not by their order in the hierarchy. Rows hold position, angles and then a length or scale:
    // the hips' base of 100 900 0 millimetres is 10, 90, 0 in the scene.
    return "# a comment\n[Header]\nFileType htr\nDataType HTRS\nFileVersion 1\nNumSegments 3\nNumFrames 2\n"
           "DataFrameRate 50\nEulerRotationOrder " +
           order + "\nCalibrationUnits mm\nRotationUnits Degrees\nGlobalAxisofGravity Y\nBoneLengthAxis " +
           boneAxis +
           "\nScaleFactor 1.0\n[SegmentNames&Hierarchy]\nHips\tGLOBAL\nArm\tHips\nHand\tArm\n"
           "[BasePosition]\nHips\t100\t900\t0\t10\t20\t30\t200\nArm\t0\t200\t10\t40\t-50\t60\t300\n"
           "Hand\t0\t300\t0\t-70\t15\t25\t80\n"
           "[Hips]\n1\t0\t0\t0\t0\t0\t0\t1\n2\t50\t0\t0\t5\t0\t70\t1\n"
           "[Hand]\n1\t0\t0\t0\t0\t0\t0\t1\n2\t0\t0\t0\t0\t0\t0\t1\n"
           "[Arm]\n1\t0\t0\t0\t0\t0\t0\t1\n2\t0\t0\t0\t-30\t80\t25\t1\n[EndOfFile]\n";
}

/// Turns a point about one axis after the other, by the angles that these have.
KOzaVector4 Turn(KOzaVector4 point, const std::string& order, const KOzaVector4& angles) {
    // The first letter turns first, about axes that stay fixed. Letters must be X, Y or Z, since
    // they become the indices 0 to 2. For Y, next is Z and last is X, which keeps positive angles
    // counterclockwise: 5, 0, 0 turned about Z by 90 degrees gives 0, 5, 0.
    for (const char letter : order) {
        const int axis = letter - 'X', next = (axis + 1) % 3, last = (axis + 2) % 3;
        const double angle = angles[axis] * std::acos(-1.0) / 180;
        // Both old coordinates are needed for both new ones, so they are kept before either is
        // overwritten.
        const double y = point[next], z = point[last];
        point[next] = y * std::cos(angle) - z * std::sin(angle);
        point[last] = y * std::sin(angle) + z * std::cos(angle);
    }
    return point;
}

/// ASF with AMC, BVH and HTR files: figures whose joints hang on each other.
class KOzaSkeletonFilesTest : public MotionTest {
protected:
    // Replaces a file of the same name, so tests can try many variants under one. Each call makes
    // a scene of its own and earlier ones remain, which lets two variants be compared.
    KOzaScene* ReadText(const std::string& fileName, const std::string& text,
                        const ChangeOptions& change = {}) {
        mFolder.Write(fileName, text);
        return Read(mFolder / fileName, change);
    }

    /// A scene with the skeleton and its motion; null when one of them was refused.
    KOzaScene* ReadDoll(const std::string& asf, const std::string& amc) {
        // The skeleton must come first, because reading it sets the mSkeleton that the motion
        // looks for. The take gets the name of the motion file, "move".
        KOzaScene* scene = ReadText("doll.asf", asf);
        mFolder.Write("move.amc", amc);
        return scene && Read(*scene, mFolder / "move.amc") ? scene : nullptr;
    }

    /// Writes the figure in a format and reads it again. Answers how far any joint then is from its place in
    /// any frame. An AMC file gets a new ASF file.
    double GetDistanceAfter(KOzaScene& scene, const std::string& format, const ChangeOptions& change = {}) {
        // Reading the written file sets mFrames anew. The frames of the original are kept here and
        // put back before the measuring, so that both figures are compared at the original times.
        const KTakeFrames frames = mFrames;
        const std::string path = mFolder / "again." + format;
        KOzaScene* found = nullptr;
        // An AMC file holds just motion. For it the skeleton is written and read first, and the
        // motion is read into that scene in the condition below.
        if (format != "amc" && Write(scene, path, change))
            found = Read(path);
        else if (Write(scene, mFolder / "again.asf", change) && Write(scene, path, change))
            found = Read(mFolder / "again.asf");
        if (!found || (format == "amc" && !Read(*found, path))) {
            ADD_FAILURE() << format << ": " << mError;
            // An infinite distance makes the caller's comparison fail as well, whatever bound it
            // uses.
            return HUGE_VAL;
        }
        EXPECT_EQ(mFrames.GetFramePeriod(), frames.GetFramePeriod());
        EXPECT_EQ(mFrames.GetFrameCount(), frames.GetFrameCount());
        mFrames = frames;
        return GetDistance(scene, *found);
    }

    /// The root has no name in ASF files.
    double GetDistance(KOzaScene& scene, KOzaScene& found) {
        // Ends as the largest distance over the joints and frames, so a single joint that is off
        // in one frame shows.
        double distance = 0.0;
        KOzaNode* top = scene.GetRootNode()->GetChild(0);
        // Scenes that were read have a reference node above the figure, while those built by hand
        // start with the figure itself. The second scene comes from a reader here, so its root is
        // taken from below its reference.
        const bool hasReference = std::strstr(top->GetName(), ":reference");
        KOzaNode* root = hasReference ? top->GetChild(0) : top;
        for (KOzaNodeWalk walk(root); KOzaNode* node = walk.NextNode();) {
            const KString name = node->GetNameWithoutNameSpacePrefix();
            // The root is matched by its position and the other nodes by name without prefix.
            // Names must therefore be unique within the found scene.
            KOzaNode* same = node == root ? found.GetRootNode()->GetChild(0)->GetChild(0)
                                          : found.GetRootNode()->FindChild(name);
            if (!same) {
                ADD_FAILURE() << "no " << name;
                return HUGE_VAL;
            }
            for (int i = 0; i < mFrames.GetFrameCount(); ++i) {
                const KTime time = mFrames.GetStart() + mFrames.GetFramePeriod() * i;
                const KOzaVector4 place = node->GetGlobalFromCurrentTake(time).GetT();
                distance = std::max(distance, same->GetGlobalFromCurrentTake(time).GetT().Distance(place));
            }
        }
        return distance;
    }
};

// Frame 1 is the rest pose with the root 50 high. In frame 2 the root moves by 1 along X and turns
// by 90 degrees about Z, the first angle in the order of the skeleton; the arm turns by 90 about Z
// and the hand by 90 about X.
const std::string kDollMotion = ":FULLY-SPECIFIED\n:DEGREES\n:SAMPLES-PER-SECOND 60\n"
                                "1\nroot 0 50 0 0 0 0\nendSpine 0 0 0\n1stHand 0\n"
                                "2\nroot 1 50 0 90 0 0\nendSpine 0 0 90\n1stHand 90\n";

// Recordings.

TEST_F(KOzaSkeletonFilesTest, RecordedFiguresArriveAndGoThroughAllFormats) {
    // Of the recording, frames 1, 2, 99 and 100 are left.
    KOzaScene* scene = Read("motion/samples/walk.asf");
    ASSERT_TRUE(scene) << mError;
    ASSERT_TRUE(Read(*scene, "motion/samples/walk.amc")) << mError;
    EXPECT_THAT(GetPlace(*scene, "root", 100), IsPlace(53.41, 96.57, -74.15));
    EXPECT_THAT(GetPlace(*scene, "head", 100), IsPlace(52.12, 148.77, -76.65));
    EXPECT_THAT(GetPlace(*scene, "lhand", 100), IsPlace(74.94, 83.47, -67.24));
    // Frames keep their numbers although most are left out: frame 100 is 99 periods after frame 1.
    EXPECT_EQ(scene->GetTakeInfo("walk")->mLocalTimeSpan.GetStop(), mFrames.GetFramePeriod() * 99);
    // Sets the range to all 100 frames, so the comparison covers the gap between the recorded ones
    // too.
    mFrames.SetFrameCount(100);
    for (const char* format : {"bvh", "htr", "amc"})
        EXPECT_LT(GetDistanceAfter(*scene, format), 1e-2) << format;

    scene = Read("motion/samples/walk1.bvh");
    ASSERT_TRUE(scene) << mError;
    EXPECT_THAT(GetPlace(*scene, "Toe_R", 8), IsPlace(-0.07, 0.33, -8.88));
    EXPECT_THAT(GetPlace(*scene, "Hand_L", 8), IsPlace(2.46, 0.40, -0.20));
    EXPECT_EQ(FindDifferencesAfter(*scene, "again.bvh"), "");
    for (const char* format : {"htr", "amc"})
        EXPECT_LT(GetDistanceAfter(*scene, format), 2e-4) << format;
}

TEST_F(KOzaSkeletonFilesTest, FiguresStandWhereTheyDoWhateverPutsThemThere) {
    // The generator has its default seed, so each run of a build meets the same figures and a
    // failure can be repeated.
    std::mt19937 random;
    // Whole numbers from 0 to range - 1 on each axis, with a fourth component of zero.
    const auto next = [&](int range) {
        return KOzaVector4(random() % range, random() % range, random() % range, 0);
    };
    for (int round = 0; round < 10; ++round) {
        SCOPED_TRACE(round);
        KOzaScene& scene = *mManager->CreateKOzaScene();
        KOzaNode* stage = CreateNode("Stage", scene.GetRootNode());
        KOzaNode* nodes[6];
        for (int i = 0; i < 6; ++i) {
            // The parent (i - 1) / 2 makes a branching tree: joints 1 and 2 hang on joint 0,
            // joints 3 and 4 on joint 1, and joint 5 on joint 2.
            KOzaNode* node = nodes[i] = CreateNode(KString("Joint") + i, i == 0 ? stage : nodes[(i - 1) / 2]);
            KOzaSkeleton* skeleton = mManager->CreateKOzaSkeleton();
            skeleton->SetSkeletonType(KOzaSkeleton::eLimbNode);
            node->SetNodeAttribute(skeleton);
            node->SetRotationActive(true);
            node->SetRotationOrder(KOzaNode::eSourceSet, ERotationOrder(random() % 6));
            node->SetRotationPivot(KOzaNode::eSourceSet, next(5));
            node->SetPreRotation(KOzaNode::eSourceSet, next(180));
            node->SetDefaultT(next(30));
            node->SetDefaultR(next(180));
            // The quotient is 0, 0.25 or 0.5, so scales are 0.5, 0.75 or 1 and can't become zero,
            // which would collapse all that hangs below.
            node->SetDefaultS(next(3) / 4 + 0.5);
        }
        scene.CreateTake("Dance");
        scene.SetCurrentTake("Dance");
        for (KOzaNode* node : nodes)
            for (int i = 0; i < 5; ++i) {
                // Keys are 1/25 of a second apart, which is the frame period of the PAL mode set
                // below, so each of the five frames falls on a key.
                const KTime time(KTime::kTicksPerSecond / 25 * i);
                node->GetCurrentTakeNode()->GetEulerRotationX()->KeyAppendFast(time, random() % 90);
                // Y gets no curve and keeps its default angle, so animated and constant angles are
                // mixed in one joint.
                node->GetCurrentTakeNode()->GetEulerRotationZ()->KeyAppendFast(time, random() % 90);
            }
        mFrames.SetTimeMode(KTime::eModePAL, 0);
        mFrames.SetFrameCount(5);
        // A joint that turns about a pivot away from its origin also moves that origin. Angles
        // alone can't tell this, so the positions have to be written too.
        const auto withTranslation = [](Options& options) {
            options.SetOption(Options::kTranslation, kOptionOn);
        };
        for (const char* format : {"bvh", "htr", "amc"})
            EXPECT_LT(GetDistanceAfter(scene, format, withTranslation), 1e-3) << format;
    }
}

// BVH.

TEST_F(KOzaSkeletonFilesTest, BvhChannelsCountInTheirOrder) {
    // Goes through the six orders in which three axes can follow each other.
    for (const std::string order : {"XYZ", "XZY", "YXZ", "YZX", "ZXY", "ZYX"}) {
        std::string channels = "3";
        for (const char letter : order)
            channels += std::string(" ") + letter + "rotation";
        KOzaScene* scene = ReadText("arm.bvh", MakeBvh(channels, "1 2 3 0 0 0 20 30 40\n"));
        ASSERT_TRUE(scene) << mError;
        KOzaVector4 angles;
        // The first channel gets 20, the second 30 and the third 40, each for the axis that its
        // letter names. For "YXZ" that is 20 about Y, 30 about X and 40 about Z.
        for (int i = 0; i < 3; ++i)
            angles[order[i] - 'X'] = 20 + 10 * i;
        // The channel named last turns the point first, hence the reversed order.
        const KOzaVector4 end = Turn({10, 0, 0, 0}, std::string(order.rbegin(), order.rend()), angles);
        // To the turned bone come the root's position 1, 2, 3 and the joint's offset 0, 5, 0,
        // which add up to 1, 7, 3.
        EXPECT_THAT(GetPlace(*scene, "Left_Arm_End", 1), IsPlace(end[0] + 1, end[1] + 7, end[2] + 3))
            << order;
        EXPECT_THAT(GetPlace(*scene, "Hips", 1), IsPlace(1, 2, 3));
    }
}

TEST_F(KOzaSkeletonFilesTest, BvhPositionsReplaceOffsetsOrAreAddedToThem) {
    const std::string channels = "5 Xposition Yposition Zposition Xrotation Zrotation";
    // In the first frame the joint's position equals its offset 0 5 0, which marks positions as
    // replacing offsets. Frame 2 therefore means 1, 5, 0 as it stands.
    KOzaScene* scene =
        ReadText("arm.bvh", MakeBvh(channels, "0 0 0 0 0 0 0 5 0 0 0\n0 0 0 0 0 0 1 5 0 0 0\n"));
    ASSERT_TRUE(scene) << mError;
    EXPECT_THAT(GetPlace(*scene, "Left_Arm", 2), IsPlace(1, 5, 0));
    // Here the first frame has zeros where the offset is 0 5 0, so positions are taken as
    // additions: 1, 0, 0 plus the offset is 1, 5, 0 again.
    scene = ReadText("arm.bvh", MakeBvh(channels, "0 0 0 0 0 0 0 0 0 0 0\n0 0 0 0 0 0 1 0 0 0 0\n"));
    ASSERT_TRUE(scene) << mError;
    EXPECT_THAT(GetPlace(*scene, "Left_Arm", 2), IsPlace(1, 5, 0));
    // A joint that leaves its offset in the first frame that is written does not confuse them.
    scene = ReadText("arm.bvh", MakeBvh(channels, "0 0 0 0 0 0 0 5 0 0 0\n0 0 0 0 0 0 0 1 0 0 0\n"));
    ASSERT_TRUE(scene) << mError;
    // Just the second frame is written, whose joint is at 0, 1, 0 while the offset was 0, 5, 0.
    // Were the written position taken as an addition to that offset, the joint would come back at
    // 0, 6, 0.
    mFrames.SetStart(mFrames.GetFramePeriod());
    mFrames.SetFrameCount(1);
    ASSERT_TRUE(Write(*scene, mFolder / "again.bvh", [](Options& options) {
        options.SetOption(Options::kTranslation, kOptionOn);
    })) << mError;
    EXPECT_THAT(GetPlace(*Read(mFolder / "again.bvh"), "Left_Arm", 1), IsPlace(0, 1, 0));
    // Small scenes have small motions.
    scene = ReadText("arm.bvh", MakeBvh(channels, "0 0 0 0 0 0 0 5 0 0 0\n0.005 0 0 0 0 0 0 5 0 0 0\n"));
    ASSERT_TRUE(scene) << mError;
    // A step of 0.005 must not be dropped as if the value had stayed the same, so both keys have
    // to be there.
    EXPECT_EQ(scene->GetRootNode()->FindChild("Hips")->GetCurrentTakeNode()->GetTranslationX()->KeyGetCount(),
              2);
    // What no curve can hold repeats the frame before.
    scene = ReadText("arm.bvh", MakeBvh(channels, "0 0 0 0 0 0 0 5 0 0 0\n0 nan 1e39 0 0 0 1 inf 0 0 0\n"));
    ASSERT_TRUE(scene) << mError;
    // Each number is replaced by itself, unlike in marker files, where one bad coordinate hides
    // all three: X takes the new 1, while the infinite Y keeps the 5 of the frame before.
    EXPECT_THAT(GetPlace(*scene, "Left_Arm", 2), IsPlace(1, 5, 0));
}

TEST_F(KOzaSkeletonFilesTest, BvhFrameTimesStandForRates) {
    // Frame times are rounded, so close ones have to be told apart: 1 / 0.041708 is 23.976 and 1 /
    // 0.041667 is 24. Rates without a mode of their own, such as 1 / 0.4 = 2.5, get the global
    // mode, and times that are not positive fall back to 30.
    const struct {
        const char* FrameTime;
        double Rate;
        KTime::ETimeMode Mode;
    } cases[] = {
        {"0.041708", 23.976, KTime::eMode23976},
        {"0.033367", 29.97, KTime::eModeNTSCDrop},
        {"0.016683", 59.94, KTime::eModeGlobal},
        {"0.0333333", 30, KTime::eMode30},
        {"0.041667", 24, KTime::eMode24},
        {"0.4", 2.5, KTime::eModeGlobal},
        {"0", 30, KTime::eMode30},
        {"-1", 30, KTime::eMode30},
    };
    for (const auto& row : cases) {
        // The joint has no channels here, so the six numbers of the root are a whole frame.
        ASSERT_TRUE(ReadText("arm.bvh", MakeBvh("0", "0 0 0 0 0 0\n", row.FrameTime)));
        // The tolerance covers the rounding in the file: 1 / 0.016683 is 59.9413, not 59.94.
        EXPECT_NEAR(mFrames.GetFrameRate(), row.Rate, 2e-3) << row.FrameTime;
        EXPECT_EQ(mFrames.GetTimeMode(), row.Mode) << row.FrameTime;
    }
}

// ASF and AMC.

TEST_F(KOzaSkeletonFilesTest, AcclaimBonesTurnInTheirOwnAxes) {
    KOzaScene* scene = ReadDoll(MakeAsf(), kDollMotion);
    ASSERT_TRUE(scene) << mError;
    // The shoulder can't move and is no node, but the arm begins behind it.
    EXPECT_FALSE(scene->GetRootNode()->FindChild("shoulder"));
    // The root is at 50, the shoulder adds 10 upwards and the arm 5 along X. The shoulder's own
    // axes are turned by 90 degrees, but without motion they must not change the pose.
    EXPECT_THAT(GetPlace(*scene, "1stHand", 1), IsPlace(5, 60, 0));
    // The last bone has nothing below it, so an extra node marks its end, 2 further along Z.
    EXPECT_THAT(GetPlace(*scene, "1stHand_End", 1), IsPlace(5, 60, 2));
    // The root's quarter turn about Z lays the shoulder's 10 from Y to -X: 1 - 10 = -9.
    EXPECT_THAT(GetPlace(*scene, "endSpine", 2), IsPlace(-9, 50, 0));
    // The arm's quarter turn adds to the root's, so its 5 along X now points to -X.
    EXPECT_THAT(GetPlace(*scene, "1stHand", 2), IsPlace(-14, 50, 0));
    // The hand's turn about X takes its 2 from Z to -Y, and the half turn of root and arm together
    // makes that +Y.
    EXPECT_THAT(GetPlace(*scene, "1stHand_End", 2), IsPlace(-14, 52, 0));

    // With other axes, the same rest pose, and turns about these.
    for (const std::string order : {"XYZ", "XZY", "YXZ", "YZX", "ZXY", "ZYX"}) {
        scene = ReadDoll(MakeAsf("20 30 40 " + order), "1\nroot 0 0 0 0 0 0\nendSpine 0 0 0\n1stHand 0\n"
                                                       "2\nroot 0 0 0 0 0 0\nendSpine 50 0 0\n1stHand 0\n");
        ASSERT_TRUE(scene) << mError;
        // The root is at the origin here, so the rest pose lacks the 50 of the other motion.
        EXPECT_THAT(GetPlace(*scene, "1stHand", 1), IsPlace(5, 10, 0)) << order;
        KOzaVector4 angles;
        for (int i = 0; i < 3; ++i)
            angles[order[i] - 'X'] = 20 + 10 * i;
        const std::string back(order.rbegin(), order.rend());
        // The turn by 50 degrees is about the bone's own X axis. The bone is first taken into its
        // own axes by undoing their turns in reverse order, then turned, then taken back. Unlike
        // in BVH files, the axis named first turns first.
        KOzaVector4 hand = Turn({5, 0, 0, 0}, back, -angles);
        hand = Turn(Turn(hand, "X", {50, 0, 0, 0}), order, angles);
        // The shoulder stands still and adds its 10 along Y.
        EXPECT_THAT(GetPlace(*scene, "1stHand", 2), IsPlace(hand[0], hand[1] + 10, hand[2])) << order;
    }
}

TEST_F(KOzaSkeletonFilesTest, LimitsLetBonesDoWhatTheyCan) {
    const auto withLimits = [](Options& options) { options.SetOption(Options::kImportLimits, kOptionOn); };
    // Each motion is read directly after its own skeleton. With both skeletons read first, both
    // motions would go to the figure that mSkeleton was left with.
    KOzaScene* free = Read("motion/samples/walk.asf");
    ASSERT_TRUE(free && Read(*free, "motion/samples/walk.amc")) << mError;
    KOzaScene* limited = Read("motion/samples/walk.asf", withLimits);
    ASSERT_TRUE(limited && Read(*limited, "motion/samples/walk.amc", withLimits)) << mError;
    EXPECT_TRUE(limited->GetRootNode()->FindChild("ltibia")->GetLimits().GetRotationLimitActive());
    // The limits are in force, yet they must not change what was recorded.
    EXPECT_LT(GetDistance(*free, *limited), 1e-5);
    // Exports have nodes do what their limits allow.
    ASSERT_TRUE(Write(*limited, mFolder / "again.bvh")) << mError;
    // Looks at the scene itself and not at the written file: after an export the figure must still
    // move as the one without limits.
    EXPECT_LT(GetDistance(*free, *limited), 1e-2);
}

TEST_F(KOzaSkeletonFilesTest, AcclaimUnitsCountBothWays) {
    const double half = std::acos(-1.0) / 2;
    const std::string quarter = std::to_string(half);
    // The bone's axes are turned by a quarter about Y, so its own Z axis lies along the scene's X
    // axis, and so does the bone. A quarter turn about that axis leaves the hand at 5, 10, 0,
    // provided that the angles of both files are read as radians.
    KOzaScene* scene = ReadDoll(MakeAsf("0 " + quarter + " 0 XYZ", " angle rad\n"),
                                "1\nroot 0 0 0 0 0 0\nendSpine 0 0 " + quarter + "\n1stHand 0\n");
    ASSERT_TRUE(scene) << mError;
    EXPECT_THAT(GetPlace(*scene, "1stHand", 1), IsPlace(5, 10, 0));
    ASSERT_TRUE(Write(*scene, mFolder / "again.amc")) << mError;
    // The unit of the skeleton is also that of the motion written for it.
    EXPECT_NE(mFolder.Read("again.amc").find(":RADIANS\n1\nroot  0 0 0 0 0 0\n"), std::string::npos);
    // A quarter turn in radians, with six significant digits.
    EXPECT_NE(mFolder.Read("again.amc").find(" 1.5708\n"), std::string::npos);
}

TEST_F(KOzaSkeletonFilesTest, EachMotionFindsItsSkeleton) {
    KOzaScene& scene = *mManager->CreateKOzaScene();
    mFolder.Write("doll.asf", MakeAsf());
    mFolder.Write("move.amc", kDollMotion);
    KObject* skeletons[2];
    KOzaNode* roots[2];
    // The same skeleton is read twice into one scene. Each read overwrites mSkeleton, so both are
    // kept to choose between the figures later.
    for (int i = 0; i < 2; ++i) {
        ASSERT_TRUE(Read(scene, mFolder / "doll.asf")) << mError;
        skeletons[i] = mSkeleton;
        roots[i] = scene.GetRootNode()->GetChild(i)->GetChild(0);
    }
    // Motions that find their figure must add no nodes, which is checked after both were read.
    const int nodeCount = mManager->GetKOzaNodeCount();
    // The later figure goes first, so that taking simply the first figure or the last one read
    // would fail. The second motion finds the name "move" in use and gets a number.
    for (int i : {1, 0}) {
        mSkeleton = skeletons[i];
        ASSERT_TRUE(Read(scene, mFolder / "move.amc")) << mError;
        EXPECT_STREQ(roots[i]->GetCurrentTakeNodeName(), i == 1 ? "move" : "move 1");
        // One take node is there from the start and one comes with the motion, so the motion of
        // the other figure has left none here.
        EXPECT_EQ(roots[i]->GetTakeNodeCount(), 2);
    }
    EXPECT_EQ(mManager->GetKOzaNodeCount(), nodeCount);

    // When its own figure is gone, a motion goes to the one that has the names, and else makes a new one.
    mManager->DestroyKOzaNode(scene.GetRootNode()->GetChild(0), true);
    ASSERT_TRUE(Read(scene, mFolder / "move.amc")) << mError;
    EXPECT_EQ(roots[1]->GetTakeNodeCount(), 3);
    mManager->DestroyKOzaNode(scene.GetRootNode()->GetChild(0), true);
    // Both figures are gone now, so this read has to build one from the skeleton alone.
    ASSERT_TRUE(Read(scene, mFolder / "move.amc")) << mError;
    EXPECT_THAT(GetPlace(scene, "1stHand", 2), IsPlace(-14, 50, 0));

    // Nor do exports need the figure that they were made of.
    KOzaNode* other = CreateNode("Other");
    // The new node enters the scene after the old figure has left, so the scene has a single root
    // when it is written.
    mManager->DestroyKOzaNode(scene.GetRootNode()->GetChild(0), true);
    scene.GetRootNode()->AddChild(other);
    ASSERT_TRUE(Write(scene, mFolder / "again.amc")) << mError;
    // The layout comes from mSkeleton, so the bone gets its line with zero angles although the
    // scene has no node for it.
    EXPECT_NE(mFolder.Read("again.amc").find("\nendSpine  0 0 0\n"), std::string::npos);
}

TEST_F(KOzaSkeletonFilesTest, AcclaimFramesStandByTheirNumbers) {
    // Number 101 is lacking, 102 comes twice, and the header's range goes far beyond what follows.
    const std::string frames = "100\nroot 1 0 0 0 0 0\n102\nroot 3 0 0 0 0 0\n102\nroot 9 0 0 0 0 0\n";
    KOzaScene* scene = ReadDoll(MakeAsf(), ":FRAME-RANGE 100-200\n:SAMPLES-PER-SECOND 50\n" + frames);
    ASSERT_TRUE(scene) << mError;
    // A frame's number times the period is its time: 100 / 50 is 2 seconds, without one being
    // subtracted.
    EXPECT_EQ(mFrames.GetStart().GetSecondDouble(), 2);
    EXPECT_THAT(GetPlace(*scene, "root", 1), IsPlace(1, 0, 0));
    // The third frame of the range is number 102. The first of the two with that number counts, so
    // X is 3 and not 9.
    EXPECT_THAT(GetPlace(*scene, "root", 3), IsPlace(3, 0, 0));
    // The take ends with the last frame that is there, not with the 200 of the header.
    EXPECT_EQ(scene->GetTakeInfo("move")->mLocalTimeSpan.GetStop(), mFrames.GetFramePeriod() * 102);
    // A pose is a motion too.
    scene = ReadDoll(MakeAsf(), "1\nroot 1 2 3 0 0 0\n");
    ASSERT_TRUE(scene) << mError;
    EXPECT_THAT(GetPlace(*scene, "root", 1), IsPlace(1, 2, 3));
}

// HTR.

TEST_F(KOzaSkeletonFilesTest, HtrFramesAreToldInTurnedBasePositions) {
    for (const std::string order : {"ZYX", "YXZ", "XZY", "ZXY", "YZX", "XYZ"}) {
        for (const std::string boneAxis : {"X", "Y", "Z"}) {
            SCOPED_TRACE(order + boneAxis);
            KOzaScene* scene = ReadText("arm.htr", MakeHtr(order, boneAxis));
            ASSERT_TRUE(scene) << mError;
            // The last axis of the order turns first.
            const std::string axes(order.rbegin(), order.rend());
            // The hand's base position is 300 millimetres along Y from the arm, which is 30 in the
            // scene. The axis of the bone lengths does not enter the expected place, whichever it
            // is.
            KOzaVector4 hand(0, 30, 0, 0);
            // The angles of the frame turn first and those of the base position after them. Then
            // the arm's base of 0 200 10 millimetres is added.
            hand =
                Turn(Turn(hand, axes, {-30, 80, 25, 0}), axes, {40, -50, 60, 0}) + KOzaVector4(0, 20, 1, 0);
            // The position in the frame adds to that of the base without being turned: 100 + 50
            // millimetres are 15 in the scene.
            hand = Turn(Turn(hand, axes, {5, 0, 70, 0}), axes, {10, 20, 30, 0}) + KOzaVector4(15, 90, 0, 0);
            EXPECT_THAT(GetPlace(*scene, "Hand", 2), IsPlace(hand[0], hand[1], hand[2]));
            for (const char* format : {"htr", "bvh", "amc"})
                EXPECT_LT(GetDistanceAfter(*scene, format), 1e-3) << format;
        }
    }
    // The base positions come back as they were.
    KOzaScene* scene = ReadText("arm.htr", MakeHtr());
    ASSERT_TRUE(Write(*scene, mFolder / "again.htr")) << mError;
    // Cuts out the section from its heading up to the next line that starts with a bracket, so the
    // two files can differ elsewhere.
    const auto getBase = [](const std::string& text) {
        const std::size_t start = text.find("[BasePosition]");
        return text.substr(start, text.find("\n[", start) - start);
    };
    EXPECT_EQ(getBase(mFolder.Read("again.htr")), getBase(MakeHtr()));
}

TEST_F(KOzaSkeletonFilesTest, HtrJointsKeepTheTurnsOfTheirBasePositionsOnRequest) {
    KOzaScene* scene = ReadText("arm.htr", MakeHtr());
    // The setting goes into a configuration file in the test's own folder. The directory is set
    // back before the assertion below, so that a failure can't leave the setting to other tests.
    KLib_SetConfigDirectory(mFolder.GetPath().c_str());
    KConfigFile("@Application.txt", false).Set("MotionImportHTR", "MinimizeRotationOffset", "No", nullptr);
    KOzaScene* turned = ReadText("arm.htr", MakeHtr());
    KLib_SetConfigDirectory("");
    ASSERT_TRUE(scene && turned) << mError;

    KOzaVector4 R;
    // By default the turns of the base positions do not show in the joint's rotation; with the
    // setting they are its default angles. Both figures must still stand in the same places.
    EXPECT_THAT(scene->GetRootNode()->FindChild("Hips")->GetDefaultR(R), IsPlace(0, 0, 0));
    EXPECT_THAT(turned->GetRootNode()->FindChild("Hips")->GetDefaultR(R), IsPlace(10, 20, 30));
    EXPECT_LT(GetDistance(*scene, *turned), 1e-4);
    EXPECT_LT(GetDistanceAfter(*turned, "htr"), 1e-3);
}

// All of them.

TEST_F(KOzaSkeletonFilesTest, RefusedFilesLeaveTheSceneAsItWas) {
    const std::string bvh =
        MakeBvh("3 Zrotation Xrotation Yrotation", "0 0 0 0 0 0 0 0 0\n0 0 0 0 0 0 0 0 0\n");
    ReadCutFiles("cut.bvh", bvh);
    ReadChangedFiles("cut.bvh", bvh, "Frames: 2", {"Frames: 0", "Frames: -1", "Frames: 2147483647"});
    // A call of its own with a single variant, so that mError holds the message for just this
    // file.
    ReadChangedFiles("cut.bvh", bvh, "Frames: 2", {"Frames: 3"});
    EXPECT_EQ(mError, "Only 2 of the 3 frames that the file promises can be read");
    // A negative count, more channels than are named, a count as large as an int can be, and three
    // promised channels of which one is named.
    for (const char* channels : {"-1", "7 Xposition", "2147483647", "3 Zrotation"}) {
        mFolder.Write("cut.bvh", MakeBvh(channels, "0 0 0 0 0 0 0 0 0\n"));
        EXPECT_FALSE(ReadIntoOldScene(mFolder / "cut.bvh")) << channels;
    }
    // The joint has the name of the root, so the two could not be told apart.
    mFolder.Write("cut.bvh", MakeBvh("0", "0 0 0 0 0 0\n", "0.04", "Hips"));
    EXPECT_FALSE(ReadIntoOldScene(mFolder / "cut.bvh"));

    const std::string htr = MakeHtr();
    ReadCutFiles("cut.htr", htr);
    ReadChangedFiles("cut.htr", htr, "NumSegments 3",
                     {"NumSegments 0", "NumSegments -1", "NumSegments 2147483647"});
    ReadChangedFiles("cut.htr", htr, "NumFrames 2", {"NumFrames 0", "NumFrames -1", "NumFrames 2147483647"});
    ReadChangedFiles("cut.htr", htr, "NumFrames 2", {"NumFrames 3"});
    EXPECT_EQ(mError, "Only 2 of the 3 frames that the file promises can be read");
    // 1e-320 is not zero, but its inverse exceeds the largest double, about 1.8e308.
    ReadChangedFiles("cut.htr", htr, "ScaleFactor 1.0",
                     {"ScaleFactor 0", "ScaleFactor 1e-320", "ScaleFactor nan"});
    ReadChangedFiles("cut.htr", htr, "DataFrameRate 50",
                     {"DataFrameRate 0", "DataFrameRate -1", "DataFrameRate 1e300"});
    // The first change gives the hips two motions and the hand none. The second makes the hips a
    // child of the hand, which hangs on them through the arm, so the hierarchy becomes a ring
    // without a root.
    for (const auto& [text, wrong] : {std::pair("[Hand]", "[Hips]"), std::pair("Hips\tGLOBAL", "Hips\tHand"),
                                      std::pair("Arm\tHips", "Arm\tARM")}) {
        mFolder.Write("cut.htr", std::string(htr).replace(htr.find(text), std::strlen(text), wrong));
        EXPECT_FALSE(ReadIntoOldScene(mFolder / "cut.htr")) << wrong;
    }

    const std::string asf = MakeAsf();
    ReadCutFiles("cut.asf", asf);
    // A bone below itself, seven degrees of freedom, no section for the root, and two bones of one
    // name.
    for (const auto& [text, wrong] :
         {std::pair("endSpine 1stHand", "1stHand 1stHand"), std::pair("rx ry rz", "rx ry rz rx ry rz rx"),
          std::pair(":root", ":skin"), std::pair("name 1stHand", "name endSpine")}) {
        mFolder.Write("cut.asf", std::string(asf).replace(asf.find(text), std::strlen(text), wrong));
        EXPECT_FALSE(ReadIntoOldScene(mFolder / "cut.asf")) << wrong;
    }
    // Leaves a valid skeleton in mSkeleton, so that the motions below are judged by their own
    // content. It also writes the move.amc that is read at the end.
    ASSERT_TRUE(ReadDoll(asf, kDollMotion));
    ReadCutFiles("cut.amc", kDollMotion);
    // The line that is replaced is the number of the second frame. Numbers at both ends of the int
    // range and such as no int can hold take its place.
    ReadChangedFiles("cut.amc", kDollMotion, "\n2\n",
                     {"\n2147483647\n", "\n-2147483648\n", "\n1e300\n", "\nnan\n"});
    // Even a valid motion is refused without a skeleton.
    mSkeleton = nullptr;
    EXPECT_FALSE(ReadIntoOldScene(mFolder / "move.amc"));
    EXPECT_EQ(mError, "An AMC file needs the skeleton of its ASF file");
}

TEST_F(KOzaSkeletonFilesTest, WhoeverListensMayDestroyTheFigure) {
    ASSERT_TRUE(ReadDoll(MakeAsf(), kDollMotion));
    mFolder.Write("arm.htr", MakeHtr());
    const struct {
        const char* Name;
        const char* Heard; ///< a joint that is there before; null for the scene's root
    } cases[] = {{"arm.htr", nullptr}, {"move.amc", nullptr}, {"move.amc", "endSpine"}};
    for (const auto& row : cases) {
        // Each round interrupts the read one step later than the round before. The loop ends with
        // the first read that is through before its step comes, so it needs no known number of
        // steps.
        bool hasHappened = true;
        for (int step = 0; hasHappened; ++step) {
            SCOPED_TRACE(std::string(row.Name) + ", " + std::to_string(step));
            KOzaScene& scene = *mManager->CreateKOzaScene();
            KOzaNode& root = *scene.GetRootNode();
            if (row.Heard) {
                // The skeleton is read before the interruption is set up, because the node to
                // listen to must exist by then.
                ASSERT_TRUE(Read(scene, mFolder / "doll.asf"));
            }
            const Interruption interruption(row.Heard ? *root.FindChild(row.Heard) : root, step, [&] {
                while (root.GetChildCount() > 0)
                    mManager->DestroyKOzaNode(root.GetChild(0), true);
            });
            // The read must count as a success even when its figure was destroyed halfway.
            EXPECT_TRUE(Read(scene, mFolder / row.Name)) << mError;
            hasHappened = interruption.HasHappened();
        }
    }
    // So may whoever shows how far an export is.
    static KOzaSdkManager* manager;
    // Static variables can be used in a lambda without being captured, so the progress callback
    // below needs no captures.
    static KOzaNode* figure;
    manager = mManager;
    KOzaScene* scene = Read(mFolder / "doll.asf");
    figure = scene->GetRootNode()->GetChild(0);
    EXPECT_TRUE(Write(*scene, mFolder / "again.asf", [](Options& options) {
        options.ProgressCallback = [](const char*, const char*, float) {
            manager->DestroyKOzaNode(figure, true);
        };
    })) << mError;
}

TEST_F(KOzaSkeletonFilesTest, WhatOutgrowsTheMemoryLeavesTheSceneAsItWas) {
    std::string frames, dance;
    // Numbers start with 1 because they are the frame numbers of the AMC file. The lines for the
    // hand are left out.
    for (int i = 1; i <= 20000; ++i) {
        frames += "0 0 0 0 0 0 1 2 3\n";
        dance += std::to_string(i) + "\nroot 0 0 0 0 0 0\nendSpine 1 2 3\n";
    }
    mFolder.Write("long.bvh", MakeBvh("3 Zrotation Xrotation Yrotation", frames));
    // The long motion needs the skeleton that this read leaves behind.
    ASSERT_TRUE(ReadDoll(MakeAsf(), kDollMotion));
    mFolder.Write("long.amc", dance);

    const LimitedMemory memory;
    for (const char* name : {"long.bvh", "long.amc"}) {
        for (const std::size_t megabytes : {3, 5}) {
            LimitedMemory::BytesLeft = megabytes << 20;
            EXPECT_FALSE(ReadIntoOldScene(mFolder / name)) << name << ", " << megabytes;
            EXPECT_EQ(mError, "Out of memory");
        }
        // Lifts the limit for the same file, which must then be read, before the next file sets a
        // limit again.
        LimitedMemory::BytesLeft = SIZE_MAX / 2;
        EXPECT_TRUE(ReadIntoOldScene(mFolder / name)) << mError;
    }
}

TEST_F(KOzaSkeletonFilesTest, AnOlderFileStaysUntilTheNewOneIsComplete) {
    KOzaScene* scene = ReadDoll(MakeAsf(), kDollMotion);
    ASSERT_TRUE(scene) << mError;
    for (const char* name : {"again.bvh", "again.htr", "again.asf", "again.amc"}) {
        WriteOnFullDisks(*scene, name);
        EXPECT_FALSE(Write(*scene, mFolder / "none/" + name));
        EXPECT_EQ(mError, "Cannot open file \"" + mFolder / "none/" + name + "\" for writing.");
    }
}

TEST_F(KOzaSkeletonFilesTest, FiguresThatWereWrittenWithTheirReferenceNodeReadBack) {
    for (const char* format : {"bvh", "htr"}) {
        const std::string path = mFolder / "again." + format;
        KOzaScene* scene = Read("motion/samples/walk1.bvh");
        // Each round writes what the round before has read, so a reference node added on every
        // trip would pile up and show.
        for (int round = 1; round <= 3; ++round) {
            SCOPED_TRACE(std::string(format) + ", " + std::to_string(round));
            ASSERT_TRUE(Write(*scene, path, [&](Options& options) {
                // The change of options is where the export can still be prepared: selecting the
                // reference node has it written together with the figure.
                scene->GetRootNode()->GetChild(0)->SetSelected(true, false);
                options.SetOption(Options::kTranslation, kOptionOn);
            })) << mError;
            scene = Read(path);
            ASSERT_TRUE(scene) << mError;
            EXPECT_THAT(GetPlace(*scene, "Toe_R", 8), IsPlace(-0.07, 0.33, -8.88));
        }
    }
}

TEST_F(KOzaSkeletonFilesTest, FilesThatLackNodesOrFramesAreNotWritten) {
    KOzaScene* scene = ReadDoll(MakeAsf(), kDollMotion);
    ASSERT_TRUE(scene) << mError;
    KOzaScene& emptyScene = *mManager->CreateKOzaScene();
    const auto withoutFrames = [](Options& options) { options.SetFrameCount(0); };
    const std::string noNodes = "No nodes are selected";
    // HTR and ASF files describe a figure even without motion, so they are complete with no
    // frames. The other formats must refuse that.
    const struct {
        const char* Format;
        std::string ErrorWithoutNodes;
        bool IsWholeWithoutFrames = false;
    } cases[] = {
        {"trc", noNodes},
        {"c3d", noNodes},
        {"aoa", noNodes},
        {"mcd", noNodes},
        {"vpm", noNodes},
        {"mov", noNodes},
        {"brd", noNodes},
        {"bvh", "Can not find root node."},
        {"amc", "Scene must have a single root node."},
        {"htr", "Can not find root node.", true},
        {"asf", "Scene must have a single root node.", true},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.Format);
        const std::string path = mFolder / "lacking." + row.Format;
        // With one frame, the empty scene can fail for its lack of nodes alone. It is set in each
        // round because reading a file back changes mFrames.
        mFrames.SetFrameCount(1);
        EXPECT_FALSE(Write(emptyScene, path));
        EXPECT_EQ(mError, row.ErrorWithoutNodes);
        EXPECT_EQ(Write(*scene, path, withoutFrames), row.IsWholeWithoutFrames);
        if (row.IsWholeWithoutFrames)
            EXPECT_TRUE(Read(path)) << mError;
        else
            EXPECT_EQ(mError, "The options have no frames");
    }
}

TEST_F(KOzaSkeletonFilesTest, NamesThatNoReaderCanTellApartAreRefused) {
    // A space ends a name in all three formats, and "Chest" is also the name of the parent. "#"
    // starts a comment in ASF and HTR files, and "root" is what ASF calls the figure's root. A
    // prefix before a colon does no harm.
    const struct {
        const char* Name;
        const char* Formats; ///< those that refuse it
    } cases[] = {{"Left Arm", "asf bvh htr"}, {"Chest", "asf bvh htr"}, {"Arm(L)", "asf"}, {"root", "asf"},
                 {"#Arm", "asf htr"},         {"Anna:Arm", ""}};
    for (const auto& row : cases) {
        KOzaScene& scene = *mManager->CreateKOzaScene();
        KOzaNode* hips = CreateNode("Hips", scene.GetRootNode());
        KOzaNode* arm = CreateNode(row.Name, CreateNode("Chest", hips));
        CreateNode("Hand", arm);
        mFrames.SetFrameCount(1);
        // Writing must succeed exactly when the format is not in the list: strstr then answers
        // null, which the negation turns into true.
        for (const std::string format : {"asf", "bvh", "htr"})
            EXPECT_EQ(Write(scene, mFolder / "names." + format), !std::strstr(row.Formats, format.c_str()))
                << row.Name << ", " << format << ": " << mError;
    }
}

} // namespace
} // namespace ozaplugins_200602
