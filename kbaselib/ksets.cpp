/*
 * Finds pairs by key through hash buckets and by index through a balanced sequence; both link the
 * same entries. Add puts an entry into its bucket and at the end of mOrder, and Sort, run when an
 * index is asked for, moves such late entries into the sorted part at the front. Entries with
 * exactly the same key form a ring, of which just the oldest stands in the bucket. Code that
 * alters keys or the way they are hashed has to call Relink or Rehash before the next look-up.
 */
#include "kbaselib/ksets.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

namespace ozaplugins_200602_KBaselib {

namespace {

// Up to here, walking one chain is as quick as hashing into several, and saves their memory.
constexpr int kSmallSetCount = 8;

// The result is unsigned so that bytes above 127 sort behind ASCII; as plain char they might be
// negative.
unsigned char FoldCase(char c) {
    const auto byte = static_cast<unsigned char>(c);
    return byte >= 'A' && byte <= 'Z' ? byte + ('a' - 'A') : byte;
}

} // namespace

int kCompareNoCase(const char* a, const char* b) {
    // The end of b stops the loop as well, since its NUL differs from the character of a: "Cube"
    // against "cub" ends at 'e' and gives 101 - 0.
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

bool KCharPtrKeys::AreSame(const char* a, const char* b) { return std::strcmp(a, b) == 0; }

std::uint32_t KCharPtrKeys::Hash(const char* key) const {
    // FNV-1a. Where case is folded, keys that differ only there meet in one bucket.
    std::uint32_t hash = 2166136261u;
    // Keys that Compare calls equal must hash alike. Folded hashes serve both ways of comparing,
    // unfolded ones just the exact way, so HashesCase is kept apart from CaseSensitive.
    for (; *key; ++key)
        hash = (hash ^ (HashesCase ? static_cast<unsigned char>(*key) : FoldCase(*key))) * 16777619u;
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

template <typename Keys> auto KPairSet<Keys>::GetBucket(std::uint32_t hash) const -> Entry*& {
    // The mask needs a power of two, which is what GrowBuckets asks for: with 16 buckets, hash
    // 0x35 leads to bucket 5. Callers replace the head of the chain through the reference.
    const int bucketCount = mBuckets.GetCount();
    return bucketCount ? mBuckets[hash & (bucketCount - 1)] : mOnlyBucket;
}

template <typename Keys> auto KPairSet<Keys>::FindFirst(KeyType key) const -> Entry* {
    // Several keys may be equal to the one asked for: "Cube" and "CUBE", unless case counts.
    const std::uint32_t hash = mKeys.Hash(key);
    Entry* first = nullptr;
    // Link puts new keys in front and MoveChain turns chains round, so position tells nothing
    // about age and the chain is walked to its end.
    for (Entry* entry = GetBucket(hash); entry; entry = entry->NextInBucket) {
        if (entry->Hash == hash && (!first || entry->Age < first->Age) && mKeys.Compare(entry->Key, key) == 0)
            first = entry;
    }
    return first;
}

template <typename Keys> auto KPairSet<Keys>::FindEqual(KeyType key) const -> Pair* { return FindFirst(key); }

template <typename Keys> std::uintptr_t KPairSet<Keys>::Get(KeyType key, int* index) const {
    const Entry* entry = FindFirst(key);
    // The index tells a stored value of 0 from a missing key.
    if (index)
        *index = entry ? GetSortedIndex(entry) : -1;
    return entry ? entry->Value : 0;
}

template <typename Keys> std::uintptr_t KPairSet<Keys>::GetFromIndex(int index, KeyType* key) const {
    if (!IsInside(index))
        return 0;

    Sort();
    const Entry* entry = mOrder.GetAt(index);
    if (key)
        *key = entry->Key;
    return entry->Value;
}

// Order.

template <typename Keys> bool KPairSet<Keys>::IsBefore(const Entry* a, const Entry* b) const {
    // Age breaks ties, so equal keys keep the order of adding, and the one FindFirst picks comes
    // first among them.
    const int order = mKeys.Compare(a->Key, b->Key);
    return order < 0 || (order == 0 && a->Age < b->Age);
}

template <typename Keys> bool KPairSet<Keys>::Sort() const {
    // After a change of how keys compare, the sorted part is in the wrong order and is built again
    // from nothing.
    if (mSortedKeys != mKeys)
        mSortedCount = 0;
    mSortedKeys = mKeys;

    for (; mSortedCount < GetCount(); ++mSortedCount) {
        Entry* entry = mOrder.GetAt(mSortedCount);
        // The search is limited to the sorted part because halving needs ordered entries. With
        // "a", "c" sorted and "b" next, it answers 1, and "b" moves there from 2.
        const int index =
            mOrder.FindIndex(mSortedCount, [&](const Entry* sorted) { return IsBefore(sorted, entry); });
        if (index == mSortedCount)
            continue;
        mOrder.Remove(entry);
        mOrder.InsertAt(index, entry);
    }
    return true;
}

template <typename Keys> int KPairSet<Keys>::GetSortedIndex(const Entry* entry) const {
    Sort();
    return mOrder.GetIndex(entry);
}

// Change.

template <typename Keys> bool KPairSet<Keys>::Add(KeyType key, std::uintptr_t value) {
    // The ninth pair brings 16 buckets, the seventeenth 32.
    if (GetCount() >= std::max(kSmallSetCount, mBuckets.GetCount()))
        GrowBuckets();

    // The text of a key stands right behind its entry.
    void* block = ozaplugins_200602::OzaSdkNewSmall(sizeof(Entry) + Keys::GetStoredSize(key));
    if (!block)
        return false;
    auto* entry = new (block) Entry;
    entry->Key = Keys::Store(key, entry + 1);
    entry->Value = value;
    // Link needs the key in place, as it hashes it. The entry then joins the unsorted end, so
    // mSortedCount stays as it is.
    Link(entry);
    mOrder.Add(entry);
    return true;
}

template <typename Keys> bool KPairSet<Keys>::Remove(KeyType key) {
    Entry* entry = FindFirst(key);
    if (!entry || entry->Value == 0)
        return false;
    RemoveEntry(entry);
    return true;
}

template <typename Keys> void KPairSet<Keys>::RemoveEntry(Entry* entry) {
    // The index has to be asked for while the entry still stands in the sequence. Without the
    // correction, an unsorted entry would slip into the sorted part.
    if (mSortedCount > 0 && mOrder.GetIndex(entry) < mSortedCount)
        --mSortedCount;
    mOrder.Remove(entry);
    Unlink(entry);
    ozaplugins_200602::OzaSdkDelete(entry);
}

template <typename Keys> void KPairSet<Keys>::Clear() {
    mOrder.Clear(ozaplugins_200602::OzaSdkDelete);
    mSortedCount = 0;
    mBuckets.Clear();
    mOnlyBucket = nullptr;
}

// Links.

template <typename Keys> void KPairSet<Keys>::Link(Entry* entry) {
    entry->Hash = mKeys.Hash(entry->Key);
    entry->Age = mNextAge++;
    Entry*& bucket = GetBucket(entry->Hash);
    Entry* first = bucket;
    // AreSame heeds case even in a set that ignores it, so "Cube" and "CUBE" have separate rings
    // and both stand in the chain.
    while (first && (first->Hash != entry->Hash || !Keys::AreSame(first->Key, entry->Key)))
        first = first->NextInBucket;

    if (!first) {
        entry->NextEqual = entry->PreviousEqual = entry;
        entry->NextInBucket = bucket;
        bucket = entry;
        return;
    }
    entry->NextInBucket = nullptr;
    // The entry goes in between the last of the ring and the first: A, B becomes A, B, C, leading
    // back to A. The ring thus keeps the order of adding, on which Unlink relies.
    entry->NextEqual = first;
    entry->PreviousEqual = first->PreviousEqual;
    entry->PreviousEqual->NextEqual = first->PreviousEqual = entry;
}

template <typename Keys> void KPairSet<Keys>::Unlink(Entry* entry) {
    Entry* next = entry->NextEqual;
    next->PreviousEqual = entry->PreviousEqual;
    entry->PreviousEqual->NextEqual = next;

    // The first of its key hands its place in the bucket on.
    Entry** link = &GetBucket(entry->Hash);
    // A later duplicate is not in the chain; the search then ends at null and the ring is all that
    // changes.
    while (*link && *link != entry)
        link = &(*link)->NextInBucket;
    if (*link && next != entry) {
        next->NextInBucket = entry->NextInBucket;
        *link = next;
    } else if (*link) {
        *link = entry->NextInBucket;
    }
}

template <typename Keys> void KPairSet<Keys>::Relink() {
    // The old chains must be gone before the first Link, which would otherwise compare with keys
    // that have changed. Ages are given anew in the present order of the sequence.
    std::fill(mBuckets.begin(), mBuckets.end(), nullptr);
    mOnlyBucket = nullptr;
    mSortedCount = 0;
    mNextAge = 0;
    for (Entry* entry = mOrder.GetAt(0); entry; entry = mOrder.GetNext(entry))
        Link(entry);
}

template <typename Keys> void KPairSet<Keys>::Rehash() {
    // Duplicates outside the chains need the new hash too: one of them may take over the place in
    // the bucket later.
    for (Entry* entry = mOrder.GetAt(0); entry; entry = mOrder.GetNext(entry))
        entry->Hash = mKeys.Hash(entry->Key);
    // An entry moved to a later bucket is met again there, but its hash leads it back to the same
    // one. A single bucket needs no move.
    for (Entry*& chain : mBuckets)
        MoveChain(chain);
}

/// Without memory for more buckets, the set works on with longer chains.
template <typename Keys> void KPairSet<Keys>::GrowBuckets() {
    const int oldCount = mBuckets.GetCount();
    if (mBuckets.Resize(2 * std::max(kSmallSetCount, oldCount)) == oldCount)
        return;
    // GetBucket already leads to the new buckets here. Going from 16 to 32, an entry with hash
    // 0x15 moves from bucket 5 to 21; others stay where they were.
    MoveChain(mOnlyBucket);
    for (int i = 0; i < oldCount; ++i)
        MoveChain(mBuckets[i]);
}

template <typename Keys> void KPairSet<Keys>::MoveChain(Entry*& chain) {
    // The chain is emptied first because its entries may return to the same bucket.
    for (Entry* entry = std::exchange(chain, nullptr); entry;) {
        Entry*& bucket = GetBucket(entry->Hash);
        Entry* next = std::exchange(entry->NextInBucket, bucket);
        bucket = entry;
        entry = next;
    }
}

// The members are defined in this file alone, so the two kinds of set that the header declares
// extern are generated here.
template class KPairSet<KCharPtrKeys>;
template class KPairSet<KNumberKeys>;

// The text set.

void KCharPtrSet::SetCaseSensitive(bool caseSensitive) {
    mKeys.CaseSensitive = caseSensitive;
    if (GetCount() == 0) {
        // Without entries there are no hashes to keep, so the set is free to start hashing case.
        // Once filled, it can go from exact hashes to folded ones but not back.
        mKeys.HashesCase = caseSensitive;
    } else if (mKeys.HashesCase && !caseSensitive) {
        mKeys.HashesCase = false;
        Rehash();
    }
}

std::uintptr_t& KCharPtrSet::operator[](int index) {
    Sort();
    return mOrder.GetAt(index)->Value;
}

void KCharPtrSet::RemoveFromIndex(int index) {
    Sort();
    if (IsInside(index))
        RemoveEntry(mOrder.GetAt(index));
}

// The number set.

KSet& KSet::operator=(const KSet& other) {
    // Clear would release the very entries to be copied.
    if (this == &other)
        return *this;

    Clear();
    // Copying in sorted order gives the copy the same indexes and the same first pair for a
    // repeated key.
    other.Sort();
    for (const Entry* entry = other.mOrder.GetAt(0); entry; entry = mOrder.GetNext(entry))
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
    for (Entry* entry = mOrder.GetAt(0); entry;) {
        // The next entry is fetched first, since RemoveEntry releases this one.
        Entry* next = mOrder.GetNext(entry);
        if (entry->Value == value)
            RemoveEntry(entry);
        entry = next;
    }
    return GetCount() != oldCount;
}

bool KSet::RemoveFromIndex(int index) {
    if (!IsInside(index))
        return false;
    RemoveEntry(mOrder.GetAt(index));
    return true;
}

bool KSet::Swap() {
    // This changes keys under their hashes; until Relink has run, no key can be looked up. Pairs
    // (1, 5) and (2, 5), standing in that order, become (5, 1) and (5, 2), and 5 then answers 1.
    for (Entry* entry = mOrder.GetAt(0); entry; entry = mOrder.GetNext(entry))
        std::swap(entry->Key, entry->Value);
    Relink();
    return Sort();
}

} // namespace ozaplugins_200602_KBaselib
