#pragma once

#include "kbaselib/karray.h"
#include "kfcurve/kfcurve.h"

/// Makes a curve with few keys follow a reference with many, such as a plot of the same animation.
///
/// Slopes are measured over a delta of time, which must be positive; a threshold is a difference of slopes in
/// value units per second. References are only read. Nodes are worked on curve by curve and must have the
/// same shape.
namespace ozaplugins_200602_KFCurve {

class KFCurveNode;

/// Gives a key the reference's slopes, one for each side, when one of its own differs by more than the
/// threshold.
void KFCURVE_BreakTangentAt(int keyIndex, KFCurve* curve, KFCurve* reference, KTime delta,
                            double slopeThreshold);
void KFCURVE_BreakTangents(KFCurveNode* sparse, KFCurveNode* dense, KTime delta, double slopeThreshold);

/// Adds a key, and breaks its tangent where needed and asked for.
void KFCURVE_IncreaseFidelityAddKey(KTime time, double value, KFCurve* curve, KFCurve* reference,
                                    bool breakTangent, KTime delta, double slopeThreshold);

/// Adds keys where the curve is further from its reference than the tolerance.
///
/// The span is divided into a number of parts, and each that needed a key again, down to 1/120 second. With
/// syncSiblings, sibling curves get a key wherever this one does.
void KFCURVE_IncreaseFidelityRecursive(KTime t0, KTime t1, KFCurve* curve, KFCurve* reference,
                                       double tolerance, int subdivisions, bool breakTangent, KTime delta,
                                       double slopeThreshold, bool syncSiblings,
                                       KArrayTemplate<KFCurve*>* siblingCurves,
                                       KArrayTemplate<KFCurve*>* siblingReferences);

/// The same between all neighbouring keys. The siblings are those of the node's own curve; children are the
/// siblings of each other.
void KFCURVE_IncreaseFidelity(KFCurveNode* sparse, KFCurveNode* dense, double tolerance, int subdivisions,
                              bool breakTangent, KTime delta, double slopeThreshold, bool syncSiblings,
                              KArrayTemplate<KFCurve*>* siblingCurves,
                              KArrayTemplate<KFCurve*>* siblingReferences);

} // namespace ozaplugins_200602_KFCurve
