/*
 * Stores meshes, cameras, lights, materials and scene settings, reads them back and compares the
 * fields. The usual path is an Init function, changes to the record, a Put function, a write to a
 * scratch file, and a Get function on a second database, so that a value has passed through the
 * bytes of a file. Other tests look at the chunks themselves, to see what a second store replaces,
 * or feed in chunks built by hand. Records are released after storing, and the pointer is then
 * used for the next one.
 */
#include "ozafilesdk/3dsftk/3dscamera.h"
#include "ozafilesdk/3dsftk/3dslight.h"
#include "ozafilesdk/3dsftk/3dsmatr.h"
#include "ozafilesdk/3dsftk/3dsmesh.h"
#include "ozafilesdk/3dsftk/3dsscene.h"
#include "tests/ozafilesdk/3dsftk/databasefile.h"

namespace {

using Tags = std::vector<std::uint32_t>;

chunk3ds* GetObject(database3ds* db, const char* name) {
    chunk3ds* object = nullptr;
    FindNamedObject3ds(db, name, &object);
    return object;
}

// The children of an object's own chunk, for a record that was stored as "new".
Tags GetObjectTags(database3ds* db, std::uint32_t tag) {
    return GetChildTags(FindBelow3ds(GetObject(db, "new"), tag));
}

// Stands in for an addition that the records know nothing of; it has to survive when the object is
// stored again.
void AddXData(database3ds* db, const char* name) { AddChunk3ds(GetObject(db, name), XDATA_SECTION); }

} // namespace

TEST(Mesh3ds, ComesBackWhole) {
    const ScratchDirectory scratch;
    {
        const Database db;
        mesh3ds* mesh = nullptr;
        // Room for four vertices and two faces; the flags ask for the arrays that a mesh can do
        // without.
        InitMeshObj3ds(&mesh, 4, 2, MeshTexVerts3ds | MeshSmoothGroups3ds | MeshVertexFlags3ds);
        // New faces start with the corners 0, 1 and 2, which the growing of the array further down
        // relies on as well.
        EXPECT_EQ(mesh->faces[1].b, 1);
        SetName3ds(mesh->name, "abcdefghij");
        mesh->vertices[3] = {1, 2, 3};
        mesh->texverts[2] = {0.5f, 0.25f};
        mesh->vflags[1] = 7;
        mesh->faces[1] = {3, 2, 1, FaceABVisable3ds | FaceUWrap3ds};
        // The highest of 32 bits, which would be lost if the groups were stored in fewer.
        mesh->smoothgroups[1] = 1u << 31;
        mesh->localmatrix[11] = 9;
        mesh->meshcolor = 6;
        mesh->hidden = mesh->frozen = mesh->usemapinfo = mesh->useboxmap = mesh->useproc = True3ds;
        SetName3ds(mesh->boxmap[5], "sixteen letters!");
        // The count has to be set before the call, which makes the array from it. The same goes
        // for procsize and procdata below.
        mesh->matgroupcount = 2;
        InitMeshObjField3ds(mesh, MeshMatGroups3ds);
        SetName3ds(mesh->matgroups[1].name, "red");
        mesh->matgroups[1].facecount = 1;
        // Gives group 1 room for one face index. Group 0 gets none and has to come back empty.
        InitMatArrayIndex3ds(mesh, 1, 1);
        mesh->matgroups[1].faceindices[0] = 1;
        mesh->procsize = 3;
        InitMeshObjField3ds(mesh, MeshProcData3ds);
        mesh->procdata[2] = 8;
        SetName3ds(mesh->procname, "grow.pxp");
        PutMesh3ds(db, mesh);
        RelMeshObj3ds(&mesh);
        ASSERT_TRUE(db.Write(scratch / "mesh.3ds"));
    }
    const Database db(scratch / "mesh.3ds");
    mesh3ds* mesh = nullptr;
    GetMeshByName3ds(db, "abcdefghij", &mesh);
    ASSERT_TRUE(mesh);
    EXPECT_EQ(mesh->vertices[3].z, 3);
    EXPECT_EQ(mesh->texverts[2].v, 0.25f);
    EXPECT_EQ(mesh->vflags[1], 7);
    EXPECT_EQ(mesh->faces[1].a, 3);
    EXPECT_EQ(mesh->faces[1].flag, FaceABVisable3ds | FaceUWrap3ds);
    EXPECT_EQ(mesh->smoothgroups[1], 1u << 31);
    EXPECT_EQ(mesh->localmatrix[11], 9);
    EXPECT_EQ(mesh->meshcolor, 6);
    // The flag matte was left alone and must not be switched on by its neighbours.
    EXPECT_TRUE(mesh->hidden && mesh->frozen && mesh->usemapinfo && mesh->useboxmap && mesh->useproc &&
                !mesh->matte);
    // The mapping was switched on without setting its values, so the start value 1 is what the
    // file holds.
    EXPECT_EQ(mesh->mapinfo.tiley, 1);
    EXPECT_STREQ(mesh->boxmap[5], "sixteen letters!");
    ASSERT_EQ(mesh->matgroupcount, 2);
    EXPECT_EQ(mesh->matgroups[0].facecount, 0);
    EXPECT_STREQ(mesh->matgroups[1].name, "red");
    EXPECT_EQ(mesh->matgroups[1].faceindices[0], 1);
    EXPECT_EQ(mesh->procdata[2], 8);
    EXPECT_STREQ(mesh->procname, "grow.pxp");

    // A record can be read into again, and its arrays grow with start values.
    GetMeshByIndex3ds(db, 0, &mesh);
    // The arrays still have two groups and two faces. The call below makes them longer from the
    // new counts: face 1 keeps its corner 3, face 2 gets the start corners, and group 4 has no
    // indices yet.
    mesh->matgroupcount = 5;
    mesh->facecount = 3;
    InitMeshObjField3ds(mesh, MeshMatGroups3ds | MeshFaces3ds);
    EXPECT_FALSE(mesh->matgroups[4].faceindices);
    EXPECT_EQ(mesh->faces[1].a, 3);
    EXPECT_EQ(mesh->faces[2].c, 2);
    RelMeshObj3ds(&mesh);
    EXPECT_FALSE(HasFailed3ds());
}

