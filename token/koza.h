#pragma once

#include "kbaselib/kalloc.h"
#include "kbaselib/karray.h"
#include "kbaselib/kerror.h"
#include "kbaselib/klib.h"
#include "kbaselib/knamespaces.h"
#include "kbaselib/ksets.h"
#include "kbaselib/kstring.h"
#include "kbaselib/ktime.h"
#include "token/kozafieldlist.h"

#include <cstdint>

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
};

/// A token file: the object through which every OZA file is created, opened, written and read.
///
/// A file holds a tree of named fields with typed values and nested blocks, in binary or ASCII form. The tree
/// stands in sections: the main section, and in binary files any number of extension sections behind it. One
/// section is open at a time, for writing or for reading.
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

    /// Takes the next raw value of the current field for an embedded file and stores it on disk.
    ///
    /// fileName is the path that the file had when it was embedded, relativeName that path relative to its
    /// project; both then tell where the content lies now. Without a media folder it goes into the one beside
    /// the project. created tells whether this call wrote the file.
    virtual bool FieldReadEmbeddedFile(KString& fileName, KString& relativeName, const char* mediaFolder = "",
                                       bool* created = nullptr);

    // Projects. Opening or creating one closes the one before.

    /// Opens a file for reading, and for extension sections if it can be written. "scene" opens "scene.oza".
    /// Fields can be read once a section is open, which openMainSection does at once.
    bool ProjectOpen(const char* name, bool checkCRC = false, bool openMainSection = false,
                     KOzaFileHeaderInfo* info = nullptr);

    /// Reads from the caller's buffer, which must outlive the project and is never written to.
    bool ProjectOpen(void* buffer, unsigned int size, bool checkCRC = false, bool openMainSection = false,
                     KOzaFileHeaderInfo* info = nullptr);

    /// Opens exactly this path. A file without a header counts as an ASCII file of version 1000.
    bool ProjectOpenDirect(const char* name, bool checkCRC = false, bool openMainSection = false,
                           KOzaFileHeaderInfo* info = nullptr);

    /// Creates a file with its header and opens its main section for writing. An existing file of that name
    /// keeps its content until ProjectClose has put the complete new one in its place.
    bool ProjectCreate(const char* name, bool binary, bool encrypted = false,
                       KOzaFileHeaderInfo* info = nullptr);

    /// Creates exactly this path, with the creation time that SetCreationTime left.
    bool ProjectCreateDirect(const char* name, bool binary, bool encrypted = false,
                             KOzaFileHeaderInfo* info = nullptr);

    /// False when a created file is not complete: an existing one of that name is then unchanged; without
    /// one, the incomplete file stays.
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

    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() { return mError.GetLastErrorString(); }

    // Sections. Section 0 is the main section; extension section i is section i + 1.

    bool ProjectOpenMainSection() { return ProjectOpenSection(0); }
    bool ProjectOpenExtensionSection(int index) { return ProjectOpenSection(index + 1); }
    bool ProjectOpenSection(int index);

    /// Starts a section at the end of a binary file, or in place of the last extension section. The file must
    /// have been created or opened for writing, without encryption in the second case.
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

    /// "2006-02-28 09:05:07:120", as stored with every section.
    KString GetCreationTime() const;
    void SetCreationTime(const KString& text);

    // Writing fields. For one field: begin, its values, its block if it has one, end.
    //
    // ASCII files hold texts without any escape: one with a double quote or a line break does not read back,
    // and may hide the fields behind it. Binary files hold every text.

    void FieldWriteBegin(const char* name);
    void FieldWriteEnd();
    void FieldWriteCH(char value);
    void FieldWriteC(const char* value);
    void FieldWriteI(int value);
    void FieldWriteLL(long long value);
    void FieldWriteF(float value);
    void FieldWriteD(double value);
    void FieldWriteDn(const double* values, unsigned int count);

    /// A whole field with one value.
    void FieldWriteI(const char* name, int value);
    void FieldWriteD(const char* name, double value);
    void FieldWriteC(const char* name, const char* value);

    /// Times are ticks, or seconds in sections of versions before 2001.
    void FieldWriteT(const KTime& value);
    void FieldWriteTS(const KTimeSpan& value);

    /// A raw value. ASCII files hold none: nothing is written there.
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

    /// Embeds the content of fileName, or of otherName, as a raw value; once per project and fileName.
    bool FieldWriteEmbeddedFile(const KString& fileName, const KString& otherName);

    /// One comment line in ASCII files, nothing in binary ones.
    void WriteComments(const char* text);

    // Reading fields, from the open section or the block entered last. What is not there reads as 0, the
    // empty text or the given default. Read a value as the type that it was written with: binary files do not
    // convert between whole numbers, fractions and texts.

    /// Addresses the next occurrence of a field; pairs with FieldReadEnd visit all of them in file order.
    bool FieldReadBegin(const char* name);
    bool FieldReadBegin(const char* name, int instance);
    bool FieldReadBegin(int field, int instance);
    void FieldReadEnd();

    /// Back to the first occurrence of every field of the current list.
    void FieldReadResetPosition();

    /// Tells one reading of a section or block from all others; 0 when none is open.
    unsigned int FieldReadGetReading() const { return mCurrentList ? mCurrentList->GetReading() : 0; }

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

    /// The type letter of the next value; always 'S' in ASCII files.
    char FieldReadGetType() const;

    char FieldReadCH();

    /// Valid until the next text is read from the same occurrence.
    const char* FieldReadC();
    int FieldReadI();
    long long FieldReadLL();
    float FieldReadF();
    double FieldReadD();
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
        int Start = 0;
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
    bool CloseFile();
    bool IsOpened() const;
    bool OpenForReading(const KString& path);
    bool ReadOpenedFile(bool strict, bool checkCRC, bool openMainSection, KOzaFileHeaderInfo* info);
    bool CreateFile(bool binary, bool encrypted, KOzaFileHeaderInfo* info);
    void PrepareReplacement();
    void FinishReplacement();
    bool IsErrorPending() const { return mError.GetLastErrorID() != kOzaErrorNone; }
    void SetError(kOzaError id, const char* format, const char* text);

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
    bool UpgradeMainSection();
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
    KString GetMangledCreationTime() const;
    void CreateSourceCheck(char* check) const;
    bool TestSourceCheck(char* check, char* fileId) const;
    static void EncryptSourceCheck(char* bytes, const char* key);
    static void DecryptSourceCheck(char* bytes, const char* key);

    // Writing: kozawriting.cpp
    /// A field is only ever open in an open file.
    bool CanWrite() const { return !IsErrorPending() && (mFieldCounter != 0 || IsOpened()); }
    void CheckWritten();
    void TestFieldOpened();
    template <typename T> void WriteValue(char type, T value) { WriteValues(type, &value, 1); }
    template <typename T> void WriteValues(char type, const T* values, unsigned int count);
    template <typename T> void BinaryWriteValues(char type, const T* values, unsigned int count);
    void BinaryCountValue(unsigned int size) {
        ++mPendingRecords[mNesting].ValueCount;
        mPendingRecords[mNesting].ValueBytes += size;
    }
    void BinaryWriteGathered();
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
    template <typename T, typename Read> T ReadField(const char* name, T defaultValue, Read read);

    // Embedded files: kozaembedding.cpp
    KString ExtractEmbeddedFile(const KString& fileName, const KString& relativeName, const char* mediaFolder,
                                bool& written);
    KString GetUnusedEmbeddedName(const KString& folder, const KString& name) const;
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

    // While an existing file is being replaced: that file, and the one beside it that is written.
    KString mReplacedPath;
    KString mUnfinishedPath;

    KArrayTemplate<Section> mSections;
    int mCurrentSection = -1;
    bool mSectionWriting = false;
    ozaplugins_200602_KBaselib::kLocalTime mCreationTime;

    // Of a created file, the position behind its last complete section.
    int mCreatedEnd = 0;

    // While an opened file is added to: where that began, and the content that stood there.
    int mAppendStart = -1;
    int mReplacedSize = 0;
    char* mReplacedBytes = nullptr;

    bool mPasswordPresent = false;
    KString mPassword;

    // The sources and targets of the embedded files of this project, exactly as named and, for those that are
    // extracted, in any letter case.
    KCharPtrSet mEmbeddedNames;
    KCharPtrSet mEmbeddedNamesInAnyCase;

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

    // The last numbers written to the open field of a binary file.
    char mGathered[2048];
    unsigned int mGatheredSize = 0;

    KError mError;
};

} // namespace ozaplugins_200602
