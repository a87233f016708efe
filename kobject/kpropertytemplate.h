#pragma once

#include "kbaselib/kgematrix.h"
#include "kbaselib/ktime.h"
#include "kobject/kobject.h"
#include "kobject/kproperty.h"

#include <cstring>
#include <type_traits>

namespace ozaplugins_200602_KBaselib {

/// What differs between the value types: the type's number, how a new value starts, and what a copy of a
/// value copies. Enumerations are kept as integers and have no number of their own; they may get any number
/// that a file holds, so each has to name int as its underlying type.
template <typename T> struct KPropertyTraits {
    static constexpr bool kTakesAnyNumber = requires { T{0}; };
    static_assert(std::is_enum_v<T> && sizeof(T) == sizeof(std::int32_t));
    static_assert(kTakesAnyNumber, "declare the enumeration with ': int'");
    static constexpr kPropertyType kType = kPropertyUnknown;
    static T GetDefault() { return T(); }
    static void Copy(void* target, const void* source) { std::memcpy(target, source, sizeof(T)); }
};

template <typename T, kPropertyType Type> struct KPlainPropertyTraits {
    static constexpr kPropertyType kType = Type;
    static T GetDefault() { return T(); }
    static void Copy(void* target, const void* source) {
        *static_cast<T*>(target) = *static_cast<const T*>(source);
    }
};

/// A vector's copy writes only the components that mean something.
template <typename T, kPropertyType Type, int Components> struct KVectorPropertyTraits {
    static constexpr kPropertyType kType = Type;
    static T GetDefault() {
        T value;
        const double components[4] = {0.0, 0.0, 0.0, Components == 3 ? 1.0 : 0.0};
        std::memcpy(static_cast<void*>(&value), components, sizeof(components));
        return value;
    }
    static void Copy(void* target, const void* source) {
        std::memcpy(target, source, Components * sizeof(double));
    }
};

template <> struct KPropertyTraits<int> : KPlainPropertyTraits<int, kPropertyInt> {};
template <> struct KPropertyTraits<bool> : KPlainPropertyTraits<bool, kPropertyBool> {};
template <> struct KPropertyTraits<float> : KPlainPropertyTraits<float, kPropertyFloat> {};
template <> struct KPropertyTraits<double> : KPlainPropertyTraits<double, kPropertyDouble> {};
template <> struct KPropertyTraits<const char*> : KPlainPropertyTraits<const char*, kPropertyCharptr> {};
template <> struct KPropertyTraits<KTime> : KPlainPropertyTraits<KTime, kPropertyTime> {};
template <> struct KPropertyTraits<KString> : KPlainPropertyTraits<KString, kPropertyString> {};
template <> struct KPropertyTraits<KObject*> : KPlainPropertyTraits<KObject*, kPropertyObject> {};
template <> struct KPropertyTraits<KgeTVector> : KVectorPropertyTraits<KgeTVector, kPropertyVector3D, 3> {};
template <>
struct KPropertyTraits<KgeRGBVector> : KVectorPropertyTraits<KgeRGBVector, kPropertyColorRGB, 3> {};
template <>
struct KPropertyTraits<KgeRGBAVector> : KVectorPropertyTraits<KgeRGBAVector, kPropertyColorRGBA, 4> {};
template <> struct KPropertyTraits<KProperty*> : KPlainPropertyTraits<KProperty*, kPropertyReference> {};

/// The type's number; the argument only names the type.
template <typename T> constexpr kPropertyType KPropertyGetType(const T*) { return KPropertyTraits<T>::kType; }

/// Where a property keeps its value.
template <typename T> class KPropertyStorage {
public:
    const T* Get() const { return &mValue; }
    void Set(const void* value) { KPropertyTraits<T>::Copy(&mValue, value); }
    static const KPlug* GetPlug(const void*) { return nullptr; }

private:
    T mValue = KPropertyTraits<T>::GetDefault();
};

/// A pointer to a plug is null from the plug's end on.
template <typename T>
requires std::is_base_of_v<KPlug, T>
class KPropertyStorage<T*> {
public:
    T* const* Get() const {
        if (!mHandle.IsValid())
            mValue = nullptr;
        return &mValue;
    }
    void Set(const void* value) {
        mValue = *static_cast<T* const*>(value);
        mHandle = HdlKPlug(mValue);
    }
    /// What a value given to the property points to.
    static const KPlug* GetPlug(const void* value) { return *static_cast<T* const*>(value); }

private:
    mutable T* mValue = nullptr;
    HdlKPlug mHandle;
};

/// The property that holds a value of type T: every value of the object model is read and written here.
///
/// A bound getter computes the value, which the property then keeps as well; a bound setter receives new
/// values in the property's place. Every write is announced before and after, whether or not the value
/// differs.
template <typename T> class KPropertyTemplate : public KProperty {
public:
    using ValueType = T;

    KPropertyTemplate() : KProperty(kDescription) {}

    /// A dynamic property, listed with its owner.
    KPropertyTemplate(KObject* owner, const char* name, KDataType* dataType, bool isUser,
                      KProperty* referenceSource, kPropertyFlag flags)
        : KProperty(kDescription) {
        InitDynamicProperty(owner, name, dataType, isUser, referenceSource, flags);

        // Nobody may destroy what is still being made.
        ModifyPlugFlags(kDeletable, false);
        AddToOwnerList();
        ModifyPlugFlags(kDeletable, true);
    }

    /// Sets the type; the argument is not used.
    void Init(KPropertyInfo*) { SetPropertyType(KPropertyTraits<T>::kType); }

    T Get(int index = 0) { return Get(index, nullptr, nullptr); }
    T Get(KEvaluateInfo* info, KWorldState* state) { return Get(0, info, state); }
    T Get(int index, KEvaluateInfo* info, KWorldState* state) {
        T value = KPropertyTraits<T>::GetDefault();
        GetData(&value, index, info, state);
        return value;
    }

    void Set(const T& value, int index = 0) { SetData(&value, index); }
    void Set(const T& value, KEvaluateInfo* info, KWorldState* state) { SetData(&value, 0, info, state); }
    void Set(const T& value, int index, KEvaluateInfo* info, KWorldState* state) {
        SetData(&value, index, info, state);
    }

    operator T() const { return const_cast<KPropertyTemplate*>(this)->Get(); }
    KPropertyTemplate& operator=(T value) {
        SetData(&value);
        return *this;
    }
    /// Copies the value, not the description; a target with a setter keeps the value as well.
    KPropertyTemplate& operator=(const KPropertyTemplate& other) {
        KPlugWatch watch(this);
        const T value = other;
        if (watch.IsAlive())
            SetData(&value);
        if (watch.IsAlive())
            mStorage.Set(&value);
        return *this;
    }

    /// The value as the property keeps it, past getter, setter and notifications: what accessors work on.
    const T& GetStoredValue() const { return *mStorage.Get(); }
    void SetStoredValue(const T& value) { mStorage.Set(&value); }

    void GetData(void* value, int index = 0, KEvaluateInfo* info = nullptr,
                 KWorldState* state = nullptr) override;
    void SetData(const void* value, int index = 0, KEvaluateInfo* info = nullptr,
                 KWorldState* state = nullptr) override;

private:
    static constexpr KPropertyDescription kDescription{.Type = KPropertyTraits<T>::kType};

    KPropertyStorage<T> mStorage;
};

template <typename T> void KPropertyTemplate<T>::GetData(void* value, int, KEvaluateInfo*, KWorldState*) {
    const KPropertyGetFunction getter = GetPropertyInfo()->Getter;
    if (getter && GetOwnerPlug()) {
        KPlugWatch watch(this);
        T computed = KPropertyTraits<T>::GetDefault();
        getter(*GetOwnerPlug(), &computed);
        if (!watch.IsAlive())
            return KPropertyTraits<T>::Copy(value, &computed);
        mStorage.Set(&computed);
    }
    KPropertyTraits<T>::Copy(value, mStorage.Get());
}

template <typename T>
void KPropertyTemplate<T>::SetData(const void* value, int, KEvaluateInfo*, KWorldState*) {
    KPlugWatch watch(this, KPropertyStorage<T>::GetPlug(value));
    PlugDataNotify(nullptr, kPlugValueBefore, this, value, mStorage.Get(), 0);
    if (!watch.IsAlive())
        return;

    const KPropertySetFunction setter = GetPropertyInfo()->Setter;
    if (setter && GetOwnerPlug()) {
        T copy = KPropertyTraits<T>::GetDefault();
        KPropertyTraits<T>::Copy(&copy, value);
        setter(*GetOwnerPlug(), &copy);
    } else {
        mStorage.Set(value);
    }

    if (watch.IsAlive())
        PlugDataNotify(nullptr, kPlugValueAfter, this, value, nullptr, 0);
}

} // namespace ozaplugins_200602_KBaselib
