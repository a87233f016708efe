#pragma once

#include "kbaselib/knamespaces.h"
#include "kbaselib/kstring.h"

#include <string_view>

namespace ozaplugins_200602 {

// The words and numbers of lines in text files.

inline bool IsBlank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

/// The text without the white space at its ends.
std::string_view Trim(std::string_view text);

/// Takes the first word off the text, and the white space behind it; "" when there is none.
std::string_view TakeWord(std::string_view& text);

/// Reads up to count numbers, and answers how many there are. What is no finite number is 0. Behind the text,
/// there must be a NUL or white space.
int ReadNumbers(std::string_view text, double* numbers, int count);

inline KString ToKString(std::string_view text) {
    return KString(text.data(), static_cast<int>(text.size()));
}

// Names for a place that takes one word, or one line: '_' stands for what would end it, or lead on to the
// next line.

KString ToWord(KString name);
KString ToLine(KString name);

/// For sorted containers where names that differ in case only are the same.
struct KNameOrder {
    bool operator()(const KString& a, const KString& b) const { return a.CompareNoCase(b) < 0; }
};

} // namespace ozaplugins_200602
