#pragma once

#include <cstddef>
#include <cstdint>
#include <new>

/// The memory hooks: every block that the system obtains goes through them.
///
/// They forward to four handlers, which are the C library's functions until something replaces them. An
/// exhausted allocator is reported as a null pointer and in no other way.
///
/// Running out of memory ends an import, not the host. That takes one rule:
///
/// - What a file or a caller sizes is asked for with a hook, and the null pointer is reported where it is
///   asked for.
/// - Single small objects are too many to check each. For them, the SDK holds memory back: when a request
///   first fails, it gives that up, asks once more, and says so.
///   All classes with K_SDK_ALLOCATED, texts, arrays, and the standard containers with a KSdkAllocator ask
///   this way.
/// - Long work calls OzaSdkHoldReserve() before it starts, and asks OzaSdkIsMemoryLow() between two
///   objects.
///   When memory is low it stops with an error and takes back what it made. A step that may be part of longer
///   work does the same with a KSdkReserve.
/// - A standard container without memory throws std::bad_alloc. The outermost operation catches it, see
///   kWithoutMemory, so that no caller of the SDK meets it.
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

/// As OzaSdkNew and OzaSdkRealloc, with a second try from the reserve for up to 256 KB.
void* OzaSdkNewSmall(std::size_t size);
void* OzaSdkReallocSmall(void* block, std::size_t size);

/// Throws std::bad_alloc, as a standard container without memory does. The headers don't throw themselves, so
/// that programs without exceptions can include them.
[[noreturn]] void OzaSdkThrowNoMemory();

/// Holds a few megabytes back for single small objects, unless they are held already. False when there are
/// none.
bool OzaSdkHoldReserve();

/// Whether one of these has had to ask twice, or found no memory at all, since the reserve was held last.
bool OzaSdkIsMemoryLow();

/// Holds the reserve for a step that may be part of longer work. An earlier shortage is not forgotten: once
/// the object is gone, OzaSdkIsMemoryLow() tells of it again.
class KSdkReserve {
public:
    KSdkReserve() : mWasMemoryLow(OzaSdkIsMemoryLow()), mIsHeld(OzaSdkHoldReserve()) {}
    ~KSdkReserve();
    KSdkReserve(const KSdkReserve&) = delete;
    KSdkReserve& operator=(const KSdkReserve&) = delete;

    /// Whether memory was short in this step, so that what it made may lack something.
    bool IsMemoryLow() const { return !mIsHeld || OzaSdkIsMemoryLow(); }

private:
    bool mWasMemoryLow;
    bool mIsHeld;
};

/// Handlers are stored unchecked and serve every later call, also for blocks that older handlers gave out.
/// What is held back goes back to the old ones first; whoever starts long work holds it anew.
void SetMallocHandler(void* (*handler)(std::size_t size));
void SetCallocHandler(void* (*handler)(std::size_t count, std::size_t size));
void SetReallocHandler(void* (*handler)(void* block, std::size_t size));
void SetFreeHandler(void (*handler)(void* block));

/// For standard containers: their memory comes from the hooks, too.
template <typename T> struct KSdkAllocator {
    using value_type = T;

    KSdkAllocator() = default;
    template <typename Other> KSdkAllocator(const KSdkAllocator<Other>&) {}

    T* allocate(std::size_t count) {
        void* block = count <= SIZE_MAX / sizeof(T) ? OzaSdkNewSmall(count * sizeof(T)) : nullptr;
        if (!block)
            OzaSdkThrowNoMemory();
        return static_cast<T*>(block);
    }
    void deallocate(T* block, std::size_t) { OzaSdkDelete(block); }

    template <typename Other> bool operator==(const KSdkAllocator<Other>&) const { return true; }
};

#if defined(__cpp_exceptions)
/// What the operation answers, or the other answer when a container in it found no memory.
template <typename Answer, typename Operation>
Answer kWithoutMemory(Answer otherAnswer, Operation operation) {
    try {
        return operation();
    } catch (const std::bad_alloc&) {
        return otherAnswer;
    }
}
#endif

} // namespace ozaplugins_200602

/// In the public part of a class: its objects come from the hooks with new and go back with delete, and new
/// gives a null pointer when no memory is left. Derived classes inherit it.
#define K_SDK_ALLOCATED                                                                                      \
    static void* operator new(std::size_t size) noexcept {                                                   \
        return ::ozaplugins_200602::OzaSdkNewSmall(size);                                                    \
    }                                                                                                        \
    static void* operator new(std::size_t, void* place) noexcept { return place; }                           \
    static void* operator new[](std::size_t size) noexcept {                                                 \
        return ::ozaplugins_200602::OzaSdkNewSmall(size);                                                    \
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
