#include "token/kozafieldlist.h"

#include "kbaselib/knumbertext.h"
#include "token/kbytecursor.h"
#include "token/kchainedfile.h"

#include <algorithm>
#include <atomic>
#include <cfloat>
#include <climits>
#include <cmath>
#include <cstring>
#include <string_view>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// The end offset, the value count and the size of the values in bytes, then the length of the name.
constexpr int kRecordHeaderSize = 3 * 4 + 1;

constexpr int kCountedData = -1;
constexpr int kUnknownType = -2;

/// How many bytes follow a type letter; texts and raw values begin with their own count.
int GetDataSize(char type) {
    switch (type) {
    case 'C':
        return 1;
    case 'I':
    case 'F':
        return 4;
    case 'L':
    case 'D':
        return 8;
    case 'S':
    case 'R':
        return kCountedData;
    default:
        return kUnknownType;
    }
}

bool IsBlank(int character) { return character == ' ' || (character >= '\t' && character <= '\r'); }

/// The number in a text. What is too small for a full-precision one reads as 0.
template <typename T> T GetNumber(const char* text, int smallestExponent) {
    double value = kTextToDouble(text);
    if (value != 0 && std::logb(value) < smallestExponent)
        return 0;

    // The digits that a file holds may round the largest numbers up.
    if (std::isinf(value) && std::strpbrk(text, "0123456789"))
        value = std::copysign(DBL_MAX, value);
    return static_cast<T>(value);
}

} // namespace

// The values of one occurrence.

bool KOzaFieldInstance::AddValue(const char* text, int length) {
    if (mBuffer)
        return true;
    const int offset = mTexts.GetCount();
    mTexts.AddMultiple(length + 1);
    if (mTexts.GetCount() != offset + length + 1 || mOffsets.Add(offset) < 0)
        return false;
    std::memcpy(mTexts.GetArray() + offset, text, static_cast<std::size_t>(length));
    ++mValueCount;
    return true;
}

bool KOzaFieldInstance::SetBufferValues(int count, int size, char* buffer, bool swap) {
    const bool isValid = ShowBufferValues(count, size, buffer, swap);
    if (isValid)
        mOwnsBuffer = true;
    else
        OzaSdkFree(buffer);
    return isValid;
}

bool KOzaFieldInstance::ShowBufferValues(int count, int size, const char* buffer, bool swap) {
    DropBuffer();
    mBuffer = buffer;
    mBufferSize = size;
    mSwapped = swap;

    // A value takes at least two bytes, so a larger count is a damaged file, not a large one.
    if (count >= 0 && count <= size / 2 && CheckValues(count)) {
        mValueCount = count;
        return true;
    }
    DropBuffer();
    return false;
}

void KOzaFieldInstance::DropBuffer() {
    if (mOwnsBuffer)
        OzaSdkFree(const_cast<char*>(mBuffer));
    mBuffer = nullptr;
    mOwnsBuffer = false;
    mBufferSize = mStride = mValueCount = mFoundIndex = mFoundPosition = 0;
}

/// The size of the value that begins there, type letter included; 0 when it does not fit or has no known
/// type.
int KOzaFieldInstance::GetStoredSize(int position) const {
    constexpr int kCountSize = 4;
    const int rest = mBufferSize - position - 1;
    if (rest < 0)
        return 0;
    const char* stored = mBuffer + position;
    const int dataSize = GetDataSize(*stored);
    if (dataSize != kCountedData)
        return dataSize != kUnknownType && dataSize <= rest ? 1 + dataSize : 0;
    if (rest < kCountSize)
        return 0;
    const auto count = LoadValue<std::uint32_t>(stored + 1, mSwapped);
    return count <= static_cast<std::uint32_t>(rest - kCountSize) ? 1 + kCountSize + static_cast<int>(count)
                                                                  : 0;
}

bool KOzaFieldInstance::CheckValues(int count) {
    if (count == 0)
        return true;

    // Long rows hold values of one type.
    mStride = GetStoredSize(0);
    if (mStride == 0)
        return false;
    const bool fixed = GetDataSize(*mBuffer) > 0;
    int index = 1;
    if (fixed && count <= mBufferSize / mStride)
        while (index < count && mBuffer[index * mStride] == *mBuffer)
            ++index;
    if (index == count)
        return true;

    int position = mStride;
    mStride = 0;
    for (index = 1; index < count; ++index) {
        const int size = GetStoredSize(position);
        if (size == 0)
            return false;
        position += size;
    }
    return true;
}

