#include "token/koza.h"

#include "projectfolder.h"

#include <unistd.h>

using namespace ozaplugins_200602;

namespace {

using ProjectPaths = ProjectFolder;

TEST_F(ProjectPaths, FoldersAndRelativePathsFollowTheProject) {
    KOza file;
    ASSERT_TRUE(file.ProjectCreate(GetPath("scene").c_str(), true));
    EXPECT_STREQ(file.GetDataDirectory(false), "");
    EXPECT_EQ(file.GetMediaDirectory(true), GetPath("scene.ozm/").c_str());
    EXPECT_TRUE(std::filesystem::is_directory(GetPath("scene.ozm")));
    EXPECT_STREQ(file.GetRelativeFilePath(GetPath("scene.ozm/wood.jpg").c_str()), "scene.ozm/wood.jpg");
    EXPECT_EQ(file.GetFullFilePath("maps/../wood.jpg"), GetPath("wood.jpg"));

    WriteFile("scene.blocked", "a file, where the folder would be");
    EXPECT_EQ(file.GetDirectory(true, ".blocked"), GetPath("scene.blocked/").c_str());
    EXPECT_EQ(file.GetLastErrorID(), kOzaErrorDirectoryNotCreated);
}

/// Writes a project with one number, and reads that of whatever a name opens.
static bool Save(const std::string& path, int number) {
    KOza file;
    file.ProjectCreate(path.c_str(), true);
    file.FieldWriteI("Number", number);
    return file.ProjectClose();
}
static int Open(const std::string& path) {
    KOza file;
    return file.ProjectOpen(path.c_str(), false, true) ? file.FieldReadI("Number", 0) : -1;
}

TEST_F(ProjectPaths, OldProjectFoldersGoBeforeTheFileUntilItIsSaved) {
    const std::string path = GetPath("scene.oza");
    for (const char* name : {"scene.ozd/Project.txt", "scene.ozd/Project.bin", "scene.ozd/Walk.tak"}) {
        const bool isProject = std::string(name) != "scene.ozd/Walk.tak";
        ASSERT_TRUE(Save(path, 3));
        std::filesystem::create_directory(GetPath("scene.ozd"));
        WriteFile(name, "; Tarnsel 3.0 project file\nNumber: 5\n");
        EXPECT_EQ(Open(path), isProject ? 5 : 3) << name;

        // It belongs to "scene.oza" alone.
        ASSERT_TRUE(Save(GetPath("scene.tmp"), 7));
        EXPECT_EQ(Open(GetPath("scene.tmp")), 7);
        EXPECT_TRUE(std::filesystem::exists(GetPath(name)));

        EXPECT_TRUE(Save(path, 4));
        EXPECT_EQ(Open(path), 4) << name;
        EXPECT_EQ(std::filesystem::exists(GetPath("scene.ozd")), !isProject);
    }

    // The same when the file that takes the place comes from elsewhere.
    std::filesystem::remove(path);
    WriteFile("scene.ozd/Project.txt", "; Tarnsel 3.0 project file\nNumber: 5\n");
    EXPECT_TRUE(KOza::SwapFromTmpProject(path.c_str(), nullptr));
    EXPECT_EQ(Open(path), 7);

    // What a link leads to may be another scene.
    std::filesystem::rename(GetPath("scene.ozd"), GetPath("other.ozd"));
    std::filesystem::create_directory(GetPath("other.ozd/empty"));
    std::filesystem::create_directory_symlink("other.ozd", GetPath("scene.ozd"));
    WriteFile("other.ozd/Project.txt", "; Tarnsel 3.0 project file\nNumber: 5\n");
    EXPECT_TRUE(Save(path, 6));
    EXPECT_EQ(Open(path), 6);
    EXPECT_EQ(Open(GetPath("other.oza")), 5);
    EXPECT_TRUE(std::filesystem::exists(GetPath("other.ozd/empty")));
    std::filesystem::rename(GetPath("other.ozd"), GetPath("scene.ozd"));

    if (geteuid() != 0)
        GTEST_SKIP() << "Only root can make a folder that belongs to somebody else.";
    WriteFile("scene.ozd/Project.txt", "; Tarnsel 3.0 project file\nNumber: 5\n");
    std::filesystem::permissions(mFolder, std::filesystem::perms::all);
    std::filesystem::permissions(path, std::filesystem::perms::all);
    ASSERT_EQ(seteuid(65534), 0);
    EXPECT_FALSE(Save(path, 8));
    ASSERT_EQ(seteuid(0), 0);
}

TEST_F(ProjectPaths, NamesOpenWhatWasSavedUnderThem) {
    // Beside it may lie an older file that bears exactly this name, or the one with ".oza".
    for (const char* name : {"scene", "scene.oza", "scene.tmp", "scene.bak"}) {
        const std::string path = GetPath(name);
        ASSERT_TRUE(Save(path, 1));
        const bool isExact = std::filesystem::exists(path);
        const std::string saved = isExact ? path : path + ".oza";
        const std::string other = isExact ? path + ".oza" : path;
        std::filesystem::copy(saved, other);
        ASSERT_TRUE(Save(path, 2));
        EXPECT_EQ(Open(path), 2) << name;
        if (geteuid() == 0) {
            std::filesystem::permissions(mFolder, std::filesystem::perms::all);
            std::filesystem::permissions(saved, std::filesystem::perms::none);
            ASSERT_EQ(seteuid(65534), 0);
            EXPECT_EQ(Open(path), -1) << name;
            ASSERT_EQ(seteuid(0), 0);
        }
        std::filesystem::remove(saved);
        EXPECT_EQ(Open(path), std::string(name) == "scene.oza" ? -1 : 1) << name;
        std::filesystem::remove(other);
    }
}

TEST_F(ProjectPaths, TemporaryProjectsReplaceTheOldOne) {
    EXPECT_STREQ(KOza::GetTmpProjectName("a/scene"), "a/scene.tmp");
    EXPECT_STREQ(KOza::GetTmpProjectName("a/scene.OZA"), "a/scene.tmp");
    EXPECT_STREQ(KOza::GetTmpProjectName("a/scene.max"), "a/scene.max.tmp");

    const std::string path = GetPath("scene.oza");
    char message[KOza::kMessageSize] = "";
    EXPECT_FALSE(KOza::SwapFromTmpProject(path.c_str(), message));
    EXPECT_EQ(message, "Failed at renaming the new saved " + GetPath("scene.tmp") + " file to " + path +
                           "   Current saved file will be named " + GetPath("scene.tmp"));

    // Without a temporary file, the old project stays.
    WriteFile("scene.oza", "old");
    EXPECT_FALSE(KOza::SwapFromTmpProject(path.c_str(), message));
    EXPECT_EQ(ReadFile("scene.oza"), "old");

    WriteFile("scene.tmp", "new");
    const auto privately = std::filesystem::perms(0600);
    std::filesystem::permissions(path, privately);
    std::filesystem::create_directories(GetPath("scene.ozd/inner"));
    WriteFile("scene.ozd/inner/file", "x");
    EXPECT_TRUE(KOza::SwapFromTmpProject(path.c_str(), nullptr));
    EXPECT_EQ(ReadFile("scene.oza"), "new");
    EXPECT_EQ(std::filesystem::status(path).permissions(), privately);
    EXPECT_EQ(CountFiles(), 1);
}

} // namespace
