#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/io/kozascenerenamer.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "tests/ozafilesdk/collada/colladafixture.h"
#include "tests/ozafilesdk/scenecomparison.h"
#include "tests/token/projectfolder.h"

#include <cstring>
#include <filesystem>
#include <libxml/xmlmemory.h>
#include <set>

namespace ozaplugins_200602 {
namespace {

using ozaplugins_200602_KBaselib::KStringList;

constexpr auto kSourceSet = KOzaNode::eSourceSet;

KTime GetTime(double seconds) {
    KTime time;
    time.SetSecondDouble(seconds);
    return time;
}

/// What is written comes back.
class ColladaFilesTest : public ColladaTest {
protected:
    /// A grid of squares in the XY plane, with normals that tell their corners apart.
    KOzaMesh& AddSquares(KOzaNode& node, int count) {
        KOzaMesh& mesh = *mManager->CreateKOzaMesh();
        mesh.InitControlPoints(2 * count + 2);
        for (int i = 0; i < mesh.GetControlPointsCount(); ++i)
            mesh.GetControlPoints()[i].Set(i / 2, i % 2, 0, 1);
        auto& normals = mesh.GetOrCreateLayer(0)->GetOrCreate<KOzaLayerElementNormal>();
        normals.mMappingMode = KOzaLayerElement::eByPolygonVertex;
        for (int i = 0; i < count; ++i) {
            mesh.BeginPolygon(-1, -1, -1);
            for (const int corner : {0, 2, 3, 1}) {
                mesh.AddPolygon(2 * i + corner, -1);
                normals.mDirectArray.Add({0, 0.001 * normals.mDirectArray.GetCount(), 1, 0});
            }
            mesh.EndPolygon();
        }
        node.SetNodeAttribute(&mesh);
        return mesh;
    }

    KOzaNode& AddJoint(const char* name, KOzaNode& parent) {
        KOzaNode* joint = CreateNode(name, &parent);
        KOzaSkeleton* skeleton = mManager->CreateKOzaSkeleton();
        skeleton->SetSkeletonType(KOzaSkeleton::eLimbNode);
        joint->SetNodeAttribute(skeleton);
        return *joint;
    }

    /// Ties points to a joint where both stand now.
    void Bind(KOzaNode& meshNode, KOzaNode& joint, const std::vector<double>& weights) {
        KOzaLink* link = mManager->CreateKOzaLink();
        link->SetLinkMode(KOzaLink::eTotal1);
        link->SetLink(&joint);
        link->SetTransformMatrix(meshNode.GetGlobalFromDefaultTake());
        link->SetTransformLinkMatrix(joint.GetGlobalFromDefaultTake());
        for (std::size_t i = 0; i < weights.size(); ++i) {
            if (weights[i] != 0)
                link->AddControlPointIndex(static_cast<int>(i), weights[i]);
        }
        meshNode.GetMesh()->AddLink(link);
    }

    KFCurve& Animate(KFCurve* curve, const std::vector<std::pair<double, float>>& keys) {
        for (const auto& [seconds, value] : keys)
            curve->KeyInsertValue(GetTime(seconds), value);
        return *curve;
    }

