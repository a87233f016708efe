/*
 * Serves a disk file from one block of memory that holds the bytes from mStart up to mStart +
 * mSize. The caller's place, mPosition, moves on its own, and the file is repositioned just before
 * a transfer. Reads copy from the window and refill it through MoveWindow; writes extend it and
 * set mChanged, and Flush puts changed bytes back. Whatever reuses or bypasses the window must
 * flush first. mError keeps a failure until ClearError or the next Open.
 */
#include "token/kbufferedfile.h"

#include "kbaselib/kalloc.h"

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// A record larger than the window takes two extra writes to complete.
constexpr long kWindowSize = 1024 * 1024;

/// Walking over nested blocks reads little at each place, so a full window would mostly be wasted.
constexpr long kReadAhead = 16 * 1024;

constexpr long kMaxPosition = INT32_MAX;

} // namespace

// The base destructor can no longer reach this class's Close, so the last changes are written
// here, before the window they sit in is freed.
KBufferedFile::~KBufferedFile() {
    KBufferedFile::Close();
    OzaSdkFree(mWindow);
}

bool KBufferedFile::Open(const char* name, const char* mode) {
    Close();
    // The reset has to follow Close, whose flush still needs the old mStart and mSize. It also
    // clears that flush's error.
    mStart = mSize = mPosition = 0;
    mEndOfFile = false;
    mError = 0;
    mAppends = std::strchr(mode, 'a') != nullptr;
    if (!mWindow)
        mWindow = static_cast<char*>(OzaSdkMalloc(kWindowSize));
    if (!mWindow)
        errno = ENOMEM;
    return mWindow && KFile::Open(name, mode);
}

void KBufferedFile::Close() {
    if (IsOpened())
        Flush();
    KFile::Close();
}

unsigned int KBufferedFile::Read(void* buffer, unsigned int count) {
    auto* target = static_cast<char*>(buffer);
    unsigned int done = 0;
    while (done < count && IsOpened()) {
        if (!IsInWindow(mPosition)) {
            // What is larger than the window would only pass through it.
            if (count - done >= static_cast<unsigned int>(kWindowSize)) {
                if (!Flush())
                    break;
                KFile::Seek(kSeekBeginning, mPosition);
                const auto part = std::min<unsigned int>(count - done, kMaxPosition - mPosition);
                const unsigned int direct = KFile::Read(target + done, part);
                mPosition += direct;
                done += direct;
                break;
            }
            if (!MoveWindow(mPosition))
                break;
        }
        // With mStart 1000, mSize 16384 and mPosition 17000, 384 bytes are left in the window. A
        // read of 500 takes those, then the loop moves the window to 17384 for the other 116.
        const auto part = std::min<unsigned int>(count - done, mSize - (mPosition - mStart));
        std::memcpy(target + done, mWindow + (mPosition - mStart), part);
        mPosition += part;
        done += part;
    }
    mEndOfFile = done < count;
    return done;
}

char* KBufferedFile::ReadString(char* buffer, int size) {
    int length = 0;
    while (length < size - 1 && Read(buffer + length, 1) == 1)
        if (buffer[length++] == '\n')
            break;
    if (length == 0)
        return nullptr;
    buffer[length] = 0;
    return buffer;
}

unsigned int KBufferedFile::Write(const void* data, unsigned int count) {
    if (!IsOpened() || count == 0)
        return 0;
    // A changed window that ends at the position already reaches the end of the file, so a run of
    // appends needs no seek.
    if (mAppends && !(mChanged && mPosition == mStart + mSize))
        Seek(kSeekEnd, 0);
    if (count > static_cast<unsigned int>(kMaxPosition - mPosition)) {
        mError = EFBIG;
        return 0;
    }
    if (count > static_cast<unsigned int>(kWindowSize)) {
        if (!Flush())
            return 0;
        // The direct write may overlap the window, whose bytes would then be stale.
        mSize = 0;
        KFile::Seek(kSeekBeginning, mPosition);
        const unsigned int written = KFile::Write(data, count);
        mPosition += written;
        if (written != count)
            mError = EIO;
        return written;
    }

    // The window grows with what is written behind it, as long as there is room.
    const bool adjoins = IsInWindow(mPosition) || mPosition - mStart == mSize;
    // With mStart 100 and mSize 50, a write at 150 extends the window; one at 151 would leave an
    // undefined gap, so a new window starts there.
    if (!adjoins || mPosition - mStart + static_cast<long>(count) > kWindowSize) {
        if (!Flush())
            return 0;
        mStart = mPosition;
        mSize = 0;
    }
    std::memcpy(mWindow + (mPosition - mStart), data, count);
    mPosition += count;
    mSize = std::max(mSize, mPosition - mStart);
    mChanged = true;
    return count;
}

void KBufferedFile::Seek(kSeekPos origin, long offset) {
    if (origin == kSeekCurrent) {
        offset += mPosition;
    } else if (origin == kSeekEnd && IsOpened()) {
        KFile::Seek(kSeekEnd, 0);
        long end = KFile::GetPosition();
        if (end < 0 || end > kMaxPosition)
            end = kMaxPosition;
        // Unwritten bytes can reach past the end on disk: with end 1000, mStart 900 and mSize 300,
        // the result is 1200.
        offset += mChanged ? std::max(end, mStart + mSize) : end;
    }
    SetPosition(offset);
}

long KBufferedFile::GetPosition() { return IsOpened() ? mPosition : 0; }

// A position outside 0 to kMaxPosition is ignored without an error.
void KBufferedFile::SetPosition(long position) {
    if (position >= 0 && position <= kMaxPosition)
        mPosition = position;
    mEndOfFile = false;
}

int KBufferedFile::GetError() { return mError ? mError : KFile::GetError(); }

void KBufferedFile::ClearError() {
    mError = 0;
    mEndOfFile = false;
    KFile::ClearError();
}

bool KBufferedFile::EndOfFile() { return mEndOfFile; }

int KBufferedFile::Truncate(unsigned int size) {
    if (!IsOpened() || !Flush())
        return -1;
    mSize = 0;
    return KFile::Truncate(size);
}

/// Reads the content around a position; false at the end of the file.
bool KBufferedFile::MoveWindow(long position) {
    if (!Flush())
        return false;
    KFile::Seek(kSeekBeginning, position);
    mStart = position;
    mSize = KFile::Read(mWindow, static_cast<unsigned int>(std::min(kReadAhead, kMaxPosition - position)));
    return mSize > 0;
}

/// Writes the window if it changed. What could not be written is given up: the file is incomplete, and says
/// so.
bool KBufferedFile::Flush() {
    if (!mChanged)
        return true;
    // Cleared before the write, so that a failed flush is not repeated by a later Close.
    mChanged = false;
    KFile::Seek(kSeekBeginning, mStart);
    if (KFile::Write(mWindow, static_cast<unsigned int>(mSize)) == static_cast<unsigned int>(mSize))
        return true;
    mSize = 0;
    mError = EIO;
    return false;
}

} // namespace ozaplugins_200602
