#pragma once

#include "kbaselib/kstring.h"

#include <dirent.h>
#include <string_view>

namespace ozaplugins_200602_KBaselib {

/// Walks the entries of a directory, "." and ".." included, in no particular order.
///
///     KDir directory;
///     for (bool more = directory.Open(path); more; more = directory.Next())
///         Use(directory.Name());
class KDir {
public:
    KDir() = default;
    ~KDir() { Close(); }
    KDir(const KDir&) = delete;
    KDir& operator=(const KDir&) = delete;

    /// Goes to the first entry; false when there is none. A drive in front, as in C:/tmp, is left out.
    bool Open(const char* path);

    /// False at the end.
    bool Next();

    /// The current entry's name; null when there is no current entry.
    const char* Name() const;

    /// Whether the current entry is a directory or a link to one.
    bool GetType() const;

    /// The text after the last '.' of the current entry's name, "" when it has none.
    const char* GetExt() const;

    /// 0 on success.
    int Close();

    /// Creates the directory unless it exists, and opens it.
    bool Create(const char* path);

    /// Closes the listing, then removes the directory and those of its subdirectories that are empty. Files
    /// are never removed: with one inside, the directory stays and the answer is not 0.
    int Delete(const char* path);

    /// Whether the directory holds nothing or cannot be read. The object's own listing goes on unchanged.
    bool IsEmpty(const char* path) const;

private:
    KString mPath;
    DIR* mListing = nullptr;
    const dirent* mEntry = nullptr;
};

/// Whether the directory can be opened; true for "", the current one.
bool KDirectoryExist(const char* path);

/// A new directory in the temporary one, which only this user can enter; "" when none can be made.
KString KMakeTemporaryDirectory();

/// The same, but the next call for the same owner, such as the path of a scene, finds it again, in other
/// programs too. Where it is a link, somebody else's or open to others, a new one serves.
KString KFindTemporaryDirectory(std::string_view owner);

/// Whether a path leads through a directory that one of these two made for this user, wherever the temporary
/// one was then. What lies there may soon be gone.
bool KIsInOwnTemporaryDirectory(const char* path);

bool KDirectoryRename(const char* from, const char* to);

/// Removes the directory and its files, and its subdirectories when recursive is set; without that they stay,
/// and the answer is false. Links are removed, never followed. A plain file is removed too.
bool KDirectoryRemove(const char* path, bool recursive);

/// Creates the directories that a file of this path needs. Always true: whether it worked shows when the file
/// is opened.
bool KEnsureDirectoryExistance(const char* path);

} // namespace ozaplugins_200602_KBaselib
