/*
 * Checks a KChainedFile on a disk file, on a buffer in memory and as a layer on top of another
 * one. Without a lower file it does the work itself, otherwise it hands the calls down. The tests
 * on disk compare its results with a string or with the plain content of the file after Close.
 * FullDisk limits the space for as long as it lives, so that failing writes can be tried.
 */
#include "token/kchainedfile.h"

#include "projectfolder.h"

#include <climits>
#include <random>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

using ChainedFile = ProjectFolder;

TEST_F(ChainedFile, ReadsAndWritesLikeAPlainFileAtAnyPosition) {
    KChainedFile file(0, nullptr, KChainedFile::eClosed, true);
    ASSERT_TRUE(file.Open(GetPath("data").c_str(), "w+b"));
    std::string expected;
    std::mt19937 random(7);
    for (int step = 0; step < 3000; ++step) {
        // The position is at most the current size, so writing never leaves a gap. The fixed seed
        // repeats the same steps in each run.
        const std::size_t position = random() % (expected.size() + 1);
        const std::size_t size = random() % 50 == 0 ? random() % 1500000 : random() % 200;
        file.SetPosition(static_cast<long>(position));
        if (random() % 2) {
            const std::string part(size, static_cast<char>(random()));
            ASSERT_EQ(file.Write(part.data(), static_cast<unsigned int>(size)), size);
            expected.resize(std::max(expected.size(), position + size));
            expected.replace(position, size, part);
        } else {
            std::string part(size, 0);
            part.resize(file.Read(part.data(), static_cast<unsigned int>(size)));
            ASSERT_EQ(part, expected.substr(position, size));
            // The end is reported only when a read got less than it asked for. With 10 bytes left,
            // reading 10 does not report it, but reading 11 does.
            ASSERT_EQ(file.EndOfFile(), part.size() < size);
        }
    }
    file.Seek(kSeekEnd, 0);
    EXPECT_EQ(file.GetPosition(), static_cast<long>(expected.size()));
    EXPECT_EQ(file.Truncate(static_cast<unsigned int>(expected.size() / 2)), 0);
    file.Close();
    EXPECT_EQ(file.GetError(), 0);
    // EXPECT_EQ would print both contents on failure, and they can be very long.
    EXPECT_TRUE(ReadFile("data") == expected.substr(0, expected.size() / 2));
}

TEST_F(ChainedFile, OpenedForAppendingIsWrittenAtItsEndOnly) {
    WriteFile("data", "old");
    KChainedFile file(0, nullptr, KChainedFile::eClosed, true);
    ASSERT_TRUE(file.Open(GetPath("data").c_str(), kFileAppend, false));
    for (const char* text : {"one", "two"}) {
        // The new position has no effect on where the text goes: it lands behind "old", and three
        // times three bytes make 9.
        file.SetPosition(1);
        file.Write(text, 3);
        file.Seek(kSeekEnd, 0);
    }
    EXPECT_EQ(file.GetPosition(), 9);
    file.Close();
    EXPECT_EQ(ReadFile("data"), "oldonetwo");
}

TEST_F(ChainedFile, FormatsTextsOfAnyLengthAndReadsLines) {
    KChainedFile file(0, nullptr, KChainedFile::eClosed, true);
    ASSERT_TRUE(file.Open(GetPath("text").c_str(), kFileReadWrite, true));
    const std::string line(100000, 'x');
    file.Format("%s\n%d", line.c_str(), 7);
    file.SetPosition(0);
    std::string buffer(200000, 0);
    // A line keeps its line feed, the last one comes without any, and only the call after it
    // returns nullptr.
    EXPECT_EQ(file.ReadString(buffer.data(), 200000), line + "\n");
    EXPECT_STREQ(file.ReadString(buffer.data(), 200000), "7");
    EXPECT_EQ(file.ReadString(buffer.data(), 200000), nullptr);
}

TEST_F(ChainedFile, TellsOfWritesThatDidNotReachTheFile) {
    KChainedFile file(0, nullptr, KChainedFile::eClosed, true);
    ASSERT_TRUE(file.Open(GetPath("full").c_str(), "w+b"));
    const std::string content(100000, 'x');
    {
        const FullDisk disk(50000);
        // The write claims full success although only half of it fits. The error shows after
        // Close, so a caller has to ask for it then.
        EXPECT_EQ(file.Write(content.data(), 100000), 100000u);
        file.Close();
    }
    EXPECT_NE(file.GetError(), 0);

    // Positions beyond 32 bits cannot be stored in a file.
    ASSERT_TRUE(file.Open(GetPath("large").c_str(), "w+b"));
    // Six bytes from here would end at INT_MAX + 1, so nothing at all is written.
    file.SetPosition(INT_MAX - 5);
    EXPECT_EQ(file.Write(content.data(), 6), 0u);
    EXPECT_NE(file.GetError(), 0);
}

TEST_F(ChainedFile, UpperLayersPassEverythingOnAndOwnTheLowerOnesOnlyWhenTold) {
    KChainedFile bottom(0, nullptr, KChainedFile::eClosed, true);
    char buffer[] = "abc";
    {
        KChainedFile top(0, &bottom, KChainedFile::eRead, false);
        EXPECT_FALSE(top.Open(GetPath("missing").c_str(), "r+b"));
        EXPECT_TRUE(top.Open(buffer, 3));
    }
    // The upper layer is gone, but the buffer it opened is still open in the lower one, which it
    // did not own.
    char byte = 0;
    EXPECT_EQ(bottom.Read(&byte, 1), 1u);
    EXPECT_EQ(byte, 'a');
    delete new KChainedFile(0, new KChainedFile(0, nullptr, KChainedFile::eClosed, true), KChainedFile::eRead,
                            true);
}

} // namespace
