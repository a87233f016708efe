#include "kbaselib/karray.h"

#include <algorithm>
#include <climits>
#include <utility>

namespace ozaplugins_200602_KBaselib {

using namespace ozaplugins_200602;

int KBaseArray::InsertAt(int index, const void* item) {
    if (mCount == mCapacity && !AddBlock())
        return -1;

    if (!ValidateIndex(index))
        index = mCount;
    std::memmove(GetItem(index + 1), GetItem(index), GetBytes(mCount - index));
    std::memcpy(GetItem(index), item, mItemSize);
    ++mCount;
    return index;
}

int KBaseArray::RemoveAt(int index) {
    if (ValidateIndex(index)) {
        --mCount;
        std::memmove(GetItem(index), GetItem(index + 1), GetBytes(mCount - index));
    }
    return mCount;
}

void KBaseArray::Clear() {
    OzaSdkFree(mStorage);
    mStorage = nullptr;
    mCount = mCapacity = mAllocated = 0;
}

int KBaseArray::Reserve(int count) {
    if (count > 0)
        FitTo(count);
    return mCapacity;
}

int KBaseArray::Resize(int count) {
    if (count >= 0 && FitTo(count)) {
        ClearItems(mCount, count);
        mCount = count;
    }
    return mCount;
}

void KBaseArray::AddMultiple(int n) {
    if (n > 0 && GrowTo(GetBlockedCount(std::int64_t(mCount) + n))) {
        ClearItems(mCount, mCount + n);
        mCount += n;
    }
}

void KBaseArray::SetCount(int count) {
    if (count > mCount)
        AddMultiple(count - mCount);
    else if (count >= 0)
        mCount = count;
}

void KBaseArray::SwapWith(KBaseArray& other) {
    std::swap(mCount, other.mCount);
    std::swap(mCapacity, other.mCapacity);
    std::swap(mStorage, other.mStorage);
    std::swap(mAllocated, other.mAllocated);
    std::swap(mItemsPerBlock, other.mItemsPerBlock);
}

void KBaseArray::CopyFrom(const KBaseArray& other) {
    if (this == &other)
        return;
    Clear();
    mItemsPerBlock = other.mItemsPerBlock;
    AddItemsOf(other);
}

void KBaseArray::AddItemsOf(const KBaseArray& other) {
    const int n = other.mCount;
    if (n > 0 && GrowTo(GetBlockedCount(std::int64_t(mCount) + n))) {
        std::memcpy(GetItem(mCount), other.mStorage, GetBytes(n));
        mCount += n;
    }
}

/// The items of as many whole blocks as count items need, at least one.
std::int64_t KBaseArray::GetBlockedCount(std::int64_t count) const {
    return std::max<std::int64_t>((count + mItemsPerBlock - 1) / mItemsPerBlock, 1) * mItemsPerBlock;
}

/// The capacity has to be one of whole blocks.
bool KBaseArray::GrowTo(std::int64_t capacity) {
    if (capacity <= mCapacity)
        return true;

    if (capacity > mAllocated) {
        const std::int64_t roomy = std::int64_t(mAllocated) * 2;
        if (!(roomy > capacity && Reallocate(roomy, OzaSdkRealloc)) && !Reallocate(capacity))
            return false;
    }
    mCapacity = static_cast<int>(capacity);
    return true;
}

/// Brings the storage to exactly the blocks that count items need, and cuts off the items beyond count.
bool KBaseArray::FitTo(int count) {
    const std::int64_t capacity = GetBlockedCount(count);
    const bool grows = capacity > mCapacity;
    if (capacity != mCapacity && !Reallocate(capacity))
        return false;

    mCapacity = static_cast<int>(capacity);
    if (grows || count < mCount) {
        mCount = std::min(mCount, count);
        ClearItems(mCount, mCapacity);
    }
    return true;
}

/// Gives the storage room for count items. False, with the storage as it was, when there is no such room.
bool KBaseArray::Reallocate(std::int64_t count, void* (*reallocate)(void*, std::size_t)) {
    if (count > INT_MAX || count > PTRDIFF_MAX / mItemSize)
        return false;
    void* storage = reallocate(mStorage, GetBytes(static_cast<int>(count)));
    if (!storage)
        return false;
    mStorage = storage;
    mAllocated = static_cast<int>(count);
    return true;
}

void KBaseArray::ClearItems(int from, int to) {
    if (from < to)
        std::memset(GetItem(from), 0, GetBytes(to - from));
}

} // namespace ozaplugins_200602_KBaselib
