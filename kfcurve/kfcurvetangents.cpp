/*
 * Reads and writes the tangents of a curve's keys: slopes, auto amounts, weights, velocities and
 * Bezier control values. What leaves a key is stored in that key, but what arrives is stored in
 * the key before it, so the left methods mostly work on index - 1. The arriving word is a slope or
 * an auto amount depending on both keys, and a TCB key has no room for it; getters and setters
 * must agree on this reading. Changing one key can therefore alter the slope that arrives at the
 * next, which UseSlopes makes up for.
 */
#include "kfcurve/kfcurve.h"
#include "kfcurve/kfcurvedistances.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace ozaplugins_200602_KFCurve {

namespace {

// Shared by all curves in the program and read for slopes only in GetLeftDerivativeOfCubic. While
// it is on, a TCB key other than the last arrives with the slope it leaves with. The setter stores
// the flag without telling any curve.
bool gsTCB4051EvalMode = false;

/// One of the two tangents of a segment, stored in the key that starts the segment: the one that leaves this
/// key, or the one that arrives at the next.
struct TangeantSide {
    EKFCurveDataIndex Weight;
    EKFCurveDataIndex Velocity;
    unsigned WeightedFlag;
    unsigned VelocityFlag;
};

constexpr TangeantSide kLeavingSide = {eKFCurveRightWeight, eKFCurveRightVelocity, kWeightedRight,
                                       kVelocityRight};
constexpr TangeantSide kArrivingSide = {eKFCurveNextLeftWeight, eKFCurveNextLeftVelocity, kWeightedNextLeft,
                                        kVelocityNextLeft};

bool IsAutoMode(unsigned mode) { return mode == kTangeantAuto || mode == kTangeantAutoBreak; }
bool IsUserMode(unsigned mode) { return mode == kTangeantUser || mode == kTangeantUserBreak; }

} // namespace

bool KFCURVE_GetTCB4051EvalMode() { return gsTCB4051EvalMode; }
void KFCURVE_SetTCB4051EvalMode(bool on) { gsTCB4051EvalMode = on; }

// Slopes of keys.

/// The slope that arrives at a key with these TCB values.
float KFCurve::GetTCBLeftSlope(int index, const KFCurveKey& key) const {
    // The values may belong to another key than index: for a broken user key,
    // GetLeftDerivativeOfCubic passes the key before it. The chords are still those around index,
    // which must be at least 1.
    const double tension = key.GetDataFloat(eKFCurveTension);
    const double continuity = key.GetDataFloat(eKFCurveContinuity);
    const double bias = key.GetDataFloat(eKFCurveBias);
    const double leftChord = GetChord(*this, index - 1);
    // The last key has no chord after it, so its only chord counts in full instead of by half.
    if (index == mKeyCount - 1)
        return static_cast<float>((1.0 - tension) * (1.0 - continuity) * (1.0 + bias) * leftChord);
    const auto leftPart = static_cast<float>((1.0 + bias) * (1.0 - continuity) * leftChord);
    const auto rightPart = static_cast<float>((1.0 - bias) * (1.0 + continuity) * GetChord(*this, index));
    // With tension, continuity and bias 0 this is the mean of the chords: 2 and 4 give 3.
    return static_cast<float>((1.0 - tension) / 2.0 * (leftPart + rightPart));
}

/// The slope that leaves a key, which is not the last, with these TCB values.
float KFCurve::GetTCBRightSlope(int index, const KFCurveKey& key) const {
    const double tension = key.GetDataFloat(eKFCurveTension);
    const double continuity = key.GetDataFloat(eKFCurveContinuity);
    const double bias = key.GetDataFloat(eKFCurveBias);
    const double rightChord = GetChord(*this, index);
    if (index == 0)
        return static_cast<float>((1.0 - tension) * (1.0 - continuity) * (1.0 - bias) * rightChord);
    // Continuity has the opposite signs from those in GetTCBLeftSlope, which parts the two slopes:
    // chords 2 and 4 with continuity 0.5 and the rest 0 arrive with 3.5 and leave with 2.5.
    const auto leftPart = static_cast<float>((1.0 + bias) * (1.0 + continuity) * GetChord(*this, index - 1));
    const auto rightPart = static_cast<float>((1.0 - bias) * (1.0 - continuity) * rightChord);
    return static_cast<float>((1.0 - tension) / 2.0 * (leftPart + rightPart));
}

float KFCurve::KeyGetLeftDerivative(int index) const {
    // Each end of the curve borrows the slope of its other side. The test of the key count keeps a
    // lone key from sending the two getters into each other forever.
    if (index == 0)
        return mKeyCount > 1 ? KeyGetRightDerivative(0) : 0.0f;
    // The segment before the key decides first; only if it is cubic does the key's own
    // interpolation tell how the stored word is read.
    switch (KeyGetInterpolation(index - 1)) {
    case kCurveLinear:
        return static_cast<float>(GetChord(*this, index - 1));
    case kCurveCubic:
        return KeyGetInterpolation(index) == kCurveCubic ? GetLeftDerivativeOfCubic(index)
                                                         : GetLeftDerivativeOfStraight(index);
    default:
        return 0.0f;
    }
}

