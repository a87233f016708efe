/*
 * Loads plug-ins from shared libraries, or starts ones that are part of the program, and offers
 * what they register to scripts. Start and Unload call the entry points through Run, which notes
 * the plug-in in mCurrent; there the MFnPlugin methods find it and file commands and translators
 * under it. A command also goes into the Script, which runs it by RunPluginCommand, while a
 * translator stays in its plug-in's map, where MakeTranslator looks for it. Creators point into
 * the library, so Clear has to come before dlclose.
 */
#include "host/plugins.h"

#include "host/commands.h"
#include "host/record.h"
#include "host/scene.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>

namespace tavo {

namespace {

// Always throws, so code after a call to it can count on success.
[[noreturn]] void Fail(const std::string& text, const MStatus& status) {
    throw ScriptError(text + ": " + status.errorString().asChar(), status.statusCode());
}

/// Plug-ins look for their own files in the directories of this list.
void AddToSearchPath(const std::string& directory) {
    const char* variable = "TAVO_PLUG_IN_PATH";
    const char* list = std::getenv(variable);
    const std::string rest = list ? list : "";
    // The added ";" makes whole entries compare: with the list "/a/bc", the directory "/a/b" is
    // still put in front, since "/a/bc;" does not start with "/a/b;". Only the first place counts;
    // a directory that stands further back is put in front again.
    if ((rest + ";").rfind(directory + ";", 0) != 0)
        setenv(variable, (rest.empty() ? directory : directory + ";" + rest).c_str(), 1);
}

// Answers the address of the symbol itself, whether it is a function or data. That is why
// MApiVersion, a character array, is asked for as const char*.
template <typename T> T FindSymbol(void* library, const char* name) {
    if (void* symbol = dlsym(library, name))
        return reinterpret_cast<T>(symbol);
    throw ScriptError(std::string("not a plug-in, it has no ") + name);
}

// Each call makes a command object of its own, which is deleted on return or when Fail throws, so
// the results are copied into the answer before that.
Answer RunPluginCommand(const std::string& name, MFnPlugin::Creator creator,
                        const std::vector<std::string>& arguments) {
    MStringArray list;
    for (const std::string& argument : arguments)
        list.append(argument);

    const std::unique_ptr<MPxCommand> command(static_cast<MPxCommand*>(creator()));
    if (const MStatus status = command->doIt(MArgList(list)); !status)
        Fail(name, status);

    Answer answer;
    for (const MString& item : command->getResult())
        answer.push_back(item.asChar());
    return answer;
}

} // namespace

Plugins& Plugins::Get() {
    static Plugins plugins;
    return plugins;
}

void Plugins::Load(const std::string& file) {
    // An absolute path keeps dlopen from searching the system's library directories, as it does
    // for a name without a slash.
    const auto path = std::filesystem::absolute(file).lexically_normal();
    AddToSearchPath(path.parent_path());

    // Until release() below, the guard closes the library whenever a step throws. RTLD_NOW makes a
    // missing symbol fail here instead of in the middle of a later call.
    std::unique_ptr<void, int (*)(void*)> library(dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL), dlclose);
    if (!library)
        throw ScriptError(dlerror());
    if (std::strcmp(FindSymbol<const char*>(library.get(), "MApiVersion"), "700") != 0)
        throw ScriptError("built for another version of the host: " + file);

    // Both entry points are looked up before either runs, so a library that could not be ended is
    // never started.
    const auto initialize = FindSymbol<decltype(&initializePlugin)>(library.get(), "initializePlugin");
    const auto uninitialize = FindSymbol<decltype(&uninitializePlugin)>(library.get(), "uninitializePlugin");
    Start(path.stem(), initialize, uninitialize);
    // Start has put the new entry at the back or has thrown. From here on the entry holds the
    // library, and Unload closes it.
    mPlugins.back().library = library.release();
}

void Plugins::Start(const std::string& name, EntryPoint initialize, EntryPoint uninitialize) {
    // Names are unique, as Unload finds a plug-in by name alone. Two files with the same stem in
    // different directories therefore can't be loaded together.
    if (const auto names = GetNames(); std::find(names.begin(), names.end(), name) != names.end())
        throw ScriptError("already loaded: " + name);

    // The entry must exist before initialize runs, because registrations are written into it. A
    // std::list keeps its address when others are added or removed.
    Plugin& plugin = mPlugins.emplace_back();
    plugin.name = name;
    plugin.uninitialize = uninitialize;
    if (const MStatus status = Run(plugin, initialize); !status) {
        // A start that fails halfway may have registered commands already; they must leave the
        // Script before the caller closes the library.
        Clear(plugin);
        mPlugins.pop_back();
        Fail("the plug-in did not start: " + name, status);
    }
}

