/*
 * Writes curves of the file SDK onto host attributes through SetTavoCurve and checks the keys that
 * arrive. The fixture makes a transform named ball and opens a project; MakeCurve supplies source
 * curves, and Compare imports one and measures how far the host strays from it. The later tests
 * ask instead which attributes take keys when they are driven, fed by a character or locked.
 */
#include "tests/plugin/import/importscene.h"

#include <gmock/gmock.h>

using namespace ozaplugins_200602_KFCurve;
using testing::HasSubstr;

namespace {

class ImportCurve : public ImportScene {
protected:
    ImportCurve() {
        Make("transform", "ball");
        import.OpenProject("a.oza");
    }

    static KTime At(double seconds) {
        KTime time;
        time.SetSecondDouble(seconds);
        return time;
    }
    // Values follow 3t - t², so the key at 1.5 gets 2.25. Each key goes to the index one past the
    // last, so the times must be given in ascending order.
    static std::unique_ptr<KFCurve> MakeCurve(std::initializer_list<double> times) {
        auto curve = std::make_unique<KFCurve>();
        for (const double time : times)
            curve->KeySet(curve->KeyGetCount(), At(time), float(3 * time - time * time), kCurveCubic);
        return curve;
    }

    /// The largest difference between a curve and what the host makes of it, as a part of the divisor.
    double Compare(KFCurve& curve, const char* attribute, MFnAnimCurve::AnimCurveType type, double divisor) {
        const MPlug plug = FindPlug("ball", attribute);
        EXPECT_FALSE(import.SetTavoCurve(plug, curve, type, divisor).error());
        const MFnAnimCurve hostCurve(plug);
        double difference = 0;
        // The host holds values divided by the divisor, so they are multiplied back first: 90
        // degrees arrive as about 1.5708 and become 90 again. Steps of 0.01 s also look between
        // the keys, where wrong tangents show.
        for (double time = 0; time <= 4; time += 0.01)
            difference =
                std::max(difference, std::abs(hostCurve.evaluate(MTime(time, MTime::kSeconds)) * divisor -
                                              curve.Evaluate(At(time))));
        return difference;
    }

    OzaTavoImport import;
};

} // namespace

TEST_F(ImportCurve, FollowsKeysOfAllKindsInAllUnits) {
    const auto curve = MakeCurve({0, 1, 1.5, 2.5, 4});
    // The value stays what the formula gave, 3 - 1 = 2, so only the tangents change here. The next
    // two keys get other values as well.
    curve->KeySet(1, At(1), 2, kCurveCubic, kTangeantUserBreak, 3, -2);
    curve->KeySet(2, At(1.5), -1, kCurveLinear);
    curve->KeySet(3, At(2.5), 5, kCurveCubic, kTangeantUser, -4, 1);
    const auto weighted = MakeCurve({0, 1, 4});
    weighted->KeySet(1, At(1), 2, kCurveCubic, kTangeantUserBreak, 3, -2, kWeightedAll, 0.5f, 0.2f);

    for (const MDistance::Unit distance : {MDistance::kCentimeters, MDistance::kMeters})
        for (const MAngle::Unit angle : {MAngle::kDegrees, MAngle::kRadians}) {
            tavo::GetScene().units.distance = distance;
            tavo::GetScene().units.angle = angle;
            for (KFCurve* each : {&*curve, &*weighted}) {
                EXPECT_LT(Compare(*each, "translateX", MFnAnimCurve::kTimeToDistance, 1), 1e-3);
                EXPECT_LT(Compare(*each, "rotateX", MFnAnimCurve::kTimeToAngle, 57.29577951308232), 1e-3);
                EXPECT_LT(Compare(*each, "scaleX", MFnAnimCurve::kTimeToUnitless, 100), 1e-3);
            }
        }
}

