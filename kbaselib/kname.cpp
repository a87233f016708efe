#include "kbaselib/kname.h"

#include "kbaselib/knumbertext.h"

#include <algorithm>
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

// Objects by name.

KUniqueNameObjectList::KUniqueNameObjectList(int, int growBy) : mSlots(growBy), mSlotsByName(growBy) {
    // "clip.mp3" and "clip.MP3" are one name, but only the second ends in a number.
    mNextNumbers.SetCaseSensitive(true);
}

const char* KUniqueNameObjectList::AddObject(const char* name, const void* object) {
    return name && *name ? AddSlot(MakeUnique(TrimName(name)), object) : nullptr;
}

KString KUniqueNameObjectList::MakeUnique(const KString& name) {
    if (!mSlotsByName.FindEqual(name))
        return name;

    int number;
    const int numberStart = FindEndNumber(name, number);
    const KString stem = numberStart < name.GetLen() ? name.Left(numberStart) : name + ' ';

    // What was tried for this name before is still taken.
    KCharPtrSet::Pair* known = mNextNumbers.FindEqual(name);
    std::uintptr_t next = known ? known->Value : static_cast<std::uintptr_t>(number) + 1;
    KString unique;
    do {
        unique = stem + KNumberText::Integer(next++).ToChars();
    } while (mSlotsByName.FindEqual(unique));

    if (known)
        known->Value = next;
    else
        mNextNumbers.Add(name, next);
    return unique;
}

const char* KUniqueNameObjectList::AddSlot(const KString& name, const void* object) {
    const int slot = name.IsOK() ? TakeSlot() : -1;
    if (slot < 0 || !mSlotsByName.Add(name, slot + 1))
        return nullptr;
    mSlots[slot] = {mSlotsByName.FindEqual(name)->Key, object};
    return mSlots[slot].Name;
}

int KUniqueNameObjectList::TakeSlot() {
    if (mFreeSlots.GetCount() > 0) {
        std::pop_heap(mFreeSlots.begin(), mFreeSlots.end(), std::greater<>());
        const int slot = mFreeSlots.RemoveLast();
        if (slot < mSlots.GetCount())
            return slot;
        mFreeSlots.Empty();
    }
    return mSlots.Add({nullptr, nullptr});
}

int KUniqueNameObjectList::RemoveObject(const char* name, const void*) {
    const KCharPtrSet::Pair* found = mSlotsByName.FindEqual(name);
    if (!found)
        return -1;

    const int slot = static_cast<int>(found->Value) - 1;
    mSlotsByName.Remove(name);
    mNextNumbers.Clear();

    mSlots[slot] = {nullptr, nullptr};
    if (mFreeSlots.Add(slot) >= 0)
        std::push_heap(mFreeSlots.begin(), mFreeSlots.end(), std::greater<>());
    while (mSlots.GetCount() > 0 && !mSlots.GetLast().Name)
        mSlots.RemoveLast();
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
    mFreeSlots.Clear();
    mSlotsByName.Clear();
    mNextNumbers.Clear();
}

} // namespace ozaplugins_200602_KBaselib
