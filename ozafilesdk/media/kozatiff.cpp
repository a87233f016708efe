// The TIFF files in which images are embedded.

#include "kbaselib/kfile.h"
#include "kbaselib/kfilereplacement.h"
#include "kbaselib/kpath.h"
#include "ozafilesdk/media/kozaimageconverter.h"

#include <tiffio.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <memory>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

using TiffFile = std::unique_ptr<TIFF, decltype([](TIFF* file) { TIFFClose(file); })>;
using Bytes =
    std::unique_ptr<unsigned char, decltype([](unsigned char* bytes) { OzaSdkDeleteArray(bytes); })>;

// A size above INT_MAX gives null without trying to allocate, so callers need a single test for
// that and for a failed allocation.
Bytes Allocate(std::uint64_t size) {
    return Bytes(size <= INT_MAX ? static_cast<unsigned char*>(OzaSdkNewArray(size)) : nullptr);
}

/// Null for anything but a file: a pipe may never end.
TiffFile OpenToRead(const char* fileName) {
    return TiffFile(FileIsRegular(fileName) ? TIFFOpen(fileName, "r") : nullptr);
}

// The library writes through an untyped pointer, so T must be exactly the type it uses for the
// tag: 16 bits for most of those read here, 32 for the image's width, its length and the rows per
// strip. The value stays 0 when the tag is neither set nor has a default.
template <typename T> T GetTag(TIFF* file, std::uint32_t tag) {
    T value = 0;
    TIFFGetFieldDefaulted(file, tag, &value);
    return value;
}

/// What has to be known of a file to find the samples of each row.
struct TiffLayout {
    explicit TiffLayout(TIFF* file)
        : Width(GetTag<std::uint32_t>(file, TIFFTAG_IMAGEWIDTH)),
          Height(GetTag<std::uint32_t>(file, TIFFTAG_IMAGELENGTH)),
          Samples(GetTag<std::uint16_t>(file, TIFFTAG_SAMPLESPERPIXEL)),
          IsYCbCr(GetTag<std::uint16_t>(file, TIFFTAG_PHOTOMETRIC) == PHOTOMETRIC_YCBCR) {
        std::uint16_t vertical = 1;
        if (IsYCbCr)
            TIFFGetFieldDefaulted(file, TIFFTAG_YCBCRSUBSAMPLING, &Subsampling, &vertical);

        const auto photometric = GetTag<std::uint16_t>(file, TIFFTAG_PHOTOMETRIC);
        // ReadStrips handles interleaved samples of one byte in strips and nothing else. Chroma
        // may be shared by two pixels across but not by rows, since each row is expanded on its
        // own. The limits on width, height and samples keep them in range when they are handed to
        // the buffer.
        IsSupported = (photometric == PHOTOMETRIC_RGB || (IsYCbCr && Samples == 3)) &&
                      GetTag<std::uint16_t>(file, TIFFTAG_BITSPERSAMPLE) == 8 &&
                      GetTag<std::uint16_t>(file, TIFFTAG_PLANARCONFIG) == PLANARCONFIG_CONTIG &&
                      !TIFFIsTiled(file) && (Subsampling == 1 || Subsampling == 2) && vertical == 1 &&
                      Width <= INT_MAX && Height <= INT_MAX && Samples <= SCHAR_MAX;

        // A file that does not tell has a single strip.
        RowsPerStrip =
            std::clamp(GetTag<std::uint32_t>(file, TIFFTAG_ROWSPERSTRIP), 1u, std::max(Height, 1u));
    }

    std::uint32_t Width;
    std::uint32_t Height;
    // At least 1 even for an empty image, because ReadStrips steps by it and would not advance
    // with 0.
    std::uint32_t RowsPerStrip;
    std::uint16_t Samples;
    // How many neighbouring pixels share one pair of chroma samples; it stays 1 for RGB.
    std::uint16_t Subsampling = 1;
    bool IsYCbCr;
    bool IsSupported;
};

// Reads strip by strip into a scratch block and lays the rows one after another into the buffer,
// which must already have been set up for this layout. On failure the buffer may be partly filled.
bool ReadStrips(TIFF* file, const TiffLayout& layout, ImageConverterBuffer& buffer) {
    // For shared chroma this is the packed size: 5 pixels with a subsampling of 2 make 3 blocks of
    // 4 bytes, so 12 bytes. The library returns 0 when it can't work out a size.
    const std::uint64_t stride = TIFFScanlineSize64(file);
    const Bytes strip = Allocate(stride * layout.RowsPerStrip);
    if (!strip || stride == 0)
        return false;

    unsigned char* row = buffer.mPixels;
    for (std::uint32_t first = 0; first < layout.Height; first += layout.RowsPerStrip) {
        // The last strip may be shorter: 10 rows with 4 to a strip are read as 4, 4 and 2.
        const std::uint32_t rows = std::min(layout.RowsPerStrip, layout.Height - first);
        const auto size = static_cast<tmsize_t>(stride * rows);
        // A strip that yields fewer bytes than asked for counts as a failure, so that no stale
        // bytes of the previous strip are taken for pixels.
        if (TIFFReadEncodedStrip(file, TIFFComputeStrip(file, first, 0), strip.get(), size) != size)
            return false;

        for (std::uint32_t i = 0; i < rows; ++i, row += buffer.GetRowSize()) {
            if (layout.IsYCbCr)
                ExpandYCrCb(strip.get() + stride * i, row, buffer.mWidth, layout.Subsampling);
            else
                std::memcpy(row, strip.get() + stride * i, buffer.GetRowSize());
        }
    }
    return true;
}

