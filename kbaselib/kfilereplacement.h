#pragma once

#include "kbaselib/kstring.h"

namespace ozaplugins_200602_KBaselib {

/// Saves a file without ever costing the old one: the content goes into a new file beside it, which takes its
/// place once it is complete.
///
/// \code
///     KFileReplacement file;
///     return file.Begin(name) && Write(file.GetPath()) && file.Finish();
/// \endcode
///
/// Links stay links, and the file keeps its rights and, where that is allowed, its owner. Only where nobody
/// may put a file into the folder, the old one itself is written to. A read-only file is replaced too: ask
/// FileIsProtected where it shall stay.
class KFileReplacement {
public:
    KFileReplacement() = default;

    /// Discards what was not finished.
    ~KFileReplacement() { Discard(); }
    KFileReplacement(const KFileReplacement&) = delete;
    KFileReplacement& operator=(const KFileReplacement&) = delete;

    /// False when there is nowhere to write to. Discards an unfinished file of before.
    bool Begin(const KString& name);

    /// The file to open, emptied, and to fill; an empty text when none was begun.
    const KString& GetPath() const { return mPath; }

    /// Puts the new file in place; close it first. After false both are there, and the new one still belongs
    /// to this object.
    bool Finish();

    /// Removes the new file: everything is as before.
    void Discard();

    /// Leaves the new file where it is, and tells where.
    KString Release();

    /// The last step alone, for a complete file that lies elsewhere. After false both are there.
    static bool Replace(const KString& name, const KString& fresh);

private:
    // The same when the file itself is written to: a new one, or one that must be.
    KString mPath;
    KString mTarget;
    bool mIsNew = false;
};

} // namespace ozaplugins_200602_KBaselib
