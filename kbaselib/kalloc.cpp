#include "kbaselib/kalloc.h"

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace ozaplugins_200602 {

namespace {

// These hold before any code runs: other files allocate while the library loads.
void* (*malloc_handler)(std::size_t) = std::malloc;
void* (*calloc_handler)(std::size_t, std::size_t) = std::calloc;
void* (*realloc_handler)(void*, std::size_t) = std::realloc;
void (*free_handler)(void*) = std::free;

constexpr std::size_t kReserveSize = 4 << 20;
constexpr std::size_t kLargestSmallObject = 256 << 10;

void* gReserve = nullptr;
bool gIsMemoryLow = false;

void ReleaseReserve() { OzaSdkFree(std::exchange(gReserve, nullptr)); }

template <typename Ask> void* AskTwice(std::size_t size, Ask ask) {
    if (void* block = ask())
        return block;
    gIsMemoryLow = true;
    if (!gReserve || size > kLargestSmallObject)
        return nullptr;
    ReleaseReserve();
    return ask();
}

} // namespace

void* OzaSdkNew(std::size_t size) { return malloc_handler(size); }

void OzaSdkDelete(void* block) { OzaSdkFree(block); }

void* OzaSdkNewArray(std::size_t size) { return malloc_handler(size); }

void OzaSdkDeleteArray(void* block) { OzaSdkFree(block); }

void* OzaSdkMalloc(std::size_t size) { return malloc_handler(size); }

void* OzaSdkCalloc(std::size_t count, std::size_t size) { return calloc_handler(count, size); }

void* OzaSdkRealloc(void* block, std::size_t size) { return realloc_handler(block, size); }

void OzaSdkFree(void* block) {
    if (block)
        free_handler(block);
}

void* OzaSdkNewSmall(std::size_t size) {
    return AskTwice(size, [size] { return OzaSdkNew(size); });
}

void* OzaSdkReallocSmall(void* block, std::size_t size) {
    return AskTwice(size, [block, size] { return OzaSdkRealloc(block, size); });
}

void OzaSdkThrowNoMemory() { throw std::bad_alloc(); }

bool OzaSdkHoldReserve() {
    if (!gReserve)
        gReserve = OzaSdkMalloc(kReserveSize);
    gIsMemoryLow = false;
    return gReserve != nullptr;
}

bool OzaSdkIsMemoryLow() { return gIsMemoryLow; }

KSdkReserve::~KSdkReserve() { gIsMemoryLow = mWasMemoryLow || IsMemoryLow(); }

void SetMallocHandler(void* (*handler)(std::size_t)) {
    ReleaseReserve();
    malloc_handler = handler;
}

void SetCallocHandler(void* (*handler)(std::size_t, std::size_t)) {
    ReleaseReserve();
    calloc_handler = handler;
}

void SetReallocHandler(void* (*handler)(void*, std::size_t)) {
    ReleaseReserve();
    realloc_handler = handler;
}

void SetFreeHandler(void (*handler)(void*)) {
    ReleaseReserve();
    free_handler = handler;
}

} // namespace ozaplugins_200602

namespace ozaplugins_200602_KBaselib {

using namespace ozaplugins_200602;

namespace {

// In front of an aligned block stands the address of the raw block that it was cut from.
constexpr std::size_t kLinkSize = sizeof(char*);

char* GetRawBlock(void* block) {
    char* raw;
    std::memcpy(&raw, static_cast<char*>(block) - kLinkSize, kLinkSize);
    return raw;
}

/// What to allocate for an aligned block; 0 when that is more than there can be.
std::size_t GetRawSize(std::size_t size, std::size_t alignment) {
    const std::size_t extra = alignment + kLinkSize;
    return size <= SIZE_MAX - extra ? size + extra : 0;
}

/// How far behind the start of the raw block the aligned one begins.
std::size_t GetOffset(const char* raw, std::size_t alignment) {
    const std::uintptr_t lowest = reinterpret_cast<std::uintptr_t>(raw) + kLinkSize;
    return kLinkSize + (-lowest & (alignment - 1));
}

void* LinkBlock(char* raw, std::size_t offset) {
    char* block = raw + offset;
    std::memcpy(block - kLinkSize, &raw, kLinkSize);
    return block;
}

} // namespace

void* kMallocAligned(std::size_t size, std::size_t alignment) {
    const std::size_t rawSize = GetRawSize(size, alignment);
    char* raw = rawSize ? static_cast<char*>(OzaSdkMalloc(rawSize)) : nullptr;
    return raw ? LinkBlock(raw, GetOffset(raw, alignment)) : nullptr;
}

void* kReallocAligned(void* block, std::size_t size, std::size_t alignment) {
    if (size == 0) {
        kFreeAligned(block);
        return nullptr;
    }
    if (!block)
        return kMallocAligned(size, alignment);

    char* oldRaw = GetRawBlock(block);
    const std::size_t oldOffset = static_cast<char*>(block) - oldRaw;
    const std::size_t rawSize = GetRawSize(size, alignment);
    char* raw = rawSize ? static_cast<char*>(OzaSdkRealloc(oldRaw, rawSize)) : nullptr;
    if (!raw)
        return nullptr;

    // The raw block may have come to lie differently towards the alignment.
    const std::size_t offset = GetOffset(raw, alignment);
    if (offset != oldOffset)
        std::memmove(raw + offset, raw + oldOffset, size);
    return LinkBlock(raw, offset);
}

void kFreeAligned(void* block) {
    if (block)
        OzaSdkFree(GetRawBlock(block));
}

void* kMallocAlignedDbg(std::size_t size, std::size_t alignment, int, const char*, int) {
    return kMallocAligned(size, alignment);
}

void* kReallocAlignedDbg(void* block, std::size_t size, std::size_t alignment, int, const char*, int) {
    return kReallocAligned(block, size, alignment);
}

void kFreeAlignedDbg(void* block, int, const char*, int) { kFreeAligned(block); }

} // namespace ozaplugins_200602_KBaselib
