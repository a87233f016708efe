/*
 * Compares surface evaluators with results known by other means: Bernstein sums, a true circle,
 * the control points themselves and counts worked out by hand. A test creates an evaluator, gives
 * it points and, for NURBS, knots and weights, and then builds a Result, which asks for the sample
 * counts, supplies the arrays and runs the evaluation. Samples lie row by row with X running
 * fastest, as the control points do with U. The evaluator is freed with Destroy, while the samples
 * live on in the Result. The last test checks the weighted mapping alone against a plain list.
 */
#include "ozafilesdk/geometry/kozanurbsurfaceevaluator.h"
#include "ozafilesdk/geometry/kozaweightedmapping.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>
#include <vector>

using namespace ozaplugins_200602;

namespace {

using Point = std::array<double, 4>;

// Runs one evaluation while it is constructed, so steps, modes, points and knots must be set
// before. X and Y are declared ahead of the vectors because members are initialized in that order
// and the vectors take their size from them. The one extra point keeps data() usable when there
// are no samples at all.
struct Result {
    explicit Result(KOZASurfaceEvaluator& evaluator, KOzaWeightedMapping* mapping = nullptr)
        : X(evaluator.GetCurvePointCountX()), Y(evaluator.GetCurvePointCountY()),
          Points(X * Y + 1, Point{0, 0, 0, 1}), Normals(Points) {
        evaluator.SetDestinationArray(Points.data()->data());
        evaluator.SetDestinationNormalArray(Normals.data()->data());
        Succeeded = evaluator.EvaluateSurface(mapping);
    }
    int X, Y;
    std::vector<Point> Points;
    std::vector<Point> Normals;
    bool Succeeded;
};

// Makes a bumpy grid in which u runs fastest. The jitter stays below half the distance of 1, so
// neighbours are at least 0.2 apart and never meet by chance. The seed makes a run repeatable.
std::vector<Point> MakeGrid(int uCount, int vCount, unsigned seed) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> jitter(-0.4, 0.4);
    std::vector<Point> points;
    for (int v = 0; v < vCount; ++v)
        for (int u = 0; u < uCount; ++u)
            points.push_back({u + jitter(random), v + jitter(random), jitter(random), 1});
    return points;
}

// Sums a bicubic patch directly, as the reference for the evaluators. Point i sits in column i % 4
// and row i / 4.
Point Bezier(const std::vector<Point>& grid, double s, double t) {
    const auto bernstein = [](int i, double x) {
        // std::pow(0, 0) is 1, so at x = 0 the first term is 1 and the others are 0, which gives
        // the corner point exactly.
        return (i == 0 || i == 3 ? 1 : 3) * std::pow(x, i) * std::pow(1 - x, 3 - i);
    };
    Point sum{0, 0, 0, 1};
    for (int i = 0; i < 16; ++i)
        for (int axis = 0; axis < 3; ++axis)
            sum[axis] += bernstein(i % 4, s) * bernstein(i / 4, t) * grid[i][axis];
    return sum;
}

// The fourth coordinate is left out of the comparison.
void ExpectNear(const Point& a, const Point& b) {
    for (int axis = 0; axis < 3; ++axis)
        EXPECT_NEAR(a[axis], b[axis], 1e-12);
}

} // namespace

TEST(KOZASurfaceEvaluator, BezierPatchesAndTheirKnottedFormAreBernsteinSums) {
    const auto grid = MakeGrid(4, 4, 1);
    // Four equal knots at both ends with nothing between them make a cubic NURBS of 4 points one
    // Bezier segment, so both evaluators must give the same surface.
    const double knots[] = {0, 0, 0, 0, 1, 1, 1, 1};

    KOZASurfaceEvaluator* patch = OZACreateGeneralUniformSurface(0, 0);
    KOZANURBSurfaceEvaluator* nurb = KOZANURBSurfaceEvaluatorCreate(4, 4);
    nurb->SetAuxSourceArray(KOZANURBSurfaceEvaluator::kKnotsU, knots, 8);
    nurb->SetAuxSourceArray(KOZANURBSurfaceEvaluator::kKnotsV, knots, 8);
    // The knots span a single segment, so 12 steps make 13 samples. The patch is left at its
    // default step, which has to give 13 as well.
    nurb->SetEvaluationStepU(12);
    nurb->SetEvaluationStepV(12);
    for (KOZASurfaceEvaluator* evaluator : {patch, static_cast<KOZASurfaceEvaluator*>(nurb)}) {
        evaluator->SetSourceArray(grid.data()->data(), 4, 4);
        const Result result(*evaluator);
        ASSERT_TRUE(result.Succeeded && result.X == 13 && result.Y == 13);
        // Sample 84, for example, is column 84 % 13 = 6 and row 84 / 13 = 6, which is s = t = 0.5.
        // The row is an integer division before the one by 12.0.
        for (int i = 0; i < 13 * 13; ++i)
            ExpectNear(result.Points[i], Bezier(grid, i % 13 / 12.0, i / 13 / 12.0));
        // The normal is at a right angle to the way to both neighbours, nearly.
        const Point& normal = result.Normals[6 * 13 + 6];
        // An offset of 1 is the next sample along U, 13 the next along V. The difference between
        // the samples on either side stands in for the tangent.
        for (const int neighbour : {1, 13}) {
            double product = 0, length = 0;
            for (int axis = 0; axis < 3; ++axis) {
                const double way =
                    result.Points[6 * 13 + 6 + neighbour][axis] - result.Points[6 * 13 + 6 - neighbour][axis];
                product += way * normal[axis];
                length += normal[axis] * normal[axis];
            }
            // The tangent is only approximate, hence the tolerance, which grows with the normal
            // because its length is not fixed. A normal of zero fails, since 0 is not less than 0.
            EXPECT_LT(std::abs(product), 0.02 * std::sqrt(length));
        }
        evaluator->Destroy();
    }
}

