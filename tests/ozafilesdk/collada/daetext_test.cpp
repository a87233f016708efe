#include "ozafilesdk/collada/daebuilder.h"
#include "ozafilesdk/collada/daetext.h"

#include <gmock/gmock.h>
#include <libxml/parser.h>

namespace ozaplugins_200602 {
namespace {

using testing::ElementsAre;

/// Reads tokens until the text ends.
template <typename T> std::vector<T> ReadAll(T (*read)(const char**), const char* text) {
    std::vector<T> values;
    while (*text)
        values.push_back(read(&text));
    return values;
}

TEST(DaeText, NumbersAreReadInWhateverFormTheyStand) {
    const struct {
        const char* Text;
        std::vector<double> Numbers;
    } kCases[] = {
        {" 1.5 -2 3e2 .25 4.", {1.5, -2, 300, 0.25, 4}},
        {"0.1 1.2345678901", {0.1f, 1.2345678901f}},
        {"1e-2\r\n7 2E+1", {0.01f, 7, 20}},
        {"+5 6 1,2 3 12abc 4 1.2.3", {0, 6, 1, 3, 12, 4, 12.3f}},
        {"INF NaN 1e999 -1e99 0e999 1e-999", {0, 0, 0, 0, 0, 0}},
        {"0.00000000000000000000000000000012345 123456789012345678901234567890.5",
         {1.2345e-31f, 123456789012345678901234567890.5f}},
    };
    for (const auto& [text, numbers] : kCases)
        EXPECT_EQ(ReadAll(strtodouble, text), numbers) << text;

    EXPECT_THAT(ReadAll(strtoint, "  12  7\n-3 --5 1.5 3-4"), ElementsAre(12, 7, -3, 5, 15, -34));
    EXPECT_THAT(ReadAll(strtoint, "4294967297 -2147483648"), ElementsAre(1, INT_MIN));
    EXPECT_THAT(ReadAll(strtostring, "a  joint1\r\n joint2 \n"), ElementsAre("a", "joint1", "joint2"));
}

TEST(DaeText, ValuesFillAnArrayAndGoBeyondIt) {
    KArrayTemplate<KOzaColor> colors;
    colors.SetCount(1);
    EXPECT_EQ(strtorgbs("0.5 0.25 2 0 1 0.5\n", colors), 2);
    ASSERT_EQ(colors.GetCount(), 2);
    EXPECT_EQ(colors[0], KOzaColor(0.5, 0.25, 1, 1));
    EXPECT_EQ(colors[1], KOzaColor(0, 1, 0.5, 1));

    KArrayTemplate<double> numbers;
    EXPECT_EQ(strtodoubles("\n", numbers), 0);
    EXPECT_EQ(strtodoubles(nullptr, numbers), 0);

    EXPECT_EQ(strtocolor("2 0 0").mRed, 2);
    EXPECT_EQ(strtocolor("0.5").mBlue, 0);
    EXPECT_EQ(strtocolor(""), KOzaColor());

    const char* text = "1 0 0 5 0 1 0 6 0 0 1 7 0 0 0 1";
    KOzaXMatrix matrix;
    strtomatrix(text, matrix);
    EXPECT_EQ(matrix.GetT(), KOzaVector4(5, 6, 7, 0));
    EXPECT_STREQ(matrixToString(matrix),
                 "1.000000 0.000000 0.000000 5.000000 0.000000 1.000000 0.000000 6.000000 "
                 "0.000000 0.000000 1.000000 7.000000 0.000000 0.000000 0.000000 1.000000\n");
}

template <typename T> std::vector<T> GetItems(const KArrayTemplate<T>& array) {
    return std::vector<T>(array.begin(), array.end());
}

class DaeSource : public testing::Test {
protected:
    ~DaeSource() override { xmlFreeDoc(mDocument); }

    xmlNode* Parse(const std::string& text) {
        xmlFreeDoc(mDocument);
        mDocument = xmlReadMemory(text.data(), int(text.size()), nullptr, nullptr, 0);
        return xmlDocGetRootElement(mDocument);
    }
    /// A source with the text and accessor attributes.
    xmlNode* MakeSource(const std::string& array, const std::string& text, const std::string& accessor) {
        return Parse("<source><" + array + ">" + text + "</" + array + "><technique_common><accessor " +
                     accessor + "/></technique_common></source>");
    }

