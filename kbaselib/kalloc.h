#pragma once

#include <cstddef>

/// The memory hooks: every block that the system obtains goes through them.
///
/// They forward to four handlers, which are the C library's functions until something replaces them. An
/// exhausted allocator is reported as a null pointer and in no other way.
namespace ozaplugins_200602 {

// What was obtained with one pair goes back with the same pair. A null block is never passed to the handler.
void* OzaSdkNew(std::size_t size);
void OzaSdkDelete(void* block);

void* OzaSdkNewArray(std::size_t size);
void OzaSdkDeleteArray(void* block);

void* OzaSdkMalloc(std::size_t size);
void* OzaSdkCalloc(std::size_t count, std::size_t size);
void* OzaSdkRealloc(void* block, std::size_t size);
void OzaSdkFree(void* block);

/// Handlers are stored unchecked and serve every later call, also for blocks that older handlers gave out.
void SetMallocHandler(void* (*handler)(std::size_t size));
void SetCallocHandler(void* (*handler)(std::size_t count, std::size_t size));
void SetReallocHandler(void* (*handler)(void* block, std::size_t size));
void SetFreeHandler(void (*handler)(void* block));

} // namespace ozaplugins_200602

/// In the public part of a class: its objects come from the hooks with new and go back with delete, and new
/// gives a null pointer when no memory is left. Derived classes inherit it.
#define K_SDK_ALLOCATED                                                                                      \
    static void* operator new(std::size_t size) noexcept { return ::ozaplugins_200602::OzaSdkNew(size); }    \
    static void* operator new(std::size_t, void* place) noexcept { return place; }                           \
    static void* operator new[](std::size_t size) noexcept {                                                 \
        return ::ozaplugins_200602::OzaSdkNewArray(size);                                                    \
    }                                                                                                        \
    static void operator delete(void* block) noexcept { ::ozaplugins_200602::OzaSdkDelete(block); }          \
    static void operator delete(void*, void*) noexcept {}                                                    \
    static void operator delete[](void* block) noexcept { ::ozaplugins_200602::OzaSdkDeleteArray(block); }

namespace ozaplugins_200602_KBaselib {

/// Blocks that begin at a multiple of alignment, which is a power of two. Null when no memory is left.
void* kMallocAligned(std::size_t size, std::size_t alignment);

/// Takes the alignment that the block was allocated with. On failure the block stays as it is; size 0
/// releases it, and a null block allocates.
void* kReallocAligned(void* block, std::size_t size, std::size_t alignment);
void kFreeAligned(void* block);

/// The same for callers that tell where they stand; the place is ignored.
void* kMallocAlignedDbg(std::size_t size, std::size_t alignment, int blockType, const char* file, int line);
void* kReallocAlignedDbg(void* block, std::size_t size, std::size_t alignment, int blockType,
                         const char* file, int line);
void kFreeAlignedDbg(void* block, int blockType, const char* file, int line);

} // namespace ozaplugins_200602_KBaselib
