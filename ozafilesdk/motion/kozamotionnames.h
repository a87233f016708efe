#pragma once

#include "kbaselib/ksdkvector.h"
#include "kbaselib/kstring.h"
#include "ozafilesdk/nodes/kozareference.h"

namespace ozaplugins_200602_KBaselib {
class KTextFile;
}

namespace ozaplugins_200602 {

class KOzaNode;

using ozaplugins_200602_KBaselib::KString;
using ozaplugins_200602_KBaselib::KTextFile;

/// The rest of the line without white space at its ends; "" when there is none. Names have spaces.
KString ReadNameToLineEnd(KTextFile& file);

/// Gives names that repeat, also in another case, the next free number. A name without text stays as it is.
/// Answers a line for each change, with the old and the new name.
KString MakeNamesUnique(KSdkVector<KString>& names);

/// What nodes are called in files that know no actors: all before the last ':' goes, and what then repeats
/// gets a number. No name is empty or breaks its line.
KSdkVector<KString> GetPlainNames(const KSdkVector<KOzaReference<KOzaNode>>& nodes);

} // namespace ozaplugins_200602
