/*
 * Checks TIFF images on their way to and from disk, then the converters and thumbnails that a
 * manager hands out. The TIFF tests work from both ends: what our writer produced is inspected
 * through libtiff itself, and files put together with libtiff, many of them unusable, are given to
 * our reader. Pixels are a running count, so a lost or swapped byte shows up in the comparison.
 * Signal handlers, file size limits and libtiff's message handlers belong to the whole process, so
 * tests that change them put them back.
 */
#include "ozafilesdk/media/kozaimageconverter.h"

#include "../nodes/scenefixture.h"
#include "kbaselib/kfile.h"
#include "ozafilesdk/media/kozathumbnail.h"
#include "tests/kbaselib/scratchdirectory.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <tiffio.h>

#include <csignal>
#include <filesystem>
#include <functional>
#include <numeric>
#include <string>
#include <vector>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

static int sWaits = 0;

// Stands in for the C library's function in this test program: it reports success without flushing
// anything, and sWaits tells how often it was asked.
extern "C" int fsync(int) {
    ++sWaits;
    return 0;
}

namespace {

// Yields 1, 2, 3 and so on; after 255 the unsigned char wraps to 0, so long buffers repeat every
// 256 bytes.
std::vector<unsigned char> Count(std::size_t size) {
    std::vector<unsigned char> bytes(size);
    std::iota(bytes.begin(), bytes.end(), static_cast<unsigned char>(1));
    return bytes;
}

void Fill(ImageConverterBuffer& buffer, int width, int height, int colorMode, char bytesPerPixel) {
    buffer.Init(width, height, true, colorMode, bytesPerPixel);
    const auto bytes = Count(buffer.GetRowSize() * height);
    std::copy(bytes.begin(), bytes.end(), buffer.mPixels);
}

std::vector<unsigned char> GetPixels(const ImageConverterBuffer& buffer) {
    return {buffer.mPixels, buffer.mPixels + buffer.GetRowSize() * buffer.mHeight};
}

// Both handlers are global to libtiff. The setters return the previous ones, which the destructor
// needs to restore them.
class TiffTest : public testing::Test {
protected:
    // The library reports damaged files by itself.
    TiffTest() : mHandler(TIFFSetErrorHandler(nullptr)), mWarnings(TIFFSetWarningHandler(nullptr)) {}
    ~TiffTest() override {
        TIFFSetErrorHandler(mHandler);
        TIFFSetWarningHandler(mWarnings);
    }

    /// An RGB image of 4 x 2 pixels in one strip, with whatever the case changes about it.
    void WriteWith(const std::function<void(TIFF*)>& change, int stripBytes) {
        TIFF* file = TIFFOpen(mPath.c_str(), "w");
        TIFFSetField(file, TIFFTAG_IMAGEWIDTH, 4);
        TIFFSetField(file, TIFFTAG_IMAGELENGTH, 2);
        TIFFSetField(file, TIFFTAG_SAMPLESPERPIXEL, 3);
        TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, 8);
        TIFFSetField(file, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB);
        TIFFSetField(file, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
        // Runs after the defaults, so that a case can override any of them, and before the strip,
        // because the tags must be settled once data is written.
        change(file);
        auto bytes = Count(stripBytes);
        // Raw means that libtiff stores the bytes untouched, so a case can lay them out as it
        // likes. The plain image needs 4 * 2 * 3 = 24.
        TIFFWriteRawStrip(file, 0, bytes.data(), stripBytes);
        TIFFClose(file);
    }

    /// What other programs go by, beside what our reader looks at.
    void ExpectTags(int photometric, bool hasAlpha) {
        TIFF* file = TIFFOpen(mPath.c_str(), "r");
        std::uint16_t value = 0, extraCount = 0, *extraTypes = nullptr;
        EXPECT_TRUE(TIFFGetField(file, TIFFTAG_PHOTOMETRIC, &value) && value == photometric);
        // TIFFGetField fails for a tag that is absent, even if the standard has a default, so the
        // orientation must really be in the file.
        EXPECT_TRUE(TIFFGetField(file, TIFFTAG_ORIENTATION, &value) && value == ORIENTATION_TOPLEFT);
        EXPECT_EQ(TIFFGetField(file, TIFFTAG_EXTRASAMPLES, &extraCount, &extraTypes), hasAlpha);
        EXPECT_TRUE(!hasAlpha || (extraCount == 1 && *extraTypes == EXTRASAMPLE_ASSOCALPHA));
        TIFFClose(file);
    }

    // Must stay ahead of mPath, whose initializer uses it; members are initialized in the order of
    // declaration.
    ScratchDirectory mFolder;
    std::string mPath = std::string(mFolder / "image.tif");

private:
    TIFFErrorHandler mHandler;
    TIFFErrorHandler mWarnings;
};

} // namespace

