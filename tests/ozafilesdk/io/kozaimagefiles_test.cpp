/*
 * Exercises how image files are found beside an exported or imported file, recognised as images,
 * and copied into the folder of an export under names that do not clash. The tests run on real
 * files in scratch directories. To stage a race with another program or a disk without hard links,
 * this program defines its own link function, steered by two static variables that a test sets
 * before it copies.
 */
#include "ozafilesdk/io/kozaimagefiles.h"

#include "kbaselib/kpath.h"
#include "tests/kbaselib/scratchdirectory.h"
#include "tests/token/projectfolder.h"

#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <functional>
#include <unistd.h>
#include <utility>

/// What another program does right before a file gets its name.
static std::function<void()> sMeanwhile;
/// What disks without links answer.
static int sLinkError = 0;

// The linker prefers this definition to that of the C library, so calls to link from the tested
// code end up here. The hook is cleared before it runs and so acts on the first call only. The
// real work goes to linkat, as calling link would come back here.
extern "C" int link(const char* from, const char* to) noexcept {
    if (const auto meanwhile = std::exchange(sMeanwhile, nullptr))
        meanwhile();
    errno = sLinkError;
    return sLinkError == 0 ? linkat(AT_FDCWD, from, AT_FDCWD, to, 0) : -1;
}

namespace ozaplugins_200602 {
namespace {

TEST(KOzaImageFilesTest, FindsImagesBesideTheFileThatNamesThem) {
    const ScratchDirectory folder;
    std::filesystem::create_directory(folder / "maps");
    folder.Write("maps/wood.png", "wood");
    const std::string file = folder / "chair.obj";
    const std::string found(ozaplugins_200602_KBaselib::KCleanPath((folder / "maps/wood.png").c_str()));
    folder.Write("oak.png", "oak");
    const std::string beside(ozaplugins_200602_KBaselib::KCleanPath((folder / "oak.png").c_str()));
    // A name that leads to no regular file is answered unchanged, be it a folder, an empty name or
    // an image that lies in maps only. When a full path from elsewhere does not exist, its last
    // part is looked for beside the file: oak.png is there, wood.png is not.
    const struct {
        std::string Name, Path;
    } cases[] = {
        {"maps/wood.png", found},
        {"maps\\wood.png", found},
        {"./maps/wood.png", found},
        {found, found},
        {"wood.png", "wood.png"},
        {"maps", "maps"},
        {"C:\\wood.png", "C:\\wood.png"},
        {"", ""},
        // Their folders were those of another machine.
        {"C:\\Users\\Bob\\oak.png", beside},
        {"/Volumes/art/oak.png", beside},
    };
    for (const auto& [name, path] : cases)
        EXPECT_EQ(std::string(GetImagePath(file.c_str(), name.c_str())), path);
}

TEST(KOzaImageFilesTest, KnowsImagesByTheirNamesAndByHowTheyBegin) {
    const ScratchDirectory folder;
    folder.Write("wood.PNG", "anything");
    folder.Write("wood.0001", "\x89PNG\r\n\x1a\n...");
    folder.Write("wood.yuv", "Some formats begin like nothing else.");
    folder.Write("key", "-----BEGIN");
    folder.Write("BMnotes", "BM is short for bump map.");
    std::filesystem::create_symlink("key", folder / "link.png");
    std::filesystem::create_symlink("wood.PNG", folder / "link");
    // An extension is enough whatever its case and the content, and without a known one the PNG
    // signature decides. The two letters BM, with which BMP files begin, do not suffice alone. For
    // a link the target counts: link leads to wood.PNG and is an image, link.png leads to key and
    // is none.
    const struct {
        const char* Name;
        bool IsImage;
    } cases[] = {{"wood.PNG", true}, {"wood.0001", true}, {"wood.yuv", true},  {"link", true},
                 {"key", false},     {"BMnotes", false},  {"link.png", false}, {"none.png", false}};
    for (const auto& [name, isImage] : cases)
        EXPECT_EQ(IsImageFile((folder / name).c_str()), isImage) << name;
}

// Provides an out folder for the export and three source folders, so that different images can
// share one file name.
class KOzaImageCopiesTest : public testing::Test {
protected:
    KOzaImageCopiesTest() {
        for (const char* name : {"out", "oak", "pine", "ash"})
            std::filesystem::create_directory(mFolder / name);
    }

