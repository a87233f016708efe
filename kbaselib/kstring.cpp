/*
 * Stores texts either in the object or in a block of their own, and marks an invalid string by
 * pointing mBuffer at ksErrorString. Assignments, appends and operator+ meet in ConcatCopy, which
 * takes storage from AllocBuffer, copies, and releases the old block last, so that a source may
 * lie in the string itself. Whether there is a block to release follows from mLength alone;
 * pointer and length therefore have to change together. Failures end in Invalidate, and the
 * operations that build on another string check IsOK, because an invalid one otherwise looks like
 * an empty text.
 */
#include "kbaselib/kstring.h"

#include "kbaselib/knumbertext.h"
#include "kbaselib/ksets.h"

#include <algorithm>
#include <climits>
#include <cstdint>
#include <cstring>
#include <utility>

namespace ozaplugins_200602_KBaselib {

using namespace ozaplugins_200602;

// Both read as "", so only their addresses differ. As constinit data they are ready before any
// constructor of a global string runs.
constinit char ksNilString[1] = {};
constinit char ksErrorString[1] = {};

namespace {

/// A length as strings count it; -1, which no string accepts, when it is too large.
int ToLength(std::uint64_t length) { return length < INT_MAX ? static_cast<int>(length) : -1; }

// INT_MAX characters or more give -1, which AllocBuffer turns into an invalid string. The longest
// text accepted leaves room for its NUL within an int.
int GetLength(const char* s) { return ToLength(std::strlen(s)); }

/// The length of the first n characters, fewer when s ends before.
int GetLength(const char* s, int n) { return static_cast<int>(strnlen(s, n)); }

// The range from '\t' to '\r' also takes in line feed, vertical tab and form feed.
bool IsSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

} // namespace

// The delegated constructor comes first because assignment looks at the old length to decide
// whether a block must be released.
KString::KString(const KString& s) : KString() { *this = s; }

KString::KString(KString&& s) noexcept : KString() { *this = std::move(s); }

KString::KString(const char* s) : KString() { *this = s; }

KString::KString(const char* s, int n) : KString() {
    if (s)
        AssignCopy(n, s);
    else
        Invalidate();
}

KString::KString(char c, int n) : KString() {
    // A count of 0 or less gives a valid empty string, which Pad relies on when nothing is
    // missing.
    if (n > 0 && AllocBuffer(n))
        std::memset(mBuffer, c, n);
}

KString::KString(int v) : KString() { *this = v; }

KString::KString(float v) : KString() { *this = v; }

KString::KString(double v) : KString() { *this = v; }

KString* KString::Create() { return new KString; }

KString* KString::DestroyIfEmpty(KString* s) {
    // Looks at the first character, not the length: an invalid string goes too, and so does one
    // that begins with a NUL byte.
    if (s && s->mBuffer[0] == '\0') {
        s->Destroy();
        return nullptr;
    }
    return s;
}

KString* KString::StringOrEmpty(KString* s) {
    // All callers that pass null share this object, so a text put into it would show up for the
    // others.
    static KString kStringEmpty;
    return s ? s : &kStringEmpty;
}

KString& KString::Invalidate() {
    // The block must go while mBuffer still points at it; afterwards its address would be lost.
    FreeBuffer();
    mBuffer = ksErrorString;
    return *this;
}

KString& KString::Empty() {
    FreeBuffer();
    return *this;
}

void KString::FreeBuffer(char*& block) {
    // Init forgets the block without releasing it, so from here on it belongs to the caller.
    block = IsOnHeap() ? mBuffer : nullptr;
    Init();
}

/// Storage for n characters of any content, and the NUL behind them.
bool KString::AllocBuffer(int n) {
    char* old;
    // The old block is released without being read, so this form is not for a new text made from
    // the old one.
    if (!AllocBuffer(n, old))
        return false;
    mBuffer[n] = '\0';
    OzaSdkDeleteArray(old);
    return true;
}

/// The same without the NUL. The old text stays readable until the caller releases the old block: the new one
/// may be made of it. Characters that lived in the object are still there, too.
bool KString::AllocBuffer(int n, char*& old) {
    old = nullptr;
    char* buffer = mInline;
    // 62 characters stay in the object; 63 take a block of 64 bytes.
    if (n > kInlineLength)
        buffer = static_cast<char*>(OzaSdkNewSmall(static_cast<std::size_t>(n) + 1));
    // Invalidate releases the old block itself. The caller gets null for it and has nothing left
    // to release.
    if (n < 0 || !buffer) {
        Invalidate();
        return false;
    }

    // Asked before mLength changes, since the length is what tells whether the old text has a
    // block.
    if (IsOnHeap())
        old = mBuffer;
    mBuffer = buffer;
    mLength = n;
    return true;
}

bool KString::AllocCopy(KString& dest, int count, int start) const {
    // A start equal to the length is allowed and gives an empty text.
    if (!IsOK() || count < 0 || start < 0 || start > mLength) {
        dest.Invalidate();
        return false;
    }
    // With 10 characters, start 7 and count 5, three are copied. Subtracting keeps a huge count
    // from overflowing, as start + count could.
    return dest.AssignCopy(std::min(count, mLength - start), mBuffer + start);
}

bool KString::ConcatCopy(int firstCount, const char* first, int secondCount, const char* second) {
    // Most texts are copies of short ones.
    if (secondCount == 0 && firstCount >= 0 && firstCount <= kInlineLength && !IsOnHeap()) {
        // The source may overlap mInline, as when a string is assigned its own tail; memcpy would
        // not allow that.
        std::memmove(mInline, first, firstCount);
        mInline[firstCount] = '\0';
        mBuffer = mInline;
        mLength = firstCount;
        return true;
    }

    const bool isValid = firstCount >= 0 && secondCount >= 0;
    // Added in 64 bits, since two lengths that each fit may not fit together: twice 1,500,000,000
    // exceeds an int.
    const int length = isValid ? ToLength(std::uint64_t(firstCount) + secondCount) : -1;
    char* old;
    if (!AllocBuffer(length, old))
        return false;

    // When a string appends to itself in place, the first part is its own beginning and this move
    // changes nothing, so the second part is still intact for the next one.
    std::memmove(mBuffer, first, firstCount);
    std::memmove(mBuffer + firstCount, second, secondCount);
    mBuffer[length] = '\0';
    OzaSdkDeleteArray(old);
    return true;
}

bool KString::ConcatInPlace(int n, const char* s) {
    // An invalid string stays invalid whatever is appended; success with n of 0 needs no copy.
    if (!IsOK())
        return false;
    return n == 0 || ConcatCopy(mLength, mBuffer, n, s);
}

// strchr also finds the NUL that ends the set, so a NUL byte in the text has to be ruled out
// beforehand. Without a set, no character is in it.
bool KString::IsIn(char c, const char* set) { return c != '\0' && set && std::strchr(set, c); }

KString& KString::operator=(const KString& s) {
    // Copying the characters would turn the invalid string into a valid empty one.
    if (!s.IsOK())
        return Invalidate();
    AssignCopy(s.mLength, s.mBuffer);
    return *this;
}

KString& KString::operator=(KString&& s) noexcept {
    // A short text lives inside the other object and cannot be taken over, so it is copied and the
    // source keeps it.
    if (!s.IsOnHeap())
        return *this = static_cast<const KString&>(s);

    if (this != &s) {
        FreeBuffer();
        mBuffer = s.mBuffer;
        mLength = s.mLength;
        // The block now belongs to this string; Init makes the source empty without releasing it.
        s.Init();
    }
    return *this;
}

KString& KString::operator=(const char* s) {
    if (!s)
        return Invalidate();
    AssignCopy(GetLength(s), s);
    return *this;
}

KString& KString::operator=(char c) {
    AssignCopy(1, &c);
    return *this;
}

KString& KString::operator=(int v) { return *this = KNumberText::Integer(v).ToChars(); }

KString& KString::operator=(float v) { return *this = static_cast<double>(v); }

KString& KString::operator=(double v) { return *this = KNumberText::Fixed(v).ToChars(); }

KString& KString::Copy(int n, const char* s) {
    if (!s || n < 0)
        return Invalidate();
    AssignCopy(GetLength(s, n), s);
    return *this;
}

KString& KString::AppendN(const char* s, int n) {
    if (!s || n <= 0)
        return Invalidate();
    // strnlen stops at a NUL, so n is an upper limit here, unlike in the constructor that takes
    // exactly n bytes.
    ConcatInPlace(GetLength(s, n), s);
    return *this;
}

KString& KString::Append(const char* s) {
    if (!s)
        return Invalidate();
    ConcatInPlace(GetLength(s), s);
    return *this;
}

KString& KString::operator+=(const KString& s) {
    if (!s.IsOK())
        return Invalidate();
    ConcatInPlace(s.mLength, s.mBuffer);
    return *this;
}

KString& KString::operator+=(char c) {
    ConcatInPlace(1, &c);
    return *this;
}

KString& KString::operator+=(int v) { return *this += KString(v); }

KString& KString::operator+=(float v) { return *this += KString(v); }

char& KString::operator[](int i) {
    // Shared by all strings and set back to NUL at each access outside the text, so a stray write
    // is not read back through a later one.
    static char lsDummyBuffer;
    if (i >= 0 && i < mLength)
        return mBuffer[i];
    lsDummyBuffer = '\0';
    return lsDummyBuffer;
}

// The index counts from the beginning of the text, not from start: 'a' in "banana" from 2 gives 3.
int KString::Find(char c, int start) const { return GetIndex(std::strchr(GetTextFrom(start), c)); }

int KString::Find(const char* s, int start) const {
    return s ? GetIndex(std::strstr(GetTextFrom(start), s)) : 0;
}

int KString::ReverseFind(char c) const { return GetIndex(std::strrchr(mBuffer, c)); }

int KString::FindOneOf(const char* set, int start) const {
    return set ? GetIndex(std::strpbrk(GetTextFrom(start), set)) : -1;
}

bool KString::FindAndReplace(const char* find, const char* replaceBy, int start) {
    constexpr int kSearchedLength = 4096;
    if (!find || !replaceBy)
        return false;
    const int match = Find(find, start);
    if (match < 0 || match >= kSearchedLength)
        return false;

    // The result grows in a string of its own, as both arguments may point into this one.
    // Replacing "-" in "a-b" by "::" joins "a" and "::", then adds the rest from index 2.
    KString text;
    text.ConcatCopy(match, mBuffer, GetLength(replaceBy), replaceBy);
    const int rest = match + GetLength(find);
    text.ConcatInPlace(mLength - rest, mBuffer + rest);
    *this = std::move(text);
    return IsOK();
}

int KString::GetTokenCount(const char* delimiters) const {
    int count = 0;
    // FindToken goes on from end, so starting at 0 and leaving end alone visits each token once.
    for (int start, end = 0; FindToken(start, end, delimiters);)
        ++count;
    return count;
}

KString KString::GetToken(int index, const char* delimiters) const {
    // An index without a token, negative ones included, gives a valid empty string.
    int position = 0;
    for (int start, end = 0; FindToken(start, end, delimiters); ++position)
        if (position == index)
            return KString(mBuffer + start, end - start);
    return KString();
}

/// The first token at or after end, which then bounds it.
bool KString::FindToken(int& start, int& end, const char* delimiters) const {
    // In ",,ab,c" with "," the calls give 2 to 4, then 5 to 6, then nothing. The length bounds the
    // walk, so NUL bytes count as part of a token.
    start = end;
    while (start < mLength && IsIn(mBuffer[start], delimiters))
        ++start;
    end = start;
    while (end < mLength && !IsIn(mBuffer[end], delimiters))
        ++end;
    return start < end;
}

// An invalid string equals the empty text here; IsOK tells them apart.
int KString::Compare(const char* s) const { return std::strcmp(mBuffer, s ? s : ""); }

int KString::CompareNoCase(const char* s) const { return kCompareNoCase(mBuffer, s ? s : ""); }

KString KString::Mid(int start, int count) const {
    KString result;
    AllocCopy(result, count, start);
    return result;
}

// The last 3 of 10 characters start at 7. A negative n is passed on so that Mid makes the result
// invalid.
KString KString::Right(int n) const { return Mid(n >= 0 && n < mLength ? mLength - n : 0, n); }

KString KString::Upper() const { return Convert(kToUpper); }

KString KString::Lower() const { return Convert(kToLower); }

KString KString::Convert(char (*convert)(char)) const {
    KString result(*this);
    // Runs over the length of the copy: if copying failed, that is 0 and the shared error text is
    // not written to.
    for (int i = 0; i < result.mLength; ++i)
        result.mBuffer[i] = convert(mBuffer[i]);
    return result;
}

KString KString::Reverse() const {
    KString result(*this);
    std::reverse(result.mBuffer, result.mBuffer + result.mLength);
    return result;
}

KString KString::Pad(PaddingType type, int length, char fill) const {
    // Cutting first means missing is not negative for a valid length; a negative length makes text
    // invalid, and operator+ carries that on. Padding "abc" to 8 at both ends puts 2 characters
    // before and 3 behind.
    const KString text = Left(length);
    const int missing = length - text.mLength;
    switch (type) {
    case ePadTrailing:
        return text + KString(fill, missing);
    case ePadLeading:
        return KString(fill, missing) + text;
    case ePadBothEnds:
        return KString(fill, missing / 2) + text + KString(fill, missing - missing / 2);
    }
    return text;
}

KString KString::UnPad(PaddingType type) const {
    // The constructor at the end would make a valid empty string of an invalid one.
    if (!IsOK())
        return *this;

    int start = 0;
    int end = mLength;
    // The end is cut first, so in a text of nothing but white space it reaches 0 and the other
    // loop stops at once.
    if (type != ePadLeading)
        while (end > 0 && IsSpace(mBuffer[end - 1]))
            --end;
    if (type != ePadTrailing)
        while (start < end && IsSpace(mBuffer[start]))
            ++start;
    return KString(mBuffer + start, end - start);
}

KString KString::ConvertToUnix() const {
    // Reading one further is allowed for the last character, too: the NUL stands there. A CR
    // without LF behind it stays.
    const auto isDropped = [this](int i) { return mBuffer[i] == '\r' && mBuffer[i + 1] == '\n'; };
    int length = mLength;
    for (int i = 0; i < mLength; ++i)
        length -= isDropped(i);

    KString result;
    if (result.AllocBuffer(length))
        for (int i = 0, written = 0; i < mLength; ++i)
            if (!isDropped(i))
                result.mBuffer[written++] = mBuffer[i];
    return result;
}

KString KString::ConvertToWindows() const {
    // An LF that already has its CR is left alone, so converting twice changes nothing more.
    const auto needsReturn = [this](int i) {
        return mBuffer[i] == '\n' && (i == 0 || mBuffer[i - 1] != '\r');
    };
    // Counted in 64 bits because a text of line feeds doubles; what no longer fits makes the
    // result invalid.
    std::uint64_t length = mLength;
    for (int i = 0; i < mLength; ++i)
        length += needsReturn(i);

    KString result;
    if (result.AllocBuffer(ToLength(length)))
        for (int i = 0, written = 0; i < mLength; ++i) {
            if (needsReturn(i))
                result.mBuffer[written++] = '\r';
            result.mBuffer[written++] = mBuffer[i];
        }
    return result;
}

KString operator+(const KString& a, const KString& b) {
    KString result;
    if (a.IsOK() && b.IsOK())
        result.ConcatCopy(a.mLength, a.mBuffer, b.mLength, b.mBuffer);
    else
        result.Invalidate();
    return result;
}

void UTF8_to_ANSI(const char* src, char* dst, int dstSize, char replacement) {
    // Without room for even the NUL, nothing is written.
    if (dstSize < 1)
        return;

    // In UTF-8, top bits 11 begin a character of several bytes and 10 continue it.
    const auto hasTopBits = [](char c, int bits) { return (c & 0xC0) == bits; };
    for (const char* last = dst + dstSize - 1; *src && dst < last; ++dst) {
        const bool isLead = hasTopBits(*src, 0xC0);
        *dst = isLead ? replacement : *src;
        ++src;
        // The bytes C3 A9 thus give one replacement, not two.
        while (isLead && hasTopBits(*src, 0x80))
            ++src;
    }
    *dst = '\0';
}

} // namespace ozaplugins_200602_KBaselib
