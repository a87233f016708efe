#include "kbaselib/ksets.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

namespace ozaplugins_200602_KBaselib {

namespace {

// Up to here, walking one chain is as quick as hashing into several, and saves their memory.
constexpr int kSmallSetCount = 8;

// So few new entries are put in their places one by one, as when a caller adds and asks for indexes in turn.
constexpr int kFewAddedCount = 16;

unsigned char FoldCase(char c) {
    const auto byte = static_cast<unsigned char>(c);
    return byte >= 'A' && byte <= 'Z' ? byte + ('a' - 'A') : byte;
}

} // namespace

int kCompareNoCase(const char* a, const char* b) {
    while (*a && FoldCase(*a) == FoldCase(*b)) {
        ++a;
        ++b;
    }
    return FoldCase(*a) - FoldCase(*b);
}

// Keys.

int KCharPtrKeys::Compare(const char* a, const char* b) const {
    return CaseSensitive ? std::strcmp(a, b) : kCompareNoCase(a, b);
}

std::uint32_t KCharPtrKeys::Hash(const char* key) {
    // FNV-1a. Case is folded for both comparisons, so that changing between them keeps the hashes.
    std::uint32_t hash = 2166136261u;
    for (; *key; ++key)
        hash = (hash ^ FoldCase(*key)) * 16777619u;
    return hash;
}

std::size_t KCharPtrKeys::GetStoredSize(const char* key) { return std::strlen(key) + 1; }

const char* KCharPtrKeys::Store(const char* key, void* place) {
    return std::strcpy(static_cast<char*>(place), key);
}

std::uint32_t KNumberKeys::Hash(std::uintptr_t key) {
    // Addresses are multiples of some power of two; the upper half of the product depends on all their bits.
    return static_cast<std::uint32_t>((key * 0x9E3779B97F4A7C15ull) >> 32);
}

// Look-up.

template <typename Keys> auto KPairSet<Keys>::FindLink(KeyType key, std::uint32_t hash) const -> Entry** {
    const int bucketCount = mBuckets.GetCount();
    Entry** link = bucketCount ? mBuckets.GetArray() + (hash & (bucketCount - 1)) : &mOnlyBucket;
    while (*link && ((*link)->Hash != hash || mKeys.Compare((*link)->Key, key) != 0))
        link = &(*link)->NextInBucket;
    return link;
}

template <typename Keys> auto KPairSet<Keys>::FindFirst(KeyType key) const -> Entry* {
    const Entry* last = *FindLink(key, Keys::Hash(key));
    return last ? last->NextEqual : nullptr;
}

template <typename Keys> auto KPairSet<Keys>::FindEqual(KeyType key) const -> Pair* { return FindFirst(key); }

template <typename Keys> std::uintptr_t KPairSet<Keys>::Get(KeyType key, int* index) const {
    Entry* entry = FindFirst(key);
    if (index)
        *index = entry ? GetSortedIndex(entry) : -1;
    return entry ? entry->Value : 0;
}

template <typename Keys> std::uintptr_t KPairSet<Keys>::GetFromIndex(int index, KeyType* key) const {
    if (!IsInside(index))
        return 0;

    Sort();
    const Entry* entry = mOrder[index];
    if (key)
        *key = entry->Key;
    return entry->Value;
}

// Order.

template <typename Keys> auto KPairSet<Keys>::GetOrdering() const {
    return [this](const Entry* a, const Entry* b) { return mKeys.Compare(a->Key, b->Key) < 0; };
}

template <typename Keys> bool KPairSet<Keys>::Sort() const {
    Sweep();
    if (mSortedCount == GetCount())
        return true;

    Entry** first = mOrder.begin();
    Entry** added = first + mSortedCount;
    if (GetCount() - mSortedCount <= kFewAddedCount) {
        for (; added != mOrder.end(); ++added)
            std::rotate(std::upper_bound(first, added, *added, GetOrdering()), added, added + 1);
    } else {
        std::stable_sort(added, mOrder.end(), GetOrdering());
        std::inplace_merge(first, added, mOrder.end(), GetOrdering());
    }
    mSortedCount = GetCount();
    return true;
}

/// The entry must be the first one with its key.
template <typename Keys> int KPairSet<Keys>::GetSortedIndex(Entry* entry) const {
    Sort();
    return static_cast<int>(std::lower_bound(mOrder.begin(), mOrder.end(), entry, GetOrdering()) -
                            mOrder.begin());
}

template <typename Keys> void KPairSet<Keys>::Sweep() const {
    if (mRemovedCount == 0)
        return;

    int keptCount = 0;
    int keptSortedCount = 0;
    for (int i = 0; i < mOrder.GetCount(); ++i) {
        Entry* entry = mOrder[i];
        if (!entry->NextEqual) {
            ozaplugins_200602::OzaSdkFree(entry);
            continue;
        }
        mOrder[keptCount++] = entry;
        if (i < mSortedCount)
            ++keptSortedCount;
    }
    mOrder.SetCount(keptCount);
    mSortedCount = keptSortedCount;
    mRemovedCount = 0;
}

// Change.

template <typename Keys> bool KPairSet<Keys>::Add(KeyType key, std::uintptr_t value) {
    if (GetCount() >= std::max(kSmallSetCount, mBuckets.GetCount()))
        GrowBuckets();

    // The text of a key stands right behind its entry.
    void* block = ozaplugins_200602::OzaSdkMalloc(sizeof(Entry) + Keys::GetStoredSize(key));
    if (!block)
        return false;
    const KeyType stored = Keys::Store(key, static_cast<Entry*>(block) + 1);
    auto* entry = new (block) Entry{{stored, value}, Keys::Hash(key), nullptr, nullptr};

    if (mOrder.Add(entry) < 0) {
        ozaplugins_200602::OzaSdkFree(entry);
        return false;
    }
    Link(entry);
    return true;
}

template <typename Keys> bool KPairSet<Keys>::Remove(KeyType key) {
    Entry* entry = FindFirst(key);
    if (!entry || entry->Value == 0)
        return false;

    // While nobody asks for indexes, the place in the order can wait.
    if (mSortedCount == mOrder.GetCount()) {
        RemoveAt(GetSortedIndex(entry));
    } else {
        Drop(entry);
        if (mRemovedCount > GetCount())
            Sweep();
    }
    return true;
}

template <typename Keys> void KPairSet<Keys>::RemoveAt(int index) {
    Entry* entry = mOrder.RemoveAt(index);
    if (index < mSortedCount)
        --mSortedCount;
    Unlink(entry);
    ozaplugins_200602::OzaSdkFree(entry);
}

template <typename Keys> void KPairSet<Keys>::Drop(Entry* entry) {
    Unlink(entry);
    ++mRemovedCount;
}

template <typename Keys> void KPairSet<Keys>::Clear() {
    for (Entry* entry : mOrder)
        ozaplugins_200602::OzaSdkFree(entry);
    mOrder.Clear();
    mSortedCount = 0;
    mRemovedCount = 0;
    mBuckets.Clear();
    mOnlyBucket = nullptr;
}

template <typename Keys> void KPairSet<Keys>::Reorder() {
    mSortedCount = 0;
    LinkAll();
}

// Links.

template <typename Keys> void KPairSet<Keys>::Link(Entry* entry) {
    Entry** link = FindLink(entry->Key, entry->Hash);
    if (Entry* last = *link) {
        entry->NextInBucket = last->NextInBucket;
        entry->NextEqual = last->NextEqual;
        last->NextEqual = entry;
    } else {
        entry->NextInBucket = nullptr;
        entry->NextEqual = entry;
    }
    *link = entry;
}

template <typename Keys> void KPairSet<Keys>::Unlink(Entry* entry) {
    Entry** link = FindLink(entry->Key, entry->Hash);
    Entry* last = *link;
    Entry* previous = last;
    while (previous->NextEqual != entry)
        previous = previous->NextEqual;

    if (previous == entry) {
        *link = entry->NextInBucket;
    } else {
        previous->NextEqual = entry->NextEqual;
        if (entry == last) {
            previous->NextInBucket = last->NextInBucket;
            *link = previous;
        }
    }
    entry->NextEqual = nullptr;
}

template <typename Keys> void KPairSet<Keys>::LinkAll() {
    Sweep();
    std::fill(mBuckets.begin(), mBuckets.end(), nullptr);
    mOnlyBucket = nullptr;
    for (Entry* entry : mOrder)
        Link(entry);
}

/// Without memory for more buckets, the set works on with longer chains.
template <typename Keys> void KPairSet<Keys>::GrowBuckets() {
    const int oldCount = mBuckets.GetCount();
    if (mBuckets.Resize(2 * std::max(kSmallSetCount, oldCount)) != oldCount)
        LinkAll();
}

template class KPairSet<KCharPtrKeys>;
template class KPairSet<KNumberKeys>;

// The text set.

void KCharPtrSet::SetCaseSensitive(bool caseSensitive) {
    mKeys.CaseSensitive = caseSensitive;
    Reorder();
}

std::uintptr_t& KCharPtrSet::operator[](int index) {
    Sort();
    return mOrder[index]->Value;
}

void KCharPtrSet::RemoveFromIndex(int index) {
    if (!IsInside(index))
        return;
    Sort();
    RemoveAt(index);
}

// The number set.

KSet& KSet::operator=(const KSet& other) {
    if (this == &other)
        return *this;

    Clear();
    other.Sort();
    for (const Entry* entry : other.mOrder)
        Add(entry->Key, entry->Value);
    return *this;
}

bool KSet::SetItem(std::uintptr_t key, std::uintptr_t value) {
    Pair* pair = FindEqual(key);
    if (pair)
        pair->Value = value;
    return pair != nullptr;
}

bool KSet::RemoveItem(std::uintptr_t value) {
    Sort();
    const int oldCount = GetCount();
    for (Entry* entry : mOrder) {
        if (entry->Value == value)
            Drop(entry);
    }
    Sweep();
    return GetCount() != oldCount;
}

bool KSet::RemoveFromIndex(int index) {
    if (!IsInside(index))
        return false;
    Sweep();
    RemoveAt(index);
    return true;
}

bool KSet::Swap() {
    for (Entry* entry : mOrder) {
        std::swap(entry->Key, entry->Value);
        entry->Hash = KNumberKeys::Hash(entry->Key);
    }
    Reorder();
    return Sort();
}

} // namespace ozaplugins_200602_KBaselib
