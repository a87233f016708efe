/*
 * Checks chunks below the level of records: that bytes survive reading, writing and copying, that
 * children get their proper order, and when data are held in memory. Files are put together with
 * MakeChunk and compared byte for byte after the trip, which shows a layout that reads and writes
 * differently. Data stay in the file until they are asked for and can be dropped and read again,
 * unless they were edited; the last test follows one chunk through these states.
 */
#include "ozafilesdk/3dsftk/chunk3ds.h"

#include "tests/ozafilesdk/3dsftk/databasefile.h"

TEST(Chunk3ds, EachLayoutComesBackAsItWas) {
    // The flags 0x15 have three bits set, and a float follows for each. The plain key has no flags
    // and so no floats, which makes the length of a key depend on its flags.
    const std::string key = Bytes(10u) + Bytes(std::uint16_t(0x15)) + Bytes(1.5f) + Bytes(2.5f) + Bytes(3.5f);
    const std::string plainkey = Bytes(20u) + Bytes(std::uint16_t(0));
    // A track is a 16-bit word, two 32-bit words and the number of keys, and then each key with
    // its value directly behind it. Hide keys have an empty value.
    const auto track = [&](const std::string& value) {
        return Bytes(std::uint16_t(2)) + Bytes(7u) + Bytes(8u) + Bytes(2u) + key + value + plainkey + value;
    };
    const std::string floats(48, 'f');
    const std::string names = Text("one") + Text("") + Text("three") + Text("4") + Text("5") + Text("6");
    const std::uint16_t two = 2;

    const std::pair<std::uint16_t, std::string> cases[] = {
        {MASTER_SCALE, Bytes(2.5f)},
        {SHADOW_MAP_SIZE, Bytes(std::int16_t(512))},
        {MESH_COLOR, "c"},
        {COLOR_24, "rgb"},
        {LAYER_FOG, floats.substr(0, 16)},
        {VIEW_LEFT, Bytes(1.0f) + floats.substr(0, 12)},
        {VIEW_USER, Bytes(1.0f) + Bytes(2.0f) + floats.substr(0, 20)},
        {BIT_MAP, Text("a picture with a long name.png")},
        {MSH_MAT_GROUP, Text("red") + Bytes(two) + Bytes(two) + Bytes(two)},
        {POINT_FLAG_ARRAY, Bytes(two) + "abcd"},
        {TEX_VERTS, Bytes(two) + floats.substr(0, 16)},
        {SMOOTH_GROUP, floats.substr(0, 12)},
        {MESH_MATRIX, floats},
        {MESH_TEXTURE_INFO, Bytes(two) + floats + floats.substr(0, 36)},
        {MSH_BOXMAP, names},
        {PROC_DATA, "any bytes"},
        {DL_LOCAL_SHADOW2, floats.substr(0, 10)},
        {CAM_RANGES, floats.substr(0, 8)},
        {VIEWPORT_DATA, floats.substr(0, 38) + "camera" + std::string(5, '\0')},
        {VIEWPORT_SIZE, floats.substr(0, 8)},
        {MAT_ACUBIC, floats.substr(0, 12)},
        {NODE_HDR, Text("node") + Bytes(two) + Bytes(two) + Bytes(std::int16_t(-1))},
        {POS_TRACK_TAG, track(floats.substr(0, 12))},
        {ROT_TRACK_TAG, track(floats.substr(0, 16))},
        {ROLL_TRACK_TAG, track(Bytes(1.0f))},
        {MORPH_TRACK_TAG, track(Text("twelve chars"))},
        {HIDE_TRACK_TAG, track("")},
        {VPDATA, Bytes(1) + MakeChunk(P_QUEUE_ENTRY, "entry")},
        {SMAGIC, MakeChunk(SHAPE_OK) + MakeChunk(SHAPE_HOOK, "hook")},
        {0x7777, "nobody knows"},
        {OBJ_HIDDEN, ""},
    };
    std::string content = MakeChunk(MESH_VERSION, Bytes(3));
    // An unknown tag such as 0x7777 is among the cases, and its bytes must be kept as they are.
    for (const auto& [tag, bytes] : cases)
        content += MakeChunk(tag, bytes);
    const std::string file =
        MakeMeshFile(content, MakeChunk(KFHDR, Bytes(std::int16_t(5)) + Text("old") + Bytes(9)));

    // Data are read and written one by one, and as copies that know no file.
    const ScratchDirectory scratch;
    scratch.Write("all.3ds", file);
    const Database copy;
    {
        const Database db(scratch / "all.3ds");
        ASSERT_TRUE(db.Write(scratch / "again.3ds")) << FirstErrorToString3ds().ToChars();
        // Cut off from its file, the database must still be able to fill the copy. It is gone at
        // the end of this block, before the copy is written, so the copy has to hold its data
        // itself.
        DisconnectDatabase3ds(db);
        CopyDatabase3ds(db, copy);
    }
    ASSERT_TRUE(copy.Write(scratch / "copy.3ds"));
    EXPECT_EQ(scratch.Read("again.3ds"), file);
    EXPECT_EQ(scratch.Read("copy.3ds"), file);
}

