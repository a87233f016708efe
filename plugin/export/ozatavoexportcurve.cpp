#include "plugin/export/ozatavoexport.h"

#include "host/api/mfnanimcurve.h"
#include "host/api/mglobal.h"
#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurvefilterconstantkeyreducer.h"
#include "plugin/export/takecurves.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/scripttext.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KFCurve;
using Params = OzaTavoUserParams;

static KTime ToKTime(const MTime& time) {
    KTime result;
    result.SetSecondDouble(time.as(MTime::kSeconds));
    return result;
}

namespace {

/// One side of a host key.
struct HostTangent {
    HostTangent(const MFnAnimCurve& curve, unsigned key, bool arriving) {
        double x = 0, y = 0;
        curve.getTangent(key, x, y, arriving);
        mLength = std::abs(x) > std::numeric_limits<double>::epsilon() ? x : 1;
        mSlope = y / mLength;
    }

    /// The part of the way to the next key that the tangent's handle takes.
    float GetWeight(double secondsBetweenKeys) const { return float(mLength / (3 * secondsBetweenKeys)); }

    double mSlope;
    double mLength; ///< in seconds
};

/// Copies the keys of a host curve with their tangents.
class KeyCopy {
public:
    KeyCopy(const MFnAnimCurve& source, unsigned keyCount, KFCurve& curve, double factor)
        : mSource(source), mCurve(curve), mFactor(factor), mCount(keyCount),
          mIsWeighted(source.isWeighted()) {}

    void CopyAll() {
        const KFCurveModification modification(mCurve);
        mCurve.KeyClear();
        mCurve.ResizeKeyBuffer(int(mCount));
        for (unsigned key = 0; key < mCount; ++key)
            Copy(key);
    }

private:
    void Copy(unsigned key) {
        const KTime time = ToKTime(mSource.time(key));
        const auto value = float(mSource.value(key) * mFactor);
        const MFnAnimCurve::TangentType leaving = mSource.outTangentType(key);
        if (leaving == MFnAnimCurve::kTangentStep || leaving == MFnAnimCurve::kTangentStepNext) {
            const bool isOwnValue = leaving == MFnAnimCurve::kTangentStep;
            mCurve.KeySet(int(key), time, value, kCurveConstant,
                          isOwnValue ? kConstantStandard : kConstantNext);
        } else if (leaving == MFnAnimCurve::kTangentLinear && IsReachedStraight(key)) {
            mCurve.KeySet(int(key), time, value, kCurveLinear);
        } else {
            CopyCubic(key, time, value);
        }
    }

    /// Whether the tangent at the other end of the segment is linear, too.
    bool IsReachedStraight(unsigned key) const {
        return key + 1 == mCount || mSource.inTangentType(key + 1) == MFnAnimCurve::kTangentLinear;
    }

    void CopyCubic(unsigned key, KTime time, float value) {
        const HostTangent leaving(mSource, key, false);
        const float slope = ToSlope(leaving);
        const bool isBroken = slope != ToSlope(HostTangent(mSource, key, true));
        const unsigned mode = isBroken ? kTangeantUserBreak : kTangeantUser;
        if (key + 1 == mCount) {
            mCurve.KeySet(int(key), time, value, kCurveCubic, mode, slope);
            return;
        }

        // A key also holds the tangent that arrives at the next one.
        const HostTangent arriving(mSource, key + 1, true);
        const double seconds =
            mSource.time(key + 1).as(MTime::kSeconds) - mSource.time(key).as(MTime::kSeconds);
        mCurve.KeySet(int(key), time, value, kCurveCubic, mode, slope, ToSlope(arriving),
                      mIsWeighted ? kWeightedAll : 0,
                      mIsWeighted ? leaving.GetWeight(seconds) : kDefaultWeight,
                      mIsWeighted ? arriving.GetWeight(seconds) : kDefaultWeight);
    }

    float ToSlope(const HostTangent& tangent) const { return float(tangent.mSlope * mFactor); }

    const MFnAnimCurve& mSource;
    KFCurve& mCurve;
    const double mFactor;
    const unsigned mCount;
    const bool mIsWeighted;
};

} // namespace

/// Fills a curve with what the host curve shows from its first to its last key. False, and no change, for
/// less than a period.
static bool SampleKeys(const MFnAnimCurve& source, unsigned keyCount, KFCurve& curve, double factor) {
    KTimeList keyTimes;
    for (unsigned key = 0; key < keyCount; ++key)
        keyTimes.push_back(ToKTime(source.time(key)));

    // All curves get their keys at the same times.
    const KTime period = Params::UserParamsRef()->SamplingPeriod(false);
    const KTime start = keyTimes.front() / period * period;
    if (keyTimes.back() < AddSaturated(start, period))
        return false;
    // On a key, the host has to be asked at its own time: the file's may lie a little before a step.
    SampleCurve(curve, GetSampleTimes(start, keyTimes.back(), keyTimes), [&](KTime time) {
        const auto key = unsigned(std::ranges::lower_bound(keyTimes, time) - keyTimes.begin());
        const bool isOnKey = key < keyCount && keyTimes[key] == time;
        return factor *
               source.evaluate(isOnKey ? source.time(key) : MTime(time.GetSecondDouble(), MTime::kSeconds));
    });
    return true;
}

void OzaTavoExport::SetFCurve(const MFnAnimCurve& source, KFCurve& curve, bool resample, double factor) {
    const unsigned keyCount = source.numKeys();
    if (keyCount == 0)
        return;
    if (!resample)
        KeyCopy(source, keyCount, curve, factor).CopyAll();
    else if (!SampleKeys(source, keyCount, curve, factor))
        return;

    if (Params::UserParamsRef()->GetBoolParam(Params::kExportApplyCstKeyRed)) {
        KFCurveFilterConstantKeyReducer reducer;
        reducer.SetKeepFirstAndLastKeys(true);
        reducer.Apply(curve);
    }
}

/// Whether the host turns a node the shortest way from key to key, which no curve of one angle describes.
static bool IsQuaternionCurve(const MFnAnimCurve& curve) {
    MStringArray answer;
    return MGlobal::executeCommand("rotationInterpolation -q " + QuoteText(curve.name()), answer) &&
           answer.length() > 0 && answer[0] == "quaternion";
}

void OzaTavoExport::SetFCurve(const MFnTransform& transform, const char* attribute, KFCurveNode& root,
                              const char* channel, const char* axis, bool resample, double factor) {
    MStatus status;
    const MFnAnimCurve source = FindAnimCurve(transform.findPlug(attribute), &status);
    KFCurveNode* channelNode = root.FindRecursive(channel);
    KFCurveNode* axisNode = channelNode ? channelNode->FindRecursive(axis) : nullptr;
    KFCurve* curve = axisNode ? axisNode->FCurveGet() : nullptr;
    if (status.error() || !curve)
        return;
    const bool isRotation = std::strcmp(channel, "R") == 0;
    SetFCurve(source, *curve, resample || (isRotation && IsQuaternionCurve(source)), factor);
}
