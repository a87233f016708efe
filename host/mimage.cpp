/*
 * Loads uncompressed BMP and TIFF pictures and saves BMP. The whole file is read into memory, and
 * every number is then fetched by its place, with checks against the file's size. Both readers
 * fill the same kind of picture: four bytes per pixel in the order red, green, blue, alpha, with
 * the bottom row first. The image takes the pixels over only after a reader has succeeded.
 */
#include "host/api/mglobal.h"
#include "host/call.h"

#include <cstdint>
#include <fstream>
#include <iterator>

using tavo::Allow;

namespace {

/// Reads numbers out of a file's bytes; what lies outside the file reads as 0.
class FileBytes {
public:
    // A file that can't be opened leaves no bytes. Its signature then reads as 0, which both
    // readers reject.
    explicit FileBytes(const char* name) {
        std::ifstream file(name, std::ios::binary);
        mBytes.assign(std::istreambuf_iterator<char>(file), {});
    }

    std::size_t GetSize() const { return mBytes.size(); }
    // Subtracts instead of adding place and size, so huge values from a damaged file can't wrap
    // around. The first comparison keeps the subtraction from going below zero.
    bool Has(std::uint64_t place, std::uint64_t size) const {
        return place <= mBytes.size() && size <= mBytes.size() - place;
    }

    // Collects the bytes from the highest to the lowest. The little-endian bytes 34 12 (hex) are
    // visited backwards and give 0x1234. The width may be 4 at most, as higher bytes would be
    // shifted out.
    std::uint32_t Get(std::uint64_t place, int width, bool bigEndian = false) const {
        std::uint32_t number = 0;
        for (int i = 0; i < width; i++) {
            const std::uint64_t at = place + std::uint64_t(bigEndian ? i : width - 1 - i);
            number = number << 8 | (at < mBytes.size() ? static_cast<unsigned char>(mBytes[at]) : 0);
        }
        return number;
    }

private:
    std::vector<char> mBytes;
};

struct Picture {
    unsigned width = 0, height = 0;
    std::vector<unsigned char> pixels;

    /// False when the file can't hold that many pixels.
    bool Resize(std::uint64_t newWidth, std::uint64_t newHeight, std::size_t fileSize) {
        // Demands at least one file byte per pixel, which bounds the memory a false header can
        // claim: 1000 by 2000 needs a file of 2,000,000 bytes or more. Dividing avoids the
        // overflow that multiplying two large sizes could cause.
        if (!newWidth || !newHeight || newWidth > fileSize || newHeight > fileSize / newWidth)
            return false;
        width = unsigned(newWidth);
        height = unsigned(newHeight);
        // Filling with 255 makes pictures with three channels opaque, since their readers never
        // write the fourth byte.
        pixels.assign(std::size_t(newWidth * newHeight * 4), 255);
        return true;
    }

