#include "kbaselib/klogfile.h"

#include "kbaselib/klib.h"

#include <cstdio>
#include <unistd.h>

namespace ozaplugins_200602_KBaselib {

void KNoTraceFnc(const char*, ...) {}

} // namespace ozaplugins_200602_KBaselib

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

OzaLogFile::OzaLogFile(const char* fileName, const char* header, bool append, bool writeOnClose)
    : mHeader(header), mAppend(append), mWriteOnClose(writeOnClose) {
    // In the current folder, a file of that name may be the user's own.
    const KString directory = KLib_GetMasterDirectory();
    if (!directory.IsEmpty())
        mPath = directory + fileName;
}

OzaLogFile::~OzaLogFile() {
    if (mWriteOnClose)
        OutputLog(-1);
}

OzaLogFile& OzaLogFile::operator+=(const char* message) {
    mMessages.Add(message, 0);
    return *this;
}

// A file that adds to the descriptor and, when it closes, leaves it open.
static std::FILE* OpenDescriptor(int descriptor) {
    // What was printed there before and waits in a buffer comes first.
    std::fflush(nullptr);

    const int copy = dup(descriptor);
    std::FILE* file = copy < 0 ? nullptr : fdopen(copy, "a");
    if (copy >= 0 && !file)
        close(copy);
    return file;
}

void OzaLogFile::OutputLog(int descriptor) {
    if (mMessages.GetCount() == 0)
        return;

    std::FILE* file = descriptor < 0 ? std::fopen(mPath, mAppend ? "a" : "w") : OpenDescriptor(descriptor);
    if (!file)
        return;

    kLocalTime now;
    KLib_GetCurrentLocalTime(now);
    std::fprintf(file, "%sDate: %d/%d/%d %d:%d\n", mAppend ? "\n\n" : "", now.mDay, now.mMonth, now.mYear,
                 now.mHour, now.mMinute);
    std::fprintf(file, "%s\n\n", mHeader.ToChars());
    for (int i = 0; i < mMessages.GetCount(); ++i)
        std::fprintf(file, "\t%s\n", mMessages.GetStringAt(i));
    std::fclose(file);
}

} // namespace ozaplugins_200602
