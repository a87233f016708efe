/*
 * Sends keyframer data through real files and compares what comes back: tracks, targets, the
 * numbers that link nodes to parents, and the settings. PutObject and the Put functions work with
 * names, which become numbers when a database is written. MakeNode and MakeId build raw chunks
 * instead, for numberings that differ from the library's own. ListNodes turns the hierarchy into
 * text that can be compared; it goes through the global nodeList, which ParseDb fills and
 * ReleaseNodeList gives back.
 */
#include "ozafilesdk/3dsftk/3dsmotion.h"

#include "ozafilesdk/3dsftk/3dskfsets.h"
#include "tests/ozafilesdk/3dsftk/databasefile.h"

namespace {

// Stores a node with a single position key and no other tracks. The record is released at once, so
// the database may not depend on it afterwards.
void PutObject(database3ds* db, const char* name, const char* instance, const char* parent) {
    kfmesh3ds* object = nullptr;
    InitObjectMotion3ds(&object, 1, 0, 0, 0, 0);
    SetName3ds(object->name, name);
    SetName3ds(object->instance, instance);
    SetName3ds(object->parent, parent);
    PutObjectMotion3ds(db, object);
    ReleaseObjectMotion3ds(&object);
}

// The nodes of a file as "id name < parent".
std::vector<std::string> ListNodes(database3ds* db) {
    std::vector<std::string> nodes;
    // The list is global and is gone after ReleaseNodeList, so its entries are copied into strings
    // in between.
    ParseDb(db);
    for (const nodeentry3ds* entry = nodeList; entry; entry = entry->next)
        nodes.push_back(std::to_string(entry->id) + " " +
                        JoinNodeName3ds(entry->name, entry->instance).ToChars() + " < " +
                        std::to_string(entry->parentid));
    ReleaseNodeList();
    return nodes;
}

// The header is the name, two 16-bit words left at zero, and the parent's number as a signed
// 16-bit value, where -1 means none. Further chunks, such as the one from MakeId, follow the
// header inside the node.
std::string MakeNode(std::uint16_t tag, const char* name, int parent, const std::string& more = "") {
    return MakeChunk(
        tag, MakeChunk(NODE_HDR, Text(name) + std::string(4, '\0') + Bytes(std::int16_t(parent))) + more);
}

std::string MakeId(int id) { return MakeChunk(NODE_ID, Bytes(std::int16_t(id))); }

} // namespace

TEST(Motion3ds, ObjectsComeBackWhole) {
    const ScratchDirectory scratch;
    {
        const Database db;
        kfmesh3ds* object = nullptr;
        // The counts stand for position, rotation, scale, morph and hide keys, so there are two
        // position keys and two hide keys, and one of each other kind.
        InitObjectMotion3ds(&object, 2, 1, 1, 1, 2);
        EXPECT_EQ(object->morphsmooth, 24);
        EXPECT_EQ(object->rotations[0].z, 1);
        EXPECT_STREQ(object->morphs[0].name, " ");
        SetName3ds(object->name, DummyName3ds);
        SetName3ds(object->instance, "group");
        object->flags2 = 1;
        object->pivot = {1, 2, 3};
        object->boundmax = {4, 5, 6};
        object->postrackflags = TrackLoops3ds;
        object->poskeys[1] = {30, KeyUsesTension3ds, 0.5f, 0, 0, 0, 0};
        object->positions[1] = {7, 8, 9};
        SetName3ds(object->morphs[0].name, "ten chars.");
        // Stored twice on purpose: the second call has to replace the first node, and the count
        // after reading must still be 1.
        PutObjectMotion3ds(db, object);
        PutObjectMotion3ds(db, object);
        ReleaseObjectMotion3ds(&object);
        ASSERT_TRUE(db.Write(scratch / "object.3ds"));
    }
    const Database db(scratch / "object.3ds");
    EXPECT_EQ(GetObjectNodeCount3ds(db), 1u);
    kfmesh3ds* object = nullptr;
    // A node is looked up by name and instance joined with a dot, here "$$$DUMMY" and "group".
    GetObjectMotionByName3ds(db, "$$$DUMMY.group", &object);
    ASSERT_TRUE(object);
    EXPECT_EQ(object->morphsmooth, 24);
    EXPECT_EQ(object->pivot.z, 3);
    EXPECT_EQ(object->boundmax.z, 6);
    EXPECT_EQ(object->postrackflags, TrackLoops3ds);
    ASSERT_EQ(object->poskeycount, 2u);
    EXPECT_EQ(object->poskeys[1].time, 30u);
    EXPECT_EQ(object->poskeys[1].tension, 0.5f);
    EXPECT_EQ(object->positions[1].z, 9);
    // The test set no scale, so this is the start value from InitObjectMotion3ds, carried through
    // the file.
    EXPECT_EQ(object->scales[0].x, 1);
    EXPECT_STREQ(object->morphs[0].name, "ten chars.");
    EXPECT_EQ(object->hidekeycount, 2u);
    ReleaseObjectMotion3ds(&object);
    EXPECT_FALSE(HasFailed3ds());
}

