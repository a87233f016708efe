/*
 * Checks the text class against std::string, with lengths on both sides of the point where a text
 * moves from the object into a block of its own. Two helpers carry most checks: one compares
 * length, characters and the ending zero of a valid text, the other expects the invalid state,
 * which reads as empty but fails IsOK. Failures put a text into that state, appending does not
 * lift it, and assigning a text or calling Empty does. Handlers that refuse memory are replaced
 * again before results are checked, as they apply to the whole process.
 */
#include "kbaselib/kstring.h"

#include <gtest/gtest.h>

#include <climits>
#include <cstdlib>
#include <string>
#include <utility>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

std::string MakeText(int length) {
    std::string text;
    // The letters repeat every 26 places, so a copy that is shifted or cut differs from what is
    // expected.
    for (int i = 0; i < length; ++i)
        text += static_cast<char>('a' + i % 26);
    return text;
}

void ExpectText(const KString& actual, const std::string& expected) {
    EXPECT_TRUE(actual.IsOK());
    EXPECT_EQ(actual.GetLen(), static_cast<int>(expected.size()));
    // One character more than the length is read, to include the ending zero. Building both
    // strings with a count keeps zeros inside the text in the comparison.
    EXPECT_EQ(std::string(actual.ToChars(), actual.GetLen() + 1),
              std::string(expected.c_str(), expected.size() + 1));
}

void ExpectInvalid(const KString& actual) {
    EXPECT_FALSE(actual.IsOK());
    EXPECT_TRUE(actual.IsEmpty());
    EXPECT_EQ(actual, "");
}

// Usable by other global objects, whichever file is started first.
constinit KString gGlobalString;

} // namespace

// Texts move between the object and a block as their length changes, and may be made of themselves.
TEST(KString, EqualsAPlainStringAtEveryLength) {
    // Up to 62 characters fit into the object, 63 need a block. All pairs of lengths cover the
    // moves in both directions.
    const int lengths[] = {0, 1, 62, 63, 64, 5000};
    for (int first : lengths)
        for (int second : lengths) {
            SCOPED_TRACE(testing::Message() << first << " then " << second);
            const std::string a = MakeText(first);
            const std::string b = MakeText(second);
            KString text(a.c_str());
            ExpectText(text, a);
            ExpectText(text + b.c_str(), a + b);
            ExpectText(KString(text) += KString(b.c_str()), a + b);
            ExpectText(text + 'x', a + 'x');
            ExpectText(text = b.c_str(), b);
            // From here the text is built from itself: b, then b + b, then a third b taken from
            // its own second half. The source lies in the buffer being extended, so it must not be
            // released before it is copied.
            ExpectText(text += text, b + b);
            ExpectText(text.Append(text.ToChars() + second), b + b + b);
            // Assigns a tail of the text to itself. With 63 characters in b, 189 - 31 = 158
            // remain.
            ExpectText(text = text.ToChars() + second / 2, (b + b + b).substr(second / 2));
            ExpectText(text = text, (b + b + b).substr(second / 2));

            KString moved(std::move(text));
            ExpectText(moved, (b + b + b).substr(second / 2));
            ExpectText(text = std::move(moved), (b + b + b).substr(second / 2));

            char* block;
            // The caller receives the block and must delete it. It is null when the text was
            // inside the object, here for lengths 0 and 1. The text is empty and valid afterwards.
            text.FreeBuffer(block);
            EXPECT_EQ(block != nullptr, 3 * second - second / 2 > 62);
            ExpectText(text, "");
            OzaSdkDeleteArray(block);
        }
    ExpectText(gGlobalString, "");
}

TEST(KString, KeepsNulBytesOfCountedTexts) {
    const KString text("a\0b", 3);
    ExpectText(text + text, std::string("a\0ba\0b", 6));
    ExpectText(text.Right(2), std::string("\0b", 2));
    ExpectText(KString('\0', 2), std::string(2, '\0'));
    // Comparing with a plain C string ends at the first zero, so the text equals "a" in spite of
    // its length of 3.
    EXPECT_EQ(text, "a");
}

