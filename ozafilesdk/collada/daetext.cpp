/*
 * Reads numbers, strings, colours, vectors and matrices from blank-separated text, and writes
 * matrices back. A reader takes a cursor, returns one value and moves the cursor past it.
 * ReadItems repeats a reader until the text ends; the functions for plain text call it directly,
 * while ImportItems first finds a source's array and sizes the target by the accessor. In the
 * floating-point readers a token that is no number becomes 0 and is passed over, so the values
 * after it keep their places.
 */
#include "ozafilesdk/collada/daetext.h"

#include "kbaselib/knumbertext.h"

#include <array>
#include <cmath>

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KNumberText;
using ozaplugins_200602_KBaselib::kReadDouble;
using ozaplugins_200602_KBaselib::kTextToInt;

namespace {

bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsSpace(char c) { return c == ' ' || c == '\n' || c == '\t' || c == '\r'; }

const char* SkipSpace(const char* text) {
    while (IsSpace(*text))
        ++text;
    return text;
}

// Passes the rest of the current token and the blanks behind it, which leaves the cursor on the
// next token or at the end.
const char* SkipToken(const char* text) {
    while (*text && !IsSpace(*text))
        ++text;
    return SkipSpace(text);
}

long double GetPowerOfTen(int exponent) {
    static constexpr auto kPowers = [] {
        std::array<long double, 28> powers{1.0L}; // these are exact
        for (std::size_t i = 1; i < powers.size(); ++i)
            powers[i] = powers[i - 1] * 10.0L;
        return powers;
    }();
    // The table covers exponents 0 to 27. A negative one must not come here; ToFloat divides by
    // the positive power instead.
    return exponent < int(kPowers.size()) ? kPowers[exponent] : std::pow(10.0L, exponent);
}

double ToFloat(std::uint64_t digits, int exponent) {
    const long double value =
        exponent < 0 ? digits / GetPowerOfTen(-exponent) : digits * GetPowerOfTen(exponent);
    // Values are rounded to single precision although they travel as double. What is too large for
    // a float, such as 1e39, turns infinite here and ends as 0.
    const auto result = static_cast<float>(value);
    return std::isfinite(result) ? result : 0.0;
}

/// The token at the cursor, which must not be null.
double ReadFloat(const char*& cursor) {
    // Keeps the sum with the digits' own exponent far from the limits of int, whatever number
    // follows the 'e'.
    constexpr int kLargestExponent = 5000;

    const char* c = SkipSpace(cursor);
    const bool isNegative = *c == '-';
    if (isNegative)
        ++c;

    int exponent = 0;
    bool isFraction = false;
    // Reads digits as long as the number has room for one more.
    const auto readDigits = [&](auto& number, auto most) {
        // The digits are gathered as one integer, and the exponent counts those behind the point:
        // "12.5e1" gives 125 with -1, then the 'e' part brings that to 0, so the value is 125.
        // With "1.2.3" the second point sets the exponent back to 0, which gives 12.3.
        for (; IsDigit(*c) || *c == '.'; ++c) {
            if (*c == '.') {
                isFraction = true;
                exponent = std::max(exponent, 0); // of several points, the last counts
            } else if (number > most) {
                return;
            } else {
                number = number * 10 + (*c - '0');
                exponent -= isFraction;
            }
        }
    };
    // Most numbers fit a word of the processor, which is much faster.
    std::uint32_t firstDigits = 0;
    // Up to this limit, ten times the number plus 9 still fits the type. When it is passed, the
    // cursor stays on the first digit not yet read, and the 64-bit round goes on from there.
    readDigits(firstDigits, (UINT32_MAX - 9) / 10);
    std::uint64_t digits = firstDigits;
    readDigits(digits, (UINT64_MAX - 9) / 10);
    // More digits than these have no influence on a float.
    for (; IsDigit(*c) || *c == '.'; ++c) {
        // A dropped digit in front of the point still makes the number ten times larger; one
        // behind it changes nothing.
        exponent = *c == '.' ? std::max(exponent, 0) : exponent + !isFraction;
        isFraction |= *c == '.';
    }
    if (*c == 'e' || *c == 'E') {
        ++c;
        exponent += std::clamp(strtoint(&c), -kLargestExponent, kLargestExponent);
        cursor = SkipSpace(c);
    } else {
        cursor = SkipToken(c);
    }
    const double value = digits ? ToFloat(digits, exponent) : 0.0;
    return isNegative ? -value : value;
}

double ReadSeconds(const char*& cursor) {
    double value;
    // Unlike ReadFloat, this keeps double precision. SkipToken then passes whatever the number
    // reader left of the token.
    cursor = SkipToken(kReadDouble(SkipSpace(cursor), value));
    return std::isfinite(value) ? value : 0.0;
}

/// Reads one item after the other into the array, see the header.
template <typename T, typename Reader>
int ReadItems(const char* text, KArrayTemplate<T>& values, Reader read) {
    if (!text)
        return 0;
    int count = 0;
    // Items the array already has are overwritten from the front, and further ones are appended:
    // "5 6 7" into an array of two replaces both, adds 7 and returns 3. With fewer items than the
    // array has, the rest keep their values. The reader must move the cursor, or the loop would
    // not end.
    for (text = SkipSpace(text); *text; ++count) {
        const T value = read(text);
        if (count < values.GetCount())
            values.GetArray()[count] = value;
        else if (values.Add(value) < 0)
            break;
    }
    return count;
}

/// Reads vectors and passes over the numbers of each that they have no place for.
template <typename Vector, int Size> auto MakeVectorReader(int stride) {
    // With two numbers wanted and a stride of 3, "1 2 9 3 4 9" gives (1, 2) and (3, 4). A stride
    // below Size has no effect, and numbers missing at the end of the text read as 0.
    return [stride](const char*& cursor) {
        double numbers[Size];
        for (double& number : numbers)
            number = ReadFloat(cursor);
        for (int i = Size; i < stride && *cursor; ++i)
            cursor = SkipToken(cursor);
        if constexpr (Size == 2)
            return Vector(numbers[0], numbers[1]);
        else
            return Vector(numbers[0], numbers[1], numbers[2], 0.0);
    };
}

KOzaColor ReadRGB(const char*& cursor) {
    // Red and green are read in statements of their own because C++ does not fix the order in
    // which arguments are evaluated.
    const double red = ReadFloat(cursor);
    const double green = ReadFloat(cursor);
    return KOzaColor(red, green, ReadFloat(cursor), 1.0);
}

KOzaColor ReadRGBA(const char*& cursor) {
    KOzaColor color = ReadRGB(cursor);
    color.mAlpha = std::clamp(ReadFloat(cursor), 0.0, 1.0);
    return color;
}

KOzaXMatrix ReadMatrix(const char*& cursor) {
    KOzaXMatrix matrix;
    strtomatrix(cursor, matrix);
    return matrix;
}

int GetAccessorNumber(xmlNode* source, const char* name, int missing) {
    // A missing accessor and a missing attribute both lead to the default.
    const KString text = DAE_GetProperty(getSourceAccessor(source), name);
    return text.IsEmpty() ? missing : kTextToInt(text);
}

/// Makes the array as long as the accessor says, then reads the text of the source's array of that type.
template <typename T, typename Reader>
int ImportItems(xmlNode* source, const char* type, KArrayTemplate<T>& values, Reader read) {
    if (!source)
        return 0;
    const DAE_Content text(getSourceArray(source, type));
    // An item takes at least one character, so the text's length bounds the count that the
    // document claims. A count of 1000000 over "1 2 3" makes room for 5 items, not a million.
    const auto most = static_cast<int>(std::min<std::size_t>(std::strlen(text), INT_MAX));
    values.SetCount(std::clamp(GetAccessorNumber(source, "count", 0), 0, most));
    return ReadItems(text, values, read);
}

} // namespace