TEST_F(ImportCurve, SamplesWhatTheHostHasNoTangentsFor) {
    const auto curve = MakeCurve({-0.05, 1, 2});
    curve->KeySetTCB(1, At(1), 4, 0.5f, 0.2f, -0.3f);
    EXPECT_LT(Compare(*curve, "translateX", MFnAnimCurve::kTimeToDistance, 1), 0.05);
    const MFnAnimCurve hostCurve(FindPlug("ball", "translateX"));
    // At 30 samples a second, the first key at -0.05 s lies at frame -1.5. Samples run from the
    // next whole frame, -1, to frame 60 at 2 s, which makes 62.
    EXPECT_EQ(hostCurve.numKeys(), 62u);
    EXPECT_NEAR(hostCurve.time(0).as(MTime::kSeconds), -1 / 30.0, 1e-9);

    // At rates without whole ticks, they lie on the keys all the same.
    constexpr double frame = 1001 / 24000.0;
    const auto steps = MakeCurve({0, 7 * frame, 20 * frame});
    steps->KeySet(0, KTime(0), 5, kCurveConstant);
    steps->KeySetTCB(1, At(7 * frame), 9);
    Params::UserParamsRef()->SetResamplingRate(1 / frame, true);
    Compare(*steps, "translateX", MFnAnimCurve::kTimeToDistance, 1);
    Params::UserParamsRef()->SetResamplingRate(30, true);
    ASSERT_EQ(hostCurve.numKeys(), 21u);
    // The first key is constant, so 5 holds through frame 6, and 9 must appear exactly at frame 7.
    // A sample slightly before that key would still read 5.
    EXPECT_EQ(hostCurve.value(6), 5);
    EXPECT_EQ(hostCurve.value(7), 9);

    // Samples without end are none.
    curve->KeySetTime(2, At(100000000));
    // At 30 a second this would take three billion samples, more than a signed 32-bit count holds.
    // Only the three source keys are written.
    Compare(*curve, "translateX", MFnAnimCurve::kTimeToDistance, 1);
    EXPECT_EQ(hostCurve.numKeys(), 3u);
}

TEST_F(ImportCurve, KeysAtOneTimeKeepTheirOrder) {
    const auto curve = MakeCurve({0, 1, 2, 3});
    curve->KeySetTime(1, At(2));
    curve->KeySetTime(3, At(2));
    Compare(*curve, "translateX", MFnAnimCurve::kTimeToDistance, 1);
    const MFnAnimCurve hostCurve(FindPlug("ball", "translateX"));
    ASSERT_EQ(hostCurve.numKeys(), 4u);
    // The source times are now 0, 2, 2, 2. The last key stays at 2 s and the earlier ones step
    // back: key 2 to 1.99983334, key 1 to 1.99966668.
    for (int i = 1; i < 4; ++i)
        EXPECT_NEAR(hostCurve.time(i).as(MTime::kSeconds), 2 - (3 - i) * 0.00016666, 1e-8);
}

TEST_F(ImportCurve, ProtectedKeysStayAndOthersGo) {
    const auto curve = MakeCurve({0, 1, 2});
    const MPlug plug = FindPlug("ball", "translateX");
    MFnAnimCurve old;
    old.create(plug);
    old.addKey(MTime(0, MTime::kSeconds), 7);
    Make("transform", "slider");
    Make("transform", "group");
    Make("transform", "ball", "group"); // names alone don't tell which ball
    // With the slider on its input, the curve follows another attribute instead of time, which
    // makes its keys driven keys.
    Connect(FindPlug("slider", "translateX"), old.findPlug("input"));

    Set(Params::kProtectDrivenKeys, true);
    const MPlug driven = MFnDependencyNode(FindPath("|ball").node()).findPlug("translateX");
    import.SetTavoCurve(driven, *curve, MFnAnimCurve::kTimeToDistance, 1);
    EXPECT_EQ(old.numKeys(), 1u);
    Set(Params::kProtectDrivenKeys, false);
    import.SetTavoCurve(driven, *curve, MFnAnimCurve::kTimeToDistance, 1);
    EXPECT_EQ(old.numKeys(), 3u);

    // No keys: a curve of the host keeps one, an attribute all.
    KFCurve still;
    // This curve has a value but no keys. Written to the host curve itself with divisor 3, it
    // leaves one key of 9 / 3 = 3.
    still.SetValue(9);
    import.SetTavoCurve(driven, still, MFnAnimCurve::kTimeToDistance, 1);
    EXPECT_EQ(old.numKeys(), 3u);
    import.SetTavoCurve(old, still, MFnAnimCurve::kTimeToDistance, 3);
    ASSERT_EQ(old.numKeys(), 1u);
    EXPECT_EQ(old.value(0), 3);
}

