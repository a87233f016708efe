#pragma once

#include "kbaselib/kalloc.h"
#include "kbaselib/karray.h"
#include "kbaselib/knamemap.h"
#include "kbaselib/knamespaces.h"
#include "kbaselib/kstring.h"

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <utility>

namespace ozaplugins_200602 {

class KChainedFile;

/// The deepest nesting of blocks that files hold; the writer and the reader both refuse more.
inline constexpr int kOzaMaxNesting = 199;

/// One occurrence of a field: its values, and where its nested block lies.
///
/// Values are kept as stored, with their type letters, in binary files and as texts in ASCII files; the
/// GetValue operations convert on request. A value that is missing or does not convert reads as 0 or empty.
class KOzaFieldInstance {
public:
    K_SDK_ALLOCATED

    KOzaFieldInstance() = default;
    ~KOzaFieldInstance() { DropBuffer(); }
    KOzaFieldInstance(const KOzaFieldInstance&) = delete;
    KOzaFieldInstance& operator=(const KOzaFieldInstance&) = delete;

    /// The nested list lies in the file from position to end. Position 0 means that there is none.
    void SetExtensionPosition(int position, int end) {
        mExtensionPosition = position;
        mExtensionEnd = end;
    }
    int GetExtensionPosition() const { return mExtensionPosition; }
    int GetExtensionEnd() const { return mExtensionEnd; }

    /// Appends a copy of a text value; ignored once a value buffer is set. False when memory runs out.
    bool AddValue(const char* text, int length);

    /// Takes over size bytes from OzaSdkMalloc that hold count values with their type letters. False, and no
    /// values at all, when they are not what count and size say.
    bool SetBufferValues(int count, int size, char* buffer, bool swap);

    /// The same with bytes that stay the caller's and outlive the occurrence.
    bool ShowBufferValues(int count, int size, const char* buffer, bool swap);

    int GetValueCount() const { return mValueCount; }

    /// The type letter of a binary value; 'S' for texts and for an index outside the values.
    char GetValueType(int index) const;
    char GetValueCH(int index, bool swap) const;

    /// Valid until the next call on the same occurrence.
    const char* GetValueC(int index, bool swap);
    /// The same where it stands, or in the buffer (KOza::FieldReadText).
    std::string_view GetValueText(int index, bool swap, KString& buffer) const;
    int GetValueI(int index, bool swap) const;
    long long GetValueLL(int index, bool swap) const;
    float GetValueF(int index, bool swap) const;
    double GetValueD(int index, bool swap) const;

    /// The bytes of a raw value, in place; null and size 0 when there are none.
    const char* GetValueR(int index, bool swap, int* size) const;

    /// The value that the next read takes.
    int GetReadIndex() const { return mReadIndex; }
    void SetReadIndex(int index) { mReadIndex = index; }

    /// The same, and moves on.
    int TakeReadIndex() { return mReadIndex < mValueCount ? mReadIndex++ : mReadIndex; }

    /// Reads and moves on for each of count values.
    void TakeValuesI(int* values, unsigned int count, bool swap);
    void TakeValuesD(double* values, unsigned int count, bool swap);

private:
    bool CheckValues(int count);
    int GetStoredSize(int position) const;
    void DropBuffer();
    bool IsValue(int index) const { return index >= 0 && index < mValueCount; }
    const char* GetStored(int index) const {
        return mBuffer + (mStride ? index * mStride : FindStored(index));
    }
    int FindStored(int index) const;
    const char* GetText(int index) const { return mTexts.GetArray() + mOffsets[index]; }
    template <typename T> T GetLeading(int index, bool swap) const;
    template <typename T>
    void TakeRow(char type, T (KOzaFieldInstance::*get)(int, bool) const, T* values, unsigned int count,
                 bool swap);

    int mExtensionPosition = 0;
    int mExtensionEnd = 0;
    int mReadIndex = 0;
    int mValueCount = 0;

    // Binary: the stored values, each a type letter and its data. Where all have one size, value i begins at
    // i * mStride. Others are found from the one that was asked for last, as they are read in their order.
    const char* mBuffer = nullptr;
    int mBufferSize = 0;
    int mStride = 0;
    bool mOwnsBuffer = false;
    bool mSwapped = false;
    mutable int mFoundIndex = 0;
    mutable int mFoundPosition = 0;

    // ASCII: the values one by one, and where each begins.
    KArrayTemplate<int> mOffsets;
    KArrayTemplate<char> mTexts;
    KString mWorkText;
};

/// All occurrences of one field name in a list, in file order.
class KOzaField {
public:
    K_SDK_ALLOCATED

    explicit KOzaField(const char* name) : mName(name) {}
    ~KOzaField();
    KOzaField(const KOzaField&) = delete;
    KOzaField& operator=(const KOzaField&) = delete;

    const char* GetName() const { return mName; }

    /// Appends an occurrence; null when memory runs out.
    KOzaFieldInstance* AddInstance();
    int GetInstanceCount() const { return mInstances.GetCount(); }

