/*
 * Splits lines into words and numbers, and makes names fit a single word or line. The views handed
 * out point into the caller's text and live no longer than it does.
 */
#include "ozafilesdk/geometryformats/ktextwords.h"

#include "kbaselib/knumbertext.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace ozaplugins_200602 {

std::string_view Trim(std::string_view text) {
    while (!text.empty() && IsBlank(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && IsBlank(text.back()))
        text.remove_suffix(1);
    return text;
}

std::string_view TakeWord(std::string_view& text) {
    // Text that begins with white space gives "" here and only loses that space, so trim it first.
    const char* end = std::find_if(text.data(), text.data() + text.size(), IsBlank);
    const std::string_view word = text.substr(0, static_cast<std::size_t>(end - text.data()));
    text.remove_prefix(word.size());
    while (!text.empty() && IsBlank(text.front()))
        text.remove_prefix(1);
    return word;
}

int ReadNumbers(std::string_view text, double* numbers, int count) {
    const char* next = text.data();
    for (int i = 0; i < count; ++i) {
        double number;
        const char* end = ozaplugins_200602_KBaselib::kReadDouble(next, number);
        if (end == next)
            return i;
        // An infinite number or NaN still counts as read, so that those behind it keep their
        // places.
        numbers[i] = std::isfinite(number) ? number : 0;
        next = end;
    }
    return count;
}

namespace {

// Replaces one character by one, so the length stays. Backslashes change only among those and the
// blanks at the end: ToLine makes "a\b_" of "a\b\".
template <typename Condition> KString Replace(KString name, Condition condition) {
    std::replace_if(name.GetBuffer(), name.GetBuffer() + name.GetLen(), condition, '_');
    // A line that ends with a backslash goes on in the next one.
    for (int i = name.GetLen() - 1; i >= 0 && (IsBlank(name[i]) || name[i] == '\\'); --i)
        if (name[i] == '\\')
            name[i] = '_';
    return name;
}

} // namespace

KString ToWord(KString name) { return Replace(std::move(name), IsBlank); }

KString ToLine(KString name) {
    return Replace(std::move(name), [](char c) { return c == '\n' || c == '\r'; });
}

} // namespace ozaplugins_200602
