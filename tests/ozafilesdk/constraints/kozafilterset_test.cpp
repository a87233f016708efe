/*
 * Checks a table of 177 named parameters, each with a mode, a value and a maximum, that are
 * addressed by index. Names are turned into indices first, and an unknown name gives -1, which the
 * accessors tolerate. Values are stored as given while modes are checked against what the
 * parameter allows. AutomaticParamSetup then recomputes values, depending on the modes.
 */
#include "ozafilesdk/constraints/kozafilterset.h"

#include <gtest/gtest.h>

namespace ozaplugins_200602 {
namespace {

int Find(const char* name) { return KOzaFilterSet::GetParameterIndex(name); }

TEST(KOzaFilterSet, StartsWithTheDefaultsThatFilesHold) {
    const KOzaFilterSet filterSet;
    // Rows are spread from the first index to the last, 176. Values are compared exactly, so
    // 60.000003814697266, the next single-precision number above 60, must keep its digits.
    const struct {
        int index;
        const char* name;
        int mode;
        double value, max;
    } cases[] = {
        {0, "PullIterationCount", 0, 10, 30},
        {3, "ScaleCompensation", 1, 100, 1000},
        {39, "HipsTOffsetY", 1, 0, 1000},
        {74, "RightForeArmRoll", 0, 60.000003814697266, 100},
        {105, "CtrlEnforceGravity", 0, 60.000003814697266, 100},
        {122, "CtrlResistCompressionFactorRightElbow", 0, 50, 100},
        {176, "SyncMode", 1, 0, 0},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.name);
        EXPECT_STREQ(KOzaFilterSet::GetParameterName(expected.index), expected.name);
        EXPECT_EQ(Find(expected.name), expected.index);
        EXPECT_EQ(filterSet.GetParameterMode(expected.index), expected.mode);
        EXPECT_EQ(filterSet.GetParameterValue(expected.index), expected.value);
        EXPECT_EQ(KOzaFilterSet::GetParameterMaxValue(expected.index), expected.max);
    }
    EXPECT_EQ(KOzaFilterSet::GetParameterCount(), 177);
    // A partial name, a name in the wrong case and null all count as unknown.
    EXPECT_EQ(Find("HipsTOffset"), -1);
    EXPECT_EQ(Find("syncmode"), -1);
    EXPECT_EQ(Find(nullptr), -1);
}

TEST(KOzaFilterSet, KeepsEveryValueButOnlyModesThatExist) {
    KOzaFilterSet filterSet;
    // The rows share one object, so their order matters: ScaleCompensation accepts 2, then refuses
    // 3 and stays at 2. PullIterationCount has no mode 1 and stays at 0. The unknown name becomes
    // index -1, whose mode reads as 0.
    const struct {
        const char* name;
        int mode, kept;
    } cases[] = {{"ScaleCompensation", 2, 2},  {"ScaleCompensation", 3, 2}, {"ForceActorSpace", 1, 1},
                 {"ForceActorSpace", 2, 1},    {"ForceActorSpace", -1, 1},  {"DisplacementMemory", 1, 1},
                 {"PullIterationCount", 1, 0}, {"no such parameter", 1, 0}};
    for (const auto& change : cases) {
        filterSet.SetParameterMode(Find(change.name), change.mode);
        EXPECT_EQ(filterSet.GetParameterMode(Find(change.name)), change.kept) << change.name;
    }

    // The maximum of this parameter is 30, yet the larger value is kept: the limit is not enforced
    // here.
    filterSet.SetParameterValue(0, 1e9, 2);
    EXPECT_EQ(filterSet.GetParameterValue(0), 1e9);
    // Just below and just above the valid range, writes are ignored and reads give zero or null.
    for (const int outside : {-1, 177}) {
        filterSet.SetParameterValue(outside, 5.0);
        EXPECT_EQ(filterSet.GetParameterValue(outside), 0.0);
        EXPECT_EQ(KOzaFilterSet::GetParameterName(outside), nullptr);
    }
    filterSet.Reset();
    EXPECT_EQ(filterSet.GetParameterValue(0), 10.0);
}

TEST(KOzaFilterSet, AutomaticValuesFollowTheirParents) {
    KOzaFilterSet filterSet;
    filterSet.SetParameterValue(Find("Damping"), 40);
    filterSet.SetParameterValue(Find("Stabilization"), 25);
    // ScaleCompensation is left in its default mode, so the 7 is replaced by 100 during the setup.
    filterSet.SetParameterValue(Find("ScaleCompensation"), 7);
    filterSet.SetParameterValue(Find("WristDisplacementDamping"), 7);
    // In mode 1 this parameter keeps the value set by hand, so its 7 survives.
    filterSet.SetParameterMode(Find("WristDisplacementDamping"), 1);
    filterSet.AutomaticParamSetup();

    // Computed results are compared with a tolerance. HipsDisplacementDamping, for instance, takes
    // the 40 given to Damping.
    EXPECT_NEAR(filterSet.GetParameterValue(Find("Orientation")), 0.1, 1e-12);
    EXPECT_NEAR(filterSet.GetParameterValue(Find("HipsDisplacementDamping")), 40, 1e-12);
    EXPECT_NEAR(filterSet.GetParameterValue(Find("AnkleStabilizationTime")), 0.75, 1e-12);
    EXPECT_EQ(filterSet.GetParameterValue(Find("ScaleCompensation")), 100);
    EXPECT_EQ(filterSet.GetParameterValue(Find("WristDisplacementDamping")), 7);

    EXPECT_TRUE(filterSet.IsParamActive(Find("FootBottomToAnkle")));
    EXPECT_TRUE(filterSet.IsParamActive(Find("HipsDisplacementDamping")));
    // Whether a parameter is active can depend on another one: with Displacement in mode 0, its
    // hips damping goes inactive too.
    filterSet.SetParameterMode(Find("Displacement"), 0);
    EXPECT_FALSE(filterSet.IsParamActive(Find("HipsDisplacementDamping")));
}

} // namespace
} // namespace ozaplugins_200602
