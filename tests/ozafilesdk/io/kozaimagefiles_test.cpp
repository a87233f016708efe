#include "ozafilesdk/io/kozaimagefiles.h"

#include "kbaselib/kpath.h"
#include "tests/kbaselib/scratchdirectory.h"
#include "tests/token/projectfolder.h"

#include <filesystem>

namespace ozaplugins_200602 {
namespace {

TEST(KOzaImageFilesTest, FindsImagesBesideTheFileThatNamesThem) {
    const ScratchDirectory folder;
    std::filesystem::create_directory(folder / "maps");
    folder.Write("maps/wood.png", "wood");
    const std::string file = folder / "chair.obj";
    const std::string found(ozaplugins_200602_KBaselib::KCleanPath((folder / "maps/wood.png").c_str()));
    const struct {
        std::string Name, Path;
    } cases[] = {
        {"maps/wood.png", found}, {"maps\\wood.png", found}, {"./maps/wood.png", found},       {found, found},
        {"wood.png", "wood.png"}, {"maps", "maps"},          {"C:\\wood.png", "C:\\wood.png"}, {"", ""},
    };
    for (const auto& [name, path] : cases)
        EXPECT_EQ(std::string(GetImagePath(file.c_str(), name.c_str())), path);
}

TEST(KOzaImageCopiesTest, GivesEachImageACopyOfItsOwn) {
    const ScratchDirectory folder;
    for (const char* name : {"out", "oak", "pine"})
        std::filesystem::create_directory(folder / name);
    folder.Write("oak/wood.png", "oak");
    folder.Write("pine/Wood.png", "pine");
    folder.Write("oak/grass.png", "grass");
    folder.Write("out/grass.png", "edited");
    const std::string pine = folder / "pine/Wood.png";
    const std::string missing = folder / "none.png";

    KOzaImageCopies copies;
    copies.Begin((folder / "out/chair.obj").c_str());
    KString message;
    EXPECT_TRUE(copies.Copy((folder / "oak/wood.png").c_str(), message));
    EXPECT_TRUE(copies.Copy(pine.c_str(), message));
    EXPECT_TRUE(copies.Copy((folder / "pine/../pine/Wood.png").c_str(), message));
    EXPECT_TRUE(copies.Copy((folder / "oak/grass.png").c_str(), message));
    EXPECT_STREQ(message, "");
    EXPECT_STREQ(copies.GetName(pine.c_str()), "Wood1.png");
    EXPECT_EQ(folder.Read("out/wood.png"), "oak");
    EXPECT_EQ(folder.Read("out/Wood1.png"), "pine");
    EXPECT_EQ(folder.Read("out/grass.png"), "edited");

    folder.Write("oak/sand.png", "sand");
    const std::string copy(ozaplugins_200602_KBaselib::KCleanPath((folder / "out/sand.png").c_str()));
    const FullDisk disk(1);
    EXPECT_FALSE(copies.Copy((folder / "oak/sand.png").c_str(), message));
    EXPECT_FALSE(copies.Copy(missing.c_str(), message));
    EXPECT_EQ(std::string(message), "Error writing texture file \"" + copy +
                                        "\".\nUnable to locate texture file \"" + missing + "\".\n");
}

} // namespace
} // namespace ozaplugins_200602
