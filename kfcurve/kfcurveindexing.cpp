/*
 * Treats the copies that extrapolation puts before and after a curve as if they held keys of their
 * own. From a time, KeyFindAll lets BringInside fold it onto the stored keys and searches there,
 * or settles for an end key. From an index, FindShownKey works out the stored key, the copy and
 * the reading direction, which MapIndexAll, KeyGetRawAll and KeyGetTimeAll build on. Neighbouring
 * copies share their border key, so a copy adds one key less than the curve has.
 */
#include "kfcurve/kfcurve.h"
#include "kfcurve/kfcurvedistances.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

namespace ozaplugins_200602_KFCurve {

namespace {

/// Copies are numbered away from the keys, from 0; every other one of a mirrored curve runs backwards.
bool IsMirrored(unsigned extrapolation, std::uint64_t copy) {
    return extrapolation == kExtrapolationMirror && copy % 2 == 0;
}

} // namespace

double KFCurve::KeyFindAll(KTime time, int* last) const {
    if (mKeyCount == 0)
        return -1.0;
    int endKey;
    if (BringInside(time, endKey))
        return KeyFind(time, last);
    if (last)
        *last = endKey;
    return endKey;
}

/// Folds a time outside the keys back onto them. False where the curve shows one of its end keys instead.
bool KFCurve::BringInside(KTime& time, int& endKey) const {
    const bool isBefore = time < GetFirstTime();
    // Both end times count as inside, so the distance below is at least one tick.
    if (!isBefore && !(GetLastTime() < time))
        return true;
    endKey = isBefore ? 0 : mKeyCount - 1;

    const Extrapolation& extrapolation = isBefore ? mPreExtrapolation : mPostExtrapolation;
    const std::uint64_t span = GetTicksBetween(GetFirstTime(), GetLastTime());
    const bool repeats =
        extrapolation.Type == kExtrapolationRepetition || extrapolation.Type == kExtrapolationMirror;
    // A span of 0, as a single key gives, would be a division by zero below.
    if (!repeats || span == 0 || time == kPlusInfinity)
        return false;

    // Before the keys, a copy that would reach below the lowest time is not shown.
    std::uint64_t copies = extrapolation.Count;
    if (isBefore) {
        const KTime lowest(std::numeric_limits<std::int64_t>::min());
        const std::uint64_t possible = GetTicksBetween(lowest, GetFirstTime()) / span;
        if (copies > possible)
            copies = possible > 0 ? possible - 1 : 0;
    }

    const std::uint64_t distance =
        isBefore ? GetTicksBetween(time, GetFirstTime()) : GetTicksBetween(GetLastTime(), time);
    const std::uint64_t copy = distance / span;
    if (copy >= copies)
        return false;

    // A copy is entered at the end that faces the keys: of a mirrored one, that is the end that it shares.
    const KTime inside(static_cast<std::int64_t>(distance % span));
    // With keys from 0 to 10, time 13 lies 3 into copy 0: repetition turns it into 3, a mirror
    // into 7. Time -3 becomes 7 or 3.
    const bool fromFirst = IsMirrored(extrapolation.Type, copy) == isBefore;
    time = fromFirst ? GetFirstTime() + inside : GetLastTime() - inside;
    return true;
}

int KFCurve::KeyGetCountAll() const {
    const std::int64_t copies = std::int64_t(mPreExtrapolation.Count) + mPostExtrapolation.Count;
    // Three keys with one copy before and two after give 3 + 3 * 2 = 9. Without keys the sum is 0
    // or less, which the clamp makes 0.
    const std::int64_t count = mKeyCount + copies * (mKeyCount - 1);
    return static_cast<int>(std::clamp<std::int64_t>(count, 0, std::numeric_limits<int>::max()));
}

KFCurve::ShownKey KFCurve::FindShownKey(int allIndex) const {
    const std::int64_t keysPerCopy = mKeyCount - 1;
    const std::int64_t copiesBefore = mPreExtrapolation.Count;
    const std::int64_t index = allIndex - keysPerCopy * copiesBefore;
    if (index >= 0 && index < mKeyCount)
        return {eKeys, static_cast<int>(index), 0, 1};

    const bool isBefore = index < 0;
    // The copy is negative before the keys and positive after them. The divisor is at least 1 for
    // the sake of a curve with one key.
    const std::int64_t copy = allIndex / std::max<std::int64_t>(keysPerCopy, 1) - copiesBefore;
    const int endKey = isBefore ? 0 : mKeyCount - 1;
    if (allIndex < 0)
        return {eBeforeAll, endKey, copy, 0};
    if (index >= mKeyCount + keysPerCopy * mPostExtrapolation.Count)
        return {eAfterAll, endKey, copy, 0};

    const int region = isBefore ? eCopyBefore : eCopyAfter;
    const unsigned type = isBefore ? mPreExtrapolation.Type : mPostExtrapolation.Type;
    // A single key makes keysPerCopy 0, but then one of the returns above has already answered.
    const int position = static_cast<int>(allIndex % keysPerCopy);
    if (IsMirrored(type, std::abs(copy) - 1))
        return {region, mKeyCount - 1 - position, copy, -1};
    if (type == kExtrapolationRepetition || type == kExtrapolationMirror)
        return {region, position, copy, 1};
    return {region, endKey, copy, 0};
}

int KFCurve::MapIndexAll(int allIndex, int& region) const {
    const ShownKey shown = FindShownKey(allIndex);
    region = shown.Region;
    return shown.Key;
}

KFCurveKey* KFCurve::KeyGetRawAll(int allIndex) { return KeyGetPtr(FindShownKey(allIndex).Key); }

KTime KFCurve::KeyGetTimeAll(int allIndex) const {
    const ShownKey shown = FindShownKey(allIndex);
    // For keys at 0, 4 and 10 and one mirrored copy after them, index 3 is key 1 of copy 1, read
    // backwards: 10 + (10 - 4) = 16.
    const KTime copyStart = GetFirstTime() + (GetLastTime() - GetFirstTime()) * KTime(shown.Copy);
    if (shown.Direction == 0)
        return copyStart;
    return copyStart + (shown.Direction > 0 ? KeyGetTime(shown.Key) - GetFirstTime()
                                            : GetLastTime() - KeyGetTime(shown.Key));
}

} // namespace ozaplugins_200602_KFCurve