TEST(Chunk3ds, ExtendedDataHoldWhatTheirProgramsLike) {
    const auto section = [](const std::string& payload) {
        return MakeChunk(XDATA_SECTION, MakeChunk(XDATA_ENTRY, payload));
    };
    const std::string text = MakeChunk(XDATA_APPNAME, Text("program"));
    const std::string group = MakeChunk(XDATA_GROUP, MakeChunk(XDATA_STRING, Text("in it")));
    // A header that claims 1000 bytes, far more than the entry has. It isn't taken as a child, but
    // the group behind it has to be found.
    const std::string pastend = Bytes(std::uint16_t(XDATA_STRING)) + Bytes(1000u);
    // Bytes that make no chunk, such as the three of "end", which are too few for a header, give
    // no child. They still have to be written back, so the whole file is compared as well.
    const struct {
        std::string payload;
        std::vector<std::uint32_t> children;
    } cases[] = {{text + group, {XDATA_APPNAME, XDATA_GROUP}},
                 {text + "no chunks at all", {XDATA_APPNAME}},
                 {text + pastend + group, {XDATA_APPNAME, XDATA_GROUP}},
                 {text + "end", {XDATA_APPNAME}}};

    const ScratchDirectory scratch;
    for (const auto& expected : cases) {
        const std::string file =
            MakeMeshFile(MakeChunk(MESH_VERSION, Bytes(3)) + section(expected.payload) + group,
                         MakeChunk(KFHDR, Bytes(std::int16_t(5)) + Text("") + Bytes(30)));
        scratch.Write("xdata.3ds", file);
        const Database db(scratch / "xdata.3ds");
        EXPECT_EQ(GetChildTags(FindBelow3ds(db->topchunk, XDATA_ENTRY)), expected.children);
        ASSERT_TRUE(db.Write(scratch / "again.3ds"));
        EXPECT_EQ(scratch.Read("again.3ds"), file);
    }
}

TEST(Chunk3ds, ChildrenStandInTheOrderOfTheFormat) {
    const Database db;
    chunk3ds* mdata = FindSection3ds(db, MDATA);
    const std::uint32_t added[] = {NAMED_OBJECT, MASTER_SCALE, MAT_ENTRY, OBJ_HIDDEN};
    std::vector<std::pair<std::uint32_t, chunk3ds*>> expected;
    // The index runs through 0, 3, 2, 1 and starts again, so tags of different rank arrive mixed,
    // fifty of each.
    for (int i = 0; i < 200; ++i) {
        const std::uint32_t tag = added[i * 7 % 4];
        expected.emplace_back(tag, AddChunk3ds(mdata, tag));
    }
    // Higher ranks come first. The sort is stable because chunks of one rank must stay in the
    // order in which they were added.
    std::stable_sort(expected.begin(), expected.end(), [](const auto& a, const auto& b) {
        return GetChunkValue3ds(a.first) > GetChunkValue3ds(b.first);
    });
    const chunk3ds* child = mdata->children;
    EXPECT_EQ(child->tag, MESH_VERSION);
    for (const auto& [tag, chunk] : expected)
        EXPECT_EQ(child = child->sibling, chunk);
    EXPECT_FALSE(child->sibling);

    // A child at the end, behind the others whatever their rank; then the list is cut and goes on.
    chunk3ds* last = nullptr;
    InitChunkAs3ds(&last, MESH_VERSION);
    AddChild3ds(mdata, last);
    EXPECT_EQ(child->sibling, last);
    // Releases the second child with everything behind it, "last" included. Later additions must
    // not hold on to the old end of the list.
    ReleaseChunk3ds(&mdata->children->sibling);
    AddChunk3ds(mdata, NAMED_OBJECT);
    AddChunk3ds(mdata, MAT_ENTRY);
    // The material was added after the object but ranks before it.
    EXPECT_EQ(GetChildTags(mdata), (std::vector<std::uint32_t>{MESH_VERSION, MAT_ENTRY, NAMED_OBJECT}));
}

TEST(Chunk3ds, DataOfAFileCanBeDroppedAndReadAgain) {
    const Database db("3dsftk/samples/suzanne.3ds");
    chunk3ds* points = FindBelow3ds(db->topchunk, POINT_ARRAY);
    const float first = GetRecord3ds<itemdata3ds<point3ds>>(points)->items->x;
    chunk3ds* copy = nullptr;
    // The copy takes the data, and the source, which had them in memory a moment ago, is left
    // without. Asking for the record reads them from the file again.
    CopyChunk3ds(points, &copy);
    EXPECT_FALSE(points->data);
    EXPECT_EQ(GetRecord3ds<itemdata3ds<point3ds>>(points)->items->x, first);
    FreeFileChunkData3ds(points);
    EXPECT_FALSE(points->data);

    // What was changed is no longer the file's.
    static_cast<itemdata3ds<point3ds>*>(EditChunkData3ds(points))->items->x = 5;
    // The edit above has changed the data, so this call must leave them in memory: the file could
    // only give back the old value, not 5.
    FreeFileChunkData3ds(points);
    EXPECT_EQ(GetRecord3ds<itemdata3ds<point3ds>>(points)->items->x, 5);
    // The copy was made before the edit and has data of its own, so it still holds the first
    // value.
    EXPECT_EQ(GetRecord3ds<itemdata3ds<point3ds>>(copy)->items->x, first);
    ReleaseChunk3ds(&copy);
    // The tag 0x0002, the size 10 and a 3 add up to 15; the other two terms are 0 for this chunk.
    EXPECT_EQ(CheckChunk3ds(FindBelow3ds(db->topchunk, M3D_VERSION)), 0x0002u + 10 + 0 + 3 + 0);
}
