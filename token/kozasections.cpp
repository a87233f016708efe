#include "token/koza.h"

#include "kbaselib/knumbertext.h"
#include "token/kbytecursor.h"
#include "token/kchainedfile.h"
#include "token/kencryptedfile.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr int kCheckSize = 16;
constexpr int kEndRecordSize = 13;

/// A section's footer: the source check, zero bytes up to a multiple of 16, a block, and the tag. The block
/// begins with the distance back to the section, which is 0 for the main section, and the section's version.
constexpr int kFooterAlignment = 16;
constexpr int kFooterBlockSize = 128;
constexpr int kFooterTailSize = kFooterBlockSize + kCheckSize;

// These values are part of the file format: every reader and writer has the same.
constexpr unsigned char kCompanyId[kCheckSize] = {0x51, 0x8E, 0x2B, 0xD4, 0x07, 0xF9, 0x63, 0x1C,
                                                  0xB8, 0x35, 0xEA, 0x4F, 0x90, 0x76, 0xC3, 0x2D};
constexpr unsigned char kEncryptionCode[kCheckSize] = {0xE7, 0x14, 0x9A, 0x5B, 0xC8, 0x32, 0x0F, 0xA1,
                                                       0x6D, 0xF4, 0x83, 0x29, 0x5E, 0xB7, 0x10, 0xDC};
constexpr unsigned char kFooterTag[kCheckSize] = {0xF3, 0x6A, 0xC5, 0x18, 0x9D, 0x47, 0xB2, 0xE0,
                                                  0x2C, 0x71, 0xDA, 0x86, 0x3F, 0x59, 0x04, 0xAB};
constexpr char kFirstMixingByte = 0x4B;

/// The padding takes 1 to 16 bytes.
int GetPadding(int position) { return kFooterAlignment - position % kFooterAlignment; }

const char* AsBytes(const unsigned char* code) { return reinterpret_cast<const char*>(code); }

} // namespace

int KOza::ProjectGetExtensionSectionCount() const { return std::max(0, mSections.GetCount() - 1); }

int KOza::ProjectGetSectionVersion(int index) const { return mSections[index].Version; }

bool KOza::IsSectionCutOff() const { return mSectionList && mSectionList->IsCutOff(); }

/// Of a created file, what follows the last complete section does not count.
int KOza::GetFileEnd() {
    if (mAccess == eCreated)
        return mCreatedEnd;
    mTopLayer->Seek(kSeekEnd, 0);
    const auto end = static_cast<int>(mTopLayer->GetPosition());

    // Whole blocks are enciphered, and a check value may stand behind them.
    return mEncrypted ? end - (end - mSections[0].Start) % KEncryptedFile::kBlockSize : end;
}

// Finding sections.

void KOza::ASCIIReadSectionPosition() {
    mSections.Clear();
    mSections.Add({static_cast<int>(mTopLayer->GetPosition()), mVersion});
}

/// Footers are found from the end of the file, each at the start of the section behind it.
void KOza::BinaryReadSectionPosition() {
    ASCIIReadSectionPosition();
    const int mainStart = mSections[0].Start;
    auto end = static_cast<unsigned int>(GetFileEnd());
    unsigned int start, version;
    while (BinaryReadExtensionCode(end, start, version) && start < end) {
        if (start == 0) {
            if (version != 0)
                mSections[0].Version = static_cast<int>(version);
            break;
        }
        if (start <= static_cast<unsigned int>(mainStart))
            break;
        mSections.Add({static_cast<int>(start), version == 0 ? 4000 : static_cast<int>(version)});
        end = start;
    }
    std::reverse(mSections.begin() + 1, mSections.end());
    mTopLayer->SetPosition(mainStart);
}

