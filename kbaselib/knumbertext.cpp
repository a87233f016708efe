#include "kbaselib/knumbertext.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <iterator>

namespace ozaplugins_200602_KBaselib {

namespace {

bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
bool IsBlank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

const char* SkipDigits(const char* text) {
    while (IsDigit(*text))
        ++text;
    return text;
}

/// Where from_chars can start: it reads a minus, but neither white space nor a plus.
const char* FindNumber(const char* text) {
    while (IsBlank(*text))
        ++text;
    return text[0] == '+' && text[1] != '-' ? text + 1 : text;
}

/// The end of what may belong to the real number at text; from_chars sorts out the rest.
const char* FindRealEnd(const char* text) {
    if (*text == '-')
        ++text;

    constexpr int kLongestWord = 8; // "infinity"
    if (IsLetter(*text))
        return std::find_if_not(text, text + strnlen(text, kLongestWord), IsLetter);

    text = SkipDigits(text);
    if (*text == '.')
        text = SkipDigits(text + 1);
    if (*text == 'e' || *text == 'E') {
        ++text;
        if (*text == '-' || *text == '+')
            ++text;
        text = SkipDigits(text);
    }
    return text;
}

/// Whether a number beyond the range of a double is too large for it, and not too close to zero: the place of
/// its first digit other than 0 tells.
bool IsLarge(const char* text) {
    if (*text == '-')
        ++text;
    while (*text == '0')
        ++text;

    const char* point = SkipDigits(text);
    std::int64_t place = point - text;
    text = point;
    if (*text == '.') {
        const char* decimals = ++text;
        while (place == 0 && *text == '0')
            ++text;
        place -= text - decimals;
        text = SkipDigits(text);
    }
    if (*text == 'e' || *text == 'E') {
        int exponent;
        kReadInt(text + 1, exponent);
        place += exponent;
    }
    return place > 0;
}

/// Writes a number with six decimals, as most files have them, several times faster than to_chars. Answers
/// the end; null for a number that is too large, or so near the middle of two texts that it takes more
/// precision.
char* WriteSixDecimals(char* text, double value) {
    constexpr int kUnit = 1000000;
    constexpr double kLargest = 2e9;
    constexpr double kNearlyHalf = 0.4999999;

    const double size = std::abs(value);
    if (!(size < kLargest))
        return nullptr;
    int whole = static_cast<int>(size);
    const double exact = (size - whole) * kUnit;
    int decimals = static_cast<int>(exact + 0.5);
    if (std::abs(exact - decimals) > kNearlyHalf)
        return nullptr;
    if (decimals == kUnit) {
        decimals = 0;
        ++whole;
    }

    if (std::signbit(value))
        *text++ = '-';
    text = std::to_chars(text, text + std::numeric_limits<int>::digits10 + 1, whole).ptr;
    *text = '.';
    for (int i = 6; i > 0; --i, decimals /= 10)
        text[i] = static_cast<char>('0' + decimals % 10);
    return text + 7;
}

template <typename Integer> const char* ReadInteger(const char* text, Integer& value) {
    value = 0;
    const char* number = FindNumber(text);
    const char* digits = *number == '-' ? number + 1 : number;
    const auto [end, error] = std::from_chars(number, SkipDigits(digits), value);
    if (error == std::errc::invalid_argument)
        return text;

    using Limits = std::numeric_limits<Integer>;
    if (error == std::errc::result_out_of_range)
        value = *number == '-' ? Limits::min() : Limits::max();
    return end;
}

} // namespace

KNumberText::KNumberText(double value, Format format, int digits) {
    constexpr std::chars_format kFormats[] = {std::chars_format::fixed, std::chars_format::scientific,
                                              std::chars_format::general};
    char* end = format == eFixed && digits == 6 ? WriteSixDecimals(mText, value) : nullptr;
    if (!end)
        end =
            std::to_chars(mText, std::end(mText), value, kFormats[format], std::clamp(digits, 0, kMaxDigits))
                .ptr;
    End(end);
}

KNumberText::KNumberText(std::int64_t value) {
    // Most numbers fit a word of the processor, which is much faster.
    const auto word = static_cast<std::int32_t>(value);
    End(word == value ? std::to_chars(mText, std::end(mText), word).ptr
                      : std::to_chars(mText, std::end(mText), value).ptr);
}

void KNumberText::End(char* end) {
    *end = '\0';
    mLength = static_cast<int>(end - mText);
}

const char* kReadDouble(const char* text, double& value) {
    value = 0.0;
    const char* number = FindNumber(text);
    const auto [end, error] = std::from_chars(number, FindRealEnd(number), value);
    if (error == std::errc::invalid_argument)
        return text;

    if (error == std::errc::result_out_of_range)
        value = std::copysign(IsLarge(number) ? std::numeric_limits<double>::infinity() : 0.0,
                              *number == '-' ? -1.0 : 1.0);
    return end;
}

const char* kReadInt(const char* text, int& value) { return ReadInteger(text, value); }

const char* kReadInt64(const char* text, std::int64_t& value) { return ReadInteger(text, value); }

int kFindTrailingNumber(const char* text, int length, int& number) {
    int start = length;
    while (start > 0 && IsDigit(text[start - 1]))
        --start;

    number = 0;
    const auto [end, error] = std::from_chars(text + start, text + length, number);
    if (error == std::errc() && number < std::numeric_limits<int>::max())
        return start;

    number = 0;
    return length;
}

} // namespace ozaplugins_200602_KBaselib
