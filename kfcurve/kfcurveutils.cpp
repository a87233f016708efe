/*
 * Compares, converts, resamples and merges whole curves, and reports what kinds of keys they have.
 * Conversion and resampling first work out how many keys they need and whether memory allows them,
 * and only then open a KFCurveModification on the destination and append keys from front to back.
 * A second pass, KeepArrivingSlopes, looks at pairs of neighbouring keys and so runs once the last
 * key is in place. Resampling in place and merging prepare their keys in a temporary curve. The
 * shared state is smError, which the queries for combined attributes write on a finding and leave
 * alone otherwise.
 */
#include "kfcurve/kfcurveutils.h"

#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurvenode.h"
#include "kfcurve/kfcurvesteps.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>

namespace ozaplugins_200602_KFCurve {

namespace {

// The values are the positions of the matching texts in kErrors, so the two have to change
// together.
enum EError { eNoKey = 0, eMultipleKinds = 1 };

const char* const kErrors[] = {"No key", "Multiple interpolation or tangeants types", "Multiple key count",
                               "Unsynched keys", "Left unchanged"};

/// How a key is drawn, apart from its slopes.
struct KeyKind {
    unsigned Interpolation = kCurveCubic;
    unsigned TangeantMode = kTangeantAuto;

    // A tangent mode can be present on constant and linear keys too, where it means no slope,
    // hence the test of the interpolation. The mode is tested for a bit, so combinations that
    // contain kTangeantUser pass as well.
    bool HasSlopes() const { return Interpolation == kCurveCubic && (TangeantMode & kTangeantUser); }
};

KeyKind GetKind(const KFCurveKey& key) { return {key.GetInterpolation(), key.GetTangeantMode()}; }

// The tolerance is absolute, about 2.2e-16, so beyond 2 only identical doubles pass. The negated
// comparison also lets a NaN difference pass, which is what two equal infinities give.
bool AreNear(double a, double b) { return !(std::fabs(a - b) > std::numeric_limits<double>::epsilon()); }

bool AreKeysEqual(const KFCurveKey& a, const KFCurveKey& b) {
    if (a.GetTime() != b.GetTime() || !AreNear(a.GetValue(), b.GetValue()) ||
        a.GetInterpolation() != b.GetInterpolation())
        return false;
    // Tangent modes and slopes play no part in constant and linear keys, so differences there
    // don't count.
    if (a.GetInterpolation() != kCurveCubic)
        return true;

    // The words of automatic tangents are not compared.
    const int comparedWords = a.IsCubicWith(kTangeantTCB) ? 3 : a.HasUserSlopes() ? 2 : 0;
    // The modes are compared first. Only when they agree does the word count, which was taken from
    // a alone, fit b too. With 0 words std::equal is true, so automatic keys are equal by their
    // mode.
    return a.GetTangeantMode() == b.GetTangeantMode() &&
           std::equal(a.GetDataPtr(), a.GetDataPtr() + comparedWords, b.GetDataPtr(), AreNear);
}

/// Combines an attribute of all keys.
template <typename GetAttribute>
bool CombineAttributes(unsigned& combined, const KFCurve& curve, const char* differentMessage,
                       GetAttribute getAttribute) {
    // Set before the test for keys, so that a curve without any yields 0 and not the caller's old
    // value.
    combined = 0;
    if (curve.KeyGetCount() == 0) {
        KFCurveUtils::GetError()->SetLastError(eNoKey, "KFCurveFilter, No key to be filtered.");
        return false;
    }
    bool areSame = true;
    for (int i = 0; i < curve.KeyGetCount(); ++i) {
        combined |= getAttribute(i);
        // Holds the union so far against the first key: for 2, 2 and 4 it becomes 6 at the third
        // key, and areSame stays false from there on. The loop still runs to the end, because the
        // caller gets the union of all keys.
        areSame = areSame && combined == getAttribute(0);
    }
    if (!areSame)
        KFCurveUtils::GetError()->SetLastError(eMultipleKinds, differentMessage);
    return true;
}

// Making a curve of samples of another one. The slope that arrives at a key is stored in the key before it,
// but the key itself decides how it is read: so arriving slopes are set when all keys are there.

void AddSample(KFCurve& destination, const KFCurve& source, KTime time, KeyKind kind) {
    // The slope with which the source leaves this time. Where the source has a corner, the
    // arriving one differs and is filled in later by KeepArrivingSlopes.
    const float slope = kind.HasSlopes() ? source.EvaluateRightDerivative(time) : 0.0f;
    // The key count as index appends, so callers have to add samples in ascending time.
    destination.KeySet(destination.KeyGetCount(), time, source.Evaluate(time), kind.Interpolation,
                       kind.TangeantMode, slope);
}

/// Gives the keys the slopes at which the source arrives there. Automatic tangents in a row find theirs
/// themselves.
void KeepArrivingSlopes(KFCurve& curve, const KFCurve& source) {
    // Begins at 1 because no segment arrives at the first key. With fewer than two keys nothing
    // happens.
    for (int i = 1; i < curve.KeyGetCount(); ++i) {
        // One user key at either end of the segment is enough to need the slope, even if its
        // neighbour is automatic.
        if (!curve.KeyGetPtr(i - 1)->HasUserSlopes() && !curve.KeyGetPtr(i)->HasUserSlopes())
            continue;
        // The whole record is read, changed in one field and written back, so that what else it
        // holds about the arriving side survives.
        KFCurveTangeantInfo left = curve.KeyGetLeftDerivativeInfo(i);
        left.Derivative = source.EvaluateLeftDerivative(curve.KeyGetTime(i));
        curve.KeyRestoreLeftDerivativeInfo(i, left);
    }
}

// Shared by the two overloads that write into another curve. They differ in getKindAt, which picks
// the kind of key for each time, and in keepsSteps. Every early return comes before the
// destination is touched.
template <typename GetKindAt>
void ResampleAs(const KFCurve& source, KFCurve& destination, KTime start, KTime stop, KTime period,
                bool lastKeyAtStop, bool keepsSteps, GetKindAt getKindAt) {
    const int count = start < stop ? GetSampleCount(start, stop, period) : 0;
    // With keepsSteps the estimate grows by one key for each key of the source, as room for the
    // times that AddStepTimes adds.
    if (count == 0 || !HasMemoryToEdit(count + (keepsSteps ? source.KeyGetCount() : 0)))
        return;
    const KFCurve* const curves[] = {&source};
    // The times are complete before the destination is cleared. An empty list therefore ends the
    // call with the old keys still in place.
    const KSdkVector<KTime> times = ozaplugins_200602::kWithoutMemory(KSdkVector<KTime>(), [&] {
        KSdkVector<KTime> all = GetSampleTimes(source, start, stop, period, count);
        // A last sample at 8 with a stop of 10 gets a further one at 10; if the last sample is
        // already at 10, there is no second key there.
        if (lastKeyAtStop && all.back() < stop)
            all.push_back(stop);
        if (keepsSteps)
            AddStepTimes(all, curves, period);
        return all;
    });
    if (times.empty())
        return;

    KFCurveModification modification(destination);
    destination.KeyClear();
    destination.ResizeKeyBuffer(static_cast<int>(times.size()));
    for (const KTime time : times)
        AddSample(destination, source, time, getKindAt(time));
    // Has to follow the loop, since it reads the keys on both sides of each segment.
    KeepArrivingSlopes(destination, source);
    if (keepsSteps)
        KeepSteps(destination, curves, period);
}

/// Whether one key of the wanted kind, with the slopes of the given key, stands for the same segment.
bool CanTakeSlopes(KeyKind wanted, KeyKind kind) {
    // Without slopes in the wanted kind there is nothing to carry over, and a constant or linear
    // segment is left to sampling.
    if (!wanted.HasSlopes() || kind.Interpolation != kCurveCubic)
        return false;
    // Goes one way only: a key with a break can hold what a plain user key holds, while the
    // reverse could lose one of two different slopes.
    const bool isUser = kind.TangeantMode == kTangeantUser && wanted.TangeantMode == kTangeantUserBreak;
    return isUser || (kind.TangeantMode & kTangeantAuto);
}

/// Gives the last key the weights of the segment that a source key starts.
void CopyWeights(KFCurve& destination, const KFCurve& source, int sourceKey) {
    // Works on the key that was just appended, so it has to be called right after AddSample.
    const int key = destination.KeyGetCount() - 1;
    // The weight arriving at the next key is stored in this one, like the arriving slope, so both
    // weights of the segment come from a single source key.
    for (const EKFCurveDataIndex weight : {eKFCurveRightWeight, eKFCurveNextLeftWeight})
        destination.KeySetDataDouble(key, weight, source.KeyGetDataDouble(sourceKey, weight));
    destination.KeySetTangeantWeightMode(key, source.KeyGetTangeantWeightMode(sourceKey));
}

} // namespace

KError KFCurveUtils::smError(kErrors, std::size(kErrors));

// Neither pointer may be null. The key counts are compared before the loop, which makes each index
// valid for both curves.
bool KFCurveUtils::CompareCurve(const KFCurve* a, const KFCurve* b) {
    if (!AreNear(a->GetValue(), b->GetValue()) || a->KeyGetCount() != b->KeyGetCount())
        return false;
    for (int i = 0; i < a->KeyGetCount(); ++i)
        if (!AreKeysEqual(*a->KeyGetPtr(i), *b->KeyGetPtr(i)))
            return false;
    return true;
}

// Kinds of keys.

bool KFCurveUtils::GetGlobalInterpolation(unsigned& interpolation, const KFCurve& curve) {
    return CombineAttributes(interpolation, curve, "KFCurveFilter, No single interpolation type.",
                             [&](int key) { return curve.KeyGetInterpolation(key); });
}

bool KFCurveUtils::GetGlobalTangeant(unsigned& tangeantMode, const KFCurve& curve) {
    return CombineAttributes(tangeantMode, curve, "KFCurveFilter, No single tangeant mode.",
                             [&](int key) { return curve.KeyGetTangeantMode(key); });
}

// The caller provides room for kKeyKindCount numbers. Slots 0 and 1 are for constant and linear
// keys, the others follow the order of modes: a cubic key with kTangeantUser, at position 2 there,
// goes to slot 4.
bool KFCurveUtils::GetInterpolationAndTangeantCount(const KFCurve& curve, int* counts) {
    static constexpr unsigned modes[] = {kTangeantAuto, kTangeantAutoBreak, kTangeantUser, kTangeantUserBreak,
                                         kTangeantTCB};
    std::fill_n(counts, kKeyKindCount, 0);
    for (int i = 0; i < curve.KeyGetCount(); ++i) {
        const KeyKind kind = GetKind(*curve.KeyGetPtr(i));
        counts[0] += kind.Interpolation == kCurveConstant;
        counts[1] += kind.Interpolation == kCurveLinear;
        // Modes are compared whole and not by bits, so a cubic key lands in one slot at most, and
        // in none if its mode is not listed.
        for (std::size_t mode = 0; mode < std::size(modes); ++mode)
            counts[2 + mode] += kind.Interpolation == kCurveCubic && kind.TangeantMode == modes[mode];
    }
    return true;
}

void KFCurveUtils::ConvertCurveInterpolationRecursive(unsigned interpolation, unsigned tangeantMode,
                                                      KFCurveNode& node) {
    // Goes down to the children before the node's own curve, and also through nodes that have no
    // curve.
    for (int i = 0; i < node.GetCount(); ++i)
        ConvertCurveInterpolationRecursive(interpolation, tangeantMode, *node.Get(i));
    KFCurve* curve = node.FCurveGet();
    if (!curve)
        return;
    KFCurveModification modification(*curve);
    for (int i = 0; i < curve->KeyGetCount(); ++i) {
        curve->KeySetInterpolation(i, interpolation);
        // Keys that become constant are not given the tangent mode.
        if (interpolation != kCurveConstant)
            curve->KeySetTangeantMode(i, tangeantMode);
    }
}

// Works segment by segment: a key that is already of the wanted kind is copied whole, one whose
// slopes can be taken over becomes a single key with the same weights, and any other is followed
// by samples up to the next key.
void KFCurveUtils::ConvertCurve(const KFCurve& source, KFCurve& destination, unsigned interpolation,
                                unsigned tangeantMode, KTime step) {
    const KeyKind wanted{interpolation, tangeantMode};
    const int count = source.KeyGetCount();
    const int stepCount =
        count > 0 ? GetSampleCount(source.KeyGetTime(0), source.KeyGetTime(count - 1), step) : 0;
    // Steps start anew at each key, so a segment gets fewer extra keys than its length divided by
    // the step: 2 for a length of 10 and a step of 4. Summed up, they stay below the whole span
    // divided by the step.
    if (!HasMemoryToEdit(count + stepCount))
        return;
    KFCurveModification modification(destination);
    destination.CopyFrom(source, false);
    destination.ResizeKeyBuffer(count);
    for (int i = 0; i < count; ++i) {
        const KeyKind kind = GetKind(*source.KeyGetPtr(i));
        // Tangent modes only matter between cubic keys; a linear key counts as linear whatever its
        // mode.
        if (kind.Interpolation == interpolation &&
            (interpolation != kCurveCubic || kind.TangeantMode == tangeantMode)) {
            destination.KeySet(destination.KeyGetCount(), &source, i);
            continue;
        }
        const KTime time = source.KeyGetTime(i);
        AddSample(destination, source, time, wanted);
        if (CanTakeSlopes(wanted, kind))
            CopyWeights(destination, source, i);
        // The last key starts no segment. A stepCount of 0 also keeps a step that is not positive
        // away from the loop below, which would not end with it.
        if (stepCount == 0 || i == count - 1 || CanTakeSlopes(wanted, kind))
            continue;
        // Keys at 0 and 10 with a step of 4 give samples at 4 and 8. The strict comparison leaves
        // 10 to the next round of the outer loop.
        for (KTime next = time + step; next < source.KeyGetTime(i + 1); next = next + step)
            AddSample(destination, source, next, wanted);
    }
    KeepArrivingSlopes(destination, source);
}

// Resampling.

void KFCurveUtils::Resample(const KFCurve& source, KFCurve& destination, KTime start, KTime stop,
                            KTime period, unsigned interpolation, unsigned tangeantMode, bool lastKeyAtStop) {
    ResampleAs(source, destination, start, stop, period, lastKeyAtStop, false, [=](KTime) {
        return KeyKind{interpolation, tangeantMode};
    });
}

void KFCurveUtils::Resample(const KFCurve& source, KFCurve& destination, KTime start, KTime stop,
                            KTime period, bool lastKeyAtStop) {
    ResampleAs(source, destination, start, stop, period, lastKeyAtStop, true, [&](KTime time) {
        // TCB values belong to the distances of their keys.
        const double index = source.KeyFind(time);
        // Times before the first or after the last key, and a curve without keys, get the default
        // kind, cubic with automatic tangents.
        const bool isOnKeys = index >= 0.0 && index <= source.KeyGetCount() - 1;
        // The cast drops the fraction: an index of 2.4 selects key 2, whose kind governs the
        // segment up to key 3.
        const KFCurveKey* key = isOnKeys ? source.KeyGetPtr(static_cast<int>(index)) : nullptr;
        return key && !key->IsCubicWith(kTangeantTCB) ? GetKind(*key) : KeyKind();
    });
}

// Samples the curve into a temporary one and then puts that in place of the span, so that no
// sample is taken from a curve that is already changed.
void KFCurveUtils::Resample(KFCurve& curve, KTime period, KTime start, KTime stop, bool onFrame) {
    if (stop <= start || period <= KTime(0))
        return;
    const int keyCount = curve.KeyGetCount();
    // Open ends are resolved before anything is counted. A curve without keys ends up with stop at
    // start or before it, and so stays as it is.
    if (start <= kMinusInfinity)
        start = keyCount > 0 ? curve.KeyGetTime(0) : KTime(0);
    if (stop == kPlusInfinity)
        stop = keyCount > 0 ? curve.KeyGetTime(keyCount - 1) : start;

    const KTime first = onFrame ? GetFirstFrame(start, period) : start;
    // The test is needed again here: an open stop may have moved to a last key before start, and
    // GetFirstFrame may have moved first beyond stop.
    const int count = first < stop ? GetSampleCount(first, stop, period) : 0;
    if (count == 0 || !HasMemoryToEdit(keyCount + count))
        return;
    const KSdkVector<KTime> times = ozaplugins_200602::kWithoutMemory(
        KSdkVector<KTime>(), [&] { return GetSampleTimes(curve, first, stop, period, count); });
    if (times.empty())
        return;
    const std::unique_ptr<KFCurve> samples(KFCurveCreate());
    samples->ResizeKeyBuffer(count);
    for (const KTime time : times)
        samples->KeyAppendFast(time, curve.Evaluate(time));
    // The span begins at start even when onFrame lets the samples begin later, at first.
    curve.Replace(samples.get(), start, stop, true, true);
}

// The period must not be 0, as it is a divisor. For a time of 2400 and a period of 1000 the rest
// is 400, and the missing 600 lead to 3000.
KTime KFCurveUtils::GetFirstFrame(KTime time, KTime period) {
    const KTime rest(time.GetTicks() % period.GetTicks());
    // Negative times leave here as well, so a negative remainder is never used in the sum below.
    if (time < period || IsRightBefore(KTime(0), rest, period) || IsRightBefore(rest, period, period))
        return time;
    return AddSaturated(time, period - rest);
}

// Joining.

void KFCurveUtils::Merge(const KFCurve& base, const KFCurve& insert, KFCurve& result) {
    const int baseCount = base.KeyGetCount();
    const int insertCount = insert.KeyGetCount();
    if ((baseCount == 0 && insertCount == 0) || !HasMemoryToEdit(baseCount + insertCount))
        return;
    if (insertCount == 0) {
        result.CopyFrom(base);
        return;
    }
    const KTime first = insert.KeyGetTime(0);
    const KTime last = insert.KeyGetTime(insertCount - 1);
    // If insert reaches from the first key of base to the last or further, no key of base would
    // remain. With base from 0 to 20, an insert from 5 to 12 fails this test and is merged below.
    if (baseCount == 0 || (first <= base.KeyGetTime(0) && last >= base.KeyGetTime(baseCount - 1))) {
        result.CopyFrom(insert);
        return;
    }

    // The replacement happens in a copy because base is only read. The result is not cleared until
    // the merged keys are complete.
    const std::unique_ptr<KFCurve> merged(base.Copy());
    merged->Replace(&insert, first, last, true);
    KFCurveModification modification(result);
    result.KeyClear();
    result.ResizeKeyBuffer(merged->KeyGetCount());
    for (int i = 0; i < merged->KeyGetCount(); ++i)
        result.KeySet(i, merged.get(), i);
}

// Zero or positive: a first key at 10 and a time of 4 give 6.
KTime KFCurveUtils::FindTimeOffsetBefore(const KFCurve& curve, KTime time) {
    const bool isBefore = curve.KeyGetCount() > 0 && time < curve.KeyGetTime(0);
    return isBefore ? curve.KeyGetTime(0) - time : KTime(0);
}

// Zero or negative: a last key at 20 and a time of 25 give -5. Without keys, last is -1 and the
// offset 0.
KTime KFCurveUtils::FindTimeOffsetAfter(const KFCurve& curve, KTime time) {
    const int last = curve.KeyGetCount() - 1;
    return last >= 0 && time > curve.KeyGetTime(last) ? curve.KeyGetTime(last) - time : KTime(0);
}

} // namespace ozaplugins_200602_KFCurve
