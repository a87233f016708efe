#pragma once

#include "host/api/mfnplugin.h"
#include "ozafilesdk/kozaexporter.h"
#include "plugin/hostcreated.h"

/// "OZAExport -f FILE" writes the scene to an OZA file, and answers "Success".
///
/// The host's file dialog calls it with "-caller OZATavoTranslator", or "-caller OZADXFTavoTranslator" for a
/// DXF file. With kExportShowUI, the export window opens first. Its button adds "-caller OZAExportDialog":
/// the options are then those that the window shows, and it closes. With "-selectionOnly" that button exports
/// what is selected alone, since kExportSelectionOnly holds for one call.
class CommandExport : public HostCreated<CommandExport, MPxCommand> {
public:
    MStatus doIt(const MArgList& arguments) override;

private:
    /// Shows the options of an export, with a button that runs it, and does not wait for the user. Fails
    /// while another option window is open.
    static MStatus DisplayExportDialog(const MString& fileName);
    MStatus ExportFile(const MString& fileName, ozaplugins_200602::KOzaExporter::EFileFormat format);
};