TEST(Motion3ds, CamerasAndLightsComeWithTheirTargets) {
    const ScratchDirectory scratch;
    const Database db;
    kfcamera3ds* camera = nullptr;
    InitCameraMotion3ds(&camera, 1, 1, 1, 1);
    SetName3ds(camera->name, "cam");
    camera->fovs[0] = 50;
    camera->targetpositions[0] = {1, 2, 3};
    camera->targetflags2 = 5;
    PutCameraMotion3ds(db, camera);
    ReleaseCameraMotion3ds(&camera);
    kfspot3ds* spot = nullptr;
    // The last count is that of the target's keys. With 0 the spot light gets no target, which
    // decides below how it can be read.
    InitSpotlightMotion3ds(&spot, 1, 1, 1, 1, 1, 0);
    SetName3ds(spot->name, "spot");
    PutSpotlightMotion3ds(db, spot);
    ReleaseSpotlightMotion3ds(&spot);
    kfomni3ds* omni = nullptr;
    InitOmnilightMotion3ds(&omni, 1, 1);
    SetName3ds(omni->name, "omni");
    PutOmnilightMotion3ds(db, omni);
    ReleaseOmnilightMotion3ds(&omni);

    ASSERT_TRUE(db.Write(scratch / "lights.3ds"));
    const Database read(scratch / "lights.3ds");
    GetCameraMotionByIndex3ds(read, 0, &camera);
    ASSERT_TRUE(camera);
    EXPECT_EQ(camera->fovs[0], 50);
    EXPECT_EQ(camera->targetpositions[0].z, 3);
    EXPECT_EQ(camera->targetflags2, 5);
    ReleaseCameraMotion3ds(&camera);
    GetOmnilightMotionByIndex3ds(read, 0, &omni);
    ASSERT_TRUE(omni);
    EXPECT_EQ(omni->colors[0].g, 1);
    ReleaseOmnilightMotion3ds(&omni);

    // A spot light without a target is only read by its name.
    GetSpotlightMotionByIndex3ds(read, 0, &spot);
    // Releasing the record above has set the pointer to null, and a read that finds nothing must
    // leave it so.
    EXPECT_FALSE(spot);
    GetSpotlightMotionByName3ds(read, "spot", &spot);
    ASSERT_TRUE(spot);
    EXPECT_EQ(spot->falloffs[0], 90);
    EXPECT_EQ(spot->targetkeycount, 0u);
    ReleaseSpotlightMotion3ds(&spot);

    const Database copy;
    CopyCameraMotionByIndex3ds(copy, read, 0);
    // The target is stored in front of its camera. Both have the camera's name, and deleting by
    // that name has to remove the pair.
    EXPECT_EQ(GetChildTags(FindSection3ds(copy, KFDATA)),
              (std::vector<std::uint32_t>{KFHDR, TARGET_NODE_TAG, CAMERA_NODE_TAG}));
    DeleteCameraMotionByName3ds(copy, "cam");
    EXPECT_EQ(GetChildTags(FindSection3ds(copy, KFDATA)), (std::vector<std::uint32_t>{KFHDR}));
    EXPECT_FALSE(HasFailed3ds());
}

