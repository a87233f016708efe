#pragma once

#include "kbaselib/kalloc.h"
#include "kbaselib/kfile.h"
#include "kbaselib/knamespaces.h"

namespace ozaplugins_200602 {

/// A disk file behind one large window of its content.
///
/// Token files are written with a seek back to complete each record, and read with a seek over each nested
/// block. Inside the window neither costs more than a copy in memory. Changes reach the file when the window
/// moves on, when the file is cut and when it closes; GetError then tells how that went.
class KBufferedFile : public KFile {
public:
    K_SDK_ALLOCATED

    KBufferedFile() = default;
    ~KBufferedFile() override;

    using KFile::Open;
    bool Open(const char* name, const char* mode) override;
    void Close() override;

    unsigned int Read(void* buffer, unsigned int count) override;
    char* ReadString(char* buffer, int size) override;

    /// Fails for what would reach past the first 2^31 - 1 bytes, with the error EFBIG. A file opened with "a"
    /// is written at its end only.
    unsigned int Write(const void* data, unsigned int count) override;
    void Seek(ozaplugins_200602_KBaselib::kSeekPos origin, long offset) override;
    long GetPosition() override;
    void SetPosition(long position) override;

    int GetError() override;
    void ClearError() override;
    bool EndOfFile() override;
    int Truncate(unsigned int size) override;

private:
    bool MoveWindow(long position);
    bool Flush();
    bool IsInWindow(long position) const { return position >= mStart && position - mStart < mSize; }

    char* mWindow = nullptr;
    long mStart = 0;
    long mSize = 0;
    bool mChanged = false;
    bool mAppends = false;

    long mPosition = 0;
    bool mEndOfFile = false;
    /// The reason as the system numbers it.
    int mError = 0;
};

} // namespace ozaplugins_200602
