/*
 * Tests how 3DS databases are opened, read, changed, copied and written, with sample files as well
 * as files put together byte by byte. The toolkit keeps one error list for all databases, and
 * constructing a Database clears it, so a test has to ask for errors before it makes the next one.
 * ReadAll fetches the content of a database, since some errors show only then and not on opening.
 * Files written to a scratch directory are mostly read back through a second Database.
 */
#include "ozafilesdk/3dsftk/3dsmatr.h"
#include "ozafilesdk/3dsftk/3dsmesh.h"
#include "ozafilesdk/3dsftk/3dsmotion.h"
#include "ozafilesdk/3dsftk/3dsscene.h"
#include "tests/ozafilesdk/3dsftk/databasefile.h"

#include <sys/mman.h>
#include <unistd.h>

namespace {

// Reads everything that a file holds.
void ReadAll(database3ds* db) {
    // The count is asked for again in each round. While an error is pending it is 0, so the loop
    // then ends early.
    for (std::uint32_t i = 0; i < GetMeshCount3ds(db); ++i) {
        mesh3ds* mesh = nullptr;
        GetMeshByIndex3ds(db, i, &mesh);
        RelMeshObj3ds(&mesh);
    }
    for (std::uint32_t i = 0; i < GetMaterialCount3ds(db); ++i) {
        material3ds* material = nullptr;
        GetMaterialByIndex3ds(db, i, &material);
        ReleaseMaterial3ds(&material);
    }
    for (std::uint32_t i = 0; i < GetObjectNodeCount3ds(db); ++i) {
        kfmesh3ds* motion = nullptr;
        GetObjectMotionByIndex3ds(db, i, &motion);
        ReleaseObjectMotion3ds(&motion);
    }
    meshset3ds* settings = nullptr;
    GetMeshSet3ds(db, &settings);
    ReleaseMeshSet3ds(&settings);
    // Opening may have failed before there was a top chunk, and then there is nothing to
    // disconnect.
    if (db->topchunk)
        DisconnectDatabase3ds(db);
}

/// A file that is written often, and so in memory only.
class MemoryFile {
public:
    MemoryFile() : mFile(memfd_create("test", 0)) {}
    ~MemoryFile() { close(mFile); }
    MemoryFile(const MemoryFile&) = delete;
    MemoryFile& operator=(const MemoryFile&) = delete;

    // The toolkit opens files by path, and this one leads to the open descriptor, as the file has
    // no name in a directory.
    std::string GetPath() const { return "/proc/self/fd/" + std::to_string(mFile); }
    void Write(const std::string& bytes) const {
        // Without the cut, a shorter text would keep the tail of the longer one before it. A
        // failed ASSERT leaves only this method, not the test that called it.
        ASSERT_EQ(ftruncate(mFile, bytes.size()), 0);
        ASSERT_EQ(pwrite(mFile, bytes.data(), bytes.size(), 0), ssize_t(bytes.size()));
    }

private:
    int mFile;
};

// Makes as many chunks as there are levels, one inside the other; the innermost is empty, and each
// takes six bytes for its head.
std::string Nest(int levels) {
    std::string chunk = MakeChunk(XDATA_SECTION);
    while (--levels > 0)
        chunk = MakeChunk(XDATA_SECTION, chunk);
    return chunk;
}

} // namespace

TEST(Database3ds, ANewOneHasTheseBytes) {
    const ScratchDirectory scratch;
    // The types of the numbers below decide how many bytes are expected: Bytes(3) is an int of
    // four, while KFHDR starts with two. The chunks in the top one take 10, 16 and 19 bytes, which
    // makes 51 with its head.
    ASSERT_TRUE(Database().Write(scratch / "new.3ds"));
    EXPECT_EQ(
        scratch.Read("new.3ds"),
        MakeChunk(M3DMAGIC,
                  MakeChunk(M3D_VERSION, Bytes(3)) + MakeChunk(MDATA, MakeChunk(MESH_VERSION, Bytes(3))) +
                      MakeChunk(KFDATA, MakeChunk(KFHDR, Bytes(std::int16_t(5)) + Text("") + Bytes(30)))));
}

