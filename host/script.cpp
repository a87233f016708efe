#include "host/script.h"

#include "host/commands.h"
#include "host/record.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <optional>
#include <utility>

namespace tavo {

/// Reads one text and runs its statements as it meets them.
class ScriptReader {
public:
    ScriptReader(Script& script, const std::string& text) : mScript(script), mText(text) {}

    Answer RunStatements() {
        Answer answer;
        while (!AtEnd())
            answer = RunStatement().value_or(answer);
        return answer;
    }

private:
    /// Nothing for an empty statement, which leaves the answer of the one before it.
    std::optional<Answer> RunStatement() {
        const std::string variable = ReadAssignedName();
        std::vector<std::string> words = ReadWords();

        if (!variable.empty())
            return mScript.mVariables[variable] = std::move(words);
        if (words.empty())
            return std::nullopt;

        const std::string name = words.front();
        words.erase(words.begin());
        const auto command = mScript.mCommands.find(name);
        if (command == mScript.mCommands.end())
            throw ScriptError("unknown command: " + name);
        if (IsToFail(name))
            throw ScriptError(name + " fails, as a test asked");

        // A copy, since a command may remove itself when it unloads its plug-in.
        const Script::Command run = command->second;
        return run(words);
    }

    /// The name in front of "=", or nothing when the statement is no assignment.
    std::string ReadAssignedName() {
        SkipBlanks();
        const std::size_t start = mPosition;
        if (Take('$')) {
            const std::string name = ReadName();
            SkipBlanks();
            if (Take('='))
                return name;
        }
        mPosition = start;
        return {};
    }

    std::vector<std::string> ReadWords() {
        std::vector<std::string> words;
        for (SkipBlanks(); !AtEnd() && !Take(';'); SkipBlanks()) {
            if (Take('"'))
                words.push_back(ReadQuoted());
            else if (Take('`'))
                Append(words, ScriptReader(mScript, ReadUpToBackquote()).RunStatements());
            else if (Take('$'))
                Append(words, GetVariable(ReadName()));
            else
                words.push_back(ReadBare());
        }
        return words;
    }

    std::string ReadQuoted() {
        std::string word;
        while (!Take('"')) {
            const bool escaped = Take('\\');
            if (AtEnd())
                throw ScriptError("a quoted text has no end: " + word);
            const char character = mText[mPosition++];
            word += escaped && character == 'n' ? '\n' : character;
        }
        return word;
    }

    /// The statements between two back quotes; a back quote in a quoted text belongs to that text.
    std::string ReadUpToBackquote() {
        const std::size_t start = mPosition;
        while (!Take('`')) {
            if (AtEnd())
                throw ScriptError("a back quote has no partner");
            if (Take('"'))
                ReadQuoted();
            else
                ++mPosition;
        }
        return mText.substr(start, mPosition - start - 1);
    }

    std::string ReadBare() {
        const std::size_t start = mPosition;
        mPosition = std::min(mText.find_first_of(" \t\r\n;\"`", mPosition), mText.size());
        return mText.substr(start, mPosition - start);
    }

    std::string ReadName() {
        const std::size_t start = mPosition;
        while (!AtEnd() &&
               (std::isalnum(static_cast<unsigned char>(mText[mPosition])) || mText[mPosition] == '_'))
            ++mPosition;
        return mText.substr(start, mPosition - start);
    }

    const Answer& GetVariable(const std::string& name) const {
        const auto variable = mScript.mVariables.find(name);
        if (variable == mScript.mVariables.end())
            throw ScriptError("no such variable: $" + name);
        return variable->second;
    }

    static void Append(std::vector<std::string>& words, const Answer& more) {
        words.insert(words.end(), more.begin(), more.end());
    }

    bool AtEnd() const { return mPosition >= mText.size(); }

    bool Take(char character) {
        if (AtEnd() || mText[mPosition] != character)
            return false;
        ++mPosition;
        return true;
    }

    void SkipBlanks() { mPosition = std::min(mText.find_first_not_of(" \t\r\n", mPosition), mText.size()); }

    Script& mScript;
    const std::string mText;
    std::size_t mPosition = 0;
};

Script& Script::Get() {
    static Script script;
    return script;
}

Script::Script() {
    for (const auto* table : {&GetScriptCommands(), &GetWindowCommands(), &GetPluginCommands(),
                              &GetSceneCommands(), &GetDeformerCommands(), &GetSolverCommands()})
        for (const CommandRow& row : *table)
            mCommands[row.name] = [row](const std::vector<std::string>& arguments) {
                try {
                    return row.run(CommandCall(row, arguments));
                } catch (const std::logic_error& error) {
                    // A node of the wrong type, or a list that is too short.
                    throw ScriptError(std::string(row.name) + ": " + error.what());
                }
            };
}

Answer Script::Run(const std::string& statements) {
    mHistory.push_back(statements);
    return ScriptReader(*this, statements).RunStatements();
}

bool Script::AddCommand(const std::string& name, Command command) {
    return mCommands.emplace(name, std::move(command)).second;
}

std::vector<std::string> Script::GetCommandNames() const {
    std::vector<std::string> names;
    for (const auto& command : mCommands)
        names.push_back(command.first);
    return names;
}

std::string NumberText(double number) {
    char text[32];
    return std::string(text, std::to_chars(text, text + sizeof text, number).ptr);
}

std::string QuoteText(const std::string& text) {
    std::string quoted = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\' || c == '\n')
            quoted += '\\';
        quoted += c == '\n' ? 'n' : c;
    }
    return quoted + '"';
}

template <typename T> static T ReadWhole(const std::string& text, const char* kind) {
    T value{};
    const char* end = text.data() + text.size();
    const auto result = std::from_chars(text.data(), end, value);
    if (result.ec != std::errc() || result.ptr != end)
        throw ScriptError("not " + std::string(kind) + ": \"" + text + "\"");
    return value;
}

double ReadNumber(const std::string& text) { return ReadWhole<double>(text, "a number"); }

int ReadInteger(const std::string& text) { return ReadWhole<int>(text, "an integer"); }

bool ReadBool(const std::string& text) {
    if (text == "true" || text == "1")
        return true;
    if (text == "false" || text == "0")
        return false;
    throw ScriptError("neither true nor false: \"" + text + "\"");
}

} // namespace tavo