    static std::string GetTextWithoutDates(const std::string& text) {
        return text.substr(text.find("</modified>"));
    }
};

TEST_F(ColladaFilesTest, AnEmptySceneIsADocument) {
    KOzaScene& loaded = Reload(*mScene);
    EXPECT_EQ(loaded.GetRootNode()->GetChildCount(), 0);
    EXPECT_STREQ(loaded.GetCurrentTakeName(), "Take 001");
    EXPECT_NE(loaded.GetTakeInfo("Take 001"), nullptr);
}

TEST_F(ColladaFilesTest, FilesOfOtherProgramsArriveWhole) {
    const struct {
        const char* Name;
        int MaterialCount;
        int LinkCount;
        KOzaVector4 BoxCentre; ///< in the world, where the skin was bound
    } kSamples[] = {{"box_nested_animation", 1, 1, {-100, 100, -100, 0}},
                    {"box_with_double_skeleton", 0, 4, {-69.76614, 94.66415, 16.93059, 0}}};
    for (const auto& [name, materialCount, linkCount, centre] : kSamples) {
        SCOPED_TRACE(name);
        const std::string path = "collada/samples/" + std::string(name) + ".dae";
        KOzaScene& first = Load(path);
        KOzaScene& second = Reload(first);
        for (KOzaScene* scene : {&first, &second}) {
            KOzaNode& box = Find(*scene, "Cube");
            ASSERT_NE(box.GetMesh(), nullptr);
            EXPECT_EQ(box.GetMesh()->GetPolygonCount(), 12);
            EXPECT_EQ(box.GetMesh()->GetNormalsCount(), 36);
            EXPECT_EQ(box.GetMesh()->GMC(), materialCount);
            EXPECT_LT(box.GetGlobalFromDefaultTake().GetT().Distance(centre), 0.05);
            ASSERT_EQ(box.GetMesh()->GetLinkCount(), linkCount);
            for (int i = 0; i < linkCount; ++i) {
                // The joints stand where they were bound.
                KOzaLink& link = *box.GetMesh()->GetLink(i);
                KOzaXMatrix bound;
                link.GetTransformLinkMatrix(bound);
                const KOzaXMatrix& now = link.GetLink()->GetGlobalFromDefaultTake();
                for (int row = 0; row < 4; ++row)
                    EXPECT_LT(bound.GetRow(row).Distance(now.GetRow(row)), 0.05) << i;
            }
        }
        // In this system's documents, '_' stands for ':' but for one node.
        KOzaScene& expected = Load(path);
        KOzaSceneRenamer(expected).RenameFor(KOzaSceneRenamer::eFromUnderlined);
        Find(expected, "Oza:Root").SetName("Oza_Root", true);
        EXPECT_EQ(FindDifferences(expected, second, {.Nodes = true, .PlaceTolerance = 0.05}), "");
    }
}

TEST_F(ColladaFilesTest, TransformsComeBackInEveryOrder) {
    KOzaNode& group = *CreateNode("Group", mScene->GetRootNode());
    group.SetDefaultS({1, 2, 1, 1});
    for (int order = eEulerXYZ; order <= eEulerZYX; ++order) {
        KOzaNode& node = *CreateNode(("Order" + std::to_string(order)).c_str(), &group);
        node.SetRotationOrder(kSourceSet, static_cast<ERotationOrder>(order));
        node.SetRotationActive(true);
        node.SetTransformationInheritType(eInheritRSrs);
        node.SetDefaultT({1, 2, 3, 1});
        node.SetDefaultR({0, 120, 0, 1});
        node.SetDefaultS({1, 2, 3, 1});
        node.SetPreRotation(kSourceSet, {10, 20, 30, 0});
        node.SetRotationPivot(kSourceSet, {1, 0, 2, 0});
        node.SetRotationOffset(kSourceSet, {0, 1, 0, 0});
        node.SetScalingPivot(kSourceSet, {0, 3, 1, 0});
        node.SetScalingOffset(kSourceSet, {2, 0, 0, 0});
    }
    // Rotations that the scene ignores stay out, and joints make up for what is above them.
    KOzaNode& ignored = *CreateNode("Ignored", &group);
    ignored.SetTransformationInheritType(eInheritRSrs);
    ignored.SetRotationOrder(kSourceSet, eEulerZYX);
    ignored.SetPreRotation(kSourceSet, {10, 20, 30, 0});
    ignored.SetDefaultR({10, 20, 30, 1});
    KOzaNode& joint = AddJoint("Joint", group);
    joint.SetTransformationInheritType(eInheritRrs);
    joint.SetDefaultR({10, 20, 30, 1});

    mScene->CreateTake("Walk");
    mScene->SetCurrentTake("Walk");
    for (int order = eEulerXYZ; order <= eEulerZYX; ++order)
        Animate(group.GetChild(order)->GetCurrentTakeNode()->GetEulerRotationX(), {{0, 0}, {1, 50}});

    KOzaScene& loaded = Reload(*mScene);
    const SceneComparison comparison{.Nodes = true, .Times = {GetTime(0), GetTime(0.3), GetTime(1)}};
    EXPECT_EQ(FindDifferences(*mScene, loaded, comparison), "");
    KOzaVector4 angles;
    for (int order = eEulerXYZ; order <= eEulerZYX; ++order) {
        EXPECT_EQ(Find(loaded, "Group").GetChild(order)->GetDefaultR(angles), KOzaVector4(0, 120, 0, 0));
    }
    ETransformInheritType type;
    Find(loaded, "Joint").GetTransformationInheritType(type);
    EXPECT_EQ(type, eInheritRrs);
}

TEST_F(ColladaFilesTest, SkinsKeepTheirJointsApart) {
    // The joints of both arms bear the same names.
    for (const char* side : {"Left", "Right"}) {
        KOzaNode& group = *CreateNode(side, mScene->GetRootNode());
        group.SetDefaultT({*side == 'L' ? 10.0 : -10.0, 0, 0, 1});
        group.SetDefaultR({33.3, 0, 77.7, 1});
        KOzaNode& upper = AddJoint("upper arm", group);
        upper.SetDefaultR({0, 0, 40, 1});
        KOzaNode& lower = AddJoint("lower arm", upper);
        lower.SetDefaultT({0, 5, 0, 1});
        lower.SetDefaultR({30, 40, 50, 1});
        lower.SetDefaultS({1, 2, 1, 1});
        KOzaNode& skin = *CreateNode("Skin", &group);
        skin.SetDefaultT({0, 0, 7, 1});
        CreateNode("Badge", &skin);
        AddSquares(skin, 2);
        Bind(skin, upper, {1, 0.5, 0.25, 0, 0, *side == 'L' ? 0.125 : 1});
        Bind(skin, lower, {0, 0.5, 0.75, 1, 1, 0});
    }
    KOzaScene& loaded = Reload(*mScene);
    const std::string text = mFolder.Read("scene.dae");
    Load(mFolder / "scene.dae"); // a second scene of the manager has joints of the same names

    for (int side = 0; side < 2; ++side) {
        KOzaNode* group = mScene->GetRootNode()->GetChild(side);
        KOzaNode* loadedGroup = loaded.GetRootNode()->GetChild(side);
        KOzaNode& skin = *loadedGroup->GetChild(1);
        const KOzaXMatrix& place = group->GetChild(1)->GetGlobalFromDefaultTake();
        EXPECT_LT(skin.GetGlobalFromDefaultTake().GetT().Distance(place.GetT()), 1e-4);
        ASSERT_NE(skin.GetMesh(), nullptr);
        ASSERT_EQ(skin.GetMesh()->GetLinkCount(), 2);
        for (int i = 0; i < 2; ++i) {
            KOzaLink& expected = *group->GetChild(1)->GetMesh()->GetLink(i);
            KOzaLink& found = *skin.GetMesh()->GetLink(i);
            EXPECT_EQ(found.GetLink(),
                      i == 0 ? loadedGroup->GetChild(0) : loadedGroup->GetChild(0)->GetChild(0));
            KOzaXMatrix a, b;
            EXPECT_LT(
                expected.GetTransformLinkMatrix(a).GetT().Distance(found.GetTransformLinkMatrix(b).GetT()),
                1e-4);
            EXPECT_LT(a.GetS().Distance(b.GetS()), 1e-4);
            ASSERT_EQ(found.GetControlPointIndicesCount(), expected.GetControlPointIndicesCount());
            for (int j = 0; j < found.GetControlPointIndicesCount(); ++j) {
                EXPECT_EQ(found.GetControlPointIndices()[j], expected.GetControlPointIndices()[j]);
                EXPECT_EQ(found.GetControlPointWeights()[j], expected.GetControlPointWeights()[j]);
            }
        }
    }
    EXPECT_EQ(loaded.GetPoseCount(), 2);

    // Writing changes nothing that is written.
    Save(*mScene);
    EXPECT_EQ(GetTextWithoutDates(mFolder.Read("scene.dae")), GetTextWithoutDates(text));
}

TEST_F(ColladaFilesTest, ShapesBelongToTheirMeshes) {
    // Both meshes have a shape of one name; the second has a skin as well.
    for (const double height : {1.0, 2.0}) {
        KOzaNode& node = *CreateNode(height == 1 ? "First" : "Second", mScene->GetRootNode());
        KOzaMesh& mesh = AddSquares(node, 2);
        mesh.InitMaterialIndices(KOzaLayerElement::eByPolygon);
        for (const char* name : {"Red", "Blue"})
            mesh.AM(mManager->CreateKOzaMaterial(name));
        // The document has the polygons in the order of their materials.
        for (const int material : {1, 0})
            mesh.GetLayer(0)->GetMaterials()->mIndexArray.Add(material);
        if (height == 2)
            Bind(node, AddJoint("Bone", *mScene->GetRootNode()), {1, 1, 1, 1, 1, 1});
        for (const char* name : {"smile", "blink"}) {
            KOzaShape* shape = mManager->CreateKOzaShape();
            shape->Copy(mesh);
            shape->GetControlPoints()[*name == 's' ? 1 : 4][2] = height;
            mesh.AddShape(shape, name);
        }
        mesh.SetDefaultShape(0, 25);
    }
    mScene->CreateTake("Walk");
    mScene->SetCurrentTake("Walk");
    KOzaNode& second = Find(*mScene, "Second");
    Animate(second.GetMesh()->GetShapeChannel(second.GetCurrentTakeNode(), 1), {{0, 0}, {1, 100}});

    KOzaScene& loaded = Reload(*mScene);
    EXPECT_EQ(loaded.GetRootNode()->GetChildCount(), 3);
    for (const double height : {1.0, 2.0}) {
        KOzaMesh& mesh = *Find(loaded, height == 1 ? "First" : "Second").GetMesh();
        ASSERT_EQ(mesh.GetShapeCount(), 2);
        EXPECT_EQ(mesh.GetDefaultShape(0), 25);
        EXPECT_EQ(mesh.GetLinkCount(), height == 1 ? 0 : 1);
        for (int shape = 0; shape < 2; ++shape) {
            // Each corner has a point of its own now, in the mesh and in its shapes.
            ASSERT_EQ(mesh.GetShape(shape)->GetControlPointsCount(), mesh.GetControlPointsCount());
            for (int i = 0; i < mesh.GetControlPointsCount(); ++i) {
                const KOzaVector4& point = mesh.GetControlPoints()[i];
                const bool isMoved = point == KOzaVector4(shape == 0 ? 0 : 2, shape == 0 ? 1 : 0, 0, 0);
                EXPECT_EQ(mesh.GetShape(shape)->GetControlPoints()[i],
                          point + KOzaVector4(0, 0, isMoved ? height : 0, 0));
            }
        }
    }
    KOzaNode& node = Find(loaded, "Second");
    const KFCurve* curve = node.GetMesh()->GetShapeChannel(node.GetCurrentTakeNode(), 1);
    EXPECT_EQ(curve->KeyGetCount(), 2);
    EXPECT_EQ(curve->KeyGetValue(1), 100);
}

TEST_F(ColladaFilesTest, MaterialsAndImagesStayOnTheirPolygons) {
    mFolder.Write("brick 1.png", "picture");
    KOzaNode& node = *CreateNode("Wall", mScene->GetRootNode());
    KOzaMesh& mesh = AddSquares(node, 5);
    KOzaMaterial* plaster = mManager->CreateKOzaMaterial("Plaster");
    plaster->SetDiffuse({1, 0.5, 0.25, 1});
    plaster->SetOpacity(0.5);
    KOzaMaterial* brick = mManager->CreateKOzaMaterial("Brick");
    brick->SetShininess(0.25);
    brick->SetDiffuse(KOzaColor()); // behind an image, a colour is white
    auto& materials = mesh.GetLayer(0)->GetOrCreate<KOzaLayerElementMaterial>();
    materials.mMappingMode = KOzaLayerElement::eByPolygon;
    materials.mReferenceMode = KOzaLayerElement::eIndexToDirect;
    KOzaTexture* texture = mManager->CreateKOzaTexture("Bricks");
    texture->SetFileName((mFolder / "brick 1.png").c_str());
    texture->SetWrapMode(KOzaTexture::eClamp, KOzaTexture::eRepeat);
    texture->SetMaterialUse(KOzaTexture::eModelMaterial);
    auto& textures = mesh.GetLayer(0)->GetOrCreate<KOzaLayerElementTexture>();
    textures.mMappingMode = KOzaLayerElement::eByPolygon;
    textures.mDirectArray.Add(texture);
    auto& UVs = mesh.GetLayer(0)->GetOrCreate<KOzaLayerElementUV>();
    UVs.mMappingMode = KOzaLayerElement::eByControlPoint;
    for (int i = 0; i < mesh.GetControlPointsCount(); ++i)
        UVs.mDirectArray.Add({i * 0.125, 0.5});
    materials.mDirectArray.Add(plaster);
    materials.mDirectArray.Add(brick);
    for (const int index : {0, 1, 1, 0, 1}) {
        materials.mIndexArray.Add(index);
        textures.mIndexArray.Add(index - 1);
    }
    // One square shows the same material without the image.
    textures.mIndexArray[4] = -1;
    // The geometry stands beside its node, and shows its other side.
    node.SetGeometricTranslation(kSourceSet, {0, 0, 5, 0});
    node.SetGeometricScaling(kSourceSet, {-1, 1, 1, 0});

    KOzaScene& loaded = Reload(*mScene);
    EXPECT_EQ(FindDifferences(*mScene, loaded), "");
    KOzaMesh& found = *Find(loaded, "Wall").GetMesh();
    EXPECT_EQ(found.GetPolygonCount(), 5);
    ASSERT_EQ(found.GTC(), 1);
    EXPECT_EQ(found.GT(0)->GetNameWithoutNameSpacePrefix(), "Bricks");
    EXPECT_EQ(found.GT(0)->GetWrapModeU(), KOzaTexture::eClamp);
    EXPECT_STREQ(found.GT(0)->GetRelativeFileName(), "brick 1.png");
    EXPECT_EQ(found.GM(found.GMI("Brick"))->GetShininess(), 0.25);
    EXPECT_EQ(mManager->GetKOzaTextureCount(), 2);
    EXPECT_EQ(mManager->GetKOzaMaterialCount(), 5);
}

TEST_F(ColladaFilesTest, CamerasAndLightsLookWhereTheyDid) {
    const auto add = [&](const char* name, KOzaNodeAttribute* attribute, const KOzaVector4& postRotation) {
        KOzaNode& node = *CreateNode(name, mScene->GetRootNode());
        node.SetNodeAttribute(attribute);
        node.SetTransformationInheritType(eInheritRSrs);
        node.SetRotationActive(true);
        node.SetPostRotation(kSourceSet, postRotation);
        node.SetDefaultT({1, 2, 3, 1});
        node.SetDefaultR({10, 20, 30, 1});
        return &node;
    };
    KOzaCamera* camera = mManager->CreateKOzaCamera();
    add("Camera", camera, {0, -90, 0, 0});
    camera->SetApertureMode(KOzaCamera::eFocalLength);
    camera->SetDefaultFocalLength(35);
    const double aspect =
        camera->GetApertureHeight() / (camera->GetApertureWidth() * camera->GetSqueezeRatio());
    KOzaLight* light = mManager->CreateKOzaLight();
    light->SetLightType(KOzaLight::eSpot);
    add("Spot", light, {-90, 0, 0, 0});
    light->SetDefaultColor({0.25, 0.5, 1, 1});
    light->SetDefaultIntensity(150);
    light->SetDefaultConeAngle(40);
    // What is turned otherwise, or has something below it, takes two nodes in the document.
    add("Turned", mManager->CreateKOzaCamera(), {10, 20, 30, 0});
    KOzaCamera* plan = mManager->CreateKOzaCamera();
    plan->SetProjectionType(KOzaCamera::eOrthographic);
    plan->SetOrthoZoom(2.5);
    add("Plan", plan, {0, -90, 0, 0});
    KOzaNode* bearer = add("Bearer", mManager->CreateKOzaCamera(), {0, -90, 0, 0});
    CreateNode("Below", bearer)->SetTransformationInheritType(eInheritRSrs);

    mScene->CreateTake("Walk");
    mScene->SetCurrentTake("Walk");
    KOzaTakeNode& take = *Find(*mScene, "Camera").GetCurrentTakeNode();
    Animate(take.GetCameraFocalLength(), {{0, 35}, {1, 50}});
    Animate(Find(*mScene, "Spot").GetCurrentTakeNode()->GetColorG(), {{0, 0.5f}, {1, 1}});

    KOzaScene& loaded = Reload(*mScene);
    EXPECT_EQ(FindDifferences(*mScene, loaded, {.Nodes = true}), "");
    EXPECT_EQ(Find(loaded, "Turned").GetPostRotation(kSourceSet), KOzaVector4(10, 20, 30, 0));

    const auto getAngle = [&](double focalLength) {
        const double angle = camera->ComputeFieldOfView(focalLength) * M_PI / 360;
        return std::atan(std::tan(angle) * aspect) * 360 / M_PI;
    };
    KOzaNode& found = Find(loaded, "Camera");
    EXPECT_EQ(found.GetCamera()->GetApertureMode(), KOzaCamera::eVertical);
    EXPECT_NEAR(found.GetCamera()->GetDefaultFieldOfView(), getAngle(35), 1e-4);
    EXPECT_NEAR(found.GetCurrentTakeNode()->GetCameraFieldOfView()->KeyGetValue(1), getAngle(50), 1e-4);
    EXPECT_EQ(Find(loaded, "Plan").GetCamera()->GetProjectionType(), KOzaCamera::eOrthographic);
    EXPECT_EQ(Find(loaded, "Plan").GetCamera()->GetOrthoZoom(), 2.5);

    KOzaNode& spot = Find(loaded, "Spot");
    EXPECT_EQ(spot.GetLight()->GetLightType(), KOzaLight::eSpot);
    EXPECT_EQ(spot.GetLight()->GetDefaultIntensity(), 150);
    EXPECT_EQ(spot.GetLight()->GetDefaultConeAngle(), 40);
    KOzaColor color;
    EXPECT_EQ(spot.GetLight()->GetDefaultColor(color), KOzaColor(0.25, 0.5, 1, 1));
    EXPECT_EQ(spot.GetCurrentTakeNode()->GetColorG()->KeyGetValue(1), 1);
    EXPECT_EQ(spot.GetCurrentTakeNode()->GetColorB()->KeyGetCount(), 0);
}

TEST_F(ColladaFilesTest, KeysStayOnTheirFramesWithTheirSlopes) {
    KOzaNode& node = *CreateNode("Node", mScene->GetRootNode());
    mScene->CreateTake("Walk");
    mScene->SetCurrentTake("Walk");
    KFCurve& curve = *node.GetCurrentTakeNode()->GetEulerRotationY();
    const KTime times[] = {KTime(0), KTime(KTime::kTicksPerSecond / 30),
                           KTime(KTime::kTicksPerSecond * 3601)};
    for (const KTime time : times)
        curve.KeyInsertValue(time, 5);
    curve.KeySetTangeantMode(0, ozaplugins_200602_KFCurve::kTangeantUser);
    curve.KeySetRightDerivative(0, 30);
    curve.KeySetRightTangeantWeightedMode(0, true);
    curve.KeySetRightTangeantWeight(0, 0.5);
    curve.KeySetInterpolation(1, ozaplugins_200602_KFCurve::kCurveLinear);

    KOzaScene& loaded = Reload(*mScene);
    const KFCurve& found = *Find(loaded, "Node").GetCurrentTakeNode()->GetEulerRotationY();
    ASSERT_EQ(found.KeyGetCount(), 3);
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(found.KeyGetTime(i), times[i]) << i;
    EXPECT_NEAR(found.KeyGetRightDerivative(0), 30, 1e-3);
    EXPECT_EQ(found.KeyGetInterpolation(1), ozaplugins_200602_KFCurve::kCurveLinear);
    EXPECT_EQ(loaded.GetTakeInfo("Take 001")->mLocalTimeSpan.GetStop(), times[2]);
}

TEST_F(ColladaFilesTest, NamesSurviveWhatADocumentCannotHold) {
    for (const char* name : {"a&b", "1x", "B\xe4r", "Twin", "Twin"})
        CreateNode(name, mScene->GetRootNode());
    mScene->SetSceneInfo(mManager->CreateKOzaSceneInfo());
    mScene->GetSceneInfo()->mAuthor = "M\xfcller & \x01Sons <x>";
    EXPECT_EQ(Save(*mScene, "new/folder/a%41.dae"), "");
    KOzaScene& loaded = Load(mFolder / "new/folder/a%41.dae");
    EXPECT_EQ(loaded.GetSceneInfo()->mAuthor, "M\xc3\xbcller & Sons <x>");
    const char* kNames[] = {"a:b", "_1x", "B\xc3\xa4r", "Twin", "Twin1"};
    ASSERT_EQ(loaded.GetRootNode()->GetChildCount(), 5);
    for (int i = 0; i < 5; ++i)
        EXPECT_EQ(loaded.GetRootNode()->GetChild(i)->GetNameWithoutNameSpacePrefix(), kNames[i]);
}

TEST_F(ColladaFilesTest, ModelsOfOtherFormatsKeepTheirMaterials) {
    mFolder.Write("brick.png", "picture");
    mFolder.Write("wall.mtl",
                  "newmtl Brick\nKd 1 1 1\nd 0.5\nmap_Kd brick.png\nnewmtl Plaster\nKd 1 0.5 0.25\n");
    mFolder.Write("wall.obj", "mtllib wall.mtl\nv 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nvt 0 0\nvt 1 0\nvt 1 1\n"
                              "usemtl Brick\nf 1/1 2/2 3/3\nusemtl Plaster\nf 1 3 4\n");
    KOzaScene& scene = Load(mFolder / "wall.obj");
    KOzaScene& loaded = Reload(scene);
    const KOzaMesh& mesh = *Find(loaded, "default").GetMesh();
    const int brick = mesh.GMI("Brick"), plaster = mesh.GMI("Plaster");
    ASSERT_GE(std::min(brick, plaster), 0);
    EXPECT_EQ(mesh.GM(brick)->GetOpacity(), 0.5);
    EXPECT_EQ(mesh.GM(plaster)->GetDiffuse(), KOzaColor(1, 0.5, 0.25, 1));
    ASSERT_EQ(mesh.GTC(), 1);
    EXPECT_TRUE(std::filesystem::equivalent(mesh.GT(0)->GetFileName(), mFolder / "brick.png"));
}

TEST_F(ColladaFilesTest, NoTwoElementsShareAnId) {
    // A joint, a skin, a camera, materials and images that all want the same ids.
    KOzaNode& root = *mScene->GetRootNode();
    for (const char* name : {"HeadController", "Head-lib", "Head-image"})
        CreateNode(name, &root);
    KOzaNode& joint = AddJoint("Joint", root);
    KOzaNode& head = *CreateNode("Head", &root);
    KOzaMesh& mesh = AddSquares(head, 4);
    Bind(head, joint, {1, 1, 1, 1, 1, 1});
    KOzaShape* shape = mManager->CreateKOzaShape();
    shape->Copy(mesh);
    mesh.AddShape(shape, "Head");
    CreateNode("Head", &root)->SetNodeAttribute(mManager->CreateKOzaCamera());
    auto& materials = mesh.GetLayer(0)->GetOrCreate<KOzaLayerElementMaterial>();
    auto& textures = mesh.GetLayer(0)->GetOrCreate<KOzaLayerElementTexture>();
    const char* kNames[] = {"Head", "Head-fx", "Joint", "Head"};
    for (const char* name : kNames) {
        materials.mIndexArray.Add(materials.mDirectArray.Add(mManager->CreateKOzaMaterial(name)));
        KOzaTexture* texture = mManager->CreateKOzaTexture(name);
        texture->SetFileName((mFolder / name).c_str());
        texture->SetMaterialUse(KOzaTexture::eModelMaterial);
        textures.mIndexArray.Add(textures.mDirectArray.Add(texture));
    }
    materials.mMappingMode = textures.mMappingMode = KOzaLayerElement::eByPolygon;
    materials.mReferenceMode = textures.mReferenceMode = KOzaLayerElement::eIndexToDirect;
    mScene->CreateTake("Walk");
    mScene->SetCurrentTake("Walk");
    Animate(head.GetCurrentTakeNode()->GetTranslationX(), {{0, 0}, {1, 50}});

    KOzaScene& loaded = Reload(*mScene);
    const std::string text = mFolder.Read("scene.dae");
    const auto findAll = [&](const std::string& start) {
        std::vector<std::string> found;
        for (std::size_t i = 0; (i = text.find(start, i)) != text.npos;) {
            i += start.size();
            found.push_back(text.substr(i, text.find_first_of("\"<", i) - i));
        }
        return found;
    };
    std::set<std::string> ids;
    for (const std::string& id : findAll(" id=\""))
        EXPECT_TRUE(ids.insert(id).second) << id;
    for (const char* start : {"=\"#", ">#"}) {
        for (const std::string& id : findAll(start))
            EXPECT_TRUE(ids.contains(id)) << id;
    }

    // Materials and images keep their names.
    const KOzaMesh& found = *loaded.GetRootNode()->GetChild(4)->GetMesh();
    ASSERT_EQ(found.GMC(), 4);
    ASSERT_EQ(found.GTC(), 4);
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(found.GM(i)->GetNameWithoutNameSpacePrefix(), kNames[i]);
        EXPECT_EQ(found.GT(i)->GetNameWithoutNameSpacePrefix(), kNames[i]);
    }
}

TEST_F(ColladaFilesTest, AFullDiskLeavesTheOlderFile) {
    ASSERT_EQ(Save(*mScene), "");
    const std::size_t size = mFolder.Read("scene.dae").size();
    mFolder.Write("scene.dae", "older");
    // The last byte counts, too.
    for (const std::size_t space : {std::size_t(0), size / 2, size - 1}) {
        const FullDisk disk(space);
        EXPECT_THAT(Save(*mScene), testing::HasSubstr("scene.dae")) << space;
        EXPECT_EQ(mFolder.Read("scene.dae"), "older") << space;
    }
}

/// Lets the XML library go without one of the blocks that it asks for, counted from 0.
class MissingXmlBlock {
public:
    explicit MissingXmlBlock(int number) {
        Left = number;
        xmlMemSetup(
            std::free, [](std::size_t size) { return IsMissing() ? nullptr : std::malloc(size); },
            [](void* block, std::size_t size) { return IsMissing() ? nullptr : std::realloc(block, size); },
            [](const char* text) { return IsMissing() ? nullptr : strdup(text); });
    }
    ~MissingXmlBlock() { xmlMemSetup(std::free, std::malloc, std::realloc, strdup); }
    bool WasWanted() const { return Left < 0; }

private:
    static bool IsMissing() { return Left-- == 0; }
    static inline int Left;
};

TEST_F(ColladaFilesTest, WantOfMemoryIsNoDamage) {
    CreateNode("Node", mScene->GetRootNode());
    ASSERT_EQ(Save(*mScene), "");
    const std::string text = GetTextWithoutDates(mFolder.Read("scene.dae"));
    KOzaScene& scene = *mManager->CreateKOzaScene();
    for (const bool writes : {true, false}) {
        bool wasWanted = true;
        for (int number = 0; wasWanted; ++number) {
            const MissingXmlBlock block(number);
            const std::string reason = writes ? Save(*mScene) : Load(scene, mFolder / "scene.dae");
            wasWanted = block.WasWanted();
            EXPECT_TRUE(reason.empty() || reason.find("Memory ran low") != reason.npos) << reason;
            // The library can do without some.
            EXPECT_EQ(GetTextWithoutDates(mFolder.Read("scene.dae")), text);
        }
    }
}

TEST_F(ColladaFilesTest, LargeAndDeepScenesFit) {
    KOzaMesh& mesh = AddSquares(*CreateNode("Sheet", mScene->GetRootNode()), 100000);
    KOzaNode* parent = mScene->GetRootNode();
    constexpr int kDepth = 50000;
    for (int i = 0; i < kDepth; ++i)
        parent = CreateNode("Link", parent);
    KOzaScene& loaded = Reload(*mScene);
    EXPECT_EQ(Find(loaded, "Sheet").GetMesh()->GetPolygonCount(), mesh.GetPolygonCount());
    EXPECT_EQ(loaded.GetRootNode()->GetChildCount(true), 1 + kDepth);
}

} // namespace
} // namespace ozaplugins_200602
