#pragma once

#include <array>
#include <cstdint>

namespace ozaplugins_200602 {

/// The Twofish block cipher with a key of 128 bits: one block of 16 bytes at a time.
class KTwofish {
public:
    static constexpr int kBlockSize = 16;
    static constexpr int kKeySize = 16;

    explicit KTwofish(const char* key);

    /// The block may be enciphered or deciphered in place.
    void Encrypt(const char* in, char* out) const;
    void Decrypt(const char* in, char* out) const;

private:
    static constexpr int kRoundCount = 16;

    // The words that the first and the last step mix in; the others belong to the rounds.
    static constexpr int kInputSubkey = 0;
    static constexpr int kOutputSubkey = 4;
    static constexpr int kRoundSubkey = 8;

    /// What a round mixes into one half of the block, made from the other half.
    struct Mix {
        std::uint32_t First, Second;
    };

    std::uint32_t Substitute(std::uint32_t word) const;
    Mix GetMix(int round, std::uint32_t first, std::uint32_t second) const;

    std::array<std::uint32_t, kRoundSubkey + 2 * kRoundCount> mSubkeys;

    // For each byte of a word, what it adds to the substituted word.
    std::array<std::array<std::uint32_t, 256>, 4> mSubstitution;
};

} // namespace ozaplugins_200602
