#pragma once

#include "kbaselib/kalloc.h"
#include "kbaselib/karray.h"
#include "kbaselib/kerror.h"
#include "kbaselib/kfilereplacement.h"
#include "kbaselib/klib.h"
#include "kbaselib/knamespaces.h"
#include "kbaselib/ksets.h"
#include "kbaselib/kstring.h"
#include "kbaselib/ktime.h"
#include "token/kozafieldlist.h"

#include <concepts>
#include <cstdint>
#include <optional>
#include <string_view>
#include <unordered_map>

namespace ozaplugins_200602 {

class KChainedFile;

/// What an OZA file's header tells beside its form. Opening a project fills the record; creating one reads
/// the camera resolution and the file version from it.
struct KOzaFileHeaderInfo {
    bool HasCameraResolution = false;
    KString CameraName;
    KString CameraResolutionMode;
    double CameraResolutionW = 0;
    double CameraResolutionH = 0;

    bool HasCreationTime = false;
    ozaplugins_200602_KBaselib::kLocalTime CreationTime;
    KString Creator;

    /// The version to create: 6000 or 5800. Any other value is replaced by 6000.
    int FileVersion = 6000;
    bool FlagPLE = false;
};

/// The error ids of a token file.
enum kOzaError : int {
    kOzaErrorNone = -1,
    kOzaErrorCorrupted = 0,
    kOzaErrorVersionNotSupportedYet = 1,
    kOzaErrorVersionNotSupportedAnymore = 2,
    kOzaErrorNotOpened = 3,
    kOzaErrorNotCreated = 4,
    kOzaErrorDirectoryNotCreated = 5,
    kOzaErrorCrc = 6,
    kOzaErrorNoSection = 7,
    kOzaErrorCanceled = 8,
    kOzaErrorCount = 9,
    kOzaErrorInvalidData = 10,
    kOzaErrorNoSpace = 11,
    kOzaErrorRead = 12,
    kOzaErrorNoMemory = 13,
    kOzaErrorTooLarge = 14,
};

/// A token file: the object through which every OZA file is created, opened, written and read.
///
/// A file holds a tree of named fields with typed values and nested blocks, in binary or ASCII form. The tree
/// stands in sections: the main section, and in binary files any number of extension sections behind it. One
/// section is open at a time, for writing or for reading. How binary files are laid out stands in format.md.
///
/// Operations report failure by false and leave the reason in GetError. While an error is pending, every
/// writing operation does nothing, so callers may write a whole scene and ask once.
///
/// \code
///     file.ProjectCreate("scene.oza", true, false);     file.ProjectOpen("scene.oza", false, true);
///     file.FieldWriteBegin("Cube");                     if (file.FieldReadBegin("Cube")) {
///     file.FieldWriteD(2.5);                                size = file.FieldReadD();
///     file.FieldWriteEnd();                                 file.FieldReadEnd();
///     saved = file.ProjectClose();                      }
/// \endcode
class KOza {
public:
    K_SDK_ALLOCATED

    KOza();

    /// Closes the project as ProjectClose does.
    virtual ~KOza();
    KOza(const KOza&) = delete;
    KOza& operator=(const KOza&) = delete;

    /// Takes the next raw value of the current field for an embedded file and stores it on disk. What others
    /// have there stays: the file goes where its name is free, or where it lies already.
    ///
    /// fileName is the path that the file had when it was embedded, relativeName that path relative to its
    /// project; both then tell where the content lies now. Without a media folder it goes into the one beside
    /// the project; where that can't be, into a temporary one that the same project finds again. created
    /// tells whether this call wrote the file. After false, errno is 0 when the field holds no file, and
    /// tells otherwise why it could be put nowhere.
    virtual bool FieldReadEmbeddedFile(KString& fileName, KString& relativeName, const char* mediaFolder = "",
                                       bool* created = nullptr);
    /// For a file that was made of an embedded one: copies it to where that belongs, under its own name, and
    /// tells where. It then stands for the embedded file fileName. Answers whether this call wrote it.
    bool ReplaceEmbeddedFile(const KString& fileName, KString& replacement);

