#pragma once

#include "kbaselib/klogfile.h"
#include "kbaselib/ksets.h"

namespace ozaplugins_200602 {

/// What a reader or a writer of COLLADA documents has to tell. All of it goes to the standard output and,
/// where there is a master directory, into its "log.txt" when this object goes.
class DAE_Log {
public:
    DAE_Log() { mWarnedNames.SetCaseSensitive(true); }
    ~DAE_Log();

    void Add(const KString& message) { mFile += message; }
    /// Adds the message unless there was one about that name.
    void AddOnce(const KString& name, const KString& message);
    /// The next document is warned about anew.
    void ForgetNames() { mWarnedNames.Clear(); }

private:
    OzaLogFile mFile{"log.txt", "", false, true};
    KCharPtrSet mWarnedNames;
};

} // namespace ozaplugins_200602
