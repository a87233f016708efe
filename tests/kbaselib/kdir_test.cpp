/*
 * These tests check how KDir lists, creates and deletes directories, and how the free functions
 * recognise temporary directories and remove trees. Open already stands on the first entry and
 * Next moves on, so the loops read the name before they advance. Everything that is deleted was
 * made by the test itself, mostly in a scratch directory.
 */
#include "tests/kbaselib/scratchdirectory.h"

#include "kbaselib/kfile.h"

#include <set>
#include <sys/stat.h>
#include <unistd.h>

using namespace ozaplugins_200602_KBaselib;

TEST(KDir, ListsADirectory) {
    const ScratchDirectory scratch;
    scratch.Write("wood.tif", "");
    ASSERT_EQ(mkdir((scratch / "a:b").c_str(), 0700), 0);
    scratch.Write("a:b/inner", "");

    KDir directory;
    std::set<std::string> found;
    // The drive "C:" in front of the path is skipped.
    for (bool more = directory.Open(("C:" + scratch.GetPath()).c_str()); more; more = directory.Next()) {
        found.insert(std::string(directory.Name()) + (directory.GetType() ? "/" : "|") + directory.GetExt());
        // Asking the same object about emptiness must not disturb the listing that is under way.
        EXPECT_FALSE(directory.IsEmpty(scratch.GetPath().c_str()));
    }
    // The system returns entries in no fixed order, hence the set. "." and ".." are listed too,
    // and neither has an extension.
    EXPECT_EQ(found, (std::set<std::string>{"./", "../", "wood.tif|tif", "a:b/"}));
    EXPECT_EQ(directory.Name(), nullptr);

    // A ':' inside a path is no drive.
    found.clear();
    for (bool more = directory.Open((scratch / "a:b").c_str()); more; more = directory.Next())
        found.insert(directory.Name());
    EXPECT_EQ(found.count("inner"), 1u);

    EXPECT_FALSE(directory.Open(""));
    EXPECT_FALSE(directory.Open("/no/such/directory"));
    // A directory that cannot be opened counts as empty.
    EXPECT_TRUE(directory.IsEmpty("/no/such/directory"));
}

TEST(KDir, DeletesDirectoriesButNoFiles) {
    const ScratchDirectory scratch;
    const std::string path = scratch / "project";
    KDir directory;
    ASSERT_TRUE(directory.Create(path.c_str()));
    ASSERT_TRUE(directory.Create((path + "/empty").c_str()));
    scratch.Write("project/file", "kept");

    // Delete reports failure because of the file, yet has already removed the empty directory
    // beside it.
    EXPECT_NE(directory.Delete(path.c_str()), 0);
    EXPECT_FALSE(KDirectoryExist((path + "/empty").c_str()));
    EXPECT_EQ(scratch.Read("project/file"), "kept");

    KFile::Remove((path + "/file").c_str());
    EXPECT_EQ(directory.Delete(path.c_str()), 0);
    EXPECT_FALSE(KDirectoryExist(path.c_str()));
}

/// People and tests work in the temporary directory, too.
TEST(KDir, KnowsItsOwnTemporaryDirectories) {
    for (const KString& path : {KMakeTemporaryDirectory(), KFindTemporaryDirectory("scene")}) {
        EXPECT_TRUE(KIsInOwnTemporaryDirectory(path + "/1/wood.png")) << path;
        EXPECT_EQ(KDir().Delete(path), 0);
    }
    const KString user = std::to_string(geteuid()).c_str();
    // The name alone decides; the path need not exist.
    EXPECT_TRUE(KIsInOwnTemporaryDirectory("/gone/oza-" + user + "-1/wood.png"));
    // The user number must match up to the hyphen: for user 1000, "oza-10007-1" belongs to
    // somebody else.
    for (const KString& path : {KString("/tmp/wood.png"), KString("/tmp/oza-maps/wood.png"),
                                "/tmp/oza-" + user + "7-1/wood.png", "/tmp/my-oza-" + user + "-1/wood.png"})
        EXPECT_FALSE(KIsInOwnTemporaryDirectory(path)) << path;
}

TEST(KDir, RemovesATreeAndNothingOutsideIt) {
    const ScratchDirectory scratch;
    const std::string tree = scratch / "tree";
    // The last part is taken as a file name, so only the directories above it are made.
    KEnsureDirectoryExistance((tree + "/sub/deep/file").c_str());
    KEnsureDirectoryExistance((scratch / "outside/file").c_str());
    scratch.Write("tree/sub/deep/file", "x");
    scratch.Write("tree/file", "x");
    scratch.Write("outside/file", "precious");
    ASSERT_EQ(symlink("../outside", (tree + "/link").c_str()), 0);
    ASSERT_EQ(symlink("outside", (scratch / "link").c_str()), 0);

    // Without recursion the files directly inside go, but the subdirectory stays and keeps the
    // tree from being removed.
    EXPECT_FALSE(KDirectoryRemove(tree.c_str(), false));
    EXPECT_FALSE(FileExist((tree + "/file").c_str()));
    EXPECT_TRUE(FileExist((tree + "/sub/deep/file").c_str()));

    EXPECT_TRUE(KDirectoryRemove(tree.c_str(), true));
    EXPECT_FALSE(FileExist(tree.c_str()));
    // A slash at the end usually makes the system follow a link. The directory behind it must
    // survive even so.
    EXPECT_TRUE(KDirectoryRemove((scratch / "link/").c_str(), true));
    EXPECT_EQ(scratch.Read("outside/file"), "precious");

    EXPECT_FALSE(KDirectoryRemove("", true));
}
