/*
 * Writes recorded values straight into the key buffers of curves, one curve at a time or three
 * together for a vector. Begin makes room and opens a curve for changes, Add fills one key after
 * another, and End sets the final count and closes it. Clean works on the finished curves, so it
 * comes after End.
 */
#include "ozafilesdk/motion/kozamotionkeys.h"

#include "kfcurve/kfcurvefilterconstantkeyreducer.h"
#include "kfcurve/kfcurvefiltergimblekiller.h"
#include "kfcurve/kfcurvefilterunroll.h"
#include "kfcurve/kfcurveglobal.h"
#include "ozafilesdk/nodes/kozatakenodecontainer.h"

#include <algorithm>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KFCurve;

namespace {

/// By KOzaVectorKeyWriter::EKind.
constexpr const char* kChannels[] = {"T", "R", "S"};

/// What a still value may differ by. Of the units in which places are recorded, metres are the largest.
constexpr double kPlaceTolerance = 0.00009;

} // namespace

bool KOzaKeyWriter::Begin(KFCurve* curve, int keyCount, unsigned interpolation) {
    // On failure the curve has not been opened for changes, so End must not follow.
    if (!curve || !curve->InitBuffers(keyCount))
        return false;
    mCurve = curve;
    mCount = 0;
    // In a constant key, this bit stands for another mode, which occlusion has.
    mKey.Set(KTime(), 0.0f, interpolation, kTangeantAuto, 0.0f, 0.0f);
    curve->KeyModifyBegin();
    return true;
}

bool KOzaVectorKeyWriter::Begin(const KOzaTakeNode& take, EKind kind, int keyCount) {
    const KFCurveNode* channel = take.FindTransformChannel(kChannels[kind]);
    if (!channel)
        return false;
    KFCurve* curves[3];
    for (int i = 0; i < 3; ++i)
        curves[i] = GetComponentCurve(*channel, i, 3);
    return Begin(curves, kind, keyCount);
}

bool KOzaVectorKeyWriter::Begin(KFCurve* const* curves, EKind kind, int keyCount) {
    mKind = kind;
    std::copy_n(curves, 3, mCurves);
    int begun = 0;
    // Stops at the first curve that fails. If that is Z, begun is 2, and the loop below ends Y and
    // then X, so that none stays open for changes.
    while (begun < 3 && mKeys[begun].Begin(mCurves[begun], keyCount))
        ++begun;
    if (begun == 3)
        return true;
    while (begun > 0)
        mKeys[--begun].End();
    return false;
}

void KOzaVectorKeyWriter::End() {
    for (KOzaKeyWriter& keys : mKeys)
        keys.End();
}

void KOzaVectorKeyWriter::Clean() {
    // Angles are filtered before the reducer runs, so that it judges the values that stay.
    if (mKind == eRotation) {
        const int filter = KFCURVE_GetRotationFilterToApply();
        if (filter == kRotationFilterUnroll)
            KFCurveFilterUnroll().Apply(mCurves, 3);
        else if (filter == kRotationFilterGimbleKiller)
            KFCurveFilterGimbleKiller().Apply(mCurves, 3);
    }
    if (!KFCURVE_GetUseConstantKeyReducer())
        return;
    KFCurveFilterConstantKeyReducer reducer;
    reducer.SetKeepOneKey(true);
    // The tolerance is a length, so rotations keep the reducer's own.
    if (mKind != eRotation)
        reducer.SetValueTolerance(kPlaceTolerance);
    reducer.Apply(mCurves, 3);
}

} // namespace ozaplugins_200602
