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
    if (id.empty() || !IsLetter(id[0]))
        id.insert(id.begin(), '_');
    return KString(id.c_str());
}

} // namespace

const KString* DAE_Names::Find(const void* object) const {
    return reinterpret_cast<const KString*>(mByObject.Get(reinterpret_cast<std::uintptr_t>(object)));
}

const KString& DAE_Names::Get(const void* object, const char* name) {
    const KString* known = Find(object);
    return known ? *known : Add(object, name);
}

const KString& DAE_Names::Add(const void* object, const char* name) {
    mNames.push_back(MakeUnique(ToId(name)));
    mByObject.Add(reinterpret_cast<std::uintptr_t>(object), reinterpret_cast<std::uintptr_t>(&mNames.back()));
    return mNames.back();
}

const KString& DAE_Names::Get(const KOzaObject& object) {
    const KString* known = Find(&object);
    return known ? *known : Add(&object, object.GetNameWithoutNameSpacePrefix());
}

KString DAE_Names::MakeUnique(const KString& name) {
    KString unique = name;
    if (auto* taken = mNumbers.FindEqual(name)) {
        do
            unique = name + static_cast<int>(taken->Value++);
        while (mNumbers.FindEqual(unique));
    }
    mNumbers.Add(unique, 1);
    return unique;
}

} // namespace ozaplugins_200602
