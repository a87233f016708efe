#include "token/koza.h"

#include "kbaselib/kname.h"
#include "kbaselib/knumbertext.h"
#include "token/kbytecursor.h"
#include "token/kchainedfile.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr int kRecordHeaderSize = 3 * 4 + 1;
constexpr int kMaxNameLength = 255;
constexpr int kMaxColumn = 120;
constexpr int kIndent = 4;

/// The nesting of a block that was refused.
constexpr int kNotEntered = -1;

/// What ends or begins something in an ASCII file.
constexpr char kSeparators[] = "@:;,{} \t\n\v\f\r";

const char* const kQuoteValue = "Write field error : ASCII files hold no quote as a character";
const char* const kNullValue = "Write field error : NULL value";
const char* const kRawNotComplete = "Write field error : Raw value not complete";
const char* const kRawTooLong = "Write field error : Raw value longer than its size";
const char* const kSectionNotOpened = "Write field error : Section not opened";
const char* const kFieldNotOpened = "Write field error : Field not opened";
const char* const kBlockNotOpened = "Write field error : Block not opened";
const char* const kTooManyBlocks = "Write field error : Too many nested blocks";

// The ASCII forms of single values.

/// Between quotes where a reader would not take the character for a value.
KString ToText(char value) {
    if (value == 0)
        return "\"\"";
    const KString text(value, 1);
    return std::strpbrk(text, kSeparators) ? "\"" + text + "\"" : text;
}
KString ToText(std::int32_t value) { return KNumberText::Integer(value).ToChars(); }
KString ToText(std::int64_t value) { return KNumberText::Integer(value).ToChars(); }
KString ToText(double value) { return KNumberText::General(value, 15).ToChars(); }

KString ToQuoted(const char* text) { return "\"" + KOza::GetASCIIText(text) + "\""; }

/// Without the zeros behind the last decimal.
KString ToText(float value) {
    const KNumberText text = KNumberText::Fixed(value, 6);
    int length = text.GetLen();
    if (std::strchr(text, '.')) {
        while (text.ToChars()[length - 1] == '0')
            --length;
        if (text.ToChars()[length - 1] == '.')
            --length;
    }
    return KString(text, length);
}

} // namespace

bool KOza::RefuseWriting() {
    if (IsOpened())
        mError.SetLastError(kOzaErrorInvalidData, mWriting ? kRawNotComplete : kSectionNotOpened);
    return false;
}

/// What is gathered is checked when it reaches the file.
void KOza::CheckWritten() {
    if (mGatheredSize == 0 && mTopLayer->GetError())
        SetWritingError();
}

void KOza::SetWritingError() {
    mError.SetLastErrorID(mTopLayer->GetError() == EFBIG ? kOzaErrorTooLarge : kOzaErrorNoSpace);
}

bool KOza::IsFieldOpened() {
    if (mFieldCounter == 0)
        mError.SetLastError(kOzaErrorInvalidData, kFieldNotOpened);
    return mFieldCounter != 0;
}

void KOza::ClearWritingState() {
    mFieldCounter = mNesting = mContinuationIndent = mColumn = 0;
    mPendingRecords[0] = {};
    mGatheredSize = 0;
    mRawRest = 0;
}

// Fields.

void KOza::FieldWriteBegin(const char* name) {
    if (!CanWrite())
        return;
    if (mFieldCounter != 0) {
        mError.SetLastError(kOzaErrorInvalidData, "Begin Field error last field not closed");
        return;
    }
    mFieldCounter = 1;
    if (mBinary) {
        BinaryBeginField(name);
    } else {
        ASCIIWriteIndent();
        ASCIIWrite(SetToValidFieldName(name));
        ASCIIWrite(": ");
    }
    mContinuationIndent = mColumn = mNesting * mNesting + kIndent;
    CheckWritten();
}

void KOza::FieldWriteEnd() {
    if (!CanWrite())
        return;
    if (!mBinary)
        ASCIIWrite("\n");
    mFieldCounter = 0;
    CheckWritten();
}

void KOza::FieldWriteBlockBegin() {
    if (!CanWrite() || !IsFieldOpened())
        return;
    if (mNesting == kOzaMaxNesting) {
        mError.SetLastError(kOzaErrorInvalidData, kTooManyBlocks);
        return;
    }
    mFieldCounter = 0;
    ++mNesting;
    if (mBinary)
        mPendingRecords[mNesting] = {};
    else
        ASCIIWrite(" {\n");
    CheckWritten();
}

