/*
 * Compares the library's own number formatting and parsing with the C library, text for text and
 * value for value. Writing is held against snprintf and reading against strtod and strtoll,
 * including where reading stops. Separate cases cover what differs from them or has no
 * counterpart: limits on digits, numbers at the end of names, and conversions that stop at the
 * range of the integer type.
 */
#include "kbaselib/knumbertext.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cfloat>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

using namespace ozaplugins_200602_KBaselib;

TEST(NumberText, WritesWhatPrintfWrites) {
    const double values[] = {0.0,        -0.0,       0.1,
                             1.5,        -0.25,      1e20,
                             1e-7,       2.675,      123456789,
                             999999.95,  5e-324,     DBL_MAX,
                             -DBL_MAX,   1.0 / 3.0,  100.0,
                             1e15,       -1234.5678, 0.00012,
                             1e5,        HUGE_VAL,   -HUGE_VAL,
                             5e-7,       -4e-7,      0.9999995,
                             0.99999951, 1.0000005,  1999999999.9999998,
                             NAN};
    for (double value : values)
        for (int digits : {0, 1, 2, 6, 15, 17, KNumberText::kMaxDigits}) {
            // DBL_MAX alone has 309 digits before the point, to which the sign, the decimals and
            // the final zero are added.
            char text[500];
            std::snprintf(text, sizeof text, "%.*f", digits, value);
            EXPECT_STREQ(KNumberText::Fixed(value, digits), text);
            std::snprintf(text, sizeof text, "%.*e", digits, value);
            EXPECT_STREQ(KNumberText::Scientific(value, digits), text);
            std::snprintf(text, sizeof text, "%.*g", digits, value);
            EXPECT_STREQ(KNumberText::General(value, digits), text);
        }
    // Too many digits are cut to kMaxDigits, with "1." making up the other two characters. A
    // negative count works as 0, and 1.5 then rounds to "2".
    EXPECT_EQ(KNumberText::Fixed(1.0, 1 << 30).GetLen(), 2 + KNumberText::kMaxDigits);
    EXPECT_STREQ(KNumberText::Fixed(1.5, -3), "2");
    EXPECT_STREQ(KNumberText::Integer(INT64_MIN), "-9223372036854775808");
}

TEST(NumberText, ReadsWhatTheCLibraryReads) {
    const char* texts[] = {
        "1.5",       " \t\n-2.5e3x", "+7,8", "+-7",       "-+7",      ".5",    "5.",     ".",      "-",
        "",          "e5",           "1e",   "1e+",       "1e-x",     "1e400", "-1e400", "1e-400", "-1e-400",
        "inf",       "-infinity",    "infx", "0.000e999", "4.9e-324", "1..2",  "1-2",    "abc",    "00012.50",
        "2147483648"};
    for (const char* text : texts) {
        char* end;
        const double expected = std::strtod(text, &end);
        double value;
        // The end pointer shows how much was taken: "1e+" is read as 1 and stops before the "e",
        // and without a number the end is the start of the text.
        EXPECT_EQ(kReadDouble(text, value), end) << text;
        EXPECT_EQ(value, expected) << text;
        // Needed beside the comparison above, because -0.0 equals 0.0; "-1e-400" must keep its
        // sign.
        EXPECT_EQ(std::signbit(value), std::signbit(expected)) << text;

        const long long integer = std::strtoll(text, &end, 10);
        std::int64_t value64;
        int value32;
        EXPECT_EQ(kReadInt64(text, value64), end) << text;
        EXPECT_EQ(value64, integer) << text;
        EXPECT_EQ(kReadInt(text, value32), end) << text;
        // Only the upper limit is applied, as no text in the list lies below INT_MIN; the line
        // after the loop covers that side.
        EXPECT_EQ(value32, std::min<long long>(integer, INT_MAX)) << text;
    }
    EXPECT_EQ(kTextToInt("-99999999999"), INT_MIN);

    // Too large or too small by the number of digits, not by the exponent.
    EXPECT_EQ(kTextToDouble(std::string(400, '9').c_str()), HUGE_VAL);
    EXPECT_EQ(kTextToDouble(("0." + std::string(400, '0') + "1").c_str()), 0.0);
}

TEST(NumberText, FindsTheTrailingNumberOfAName) {
    // Without a usable number the position is the length of the name and the number is 0. INT_MAX
    // itself is refused, so any number found can be raised by one without overflow.
    const struct {
        const char* Name;
        int Position;
        int Number;
    } cases[] = {{"Cube12", 4, 12},
                 {"Cube", 4, 0},
                 {"Cube007", 4, 7},
                 {"12", 0, 12},
                 {"", 0, 0},
                 {"a1b", 3, 0},
                 {"x2147483646", 1, INT_MAX - 1},
                 {"x2147483647", 11, 0},
                 {"x99999999999", 12, 0}};
    for (const auto& c : cases) {
        // Starting from -1 shows whether 0 was really written when there is no number.
        int number = -1;
        EXPECT_EQ(kFindTrailingNumber(c.Name, static_cast<int>(std::strlen(c.Name)), number), c.Position)
            << c.Name;
        EXPECT_EQ(number, c.Number) << c.Name;
    }
}

TEST(NumberText, CutsDoublesToTheNearestInteger) {
    EXPECT_EQ(kDoubleToInteger<int>(-2.9), -2);
    EXPECT_EQ(kDoubleToInteger<int>(1e10), INT_MAX);
    EXPECT_EQ(kDoubleToInteger<int>(-HUGE_VAL), INT_MIN);
    EXPECT_EQ(kDoubleToInteger<int>(std::nan("")), 0);
    // This is 2 to the power of 63, one more than INT64_MAX. The value on the next line is the
    // largest double below it and must pass unchanged.
    EXPECT_EQ(kDoubleToInteger<std::int64_t>(9223372036854775808.0), INT64_MAX);
    EXPECT_EQ(kDoubleToInteger<std::int64_t>(9223372036854774784.0), 9223372036854774784);
    EXPECT_EQ(kDoubleToInteger<unsigned int>(-1.0), 0u);
}
