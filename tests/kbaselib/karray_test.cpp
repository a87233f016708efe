/*
 * Compares KArrayTemplate with std::vector under random operations, then pins down single rules:
 * capacity in whole blocks, searches, indexes outside the range, arrays used on themselves, and
 * failing memory. GetItems and MakeArray translate between arrays and plain lists. Growth goes
 * through the library's realloc handler, which one test replaces to make it fail. The two
 * DeleteAndClear tests follow which pointed-to objects are deleted, and in what order.
 */
#include "kbaselib/karray.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <random>
#include <utility>
#include <vector>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

template <typename T> std::vector<T> GetItems(const KArrayTemplate<T>& array) {
    return std::vector<T>(array.begin(), array.end());
}

KArrayTemplate<int> MakeArray(std::initializer_list<int> items, int itemsPerBlock = 16) {
    KArrayTemplate<int> array(itemsPerBlock);
    for (int item : items)
        array.Add(item);
    return array;
}

using Items = std::vector<int>;

// constinit demands an initialisation at compile time, so the array is ready before constructors
// of other globals run. Block size 0 works as 1: one item gives a capacity of 1.
constinit KArrayTemplate<int> gGlobalArray(0);

/// A record with a constructor and an odd size.
struct Wide {
    explicit Wide(int key) : Key(key) {}
    // Copies the key and leaves Name zeroed. Equality looks at the key alone too, so
    // Find(Wide(30)) needs no name.
    Wide(const Wide& other) : Key(other.Key) {}
    Wide& operator=(const Wide&) = default;
    bool operator==(const Wide& other) const { return Key == other.Key; }

    char Name[301] = {};
    int Key;
};

TEST(KArrayTest, AnElementMayTakeOthersAlongWhenAllAreDeleted) {
    struct Element {
        // Removes and deletes a second element while DeleteAndClear is at work. RemoveIt has to
        // come before delete, or the array would still hold a freed pointer.
        ~Element() {
            ++DeletedCount;
            if (Element* friendOfMine = std::exchange(Friend, nullptr)) {
                All.RemoveIt(friendOfMine);
                delete friendOfMine;
            }
        }
        KArrayTemplate<Element*>& All;
        int& DeletedCount;
        Element* Friend = nullptr;
    };
    KArrayTemplate<Element*> all;
    int deletedCount = 0;
    for (int i = 0; i < 10; ++i)
        all.Add(new Element{all, deletedCount});
    // Element 9 takes the front one along, which moves the rest down, so element 8 is then at
    // place 7. It takes element 7 in turn, and still none may be missed or deleted twice.
    all[9]->Friend = all[0];
    all[8]->Friend = all[7];
    DeleteAndClear(all);
    EXPECT_EQ(deletedCount, 10);
    EXPECT_EQ(all.GetCount(), 0);
}

} // namespace

TEST(KArrayTemplate, EqualsAVectorUnderRandomOperations) {
    std::mt19937 random(1);
    KArrayTemplate<int> array(3);
    std::vector<int> vector;
    for (int step = 0; step < 20000; ++step) {
        const int value = static_cast<int>(random() % 50);
        const int place = vector.empty() ? 0 : static_cast<int>(random() % vector.size());
        switch (random() % 8) {
        case 0:
        case 1:
        case 2:
            ASSERT_EQ(array.Add(value), static_cast<int>(vector.size()));
            vector.push_back(value);
            break;
        case 3:
            ASSERT_EQ(array.InsertAt(place, value), place);
            vector.insert(vector.begin() + place, value);
            break;
        case 4:
            if (!vector.empty()) {
                ASSERT_EQ(array.RemoveAt(place), vector[place]);
                vector.erase(vector.begin() + place);
            }
            break;
        case 5: {
            const auto found = std::find(vector.begin(), vector.end(), value);
            ASSERT_EQ(array.RemoveIt(value), found != vector.end());
            if (found != vector.end())
                vector.erase(found);
            break;
        }
        case 6:
            // May cut or extend the list. vector::resize fills up with zeros, so new array items
            // must be zero as well.
            array.SetCount(place + value / 10);
            vector.resize(place + value / 10);
            break;
        case 7:
            ASSERT_EQ(array.Resize(place + value / 10), place + value / 10);
            vector.resize(place + value / 10);
            break;
        }
        ASSERT_EQ(GetItems(array), vector) << "step " << step;
        // Reserve(0) asks for the capacity and leaves it as it is; other amounts set it.
        ASSERT_EQ(array.Reserve(0) % 3, 0);
        ASSERT_GE(array.Reserve(0), array.GetCount());
    }
}

