#pragma once

#include "kbaselib/knamespaces.h"
#include "kbaselib/ktime.h"

#include <cstdint>

namespace ozaplugins_200602_KFCurve {

/// How the segment that starts at a key is drawn.
inline constexpr unsigned kCurveConstant = 0x2;
inline constexpr unsigned kCurveLinear = 0x4;
inline constexpr unsigned kCurveCubic = 0x8;
inline constexpr unsigned kCurveInterpolationMask = 0xE;

/// Which value a constant segment holds: that of its key, or that of the next key.
inline constexpr unsigned kConstantStandard = 0;
inline constexpr unsigned kConstantNext = 0x100;

/// The tangents of a cubic key. The break bit combines with auto and user, the clamp bit with auto.
inline constexpr unsigned kTangeantAuto = 0x100;
inline constexpr unsigned kTangeantTCB = 0x200;
inline constexpr unsigned kTangeantUser = 0x400;
inline constexpr unsigned kTangeantBreak = 0x800;
inline constexpr unsigned kTangeantAutoBreak = kTangeantAuto | kTangeantBreak;
inline constexpr unsigned kTangeantUserBreak = kTangeantUser | kTangeantBreak;
inline constexpr unsigned kTangeantClamp = 0x1000;
inline constexpr unsigned kTangeantModeMask = 0xF00;

/// The mode of a key that is told none: a cubic one is smooth, a constant one holds its own value.
constexpr unsigned GetDefaultTangeantMode(unsigned interpolation) {
    return interpolation == kCurveConstant ? kConstantStandard : kTangeantAuto;
}

/// Which of a segment's two tangents have their own weight or velocity.
inline constexpr unsigned kWeightedRight = 0x1000000;
inline constexpr unsigned kWeightedNextLeft = 0x2000000;
inline constexpr unsigned kWeightedAll = kWeightedRight | kWeightedNextLeft;
inline constexpr unsigned kVelocityRight = 0x10000000;
inline constexpr unsigned kVelocityNextLeft = 0x20000000;
inline constexpr unsigned kVelocityAll = kVelocityRight | kVelocityNextLeft;

inline constexpr unsigned kTangeantVisibilityMask = 0x300000;

inline constexpr float kDefaultWeight = 1.0f / 3.0f;
inline constexpr float kDefaultVelocity = 0.0f;

/// The words of a key that describe the tangents of the segment that it starts.
enum EKFCurveDataIndex {
    eKFCurveRightWord = 0,
    eKFCurveNextLeftWord = 1,
    eKFCurveRightWeight = 2,
    eKFCurveNextLeftWeight = 3,
    eKFCurveRightVelocity = 4,
    eKFCurveNextLeftVelocity = 5,
    // What the raw slots of a TCB key hold.
    eKFCurveTension = 0,
    eKFCurveContinuity = 1,
    eKFCurveBias = 2,
};

/// One side of a key's tangent, as it travels between keys and curves.
struct KFCurveTangeantInfo {
    float Derivative = 0.0f; ///< slope in value units per second
    float Weight = kDefaultWeight;
    bool Weighted = false;
    float Velocity = kDefaultVelocity;
    bool HasVelocity = false;
    float Auto = 0.0f; ///< the amount that an auto tangent stores instead of a slope
};

/// One key of a curve: a value at a time, and the shape of the segment that starts there.
///
/// A key holds both tangents of its segment, so the tangent that arrives at a key is stored in the key before
/// it. What the right and the next-left word mean depends on the tangent mode: slopes for user tangents, auto
/// amounts for auto tangents, tension and continuity for TCB, whose bias shares the space of the two weights.
///
/// Weights and velocities are kept with four decimals. Weights are limited to 0.0001 ... 0.99, velocities to
/// about 3.2770 in magnitude.
class KFCurveKey {
public:
    /// Sets value, time and flags to zero and leaves the words alone.
    void Init();

    /// The velocities are stored, but their bits stay clear.
    void Set(KTime time, float value, unsigned interpolation, unsigned tangeantMode, float data0, float data1,
             unsigned weightMode = 0, float weight0 = kDefaultWeight, float weight1 = kDefaultWeight,
             float velocity0 = kDefaultVelocity, float velocity1 = kDefaultVelocity);
    void SetTCB(KTime time, float value, float tension, float continuity, float bias);
    void Set(const KFCurveKey& key) { *this = key; }

