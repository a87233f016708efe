#pragma once

#include "host/api/mfnplugin.h"

#include <list>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace tavo {

using EntryPoint = MStatus (*)(MObject);

/// A plug-in that is loaded, and what it registered.
struct Plugin {
    std::string name;
    /// Null for one that is part of the program.
    void* library = nullptr;
    EntryPoint uninitialize = nullptr;
    std::vector<std::string> commands;
    std::map<std::string, MFnPlugin::Creator> translators;
};

/// The host's plug-ins. Operations throw ScriptError.
class Plugins {
public:
    static Plugins& Get();

    /// Loads a shared library, its directory put in front of TAVO_PLUG_IN_PATH, and starts it.
    void Load(const std::string& file);
    /// Starts a plug-in that is part of the program.
    void Start(const std::string& name, EntryPoint initialize, EntryPoint uninitialize);
    /// A plug-in whose uninitializePlugin fails stays loaded, as it is. One that leaves something registered
    /// is unloaded and reported as an error.
    void Unload(const std::string& name);

    /// In the order in which they were loaded, each by its file's name without extension.
    std::vector<std::string> GetNames() const;
    std::vector<std::string> GetTranslators() const;

    /// Give a file to the translator of that name or, when it is empty, to the first that takes the file for
    /// its own.
    void Import(const std::string& file, const std::string& translator = {});
    void Export(const std::string& file, bool selectionOnly, const std::string& translator = {});

    /// The plug-in whose entry point is running, or null.
    Plugin* GetCurrent() const { return mCurrent; }

private:
    MStatus Run(Plugin& plugin, EntryPoint entryPoint);
    /// Takes away all that is registered and answers what that was.
    static std::string Clear(Plugin& plugin);
    std::unique_ptr<MPxFileTranslator> MakeTranslator(const MFileObject& file, const std::string& name,
                                                      bool (MPxFileTranslator::*canDo)() const) const;

    std::list<Plugin> mPlugins;
    Plugin* mCurrent = nullptr;
};

} // namespace tavo
