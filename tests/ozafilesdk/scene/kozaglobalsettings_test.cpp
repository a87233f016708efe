/*
 * Checks the time, light and camera settings of a scene: what they fall back to, how they limit or
 * refuse values, and what is left after copying them or restoring their defaults. The time
 * settings can defer to values that belong to the whole process, so their first test has to put
 * those back. The camera tests work on the settings owned by a scene, because names of default
 * cameras are looked up there.
 */
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"
#include "ozafilesdk/scene/kozagloballightsettings.h"
#include "ozafilesdk/scene/kozaglobaltimesettings.h"
#include "ozafilesdk/scene/kozascene.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

namespace ozaplugins_200602 {
namespace {

// Time.

TEST(KOzaGlobalTimeSettingsTest, FollowsTheProcessWhereTheSceneLeavesItOpen) {
    // These two values are shared by the whole process. The expectations below do not end the test
    // when they fail, so the values are put back in that case too.
    const KTime::ETimeMode globalMode = KTime::GetGlobalTimeMode();
    const KTime::ETimeProtocol globalProtocol = KTime::GetGlobalTimeProtocol();
    KOzaGlobalTimeSettings settings;
    settings.SetTimeMode(KTime::eModeGlobal);
    settings.SetTimeProtocol(KTime::eProtocolGlobal);

    // The process changes after the settings were made to follow it, so the getters have to look
    // the value up when they are called.
    KTime::SetGlobalTimeMode(KTime::eModePAL);
    KTime::SetGlobalTimeProtocol(KTime::eProtocolHours);
    EXPECT_EQ(settings.GetTimeMode(), KTime::eModePAL);
    EXPECT_EQ(settings.GetTimeProtocol(), KTime::eProtocolHours);

    // Now the process leaves the choice open as well. The getters must still give a definite
    // answer, which is 30 frames and the frames protocol.
    KTime::SetGlobalTimeMode(KTime::eModeGlobal);
    KTime::SetGlobalTimeProtocol(KTime::eProtocolGlobal);
    EXPECT_EQ(settings.GetTimeMode(), KTime::eMode30);
    EXPECT_EQ(settings.GetTimeProtocol(), KTime::eProtocolFrames);

    KTime::SetGlobalTimeMode(globalMode);
    KTime::SetGlobalTimeProtocol(globalProtocol);
}

TEST(KOzaGlobalTimeSettingsTest, CopiesItsMarkers) {
    KOzaGlobalTimeSettings settings;
    settings.SetSnapOnFrameMode(static_cast<KOzaGlobalTimeSettings::ESnapOnFrameMode>(3));
    settings.AddTimeMarker({"Start", KTime(10), false});
    settings.AddTimeMarker({"Loop", KTime(20), true});
    // With two markers the valid indices are 0 and 1. The refused 2 leaves marker 1 current, as
    // the copy shows below.
    EXPECT_TRUE(settings.SetCurrentTimeMarker(1));
    EXPECT_FALSE(settings.SetCurrentTimeMarker(2));
    EXPECT_STREQ(settings.GetLastErrorString(), "Index out of range.");

    KOzaGlobalTimeSettings copy;
    // The copy begins with a marker of its own; it has 2 and not 3 afterwards because assignment
    // replaces the list.
    copy.AddTimeMarker({});
    copy = settings;
    // Clearing the source after the copy shows that the copy does not share its markers.
    settings.RestoreDefaultSettings();
    EXPECT_EQ(settings.GetCurrentTimeMarker(), -1);
    EXPECT_FALSE(settings.GetSnapOnFrame());
    EXPECT_TRUE(copy.GetSnapOnFrame());
    EXPECT_EQ(copy.GetTimeMarkerCount(), 2);
    EXPECT_EQ(copy.GetCurrentTimeMarker(), 1);
    EXPECT_STREQ(copy.GetTimeMarker(1)->mName, "Loop");
}

// Light.

TEST(KOzaGlobalLightSettingsTest, ClampsEachValueForItself) {
    KOzaGlobalLightSettings settings;
    settings.SetFogStart(2000);
    EXPECT_EQ(settings.GetFogStart(), 1000);
    settings.SetFogStart(-1);
    EXPECT_EQ(settings.GetFogStart(), 0);
    // The lower bound of the fog's end is its start: 0.1 lies before 0.3 and becomes 0.3.
    settings.SetFogStart(0.3);
    settings.SetFogEnd(0.1);
    EXPECT_EQ(settings.GetFogEnd(), 0.3);
    // The intensity is kept between 0 and 300, so 500 becomes 300 and -5 becomes 0.
    settings.SetShadowIntensity(500);
    EXPECT_EQ(settings.GetShadowIntensity(), 300);
    settings.SetShadowIntensity(-5);
    EXPECT_EQ(settings.GetShadowIntensity(), 0);

    settings.AddShadowPlane({});
    settings.RestoreDefaultSettings();
    EXPECT_EQ(settings.GetFogEnd(), 1000);
    // The added plane is gone. Asking for it gives null and does not count as an error.
    EXPECT_EQ(settings.GetShadowPlane(0), nullptr);
    EXPECT_EQ(settings.GetLastErrorID(), 0);
    EXPECT_EQ(settings.GetAmbientColor(), KOzaColor(0.4, 0.4, 0.4, 0));
}

// Cameras.

class KOzaGlobalCameraSettingsTest : public SceneTest {
protected:
    // The scene must be declared before the settings, since members are initialized in this order
    // and the reference is taken from the scene.
    KOzaScene* mScene = mManager->CreateKOzaScene();
    KOzaGlobalCameraSettings& mSettings = mScene->GetGlobalCameraSettings();
};

TEST_F(KOzaGlobalCameraSettingsTest, HasHiddenProducersOutsideTheHierarchy) {
    EXPECT_EQ(mScene->GetRootNode()->GetChildCount(), 0);
    EXPECT_FALSE(mSettings.GetCameraProducerTopNode()->GetVisibility());

    const KOzaCamera* top = mSettings.GetCameraProducerTop();
    EXPECT_EQ(top->GetPosition(), KOzaVector4(0, 4000, 0, 1));
    EXPECT_EQ(top->GetUpVector(), KOzaVector4(0, 0, -1, 1));
    EXPECT_EQ(top->GetProjectionType(), KOzaCamera::eOrthographic);
    EXPECT_EQ(top->GetFarPlane(), 30000);
    EXPECT_FLOAT_EQ(top->GetDefaultFieldOfView(), 40);
    // The default focal length and the default field of view describe the same lens, so computing
    // one from the other has to lead back to 40 degrees.
    EXPECT_NEAR(top->ComputeFieldOfView(top->GetDefaultFocalLength()), 40, 1e-4);
}

TEST_F(KOzaGlobalCameraSettingsTest, TakesOnlyCamerasThatExistAsDefault) {
    // The name of a node in the scene is enough; this test gives the node no camera.
    CreateNode("Arm", mScene->GetRootNode());
    EXPECT_TRUE(mSettings.SetDefaultCamera("Arm"));
    EXPECT_FALSE(mSettings.SetDefaultCamera("producer top"));
    EXPECT_STREQ(mSettings.GetLastErrorString(), "Unknown camera name.");
    EXPECT_FALSE(mSettings.SetDefaultCamera(nullptr));
    // Null is refused like the unknown name before it, but the last error is 0 afterwards and not
    // the earlier one.
    EXPECT_EQ(mSettings.GetLastErrorID(), 0);
    EXPECT_STREQ(mSettings.GetDefaultCamera(), "Arm");
    EXPECT_TRUE(mSettings.SetDefaultCamera("Camera Switcher"));
}

TEST_F(KOzaGlobalCameraSettingsTest, CopiesTheLensAndForgetsItWithTheDefaults) {
    KOzaCamera* camera = mManager->CreateKOzaCamera();
    CreateNode("Eye")->SetNodeAttribute(camera);
    // The field of view and the focal length are stored apart: setting 80 afterwards does not
    // recompute the 55.
    camera->SetDefaultFieldOfViewX(55);
    camera->SetDefaultFocalLength(80);
    camera->SetDefaultOpticalCenterX(3);
    camera->SetNearPlane(7);
    camera->SetPosition({1, 2, 3, 1});

    mSettings.CopyProducerCamera("Producer Front", camera);
    // No producer camera has this name, so this second call must leave the producers as they are.
    mSettings.CopyProducerCamera("Eye", camera);
    KOzaScene* other = mManager->CreateKOzaScene();
    other->GetGlobalCameraSettings() = mSettings;

    for (KOzaGlobalCameraSettings* settings : {&mSettings, &other->GetGlobalCameraSettings()}) {
        const KOzaCamera* front = settings->GetCameraProducerFront();
        EXPECT_EQ(front->GetDefaultFieldOfViewX(), 55);
        EXPECT_EQ(front->GetDefaultFocalLength(), 80);
        EXPECT_EQ(front->GetDefaultOpticalCenterX(), 3);
        EXPECT_EQ(front->GetNearPlane(), 7);
        EXPECT_EQ(front->GetPosition(), KOzaVector4(1, 2, 3, 1));
        EXPECT_EQ(settings->GetCameraProducerBack()->GetNearPlane(), 1);
    }

    mSettings.GetCameraProducerFrontNode()->CreateTakeNode("Run");
    mSettings.RestoreDefaultSettings();
    const KOzaCamera* front = mSettings.GetCameraProducerFront();
    EXPECT_EQ(front->GetDefaultFieldOfViewX(), 40);
    EXPECT_EQ(front->GetDefaultOpticalCenterX(), 0);
    EXPECT_EQ(front->GetPosition(), KOzaVector4(0, 0, 4000, 1));
    EXPECT_EQ(mSettings.GetCameraProducerFrontNode()->GetTakeNodeCount(), 1);
}

} // namespace
} // namespace ozaplugins_200602