TEST(Database3ds, FilesOfOtherProgramsHoldWhatTheyShow) {
    const struct {
        const char* name;
        std::uint32_t meshes, points, faces, materials, nodes, keys;
        point3ds first;
    } cases[] = {{"cube_hierarchy", 1, 8, 12, 3, 10, 30, {-1, -1, 1}},
                 {"suzanne", 1, 507, 968, 0, 0, 0, {0.4375f, 0.164062f, 0.765625f}},
                 {"marsglobalsurvr", 10, 4424, 7132, 10, 10, 30, {0.089249f, -8.5682e-10f, -0.182f}}};
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.name);
        const Database db("3dsftk/samples/" + std::string(expected.name) + ".3ds");
        // Points, faces and keys are summed over the whole file, so 30 keys for 10 nodes can be
        // one each for position, rotation and scale.
        std::uint32_t points = 0, faces = 0, keys = 0;
        point3ds first = {};
        for (std::uint32_t i = 0; i < GetMeshCount3ds(db); ++i) {
            mesh3ds* mesh = nullptr;
            GetMeshByIndex3ds(db, i, &mesh);
            // The point is copied here because the mesh is released at the end of the round.
            first = i == 0 ? mesh->vertices[0] : first;
            points += mesh->vertexcount;
            faces += mesh->facecount;
            RelMeshObj3ds(&mesh);
        }
        for (std::uint32_t i = 0; i < GetObjectNodeCount3ds(db); ++i) {
            kfmesh3ds* motion = nullptr;
            GetObjectMotionByIndex3ds(db, i, &motion);
            keys += motion->poskeycount + motion->rotkeycount + motion->scalekeycount;
            ReleaseObjectMotion3ds(&motion);
        }
        EXPECT_EQ(GetMeshCount3ds(db), expected.meshes);
        EXPECT_EQ(points, expected.points);
        EXPECT_EQ(faces, expected.faces);
        EXPECT_EQ(GetMaterialCount3ds(db), expected.materials);
        EXPECT_EQ(GetObjectNodeCount3ds(db), expected.nodes);
        EXPECT_EQ(keys, expected.keys);
        EXPECT_NEAR(first.x, expected.first.x, 1e-6);
        EXPECT_NEAR(first.y, expected.first.y, 1e-6);
        EXPECT_NEAR(first.z, expected.first.z, 1e-6);
        EXPECT_FALSE(HasFailed3ds()) << FirstErrorToString3ds().ToChars();
    }
}

TEST(Database3ds, ComesBackAsItWasAlsoOverItsOwnFile) {
    const ScratchDirectory scratch;
    const Database sample("3dsftk/samples/cube_hierarchy.3ds");
    ASSERT_TRUE(sample.Write(scratch / "copy.3ds"));
    const std::string bytes = scratch.Read("copy.3ds");
    {
        // The copy is compared with the sample byte by byte, so even a changed order of chunks
        // would show.
        std::ifstream original("3dsftk/samples/cube_hierarchy.3ds", std::ios::binary);
        EXPECT_EQ(bytes, std::string(std::istreambuf_iterator<char>(original), {}));
    }

    // What is not read yet still comes from the older content, which goes with its last reader.
    {
        const Database db(scratch / "copy.3ds");
        EXPECT_TRUE(db.Write(scratch / "copy.3ds"));
        EXPECT_EQ(scratch.Read("copy.3ds"), bytes);
        // One entry is the new copy.3ds, the other the older content, which db still reads from.
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(scratch.GetPath()), {}), 2);
        ReadAll(db);
        EXPECT_FALSE(HasFailed3ds());
    }
    // The older content is gone now that db is destroyed.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(scratch.GetPath()), {}), 1);
}

