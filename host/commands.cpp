/*
 * Sorts the arguments of a command into flags and words, guided by the flag text in its table row,
 * and holds the table of script commands. The constructor walks the arguments once; ReadFlag()
 * moves the same index on past the values it takes. Flags count from the moment they are read, so
 * -q changes how many values the flags after it take, not those before.
 */
#include "host/commands.h"

#include <algorithm>
#include <cctype>
#include <string_view>

namespace tavo {

namespace {

struct Flag {
    std::string name;
    int values;
};

// The parts point into the text, which has to outlive them. There is at least one part, even for
// empty text, so callers may read parts[0] unchecked.
std::vector<std::string_view> Split(std::string_view text, char separator) {
    std::vector<std::string_view> parts;
    for (std::size_t end; (end = text.find(separator)) != text.npos; text.remove_prefix(end + 1))
        parts.push_back(text.substr(0, end));
    parts.push_back(text);
    return parts;
}

/// The flag of that name in a command's list; throws ScriptError when there is none.
Flag FindFlag(const CommandRow& row, const std::string& name, bool query) {
    const std::string flags = std::string("q|query e|edit ") + row.flags;
    for (std::string_view entry : Split(flags, ' ')) {
        const auto parts = Split(entry, ':');
        const auto names = Split(parts[0], '|');
        if (std::find(names.begin(), names.end(), name) == names.end())
            continue;
        // An entry splits into names, values and values in a query: "tv:2" takes two values, but
        // none in a query, because its third part is missing.
        const std::size_t count = query ? 2 : 1;
        return {std::string(names[0]), parts.size() > count ? ReadInteger(std::string(parts[count])) : 0};
    }
    throw ScriptError(std::string(row.name) + ": no such flag: -" + name);
}

// The letter after the minus keeps numbers such as -5 among the words. The cast is needed because
// isalpha() is undefined for negative characters.
bool IsFlag(const std::string& text) {
    return text.size() > 1 && text[0] == '-' && std::isalpha(static_cast<unsigned char>(text[1]));
}

} // namespace

CommandCall::CommandCall(const CommandRow& row, const std::vector<std::string>& arguments) : mRow(row) {
    for (std::size_t next = 0; next < arguments.size();) {
        const std::string& text = arguments[next++];
        if (row.flags && IsFlag(text))
            ReadFlag(text.substr(1), arguments, next);
        else
            mWords.push_back(text);
    }
}

void CommandCall::ReadFlag(const std::string& text, const std::vector<std::string>& arguments,
                           std::size_t& next) {
    const Flag flag = FindFlag(mRow, text, IsQuery());
    // Creates the entry even for a flag without values, which is what Has() looks for. A repeated
    // flag appends to the same list.
    auto& values = mFlags[flag.name];
    for (int value = 0; value < flag.values; ++value) {
        if (next == arguments.size())
            throw ScriptError(GetName() + ": too few values for -" + text);
        // Taken as it stands, even when it looks like a flag itself.
        values.push_back(arguments[next++]);
    }
}

std::string CommandCall::GetName() const { return mRow.name; }

const std::string& CommandCall::Get(const std::string& flag, std::size_t index) const {
    const auto values = mFlags.find(flag);
    if (values == mFlags.end() || index >= values->second.size())
        throw ScriptError(GetName() + ": -" + flag + " is missing");
    return values->second[index];
}

std::vector<std::string> CommandCall::GetAll(const std::string& flag) const {
    const auto values = mFlags.find(flag);
    return values == mFlags.end() ? std::vector<std::string>() : values->second;
}

const std::string& CommandCall::GetWord(std::size_t index) const {
    if (index >= mWords.size())
        throw ScriptError(GetName() + ": too few arguments");
    return mWords[index];
}

const CommandTable& GetScriptCommands() {
    static const CommandTable table = {
        {"exists", nullptr,
         [](const CommandCall& call) {
             return Answer{Script::Get().HasCommand(call.GetWord(0)) ? "1" : "0"};
         }},
        {"commandEcho", "st:1", [](const CommandCall&) { return Answer(); }},
    };
    return table;
}

} // namespace tavo