TEST(Mesh3ds, AShortSmoothGroupIsFilledUp) {
    const ScratchDirectory scratch;
    // Two faces of four 16-bit values take 16 bytes. The smoothing groups need 8 bytes for them
    // but have 4, so the second group is missing and has to be read as 0.
    const std::string faces =
        Bytes(std::uint16_t(2)) + std::string(16, '\0') + MakeChunk(SMOOTH_GROUP, Bytes(5u));
    scratch.Write("short.3ds",
                  MakeMeshFile(MakeChunk(NAMED_OBJECT,
                                         Text("a") + MakeChunk(N_TRI_OBJECT, MakeChunk(FACE_ARRAY, faces)))));
    const Database db(scratch / "short.3ds");
    mesh3ds* mesh = nullptr;
    GetMeshByIndex3ds(db, 0, &mesh);
    ASSERT_TRUE(mesh && mesh->smoothgroups);
    EXPECT_EQ(mesh->smoothgroups[0], 5u);
    EXPECT_EQ(mesh->smoothgroups[1], 0u);
    RelMeshObj3ds(&mesh);
}

// What is stored under one name replaces what was there, and keeps what other programs have added to it.
TEST(Objects3ds, OneNameOneObject) {
    const ScratchDirectory scratch;
    const Database db;
    mesh3ds* mesh = nullptr;
    // With no vertices and no faces, the array chunks are left out, which keeps the lists of tags
    // below short.
    InitMeshObj3ds(&mesh, 0, 0, 0);
    SetName3ds(mesh->name, "new");
    light3ds* light = nullptr;
    InitSpotlight3ds(&light);
    SetName3ds(light->name, "new");
    camera3ds* camera = nullptr;
    InitCamera3ds(&camera);
    SetName3ds(camera->name, "new");

    PutMesh3ds(db, mesh);
    EXPECT_EQ(GetObjectTags(db, N_TRI_OBJECT), (Tags{MESH_MATRIX, MESH_COLOR}));
    AddXData(db, "new");
    PutMesh3ds(db, mesh);
    EXPECT_EQ(GetObjectTags(db, N_TRI_OBJECT), (Tags{MESH_MATRIX, MESH_COLOR, XDATA_SECTION}));
    // From here the same name holds another kind of object. The chunks of the mesh must go, while
    // the added section moves on behind those of the camera, and then of the light.
    PutCamera3ds(db, camera);
    EXPECT_EQ(GetObjectTags(db, N_CAMERA), (Tags{CAM_RANGES, XDATA_SECTION}));
    PutSpotlight3ds(db, light);
    EXPECT_EQ(GetObjectTags(db, N_DIRECT_LIGHT),
              (Tags{COLOR_F, DL_OUTER_RANGE, DL_INNER_RANGE, DL_MULTIPLIER, DL_SPOTLIGHT, XDATA_SECTION}));
    // The spot light's part has chunks of its own. These two are what a record with start values
    // gives.
    EXPECT_EQ(GetObjectTags(db, DL_SPOTLIGHT), (Tags{DL_SPOT_ROLL, DL_RAY_BIAS}));
    // The counts are unsigned, so a sum of 0 means that each is 0. In particular a spot light may
    // not count as an omni light.
    EXPECT_EQ(GetMeshCount3ds(db) + GetCameraCount3ds(db) + GetOmnilightCount3ds(db), 0u);
    EXPECT_EQ(GetSpotlightCount3ds(db), 1u);

    // Names differ in case; an object of another kind is none by index, and an error where its chunk is read.
    SetName3ds(mesh->name, "New");
    PutMesh3ds(db, mesh);
    EXPECT_EQ(GetMeshCount3ds(db), 1u);
    mesh3ds* none = nullptr;
    GetMeshByName3ds(db, "new", &none);
    // "New" is the single mesh and has index 0, so index 1 is past the end. That gives null
    // without an error, like the wrong kind of object above.
    GetMeshByIndex3ds(db, 1, &none);
    EXPECT_FALSE(none || HasFailed3ds());
    // Here the chunk is handed over directly, so there is nothing to search, and a light in place
    // of a mesh is an error.
    GetMeshEntryChunk3ds(GetObject(db, "new"), &none);
    EXPECT_EQ(ReturnErrorList3ds()->id, ERR_WRONG_OBJECT);
    ClearErrList3ds();

    RelMeshObj3ds(&mesh);
    ReleaseLight3ds(&light);
    ReleaseCamera3ds(&camera);
}

