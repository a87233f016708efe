#pragma once

#include "kbaselib/kstring.h"
#include "token/koza.h"

#include <type_traits>

namespace ozaplugins_200602 {

/// One field that stores one value of an object, for both directions.
///
/// A field that is missing sets its default, so that an object read does not depend on what it was before.
///
///     const KOzaFieldRow<KOzaCamera> kFields[] = {
///         KOzaField<&KOzaCamera::GetRoll, &KOzaCamera::SetRoll>("Roll", 0),
///     };
///     KOzaWriteFields(file, kFields, camera);
template <typename Object> struct KOzaFieldRow {
    const char* Name;
    double Default;
    void (*Write)(KOza& file, const KOzaFieldRow& row, Object& object);
    void (*Read)(KOza& file, const KOzaFieldRow& row, Object& object);
};

namespace KOzaFieldDetails {

template <typename Getter> struct Member;
template <typename Result, typename Class> struct Member<Result (Class::*)()> {
    using Object = Class;
    using Value = std::remove_cvref_t<Result>;
};
template <typename Result, typename Class>
struct Member<Result (Class::*)() const> : Member<Result (Class::*)()> {};

} // namespace KOzaFieldDetails

/// The row of a value with these accessors: a floating-point number is stored as one, a text as text, and
/// everything else as an integer. A text that is missing is empty.
template <auto get, auto set, typename Details = KOzaFieldDetails::Member<decltype(get)>>
constexpr KOzaFieldRow<typename Details::Object> KOzaField(const char* name, double defaultValue = 0) {
    using Object = typename Details::Object;
    using Value = typename Details::Value;
    using Row = KOzaFieldRow<Object>;
    return {name, defaultValue,
            [](KOza& file, const Row& row, Object& object) {
                if constexpr (std::is_floating_point_v<Value>)
                    file.FieldWriteD(row.Name, (object.*get)());
                else if constexpr (std::is_convertible_v<Value, const char*>)
                    file.FieldWriteC(row.Name, (object.*get)());
                else
                    file.FieldWriteI(row.Name, static_cast<int>((object.*get)()));
            },
            [](KOza& file, const Row& row, Object& object) {
                if constexpr (std::is_floating_point_v<Value>)
                    (object.*set)(static_cast<Value>(file.FieldReadD(row.Name, row.Default)));
                else if constexpr (std::is_convertible_v<Value, const char*>)
                    (object.*set)(KString(file.FieldReadC(row.Name, "")));
                else
                    (object.*
                     set)(static_cast<Value>(file.FieldReadI(row.Name, static_cast<int>(row.Default))));
            }};
}

template <typename Object, std::size_t count>
void KOzaWriteFields(KOza& file, const KOzaFieldRow<Object> (&rows)[count], Object& object) {
    for (const KOzaFieldRow<Object>& row : rows)
        row.Write(file, row, object);
}

template <typename Object, std::size_t count>
void KOzaReadFields(KOza& file, const KOzaFieldRow<Object> (&rows)[count], Object& object) {
    for (const KOzaFieldRow<Object>& row : rows)
        row.Read(file, row, object);
}

} // namespace ozaplugins_200602
