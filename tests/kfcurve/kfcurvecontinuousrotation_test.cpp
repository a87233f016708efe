/*
 * Checks the function that rewrites three Euler angles as an equal rotation close to a reference,
 * so that a curve through them does not jump. The first test pins down the angles for one axis
 * order, the second compares rotation matrices for twelve orders.
 */
#include "kfcurve/kfcurvecontinuousrotation.h"

#include "kbaselib/kgematrix.h"

#include <gtest/gtest.h>

using namespace ozaplugins_200602_KBaselib;

TEST(ContinuousRotationTest, TakesTheAnglesClosestToTheReference) {
    const struct {
        // The second case uses the other triple of the same rotation: 10 - 180, 180 - 170, 10 -
        // 180. In the last, a second angle of 90 leaves only the difference of the outer angles,
        // 30, to matter; the reference differs by 40, so each angle takes half of the missing 10.
        KgeRVector rotation, reference, result;
        bool flipped;
    } cases[] = {{{0, 0, 0}, {350, 0, 0}, {360, 0, 0}, false},
                 {{10, 170, 10}, {-170, 10, -170}, {-170, 10, -170}, true},
                 {{5, 6, 7}, {-3600, 720, 0}, {-3595, 726, 7}, false},
                 {{30, 90, 0}, {50, 90, 10}, {45, 90, 15}, false}};
    for (const auto& [rotation, reference, expected, flipped] : cases) {
        KgeRVector result = rotation;
        // The result is also the input, so the function must cope with both being one vector.
        EXPECT_EQ(KVNGetContinuousRotation(result, result, reference, KmEulerAxis[0]), flipped);
        for (int axis = 0; axis < 3; ++axis)
            EXPECT_NEAR(result[axis], expected[axis], 1e-9);
    }
}

TEST(ContinuousRotationTest, RotationStaysTheSameInEveryOrder) {
    for (int order = 0; order < 12; ++order)
        for (double second : {-270.0, -180.0, -90.0, 0.0, 40.0, 90.0, 180.0, 270.0}) {
            SCOPED_TRACE(testing::Message() << "order " << order << ", second angle " << second);
            KgeRVector rotation{30, 50, 70}, result;
            // The middle axis of the order decides on gimbal lock, which the odd multiples of 90
            // bring about.
            rotation[KmEulerAxis[order][1]] = second;
            KVNGetContinuousRotation(result, rotation, KgeRVector{400, -100, 20}, KmEulerAxis[order],
                                     order % 2 == 1);

            KgeRMatrix before, after;
            KKVRotationOrder(order).V2M(before, rotation);
            KKVRotationOrder(order).V2M(after, result);
            for (int row = 0; row < 3; ++row)
                EXPECT_TRUE(KVNIsNear(before.m[row], after.m[row], 3));
        }
}
