#pragma once

#include "ozafilesdk/geometry/kozasurface.h"

namespace ozaplugins_200602 {

/// A NURBS surface. The w of a control point is its weight.
///
/// Fill it in this order, since orders, counts and types say how many knots there are:
///
///     nurb->SetOrder(4, 4);
///     nurb->InitControlPoints(uCount, KOzaNurb::eOpen, vCount, KOzaNurb::ePeriodic);
///     // every control point and every knot; multiplicities are 1
class KOzaNurb : public KOzaSurface {
public:
    K_DECLARE_NODE_ATTRIBUTE(KOzaNurb, eNurb)

    enum ENurbType : int { ePeriodic = 0, eClosed = 1, eOpen = 2 };

    explicit KOzaNurb(KOzaSdkManager& manager) : KOzaSurface(manager) {}
    KOzaNurb& operator=(const KOzaNurb&) = default;

    KString GetTypeName() override { return "Nurb"; }

    /// Everything but the geometry part, control points included, becomes that of a new surface.
    void Reset();

    /// An order is the degree + 1. When it rises, the last knot is repeated; an order that needs more knots
    /// than fit changes nothing.
    void SetOrder(unsigned u, unsigned v);
    int GetUOrder() const { return mU.Order; }
    int GetVOrder() const { return mV.Order; }

    /// Replaces control points, knots and multiplicities.
    void InitControlPoints(int uCount, ENurbType uType, int vCount, ENurbType vType);
    ENurbType GetNurbUType() const { return mU.Type; }
    ENurbType GetNurbVType() const { return mV.Type; }

    // Valid until the surface gets other control points or orders, and null without control points.

    double* GetUKnotVector() const { return mU.Knots.GetArray(); }
    double* GetVKnotVector() const { return mV.Knots.GetArray(); }
    int GetUKnotCount() const { return mU.GetKnotCount(); }
    int GetVKnotCount() const { return mV.GetKnotCount(); }
    /// One entry for each control point of the direction.
    int* GetUMultiplicityVector() const { return mU.Multiplicities.GetArray(); }
    int* GetVMultiplicityVector() const { return mV.Multiplicities.GetArray(); }

    /// The stretches between knots, or -1 without control points.
    int GetUSpanCount() const { return GetSpanCount(mU, GetUCount()); }
    int GetVSpanCount() const { return GetSpanCount(mV, GetVCount()); }

    /// Exchanges U and V in everything but the links.
    void SwapUV();
    /// The number that a control point of this surface has after that; others keep theirs.
    int GetSwappedPoint(int point) const;

    // Ask the writer to store KOzaGeometryConverter::FlipNurb in place of the surface.

    void SetApplyFlipUV(bool apply) { mApplyFlipUV = apply; }
    bool GetApplyFlipUV() const { return mApplyFlipUV; }
    void SetApplyFlipLinks(bool apply) { mApplyFlipLinks = apply; }
    bool GetApplyFlipLinks() const { return mApplyFlipLinks; }

private:
    struct Direction {
        int Order = 0;
        ENurbType Type = eOpen;
        KArrayTemplate<double> Knots;
        KArrayTemplate<int> Multiplicities;

        /// The knots that a surface with count control points along the direction has.
        static std::int64_t CountKnots(std::int64_t count, std::int64_t order, ENurbType type);
        int GetKnotCount() const;
        /// False when the knots do not fit.
        bool Init(int count, ENurbType type);
        bool SetOrder(unsigned order);
        void Reset();
    };

    int GetSpanCount(const Direction& direction, int count) const;

    Direction mU;
    Direction mV;
    bool mApplyFlipUV = false;
    bool mApplyFlipLinks = false;
};

} // namespace ozaplugins_200602
