/*
 * Gives byte-wise access to a stream that holds only whole enciphered blocks. Read and Write cut a
 * request at the block borders and pass each part to ReadBlock or WriteBlock, which work on the
 * one clear block in mCache. FetchBlock and FlushBlock carry whole blocks between that cache and
 * the stream below. The layer keeps its own mPosition, so the stream below may stand elsewhere
 * until MoveToBlock places it for a transfer. As Write only changes the cache, a failure to store
 * may not show in GetError until a later call or Close.
 */
#include "token/kencryptedfile.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

// Calls to KChainedFile's own operations are those that reach the stream below.

KEncryptedFile::KEncryptedFile(const char* key, int start, KChainedFile* next, EMode mode, bool ownsNext)
    : KChainedFile(start, next, mode, ownsNext), mCipher(key), mPosition(start) {
    // Only the position is taken from the open stream; blocks are still counted from start, so
    // that position may lie inside a block.
    if (mode != eClosed && IsOpened()) {
        mPosition = KChainedFile::GetPosition();
        mLastBlock = FindLastBlockIndex();
    }
}

bool KEncryptedFile::Open(const char* name, kFileMode mode, bool text) {
    // Every mode but kFileRead also opens the stream below for reading, because a write to part of
    // a block needs the rest of it deciphered first.
    const bool writes = mode != kFileRead;
    return BeginStream(KChainedFile::Open(name, writes ? kFileReadWrite : kFileRead, text),
                       writes ? eWrite : eRead);
}

bool KEncryptedFile::Open(const char* name, const char* mode) {
    return Open(name, std::strchr(mode, 'r') ? kFileRead : kFileReadWrite, std::strchr(mode, 't') != nullptr);
}

bool KEncryptedFile::Open(void* buffer, unsigned int size) {
    return BeginStream(KChainedFile::Open(buffer, size), eRead);
}

bool KEncryptedFile::BeginStream(bool opened, EMode mode) {
    mMode = opened ? mode : eClosed;
    // Everything known about the stream before is dropped here, a changed block included, so Close
    // has to come before another Open.
    mPosition = mStart;
    mCachedBlock = -1;
    mChanged = mFailed = false;
    mLastBlock = opened ? FindLastBlockIndex() : -1;
    return opened;
}

void KEncryptedFile::Close() {
    // The held block has to go out while the stream below is still open.
    FlushChanges();
    KChainedFile::Close();
}

// Bytes.

unsigned int KEncryptedFile::Read(void* buffer, unsigned int count) {
    auto* target = static_cast<char*>(buffer);
    unsigned int done = 0;
    // A position before the start has no block, so nothing is read there. With start 32 and
    // position 50, a request for 40 bytes takes 14 from block 1, 16 from block 2 and 10 from block
    // 3.
    while (target && done < count && mPosition >= mStart) {
        const int offset = GetOffsetInBlock(mPosition);
        const unsigned int part = std::min<unsigned int>(count - done, kBlockSize - offset);
        // Behind the last block this merely ends the loop with a short count; a block that is cut
        // off also sets mFailed.
        if (!ReadBlock(GetNearestBlockIndex(mPosition), offset, static_cast<int>(part), target + done))
            break;
        mPosition += part;
        done += part;
    }
    return done;
}

unsigned int KEncryptedFile::Write(const void* buffer, unsigned int count) {
    if (!buffer || mMode != eWrite)
        return 0;
    // The whole request is refused, not shortened, when it would end beyond INT32_MAX, so
    // mPosition stays in the range that SetPosition accepts.
    if (mPosition < mStart || count > static_cast<unsigned int>(INT32_MAX - mPosition)) {
        mFailed = true;
        return 0;
    }
    const auto* source = static_cast<const char*>(buffer);
    for (unsigned int done = 0; done < count;) {
        const int offset = GetOffsetInBlock(mPosition);
        const unsigned int part = std::min<unsigned int>(count - done, kBlockSize - offset);
        WriteBlock(GetNearestBlockIndex(mPosition), offset, static_cast<int>(part), source + done);
        mPosition += part;
        done += part;
    }
    return count;
}

char* KEncryptedFile::ReadString(char* buffer, int size) {
    if (!buffer || size < 1)
        return nullptr;
    int length = 0;
    while (length < size - 1) {
        // The text is terminated before each byte is read, so the buffer holds a valid string even
        // when null is returned.
        buffer[length] = 0;
        if (Read(buffer + length, 1) != 1)
            return nullptr;
        if (buffer[length++] == '\n')
            break;
    }
    buffer[length] = 0;
    return buffer;
}

