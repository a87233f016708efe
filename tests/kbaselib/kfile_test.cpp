/*
 * These tests cover KFile, which reads and writes numbers, text and raw bytes, and the free
 * functions that copy files, test for them, read lines and name temporary files. Device files such
 * as /dev/full stand in for disks that fail. Results are mostly compared with the bytes on the
 * disk, so that a mistake shared by reading and writing would show.
 */
#include "kbaselib/kfile.h"

#include "tests/kbaselib/scratchdirectory.h"

#include <cstdlib>
#include <sys/stat.h>
#include <unistd.h>

using namespace ozaplugins_200602_KBaselib;

TEST(KFile, ReadsBackWhatItWrote) {
    const ScratchDirectory scratch;
    const std::string path = scratch / "data";

    KFile file;
    ASSERT_TRUE(file.Open(path.c_str(), kFileReadWrite, false));
    // The first two bytes give 0x1234 with the high byte first and 0x3412 with the low byte first;
    // the next four give 0x04030201 with the low byte first.
    EXPECT_EQ(file.Write("\x12\x34\x01\x02\x03\x04", 6), 6u);
    // The formatted text is 20005 bytes long, so it must not be cut to a small fixed buffer.
    file.Format("%.1f %s\n", 2.5, std::string(20000, 'x').c_str());

    short word = 0;
    int number = 0;
    file.SetPosition(0);
    EXPECT_EQ(file.ReadInt16(&word, true), 0x1234);
    EXPECT_EQ(file.ReadInt32(&number, false), 0x04030201);
    file.Seek(kSeekBeginning, 0);
    EXPECT_EQ(file.ReadInt16(&word, false), 0x3412);

    // A value that the file does not hold whole stays as it was.
    file.Seek(kSeekEnd, -2);
    EXPECT_EQ(file.ReadInt32(&number, false), 0x04030201);
    EXPECT_TRUE(file.EndOfFile());

    // Ten bytes keep the six binary ones and "2.5 ".
    EXPECT_EQ(file.Truncate(10), 0);
    file.Close();
    EXPECT_EQ(scratch.Read("data").substr(6), "2.5 ");
}

TEST(KFile, IsInertWhenClosed) {
    KFile file;
    EXPECT_FALSE(file.Open("/no/such/file", kFileRead, true));
    // The name is kept even though opening failed, so that a message can still show it.
    EXPECT_STREQ(file.GetFullFileName(), "/no/such/file");

    int number = 5;
    char buffer[4];
    EXPECT_EQ(file.Read(buffer, 4), 0u);
    EXPECT_EQ(file.ReadString(buffer, 4), nullptr);
    // A closed file gives 0 although number holds 5, unlike a short read from an open file, which
    // returns the old value.
    EXPECT_EQ(file.ReadInt32(&number, true), 0);
    EXPECT_EQ(file.Write("abcd", 4), 0u);
    EXPECT_EQ(file.GetPosition(), 0);
    EXPECT_EQ(file.Truncate(0), -1);
    file.Format("%d", 1);
    file.Close();
}

TEST(KFile, KeepsTheErrorOfAFullDiskAfterClose) {
    KFile file;
    ASSERT_TRUE(file.Open("/dev/full", "wb"));
    // The four bytes fit into the buffer, so Write succeeds. The device refuses them only when
    // Close flushes the buffer.
    EXPECT_EQ(file.Write("lost", 4), 4u);
    EXPECT_EQ(file.GetError(), 0);
    file.Close();
    EXPECT_NE(file.GetError(), 0);

    // Opening again clears the error of the previous file.
    ASSERT_TRUE(file.Open("/dev/null", "wb"));
    EXPECT_EQ(file.GetError(), 0);
}

