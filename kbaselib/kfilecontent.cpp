/*
 * Compares contents block by block, so that no file has to be in memory as a whole. A mark is the
 * hash of at most the first 64 KiB plus the full size, built alike for memory and for files so
 * that the two can be compared. Equal marks prove nothing yet; KHasContent and KHaveSameContent
 * settle it, and compare sizes before they read.
 */
#include "kbaselib/kfilecontent.h"

#include "kbaselib/kfile.h"

#include <algorithm>
#include <cstdint>
#include <functional>
#include <string_view>
#include <sys/stat.h>

namespace ozaplugins_200602_KBaselib {

namespace {

constexpr std::size_t kBlockSize = 64 * 1024;

/// A file that is read block by block, if it is one that can be.
class Content {
public:
    explicit Content(const char* path) {
        struct stat facts;
        // The order matters: facts is filled only once the path is known as a regular file, and
        // the next line reads it only after success.
        mIsOpen = FileIsRegular(path) && stat(path, &facts) == 0 && mFile.Open(path, kFileRead, false);
        mSize = mIsOpen ? facts.st_size : 0;
    }

    bool IsOpen() const { return mIsOpen; }
    off_t GetSize() const { return mSize; }
    // The view points into mBlock, so the next call overwrites what an earlier view shows.
    std::string_view ReadBlock() { return {mBlock, mFile.Read(mBlock, sizeof(mBlock))}; }
    bool HasFailed() { return mFile.GetError() != 0; }

private:
    KFile mFile;
    bool mIsOpen;
    off_t mSize;
    char mBlock[kBlockSize];
};

} // namespace

std::size_t KGetContentMark(std::string_view content) {
    return std::hash<std::string_view>()(content.substr(0, kBlockSize)) + content.size();
}

std::size_t KGetContentMark(const char* path) {
    Content content(path);
    if (!content.IsOpen())
        return 0;
    return std::hash<std::string_view>()(content.ReadBlock()) + static_cast<std::size_t>(content.GetSize());
}

bool KHasContent(const char* path, std::string_view content) {
    Content file(path);
    if (!file.IsOpen() || static_cast<std::uint64_t>(file.GetSize()) != content.size())
        return false;
    // An empty content needs no read, as the sizes already agree.
    for (; !content.empty(); content.remove_prefix(std::min(content.size(), kBlockSize)))
        if (file.ReadBlock() != content.substr(0, kBlockSize))
            return false;
    return true;
}

bool KHaveSameContent(const char* path, const char* otherPath) {
    Content content(path), other(otherPath);
    if (!content.IsOpen() || !other.IsOpen() || content.GetSize() != other.GetSize())
        return false;
    for (std::string_view block = content.ReadBlock(); !block.empty(); block = content.ReadBlock())
        if (block != other.ReadBlock())
            return false;
    // A failed read can end the loop just as the end of the file does.
    return !content.HasFailed() && !other.HasFailed();
}

} // namespace ozaplugins_200602_KBaselib
