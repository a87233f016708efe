#pragma once

#include "kbaselib/ksdkvector.h"
#include "kfcurve/kfcurve.h"

namespace ozaplugins_200602_KFCurve {

using ozaplugins_200602::KSdkVector;

/// The slopes of a curve's keys, from one on, which shall outlast a change of the values, times or kinds that
/// they depend on. The number of keys stays.
class KFCurveKeptSlopes {
public:
    explicit KFCurveKeptSlopes(const KFCurve& curve, int first = 0) : mFirst(first) {
        for (int i = first; i < curve.KeyGetCount(); ++i)
            mSlopes.push_back({curve.KeyGetLeftDerivative(i), curve.KeyGetRightDerivative(i)});
    }

    void Restore(KFCurve& curve, float factor = 1.0f) const {
        for (int i = mFirst; i < curve.KeyGetCount(); ++i)
            curve.KeySetSlopes(i, factor * GetArriving(i), factor * GetLeaving(i));
    }
    float GetArriving(int index) const { return mSlopes[index - mFirst].Arriving; }
    float GetLeaving(int index) const { return mSlopes[index - mFirst].Leaving; }

private:
    struct Slopes {
        float Arriving;
        float Leaving;
    };

    int mFirst;
    KSdkVector<Slopes> mSlopes;
};

} // namespace ozaplugins_200602_KFCurve