void KOza::FieldWriteBlockEnd() {
    if (!CanWrite())
        return;
    if (mNesting == 0) {
        mError.SetLastError(kOzaErrorInvalidData, kBlockNotOpened);
        return;
    }
    if (mBinary)
        BinaryCloseFieldList();
    --mNesting;
    if (!mBinary) {
        ASCIIWriteIndent();
        ASCIIWrite("}");
    }
    mFieldCounter = 0;
    CheckWritten();
}

void KOza::FieldWriteObjectBegin(const char* name, const char* value, const char* type) {
    FieldWriteBegin(name);
    FieldWriteC(value);
    FieldWriteBlockBegin();
    if (type)
        FieldWriteC("Type", type);
}

void KOza::FieldWriteObjectEnd() {
    FieldWriteBlockEnd();
    FieldWriteEnd();
}

// Scopes.

KOza::WriteField::WriteField(KOza& file, const char* name) : mFile(file), mNesting(file.mNesting) {
    file.FieldWriteBegin(name);
}

/// A file that was closed or left elsewhere has nothing to end here.
KOza::WriteField::~WriteField() {
    if (mFile.mWriting && mFile.mNesting == mNesting)
        mFile.FieldWriteEnd();
}

KOza::WriteBlock::WriteBlock(KOza& file) : mFile(file) { Begin(); }

KOza::WriteBlock::WriteBlock(KOza& file, const char* name) : mFile(file) {
    mField.emplace(file, name);
    Begin();
}

KOza::WriteBlock::WriteBlock(KOza& file, const char* name, const char* value, const char* type)
    : mFile(file) {
    mField.emplace(file, name);
    file.FieldWriteC(value);
    Begin();
    if (type)
        file.FieldWriteC("Type", type);
}

void KOza::WriteBlock::Begin() {
    const int outer = mFile.mNesting;
    mFile.FieldWriteBlockBegin();
    mNesting = mFile.mNesting > outer ? mFile.mNesting : kNotEntered;
}

KOza::WriteBlock::~WriteBlock() {
    if (mFile.mNesting == mNesting)
        mFile.FieldWriteBlockEnd();
}

// Whole fields.

void KOza::FieldWriteCH(const char* name, char value) {
    const WriteField field(*this, name);
    FieldWriteCH(value);
}

void KOza::FieldWriteC(const char* name, const char* value) {
    const WriteField field(*this, name);
    FieldWriteC(value);
}

void KOza::FieldWriteI(const char* name, int value) { FieldWriteIn(name, &value, 1); }

void KOza::FieldWriteD(const char* name, double value) { FieldWriteDn(name, &value, 1); }

void KOza::FieldWriteT(const char* name, const KTime& value) {
    const WriteField field(*this, name);
    FieldWriteT(value);
}

void KOza::FieldWriteTS(const char* name, const KTimeSpan& value) {
    const WriteField field(*this, name);
    FieldWriteTS(value);
}

void KOza::FieldWriteIn(const char* name, const int* values, unsigned int count) {
    const WriteField field(*this, name);
    FieldWriteIn(values, count);
}

void KOza::FieldWriteDn(const char* name, const double* values, unsigned int count) {
    const WriteField field(*this, name);
    FieldWriteDn(values, count);
}

KString KOza::GetASCIIText(const KString& text) {
    KString result = text;
    std::transform(result.ToChars(), result.ToChars() + result.GetLen(), result.Buffer(), GetASCIICharacter);
    return result;
}

// Values. Whether they reached the file is asked once a field: the layers keep an error until it is cleared.

template <typename T> void KOza::WriteValues(char type, const T* values, unsigned int count) {
    if (!CanWrite() || count == 0 || !IsFieldOpened())
        return;
    if (mBinary) {
        BinaryWriteValues(type, values, count);
        return;
    }
    for (unsigned int i = 0; i < count; ++i) {
        if (mFieldCounter > 1)
            ASCIIWrite(",");
        ASCIIWrite(ToText(values[i]));
        ASCIIWrapLine();
        ++mFieldCounter;
    }
}

template <typename T> void KOza::BinaryWriteValues(char type, const T* values, unsigned int count) {
    constexpr unsigned int kStoredSize = 1 + sizeof(T);
    constexpr unsigned int kRowCount = 100;
    for (unsigned int i = 0; i < count;) {
        const unsigned int rowEnd = i + std::min(count - i, kRowCount);
        for (char* stored = BinaryReserve((rowEnd - i) * kStoredSize); i < rowEnd; stored += kStoredSize) {
            *stored = type;
            StoreValue(stored + 1, values[i++], mSwapped);
        }
    }
    mPendingRecords[mNesting].ValueCount += count;
    mPendingRecords[mNesting].ValueBytes += count * kStoredSize;
    mFieldCounter += count;
}

