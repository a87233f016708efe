#include "kbaselib/kfilereplacement.h"

#include "kbaselib/kfile.h"
#include "kbaselib/kpath.h"

#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace ozaplugins_200602_KBaselib {

using namespace ozaplugins_200602;

namespace {

/// Waits until what an open file holds is on the disk. Where there is nothing to wait for, it is as safe as
/// it gets.
bool WaitForDisk(int descriptor) {
    return fsync(descriptor) == 0 || errno == EINVAL || errno == ENOSYS || errno == EOPNOTSUPP;
}

/// The same by name.
bool WaitForDisk(const char* path) {
    // To open a device may do something to it.
    if (!FileIsRegular(path))
        return true;
    // File servers may refuse this for a file that is open for reading only, but it may be read-only.
    int descriptor = open(path, O_WRONLY | O_CLOEXEC);
    if (descriptor < 0)
        descriptor = open(path, O_RDONLY | O_CLOEXEC);
    if (descriptor < 0)
        return false;
    const int reason = WaitForDisk(descriptor) ? 0 : errno;
    close(descriptor);
    errno = reason;
    return reason == 0;
}

bool CopyContent(int source, int target) {
    char block[64 * 1024];
    while (const ssize_t count = read(source, block, sizeof(block))) {
        const ssize_t written = count > 0 ? write(target, block, static_cast<std::size_t>(count)) : -1;
        if (written >= 0 && written < count)
            errno = ENOSPC;
        if (written != count)
            return false;
    }
    return WaitForDisk(target);
}

/// Gives an open file the content of another; answers 0, or why that failed. Until there is room for it, the
/// file stays as it is.
int ReplaceContent(int target, int source) {
    struct stat old, complete;
    if (fstat(source, &complete) != 0 || fstat(target, &old) != 0)
        return errno;
    if (const int lack = complete.st_size > 0 ? posix_fallocate(target, 0, complete.st_size) : 0)
        return ftruncate(target, old.st_size) == 0 ? lack : errno;
    return CopyContent(source, target) && ftruncate(target, complete.st_size) == 0 ? 0 : errno;
}

/// The same by name, and the other file then goes.
bool Overwrite(const char* path, const char* fresh) {
    const int source = open(fresh, O_RDONLY | O_CLOEXEC);
    // Where the system can't reserve room itself, the C library does, and reads the file for that.
    const int target = source >= 0 ? open(path, O_RDWR | O_CLOEXEC) : -1;
    int reason = target >= 0 ? ReplaceContent(target, source) : errno;
    if (source >= 0)
        close(source);
    if (target >= 0 && close(target) != 0 && reason == 0)
        reason = errno;
    if (reason == 0)
        KFile::Remove(fresh);
    errno = reason;
    return reason == 0;
}

/// Gives a new file the rights and the owner of the old one.
void CopyRights(const char* path, const char* fresh) {
    struct stat old;
    if (stat(path, &old) != 0)
        return;
    // Who may not give it away keeps it, if possible in the same group.
    [[maybe_unused]] const bool isGiven =
        chown(fresh, old.st_uid, old.st_gid) == 0 || chown(fresh, uid_t(-1), old.st_gid) == 0;
    chmod(fresh, old.st_mode & 07777);
}

/// Where a name leads through links; empty when there is nothing.
KString FollowLinks(const char* name) {
    char* path = realpath(name, nullptr);
    const KString followed = path ? path : "";
    std::free(path);
    return followed;
}

/// Gives a file the name of another, with the rights and the owner of that.
bool PutInPlace(const KString& name, const KString& fresh) {
    const KString target = FollowLinks(name);
    CopyRights(target, fresh);
    if (KFile::Rename(fresh, target.IsEmpty() ? name : target) == 0)
        return true;

    // Folders may let only its owner replace a file that others may write to.
    return !target.IsEmpty() && Overwrite(target, fresh);
}

} // namespace

bool KFileReplacement::Begin(const KString& name) {
    Discard();

    // A new file is written where it belongs, which may be where a link leads to.
    mIsNew = access(name, F_OK) != 0;
    if (mIsNew) {
        const int descriptor = open(name, O_WRONLY | O_CREAT | O_CLOEXEC, 0666);
        if (descriptor < 0)
            return false;
        close(descriptor);
    }
    mPath = mTarget = FollowLinks(name);

    struct stat old;
    const bool isOld = !mIsNew && stat(mTarget, &old) == 0;
    if (isOld && S_ISFIFO(old.st_mode)) {
        // Writing would wait for whoever reads the pipe.
        Release();
        errno = ESPIPE;
        return false;
    }
    if (!isOld || !S_ISREG(old.st_mode))
        return !mPath.IsEmpty();

    // Nobody may put a file into some folders. The old one is then written over, but only in the end.
    KString path = ExtractDirectoryFromFilePath(mTarget) + "/.unfinished-XXXXXX";
    int descriptor = mkstemp(path.Buffer());
    mIsElsewhere = descriptor < 0 && (errno == EACCES || errno == EPERM || errno == EROFS);
    if (mIsElsewhere && access(mTarget, W_OK) == 0) {
        path = GetTempName("", ".unfinished-");
        descriptor = open(path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    }
    if (descriptor < 0) {
        Release();
        return false;
    }
    // The old file may be gone when the new one takes its place.
    if (!mIsElsewhere)
        fchmod(descriptor, (old.st_mode & 0777) | S_IRUSR | S_IWUSR);
    close(descriptor);
    mPath = path;
    return true;
}

bool KFileReplacement::Finish() { return WaitForDisk(mPath) && FinishAtOnce(); }

bool KFileReplacement::FinishAtOnce() {
    const bool isInPlace =
        mPath == mTarget || (mIsElsewhere ? Overwrite(mTarget, mPath) : PutInPlace(mTarget, mPath));
    if (isInPlace)
        Release();
    return isInPlace;
}

bool KFileReplacement::Replace(const KString& name, const KString& fresh) {
    return WaitForDisk(fresh) && PutInPlace(name, fresh);
}

void KFileReplacement::Discard() {
    if (mIsNew || mPath != mTarget)
        KFile::Remove(mPath);
    Release();
}

KString KFileReplacement::Release() {
    mIsNew = mIsElsewhere = false;
    mTarget.Empty();
    return std::exchange(mPath, KString());
}

} // namespace ozaplugins_200602_KBaselib
