/*
 * Converts the translation, rotation and scaling curves of a node so that matrices such as pivots
 * and pre-rotations move into the curves or out of them. A test sets source or destination
 * matrices on the filter, applies it to a small node tree and compares the curves with values
 * worked out by hand or with poses recorded before the call. The filter samples the curves at a
 * fixed period, so many tests ask what becomes of things that fit no such grid: steps, span
 * limits, repetitions, layers and time warps. Recording has to come first, because the node is
 * rewritten in place.
 */
#include "kfcurve/kfcurvefiltermatrixconverter.h"

#include "tests/kfcurve/nodes.h"

#include <cmath>
#include <gtest/gtest.h>
#include <vector>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;
using Converter = KFCurveFilterMatrixConverter;

namespace {

const KTime kFrame(KTime::kTicksPerSecond / 30);

// The offset stands in the fourth row, and the rest rests on a new KgeAMatrix being the identity.
KgeAMatrix Translation(double x, double y, double z) {
    KgeAMatrix matrix;
    matrix.m[3][0] = x;
    matrix.m[3][1] = y;
    matrix.m[3][2] = z;
    return matrix;
}

KgeAMatrix TurnedAboutZ(double degrees) {
    KgeAMatrix matrix;
    KmXYZtoR(matrix, 0, 0, degrees);
    return matrix;
}

KgeAMatrix Scaled(double factor) {
    KgeAMatrix matrix;
    const double factors[] = {factor, factor, factor};
    // Source and result are the same matrix, so the identity is scaled in place.
    KmRS(matrix, matrix, factors);
    return matrix;
}

/// An object at (1, 0, 0), turned by 90 degrees about Z and scaled by (2, 1, 1). The filter converts only.
class MatrixConverter : public testing::Test {
protected:
    MatrixConverter() {
        mNode.Add(CreateNode("Lcl Translation", KDataTypeLclTranslation::DataType, {1, 0, 0}));
        mNode.Add(CreateNode("Lcl Rotation", KDataTypeLclRotation::DataType, {0, 0, 90}));
        mNode.Add(CreateNode("Lcl Scaling", KDataTypeLclScaling::DataType, {2, 1, 1}));
        // Get(1) is the rotation because it was added second.
        mNode.Get(1)->SetLayerType(KFCL_EULER_XYZ, nullptr);
        SetUp(mFilter);
    }

    // Takes the filter as an argument, so that tests with filters of their own can share it. It
    // hides the SetUp() of testing::Test without overriding it. Unrolling, key reduction and
    // translation sampling are off, which lets a test see the bare samples and switch on just what
    // it examines.
    static void SetUp(Converter& filter) {
        filter.SetResamplingPeriod(kFrame);
        filter.SetApplyUnroll(false);
        filter.SetApplyConstantKeyReducer(false);
        filter.SetResampleTranslation(false);
    }

    // The path must lead to a node with a curve, since neither pointer is checked.
    KFCurve& GetCurve(const char* path) { return *mNode.FindRecursive(path)->FCurveGet(); }

    // Reads three expected values, so a shorter list must not be passed. Evaluate is called on the
    // node itself; tests that need its layers use GeneralEvaluate.
    void ExpectValues(const char* part, std::initializer_list<double> expected, KTime time = KTime(0)) {
        double values[3];
        mNode.FindRecursive(part)->Evaluate(values, time);
        for (int i = 0; i < 3; ++i)
            EXPECT_NEAR(values[i], expected.begin()[i], 1e-4) << part << " " << i;
    }

    KFCurveNode mNode{"root", "root", nullptr, 0, 0};
    Converter mFilter;
};

} // namespace

