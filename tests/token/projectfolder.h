/*
 * Gives each test a folder on disk that goes away with it, and scoped changes whose destructors
 * restore the earlier state. These changes hold for the whole process, so scopes of the same kind
 * have to end in the reverse order of their making.
 */
#pragma once

#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <optional>
#include <string>
#include <sys/resource.h>

/// A test with an empty folder of its own.
class ProjectFolder : public testing::Test {
protected:
    ProjectFolder() {
        std::string name = testing::TempDir() + "oza-XXXXXX";
        // mkdtemp replaces the six X in place, so it needs the writable buffer of a string.
        mFolder = mkdtemp(name.data());
    }
    ~ProjectFolder() override { std::filesystem::remove_all(mFolder); }

    std::string GetPath(const std::string& name) const { return mFolder / name; }

    std::string ReadFile(const std::string& name) const {
        // A file that cannot be opened reads as an empty string.
        std::ifstream file(GetPath(name), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    void WriteFile(const std::string& name, const std::string& content) const {
        std::ofstream(GetPath(name), std::ios::binary) << content;
    }

    // Counts direct entries, folders among them, but not what those folders contain.
    long CountFiles() const {
        return std::distance(std::filesystem::directory_iterator(mFolder),
                             std::filesystem::directory_iterator());
    }

    std::filesystem::path mFolder;
};

/// While it lives, temporary files go into this folder.
class TemporaryFolder {
public:
    explicit TemporaryFolder(const std::string& path) {
        if (const char* before = std::getenv("TMPDIR"))
            mBefore = before;
        std::filesystem::create_directories(path);
        setenv("TMPDIR", path.c_str(), 1);
    }
    ~TemporaryFolder() { mBefore ? setenv("TMPDIR", mBefore->c_str(), 1) : unsetenv("TMPDIR"); }
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;

private:
    std::optional<std::string> mBefore;
};

/// Stands for a full disk: while it lives, no file grows beyond this size.
class FullDisk {
public:
    explicit FullDisk(rlim_t size) {
        getrlimit(RLIMIT_FSIZE, &mOldLimit);
        // Only the soft limit drops: an unprivileged process could not raise a lowered hard limit
        // again.
        const rlimit limit{size, mOldLimit.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
        // By default SIGXFSZ ends the process; ignored, it lets the write fail with an error
        // instead.
        mOldHandler = std::signal(SIGXFSZ, SIG_IGN);
    }
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &mOldLimit);
        std::signal(SIGXFSZ, mOldHandler);
    }

private:
    rlimit mOldLimit;
    void (*mOldHandler)(int);
};
