#pragma once

#include "kfcurve/kfcurve.h"

#include <vector>

namespace ozaplugins_200602_KFCurve {

/// The times of a curve's keys, in seconds.
inline std::vector<double> GetKeyTimes(const KFCurve& curve) {
    std::vector<double> times;
    for (int i = 0; i < curve.KeyGetCount(); ++i)
        times.push_back(curve.KeyGetTime(i).GetSecondDouble());
    return times;
}

} // namespace ozaplugins_200602_KFCurve
