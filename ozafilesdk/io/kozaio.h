#pragma once

#include "kbaselib/kerror.h"
#include "kbaselib/kstring.h"
#include "kobject/kstream.h"
#include "ozafilesdk/scene/kozascene.h"

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KStreamOptions;

/// What importer and exporter share: the name of their file, the error of the last operation that failed, and
/// the way on which readers and writers report how far they are. A success leaves the error as it was.
///
/// Whoever hears of that, or of what happens to the scene, may work with others. But what opens, closes or
/// ends the importer or exporter at work fails, as busy, and changes nothing; so does another import or
/// export of the same scene.
class KOzaIO : public KOzaManaged {
public:
    enum EError : int {
        eFileCorrupted = 0,
        eFileVersionNotSupportedYet = 1,
        eFileVersionNotSupportedAnymore = 2,
        eFileNotOpened = 3,
        eFileNotCreated = 4,
        eOutOfDiskSpace = 5,
        eUninitializedFileName = 6,
        eUnidentifiedError = 7,
        eIndexOutOfRange = 8,
        ePasswordError = 9,
        eStreamOptionsNotSet = 10,
    };

    explicit KOzaIO(KOzaSdkManager& manager);
    KOzaIO(const KOzaIO&) = delete;
    KOzaIO& operator=(const KOzaIO&) = delete;

    /// Names the file, and comes before everything else.
    virtual bool Initialize(const char* fileName);
    virtual KString GetFileName() const { return mFileName; }

    /// For readers and writers: passes the progress, in percent, to the callback of the options in use. It
    /// shows "message - detail", or the message alone when there is no detail.
    virtual void ProgressUpdate(const char* title, const char* message, const char* detail, float percent);

    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

    /// What the reader or writer had to say after the last import or export, success or not.
    void GetMessage(KString& message) const { message = mMessage; }

    /// The version of the files that the SDK writes unless it is told otherwise.
    static void GetCurrentVersion(int& major, int& minor, int& revision);

protected:
    /// Reports what a reader or writer failed with: its own text when it has one, that of the id when not. A
    /// lack of memory comes before both.
    void SetLastError(EError id, const KError& cause);

    // Whether a read or write is in progress here, or anywhere with the scene; then the error says so.

    bool IsBusy() { return IsBusy(mCurrentOptions != nullptr); }
    bool IsInUse(const KStreamOptions* options) const { return options && options == mCurrentOptions; }
    bool IsBusy(const KOzaScene& scene) { return IsBusy(scene.IsHeld()); }

    /// Holds memory back for what follows. False, with the error set, when there is none: then don't begin.
    bool BeginLongWork();

    /// Makes a lack of memory the error, and answers false.
    bool FailForMemory();

    /// A read or write in progress, with its options. Nested ones end with the outer one's options.
    class Work {
    public:
        Work(KOzaIO& io, KOzaScene& scene, KStreamOptions* options)
            : mIO(io), mOuter(io.mCurrentOptions), mScene(scene) {
            io.mCurrentOptions = options;
        }
        ~Work() { mIO.mCurrentOptions = mOuter; }
        Work(const Work&) = delete;
        Work& operator=(const Work&) = delete;

    private:
        KOzaIO& mIO;
        KStreamOptions* mOuter;
        KOzaSceneHold mScene;
    };

    KError mError;
    KString mFileName;
    KOzaSdkManager& mManager;
    KString mMessage;

private:
    friend class KOzaSdkManager;

    bool IsBusy(bool isInProgress);

    KStreamOptions* mCurrentOptions = nullptr;
};

} // namespace ozaplugins_200602
