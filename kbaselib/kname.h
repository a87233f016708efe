#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/kbitset.h"
#include "kbaselib/knumbertext.h"
#include "kbaselib/ksequence.h"
#include "kbaselib/ksets.h"
#include "kbaselib/kstring.h"

#include <cstdint>

namespace ozaplugins_200602_KBaselib {

/// The name that an object first got, the one that it bears now, and the namespace that it belongs to.
class KName {
public:
    K_SDK_ALLOCATED

    explicit KName(const char* name = "") : mInitialName(name), mCurrentName(name) {}

    /// Copies take over both names, but not the namespace.
    KName(const KName& other) : mInitialName(other.mInitialName), mCurrentName(other.mCurrentName) {}
    KName& operator=(const KName& other);

    const KString& GetInitialName() const { return mInitialName; }
    const KString& GetCurrentName() const { return mCurrentName; }
    const KString& GetNameSpace() const { return mNameSpace; }

    /// Sets the current name as well.
    void SetInitialName(const char* name);
    void SetCurrentName(const char* name) { mCurrentName = name; }
    void SetNameSpace(const char* nameSpace) { mNameSpace = nameSpace; }

    /// The parts of the namespace between its separators, innermost (last) first; none for an empty
    /// namespace. The caller deletes the strings.
    KArrayTemplate<KString*> GetNameSpaceArray(char separator) const;

    bool IsRenamed() const { return mInitialName != mCurrentName; }

private:
    KString mInitialName;
    KString mCurrentName;
    KString mNameSpace;
};

/// A name without the prefix of its kind, which ends with the first "::": "Arm" of "Model::Arm". It points
/// into the text, and is "" for null.
const char* kSkipNamePrefix(const char* name);

/// A way to make names unique. It remembers the names that it has seen.
class KRenamingStrategy {
public:
    K_SDK_ALLOCATED

    virtual ~KRenamingStrategy() = default;

    /// Forgets all names.
    virtual void Clear() = 0;

    /// Changes the current name if need be, and answers whether it did.
    virtual bool Rename(KName& name) = 0;

    /// A new strategy of the same kind that has seen no names.
    virtual KRenamingStrategy* Clone() = 0;
};

/// Appends a number to each repetition of a name: "Cube", "Cube1", "Cube2".
///
/// The names that it makes are not remembered: after these three, an object that came as "Cube1" keeps its
/// name. Who needs unique names renames until the result is unused.
class KNumberRenamingStrategy : public KRenamingStrategy {
public:
    KNumberRenamingStrategy() { mUseCounts.SetCaseSensitive(true); }

    void Clear() override { mUseCounts.Clear(); }
    bool Rename(KName& name) override;
    KRenamingStrategy* Clone() override { return new KNumberRenamingStrategy; }

private:
    KCharPtrSet mUseCounts;
};

/// A number from 1 on that is free, while the one before it is taken. It takes few questions, also when
/// thousands are taken: twice the number until one is free, then halfway back.
template <typename IsTaken> int kFindFreeNumber(IsTaken isTaken) {
    int taken = 0;
    int free = 1;
    for (; isTaken(free); free *= 2)
        taken = free;
    while (free - taken > 1) {
        const int middle = taken + (free - taken) / 2;
        (isTaken(middle) ? taken : free) = middle;
    }
    return free;
}

/// Finds the next free name of a row such as "Joint", "Joint 1", "Joint 2".
///
/// It does not hold the names: their owner answers whether one is taken, and tells of each that no longer is.
/// What it keeps are the numbers that it has met behind a text, so that the hundred thousandth equal name
/// costs hardly more than the second.
class KNameNumbers {
public:
    K_SDK_ALLOCATED

    explicit KNameNumbers(bool caseSensitive) { mStems.SetCaseSensitive(caseSensitive); }
    ~KNameNumbers() { Clear(); }
    KNameNumbers(const KNameNumbers&) = delete;
    KNameNumbers& operator=(const KNameNumbers&) = delete;

    /// A taken name with the next free number: "Joint" becomes "Joint 1", "Joint09" becomes "Joint10".
    template <typename IsTaken> KString FindFreeName(const KString& name, IsTaken isTaken) {
        int number;
        const int start = kFindTrailingNumber(name, name.GetLen(), number);
        return FindFreeName(name, start, number, isTaken);
    }

    /// The same for a caller that knows where the name's number starts, at its end when it has none.
    template <typename IsTaken>
    KString FindFreeName(const KString& name, int numberStart, int number, IsTaken isTaken) {
        const KString stem = numberStart < name.GetLen() ? name.Left(numberStart) : name + ' ';
        for (std::int64_t next = number + 1; /**/; ++next) {
            next = SkipTaken(stem, next);
            const KString unique = stem + KNumberText::Integer(next).ToChars();
            if (!unique.IsOK() || !isTaken(unique.ToChars()))
                return unique;
            SetTaken(stem, next);
        }
    }

    /// To be called for every name that is no longer taken.
    void Release(const char* name);
    void Clear();

private:
    /// Numbers that are taken without a gap.
    struct Run : KSequencePlace {
        K_SDK_ALLOCATED

        Run(const char* stem, int first, int end) : Stem(stem), First(first), End(end) {}
        bool Has(const char* stem, int number) const {
            return Stem == stem && First <= number && number < End;
        }

        const char* Stem;
        int First;
        int End;
    };

    int FindRunIndex(const char* stem, int number) const;
    std::int64_t SkipTaken(const char* stem, std::int64_t number) const;
    void SetTaken(const char* stem, std::int64_t number);
    void SetFree(const char* stem, int number);
    bool AddRun(int index, const char* stem, int first, int end);
    void RemoveRun(Run* run);

    /// The value is the number of runs.
    KCharPtrSet mStems;
    /// By stem, which is the address of its key, and number.
    KSequence<Run> mRuns;
};

/// Objects by name. Every object gets a name of its own when it is added; names that differ only in case are
/// the same.
///
/// An object stands in a slot, the lowest free one when it was added. The list does not own the objects. The
/// names that it returns stay valid until they are removed.
class KUniqueNameObjectList {
public:
    K_SDK_ALLOCATED

    /// Room is made for growBy objects at a time. The table of names finds its size itself, whatever hashBits
    /// says.
    KUniqueNameObjectList(int hashBits, int growBy);

    /// Adds the object under the name without the spaces around it, "Default" if nothing is left. A name in
    /// use gets the next free number: "Joint" becomes "Joint 1", "Joint1" becomes "Joint2".
    ///
    /// Returns the name given; null for an empty name, or when no memory is left.
    const char* AddObject(const char* name, const void* object);

    /// Removes what is stored under this name; the object is not looked at. Returns the number of slots up to
    /// the highest one in use, -1 when there is no such name.
    int RemoveObject(const char* name, const void* object);

    /// Null when there is no such name.
    const void* GetObjectByName(const char* name) const;

    /// "Empty Space" for a free slot, null for one beyond the highest in use.
    const char* GetObjectNameByIndex(int slot) const;

    /// The name of the object in the highest slot, should it have several; null when it has none.
    const char* GetNameByObject(const void* object) const;

    void ClearObject();

private:
    struct Slot {
        const char* Name;
        const void* Object;
    };

    KString MakeUnique(const KString& name);
    const char* AddSlot(const KString& name, const void* object);
    int TakeSlot();
    void FreeSlot(int slot);

    KArrayTemplate<Slot> mSlots;
    KBitSet mUsedSlots;

    // The values are slots + 1.
    KCharPtrSet mSlotsByName;

    KNameNumbers mNumbers{false};
};

} // namespace ozaplugins_200602_KBaselib
