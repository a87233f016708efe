#pragma once

#include "kbaselib/kalloc.h"

#include <compare>
#include <type_traits>

namespace ozaplugins_200602_KBaselib {

/// The texts that strings without characters of their own point at. They are told apart by address and never
/// written to.
extern char ksNilString[1];
extern char ksErrorString[1];

/// Letter case never follows the host's language: only the letters of ASCII have one.
constexpr char kToLower(char c) { return c >= 'A' && c <= 'Z' ? char(c + ('a' - 'A')) : c; }
constexpr char kToUpper(char c) { return c >= 'a' && c <= 'z' ? char(c - ('a' - 'A')) : c; }

/// The text of the whole system: 8-bit characters of no particular encoding, with a terminating NUL.
///
/// A string owns its characters and copies are full copies. Up to 62 characters live in the object itself; a
/// longer text takes a block that is exactly large enough, so each append copies the whole text.
///
/// No operation throws. A null source, a negative length, a start beyond the end or missing memory make the
/// string that would have held the result invalid: IsOK() is false, it reads as the empty text, appending to
/// it has no effect, and what is built from it is invalid too. Assigning a valid text or Empty() ends that.
class KString {
public:
    K_SDK_ALLOCATED

    /// Which end Pad fills and UnPad cuts.
    enum PaddingType { ePadTrailing = 0, ePadLeading = 1, ePadBothEnds = 2 };

    // An empty string needs no code to run at load, so global strings are usable by all others.
    constexpr KString() : mBuffer(ksNilString), mLength(0) {
        if (std::is_constant_evaluated())
            for (char& character : mInline)
                character = 0;
    }
    KString(const KString& s);
    KString(KString&& s) noexcept;
    KString(const char* s);

    /// Exactly n bytes, NUL bytes included.
    KString(const char* s, int n);
    KString(char c, int n);
    KString(char c) = delete;

    /// Numbers as "%d" and "%f" write them. KNumberText offers other forms.
    explicit KString(int v);
    explicit KString(float v);
    explicit KString(double v);
    ~KString() { FreeBuffer(); }

    // Strings on the heap. Destroy needs an object; delete also takes a null pointer.
    static KString* Create();
    static KString* Create(KString* s) { return s ? s : Create(); }
    void Destroy() { delete this; }

    /// Null instead of a string without text, which is destroyed.
    static KString* DestroyIfEmpty(KString* s);

    /// A shared empty string in place of null.
    static KString* StringOrEmpty(KString* s);

    /// Makes an empty string of raw memory; nothing is released.
    void Init() {
        mBuffer = ksNilString;
        mLength = 0;
    }
    KString& Invalidate();
    KString& Empty();
    void FreeBuffer() {
        if (IsOnHeap())
            ozaplugins_200602::OzaSdkDeleteArray(mBuffer);
        Init();
    }

    /// Empties the string and hands its block over, to be released with OzaSdkDeleteArray. The block is null
    /// when the text was short enough to have none.
    void FreeBuffer(char*& block);

    bool IsOK() const { return mBuffer != ksErrorString; }
    bool IsEmpty() const { return mLength == 0; }
    int GetLen() const { return mLength; }

    // Any of these may take text that lies inside the string itself.
    KString& operator=(const KString& s);
    KString& operator=(KString&& s) noexcept;
    KString& operator=(const char* s);
    KString& operator=(char c);
    KString& operator=(int v);
    KString& operator=(float v);
    KString& operator=(double v);

    /// At most the first n characters of s; unlike Copy, AppendN takes no n of 0.
    KString& Copy(int n, const char* s);
    KString& AppendN(const char* s, int n);
    KString& Append(const char* s);
    KString& operator+=(const KString& s);
    KString& operator+=(const char* s) { return Append(s); }
    KString& operator+=(char c);
    KString& operator+=(int v);
    KString& operator+=(float v);

    /// Never null.
    operator const char*() const { return mBuffer; }

