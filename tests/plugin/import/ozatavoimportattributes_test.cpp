/*
 * Checks that lights, cameras, markers, blend shapes and constraints keep their values and curves
 * when they pass through a file. Some tests set keys in the host and send the scene out and back;
 * others fill the file's scene with the writer and import that. Animated attributes are read after
 * moving the host to a time, and compared with a sample from before, a value worked out from the
 * file's curve, or a fixed number.
 */
#include "host/api/mfnanimcurve.h"
#include "host/api/mfndeformer.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/attributes/kozamarker.h"
#include "tests/host/sheet.h"
#include "tests/plugin/import/roundtripscene.h"

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KFCurve;

namespace {

class OzaTavoImportAttributesTest : public RoundTripScene {
protected:
    static MTime At(double seconds) { return MTime(seconds, MTime::kSeconds); }
    static KTime ToKTime(double seconds) {
        KTime time;
        time.SetSecondDouble(seconds);
        return time;
    }
    // Gives the value at the current time in the host's internal units, so setCurrentTime comes
    // first for anything with keys. The plug must exist, as the result of FindPlug is dereferenced
    // directly.
    static double GetValue(const char* plug) {
        double value = 0;
        MPlug(*tavo::GetScene().FindPlug(plug)).getValue(value);
        return value;
    }
    // Node and scene are told the same take name, so that curves put into the returned take are
    // those of the current take.
    KOzaTakeNode& AddTake(KOzaNode& node) {
        KOzaTakeNode* take = node.CreateTakeNode("Take 001");
        node.SetCurrentTakeNode("Take 001");
        scene->SetCurrentTake("Take 001");
        return *take;
    }
};

} // namespace

TEST_F(OzaTavoImportAttributesTest, CurvesKeepTheirSlopesInAllUnits) {
    constexpr const char* kPlugs[] = {"ball.translateX",
                                      "ball.rotateX",
                                      "moods_BlendShaper.weight[0]",
                                      "ball_pointConstraint1.offsetY",
                                      "ball_orientConstraint1.offsetZ",
                                      "ball_pointConstraint1.target[0].targetWeight",
                                      "lamp.coneAngle",
                                      "lamp.intensity",
                                      "eye.focalLength"};
    for (const int option : {Params::kExportConstraints, Params::kImportConstraints})
        Set(option, true);
    Set(Params::kExportApplyCstKeyRed, false);
    // The first pass works in centimeters and radians, the second in meters and degrees. A
    // conversion missed on one way would show as a factor of 100 or about 57.3 in one of them.
    for (const bool isMetric : {false, true}) {
        tavo::GetScene().Clear();
        tavo::GetScene().units.distance = isMetric ? MDistance::kMeters : MDistance::kCentimeters;
        tavo::GetScene().units.angle = isMetric ? MAngle::kDegrees : MAngle::kRadians;
        Make("transform", "guide");
        Make("spotLight", "lamp");
        Make("camera", "eye");
        MakeSheet("smile", 1);
        MakeSheet("ball", 0);
        MFnBlendShapeDeformer blend;
        blend.create(Find("ball"));
        blend.setName("moods_BlendShaper");
        blend.addTarget(Find("ball"), 0, Find("smile"), 1);
        Make("pointConstraint", "ball_pointConstraint1", "ball");
        Make("orientConstraint", "ball_orientConstraint1", "ball");
        // The constraints drive z alone, which leaves translateX and rotateX of the ball free for
        // curves of their own.
        Run("connectAttr guide.translate ball_pointConstraint1.target[0].tt;"
            "connectAttr guide.rotate ball_orientConstraint1.target[0].tr;"
            "connectAttr ball_pointConstraint1.constraintTranslateZ ball.translateZ;"
            "connectAttr ball_orientConstraint1.constraintRotateZ ball.rotateZ");
        for (const char* name : kPlugs) {
            MFnAnimCurve curve;
            curve.create(MPlug(*tavo::GetScene().FindPlug(name)));
            for (int second = 0; second < 3; ++second)
                curve.addKey(At(second), 0.2 + 0.1 * second);
            // Unlocked, as the second setTangent would otherwise turn the first side too. The
            // curve then rises into the middle key with 0.5 and falls away with -0.25, a kink that
            // a smooth key could not hold.
            curve.setTangentsLocked(1, false);
            curve.setTangent(1, 24, 0.5, true);
            curve.setTangent(1, 24, -0.25, false);
        }

        // Takes 16 samples for each plug, at eighths of a second from 0 to 1.875, plug after plug;
        // hence i / 16 names the plug below. Sample 8 hits the key with the kink.
        const auto sample = [&] {
            std::vector<double> values;
            for (const char* name : kPlugs)
                for (int i = 0; i < 16; ++i) {
                    MAnimControl::setCurrentTime(At(i / 8.0));
                    values.push_back(GetValue(name));
                }
            return values;
        };
        const std::vector<double> before = sample();
        GoRound();
        const std::vector<double> after = sample();
        // The tolerance grows with the value but does not vanish at 0: around 0.4 it is 0.0014.
        for (std::size_t i = 0; i < before.size(); ++i)
            EXPECT_NEAR(before[i], after[i], 1e-3 * (1 + std::abs(before[i]))) << kPlugs[i / 16];
    }
}

