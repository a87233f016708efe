#include "token/koza.h"

#include "kbaselib/kpath.h"
#include "token/kchainedfile.h"
#include "token/kcrcfile.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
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
    "File would be larger than 2 GB",
};

constexpr const char* kNotOpened = "Unable to open file %s";
constexpr const char* kNotCreated = "Unable to create file %s";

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

/// For a file that the system refuses, with its reason.
void KOza::SetFileError(kOzaError id, const char* format, int reason) {
    SetError(id, format, mOpenedPath);
    if (reason != 0)
        mError.SetLastErrorString(KString(GetLastErrorString()) + ": " + std::strerror(reason));
}

/// A list that could not be parsed knows the place itself.
void KOza::SetCorrupted(int position, const KOzaFieldList* refusedList) {
    if (OzaSdkIsMemoryLow()) {
        mError.SetLastErrorID(kOzaErrorNoMemory);
        return;
    }
    KString message = KString(sErrorTable[kOzaErrorCorrupted]) + ": ";
    if (refusedList && !mBinary) {
        message += KString("line ") + GetLine(refusedList->GetDamagePosition());
        mError.SetLastError(kOzaErrorCorrupted, message + " has a \"}\" that closes nothing");
        return;
    }
    if (refusedList) {
        position = refusedList->GetDamagePosition();
        const KString name = refusedList->GetDamagedField();
        const auto isControl = [](char c) { return static_cast<unsigned char>(c) < ' '; };
        if (!name.IsEmpty() && std::none_of(name.ToChars(), name.ToChars() + name.GetLen(), isControl))
            message += KString("field \"") + name + "\", ";
    }
    mError.SetLastError(kOzaErrorCorrupted, message + "byte " + KString(position));
}

/// The line of a position in a text file, counted from 1.
int KOza::GetLine(int position) {
    int line = 1;
    char chunk[4 * 1024];
    mTopLayer->SetPosition(0);
    while (position > 0) {
        const auto count = static_cast<int>(
            mTopLayer->Read(chunk, static_cast<unsigned int>(std::min<int>(position, sizeof(chunk)))));
        if (count == 0)
            break;
        line += static_cast<int>(std::count(chunk, chunk + count, '\n'));
        position -= count;
    }
    return line;
}

bool KOza::IsOpened() const { return mTopLayer && mTopLayer->IsOpened(); }

// Opening.

template <std::same_as<bool> Flag>
bool KOza::ProjectOpen(const char* name, Flag checkCRC, bool openMainSection, KOzaFileHeaderInfo* info) {
    BeginProject(FindSavedFile(name));
    const KString oldProject = FindOldProject(mFullFileName);
    if (!oldProject.IsEmpty()) {
        mDirectory = GetDataDirectory(false);
        mFileName = "Project";
    }
    return OpenForReading(oldProject.IsEmpty() ? mFullFileName : oldProject) &&
           ProjectReadHeader(true, checkCRC, openMainSection, info);
}

template bool KOza::ProjectOpen(const char*, bool, bool, KOzaFileHeaderInfo*);

bool KOza::ProjectOpen(void* buffer, unsigned int size, bool checkCRC, bool openMainSection,
                       KOzaFileHeaderInfo* info) {
    BeginProject("");
    if (mTopLayer && mTopLayer->Open(buffer, size))
        return ProjectReadHeader(true, checkCRC, openMainSection, info);
    SetFileError(kOzaErrorNotOpened, kNotOpened, 0);
    return false;
}

bool KOza::ProjectOpenDirect(const char* name, bool checkCRC, bool openMainSection,
                             KOzaFileHeaderInfo* info) {
    BeginProject(name);
    return OpenForReading(mFullFileName) && ProjectReadHeader(false, checkCRC, openMainSection, info);
}

/// Opens the file for writing too when that is allowed, so that sections can be added to it.
bool KOza::OpenForReading(const KString& path) {
    mOpenedPath = path;
    // The C library opens folders too, and waits for whoever writes into a pipe.
    if (mTopLayer && FileIsRegular(path)) {
        mAccess = mTopLayer->Open(path, "r+b") ? eReadWrite : eReadOnly;
        if (mAccess == eReadWrite || mTopLayer->Open(path, "rb"))
            return true;
    }
    SetFileError(kOzaErrorNotOpened, kNotOpened, errno);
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
    BeginProject(GetSavedName(name));
    KLib_GetCurrentLocalTime(mCreationTime);
    mReplacesOldProject = true;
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
    return OpenForWriting(binary ? "w+b" : "w+t") && ProjectWriteHeader(info);
}

/// An existing file stays as it is until the new one is complete.
bool KOza::OpenForWriting(const char* mode) {
    const bool isNew = access(mOpenedPath, F_OK) != 0;
    if (mReplacement.Begin(mOpenedPath)) {
        mNewFile = isNew ? GetFileNumber(mOpenedPath) : 0;
        if (mTopLayer && mTopLayer->Open(mReplacement.GetPath(), mode))
            return true;
    }
    SetFileError(kOzaErrorNotCreated, kNotCreated, errno);
    return false;
}

/// Puts the new file in place of the old one, or removes it when it is not complete.
void KOza::FinishReplacement() {
    if (IsErrorPending()) {
        // Somebody else may have put a file of his own there.
        if (mNewFile == 0 || mNewFile == GetFileNumber(mOpenedPath))
            mReplacement.Discard();
        else
            mReplacement.Release();
    } else if (!mReplacement.Finish()) {
        SetFileError(kOzaErrorNotCreated, kNotCreated, errno);
        mError.SetLastErrorString(KString(GetLastErrorString()) + ". What was saved is in " +
                                  mReplacement.Release());
    } else if (mReplacesOldProject && !RemoveOldProject(mFullFileName)) {
        const int reason = errno;
        SetError(kOzaErrorNotCreated, "File %s was saved, but an older project is opened in its place",
                 mOpenedPath);
        mError.SetLastErrorString(KString(GetLastErrorString()) + ": unable to remove " +
                                  FindOldProject(mFullFileName) + ": " + std::strerror(reason));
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
        SetWritingError();

    // Some of the content may be missing.
    if (OzaSdkIsMemoryLow() && !IsErrorPending())
        mError.SetLastErrorID(kOzaErrorNoMemory);

    // Without a main section there is no file, even if the error that kept it away was cleared.
    if (mCreatedEnd == 0 && !IsErrorPending())
        SetError(kOzaErrorNotCreated, kNotCreated, mOpenedPath);
    FinishReplacement();
    return !IsErrorPending();
}

bool KOza::IsWritingErrorPending() const {
    const int error = GetLastErrorID();
    return error == kOzaErrorInvalidData || error == kOzaErrorNoSpace || error == kOzaErrorTooLarge;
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
    mReplacesOldProject = false;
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
    mNextPlaces.Clear();
    mForeignFiles.clear();
}

void KOza::ProjectConvertVersionNumber(int version, int& major, int& minor, int& revision) {
    major = version / 1000;
    minor = version % 1000 / 100;
    revision = version % 100;
}

} // namespace ozaplugins_200602