/// Reads the footer that ends at a position; false when there is none.
bool KOza::BinaryReadExtensionCode(unsigned int end, unsigned int& start, unsigned int& version) {
    const unsigned int alignedEnd = end / kFooterAlignment * kFooterAlignment;
    if (alignedEnd < kFooterTailSize)
        return false;
    const unsigned int blockPosition = alignedEnd - kFooterTailSize;
    char tail[kFooterTailSize];
    mTopLayer->SetPosition(static_cast<long>(blockPosition));
    const bool found = mTopLayer->Read(tail, sizeof(tail)) == sizeof(tail) &&
                       std::memcmp(tail + kFooterBlockSize, kFooterTag, sizeof(kFooterTag)) == 0;
    mTopLayer->SetPosition(static_cast<long>(end));
    if (!found)
        return false;

    KByteCursor block(tail, sizeof(tail), mSwapped);
    const auto distance = block.Read<std::uint32_t>();
    version = block.Read<std::uint32_t>();
    start = distance == 0 ? 0 : blockPosition - distance;
    return distance <= blockPosition;
}

// Opening.

bool KOza::ProjectOpenSection(int index) {
    if (mCurrentSection != -1)
        return false;
    if (!mSections.ValidateIndex(index)) {
        mError.SetLastErrorID(kOzaErrorNoSection);
        return false;
    }
    mCurrentSection = index;
    if (index == 0 && mMainList) {
        mCurrentList = mSectionList = mMainList;
    } else if (!ParseSection()) {
        ProjectClearSection();
        return false;
    }
    if (mBinary)
        BinaryReadSectionPassword();
    FieldReadResetPosition();
    return true;
}

bool KOza::ParseSection() {
    const int start = mSections[mCurrentSection].Start;
    mSectionList = new KOzaFieldList(mTopLayer, start, GetFileEnd(), mBinary, mSwapped);
    mCurrentList = mSectionList;
    const bool parsed = mSectionList && mSectionList->Parse();
    if (!parsed || (mBinary && !BinaryReadSectionHeader())) {
        SetCorrupted(start, parsed ? nullptr : mSectionList);
        return false;
    }
    if (mCurrentSection == 0)
        mMainList = mSectionList;
    return true;
}

/// Takes the creation time and checks it against the footer.
bool KOza::BinaryReadSectionHeader() {
    // Older files have the identifier as a text, and the oldest have none.
    char fileId[kCheckSize] = {};
    const char* idName = FieldGetInstanceCount("FileId") > 0 ? "FileId" : "Source";
    const bool hasId = FieldGetInstanceCount(idName) > 0;
    int idSize;
    if (const char* id = FieldReadR(idName, &idSize))
        std::memcpy(fileId, id, static_cast<std::size_t>(std::min(idSize, kCheckSize)));

    const bool hasTime = FieldGetInstanceCount("CreationTime") > 0;
    if (hasTime)
        ReadCreationTime(FieldReadC("CreationTime", ""));

    char check[kCheckSize];
    const int checkSize = BinaryReadSectionFooter(check);
    if (hasId && hasTime)
        return checkSize == kCheckSize && TestSourceCheck(check, fileId);
    if (hasId || hasTime)
        return false;
    return checkSize == 0 || mCurrentSection != mSections.GetCount() - 1 ||
           IsPlainFooterBehind(mSectionList->GetEndPosition());
}

/// Reads the source check behind the section's last record; returns how many bytes there are.
int KOza::BinaryReadSectionFooter(char* bytes) {
    mTopLayer->SetPosition(mSectionList->GetEndPosition());
    return static_cast<int>(mTopLayer->Read(bytes, kCheckSize));
}

/// Whether only a footer without source check follows: an old file once had an extension section.
bool KOza::IsPlainFooterBehind(int position) {
    const int end = GetFileEnd();
    unsigned int start, version;
    return end == position + GetPadding(position) + kFooterTailSize &&
           BinaryReadExtensionCode(static_cast<unsigned int>(end), start, version) && start == 0;
}

void KOza::BinaryReadSectionPassword() {
    for (const char* name : {"Param2a", "NodeId"}) {
        if (const ReadField password{*this, name}) {
            mPassword = FieldReadC();
            mPasswordPresent = true;
        }
    }
}