/// Where a value of a row of several types begins.
int KOzaFieldInstance::FindStored(int index) const {
    if (index < mFoundIndex)
        mFoundIndex = mFoundPosition = 0;
    for (; mFoundIndex < index; ++mFoundIndex)
        mFoundPosition += GetStoredSize(mFoundPosition);
    return mFoundPosition;
}

char KOzaFieldInstance::GetValueType(int index) const {
    return mBuffer && IsValue(index) ? *GetStored(index) : 'S';
}

/// The first data bytes of a binary value as a number, whatever its type; 0 when it has fewer.
template <typename T> T KOzaFieldInstance::GetLeading(int index, bool swap) const {
    const char* stored = GetStored(index);
    const int size = GetStoredSize(static_cast<int>(stored - mBuffer));
    KByteCursor data(stored + 1, static_cast<std::size_t>(size - 1), swap);
    return data.Read<T>();
}

char KOzaFieldInstance::GetValueCH(int index, bool) const {
    if (!IsValue(index))
        return 0;
    if (!mBuffer)
        return *GetText(index);
    const char* stored = GetStored(index);
    return *stored == 'C' ? stored[1] : '\0';
}

int KOzaFieldInstance::GetValueI(int index, bool swap) const {
    if (!IsValue(index))
        return 0;
    return mBuffer ? GetLeading<std::int32_t>(index, swap) : kTextToInt(GetText(index));
}

long long KOzaFieldInstance::GetValueLL(int index, bool swap) const {
    if (!IsValue(index))
        return 0;
    if (mBuffer)
        return GetLeading<std::int64_t>(index, swap);
    std::int64_t value;
    kReadInt64(GetText(index), value);
    return value;
}

float KOzaFieldInstance::GetValueF(int index, bool swap) const {
    if (!IsValue(index))
        return 0;
    if (!mBuffer)
        return GetNumber<float>(GetText(index), FLT_MIN_EXP);
    return static_cast<float>(GetValueD(index, swap));
}

double KOzaFieldInstance::GetValueD(int index, bool swap) const {
    if (!IsValue(index))
        return 0;
    if (!mBuffer)
        return GetNumber<double>(GetText(index), DBL_MIN_EXP);
    const char* stored = GetStored(index);
    if (*stored == 'D')
        return LoadValue<double>(stored + 1, swap);
    return *stored == 'F' ? LoadValue<float>(stored + 1, swap) : 0;
}

template <typename T>
void KOzaFieldInstance::TakeRow(char type, T (KOzaFieldInstance::*get)(int, bool) const, T* values,
                                unsigned int count, bool swap) {
    // Points, weights and corners come in long rows of one type.
    if (IsValue(mReadIndex) && mStride == 1 + sizeof(T) && *mBuffer == type) {
        const auto stored = std::min(count, static_cast<unsigned int>(mValueCount - mReadIndex));
        const char* value = GetStored(mReadIndex) + 1;
        for (unsigned int i = 0; i < stored; ++i, value += mStride)
            values[i] = LoadValue<T>(value, swap);
        mReadIndex += static_cast<int>(stored);
        values += stored;
        count -= stored;
    }
    for (unsigned int i = 0; i < count; ++i)
        values[i] = (this->*get)(TakeReadIndex(), swap);
}

void KOzaFieldInstance::TakeValuesI(int* values, unsigned int count, bool swap) {
    TakeRow('I', &KOzaFieldInstance::GetValueI, values, count, swap);
}

void KOzaFieldInstance::TakeValuesD(double* values, unsigned int count, bool swap) {
    TakeRow('D', &KOzaFieldInstance::GetValueD, values, count, swap);
}

