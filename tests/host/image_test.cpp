/*
 * Checks that the image reader takes small TIFF and BMP files and refuses damaged or unsupported
 * ones. The tests build the files byte by byte as strings, and the fixture writes each to one
 * temporary file and has it read. Cutting a valid file at each length shows that no missing byte
 * goes unnoticed.
 */
#include "host/api/mglobal.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace {

class ImageTest : public testing::Test {
protected:
    ~ImageTest() override { std::filesystem::remove(mName); }

    bool Read(const std::string& bytes) {
        // The stream is a temporary, so it is closed and its bytes are written before the image is
        // read. Each call replaces the file's former content.
        std::ofstream(mName, std::ios::binary) << bytes;
        return bool(image.readFromFile(mName.string()));
    }

    // Lowest byte first, as both formats here store numbers: Number(258, 2) gives the bytes 2 and
    // 1.
    static std::string Number(std::uint64_t number, int width) {
        std::string bytes;
        for (int i = 0; i < width; i++)
            bytes += char(number >> 8 * i & 255);
        return bytes;
    }

    /// Two rows of two pixels, red and green above blue and white, with one more entry in the directory.
    static std::string MakeTiff(unsigned tag = 305, unsigned value = 0) {
        const std::pair<unsigned, unsigned> entries[] = {{256, 2}, {257, 2}, {258, 8},   {262, 2},
                                                         {273, 8}, {277, 3}, {278, 100}, {tag, value}};
        // The length is given because the pixels contain zero bytes, at which the string would
        // otherwise end.
        const std::string pixels("\xff\0\0\0\xff\0\0\0\xff\xff\xff\xff", 12);
        // The header takes 8 bytes and the pixels 12, so the directory starts at 20. Its entries
        // follow from 22 on, 12 bytes each, and the file ends at 122.
        std::string bytes = "II*" + Number(0, 1) + Number(20, 4) + pixels + Number(8, 2);
        for (const auto& [number, content] : entries)
            bytes += Number(number, 2) + Number(3, 2) + Number(1, 4) + Number(content, 4);
        return bytes + Number(0, 4);
    }

    MImage image;

private:
    // The process id keeps test runs at the same time from writing to one file.
    const std::filesystem::path mName =
        std::filesystem::temp_directory_path() / ("tavoimage" + std::to_string(getpid()));
};

TEST_F(ImageTest, FilesThatAreCutOffAreRefused) {
    const std::string tiff = MakeTiff();
    ASSERT_TRUE(Read(tiff));
    const unsigned char* pixels = image.pixels();
    EXPECT_TRUE(pixels[2] == 255 && pixels[4] == 255 && pixels[8] == 255 && pixels[9] == 0)
        << "bottom row first";

    std::string bmp = "BM" + Number(0, 8) + Number(54, 4) + Number(40, 4) + Number(2, 4) + Number(2, 4) +
                      Number(1, 2) + Number(32, 2) + std::string(24, '\0') + std::string(16, '\x7f');
    ASSERT_TRUE(Read(bmp));
    EXPECT_EQ(image.pixels()[15], 0x7f);
    for (std::size_t size = 0; size < bmp.size(); size++)
        EXPECT_FALSE(Read(bmp.substr(0, size))) << size;
    // Nothing follows the directory but the place of another one.
    for (std::size_t size = 0; size < tiff.size() - 4; size++)
        EXPECT_FALSE(Read(tiff.substr(0, size))) << size;

    // A strip for each row, their places listed at the end of the file.
    std::string strips = tiff + Number(8, 4) + Number(14, 4);
    // The entry for the strips' places is the fifth, at 22 + 4 * 12 = 70, and its type starts at
    // 72. It now names two long numbers at the old end of the file: 8 and 14, one row of 6 bytes
    // apart.
    strips.replace(72, 10, Number(4, 2) + Number(2, 4) + Number(tiff.size(), 4));
    // The value of the seventh entry, at 94 + 8, becomes one row per strip.
    strips.replace(102, 2, Number(1, 2));
    ASSERT_TRUE(Read(strips));
    for (std::size_t size = 0; size < strips.size(); size++)
        EXPECT_FALSE(Read(strips.substr(0, size))) << size;
}

TEST_F(ImageTest, TiffFilesOfOtherLayoutsAreRefused) {
    struct Case {
        const char* layout;
        unsigned tag, value;
    };
    const Case cases[] = {
        {"planes", 284, 2}, {"tiles", 322, 16}, {"bottom row first", 274, 4}, {"lowest bit first", 266, 2}};
    // The same tag with its ordinary value is accepted, so it is the value 2 that gets refused
    // below.
    EXPECT_TRUE(Read(MakeTiff(284, 1)));
    for (const Case& row : cases)
        EXPECT_FALSE(Read(MakeTiff(row.tag, row.value))) << row.layout;
}

} // namespace
