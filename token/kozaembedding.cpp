#include "token/koza.h"

#include "kbaselib/kdir.h"
#include "kbaselib/kfile.h"
#include "kbaselib/kfilecontent.h"
#include "kbaselib/kpath.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <string_view>
#include <sys/stat.h>
#include <unistd.h>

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
    if (!FileIsRegular(path) || stat(path, &facts) != 0)
        return -1;
    if (facts.st_size <= INT_MAX)
        return static_cast<int>(facts.st_size);
    errno = EFBIG;
    return -1;
}

/// Opens a file to embed and returns its size, or -1.
int OpenSource(KFile& file, const char* path) {
    const int size = GetContentSize(path);
    return size >= 0 && file.Open(path, kFileRead, false) ? size : -1;
}

constexpr int kBlockSize = 64 * 1024;

/// Makes a file of a name that is free; after a failure there is none.
kNaming WriteContent(const char* path, std::string_view content) {
    // Where nobody may write, the temporary file would lie elsewhere.
    const KString folder = ExtractDirectoryFromFilePath(path);
    if (access(folder, W_OK) != 0)
        return kNamingFailed;
    const KString fresh = GetTempName(folder, ".oza-");
    KFile file;
    if (!file.Open(fresh, "wbx"))
        return kNamingFailed;
    file.Write(content.data(), static_cast<unsigned int>(content.size()));
    file.Close();
    const kNaming result = file.GetError() == 0 ? KGiveFreeName(fresh, path) : kNamingFailed;
    KFile::Remove(fresh);
    return result;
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
    char block[kBlockSize];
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
    if (!content || name.IsEmpty() || name == "." || name == "..") {
        errno = 0;
        return "";
    }

    const KString folder = *mediaFolder ? KString(mediaFolder) : GetEmbeddedFolder();
    KString path = StoreContent(folder, name, {content, static_cast<std::size_t>(size)}, written);

    // Where nothing can be written, another copy may stand, or the file that was embedded.
    const int reason = errno;
    const KString others[] = {folder.IsEmpty() ? KString() : MakeFullPath(folder, name), fileName,
                              MakeFullPath(KGetCurrentDirectory(), relativeName)};
    for (const KString& other : others)
        if (path.IsEmpty() && GetContentSize(other) >= 0)
            path = other;
    if (!path.IsEmpty())
        SetEmbeddedPlace(fileName, path);
    errno = reason;
    return path;
}

/// Where embedded files go unless somebody names a folder; "" for a project without a file, and where a link
/// has the folder's name: a scene may bring one along that leads anywhere.
KString KOza::GetEmbeddedFolder() const {
    const KString folder = mFullFileName.IsEmpty() ? KString() : ChangeFileExtension(mFullFileName, ".ozm");
    return FileIsLink(folder) ? KString() : folder;
}

/// Puts a content into the folder or, when that takes none, into a temporary one that the same project finds
/// again. Returns the path, "" after a failure.
KString KOza::StoreContent(const KString& folder, const KString& name, std::string_view content,
                           bool& written) {
    KString path = StoreInFolder(folder, name, content, written);
    if (!path.IsEmpty())
        return path;

    // In one folder for all projects, ever more files would have the same name. Projects in memory have no
    // name to find theirs by, so each of their contents has one.
    const KString project = KFullPath(mFullFileName);
    const KString temporary =
        KFindTemporaryDirectory(mFullFileName.IsEmpty() ? content : std::string_view(project));
    path = StoreInFolder(temporary, name, content, written);
    if (path.IsEmpty()) {
        const int reason = errno;
        KDir().Delete(temporary);
        errno = reason;
    }
    return path;
}

/// Puts a content into the folder, or into a numbered one inside: where its name is free, or where it lies
/// already. What else is there stays as it is. Returns the path, "" after a failure.
KString KOza::StoreInFolder(const KString& folder, const KString& name, std::string_view content,
                            bool& written) {
    if (folder.IsEmpty())
        return "";
    const char last = folder[folder.GetLen() - 1];
    const KString start = last == '/' || last == '\\' ? folder : folder + "/";

    // A place that did not suit the files before this one may be its own, from an earlier read.
    const auto isPlace = [&](const auto& file) {
        const KString& path = file.second;
        return path.Find(start) == 0 && ExtractFileName(path, true) == name && KHasContent(path, content);
    };
    const auto [begin, end] = mForeignFiles.equal_range(KGetContentMark(content));
    if (const auto known = std::find_if(begin, end, isPlace); known != end) {
        const KString path = known->second;
        mForeignFiles.erase(known);
        return path;
    }

    // Two files of a project never share a place, not even when their names differ in letter case: the folder
    // may stand on a disk that takes no notice of it.
    KCharPtrSet::Pair* next = FindOrAdd(mNextPlaces, start + name);
    while (next) {
        const auto number = static_cast<int>(next->Value++ - kTaken);
        const KString place = number == 0 ? start : start + number + "/";
        // A scene may have brought such a link along, too.
        if (number != 0 && FileIsLink(start + number))
            continue;
        const KString path = place + name;
        struct stat facts;
        if (lstat(path, &facts) != 0) {
            // Another file may have the folder's number for a name.
            if (errno == ENOTDIR && KDirectoryExist(start))
                continue;
            KDir().Create(place);
            const kNaming result = WriteContent(path, content);
            written = result == kNamed;
            if (result != kNameTaken)
                return written ? path : KString();
        }
        if (KHasContent(path, content))
            return path;
        kWithoutMemory(false, [&] {
            mForeignFiles.emplace(KGetContentMark(path), path);
            return true;
        });
    }
    return "";
}

bool KOza::ReplaceEmbeddedFile(const KString& fileName, KString& replacement) {
    KFile file;
    const int size = OpenSource(file, replacement);
    char* content = size > 0 ? static_cast<char*>(OzaSdkMalloc(static_cast<std::size_t>(size))) : nullptr;
    bool written = false;
    if (content && file.Read(content, static_cast<unsigned int>(size)) == static_cast<unsigned int>(size)) {
        const KString path = StoreContent(GetEmbeddedFolder(), ExtractFileName(replacement, true),
                                          {content, static_cast<std::size_t>(size)}, written);
        if (!path.IsEmpty())
            replacement = path;
    }
    OzaSdkFree(content);
    SetEmbeddedPlace(fileName, replacement);
    return written;
}

/// Notes where the content of a source lies, for the fields that only name it.
void KOza::SetEmbeddedPlace(const KString& fileName, const KString& path) {
    const KCharPtrSet::Pair* place = FindOrAdd(mEmbeddedNames, path);
    for (KCharPtrSet* names : {&mEmbeddedNames, &mEmbeddedNamesInAnyCase}) {
        KCharPtrSet::Pair* source = FindOrAdd(*names, fileName);
        if (place && source)
            source->Value = reinterpret_cast<std::uintptr_t>(place->Key);
    }
}

} // namespace ozaplugins_200602
