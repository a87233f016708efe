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

bool CopyContent(int source, int target) {
    char block[64 * 1024];
    while (const ssize_t count = read(source, block, sizeof(block)))
        if (count < 0 || write(target, block, static_cast<std::size_t>(count)) != count)
            return false;
    return fsync(target) == 0;
}

/// Gives a file the content of another. Until there is room for that, it stays as it is.
bool Overwrite(const char* path, const char* fresh) {
    const int source = open(fresh, O_RDONLY | O_CLOEXEC);
    const int target = open(path, O_WRONLY | O_CLOEXEC);
    struct stat old, complete;
    bool written = fstat(source, &complete) == 0 && fstat(target, &old) == 0;
    if (written) {
        const bool hasRoom = complete.st_size == 0 || posix_fallocate(target, 0, complete.st_size) == 0;
        written = hasRoom && CopyContent(source, target);
        written = ftruncate(target, hasRoom ? complete.st_size : old.st_size) == 0 && written;
    }
    close(source);
    return close(target) == 0 && written;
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
        return false;
    }
    if (!isOld || !S_ISREG(old.st_mode))
        return !mPath.IsEmpty();

    KString path = ExtractDirectoryFromFilePath(mTarget) + "/.unfinished-XXXXXX";
    const int descriptor = mkstemp(path.Buffer());
    if (descriptor >= 0) {
        // The old file may be gone when the new one takes its place.
        fchmod(descriptor, (old.st_mode & 0777) | S_IRUSR | S_IWUSR);
        close(descriptor);
        mPath = path;
    } else if (errno != EACCES && errno != EPERM && errno != EROFS) {
        Release();
        return false;
    }
    return true;
}

bool KFileReplacement::Finish() {
    if (mPath != mTarget && !Replace(mTarget, mPath))
        return false;
    Release();
    return true;
}

bool KFileReplacement::Replace(const KString& name, const KString& fresh) {
    const KString target = FollowLinks(name);
    CopyRights(target, fresh);
    if (KFile::Rename(fresh, target.IsEmpty() ? name : target) == 0)
        return true;

    // Folders may let only its owner replace a file that others may write to.
    if (target.IsEmpty() || !Overwrite(target, fresh))
        return false;
    KFile::Remove(fresh);
    return true;
}

void KFileReplacement::Discard() {
    if (mIsNew || mPath != mTarget)
        KFile::Remove(mPath);
    Release();
}

KString KFileReplacement::Release() {
    mIsNew = false;
    mTarget.Empty();
    return std::exchange(mPath, KString());
}

} // namespace ozaplugins_200602_KBaselib
