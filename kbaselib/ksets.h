#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/ksequence.h"

#include <cstdint>

namespace ozaplugins_200602_KBaselib {

/// Compares as strcasecmp does, with only the letters of ASCII folded, whatever the host's locale.
int kCompareNoCase(const char* a, const char* b);

/// What KCharPtrSet and KSet share: pairs of a key and a value, which is a number or an address.
///
/// Looking a key up costs the same however large the set is. An index is a position in the order of the
/// keys; asking for one first sorts in what was added since. It costs a logarithm, as adding and removing do.
///
/// A key may be added several times: all pairs stay, in the order of adding, and the first one answers for
/// the key. The value 0 also stands for a missing key. The set does not own what a value refers to.
template <typename Keys> class KPairSet {
public:
    K_SDK_ALLOCATED

    using KeyType = typename Keys::KeyType;

    struct Pair {
        KeyType Key;
        std::uintptr_t Value;
    };

    KPairSet(const KPairSet&) = delete;
    KPairSet& operator=(const KPairSet&) = delete;

    int GetCount() const { return mOrder.GetCount(); }

    /// False when no memory is left.
    bool Add(KeyType key, std::uintptr_t value);

    /// The value, and on request its index; 0 and -1 for a missing key.
    std::uintptr_t Get(KeyType key, int* index = nullptr) const;

    /// The pair itself, null when the key is missing. It stays in place until it is removed; its key must not
    /// be changed.
    Pair* FindEqual(KeyType key) const;

    /// The value at an index and its key; 0, and the key untouched, for an index outside the set.
    std::uintptr_t GetFromIndex(int index, KeyType* key = nullptr) const;

    /// False when the key is missing or its value is 0; such a pair stays.
    bool Remove(KeyType key);

    void Clear();
    /// The same, and calls the function with each value before, in no particular order.
    template <typename Release> void Clear(Release release) {
        for (const Entry* entry : mOrder)
            release(entry->Value);
        Clear();
    }

    /// Indexed operations do this themselves.
    bool Sort() const;

protected:
    struct Entry : Pair, KSequencePlace {
        std::uint32_t Hash;
        /// Lower than that of every entry added later.
        std::uint32_t Age;
        Entry* NextInBucket;
        Entry* NextEqual;
        Entry* PreviousEqual;
    };

    KPairSet() = default;
    ~KPairSet() { Clear(); }

    bool IsInside(int index) const { return index >= 0 && index < GetCount(); }
    void RemoveEntry(Entry* entry);

    /// Makes all links and the order anew, after keys have changed.
    void Relink();
    /// Finds new buckets for all entries, after keys are hashed in another way.
    void Rehash();

    Keys mKeys;

    /// The first mSortedCount entries are in the order of their keys, the others in that of adding.
    mutable KSequence<Entry> mOrder;

private:
    Entry*& GetBucket(std::uint32_t hash) const;
    Entry* FindFirst(KeyType key) const;
    void Link(Entry* entry);
    void Unlink(Entry* entry);
    void GrowBuckets();
    void MoveChain(Entry*& chain);
    bool IsBefore(const Entry* a, const Entry* b) const;
    int GetSortedIndex(const Entry* entry) const;

    mutable int mSortedCount = 0;
    /// How the keys were compared for that order.
    mutable Keys mSortedKeys;
    std::uint32_t mNextAge = 0;

    // Each bucket is a chain with one entry for each key: the first one added. From there, NextEqual leads
    // round all entries with exactly that key. A small set has one bucket only.
    KArrayTemplate<Entry*> mBuckets;
    mutable Entry* mOnlyBucket = nullptr;
};

/// How KCharPtrSet compares its keys, and where it keeps them.
struct KCharPtrKeys {
    using KeyType = const char*;

    bool CaseSensitive = false;
    /// Keys that differ only in case then have buckets of their own, and are not found without regard to it.
    bool HashesCase = false;

    bool operator==(const KCharPtrKeys&) const = default;
    int Compare(const char* a, const char* b) const;
    static bool AreSame(const char* a, const char* b);
    std::uint32_t Hash(const char* key) const;
    static std::size_t GetStoredSize(const char* key);
    static const char* Store(const char* key, void* place);
};

/// The same for KSet, whose keys need no place of their own.
struct KNumberKeys {
    using KeyType = std::uintptr_t;

    bool operator==(const KNumberKeys&) const = default;
    static int Compare(std::uintptr_t a, std::uintptr_t b) { return a < b ? -1 : a > b; }
    static bool AreSame(std::uintptr_t a, std::uintptr_t b) { return a == b; }
    static std::uint32_t Hash(std::uintptr_t key);
    static std::size_t GetStoredSize(std::uintptr_t) { return 0; }
    static std::uintptr_t Store(std::uintptr_t key, void*) { return key; }
};

extern template class KPairSet<KCharPtrKeys>;
extern template class KPairSet<KNumberKeys>;

/// A set whose keys are texts. It copies them, and compares them without regard to case unless told
/// otherwise.
class KCharPtrSet : public KPairSet<KCharPtrKeys> {
public:
    /// Each pair has its own block, whatever pairsPerBlock says.
    explicit KCharPtrSet(int /*pairsPerBlock*/ = 16) {}

    /// May change between two questions at no cost, but for the first change of a set that was case-sensitive
    /// while empty. Only the first index asked for afterwards takes a sort.
    void SetCaseSensitive(bool caseSensitive);

    /// The value at an index, which must lie in the set.
    std::uintptr_t& operator[](int index);

    /// An index outside the set changes nothing.
    void RemoveFromIndex(int index);
};

/// A set whose keys are numbers or addresses.
class KSet : public KPairSet<KNumberKeys> {
public:
    /// Each pair has its own block, whatever pairsPerBlock says.
    explicit KSet(int /*pairsPerBlock*/ = 16) {}
    KSet(const KSet& other) : KSet() { *this = other; }
    KSet& operator=(const KSet& other);

    /// Replaces the value of a key; false when the key is missing.
    bool SetItem(std::uintptr_t key, std::uintptr_t value);

    /// Removes all pairs with this value; false when there are none.
    bool RemoveItem(std::uintptr_t value);

    /// Does not sort: what was added since an index was last asked for still stands at the end. False for an
    /// index outside the set.
    bool RemoveFromIndex(int index);

    /// Makes the keys values and the values keys.
    bool Swap();
};

} // namespace ozaplugins_200602_KBaselib
