/*
 * Checks rotations, quaternions, affine and full matrices, and vectors. Expected rotations are put
 * together from turns about single axes, then compared with what the library composes; angles,
 * scalings and translations are read back from the results. Angles are in degrees unless a test
 * converts them. Rows hold the images of the axes, row 3 holds the translation, and a product
 * applies its right factor first, which decides the argument order throughout.
 */
#include "kbaselib/kmatrix.h"

#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <cstdint>
#include <numbers>
#include <random>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

// Only as many components are compared as the list holds, so three expected values leave a fourth
// component unchecked.
void ExpectNear(const double* actual, std::initializer_list<double> expected, double tolerance = 1e-12) {
    int i = 0;
    for (double value : expected) {
        EXPECT_NEAR(actual[i], value, tolerance) << "component " << i;
        ++i;
    }
}

// Column 3 is left out, since it takes no part in an affine transform.
void ExpectSameTransform(const KmRow* a, const KmRow* b) {
    for (int i = 0; i < 4; ++i)
        ExpectNear(a[i], {b[i][0], b[i][1], b[i][2]});
}

// Only four elements are written; the rest must come from a new KgeRMatrix being the identity. For
// axis 2, next is 0 and last is 1, so 90 degrees puts 1 into m[0][1] and turns X onto Y.
KgeRMatrix TurnAbout(int axis, double degrees) {
    const double angle = degrees * std::numbers::pi / 180;
    const int next = (axis + 1) % 3, last = (axis + 2) % 3;
    KgeRMatrix turn;
    turn.m[next][next] = turn.m[last][last] = std::cos(angle);
    turn.m[next][last] = std::sin(angle);
    turn.m[last][next] = -std::sin(angle);
    return turn;
}

KOzaXMatrix MakeTransform(const KgeTVector& T, const KgeRVector& R, const KgeSVector& S) {
    return KOzaXMatrix({T.x, T.y, T.z, 0}, {R.x, R.y, R.z, 0}, {S.x, S.y, S.z, 0});
}

} // namespace

TEST(KKVRotationOrderTest, EachOrderTurnsAboutItsAxesInTurnAndReadsBack) {
    const KgeRVector angles{10, 20, 30};
    for (int order = 0; order < 12; order += 2) {
        SCOPED_TRACE(order);
        KgeRMatrix expected;
        // Angles are picked by axis, not by place: an entry of 2 turns by 30 degrees wherever it
        // stands. Each new turn is the left factor, so it acts after those already gathered.
        for (int axis : KmEulerAxis[order])
            KmRR(expected, TurnAbout(axis, angles[axis]), expected);

        KgeRMatrix rotation;
        KKVRotationOrder(order).V2M(rotation, angles);
        ExpectSameTransform(rotation, expected);

        KgeRVector read;
        KKVRotationOrder(order).M2V(read, rotation);
        ExpectNear(read, {10, 20, 30});
    }
}

TEST(KKVRotationOrderTest, RepeatedOrderTurnsAboutItsFirstAxisTwice) {
    // Odd orders use their first axis again for the third turn, so the angles go by place here:
    // 40, 50, then 60.
    for (int order = 1; order < 12; order += 2) {
        SCOPED_TRACE(order);
        const int* axes = KmEulerAxis[order];
        KgeRMatrix expected = TurnAbout(axes[0], 40);
        KmRR(expected, TurnAbout(axes[1], 50), expected);
        KmRR(expected, TurnAbout(axes[0], 60), expected);

        KgeRMatrix rotation;
        ExpectSameTransform(KmIJKtoR(rotation, 40, 50, 60, order), expected);
    }
}

TEST(KKVRotationOrderTest, SphericalAnglesReadBack) {
    const KKVRotationOrder spherical(12);
    for (const KgeRVector& angles : {KgeRVector{10, 20, 30}, {0, 90, 0}, {-170, 100, -60}, {5, 0, 1e-4}}) {
        KgeRMatrix rotation;
        spherical.V2M(rotation, angles);
        KgeRVector read;
        spherical.M2V(read, rotation);
        ExpectNear(read, {angles.x, angles.y, angles.z}, 1e-9);
    }
}

