/*
 * These tests check that a new file takes the place of an old one only when it is complete. Begin
 * prepares a path beside the old file, Fill writes there and Finish puts the result in place; an
 * object destroyed without Finish leaves everything as it was. The program brings its own fsync,
 * steered by sDiskError and sRefusesReaders. Both outlive a test, so whoever changes them must set
 * them back.
 */
#include "kbaselib/kfilereplacement.h"

#include "kbaselib/kconfigfile.h"
#include "kbaselib/kfile.h"
#include "tests/kbaselib/scratchdirectory.h"

#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

using namespace ozaplugins_200602_KBaselib;

/// What the disk answers those who wait for it; 0 when all is well.
static int sDiskError = 0;
/// Some file servers let only those wait who may write.
static bool sRefusesReaders = true;

// A definition in the program is taken instead of the C library's, so the code under test calls
// this one. Nothing is forced to the disk here; only the answer matters.
extern "C" int fsync(int descriptor) {
    // The access mode is a field of several bits, so it has to be masked before it is compared.
    const bool isReader = (fcntl(descriptor, F_GETFL) & O_ACCMODE) == O_RDONLY;
    errno = isReader && sRefusesReaders ? EACCES : sDiskError;
    return errno == 0 ? 0 : -1;
}

namespace {

void Fill(const KFileReplacement& file, const std::string& text) {
    // The stream is a temporary that closes at the end of this statement, so the text has left its
    // buffer before Finish runs.
    std::ofstream(file.GetPath().ToChars(), std::ios::binary) << text;
}

} // namespace

TEST(KFileReplacement, OnlyACompleteFileTakesThePlace) {
    const ScratchDirectory scratch;
    // A file that is new, one that is there, and one behind a link.
    std::filesystem::create_symlink("target", scratch / "link");
    // Each name comes twice: the first time there is no file, the second time there is the one
    // just made. The link dangles in its first round.
    for (const char* name : {"plain", "plain", "link", "link"}) {
        const std::string old = scratch.Read(name);
        const auto countFiles = [&] {
            // The empty braces become the end iterator.
            return std::distance(std::filesystem::directory_iterator(scratch.GetPath()), {});
        };
        const auto count = countFiles();
        {
            KFileReplacement file;
            ASSERT_TRUE(file.Begin((scratch / name).c_str()));
            // The block ends without Finish, so the destructor has to remove this text.
            Fill(file, "incomplete");
            // An old file is there all the time.
            EXPECT_TRUE(old.empty() || scratch.Read(name) == old);
        }
        EXPECT_EQ(scratch.Read(name), old);
        EXPECT_EQ(countFiles(), count);

        KFileReplacement file;
        ASSERT_TRUE(file.Begin((scratch / name).c_str()));
        Fill(file, old + "new");
        EXPECT_TRUE(file.Finish());
        EXPECT_EQ(scratch.Read(name), old + "new");
        // One more entry appears if the file is new, none if it was replaced. For the link, the
        // new entry is its target.
        EXPECT_EQ(countFiles(), old.empty() ? count + 1 : count);
    }
    EXPECT_TRUE(std::filesystem::is_symlink(scratch / "link"));

    EXPECT_FALSE(KFileReplacement().Begin((scratch / "missing/file").c_str()));
    EXPECT_FALSE(KFileReplacement().Begin(""));
}

TEST(KFileReplacement, WaitsForTheDiskFirst) {
    const ScratchDirectory scratch;
    const std::string name = scratch / "file";
    for (const int error : {0, EINVAL, EIO, ENOSPC}) {
        SCOPED_TRACE(error);
        // EINVAL says that this kind of file cannot be synchronised at all, so it does not count
        // as a failure. EIO and ENOSPC do.
        const bool isSafe = error == 0 || error == EINVAL;
        // An empty text stands for no old file; reading a missing one gives "" as well.
        for (const char* old : {"", "old"}) {
            std::filesystem::remove(name);
            if (*old)
                scratch.Write("file", old);
            KFileReplacement file;
            ASSERT_TRUE(file.Begin(name.c_str()));
            Fill(file, "new");
            sDiskError = error;
            EXPECT_EQ(file.Finish(), isSafe);
            // The reason must still be in errno after Finish has failed.
            EXPECT_TRUE(isSafe || errno == error);
            // After a success this must leave the finished file alone.
            file.Discard();
            EXPECT_EQ(scratch.Read("file"), isSafe ? "new" : old);
        }
        scratch.Write("file", "old");
        scratch.Write("fresh", "new");
        EXPECT_EQ(KFileReplacement::Replace(name.c_str(), (scratch / "fresh").c_str()), isSafe);
        EXPECT_EQ(scratch.Read("file"), isSafe ? "new" : "old");
        // A copy can be made again.
        EXPECT_TRUE(KCopyFile((scratch / "copy").c_str(), name.c_str()));
        // Programs write their settings one by one.
        EXPECT_TRUE(KConfigFile("settings", scratch.GetPath().c_str())
                        .Set("S", "k", std::to_string(error).c_str(), nullptr));
    }
    sDiskError = 0;
}

TEST(KFileReplacement, AReadOnlyFileTakesThePlaceToo) {
    constexpr uid_t kNobody = 65534;
    const ScratchDirectory scratch;
    const std::string name = scratch / "file", fresh = scratch / "fresh";
    scratch.Write("file", "old");
    scratch.Write("fresh", "new");
    // The owner cannot open this file for writing, so only a read-only descriptor is left to wait
    // with. That is why readers are admitted below.
    chmod(fresh.c_str(), 0444);

    // Root may write to any file.
    const bool isRoot = geteuid() == 0;
    for (const std::string& path : {scratch.GetPath(), name, fresh})
        ASSERT_TRUE(!isRoot || chown(path.c_str(), kNobody, kNobody) == 0);
    // Only the effective user changes; the real one stays root, which allows the way back.
    ASSERT_TRUE(!isRoot || seteuid(kNobody) == 0);
    // Plain access would ask for the real user, who is still root. The folders above may shut the
    // other user out.
    const bool isReachable = euidaccess(name.c_str(), W_OK) == 0;
    sRefusesReaders = false;
    // The result is kept until user and flag are restored, because a failed assertion or a skip
    // leaves the function at once.
    const bool isReplaced = KFileReplacement::Replace(name.c_str(), fresh.c_str());
    sRefusesReaders = true;
    ASSERT_TRUE(!isRoot || seteuid(0) == 0);
    if (!isReachable)
        GTEST_SKIP() << "The temporary folder is root's own.";
    EXPECT_TRUE(isReplaced);
    EXPECT_EQ(scratch.Read("file"), "new");
}

TEST(KFileReplacement, KeepsRightsAndOwner) {
    const ScratchDirectory scratch;
    scratch.Write("file", "old");
    const std::string path = scratch / "file";
    // Only root can give a file away.
    ASSERT_TRUE(geteuid() != 0 || chown(path.c_str(), 65534, 65534) == 0);
    // Under the common umask of 022 a new file would get 0644, so 0640 has to come from the old
    // one.
    chmod(path.c_str(), 0640);
    struct stat before, after;
    stat(path.c_str(), &before);

    KFileReplacement file;
    ASSERT_TRUE(file.Begin(path.c_str()));
    Fill(file, "new");
    ASSERT_TRUE(file.Finish());
    stat(path.c_str(), &after);
    EXPECT_EQ(after.st_mode, before.st_mode);
    EXPECT_EQ(after.st_uid, before.st_uid);
    EXPECT_EQ(after.st_gid, before.st_gid);
    EXPECT_EQ(scratch.Read("file"), "new");
}