// Weights are what bends the arc into a circle. Halfway along the quadratic, plain points would
// give (0.75, 0.75), at a radius of 1.06. With the weights each coordinate is 0.6036 / 0.8536 =
// 0.7071, at a radius of 1.
TEST(KOZASurfaceEvaluator, WeightsMakeATrueCylinderInOrdersThreeAndFour) {
    // The middle weight of a quarter circle is the cosine of 45 degrees. Raised to a cubic, the
    // inner weights are (1 + 2 * 0.7071) / 3 = 0.8047, and the inner coordinate is 1.4142 / 2.4142
    // = 0.5858.
    const double half = std::sqrt(0.5);
    // A quarter circle as a quadratic, and the same raised to a cubic.
    const struct {
        unsigned Order;
        std::vector<Point> Arc;
        std::vector<double> Knots;
    } cases[] = {
        {3, {{1, 0, 0, 1}, {1, 1, 0, half}, {0, 1, 0, 1}}, {0, 0, 0, 1, 1, 1}},
        {4,
         {{1, 0, 0, 1},
          {1, 2 * half / (1 + 2 * half), 0, (1 + 2 * half) / 3},
          {2 * half / (1 + 2 * half), 1, 0, (1 + 2 * half) / 3},
          {0, 1, 0, 1}},
         {0, 0, 0, 0, 1, 1, 1, 1}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.Order);
        std::vector<Point> points;
        std::vector<double> weights;
        for (const double height : {0.0, 2.0}) {
            for (const Point& point : test.Arc) {
                // The weight goes into an array of its own, and the coordinates are not multiplied
                // by it.
                points.push_back({point[0], point[1], height, 1});
                weights.push_back(point[3]);
            }
        }
        // Order 2 with these knots joins the two rows, at heights 0 and 2, by straight lines.
        const double line[] = {0, 0, 1, 1};
        const int count = static_cast<int>(test.Arc.size());
        KOZANURBSurfaceEvaluator* evaluator = KOZANURBSurfaceEvaluatorCreate(test.Order, 2);
        evaluator->SetSourceArray(points.data()->data(), count, 2);
        evaluator->SetAuxSourceArray(KOZANURBSurfaceEvaluator::kWeights, weights.data(), weights.size());
        evaluator->SetAuxSourceArray(KOZANURBSurfaceEvaluator::kKnotsU, test.Knots.data(), test.Knots.size());
        evaluator->SetAuxSourceArray(KOZANURBSurfaceEvaluator::kKnotsV, line, 4);

        // The sources are the control points of both rows, the destinations the 5 by 5 samples.
        KOzaWeightedMapping mapping(2 * count, 5 * 5);
        const Result result(*evaluator, &mapping);
        ASSERT_TRUE(result.Succeeded && result.X == 5 && result.Y == 5);
        mapping.Normalize(KOzaWeightedMapping::kDestinationSet, false);
        for (int i = 0; i < 25; ++i) {
            const Point& point = result.Points[i];
            const Point& normal = result.Normals[i];
            EXPECT_NEAR(std::hypot(point[0], point[1]), 1.0, 1e-14);
            // This is the cross product in the plane of the circle. It is zero when the normal
            // runs along the radius.
            EXPECT_NEAR(normal[0] * point[1] - normal[1] * point[0], 0.0, 1e-12);

            // The same point, from the parts that the mapping tells.
            Point sum{};
            // After normalizing by destination, the weights of a sample must blend the plain
            // control points into it, with no further division.
            for (int r = 0; r < mapping.GetRelationCount(KOzaWeightedMapping::kDestinationSet, i); ++r) {
                const auto& part = mapping.GetRelation(KOzaWeightedMapping::kDestinationSet, i, r);
                for (int axis = 0; axis < 3; ++axis)
                    sum[axis] += part.Weight * points[part.Index][axis];
            }
            ExpectNear(sum, point);
        }
        evaluator->Destroy();
    }
}