TEST(Lights3ds, CamerasAndLightsComeBackWhole) {
    const ScratchDirectory scratch;
    {
        const Database db;
        camera3ds* camera = nullptr;
        InitCamera3ds(&camera);
        *camera = {"cam", {1, 2, 3}, {4, 5, 6}, 7, 48, True3ds, 8, 9};
        PutCamera3ds(db, camera);
        ReleaseCamera3ds(&camera);

        light3ds* light = nullptr;
        InitSpotlight3ds(&light);
        SetName3ds(light->name, "spot");
        light->off = light->spot->localshadow = light->spot->useprojector = True3ds;
        light->spot->shadowmapsize = 99;
        AddToNameList3ds(&light->exclude, "box");
        SetText3ds(light->spot->projector, "leaves in the wind.png");
        PutLight3ds(db, light);
        ReleaseLight3ds(&light);
        InitLight3ds(&light);
        SetName3ds(light->name, "omni");
        PutLight3ds(db, light);
        ReleaseLight3ds(&light);
        ASSERT_TRUE(db.Write(scratch / "lights.3ds"));
    }
    const Database db(scratch / "lights.3ds");
    camera3ds* camera = nullptr;
    GetCameraByIndex3ds(db, 0, &camera);
    ASSERT_TRUE(camera);
    EXPECT_EQ(camera->target.z, 6);
    EXPECT_EQ(camera->fov, 48);
    EXPECT_EQ(camera->farrange, 9);
    EXPECT_TRUE(camera->showcone);
    ReleaseCamera3ds(&camera);

    light3ds* light = nullptr;
    // The name exists, but it belongs to a spot light, so the search for an omni light finds
    // nothing.
    GetOmnilightByName3ds(db, "spot", &light);
    EXPECT_FALSE(light);
    GetSpotlightByIndex3ds(db, 0, &light);
    ASSERT_TRUE(light && light->spot);
    // The test didn't set castshadows, yet it has to be on after reading.
    EXPECT_TRUE(light->off && light->spot->castshadows && light->spot->localshadow);
    EXPECT_EQ(light->spot->shadowmapsize, 99);
    EXPECT_STREQ(light->spot->projector, "leaves in the wind.png");
    EXPECT_STREQ(light->exclude->names[0], "box");
    ReleaseLight3ds(&light);
    // When reading, spot lights are passed over: index 0 is "omni", though "spot" was stored
    // before it.
    GetOmnilightByIndex3ds(db, 0, &light);
    ASSERT_TRUE(light);
    EXPECT_STREQ(light->name, "omni");
    EXPECT_FALSE(light->spot);
    ReleaseLight3ds(&light);

    // Where lights are deleted, the index of an omni light counts all of them.
    DeleteOmnilightByIndex3ds(db, 0);
    // Index 0 was therefore the spot light, and the omni light is what remains.
    EXPECT_EQ(GetSpotlightCount3ds(db), 0u);
    EXPECT_EQ(GetOmnilightCount3ds(db), 1u);
    EXPECT_FALSE(HasFailed3ds());
}

