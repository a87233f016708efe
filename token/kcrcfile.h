#pragma once

#include "token/kchainedfile.h"

#include <cstdint>

namespace ozaplugins_200602 {

/// A layer that protects a whole file with a CRC-32 check value behind its last byte.
class KCrcFile : public KChainedFile {
public:
    using KChainedFile::KChainedFile;

    /// In mode write, first appends the check value over everything written so far.
    void Close() override;

    /// Whether the file ends with the check value of its other bytes. False in any mode but read.
    bool CheckCrc();

    /// The register over the whole file, not complemented. The position stays where it was.
    std::uint32_t ReadCrc();
};

} // namespace ozaplugins_200602
