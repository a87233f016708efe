#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/kstring.h"

#include <cstdint>
#include <initializer_list>

namespace ozaplugins_200602_KBaselib {

/// A text with a reference: an index, an enumeration value or an address.
struct KStringListItem {
    K_SDK_ALLOCATED

    explicit KStringListItem(const char* text = "", std::uintptr_t reference = 0)
        : Text(text), Reference(reference) {}

    KString Text;
    std::uintptr_t Reference;
};

/// An ordered list of texts, each with a reference. The list owns its items.
///
/// GetText and SetText turn a list into one text and back, with "~" between the items: the form in which
/// files and properties hold the names of an enumeration.
class KStringList {
public:
    K_SDK_ALLOCATED

    KStringList() = default;
    /// Texts with references 0.
    KStringList(std::initializer_list<const char*> texts);
    KStringList(const KStringList& other) { CopyFrom(&other); }
    KStringList& operator=(const KStringList& other);
    ~KStringList() { Clear(); }

    /// Replaces all items by copies of the other list's.
    void CopyFrom(const KStringList* other);

    // These answer the position of the new item, or -1 when no memory is left. An index beyond the items
    // appends.
    int Add(const char* text, std::uintptr_t reference = 0) { return InsertAt(GetCount(), text, reference); }
    int InsertAt(int index, const char* text, std::uintptr_t reference = 0);
    int AddItem(KStringListItem* item) { return InsertItemAt(GetCount(), item); }
    int InsertItemAt(int index, KStringListItem* item);

    int GetCount() const { return mItems.GetCount(); }

    /// The index must lie in the list.
    KStringListItem* operator[](int index) const { return mItems[index]; }
    KStringListItem* GetItemAt(int index) const { return mItems[index]; }
    std::uintptr_t GetReferenceAt(int index) const { return mItems[index]->Reference; }
    void SetReferenceAt(int index, std::uintptr_t reference) { mItems[index]->Reference = reference; }

    /// Null, respectively false, for an index outside the list.
    const char* GetStringAt(int index) const;
    bool SetStringAt(int index, const char* text);

    // The position of this very item, of the first item with exactly this text, or with this reference; -1
    // when there is none.
    int Find(const KStringListItem& item) const { return FindItem(&item); }
    int FindItem(const KStringListItem* item) const;
    int FindIndex(const char* text) const;
    int FindIndex(std::uintptr_t reference) const;

    /// The reference of the first item with exactly this text; 0 when there is none.
    std::uintptr_t FindReference(const char* text) const;

    // An index outside the list changes nothing; the others answer whether there was such an item.
    void RemoveAt(int index);
    void RemoveLast() { RemoveAt(GetCount() - 1); }
    bool Remove(const KStringListItem& item);
    bool Remove(const char* text);
    void Clear();

    /// Sorts by text without regard to case.
    void Sort();

    // Quick searches in a sorted list; null when there is no such text. FindCaseSensitive may miss an item
    // where the order differs once case counts.
    KStringListItem* FindEqual(const char* text) const;
    KStringListItem* FindCaseSensitive(const char* text) const;

    /// Appends all texts to text, with "~" between them.
    void GetText(KString& text) const;

    /// Replaces the items by the parts of a text between its "~", with references 0. There is no part after a
    /// "~" at the end. Answers the position of the last item, 0 when there is none.
    int SetText(const char* text);

private:
    KArrayTemplate<KStringListItem*> mItems;
};

} // namespace ozaplugins_200602_KBaselib