int strtoint(const char** cursor) {
    const char* c = *cursor;
    if (!c)
        return 0;
    const auto isEnd = [](char character) {
        return character == ' ' || character == '\t' || character == '\n';
    };

    // Nearly all are plain digits with something behind them.
    std::uint32_t plain = 0;
    // This short way needs a digit at once and a blank behind the last one. A sign, a leading
    // blank or the end of the text leads to the loop below, which begins again at the same place.
    // The sum is unsigned, so too many digits wrap around instead of overflowing an int.
    const char* end = c;
    while (IsDigit(*end))
        plain = plain * 10 + (*end++ - '0');
    if (end != c && isEnd(*end)) {
        while (isEnd(*end))
            ++end;
        *cursor = end;
        return static_cast<int>(plain);
    }

    std::uint32_t value = 0;
    bool isNegative = false;
    // Other characters are passed over, even between digits, until a blank follows something that
    // counted: "a1b2" gives 12. Each '-' turns the sign around.
    for (bool isSeen = false; *c && !(isSeen && isEnd(*c)); ++c) {
        if (IsDigit(*c))
            value = value * 10 + (*c - '0');
        else if (*c == '-')
            isNegative = !isNegative;
        else
            continue;
        isSeen = true;
    }
    while (isEnd(*c))
        ++c;
    *cursor = c;
    return static_cast<int>(isNegative ? -value : value);
}

// At the end of the text this gives 0 and leaves the cursor there, so a short text fills the
// remaining fields with zeros.
double strtodouble(const char** cursor) { return *cursor && **cursor ? ReadFloat(*cursor) : 0.0; }

KString strtostring(const char** cursor) {
    const char* begin = SkipSpace(*cursor);
    const char* end = begin;
    while (*end && !IsSpace(*end))
        ++end;
    *cursor = SkipSpace(end);
    return KString(begin, static_cast<int>(end - begin));
}

