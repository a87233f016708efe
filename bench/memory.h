/*
 * Keeps a running total of the bytes the SDK holds and the highest total since the last reset,
 * measured by the usable size of each block. Begin must come before the SDK allocates what it
 * later frees: releasing an uncounted block would take the unsigned total below zero, and it would
 * wrap.
 */
#pragma once

#include "bench/measure.h"

#include "kbaselib/kalloc.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <malloc.h>

/// Counts what the SDK takes from its memory hooks.
class Memory {
public:
    static void Begin() {
        ozaplugins_200602::SetMallocHandler([](std::size_t size) { return Add(std::malloc(size)); });
        ozaplugins_200602::SetCallocHandler(
            [](std::size_t count, std::size_t size) { return Add(std::calloc(count, size)); });
        // The old size has to be read before the call, as the block may be gone afterwards. If the
        // call fails, the old block remains and stays counted.
        ozaplugins_200602::SetReallocHandler([](void* block, std::size_t size) {
            const std::size_t former = malloc_usable_size(block);
            void* moved = std::realloc(block, size);
            if (moved || size == 0)
                sUsed -= former;
            return Add(moved);
        });
        ozaplugins_200602::SetFreeHandler([](void* block) {
            sUsed -= malloc_usable_size(block);
            std::free(block);
        });
    }

    /// Calls the function and tells the most that was in use meanwhile.
    template <typename Function> static void PrintPeak(Function function) {
        // Restarts the peak at the present level, so an earlier, higher one does not show.
        const std::size_t before = sPeak = sUsed;
        function();
        PrintFigure("    memory in use before", before >> 20, "MB");
        PrintFigure("    memory in use at most", sPeak >> 20, "MB");
    }

private:
    static void* Add(void* block) {
        sUsed += malloc_usable_size(block);
        sPeak = std::max(sPeak, sUsed);
        return block;
    }

    static inline std::size_t sUsed = 0;
    static inline std::size_t sPeak = 0;
};