TEST(Material3ds, ComesBackWhole) {
    const ScratchDirectory scratch;
    {
        const Database db;
        material3ds* material = nullptr;
        InitMaterial3ds(&material);
        SetName3ds(material->name, "sixteen letters!");
        // Colors are stored as bytes. 0.5 times 255 is 127.5 and is cut to 127, and 2 lies above
        // the range and comes back as 1.
        material->diffuse = {1, 0.5f, 2};
        material->shininess = 0.53f;
        material->xpfall = -0.125f;
        material->twosided = True3ds;
        bitmap3ds& bump = material->bumpmap.map;
        SetName3ds(bump.name, "a picture with a long name.png");
        bump.percent = 0.499f;
        bump.tiling = 3;
        bump.source = 4;
        bump.negative = True3ds;
        bump.voffset = 0.5f;
        bitmap3ds& mask = material->specularmap.mask;
        SetName3ds(mask.name, "mask.png");
        mask.tiling = 2;
        mask.source = 1;
        mask.sxpsize = 2;
        // The block has to be as long as sxpsize says, two bytes here.
        mask.sxpdata = static_cast<std::uint8_t*>(sm_calloc(__FILE__, __LINE__, 2, 1));
        mask.sxpdata[1] = 5;
        material->reflectmap.useautoreflect = material->reflectmap.flatmirror = True3ds;
        PutMaterial3ds(db, material);
        // The second store has to replace the first, as the count of 1 after reading shows.
        PutMaterial3ds(db, material);
        ReleaseMaterial3ds(&material);
        ASSERT_TRUE(db.Write(scratch / "material.3ds"));
    }
    const Database db(scratch / "material.3ds");
    ASSERT_EQ(GetMaterialCount3ds(db), 1u);
    material3ds* material = nullptr;
    GetMaterialByName3ds(db, "sixteen letters!", &material);
    ASSERT_TRUE(material);
    EXPECT_FALSE(HasFailed3ds()) << FirstErrorToString3ds().ToChars();
    EXPECT_EQ(material->diffuse.g, 127 / 255.0f);
    EXPECT_EQ(material->diffuse.b, 1);
    EXPECT_FLOAT_EQ(material->shininess, 0.53f);
    // Stored in whole percent and rounded: -12.5 becomes -13.
    EXPECT_FLOAT_EQ(material->xpfall, -0.13f);
    EXPECT_TRUE(material->twosided);
    EXPECT_STREQ(material->bumpmap.map.name, "a picture with a long name.png");
    // The strength of a map is cut to whole percent instead of rounded, so 49.9 becomes 49.
    EXPECT_FLOAT_EQ(material->bumpmap.map.percent, 0.49f);
    EXPECT_EQ(material->bumpmap.map.tiling, 3);
    EXPECT_EQ(material->bumpmap.map.source, 4);
    // No tint was set, so this is the start value.
    EXPECT_EQ(material->bumpmap.map.bluetint.b, 1);
    EXPECT_TRUE(material->bumpmap.map.negative);
    EXPECT_EQ(material->bumpmap.map.voffset, 0.5f);
    EXPECT_EQ(material->specularmap.mask.tiling, 2);
    EXPECT_EQ(material->specularmap.mask.source, 1);
    ASSERT_EQ(material->specularmap.mask.sxpsize, 2u);
    EXPECT_EQ(material->specularmap.mask.sxpdata[1], 5);
    EXPECT_TRUE(material->reflectmap.useautoreflect && material->reflectmap.flatmirror);
    EXPECT_FALSE(material->reflectmap.firstframeonly);
    // The test switched the automatic reflection on but gave no size; 100 is the start value.
    EXPECT_EQ(material->reflectmap.autoreflectsize, 100);
    ReleaseMaterial3ds(&material);
}

