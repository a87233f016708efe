#pragma once

namespace ozaplugins_200602_KFCurve {

/// Tells whether a curve or node still lives after a call that may have destroyed it. Lives on the stack.
///
/// Every event may end in a callback that destroys what it was raised on, so whoever raises one and goes on
/// with the curve or node watches it.
class KFCurveWatch {
public:
    explicit KFCurveWatch(const void* watched) : mWatched(watched), mPrevious(smTop) { smTop = this; }
    ~KFCurveWatch() { smTop = mPrevious; }
    KFCurveWatch(const KFCurveWatch&) = delete;
    KFCurveWatch& operator=(const KFCurveWatch&) = delete;

    bool IsAlive() const { return mWatched != nullptr; }

    /// What the destructors begin with.
    static void TellOfEnd(const void* destroyed) {
        for (KFCurveWatch* watch = smTop; watch; watch = watch->mPrevious)
            if (watch->mWatched == destroyed)
                watch->mWatched = nullptr;
    }

private:
    const void* mWatched;
    KFCurveWatch* mPrevious;
    static inline constinit KFCurveWatch* smTop = nullptr;
};

} // namespace ozaplugins_200602_KFCurve
