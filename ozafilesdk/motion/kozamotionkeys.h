#pragma once

#include "kfcurve/kfcurve.h"
#include "ozafilesdk/nodes/kozatakenode.h"

#include <cfloat>
#include <cmath>

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KTime;
using ozaplugins_200602_KFCurve::KFCurveKey;

/// Whether a curve can hold the number. Files hold texts like "nan" and "1e39", and units make more of them.
inline bool IsKeyValue(double value) { return std::abs(value) <= FLT_MAX; }

/// The same number in the size in which it waits for its key; NaN when no curve can hold it.
inline float ToKeyValue(double value) { return IsKeyValue(value) ? static_cast<float>(value) : NAN; }

/// Fills a curve with recorded values, which come in the order of their times.
///
///     KOzaKeyWriter keys;
///     if (!keys.Begin(curve, frameCount))
///         return false;
///     for (int i = 0; i < frameCount; ++i)
///         keys.Add(start + period * i, values[i]);
///     keys.End();
///
/// The keys are written in place: recordings have millions of them. Until End, the curve must exist and have
/// no other changes.
class KOzaKeyWriter {
public:
    /// Keys are smooth, or, with kCurveConstant, hold the value up to the next key. What the curve had before
    /// goes. False when no memory is left.
    bool Begin(KFCurve* curve, int keyCount, unsigned interpolation = ozaplugins_200602_KFCurve::kCurveCubic);

    /// There must be room. What IsKeyValue refuses repeats the value of the key before, or is 0.
    void Add(KTime time, double value) {
        if (IsKeyValue(value))
            mKey.SetValue(static_cast<float>(value));
        mKey.SetTime(time);
        *mCurve->KeyGetPtr(mCount++) = mKey;
    }

    /// The curve then has the keys that were added.
    void End() { mCurve->KeyModifyEnd(mCount); }

private:
    KFCurve* mCurve = nullptr;
    int mCount = 0;
    KFCurveKey mKey;
};

/// The same for the three curves of a translation, a rotation in degrees, or a scaling.
class KOzaVectorKeyWriter {
public:
    enum EKind : int { eTranslation, eRotation, eScaling };

    /// Fills the node's channel in a take. False when no memory is left.
    bool Begin(const KOzaTakeNode& take, EKind kind, int keyCount);
    /// Fills the curves X, Y and Z, which may belong to nobody yet.
    bool Begin(KFCurve* const* curves, EKind kind, int keyCount);

    void Add(KTime time, const double* values) {
        for (int i = 0; i < 3; ++i)
            mKeys[i].Add(time, values[i]);
    }
    void End();

    /// Afterwards: keeps rotations from turning the long way round, and leaves out keys that add nothing. A
    /// curve that never moves keeps one key. Both are settings of the process.
    void Clean();

private:
    EKind mKind = eTranslation;
    KFCurve* mCurves[3] = {};
    KOzaKeyWriter mKeys[3];
};

} // namespace ozaplugins_200602
