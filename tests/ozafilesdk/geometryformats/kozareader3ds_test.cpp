/*
 * Imports 3DS files through the importer and compares the scenes with numbers worked out from the
 * files. The files come from three sources: samples, a database filled with records by the
 * toolkit, and chunks put together byte by byte for what the toolkit wouldn't write. Places are
 * expected as (x, z, -y) of the file's coordinates, multiplied by 2.54 unless rescaling is
 * switched off. Each test has a manager of its own, which holds the imported scenes until the
 * fixture is destroyed, so references to them stay valid unless a test clears the manager or
 * destroys a scene.
 */
#include "ozafilesdk/geometryformats/kozareader3ds.h"

#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/io/kozageometryplace.h"
#include "ozafilesdk/kozaimporter.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"
#include "ozafilesdk/scene/kozagloballightsettings.h"
#include "ozafilesdk/scene/kozascene.h"
#include "tests/kbaselib/limitedmemory.h"
#include "tests/ozafilesdk/3dsftk/databasefile.h"
#include "tests/token/projectfolder.h"

#include <array>
#include <cmath>

namespace ozaplugins_200602 {
namespace {

using Point = std::array<double, 3>;

/// Tests run in the folder above.
std::string GetSample(const char* name) { return std::string("3dsftk/samples/") + name; }

// The two Import methods differ in what they take for granted: one reports success and suits files
// that should be refused, the other makes a new scene and expects success. Both leave the
// importer's error text in mError.
class Reader3DSTest : public ProjectFolder {
protected:
    ~Reader3DSTest() override { mManager->DestroyKOzaSdkManager(); }

    bool Import(const std::string& path, KOzaScene& scene, KStreamOptions* options = nullptr) {
        KOzaImporter& importer = *mManager->CreateKOzaImporter();
        // The result isn't looked at here. A path that leads nowhere has to show in the result of
        // the import that follows.
        importer.Initialize(path.c_str());
        const bool isRead = importer.Import(scene, options);
        // The text is copied into a string of the fixture before the importer that supplies it is
        // destroyed.
        mError = importer.GetLastErrorString();
        mManager->DestroyKOzaImporter(&importer);
        return isRead;
    }
    KOzaScene& Import(const std::string& path, KStreamOptions* options = nullptr) {
        KOzaScene& scene = *mManager->CreateKOzaScene();
        // A failed expectation doesn't end the function, so the caller gets a scene in any case,
        // and the error text appears in the test's output.
        EXPECT_TRUE(Import(path, scene, options)) << mError;
        return scene;
    }

    /// The middle of each mesh in the world, at the start.
    static std::vector<Point> GetMeshPlaces(KOzaScene& scene) {
        std::vector<Point> places;
        // Visits the whole tree, so meshes count at any depth. Nodes without a mesh are passed
        // over.
        for (KOzaNodeWalk walk(scene.GetRootNode()); KOzaNode* node = walk.NextNode();) {
            const KOzaMesh* mesh = node->GetMesh();
            if (!mesh)
                continue;
            // Averages the points after moving them into the world. Each mesh needs at least one
            // point, because the sum is divided by their count.
            KOzaVector4 sum;
            for (int i = 0; i < mesh->GetControlPointsCount(); ++i)
                sum += node->GetGlobalFromCurrentTake(KTime()).MultT(mesh->GetControlPoints()[i]);
            sum /= mesh->GetControlPointsCount();
            places.push_back(Round(sum));
        }
        return places;
    }
    static Point Round(const KOzaVector4& vector) {
        // Keeps two decimals, so -0.8467 becomes -0.85. Adding 0.0 turns a negative zero into a
        // positive one; the two compare equal but are printed differently.
        return {std::round(vector[0] * 100) / 100 + 0.0, std::round(vector[1] * 100) / 100 + 0.0,
                std::round(vector[2] * 100) / 100 + 0.0};
    }