TEST(Database3ds, RefusedFilesSayWhatAndWhere) {
    // Both arrays claim three entries but hold two: a point takes 12 bytes and a face 8.
    const std::string points = Bytes(std::uint16_t(3)) + std::string(24, 'p');
    const std::string faces = Bytes(std::uint16_t(3)) + std::string(16, 'f');
    const auto object = [](const std::string& content) {
        return MakeChunk(NAMED_OBJECT, Text("box") + MakeChunk(N_TRI_OBJECT, content));
    };
    // The content of MDATA starts at byte 22, after two heads and a version chunk of 10 bytes. An
    // array in an object named box follows at 38, behind 6 + 4 + 6 more. With Nest(100), the
    // innermost chunk is at 22 + 99 * 6 = 616. In the last case the parent ends after 12 bytes and
    // its child after 22, which is accepted.
    const struct {
        const char* what;
        std::string mdata;
        std::uint32_t error; ///< 0: the file is fine
        const char* place;
    } cases[] = {
        {"length below a head's", Bytes(std::uint16_t(MASTER_SCALE)) + Bytes(5u), ERR_INVALID_CHUNK,
         "MASTER_SCALE at byte 22"},
        {"past the end", Bytes(std::uint16_t(MASTER_SCALE)) + Bytes(11u) + Bytes(1.0f), ERR_READING_FILE,
         "MASTER_SCALE at byte 22"},
        {"100 levels", Nest(99), 0, ""},
        {"101 levels", Nest(100), ERR_INVALID_CHUNK, "XDATA_SECTION at byte 616"},
        {"more faces than fit", object(MakeChunk(FACE_ARRAY, faces)), ERR_INVALID_CHUNK,
         "FACE_ARRAY at byte 38"},
        {"more points than fit", object(MakeChunk(POINT_ARRAY, points)), ERR_INVALID_CHUNK,
         "POINT_ARRAY at byte 38"},
        {"10 characters", MakeChunk(NAMED_OBJECT, Text("abcdefghij")), 0, ""},
        {"11 characters", MakeChunk(NAMED_OBJECT, Text("abcdefghijk")), ERR_READING_FILE,
         "NAMED_OBJECT at byte 22"},
        {"a child past its parent",
         Bytes(std::uint16_t(NAMED_OBJECT)) + Bytes(12u) + Text("box") +
             MakeChunk(N_TRI_OBJECT, MakeChunk(OBJ_HIDDEN)),
         0, ""},
    };
    const ScratchDirectory scratch;
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.what);
        scratch.Write("file.3ds", MakeMeshFile(expected.mdata));
        const Database db(scratch / "file.3ds");
        // Some of the faults are noticed on opening, others only when the content is read.
        if (!HasFailed3ds())
            ReadAll(db);
        // An entry is returned even for a file that is fine, with 0 as its number. The empty place
        // of such a case is found in any text.
        EXPECT_EQ(ReturnErrorList3ds()->id, expected.error);
        EXPECT_THAT(FirstErrorToString3ds().ToChars(), testing::HasSubstr(expected.place));
    }
}

TEST(Database3ds, DamagedFilesEndInAnErrorAtMost) {
    const ScratchDirectory scratch;
    {
        // The sample is made smaller first, because the loops below open the file anew for nearly
        // every byte of it. Deleting behind the first entries keeps one material and two nodes.
        const Database sample("3dsftk/samples/cube_hierarchy.3ds");
        while (GetMaterialCount3ds(sample) > 1)
            DeleteMaterialByIndex3ds(sample, 1);
        while (GetObjectNodeCount3ds(sample) > 2)
            DeleteObjectMotionByIndex3ds(sample, 2);
        ASSERT_TRUE(sample.Write(scratch / "whole.3ds"));
    }
    const std::string whole = scratch.Read("whole.3ds");

    const MemoryFile file;
    for (std::size_t i = 0; i < whole.size(); ++i) {
        file.Write(whole.substr(0, i));
        // The left side must come first: it opens the file, which clears the list and fills it
        // again. It is true as long as there is a database at all, so the result rests on the
        // error.
        EXPECT_TRUE(Database(file.GetPath()) && HasFailed3ds()) << "cut at " << i;
    }
    // Whatever stands there may be a count or a length. Reading goes on after errors, too, when that is asked
    // for.
    for (const std::string& value :
         {std::string(2, '\0'), std::string(4, '\xff'), std::string("\xff\xff\xff\x7f")})
        for (std::size_t i = 0; i + value.size() < whole.size(); ++i) {
            std::string damaged = whole;
            // The value overwrites as many bytes as it has, so the length of the file stays the
            // same. The database of the round before is closed by now and does not see its file
            // change.
            file.Write(damaged.replace(i, value.size(), value));
            const Database db(file.GetPath());
            // Nothing is expected of the result, as some changes leave a valid file. The test is
            // passed when reading comes to an end.
            ReadAll(db);
            ignoreftkerr3ds = True3ds;
            ReadAll(db);
            // The switch is global and would otherwise stay on for the next file and the tests
            // after this one.
            ignoreftkerr3ds = False3ds;
        }
    ClearErrList3ds();
}

