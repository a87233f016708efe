#pragma once

#include "kbaselib/kalloc.h"

#include <cstddef>
#include <cstdint>

namespace ozaplugins_200602 {

/// Reads a text file line by line, in large blocks and whatever the length of its lines.
///
///     KOzaLineReader lines;
///     if (!lines.Open("cube.obj"))
///         return false;
///     while (const char* line = lines.Next())
///         Read(line);
///     return !lines.HasFailed();
///
/// A line ends with LF, CR LF or a lone CR. A mark of UTF-8 before the first one is no part of it.
class KOzaLineReader {
public:
    K_SDK_ALLOCATED

    KOzaLineReader() = default;
    ~KOzaLineReader();
    KOzaLineReader(const KOzaLineReader&) = delete;
    KOzaLineReader& operator=(const KOzaLineReader&) = delete;

    /// Closes the file of before. Only regular files are opened: others may never end.
    bool Open(const char* path);
    void Close();
    bool IsOpen() const { return mFile >= 0; }

    /// The next line, without its end; null when there is none. Valid until the next operation.
    const char* Next();
    /// Of the line last read: its number, from 1 on, how many characters it has, and whether it has a line
    /// end, which the last one of a file may lack.
    int GetNumber() const { return mNumber; }
    int GetLength() const { return static_cast<int>(mLength); }
    bool HasLineEnd() const { return mHasLineEnd; }
    /// Whether Next found no line because the disk or the memory failed.
    bool HasFailed() const { return mHasFailed; }

    /// Where the next line begins. Going back a few lines costs nothing, so this is also how lines are given
    /// back that were read too many.
    struct Place {
        std::int64_t Offset = 0;
        int Number = 0;
    };
    Place GetPlace() const { return {mBlockOffset + static_cast<std::int64_t>(mNext), mNumber}; }
    void GoTo(const Place& place);

private:
    /// Finds one character, and remembers where there is none before it.
    struct Search {
        std::size_t Find(const char* block, std::size_t start, std::size_t end);

        char Character;
        std::size_t From = 1;
        std::size_t Found = 0;
    };

    void StartAt(const Place& place);
    void RestoreLineEnd();
    std::size_t FindLineEnd();
    bool ReadOn();
    void ForgetSearches();

    int mFile = -1;
    int mNumber = 0;
    bool mHasLineEnd = false;
    bool mIsAtEnd = false;
    bool mHasFailed = false;

    /// A part of the file, with room for one character more.
    char* mBlock = nullptr;
    std::size_t mCapacity = 0;
    std::size_t mEnd = 0;
    std::int64_t mBlockOffset = 0;

    /// Where the next line begins, and the length of the last one.
    std::size_t mNext = 0;
    std::size_t mLength = 0;
    /// The character that gave way to the end of the last line's text.
    char* mTextEnd = nullptr;
    char mReplaced = 0;

    Search mLineFeed{'\n'};
    Search mReturn{'\r'};
};

} // namespace ozaplugins_200602