    xmlDoc* mDocument = nullptr;
};

TEST_F(DaeSource, VectorsFollowCountAndStride) {
    KArrayTemplate<KOzaVector4> points;
    ImportSource(MakeSource("float_array", "1 2 3 4 5 6", "count='3'"), points);
    EXPECT_THAT(GetItems(points),
                ElementsAre(KOzaVector4(1, 2, 3, 0), KOzaVector4(4, 5, 6, 0), KOzaVector4(0, 0, 0, 0)));

    KArrayTemplate<KOzaVector2> coordinates;
    ImportSource(MakeSource("float_array", "1 2 0 3 4 0", "count='2' stride='3'"), coordinates);
    EXPECT_THAT(GetItems(coordinates), ElementsAre(KOzaVector2(1, 2), KOzaVector2(3, 4)));

    // Neither a count nor a stride that the text can't hold costs memory or time.
    ImportSource(MakeSource("float_array", "1 2", "count='2147483647' stride='2147483647'"), coordinates);
    EXPECT_LT(coordinates.GetCount(), 10);

    KArrayTemplate<KOzaColor> colors;
    ImportSource(MakeSource("float_array", "0 0 0 1 1 1", "count='2' stride='3'"), colors);
    ASSERT_EQ(colors.GetCount(), 2);
    ImportSource(MakeSource("float_array", "0 0", "count='1' stride='2'"), colors);
    EXPECT_EQ(colors.GetCount(), 2);

    KArrayTemplate<double> seconds;
    ImportTimes(MakeSource("float_array", "0.0333333333333 nan", "count='2'"), seconds);
    EXPECT_THAT(GetItems(seconds), ElementsAre(0.0333333333333, 0));
}

TEST_F(DaeSource, NamesAreNeverNull) {
    KArrayTemplate<KString*> names;
    for (const char* array : {"Name_array", "IDREF_array", "array"}) {
        ImportSource(MakeSource(array, " hip\nknee ", "count='4'"), names);
        ASSERT_EQ(names.GetCount(), 2) << array;
        EXPECT_EQ(*names[1], "knee");
        DeleteAndClear(names);
    }
}

TEST_F(DaeSource, WhatIsBuiltReadsBackWithItsMarkupAndForeignLetters) {
    xmlNode* root = Parse("<COLLADA/>");
    KArrayTemplate<KOzaVector4> points;
    points.Add(KOzaVector4(1, 2, 3, 0));
    points.Add(KOzaVector4(4, 5, 6, 0));
    xmlNode* source = DAE_ExportSource14(root, "P", points);
    KStringList names{"X", "Y"};
    KArrayTemplate<double> values;
    for (int i = 0; i < 17; ++i)
        values.Add(i);
    DAE_ExportSource14(root, "V", names, values, false);
    DAE_AddInput14(root, "VERTEX", "P", 0, -1);
    DAE_AddParameter(root, "emission", KOzaColor(1, 0.5, 0, 1));
    DAE_AddElement(root, "author",
                   "A & B <\x01"
                   "B\xE4r>"); // Latin-1
    DAE_AddProperty(DAE_AddElement(root, "author", "B\xC3\xA4r"), "id", "\"&\x02");

    xmlChar* text;
    int size;
    xmlDocDumpFormatMemoryEnc(mDocument, &text, &size, "utf-8", 0);
    const std::string document(reinterpret_cast<char*>(text), size);
    xmlFree(text);
    for (const char* part :
         {"<source id=\"P\"><float_array id=\"P-array\" count=\"6\">\n1.000000 2.000000 3.000000\n"
          "4.000000 5.000000 6.000000\n</float_array><technique_common>"
          "<accessor source=\"#P-array\" count=\"2\" stride=\"3\"><param name=\"X\" type=\"float\"/>",
          " 15.000000\n16.000000\n</float_array><technique profile=\"TAVO\">"
          "<accessor id=\"V-accessor\" source=\"#V-array\" count=\"8\" stride=\"2\"><param name=\"X\" "
          "type=\"float\"/>",
          "<input semantic=\"VERTEX\" offset=\"0\" source=\"#P\"/>",
          "<emission sid=\"emission\"><color>1.000000 0.500000 0.000000 1.000000</color></emission>",
          "<author>A &amp; B &lt;B\xC3\xA4r&gt;</author><author id=\"&quot;&amp;\">B\xC3\xA4r</author>"})
        EXPECT_THAT(document, testing::HasSubstr(part));

    KArrayTemplate<KOzaVector4> read;
    ImportSource(source, read);
    EXPECT_THAT(GetItems(read), ElementsAre(points[0], points[1]));
}

} // namespace
} // namespace ozaplugins_200602
