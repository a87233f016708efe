/*
 * Plots curve nodes, which means sampling their combined layers into keys, and checks dense plots,
 * smart plots that get by with fewer keys, and merges of stepped curves. The fixture offers a
 * number with one additive layer as the source and a second number as the destination. Without a
 * destination, the result goes into a layer of the source itself, and flags decide what happens to
 * the other layers. Expected values are worked out by hand or come from GeneralEvaluate, which
 * combines the layers. Where a plot overwrites its source, the comparison needs a copy made
 * beforehand.
 */
#include "kfcurve/kfcurveplotting.h"

#include "tests/kfcurve/keytimes.h"
#include "tests/kfcurve/nodes.h"

#include "kfcurve/kfcurvecontinuousrotation.h"

#include <algorithm>
#include <cmath>
#include <gmock/gmock.h>
#include <random>
#include <vector>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;

namespace {

const KTime kFrame(KTime::kTicksPerSecond / 30);
// Where a merged stepped curve has to change right behind a key, it gets a further key at this
// distance, about 0.00833 s.
const KTime kShortStep(KTime::kTicksPerSecond / 120);

std::vector<float> GetKeyValues(const KFCurve& curve) {
    std::vector<float> values;
    for (int i = 0; i < curve.KeyGetCount(); ++i)
        values.push_back(curve.KeyGetValue(i));
    return values;
}

KFCurveNodeOwner CreateNumber(float value) {
    return KFCurveNodeOwner(CreateNode("Number", KDataTypeNumber::DataType, {value}));
}

/// A number with an additive layer, and a second node that plots go to.
class Plotting : public testing::Test {
protected:
    Plotting() { mNode->LayerCreate(1, false); }

    KFCurve& GetBase() { return *mNode->FCurveGet(); }
    // The layer next to the base, whatever its number. After a test has removed layer 1, this is
    // the one that followed it.
    KFCurve& GetLayer() { return *mNode->LayerGet()->FCurveGet(); }
    const KFCurve& GetPlot() { return *mPlot->FCurveGet(); }

    // Plots from 0 to stop, one sample per kFrame. A null destination writes into the layer
    // layerId of mNode, and source is a node whose value that layer has to bring about. The result
    // is 1 for a finished plot and 0 for a refused one.
    int Plot(unsigned flags, double stop, KFCurveNode* destination, KSmartPlotOptions* options = nullptr,
             int layerId = 0, KFCurveNode* source = nullptr) {
        return KFCurve_PlotInLayers(mNode.get(), nullptr, layerId, flags, KTime(0), Seconds(stop), kFrame,
                                    destination, source, true, options);
    }

    KFCurveNodeOwner mNode = CreateNumber(1);
    KFCurveNodeOwner mPlot = CreateNumber(0);
};

} // namespace

TEST_F(Plotting, SamplesAllLayersUpToTheFirstPeriodBehindTheStop) {
    GetLayer().SetValue(2);
    EXPECT_EQ(Plot(0, 1, mPlot.get()), 1);
    // One second has 30 periods, so samples 0 to 30 lie in the span and number 31 is the one
    // behind it. Each is 1 from the base plus 2 from the layer.
    ASSERT_EQ(GetPlot().KeyGetCount(), 32);
    EXPECT_EQ(GetPlot().KeyGetTime(31), kFrame * 31);
    EXPECT_THAT(GetKeyValues(GetPlot()), testing::Each(3.0f));
    EXPECT_EQ(GetBase().KeyGetCount(), 0);
}

TEST_F(Plotting, FollowsTheTimeWarp) {
    AddKeys(GetBase(), {{0, 0, kCurveLinear}, {10, 10, kCurveLinear}});
    auto* warp = new KFCurveNode("Warp", "", KDataTypeNumber::DataType, 0, 0);
    warp->FCurveSet(KFCurveCreate());
    // The base has the value t at t seconds, so the plot shows the warped time itself: the warp
    // falls from 4 to 2 within a second and gives 3 at 0.5.
    AddKeys(*warp->FCurveGet(), {{0, 4, kCurveLinear}, {1, 2, kCurveLinear}});
    mNode->TimeWarpSet(warp);

    Plot(0, 1, mPlot.get());
    EXPECT_NEAR(GetPlot().Evaluate(Seconds(0)), 4, 1e-5);
    EXPECT_NEAR(GetPlot().Evaluate(Seconds(0.5)), 3, 1e-5);
}

