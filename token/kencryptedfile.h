#pragma once

#include "token/kchainedfile.h"
#include "token/ktwofish.h"

namespace ozaplugins_200602 {

/// A layer that enciphers everything behind its start in blocks of 16 bytes, with a key of 16 bytes.
///
/// Positions are those of the stream below. One block is held in clear; a changed one is written back before
/// another takes its place, and at the latest when the layer is closed. Zero bytes fill the last block.
///
/// A wrong key is not noticed: it reads other bytes.
class KEncryptedFile : public KChainedFile {
public:
    static constexpr int kBlockSize = KTwofish::kBlockSize;

    /// When the stream below is open already, the layer begins at that stream's position.
    KEncryptedFile(const char* key, int start, KChainedFile* next, EMode mode, bool ownsNext);

    bool Open(const char* name, ozaplugins_200602_KBaselib::kFileMode mode, bool text) override;
    bool Open(const char* name, const char* mode) override;
    bool Open(void* buffer, unsigned int size) override;
    void Close() override;

    /// Stops at the end of the last block.
    unsigned int Read(void* buffer, unsigned int count) override;

    /// One line with its line feed; null, and the text up to there, when the data end before one.
    char* ReadString(char* buffer, int size) override;

    /// Nothing is written in mode read.
    unsigned int Write(const void* buffer, unsigned int count) override;
    void Seek(ozaplugins_200602_KBaselib::kSeekPos origin, long offset) override;
    long GetPosition() override;
    int SetPosition(long position) override;
    int GetError() override;
    void ClearError() override;

    /// One block, with the layer's key.
    void Encrypt(const char* in, char* out) const { mCipher.Encrypt(in, out); }
    void Decrypt(const char* in, char* out) const { mCipher.Decrypt(in, out); }

    /// Parts of one block. Reading fails for a block that does not exist or is not complete.
    bool ReadBlock(int index, int offset, int length, char* out);
    void WriteBlock(int index, int offset, int length, const char* in);

    /// Writes the block that is held in clear to the place of block index; returns the bytes written.
    int FlushBlock(int index);

    /// Holds another block in clear. One that does not exist yet is all zero.
    bool FetchBlock(int index);

private:
    bool BeginStream(bool opened, EMode mode);
    void FlushChanges();
    void MoveToBlock(int index);
    int FindLastBlockIndex();
    int GetNearestBlockIndex(long position) const;
    int GetOffsetInBlock(long position) const;

    KTwofish mCipher;
    long mPosition;

    // Blocks are counted from the start; -1 stands for none.
    int mLastBlock = -1;
    int mCachedBlock = -1;
    char mCache[kBlockSize] = {};
    bool mChanged = false;
    bool mFailed = false;
};

} // namespace ozaplugins_200602