// Puts a matrix at one place of the transformation and expects the plain translation, rotation and
// scaling that give the same result without it.
TEST_F(MatrixConverter, EachMatrixActsAtItsPlace) {
    struct Matrix {
        Converter::EMatrixID Id;
        KgeAMatrix Value;
    };
    // A pivot of 5 on X with the turn of 90 degrees gives 1 + 5 less the turned pivot (0, 5, 0),
    // hence (6, -5, 0). For the scaling pivot the doubling moves the point from 5 to 10; the
    // difference of -5 is then turned onto Y, hence (1, -5, 0).
    const struct {
        const char* Name;
        std::vector<Matrix> Matrices;
        // The values expected after the conversion. A scaling offset of 5 is turned by the
        // rotation to (0, 5, 0), and by the extra 90 degrees of eOffsetPreRotation to (-5, 0, 0),
        // hence 1 - 5 = -4 on X.
        std::initializer_list<double> T, R, S;
    } cases[] = {
        {"outermost",
         {{Converter::eOutermost, TurnedAboutZ(45)}},
         {M_SQRT1_2, M_SQRT1_2, 0},
         {0, 0, 135},
         {2, 1, 1}},
        {"outside translation",
         {{Converter::eOutsideTranslation, Translation(5, 0, 0)}},
         {6, 0, 0},
         {0, 0, 90},
         {2, 1, 1}},
        {"pre-rotation", {{Converter::ePreRotation, TurnedAboutZ(45)}}, {1, 0, 0}, {0, 0, 135}, {2, 1, 1}},
        {"post-rotation",
         {{Converter::eInversePostRotation, TurnedAboutZ(-45)}},
         {1, 0, 0},
         {0, 0, 45},
         {2, 1, 1}},
        {"innermost", {{Converter::eInnermost, Scaled(3)}}, {1, 0, 0}, {0, 0, 90}, {6, 3, 3}},
        {"outside scaling", {{Converter::eOutsideScaling, Scaled(3)}}, {1, 0, 0}, {0, 0, 90}, {6, 3, 3}},
        {"rotation pivot",
         {{Converter::eRotationPivot, Translation(5, 0, 0)}},
         {6, -5, 0},
         {0, 0, 90},
         {2, 1, 1}},
        {"scaling pivot",
         {{Converter::eScalingPivot, Translation(5, 0, 0)}},
         {1, -5, 0},
         {0, 0, 90},
         {2, 1, 1}},
        {"scaling offset",
         {{Converter::eScalingOffset, Translation(5, 0, 0)}},
         {1, 5, 0},
         {0, 0, 90},
         {2, 1, 1}},
        {"turned scaling offset",
         {{Converter::eScalingOffset, Translation(5, 0, 0)},
          {Converter::eOffsetPreRotation, TurnedAboutZ(90)}},
         {-4, 0, 0},
         {0, 0, 90},
         {2, 1, 1}},
    };
    for (const auto& [name, matrices, t, r, s] : cases) {
        SCOPED_TRACE(name);
        Converter there, back;
        SetUp(there);
        SetUp(back);
        // SetUp has switched this off, but several of the matrices show up in the translation
        // alone.
        there.SetResampleTranslation(true);
        back.SetResampleTranslation(true);
        for (const auto& [id, matrix] : matrices) {
            there.SetSourceMatrix(id, matrix);
            back.SetDestMatrix(id, matrix);
        }
        EXPECT_TRUE(there.Apply(mNode, true));
        ExpectValues("T", t);
        ExpectValues("R", r);
        ExpectValues("S", s);

        // With the same matrices as destination, the object gets its own values back.
        EXPECT_TRUE(back.Apply(mNode, true));
        ExpectValues("T", {1, 0, 0});
        ExpectValues("R", {0, 0, 90});
        ExpectValues("S", {2, 1, 1});
    }
}

TEST_F(MatrixConverter, SamplesFromTheFirstKeyToTheLast) {
    AddKeys(GetCurve("R/Z"), {{0, 0, kCurveLinear}, {1, 90, kCurveLinear}});
    mFilter.SetSourceMatrix(Converter::eRotationPivot, Translation(5, 0, 0));
    EXPECT_TRUE(mFilter.Apply(mNode, true));

    // The pivot needs the translation, although it was not to be resampled.
    const KFCurve& x = GetCurve("T/X");
    // One second at 30 samples, with a key at either end.
    ASSERT_EQ(x.KeyGetCount(), 31);
    EXPECT_EQ(x.KeyGetTime(29), kFrame * 29);
    EXPECT_EQ(x.KeyGetTime(30), Seconds(1));
    for (int i = 0; i <= 30; ++i) {
        // 90 degrees in 30 frames are 3 a frame. The turned pivot is taken from 1 + 5, so the
        // translation runs along a circle from (1, 0) to (6, -5).
        const double angle = i * 3 * M_PI / 180;
        ExpectValues("T", {6 - 5 * std::cos(angle), -5 * std::sin(angle), 0}, kFrame * i);
        ExpectValues("R", {0, 0, i * 3.0}, kFrame * i);
    }
    // The samples take over the linear interpolation of the curve they come from.
    EXPECT_EQ(GetCurve("R/Z").KeyGetInterpolation(3), kCurveLinear);
}

