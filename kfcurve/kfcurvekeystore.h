#pragma once

#include "kfcurve/kfcurvekey.h"

#include <cstdint>

namespace ozaplugins_200602_KFCurve {

/// The memory that a curve has for its keys.
///
/// Up to a block's worth of keys lie in one piece that grows with them, so that short curves are small. More
/// keys lie in blocks: a long curve grows without being copied and needs no long stretch of memory.
class KFCurveKeyStore {
public:
    KFCurveKeyStore() = default;
    ~KFCurveKeyStore() { Resize(0); }
    KFCurveKeyStore(const KFCurveKeyStore&) = delete;
    KFCurveKeyStore& operator=(const KFCurveKeyStore&) = delete;

    /// Nothing checks an index; it must lie below the capacity.
    KFCurveKey* Get(int index) const {
        return IsPiece() ? mPiece + index : mBlocks[index / kKeysPerBlock] + index % kKeysPerBlock;
    }
    int GetCapacity() const { return mCapacity; }
    bool HasRoomFor(int keyCount) { return mCapacity >= keyCount || Resize(keyCount); }

    /// Changes the capacity to what that many keys need. The keys that still have room stay as they are; new
    /// ones are zero bytes. False, with the keys as they were, when no memory is left.
    bool Resize(int keyCount);

    /// Copies keys onto others, which may overlap them.
    void Move(int from, int to, int count);

    /// Copies the first keys of another store. There must be room for them.
    void CopyFrom(const KFCurveKeyStore& source, int count);

private:
    static constexpr int kKeysPerBlock = 32;

    bool IsPiece() const { return mCapacity <= kKeysPerBlock; }
    int GetBlockCount() const { return mCapacity / kKeysPerBlock; }
    bool ResizePiece(int capacity);
    bool ResizeBlocks(int blockCount);

    union {
        KFCurveKey* mPiece = nullptr;
        KFCurveKey** mBlocks; ///< has room for a whole number of steps
    };
    int mCapacity = 0;
};

/// Whether some copies of that many keys could be had now. Edits that could not stop halfway ask before they
/// begin.
bool HasMemoryToEdit(std::int64_t keyCount);

} // namespace ozaplugins_200602_KFCurve
