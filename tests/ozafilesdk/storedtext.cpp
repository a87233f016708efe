/*
 * Compares a text with a stored file line by line, so that a failure names the first line that
 * differs.
 */
#include "tests/ozafilesdk/storedtext.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <sstream>

void ExpectStored(const std::string& text, const char* path) {
    // The stream is a temporary, so the file is closed before it is opened for reading.
    if (std::getenv("RENEW_STORED_FILES"))
        std::ofstream(path, std::ios::binary) << text;
    std::ifstream stored(path, std::ios::binary);
    EXPECT_TRUE(stored) << path;
    std::istringstream written(text);
    // Goes on until both have ended. The shorter one gives empty lines meanwhile, so additional
    // lines with content are noticed on either side.
    for (int number = 1; stored || written; ++number) {
        std::string storedLine, line;
        std::getline(stored, storedLine);
        std::getline(written, line);
        ASSERT_EQ(line, storedLine) << "This is line " << number << " of " << path
                                    << ". If the change is meant, run the test with RENEW_STORED_FILES=1 and "
                                       "review what became of that file.";
    }
}