// Turns by anything up to half a turn, about axes of every kind, exact and as files keep them in single
// precision. The order XYZ alone rounds a Y close to 90 degrees, and loses up to 0.1 degree there.
TEST(KKVRotationOrderTest, EveryRotationReadsBackInEveryOrder) {
    // The fixed seed gives the same rotations in each run, so a failure can be repeated.
    std::mt19937 random(7);
    const auto getComponent = [&] {
        // Sizes run from 1 down to 1e-17. Mixed with exact zeros and ones, they give turns that
        // miss a half turn or a right angle by almost nothing, where reading angles back is
        // hardest.
        const double size = std::pow(10, -int(random() % 18));
        return std::array{0.0, 1.0, -1.0, size, -size, 0.6, random() / 4e9}[random() % 7];
    };
    for (int i = 0; i < 4000; ++i) {
        const KgeQuaternion turn{getComponent(), getComponent(), getComponent(), getComponent()};
        KgeRMatrix rotation;
        KmQtoR(rotation, turn);
        // Every second rotation is rounded to single precision. That moves an element near 1 by up
        // to about 3e-8, so the rows are no longer quite perpendicular or of unit length; the
        // tolerance of 2e-7 leaves room for it.
        if (i % 2)
            for (KmRow& row : rotation.m)
                std::copy_n(std::array{float(row[0]), float(row[1]), float(row[2])}.begin(), 3, row);

        KgeRMatrix read;
        // Rotations are compared rather than angles, because different angles can describe the
        // same rotation. ASSERT_NEAR leaves only this lambda, so the loop goes on with the next
        // order.
        const auto expectSame = [&](int order, double tolerance) {
            for (int j = 0; j < 9; ++j)
                ASSERT_NEAR(read[j / 3][j % 3], rotation[j / 3][j % 3], tolerance)
                    << "order " << order << " of " << turn.x << " " << turn.y << " " << turn.z << " "
                    << turn.w;
        };
        for (int order = 0; order <= 12; ++order) {
            KgeRVector angles;
            KKVRotationOrder(order).M2V(angles, rotation);
            KKVRotationOrder(order).V2M(read, angles);
            // Order 0 may lose 0.1 degree, which is 0.00175 radians and changes an element by
            // about as much at most, hence 2e-3.
            expectSame(order, order == 0 ? 2e-3 : 2e-7);
        }
        KgeQuaternion quaternion;
        KmQtoR(read, KmRtoQ(quaternion, rotation));
        expectSame(-1, 2e-7);
        // A quaternion and its negative describe the same rotation; the one with a scalar part of
        // at least 0 is expected.
        EXPECT_GE(quaternion.w, 0);
    }
}

TEST(KKVRotationOrderTest, UnknownOrderCountsAsXYZ) {
    KgeRMatrix expected;
    KmXYZtoR(expected, 10, 20, 30);
    // Used as an index, each of these would read outside KmEulerAxis.
    for (int order : {-2, 13, 1 << 30}) {
        KgeRMatrix rotation;
        KKVRotationOrder(order).V2M(rotation, KgeRVector{10, 20, 30});
        EXPECT_EQ(rotation, expected);
    }
}

TEST(KgeMatrixTest, AnglesAtTheGimbalLockGoIntoX) {
    // With Y at 90 degrees, X and Z turn about the same line and only their difference is left: 30
    // - 20 = 10. At -90 it is their sum, 50. Z is read as 0 in both cases. A Y of 89.95 already
    // counts as 90, while 89.9 is kept, and an X of 200 comes back as -160.
    const struct {
        KgeRVector set, read;
    } cases[] = {{{30, 90, 20}, {10, 90, 0}},
                 {{30, -90, 20}, {50, -90, 0}},
                 {{0, 89.95, 0}, {0, 90, 0}},
                 {{0, 89.9, 0}, {0, 89.9, 0}},
                 {{200, 0, 0}, {-160, 0, 0}}};
    for (const auto& [set, read] : cases) {
        KgeRMatrix rotation;
        KgeRVector angles;
        KmRtoVXYZ(angles, KmXYZtoR(rotation, set.x, set.y, set.z));
        ExpectNear(angles, {read.x, read.y, read.z}, 1e-9);
    }
}