TEST_F(MatrixConverter, TakesLongerStepsWhereThereWouldBeTooMany) {
    // At 30 samples a second the last stretch alone would take some 300 million keys.
    AddKeys(GetCurve("R/Z"), {{0, 0, kCurveLinear}, {1, 90, kCurveLinear}, {1e7, 180, kCurveLinear}});
    mFilter.SetSourceMatrix(Converter::eRotationPivot, Translation(5, 0, 0));
    EXPECT_TRUE(mFilter.Apply(mNode, true));
    EXPECT_LT(GetCurve("T/X").KeyGetCount(), 2000);
    // Half a second in, the angle is 45 degrees. This value shows that the longer steps have not
    // spoilt the short first stretch.
    ExpectValues("T", {6 - 5 * M_SQRT1_2, -5 * M_SQRT1_2, 0}, kFrame * 15);
    ExpectValues("T", {11, 0, 0}, Seconds(1e7));
}

TEST_F(MatrixConverter, StartsAtAMultipleOfThePeriod) {
    // The first key lies at -1.5 frames. Sampling starts at the multiple before it, -2, goes on to
    // -1 and ends on the last key itself, which makes three keys.
    AddKeys(GetCurve("R/Z"), {{-0.05, 0, kCurveCubic, kTangeantUser, 1800, 1800}, {-0.01, 90}});
    mFilter.SetSourceMatrix(Converter::ePreRotation, TurnedAboutZ(45));
    EXPECT_TRUE(mFilter.Apply(mNode, true));
    EXPECT_EQ(GetCurve("R/Z").KeyGetTime(0), kFrame * -2);
    EXPECT_EQ(GetCurve("R/Z").KeyGetTime(2), Seconds(-0.01));
    // Samples have no slopes of their own, so user tangents would make each of them a halt.
    EXPECT_EQ(GetCurve("R/Z").KeyGetTangeantMode(1), kTangeantAuto);
}

TEST_F(MatrixConverter, WritesAnglesInTheOrderOfTheDestination) {
    const KKVRotationOrder xyz(0), zyx(10);
    AddKeys(GetCurve("R/X"), {{0, 0, kCurveLinear}, {1, 300, kCurveLinear}});
    AddKeys(GetCurve("R/Y"), {{0, 0, kCurveLinear}, {1, 50, kCurveLinear}});
    // The poses have to be kept before the filter runs, as it replaces both the angles and the
    // order they are read in.
    std::vector<KgeRMatrix> rotations(31);
    double angles[3];
    for (int i = 0; i <= 30; ++i) {
        mNode.FindRecursive("R")->Evaluate(angles, kFrame * i);
        xyz.V2M(rotations[i], angles);
    }

    mFilter.SetDestRotationOrder(zyx);
    mFilter.SetApplyUnroll(true);
    EXPECT_TRUE(mFilter.Apply(mNode, true));
    for (int i = 0; i <= 30; ++i) {
        KgeRMatrix rotation;
        mNode.FindRecursive("R")->Evaluate(angles, kFrame * i);
        zyx.V2M(rotation, angles);
        // The angles differ between the two orders, so just the matrices can be compared.
        for (int row = 0; row < 3; ++row)
            for (int column = 0; column < 3; ++column)
                EXPECT_NEAR(rotation[row][column], rotations[i][row][column], 1e-4) << i;
    }
}

TEST_F(MatrixConverter, CountsLayersOnce) {
    KFCurveNode& translation = *mNode.FindRecursive("T");
    for (const bool isAnimated : {false, true}) {
        KFCurve& layer = *translation.LayerCreate(1, true)->Get(1)->FCurveGet();
        layer.SetValue(10);
        // The animated layer passes 10 at 0.5 s, the same as the constant one, so both rounds
        // expect one result.
        if (isAnimated)
            AddKeys(layer, {{0, 0, kCurveLinear}, {1, 20, kCurveLinear}});
        // The first round has left keys in this curve, and they would count on top of the layer.
        GetCurve("T/Y").KeyClear();
        GetCurve("T/Y").SetValue(1);

        mFilter.SetResampleTranslation(true);
        mFilter.SetSourceMatrix(Converter::eOutsideTranslation, Translation(0, 5, 0));
        EXPECT_TRUE(mFilter.Apply(mNode, true));
        double values[3];
        translation.GeneralEvaluate(values, Seconds(0.5));
        // 1 from the curve, 10 from the layer and 5 from the matrix. Were the layer taken into the
        // keys and added again on evaluation, this would be 26.
        EXPECT_NEAR(values[1], 16, 1e-4);
    }
}

