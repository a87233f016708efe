/*
 * Serves file operations from a memory block that the caller owns. Open stores the pointer and
 * size, and the reading and writing calls then copy at mPosition and move it on by what they
 * copied. They rely on mPosition staying between 0 and mSize, which Seek ensures by clamping and
 * SetPosition by ignoring other values.
 */
#include "token/kmemoryfile.h"

#include <algorithm>
#include <climits>
#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

KMemoryFile::~KMemoryFile() = default;

bool KMemoryFile::Open(void* buffer, unsigned int size) {
    // Size and position are kept as int, hence the limit. A refused call leaves a buffer opened
    // earlier in use.
    if (!buffer || size > INT_MAX)
        return false;
    mBuffer = static_cast<char*>(buffer);
    mSize = static_cast<int>(size);
    mPosition = 0;
    return true;
}

bool KMemoryFile::Open(const char*, kFileMode, bool) { return false; }

bool KMemoryFile::Open(const char*, const char*) { return false; }

void KMemoryFile::Close() {
    mBuffer = nullptr;
    mSize = mPosition = 0;
}

unsigned int KMemoryFile::Read(void* buffer, unsigned int count, bool exact) {
    // This cannot wrap around, as mPosition never exceeds mSize. With 3 bytes left and a count of
    // 4, an exact read returns 0 and does not move, while a plain one returns 3.
    const auto remaining = static_cast<unsigned int>(mSize - mPosition);
    if (!buffer || !mBuffer || (exact && count > remaining))
        return 0;
    count = std::min(count, remaining);
    std::memcpy(buffer, mBuffer + mPosition, count);
    mPosition += static_cast<int>(count);
    return count;
}

unsigned int KMemoryFile::Read(void* buffer, unsigned int count) { return Read(buffer, count, false); }

char* KMemoryFile::ReadString(char* buffer, int size) {
    if (!buffer || !mBuffer || size < 1 || mPosition >= mSize)
        return nullptr;
    const char* line = mBuffer + mPosition;
    int length = std::min(size - 1, mSize - mPosition);
    // The search covers only what fits into the buffer, so a longer line comes in pieces. From
    // "ab\ncd", a large buffer gets "ab\n", then "cd" without a line feed, then null.
    if (const void* lineFeed = std::memchr(line, '\n', static_cast<std::size_t>(length)))
        length = static_cast<int>(static_cast<const char*>(lineFeed) - line) + 1;
    std::memcpy(buffer, line, static_cast<std::size_t>(length));
    buffer[length] = 0;
    mPosition += length;
    return buffer;
}

template <typename T> T KMemoryFile::ReadTyped(T* value, bool swap) {
    // On failure *value keeps what it held and the result is 0, which a stored zero gives too.
    if (Read(value, sizeof(T), true) != sizeof(T))
        return 0;
    if (swap)
        *value = kSwab(*value);
    return *value;
}

int KMemoryFile::ReadInt32(int* value, bool swap) { return ReadTyped(value, swap); }

unsigned int KMemoryFile::ReadUInt32(unsigned int* value, bool swap) { return ReadTyped(value, swap); }

short KMemoryFile::ReadInt16(short* value, bool swap) { return ReadTyped(value, swap); }

unsigned short KMemoryFile::ReadUInt16(unsigned short* value, bool swap) { return ReadTyped(value, swap); }

char KMemoryFile::ReadChar(char* value) { return ReadTyped(value, false); }

unsigned char KMemoryFile::ReadUChar(unsigned char* value) { return ReadTyped(value, false); }

unsigned int KMemoryFile::Write(const void* buffer, unsigned int count) {
    if (!buffer || !mBuffer)
        return 0;
    // A short count is the only sign that the buffer was full, since GetError is 0 in every case.
    count = std::min(count, static_cast<unsigned int>(mSize - mPosition));
    std::memcpy(mBuffer + mPosition, buffer, count);
    mPosition += static_cast<int>(count);
    return count;
}

void KMemoryFile::Seek(kSeekPos origin, long offset) {
    // The sum is wider than int, so that a target outside the buffer is still seen as such and
    // clamped. In a buffer of 100 bytes, 10 from the end is 90, and -5 from the end becomes 100.
    long long position = 0;
    if (origin == kSeekBeginning)
        position = offset;
    else if (origin == kSeekCurrent)
        position = static_cast<long long>(mPosition) + offset;
    else if (origin == kSeekEnd)
        position = static_cast<long long>(mSize) - offset;
    mPosition = static_cast<int>(std::clamp<long long>(position, 0, mSize));
}

long KMemoryFile::GetPosition() { return mPosition; }

void KMemoryFile::SetPosition(long position) {
    if (position >= 0 && position <= mSize)
        mPosition = static_cast<int>(position);
}

bool KMemoryFile::IsOpened() { return mBuffer != nullptr; }

int KMemoryFile::GetError() { return 0; }

void KMemoryFile::ClearError() {}

// True as soon as the last byte has been read, without a failed read first, and also when no
// buffer is open.
bool KMemoryFile::EndOfFile() { return mPosition >= mSize; }

} // namespace ozaplugins_200602
