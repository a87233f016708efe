#include "token/koza.h"

#include "kbaselib/kdir.h"
#include "kbaselib/kfile.h"
#include "kbaselib/kfilereplacement.h"
#include "kbaselib/kpath.h"

#include <cstdio>
#include <unistd.h>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

KString AddExtension(const char* name) {
    return TestKVFileExtension(name) ? KString(name) : KString(name) + ".oza";
}

template <typename... Texts> bool Refuse(char* message, const char* format, Texts... texts) {
    if (message)
        std::snprintf(message, KOza::kMessageSize, format, texts...);
    return false;
}

} // namespace

/// The name of the file that is saved under a name.
KString KOza::GetSavedName(const char* name) {
    return TestFileExtension(name, "tmp") ? KString(name) : AddExtension(name);
}

/// The file that a name opens: the one that was saved under it, or else one that bears exactly this name. The
/// latter may be older, so it does not stand in for a file that may not be read.
KString KOza::FindSavedFile(const char* name) {
    const KString saved = GetSavedName(name);
    const bool isThere = access(saved, F_OK) == 0 && !KDirectoryExist(saved);
    if (TestKVFileExtension(name) || isThere || !FindOldProject(saved).IsEmpty())
        return saved;
    const KString other = TestFileExtension(name, "tmp") ? AddExtension(name) : KString(name);
    return access(other, F_OK) == 0 ? other : saved;
}

/// Projects used to be folders, "scene.ozd" in place of "scene.oza". Answers the file in there; "" when there
/// is none, whatever else the folder may hold.
KString KOza::FindOldProject(const KString& fullFileName) {
    const KString folder = ChangeFileExtension(fullFileName, ".ozd");
    for (const char* name : {"/Project.txt", "/Project.bin"})
        if (TestKVFileExtension(fullFileName) && FileIsRegular(folder + name))
            return folder + name;
    return KString();
}

/// False when one is still there; errno tells why. The folder goes too when nothing else is in it.
bool KOza::RemoveOldProject(const KString& fullFileName) {
    // What a link in the folder's place leads to belongs to others.
    const KString folder = ChangeFileExtension(fullFileName, ".ozd");
    if (FileIsLink(folder))
        return FindOldProject(fullFileName).IsEmpty() || KFile::Remove(folder) == 0;
    for (KString project; !(project = FindOldProject(fullFileName)).IsEmpty();)
        if (KFile::Remove(project) != 0)
            return false;
    if (TestKVFileExtension(fullFileName))
        KDir().Delete(folder);
    return true;
}

KString KOza::GetDirectory(bool create, const char* extension) {
    if (mFullFileName.IsEmpty())
        return KString();
    const KString folder = ChangeFileExtension(mFullFileName, extension) + "/";
    KDir directory;
    if (directory.Open(folder))
        return folder;
    if (!create)
        return KString();
    if (!directory.Create(folder))
        SetError(kOzaErrorDirectoryNotCreated, "Unable to create directory %s", folder);
    return folder;
}

const char* KOza::GetRelativePath(const char* path) {
    mEmbeddedPath = ozaplugins_200602_KBaselib::GetRelativePath(mOpenedPath, path);
    return mEmbeddedPath;
}

const char* KOza::GetRelativeFilePath(const char* path) {
    mEmbeddedPath = ozaplugins_200602_KBaselib::GetRelativeFilePath(mOpenedPath, path);
    return mEmbeddedPath;
}

const char* KOza::GetFullPath(const char* path) {
    mEmbeddedPath = MakeFullPath(mDirectory, path);
    return mEmbeddedPath;
}

const char* KOza::GetFullFilePath(const char* path) { return GetFullPath(path); }

const char* KOza::GetTmpProjectName(const char* name) {
    static KString temporaryName;
    temporaryName = ChangeFileExtension(AddExtension(name), ".tmp");
    return temporaryName;
}

bool KOza::SwapFromTmpProject(const char* name, char* message) {
    const KString target = AddExtension(name);
    const KString temporary = GetTmpProjectName(name);
    const bool replaces = FileExist(target);
    if (!KFileReplacement::Replace(target, temporary)) {
        if (replaces)
            return Refuse(message, "Can't overwrite %s. File is read-only.", target.ToChars());
        return Refuse(message,
                      "Failed at renaming the new saved %s file to %s   Current saved file will be named %s",
                      temporary.ToChars(), target.ToChars(), temporary.ToChars());
    }

    const KString dataDirectory = ChangeFileExtension(target, ".ozd");
    const bool isRemoved = replaces && KDirectoryExist(dataDirectory) ? KDirectoryRemove(dataDirectory, true)
                                                                      : RemoveOldProject(target);
    return isRemoved ||
           Refuse(message, "Failed at remove the older version of the file %s. File will remain on disk",
                  dataDirectory.ToChars());
}

} // namespace ozaplugins_200602