TEST_F(OzaTavoImportAttributesTest, LensesFollowWhateverTheFileTellsOfThem) {
    using enum KOzaCamera::ECameraApertureMode;
    for (const auto mode : {eHorizontalAndVertical, eHorizontal, eVertical, eFocalLength}) {
        KOzaNode* node = Add((std::string("eye") + std::to_string(mode)).c_str());
        KOzaCamera& camera = *writer.CreateKOzaCamera();
        node->SetNodeAttribute(&camera);
        camera.SetApertureMode(mode);
        camera.SetGateFit(KOzaCamera::eDefaultFit);
        KOzaTakeNode& take = AddTake(*node);
        // Two separate angles use the X curve, a focal length its own, and a single horizontal or
        // vertical angle the shared field of view.
        KFCurve& field = *(mode == eHorizontalAndVertical ? take.GetCameraFieldOfViewX()
                           : mode == eFocalLength         ? take.GetCameraFocalLength()
                                                          : take.GetCameraFieldOfView());
        field.KeySet(0, ToKTime(0), 40, kCurveCubic, kTangeantUser, 10);
        field.KeySet(1, ToKTime(1), 45, kCurveCubic, kTangeantUserBreak, -5, 5);
        field.KeySet(2, ToKTime(2), 60, kCurveCubic, kTangeantUser, 0);
    }
    ASSERT_FALSE(Import(Params::kCreate).error());

    for (const auto mode : {eHorizontalAndVertical, eHorizontal, eVertical, eFocalLength}) {
        const std::string name = "eye" + std::to_string(mode);
        KOzaNode* node = scene->GetRootNode()->FindChild(name.c_str());
        const KOzaCamera& camera = *node->GetCamera();
        KOzaTakeNode& take = *node->GetCurrentTakeNode();
        for (double second = 0; second <= 2; second += 0.25) {
            const KTime time = ToKTime(second);
            // The host is asked for a focal length, so angles are converted by the file's own
            // camera at the sampled time. Focal length is not linear in the angle, so between keys
            // a curve comes near without matching; hence the 3 percent below.
            const double expected =
                mode == eHorizontalAndVertical
                    ? camera.ComputeFocalLength(take.GetCameraFieldOfViewX()->Evaluate(time))
                : mode == eFocalLength
                    ? take.GetCameraFocalLength()->Evaluate(time)
                    : camera.ComputeFocalLength(take.GetCameraFieldOfView()->Evaluate(time));
            MAnimControl::setCurrentTime(At(second));
            EXPECT_NEAR(GetValue((name + ".focalLength").c_str()), expected, 0.03 * expected)
                << name << " " << second;
        }
        // Indexed by the number of the mode, so the order must be that of the enumeration.
        constexpr int kFits[] = {MFnCamera::kFillFilmFit, MFnCamera::kHorizontalFilmFit,
                                 MFnCamera::kVerticalFilmFit, MFnCamera::kFillFilmFit};
        EXPECT_EQ(GetValue((name + ".filmFit").c_str()), kFits[mode]) << name;
    }
}

