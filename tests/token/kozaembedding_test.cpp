/*
 * Embeds files in a project, extracts them again and pins down where each content ends up on disk.
 * Embed or EmbedContent writes the scene with its "Content" fields, Open reads it, and each call
 * of Extract takes the next field, so extraction follows the order of embedding. Content goes into
 * a folder beside the project or one that the caller names, into a numbered folder below it where
 * the name is taken, and into a private folder where the first can't be used. Files that are
 * already there must stay as they are.
 */
#include "token/koza.h"

#include "projectfolder.h"

#include <set>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

using namespace ozaplugins_200602;

namespace {

class EmbeddedFiles : public ProjectFolder {
protected:
    EmbeddedFiles() {
        // Two folders allow files with the same name and different paths, which is where
        // extraction has to keep contents apart.
        std::filesystem::create_directories(GetPath("a"));
        std::filesystem::create_directories(GetPath("b"));
    }

    /// Writes a project with one field "Content" for each source.
    void Embed(const std::vector<std::string>& sources) {
        KOza file;
        ASSERT_TRUE(file.ProjectCreate(GetPath("scene").c_str(), true));
        for (const std::string& source : sources) {
            file.FieldWriteBegin("Content");
            EXPECT_TRUE(file.FieldWriteEmbeddedFile(source.c_str(), ""));
            file.FieldWriteEnd();
        }
        ASSERT_TRUE(file.ProjectClose());
    }

    /// Writes a project with one field "Content" that holds this.
    void EmbedContent(const std::string& content) {
        KOza file;
        ASSERT_TRUE(file.ProjectCreate(GetPath("scene").c_str(), true));
        file.FieldWriteBegin("Content");
        // Writes the bytes directly as a raw value, so the content may be empty and needs no file
        // to come from.
        file.FieldWriteR(content.data(), static_cast<int>(content.size()));
        file.FieldWriteEnd();
        ASSERT_TRUE(file.ProjectClose());
    }

    void Open() { ASSERT_TRUE(mFile.ProjectOpen(GetPath("scene").c_str(), false, true)); }

    /// Extracts the next content; returns the path in the folder, or "" after a failure.
    std::string Extract(const std::string& source, const char* mediaFolder = "") {
        // The name goes in as the source path and comes out as the place of the extracted file.
        // "before" is a mark: after a failure both strings must be unchanged, and nothing may
        // count as created.
        mFileName = source.c_str();
        mRelativeName = "before";
        EXPECT_TRUE(mFile.FieldReadBegin("Content"));
        const bool extracted = mFile.FieldReadEmbeddedFile(mFileName, mRelativeName, mediaFolder, &mCreated);
        mFile.FieldReadEnd();
        if (extracted)
            return std::filesystem::path(mFileName.ToChars()).lexically_relative(mFolder);
        EXPECT_EQ(mFileName, source.c_str());
        EXPECT_STREQ(mRelativeName, "before");
        EXPECT_FALSE(mCreated);
        return "";
    }