TEST(KgeMatrixTest, QuaternionsAndMatricesDescribeTheSameRotations) {
    KgeRMatrix rotation;
    // Without a vector part there is no axis, so the result is the identity, even for a quaternion
    // of length 0 that can't be normalized.
    for (const KgeQuaternion& none : {KgeQuaternion{0, 0, 0, 0}, {0, 0, 0, 5}})
        EXPECT_EQ(KgeRMatrix(), (KmQtoR(rotation, none), rotation));
    // The length here is the root of 2, so KmQtoR must allow for it. Equal vector and scalar parts
    // mean a half angle of 45 degrees, a turn of 90.
    ExpectSameTransform(KmQtoR(rotation, KgeQuaternion{1, 0, 0, 1}), TurnAbout(0, 90));

    // Half turns have no scalar part to start from.
    KgeQuaternion read;
    ExpectNear(KmRtoQ(read, TurnAbout(0, 180)), {1, 0, 0, 0});
    ExpectNear(KmRtoQ(read, TurnAbout(1, 180)), {0, 1, 0, 0});
    ExpectNear(KmRtoQ(read, TurnAbout(2, 180)), {0, 0, 1, 0});

    // A product turns by its right factor first.
    KgeQuaternion x, z, product;
    KmQQ(product, KmRtoQ(z, TurnAbout(2, 50)), KmRtoQ(x, TurnAbout(0, 40)));
    KgeRMatrix expected;
    KmRR(expected, TurnAbout(2, 50), TurnAbout(0, 40));
    ExpectSameTransform(KmQtoR(rotation, product), expected);
}

TEST(KgeMatrixTest, OutputMayBeAnInputAndKeepsWhatIsNotComputed) {
    const KgeAMatrix a = MakeTransform({1, 2, 3}, {10, 20, 30}, {2, 2, 2});
    const KgeAMatrix b = MakeTransform({4, 5, 6}, {-70, 5, 100}, {1, 2, 3});
    using Product = KmRow*(KmRow*, const KmRow*, const KmRow*);
    // Each product is computed into a separate matrix first, then over its left and its right
    // factor. A function that wrote elements before it had read all of them would differ in one of
    // the two.
    for (Product* product : {KmAA, KmAiA, KmRR, KmRiR, KmMM}) {
        KgeAMatrix expected, first = a, second = b;
        product(expected, a, b);
        product(first, first, b);
        product(second, a, second);
        // These two products leave row 3 of their output alone. The output was a in one call and b
        // in the other, so the expected row is taken from each in turn.
        if (product == KmRR || product == KmRiR) {
            std::copy_n(a.m[3], 4, expected.m[3]);
            EXPECT_EQ(first, expected);
            std::copy_n(b.m[3], 4, expected.m[3]);
        }
        EXPECT_EQ(second, expected);
    }

    KgeAMatrix marked;
    // The mark of 7 shows whether the product or the inverse writes to column 3, which both must
    // leave to the caller.
    for (auto& row : marked.m)
        row[3] = 7;
    KmAA(marked, a, b);
    KmAi(marked, marked);
    for (auto& row : marked.m)
        EXPECT_EQ(row[3], 7);
}

// The value was the same in all builds when the arithmetic was written. When it changes, files written by the
// 32-bit plug-in and by a developer's build differ, or all of them have changed.
TEST(KgeMatrixTest, ResultsAreTheSameToTheLastDigitInEveryBuild) {
    std::uint64_t digest = 0;
    for (int order = 0; order <= 12; ++order)
        for (int step = 0; step < 500; ++step) {
            const KOzaXMatrix frame =
                MakeTransform({0.1 * step, 1, 2}, {step * 0.77, step * 1.3 - 200, step * 0.11}, {1, 1.5, 3});
            KgeRMatrix rotation;
            KgeRVector angles;
            KKVRotationOrder(order).V2M(rotation, frame.GetR());
            // The frame's inverse brings in uneven scaling, so M2V also gets matrices that are no
            // pure rotations. KmRR runs before M2V reads its result, and writes over its own
            // input.
            KKVRotationOrder(order).M2V(angles,
                                        KmRR(rotation, frame.Inverse().operator KgeAMatrix&(), rotation));
            // Multiplying before each XOR makes the order of the values count, and the bit pattern
            // catches a change in the last digit or in the sign of a zero. Unsigned overflow wraps
            // by definition, so it is the same everywhere.
            for (int i = 0; i < 3; ++i)
                digest = digest * 1099511628211u ^ std::bit_cast<std::uint64_t>(angles[i]);
        }
    EXPECT_EQ(digest, 17821663076392788068u);
}

