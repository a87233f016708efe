/*
 * Checks that a code library can register with the running plugin: the test finds the plugin's
 * exported functions by symbol, has one of them load a library and sees the library's group
 * appear.
 */
#include "tests/plugin/loadedplugin.h"

#include <dlfcn.h>

namespace {

TEST_F(LoadedPlugin, LibrariesThatItLoadsCanCallIt) {
    // RTLD_NOLOAD gives a handle just when the plugin is loaded already, and adds a reference that
    // dlclose gives back.
    void* plugin = dlopen((directory / "ozatavo.so").c_str(), RTLD_LAZY | RTLD_NOLOAD);
    ASSERT_TRUE(plugin);
    const auto find = [plugin]<typename Function>(Function*& function, const char* name) {
        function = reinterpret_cast<Function*>(dlsym(plugin, name));
        return function != nullptr;
    };
    bool (*init)(const char* path, void* error);
    bool (*release)(const char* path);
    int (*getGroupIndex)(const char* group);
    // dlsym checks no types, so the pointers declared above must agree with the signatures in
    // these mangled names.
    ASSERT_TRUE(find(init, "_ZN26ozaplugins_200602_KBaselib18Object_LibraryInitEPKcPNS_6IErrorE"));
    ASSERT_TRUE(find(release, "_ZN26ozaplugins_200602_KBaselib18Object_LibraryFreeEPKc"));
    ASSERT_TRUE(find(getGroupIndex, "_ZN26ozaplugins_200602_KBaselib20Object_GetGroupIndexEPKc"));

    bool (*isModified)();
    EXPECT_TRUE(find(isModified, "_ZN26ozaplugins_200602_KBaselib25Object_GetProjectModifiedEv"));

    EXPECT_EQ(getGroupIndex("Library/Kinds"), -1);
    // Before this call the group is unknown, which is -1; afterwards it has index 1.
    EXPECT_TRUE(init(CODELIBRARY_FILE, nullptr));
    EXPECT_EQ(getGroupIndex("Library/Kinds"), 1);
    EXPECT_TRUE(release(CODELIBRARY_FILE));
    dlclose(plugin);
}

} // namespace
