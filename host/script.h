#pragma once

#include <functional>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

namespace tavo {

/// What a command answers: one text per item, none when it has no answer. Numbers are written so that they
/// read back exactly (NumberText).
using Answer = std::vector<std::string>;

/// Why a statement failed. The code is that of an MStatus.
class ScriptError : public std::runtime_error {
public:
    explicit ScriptError(const std::string& text, int code = 1) : std::runtime_error(text), mCode(code) {}
    int GetCode() const { return mCode; }

private:
    int mCode;
};

/// The host's script language, its commands and its variables. There is one, Script::Get().
///
///     window -t "Settings" SETTINGS; $choice = `radioCollection`; select -r $choice
///
/// - ";" parts statements; the first word names the command, the others are its arguments.
/// - "..." is one word, and its closing quote ends it. Inside, \n is a line break and a backslash before any
///   other character stands for that character.
/// - `...` stands for the answer of the statements inside, one word per item.
/// - $name stands for a variable's words; $name = word ... sets it. Variables last as long as the host.
class Script {
public:
    using Command = std::function<Answer(const std::vector<std::string>& arguments)>;

    static Script& Get();

    /// The answer of the last statement. The first statement that fails ends the run: throws ScriptError.
    Answer Run(const std::string& statements);

    /// Every text that was run, in order, those run from inside a command included.
    const std::vector<std::string>& GetHistory() const { return mHistory; }
    void ClearHistory() { mHistory.clear(); }

    /// False when the name is taken.
    bool AddCommand(const std::string& name, Command command);
    void RemoveCommand(const std::string& name) { mCommands.erase(name); }
    bool HasCommand(const std::string& name) const { return mCommands.count(name) != 0; }
    std::vector<std::string> GetCommandNames() const;

private:
    Script();

    std::map<std::string, Command> mCommands;
    std::map<std::string, Answer> mVariables;
    std::vector<std::string> mHistory;

    friend class ScriptReader;
};

/// The shortest text that reads back as the same number, whatever the locale.
std::string NumberText(double number);
/// The text as a quoted word of a script.
std::string QuoteText(const std::string& text);
/// Throw ScriptError when the text is no such value. True and false are also 1 and 0.
double ReadNumber(const std::string& text);
int ReadInteger(const std::string& text);
bool ReadBool(const std::string& text);

} // namespace tavo
