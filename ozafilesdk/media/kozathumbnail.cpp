/*
 * Keeps the pixel block of a square preview in step with its size and format, and gives the SDK
 * manager its functions to create and destroy previews. A new size, or a format that changes the
 * byte count, goes through Reallocate, which drops the old pixels.
 */
#include "ozafilesdk/media/kozathumbnail.h"

#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <cstring>

namespace ozaplugins_200602 {

void KOzaThumbnail::SetDataFormat(EDataFormat format) {
    const int before = GetSizeInBytes();
    mFormat = format;
    // At 64 pixels a side, going from RGB to RGBA raises 12288 bytes to 16384, so the old block no
    // longer fits.
    if (GetSizeInBytes() != before)
        Reallocate();
}

void KOzaThumbnail::SetSize(EImageSize size) {
    mSize = size;
    Reallocate();
}

int KOzaThumbnail::GetSizeInBytes() const {
    if (mSize != k64Pixels && mSize != k128Pixels)
        return 0;
    return mSize * mSize * (mFormat == kRGB ? 3 : 4);
}

bool KOzaThumbnail::SetThumbnailImage(const unsigned char* pixels) {
    // After a failed allocation the size in bytes is not 0 but mPixels is null, and the copy is
    // refused here.
    if (mSize == kNoSize || (GetSizeInBytes() != 0 && !(mPixels && pixels)))
        return false;
    if (mPixels)
        std::memcpy(mPixels, pixels, GetSizeInBytes());
    return true;
}

void KOzaThumbnail::Reallocate() {
    OzaSdkDeleteArray(mPixels);
    mPixels = nullptr;
    if (const int size = GetSizeInBytes()) {
        mPixels = static_cast<unsigned char*>(OzaSdkNewArray(size));
        if (mPixels)
            std::memset(mPixels, 0, size);
    }
}

// The manager's part.

KOzaThumbnail* KOzaSdkManager::AllocateKOzaThumbnail() { return new KOzaThumbnail; }

KOzaThumbnail* KOzaSdkManager::CreateKOzaThumbnail() { return Keep(eThumbnails, AllocateKOzaThumbnail()); }

bool KOzaSdkManager::DestroyKOzaThumbnail(KOzaThumbnail* thumbnail) {
    return Destroy(eThumbnails, thumbnail);
}

} // namespace ozaplugins_200602