bool WriteTags(TIFF* file, bool compress, const ImageConverterBuffer& buffer) {
    const bool isYCbCr = buffer.mColorMode == ImageConverterBuffer::kYCbCr;
    // The tag for extra samples takes a count and a pointer to the values, so the value needs a
    // variable of its own.
    const std::uint16_t associatedAlpha = EXTRASAMPLE_ASSOCALPHA;

    // The library reads its variable arguments as exactly these types.
    return TIFFSetField(file, TIFFTAG_IMAGEWIDTH, std::uint32_t(buffer.mWidth)) &&
           TIFFSetField(file, TIFFTAG_IMAGELENGTH, std::uint32_t(buffer.mHeight)) &&
           TIFFSetField(file, TIFFTAG_SAMPLESPERPIXEL, int(buffer.mBytesPerPixel)) &&
           TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, 8) &&
           TIFFSetField(file, TIFFTAG_COMPRESSION, compress ? COMPRESSION_ADOBE_DEFLATE : COMPRESSION_NONE) &&
           TIFFSetField(file, TIFFTAG_PHOTOMETRIC, isYCbCr ? PHOTOMETRIC_YCBCR : PHOTOMETRIC_RGB) &&
           TIFFSetField(file, TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT) &&
           TIFFSetField(file, TIFFTAG_ROWSPERSTRIP, std::uint32_t(1)) &&
           TIFFSetField(file, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG) &&
           TIFFSetField(file, TIFFTAG_XRESOLUTION, 72.0) && TIFFSetField(file, TIFFTAG_YRESOLUTION, 72.0) &&
           TIFFSetField(file, TIFFTAG_SUBFILETYPE, std::uint32_t(0)) &&
           TIFFSetField(file, TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH) &&
           // Without this tag a reader expects chroma samples that several pixels share.
           (!isYCbCr || TIFFSetField(file, TIFFTAG_YCBCRSUBSAMPLING, 1, 1)) &&
           (buffer.mBytesPerPixel != 4 || TIFFSetField(file, TIFFTAG_EXTRASAMPLES, 1, &associatedAlpha));
}

// The file handle is local, so the file is closed before WriteToTif goes on to finish the
// replacement.
bool WriteFile(const char* path, bool compress, const ImageConverterBuffer& buffer) {
    const TiffFile file(TIFFOpen(path, "w"));
    if (!file || !WriteTags(file.get(), compress, buffer))
        return false;

    // Each row is a strip of its own, as WriteTags declares, and they go out in order from the
    // top.
    for (int row = 0; row < buffer.mHeight; ++row) {
        if (TIFFWriteScanline(file.get(), buffer.mPixels + row * buffer.GetRowSize(), row, 0) < 0) {
            TIFFError("WriteFile", "failure in WriteScanline\n");
            return false;
        }
    }
    // On a full disk every row may succeed, and only this tells.
    return TIFFFlush(file.get()) != 0;
}

} // namespace

// Turns blocks of luma samples with one shared chroma pair into three bytes for each pixel. With a
// subsampling of 2, the block Y0 Y1 C0 C1 becomes Y0 C0 C1 Y1 C0 C1. At an odd width the last
// block still takes its full 4 source bytes, but its second luma sample is skipped.
void ExpandYCrCb(const unsigned char* source, unsigned char* row, int width, int horizontalSubsampling) {
    for (int x = 0; x < width; source += horizontalSubsampling + 2) {
        const unsigned char* chroma = source + horizontalSubsampling;
        for (int i = 0; i < horizontalSubsampling && x < width; ++i, ++x) {
            *row++ = source[i];
            *row++ = chroma[0];
            *row++ = chroma[1];
        }
    }
}

bool ReadFromTif(KString fileName, ImageConverterBuffer& buffer, bool deleteAfterRead) {
    TiffFile file = OpenToRead(fileName);
    if (!file)
        return false;
    const TiffLayout layout(file.get());
    if (!layout.IsSupported)
        return false;

    buffer.Init(layout.Width, layout.Height, true,
                layout.IsYCbCr ? ImageConverterBuffer::kYCbCr : ImageConverterBuffer::kRGB, layout.Samples);
    if (!buffer.mValid || !ReadStrips(file.get(), layout, buffer))
        return false;

    // The file is closed first because Windows does not remove a file that is open. It is removed
    // only once every strip has been read.
    file.reset();
    if (deleteAfterRead)
        KFile::Remove(fileName);
    return true;
}

bool WriteToTif(KString fileName, bool compress, ImageConverterBuffer& buffer) {
    // WriteTags declares unshared chroma for YCbCr, which means exactly three bytes for each
    // pixel.
    if (!buffer.mPixels || (buffer.mColorMode == ImageConverterBuffer::kYCbCr && buffer.mBytesPerPixel != 3))
        return false;
    KFileReplacement replacement;
    // The order matters: a read-only target is turned down before anything is begun, and the
    // replacement is finished only after the whole file was written and flushed.
    return !FileIsReadOnly(fileName) && replacement.Begin(fileName) &&
           WriteFile(replacement.GetPath(), compress, buffer) && replacement.FinishAtOnce();
}

bool IsCompressedTif(KString fileName) {
    // The extension is tested first, so files of other kinds are not opened at all. A file that
    // can't be opened counts as not compressed.
    if (!TestFileExtension(fileName, "tif") && !TestFileExtension(fileName, "tiff"))
        return false;
    const TiffFile file = OpenToRead(fileName);
    return file && GetTag<std::uint16_t>(file.get(), TIFFTAG_COMPRESSION) != COMPRESSION_NONE;
}

} // namespace ozaplugins_200602
