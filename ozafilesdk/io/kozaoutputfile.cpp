/*
 * Writes to the path of a replacement, which takes the place of the named file in Finish once the
 * stream has closed without an error. Discard resets the object, before a new file as well as
 * after a finished one.
 */
#include "ozafilesdk/io/kozaoutputfile.h"

#include "kbaselib/kfile.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

bool KOzaOutputFile::Create(const char* name) {
    Discard();
    if (FileIsProtected(name))
        return false;
    if (!mReplacement.Begin(name) || !WideCharFileOpen(&mStream, GetPath(), "wb")) {
        Discard();
        return false;
    }
    mName = name;
    return true;
}

bool KOzaOutputFile::Close() {
    if (mStream) {
        // The error flag has to be read before fclose ends the stream. fclose can still fail by
        // itself, when it writes out buffered text.
        const bool hasFailed = std::ferror(mStream) != 0;
        mIsComplete = std::fclose(mStream) == 0 && !hasFailed;
        mStream = nullptr;
    }
    return mIsComplete;
}

bool KOzaOutputFile::Finish() {
    if (!Close() || !mReplacement.Finish())
        return false;
    Discard();
    return true;
}

void KOzaOutputFile::Discard() {
    Close();
    mReplacement.Discard();
    mName.Empty();
    mIsComplete = false;
}

} // namespace ozaplugins_200602
