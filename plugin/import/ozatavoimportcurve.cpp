/*
 * Writes animation curves of the file to attributes of the host. A plug is first traced to the
 * character node that may feed it, then gets its own or a new host curve, with locks, drivers and
 * missing keyability dealt with on the way. KeyWriter then replaces the keys: it samples curves
 * with TCB keys and translates others key by key, converting values, times and slopes between the
 * units of both sides. The answer to the question about locked attributes is kept in the importer,
 * so it carries over from one attribute to the next.
 */
#include "plugin/import/ozatavoimport.h"

#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurveutils.h"
#include "plugin/optioncontrols.h"
#include "plugin/ozatavodialogs.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/ozatavoutility.h"
#include "plugin/scripttext.h"

#include <cmath>
#include <limits>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KFCurve;
using Params = OzaTavoUserParams;

// Script commands need a name that is unique in the scene, which the plain name of a plug need not
// be.
static MString GetScriptName(const MPlug& plug) {
    MString name;
    OzaTavoUtility::GetPlugUniqueName(plug, name);
    return name;
}

/// The first text that a script statement answers; "" when there is none.
static MString AskFirst(const MString& query) {
    const auto answer = Ask<MStringArray>(query);
    return answer && answer->length() > 0 ? (*answer)[0] : MString();
}

// Attributes.

MPlug OzaTavoImport::FindAnimatedPlug(const MFnDependencyNode& node, const char* attribute) {
    MStatus status;
    const MPlug plug = node.findPlug(attribute, &status);
    // On failure the plug is null, and callers are expected to test for that.
    return status.error() ? plug : FindAnimatedPlug(plug);
}

// An attribute in a character set takes its animation from the character node, so the keys belong
// on the plug there. The array may be indexed because connectedTo answers true only when it found
// a source.
MPlug OzaTavoImport::FindAnimatedPlug(const MPlug& plug) {
    MPlugArray sources;
    const bool isInCharacter =
        plug.connectedTo(sources, true, false) && sources[0].node().hasFn(MFn::kCharacter);
    return isInCharacter ? sources[0] : plug;
}

// Redirects to a character's plug before writing. The overload that takes a plug does not do this,
// so its callers get exactly the plug they name.
MStatus OzaTavoImport::SetTavoCurve(const MFnDependencyNode& node, const char* attribute, KFCurve& curve,
                                    MFnAnimCurve::AnimCurveType type, double divisor) {
    const MPlug plug = FindAnimatedPlug(node, attribute);
    return plug.isNull() ? MStatus(MStatus::kFailure) : SetTavoCurve(plug, curve, type, divisor);
}

/// Says that an attribute takes nothing from the file, and why.
static KString MakeRefusal(const MPlug& plug, const char* reason, bool hasKeys) {
    return KString(plug.name().asChar()) + reason + (hasKeys ? sgAnimationData : sgData);
}

void OzaTavoImport::LogDrivenKeys(const MPlug& plug, const KFCurve& curve) {
    if (curve.KeyGetCount() > 0)
        *mLog += MakeRefusal(plug, sgDrivenAttribute, true);
}

bool OzaTavoImport::HasProtectedDriver(const MPlug& plug, const KFCurve& curve) {
    if (!Params::UserParamsRef()->GetBoolParam(Params::kProtectDrivenKeys))
        return false;
    const MString driver = AskFirst("setDrivenKeyframe -q -cd " + QuoteText(GetScriptName(plug)));
    // The command answers with this very text when nothing drives the attribute, so it is compared
    // literally. An empty answer counts the same.
    const bool isDriven = driver.length() > 0 && driver != "No drivers.";
    if (isDriven)
        LogDrivenKeys(plug, curve);
    return isDriven;
}

/// Whether another plug feeds this one or the compound that holds it.
static bool IsDriven(const MPlug& plug) {
    MPlugArray sources;
    MStatus status;
    // An attribute that is not part of a compound has no parent, and the status says so.
    const MPlug compound = plug.parent(&status);
    return plug.connectedTo(sources, true, false) ||
           (!status.error() && compound.connectedTo(sources, true, false));
}

