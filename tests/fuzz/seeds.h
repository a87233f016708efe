#pragma once

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <set>
#include <string>
#include <vector>

// What the fuzzers of whole files share.

/// A folder in memory, where files are fast. It lives as long as the program, and all that the SDK writes
/// lands in it.
inline const std::string& GetFolder() {
    static const struct Folder {
        Folder() {
            if (!mkdtemp(Path.data()) || setenv("TMPDIR", Path.c_str(), true) != 0)
                std::abort();
        }
        ~Folder() { std::filesystem::remove_all(Path); }

        std::string Path = "/dev/shm/ozafuzzXXXXXX";
    } folder;
    return folder.Path;
}

[[noreturn]] inline void Fail(const std::string& what) {
    std::cerr << "ERROR: " << what << std::endl;
    std::abort();
}

inline void EmptyFolder() {
    for (const auto& entry : std::filesystem::directory_iterator(GetFolder()))
        std::filesystem::remove_all(entry);
}

/// Has seeds written into the first corpus folder of the command line, and adds their words to its options,
/// as a dictionary. The arguments are those of LLVMFuzzerInitialize.
inline void AddSeeds(int* argumentCount, char*** arguments,
                     std::set<std::string> (*writeSeeds)(const std::string& folder)) {
    static std::vector<char*> extended(*arguments, *arguments + *argumentCount);
    static std::string option = "-dict=";
    const auto isOption = [](const char* argument) { return *argument == '-'; };
    const auto folder = std::find_if_not(extended.begin() + 1, extended.end(), isOption);
    // Workers get the options of the process that started them.
    const bool isWorker = std::any_of(extended.begin(), extended.end(), [](const std::string& argument) {
        return argument.starts_with(option);
    });
    if (isWorker || folder == extended.end() || !std::filesystem::is_directory(*folder))
        return;

    option += std::string(*folder) + ".words";
    std::ofstream dictionary(option.substr(option.find('=') + 1));
    for (const std::string& word : writeSeeds(*folder))
        dictionary << '"' << word << "\"\n";
    extended.push_back(option.data());
    *argumentCount = static_cast<int>(extended.size());
    extended.push_back(nullptr);
    *arguments = extended.data();
}
