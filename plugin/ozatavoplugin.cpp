#include "host/api/mfnplugin.h"
#include "kbaselib/kdir.h"
#include "kbaselib/klib.h"
#include "kobject/kprogress.h"
#include "plugin/batchwindow.h"
#include "plugin/dxfoptions.h"
#include "plugin/exportcommand.h"
#include "plugin/importcommand.h"
#include "plugin/optioncommands.h"
#include "plugin/ozatavotranslators.h"
#include "plugin/ozatavouserparams.h"

#include <cstdlib>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

using ozaplugins_200602_KBaselib::KDir;
using ozaplugins_200602_KBaselib::KString;

const char MApiVersion[4] = "700";

namespace {

constexpr char kTranslator[] = "Oza";
constexpr char kDxfTranslator[] = "DXF_OZA";
constexpr PluginCommand kDxfOptions = {"DXFOZAOptions", CommandDXFOZAOptions::creator};

/// All commands but the options of the DXF translator, which are of no use without it.
std::vector<PluginCommand> GetCommands() {
    std::vector<PluginCommand> commands = {
        {"OZABatchDialog", CommandBatchDialog::creator},
        {"OZASetUserParams", CommandSetUserParams::creator},
        {"OZAExport", CommandExport::creator},
        {"OZAImport", CommandImport::creator},
        {"OZARead", CommandRead::creator},
    };
    for (const auto& more : {GetTakeQueries(), GetOptionCommands()})
        commands.insert(commands.end(), more.begin(), more.end());
    return commands;
}

/// Whether the directory's mode lets this user list it. Being able to write there is no condition.
bool IsDirWritable(KString& dir) {
    struct stat status;
    if (stat(dir, &status) != 0)
        return false;
    if (geteuid() == status.st_uid)
        return status.st_mode & S_IRUSR;
    return status.st_mode & (getegid() == status.st_gid ? S_IRGRP : S_IROTH);
}

bool HoldsPlugin(KString& path) {
    KDir directory;
    if (!directory.Open(path) || !IsDirWritable(path))
        return false;
    do {
        const KString stem = KString(directory.Name()).Left(7);
        if (stem.CompareNoCase("ozatavo") == 0 && KString(directory.GetExt()).CompareNoCase("so") == 0)
            return true;
    } while (directory.Next());
    return false;
}

/// Where the plug-in lies: the first directory of the host's list that holds its file.
KString DetermineMasterDirectory() {
    const char* variable = std::getenv("TAVO_PLUG_IN_PATH");
    const KString list = variable ? variable : "";
    for (int i = 0; i < list.GetTokenCount(";"); ++i) {
        KString path = list.GetToken(i, ";");
        if (HoldsPlugin(path))
            return path + "/";
    }
    return "/usr/tmp/";
}

} // namespace

MStatus initializePlugin(MObject object) {
    OzaTavoUserParams::AllocateUserParams();
    MFnPlugin plugin(object, "Tribo", "current", "Any");

    // Log files and settings lie beside the plug-in. The settings are read again, now that this is known.
    const KString directory = DetermineMasterDirectory();
    ozaplugins_200602_KBaselib::KLib_SetMasterDirectory(directory);
    ozaplugins_200602_KBaselib::KLib_SetConfigDirectory(directory);
    OzaTavoUserParams::UserParamsRef()->Load();

    const MStatus status = plugin.registerFileTranslator(kTranslator, "", OzaTavoTranslator::creator);
    if (!status) {
        status.perror("registerFileTranslator");
        OzaTavoUserParams::FreeUserParams();
        return status;
    }
    const MStatus dxfStatus = plugin.registerFileTranslator(kDxfTranslator, "", DxfTavoTranslator::creator,
                                                            kDxfOptions.name, "", true);
    if (!dxfStatus)
        dxfStatus.perror("Cannot register DXF_OZA translator");

    for (const PluginCommand& command : GetCommands())
        plugin.registerCommand(command.name, command.creator);
    if (dxfStatus)
        plugin.registerCommand(kDxfOptions.name, kDxfOptions.creator);
    return status;
}

MStatus uninitializePlugin(MObject object) {
    MFnPlugin plugin(object, "Unknown", "Unknown", "Any");

    const MStatus status = plugin.deregisterFileTranslator(kTranslator);
    if (!status) {
        status.perror("deregisterFileTranslator");
        return status;
    }
    plugin.deregisterFileTranslator(kDxfTranslator);

    for (const PluginCommand& command : GetCommands())
        plugin.deregisterCommand(command.name);
    plugin.deregisterCommand(kDxfOptions.name);

    CommandImportBase::CloseFile();
    OzaTavoUserParams::FreeUserParams();
    // What exports and imports leave for the next one: a new handler has the memory that they hold back
    // released.
    ozaplugins_200602_KBaselib::KGetGlobalProgress()->Destroy(false);
    ozaplugins_200602::SetFreeHandler(std::free);
    return status;
}
