#include "kfcurve/kfcurve.h"
#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurverebuild.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace ozaplugins_200602_KFCurve {

namespace {

constexpr KTime kOneTick(1);
constexpr KTime kOneTickBack(-1);

/// Offsets of rotation values that count as none.
constexpr float kSmallOffset = 1e-7f;

} // namespace

// Copying.

void KFCurve::CopyFrom(const KFCurve& source, bool withKeys) {
    if (&source == this)
        return;
    KFCurveModification modification(*this);
    const bool copiesKeys = withKeys && source.mKeyCount > 0;
    if (!withKeys)
        KeyClear();
    mValue = source.mValue;
    if (!copiesKeys)
        CallbackAddEvent(kCurveValueChanged, -1);

    if (withKeys) {
        CallbackAddEvent(kCurveKeyRemoved, 0);
        CallbackAddEvent(kCurveKeyRemoved, std::max(mKeyCount - 1, 0));
        InitBuffers(source.mKeyCount);
        mKeyCount = source.mKeyCount;
    }
    if (copiesKeys) {
        mKeys.CopyFrom(source.mKeys, mKeyCount);
        CallbackAddEvent(kCurveKeyAdded, 0);
        CallbackAddEvent(kCurveKeyAdded, mKeyCount - 1);
    }

    SetColor(source.mColor);
    SetWasData(source.GetWasData());
    SetCandidateTime(source.CandidateGetTime());
    mCandidateValue = source.mCandidateValue;
    mPreExtrapolation = source.mPreExtrapolation;
    mPostExtrapolation = source.mPostExtrapolation;
    CallbackAddEvent(kCurveKeyAttributeChanged, -1);
}

KFCurve* KFCurve::Copy(KTime start, KTime stop) const {
    KFCurve* copy = KFCurveCreate();
    const bool isWhole = start == kMinusInfinity && stop == kPlusInfinity;
    copy->CopyFrom(*this, isWhole);
    if (!isWhole)
        for (int index = KeyFindAtOrAfter(start); index < mKeyCount && KeyGetTime(index) <= stop; ++index)
            copy->KeyAppend(KeyGetTime(index), this, index);
    return copy;
}

/// The tangent that arrives at a key; the default record after the last key.
KFCurveTangeantInfo KFCurve::GetArrivingTangeant(int index) const {
    return index < mKeyCount ? KeyGetLeftDerivativeInfo(index) : KFCurveTangeantInfo();
}

// Inserting.

void KFCurve::Insert(const KFCurve* source, KTime time, float firstLeftDerivative, bool firstLeftWeighted,
                     float firstLeftWeight) {
    KFCurveTangeantInfo firstLeft;
    firstLeft.Derivative = firstLeftDerivative;
    firstLeft.Weighted = firstLeftWeighted;
    firstLeft.Weight = firstLeftWeight;
    Insert(source, time, firstLeft);
}

void KFCurve::Insert(const KFCurve* source, KTime time, const KFCurveTangeantInfo& firstLeft) {
    const int sourceCount = source->mKeyCount;
    if (sourceCount == 0)
        return;
    KFCurveModification modification(*this);
    InitBuffers(mKeyCount + sourceCount);
    const KTime offset = time - source->GetFirstTime();
    if (mKeyCount > 0 && time <= GetLastTime()) {
        AddKeysOf(source, offset, firstLeft);
    } else {
        const int first = mKeyCount;
        for (int index = 0; index < sourceCount; ++index)
            KeyAppend(source->KeyGetTime(index) + offset, source, index);
        KeySetLeftDerivativeInfo(first, firstLeft, false);
    }
    CandidateClear();
}