TEST_F(Plotting, RefusesSpansThatGiveNoSensibleSamples) {
    // A stop before the start, a period that is not positive and an infinite end are refused. The
    // last span is five ticks long but still ends at infinity.
    const struct {
        KTime Start, Stop, Period;
    } cases[] = {
        {Seconds(1), Seconds(0), kFrame},     {Seconds(0), Seconds(1), KTime(0)},
        {Seconds(0), Seconds(1), KTime(-1)},  {Seconds(0), kPlusInfinity, kFrame},
        {kMinusInfinity, Seconds(0), kFrame}, {KTime(kPlusInfinity.GetTicks() - 5), kPlusInfinity, kFrame},
    };
    for (const auto& [start, stop, period] : cases)
        EXPECT_EQ(KFCurve_PlotInLayers(mNode.get(), nullptr, 0, kPlotReplaceCurves, start, stop, period,
                                       nullptr, nullptr, false, nullptr),
                  0);
    // kPlotReplaceCurves would have replaced the curve, so the refusal has to come before any
    // change to the node.
    EXPECT_EQ(GetBase().KeyGetCount(), 0);
    EXPECT_EQ(GetBase().GetValue(), 1);
}

TEST_F(Plotting, RefusesNodesWithMoreValuesThanLayersHave) {
    // With these children the node has five values instead of one.
    for (const char* name : {"a", "b", "c", "d", "e"})
        mNode->FindOrCreate(name);
    EXPECT_EQ(Plot(0, 1, mPlot.get()), 0);
}

TEST_F(Plotting, MergesAllLayersIntoOne) {
    const float color[] = {0.25f, 0.5f, 0.75f};
    // The span covers the keys of both curves, so replacing the span must give the same as
    // replacing the curves.
    for (const unsigned flag : {kPlotReplaceCurves, kPlotReplaceSpan}) {
        SCOPED_TRACE(flag);
        // The previous turn has merged the layers, so each flag starts from a new node.
        mNode = CreateNumber(1);
        mNode->LayerCreate(1, false);
        GetBase().SetColor(color);
        AddKeys(GetBase(), {{0, 1, kCurveLinear}, {1, 3, kCurveLinear}});
        AddKeys(GetLayer(), {{0, 10, kCurveLinear}, {1, 20, kCurveLinear}});

        // A destination beside the layer gets curves of its own.
        EXPECT_EQ(Plot(flag | kPlotResetLayers, 1, mPlot.get()), 1);
        // Halfway, the base is at 2 and the layer at 15. The sum 17 has to stand in the base as
        // well as in the destination.
        EXPECT_NEAR(GetBase().Evaluate(Seconds(0.5)), 17, 1e-4);
        EXPECT_NEAR(GetPlot().Evaluate(Seconds(0.5)), 17, 1e-4);
        EXPECT_EQ(GetBase().GetColor()[1], 0.5f);
        double value = 0;
        mNode->GeneralEvaluate(&value, Seconds(0.5));
        // The layer must not add anything any more. If it still had its 15, this would give 32.
        EXPECT_NEAR(value, 17, 1e-4);
    }
}

TEST_F(Plotting, RemovesMergedLayersButNotTheOneItWritesTo) {
    GetLayer().SetValue(2);
    mNode->LayerGet()->LayerCreate(2, false)->FCurveGet()->SetValue(4);
    KArrayTemplate<int> layerIds;
    layerIds.Add(1);
    layerIds.Add(2);
    // The list leaves out the base and its value 1, so the result is 2 + 4 = 6. Layer 1 is removed
    // after the merge, but layer 2 receives the result and has to stay, although it is in the list
    // and the flag asks for removal.
    EXPECT_EQ(KFCurve_PlotInLayers(mNode.get(), &layerIds, 2, kPlotRemoveLayers | kPlotReplaceCurves,
                                   KTime(0), Seconds(1), kFrame, nullptr, nullptr, false, nullptr),
              1);
    ASSERT_TRUE(mNode->LayerGet());
    EXPECT_EQ(mNode->LayerGet()->GetLayerID(), 2);
    EXPECT_FALSE(mNode->LayerGet()->LayerGet());
    EXPECT_EQ(GetLayer().Evaluate(KTime(0)), 6);
}