TEST_F(MatrixConverter, ScalingsOfZeroKeepTheRotation) {
    AddKeys(GetCurve("R/Z"), {{0, 0, kCurveLinear}, {1, 30, kCurveLinear}});
    // X is scaled to zero throughout. Its direction can still be had from the other two axes,
    // until Y is lost as well at 0.5 s.
    AddKeys(GetCurve("S/X"), {{0, 0, kCurveLinear}});
    AddKeys(GetCurve("S/Y"),
            {{0, 1, kCurveConstant, kConstantStandard}, {0.5, 0, kCurveConstant, kConstantStandard}});
    mFilter.SetSourceMatrix(Converter::ePreRotation, TurnedAboutZ(10));
    EXPECT_TRUE(mFilter.Apply(mNode, true));
    // The curve turns 1 degree a frame, so frame 14 gives 14 + 10.
    ExpectValues("R", {0, 0, 24}, kFrame * 14);
    // One tick behind the sample Y is still 1, so the step has not become a slope down to the zero
    // at frame 15.
    ExpectValues("S", {0, 1, 1}, kFrame * 14 + KTime(1));
    // From here on, two axes are lost.
    ExpectValues("R", {0, 0, 24}, kFrame * 20);
    // The rotation above stays at 24, the last one that could be found, instead of going on to 20
    // + 10 = 30.
    ExpectValues("S", {0, 0, 1}, kFrame * 20);
}

TEST_F(MatrixConverter, LeavesTheCurvesWhenItCannotConvert) {
    // Besides the ID and the message it checks that the two rotation keys are still there, since a
    // failed call must not leave samples behind.
    const auto expectFailure = [this](int errorId, const char* message) {
        EXPECT_FALSE(mFilter.Apply(mNode, true));
        EXPECT_EQ(mFilter.GetLastErrorID(), errorId);
        EXPECT_STREQ(mFilter.GetLastErrorString(), message);
        EXPECT_EQ(GetCurve("R/Z").KeyGetCount(), 2);
    };
    constexpr const char* unchanged = "MatrixConverter, No key were changed by filter.";
    AddKeys(GetCurve("R/Z"), {{0, 0}, {1, 90}});

    KgeAMatrix nearIdentity = Converter::smId;
    // A deviation this small counts as the identity, so there is nothing to convert.
    nearIdentity.m[1][1] += 1e-7;
    mFilter.SetSourceMatrix(Converter::eRotationPivot, nearIdentity);
    expectFailure(1, unchanged);

    // With the conversion forced, the matrix is no longer a reason to stop. What fails below is
    // the span behind the last key and then the period of zero; each setting is put right before
    // the next is tried.
    mFilter.SetForceApply(true);
    mFilter.SetStartTime(Seconds(5));
    expectFailure(1, unchanged);
    mFilter.SetStartTime(kMinusInfinity);
    mFilter.SetResamplingPeriod(KTime(0));
    expectFailure(1, unchanged);

    mFilter.SetResamplingPeriod(kFrame);
    mNode.FindRecursive("S/Y")->FCurveReplace(nullptr);
    expectFailure(3, "MatrixConverter, Missing curve.");
    // A single curve is refused with an ID of its own, as the conversion works on a whole node.
    EXPECT_FALSE(mFilter.Apply(GetCurve("R/Z")));
    EXPECT_EQ(mFilter.GetLastErrorID(), 2);
}

TEST_F(MatrixConverter, CleansUpAfterwards) {
    AddKeys(GetCurve("R/Z"), {{0, 0, kCurveLinear}, {1, 720, kCurveLinear}});
    mFilter.SetSourceMatrix(Converter::ePreRotation, TurnedAboutZ(45));
    mFilter.SetApplyUnroll(true);
    mFilter.SetApplyConstantKeyReducer(true);
    EXPECT_TRUE(mFilter.Apply(mNode, true));
    // X does not change during the turn about Z, so the reducer leaves two keys at most.
    EXPECT_LE(GetCurve("R/X").KeyGetCount(), 2);
    // A matrix does not tell full turns apart. Unrolling recovers both of them, because 24 degrees
    // a frame leave no doubt about the nearest angle.
    EXPECT_NEAR(GetCurve("R/Z").Evaluate(Seconds(1)) - GetCurve("R/Z").Evaluate(Seconds(0)), 720, 1e-2);
    EXPECT_FALSE(mNode.IsCandidate());
}

