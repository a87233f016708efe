#include "ozafilesdk/io/kozaimagefiles.h"

#include "kbaselib/kfile.h"
#include "kbaselib/kpath.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

KString GetImagePath(const char* fileName, const char* imageName) {
    const KString folder = ExtractDirectoryFromFilePath(KFullPath(fileName));
    const KString path = MakeFullPath(folder, imageName);
    return FileIsRegular(path) ? path : KString(imageName);
}

void KOzaImageCopies::Begin(const char* fileName) {
    mFolder = ExtractDirectoryFromFilePath(fileName);
    mNames.clear();
    mNumbers.Clear();
}

KString KOzaImageCopies::GetName(const char* path) {
    KString& name = mNames[KFullPath(path)];
    if (!name.IsEmpty())
        return name;
    const KString wanted = name = ExtractFileName(path, true);
    if (std::uintptr_t number = mNumbers.Get(wanted)) {
        const KString stem = ExtractFileName(path, false);
        const KString ending = wanted.Mid(stem.GetLen());
        do
            name = stem + static_cast<int>(number++) + ending;
        while (mNumbers.Get(name));
        mNumbers.Remove(wanted);
        mNumbers.Add(wanted, number);
    }
    mNumbers.Add(name, 1);
    return name;
}

bool KOzaImageCopies::Copy(const char* path, KString& message) {
    const KString copy = MakeFullPath(mFolder, GetName(path));
    if (FileExist(copy))
        return true;
    const bool isThere = FileIsRegular(path) && FileExist(path);
    if (isThere && KCopyFile(copy, path))
        return true;
    message = message + (isThere ? "Error writing texture file \"" : "Unable to locate texture file \"") +
              (isThere ? copy.ToChars() : path) + "\".\n";
    return false;
}

} // namespace ozaplugins_200602
