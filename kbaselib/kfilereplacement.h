#pragma once

#include "kbaselib/kstring.h"

namespace ozaplugins_200602_KBaselib {

/// Saves a file without ever costing the old one: the content goes into a new file beside it, which takes its
/// place once it is complete and on the disk.
///
/// \code
///     KFileReplacement file;
///     return file.Begin(name) && Write(file.GetPath()) && file.Finish();
/// \endcode
///
/// Links stay links, and the file keeps its rights and, where that is allowed, its owner. Where nobody may
/// put a file into the folder, the new one is made in the temporary folder, and then written over the old
/// one. A read-only file is replaced too: ask FileIsProtected where it shall stay.
class KFileReplacement {
public:
    KFileReplacement() = default;

    /// Discards what was not finished.
    ~KFileReplacement() { Discard(); }
    KFileReplacement(const KFileReplacement&) = delete;
    KFileReplacement& operator=(const KFileReplacement&) = delete;

    /// False when there is nowhere to write to; errno tells why. Discards an unfinished file of before.
    bool Begin(const KString& name);

    /// The file to open, emptied, and to fill; an empty text when none was begun.
    const KString& GetPath() const { return mPath; }

    /// Puts the new file in place; close it first. After false both are there, the new one still belongs to
    /// this object, and errno tells why.
    bool Finish();

    /// The same without waiting for the disk, for what is written often and may be lost: a power cut soon
    /// afterwards can leave an empty file.
    bool FinishAtOnce();

    /// Removes the new file: everything is as before.
    void Discard();

    /// Leaves the new file where it is, and tells where.
    KString Release();

    /// The last step alone, for a complete file that lies elsewhere. After false both are there.
    static bool Replace(const KString& name, const KString& fresh);

private:
    // The same when the file itself is written to: a new one, or one that is no regular file.
    KString mPath;
    KString mTarget;
    bool mIsNew = false;
    /// Whether the new file lies in the temporary folder.
    bool mIsElsewhere = false;
};

} // namespace ozaplugins_200602_KBaselib
