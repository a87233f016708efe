/*
 * Checks animation curves through the plug-in interface: the shape that tangents give, how tangent
 * types change, and what a curve does to the plug it drives. Every test starts from a cleared
 * scene with a new transform, whose translateX is driven by a curve without keys. Expected values
 * come from a separate Bezier solver or from slopes worked out by hand. Times are given in
 * seconds, while setTangent takes its x in frames.
 */
#include "host/api/mfnanimcurve.h"
#include "host/api/mglobal.h"
#include "host/scene.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

MTime Seconds(double time) { return MTime(time, MTime::kSeconds); }

struct Point {
    double x, y;
};

/// A cubic Bezier curve at a time, by repeated halving of its control polygon (de Casteljau).
double SolveBezier(Point a, Point b, Point c, Point d, double time) {
    const auto middle = [](Point p, Point q) { return Point{(p.x + q.x) / 2, (p.y + q.y) / 2}; };
    // The time stays between a.x and d.x, as long as x rises along the curve. 200 halvings are
    // more than a double can resolve, so both ends have met by then and a.y is the value.
    for (int i = 0; i < 200; i++) {
        const Point ab = middle(a, b), bc = middle(b, c), cd = middle(c, d);
        const Point abc = middle(ab, bc), bcd = middle(bc, cd), on = middle(abc, bcd);
        if (on.x < time) {
            a = on;
            b = bcd;
            c = cd;
        } else {
            b = ab;
            c = abc;
            d = on;
        }
    }
    return a.y;
}

class AnimCurveTest : public testing::Test {
protected:
    AnimCurveTest() {
        tavo::GetScene().Clear();
        transform.create();
        curve.create(transform.findPlug("translateX"));
    }

    MFnTransform transform;
    MFnAnimCurve curve;
};

TEST_F(AnimCurveTest, TangentsGiveTheCurveThatAnIndependentSolutionGives) {
    for (const bool weighted : {false, true}) {
        // Both rounds share the fixture's curve, so the keys of the first must go before the
        // second.
        while (curve.numKeys())
            curve.remove(0);
        curve.setIsWeighted(weighted);
        curve.addKey(Seconds(1), 10, MFnAnimCurve::kTangentFixed, MFnAnimCurve::kTangentFixed);
        curve.addKey(Seconds(3), -4, MFnAnimCurve::kTangentFixed, MFnAnimCurve::kTangentFixed);
        // Handles of 1.5 s and 0.9 s; the interface counts 24 frames a second.
        ASSERT_TRUE(curve.setTangent(0, 1.5f * 24, 6, false));
        // The slopes are 6 / 1.5 = 4 a second going out and 2.25 / 0.9 = 2.5 coming in.
        ASSERT_TRUE(curve.setTangent(1, 0.9f * 24, 2.25f, true));

        // Without weights both handles reach a third of the way.
        const double out = weighted ? 0.5 : 2 / 3.0;
        // A weighted handle counts for a third of its length, 1.5 / 3 = 0.5 and 0.9 / 3 = 0.3. The
        // inner control points are then (1.5, 12) and (2.7, -4.75). Unweighted ones reach a third
        // of the 2 s between the keys, whatever length was set.
        const double in = weighted ? 0.3 : 2 / 3.0;
        // Steps of an eighth are exact in binary, so the loop meets the last key at 3 too.
        for (double time = 1; time <= 3; time += 0.125) {
            const double expected =
                SolveBezier({1, 10}, {1 + out, 10 + out * 4}, {3 - in, -4 - in * 2.5}, {3, -4}, time);
            EXPECT_NEAR(curve.evaluate(Seconds(time)), expected, 1e-5) << weighted << " " << time;
        }
    }
}

