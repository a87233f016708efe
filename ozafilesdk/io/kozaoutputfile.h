#pragma once

#include "kbaselib/kfilereplacement.h"
#include "kbaselib/knamespaces.h"

#include <cstdio>

namespace ozaplugins_200602 {

/// The file that a writer fills. An older file of that name stays as it is until the new one is complete.
///
///     KOzaOutputFile file;
///     if (!file.Create("cube.obj"))
///         return false;
///     file.Print("v ", KNumberText::Fixed(x), "\n");
///     return file.Finish();
///
/// Writing needs no tests on the way: closing tells whether all of it reached the disk. What goes without
/// being finished leaves everything as it was.
class KOzaOutputFile {
public:
    K_SDK_ALLOCATED

    KOzaOutputFile() = default;
    ~KOzaOutputFile() { Discard(); }
    KOzaOutputFile(const KOzaOutputFile&) = delete;
    KOzaOutputFile& operator=(const KOzaOutputFile&) = delete;

    /// Discards what was not finished. False when there is nowhere to write to, and for a file that may not
    /// be written.
    bool Create(const char* name);
    /// From Create to Finish or Discard.
    bool IsCreated() const { return !mName.IsEmpty(); }
    /// The name given to Create; empty without a file.
    const KString& GetName() const { return mName; }

    /// Writes texts and KNumberText one after the other.
    template <typename... Texts> void Print(const Texts&... texts) {
        if (mStream)
            (std::fputs(texts, mStream), ...);
    }
    /// For what writes to a stream by itself; null once the file is closed. It stays this object's.
    std::FILE* GetStream() const { return mStream; }
    /// For what opens a file by itself: the path to give it. It must have closed that file, without an error,
    /// before Finish.
    const KString& GetPath() const { return mReplacement.GetPath(); }

    /// Whether everything was written; the same answer again once it is closed. Who writes two files closes
    /// both before he finishes either.
    bool Close();
    /// Closes, and puts the file in its place. False leaves it unfinished.
    bool Finish();
    void Discard();

private:
    KString mName;
    ozaplugins_200602_KBaselib::KFileReplacement mReplacement;
    std::FILE* mStream = nullptr;
    bool mIsComplete = false;
};

} // namespace ozaplugins_200602