TEST_F(Plotting, CreatesAMissingLayerOnlyBetweenOthers) {
    // Only the base and layer 5 exist now. Number 3 lies between them and is created, while 6 lies
    // above the last layer and is refused.
    mNode->LayerGet()->SetLayerID(5);
    EXPECT_EQ(Plot(kPlotReplaceCurves, 1, nullptr, nullptr, 3), 1);
    ASSERT_TRUE(mNode->LayerGet(3));
    EXPECT_EQ(mNode->LayerGet(3)->FCurveGet()->Evaluate(KTime(0)), 1);
    EXPECT_EQ(Plot(kPlotReplaceCurves, 1, nullptr, nullptr, 6), 0);
    EXPECT_FALSE(mNode->LayerGet(6));
}

TEST_F(Plotting, MeetsTheKeysOfFramesWithoutWholeTicks) {
    // At 1001/30000 s per frame, a period rounded to whole ticks and added up need not meet the
    // rounded time of a later frame. A sample that falls one tick short of a constant key still
    // gets the old value, so frame 7 would show 1 + 0 instead of 1 + 7.
    const auto getTime = [](int frame) { return Seconds(frame * 1001 / 30000.0); };
    for (const int frame : {0, 7, 20})
        GetLayer().KeySet(GetLayer().KeyGetCount(), getTime(frame), frame, kCurveConstant);
    KFCurve_PlotInLayers(mNode.get(), nullptr, 0, 0, KTime(0), getTime(20), getTime(1), mPlot.get(), nullptr,
                         false, nullptr);
    // Frames 0 to 20 and the one behind the stop.
    EXPECT_EQ(GetPlot().KeyGetCount(), 22);
    for (const auto& [frame, value] : {std::pair(6, 1), {7, 8}, {19, 8}, {20, 21}})
        EXPECT_NEAR(GetPlot().Evaluate(getTime(frame)), value, 1e-4) << frame;
}

TEST_F(Plotting, SolvesALayerForTheValueOfAnotherNode) {
    const KFCurveNodeOwner target = CreateNumber(10);
    GetBase().SetValue(5);
    KFCurveNode* last = mNode->LayerGet()->LayerCreate(2, false);
    last->FCurveGet()->SetValue(1);
    EXPECT_EQ(Plot(kPlotReplaceCurves, 1, nullptr, nullptr, 1, target.get()), 1);
    // The layer has to fill what the others leave open, including the one above it: 10 - 5 - 1 =
    // 4.
    EXPECT_EQ(GetLayer().Evaluate(Seconds(0.5)), 4);
}

TEST(PlottingRotations, KeepsAnglesContinuous) {
    const KFCurveNodeOwner node(CreateNode("Lcl Rotation", KDataTypeLclRotation::DataType, {}));
    node->SetLayerType(KFCL_EULER_XYZ, nullptr);
    KFCurve& z = *node->Get(2)->FCurveGet();
    // Two full turns in 30 frames make 24 degrees per frame. Angles taken from the orientation
    // alone would start again with each turn.
    AddKeys(z, {{0, 0, kCurveLinear}, {1, 720, kCurveLinear}});
    EXPECT_EQ(KFCurve_PlotInLayers(node.get(), nullptr, 0, kPlotReplaceCurves, KTime(0), Seconds(1), kFrame,
                                   nullptr, nullptr, false, nullptr),
              1);
    const KFCurve& plot = *node->Get(2)->FCurveGet();
    ASSERT_EQ(plot.KeyGetCount(), 32);
    // The last key is left out. It lies behind the source's last key, where the angle no longer
    // rises.
    for (int i = 0; i < 31; ++i)
        EXPECT_NEAR(plot.KeyGetValue(i), 24 * i, 1e-3);
}

