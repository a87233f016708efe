/*
 * Passes each file call down the layers to the one without mNext, which hands it to the real file
 * it owns. Open creates that file: a KBufferedFile for a name, a KMemoryFile for a caller's
 * buffer. A derived layer overrides the calls it has to change and falls back on these for the
 * rest. The position calls do not add mStart, so a layer whose data begin further on must allow
 * for that itself.
 */
#include "token/kchainedfile.h"

#include "kbaselib/kalloc.h"
#include "token/kbufferedfile.h"
#include "token/kmemoryfile.h"

#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

KChainedFile::KChainedFile(int start, KChainedFile* next, EMode mode, bool ownsNext)
    : mStart(start), mNext(next), mMode(mode), mOwnsNext(ownsNext) {}

// Close is not called here, so a layer that writes something in its own Close must be closed
// before it is destroyed. A KBufferedFile still flushes when deleted.
KChainedFile::~KChainedFile() {
    if (mOwnsNext)
        delete mNext;
    delete mTerminalFile;
}

/// The new file at the bottom, or null when memory runs out.
template <typename File> File* KChainedFile::ReplaceTerminalFile() {
    // The old file goes first, so its pending changes are on disk before another is opened,
    // perhaps under the same name.
    delete mTerminalFile;
    auto* file = new File;
    mTerminalFile = file;
    return file;
}

bool KChainedFile::Open(const char* name, kFileMode mode, bool text) {
    // An upper layer keeps the mode it had; only the bottom layer derives one from the result.
    if (mNext)
        return mNext->Open(name, mode, text);
    auto* file = ReplaceTerminalFile<KBufferedFile>();
    const bool opened = file && file->Open(name, mode, text);
    mMode = !opened ? eClosed : mode == kFileRead ? eRead : eWrite;
    return opened;
}

bool KChainedFile::Open(const char* name, const char* mode) {
    if (mNext)
        return mNext->Open(name, mode);
    auto* file = ReplaceTerminalFile<KBufferedFile>();
    const bool opened = file && file->Open(name, mode);
    mMode = !opened ? eClosed : std::strchr(mode, 'r') ? eRead : eWrite;
    return opened;
}

bool KChainedFile::Open(void* buffer, unsigned int size) {
    if (mNext)
        return mNext->Open(buffer, size);
    auto* file = ReplaceTerminalFile<KMemoryFile>();
    const bool opened = file && file->Open(buffer, size);
    mMode = opened ? eRead : eClosed;
    return opened;
}

void KChainedFile::Close() {
    if (mNext)
        mNext->Close();
    else if (mTerminalFile)
        mTerminalFile->Close();
    // The real file stays in place, so GetError can still report a failed last flush. The closed
    // mode also keeps KCrcFile::Close from appending a second check value.
    mMode = eClosed;
}

unsigned int KChainedFile::Read(void* buffer, unsigned int count) {
    if (mNext)
        return mNext->Read(buffer, count);
    return mTerminalFile ? mTerminalFile->Read(buffer, count) : 0;
}

char* KChainedFile::ReadString(char* buffer, int size) {
    if (mNext)
        return mNext->ReadString(buffer, size);
    return mTerminalFile ? mTerminalFile->ReadString(buffer, size) : nullptr;
}

unsigned int KChainedFile::Write(const void* buffer, unsigned int count) {
    if (mNext)
        return mNext->Write(buffer, count);
    return mTerminalFile ? mTerminalFile->Write(buffer, count) : 0;
}

void KChainedFile::Seek(kSeekPos origin, long offset) {
    if (mNext)
        mNext->Seek(origin, offset);
    else if (mTerminalFile)
        mTerminalFile->Seek(origin, offset);
}

long KChainedFile::GetPosition() {
    if (mNext)
        return mNext->GetPosition();
    return mTerminalFile ? mTerminalFile->GetPosition() : 0;
}

int KChainedFile::SetPosition(long position) {
    if (mNext)
        return mNext->SetPosition(position);
    if (mTerminalFile)
        mTerminalFile->SetPosition(position);
    // A result of 0 does not prove that the place changed, since KBufferedFile ignores a position
    // out of range without an error.
    return GetError();
}

bool KChainedFile::IsOpened() {
    if (mNext)
        return mNext->IsOpened();
    return mTerminalFile && mTerminalFile->IsOpened();
}

int KChainedFile::GetError() {
    if (mNext)
        return mNext->GetError();
    return mTerminalFile ? mTerminalFile->GetError() : 0;
}

void KChainedFile::ClearError() {
    if (mNext)
        mNext->ClearError();
    else if (mTerminalFile)
        mTerminalFile->ClearError();
}

bool KChainedFile::EndOfFile() {
    if (mNext)
        return mNext->EndOfFile();
    return mTerminalFile && mTerminalFile->EndOfFile();
}

void KChainedFile::Format(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    // Writing through this object instead of mNext lets a derived layer's Write see the text.
    kWriteFormatted(*this, format, arguments);
    va_end(arguments);
}

int KChainedFile::Truncate(unsigned int size) {
    if (mNext)
        return mNext->Truncate(size);
    return mTerminalFile ? mTerminalFile->Truncate(size) : -1;
}

} // namespace ozaplugins_200602