    // Projects. Opening or creating one closes the one before.

    /// Opens a file for reading, and for extension sections if it can be written. "scene" opens "scene.oza",
    /// the name that ProjectCreate gives it, and only without such a file one that is called "scene".
    /// Projects used to be folders: where "scene.ozd" holds one, it goes before "scene.oza". Fields can be
    /// read once a section is open, which openMainSection does at once.
    ///
    /// A number is no flag: ProjectOpen(characters, size) reads from the buffer.
    template <std::same_as<bool> Flag = bool>
    bool ProjectOpen(const char* name, Flag checkCRC = false, bool openMainSection = false,
                     KOzaFileHeaderInfo* info = nullptr);

    /// Reads from the caller's buffer, which must outlive the project and is never written to.
    bool ProjectOpen(void* buffer, unsigned int size, bool checkCRC = false, bool openMainSection = false,
                     KOzaFileHeaderInfo* info = nullptr);

    /// Opens exactly this path. A file without a header counts as an ASCII file of version 1000.
    bool ProjectOpenDirect(const char* name, bool checkCRC = false, bool openMainSection = false,
                           KOzaFileHeaderInfo* info = nullptr);

    /// Creates a file with its header and opens its main section for writing. Names get ".oza" unless they
    /// end with it or with ".tmp". An existing file of that name keeps its content until ProjectClose has put
    /// the complete new one in its place, and removed an old project that would go before it.
    bool ProjectCreate(const char* name, bool binary, bool encrypted = false,
                       KOzaFileHeaderInfo* info = nullptr);

    /// Creates exactly this path, with the time that SetCreationTime was given just before, else without one.
    bool ProjectCreateDirect(const char* name, bool binary, bool encrypted = false,
                             KOzaFileHeaderInfo* info = nullptr);

    // The info comes last: in the place of a flag it would count as true.
    bool ProjectOpen(const char*, bool, KOzaFileHeaderInfo*) = delete;
    bool ProjectOpenDirect(const char*, bool, KOzaFileHeaderInfo*) = delete;
    bool ProjectCreate(const char*, bool, KOzaFileHeaderInfo*) = delete;
    bool ProjectCreateDirect(const char*, bool, KOzaFileHeaderInfo*) = delete;

    /// False when something that was to be written is missing. An existing file in whose place a new one was
    /// created is then unchanged, and without one there is none again. A project that was only read always
    /// closes.
    bool ProjectClose();

    /// Forgets the project without finishing it; a file that was to replace another is removed.
    void ProjectClear();

    /// Closes the project and gets ready for another.
    void ProjectReset();

    /// Tests the check value of an opened encrypted file; true for any other.
    bool CheckCRC();

    bool IsBinary() const { return mBinary; }
    bool IsEncrypted() const { return mEncrypted; }

    /// Whether the file's header carries a version above 1999.
    bool IsNewFormat() const { return mNewFormat; }

    /// Splits a version: 5800 gives 5, 8 and 0.
    static void ProjectConvertVersionNumber(int version, int& major, int& minor, int& revision);

    /// The text of an error in a file also tells where, as far as that is known:
    /// File is corrupted: field "Size", byte 759
    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() { return mError.GetLastErrorString(); }

    // Sections. Section 0 is the main section; extension section i is section i + 1.

    bool ProjectOpenMainSection() { return ProjectOpenSection(0); }
    bool ProjectOpenExtensionSection(int index) { return ProjectOpenSection(index + 1); }
    bool ProjectOpenSection(int index);

    /// Starts a section at the end of a binary file that was created or opened for writing; in the second
    /// case it must not be encrypted, and the new section can take the place of the last extension section.
    /// While a file is being created, replaceLast has no meaning: the section is added.
    bool ProjectCreateExtensionSection(bool replaceLast);

    /// Ends the open section. False when a section that was written is not complete; one added to an opened
    /// file is then taken back, and the file is as it was.
    bool ProjectCloseSection();

    bool ProjectRemoveLastExtensionSection();
    int ProjectGetExtensionSectionCount() const;

