/*
 * These tests run KConfigFile and KRegistry against real files in a scratch directory. The fixture
 * makes that directory the library's configuration directory, so that a bare name such as
 * settings.txt is looked up there. Most tests put raw text on the disk, change it through Set and
 * compare the whole text, blank lines included. With false as its second argument a KConfigFile
 * writes during Set, with true it keeps a memory copy and writes when it is destroyed.
 */
#include "kbaselib/kconfigfile.h"

#include "kbaselib/kfile.h"
#include "kbaselib/klib.h"
#include "tests/kbaselib/scratchdirectory.h"

#include <csignal>
#include <filesystem>
#include <sys/resource.h>
#include <sys/stat.h>

using namespace ozaplugins_200602_KBaselib;

namespace {

class KConfigFileTest : public testing::Test {
protected:
    // Members are built before this body runs and destroyed after the destructor's body, so the
    // scratch directory exists for as long as the library points to it.
    KConfigFileTest() { KLib_SetConfigDirectory(mScratch.GetPath().c_str()); }
    ~KConfigFileTest() override { KLib_SetConfigDirectory(""); }

    ScratchDirectory mScratch;
};

} // namespace

TEST_F(KConfigFileTest, PutsEntriesWhereTheyBelong) {
    KConfigFile file("settings.txt", false);
    EXPECT_EQ(file.Get("A", "k", nullptr), nullptr);
    EXPECT_STREQ(file.Get("A", "k", "2"), "2");
    EXPECT_TRUE(file.Set("A", "k", "1", nullptr));
    EXPECT_EQ(mScratch.Read("settings.txt"), "[A]\nk = 1\n\n");

    // The text has no newline at its end and two blank lines between the sections, so the expected
    // text also shows the clean-up: one blank line between sections and a newline at the end.
    mScratch.Write("settings.txt", "; heading\n\n[A]\nold=1 ; note\n\n\n[B]\nk = b");
    EXPECT_TRUE(file.Set("A", "k", "1", nullptr));
    // Section and key are found regardless of case. The section keeps its spelling "A", while the
    // key and the note take the new ones.
    EXPECT_TRUE(file.Set("a", "OLD", "2", "new"));
    EXPECT_TRUE(file.Set("C", "k", "3", nullptr));
    // The entry exists by now, so GetOrSet succeeds without storing "unused".
    EXPECT_TRUE(file.GetOrSet("C", "k", "unused", nullptr));
    EXPECT_EQ(mScratch.Read("settings.txt"),
              "; heading\n\n[A]\nOLD = 2 ; new\nk = 1\n\n[B]\nk = b\n\n[C]\nk = 3\n");
}

TEST_F(KConfigFileTest, ReadsExactlyTheNamedEntry) {
    // Near misses surround the entry: a k before the first section, a section and a key that
    // merely begin with the wanted names, and blanks within the brackets. The bytes above 127 must
    // come back unchanged, without the tab, blank and CR around them.
    mScratch.Write("settings.txt", "k = none\n[Export2]\nkMode = wrong\n[ export ]\nkModeOnly = wrong\n"
                                   "kMode=\t\xe9t\xe9 \r\nempty =\n");
    for (const bool inMemory : {false, true}) {
        KConfigFile file("settings.txt", inMemory);
        EXPECT_STREQ(file.Get("Export", "kmode", nullptr), "\xe9t\xe9");
        // An entry that is present but empty gives "", not the default.
        EXPECT_STREQ(file.Get("Export", "empty", "default"), "");
        EXPECT_EQ(file.Get("Export", "k", nullptr), nullptr);
    }
}

// Whatever a value holds, it is one line: saving it again replaces it, and it sets no other key.
TEST_F(KConfigFileTest, DoesNotGrowWhenSavedAgain) {
    const struct {
        // A value ends at its first line break, so "two\nother = forged" reads back as "two" and
        // no key "other" appears.
        const char *value, *read;
    } cases[] = {{"two\nother = forged", "two"}, {"map[1].tif", "map[1].tif"}, {"a=b", "a=b"}, {"", ""}};

    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.value);
        mScratch.Write("settings.txt", "[S]\nk=0\nlast = 1\n");
        KConfigFile file("settings.txt", false);
        EXPECT_TRUE(file.Set("S", "k", expected.value, nullptr));
        EXPECT_STREQ(file.Get("S", "k", nullptr), expected.read);
        EXPECT_STREQ(file.Get("S", "last", nullptr), "1");
        EXPECT_EQ(file.Get("S", "other", nullptr), nullptr);

        // Nor is it written then.
        struct stat saved, after;
        stat((mScratch / "settings.txt").c_str(), &saved);
        EXPECT_TRUE(file.Set("S", "k", expected.value, nullptr));
        stat((mScratch / "settings.txt").c_str(), &after);
        // A save that puts a new file in the place of the old one would change the inode number.
        EXPECT_EQ(after.st_ino, saved.st_ino);
    }
}

TEST_F(KConfigFileTest, RefusesWhatAFileCannotHold) {
    for (const bool inMemory : {false, true}) {
        KConfigFile file("settings.txt", inMemory);
        EXPECT_FALSE(file.Set("S", "k", "a;b", nullptr));
        // A '=' is refused at the start of a value only; "a=b" is saved by the test above.
        EXPECT_FALSE(file.Set("S", "k", "=a", nullptr));
        EXPECT_FALSE(file.Set("S", "k=l", "a", nullptr));
        EXPECT_FALSE(file.Set("S", "k[1]", "a", nullptr));
        EXPECT_FALSE(file.Set("S]", "k", "a", nullptr));
    }
    // Refused entries leave no file behind, not even an empty one when the memory copy is
    // destroyed.
    EXPECT_TRUE(KDir().IsEmpty(mScratch.GetPath().c_str()));
}