TEST_F(Plotting, SmartPlotsKeepTheKeysOfTheSource) {
    KSmartPlotOptions options;
    options.smartPlot = true;
    options.increaseFidelity = false;
    // The keys at -2 and -1 lie before the span and must not show up. The plot gets the remaining
    // key times of both layers, and none at the stop, where the source has no key.
    AddKeys(GetBase(), {{-2, 7}, {-1, 7}, {0, 0}, {0.5, 1}});
    AddKeys(GetLayer(), {{0.25, 1}});
    Plot(0, 1, mPlot.get(), &options);
    EXPECT_THAT(GetKeyTimes(GetPlot()), ElementsAre(0, 0.25, 0.5));

    // The dense plot has the surroundings of each key as well.
    options.keepDensePlot = true;
    Plot(0, 1, mPlot.get(), &options);
    // The surroundings are a 120th of a second to each side, except at 0, where the span begins.
    // The last time is the dense sample behind the stop.
    for (const double time :
         {1.0 / 120, 0.25 - 1.0 / 120, 0.25, 0.25 + 1.0 / 120, 0.5 - 1.0 / 120, 0.5 + 1.0 / 120, 31.0 / 30})
        EXPECT_THAT(GetKeyTimes(GetPlot()), testing::Contains(DoubleNear(time, 1e-9)));
}

TEST_F(Plotting, SmartPlotsStayNearTheSource) {
    KSmartPlotOptions options;
    options.smartPlot = true;
    AddKeys(GetBase(), {{0, 0}, {1, 10}, {2, -10}, {3, 0}});
    AddKeys(GetLayer(), {{0, 0}, {1.5, 30}, {3, 0}});
    // There need not be a source key at the stop.
    for (const double stop : {3.0, 2.75}) {
        Plot(0, stop, mPlot.get(), &options);
        // A dense plot of three seconds would have 92 keys: 91 for frames 0 to 90 and one behind
        // the stop.
        EXPECT_LT(GetPlot().KeyGetCount(), 30);
        for (double time = 0; time < stop; time += 0.05) {
            double value = 0;
            mNode->GeneralEvaluate(&value, Seconds(time));
            EXPECT_NEAR(GetPlot().Evaluate(Seconds(time)), value, 0.5) << time;
        }
    }
}

TEST(PlottingRotations, SmartPlotsMoveAnglesThatHaveNoKeysOfTheirOwn) {
    const KFCurveNodeOwner node(CreateNode("Lcl Rotation", KDataTypeLclRotation::DataType, {}));
    const KFCurveNodeOwner plot(CreateNode("Lcl Rotation", KDataTypeLclRotation::DataType, {}));
    node->SetLayerType(KFCL_EULER_XYZ, nullptr);
    // The base turns about X and the layer about Z. Their combination can need a Y angle, though
    // no curve for Y has a key, so the plot cannot go by the keys of each axis alone.
    AddKeys(*node->Get(0)->FCurveGet(), {{0, 0, kCurveLinear}, {2, 60, kCurveLinear}});
    AddKeys(*node->LayerCreate(1, false)->Get(2)->FCurveGet(), {{0, 0, kCurveLinear}, {2, 80, kCurveLinear}});
    KSmartPlotOptions options;
    options.smartPlot = true;
    KFCurve_PlotInLayers(node.get(), nullptr, 0, 0, KTime(0), Seconds(2), kFrame, plot.get(), nullptr, false,
                         &options);
    for (const double time : {0.5, 1.0, 1.5, 2.0}) {
        double expected[3], angles[3];
        node->GeneralEvaluate(expected, Seconds(time));
        plot->Evaluate(angles, Seconds(time));
        EXPECT_THAT(angles, Pointwise(DoubleNear(1), expected)) << time;
    }
}

