/*
 * Opens, closes and keeps track of the toolkit's files. Each open file is a context with a slot in
 * a global list. OpenFile3ds makes a context, enters it in the list and opens its stream, unless
 * the same name is already open in the same mode: then the context that exists is returned.
 * Functions for the stream, name, length and position work on the current context, which
 * SetContext3ds chooses. Failures go to the error list, and several functions here stop at an
 * error that is still pending.
 */
#include "ozafilesdk/3dsftk/3dsfile.h"

#include "kbaselib/kfile.h"
#include "ozafilesdk/3dsftk/3dserr.h"
#include "ozafilesdk/3dsftk/3dsprim.h"

#include <cstdlib>
#include <cstring>
#include <sys/stat.h>
#include <unistd.h>

file3ds** FileContextList3ds = nullptr;
std::uint8_t NextFileContext = 0;
file3ds* FileContext3ds = nullptr;
std::uint8_t CurrentFileContext = 0;
std::uint32_t NewFileBufferSize3ds = 8192;

namespace {

constexpr std::uint32_t kLongestName = 512;

// The slot may belong to another context by now, so its entry has to point back to this one.
bool HoldsItsSlot(const file3ds* context) {
    return IsValidFileIndex3ds(context->slot) && FileContextList3ds[context->slot] == context;
}

// What does not hang on the stream.
void ReleaseContext(file3ds* context) {
    // The context leaves the list before its memory goes, or a later search by name would read
    // freed memory.
    DelContext3ds(context);
    if (FileContext3ds == context)
        SetContext3ds(nullptr);
    sm_free(context->filename);
    sm_free(context->buffer);
    sm_free(context);
}

std::uint32_t ReadMode(const char* mode) {
    const std::uint32_t length = strlenf3ds(mode, 30);
    // The first r or w decides: "rb" reads and "wb" writes, while "ab" gives 0 and the opening
    // fails.
    for (std::uint32_t i = 0; i < length; ++i) {
        if (mode[i] == 'r')
            return ReadMode3ds;
        if (mode[i] == 'w')
            return WriteMode3ds;
    }
    return 0;
}

bool OpenStream(file3ds* context) {
    const bool writes = context->mode == WriteMode3ds;
    // A pipe would never end, and a folder opens like a file.
    if (writes || ozaplugins_200602_KBaselib::FileIsRegular(context->filename))
        context->file = std::fopen(context->filename, writes ? "wb" : "rb");
    // Also reached when the name was refused above, so the context must come in with a null
    // stream.
    if (!context->file) {
        PushErrList3ds(ERR_OPENING_FILE);
        return false;
    }
    // A stream takes a buffer only before its first read or write, and the buffer has to live
    // until the stream is closed.
    if (context->buffer)
        std::setvbuf(context->file, context->buffer, _IOFBF, context->buffersize);
    return true;
}

// An open file of that name ends here, or makes room.
bool MakeRoom(file3ds* opened) {
    // A reader keeps the old contents under a temporary name while the new writer fills the given
    // one. A writer is closed instead, so that its data is in the file before anyone reads it.
    if (opened->mode & ReadMode3ds)
        RenameFileToTemp3ds(opened);
    else
        CloseFile3ds(opened);
    return !HasFailed3ds();
}

// The new context, or the one that is open already; null when neither can be had.
file3ds* OpenContext(file3ds* context, file3ds* opened, const char* name, const char* mode) {
    context->filename = strdup3ds(name);
    if (!context->filename) {
        PushErrList3ds(ERR_NO_MEM);
        return nullptr;
    }
    context->mode = ReadMode(mode);
    if (!context->mode) {
        PushErrList3ds(ERR_INIT_FAILED);
        return nullptr;
    }

    // Both callers now share one context, and a single close ends it for both.
    if (opened && opened->mode == context->mode)
        return opened;
    if (opened && !MakeRoom(opened))
        return nullptr;

    // Without a buffer of its own, the stream has that of the library.
    if (NewFileBufferSize3ds > 0)
        context->buffer = static_cast<char*>(sm_malloc(__FILE__, __LINE__, NewFileBufferSize3ds));
    context->buffersize = context->buffer ? NewFileBufferSize3ds : 0;
    return OpenStream(context) ? context : nullptr;
}

// A new, empty file in the folder of the given one. Its name is the caller's; null when there is none.
char* MakeTemporaryFile(const char* name) {
    // The six X at the end are what mkstemp replaces.
    static constexpr char kTemplate[] = "tXXXXXX";
    const char* end = name + std::strlen(name);
    while (end > name && !std::strchr("/\\:", end[-1]))
        --end;

    // The same folder keeps the later rename within one file system. For "maps/room.3ds" this is
    // 5, and the path becomes "maps/tXXXXXX".
    const std::size_t folder = end - name;
    auto* path = static_cast<char*>(sm_malloc(__FILE__, __LINE__, folder + sizeof(kTemplate)));
    if (!path) {
        PushErrList3ds(ERR_NO_MEM);
        return nullptr;
    }
    std::memcpy(path, name, folder);
    std::memcpy(path + folder, kTemplate, sizeof(kTemplate));

    const int descriptor = mkstemp(path);
    if (descriptor < 0) {
        PushErrList3ds(ERR_OPENING_FILE);
        sm_free(path);
        return nullptr;
    }
    // Only the name is needed; the rename puts the real file in place of the empty one.
    close(descriptor);
    return path;
}

} // namespace