void KFCurve::AddKeysOf(const KFCurve* source, KTime offset, const KFCurveTangeantInfo& firstLeft) {
    KFCurveRebuild rebuild(*this);
    int hint = 0, formerHint = 0;
    for (int sourceIndex = 0; sourceIndex < source->mKeyCount; ++sourceIndex) {
        const KTime time = source->KeyGetTime(sourceIndex) + offset;
        rebuild.RestoreKeys(rebuild.GetFormer().KeyFindAtOrAfter(time, &formerHint) + 3);

        // The next key keeps the tangent that arrives at it.
        const int place = KeyFindAtOrAfter(time, &hint);
        const KFCurveTangeantInfo nextLeft = GetArrivingTangeant(place + IsKeyAt(place, time));
        const int index = KeyAdd(time, source, sourceIndex, &hint);
        KeySetLeftDerivativeInfo(index + 1, nextLeft, false);

        if (sourceIndex == 0) {
            KeySetLeftDerivativeInfo(index, firstLeft, false);
            continue;
        }
        KeySetLeftDerivativeInfo(index, source->KeyGetLeftDerivativeInfo(sourceIndex), false);
        // A TCB key takes no tangent, but the segment before it may have a weight at its end.
        KeySetLeftTangeantWeight(index, source->KeyGetLeftTangeantWeight(sourceIndex));
        KeySetLeftTangeantWeightedMode(index, source->KeyIsLeftTangeantWeighted(sourceIndex));
    }
}

// Deleting.

bool KFCurve::Delete(int first, int last) {
    if (mKeyCount == 0)
        return false;
    KFCurveModification modification(*this);
    ForgetCandidate();
    const float firstValue = KeyGetValue(0);
    first = std::max(first, 0);
    last = std::min(last, mKeyCount - 1);

    if (first == last) {
        KeyRemove(last);
    } else if (first == 0 && last == mKeyCount - 1) {
        KeyClear();
    } else if (first < last) {
        const KFCurveTangeantInfo nextLeft = GetArrivingTangeant(last + 1);
        RemoveRange(first, last);
        KeySetLeftDerivativeInfo(first, nextLeft, false);
        CallbackAddEvent(kCurveKeyRemoved, first);
        CallbackAddEvent(kCurveKeyRemoved, last);
    }
    if (mKeyCount == 0)
        SetValue(firstValue);
    return true;
}

bool KFCurve::Delete(KTime start, KTime stop) {
    const int first = KeyFindAtOrAfter(start);
    return Delete(first + IsKeyAt(first, start), KeyFindAtOrAfter(stop) - 1);
}

// Replacing.

/// What the forms of Replace have in common, and how they differ.
struct KFCurve::SpanReplacement {
    const KFCurve* Source;
    KTime Start;
    KTime Stop;
    bool ExactSpan;
    bool FillEmpty;
    KTime Offset;

    /// An added key's value is ValueOffset + factor x value, with a factor that goes from start to stop.
    float ValueOffset = 0.0f;
    float StartFactor = 1.0f;
    float StopFactor = 1.0f;
    /// Turns slopes over, as a negative factor does with the values.
    bool NegateSlopes = false;
    /// Finds keys within a tick of the start and up to one beyond the stop; keeps a key at the start.
    bool ForQuaternion = false;

    bool ChangesValues() const { return ValueOffset != 0.0f || StartFactor != 1.0f || StopFactor != 1.0f; }
    KFCurveKey MakeKey(int sourceIndex, KTime start, KTime stop) const;
};

/// The key that stands for one of the source, when the span goes from start to stop there.
KFCurveKey KFCurve::SpanReplacement::MakeKey(int sourceIndex, KTime start, KTime stop) const {
    KFCurveKey key = Source->KeyGet(sourceIndex);
    if (ChangesValues()) {
        const double length = start < stop ? static_cast<double>(GetTicksBetween(start, stop)) : 1.0;
        const double part = static_cast<double>(GetTicksBetween(start, key.GetTime())) / length;
        const auto factor = static_cast<float>((1.0 - part) * StartFactor + part * StopFactor);
        key.SetValue(ValueOffset + factor * key.GetValue());
    }
    if (NegateSlopes)
        key.MultTangeant(-1.0f);
    key.SetTime(AddSaturated(key.GetTime(), Offset));
    return key;
}

void KFCurve::Replace(const KFCurve* source, KTime start, KTime stop, bool exactSpan, bool fillEmpty,
                      KTime offset) {
    ReplaceSpan({source, start, stop, exactSpan, fillEmpty, offset});
}

void KFCurve::ReplaceForQuaternion(const KFCurve* source, KTime start, KTime stop, float startFactor,
                                   float stopFactor, bool exactSpan, bool fillEmpty, KTime offset) {
    SpanReplacement replacement{source, start, stop, exactSpan, fillEmpty, offset};
    replacement.StartFactor = startFactor;
    replacement.StopFactor = stopFactor;
    replacement.ForQuaternion = true;
    ReplaceSpan(replacement);
}

