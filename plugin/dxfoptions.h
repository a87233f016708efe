#pragma once

#include "host/api/mfnplugin.h"
#include "plugin/hostcreated.h"

/// "DXFOZAOptions" draws the options of DXF files into the host's file dialog and reads them back. The dialog
/// calls it with four texts, of which the second is the action: "post" or "query".
class CommandDXFOZAOptions : public HostCreated<CommandDXFOZAOptions, MPxCommand> {
public:
    MStatus doIt(const MArgList& arguments) override;
};
