/*
 * Turns the points and knots of a file's NURBS surface into arrays that the host can take.
 * GetNURBData describes both directions as a FileDirection and goes on only when both fit and
 * their point counts multiply to the number of points given. It then writes the points, with those
 * that close a direction repeated, and ToHost makes the knots, degree and form of each. On false
 * the struct keeps what it held before.
 */
#include "plugin/import/hostsurface.h"

#include <algorithm>
#include <cmath>

using namespace ozaplugins_200602;

namespace {

/// One direction of a file's surface.
struct FileDirection {
    int PointCount;
    int Order;
    KOzaNurb::ENurbType Type;
    const double* Knots;
    int KnotCount;

    /// The points at the start that come again at the end.
    int GetRepeatedCount() const {
        // A periodic direction of order 4 with 8 points repeats 3 of them, so the host gets 11
        // points.
        return Type == KOzaNurb::ePeriodic ? Order - 1 : Type == KOzaNurb::eClosed ? 1 : 0;
    }
    int GetHostPointCount() const { return PointCount + GetRepeatedCount(); }
    bool Fits() const {
        // No point can come more than twice, and a count of zero fails here, so GetNURBData can
        // take remainders by it.
        return Order >= 2 && Knots && GetRepeatedCount() <= PointCount && GetHostPointCount() >= Order &&
               KnotCount == GetHostPointCount() + Order && std::is_sorted(Knots, Knots + KnotCount) &&
               std::all_of(Knots, Knots + KnotCount, [](double knot) { return std::isfinite(knot); });
    }
};

} // namespace

static double RoundKnot(double knot) {
    constexpr double kDigits = 1e6, kMost = 1e9;
    // Below 1e9 the product stays under 1e15, where doubles still hold every whole number; larger
    // knots pass unrounded.
    return std::abs(knot) < kMost ? std::round(knot * kDigits) / kDigits : knot;
}

static bool IsEven(const MDoubleArray& knots) {
    // Each of two knots may be half a digit off.
    constexpr double kTolerance = 0.000002;
    for (unsigned i = 2; i < knots.length(); ++i)
        if (std::abs((knots[i] - knots[i - 1]) - (knots[1] - knots[0])) > kTolerance)
            return false;
    return true;
}

static HostSurface::Direction ToHost(const FileDirection& source) {
    HostSurface::Direction direction;
    direction.Degree = unsigned(source.Order - 1);
    // Files have one more knot at each end.
    for (int i = 1; i < source.KnotCount - 1; ++i)
        direction.Knots.append(RoundKnot(source.Knots[i]));
    if (source.Type == KOzaNurb::eClosed)
        direction.Form = MFnNurbsSurface::kClosed;
    else if (source.Type == KOzaNurb::ePeriodic && IsEven(direction.Knots))
        direction.Form = MFnNurbsSurface::kPeriodic;
    return direction;
}

bool HostSurface::GetNURBData(const KOzaNurb& nurb, const KOzaGeometryBase& points) {
    const FileDirection u{nurb.GetUCount(), nurb.GetUOrder(), nurb.GetNurbUType(), nurb.GetUKnotVector(),
                          nurb.GetUKnotCount()};
    const FileDirection v{nurb.GetVCount(), nurb.GetVOrder(), nurb.GetNurbVType(), nurb.GetVKnotVector(),
                          nurb.GetVKnotCount()};
    if (!u.Fits() || !v.Fits() || std::int64_t(u.PointCount) * v.PointCount != points.GetControlPointsCount())
        return false;

    Points.clear();
    // The files' U stays the inner loop, which makes it the host's V, so U and V below are swapped
    // to match.
    for (int row = 0; row < v.GetHostPointCount(); ++row)
        for (int column = 0; column < u.GetHostPointCount(); ++column) {
            const int place = row % v.PointCount * u.PointCount + column % u.PointCount;
            const KOzaVector4& point = points.GetControlPoints()[place];
            // A weight that is zero, negative or not a number becomes 1.
            Points.append({point[0], point[1], point[2], point[3] > 0 ? point[3] : 1});
        }
    U = ToHost(v);
    V = ToHost(u);
    return true;
}
