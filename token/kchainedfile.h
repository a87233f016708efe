#pragma once

#include "kbaselib/kalloc.h"
#include "kbaselib/kfile.h"
#include "kbaselib/knamespaces.h"

namespace ozaplugins_200602 {

/// One layer of the stack of files that a token file reads and writes through.
///
/// The bottom layer owns the real file: one on disk, or a caller's memory buffer. Layers above it transform
/// the bytes on their way; whatever a layer does not override goes to the layer below with the same
/// arguments. Positions are 32-bit: what would reach past the first 2^31 - 1 bytes is not written and counts
/// as an error.
class KChainedFile {
public:
    K_SDK_ALLOCATED

    enum EMode { eClosed = 0, eRead = 1, eWrite = 2 };

    /// start is where this layer's data begin in the stream below; next is null for a bottom layer.
    KChainedFile(int start, KChainedFile* next, EMode mode, bool ownsNext);
    virtual ~KChainedFile();
    KChainedFile(const KChainedFile&) = delete;
    KChainedFile& operator=(const KChainedFile&) = delete;

    virtual bool Open(const char* name, ozaplugins_200602_KBaselib::kFileMode mode, bool text);

    /// Takes the C library's mode text. A text with an "r" in it, such as "r+b", leaves the layer in mode
    /// read.
    virtual bool Open(const char* name, const char* mode);

    /// Opens the caller's buffer without copying it; it must outlive the layer.
    virtual bool Open(void* buffer, unsigned int size);

    /// Writes what is still buffered. GetError tells afterwards whether everything reached the file.
    virtual void Close();

    virtual unsigned int Read(void* buffer, unsigned int count);
    virtual char* ReadString(char* buffer, int size);
    virtual unsigned int Write(const void* buffer, unsigned int count);
    virtual void Seek(ozaplugins_200602_KBaselib::kSeekPos origin, long offset);
    virtual long GetPosition();

    /// Returns the error state after the move, 0 when there is none.
    virtual int SetPosition(long position);
    virtual bool IsOpened();
    virtual int GetError();
    virtual void ClearError();
    virtual bool EndOfFile();

    /// Writes a text of any length, formatted like printf, through this layer's Write.
    virtual void Format(const char* format, ...) __attribute__((format(printf, 2, 3)));

    /// Writes what is buffered and cuts the file; 0 on success.
    virtual int Truncate(unsigned int size);

protected:
    int mStart;
    KChainedFile* mNext;
    EMode mMode;

private:
    template <typename File> File* ReplaceTerminalFile();

    bool mOwnsNext;
    KFile* mTerminalFile = nullptr;
};

} // namespace ozaplugins_200602
