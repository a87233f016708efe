#pragma once

#include "host/api/mfnplugin.h"
#include "plugin/hostcreated.h"

/// "OZABatchDialog" shows the window in which a user decides whether imports and exports run without their
/// own windows. Its button runs the command below.
class CommandBatchDialog : public HostCreated<CommandBatchDialog, MPxCommand> {
public:
    MStatus doIt(const MArgList&) override;
};

/// "OZASetUserParams -caller TOKEN" takes over what the batch window shows and saves all options. Calls with
/// another token than the window's or the translator's do nothing.
class CommandSetUserParams : public HostCreated<CommandSetUserParams, MPxCommand> {
public:
    MStatus doIt(const MArgList& arguments) override;
};