    /// Exports the images, each a path and a content, and answers the names of their copies. An image without
    /// content is missing.
    std::vector<std::string> Export(std::initializer_list<std::pair<std::string, std::string>> images,
                                    int longestName = 0) {
        // Each export starts with a fresh object, so whatever it knows of earlier exports must
        // come from the files in the out folder.
        KOzaImageCopies copies;
        copies.Begin((mFolder / "out/chair.obj").c_str(), longestName);
        std::vector<std::string> names;
        for (const auto& [path, content] : images) {
            const std::string image = mFolder / path;
            std::filesystem::remove(image);
            if (!content.empty())
                mFolder.Write(path, content);
            EXPECT_TRUE(copies.Copy(image.c_str(), mMessage)) << path;
            names.emplace_back(copies.GetName(image.c_str()));
            if (!content.empty()) {
                EXPECT_EQ(mFolder.Read("out/" + names.back()), content) << path;
            }
        }
        EXPECT_STREQ(mMessage, "");
        return names;
    }

    const ScratchDirectory mFolder;
    KString mMessage;
};

TEST_F(KOzaImageCopiesTest, GivesEachImageACopyOfItsOwn) {
    // The second oak, pine and ash images get numbers as their contents differ, while the other
    // spelling of the pine path leads to the same copy. Wood.png clashes with wood.png, because
    // names within one export are compared without regard to case. The second round finds equal
    // contents and so makes no new files.
    const std::vector<std::string> names = {"wood.png", "wood1.png", "wood2.png", "wood1.png", "Wood3.png"};
    for (int round = 0; round < 2; ++round)
        EXPECT_EQ(Export({{"oak/wood.png", "oak"},
                          {"pine/wood.png", "pine"},
                          {"ash/wood.png", "ash"},
                          {"pine/../pine/wood.png", "pine"},
                          {"ash/Wood.png", "Ash"}}),
                  names);

    // A repainted image comes anew. The others find their copies, and so does one that has gone meanwhile.
    const std::vector<std::string> repainted = {"wood3.png", "wood1.png", "wood2.png"};
    // The names wood.png, wood1.png and wood2.png hold other contents, so the new image takes
    // wood3.png. That name is free only on a disk that tells it from Wood3.png.
    EXPECT_EQ(Export({{"oak/wood.png", "new"}, {"pine/wood.png", "pine"}, {"ash/wood.png", "ash"}}),
              repainted);
    EXPECT_EQ(mFolder.Read("out/wood.png"), "oak");
    EXPECT_EQ(Export({{"ash/wood.png", ""}}).front(), "wood.png");
}

TEST_F(KOzaImageCopiesTest, WritesOverNothingAndThroughNoLink) {
    std::filesystem::create_symlink("elsewhere.png", mFolder / "out/wood.png");
    mFolder.Write("out/concrete.png", "old");
    mFolder.Write("out/reinforced.png", "old");
    mFolder.Write("out/damassé.png", "old");
    // With at most 12 bytes, concrete.png fits but concrete1.png does not, so the stem loses a
    // letter. The name reinforced.png is too long from the start and is not cut. In UTF-8 the é
    // takes two bytes and goes as a whole, since cutting one byte would leave half a character.
    const std::vector<std::string> names = {"wood1.png", "concret1.png", "reinforced1.png", "damass1.png"};
    EXPECT_EQ(Export({{"oak/wood.png", "oak"},
                      {"oak/concrete.png", "new"},
                      {"oak/reinforced.png", "new"},
                      {"oak/damassé.png", "new"}},
                     12),
              names);
    // The link in the out folder leads to no file, yet its name counts as taken and nothing is
    // written through it.
    EXPECT_FALSE(std::filesystem::exists(mFolder / "out/elsewhere.png"));

    // The first export made concret1.png. With 2 to 9 taken as well, the number needs two digits
    // and the stem gives up another letter: 6 + 2 + 4 = 12.
    for (int i = 2; i < 10; ++i)
        mFolder.Write("out/concret" + std::to_string(i) + ".png", "old");
    EXPECT_EQ(Export({{"oak/concrete.png", "newer"}}, 12).front(), "concre10.png");
}

/// Two programs export into one folder.
TEST_F(KOzaImageCopiesTest, AnotherProgramMayTakeANameFirst) {
    for (const int linkError : {0, EPERM}) {
        for (const auto& [content, name] :
             {std::pair("theirs", "wood1.png"), std::pair("ours", "wood.png")}) {
            sLinkError = linkError;
            // Other content under the wanted name forces the next number, while equal content can
            // be shared.
            sMeanwhile = [&] { mFolder.Write("out/wood.png", content); };
            EXPECT_EQ(Export({{"oak/wood.png", "ours"}}).front(), name) << linkError;
            // An empty hook proves that the copy went through link.
            EXPECT_FALSE(sMeanwhile);
            EXPECT_EQ(mFolder.Read("out/wood.png"), content);
            std::filesystem::remove(mFolder / "out/wood.png");
            std::filesystem::remove(mFolder / "out/wood1.png");
            // Nothing else may remain, such as a temporary file from the attempt that lost the
            // name.
            EXPECT_TRUE(std::filesystem::is_empty(mFolder / "out"));
        }
        EXPECT_EQ(Export({{"oak/wood.png", "ours"}}).front(), "wood.png") << linkError;
        std::filesystem::remove(mFolder / "out/wood.png");
    }
    // The variable is static and would otherwise affect later tests.
    sLinkError = 0;
}

/// The temporary folder may be on another disk, so no copy can come from there.
TEST_F(KOzaImageCopiesTest, AFileWithoutAFolderHasItsCopiesBesideIt) {
    const TemporaryFolder temporary(mFolder / "tmp");
    // With its folder gone, a copy that went by way of the temporary folder would fail.
    std::filesystem::remove(mFolder / "tmp");
    mFolder.Write("oak/wood.png", "wood");
    const std::filesystem::path before = std::filesystem::current_path();
    // The name chair.obj has no folder, so its copies belong in the current one. The old one is
    // restored before the result is checked.
    std::filesystem::current_path(mFolder / "out");
    KOzaImageCopies copies;
    copies.Begin("chair.obj");
    EXPECT_TRUE(copies.Copy((mFolder / "oak/wood.png").c_str(), mMessage)) << mMessage;
    std::filesystem::current_path(before);
    EXPECT_EQ(mFolder.Read("out/wood.png"), "wood");
}

TEST_F(KOzaImageCopiesTest, TellsWhatIsNotCopied) {
    const std::string missing = mFolder / "none.png", secret = mFolder / "key",
                      full = mFolder / "oak/sand.png";
    mFolder.Write("key", "-----BEGIN");
    mFolder.Write("oak/sand.png", "sand");
    KOzaImageCopies copies;
    copies.Begin((mFolder / "out/chair.obj").c_str());
    const std::string copy(ozaplugins_200602_KBaselib::KCleanPath((mFolder / "out/sand.png").c_str()));
    // The source files must be written before this object makes writing fail.
    const FullDisk disk(1);
    for (const std::string& image : {full, missing, secret})
        EXPECT_FALSE(copies.Copy(image.c_str(), mMessage));
    // Each failure appends its own line, in the order of the calls, and does not keep the next
    // image from being tried.
    EXPECT_EQ(std::string(mMessage), "Error writing texture file \"" + copy +
                                         "\".\nUnable to locate texture file \"" + missing + "\".\n\"" +
                                         secret + "\" is not copied, as it is no image.\n");
    EXPECT_TRUE(std::filesystem::is_empty(mFolder / "out"));
}

} // namespace
} // namespace ozaplugins_200602
