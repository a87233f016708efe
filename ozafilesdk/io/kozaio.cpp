/*
 * Keeps what readers and writers share: the last error, the file name and the way to the progress
 * callback. Error texts come from a table by id, unless a lack of memory or a text from the cause
 * replaces them. A Work object lends its options for as long as it lives, and ProgressUpdate drops
 * what it is told when there are none.
 */
#include "ozafilesdk/io/kozaio.h"

#include "token/koza.h"

namespace ozaplugins_200602 {

namespace {

// The place of a text is its EError value: eFileNotOpened is 3 and gets the fourth one. Change
// both together.
constexpr const char* sErrorTable[] = {
    "File is corrupted",
    "File version is not supported yet",
    "File version is not supported anymore",
    "File not opened",
    "File not created",
    "Out of disk space",
    "Uninitialized filename, use method Initialize(char* pFilename) first",
    "Unidentified error",
    "Index out of range",
    "Password error",
    "Stream options not set",
};

constexpr const char* kOutOfMemory = "Out of memory";

} // namespace

KOzaIO::KOzaIO(KOzaSdkManager& manager) : mError(sErrorTable, std::size(sErrorTable)), mManager(manager) {}

bool KOzaIO::Initialize(const char* fileName) {
    mFileName = fileName;
    return true;
}

void KOzaIO::ProgressUpdate(const char* title, const char* message, const char* detail, float percent) {
    if (!mCurrentOptions)
        return;
    KString text = message;
    if (detail && *detail)
        text = text + " - " + detail;
    mCurrentOptions->ProgressCallback(title, text, percent);
}

bool KOzaIO::IsBusy(bool isInProgress) {
    if (isInProgress)
        mError.SetLastError(eUnidentifiedError, "Busy: an import or export is in progress");
    return isInProgress;
}

bool KOzaIO::BeginLongWork() { return OzaSdkHoldReserve() || FailForMemory(); }

bool KOzaIO::FailForMemory() {
    mError.SetLastError(eUnidentifiedError, kOutOfMemory);
    return false;
}

// An empty text in the cause replaces nothing, which leaves the one that belongs to the id.
void KOzaIO::SetLastError(EError id, const KError& cause) {
    mError.SetLastErrorID(id);
    if (OzaSdkIsMemoryLow())
        mError.SetLastErrorString(kOutOfMemory);
    else if (*cause.GetLastErrorString())
        mError.SetLastErrorString(cause.GetLastErrorString());
}

void KOzaIO::GetCurrentVersion(int& major, int& minor, int& revision) {
    KOza::ProjectConvertVersionNumber(KOzaFileHeaderInfo().FileVersion, major, minor, revision);
}

} // namespace ozaplugins_200602
