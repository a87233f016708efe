/*
 * Runs the path functions over tables of inputs and expected texts that mix slashes, backslashes,
 * drive letters and host names. Results are KString objects, and an invalid one still reads as "",
 * so IsOK is what tells a failure from an empty answer. The functions are also checked against
 * each other: a relative path joined to the folder of its scene must give back the file it was
 * made from. A failing row prints its input, so a new case needs no more than a new row.
 */
#include "kbaselib/kpath.h"

#include <gtest/gtest.h>

#include <string>

using namespace ozaplugins_200602_KBaselib;

TEST(KPath, TakesPathsApart) {
    const struct {
        const char *path, *name, *stem, *extension, *directory, *drive;
    } cases[] = {
        {"/a/b.c/d.tar.gz", "d.tar.gz", "d.tar", "gz", "/a/b.c", ""},
        {"/a.b/c", "c", "c", "", "/a.b", ""},
        {"c:\\dir\\f.x", "f.x", "f", "x", "c:\\dir", "C:"},
        {"/a/b\\f.x", "f.x", "f", "x", "/a", ""},
        {"f.x", "f.x", "f", "x", "f.x", ""},
        {"//host/share/dir/f", "f", "f", "", "//host/share/dir", "//HOST/SHARE"},
        {"/take:1/f", "f", "f", "", "/take:1", ""},
        {"", "", "", "", "", ""},
    };

    // All five answers of a row come from the same path, so they can be compared. For "/a/b\\f.x"
    // the name starts behind the backslash while the directory ends at the last slash, "/a", so
    // joining the two does not give the path back. Drives come out in upper case, and a colon
    // deeper in the path, as in "/take:1/f", makes no drive.
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.path);
        EXPECT_STREQ(ExtractFileName(expected.path, true), expected.name);
        EXPECT_STREQ(ExtractFileName(expected.path, false), expected.stem);
        EXPECT_STREQ(ExtractFileExtension(expected.path), expected.extension);
        EXPECT_STREQ(ExtractDirectory(expected.path), expected.directory);
        EXPECT_STREQ(ExtractDrive(expected.path), expected.drive);
    }
    // A bare name shows how the two functions differ: ExtractDirectory returns "f.x" itself, this
    // one an empty text.
    EXPECT_STREQ(ExtractDirectoryFromFilePath("f.x"), "");
    EXPECT_STREQ(ExtractDirectoryFromFilePath("/a/f.x"), "/a");

    // The index counts folders from the root, so 0 is "a", 3 is the file name and 4 is past the
    // end and invalid. -1 asks for the whole directory. With a host path the host and share are
    // not counted, so 0 is "dir".
    EXPECT_STREQ(ExtractParentDirectory("/a/b/c/f.txt", 0), "a");
    EXPECT_STREQ(ExtractParentDirectory("/a/b/c/f.txt", 3), "f.txt");
    EXPECT_FALSE(ExtractParentDirectory("/a/b/c/f.txt", 4).IsOK());
    EXPECT_STREQ(ExtractParentDirectory("/a/b/c/f.txt", -1), "/a/b/c");
    EXPECT_STREQ(ExtractParentDirectory("\\\\host\\share\\dir\\f", 0), "dir");

    EXPECT_TRUE(IsPathHidden("/x/.profile"));
    EXPECT_FALSE(IsPathHidden("/x/a.b"));
}

TEST(KPath, ChangesAndTestsExtensions) {
    // The dot in "/a.b" belongs to a folder, so the new extension is appended. In the next line
    // just the last one, ".e", is exchanged.
    EXPECT_STREQ(ChangeFileExtension("/a.b/c", ".oza"), "/a.b/c.oza");
    EXPECT_STREQ(ChangeFileExtension("/a.b/c.d.e", ".oza"), "/a.b/c.d.oza");
    EXPECT_TRUE(TestKVFileExtension("/a/scene.OZA"));
    EXPECT_FALSE(TestKVFileExtension("/a.oza/scene"));
    // An empty extension matches a file that has none, whatever its folder is called.
    EXPECT_TRUE(TestFileExtension("/a.oza/scene", ""));
}

TEST(KPath, CleansPathsOfAnyLength) {
    const struct {
        const char *path, *cleaned;
    } cases[] = {
        {"a/./b/../c", "a/c"}, {"../a/../../b", "../../b"}, {"/x/../../y", ""}, {"/", "/"},
        {"//a//b//", "/a/b"},  {"a\\b\\c", "a/b/c"},        {"/a/..", "/"},
    };
    // A relative path may keep leading ".." parts, but one that climbs above its root, such as
    // "/x/../../y", comes out as "".
    for (const auto& expected : cases)
        EXPECT_STREQ(KCleanPath(expected.path), expected.cleaned) << expected.path;
    // Nothing is left of this path, which counts as a failure and not as the current folder.
    EXPECT_FALSE(KCleanPath("a/..").IsOK());

    // 5000 characters are more than a path buffer of common fixed size would hold, so a cut name
    // would show here.
    const std::string longName(5000, 'n');
    EXPECT_EQ(MakeFullPath("/x", ("./" + longName + ".tif").c_str()), ("/x/" + longName + ".tif").c_str());
    EXPECT_EQ(ExtractFileName(("/x/" + longName + ".tif").c_str(), false), longName.c_str());
}