TEST_F(OzaTavoImportAttributesTest, ValuesThatStandStillComeWithoutKeys) {
    KOzaNode* lamp = Add("lamp");
    KOzaLight& light = *writer.CreateKOzaLight();
    lamp->SetNodeAttribute(&light);
    light.SetLightType(KOzaLight::eSpot);
    light.SetDefaultConeAngle(90);
    light.SetDefaultIntensity(50);
    light.SetDefaultColor({1, 0.5, 0.25, 1});
    KOzaCamera& camera = *writer.CreateKOzaCamera();
    Add("eye")->SetNodeAttribute(&camera);
    camera.SetApertureMode(KOzaCamera::eFocalLength);
    camera.SetDefaultFocalLength(50);
    KOzaNode* goal = Add("goal");
    KOzaMarker& marker = *writer.CreateKOzaMarker();
    marker.SetType(KOzaMarker::eEffectorIK);
    goal->SetNodeAttribute(&marker);
    marker.SetDefaultIKReachRotation(25);
    marker.SetIKPivot({1, 2, 3, 1});
    // One key is enough to count as animation: this is the plug below for which a curve is
    // expected.
    AddTake(*goal).GetIKReachTranslation()->KeySet(0, ToKTime(1), 75, kCurveLinear);
    ASSERT_FALSE(Import(Params::kCreate).error());

    // Percent become fractions (75 gives 0.75) and degrees radians (a cone of 90 gives 1.5708),
    // while color, pivot and focal length come over as they are.
    const struct {
        const char* Plug;
        double Value;
    } values[] = {{"lamp.coneAngle", 1.5707963267948966},
                  {"lamp.intensity", 0.5},
                  {"lamp.colorG", 0.5},
                  {"goal.reachTranslation", 0.75},
                  {"goal.reachRotation", 0.25},
                  {"goal.pivotOffsetZ", 3},
                  {"eye.focalLength", 50}};
    for (const auto& value : values) {
        EXPECT_NEAR(GetValue(value.Plug), value.Value, 1e-6) << value.Plug;
        MStatus status;
        // The constructor fails when no curve feeds the plug, so its status tells whether keys
        // were made.
        const MFnAnimCurve curve(MPlug(*tavo::GetScene().FindPlug(value.Plug)), &status);
        EXPECT_EQ(!status.error(), std::string(value.Plug) == "goal.reachTranslation") << value.Plug;
    }
}

TEST_F(OzaTavoImportAttributesTest, CamerasWithATargetMoveAndRollWithTheirGroup) {
    Run("camera; objectMoveCommand; cameraMakeNode 2 \"\"");
    constexpr const char* kPlugs[] = {"camera1_group.translateX", "camera1_group.twist"};
    // Makes the curves on the first call; on the second, after the round trip, it goes to those
    // that came back.
    const auto key = [&](double last) {
        for (const char* name : kPlugs) {
            MStatus status;
            const MPlug plug(*tavo::GetScene().FindPlug(name));
            MFnAnimCurve curve(plug, &status);
            if (status.error())
                curve.create(plug);
            curve.addKey(At(0), 0);
            curve.addKey(At(1), last);
        }
    };
    key(0.5);
    GoRound();
    MAnimControl::setCurrentTime(At(1));
    for (const char* name : kPlugs)
        EXPECT_NEAR(GetValue(name), 0.5, 1e-6) << name;

    // A merge knows the group by its camera, whatever its name is.
    key(2);
    MFnDependencyNode(Find("camera1_group")).setName("crane");
    // The scene now ends at 2 and has another rotate order, so the 0.5 and 0 below can come from
    // the file alone.
    Run("setAttr crane.rotateOrder 3");
    ASSERT_FALSE(ImportFile(Params::kExclusiveMerge).error());
    MAnimControl::setCurrentTime(At(1));
    EXPECT_NEAR(GetValue("crane.translateX"), 0.5, 1e-6);
    EXPECT_NEAR(GetValue("crane.twist"), 0.5, 1e-6);
    EXPECT_EQ(GetValue("crane.rotateOrder"), 0);
}

TEST_F(OzaTavoImportAttributesTest, GroupsOfCamerasStandWithoutPivotsInOldFiles) {
    Run("camera; objectMoveCommand; cameraMakeNode 2 \"\"");
    Params::UserParamsRef()->SetStringParam(Params::kExportFileVersion, "OZA53_KV55");
    ASSERT_FALSE(OzaTavoExport().Export(file.c_str(), KOzaExporter::eOZA5ASCII).error());
    std::string text = Read(file);
    // Replaces the first place where the old text stands. Finding none is a failure, as the import
    // would then run on an unchanged file.
    const auto replace = [&text](const std::string& old, const std::string& present) {
        ASSERT_NE(text.find(old), std::string::npos) << old;
        text.replace(text.find(old), old.size(), present);
    };
    replace("OZAVersion: 5800", "OZAVersion: 5700");
    const std::string group = "Model: \"Model::camera1_group\" {\n";
    // The section goes right behind the opening brace of the group, and turns pivots on in a file
    // of the older version.
    replace(group, group + "Pivots:  {\nPackage:  {\nPivotEnabled: 1\n}\n}\n");
    // The unnamed stream is closed at the end of the statement, so the text is written out before
    // ImportFile reads it.
    std::ofstream(file) << text;

    MFnDependencyNode(Find("camera1_group")).setName("crane");
    // Values other than 0, so that the checks show that the merge has put them back.
    Run("setAttr crane.rotatePivotX 2; setAttr crane.rotateAxisX 1");
    ASSERT_FALSE(ImportFile(Params::kExclusiveMerge).error());
    EXPECT_EQ(GetValue("crane.rotatePivotX"), 0);
    EXPECT_EQ(GetValue("crane.rotateAxisX"), 0);
}
