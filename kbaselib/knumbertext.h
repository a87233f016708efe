#pragma once

#include <cmath>
#include <cstdint>
#include <limits>

/// Numbers to text and back, the same on every host: the decimal sign is always '.', whatever the locale.
namespace ozaplugins_200602_KBaselib {

/// The text of one number, as printf writes it. It holds its characters itself and has room for any number.
///
///     text += KNumberText::General(value, 15);
class KNumberText {
public:
    /// More digits than this are not written.
    static constexpr int kMaxDigits = 64;

    /// "%.<digits>f", "%.<digits>e" and "%.<digits>g".
    static KNumberText Fixed(double value, int digits = 6) { return {value, eFixed, digits}; }
    static KNumberText Scientific(double value, int digits = 6) { return {value, eScientific, digits}; }
    static KNumberText General(double value, int digits = 6) { return {value, eGeneral, digits}; }

    /// "%lld".
    static KNumberText Integer(std::int64_t value) { return KNumberText(value); }

    const char* ToChars() const { return mText; }
    operator const char*() const { return mText; }
    int GetLen() const { return mLength; }

private:
    enum Format { eFixed, eScientific, eGeneral };

    KNumberText(double value, Format format, int digits);
    explicit KNumberText(std::int64_t value);
    void End(char* end);

    // A sign, the digits of the largest double, the point, the decimals and the terminator.
    char mText[1 + std::numeric_limits<double>::max_exponent10 + 1 + 1 + kMaxDigits + 1];
    int mLength;
};

/// Reads the decimal number that text begins with, after white space and one sign.
///
/// The answer is the first character behind the number, or text itself when there is no number; the value is
/// 0 then. What is too large for the type becomes its largest value (infinity for a double). Doubles may also
/// read "inf" and "nan". Only the number itself is looked at, however long the text goes on.
const char* kReadDouble(const char* text, double& value);
const char* kReadInt(const char* text, int& value);
const char* kReadInt64(const char* text, std::int64_t& value);

/// The number that text begins with, 0 when there is none.
inline double kTextToDouble(const char* text) {
    double value;
    kReadDouble(text, value);
    return value;
}

inline int kTextToInt(const char* text) {
    int value;
    kReadInt(text, value);
    return value;
}

/// Where the decimal digits at the end of a name start, as in "Cube12": the answer is 4, the number 12.
///
/// Without such digits the answer is length and the number 0. The same holds when the next higher number
/// would not fit an int: the digits then are part of the name. So number + 1 always continues the row.
int kFindTrailingNumber(const char* text, int length, int& number);

/// The value cut to an integer; the nearest one that the type has when it lies outside, 0 when it is no
/// number.
template <typename Integer> Integer kDoubleToInteger(long double value) {
    using Limits = std::numeric_limits<Integer>;

    if (std::isnan(value))
        return 0;
    if (value >= static_cast<long double>(Limits::max()))
        return Limits::max();
    if (value <= static_cast<long double>(Limits::min()))
        return Limits::min();
    return static_cast<Integer>(value);
}

} // namespace ozaplugins_200602_KBaselib