TEST(KString, FailuresMakeItInvalidUntilTextIsAssigned) {
    // A typed pointer, so that the overloads for texts are chosen.
    const char* null = nullptr;
    const KString valid("abc");
    const KString invalid(null);
    ExpectInvalid(invalid);
    ExpectInvalid(KString("abc", -1));
    ExpectInvalid(KString(invalid));
    // One invalid operand, on either side, makes the sum invalid.
    ExpectInvalid(valid + invalid);
    ExpectInvalid(invalid + valid);
    ExpectInvalid(valid + null);
    ExpectInvalid(KString(valid) += invalid);
    ExpectInvalid(KString(valid).Append(null));
    // Appending 0 characters with AppendN counts as a failure, unlike adding an empty text.
    ExpectInvalid(KString(valid).AppendN("x", 0));
    ExpectInvalid(KString(valid).Copy(-1, "x"));
    // Appending does not revive an invalid text; the assignment further down does.
    ExpectInvalid(KString(invalid) += "abc");
    ExpectInvalid(invalid.Upper());
    ExpectInvalid(invalid.Reverse());
    ExpectInvalid(invalid.Left(0));
    ExpectInvalid(invalid.Pad(KString::ePadLeading, 3, ' '));
    ExpectInvalid(invalid.UnPad(KString::ePadBothEnds));
    // The line end conversions are the exception and turn an invalid text into a valid, empty one.
    ExpectText(invalid.ConvertToUnix(), "");
    ExpectText(invalid.ConvertToWindows(), "");
    EXPECT_EQ(invalid.GetTokenCount(" "), 0);

    KString revived(invalid);
    ExpectText(revived = "", "");
    revived.Invalidate();
    ExpectText(revived.Empty(), "");

    // "abc" and the 60 letters each fit into their objects and need no memory. Their sum of 63 is
    // one too many, so the append fails.
    SetMallocHandler([](std::size_t) -> void* { return nullptr; });
    KString starved("abc");
    starved += KString('x', 60);
    const bool createdNothing = KString::Create() == nullptr;
    SetMallocHandler(std::malloc);
    ExpectInvalid(starved);
    EXPECT_TRUE(createdNothing);
}

TEST(KString, TurnsNumbersIntoText) {
    ExpectText(KString(-7), "-7");
    // The smallest int has no positive counterpart, so negating it as an int would overflow.
    ExpectText(KString(INT_MIN), "-2147483648");
    ExpectText(KString(0.1f), "0.100000");
    ExpectText(KString(-0.25), "-0.250000");
    ExpectText(KString(1e20), "100000000000000000000.000000");
    // No exponent is used: 301 digits, the point and 6 decimals make 308 characters.
    EXPECT_EQ(KString(1e300).GetLen(), 308);
    KString text("n");
    text += 5;
    text += 1.5f;
    ExpectText(text + 3, "n51.5000003");
}

TEST(KString, Searches) {
    const KString text("abcabc");
    EXPECT_EQ(text.Find('c'), 2);
    EXPECT_EQ(text.Find('c', 3), 5);
    EXPECT_EQ(text.Find('c', 100), -1);
    EXPECT_EQ(text.Find('a', -5), 0);
    // The ending zero can be found too, at the position equal to the length.
    EXPECT_EQ(text.Find('\0'), 6);
    EXPECT_EQ(text.ReverseFind('a'), 3);
    EXPECT_EQ(text.ReverseFind('x'), -1);
    EXPECT_EQ(text.Find("bc", 2), 4);
    EXPECT_EQ(text.Find("", 4), 4);
    // A null text is reported at 0 whatever the start. The cast selects the overload for texts.
    EXPECT_EQ(text.Find(static_cast<const char*>(nullptr), 3), 0);
    // The earliest position counts, not the order of the letters asked for: 'b' at 4 comes before
    // 'c' at 5.
    EXPECT_EQ(text.FindOneOf("xcb", 3), 4);
    EXPECT_EQ(text.FindOneOf(nullptr), -1);

    EXPECT_EQ(text[1], 'b');
    EXPECT_EQ(text[6], '\0');
    KString changed(text);
    changed[0] = 'A';
    // Writes outside the text have no effect on it, and the ending zero stays.
    changed[6] = changed[-1] = 'x';
    EXPECT_EQ(changed[6], '\0');
    ExpectText(changed, "Abcabc");
}

TEST(KString, ReplacesTheFirstOccurrence) {
    KString text("abcb");
    EXPECT_TRUE(text.FindAndReplace("b", "XYZ"));
    ExpectText(text, "aXYZcb");
    // The search starts at 2 and finds the 'b' at 5, which is replaced by nothing.
    EXPECT_TRUE(text.FindAndReplace("b", "", 2));
    ExpectText(text, "aXYZc");
    EXPECT_FALSE(text.FindAndReplace("b", "x"));
    EXPECT_FALSE(text.FindAndReplace(nullptr, "x"));

    const std::string path = MakeText(10000);
    text = ("$" + path).c_str();
    EXPECT_TRUE(text.FindAndReplace("$", path.c_str()));
    ExpectText(text, path + path);

    text = (std::string(4096, 'a') + "b").c_str();
    // A match must begin within the first 4096 characters. The "b" is at 4096 and is not found,
    // while "ab" begins at 4095.
    EXPECT_FALSE(text.FindAndReplace("b", "x"));
    EXPECT_TRUE(text.FindAndReplace("ab", "x"));
}

