/*
 * Compares KBitSet with std::set under random changes and under the four bitwise operations, then
 * checks its walks over a range, its printed form and its dealings with the memory pools.
 * GetMembers turns a bit set into a std::set by repeated searches, so the comparisons also
 * exercise the walk. The last test needs its pool starts and stops in the order given.
 */
#include "kbaselib/kbitset.h"

#include "kbaselib/kpool.h"
#include "kbaselib/kstring.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>
#include <random>
#include <set>

using namespace ozaplugins_200602_KBaselib;

namespace {

std::set<int> GetMembers(const KBitSet& bits) {
    const bool onlySet = true;
    std::set<int> members;
    int bit = -1;
    // The walk returns false when it stops at a set bit, so a hit keeps the loop going and the
    // next search starts one past it.
    for (int from = 0; !bits.ForEachBit_FindNextSetBit(bit, nullptr, &from, nullptr, &onlySet);
         from = bit + 1)
        members.insert(bit);
    // A search without a hit puts bit back to -1.
    EXPECT_EQ(bit, -1);
    return members;
}

TEST(KBitSetTest, AgreesWithAPlainSet) {
    std::mt19937 random(3);
    KBitSet bits;
    std::set<int> plain;
    for (int step = 0; step < 20000; ++step) {
        // Dense at the start and sparse further out, so that segments arise, grow together and stay apart.
        const int bit = static_cast<int>(random() % (step % 20 ? 600 : 200000));
        // Nearly all bits are set in the end, so that whole segments are full.
        if (random() % (step < 10000 ? 4 : 200)) {
            bits.SetBit(bit);
            plain.insert(bit);
        } else {
            bits.UnsetBit(bit);
            plain.erase(bit);
        }

        // Counts up from 0 to the first gap: members 0, 1 and 3 give 2.
        int unset = 0;
        while (plain.count(unset))
            ++unset;
        ASSERT_EQ(bits.GetFirstUnsetBit(), unset);
        if (step % 100 == 0) {
            ASSERT_EQ(bits.GetCountOfSetBits(), static_cast<int>(plain.size()));
            ASSERT_EQ(GetMembers(bits), plain);
        }
    }
}

TEST(KBitSetTest, CombinesTwoSets) {
    const std::set<int> first{0, 31, 32, 700, 5000, 100000};
    const std::set<int> second{31, 33, 900, 5000, 5001, 2000000000};
    const auto make = [](KBitSet& bits, const std::set<int>& members) {
        for (int bit : members)
            bits.SetBit(bit);
    };

    // Relies on the four operations having consecutive values, kBitwiseAnd first and kBitwiseXor
    // last.
    for (int operation = kBitwiseAnd; operation <= kBitwiseXor; ++operation) {
        std::set<int> expected;
        const auto into = std::inserter(expected, expected.end());
        const auto combine = [&](auto algorithm) {
            // The set algorithms need sorted input, which std::set gives. The two sets share 31
            // and 5000, so AndNot leaves 0, 32, 700 and 100000.
            algorithm(first.begin(), first.end(), second.begin(), second.end(), into);
        };
        switch (operation) {
        case kBitwiseAnd:
            combine([](auto... arguments) { std::set_intersection(arguments...); });
            break;
        case kBitwiseAndNot:
            combine([](auto... arguments) { std::set_difference(arguments...); });
            break;
        case kBitwiseOr:
            combine([](auto... arguments) { std::set_union(arguments...); });
            break;
        case kBitwiseXor:
            combine([](auto... arguments) { std::set_symmetric_difference(arguments...); });
            break;
        }

        KBitSet own, other;
        make(own, first);
        make(other, second);
        own.ApplyOp(static_cast<kBitwiseOperation>(operation), other);
        EXPECT_EQ(GetMembers(own), expected) << operation;

        // With itself, a set stays or becomes empty.
        other.ApplyOp(static_cast<kBitwiseOperation>(operation), other);
        const bool stays = operation == kBitwiseAnd || operation == kBitwiseOr;
        EXPECT_EQ(GetMembers(other), stays ? second : std::set<int>()) << operation;
    }
}

TEST(KBitSetTest, ShowsTheBitsOfARange) {
    KBitSet bits;
    bits.SetBit(1);
    bits.SetBit(40);
    KString text;
    const int from = 36;
    const int to = 41;
    // Bit 40 is the fifth character, four places after 36, and bit 1 lies before the range. The
    // text runs on past place 41, so the end of the range does not cut it there.
    EXPECT_TRUE(bits.ForEachBit_PrintBit(&text, &from, &to, nullptr));
    EXPECT_STREQ(text, "0000100000000000000000000000");

    int unset = -1;
    const int first = 40;
    // False means that the walk stopped at a hit: 40 is set, so 41 is the answer.
    EXPECT_FALSE(bits.ForEachBit_FindFirstUnsetBit(&unset, &first, nullptr, nullptr));
    EXPECT_EQ(unset, 41);

    KString printed;
    KBitSet().Print(printed);
    EXPECT_GT(printed.Find(", SegmentsCount:0, BitsCount:0, MemUsage:"), 0);
    EXPECT_STREQ(printed.Right(10), "bytes {\n\n}");
}

TEST(KBitSetTest, OutlivesTheLibrarysPools) {
    KMemoryReusePool::InitAll();
    KBitSet bits;
    bits.SetBit(5);
    KMemoryReusePool::DestroyAll();
    // The set must stay usable after DestroyAll: bit 5 is kept, and setting 3000 brings a pool
    // into being again.
    bits.SetBit(3000);
    EXPECT_EQ(GetMembers(bits), (std::set<int>{5, 3000}));

    // The pool that served in the meantime ends with the next stop.
    ASSERT_TRUE(GetGlobalBitVectorPool());
    KMemoryReusePool::InitAll();
    bits.SetBit(100);
    KMemoryReusePool::DestroyAll();
    EXPECT_EQ(GetGlobalBitVectorPool(), nullptr);
    // Clearing has to work without a pool and must not create one.
    bits.Clear();
    EXPECT_EQ(bits.GetFirstUnsetBit(), 0);
    EXPECT_EQ(GetGlobalBitVectorPool(), nullptr);
}

} // namespace
