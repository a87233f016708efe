#pragma once

#include "host/api/mfngeometry.h"
#include "ozafilesdk/geometry/kozanurb.h"

/// A NURBS surface as the host takes it. Its U is V in files, and the other way round.
///
/// Points that files leave out, where a direction comes back to its start, are repeated here. A periodic
/// direction whose knots are not evenly spaced can only be open in the host.
struct HostSurface {
    struct Direction {
        MDoubleArray Knots;
        unsigned Degree = 1;
        MFnNurbsSurface::Form Form = MFnNurbsSurface::kOpen;
    };

    /// The points are the surface's own, or those of one of its shapes. False when counts, orders and knots
    /// don't fit each other; then there is nothing to make.
    bool GetNURBData(const ozaplugins_200602::KOzaNurb& nurb,
                     const ozaplugins_200602::KOzaGeometryBase& points);

    MPointArray Points;
    Direction U;
    Direction V;
};
