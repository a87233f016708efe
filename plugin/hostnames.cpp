/*
 * Turns names from files into names that the host accepts, and keeps siblings apart by numbers.
 * The namespace and stem functions cut a name up and pass the pieces through MakeHostName, so that
 * all of them replace characters alike.
 */
#include "plugin/hostnames.h"

#include "kbaselib/knumbertext.h"

#include <algorithm>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

static bool IsDigit(char c) { return c >= '0' && c <= '9'; }

static bool IsWordCharacter(char c) {
    const char lower = kToLower(c);
    return (lower >= 'a' && lower <= 'z') || IsDigit(c) || c == '_';
}

KString MakeHostName(const KString& name) {
    KString hostName = IsDigit(name[0]) ? KString("_") + name : name;
    for (int i = 0; i < hostName.GetLen(); ++i)
        if (!IsWordCharacter(hostName[i]))
            hostName[i] = '_';
    return hostName;
}

KString GetHostNameSpace(const KString& name) {
    KString nameSpace;
    int start = 0;
    // Each turn takes the piece before a colon; what follows the last colon is dropped. Empty
    // pieces, as in "::Arm", add nothing.
    for (int end; (end = name.Find(':', start)) >= 0; start = end + 1)
        if (end > start)
            nameSpace +=
                (nameSpace.IsEmpty() ? KString() : KString(":")) + MakeHostName(name.Mid(start, end - start));
    return nameSpace;
}

KString GetHostNameStem(const KString& name) {
    const int start = std::max(name.ReverseFind('|'), name.ReverseFind(':')) + 1;
    const KString hostName = MakeHostName(name.Mid(start));
    int end = hostName.GetLen();
    // Digits go after the conversion: "12" has become "_12" by then and leaves "_", not an empty
    // stem.
    while (end > 0 && IsDigit(hostName[end - 1]))
        --end;
    return hostName.Left(end);
}

KString HostSiblingNames::Take(const KString& name) {
    if (mTaken.insert(name).second)
        return name;
    int number;
    // When "Arm7" is taken twice, the stem is "Arm" and the count is raised to 7, so the second
    // one becomes "Arm8".
    const KString stem = name.Left(kFindTrailingNumber(name, name.GetLen(), number));
    std::int64_t& last = mLastNumbers[stem];
    last = std::max<std::int64_t>(last, number);
    // A numbered name may have been taken as it was asked for, which mLastNumbers does not record.
    // So each candidate is tried against mTaken, too.
    for (;;) {
        const KString unique = stem + KNumberText::Integer(++last).ToChars();
        if (mTaken.insert(unique).second)
            return unique;
    }
}
