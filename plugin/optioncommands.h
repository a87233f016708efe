#pragma once

#include "host/api/mfnplugin.h"

#include <span>

/// A script command that the plug-in offers.
struct PluginCommand {
    const char* name = nullptr;
    MFnPlugin::Creator creator = nullptr;
};

/// The commands that set one option each, "OZAImportMode -v merge". They change the user parameters in memory
/// only.
std::span<const PluginCommand> GetOptionCommands();

/// An option that is on or off: the command that sets it, if there is one, and the check box that the windows
/// show for it.
struct SwitchOption {
    PluginCommand command;
    /// Its id in OzaTavoUserParams.
    int parameter;
    /// The control's name and label; null when no window shows the option.
    const char* checkBox;
    const char* label;
    /// The option's value while the box is ticked.
    bool tickedValue;
};

/// The option must be in the table.
const SwitchOption& GetSwitchOption(int parameter);