void Plugins::Unload(const std::string& name) {
    const auto plugin = std::find_if(mPlugins.begin(), mPlugins.end(),
                                     [&](const Plugin& candidate) { return candidate.name == name; });
    if (plugin == mPlugins.end())
        throw ScriptError("no such plug-in: " + name);
    if (const MStatus status = Run(*plugin, plugin->uninitialize); !status)
        Fail("the plug-in did not end: " + name, status);

    // Whatever uninitialize did not deregister is taken away here, while the library that holds
    // its code is still open.
    const std::string leftovers = Clear(*plugin);
    if (plugin->library)
        dlclose(plugin->library);
    mPlugins.erase(plugin);
    // Thrown last, when the plug-in is already gone: the caller gets an error although the
    // unloading is complete.
    if (!leftovers.empty())
        throw ScriptError(name + " is unloaded, but left this registered:" + leftovers);
}

// The registering methods take no argument that names their plug-in, so it is passed to them
// through mCurrent for the time of the call.
MStatus Plugins::Run(Plugin& plugin, EntryPoint entryPoint) {
    mCurrent = &plugin;
    const MStatus status = entryPoint(MObject());
    mCurrent = nullptr;
    return status;
}

// Commands have to be removed from the Script, too; translators are known to the plug-in's map
// alone. Each name gets a space in front, so " foo Bar" fits after the colon of Unload's message,
// and an empty text means that nothing was left.
std::string Plugins::Clear(Plugin& plugin) {
    std::string names;
    for (const std::string& command : plugin.commands) {
        Script::Get().RemoveCommand(command);
        names += " " + command;
    }
    for (const auto& translator : plugin.translators)
        names += " " + translator.first;
    plugin.commands.clear();
    plugin.translators.clear();
    return names;
}

std::vector<std::string> Plugins::GetNames() const {
    std::vector<std::string> names;
    for (const Plugin& plugin : mPlugins)
        names.push_back(plugin.name);
    return names;
}

// Plug-ins come in load order and the names within one sorted by the map, the same order in which
// MakeTranslator tries them.
std::vector<std::string> Plugins::GetTranslators() const {
    std::vector<std::string> names;
    for (const Plugin& plugin : mPlugins)
        for (const auto& translator : plugin.translators)
            names.push_back(translator.first);
    return names;
}

// Returns a translator that the caller owns, or throws; it never returns null. The member pointer
// canDo asks a candidate whether it can read or write, as the caller needs.
std::unique_ptr<MPxFileTranslator> Plugins::MakeTranslator(const MFileObject& file, const std::string& name,
                                                           bool (MPxFileTranslator::*canDo)() const) const {
    // What a file to be written holds already tells nothing about the type that is wanted.
    char start[256] = {};
    std::streamsize size = 0;
    if (canDo == &MPxFileTranslator::haveReadMethod) {
        std::ifstream stream(file.fullName().asChar(), std::ios::binary);
        if (!stream)
            throw ScriptError(std::string("can't read ") + file.fullName().asChar());
        // A file shorter than the buffer ends the read early, and gcount() still tells what
        // arrived: 100 for a file of 100 bytes. The size is at most 256, so it fits the short
        // below.
        size = stream.read(start, sizeof start).gcount();
    }

    for (const Plugin& plugin : mPlugins)
        for (const auto& [candidate, creator] : plugin.translators) {
            std::unique_ptr<MPxFileTranslator> translator(static_cast<MPxFileTranslator*>(creator()));
            // With a name given, the file's content is not consulted. Without one, just kMine
            // counts; a less certain answer passes the file on to the next candidate.
            const bool isWanted =
                name.empty() ? translator->identifyFile(file, start, short(size)) == MPxFileTranslator::kMine
                             : name == candidate;
            // A translator that is wanted but can't work in this direction is skipped, so the
            // search may go on to another or end in the error.
            if (isWanted && (*translator.*canDo)())
                return translator;
        }
    throw ScriptError(std::string("no translator for ") + file.fullName().asChar());
}

void Plugins::Import(const std::string& file, const std::string& translator) {
    const MFileObject object(std::filesystem::absolute(file).string());
    const auto reader = MakeTranslator(object, translator, &MPxFileTranslator::haveReadMethod);
    if (const MStatus status = reader->reader(object, "", MPxFileTranslator::kImport); !status)
        Fail("not imported: " + file, status);
}

void Plugins::Export(const std::string& file, bool selectionOnly, const std::string& translator) {
    const MFileObject object(std::filesystem::absolute(file).string());
    const auto writer = MakeTranslator(object, translator, &MPxFileTranslator::haveWriteMethod);
    // The mode is all that tells the writer to keep to the selection; nothing is filtered here.
    const auto mode = selectionOnly ? MPxFileTranslator::kExportSelection : MPxFileTranslator::kExport;
    if (const MStatus status = writer->writer(object, "", mode); !status)
        Fail("not exported: " + file, status);
}

/// The plug-in that registers something now; null outside the entry points, and when a test wants a failure.
static Plugin* FindRegistering(const char* operation) {
    // IsToFail is asked first, so a call counts for a test even when no entry point is running.
    return IsToFail(operation) ? nullptr : Plugins::Get().GetCurrent();
}

