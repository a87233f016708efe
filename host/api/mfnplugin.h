#pragma once

#include "host/api/mobject.h"
#include "host/api/mtypes.h"

/// What every plug-in defines. The host loads only plug-ins built for its version of the interface, "700".
/// When initializePlugin fails, the plug-in is let go at once, with all that it registered so far.
#define TAVO_PLUGIN_EXPORT extern "C" __attribute__((visibility("default")))
TAVO_PLUGIN_EXPORT const char MApiVersion[4];
TAVO_PLUGIN_EXPORT MStatus initializePlugin(MObject plugin);
TAVO_PLUGIN_EXPORT MStatus uninitializePlugin(MObject plugin);

/// The arguments of a script command. One that is missing or does not convert reads as an empty text, false
/// or 0.
class MArgList {
public:
    MArgList() = default;
    explicit MArgList(const MStringArray& arguments) : mArguments(arguments) {}

    unsigned length() const { return mArguments.length(); }
    MString asString(unsigned index) const;
    /// "true" and "false", or 1 and 0.
    bool asBool(unsigned index) const;
    int asInt(unsigned index) const;
    double asDouble(unsigned index) const;

private:
    MStringArray mArguments;
};

/// A script command. The host makes an object for every call and deletes it after doIt.
class MPxCommand {
public:
    virtual ~MPxCommand() = default;

    /// A failure ends the script that made the call.
    virtual MStatus doIt(const MArgList& arguments) = 0;
    virtual MStatus undoIt() { return MStatus::kFailure; }
    virtual MStatus redoIt() { return MStatus::kFailure; }
    virtual bool isUndoable() const { return false; }
    virtual bool hasSyntax() const { return false; }

    /// What the call answers to the script.
    void setResult(const MString& text) { mResult = {text}; }
    void setResult(int number) { mResult = {MString() += number}; }
    void setResult(const MDoubleArray& numbers);
    const MStringArray& getResult() const { return mResult; }

    /// Shows an error to the user.
    static void displayError(const MString& text);

private:
    MStringArray mResult;
};

/// A file that a translator is to read, write or look at.
class MFileObject {
public:
    explicit MFileObject(const MString& fullName) : mFullName(fullName) {}

    /// The file with its whole path.
    MString fullName() const { return mFullName; }
    /// The file without its path.
    MString name() const;

private:
    MString mFullName;
};

/// Reads and writes files of one type for the host's file dialogs. The host makes an object for every file.
class MPxFileTranslator {
public:
    enum FileAccessMode {
        kImport = 2,
        kExport = 5,
        kExportSelection = 6,
    };
    enum FileKind {
        kMine = 0,
        kNotMine = 2,
    };

    virtual ~MPxFileTranslator() = default;

    virtual MStatus reader(const MFileObject&, const MString& /*options*/, FileAccessMode) {
        return MStatus::kFailure;
    }
    virtual MStatus writer(const MFileObject&, const MString& /*options*/, FileAccessMode) {
        return MStatus::kFailure;
    }
    virtual bool haveReadMethod() const { return false; }
    virtual bool haveWriteMethod() const { return false; }
    virtual bool haveNamespaceSupport() const { return false; }
    virtual bool haveReferenceMethod() const { return false; }
    virtual MString defaultExtension() const { return ""; }
    /// The pattern of the files that a dialog lists, "*.txt".
    virtual MString filter() const { return "*"; }
    virtual bool canBeOpened() const { return true; }
    /// The buffer holds the file's first bytes; none for a file that is yet to be written.
    virtual FileKind identifyFile(const MFileObject&, const char* /*buffer*/, short /*size*/) const {
        return kNotMine;
    }
};

/// Registers what a plug-in offers. Only of use inside initializePlugin and uninitializePlugin.
class MFnPlugin {
public:
    /// Makes an MPxCommand or an MPxFileTranslator, which the host deletes.
    using Creator = void* (*)();

    MFnPlugin(const MObject& plugin, const MString& vendor, const MString& version,
              const MString& requiredApiVersion);

    /// Each fails when the name is taken.
    MStatus registerCommand(const MString& name, Creator creator);
    MStatus registerFileTranslator(const MString& name, const MString& pixmapName, Creator creator,
                                   const MString& optionsScript = "", const MString& defaultOptions = "",
                                   bool requiresFullScriptLanguage = false);

    /// Each fails when this plug-in did not register the name.
    MStatus deregisterCommand(const MString& name);
    MStatus deregisterFileTranslator(const MString& name);
};