std::string_view KOzaFieldInstance::GetValueText(int index, bool swap, KString& buffer) const {
    if (!IsValue(index))
        return "";
    if (!mBuffer)
        return GetText(index);
    const char* stored = GetStored(index);
    if (*stored != 'S')
        return "";
    const auto length = LoadValue<std::int32_t>(stored + 1, swap);
    const char* text = stored + 1 + sizeof(length);
    const void* zero = std::memchr(text, 0, static_cast<std::size_t>(length));
    const int nameLength = zero ? static_cast<int>(static_cast<const char*>(zero) - text) : length;

    // "class::name" is stored as the name, a zero byte, a byte 1 and the class.
    if (nameLength + 1 >= length || text[nameLength + 1] != 1)
        return {text, static_cast<std::size_t>(nameLength)};
    buffer = KString(text + nameLength + 2, length - nameLength - 2) + "::" + KString(text, nameLength);
    return buffer.ToChars();
}

const char* KOzaFieldInstance::GetValueC(int index, bool swap) {
    if (!mBuffer)
        return IsValue(index) ? GetText(index) : "";
    const std::string_view text = GetValueText(index, swap, mWorkText);
    return text.empty() ? "" : mWorkText.Copy(static_cast<int>(text.size()), text.data()).ToChars();
}

const char* KOzaFieldInstance::GetValueR(int index, bool swap, int* size) const {
    *size = 0;
    if (!mBuffer || !IsValue(index) || GetDataSize(*GetStored(index)) != kCountedData)
        return nullptr;
    const char* data = GetStored(index) + 1;
    *size = LoadValue<std::int32_t>(data, swap);
    return *size > 0 ? data + 4 : nullptr;
}

// The occurrences of one name.

KOzaField::~KOzaField() {
    for (KOzaFieldInstance* instance : mInstances)
        instance->~KOzaFieldInstance();
    for (KOzaFieldInstance* row : mRows)
        OzaSdkDelete(row);
}

KOzaFieldInstance* KOzaField::AddInstance() {
    constexpr int kLongestRow = 16;
    const int count = mInstances.GetCount();
    if (mRowCount == mRowLength) {
        const int length = std::clamp(count, 1, kLongestRow);
        void* row = OzaSdkNewSmall(static_cast<std::size_t>(length) * sizeof(KOzaFieldInstance));
        if (!row || mRows.Add(static_cast<KOzaFieldInstance*>(row)) < 0) {
            OzaSdkDelete(row);
            return nullptr;
        }
        mRowLength = length;
        mRowCount = 0;
    }
    auto* instance = new (mRows[mRows.GetCount() - 1] + mRowCount) KOzaFieldInstance;
    if (mInstances.Add(instance) < 0) {
        instance->~KOzaFieldInstance();
        return nullptr;
    }
    ++mRowCount;
    return instance;
}

void KOzaField::IncReadCurrent() {
    if (mReadCurrent < mInstances.GetCount())
        ++mReadCurrent;
}

// Lists.

KOzaFieldList::KOzaFieldList(KChainedFile* file, int start, int end, bool binary, bool swapped)
    : mFile(file), mStart(start), mEnd(end), mEndPosition(start), mBinary(binary), mSwapped(swapped) {
    static std::atomic<unsigned int> sLastId = 0;
    do
        mId = ++sLastId;
    while (mId == 0);
}

KOzaFieldList::~KOzaFieldList() {
    DeleteChildFieldList();
    mFields.DeleteAll();
    OzaSdkFree(mOwnBytes);
}

bool KOzaFieldList::Parse() {
    if (!mFile->IsOpened())
        return true;
    return mBinary ? BinaryParse() : AsciiParse();
}

bool KOzaFieldList::SetPositionToFirstBlock(const char* name, int& position) {
    return mBinary ? BinarySetPositionToFirstBlock(name, position) : AsciiSetPositionToFirstBlock(name);
}

int KOzaFieldList::GetFieldCount() const { return mFields.GetCount(); }

KOzaField* KOzaFieldList::GetField(int index) const { return mFields.GetAt(index); }

const char* KOzaFieldList::GetFieldName(int index) const {
    const char* name = "";
    mFields.GetAt(index, &name);
    return name;
}

KOzaField* KOzaFieldList::FindField(const char* name, int* index) const {
    if (!index && mFoundField && std::strcmp(mFoundField->GetName(), name) == 0)
        return mFoundField;
    KOzaField* field = mFields.Find(name, index);
    if (field)
        mFoundField = field;
    return field;
}

