/*
 * Changes keys while keeping their mode bits and their packed words consistent. The weights and
 * velocities pass through ToFixedPoint into 16-bit words, and the weights through LimitWeight
 * before that. Because bits and words change meaning with the kind of key, the mode setters clear
 * or reset what the former kind left behind. Setting the interpolation can therefore overwrite
 * words, and a full setup does it before it stores them.
 */
#include "kfcurve/kfcurvekey.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace ozaplugins_200602_KFCurve {

namespace {

constexpr float kFixedPointScale = 9999.0f;
constexpr float kSmallestWeight = 1.0f / kFixedPointScale;
constexpr float kLargestWeight = 0.99f;

std::int16_t ToFixedPoint(float value) {
    // The clamp would let a NaN through, and converting that to an integer is undefined.
    if (std::isnan(value))
        return 0;
    const float scaled = std::clamp(value * kFixedPointScale, -32768.0f, 32767.0f);

    // A number that was read from a word goes back unchanged; cutting off alone would lower it each time.
    const auto nearest = static_cast<std::int16_t>(std::clamp(std::round(scaled), -32768.0f, 32767.0f));
    if (static_cast<float>(nearest) / kFixedPointScale == value)
        return nearest;
    // For 0.5 the scaled number is 4999.5. Its nearest, 5000, does not read back as 0.5, so the
    // cut-off 4999 is stored.
    return static_cast<std::int16_t>(scaled);
}

float LimitWeight(float weight) {
    // A NaN fails this comparison and so becomes the smallest weight, never a stored 0.
    return weight > kSmallestWeight ? std::min(weight, kLargestWeight) : kSmallestWeight;
}

/// Where a 16-bit word lies among the data, in bytes.
std::size_t GetWordOffset(EKFCurveDataIndex index) {
    return 2 * sizeof(float) + (index - eKFCurveRightWeight) * sizeof(std::int16_t);
}

} // namespace

void KFCurveKey::Init() {
    mValue = 0.0f;
    mTime = KTime(0);
    mFlags = 0;
}

void KFCurveKey::Set(KTime time, float value, unsigned interpolation, unsigned tangeantMode, float data0,
                     float data1, unsigned weightMode, float weight0, float weight1, float velocity0,
                     float velocity1) {
    mTime = time;
    mValue = value;
    // Comes before the modes and words: a key that turns cubic gets default weights and velocities
    // here, and perhaps the auto bit, which would replace what the caller gave.
    SetInterpolation(interpolation);
    ReplaceFlags(kTangeantModeMask | kTangeantClamp, tangeantMode);
    mData[eKFCurveRightWord] = data0;
    mData[eKFCurveNextLeftWord] = data1;
    SetTangeantWeightMode(weightMode);
    SetDataDouble(eKFCurveRightWeight, weight0);
    SetDataDouble(eKFCurveNextLeftWeight, weight1);
    SetDataDouble(eKFCurveRightVelocity, velocity0);
    SetDataDouble(eKFCurveNextLeftVelocity, velocity1);
    SetTangeantVisibility(0);
}

void KFCurveKey::SetTCB(KTime time, float value, float tension, float continuity, float bias) {
    mTime = time;
    mValue = value;
    SetInterpolation(kCurveCubic);
    ReplaceFlags(kTangeantModeMask | kTangeantClamp, kTangeantTCB);
    mData[eKFCurveTension] = tension;
    mData[eKFCurveContinuity] = continuity;
    // Fills the bytes of both weights, so no weight may be written after it.
    mData[eKFCurveBias] = bias;
    SetTangeantVisibility(0);
}

void KFCurveKey::SetInterpolation(unsigned interpolation) {
    const unsigned former = GetInterpolation();
    // The bit of a constant mode is another kind's auto tangent, and the other way round.
    if ((former == kCurveConstant) != (interpolation == kCurveConstant))
        ReplaceFlags(kConstantNext, 0);
    // A key that was cubic already keeps its words. A linear one with user tangents keeps that
    // mode, whereas one without a mode becomes auto.
    if (former != kCurveCubic && interpolation == kCurveCubic) {
        ResetCubic();
        if (!(mFlags & (kTangeantAuto | kTangeantTCB | kTangeantUser)))
            ReplaceFlags(kTangeantAuto, kTangeantAuto);
    }
    ReplaceFlags(kCurveInterpolationMask, interpolation);
}

// The two raw slots are not converted: a slope stays as the same number when the new mode reads it
// as an auto amount.
void KFCurveKey::SetTangeantMode(unsigned mode) {
    // The weights of a TCB key were overwritten by its bias.
    if (IsCubicWith(kTangeantTCB) && !(mode & kTangeantTCB))
        ResetWeights();
    ReplaceFlags(kTangeantModeMask | kTangeantClamp, mode);
}

float KFCurveKey::GetDataDouble(EKFCurveDataIndex index) const {
    if (index <= eKFCurveNextLeftWord)
        return mData[index];
    std::int16_t word;
    // The words lie inside an array of floats, so they are copied bytewise instead of being read
    // through a pointer of another type.
    std::memcpy(&word, reinterpret_cast<const char*>(mData) + GetWordOffset(index), sizeof word);
    return static_cast<float>(word) / kFixedPointScale;
}

void KFCurveKey::SetDataDouble(EKFCurveDataIndex index, float value) {
    if (index <= eKFCurveNextLeftWord) {
        mData[index] = value;
        return;
    }
    // Only weights are limited first: a weight of 2 becomes 0.99 and is stored as 9899. A velocity
    // of 5 is held back by the word alone, at 32767.
    const std::int16_t word = ToFixedPoint(index <= eKFCurveNextLeftWeight ? LimitWeight(value) : value);
    std::memcpy(reinterpret_cast<char*>(mData) + GetWordOffset(index), &word, sizeof word);
}

void KFCurveKey::MultTangeant(float factor) {
    if (!HasUserSlopes())
        return;
    mData[eKFCurveRightWord] *= factor;
    mData[eKFCurveNextLeftWord] *= factor;
}

void KFCurveKey::ResetWeights() {
    SetTangeantWeightMode(0);
    SetDataDouble(eKFCurveRightWeight, kDefaultWeight);
    SetDataDouble(eKFCurveNextLeftWeight, kDefaultWeight);
}

void KFCurveKey::ResetCubic() {
    ResetWeights();
    SetTangeantVelocityMode(0);
    SetDataDouble(eKFCurveRightVelocity, kDefaultVelocity);
    SetDataDouble(eKFCurveNextLeftVelocity, kDefaultVelocity);
}

} // namespace ozaplugins_200602_KFCurve
