#include "token/kcrcfile.h"

#include <array>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr std::uint32_t kPolynomial = 0x04C11DB7;

/// What the register holds behind a check value that fits the bytes before it.
constexpr std::uint32_t kIntactRegister = 0xC704DD7B;

/// What each byte that leaves the register at its top changes in the rest.
constexpr std::array<std::uint32_t, 256> kTable = [] {
    std::array<std::uint32_t, 256> table = {};
    for (std::uint32_t byte = 0; byte < 256; ++byte) {
        std::uint32_t value = byte << 24;
        for (int bit = 0; bit < 8; ++bit)
            value = value << 1 ^ (value >> 31 ? kPolynomial : 0);
        table[byte] = value;
    }
    return table;
}();

} // namespace

std::uint32_t KCrcFile::ReadCrc() {
    const long position = GetPosition();
    SetPosition(0);

    std::uint32_t crc = 0xFFFFFFFF;
    unsigned char block[16 * 1024];
    while (const unsigned int count = Read(block, sizeof(block)))
        for (unsigned int i = 0; i < count; ++i)
            crc = crc << 8 ^ kTable[crc >> 24 ^ block[i]];

    SetPosition(position);
    return crc;
}

bool KCrcFile::CheckCrc() { return mMode == eRead && ReadCrc() == kIntactRegister; }

void KCrcFile::Close() {
    if (mMode == eWrite) {
        const std::uint32_t value = ~ReadCrc();
        const unsigned char stored[] = {
            static_cast<unsigned char>(value >> 24), static_cast<unsigned char>(value >> 16),
            static_cast<unsigned char>(value >> 8), static_cast<unsigned char>(value)};
        Seek(kSeekEnd, 0);
        Write(stored, sizeof(stored));
    }
    KChainedFile::Close();
}

} // namespace ozaplugins_200602
