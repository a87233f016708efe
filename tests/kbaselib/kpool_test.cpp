/*
 * Checks two kinds of pool: one that keeps released blocks of many sizes for reuse, and one that
 * deals out blocks of a single size. The first gets its memory through an allocator passed with
 * each call, so a counting allocator shows when a block really goes back and when it stays. Its
 * shared pools exist between InitAll and DestroyAll, and the test for them leaves them stopped.
 */
#include "kbaselib/kpool.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>
#include <vector>

using namespace ozaplugins_200602_KBaselib;

namespace {

/// Records the sizes asked for, and refuses when told to.
class TestAllocator : public KMemoryReusePool::KXAllocStd {
public:
    void* Alloc(std::size_t size) override {
        // The size is noted before a refusal, so a failed request is recorded too.
        LastSize = size;
        return Refuse ? nullptr : KXAllocStd::Alloc(size);
    }
    void Free(void* block) override {
        ++FreeCount;
        KXAllocStd::Free(block);
    }

    std::size_t LastSize = 0;
    int FreeCount = 0;
    bool Refuse = false;
};

TEST(KMemoryReusePoolTest, HandsReleasedBlocksOutAgain) {
    TestAllocator allocator;
    KMemoryReusePool pool(1000, 2, 4, 0);
    void* block = pool.Alloc(allocator, 50);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(block) % 16, 0u);
    // The pool asks for more than the 50 bytes wanted, and its count of held bytes below uses this
    // full size.
    EXPECT_EQ(allocator.LastSize, 76u);
    std::memset(block, 'x', 50);

    pool.Free(allocator, block);
    // Getting the same address again proves the reuse. The block is in use at this point and still
    // counted, so held means owned by the pool, not idle.
    EXPECT_EQ(pool.Alloc(allocator, 50), block);
    EXPECT_EQ(pool.GetHeldBytes(), 76u);
    EXPECT_EQ(pool.GetHeldBlocks(), 1u);

    // What is no smaller than the limit goes back at once.
    void* large = pool.Alloc(allocator, 1000);
    pool.Free(allocator, large);
    EXPECT_EQ(allocator.FreeCount, 1);
    EXPECT_EQ(pool.GetHeldBytes(), 76u);
    pool.Free(allocator, block);
}

TEST(KMemoryReusePoolTest, KeepsTheLargestClassWhenTheLimitIsNoMultiple) {
    TestAllocator allocator;
    KMemoryReusePool pool(18, 3, 0, 0);
    void* block = pool.Alloc(allocator, 8);
    // The block of 16 bytes is below the limit of 18. If the limit were rounded down too far, it
    // would go back on release and FreeCount would be 1.
    EXPECT_EQ(allocator.LastSize, 16u);
    pool.Free(allocator, block);
    EXPECT_EQ(pool.Alloc(allocator, 8), block);
    pool.Free(allocator, block);
    EXPECT_EQ(allocator.FreeCount, 0);
}

TEST(KMemoryReusePoolTest, ReallocKeepsTheContentAndSurvivesFailure) {
    TestAllocator allocator;
    KMemoryReusePool pool(1000, 2, 0, 0);
    // Realloc of a null block acts as Alloc. The 4 bytes copied next include the ending zero.
    auto* block = static_cast<char*>(pool.Realloc(allocator, nullptr, 4));
    std::memcpy(block, "abc", 4);
    block = static_cast<char*>(pool.Realloc(allocator, block, 400));
    EXPECT_STREQ(block, "abc");

    allocator.Refuse = true;
    // A failed Realloc leaves the old block alive and owned by the caller, who must still free it
    // below.
    EXPECT_EQ(pool.Realloc(allocator, block, 900), nullptr);
    EXPECT_EQ(pool.Alloc(allocator, ~std::size_t(0) - 4), nullptr);
    EXPECT_STREQ(block, "abc");
    pool.Free(allocator, block);
}

