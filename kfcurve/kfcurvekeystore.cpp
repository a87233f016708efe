/*
 * Stores a curve's keys either in one piece, which grows by powers of two up to a block, or in
 * full blocks found through a table. Resize chooses the form, and ResizePiece and ResizeBlocks
 * convert between them. Memory is obtained before the old store is given up, so a failed growth
 * leaves the keys in place. Move and CopyFrom work in runs that stay within a block, since blocks
 * are not adjacent in memory. Allocations of keys and tables are also tallied in one counter for
 * the process.
 */
#include "kfcurve/kfcurvekeystore.h"

#include "kbaselib/kalloc.h"
#include "kfcurve/kfcurve.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace ozaplugins_200602_KFCurve {

// Holds recorded sizes, not real ones. A block must be released with the size it was recorded
// with, or the tally drifts.
std::int32_t gRecordingMemory = 0;

namespace {

// What keys and the table of their blocks count, on every machine.
constexpr int kRecordedKeyBytes = 32;
// With pointers of eight bytes, a step of 64 takes 512 bytes but still counts 256.
constexpr int kRecordedTableStepBytes = 256;

/// The table of blocks grows by this many.
constexpr int kBlocksPerTableStep = 64;

void* AllocateRecorded(std::size_t size, std::int32_t recordedSize) {
    void* memory = ozaplugins_200602::OzaSdkNewSmall(size);
    if (!memory)
        return nullptr;
    gRecordingMemory += recordedSize;
    // Zeroed memory stands in for constructing the keys and leaves unused table entries null.
    return std::memset(memory, 0, size);
}

void FreeRecorded(void* memory, std::int32_t recordedSize) {
    if (memory)
        gRecordingMemory -= recordedSize;
    ozaplugins_200602::OzaSdkDelete(memory);
}

KFCurveKey* AllocateKeys(int count) {
    return static_cast<KFCurveKey*>(AllocateRecorded(count * sizeof(KFCurveKey), count * kRecordedKeyBytes));
}

void FreeKeys(KFCurveKey* keys, int count) { FreeRecorded(keys, count * kRecordedKeyBytes); }

// Rounds up: 64 blocks need one step, 65 need two.
int GetTableSteps(int blockCount) { return (blockCount + kBlocksPerTableStep - 1) / kBlocksPerTableStep; }

KFCurveKey** AllocateTable(int blockCount) {
    const int steps = GetTableSteps(blockCount);
    return static_cast<KFCurveKey**>(
        AllocateRecorded(steps * kBlocksPerTableStep * sizeof(KFCurveKey*), steps * kRecordedTableStepBytes));
}

void FreeTable(KFCurveKey** table, int blockCount) {
    FreeRecorded(table, GetTableSteps(blockCount) * kRecordedTableStepBytes);
}

} // namespace

int GetRecordingMemory() { return gRecordingMemory; }

void* WatchMalloc(unsigned size) { return AllocateRecorded(size, static_cast<std::int32_t>(size)); }

void WatchFree(void* memory, unsigned size) { FreeRecorded(memory, static_cast<std::int32_t>(size)); }

// Finds out by really allocating the memory and releasing it again. Nothing stays reserved, so the
// answer holds only for the moment.
bool HasMemoryToEdit(std::int64_t keyCount) {
    constexpr std::int64_t kBytesPerKey = 8 * sizeof(KFCurveKey);
    constexpr std::int64_t kBytesForTheRest = 16 << 10;
    constexpr std::int64_t kBlockSize = 64 << 10;
    struct Block {
        Block* Next;
    };

    // Nearly always, there is one piece. A refusal of that is no shortage yet.
    std::int64_t missing = keyCount * kBytesPerKey + kBytesForTheRest;
    // Where sizes have 32 bits, the amount may not fit in one request; then only the pieces are
    // tried.
    if (std::in_range<std::size_t>(missing))
        if (void* memory = ozaplugins_200602::OzaSdkNew(static_cast<std::size_t>(missing))) {
            ozaplugins_200602::OzaSdkDelete(memory);
            return true;
        }

    // Keys lie in blocks, so the memory may be in pieces.
    Block* blocks = nullptr;
    while (missing > 0) {
        void* memory = ozaplugins_200602::OzaSdkNewSmall(std::min(missing, kBlockSize));
        if (!memory)
            break;
        // The list lives in the pieces themselves. All the sizes are multiples of 8 bytes, so even
        // a smaller last piece has room for the pointer.
        blocks = new (memory) Block{blocks};
        missing -= kBlockSize;
    }
    while (blocks) {
        void* memory = blocks;
        blocks = blocks->Next;
        ozaplugins_200602::OzaSdkDelete(memory);
    }
    return missing <= 0;
}

