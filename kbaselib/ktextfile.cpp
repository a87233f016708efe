/*
 * Reads a text file as a sequence of lines with content, takes each apart from left to right, and
 * writes indented text. Open leads through FirstLine to NextLine, which fills one growing line
 * buffer and looks for content in it. The token functions share a position in that buffer: they
 * test what stands there, and on success move it, as a rule past the delimiters that follow. At
 * the end of the file and after Close the position is an empty text, so they fail there without a
 * check of their own. A pointer into the line holds only until the next line is read.
 */
#include "kbaselib/ktextfile.h"

#include "kbaselib/kfile.h"
#include "kbaselib/knumbertext.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <utility>

namespace ozaplugins_200602_KBaselib {

using namespace ozaplugins_200602;

// Both delimiter sets begin as the same text, but SetDel and SetStringDel later replace them
// separately.
KTextFile::KTextFile(const char* displayName, const char* delimiters, const char* comments,
                     bool /*caseSensitive*/, bool messagesEnabled)
    : mMessagesEnabled(messagesEnabled), mDelimiters(delimiters), mStringDelimiters(delimiters),
      mComments(comments), mDisplayName(displayName) {}

KTextFile::~KTextFile() {
    // Close keeps the line buffer, so that the next Open can use it again; it is freed only here.
    Close();
    OzaSdkFree(mLine);
}

bool KTextFile::Open(const char* path, const char* mode) {
    Close();
    if (!WideCharFileOpen(&mFile, path, mode))
        return false;

    // Reading from a file opened only for writing would leave it with an error.
    if (std::strpbrk(mode, "r+"))
        FirstLine();
    return true;
}

bool KTextFile::Close() {
    const bool isOpen = mFile != nullptr;
    // The error flag must be read before fclose, which ends the stream. fclose writes out what is
    // still buffered and can fail by itself, so both results count.
    const bool hasFailed = isOpen && std::ferror(mFile);
    const bool isClosed = isOpen && std::fclose(mFile) == 0;

    mFile = nullptr;
    mLineNumber = 0;
    mAtEnd = true;
    mPosition = "";
    return isClosed && !hasFailed;
}

bool KTextFile::FirstLine() {
    if (!mFile || std::fseek(mFile, 0, SEEK_SET) != 0)
        return false;
    char start[kUtf8Mark.size()];
    const std::size_t count = std::fread(start, 1, sizeof(start), mFile);
    // Three characters that are not the mark belong to the text, so reading goes back to them. A
    // shorter file gives a shorter view, which does not match either.
    if (std::string_view(start, count) != kUtf8Mark)
        std::fseek(mFile, 0, SEEK_SET);
    return NextLine();
}

bool KTextFile::NextLine() {
    mLinesSkipped = false;
    while (mFile && ReadPhysicalLine()) {
        // Lines that are passed over count too, so messages give the line's place in the file.
        ++mLineNumber;
        if (FindContent()) {
            mAtEnd = false;
            return true;
        }
        mLinesSkipped = true;
    }

    mAtEnd = true;
    mPosition = "";
    return false;
}

bool KTextFile::ReadPhysicalLine() {
    int length = 0;
    for (;;) {
        // fgets needs room for at least one character and the NUL. This also allocates the buffer
        // for the very first line.
        if (mBufferSize - length < 2 && !GrowBuffer())
            return false;

        // The last byte of the buffer becomes NUL only when the text fills it.
        mLine[mBufferSize - 1] = '\n';
        // Nothing more could be read. A last line without a newline that just filled the buffer
        // arrived in the round before, and a length above 0 still reports it.
        if (!std::fgets(mLine + length, mBufferSize - length, mFile)) {
            mLine[length] = '\0';
            return length > 0;
        }
        // If the marker survives, the line ended before the end of the buffer; a newline right
        // before the NUL means that it just fitted. Otherwise there is more: of 20,000 characters
        // the first round reads 10,239 into 10,240 bytes, and the next one, after growth to
        // 20,480, continues over the NUL at 10,239.
        if (mLine[mBufferSize - 1] != '\0' || mLine[mBufferSize - 2] == '\n')
            return true;
        length = mBufferSize - 1;
    }
}

bool KTextFile::GrowBuffer() {
    constexpr int kSmallestStep = 10240;
    // Up to this limit, doubling stays within int.
    if (mBufferSize > std::numeric_limits<int>::max() / 2)
        return false;

    const int size = mBufferSize + std::max(mBufferSize, kSmallestStep);
    char* line = static_cast<char*>(OzaSdkReallocSmall(mLine, size));
    // The old buffer remains in mLine when growing fails, so the destructor still frees it.
    if (!line)
        return false;
    mLine = line;
    mBufferSize = size;
    return true;
}

// Puts the position at the first character that is no delimiter. False for a comment and an empty line.
bool KTextFile::FindContent() {
    mPosition = mLine;
    // Comment characters are tested first, so one that is also a delimiter still begins a comment.
    // The newline is still in the line here: an empty line is passed over only when the delimiters
    // contain it.
    while (!Find(mComments, *mPosition) && Find(mDelimiters, *mPosition))
        ++mPosition;
    if (!*mPosition || Find(mComments, *mPosition))
        return false;

    mLine[std::strcspn(mLine, "\n")] = '\0';
    return true;
}

// The position does not move, so the new set first matters when the next token is read.
const char* KTextFile::SetDel(const char* delimiters) { return std::exchange(mDelimiters, delimiters); }
const char* KTextFile::SetStringDel(const char* delimiters) {
    return std::exchange(mStringDelimiters, delimiters);
}

int KTextFile::InitTokens(KToken* table) {
    for (; *table->mName; ++table)
        table->mHitCount = 0;
    return 0;
}

int KTextFile::Check(const KToken* table) const {
    // The loop must stop at the empty name, since CmpTok matches that with any text.
    for (int i = 0; *table[i].mName; ++i)
        if (CmpTok(mPosition, table[i]))
            return i;
    return -1;
}

int KTextFile::Handle(KToken* table) {
    const int index = Check(table);
    if (index >= 0) {
        ++table[index].mHitCount;
        mPosition = Strip(CmpTok(mPosition, table[index]));
    }
    return index;
}

bool KTextFile::PeakChar(char& c) const {
    if (!*mPosition)
        return false;
    c = *mPosition;
    return true;
}

bool KTextFile::GetChar(char& c) {
    const bool isFound = PeakChar(c);
    // Moves by one character at most and, unlike the other reading functions, leaves delimiters
    // behind it in place.
    mPosition += isFound;
    return isFound;
}

const char* KTextFile::FindStringEnd() const {
    const char* end = mPosition;
    while (*end && !Find(mStringDelimiters, *end))
        ++end;
    return end;
}

bool KTextFile::GetString(char* buffer, int count) {
    if (!*mPosition)
        return false;

    // With a count of 4, "Translation" gives "Tran" and leaves "slation" for the next call. The
    // terminating NUL comes on top of the count.
    const int length = std::min<std::ptrdiff_t>(FindStringEnd() - mPosition, count);
    std::memcpy(buffer, mPosition, length);
    buffer[length] = '\0';
    mPosition = Strip(mPosition + length);
    return true;
}

bool KTextFile::GetString(KString& text) {
    if (!*mPosition)
        return false;

    const char* end = FindStringEnd();
    text = KString(mPosition, static_cast<int>(end - mPosition));
    mPosition = Strip(end);
    return true;
}

bool KTextFile::GetInteger(int& value) {
    // Read into a local variable, so the caller's value stays as it was when there is no number.
    int number;
    const char* end = kReadInt(mPosition, number);
    if (end == mPosition)
        return false;

    value = number;
    mPosition = Strip(end);
    return true;
}

// The position behind the number, or null.
static const char* ReadScaled(const char* text, double& value, double scale) {
    double number;
    const char* end = kReadDouble(text, number);
    if (end == text)
        return nullptr;
    // Infinity times a scale of 0 would not be a number.
    value = std::isinf(number) ? number : number * scale;
    return end;
}

bool KTextFile::GetDouble(double& value, double scale) {
    const char* end = ReadScaled(mPosition, value, scale);
    if (end)
        mPosition = Strip(end);
    return end != nullptr;
}

bool KTextFile::GetPair(double* values, double scale) {
    const char* start = mPosition;
    if (GetDouble(values[0], scale) && GetDouble(values[1], scale))
        return true;
    // The first value may already be overwritten; only the position is restored.
    mPosition = start;
    return false;
}

bool KTextFile::GetVector(double* values, double scale) {
    // Only white space may stand between the numbers, whatever the delimiters are.
    const char* end = mPosition;
    for (int i = 0; i < 3 && end; ++i)
        end = ReadScaled(end, values[i], scale);
    if (end)
        mPosition = Strip(end);
    return end != nullptr;
}

void KTextFile::Report(MessageCallback callback, const char* prefix, const char* format,
                       va_list arguments) const {
    if (!mMessagesEnabled || !callback)
        return;

    const KPlainNumberScope plainNumbers;
    char message[1024];
    const int size = sizeof(message);
    // snprintf returns the length the whole prefix would have had. With the limit, a very long
    // display name still leaves one byte, in which vsnprintf puts the NUL.
    const int length = std::min(std::snprintf(message, size, prefix, mDisplayName, mLineNumber), size - 1);
    std::vsnprintf(message + length, size - length, format, arguments);
    callback(message);
}

bool KTextFile::Debug(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Report(mDebugCallback, "%s read debug (line %d): ", format, arguments);
    va_end(arguments);
    return false;
}

bool KTextFile::Warning(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Report(mWarningCallback, "%s read warning (line %d): ", format, arguments);
    va_end(arguments);
    return false;
}

bool KTextFile::Error(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Report(mErrorCallback, "%s read error (line %d): ", format, arguments);
    va_end(arguments);
    // True even when messages are disabled or no callback is set.
    return true;
}

int KTextFile::Print(int indent, const char* format, ...) {
    if (!mFile)
        return -1;

    const KPlainNumberScope plainNumbers;
    // An empty text padded to the width: an indent of 3 writes 6 spaces. They are not part of the
    // returned length.
    std::fprintf(mFile, "%*s", 2 * indent, "");
    va_list arguments;
    va_start(arguments, format);
    const int length = std::vfprintf(mFile, format, arguments);
    va_end(arguments);
    return length;
}

bool KTextFile::Find(const char* set, char c) {
    // Only the set is put in lower case, so the set "X" contains 'x' but not 'X'. A null set is
    // empty, and no set contains the NUL, which stops Strip and FindContent at the end of the
    // line.
    for (; set && *set; ++set)
        if (kToLower(*set) == c)
            return true;
    return false;
}

const char* KTextFile::Strip(const char* text) const {
    while (text && Find(mDelimiters, *text))
        ++text;
    return text;
}

const char* KTextFile::CmpTok(const char* text, const KToken& token) {
    // A shorter text fails at its NUL, which equals no character of the name. A null text comes
    // back as null.
    for (const char* name = token.mName; text && *name; ++name, ++text)
        if (kToLower(*text) != kToLower(*name))
            return nullptr;
    return text;
}

} // namespace ozaplugins_200602_KBaselib
