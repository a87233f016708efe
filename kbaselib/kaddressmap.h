#pragma once

#include "kbaselib/ksets.h"

#include <type_traits>

namespace ozaplugins_200602_KBaselib {

/// What belongs to objects, by their addresses: a number, a flag or a pointer for each.
///
/// The map owns neither the objects nor what it has for them, and does not hear of their end: another object
/// may stand at the same address later.
template <typename T, typename Value = bool> class KAddressMap {
public:
    K_SDK_ALLOCATED

    int GetCount() const { return mSet.GetCount(); }

    /// 0, false or null for an object that is not there.
    Value Find(const T* object) const { return ToValue(mSet.Get(ToKey(object))); }
    /// Also tells of an object whose value is 0.
    bool Contains(const T* object) const { return mSet.FindEqual(ToKey(object)) != nullptr; }

    /// In the order of the addresses; null outside the map.
    T* GetAt(int index) const {
        std::uintptr_t key = 0;
        mSet.GetFromIndex(index, &key);
        return reinterpret_cast<T*>(key);
    }

    /// Replaces the value from before. False when no memory is left.
    bool Set(const T* object, Value value = Value(true)) {
        if (KSet::Pair* pair = mSet.FindEqual(ToKey(object))) {
            pair->Value = ToStored(value);
            return true;
        }
        return mSet.Add(ToKey(object), ToStored(value));
    }

    /// False when the object is not there.
    bool Remove(const T* object) {
        KSet::Pair* pair = mSet.FindEqual(ToKey(object));
        if (!pair)
            return false;
        // Only pairs with a value are removed.
        pair->Value = 1;
        return mSet.Remove(ToKey(object));
    }
    void Clear() { mSet.Clear(); }

private:
    static std::uintptr_t ToKey(const T* object) { return reinterpret_cast<std::uintptr_t>(object); }
    static std::uintptr_t ToStored(Value value) {
        if constexpr (std::is_pointer_v<Value>)
            return reinterpret_cast<std::uintptr_t>(value);
        else
            return static_cast<std::uintptr_t>(value);
    }
    static Value ToValue(std::uintptr_t stored) {
        if constexpr (std::is_pointer_v<Value>)
            return reinterpret_cast<Value>(stored);
        else
            return static_cast<Value>(stored);
    }

    KSet mSet;
};

} // namespace ozaplugins_200602_KBaselib
