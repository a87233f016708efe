#include "kfcurve/kfcurve.h"
#include "kfcurve/kfcurvedistances.h"

namespace ozaplugins_200602_KFCurve {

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

/// Changes how a key is described, and keeps the slopes on both sides of it and at the end of its segment.
template <typename Edit> void KFCurve::EditShape(int index, Edit edit) {
    const bool hasNext = index < mKeyCount - 1;
    const float arrivingSlope = KeyGetLeftDerivative(index);
    const float leavingSlope = KeyGetRightDerivative(index);
    const float nextArrivingSlope = hasNext ? KeyGetLeftDerivative(index + 1) : 0.0f;

    KeySetDataFloat(index, eKFCurveRightWord, 0.0f);
    KeySetDataFloat(index, eKFCurveNextLeftWord, 0.0f);
    edit();
    KeySetTangeantVisibility(index, 0);
    KeySetLeftDerivative(index, arrivingSlope);
    if (hasNext) {
        KeySetTangeantVisibility(index + 1, 0);
        KeySetRightDerivative(index, leavingSlope);
        KeySetLeftDerivative(index + 1, nextArrivingSlope);
    }
}

void KFCurve::KeyTangeantSetInterpolation(bool selectedOnly, unsigned interpolation) {
    EditKeys(selectedOnly, [=, this](int index) {
        if (KeyGetInterpolation(index) != interpolation)
            EditShape(index, [=, this] { KeySetInterpolation(index, interpolation); });
    });
}

void KFCurve::KeyTangeantSetMode(bool selectedOnly, unsigned mode) {
    EditKeys(selectedOnly, [=, this](int index) {
        if (KeyGetTangeantMode(index) != mode)
            EditShape(index, [=, this] { KeySetTangeantMode(index, mode); });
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
    KeySetLeftDerivativeInfo(landed + 1, nextLeft, false);
    KeySetLeftDerivativeInfo(landed <= index ? index + 1 : index, followerLeft, false);
    KeySetLeftDerivativeInfo(landed, left, false);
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
    KFCurveModification modification(*this);
    if (!selectedOnly)
        SetValue(mValue * factor);
    EditKeys(selectedOnly, [=, this](int index) {
        KeyMultValue(index, factor);
        KeyMultTangeant(index, factor);
    });
    return true;
}

} // namespace ozaplugins_200602_KFCurve