// Positions.

void KEncryptedFile::Seek(kSeekPos origin, long offset) {
    if (origin == kSeekCurrent) {
        offset += mPosition;
    } else if (origin == kSeekEnd) {
        // The held block may lie behind the end of the stream below; unless it is written first,
        // the end found would be too early.
        FlushChanges();
        KChainedFile::Seek(kSeekEnd, 0);
        offset += KChainedFile::GetPosition();
    }
    SetPosition(offset);
}

long KEncryptedFile::GetPosition() { return IsOpened() ? mPosition : 0; }

int KEncryptedFile::SetPosition(long position) {
    // A position outside this range is ignored without an error. One before mStart is accepted,
    // but Read then gives 0 bytes and Write fails.
    if (IsOpened() && position >= 0 && position <= INT32_MAX)
        mPosition = position;
    return GetError();
}

int KEncryptedFile::GetError() {
    const int error = KChainedFile::GetError();
    return error ? error : mFailed;
}

void KEncryptedFile::ClearError() {
    mFailed = false;
    KChainedFile::ClearError();
}

// Blocks.

bool KEncryptedFile::ReadBlock(int index, int offset, int length, char* out) {
    // The cached block is tested first because a new one counts in mLastBlock only after
    // FlushBlock has written it.
    if (index != mCachedBlock && (index > mLastBlock || !FetchBlock(index)))
        return false;
    std::memcpy(out, mCache + offset, static_cast<std::size_t>(length));
    return true;
}

void KEncryptedFile::WriteBlock(int index, int offset, int length, const char* in) {
    // If the fetch fails, the bytes around the written part are zero, and mFailed reports it.
    if (index != mCachedBlock) {
        // A block that is written whole need not be read first.
        if (length < kBlockSize)
            FetchBlock(index);
        else
            FlushChanges();
        mCachedBlock = index;
    }
    std::memcpy(mCache + offset, in, static_cast<std::size_t>(length));
    mChanged = true;
}

bool KEncryptedFile::FetchBlock(int index) {
    // This has to come first: flushing still needs the old mCache and mCachedBlock.
    FlushChanges();
    mCachedBlock = index;
    std::memset(mCache, 0, sizeof(mCache));
    if (index > mLastBlock)
        return true;

    char stored[kBlockSize];
    MoveToBlock(index);
    if (KChainedFile::Read(stored, sizeof(stored)) != sizeof(stored)) {
        // The cleared cache must not pass for the content of this block in a later ReadBlock.
        mCachedBlock = -1;
        mFailed = true;
        return false;
    }
    Decrypt(stored, mCache);
    return true;
}

int KEncryptedFile::FlushBlock(int index) {
    char stored[kBlockSize];
    Encrypt(mCache, stored);
    MoveToBlock(index);
    const unsigned int written = KChainedFile::Write(stored, sizeof(stored));
    if (written == sizeof(stored))
        mLastBlock = std::max(mLastBlock, index);
    else
        mFailed = true;
    return static_cast<int>(written);
}

/// What cannot be written is given up: the file is incomplete, and GetError says so.
void KEncryptedFile::FlushChanges() {
    if (mChanged)
        FlushBlock(mCachedBlock);
    mChanged = false;
}

/// Transfers in order find the stream below in place already.
void KEncryptedFile::MoveToBlock(int index) {
    const long position = mStart + static_cast<long>(index) * kBlockSize;
    if (KChainedFile::GetPosition() != position)
        KChainedFile::SetPosition(position);
}

/// Also counts a block that the end of a damaged file cuts off.
int KEncryptedFile::FindLastBlockIndex() {
    // The end is found by moving the stream below, so its position is put back afterwards. With
    // start 32, a size of 64 gives block 1 and a size of 65 gives block 2.
    const long position = KChainedFile::GetPosition();
    KChainedFile::Seek(kSeekEnd, 0);
    const long size = KChainedFile::GetPosition();
    KChainedFile::SetPosition(position);
    return size > mStart ? GetNearestBlockIndex(size - 1) : -1;
}

// The position must not be before mStart: division rounds towards zero, so with start 32, position
// 20 would give block 0 and the offset -12.
int KEncryptedFile::GetNearestBlockIndex(long position) const {
    return static_cast<int>((position - mStart) / kBlockSize);
}

int KEncryptedFile::GetOffsetInBlock(long position) const {
    return static_cast<int>((position - mStart) % kBlockSize);
}

} // namespace ozaplugins_200602
