/*
 * Checks the functions that bring a curve with few keys closer to a dense plot, by breaking
 * tangents at corners and by adding keys where the two differ. The fixture holds both curves, and
 * Refine runs the recursive function on them directly. The last two tests copy curves into node
 * trees instead, to cover siblings and trees of different shape.
 */
#include "kfcurve/kfcurvefidelity.h"

#include "tests/kfcurve/nodes.h"

#include <cmath>
#include <gtest/gtest.h>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

namespace {

// The step between two plotted keys, also passed to the functions as their smallest time step.
const KTime kDelta(KTime::kTicksPerSecond / 120);

/// A dense plot of two periods of a sine in two seconds, and a curve with keys at the ends only.
class Fidelity : public testing::Test {
protected:
    Fidelity() {
        // The index runs one step past both ends of the span from 0 to 2 seconds, so the plot also
        // has keys just outside it. 120 steps make one period.
        for (int i = -1; i <= 241; ++i)
            mDense.KeyAppendFast(kDelta * i, static_cast<float>(10 * std::sin(i * M_PI / 60)));
        AddKeys(mSparse, {{0, 0}, {2, 0}});
    }

    // Changes mSparse in place. By default it works on the whole span between the two sparse keys.
    void Refine(int subdivisions, KTime start = KTime(0), KTime stop = Seconds(2)) {
        KFCURVE_IncreaseFidelityRecursive(start, stop, &mSparse, &mDense, 0.25, subdivisions, true, kDelta, 1,
                                          false, nullptr, nullptr);
    }

    KFCurve mDense;
    KFCurve mSparse;
};

} // namespace

TEST_F(Fidelity, BreaksTangentsWhereSlopesDiffer) {
    KFCurve corner;
    AddKeys(corner, {{0, 0, kCurveLinear}, {1, 10, kCurveLinear}, {2, 0, kCurveLinear}});
    KFCurve curve;
    AddKeys(curve, {{0, 0}, {1, 10}, {2, 0}});

    // None of these calls may touch the key: the first has no time step, the second a limit above
    // the slopes of 10 and -10, and the third an index beyond the three keys.
    KFCURVE_BreakTangentAt(1, &curve, &corner, KTime(0), 1);
    KFCURVE_BreakTangentAt(1, &curve, &corner, kDelta, 10.5);
    KFCURVE_BreakTangentAt(3, &curve, &corner, kDelta, 1);
    EXPECT_EQ(curve.KeyGetTangeantMode(1), kTangeantAuto);

    // With a limit of 1 the corner counts. The key takes the slope of each side, measured one step
    // away from it: up 10 per second, then down 10.
    KFCURVE_BreakTangentAt(1, &curve, &corner, kDelta, 1);
    EXPECT_EQ(curve.KeyGetTangeantMode(1), kTangeantUserBreak);
    EXPECT_NEAR(curve.KeyGetLeftDerivative(1), 10, 1e-3);
    EXPECT_NEAR(curve.KeyGetRightDerivative(1), -10, 1e-3);
}

TEST_F(Fidelity, AddsKeysUntilTheCurveFollows) {
    // The middle of the span lies on the curve already, so halves alone would find nothing.
    Refine(3);
    // A third of the span is 2/3 seconds, where the sine is at -8.66 and the sparse curve at 0, so
    // three parts do find a difference.
    EXPECT_GT(mSparse.KeyGetCount(), 2);
    // The recursion has to end before keys come as close as one step, and the new keys must lie on
    // the plot.
    for (int i = 1; i < mSparse.KeyGetCount(); ++i) {
        EXPECT_GT(mSparse.KeyGetTime(i) - mSparse.KeyGetTime(i - 1), kDelta);
        EXPECT_NEAR(mSparse.KeyGetValue(i), mDense.Evaluate(mSparse.KeyGetTime(i)), 1e-5);
    }
}

TEST_F(Fidelity, AddsNothingWithoutASpanOrParts) {
    // A single part has no inner point to compare. The second call runs backwards, and the third
    // splits three steps into parts of one step, too short for another key.
    Refine(1);
    Refine(3, Seconds(2), Seconds(0));
    Refine(3, Seconds(0.5), Seconds(0.5) + kDelta * 3);
    EXPECT_EQ(mSparse.KeyGetCount(), 2);
}

TEST_F(Fidelity, SiblingsGetTheSameKeys) {
    const KFCurveNodeOwner dense(CreateNode("Vector", KDataTypeVector::DataType, {}));
    for (const bool syncSiblings : {false, true}) {
        // Built anew for each pass, because the refinement changes its curves.
        const KFCurveNodeOwner sparse(CreateNode("Vector", KDataTypeVector::DataType, {}));
        dense->Get(0)->FCurveGet()->CopyFrom(mDense);
        sparse->Get(0)->FCurveGet()->CopyFrom(mSparse);
        KFCURVE_IncreaseFidelity(sparse.get(), dense.get(), 0.25, 3, true, kDelta, 1, syncSiblings, nullptr,
                                 nullptr);
        const int keyCount = sparse->Get(0)->FCurveGet()->KeyGetCount();
        EXPECT_GT(keyCount, 2);
        // The third curve starts empty. With syncing it gets the added keys, but not the two that
        // the first curve had from the start.
        EXPECT_EQ(sparse->Get(2)->FCurveGet()->KeyGetCount(), syncSiblings ? keyCount - 2 : 0);
    }
}

TEST_F(Fidelity, NodesOfOtherShapeStayAsTheyAre) {
    const KFCurveNodeOwner vector(CreateNode("Vector", KDataTypeVector::DataType, {}));
    const KFCurveNodeOwner number(CreateNode("Number", KDataTypeNumber::DataType, {}));
    vector->Get(0)->FCurveGet()->CopyFrom(mSparse);
    number->FCurveGet()->CopyFrom(mDense);
    // One tree keeps its curves in children and the other has a single curve of its own, so there
    // are no pairs to compare and both calls must leave the tree alone.
    KFCURVE_BreakTangents(vector.get(), number.get(), kDelta, 1);
    KFCURVE_IncreaseFidelity(vector.get(), number.get(), 0.25, 3, true, kDelta, 1, false, nullptr, nullptr);
    EXPECT_EQ(vector->KeyGetCount(true), 2);
    EXPECT_EQ(vector->Get(0)->FCurveGet()->KeyGetTangeantMode(0), kTangeantAuto);
}
