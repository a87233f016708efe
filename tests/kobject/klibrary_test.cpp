/*
 * Checks that shared libraries opened by name are loaded once and that failures come back as false
 * or null. One test uses a system library first, then a scratch directory that holds a single
 * unloadable file.
 */
#include "kobject/klibrary.h"

#include "tests/kbaselib/scratchdirectory.h"
#include "tests/kobject/libraryfixture.h"

using namespace ozaplugins_200602_KBaselib;

namespace {

TEST(KLibrary, LibrariesAreLoadedOnceAndReportFailure) {
    void* library = KDlOpen("libm.so.6");
    ASSERT_TRUE(library);
    EXPECT_EQ(KDlOpen("libm.so.6"), library);
    EXPECT_TRUE(Object_LibraryGetProcAddress("libm.so.6", "sin"));
    EXPECT_FALSE(Object_LibraryInit("libm.so.6", nullptr));
    EXPECT_TRUE(Object_LibraryFree("libm.so.6"));

    ScratchDirectory directory;
    EXPECT_TRUE(Object_LibrariesInit((directory / "none").c_str(), nullptr));
    // Plain text cannot be loaded as a library, so loading the directory fails, although the file
    // is still listed at index 0.
    directory.Write("broken.so.1", "no library");
    EXPECT_FALSE(Object_LibrariesInit(directory.GetPath().c_str(), nullptr));
    EXPECT_STREQ(Object_LibraryGet(directory.GetPath().c_str(), 0, nullptr), "broken.so.1");
    EXPECT_EQ(Object_LibraryGet(directory.GetPath().c_str(), 1, nullptr), nullptr);
}

} // namespace
