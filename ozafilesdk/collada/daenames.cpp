/*
 * Turns names into unique ids and remembers them by the object's address. The first Get for an
 * object cleans the name with ToId, lets MakeUnique settle clashes and stores the result; later
 * calls return the stored one, whatever name they pass. An address therefore has to stand for the
 * same object as long as the table is used.
 */
#include "ozafilesdk/collada/daenames.h"

#include "ozafilesdk/collada/daebuilder.h"
#include "ozafilesdk/nodes/kozaobject.h"

#include <cstring>

namespace ozaplugins_200602 {

namespace {

bool IsLetter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' ||
           static_cast<unsigned char>(c) > 0x7F;
}
bool IsInsideName(char c) { return IsLetter(c) || (c >= '0' && c <= '9') || c == '-' || c == '.'; }

/// The name as an id can have it. Letters of other alphabets stay.
KString ToId(const char* name) {
    // Most names are fine as they are.
    const char* end = name;
    while (IsInsideName(*end) && static_cast<unsigned char>(*end) < 0x80)
        ++end;
    if (*end == '\0' && IsLetter(*name))
        return KString(name);

    DAE_Text id = DAE_ToStorable(name);
    for (char& character : id)
        if (!IsInsideName(character))
            character = '_';
    // Digits, '-' and '.' may stand inside an id but not in front, so "2nd" becomes "_2nd".
    if (id.empty() || !IsLetter(id[0]))
        id.insert(id.begin(), '_');
    return KString(id.c_str());
}

} // namespace

const KString* DAE_Names::Find(const void* object) const {
    return reinterpret_cast<const KString*>(mByObject.Get(reinterpret_cast<std::uintptr_t>(object)));
}

const KString& DAE_Names::Get(const void* object, const char* name, Endings endings) {
    const KString* known = Find(object);
    return known ? *known : Add(object, name, endings);
}

const KString& DAE_Names::Add(const void* object, const char* name, Endings endings) {
    mNames.push_back(MakeUnique(ToId(name), endings));
    // The map keeps the address of the string. That works because a deque does not move its
    // elements when it grows at the end.
    mByObject.Add(reinterpret_cast<std::uintptr_t>(object), reinterpret_cast<std::uintptr_t>(&mNames.back()));
    return mNames.back();
}

const KString& DAE_Names::Get(const KOzaObject& object, Endings endings) {
    const KString* known = Find(&object);
    return known ? *known : Add(&object, object.GetNameWithoutNameSpacePrefix(), endings);
}

KString DAE_Names::MakeUnique(const KString& name, Endings endings) {
    const auto isTaken = [&](const KString& text) {
        return mNumbers.FindEqual(text) || std::ranges::any_of(endings, [&](const char* ending) {
                   return mNumbers.FindEqual(text + ending) != nullptr;
               });
    };
    KString unique = name;
    // With "Arm" taken and its number at 1, the next request gets "Arm1" and leaves 2 behind, so
    // later ones need not count from the start. A name that is free itself, but clashes through an
    // ending, is entered first to have a place for its number.
    if (isTaken(name)) {
        // Perhaps only with an ending.
        if (!mNumbers.FindEqual(name))
            mNumbers.Add(name, 1);
        auto* taken = mNumbers.FindEqual(name);
        do
            unique = name + static_cast<int>(taken->Value++);
        while (isTaken(unique));
    }
    // The new name and its forms with endings are entered together, so a later name equal to one
    // of them counts as taken.
    mNumbers.Add(unique, 1);
    for (const char* ending : endings)
        mNumbers.Add(unique + ending, 1);
    return unique;
}

} // namespace ozaplugins_200602