TEST_F(Plotting, FindsTheNextKeyOfAllLayers) {
    AddKeys(GetBase(), {{0, 0}, {1, 0}, {2, 0}, {4, 0}});
    AddKeys(GetLayer(), {{2, 0}, {3, 0}});
    KFCurveSmartMergeInfos base[4], layer[4];
    // The index in each array is the slot of a member. Slot 0 has the same curve in both arrays,
    // slot 2 has one in the layer only, and the rest stay without a curve.
    base[0].curve = &GetBase();
    layer[0].curve = &GetBase();
    layer[2].curve = &GetLayer();
    KFCurveSmartMergeInfos* infos[] = {base, layer};
    KArrayTemplate<int> slots;

    KTime time = Seconds(1);
    // The search begins behind the given time, so the key at 1 is passed over. At 2 both curves
    // have a key, and slot 0 is listed once although two entries share its curve.
    time = GetNextSmartPlotTime(&time, infos, 2, &slots);
    EXPECT_EQ(time, Seconds(2));
    EXPECT_THAT(std::vector(slots.begin(), slots.end()), ElementsAre(0, 2));
    time = GetNextSmartPlotTime(&time, infos, 2, &slots);
    EXPECT_EQ(time, Seconds(3));
    // The list holds just the slots of the latest call, not those of the one before.
    EXPECT_THAT(std::vector(slots.begin(), slots.end()), ElementsAre(2));
    time = Seconds(4);
    // Behind the last key the answer is infinity, and the list of slots may be null.
    EXPECT_EQ(GetNextSmartPlotTime(&time, infos, 2, nullptr), kPlusInfinity);
}

// Stepped curves.

namespace {

struct Step {
    double Seconds;
    float Value;
    // If set, the curve shows this key's value at the key's own time and the next key's value from
    // right behind it.
    bool ToNext = false;
};

// Appends the steps, so they have to be given in order of time.
void AddSteps(KFCurve& curve, std::initializer_list<Step> steps) {
    for (const auto& [seconds, value, toNext] : steps) {
        const int key = curve.KeyGetCount();
        curve.KeySet(key, Seconds(seconds), value, kCurveConstant);
        curve.KeySetConstantMode(key, toNext ? kConstantNext : kConstantStandard);
    }
}

} // namespace

TEST_F(Plotting, SmartPlotsOfSteppedCurvesStayStepped) {
    KSmartPlotOptions options;
    options.smartPlot = true;
    AddSteps(GetBase(), {{0, 1}, {1, 5}, {2, 3}});
    AddSteps(GetLayer(), {{1, 10}});
    Plot(0, 3, mPlot.get(), &options);
    EXPECT_THAT(GetKeyTimes(GetPlot()), ElementsAre(0, 1, 2));
    // Before its only key, the layer already shows 10. This gives 1 + 10, 5 + 10 and 3 + 10.
    EXPECT_THAT(GetKeyValues(GetPlot()), ElementsAre(11, 15, 13));
    EXPECT_TRUE(KFCURVE_IsAllSameInterpolation(mPlot.get(), kCurveConstant, true));
}

TEST_F(Plotting, SteppedCurvesAreSampledWhenTheirKeysTellNoTimes) {
    KSmartPlotOptions options;
    options.smartPlot = true;
    AddSteps(GetBase(), {{0, 1}, {1, 5}});

    const KFCurveNodeOwner target = CreateNumber(10);
    GetLayer().SetValue(0);
    Plot(0, 2, mPlot.get(), &options, 1, target.get());
    // The layer is solved for the target: 10 minus the base's 1 at this time.
    EXPECT_EQ(GetPlot().Evaluate(Seconds(0.5)), 9);

    auto* warp = new KFCurveNode("Warp", "", KDataTypeNumber::DataType, 0, 0);
    warp->FCurveSet(KFCurveCreate());
    // A constant warp reads the source at 3 seconds for the whole plot, where the base has its
    // last value, 5. The base's key times no longer tell when the result changes.
    warp->FCurveGet()->SetValue(3);
    mNode->TimeWarpSet(warp);
    Plot(0, 2, mPlot.get(), &options);
    EXPECT_EQ(GetPlot().Evaluate(Seconds(0.5)), 5);
}