KOzaFieldInstance* KOzaFieldList::AddField(const char* name) {
    KOzaField* field = FindField(name);
    if (!field) {
        field = new KOzaField(name);
        if (!field || !mFields.Add(name, field)) {
            delete field;
            return nullptr;
        }
        mFoundField = field;
    }
    return field->AddInstance();
}

void KOzaFieldList::ResetPosition() {
    DeleteChildFieldList();
    mCurrentField = nullptr;
    for (int i = 0; i < GetFieldCount(); ++i)
        GetField(i)->ResetPosition();
}

KOzaFieldList* KOzaFieldList::CreateChildFieldList(int position, int end) {
    DeleteChildFieldList();
    mChildList = new KOzaFieldList(mFile, position, end, mBinary, mSwapped);
    if (mChildList) {
        mChildList->mParentList = this;
        mChildList->mDepth = mDepth + 1;
    }
    return mChildList;
}

void KOzaFieldList::DeleteChildFieldList() {
    delete mChildList;
    mChildList = nullptr;
}

// Binary lists: records that name the position of the next one, up to a record of zero bytes.

struct KOzaFieldList::Record {
    int End;
    int ValueCount;
    int ValueBytes;
    int ValuePosition;
    char Name[256];

    bool IsEndOfList() const { return End == 0; }
    int GetValueEnd() const { return ValuePosition + ValueBytes; }
    bool HasBlock() const { return GetValueEnd() < End; }
};

/// Takes the bytes of a short list out of those of the list around it, or reads them at once.
void KOzaFieldList::BinaryLoad() {
    constexpr int kShortList = 8 * 1024;
    if (mBytes || mStart < 0 || mEnd <= mStart)
        return;
    if (mParentList && mParentList->mBytes && mStart >= mParentList->mStart && mEnd <= mParentList->mEnd) {
        mBytes = mParentList->mBytes + (mStart - mParentList->mStart);
        return;
    }
    const auto size = static_cast<unsigned int>(mEnd - mStart);
    if (size > kShortList || !(mOwnBytes = static_cast<char*>(OzaSdkMalloc(size))))
        return;
    mFile->SetPosition(mStart);
    if (mFile->Read(mOwnBytes, size) == size)
        mBytes = mOwnBytes;
}

/// Null for bytes that have to be read from the file.
const char* KOzaFieldList::BinaryGetLoaded(int position, unsigned int size) const {
    const bool isLoaded = mBytes && position >= mStart && position <= mEnd &&
                          size <= static_cast<unsigned int>(mEnd - position);
    return isLoaded ? mBytes + (position - mStart) : nullptr;
}

/// Reads a record up to its values; false when it does not lie in this list or its parts do not lie in it.
bool KOzaFieldList::BinaryReadRecord(int position, Record& record) {
    record.Name[0] = 0;
    if (position > mEnd - kRecordHeaderSize)
        return false;
    char place[kRecordHeaderSize];
    const char* header = BinaryGetLoaded(position, sizeof(place));
    if (!header) {
        mFile->SetPosition(position);
        if (mFile->Read(place, sizeof(place)) != sizeof(place))
            return false;
        header = place;
    }

    KByteCursor bytes(header, kRecordHeaderSize, mSwapped);
    const auto end = bytes.Read<std::uint32_t>();
    const auto valueCount = bytes.Read<std::uint32_t>();
    const auto valueBytes = bytes.Read<std::uint32_t>();
    const auto nameLength = bytes.Read<std::uint8_t>();
    record.End = 0;
    if (end == 0)
        return true;
    unsigned int readLength = nameLength;
    if (const char* name = BinaryGetLoaded(position + kRecordHeaderSize, nameLength)) {
        std::memcpy(record.Name, name, nameLength);
    } else {
        mFile->SetPosition(position + kRecordHeaderSize);
        readLength = mFile->Read(record.Name, nameLength);
    }
    record.Name[readLength] = 0;

    const std::int64_t valuePosition = std::int64_t{position} + kRecordHeaderSize + nameLength;
    if (readLength != nameLength || end > static_cast<std::uint32_t>(mEnd) ||
        valuePosition + valueBytes > end || valueCount > valueBytes)
        return false;
    record.End = static_cast<int>(end);
    record.ValueCount = static_cast<int>(valueCount);
    record.ValueBytes = static_cast<int>(valueBytes);
    record.ValuePosition = static_cast<int>(valuePosition);
    return true;
}

