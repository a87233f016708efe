/*
 * These tests check the geometry functions with numbers that can be worked out by hand. Points are
 * rows multiplied from the left, so the rows of a rotation are the turned axes, and row 3 of a
 * transformation holds the translation. Turn applies a rotation in this way, and ExpectAxes and
 * ExpectNear compare rows within 1e-12. Degenerate input such as parallel directions or zero
 * lengths has fixed results, often the identity, which are mostly compared exactly.
 */
#include "kbaselib/kgeometry.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

using namespace ozaplugins_200602_KBaselib;

namespace {

// A pointer carries no length, so the list decides how many components are read and must not be
// longer than the object behind it.
void ExpectNear(const double* actual, std::initializer_list<double> expected) {
    int i = 0;
    for (double value : expected) {
        EXPECT_NEAR(actual[i], value, 1e-12) << "component " << i;
        ++i;
    }
}

// Three components of each row are compared, so the same check serves rotations and
// transformations, whose rows have four.
void ExpectAxes(const KmRow* rotation, const KgeTVector& x, const KgeTVector& y, const KgeTVector& z) {
    ExpectNear(rotation[0], {x.x, x.y, x.z});
    ExpectNear(rotation[1], {y.x, y.y, y.z});
    ExpectNear(rotation[2], {z.x, z.y, z.z});
}

KgeRMatrix MakeRotation(double x, double y, double z) {
    KgeRMatrix rotation;
    KmXYZtoR(rotation, x, y, z);
    return rotation;
}

KgeTVector Turn(const KgeTVector& point, const KmRow* rotation) {
    KgeTVector turned;
    // The point (1, 0, 0) becomes row 0 of the rotation. The fourth component of the result is
    // left alone.
    for (int i = 0; i < 3; ++i)
        turned[i] = point.x * rotation[0][i] + point.y * rotation[1][i] + point.z * rotation[2][i];
    return turned;
}

} // namespace

TEST(KGeometryTest, MatricesComeApartAsTheyWerePutTogether) {
    const KgeRMatrix turn = MakeRotation(0, 0, 30);
    KgeTVector translation;
    KgeRMatrix rotation;
    KgeSVector scaling;
    KgeAMatrix matrix;
    KgeSetTRMS(matrix, {1, 2, 3}, turn, {2, 3, 4});
    KgeSetTRMS(translation, rotation, scaling, matrix);
    ExpectNear(translation, {1, 2, 3, 1});
    ExpectNear(scaling, {2, 3, 4});
    ExpectNear(rotation[0], {turn.m[0][0], turn.m[0][1], turn.m[0][2]});

    // Only the rotation is exchanged. With the identity, the scaling 2, 3, 4 stands bare on the
    // diagonal and the translation stays.
    KgeSetRM(matrix, KgeRMatrix());
    ExpectAxes(matrix, {2, 0, 0}, {0, 3, 0}, {0, 0, 4});
    ExpectNear(matrix.m[3], {1, 2, 3, 1});

    // A mirroring stays in the rotation, or goes into the scaling.
    KgeSetTRMS(matrix, {1, 2, 3}, KgeRMatrix(), {2, -2, 2});
    EXPECT_TRUE(IsLeftHand(matrix));
    KgeSetTRMS(translation, rotation, scaling, matrix);
    ExpectNear(scaling, {2, 2, 2});
    EXPECT_NEAR(KmRdet(rotation), -1, 1e-12);
    KgeSetRightHandTRMS(translation, rotation, scaling, matrix);
    ExpectNear(scaling, {-2, -2, -2});
    EXPECT_NEAR(KmRdet(rotation), 1, 1e-12);
}

TEST(KGeometryTest, OrthogonalizeKeepsTheDirectionOfX) {
    KgeRMatrix skewed;
    skewed.m[0][0] = 2;
    skewed.m[1][0] = 1;
    // The rows are now (2, 0, 0), (1, 1, 0) and (5, 5, 5). Without its part along x the second
    // becomes (0, 1, 0), and the third keeps only z; all are then brought to length 1.
    std::fill_n(skewed.m[2], 3, 5.0);
    Orthogonalize(skewed);
    ExpectAxes(skewed, {1, 0, 0}, {0, 1, 0}, {0, 0, 1});
}

