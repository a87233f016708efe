/*
 * Writes scenes to 3DS files, reads them back and compares the result with the scene, mostly
 * through FindDifferences. Some tests send the result through the writer again, as errors that add
 * up only show after several rounds. Others look at what the format can't hold: long names, large
 * meshes, and normals that must become smoothing. An export may rename nodes of the scene it is
 * given, so names are compared after it. The last test lets writing fail at many places and
 * expects the older file to survive.
 */
#include "ozafilesdk/geometryformats/kozawriter3ds.h"

#include "kbaselib/kpolygonsplitter.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/attributes/kozamarker.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"
#include "tests/ozafilesdk/3dsftk/databasefile.h"
#include "tests/ozafilesdk/geometryformats/geometryfilefixture.h"

#include <array>
#include <cmath>

namespace ozaplugins_200602 {
namespace {

class Writer3DSTest : public GeometryFileTest {
protected:
    // Keys and comparisons use whole frames of the format, so no difference comes from rounding a
    // time.
    static KTime GetFrame(int frame) { return GetFrameTime3ds(frame); }

    bool Export(const char* name) { return Export(mScene, name); }
    // Both overloads hide the one of the base class, which therefore has to be called by its full
    // name.
    bool Export(KOzaScene& scene, const char* name, KStreamOptions* options = nullptr) {
        return GeometryFileTest::Export(scene, name, KOzaExporter::e3ds, options);
    }
};

TEST_F(Writer3DSTest, KeepsWhereEverythingStandsWhateverPutsItThere) {
    // One chain: reference, Body, Sun, Arm, Hand. The reference is turned and scaled, and a light
    // without a mesh stands in the middle, so leaving out any link would move what hangs below it.
    KOzaNode* reference = AddNode("Oza_Root");
    reference->SetDefaultR({-90, 0, 20, 1});
    reference->SetDefaultS({3, 3, 3, 1});
    KOzaNode* body = AddNode("Body", reference, MakeMesh());
    body->SetDefaultS({2, 2, 2, 1});
    KOzaLight* sun = mManager->CreateKOzaLight();
    KOzaNode* between = AddNode("Sun", body, sun);
    sun->SetLightType(KOzaLight::eInfinite);
    between->SetDefaultT({1, 2, 3, 1});
    KOzaNode* arm = AddNode("Arm", between);
    KOzaNode* hand = AddNode("Hand", arm, MakeMesh());
    AddNode("Beside the reference", nullptr, MakeMesh())->SetDefaultT({5, 0, 0, 1});

    // What was asked for before a change is not what counts.
    hand->GetGlobalFromCurrentTake(GetFrame(0));
    const auto set = KOzaNode::eSourceSet;
    // From here on pivot, rotation before the animated one, order of axes and an offset of the
    // mesh alone each add to where things stand. The comparison is about the resulting places, so
    // the file may express them in other ways.
    body->SetRotationPivot(set, {1, 0, 0, 1});
    arm->SetPreRotation(set, {0, 40, 0, 1});
    arm->SetRotationActive(true);
    hand->SetRotationOrder(set, eEulerZYX);
    hand->SetRotationActive(true);
    hand->SetGeometricTranslation(set, {0, 0.5, 0, 1});

    // The take has to be current before its curves are asked for, as the nodes hand out those of
    // the current take.
    mScene.CreateTake("Walk");
    mScene.SetCurrentTake("Walk");
    for (KOzaNode* node : {body, arm, hand, between}) {
        KOzaTakeNode* take = node->GetCurrentTakeNode();
        for (KFCurve* curve :
             {take->GetTranslationX(), take->GetEulerRotationY(), take->GetEulerRotationZ()}) {
            curve->KeyInsertValue(GetFrame(0), 3);
            curve->KeyInsertValue(GetFrame(10), 50);
        }
    }
    // A second layer holds a key for the second channel of the translation. A writer that looks
    // only at the first layer would miss it.
    KFCurveNode* translation = hand->GetCurrentTakeNode()->FindTransformChannel("T");
    translation->SetMultiLayer(true);
    translation->CreateLayerAt(1);
    translation->LayerGet(1)->Get(1)->FCurveGet()->KeyInsertValue(GetFrame(0), 7);

    const SceneComparison atBothEnds{.Times = {GetFrame(0), GetFrame(10)}};
    // The import gets the same options as the export, so whatever a reference node or a rescaling
    // changes on the way out has to be undone on the way in.
    for (const bool hasReferenceNode : {true, false}) {
        for (const bool rescales : {false, true}) {
            KStreamOptions3ds options;
            options.SetOption(KStreamOptions3ds::kCreateReferenceNode, hasReferenceNode);
            options.SetOption(KStreamOptions3ds::kRescale, rescales);
            ASSERT_TRUE(Export(mScene, "body.3ds", &options)) << mExporter.GetLastErrorString();
            EXPECT_EQ(FindDifferences(mScene, Import("body.3ds", &options), atBothEnds), "");
        }
    }

    // Programs that know no motion see how it starts.
    const std::string still = GetPath("still.3ds");
    {
        // This is the file of the last round, rescaled and without a reference node. Without its
        // keyframe section only the places in the mesh section are left, so just frame 0 can be
        // compared.
        Database database(GetPath("body.3ds"));
        DeleteChunk3ds(FindSection3ds(database, KFDATA));
        ASSERT_TRUE(database.Write(still));
    }
    EXPECT_EQ(FindDifferences(mScene, Import("still.3ds"), {.Times = {GetFrame(0)}}), "");
}

TEST_F(Writer3DSTest, LightsAndCamerasKeepTheirPlaceAndWhatTheyLookAt) {
    KOzaNode* car = AddNode("Car", nullptr, MakeMesh());
    // The turn by 90 degrees about y takes the x axis of the car to -z, which matters for the lamp
    // below.
    car->SetDefaultT({10, 0, 0, 1});
    car->SetDefaultR({0, 90, 0, 1});
    KOzaCamera* camera = mManager->CreateKOzaCamera();
    KOzaNode* driver = AddNode("Driver", car, camera);
    driver->SetDefaultT({0, 2, 0, 1});
    camera->SetApertureMode(KOzaCamera::eVertical);
    camera->SetDefaultFieldOfView(40);
    camera->SetDefaultRoll(15);
    KOzaNode* tower = AddNode("Tower", nullptr, mManager->CreateKOzaMarker());
    tower->SetDefaultT({0, 50, 7, 1});
    // The tower is no child of the car, so the camera moves while the point it looks at stays.
    driver->SetTarget(tower);

    KOzaLight* lamp = mManager->CreateKOzaLight();
    KOzaNode* head = AddNode("Lamp", car, lamp);
    head->SetDefaultT({1, 0, 0, 1});
    // The lamp has no target of its own, only a direction; one has to be made from it.
    head->SetDefaultR({90, 0, 0, 1});
    lamp->SetLightType(KOzaLight::eSpot);
    lamp->SetDefaultColor({1, 0.5, 0, 1});
    lamp->SetDefaultIntensity(150);
    lamp->SetDefaultConeAngle(30);

    mScene.CreateTake("Drive");
    mScene.SetCurrentTake("Drive");
    KFCurve* way = car->GetCurrentTakeNode()->GetTranslationZ();
    // The car drives 100 along z, and its passengers have no keys for their places. Where they are
    // at frame 20 comes from the parent alone.
    way->KeyInsertValue(GetFrame(0), 0);
    way->KeyInsertValue(GetFrame(20), 100);
    KFCurve* angle = driver->GetCurrentTakeNode()->GetCameraFieldOfView();
    angle->KeyInsertValue(GetFrame(0), 40);
    angle->KeyInsertValue(GetFrame(20), 60);

    // Each file is made of what came out of the one before.
    KOzaScene* scene = &mScene;
    for (const char* name : {"first.3ds", "second.3ds"}) {
        SCOPED_TRACE(name);
        ASSERT_TRUE(Export(*scene, name));
        scene = &Import(name);
        // Car, camera and lamp, and a target for each of the last two. The second file must not
        // add targets to those of the first.
        EXPECT_EQ(scene->GetRootNode()->GetChildCount(true), 5);
        const auto find = [&](const char* node) { return scene->GetRootNode()->FindChild(node); };
        // Rounds to three decimals, so that places that went through the file can be compared
        // exactly. The const_cast is needed because the global matrix can't be asked for through a
        // const node.
        const auto getPlace = [&](const KOzaNode* node, int frame) {
            const KOzaVector4 T =
                const_cast<KOzaNode*>(node)->GetGlobalFromCurrentTake(GetFrame(frame)).GetT();
            return std::array{std::round(T[0] * 1000) / 1000, std::round(T[1] * 1000) / 1000,
                              std::round(T[2] * 1000) / 1000};
        };
        const KOzaNode* newDriver = find("Driver");
        const KOzaNode* newLamp = find("Lamp");
        ASSERT_TRUE(newDriver && newDriver->GetCamera() && newDriver->GetTarget());
        ASSERT_TRUE(newLamp && newLamp->GetLight() && newLamp->GetTarget());

        EXPECT_EQ(newDriver->GetParent(), find("Car"));
        EXPECT_EQ(getPlace(newDriver, 0), (std::array{10.0, 2.0, 0.0}));
        EXPECT_EQ(getPlace(newDriver, 20), (std::array{10.0, 2.0, 100.0}));
        EXPECT_EQ(getPlace(newDriver->GetTarget(), 20), (std::array{0.0, 50.0, 7.0}));
        // Frame 9 lies between the keys of the other curves; the roll never had any and must be
        // the same everywhere.
        EXPECT_NEAR(newDriver->GetCurrentTakeNode()->GetCameraRoll()->Evaluate(GetFrame(9)), 15, 1e-3);
        // The width is four thirds of the height: tan(a / 2) = 4 / 3 * tan(20 degrees).
        EXPECT_NEAR(newDriver->GetCurrentTakeNode()->GetCameraFieldOfView()->Evaluate(GetFrame(0)), 51.774,
                    1e-3);

        const KOzaLight& newLight = *newLamp->GetLight();
        KOzaColor color;
        EXPECT_EQ(newLight.GetDefaultColor(color), KOzaColor(1, 0.5, 0, 1));
        // An intensity above 100 must neither be cut off nor be lost in the colour.
        EXPECT_NEAR(newLight.GetDefaultIntensity(), 150, 1e-3);
        EXPECT_NEAR(newLight.GetDefaultConeAngle(), 30, 1e-3);
        // One along x inside the car is -1 along z outside: (10, 0, 0 - 1), and 100 further at
        // frame 20.
        EXPECT_EQ(getPlace(newLamp, 20), (std::array{10.0, 0.0, 99.0}));
        // The turns of lamp and car together point the beam along -x, and the target lies ten
        // units ahead on it: 10 - 10 = 0.
        EXPECT_EQ(getPlace(newLamp->GetTarget(), 20), (std::array{0.0, 0.0, 99.0}));
    }
}

TEST_F(Writer3DSTest, MaterialsAndImagesLookTheSameAgainAndAgain) {
    // One face shows nothing, two have an image, and coordinates differ where faces meet.
    KOzaMesh* mesh = MakeMesh();
    mesh->InitMaterialIndices(KOzaLayerElement::eByPolygon);
    mesh->InitTextureIndices(KOzaLayerElement::eByPolygon);
    mesh->InitTextureUVIndices(KOzaLayerElement::eByPolygonVertex);
    mesh->InitTextureUV(12);
    // The index arrays are filled directly, one entry for each face. Materials become -1, 0, 1, 2
    // and images -1, 0, 1, -1, so there is a face with neither, two with both and one with a
    // material alone.
    KArrayTemplate<int>& looks = mesh->FindElement<KOzaLayerElementMaterial>(0)->mIndexArray;
    KArrayTemplate<int>& images = mesh->FindElement<KOzaLayerElementTexture>(0)->mIndexArray;
    for (int face = 0; face < 4; ++face) {
        looks.Add(face - 1);
        images.Add(face > 0 && face < 3 ? face - 1 : -1);
        for (int corner = 0; corner < 3; ++corner) {
            // Each corner has a coordinate of its own, and u depends on the face. Corners that
            // share a point still need different coordinates, so the writer has to double the
            // points there.
            mesh->GetTextureUV()[3 * face + corner] = {0.1 * face, 0.3 * corner};
            mesh->SetTextureUVIndex(face, corner, 3 * face + corner);
        }
    }
    for (int i = 0; i < 3; ++i) {
        // All three have the same long name and differ only in green. Shortening the names must
        // not merge them.
        KOzaMaterial* material = mManager->CreateKOzaMaterial("A long name of its own");
        material->SetDiffuse({0.8, 0.2 * i, 0.2, 1});
        // Half the diffuse colour in each channel, so a single factor of 0.5 is enough to describe
        // it.
        material->SetEmissive({0.4, 0.1 * i, 0.1, 1});
        material->SetSpecular({0.5, 0.4, 0.3, 1});
        material->SetShininess(0.6);
        material->SetOpacity(0.75);
        mesh->AM(material);
    }
    for (const std::string folder : {"oak", "tin"}) {
        std::filesystem::create_directory(GetPath(folder));
        // Both images are called wood.png and differ only by folder. What is found under one name
        // must not stand in for the other.
        WriteFile(folder + "/wood.png", "An image of " + folder);
        KOzaTexture* texture = mManager->CreateKOzaTexture(folder.c_str());
        texture->SetFileName(GetPath(folder + "/wood.png").c_str());
        texture->SetTranslation(0.2, 0.7);
        texture->SetScale(2, 3);
        texture->SetRotation(0, 0, 30);
        mesh->AT(texture);
    }
    AddNode("Chest", nullptr, mesh);

    KOzaScene* scene = &mScene;
    for (const char* name : {"first.3ds", "second.3ds", "third.3ds"}) {
        SCOPED_TRACE(name);
        ASSERT_TRUE(Export(*scene, name));
        scene = &Import(name);
        // Compared with the first scene, not with the one of the round before, so small losses
        // can't add up unseen.
        EXPECT_EQ(FindDifferences(mScene, *scene), "");

        const KOzaMesh& found = *scene->GetRootNode()->GetChild(0)->GetMesh();
        const KOzaMaterial& material = *found.GM(0);
        // The tolerance of 0.01 leaves room for values stored in steps of a percent or of 1/255,
        // about 0.004. The placement of the image below has to be much closer.
        EXPECT_NEAR(material.GetShininess(), 0.6, 0.01);
        EXPECT_NEAR(material.GetSpecular().mRed, 0.5, 0.01);
        EXPECT_NEAR(material.GetEmissive().mRed, 0.4, 0.01);
        const KOzaTexture& texture = *found.GT(0);
        EXPECT_NEAR(texture.GetTranslationU(), 0.2, 1e-5);
        EXPECT_NEAR(texture.GetTranslationV(), 0.7, 1e-5);
        EXPECT_NEAR(texture.GetScaleV(), 3, 1e-5);
        EXPECT_NEAR(texture.GetRotationW(), 30, 1e-5);
    }
}

TEST_F(Writer3DSTest, ImagesNeedNoMaterial) {
    KOzaMesh* mesh = MakeMesh();
    mesh->InitTextureIndices(KOzaLayerElement::eAllSame);
    // One index for the whole mesh, as the mapping is eAllSame.
    mesh->FindElement<KOzaLayerElementTexture>(0)->mIndexArray.Add(0);
    KOzaTexture* texture = mManager->CreateKOzaTexture("Wood");
    texture->SetFileName("/pictures/wood.png");
    mesh->AT(texture);
    AddNode("Poster", nullptr, mesh);
    ASSERT_TRUE(Export(mScene, "poster.3ds"));
    const KOzaMesh& found = *Import("poster.3ds").GetRootNode()->GetChild(0)->GetMesh();
    // In the file an image hangs on a material, so one is made to carry it.
    ASSERT_TRUE(found.GTC() == 1 && found.GMC() == 1);
    // A neutral grey: 150 / 255 is about 0.588.
    EXPECT_NEAR(found.GM(0)->GetDiffuse().mRed, 0.588, 0.005);
    EXPECT_NEAR(found.GM(0)->GetAmbient().mRed, 0.588, 0.005);
}

TEST_F(Writer3DSTest, NamesFitIntoTheFileAndStayUnique) {
    constexpr int kCount = 1100;
    // Enough equal beginnings to need numbers of four digits. Each node stands at its own x, so a
    // mix-up of names would show as a difference in place.
    for (int i = 0; i < kCount; ++i)
        AddNode(("Cylinder of the gate " + std::to_string(i)).c_str(), nullptr, MakeMesh())
            ->SetDefaultT({1.0 * i, 0, 0, 1});
    // The second Box needs a number, but Box1 already belongs to the third node.
    for (const char* name : {"Box", "Box", "Box1"})
        AddNode(name, nullptr, MakeMesh())->SetDefaultT({0, 10, 0, 1});
    KOzaNode* cube = AddNode("Cube.01", nullptr, MakeMesh());
    cube->SetDefaultT({0, 20, 0, 1});
    // Handle has to find its parent again by a name that itself has a dot and digits.
    KOzaNode* handle = AddNode("Handle", cube, MakeMesh());
    KOzaNode* eye = AddNode("The camera on the cube", cube, mManager->CreateKOzaCamera());
    const KOzaNode* apples = AddNode("Gartenäpfel");
    mScene.GetGlobalCameraSettings().SetDefaultCamera("The camera on the cube");

    ASSERT_TRUE(Export("names.3ds"));
    const auto getName = [&](int child) { return mScene.GetRootNode()->GetChild(child)->GetName(); };
    // The exported scene itself bears the new names. Ten characters are the limit: "Cylinde"
    // leaves room for three digits, and with 1000 one more letter has to go. "Gartenäpfel" ends
    // before its first letter outside ASCII.
    EXPECT_STREQ(getName(0), "Model::Cylinde");
    EXPECT_STREQ(getName(1), "Model::Cylinde1");
    EXPECT_STREQ(getName(1000), "Model::Cylind1000");
    EXPECT_STREQ(apples->GetName(), "Model::Garten");
    // The settings refer to the camera by name, so they have to follow when the node is renamed.
    EXPECT_STREQ(mScene.GetGlobalCameraSettings().GetDefaultCamera(), eye->GetNameWithoutNameSpacePrefix());
    KOzaScene& scene = Import("names.3ds");
    EXPECT_EQ(FindDifferences(mScene, scene), "");
    const KOzaNode* newHandle = scene.GetRootNode()->FindChild(handle->GetName());
    ASSERT_TRUE(newHandle);
    EXPECT_STREQ(newHandle->GetParent()->GetName(), "Model::Cube.01");
}

TEST_F(Writer3DSTest, WhatDoesNotFitIsToldAndLeftOut) {
    AddNode("Small", nullptr, MakeMesh());
    KOzaMesh* mesh = MakeMesh();
    // The format counts points in 16 bits, so 65535 is the most a mesh can have.
    mesh->InitControlPoints(70000);
    AddNode("Large", nullptr, mesh);
    ASSERT_TRUE(Export("large.3ds"));
    KString message;
    mExporter.GetMessage(message);
    EXPECT_THAT(message.ToChars(), testing::HasSubstr("\"Large\""));
    const KOzaNode* root = Import("large.3ds").GetRootNode();
    EXPECT_TRUE(root->FindChild("Small")->GetMesh());
    // Only the mesh is left out; the node is still found and keeps its place in the scene.
    EXPECT_FALSE(root->FindChild("Large")->GetMesh());

    // With nothing else to show, the older file is worth more.
    Find(mScene, "Small").SetNodeAttribute(nullptr);
    WriteFile("large.3ds", "older file");
    EXPECT_FALSE(Export("large.3ds"));
    EXPECT_THAT(mExporter.GetLastErrorString(), testing::HasSubstr("\"Large\""));
    EXPECT_EQ(ReadFile("large.3ds"), "older file");
}

TEST_F(Writer3DSTest, HardEdgesStayHardWhereverFacesMeet) {
    // A crumpled sheet, of which each triangle has a direction of its own, and is 30 ahead of the one below
    // it. As bent squares, both halves of each have its direction.
    constexpr int kSize = 15;
    for (const int cornerCount : {3, 4}) {
        KOzaMesh* sheet = mManager->CreateKOzaMesh();
        sheet->InitControlPoints((kSize + 1) * (kSize + 1));
        for (int i = 0; i < sheet->GetControlPointsCount(); ++i)
            sheet->GetControlPoints()[i].Set(i % (kSize + 1), i / (kSize + 1), i * i % 11 * 0.1, 1);
        for (int i = 0; i < kSize * kSize; ++i) {
            // For i = 16, row 1 and column 1, first is 1 * 16 + 1 = 17 and the others are 18, 34
            // and 33.
            const int first = i / kSize * (kSize + 1) + i % kSize;
            const int others[] = {first + 1, first + kSize + 2, first + kSize + 1};
            // With three corners this runs twice and splits the square along its diagonal, into
            // 17, 18, 34 and 17, 34, 33. With four it runs once.
            for (int start = 0; start + cornerCount <= 4; ++start) {
                sheet->BeginPolygon(-1, -1, -1);
                sheet->AddPolygon(first, -1);
                for (int k = 0; k < cornerCount - 1; ++k)
                    sheet->AddPolygon(others[start + k], -1);
            }
        }

        // Text files round their normals.
        KArrayTemplate<KOzaVector4> normals;
        KSdkVector<KOzaVector4> points;
        for (int i = 0; i < sheet->GetPolygonCount(); ++i) {
            sheet->GetPolygonPoints(i, points);
            KOzaVector4 normal = GetPolygonNormal(cornerCount, [&](int k) { return points[k]; });
            normal.Normalize();
            // Moves each normal by up to 0.00005 per axis, so it no longer equals the one computed
            // from the points. The faces have to count as flat all the same.
            for (int axis = 0; axis < 3; ++axis)
                normal[axis] = std::round(normal[axis] * 1e4) / 1e4;
            // The normal is repeated for each corner, in the order of the corners, as
            // eByPolygonVertex expects.
            for (int k = 0; k < cornerCount; ++k)
                normals.Add(normal);
        }
        sheet->InitNormals(normals.GetCount());
        sheet->SetNormalsMappingMode(KOzaLayerElement::eByPolygonVertex);
        std::copy(normals.begin(), normals.end(), sheet->GetNormals());
        // Takes away the sheet of the round before. The new one isn't part of the scene yet and
        // stays untouched.
        mScene.Clear();
        AddNode("Sheet", nullptr, sheet);

        // Corners that share a point are smooth there.
        ASSERT_TRUE(Export("sheet.3ds"));
        // 15 * 15 squares of two triangles with three points each are 1350. A smaller number would
        // mean that faces with different directions share a point and look smooth there.
        EXPECT_EQ(FindMesh(Import("sheet.3ds"), "Sheet").GetControlPointsCount(), 6 * kSize * kSize);
    }
}

TEST_F(Writer3DSTest, SlightlyCurvedGroundStaysInOnePiece) {
    constexpr int kSize = 15;
    KOzaMesh* ground = mManager->CreateKOzaMesh();
    ground->InitControlPoints(kSize * kSize);
    ground->InitNormals(kSize * kSize);
    ground->SetNormalsMappingMode(KOzaLayerElement::eByControlPoint);
    for (int i = 0; i < kSize * kSize; ++i) {
        const int x = i % kSize, y = i / kSize;
        // The height grows with the square of x, so the slope is 4e-5 * x, and the normal is
        // (-slope, 0, 1) before it is normalized. A face differs from the normals at its corners
        // by a slope of only 2e-5.
        ground->GetControlPoints()[i].Set(x, y, 2e-5 * x * x, 1);
        ground->GetNormals()[i].Set(-4e-5 * x, 0, 1, 0);
        ground->GetNormals()[i].Normalize();
        // A square is made at its last point, from points that are already there; those of the
        // first row and column have no square behind them. Point 16 gives 0, 1, 16, 15.
        if (x == 0 || y == 0)
            continue;
        ground->BeginPolygon(-1, -1, -1);
        for (const int point : {i - kSize - 1, i - kSize, i, i - 1})
            ground->AddPolygon(point, -1);
    }
    AddNode("Ground", nullptr, ground);
    ASSERT_TRUE(Export("ground.3ds"));
    // Each of the 225 points is still there once: differences this small must not split the
    // surface into hard edges.
    EXPECT_EQ(FindMesh(Import("ground.3ds"), "Ground").GetControlPointsCount(), kSize * kSize);
}

TEST_F(Writer3DSTest, AFullDiskCostsNothing) {
    AddNode("Arm", nullptr, MakeMesh());
    ASSERT_TRUE(Export("scene.3ds"));
    const std::string content = ReadFile("scene.3ds");
    WriteFile("scene.3ds", "older file");
    // Lets the space run out every 50 bytes, from the very start to just before the end. Each time
    // the export has to report failure, leave the older file as it was, and leave no second file
    // in the folder.
    for (std::size_t size = 0; size < content.size(); size += 50) {
        const FullDisk disk(size);
        EXPECT_FALSE(Export("scene.3ds"));
        EXPECT_EQ(ReadFile("scene.3ds"), "older file");
        EXPECT_EQ(CountFiles(), 1);
    }

    // Nothing stays behind that would spoil the next one, not even for a reader of the same file.
    EXPECT_FALSE(Export("no such folder/scene.3ds"));
    ASSERT_TRUE(Export("scene.3ds"));
    // The same bytes as before all the failures, so the same scene gives the same file.
    EXPECT_EQ(ReadFile("scene.3ds"), content);
    KOzaImporter& importer = *mManager->CreateKOzaImporter();
    importer.Initialize(GetPath("scene.3ds").c_str());
    // The importer has the file open while the next export replaces it. Old and new content are
    // equal here, so the test shows that the import still works, not which of them it reads.
    ASSERT_TRUE(importer.FileOpen());
    ASSERT_TRUE(Export("scene.3ds"));
    KOzaScene& scene = *mManager->CreateKOzaScene();
    EXPECT_TRUE(importer.Import(scene));
    EXPECT_EQ(FindDifferences(mScene, scene), "");
}

} // namespace
} // namespace ozaplugins_200602
