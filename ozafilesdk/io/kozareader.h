#pragma once

#include "kbaselib/kerror.h"
#include "kbaselib/knamespaces.h"
#include "kbaselib/kstring.h"
#include "kobject/kstream.h"

namespace ozaplugins_200602 {

class KOzaNode;
class KOzaScene;
class KOzaSdkManager;

using ozaplugins_200602_KBaselib::KStreamOptions;

/// The base of the readers, one class for each file format.
///
/// The importer makes a reader for one file, opens it, asks for options, reads, and deletes the reader, which
/// closes the file. A new format is a class derived from this one and a row in the importer's table.
class KOzaReader {
public:
    K_SDK_ALLOCATED

    /// What GetError tells. The importer shows the texts, and knows a wrong password by its id.
    enum EError : int {
        eFileCorrupted = 0,
        eFileVersionNotSupportedYet = 1,
        eFileVersionNotSupportedAnymore = 2,
        eFileNotOpened = 3,
        eFileNotCreated = 4,
        eWrongPassword = 5,
        eStreamOptionsNotSet = 6,
        eUnidentifiedError = 7,
    };

    /// Objects of the scene are made with the manager.
    explicit KOzaReader(KOzaSdkManager& manager);
    virtual ~KOzaReader() = default;
    KOzaReader(const KOzaReader&) = delete;
    KOzaReader& operator=(const KOzaReader&) = delete;

    // What a format does. Whatever fails leaves an error.

    virtual bool FileOpen(const char* fileName) = 0;
    virtual bool FileClose() = 0;
    virtual bool IsFileOpen() const = 0;

    /// New options with the defaults of the format and what the file tells; the caller releases them with
    /// Destroy. With parseFile, the content is searched when the file has no summary of it. Null on failure.
    virtual KStreamOptions* GetReadOptions(bool parseFile) = 0;
    virtual bool Read(KOzaScene& scene, KStreamOptions* options) = 0;

    /// Whether no two nodes of the subtree have the same name. Names that repeat are added to the message,
    /// each on a line of its own.
    virtual bool CheckDuplicateNodeNames(KOzaNode* node, KString& message);

    KError& GetError() { return mError; }
    const KError& GetError() const { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

    /// What the reader has to tell the user; it collects until it is cleared.
    void GetMessage(KString& message) const { message = mMessage; }
    void ClearMessage() { mMessage.Empty(); }

protected:
    /// Sets the error, with its own text when no reason is given. Always false.
    bool Fail(EError error, const char* reason = nullptr);

    KOzaSdkManager& mManager;
    KError mError;
    KString mMessage;
};

} // namespace ozaplugins_200602