// Writing.

bool KOza::ProjectWriteSectionHeader() {
    // The footer must hold the same time, whatever SetCreationTime is given until then.
    CreateSourceCheck(mSourceCheck);
    if (mBinary) {
        char fileId[kCheckSize];
        std::memcpy(fileId, kCompanyId, sizeof(fileId));
        EncryptSourceCheck(fileId, GetMangledCreationTime());
        const WriteField field(*this, "FileId");
        FieldWriteR(fileId, sizeof(fileId));
    }
    FieldWriteC("CreationTime", GetCreationTime());
    WriteCreator();
    return !IsErrorPending();
}

bool KOza::ProjectCreateExtensionSection(bool replaceLast) {
    if (IsErrorPending() || !IsOpened() || mCurrentSection != -1 || !mBinary || mSections.GetCount() == 0)
        return false;
    if (mAccess == eCreated)
        mTopLayer->SetPosition(mCreatedEnd);
    else if (mAccess != eReadWrite || mEncrypted || !MakeRoomForSection(replaceLast))
        return false;

    mCurrentSection = mSections.Add({static_cast<int>(mTopLayer->GetPosition()), mVersion});
    mWriting = true;
    if (ProjectWriteSectionHeader())
        return true;
    mSections.RemoveLast();
    TakeBackAppended();
    ProjectClearSection();
    return false;
}

/// Goes to the place of the last extension section, or to the end of the file.
bool KOza::MakeRoomForSection(bool replaceLast) {
    const int end = GetFileEnd();
    unsigned int lastStart, version;
    const bool hasFooter = BinaryReadExtensionCode(static_cast<unsigned int>(end), lastStart, version);
    const bool replaces = hasFooter && replaceLast && lastStart != 0 && ProjectGetExtensionSectionCount() > 0;
    if (!BeginAppending(replaces ? mSections.GetLast().Start : end))
        return false;
    if (replaces)
        mSections.RemoveLast();

    // An older file has no footer yet, and only footers let the new section be found.
    if (hasFooter || BinaryWriteExtensionCode(0, static_cast<unsigned int>(mVersion)))
        return true;
    TakeBackAppended();
    return false;
}

bool KOza::ProjectCloseSection() {
    const bool complete = !mWriting || WriteSectionEnd();
    if (IsUpgradable())
        UpgradeMainSection();
    ProjectClearSection();
    return complete;
}

/// Ends the section being written with its last record and its footer.
bool KOza::WriteSectionEnd() {
    if (mNesting != 0 && !IsErrorPending())
        mError.SetLastError(kOzaErrorInvalidData, "Write field error : Block not closed");
    if (mBinary && CanWrite()) {
        BinaryCloseFieldList();
        CheckWritten();
        BinaryWriteSectionFooter();
    }
    if (mAppendStart >= 0)
        return EndAppending();
    if (IsErrorPending()) {
        // The next section takes its place, and without the main one there is none.
        mSections.RemoveLast();
        return false;
    }
    mCreatedEnd = static_cast<int>(mTopLayer->GetPosition());
    return true;
}

bool KOza::BinaryWriteSectionFooter() {
    mTopLayer->Write(mSourceCheck, sizeof(mSourceCheck));
    const Section& section = mSections[mCurrentSection];
    return BinaryWriteExtensionCode(mCurrentSection == 0 ? 0 : static_cast<unsigned int>(section.Start),
                                    static_cast<unsigned int>(section.Version));
}

bool KOza::BinaryWriteExtensionCode(unsigned int start, unsigned int version) {
    const auto position = static_cast<int>(mTopLayer->GetPosition());
    const int padding = GetPadding(position);
    const auto blockPosition = static_cast<unsigned int>(position + padding);
    char footer[kFooterAlignment + kFooterTailSize] = {};
    char* block = footer + padding;
    StoreValue<std::uint32_t>(block, start == 0 ? 0 : blockPosition - start, mSwapped);
    StoreValue<std::uint32_t>(block + 4, version, mSwapped);
    std::memcpy(block + kFooterBlockSize, kFooterTag, sizeof(kFooterTag));
    mTopLayer->Write(footer, static_cast<unsigned int>(padding + kFooterTailSize));
    CheckWritten();
    return !IsErrorPending();
}

