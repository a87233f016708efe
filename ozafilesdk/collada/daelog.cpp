/*
 * Adds a message once per name until the names are forgotten, and outputs the log on destruction.
 */
#include "ozafilesdk/collada/daelog.h"

#include <unistd.h>

namespace ozaplugins_200602 {

DAE_Log::~DAE_Log() { mFile.OutputLog(STDOUT_FILENO); }

void DAE_Log::AddOnce(const KString& name, const KString& message) {
    if (mWarnedNames.Get(name))
        return;
    mWarnedNames.Add(name, 1);
    Add(message);
}

} // namespace ozaplugins_200602