// In mode 0 a last sample closes the row, as in 2 * (7 - 1) + 1 = 13. Mode 1 goes round and has
// none, as in 4 * 4 = 16. The row with step 0 expects what step 1 would give. The rows that expect
// 0 have too few points for their type and mode, or a count that does not fit: 4 * 2^30 is 2^32.
TEST(KOZASurfaceEvaluator, EveryKindHasTheSamplesOfItsSegments) {
    const struct {
        int Type, Mode;
        unsigned PointCount, Step;
        int SampleCount;
        /// A sample that lies on a control point.
        int Sample = -1, Point = -1;
    } cases[] = {
        {0, 0, 7, 2, 13, 6, 3}, {0, 1, 12, 1, 12, 9, 9}, {1, 0, 5, 3, 13, 6, 2}, {1, 1, 6, 1, 6, 4, 4},
        {2, 0, 5, 4, 9, 4, 2},  {3, 0, 4, 4, 5},         {3, 1, 4, 4, 16},       {4, 0, 3, 1, 3, 2, 2},
        {4, 1, 3, 0, 3, 2, 2},  {3, 0, 3, 4, 0},         {0, 1, 2, 4, 0},        {4, 0, 1, 4, 0},
        {3, 1, 4, 1u << 30, 0},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::Message() << test.Type << ' ' << test.Mode << ' ' << test.PointCount);
        const auto grid = MakeGrid(test.PointCount, 2, 3);
        // The second direction has type 4, which passes through its points, so the first row of
        // samples belongs to the first row of the grid and can be compared with it.
        KOZASurfaceEvaluator* evaluator = OZACreateGeneralUniformSurface(test.Type, 4);
        evaluator->SetEvaluationModeU(test.Mode);
        evaluator->SetEvaluationStepU(test.Step);
        evaluator->SetSourceArray(grid.data()->data(), test.PointCount, 2);
        const Result result(*evaluator);
        EXPECT_EQ(result.X, test.SampleCount);
        EXPECT_EQ(result.Succeeded, test.SampleCount > 0);
        // Rows of type 3 name no sample, so only their count is checked.
        if (test.Sample >= 0 && result.Succeeded)
            ExpectNear(result.Points[test.Sample], grid[test.Point]);
        evaluator->Destroy();
    }
}

TEST(KOZASurfaceEvaluator, KnotsMayRepeatGoRoundOrBeMissing) {
    const auto grid = MakeGrid(6, 2, 5);
    // With order 4 and 6 points the curve runs from knot 3 to knot 6, through 0, 1, 1, 2. The span
    // between the equal knots is empty and gets no samples, which leaves 2 * 4 + 1 = 9.
    const std::vector<double> repeated = {0, 0, 0, 0, 1, 1, 2, 2, 2, 2};
    std::vector<double> periodic(13);
    for (int i = 0; i < 13; ++i)
        periodic[i] = i;
    const double line[] = {0, 0, 1, 1};
    const auto evaluate = [&](int mode, const std::vector<double>& knots, std::size_t count) {
        KOZANURBSurfaceEvaluator* evaluator = KOZANURBSurfaceEvaluatorCreate(4, 2);
        evaluator->SetEvaluationModeU(mode);
        evaluator->SetSourceArray(grid.data()->data(), 6, 2);
        evaluator->SetAuxSourceArray(KOZANURBSurfaceEvaluator::kKnotsU, knots.data(), count);
        evaluator->SetAuxSourceArray(KOZANURBSurfaceEvaluator::kKnotsV, line, 4);
        Result result(*evaluator);
        evaluator->Destroy();
        return result;
    };
    EXPECT_EQ(evaluate(0, repeated, 10).X, 9);
    // The last two knots are missing here, but knot 6, where the curve ends, is still there.
    // Without any knots there is nothing to evaluate.
    EXPECT_EQ(evaluate(0, repeated, 8).X, 9);
    EXPECT_EQ(evaluate(0, repeated, 0).X, 0);

    // A closed surface is the same with all of its knots and with those of one turn.
    const Result whole = evaluate(1, periodic, 13);
    // Knots 11 and 12 are left out. They follow from the turn of 6, as knot 11 is knot 5 plus 6.
    // These are whole numbers, so the points can be compared for exact equality.
    const Result oneTurn = evaluate(1, periodic, 11);
    EXPECT_EQ(whole.X, 24);
    EXPECT_EQ(whole.Points, oneTurn.Points);
}