void strtomatrix(const char*& cursor, KOzaXMatrix& matrix) {
    double* elements = matrix;
    // Consecutive numbers of the text go to elements 0, 4, 8 and 12, so the text's rows become the
    // columns of the array. matrixToString runs through the matrix in the same order and must stay
    // in step with this.
    for (int column = 0; column < 4; ++column)
        for (int row = 0; row < 4; ++row)
            elements[row * 4 + column] = strtodouble(&cursor);
}

KString matrixToString(const KOzaXMatrix& matrix) {
    KString text;
    for (int column = 0; column < 4; ++column)
        for (int row = 0; row < 4; ++row) {
            text += KNumberText::Fixed(matrix.Get(row, column));
            text += column == 3 && row == 3 ? "\n" : " ";
        }
    return text;
}

KOzaColor strtocolor(const char* text) {
    KOzaColor color;
    if (!text || !*text)
        return color;
    // Written to the fields directly, values above 1 stay as they are.
    color.mRed = strtodouble(&text);
    color.mGreen = strtodouble(&text);
    color.mBlue = strtodouble(&text);
    // Without a fourth number, alpha keeps the value that a new KOzaColor has.
    if (*text)
        color.mAlpha = strtodouble(&text);
    return color;
}

int strtoints(const char* text, KArrayTemplate<int>& values) {
    return ReadItems(text, values, [](const char*& cursor) { return strtoint(&cursor); });
}

int strtodoubles(const char* text, KArrayTemplate<double>& values) {
    return ReadItems(text, values, ReadFloat);
}

int strtovectors(const char* text, KArrayTemplate<KOzaVector2>& values) {
    return ReadItems(text, values, MakeVectorReader<KOzaVector2, 2>(2));
}

int strtovectors(const char* text, KArrayTemplate<KOzaVector4>& values) {
    return ReadItems(text, values, MakeVectorReader<KOzaVector4, 3>(3));
}

int strtorgbs(const char* text, KArrayTemplate<KOzaColor>& values) {
    return ReadItems(text, values, ReadRGB);
}

int strtorgbas(const char* text, KArrayTemplate<KOzaColor>& values) {
    return ReadItems(text, values, ReadRGBA);
}

int strtostrings(const char* text, KArrayTemplate<KString*>& values) {
    return ReadItems(text, values, [](const char*& cursor) { return new KString(strtostring(&cursor)); });
}

void strtomatrices(const char* text, KArrayTemplate<KOzaXMatrix>& values) {
    // ReadItems would overwrite matrices already in the target, so a separate array takes the new
    // ones and is then appended.
    KArrayTemplate<KOzaXMatrix> matrices;
    ReadItems(text, matrices, ReadMatrix);
    values.AddArray(matrices);
}

void ImportSource(xmlNode* source, KArrayTemplate<double>& values) {
    ImportItems(source, "float", values, ReadFloat);
}

void ImportTimes(xmlNode* source, KArrayTemplate<double>& seconds) {
    ImportItems(source, "float", seconds, ReadSeconds);
}

void ImportSource(xmlNode* source, KArrayTemplate<KOzaVector2>& values) {
    // Without a stride the vectors are taken to stand close together, two numbers each.
    const int stride = GetAccessorNumber(source, "stride", 2);
    ImportItems(source, "float", values, MakeVectorReader<KOzaVector2, 2>(stride));
}

void ImportSource(xmlNode* source, KArrayTemplate<KOzaVector4>& values) {
    const int stride = GetAccessorNumber(source, "stride", 3);
    ImportItems(source, "float", values, MakeVectorReader<KOzaVector4, 3>(stride));
}

void ImportSource(xmlNode* source, KArrayTemplate<KString*>& values) {
    if (!source)
        return;
    const auto read = [](const char*& cursor) { return new KString(strtostring(&cursor)); };
    // The accessor may have promised more names than the text holds; slots that got no string are
    // cut off here.
    values.SetCount(ImportItems(source, "name", values, read));
}

void ImportSource(xmlNode* source, KArrayTemplate<KOzaColor>& values) {
    const int stride = GetAccessorNumber(source, "stride", 4);
    // Any other stride leaves the array as it was.
    if (stride == 4)
        ImportItems(source, "float", values, ReadRGBA);
    else if (stride == 3)
        ImportItems(source, "float", values, ReadRGB);
}

void ImportSource(xmlNode* source, KArrayTemplate<KOzaXMatrix>& values) {
    // Here the accessor's count plays no part, and the matrices are appended. The temporary
    // DAE_Content lives until the call is over, so the text stays valid while it is read.
    if (source)
        strtomatrices(DAE_Content(getSourceArray(source, "float")), values);
}

} // namespace ozaplugins_200602