TEST_F(MatrixConverter, TakesRepeatedTimeWarpsIntoTheKeys) {
    AddKeys(GetCurve("T/X"), {{0, 0, kCurveLinear}, {1, 10, kCurveLinear}});
    auto* warp = new KFCurveNode("warp", "", nullptr, 0, 0);
    warp->FCurveSet(KFCurveCreate());
    AddKeys(*warp->FCurveGet(), {{0, 0, kCurveLinear}, {1, 1, kCurveLinear}});
    warp->FCurveGet()->SetPostExtrapolation(kExtrapolationRepetition);
    // The first run and two repetitions make the warp last three seconds. Each passes 0.5 in its
    // middle, where X is 5, so the three times checked below must agree.
    warp->FCurveGet()->SetPostExtrapolationCount(2);
    mNode.FindRecursive("T")->TimeWarpSet(warp);
    mFilter.SetResampleTranslation(true);
    mFilter.SetSourceMatrix(Converter::eOutsideTranslation, Translation(0, 5, 0));
    ASSERT_TRUE(mFilter.Apply(mNode, true));
    for (const double seconds : {0.5, 1.5, 2.5})
        ExpectValues("T", {5, 5, 0}, Seconds(seconds));
}

TEST_F(MatrixConverter, TakesTimeWarpsIntoTheKeys) {
    AddKeys(GetCurve("T/X"), {{0, 0, kCurveLinear}, {1, 10, kCurveLinear}});
    AddKeys(GetCurve("R/X"), {{0, 0, kCurveLinear}, {1, 90, kCurveLinear}});
    // The animation runs at half its speed, and begins at its middle.
    for (KFCurveNode* part : {mNode.FindRecursive("T"), mNode.FindRecursive("R")}) {
        auto* warp = new KFCurveNode("warp", "", nullptr, 0, 0);
        warp->FCurveSet(KFCurveCreate());
        // The time 3 s is mapped to 0.5 s and 4 s to 1 s. Outside its keys the warp stays at its
        // end values, so X is 5 at 2 s, 7.5 at 3.5 s and 10 at 9 s.
        AddKeys(*warp->FCurveGet(), {{3, 0.5f, kCurveLinear}, {4, 1, kCurveLinear}});
        part->TimeWarpSet(warp);
    }
    mFilter.SetResampleTranslation(true);
    mFilter.SetDestRotationOrder(KKVRotationOrder(10));
    mFilter.SetSourceMatrix(Converter::eOutsideTranslation, Translation(0, 5, 0));
    ASSERT_TRUE(mFilter.Apply(mNode, true));
    // The new order has to be stored on the node, or the new angles would be read in the old one.
    EXPECT_EQ(mNode.FindRecursive("R")->GetRotationOrder(), 10);
    for (const auto& [seconds, x] : {std::pair(2.0, 5.0), {3.0, 5.0}, {3.5, 7.5}, {4.0, 10.0}, {9.0, 10.0}}) {
        double values[3];
        mNode.FindRecursive("T")->GeneralEvaluate(values, Seconds(seconds));
        EXPECT_NEAR(values[0], x, 0.01) << seconds;
        EXPECT_NEAR(values[1], 5, 1e-4);
    }
}

namespace {

/// Where the object has its axes and its origin, without its scaling.
KgeAMatrix GetPlace(const KFCurveNode& node, KTime time, const KgeAMatrix& preRotation,
                    const KgeAMatrix& pivot) {
    double t[3], r[3];
    node.FindRecursive("T")->GeneralEvaluate(t, time);
    node.FindRecursive("R")->GeneralEvaluate(r, time);
    KgeAMatrix rotation, back, place = Translation(t[0], t[1], t[2]);
    KmXYZtoR(rotation, r[0], r[1], r[2]);
    KmAi(back, pivot);
    // Goes from the outside to the inside: to the pivot, pre-rotation, rotation, and back from the
    // pivot. With identities for both matrices just translation and rotation remain, which is how
    // a converted node is read.
    for (const KgeAMatrix& part : {pivot, preRotation, rotation, back})
        KmAA(place, place, part);
    return place;
}

} // namespace

