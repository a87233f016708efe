/*
 * Holds a sparse set of integers as 256-bit segments, sorted by index. SetBit makes the segment it
 * needs, and SegmentChanged, called after a segment's bits have changed, notes full segments in a
 * nested KBitSet and destroys empty ones. GetFirstUnsetBit uses that nested set to pass over full
 * segments without scanning them. The walks share ForEachBit, which hands bits to a callback until
 * one answers false. All sets take their segments from one global pool.
 */
#include "kbaselib/kbitset.h"

#include "kbaselib/karray.h"
#include "kbaselib/kpool.h"
#include "kbaselib/kstring.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <limits>
#include <new>
#include <utility>

namespace ozaplugins_200602_KBaselib {

namespace {

/// Null when no memory is left for a pool.
KMemoryReusePool* GetPool() {
    constexpr std::size_t kMaxSize = 131072;
    constexpr int kShift = 2;
    constexpr std::size_t kHeldBytesLimit = 2097152;

    // Bit sets may exist before the library starts and after it stops; there are no registered pools then.
    if (!GetGlobalBitVectorPool())
        SetGlobalBitVectorPool(KMemoryReusePool::Create(kMaxSize, kShift, 0, kHeldBytesLimit));
    if (!GetGlobalBitVectorPool())
        SetGlobalBitVectorPool(new KMemoryReusePool(kMaxSize, kShift, 0, kHeldBytesLimit));
    return GetGlobalBitVectorPool();
}

bool StoreIndex(int bit, bool, void* data) {
    *static_cast<int*>(data) = bit;
    return false;
}

// Answers true for a set bit, so that the walk goes on, and stores the first clear one, which
// stops it.
bool KBitSetFindFirstUnsetBit(int bit, bool isSet, void* data) {
    return isSet || StoreIndex(bit, isSet, data);
}

bool PrintBit(int, bool isSet, void* data) {
    return static_cast<KArrayTemplate<char>*>(data)->Add(isSet ? '1' : '0') >= 0;
}

} // namespace

// Segments.

int KBitSet::KBitSegment::CountBits() const {
    int count = 0;
    for (const Unit unit : Units)
        count += std::popcount(unit);
    return count;
}

// The place where the segment with this index stands or, if there is none, belongs. Inserting
// there keeps the segments in rising order, which ForEachBit relies on.
int KBitSet::FindSegmentIndex(int index) const {
    return mSegments.FindIndex([index](const KBitSegment* segment) { return segment->Index < index; });
}

KBitSet::KBitSegment* KBitSet::FindSegment(int index) const {
    KBitSegment* segment = mSegments.GetAt(FindSegmentIndex(index));
    return segment && segment->Index == index ? segment : nullptr;
}

/// Makes the segment if need be; null when no memory is left.
KBitSet::KBitSegment* KBitSet::GuarantySegment(int index) {
    if (KBitSegment* segment = FindSegment(index))
        return segment;

    KMemoryReusePool::KXAllocStd allocator;
    KMemoryReusePool* pool = GetPool();
    void* block = pool ? pool->Alloc(allocator, sizeof(KBitSegment)) : nullptr;
    if (!block)
        return nullptr;
    auto* segment = new (block) KBitSegment(index);
    mSegments.InsertAt(FindSegmentIndex(index), segment);
    return segment;
}

void KBitSet::DestroySegment(KBitSegment* segment) {
    KMemoryReusePool::KXAllocStd allocator;
    // GetPool would make a new pool here just to give a block back.
    if (KMemoryReusePool* pool = GetGlobalBitVectorPool())
        pool->Free(allocator, segment);
    else
        KMemoryReusePool::FreeWithoutPool(allocator, segment);
}

/// Notes whether the segment is full now, and destroys it when it is empty.
void KBitSet::SegmentChanged(KBitSegment* segment) {
    const int count = segment->CountBits();
    if (count == kBitsInSegment) {
        if (!mFullSegments)
            mFullSegments = new KBitSet;
        if (mFullSegments)
            mFullSegments->SetBit(segment->Index);
        return;
    }
    if (mFullSegments)
        mFullSegments->UnsetBit(segment->Index);
    // The segment is gone after this, so a caller must not touch it once SegmentChanged has
    // returned.
    if (count == 0) {
        mSegments.Remove(segment);
        DestroySegment(segment);
    }
}

// Bits.

bool KBitSet::SetBit(int bit) {
    KBitSegment* segment = bit >= 0 ? GuarantySegment(bit / kBitsInSegment) : nullptr;
    if (!segment)
        return false;

    Unit& unit = segment->GetUnit(bit);
    // Bit 300 lies in segment 1, there in unit 1 (300 % 256 / 32), and in that at position 12 (300
    // % 32).
    const Unit mask = Unit(1) << bit % kBitsInUnit;
    if (unit & mask)
        return true;
    unit |= mask;
    ++mCountOfSetBits;
    // Bit 300 moves the end to 320. The sum needs 64 bits: for the highest int, the end is
    // 2147483648.
    mEnd = std::max(mEnd, (std::int64_t(bit) / kBitsInUnit + 1) * kBitsInUnit);
    SegmentChanged(segment);
    return true;
}

void KBitSet::UnsetBit(int bit) {
    KBitSegment* segment = bit >= 0 ? FindSegment(bit / kBitsInSegment) : nullptr;
    // The mask is made for a negative bit as well; & keeps the shift within 0 to 31, where % would
    // give a negative one.
    const Unit mask = Unit(1) << (bit & (kBitsInUnit - 1));
    if (!segment || !(segment->GetUnit(bit) & mask))
        return;
    segment->GetUnit(bit) &= ~mask;
    --mCountOfSetBits;
    SegmentChanged(segment);
}

void KBitSet::Clear() {
    mSegments.Clear(DestroySegment);
    delete std::exchange(mFullSegments, nullptr);
    mCountOfSetBits = 0;
    mEnd = 0;
}

// With 0 to 299 in the set, segment 0 is full and the nested set answers 1. The search starts at
// bit 256, passes the full unit that ends at 287, and adds the 12 low ones of the next unit to
// 288, which gives 300.
int KBitSet::GetFirstUnsetBit() const {
    // A full segment is missing among the full ones when there was no memory to note it.
    int index = mFullSegments ? mFullSegments->GetFirstUnsetBit() : 0;
    KBitSegment* segment = FindSegment(index);
    while (segment && segment->CountBits() == kBitsInSegment)
        segment = FindSegment(++index);

    int bit = index * kBitsInSegment;
    // Ends within the segment, as the loop above passed over the full ones. Without a segment, its
    // first bit is the answer.
    while (segment && segment->GetUnit(bit) == ~Unit(0))
        bit += kBitsInUnit;
    return segment ? bit + std::countr_one(segment->GetUnit(bit)) : bit;
}

// Set operations.

void KBitSet::ApplyOp(kBitwiseOperation operation, const KBitSet& other) {
    const auto apply = [operation](Unit own, Unit others) {
        switch (operation) {
        case kBitwiseAnd:
            return own & others;
        case kBitwiseAndNot:
            return own & ~others;
        case kBitwiseOr:
            return own | others;
        case kBitwiseXor:
            return own ^ others;
        }
        return own;
    };

    // What only the other set covers matters to the operations that add bits.
    if (operation == kBitwiseOr || operation == kBitwiseXor) {
        for (KBitSegment* others = other.mSegments.GetAt(0); others; others = mSegments.GetNext(others))
            GuarantySegment(others->Index);
        // Walks stop at mEnd, so it must cover the bits taken over from the other set.
        mEnd = std::max(mEnd, other.mEnd);
    }

    // With itself, a set must not lose a segment before it was looked at.
    for (KBitSegment* segment = mSegments.GetAt(0); segment;) {
        // SegmentChanged may destroy this segment, so its successor is fetched first.
        KBitSegment* next = mSegments.GetNext(segment);
        const KBitSegment* others = other.FindSegment(segment->Index);
        mCountOfSetBits -= segment->CountBits();
        // A segment that the other set lacks counts as zeros: And empties the own one, the other
        // operations keep it.
        for (int i = 0; i < kUnitsInSegment; ++i)
            segment->Units[i] = apply(segment->Units[i], others ? others->Units[i] : 0);
        mCountOfSetBits += segment->CountBits();
        SegmentChanged(segment);
        segment = next;
    }
    if (mCountOfSetBits == 0)
        Clear();
}

// Walks.

bool KBitSet::ForEachBit(BitCallback callback, void* data, const int* from, const int* to,
                         const bool* filter) const {
    const bool onlySet = filter && *filter;
    // The unit of to is walked whole: 40 gives an end of 64. A negative to gives an end of 0 or
    // less, so that no bit is seen.
    const std::int64_t end =
        to ? std::min(mEnd, (std::int64_t(*to >> kUnitPowerOf2) + 1) * kBitsInUnit) : mEnd;
    std::int64_t bit = from ? std::max(*from, 0) : 0;

    KBitSegment* segment = mSegments.GetAt(FindSegmentIndex(static_cast<int>(bit / kBitsInSegment)));
    for (; bit < end; ++bit) {
        // One step is enough, since the bit rises by one and jumps no further than to the current
        // segment.
        if (segment && segment->Index < bit / kBitsInSegment)
            segment = mSegments.GetNext(segment);

        // Between two segments, all bits are clear.
        if (onlySet && !segment)
            break;
        // Skips the gap: with segment 3 next, bit 10 becomes 768. That may lie beyond the end,
        // which is therefore checked again below.
        if (onlySet)
            bit = std::max(bit, std::int64_t(segment->Index) * kBitsInSegment);

        const int shown = static_cast<int>(bit);
        const bool isSet = segment && segment->Index == bit / kBitsInSegment &&
                           segment->GetUnit(shown) >> shown % kBitsInUnit & 1;
        if (bit < end && (!filter || *filter == isSet) && !callback(shown, isSet, data))
            return false;
    }
    return true;
}

bool KBitSet::ForEachBit_FindNextSetBit(int& bit, void*, const int* from, const int* to,
                                        const bool* filter) const {
    int found = -1;
    // Unless the filter asks for set bits, a clear one is a hit as well. When the walk runs out,
    // found is still -1.
    const bool ranOut = ForEachBit(StoreIndex, &found, from, to, filter);
    bit = found;
    return ranOut;
}

bool KBitSet::ForEachBit_FindFirstUnsetBit(void* data, const int* from, const int* to,
                                           const bool* filter) const {
    return ForEachBit(KBitSetFindFirstUnsetBit, data, from, to, filter);
}

bool KBitSet::ForEachBit_PrintBit(void* data, const int* from, const int* to, const bool* filter) const {
    KArrayTemplate<char> bits;
    const bool ranOut = ForEachBit(PrintBit, &bits, from, to, filter);
    if (bits.GetCount() > 0)
        static_cast<KString*>(data)->AppendN(bits.GetArray(), bits.GetCount());
    return ranOut;
}

void KBitSet::PrintStatistics(KString& text) const {
    std::size_t bytes = 0;
    // The nested set of full segments can have one of its own, so the chain is followed to its
    // end.
    for (const KBitSet* set = this; set; set = set->mFullSegments)
        bytes += sizeof(KBitSet) + set->mSegments.GetCount() * sizeof(KBitSegment);

    char statistics[128];
    std::snprintf(
        statistics, sizeof(statistics), "this:%p, SegmentsCount:%d, BitsCount:%d, MemUsage:%d bytes",
        static_cast<const void*>(this), mSegments.GetCount(), GetCountOfSetBits(), static_cast<int>(bytes));
    text += statistics;
}

void KBitSet::Print(KString& text) const {
    PrintStatistics(text);
    text += " {\n";
    ForEachBit_PrintBit(&text, nullptr, nullptr, nullptr);
    text += "\n}";
}

} // namespace ozaplugins_200602_KBaselib