    /// The open section, -1 when there is none.
    int ProjectGetCurrentSection() const { return mCurrentSection; }

    /// 0 for an index outside the section table.
    int ProjectGetSectionVersion(int index) const;

    /// Whether the open section ends inside a block or a text: an ASCII file that lost its end. Binary ones
    /// do not open then.
    bool IsSectionCutOff() const;

    /// "2006-02-28 09:05:07:120", as stored with every section.
    KString GetCreationTime() const;

    /// For the sections that are created from now on, and for ProjectCreateDirect if that comes next.
    void SetCreationTime(const KString& text);

    // Scopes, defined below: they leave fields and blocks by themselves, and only those that they entered.

    class WriteField;
    class WriteBlock;
    class ReadField;
    class ReadBlock;

    // Writing fields. For one field: begin, its values, its block if it has one, end.
    //
    // Binary files hold every value. ASCII files have no form for a double quote: an apostrophe stands for
    // one in a text, and as a character value it is refused. They hold no raw values.

    /// A text as an ASCII file gives it back. Names that differ in quotes only are one name there.
    static KString GetASCIIText(const KString& text);
    static constexpr char GetASCIICharacter(char c) { return c == '"' ? '\'' : c; }

    void FieldWriteBegin(const char* name);
    void FieldWriteEnd();
    void FieldWriteCH(char value);
    void FieldWriteC(const char* value);
    void FieldWriteI(int value);
    void FieldWriteLL(long long value);
    void FieldWriteF(float value);
    void FieldWriteD(double value);
    void FieldWriteIn(const int* values, unsigned int count);
    void FieldWriteDn(const double* values, unsigned int count);

    /// Times are ticks, or seconds in sections of versions before 2001.
    void FieldWriteT(const KTime& value);
    void FieldWriteTS(const KTimeSpan& value);

    // A whole field with its only value or its row.

    void FieldWriteCH(const char* name, char value);
    void FieldWriteC(const char* name, const char* value);
    void FieldWriteI(const char* name, int value);
    void FieldWriteD(const char* name, double value);
    void FieldWriteT(const char* name, const KTime& value);
    void FieldWriteTS(const char* name, const KTimeSpan& value);
    void FieldWriteIn(const char* name, const int* values, unsigned int count);
    void FieldWriteDn(const char* name, const double* values, unsigned int count);

    /// A raw value; nothing is written to an ASCII file.
    void FieldWriteR(const void* data, int size);

    /// A raw value in pieces: its size first, then exactly that many bytes in any number of blocks.
    bool BinaryWriteRawSize(int size);
    bool BinaryWriteRawBlock(const void* data, int size);

    /// Opens and closes the nested block of the field being written. Blocks nest up to kOzaMaxNesting deep.
    void FieldWriteBlockBegin();
    void FieldWriteBlockEnd();

    /// A field with one text and a block, which begins with the field "Type" unless type is null.
    void FieldWriteObjectBegin(const char* name, const char* value, const char* type);
    void FieldWriteObjectEnd();

    /// Embeds the content of fileName, or of otherName, as a raw value; once per project and fileName. After
    /// false without an error, neither can be embedded, and errno tells why.
    bool FieldWriteEmbeddedFile(const KString& fileName, const KString& otherName);

    /// Comment lines in ASCII files, nothing in binary ones.
    void WriteComments(const char* text);

    // Reading fields, from the open section or the block entered last. What is not there reads as 0, the
    // empty text or the given default.
    //
    // Read a value as the type that it was written with. ASCII files hold texts and convert them. Binary
    // files only convert between float and double: any other value read as one of these gives 0, and any
    // number read as a text "". As an int, a long long gives half of its bits, a float, a double or a text
    // meaningless ones; as a long long, an int and a float give 0.

    /// Addresses the next occurrence of a field; pairs with FieldReadEnd visit all of them in file order.
    bool FieldReadBegin(const char* name);
    bool FieldReadBegin(const char* name, int instance);
    bool FieldReadBegin(int field, int instance);
    void FieldReadEnd();