// Holds poses for five frames at a time and demands that every frame shows the same place after
// sampling. The difficulty is a step between two samples: frame 5 at 24 frames a second is at
// 0.2083 s, but the samples at 30 lie at 0.2 and 0.2333 s.
TEST_F(MatrixConverter, SteppedCurvesKeepTheirFrames) {
    constexpr int frameCount = 40;
    const struct {
        const char* Name;
        // Rearranges the stepped X curve of a fresh copy: repeats it, moves it into a layer or
        // puts smooth curves beside it. The two times are those of frames 20 and 40.
        void (*Change)(KFCurveNode& rotation, KTime middle, KTime stop);
    } cases[] = {
        {"alone", [](KFCurveNode&, KTime, KTime) {}},
        {"beside a smooth curve",
         [](KFCurveNode& rotation, KTime middle, KTime stop) {
             for (const KTime time : {KTime(0), middle, stop})
                 rotation.Get(1)->FCurveGet()->KeyAppendFast(time, time == middle ? 30 : 0);
         }},
        {"repeated",
         [](KFCurveNode& rotation, KTime middle, KTime stop) {
             KFCurve& x = *rotation.Get(0)->FCurveGet();
             // Drops the second half, which the mirrored repetition then replaces. The key on Y
             // below keeps the span going up to the last frame.
             x.Delete(x.KeyFindAtOrAfter(middle) + 1, x.KeyGetCount() - 1);
             x.SetPostExtrapolation(kExtrapolationMirror);
             x.SetPostExtrapolationCount(1);
             rotation.Get(1)->FCurveGet()->KeyAppendFast(stop, 0);
         }},
        {"in a layer",
         [](KFCurveNode& rotation, KTime, KTime) {
             KFCurve& x = *rotation.Get(0)->FCurveGet();
             rotation.LayerCreate(1, true)->Get(0)->FCurveGet()->CopyFrom(x);
             // Leaves the first two and the last two of the nine keys, so that in the middle just
             // the layer has steps.
             x.Delete(2, x.KeyGetCount() - 3);
         }},
        {"in a layer over smooth curves",
         [](KFCurveNode& rotation, KTime middle, KTime stop) {
             KFCurve& x = *rotation.Get(0)->FCurveGet();
             rotation.LayerCreate(1, true)->Get(2)->FCurveGet()->CopyFrom(x);
             x.KeyClear();
             for (const KTime time : {KTime(0), middle, stop})
                 x.KeyAppendFast(time, time == middle ? 30 : 0);
         }},
        {"in a layer of one axis",
         [](KFCurveNode& rotation, KTime middle, KTime stop) {
             KFCurve& x = *rotation.Get(0)->FCurveGet();
             // The layer belongs to the X curve's node here, not to the rotation as a whole as in
             // the rows above.
             rotation.Get(0)->LayerCreate(1, true)->FCurveGet()->CopyFrom(x);
             x.KeyClear();
             for (const KTime time : {KTime(0), middle, stop})
                 x.KeyAppendFast(time, time == middle ? 30 : 0);
         }},
        {"repeated in a layer",
         [](KFCurveNode& rotation, KTime middle, KTime stop) {
             KFCurve& x = *rotation.Get(0)->FCurveGet();
             KFCurve& layer = *rotation.LayerCreate(1, true)->Get(2)->FCurveGet();
             layer.CopyFrom(x);
             layer.Delete(layer.KeyFindAtOrAfter(middle) + 1, layer.KeyGetCount() - 1);
             layer.SetPostExtrapolation(kExtrapolationMirror);
             // Two repetitions of 20 frames reach frame 60, beyond the last key of X at frame 40.
             layer.SetPostExtrapolationCount(2);
             x.KeyClear();
             for (const KTime time : {KTime(0), stop})
                 x.KeyAppendFast(time, 0);
         }},
    };
    const auto expectSamePlaces = [&](const auto& row, double frameRate, double samplingRate, unsigned mode,
                                      double preRotationAngle) {
        // Each run works on a copy, since both the row and the filter change the node.
        const KFCurveNodeOwner node(mNode.Copy());
        KFCurve& x = *node->FindRecursive("R")->Get(0)->FCurveGet();
        const auto getTime = [=](int frame) { return Seconds(frame / frameRate); };
        for (int frame = 0; frame <= frameCount; frame += 5)
            x.KeySet(x.KeyGetCount(), getTime(frame), frame * 7 % 50, kCurveConstant, mode);
        row.Change(*node->FindRecursive("R"), getTime(frameCount / 2), getTime(frameCount));

        const KgeAMatrix preRotation = TurnedAboutZ(preRotationAngle), pivot = Translation(0, 1, 0);
        // Recorded after the row has made its changes and before the filter runs, with the
        // matrices still outside the curves.
        std::vector<KgeAMatrix> places;
        for (int frame = 0; frame <= frameCount; ++frame)
            places.push_back(GetPlace(*node, getTime(frame), preRotation, pivot));
        // Left at the filter's own defaults, unlike mFilter, so unrolling and reduction are not
        // switched off here.
        Converter filter;
        filter.SetResamplingPeriod(Seconds(1 / samplingRate));
        // At equal rates the last frame falls on a sample anyway. Otherwise the end can lie
        // between two samples and needs a key of its own.
        filter.SetGenerateLastKeyExactlyAtEndTime(samplingRate != frameRate);
        filter.SetSourceMatrix(Converter::ePreRotation, preRotation);
        filter.SetSourceMatrix(Converter::eRotationPivot, pivot);
        EXPECT_TRUE(filter.Apply(*node, true));
        for (int frame = 0; frame <= frameCount; ++frame) {
            const KgeAMatrix place = GetPlace(*node, getTime(frame), Converter::smId, Converter::smId);
            // Four rows of three columns: the axes and the origin. The fourth column is not
            // compared.
            for (int i = 0; i < 12; ++i)
                ASSERT_NEAR(place.m[i / 3][i % 3], places[frame].m[i / 3][i % 3], 0.04) << "frame " << frame;
        }
    };
    // Seven rows, four frame rates, two sampling rates, two modes and two angles make 224 runs.
    // With an angle of 0 the pivot alone is left to convert.
    for (const auto& row : cases)
        for (const double frameRate : {24.0, 25.0, 24000 / 1001.0, 60000 / 1001.0})
            for (const double samplingRate : {30.0, frameRate})
                for (const unsigned mode : {kConstantStandard, kConstantNext})
                    for (const double angle : {0, 40}) {
                        SCOPED_TRACE(testing::Message()
                                     << row.Name << " at " << frameRate << ", sampled at " << samplingRate
                                     << ", mode " << mode << ", pre-rotation " << angle);
                        expectSamePlaces(row, frameRate, samplingRate, mode, angle);
                    }
}