TEST(KMemoryReusePoolTest, GoesOnKeepingBlocksAfterAPurge) {
    TestAllocator allocator;
    // The last number limits the held bytes to 100. Three blocks of 90 need at least 270 and two
    // at least 180, so it takes two releases until the remaining block fits.
    KMemoryReusePool pool(1000, 2, 0, 100);
    void* blocks[3];
    for (void*& block : blocks)
        block = pool.Alloc(allocator, 90);

    // The pool holds more than its limit, so the first two blocks go back; the third is kept.
    for (void* block : blocks)
        pool.Free(allocator, block);
    EXPECT_EQ(allocator.FreeCount, 2);
    EXPECT_EQ(pool.GetHeldBlocks(), 1u);

    // Blocks in use during a purge are not counted any more when they come back.
    void* large = pool.Alloc(allocator, 2000);
    pool.Purge();
    pool.Free(allocator, large);
    EXPECT_EQ(pool.GetHeldBytes(), 0u);
    void* block = pool.Alloc(allocator, 90);
    pool.Free(allocator, block);
    // The two from before and the large one make 3. Purge is given no allocator, so what it
    // releases does not pass this counter, and the last block is kept.
    EXPECT_EQ(allocator.FreeCount, 3);
}

TEST(KMemoryReusePoolTest, PoolsLiveFromStartToStop) {
    // Starts from the stopped state whatever ran before. Without InitAll no pool can be made.
    KMemoryReusePool::DestroyAll();
    EXPECT_EQ(KMemoryReusePool::GetDefault(), nullptr);
    EXPECT_EQ(KMemoryReusePool::Create(1000, 2, 0, 0), nullptr);

    KMemoryReusePool::InitAll();
    KMemoryReusePool* standard = KMemoryReusePool::GetDefault();
    ASSERT_NE(standard, nullptr);
    // Destroy leaves the default pool alone, which goes with DestroyAll.
    KMemoryReusePool::Destroy(standard);
    EXPECT_EQ(KMemoryReusePool::GetDefault(), standard);

    KMemoryReusePool* pool = KMemoryReusePool::Create(1000, 2, 0, 0);
    SetGlobalBitVectorPool(pool);
    // Destroying a pool that is registered for bit vectors must clear that entry too, or it would
    // point to freed memory.
    KMemoryReusePool::Destroy(pool);
    EXPECT_EQ(GetGlobalBitVectorPool(), nullptr);
    KMemoryReusePool::DestroyAll();
}

TEST(KMemoryPoolTest, GivesOutItsStockAndGrowsOnlyIfTold) {
    // A block size of 0 gives nothing, even with a stock of 5 and growth allowed.
    KMemoryPool none(0, 5, 0, true);
    EXPECT_EQ(none.Allocate(), nullptr);

    KMemoryPool pool(24, 2, 64, false);
    void* first = pool.Allocate();
    void* second = pool.Allocate();
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(first) % 64, 0u);
    EXPECT_EQ(pool.Allocate(), nullptr);
    pool.Free(first);
    pool.Free(second);
    EXPECT_EQ(pool.GetFreeCount(), 2);

    // Init sets the pool up anew with other sizes; both old blocks were given back before. With no
    // stock, the next block can come only from growth, and it counts as free once it is returned.
    pool.Init(8, 0, 0, true);
    void* grown = pool.Allocate();
    ASSERT_NE(grown, nullptr);
    EXPECT_EQ(pool.GetFreeCount(), 0);
    pool.Free(grown);
    EXPECT_EQ(pool.GetFreeCount(), 1);
}

TEST(KMemoryPoolTest, NeverGivesOneBlockToTwoThreads) {
    KMemoryPool pool(sizeof(int), 4, 0, true);
    std::vector<std::thread> threads;
    for (int id = 0; id < 4; ++id) {
        threads.emplace_back([&pool, id] {
            for (int i = 0; i < 20000; ++i) {
                // Each thread writes its own id and reads it back. Volatile forces a real read, so
                // a block shared with another thread can show a foreign id.
                auto* block = static_cast<volatile int*>(pool.Allocate());
                *block = id;
                ASSERT_EQ(*block, id);
                pool.Free(const_cast<int*>(block));
            }
        });
    }
    // The threads use the pool by reference and must end before it is destroyed.
    for (std::thread& thread : threads)
        thread.join();
}

} // namespace
