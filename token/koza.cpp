#include "token/koza.h"

#include "kbaselib/kdir.h"
#include "kbaselib/kfile.h"
#include "kbaselib/kpath.h"
#include "token/kchainedfile.h"
#include "token/kcrcfile.h"

#include <cstdlib>
#include <iterator>
#include <sys/stat.h>
#include <unistd.h>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

const char* const sErrorTable[] = {
    "File is corrupted",
    "File version is not supported yet",
    "File version is not supported anymore",
    "File not opened",
    "File not created",
    "Directory not created",
    "CRC check failed",
    "Section does not exist",
    "Operation canceled",
    "Count error",
    "Invalid data",
    "No space left on device",
    "Read error",
};

constexpr int kVersion6 = 6000;
constexpr int kVersion5 = 5800;

} // namespace

KOza::KOza() : mError(sErrorTable, static_cast<int>(std::size(sErrorTable))) {
    mEmbeddedNames.SetCaseSensitive(true);
}

KOza::~KOza() { KOza::ProjectClose(); }

void KOza::SetError(kOzaError id, const char* format, const char* text) {
    KString message(format);
    message.FindAndReplace("%s", text);
    mError.SetLastError(id, message);
}

bool KOza::IsOpened() const { return mTopLayer && mTopLayer->IsOpened(); }

// Opening.

bool KOza::ProjectOpen(const char* name, bool checkCRC, bool openMainSection, KOzaFileHeaderInfo* info) {
    BeginProject(TestKVFileExtension(name) ? KString(name) : KString(name) + ".oza");

    // Projects used to be folders; one of that name goes before the file.
    const KString folder = GetDirectory(false, ".ozd");
    if (folder.IsEmpty()) {
        OpenForReading(mFullFileName);
    } else {
        mDirectory = folder;
        mFileName = "Project";
        const KString path = MakeFullPath(mDirectory, mFileName);
        OpenForReading(path + ".txt") || OpenForReading(path + ".bin");
    }
    return ReadOpenedFile(true, checkCRC, openMainSection, info);
}

bool KOza::ProjectOpen(void* buffer, unsigned int size, bool checkCRC, bool openMainSection,
                       KOzaFileHeaderInfo* info) {
    BeginProject("");
    mTopLayer->Open(buffer, size);
    return ReadOpenedFile(true, checkCRC, openMainSection, info);
}

bool KOza::ProjectOpenDirect(const char* name, bool checkCRC, bool openMainSection,
                             KOzaFileHeaderInfo* info) {
    BeginProject(name);
    OpenForReading(mFullFileName);
    return ReadOpenedFile(false, checkCRC, openMainSection, info);
}

/// Opens the file for writing too when that is allowed, so that sections can be added to it.
bool KOza::OpenForReading(const KString& path) {
    mOpenedPath = path;
    mAccess = mTopLayer->Open(path, "r+b") ? eReadWrite : eReadOnly;

    // The C library opens a folder too, as a file that cannot be read.
    return mAccess == eReadWrite || (!KDirectoryExist(path) && mTopLayer->Open(path, "rb"));
}

bool KOza::ReadOpenedFile(bool strict, bool checkCRC, bool openMainSection, KOzaFileHeaderInfo* info) {
    if (IsOpened())
        return ProjectReadHeader(strict, checkCRC, openMainSection, info);
    SetError(kOzaErrorNotOpened, "Unable to open file %s", mOpenedPath);
    return false;
}

bool KOza::CheckCRC() {
    if (mAccess == eCreated || !mBaseLayer || !mBaseLayer->IsOpened() || !mBinary || !mEncrypted)
        return true;
    KCrcFile layer(0, mBaseLayer, KChainedFile::eRead, false);
    if (layer.CheckCrc())
        return true;
    mError.SetLastErrorID(kOzaErrorCrc);
    return false;
}

// Creating.

bool KOza::ProjectCreate(const char* name, bool binary, bool encrypted, KOzaFileHeaderInfo* info) {
    const bool hasExtension = TestKVFileExtension(name) || TestFileExtension(name, "tmp");
    BeginProject(hasExtension ? KString(name) : KString(name) + ".oza");
    KLib_GetCurrentLocalTime(mCreationTime);
    KDir().Delete(ChangeFileExtension(mFullFileName, ".ozd"));
    return CreateFile(binary, encrypted, info);
}

bool KOza::ProjectCreateDirect(const char* name, bool binary, bool encrypted, KOzaFileHeaderInfo* info) {
    BeginProject(name);
    return CreateFile(binary, encrypted, info);
}

