#pragma once

#include "kbaselib/kalloc.h"
#include "kbaselib/kfile.h"
#include "kbaselib/knamespaces.h"

namespace ozaplugins_200602 {

/// A file whose content is a memory buffer of the caller: it never grows, moves or frees the buffer.
class KMemoryFile : public KFile {
public:
    K_SDK_ALLOCATED

    KMemoryFile() = default;
    ~KMemoryFile() override;

    /// False for a null buffer.
    bool Open(void* buffer, unsigned int size);

    /// A memory file has no name: these fail.
    bool Open(const char* name, ozaplugins_200602_KBaselib::kFileMode mode, bool text) override;
    bool Open(const char* name, const char* mode) override;
    void Close() override;

    /// An exact read copies all count bytes or none; a plain one copies what is left.
    unsigned int Read(void* buffer, unsigned int count, bool exact);
    unsigned int Read(void* buffer, unsigned int count) override;
    char* ReadString(char* buffer, int size) override;
    int ReadInt32(int* value, bool swap) override;
    unsigned int ReadUInt32(unsigned int* value, bool swap) override;
    short ReadInt16(short* value, bool swap) override;
    unsigned short ReadUInt16(unsigned short* value, bool swap) override;
    char ReadChar(char* value) override;
    unsigned char ReadUChar(unsigned char* value) override;

    /// Writes up to the end of the buffer and returns the bytes that fitted.
    unsigned int Write(const void* buffer, unsigned int count) override;

    /// From the end, the offset counts backwards, unlike in a disk file.
    void Seek(ozaplugins_200602_KBaselib::kSeekPos origin, long offset) override;
    long GetPosition() override;

    /// A position outside the buffer changes nothing.
    void SetPosition(long position) override;
    bool IsOpened() override;
    int GetError() override;
    void ClearError() override;
    bool EndOfFile() override;

private:
    template <typename T> T ReadTyped(T* value, bool swap);

    char* mBuffer = nullptr;
    int mSize = 0;
    int mPosition = 0;
};

} // namespace ozaplugins_200602
