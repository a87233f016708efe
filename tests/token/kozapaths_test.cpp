#include "token/koza.h"

#include "projectfolder.h"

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

TEST_F(ProjectPaths, OldProjectFoldersGoBeforeTheFile) {
    std::filesystem::create_directory(GetPath("scene.ozd"));
    WriteFile("scene.ozd/Project.txt", "; Tarnsel 3.0 project file\nName: 5\n");
    KOza file;
    ASSERT_TRUE(file.ProjectOpen(GetPath("scene.oza").c_str(), false, true));
    EXPECT_EQ(file.FieldReadI("Name", 0), 5);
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
