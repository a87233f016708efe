#include "token/ktwofish.h"

#include "token/kbytecursor.h"

#include <bit>

namespace ozaplugins_200602 {

namespace {

using Bytes = std::array<std::uint8_t, 256>;
using Nibbles = std::uint8_t[4][16];

/// One of the cipher's two fixed byte permutations, which it defines by four permutations of half bytes.
constexpr Bytes MakePermutation(const Nibbles& tables) {
    const auto mix = [](int a, int b) { return (a ^ (b >> 1) ^ (b << 3) ^ (a << 3)) & 15; };
    Bytes permutation = {};
    for (int byte = 0; byte < 256; ++byte) {
        int high = byte >> 4;
        int low = byte & 15;
        for (int step = 0; step < 4; step += 2) {
            const int mixed = mix(high, low);
            high = tables[step][high ^ low];
            low = tables[step + 1][mixed];
        }
        permutation[byte] = static_cast<std::uint8_t>(low << 4 | high);
    }
    return permutation;
}

constexpr Bytes kPermutations[2] = {
    MakePermutation({{8, 1, 7, 13, 6, 15, 3, 2, 0, 11, 5, 9, 14, 12, 10, 4},
                     {14, 12, 11, 8, 1, 2, 3, 5, 15, 4, 10, 6, 7, 0, 9, 13},
                     {11, 10, 5, 14, 6, 13, 9, 0, 12, 8, 15, 3, 2, 4, 7, 1},
                     {13, 7, 15, 4, 1, 2, 6, 14, 9, 11, 3, 0, 8, 5, 12, 10}}),
    MakePermutation({{2, 8, 11, 13, 15, 7, 6, 14, 3, 1, 9, 4, 0, 10, 12, 5},
                     {1, 14, 2, 11, 4, 12, 3, 7, 6, 13, 10, 5, 15, 9, 0, 8},
                     {4, 12, 7, 5, 1, 6, 9, 10, 0, 14, 13, 8, 2, 11, 3, 15},
                     {11, 9, 5, 1, 12, 3, 13, 14, 6, 4, 7, 15, 2, 0, 8, 10}}),
};

/// Which permutation each byte of a word passes through before, between and behind the two key words.
constexpr int kPermutationOrder[4][3] = {{0, 0, 1}, {1, 0, 0}, {0, 1, 1}, {1, 1, 0}};

/// The factors that spread a word's bytes over the whole word, and those that reduce the key. Products are
/// taken in the fields that the two polynomials define.
constexpr int kWordPolynomial = 0x169;
constexpr std::uint8_t kWordFactors[4][4] = {
    {0x01, 0xEF, 0x5B, 0x5B}, {0x5B, 0xEF, 0xEF, 0x01}, {0xEF, 0x5B, 0x01, 0xEF}, {0xEF, 0x01, 0xEF, 0x5B}};

constexpr int kKeyPolynomial = 0x14D;
constexpr std::uint8_t kKeyFactors[4][8] = {{0x01, 0xA4, 0x55, 0x87, 0x5A, 0x58, 0xDB, 0x9E},
                                            {0xA4, 0x56, 0x82, 0xF3, 0x1E, 0xC6, 0x68, 0xE5},
                                            {0x02, 0xA1, 0xFC, 0xC1, 0x47, 0xAE, 0x3D, 0x19},
                                            {0xA4, 0x55, 0x87, 0x5A, 0x58, 0xDB, 0x9E, 0x03}};

constexpr std::uint32_t Multiply(std::uint32_t a, std::uint32_t b, int polynomial) {
    std::uint32_t product = 0;
    for (; b; b >>= 1) {
        if (b & 1)
            product ^= a;
        a <<= 1;
        if (a & 0x100)
            a ^= polynomial;
    }
    return product;
}

constexpr std::uint8_t GetByte(std::uint32_t word, int index) {
    return static_cast<std::uint8_t>(word >> (8 * index));
}

/// What one byte of a word adds to the substituted word.
std::uint32_t SubstituteByte(int index, std::uint8_t byte, std::uint32_t firstKey, std::uint32_t secondKey) {
    const int* order = kPermutationOrder[index];
    byte = kPermutations[order[0]][byte] ^ GetByte(firstKey, index);
    byte = kPermutations[order[1]][byte] ^ GetByte(secondKey, index);
    byte = kPermutations[order[2]][byte];

    std::uint32_t word = 0;
    for (int row = 0; row < 4; ++row)
        word |= Multiply(byte, kWordFactors[row][index], kWordPolynomial) << (8 * row);
    return word;
}

/// The substitution of a word whose four bytes are equal.
std::uint32_t SubstituteRepeated(int byte, std::uint32_t firstKey, std::uint32_t secondKey) {
    std::uint32_t word = 0;
    for (int index = 0; index < 4; ++index)
        word ^= SubstituteByte(index, static_cast<std::uint8_t>(byte), firstKey, secondKey);
    return word;
}

/// Reduces half of the key to one word.
std::uint32_t ReduceKey(const char* half) {
    std::uint32_t word = 0;
    for (int row = 0; row < 4; ++row) {
        std::uint32_t sum = 0;
        for (int i = 0; i < 8; ++i)
            sum ^= Multiply(static_cast<std::uint8_t>(half[i]), kKeyFactors[row][i], kKeyPolynomial);
        word |= sum << (8 * row);
    }
    return word;
}

std::uint32_t LoadWord(const char* bytes, int index) {
    return LoadValue<std::uint32_t>(bytes + 4 * index, false);
}

void StoreWord(char* bytes, int index, std::uint32_t word) { StoreValue(bytes + 4 * index, word, false); }

} // namespace

KTwofish::KTwofish(const char* key) {
    for (int i = 0; i < static_cast<int>(mSubkeys.size()); i += 2) {
        const std::uint32_t a = SubstituteRepeated(i, LoadWord(key, 2), LoadWord(key, 0));
        const std::uint32_t b = std::rotl(SubstituteRepeated(i + 1, LoadWord(key, 3), LoadWord(key, 1)), 8);
        mSubkeys[i] = a + b;
        mSubkeys[i + 1] = std::rotl(a + 2 * b, 9);
    }

    const std::uint32_t firstKey = ReduceKey(key);
    const std::uint32_t secondKey = ReduceKey(key + 8);
    for (int index = 0; index < 4; ++index)
        for (int byte = 0; byte < 256; ++byte)
            mSubstitution[index][byte] =
                SubstituteByte(index, static_cast<std::uint8_t>(byte), firstKey, secondKey);
}

std::uint32_t KTwofish::Substitute(std::uint32_t word) const {
    return mSubstitution[0][GetByte(word, 0)] ^ mSubstitution[1][GetByte(word, 1)] ^
           mSubstitution[2][GetByte(word, 2)] ^ mSubstitution[3][GetByte(word, 3)];
}

KTwofish::Mix KTwofish::GetMix(int round, std::uint32_t first, std::uint32_t second) const {
    const std::uint32_t a = Substitute(first);
    const std::uint32_t b = Substitute(std::rotl(second, 8));
    const std::uint32_t* subkeys = &mSubkeys[kRoundSubkey + 2 * round];
    return {a + b + subkeys[0], a + 2 * b + subkeys[1]};
}

void KTwofish::Encrypt(const char* in, char* out) const {
    std::uint32_t words[4];
    for (int i = 0; i < 4; ++i)
        words[i] = LoadWord(in, i) ^ mSubkeys[kInputSubkey + i];

    // The halves change places after each round.
    for (int round = 0; round < kRoundCount; ++round) {
        const int from = round % 2 * 2;
        const int to = 2 - from;
        const Mix mix = GetMix(round, words[from], words[from + 1]);
        words[to] = std::rotr(words[to] ^ mix.First, 1);
        words[to + 1] = std::rotl(words[to + 1], 1) ^ mix.Second;
    }

    for (int i = 0; i < 4; ++i)
        StoreWord(out, i, words[(i + 2) % 4] ^ mSubkeys[kOutputSubkey + i]);
}

/// The steps of Encrypt, each undone, from the last to the first.
void KTwofish::Decrypt(const char* in, char* out) const {
    std::uint32_t words[4];
    for (int i = 0; i < 4; ++i)
        words[(i + 2) % 4] = LoadWord(in, i) ^ mSubkeys[kOutputSubkey + i];

    for (int round = kRoundCount - 1; round >= 0; --round) {
        const int from = round % 2 * 2;
        const int to = 2 - from;
        const Mix mix = GetMix(round, words[from], words[from + 1]);
        words[to] = std::rotl(words[to], 1) ^ mix.First;
        words[to + 1] = std::rotr(words[to + 1] ^ mix.Second, 1);
    }

    for (int i = 0; i < 4; ++i)
        StoreWord(out, i, words[i] ^ mSubkeys[kInputSubkey + i]);
}

} // namespace ozaplugins_200602