TEST_F(Plotting, MergedStepsTellWhenEachLayerChanges) {
    const double next = kShortStep.GetSecondDouble();
    // If both layers have the same mode, one key per time is enough. If the modes differ, the one
    // that goes to its next value does so right behind the key: in "mixed", 1 + 10 is followed by
    // 2 + 10 a short step later. A layer without a key there shows a constant value, as in "one
    // lacks a key". The key at 1.005 comes sooner than a short step after the one at 1, so the
    // merged key moves to the end of that step.
    const struct {
        const char* Name;
        std::initializer_list<Step> Base, Layer;
        std::vector<double> Times;
        std::vector<float> Values;
    } cases[] = {
        {"both standard", {{1, 1}, {2, 2}}, {{1, 10}, {2, 20}}, {1, 2}, {11, 22}},
        {"both to next", {{1, 1, true}, {2, 2}}, {{1, 10, true}, {2, 20}}, {1, 2}, {11, 22}},
        {"mixed", {{1, 1, true}, {2, 2}}, {{1, 10}, {2, 20}}, {1, 1 + next, 2}, {11, 12, 22}},
        {"one lacks a key", {{1, 1, true}, {2, 2}}, {{2, 20}}, {1, 1 + next, 2}, {21, 22, 22}},
        {"begun before the span", {{0, 1}, {2, 2}}, {{0, 10}}, {1, 2}, {11, 12}},
        {"close keys", {{1, 1}, {1.005, 5}, {2, 2}}, {{1, 10}}, {1, 1 + next, 2}, {11, 15, 12}},
    };
    for (const auto& [name, base, layer, times, values] : cases) {
        SCOPED_TRACE(name);
        // The curves are shared by all cases, so keys of the previous case have to go first.
        GetBase().KeyClear();
        GetLayer().KeyClear();
        AddSteps(GetBase(), base);
        AddSteps(GetLayer(), layer);
        const KFCurveNodeOwner merged = CreateNumber(0);
        KFCURVE_ConstantCurveMerge(merged.get(), mNode.get(), Seconds(1), Seconds(2));
        EXPECT_THAT(GetKeyTimes(*merged->FCurveGet()), Pointwise(DoubleNear(1e-9), times));
        EXPECT_EQ(GetKeyValues(*merged->FCurveGet()), values);
        // Between the keys, the merged curve shows what the layers do.
        EXPECT_EQ(merged->FCurveGet()->Evaluate(Seconds(1.5)),
                  GetBase().Evaluate(Seconds(1.5)) + GetLayer().Evaluate(Seconds(1.5)));
    }
}

TEST(ConstantCurveMerge, KeepsStaticScalings) {
    const KFCurveNodeOwner scaling(CreateNode("Lcl Scaling", KDataTypeLclScaling::DataType, {2, 3, 4}));
    scaling->SetLayerType(KFCL_MULT, nullptr);
    AddSteps(*scaling->Get(0)->FCurveGet(), {{0, 5}});
    const KFCurveNodeOwner merged(CreateNode("Lcl Scaling", KDataTypeLclScaling::DataType, {}));

    // The only key lies before the span.
    KFCURVE_ConstantCurveMerge(merged.get(), scaling.get(), Seconds(1), Seconds(2));
    // With no key in the span, the result is a static value. X takes the 5 of its earlier key and
    // not its default 2.
    EXPECT_EQ(merged->KeyGetCount(true), 0);
    EXPECT_EQ(merged->Get(0)->FCurveGet()->GetValue(), 5);
    EXPECT_EQ(merged->Get(2)->FCurveGet()->GetValue(), 4);

    KFCURVE_ConstantCurveMerge(merged.get(), scaling.get(), Seconds(0), Seconds(2));
    // Now X has a key within the span, and Y gets one at the same time with its static 3.
    EXPECT_THAT(GetKeyValues(*merged->Get(1)->FCurveGet()), ElementsAre(3));
}

TEST_F(Plotting, InterpolationsAreComparedThroughLayersWhenAsked) {
    // Without any keys the answer is false, whatever interpolation is asked for.
    EXPECT_FALSE(KFCURVE_IsAllSameInterpolation(mNode.get(), kCurveConstant, true));
    AddSteps(GetBase(), {{0, 1}});
    AddKeys(GetLayer(), {{0, 1, kCurveLinear}});
    EXPECT_TRUE(KFCURVE_IsAllSameInterpolation(mNode.get(), kCurveConstant, false));
    EXPECT_FALSE(KFCURVE_IsAllSameInterpolation(mNode.get(), kCurveConstant, true));
    // The interpolations form a mask, and a key passes if it has one of them.
    EXPECT_TRUE(KFCURVE_IsAllSameInterpolation(mNode.get(), kCurveConstant | kCurveLinear, true));
}

