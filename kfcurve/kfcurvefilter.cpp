/*
 * Holds what filters share: a time span, the last error and the walk from nodes or arrays down to
 * single curves. Both walks end in the virtual call for one curve, where a derived filter does its
 * work. One curve's failure doesn't stop the rest.
 */
#include "kfcurve/kfcurvefilter.h"

#include "kfcurve/kfcurvenode.h"

#include <algorithm>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KFCurveFilter, KObject)

static const char* const kKeyErrors[] = {"No key", "Left unchanged"};

KFCurveFilter::KFCurveFilter(const char* name) : KFCurveFilter(name, kKeyErrors, std::size(kKeyErrors)) {}

KFCurveFilter::KFCurveFilter(const char* name, const char* const* errorTable, int errorCount)
    : mName(name), mError(errorTable, errorCount) {}

void KFCurveFilter::Reset() {
    mStartTime = kMinusInfinity;
    mStopTime = kPlusInfinity;
}

bool KFCurveFilter::Apply(KFCurveNode& node, bool recursive) {
    // This call is virtual too, so a filter that sets itself up per node does so for every child.
    for (int i = 0; recursive && i < node.GetCount(); ++i)
        Apply(*node.Get(i), true);
    if (KFCurve* curve = node.FCurveGet())
        Apply(*curve);
    return true;
}

bool KFCurveFilter::Apply(KFCurve** curves, int count) {
    for (int i = 0; i < count; ++i)
        Apply(*curves[i]);
    return true;
}

int KFCurveFilter::GetStartKey(const KFCurve& curve) const {
    if (curve.KeyGetCount() == 0)
        return -1;
    // KeyFind can fall between two keys; the cast then takes the earlier, so 2.5 gives key 2.
    return static_cast<int>(curve.KeyFind(std::max(mStartTime, curve.KeyGetTime(0))));
}

int KFCurveFilter::GetStopKey(const KFCurve& curve) const {
    const int last = curve.KeyGetCount() - 1;
    return last < 0 ? -1 : static_cast<int>(curve.KeyFind(std::min(mStopTime, curve.KeyGetTime(last))));
}

bool KFCurveFilter::Fail(int errorId, const char* message) {
    mError.SetLastError(errorId, message ? message : mError.GetErrorString(errorId));
    return false;
}

} // namespace ozaplugins_200602_KFCurve