TEST(Motion3ds, ParentsAreFoundByTheirWholeNames) {
    const ScratchDirectory scratch;
    const Database db;
    // Here the dot belongs to the name itself, while the next node gets "Cube.02" from a name and
    // an instance. Parents are given as whole names, so both forms must be found.
    PutObject(db, "Cube.01", "", "");
    PutObject(db, "Cube", "02", "Cube.01");
    PutObject(db, "a", "", "Cube.01");
    PutObject(db, "b", "", "Cube.02");
    PutObject(db, "c", "", "nobody");
    PutObject(db, "d", "", "cam");
    kfcamera3ds* camera = nullptr;
    InitCameraMotion3ds(&camera, 1, 1, 1, 1);
    SetName3ds(camera->name, "cam");
    SetName3ds(camera->targetparent, "a");
    PutCameraMotion3ds(db, camera);
    ReleaseCameraMotion3ds(&camera);
    ASSERT_TRUE(db.Write(scratch / "tree.3ds"));

    const Database read(scratch / "tree.3ds");
    // Numbers follow the order in the file. Number 6 is the camera's target, whose parent "a" is
    // 2, and number 7 is the camera; "d" names "cam" and must get the camera, not the target that
    // comes first. An unknown parent such as "nobody" becomes -1.
    EXPECT_THAT(ListNodes(read), testing::ElementsAre("0 Cube.01 < -1", "1 Cube.02 < 0", "2 a < 0", "3 b < 1",
                                                      "4 c < -1", "5 d < 7", "6 cam < 2", "7 cam < -1"));
    kfmesh3ds* object = nullptr;
    GetObjectMotionByName3ds(read, "b", &object);
    ASSERT_TRUE(object);
    // The file holds just the number 1 for this parent; reading turns it back into the whole name.
    EXPECT_STREQ(object->parent, "Cube.02");
    ReleaseObjectMotion3ds(&object);
}

TEST(Motion3ds, NumbersOfFilesAreTakenAsTheyAre) {
    const ScratchDirectory scratch;
    // Ambient light is no part of the hierarchy, and numbers need no order.
    scratch.Write("numbered.3ds", MakeMeshFile("", MakeNode(AMBIENT_NODE_TAG, "$AMBIENT$", -1) +
                                                       MakeNode(OBJECT_NODE_TAG, "leaf", 3, MakeId(9)) +
                                                       MakeNode(OBJECT_NODE_TAG, "root", -1, MakeId(3)) +
                                                       MakeNode(OBJECT_NODE_TAG, "loop", 5, MakeId(5))));
    const Database numbered(scratch / "numbered.3ds");
    // The leaf comes before its parent, and "loop" is its own parent; neither may disturb the
    // parsing.
    EXPECT_THAT(ListNodes(numbered), testing::ElementsAre("9 leaf < 3", "3 root < -1", "5 loop < 5"));
    // Writing numbers the nodes anew by their places, so 9, 3 and 5 become 0, 1 and 2. The parents
    // have to follow: the leaf's 3 turns into 1, and the loop's 5 into 2.
    ASSERT_TRUE(numbered.Write(scratch / "again.3ds"));
    EXPECT_THAT(ListNodes(Database(scratch / "again.3ds")),
                testing::ElementsAre("0 leaf < 1", "1 root < -1", "2 loop < 2"));

    // Where one has none, their places count.
    scratch.Write("places.3ds", MakeMeshFile("", MakeNode(OBJECT_NODE_TAG, "root", -1, MakeId(7)) +
                                                     MakeNode(OBJECT_NODE_TAG, "leaf", 0)));
    // The root's number 7 is dropped too, because the leaf has none. By place the root is 0, which
    // is the parent the leaf asks for.
    EXPECT_THAT(ListNodes(Database(scratch / "places.3ds")),
                testing::ElementsAre("0 root < -1", "1 leaf < 0"));

    // Each node has one line, also when several have one number.
    scratch.Write("double.3ds", MakeMeshFile("", MakeNode(OBJECT_NODE_TAG, "a", -1, MakeId(0)) +
                                                     MakeNode(OBJECT_NODE_TAG, "b", 0, MakeId(0)) +
                                                     MakeNode(OBJECT_NODE_TAG, "c", 0, MakeId(1)) +
                                                     MakeNode(OBJECT_NODE_TAG, "d", 1, MakeId(2))));
    const Database twice(scratch / "double.3ds");
    ParseDb(twice);
    FILE* report = std::fopen((scratch / "report").c_str(), "w");
    // Both "a" and "b" have number 0, so "c" could hang below either, and "b" even below itself.
    // The tree takes the first bearer of the number, "a", and prints each of the four nodes once.
    PrintHierarchy(report);
    PrintNodeList(report);
    std::fclose(report);
    ReleaseNodeList();
    EXPECT_EQ(scratch.Read("report"), "a\n-b\n-c\n--d\nID:0\tName:a\tParent:-1\nID:0\tName:b\tParent:0\n"
                                      "ID:1\tName:c\tParent:0\nID:2\tName:d\tParent:1\n");
}

