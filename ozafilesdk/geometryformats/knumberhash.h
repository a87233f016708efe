#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

namespace ozaplugins_200602 {

/// Mixes numbers into a hash whose lower bits are as good as the others. Equal numbers give equal hashes.
class KNumberHash {
public:
    explicit KNumberHash(std::uint32_t start = 0) : mHash(start) {}

    void Add(std::uint32_t number) {
        mHash = (mHash ^ number) * 0x9E3779B1u;
        mHash ^= mHash >> 15;
    }
    void Add(const double* numbers, int count) {
        std::for_each_n(numbers, count, [this](double number) {
            // The sum is 0 for -0 as well.
            const auto bits = std::bit_cast<std::uint64_t>(number + 0.0);
            Add(static_cast<std::uint32_t>(bits));
            Add(static_cast<std::uint32_t>(bits >> 32));
        });
    }
    std::uint32_t Get() const { return mHash; }

private:
    std::uint32_t mHash;
};

} // namespace ozaplugins_200602
