#pragma once

#include "host/plugins.h"
#include "host/record.h"
#include "host/scene.h"
#include "host/script.h"
#include "host/windows.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <unistd.h>

/// The plug-in in a directory of its own, loaded into the host as its users load it.
class LoadedPlugin : public testing::Test {
protected:
    using Settings = std::map<std::string, std::string>;

    LoadedPlugin() {
        std::filesystem::create_directories(directory);
        std::filesystem::create_symlink(OZATAVO_FILE, directory / "ozatavo.so");
        // Loading and unloading once leaves a settings file with the defaults.
        Load();
        Unload();
        Load();
    }

    ~LoadedPlugin() override {
        tavo::ClearFailures();
        if (!tavo::Plugins::Get().GetNames().empty())
            Unload();
        tavo::Windows::Get().Clear();
        tavo::GetScene().Clear();
        std::filesystem::remove_all(directory);
    }

    void Load() { tavo::Plugins::Get().Load(directory / "ozatavo.so"); }
    void Unload() { tavo::Plugins::Get().Unload("ozatavo"); }

    static tavo::Answer Run(const std::string& statements) { return tavo::Script::Get().Run(statements); }

    /// The settings file, which holds nothing but one section.
    Settings ReadSettings() const {
        Settings settings;
        std::ifstream file(settingsFile);
        std::string line;
        EXPECT_TRUE(std::getline(file, line) && line == "[Tavo70]") << line;
        while (std::getline(file, line)) {
            const std::size_t sign = line.find('=');
            if (sign != std::string::npos)
                settings[line.substr(0, line.find(' '))] = line.substr(line.find_first_not_of(' ', sign + 1));
            else
                EXPECT_EQ(line, "");
        }
        return settings;
    }

    const std::filesystem::path directory =
        std::filesystem::temp_directory_path() / ("ozatavo_test" + std::to_string(getpid()));
    const std::filesystem::path settingsFile = directory / "ozaplugins2006.02registry.txt";
};