float KFCurve::GetLeftSlopeFromAuto(int index, float amount) const {
    double slope;
    KFCURVE_ComputeLeftBezierFromAutoForKey(slope, amount, this, index);
    return static_cast<float>(slope);
}

float KFCurve::GetLeftDerivativeOfStraight(int index) const {
    const KFCurveKey& previous = *KeyGetPtr(index - 1);
    const unsigned mode = previous.GetTangeantMode();
    // The key itself isn't cubic, so the mode of the key before it says whether the word is an
    // amount or a slope.
    if (IsAutoMode(mode))
        return GetLeftSlopeFromAuto(index, previous.GetDataFloat(eKFCurveNextLeftWord));
    if (IsUserMode(mode))
        return previous.GetDataFloat(eKFCurveNextLeftWord);
    // After a TCB key there is no word to read, so the curve arrives with the slope of the linear
    // segment that follows. The last key is left out because KeyGetRightDerivative would ask for
    // its left slope again and never return.
    const bool leavesStraight = KeyGetInterpolation(index) == kCurveLinear && index < mKeyCount - 1;
    return mode == kTangeantTCB && leavesStraight ? KeyGetRightDerivative(index) : 0.0f;
}

float KFCurve::GetLeftDerivativeOfCubic(int index) const {
    const KFCurveKey& previous = *KeyGetPtr(index - 1);
    const KFCurveKey& key = *KeyGetPtr(index);
    const bool followsTCB = previous.IsCubicWith(kTangeantTCB);
    const bool isLast = index == mKeyCount - 1;

    switch (key.GetTangeantMode()) {
    case kTangeantAuto:
    case kTangeantAutoBreak: {
        bool clampedLeft, clampedRight;
        IsClamped(index, clampedLeft, clampedRight);
        if (clampedLeft)
            return 0.0f;
        // Nothing leaves the last key, so its right word says nothing about the slope that arrives.
        const bool hasAmount = !followsTCB || !isLast || key.GetBreak();
        // Amount 0 gives the mean of both chords, which at the last key are one and the same.
        return GetLeftSlopeFromAuto(index, hasAmount ? GetStoredLeftAuto(index) : 0.0f);
    }
    case kTangeantTCB:
        // Here too the last key must stay out, since its right slope is read from its left one.
        return gsTCB4051EvalMode && !isLast ? KeyGetRightDerivative(index) : GetTCBLeftSlope(index, key);
    case kTangeantUser:
        // An unbroken key has one slope for both sides, so after a TCB key its right word serves
        // as the arriving slope too.
        if (followsTCB)
            return isLast ? 0.0f : key.GetDataFloat(eKFCurveRightWord);
        return previous.GetDataFloat(eKFCurveNextLeftWord);
    case kTangeantUserBreak:
        // A broken key can't use its right word for this side, so after a TCB key it takes that
        // key's values and applies them to its own chords.
        return followsTCB ? GetTCBLeftSlope(index, previous) : previous.GetDataFloat(eKFCurveNextLeftWord);
    default:
        return 0.0f;
    }
}

float KFCurve::KeyGetRightDerivative(int index) const {
    if (index >= mKeyCount - 1)
        return mKeyCount > 1 ? KeyGetLeftDerivative(index) : 0.0f;
    const KFCurveKey& key = *KeyGetPtr(index);
    if (key.GetInterpolation() == kCurveLinear)
        return static_cast<float>(GetChord(*this, index));
    if (key.GetInterpolation() != kCurveCubic)
        return 0.0f;

    switch (key.GetTangeantMode()) {
    case kTangeantAuto:
    case kTangeantAutoBreak: {
        bool clampedLeft, clampedRight;
        IsClamped(index, clampedLeft, clampedRight);
        return clampedRight ? 0.0f : GetLeftSlopeFromAuto(index, -key.GetDataFloat(eKFCurveRightWord));
    }
    case kTangeantTCB:
        return GetTCBRightSlope(index, key);
    case kTangeantUser:
    case kTangeantUserBreak:
        return key.GetDataFloat(eKFCurveRightWord);
    default:
        return 0.0f;
    }
}

void KFCurve::KeySetLeftDerivative(int index, float slope) {
    if (index < 1 || index >= mKeyCount)
        return;
    KFCurveModification modification(*this);
    StoreArrivingSlope(index, slope);
    // An unbroken user key has one slope for both sides, so the leaving one has to follow.
    if (KeyGetInterpolation(index) == kCurveCubic && KeyGetTangeantMode(index) == kTangeantUser)
        KeySetRightDerivative(index, slope);
}

