#pragma once

#include "kbaselib/knamespaces.h"
#include "kbaselib/kstring.h"
#include "kbaselib/kstringlist.h"

namespace ozaplugins_200602_KBaselib {

/// Where traces go while tracing is off: it does nothing.
[[gnu::format(printf, 1, 2)]] void KNoTraceFnc(const char* format, ...);

} // namespace ozaplugins_200602_KBaselib

namespace ozaplugins_200602 {

/// The messages of one import or export: kept in memory, then written to a file under a date line and a
/// header.
///
/// A log without messages writes nothing, and one whose file cannot be written stays silent about it.
class OzaLogFile {
public:
    K_SDK_ALLOCATED

    /// The file lies in the master directory; without one, there is no file. Each write adds to it when
    /// append is set, and else replaces it.
    OzaLogFile(const char* fileName, const char* header, bool append, bool writeOnClose);
    ~OzaLogFile();
    OzaLogFile(const OzaLogFile&) = delete;
    OzaLogFile& operator=(const OzaLogFile&) = delete;

    /// Adds a message, which becomes a line of its own.
    OzaLogFile& operator+=(const char* message);

    /// Writes all messages to the log's file, or to the end of an open descriptor when that is not negative;
    /// the descriptor stays open. The messages stay too, and the next call writes them again.
    void OutputLog(int descriptor);

private:
    KString mPath;
    KString mHeader;
    bool mAppend;
    bool mWriteOnClose;
    KStringList mMessages;
};

} // namespace ozaplugins_200602
