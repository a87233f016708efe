/*
 * Runs the gimbal-killer or the unroll filter on a node between two times, as the global setting
 * selects; any other setting leaves the node untouched.
 */
#include "kfcurve/kfcurvefiltergimblekiller.h"
#include "kfcurve/kfcurvefilterunroll.h"
#include "kfcurve/kfcurveglobal.h"

namespace ozaplugins_200602_KFCurve {

// Taking an rvalue lets the caller pass a temporary filter.
static void Apply(KFCurveFilter&& filter, KFCurveNode* node, KTime start, KTime stop) {
    filter.SetStartTime(start);
    filter.SetStopTime(stop);
    filter.Apply(*node, true);
}

void KFCURVE_ApplyRotationFilter(KFCurveNode* node, KTime start, KTime stop) {
    const int filter = KFCURVE_GetRotationFilterToApply();
    if (filter == kRotationFilterGimbleKiller)
        Apply(KFCurveFilterGimbleKiller(), node, start, stop);
    else if (filter == kRotationFilterUnroll)
        Apply(KFCurveFilterUnroll(), node, start, stop);
}

} // namespace ozaplugins_200602_KFCurve
