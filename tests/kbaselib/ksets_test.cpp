/*
 * Checks the sorted sets, which map texts or numbers to values and allow equal keys, and the
 * address map, which has one value per object. The sets are driven with long random sequences
 * beside a plain list that is easy to trust, and each answer must agree. Two rules run through the
 * tests: of equal keys the one added first answers, and a value of 0 cannot be told from a missing
 * key by Get alone. Positions refer to the order the set has at that moment, so sorting comes
 * before comparing them.
 */
#include "kbaselib/ksets.h"

#include "kbaselib/kaddressmap.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <iterator>
#include <random>
#include <string>
#include <utility>
#include <vector>

using namespace ozaplugins_200602_KBaselib;

namespace {

/// The plain way to do what a set does: pairs in the order of adding, searched one by one.
class PlainSet {
public:
    using Pair = std::pair<int, std::uintptr_t>;

    // Returns the first match, so among equal keys the oldest pair is found, read and erased.
    std::vector<Pair>::iterator Find(int key) {
        return std::find_if(Pairs.begin(), Pairs.end(),
                            [key](const Pair& pair) { return pair.first == key; });
    }
    // 0 stands for a missing key, which works because the stored values start at 1.
    std::uintptr_t Get(int key) { return Find(key) == Pairs.end() ? 0 : Find(key)->second; }
    // The sort must be stable: equal keys keep their order of adding, on which Find relies.
    void Sort() {
        std::stable_sort(Pairs.begin(), Pairs.end(), [](auto& a, auto& b) { return a.first < b.first; });
    }

