#include "kbaselib/kdir.h"

#include "kbaselib/kfile.h"

#include <climits>
#include <cstdio>
#include <cstring>
#include <functional>
#include <string>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace ozaplugins_200602_KBaselib {

bool KDir::Open(const char* path) {
    Close();

    // A ':' behind a '/' belongs to a name.
    const char* colon = std::strchr(path, ':');
    const char* slash = std::strchr(path, '/');
    const bool hasDrive = colon && (!slash || colon < slash);
    mPath = hasDrive ? colon + 1 : path;
    if (hasDrive && mPath.IsEmpty())
        mPath = "/";

    mListing = opendir(mPath);
    return Next();
}

bool KDir::Next() {
    mEntry = mListing ? readdir(mListing) : nullptr;
    return mEntry != nullptr;
}

const char* KDir::Name() const { return mEntry ? mEntry->d_name : nullptr; }

bool KDir::GetType() const {
    struct stat facts;
    return mEntry && stat(mPath + "/" + mEntry->d_name, &facts) == 0 && S_ISDIR(facts.st_mode);
}

const char* KDir::GetExt() const {
    const char* point = mEntry ? std::strrchr(mEntry->d_name, '.') : nullptr;
    return point ? point + 1 : "";
}

int KDir::Close() {
    const int result = mListing ? closedir(mListing) : 0;
    mListing = nullptr;
    mEntry = nullptr;
    return result;
}

bool KDir::Create(const char* path) {
    mkdir(path, 0770);
    return Open(path);
}

// The full names of what a directory holds. They are read before anything is removed, since a listing may
// skip entries of a directory that changes under it.
using Entries = std::vector<KString, ozaplugins_200602::KSdkAllocator<KString>>;

static Entries ListEntries(const char* path) {
    Entries entries;
    DIR* listing = opendir(path);
    if (!listing)
        return entries;

    // Without memory the list ends early, and what is missing in it stays on disk.
    ozaplugins_200602::kWithoutMemory(false, [&] {
        while (const dirent* entry = readdir(listing))
            if (std::strcmp(entry->d_name, ".") != 0 && std::strcmp(entry->d_name, "..") != 0)
                entries.push_back(KString(path) + "/" + entry->d_name);
        return true;
    });
    closedir(listing);
    return entries;
}

int KDir::Delete(const char* path) {
    Close();
    for (const KString& entry : ListEntries(path))
        rmdir(entry);
    return rmdir(path);
}

bool KDir::IsEmpty(const char* path) const { return ListEntries(path).empty(); }

bool KDirectoryExist(const char* path) {
    if (!path)
        return false;
    if (!*path)
        return true;

    DIR* listing = opendir(path);
    return listing && closedir(listing) == 0;
}

// How the names of this user's temporary directories begin.
static KString GetTemporaryPrefix() { return KString("oza-") + std::to_string(geteuid()).c_str() + "-"; }

KString KMakeTemporaryDirectory() {
    const KString path = GetTempName("", GetTemporaryPrefix());
    return mkdir(path, 0700) == 0 ? path : KString();
}

// Whether a directory belongs to this user, and nobody else can enter it.
static bool IsPrivateDirectory(const char* path) {
    struct stat facts;
    return lstat(path, &facts) == 0 && S_ISDIR(facts.st_mode) && facts.st_uid == geteuid() &&
           (facts.st_mode & 0777) == 0700;
}

KString KFindTemporaryDirectory(std::string_view owner) {
    char folder[PATH_MAX], name[64];
    if (GetTempPath(sizeof(folder), folder) == 0)
        return KString();
    std::snprintf(name, sizeof(name), "%zx", std::hash<std::string_view>()(owner));
    const KString path = KString(folder) + GetTemporaryPrefix() + name;
    mkdir(path, 0700);
    return IsPrivateDirectory(path) ? path : KMakeTemporaryDirectory();
}

bool KIsInOwnTemporaryDirectory(const char* path) {
    return KString(path).Find("/" + GetTemporaryPrefix()) >= 0;
}

bool KDirectoryRename(const char* from, const char* to) { return std::rename(from, to) == 0; }

static bool IsRealDirectory(const char* path) {
    struct stat facts;
    return lstat(path, &facts) == 0 && S_ISDIR(facts.st_mode);
}

bool KDirectoryRemove(const char* path, bool recursive) {
    // With a '/' at its end, a link would stand for the directory that it leads to.
    KString name = path;
    while (!name.IsEmpty() && name[name.GetLen() - 1] == '/')
        name = name.Left(name.GetLen() - 1);
    if (name.IsEmpty())
        return false;

    if (IsRealDirectory(name)) {
        for (const KString& entry : ListEntries(name)) {
            if (!IsRealDirectory(entry))
                unlink(entry);
            else if (recursive)
                KDirectoryRemove(entry, true);
        }
    }
    return std::remove(name) == 0;
}

bool KEnsureDirectoryExistance(const char* path) {
    const KString file = path;
    for (int end = file.Find('/', 1); end > 0; end = file.Find('/', end + 1))
        mkdir(file.Left(end), 0777);
    return true;
}

} // namespace ozaplugins_200602_KBaselib