    /// Back to the first occurrence of every field of the current list.
    void FieldReadResetPosition();

    /// Tells the section or block being read from all others; 0 when none is open.
    unsigned int FieldReadGetReading() const { return mCurrentList ? mCurrentList->GetId() : 0; }

    /// Which occurrence of its field is addressed, from 0.
    int FieldReadGetInstance() const;

    /// Indexes follow the sorted order of the names.
    int FieldGetCount() const;
    const char* FieldGetName(int index) const;
    int FieldGetInstanceCount(const char* name) const;

    bool FieldReadIsBlock() const;

    /// Enters the nested block. After false the list is the same as before: there is nothing to leave.
    bool FieldReadBlockBegin();
    void FieldReadBlockEnd();

    int FieldReadGetCount() const;
    int FieldReadGetRemain() const;

    /// The type letter of the next value: 'C' for a character, 'I' int, 'L' long long, 'F' float, 'D' double,
    /// 'S' text, 'R' raw value. Times are 'L', in old sections 'D'. Always 'S' in ASCII files and where no
    /// value is left.
    char FieldReadGetType() const;

    char FieldReadCH();

    /// Keep it in a KString: the text is valid until the next one is read or the block is left.
    const char* FieldReadC();
    /// The same for comparisons: the text where it stands, without a zero at its end. Only "class::name",
    /// which is stored in pieces, is put together in the buffer. Valid until that goes or the block is left.
    std::string_view FieldReadText(KString& buffer);
    int FieldReadI();
    long long FieldReadLL();
    float FieldReadF();
    double FieldReadD();
    void FieldReadIn(int* values, unsigned int count);
    void FieldReadDn(double* values, unsigned int count);
    KTime FieldReadT();
    KTimeSpan FieldReadTS();

    /// Valid until the list is left.
    const char* FieldReadR(int* size);

    // The same for a whole field: begin, read, end. Reading a name again takes its next occurrence.

    char FieldReadCH(const char* name, char defaultValue);
    const char* FieldReadC(const char* name, const char* defaultValue);
    int FieldReadI(const char* name, int defaultValue);
    long long FieldReadLL(const char* name, long long defaultValue);
    float FieldReadF(const char* name, float defaultValue);
    double FieldReadD(const char* name, double defaultValue);
    KTime FieldReadT(const char* name);
    KTimeSpan FieldReadTS(const char* name);
    const char* FieldReadR(const char* name, int* size);
    void FieldReadFn(const char* name, float* values, const float* defaultValues, unsigned int count);
    void FieldReadDn(const char* name, double* values, const double* defaultValues, unsigned int count);

    // The password of a binary file. It only keeps honest readers out: nothing is encrypted with it.

    /// Stores it in the section being written; false when there is one already or it cannot be stored.
    bool WritePassword(const char* password);

    /// True when the open section holds no password or this one.
    bool CheckPassword(const char* password);

    /// Whether the open section holds a password that no successful check has answered yet.
    bool IsPasswordPresent() const { return mPasswordPresent; }

    // The folders that belong to a project, and paths relative to it.

    KString GetFilename() const { return mFileName; }

    /// The folder named after the project with this extension; empty when it is missing and not to be
    /// created.
    KString GetDirectory(bool create, const char* extension);
    KString GetDataDirectory(bool create) { return GetDirectory(create, ".ozd"); }
    KString GetMediaDirectory(bool create) { return GetDirectory(create, ".ozm"); }

    /// These texts are valid until the next of these calls.
    const char* GetRelativePath(const char* path);
    const char* GetRelativeFilePath(const char* path);
    const char* GetFullPath(const char* path);
    const char* GetFullFilePath(const char* path);

    /// The name under which to save a project that SwapFromTmpProject then puts in place. Valid until the
    /// next call of either.
    static const char* GetTmpProjectName(const char* name);

    /// The room that SwapFromTmpProject's message needs.
    static constexpr int kMessageSize = 1024;

