/*
 * Tests a list of strings that joins into one text with ~ and splits again, each string carrying a
 * numeric reference. GetText joins a list for the comparisons, and the cases pin the counts,
 * indexes and null results at the edges.
 */
#include "kbaselib/kstringlist.h"

#include <gtest/gtest.h>

using namespace ozaplugins_200602_KBaselib;

namespace {

KString GetText(const KStringList& list) {
    KString text;
    list.GetText(text);
    return text;
}

TEST(KStringListTest, BecomesOneTextAndComesBack) {
    const struct {
        const char* Text;
        int Count;
        const char* Back;
    } cases[] = {
        {"", 0, ""},     {"a", 1, "a"},  {"a~b", 2, "a~b"}, {"a~~b", 3, "a~~b"},
        {"~a", 2, "~a"}, {"a~", 1, "a"}, {"~", 1, ""},      {"~~", 2, "~"},
    };
    for (const auto& item : cases) {
        KStringList list;
        list.Add("old");
        // SetText replaces the old content and returns the index of the last item, or 0 for an
        // empty list. A trailing ~ ends an item without opening another, so "a~" holds one item
        // and "~~" two empty ones.
        EXPECT_EQ(list.SetText(item.Text), item.Count ? item.Count - 1 : 0) << item.Text;
        EXPECT_EQ(list.GetCount(), item.Count) << item.Text;
        EXPECT_STREQ(GetText(list), item.Back) << item.Text;
    }

    KStringList list;
    list.SetText("b~c");
    KString text("a ");
    list.GetText(text);
    EXPECT_STREQ(text, "a b~c");
}

TEST(KStringListTest, MayBeFilledFromItself) {
    KStringList list;
    list.Add("x", 1);
    list.Add("a~b", 2);
    const KStringList& self = list;
    list = self;
    ASSERT_EQ(list.GetCount(), 2);

    // The argument comes from the list being replaced, so it must be read before the old items go.
    // The count stays 2 either way, and only the text shows that "a~b" was split.
    list.SetText(list.GetStringAt(1));
    EXPECT_STREQ(GetText(list), "a~b");
    EXPECT_EQ(list.GetCount(), 2);
}

TEST(KStringListTest, KeepsReferencesWithTheirTexts) {
    KStringList list;
    EXPECT_EQ(list.Add("Cube", 1), 0);
    // An index past the end appends.
    EXPECT_EQ(list.InsertAt(99, "arrow", 2), 1);
    EXPECT_EQ(list.InsertAt(0, "Ball", 3), 0);
    EXPECT_EQ(list.FindIndex("cube"), -1);
    EXPECT_EQ(list.FindIndex(std::uintptr_t(2)), 2);
    EXPECT_EQ(list.FindReference("Ball"), 3u);
    EXPECT_EQ(list.FindReference("none"), 0u);

    list.Sort();
    // Order ignores case; by character codes arrow would come last.
    EXPECT_STREQ(GetText(list), "arrow~Ball~Cube");
    ASSERT_NE(list.FindEqual("CUBE"), nullptr);
    EXPECT_EQ(list.FindEqual("CUBE")->Reference, 1u);
    EXPECT_EQ(list.FindEqual("Cub"), nullptr);
    EXPECT_EQ(list.FindCaseSensitive("CUBE"), nullptr);

    KStringList copy(list);
    list.Clear();
    EXPECT_EQ(copy.GetReferenceAt(0), 2u);
    EXPECT_TRUE(copy.Remove("Ball"));
    EXPECT_FALSE(copy.Remove("Ball"));
    copy.RemoveAt(7);
    copy.RemoveLast();
    EXPECT_STREQ(GetText(copy), "arrow");
    EXPECT_EQ(copy.GetStringAt(1), nullptr);
    EXPECT_FALSE(copy.SetStringAt(1, "b"));
}

} // namespace
