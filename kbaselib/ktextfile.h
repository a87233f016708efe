#pragma once

#include "kbaselib/kstring.h"

#include <cstdarg>
#include <cstdio>
#include <string_view>

namespace ozaplugins_200602_KBaselib {

/// What some editors begin a text file with, to tell that it is UTF-8. It is no part of the text.
inline constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";

/// A keyword and how often it was read. A table of them ends with an entry whose name is "".
///
/// A keyword matches every text that begins with it, ignoring case, and the first match in the table counts:
/// longer names go before their own beginnings.
struct KToken {
    const char* mName;
    int mHitCount = 0;
};

/// Reads text formats line by line and token by token, and writes indented text.
///
/// Open stands on the first line that holds content; the reading operations then take it apart from left to
/// right. Each skips the delimiters behind what it read, and returns false and does not move when the line
/// continues with something else. Empty lines and comments are passed over.
class KTextFile {
public:
    /// The texts stay the caller's and must outlive the file. A line is a comment when its first character
    /// that is no delimiter is one of the comment characters. Keywords and numbers are read in any case,
    /// whatever the flag says.
    KTextFile(const char* displayName, const char* delimiters, const char* comments, bool caseSensitive,
              bool messagesEnabled);
    virtual ~KTextFile();
    KTextFile(const KTextFile&) = delete;
    KTextFile& operator=(const KTextFile&) = delete;

    /// Takes the C library's mode text. True for an empty file too, which is then at its end.
    bool Open(const char* path, const char* mode);

    /// False when no file was open or what was written did not all reach it.
    bool Close();

    /// Starts over; the line number goes on counting.
    bool FirstLine();

    /// False at the end of the file.
    bool NextLine();

    bool IsAtEnd() const { return mAtEnd; }

    /// The number of the current line, counted from 1 in the whole file.
    int GetLineNumber() const { return mLineNumber; }

    /// Whether the last NextLine passed over empty lines or comments.
    bool AreLinesSkipped() const { return mLinesSkipped; }

    /// Replace the characters that separate tokens, or those that end a text; the old set is returned.
    const char* SetDel(const char* delimiters);
    const char* SetStringDel(const char* delimiters);

    int InitTokens(KToken* table);

    /// The index of the keyword that the line continues with, -1 when there is none. Handle counts the hit
    /// and moves behind the keyword, Check only looks.
    int Handle(KToken* table);
    int Check(const KToken* table) const;

    /// The next character, which GetChar also consumes.
    bool PeakChar(char& c) const;
    bool GetChar(char& c);

    /// The text up to the next string delimiter, however long: names are read with this.
    bool GetString(KString& text);

    /// The same into a buffer of count + 1 characters. What is left of a longer word is the next word.
    bool GetString(char* buffer, int count);

    bool GetInteger(int& value);

    /// Real numbers are multiplied by the scale; "inf" and "-inf" stay what they are. Of a pair or a vector,
    /// all two or three numbers must be there.
    bool GetDouble(double& value, double scale);
    bool GetPair(double* values, double scale);
    bool GetVector(double* values, double scale);

    /// Report a message with the format's name and the line number, of 1,023 characters at most. The results
    /// are fixed, so that a reading function can return them as its answer to "did an error occur".
    bool Debug(const char* format, ...) __attribute__((format(printf, 2, 3)));
    bool Warning(const char* format, ...) __attribute__((format(printf, 2, 3)));
    bool Error(const char* format, ...) __attribute__((format(printf, 2, 3)));

    using MessageCallback = void (*)(const char* message);
    void SetDebugCallback(MessageCallback callback) { mDebugCallback = callback; }
    void SetWarningCallback(MessageCallback callback) { mWarningCallback = callback; }
    void SetErrorCallback(MessageCallback callback) { mErrorCallback = callback; }

    /// Writes two spaces for each level of indent, then the text formatted like printf. Returns the length of
    /// the text, negative on failure.
    int Print(int indent, const char* format, ...) __attribute__((format(printf, 3, 4)));

    // For formats with tokens of their own kind.

    /// Whether c is in the set, whose characters count as lower case.
    static bool Find(const char* set, char c);

    /// The first position that holds no delimiter.
    const char* Strip(const char* text) const;

    /// The position behind the token's name when the text begins with it, else null.
    static const char* CmpTok(const char* text, const KToken& token);

protected:
    /// What the line still holds, for parsers that take it apart themselves, and where they stopped in it.
    const char* GetRestOfLine() const { return mPosition; }
    void SetRestOfLine(const char* rest) { mPosition = Strip(rest); }

private:
    bool ReadPhysicalLine();
    bool GrowBuffer();
    bool FindContent();
    const char* FindStringEnd() const;
    void Report(MessageCallback callback, const char* prefix, const char* format, va_list arguments) const;

    std::FILE* mFile = nullptr;
    int mLineNumber = 0;
    int mBufferSize = 0;
    char* mLine = nullptr;
    const char* mPosition = "";
    bool mMessagesEnabled;
    const char* mDelimiters;
    const char* mStringDelimiters;
    const char* mComments;
    const char* mDisplayName;
    bool mAtEnd = true;
    bool mLinesSkipped = false;
    MessageCallback mDebugCallback = nullptr;
    MessageCallback mWarningCallback = nullptr;
    MessageCallback mErrorCallback = nullptr;
};

} // namespace ozaplugins_200602_KBaselib
