/*
 * Checks how names are kept, split, numbered and made unique. KName holds a first and a current
 * name with a namespace; a renaming strategy numbers repeated names; the list gives each object a
 * name unlike all others, ignoring case, and keeps it in a numbered slot until it is removed. A
 * plain search that tries all numbers serves as the measure for the list under long random
 * sequences.
 */
#include "kbaselib/kname.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <iterator>
#include <random>
#include <set>
#include <string>
#include <vector>

using namespace ozaplugins_200602_KBaselib;

namespace {

TEST(KNameTest, KeepsTheFirstNameAndItsOwnNamespace) {
    KName name("a");
    name.SetNameSpace("rig");
    name.SetCurrentName("b");
    EXPECT_STREQ(name.GetInitialName(), "a");
    EXPECT_TRUE(name.IsRenamed());

    // A copy takes over the names but starts without a namespace, and an assignment leaves the
    // target's own namespace in place.
    KName copy(name);
    EXPECT_STREQ(copy.GetCurrentName(), "b");
    EXPECT_TRUE(copy.GetNameSpace().IsEmpty());
    copy.SetNameSpace("own");
    copy = name;
    EXPECT_STREQ(copy.GetNameSpace(), "own");

    // Setting the first name also resets the current one, so the name no longer counts as renamed.
    copy.SetInitialName("c");
    EXPECT_STREQ(copy.GetCurrentName(), "c");
    EXPECT_FALSE(copy.IsRenamed());
}

TEST(KNameTest, SplitsTheNamespaceFromWithin) {
    // The innermost part comes first. Each separator ends a part even if nothing follows or
    // precedes it, so "a::b" has an empty middle; only an empty namespace has no parts.
    const struct {
        const char* NameSpace;
        std::vector<std::string> Parts;
    } cases[] = {
        {"", {}}, {"abc", {"abc"}}, {"a:b:c", {"c", "b", "a"}}, {"a::b", {"b", "", "a"}}, {"a:", {"", "a"}},
    };
    for (const auto& item : cases) {
        KName name;
        name.SetNameSpace(item.NameSpace);
        KArrayTemplate<KString*> parts = name.GetNameSpaceArray(':');
        // The texts are copied because the array holds pointers that the caller has to delete,
        // which happens after the comparison.
        const std::vector<std::string> found = [&parts] {
            std::vector<std::string> texts;
            for (const KString* part : parts)
                texts.emplace_back(part->ToChars());
            return texts;
        }();
        EXPECT_EQ(found, item.Parts) << item.NameSpace;
        DeleteAndClear(parts);
    }
}

TEST(KNumberRenamingStrategyTest, NumbersRepetitions) {
    KNumberRenamingStrategy strategy;
    const auto rename = [&strategy](const char* text) {
        KName name(text);
        const bool renamed = strategy.Rename(name);
        EXPECT_EQ(renamed, name.IsRenamed());
        return std::string(name.GetCurrentName());
    };
    EXPECT_EQ(rename("Cube"), "Cube");
    EXPECT_EQ(rename("Cube"), "Cube1");
    EXPECT_EQ(rename("Cube"), "Cube2");
    // Case matters to this strategy, unlike to the list below. It also counts only the names it
    // was given: "Cube1" stays although an earlier "Cube" was renamed to it.
    EXPECT_EQ(rename("cube"), "cube");
    EXPECT_EQ(rename("Cube1"), "Cube1");

    // A clone starts with no counts, so its first "Cube" keeps its name. It belongs to the caller.
    KRenamingStrategy* clone = strategy.Clone();
    KName name("Cube");
    EXPECT_FALSE(clone->Rename(name));
    delete clone;

    strategy.Clear();
    EXPECT_EQ(rename("Cube"), "Cube");
}

TEST(KUniqueNameObjectListTest, GivesEachObjectANameOfItsOwn) {
    // A taken name counts up from its trailing number, or gets a space and a number if it has
    // none. Leading zeros are lost: "x007" leads to "x8". A number that can't be raised within an
    // int counts as text, so " 1" follows it. The digit of ".mp3" belongs to the name, but only in
    // lower case: "clip.MP3" becomes "clip.MP4", and in "clip.mp34" just the 4 is raised.
    const struct {
        std::vector<const char*> Added;
        const char* Last;
    } cases[] = {
        {{"Joint", "joint"}, "joint 1"},
        {{"Joint", "Joint", "JOINT"}, "JOINT 2"},
        {{"Joint 1", "Joint", "Joint"}, "Joint 2"},
        {{"Joint1", "Joint1"}, "Joint2"},
        {{"Joint1", "Joint1", "Joint3", "Joint1"}, "Joint4"},
        {{"  Joint  "}, "Joint"},
        {{"   "}, "Default"},
        {{"   ", "Default"}, "Default 1"},
        {{"123", "123"}, "124"},
        {{"x007", "x007"}, "x8"},
        {{"x2147483647", "x2147483647"}, "x2147483647 1"},
        {{"clip.mp3", "clip.mp3"}, "clip.mp3 1"},
        {{"clip.mp3", "clip.mp3", "clip.MP3"}, "clip.MP4"},
        {{"clip.mp34", "clip.mp34"}, "clip.mp35"},
        {{"a1", "a1"}, "a2"},
    };
    for (const auto& item : cases) {
        KUniqueNameObjectList list(8, 64);
        const char* name = nullptr;
        for (const char* added : item.Added)
            name = list.AddObject(added, nullptr);
        EXPECT_STREQ(name, item.Last);
    }

    KUniqueNameObjectList list(8, 64);
    // An empty name is refused, while one of blanks becomes "Default" above.
    EXPECT_EQ(list.AddObject("", &list), nullptr);
    const std::string longName(5000, 'n');
    list.AddObject(longName.c_str(), &list);
    EXPECT_EQ(list.AddObject(longName.c_str(), &list), longName + " 1");
}

/// The name that an object has to get, found by trying all numbers.
std::string FindPlainName(const std::set<std::string>& taken, const std::string& name) {
    // The set must hold names in lower case, since only the text looked up is converted here.
    const auto isTaken = [&taken](std::string text) {
        std::transform(text.begin(), text.end(), text.begin(), [](char c) { return std::tolower(c); });
        return taken.count(text) > 0;
    };
    if (!isTaken(name))
        return name;
    // For a name of digits only, nothing is found and npos + 1 wraps to 0, so the whole name is
    // the number.
    std::size_t start = name.find_last_not_of("0123456789") + 1;
    // The first digit after ".mp" moves to the stem. For "clip.mp35" the stem is "clip.mp3" and
    // the number 5; for "clip.mp3" no digit is left, so a space and 1 follow.
    if (start < name.size() && start >= 3 && name.compare(start - 3, 3, ".mp") == 0)
        ++start;
    const std::string stem = start < name.size() ? name.substr(0, start) : name + " ";
    int number = start < name.size() ? std::stoi(name.substr(start)) : 0;
    while (isTaken(stem + std::to_string(++number)))
        ;
    return stem + std::to_string(number);
}

TEST(KUniqueNameObjectListTest, GivesTheLowestFreeNumberAfterAnySequence) {
    const char* const given[] = {"Joint", "joint",    "Joint 3",  "joint 007", "x8",   "x08",    "x",
                                 "7",     "clip.mp3", "clip.MP3", "clip.mp35", "clip", "clip.mp"};
    std::mt19937 random(11);
    KUniqueNameObjectList list(8, 64);
    std::vector<std::string> names;
    std::set<std::string> taken;
    const auto fold = [](std::string text) {
        std::transform(text.begin(), text.end(), text.begin(), [](char c) { return std::tolower(c); });
        return text;
    };
    for (int step = 0; step < 6000; ++step) {
        // The list fills up and empties in turn.
        if (names.empty() || random() % 10 < (step / 500 % 2 ? 3 : 7)) {
            // Adding has a chance of 7 in 10 for 500 steps, then of 3 in 10 for the next 500. The
            // few given names collide often, with differing case and leading zeros.
            const std::string name = given[random() % std::size(given)];
            const std::string expected = FindPlainName(taken, name);
            names.emplace_back(list.AddObject(name.c_str(), &list));
            ASSERT_EQ(names.back(), expected) << "step " << step;
            taken.insert(fold(expected));
        } else {
            // Moving a random name to the back lets pop_back drop it, and opens gaps in the
            // numbers that the next names have to fill.
            std::swap(names[random() % names.size()], names.back());
            ASSERT_GE(list.RemoveObject(names.back().c_str(), nullptr), 0);
            taken.erase(fold(names.back()));
            names.pop_back();
        }
    }
}

TEST(KUniqueNameObjectListTest, ReusesTheLowestFreeSlot) {
    int objects[4];
    KUniqueNameObjectList list(10, 64);
    for (int i = 0; i < 4; ++i)
        list.AddObject("Joint", &objects[i]);
    EXPECT_EQ(list.GetObjectByName("JOINT 2"), &objects[2]);

    // The result is the number of slots, free ones included. It stays 4 while "Joint 3" holds the
    // last slot, and -1 means that there was no such name.
    EXPECT_EQ(list.RemoveObject("Joint 2", nullptr), 4);
    EXPECT_EQ(list.RemoveObject("Joint 1", nullptr), 4);
    EXPECT_EQ(list.RemoveObject("Joint 1", nullptr), -1);
    EXPECT_STREQ(list.GetObjectNameByIndex(1), "Empty Space");
    EXPECT_EQ(list.GetObjectNameByIndex(4), nullptr);
    EXPECT_EQ(list.GetNameByObject(&objects[1]), nullptr);

    // The numbers of removed names are free again.
    EXPECT_STREQ(list.AddObject("Joint", &objects[1]), "Joint 1");
    EXPECT_STREQ(list.GetObjectNameByIndex(1), "Joint 1");
    EXPECT_STREQ(list.GetNameByObject(&objects[1]), "Joint 1");

    // Free slots at the end are given up.
    EXPECT_EQ(list.RemoveObject("Joint 3", nullptr), 2);
    list.AddObject("a", &objects[2]);
    list.AddObject("b", &objects[3]);
    EXPECT_STREQ(list.GetObjectNameByIndex(2), "a");
    EXPECT_STREQ(list.GetObjectNameByIndex(3), "b");
}

TEST(KUniqueNameObjectListTest, KeepsManyEqualNamesApartAndInPlace) {
    constexpr int kCount = 20000;
    KUniqueNameObjectList list(10, 64);
    std::vector<const char*> names;
    for (int i = 0; i < kCount; ++i)
        names.push_back(list.AddObject("Joint", &list));

    // The names first returned are still readable after all others were added.
    const std::set<std::string> unique(names.begin(), names.end());
    EXPECT_EQ(unique.size(), std::size_t(kCount));
    EXPECT_STREQ(names[0], "Joint");
    EXPECT_STREQ(names[kCount - 1], "Joint 19999");

    // Removal goes from the first slot to the last, so free slots pile up in front and can be
    // given up only with the last name.
    for (const char* name : names)
        ASSERT_GE(list.RemoveObject(name, &list), 0);
    EXPECT_EQ(list.GetObjectNameByIndex(0), nullptr);
}

TEST(KUniqueNameObjectListTest, StaysWholeWithoutMemory) {
    const std::string longName(100, 'n');
    KUniqueNameObjectList list(10, 64);
    list.AddObject("a", &list);
    list.AddObject("b", &list);

    // These handlers apply to the whole process. They are put back before anything is checked, so
    // the results are kept in variables until then.
    ozaplugins_200602::SetMallocHandler([](std::size_t) -> void* { return nullptr; });
    ozaplugins_200602::SetReallocHandler([](void*, std::size_t) -> void* { return nullptr; });
    // Removing must work without new memory. "b" still holds slot 1, so two slots remain, and slot
    // 0 is the one that "b 1" takes later.
    const int slotCount = list.RemoveObject("a", &list);
    const char* added = list.AddObject(longName.c_str(), &list);
    ozaplugins_200602::SetMallocHandler(std::malloc);
    ozaplugins_200602::SetReallocHandler(std::realloc);

    EXPECT_EQ(slotCount, 2);
    EXPECT_EQ(added, nullptr);
    EXPECT_EQ(list.GetObjectByName("b"), &list);
    EXPECT_STREQ(list.AddObject("b", &list), "b 1");

    // What failed took no slot.
    EXPECT_STREQ(list.GetObjectNameByIndex(0), "b 1");
    EXPECT_EQ(list.GetObjectNameByIndex(2), nullptr);
}

} // namespace
