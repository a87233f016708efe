#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/ksets.h"
#include "kobject/kplughandle.h"

namespace ozaplugins_200602_KBaselib {

/// Objects by name, of which nobody has to take one out before it ends: it is no longer found then, and the
/// next of its name is. Names differ in case.
template <typename T> class KWeakNameMap {
public:
    K_SDK_ALLOCATED

    KWeakNameMap() { mPlaces.SetCaseSensitive(true); }

    /// The object lives as long as the plug; without a plug, longer than the map.
    void Add(const char* name, T* object, KPlug* plug) {
        if (mEntries.Add({object, plug, plug != nullptr}) >= 0)
            mPlaces.Add(name, mEntries.GetCount());
    }

    /// The first object added under the name that still exists; null when there is none.
    T* Find(const char* name) const {
        while (const std::uintptr_t place = mPlaces.Get(name)) {
            if (T* object = mEntries[static_cast<int>(place) - 1].Get())
                return object;
            mPlaces.Remove(name);
        }
        return nullptr;
    }

    /// How many there were, apart from those that were removed.
    int GetCount() const { return mPlaces.GetCount(); }
    /// By place in the order of names; null for one that is gone.
    T* GetAt(int index) const {
        const std::uintptr_t place = mPlaces.GetFromIndex(index);
        return place ? mEntries[static_cast<int>(place) - 1].Get() : nullptr;
    }

    /// Takes the first object of the name out.
    void Remove(const char* name) { mPlaces.Remove(name); }
    void RemoveAt(int index) { mPlaces.RemoveFromIndex(index); }

private:
    struct Entry {
        T* Object = nullptr;
        HdlKPlug Plug;
        bool HasPlug = false;

        T* Get() const { return !HasPlug || Plug.IsValid() ? Object : nullptr; }
    };

    /// For each name, a place in the entries, counted from 1. Searches drop what is gone.
    mutable KCharPtrSet mPlaces;
    KArrayTemplate<Entry> mEntries;
};

} // namespace ozaplugins_200602_KBaselib