    /// Since the pointer is never null, this would always be true; ask IsEmpty() or IsOK().
    explicit operator bool() const = delete;
    const char* ToChars() const { return mBuffer; }

    /// The characters before GetLen() may be changed; an empty string has none.
    char* Buffer() { return mBuffer; }
    char* GetBuffer() { return mBuffer; }

    /// Outside the text there is a NUL, and what is written to it is lost.
    char& operator[](int i);
    char operator[](int i) const { return i >= 0 && i < mLength ? mBuffer[i] : '\0'; }

    // Searches answer an index, or -1. They and the comparisons see the text up to its first NUL.
    int Find(char c, int start = 0) const;
    int Find(const char* s, int start = 0) const;
    int ReverseFind(char c) const;
    int FindOneOf(const char* set, int start = 0) const;

    /// Replaces the first occurrence that begins at or after start and within the first 4096 characters.
    bool FindAndReplace(const char* find, const char* replaceBy, int start = 0);

    /// Tokens are the runs of characters that are no delimiters; none of them is empty.
    int GetTokenCount(const char* delimiters) const;
    KString GetToken(int index, const char* delimiters) const;

    /// As strcmp. A null pointer counts as the empty text.
    int Compare(const char* s) const;
    int CompareNoCase(const char* s) const;
    bool operator==(const KString& s) const { return Compare(s.mBuffer) == 0; }
    bool operator==(const char* s) const { return Compare(s) == 0; }
    std::weak_ordering operator<=>(const KString& s) const { return Compare(s.mBuffer) <=> 0; }
    std::weak_ordering operator<=>(const char* s) const { return Compare(s) <=> 0; }

    /// Parts of the text, shorter where it ends; invalid for a negative count or a start outside the text.
    KString Mid(int start, int count) const;
    KString Mid(int start) const { return Mid(start, mLength); }
    KString Left(int n) const { return Mid(0, n); }
    KString Right(int n) const;

    KString Upper() const;
    KString Lower() const;
    KString Reverse() const;

    /// The text cut or filled to length characters. An odd character more goes behind.
    KString Pad(PaddingType type, int length, char fill) const;

    /// The text without white space at its ends.
    KString UnPad(PaddingType type) const;

    /// Line ends as LF or as CR LF.
    KString ConvertToUnix() const;
    KString ConvertToWindows() const;

private:
    static constexpr int kInlineLength = 62;

    bool AllocBuffer(int n);
    bool AllocBuffer(int n, char*& old);
    bool AllocCopy(KString& dest, int count, int start) const;
    bool AssignCopy(int n, const char* s) { return ConcatCopy(n, s, 0, ""); }
    bool ConcatCopy(int firstCount, const char* first, int secondCount, const char* second);
    bool ConcatInPlace(int n, const char* s);
    static bool IsIn(char c, const char* set);

    bool IsOnHeap() const { return mLength > kInlineLength; }

    /// Where a search begins: start, brought into the text.
    const char* GetTextFrom(int start) const {
        return mBuffer + (start < 0 ? 0 : start > mLength ? mLength : start);
    }
    int GetIndex(const char* found) const { return found ? static_cast<int>(found - mBuffer) : -1; }
    bool FindToken(int& start, int& end, const char* delimiters) const;
    KString Convert(char (*convert)(char)) const;

    friend KString operator+(const KString& a, const KString& b);

    char* mBuffer;
    int mLength;
    char mInline[kInlineLength + 1];
};

KString operator+(const KString& a, const KString& b);
inline KString operator+(const KString& a, const char* b) { return a + KString(b); }
inline KString operator+(const KString& a, char c) { return a + KString(c, 1); }
inline KString operator+(const KString& a, int v) { return a + KString(v); }
inline KString operator+(const KString& a, float v) { return a + KString(v); }

/// Copies UTF-8 text, cut to dstSize - 1 characters; each character outside ASCII becomes the replacement.
void UTF8_to_ANSI(const char* src, char* dst, int dstSize, char replacement);

} // namespace ozaplugins_200602_KBaselib