/// Stores the slope that arrives at a key, which is not the first, in the key before it.
void KFCurve::StoreArrivingSlope(int index, float slope) {
    ForgetCandidate();
    const auto reads = GetArrivingWordUse(index);
    if (reads == eUnused)
        return;

    // A cubic key reads the word in its own way; any other key reads it as the key before it does.
    const KFCurveKey& key = *KeyGetPtr(index);
    const bool isCubic = key.GetInterpolation() == kCurveCubic;
    // This choice must match what GetLeftDerivativeOfCubic and GetLeftDerivativeOfStraight read,
    // or a slope of 3 would later be taken for an amount of 3.
    const bool storesAuto =
        isCubic ? !key.IsCubicWith(kTangeantUser) : KeyGetPtr(index - 1)->IsCubicWith(kTangeantAuto);
    double word = slope;
    if (reads == eTangeant && storesAuto) {
        // The conversion may snap its slope argument to 0, so it gets a copy.
        double exactSlope = slope;
        KFCURVE_ComputeLeftAutoFromBezierForKey(word, exactSlope, this, index);
    }
    KeySetDataFloat(index - 1, eKFCurveNextLeftWord, static_cast<float>(word));
}

KFCurve::ArrivingWordUse KFCurve::GetArrivingWordUse(int index) const {
    const KFCurveKey& previous = *KeyGetPtr(index - 1);
    // A constant or linear segment takes no slope from the word, so it is stored as given, slope
    // or amount alike. After a TCB key it must not be written at all.
    switch (previous.GetInterpolation()) {
    case kCurveConstant:
    case kCurveLinear:
        return ePlain;
    case kCurveCubic:
        return IsAutoMode(previous.GetTangeantMode()) || IsUserMode(previous.GetTangeantMode()) ? eTangeant
                                                                                                : eUnused;
    default:
        return eUnused;
    }
}

void KFCurve::KeySetRightDerivative(int index, float slope) {
    if (index >= mKeyCount - 1)
        return;
    ForgetCandidate();
    const KFCurveKey& key = *KeyGetPtr(index);
    if (key.GetInterpolation() != kCurveCubic)
        return;
    if (IsAutoMode(key.GetTangeantMode())) {
        double amount, exactSlope = slope;
        KFCURVE_ComputeRightAutoFromBezierForKey(amount, exactSlope, this, index);
        KeySetDataFloat(index, eKFCurveRightWord, static_cast<float>(amount));
    } else if (IsUserMode(key.GetTangeantMode())) {
        KeySetDataFloat(index, eKFCurveRightWord, slope);
    }
}

void KFCurve::KeyIncLeftDerivative(int index, float delta) {
    ForgetCandidate();
    if (index > 0 && KeyGetInterpolation(index - 1) == kCurveCubic &&
        IsUserMode(KeyGetTangeantMode(index - 1)))
        KeySetDataFloat(index - 1, eKFCurveNextLeftWord,
                        KeyGetDataFloat(index - 1, eKFCurveNextLeftWord) + delta);
}

void KFCurve::KeyIncRightDerivative(int index, float delta) {
    ForgetCandidate();
    // A user word is a slope, to which a delta can be added; added to an auto amount, the same
    // delta would change the slope by some other measure.
    if (index < mKeyCount - 1 && KeyGetInterpolation(index) == kCurveCubic &&
        IsUserMode(KeyGetTangeantMode(index)))
        KeySetDataFloat(index, eKFCurveRightWord, KeyGetDataFloat(index, eKFCurveRightWord) + delta);
}

void KFCurve::KeyMultDerivative(int index, float factor) {
    if (!(KeyGetTangeantMode(index) & kTangeantUserBreak))
        return;
    KFCurveModification modification(*this);
    // This is read before the right side changes, because behind a TCB key an unbroken user key
    // has one word for both sides. With slope 3 and factor 2, a later read would give 6 and end in
    // 12.
    const float left = KeyGetLeftDerivative(index);
    KeySetRightDerivative(index, factor * KeyGetRightDerivative(index));
    KeySetLeftDerivative(index, factor * left);
}

// Auto amounts of keys.

float KFCurve::GetStoredLeftAuto(int index) const {
    const KFCurveKey& previous = *KeyGetPtr(index - 1);
    // Amount 100 puts the slope on the left chord. Without a break, the negated right amount gives
    // the same slope on both sides, so a right word of 30 arrives as -30.
    if (!previous.IsCubicWith(kTangeantTCB))
        return previous.GetDataFloat(eKFCurveNextLeftWord);

    // A TCB key has no room for the next key's amount, which therefore follows from its other side.
    return KeyGetBreak(index) ? 100.0f : -KeyGetDataFloat(index, eKFCurveRightWord);
}

