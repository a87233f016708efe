#include "ozafilesdk/io/kozaimagefiles.h"

#include "kbaselib/kpath.h"
#include "tests/kbaselib/scratchdirectory.h"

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

} // namespace
} // namespace ozaplugins_200602