TEST(KTrigonometryTest, AgreesWithTheLibraryForArgumentsOfAnySize) {
    for (double x :
         {0.0, 1e-9, 0.7, -0.8, 1.0, 1.5707963267948966, 3.141592653589793, 100.5, -7999.5, 8000.5, 1e22}) {
        SCOPED_TRACE(x);
        EXPECT_DOUBLE_EQ(KmSin(x), std::sin(x));
        EXPECT_DOUBLE_EQ(KmCos(x), std::cos(x));
        EXPECT_DOUBLE_EQ(KmTan(x), std::tan(x));
        EXPECT_DOUBLE_EQ(KmAtan(x), std::atan(x));
        // The sign of a zero y chooses the side: with x = 1 the second argument is -1, and the
        // results are pi for 0.0 and -pi for -0.0.
        for (double y : {0.0, -0.0, 0.3, -2.0, 1e300})
            EXPECT_DOUBLE_EQ(KmAtan2(y, -x), std::atan2(y, -x)) << y;
        if (std::abs(x) <= 1) {
            EXPECT_DOUBLE_EQ(KmAsin(x), std::asin(x));
            EXPECT_DOUBLE_EQ(KmAcos(x), std::acos(x));
        }
    }
    for (double invalid : {KmSin(INFINITY), KmAsin(1.5), KmAcos(-1.5), KmAtan2(NAN, 0), KmAtan2(0, NAN)})
        EXPECT_TRUE(std::isnan(invalid));
}

TEST(KOzaVectorTest, ArithmeticTakesEveryComponentAndGeometryThree) {
    const KOzaVector4 v(1, 2, 3, 4);
    ExpectNear(v * KOzaVector4(2, 2, 2, 2) + 1, {3, 5, 7, 9});
    ExpectNear((v - 1) / 2 - v, {-1, -1.5, -2, -2.5});
    ExpectNear(-v, {-1, -2, -3, -4});
    // With the fourth components the dot product would be 103. The cross product below gets 1 as
    // its fourth component though both factors have 0 there.
    EXPECT_EQ(KOzaVector4(1, 1, 1, 10).DotProduct({1, 1, 1, 10}), 3);
    ExpectNear(KOzaVector4(1, 0, 0, 0).CrossProduct({0, 1, 0, 0}), {0, 0, 1, 1});

    // The length of (3, 4, 0) is 5; the 7 neither counts nor changes. A vector of length 0 must
    // stay as it is instead of being divided by 0.
    KOzaVector4 direction(3, 4, 0, 7), none(0, 0, 0, 5);
    direction.Normalize();
    none.Normalize();
    ExpectNear(direction, {0.6, 0.8, 0, 7});
    ExpectNear(none, {0, 0, 0, 5});

    KOzaVector2 flat;
    flat.Normalize();
    EXPECT_EQ(flat, KOzaVector2(0, 0));
}

TEST(KOzaVectorTest, ComparisonToleratesRoundingInSpaceOnly) {
    // A difference of 9e-7 passes and one of 2e-6 does not, while the fourth component may differ
    // freely. KOzaVector2 has no such tolerance.
    EXPECT_EQ(KOzaVector4(1, 2, 3, 4), KOzaVector4(1, 2, 3.0000009, 99));
    EXPECT_NE(KOzaVector4(1, 2, 3, 4), KOzaVector4(1, 2, 3.000002, 4));
    EXPECT_NE(KOzaVector2(1, 2), KOzaVector2(1, 2.0000000001));
}

