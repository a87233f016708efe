/*
 * Keeps an object's last error as an id with its message, and answers ids outside the table with
 * "".
 */
#include "kbaselib/kerror.h"

namespace ozaplugins_200602_KBaselib {

const char* KError::GetErrorString(int id) const {
    return id >= 0 && id < mErrorCount ? mErrorTable[id] : "";
}

void KError::SetLastError(int id, const char* message) {
    mLastErrorID = id;
    mLastErrorString = message;
}

void KError::ClearLastError() {
    mLastErrorID = -1;
    mLastErrorString.Empty();
}

} // namespace ozaplugins_200602_KBaselib