/// Unlocks a plug and, where that is not enough, the compound that holds it.
static void Unlock(MPlug plug) {
    // The rotation of a joint about an axis is locked as long as the axis isn't free.
    MStatus status;
    MFnIkJoint joint(plug.node(), &status);
    if (!status.error()) {
        bool isFree[3] = {};
        joint.getDegreesOfFreedom(isFree[0], isFree[1], isFree[2]);
        constexpr const char* kAxes[] = {"rotateX", "rotateY", "rotateZ"};
        // Frees just the axis that the plug stands for. For rotateY, the flags 1, 0, 1 become 1,
        // 1, 1, while for other attributes of a joint they stay as they were.
        for (int axis = 0; axis < 3; ++axis)
            isFree[axis] |= plug == joint.findPlug(kAxes[axis]);
        joint.setDegreesOfFreedom(isFree[0], isFree[1], isFree[2]);
    }
    plug.setLocked(false);
    MPlug compound = plug.parent(&status);
    // A child still reads as locked after its own lock is gone when the lock sits on the compound.
    if (plug.isLocked() && !status.error())
        compound.setLocked(false);
}

// Finds or makes the host curve for a plug and hands it to the overload that writes keys. Without
// keys in the file, no curve is made and the curve's value is set on the plug instead. The result
// is a failure only if there were keys to write and nowhere to put them, or if the lookup failed.
MStatus OzaTavoImport::SetTavoCurve(const MPlug& plug, KFCurve& curve, MFnAnimCurve::AnimCurveType type,
                                    double divisor) {
    MStatus status;
    MFnAnimCurve hostCurve(plug, &status);
    if (HasProtectedDriver(plug, curve))
        return status;
    // kNotFound only means that the plug has no curve yet, which is no obstacle.
    if (status.error() && status != MStatus::kNotFound)
        return MStatus::kFailure;

    // The plug's own curve, or a new one.
    const bool hasKeys = curve.KeyGetCount() > 0;
    // Can be called twice because it shares the status: an error left by the lookup or by a
    // refused creation makes it try to create the curve again, while a curve that was found is
    // used as it is.
    const auto makeCurve = [&] {
        if (hasKeys && status.error())
            hostCurve.create(plug, type, nullptr, &status);
        return hasKeys && !status.error();
    };
    if (makeCurve())
        return SetTavoCurve(hostCurve, curve, type, divisor);

    // What keeps it from having one may be a lock.
    if (plug.isLocked() && MayUnlock(MakeRefusal(plug, sgLockedAttribute, hasKeys))) {
        Unlock(plug);
        if (makeCurve())
            return SetTavoCurve(hostCurve, curve, type, divisor);
    }
    if (!plug.isKeyable())
        Warn(sgImportWarning, {MakeRefusal(plug, sgNonKeyableAttribute, hasKeys)}, &mNonKeyableWarning);
    else if (IsDriven(plug))
        LogDrivenKeys(plug, curve);
    // What a character node feeds refuses values.
    if (!hasKeys && plug.node().hasFn(MFn::kCharacter))
        MPlug(plug).setValue(curve.GetValue() / divisor);
    return hasKeys ? MStatus::kFailure : MStatus::kSuccess;
}

bool OzaTavoImport::MayUnlock(const KString& message) {
    *mLog += message;

    // Without a window, the option answers.
    const Params& params = *Params::UserParamsRef();
    if (!params.GetBoolParam(Params::kImportShowUI))
        return !params.GetBoolParam(Params::kSetLockedAttrib);
    // eUnlockOne doubles as the state in which to ask. It holds for the one attribute only, so the
    // next locked one brings up the dialog again; the other two answers last.
    if (mLockedAnswer == eUnlockOne) {
        OzaTavo3ButtonDialog dialog;
        dialog.Title(sgImportWarning);
        dialog.Message(message + sgLockedAttribute_NOTE);
        dialog.Button(eUnlockAll, " Unlock All ");
        dialog.Button(eUnlockOne, " Unlock ");
        dialog.Button(eKeepAllLocked, " Keep All Locked ");
        mLockedAnswer = ELockedAnswer(dialog.Pop());
    }
    return mLockedAnswer != eKeepAllLocked;
}

// Keys.

namespace {

/// Writes the keys of a curve to one of the host.
class KeyWriter {
public:
    // Keeps references to both curves, so it must not outlive them. The units of the user
    // interface are read once, here.
    KeyWriter(MFnAnimCurve& hostCurve, KFCurve& curve, MFnAnimCurve::AnimCurveType type, double divisor)
        : mHostCurve(hostCurve), mCurve(curve), mDivisor(divisor),
          mFrameRate(OzaTavoUtility::TimeUnitRatio()), mSlopeDivisor(GetSlopeDivisor(type)) {}