// Whether an expression compiles becomes a bool here, so that the assertions below can demand that
// it does not.
template <typename A, typename B>
concept Comparable = requires(A a, B b) {
    a == b;
};
template <typename A, typename B>
concept Subtractable = requires(A a, B b) {
    a - b;
};
template <typename T>
concept Testable = requires(T a) {
    a ? 1 : 0;
};

// All of them are passed as pointers too, so each of these would compile and use addresses.
static_assert(!Comparable<KgeTVector, KgeRVector> && !Comparable<KOzaVector4, KOzaQuaternion>);
static_assert(!Subtractable<KOzaXMatrix&, KOzaXMatrix&> && !Subtractable<KgeAMatrix&, KgeAMatrix&>);
static_assert(!Testable<KOzaXMatrix&> && !Testable<KgeTVector&>);
static_assert(!std::is_constructible_v<KOzaVector4, int> &&
              !std::is_constructible_v<KOzaVector4, KOzaVector2> &&
              !std::is_constructible_v<KOzaVector4, double (&)[3]>);

TEST(KOzaVectorTest, BothFamiliesOfTypesMeet) {
    const KgeSVector scaling{2, 3, 4};
    const KOzaVector4 vector(scaling);
    ExpectNear(vector, {2, 3, 4, 0});
    EXPECT_EQ(vector, scaling);
    EXPECT_EQ(KOzaVector4(3, 4, 5, 0), vector + KgeTVector({1, 1, 1}));
    const KgeSVector back = vector;
    EXPECT_EQ(back, scaling);

    KOzaXMatrix turned;
    // X and Y are 0, so order 4 gives the same quarter turn about Z as any other. The product then
    // doubles it to 180 degrees, with the output also being an input.
    KKVRotationOrder(4).V2M(turned, KOzaVector4(0, 0, 90, 0));
    const KgeAMatrix plain = turned;
    KmAA(turned, turned, KOzaXMatrix(plain));
    EXPECT_EQ(turned, MakeTransform({0, 0, 0}, {0, 0, 180}, {1, 1, 1}));
    EXPECT_EQ(KOzaMatrix(turned), turned);

    const KgeQuaternion quaternion = turned.GetQ();
    EXPECT_EQ(KOzaQuaternion(quaternion), turned.GetQ());
}

TEST(KOzaVectorTest, AxisAlignmentTurnsOneDirectionOntoTheOther) {
    // The first argument is the common origin and the second lies along X from it. The targets lie
    // along X, against X and along Y. For the opposite direction, 180 about X and 180 about Z
    // together make a half turn about Y. The fourth component of the output keeps its 9.
    const struct {
        KOzaVector4 second, angles;
    } cases[] = {
        {{3, 1, 1, 0}, {0, 0, 0, 0}}, {{-1, 1, 1, 0}, {180, 0, 180, 0}}, {{1, 2, 1, 0}, {0, 0, 90, 0}}};
    for (const auto& [second, expected] : cases) {
        KOzaVector4 angles(9, 9, 9, 9);
        EXPECT_TRUE(KOzaVector4::AxisAlignmentInEulerAngle({1, 1, 1, 0}, {2, 1, 1, 0}, second, angles));
        ExpectNear(angles, {expected[0], expected[1], expected[2], 9});
    }
}

TEST(KOzaQuaternionTest, SphericalAnglesReadBackInRadians) {
    for (const KOzaVector4& angles : {KOzaVector4(30, 80, 10, 0), {170, 30, -20, 0}, {0, 0, 0, 0}}) {
        KOzaQuaternion quaternion;
        quaternion.ComposeSphericalXYZ(angles);
        EXPECT_NEAR(KVNLength(quaternion, 4), 1, 1e-15);
        // Composing takes degrees but decomposing gives radians, so the angles are converted
        // before they are compared.
        const KOzaVector4 radians = angles * kDegreesToRadians;
        ExpectNear(quaternion.DecomposeSphericalXYZ(), {radians[0], radians[1], radians[2], 0}, 1e-9);
    }
    ExpectNear(KOzaQuaternion().DecomposeSphericalXYZ(), {0, 0, 0, 0});
}

