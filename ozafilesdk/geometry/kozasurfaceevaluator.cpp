/*
 * Tessellates a grid of control points into points and normals. Each direction first gets a list
 * of samples, which hold four basis values and slopes for four consecutive control points and are
 * kept until the direction changes. EvaluateSurface then blends the grid along V into one column
 * per U point, and blends four of those columns for each U sample. Afterwards the normals at
 * collapsed edges are replaced, and a mapping can receive the share of each control point. Source
 * points, results and normals all take four doubles per entry.
 */
#include "ozafilesdk/geometry/kozasurfaceevaluator.h"

#include "ozafilesdk/geometry/kozaweightedmapping.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <iterator>

namespace ozaplugins_200602 {

using Matrix = double[4][4];

/// The curves of patches, in the order of KOzaPatch::EPatchType. The cardinal one is made from its tension.
static constexpr struct {
    // How many consecutive control points shape one segment.
    unsigned Order;
    // How many control points further on the next segment starts. Cubic Bezier segments share
    // their end points, so 7 points make (7 - 4) / 3 + 1 = 2 segments.
    unsigned AfterStep;
    // One row for each control point, with the factors of t cubed, t squared, t and 1. Curves of a
    // lower order have rows of 0 for the points that they do not use.
    Matrix Blending;
} kCurves[] = {
    // Cubic and quadratic Bezier.
    {4, 3, {{-1, 3, -3, 1}, {3, -6, 3, 0}, {-3, 3, 0, 0}, {1, 0, 0, 0}}},
    {3, 2, {{0, 1, -2, 1}, {0, -2, 2, 0}, {0, 1, 0, 0}, {0, 0, 0, 0}}},
    // Cardinal, tension 1.
    {4, 1, {{-0.5, 1, -0.5, 0}, {1.5, -2.5, 0, 1}, {-1.5, 2, 0.5, 0}, {0.5, -0.5, 0, 0}}},
    // Uniform cubic B-spline.
    {4, 1, {{-1 / 6., 0.5, -0.5, 1 / 6.}, {0.5, -1, 0, 2 / 3.}, {-0.5, 0.5, 0.5, 1 / 6.}, {1 / 6., 0, 0, 0}}},
    // Linear.
    {2, 1, {{0, 0, -1, 1}, {0, 0, 1, 0}, {0, 0, 0, 0}, {0, 0, 0, 0}}},
};

// Configuration.

void KOZASurfaceEvaluator::SetBlendingParameters(int direction, const double* matrix) {
    // Copies 16 doubles, row by row, so the caller's array need not live on.
    std::memcpy(Change(direction).Matrix, matrix, sizeof(Matrix));
}

// The curve passes through the second of its four points, with a slope there of half the tension
// times the third point less the first. A tension of 1 gives the cardinal matrix of kCurves. The
// evaluation step stays as it is.
void KOZASurfaceEvaluator::SetTension(int direction, double tension) {
    const double half = tension / 2;
    const Matrix matrix = {{-half, tension, -half, 0},
                           {2 - half, half - 3, 0, 1},
                           {half - 2, 3 - tension, half, 0},
                           {half, -half, 0, 0}};
    SetBlendingParameters(direction, matrix[0]);
    Change(direction).Order = 4;
    Change(direction).AfterStep = 1;
}

void KOZASurfaceEvaluator::SetSourceArray(const double* points, unsigned uCount, unsigned vCount) {
    mSource = points;
    const unsigned counts[] = {uCount, vCount};
    for (const int direction : {0, 1})
        if (mDirections[direction].PointCount != counts[direction])
            Change(direction).PointCount = counts[direction];
}

// Samples.

const KArrayTemplate<KOZASurfaceEvaluator::Sample>& KOZASurfaceEvaluator::GetSamples(int direction) {
    Direction& changed = mDirections[direction];
    // An empty result is kept as well, so a direction that cannot be sampled is not tried again
    // before it changes.
    if (!changed.AreSamplesValid) {
        changed.Samples.Empty();
        if (changed.PointCount >= 2)
            MakeSamples(direction, changed.Samples);
        changed.AreSamplesValid = true;
    }
    return changed.Samples;
}

void KOZASurfaceEvaluator::MakeSamples(int index, KArrayTemplate<Sample>& samples) const {
    const Direction& direction = mDirections[index];
    const bool isClosed = direction.Mode == kClosed;
    const unsigned afterStep = std::max(direction.AfterStep, 1u);
    // Without this test the unsigned subtraction below would wrap around.
    if (!isClosed && direction.PointCount < direction.Order)
        return;

    // A closed direction starts a segment at every afterStep-th point and takes what is missing
    // from the beginning: 6 cubic Bezier points make 2 segments, the second from points 3, 4, 5
    // and 0.
    const std::uint64_t segmentCount = isClosed ? direction.PointCount / afterStep
                                                : (direction.PointCount - direction.Order) / afterStep + 1;
    // A cubic Bezier segment stretches over three steps between points, so an evaluation step of 4
    // gives it 12 samples. 7 open points then give 2 * 12 + 1 = 25.
    const std::uint64_t perSegment = std::uint64_t(afterStep) * std::max(direction.EvaluationStep, 1u);
    // The limit is divided rather than the counts multiplied, so nothing can overflow. The maximum
    // with 1 is for a closed direction with fewer points than afterStep, which has no segment.
    if (segmentCount > kMaxSampleCount ||
        perSegment > kMaxSampleCount / std::max<std::uint64_t>(segmentCount, 1))
        return;

    for (unsigned segment = 0; segment < segmentCount; ++segment) {
        // The last segment of an open direction also has its end.
        const bool hasEnd = !isClosed && segment + 1 == segmentCount;
        // A segment stops one sample short of t = 1, because the next one starts there; only
        // hasEnd adds that sample.
        for (unsigned i = 0; i < perSegment + hasEnd; ++i) {
            const double t = double(i) / perSegment;
            Sample sample;
            sample.FirstPoint = segment * afterStep;
            for (int point = 0; point < 4; ++point) {
                const double* row = direction.Matrix[point];
                sample.Basis[point] = ((row[0] * t + row[1]) * t + row[2]) * t + row[3];
                // The derivative of the polynomial above. The factor 0.5 / perSegment is the same
                // throughout the direction, so it changes the length of the normals but not where
                // they point.
                sample.Derivative[point] = ((3 * row[0] * t + 2 * row[1]) * t + row[2]) * 0.5 / perSegment;
            }
            samples.Add(sample);
        }
    }
}

// Evaluation.

bool KOZASurfaceEvaluator::EvaluateSurface(KOzaWeightedMapping* mapping) {
    const int xCount = GetCurvePointCountX();
    const int yCount = GetCurvePointCountY();
    KArrayTemplate<Column> columns;
    columns.Resize(mDirections[0].PointCount);
    // The loops below read the sample lists directly and not through GetSamples, so the samples
    // must have been made by now. The buffers need room for xCount * yCount entries.
    if (!mSource || !mPoints || !mNormals || xCount == 0 || yCount == 0 || columns.GetCount() == 0)
        return false;

    double* point = mPoints;
    double* normal = mNormals;
    for (const Sample& v : mDirections[1].Samples) {
        // The blend along V is the same for a whole row of samples, so it is done once per row;
        // each sample in the row then needs just four columns.
        MakeColumns(v, columns.GetArray());
        for (const Sample& u : mDirections[0].Samples) {
            const Place place = Evaluate(u, columns.GetArray());
            std::memcpy(point, &place.Point, sizeof(Vector));
            WriteNormal(place.U, place.V, normal);
            point += 4;
            normal += 4;
        }
    }
    // Must follow the loops, since it overwrites normals that they wrote. It also reuses the
    // columns as working space.
    CorrectCapNormals(columns.GetArray());
    if (mapping)
        AddBlendingFactors(*mapping);
    return true;
}

void KOZASurfaceEvaluator::Weighted::Add(double part, const Weighted& other) {
    X += part * other.X;
    Y += part * other.Y;
    Z += part * other.Z;
    W += part * other.W;
}

/// A weight of 0 or less would pull the surface to infinity.
double KOZASurfaceEvaluator::GetWeight(unsigned point) const {
    const double* weights = GetWeights();
    return weights && weights[point] > 0 ? weights[point] : 1.0;
}

void KOZASurfaceEvaluator::MakeColumns(const Sample& sample, Column* columns) const {
    const unsigned uCount = mDirections[0].PointCount;
    std::fill_n(columns, uCount, Column());
    for (unsigned row = 0; row < 4; ++row) {
        // The remainder leads a closed direction back to its start: with 5 rows, a sample that
        // begins at row 3 uses rows 3, 4, 0 and 1. Where an open curve has a lower order, wrapped
        // rows have a basis value of 0 and add nothing.
        const unsigned first = (sample.FirstPoint + row) % mDirections[1].PointCount * uCount;
        for (unsigned u = 0; u < uCount; ++u) {
            const double* source = mSource + std::size_t(first + u) * 4;
            const double weight = GetWeight(first + u);
            // Coordinates are multiplied by the weight here and divided by the blended weight in
            // Evaluate. The fourth double of a source point is not read.
            const Weighted point{source[0] * weight, source[1] * weight, source[2] * weight, weight};
            columns[u].Point.Add(sample.Basis[row], point);
            columns[u].Derivative.Add(sample.Derivative[row], point);
        }
    }
}

// Does along U what MakeColumns did along V. The U tangent takes the slopes of this sample and the
// blended points, the V tangent the basis values of this sample and the blended slopes.
KOZASurfaceEvaluator::Place KOZASurfaceEvaluator::Evaluate(const Sample& sample,
                                                           const Column* columns) const {
    Weighted point, u, v;
    for (unsigned i = 0; i < 4; ++i) {
        const Column& column = columns[(sample.FirstPoint + i) % mDirections[0].PointCount];
        point.Add(sample.Basis[i], column.Point);
        u.Add(sample.Derivative[i], column.Point);
        v.Add(sample.Basis[i], column.Derivative);
    }
    if (!GetWeights())
        return {{point.X, point.Y, point.Z}, {u.X, u.Y, u.Z}, {v.X, v.Y, v.Z}};

    // Knots that run backwards can take the sum of the weights to 0.
    if (point.W == 0.0)
        return {};

    // The quotient rule, for the weighted sums are divided by the sum of the weights.
    const Vector at{point.X / point.W, point.Y / point.W, point.Z / point.W};
    // If the weighted X is 4 and the weight 2, the point lies at 2. With slopes of 6 and 1, the
    // tangent is (6 - 2 * 1) / 2 = 2.
    const auto getTangent = [&](const Weighted& slope) {
        return Vector{(slope.X - at.X * slope.W) / point.W, (slope.Y - at.Y * slope.W) / point.W,
                      (slope.Z - at.Z * slope.W) / point.W};
    };
    return {at, getTangent(u), getTangent(v)};
}

KOZASurfaceEvaluator::Place KOZASurfaceEvaluator::EvaluateAt(int x, int y, Column* columns) const {
    // Overwrites the columns for row y, so nothing may rely on their earlier content. Both indices
    // must lie within the sample lists.
    MakeColumns(mDirections[1].Samples[y], columns);
    return Evaluate(mDirections[0].Samples[x], columns);
}

void KOZASurfaceEvaluator::WriteNormal(const Vector& u, const Vector& v, double* normal) {
    // The cross product of V and U, in that order: U along X and V along Y give a normal along
    // negative Z. It is not brought to length 1, and the fourth double is left alone.
    normal[0] = v.Y * u.Z - v.Z * u.Y;
    normal[1] = v.Z * u.X - v.X * u.Z;
    normal[2] = v.X * u.Y - v.Y * u.X;
}

/// Whether the points of a line across the direction fall together. Negative lines count from the end.
bool KOZASurfaceEvaluator::IsCollapsed(int direction, int line) const {
    const unsigned uCount = mDirections[0].PointCount;
    const int lineCount = mDirections[direction].PointCount;
    const int place = line < 0 ? lineCount + line : line;
    if (!mSource || place < 0 || place >= lineCount)
        return false;

    const std::size_t start = direction == 0 ? place : std::size_t(place) * uCount;
    const std::size_t step = direction == 0 ? uCount : 1;
    double lengths[3] = {0, 0, 0};
    for (unsigned i = 1; i < mDirections[1 - direction].PointCount; ++i) {
        const double* point = mSource + (start + i * step) * 4;
        // Distances between neighbours are added up, so a line that leaves a place and returns to
        // it does not count as collapsed. Weights are not considered.
        for (int axis = 0; axis < 3; ++axis)
            lengths[axis] += std::abs(point[axis] - point[axis - std::ptrdiff_t(step) * 4]);
    }
    return lengths[0] < 1e-8 && lengths[1] < 1e-8 && lengths[2] < 1e-8;
}

/// Where an edge is a tip, the tangent along it vanishes: there all samples get the normal that the tangent
/// one sample further inside gives.
void KOZASurfaceEvaluator::CorrectCapNormals(Column* columns) {
    const int xCount = GetCurvePointCountX();
    const int yCount = GetCurvePointCountY();
    // Writes one normal to count samples. With 5 samples along X and 3 along Y, the far edge of U
    // is samples 4, 9 and 14, and the far edge of V is samples 10 to 14.
    const auto write = [&](const Vector& u, const Vector& v, int first, int step, int count) {
        for (int i = 0; i < count; ++i)
            WriteNormal(u, v, mNormals + std::size_t(first + i * step) * 4);
    };
    const Place first = EvaluateAt(0, 0, columns);
    // At a tip of U the V tangent vanishes, so that one comes from the neighbouring sample while
    // the U tangent is taken at the tip itself. For the caps of V the roles are exchanged.
    if (GetBottomCapU())
        write(first.U, EvaluateAt(1, 0, columns).V, 0, xCount, yCount);
    if (GetTopCapU())
        write(EvaluateAt(xCount - 1, 0, columns).U, EvaluateAt(xCount - 2, 0, columns).V, xCount - 1, xCount,
              yCount);
    if (GetBottomCapV())
        write(EvaluateAt(0, 1, columns).U, first.V, 0, 1, xCount);
    if (GetTopCapV())
        write(EvaluateAt(0, yCount - 2, columns).U, EvaluateAt(0, yCount - 1, columns).V,
              (yCount - 1) * xCount, 1, xCount);
}

void KOZASurfaceEvaluator::AddBlendingFactors(KOzaWeightedMapping& mapping) const {
    // Counts the samples in the order in which EvaluateSurface writes them, so it is also their
    // index in the point buffer.
    int destination = 0;
    for (const Sample& v : mDirections[1].Samples) {
        for (const Sample& u : mDirections[0].Samples) {
            // The 16 control points around a sample, four rows of four: i = 6 is the second row
            // and the third column.
            for (unsigned i = 0; i < 16; ++i) {
                const unsigned row = (v.FirstPoint + i / 4) % mDirections[1].PointCount;
                const unsigned column = (u.FirstPoint + i % 4) % mDirections[0].PointCount;
                const unsigned point = row * mDirections[0].PointCount + column;
                const double factor = v.Basis[i / 4] * u.Basis[i % 4] * GetWeight(point);
                // Leaves out the points that a curve of lower order does not use. In a closed
                // direction with fewer than four points, one point can be added more than once for
                // the same sample.
                if (factor != 0.0)
                    mapping.Add(point, destination, factor);
            }
            ++destination;
        }
    }
}

// Creation.

KOZASurfaceEvaluator* KOZASurfaceEvaluatorCreate() { return new KOZASurfaceEvaluator; }

// An unknown type changes nothing. A known one also sets the evaluation step to 4, so a step of
// one's own has to be set afterwards.
void SetSurfaceCurveTypeU(KOZASurfaceEvaluator* evaluator, int type) {
    if (type < 0 || type >= int(std::size(kCurves)))
        return;
    evaluator->Set_U_Blending_Parameters(kCurves[type].Blending[0]);
    evaluator->SetOrderU(kCurves[type].Order);
    evaluator->SetAfterStepU(kCurves[type].AfterStep);
    evaluator->SetEvaluationStepU(4);
}

// The same for V, with the same table and the same step.
void SetSurfaceCurveTypeV(KOZASurfaceEvaluator* evaluator, int type) {
    if (type < 0 || type >= int(std::size(kCurves)))
        return;
    evaluator->Set_V_Blending_Parameters(kCurves[type].Blending[0]);
    evaluator->SetOrderV(kCurves[type].Order);
    evaluator->SetAfterStepV(kCurves[type].AfterStep);
    evaluator->SetEvaluationStepV(4);
}

// A type that is not in the table leaves its direction as the new evaluator had it, and the
// evaluator is returned all the same.
KOZASurfaceEvaluator* OZACreateGeneralUniformSurface(int uType, int vType) {
    KOZASurfaceEvaluator* evaluator = KOZASurfaceEvaluatorCreate();
    SetSurfaceCurveTypeU(evaluator, uType);
    SetSurfaceCurveTypeV(evaluator, vType);
    return evaluator;
}

} // namespace ozaplugins_200602
