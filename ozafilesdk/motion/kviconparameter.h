#pragma once

#include "kbaselib/ksdkvector.h"
#include "kbaselib/kstring.h"
#include "token/kbytecursor.h"

#include <cstdint>

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KString;

/// C3D files are rows of blocks.
inline constexpr int kViconBlockSize = 512;
/// How many names one parameter holds.
inline constexpr int kMostViconTexts = 255;

/// Whose numbers a C3D file holds: those of the computer that wrote it.
enum EViconProcessor : int { eViconIntel = 1, eViconDec = 2, eViconMips = 3 };

/// The number that a cursor, made with swapped for MIPS files, reads next.
float ReadViconFloat(KByteCursor& bytes, EViconProcessor processor);

/// One record of a C3D file's parameters: a group, or one of its parameters, which holds texts or numbers.
struct KViconParameter {
    /// Reads the record that the bytes begin with, and moves them on to the next one. False behind the last.
    /// What the file says of its size counts as far as there are bytes.
    bool Read(KByteCursor& bytes, EViconProcessor processor);

    KString Name;
    int Group = 0;
    bool IsGroup = false;
    KSdkVector<KString> Texts; ///< without the spaces behind them
    KSdkVector<double> Numbers;

private:
    void ReadValue(KByteCursor& record, EViconProcessor processor);
};

/// Collects the bytes of a new C3D file, in the one form in which it writes: integers like Intel's, and real
/// numbers like DEC's.
class KViconOutput {
public:
    void PutChar(int value) { mBytes.push_back(static_cast<char>(value)); }
    void PutShort(int value);
    void PutFloat(float value);
    /// The first characters of the text, filled up with spaces.
    void PutText(const KString& text, int length);
    /// Zeros up to a multiple of the size of a block.
    void FillBlock();

    // Parameters of the first group.

    void PutGroup(const char* name);
    void PutInteger(const char* name, int value);
    void PutReal(const char* name, float value);
    void PutString(const char* name, const char* text);
    /// No more than kMostViconTexts, each cut or filled up to the same length below 256, with a space at its
    /// end.
    void PutStrings(const char* name, const KString* texts, int count, int length);

    const KSdkVector<char>& GetBytes() const { return mBytes; }
    void Clear() { mBytes.clear(); }

private:
    void BeginRecord(const char* name, int id, int contentSize);

    KSdkVector<char> mBytes;
};

} // namespace ozaplugins_200602
