#pragma once

#include "kbaselib/kstring.h"
#include "kbaselib/kvector.h"
#include "ozafilesdk/nodes/kozacolor.h"
#include "token/koza.h"

#include <type_traits>

namespace ozaplugins_200602 {

// Vectors and colours as files store them: x, y and z, or red, green and blue. What is read has w or alpha 1.

inline void KOzaWriteTriple(KOza& file, const char* name, const KOzaVector4& vector) {
    const double values[] = {vector[0], vector[1], vector[2]};
    file.FieldWriteDn(name, values, 3);
}
inline void KOzaWriteTriple(KOza& file, const char* name, const KOzaColor& color) {
    const double values[] = {color.mRed, color.mGreen, color.mBlue};
    file.FieldWriteDn(name, values, 3);
}
inline KOzaVector4 KOzaReadTriple(KOza& file, const char* name, const KOzaVector4& otherwise) {
    const double defaults[] = {otherwise[0], otherwise[1], otherwise[2]};
    double values[3];
    file.FieldReadDn(name, values, defaults, 3);
    return KOzaVector4(values[0], values[1], values[2], 1);
}
inline KOzaColor KOzaReadTriple(KOza& file, const char* name, const KOzaColor& otherwise) {
    const KOzaVector4 values =
        KOzaReadTriple(file, name, KOzaVector4(otherwise.mRed, otherwise.mGreen, otherwise.mBlue, 1));
    return KOzaColor(values[0], values[1], values[2], 1);
}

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

/// The row of a value with these accessors. A floating-point number is stored as one, a text as text, a
/// vector or colour as three numbers, and everything else as an integer. A text that is missing is empty, and
/// a vector or colour that is missing stays as it is.
template <auto get, auto set, typename Details = KOzaFieldDetails::Member<decltype(get)>>
constexpr KOzaFieldRow<typename Details::Object> KOzaField(const char* name, double defaultValue = 0) {
    using Object = typename Details::Object;
    using Value = typename Details::Value;
    using Row = KOzaFieldRow<Object>;
    constexpr bool isText = std::is_convertible_v<Value, const char*>;
    return {name, defaultValue,
            [](KOza& file, const Row& row, Object& object) {
                const Value value = (object.*get)();
                if constexpr (std::is_same_v<Value, KOzaVector4> || std::is_same_v<Value, KOzaColor>)
                    KOzaWriteTriple(file, row.Name, value);
                else if constexpr (std::is_floating_point_v<Value>)
                    file.FieldWriteD(row.Name, value);
                else if constexpr (isText)
                    file.FieldWriteC(row.Name, value);
                else
                    file.FieldWriteI(row.Name, static_cast<int>(value));
            },
            [](KOza& file, const Row& row, Object& object) {
                if constexpr (std::is_same_v<Value, KOzaVector4> || std::is_same_v<Value, KOzaColor>)
                    (object.*set)(KOzaReadTriple(file, row.Name, Value((object.*get)())));
                else if constexpr (std::is_floating_point_v<Value>)
                    (object.*set)(static_cast<Value>(file.FieldReadD(row.Name, row.Default)));
                else if constexpr (isText)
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
