#pragma once

#include "kobject/kdatatype.h"
#include "kobject/kobject.h"
#include "kobject/kpropertylist.h"
#include "kobject/kpropertytemplate.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <type_traits>
#include <utility>

namespace ozaplugins_200602_KBaselib {

/// One row of a class's property list.
///
/// A class lists its properties in one table, in the order in which files store them, and declares them all
/// in its constructor. A property named Crop is a member Crop with the accessors CropSet and CropGet, which
/// K_DECLARE_PROPERTY writes where they do nothing special; an enumeration has CropAsString too, which takes
/// the enumeration or its number:
///
///     const KPropertyRow kProperties[] = {
///         K_ANIMATED_PROPERTY("Roll", "Roll"),
///         K_PROPERTY(KOzaCameraProperties, Crop),
///         K_PROPERTY(KOzaCameraProperties, FilmWidth).Animatable().Initially(0.816),
///         K_ENUM_PROPERTY(KOzaCameraProperties, GateFit),
///         K_READ_ONLY_PROPERTY(KOzaCameraProperties, FocalLength),
///         K_OBJECT_LIST_PROPERTY(KOzaCameraProperties, Interest, 1).Named("Camera Interest"),
///     };
///
///     KOzaCameraProperties::KOzaCameraProperties() { DeclareProperties(*this, kProperties); }
///
/// The properties of all objects share what the rows say, so a table has to outlive them.
struct KPropertyRow {
    KPropertyDescription Info;
    /// Makes the property of an owner and lists it.
    KProperty* (*Declare)(const KPropertyRow& row, KObject& owner);
    /// The row's property in an owner that has declared it.
    KProperty* (*Find)(const KPropertyRow& row, KObject& owner);
    /// Only for properties that are made with the object: those of the animated values.
    const char* DataTypeName = nullptr;

    /// The initial value: a text, or the first InitialCount numbers; without both the value type decides.
    const char* InitialText = nullptr;
    int InitialCount = 0;
    double InitialNumbers[4] = {};

    // Object lists only.
    int ContentValue = -1;
    const int* ContentClassId = nullptr;
    KPlug::kDirection Direction = KPlug::kDirectionSrc;
    KPlug::kType PlugType = KPlug::kPlugType;

private:
    template <typename Field>
    constexpr KPropertyRow With(Field KPropertyRow::*field, std::type_identity_t<Field> value) const {
        KPropertyRow row = *this;
        row.*field = value;
        return row;
    }

public:
    /// For names that are no identifiers.
    constexpr KPropertyRow Named(const char* name) const {
        KPropertyRow row = *this;
        row.Info.Name = name;
        return row;
    }
    constexpr KPropertyRow Animatable() const {
        KPropertyRow row = *this;
        row.Info.Flags |= KPropertyInfo::kAnimatable;
        return row;
    }
    constexpr KPropertyRow WithFlags(std::uint32_t propertyFlags) const {
        KPropertyRow row = *this;
        row.Info.PropertyFlags |= propertyFlags;
        return row;
    }

    /// As many numbers as the value has components; a time takes seconds.
    template <typename... Numbers>
    requires(sizeof...(Numbers) >= 1 && sizeof...(Numbers) <= 4 &&
             (std::is_convertible_v<Numbers, double> && ...)) constexpr KPropertyRow
        Initially(Numbers... numbers) const {
        KPropertyRow row = With(&KPropertyRow::InitialCount, static_cast<int>(sizeof...(Numbers)));
        const double given[] = {static_cast<double>(numbers)...};
        std::copy(std::begin(given), std::end(given), row.InitialNumbers);
        return row;
    }
    constexpr KPropertyRow Initially(const char* text) const {
        return With(&KPropertyRow::InitialText, text);
    }

