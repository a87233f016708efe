#pragma once

#include "kobject/kobject.h"

namespace ozaplugins_200602_KBaselib {

class KStreamOptions;

/// Reads or writes one object from or to one file. The object is not owned.
class KStream : public KObject {
    K_DECLARE_CLASS(KStream, KObject)
public:
    KObject* GetObject() const { return mObject; }
    void SetObject(KObject* object) { mObject = object; }

    virtual void SetFileName(const char* name);
    virtual const char* GetFileName();
    virtual bool IsStreamExist();
    virtual bool IsStreamValid();
    virtual KStreamOptions* StreamGetCreateOptions();
    virtual KStreamOptions* StreamGetOpenOptions();
    virtual void StreamReleaseOptions(KStreamOptions* options);
    virtual bool StreamCreate(KStreamOptions* options);
    virtual bool StreamOpen(KStreamOptions* options);
    virtual bool StreamClose();
    virtual bool StreamIsContinuous();

private:
    KObject* mObject = nullptr;
    KString mFileName;
};

using KProgressUpdateCallback = void (*)(const char* title, const char* text, float percent);
/// Shows a message with up to three buttons (null for none) and returns the answer.
using KMessageCallback = int (*)(const char* title, const char* message, const char* button1,
                                 const char* button2, const char* button3, int defaultAnswer);

void EmptyProgressUpdateCallback(const char* title, const char* text, float percent);
int EmptyMessageCallback(const char* title, const char* message, const char* button1, const char* button2,
                         const char* button3, int defaultAnswer);

/// The base of every format's options: how a reader or writer reports to whoever drives it. The callbacks are
/// never null.
class KStreamOptions : public KObject {
    K_DECLARE_CLASS(KStreamOptions, KObject)
public:
    KStreamOptions() = default;
    /// Copies the callbacks and nothing else.
    KStreamOptions& operator=(const KStreamOptions& other);

    /// Back to the defaults; derived options call it from their own Reset.
    virtual void Reset();

    KProgressUpdateCallback ProgressCallback = EmptyProgressUpdateCallback;
    KMessageCallback MessageCallback1 = EmptyMessageCallback;
    /// Takes errors and warnings.
    KMessageCallback MessageCallback2 = EmptyMessageCallback;
    KMessageCallback MessageCallback3 = EmptyMessageCallback;
};

// Streams by file extension, from the registered kinds of a group. They answer null or false when no kind
// fits.

/// Ready to read the file, which may also lie in the resource directory.
KStream* KStreamGet(const char* fileName, const char* group, bool searchResources);
KStream* KStreamGetNoCheck(const char* fileName, const char* group);
/// The object read: the given one, or the stream's own.
KObject* KStreamReadObject(const char* fileName, KObject* object, const char* group, bool searchResources);
bool KStreamWriteObject(const char* fileName, KObject* object, const char* group);
KObject* KReadSystemImage(const char* fileName);

/// Unless it is set, the folder "system" of the master directory.
bool KStreamSetResourcePath(const char* path);
const char* KStreamGetResourcePath();

} // namespace ozaplugins_200602_KBaselib
