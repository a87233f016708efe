/*
 * Keeps texts, each with a number attached, as heap items behind an array of pointers that the
 * list owns. Adding a text goes through InsertAt and InsertItemAt; RemoveAt and Clear delete the
 * items they take out. The sorted searches depend on the order that Sort leaves behind, so a list
 * that was changed since needs sorting again before them. GetText and SetText convert between the
 * items and one text joined by a separator.
 */
#include "kbaselib/kstringlist.h"

#include "kbaselib/ksets.h"

#include <algorithm>
#include <cstring>

namespace ozaplugins_200602_KBaselib {

namespace {

constexpr char kSeparator = '~';

using CompareTexts = int (*)(const char*, const char*);

// lower_bound gives the first item that does not sort before the text, or the end, so one more
// comparison decides whether it is a match. Of several equal items this is the first.
KStringListItem* FindSorted(const KArrayTemplate<KStringListItem*>& items, const char* text,
                            CompareTexts compare) {
    const auto isBefore = [compare](const KStringListItem* item, const char* wanted) {
        return compare(item->Text, wanted) < 0;
    };
    KStringListItem** found = std::lower_bound(items.begin(), items.end(), text, isBefore);
    return found != items.end() && compare((*found)->Text, text) == 0 ? *found : nullptr;
}

} // namespace

KStringList::KStringList(std::initializer_list<const char*> texts) {
    for (const char* text : texts)
        Add(text);
}

KStringList& KStringList::operator=(const KStringList& other) {
    CopyFrom(&other);
    return *this;
}

void KStringList::CopyFrom(const KStringList* other) {
    // Clear would delete the very items that are to be copied.
    if (other == this)
        return;

    Clear();
    for (const KStringListItem* item : other->mItems)
        Add(item->Text, item->Reference);
}

int KStringList::InsertAt(int index, const char* text, std::uintptr_t reference) {
    auto* item = new KStringListItem(text, reference);
    const int position = item ? InsertItemAt(index, item) : -1;
    // An item that found no place in the array has no owner, so it is deleted here.
    if (position < 0)
        delete item;
    return position;
}

int KStringList::InsertItemAt(int index, KStringListItem* item) { return mItems.InsertAt(index, item); }

const char* KStringList::GetStringAt(int index) const {
    return mItems.ValidateIndex(index) ? mItems[index]->Text.ToChars() : nullptr;
}

bool KStringList::SetStringAt(int index, const char* text) {
    if (!mItems.ValidateIndex(index))
        return false;
    mItems[index]->Text = text;
    return true;
}

int KStringList::FindItem(const KStringListItem* item) const {
    return mItems.Find(const_cast<KStringListItem*>(item));
}

int KStringList::FindIndex(const char* text) const {
    for (int i = 0; i < GetCount(); ++i) {
        if (mItems[i]->Text == text)
            return i;
    }
    return -1;
}

int KStringList::FindIndex(std::uintptr_t reference) const {
    for (int i = 0; i < GetCount(); ++i) {
        if (mItems[i]->Reference == reference)
            return i;
    }
    return -1;
}

std::uintptr_t KStringList::FindReference(const char* text) const {
    const int index = FindIndex(text);
    // An item may itself have the reference 0; FindIndex tells that case from a missing text.
    return index < 0 ? 0 : mItems[index]->Reference;
}

void KStringList::RemoveAt(int index) {
    if (mItems.ValidateIndex(index))
        delete mItems.RemoveAt(index);
}

bool KStringList::Remove(const KStringListItem& item) {
    const int index = Find(item);
    RemoveAt(index);
    return index >= 0;
}

bool KStringList::Remove(const char* text) {
    const int index = FindIndex(text);
    // RemoveAt ignores the -1 of a search without a result.
    RemoveAt(index);
    return index >= 0;
}

void KStringList::Clear() { DeleteAndClear(mItems); }

void KStringList::Sort() {
    // Texts that differ only in case keep their order. Only pointers move, so an item keeps its
    // address while its index may change.
    std::stable_sort(mItems.begin(), mItems.end(), [](const KStringListItem* a, const KStringListItem* b) {
        return kCompareNoCase(a->Text, b->Text) < 0;
    });
}

KStringListItem* KStringList::FindEqual(const char* text) const {
    return FindSorted(mItems, text, kCompareNoCase);
}

KStringListItem* KStringList::FindCaseSensitive(const char* text) const {
    // In the sorted list "a", "B", a search for "a" that looks at "B" first goes on behind it,
    // because strcmp puts "B" before "a", and finds nothing.
    return FindSorted(mItems, text, std::strcmp);
}

void KStringList::GetText(KString& text) const {
    if (GetCount() == 0)
        return;

    // Long lists are common in log files, so all texts go into place at once.
    std::int64_t length = GetCount() - 1;
    for (const KStringListItem* item : mItems)
        length += item->Text.GetLen();
    // Filled with separators beforehand, so that copying the texts leaves one in each gap: "ab"
    // and "c" take 3 + 1 places and turn "~~~~" into "ab~c".
    KString joined(kSeparator, static_cast<int>(length));
    // The lengths differ when the sum does not fit an int or there was no memory for it.
    if (joined.GetLen() != length) {
        text.Invalidate();
        return;
    }

    char* place = joined.Buffer();
    for (const KStringListItem* item : mItems) {
        std::memcpy(place, item->Text.ToChars(), item->Text.GetLen());
        place += item->Text.GetLen() + 1;
    }
    text += joined;
}

int KStringList::SetText(const char* text) {
    // The text may be that of an item.
    KString copy(text);
    Clear();

    int last = 0;
    char* part = copy.Buffer();
    // "a~~b" gives three items, the middle one empty. An item whose text holds a "~" therefore
    // comes back from GetText and SetText as several.
    while (char* end = std::strchr(part, kSeparator)) {
        *end = '\0';
        // Kept as the answer for a text that ends with a separator.
        last = Add(part);
        part = end + 1;
    }
    return *part ? Add(part) : last;
}

} // namespace ozaplugins_200602_KBaselib