TEST(KArrayTemplate, CapacityIsWholeBlocks) {
    KArrayTemplate<int> array;
    EXPECT_EQ(array.GetArray(), nullptr);
    for (int i = 0; i < 16; ++i)
        array.Add(i);
    EXPECT_EQ(array.Reserve(0), 16);
    array.Add(16);
    EXPECT_EQ(array.Reserve(0), 32);
    // Forty items need three blocks of 16, hence 48. Reserve(10) goes back to one block and cuts
    // the 17 items to 10.
    EXPECT_EQ(array.Reserve(40), 48);
    EXPECT_EQ(array.GetCount(), 17);
    EXPECT_EQ(array.Reserve(10), 16);
    EXPECT_EQ(GetItems(array), (Items{0, 1, 2, 3, 4, 5, 6, 7, 8, 9}));
    // Resize(0) keeps a block, while Clear gives the memory back.
    EXPECT_EQ(array.Resize(0), 0);
    EXPECT_EQ(array.Reserve(0), 16);
    array.Clear();
    EXPECT_EQ(array.Reserve(0), 0);

    gGlobalArray.Add(1);
    EXPECT_EQ(gGlobalArray.Reserve(0), 1);

    // A copy takes the block size over.
    const KArrayTemplate<int> large = MakeArray({1, 2}, 256);
    KArrayTemplate<int> copy(large);
    EXPECT_EQ(copy.Reserve(0), 256);
    // Assigns the array to itself, which must not drop the items before they are read.
    copy = *&copy;
    EXPECT_EQ(GetItems(copy), (Items{1, 2}));
}

TEST(KArrayTemplate, HoldsRecordsOfAnySize) {
    KArrayTemplate<Wide> array;
    // Inserting at the front reverses the keys, so key k lies at 99 - k: key 30 at 69, and place
    // 10 holds key 89.
    for (int i = 0; i < 100; ++i)
        array.InsertAt(0, Wide(i));
    EXPECT_EQ(array.Find(Wide(30)), 69);
    EXPECT_EQ(array.RemoveAt(10).Key, 89);
    EXPECT_EQ(array.GetLast().Key, 0);
    EXPECT_EQ(array[99].Key, 0);
}

TEST(KArrayTemplate, Searches) {
    KArrayTemplate<int> array = MakeArray({5, 7, 5});
    EXPECT_EQ(array.Find(5), 0);
    EXPECT_EQ(array.Find(6), -1);
    // Both searches leave out the start index itself. A start past the end is taken as the end,
    // and INT_MAX and INT_MIN must not overflow when stepped by one.
    EXPECT_EQ(array.FindAfter(0, 5), 2);
    EXPECT_EQ(array.FindAfter(-1, 5), 0);
    EXPECT_EQ(array.FindBefore(2, 5), 0);
    EXPECT_EQ(array.FindBefore(0, 5), -1);
    EXPECT_EQ(array.FindBefore(99, 5), 2);
    EXPECT_EQ(array.FindAfter(INT_MAX, 5), -1);
    EXPECT_EQ(array.FindBefore(INT_MIN, 5), -1);
    EXPECT_EQ(array.AddUnique(7), 1);
    EXPECT_EQ(array.AddUnique(8), 3);

    KArrayTemplate<double> doubles;
    // NaN differs from itself, so a search with == misses it; comparing bytes would find it.
    doubles.Add(std::nan(""));
    EXPECT_EQ(doubles.Find(doubles[0]), -1);
}

