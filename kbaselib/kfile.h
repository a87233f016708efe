#pragma once

#include "kbaselib/kstring.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <locale.h>

namespace ozaplugins_200602_KBaselib {

enum kFileMode {
    kFileRead = 0,
    kFileWrite = 1,     ///< creates or empties the file
    kFileReadWrite = 2, ///< creates or empties the file
    kFileAppend = 3
};

enum kSeekPos { kSeekBeginning = 0, kSeekCurrent = 1, kSeekEnd = 2 };

/// The value with its bytes in reverse order.
template <typename T> T kSwab(T value) {
    char* bytes = reinterpret_cast<char*>(&value);
    std::reverse(bytes, bytes + sizeof(T));
    return value;
}

/// While it lives, printf and its kin write numbers with a '.' in this thread, whatever the host's locale.
class KPlainNumberScope {
public:
    KPlainNumberScope();
    ~KPlainNumberScope();
    KPlainNumberScope(const KPlainNumberScope&) = delete;
    KPlainNumberScope& operator=(const KPlainNumberScope&) = delete;

private:
    locale_t mHostLocale;
};

/// Writes a text of any length, formatted like printf, through a file's Write.
template <typename File> void kWriteFormatted(File& file, const char* format, std::va_list arguments) {
    const KPlainNumberScope plainNumbers;
    char* text = nullptr;
    const int length = vasprintf(&text, format, arguments);
    if (length < 0)
        return;
    file.Write(text, static_cast<unsigned int>(length));
    std::free(text);
}

/// A file on disk, read and written through a buffer. Layers that keep their bytes elsewhere derive from it.
///
/// Every operation on a closed file does nothing and returns 0, false or null, unless it says otherwise.
class KFile {
public:
    K_SDK_ALLOCATED

    KFile() = default;
    virtual ~KFile();
    KFile(const KFile&) = delete;
    KFile& operator=(const KFile&) = delete;

    /// The text flag asks for text instead of binary mode. A file that is still open is closed first.
    virtual bool Open(const char* name, kFileMode mode, bool text);

    /// Takes the C library's mode text, such as "r+b".
    virtual bool Open(const char* name, const char* mode);

    /// Writes what is still buffered. GetError tells afterwards whether everything reached the file.
    virtual void Close();

    /// Reads up to count bytes and returns how many came.
    virtual unsigned int Read(void* buffer, unsigned int count);

    /// Reads one line with its line end, at most size - 1 characters; null at the end of the file.
    virtual char* ReadString(char* buffer, int size);

    /// The typed reads store the value and return it too; swap reads a value of the other byte order.
    /// When the file ends inside a value, the value keeps what it held: ask EndOfFile or GetError.
    virtual int ReadInt32(int* value, bool swap);
    virtual unsigned int ReadUInt32(unsigned int* value, bool swap);
    virtual short ReadInt16(short* value, bool swap);
    virtual unsigned short ReadUInt16(unsigned short* value, bool swap);
    virtual char ReadChar(char* value);
    virtual unsigned char ReadUChar(unsigned char* value);

    /// Returns the count of bytes written.
    virtual unsigned int Write(const void* data, unsigned int count);

    virtual void Seek(kSeekPos origin, long offset);
    virtual long GetPosition();
    virtual void SetPosition(long position);

    virtual bool IsOpened();

    /// The name given to the last Open, also when that failed.
    virtual KString& GetFullFileName();

    /// Not 0 after a failed read or write. An error known when the file closes stays until the next Open.
    virtual int GetError();

    /// Clears the error and the end-of-file mark of an open file.
    virtual void ClearError();
    virtual bool EndOfFile();

    /// Writes a text of any length, formatted like printf.
    virtual void Format(const char* format, ...) __attribute__((format(printf, 2, 3)));

    /// Cuts the file to size bytes; 0 on success, -1 on failure and when the file is closed.
    virtual int Truncate(unsigned int size);

    /// Both return 0 on success.
    static int Remove(const KString& name);
    static int Rename(const KString& from, const KString& to);

private:
    template <typename T> T ReadValue(T* value, bool swap);

    std::FILE* mStream = nullptr;
    bool mFailedAtClose = false;
    KString mFullFileName;
};

/// Whether a file of that name can be opened for reading.
bool FileExist(const char* path);

/// Whether it holds content of its own: opening a pipe or a device may never end. errno tells why not.
bool FileIsRegular(const char* path);

/// Whether the name itself is a link, to whatever or nothing. An archive may bring links along.
bool FileIsLink(const char* path);

/// Whether the owner may not write the file. False when there is no such file.
bool FileIsReadOnly(const char* path);

/// Whether there is a file that its owner or this process may not write. Replacing it would take no right to
/// do so: ask first.
bool FileIsProtected(const char* path);

/// Replaces the destination by a copy of the source. False unless every byte arrived, and the destination is
/// then as it was; false also for an empty source. A file copied onto itself stays as it is, and the answer
/// is true. It doesn't wait for the disk, as the source is still there.
bool KCopyFile(const char* destination, const char* source);

/// What becomes of a file that is to have a free name: another program may take that meanwhile.
enum kNaming { kNamingFailed, kNamed, kNameTaken };

/// Gives a complete file another name on the same disk, and replaces nothing there. It may keep the old one,
/// too, until that is removed.
kNaming KGiveFreeName(const char* fresh, const char* path);

/// As fgets, but a line may end with LF, CR LF or a lone CR. The line end stays in the buffer as it was.
char* KFgets(char* buffer, int size, std::FILE* file);

/// Opens a stream as the C library does, but no folder.
bool WideCharFileOpen(std::FILE** file, const char* name, const char* mode);

/// A path that no file has, in the directory (else the temporary one): the prefix and a random rest. No file
/// is created, so the caller may add an extension.
KString GetTempName(const char* directory, const char* prefix);

/// Write the directory that TMPDIR names, else "/tmp/" or "/", with a '/' at its end. They return its length,
/// or 0 and leave the buffer alone when its size is too small.
int GetTempPath(unsigned int size, char* buffer, char unused = 0);
int GetDevPath(unsigned int size, char* buffer);

/// File facts that this platform does not supply: the answers are always 0, "0 bytes" ("0" when only the
/// number is asked for) and "".
int GetFileSize(const char* path);
int GetFileLastDate(const char* path);
KString GetFileSizeString(const char* path, bool numberOnly);
KString GetFileLastDateString(const char* path);

} // namespace ozaplugins_200602_KBaselib