// Adding to a file that was opened. Until all of it is written, the old content can be put back.

bool KOza::BeginAppending(int start) {
    OzaSdkHoldReserve();
    const int end = GetFileEnd();
    if (end == INT_MAX) {
        // Positions end here, though the file may not.
        mError.SetLastErrorID(kOzaErrorTooLarge);
        return false;
    }
    const int size = end - start;
    char* bytes = nullptr;
    mTopLayer->SetPosition(start);
    if (size > 0) {
        bytes = static_cast<char*>(OzaSdkMalloc(static_cast<std::size_t>(size)));
        if (!bytes ||
            mTopLayer->Read(bytes, static_cast<unsigned int>(size)) != static_cast<unsigned int>(size)) {
            OzaSdkFree(bytes);
            return false;
        }
        mTopLayer->SetPosition(start);
    }
    mTopLayer->ClearError();
    mAppendStart = start;
    mReplacedSize = size;
    mReplacedBytes = bytes;
    return true;
}

/// Cuts the file behind the new content, which also brings it to the disk.
bool KOza::EndAppending() {
    // Some of the content may be missing.
    if (OzaSdkIsMemoryLow() && !IsErrorPending())
        mError.SetLastErrorID(kOzaErrorNoMemory);
    if (!IsErrorPending() && mTopLayer->Truncate(static_cast<unsigned int>(mTopLayer->GetPosition())) != 0)
        mError.SetLastErrorID(kOzaErrorNoSpace);
    if (IsErrorPending()) {
        TakeBackAppended();
        return false;
    }
    OzaSdkFree(mReplacedBytes);
    mReplacedBytes = nullptr;
    mAppendStart = -1;
    return true;
}

void KOza::TakeBackAppended() {
    if (mAppendStart < 0)
        return;
    mTopLayer->ClearError();
    mTopLayer->SetPosition(mAppendStart);
    mTopLayer->Write(mReplacedBytes, static_cast<unsigned int>(mReplacedSize));
    mTopLayer->Truncate(static_cast<unsigned int>(mAppendStart + mReplacedSize));
    OzaSdkFree(mReplacedBytes);
    mReplacedBytes = nullptr;
    mAppendStart = -1;

    mTopLayer->SetPosition(mSections[0].Start);
    BinaryReadSectionPosition();
}

/// Whether the file is an older one that ends with its main section's last record and can get what newer
/// files have there.
bool KOza::IsUpgradable() {
    return !mWriting && mBinary && !mEncrypted && mAccess == eReadWrite && mCurrentSection == 0 &&
           mSections.GetCount() == 1 && !IsErrorPending() && !mMainList->FindField("FileId") &&
           !mMainList->FindField("Source") && !mMainList->FindField("CreationTime") &&
           mMainList->GetEndPosition() == GetFileEnd();
}

/// Writes the section's header fields over its end record, then a new one and the footer. Nobody asked for
/// that, so a file that cannot take them stays as it is and is no failure.
void KOza::UpgradeMainSection() {
    if (BeginAppending(mMainList->GetEndPosition() - kEndRecordSize)) {
        ClearWritingState();
        mWriting = true;
        ProjectWriteSectionHeader();
        WriteSectionEnd();
    }
    mError.ClearLastError();
}

bool KOza::ProjectRemoveLastExtensionSection() {
    if (!IsOpened() || !mBinary || mEncrypted || mAccess != eReadWrite || mCurrentSection != -1 ||
        ProjectGetExtensionSectionCount() == 0)
        return false;
    if (mTopLayer->Truncate(static_cast<unsigned int>(mSections.GetLast().Start)) != 0) {
        mTopLayer->ClearError();
        return false;
    }
    mSections.RemoveLast();
    return true;
}

