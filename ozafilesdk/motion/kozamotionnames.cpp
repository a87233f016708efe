/*
 * Reads names from text files and prepares lists of names for files that know nodes by name alone.
 * GetPlainNames first cleans each name by itself and then hands the list to MakeNamesUnique, since
 * names that differed may be equal once their prefixes are gone.
 */
#include "ozafilesdk/motion/kozamotionnames.h"

#include "kbaselib/kname.h"
#include "kbaselib/ktextfile.h"
#include "ozafilesdk/nodes/kozanode.h"

#include <algorithm>
#include <string>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

KString ReadNameToLineEnd(KTextFile& file) {
    const char* delimiters = file.SetStringDel("\r\n");
    KString name;
    file.GetString(name);
    // The caller reads on with the delimiters it had.
    file.SetStringDel(delimiters);
    return name.UnPad(KString::ePadBothEnds);
}

KString MakeNamesUnique(KSdkVector<KString>& names) {
    KUniqueNameObjectList takenNames(8, 64);
    // Adding to a text itself would copy all of it for each name.
    std::basic_string<char, std::char_traits<char>, KSdkAllocator<char>> changes;
    for (KString& name : names) {
        const char* unique = takenNames.AddObject(name, &name);
        if (!unique || name == unique)
            continue;
        changes.append(name).append("  -->  ").append(unique).append("\n");
        name = unique;
    }
    return changes.c_str();
}

KSdkVector<KString> GetPlainNames(const KSdkVector<KOzaReference<KOzaNode>>& nodes) {
    KSdkVector<KString> names;
    for (const KOzaNode* node : nodes) {
        KString name = node->GetName();
        // "A:B:Hip" becomes "Hip". Without a ':' the search gives -1, and Mid(0) keeps the whole
        // name.
        name = name.Mid(name.ReverseFind(':') + 1);
        // Without the cast, bytes above 127 would be negative where char is signed, and letters in
        // UTF-8 would be replaced too.
        std::replace_if(
            name.Buffer(), name.Buffer() + name.GetLen(),
            [](char c) { return static_cast<unsigned char>(c) < ' '; }, '_');
        if (name.IsEmpty())
            name = KString("*Unnamed_") + static_cast<int>(names.size() + 1);
        names.push_back(name);
    }
    MakeNamesUnique(names);
    return names;
}

} // namespace ozaplugins_200602