    unsigned char* GetPixel(unsigned x, unsigned rowFromBottom) {
        return &pixels[(std::size_t(rowFromBottom) * width + x) * 4];
    }
};

bool ReadBmp(const FileBytes& file, Picture& picture) {
    const auto start = file.Get(10, 4);
    // Read as signed for the sake of the row order. It is widened to 64 bits before taking the
    // absolute value, because the lowest 32-bit number has no positive counterpart.
    const auto height = std::int32_t(file.Get(22, 4));
    const unsigned depth = file.Get(28, 2) / 8;
    const bool isPlain = file.Get(0, 2) == 0x4D42 && file.Get(30, 4) == 0 && (depth == 3 || depth == 4);
    // A negative height means that the top row comes first.
    if (!isPlain ||
        !picture.Resize(file.Get(18, 4), std::uint64_t(std::abs(std::int64_t(height))), file.GetSize()))
        return false;

    // BMP rows are padded to a multiple of four bytes: 5 pixels of 3 bytes take 15, rounded up to
    // 16.
    const std::uint64_t rowSize = (std::uint64_t(picture.width) * depth + 3) / 4 * 4;
    // The last row is counted without its padding, so a file that ends right after the last pixel
    // is accepted. Resize has refused a height of 0, so the subtraction can't wrap.
    if (!file.Has(start, rowSize * (picture.height - 1) + std::uint64_t(picture.width) * depth))
        return false;
    for (unsigned row = 0; row < picture.height; row++)
        for (unsigned x = 0; x < picture.width; x++) {
            unsigned char* pixel = picture.GetPixel(x, height > 0 ? row : picture.height - 1 - row);
            // The file stores blue, green, red and then alpha, so places 0, 1, 2, 3 go to 2, 1, 0,
            // 3.
            for (unsigned i = 0; i < depth; i++)
                pixel[i == 3 ? 3 : 2 - i] =
                    static_cast<unsigned char>(file.Get(start + row * rowSize + x * depth + i, 1));
        }
    return true;
}

bool ReadTiff(const FileBytes& file, Picture& picture) {
    // Both byte order marks consist of two equal bytes, so they read the same before the order is
    // known.
    const bool big = file.Get(0, 2) == 0x4D4D;
    if (!big && file.Get(0, 2) != 0x4949)
        return false;

    // The directory's entries: number, type (3: two bytes), count, then the value or the place of the values.
    const std::uint64_t directory = file.Get(4, 4, big);
    if (!file.Has(directory, 2 + 12 * std::uint64_t(file.Get(directory, 2, big))))
        return false;
    // Returns one value of a tag, or the given fallback when the tag is absent, has too few values
    // or points outside the file.
    const auto find = [&](unsigned tag, std::uint32_t index, std::uint32_t missing) {
        for (unsigned entry = 0; entry < file.Get(directory, 2, big); entry++) {
            const std::uint64_t at = directory + 2 + entry * 12;
            if (file.Get(at, 2, big) != tag)
                continue;
            const int width = file.Get(at + 2, 2, big) == 3 ? 2 : 4;
            const std::uint64_t count = file.Get(at + 4, 4, big);
            if (index >= count)
                return missing;
            const std::uint64_t size = count * unsigned(width);
            // Values that fit into four bytes stand in the entry itself, otherwise the entry holds
            // their place. Two numbers of two bytes are read at once, while three take 6 bytes and
            // are looked up elsewhere.
            const std::uint64_t values = size <= 4 ? at + 8 : file.Get(at + 8, 4, big);
            const std::uint64_t place = values + std::uint64_t(index) * unsigned(width);
            return file.Has(place, std::uint64_t(width)) ? file.Get(place, width, big) : missing;
        }
        return missing;
    };
    // The third argument decides what an absent tag means. Most fallbacks let the picture pass,
    // but the one for tag 258 is 1, so a file that doesn't state 8 bits is refused.
    const unsigned depth = find(277, 0, 1);
    // Uncompressed bytes of red, green and blue, pixel after pixel in strips: neither in planes nor in tiles.
    // The top row comes first, and the highest bit of a byte.
    const bool isPlain = find(259, 0, 1) == 1 && find(258, 0, 1) == 8 && (depth == 3 || depth == 4) &&
                         find(262, 0, 2) == 2 && find(284, 0, 1) == 1 && find(322, 0, 0) == 0 &&
                         find(274, 0, 1) == 1 && find(266, 0, 1) == 1;
    if (!isPlain || !picture.Resize(find(256, 0, 0), find(257, 0, 0), file.GetSize()))
        return false;

    // Without the tag, one strip holds the whole picture, so Resize must have set the height
    // before. The lower limit of 1 prevents a division by zero below.
    const unsigned rowsInStrip = std::max(1u, find(278, 0, picture.height));
    for (unsigned row = 0; row < picture.height; row++) {
        // With 8 rows in a strip, row 10 is row 2 of strip 1. A strip can't begin at 0, where the
        // header is, so 0 serves as the sign of a missing one.
        const std::uint64_t strip = find(273, row / rowsInStrip, 0);
        const std::uint64_t start = strip + std::uint64_t(row % rowsInStrip) * picture.width * depth;
        if (strip == 0 || !file.Has(start, std::uint64_t(picture.width) * depth))
            return false;
        for (unsigned x = 0; x < picture.width; x++)
            for (unsigned i = 0; i < depth; i++)
                picture.GetPixel(x, picture.height - 1 - row)[i] =
                    static_cast<unsigned char>(file.Get(start + std::uint64_t(x) * depth + i, 1));
    }
    return true;
}

// Appends the lowest byte first, as BMP wants it: 54 in four bytes becomes 36 00 00 00 in hex.
void Put(std::string& text, std::uint32_t number, int width) {
    for (int i = 0; i < width; i++)
        text += char(number >> (8 * i) & 255);
}

} // namespace

MStatus MImage::readFromFile(const MString& name) {
    MStatus status;
    const FileBytes file(name.asChar());
    Picture picture;
    // The TIFF reader is tried only when the BMP reader has refused. On failure the image keeps
    // its former size and pixels, even if a reader had already begun to fill the picture.
    if (Allow(ReadBmp(file, picture) || ReadTiff(file, picture), &status)) {
        mWidth = picture.width;
        mHeight = picture.height;
        mPixels = std::move(picture.pixels);
    }
    return status;
}

MStatus MImage::writeToFile(const MString& name, const MString& format) const {
    MStatus status;
    if (!Allow(format == "bmp" && !mPixels.empty(), &status, MStatus::kNotAllowed))
        return status;

    std::string text = "BM";
    // The two headers take 14 and 40 bytes, so the pixels start at 54. The positive height
    // declares the bottom row first, which is how the pixels are stored.
    for (const std::uint32_t number : {std::uint32_t(54 + mPixels.size()), 0u, 54u, 40u, mWidth, mHeight})
        Put(text, number, 4);
    Put(text, 1, 2);
    Put(text, 32, 2);
    for (const std::uint32_t number : {0u, std::uint32_t(mPixels.size()), 0u, 0u, 0u, 0u})
        Put(text, number, 4);
    // Swaps red and blue as ReadBmp does. Rows need no padding, since four bytes per pixel always
    // give a multiple of four.
    for (std::size_t pixel = 0; pixel < mPixels.size(); pixel += 4)
        for (const int part : {2, 1, 0, 3})
            text += char(mPixels[pixel + part]);

    std::ofstream file(name.asChar(), std::ios::binary);
    file << text;
    // Closing flushes the buffer, so a write that fails only then, for instance on a full disk,
    // still shows in the stream's state below.
    file.close();
    return file ? MStatus::kSuccess : MStatus::kFailure;
}

MStatus MImage::getSize(unsigned& width, unsigned& height) const {
    MStatus status;
    if (Allow(!mPixels.empty(), &status)) {
        width = mWidth;
        height = mHeight;
    }
    return status;
}
