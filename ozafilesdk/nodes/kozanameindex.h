#pragma once

#include "kbaselib/kalloc.h"
#include "kbaselib/karray.h"
#include "kbaselib/knamespaces.h"

#include <cstdint>

namespace ozaplugins_200602 {

class KOzaObject;

/// Finds scene objects by their current names, with regard to case. It follows objects that are renamed and
/// forgets those that go.
///
/// Several objects may have one name: they keep the order in which they were added.
class KOzaNameIndex {
public:
    K_SDK_ALLOCATED

    KOzaNameIndex() = default;
    ~KOzaNameIndex();
    KOzaNameIndex(const KOzaNameIndex&) = delete;
    KOzaNameIndex& operator=(const KOzaNameIndex&) = delete;

    void Add(KOzaObject& object);
    void Remove(KOzaObject& object);

    /// The object with that number among those of the name; null when there are not as many. Asking for one
    /// after the other costs no more than walking over them.
    KOzaObject* Find(const char* name, int index = 0) const;

private:
    friend class KOzaObject;

    /// An object in one index. The object knows its entries.
    struct Entry {
        K_SDK_ALLOCATED
        KOzaObject* Object;
        KOzaNameIndex* Index;
        Entry* NextOfObject;
        Entry* Previous; ///< in the bucket
        Entry* Next;
        std::uint32_t Hash;
        std::uint32_t Sequence; ///< of adding
    };
    struct Bucket {
        Entry* First;
        Entry* Last;
    };

    static void ObjectRenamed(KOzaObject& object);
    static void ObjectDestroyed(KOzaObject& object);

    void Link(Entry* entry);
    void Unlink(Entry* entry);
    void Delete(Entry* entry);
    void Grow();
    Bucket& GetBucket(std::uint32_t hash) const { return mBuckets[hash & (mBuckets.GetCount() - 1)]; }

    KArrayTemplate<Bucket> mBuckets;
    int mCount = 0;
    std::uint32_t mNextSequence = 0;

    /// The last answer, from which a search for the next object of the same name goes on.
    mutable const Entry* mFound = nullptr;
    mutable int mFoundIndex = 0;
};

} // namespace ozaplugins_200602