TEST(Motion3ds, MoreNodesThanNumbersAreRefused) {
    const ScratchDirectory scratch;
    const Database db;
    // The numbers are signed 16-bit values, so 0 to 32767 gives room for exactly 32768 nodes.
    for (int i = 0; i < 32768; ++i)
        PutObject(db, std::to_string(i).c_str(), "", "0");
    EXPECT_TRUE(db.Write(scratch / "many.3ds"));
    // This would be number 32768, which no longer fits, so the write has to fail instead of
    // storing a negative number.
    PutObject(db, "last", "", "0");
    EXPECT_FALSE(db.Write(scratch / "many.3ds"));
    EXPECT_EQ(ReturnErrorList3ds()->id, ERR_INVALID_DATA);
    ClearErrList3ds();
}

TEST(Motion3ds, SettingsOfTheKeyframer) {
    const ScratchDirectory scratch;
    const Database db;
    kfsets3ds* sets = nullptr;
    InitKfSets3ds(&sets);
    sets->keyinfo = {100, 7};
    sets->segment = {True3ds, 5, 50};
    PutKfSets3ds(db, sets);
    ASSERT_TRUE(db.Write(scratch / "sets.3ds"));

    // Settings that were changed are kept, though the file has others.
    const Database read(scratch / "sets.3ds");
    sets->keyinfo.animlength = 200;
    // Stored before anything else is read from this database, so the new length meets settings
    // that are still in the file.
    PutKeyInfo3ds(read, &sets->keyinfo);
    GetKfSets3ds(read, &sets);
    EXPECT_EQ(sets->keyinfo.animlength, 200u);
    // The length and the current frame come from the changed record, the segment from the file.
    EXPECT_EQ(sets->keyinfo.curframe, 7u);
    EXPECT_TRUE(sets->segment.use);
    EXPECT_EQ(sets->segment.end, 50u);

    const Database copy;
    CopyKfSets3ds(copy, read);
    sets->segment.use = False3ds;
    PutKfSegment3ds(copy, &sets->segment);
    // A segment that isn't used has no chunk, so storing it with use off removes the one that was
    // copied.
    EXPECT_EQ(GetChildTags(FindSection3ds(copy, KFDATA)), (std::vector<std::uint32_t>{KFHDR, KFCURTIME}));
    ReleaseKfSets3ds(&sets);
}