    // The base class is complete before the members are made, so GetPath can be used here.
    const TemporaryFolder mTemporary{GetPath("tmp")};
    KOza mFile;
    KString mFileName, mRelativeName;
    bool mCreated = false;
};

TEST_F(EmbeddedFiles, ComeBackBesideTheProject) {
    std::string large(1200000, 0);
    for (std::size_t i = 0; i < large.size(); ++i)
        large[i] = static_cast<char>(i * i >> 5);
    WriteFile("a/wood.jpg", large);
    WriteFile("b/wood.jpg", "second");
    WriteFile("wood.jpg", "third");

    // The last source has the path at which the first content will lie.
    std::filesystem::create_directories(GetPath("scene.ozm"));
    WriteFile("scene.ozm/wood.jpg", "fourth");
    Embed({GetPath("a/wood.jpg"), GetPath("b/wood.jpg"), GetPath("b/wood.jpg"), GetPath("wood.jpg"),
           GetPath("scene.ozm/wood.jpg")});
    // The large content may be stored just once, which leaves less than 2000 bytes for the rest,
    // the small contents included.
    EXPECT_LT(ReadFile("scene.oza").size(), large.size() + 2000);
    // Extraction has to start without this folder, or the file in it would already occupy the
    // first place.
    std::filesystem::remove_all(GetPath("scene.ozm"));

    Open();
    EXPECT_EQ(Extract(GetPath("a/wood.jpg")), "scene.ozm/wood.jpg");
    EXPECT_TRUE(mCreated);
    EXPECT_STREQ(mRelativeName, "scene.ozm/wood.jpg");
    // The plain name now belongs to other content, so numbered folders take the rest: 1, 2 and 3.
    // A source that comes a second time leads to the place it already has, and nothing is created.
    EXPECT_EQ(Extract(GetPath("b/wood.jpg")), "scene.ozm/1/wood.jpg");
    EXPECT_TRUE(mCreated);
    EXPECT_EQ(Extract(GetPath("b/wood.jpg")), "scene.ozm/1/wood.jpg");
    EXPECT_FALSE(mCreated);
    EXPECT_EQ(Extract(GetPath("wood.jpg")), "scene.ozm/2/wood.jpg");
    EXPECT_EQ(Extract(GetPath("scene.ozm/wood.jpg")), "scene.ozm/3/wood.jpg");
    // Comparing inside EXPECT_TRUE keeps more than a megabyte of bytes out of the message when
    // they differ.
    EXPECT_TRUE(ReadFile("scene.ozm/wood.jpg") == large);
    EXPECT_EQ(ReadFile("scene.ozm/1/wood.jpg"), "second");
    EXPECT_EQ(ReadFile("scene.ozm/2/wood.jpg"), "third");
    EXPECT_EQ(ReadFile("scene.ozm/3/wood.jpg"), "fourth");
}

TEST_F(EmbeddedFiles, MayDifferInLetterCaseOnly) {
    WriteFile("a/wood.jpg", "small");
    WriteFile("a/WOOD.jpg", "large");
    Embed({GetPath("a/wood.jpg"), GetPath("a/WOOD.jpg"), GetPath("a/wood.jpg")});
    Open();
    EXPECT_EQ(ReadFile(Extract(GetPath("a/wood.jpg"))), "small");
    EXPECT_EQ(ReadFile(Extract(GetPath("a/WOOD.jpg"))), "large");

    // A field without content, as older writers leave it for a name in another letter case.
    EXPECT_EQ(ReadFile(Extract(GetPath("a/Wood.JPG"))), "large");
}

TEST_F(EmbeddedFiles, OnlyWholeRegularFilesAreEmbedded) {
    WriteFile("wood.jpg", "wood");
    // Opening a pipe for reading normally waits until somebody writes to it, so it has to be
    // refused without such a wait.
    ASSERT_EQ(mkfifo(GetPath("pipe").c_str(), 0600), 0);
    WriteFile("huge", "");
    // 2^31 bytes are one more than an int can count. The file is a single hole and takes hardly
    // any room where the file system supports that.
    std::filesystem::resize_file(GetPath("huge"), 1ull << 31);

    KOza file;
    ASSERT_TRUE(file.ProjectCreate(GetPath("scene").c_str(), false));
    file.FieldWriteBegin("Content");
    EXPECT_FALSE(file.FieldWriteEmbeddedFile(GetPath("wood.jpg").c_str(), ""));

    ASSERT_TRUE(file.ProjectCreate(GetPath("scene").c_str(), true));
    // A file that is refused at the outset leaves a field without content but no error, so the
    // project can still be closed. The four empty fields are what the first four extractions below
    // run into.
    for (const char* name : {"missing", "a", "pipe", "huge"}) {
        file.FieldWriteBegin("Content");
        EXPECT_FALSE(file.FieldWriteEmbeddedFile(GetPath(name).c_str(), "")) << name;
        file.FieldWriteEnd();
    }
    file.FieldWriteBegin("Content");
    // The first path does not exist here, so the content is taken from the second. Reading asks
    // for the first one with backslashes, which separate folders just as slashes do.
    EXPECT_TRUE(file.FieldWriteEmbeddedFile("c:/maps/wood.jpg", GetPath("wood.jpg").c_str()));
    file.FieldWriteEnd();
    EXPECT_TRUE(file.ProjectClose());

    Open();
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(Extract("c:/maps/other.jpg"), "");
    EXPECT_EQ(Extract("c:\\maps\\wood.jpg"), "scene.ozm/wood.jpg");
    EXPECT_EQ(ReadFile("scene.ozm/wood.jpg"), "wood");
}

TEST_F(EmbeddedFiles, ThatEndEarlyMakeTheProjectFail) {
    // The system's own files claim a whole page.
    const char* shortFile = "/sys/devices/system/cpu/online";
    if (!std::filesystem::exists(shortFile))
        GTEST_SKIP();
    KOza file;
    ASSERT_TRUE(file.ProjectCreate(GetPath("scene").c_str(), true));
    file.FieldWriteBegin("Content");
    // Fewer bytes arrive than the file's size promised. Unlike a file that is refused at the
    // outset, this is an error of the whole project, and closing it fails.
    EXPECT_FALSE(file.FieldWriteEmbeddedFile(shortFile, ""));
    EXPECT_EQ(file.GetLastErrorID(), kOzaErrorRead);
    EXPECT_FALSE(file.ProjectClose());
}

TEST_F(EmbeddedFiles, NeverHarmTheFilesThatAreThere) {
    std::filesystem::create_directories(GetPath("media"));
    WriteFile("media/wood.jpg", "old");
    EmbedContent("");
    Open();
    EXPECT_EQ(Extract("wood.jpg", GetPath("media").c_str()), "");
    EXPECT_EQ(ReadFile("media/wood.jpg"), "old");

    // Where the new content does not fit, the old one is used.
    EmbedContent(std::string(1000, 'x'));
    Open();
    {
        const FullDisk disk(500);
        EXPECT_EQ(Extract("wood.jpg", GetPath("media").c_str()), "media/wood.jpg");
    }
    EXPECT_FALSE(mCreated);

    // Somebody may have painted on it, it may be a link to what is not ours, and a file may have the number
    // of a folder, as may a link. The copy beside it is found again, also through a link that the caller
    // named.
    WriteFile("precious", "precious");
    std::filesystem::create_directories(GetPath("media/1"));
    std::filesystem::create_symlink(GetPath("precious"), GetPath("media/1/wood.jpg"));
    WriteFile("media/2", "old");
    std::filesystem::create_directory_symlink(GetPath("a"), GetPath("media/3"));
    std::filesystem::create_directory_symlink(GetPath("media"), GetPath("named"));
    for (const std::string folder : {"media/", "named"}) {
        Open();
        // In "media", 1 holds a link, 2 is a file and 3 is a link to a folder, so the first usable
        // number is 4. The second pass comes through the link "named", finds the copy there and
        // creates nothing.
        EXPECT_EQ(Extract("wood.jpg", GetPath(folder).c_str()), folder.substr(0, 5) + "/4/wood.jpg");
        EXPECT_EQ(mCreated, folder == "media/");
    }
    EXPECT_EQ(ReadFile("media/wood.jpg"), "old");
    EXPECT_EQ(ReadFile("precious"), "precious");
    EXPECT_TRUE(std::filesystem::is_empty(GetPath("a")));
    // These are wood.jpg and 1 to 4. A sixth entry would be something left over from the
    // extraction.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(GetPath("media")), {}), 5);
}

TEST_F(EmbeddedFiles, EachFindItsOwnPlaceAgain) {
    for (const char* name : {"a/wood.jpg", "b/wood.jpg", "wood.jpg"})
        WriteFile(name, name);
    Embed({GetPath("a/wood.jpg"), GetPath("b/wood.jpg"), GetPath("wood.jpg")});
    // Extracts the three contents in the order of embedding and lists their places, with "new"
    // behind those that were created just now.
    const auto extractAll = [&] {
        Open();
        std::string places;
        for (const char* name : {"a/wood.jpg", "b/wood.jpg", "wood.jpg"}) {
            const std::string place = Extract(GetPath(name));
            EXPECT_EQ(ReadFile(place), name);
            places += place + (mCreated ? " new, " : ", ");
        }
        return places;
    };
    EXPECT_EQ(extractAll(), "scene.ozm/wood.jpg new, scene.ozm/1/wood.jpg new, scene.ozm/2/wood.jpg new, ");
    WriteFile("scene.ozm/wood.jpg", "painted");
    // The painted file no longer has the first content and may not be overwritten. As 1 and 2 hold
    // the other contents, the first moves on to 3, while the others keep their places.
    EXPECT_EQ(extractAll(), "scene.ozm/3/wood.jpg new, scene.ozm/1/wood.jpg, scene.ozm/2/wood.jpg, ");
    EXPECT_EQ(extractAll(), "scene.ozm/3/wood.jpg, scene.ozm/1/wood.jpg, scene.ozm/2/wood.jpg, ");
    EXPECT_EQ(ReadFile("scene.ozm/wood.jpg"), "painted");
}

TEST_F(EmbeddedFiles, ThatMakeTheProjectTooLargeLeaveNothing) {
    WriteFile("huge", "");
    // With 100 bytes less than 2^31 the file is small enough by itself, but not together with the
    // rest of the project.
    std::filesystem::resize_file(GetPath("huge"), (1ull << 31) - 100);
    KOza file;
    ASSERT_TRUE(file.ProjectCreate(GetPath("scene").c_str(), true));
    file.FieldWriteBegin("Content");
    EXPECT_FALSE(file.FieldWriteEmbeddedFile(GetPath("huge").c_str(), ""));
    EXPECT_FALSE(file.ProjectClose());
    EXPECT_STREQ(file.GetLastErrorString(), "File would be larger than 2 GB");
    EXPECT_FALSE(std::filesystem::exists(GetPath("scene.oza")));
}

TEST_F(EmbeddedFiles, NamesCannotLeaveTheirFolder) {
    EmbedContent("content");
    // None of these ends in a name that a file could have. The project is opened again for each,
    // because it holds a single "Content" and Extract uses it up.
    for (const char* source : {"", "maps/", "maps/..", "..", ".", "c:\\maps\\.."}) {
        Open();
        EXPECT_EQ(Extract(source), "") << source;
    }
    Open();
    // Just the last part of a source path counts, so the way up through two folders has no effect.
    EXPECT_EQ(Extract("../../wood.jpg"), "scene.ozm/wood.jpg");
}

/// On a render farm, nobody may write beside a scene that is loaded again and again.
TEST_F(EmbeddedFiles, GoIntoAPrivateFolderWhereThereIsNoOther) {
    for (const char* name : {"a/wood.jpg", "b/wood.jpg"})
        WriteFile(name, name);
    Embed({GetPath("a/wood.jpg"), GetPath("b/wood.jpg")});
    std::string inMemory = ReadFile("scene.oza");

    // A file stands in the way, or a link that came with the scene.
    WriteFile("other.oza", inMemory);
    WriteFile("scene.ozm", "a file");
    std::filesystem::create_directory(GetPath("elsewhere"));
    std::filesystem::create_directory_symlink(GetPath("elsewhere"), GetPath("other.ozm"));

    const auto extractBoth = [&](const std::string& scene) {
        // An empty name stands for the project in memory, which has no folder beside it at all.
        EXPECT_TRUE(scene.empty() ? mFile.ProjectOpen(inMemory.data(), unsigned(inMemory.size()), false, true)
                                  : mFile.ProjectOpen(GetPath(scene).c_str(), false, true));
        std::vector<std::filesystem::path> paths;
        for (const char* name : {"a/wood.jpg", "b/wood.jpg"}) {
            paths.push_back(Extract(GetPath(name)));
            EXPECT_EQ(ReadFile(paths.back()), name);
        }
        return paths;
    };
    std::set<std::filesystem::path> folders;
    for (const std::string scene : {"scene", "other", ""}) {
        SCOPED_TRACE(scene);
        const auto paths = extractBoth(scene);
        EXPECT_TRUE(mCreated);
        // A second load has to find the files of the first, or a scene loaded again and again
        // would fill the disk with copies.
        EXPECT_EQ(extractBoth(scene), paths);
        EXPECT_FALSE(mCreated);

        const std::filesystem::path folder = paths[0].parent_path();
        // The three projects have the same content, and still each of them must get a folder of
        // its own.
        EXPECT_TRUE(folders.insert(folder).second);
        EXPECT_EQ(folder.parent_path(), "tmp");
        EXPECT_TRUE(scene.empty() || paths[1] == folder / "1/wood.jpg");
        EXPECT_EQ(std::filesystem::status(GetPath(folder)).permissions(), std::filesystem::perms(0700));

        // Whoever can enter it could put other images there.
        if (scene == "scene") {
            std::filesystem::permissions(GetPath(folder), std::filesystem::perms(0755));
        } else {
            // Puts a link in place of the folder. It leads to the right files, but what is reached
            // through a link must not be used again.
            std::filesystem::rename(GetPath(folder), GetPath("taken"));
            std::filesystem::create_directory_symlink(GetPath("taken"), GetPath(folder));
        }
        EXPECT_NE(extractBoth(scene)[0], paths[0]);
        EXPECT_TRUE(mCreated || scene.empty());
        std::filesystem::remove_all(GetPath("taken"));
    }
    // Going to another folder is no error, and nothing may have been written through the link
    // beside "other".
    EXPECT_EQ(mFile.GetLastErrorID(), kOzaErrorNone);
    EXPECT_TRUE(std::filesystem::is_empty(GetPath("elsewhere")));
}

/// They find the same names free.
TEST_F(EmbeddedFiles, OfTwoProgramsNeverShareAPlace) {
    std::string projects[2];
    const std::string contents[] = {std::string(100000, 'a'), std::string(100000, 'b')};
    for (int i : {0, 1}) {
        EmbedContent(contents[i]);
        projects[i] = ReadFile("scene.oza");
    }
    int line[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, line), 0);
    const pid_t other = fork();
    const int own = other == 0;
    // Each process keeps one end of the line. With the other end closed on both sides, reading
    // returns 0 once the partner is gone, instead of waiting for it forever.
    close(line[!own]);
    const auto meetOther = [&] {
        char byte = 0;
        // Both send before they read, so neither gets past this point until the other has reached
        // it. MSG_NOSIGNAL turns a vanished partner into a false result instead of a signal that
        // ends the process.
        return send(line[own], &byte, 1, MSG_NOSIGNAL) == 1 && read(line[own], &byte, 1) == 1;
    };

    std::vector<std::string> paths;
    for (int i = 0; i < 50; ++i) {
        EXPECT_TRUE(mFile.ProjectOpen(projects[own].data(), unsigned(projects[own].size()), false, true));
        // Meeting right before each extraction makes both look for a free place at nearly the same
        // moment, 50 times over.
        EXPECT_TRUE(meetOther());
        paths.push_back(Extract(std::to_string(i), GetPath("media").c_str()));
    }
    // The files are compared only after both have finished, so that one overwritten late by the
    // other is noticed too.
    EXPECT_TRUE(meetOther());
    for (const std::string& path : paths)
        EXPECT_TRUE(ReadFile(path) == contents[own]) << path;
    // The child's failures are known to the child alone, so they travel in its exit code. _exit
    // ends it without running destructors or the remaining tests, which belong to the parent.
    if (other == 0)
        _exit(HasFailure());
    int status = 0;
    EXPECT_EQ(waitpid(other, &status, 0), other);
    EXPECT_EQ(status, 0);
}

} // namespace
