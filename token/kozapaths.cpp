#include "token/koza.h"

#include "kbaselib/kdir.h"
#include "kbaselib/kfile.h"
#include "kbaselib/kfilereplacement.h"
#include "kbaselib/kpath.h"

#include <cstdio>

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
    if (!replaces || !KDirectoryExist(dataDirectory) || KDirectoryRemove(dataDirectory, true))
        return true;
    return Refuse(message, "Failed at remove the older version of the file %s. File will remain on disk",
                  dataDirectory.ToChars());
}

} // namespace ozaplugins_200602