TEST_F(AnimCurveTest, TangentTypesShapeTheCurve) {
    // The keys are 0, 1 and 4, a second apart. Linear takes the slope to the next key, (4 - 1) / 1
    // = 3; smooth takes that between the neighbours, (4 - 0) / 2 = 2. Clamped and plateau agree
    // with smooth here, as the middle key is no extreme and not level with a neighbour.
    const struct {
        MFnAnimCurve::TangentType type;
        double slope;
    } rows[] = {
        {MFnAnimCurve::kTangentLinear, 3},  {MFnAnimCurve::kTangentFlat, 0},
        {MFnAnimCurve::kTangentSmooth, 2},  {MFnAnimCurve::kTangentClamped, 2},
        {MFnAnimCurve::kTangentPlateau, 2},
    };
    for (const auto& row : rows) {
        // A key added at a time that has one takes its place, so index 1 remains the middle key in
        // every round.
        curve.addKey(Seconds(0), 0);
        curve.addKey(Seconds(1), 1, row.type, row.type);
        curve.addKey(Seconds(2), 4);
        double x, y;
        ASSERT_TRUE(curve.getTangent(1, x, y, false));
        EXPECT_NEAR(y / x, row.slope, 1e-12) << row.type;
    }

    // A step holds the value 1 up to the next key, and the other kind jumps to the next value 4 at
    // once. Outside its keys the curve holds the first or last value.
    curve.addKey(Seconds(1), 1, MFnAnimCurve::kTangentFlat, MFnAnimCurve::kTangentStep);
    EXPECT_EQ(curve.evaluate(Seconds(1.9)), 1);
    curve.addKey(Seconds(1), 1, MFnAnimCurve::kTangentFlat, MFnAnimCurve::kTangentStepNext);
    EXPECT_EQ(curve.evaluate(Seconds(1.1)), 4);
    EXPECT_EQ(curve.evaluate(Seconds(-5)), 0);
    EXPECT_EQ(curve.evaluate(Seconds(9)), 4);
}

TEST_F(AnimCurveTest, ALinearTangentStaysLinearOnlyAsLongAsItLiesOnTheLine) {
    curve.addKey(Seconds(0), 0, MFnAnimCurve::kTangentLinear, MFnAnimCurve::kTangentLinear);
    // 24 frames and 2 up make a slope of 2 a second. The key at 1 s with value 2 lies on that
    // line, so the type stays; raising it to 5 takes it off the line and the tangent becomes
    // fixed.
    ASSERT_TRUE(curve.setTangent(0, 24, 2, false));
    curve.addKey(Seconds(1), 2);
    EXPECT_EQ(curve.outTangentType(0), MFnAnimCurve::kTangentLinear);
    curve.setValue(1, 5);
    EXPECT_EQ(curve.outTangentType(0), MFnAnimCurve::kTangentFixed);
}

TEST_F(AnimCurveTest, ACurveWithoutKeysLeavesThePlugItsValue) {
    const MPlug scale = transform.findPlug("scaleX");
    const auto getScale = [&] {
        double value = 0;
        scale.getValue(value);
        return value;
    };
    ASSERT_TRUE(MPlug(scale).setValue(2.0));
    MFnAnimCurve empty;
    empty.create(scale);
    EXPECT_EQ(getScale(), 2);
    // A curve without keys does not yet hold the plug, which can still be set. The 3 is kept
    // beneath the animation and shows again once the only key is removed.
    EXPECT_TRUE(MPlug(scale).setValue(3.0));
    empty.addKeyframe(Seconds(0), 5);
    EXPECT_EQ(getScale(), 5);
    empty.remove(0);
    EXPECT_EQ(getScale(), 3);
}

TEST_F(AnimCurveTest, ACurveDrivesItsPlugAndNobodyElseMay) {
    curve.addKey(Seconds(0), 0, MFnAnimCurve::kTangentLinear, MFnAnimCurve::kTangentLinear);
    curve.addKey(Seconds(2), 8, MFnAnimCurve::kTangentLinear, MFnAnimCurve::kTangentLinear);
    // Halfway through the first of two seconds, the line from 0 to 8 has reached 8 * 0.5 / 2 = 2.
    MAnimControl::setCurrentTime(Seconds(0.5));
    EXPECT_NEAR(transform.translation(MSpace::kTransform).x, 2, 1e-9);

    MStatus status;
    MFnAnimCurve().create(transform.findPlug("translateX"), &status);
    EXPECT_FALSE(status);
    // Locking the compound also keeps a curve off its child rotateY.
    transform.findPlug("rotate").setLocked(true);
    MFnAnimCurve().create(transform.findPlug("rotateY"), &status);
    EXPECT_FALSE(status);
    // Attaching to a plug looks for an existing curve and makes none. The last check shows that
    // the refused create has left the first curve and its two keys in place.
    MFnAnimCurve(transform.findPlug("scaleX"), &status);
    EXPECT_EQ(status, MStatus::kNotFound);
    EXPECT_EQ(MFnAnimCurve(transform.findPlug("translateX"), &status).numKeys(), 2u);
}

} // namespace
