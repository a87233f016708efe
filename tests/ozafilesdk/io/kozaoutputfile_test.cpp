/*
 * Checks that new output replaces an existing file only when Finish succeeds, so that a write that
 * fails or is given up leaves the old content. Each test starts from a folder with the single file
 * scene.obj, which holds "old". The tests take mFile through Create, Print, Close and Finish, then
 * read the folder to see which content is there and whether a second file was left behind.
 */
#include "ozafilesdk/io/kozaoutputfile.h"

#include "kbaselib/knumbertext.h"
#include "tests/kbaselib/scratchdirectory.h"
#include "tests/token/projectfolder.h"

#include <filesystem>

namespace ozaplugins_200602 {
namespace {

using ozaplugins_200602_KBaselib::KNumberText;

class KOzaOutputFileTest : public testing::Test {
protected:
    KOzaOutputFileTest() { mFolder.Write("scene.obj", "old"); }

    /// Whether the old file and nothing else is there.
    bool IsUntouched() const {
        const std::filesystem::directory_iterator files(mFolder.GetPath());
        return mFolder.Read("scene.obj") == "old" && std::distance(begin(files), end(files)) == 1;
    }

    // Declared first because mPath is built from it, and destroyed last, after mFile has let go of
    // its file.
    ScratchDirectory mFolder;
    const std::string mPath = mFolder / "scene.obj";
    KOzaOutputFile mFile;
};

TEST_F(KOzaOutputFileTest, TheOldFileStaysUntilTheNewOneIsFinished) {
    ASSERT_TRUE(mFile.Create(mPath.c_str()));
    mFile.Print("v ", KNumberText::Fixed(0.5), "\n");
    std::fputs("end", mFile.GetStream());
    // Close ends the writing but replaces nothing yet, so the next line still reads the old text.
    EXPECT_TRUE(mFile.Close());
    EXPECT_EQ(mFolder.Read("scene.obj"), "old");
    EXPECT_TRUE(mFile.Finish());
    EXPECT_FALSE(mFile.IsCreated());
    EXPECT_EQ(mFolder.Read("scene.obj"), "v 0.500000\nend");

    // What opens the file by itself.
    ASSERT_TRUE(mFile.Create(mPath.c_str()));
    // Writing "old" through another stream makes the finished file equal to the first one, so
    // IsUntouched can be used again.
    std::ofstream(std::string(mFile.GetPath())) << "old";
    EXPECT_TRUE(mFile.Finish());
    EXPECT_TRUE(IsUntouched());

    { KOzaOutputFile().Create(mPath.c_str()); }
    // The temporary ended without Finish. A file left by it would raise the count in the folder to
    // 2.
    EXPECT_TRUE(IsUntouched());
}

TEST_F(KOzaOutputFileTest, RefusesWhatCannotBeWritten) {
    EXPECT_FALSE(mFile.Create((mFolder / "none/scene.obj").c_str()));
    EXPECT_FALSE(mFile.Create(mFolder.GetPath().c_str()));
    // The folder still allows new files, so the refusal has to come from the permissions of the
    // old file.
    std::filesystem::permissions(mPath, std::filesystem::perms::owner_read);
    EXPECT_FALSE(mFile.Create(mPath.c_str()));
    EXPECT_FALSE(mFile.IsCreated());
    EXPECT_FALSE(mFile.Finish());
    EXPECT_TRUE(IsUntouched());
}

TEST_F(KOzaOutputFileTest, AFullDiskCostsNothing) {
    const std::string text(10000, 'x');
    // The text needs 10000 bytes, so even the largest room is one byte short.
    for (const rlim_t room : {0, 1, 4096, 9999}) {
        const FullDisk disk(room);
        ASSERT_TRUE(mFile.Create(mPath.c_str()));
        mFile.Print(text.c_str());
        // What Print returns is not looked at, so Close has to report the failed write.
        EXPECT_FALSE(mFile.Close()) << room;
        EXPECT_FALSE(mFile.Finish()) << room;
        // Clears away the partial file before the folder is counted, and readies mFile for the
        // next Create.
        mFile.Discard();
        EXPECT_TRUE(IsUntouched()) << room;
    }
}

} // namespace
} // namespace ozaplugins_200602
