#pragma once

#include <chrono>
#include <cstdio>

/// Times the function once, prints the milliseconds and returns them.
template <typename Function> double Measure(const char* what, Function function) {
    const auto start = std::chrono::steady_clock::now();
    function();
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    std::printf("%-64s %10.2f ms\n", what, time.count());
    return time.count();
}

/// Times the function and what it is to be compared with, and prints how many times as long it takes.
template <typename Function, typename Standard>
void Compare(const char* what, Function function, const char* standardName, Standard standard) {
    const double standardTime = Measure(standardName, standard);
    const double time = Measure(what, function);
    std::printf("%-64s %10.2f times\n", "", time / standardTime);
}
