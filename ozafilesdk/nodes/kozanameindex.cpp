/*
 * Keeps named objects in a hash table whose buckets are chains sorted by the order of adding, so
 * that Find can number namesakes. Each entry sits in two lists: its bucket, and the list that
 * starts at the object's mNameEntries, through which a renamed or destroyed object reaches its
 * entries in every index. Link and Unlink drop the remembered answer of Find, as its number may no
 * longer hold.
 */
#include "ozafilesdk/nodes/kozanameindex.h"

#include "kbaselib/ksets.h"
#include "ozafilesdk/nodes/kozaobject.h"

#include <cstring>

namespace ozaplugins_200602 {

namespace {

/// FNV-1a, which tells names apart that differ only in their number.
std::uint32_t Hash(const char* name) {
    std::uint32_t hash = 2166136261u;
    for (; *name; ++name)
        hash = (hash ^ static_cast<unsigned char>(*name)) * 16777619u;
    // GetBucket looks at the low bits alone, so the high ones are mixed into them.
    return hash ^ (hash >> 15);
}

} // namespace

KOzaNameIndex::~KOzaNameIndex() {
    for (const Bucket& bucket : mBuckets) {
        while (bucket.First)
            Delete(bucket.First);
    }
}

void KOzaNameIndex::Add(KOzaObject& object) {
    // The first Add makes 16 buckets, the 17th entry doubles them to 32.
    if (mCount >= mBuckets.GetCount())
        Grow();
    auto* entry = new Entry{&object, this, object.mNameEntries, nullptr, nullptr, 0, mNextSequence++};
    object.mNameEntries = entry;
    entry->Hash = Hash(object.GetName());
    Link(entry);
    ++mCount;
}

void KOzaNameIndex::Remove(KOzaObject& object) {
    Entry* entry = object.mNameEntries;
    while (entry && entry->Index != this)
        entry = entry->NextOfObject;
    if (entry)
        Delete(entry);
}

KOzaObject* KOzaNameIndex::Find(const char* name, int index) const {
    if (!name || index < 0 || mCount == 0)
        return nullptr;

    // Go on from the last answer when it lies on the way.
    const std::uint32_t hash = Hash(name);
    const Entry* entry = GetBucket(hash).First;
    int found = 0;
    // After Find("a", 2), a search for number 3 starts at that entry with found = 2; a smaller
    // number starts at the head of the bucket again.
    if (mFound && mFoundIndex <= index && std::strcmp(mFound->Object->GetName(), name) == 0) {
        entry = mFound;
        found = mFoundIndex;
    }

    for (; entry; entry = entry->Next) {
        if (entry->Hash != hash || std::strcmp(entry->Object->GetName(), name) != 0)
            continue;
        if (found == index) {
            mFound = entry;
            mFoundIndex = index;
            return entry->Object;
        }
        ++found;
    }
    return nullptr;
}

void KOzaNameIndex::ObjectRenamed(KOzaObject& object) {
    for (Entry* entry = object.mNameEntries; entry; entry = entry->NextOfObject) {
        // Unlink finds the bucket through the stored hash, so it has to run before the hash is
        // replaced.
        entry->Index->Unlink(entry);
        entry->Hash = Hash(object.GetName());
        entry->Index->Link(entry);
    }
}

void KOzaNameIndex::ObjectDestroyed(KOzaObject& object) {
    while (object.mNameEntries)
        object.mNameEntries->Index->Delete(object.mNameEntries);
}

/// Enters it behind all that were added earlier. Usually these are all or, when many are renamed from the
/// last to the first, none: so its place is looked for from both ends.
void KOzaNameIndex::Link(Entry* entry) {
    Bucket& bucket = GetBucket(entry->Hash);
    Entry* previous = bucket.Last;
    Entry* next = bucket.First;
    while (previous && previous->Sequence > entry->Sequence && next->Sequence < entry->Sequence) {
        previous = previous->Previous;
        next = next->Next;
    }
    // With 1, 4, 9 in the bucket, 6 stops at previous = 4 and goes behind it, while 2 stops at
    // next = 4 and goes before it.
    if (previous && previous->Sequence > entry->Sequence)
        previous = next->Previous;
    else
        next = previous ? previous->Next : bucket.First;

    entry->Previous = previous;
    entry->Next = next;
    (previous ? previous->Next : bucket.First) = entry;
    (next ? next->Previous : bucket.Last) = entry;
    mFound = nullptr;
}

void KOzaNameIndex::Unlink(Entry* entry) {
    Bucket& bucket = GetBucket(entry->Hash);
    (entry->Previous ? entry->Previous->Next : bucket.First) = entry->Next;
    (entry->Next ? entry->Next->Previous : bucket.Last) = entry->Previous;
    mFound = nullptr;
}

void KOzaNameIndex::Delete(Entry* entry) {
    Unlink(entry);
    Entry** link = &entry->Object->mNameEntries;
    while (*link != entry)
        link = &(*link)->NextOfObject;
    *link = entry->NextOfObject;
    delete entry;
    --mCount;
}

void KOzaNameIndex::Grow() {
    const KArrayTemplate<Bucket> old = mBuckets;
    mBuckets.Clear();
    // The count stays a power of two, which the mask in GetBucket needs.
    mBuckets.Resize(old.GetCount() ? old.GetCount() * 2 : 16);

    // Taken out in their order, entries of one name keep it.
    for (const Bucket& bucket : old) {
        for (Entry* entry = bucket.First; entry;) {
            // Link overwrites entry->Next, so the old successor is saved first.
            Entry* next = entry->Next;
            Link(entry);
            entry = next;
        }
    }
}

} // namespace ozaplugins_200602
