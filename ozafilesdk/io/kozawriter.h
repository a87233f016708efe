#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/kerror.h"
#include "kbaselib/knamespaces.h"
#include "kbaselib/kstring.h"
#include "kobject/kstream.h"

namespace ozaplugins_200602 {

class KOzaNode;
class KOzaScene;
class KOzaSdkManager;

using ozaplugins_200602_KBaselib::KStreamOptions;

/// The base of the writers, one class for each file format.
///
/// The exporter makes a writer for one file, lets it create the file and write the scene, and deletes the
/// writer, which finishes and closes the file. A new format is a class derived from this one and a row in the
/// exporter's table.
class KOzaWriter {
public:
    K_SDK_ALLOCATED

    enum EError : int {
        eFileCorrupted = 0,
        eFileNotOpened = 1,
        eFileNotCreated = 2,
        eOutOfDiskSpace = 3,
        eStreamOptionsNotSet = 4,
        eUnidentifiedError = 5,
    };

    explicit KOzaWriter(KOzaSdkManager& manager);
    virtual ~KOzaWriter();
    KOzaWriter(const KOzaWriter&) = delete;
    KOzaWriter& operator=(const KOzaWriter&) = delete;

    // What a format does. Whatever fails leaves an error.

    virtual bool FileCreate(const char* fileName) = 0;
    virtual bool FileClose() = 0;
    virtual bool IsFileOpen() const = 0;

    /// New options with the defaults of the format; the caller releases them with Destroy.
    virtual KStreamOptions* GetWriteOptions() = 0;
    virtual bool Write(KOzaScene& scene, KStreamOptions* options) = 0;

    /// Gives the scene the names and the form that the file asks for; answers whether it changed anything.
    virtual bool PreprocessScene(KOzaScene& scene) = 0;
    /// Takes back after the write what is not meant to stay.
    virtual bool PostprocessScene(KOzaScene& scene) = 0;

    /// The first selected node on the way down from the scene's root, as far as every node has a single
    /// child; null when the way forks first.
    virtual KOzaNode* FindRootNode(KOzaScene& scene);

    /// Whether no name of the subtree has a space, a tab or a line feed. Those that do are added to the
    /// message, parents first, each on a line of its own.
    virtual bool CheckSpaceInNodeNameRecursive(KOzaNode* node, KString& message);

    KError& GetError() { return mError; }
    const KError& GetError() const { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

    /// What the writer has to tell the user; it collects until it is cleared.
    void GetMessage(KString& message) const { message = mMessage; }
    void ClearMessage() { mMessage.Empty(); }

    // The versions of a format, each named after the application that reads it.

    /// The names belong to the writer.
    const KArrayTemplate<KString*>& GetSupportedVersions() const { return mSupportedVersions; }
    /// False, and no change, for a version that the writer does not know by exactly this name.
    bool SetFileExportVersion(const KString& version);
    /// The version chosen, or the writer's first; "" for a format without versions.
    KString GetFileExportVersion() const;

protected:
    friend class KOzaExporter;

    /// Adds names to the supported versions, up to the null pointer that ends them.
    void FillSupportedVersionArray(const char* const* versions);

    /// Sets the error, with its own text when no reason is given. Always false.
    bool Fail(EError error, const char* reason = nullptr);

    KOzaSdkManager& mManager;
    KError mError;
    KString mMessage;

    /// For what animates pivots and has to be sampled, in frames per second; the exporter sets it.
    double mPivotFrameRate = 0.0;
    /// The KOzaSceneRenamer::ERenamingMode that the exporter asks for.
    int mRenamingMode = 0;

private:
    KArrayTemplate<KString*> mSupportedVersions;
    KString mFileExportVersion;
};

} // namespace ozaplugins_200602
