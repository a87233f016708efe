#include "kbaselib/ksdkvector.h"
#include "kfcurve/kfcurve.h"
#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurvekeptslopes.h"
#include "kfcurve/kfcurverebuild.h"

#include <algorithm>
#include <cmath>
#include <memory>

namespace ozaplugins_200602_KFCurve {

using ozaplugins_200602::KSdkVector;

namespace {

constexpr KTime kOneTick(1);
constexpr KTime kOneTickBack(-1);

/// Offsets of rotation values that count as none.
constexpr float kSmallOffset = 1e-7f;

} // namespace

// Copying.

void KFCurve::CopyFrom(const KFCurve& source, bool withKeys) {
    if (&source == this || (withKeys && !mKeys.HasRoomFor(source.mKeyCount)))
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
    if (!copy)
        return nullptr;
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
    if (sourceCount == 0 || !HasMemoryToEdit(mKeyCount + sourceCount))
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
        KeyRestoreLeftDerivativeInfo(first, firstLeft);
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
        KeyRestoreLeftDerivativeInfo(index + 1, nextLeft);
        KeyRestoreLeftDerivativeInfo(index, sourceIndex == 0 ? firstLeft
                                                             : source->KeyGetLeftDerivativeInfo(sourceIndex));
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
        KeyRestoreLeftDerivativeInfo(first, nextLeft);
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

/// The span that is replaced, in the source, with the keys from the first to be added to that behind the
/// last.
struct KFCurve::SourceSpan {
    KTime Start;
    KTime Stop;
    bool IsStartOpen;
    bool IsStopOpen;
    int FirstKey;
    int EndKey;
};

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
    /// Finds keys within a tick of the start and up to one beyond the stop; keeps a key at the start.
    bool ForQuaternion = false;

    SourceSpan FindSpan() const;
    bool ChangesValues() const { return ValueOffset != 0.0f || StartFactor != 1.0f || StopFactor != 1.0f; }
    KTime GetNewTime(int sourceKey) const { return AddSaturated(Source->KeyGetTime(sourceKey), Offset); }
    double GetFactor(int sourceKey, const SourceSpan& span) const;
    KFCurveKey MakeKey(int sourceKey, const SourceSpan& span) const;
};

KFCurve::SourceSpan KFCurve::SpanReplacement::FindSpan() const {
    // An open end of the span is the source's end.
    SourceSpan span = {Start, Stop, Start == kMinusInfinity, Stop == kPlusInfinity, 0, 0};
    if (span.IsStartOpen)
        span.Start = Source->GetFirstTime();
    if (span.IsStopOpen)
        span.Stop = Source->GetLastTime();

    // Ends that move to keys of the source are no longer open.
    if (!ExactSpan) {
        const int first =
            Source->KeyFindAtOrAfter(ForQuaternion ? AddSaturated(span.Start, kOneTickBack) : span.Start);
        const int after = Source->KeyFindAtOrAfter(span.Stop);
        const int last = ForQuaternion ? std::min(after, Source->mKeyCount - 1)
                                       : after - !Source->IsKeyAt(after, span.Stop);
        if (first < Source->mKeyCount) {
            span.Start = Source->KeyGetTime(first);
            span.IsStartOpen = false;
        }
        if (last >= 0) {
            span.Stop = Source->KeyGetTime(last);
            span.IsStopOpen = false;
        }
    }
    span.FirstKey = Source->KeyFindAtOrAfter(span.Start);
    span.EndKey = Source->KeyFindAtOrAfter(AddSaturated(span.Stop, kOneTick));
    return span;
}

/// The factor for a key of the source.
double KFCurve::SpanReplacement::GetFactor(int sourceKey, const SourceSpan& span) const {
    const double length =
        span.Start < span.Stop ? static_cast<double>(GetTicksBetween(span.Start, span.Stop)) : 1.0;
    const double part =
        static_cast<double>(GetTicksBetween(span.Start, Source->KeyGetTime(sourceKey))) / length;
    return (1.0 - part) * StartFactor + part * StopFactor;
}

/// The key that stands for one of the source.
KFCurveKey KFCurve::SpanReplacement::MakeKey(int sourceKey, const SourceSpan& span) const {
    KFCurveKey key = Source->KeyGet(sourceKey);
    if (ChangesValues())
        key.SetValue(ValueOffset + static_cast<float>(GetFactor(sourceKey, span)) * key.GetValue());
    key.SetTime(GetNewTime(sourceKey));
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
    if (!HasMemoryToEdit(mKeyCount + source->mKeyCount))
        return;
    KFCurveModification modification(*this);
    SpanReplacement replacement{source, start, stop, exactSpan, fillEmpty, offset};
    if (std::fabs(insideOffset) > kSmallOffset || mirrorInside) {
        replacement.ValueOffset = insideOffset;
        replacement.StartFactor = replacement.StopFactor = mirrorInside ? -1.0f : 1.0f;
    }
    const KTime end = ReplaceSpan(replacement);
    if (std::fabs(afterOffset) <= kSmallOffset && !mirrorAfter)
        return;

    // The key before those that change leads on to them.
    const int first = KeyFindAtOrAfter(AddSaturated(end, kOneTick));
    const int seam = std::max(first - 1, 0);
    const KFCurveKeptSlopes slopes(*this, seam);
    const float factor = mirrorAfter ? -1.0f : 1.0f;
    for (int index = first; index < mKeyCount; ++index)
        KeySetValue(index, afterOffset + factor * KeyGetValue(index));
    for (int index = seam; index < mKeyCount; ++index)
        KeySetSlopes(index, (index < first ? 1.0f : factor) * slopes.GetArriving(index),
                     factor * slopes.GetLeaving(index));
}

/// Returns where the span ends in this curve.
KTime KFCurve::ReplaceSpan(const SpanReplacement& replacement) {
    const KFCurve& source = *replacement.Source;
    if (!HasMemoryToEdit(mKeyCount + source.mKeyCount))
        return replacement.Stop;
    KFCurveModification modification(*this);
    if (source.mKeyCount == 0) {
        if (replacement.FillEmpty)
            FillSpan(replacement.Start, replacement.Stop, source.mValue);
        else
            Delete(AddSaturated(replacement.Start, kOneTickBack), AddSaturated(replacement.Stop, kOneTick));
        return replacement.Stop;
    }

    const KTime spanStart = AddSaturated(
        replacement.Start == kMinusInfinity ? source.GetFirstTime() : replacement.Start, replacement.Offset);
    const KTime spanStop = AddSaturated(
        replacement.Stop == kPlusInfinity ? source.GetLastTime() : replacement.Stop, replacement.Offset);
    const KTime beforeSpan = replacement.ForQuaternion ? spanStart : AddSaturated(spanStart, kOneTickBack);
    const KTime afterSpan = AddSaturated(spanStop, kOneTick);
    const SourceSpan span = replacement.FindSpan();
    if (span.FirstKey >= span.EndKey) {
        Delete(beforeSpan, afterSpan);
        return spanStop;
    }

    // Where keys are added at the very ends of the span, the former curve tells how this one arrives at them
    // and goes on from them, with keys of its own there.
    const bool meetsStart = replacement.GetNewTime(span.FirstKey) == spanStart && !span.IsStartOpen;
    const bool meetsStop = replacement.GetNewTime(span.EndKey - 1) == spanStop && !span.IsStopOpen;
    const std::unique_ptr<KFCurve> former(Copy());
    const auto addFormerKey = [&](KTime time) {
        if (former->mKeyCount > 0 && former->GetFirstTime() < time && time < former->GetLastTime())
            former->KeyInsert(time);
    };
    if (meetsStart)
        addFormerKey(spanStart);
    if (meetsStop)
        addFormerKey(spanStop);

    // A curve that has no keys for a moment keeps its default value.
    const float defaultValue = mValue;
    Delete(beforeSpan, afterSpan);
    mValue = defaultValue;
    const int lastAdded = AddChangedKeys(replacement, span);
    const int firstAdded = KeyFindAtOrAfter(replacement.GetNewTime(span.FirstKey));
    if (meetsStart && firstAdded > 0)
        GoOnAs(*former, firstAdded - 1);
    if (meetsStop && lastAdded < mKeyCount - 1)
        GoOnAs(*former, lastAdded);

    // The added keys have the slopes of the source, those beside them the ones that they had. Where they
    // meet, the curve arrives and leaves as before.
    if (firstAdded > 0)
        KeepFormerSlopes(*former, firstAdded - 1);
    const float arriving = former->EvaluateLeftDerivative(spanStart);
    const float leaving = former->EvaluateRightDerivative(spanStop);
    SetAddedSlopes(replacement, span, meetsStart ? &arriving : nullptr, meetsStop ? &leaving : nullptr);
    if (lastAdded < mKeyCount - 1)
        KeepFormerSlopes(*former, lastAdded + 1);
    return spanStop;
}

/// Gives the added keys the slopes of the source, but for those given for the first and the last one.
void KFCurve::SetAddedSlopes(const SpanReplacement& replacement, const SourceSpan& span,
                             const float* arriving, const float* leaving) {
    const KFCurve& source = *replacement.Source;
    const double seconds = GetSecondsBetween(span.Start, span.Stop);
    const double growth = seconds > 0.0 ? (replacement.StopFactor - replacement.StartFactor) / seconds : 0.0;
    int hint = 0;
    for (int key = span.FirstKey; key < span.EndKey; ++key) {
        // The slope of a product.
        const auto factor = static_cast<float>(replacement.GetFactor(key, span));
        const auto rise = static_cast<float>(growth * source.KeyGetValue(key));
        const float left = factor * source.KeyGetLeftDerivative(key) + rise;
        const float right = factor * source.KeyGetRightDerivative(key) + rise;
        KeySetSlopes(KeyFindAtOrAfter(replacement.GetNewTime(key), &hint),
                     arriving && key == span.FirstKey ? *arriving : left,
                     leaving && key == span.EndKey - 1 ? *leaving : right);
    }
}

void KFCurve::KeepFormerSlopes(const KFCurve& former, int index) {
    const int formerIndex = former.KeyFindAtOrAfter(KeyGetTime(index));
    KeyRestoreLeftDerivativeInfo(index, former.KeyGetLeftDerivativeInfo(formerIndex));
    KeySetSlopes(index, former.KeyGetLeftDerivative(formerIndex), former.KeyGetRightDerivative(formerIndex));
}

/// Lets the curve go on from a key as the former curve does at that time. The key's value stays.
void KFCurve::GoOnAs(const KFCurve& former, int index) {
    KFCurveKey key = former.KeyGet(former.KeyFindAtOrAfter(KeyGetTime(index)));
    key.SetValue(KeyGetValue(index));
    KeySet(index, key);
}

/// Adds the source's keys of the span. Returns the place of the last one.
int KFCurve::AddChangedKeys(const SpanReplacement& replacement, const SourceSpan& span) {
    // The keys behind wait aside, so that each key is moved once and not for every key added before it.
    const int place = KeyFindAtOrAfter(replacement.GetNewTime(span.FirstKey));
    KSdkVector<KFCurveKey> behind;
    behind.reserve(mKeyCount - place);
    for (int index = place; index < mKeyCount; ++index)
        behind.push_back(KeyGet(index));
    mKeyCount = place;

    auto next = behind.cbegin();
    int added = -1;
    for (int index = span.FirstKey; index < span.EndKey; ++index) {
        const KFCurveKey key = replacement.MakeKey(index, span);
        for (; next != behind.cend() && next->GetTime() < key.GetTime(); ++next)
            *AppendSlot() = *next;
        const bool replaces = next != behind.cend() && next->GetTime() == key.GetTime();
        next += replaces;
        // Times that the offset moves beyond the last possible one become one time.
        *(added >= 0 && IsKeyAt(added, key.GetTime()) ? KeyGetPtr(added) : AppendSlot()) = key;
        added = mKeyCount - 1;
        CallbackAddEvent(replaces ? kCurveKeyReplaced : kCurveKeyAdded, added);
    }
    for (; next != behind.cend(); ++next)
        *AppendSlot() = *next;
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
