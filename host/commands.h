#pragma once

#include "host/script.h"

#include <map>
#include <string>
#include <vector>

namespace tavo {

struct CommandRow;

/// One call of a host command, its arguments sorted into flags with their values and the words left over.
/// What is asked for and was not given, or does not convert, ends the command: throws ScriptError.
class CommandCall {
public:
    CommandCall(const CommandRow& row, const std::vector<std::string>& arguments);

    std::string GetName() const;
    bool IsQuery() const { return Has("q"); }
    bool IsEdit() const { return Has("e"); }

    /// A flag goes by the first of its names in the table.
    bool Has(const std::string& flag) const { return mFlags.count(flag) != 0; }
    const std::string& Get(const std::string& flag, std::size_t index = 0) const;
    /// The values of every time that the flag was given, one after the other.
    std::vector<std::string> GetAll(const std::string& flag) const;
    /// All flags with their values.
    const std::map<std::string, std::vector<std::string>>& GetFlags() const { return mFlags; }

    const std::vector<std::string>& GetWords() const { return mWords; }
    const std::string& GetWord(std::size_t index) const;

private:
    void ReadFlag(const std::string& text, const std::vector<std::string>& arguments, std::size_t& next);

    const CommandRow& mRow;
    std::map<std::string, std::vector<std::string>> mFlags;
    std::vector<std::string> mWords;
};

/// A command of the host. Flags are written as "name|other name:values", parted by blanks; without ":values"
/// a flag stands alone. In a query no flag takes a value, save those written as "name:values:values in a
/// query". Every command with flags knows "q|query" and "e|edit". Without flags (a null pointer), all
/// arguments are words.
struct CommandRow {
    const char* name;
    const char* flags;
    Answer (*run)(const CommandCall& call);
};

using CommandTable = std::vector<CommandRow>;

/// The host's own commands, one table a topic.
const CommandTable& GetScriptCommands();
const CommandTable& GetSceneCommands();
const CommandTable& GetDeformerCommands();
const CommandTable& GetSolverCommands();
const CommandTable& GetWindowCommands();
const CommandTable& GetPluginCommands();

} // namespace tavo
