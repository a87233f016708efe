#pragma once

#include "ozafilesdk/nodes/kozamanaged.h"

namespace ozaplugins_200602 {

/// A small square preview image, kept with a scene or a take. The SDK manager creates and destroys it.
///
/// The format is set before the size, and both before the pixels:
///
///     thumbnail->SetDataFormat(KOzaThumbnail::kRGBA);
///     thumbnail->SetSize(KOzaThumbnail::k128Pixels);
///     thumbnail->SetThumbnailImage(pixels);
class KOzaThumbnail : public KOzaManaged {
public:
    /// Any format but RGB has four bytes a pixel.
    enum EDataFormat : int { kRGB = 0, kRGBA = 1 };

    /// Only 64 and 128 have pixels.
    enum EImageSize : int { kNoSize = 0, k64Pixels = 64, k128Pixels = 128 };

    KOzaThumbnail() = default;
    ~KOzaThumbnail() override { OzaSdkDeleteArray(mPixels); }
    KOzaThumbnail(const KOzaThumbnail&) = delete;
    KOzaThumbnail& operator=(const KOzaThumbnail&) = delete;

    EDataFormat GetDataFormat() const { return mFormat; }

    /// Pixels of another size in bytes are lost: the image is black then.
    void SetDataFormat(EDataFormat format);

    EImageSize GetSize() const { return mSize; }

    /// The image is black afterwards.
    void SetSize(EImageSize size);

    /// What the pixels take; 0 when there are none.
    int GetSizeInBytes() const;

    /// Copies GetSizeInBytes() bytes; false when no size is set.
    bool SetThumbnailImage(const unsigned char* pixels);

    /// The pixels themselves, which may be written to; null when there are none.
    unsigned char* GetThumbnailImage() { return mPixels; }

private:
    void Reallocate();

    EDataFormat mFormat = kRGB;
    EImageSize mSize = kNoSize;
    unsigned char* mPixels = nullptr;
};

} // namespace ozaplugins_200602