TEST(KOzaXMatrixTest, PartsReadBack) {
    const KOzaXMatrix matrix = MakeTransform({1, 2, 3}, {10, 20, 30}, {2, 3, 4});
    ExpectNear(matrix.GetT(), {1, 2, 3, 0});
    ExpectNear(matrix.GetR(), {10, 20, 30, 0});
    ExpectNear(matrix.GetS(), {2, 3, 4, 0});

    KOzaXMatrix fromQuaternion;
    // Three times the quaternion is still the same rotation; its length must not get into the
    // scaling.
    fromQuaternion.SetTQS(matrix.GetT(), matrix.GetQ() * 3, matrix.GetS());
    EXPECT_EQ(fromQuaternion, matrix);
}

TEST(KOzaXMatrixTest, MirroredTransformHasThreeNegativeFactors) {
    // One negative factor can't be told from three with a half turn: (-1, -1, -1) and 180 degrees
    // about X give (-1, 1, 1) again. SetT takes the matrix apart and rebuilds it, and so must
    // arrive at the same elements.
    KOzaXMatrix mirrored = MakeTransform({0, 0, 0}, {0, 0, 0}, {-1, 1, 1});
    ExpectNear(mirrored.GetS(), {-1, -1, -1, 0});
    ExpectNear(mirrored.GetR(), {180, 0, 0, 0});

    const KOzaXMatrix before = mirrored;
    mirrored.SetT(KOzaVector4());
    EXPECT_EQ(mirrored, before);
}

// Objects flattened or hidden by a scale of 0 are common; they keep what is left of their rotation.
TEST(KOzaXMatrixTest, FlattenedTransformKeepsItsRotation) {
    // With one factor of 0, two axes are left and the third follows from them, so all angles can
    // be read back.
    for (const KgeSVector& scaling : {KgeSVector{0, 2, 3}, {2, 0, 3}, {2, 3, 0}}) {
        const KOzaXMatrix flat = MakeTransform({1, 2, 3}, {10, 20, 30}, scaling);
        ExpectNear(flat.GetS(), {scaling.x, scaling.y, scaling.z});
        ExpectNear(flat.GetR(), {10, 20, 30});
    }
    // With two or three factors of 0 the angles are no longer determined. What is asked is a
    // proper rotation that cancels against itself, and a rebuild that leaves the matrix unchanged.
    for (const KgeSVector& scaling : {KgeSVector{0, 0, 0}, {2, 0, 0}, {0, 2, 0}, {0, 0, 2}}) {
        KOzaXMatrix line = MakeTransform({1, 2, 3}, {40, 50, 60}, scaling);
        const KOzaXMatrix before = line;
        KgeRMatrix rotation, product;
        KgeSVector read;
        KmAtoRS(rotation, read, line.operator KgeAMatrix&(), true);
        ExpectSameTransform(KmRiR(product, rotation, rotation), KgeRMatrix());
        line.SetT(line.GetT());
        EXPECT_EQ(line, before);
    }
    const KOzaXMatrix flat = MakeTransform({1, 2, 3}, {10, 20, 30}, {2, 0, 3});
    EXPECT_EQ(flat * flat.Inverse() * flat, MakeTransform({1, 2, 3}, {10, 20, 30}, {2, 0, 3}));
}

// An axis that lies where a parent is flat has next to no length, and its direction is chance.
TEST(KOzaXMatrixTest, ChildOfAFlattenedTransformDoesNotMirror) {
    for (int step = 0; step < 500; ++step) {
        // Even steps flatten the parent's Y. The child's quarter turns about X can bring one of
        // its axes into that direction. Odd steps are not judged by the check.
        const KOzaXMatrix parent =
            MakeTransform({1, 2, 3}, {step * 7.0, step * 3.0, 30}, {2, step % 2 * 0.5, 3});
        const KOzaXMatrix child = MakeTransform({4, 5, 6}, {step % 5 * 90.0, step * 11.0, 0}, {1, 2, 0.5});
        KOzaXMatrix global = parent * child;
        const KOzaVector4 scaling = global.GetS();
        EXPECT_TRUE(step % 2 || (scaling[0] >= 0 && scaling[1] >= 0 && scaling[2] >= 0)) << step;
    }
}

