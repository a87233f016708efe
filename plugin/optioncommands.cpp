/*
 * Sets the plug-in's options from script commands, each of which writes to the one shared
 * OzaTavoUserParams. The list of on-off options is expanded twice, first into a command class per
 * row and then into the table that also describes the check boxes, so a new row serves both. A
 * command's doIt checks the syntax and hands the value to its class's store, which may still
 * refuse it. GetOptionCommands joins the table's commands with those written out by hand, and
 * GetSwitchOption finds a row by its parameter.
 */
#include "plugin/optioncommands.h"

#include "kbaselib/kstring.h"
#include "plugin/hostcreated.h"
#include "plugin/ozatavouserparams.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>
#include <vector>

using ozaplugins_200602_KBaselib::KString;
using Params = OzaTavoUserParams;

// All options that are on or off. A row makes the command "OZA<name>" with its class Command<name>, and the
// check box in the windows: the command's name, the user parameter, the option's value while the box is
// ticked, the box and its label.
#define OZA_SWITCH_OPTIONS(ROW)                                                                              \
    ROW(ImportShowUI, kImportShowUI, false, "OZAIMPORTUI", "Batch Import Mode (No dialog on import OZA)")    \
    ROW(ImportMergeBackNullPivots, kImportNullsToPivot, true, "OZAREPLACENULLBYPIVOTS",                      \
        "Merge pivot nodes as rotate axis and joint orient")                                                 \
    ROW(ImportConvertDeformingNullsToJoint, kImportDeformNullsAsJoints, true,                                \
        "OZACONVERTDEFORMINGNULLTOJOINT", "Convert incoming deforming Nulls to Joints")                      \
    ROW(ImportHardEdges, kImportHardEdges, true, "OZAEXPORTHARDEDGES", "Import Hard Edges ")                 \
    ROW(ImportOverrideNormalsLock, kImportOverrideNormalsLock, true, nullptr, nullptr)                       \
    ROW(ImportProtectDrivenKeys, kProtectDrivenKeys, true, "OZAIMPORTPROTECTDRIVENKEYS",                     \
        "Protect Driven Keys ")                                                                              \
    ROW(ImportMergeAnimationLayers, kMergeAnimationLayers, true, "OZAIMPORTMERGEANIMATIONLAYERS",            \
        "Merge Animation Layers ")                                                                           \
    ROW(ImportConstraints, kImportConstraints, true, "OZAIMPORTCONSTRAINTS", "Import Constraints")           \
    ROW(ImportCharacter, kImportCharacter, true, "OZAIMPORTCHARACTER", "Import Character Definition")        \
    ROW(ExportShowUI, kExportShowUI, false, "OZAEXPORTUI", "Batch Export Mode (No dialog on export OZA)")    \
    ROW(ExportApplyConstantKeyReducer, kExportApplyCstKeyRed, true, "OZAAPPLYCONSTANTKEYREDUCER",            \
        "Apply constant key reducer filtering")                                                              \
    ROW(ExportEmbeddedTextures, kExportEmbedTextures, true, "OZAEXPORTEMBEDTEXTURES", "Embed Textures")      \
    ROW(ExportConvert2Tif, kExportConvert_2Tiff, true, "OZAEXPORTCONVERT2TIF", "Portable format (TIFF)")     \
    ROW(ExportInAscii, kAsciiOza, true, "OZAEXPORTASCII", "Export in ASCII format")                          \
    ROW(ExportAnimationOnly, kExportAnimationOnly, true, "OZAEXPORTANIMATIONONLY", "Export Animation Only")  \
    ROW(ExportHardEdges, kExportHardEdges, true, "OZAEXPORTHARDEDGES", "Export Hard Edges")                  \
    ROW(ExportConstraints, kExportConstraints, true, "OZAEXPORTCONSTRAINTS", "Export Constraints")           \
    ROW(ExportCharacter, kExportCharacter, true, "OZAEXPORTCHARACTER", "Export Character Definition")

