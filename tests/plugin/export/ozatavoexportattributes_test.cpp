/*
 * Exports lights, cameras, effectors and plain parents, then reads the scene back and compares
 * their attributes, units and animation. Each test builds its nodes through host calls or script
 * commands, adds keys, calls Export once and looks the results up by name. Values at rest are read
 * from the default take or the attribute itself, animated ones from the take named Take 001. Post
 * rotations are checked along the way, since lights and cameras point along other axes in the file
 * than in the host.
 */
#include "host/api/mfnanimcurve.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/attributes/kozamarker.h"
#include "tests/plugin/export/exportscene.h"

using namespace ozaplugins_200602;

namespace {

class OzaTavoExportAttributesTest : public ExportScene {};

} // namespace

TEST_F(OzaTavoExportAttributesTest, LightsKeepWhatTheyShineWith) {
    MFnSpotLight spot;
    spot.create(MObject(), true);
    spot.setConeAngle(0.7);
    spot.setIntensity(1.5);
    // Red alone changes, so red alone may have keys in the take. Green below has two keys of the
    // same value and must come out as the plain value 1.
    Key("spotLight1Shape", "colorR", {0, 1});
    // A value that stays the same is no animation.
    MFnAnimCurve green;
    green.create(FindPlug("spotLight1Shape", "colorG"));
    for (const double second : {0, 1})
        green.addKey(MTime(second, MTime::kSeconds), 1, MFnAnimCurve::kTangentLinear,
                     MFnAnimCurve::kTangentLinear);
    // It animates the place alone.
    MFnPointLight pointLight;
    pointLight.create(MObject(), true);
    pointLight.setColor({0.25f, 0.5f, 0.75f});
    Key("pointLight1", "translateX", {0, 1});
    Export();

    KOzaNode& light = *FindExported("spotLight1");
    KOzaTakeNode& rest = *light.GetDefaultTakeNode();
    // The host keeps the cone angle in radians and the file in degrees: 0.7 * 180 / pi is
    // 40.107044. Intensity is a percentage there, so 1.5 becomes 150.
    EXPECT_EQ(rest.GetLightConeAngle()->GetValue(), 40.107044f);
    EXPECT_EQ(rest.GetLightIntensity()->GetValue(), 150);
    KOzaTakeNode& take = *light.FindTakeNode("Take 001");
    EXPECT_EQ(take.GetColorR()->KeyGetCount(), 2);
    EXPECT_EQ(take.GetColorG()->KeyGetCount(), 0);
    EXPECT_EQ(take.GetColorG()->GetValue(), 1);
    // The intensity has no keys, yet the take must give the same value as the default take.
    EXPECT_EQ(take.GetLightIntensity()->GetValue(), 150);
    // It shines along another axis than in the host.
    EXPECT_TRUE(light.GetPostRotation(KOzaNode::eSourceSet) == KOzaVector4(-90, 0, 0, 0));
    KOzaNode& point = *FindExported("pointLight1");
    // A light that shines in all directions needs no turn, unlike the spot light above.
    EXPECT_TRUE(point.GetPostRotation(KOzaNode::eSourceSet) == KOzaVector4(0, 0, 0, 0));
    EXPECT_EQ(point.FindTakeNode("Take 001")->GetTranslationX()->KeyGetCount(), 2);
    KOzaColor color;
    EXPECT_EQ(point.GetLight()->GetDefaultColor(color), KOzaColor(0.25, 0.5, 0.75, 1));
}

TEST_F(OzaTavoExportAttributesTest, CamerasKeepLensAndFilm) {
    // Both planes lie outside the range that the file takes: -1 is raised to 0.01 and 1e300 is
    // lowered to 600000. In the same way the blue of 2 set below ends at 1.
    Run("camera -focalLength 50 -nearClipPlane -1 -farClipPlane 1e300 -filmFit Overscan");
    Run("setAttr camera1.backgroundColor 0 0.5 2");
    Key("camera1Shape", "focalLength", {50, 80});
    Key("camera1", "scaleX", {1, 2});
    Export();

    KOzaNode& node = *FindExported("camera1");
    KOzaCamera& camera = *node.GetCamera();
    EXPECT_EQ(camera.GetNearPlane(), 0.01);
    EXPECT_EQ(camera.GetFarPlane(), 600000);
    EXPECT_EQ(camera.GetGateFit(), KOzaCamera::eOverscanFit);
    EXPECT_EQ(camera.GetApertureMode(), KOzaCamera::eFocalLength);
    EXPECT_TRUE(camera.GetBackgroundColor() == KOzaColor(0, 0.5, 1, 1));
    // Without a target the camera looks at a point one unit down its negative Z axis.
    EXPECT_TRUE(camera.GetDefaultCameraInterestPosition() == KOzaVector4(0, 0, -1, 1));
    // A film 36 mm wide behind 50 mm.
    EXPECT_NEAR(camera.GetDefaultFieldOfView(), 39.6, 0.01);
    KOzaTakeNode& take = *node.FindTakeNode("Take 001");
    EXPECT_EQ(take.GetCameraFocalLength()->KeyGetCount(), 2);
    // The scale of a camera is left out although it has two keys, while the focal length keeps its
    // own.
    EXPECT_EQ(take.GetScaleX()->KeyGetCount(), 0);
    EXPECT_TRUE(node.GetPostRotation(KOzaNode::eSourceSet) == KOzaVector4(0, -90, 0, 0));
}

