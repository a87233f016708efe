#pragma once

#include "plugin/hostcreated.h"
#include "plugin/import/ozatavoimport.h"
#include "plugin/optioncommands.h"

#include <cstdint>
#include <memory>

/// What reads files and asks about their takes shares one open file, which OZARead and OZAImport open and
/// each import closes.
class CommandImportBase : public MPxCommand {
public:
    /// Also when the plug-in goes.
    static void CloseFile() { smImporter.reset(); }

protected:
    /// Keeps the file open that is so already, unless it was written since. Fails for want of memory alone,
    /// and says so.
    static MStatus OpenFile(const MString& fileName);

    /// Null while no file is open.
    static std::unique_ptr<OzaTavoImport> smImporter;
    static KString smFileName;
    /// When the open file was last written, in nanoseconds.
    static std::int64_t smFileTime;
};

/// "OZAImport -f FILE" brings a file into the host, and answers "Success". "-t INDEX" chooses the take, which
/// else is the first.
///
/// The host's file dialogs call it with "-caller OZATavoTranslator" or "-caller OZADXFTavoTranslator". The
/// button of the import window adds "-caller OZAImportDialog": the options are then those that the window
/// shows, and it closes.
class CommandImport : public HostCreated<CommandImport, CommandImportBase> {
public:
    MStatus doIt(const MArgList& arguments) override;

private:
    /// Shows the options for the open file; the button there imports it. Fails when an option window is open.
    static MStatus DisplayImportDialog(const MString& fileName);
    /// An index of -1 imports no animation from an OZA file.
    static MStatus ImportFile(int takeIndex);
};

/// "OZARead -f FILE" opens a file for the commands that ask about its takes, and for OZAImport.
class CommandRead : public HostCreated<CommandRead, CommandImportBase> {
public:
    MStatus doIt(const MArgList& arguments) override;
};

/// The commands that ask the open file about its takes: "OZAGetTakeName 0".
std::span<const PluginCommand> GetTakeQueries();