TEST(Database3ds, OtherFormatsAndKinds) {
    const ScratchDirectory scratch;
    scratch.Write("other.3ds", MakeChunk(0x1234, MakeChunk(MDATA)));
    const Database other(scratch / "other.3ds");
    // An unknown top chunk opens without an error, but its children are not read, though there is
    // an MDATA in it.
    EXPECT_FALSE(HasFailed3ds());
    EXPECT_EQ(GetDatabaseType3ds(other), UnknownDb3ds);
    EXPECT_EQ(GetDatabaseRelease3ds(other), ReleaseUnknown3ds);
    EXPECT_FALSE(other->topchunk->children);

    for (const dbtype3ds type : {MeshFile3ds, ProjectFile3ds, MaterialFile3ds}) {
        const Database db(type);
        ASSERT_TRUE(db.Write(scratch / "kind.3ds"));
        const Database read(scratch / "kind.3ds");
        EXPECT_EQ(GetDatabaseType3ds(read), type);
        EXPECT_EQ(GetDatabaseRelease3ds(read), ReleaseThree3ds);
    }

    // The first of the format's releases has its own numbers.
    scratch.Write("old.3ds",
                  MakeChunk(M3DMAGIC, MakeChunk(M3D_VERSION, Bytes(1)) +
                                          MakeChunk(KFDATA, MakeChunk(KFHDR, Bytes(std::int16_t(2)) +
                                                                                 Text("") + Bytes(9)))));
    const Database old(scratch / "old.3ds");
    // Each part of the file tells its own release: 1 in the version chunk, 2 in the keyframe
    // header, and none for the mesh part, which is missing here.
    EXPECT_EQ(GetM3dMagicRelease3ds(old), ReleaseOne3ds);
    EXPECT_EQ(GetKfRelease3ds(old), ReleaseTwo3ds);
    EXPECT_EQ(GetMeshRelease3ds(old), ReleaseUnknown3ds);
}

TEST(Database3ds, WritingFailsWhereTheDiskIsFull) {
    const Database db;
    // This device can be opened, but writing to it fails for lack of space. With buffered output
    // that may show only on closing, which is why Write asks for errors after it.
    EXPECT_FALSE(db.Write("/dev/full"));
    // Write does not clear the list, so the error of the full disk would still be the first one
    // below.
    ClearErrList3ds();
    EXPECT_FALSE(db.Write("missing/new.3ds"));
    EXPECT_EQ(ReturnErrorList3ds()->id, ERR_OPENING_FILE);
}

TEST(Database3ds, CopiesOfObjectsTakeThePlaceOfNamesakes) {
    const Database sample("3dsftk/samples/marsglobalsurvr.3ds");
    const Database db;
    // The second round meets the names of the first and replaces those objects, so there are 10 of
    // each and not 20.
    for (int round = 0; round < 2; ++round)
        for (std::uint32_t i = 0; i < 10; ++i) {
            CopyMeshByIndex3ds(db, sample, i);
            CopyMaterialByIndex3ds(db, sample, i);
            CopyObjectMotionByIndex3ds(db, sample, i);
        }
    EXPECT_EQ(GetMeshCount3ds(db), 10u);
    EXPECT_EQ(GetMaterialCount3ds(db), 10u);
    EXPECT_EQ(GetObjectNodeCount3ds(db), 10u);

    // Onto itself, a copy changes nothing.
    CopyMeshByIndex3ds(db, db, 0);
    // The first entry of each kind stays, so that index 0 means the same mesh in the sample and in
    // the copy further down.
    DeleteMeshByIndex3ds(db, 1);
    DeleteMaterialByIndex3ds(db, 1);
    DeleteObjectMotionByIndex3ds(db, 1);
    const ScratchDirectory scratch;
    ASSERT_TRUE(db.Write(scratch / "copy.3ds"));
    const Database read(scratch / "copy.3ds");
    EXPECT_EQ(GetMeshCount3ds(read), 9u);
    EXPECT_EQ(GetMaterialCount3ds(read), 9u);
    EXPECT_EQ(GetObjectNodeCount3ds(read), 9u);

    mesh3ds* original = nullptr;
    mesh3ds* copy = nullptr;
    GetMeshByIndex3ds(sample, 0, &original);
    GetMeshByIndex3ds(read, 0, &copy);
    // The comparison below goes by the count of the copy and would run past the shorter array if
    // they differed.
    ASSERT_EQ(original->vertexcount, copy->vertexcount);
    EXPECT_EQ(std::memcmp(original->vertices, copy->vertices, copy->vertexcount * sizeof(point3ds)), 0);
    RelMeshObj3ds(&original);
    RelMeshObj3ds(&copy);
}

TEST(Database3ds, AnErrorOfBeforeLeavesNoGaps) {
    const Database db("3dsftk/samples/marsglobalsurvr.3ds");
    PushErrList3ds(ERR_NO_MEM);
    // A pending error makes the counts 0. That must not be remembered: once the list is cleared,
    // the same database has to give the full numbers.
    EXPECT_EQ(GetMeshCount3ds(db) + GetObjectNodeCount3ds(db), 0u);
    ClearErrList3ds();
    EXPECT_EQ(GetMeshCount3ds(db), 10u);
    EXPECT_EQ(GetMaterialCount3ds(db), 10u);
    EXPECT_EQ(GetObjectNodeCount3ds(db), 10u);
}
