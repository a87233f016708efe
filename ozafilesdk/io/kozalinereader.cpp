/*
 * Cuts lines out of one block of the file, in place: a null takes the place of the line end, and
 * the next call of Next or GoTo puts the old character back before it does anything else. When the
 * block holds no whole line, ReadOn moves the rest to its front and reads more behind it. The
 * block's offset plus mNext is the place in the file.
 */
#include "ozafilesdk/io/kozalinereader.h"

#include "kbaselib/kfile.h"
#include "kbaselib/ktextfile.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr std::size_t kSmallestBlock = 256 * 1024;

} // namespace

KOzaLineReader::~KOzaLineReader() {
    Close();
    OzaSdkFree(mBlock);
}

bool KOzaLineReader::Open(const char* path) {
    Close();
    if (FileIsRegular(path))
        mFile = open(path, O_RDONLY | O_CLOEXEC);
    mHasFailed = false;
    StartAt({});
    return IsOpen();
}

void KOzaLineReader::Close() {
    if (IsOpen())
        close(mFile);
    mFile = -1;
}

void KOzaLineReader::GoTo(const Place& place) {
    RestoreLineEnd();
    const std::int64_t next = place.Offset - mBlockOffset;
    // With a block of 500 characters from offset 1000 on, places 1000 to 1500 only move mNext; 999
    // or 1501 drop the block.
    if (next < 0 || next > static_cast<std::int64_t>(mEnd))
        return StartAt(place);
    mNext = static_cast<std::size_t>(next);
    mNumber = place.Number;
}

/// Forgets the block, and reads on from there.
void KOzaLineReader::StartAt(const Place& place) {
    mBlockOffset = place.Offset;
    mNumber = place.Number;
    mNext = mEnd = 0;
    mTextEnd = nullptr;
    mIsAtEnd = false;
    ForgetSearches();
}

const char* KOzaLineReader::Next() {
    RestoreLineEnd();
    std::size_t end = FindLineEnd();
    // Behind a CR there may be a LF.
    while (!mIsAtEnd && (end == mEnd || (mBlock[end] == '\r' && end + 1 == mEnd))) {
        if (!ReadOn())
            return nullptr;
        // ReadOn has moved the unread part to the front, so the old index no longer fits.
        end = FindLineEnd();
    }
    if (GetPlace().Offset == 0 && std::string_view(mBlock, mEnd).starts_with(kUtf8Mark))
        mNext += kUtf8Mark.size();
    if (mNext == mEnd)
        return nullptr;

    const char* line = mBlock + mNext;
    mLength = end - mNext;
    mHasLineEnd = end < mEnd;
    const bool isPair = end + 1 < mEnd && mBlock[end] == '\r' && mBlock[end + 1] == '\n';
    // The flags count as 0 or 1: for "ab" with CR LF, end is 2 and the next line begins at 4.
    mNext = end + mHasLineEnd + isPair;
    ++mNumber;

    // In a last line without an end this is mBlock + mEnd, which is why the block has one
    // character more than mCapacity.
    mTextEnd = mBlock + end;
    mReplaced = *mTextEnd;
    *mTextEnd = '\0';
    return line;
}

void KOzaLineReader::RestoreLineEnd() {
    if (mTextEnd)
        *mTextEnd = mReplaced;
    mTextEnd = nullptr;
}

std::size_t KOzaLineReader::FindLineEnd() {
    return std::min(mLineFeed.Find(mBlock, mNext, mEnd), mReturn.Find(mBlock, mNext, mEnd));
}

std::size_t KOzaLineReader::Search::Find(const char* block, std::size_t start, std::size_t end) {
    // After a search from 10 that found 50, any start from 10 to 50 has the same answer. A file
    // without CR is thus searched for it once per block, not once per line.
    if (start < From || start > Found) {
        const void* found = start < end ? std::memchr(block + start, Character, end - start) : nullptr;
        From = start;
        Found = found ? static_cast<const char*>(found) - block : end;
    }
    return Found;
}

void KOzaLineReader::ForgetSearches() {
    mLineFeed = {'\n'};
    mReturn = {'\r'};
}

/// Reads more of the file behind the part of a line that is there already.
bool KOzaLineReader::ReadOn() {
    ForgetSearches();
    mEnd -= mNext;
    mBlockOffset += static_cast<std::int64_t>(mNext);
    if (mEnd > 0)
        std::memmove(mBlock, mBlock + mNext, mEnd);
    mNext = 0;

    // A line that fills the block needs a larger one.
    if (mEnd == mCapacity) {
        const std::size_t capacity = std::max(kSmallestBlock, 2 * mCapacity);
        // Lengths are handed out as int, so the block stays below INT_MAX; a line that needs more
        // fails as if memory had run out.
        char* block =
            capacity < INT_MAX ? static_cast<char*>(OzaSdkReallocSmall(mBlock, capacity + 1)) : nullptr;
        mHasFailed = !block;
        if (mHasFailed)
            return false;
        mBlock = block;
        mCapacity = capacity;
    }

    ssize_t count;
    do
        count = pread(mFile, mBlock + mEnd, mCapacity - mEnd, mBlockOffset + static_cast<off_t>(mEnd));
    while (count < 0 && errno == EINTR);
    mHasFailed = count < 0;
    // There is room in the block by now, so a count of 0 can only mean the end of the file.
    mIsAtEnd = count == 0;
    mEnd += mHasFailed ? 0 : static_cast<std::size_t>(count);
    return !mHasFailed;
}

} // namespace ozaplugins_200602
