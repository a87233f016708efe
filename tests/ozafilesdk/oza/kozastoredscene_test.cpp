#include "tests/ozafilesdk/oza/fullscene.h"
#include "tests/ozafilesdk/oza/scenefilefixture.h"
#include "tests/ozafilesdk/storedtext.h"

#include "kbaselib/kalloc.h"
#include "ozafilesdk/media/kozatexture.h"

#include <algorithm>
#include <array>
#include <map>
#include <random>
#include <set>
#include <sstream>

namespace ozaplugins_200602 {
namespace {

/// While it exists, the order in which objects are made says nothing about their addresses.
class ScatteredMemory {
public:
    ScatteredMemory() { SetMallocHandler(&Allocate); }
    ~ScatteredMemory() {
        SetMallocHandler(std::malloc);
        for (const auto& [size, blocks] : mSpareBlocks)
            std::for_each(blocks.begin(), blocks.end(), std::free);
        mSpareBlocks.clear();
    }

private:
    static void* Allocate(std::size_t size) {
        if (size > 4096)
            return std::malloc(size);
        void*& spare = mSpareBlocks[size][mRandom() % 64];
        void* block = spare ? spare : std::malloc(size);
        spare = std::malloc(size);
        return block;
    }

    static inline std::map<std::size_t, std::array<void*, 64>> mSpareBlocks;
    static inline std::minstd_rand mRandom;
};

std::string GetDigest(const std::string& bytes) {
    std::uint64_t hash = 0xcbf29ce484222325;
    for (const unsigned char byte : bytes)
        hash = (hash ^ byte) * 0x100000001b3;
    return std::to_string(hash);
}

/// Where several lines in a row have all been there before, their number and digest stand for them: most
/// objects repeat the defaults of others.
std::string Abridge(const std::string& text) {
    std::string abridged, repeated;
    int repeatedLines = 0;
    const auto finishRepeated = [&] {
        abridged += repeatedLines <= 3 ? repeated
                                       : "(" + std::to_string(repeatedLines) + " lines from above, digest " +
                                             GetDigest(repeated) + ")\n";
        repeated.clear();
        repeatedLines = 0;
    };

    std::set<std::string> known;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        const std::size_t indentation = std::min(line.find_first_not_of(' '), line.size());
        if (known.insert(line.substr(indentation)).second) {
            finishRepeated();
            abridged += line + "\n";
        } else {
            repeated += line + "\n";
            ++repeatedLines;
        }
    }
    finishRepeated();
    return abridged;
}

/// Takes out of a binary file what depends on the time of the save: the identifier and the time at the
/// beginning of each section, and the check value before its footer, which is aligned.
std::string MaskTimes(std::string content) {
    static const std::string kFooterTag = "\xF3\x6A\xC5\x18\x9D\x47\xB2\xE0";
    constexpr int kIdentifierAndTime = 80, kCheckAndPadding = 32, kFooter = 128;
    content.erase(0, content.find("FileId"));
    for (std::size_t at = 0; (at = content.find("FileId", at)) != std::string::npos;)
        content.replace(at, kIdentifierAndTime, kIdentifierAndTime, ' ');
    for (std::size_t at = 0; (at = content.find(kFooterTag, at)) != std::string::npos; ++at)
        content.replace(at - kFooter - kCheckAndPadding, kCheckAndPadding, kCheckAndPadding, ' ');
    return content;
}

/// Every build writes the same bytes, whatever its addresses: those that the stored file describes.
TEST_F(SceneFileTest, WritesTheStoredBytes) {
    const ScatteredMemory memory;
    KOzaScene* scene = mManager->CreateKOzaScene();
    FillScene(*scene);
    // Other names are also stored as the way from the folder of the test to the image.
    mManager->FindKOzaTexture("Freckles")->SetFileName("C:/freckles.tif");

    std::string text;
    for (const auto format : {KOzaExporter::eOZAASCII, KOzaExporter::eOZABinary, KOzaExporter::eOZA5ASCII,
                              KOzaExporter::eOZA5Binary}) {
        ASSERT_TRUE(Save(*scene, format));
        const std::string content = mFolder.Read(kFileName);
        const bool isText = format == KOzaExporter::eOZAASCII || format == KOzaExporter::eOZA5ASCII;
        text += KString("== ") + KOzaExporter::GetFileFormatDescription(format) + "\n";
        text += isText ? Abridge(content.substr(content.find("\nCreator:") + 1))
                       : std::to_string(content.size()) + " bytes, digest " + GetDigest(MaskTimes(content)) +
                             "\n";
    }
    ExpectStored(text, "oza/fullscene.txt");
}

} // namespace
} // namespace ozaplugins_200602
