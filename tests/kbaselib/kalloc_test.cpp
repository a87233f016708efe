/*
 * Replaces the library's memory handlers and checks what its allocation functions make of them,
 * from plain counting to a heap that runs out. The handlers are shared by the whole process, so
 * the fixture puts the standard ones back after its tests. LimitedMemory::BytesLeft sets how much
 * can still be had, and the reserve tests follow a shortage from the first failed request until a
 * reserve is held again.
 */
#include "kbaselib/kalloc.h"

#include "kbaselib/kconfigfile.h"
#include "kbaselib/kpath.h"
#include "tests/kbaselib/limitedmemory.h"
#include "tests/kbaselib/scratchdirectory.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

// The counts live outside the fixture because the handlers are lambdas without captures.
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

// Its operator new reports failure by returning null, so new Record then gives null and skips the
// constructor.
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
    // Five requests make five blocks: the array of three records is one block and counts once.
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
        // Sixteen reallocations take the place from 20 to 320, well inside the arena. Old and new
        // block can overlap, hence memmove.
        place += 20;
        return std::memmove(arena + place, block, size);
    });

    for (std::size_t alignment : {1, 4, 16, 64}) {
        auto* block = static_cast<char*>(kMallocAligned(100, alignment));
        // Allows one pointer in front of the block and less than one alignment of padding: with
        // 8-byte pointers and alignment 16 the block starts below arena + 24.
        EXPECT_LT(block, arena + sizeof(void*) + alignment);
        for (int i = 0; i < 100; ++i)
            block[i] = static_cast<char>(i);
        for (std::size_t size : {300, 120, 50, 400}) {
            block = static_cast<char*>(kReallocAligned(block, size, alignment));
            EXPECT_EQ(reinterpret_cast<std::uintptr_t>(block) % alignment, 0u);
            // The shrink to 50 bytes keeps no more than these, so the later growth to 400 is
            // checked for them only.
            for (int i = 0; i < 50; ++i)
                ASSERT_EQ(block[i], i) << "alignment " << alignment << ", size " << size;
        }
    }
}

// Whatever is left, each operation ends with its answer or says that it has none.
TEST_F(MemoryHandlers, OperationsEndWithTheirAnswerOrAnError) {
    const ScratchDirectory scratch;
    const std::string folder = "/" + std::string(100, 'f'), name = std::string(100, 'n') + ".tif";
    LimitedMemory memory;
    int complete = 0;
    // Tries 150 budgets from 0 to 5960 bytes, so that memory runs out at different places. A
    // result may be missing, but not wrong or cut short.
    for (std::size_t bytes = 0; bytes < 6000; bytes += 40) {
        SCOPED_TRACE(bytes);
        LimitedMemory::BytesLeft = bytes;
        const KString full = MakeFullPath(folder.c_str(), name.c_str());
        EXPECT_TRUE(!full.IsOK() || full == (folder + "/" + name).c_str());
        const KString relative =
            GetRelativeFilePath((folder + "/a/s.oza").c_str(), (folder + "/" + name).c_str());
        EXPECT_TRUE(!relative.IsOK() || relative == ("../" + name).c_str());

        KConfigFile settings("settings.txt", scratch.GetPath().c_str());
        const bool isSet = settings.Set("Section", "key", name.c_str(), nullptr);
        const char* read = settings.Get("Section", "key", nullptr);
        EXPECT_TRUE(!isSet || !read || read == name);
        complete += full.IsOK() && relative.IsOK() && isSet && read;
    }
    // Without this, a run in which nothing but errors came back would pass too.
    EXPECT_GT(complete, 50);
}

TEST_F(MemoryHandlers, SmallObjectsGetTheReserveOnce) {
    LimitedMemory memory;
    LimitedMemory::BytesLeft = 5 << 20;
    ASSERT_TRUE(OzaSdkHoldReserve());
    EXPECT_FALSE(OzaSdkIsMemoryLow());

    LimitedMemory::BytesLeft = 0;
    EXPECT_EQ(OzaSdkMalloc(8), nullptr);
    EXPECT_FALSE(OzaSdkIsMemoryLow());
    // The failed OzaSdkMalloc left the flag alone; this failure raises it. The record below is
    // then served from the reserve although BytesLeft is 0.
    EXPECT_EQ(OzaSdkNewSmall(1 << 20), nullptr);
    EXPECT_TRUE(OzaSdkIsMemoryLow());
    const std::unique_ptr<Record> record(new Record);
    EXPECT_TRUE(record);

    // The reserve is spent, so with no bytes left the next record fails and no new reserve can be
    // had.
    LimitedMemory::BytesLeft = 0;
    EXPECT_EQ(new Record, nullptr);
    EXPECT_FALSE(OzaSdkHoldReserve());
}

TEST_F(MemoryHandlers, AStepForgetsNoEarlierShortage) {
    LimitedMemory memory;
    ASSERT_TRUE(OzaSdkHoldReserve());
    {
        const KSdkReserve step;
        LimitedMemory::BytesLeft = 0;
        delete new Record;
        EXPECT_TRUE(step.IsMemoryLow());
    }
    LimitedMemory::BytesLeft = 8 << 20;
    {
        // A new step starts without a shortage of its own, while the flag outside keeps the first
        // step's until a reserve is held anew.
        const KSdkReserve step;
        EXPECT_FALSE(step.IsMemoryLow());
    }
    EXPECT_TRUE(OzaSdkIsMemoryLow()) << "the work around both lacks something";
    ASSERT_TRUE(OzaSdkHoldReserve());
    { const KSdkReserve step; }
    EXPECT_FALSE(OzaSdkIsMemoryLow());
}

TEST(AlignedAllocation, FailsCleanlyAndReleases) {
    // SIZE_MAX - 8 plus an alignment of 16 wraps round to 7, a size that would be granted, so the
    // sum must be checked first.
    EXPECT_EQ(kMallocAligned(SIZE_MAX - 8, 16), nullptr);

    auto* block = static_cast<char*>(kReallocAligned(nullptr, 10, 16));
    std::strcpy(block, "kept");
    EXPECT_EQ(kReallocAligned(block, SIZE_MAX - 8, 16), nullptr);
    EXPECT_STREQ(block, "kept");
    // Size 0 releases the block, so it is not freed again afterwards.
    EXPECT_EQ(kReallocAligned(block, 0, 16), nullptr);
    kFreeAligned(nullptr);
}