namespace {

/// A command that takes one value, after "-v" or "-value".
class OptionCommand : public MPxCommand {
public:
    // Takes exactly two arguments, the flag and the value, as in "OZAImportMode -v merge". The
    // value has index 1, and store runs only once the flag has passed. A value that store refuses
    // ends in the same message as wrong syntax, so mValues has to name what store accepts.
    MStatus doIt(const MArgList& arguments) final {
        const MString flag = arguments.asString(0);
        const bool hasValue = arguments.length() == 2 && (flag == "-v" || flag == "-value");
        if (!hasValue || !store(arguments, 1)) {
            displayError(MString("Use syntax: ") + mName + " -v " + mValues);
            return MStatus::kFailure;
        }
        setResult("Success");
        return MStatus::kSuccess;
    }

protected:
    // Keeps the pointers and copies no text, so both must outlive the command, as string literals
    // do.
    OptionCommand(const char* name, const char* values) : mName(name), mValues(values) {}

private:
    /// Sets the option to the argument of that index. False, and nothing changed, for a value that it does
    /// not have.
    virtual bool store(const MArgList& arguments, unsigned index) = 0;

    const char* mName;
    const char* mValues;
};

// With the parameter as a template argument, each option gets a type of its own, and so a creator
// of its own to put in the table.
template <int parameter> class SwitchCommand : public HostCreated<SwitchCommand<parameter>, OptionCommand> {
public:
    SwitchCommand()
        : HostCreated<SwitchCommand, OptionCommand>(GetSwitchOption(parameter).command.name, "true|false") {}

private:
    bool store(const MArgList& arguments, unsigned index) override {
        // Stores the value as given, without regard to tickedValue. "OZAImportShowUI -v true"
        // stores true, whereas ticking the box of the same option, "Batch Import Mode", stores
        // false.
        Params::UserParamsRef()->SetBoolParam(parameter, arguments.asBool(index));
        return true;
    }
};

// Uses a row's first two columns and drops the rest: the first row becomes "using
// CommandImportShowUI = SwitchCommand<Params::kImportShowUI>". The table below names these
// classes' creators, so they have to come first.
#define MAKE_CLASS(name, parameter, ...) using Command##name = SwitchCommand<Params::parameter>;
OZA_SWITCH_OPTIONS(MAKE_CLASS)
#undef MAKE_CLASS

#define MAKE_ROW(name, parameter, tickedValue, checkBox, label)                                              \
    {{"OZA" #name, Command##name::creator}, Params::parameter, checkBox, label, tickedValue},
const SwitchOption kSwitchOptions[] = {
    OZA_SWITCH_OPTIONS(MAKE_ROW)
    // Only the import window sets this one.
    {{}, Params::kImportForceWeightNormalize, "OZAIMPORTFORCEWEIGHTNORMALIZE", "Pre-normalize weights", true},
};
#undef MAKE_ROW

/// The number of the word that a text is, whatever its case; -1 when it is none of them.
int FindWord(const MString& text, std::initializer_list<const char*> words) {
    // Only the text is put in lower case, so the words must be given in lower case to be found at
    // all.
    const KString lower = KString(text.asChar()).Lower();
    const auto found = std::find_if(words.begin(), words.end(), [&](auto word) { return lower == word; });
    return found == words.end() ? -1 : int(found - words.begin());
}

class CommandImportMode : public HostCreated<CommandImportMode, OptionCommand> {
public:
    CommandImportMode() : HostCreated("OZAImportMode", "exmerge | add | merge") {}

private:
    bool store(const MArgList& arguments, unsigned index) override {
        // The word's position is cast to ELoadMode, so "Merge" stores the mode with the value 1.
        // Reordering the list changes what scripts set; the syntax message has an order of its
        // own, which doesn't count. An unknown word gives -1, changes nothing and makes the
        // command fail.
        const int mode = FindWord(arguments.asString(index), {"exmerge", "merge", "add"});
        if (mode >= 0)
            Params::UserParamsRef()->SetImportType(Params::ELoadMode(mode));
        return mode >= 0;
    }
};

class CommandGetQuaternionImport : public HostCreated<CommandGetQuaternionImport, OptionCommand> {
public:
    CommandGetQuaternionImport() : HostCreated("OZAImportQuaternion", "quaternion | euler | resample") {}

private:
    bool store(const MArgList& arguments, unsigned index) override {
        // These positions are the same numbers as those of the buttons in
        // MakeQuaternionModeButtons: "euler" stores 1, which the window shows as "Convert to
        // Euler". Change both together.
        const int mode = FindWord(arguments.asString(index), {"quaternion", "euler", "resample"});
        if (mode >= 0)
            Params::UserParamsRef()->SetQuaternionImportType(Params::EQuaternioImportMode(mode));
        return mode >= 0;
    }
};

class CommandResamplingRate : public HostCreated<CommandResamplingRate, OptionCommand> {
public:
    CommandResamplingRate() : HostCreated("OZAResamplingRate", "float") {}

private:
    bool store(const MArgList& arguments, unsigned index) override {
        // Exports and imports each have their own rate; "-v 30" sets both to 30.
        for (const bool import : {false, true})
            Params::UserParamsRef()->SetResamplingRate(arguments.asDouble(index), import);
        return true;
    }
};

/// Old scripts may still call these; they are told what to use instead.
template <typename Class> class ObsoleteCommand : public HostCreated<Class, MPxCommand> {
public:
    MStatus doIt(const MArgList&) override {
        // The base class depends on the template parameter, so displayError is found only through
        // "this". Class must offer a kName that can be reached from here.
        this->displayError(MString(Class::kName) + ": obsolete command. Use OZAImportMode instead.");
        return MStatus::kFailure;
    }
};

// As a struct it keeps kName public, which both its base class and MakeOptionCommands read.
struct CommandImportMerge : ObsoleteCommand<CommandImportMerge> {
    static constexpr char kName[] = "OZAImportMerge";
};

struct CommandImportMergeAnimationOnly : ObsoleteCommand<CommandImportMergeAnimationOnly> {
    static constexpr char kName[] = "OZAImportMergeAnimationOnly";
};

/// Accepted for the sake of old scripts, and without effect.
class CommandExportReplacePivotsByNulls : public HostCreated<CommandExportReplacePivotsByNulls, MPxCommand> {
public:
    MStatus doIt(const MArgList&) override {
        // Arguments aren't looked at, so a call succeeds with whatever value an old script passes.
        setResult("Success");
        return MStatus::kSuccess;
    }
};

std::vector<PluginCommand> MakeOptionCommands() {
    // The first three names stand here and again in their classes' constructors, where they serve
    // only the syntax message. Keep the two alike.
    std::vector<PluginCommand> commands = {
        {"OZAImportMode", CommandImportMode::creator},
        {"OZAImportQuaternion", CommandGetQuaternionImport::creator},
        {"OZAResamplingRate", CommandResamplingRate::creator},
        {CommandImportMerge::kName, CommandImportMerge::creator},
        {CommandImportMergeAnimationOnly::kName, CommandImportMergeAnimationOnly::creator},
        {"OZAExportReplacePivotsByNulls", CommandExportReplacePivotsByNulls::creator},
    };
    // A row without a name has only a check box, like the one for kImportForceWeightNormalize, and
    // gives no command.
    for (const SwitchOption& option : kSwitchOptions)
        if (option.command.name)
            commands.push_back(option.command);
    return commands;
}

} // namespace

std::span<const PluginCommand> GetOptionCommands() {
    // Built at the first call and kept until the program ends. The span points into this vector,
    // so it must not change afterwards.
    static const std::vector<PluginCommand> commands = MakeOptionCommands();
    return commands;
}

const SwitchOption& GetSwitchOption(int parameter) {
    // The first row with the parameter is taken, so a parameter may have only one row.
    return *std::find_if(std::begin(kSwitchOptions), std::end(kSwitchOptions),
                         [parameter](const SwitchOption& option) { return option.parameter == parameter; });
}
