#include "kfcurve/kfcurvefilterunroll.h"

#include "kfcurve/kfcurveglobal.h"
#include "kfcurve/kfcurvelayeralgebra.h"
#include "kfcurve/kfcurverotationkeys.h"

#include <algorithm>
#include <limits>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KFCurveFilterUnroll, KFCurveFilter)

namespace {

enum EError { eNeedRotation = 2, eUnexpected = 3 };

const char* const kErrors[] = {"No key", "Left unchanged", "Need rotation curvenode", "Unexepected"};
const char* const kNeedRotationMessage = "Unroll Filter, Works only on rotation CurveNodes.";

} // namespace

KFCurveFilterUnroll::KFCurveFilterUnroll() : KFCurveFilter("Unroll Filter", kErrors, std::size(kErrors)) {
    Reset();
}

void KFCurveFilterUnroll::Reset() {
    mQualityTolerance = KFCURVE_GetRotationFilterUnrollQuality();
    mTestForPath = KFCURVE_GetRotationFilterUnrollTestForPath();
    KFCurveFilter::Reset();
}

bool KFCurveFilterUnroll::Apply(KFCurve&) { return Fail(eNeedRotation, kNeedRotationMessage); }

bool KFCurveFilterUnroll::Apply(KFCurve** curves, int count) {
    return count == 3 ? DoUnroll(&*KFCurveRotationNode(curves)) : Fail(eNeedRotation, kNeedRotationMessage);
}

bool KFCurveFilterUnroll::DoUnroll(KFCurveNode* node) {
    if (!node || !KFCurveRotationCurves(*node))
        return Fail(eNeedRotation, kNeedRotationMessage);

    const KFCurveRotationCurves curves(*node);
    KFCurveRotationKeys keys(curves);
    if (!keys.CopyFrom(curves, true))
        return Fail(eUnexpected);
    if (keys.GetCount() == 0)
        return Fail(eNoKey, "Unroll Filter, No key to be filtered.");
    const int first = GetStartKey(keys.GetCurve());
    const int last = GetStopKey(keys.GetCurve());

    // The first key of a curve has nothing to follow but 0. Elsewhere, the first key stays.
    KgeRVector reference;
    if (const int usable = keys.FindUsable(first); first > 0 && usable <= last)
        reference = keys.GetAngles(usable);
    for (int i = first; i <= last; ++i) {
        if (!keys.IsUsable(i))
            continue;
        KgeRVector angles = keys.GetAngles(i);
        GetContinuousAngles(angles, angles, reference, node->GetRotationOrder());
        keys.SetAngles(i, angles);
        if (!mTestForPath || InterpolationQualityFactor(reference, angles) >= mQualityTolerance)
            reference = angles;
    }
    if (first != last)
        keys.ReplaceKeysOf(*node, GetStartTime(), GetStopTime());
    return true;
}

double KFCurveFilterUnroll::InterpolationQualityFactor(const KgeRVector& from, const KgeRVector& to) {
    double squareStep = 0.0;
    for (int axis = 0; axis < 3; ++axis)
        squareStep += (from[axis] - to[axis]) * (from[axis] - to[axis]);
    if (squareStep <= std::numeric_limits<double>::epsilon())
        return 100.0;

    KgeRMatrix start, turn;
    KgeQuaternion rotation;
    KmXYZtoR(start, from.x, from.y, from.z);
    KmXYZtoR(turn, to.x, to.y, to.z);
    KmRtoQ(rotation, KmRiR(turn, start, turn));
    const double angle = 2.0 * KmAcos(std::min(rotation.w, 1.0)) * kRadiansToDegrees;
    return angle * angle / squareStep;
}

} // namespace ozaplugins_200602_KFCurve
