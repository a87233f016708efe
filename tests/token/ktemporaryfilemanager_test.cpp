/*
 * Runs the manager against real files and checks that a new scene deletes the entered files, and a
 * folder left empty by that, only once the keep override is off.
 */
#include "token/ktemporaryfilemanager.h"

#include "projectfolder.h"
#include "token/kozaobjectmanager.h"

using namespace ozaplugins_200602_KOzaObject;

namespace {

using TemporaryFiles = ProjectFolder;

TEST_F(TemporaryFiles, GoWithTheirFoldersWhenANewSceneBegins) {
    for (const char* folder : {"one", "two", "three"})
        std::filesystem::create_directory(GetPath(folder));
    // "two/other" is not entered in the manager, so folder "two" does not become empty and has to
    // stay.
    for (const char* name : {"one/a", "one/b", "two/a", "two/other", "three/kept"})
        WriteFile(name, "content");

    KTemporaryFileManager manager;
    const auto addFiles = [&] {
        for (const char* name : {"one/a", "one/b", "two/a"})
            manager.AddFile(GetPath(name).c_str(), true);
        manager.AddFile(GetPath("three/kept").c_str(), false);
        // Entered as false first: the second entry with true must not turn it into a file to
        // delete.
        manager.AddFile(GetPath("three/kept").c_str(), true);
    };

    // Unless told otherwise, the manager only forgets its files.
    addFiles();
    manager.CleanAllFile();
    manager.SetKeepAllFileOverride(false);
    KOzaObject_GenerateEvent(nullptr, kOzaObjectFileNew);
    EXPECT_TRUE(std::filesystem::exists(GetPath("one/a")));

    addFiles();
    // This event must leave the entries alone, because the next one still has to delete them.
    KOzaObject_GenerateEvent(nullptr, kOzaObjectPasswordMismatch);
    EXPECT_TRUE(std::filesystem::exists(GetPath("one/a")));
    KOzaObject_GenerateEvent(nullptr, kOzaObjectFileNew);
    EXPECT_FALSE(std::filesystem::exists(GetPath("one")));
    EXPECT_FALSE(std::filesystem::exists(GetPath("two/a")));
    EXPECT_TRUE(std::filesystem::exists(GetPath("two/other")));
    EXPECT_TRUE(std::filesystem::exists(GetPath("three/kept")));
}

} // namespace