TEST_F(TiffTest, ImagesComeBackAsTheyWereWritten) {
    // Mode 0 is expected as RGB and mode 1 as YCbCr; a fourth byte per pixel must be marked as
    // associated alpha.
    const struct {
        int ColorMode;
        char BytesPerPixel;
        bool Compress;
    } cases[] = {{0, 3, false}, {0, 4, true}, {1, 3, false}, {1, 3, true}};

    for (const auto& test : cases) {
        SCOPED_TRACE(testing::Message() << test.ColorMode << ' ' << int(test.BytesPerPixel) << test.Compress);
        ImageConverterBuffer written, read;
        Fill(written, 3, 2, test.ColorMode, test.BytesPerPixel);
        sWaits = 0;
        ASSERT_TRUE(WriteToTif(mPath.c_str(), test.Compress, written));
        EXPECT_EQ(IsCompressedTif(mPath.c_str()), test.Compress);
        ExpectTags(test.ColorMode == 0 ? PHOTOMETRIC_RGB : PHOTOMETRIC_YCBCR, test.BytesPerPixel == 4);

        // With true as the last argument a successful read also removes the file, which is checked
        // below.
        ASSERT_TRUE(ReadFromTif(mPath.c_str(), read, true));
        EXPECT_TRUE(read.mWidth == 3 && read.mHeight == 2 && read.mColorMode == test.ColorMode);
        EXPECT_EQ(GetPixels(read), GetPixels(written));
        EXPECT_FALSE(FileExist(mPath.c_str()));
    }
    // Waiting for the disk would take seconds for a scene's images, and their originals are still there.
    EXPECT_EQ(sWaits, 0);
}

TEST_F(TiffTest, SharedChromaIsSpreadOverItsPixels) {
    WriteWith(
        [](TIFF* file) {
            TIFFSetField(file, TIFFTAG_IMAGEWIDTH, 3);
            TIFFSetField(file, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_YCBCR);
            TIFFSetField(file, TIFFTAG_YCBCRSUBSAMPLING, 2, 1);
        },
        16);
    ImageConverterBuffer read;
    ASSERT_TRUE(ReadFromTif(mPath.c_str(), read, false));
    // Two neighbours share one chroma pair, stored as Y Y Cb Cr. The first row is 1 2 3 4, 5 6 7 8
    // and gives (1,3,4), (2,3,4), (5,7,8). With a width of 3 the second block is half used, so the
    // 6, and likewise the 14 of the next row, must be dropped.
    EXPECT_EQ(GetPixels(read),
              (std::vector<unsigned char>{1, 3, 4, 2, 3, 4, 5, 7, 8, 9, 11, 12, 10, 11, 12, 13, 15, 16}));
}

TEST_F(TiffTest, WhatCannotBeReadIsRefusedAndStays) {
    const struct {
        const char* Name;
        std::function<void(TIFF*)> Change;
        int StripBytes;
    } cases[] = {
        {"black is zero", [](TIFF* file) { TIFFSetField(file, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK); },
         24},
        {"planes", [](TIFF* file) { TIFFSetField(file, TIFFTAG_PLANARCONFIG, PLANARCONFIG_SEPARATE); }, 24},
        {"16 bits", [](TIFF* file) { TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, 16); }, 48},
        {"2 x 2 shared chroma unless told otherwise",
         [](TIFF* file) { TIFFSetField(file, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_YCBCR); }, 24},
        {"a strip that is missing", [](TIFF* file) { TIFFSetField(file, TIFFTAG_ROWSPERSTRIP, 1); }, 12},
        {"more than the memory",
         [](TIFF* file) {
             // These are 2^32 pixels, a product that becomes 0 in 32 bits, and 12 GiB at three
             // bytes each, while the strip holds just 24 bytes.
             TIFFSetField(file, TIFFTAG_IMAGEWIDTH, 65536);
             TIFFSetField(file, TIFFTAG_IMAGELENGTH, 65536);
         },
         24},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.Name);
        WriteWith(test.Change, test.StripBytes);
        ImageConverterBuffer read;
        // Asks for removal as well, since a file that could not be read must survive even then.
        EXPECT_FALSE(ReadFromTif(mPath.c_str(), read, true));
        EXPECT_TRUE(FileExist(mPath.c_str()));
    }

    // Nobody waits for whoever may write to a pipe.
    const std::string pipe = mFolder / "pipe.tif";
    // A blocking open of a pipe for reading lasts until a writer comes, so a mistake here would
    // show as a hanging test.
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    ImageConverterBuffer read;
    EXPECT_FALSE(ReadFromTif(pipe.c_str(), read, true));
    EXPECT_FALSE(IsCompressedTif(pipe.c_str()));
}