// Knots drawn from 0 to 5 go backwards and repeat, which invites divisions by zero. Success is not
// asked for: samples that were not written keep their initial zeros and pass too.
TEST(KOZASurfaceEvaluator, KnotsInAnyOrderGiveNumbers) {
    std::mt19937 random(3);
    const auto grid = MakeGrid(5, 5, 3);
    const std::vector<double> weights(grid.size(), 1.0);
    for (int i = 0; i < 200; ++i) {
        double knots[9];
        for (double& knot : knots)
            knot = static_cast<double>(random() % 6);
        KOZANURBSurfaceEvaluator* evaluator = KOZANURBSurfaceEvaluatorCreate(4, 4);
        evaluator->SetAuxSourceArray(KOZANURBSurfaceEvaluator::kWeights, weights.data(), weights.size());
        evaluator->SetAuxSourceArray(KOZANURBSurfaceEvaluator::kKnotsU, knots, 9);
        evaluator->SetAuxSourceArray(KOZANURBSurfaceEvaluator::kKnotsV, knots, 9);
        evaluator->SetSourceArray(grid.data()->data(), 5, 5);
        const Result result(*evaluator);
        for (const Point& point : result.Points)
            EXPECT_TRUE(std::isfinite(point[0] + point[1] + point[2]));
        evaluator->Destroy();
    }
}

TEST(KOZASurfaceEvaluator, NormalsAtATipPointAlongIt) {
    // The first row shrinks to one point, so U has no direction there and a plain cross product of
    // tangents would be zero. The row has to share one normal that is not zero.
    auto grid = MakeGrid(4, 4, 7);
    for (int i = 1; i < 4; ++i)
        grid[i] = grid[0];
    KOZASurfaceEvaluator* evaluator = OZACreateGeneralUniformSurface(0, 0);
    evaluator->SetSourceArray(grid.data()->data(), 4, 4);
    EXPECT_TRUE(evaluator->GetBottomCapV() && !evaluator->GetTopCapV() && !evaluator->GetBottomCapU());
    const Result result(*evaluator);
    for (int x = 0; x < result.X; ++x)
        EXPECT_EQ(result.Normals[x], result.Normals[0]);
    EXPECT_GT(std::hypot(result.Normals[0][0], result.Normals[0][1], result.Normals[0][2]), 1e-6);
    evaluator->Destroy();
}

// The model lists the accepted relations in the order they were added. Both sides of the mapping
// must return them in that order, repeated pairs included.
TEST(KOzaWeightedMapping, BothSidesAgreeWhateverIsAdded) {
    KOzaWeightedMapping mapping(40, 30);
    std::vector<std::array<double, 3>> model;
    std::mt19937 random(11);
    for (int i = 0; i < 2000; ++i) {
        // Gives -1 to 40, and the destination -1 to 30, so indices just outside both ends are
        // tried as well.
        const int source = random() % 42 - 1;
        const int destination = random() % 32 - 1;
        // The cast comes before the subtraction, because an unsigned remainder below 4 would wrap
        // to a huge number.
        const double weight = int(random() % 9) - 4;
        if (mapping.Add(source, destination, weight))
            model.push_back({double(source), double(destination), weight});
    }
    // About 2000 * 40/42 * 30/32 = 1786 pairs are within range. The bound keeps the test from
    // passing with a nearly empty model.
    EXPECT_GT(model.size(), 1500u);

    mapping.Normalize(KOzaWeightedMapping::kDestinationSet, true);
    for (const auto set : {KOzaWeightedMapping::kSourceSet, KOzaWeightedMapping::kDestinationSet}) {
        for (int element = 0; element < mapping.GetElementCount(set); ++element) {
            int relation = 0;
            for (const auto& added : model) {
                // The set serves as an index into the model's entry: 0 is the source and 1 the
                // destination, and 1 - set is the other side.
                if (added[set] != element)
                    continue;
                // Weights are shared out per destination even when seen from the source. If a
                // destination has -3 and 1, they become 0.75 and 0.25.
                double sum = 0;
                for (const auto& other : model)
                    sum += other[1] == added[1] ? std::abs(other[2]) : 0;
                const auto& found = mapping.GetRelation(set, element, relation++);
                EXPECT_EQ(found.Index, added[1 - set]);
                EXPECT_NEAR(found.Weight, std::abs(added[2]) / sum, 1e-15);
            }
            EXPECT_EQ(mapping.GetRelationCount(set, element), relation);
        }
    }
}
