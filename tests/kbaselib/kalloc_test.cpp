#include "kbaselib/kalloc.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <cstdlib>
#include <cstring>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

int gMallocCalls;
int gFreeCalls;

class MemoryHandlers : public testing::Test {
protected:
    void SetUp() override { gMallocCalls = gFreeCalls = 0; }
    void TearDown() override {
        SetMallocHandler(std::malloc);
        SetCallocHandler(std::calloc);
        SetReallocHandler(std::realloc);
        SetFreeHandler(std::free);
    }
};

struct Record {
    K_SDK_ALLOCATED
    int Value = 7;
};

} // namespace

TEST_F(MemoryHandlers, ServeEveryHookAndClass) {
    SetMallocHandler([](std::size_t size) {
        ++gMallocCalls;
        return std::malloc(size);
    });
    SetFreeHandler([](void* block) {
        ++gFreeCalls;
        std::free(block);
    });
    OzaSdkDelete(OzaSdkNew(1));
    OzaSdkDeleteArray(OzaSdkNewArray(1));
    OzaSdkFree(OzaSdkMalloc(1));
    delete new Record;
    delete[] new Record[3];
    EXPECT_EQ(gMallocCalls, 5);
    EXPECT_EQ(gFreeCalls, 5);

    OzaSdkDelete(nullptr);
    OzaSdkDeleteArray(nullptr);
    OzaSdkFree(nullptr);
    EXPECT_EQ(gFreeCalls, 5);

    SetMallocHandler([](std::size_t) -> void* { return nullptr; });
    EXPECT_EQ(new Record, nullptr);
    EXPECT_EQ(kMallocAligned(8, 8), nullptr);
}

TEST_F(MemoryHandlers, AlignedBlocksKeepTheirBytesWhenTheRawBlockMoves) {
    // Each reallocation lands a little further on, so its remainder to the alignment changes every time.
    alignas(64) static char arena[4096];
    static std::size_t place;
    place = 0;
    SetMallocHandler([](std::size_t) -> void* { return arena; });
    SetFreeHandler([](void*) {});
    SetReallocHandler([](void* block, std::size_t size) -> void* {
        place += 20;
        return std::memmove(arena + place, block, size);
    });

    for (std::size_t alignment : {1, 4, 16, 64}) {
        auto* block = static_cast<char*>(kMallocAligned(100, alignment));
        EXPECT_LT(block, arena + sizeof(void*) + alignment);
        for (int i = 0; i < 100; ++i)
            block[i] = static_cast<char>(i);
        for (std::size_t size : {300, 120, 50, 400}) {
            block = static_cast<char*>(kReallocAligned(block, size, alignment));
            EXPECT_EQ(reinterpret_cast<std::uintptr_t>(block) % alignment, 0u);
            for (int i = 0; i < 50; ++i)
                ASSERT_EQ(block[i], i) << "alignment " << alignment << ", size " << size;
        }
    }
}

TEST(AlignedAllocation, FailsCleanlyAndReleases) {
    EXPECT_EQ(kMallocAligned(SIZE_MAX - 8, 16), nullptr);

    auto* block = static_cast<char*>(kReallocAligned(nullptr, 10, 16));
    std::strcpy(block, "kept");
    EXPECT_EQ(kReallocAligned(block, SIZE_MAX - 8, 16), nullptr);
    EXPECT_STREQ(block, "kept");
    EXPECT_EQ(kReallocAligned(block, 0, 16), nullptr);
    kFreeAligned(nullptr);
}
