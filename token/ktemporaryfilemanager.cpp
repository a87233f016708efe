#include "token/ktemporaryfilemanager.h"

#include "kbaselib/kdir.h"
#include "kbaselib/kfile.h"
#include "kbaselib/kpath.h"
#include "token/kozaobjectmanager.h"

namespace ozaplugins_200602_KOzaObject {

using namespace ozaplugins_200602_KBaselib;

static void DeleteFile(const char* path) {
    KFile::Remove(path);
    const KString folder = ExtractDirectoryFromFilePath(path);
    KDir directory;
    if (!folder.IsEmpty() && directory.IsEmpty(folder))
        directory.Delete(folder);
}

KTemporaryFileManager::KTemporaryFileManager() {
    mFiles.SetCaseSensitive(true);
    KOzaObject_Register(this, static_cast<KEventHandler>(&KTemporaryFileManager::FileNewEvent));
}

KTemporaryFileManager::~KTemporaryFileManager() {
    KOzaObject_Unregister(this, static_cast<KEventHandler>(&KTemporaryFileManager::FileNewEvent));
    CleanAllFile();
}

void* KTemporaryFileManager::IQuery(unsigned long interfaceId, int) {
    return interfaceId == kInterfaceCallback ? static_cast<ICallback*>(this) : nullptr;
}

void KTemporaryFileManager::Destroy(bool) { delete this; }

void KTemporaryFileManager::AddFile(const KString& path, bool deleteFile) {
    if (!mFiles.FindEqual(path))
        mFiles.Add(path, deleteFile ? eDeleted : eKept);
}

void KTemporaryFileManager::CleanAllFile() {
    const char* path = nullptr;
    for (int i = 0; i < mFiles.GetCount() && !mKeepAllFiles; ++i)
        if (mFiles.GetFromIndex(i, &path) == eDeleted)
            DeleteFile(path);
    mFiles.Clear();
}

void KTemporaryFileManager::FileNewEvent(IRegister*, KEventBase* event) {
    if (static_cast<KOzaObjectEvent*>(event)->Code == kOzaObjectFileNew)
        CleanAllFile();
}

KTemporaryFileManager* GetTempFileManager() {
    static KTemporaryFileManager manager;
    return &manager;
}

} // namespace ozaplugins_200602_KOzaObject
