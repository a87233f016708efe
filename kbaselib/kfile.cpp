/*
 * Wraps the C library's buffered streams in KFile and adds functions that test, copy and name
 * files by path. Both forms of KFile::Open end in WideCharFileOpen, which turns folders away;
 * typed reads then go through the virtual Read and formatted text through the virtual Write. Close
 * turns the stream's error state into a flag that GetError reads afterwards, which is why
 * KCopyFile closes its output before judging the copy.
 */
#include "kbaselib/kfile.h"

#include "kbaselib/kdir.h"
#include "kbaselib/kfilereplacement.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <random>
#include <sys/stat.h>
#include <unistd.h>

namespace ozaplugins_200602_KBaselib {

KPlainNumberScope::KPlainNumberScope() {
    // Made once. If newlocale fails, this is null, and uselocale then changes nothing and only
    // reports the current locale.
    static const locale_t plainLocale = newlocale(LC_ALL_MASK, "C", nullptr);
    mHostLocale = uselocale(plainLocale);
}

KPlainNumberScope::~KPlainNumberScope() { uselocale(mHostLocale); }

KFile::~KFile() { KFile::Close(); }

bool KFile::Open(const char* name, kFileMode mode, bool text) {
    static const char* const modeTexts[] = {"r", "w", "w+", "a"};

    char modeText[4];
    std::strcpy(modeText, modeTexts[mode]);
    std::strcat(modeText, text ? "t" : "b");
    return Open(name, modeText);
}

bool KFile::Open(const char* name, const char* mode) {
    KFile::Close();
    // Comes after Close, which may have just set the flag for the previous file.
    mFailedAtClose = false;
    mFullFileName = name;
    return WideCharFileOpen(&mStream, mFullFileName, mode);
}

void KFile::Close() {
    if (!mStream)
        return;

    // The error mark must be read while the stream exists. fclose writes the last buffered bytes
    // and can itself fail, as on a full disk; the stream is gone even then.
    const bool failedBefore = std::ferror(mStream);
    const bool failedNow = std::fclose(mStream) != 0;
    mFailedAtClose = failedBefore || failedNow;
    mStream = nullptr;
}

unsigned int KFile::Read(void* buffer, unsigned int count) {
    return mStream ? std::fread(buffer, 1, count, mStream) : 0;
}

char* KFile::ReadString(char* buffer, int size) {
    return mStream ? std::fgets(buffer, size, mStream) : nullptr;
}

template <typename T> T KFile::ReadValue(T* value, bool swap) {
    if (!IsOpened())
        return 0;

    // A short read fills only this local: with two bytes left, ReadInt32 uses them up and returns
    // the caller's old number, which must therefore be set beforehand.
    T stored;
    if (Read(&stored, sizeof(T)) == sizeof(T))
        *value = swap ? kSwab(stored) : stored;
    return *value;
}

int KFile::ReadInt32(int* value, bool swap) { return ReadValue(value, swap); }
unsigned int KFile::ReadUInt32(unsigned int* value, bool swap) { return ReadValue(value, swap); }
short KFile::ReadInt16(short* value, bool swap) { return ReadValue(value, swap); }
unsigned short KFile::ReadUInt16(unsigned short* value, bool swap) { return ReadValue(value, swap); }
char KFile::ReadChar(char* value) { return ReadValue(value, false); }
unsigned char KFile::ReadUChar(unsigned char* value) { return ReadValue(value, false); }

unsigned int KFile::Write(const void* data, unsigned int count) {
    return mStream ? std::fwrite(data, 1, count, mStream) : 0;
}

void KFile::Seek(kSeekPos origin, long offset) {
    if (mStream)
        std::fseek(mStream, offset,
                   origin == kSeekCurrent ? SEEK_CUR
                   : origin == kSeekEnd   ? SEEK_END
                                          : SEEK_SET);
}

long KFile::GetPosition() { return mStream ? std::ftell(mStream) : 0; }
void KFile::SetPosition(long position) { Seek(kSeekBeginning, position); }

bool KFile::IsOpened() { return mStream != nullptr; }
KString& KFile::GetFullFileName() { return mFullFileName; }
int KFile::GetError() { return mStream ? std::ferror(mStream) : mFailedAtClose; }

void KFile::ClearError() {
    if (mStream)
        std::clearerr(mStream);
}

bool KFile::EndOfFile() { return mStream && std::feof(mStream); }

void KFile::Format(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    kWriteFormatted(*this, format, arguments);
    va_end(arguments);
}

int KFile::Truncate(unsigned int size) {
    // What is still buffered would otherwise be written behind the new end later.
    if (!mStream || std::fflush(mStream) != 0)
        return -1;
    // The position stays: after a cut from 100 to 40 bytes at position 100, the next write, except
    // in append mode, leaves zeros between.
    return ftruncate(fileno(mStream), size);
}

int KFile::Remove(const KString& name) { return std::remove(name); }
int KFile::Rename(const KString& from, const KString& to) { return std::rename(from, to); }

bool FileExist(const char* path) {
    // Opening a pipe to find out would wait for its writer.
    struct stat facts;
    return path && stat(path, &facts) == 0 && !S_ISDIR(facts.st_mode) && access(path, R_OK) == 0;
}

bool FileIsRegular(const char* path) {
    struct stat facts;
    if (!path || stat(path, &facts) != 0)
        return false;
    // stat succeeded here and so left no reason in errno; where it failed, its own reason stays.
    if (!S_ISREG(facts.st_mode))
        errno = S_ISDIR(facts.st_mode) ? EISDIR : ESPIPE;
    return S_ISREG(facts.st_mode);
}

bool FileIsLink(const char* path) {
    struct stat facts;
    return path && lstat(path, &facts) == 0 && S_ISLNK(facts.st_mode);
}

bool FileIsReadOnly(const char* path) {
    struct stat facts;
    // Asks the permission bits, because access would let root write even a file that is marked
    // read-only.
    return path && stat(path, &facts) == 0 && !(facts.st_mode & S_IWUSR);
}

bool FileIsProtected(const char* path) {
    // Existence comes first, since access also refuses W_OK for a missing file, which would then
    // count as protected.
    return path && access(path, F_OK) == 0 && (FileIsReadOnly(path) || access(path, W_OK) != 0);
}

static bool IsSameFile(const char* path, const char* otherPath) {
    struct stat facts, otherFacts;
    // Device and inode together identify a file, so two names that are links to it match.
    return stat(path, &facts) == 0 && stat(otherPath, &otherFacts) == 0 &&
           facts.st_dev == otherFacts.st_dev && facts.st_ino == otherFacts.st_ino;
}

bool KCopyFile(const char* destination, const char* source) {
    if (!destination || !source)
        return false;
    // Tested before the rights, so that a read-only file copied onto itself still gives true.
    if (IsSameFile(destination, source))
        return true;
    if (FileIsReadOnly(destination))
        return false;

    KFile from, to;
    KFileReplacement replacement;
    if (!from.Open(source, kFileRead, false) || !replacement.Begin(destination) ||
        !to.Open(replacement.GetPath(), kFileWrite, false))
        return false;

    char block[64 * 1024];
    bool copiedAny = false;
    while (const unsigned int count = from.Read(block, sizeof(block))) {
        if (to.Write(block, count) != count)
            return false;
        copiedAny = true;
    }

    // Closing pushes out the last buffered bytes, so to.GetError knows of their failure before the
    // copy replaces the destination.
    to.Close();
    return !from.GetError() && !to.GetError() && replacement.FinishAtOnce() && copiedAny;
}

kNaming KGiveFreeName(const char* fresh, const char* path) {
    // Renaming would replace what somebody else has put there; a link never does.
    if (link(fresh, path) == 0)
        return kNamed;
    // Some disks have no links.
    struct stat facts;
    // errno is read before lstat can change it. lstat doesn't follow links, so a link to nothing
    // also counts as taken.
    if (errno == EEXIST || lstat(path, &facts) == 0)
        return kNameTaken;
    return KFile::Rename(fresh, path) == 0 ? kNamed : kNamingFailed;
}

// Stops after size - 1 characters to leave room for the terminator. From 'a', CR, LF, size 8
// returns all three; size 3 has room for 'a' and CR only, so the LF is put back. Reading takes no
// lock, so no other thread may use the stream meanwhile.
char* KFgets(char* buffer, int size, std::FILE* file) {
    if (size < 1)
        return nullptr;

    int length = 0;
    while (length < size - 1) {
        const int c = getc_unlocked(file);
        if (c == EOF) {
            if (length == 0)
                return nullptr;
            break;
        }

        buffer[length++] = static_cast<char>(c);
        if (c == '\n')
            break;
        if (c == '\r') {
            // The LF of a CR LF belongs to this line; without room for it, the next call returns it alone.
            const int next = getc_unlocked(file);
            if (next == '\n' && length < size - 1)
                buffer[length++] = '\n';
            else if (next != EOF)
                std::ungetc(next, file);
            break;
        }
    }

    buffer[length] = '\0';
    return buffer;
}

bool WideCharFileOpen(std::FILE** file, const char* name, const char* mode) {
    *file = std::fopen(name, mode);

    // The C library opens folders for reading, too.
    struct stat facts;
    if (*file && fstat(fileno(*file), &facts) == 0 && S_ISDIR(facts.st_mode)) {
        std::fclose(*file);
        *file = nullptr;
        // Set after fclose, which may change errno itself.
        errno = EISDIR;
    }
    return *file != nullptr;
}

// The directory of the environment, or the fallback, with a '/' at its end.
static KString TemporaryDirectory(const char* fallback) {
    const char* configured = std::getenv("TMPDIR");
    // An empty TMPDIR counts as unset, so the text has at least one character and the index below
    // stays valid.
    KString directory = configured && *configured ? configured : fallback;
    if (directory[directory.GetLen() - 1] != '/')
        directory += '/';
    return directory;
}

static int CopyIfItFits(const KString& text, unsigned int size, char* buffer) {
    const unsigned int length = text.GetLen();
    // The terminator needs a place too: "/tmp/" has 5 characters, so size 5 gives 0 and size 6
    // gives 5.
    if (length >= size)
        return 0;
    std::memcpy(buffer, text.ToChars(), length + 1);
    return length;
}

int GetTempPath(unsigned int size, char* buffer, char) {
    return CopyIfItFits(TemporaryDirectory("/tmp/"), size, buffer);
}

int GetDevPath(unsigned int size, char* buffer) {
    return CopyIfItFits(TemporaryDirectory("/"), size, buffer);
}

KString GetTempName(const char* directory, const char* prefix) {
    // A directory that is missing or not writable gives way to the temporary one without notice,
    // so only the returned path tells where the name lies.
    const bool isUsable =
        directory && *directory && KDirectoryExist(directory) && access(directory, W_OK) == 0;
    KString start = isUsable ? KString(directory) : TemporaryDirectory("/tmp/");
    if (start[start.GetLen() - 1] != '/')
        start += '/';
    if (prefix)
        start += prefix;

    // Twelve letters and digits: enough that nobody guesses the name before the file is there.
    static const char characters[] = "abcdefghijklmnopqrstuvwxyz0123456789";
    std::random_device random;
    for (;;) {
        char rest[13] = {};
        // sizeof counts the terminator, so 37 - 1 leaves 36 characters to choose from; the
        // thirteenth place of rest stays zero and ends the text.
        for (int i = 0; i < 12; ++i)
            rest[i] = characters[random() % (sizeof(characters) - 1)];

        const KString name = start + rest;
        if (access(name, F_OK) != 0)
            return name;
    }
}

// The path isn't looked at, so 0 tells neither an empty file nor a missing one.
int GetFileSize(const char*) { return 0; }
int GetFileLastDate(const char*) { return 0; }
KString GetFileSizeString(const char*, bool numberOnly) { return numberOnly ? "0" : "0 bytes"; }
KString GetFileLastDateString(const char*) { return ""; }

} // namespace ozaplugins_200602_KBaselib
