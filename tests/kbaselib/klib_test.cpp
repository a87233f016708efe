/*
 * Checks process-wide state reached through free functions: the project path, application flags,
 * the lock count, the computer name and the clock. Tests that change a setting put it back at
 * their end.
 */
#include "kbaselib/klib.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

using namespace ozaplugins_200602_KBaselib;

TEST(KLib, CutsTheProjectPathToItsBuffer) {
    EXPECT_STREQ(KLib_GetProjectFilePath(), "");
    KLib_SetProjectFilePath(("/a/../" + std::string(2000, 'p')).c_str());
    // "/a/.." collapses to nothing, leaving "/" and 2000 letters. The cut keeps 1023 characters,
    // which with the final zero make 1024 bytes.
    EXPECT_EQ(KLib_GetProjectFilePath(), "/" + std::string(1022, 'p'));
    KLib_SetProjectFilePath("");
}

TEST(KLib, ClearsTheSceneForNewOnesAndAtTheEnd) {
    EXPECT_FALSE(KLib_GetApplicationClearModel());
    KLib_SetApplicationNew(true);
    EXPECT_TRUE(KLib_GetApplicationClearModel());
    KLib_SetApplicationNew(false);
    KLib_SetApplicationQuit(true);
    EXPECT_TRUE(KLib_GetApplicationClearModel());
    KLib_SetApplicationQuit(false);
}

TEST(KLib, CountsApplicationLocks) {
    // An unlock without a lock must not count below zero: from -1, two locks and one unlock would
    // give 0 and fail the next check.
    KLib_SetApplicationLock(false);
    KLib_SetApplicationLock(true);
    KLib_SetApplicationLock(true);
    KLib_SetApplicationLock(false);
    EXPECT_TRUE(KLib_GetApplicationLock());
    KLib_SetApplicationLock(false);
    EXPECT_FALSE(KLib_GetApplicationLock());
}

TEST(KLib, WritesAComputerNameThatFits) {
    char text[256] = "";
    EXPECT_TRUE(KLib_GetComputerName(text, sizeof(text)));
    const int length = std::strlen(text);
    EXPECT_GT(length, 0);
    EXPECT_TRUE(KLib_GetComputerName(text, length + 1));
    // The size includes the final zero. On failure "?" needs two bytes, so a one-byte buffer gets
    // an empty text.
    EXPECT_FALSE(KLib_GetComputerName(text, length));
    EXPECT_STREQ(text, length > 1 ? "?" : "");
}

TEST(KLib, TellsTheLocalTime) {
    kLocalTime time;
    KLib_GetCurrentLocalTime(time);
    EXPECT_GE(time.mYear, 2024);
    EXPECT_GE(time.mMonth, 1);
    EXPECT_LE(time.mMonth, 12);
    EXPECT_GE(time.mDay, 1);
}