    MStatus Write();

private:
    using TangentType = MFnAnimCurve::TangentType;

    struct Tangents {
        // The order of the fields matters, since ChooseTangents fills them by position.
        TangentType In;
        TangentType Out;
        /// Whether the slopes are to be told, since the types don't.
        bool HasInSlope = false;
        bool HasOutSlope = false;
        // False when the file breaks the tangent, so that equal types on both sides do not tie
        // them together.
        bool MayLock = true;
    };

    static double GetSlopeDivisor(MFnAnimCurve::AnimCurveType type);
    int CountSamples(KTime& start, KTime period) const;
    MStatus WriteSamples(KTime start, KTime period, int count);
    MStatus WriteKeys();
    void SeparateKeys();
    bool HasWeightedTangent() const;
    Tangents ChooseTangents(int key, TangentType previous) const;
    MStatus AddKey(KTime time, double value, TangentType in, TangentType out, unsigned* index = nullptr);
    void SetTangent(unsigned hostKey, int key, bool isIn, bool isWeighted);

    MFnAnimCurve& mHostCurve;
    KFCurve& mCurve;
    const double mDivisor;
    /// Time units of the user interface in a second.
    const double mFrameRate;
    const double mSlopeDivisor;
};

/// Tangents are told in units of the user interface.
double KeyWriter::GetSlopeDivisor(MFnAnimCurve::AnimCurveType type) {
    // Angles are kept in radians, so with degrees in the user interface a slope of 1.5708 radians
    // a second is divided by 0.0174533 and becomes 90.
    constexpr double kRadiansInDegree = 0.017453292519943295;
    switch (type) {
    case MFnAnimCurve::kTimeToAngle:
        return MAngle::uiUnit() == MAngle::kDegrees ? kRadiansInDegree : 1;
    case MFnAnimCurve::kTimeToDistance:
        return OzaTavoUtility::DistanceUnitRatio();
    case MFnAnimCurve::kTimeToUnitless:
        break;
    }
    return 1;
}

MStatus KeyWriter::Write() {
    // The host has no TCB tangents. Where sampling would never end, the keys have to do.
    int kinds[KFCurveUtils::kKeyKindCount] = {};
    KFCurveUtils::GetInterpolationAndTangeantCount(mCurve, kinds);
    // The last kind in the table stands for the TCB keys, so one such key is enough to have the
    // whole curve sampled.
    const bool hasTCB = kinds[KFCurveUtils::kKeyKindCount - 1] > 0;
    const KTime period = Params::UserParamsRef()->SamplingPeriod(true);
    KTime start;
    const int sampleCount = hasTCB ? CountSamples(start, period) : 0;

    // Old keys would mix with the new ones. Removing from the back keeps the remaining indexes
    // valid.
    for (unsigned i = mHostCurve.numKeys(); i-- > 0;)
        mHostCurve.remove(i);
    return sampleCount > 0 ? WriteSamples(start, period, sampleCount) : WriteKeys();
}

MStatus KeyWriter::AddKey(KTime time, double value, TangentType in, TangentType out, unsigned* index) {
    MStatus status;
    // Time passes as seconds, which makes the key independent of the frame rate set in the host.
    const unsigned added =
        mHostCurve.addKey(MTime(time.GetSecondDouble(), MTime::kSeconds), value / mDivisor, in, out, &status);
    if (index)
        *index = added;
    return status.error() ? MStatus::kFailure : MStatus::kSuccess;
}

/// The samples lie on whole periods, the last one at the last key or less than a period behind it.
int KeyWriter::CountSamples(KTime& start, KTime period) const {
    // With a period of 10, a first key at 25 and a last one at 52, the start is 20 and the limit
    // 52 + 9 = 61, so the samples end at 60. With the last key at 50 the limit is 59 and they end
    // there. The sum saturates because a key may lie near the end of the time range.
    start = mCurve.KeyGetTime(0) / period * period;
    const KTime last = mCurve.KeyGetTime(mCurve.KeyGetCount() - 1);
    return GetSampleCount(start, AddSaturated(last, period - KTime(1)), period);
}

MStatus KeyWriter::WriteSamples(KTime start, KTime period, int count) {
    const KTime stop = mCurve.KeyGetTime(mCurve.KeyGetCount() - 1);
    // Lies before any key, so that the loop is entered. Afterwards it holds the time of the latest
    // sample, and the loop ends once that reaches the last key.
    KTime time = kMinusInfinity;
    int last = 0;
    for (int i = 0; i < count && time < stop; ++i) {
        time = GetSampleTime(start + period * i, mCurve, period);
        const MStatus status = AddKey(time, mCurve.Evaluate(time, &last), MFnAnimCurve::kTangentGlobal,
                                      MFnAnimCurve::kTangentGlobal);
        if (status.error())
            return status;
    }
    return MStatus::kSuccess;
}

MStatus KeyWriter::WriteKeys() {
    const bool isWeighted = HasWeightedTangent();
    // The host knows weights for a curve as a whole only, so one weighted tangent makes the others
    // be written with weights too.
    mHostCurve.setIsWeighted(isWeighted);
    // Has to come before the keys are read, since it changes their times in the file's curve
    // itself.
    SeparateKeys();

    const int lastKey = mCurve.KeyGetCount() - 1;
    TangentType previous = MFnAnimCurve::kTangentGlobal;
    for (int key = 0; key <= lastKey; ++key) {
        const Tangents tangents = ChooseTangents(key, previous);
        unsigned hostKey;
        const MStatus status =
            AddKey(mCurve.KeyGetTime(key), mCurve.KeyGetValue(key), tangents.In, tangents.Out, &hostKey);
        if (status.error())
            return status;

        // While they are locked, setting one tangent would turn the other one with it.
        mHostCurve.setTangentsLocked(hostKey, false);
        if (tangents.HasInSlope)
            SetTangent(hostKey, key, true, isWeighted);
        if (tangents.HasOutSlope)
            SetTangent(hostKey, key, false, isWeighted);
        // The first and the last key have a curve on one side only, so locking loses nothing
        // there.
        if ((tangents.MayLock && tangents.In == tangents.Out) || key == 0 || key == lastKey)
            mHostCurve.setTangentsLocked(hostKey, true);
        previous = tangents.Out;
    }
    return MStatus::kSuccess;
}

bool KeyWriter::HasWeightedTangent() const {
    for (int i = 0; i < mCurve.KeyGetCount(); ++i)
        if (mCurve.KeyIsLeftTangeantWeighted(i) || mCurve.KeyIsRightTangeantWeighted(i))
            return true;
    return false;
}

/// The host keeps one key for each time: those that lie at the next one, or hardly behind it, move before it.
void KeyWriter::SeparateKeys() {
    KTime gap;
    gap.SetSecondDouble(0.00016666);
    // Runs from the back, so that a key is compared with the final time of the next. Three keys at
    // time t end up at t - 2 gaps, t - gap and t. A key that lies more than two gaps after the
    // next one is left alone.
    for (int i = mCurve.KeyGetCount() - 1; i-- > 0;) {
        const KTime next = mCurve.KeyGetTime(i + 1);
        const KTime time = mCurve.KeyGetTime(i);
        if (time >= next && GetTicksBetween(next, time) <= std::uint64_t(2 * gap.GetTicks()))
            mCurve.KeySetTime(i, next - gap);
    }
}

// Translates the file's interpolation into the host's tangent types. The file describes the
// stretch after a key, while the host's in type belongs to the stretch before it, which is why the
// out type of the previous key comes in.
KeyWriter::Tangents KeyWriter::ChooseTangents(int key, TangentType previous) const {
    const auto isChord = [](float amount) {
        // Floats near 100 lie much further apart than this limit, so only exactly 100 passes.
        return std::abs(amount - 100) <= std::numeric_limits<double>::epsilon();
    };
    const bool isLeftChord = isChord(mCurve.KeyGetLeftAuto(key));
    const bool isRightChord = isChord(mCurve.KeyGetRightAuto(key));
    const TangentType leftType = isLeftChord ? MFnAnimCurve::kTangentLinear : MFnAnimCurve::kTangentSmooth;

    // Stays as it is for a cubic key without slopes of its own, unless a side is a chord.
    Tangents tangents{previous, previous};
    const unsigned interpolation = mCurve.KeyGetInterpolation(key);
    if (interpolation == kCurveConstant) {
        const bool isNext = mCurve.KeyGetConstantMode(key) == kConstantNext;
        tangents = isNext ? Tangents{MFnAnimCurve::kTangentSmooth, MFnAnimCurve::kTangentStepNext, true}
                          : Tangents{leftType, MFnAnimCurve::kTangentStep, true};
    } else if (interpolation == kCurveLinear) {
        tangents = {leftType, MFnAnimCurve::kTangentLinear, !isLeftChord, !isLeftChord};
    } else if (interpolation == kCurveCubic) {
        const unsigned mode = mCurve.KeyGetTangeantMode(key);
        const bool hasSlopes = mode & (kTangeantAuto | kTangeantUser);
        if (isLeftChord)
            tangents.In = MFnAnimCurve::kTangentLinear;
        if (isRightChord)
            tangents.Out = MFnAnimCurve::kTangentLinear;
        else if (hasSlopes)
            tangents.Out = MFnAnimCurve::kTangentFixed;
        tangents.HasInSlope = tangents.HasOutSlope = hasSlopes;
        // A broken tangent has different slopes on its two sides, and locking would force them
        // into one line.
        tangents.MayLock = !(mode & kTangeantBreak);
    }

    // Outside the keys there is nothing to go to.
    if (key == 0)
        tangents.In = tangents.Out;
    else if (key == mCurve.KeyGetCount() - 1 && tangents.Out == MFnAnimCurve::kTangentSmooth)
        tangents.In = tangents.Out = MFnAnimCurve::kTangentClamped;
    else if (key == mCurve.KeyGetCount() - 1)
        tangents.Out = tangents.In;
    return tangents;
}

void KeyWriter::SetTangent(unsigned hostKey, int key, bool isIn, bool isWeighted) {
    const KTime time = mCurve.KeyGetTime(key);
    const double slope = isIn ? mCurve.EvaluateLeftDerivative(time) : mCurve.EvaluateRightDerivative(time);
    // Without weights only the direction counts. A slope of 48 a second at 24 frames a second,
    // with both divisors 1, gives a rise of 2, so x is 0.447 and y is 0.894.
    if (!isWeighted) {
        const double rise = slope / mFrameRate / mSlopeDivisor;
        const double x = 1 / std::sqrt(1 + rise * rise);
        mHostCurve.setTangent(hostKey, float(x), float(rise * x / mDivisor), isIn);
        return;
    }

    // A weight is the part of the way to the next key that a tangent reaches.
    const int other = isIn ? key - 1 : key + 1;
    // For a weight of 1/3 and keys 2 seconds apart, the length is 3 * 1/3 * 2 = 2 seconds. At 24
    // frames a second x is then 48, and a slope of 10 gives a y of 20 when both divisors are 1.
    double length = 0;
    if (other >= 0 && other < mCurve.KeyGetCount()) {
        const double weight =
            isIn ? mCurve.KeyGetLeftTangeantWeight(key) : mCurve.KeyGetRightTangeantWeight(key);
        const KTime otherTime = mCurve.KeyGetTime(other);
        length = 3 * weight * GetSecondsBetween(std::min(time, otherTime), std::max(time, otherTime));
    }
    // Happens at the outer side of the first and last key and for a weight of zero. A vector
    // without length would have no direction, so a short one stands in.
    if (length == 0)
        length = 0.33;
    // With locked weights the host would take the direction but not the length.
    mHostCurve.setWeightsLocked(hostKey, false);
    mHostCurve.setTangent(hostKey, float(length * mFrameRate),
                          float(slope * length / (mDivisor * mSlopeDivisor)), isIn);
}

} // namespace

MStatus OzaTavoImport::SetTavoCurve(MFnAnimCurve& hostCurve, KFCurve& curve, MFnAnimCurve::AnimCurveType type,
                                    double divisor) {
    // Three curves that turn as one would take new keys of one of them to all.
    const MString name = QuoteText(hostCurve.name());
    if (AskFirst("rotationInterpolation -q " + name) == "quaternion")
        MGlobal::executeCommand("rotationInterpolation -c none " + name);
    if (curve.KeyGetCount() > 0)
        return KeyWriter(hostCurve, curve, type, divisor).Write();

    // Without keys in the file, the first host key alone stays and is made to hold the curve's
    // value at time zero. A host curve that has no keys remains empty.
    for (unsigned i = hostCurve.numKeys(); i-- > 1;)
        hostCurve.remove(i);
    if (hostCurve.numKeys() > 0) {
        hostCurve.setTime(0, MTime(0, MTime::kSeconds));
        hostCurve.setValue(0, curve.GetValue() / divisor);
    }
    return MStatus::kSuccess;
}
