#pragma once

#include "kbaselib/knamespaces.h"
#include "kbaselib/ksets.h"
#include "kobject/kevent.h"

namespace ozaplugins_200602_KOzaObject {

/// Remembers the files that were extracted from scenes, to delete them when they are no longer needed: when
/// a new scene begins, on demand, or with the manager.
///
/// All files are kept until somebody says otherwise with SetKeepAllFileOverride(false).
class KTemporaryFileManager : public ICallback {
public:
    K_SDK_ALLOCATED

    KTemporaryFileManager();
    virtual ~KTemporaryFileManager();
    KTemporaryFileManager(const KTemporaryFileManager&) = delete;
    KTemporaryFileManager& operator=(const KTemporaryFileManager&) = delete;

    void* IQuery(unsigned long interfaceId, int request = 0) override;
    void Destroy(bool force = false) override;

    /// deleteFile says whether the file may be deleted at all. For a path that is known already, the first
    /// answer holds.
    void AddFile(const KString& path, bool deleteFile);
    void SetKeepAllFileOverride(bool keep) { mKeepAllFiles = keep; }

    /// Forgets all files. Those that may go are deleted, with their folder when nothing else is in it.
    void CleanAllFile();

private:
    void FileNewEvent(ozaplugins_200602_KBaselib::IRegister* source, KEventBase* event);

    /// The value of a path tells whether its file may be deleted.
    enum EFile { eKept = 1, eDeleted = 2 };

    KCharPtrSet mFiles;
    bool mKeepAllFiles = true;
};

/// The manager of the process, which destroys it when it ends.
KTemporaryFileManager* GetTempFileManager();

} // namespace ozaplugins_200602_KOzaObject
