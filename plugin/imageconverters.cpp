/*
 * Converts images through the host when they are embedded or extracted. Before embedding,
 * PrepareEmbedding either keeps the file or fills the buffer with its pixels under a new TIFF
 * name; after extracting, Restore writes those pixels to a TIFF file and lets the host turn it
 * back into the old format. The buffer carries the original file name and the keep flag from the
 * one step to the other.
 */
#include "plugin/imageconverters.h"

#include "host/api/mglobal.h"
#include "kbaselib/kfile.h"
#include "kbaselib/kpath.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "plugin/ozatavouserparams.h"

#include <algorithm>
#include <iterator>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

/// Host images have four bytes a pixel.
constexpr int kBytesPerPixel = 4;

/// Reads an image through the host, and names a TIFF file for it. False when that fails.
bool FillBuffer(ImageConverterBuffer& buffer, KString& fileName) {
    // fileName is replaced only at the very end, so after a failure it still names the original
    // image.
    MImage image;
    unsigned width = 0, height = 0;
    if (image.readFromFile(fileName.ToChars()).error() || image.getSize(width, height).error())
        return false;
    buffer.Init(int(width), int(height), true, ImageConverterBuffer::kRGB, kBytesPerPixel);
    if (!buffer.mPixels)
        return false;

    // The host begins with the bottom row.
    const std::size_t rowSize = buffer.GetRowSize();
    // Turns the image upside down: with three rows, row 0 goes to row 2 and row 2 to row 0. The
    // offsets on both sides use the same row size, so the buffer must have four bytes a pixel as
    // the host image does.
    for (unsigned row = 0; row < height; ++row)
        std::copy_n(image.pixels() + row * rowSize, rowSize, buffer.mPixels + (height - 1 - row) * rowSize);
    fileName = GetTempName("", "texfile") + ".tif";
    return true;
}

/// Has a file embedded as a TIFF file of its pixels or, with keep, as it is.
int PrepareEmbedding(bool keep, KString& fileName, ImageConverterBuffer& buffer) {
    // Starts with an empty buffer. The original name has to be stored before FillBuffer, which
    // puts the temporary name into fileName.
    buffer.Init(0, 0, false, ImageConverterBuffer::kRGB, kBytesPerPixel);
    buffer.SetOriginalFileName(fileName);
    buffer.SetOriginalFormat(keep);
    // As an answer, keep is 1 when the file stays as it is, and 0 when the buffer now holds its
    // pixels.
    if (keep || FillBuffer(buffer, fileName))
        return keep;
    // The host could not read the image, so the flag set above is taken back and the file is
    // embedded unchanged.
    buffer.SetOriginalFormat(true);
    return 1;
}

/// Writes an image that was embedded as a TIFF file in the format that it had before.
int Restore(KString& fileName, ImageConverterBuffer& buffer) {
    constexpr const char* kFormats[] = {"als",  "gif", "iff", "jpg", "jpe", "jpeg", "jfif", "rgb",
                                        "rgba", "sgi", "pic", "rla", "bmp", "cin",  "yuv"};
    // A buffer with the original flag holds no pixels to write. Otherwise the TIFF file is written
    // first, since the host reads it from disk below.
    if (buffer.mOriginalFormat || !WriteToTif(fileName, false, buffer))
        return 1;
    // The extension of the original name chooses the format. For a TIFF file the work is done
    // already; for a format outside the list, the TIFF file stays and the answer is 1.
    const KString format = ExtractFileExtension(buffer.mOriginalFileName).Lower();
    if (format == "tif" || format == "tiff")
        return 0;
    if (std::none_of(std::begin(kFormats), std::end(kFormats),
                     [&](const char* each) { return format == each; }))
        return 1;

    const KString restored =
        MakeFullPath(ExtractDirectory(fileName), ExtractFileName(buffer.mOriginalFileName, true));
    MImage image;
    if (image.readFromFile(fileName.ToChars()).error() ||
        image.writeToFile(restored.ToChars(), format.ToChars()).error())
        return 1;
    // The TIFF file goes only after the host has written the restored one, and fileName changes
    // last, so a failure leaves both valid.
    KFile::Remove(fileName);
    fileName = restored;
    return 0;
}

bool IsConversionWanted() {
    return OzaTavoUserParams::UserParamsRef()->GetBoolParam(OzaTavoUserParams::kExportConvert_2Tiff);
}

} // namespace

int ConvertTif(int step, KString& fileName, ImageConverterBuffer& buffer) {
    if (step == KOzaImageConverter::kAfterExtracting)
        return Restore(fileName, buffer);
    // A compressed TIFF file is kept even when conversion is wanted. The file is looked at only in
    // that case.
    return step == KOzaImageConverter::kBeforeEmbedding
               ? PrepareEmbedding(!IsConversionWanted() || IsCompressedTif(fileName), fileName, buffer)
               : 1;
}

int Convert(int step, KString& fileName, ImageConverterBuffer& buffer) {
    // Writes nothing here and only reports the flag. Images that were converted have a .tif name,
    // which is registered for ConvertTif.
    if (step == KOzaImageConverter::kAfterExtracting)
        return buffer.mOriginalFormat;
    return step == KOzaImageConverter::kBeforeEmbedding
               ? PrepareEmbedding(!IsConversionWanted(), fileName, buffer)
               : 1;
}

void OzaTavoRegisterImageConverters(KOzaSdkManager& manager) {
    constexpr const char* kExtensions[] = {"als",  "bmp", "cin",  "gif", "iff", "jpg", "jpe", "jpeg",
                                           "jfif", "rgb", "rgba", "sgi", "pic", "tga", "rla", "yuv"};
    KOzaImageConverter* converter = manager.CreateKOzaImageConverter();
    if (!converter)
        return;
    for (const char* extension : kExtensions)
        converter->RegisterConverterFunction(extension, Convert);
    for (const char* extension : {"tif", "tiff"})
        converter->RegisterConverterFunction(extension, ConvertTif);
}
