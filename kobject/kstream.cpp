/*
 * Picks a stream by the extension of a file name from a group of registered kinds, and has it read
 * or write one object. The base stream itself opens, creates and closes nothing, so the work lies
 * in derived kinds that override those methods. The read and write helpers follow one path: make
 * the stream, give it the name and the object, run it, and destroy it again.
 */
#include "kobject/kstream.h"

#include "kbaselib/kfile.h"
#include "kbaselib/klib.h"
#include "kbaselib/kpath.h"
#include "kobject/kobjectcreator.h"

namespace ozaplugins_200602_KBaselib {

K_DEFINE_CLASS(KStream, KObject)
K_DEFINE_CLASS(KStreamOptions, KObject)

constinit KString Global_StreamResourcePath;

void KStream::SetFileName(const char* name) { mFileName = name; }
const char* KStream::GetFileName() { return mFileName; }
bool KStream::IsStreamExist() { return FileExist(mFileName); }
bool KStream::IsStreamValid() { return IsStreamExist(); }
KStreamOptions* KStream::StreamGetCreateOptions() { return nullptr; }
KStreamOptions* KStream::StreamGetOpenOptions() { return nullptr; }
void KStream::StreamReleaseOptions(KStreamOptions*) {}
// A derived kind that does not override this makes KStreamWriteObject answer false.
bool KStream::StreamCreate(KStreamOptions*) { return false; }
bool KStream::StreamOpen(KStreamOptions*) { return false; }
bool KStream::StreamClose() { return false; }
bool KStream::StreamIsContinuous() { return false; }

void EmptyProgressUpdateCallback(const char*, const char*, float) {}

// Nobody is asked, so the caller's default counts as the answer.
int EmptyMessageCallback(const char*, const char*, const char*, const char*, const char*, int defaultAnswer) {
    return defaultAnswer;
}

KStreamOptions& KStreamOptions::operator=(const KStreamOptions& other) {
    ProgressCallback = other.ProgressCallback;
    MessageCallback1 = other.MessageCallback1;
    MessageCallback2 = other.MessageCallback2;
    MessageCallback3 = other.MessageCallback3;
    return *this;
}

void KStreamOptions::Reset() {
    ProgressCallback = EmptyProgressUpdateCallback;
    MessageCallback1 = MessageCallback2 = MessageCallback3 = EmptyMessageCallback;
}

namespace {

KStream* CreateStream(const char* fileName, const char* group) {
    // The cast checks nothing: whatever is registered under the group has to be a KStream.
    return static_cast<KStream*>(
        Object_Create(group ? group : "", ExtractFileExtension(fileName), nullptr, "", nullptr));
}

} // namespace

KStream* KStreamGet(const char* fileName, const char* group, bool searchResources) {
    KStream* stream = CreateStream(fileName, group);
    if (!stream)
        return nullptr;

    KString path = fileName;
    // The name as given wins over the resource directory. With "/base/system" as that directory,
    // "a.img" is tried first and "/base/system/a.img" after it.
    if (!FileExist(path) && searchResources)
        path = KString(KStreamGetResourcePath()) + "/" + fileName;
    if (FileExist(path)) {
        stream->SetFileName(path);
        return stream;
    }
    stream->Destroy();
    return nullptr;
}

// For writing, where the file need not exist yet; no directory is searched and the name is taken
// as it is.
KStream* KStreamGetNoCheck(const char* fileName, const char* group) {
    KStream* stream = CreateStream(fileName, group);
    if (stream)
        stream->SetFileName(fileName);
    return stream;
}

KObject* KStreamReadObject(const char* fileName, KObject* object, const char* group, bool searchResources) {
    KStream* stream = KStreamGet(fileName, group, searchResources);
    if (!stream)
        return nullptr;

    stream->SetObject(object);
    // Stays null when opening fails, even if the caller gave an object.
    KObject* result = nullptr;
    if (stream->StreamOpen(nullptr)) {
        result = stream->GetObject();
        stream->StreamClose();
    }
    stream->Destroy();
    return result;
}

bool KStreamWriteObject(const char* fileName, KObject* object, const char* group) {
    KStream* stream = KStreamGetNoCheck(fileName, group);
    if (!stream)
        return false;

    // The stream's last bytes may only be written when it closes.
    stream->SetObject(object);
    // A failed close counts as a failed write, and a stream that could not be created is not
    // closed.
    const bool written = stream->StreamCreate(nullptr) && stream->StreamClose();
    stream->Destroy();
    return written;
}

KObject* KReadSystemImage(const char* fileName) {
    return KStreamReadObject(fileName, nullptr, "Stream/Reader/Image", true);
}

bool KStreamSetResourcePath(const char* path) {
    Global_StreamResourcePath = path;
    return true;
}

const char* KStreamGetResourcePath() {
    // The default is stored at its first use, so a master directory that changes later has no
    // effect on it.
    if (Global_StreamResourcePath.IsEmpty())
        Global_StreamResourcePath = KString(KLib_GetMasterDirectory()) + "/system";
    return Global_StreamResourcePath;
}

} // namespace ozaplugins_200602_KBaselib