    /// Replaces a project by its temporary file and removes its old data folder. The old project stays when
    /// that fails; the reason is written into message, which may be null.
    static bool SwapFromTmpProject(const char* name, char* message);

private:
    /// The counts of a record that can only be completed when the one behind it begins.
    struct PendingRecord {
        unsigned int Start = 0;
        unsigned int ValueCount = 0;
        unsigned int ValueBytes = 0;
    };

    struct Section {
        int Start;
        int Version;
    };

    enum EAccess { eReadOnly = 0, eCreated = 1, eReadWrite = 2 };

    // Lifecycle: koza.cpp
    void BeginProject(const KString& fullFileName);
    bool IsWritingErrorPending() const;
    bool CloseFile();
    bool IsOpened() const;
    bool OpenForReading(const KString& path);
    bool CreateFile(bool binary, bool encrypted, KOzaFileHeaderInfo* info);
    bool OpenForWriting(const char* mode);
    void FinishReplacement();
    bool IsErrorPending() const { return mError.GetLastErrorID() != kOzaErrorNone; }
    void SetError(kOzaError id, const char* format, const char* text);
    void SetFileError(kOzaError id, const char* format, int reason);
    void SetCorrupted(int position, const KOzaFieldList* refusedList = nullptr);
    int GetLine(int position);

    // Names: kozapaths.cpp
    static KString GetSavedName(const char* name);
    static KString FindSavedFile(const char* name);
    static KString FindOldProject(const KString& fullFileName);
    static bool RemoveOldProject(const KString& fullFileName);

    // Header: kozaheader.cpp
    bool ProjectWriteHeader(KOzaFileHeaderInfo* info);
    void BinaryWriteHeader();
    void ASCIIWriteHeader();
    void ProjectWriteExtendedHeader(const KOzaFileHeaderInfo* info);
    void WriteCameraResolution(const KOzaFileHeaderInfo& info);
    void WriteCreationTimeStamp();
    void WriteCreator();
    bool ProjectReadHeader(bool strict, bool checkCRC, bool openMainSection, KOzaFileHeaderInfo* info);
    bool BinaryReadHeader();
    bool ASCIIReadHeader();
    bool ProjectReadExtendedHeader(int& position, KOzaFileHeaderInfo* info);
    bool ReadEncryptionType();
    void ReadHeaderInfo(int blockVersion, KOzaFileHeaderInfo& info);
    bool WriteEncryptionKey(char* key);
    bool ReadEncryptionKey(char* key);
    bool AddEncryptionLayer(const char* key, bool write);

    // Sections: kozasections.cpp
    void ProjectClearSection();
    bool ParseSection();
    bool ProjectWriteSectionHeader();
    bool WriteSectionEnd();
    bool MakeRoomForSection(bool replaceLast);
    bool IsUpgradable();
    void UpgradeMainSection();
    bool BeginAppending(int start);
    bool EndAppending();
    void TakeBackAppended();
    bool BinaryWriteSectionFooter();
    bool BinaryWriteExtensionCode(unsigned int start, unsigned int version);
    void BinaryReadSectionPosition();
    void ASCIIReadSectionPosition();
    bool BinaryReadExtensionCode(unsigned int end, unsigned int& start, unsigned int& version);
    bool BinaryReadSectionHeader();
    int BinaryReadSectionFooter(char* bytes);
    void BinaryReadSectionPassword();
    bool IsPlainFooterBehind(int position);
    int GetFileEnd();
    void ReadCreationTime(const char* text);
    KString GetMangledCreationTime() const;
    void CreateSourceCheck(char* check) const;
    bool TestSourceCheck(char* check, char* fileId) const;
    static void EncryptSourceCheck(char* bytes, const char* key);
    static void DecryptSourceCheck(char* bytes, const char* key);

