#pragma once

#include "kfcurve/kfcurve.h"

#include <algorithm>
#include <memory>

namespace ozaplugins_200602_KFCurve {

/// Lets keys be added all along a curve, in the order of time, at a cost that does not grow with its length.
///
/// Each added key moves those behind it. So the curve starts over without keys, and gets them back shortly
/// before their time; the last ones come back when this object dies.
class KFCurveRebuild {
public:
    explicit KFCurveRebuild(KFCurve& curve) : mModification(curve), mCurve(curve), mFormer(curve.Copy()) {
        mCurve.KeyClear();
    }
    ~KFCurveRebuild() { RestoreKeys(mFormer->KeyGetCount()); }

    /// The curve as it was.
    const KFCurve& GetFormer() const { return *mFormer; }

    /// Gives back that many of the former keys. The tangents of a segment depend on the key behind it, too.
    void RestoreKeys(int count) {
        for (; mRestoredCount < std::min(count, mFormer->KeyGetCount()); ++mRestoredCount)
            mCurve.KeyAppend(mFormer->KeyGetTime(mRestoredCount), mFormer.get(), mRestoredCount);
    }

private:
    KFCurveModification mModification;
    KFCurve& mCurve;
    std::unique_ptr<KFCurve> mFormer;
    int mRestoredCount = 0;
};

} // namespace ozaplugins_200602_KFCurve
