/*
 * Gives a test a directory with a unique name under the temporary directory, with helpers to build
 * paths in it and to write and read whole files byte for byte.
 */
#pragma once

#include "kbaselib/kdir.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <string>

/// A directory of its own for one test, removed with all that it holds.
class ScratchDirectory {
public:
    ScratchDirectory() : mPath(testing::TempDir() + "/scratchXXXXXX") {
        // mkdtemp fills in the six X of the path in place. A constructor cannot use ASSERT, so a
        // failure is only recorded.
        if (!mkdtemp(mPath.data()))
            ADD_FAILURE() << "no scratch directory";
    }
    ~ScratchDirectory() { ozaplugins_200602_KBaselib::KDirectoryRemove(mPath.c_str(), true); }

    std::string operator/(const std::string& name) const { return mPath + "/" + name; }
    const std::string& GetPath() const { return mPath; }

    void Write(const std::string& name, const std::string& text) const {
        std::ofstream(*this / name, std::ios::binary) << text;
    }
    std::string Read(const std::string& name) const {
        std::ifstream file(*this / name, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

private:
    std::string mPath;
};
