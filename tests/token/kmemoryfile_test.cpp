/*
 * Checks that a KMemoryFile reads and writes within a buffer supplied by the caller and never
 * leaves it. It opens only with a buffer, not with a file name. Lines and numbers are read from
 * the same position, one after the other.
 */
#include "token/kmemoryfile.h"

#include <gtest/gtest.h>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

TEST(MemoryFile, StaysInsideTheBuffer) {
    char buffer[100] = {};
    KMemoryFile file;
    EXPECT_FALSE(file.Open(nullptr, 10));
    EXPECT_FALSE(file.Open("name", "rb"));
    ASSERT_TRUE(file.Open(buffer, sizeof(buffer)));

    const struct {
        kSeekPos Origin;
        long Offset, Expected;
    } moves[] = {{kSeekEnd, 10, 90}, {kSeekEnd, -13, 100}, {kSeekCurrent, -500, 0}, {kSeekBeginning, 95, 95}};
    for (const auto& move : moves) {
        file.Seek(move.Origin, move.Offset);
        EXPECT_EQ(file.GetPosition(), move.Expected);
    }
    // Unlike Seek, SetPosition ignores a position outside the buffer.
    file.SetPosition(-1);
    file.SetPosition(101);
    EXPECT_EQ(file.GetPosition(), 95);

    EXPECT_EQ(file.Write("0123456789", 10), 5u);
    EXPECT_TRUE(file.EndOfFile());
    file.SetPosition(97);
    char target[10];
    // With true, a read that cannot be complete takes nothing and does not move. Without it, the
    // three bytes left are delivered.
    EXPECT_EQ(file.Read(target, 4, true), 0u);
    EXPECT_EQ(file.GetPosition(), 97);
    EXPECT_EQ(file.Read(target, 4), 3u);
}

TEST(MemoryFile, ReadsLinesAndNumbers) {
    char buffer[] = {'a', 'b', '\n', 0x12, 0x34, 'd'};
    KMemoryFile file;
    ASSERT_TRUE(file.Open(buffer, sizeof(buffer)));
    char line[16];
    EXPECT_STREQ(file.ReadString(line, sizeof(line)), "ab\n");
    short number = 0;
    // With true, the first byte is the high one.
    EXPECT_EQ(file.ReadInt16(&number, true), 0x1234);
    int missing = 5;
    // Only one byte is left of the four needed. It is not consumed, so the next line still gets
    // it.
    EXPECT_EQ(file.ReadInt32(&missing, false), 0);
    EXPECT_STREQ(file.ReadString(line, sizeof(line)), "d");
    EXPECT_EQ(file.ReadString(line, sizeof(line)), nullptr);
}

} // namespace
