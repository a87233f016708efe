#include "host/plugins.h"
#include "host/script.h"

#include <algorithm>
#include <fstream>
#include <iostream>
#include <iterator>
#include <string_view>

namespace {

constexpr const char* kUsage = R"(usage: tavo [-p PLUGIN]... [-f FILE | STATEMENTS]...
Loads plug-ins and runs script statements, in the order given, and prints what they answer, one item a line.
  -p PLUGIN   loads a plug-in: a shared library
  -f FILE     runs the statements in a file
Ends with status 0, 1 after the first statement or plug-in that fails, or 2 for a wrong call.
)";

/// The answer to a wrong call.
int ShowUsage() {
    std::cerr << kUsage << "Commands, to which plug-ins add theirs:";
    constexpr std::size_t kLineLength = 100;
    std::size_t length = kLineLength;
    for (const std::string& name : tavo::Script::Get().GetCommandNames()) {
        const bool fits = length + 1 + name.size() <= kLineLength;
        length = fits ? length + 1 + name.size() : 2 + name.size();
        std::cerr << (fits ? " " : "\n  ") << name;
    }
    std::cerr << std::endl;
    return 2;
}

std::string ReadFile(const std::string& name) {
    std::ifstream file(name, std::ios::binary);
    if (!file)
        throw tavo::ScriptError("can't read " + name);
    return {std::istreambuf_iterator<char>(file), {}};
}

void Run(const std::string& statements) {
    for (const std::string& item : tavo::Script::Get().Run(statements))
        std::cout << item << std::endl;
}

/// False after printing why it failed.
template <typename Step> bool Try(Step step) {
    try {
        step();
        return true;
    } catch (const tavo::ScriptError& error) {
        std::cerr << "tavo: " << error.what() << std::endl;
        return false;
    }
}

} // namespace

int main(int argumentCount, char** arguments) {
    const std::vector<std::string> words(arguments + 1, arguments + argumentCount);
    const auto isOption = [](const std::string& word) { return !word.empty() && word[0] == '-'; };

    // Look at the whole call before doing anything.
    for (std::size_t index = 0; index < words.size(); ++index)
        if (isOption(words[index]) &&
            ((words[index] != "-p" && words[index] != "-f") || ++index == words.size()))
            return ShowUsage();
    if (words.empty())
        return ShowUsage();

    bool isOK = Try([&] {
        for (std::size_t index = 0; index < words.size(); ++index)
            if (!isOption(words[index]))
                Run(words[index]);
            else if (words[index] == "-p")
                tavo::Plugins::Get().Load(words[++index]);
            else
                Run(ReadFile(words[++index]));
    });

    // The last loaded goes first, since it may build on the others.
    auto plugins = tavo::Plugins::Get().GetNames();
    std::reverse(plugins.begin(), plugins.end());
    for (const std::string& name : plugins)
        isOK = Try([&] { tavo::Plugins::Get().Unload(name); }) && isOK;
    return isOK ? 0 : 1;
}
