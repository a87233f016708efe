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
        mNode.Get(1)->SetLayerType(KFCL_EULER_XYZ, nullptr);
        SetUp(mFilter);
    }

    static void SetUp(Converter& filter) {
        filter.SetResamplingPeriod(kFrame);
        filter.SetApplyUnroll(false);
        filter.SetApplyConstantKeyReducer(false);
        filter.SetResampleTranslation(false);
    }

    KFCurve& GetCurve(const char* path) { return *mNode.FindRecursive(path)->FCurveGet(); }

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

TEST_F(MatrixConverter, EachMatrixActsAtItsPlace) {
    struct Matrix {
        Converter::EMatrixID Id;
        KgeAMatrix Value;
    };
    const struct {
        const char* Name;
        std::vector<Matrix> Matrices;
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
    ASSERT_EQ(x.KeyGetCount(), 31);
    EXPECT_EQ(x.KeyGetTime(29), kFrame * 29);
    EXPECT_EQ(x.KeyGetTime(30), Seconds(1));
    for (int i = 0; i <= 30; ++i) {
        const double angle = i * 3 * M_PI / 180;
        ExpectValues("T", {6 - 5 * std::cos(angle), -5 * std::sin(angle), 0}, kFrame * i);
        ExpectValues("R", {0, 0, i * 3.0}, kFrame * i);
    }
    EXPECT_EQ(GetCurve("R/Z").KeyGetInterpolation(3), kCurveLinear);
}

TEST_F(MatrixConverter, TakesLongerStepsWhereThereWouldBeTooMany) {
    AddKeys(GetCurve("R/Z"), {{0, 0, kCurveLinear}, {1, 90, kCurveLinear}, {1e7, 180, kCurveLinear}});
    mFilter.SetSourceMatrix(Converter::eRotationPivot, Translation(5, 0, 0));
    EXPECT_TRUE(mFilter.Apply(mNode, true));
    EXPECT_LT(GetCurve("T/X").KeyGetCount(), 2000);
    ExpectValues("T", {6 - 5 * M_SQRT1_2, -5 * M_SQRT1_2, 0}, kFrame * 15);
    ExpectValues("T", {11, 0, 0}, Seconds(1e7));
}

TEST_F(MatrixConverter, StartsAtAMultipleOfThePeriod) {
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
        if (isAnimated)
            AddKeys(layer, {{0, 0, kCurveLinear}, {1, 20, kCurveLinear}});
        GetCurve("T/Y").KeyClear();
        GetCurve("T/Y").SetValue(1);

        mFilter.SetResampleTranslation(true);
        mFilter.SetSourceMatrix(Converter::eOutsideTranslation, Translation(0, 5, 0));
        EXPECT_TRUE(mFilter.Apply(mNode, true));
        double values[3];
        translation.GeneralEvaluate(values, Seconds(0.5));
        EXPECT_NEAR(values[1], 16, 1e-4);
    }
}

TEST_F(MatrixConverter, ScalingsOfZeroKeepTheRotation) {
    AddKeys(GetCurve("R/Z"), {{0, 0, kCurveLinear}, {1, 30, kCurveLinear}});
    AddKeys(GetCurve("S/X"), {{0, 0, kCurveLinear}});
    AddKeys(GetCurve("S/Y"),
            {{0, 1, kCurveConstant, kConstantStandard}, {0.5, 0, kCurveConstant, kConstantStandard}});
    mFilter.SetSourceMatrix(Converter::ePreRotation, TurnedAboutZ(10));
    EXPECT_TRUE(mFilter.Apply(mNode, true));
    ExpectValues("R", {0, 0, 24}, kFrame * 14);
    ExpectValues("S", {0, 1, 1}, kFrame * 14 + KTime(1));
    // From here on, two axes are lost.
    ExpectValues("R", {0, 0, 24}, kFrame * 20);
    ExpectValues("S", {0, 0, 1}, kFrame * 20);
}

TEST_F(MatrixConverter, LeavesTheCurvesWhenItCannotConvert) {
    const auto expectFailure = [this](int errorId, const char* message) {
        EXPECT_FALSE(mFilter.Apply(mNode, true));
        EXPECT_EQ(mFilter.GetLastErrorID(), errorId);
        EXPECT_STREQ(mFilter.GetLastErrorString(), message);
        EXPECT_EQ(GetCurve("R/Z").KeyGetCount(), 2);
    };
    constexpr const char* unchanged = "MatrixConverter, No key were changed by filter.";
    AddKeys(GetCurve("R/Z"), {{0, 0}, {1, 90}});

    KgeAMatrix nearIdentity = Converter::smId;
    nearIdentity.m[1][1] += 1e-7;
    mFilter.SetSourceMatrix(Converter::eRotationPivot, nearIdentity);
    expectFailure(1, unchanged);

    mFilter.SetForceApply(true);
    mFilter.SetStartTime(Seconds(5));
    expectFailure(1, unchanged);
    mFilter.SetStartTime(kMinusInfinity);
    mFilter.SetResamplingPeriod(KTime(0));
    expectFailure(1, unchanged);

    mFilter.SetResamplingPeriod(kFrame);
    mNode.FindRecursive("S/Y")->FCurveReplace(nullptr);
    expectFailure(3, "MatrixConverter, Missing curve.");
    EXPECT_FALSE(mFilter.Apply(GetCurve("R/Z")));
    EXPECT_EQ(mFilter.GetLastErrorID(), 2);
}

