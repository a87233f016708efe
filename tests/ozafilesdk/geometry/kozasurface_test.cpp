/*
 * Checks how NURBS and patch surfaces keep control points, knots and orders when they are sized,
 * resized, refused a size or copied. The surfaces come from the fixture's manager. Orders are set
 * before InitControlPoints, which gives the knot vectors their length.
 */
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/geometry/kozapatch.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

using namespace ozaplugins_200602;

using KOzaSurfaceTest = SceneTest;

TEST_F(KOzaSurfaceTest, ANurbHasTheKnotsThatItsOrdersCountsAndTypesAskFor) {
    KOzaNurb& nurb = *mManager->CreateKOzaNurb();
    nurb.SetOrder(4, 4);
    EXPECT_EQ(nurb.GetUKnotCount(), 0);
    // Without knots the span count is a fixed -1, not the 0 - 2 * 4 + 1 = -7 that the usual sum
    // would give.
    EXPECT_EQ(nurb.GetUSpanCount(), -1);

    // For order 4 and 6 points, open takes 6 + 4 = 10 knots, closed one more, and periodic 6 + 2 *
    // 4 - 1 = 13. Spans are knots - 2 * 4 + 1, so 13 knots give 6.
    const struct {
        KOzaNurb::ENurbType Type;
        int KnotCount, SpanCount;
    } cases[] = {{KOzaNurb::eOpen, 10, 3}, {KOzaNurb::eClosed, 11, 4}, {KOzaNurb::ePeriodic, 13, 6}};
    for (const auto& [type, knotCount, spanCount] : cases) {
        nurb.InitControlPoints(6, type, 5, KOzaNurb::eOpen);
        EXPECT_EQ(nurb.GetControlPointsCount(), 30);
        EXPECT_EQ(nurb.GetUKnotCount(), knotCount);
        EXPECT_EQ(nurb.GetUSpanCount(), spanCount);
        EXPECT_EQ(nurb.GetVKnotCount(), 9);
        EXPECT_EQ(nurb.GetVMultiplicityVector()[4], 1);
    }

    // Another order asks for more knots than there were.
    nurb.GetVKnotVector()[8] = 7.0;
    // V grows from 5 + 4 = 9 knots to 5 + 20 = 25, and the 7.0 from the old end has to turn up at
    // the new end.
    nurb.SetOrder(4, 20);
    EXPECT_EQ(nurb.GetVKnotCount(), 25);
    EXPECT_EQ(nurb.GetVKnotVector()[24], 7.0);
    // An order beyond reason is refused, and the former one stays.
    nurb.SetOrder(4, ~0u);
    EXPECT_EQ(nurb.GetVOrder(), 20);
}

TEST_F(KOzaSurfaceTest, SizesThatCannotBeLeaveNoSurface) {
    KOzaNurb& nurb = *mManager->CreateKOzaNurb();
    KOzaPatch& patch = *mManager->CreateKOzaPatch();
    // 65536 * 65536 is 0 in 32 bits, and -2 * -3 is a plausible 6, so a check of the product alone
    // would let both through.
    for (const auto& [u, v] : {std::pair(65536, 65536), {-2, -3}, {4, -1}, {0, 5}}) {
        // A valid size comes first, so that the zeros below prove that old points and knots were
        // dropped.
        nurb.InitControlPoints(2, KOzaNurb::eOpen, 2, KOzaNurb::eOpen);
        nurb.InitControlPoints(u, KOzaNurb::eOpen, v, KOzaNurb::ePeriodic);
        patch.InitControlPoints(u, KOzaPatch::eBezier, v, KOzaPatch::eBSpline);
        for (const KOzaSurface* surface :
             {static_cast<KOzaSurface*>(&nurb), static_cast<KOzaSurface*>(&patch)}) {
            EXPECT_EQ(surface->GetControlPointsCount(), 0);
            EXPECT_EQ(surface->GetUCount(), 0);
            EXPECT_EQ(surface->GetVCount(), 0);
        }
        EXPECT_EQ(nurb.GetVKnotCount(), 0);
    }
}

TEST_F(KOzaSurfaceTest, CopiesHaveVectorsOfTheirOwnOrNone) {
    KOzaNurb& source = *mManager->CreateKOzaNurb();
    KOzaNurb& copy = *mManager->CreateKOzaNurb();
    source.SetOrder(3, 2);
    copy = source;
    EXPECT_EQ(copy.GetUOrder(), 3);
    EXPECT_EQ(copy.GetUKnotVector(), nullptr);

    source.InitControlPoints(3, KOzaNurb::eClosed, 2, KOzaNurb::eOpen);
    source.SetStep(5, 6);
    // Three points of order 3, closed, have 3 + 3 + 1 = 7 knots, so this is the last one.
    source.GetUKnotVector()[6] = 4.0;
    source.GetControlPoints()[5] = {1, 2, 3, 4};
    copy = source;
    // Assigning a surface to itself must keep its knots and points, which the lines below still
    // read.
    copy = static_cast<const KOzaNurb&>(copy);
    copy.GetUKnotVector()[6] = 5.0;
    EXPECT_EQ(source.GetUKnotVector()[6], 4.0);
    EXPECT_EQ(copy.GetNurbUType(), KOzaNurb::eClosed);
    EXPECT_EQ(copy.GetVStep(), 6);
    EXPECT_EQ(copy.GetControlPoints()[5][3], 4.0);
}
