/*
 * Puts the library's allocation handlers under a budget of bytes, so that a test can make memory
 * run out at a chosen point. The constructor installs four handlers that call the standard
 * functions and keep the count, and the destructor puts the standard functions back. Handlers and
 * counters are shared by the whole process, so only one object may live at a time.
 */
#pragma once

#include "kbaselib/kalloc.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <malloc.h>

/// While it lives, the system has only as many bytes as BytesLeft says.
class LimitedMemory {
public:
    LimitedMemory() {
        // Half the range is as good as unlimited, yet leaves room to add blocks that were
        // allocated earlier and are freed now.
        BytesLeft = SIZE_MAX / 2;
        ozaplugins_200602::SetFreeHandler([](void* block) {
            BytesLeft += malloc_usable_size(block);
            std::free(block);
        });
        ozaplugins_200602::SetReallocHandler([](void* block, std::size_t size) -> void* {
            const std::size_t held = malloc_usable_size(block);
            if (GetLargestBlock(size) > BytesLeft + held)
                return nullptr;
            void* moved = std::realloc(block, size);
            // The difference may be negative; unsigned wrap-around still gives the right sum.
            BytesLeft += held - malloc_usable_size(moved);
            LeastBytesLeft = std::min(LeastBytesLeft, BytesLeft);
            return moved;
        });
        ozaplugins_200602::SetMallocHandler([](std::size_t size) { return Take(size, std::malloc(size)); });
        ozaplugins_200602::SetCallocHandler(
            [](std::size_t count, std::size_t size) { return Take(count * size, std::calloc(count, size)); });
    }
    ~LimitedMemory() {
        ozaplugins_200602::SetMallocHandler(std::malloc);
        ozaplugins_200602::SetCallocHandler(std::calloc);
        ozaplugins_200602::SetReallocHandler(std::realloc);
        ozaplugins_200602::SetFreeHandler(std::free);
    }
    LimitedMemory(const LimitedMemory&) = delete;
    LimitedMemory& operator=(const LimitedMemory&) = delete;

    static inline std::size_t BytesLeft;
    /// How few they have been since somebody set this.
    static inline std::size_t LeastBytesLeft;

private:
    /// A block may be larger than was asked for, and a large one has whole pages.
    static std::size_t GetLargestBlock(std::size_t size) { return size + (size < (64 << 10) ? 64 : 8192); }

    static void* Take(std::size_t size, void* block) {
        // Judges by the worst case, so the subtraction below cannot pass zero: 100 bytes need 164
        // left.
        if (GetLargestBlock(size) > BytesLeft) {
            std::free(block);
            return nullptr;
        }
        BytesLeft -= malloc_usable_size(block);
        LeastBytesLeft = std::min(LeastBytesLeft, BytesLeft);
        return block;
    }
};