TEST(KGeometryTest, LookAtFrameReadsBack) {
    KgeAMatrix matrix;
    KLookAtRoll2Transformation(matrix, {1, 2, 3}, {1, 2, 8}, 30, {0, 1, 0});
    // Row 0 is the direction of view.
    ExpectNear(matrix.m[0], {0, 0, 1, 0});
    EXPECT_NEAR(KmRdet(matrix), 1, 1e-12);

    KgeTVector target, position;
    double roll;
    KTransformation2LookAtRoll(target, &roll, position, matrix);
    // The matrix does not hold the distance of 5, so the target comes back one unit in front of
    // the position.
    ExpectNear(target, {1, 2, 4});
    ExpectNear(position, {1, 2, 3});
    KLookAtRoll2Transformation(matrix, {0, 0, 0}, {9, 0, 0}, 30, {0, 1, 0});
    KTransformation2LookAtRoll(target, &roll, position, matrix);
    EXPECT_NEAR(roll, 30, 1e-12);
}

TEST(KGeometryTest, AxisFrameFallsBackToTheIdentity) {
    KgeRMatrix frame;
    // The result is the length of the first vector, even where the frame falls back. Here y is the
    // second vector crossed with x, (0, 0, -1), and z is x crossed with y.
    EXPECT_EQ(ComputeAxisRM(frame, {4, 0, 0}, {0, 1, 0}), 4);
    ExpectAxes(frame, {1, 0, 0}, {0, 0, -1}, {0, 1, 0});
    // Parallel vectors leave the other two axes open, hence the identity.
    EXPECT_EQ(ComputeAxisRM(frame, {0, 3, 0}, {0, 1, 0}), 3);
    EXPECT_EQ(frame, KgeRMatrix());
    EXPECT_EQ(ComputeAxisRM(frame, {0, 0, 0}, {0, 1, 0}), 0);
    EXPECT_EQ(frame, KgeRMatrix());
}

TEST(KGeometryTest, TriangleFrameStandsOnTheCentroid) {
    KgeAMatrix matrix;
    double doubleArea, sine;
    // The edges from the first corner are 3 long and at right angles, so twice the area is 9 and
    // the sine 9 / (3 * 3) = 1. Row 0 is the normal, and row 1 points from the first corner
    // towards the centroid (1, 1, 0).
    ThreePointsTransform(matrix, doubleArea, sine, {0, 0, 0}, {3, 0, 0}, {0, 3, 0});
    EXPECT_DOUBLE_EQ(doubleArea, 9);
    EXPECT_DOUBLE_EQ(sine, 1);
    const double half = std::sqrt(0.5);
    ExpectAxes(matrix, {0, 0, 1}, {half, half, 0}, {-half, half, 0});
    ExpectNear(matrix.m[3], {1, 1, 0, 1});

    // Points on one line have no normal. The axes fall back to the identity, but the origin is
    // still the centroid.
    ThreePointsTransform(matrix, doubleArea, sine, {0, 0, 0}, {1, 1, 1}, {2, 2, 2});
    EXPECT_EQ(sine, 0);
    ExpectAxes(matrix, {1, 0, 0}, {0, 1, 0}, {0, 0, 1});
    ExpectNear(matrix.m[3], {1, 1, 1, 1});
}

TEST(KGeometryTest, SegmentSwingsToTheHeightOrAsNearAsItReaches) {
    KgeRMatrix rotation;
    // The arm is 5 long and starts at height 10. To end at height 7 it must drop by 3, which
    // leaves sqrt(25 - 9) = 4 to the side.
    GetRToH(rotation, {0, 10, 0}, {0, 10, 5}, 7);
    ExpectNear(Turn({0, 0, 5}, rotation), {0, -3, 4});
    // Height -100 is out of reach, so the arm hangs straight down.
    GetRToH(rotation, {0, 10, 0}, {0, 10, 5}, -100);
    ExpectNear(Turn({0, 0, 5}, rotation), {0, -5, 0});
    // The arm hangs down and has to point straight up, a half turn for which its own direction
    // suggests no axis.
    GetRToH(rotation, {0, 10, 0}, {0, 5, 0}, 30);
    ExpectNear(Turn({0, -5, 0}, rotation), {0, 5, 0});
    // An arm without length has no direction to turn.
    GetRToH(rotation, {0, 10, 0}, {0, 10, 0}, 7);
    EXPECT_EQ(rotation, KgeRMatrix());
}

