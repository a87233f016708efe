#include "kbaselib/kpool.h"

#include <algorithm>
#include <cstring>
#include <limits>

namespace ozaplugins_200602_KBaselib {

namespace {

constinit KMemoryReusePool* gBitVectorPool = nullptr;

// Free blocks are linked through their first bytes, whatever their alignment.

void* GetNextFree(const void* block) {
    void* next;
    std::memcpy(&next, block, sizeof(next));
    return next;
}

void PushFree(void*& first, void* block) {
    std::memcpy(block, &first, sizeof(first));
    first = block;
}

void* PopFree(void*& first) {
    void* block = first;
    if (block)
        first = GetNextFree(block);
    return block;
}

} // namespace

KArrayTemplate<KMemoryReusePool*>* GlobalMemoryReusePools = nullptr;

KMemoryReusePool* GetGlobalBitVectorPool() { return gBitVectorPool; }
void SetGlobalBitVectorPool(KMemoryReusePool* pool) { gBitVectorPool = pool; }

// The registry.

bool KMemoryReusePool::InitAll() {
    if (!GlobalMemoryReusePools)
        GlobalMemoryReusePools = new KArrayTemplate<KMemoryReusePool*>;
    if (!GetDefault() && !Create(0x20000, 2, 0, 0))
        return false;

    // Bit sets may have needed their pool earlier. From now on it ends with the others.
    if (gBitVectorPool && GlobalMemoryReusePools->Find(gBitVectorPool) < 0)
        GlobalMemoryReusePools->Add(gBitVectorPool);
    return true;
}

void KMemoryReusePool::DestroyAll() {
    if (!GlobalMemoryReusePools)
        return;
    DeleteAndClear(*GlobalMemoryReusePools);
    delete GlobalMemoryReusePools;
    GlobalMemoryReusePools = nullptr;
}

void KMemoryReusePool::PurgeAll() {
    if (!GlobalMemoryReusePools)
        return;
    for (KMemoryReusePool* pool : *GlobalMemoryReusePools)
        pool->Purge();
}

KMemoryReusePool* KMemoryReusePool::GetDefault() {
    return GlobalMemoryReusePools ? GlobalMemoryReusePools->GetFirst() : nullptr;
}

KMemoryReusePool* KMemoryReusePool::Create(std::size_t maxSize, int shift, int alignmentPower,
                                           std::size_t heldBytesLimit) {
    if (!GlobalMemoryReusePools)
        return nullptr;
    auto* pool = new KMemoryReusePool(maxSize, shift, alignmentPower, heldBytesLimit);
    if (pool && GlobalMemoryReusePools->Add(pool) < 0) {
        delete pool;
        return nullptr;
    }
    return pool;
}

void KMemoryReusePool::Destroy(KMemoryReusePool* pool) {
    if (!GlobalMemoryReusePools || pool == GetDefault())
        return;
    GlobalMemoryReusePools->RemoveIt(pool);
    delete pool;
}

// One pool.

KMemoryReusePool::KMemoryReusePool(std::size_t maxSize, int shift, int alignmentPower,
                                   std::size_t heldBytesLimit)
    : mMaxSize(maxSize), mShift(shift), mAlignment(std::size_t(1) << alignmentPower),
      mHeldBytesLimit(heldBytesLimit) {
    mBins.Resize(static_cast<int>((maxSize + ComputeRightShiftRemainder(shift)) >> shift));
}

KMemoryReusePool::~KMemoryReusePool() {
    Purge();
    if (gBitVectorPool == this)
        gBitVectorPool = nullptr;
}

unsigned int KMemoryReusePool::ComputeRightShiftRemainder(int n) { return n > 0 ? (1u << n) - 1 : 0; }

void** KMemoryReusePool::FindBin(std::size_t classSize) const {
    const std::size_t bin = classSize >> mShift;
    const bool isKept = classSize >= sizeof(void*) && classSize < mMaxSize;
    return isKept && bin < static_cast<std::size_t>(mBins.GetCount()) ? mBins.GetArray() + bin : nullptr;
}

void* KMemoryReusePool::Alloc(IXAlloc& allocator, std::size_t size) {
    const std::size_t step = ComputeRightShiftRemainder(mShift);
    const std::size_t extra = sizeof(BlockHeader) + mAlignment - 1;
    if (size > std::numeric_limits<std::uint32_t>::max() - extra - step)
        return nullptr;
    const std::size_t classSize = (size + extra + step) & ~step;

    void* raw = nullptr;
    {
        KMpMutexLock lock(mMutex);
        if (void** bin = FindBin(classSize))
            raw = PopFree(*bin);
    }
    if (!raw) {
        raw = allocator.Alloc(classSize);
        if (!raw)
            return nullptr;
        KMpMutexLock lock(mMutex);
        mHeldBytes += classSize;
        ++mHeldBlocks;
    }

    // The header stands right before the first aligned byte that leaves room for it.
    char* block = static_cast<char*>(raw) + sizeof(BlockHeader);
    const std::size_t gap = -reinterpret_cast<std::uintptr_t>(block) & (mAlignment - 1);
    const BlockHeader header{static_cast<std::uint32_t>(classSize), static_cast<std::uint8_t>(gap)};
    std::memcpy(block + gap - sizeof(header), &header, sizeof(header));
    return block + gap;
}

KMemoryReusePool::BlockHeader KMemoryReusePool::GetHeader(const void* block) {
    BlockHeader header;
    std::memcpy(&header, static_cast<const char*>(block) - sizeof(header), sizeof(header));
    return header;
}

void* KMemoryReusePool::GetRawBlock(void* block) {
    return static_cast<char*>(block) - sizeof(BlockHeader) - GetHeader(block).Gap;
}

void KMemoryReusePool::FreeWithoutPool(IXAlloc& allocator, void* block) {
    allocator.Free(GetRawBlock(block));
}

void* KMemoryReusePool::Realloc(IXAlloc& allocator, void* block, std::size_t size) {
    void* moved = Alloc(allocator, size);
    if (!block || !moved)
        return moved;

    const BlockHeader header = GetHeader(block);
    const std::size_t oldSize = header.ClassSize - sizeof(header) - header.Gap;
    std::memcpy(moved, block, std::min(size, oldSize));
    Free(allocator, block);
    return moved;
}

void KMemoryReusePool::Free(IXAlloc& allocator, void* block) {
    const BlockHeader header = GetHeader(block);
    void* raw = GetRawBlock(block);
    {
        KMpMutexLock lock(mMutex);
        void** bin = FindBin(header.ClassSize);
        if (bin && (mHeldBytesLimit == 0 || mHeldBytes <= mHeldBytesLimit)) {
            PushFree(*bin, raw);
            return;
        }

        // Blocks from before a purge, or from another pool, were not counted here.
        mHeldBytes -= std::min<std::size_t>(mHeldBytes, header.ClassSize);
        mHeldBlocks -= std::min<std::size_t>(mHeldBlocks, 1);
    }
    allocator.Free(raw);
}

void KMemoryReusePool::Purge() {
    KMpMutexLock lock(mMutex);
    for (void*& bin : mBins) {
        while (void* raw = PopFree(bin))
            ozaplugins_200602::OzaSdkFree(raw);
    }
    mHeldBytes = 0;
    mHeldBlocks = 0;
}

// Blocks of one size.

KMemoryPool::KMemoryPool(std::size_t blockSize, int count, std::size_t alignment, bool growsWhenEmpty) {
    if (blockSize > 0)
        Init(blockSize, count, alignment, growsWhenEmpty);
}

void KMemoryPool::Init(std::size_t blockSize, int count, std::size_t alignment, bool growsWhenEmpty) {
    KMpMutexLock lock(mMutex);
    Clear();
    mBlockSize = std::max(blockSize, sizeof(void*));
    mAlignment = alignment;
    mGrowsWhenEmpty = growsWhenEmpty;

    while (mFreeCount < count) {
        void* block = AllocateBlock();
        if (!block)
            break;
        Free(block);
    }
}

void KMemoryPool::Clear() {
    KMpMutexLock lock(mMutex);
    while (void* block = PopFree(mFirstFree)) {
        if (mAlignment)
            kFreeAligned(block);
        else
            ozaplugins_200602::OzaSdkFree(block);
    }
    mFreeCount = 0;
    mBlockSize = 0;
    mGrowsWhenEmpty = false;
}

void* KMemoryPool::AllocateBlock() const {
    return mAlignment ? kMallocAligned(mBlockSize, mAlignment) : ozaplugins_200602::OzaSdkMalloc(mBlockSize);
}

void* KMemoryPool::Allocate() {
    KMpMutexLock lock(mMutex);
    if (void* block = PopFree(mFirstFree)) {
        --mFreeCount;
        return block;
    }
    return mGrowsWhenEmpty ? AllocateBlock() : nullptr;
}

void KMemoryPool::Free(void* block) {
    KMpMutexLock lock(mMutex);
    PushFree(mFirstFree, block);
    ++mFreeCount;
}

} // namespace ozaplugins_200602_KBaselib