bool KOza::CreateFile(bool binary, bool encrypted, KOzaFileHeaderInfo* info) {
    mBinary = binary;
    mEncrypted = binary && encrypted;
    if (info) {
        if (info->FileVersion != kVersion5)
            info->FileVersion = kVersion6;
        mVersion = info->FileVersion;
    }
    mAccess = eCreated;
    mOpenedPath = mFullFileName;
    PrepareReplacement();
    mTopLayer->Open(mUnfinishedPath.IsEmpty() ? mOpenedPath : mUnfinishedPath, binary ? "w+b" : "w+t");
    return ProjectWriteHeader(info);
}

/// An existing file is not written to: a new one beside it takes its place once it is complete. Where the
/// folder takes no new file, the old one has to be overwritten.
void KOza::PrepareReplacement() {
    struct stat old;
    char* path = realpath(mOpenedPath, nullptr);
    if (path && stat(path, &old) == 0 && S_ISREG(old.st_mode)) {
        KString fresh = ExtractDirectoryFromFilePath(path) + "/.oza-XXXXXX";
        const int descriptor = mkstemp(fresh.Buffer());
        if (descriptor >= 0) {
            close(descriptor);
            mUnfinishedPath = fresh;
            mReplacedPath = path;
        }
    }
    std::free(path);
}

/// Puts the new file in place of the old one, or removes it when it is not complete.
void KOza::FinishReplacement() {
    if (mUnfinishedPath.IsEmpty())
        return;
    if (!IsErrorPending()) {
        struct stat old;
        if (stat(mReplacedPath, &old) == 0)
            chmod(mUnfinishedPath, old.st_mode & 07777);
        if (KFile::Rename(mUnfinishedPath, mReplacedPath) != 0)
            SetError(kOzaErrorNotCreated, "Unable to create file %s", mReplacedPath);
    }
    if (IsErrorPending())
        KFile::Remove(mUnfinishedPath);
    mUnfinishedPath.Empty();
    mReplacedPath.Empty();
}

// Closing.

/// Closes the project before, and gets ready for the next one. The name may be a text of the old project.
void KOza::BeginProject(const KString& fullFileName) {
    // An error that was pending belongs to the old project. One that only its closing brings up is news.
    const bool errorIsOld = IsErrorPending();
    ProjectReset();
    if (errorIsOld)
        mError.ClearLastError();

    mFullFileName = fullFileName;
    mDirectory = ExtractDirectoryFromFilePath(mFullFileName);
    mFileName = ExtractFileName(mFullFileName, true);
}

void KOza::ProjectReset() {
    ProjectClose();
    mBaseLayer = mTopLayer = new KChainedFile(0, nullptr, KChainedFile::eClosed, true);
}

bool KOza::ProjectClose() {
    const bool complete = CloseFile();
    ProjectClear();
    return complete;
}

bool KOza::CloseFile() {
    bool complete = true;
    if (IsOpened()) {
        complete = ProjectCloseSection();
        mTopLayer->Close();
    }
    if (mAccess != eCreated)
        return complete && mError.GetLastErrorID() != kOzaErrorNoSpace;
    if (mTopLayer && mTopLayer->GetError())
        mError.SetLastErrorID(kOzaErrorNoSpace);
    FinishReplacement();
    return !IsErrorPending();
}

void KOza::ProjectClear() {
    TakeBackAppended();
    delete mTopLayer;
    mBaseLayer = mTopLayer = nullptr;
    if (!mUnfinishedPath.IsEmpty())
        KFile::Remove(mUnfinishedPath);
    mUnfinishedPath.Empty();
    mReplacedPath.Empty();

    ProjectClearSection();
    delete mMainList;
    mMainList = nullptr;
    mSections.Clear();
    mCreatedEnd = 0;

    mNewFormat = mBinary = mSwapped = mEncrypted = false;
    mVersion = kVersion6;
    mAccess = eReadOnly;
    mDirectory.Empty();
    mFullFileName.Empty();
    mFileName.Empty();
    mOpenedPath.Empty();
    mEmbeddedPath.Empty();
    mEmbeddedNames.Clear();
    mEmbeddedNamesInAnyCase.Clear();
}

void KOza::ProjectConvertVersionNumber(int version, int& major, int& minor, int& revision) {
    major = version / 1000;
    minor = version % 1000 / 100;
    revision = version % 100;
}

} // namespace ozaplugins_200602
