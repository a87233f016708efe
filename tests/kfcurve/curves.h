/*
 * Short ways for curve tests to write times in seconds and to fill a curve from a list of keys,
 * each of which needs only a time and a value.
 */
#pragma once

#include "kfcurve/kfcurve.h"

#include <initializer_list>

namespace ozaplugins_200602_KFCurve {

inline KTime Seconds(double seconds) {
    KTime time;
    time.SetSecondDouble(seconds);
    return time;
}

struct TestKey {
    double Seconds;
    float Value;
    unsigned Interpolation = kCurveCubic;
    unsigned TangeantMode = kTangeantAuto;
    float Right = 0.0f;
    float NextLeft = 0.0f;
};

// Times must ascend, as each key is set just behind the last.
inline void AddKeys(KFCurve& curve, std::initializer_list<TestKey> keys) {
    for (const TestKey& key : keys)
        curve.KeySet(curve.KeyGetCount(), Seconds(key.Seconds), key.Value, key.Interpolation,
                     key.TangeantMode, key.Right, key.NextLeft);
}

} // namespace ozaplugins_200602_KFCurve