const CommandTable& GetPluginCommands() {
    static const CommandTable table = {
        {"loadPlugin", nullptr,
         [](const CommandCall& call) {
             Plugins::Get().Load(call.GetWord(0));
             return Answer();
         }},
        {"unloadPlugin", nullptr,
         [](const CommandCall& call) {
             Plugins::Get().Unload(call.GetWord(0));
             return Answer();
         }},
        // A new scene, or a file that goes through a translator: the one named by -type, or the first that
        // fits.
        {"file", "f new import:1 export:1 exportSelection:1 type:1",
         [](const CommandCall& call) {
             // An empty type lets the files choose their translator.
             const std::string type = call.Has("type") ? call.Get("type") : "";
             // The flags are not exclusive. They are served in this order, so that "new" with
             // "import" empties the scene before the file is read.
             if (call.Has("new"))
                 GetScene().Clear();
             if (call.Has("import"))
                 Plugins::Get().Import(call.Get("import"), type);
             if (call.Has("export"))
                 Plugins::Get().Export(call.Get("export"), false, type);
             if (call.Has("exportSelection"))
                 Plugins::Get().Export(call.Get("exportSelection"), true, type);
             return Answer();
         }},
    };
    return table;
}

} // namespace tavo

using tavo::FindRegistering;

MFnPlugin::MFnPlugin(const MObject&, const MString&, const MString&, const MString&) {}

MStatus MFnPlugin::registerCommand(const MString& name, Creator creator) {
    tavo::Plugin* plugin = FindRegistering("MFnPlugin::registerCommand");
    const std::string text = name.asChar();
    // The text and the creator are captured by value, as the command is run long after this call
    // and its arguments have ended.
    const auto run = [text, creator](const std::vector<std::string>& arguments) {
        return tavo::RunPluginCommand(text, creator, arguments);
    };
    // Without a plug-in nothing reaches the Script. A name that AddCommand refuses is not
    // recorded, or else Clear would later remove a command that belongs to someone else.
    if (!plugin || !tavo::Script::Get().AddCommand(text, run))
        return MStatus::kFailure;
    plugin->commands.push_back(text);
    return MStatus::kSuccess;
}

MStatus MFnPlugin::deregisterCommand(const MString& name) {
    tavo::Plugin* plugin = FindRegistering("MFnPlugin::deregisterCommand");
    // A plug-in can deregister just what it registered itself: for another's command, erase
    // answers 0 and the Script is left alone.
    if (!plugin || std::erase(plugin->commands, name.asChar()) == 0)
        return MStatus::kFailure;
    tavo::Script::Get().RemoveCommand(name.asChar());
    return MStatus::kSuccess;
}

MStatus MFnPlugin::registerFileTranslator(const MString& name, const MString&, Creator creator,
                                          const MString&, const MString&, bool) {
    tavo::Plugin* plugin = FindRegistering("MFnPlugin::registerFileTranslator");
    // The names of every loaded plug-in are compared, so a translator's name stands for one
    // creator.
    const auto names = tavo::Plugins::Get().GetTranslators();
    if (!plugin || std::find(names.begin(), names.end(), name.asChar()) != names.end())
        return MStatus::kFailure;
    plugin->translators[name.asChar()] = creator;
    return MStatus::kSuccess;
}

MStatus MFnPlugin::deregisterFileTranslator(const MString& name) {
    tavo::Plugin* plugin = FindRegistering("MFnPlugin::deregisterFileTranslator");
    const bool isGone = plugin && plugin->translators.erase(name.asChar()) != 0;
    return isGone ? MStatus::kSuccess : MStatus::kFailure;
}

// An index past the end gives an empty text, which the number readers below then receive as well.
MString MArgList::asString(unsigned index) const { return index < length() ? mArguments[index] : MString(); }

/// The value that a text reads as, or zero.
template <typename T> static T ReadOrZero(T (*read)(const std::string&), const MString& text) {
    // T() is false, 0 or 0.0, so a plug-in can't tell an unreadable word from a zero. Exceptions
    // other than ScriptError pass through.
    try {
        return read(text.asChar());
    } catch (const tavo::ScriptError&) {
        return T();
    }
}

bool MArgList::asBool(unsigned index) const { return ReadOrZero(tavo::ReadBool, asString(index)); }

int MArgList::asInt(unsigned index) const { return ReadOrZero(tavo::ReadInteger, asString(index)); }

double MArgList::asDouble(unsigned index) const { return ReadOrZero(tavo::ReadNumber, asString(index)); }

// Replaces an earlier result. Numbers are kept as text, the form in which RunPluginCommand hands
// results on.
void MPxCommand::setResult(const MDoubleArray& numbers) {
    mResult.clear();
    for (const double number : numbers)
        mResult.append(MString() += number);
}

// Shows the message but does not make the command fail; the status from doIt decides that.
void MPxCommand::displayError(const MString& text) { tavo::Print(text.asChar()); }

MString MFileObject::name() const { return std::filesystem::path(mFullName.asChar()).filename().string(); }