    // Writing: kozawriting.cpp
    /// Every writing operation asks this first: fields only ever go into a section that is being written. Any
    /// other moment with a file open is misuse, which is reported.
    bool CanWrite() { return !IsErrorPending() && ((mWriting && mRawRest == 0) || RefuseWriting()); }
    bool RefuseWriting();
    void CheckWritten();
    void SetWritingError();
    bool IsFieldOpened();
    template <typename T> void WriteValue(char type, T value) { WriteValues(type, &value, 1); }
    template <typename T> void WriteValues(char type, const T* values, unsigned int count);
    template <typename T> void BinaryWriteValues(char type, const T* values, unsigned int count);
    void BinaryCountValue(unsigned int size) {
        ++mPendingRecords[mNesting].ValueCount;
        mPendingRecords[mNesting].ValueBytes += size;
    }
    void BinaryWriteGathered();
    void BinaryGatherAnew();
    /// The place for the next bytes, which fit into what is gathered.
    char* BinaryReserve(unsigned int size) {
        if (mGatheredSize == 0 || size > sizeof(mGathered) - mGatheredSize)
            BinaryGatherAnew();
        mGatheredSize += size;
        return mGathered + mGatheredSize - size;
    }
    void BinaryWrite(const void* data, unsigned int size);
    unsigned int BinaryGetPosition();
    void BinaryWriteCounted(char type, int size);
    void BinaryWriteText(const char* text);
    void BinaryBeginField(const char* name);
    void BinaryCompleteLastField();
    void BinaryCloseFieldList();
    void ASCIIWrite(const char* text);
    void ASCIIWriteIndent();
    void ASCIIWrapLine();
    void ClearWritingState();
    static KString SetToValidFieldName(const char* name);

    // Reading: kozareading.cpp
    bool SelectField(KOzaField* field, int instance);
    KOzaFieldInstance* GetReadInstance() const;
    template <typename T> T ReadNext(T (KOzaFieldInstance::*get)(int, bool) const);
    template <typename T, typename Read> T ReadWholeField(const char* name, T defaultValue, Read read);
    bool ReturnToList(unsigned int id);

    // Embedded files: kozaembedding.cpp
    KString ExtractEmbeddedFile(const KString& fileName, const KString& relativeName, const char* mediaFolder,
                                bool& written);
    KString GetEmbeddedFolder() const;
    KString StoreContent(const KString& folder, const KString& name, std::string_view content, bool& written);
    KString StoreInFolder(const KString& folder, const KString& name, std::string_view content,
                          bool& written);
    void SetEmbeddedPlace(const KString& fileName, const KString& path);

    // Password: kozapassword.cpp
    static void EncryptPasswordV1(const KString& in, KString& out);
    static void DecryptPasswordV1(const KString& in, KString& out);

    int mVersion = 6000;
    EAccess mAccess = eReadOnly;
    KChainedFile* mBaseLayer = nullptr;
    KChainedFile* mTopLayer = nullptr;
    bool mNewFormat = false;
    bool mBinary = false;
    bool mSwapped = false;
    bool mEncrypted = false;

    KString mDirectory;
    KString mFullFileName;
    KString mFileName;
    KString mOpenedPath;

    // While an existing file is being replaced.
    ozaplugins_200602_KBaselib::KFileReplacement mReplacement;
    /// The number that the file system gave a file that was not there before; 0 for others.
    std::uint64_t mNewFile = 0;
    /// Whether the file is to be what opens under its name.
    bool mReplacesOldProject = false;

    KArrayTemplate<Section> mSections;
    int mCurrentSection = -1;

    // Whether fields are being written: those of the header, then those of the open section.
    bool mWriting = false;

    // Whether the time was given to SetCreationTime, and no project has begun or ended since.
    ozaplugins_200602_KBaselib::kLocalTime mCreationTime;
    bool mCreationTimeGiven = false;

    // What the footer of the section being written will hold.
    char mSourceCheck[16] = {};

    // Of a created file, the position behind its last complete section.
    int mCreatedEnd = 0;

    // While an opened file is added to: where that began, and the content that stood there.
    int mAppendStart = -1;
    int mReplacedSize = 0;
    char* mReplacedBytes = nullptr;

    bool mPasswordPresent = false;
    KString mPassword;

    // The sources and targets of the embedded files of this project, exactly as named, and the sources of
    // those that are extracted in any letter case.
    KCharPtrSet mEmbeddedNames;
    KCharPtrSet mEmbeddedNamesInAnyCase;

