/*
 * Checks the helpers that fill an export take: one finds or makes the take, one chooses the times
 * to sample and one writes the samples into a curve.
 */
#include "plugin/export/takecurves.h"

#include "plugin/ozatavosdkmanager.h"
#include "plugin/ozatavouserparams.h"

#include <gmock/gmock.h>

using namespace ozaplugins_200602;
using testing::ElementsAre;

static KTime Seconds(double seconds) {
    KTime time;
    time.SetSecondDouble(seconds);
    return time;
}

TEST(TakeCurvesTest, AnimationGoesIntoOneTake) {
    OzaTavoSdkManager manager(OzaTavoSdkManager::eExport);
    OzaTavoNode& node = *manager.CreateOzaTavoNode("a", nullptr);
    node.SetDefaultT({3, 0, 0, 0});
    KOzaTakeNode* take = EnsureExportTake(node);
    EXPECT_STREQ(take->GetName(), "Take 001");
    EXPECT_EQ(take->GetTranslationX()->GetValue(), 3);

    // Even with another take current, the same one must be found again and no third one added.
    node.SetCurrentTakeNode(0);
    EXPECT_EQ(EnsureExportTake(node), take);
    EXPECT_EQ(node.GetTakeNodeCount(), 2);
}

TEST(TakeCurvesTest, SamplesReachTheEndAtAnyRate) {
    OzaTavoUserParams& params = *OzaTavoUserParams::UserParamsRef();
    const KTimeList keyTimes = {Seconds(0.1), Seconds(0.5), Seconds(1)};
    struct {
        double rate, stop;
        std::size_t count;
    } const cases[] = {
        {30, 1, 28}, {30, 1.01, 29}, {30, 0.1, 1}, {0, 1, 28}, {-5, 1, 28}, {1e9, 1, 3}, {30, 0, 0},
    };
    for (const auto& [rate, stop, count] : cases) {
        params.SetResamplingRate(rate, false);
        const KTimeList times = GetSampleTimes(Seconds(0.1), Seconds(stop), keyTimes);
        ASSERT_EQ(times.size(), count) << rate << " " << stop;
        EXPECT_TRUE(times.empty() || times.back().GetSecondDouble() + 1e-9 >= stop);
    }
    params.SetResamplingRate(30, false);

    KFCurve curve;
    // This old key must be gone after sampling.
    curve.KeyAppendFast(Seconds(7), 7);
    SampleCurve(curve, keyTimes, [](KTime time) { return 10 * time.GetSecondDouble(); });
    std::vector<float> values;
    for (int i = 0; i < curve.KeyGetCount(); ++i)
        values.push_back(curve.KeyGetValue(i));
    EXPECT_THAT(values, ElementsAre(1, 5, 10));
}