void KOza::FieldWriteI(int value) { WriteValue<std::int32_t>('I', value); }

void KOza::FieldWriteLL(long long value) { WriteValue<std::int64_t>('L', value); }

void KOza::FieldWriteF(float value) { WriteValue('F', value); }

void KOza::FieldWriteD(double value) { WriteValue('D', value); }

void KOza::FieldWriteCH(char value) {
    if (CanWrite() && !mBinary && value == '"')
        mError.SetLastError(kOzaErrorInvalidData, kQuoteValue);
    WriteValue('C', value);
}

void KOza::FieldWriteC(const char* value) {
    if (!CanWrite() || !IsFieldOpened())
        return;
    if (!value) {
        mError.SetLastError(kOzaErrorInvalidData, kNullValue);
        return;
    }
    if (mBinary) {
        BinaryWriteText(value);
    } else {
        ASCIIWrite(mFieldCounter > 1 ? ", " : "");
        ASCIIWrite(ToQuoted(value));
        ASCIIWrapLine();
    }
    ++mFieldCounter;
}

void KOza::FieldWriteIn(const int* values, unsigned int count) { WriteValues('I', values, count); }

void KOza::FieldWriteDn(const double* values, unsigned int count) { WriteValues('D', values, count); }

void KOza::FieldWriteT(const KTime& value) {
    if (ProjectGetSectionVersion(mCurrentSection) < 2001)
        FieldWriteD(value.GetSecondDouble());
    else
        FieldWriteLL(value.GetTicks());
}

void KOza::FieldWriteTS(const KTimeSpan& value) {
    FieldWriteT(value.GetStart());
    FieldWriteT(value.GetStop());
}

void KOza::FieldWriteR(const void* data, int size) {
    if (CanWrite() && mBinary && BinaryWriteRawSize(size))
        BinaryWriteRawBlock(data, size);
}

bool KOza::BinaryWriteRawSize(int size) {
    if (!CanWrite() || !IsFieldOpened())
        return false;
    if (size < 0) {
        mError.SetLastErrorID(kOzaErrorInvalidData);
        return false;
    }
    if (mBinary) {
        // Better now than after all that fits.
        if (std::int64_t{size} + BinaryGetPosition() > INT_MAX) {
            mError.SetLastErrorID(kOzaErrorTooLarge);
            return false;
        }
        BinaryWriteCounted('R', size);
        mRawRest = size;
    }
    ++mFieldCounter;
    CheckWritten();
    return !IsErrorPending();
}

bool KOza::BinaryWriteRawBlock(const void* data, int size) {
    if (!data) {
        mError.SetLastError(kOzaErrorInvalidData, kNullValue);
        return false;
    }
    if (IsErrorPending() || (mRawRest == 0 && !CanWrite()) || !mBinary || size < 0)
        return false;
    if (size > mRawRest) {
        mError.SetLastError(kOzaErrorInvalidData, kRawTooLong);
        return false;
    }
    BinaryWrite(data, static_cast<unsigned int>(size));
    mRawRest -= size;
    CheckWritten();
    return !IsErrorPending();
}

// Binary records.

void KOza::BinaryWriteGathered() {
    if (mGatheredSize == 0)
        return;
    mTopLayer->Write(mGathered, mGatheredSize);
    mGatheredSize = 0;
    CheckWritten();
}

void KOza::BinaryGatherAnew() {
    BinaryWriteGathered();
    mGatheredStart = static_cast<unsigned int>(mTopLayer->GetPosition());
}

void KOza::BinaryWrite(const void* data, unsigned int size) {
    if (size <= sizeof(mGathered)) {
        std::memcpy(BinaryReserve(size), data, size);
        return;
    }
    BinaryWriteGathered();
    mTopLayer->Write(data, size);
}

unsigned int KOza::BinaryGetPosition() {
    return mGatheredSize > 0 ? mGatheredStart + mGatheredSize
                             : static_cast<unsigned int>(mTopLayer->GetPosition());
}

/// Writes what stands before the bytes of a text or a raw value.
void KOza::BinaryWriteCounted(char type, int size) {
    constexpr unsigned int kStoredSize = 1 + 4;
    char* stored = BinaryReserve(kStoredSize);
    *stored = type;
    StoreValue<std::int32_t>(stored + 1, size, mSwapped);
    BinaryCountValue(kStoredSize + static_cast<unsigned int>(size));
}