TEST_F(MatrixConverter, CleansUpAfterwards) {
    AddKeys(GetCurve("R/Z"), {{0, 0, kCurveLinear}, {1, 720, kCurveLinear}});
    mFilter.SetSourceMatrix(Converter::ePreRotation, TurnedAboutZ(45));
    mFilter.SetApplyUnroll(true);
    mFilter.SetApplyConstantKeyReducer(true);
    EXPECT_TRUE(mFilter.Apply(mNode, true));
    EXPECT_LE(GetCurve("R/X").KeyGetCount(), 2);
    EXPECT_NEAR(GetCurve("R/Z").Evaluate(Seconds(1)) - GetCurve("R/Z").Evaluate(Seconds(0)), 720, 1e-2);
    EXPECT_FALSE(mNode.IsCandidate());
}

TEST_F(MatrixConverter, TakesRepeatedTimeWarpsIntoTheKeys) {
    AddKeys(GetCurve("T/X"), {{0, 0, kCurveLinear}, {1, 10, kCurveLinear}});
    auto* warp = new KFCurveNode("warp", "", nullptr, 0, 0);
    warp->FCurveSet(KFCurveCreate());
    AddKeys(*warp->FCurveGet(), {{0, 0, kCurveLinear}, {1, 1, kCurveLinear}});
    warp->FCurveGet()->SetPostExtrapolation(kExtrapolationRepetition);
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
        AddKeys(*warp->FCurveGet(), {{3, 0.5f, kCurveLinear}, {4, 1, kCurveLinear}});
        part->TimeWarpSet(warp);
    }
    mFilter.SetResampleTranslation(true);
    mFilter.SetDestRotationOrder(KKVRotationOrder(10));
    mFilter.SetSourceMatrix(Converter::eOutsideTranslation, Translation(0, 5, 0));
    ASSERT_TRUE(mFilter.Apply(mNode, true));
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
    for (const KgeAMatrix& part : {pivot, preRotation, rotation, back})
        KmAA(place, place, part);
    return place;
}

} // namespace

TEST_F(MatrixConverter, SteppedCurvesKeepTheirFrames) {
    constexpr int frameCount = 40;
    const struct {
        const char* Name;
        double PivotHeight;
        void (*Change)(KFCurveNode& rotation, KTime middle, KTime stop);
    } cases[] = {
        {"alone", 1, [](KFCurveNode&, KTime, KTime) {}},
        {"beside a smooth curve", 1,
         [](KFCurveNode& rotation, KTime middle, KTime stop) {
             for (const KTime time : {KTime(0), middle, stop})
                 rotation.Get(1)->FCurveGet()->KeyAppendFast(time, time == middle ? 30 : 0);
         }},
        {"repeated", 1,
         [](KFCurveNode& rotation, KTime middle, KTime stop) {
             KFCurve& x = *rotation.Get(0)->FCurveGet();
             x.Delete(x.KeyFindAtOrAfter(middle) + 1, x.KeyGetCount() - 1);
             x.SetPostExtrapolation(kExtrapolationMirror);
             x.SetPostExtrapolationCount(1);
             rotation.Get(1)->FCurveGet()->KeyAppendFast(stop, 0);
         }},
        {"in a layer", 0,
         [](KFCurveNode& rotation, KTime, KTime) {
             KFCurve& x = *rotation.Get(0)->FCurveGet();
             rotation.LayerCreate(1, true)->Get(0)->FCurveGet()->CopyFrom(x);
             x.Delete(2, x.KeyGetCount() - 3);
         }},
    };
    const auto expectSamePlaces = [&](const auto& row, double frameRate, double samplingRate, unsigned mode) {
        const KFCurveNodeOwner node(mNode.Copy());
        KFCurve& x = *node->FindRecursive("R")->Get(0)->FCurveGet();
        const auto getTime = [=](int frame) { return Seconds(frame / frameRate); };
        for (int frame = 0; frame <= frameCount; frame += 5)
            x.KeySet(x.KeyGetCount(), getTime(frame), frame * 7 % 50, kCurveConstant, mode);
        row.Change(*node->FindRecursive("R"), getTime(frameCount / 2), getTime(frameCount));

        const KgeAMatrix preRotation = TurnedAboutZ(40), pivot = Translation(0, row.PivotHeight, 0);
        std::vector<KgeAMatrix> places;
        for (int frame = 0; frame <= frameCount; ++frame)
            places.push_back(GetPlace(*node, getTime(frame), preRotation, pivot));
        Converter filter;
        filter.SetResamplingPeriod(Seconds(1 / samplingRate));
        filter.SetGenerateLastKeyExactlyAtEndTime(samplingRate != frameRate);
        filter.SetSourceMatrix(Converter::ePreRotation, preRotation);
        filter.SetSourceMatrix(Converter::eRotationPivot, pivot);
        EXPECT_TRUE(filter.Apply(*node, true));
        for (int frame = 0; frame <= frameCount; ++frame) {
            const KgeAMatrix place = GetPlace(*node, getTime(frame), Converter::smId, Converter::smId);
            for (int i = 0; i < 12; ++i)
                ASSERT_NEAR(place.m[i / 3][i % 3], places[frame].m[i / 3][i % 3], 0.04) << "frame " << frame;
        }
    };
    for (const auto& row : cases)
        for (const double frameRate : {24.0, 25.0, 24000 / 1001.0, 60000 / 1001.0})
            for (const double samplingRate : {30.0, frameRate})
                for (const unsigned mode : {kConstantStandard, kConstantNext}) {
                    SCOPED_TRACE(testing::Message() << row.Name << " at " << frameRate << ", sampled at "
                                                    << samplingRate << ", mode " << mode);
                    expectSamePlaces(row, frameRate, samplingRate, mode);
                }
}
