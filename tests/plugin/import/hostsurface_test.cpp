/*
 * Checks that surfaces survive the way through a file, and that HostSurface turns down SDK
 * surfaces whose counts or knots contradict each other. The first test makes a tube in the host in
 * each of three forms and compares what a first and a second trip leave of it. The second calls
 * GetNURBData directly and spoils one number after another of the same surface.
 */
#include "plugin/import/hostsurface.h"
#include "tests/plugin/import/roundtripscene.h"

#include <gmock/gmock.h>

#include <cmath>

using namespace ozaplugins_200602;
using testing::HasSubstr;

namespace {

class HostSurfaceTest : public RoundTripScene {
protected:
    /// All that the host knows of a surface.
    static std::vector<double> Describe(const char* name) {
        const MFnNurbsSurface surface(FindPath(name));
        // The test reads these by position: entry 0 is the point count along u and entry 4 the
        // form there.
        std::vector<double> numbers{double(surface.numCVsInU()), double(surface.numCVsInV()),
                                    double(surface.degreeU()),   double(surface.degreeV()),
                                    double(surface.formInU()),   double(surface.formInV())};
        MDoubleArray knots[2];
        surface.getKnotsInU(knots[0]);
        surface.getKnotsInV(knots[1]);
        for (const MDoubleArray& each : knots)
            numbers.insert(numbers.end(), each.begin(), each.end());
        for (int u = 0; u < surface.numCVsInU(); ++u)
            for (int v = 0; v < surface.numCVsInV(); ++v) {
                MPoint point;
                surface.getCV(u, v, point);
                numbers.insert(numbers.end(), {point.x, point.y, point.z, point.w});
            }
        return numbers;
    }
};

} // namespace

TEST_F(HostSurfaceTest, RationalClosedAndPeriodicSurfacesStayThemselves) {
    constexpr int kSpans = 12, kDegree = 3, kAcross = 4;
    for (const auto form : {MFnNurbsSurface::kOpen, MFnNurbsSurface::kClosed, MFnNurbsSurface::kPeriodic}) {
        tavo::GetScene().Clear();
        // The first direction goes round, in steps that no decimal number tells exactly.
        const int own = form == MFnNurbsSurface::kPeriodic ? kSpans : kSpans + kDegree - 1;
        // A periodic tube has 12 points of its own, so rows 12 to 14 repeat rows 0 to 2. The other
        // forms have 14, and only row 14 falls on row 0, which closes the loop.
        MPointArray points;
        for (int u = 0; u < kSpans + kDegree; ++u)
            for (int v = 0; v < kAcross; ++v)
                points.append({std::cos(u % own), std::sin(u % own), double(v), 1 + u % own * 0.25});
        // 15 points of degree 3 take 15 + 3 - 1 = 17 knots here, which run evenly from -2/12 to
        // 14/12.
        MDoubleArray knots;
        for (int i = 0; i < kSpans + 2 * kDegree - 1; ++i)
            knots.append((i - kDegree + 1) / double(kSpans));
        const MObject tube = MFnNurbsSurface().create(points, knots, {0, 0, 0, 1, 1, 1}, kDegree, kDegree,
                                                      form, MFnNurbsSurface::kOpen, true);
        MFnDependencyNode(tube).setName("tube");

        GoRound();
        const std::vector<double> first = Describe("tube");
        EXPECT_EQ(first[0], kSpans + kDegree);
        EXPECT_EQ(first[4], form);
        MPoint point;
        MFnNurbsSurface(FindPath("tube")).getCV(kSpans + kDegree - 1, 1, point);
        EXPECT_EQ(point, points[(kSpans + kDegree - 1) * kAcross + 1]);
        GoRound();
        // The second trip must repeat the first exactly, so nothing may drift by rounding.
        EXPECT_EQ(Describe("tube"), first);
    }
}

TEST_F(HostSurfaceTest, SurfacesWhoseNumbersDontFitAreLeftOut) {
    KOzaNurb* nurb = writer.CreateKOzaNurb();
    nurb->SetOrder(4, 4);
    nurb->InitControlPoints(4, KOzaNurb::ePeriodic, 4, KOzaNurb::eOpen);
    for (int i = 0; i < nurb->GetUKnotCount(); ++i)
        nurb->GetUKnotVector()[i] = i;
    for (int i = 0; i < nurb->GetVKnotCount(); ++i)
        nurb->GetVKnotVector()[i] = i / 4;
    HostSurface surface;
    ASSERT_TRUE(surface.GetNURBData(*nurb, *nurb));
    // The SDK's U ends up in V: its 4 periodic points gain 3 repeated ones for degree 3, which
    // makes 7 by 4.
    EXPECT_EQ(surface.Points.length(), 7u * 4);
    EXPECT_EQ(surface.V.Form, MFnNurbsSurface::kPeriodic);

    // A shape with points of its own number, unsorted knots, and more to repeat than there is.
    KOzaNurb* other = writer.CreateKOzaNurb();
    other->InitControlPoints(2, KOzaNurb::eOpen, 2, KOzaNurb::eOpen);
    EXPECT_FALSE(surface.GetNURBData(*nurb, *other));
    // Still ascending but no longer even, so the surface passes as an open one. With 100 the next
    // knot is smaller, and it is refused.
    nurb->GetUKnotVector()[3] = 2.5;
    EXPECT_TRUE(surface.GetNURBData(*nurb, *nurb));
    EXPECT_EQ(surface.V.Form, MFnNurbsSurface::kOpen);
    nurb->GetUKnotVector()[3] = 100;
    EXPECT_FALSE(surface.GetNURBData(*nurb, *nurb));
    nurb->SetOrder(4000, 4);
    EXPECT_FALSE(surface.GetNURBData(*nurb, *nurb));
}
