#include "token/koza.h"

#include "kbaselib/kdir.h"
#include "kbaselib/kfile.h"
#include "kbaselib/kname.h"
#include "kbaselib/kpath.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <sys/stat.h>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// The value of an embedded name that is not an extracted source. Such a source has the address of the path
/// where its content lies, which is another of the names.
constexpr std::uintptr_t kTaken = 1;

/// The path where the content of a source lies; null when it was not extracted.
const char* GetPlace(const KCharPtrSet& names, const char* fileName) {
    const std::uintptr_t place = names.Get(fileName);
    return place != kTaken ? reinterpret_cast<const char*>(place) : nullptr;
}

/// Null when no memory is left.
KCharPtrSet::Pair* FindOrAdd(KCharPtrSet& names, const char* name) {
    if (!names.FindEqual(name))
        names.Add(name, kTaken);
    return names.FindEqual(name);
}

/// The size of a file that can be embedded, else -1. Directories can be opened too, and devices may never
/// end.
int GetContentSize(const char* path) {
    struct stat facts;
    const bool usable = stat(path, &facts) == 0 && S_ISREG(facts.st_mode) && facts.st_size <= INT_MAX;
    return usable ? static_cast<int>(facts.st_size) : -1;
}

/// Opens a file to embed and returns its size, or -1.
int OpenSource(KFile& file, const char* path) {
    const int size = GetContentSize(path);
    return size >= 0 && file.Open(path, kFileRead, false) ? size : -1;
}

/// Puts a file in place of what the path names. An existing file stays when the new one is not complete, or
/// when it may not be changed.
bool WriteContent(const char* path, const char* content, int size) {
    if (FileIsProtected(path))
        return false;
    const KString fresh = GetTempName(ExtractDirectoryFromFilePath(path), ".oza-");
    KFile file;
    if (!file.Open(fresh, "wbx"))
        return false;
    file.Write(content, static_cast<unsigned int>(size));
    file.Close();
    if (file.GetError() == 0 && KFile::Rename(fresh, path) == 0)
        return true;
    KFile::Remove(fresh);
    return false;
}

/// Writes into a new temporary folder that only this user can enter. Returns the path, "" after a failure.
KString WriteTemporary(const KString& name, const char* content, int size) {
    char temporary[PATH_MAX] = "";
    GetTempPath(sizeof(temporary), temporary);
    KString folder = KString(temporary) + "oza-XXXXXX";
    if (!mkdtemp(folder.Buffer()))
        return "";
    const KString path = folder + "/" + name;
    if (WriteContent(path, content, size))
        return path;
    KDir().Delete(folder);
    return "";
}

} // namespace

// Writing.

bool KOza::FieldWriteEmbeddedFile(const KString& fileName, const KString& otherName) {
    if (!CanWrite() || !mBinary)
        return false;
    KFile source;
    int rest = OpenSource(source, fileName);
    if (rest < 0)
        rest = OpenSource(source, otherName);
    if (rest < 0)
        return false;

    // Readers find the content of a source where it was embedded first.
    if (mEmbeddedNames.FindEqual(fileName))
        return true;
    mEmbeddedNames.Add(fileName, kTaken);

    if (!BinaryWriteRawSize(rest))
        return false;
    char block[64 * 1024];
    while (rest > 0) {
        const unsigned int count = source.Read(block, std::min<unsigned int>(rest, sizeof(block)));
        if (count == 0) {
            mError.SetLastErrorID(kOzaErrorRead);
            return false;
        }
        if (!BinaryWriteRawBlock(block, static_cast<int>(count)))
            return false;
        rest -= static_cast<int>(count);
    }
    return true;
}

// Reading.

bool KOza::FieldReadEmbeddedFile(KString& fileName, KString& relativeName, const char* mediaFolder,
                                 bool* created) {
    bool written = false;
    const char* place = GetPlace(mEmbeddedNames, fileName);
    // Some writers embed only one of the sources whose names differ in nothing but letter case.
    if (!place && FieldReadGetRemain() == 0)
        place = GetPlace(mEmbeddedNamesInAnyCase, fileName);
    const KString path =
        place ? KString(place) : ExtractEmbeddedFile(fileName, relativeName, mediaFolder, written);
    if (created)
        *created = written;
    if (path.IsEmpty())
        return false;
    fileName = path;
    relativeName = GetRelativeFilePath(path);
    return true;
}

/// Finds a place for the next raw value; returns its path, "" when there is no content or no place for it.
KString KOza::ExtractEmbeddedFile(const KString& fileName, const KString& relativeName,
                                  const char* mediaFolder, bool& written) {
    int size;
    const char* content = FieldReadR(&size);
    const KString name = ExtractFileName(fileName, true);
    if (!content || name.IsEmpty() || name == "." || name == "..")
        return "";

    KString path;
    KString folder = mediaFolder;
    if (folder.IsEmpty() && !mFullFileName.IsEmpty())
        folder = ChangeFileExtension(mFullFileName, ".ozm");
    if (!folder.IsEmpty()) {
        path = GetUnusedEmbeddedName(folder, name);
        written = WriteContent(path, content, size);
    }

    // Where nothing can be written, an earlier copy may stand, or the file that was embedded.
    const auto exists = [&path] { return GetContentSize(path) >= 0; };
    if (!written && !exists()) {
        path = WriteTemporary(name, content, size);
        written = !path.IsEmpty();
    }
    if (!exists())
        path = fileName;
    if (!exists())
        path = MakeFullPath(KGetCurrentDirectory(), relativeName);
    if (!exists())
        return "";
    SetEmbeddedPlace(fileName, path);
    return path;
}

/// A path in the folder, or in a numbered one inside, that no embedded file has yet, not even in another
/// letter case: the folder may stand on a disk that takes no notice of it. The folders are created.
KString KOza::GetUnusedEmbeddedName(const KString& folder, const KString& name) const {
    const char last = folder[folder.GetLen() - 1];
    const KString start = last == '/' || last == '\\' ? folder : folder + "/";
    KDir().Create(start);
    if (!mEmbeddedNamesInAnyCase.FindEqual(start + name))
        return start + name;

    const int free = kFindFreeNumber([&](int number) {
        return mEmbeddedNamesInAnyCase.FindEqual(start + number + "/" + name) != nullptr;
    });
    KDir().Create(start + free + "/");
    return start + free + "/" + name;
}

KString KOza::ReserveEmbeddedName(const KString& folder, const KString& name) {
    const KString path = GetUnusedEmbeddedName(folder, name);
    FindOrAdd(mEmbeddedNamesInAnyCase, path);
    return path;
}

/// Notes where the content of a source lies, for the fields that only name it.
void KOza::SetEmbeddedPlace(const KString& fileName, const KString& path) {
    FindOrAdd(mEmbeddedNamesInAnyCase, path);
    const KCharPtrSet::Pair* place = FindOrAdd(mEmbeddedNames, path);
    for (KCharPtrSet* names : {&mEmbeddedNames, &mEmbeddedNamesInAnyCase}) {
        KCharPtrSet::Pair* source = FindOrAdd(*names, fileName);
        if (place && source)
            source->Value = reinterpret_cast<std::uintptr_t>(place->Key);
    }
}

} // namespace ozaplugins_200602
