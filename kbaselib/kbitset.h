#pragma once

#include "kbaselib/karray.h"

#include <cstdint>

namespace ozaplugins_200602_KBaselib {

class KString;

enum kBitwiseOperation : int { kBitwiseAnd = 0, kBitwiseAndNot = 1, kBitwiseOr = 2, kBitwiseXor = 3 };

/// A set of non-negative integers, each held as one bit.
///
/// The bits lie in segments, so that a set whose members are far apart stays small. A new member extends a
/// segment that is near, and begins one of its own elsewhere.
class KBitSet {
public:
    KBitSet() = default;
    KBitSet(const KBitSet&) = delete;
    KBitSet& operator=(const KBitSet&) = delete;
    ~KBitSet() { Clear(); }

    /// Negative bits are ignored.
    void SetBit(int bit);
    void UnsetBit(int bit);
    void Clear();

    int GetCountOfSetBits() const;

    /// The lowest number that is not in the set.
    int GetFirstUnsetBit() const;

    // This set becomes its intersection with the other one, what the other one does not have, the union, or
    // what just one of them has.
    void And(const KBitSet& other) { ApplyOp(kBitwiseAnd, other); }
    void AndNot(const KBitSet& other) { ApplyOp(kBitwiseAndNot, other); }
    void Or(const KBitSet& other) { ApplyOp(kBitwiseOr, other); }
    void Xor(const KBitSet& other) { ApplyOp(kBitwiseXor, other); }
    void ApplyOp(kBitwiseOperation operation, const KBitSet& other);

    // Walks over the bits up to the end of the last segment. They begin at from, at 0 without it; end behind
    // the 32 bits in which to lies; and see only set or only clear bits when there is a filter. The answer is
    // false when the walk stopped at a bit and true when it ran out.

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

    /// A run of units.
    struct KXRange {
        int First;
        int Count;

        int GetEnd() const { return First + Count; }
        bool Overlaps(const KXRange& other) const { return First < other.GetEnd() && other.First < GetEnd(); }
        bool Contains(const KXRange& other) const {
            return First <= other.First && other.GetEnd() <= GetEnd();
        }
        KXRange GetSurroundings() const;
        KXRange GetUnion(const KXRange& other) const;
    };

    /// The units follow their range in the same block.
    struct KBitSegment {
        KXRange Range;

        Unit* GetUnits() { return reinterpret_cast<Unit*>(this + 1); }
        Unit& GetUnit(int unit) { return GetUnits()[unit - Range.First]; }
        std::int64_t GetFirstBit() const { return std::int64_t(Range.First) * kBitsInUnit; }
        std::int64_t GetEndBit() const { return std::int64_t(Range.GetEnd()) * kBitsInUnit; }
    };

    static KBitSegment* CreateSegment(const KXRange& range);
    static void DestroySegment(KBitSegment* segment);
    KBitSegment* FindSegment(const KXRange& range) const;
    KBitSegment* GuarantySegment(const KXRange& range);
    bool ForEachBit(BitCallback callback, void* data, const int* from, const int* to,
                    const bool* filter) const;

    /// In ascending order, and never overlapping.
    KArrayTemplate<KBitSegment*> mSegments;

    /// -1 when it has to be counted.
    mutable int mCountOfSetBits = -1;
};

} // namespace ozaplugins_200602_KBaselib