bool KFCurveKeyStore::Resize(int keyCount) {
    // Dividing first avoids the overflow that rounding up by addition could cause near the largest
    // int.
    if (keyCount > kKeysPerBlock)
        return ResizeBlocks(keyCount / kKeysPerBlock + (keyCount % kKeysPerBlock != 0));
    // Going back to one block allocates nothing, so the result needs no check.
    if (!IsPiece())
        ResizeBlocks(1);
    // Five keys get room for eight, so adding keys one by one seldom reallocates.
    return ResizePiece(keyCount > 0 ? static_cast<int>(std::bit_ceil(static_cast<unsigned>(keyCount))) : 0);
}

bool KFCurveKeyStore::ResizePiece(int capacity) {
    if (capacity == mCapacity)
        return true;
    KFCurveKey* const old = mPiece;
    KFCurveKey* const piece = capacity > 0 ? AllocateKeys(capacity) : nullptr;
    // A piece that could not be made smaller still holds the keys, so only a failed growth is
    // reported.
    if (capacity > 0 && !piece)
        return capacity < mCapacity;
    std::copy_n(old, std::min(capacity, mCapacity), piece);
    FreeKeys(old, mCapacity);
    mPiece = piece;
    mCapacity = capacity;
    return true;
}

/// The piece becomes the first block, and the other way round.
bool KFCurveKeyStore::ResizeBlocks(int blockCount) {
    const bool wasPiece = IsPiece();
    // This return serves two cases: the piece could not grow to a block, which gives false, or one
    // block was all that was wanted.
    if (wasPiece && (!ResizePiece(kKeysPerBlock) || blockCount == 1))
        return mCapacity == kKeysPerBlock;
    KFCurveKey** const oldTable = wasPiece ? nullptr : mBlocks;
    const int oldCount = GetBlockCount();

    // A single block needs no table, and others keep theirs while it has room.
    KFCurveKey** table = blockCount > 1 ? oldTable : nullptr;
    // Growing from 2 to 64 blocks keeps the table; the 65th needs a new one.
    if (blockCount > 1 && (wasPiece || GetTableSteps(blockCount) != GetTableSteps(oldCount))) {
        table = AllocateTable(blockCount);
        if (!table)
            return blockCount < oldCount;
        std::copy_n(wasPiece ? &mPiece : oldTable, std::min(blockCount, oldCount), table);
    }

    for (int block = oldCount; block < blockCount; ++block) {
        table[block] = AllocateKeys(kKeysPerBlock);
        if (table[block])
            continue;
        // Takes back only the blocks added in this call. The members still describe the old store,
        // which remains usable.
        while (--block >= oldCount)
            FreeKeys(table[block], kKeysPerBlock);
        if (table != oldTable)
            FreeTable(table, blockCount);
        return false;
    }
    // Blocks are freed only now that nothing can fail any more.
    for (int block = blockCount; block < oldCount; ++block)
        FreeKeys(oldTable[block], kKeysPerBlock);

    // The first block's address must be read before its table is freed below.
    if (blockCount == 1)
        mPiece = oldTable[0];
    else
        mBlocks = table;
    if (table != oldTable)
        FreeTable(oldTable, oldCount);
    mCapacity = blockCount * kKeysPerBlock;
    return true;
}

void KFCurveKeyStore::Move(int from, int to, int count) {
    // Pieces that cross no block border are moved at once, from the side that nothing is moved onto.
    while (count > 0) {
        // Moving down starts at the front, so no key is overwritten before it is read. If blocks
        // had 8 keys, moving 6 keys from 5 to 3 would take runs of 3, 2 and 1.
        if (to < from) {
            const int piece =
                std::min({count, kKeysPerBlock - from % kKeysPerBlock, kKeysPerBlock - to % kKeysPerBlock});
            std::copy_n(Get(from), piece, Get(to));
            from += piece;
            to += piece;
            count -= piece;
        } else {
            const int lastFrom = from + count - 1;
            const int lastTo = to + count - 1;
            const int piece = std::min({count, lastFrom % kKeysPerBlock + 1, lastTo % kKeysPerBlock + 1});
            // The end is taken from the last key, because the key after it may lie in another
            // block.
            const KFCurveKey* end = Get(lastFrom) + 1;
            std::copy_backward(end - piece, end, Get(lastTo) + 1);
            count -= piece;
        }
    }
}

// Both stores need room for the keys beforehand. Their block borders fall on the same indices, so
// each run is contiguous in both.
void KFCurveKeyStore::CopyFrom(const KFCurveKeyStore& source, int count) {
    for (int first = 0; first < count; first += kKeysPerBlock)
        std::copy_n(source.Get(first), std::min(count - first, kKeysPerBlock), Get(first));
}

} // namespace ozaplugins_200602_KFCurve