float KFCurve::KeyGetLeftAuto(int index, bool applyClamp) const {
    if (mKeyCount == 0)
        return 0.0f;
    const KFCurveKey& key = *KeyGetPtr(index);
    const bool isAuto = key.GetInterpolation() == kCurveCubic && IsAutoMode(key.GetTangeantMode());
    if (index == 0)
        return isAuto ? key.GetDataFloat(eKFCurveRightWord) : 0.0f;
    if (KeyGetInterpolation(index - 1) == kCurveConstant)
        return 0.0f;
    // A linear segment arrives along the left chord, which is what amount 100 stands for.
    if (KeyGetInterpolation(index - 1) == kCurveLinear)
        return 100.0f;

    bool clampedLeft = false, clampedRight = false;
    // Without applyClamp the stored amount comes back even for a clamped key, which lets the
    // tangent records carry it along.
    if (applyClamp)
        IsClamped(index, clampedLeft, clampedRight);
    if (isAuto && !clampedLeft)
        return GetStoredLeftAuto(index);
    // In the other cases no stored amount counts, so one is derived from the slope: a flat tangent
    // between chords 2 and 4 reads as 300.
    double amount, slope = KeyGetLeftDerivative(index);
    KFCURVE_ComputeLeftAutoFromBezierForKey(amount, slope, this, index);
    return static_cast<float>(amount);
}

float KFCurve::KeyGetRightAuto(int index, bool applyClamp) const {
    const KFCurveKey& key = *KeyGetPtr(index);
    bool clampedLeft = false, clampedRight = false;
    if (applyClamp)
        IsClamped(index, clampedLeft, clampedRight);
    if (key.GetInterpolation() == kCurveCubic && IsAutoMode(key.GetTangeantMode()) && !clampedRight)
        return key.GetDataFloat(eKFCurveRightWord);
    if (index >= mKeyCount - 1)
        return 0.0f;
    double amount, slope = KeyGetRightDerivative(index);
    KFCURVE_ComputeRightAutoFromBezierForKey(amount, slope, this, index);
    return static_cast<float>(amount);
}

void KFCurve::KeySetLeftAuto(int index, float amount) {
    // The index may equal the key count: the last key then takes the amount for a key that is
    // still to be added.
    if (index <= 0 || index > mKeyCount)
        return;
    KFCurveModification modification(*this);
    StoreArrivingAuto(index, amount);
    if (index < mKeyCount && KeyGetInterpolation(index) == kCurveCubic &&
        KeyGetTangeantMode(index) == kTangeantUser)
        KeySetRightAuto(index, amount);
}

/// Stores the auto amount with which the curve arrives at a key, which need not exist yet.
void KFCurve::StoreArrivingAuto(int index, float amount) {
    ForgetCandidate();
    const auto reads = GetArrivingWordUse(index);
    if (reads == eUnused)
        return;
    const KFCurveKey* key = index < mKeyCount ? KeyGetPtr(index) : nullptr;
    // A key that doesn't exist yet is treated as auto and the amount stays as given. It has no
    // chords yet, so an amount within the linear limit would turn into slope 0.
    const bool storesAuto =
        !key || key->IsCubicWith(kTangeantAuto) ||
        (key->GetInterpolation() != kCurveCubic && KeyGetPtr(index - 1)->IsCubicWith(kTangeantAuto));
    const bool storesSlope = reads == eTangeant && !storesAuto;
    KeySetDataFloat(index - 1, eKFCurveNextLeftWord,
                    storesSlope ? GetLeftSlopeFromAuto(index, amount) : amount);
}

void KFCurve::KeySetRightAuto(int index, float amount) {
    KFCurveModification modification(*this);
    ForgetCandidate();
    const KFCurveKey& key = *KeyGetPtr(index);
    if (key.GetInterpolation() != kCurveCubic)
        return;
    // An auto key keeps the amount even when it is the last, where it can serve a segment added
    // later. A user key stores a slope instead, and nothing leaves the last key to use it.
    if (IsAutoMode(key.GetTangeantMode()))
        KeySetDataFloat(index, eKFCurveRightWord, amount);
    else if (IsUserMode(key.GetTangeantMode()) && index < mKeyCount - 1)
        KeySetDataFloat(index, eKFCurveRightWord, GetLeftSlopeFromAuto(index, -amount));
}

// Tangents as records.

KFCurveTangeantInfo KFCurve::KeyGetLeftDerivativeInfo(int index) const {
    KFCurveTangeantInfo info;
    info.Derivative = KeyGetLeftDerivative(index);
    info.Weighted = KeyIsLeftTangeantWeighted(index);
    info.Weight = KeyGetLeftTangeantWeight(index);
    info.HasVelocity = KeyIsLeftTangeantVelocity(index);
    info.Velocity = KeyGetLeftTangeantVelocity(index);
    // The amount is the stored one, while the derivative is 0 on a clamped side, so the two need
    // not agree.
    info.Auto = KeyGetLeftAuto(index, false);
    return info;
}