bool KOzaFieldList::BinaryParse() {
    BinaryLoad();
    Record record;
    for (int position = mStart;; position = record.End) {
        const bool read = BinaryReadRecord(position, record);
        if (read && record.IsEndOfList()) {
            mEndPosition = position + kRecordHeaderSize;
            return true;
        }
        if (!read || !BinaryAddRecord(record)) {
            mDamagePosition = position;
            mDamagedField = record.Name;
            return false;
        }
    }
}

bool KOzaFieldList::BinaryAddRecord(const Record& record) {
    KOzaFieldInstance* instance = AddField(record.Name);
    if (!instance)
        return false;
    if (record.HasBlock())
        instance->SetExtensionPosition(record.GetValueEnd(), record.End);
    if (record.ValueCount == 0)
        return true;

    const auto size = static_cast<unsigned int>(record.ValueBytes);
    if (const char* loaded = BinaryGetLoaded(record.ValuePosition, size))
        return instance->ShowBufferValues(record.ValueCount, record.ValueBytes, loaded, mSwapped);
    // A refusal that nobody heard of would look like a damaged file.
    auto* values = static_cast<char*>(OzaSdkReallocSmall(nullptr, size));
    if (!values || mFile->Read(values, size) != size) {
        OzaSdkFree(values);
        return false;
    }
    return instance->SetBufferValues(record.ValueCount, record.ValueBytes, values, mSwapped);
}

bool KOzaFieldList::BinarySetPositionToFirstBlock(const char* name, int& position) {
    Record record;
    if (!BinaryReadRecord(mStart, record) || record.IsEndOfList() || !record.HasBlock() ||
        std::strcmp(record.Name, name) != 0)
        return false;
    mStart = record.GetValueEnd();
    mEnd = record.End;

    // In an encrypted file, the list that holds only this record ends here.
    position = record.End;
    char header[kRecordHeaderSize];
    mFile->SetPosition(position);
    if (mFile->Read(header, sizeof(header)) == sizeof(header) &&
        std::all_of(header, header + sizeof(header), [](char byte) { return byte == 0; }))
        position += kRecordHeaderSize;
    return true;
}

// ASCII lists: lines of "name: value, value", nested blocks in braces, comment lines that begin with ";".
//
// A quote opens a text only where a name or a value begins, and the next quote ends it. Any other quote is a
// character: stored texts may hold some, as in "12" pipe". An odd one that seems to open a text, but that
// none ends, reads as an apostrophe.

namespace {

/// Hands out the text of one level, a piece up to each nested block at a time.
///
/// A brace inside a quoted text does not count.
class KLevelReader {
public:
    enum EStop { eEndOfLevel, eBlock, eStrayBrace, eOutOfMemory };

    KLevelReader(KChainedFile* file, int start, int end) : mFile(file), mPosition(start), mEnd(end) {}

    /// Replaces text by that of the next piece, and passes over the block behind it. A level ends before the
    /// brace that closes it, so one that it meets closes nothing.
    EStop FillBuffer(KArrayTemplate<char>& text);

    int GetBlockStart() const { return mBlockStart; }
    int GetBlockEnd() const { return mBlockEnd; }

    /// Whether the file ended inside a block or a text.
    bool IsCutOff() const { return mCutOff; }

private:
    int ReadCharacter();
    int ReadSignificantCharacter();
    bool IsTextAhead();

    KChainedFile* mFile;
    int mPosition;
    int mEnd;
    char mChunk[1024];
    int mChunkSize = 0;
    int mChunkNext = 0;

