#include "token/koza.h"

#include "kbaselib/kdir.h"
#include "kbaselib/kpath.h"
#include "token/kchainedfile.h"
#include "token/kcrcfile.h"

#include <algorithm>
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

/// 0 when the name leads to no file.
std::uint64_t GetFileNumber(const char* path) {
    struct stat file;
    return stat(path, &file) == 0 ? file.st_ino : 0;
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
    // The C library opens folders too, and waits for whoever writes into a pipe.
    if (!mTopLayer || !FileIsRegular(path))
        return false;
    mAccess = mTopLayer->Open(path, "r+b") ? eReadWrite : eReadOnly;
    return mAccess == eReadWrite || mTopLayer->Open(path, "rb");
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
    mOpenedPath = mFullFileName;
    if (FileIsProtected(mOpenedPath)) {
        SetError(kOzaErrorNotCreated, "Can't overwrite %s. File is read-only.", mOpenedPath);
        return false;
    }
    mAccess = eCreated;
    OpenForWriting(binary ? "w+b" : "w+t");
    return ProjectWriteHeader(info);
}

/// An existing file stays as it is until the new one is complete.
void KOza::OpenForWriting(const char* mode) {
    const bool isNew = access(mOpenedPath, F_OK) != 0;
    if (mTopLayer && mReplacement.Begin(mOpenedPath))
        mTopLayer->Open(mReplacement.GetPath(), mode);
    mNewFile = isNew ? GetFileNumber(mOpenedPath) : 0;
}

/// Puts the new file in place of the old one, or removes it when it is not complete. One that had nothing to
/// replace stays as far as it came, unless somebody chose to end it.
void KOza::FinishReplacement() {
    if (IsErrorPending()) {
        const bool isOurs = mNewFile == 0 || mNewFile == GetFileNumber(mOpenedPath);
        if (!isOurs || (mNewFile != 0 && GetLastErrorID() != kOzaErrorCanceled))
            mReplacement.Release();
        else
            mReplacement.Discard();
    } else if (!mReplacement.Finish()) {
        SetError(kOzaErrorNotCreated, "Unable to create file %s", mOpenedPath);
        mError.SetLastErrorString(KString(GetLastErrorString()) + ". What was saved is in " +
                                  mReplacement.Release());
    }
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
        // While it is open, no other file has its number.
        if (mNewFile != 0 && mNewFile != GetFileNumber(mOpenedPath) && !IsErrorPending())
            SetError(kOzaErrorNotCreated, "File %s was replaced or removed while it was written",
                     mOpenedPath);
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
    mReplacement.Discard();

    ProjectClearSection();
    delete mMainList;
    mMainList = nullptr;
    mSections.Clear();
    mCreatedEnd = 0;
    mNewFile = 0;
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
