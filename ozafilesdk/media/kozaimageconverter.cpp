/*
 * Keeps a set of converter functions, stored as integers under file extensions, and hands each
 * media file to the function of its extension together with a pixel buffer. The function describes
 * its image through the buffer's Init, which takes the memory or marks the buffer invalid. The
 * manager's methods at the end keep, find and destroy the converters in the manager's list.
 */
#include "ozafilesdk/media/kozaimageconverter.h"

#include "kbaselib/kpath.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <climits>
#include <cstdint>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

void ImageConverterBuffer::Init(int width, int height, bool allocate, int colorMode, char bytesPerPixel) {
    OzaSdkDeleteArray(mPixels);
    mPixels = nullptr;
    mWidth = width;
    mHeight = height;
    mColorMode = colorMode;
    // Whether plain char is signed depends on the platform. Through signed char the byte 0xC8
    // becomes -56 everywhere, which the test below refuses.
    mBytesPerPixel = static_cast<signed char>(bytesPerPixel);
    mAllocated = allocate;
    mValid = !allocate ||
             (width >= 1 && height >= 1 && mBytesPerPixel >= 1 && (colorMode == kRGB || colorMode == kYCbCr));
    if (!mValid || !allocate)
        return;

    // Three factors of up to 31, 31 and 7 bits: only the first two are sure to fit.
    const std::int64_t pixels = std::int64_t(width) * height;
    // The limit is divided because the full product could overflow even 64 bits. 40000 by 30000
    // pixels are 1200000000, above INT_MAX / 3 = 715827882, so at three bytes a pixel nothing is
    // allocated and the buffer becomes invalid.
    if (pixels <= INT_MAX / mBytesPerPixel)
        mPixels = static_cast<unsigned char*>(OzaSdkNewArray(pixels * mBytesPerPixel));
    mValid = mPixels != nullptr;
}

void KOzaImageConverter::RegisterConverterFunction(KString extension, ConverterFunction function) {
    if (function && !mFunctions.FindEqual(extension))
        mFunctions.Add(extension, reinterpret_cast<std::uintptr_t>(function));
}

// Stops after one removal: a function registered for both "jpg" and "jpeg" needs two calls to go
// altogether.
void KOzaImageConverter::UnregisterConverterFunction(ConverterFunction function) {
    for (int i = 0; function && i < mFunctions.GetCount(); ++i) {
        if (mFunctions[i] == reinterpret_cast<std::uintptr_t>(function)) {
            mFunctions.RemoveFromIndex(i);
            return;
        }
    }
}

bool KOzaImageConverter::Convert(int step, KString& fileName, ImageConverterBuffer& buffer) {
    const auto function = reinterpret_cast<ConverterFunction>(mFunctions.Get(ExtractFileExtension(fileName)));
    return function && function(step, fileName, buffer) == 0;
}

// The manager's part.

KOzaImageConverter* KOzaSdkManager::AllocateKOzaImageConverter() { return new KOzaImageConverter(*this); }

KOzaImageConverter* KOzaSdkManager::CreateKOzaImageConverter() {
    return Keep(eImageConverters, AllocateKOzaImageConverter());
}

bool KOzaSdkManager::DestroyKOzaImageConverter(KOzaImageConverter* converter) {
    return Destroy(eImageConverters, converter);
}

KOzaImageConverter* KOzaSdkManager::GetKOzaImageConverter(int index) const {
    return GetKept<KOzaImageConverter>(eImageConverters, index);
}

} // namespace ozaplugins_200602
