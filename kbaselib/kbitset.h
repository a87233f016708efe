#pragma once

#include "kbaselib/kalloc.h"
#include "kbaselib/ksequence.h"

#include <cstddef>
#include <cstdint>

namespace ozaplugins_200602_KBaselib {

class KString;

enum kBitwiseOperation : int { kBitwiseAnd = 0, kBitwiseAndNot = 1, kBitwiseOr = 2, kBitwiseXor = 3 };

/// A set of non-negative integers, each held as one bit.
///
/// The bits lie in segments of 256, of which only those with members exist: a set whose members are far apart
/// stays small. All single questions and changes cost a logarithm.
class KBitSet {
public:
    K_SDK_ALLOCATED

    KBitSet() = default;
    KBitSet(const KBitSet&) = delete;
    KBitSet& operator=(const KBitSet&) = delete;
    ~KBitSet() { Clear(); }

    /// False for a negative bit, or when no memory is left.
    bool SetBit(int bit);
    void UnsetBit(int bit);
    void Clear();

    int GetCountOfSetBits() const { return mCountOfSetBits; }

    /// The lowest number that is not in the set.
    int GetFirstUnsetBit() const;

    // This set becomes its intersection with the other one, what the other one does not have, the union, or
    // what just one of them has.
    void And(const KBitSet& other) { ApplyOp(kBitwiseAnd, other); }
    void AndNot(const KBitSet& other) { ApplyOp(kBitwiseAndNot, other); }
    void Or(const KBitSet& other) { ApplyOp(kBitwiseOr, other); }
    void Xor(const KBitSet& other) { ApplyOp(kBitwiseXor, other); }
    void ApplyOp(kBitwiseOperation operation, const KBitSet& other);

    // Walks over the bits. They begin at from, at 0 without it; end behind the 32 bits in which to lies, and
    // behind those of the highest bit that was ever set; and see only set or only clear bits when there is a
    // filter. The answer is false when the walk stopped at a bit and true when it ran out.

    /// Stops at the first bit seen and writes its index, or -1.
    bool ForEachBit_FindNextSetBit(int& bit, void* data, const int* from, const int* to,
                                   const bool* filter) const;

    /// Stops at the first clear bit seen and writes its index to data, an int.
    bool ForEachBit_FindFirstUnsetBit(void* data, const int* from, const int* to, const bool* filter) const;

    /// Appends "1" or "0" for each bit seen to data, a KString.
    bool ForEachBit_PrintBit(void* data, const int* from, const int* to, const bool* filter) const;

    /// Appends how many segments, bits and bytes the set has; Print appends all its bits as well.
    void PrintStatistics(KString& text) const;
    void Print(KString& text) const;

private:
    using Unit = std::uint32_t;
    using BitCallback = bool (*)(int bit, bool isSet, void* data);

    static constexpr int kUnitPowerOf2 = 5;
    static constexpr int kBitsInUnit = 1 << kUnitPowerOf2;
    static constexpr int kUnitsInSegment = 8;
    static constexpr int kBitsInSegment = kUnitsInSegment * kBitsInUnit;

    struct KBitSegment : KSequencePlace {
        explicit KBitSegment(int index) : Index(index) {}

        Unit& GetUnit(int bit) { return Units[bit % kBitsInSegment / kBitsInUnit]; }
        int CountBits() const;

        /// The first bit is the index times the bits in a segment.
        int Index;
        Unit Units[kUnitsInSegment] = {};
    };

    int FindSegmentIndex(int index) const;
    KBitSegment* FindSegment(int index) const;
    KBitSegment* GuarantySegment(int index);
    void SegmentChanged(KBitSegment* segment);
    static void DestroySegment(KBitSegment* segment);
    bool ForEachBit(BitCallback callback, void* data, const int* from, const int* to,
                    const bool* filter) const;

    KSequence<KBitSegment> mSegments;
    /// The indexes of the segments that have all their bits; null while there are none.
    KBitSet* mFullSegments = nullptr;
    int mCountOfSetBits = 0;
    /// Where the 32 bits of the highest bit end that was ever set.
    std::int64_t mEnd = 0;
};

} // namespace ozaplugins_200602_KBaselib