TEST(Material3ds, ReadsWhatOtherProgramsWrite) {
    const ScratchDirectory scratch;
    const std::string map = MakeChunk(MAT_TEXMAP, MakeChunk(MAT_MAPNAME, Text("wood.png")));
    // This color has just the linear form in bytes, and the next one has floats. The reader must
    // accept either.
    const std::string bytecolor = MakeChunk(MAT_DIFFUSE, MakeChunk(LIN_COLOR_24, "\xff\xff\xff"));
    const std::string floatcolor =
        MakeChunk(MAT_AMBIENT, MakeChunk(COLOR_F, Bytes(0.5f) + Bytes(0.5f) + Bytes(0.5f)));
    scratch.Write("material.3ds",
                  MakeMeshFile(MakeChunk(MAT_ENTRY, MakeChunk(MAT_NAME, Text("wood")) + bytecolor +
                                                        floatcolor + MakeChunk(MAT_SUPERSMP) + map)));
    const Database db(scratch / "material.3ds");
    material3ds* material = nullptr;
    GetMaterialByIndex3ds(db, 0, &material);
    // The position adds up: 22 bytes before the material, 6 for its header, 11 for the name, 15
    // for the color in bytes and 24 for the one in floats make 78.
    EXPECT_THAT(FirstErrorToString3ds().ToChars(), testing::HasSubstr("MAT_SUPERSMP at byte 78"));
    ReleaseMaterial3ds(&material);

    // Unknown chunks can be passed over.
    ClearErrList3ds();
    // The switch is global, so it is set back right after the call, before a failing check could
    // leave it on for other tests.
    ignoreftkerr3ds = True3ds;
    GetMaterialByIndex3ds(db, 0, &material);
    ignoreftkerr3ds = False3ds;
    // Passing over a chunk still records the error. The list has to be cleared, or the calls that
    // follow would fail.
    EXPECT_TRUE(HasFailed3ds());
    ClearErrList3ds();
    ASSERT_TRUE(material);
    EXPECT_EQ(material->diffuse.r, 1);
    EXPECT_EQ(material->ambient.r, 0.5f);
    // The map stands behind the unknown chunk, so its name shows that reading went on to the end.
    EXPECT_STREQ(material->texturemap.map.name, "wood.png");
    // The map has no chunk for its strength, so the start value for full strength holds.
    EXPECT_EQ(material->texturemap.map.percent, 1);
    ReleaseMaterial3ds(&material);
}

TEST(Scene3ds, SettingsComeBackOnce) {
    const ScratchDirectory scratch;
    const Database db;
    background3ds* background = nullptr;
    InitBackground3ds(&background);
    background->gradient3 = {1, 0.5f, 0.25f};
    meshset3ds* settings = nullptr;
    InitMeshSet3ds(&settings);
    settings->masterscale = 2.54f;
    PutMeshSet3ds(db, settings);
    // Each round stores into the same database, so a kind chosen earlier has to give way to the
    // next one. The last round takes the choice away again.
    for (const std::int32_t type :
         {BitmapBackground3ds, SolidBackground3ds, GradientBackground3ds, NoBackground3ds}) {
        background->type = type;
        PutBackground3ds(db, background);
        ASSERT_TRUE(db.Write(scratch / "scene.3ds"));
        const Database read(scratch / "scene.3ds");
        background3ds* found = nullptr;
        GetBackground3ds(read, &found);
        ASSERT_TRUE(found);
        EXPECT_EQ(found->type, type);
        EXPECT_STREQ(found->bitmap, "");
        EXPECT_EQ(found->gradientmid, 0.5f);
        // The gradient is kept whatever kind is in use, so switching the kind loses no settings.
        EXPECT_EQ(found->gradient3.b, 0.25f);
        ReleaseBackground3ds(&found);
        // One chunk tells which background is in use, and it is missing for NoBackground3ds.
        // Chunks left from an earlier round would raise the number above 11 or 12.
        const std::size_t count = 11 + (type != NoBackground3ds);
        EXPECT_EQ(GetChildTags(FindSection3ds(read, MDATA)).size(), count);
    }
    const Database copy;
    CopyMeshSet3ds(copy, db);
    // Released first, so that the values checked below can come from the copy alone.
    ReleaseMeshSet3ds(&settings);
    GetMeshSet3ds(copy, &settings);
    EXPECT_EQ(settings->masterscale, 2.54f);
    EXPECT_EQ(settings->shadowmapsize, 512);
    EXPECT_EQ(settings->ambient.g, 0.39216f);
    ReleaseMeshSet3ds(&settings);
    ReleaseBackground3ds(&background);
    EXPECT_FALSE(HasFailed3ds());
}