TEST_F(KConfigFileTest, LinksStayLinksAndFilesKeepTheirRights) {
    const std::filesystem::path target = mScratch / "real.txt", link = mScratch / "settings.txt";
    // The target does not exist yet, so the first Set has to create it through the dangling link.
    std::filesystem::create_symlink(target, link);
    EXPECT_TRUE(KConfigFile("settings.txt", false).Set("S", "k", "1", nullptr));
    std::filesystem::permissions(target, std::filesystem::perms(0600));
    EXPECT_TRUE(KConfigFile("settings.txt", false).Set("S", "k", "2", nullptr));

    EXPECT_TRUE(std::filesystem::is_symlink(link));
    EXPECT_EQ(std::filesystem::status(target).permissions(), std::filesystem::perms(0600));
    EXPECT_EQ(mScratch.Read("real.txt"), "[S]\nk = 2\n");
}

TEST_F(KConfigFileTest, KeepsTheFileWhenTheDiskIsFull) {
    mScratch.Write("settings.txt", "[S]\nk = 1\n");
    // The default action of SIGXFSZ ends the process. When it is ignored, a write beyond the limit
    // fails with an error instead.
    const auto previousHandler = std::signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    // The new text needs 10 bytes and only 4 fit. The hard limit stays as it is, because an
    // ordinary user could not raise it again.
    const rlimit full = {4, limit.rlim_max};

    setrlimit(RLIMIT_FSIZE, &full);
    const bool isSet = KConfigFile("settings.txt", false).Set("S", "k", "2", nullptr);
    // The limit is lifted before any expectation runs, since it would also cut off test output
    // that goes to a file.
    setrlimit(RLIMIT_FSIZE, &limit);
    std::signal(SIGXFSZ, previousHandler);

    EXPECT_FALSE(isSet);
    EXPECT_EQ(mScratch.Read("settings.txt"), "[S]\nk = 1\n");
    // With the settings file gone, an empty directory proves that the failed save left no
    // temporary file.
    KFile::Remove((mScratch / "settings.txt").c_str());
    EXPECT_TRUE(KDir().IsEmpty(mScratch.GetPath().c_str()));
}

TEST_F(KConfigFileTest, WritesAMemoryCopyBackOnlyWhenChanged) {
    // Sections and keys are out of order and one has a note. Writing back sorts them and drops the
    // note, so unchanged text proves that nothing was written.
    const std::string text = "[b] ; note\nz = 1\ny = 2\n[a]\nx = 3\n";
    mScratch.Write("settings.txt", text);
    { KConfigFile("settings.txt", true).Get("b", "z", nullptr); }
    EXPECT_EQ(mScratch.Read("settings.txt"), text);

    {
        KConfigFile file("settings.txt", true);
        EXPECT_TRUE(file.Set("b", "z", "changed", nullptr));
        EXPECT_EQ(mScratch.Read("settings.txt"), text);
    }
    EXPECT_EQ(mScratch.Read("settings.txt"), "[a]\nx = 3\n\n[b]\ny = 2\nz = changed\n");
}

TEST_F(KConfigFileTest, NamesFilesPerComputer) {
    char computerName[256];
    ASSERT_TRUE(KLib_GetComputerName(computerName, sizeof(computerName)));
    // The '@' stands for the computer name and a dot.
    KConfigFile("@Application.txt", false).Set("S", "k", "1", nullptr);
    EXPECT_NE(mScratch.Read(std::string(computerName) + ".Application.txt"), "");
}

TEST_F(KConfigFileTest, RegistryKeepsNumbersAndTexts) {
    KRegistry registry;
    KString text;
    // Before Connect there is no file to write to, so writing fails.
    EXPECT_FALSE(registry.WriteInt("", "int", 1));

    registry.Connect("settings.txt", "Section");
    // The section given to Connect counts, not the one passed here.
    EXPECT_TRUE(registry.WriteInt("ignored", "int", -7));
    // 0.5 has an exact binary form, so six decimals bring back the same float.
    EXPECT_TRUE(registry.WriteFloat("", "float", 0.5f));
    EXPECT_TRUE(registry.WriteString("", "text", "a b"));
    EXPECT_EQ(mScratch.Read("settings.txt"), "[Section]\nint = -7\nfloat = 0.500000\ntext = a b\n");
    EXPECT_EQ(registry.ReadInt("", "int", 0), -7);
    EXPECT_EQ(registry.ReadFloat("", "float", 0), 0.5f);
    EXPECT_STREQ(registry.ReadString("", "text", "", text), "a b");
    // "a b" is no number, so the default is returned as for a missing key.
    EXPECT_EQ(registry.ReadInt("", "text", 3), 3);
    EXPECT_EQ(registry.ReadInt("", "missing", 4), 4);
    EXPECT_STREQ(registry.ReadString("", "missing", "default", text), "default");

    registry.Connect("/no/such/directory/settings.txt", "Section");
    EXPECT_FALSE(registry.WriteInt("", "int", 1));
}
