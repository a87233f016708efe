/*
 * Keeps the orders, knots and multiplicities of a NURBS surface in step with its grid of control
 * points. Each direction holds its own order, type and arrays, and CountKnots is the one rule for
 * how many knots it needs. Orders come first, since InitControlPoints sizes the knot arrays from
 * them. If either direction cannot be set up, the whole surface is left without points.
 */
#include "ozafilesdk/geometry/kozanurb.h"

#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace ozaplugins_200602 {

K_DEFINE_NODE_ATTRIBUTE(Nurb, eNurb)

// One direction.

std::int64_t KOzaNurb::Direction::CountKnots(std::int64_t count, std::int64_t order, ENurbType type) {
    // 5 control points of order 4 need 12 knots when periodic, 10 when closed and 9 when open.
    switch (type) {
    case ePeriodic:
        return count + 2 * order - 1;
    case eClosed:
        return count + order + 1;
    default:
        return count + order;
    }
}

int KOzaNurb::Direction::GetKnotCount() const {
    // Never more than there are: without control points, none.
    const std::int64_t count = CountKnots(Multiplicities.GetCount(), Order, Type);
    return static_cast<int>(std::clamp<std::int64_t>(count, 0, Knots.GetCount()));
}

bool KOzaNurb::Direction::Init(int count, ENurbType type) {
    Knots.Clear();
    Multiplicities.Clear();
    Type = type;
    const std::int64_t knotCount = CountKnots(count, Order, type);
    // CountKnots works in 64 bits, so a number too large for int is still seen here. Both arrays
    // are empty by now, so a refusal leaves no old knots behind.
    if (count < 1 || knotCount > std::numeric_limits<int>::max())
        return false;

    Knots.SetCount(static_cast<int>(knotCount));
    Multiplicities.SetCount(count);
    std::fill(Multiplicities.begin(), Multiplicities.end(), 1);
    return Knots.GetCount() == knotCount && Multiplicities.GetCount() == count;
}

bool KOzaNurb::Direction::SetOrder(unsigned order) {
    if (order > unsigned(std::numeric_limits<int>::max()))
        return false;

    const int oldCount = Knots.GetCount();
    if (oldCount > 0) {
        const std::int64_t count = CountKnots(Multiplicities.GetCount(), order, Type);
        if (count > std::numeric_limits<int>::max())
            return false;
        // The array does not shrink: a lower order only makes GetKnotCount report fewer, and the
        // old knots count again when the order goes back up.
        Knots.SetCount(std::max(oldCount, static_cast<int>(count)));
        if (Knots.GetCount() < count)
            return false;
        std::fill(Knots.begin() + oldCount, Knots.end(), Knots[oldCount - 1]);
    }
    Order = static_cast<int>(order);
    return true;
}

void KOzaNurb::Direction::Reset() {
    Order = 0;
    Type = eOpen;
    Knots.Clear();
    Multiplicities.Clear();
}

// The surface.

void KOzaNurb::Reset() {
    ResetGrid();
    mU.Reset();
    mV.Reset();
    mApplyFlipUV = mApplyFlipLinks = false;
}

void KOzaNurb::SetOrder(unsigned u, unsigned v) {
    mU.SetOrder(u);
    mV.SetOrder(v);
}

void KOzaNurb::InitControlPoints(int uCount, ENurbType uType, int vCount, ENurbType vType) {
    InitGrid(uCount, vCount);
    // The counts come from the grid, not from the arguments: InitGrid sets them to 0 when it
    // fails, and Init refuses 0.
    if (mU.Init(GetUCount(), uType) && mV.Init(GetVCount(), vType))
        return;

    // What has no knots is no surface.
    InitGrid(0, 0);
    mU.Init(0, uType);
    mV.Init(0, vType);
}

void KOzaNurb::SwapUV() {
    std::swap(mU, mV);
    TransposeGrid();
}

int KOzaNurb::GetSwappedPoint(int point) const {
    const bool isThere = point >= 0 && point < GetControlPointsCount() && GetUCount() > 0;
    // In a grid of 3 by 2, point 4 is (1, 1) and becomes 4 / 3 + 2 * (4 % 3) = 3. The counts must
    // be those before the swap, so ask before calling SwapUV.
    return isThere ? point / GetUCount() + GetVCount() * (point % GetUCount()) : point;
}

int KOzaNurb::GetSpanCount(const Direction& direction, int count) const {
    if (GetControlPointsCount() == 0)
        return -1;
    // 7 control points of order 4 make 7 spans when periodic, 5 when closed and 4 when open.
    switch (direction.Type) {
    case ePeriodic:
        return count;
    case eClosed:
        return count - direction.Order + 2;
    default:
        return count - direction.Order + 1;
    }
}

} // namespace ozaplugins_200602