TEST_F(ImportCurve, TheLogTellsOfKeysThatADrivenAttributeDoesNotTake) {
    Make("transform", "slider");
    // rotateY is driven only through its parent, rotate, and scaleX below through a driven key.
    // scaleY stays free and must not appear in the log.
    Run("connectAttr slider.translateX ball.translateX; connectAttr slider.rotate ball.rotate");
    Connect(FindPlug("slider", "scaleX"), Key("ball", "scaleX", {1}).findPlug("input"));
    Set(Params::kProtectDrivenKeys, true);
    KFCurve still;
    const auto moving = MakeCurve({0, 1});
    for (const char* attribute : {"translateX", "rotateY", "scaleX", "scaleY"})
        for (KFCurve* curve : {&still, &*moving})
            import.SetTavoCurve(FindPlug("ball", attribute), *curve, MFnAnimCurve::kTimeToUnitless, 1);
    import.OpenProject("b.oza");
    const std::string reason = ": another node drives this attribute. Cannot transfer animation data.\n";
    EXPECT_THAT(Read(log), testing::EndsWith("\n\n\tball.translateX" + reason + "\tball.rotateY" + reason +
                                             "\tball.scaleX" + reason));
}

TEST_F(ImportCurve, ACharacterNodeGetsTheKeysOfWhatItAnimates) {
    tavo::GetScene().CreateNode("character", "cast");
    Run("connectAttr cast.linearValues[0] ball.translateZ");
    const auto curve = MakeCurve({0, 1});
    EXPECT_FALSE(
        import
            .SetTavoCurve(MFnTransform(Find("ball")), "translateZ", *curve, MFnAnimCurve::kTimeToDistance, 1)
            .error());
    // The character already feeds translateZ, so the keys belong on the element that feeds it.
    EXPECT_EQ(MFnAnimCurve(FindPlug("cast", "linearValues")[0]).numKeys(), 2u);
}

TEST_F(ImportCurve, TheUserDecidesAboutLocks) {
    const auto curve = MakeCurve({0, 1});
    // Locks the attribute, then tells whether the import passed without an error. The lock is set
    // on a copy because plug is const; the copy addresses the same attribute.
    const auto isTaken = [&](const char* attribute) {
        const MPlug plug = FindPlug("ball", attribute);
        MPlug(plug).setLocked(true);
        return !import.SetTavoCurve(plug, *curve, MFnAnimCurve::kTimeToDistance, 1).error();
    };
    Set(Params::kSetLockedAttrib, true);
    EXPECT_FALSE(isTaken("translateX"));
    Set(Params::kSetLockedAttrib, false);
    EXPECT_TRUE(isTaken("translateX"));

    Set(Params::kImportShowUI, true);
    tavo::Windows& windows = tavo::Windows::Get();
    windows.PrepareAnswer(" Unlock ");
    EXPECT_TRUE(isTaken("translateY"));
    windows.PrepareAnswer(" Keep All Locked ");
    EXPECT_FALSE(isTaken("translateZ"));
    // No answer is prepared for scaleX. The one given for translateZ covers it, so only two
    // dialogs appear.
    EXPECT_FALSE(isTaken("scaleX"));
    EXPECT_EQ(windows.GetDialogs().size(), 2u);
}

TEST_F(ImportCurve, UnlockingAJointsRotationFreesTheAxis) {
    Make("joint", "knee");
    MFnIkJoint(Find("knee")).setDegreesOfFreedom(false, true, false);
    const auto curve = MakeCurve({0, 1});
    EXPECT_FALSE(
        import.SetTavoCurve(FindPlug("knee", "rotateX"), *curve, MFnAnimCurve::kTimeToAngle, 57.3).error());
    bool x, y, z;
    MFnIkJoint(Find("knee")).getDegreesOfFreedom(x, y, z);
    // Only the axis that received keys is freed; Z stays barred.
    EXPECT_TRUE(x && y && !z);
}
