#include "kbaselib/kbitset.h"

#include "kbaselib/kpool.h"
#include "kbaselib/kstring.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstring>
#include <limits>

namespace ozaplugins_200602_KBaselib {

namespace {

// A segment takes in what lies up to this many units away: a gap of 256 bits costs less than another segment.
constexpr int kSegmentDistanceInUnits = 256 / 32 + 1;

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

bool KBitSetFindFirstUnsetBit(int bit, bool isSet, void* data) {
    return isSet || StoreIndex(bit, isSet, data);
}

bool PrintBit(int, bool isSet, void* data) {
    return static_cast<KArrayTemplate<char>*>(data)->Add(isSet ? '1' : '0') >= 0;
}

} // namespace

// Segments.

KBitSet::KXRange KBitSet::KXRange::GetSurroundings() const {
    return {std::max(First - kSegmentDistanceInUnits, 0), Count + 2 * kSegmentDistanceInUnits};
}

KBitSet::KXRange KBitSet::KXRange::GetUnion(const KXRange& other) const {
    const int first = std::min(First, other.First);
    return {first, std::max(GetEnd(), other.GetEnd()) - first};
}

KBitSet::KBitSegment* KBitSet::CreateSegment(const KXRange& range) {
    KMemoryReusePool::KXAllocStd allocator;
    KMemoryReusePool* pool = GetPool();
    const std::size_t unitBytes = range.Count * sizeof(Unit);
    void* block = pool ? pool->Alloc(allocator, sizeof(KBitSegment) + unitBytes) : nullptr;
    if (!block)
        return nullptr;

    auto* segment = static_cast<KBitSegment*>(block);
    segment->Range = range;
    std::memset(segment->GetUnits(), 0, unitBytes);
    return segment;
}

void KBitSet::DestroySegment(KBitSegment* segment) {
    KMemoryReusePool::KXAllocStd allocator;
    if (KMemoryReusePool* pool = GetPool())
        pool->Free(allocator, segment);
}

KBitSet::KBitSegment* KBitSet::FindSegment(const KXRange& range) const {
    const auto endsBefore = [](const KBitSegment* segment, int unit) {
        return segment->Range.GetEnd() <= unit;
    };
    KBitSegment** found = std::lower_bound(mSegments.begin(), mSegments.end(), range.First, endsBefore);
    return found != mSegments.end() && (*found)->Range.Contains(range) ? *found : nullptr;
}

/// The segment that holds all units of the range, made or extended for it if need be; null when no memory is
/// left.
KBitSet::KBitSegment* KBitSet::GuarantySegment(const KXRange& range) {
    if (KBitSegment* segment = FindSegment(range))
        return segment;

    // Find the segments near the range. Each one makes it longer, and may bring in the next.
    int first = 0;
    while (first < mSegments.GetCount() && mSegments[first]->Range.GetEnd() <= range.GetSurroundings().First)
        ++first;
    int end = first;
    KXRange joined = range;
    while (end < mSegments.GetCount() && joined.GetSurroundings().Overlaps(mSegments[end]->Range))
        joined = joined.GetUnion(mSegments[end++]->Range);

    // Put one segment in their place.
    KBitSegment* segment = CreateSegment(joined);
    if (!segment || mSegments.InsertAt(first, segment) < 0) {
        if (segment)
            DestroySegment(segment);
        return nullptr;
    }
    for (; end > first; --end) {
        KBitSegment* old = mSegments.RemoveAt(first + 1);
        std::copy_n(old->GetUnits(), old->Range.Count, &segment->GetUnit(old->Range.First));
        DestroySegment(old);
    }
    return segment;
}

// Bits.

void KBitSet::SetBit(int bit) {
    if (bit < 0)
        return;
    const int unit = bit / kBitsInUnit;
    if (KBitSegment* segment = GuarantySegment({unit, 1}))
        segment->GetUnit(unit) |= Unit(1) << bit % kBitsInUnit;
    mCountOfSetBits = -1;
}

void KBitSet::UnsetBit(int bit) {
    const int unit = bit >> kUnitPowerOf2;
    if (KBitSegment* segment = FindSegment({unit, 1})) {
        segment->GetUnit(unit) &= ~(Unit(1) << bit % kBitsInUnit);
        mCountOfSetBits = -1;
    }
}

void KBitSet::Clear() {
    for (KBitSegment* segment : mSegments)
        DestroySegment(segment);
    mSegments.Clear();
    mCountOfSetBits = -1;
}

int KBitSet::GetCountOfSetBits() const {
    if (mCountOfSetBits < 0) {
        mCountOfSetBits = 0;
        for (KBitSegment* segment : mSegments) {
            for (int i = 0; i < segment->Range.Count; ++i)
                mCountOfSetBits += std::popcount(segment->GetUnits()[i]);
        }
    }
    return mCountOfSetBits;
}

int KBitSet::GetFirstUnsetBit() const {
    constexpr Unit kAllBits = ~Unit(0);
    int unit = 0;
    for (KBitSegment* segment : mSegments) {
        if (segment->Range.First > unit)
            break;
        while (unit < segment->Range.GetEnd() && segment->GetUnit(unit) == kAllBits)
            ++unit;
        if (unit < segment->Range.GetEnd())
            return unit * kBitsInUnit + std::countr_one(segment->GetUnit(unit));
    }
    return unit * kBitsInUnit;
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
        for (const KBitSegment* segment : other.mSegments)
            GuarantySegment(segment->Range);
    }

    for (KBitSegment* segment : mSegments) {
        for (int unit = segment->Range.First; unit < segment->Range.GetEnd(); ++unit) {
            KBitSegment* others = other.FindSegment({unit, 1});
            segment->GetUnit(unit) = apply(segment->GetUnit(unit), others ? others->GetUnit(unit) : 0);
        }
    }
    mCountOfSetBits = -1;
    if (GetCountOfSetBits() == 0)
        Clear();
}

// Walks.

bool KBitSet::ForEachBit(BitCallback callback, void* data, const int* from, const int* to,
                         const bool* filter) const {
    std::int64_t bit = from ? std::max(*from, 0) : 0;
    const std::int64_t end = to ? (std::int64_t(*to >> kUnitPowerOf2) + 1) * kBitsInUnit
                                : std::numeric_limits<std::int64_t>::max();

    for (KBitSegment* segment : mSegments) {
        if (filter && *filter)
            bit = std::max(bit, segment->GetFirstBit());
        for (; bit < std::min(end, segment->GetEndBit()); ++bit) {
            const int unit = static_cast<int>(bit / kBitsInUnit);
            const bool isSet =
                bit >= segment->GetFirstBit() && segment->GetUnit(unit) >> bit % kBitsInUnit & 1;
            if ((!filter || *filter == isSet) && !callback(static_cast<int>(bit), isSet, data))
                return false;
        }
        if (to && bit >= *to)
            break;
    }
    return true;
}

bool KBitSet::ForEachBit_FindNextSetBit(int& bit, void*, const int* from, const int* to,
                                        const bool* filter) const {
    int found = -1;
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
    std::size_t bytes = sizeof(KBitSet) + mSegments.GetCount() * sizeof(KBitSegment*);
    for (const KBitSegment* segment : mSegments)
        bytes += sizeof(KBitSegment) + segment->Range.Count * sizeof(Unit);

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