file3ds* OpenFile3ds(const char* name, const char* mode) {
    if (!name || !mode) {
        PushErrList3ds(ERR_INVALID_ARG);
        return nullptr;
    }

    // Searched before the new context gets its name, or the search could find that one.
    file3ds* opened = GetContextByName3ds(name);
    file3ds* context = nullptr;
    InitFile3ds(&context);
    // An error pending from earlier work also ends the opening, unless errors are ignored.
    if (!context || HasFailed3ds()) {
        PushErrList3ds(ERR_INIT_FAILED);
        sm_free(context);
        return nullptr;
    }

    AddContext3ds(context);
    file3ds* result =
        context->slot != InvalidFileContext3ds ? OpenContext(context, opened, name, mode) : nullptr;
    // Either the opening failed or an open context serves; the new one has no stream to close
    // then.
    if (result != context)
        ReleaseContext(context);
    return result;
}

void CloseFile3ds(file3ds* context) {
    if (!context)
        return;

    // Closing writes out what is still in the buffer, so it comes before the release, which frees
    // the buffer and the name.
    if (context->file && std::fclose(context->file) != 0)
        PushErrList3ds(ERR_CLOSING_FILE);
    if (context->removeonclose)
        std::remove(context->filename);
    ReleaseContext(context);
}

void CloseAllFiles3ds() {
    for (int slot = 0; slot < NextFileContext; ++slot) {
        CloseFile3ds(FileContextList3ds[slot]);
        // The list stays after an error, as the slots behind this one may still hold open files.
        if (HasFailed3ds())
            return;
    }
    ReleaseContextList3ds();
    SetContext3ds(nullptr);
}

// For readers only: a writer would be opened again with "wb", which empties the file.
void RenameFileToTemp3ds(file3ds* context) {
    if (!context || !context->file || strlenf3ds(context->filename, kLongestName - 2) == 0) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    // Taken before the stream closes, so that the new stream can go on at the same byte.
    const off_t position = ftello(context->file);
    const int closed = std::fclose(context->file);
    // Cleared even if closing failed, so that CloseFile3ds does not close the stream a second
    // time.
    context->file = nullptr;
    if (closed != 0) {
        PushErrList3ds(ERR_CLOSING_FILE);
        return;
    }

    char* temporary = MakeTemporaryFile(context->filename);
    if (!temporary)
        return;
    if (std::rename(context->filename, temporary) != 0) {
        PushErrList3ds(ERR_OPENING_FILE);
        // Removes the empty file. The context keeps its old name but has no stream any more.
        std::remove(temporary);
        sm_free(temporary);
        return;
    }

    sm_free(context->filename);
    context->filename = temporary;
    // Set before the file is opened again, so it is removed at the end even if that fails.
    context->removeonclose = True3ds;
    if (OpenStream(context) && fseeko(context->file, position, SEEK_SET) != 0)
        PushErrList3ds(ERR_READING_FILE);
}

void InitContextList3ds() {
    FileContextList3ds = Allocate3ds<file3ds*>(MaxFileContext);
    NextFileContext = 0;
    CurrentFileContext = 0;
}

void ReleaseContextList3ds() {
    sm_free(FileContextList3ds);
    FileContextList3ds = nullptr;
    NextFileContext = 0;
    CurrentFileContext = 0;
}

void InitFile3ds(file3ds** out) {
    if (!out) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    *out = Allocate3ds<file3ds>(1);
    // Slots count from 0, so a context in no list needs the invalid number.
    if (*out)
        (*out)->slot = InvalidFileContext3ds;
}