TEST(KArrayTemplate, WorksOnWholeArrays) {
    KArrayTemplate<int> array = MakeArray({1, 2}, 1);
    // With one item per block the array is full, so adding it to itself has to move the very items
    // being read.
    array.AddArray(array);
    EXPECT_EQ(GetItems(array), (Items{1, 2, 1, 2}));
    array.AddArrayNoDuplicate(MakeArray({3, 1, 3}));
    EXPECT_EQ(GetItems(array), (Items{1, 2, 1, 2, 3}));
    // Takes out one match per listed item: 2 leaves 1, 1, 2, 3, then 1 leaves 1, 2, 3, and 9 has
    // no match.
    array.RemoveArray(MakeArray({2, 1, 9}));
    EXPECT_EQ(GetItems(array), (Items{1, 2, 3}));
    array.RemoveArray(array);
    EXPECT_EQ(array.GetCount(), 0);
}

TEST(KArrayTemplate, IndexesOutsideTouchNothing) {
    KArrayTemplate<int> array = MakeArray({1, 2, 3});
    for (int index : {-1, 3, INT_MAX, INT_MIN}) {
        EXPECT_FALSE(array.ValidateIndex(index));
        // A write outside must not show up later: the same index has to read as zero again.
        array[index] = 9;
        array.SetAt(index, 9);
        EXPECT_EQ(array[index], 0);
        EXPECT_EQ(array.RemoveAt(index), 0);
    }
    EXPECT_EQ(array.InsertAt(100, 4), 3);
    array.SetCount(-1);
    array.AddMultiple(-1);
    EXPECT_EQ(array.Resize(-1), 4);
    EXPECT_EQ(GetItems(array), (Items{1, 2, 3, 4}));
    EXPECT_EQ(KArrayTemplate<int>().RemoveLast(), 0);
}

// Counts come from files: one that cannot be had must leave the array whole.
TEST(KArrayTemplate, KeepsItsItemsWhenNoMemoryIsLeft) {
    KArrayTemplate<Wide> wide;
    // Gets its block of 16 before the handler starts to fail, so it can fill up to 16 without new
    // memory.
    wide.Add(Wide(1));
    SetReallocHandler([](void*, std::size_t) -> void* { return nullptr; });
    KArrayTemplate<int> array = MakeArray({1, 2});
    EXPECT_EQ(array.Add(3), -1);
    EXPECT_EQ(wide.Resize(INT_MAX), 1);
    EXPECT_EQ(wide.Reserve(INT_MAX), 16);
    wide.SetCount(17);
    wide.AddMultiple(INT_MAX);
    wide.AddArray(wide);
    // Only AddArray fitted into the capacity and made one item two; SetCount(17) and the huge
    // AddMultiple changed nothing.
    EXPECT_EQ(wide.GetCount(), 2);
    for (int i = 2; i < 16; ++i)
        wide.Add(Wide(i));
    EXPECT_EQ(wide.Add(Wide(16)), -1);
    EXPECT_EQ(wide.InsertAt(0, Wide(16)), -1);
    EXPECT_EQ(wide.GetCount(), 16);

    // In 32 bits the size of this many items wraps to that of a few.
    SetReallocHandler(
        [](void* block, std::size_t size) { return size < 100000 ? std::realloc(block, size) : nullptr; });
    // With records of 308 bytes this is 13944700 items or 4294967600 bytes, which wraps to 304 in
    // 32 bits. The handler would grant that, so the count has to be refused earlier.
    EXPECT_EQ(wide.Resize(static_cast<int>(UINT_MAX / sizeof(Wide) + 1)), 16);
    // No fixture restores the handler here, and later tests would inherit the limit.
    SetReallocHandler(std::realloc);
    EXPECT_EQ(wide[0].Key, 1);
}

TEST(KArrayTemplate, DeletesWhatPointersPointTo) {
    // Static, because a local class cannot use its function's automatic variables.
    static std::vector<int> deleted;
    struct Item {
        ~Item() { deleted.push_back(Key); }
        int Key;
    };
    KArrayTemplate<Item*> array;
    array.Add(new Item{1});
    array.Add(nullptr);
    array.Add(new Item{2});
    // Works from the end, hence 2 before 1. Deleting the null entry does nothing.
    DeleteAndClear(array);
    EXPECT_EQ(deleted, (Items{2, 1}));
    EXPECT_EQ(array.GetArray(), nullptr);
}
