#pragma once

#include "kbaselib/kalloc.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

namespace ozaplugins_200602_KBaselib {

class IKObject;
class KPlug;

/// What all arrays share: a growing row of items that are moved as bytes, whatever they are.
///
/// The capacity is a whole number of blocks of a fixed item count. An operation that finds no memory, or is
/// asked for more than can exist, leaves the array as it is and answers the count or capacity that it still
/// has.
class KBaseArray {
public:
    K_SDK_ALLOCATED

    // Constant, so that global arrays are usable by other files before their own has started.
    constexpr KBaseArray(int itemsPerBlock, int itemSize)
        : mItemsPerBlock(itemsPerBlock < 1 ? 1 : itemsPerBlock), mItemSize(itemSize) {}
    KBaseArray(const KBaseArray&) = delete;
    KBaseArray& operator=(const KBaseArray&) = delete;
    ~KBaseArray() { Clear(); }

    int GetCount() const { return mCount; }
    bool ValidateIndex(int index) const {
        return static_cast<unsigned int>(index) < static_cast<unsigned int>(mCount);
    }

    /// An index outside the items appends. The item must not lie in the array. Answers the index used, or -1.
    int InsertAt(int index, const void* item);

    /// Answers the new count.
    int RemoveAt(int index);

    /// Clear releases the storage, Empty keeps it for the next items.
    void Clear();
    void Empty() { mCount = 0; }

    /// Makes room for exactly the blocks that count items need, and cuts off the items beyond them. Answers
    /// the capacity; a count of 0 only asks for it.
    int Reserve(int count);

    /// Reserve, and count items in use. New items are zero bytes. Answers the new count.
    int Resize(int count);

    /// These two never release storage. New items are zero bytes.
    void AddMultiple(int n);
    void SetCount(int count);

    /// Calls Destroy on an object, or on the object that a plug is; null is ignored.
    bool DeleteOrDestroy(IKObject* object);
    bool DeleteOrDestroy(KPlug* plug);

protected:
    char* GetItem(int index) const { return static_cast<char*>(mStorage) + GetBytes(index); }
    std::size_t GetBytes(int count) const { return static_cast<std::size_t>(count) * mItemSize; }

    /// Makes the capacity larger by one block.
    bool AddBlock() { return GrowTo(std::int64_t(mCapacity) + mItemsPerBlock); }
    void SwapWith(KBaseArray& other);
    void CopyFrom(const KBaseArray& other);
    void AddItemsOf(const KBaseArray& other);

    int mCount = 0;
    int mCapacity = 0;
    void* mStorage = nullptr;

private:
    std::int64_t GetBlockedCount(std::int64_t count) const;
    bool GrowTo(std::int64_t capacity);
    bool FitTo(int count);
    bool Reallocate(std::int64_t count,
                    void* (*reallocate)(void* block,
                                        std::size_t size) = ozaplugins_200602::OzaSdkReallocSmall);
    void ClearItems(int from, int to);

    // Storage grows by more than a block underneath, so that adding items one by one stays cheap.
    int mAllocated = 0;
    int mItemsPerBlock;
    int mItemSize;
};

/// The list of the whole system: a growing array of numbers, pointers or plain records.
///
/// Items are copied as bytes and never destroyed, so T must need no destructor; strings do not qualify. An
/// array of pointers does not own what they point to: see DeleteAndClear.
///
/// Reading an item that does not exist gives zero bytes, and what is written to it is lost.
template <typename T> class KArrayTemplate : public KBaseArray {
public:
    constexpr explicit KArrayTemplate(int itemsPerBlock = 16) : KBaseArray(itemsPerBlock, sizeof(T)) {
        static_assert(std::is_trivially_destructible_v<T>, "items are moved as bytes and never destroyed");
        static_assert(alignof(T) <= alignof(std::max_align_t));
    }
    KArrayTemplate(const KArrayTemplate& other) : KArrayTemplate() { CopyFrom(other); }

    /// The items and the items per block of the other array.
    KArrayTemplate& operator=(const KArrayTemplate& other) {
        CopyFrom(other);
        return *this;
    }

    /// Adds the item at the end. Answers its index, or -1 when no memory is left.
    int Add(T item) {
        if (mCount == mCapacity && !AddBlock())
            return -1;
        std::memcpy(static_cast<void*>(GetArray() + mCount), &item, sizeof(T));
        return mCount++;
    }

    /// An index outside the items appends. Answers the index used, or -1.
    int InsertAt(int index, T item) { return KBaseArray::InsertAt(index, &item); }

    /// The index of the first equal item, which is added when there is none.
    int AddUnique(T item) {
        const int found = Find(item);
        return found >= 0 ? found : Add(item);
    }

    T& operator[](int index) const { return ValidateIndex(index) ? GetArray()[index] : GetMissingItem(); }
    T GetAt(int index) const { return (*this)[index]; }
    T GetFirst() const { return (*this)[0]; }
    T GetLast() const { return (*this)[mCount - 1]; }
    void SetAt(int index, T item) { (*this)[index] = item; }
    void SetLast(T item) { (*this)[mCount - 1] = item; }

    /// The storage, null while there is none. It moves when the array grows.
    T* GetArray() const { return static_cast<T*>(mStorage); }
    operator T*() { return GetArray(); }
    bool operator==(const KArrayTemplate&) const = delete; // would compare the pointers
    T* begin() const { return GetArray(); }
    T* end() const { return GetArray() + mCount; }

    /// Answers the removed item.
    T RemoveAt(int index) {
        T item = (*this)[index];
        if (index == mCount - 1 && index >= 0)
            --mCount;
        else
            KBaseArray::RemoveAt(index);
        return item;
    }
    T RemoveLast() { return RemoveAt(mCount - 1); }

    /// Removes the first equal item; false when there is none.
    bool RemoveIt(T item) {
        const int found = Find(item);
        if (found < 0)
            return false;
        KBaseArray::RemoveAt(found);
        return true;
    }

    // The nearest equal item in each direction, or -1. The index itself is not looked at.
    int Find(T item) const { return FindAfter(-1, item); }
    int FindAfter(int index, T item) const {
        for (int i = std::clamp(index, -1, mCount) + 1; i < mCount; ++i)
            if (GetArray()[i] == item)
                return i;
        return -1;
    }
    int FindBefore(int index, T item) const {
        for (int i = std::clamp(index, 0, mCount) - 1; i >= 0; --i)
            if (GetArray()[i] == item)
                return i;
        return -1;
    }

    void Swap(KArrayTemplate& other) { SwapWith(other); }

    /// Adds all items of the other array, which may be this one.
    void AddArray(const KArrayTemplate& other) { AddItemsOf(other); }
    void AddArrayNoDuplicate(const KArrayTemplate& other) {
        for (int i = 0; i < other.mCount; ++i)
            AddUnique(other[i]);
    }

    /// Removes one equal item for each item of the other array.
    void RemoveArray(const KArrayTemplate& other) {
        if (this == &other)
            return Empty();
        for (const T& item : other)
            RemoveIt(item);
    }

private:
    static T& GetMissingItem() {
        alignas(T) static unsigned char item[sizeof(T)];
        std::memset(item, 0, sizeof(T));
        return *reinterpret_cast<T*>(item);
    }
};

/// Deletes what the items point to, from the last to the first, and releases the storage. A destructor may
/// take other items out of the array.
template <typename T> void DeleteAndClear(KArrayTemplate<T*>& array) {
    while (array.GetCount() > 0)
        delete array.RemoveLast();
    array.Clear();
}

} // namespace ozaplugins_200602_KBaselib
