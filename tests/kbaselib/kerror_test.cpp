/*
 * KError keeps an id and a text: setting an id alone takes the text from the table, while a text
 * passed along replaces it, and -1 stands for no id.
 */
#include "kbaselib/kerror.h"

#include <gtest/gtest.h>

#include <string>

using namespace ozaplugins_200602_KBaselib;

namespace {

const char* const sErrorTable[] = {"File not opened", "Unknown"};

TEST(KErrorTest, HoldsTheLastErrorUntilItIsCleared) {
    KError error(sErrorTable, 2);
    const auto expect = [&error](int id, const char* text) {
        EXPECT_EQ(error.GetLastErrorID(), id);
        EXPECT_STREQ(error.GetLastErrorString(), text);
    };
    expect(-1, "");

    error.SetLastErrorString("only a text");
    expect(-1, "only a text");

    error.SetLastErrorID(1);
    expect(1, "Unknown");
    error.SetLastError(0, "Unable to open file a.oza");
    expect(0, "Unable to open file a.oza");

    // An id that the table does not know is an error all the same.
    error.SetLastErrorID(2);
    expect(2, "");
    // A null text gives an empty string, not the table's "File not opened".
    error.SetLastError(0, nullptr);
    expect(0, "");

    error.ClearLastError();
    expect(-1, "");
}

} // namespace