TEST_F(MatrixConverter, StepsBesideTheSeamsOfRepetitionsKeepTheirFrames) {
    KFCurve& z = GetCurve("R/Z");
    for (const auto& [frame, angle] : {std::pair(0, 0), {1, 50}, {3, 20}, {5, 70}})
        z.KeySet(z.KeyGetCount(), kFrame * frame, angle, kCurveConstant, kConstantStandard);
    // The keys span five frames, so the seams lie at frames 5 and 10 and the repetitions end at
    // 15. At a seam the curve drops from 70 back to 0 while other steps are just one or two frames
    // away.
    z.SetPostExtrapolation(kExtrapolationRepetition);
    z.SetPostExtrapolationCount(2);
    // X turns by one degree a frame up to frame 60, which keeps the sampling going long after the
    // repetitions and puts a smooth curve beside the steps.
    for (const int frame : {0, 60})
        GetCurve("R/X").KeyAppendFast(kFrame * frame, frame);

    const KgeAMatrix preRotation = TurnedAboutZ(40);
    const KFCurveNodeOwner original(mNode.Copy());
    mFilter.SetSourceMatrix(Converter::ePreRotation, preRotation);
    EXPECT_TRUE(mFilter.Apply(mNode, true));
    for (int frame = 0; frame <= 60; ++frame) {
        const KgeAMatrix expected = GetPlace(*original, kFrame * frame, preRotation, Converter::smId);
        const KgeAMatrix place = GetPlace(mNode, kFrame * frame, Converter::smId, Converter::smId);
        // Nine entries cover the axes alone, as nothing moves the object here.
        for (int i = 0; i < 9; ++i)
            ASSERT_NEAR(place.m[i / 3][i % 3], expected.m[i / 3][i % 3], 1e-4) << "frame " << frame;
    }
}

