#pragma once

#include "kbaselib/ksets.h"
#include "kbaselib/kstring.h"
#include "ozafilesdk/collada/daerecords.h"

namespace ozaplugins_200602 {

class KOzaObject;

/// Names or ids of a document. Each object has one of its own, wherever it is written or referred to.
///
/// What an id can't hold becomes '_', and where a name is taken, a number follows it.
class DAE_Names {
public:
    /// What stands behind the name in further ids of the object. Nobody else gets these either.
    using Endings = std::initializer_list<const char*>;

    DAE_Names() { mNumbers.SetCaseSensitive(true); }

    /// That of the object; the name and the endings count when it is asked for the first time.
    const KString& Get(const void* object, const char* name, Endings endings = {});
    const KString& Get(const KOzaObject& object, Endings endings = {});

    /// A name for something that nobody refers to.
    KString MakeUnique(const KString& name, Endings endings = {});

private:
    /// Null when nobody has asked for it yet.
    const KString* Find(const void* object) const;
    const KString& Add(const void* object, const char* name, Endings endings);

    ozaplugins_200602_KBaselib::KSet mByObject;
    std::deque<KString, KSdkAllocator<KString>> mNames;
    /// All names, each with the number to try next when it is wanted again.
    KCharPtrSet mNumbers;
};

} // namespace ozaplugins_200602