void KFCurve::ReplaceForEulerXYZ(const KFCurve* source, KTime start, KTime stop, float insideOffset,
                                 float afterOffset, bool mirrorInside, bool mirrorAfter, bool exactSpan,
                                 bool fillEmpty, KTime offset) {
    KFCurveModification modification(*this);
    SpanReplacement replacement{source, start, stop, exactSpan, fillEmpty, offset};
    if (std::fabs(insideOffset) > kSmallOffset) {
        replacement.ValueOffset = insideOffset;
        replacement.StartFactor = replacement.StopFactor = mirrorInside ? -1.0f : 1.0f;
        replacement.NegateSlopes = mirrorInside;
    }
    const KTime end = ReplaceSpan(replacement);
    if (std::fabs(afterOffset) <= kSmallOffset)
        return;

    const int first = KeyFindAtOrAfter(AddSaturated(end, kOneTick));
    for (int index = first; index < mKeyCount; ++index) {
        const float value = KeyGetValue(index);
        KeySetValue(index, afterOffset + (mirrorAfter ? -value : value));
        if (mirrorAfter)
            KeyMultTangeant(index, -1.0f);
    }
    if (mirrorAfter && first < mKeyCount)
        NegateArrivingSlope(first);
}

/// Turns over the slope that arrives at a key, where the key before it stores a slope.
void KFCurve::NegateArrivingSlope(int index) {
    if (index > 0 && KeyGetPtr(index - 1)->HasUserSlopes())
        KeySetDataFloat(index - 1, eKFCurveNextLeftWord, -KeyGetDataFloat(index - 1, eKFCurveNextLeftWord));
}

/// Returns where the span ends in this curve.
KTime KFCurve::ReplaceSpan(const SpanReplacement& replacement) {
    KFCurveModification modification(*this);
    const KFCurve& source = *replacement.Source;
    if (source.mKeyCount == 0) {
        if (replacement.FillEmpty)
            FillSpan(replacement.Start, replacement.Stop, source.mValue);
        else
            Delete(AddSaturated(replacement.Start, kOneTickBack), AddSaturated(replacement.Stop, kOneTick));
        return replacement.Stop;
    }

    // An open end of the span is the source's end.
    KTime start = replacement.Start == kMinusInfinity ? source.GetFirstTime() : replacement.Start;
    KTime stop = replacement.Stop == kPlusInfinity ? source.GetLastTime() : replacement.Stop;
    const KTime spanStart = AddSaturated(start, replacement.Offset);
    const KTime spanStop = AddSaturated(stop, replacement.Offset);
    bool isStartOpen = replacement.Start == kMinusInfinity;
    bool isStopOpen = replacement.Stop == kPlusInfinity;

    // Ends that move to keys of the source are no longer open.
    if (!replacement.ExactSpan) {
        const bool isLoose = replacement.ForQuaternion;
        const int first = source.KeyFindAtOrAfter(isLoose ? AddSaturated(start, kOneTickBack) : start);
        const int after = source.KeyFindAtOrAfter(stop);
        const int last =
            isLoose ? std::min(after, source.mKeyCount - 1) : after - !source.IsKeyAt(after, stop);
        if (first < source.mKeyCount) {
            start = source.KeyGetTime(first);
            isStartOpen = false;
        }
        if (last >= 0) {
            stop = source.KeyGetTime(last);
            isStopOpen = false;
        }
    }

    const KTime afterSpan = AddSaturated(spanStop, kOneTick);
    const float arrivingSlope = EvaluateLeftDerivative(spanStart);
    const float leavingSlope = EvaluateRightDerivative(spanStop);
    // The last key of the source may lie beyond the span.
    const KTime lastTime = std::max(spanStop, AddSaturated(stop, replacement.Offset));
    const KFCurveTangeantInfo nextLeft =
        GetArrivingTangeant(KeyFindAtOrAfter(AddSaturated(lastTime, kOneTick)));
    Delete(replacement.ForQuaternion ? spanStart : AddSaturated(spanStart, kOneTickBack), afterSpan);
    const int lastAdded = AddChangedKeys(replacement, start, stop);
    if (lastAdded >= 0)
        KeySetLeftDerivativeInfo(lastAdded + 1, nextLeft, false);

    // The slopes at the seams stay what they were.
    const auto takesSlope = [this](int index) {
        return (KeyGetTangeantMode(index) & (kTangeantUser | kTangeantAuto)) != 0;
    };
    const int seam = KeyFindAtOrAfter(spanStart);
    if (!isStartOpen && seam < mKeyCount && KeyGetTime(seam) <= spanStop &&
        (replacement.ForQuaternion || takesSlope(seam)))
        KeySetLeftDerivative(seam, arrivingSlope);
    if (!isStopOpen && lastAdded >= 0 && takesSlope(lastAdded))
        KeySetRightDerivative(lastAdded, leavingSlope);
    return spanStop;
}

