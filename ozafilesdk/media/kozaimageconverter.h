#pragma once

#include "kbaselib/kalloc.h"
#include "kbaselib/knamespaces.h"
#include "kbaselib/ksets.h"
#include "kbaselib/kstring.h"
#include "ozafilesdk/nodes/kozamanaged.h"

#include <cstddef>

namespace ozaplugins_200602 {

/// An image on its way from a media file into an embedded TIFF file, or back.
///
/// The pixels stand row after row, the top row first, one byte a sample.
class ImageConverterBuffer {
public:
    /// What the bytes of a pixel mean.
    enum EColorMode : int { kRGB = 0, kYCbCr = 1 };

    ImageConverterBuffer() = default;
    ~ImageConverterBuffer() { OzaSdkDeleteArray(mPixels); }
    ImageConverterBuffer(const ImageConverterBuffer&) = delete;
    ImageConverterBuffer& operator=(const ImageConverterBuffer&) = delete;

    /// Describes the image and, with allocate, makes room for its pixels, which are not cleared.
    ///
    /// A converter that wants the file embedded as it is calls it without allocate: the buffer is valid then,
    /// whatever the sizes. An image without a size, or one too large for the memory, leaves no pixels and an
    /// invalid buffer.
    void Init(int width, int height, bool allocate, int colorMode, char bytesPerPixel);

    void SetOriginalFormat(bool isOriginal) { mOriginalFormat = isOriginal; }
    void SetOriginalFileName(KString name) { mOriginalFileName = name; }

    std::size_t GetRowSize() const { return std::size_t(mWidth) * mBytesPerPixel; }

    int mWidth = 0;
    int mHeight = 0;
    int mColorMode = kRGB;
    int mBytesPerPixel = 3;
    unsigned char* mPixels = nullptr;

    /// Whether the media file is embedded as it is, not as a TIFF file.
    bool mOriginalFormat = true;
    KString mOriginalFileName;

    bool mValid = false;

    /// Whether pixels were asked for.
    bool mAllocated = false;
};

/// Converts media files for embedding, by functions that the application registers for file extensions.
///
/// A writer asks before it embeds a file (kBeforeEmbedding): the function may fill the buffer, clear
/// mOriginalFormat and name the TIFF file to write in fileName. A reader asks with the image of an embedded
/// TIFF file (kAfterExtracting): the function writes it in the format that mOriginalFileName names and leaves
/// the new file's name in fileName. 0 says that the step was carried out.
class KOzaImageConverter : public KOzaManaged {
public:
    enum EStep : int { kBeforeEmbedding = 0, kAfterExtracting = 1 };
    using ConverterFunction = int (*)(int step, KString& fileName, ImageConverterBuffer& buffer);

    /// Converters are made by KOzaSdkManager::CreateKOzaImageConverter.
    explicit KOzaImageConverter(KOzaSdkManager& manager) : mManager(manager) {}
    KOzaImageConverter(const KOzaImageConverter&) = delete;
    KOzaImageConverter& operator=(const KOzaImageConverter&) = delete;

    /// The extension comes without its dot, in any letter case. The first function of an extension stays.
    void RegisterConverterFunction(KString extension, ConverterFunction function);

    /// Takes back one extension of the function, the first by name.
    void UnregisterConverterFunction(ConverterFunction function);

    /// Whether a function for the file's extension carried out the step.
    bool Convert(int step, KString& fileName, ImageConverterBuffer& buffer);

    KOzaSdkManager& GetManager() const { return mManager; }

private:
    KOzaSdkManager& mManager;
    KCharPtrSet mFunctions{20};
};

/// Reads a TIFF file of 8-bit RGB or YCbCr samples; YCbCr stays as it is. After false the file is still
/// there.
bool ReadFromTif(KString fileName, ImageConverterBuffer& buffer, bool deleteAfterRead);

/// False when the file is not complete, on a full disk for instance.
bool WriteToTif(KString fileName, bool compress, ImageConverterBuffer& buffer);

/// Whether the file is named like a TIFF file, opens as one, and is compressed.
bool IsCompressedTif(KString fileName);

/// Spreads a row of YCbCr units, each of some luma bytes and the two chroma bytes they share, to three bytes
/// a pixel.
void ExpandYCrCb(const unsigned char* source, unsigned char* row, int width, int horizontalSubsampling);

} // namespace ozaplugins_200602
