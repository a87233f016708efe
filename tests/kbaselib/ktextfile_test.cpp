/*
 * Tests a line-based token reader that skips comments and empty lines, reads words and scaled
 * numbers, reports problems with their line and prints indented text. The fixture writes each
 * input to a scratch directory and opens it. Opening already moves to the first line with content,
 * so delimiters must be changed before it.
 */
#include "kbaselib/ktextfile.h"

#include "tests/kbaselib/limitedmemory.h"
#include "tests/kbaselib/scratchdirectory.h"

#include <cmath>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr char kDelimiters[] = " \t\r\n";

class KTextFileTest : public testing::Test {
protected:
    void Open(const std::string& text) {
        mScratch.Write("text", text);
        ASSERT_TRUE(mFile.Open((mScratch / "text").c_str(), "rb"));
    }

    // Declared before the file, so the directory is removed only after the file object is gone.
    ScratchDirectory mScratch;
    KTextFile mFile{"AMC", kDelimiters, "#", false, true};
};

} // namespace

TEST_F(KTextFileTest, StopsAtLinesWithContent) {
    Open("\xEF\xBB\xBF# comment\n\n  FRAME 12\r\n" + std::string(25000, 'x') + "\n   # comment\nlast");
    KToken table[] = {{"FRAMES"}, {"frame"}, {""}};
    KString text;
    int number = 0;

    EXPECT_EQ(mFile.GetLineNumber(), 3);
    EXPECT_TRUE(mFile.AreLinesSkipped());
    // Check only looks, while Handle consumes the word and counts the hit, so 12 comes next. FRAME
    // matches "frame" regardless of case, but not the longer "FRAMES".
    EXPECT_EQ(mFile.Check(table), 1);
    EXPECT_EQ(mFile.Handle(table), 1);
    EXPECT_EQ(table[1].mHitCount, 1);
    EXPECT_TRUE(mFile.GetInteger(number));
    EXPECT_EQ(number, 12);
    EXPECT_FALSE(mFile.GetString(text));

    EXPECT_TRUE(mFile.NextLine());
    EXPECT_FALSE(mFile.AreLinesSkipped());
    EXPECT_TRUE(mFile.GetString(text));
    EXPECT_EQ(text.GetLen(), 25000);

    EXPECT_TRUE(mFile.NextLine());
    EXPECT_EQ(mFile.GetLineNumber(), 6);
    EXPECT_TRUE(mFile.GetString(text));
    EXPECT_STREQ(text, "last");
    EXPECT_FALSE(mFile.NextLine());
    EXPECT_TRUE(mFile.IsAtEnd());

    EXPECT_TRUE(mFile.FirstLine());
    EXPECT_FALSE(mFile.IsAtEnd());
    EXPECT_EQ(mFile.Check(table), 1);
}

// Lengths around the buffer's size, with and without a line end.
TEST_F(KTextFileTest, ReadsLinesThatFillTheBuffer) {
    for (const int length : {10238, 10239, 10240, 20479, 20480}) {
        for (const char* lineEnd : {"", "\n"}) {
            SCOPED_TRACE(length);
            Open("first\n" + std::string(length, 'x') + lineEnd);
            KString text;
            EXPECT_TRUE(mFile.NextLine());
            EXPECT_TRUE(mFile.GetString(text));
            EXPECT_EQ(text.GetLen(), length);
            // A final line end closes the last line and does not open an empty one.
            EXPECT_FALSE(mFile.NextLine());
        }
    }
}

TEST_F(KTextFileTest, WhoeverAsksHearsOfMissingMemory) {
    const LimitedMemory memory;
    ASSERT_TRUE(OzaSdkHoldReserve());
    // The reserve has to be held before the memory runs out. Open still asserts success, so the
    // shortage is told by the flag.
    LimitedMemory::BytesLeft = 0;
    Open("line");
    EXPECT_TRUE(OzaSdkIsMemoryLow());
}

TEST_F(KTextFileTest, ReadsNumbersOrDoesNotMove) {
    double values[3] = {};
    int number = 5;
    char c = 0;

    Open("2.5 x 1 -2e1 3 inf -3 1 x -inf");
    EXPECT_TRUE(mFile.GetDouble(values[0], 10));
    EXPECT_EQ(values[0], 25);
    EXPECT_FALSE(mFile.GetDouble(values[0], 10));
    EXPECT_FALSE(mFile.GetInteger(number));
    EXPECT_EQ(number, 5);
    EXPECT_TRUE(mFile.GetChar(c));
    EXPECT_EQ(c, 'x');

    // A vector takes three numbers, each scaled: 1 -2e1 3 becomes 2, -40, 6.
    EXPECT_TRUE(mFile.GetVector(values, 2));
    EXPECT_EQ(values[1], -40);
    EXPECT_TRUE(mFile.GetPair(values, 2));
    EXPECT_EQ(values[0], INFINITY);
    EXPECT_EQ(values[1], -6);

    // The 1 is followed by x, so both calls fail and must leave the 1 to be read.
    EXPECT_FALSE(mFile.GetPair(values, 2));
    EXPECT_FALSE(mFile.GetVector(values, 2));
    EXPECT_TRUE(mFile.GetInteger(number));
    EXPECT_EQ(number, 1);

    char word[2];
    EXPECT_TRUE(mFile.GetString(word, 1));
    EXPECT_STREQ(word, "x");
    EXPECT_TRUE(mFile.GetDouble(values[0], -1));
    // A factor of -1 does not turn the sign of an infinity.
    EXPECT_EQ(values[0], -INFINITY);
    EXPECT_FALSE(mFile.PeakChar(c));
}

TEST_F(KTextFileTest, ReturnsEmptyLinesWhenLineEndsAreContent) {
    mFile.SetDel(" \t");
    Open("\nnext");
    char c;
    EXPECT_EQ(mFile.GetLineNumber(), 1);
    EXPECT_FALSE(mFile.IsAtEnd());
    EXPECT_FALSE(mFile.PeakChar(c));
}

static std::string sReported;

TEST_F(KTextFileTest, ReportsWhereItStands) {
    Open("\nline");
    EXPECT_TRUE(mFile.Error("nobody listens"));

    const auto record = [](const char* message) { sReported = message; };
    mFile.SetErrorCallback(record);
    mFile.SetWarningCallback(record);
    EXPECT_TRUE(mFile.Error("no %s", "root"));
    EXPECT_EQ(sReported, "AMC read error (line 2): no root");
    EXPECT_FALSE(mFile.Warning("%s", std::string(3000, 'w').c_str()));
    // The whole message, prefix included, is cut to 1023 characters.
    EXPECT_EQ(sReported.size(), 1023u);
    EXPECT_EQ(sReported.find("AMC read warning (line 2): www"), 0u);
}

TEST_F(KTextFileTest, PrintsIndentedText) {
    ASSERT_TRUE(mFile.Open((mScratch / "out").c_str(), "w"));
    // The result counts the two characters of the text, not the four spaces of indentation, two
    // for each level.
    EXPECT_EQ(mFile.Print(2, "%d\n", 5), 2);
    EXPECT_EQ(mFile.Print(0, "%g\n", 0.5), 4);
    EXPECT_TRUE(mFile.Close());
    EXPECT_FALSE(mFile.Close());
    EXPECT_EQ(mScratch.Read("out"), "    5\n0.5\n");

    // Writing to /dev/full fails for lack of space, but buffered text may meet that only on
    // closing, so Close must report it.
    ASSERT_TRUE(mFile.Open("/dev/full", "w"));
    mFile.Print(0, "lost");
    EXPECT_FALSE(mFile.Close());
}