    bool mLineStart = true;
    bool mValueStart = true;
    bool mInQuotes = false;
    int mBlockStart = 0;
    int mBlockEnd = 0;
    bool mCutOff = false;
};

KLevelReader::EStop KLevelReader::FillBuffer(KArrayTemplate<char>& text) {
    text.Empty();
    int depth = 0;
    for (int character; (character = ReadSignificantCharacter()) >= 0;) {
        if (character == '{' && !mInQuotes) {
            if (depth++ == 0)
                mBlockStart = mPosition;
        } else if (character == '}' && !mInQuotes) {
            mBlockEnd = mPosition - 1;
            if (depth == 0)
                return eStrayBrace;
            if (--depth == 0)
                return eBlock;
        } else if (depth == 0 && text.Add(static_cast<char>(character)) < 0) {
            return eOutOfMemory;
        }
    }
    mBlockEnd = mPosition;
    mCutOff = depth > 0 || mInQuotes;
    return depth > 0 ? eBlock : eEndOfLevel;
}

/// The next character or -1, without comment lines, empty lines and the blanks that lines begin with.
int KLevelReader::ReadSignificantCharacter() {
    int character = ReadCharacter();
    while (mLineStart && (IsBlank(character) || character == ';')) {
        if (character == ';')
            while (character >= 0 && character != '\n')
                character = ReadCharacter();
        character = ReadCharacter();
    }
    if (character == '"' && !mInQuotes && mValueStart && !IsTextAhead())
        character = '\'';
    if (character == '"')
        mInQuotes = !mInQuotes && mValueStart;
    mValueStart = !mInQuotes && (IsBlank(character) || character == ':' || character == ',' ||
                                 character == '{' || character == '}');
    mLineStart = mValueStart && (character == '\n' || character == '{');
    return character;
}

/// Whether a text follows the quote that was just read. The next quote ends one on the same line in any case;
/// on a later line, only a value's end may follow it, or it begins a text itself. Where the file ends first,
/// it was cut.
bool KLevelReader::IsTextAhead() {
    const char* rest = mChunk + mChunkNext;
    const char* end = mChunk + mChunkSize;
    const char* stop = std::find_if(rest, end, [](char c) { return c == '"' || c == '\n'; });
    if (stop != end && *stop == '"')
        return true;

    char chunk[256];
    bool isSameLine = true;
    bool isEnded = false;
    mFile->SetPosition(mPosition);
    for (int position = mPosition; position < mEnd;) {
        const auto size = static_cast<unsigned int>(std::min<int>(mEnd - position, sizeof(chunk)));
        const auto count = static_cast<int>(mFile->Read(chunk, size));
        if (count == 0)
            break;
        for (const char character : std::string_view(chunk, static_cast<std::size_t>(count))) {
            if (isEnded && character != ' ')
                return std::strchr(",:{}\r\n", character) != nullptr;
            isEnded |= character == '"';
            if (isEnded && isSameLine)
                return true;
            isSameLine &= character != '\n';
        }
        position += count;
    }
    return isEnded || isSameLine;
}

int KLevelReader::ReadCharacter() {
    if (mChunkNext == mChunkSize) {
        mFile->SetPosition(mPosition);
        mChunkNext = 0;
        mChunkSize = static_cast<int>(mFile->Read(
            mChunk, static_cast<unsigned int>(std::clamp<int>(mEnd - mPosition, 0, sizeof(mChunk)))));
        if (mChunkSize == 0)
            return -1;
    }
    ++mPosition;
    return static_cast<unsigned char>(mChunk[mChunkNext++]);
}

/// Splits the text of a level into the names of fields and their values.
class KLevelTokens {
public:
    explicit KLevelTokens(const KArrayTemplate<char>& text) : mText(text.GetArray()), mEnd(text.GetCount()) {}

    /// False behind the last token.
    bool Next();

    bool IsName() const { return mIsName; }
    const char* GetText() const { return mText + mStart; }
    int GetLength() const { return mLength; }

private:
    bool ParseLine();
    void TakeText();
    void TakeWord();
    int PeakFieldName(int index);

    const char* mText;
    int mEnd;
    int mCursor = 0;
    int mNoNameBefore = 0;
    int mTextEnd = -1;

