#include "kfcurve/kfcurvekeystore.h"

#include "kbaselib/kalloc.h"
#include "kfcurve/kfcurve.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace ozaplugins_200602_KFCurve {

std::int32_t gRecordingMemory = 0;

namespace {

// What keys and the table of their blocks count, on every machine.
constexpr int kRecordedKeyBytes = 32;
constexpr int kRecordedTableStepBytes = 256;

/// The table of blocks grows by this many.
constexpr int kBlocksPerTableStep = 64;

void* AllocateRecorded(std::size_t size, std::int32_t recordedSize) {
    gRecordingMemory += recordedSize;
    void* memory = ozaplugins_200602::OzaSdkMalloc(size);
    return memory ? std::memset(memory, 0, size) : nullptr;
}

void FreeRecorded(void* memory, std::int32_t recordedSize) {
    if (memory)
        gRecordingMemory -= recordedSize;
    ozaplugins_200602::OzaSdkFree(memory);
}

KFCurveKey* AllocateKeys(int count) {
    return static_cast<KFCurveKey*>(AllocateRecorded(count * sizeof(KFCurveKey), count * kRecordedKeyBytes));
}

void FreeKeys(KFCurveKey* keys, int count) { FreeRecorded(keys, count * kRecordedKeyBytes); }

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

void KFCurveKeyStore::Resize(int keyCount) {
    if (keyCount > kKeysPerBlock) {
        ResizeBlocks(keyCount / kKeysPerBlock + (keyCount % kKeysPerBlock != 0));
    } else {
        if (!IsPiece())
            ResizeBlocks(1);
        ResizePiece(keyCount > 0 ? static_cast<int>(std::bit_ceil(static_cast<unsigned>(keyCount))) : 0);
    }
}

void KFCurveKeyStore::ResizePiece(int capacity) {
    if (capacity == mCapacity)
        return;
    KFCurveKey* const old = mPiece;
    mPiece = capacity > 0 ? AllocateKeys(capacity) : nullptr;
    std::copy_n(old, std::min(capacity, mCapacity), mPiece);
    FreeKeys(old, mCapacity);
    mCapacity = capacity;
}

/// The piece becomes the first block, and the other way round.
void KFCurveKeyStore::ResizeBlocks(int blockCount) {
    if (IsPiece()) {
        ResizePiece(kKeysPerBlock);
        KFCurveKey* const first = mPiece;
        mBlocks = AllocateTable(blockCount);
        mBlocks[0] = first;
    } else {
        for (int block = blockCount; block < GetBlockCount(); ++block)
            FreeKeys(mBlocks[block], kKeysPerBlock);
        ResizeTable(blockCount);
    }
    for (int block = GetBlockCount(); block < blockCount; ++block)
        mBlocks[block] = AllocateKeys(kKeysPerBlock);

    if (blockCount == 1) {
        KFCurveKey* const first = mBlocks[0];
        FreeTable(mBlocks, blockCount);
        mPiece = first;
    }
    mCapacity = blockCount * kKeysPerBlock;
}

void KFCurveKeyStore::ResizeTable(int blockCount) {
    if (GetTableSteps(blockCount) == GetTableSteps(GetBlockCount()))
        return;
    KFCurveKey** const old = mBlocks;
    mBlocks = AllocateTable(blockCount);
    std::copy_n(old, std::min(blockCount, GetBlockCount()), mBlocks);
    FreeTable(old, GetBlockCount());
}

void KFCurveKeyStore::Move(int from, int to, int count) {
    // Pieces that cross no block border are moved at once, from the side that nothing is moved onto.
    while (count > 0) {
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
            const KFCurveKey* end = Get(lastFrom) + 1;
            std::copy_backward(end - piece, end, Get(lastTo) + 1);
            count -= piece;
        }
    }
}

void KFCurveKeyStore::CopyFrom(const KFCurveKeyStore& source, int count) {
    for (int first = 0; first < count; first += kKeysPerBlock)
        std::copy_n(source.Get(first), std::min(count - first, kKeysPerBlock), Get(first));
}

} // namespace ozaplugins_200602_KFCurve