    /// An object list that accepts one class; it takes the class's own ClassId, which is set at load.
    constexpr KPropertyRow OfClass(const int& classId) const {
        return With(&KPropertyRow::ContentClassId, &classId);
    }
    /// An object list whose entries are destinations instead of sources.
    constexpr KPropertyRow OfDestinations() const {
        return With(&KPropertyRow::Direction, KPlug::kDirectionDst);
    }
    /// An object list that shows the connections of its owner instead of having some itself.
    constexpr KPropertyRow OfOwner() const { return With(&KPropertyRow::PlugType, KPlug::kSubPlugType); }
};

/// The class that a member belongs to, in the type of the answer.
template <typename Owner, typename Property> std::type_identity<Owner> KMemberOwner(Property Owner::*);

template <auto Member> KProperty* KFindMember(const KPropertyRow&, KObject& owner) {
    using Owner = typename decltype(KMemberOwner(Member))::type;
    return &(static_cast<Owner&>(owner).*Member);
}
KProperty* KDeclareMember(const KPropertyRow& row, KObject& owner);

/// A member with its accessors and, for an enumeration, its text function; null for those it does not have.
template <auto Member, auto Getter, auto Setter, auto AsString = nullptr>
constexpr KPropertyRow KMakeMemberRow(const char* name) {
    using Owner = typename decltype(KMemberOwner(Member))::type;
    using Value = typename std::remove_reference_t<decltype(std::declval<Owner&>().*Member)>::ValueType;

    // The property calls its accessors with exactly these signatures, so no others compile here.
    [[maybe_unused]] constexpr Value (Owner::*getter)() = Getter;
    [[maybe_unused]] constexpr void (Owner::*setter)(Value) = Setter;

    KPropertyRow row{
        {.Name = name, .Type = KPropertyTraits<Value>::kType}, KDeclareMember, KFindMember<Member>};
    if constexpr (!std::is_null_pointer_v<decltype(Getter)>)
        row.Info.Getter = KPropertyGetter<Getter>;
    if constexpr (!std::is_null_pointer_v<decltype(Setter)>)
        row.Info.Setter = KPropertySetter<Setter>;
    if constexpr (!std::is_null_pointer_v<decltype(AsString)>) {
        row.Info.Type = kPropertyEnum;
        row.Info.AsStringFunc = KPropertyAsString<AsString>;
        row.Info.Flags = KPropertyInfo::kHasAsStringFunc;
    }
    return row;
}

KProperty* KDeclareObjectList(const KPropertyRow& row, KObject& owner);

template <auto Member> constexpr KPropertyRow KMakeObjectListRow(const char* name, int contentValue) {
    constexpr std::uint32_t flags = KPropertyInfo::kPropertyList | KPropertyInfo::kPropertyObjectList;
    KPropertyRow row{
        {.Name = name, .Type = kPropertyObject, .Flags = flags}, KDeclareObjectList, KFindMember<Member>};
    row.ContentValue = contentValue;
    return row;
}

/// A dynamic property whose value is animated.
KProperty* KDeclareAnimated(const KPropertyRow& row, KObject& owner);
KProperty* KFindAnimated(const KPropertyRow& row, KObject& owner);
constexpr KPropertyRow KMakeAnimatedRow(const char* name, const char* dataTypeName) {
    return {{.Name = name, .Flags = KPropertyInfo::kAnimatable, .PropertyFlags = kPropertyFlagAnimated},
            KDeclareAnimated,
            KFindAnimated,
            dataTypeName};
}

/// A member with accessors that read and write the value it keeps, and tell nobody.
#define K_DECLARE_PROPERTY(Type, Name)                                                                       \
    ::ozaplugins_200602_KBaselib::KPropertyTemplate<Type> Name;                                              \
    virtual void Name##Set(Type value) { Name.SetStoredValue(value); }                                       \
    virtual Type Name##Get() { return Name.GetStoredValue(); }

// The rows.

#define K_PROPERTY(Class, Name)                                                                              \
    ::ozaplugins_200602_KBaselib::KMakeMemberRow<&Class::Name, &Class::Name##Get, &Class::Name##Set>(#Name)

#define K_ENUM_PROPERTY(Class, Name)                                                                         \
    ::ozaplugins_200602_KBaselib::KMakeMemberRow<&Class::Name, &Class::Name##Get, &Class::Name##Set,         \
                                                 &Class::Name##AsString>(#Name)

#define K_READ_ONLY_PROPERTY(Class, Name)                                                                    \
    ::ozaplugins_200602_KBaselib::KMakeMemberRow<&Class::Name, &Class::Name##Get, nullptr>(#Name).WithFlags( \
        ::ozaplugins_200602_KBaselib::kPropertyFlagReadOnly)

/// A list of objects of any class, which are its sources, unless the row says otherwise. The list keeps the
/// content value for its owner: 1 for one object, -1 for any number.
#define K_OBJECT_LIST_PROPERTY(Class, Name, ContentValue)                                                    \
    ::ozaplugins_200602_KBaselib::KMakeObjectListRow<&Class::Name>(#Name, ContentValue)

#define K_ANIMATED_PROPERTY(Name, DataTypeName)                                                              \
    ::ozaplugins_200602_KBaselib::KMakeAnimatedRow(                                                          \
        Name, ::ozaplugins_200602_KBaselib::KDataTypeName(DataTypeName))

/// For text functions: the text of a value in a table that begins with that of 0; null for one without text.
template <int Count, typename Value>
const char* KGetEnumText(const char* const (&texts)[Count], Value value) {
    return value >= 0 && value < Count ? texts[value] : nullptr;
}

/// Declares the properties of one table, in its order, with their initial values.
void DeclareProperties(KObject& owner, std::span<const KPropertyRow> rows);

/// Sets the properties of exactly these rows to the initial values that the rows state; those of other rows
/// keep their values. Any part of a table will do, and so will a table of its own for a reset.
void SetInitialValues(KObject& owner, std::span<const KPropertyRow> rows);

} // namespace ozaplugins_200602_KBaselib
