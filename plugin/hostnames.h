#pragma once

#include "kbaselib/kstring.h"

#include <cstdint>
#include <map>
#include <set>

// What the host makes of the names that it is asked for. An import asks for names that it gets as they are,
// so that a later merge finds them again.

/// The name of a node or an attribute: other characters than letters, digits and '_' become '_', and a digit
/// in front gets one. "1st Bone" is "_1st_Bone".
ozaplugins_200602_KBaselib::KString MakeHostName(const ozaplugins_200602_KBaselib::KString& name);

/// The namespaces that a name begins with, as the host names them: "Crowd:_1st" of "Crowd:1st:Arm".
ozaplugins_200602_KBaselib::KString GetHostNameSpace(const ozaplugins_200602_KBaselib::KString& name);

/// What is left of a node's name that the host may have made unique, and moved: without path, namespaces and
/// the number at its end. That of "|Crowd:Mia Rig2" is "Mia_Rig".
ozaplugins_200602_KBaselib::KString GetHostNameStem(const ozaplugins_200602_KBaselib::KString& name);

/// The names of all nodes below one parent, of which no two are equal.
class HostSiblingNames {
public:
    using KString = ozaplugins_200602_KBaselib::KString;

    /// The name or, when a sibling has it, the one with the next number: "Arm", "Arm1", "Arm2".
    KString Take(const KString& name);

private:
    std::set<KString> mTaken;
    /// By name without number: the highest number given.
    std::map<KString, std::int64_t> mLastNumbers;
};
