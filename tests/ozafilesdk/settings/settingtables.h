#pragma once

#include "kbaselib/ktime.h"
#include "kbaselib/kvector.h"
#include "ozafilesdk/nodes/kozacolor.h"
#include "ozafilesdk/nodes/kozaobject.h"
#include "tests/ozafilesdk/settings/settings.h"

#include <cmath>
#include <sstream>

namespace ozaplugins_200602 {

// Values as texts, with the digits that curves keep.

inline std::string ToText(const char* text) { return text ? text : ""; }
inline std::string ToText(const KString& text) { return text.ToChars(); }
inline std::string ToText(double number) {
    std::ostringstream text;
    text << (std::abs(number) < 1e-6 ? 0 : number);
    return text.str();
}
inline std::string ToText(const double* numbers, int count) {
    std::string text;
    for (int i = 0; i < count; ++i)
        text += (i ? " " : "") + ToText(numbers[i]);
    return text;
}
inline std::string ToText(const KOzaVector2& vector) { return ToText(vector, 2); }
inline std::string ToText(const KOzaVector4& vector) { return ToText(vector, 3); }
inline std::string ToText(const KOzaColor& color) {
    const double numbers[] = {color.mRed, color.mGreen, color.mBlue};
    return ToText(numbers, 3);
}
inline std::string ToText(const KTime& time) { return ToText(time.GetSecondDouble()); }
inline std::string ToText(const KTimeSpan& span) {
    return ToText(span.GetStart()) + " to " + ToText(span.GetStop());
}
inline std::string ToText(const KOzaObject* object) { return object ? object->GetName() : "nobody"; }

/// Several values in a row.
template <typename... Values> std::string ToTexts(const Values&... values) {
    std::string text;
    ((text += ToText(values) + ", "), ...);
    return text;
}

/// A setting of a class. Tables hold one row for each.
template <typename Object> struct SettingRow {
    const char* Name;
    void (*Change)(Object&);
    std::string (*Tell)(Object&);
};

/// For what other rows change, or what is there already.
constexpr auto kNoChange = [](auto&) {};

// What stands in the braces of a row: a value with a setter and a getter, or a public member, and a value
// that it does not begin with.

#define K_SETTING(Name, ...)                                                                                 \
#Name,                                                                                                   \
        [](auto&                                                                                             \
               object) { object.Set##Name(__VA_ARGS__); },                                                   \
                                                        [](auto&                                             \
                                                               object) { return ToText(object.Get##Name()); }
#define K_MEMBER(Name, ...)                                                                                  \
#Name, [](auto& object) { object.Name = __VA_ARGS__; }, [](auto& object) { return ToText(object.Name); }

template <typename Object, std::size_t count>
Settings GetSettings(Object& object, const SettingRow<Object> (&rows)[count]) {
    Settings settings;
    for (const SettingRow<Object>& row : rows)
        settings.push_back({row.Name, [&row, &object] { row.Change(object); },
                            [&row, &object] { return row.Tell(object); }});
    return settings;
}

/// Adds others to the settings, behind a name if there is one.
void Append(Settings& settings, const Settings& others, const std::string& name = "");

/// The properties that files store for an object, whatever these are.
Settings GetPropertySettings(KOzaTakeNodeContainer& object);

} // namespace ozaplugins_200602
