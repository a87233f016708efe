/*
 * Checks the filter that removes keys from stretches where a curve keeps its value. Most tests
 * fill a curve with keys one second apart through AddValues, apply the filter and look at the keys
 * that are left. They cover its options and time span, the tolerances chosen by property name, and
 * the curves and nodes that it must not touch.
 */
#include "kfcurve/kfcurvefilterconstantkeyreducer.h"

#include "tests/kfcurve/keytimes.h"
#include "tests/kfcurve/nodes.h"

#include <gmock/gmock.h>
#include <vector>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;
using testing::ElementsAre;

namespace {

// The time of a new key is the number of keys so far, in seconds, so a second call carries on
// after the first.
void AddValues(KFCurve& curve, const std::vector<float>& values, unsigned interpolation = kCurveCubic,
               unsigned tangeantMode = kTangeantAuto) {
    for (const float value : values)
        AddKeys(curve, {{double(curve.KeyGetCount()), value, interpolation, tangeantMode}});
}

} // namespace

TEST(KFCurveFilterConstantKeyReducer, RemovesTheKeysInsideFlatStretches) {
    const std::vector<float> flat(10, 1.0f);
    const struct {
        std::vector<float> Values;
        // Null leaves the filter with its default settings.
        void (*SetUp)(KFCurveFilterConstantKeyReducer& filter);
        // A flat curve loses all its keys unless an option keeps some. Where a flat stretch meets
        // a change, its end key and the flat neighbour stay to preserve the tangents: of the five
        // keys with the value 5 in the sixth case only the middle one goes. Differences of 0.008
        // count as flat and 0.02 do not. A time span protects the keys outside it.
        std::vector<double> Left;
    } cases[] = {
        {flat, nullptr, {}},
        {flat, [](auto& filter) { filter.SetKeepOneKey(true); }, {0}},
        {flat, [](auto& filter) { filter.SetKeepFirstAndLastKeys(true); }, {0, 9}},
        {{5}, [](auto& filter) { filter.SetKeepFirstAndLastKeys(true); }, {0}},
        {{0, 1, 2, 3, 4, 5, 5, 5, 5, 5}, nullptr, {0, 1, 2, 3, 4, 5, 6}},
        {{0, 1, 5, 5, 5, 5, 5, 1, 0}, nullptr, {0, 1, 2, 3, 5, 6, 7, 8}},
        {{1, 1.008f, 1, 1.008f, 1}, nullptr, {}},
        {{1, 1.02f, 1, 1.02f, 1}, nullptr, {0, 1, 2, 3, 4}},
        {flat,
         [](auto& filter) {
             filter.SetStartTime(Seconds(2));
             filter.SetStopTime(Seconds(7));
         },
         {0, 1, 8, 9}},
    };
    for (const auto& [values, setUp, left] : cases) {
        KFCurve curve;
        AddValues(curve, values);
        KFCurveFilterConstantKeyReducer filter;
        if (setUp)
            setUp(filter);
        EXPECT_TRUE(filter.Apply(curve));
        EXPECT_EQ(GetKeyTimes(curve), left) << testing::PrintToString(values);
        // When no keys are left, the curve must still return the old value. The margin is just
        // wider than the variation of 0.008 in the flat case.
        EXPECT_NEAR(curve.Evaluate(Seconds(0)), values[0], 0.009);
    }

    KFCurve empty;
    KFCurveFilterConstantKeyReducer filter;
    // An empty curve gives false, but with the error 0: there was nothing to do.
    EXPECT_FALSE(filter.Apply(empty));
    EXPECT_EQ(filter.GetLastErrorID(), 0);

    // A step to the only key of the span.
    KFCurve stepped;
    AddValues(stepped, {2, 1}, kCurveConstant, kConstantStandard);
    // The key at 1 second is the only one in the span, yet not redundant: without it the value 2
    // of the key before would run on.
    filter.SetStartTime(Seconds(1));
    EXPECT_TRUE(filter.Apply(stepped));
    EXPECT_EQ(stepped.Evaluate(Seconds(1)), 1);
}

TEST(KFCurveFilterConstantKeyReducer, KeepsKeysWhoseTangentsMayLeaveTheValue) {
    KFCurve curve;
    // Equal values do not prove a curve flat if its tangents are set by hand, because it may swing
    // out between the keys.
    AddValues(curve, std::vector<float>(8, 1.0f), kCurveCubic, kTangeantUser);
    KFCurveFilterConstantKeyReducer().Apply(curve);
    EXPECT_EQ(curve.KeyGetCount(), 8);
}

TEST(KFCurveFilterConstantKeyReducer, TakesTheToleranceOfTheProperty) {
    const struct {
        const char* Name;
        // The curve alternates between 0 and this value. The pairs enclose the tolerance: for
        // translation it lies between 0.00005 and 0.0005, for scaling between 0.003 and 0.008. The
        // name T is as strict as translation at 0.0005.
        float Difference;
        bool IsFlat;
    } cases[] = {{"Lcl Translation", 0.0005f, false},
                 {"Lcl Translation", 0.00005f, true},
                 {"Lcl Rotation", 0.008f, true},
                 {"Lcl Scaling", 0.008f, false},
                 {"Lcl Scaling", 0.003f, true},
                 {"Visibility", 0.008f, true},
                 {"T", 0.0005f, false}};
    for (const auto& [name, difference, isFlat] : cases) {
        const KFCurveNodeOwner node(CreateNode(name, KDataTypeVector::DataType, {}));
        KFCurve& curve = *node->Get(1)->FCurveGet();
        AddValues(curve, {0, difference, 0, difference, 0});
        KFCurveFilterConstantKeyReducer filter;
        // A tolerance of 7 would flatten all these curves, so the kept keys show that the
        // property's own tolerance is used. Afterwards the filter must have its 7 back.
        filter.SetValueTolerance(7);
        EXPECT_TRUE(filter.Apply(*node, true));
        EXPECT_EQ(curve.KeyGetCount() == 0, isFlat) << name << ' ' << difference;
        EXPECT_EQ(filter.GetValueTolerance(), 7);
    }
}

TEST(KFCurveFilterConstantKeyReducer, LeavesQuaternionsAndSteppedCurvesAlone) {
    const KFCurveNodeOwner node(CreateNode("T", KDataTypeVector::DataType, {}));
    KFCurve& curve = *node->Get(0)->FCurveGet();
    AddValues(curve, {1, 1, 1}, kCurveConstant, kConstantStandard);
    KFCurveFilterConstantKeyReducer filter;
    EXPECT_FALSE(filter.Apply(*node, true));
    // Adds a cubic key at 3 seconds, so the curve is no longer stepped throughout and only the
    // quaternion setting can stop the filter now.
    AddValues(curve, {1});
    node->SetUseQuaternion(true);
    EXPECT_FALSE(filter.Apply(*node, true));
    EXPECT_EQ(curve.KeyGetCount(), 4);
}
