#pragma once

#include "kbaselib/kdatatype.h"
#include "kbaselib/kobject.h"
#include "kbaselib/kpropertylist.h"
#include "kbaselib/kpropertytemplate.h"

namespace ozaplugins_200602_KBaselib {

/// One row of a class's property list.
///
/// A class lists its properties in one table, in the order in which files store them, and declares them all
/// in its constructor. A property named Crop is a member Crop with the accessors CropGet and CropSet; an
/// enumeration has CropAsString too:
///
///     const KPropertyRow kProperties[] = {
///         K_ANIMATED_PROPERTY("Roll", "Roll"),
///         K_PROPERTY(KOzaCameraProperties, Crop),
///         K_PROPERTY(KOzaCameraProperties, FilmWidth).Animatable(),
///         K_ENUM_PROPERTY(KOzaCameraProperties, GateFit),
///     };
///
///     KOzaCameraProperties::KOzaCameraProperties() { DeclareProperties(*this, kProperties); }
struct KPropertyRow {
    const char* Name;
    /// Binds the member and lists it; a row without member makes an animated property of the data type.
    KProperty* (*Declare)(const KPropertyRow& row, KObject& owner);
    const char* DataTypeName = nullptr;
    std::uint32_t InfoFlags = 0;
    std::uint32_t PropertyFlags = 0;
    int ContentValue = -1;
    const int* ContentClassId = nullptr;

    constexpr KPropertyRow Animatable() const {
        KPropertyRow row = *this;
        row.InfoFlags |= KPropertyInfo::kAnimatable;
        return row;
    }
    constexpr KPropertyRow WithFlags(std::uint32_t propertyFlags) const {
        KPropertyRow row = *this;
        row.PropertyFlags |= propertyFlags;
        return row;
    }
    constexpr KPropertyRow ReadOnly() const { return WithFlags(kPropertyFlagReadOnly); }
};

template <typename Owner, typename Property> Owner KMemberOwner(Property Owner::*);

/// A member with a getter, and with a setter and a text function where there are any (null otherwise).
template <auto Member, auto Getter, auto Setter, auto AsString>
KProperty* KDeclareMember(const KPropertyRow& row, KObject& owner) {
    using Owner = decltype(KMemberOwner(Member));
    auto& property = static_cast<Owner&>(owner).*Member;

    KPropertyAccessor getter = nullptr, setter = nullptr;
    if constexpr (Getter != nullptr)
        getter = KPropertyGetter(Getter);
    if constexpr (Setter != nullptr)
        setter = KPropertySetter(Setter);
    property.SetPropertyInfo(row.Name, &owner, getter, setter);
    owner.PropertyAddToList(&property);
    if constexpr (AsString != nullptr) {
        property.SetPropertyType(kPropertyEnum);
        property.GetPropertyInfo()->SetAsStringFunc(AsString);
    }
    return &property;
}

/// A list of objects of one class, which are connected into it.
template <auto Member> KProperty* KDeclareObjectList(const KPropertyRow& row, KObject& owner) {
    using Owner = decltype(KMemberOwner(Member));
    KPropertyObjectList& list = static_cast<Owner&>(owner).*Member;
    list.SetPropertyInfo(row.Name, &owner);
    owner.PropertyAddToList(&list);
    list.SetDirection(KPlug::kDirectionSrc);
    list.SetFilter(KPlug_GetFilter(*row.ContentClassId), KPlug::kPlugType);
    list.SetPropertyType(kPropertyObject);
    list.SetContentSpec(row.ContentValue, *row.ContentClassId);
    return &list;
}

/// A dynamic property whose value is animated.
KProperty* KDeclareAnimated(const KPropertyRow& row, KObject& owner);

#define K_PROPERTY(Class, Name)                                                                              \
    ::ozaplugins_200602_KBaselib::KPropertyRow {                                                             \
#Name, ::ozaplugins_200602_KBaselib::KDeclareMember < &Class::Name, &Class::Name##Get,               \
            &Class::Name##Set, nullptr>                                                                      \
    }
#define K_ENUM_PROPERTY(Class, Name)                                                                         \
    ::ozaplugins_200602_KBaselib::KPropertyRow {                                                             \
#Name, ::ozaplugins_200602_KBaselib::KDeclareMember < &Class::Name, &Class::Name##Get,               \
            &Class::Name##Set, &Class::Name##AsString>                                                       \
    }
#define K_READ_ONLY_PROPERTY(Class, Name)                                                                    \
    ::ozaplugins_200602_KBaselib::KPropertyRow{                                                              \
        #Name,                                                                                               \
        ::ozaplugins_200602_KBaselib::KDeclareMember<&Class::Name, &Class::Name##Get, nullptr, nullptr>}     \
        .ReadOnly()
#define K_OBJECT_LIST_PROPERTY(Class, Name, ContentValue, ContentClass)                                      \
    ::ozaplugins_200602_KBaselib::KPropertyRow {                                                             \
#Name, ::ozaplugins_200602_KBaselib::KDeclareObjectList < &Class::Name>, nullptr, 0, 0,              \
            ContentValue, &ContentClass::ClassId                                                             \
    }
#define K_ANIMATED_PROPERTY(Name, DataTypeName)                                                              \
    ::ozaplugins_200602_KBaselib::KPropertyRow {                                                             \
        Name, ::ozaplugins_200602_KBaselib::KDeclareAnimated, DataTypeName                                   \
    }

/// Declares the properties of one table, in its order.
template <std::size_t Count> void DeclareProperties(KObject& owner, const KPropertyRow (&rows)[Count]) {
    for (const KPropertyRow& row : rows) {
        KProperty* property = row.Declare(row, owner);
        if (row.InfoFlags)
            property->GetPropertyInfo()->ModifyFlag(row.InfoFlags, true);
        if (row.PropertyFlags)
            property->ModifyPropertyFlag(row.PropertyFlags, true);
    }
}

} // namespace ozaplugins_200602_KBaselib
