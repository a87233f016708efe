/*
 * Chooses a rotation filter through the library's global setting, applies it from the second key
 * on, and tells by the key count and the last Z angle which one has run.
 */
#include "kfcurve/kfcurveglobal.h"
#include "tests/kfcurve/rotations.h"

#include <gtest/gtest.h>

using namespace ozaplugins_200602_KFCurve;

TEST(KFCurveRotationFilter, RunsTheChosenFilter) {
    // Unrolling turns 20 into 380, which is near the 360 before it. Unknown numbers act like
    // kRotationFilterNone.
    const struct {
        int Filter;
        std::size_t KeyCount;
        double LastAngle;
    } cases[] = {{kRotationFilterUnroll, 3, 380},
                 {kRotationFilterGimbleKiller, 5, 380},
                 {kRotationFilterNone, 3, 20},
                 {3, 3, 20},
                 {-1, 3, 20}};
    EXPECT_EQ(KFCURVE_GetRotationFilterToApply(), kRotationFilterUnroll);
    for (const auto& [filter, keyCount, lastAngle] : cases) {
        KFCURVE_SetRotationFilterToApply(filter);
        const KFCurveNodeOwner node = CreateRotation({{0, {0, 0, 0}}, {1, {0, 0, 360}}, {2, {0, 0, 20}}});
        KFCURVE_ApplyRotationFilter(node.get(), Seconds(1), kPlusInfinity);
        EXPECT_EQ(GetKeyValues(*node, 2).size(), keyCount) << filter;
        EXPECT_NEAR(GetKeyValues(*node, 2).back(), lastAngle, 1e-3) << filter;
    }
    // The setting outlives the test, so the default is restored.
    KFCURVE_SetRotationFilterToApply(kRotationFilterUnroll);
}
