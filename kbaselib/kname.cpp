#include "kbaselib/kname.h"

#include <climits>
#include <cstring>
#include <functional>

namespace ozaplugins_200602_KBaselib {

namespace {

// The digit that may follow these belongs to the name, as in "clip.mp3".
constexpr const char* kExtensionsWithDigit[] = {".mpg", ".mp", ".sd"};

/// Where the number at the end of a name begins; the length of the name, and number 0, when there is none.
int FindEndNumber(const KString& name, int& number) {
    const char* text = name;
    const int end = name.GetLen();
    const int start = kFindTrailingNumber(text, end, number);
    if (start == end)
        return end;

    for (const char* extension : kExtensionsWithDigit) {
        const int length = static_cast<int>(std::strlen(extension));
        if (start >= length && std::memcmp(text + start - length, extension, length) == 0) {
            const int next = start + 1;
            return next + kFindTrailingNumber(text + next, end - next, number);
        }
    }
    return start;
}

KString TrimName(const char* name) {
    while (*name == ' ')
        ++name;
    auto length = static_cast<int>(std::strlen(name));
    while (length > 0 && name[length - 1] == ' ')
        --length;
    return length ? KString(name, length) : KString("Default");
}

} // namespace

// Names.

KName& KName::operator=(const KName& other) {
    mInitialName = other.mInitialName;
    mCurrentName = other.mCurrentName;
    return *this;
}

void KName::SetInitialName(const char* name) {
    mInitialName = name;
    mCurrentName = mInitialName;
}

const char* kSkipNamePrefix(const char* name) {
    // Most texts have no colon at all, which is found out faster.
    const char* colon = name ? std::strchr(name, ':') : nullptr;
    const char* separator = colon ? std::strstr(colon, "::") : nullptr;
    return separator ? separator + 2 : name ? name : "";
}

KArrayTemplate<KString*> KName::GetNameSpaceArray(char separator) const {
    KArrayTemplate<KString*> parts;
    if (mNameSpace.IsEmpty())
        return parts;

    const char* text = mNameSpace;
    int end = mNameSpace.GetLen();
    for (int i = end - 1; i >= 0; --i) {
        if (text[i] == separator) {
            parts.Add(new KString(text + i + 1, end - i - 1));
            end = i;
        }
    }
    parts.Add(new KString(text, end));
    return parts;
}

// Numbering repeated names.

bool KNumberRenamingStrategy::Rename(KName& name) {
    KCharPtrSet::Pair* seen = mUseCounts.FindEqual(name.GetCurrentName());
    if (!seen) {
        mUseCounts.Add(name.GetCurrentName(), 1);
        return false;
    }
    name.SetCurrentName(KString(seen->Key) + KNumberText::Integer(seen->Value++).ToChars());
    return true;
}

// The numbers of names.

/// Where the run stands that holds the number, or that would follow it.
int KNameNumbers::FindRunIndex(const char* stem, int number) const {
    return mRuns.FindIndex([&](const Run* run) {
        return run->Stem == stem ? run->End <= number : std::less<>()(run->Stem, stem);
    });
}

std::int64_t KNameNumbers::SkipTaken(const char* stem, std::int64_t number) const {
    const KCharPtrSet::Pair* known = number < INT_MAX ? mStems.FindEqual(stem) : nullptr;
    if (!known)
        return number;
    const int wanted = static_cast<int>(number);
    const Run* run = mRuns.GetAt(FindRunIndex(known->Key, wanted));
    return run && run->Has(known->Key, wanted) ? run->End : number;
}

/// The number is not in a run yet.
void KNameNumbers::SetTaken(const char* stem, std::int64_t number) {
    // Behind larger numbers, rows go on without help.
    if (number >= INT_MAX || (!mStems.FindEqual(stem) && !mStems.Add(stem, 0)))
        return;
    stem = mStems.FindEqual(stem)->Key;
    const int taken = static_cast<int>(number);
    const int index = FindRunIndex(stem, taken);
    Run* before = mRuns.GetAt(index - 1);
    Run* after = mRuns.GetAt(index);
    const bool joinsBefore = before && before->Stem == stem && before->End == taken;
    const bool joinsAfter = after && after->Stem == stem && after->First == taken + 1;

    if (joinsBefore && joinsAfter) {
        before->End = after->End;
        RemoveRun(after);
    } else if (joinsBefore) {
        ++before->End;
    } else if (joinsAfter) {
        --after->First;
    } else {
        AddRun(index, stem, taken, taken + 1);
    }
}

void KNameNumbers::SetFree(const char* stem, int number) {
    const KCharPtrSet::Pair* known = mStems.FindEqual(stem);
    const int index = known ? FindRunIndex(known->Key, number) : -1;
    Run* run = mRuns.GetAt(index);
    if (!run || !run->Has(known->Key, number))
        return;

    if (run->End - run->First == 1) {
        RemoveRun(run);
    } else if (run->First == number) {
        ++run->First;
    } else {
        // What lies behind the gap is forgotten when there is no memory for it, and found again when needed.
        if (number + 1 < run->End)
            AddRun(index + 1, run->Stem, number + 1, run->End);
        run->End = number;
    }
}

bool KNameNumbers::AddRun(int index, const char* stem, int first, int end) {
    auto* run = new Run(stem, first, end);
    if (!run)
        return false;
    mRuns.InsertAt(index, run);
    ++mStems.FindEqual(stem)->Value;
    return true;
}

void KNameNumbers::RemoveRun(Run* run) {
    KCharPtrSet::Pair* stem = mStems.FindEqual(run->Stem);
    if (stem->Value == 1)
        mStems.Remove(run->Stem);
    else
        --stem->Value;
    mRuns.Remove(run);
    delete run;
}

void KNameNumbers::Release(const char* name) {
    if (mStems.GetCount() == 0)
        return;

    // A number may begin with the first digit at the end or, behind an extension like ".mp3", with the
    // second. One with a 0 in front is not of a row: "x08" does not take "x8".
    const int length = static_cast<int>(std::strlen(name));
    int start = length;
    while (start > 0 && name[start - 1] >= '0' && name[start - 1] <= '9')
        --start;
    for (int i = start; i < length && i <= start + 1; ++i) {
        int number;
        if ((name[i] != '0' || i == length - 1) && kFindTrailingNumber(name + i, length - i, number) == 0)
            SetFree(KString(name, i), number);
    }
}

void KNameNumbers::Clear() {
    mRuns.Clear([](Run* run) { delete run; });
    mStems.Clear();
}

// Objects by name.

KUniqueNameObjectList::KUniqueNameObjectList(int, int growBy) : mSlots(growBy), mSlotsByName(growBy) {}

const char* KUniqueNameObjectList::AddObject(const char* name, const void* object) {
    return name && *name ? AddSlot(MakeUnique(TrimName(name)), object) : nullptr;
}

KString KUniqueNameObjectList::MakeUnique(const KString& name) {
    const auto isTaken = [this](const char* text) { return mSlotsByName.FindEqual(text) != nullptr; };
    if (!isTaken(name))
        return name;
    int number;
    const int numberStart = FindEndNumber(name, number);
    return mNumbers.FindFreeName(name, numberStart, number, isTaken);
}

const char* KUniqueNameObjectList::AddSlot(const KString& name, const void* object) {
    const int slot = name.IsOK() ? TakeSlot() : -1;
    if (slot < 0)
        return nullptr;
    if (!mSlotsByName.Add(name, slot + 1)) {
        FreeSlot(slot);
        return nullptr;
    }
    mSlots[slot] = {mSlotsByName.FindEqual(name)->Key, object};
    return mSlots[slot].Name;
}

/// The lowest free slot, or -1 when no memory is left.
int KUniqueNameObjectList::TakeSlot() {
    const int slot = mUsedSlots.GetFirstUnsetBit();
    if (slot == mSlots.GetCount() && mSlots.Add({nullptr, nullptr}) < 0)
        return -1;
    if (mUsedSlots.SetBit(slot))
        return slot;
    FreeSlot(slot);
    return -1;
}

void KUniqueNameObjectList::FreeSlot(int slot) {
    mUsedSlots.UnsetBit(slot);
    mSlots[slot] = {nullptr, nullptr};
    while (mSlots.GetCount() > 0 && !mSlots.GetLast().Name)
        mSlots.RemoveLast();
}

int KUniqueNameObjectList::RemoveObject(const char* name, const void*) {
    const KCharPtrSet::Pair* found = mSlotsByName.FindEqual(name);
    if (!found)
        return -1;

    // The name given may be the one that goes.
    const int slot = static_cast<int>(found->Value) - 1;
    mNumbers.Release(name);
    mSlotsByName.Remove(name);
    FreeSlot(slot);
    return mSlots.GetCount();
}

const void* KUniqueNameObjectList::GetObjectByName(const char* name) const {
    const KCharPtrSet::Pair* found = mSlotsByName.FindEqual(name);
    return found ? mSlots[static_cast<int>(found->Value) - 1].Object : nullptr;
}

const char* KUniqueNameObjectList::GetObjectNameByIndex(int slot) const {
    if (!mSlots.ValidateIndex(slot))
        return nullptr;
    return mSlots[slot].Name ? mSlots[slot].Name : "Empty Space";
}

const char* KUniqueNameObjectList::GetNameByObject(const void* object) const {
    for (int i = mSlots.GetCount() - 1; i >= 0; --i) {
        if (mSlots[i].Name && mSlots[i].Object == object)
            return mSlots[i].Name;
    }
    return nullptr;
}

void KUniqueNameObjectList::ClearObject() {
    mSlots.Clear();
    mUsedSlots.Clear();
    mSlotsByName.Clear();
    mNumbers.Clear();
}

} // namespace ozaplugins_200602_KBaselib
