#include "kbaselib/ksdkvector.h"
#include "kfcurve/kfcurve.h"
#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurvekeptslopes.h"

namespace ozaplugins_200602_KFCurve {

using ozaplugins_200602::KSdkVector;

/// Runs an edit on every key, or every selected key, from the last to the first.
template <typename Edit> void KFCurve::EditKeys(bool selectedOnly, Edit edit) {
    KFCurveModification modification(*this);
    ForgetCandidate();
    for (int index = mKeyCount - 1; index >= 0; --index)
        if (!selectedOnly || KeyGetSelected(index))
            edit(index);
}

// Selection and display.

int KFCurve::KeyGetSelectionCount() const {
    int count = 0;
    for (int index = 0; index < mKeyCount; ++index)
        count += KeyGetSelected(index);
    return count;
}

void KFCurve::KeySelectAll() {
    EditKeys(false, [this](int index) {
        if (!KeyGetSelected(index))
            KeySetSelected(index, true);
    });
}

void KFCurve::KeyUnselectAll() {
    EditKeys(true, [this](int index) { KeySetSelected(index, false); });
}

void KFCurve::KeyTangeantHide() {
    EditKeys(false, [this](int index) {
        if (KeyGetTangeantVisibility(index))
            KeySetTangeantVisibility(index, 0);
    });
}

// Interpolation and tangent mode.

/// Changes how keys are described, and keeps all slopes as far as the new kind has room for them.
template <typename Edit> void KFCurve::EditShapes(bool selectedOnly, Edit edit) {
    if (!HasMemoryToEdit(mKeyCount))
        return;
    KFCurveModification modification(*this);
    const KFCurveKeptSlopes slopes(*this);
    KSdkVector<bool> isEdited(mKeyCount);
    EditKeys(selectedOnly, [&, this](int index) {
        if (!edit(index))
            return;
        isEdited[index] = true;
        KeySetDataFloat(index, eKFCurveRightWord, 0.0f);
        KeySetDataFloat(index, eKFCurveNextLeftWord, 0.0f);
        KeySetTangeantVisibility(index, 0);
        if (index < mKeyCount - 1)
            KeySetTangeantVisibility(index + 1, 0);
    });
    for (int index = 0; index < mKeyCount; ++index) {
        const float arriving = slopes.GetArriving(index), leaving = slopes.GetLeaving(index);
        if (!isEdited[index] || KeyGetPtr(index)->HasUserSlopes()) {
            KeySetSlopes(index, arriving, leaving);
        } else if (!KeyAdaptSlopes(index, arriving, leaving) && index > 0 && !isEdited[index - 1]) {
            // An edited key stays of its new kind. The one before it can make room for the slope that
            // arrives.
            KeyUseSlopes(index - 1);
            KeyAdaptSlopes(index, arriving, leaving);
        }
    }
}

void KFCurve::KeyTangeantSetInterpolation(bool selectedOnly, unsigned interpolation) {
    EditShapes(selectedOnly, [=, this](int index) {
        if (KeyGetInterpolation(index) == interpolation)
            return false;
        KeySetInterpolation(index, interpolation);
        return true;
    });
}

void KFCurve::KeyTangeantSetMode(bool selectedOnly, unsigned mode) {
    EditShapes(selectedOnly, [=, this](int index) {
        // The modes of a constant key are others.
        if (KeyGetTangeantMode(index) == mode || KeyGetInterpolation(index) == kCurveConstant)
            return false;
        KeySetTangeantMode(index, mode);
        return true;
    });
}

// Moving.

/// Whether a key that goes to the time meets the key before or after it.
bool KFCurve::ReachesNeighbour(int index, KTime time) const {
    if (KeyGetTime(index) < time)
        return index < mKeyCount - 1 && KeyGetTime(index + 1) < AddSaturated(time, gsTimeEpsilon);
    return index > 0 && time < AddSaturated(KeyGetTime(index - 1), gsTimeEpsilon);
}

int KFCurve::MovePastNeighbour(int index, KTime time, float deltaValue) {
    // A key whose time is taken by another lands a little later.
    int next = KeyFindAtOrAfter(time);
    while (IsKeyAt(next, time) && next != index && time < kPlusInfinity) {
        time = AddSaturated(time, gsTimeEpsilon);
        next = KeyFindAtOrAfter(time);
    }

    // The tangents that arrive at the moved key, at the key that followed it and at the key that it lands
    // before are stored in keys that change places.
    KFCurveKey key = KeyGet(index);
    key.IncValue(deltaValue);
    const KFCurveTangeantInfo left = GetArrivingTangeant(index);
    const KFCurveTangeantInfo followerLeft = GetArrivingTangeant(index + 1);
    const KFCurveTangeantInfo nextLeft = GetArrivingTangeant(next);

    KeyRemove(index);
    const int landed = KeyAdd(time, key);
    KeyRestoreLeftDerivativeInfo(landed + 1, nextLeft);
    KeyRestoreLeftDerivativeInfo(landed <= index ? index + 1 : index, followerLeft);
    KeyRestoreLeftDerivativeInfo(landed, left);
    return landed;
}

int KFCurve::KeyMove(int index, KTime time) {
    KFCurveModification modification(*this);
    ForgetCandidate();
    if (ReachesNeighbour(index, time))
        return MovePastNeighbour(index, time, 0.0f);
    KeySetTime(index, time);
    return index;
}

bool KFCurve::KeyMoveOf(bool selectedOnly, KTime deltaTime, float deltaValue) {
    if (mKeyCount == 0 && !selectedOnly)
        SetValue(mValue + deltaValue);
    KFCurveModification modification(*this);
    ForgetCandidate();

    // The keys in front go first, so that no moved key is met a second time.
    const bool isForward = KTime(0) < deltaTime;
    for (int step = 0; step < mKeyCount; ++step) {
        const int index = isForward ? mKeyCount - 1 - step : step;
        if (selectedOnly && !KeyGetSelected(index))
            continue;
        const KTime time = AddSaturated(KeyGetTime(index), deltaTime);
        if (selectedOnly && ReachesNeighbour(index, time)) {
            MovePastNeighbour(index, time, deltaValue);
        } else {
            KeySetTime(index, time);
            KeyIncValue(index, deltaValue);
        }
    }
    return true;
}

// Values and tangents.

bool KFCurve::KeyMoveValueTo(bool selectedOnly, float value) {
    if (mKeyCount == 0 && !selectedOnly)
        SetValue(value);
    EditKeys(selectedOnly, [=, this](int index) { KeySetValue(index, value); });
    return true;
}

bool KFCurve::KeyScaleValue(bool selectedOnly, float factor) {
    KFCurveModification modification(*this);
    if (!selectedOnly)
        SetValue(mValue * factor);
    EditKeys(selectedOnly, [=, this](int index) { KeyMultValue(index, factor); });
    return true;
}

bool KFCurve::KeyScaleTangeant(bool selectedOnly, float factor) {
    KFCurveModification modification(*this);
    if (mKeyCount > 0 && !selectedOnly)
        SetValue(mValue * factor);
    EditKeys(selectedOnly, [=, this](int index) { KeyMultTangeant(index, factor); });
    return true;
}

bool KFCurve::KeyScaleValueAndTangeant(bool selectedOnly, float factor) {
    if (!HasMemoryToEdit(mKeyCount))
        return false;
    KFCurveModification modification(*this);
    const KFCurveKeptSlopes slopes(*this);
    if (!selectedOnly)
        SetValue(mValue * factor);
    EditKeys(selectedOnly, [=, this](int index) {
        KeyMultValue(index, factor);
        KeyMultTangeant(index, factor);
    });
    // Large auto amounts and clamping look at differences of values as they are.
    if (!selectedOnly)
        slopes.Restore(*this, factor);
    return true;
}

} // namespace ozaplugins_200602_KFCurve