    KOzaSdkManager* mManager = KOzaSdkManager::CreateKOzaSdkManager();
    std::string mError;
};

// Three units are 3 * 2.54 = 7.62 in the scene. The file's Y becomes negative Z, which is why the
// second row of cubes is expected at -7.62, and the upper storey has its height in Y.
TEST_F(Reader3DSTest, SamplesOpenAsTheirProgramsShowThem) {
    // Two storeys of four cubes each, 3 units apart. They all are one mesh.
    EXPECT_THAT(GetMeshPlaces(Import(GetSample("cube_hierarchy.3ds"))),
                testing::UnorderedElementsAre(Point{0, 0, 0}, Point{7.62, 0, 0}, Point{0, 0, -7.62},
                                              Point{7.62, 0, -7.62}, Point{0, 7.62, 0}, Point{7.62, 7.62, 0},
                                              Point{0, 7.62, -7.62}, Point{7.62, 7.62, -7.62}));

    // Points of this one are stored where they stand, whatever pivots and matrices do on the way.
    KOzaScene& probe = Import(GetSample("marsglobalsurvr.3ds"));
    // Reads the same file a second time with the toolkit alone, so that what the reader made can
    // be compared with the raw records.
    const Database database(GetSample("marsglobalsurvr.3ds"));
    int triangleCount = 0;
    for (std::uint32_t i = 0; i < GetMeshCount3ds(database); ++i) {
        const auto record = ReadRecord3ds<mesh3ds>(GetMeshByIndex3ds, database, i);
        KOzaNode* node = probe.GetRootNode()->FindChild(record->name);
        ASSERT_TRUE(node && node->GetMesh());
        triangleCount += node->GetMesh()->GetPolygonCount();
        const point3ds& vertex = record->vertices[0];
        // Compares the first vertex of each mesh, once taken through the node's matrix and once
        // converted directly. They agree only if the offset that was taken out of the points is
        // put back by the node.
        EXPECT_EQ(
            Round(node->GetGlobalFromCurrentTake(KTime()).MultT(node->GetMesh()->GetControlPoints()[0])),
            Round({2.54 * vertex.x, 2.54 * vertex.z, -2.54 * vertex.y, 1}));
    }
    EXPECT_EQ(triangleCount, 7132);
}

/// A file with a mesh, a lamp and a camera that may have keyframer nodes.
class Made3DSTest : public Reader3DSTest {
protected:
    // Each test starts with these three objects in the database and no keyframer nodes. A test
    // adds what it needs before it writes the file.
    Made3DSTest() {
        PutBox("Box", 0);

        auto lamp = NewRecord3ds<light3ds>(InitSpotlight3ds);
        SetName3ds(lamp->name, "Lamp");
        lamp->position = {1, 2, 3};
        lamp->color = {1, 0.5, 0};
        lamp->spot->target = {4, 5, 6};
        lamp->spot->hotspot = 30;
        PutSpotlight3ds(mDatabase, lamp.get());

        auto camera = NewRecord3ds<camera3ds>(InitCamera3ds);
        SetName3ds(camera->name, "Eye");
        camera->position = {7, 8, 9};
        camera->fov = 60;
        PutCamera3ds(mDatabase, camera.get());
    }

    // The triangle's middle is at (10.33, 0.33, height) in the file. The matrix puts the mesh's
    // own origin at x = 10, so relative to that origin the middle is at 0.33 in x. Tests with a
    // keyframer node rely on this difference.
    void PutBox(const char* name, float height) {
        auto mesh = NewRecord3ds<mesh3ds>(InitMeshObj3ds, 3, 1, 0);
        SetName3ds(mesh->name, name);
        const point3ds vertices[] = {{10, 0, height}, {11, 0, height}, {10, 1, height}};
        std::copy_n(vertices, 3, mesh->vertices);
        // Nine numbers for the axes, which are left as they are, followed by the origin.
        constexpr float kMatrix[] = {1, 0, 0, 0, 1, 0, 0, 0, 1, 10, 0, 0};
        std::copy_n(kMatrix, 12, mesh->localmatrix);
        mesh->faces[0] = {0, 1, 2, 7};
        PutMesh3ds(mDatabase, mesh.get());
    }

