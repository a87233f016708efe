#pragma once

#include "host/api/mfnplugin.h"
#include "ozafilesdk/kozaexporter.h"
#include "plugin/hostcreated.h"

/// "OZAExport -f FILE" writes the scene to an OZA file, and answers "Success".
///
/// The host's file dialog calls it with "-caller OZATavoTranslator", or "-caller OZADXFTavoTranslator" for a
/// DXF file. The export window's button adds "-caller OZAExportDialog": the options are then those that the
/// window shows, and it closes. With "-selectionOnly" that button exports what is selected alone, since
/// kExportSelectionOnly holds for one call.
class CommandExport : public HostCreated<CommandExport, MPxCommand> {
public:
    MStatus doIt(const MArgList& arguments) override;

private:
    MStatus ExportFile(const MString& fileName, ozaplugins_200602::KOzaExporter::EFileFormat format);
};