TEST(KFile, CopiesFilesAndReportsWhatFails) {
    const ScratchDirectory scratch;
    const std::string text = std::string(200000, 'a') + "end";
    scratch.Write("source", text);
    scratch.Write("empty", "");
    ASSERT_EQ(symlink("source", (scratch / "link").c_str()), 0);
    const auto copy = [&](const char* to, const char* from) {
        return KCopyFile((scratch / to).c_str(), (scratch / from).c_str());
    };

    EXPECT_TRUE(copy("copy", "source"));
    EXPECT_EQ(scratch.Read("copy"), text);
    // The link leads to the source itself, so emptying the destination before noticing this would
    // lose the text.
    EXPECT_TRUE(copy("link", "source"));
    EXPECT_EQ(scratch.Read("source"), text);

    EXPECT_FALSE(copy("copy", "missing"));
    // A missing source and a directory as source both fail before the destination is touched.
    EXPECT_FALSE(copy("copy", "."));
    EXPECT_EQ(scratch.Read("copy"), text);
    // Copying an empty file reports failure, yet the destination is there and empty afterwards.
    EXPECT_FALSE(copy("copy", "empty"));
    EXPECT_TRUE(FileExist((scratch / "copy").c_str()));
    EXPECT_EQ(scratch.Read("copy"), "");
    EXPECT_FALSE(KCopyFile("/dev/full", (scratch / "source").c_str()));
}

/// Scene files name images, and a name may be anything.
TEST(KFile, FindsPipesWithoutWaitingForThem) {
    const ScratchDirectory scratch;
    // Opening a pipe for reading normally blocks until somebody writes, so a check that did so
    // would hang here.
    ASSERT_EQ(mkfifo((scratch / "pipe").c_str(), 0600), 0);
    EXPECT_TRUE(FileExist((scratch / "pipe").c_str()));
}

TEST(KFile, ReadsLinesOfEveryKind) {
    const ScratchDirectory scratch;
    scratch.Write("lines", "unix\nwindows\r\nmac\rlast");
    std::FILE* file = std::fopen((scratch / "lines").c_str(), "rb");
    ASSERT_TRUE(file);

    char buffer[16];
    // Each line keeps its own ending, and the last one needs none.
    for (const char* expected : {"unix\n", "windows\r\n", "mac\r", "last"})
        EXPECT_STREQ(KFgets(buffer, sizeof(buffer), file), expected);
    EXPECT_EQ(KFgets(buffer, sizeof(buffer), file), nullptr);

    // Without room for a whole CR LF, its parts come one by one.
    std::fseek(file, 12, SEEK_SET);
    // "unix\n" and "windows" take 12 bytes, so reading starts at the CR. A size of 2 holds one
    // character and the closing zero.
    for (const char* expected : {"\r", "\n", "m"})
        EXPECT_STREQ(KFgets(buffer, 2, file), expected);
    std::fclose(file);
}

TEST(KFile, NamesTemporaryFiles) {
    const ScratchDirectory scratch;
    // The value is copied because setenv and unsetenv below may invalidate the pointer from
    // getenv.
    const std::string before = std::getenv("TMPDIR") ? std::getenv("TMPDIR") : "";

    const KString name = GetTempName(scratch.GetPath().c_str(), "texfile");
    EXPECT_EQ(name.Find((scratch / "texfile").c_str()), 0);
    EXPECT_FALSE(FileExist(name));
    // The second name differs although no file was created under the first.
    EXPECT_NE(GetTempName(scratch.GetPath().c_str(), "texfile"), name);

    char buffer[16] = "old";
    setenv("TMPDIR", "/var/tmp", 1);
    // A slash is added, and the length of 9 does not count the closing zero.
    EXPECT_EQ(GetTempPath(sizeof(buffer), buffer), 9);
    EXPECT_STREQ(buffer, "/var/tmp/");
    // A directory that does not exist is replaced by the temporary one.
    EXPECT_EQ(GetTempName("/no/such/directory", "x").Find("/var/tmp/x"), 0);
    unsetenv("TMPDIR");
    // "/tmp/" needs six bytes with its closing zero; with five, the result is 0.
    EXPECT_EQ(GetTempPath(5, buffer), 0);
    EXPECT_EQ(GetTempPath(6, buffer), 5);
    EXPECT_STREQ(buffer, "/tmp/");
    EXPECT_EQ(GetDevPath(2, buffer), 1);
    EXPECT_STREQ(buffer, "/");

    if (!before.empty())
        setenv("TMPDIR", before.c_str(), 1);
}
