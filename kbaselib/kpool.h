#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/kmpmutex.h"

#include <cstddef>
#include <cstdint>

namespace ozaplugins_200602_KBaselib {

/// Keeps released blocks, sorted by size, and hands them out again.
///
/// Blocks come from an allocator that the caller passes with each call. A block goes back with an allocator
/// that can release what the first one allocated.
///
/// The library registers its pools while it runs and destroys them when it stops; blocks in use stay valid
/// and may go back to any later pool with the same size classes.
class KMemoryReusePool {
public:
    K_SDK_ALLOCATED

    class IXAlloc {
    public:
        virtual ~IXAlloc() = default;
        virtual void* Alloc(std::size_t size) = 0;
        virtual void* Realloc(void* block, std::size_t size) = 0;
        virtual void Free(void* block) = 0;
    };

    /// Allocates through the memory hooks.
    class KXAllocStd : public IXAlloc {
    public:
        void* Alloc(std::size_t size) override { return ozaplugins_200602::OzaSdkMalloc(size); }
        void* Realloc(void* block, std::size_t size) override {
            return ozaplugins_200602::OzaSdkRealloc(block, size);
        }
        void Free(void* block) override { ozaplugins_200602::OzaSdkFree(block); }
    };

    // The registry of pools. The first one, the default pool, lives as long as the registry; while there is
    // none, these answer null or do nothing.

    static bool InitAll();
    static void DestroyAll();
    static void PurgeAll();
    static KMemoryReusePool* GetDefault();

    /// Sizes are rounded up to multiples of 2 to the power of shift, and blocks of maxSize or more are not
    /// kept. Blocks begin at multiples of 2 to the power of alignmentPower, which is at most 8. Once the pool
    /// has handed out and kept more than heldBytesLimit, it keeps no further blocks; 0 is no limit.
    static KMemoryReusePool* Create(std::size_t maxSize, int shift, int alignmentPower,
                                    std::size_t heldBytesLimit);
    static void Destroy(KMemoryReusePool* pool);

    /// A pool outside the registry; the parameters are those of Create.
    KMemoryReusePool(std::size_t maxSize, int shift, int alignmentPower, std::size_t heldBytesLimit);
    ~KMemoryReusePool();
    KMemoryReusePool(const KMemoryReusePool&) = delete;
    KMemoryReusePool& operator=(const KMemoryReusePool&) = delete;

    /// Null when no memory is left; after a failed Realloc the old block is still valid. Realloc always
    /// moves.
    void* Alloc(IXAlloc& allocator, std::size_t size);
    void* Realloc(IXAlloc& allocator, void* block, std::size_t size);
    void Free(IXAlloc& allocator, void* block);

    /// Gives back a block that has outlived all pools.
    static void FreeWithoutPool(IXAlloc& allocator, void* block);

    /// Releases all kept blocks, through the memory hooks, and begins to count held memory anew.
    void Purge();

    /// What was obtained from allocators and not given back, in use or kept.
    std::size_t GetHeldBytes() const { return mHeldBytes; }
    std::size_t GetHeldBlocks() const { return mHeldBlocks; }

    /// A number with the n lowest bits set.
    static unsigned int ComputeRightShiftRemainder(int n);

private:
    /// Stands right before the caller's bytes.
    struct BlockHeader {
        std::uint32_t ClassSize;
        std::uint8_t Gap; ///< from the start of the whole block to this header
    };

    /// Where free blocks of a size are kept; null when they are not.
    void** FindBin(std::size_t classSize) const;
    static BlockHeader GetHeader(const void* block);
    static void* GetRawBlock(void* block);

    KMpMutex mMutex;

    // Each bin is a list of free blocks of one size, linked through their first bytes.
    KArrayTemplate<void*> mBins;
    std::size_t mMaxSize;
    int mShift;
    std::size_t mAlignment;
    std::size_t mHeldBytesLimit;
    std::size_t mHeldBytes = 0;
    std::size_t mHeldBlocks = 0;
};

extern KArrayTemplate<KMemoryReusePool*>* GlobalMemoryReusePools;

/// The pool that bit sets take their storage from; null until the first one needs it.
KMemoryReusePool* GetGlobalBitVectorPool();
void SetGlobalBitVectorPool(KMemoryReusePool* pool);

/// A stock of blocks of one size. Several threads may use it at once.
class KMemoryPool {
public:
    K_SDK_ALLOCATED

    /// Begins with count blocks; those of an alignment other than 0 begin at its multiples. An empty pool
    /// allocates further blocks only if growsWhenEmpty is set.
    KMemoryPool(std::size_t blockSize, int count, std::size_t alignment, bool growsWhenEmpty);
    ~KMemoryPool() { Clear(); }
    KMemoryPool(const KMemoryPool&) = delete;
    KMemoryPool& operator=(const KMemoryPool&) = delete;

    /// Starts over with new settings. Blocks in use must have come back if the alignment changes.
    void Init(std::size_t blockSize, int count, std::size_t alignment, bool growsWhenEmpty);

    /// Releases the free blocks; after that the pool is empty and does not grow.
    void Clear();

    /// Null when the pool is empty and does not grow, or no memory is left.
    void* Allocate();
    void Free(void* block);

    int GetFreeCount() const { return mFreeCount; }

private:
    void* AllocateBlock() const;

    KMpMutex mMutex;
    void* mFirstFree = nullptr;
    int mFreeCount = 0;
    std::size_t mBlockSize = 0;
    std::size_t mAlignment = 0;
    bool mGrowsWhenEmpty = false;
};

} // namespace ozaplugins_200602_KBaselib