KFCurveTangeantInfo KFCurve::KeyGetRightDerivativeInfo(int index) const {
    KFCurveTangeantInfo info;
    info.Derivative = KeyGetRightDerivative(index);
    info.Weighted = KeyIsRightTangeantWeighted(index);
    info.Weight = KeyGetRightTangeantWeight(index);
    info.HasVelocity = KeyIsRightTangeantVelocity(index);
    info.Velocity = KeyGetRightTangeantVelocity(index);
    info.Auto = KeyGetRightAuto(index, false);
    return info;
}

namespace {

/// Stores a tangent's weight and velocity in the key that starts its segment. A TCB key has no weights.
void SetWeightAndVelocity(KFCurve& curve, int owner, const TangeantSide& side,
                          const KFCurveTangeantInfo& info) {
    // Weights written to a TCB key would alter its bias and so its slopes; its velocity is stored
    // all the same.
    if (!curve.KeyGetPtr(owner)->IsCubicWith(kTangeantTCB)) {
        curve.KeySetDataDouble(owner, side.Weight, info.Weight);
        curve.KeySetTangeantWeightMode(owner, info.Weighted ? side.WeightedFlag : 0, side.WeightedFlag);
    }
    curve.KeySetDataDouble(owner, side.Velocity, info.Velocity);
    curve.KeySetTangeantVelocityMode(owner, info.HasVelocity ? side.VelocityFlag : 0, side.VelocityFlag);
}

} // namespace

void KFCurve::KeySetLeftDerivativeInfo(int index, const KFCurveTangeantInfo& info, bool force) {
    // A TCB key makes its slopes from its own values, so it is turned away here, even though the
    // segment before it could take a weight.
    if (index < 1 || index >= mKeyCount || KeyGetPtr(index)->IsCubicWith(kTangeantTCB))
        return;
    KFCurveModification modification(*this);
    StoreArrivingTangeant(index, info, force);
    if (KeyGetInterpolation(index) == kCurveCubic && KeyGetTangeantMode(index) == kTangeantUser)
        KeySetRightDerivative(index, info.Derivative);
}

// Unlike KeySetLeftDerivativeInfo, this lets the weight and velocity of a segment that ends in a
// TCB key through, and it leaves the right side of an unbroken user key alone.
void KFCurve::KeyRestoreLeftDerivativeInfo(int index, const KFCurveTangeantInfo& info) {
    if (index < 1 || index >= mKeyCount)
        return;
    KFCurveModification modification(*this);
    StoreArrivingTangeant(index, info, false);
}

/// Stores a tangent that arrives at a key, which is not the first, in the key before it. A TCB key has slopes
/// of its own, but the segment before it may have a weight at its end.
void KFCurve::StoreArrivingTangeant(int index, const KFCurveTangeantInfo& info, bool force) {
    const KFCurveKey& previous = *KeyGetPtr(index - 1);
    const KFCurveKey& key = *KeyGetPtr(index);
    // Weight and velocity belong to the segment, so they are stored before the mode of the key at
    // its end is looked at.
    if (previous.GetInterpolation() == kCurveCubic)
        SetWeightAndVelocity(*this, index - 1, kArrivingSide, info);
    if (key.IsCubicWith(kTangeantTCB))
        return;

    const bool storesAuto = key.GetInterpolation() == kCurveCubic ? key.IsCubicWith(kTangeantAuto)
                                                                  : previous.IsCubicWith(kTangeantAuto);
    // With force, an auto key takes the slope from the record, and StoreArrivingSlope turns it
    // into an amount where one is stored. Otherwise the amount is kept as it is and the slope
    // follows from the chords around the key.
    if (storesAuto && !force)
        StoreArrivingAuto(index, info.Auto);
    else
        StoreArrivingSlope(index, info.Derivative);
}

void KFCurve::KeySetRightDerivativeInfo(int index, const KFCurveTangeantInfo& info, bool force) {
    const KFCurveKey& key = *KeyGetPtr(index);
    if (key.IsCubicWith(kTangeantTCB))
        return;
    KFCurveModification modification(*this);
    ForgetCandidate();
    // No segment leaves the last key, so weight, velocity and slope have no place there; an auto
    // key still keeps its amount.
    if (index >= mKeyCount - 1) {
        if (key.IsCubicWith(kTangeantAuto))
            KeySetDataFloat(index, eKFCurveRightWord, info.Auto);
        return;
    }
    if (key.GetInterpolation() == kCurveCubic)
        SetWeightAndVelocity(*this, index, kLeavingSide, info);
    if (key.IsCubicWith(kTangeantAuto) && !force)
        KeySetRightAuto(index, info.Auto);
    else
        KeySetRightDerivative(index, info.Derivative);
}

// Exact slopes.