std::uint8_t AddContext3ds(file3ds* context) {
    if (!context) {
        PushErrList3ds(ERR_INVALID_ARG);
        return InvalidFileContext3ds;
    }
    if (!FileContextList3ds)
        InitContextList3ds();
    if (!FileContextList3ds)
        return InvalidFileContext3ds;

    std::uint8_t slot = 0;
    // The first empty slot is used again. With three slots and the second empty, the result is 1
    // and the count stays 3; with all three taken it is 3 and the count becomes 4.
    while (slot < NextFileContext && FileContextList3ds[slot])
        ++slot;
    if (slot == MaxFileContext) {
        PushErrList3ds(ERR_TOO_MANY_FILES);
        return InvalidFileContext3ds;
    }
    if (slot == NextFileContext)
        ++NextFileContext;
    FileContextList3ds[slot] = context;
    context->slot = slot;
    return slot;
}

void DelContext3ds(file3ds* context) {
    if (context && HoldsItsSlot(context)) {
        // The entry is emptied and the others don't move, so their slot numbers stay valid.
        FileContextList3ds[context->slot] = nullptr;
        context->slot = InvalidFileContext3ds;
    }
}

file3ds* GetContextByName3ds(const char* name) {
    for (int slot = 0; name && slot < NextFileContext; ++slot) {
        file3ds* context = FileContextList3ds[slot];
        // Names are compared as text: "a.3ds" and "./a.3ds" count as two files.
        if (context && context->filename && std::strcmp(context->filename, name) == 0)
            return context;
    }
    return nullptr;
}

file3ds* GetContextByIndex3ds(std::uint8_t slot) {
    return slot < NextFileContext ? FileContextList3ds[slot] : nullptr;
}

bool IsValidFileIndex3ds(std::uint8_t slot) {
    return slot != InvalidFileContext3ds && GetContextByIndex3ds(slot);
}

void SetContext3ds(file3ds* context) {
    FileContext3ds = context;
    // 0 is a real slot as well, so only FileContext3ds tells whether there is a current context.
    CurrentFileContext = context ? context->slot : 0;
}

void SetContextByIndex3ds(std::uint8_t slot) {
    // An empty or unknown slot leaves the current context as it was.
    if (file3ds* context = GetContextByIndex3ds(slot))
        SetContext3ds(context);
}

FILE* GetFile3ds() { return FileContext3ds ? FileContext3ds->file : nullptr; }

void SetFile3ds(FILE* stream) {
    if (!stream || !FileContext3ds) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    FileContext3ds->file = stream;
    // 0 makes GetFileLength3ds ask the new stream.
    FileContext3ds->length = 0;
}

const char* GetFileName3ds() { return FileContext3ds ? FileContext3ds->filename : nullptr; }

void SetFileName3ds(const char* name) {
    if (!FileContext3ds || !name) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    // A length of 0 for a name that isn't empty means that it was too long, which is recorded
    // already.
    if (*name && strlenf3ds(name, kLongestName) == 0)
        return;

    // Copied before the old name is freed, since the caller may pass that very name from
    // GetFileName3ds.
    char* copy = strdup3ds(name);
    if (!copy) {
        PushErrList3ds(ERR_NO_MEM);
        return;
    }
    sm_free(FileContext3ds->filename);
    FileContext3ds->filename = copy;
}

std::int64_t GetFileLength3ds() {
    struct stat facts;
    if (!GetFile3ds())
        return 0;
    // A length other than 0 is kept, so later growth of the file does not show.
    if (FileContext3ds->length == 0 && fstat(fileno(GetFile3ds()), &facts) == 0)
        FileContext3ds->length = facts.st_size;
    return FileContext3ds->length;
}

// Without a stream the answer is -1, as 0 is a real position.
std::int64_t GetFilePosition3ds() { return GetFile3ds() ? ftello(GetFile3ds()) : -1; }

int FileSeek3ds(std::int64_t offset) {
    return GetFile3ds() && fseeko(GetFile3ds(), offset, SEEK_SET) == 0 ? 0 : -1;
}

std::uint32_t strlenf3ds(const char* text, std::uint32_t limit) {
    if (!text) {
        PushErrList3ds(ERR_INVALID_ARG);
        return 0;
    }
    // One character over the limit still passes. With a limit of 30, at most 32 are looked at: 31
    // is accepted, and 32 records an error and gives 0. The wider type keeps the sum from
    // wrapping.
    const std::size_t length = strnlen(text, std::size_t(limit) + 2);
    if (length > std::size_t(limit) + 1) {
        PushErrList3ds(ERR_STRING_TOO_LONG);
        return 0;
    }
    return static_cast<std::uint32_t>(length);
}