    bool mIsName = false;
    int mStart = 0;
    int mLength = 0;
};

bool KLevelTokens::Next() {
    while (mCursor < mEnd)
        if (ParseLine())
            return true;
    return false;
}

/// Takes the next token; false when there is none up to the next separator, as between two commas.
bool KLevelTokens::ParseLine() {
    while (mCursor < mEnd && IsBlank(mText[mCursor]))
        ++mCursor;
    mIsName = false;
    if (mCursor < mEnd && mText[mCursor] == '"' && mCursor != mTextEnd) {
        TakeText();
        return true;
    }
    TakeWord();
    return mLength > 0 || mIsName;
}

/// What stands between quotes; with a colon behind them, it is a name.
void KLevelTokens::TakeText() {
    mStart = mCursor + 1;
    const void* quote = std::memchr(mText + mStart, '"', static_cast<std::size_t>(mEnd - mStart));
    const int end = quote ? static_cast<int>(static_cast<const char*>(quote) - mText) : mEnd;
    mLength = end - mStart;
    mCursor = mTextEnd = std::min(end + 1, mEnd);

    int next = mCursor;
    while (next < mEnd && (mText[next] == ' ' || mText[next] == '\t'))
        ++next;
    mIsName = next < mEnd && mText[next] == ':';
    if (mIsName)
        mCursor = next + 1;
}

void KLevelTokens::TakeWord() {
    mStart = mCursor;
    int index = mCursor;
    while (index < mEnd && !IsBlank(mText[index]) && mText[index] != ',' && mText[index] != ':')
        ++index;
    if (index < mEnd && (mText[index] == ' ' || mText[index] == '\t'))
        index = std::max(index, PeakFieldName(index));
    mIsName = index < mEnd && mText[index] == ':';
    mLength = index - mStart;
    mCursor = index + 1;
}

/// The colon that makes the words around a blank one field name; -1 when there is none.
int KLevelTokens::PeakFieldName(int index) {
    if (index < mNoNameBefore)
        return -1;
    while (++index < mEnd && !std::strchr("\n\r\",:", mText[index]))
        ;
    if (index < mEnd && mText[index] == ':')
        return index;
    mNoNameBefore = index;
    return -1;
}

} // namespace

bool KOzaFieldList::AsciiParse() {
    KLevelReader reader(mFile, mStart, mEnd);
    KArrayTemplate<char> text(4096);
    mFilledInstance = nullptr;
    for (;;) {
        const auto stop = reader.FillBuffer(text);
        mCutOff |= reader.IsCutOff();
        if (stop == KLevelReader::eOutOfMemory || !AsciiAddTokens(text))
            return false;
        if (stop == KLevelReader::eEndOfLevel)
            return true;
        if (stop == KLevelReader::eStrayBrace) {
            mDamagePosition = reader.GetBlockEnd();
            return false;
        }
        KOzaFieldInstance* instance = AsciiGetInstance();
        if (!instance)
            return false;
        instance->SetExtensionPosition(reader.GetBlockStart(), reader.GetBlockEnd());
    }
}

bool KOzaFieldList::AsciiAddTokens(const KArrayTemplate<char>& text) {
    for (KLevelTokens tokens(text); tokens.Next();) {
        if (tokens.IsName()) {
            mFilledInstance = AddField(KString(tokens.GetText(), tokens.GetLength()));
            if (!mFilledInstance)
                return false;
        } else {
            KOzaFieldInstance* instance = AsciiGetInstance();
            if (!instance || !instance->AddValue(tokens.GetText(), tokens.GetLength()))
                return false;
        }
    }
    return true;
}

/// The occurrence being filled. What stands before the first name belongs to a field without one.
KOzaFieldInstance* KOzaFieldList::AsciiGetInstance() {
    if (!mFilledInstance)
        mFilledInstance = AddField("");
    return mFilledInstance;
}

bool KOzaFieldList::AsciiSetPositionToFirstBlock(const char* name) {
    KLevelReader reader(mFile, mStart, mEnd);
    KArrayTemplate<char> text(4096);
    if (reader.FillBuffer(text) != KLevelReader::eBlock)
        return false;

    // The block belongs to the last name before it, which must be the first one of the list.
    int nameCount = 0;
    bool found = false;
    for (KLevelTokens tokens(text); tokens.Next();)
        if (tokens.IsName())
            found = ++nameCount == 1 && KString(tokens.GetText(), tokens.GetLength()) == name;
    if (!found)
        return false;
    mStart = reader.GetBlockStart();
    mEnd = reader.GetBlockEnd();
    return true;
}

} // namespace ozaplugins_200602