TEST(KGeometryTest, ShortestTurnTakesOneDirectionOntoTheOther) {
    const KgeTVector from{1, 2, 2}, to{0, 6, 0};
    KgeQuaternion quaternions[4];
    GetQuaternionFromPositionToPosition(quaternions[0], from, to);
    GetQuaternionFromPositionToPosition(quaternions[1], KgeVertex{1, 2, 2}, KgeVertex{0, 6, 0});
    // The first point is the centre: subtracting (5, 5, 5) gives the same two directions as above.
    GetQuaternionFromPositionToPosition(quaternions[2], {5, 5, 5}, {6, 7, 7}, {5, 11, 5});
    KgeRMatrix rotation;
    for (int i = 0; i < 3; ++i)
        ExpectNear(Turn(from, KmQtoR(rotation, quaternions[i])), {0, 3, 0});

    KgeSetQuaternion(quaternions[3], {0, 0.6, 0.8});
    ExpectNear(Turn({1, 0, 0}, KmQtoR(rotation, quaternions[3])), {0, 0.6, 0.8});

    // Opposite directions have no single shortest turn. The result is all zeros, which is no
    // rotation, so callers have to expect it.
    GetQuaternionFromPositionToPosition(quaternions[0], from, {-1, -2, -2});
    ExpectNear(quaternions[0], {0, 0, 0, 0});
}

// Opposite and parallel directions that were computed, so that the last digits differ.
TEST(KGeometryTest, DirectionsAreComparedWithTheirLengths) {
    for (int i = 1; i <= 200; ++i) {
        SCOPED_TRACE(i);
        const KgeTVector direction{i * 0.37, 5.1 - i, 1e3 / i};
        // Multiplying and dividing round each component separately, so the vectors are not exactly
        // opposite. Their lengths differ by factors from 1/7 to 200/7, which a fixed tolerance
        // would not suit.
        const KgeTVector opposite{direction.x * -i / 7, direction.y * -i / 7, direction.z * -i / 7};
        const KgeVertex single{float(direction.x), float(direction.y), float(direction.z)};
        KgeQuaternion turn;
        GetQuaternionFromPositionToPosition(turn, direction, opposite);
        EXPECT_EQ(turn, (KgeQuaternion{0, 0, 0, 0}));
        GetQuaternionFromPositionToPosition(turn, single,
                                            KgeVertex{single.x * -0.3f, single.y * -0.3f, single.z * -0.3f});
        EXPECT_EQ(turn, (KgeQuaternion{0, 0, 0, 0}));

        KgeRMatrix frame;
        ComputeAxisRM(frame, direction, opposite);
        EXPECT_EQ(frame, KgeRMatrix());

        KgeAMatrix matrix;
        // The up direction lies along the view here, yet the frame must stay right-handed and its
        // first row must still point at the target.
        KLookAtRoll2Transformation(matrix, {0, 0, 0}, opposite, 40, direction);
        EXPECT_NEAR(KmRdet(matrix), 1, 1e-12);
        ExpectNear(Turn({KVNLength(opposite, 3), 0, 0}, matrix), {opposite.x, opposite.y, opposite.z});
    }
}

TEST(KGeometryTest, RotationAngleIsLimited) {
    const struct {
        double angle, limit, limited;
    } cases[] = {{90, 45, 45}, {90, 120, 90}, {-90, 45, -45}, {100, 270, 100}, {270, 45, 315}};
    for (const auto& [angle, limit, limited] : cases) {
        KgeQuaternion quaternion, expected;
        QuaternionFromAngularDisplacement(quaternion, {1, 0, 0}, angle * kDegreesToRadians);
        QuaternionFromAngularDisplacement(expected, {1, 0, 0}, limited * kDegreesToRadians);
        ConstraintQuaternion(quaternion, limit);
        ExpectNear(quaternion, {expected.x, expected.y, expected.z, expected.w});
    }
}

TEST(KGeometryTest, InterpolatedRotationTakesTheShorterWay) {
    KgeRMatrix rotation;
    // Halfway between 170 and -170 lies 180, not 0, so x ends up reversed.
    KgeLinearInterpolation(rotation, MakeRotation(0, 0, 170), MakeRotation(0, 0, -170), 0.5);
    ExpectNear(rotation[0], {-1, 0, 0});
    // A fraction above 1 stops at the second rotation, exactly.
    KgeLinearInterpolation(rotation, MakeRotation(0, 0, 20), MakeRotation(0, 0, 40), 2);
    EXPECT_EQ(rotation, MakeRotation(0, 0, 40));
}