TEST_F(TiffTest, AFullDiskIsAFailure) {
    ImageConverterBuffer buffer, empty;
    EXPECT_FALSE(WriteToTif(mPath.c_str(), false, empty));
    Fill(buffer, 64, 64, 0, 3);
    ASSERT_TRUE(WriteToTif(mPath.c_str(), false, buffer));
    const auto size = std::filesystem::file_size(mPath);

    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // By default this signal ends the process. When it is ignored, a write beyond the limit fails
    // with an error, much as on a full disk.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    // The limits cut off the last byte, half of the file, and part of the 8 byte TIFF header, so
    // failures come both early and late.
    for (const rlim_t limit : {size - 1, size / 2, std::uintmax_t(4)}) {
        // Just the soft limit is lowered; keeping the hard one allows raising it again without
        // privileges.
        const rlimit low{limit, before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &low);
        EXPECT_FALSE(WriteToTif(mPath.c_str(), false, buffer)) << limit;
        // The good file from before must not be left truncated by the failed attempt.
        EXPECT_EQ(std::filesystem::file_size(mPath), size);
    }
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);
}

class KOzaImageConverterTest : public SceneTest {};

TEST_F(KOzaImageConverterTest, AsksTheFunctionOfTheExtension) {
    KOzaImageConverter& converter = *mManager->CreateKOzaImageConverter();
    const auto accept = [](int, KString& name, ImageConverterBuffer&) {
        name = "done";
        return 0;
    };
    const auto refuse = [](int, KString&, ImageConverterBuffer&) { return 1; };
    // A function reports success with 0, which Convert turns into true. The same extension in
    // capitals is registered second and must not displace this one.
    converter.RegisterConverterFunction("tif", accept);
    converter.RegisterConverterFunction("TIF", refuse);
    converter.RegisterConverterFunction("png", refuse);

    ImageConverterBuffer buffer;
    // No extension, a dot that belongs to the folder, a function that refuses, and an extension
    // nobody registered: each leaves the name alone.
    for (const char* unknown : {"wood", "dir.tif/wood", "wood.png", "wood.jpg"}) {
        KString name = unknown;
        EXPECT_FALSE(converter.Convert(0, name, buffer)) << unknown;
        EXPECT_STREQ(name, unknown);
    }
    KString name = "wood.TiF";
    EXPECT_TRUE(converter.Convert(0, name, buffer));
    EXPECT_STREQ(name, "done");

    // Whether or not the refusing function now gets its turn for this extension, the conversion
    // has to fail.
    converter.UnregisterConverterFunction(accept);
    EXPECT_FALSE(converter.Convert(0, name = "wood.tif", buffer));
}

TEST_F(KOzaImageConverterTest, BelongsToItsManager) {
    KOzaImageConverter* first = mManager->CreateKOzaImageConverter();
    KOzaImageConverter* second = mManager->CreateKOzaImageConverter();
    KOzaThumbnail* thumbnail = mManager->CreateKOzaThumbnail();
    mManager->CreateKOzaThumbnail()->SetSize(KOzaThumbnail::k64Pixels);
    EXPECT_EQ(&first->GetManager(), mManager);
    EXPECT_TRUE(mManager->DestroyKOzaImageConverter(first));
    // The remaining converter moves up to index 0.
    EXPECT_EQ(mManager->GetKOzaImageConverter(0), second);
    EXPECT_TRUE(mManager->DestroyKOzaThumbnail(thumbnail));
    EXPECT_FALSE(mManager->DestroyKOzaThumbnail(nullptr));
}

TEST(KOzaThumbnail, AlwaysHoldsAsManyBytesAsItSays) {
    KOzaThumbnail thumbnail;
    // SetThumbnailImage gets no length, so the source must cover the largest image asked for
    // below, 64 * 64 * 4 = 16384 bytes.
    const auto bytes = Count(128 * 128 * 4);
    // Without a size there is no room for an image yet.
    EXPECT_FALSE(thumbnail.SetThumbnailImage(bytes.data()));

    thumbnail.SetSize(KOzaThumbnail::k64Pixels);
    EXPECT_EQ(thumbnail.GetSizeInBytes(), 64 * 64 * 3);
    EXPECT_TRUE(thumbnail.SetThumbnailImage(bytes.data()));

    // Another format after the size, and one that files may hold although nobody knows it.
    for (const int format : {1, 7}) {
        // Changing the format alone must resize the storage from 12288 to 16384 bytes, or the next
        // copy would run past its end. The unknown 7 counts as four bytes per pixel.
        thumbnail.SetDataFormat(KOzaThumbnail::EDataFormat(format));
        EXPECT_EQ(thumbnail.GetSizeInBytes(), 64 * 64 * 4);
        EXPECT_TRUE(thumbnail.SetThumbnailImage(bytes.data()));
    }
    // An unknown size drops the image held so far.
    thumbnail.SetSize(KOzaThumbnail::EImageSize(32));
    EXPECT_TRUE(thumbnail.GetSizeInBytes() == 0 && !thumbnail.GetThumbnailImage());
}