/// A text "class::name" is stored as the name, a zero byte, a byte 1 and the class.
void KOza::BinaryWriteText(const char* text) {
    const std::size_t length = std::strlen(text);
    if (length > INT_MAX) {
        mError.SetLastErrorID(kOzaErrorInvalidData);
        return;
    }
    BinaryWriteCounted('S', static_cast<int>(length));
    const char* name = kSkipNamePrefix(text);
    if (name == text) {
        BinaryWrite(text, static_cast<unsigned int>(length));
        return;
    }
    const auto classLength = static_cast<unsigned int>(name - text) - 2;
    BinaryWrite(name, static_cast<unsigned int>(length) - classLength - 2);
    BinaryWrite("\0\1", 2);
    BinaryWrite(text, classLength);
}

/// Writes the head of a record whose counts and end are still to come.
void KOza::BinaryBeginField(const char* name) {
    std::size_t length = std::strlen(name);
    if (name[0] == '"') {
        ++name;
        --length;
        if (length > 0 && name[length - 1] == '"')
            --length;
    }
    length = std::min<std::size_t>(length, kMaxNameLength);

    BinaryCompleteLastField();
    mPendingRecords[mNesting] = {BinaryGetPosition(), 0, 0};
    char* record = BinaryReserve(static_cast<unsigned int>(kRecordHeaderSize + length));
    std::memset(record, 0, kRecordHeaderSize - 1);
    record[kRecordHeaderSize - 1] = static_cast<char>(length);
    std::memcpy(record + kRecordHeaderSize, name, length);
}

/// The last record of this level ends here: its head can be filled in.
void KOza::BinaryCompleteLastField() {
    const PendingRecord& record = mPendingRecords[mNesting];
    if (record.Start == 0)
        return;
    const unsigned int end = BinaryGetPosition();
    char header[3 * 4];
    StoreValue<std::uint32_t>(header, end, mSwapped);
    StoreValue<std::uint32_t>(header + 4, record.ValueCount, mSwapped);
    StoreValue<std::uint32_t>(header + 8, record.ValueBytes, mSwapped);
    if (mGatheredSize > 0 && record.Start >= mGatheredStart) {
        std::memcpy(mGathered + (record.Start - mGatheredStart), header, sizeof(header));
        return;
    }
    BinaryWriteGathered();
    if (IsErrorPending())
        return;
    mTopLayer->SetPosition(static_cast<long>(record.Start));
    mTopLayer->Write(header, sizeof(header));
    mTopLayer->SetPosition(static_cast<long>(end));
}

/// The end of the outermost list reaches the file at once: what follows is no field.
void KOza::BinaryCloseFieldList() {
    BinaryCompleteLastField();
    mPendingRecords[mNesting] = {};
    std::memset(BinaryReserve(kRecordHeaderSize), 0, kRecordHeaderSize);
    if (mNesting == 0)
        BinaryWriteGathered();
}

// ASCII lines.

void KOza::ASCIIWrite(const char* text) {
    const auto length = static_cast<unsigned int>(std::strlen(text));
    mTopLayer->Write(text, length);
    mColumn += static_cast<int>(length);
}

void KOza::ASCIIWriteIndent() {
    if (!mBinary)
        ASCIIWrite(KString(' ', mNesting * kIndent));
}

/// Goes to a new line behind the value that made this one too long.
void KOza::ASCIIWrapLine() {
    if (mColumn <= kMaxColumn)
        return;
    ASCIIWrite("\n");
    ASCIIWrite(KString(' ', mContinuationIndent));
    mColumn = mContinuationIndent;
}

void KOza::WriteComments(const char* text) {
    if (!IsErrorPending() && !IsOpened())
        mError.SetLastErrorID(kOzaErrorNotOpened);
    if (!CanWrite() || mBinary)
        return;
    // Only a whole line is a comment, so each line needs its mark.
    if (mFieldCounter != 0)
        ASCIIWrite("\n");
    ASCIIWriteIndent();
    if (*text)
        ASCIIWrite(";");
    for (; const char* end = std::strchr(text, '\n'); text = end + 1) {
        ASCIIWrite(KString(text, static_cast<int>(end - text)));
        ASCIIWrite("\n;");
    }
    ASCIIWrite(text);
    ASCIIWrite("\n");
    CheckWritten();
}

/// The name as it stands in an ASCII file: between quotes when a reader would take it apart.
KString KOza::SetToValidFieldName(const char* name) {
    const std::size_t length = std::strlen(name);
    if (length == 0)
        return name;
    const bool opened = name[0] == '"';
    const bool closed = length > 1 && name[length - 1] == '"';
    if (!opened && !closed && !std::strpbrk(name, kSeparators))
        return name;
    return ToQuoted(KString(name + opened, static_cast<int>(length) - opened - closed));
}

} // namespace ozaplugins_200602
