#pragma once

#include "kbaselib/kalloc.h"

#include <cstdio>
#include <ctime>
#include <malloc.h>
#include <string>
#include <type_traits>

// Benchmarks print the processor time of one object: when twice as many take twice as long, it stays the
// same. What else the machine does has no part in it. Buffers that a function only fills are filled once
// before, since memory that is touched for the first time costs more than most of the work.

template <typename Number> void PrintFigure(const std::string& what, Number figure, const char* unit) {
    const int decimals = std::is_integral_v<Number> ? 0 : 3;
    std::printf("%-68s %12.*f %s\n", what.c_str(), decimals, double(figure), unit);
}

/// Runs the function on count objects, prints the microseconds that each took, and returns them.
template <typename Function> double Measure(const std::string& what, double count, Function function) {
    // The C library joins freed blocks when it is next asked for a large one. Those from before are not
    // counted, and those that the function frees are.
    const auto getTime = [] {
        ozaplugins_200602::OzaSdkFree(ozaplugins_200602::OzaSdkMalloc(1 << 20));
        timespec time;
        clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
        return time.tv_sec * 1e6 + time.tv_nsec / 1e3;
    };
    const double start = getTime();
    function();
    const double time = (getTime() - start) / count;
    PrintFigure(what, time, "us each");
    return time;
}

/// Measures the function and what the processor needs for comparable work, and prints how many times as long
/// it takes.
template <typename Function, typename Standard>
void Compare(const std::string& what, double count, Function function, const std::string& standardName,
             Standard standard) {
    const double standardTime = Measure(standardName, count, standard);
    const double time = Measure(what, count, function);
    PrintFigure("", time / standardTime, "times");
}

/// The bytes that are allocated now.
inline std::size_t GetUsedMemory() { return mallinfo2().uordblks + mallinfo2().hblkhd; }