    /// The occurrence that reads address, at first the first one; null past the last.
    KOzaFieldInstance* GetReadCurrent() const { return mInstances[mReadCurrent]; }
    int GetReadCurrentIndex() const { return mReadCurrent; }
    void SetReadCurrent(int index) { mReadCurrent = index; }
    void IncReadCurrent();
    void ResetPosition() { mReadCurrent = 0; }

private:
    KString mName;
    KArrayTemplate<KOzaFieldInstance*> mInstances;

    // They stand in rows, each as long as all before it up to a limit; the last one may have room for more.
    KArrayTemplate<KOzaFieldInstance*> mRows{4};
    int mRowLength = 0;
    int mRowCount = 0;
    int mReadCurrent = 0;
};

/// One level of fields of a token file: the top level of a section, or the nested block of one occurrence.
///
/// Parse reads the names and values of this level and only skips over nested blocks; entering one makes a
/// child list for it. Names are compared without regard to case, and indexes follow their sorted order.
class KOzaFieldList {
public:
    K_SDK_ALLOCATED

    /// The list begins at start and may not reach past end, both positions in the file.
    KOzaFieldList(KChainedFile* file, int start, int end, bool binary, bool swapped);
    ~KOzaFieldList();
    KOzaFieldList(const KOzaFieldList&) = delete;
    KOzaFieldList& operator=(const KOzaFieldList&) = delete;

    /// False when the records of a binary file contradict themselves or each other, or when a text has a
    /// brace that closes nothing. The next two then tell where: the position of the record or of the brace
    /// and, as far as it can be read, the name of the record's field.
    bool Parse();
    int GetDamagePosition() const { return mDamagePosition; }
    const char* GetDamagedField() const { return mDamagedField; }

    /// Makes the nested block of the first field the list to parse, if that field has this name and a block.
    /// In a binary file, position then becomes that of the record behind the field.
    bool SetPositionToFirstBlock(const char* name, int& position);

    /// In a binary file, the position behind the end record of the parsed list.
    int GetEndPosition() const { return mEndPosition; }

    int GetFieldCount() const;
    KOzaField* GetField(int index) const;
    const char* GetFieldName(int index) const;

    /// Null, and -1 in index, when there is no such field.
    KOzaField* FindField(const char* name, int* index = nullptr) const;

    /// Adds an occurrence, and the field if there is none of that name. Null when memory runs out.
    KOzaFieldInstance* AddField(const char* name);

    /// The field that reads address, at first the first one; null in an empty list.
    KOzaField* GetCurrentField() const { return mCurrentField ? mCurrentField : GetField(0); }
    /// Returns what was set before; null stands for the first field.
    KOzaField* SetCurrentField(KOzaField* field) { return std::exchange(mCurrentField, field); }

    /// Goes back to the first field and to the first occurrence of each.
    void ResetPosition();

    /// Makes the list of a nested block, which this list owns; any earlier one goes.
    KOzaFieldList* CreateChildFieldList(int position, int end);
    void DeleteChildFieldList();
    KOzaFieldList* GetParentFieldList() const { return mParentList; }

    /// How many blocks enclose this list.
    int GetDepth() const { return mDepth; }

    /// Whether the file ends inside a block of the parsed list. Binary lists are refused then.
    bool IsCutOff() const { return mCutOff; }

    /// No two lists of a program have the same, whenever they live; never 0.
    unsigned int GetId() const { return mId; }

private:
    struct Record;

    void BinaryLoad();
    const char* BinaryGetLoaded(int position, unsigned int size) const;
    bool BinaryParse();
    bool BinaryReadRecord(int position, Record& record);
    bool BinaryAddRecord(const Record& record);
    bool BinarySetPositionToFirstBlock(const char* name, int& position);

    bool AsciiParse();
    bool AsciiAddTokens(const KArrayTemplate<char>& text);
    KOzaFieldInstance* AsciiGetInstance();
    bool AsciiSetPositionToFirstBlock(const char* name);

    KChainedFile* mFile;
    int mStart;
    int mEnd;
    int mEndPosition;
    bool mBinary;
    bool mSwapped;
    int mDamagePosition = 0;
    KString mDamagedField;
    bool mCutOff = false;
    int mDepth = 0;
    unsigned int mId;

    // The file's bytes from mStart to mEnd, for a short binary list. They belong to this list or to one
    // around it; without them, each record is read from the file.
    const char* mBytes = nullptr;
    char* mOwnBytes = nullptr;

    ozaplugins_200602_KBaselib::KNameMap<KOzaField> mFields;
    /// Mostly the next one asked for, too.
    mutable KOzaField* mFoundField = nullptr;
    KOzaField* mCurrentField = nullptr;
    KOzaFieldInstance* mFilledInstance = nullptr;
    KOzaFieldList* mChildList = nullptr;
    KOzaFieldList* mParentList = nullptr;
};

} // namespace ozaplugins_200602
