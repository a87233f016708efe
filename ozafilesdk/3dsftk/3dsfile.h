#pragma once

#include <cstdint>
#include <cstdio>

/// The open 3DS files of the process. Each has a slot in one table; the values in a file are read and written
/// (3dsprim.h) on the current one.
///
/// \code
///     file3ds* file = OpenFile3ds(name, "rb");
///     ... CreateDatabase3ds(file, database) ...
///     CloseFile3ds(file);
/// \endcode

constexpr int MaxFileContext = 252;
constexpr std::uint8_t InvalidFileContext3ds = 255;

enum filemode3ds : std::uint32_t { ReadMode3ds = 1, WriteMode3ds = 2 };

struct file3ds {
    FILE* file;
    char* filename;
    std::uint32_t mode; ///< bits of filemode3ds
    std::uint8_t slot;  ///< InvalidFileContext3ds while it is in none
    char* buffer;       ///< of the stream, owned
    std::uint32_t buffersize;
    std::uint8_t removeonclose;
    std::int64_t length; ///< in bytes; 0 until it is asked for
};

extern file3ds** FileContextList3ds;
extern std::uint8_t NextFileContext; ///< one past the highest slot ever filled
extern file3ds* FileContext3ds;
extern std::uint8_t CurrentFileContext;
extern std::uint32_t NewFileBufferSize3ds; ///< given to each file that is opened from now on

/// Opens a file with the first 'r' or 'w' in mode; null, with the error recorded, when that fails. It does
/// not become the current one.
///
/// A file that is open in the same mode already is shared: its one context is answered again, and closing it
/// once closes it for all. A file that is open for reading is moved out of the way of one to write, and what
/// was read from it goes on reading there.
file3ds* OpenFile3ds(const char* name, const char* mode);

/// Releases the context too. What was written is complete only when this records no error.
void CloseFile3ds(file3ds* context);

/// Closes every open file of the process, also those that others use.
void CloseAllFiles3ds();

/// Gives an open file to read another name in its folder, from which it goes on reading. It is deleted when
/// it is closed.
void RenameFileToTemp3ds(file3ds* context);

/// The slots. A database that was read knows its file by its slot: close the file after the database.
void InitContextList3ds();
void ReleaseContextList3ds();
void InitFile3ds(file3ds** out);
std::uint8_t AddContext3ds(file3ds* context);
void DelContext3ds(file3ds* context);
file3ds* GetContextByName3ds(const char* name);
file3ds* GetContextByIndex3ds(std::uint8_t slot);
bool IsValidFileIndex3ds(std::uint8_t slot);

/// The current file.
void SetContext3ds(file3ds* context);
void SetContextByIndex3ds(std::uint8_t slot);
inline file3ds* GetContext3ds() { return FileContext3ds; }
inline std::uint8_t GetContextIndex3ds() { return CurrentFileContext; }
FILE* GetFile3ds();
void SetFile3ds(FILE* stream);
const char* GetFileName3ds();
void SetFileName3ds(const char* name);

/// The length of the current file to read, in bytes.
std::int64_t GetFileLength3ds();

/// Offsets count from the start of the file. -1, and -1 of the seek, tell of a failure.
std::int64_t GetFilePosition3ds();
int FileSeek3ds(std::int64_t offset);

/// The length of a text of at most limit + 1 characters. A longer one is an error, and its length 0.
std::uint32_t strlenf3ds(const char* text, std::uint32_t limit);