TEST(KString, SplitsTokens) {
    const KString text("  a, b ,,c  ");
    // Separators in a row count as one, so ",," yields no empty token. Without separators the
    // whole text is one token.
    EXPECT_EQ(text.GetTokenCount(" ,"), 3);
    EXPECT_EQ(text.GetTokenCount(nullptr), 1);
    EXPECT_EQ(text.GetTokenCount("abc, "), 0);
    ExpectText(text.GetToken(0, " ,"), "a");
    ExpectText(text.GetToken(1, " ,"), "b");
    ExpectText(text.GetToken(2, " ,"), "c");
    // A token that does not exist is a valid empty text, not a failure.
    ExpectText(text.GetToken(3, " ,"), "");
    ExpectText(text.GetToken(-1, " ,"), "");
}

TEST(KString, Compares) {
    const KString text("Node_b");
    EXPECT_TRUE(text == "Node_b" && "Node_b" == text && text != "Node");
    EXPECT_TRUE(text < "Node_c" && text > KString("Node") && "Node" <= text && text >= text);
    // Null sorts before this text.
    EXPECT_GT(text.Compare(nullptr), 0);
    EXPECT_EQ(text.CompareNoCase("nODE_B"), 0);
    // '_' lies behind the upper-case letters, but before the lower-case ones, which count.
    EXPECT_LT(text.CompareNoCase("nodeab"), 0);
    EXPECT_LT(text.CompareNoCase("node_b1"), 0);
}

TEST(KString, DerivesOtherTexts) {
    const KString text("abcdef");
    ExpectText(text.Mid(2, 3), "cde");
    // The start plus this count would overflow an int, so the count has to be limited by what is
    // left.
    ExpectText(text.Mid(4, INT_MAX), "ef");
    ExpectText(text.Mid(6), "");
    // Position 6 is the end and gives an empty text; one further is an error. Counts that are too
    // large are cut to the length, but negative ones are errors.
    ExpectInvalid(text.Mid(7));
    ExpectInvalid(text.Mid(-1, 2));
    ExpectText(text.Left(100), "abcdef");
    ExpectInvalid(text.Left(-1));
    ExpectText(text.Right(2), "ef");
    ExpectText(text.Right(10), "abcdef");
    ExpectInvalid(text.Right(-1));
    // Only ASCII letters change, so the byte E4 stays as it is.
    ExpectText(KString("aB1\xE4").Upper(), "AB1\xE4");
    ExpectText(KString("aB1").Lower(), "ab1");
    ExpectText(text.Reverse(), "fedcba");

    // Of the 5 characters to add, 2 go in front and the odd one joins those behind.
    ExpectText(KString("ab").Pad(KString::ePadBothEnds, 7, '*'), "**ab***");
    ExpectText(KString("ab").Pad(KString::ePadLeading, 4, '*'), "**ab");
    ExpectText(KString("ab").Pad(KString::ePadTrailing, 4, '*'), "ab**");
    // A width below the length cuts the text.
    ExpectText(KString("ab").Pad(KString::ePadLeading, 1, '*'), "a");
    ExpectText(KString(" \ta\n ").UnPad(KString::ePadBothEnds), "a");
    ExpectText(KString(" a ").UnPad(KString::ePadTrailing), " a");
    ExpectText(KString(" a ").UnPad(KString::ePadLeading), "a ");
    ExpectText(KString("  ").UnPad(KString::ePadBothEnds), "");
}

TEST(KString, ConvertsLineEnds) {
    // Just the pair of \r and \n becomes \n. Of "\r\r\n" the first \r stays, as does the one at
    // the end.
    ExpectText(KString("a\r\nb\r\r\n\r").ConvertToUnix(), "a\nb\r\n\r");
    // An \n that already follows an \r is not given a second one.
    ExpectText(KString("\na\nb\r\n\n").ConvertToWindows(), "\r\na\r\nb\r\n\r\n");

    char text[8];
    // The characters of two and three bytes each become one '?'. The last letter is written as
    // \x62 because a plain b would be read as part of the hex number before it.
    UTF8_to_ANSI("a\xC3\xA4\xE2\x82\xAC\x62", text, sizeof text, '?');
    EXPECT_STREQ(text, "a??b");
    // A size of 2 leaves room for one character and the ending zero.
    UTF8_to_ANSI("a\xC3\xA4", text, 2, '?');
    EXPECT_STREQ(text, "a");
}

TEST(KString, LivesOnTheHeap) {
    KString* text = KString::Create(nullptr);
    // Passing an existing object returns it instead of making a new one.
    EXPECT_EQ(KString::Create(text), text);
    EXPECT_EQ(KString::StringOrEmpty(text), text);
    ExpectText(*KString::StringOrEmpty(nullptr), "");
    *text = "abc";
    EXPECT_EQ(KString::DestroyIfEmpty(text), text);
    text->Empty();
    // Returns null once the object is destroyed, so the pointer must not be used after this line.
    EXPECT_EQ(KString::DestroyIfEmpty(text), nullptr);
    EXPECT_EQ(KString::DestroyIfEmpty(nullptr), nullptr);
}
