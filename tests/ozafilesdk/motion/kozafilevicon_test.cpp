/*
 * Writes small C3D files with KOzaFileVicon, changes single bytes or adds parameters, and reads
 * the result into a scene. The helpers keep the data section at its place, since the header tells
 * where it begins. Thereby each test changes one fact, such as the unit, an axis or the frame
 * count, and leaves the rest as written. Other tests compare the bytes themselves, read samples
 * with the number formats of three processors, and damage files to see that the old scene stays.
 */
#include "ozafilesdk/motion/kozafilevicon.h"

#include "ozafilesdk/scene/kozascene.h"
#include "tests/ozafilesdk/motion/motionfixture.h"
#include "tests/ozafilesdk/storedtext.h"

#include <algorithm>
#include <iomanip>
#include <sstream>

namespace ozaplugins_200602 {
namespace {

using Options = KStreamOptionsMotion;

class KOzaFileViconTest : public MotionTest {
protected:
    /// Writes markers that stand at these places, and move by a centimetre along X with each frame.
    std::string Make(const KSdkVector<KString>& names, const KSdkVector<KOzaVector4>& places,
                     int frameCount = 2, double scaleFactor = -1.0, double start = 0.0, double rate = 100.0) {
        // A negative scale factor writes real numbers and a positive one integers. The calls have
        // to keep this order: header, names, frames, and Close before the bytes are read back.
        KOzaFileVicon file;
        // The count comes from the names, and as many samples are read from places, so places must
        // not be shorter.
        const auto count = static_cast<int>(names.size());
        KTime startTime;
        startTime.SetSecondDouble(start);
        EXPECT_TRUE(file.Open((mFolder / "made.c3d").c_str(), "wb"));
        file.PrintHeader(count, startTime, frameCount, rate, scaleFactor);
        file.PrintAnimationHeader(names);
        for (int frame = 0; frame < frameCount; ++frame) {
            // A fresh copy for each frame, so the shift along X is the frame number and does not
            // add up. The fourth number of a place is 1 for a hidden marker.
            KSdkVector<KOzaVector4> samples = places;
            for (KOzaVector4& sample : samples)
                sample[0] += frame;
            // Frame numbers in the file begin with 1.
            file.PrintAnimationFrame(samples.data(), count, KTime(), frame + 1);
        }
        EXPECT_TRUE(file.Close());
        return mFolder.Read("made.c3d");
    }