TEST_F(MatrixConverter, SmoothCurvesBesideSteppedLayersStaySmooth) {
    // Angles and scalings stay as they are when only a pivot goes.
    mFilter.SetSourceMatrix(Converter::eRotationPivot, Translation(5, 0, 0));
    KFCurveNode &rotation = *mNode.FindRecursive("R"), &scaling = *mNode.FindRecursive("S");
    // The rotation gets its layer on one axis, the scaling on the whole node. The values add up
    // for the angle, 0 + 1 and 0 + 2, but multiply for the scaling, 2 * 1 and 2 * 2.
    for (KFCurveNode* stepped : {rotation.Get(0)->LayerCreate(1, true), scaling.LayerCreate(1, true)->Get(0)})
        AddKeys(
            *stepped->FCurveGet(),
            {{0, 1, kCurveConstant, kConstantStandard}, {0.5, 2, kCurveConstant, kConstantStandard}, {1, 3}});
    for (const char* smooth : {"R/Y", "S/Y"})
        AddKeys(GetCurve(smooth), {{0, 0, kCurveLinear}, {1, 30, kCurveLinear}});
    EXPECT_TRUE(mFilter.Apply(mNode, true));
    for (int frame = 0; frame < 30; ++frame) {
        // Halfway between two samples a held curve and a sloping one can be told apart: Y must
        // have gone on by half a unit while X still stands at its step.
        const KTime time = kFrame * frame + KTime(kFrame.GetTicks() / 2);
        ExpectValues("R", {frame < 15 ? 1.0 : 2.0, frame + 0.5, 90}, time);
        ExpectValues("S", {frame < 15 ? 2.0 : 4.0, frame + 0.5, 1}, time);
    }
}

TEST_F(MatrixConverter, StepsUnderATimeWarpKeepTheirFrames) {
    constexpr double frameRate = 24000 / 1001.0;
    mFilter.SetResamplingPeriod(Seconds(1 / frameRate));
    mFilter.SetSourceMatrix(Converter::eRotationPivot, Translation(5, 0, 0));
    for (const bool isAxisWarped : {false, true}) {
        SCOPED_TRACE(isAxisWarped);
        KFCurveNode& rotation = *mNode.FindRecursive("R");
        KFCurve& x = GetCurve("R/X");
        x.KeyClear();
        // The keys lie half a frame beside the samples and hold the value of the key that follows,
        // so no sample falls on a step.
        for (int frame = 0; frame <= 40; frame += 5)
            x.KeySet(x.KeyGetCount(), Seconds((frame + 0.5) / frameRate), frame, kCurveConstant,
                     kConstantNext);
        auto* warp = new KFCurveNode("warp", "", nullptr, 0, 0);
        warp->FCurveSet(KFCurveCreate());
        // The warp maps each time between 0 and 2 s to itself, so the expected values are those of
        // the unwarped curve.
        AddKeys(*warp->FCurveGet(), {{0, 0, kCurveLinear}, {2, 2, kCurveLinear}});
        if (isAxisWarped) {
            // What lies over the axis is not warped, and not stepped.
            rotation.Get(0)->TimeWarpSet(warp);
            AddKeys(*rotation.LayerCreate(1, true)->Get(0)->FCurveGet(), {{0, 0}, {2, 0}});
        } else {
            rotation.TimeWarpSet(warp);
        }
        EXPECT_TRUE(mFilter.Apply(mNode, true));
        // Rounds the frame up to a multiple of five: frames 1 to 5 give 5 and frame 6 gives 10. At
        // 5.25 the key at 5.5 is still ahead, so 5 must hold there as well.
        for (int frame = 1; frame < 40; ++frame)
            ExpectValues("R", {(frame + 4) / 5 * 5.0, 0, 90}, Seconds((frame + 0.25) / frameRate));
    }
}

TEST_F(MatrixConverter, RepeatedStepsUnderATimeWarpAreHeld) {
    mFilter.SetSourceMatrix(Converter::eRotationPivot, Translation(5, 0, 0));
    KFCurve& x = GetCurve("R/X");
    x.KeyClear();
    AddKeys(
        x, {{0, 0, kCurveConstant, kConstantStandard}, {0.5, 50, kCurveConstant, kConstantStandard}, {1, 0}});
    x.SetPostExtrapolation(kExtrapolationRepetition);
    // One repetition fills the second from 1 to 2 s, so the step at 0.5 s comes again at 1.5 s.
    x.SetPostExtrapolationCount(1);
    auto* warp = new KFCurveNode("warp", "", nullptr, 0, 0);
    warp->FCurveSet(KFCurveCreate());
    AddKeys(*warp->FCurveGet(), {{0, 0, kCurveLinear}, {2, 2, kCurveLinear}});
    mNode.FindRecursive("R")->TimeWarpSet(warp);
    // The times checked below lie half a frame before each step. A line between the neighbouring
    // samples, 0 and 50, would give 25 there.
    EXPECT_TRUE(mFilter.Apply(mNode, true));
    // Between the last sample of a step and the next one.
    for (const double second : {0.5, 1.5})
        ExpectValues("R", {0, 0, 90}, Seconds(second - 0.5 / 30));
}