/// Whether a key has these slopes, as far as they can be seen and stored.
bool KFCurve::HasSlopes(int index, float arriving, float leaving) const {
    double toLeft, toRight;
    KFCURVE_ComputeToLeftAndToRight(toLeft, toRight, this, index);
    // Beside a step of two close keys, what can't be stored would be seen.
    const double rounding = std::min(1e-5 + 2e-7 * (std::fabs(toLeft) + std::fabs(toRight)), 0.01);
    const auto isNear = [rounding](double slope, double wanted) {
        return std::fabs(slope - wanted) <= rounding + 1e-6 * std::fabs(wanted);
    };
    const bool arrivesCubic = index > 0 && KeyGetInterpolation(index - 1) == kCurveCubic;
    const bool leavesCubic = index < mKeyCount - 1 && KeyGetInterpolation(index) == kCurveCubic;
    return (!arrivesCubic || isNear(KeyGetLeftDerivative(index), arriving)) &&
           (!leavesCubic || isNear(KeyGetRightDerivative(index), leaving));
}

// Tries to reach both slopes without changing the key's mode and tells whether that worked. On
// failure a TCB key gets its former values back, while another key keeps what was stored;
// KeySetSlopes then goes on to UseSlopes.
bool KFCurve::KeyAdaptSlopes(int index, float arriving, float leaving) {
    if (HasSlopes(index, arriving, leaving))
        return true;
    KFCurveModification modification(*this);
    const KFCurveKey former = KeyGet(index);
    if (!former.IsCubicWith(kTangeantTCB)) {
        if (index > 0)
            StoreArrivingSlope(index, arriving);
        KeySetRightDerivative(index, leaving);
        return HasSlopes(index, arriving, leaving);
    }

    // A broken key takes the slope that arrives at it from a TCB key before it.
    if (index < mKeyCount - 1 && KeyGetPtr(index + 1)->IsCubicWith(kTangeantUser) && KeyGetBreak(index + 1))
        return false;
    // The old tension goes in as the starting value, and the conversion keeps it where the chords
    // differ, unless it is close to 1.
    double tension = former.GetDataFloat(eKFCurveTension), continuity, bias;
    KFCURVE_ComputeTCBFromBezierForKey(tension, continuity, bias, arriving, leaving, this, index);
    KeyGetPtr(index)->SetTCB(former.GetTime(), former.GetValue(), static_cast<float>(tension),
                             static_cast<float>(continuity), static_cast<float>(bias));
    // The values are rounded to float, and some become 0 where a division fails, so the slopes are
    // read back before the result is accepted.
    const bool fits = HasSlopes(index, arriving, leaving);
    if (!fits)
        *KeyGetPtr(index) = former;
    // SetTCB and the assignment write through the pointer, so the change is announced here by
    // hand, also when the former values were put back.
    CallbackAddEvent(kCurveKeyAttributeChanged, index);
    return fits;
}

void KFCurve::KeySetSlopes(int index, float arriving, float leaving) {
    if (!KeyAdaptSlopes(index, arriving, leaving))
        UseSlopes(index, arriving, leaving);
}

void KFCurve::KeyUseSlopes(int index) {
    UseSlopes(index, KeyGetLeftDerivative(index), KeyGetRightDerivative(index));
}

void KFCurve::UseSlopes(int index, float arriving, float leaving) {
    // Behind a TCB key there is only room for one slope for both sides, and none for that of the last key.
    const auto sharesSlope = [this](int i, float arriving, float leaving) {
        return i < mKeyCount - 1 && KeyGetInterpolation(i) == kCurveCubic &&
               std::fabs(arriving - leaving) <= 1e-6f * std::fabs(leaving);
    };
    int first = index;
    // A TCB key before this one has no room for a separate arriving slope, so it must be converted
    // too, and so on backwards. With TCB keys 1 and 2 and differing slopes at key 3, first becomes
    // 2, or 1 if the slopes of key 2 differ as well.
    if (!sharesSlope(index, arriving, leaving))
        while (first > 0 && KeyGetPtr(first - 1)->IsCubicWith(kTangeantTCB)) {
            --first;
            if (sharesSlope(first, KeyGetLeftDerivative(first), KeyGetRightDerivative(first)))
                break;
        }

    // All slopes are read before the first key changes, since some keys take theirs from the key before.
    KFCurveModification modification(*this);
    // The key after index is included because the slope that arrives at it is stored in, or made
    // from, a key that changes here.
    const int end = std::min(index + 2, mKeyCount);
    struct Slopes {
        float Arriving;
        float Leaving;
    };
    KArrayTemplate<Slopes> slopes;
    for (int i = first; i < end; ++i)
        slopes.Add({KeyGetLeftDerivative(i), KeyGetRightDerivative(i)});
    slopes[index - first] = {arriving, leaving};
    // The upward order matters: each TCB key is converted before the key after it is looked at, so
    // only the first key can still follow one, and that key has one slope for both sides.
    for (int i = first; i <= index; ++i) {
        const KFCurveKey& key = *KeyGetPtr(i);
        const bool followsTCB = i > 0 && KeyGetPtr(i - 1)->IsCubicWith(kTangeantTCB);
        const bool isBroken = !followsTCB && (key.GetBreak() || key.IsCubicWith(kTangeantTCB));
        if (key.GetInterpolation() == kCurveCubic)
            KeySetTangeantMode(i, isBroken ? kTangeantUserBreak : kTangeantUser);
    }
    for (int i = first; i < end; ++i) {
        const auto [left, right] = slopes[i - first];
        if (HasSlopes(i, left, right))
            continue;
        if (i > 0)
            StoreArrivingSlope(i, left);
        // The key after index keeps its own right side; only what arrives at it is stored again.
        if (i <= index)
            KeySetRightDerivative(i, right);
    }
}