/// Adds the source's keys from start to stop. Returns the index of the last one, -1 when there is none.
int KFCurve::AddChangedKeys(const SpanReplacement& replacement, KTime start, KTime stop) {
    const KFCurve& source = *replacement.Source;
    const int first = source.KeyFindAtOrAfter(start);
    const int end = source.KeyFindAtOrAfter(AddSaturated(stop, kOneTick));
    if (first >= end)
        return -1;

    // The keys behind wait aside, so that each key is moved once and not for every key added before it.
    const int place = KeyFindAtOrAfter(AddSaturated(source.KeyGetTime(first), replacement.Offset));
    std::vector<KFCurveKey> behind;
    behind.reserve(mKeyCount - place);
    for (int index = place; index < mKeyCount; ++index)
        behind.push_back(KeyGet(index));
    mKeyCount = place;

    auto next = behind.cbegin();
    int added = -1;
    for (int index = first; index < end; ++index) {
        const KFCurveKey key = replacement.MakeKey(index, start, stop);
        for (; next != behind.cend() && next->GetTime() < key.GetTime(); ++next)
            AppendSlot() = *next;
        const bool replaces = next != behind.cend() && next->GetTime() == key.GetTime();
        next += replaces;
        // Times that the offset moves beyond the last possible one become one time.
        (added >= 0 && IsKeyAt(added, key.GetTime()) ? *KeyGetPtr(added) : AppendSlot()) = key;
        added = mKeyCount - 1;
        CallbackAddEvent(replaces ? kCurveKeyReplaced : kCurveKeyAdded, added);
    }
    for (; next != behind.cend(); ++next)
        AppendSlot() = *next;

    if (replacement.NegateSlopes)
        NegateArrivingSlope(place);
    return added;
}

/// Makes the curve flat from start to stop and keeps it as it is outside.
void KFCurve::FillSpan(KTime start, KTime stop, float value) {
    const bool isStartOpen = start == kMinusInfinity;
    const bool isStopOpen = stop == kPlusInfinity;
    if (stop < start)
        return;

    // The keys beside the span take their values before the span changes.
    const KTime before = AddSaturated(start, kOneTickBack);
    const KTime after = AddSaturated(stop, kOneTick);
    if (!isStartOpen)
        KeyOutsideOfSpan(before);
    if (!isStopOpen)
        KeyOutsideOfSpan(after);
    Delete(before, after);
    if (isStartOpen && isStopOpen) {
        SetValue(value);
        return;
    }

    for (const KTime end : {start, stop}) {
        if (end == kMinusInfinity || end == kPlusInfinity)
            continue;
        CandidateSet(end, value);
        CandidateKey(nullptr, kCurveCubic, kTangeantUser, kContinuitySmooth, true);
        const int index = KeyFindAtOrAfter(end);
        KeySetLeftDerivative(index, 0.0f);
        KeySetRightDerivative(index, 0.0f);
    }
}

/// Adds a key that changes nothing, and leads on as the segment does on which it lies.
void KFCurve::KeyOutsideOfSpan(KTime time) {
    const int next = KeyFindAtOrAfter(time);
    if (IsKeyAt(next, time))
        return;
    const bool isConstant = next > 0 && next < mKeyCount && KeyGetInterpolation(next - 1) == kCurveConstant;
    const unsigned mode = isConstant ? KeyGetConstantMode(next - 1) : kTangeantUser;
    CandidateEvaluate(time);
    CandidateKey(nullptr, isConstant ? kCurveConstant : kCurveCubic, mode, kContinuityInsert);
}

} // namespace ozaplugins_200602_KFCurve
