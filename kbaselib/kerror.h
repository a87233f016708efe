#pragma once

#include "kbaselib/kstring.h"

namespace ozaplugins_200602_KBaselib {

/// Why the last operation of an object failed.
///
/// Every class that can fail has one as a member, made with the class's table of messages, and reports the
/// failure itself through its result. An error stays readable until the next one or until it is cleared.
class KError {
public:
    /// The index of a message is the id of its error. The table stays the caller's and must outlive this
    /// object.
    KError(const char* const* table, int count) : mErrorCount(count), mErrorTable(table) {}

    int GetErrorCount() const { return mErrorCount; }

    /// The table's message; "" for an id outside it.
    const char* GetErrorString(int id) const;

    void SetLastErrorID(int id) { SetLastError(id, GetErrorString(id)); }

    /// Reports a message of the caller's own in place of the table's.
    void SetLastError(int id, const char* message);

    /// Changes the message only.
    void SetLastErrorString(const char* message) { mLastErrorString = message; }

    /// -1 when there is no error.
    int GetLastErrorID() const { return mLastErrorID; }

    /// "" when there is no error. Valid until the error changes.
    const char* GetLastErrorString() const { return mLastErrorString; }

    void ClearLastError();

private:
    int mLastErrorID = -1;
    int mErrorCount;
    KString mLastErrorString;
    const char* const* mErrorTable;
};

} // namespace ozaplugins_200602_KBaselib