TEST(KOzaXMatrixTest, ProductAppliesItsRightFactorFirst) {
    const KOzaXMatrix a = MakeTransform({5, 0, 0}, {0, 0, 90}, {1, 1, 1});
    const KOzaXMatrix b = MakeTransform({1, 0, 0}, {0, 0, 0}, {1, 1, 1});
    // The step of 1 along X is turned onto Y by a and then moved by 5, which gives (5, 1, 0). The
    // other way round, 5 and 1 simply add up along X.
    ExpectNear((a * b).GetT(), {5, 1, 0, 0});
    ExpectNear((b * a).GetT(), {6, 0, 0, 0});
    ExpectNear(a.MultT({1, 0, 0, 0}), {5, 1, 0, 0});
    ExpectNear(a.MultR({30, 0, 0, 0}), {30, 0, 90, 0});
    ExpectNear(a.MultS({2, 3, 4, 0}), {2, 3, 4, 0});
    EXPECT_EQ(a * b * b.Inverse() * a.Inverse(), KOzaXMatrix());
}

TEST(KOzaXMatrixTest, SettingOnePartRebuildsTheOthers) {
    KOzaXMatrix matrix;
    double* elements = matrix;
    // Element 4 is row 1, column 0. SetT rebuilds the matrix from translation, rotation and
    // scaling, which can't express a shear, so the rows become perpendicular.
    elements[4] = 0.5; // a shear
    matrix.SetT({1, 2, 3, 0});
    EXPECT_NEAR(matrix.GetRow(0).DotProduct(matrix.GetRow(1)), 0, 1e-12);

    // SetR writes 89.95 degrees as given. The next SetT reads the angles back, where that Y counts
    // as 90, and the element drops from about 0.00087 to 0.
    matrix.SetR({0, 89.95, 0, 0});
    EXPECT_NEAR(matrix.Get(0, 0), std::cos(89.95 * kDegreesToRadians), 1e-12);
    matrix.SetT({4, 5, 6, 0});
    EXPECT_NEAR(matrix.Get(0, 0), 0, 1e-12);
}

TEST(KOzaXMatrixTest, ColumnThreeIsNeitherCopiedNorCompared) {
    KOzaXMatrix altered = MakeTransform({1, 2, 3}, {0, 0, 0}, {1, 1, 1});
    static_cast<double*>(altered)[3] = 5;
    KOzaXMatrix copy(altered);
    EXPECT_EQ(copy, altered);
    EXPECT_EQ(copy.Get(0, 3), 0);
    EXPECT_EQ((-altered).Get(3, 3), -1);

    // The product with a number has no translation, whereas multiplying in place keeps it
    // undoubled and changes only the scaling.
    ExpectNear((copy * 2).GetT(), {0, 0, 0});
    copy *= 2;
    ExpectNear(copy.GetT(), {1, 2, 3});
    ExpectNear(copy.GetS(), {2, 2, 2});
}

TEST(KOzaMatrixTest, ComposesAndMultipliesLikeAffineOnes) {
    const KOzaVector4 T(1, 2, 3, 0), R(0, 0, 90, 0), S(2, 2, 2, 0);
    KOzaMatrix matrix;
    // The 5 in column 3 must survive SetTRS, which fills only the other three columns.
    matrix.Set(0, 3, 5);
    matrix.SetTRS(T, R, S);
    ExpectNear(matrix.GetRow(0), {0, 2, 0, 5});
    ExpectNear(matrix.GetColumn(0), {0, -2, 0, 1});

    // The same vectors in other roles give b a different rotation and uneven scaling, so that a *
    // b and b * a are not equal.
    const KOzaXMatrix a(T, R, S), b(R, S, T);
    EXPECT_EQ(KOzaMatrix(a) * KOzaMatrix(b), a * b);
    EXPECT_NE(KOzaMatrix(a) * KOzaMatrix(b), b * a);
    EXPECT_EQ(matrix.Transpose().Transpose(), matrix);
    EXPECT_EQ(matrix.Transpose().Get(3, 0), 5);
    EXPECT_EQ(matrix + matrix - matrix, matrix);
}
