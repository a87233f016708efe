#pragma once

#include <cstdint>

/// The one error list of the 3DS toolkit. It is the process's, as the open files are: the toolkit serves one
/// thread, and one read or write at a time.
///
/// Every function of the toolkit tells of failures here and in no other way: it records the error and
/// returns, and whoever called it asks HasFailed3ds and returns as well. An error stays until
/// ClearErrList3ds, and makes everything fail that comes before: clear the list before each read and write.

enum ErrorId3ds : std::uint32_t {
    NO_FTK_ERRORS = 0,
    ERR_NO_MEM = 1,
    ERR_INVALID_ARG = 2,
    ERR_INVALID_DATA = 3,
    ERR_INVALID_CHUNK = 4,
    ERR_INVALID_DATABASE = 5,
    ERR_WRONG_DATABASE = 6,
    ERR_UNFOUND_CHUNK = 7,
    ERR_WRONG_OBJECT = 8,
    ERR_NO_SUCH_FILE = 9,
    ERR_INIT_FAILED = 10,
    ERR_OPENING_FILE = 11,
    ERR_CLOSING_FILE = 12,
    ERR_READING_FILE = 13,
    ERR_CREATING_DATABASE = 14,
    ERR_READING_DATABASE = 15,
    ERR_WRITING_DATABASE = 16,
    ERR_WRITING_FILE = 17,
    ERR_STRING_TOO_LONG = 18,
    ERR_TOO_MANY_FILES = 19,
    ERR_STORING_MESH = 21,
    N_ERRORS = 22
};

struct errrec3ds {
    std::uint32_t id;
    const char* text;
};

/// The errors in the order in which they came; the first code 0 ends them.
constexpr int kErrorCount3ds = 21;
extern errrec3ds ErrStack[kErrorCount3ds];

extern std::uint8_t ftkerr3ds;       ///< an error was recorded
extern std::uint8_t ignoreftkerr3ds; ///< go on after errors; what can't go on still returns

void PushErrList3ds(std::uint32_t id);
const char* ErrCodeToString3ds(std::uint32_t id);
void ClearErrList3ds();
inline errrec3ds* ReturnErrorList3ds() { return ErrStack; }

/// Whether an error is pending that ends the work.
inline bool HasFailed3ds() { return ftkerr3ds && !ignoreftkerr3ds; }

/// Where in a file the first error arose.
struct errplace3ds {
    std::uint32_t tag;
    std::uint32_t position; ///< of the chunk's first byte
};

/// Null without an error, and when the first one concerns no chunk of a file. FirstErrorToString3ds
/// (3dsreport.h) puts it in words.
const errplace3ds* ReturnErrorPlace3ds();

struct chunk3ds;

/// While it lives, errors concern this chunk. The chunk must live as long.
class ErrorPlace3ds {
public:
    explicit ErrorPlace3ds(const chunk3ds* chunk);
    ~ErrorPlace3ds();
    ErrorPlace3ds(const ErrorPlace3ds&) = delete;
    ErrorPlace3ds& operator=(const ErrorPlace3ds&) = delete;

private:
    const chunk3ds* mOuterChunk;
};