    float GetValue() const { return mValue; }
    void SetValue(float value) { mValue = value; }
    void IncValue(float value) { mValue += value; }
    void MultValue(float factor) { mValue *= factor; }

    KTime GetTime() const { return mTime; }
    void SetTime(KTime time) { mTime = time; }
    void IncTime(KTime time) { mTime = mTime + time; }

    /// A key that becomes cubic starts with default weights and velocities, and with auto tangents when it
    /// has had no tangent mode. One that becomes constant holds its own value.
    unsigned GetInterpolation() const { return mFlags & kCurveInterpolationMask; }
    void SetInterpolation(unsigned interpolation);

    unsigned GetConstantMode() const { return mFlags & kConstantNext; }
    void SetConstantMode(unsigned mode) { ReplaceFlags(kConstantNext, mode); }

    /// The setter takes the clamp bit too.
    unsigned GetTangeantMode(bool withClamp = false) const {
        return mFlags & (withClamp ? kTangeantModeMask | kTangeantClamp : kTangeantModeMask);
    }
    void SetTangeantMode(unsigned mode);

    /// True for a cubic key that has any of these tangent bits.
    bool IsCubicWith(unsigned tangeantBits) const {
        return GetInterpolation() == kCurveCubic && (mFlags & tangeantBits) != 0;
    }

    /// True for a cubic key whose words are slopes.
    bool HasUserSlopes() const {
        return GetInterpolation() == kCurveCubic && (GetTangeantMode() & ~kTangeantBreak) == kTangeantUser;
    }

    unsigned GetTangeantWeightMode() const { return mFlags & kWeightedAll; }
    void SetTangeantWeightMode(unsigned mode, unsigned mask = kWeightedAll) {
        ReplaceFlags(mask & kWeightedAll, mode);
    }
    unsigned GetTangeantVelocityMode() const { return mFlags & kVelocityAll; }
    void SetTangeantVelocityMode(unsigned mode, unsigned mask = kVelocityAll) {
        ReplaceFlags(mask & kVelocityAll, mode);
    }

    /// Weights and velocities are converted; the raw access reads a TCB key's bias.
    float GetDataDouble(EKFCurveDataIndex index) const;
    void SetDataDouble(EKFCurveDataIndex index, float value);
    float GetDataFloat(EKFCurveDataIndex slot) const { return mData[slot]; }
    void SetDataFloat(EKFCurveDataIndex slot, float value) { mData[slot] = value; }
    float* GetDataPtr() { return mData; }
    const float* GetDataPtr() const { return mData; }

    /// Scales the slopes of a key with user tangents; other keys stay as they are.
    void MultTangeant(float factor);

    bool GetBreak() const { return (mFlags & kTangeantBreak) != 0; }
    void SetBreak(bool on) { ReplaceFlags(kTangeantBreak, on ? kTangeantBreak : 0); }

    // The editing state.
    bool GetSelected() const { return (mFlags & kSelected) != 0; }
    void SetSelected(bool on) { ReplaceFlags(kSelectionMask, on ? kSelected : 0); }
    bool GetMarkedForManipulation() const { return (mFlags & kMarkedForManipulation) != 0; }
    void SetMarkedForManipulation(bool on) {
        ReplaceFlags(kMarkedForManipulation, on ? kMarkedForManipulation : 0);
    }
    unsigned GetTangeantVisibility() const { return mFlags & kTangeantVisibilityMask; }
    void SetTangeantVisibility(unsigned visibility) { ReplaceFlags(kTangeantVisibilityMask, visibility); }

private:
    static constexpr unsigned kSelected = 0x10000;
    static constexpr unsigned kSelectionMask = 0x70000;
    static constexpr unsigned kMarkedForManipulation = 0x80000;

    void ReplaceFlags(std::uint32_t mask, std::uint32_t flags) { mFlags = (mFlags & ~mask) | (flags & mask); }
    void ResetWeights();
    void ResetCubic();

    float mValue = 0.0f;
    KTime mTime;
    std::uint32_t mFlags = 0;
    /// Two words, then four 16-bit numbers: the weights, which a TCB key's bias overlays, and the velocities.
    float mData[4] = {};
};

} // namespace ozaplugins_200602_KFCurve
