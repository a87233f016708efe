/*
 * Adds keys to a sparse curve, and breaks tangents, where it strays from a dense reference. The
 * node functions walk two trees side by side and hand each pair of curves on. For every span
 * between keys, the recursive function measures the deviation part by part, adds a key with the
 * reference's value where it is too large, and then refines around that key. Sibling curves and
 * their references travel in two arrays in which equal indices belong together.
 */
#include "kfcurve/kfcurvefidelity.h"

#include "kfcurve/kfcurvedeviation.h"
#include "kfcurve/kfcurvenode.h"
#include "kfcurve/kfcurverebuild.h"

#include <algorithm>
#include <cmath>

namespace ozaplugins_200602_KFCurve {

namespace {

/// The largest difference between two times, between which the curve has no key.
double GetDeviation(const KFCurve& curve, const KFCurve& reference, KTime start, KTime stop) {
    double largest = 0.0;
    int curveHint = 0, referenceHint = 0;
    while (start < stop) {
        // GetLargestDifference allows no key inside its span, so the span is split at the
        // reference's keys: from 0 to 10 with keys at 4 and 7 it takes 0 to 4, 4 to 7 and 7 to 10.
        // Searching from one tick later skips a key at the start itself, which would otherwise
        // stop the loop from advancing.
        const int next = reference.KeyFindAtOrAfter(start + KTime(1), &referenceHint);
        const KTime end = next < reference.KeyGetCount() ? std::min(reference.KeyGetTime(next), stop) : stop;
        largest =
            std::max(largest, GetLargestDifference(curve, reference, start, end, &curveHint, &referenceHint));
        start = end;
    }
    return largest;
}

} // namespace

void KFCURVE_BreakTangentAt(int keyIndex, KFCurve* curve, KFCurve* reference, KTime delta,
                            double slopeThreshold) {
    if (!curve || !reference || delta <= KTime(0) || keyIndex < 0 || keyIndex >= curve->KeyGetCount())
        return;

    const KTime time = curve->KeyGetTime(keyIndex);
    const double value = curve->KeyGetValue(keyIndex);
    const double seconds = delta.GetSecondDouble();
    double left = 0.0, right = 0.0;
    bool differs = false;
    if (keyIndex > 0) {
        // The slope runs from the reference to the key's own value: a value of 5 and a reference
        // of 4.8 a tenth of a second earlier give 2 per second. The first key has no left side to
        // compare, and the last no right side.
        left = (value - reference->Evaluate(time - delta)) / seconds;
        differs |= std::abs(left - curve->KeyGetLeftDerivative(keyIndex)) > slopeThreshold;
    }
    if (keyIndex < curve->KeyGetCount() - 1) {
        right = (reference->Evaluate(time + delta) - value) / seconds;
        differs |= std::abs(right - curve->KeyGetRightDerivative(keyIndex)) > slopeThreshold;
    }
    // One side beyond the threshold is enough to replace both slopes.
    if (!differs)
        return;

    curve->KeySetTangeantMode(keyIndex, kTangeantUserBreak);
    curve->KeySetLeftDerivative(keyIndex, static_cast<float>(left));
    curve->KeySetRightDerivative(keyIndex, static_cast<float>(right));
}

void KFCURVE_BreakTangents(KFCurveNode* sparse, KFCurveNode* dense, KTime delta, double slopeThreshold) {
    if (!sparse || !dense || delta <= KTime(0) || sparse->GetCount() != dense->GetCount())
        return;
    // A node with a curve is not searched for children. When the other node has no curve, the null
    // reference makes each call return without a change.
    if (KFCurve* curve = sparse->FCurveGet()) {
        for (int i = 0; i < curve->KeyGetCount(); ++i)
            KFCURVE_BreakTangentAt(i, curve, dense->FCurveGet(), delta, slopeThreshold);
        return;
    }
    for (int i = 0; i < sparse->GetCount(); ++i)
        KFCURVE_BreakTangents(sparse->Get(i), dense->Get(i), delta, slopeThreshold);
}

void KFCURVE_IncreaseFidelityAddKey(KTime time, double value, KFCurve* curve, KFCurve* reference,
                                    bool breakTangent, KTime delta, double slopeThreshold) {
    if (!curve)
        return;
    // What was fitted on the far sides of the neighbours stays.
    const int formerCount = curve->KeyGetCount();
    // The outer slopes are read before the insertion, because afterwards the indices from next on
    // have moved by one.
    const int next = curve->KeyFindAtOrAfter(time);
    const float arriving = next > 0 ? curve->KeyGetLeftDerivative(next - 1) : 0.0f;
    const float leaving = next < formerCount ? curve->KeyGetRightDerivative(next) : 0.0f;
    const int key = curve->KeyInsertValue(time, static_cast<float>(value));
    if (key < 0)
        return;
    // An unchanged count means that no key was added, so the neighbours are left alone. Otherwise
    // the key before gets its left slope back and keeps the right one it has now; below, the key
    // behind gets the reverse.
    if (key > 0 && curve->KeyGetCount() > formerCount)
        curve->KeySetSlopes(key - 1, arriving, curve->KeyGetRightDerivative(key - 1));
    // True only if a former key follows: with 2 keys before, a new key at index 1 has a neighbour
    // at 2, while one at index 2 is the last.
    if (key < formerCount && curve->KeyGetCount() > formerCount)
        curve->KeySetSlopes(key + 1, curve->KeyGetLeftDerivative(key + 1), leaving);
    if (breakTangent)
        KFCURVE_BreakTangentAt(key, curve, reference, delta, slopeThreshold);
}

void KFCURVE_IncreaseFidelityRecursive(KTime t0, KTime t1, KFCurve* curve, KFCurve* reference,
                                       double tolerance, int subdivisions, bool breakTangent, KTime delta,
                                       double slopeThreshold, bool syncSiblings,
                                       KArrayTemplate<KFCurve*>* siblingCurves,
                                       KArrayTemplate<KFCurve*>* siblingReferences) {
    constexpr KTime shortestStep(KTime::kTicksPerSecond / 120);
    if (t1 <= t0 || !curve || !reference || subdivisions < 2)
        return;
    // Each level divides its span again until the step is too short. One second in 4 parts has
    // steps of 0.25, then 0.0625, then about 0.0156 seconds; the next, about 0.0039, is below
    // 1/120 and ends the recursion.
    const KTime step = (t1 - t0) / KTime(subdivisions);
    if (step <= shortestStep)
        return;

    const auto addKey = [&](KTime time, KFCurve* to, KFCurve* from) {
        KFCURVE_IncreaseFidelityAddKey(time, from->Evaluate(time), to, from, breakTangent, delta,
                                       slopeThreshold);
    };
    const auto refine = [&](KTime start, KTime stop) {
        KFCURVE_IncreaseFidelityRecursive(start, stop, curve, reference, tolerance, subdivisions,
                                          breakTangent, delta, slopeThreshold, syncSiblings, siblingCurves,
                                          siblingReferences);
    };

    for (int i = 1; i < subdivisions; ++i) {
        const KTime time = t0 + step * i;
        // There is one inner time fewer than there are parts, so the last check covers the last
        // two parts and whatever the division left over. From 0 to 1 second in 4 parts, the checks
        // cover 0 to 0.25, 0.25 to 0.5 and 0.5 to 1.
        const KTime end = i == subdivisions - 1 ? t1 : time;
        if (!(GetDeviation(*curve, *reference, time - step, end) > tolerance))
            continue;

        addKey(time, curve, reference);
        // Siblings get the key even if they are within the tolerance themselves, each with the
        // value of its own reference. One without a reference is skipped.
        if (syncSiblings && siblingCurves && siblingReferences)
            for (int j = 0; j < siblingCurves->GetCount(); ++j)
                if (KFCurve* from = (*siblingReferences)[j])
                    addKey(time, (*siblingCurves)[j], from);

        // The key has to be in place first, as it changes the curve that is measured on both sides
        // of it.
        refine(time - step, time);
        if (i == subdivisions - 1)
            refine(time, t1);
    }
}

void KFCURVE_IncreaseFidelity(KFCurveNode* sparse, KFCurveNode* dense, double tolerance, int subdivisions,
                              bool breakTangent, KTime delta, double slopeThreshold, bool syncSiblings,
                              KArrayTemplate<KFCurve*>* siblingCurves,
                              KArrayTemplate<KFCurve*>* siblingReferences) {
    if (!sparse || !dense || sparse->GetCount() != dense->GetCount())
        return;
    if (KFCurve* curve = sparse->FCurveGet()) {
        // Keys that are added on the way are passed as well, and the spans behind them refined again.
        KFCurveRebuild rebuild(*curve);
        // The former keys mark the ends of the spans while the curve grows, so next and i count in
        // different lists. With former keys at 0 and 1 second and one added at 0.5, i passes 0 and
        // 0.5 and stops at 1.
        const KFCurve& former = rebuild.GetFormer();
        int i = 0;
        for (int next = 1; next < former.KeyGetCount(); ++next) {
            rebuild.RestoreKeys(next + 2);
            for (; curve->KeyGetTime(i) < former.KeyGetTime(next); ++i)
                KFCURVE_IncreaseFidelityRecursive(curve->KeyGetTime(i), curve->KeyGetTime(i + 1), curve,
                                                  dense->FCurveGet(), tolerance, subdivisions, breakTangent,
                                                  delta, slopeThreshold, syncSiblings, siblingCurves,
                                                  siblingReferences);
        }
        return;
    }

    for (int i = 0; i < sparse->GetCount(); ++i) {
        // Each child gets arrays of its own that leave out the child itself. A pair is added only
        // when both curves exist, which keeps the indices of the arrays in step. A child without a
        // curve makes no use of them and builds new ones for its own children.
        KArrayTemplate<KFCurve*> otherCurves, otherReferences;
        for (int j = 0; syncSiblings && j < sparse->GetCount(); ++j) {
            KFCurve* curve = sparse->Get(j)->FCurveGet();
            KFCurve* reference = dense->Get(j)->FCurveGet();
            if (j != i && curve && reference) {
                otherCurves.Add(curve);
                otherReferences.Add(reference);
            }
        }
        KFCURVE_IncreaseFidelity(sparse->Get(i), dense->Get(i), tolerance, subdivisions, breakTangent, delta,
                                 slopeThreshold, syncSiblings, &otherCurves, &otherReferences);
    }
}

} // namespace ozaplugins_200602_KFCurve