void KFCurve::KeyMultTangeant(int index, float factor) {
    const KFCurveKey& key = *KeyGetPtr(index);
    // A cubic key reads the arriving slope in its own way; any other key reads it as the key before it does.
    const bool isNextCubic = index < mKeyCount - 1 && KeyGetInterpolation(index + 1) == kCurveCubic;
    const KFCurveKey& reader = isNextCubic ? *KeyGetPtr(index + 1) : key;
    // Auto amounts are relative to the chords, so only words that hold slopes are multiplied.
    if (key.HasUserSlopes())
        KeySetDataFloat(index, eKFCurveRightWord, factor * key.GetDataFloat(eKFCurveRightWord));
    if (reader.HasUserSlopes() && !key.IsCubicWith(kTangeantTCB))
        KeySetDataFloat(index, eKFCurveNextLeftWord, factor * key.GetDataFloat(eKFCurveNextLeftWord));
}

// Weights and velocities. The left ones of a key are those of the segment before it.

namespace {

/// Whether a key starts a cubic segment, the only kind that has weights and velocities.
bool StartsCubic(const KFCurve& curve, int owner) {
    // The last key starts no segment, and -1 stands for the missing segment before the first key;
    // the left setters pass index - 1 unchecked and rely on this test.
    return owner >= 0 && owner < curve.KeyGetCount() - 1 && curve.KeyGetInterpolation(owner) == kCurveCubic;
}

// A TCB key may have velocities but no weights, hence this narrower test for weights.
bool StartsWeightable(const KFCurve& curve, int owner) {
    return StartsCubic(curve, owner) && !curve.KeyGetPtr(owner)->IsCubicWith(kTangeantTCB);
}

/// The weighted flag of a TCB key means nothing: its bias lies where the weights would be.
bool IsWeighted(const KFCurve& curve, int owner, const TangeantSide& side) {
    return owner >= 0 && (curve.KeyGetTangeantWeightMode(owner) & side.WeightedFlag) &&
           !curve.KeyGetPtr(owner)->IsCubicWith(kTangeantTCB);
}

bool LeavesWithTangeant(const KFCurve& curve, int index) {
    // Keys that fail this test show the default weight and velocity on their right side, even
    // where the flags are set.
    return StartsCubic(curve, index) &&
           (curve.KeyGetTangeantMode(index) & (kTangeantAuto | kTangeantUserBreak));
}

void SetWeighted(KFCurve& curve, int owner, const TangeantSide& side, bool on) {
    if (StartsCubic(curve, owner))
        curve.KeySetTangeantWeightMode(owner, on ? side.WeightedFlag : 0, side.WeightedFlag);
}

void SetWeight(KFCurve& curve, int owner, const TangeantSide& side, float weight) {
    if (!StartsWeightable(curve, owner))
        return;
    KFCurveModification modification(curve);
    // The flag is set along with the weight, since the getters give the default weight without it.
    // SetVelocity does the same for velocities.
    SetWeighted(curve, owner, side, true);
    curve.KeySetDataDouble(owner, side.Weight, weight);
}

void SetHasVelocity(KFCurve& curve, int owner, const TangeantSide& side, bool on) {
    if (StartsCubic(curve, owner))
        curve.KeySetTangeantVelocityMode(owner, on ? side.VelocityFlag : 0, side.VelocityFlag);
}

void SetVelocity(KFCurve& curve, int owner, const TangeantSide& side, float velocity) {
    if (!StartsCubic(curve, owner))
        return;
    KFCurveModification modification(curve);
    SetHasVelocity(curve, owner, side, true);
    curve.KeySetDataDouble(owner, side.Velocity, velocity);
}

} // namespace