TEST(KGeometryTest, ScalingFollowsARotationOfTheAxes) {
    KgeSVector scaling;
    KgeRotateScaleAprox(scaling, MakeRotation(0, 0, 90), {2, 3, 4});
    // The quarter turn about z exchanges the factors of x and y, and they stay positive although
    // one axis is reversed.
    ExpectNear(scaling, {3, 2, 4});
}

TEST(KGeometryTest, PolygonsSplitIntoTrianglesThatCoverThem) {
    // The place in the list is the number of corners. From three corners on there are 3 * (count -
    // 2) indices, so seven corners give 15; fewer than three give none.
    const std::vector<int> expected[] = {{},
                                         {},
                                         {},
                                         {0, 1, 2},
                                         {0, 1, 2, 2, 3, 0},
                                         {0, 1, 2, 2, 3, 0, 0, 3, 4},
                                         {0, 1, 2, 2, 3, 0, 0, 3, 5, 3, 4, 5},
                                         {0, 1, 2, 2, 3, 0, 0, 3, 6, 3, 4, 6, 6, 4, 5}};
    for (int count = 0; count < 8; ++count) {
        // The function receives no buffer size, so the room must be there before the call.
        std::vector<int> corners(expected[count].size());
        EXPECT_EQ(KTriangulation(corners.data(), count), static_cast<int>(corners.size()));
        EXPECT_EQ(corners, expected[count]);
    }
}

TEST(KGeometryTest, BoxFitsOrFillsTheOuterBox) {
    // The inner box is 4 by 2, the outer 10 by 10. Fitting takes the smaller scale, 2.5, and
    // centres the height of 5 at 2.5. Filling takes the larger, 5, so the width of 20 starts at
    // -5. Without fitting the size stays, and without the ratio both sides become 10.
    const struct {
        bool centre, fit, keepRatio, fill;
        double x, y, width, height;
    } cases[] = {{true, true, true, false, 0, 2.5, 10, 5},
                 {true, true, true, true, -5, 0, 20, 10},
                 {true, false, true, false, 3, 4, 4, 2},
                 {false, true, false, false, 0, 0, 10, 10}};
    for (const auto& expected : cases) {
        double x, y, width, height;
        KFitBoxInBox(4, 2, 0, 0, 10, 10, expected.centre, expected.fit, expected.keepRatio, expected.fill,
                     false, x, y, width, height);
        EXPECT_EQ(x, expected.x);
        EXPECT_EQ(y, expected.y);
        EXPECT_EQ(width, expected.width);
        EXPECT_EQ(height, expected.height);
    }
}

TEST(KGeometryTest, TriangleAngleOfImpossibleSidesIsFlat) {
    // The angle lies opposite the first side: (9 + 16 - 25) / 24 = 0 is the cosine of a right
    // angle. For side 10 the quotient is -3.125, which is limited to -1 and gives pi.
    EXPECT_DOUBLE_EQ(TriangleBaseAngle(5, 3, 4), std::numbers::pi / 2);
    EXPECT_DOUBLE_EQ(TriangleBaseAngle(10, 3, 4), std::numbers::pi);
}

TEST(KGeometryTest, ChainReachesItsTargetWithoutStretching) {
    // Three links of length 2 reach 6 units, and the target is sqrt(13), about 3.6, away, so the
    // chain has to fold.
    KgeTVector chain[] = {{0, 0, 0}, {2, 0, 0}, {4, 0, 0}, {6, 0, 0}};
    IKSolve(chain, 4, 4, {0, 3, 2}, 200);
    ExpectNear(chain[0], {0, 0, 0});
    // The solver approaches the target step by step, so 1e-3 is enough here, while the link
    // lengths below must hold to 1e-9.
    EXPECT_NEAR(chain[3].y, 3, 1e-3);
    EXPECT_NEAR(chain[3].z, 2, 1e-3);
    for (int i = 0; i < 3; ++i)
        EXPECT_NEAR(
            std::hypot(chain[i + 1].x - chain[i].x, chain[i + 1].y - chain[i].y, chain[i + 1].z - chain[i].z),
            2, 1e-9);
}