    // For each path that was asked for, the number of the folder to try next, counted from 1; and the files
    // of others that stood in the way, by a number that tells most contents apart.
    KCharPtrSet mNextPlaces;
    std::unordered_multimap<std::size_t, KString, std::hash<std::size_t>, std::equal_to<>,
                            KSdkAllocator<std::pair<const std::size_t, KString>>>
        mForeignFiles;

    // The path that was asked for last.
    KString mEmbeddedPath;

    // The parsed main section stays for opening it again.
    KOzaFieldList* mSectionList = nullptr;
    KOzaFieldList* mCurrentList = nullptr;
    KOzaFieldList* mMainList = nullptr;

    // The field being written: 0 when there is none, else 1 and one more per value.
    int mFieldCounter = 0;
    int mNesting = 0;
    PendingRecord mPendingRecords[kOzaMaxNesting + 1];
    int mContinuationIndent = 0;
    int mColumn = 0;

    // What was last written to a binary file, and its position there. Most records are complete before it
    // reaches the file.
    char mGathered[4 * 1024];
    unsigned int mGatheredSize = 0;
    unsigned int mGatheredStart = 0;

    // How many bytes of a raw value that is written in pieces are still to come.
    int mRawRest = 0;

    KError mError;
};

/// A field that is being written, up to the end of the scope.
class [[nodiscard]] KOza::WriteField {
public:
    WriteField(KOza& file, const char* name);
    ~WriteField();
    WriteField(const WriteField&) = delete;
    WriteField& operator=(const WriteField&) = delete;

private:
    KOza& mFile;
    int mNesting;
};

/// The nested block of a field that is being written, up to the end of the scope.
///
/// \code
///     const KOza::WriteBlock camera(file, "Camera");
///     file.FieldWriteD("Width", 720);
/// \endcode
class [[nodiscard]] KOza::WriteBlock {
public:
    /// The block of the field that is open.
    explicit WriteBlock(KOza& file);

    /// A new field that holds nothing but the block.
    WriteBlock(KOza& file, const char* name);

    /// As FieldWriteObjectBegin.
    WriteBlock(KOza& file, const char* name, const char* value, const char* type);
    ~WriteBlock();
    WriteBlock(const WriteBlock&) = delete;
    WriteBlock& operator=(const WriteBlock&) = delete;

private:
    void Begin();

    std::optional<WriteField> mField;
    KOza& mFile;
    int mNesting;
};

/// The next occurrence of a field, for reading up to the end of the scope; false when there is none. What was
/// read before is then addressed again.
///
/// \code
///     while (const KOza::ReadField model{file, "Model"}) {
///         const KString name = file.FieldReadC();
///         if (const KOza::ReadBlock content{file})
///             size = file.FieldReadD("Size", 1);
///     }
/// \endcode
///
/// To visit all of them once more, call FieldReadResetPosition first.
class [[nodiscard]] KOza::ReadField {
public:
    ReadField(KOza& file, const char* name);
    ReadField(KOza& file, const char* name, int instance);
    ~ReadField();
    ReadField(const ReadField&) = delete;
    ReadField& operator=(const ReadField&) = delete;

    explicit operator bool() const { return mField != nullptr; }

private:
    void Begin(KOzaField* field, int instance);

    KOza& mFile;
    KOzaField* mField = nullptr;
    KOzaField* mOuterField = nullptr;
    int mInstance = 0;
    unsigned int mList = 0;
};

/// A nested block, for reading up to the end of the scope; false when there is none.
class [[nodiscard]] KOza::ReadBlock {
public:
    /// The block of the occurrence that is addressed.
    explicit ReadBlock(KOza& file);

    /// That of the field's next occurrence which has one.
    ReadBlock(KOza& file, const char* name);
    ~ReadBlock();
    ReadBlock(const ReadBlock&) = delete;
    ReadBlock& operator=(const ReadBlock&) = delete;

    explicit operator bool() const { return mList != 0; }

private:
    void Begin();

    std::optional<ReadField> mField;
    KOza& mFile;
    unsigned int mList = 0;
};

} // namespace ozaplugins_200602