    // Writes the whole database each time under the same file name and imports it into a new
    // scene. Scenes from earlier calls stay in the manager.
    KOzaScene& WriteAndImport(KStreamOptions* options = nullptr) {
        EXPECT_TRUE(mDatabase.Write(GetPath("made.3ds")));
        return Reader3DSTest::Import(GetPath("made.3ds"), options);
    }

    /// A node for the box that turns by these angles in degrees about the file's Z axis, ten frames each.
    KRecord3ds<kfmesh3ds> MakeTurns(const std::vector<double>& angles) {
        const auto count = static_cast<std::uint32_t>(angles.size());
        // Only rotation keys are made. Without position keys the node stays at the origin.
        auto motion = NewRecord3ds<kfmesh3ds>(InitObjectMotion3ds, 0, count, 0, 0, 0);
        SetName3ds(motion->name, "Box");
        for (std::uint32_t i = 0; i < count; ++i) {
            motion->rotkeys[i].time = 10 * i;
            // A rotation is an angle in radians followed by its axis. Each angle counts from the
            // key before it, not from the start.
            motion->rotations[i] = {static_cast<float>(angles[i] * M_PI / 180), 0, 0, 1};
        }
        return motion;
    }

    Database mDatabase;
};

TEST_F(Made3DSTest, WhatNoKeyframerNodeNamesStandsWhereItsObjectSays) {
    KStreamOptions3ds options;
    // Without rescaling, the numbers below are those of the file with the axes exchanged: the lamp
    // at (1, 2, 3) is expected at (1, 3, -2).
    options.SetOption(KStreamOptions3ds::kRescale, 0);
    KOzaScene& scene = WriteAndImport(&options);
    // No node moves the box, so its points stay where the file has them: 31 / 3 = 10.33 in X and
    // -1 / 3 = -0.33 in Z.
    EXPECT_THAT(GetMeshPlaces(scene), testing::ElementsAre(Point{10.33, 0, -0.33}));

    KOzaNode* lamp = scene.GetRootNode()->FindChild("Lamp");
    // Nothing below can be read without the lamp, its light and its target, so the test ends here
    // if one of them is missing.
    ASSERT_TRUE(lamp && lamp->GetLight() && lamp->GetTarget());
    KOzaVector4 T;
    KOzaColor color;
    EXPECT_EQ(Round(lamp->GetDefaultT(T)), (Point{1, 3, -2}));
    EXPECT_EQ(Round(lamp->GetTarget()->GetDefaultT(T)), (Point{4, 6, -5}));
    EXPECT_EQ(lamp->GetLight()->GetDefaultColor(color), KOzaColor(1, 0.5, 0, 1));
    EXPECT_EQ(lamp->GetLight()->GetDefaultConeAngle(), 30);
    // It shines down when it isn't turned, and the format multiplies matrices.
    EXPECT_EQ(lamp->GetPostTargetRotation()[2], 90);
    ETransformInheritType inheritance;
    lamp->GetTransformationInheritType(inheritance);
    EXPECT_EQ(inheritance, eInheritRSrs);
    KOzaNode* eye = scene.GetRootNode()->FindChild("Eye");
    ASSERT_TRUE(eye && eye->GetCamera());
    EXPECT_EQ(Round(eye->GetDefaultT(T)), (Point{7, 9, -8}));
    EXPECT_FLOAT_EQ(eye->GetCamera()->GetDefaultFieldOfView(), 60);

    EXPECT_STREQ(scene.GetCurrentTakeName(), "default take");
    // A still scene has five seconds.
    EXPECT_EQ(scene.GetTakeInfo("default take")->mLocalTimeSpan, KTimeSpan(KTime(), GetFrameTime3ds(150)));
}

TEST_F(Made3DSTest, NodesOfOneNameTakeItsObjectsInTurn) {
    // Made under a name that differs in one letter, at a height of 100, so that the two boxes can
    // be told apart by their place once they have the same name.
    PutBox("Cox", 100);
    auto motion = MakeTurns({0});
    PutObjectMotion3ds(mDatabase, motion.get());
    SetName3ds(motion->name, "Cox");
    PutObjectMotion3ds(mDatabase, motion.get());
    ASSERT_TRUE(mDatabase.Write(GetPath("made.3ds")));

    // The toolkit keeps names apart; other programs don't.
    std::string content = ReadFile("made.3ds");
    // Renames the mesh and its node alike. The new letter takes the place of the old one, so the
    // lengths stored in the chunks stay right. The search needn't move on by itself, as the
    // changed place no longer matches.
    for (std::size_t place = 0; (place = content.find("Cox", place)) != std::string::npos;)
        content[place] = 'B';
    WriteFile("cut.3ds", content);
    // The nodes stand at the origin, which leaves 0.3333 * 2.54 = 0.85 of each box's offset. The
    // second is 100 * 2.54 = 254 higher. If both nodes took the first object, both would be at
    // height 0.
    EXPECT_THAT(GetMeshPlaces(Import(GetPath("cut.3ds"))),
                testing::UnorderedElementsAre(Point{0.85, 0, -0.85}, Point{0.85, 254, -0.85}));
}

TEST_F(Made3DSTest, RotationsAddUpAndWheelsGoRound) {
    struct Case {
        std::vector<double> Turns;
        int Frame;
        double Angle; ///< about Y, which is the file's Z the other way round
    };
    // Two keys of 22.5 degrees make 45 at the second key. A full turn is -180 halfway and -360 at
    // its end rather than 0, and 270 degrees stay -270 instead of becoming 90 the other way.
    const Case cases[] = {{{45}, 0, -45},         {{22.5, 22.5}, 0, -22.5}, {{22.5, 22.5}, 10, -45},
                          {{0, 360, 0}, 5, -180}, {{0, 360, 0}, 10, -360},  {{0, 270, 0}, 10, -270}};
    for (const Case& motion : cases) {
        // The database is kept between the rounds, so the motion put last for the box has to be
        // the one that is read.
        PutObjectMotion3ds(mDatabase, MakeTurns(motion.Turns).get());
        KOzaScene& scene = WriteAndImport();
        KOzaNode* box = scene.GetRootNode()->FindChild("Box");
        KFCurve* curve = box->GetCurrentTakeNode()->GetEulerRotationY();
        // The tolerance of 5 degrees leaves room for the shape of the curve between keys, yet is
        // far too small to hide a lost turn or a wrong direction.
        EXPECT_NEAR(curve->Evaluate(GetFrameTime3ds(motion.Frame)), motion.Angle, 5) << motion.Frame;
    }
}

TEST_F(Made3DSTest, KeysCountInTheirOrderWithTheParametersThatTheyHave) {
    auto motion = NewRecord3ds<kfmesh3ds>(InitObjectMotion3ds, 5, 0, 0, 0, 0);
    SetName3ds(motion->name, "Box");
    // Frame 10 comes twice and frame 5 goes back. Sorting the keys and dropping the double would
    // leave four, at 0, 5, 10 and 20. Three are expected, so a key that goes back in time adds
    // none.
    constexpr std::uint32_t kFrames[] = {0, 10, 10, 5, 20};
    for (int i = 0; i < 5; ++i) {
        motion->poskeys[i].time = kFrames[i];
        motion->poskeys[i].tension = 0.5f;
        motion->poskeys[i].continuity = 0.75f;
        motion->poskeys[i].bias = 0.25f;
        // All keys have numbers for tension, continuity and bias, but the flags decide which of
        // them count. The last key has flags for tension and bias only, so its continuity of 0.75
        // must be read as 0, and the tension of the keys before it too.
        motion->poskeys[i].flags = i == 4 ? KeyUsesTension3ds | KeyUsesBias3ds : 0;
        motion->positions[i] = {float(i), 0, 0};
    }
    PutObjectMotion3ds(mDatabase, motion.get());
    const KOzaNode* box = WriteAndImport().GetRootNode()->FindChild("Box");
    const KFCurve& curve = *box->GetCurrentTakeNode()->GetTranslationX();
    ASSERT_EQ(curve.KeyGetCount(), 3);
    EXPECT_EQ(curve.KeyGetTime(2), GetFrameTime3ds(20));
    // The last key has position 4 in the file, which is rescaled like any other length.
    EXPECT_FLOAT_EQ(curve.KeyGetValue(2), 4 * 2.54f);
    using namespace ozaplugins_200602_KFCurve;
    EXPECT_EQ(curve.KeyGetDataFloat(1, eKFCurveTension), 0.0f);
    EXPECT_EQ(curve.KeyGetDataFloat(2, eKFCurveTension), 0.5f);
    EXPECT_EQ(curve.KeyGetDataFloat(2, eKFCurveContinuity), 0.0f);
    EXPECT_EQ(curve.KeyGetDataFloat(2, eKFCurveBias), 0.25f);
}

TEST_F(Made3DSTest, MaterialsAndSettingsSayWhatTheyDidThere) {
    // Makes two materials that differ in name, in the strength of their image and in its tiling.
    // The half-strength one is "Oak", the full one "Tin".
    for (const float percent : {0.5f, 1.0f}) {
        const KString name = percent == 1 ? "Tin" : "Oak";
        auto material = NewRecord3ds<material3ds>(InitMaterial3ds);
        SetName3ds(material->name, name);
        material->ambient = {0.2f, 0.4f, 0.6f};
        material->specular = {0, 1, 0};
        material->shinstrength = 0.3f;
        material->shininess = 0.25f;
        material->transparency = 0.25f;
        SetName3ds(material->texturemap.map.name, name + ".png");
        material->texturemap.map.percent = percent;
        material->texturemap.map.tiling = percent == 1 ? 1 : 2;
        PutMaterial3ds(mDatabase, material.get());
    }
    auto background = NewRecord3ds<background3ds>(InitBackground3ds);
    background->solid = {0.5f, 0.25f, 0.75f};
    PutBackground3ds(mDatabase, background.get());
    auto settings = NewRecord3ds<meshset3ds>(InitMeshSet3ds);
    settings->ambient = {0.75f, 0.5f, 0.25f};
    PutMeshSet3ds(mDatabase, settings.get());
    KOzaScene& scene = WriteAndImport();

    // No face uses these materials, so they are looked up in the manager and not through a mesh.
    const KOzaMaterial& oak = *mManager->FindKOzaMaterial("Oak");
    EXPECT_NEAR(oak.GetAmbient().mGreen, 0.4, 0.005);
    EXPECT_NEAR(oak.GetSpecular().mGreen, 0.4, 0.005);
    // The numbers needn't be those of the file: a shininess of 0.25 is expected as 0.5 here, and a
    // transparency of 0.25 as an opacity of 0.75. The tolerance of 0.005 allows for the rounding
    // of stored numbers.
    EXPECT_NEAR(oak.GetShininess(), 0.5, 0.005);
    EXPECT_NEAR(oak.GetOpacity(), 0.75, 0.005);
    for (const bool isOpaque : {false, true}) {
        const KOzaTexture& texture = *mManager->FindKOzaTexture(isOpaque ? "Tin.png" : "Oak.png");
        // The strength of the image becomes the texture's alpha. It also decides how the image
        // works with the material: at full strength the default use is expected, below it the one
        // that lets the material take part.
        EXPECT_NEAR(texture.GetDefaultAlpha(), isOpaque ? 1 : 0.5, 0.005);
        EXPECT_EQ(texture.GetWrapModeV(), isOpaque ? KOzaTexture::eRepeat : KOzaTexture::eClamp);
        EXPECT_EQ(texture.GetMaterialUse(),
                  isOpaque ? KOzaTexture::eDefaultMaterial : KOzaTexture::eModelMaterial);
    }
    EXPECT_NEAR(scene.GetGlobalLightSettings().GetAmbientColor().mGreen, 0.5, 0.005);
    // A scene has no background of its own here; the colour is looked for in one of the producer
    // cameras.
    const KOzaCamera& camera = *scene.GetGlobalCameraSettings().GetCameraProducerTop();
    EXPECT_NEAR(camera.GetDefaultBackgroundColor().mBlue, 0.75, 0.005);
}

TEST_F(Made3DSTest, FacesShareNormalsWithinTheirGroupsAndShowBothImages) {
    auto material = NewRecord3ds<material3ds>(InitMaterial3ds);
    SetName3ds(material->name, "Oak");
    material->diffuse = {1, 0.5, 0};
    // Half of the diffuse colour shines by itself: green is 0.5 * 0.5 = 0.25 in the last check of
    // this test.
    material->selfillumpct = 0.5;
    // Long and with blanks, to see that a file name comes back whole.
    SetName3ds(material->texturemap.map.name, "first image of it.png");
    SetName3ds(material->texture2map.map.name, "second.png");
    material->texturemap.map.tiling = 1;
    PutMaterial3ds(mDatabase, material.get());
    // Other programs add what they like.
    chunk3ds* entry = FindMatEntryByIndex3ds(mDatabase, 0);
    // A chunk with a tag of no known meaning has to be skipped without losing the material around
    // it.
    AddChunk3ds(entry, 0x7ABC);

    // A folded sheet: two triangles in one group, one across the fold, and one that leaves the mesh.
    auto mesh = NewRecord3ds<mesh3ds>(InitMeshObj3ds, 5, 4, MeshTexVerts3ds | MeshSmoothGroups3ds);
    SetName3ds(mesh->name, "Sheet");
    constexpr point3ds kVertices[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {0, 1, 1}};
    constexpr face3ds kFaces[] = {{0, 1, 2, 7}, {0, 2, 3, 7}, {3, 2, 4, 7}, {0, 1, 9, 7}};
    // Groups are bit masks, and faces share normals if they have a bit in common. The first two
    // faces do, the third has a different bit. The last face uses point 9 of a mesh with points 0
    // to 4.
    constexpr std::uint32_t kGroups[] = {1, 1, 2, 1};
    std::ranges::copy(kVertices, mesh->vertices);
    std::ranges::copy(kFaces, mesh->faces);
    std::ranges::copy(kGroups, mesh->smoothgroups);
    mesh->texverts[2] = {0.5, 0.25};
    // The order matters: the count is set before the array of groups is made, and each group's
    // array of faces is made before it is filled.
    mesh->matgroupcount = 1;
    InitMeshObjField3ds(mesh.get(), MeshMatGroups3ds);
    InitMatArrayIndex3ds(mesh.get(), 0, 2);
    SetName3ds(mesh->matgroups[0].name, "Oak");
    mesh->matgroups[0].facecount = 2;
    mesh->matgroups[0].faceindices[0] = 1;
    // The mesh has no face 700. The entry must be ignored, and the one before it must still count.
    mesh->matgroups[0].faceindices[1] = 700;
    PutMesh3ds(mDatabase, mesh.get());

    const KOzaNode* node = WriteAndImport().GetRootNode()->FindChild("Sheet");
    const KOzaMesh& sheet = *node->GetMesh();
    // The face with the missing point is left out, and the three others stay.
    EXPECT_EQ(sheet.GetPolygonCount(), 3);
    // The flat faces use points 0 to 3, and the face across the fold adds point 4. Points 2 and 3
    // lie on the fold and need a second normal, so each has a copy: 5 + 2 = 7.
    EXPECT_EQ(sheet.GetControlPointsCount(), 7);
    // The flat part looks along the file's Z, which is Y here, and the folded part along -Y, which
    // becomes Z. Normals averaged across the fold would be oblique.
    EXPECT_EQ(Round(sheet.GetNormals()[2]), (Point{0, 1, 0}));
    EXPECT_EQ(Round(sheet.GetNormals()[sheet.GetPolygonVertex(2, 1)]), (Point{0, 0, 1}));
    EXPECT_EQ(sheet.GetTextureUV()[sheet.GetTextureUVIndex(0, 2)], KOzaVector2(0.5, 0.25));

    // Gives the image at a face's first corner in one of the two layers, or an empty string if the
    // face has none there.
    const auto getImage = [&](int layer, int polygon) -> std::string {
        const auto& textures = *sheet.FindElement<KOzaLayerElementTexture>(layer);
        const int index = textures.FindCornerValue(sheet.GetCorner(polygon, 0));
        return index >= 0 ? textures.mDirectArray[index]->GetFileName() : "";
    };
    // The material was given to face 1 alone, so face 0 has no image in either layer and no
    // material below.
    EXPECT_EQ(getImage(0, 0) + getImage(1, 0), "");
    EXPECT_EQ(getImage(0, 1), "first image of it.png");
    EXPECT_EQ(getImage(1, 1), "second.png");
    const auto& materials = *sheet.FindElement<KOzaLayerElementMaterial>(0);
    EXPECT_EQ(materials.FindCornerValue(sheet.GetCorner(0, 0)), -1);
    EXPECT_NEAR(materials.mDirectArray[0]->GetEmissive().mGreen, 0.25, 0.005);
}

TEST_F(Reader3DSTest, ParentsAreFoundByTheirNumbers) {
    // A node chunk holds its number, then a header with the name, four bytes that are zero here,
    // and the parent's number. A parent of -1 stands for none.
    const auto makeNode = [](std::uint16_t tag, std::int16_t id, const char* name, std::int16_t parent) {
        const std::string header = Text(name) + Bytes(std::uint32_t(0)) + Bytes(parent);
        return MakeChunk(tag, MakeChunk(NODE_ID, Bytes(id)) + MakeChunk(NODE_HDR, header));
    };
    // A target stands for its camera. The last two stand below each other.
    WriteFile("nodes.3ds",
              MakeMeshFile(
                  "", makeNode(TARGET_NODE_TAG, 7, "Eye", -1) + makeNode(CAMERA_NODE_TAG, 3, "Eye", 9) +
                          makeNode(OBJECT_NODE_TAG, 9, "Same", -1) + makeNode(OBJECT_NODE_TAG, 4, "Same", 9) +
                          makeNode(OBJECT_NODE_TAG, 5, "Lens", 7) + makeNode(OBJECT_NODE_TAG, 1, "Hen", 2) +
                          makeNode(OBJECT_NODE_TAG, 2, "Egg", 1)));
    std::vector<std::string> nodes;
    // The root is the one node without a parent and isn't listed. The scene belongs to the
    // manager, so walking through it is fine after the call that returned it.
    for (KOzaNodeWalk walk(Import(GetPath("nodes.3ds")).GetRootNode()); KOzaNode* node = walk.NextNode();)
        if (node->GetParent())
            nodes.push_back(std::string(node->GetParent()->GetNameWithoutNameSpacePrefix()) + " > " +
                            node->GetNameWithoutNameSpacePrefix().ToChars());
    // The camera comes before its parent, number 9, so all numbers must be known before the tree
    // is built. "Lens" names the target's number 7 and lands below the camera. "Hen" and "Egg"
    // name each other; the ring is opened by putting "Egg" below the root.
    EXPECT_THAT(nodes,
                testing::UnorderedElementsAre("RootNode > Same", "Same > Same", "Same > Eye", "Eye > Lens",
                                              "RootNode > Eye.Target", "RootNode > Egg", "Egg > Hen"));
}

TEST_F(Reader3DSTest, ARefusedFileSaysWhereAndLeavesNothing) {
    // The array announces nine points and ends there. It begins at byte 28: four chunk headers
    // before it would be 24 bytes, but there are three of 6 bytes, 18, plus 4 for "Box" with its
    // zero and 6 for the mesh chunk, counted as 6 + 6 + 6 + 4 + 6.
    const std::string truncated = MakeChunk(
        M3DMAGIC,
        MakeChunk(MDATA,
                  MakeChunk(NAMED_OBJECT,
                            Text("Box") +
                                MakeChunk(N_TRI_OBJECT, MakeChunk(POINT_ARRAY, Bytes(std::uint16_t(9)))))));
    struct Case {
        std::string Content, Error;
    };
    const Case cases[] = {
        {"", "ERR_READING_FILE"}, {"solid cube", "no 3DS file"}, {truncated, "POINT_ARRAY at byte 28"}};
    KOzaScene& scene = Import(GetSample("suzanne.3ds"));
    // The scene already has content, so the count shows both what a refused file leaves behind and
    // what it takes away.
    const int nodeCount = mManager->GetKOzaNodeCount();
    for (const Case& file : cases) {
        WriteFile("bad.3ds", file.Content);
        EXPECT_FALSE(Import(GetPath("bad.3ds"), scene));
        EXPECT_THAT(mError, testing::HasSubstr(file.Error));
        EXPECT_EQ(mManager->GetKOzaNodeCount(), nodeCount);
        // A good file in between shows that a refusal doesn't hinder the next import. It makes a
        // scene of its own, the last in the manager, which is destroyed again with its nodes so
        // that the count is right for the next round.
        EXPECT_EQ(Import(GetSample("suzanne.3ds")).GetRootNode()->GetChildCount(), 1);
        mManager->DestroyKOzaScene(mManager->GetKOzaScene(mManager->GetKOzaSceneCount() - 1), true);
    }
    EXPECT_FALSE(Import(GetPath("none.3ds"), scene));
    EXPECT_THAT(mError, testing::HasSubstr("none.3ds"));
}

TEST_F(Made3DSTest, AnImportEndsWithTheMemory) {
    // The many points and texture vertices make the import need a lot of memory, while a single
    // face keeps it quick.
    auto mesh = NewRecord3ds<mesh3ds>(InitMeshObj3ds, 60000, 1, MeshTexVerts3ds);
    SetName3ds(mesh->name, "Large");
    PutMesh3ds(mDatabase, mesh.get());
    ASSERT_TRUE(mDatabase.Write(GetPath("large.3ds")));

    KOzaScene& scene = *mManager->CreateKOzaScene();
    bool isRead = false;
    // Declared after the file is written and the scene is made, so that the limit applies to the
    // imports and not to the preparations.
    const LimitedMemory memory;
    // Goes from 4 MiB up in steps of 256 KiB, so that memory runs out at a different place each
    // time, and stops at the first success. Reaching 64 MiB without one fails the test.
    for (std::size_t size = 4 << 20; !isRead && size < 64 << 20; size += 256 << 10) {
        // Filled up again for each attempt, as the one before has used it.
        LimitedMemory::BytesLeft = size;
        isRead = Import(GetPath("large.3ds"), scene);
        if (!isRead) {
            // Running out has to end in an error message, whichever part of the import notices it.
            EXPECT_THAT(mError, testing::ContainsRegex("Out of memory|Not enough memory"));
        }
    }
    EXPECT_TRUE(isRead);
}

TEST_F(Reader3DSTest, DamagedFilesEndInNothingWorse) {
    std::ifstream file(GetSample("cube_hierarchy.3ds"), std::ios::binary);
    const std::string content{std::istreambuf_iterator<char>(file), {}};
    // Every 32 bytes the file is cut off once and damaged twice. The results of the imports are
    // ignored on purpose, since some changes do no harm; what counts is that each call returns.
    for (std::size_t i = 0; i < content.size(); i += 32) {
        // Empties the manager before the new scene is made, because hundreds of scenes would pile
        // up otherwise. A scene from the round before mustn't be used after this.
        mManager->Clear();
        KOzaScene& scene = *mManager->CreateKOzaScene();
        WriteFile("cut.3ds", content.substr(0, i));
        Import(GetPath("cut.3ds"), scene);
        // Read as 16-bit numbers with the low byte first, these are 65535 and 32767, the largest
        // unsigned and signed values. They can land in counts, lengths, tags or coordinates alike.
        for (const char* bytes : {"\xFF\xFF", "\xFF\x7F"}) {
            std::string changed = content;
            WriteFile("changed.3ds", changed.replace(i, 2, bytes, 2));
            Import(GetPath("changed.3ds"), scene);
        }
    }
}

} // namespace
} // namespace ozaplugins_200602
