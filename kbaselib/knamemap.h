#pragma once

#include "kbaselib/ksets.h"

namespace ozaplugins_200602_KBaselib {

/// Objects by name: a KCharPtrSet whose values are pointers. Names differ in more than case unless they are
/// said to be case-sensitive.
///
/// The map owns its copies of the names, and none of the objects.
template <typename T> class KNameMap {
public:
    K_SDK_ALLOCATED

    explicit KNameMap(bool caseSensitive = false) { mSet.SetCaseSensitive(caseSensitive); }

    int GetCount() const { return mSet.GetCount(); }

    /// The first object added under the name, and on request its index; null and -1 when there is none.
    T* Find(const char* name, int* index = nullptr) const { return ToObject(mSet.Get(name, index)); }

    /// By place in the order of names. An index outside the map gives null and leaves the name untouched.
    T* GetAt(int index, const char** name = nullptr) const {
        return ToObject(mSet.GetFromIndex(index, name));
    }

    /// A name may be added several times. False when no memory is left.
    bool Add(const char* name, T* object) { return mSet.Add(name, reinterpret_cast<std::uintptr_t>(object)); }

    /// Takes the first object of the name out; false when there is none.
    bool Remove(const char* name) { return mSet.Remove(name); }
    void RemoveAt(int index) { mSet.RemoveFromIndex(index); }
    void Clear() { mSet.Clear(); }
    /// The same, and deletes the objects, in no particular order.
    void DeleteAll() {
        mSet.Clear([](std::uintptr_t value) { delete ToObject(value); });
    }

private:
    static T* ToObject(std::uintptr_t value) { return reinterpret_cast<T*>(value); }

    KCharPtrSet mSet;
};

} // namespace ozaplugins_200602_KBaselib