    std::vector<Pair> Pairs;
};

std::uintptr_t MakeNumber(int key) { return static_cast<std::uintptr_t>(key) * 4096; }

// Odd and even keys are spelled in different case, as in "Joint07" and "jOINT42", so a comparison
// with case would sort them apart. Two digits each make the order of the texts that of the
// numbers.
std::string MakeText(int key) {
    return std::string(key % 2 ? "Joint" : "jOINT") + char('0' + key / 10) + char('0' + key % 10);
}

/// Runs random operations on the set and on a plain one, and compares every answer.
template <typename Set, typename MakeKey> void CompareWithPlainSet(MakeKey makeKey) {
    // A fixed seed makes a failure repeatable at the same step.
    std::mt19937 random(7);
    Set set(3);
    PlainSet plain;
    // The step is also the value, so each pair is unique and a wrong choice among equal keys is
    // noticed.
    for (std::uintptr_t step = 1; step <= 30000; ++step) {
        const int key = static_cast<int>(random() % 100);
        const auto setKey = makeKey(key);
        // Of 8 outcomes 3 remove by key, 1 looks up and removes by position, and 4 add. With 100
        // keys, repeated ones are common.
        switch (random() % 8) {
        case 0:
        case 1:
        case 2:
            ASSERT_EQ(set.Remove(setKey.c_str()), plain.Get(key) != 0);
            if (plain.Get(key))
                plain.Pairs.erase(plain.Find(key));
            break;
        case 3: {
            int index;
            ASSERT_EQ(set.Get(setKey.c_str(), &index), plain.Get(key));
            // The index reported by Get is a position in sorted order, so the plain list has to be
            // sorted before it is compared.
            plain.Sort();
            const auto found = plain.Find(key);
            ASSERT_EQ(index, found == plain.Pairs.end() ? -1 : found - plain.Pairs.begin());
            // An empty set is skipped, as the remainder by 0 is undefined.
            if (const int count = set.GetCount()) {
                const int removed = static_cast<int>(random() % count);
                // RemoveFromIndex goes by the current order, so both sides must be sorted to lose
                // the same pair.
                set.Sort();
                set.RemoveFromIndex(removed);
                plain.Pairs.erase(plain.Pairs.begin() + removed);
            }
            break;
        }
        default:
            ASSERT_TRUE(set.Add(setKey.c_str(), step));
            plain.Pairs.emplace_back(key, step);
        }
        // After a removal this finds the next pair with the same key, or nothing.
        ASSERT_EQ(set.Get(setKey.c_str()), plain.Get(key)) << "step " << step;
        ASSERT_EQ(set.GetCount(), static_cast<int>(plain.Pairs.size()));
    }

    plain.Sort();
    for (int i = 0; i < set.GetCount(); ++i)
        ASSERT_EQ(set.GetFromIndex(i), plain.Pairs[i].second);
}

/// Lets a number pass where a text is asked for its characters.
struct NumberKey {
    std::uintptr_t Number;
    std::uintptr_t c_str() const { return Number; }
};

TEST(KSetsTest, AnswerLikePlainSearchesWhateverTheOrderOfOperations) {
    CompareWithPlainSet<KCharPtrSet>(MakeText);
    CompareWithPlainSet<KSet>([](int key) { return NumberKey{MakeNumber(key)}; });
}

TEST(KCharPtrSetTest, ComparesWithoutCaseUnlessToldOtherwise) {
    KCharPtrSet set;
    set.Add("Foo", 1);
    set.Add("foo", 2);
    EXPECT_EQ(set.Get("FOO"), 1u);

    set.SetCaseSensitive(true);
    int index = 0;
    EXPECT_EQ(set.Get("FOO", &index), 0u);
    EXPECT_EQ(index, -1);
    EXPECT_EQ(set.Get("foo", &index), 2u);
    // With case, "Foo" sorts before "foo" because 'F' is 70 and 'f' is 102, hence position 1.
    EXPECT_EQ(index, 1);
}

TEST(KCharPtrSetTest, AnswersExactAndCaseInsensitiveQuestionsInTurn) {
    const char* const keys[] = {"joint", "Joint", "JOINT", "joInt", "cube", "Cube"};
    std::mt19937 random(5);
    KCharPtrSet set;
    set.SetCaseSensitive(true);
    std::vector<std::pair<std::string, std::uintptr_t>> plain;
    for (std::uintptr_t step = 1; step <= 20000; ++step) {
        const std::string key = keys[random() % std::size(keys)];
        if (random() % 5 < 2) {
            set.Add(key.c_str(), step);
            plain.emplace_back(key, step);
            continue;
        }
        // The first 99 steps compare with case, so the set is built in that order before the mode
        // begins to change at random.
        const bool exact = step < 100 || random() % 2;
        set.SetCaseSensitive(exact);
        const auto found = std::find_if(plain.begin(), plain.end(), [&](const auto& pair) {
            // The keys are spellings of just two words, so without case the first letter decides.
            return exact ? pair.first == key : std::tolower(pair.first[0]) == std::tolower(key[0]);
        });
        // Remove must take the same pair that Get has reported. Without case that is the oldest of
        // all spellings, though sorting with case groups them differently.
        ASSERT_EQ(set.Get(key.c_str()), found == plain.end() ? 0 : found->second) << "step " << step;
        ASSERT_EQ(set.Remove(key.c_str()), found != plain.end());
        if (found != plain.end())
            plain.erase(found);
    }
}

TEST(KCharPtrSetTest, KeepsItsOwnKeysAndPairsWithoutValue) {
    KCharPtrSet set;
    // An array, since the buffer is changed after Add to show that the set has copied the text.
    char name[] = "b";
    set.Add(name, 0);
    name[0] = 'a';
    set.Add(name, 5);

    const char* key = nullptr;
    // "b" was added first but is at position 1, behind "a".
    EXPECT_EQ(set.GetFromIndex(1, &key), 0u);
    EXPECT_STREQ(key, "b");
    // A pair with value 0 counts as not found, so it stays until the assignment by position below
    // gives it a value.
    EXPECT_FALSE(set.Remove("b"));
    EXPECT_EQ(set.GetCount(), 2);

    set[1] = 6;
    EXPECT_TRUE(set.Remove("b"));
    key = nullptr;
    EXPECT_EQ(set.GetFromIndex(1, &key), 0u);
    EXPECT_EQ(key, nullptr);
}

TEST(KSetTest, ChangesValuesAndExchangesThemWithKeys) {
    KSet set;
    set.Add(2, 5);
    set.Add(1, 10);
    set.Add(3, 10);
    const KSet copy = set;

    // Both keys with the value 10 go in one call, so the second call finds none.
    EXPECT_TRUE(set.RemoveItem(10));
    EXPECT_FALSE(set.RemoveItem(10));
    EXPECT_TRUE(set.SetItem(2, 7));
    // Key 1 has just been removed, and SetItem changes existing pairs without adding new ones.
    EXPECT_FALSE(set.SetItem(1, 7));
    set.Swap();
    EXPECT_EQ(set.Get(7), 2u);
    EXPECT_EQ(set.GetCount(), 1);

    EXPECT_EQ(copy.GetCount(), 3);
    set = copy;
    // The pairs 1-10, 2-5 and 3-10 become 10-1, 5-2 and 10-3. Sorted, 5 comes first, and of the
    // two tens the one from key 1 answers.
    set.Swap();
    std::uintptr_t key = 0;
    EXPECT_EQ(set.GetFromIndex(0, &key), 2u);
    EXPECT_EQ(key, 5u);
    EXPECT_EQ(set.Get(10), 1u);
}

TEST(KSetTest, RemovesByPositionWithoutSorting) {
    KSet set;
    set.Add(5, 50);
    set.Add(3, 30);
    // Nothing has been sorted yet, so position 0 is key 5, the first one added.
    EXPECT_TRUE(set.RemoveFromIndex(0));
    EXPECT_EQ(set.Get(5), 0u);
    EXPECT_EQ(set.Get(3), 30u);
    EXPECT_FALSE(set.RemoveFromIndex(1));
    EXPECT_FALSE(set.RemoveFromIndex(-1));
}

TEST(KSetTest, StaysWholeWithoutMemory) {
    KSet set;
    for (std::uintptr_t key = 0; key < 16; ++key)
        set.Add(key, key + 1);

    // The seventeenth pair needs more memory, which these handlers refuse. The result is stored
    // and the handlers are restored before anything is checked, so that later allocations work
    // again.
    ozaplugins_200602::SetMallocHandler([](std::size_t) -> void* { return nullptr; });
    ozaplugins_200602::SetReallocHandler([](void*, std::size_t) -> void* { return nullptr; });
    const bool added = set.Add(99, 1);
    ozaplugins_200602::SetMallocHandler(std::malloc);
    ozaplugins_200602::SetReallocHandler(std::realloc);

    EXPECT_FALSE(added);
    EXPECT_EQ(set.GetCount(), 16);
    EXPECT_EQ(set.Get(15), 16u);
    EXPECT_TRUE(set.Add(99, 1));
    EXPECT_EQ(set.Get(99), 1u);
}

TEST(KAddressMap, HasOneValueForEachObjectBeIt0) {
    const char objects[] = "abc";
    KAddressMap<const char, int> map;
    // Set replaces the value of a known object, so four calls leave one entry, whose last value is
    // 0.
    for (const int value : {5, 0, -1, 0})
        EXPECT_TRUE(map.Set(&objects[1], value));
    EXPECT_TRUE(map.Set(&objects[0], -7));
    EXPECT_EQ(map.GetCount(), 2);
    // Entries are ordered by address, not by time of adding.
    EXPECT_EQ(map.GetAt(1), &objects[1]);
    EXPECT_EQ(map.Find(&objects[0]), -7);
    // Find gives 0 for an unknown object as well, so Contains is needed to tell it from a stored
    // 0.
    EXPECT_EQ(map.Find(&objects[2]), 0);
    EXPECT_TRUE(map.Contains(&objects[1]));
    EXPECT_TRUE(map.Remove(&objects[1]));
    EXPECT_FALSE(map.Contains(&objects[1]));
    EXPECT_FALSE(map.Remove(&objects[1]));
}

} // namespace