    KOzaScene* ReadBytes(const std::string& bytes) { return ReadText("read.c3d", bytes); }
};

/// Each text in its place, which has as many characters.
std::string Replace(std::string bytes, const std::string& text, const std::string& replacement) {
    // The first match is overwritten and nothing behind it moves. If the text is absent, the
    // expectation reports it and replace then throws, as the place is out of range.
    const std::size_t place = bytes.find(text);
    EXPECT_NE(place, std::string::npos) << text;
    return bytes.replace(place, replacement.size(), replacement);
}

/// A record in front of all others. The zeros behind them make room.
std::string AddRecord(std::string file, const std::string& record) {
    // Byte 16 holds the block where the data begins, counted from 1, so block 2 lies at one block
    // size. The cast keeps numbers above 127 from turning negative.
    const std::size_t data = (static_cast<unsigned char>(file[16]) - 1) * kViconBlockSize;
    // The record goes behind the header block and the four bytes that open the parameters. As many
    // bytes are then erased at the old start of the data, where the last zeros of the parameters
    // now lie, so the data is back in place. There have to be at least that many zeros.
    return file.insert(kViconBlockSize + 4, record).erase(data, record.size());
}

/// A parameter with 16-bit integers.
std::string MakeIntegers(const std::string& name, int group, std::initializer_list<int> values) {
    // A record begins with the length of its name and the number of its group.
    std::string record{static_cast<char>(name.size()), static_cast<char>(group)};
    record += name;
    // The first word is the distance to the next record, counted from itself: 2 bytes for the
    // word, 3 for type, dimension count and dimension, 2 for each value and 1 for the description.
    // Three values give 12. The second word puts type 2 and one dimension into two bytes, low byte
    // first.
    for (const int value : {6 + 2 * static_cast<int>(values.size()), 0x0102})
        record += {static_cast<char>(value), static_cast<char>(value >> 8)};
    record += static_cast<char>(values.size());
    for (const int value : values)
        record += {static_cast<char>(value), static_cast<char>(value >> 8)};
    // The zero is the length of an empty description.
    return record + '\0';
}

/// Rows of 16 bytes behind their places, as numbers and as letters, without those that hold only zeros.
std::string Dump(const std::string& bytes) {
    std::ostringstream text;
    text << std::hex << std::uppercase << std::setfill('0');
    for (std::size_t place = 0; place < bytes.size(); place += 16) {
        std::string row = bytes.substr(place, 16);
        // Rows that are left out show as gaps in the places, so the dump still tells where
        // everything lies.
        if (row.find_first_not_of('\0') == std::string::npos)
            continue;
        text << std::setw(4) << place << ' ';
        for (char& byte : row) {
            text << ' ' << std::setw(2) << int(static_cast<unsigned char>(byte));
            // The byte is replaced after its number has been written, so that the row can serve as
            // the column of letters.
            byte = byte >= ' ' && byte <= '~' ? byte : '.';
        }
        text << "  " << row << '\n';
    }
    return text.str();
}

TEST_F(KOzaFileViconTest, FilesHoldWhatOtherProgramsExpect) {
    // Both files have the same markers and differ in the number format alone.
    for (const bool isReal : {true, false})
        ExpectStored(Dump(Make({"Hip", "Knee"}, {{1, 2, 4, 0}, {8, 16, 32, 1}}, 3, isReal ? -1 : 1, 0.5)),
                     isReal ? "written/reals.c3d.txt" : "written/integers.c3d.txt");
}

TEST_F(KOzaFileViconTest, ReadsTheNumbersOfAllProcessors) {
    // The same values are expected from all three samples, so a wrong byte order or float format
    // shows at once.
    for (const char* name : {"pc_int", "dec_real", "sgi_int"}) {
        SCOPED_TRACE(name);
        KOzaScene* scene = Read(std::string("motion/samples/") + name + ".c3d");
        ASSERT_TRUE(scene) << mError;
        EXPECT_EQ(scene->GetRootNode()->GetChild(0)->GetChildCount(), 36);
        EXPECT_EQ(mFrames.GetFrameCount(), 2);
        EXPECT_EQ(mFrames.GetFrameRate(), 50);
        EXPECT_THAT(GetPlace(*scene, "RSK1", 1), IsPlace(25.98, 42.40, -40.66));
        KOzaNode* marker = scene->GetRootNode()->FindChild("RSK1");
        EXPECT_EQ(marker->GetCurrentTakeNode()->GetOcclusion()->KeyGetValue(0), 0);
    }
}

TEST_F(KOzaFileViconTest, WritesTheNumbersOfDec) {
    KViconOutput output;
    // The last three have to become four zero bytes each: zero, negative zero, and a number too
    // small for the format. A sign without an exponent would not be a number there.
    for (const float number : {1.0f, -1.0f, 30.0f, 0.0f, -0.0f, 1e-39f})
        output.PutFloat(number);
    const std::string bytes(output.GetBytes().begin(), output.GetBytes().end());
    // DEC floats have an exponent greater by 2 and the high word first. 1.0 is 3F800000 in IEEE
    // form, becomes 40800000, and is written as 80 40 00 00. The lengths are given because the
    // texts contain zeros.
    EXPECT_EQ(bytes, std::string("\x80\x40\0\0\x80\xC0\0\0\xF0\x42\0\0", 12) + std::string(12, '\0'));
    KByteCursor cursor(bytes.data(), bytes.size(), false);
    for (const float number : {1.0f, -1.0f, 30.0f, 0.0f})
        EXPECT_EQ(ReadViconFloat(cursor, eViconDec), number);
}

TEST_F(KOzaFileViconTest, FiguresStandUprightAndAreNotMirrored) {
    // In the file, each marker lies a metre along one axis.
    const std::string file = Make({"X", "Y", "Z"}, {{-100, 0, 0, 0}, {0, 0, 100, 0}, {0, 100, 0, 0}}, 1);
    const char* names[] = {"X", "Y", "Z"};
    // Of the 36 pairs, 12 name the same axis twice and are skipped, which leaves 24.
    for (const char* right : {"+X", "-X", "+Y", "-Y", "+Z", "-Z"}) {
        for (const char* up : {"+X", "-X", "+Y", "-Y", "+Z", "-Z"}) {
            if (right[1] == up[1])
                continue;
            SCOPED_TRACE(std::string(right) + up);
            // Behind each name stand its size, the type, and one dimension.
            std::string turned = Replace(file, std::string("X_SCREEN\x08\0\xFF\1\2+X", 15),
                                         std::string("X_SCREEN\x08\0\xFF\1\2", 13) + right);
            turned = Replace(turned, std::string("Y_SCREEN\x08\0\xFF\1\2+Z", 15),
                             std::string("Y_SCREEN\x08\0\xFF\1\2", 13) + up);
            KOzaScene* scene = ReadBytes(turned);
            ASSERT_TRUE(scene) << mError;
            // The marker on the upward axis is expected at the top for either sign. The sign of
            // the other axis decides on which side its marker lies.
            EXPECT_THAT(GetPlace(*scene, std::string(1, up[1]).c_str(), 1), IsPlace(0, 100, 0));
            EXPECT_THAT(GetPlace(*scene, std::string(1, right[1]).c_str(), 1),
                        IsPlace(right[0] == '-' ? 100 : -100, 0, 0));
            KOzaVector4 axes[3];
            for (int i = 0; i < 3; ++i)
                axes[i] = GetPlace(*scene, names[i], 1);
            // The determinant of the three places is 100 cubed for a turned figure, and the same
            // number with a minus for a mirrored one.
            const double volume = axes[0][0] * (axes[1][1] * axes[2][2] - axes[1][2] * axes[2][1]) -
                                  axes[0][1] * (axes[1][0] * axes[2][2] - axes[1][2] * axes[2][0]) +
                                  axes[0][2] * (axes[1][0] * axes[2][1] - axes[1][1] * axes[2][0]);
            EXPECT_NEAR(volume, 1e6, 1);
        }
    }
}

TEST_F(KOzaFileViconTest, UnitsAndNamesAreThoseOfThePoints) {
    const std::string file =
        Make({"Anna:Hip", "Ben:Hip", "Élan"}, {{1, 2, 3, 0}, {4, 5, 6, 0}, {7, 8, 9, 1}});
    // Units have four characters each, filled up with blanks, to fit the place of "mm  ". The
    // numbers in the file stay, so the factor is the unit in millimetres. An unknown unit counts
    // as millimetres.
    const struct {
        const char* Units;
        double Factor;
    } units[] = {{"mm  ", 1}, {"cm  ", 10}, {"M   ", 1000}, {"inch", 25.4}, {"feet", 304.8}, {"?   ", 1}};
    for (const auto& row : units) {
        KOzaScene* scene = ReadBytes(Replace(file, "mm  ", row.Units));
        ASSERT_TRUE(scene) << mError;
        // Two prefixes stand before the same name here, so they are kept, with an underscore in
        // place of the colon.
        EXPECT_THAT(GetPlace(*scene, "Anna_Hip", 1), IsPlace(row.Factor, 2 * row.Factor, 3 * row.Factor));
        EXPECT_TRUE(scene->GetRootNode()->FindChild("Élan"));
    }

    // Prefixes that tell nothing apart go, unless the file says that it uses them.
    const std::string other =
        Make({"Anna:Hip", "Anna:Knee", " "}, {{1, 2, 3, 0}, {4, 5, 6, 0}, {7, 8, 9, 1}});
    KOzaScene* scene = ReadBytes(other);
    // Both prefixes are "Anna", so they go. The third name is blank and becomes the index of the
    // marker in four digits, counted from 0.
    EXPECT_TRUE(scene->GetRootNode()->FindChild("Knee"));
    EXPECT_TRUE(scene->GetRootNode()->FindChild("0002"));
    scene = ReadBytes(AddRecord(other, MakeIntegers("USES_PREFIXES", 1, {1})));
    EXPECT_TRUE(scene->GetRootNode()->FindChild("Anna_Knee"));
}

TEST_F(KOzaFileViconTest, LongFilesKeepAllNamesAndFrames) {
    KSdkVector<KString> names;
    KSdkVector<KOzaVector4> places;
    // A dimension of a parameter is a single byte, so 600 names cannot stand in one list.
    for (int i = 0; i < 600; ++i) {
        names.push_back(KString("Marker_") + i);
        places.push_back({double(i), 0, 0, 0});
    }
    names[599] = KString('x', 300);
    KOzaScene* scene = ReadBytes(Make(names, places));
    ASSERT_TRUE(scene) << mError;
    EXPECT_THAT(GetPlace(*scene, "Marker_300", 2), IsPlace(301, 0, 0));
    // Of the 300 characters, 254 are kept.
    EXPECT_TRUE(scene->GetRootNode()->FindChild(KString('x', 254)));
    EXPECT_EQ(FindDifferencesAfter(*scene, "again.c3d"), "");

    // 70,000 frames are more than a 16-bit number can count.
    const std::string file = Make({"Foot"}, {{0, 1, 2, 0}}, 70000, -1.0, 0.5, 500.0);
    scene = ReadBytes(file);
    ASSERT_TRUE(scene) << mError;
    EXPECT_EQ(mFrames.GetFrameCount(), 70000);
    EXPECT_EQ(mFrames.GetStart().GetSecondDouble(), 0.5);
    EXPECT_THAT(GetPlace(*scene, "Foot", 70000), IsPlace(69999, 1, 2));

    // Other programs tell the first and the last frame, in two words each, the low one first.
    std::string trial = Replace(file, "LONG_FRAMES", "SOME_FRAMES");
    // With LONG_FRAMES renamed, the count has to come from these two: 1 + 0 * 65536 is frame 1,
    // and 4464 + 1 * 65536 is frame 70,000. The group follows its parameters, with -2 for group 2,
    // so the reader must not expect it first.
    trial = AddRecord(trial, MakeIntegers("ACTUAL_START_FIELD", 2, {1, 0}) +
                                 MakeIntegers("ACTUAL_END_FIELD", 2, {70000 - 65536, 1}) +
                                 std::string("\5\xFETRIAL\3\0\0", 10));
    ASSERT_TRUE(ReadBytes(trial)) << mError;
    EXPECT_EQ(mFrames.GetFrameCount(), 70000);

    // Numbers that do not fit begin with 0, and no frames are none.
    ASSERT_TRUE(ReadBytes(Make({"Foot"}, {{0, 1, 2, 0}}, 10, -1.0, 1000.0))) << mError;
    EXPECT_EQ(mFrames.GetStart(), KTime());
    EXPECT_EQ(mFrames.GetFrameCount(), 10);
    ASSERT_TRUE(ReadBytes(Make({"Foot"}, {{0, 1, 2, 0}}, 0))) << mError;
    EXPECT_EQ(mFrames.GetFrameCount(), 0);
}

TEST_F(KOzaFileViconTest, IntegersKeepTheirStepAndHideWhatTheyCannotHold) {
    const std::string file =
        Make({"Near", "Far", "Hidden"}, {{1, -2, 3, 0}, {0, 480, 0, 0}, {4, 5, 6, 1}}, 2, 1.0);
    KOzaScene* scene = ReadBytes(file);
    ASSERT_TRUE(scene) << mError;
    const KOzaVector4 near = GetPlace(*scene, "Near", 1);
    // The tolerance is one step of the integers. 32767 such steps reach about 475, so 480 in "Far"
    // does not fit and the marker is hidden.
    EXPECT_NEAR(near[0], 1, 0.0145);
    EXPECT_NEAR(near[1], -2, 0.0145);
    const auto isHidden = [&](const char* name) {
        return scene->GetRootNode()->FindChild(name)->GetCurrentTakeNode()->GetOcclusion()->KeyGetValue(1) ==
               1;
    };
    EXPECT_FALSE(isHidden("Near"));
    EXPECT_TRUE(isHidden("Far"));
    EXPECT_TRUE(isHidden("Hidden"));

    // However often they are written.
    const auto asIntegers = [](Options& options) {
        options.SetOption(Options::kExportC3DRealFormat, kOptionOff);
    };
    // Integers are written again from what was read, and the small tolerance shows that the places
    // do not drift by a step.
    EXPECT_EQ(FindDifferencesAfter(*scene, "again.c3d", 1e-4, asIntegers), "");
}

TEST_F(KOzaFileViconTest, ATimeCodeMovesTheStart) {
    const std::string file = Make({"Foot"}, {{0, 1, 2, 0}}, 10, -1.0, 2.0);
    ASSERT_TRUE(ReadBytes(AddRecord(file, MakeIntegers("TIMECODES", 3, {1, 2, 3, 0})))) << mError;
    // 1 hour, 2 minutes and 3 seconds are 3,723 seconds, and the start of 2 seconds in the file is
    // added. With three numbers in place of four, the time code is ignored and the start stays 2.
    EXPECT_DOUBLE_EQ(mFrames.GetStart().GetSecondDouble(), 3725);
    ASSERT_TRUE(ReadBytes(AddRecord(file, MakeIntegers("TIMECODES", 3, {1, 2, 3})))) << mError;
    EXPECT_EQ(mFrames.GetStart().GetSecondDouble(), 2);
}

TEST_F(KOzaFileViconTest, DamagedFilesLeaveTheSceneAsItWas) {
    const std::string file = Make({"Left", "Right"}, {{1, 2, 3, 0}, {4, 5, 6, 0}});
    ReadCutFiles("cut.c3d", file, kViconBlockSize - 1);

    // Every byte that is read of the header and the parameters.
    const std::size_t end = file.find("DESCRIPTIONS") + 20;
    // After byte 23 the loop jumps to the parameters, so the rest of the header block is left out.
    // It stops at the first byte that fails, and the trace names it.
    for (std::size_t i = 0; i < end && !HasFailure(); i = i == 23 ? kViconBlockSize : i + 1) {
        SCOPED_TRACE(i);
        for (const char value : {'\0', '\xFF'}) {
            // Each trial starts from the whole file, so just one byte is wrong at a time.
            std::string damaged = file;
            damaged[i] = value;
            mFolder.Write("damaged.c3d", damaged);
            ReadIntoOldScene(mFolder / "damaged.c3d");
        }
    }
}

TEST_F(KOzaFileViconTest, AnOlderFileStaysUntilTheNewOneIsComplete) {
    KOzaScene* scene = ReadBytes(Make({"Left", "Right"}, {{1, 2, 3, 0}, {4, 5, 6, 1}}));
    ASSERT_TRUE(scene) << mError;
    WriteOnFullDisks(*scene, "again.c3d");
}

} // namespace
} // namespace ozaplugins_200602