bool KFCurve::KeyIsLeftTangeantWeighted(int index) const {
    return IsWeighted(*this, index - 1, kArrivingSide);
}
bool KFCurve::KeyIsRightTangeantWeighted(int index) const {
    return LeavesWithTangeant(*this, index) && IsWeighted(*this, index, kLeavingSide);
}
void KFCurve::KeySetLeftTangeantWeightedMode(int index, bool on) {
    SetWeighted(*this, index - 1, kArrivingSide, on);
}
void KFCurve::KeySetRightTangeantWeightedMode(int index, bool on) {
    SetWeighted(*this, index, kLeavingSide, on);
}
float KFCurve::KeyGetLeftTangeantWeight(int index) const {
    return KeyIsLeftTangeantWeighted(index) ? KeyGetDataDouble(index - 1, eKFCurveNextLeftWeight)
                                            : kDefaultWeight;
}
float KFCurve::KeyGetRightTangeantWeight(int index) const {
    return KeyIsRightTangeantWeighted(index) ? KeyGetDataDouble(index, eKFCurveRightWeight) : kDefaultWeight;
}
void KFCurve::KeySetLeftTangeantWeight(int index, float weight) {
    SetWeight(*this, index - 1, kArrivingSide, weight);
}
void KFCurve::KeySetRightTangeantWeight(int index, float weight) {
    SetWeight(*this, index, kLeavingSide, weight);
}

bool KFCurve::KeyIsLeftTangeantVelocity(int index) const {
    return index > 0 && (KeyGetTangeantVelocityMode(index - 1) & kVelocityNextLeft);
}
bool KFCurve::KeyIsRightTangeantVelocity(int index) const {
    return LeavesWithTangeant(*this, index) && (KeyGetTangeantVelocityMode(index) & kVelocityRight);
}
void KFCurve::KeySetLeftTangeantVelocityMode(int index, bool on) {
    SetHasVelocity(*this, index - 1, kArrivingSide, on);
}
void KFCurve::KeySetRightTangeantVelocityMode(int index, bool on) {
    SetHasVelocity(*this, index, kLeavingSide, on);
}
float KFCurve::KeyGetLeftTangeantVelocity(int index) const {
    return KeyIsLeftTangeantVelocity(index) ? KeyGetDataDouble(index - 1, eKFCurveNextLeftVelocity)
                                            : kDefaultVelocity;
}
float KFCurve::KeyGetRightTangeantVelocity(int index) const {
    return KeyIsRightTangeantVelocity(index) ? KeyGetDataDouble(index, eKFCurveRightVelocity)
                                             : kDefaultVelocity;
}
void KFCurve::KeySetLeftTangeantVelocity(int index, float velocity) {
    if (StartsWeightable(*this, index - 1))
        SetVelocity(*this, index - 1, kArrivingSide, velocity);
}
void KFCurve::KeySetRightTangeantVelocity(int index, float velocity) {
    SetVelocity(*this, index, kLeavingSide, velocity);
}

// Bezier control values.

float KFCurve::KeyGetRightBezierTangeant(int index) const {
    if (mKeyCount == 0)
        return 0.0f;
    if (index >= mKeyCount - 1)
        return KeyGetValue(mKeyCount - 1);
    if (KeyGetInterpolation(index) == kCurveConstant)
        return KeyGetValue(index);
    const double duration = GetSecondsBetween(KeyGetTime(index), KeyGetTime(index + 1));
    // The control point lies a third of the segment away, with weights left aside: value 10, slope
    // 3 and 2 seconds give 10 + 3 * 2 / 3 = 12.
    return static_cast<float>(KeyGetValue(index) + KeyGetRightDerivative(index) * duration / 3.0);
}

float KFCurve::KeyGetLeftBezierTangeant(int index) const {
    if (mKeyCount == 0)
        return 0.0f;
    if (mKeyCount == 1 || index <= 0)
        return KeyGetValue(0);
    if (KeyGetInterpolation(index - 1) == kCurveConstant)
        return KeyGetValue(index);
    const double duration = GetSecondsBetween(KeyGetTime(index - 1), KeyGetTime(index));
    // The same third is taken backwards from the key: value 10, slope 3 and 2 seconds give 8.
    return static_cast<float>(KeyGetValue(index) - KeyGetLeftDerivative(index) * duration / 3.0);
}

void KFCurve::KeySetRightBezierTangeant(int index, float value) {
    if (index >= mKeyCount - 1)
        return;
    const double duration = GetSecondsBetween(KeyGetTime(index), KeyGetTime(index + 1));
    // This undoes KeyGetRightBezierTangeant: 12 at a key of value 10 with 2 seconds to the next
    // gives slope 3. KeySetRightDerivative then stores it as a slope or an amount, as the key's
    // mode asks.
    KeySetRightDerivative(index, static_cast<float>(3.0 * (value - KeyGetValue(index)) / duration));
}

void KFCurve::KeySetLeftBezierTangeant(int index, float value) {
    if (index < 1)
        return;
    const double duration = GetSecondsBetween(KeyGetTime(index - 1), KeyGetTime(index));
    // The difference is turned around because the control point lies before the key: 8 at value 10
    // over 2 seconds gives 3 again. An unbroken user key gets this slope on both sides.
    KeySetLeftDerivative(index, static_cast<float>(3.0 * (KeyGetValue(index) - value) / duration));
}

} // namespace ozaplugins_200602_KFCurve
