#pragma once

#include "ozafilesdk/geometry/kozasurfaceevaluator.h"

namespace ozaplugins_200602 {

/// Tessellates surfaces with knots and weights.
///
/// Used as its base is, after the knots and weights were handed over; each stretch between two different
/// knots has as many samples as the evaluation step. Orders go up to 4. The parts in a sample that a mapping
/// gets sum to the weight of the sample, not to 1.
class KOZANURBSurfaceEvaluator : public KOZASurfaceEvaluator {
public:
    enum EAuxSource : int { kWeights = 0, kKnotsU = 1, kKnotsV = 2 };

    /// An array of the caller's with count values: a weight for each control point, or the knots of a
    /// direction. A weight of 0 or less counts as 1. Missing knots repeat the last one, or go on periodically
    /// when the direction is closed. Other kinds are ignored.
    void SetAuxSourceArray(int kind, const double* array, unsigned count);

protected:
    void MakeSamples(int direction, KArrayTemplate<Sample>& samples) const override;
    const double* GetWeights() const override { return mWeights; }

private:
    struct Knots {
        const double* Values = nullptr;
        unsigned Count = 0;
    };

    double GetKnot(int direction, unsigned index) const;
    Sample MakeSample(int direction, unsigned firstPoint, double t) const;

    const double* mWeights = nullptr;
    Knots mKnots[2];
};

KOZANURBSurfaceEvaluator* KOZANURBSurfaceEvaluatorCreate(unsigned uOrder, unsigned vOrder);

} // namespace ozaplugins_200602