void KOza::ProjectClearSection() {
    if (mSectionList != mMainList)
        delete mSectionList;
    else if (mMainList)
        mMainList->ResetPosition();
    mSectionList = mCurrentList = nullptr;
    mCurrentSection = -1;
    mWriting = false;
    mPasswordPresent = false;
    mPassword.Empty();
    ClearWritingState();
}

// The creation time, and the check values made from it.

KString KOza::GetCreationTime() const {
    char text[7 * 12 + 1];
    std::snprintf(text, sizeof(text), "%04d-%02d-%02d %02d:%02d:%02d:%03d", mCreationTime.mYear,
                  mCreationTime.mMonth, mCreationTime.mDay, mCreationTime.mHour, mCreationTime.mMinute,
                  mCreationTime.mSecond, mCreationTime.mMillisecond);
    return text;
}

void KOza::SetCreationTime(const KString& text) {
    ReadCreationTime(text);
    mCreationTimeGiven = true;
}

/// What cannot be read keeps its value.
void KOza::ReadCreationTime(const char* text) {
    int* const parts[] = {&mCreationTime.mYear,       &mCreationTime.mMonth,  &mCreationTime.mDay,
                          &mCreationTime.mHour,       &mCreationTime.mMinute, &mCreationTime.mSecond,
                          &mCreationTime.mMillisecond};
    static constexpr char kSeparators[] = "-- :::";
    const char* rest = text;
    for (int i = 0;; ++i) {
        int value;
        const char* end = kReadInt(rest, value);
        if (end == rest)
            return;
        *parts[i] = value;
        if (kSeparators[i] == 0 || *end != kSeparators[i])
            return;
        rest = end + 1;
    }
}

/// 16 digits, whatever the time holds.
KString KOza::GetMangledCreationTime() const {
    const auto twoDigits = [](int value) { return static_cast<unsigned int>(value) % 100; };
    char text[kCheckSize + 1];
    std::snprintf(text, sizeof(text), "%02u%02u%04u%02u%02u%02u%02u", twoDigits(mCreationTime.mSecond),
                  twoDigits(mCreationTime.mDay), static_cast<unsigned int>(mCreationTime.mYear) % 10000,
                  twoDigits(mCreationTime.mMillisecond / 10), twoDigits(mCreationTime.mHour),
                  twoDigits(mCreationTime.mMonth), twoDigits(mCreationTime.mMinute));
    return text;
}

void KOza::CreateSourceCheck(char* check) const {
    const KString time = GetMangledCreationTime();
    std::memcpy(check, kCompanyId, kCheckSize);
    EncryptSourceCheck(check, time);
    EncryptSourceCheck(check, AsBytes(kEncryptionCode));
    EncryptSourceCheck(check, time);
}

/// Whether a footer's check and a section's identifier go back to the same bytes. Changes both.
bool KOza::TestSourceCheck(char* check, char* fileId) const {
    const KString time = GetMangledCreationTime();
    DecryptSourceCheck(check, time);
    DecryptSourceCheck(check, AsBytes(kEncryptionCode));
    DecryptSourceCheck(check, time);
    DecryptSourceCheck(fileId, time);
    return std::memcmp(check, fileId, kCheckSize) == 0;
}

void KOza::EncryptSourceCheck(char* bytes, const char* key) {
    char previous = kFirstMixingByte;
    for (int i = 0; i < kCheckSize; ++i)
        previous = bytes[i] = static_cast<char>(bytes[i] ^ key[i] ^ previous);
}

void KOza::DecryptSourceCheck(char* bytes, const char* key) {
    char previous = kFirstMixingByte;
    for (int i = 0; i < kCheckSize; ++i) {
        const char mixed = bytes[i];
        bytes[i] = static_cast<char>(mixed ^ key[i] ^ previous);
        previous = mixed;
    }
}

} // namespace ozaplugins_200602
