#include "token/koza.h"

#include "kbaselib/kdir.h"
#include "kbaselib/kfile.h"
#include "kbaselib/kpath.h"
#include "token/kchainedfile.h"
#include "token/kcrcfile.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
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
    "Not enough memory",
};

constexpr int kVersion6 = 6000;
constexpr int kVersion5 = 5800;

bool CopyContent(int source, int target) {
    char block[64 * 1024];
    while (const ssize_t count = read(source, block, sizeof(block)))
        if (count < 0 || write(target, block, static_cast<std::size_t>(count)) != count)
            return false;
    return fsync(target) == 0;
}

/// Gives a file the content of another. Until there is room for that, it stays as it is.
bool Overwrite(const char* path, const char* fresh) {
    const int source = open(fresh, O_RDONLY | O_CLOEXEC);
    const int target = open(path, O_WRONLY | O_CLOEXEC);
    struct stat old, complete;
    bool written = fstat(source, &complete) == 0 && fstat(target, &old) == 0;
    if (written) {
        const bool hasRoom = posix_fallocate(target, 0, complete.st_size) == 0;
        written = hasRoom && CopyContent(source, target);
        written = ftruncate(target, hasRoom ? complete.st_size : old.st_size) == 0 && written;
    }
    close(source);
    return close(target) == 0 && written;
}

/// Puts a complete new file in place of an old one. After false both are there.
bool ReplaceFile(const char* path, const char* fresh) {
    struct stat old;
    if (stat(path, &old) == 0)
        chmod(fresh, old.st_mode & 07777);
    if (KFile::Rename(fresh, path) == 0)
        return true;

    // Folders may let only its owner replace a file that others may write to.
    if (!Overwrite(path, fresh))
        return false;
    KFile::Remove(fresh);
    return true;
}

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

/// A list that could not be parsed knows the place itself.
void KOza::SetCorrupted(int position, const KOzaFieldList* refusedList) {
    if (OzaSdkIsMemoryLow()) {
        mError.SetLastErrorID(kOzaErrorNoMemory);
        return;
    }
    KString message = KString(sErrorTable[kOzaErrorCorrupted]) + ": ";
    if (refusedList) {
        position = refusedList->GetDamagePosition();
        const KString name = refusedList->GetDamagedField();
        const auto isControl = [](char c) { return static_cast<unsigned char>(c) < ' '; };
        if (!name.IsEmpty() && std::none_of(name.ToChars(), name.ToChars() + name.GetLen(), isControl))
            message += KString("field \"") + name + "\", ";
    }
    mError.SetLastError(kOzaErrorCorrupted, message + "byte " + KString(position));
}

bool KOza::IsOpened() const { return mTopLayer && mTopLayer->IsOpened(); }

// Opening.

template <std::same_as<bool> Flag>
bool KOza::ProjectOpen(const char* name, Flag checkCRC, bool openMainSection, KOzaFileHeaderInfo* info) {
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

template bool KOza::ProjectOpen(const char*, bool, bool, KOzaFileHeaderInfo*);

bool KOza::ProjectOpen(void* buffer, unsigned int size, bool checkCRC, bool openMainSection,
                       KOzaFileHeaderInfo* info) {
    BeginProject("");
    if (mTopLayer)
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
    if (!mTopLayer)
        return false;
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
    const kLocalTime time = mCreationTimeGiven ? mCreationTime : kLocalTime();
    BeginProject(name);
    mCreationTime = time;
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
    OpenForWriting(binary ? "w+b" : "w+t");
    return ProjectWriteHeader(info);
}

/// Opens the file that is written to. An existing one stays as it is: a new one beside it takes its place
/// once it is complete. Only where nobody may put a file there, the old one has to be overwritten.
void KOza::OpenForWriting(const char* mode) {
    KString path = mOpenedPath;
    struct stat old;
    char* replaced = realpath(mOpenedPath, nullptr);
    if (replaced && stat(replaced, &old) == 0 && S_ISREG(old.st_mode)) {
        path = ExtractDirectoryFromFilePath(replaced) + "/.oza-XXXXXX";
        const int descriptor = mkstemp(path.Buffer());
        if (descriptor >= 0) {
            close(descriptor);
            mUnfinishedPath = path;
            mReplacedPath = replaced;
        } else {
            const bool isForbidden = errno == EACCES || errno == EPERM || errno == EROFS;
            path = isForbidden ? mOpenedPath : KString();
        }
    }
    std::free(replaced);
    if (mTopLayer && !path.IsEmpty())
        mTopLayer->Open(path, mode);
}

/// Puts the new file in place of the old one, or removes it when it is not complete.
void KOza::FinishReplacement() {
    if (mUnfinishedPath.IsEmpty())
        return;
    if (IsErrorPending()) {
        KFile::Remove(mUnfinishedPath);
    } else if (!ReplaceFile(mReplacedPath, mUnfinishedPath)) {
        SetError(kOzaErrorNotCreated, "Unable to create file %s", mReplacedPath);
        mError.SetLastErrorString(KString(GetLastErrorString()) + ". What was saved is in " +
                                  mUnfinishedPath);
    }
    mUnfinishedPath.Empty();
    mReplacedPath.Empty();
}

// Closing.

/// Closes the project before, and gets ready for the next one. The name may be a text of the old project.
void KOza::BeginProject(const KString& fullFileName) {
    // Reading and writing take many small objects.
    OzaSdkHoldReserve();

    // An error that was pending belongs to the old project. One that only its closing brings up is news.
    const bool errorIsOld = IsErrorPending();
    ProjectReset();
    if (errorIsOld)
        mError.ClearLastError();

    mCreationTime = kLocalTime();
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
        return complete && !IsWritingErrorPending();
    if (mTopLayer && mTopLayer->GetError())
        mError.SetLastErrorID(kOzaErrorNoSpace);

    // Some of the content may be missing.
    if (OzaSdkIsMemoryLow() && !IsErrorPending())
        mError.SetLastErrorID(kOzaErrorNoMemory);

    // Without a main section there is no file, even if the error that kept it away was cleared.
    if (mCreatedEnd == 0 && !IsErrorPending())
        SetError(kOzaErrorNotCreated, "Unable to create file %s", mOpenedPath);
    FinishReplacement();
    return !IsErrorPending();
}

bool KOza::IsWritingErrorPending() const {
    return GetLastErrorID() == kOzaErrorInvalidData || GetLastErrorID() == kOzaErrorNoSpace;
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
    mCreationTimeGiven = false;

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
