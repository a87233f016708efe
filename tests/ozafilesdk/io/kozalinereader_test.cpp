/*
 * Reads generated files back line by line and compares text, length, number and line end with what
 * was written. Next moves forward, GetPlace remembers the position before a line, and GoTo returns
 * there, so that lines can be read again in any order. One reader serves several files in turn,
 * and as Next answers null both at the end and on failure, HasFailed has to tell the two apart.
 */
#include "ozafilesdk/io/kozalinereader.h"

#include "tests/kbaselib/limitedmemory.h"
#include "tests/kbaselib/scratchdirectory.h"

#include <random>
#include <vector>

namespace ozaplugins_200602 {
namespace {

TEST(KOzaLineReaderTest, ReadsLinesOfAnyLengthWithAnyEnd) {
    struct Line {
        std::string Text;
        std::string End;
    };
    const ScratchDirectory folder;
    // The fixed seed gives the same file in each run, so a failure can be repeated.
    std::mt19937 random(1);
    const char* const ends[] = {"\n", "\r\n", "\r"};
    for (const bool isEnded : {true, false}) {
        std::vector<Line> lines;
        // The second round begins with a UTF-8 byte order mark, which must not show up in the
        // first line, and its last line has no end.
        std::string content = isEnded ? "" : "\xEF\xBB\xBF";
        for (int i = 0; i < 3000; ++i) {
            // A few lines do not fit any block.
            const int length = i % 1000 == 500 ? 700000 : static_cast<int>(random() % 500);
            lines.push_back({std::string(length, static_cast<char>('a' + i % 26)), ends[random() % 3]});
            // A lone CR before an empty line with LF would be one end.
            if (i > 0 && length == 0 && lines[i - 1].End == "\r")
                lines.back().End = "\r";
        }
        lines.back() = {"last", isEnded ? "\n" : ""};
        for (const Line& line : lines)
            content += line.Text + line.End;
        folder.Write("lines", content);

        KOzaLineReader reader;
        ASSERT_TRUE(reader.Open((folder / "lines").c_str()));
        std::vector<KOzaLineReader::Place> places;
        const auto expectLine = [&](std::size_t index) {
            const char* text = reader.Next();
            ASSERT_NE(text, nullptr) << index;
            EXPECT_EQ(text, lines[index].Text);
            EXPECT_EQ(reader.GetLength(), static_cast<int>(lines[index].Text.size()));
            EXPECT_EQ(reader.GetNumber(), static_cast<int>(index) + 1);
            EXPECT_EQ(reader.HasLineEnd(), !lines[index].End.empty());
        };
        for (std::size_t i = 0; i < lines.size(); ++i) {
            // The place is taken before the line is read, so going to places[i] makes line i the
            // next one.
            places.push_back(reader.GetPlace());
            expectLine(i);
            // What was read too many is given back.
            if (i % 7 == 0) {
                // Goes back up to two lines: at i = 7 it reads 5, 6 and 7 again, which leaves the
                // reader where the outer loop expects it.
                reader.GoTo(places[i - std::min<std::size_t>(i, 2)]);
                for (std::size_t again = i - std::min<std::size_t>(i, 2); again <= i; ++again)
                    expectLine(again);
            }
        }
        EXPECT_EQ(reader.Next(), nullptr);
        EXPECT_FALSE(reader.HasFailed());
        // The reader has reached the end by now and must still be able to jump back.
        for (int i = 0; i < 200; ++i) {
            const std::size_t index = random() % lines.size();
            reader.GoTo(places[index]);
            expectLine(index);
        }
    }
}

TEST(KOzaLineReaderTest, OpensOneRegularFileAfterTheOther) {
    const ScratchDirectory folder;
    folder.Write("first", "first");
    folder.Write("second", "");
    KOzaLineReader reader;
    // A folder and a device are refused, and the reader remains usable afterwards.
    EXPECT_FALSE(reader.Open(folder.GetPath().c_str()));
    EXPECT_FALSE(reader.Open("/dev/zero"));
    ASSERT_TRUE(reader.Open((folder / "first").c_str()));
    EXPECT_STREQ(reader.Next(), "first");
    ASSERT_TRUE(reader.Open((folder / "second").c_str()));
    EXPECT_EQ(reader.Next(), nullptr);
    EXPECT_FALSE(reader.HasFailed());
}

TEST(KOzaLineReaderTest, TellsWhoeverAsksOfMissingMemory) {
    const ScratchDirectory folder;
    folder.Write("lines", "first");
    KOzaLineReader reader;
    ASSERT_TRUE(reader.Open((folder / "lines").c_str()));
    const LimitedMemory memory;
    // The reserve has to be obtained while there is still memory to be had.
    ASSERT_TRUE(OzaSdkHoldReserve());
    LimitedMemory::BytesLeft = 0;
    EXPECT_EQ(reader.Next(), nullptr);
    EXPECT_TRUE(reader.HasFailed());
    EXPECT_TRUE(OzaSdkIsMemoryLow());
}

} // namespace
} // namespace ozaplugins_200602