TEST_F(OzaTavoExportAttributesTest, CamerasOfOneGroupKeepTheirOwnTargets) {
    Make("transform", "stage");
    Make("transform", "actor");
    // Builds two aimed cameras below one parent. The name that the command returned still serves
    // for the group, since the camera alone is renamed: camera1 becomes first, but its group stays
    // camera1_group.
    for (const char* name : {"first", "second"}) {
        const std::string camera = Run("camera").at(0);
        Run("objectMoveCommand; cameraMakeNode 3 \"\"");
        MFnDependencyNode(Find(camera.c_str())).setName(name);
        Run("parent " + camera + "_group stage; setAttr " + name + ".visibility false");
    }
    // The second camera follows an actor, wherever that stands.
    Run("setAttr camera1_group.twist 0.5");
    Key("camera2_group", "twist", {0, 1});
    // Each entry holds a plug of the actor and the short name of the target's plug that it feeds.
    // Together they make the actor the target of the second camera in place of the aim node of its
    // group.
    for (const char* pair : {"translateX ttx", "translateY tty", "translateZ ttz", "rotatePivot trp",
                             "rotatePivotTranslate trt", "parentMatrix[0] tpm"}) {
        std::istringstream words(pair);
        std::string from, to;
        words >> from >> to;
        tavo::Scene& scene = tavo::GetScene();
        scene.Connect(*scene.FindPlug("actor." + from), *scene.FindPlug("camera2_group.target[0]." + to),
                      true);
    }
    Export();

    const struct {
        // Twist turns into roll with the opposite sign and in degrees, so 0.5 radians give
        // -28.64789. The second camera has a twist keyed from 0 to 1, hence a roll of 0 at rest
        // and two keys.
        const char *camera, *target, *up;
        float roll;
        int rollKeys;
    } cases[] = {{"first", "camera1_aim", "camera1_up", -28.64789f, 0},
                 {"second", "actor", "camera2_up", 0, 2}};
    for (const auto& row : cases) {
        KOzaNode& camera = *FindExported(row.camera);
        EXPECT_EQ(camera.GetTarget(), FindExported(row.target)) << row.camera;
        EXPECT_EQ(camera.GetTargetUp(), FindExported(row.up)) << row.camera;
        EXPECT_FALSE(FindExported(row.up)->GetVisibility());
        EXPECT_FLOAT_EQ(camera.GetDefaultTakeNode()->GetCameraRoll()->GetValue(), row.roll);
        KOzaTakeNode* take = camera.FindTakeNode("Take 001");
        // A camera without animation may have no take node at all, which counts as no keys.
        EXPECT_EQ(take ? take->GetCameraRoll()->KeyGetCount() : 0, row.rollKeys);
        // The target turns it.
        EXPECT_TRUE(camera.GetPostRotation(KOzaNode::eSourceSet) == KOzaVector4(0, 0, 0, 0));
    }
    // Both cameras were hidden above, and that must not spread to an actor that one of them merely
    // follows.
    EXPECT_TRUE(FindExported("actor")->GetVisibility());
}

TEST_F(OzaTavoExportAttributesTest, EffectorsKeepTheirReach) {
    Make("zelEffector", "reach");
    // Reach is a fraction in the host and a percentage in the file: 0.25 becomes 25, and the first
    // key of 0.5 becomes a rest value of 50. The pivot offset is copied as it is.
    Run("setAttr reach.pivotOffset 1 2 3; setAttr reach.reachRotation 0.25");
    Key("reach", "reachTranslation", {0.5, 1});
    Export();

    KOzaNode& reach = *FindExported("reach");
    EXPECT_TRUE(reach.GetMarker()->GetIKPivot() == KOzaVector4(1, 2, 3, 0));
    KOzaTakeNode& rest = *reach.GetDefaultTakeNode();
    EXPECT_EQ(rest.GetIKReachRotation()->GetValue(), 25);
    EXPECT_EQ(rest.GetIKReachTranslation()->GetValue(), 50);
    // The keys of the reach must be found through the default take as well as through the animated
    // one.
    for (KOzaTakeNode* take : {&rest, reach.FindTakeNode("Take 001")})
        EXPECT_EQ(take->GetIKReachTranslation()->KeyGetCount(), 2);
}

TEST_F(OzaTavoExportAttributesTest, ParentsOfASelectionShowNothing) {
    // They have no attribute, whatever the host shows there.
    MFnSpotLight().create(MObject(), true);
    // Animates an attribute that will not be exported, so the animation must cope with a node that
    // has none.
    Key("spotLight1Shape", "intensity", {1, 2});
    const std::string camera = Run("camera").at(0);
    Make("transform", "onLight", "spotLight1");
    Make("transform", "onCamera", camera.c_str());
    Set(Params::kExportSelectionOnly, true);
    // Selects the children alone. The light and the camera above them are exported just to hold
    // their places, as bare nodes without the turn that belongs to their attribute.
    Run("select -r onLight onCamera");
    Export();
    for (const char* name : {"spotLight1", "camera1"}) {
        ASSERT_TRUE(FindExported(name));
        EXPECT_FALSE(FindExported(name)->GetNodeAttribute());
        EXPECT_TRUE(FindExported(name)->GetPostRotation(KOzaNode::eSourceSet) == KOzaVector4(0, 0, 0, 0));
    }
}