TEST(SmartPlots, StayWithinTheToleranceBetweenTheirKeys) {
    std::mt19937 random(6);
    const auto get = [&random](int limit) { return static_cast<int>(random() % limit); };
    constexpr unsigned interpolations[] = {kCurveCubic, kCurveLinear, kCurveConstant};
    for (int trial = 0; trial < 60; ++trial) {
        SCOPED_TRACE(trial);
        const bool isRotation = trial % 2;
        const KFCurveNodeOwner node(
            CreateNode("node", isRotation ? KDataTypeLclRotation::DataType : KDataTypeVector::DataType, {}));
        KFCurveNode* layer = node->LayerCreate(1, false);
        std::vector<double> jumps;
        for (KFCurveNode* keyed : {node.get(), layer})
            for (int i = 0; i < 3; ++i) {
                KFCurve& curve = *keyed->Get(i)->FCurveGet();
                // Counts for curves that get no keys, since get(5) can be 0.
                curve.SetValue(static_cast<float>(get(isRotation ? 40 : 10)));
                double time = -1;
                for (int key = get(5); key > 0; --key) {
                    // Keys lie 0.25 to 1.24 seconds apart, beginning between -0.75 and 0.24, so
                    // they can fall before, within and behind the span.
                    time += 0.25 + 0.01 * get(100);
                    // One key in eight is expected to be constant. The others are cubic or linear.
                    const unsigned interpolation = interpolations[get(8) ? get(2) : 2];
                    AddKeys(curve, {{time, static_cast<float>(get(60)), interpolation}});
                    jumps.push_back(time);
                }
            }

        // The plot replaces a span of the first layer; what lies outside of it is not looked at.
        KFCurveNodeOwner expected(node->Copy());
        KSmartPlotOptions options;
        options.smartPlot = true;
        ASSERT_EQ(KFCurve_PlotInLayers(node.get(), nullptr, 0, kPlotReplaceSpan | kPlotResetLayers, KTime(0),
                                       Seconds(2), kFrame, nullptr, nullptr, false, &options),
                  1);
        for (int i = 0; i <= 1000; ++i) {
            const double time = 0.002 * i;
            // Near a key the plot may be up to a 120th of a second off in time, which is a large
            // error in value at a step. The limit 0.0084 is just above that 0.00833.
            if (std::ranges::any_of(jumps, [time](double jump) { return std::abs(jump - time) < 0.0084; }))
                continue;
            double wanted[3], found[3];
            expected->GeneralEvaluate(wanted, Seconds(time));
            // Evaluate reads the first layer's own curves, which now have to hold the combined
            // result.
            node->Evaluate(found, Seconds(time));
            // Different angles can describe the same rotation. The wanted ones are first turned
            // into those nearest to the found ones, in place.
            if (isRotation)
                KVNGetContinuousRotation(wanted, wanted, found, KmEulerAxis[0]);
            for (int axis = 0; axis < 3; ++axis)
                ASSERT_NEAR(found[axis], wanted[axis], options.fidelityTolerance) << time << " " << axis;
        }
    }
}

TEST(ConstantCurveMerge, ShowsTheNextValueOfAKeyBehindTheSpan) {
    const KFCurveNodeOwner source = CreateNumber(0), merged = CreateNumber(0);
    // From right behind 1, the source shows the 5 of the key at 3. That key lies outside of the
    // span, so the merge has to look beyond the stop to get 5 at 1.5 and 2.
    AddSteps(*source->FCurveGet(), {{0, 1}, {1, 2, true}, {3, 5}});
    KFCURVE_ConstantCurveMerge(merged.get(), source.get(), Seconds(0), Seconds(2));
    for (const double time : {0.5, 1.0, 1.5, 2.0})
        EXPECT_EQ(merged->FCurveGet()->Evaluate(Seconds(time)), source->FCurveGet()->Evaluate(Seconds(time)))
            << time;
}