TEST(KPath, JoinsPaths) {
    EXPECT_STREQ(MakeFullPath("/x/", "y"), "/x/y");
    // A second path that is already absolute wins over the base.
    EXPECT_STREQ(MakeFullPath("/x", "/y"), "/y");
    EXPECT_STREQ(MakeFullPath("/x", "../y"), "/y");
    EXPECT_STREQ(MakeFullPath("", "y"), "y");

    // Where a scene of another system had its textures.
    EXPECT_STREQ(MakeFullPath("/x", "C:\\tex\\y"), "C:\\tex\\y");
    EXPECT_STREQ(MakeFullPath("/x", "\\\\host\\y"), "\\\\host\\y");
    // The two leading backslashes mark a host and must survive cleaning, while later separators
    // become slashes.
    EXPECT_STREQ(KCleanPath("\\\\host\\a\\..\\y"), "\\\\host/y");
    EXPECT_STREQ(KCleanPath("C:\\tex\\..\\..\\y"), "");
    // A relative path is completed with the current directory, after "y/.." has cancelled out.
    EXPECT_EQ(KFullPath("y/../z"), KString(KGetCurrentDirectory()) + "/z");
}

TEST(KPath, RelatesPaths) {
    const struct {
        const char *reference, *target, *relative;
    } cases[] = {
        {"/data/scenes/a.oza", "/data/maps/wood.tif", "../maps/wood.tif"},
        {"/data/a.oza", "/data/maps/wood.tif", "maps/wood.tif"},
        {"/data/a.oza", "/data/wood.tif", "wood.tif"},
        {"/data/old/../scenes/a.oza", "/data/maps/wood.tif", "../maps/wood.tif"},
        {"/data/Maps/a.oza", "/data/maps/wood.tif", "../maps/wood.tif"},
        {"/data/x:1/a.oza", "/data/x:2/wood.tif", "../x:2/wood.tif"},
        {"c:/data/a.oza", "d:/data/wood.tif", "d:/data/wood.tif"},
        {"c:/data/a.oza", "c:/maps/wood.tif", "../maps/wood.tif"},
        {"scenes/a.oza", "maps/wood.tif", "../maps/wood.tif"},
        {"/data/a.oza", "", ""},
        {"/data/a.oza", "/../x/f.tif", "../x/f.tif"},
        {"c:/data/a.oza", "C:\\data\\f.tif", "f.tif"},
        {"/data/a.oza", "C:\\tex\\f.tif", "C:/tex/f.tif"},
    };
    // The reference is a file, so its last part does not count as a folder. From
    // "/data/scenes/a.oza" to "/data/maps/wood.tif" the common part is "/data", which leaves one
    // step up and then "maps/wood.tif". Folder names are compared with case, drive letters
    // without. With different drives no relative path exists, and the target is returned whole
    // with forward slashes.
    for (const auto& expected : cases)
        EXPECT_STREQ(GetRelativeFilePath(expected.reference, expected.target), expected.relative)
            << expected.reference << " to " << expected.target;

    EXPECT_TRUE(GetIsRelativePath(""));
    EXPECT_FALSE(GetIsRelativePath("/a"));
    // Null is not taken as an empty path, which would be relative.
    EXPECT_FALSE(GetIsRelativePath(nullptr));
}

TEST(KPath, RelativeAndFullPathsAreInverse) {
    const char* const folders[] = {"/", "/a/", "/a/b/", "/a/b/c/", "/b/a/", "/A/", "/a b/"};
    for (const KString scene : folders)
        for (const KString folder : folders) {
            // The 7 folders give 49 pairs, among them the root, equal folders and names that
            // differ only in case. From "/a/b/s.oza" to "/b/a/f.tif", for instance, two steps up
            // are needed.
            const KString file = folder + "f.tif", sceneFile = scene + "s.oza";
            const KString relative = GetRelativeFilePath(sceneFile, file);
            EXPECT_EQ(MakeFullPath(ExtractDirectory(sceneFile), relative), file)
                << relative << " from " << scene;
        }
}

TEST(KPath, MovesPathsToAnotherBase) {
    const struct {
        const char *path, *moved;
    } cases[] = {
        {"/old/tex/a.png", "/new/tex/a.png"},
        {"/old/scene_wood.png", "/new/scene_wood.png"},
    };
    KString out;
    for (const auto& expected : cases) {
        // Both bases are files, and their folders are what gets exchanged. "scene_wood.png" begins
        // like "scene.oza" but must keep its name.
        EXPECT_TRUE(KTranslateSubPath(out, expected.path, "/old/scene.oza", "/new/scene.oza"));
        EXPECT_STREQ(out, expected.moved);
    }
    EXPECT_TRUE(KTranslateSubPath(out, "C:\\old\\a.png", "C:\\old\\scene.oza", "/new/scene.oza"));
    EXPECT_STREQ(out, "/new/a.png");
    // A new base without a folder is refused, and the output then holds the path unchanged.
    EXPECT_FALSE(KTranslateSubPath(out, "/old/a.png", "/old/scene.oza", "scene.oza"));
    EXPECT_STREQ(out, "/old/a.png");
}

TEST(KPath, SplitsNumberedNames) {
    const struct {
        const char *text, *name;
        int index;
    } cases[] = {{"Joint(7)", "Joint", 7}, {"Joint", "Joint", 0}, {"A(b)", "A", 0}, {"A(1)b", "A(1)b", 0}};
    for (const auto& expected : cases) {
        KString name = expected.text;
        int index = -1;
        // The same object is input and output, so the name must be read before it is overwritten.
        // The index starts at -1 to show that it is set to 0 when there is no number. Brackets at
        // the end are cut off even around "b", but brackets further inside stay.
        GetNameAndIndex(name, name, index);
        EXPECT_STREQ(name, expected.name);
        EXPECT_EQ(index, expected.index);
    }
}
