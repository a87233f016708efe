/*
 * Keeps the keys of a curve in order of time, finds them by a search that starts from a hint, and
 * reports changes to callbacks. An edit changes the key store first and then calls
 * CallbackAddEvent, which raises the update id and either delivers the event or merges it into a
 * pending one. Changes are held back inside KeyModifyBegin and KeyModifyEnd and while callbacks
 * run. A callback may destroy the curve, so code that goes on after an event must hold a
 * KFCurveWatch. Rarely needed state lives in mExtras, which comes and goes with its use.
 */
#include "kfcurve/kfcurve.h"

#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurvewatch.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace ozaplugins_200602_KFCurve {

KTime gsTimeEpsilon;

// Life and settings.

KFCurve* KFCurveCreate() { return new KFCurve; }

KFCurve::KFCurve() { gsTimeEpsilon.SetSecondDouble(0.00001); }

KFCurve::~KFCurve() {
    KFCurveWatch::TellOfEnd(this);
    mIsDying = true;
    if (!HasCallbacks())
        return;

    // The curve may be in the middle of a delivery, or of changes that were held back.
    mIsDelivering = false;
    // With no bracket open, KeyClear delivers the removal itself. Inside an open bracket the
    // removal stays pending and is joined with kCurveDestroyed below.
    KeyClear();
    KFCurveEvent event = TakePendingEvent();
    event.Add(kCurveDestroyed, -1);
    // Deliver drops its follow-up round while changes are held back; this lets callbacks still
    // hear what others change during the last event.
    mCallbacksImmediate = true;
    Deliver(event);
}

void KFCurve::Destroy(int) {
    // A callback that hears of the end may ask for it as well.
    if (!mIsDying)
        delete this;
}

void KFCurve::SetValue(float value) {
    mValue = value;
    CallbackAddEvent(kCurveValueChanged, -1);
}

void KFCurve::SetColor(const float* color) {
    if (color)
        std::copy_n(color, 3, mColor);
}

void KFCurve::SetExtrapolation(unsigned& setting, unsigned value) {
    setting = value;
    CallbackAddEvent(kCurveKeyAttributeChanged, -1);
}

void KFCurve::SetWasData(int wasData) {
    if (wasData == GetWasData())
        return;
    GetExtras().WasData = wasData;
    ReleaseUnusedExtras();
}

// What most curves lack.

KFCurve::Extras& KFCurve::GetExtras() {
    if (!mExtras)
        mExtras.reset(new Extras);
    if (mExtras)
        return *mExtras;

    // Without memory, what is written is lost.
    static Extras lost;
    // The record is shared by all curves, so it is reset on each call; otherwise one curve could
    // read what another wrote.
    return lost = Extras();
}

void KFCurve::ReleaseUnusedExtras() {
    // The record goes only when all four parts are back at their defaults. A reference from
    // GetExtras must not be used after this call.
    if (mExtras && !IsCandidate() && mExtras->PendingEvent.Count == 0 && mExtras->WasData == 0 &&
        mExtras->FurtherCallbacks.GetCount() == 0)
        mExtras.reset();
}

void KFCurve::SetCandidateTime(KTime time) {
    // Without a record the candidate time reads as plus infinity, so forgetting a candidate that
    // does not exist allocates nothing.
    if (time == CandidateGetTime())
        return;
    GetExtras().CandidateTime = time;
    ReleaseUnusedExtras();
}

// Room for keys.

bool KFCurve::InitBuffers(int keyCount) {
    ForgetCandidate();
    return mKeys.HasRoomFor(keyCount);
}

void KFCurve::KeyShrink() { mKeys.Resize(mKeyCount); }

void KFCurve::KeyClear() {
    KFCurveModification modification(*this);
    ForgetCandidate();
    const int formerCount = mKeyCount;
    mKeyCount = 0;
    mKeys.Resize(0);
    // Two removals, at 0 and at the former count, stretch the merged event over all keys: with 5
    // keys it spans 0 to 5.
    CallbackAddEvent(kCurveKeyRemoved, 0);
    CallbackAddEvent(kCurveKeyRemoved, formerCount);
}

void KFCurve::RemoveRange(int first, int last) {
    // Removing keys 3 to 5 of 10 moves the 4 keys from 6 onwards down to 3 and leaves 7.
    mKeys.Move(last + 1, first, mKeyCount - last - 1);
    mKeyCount -= last + 1 - first;
    // Keys come and go one by one; a span that went leaves no room behind.
    if (first < last)
        KeyShrink();
}

// Finding keys.

int KFCurve::FindAtOrAfter(KTime time, int start) const {
    // Widen the step away from the start until the answer lies between low and high, then halve that span.
    // The keys before low are earlier than the time, those from high on are not.
    int low = 0;
    int high = mKeyCount;
    // The start must be an existing key. From key 10 to an answer of 20 among 100 keys, the probes
    // are 11, 13, 17 and 25, which leaves 18 to 25 to be halved. A near answer thus costs few
    // steps, however many keys there are.
    if (KeyGetTime(start) < time) {
        low = start + 1;
        for (int step = 1; low + step <= high; step *= 2) {
            const int probe = low + step - 1;
            if (!(KeyGetTime(probe) < time)) {
                high = probe;
                break;
            }
            low = probe + 1;
        }
    } else {
        high = start;
        for (int step = 1; high - step >= low; step *= 2) {
            const int probe = high - step;
            if (KeyGetTime(probe) < time) {
                low = probe + 1;
                break;
            }
            high = probe;
        }
    }
    while (low < high) {
        const int middle = low + (high - low) / 2;
        if (KeyGetTime(middle) < time)
            low = middle + 1;
        else
            high = middle;
    }
    return low;
}

int KFCurve::KeyFindAtOrAfter(KTime time, int* last) const {
    if (mKeyCount == 0)
        return 0;
    int& hint = last ? *last : mSearchHint;
    // A hint may be out of date after keys were removed, or equal the count after a search past
    // the end. The return for an empty curve comes first because the clamp needs at least one key.
    const int start = std::clamp(hint, 0, mKeyCount - 1);
    const int next = FindAtOrAfter(time, start);

    // Between two keys, the next search begins at the one that this search came upon last.
    hint = next > start || IsKeyAt(next, time) ? next : std::max(next - 1, 0);
    return next;
}

double KFCurve::KeyFind(KTime time, int* last) const {
    const int next = KeyFindAtOrAfter(time, last);
    if (mKeyCount == 0)
        return -1.0;
    if (IsKeyAt(next, time))
        return next;
    // With keys at 10 and 20, time 15 finds next = 1 and gives 0 + 0.5.
    return next == 0 || next == mKeyCount ? next - 0.5 : next - 1 + GetSegmentPart(next - 1, time);
}

double KFCurve::GetSegmentPart(int index, KTime time) const {
    const KTime start = KeyGetTime(index);
    // Times strictly increase from key to key, so the divisor is not 0.
    return static_cast<double>(GetTicksBetween(start, time)) / GetTicksBetween(start, KeyGetTime(index + 1));
}

// Adding and removing keys.

KFCurveKey* KFCurve::AppendSlot() {
    if (!InitBuffers(mKeyCount + 1))
        return nullptr;
    // The key counts from here on, though no event tells of it; the caller fills it and raises the
    // event.
    KFCurveKey* slot = KeyGetPtr(mKeyCount++);
    *slot = KFCurveKey();
    return slot;
}

int KFCurve::KeyAdd(KTime time, const KFCurveKey& key, int* last) {
    // The key may be one of this curve, and be moved.
    KFCurveKey added = key;
    added.SetTime(time);

    ForgetCandidate();
    const int index = KeyFindAtOrAfter(time, last);
    if (IsKeyAt(index, time)) {
        KeySet(index, added);
        return index;
    }

    if (!InitBuffers(mKeyCount + 1))
        return -1;
    // Opens a gap by moving the later keys up by one. Room was secured before, so a failure leaves
    // the keys untouched.
    mKeys.Move(index, index + 1, mKeyCount - index);
    *KeyGetPtr(index) = added;
    ++mKeyCount;
    if (last)
        *last = index;
    CallbackAddEvent(kCurveKeyAdded, index);
    return index;
}

int KFCurve::KeyAdd(KTime time, int* last) {
    ForgetCandidate();
    KFCurveKey key;
    key.Set(time, Evaluate(time, last), kCurveCubic, kTangeantAuto, 0.0f, 0.0f);
    return KeyAdd(time, key, last);
}

int KFCurve::KeyAdd(KTime time, const KFCurve* source, int sourceIndex, int* last) {
    return KeyAdd(time, *source->KeyGetPtr(sourceIndex), last);
}

/// The kind of the segment that a new key before the given one divides.
KFCurve::SegmentKind KFCurve::GetSegmentKind(int next) const {
    // With 4 keys, next = 0 and 1 give key 0, and next = 4 gives key 2: past the end, the last
    // real segment is the model, not the last key. Needs at least one key.
    const KFCurveKey& model = *KeyGetPtr(std::max(std::min(next, mKeyCount - 1) - 1, 0));
    return {static_cast<int>(model.GetInterpolation()), static_cast<int>(model.GetTangeantMode())};
}

int KFCurve::KeyInsert(KTime time, int* last) {
    if (mKeyCount == 0)
        return KeyAdd(time, last);
    const int index = KeyFindAtOrAfter(time, last);
    if (IsKeyAt(index, time))
        return index;
    // A candidate at plus infinity means none, so no key could be made from it.
    if (time == kPlusInfinity)
        return mKeyCount - 1;
    const SegmentKind kind = GetSegmentKind(index);
    // Makes the curve's own value the candidate, so the key that CandidateKey adds lies on the
    // curve. Keys before it do not move, which keeps index right.
    CandidateEvaluate(time, last);
    return CandidateKey(last, kind.Interpolation, kind.TangeantMode, kContinuityInsert) ? index : -1;
}

int KFCurve::KeyInsertValue(KTime time, float value, int* last) {
    const int index = KeyFindAtOrAfter(time, last);
    const SegmentKind kind = mKeyCount > 0 ? GetSegmentKind(index) : SegmentKind{kCurveCubic, kTangeantAuto};
    CandidateSet(time, value);
    return CandidateKey(last, kind.Interpolation, kind.TangeantMode, kContinuitySmooth, true) ? index : -1;
}

int KFCurve::KeyAppend(KTime time, const KFCurve* source, int sourceIndex) {
    // Copied before AppendSlot, because the source may be this curve and making room may move its
    // keys.
    KFCurveKey key = source->KeyGet(sourceIndex);
    key.SetTime(time);
    KFCurveKey* slot = AppendSlot();
    if (!slot)
        return -1;
    *slot = key;
    const int index = mKeyCount - 1;
    CallbackAddEvent(kCurveKeyAdded, index);
    return index;
}

int KFCurve::KeyAppendFast(KTime time, float value) {
    KFCurveKey* slot = AppendSlot();
    if (!slot)
        return -1;
    slot->Set(time, value, kCurveCubic, kTangeantAuto, 0.0f, 0.0f);
    // Stands in for the event: whoever compares update ids still notices the key.
    IncrementUpdateId(1);
    return mKeyCount - 1;
}

bool KFCurve::KeyRemove(int index) {
    if (index < 0 || index >= mKeyCount)
        return false;
    KFCurveModification modification(*this);
    // The default value takes over from the last key. The bracket above joins this change and the
    // removal in one event.
    if (mKeyCount == 1)
        SetValue(KeyGetValue(0));

    // The tangent that arrives at the next key is stored in the key that goes.
    const KFCurveTangeantInfo nextLeft = GetArrivingTangeant(index + 1);
    RemoveRange(index, index);
    // The next key has moved down by one: removing key 2 reads the tangent of key 3 above and
    // gives it back to key 2 here.
    KeyRestoreLeftDerivativeInfo(index, nextLeft);
    CallbackAddEvent(kCurveKeyRemoved, index);
    return true;
}

// Whole keys.

KFCurveKey* KFCurve::GetSlotToSet(int index, int& eventType) {
    if (index < mKeyCount) {
        eventType = kCurveKeyReplaced;
        return KeyGetPtr(index);
    }
    eventType = kCurveKeyAdded;
    return AppendSlot();
}

void KFCurve::TellOfSetKey(int eventType, int index) {
    // A new key is two changes: there is one more, and it has its values.
    KFCurveWatch watch(this);
    if (eventType == kCurveKeyAdded)
        CallbackAddEvent(eventType, index);
    // A callback may have destroyed the curve on the first event.
    if (watch.IsAlive())
        CallbackAddEvent(eventType, index);
}

bool KFCurve::KeySet(int index, const KFCurveKey& key) {
    ForgetCandidate();
    // Equal times are refused too, on both sides, since times must strictly increase. The first
    // key has no earlier neighbour to compare with, and the last or an appended one no later
    // neighbour.
    if (index >= 1 && !(KeyGetTime(index - 1) < key.GetTime()))
        return false;
    if (index < mKeyCount - 1 && !(key.GetTime() < KeyGetTime(index + 1)))
        return false;
    const KFCurveKey copy = key;
    int eventType;
    KFCurveKey* slot = GetSlotToSet(index, eventType);
    if (!slot)
        return false;
    *slot = copy;
    TellOfSetKey(eventType, index);
    return true;
}

bool KFCurve::KeySet(int index, const KFCurve* source, int sourceIndex) {
    return KeySet(index, *source->KeyGetPtr(sourceIndex));
}

void KFCurve::KeySet(int index, KTime time, float value, unsigned interpolation, unsigned tangeantMode,
                     float data0, float data1, unsigned weightMode, float weight0, float weight1,
                     float velocity0, float velocity1) {
    int eventType;
    KFCurveKey* slot = GetSlotToSet(index, eventType);
    if (!slot)
        return;
    slot->Set(time, value, interpolation, tangeantMode, data0, data1, weightMode, weight0, weight1, velocity0,
              velocity1);
    TellOfSetKey(eventType, index);
}

void KFCurve::KeySetTCB(int index, KTime time, float value, float tension, float continuity, float bias) {
    int eventType;
    KFCurveKey* slot = GetSlotToSet(index, eventType);
    if (!slot)
        return;
    slot->SetTCB(time, value, tension, continuity, bias);
    TellOfSetKey(eventType, index);
}

// Changes and who hears of them.

void KFCurveEvent::Add(int type, int index) {
    // Types merge by their bits: a key added (0x810) and one removed (0x1010) give 0x1810. Indexes
    // 4, 2 and 7 give the span 2 to 7.
    Type |= type;
    ++Count;
    if (FirstIndex == -1 || index < FirstIndex)
        FirstIndex = index;
    if (index > LastIndex)
        LastIndex = index;
}

void KFCurve::CallbackAddEvent(int type, int index) {
    IncrementUpdateId(type & kCurveDisplayChanged ? 0x10000 : 1);
    // Held changes are collected even when nobody is registered yet.
    if (!mCallbacksImmediate || mIsDelivering) {
        GetExtras().PendingEvent.Add(type, index);
    } else if (HasCallbacks()) {
        KFCurveEvent event;
        event.Add(type, index);
        // The curve may be gone after this, so callers use only local values afterwards.
        Deliver(event);
    }
}

KFCurveEvent KFCurve::TakePendingEvent() {
    KFCurveEvent event;
    if (mExtras) {
        std::swap(event, mExtras->PendingEvent);
        ReleaseUnusedExtras();
    }
    return event;
}

void KFCurve::Deliver(KFCurveEvent event) {
    KFCurveWatch watch(this);
    mIsDelivering = true;
    while (event.Count > 0) {
        // Taken by value: a callback may register others, which can move the list, or destroy the
        // curve. In the latter case Deliver returns without touching a member again.
        const auto call = [&](const Registration registration) {
            if (registration.Function)
                registration.Function(this, &event, registration.Data);
            return watch.IsAlive();
        };
        if (!call(mFirstCallback))
            return;
        // Record and count are read anew each time, so a callback registered during the delivery
        // hears of the current event as well.
        for (int i = 0; mExtras && i < mExtras->FurtherCallbacks.GetCount(); ++i)
            if (!call(mExtras->FurtherCallbacks[i]))
                return;

        // What the callbacks have changed comes next, unless one of them holds changes back.
        event = mCallbacksImmediate ? TakePendingEvent() : KFCurveEvent();
    }
    mIsDelivering = false;
    RemoveUnregistered();
}

void KFCurve::CallbackEnable(bool enable) {
    if (enable == mCallbacksImmediate)
        return;
    mCallbacksImmediate = enable;
    // During a delivery, the loop in Deliver picks up the pending changes itself; starting another
    // one here would nest them.
    if (enable && !mIsDelivering)
        Deliver(TakePendingEvent());
}

void KFCurve::CallbackRegister(Callback callback, void* data) {
    // During a delivery a new callback goes to the end of the list even when the first place has
    // just become free, which keeps the order of registration.
    if (HasCallbacks() || mIsDelivering)
        GetExtras().FurtherCallbacks.Add({callback, data});
    else
        mFirstCallback = {callback, data};
}

void KFCurve::CallbackUnregister(Callback callback, void* data) {
    const auto remove = [&](Registration& registration) {
        const bool isWanted = registration.Function == callback && registration.Data == data;
        if (isWanted)
            registration.Function = nullptr;
        return isWanted;
    };
    bool isRemoved = false;
    // Goes from the newest to the oldest, with the first callback last: a pair registered twice
    // loses its later registration only. Clearing the function keeps the places unchanged for a
    // running delivery.
    for (int i = mExtras ? mExtras->FurtherCallbacks.GetCount() - 1 : -1; i >= 0 && !isRemoved; --i)
        isRemoved = remove(mExtras->FurtherCallbacks[i]);
    if (!isRemoved)
        remove(mFirstCallback);
    RemoveUnregistered();
}

/// During a delivery, which counts on the places of all registrations, this is left to its end.
void KFCurve::RemoveUnregistered() {
    if (mIsDelivering || !mExtras)
        return;
    KArrayTemplate<Registration>& further = mExtras->FurtherCallbacks;
    // Downwards, so that removing an entry does not shift those still to be looked at.
    for (int i = further.GetCount() - 1; i >= 0; --i)
        if (!further[i].Function)
            further.RemoveAt(i);
    // The oldest of the others moves up, so the order of calls stays the same.
    if (!mFirstCallback.Function && further.GetCount() > 0)
        mFirstCallback = further.RemoveAt(0);
    ReleaseUnusedExtras();
}

void KFCurve::KeyModifyBegin() {
    ++mModifyDepth;
    mCallbacksImmediate = false;
}

void KFCurve::KeyModifyBegin(int keyCount) {
    KeyModifyBegin();
    InitBuffers(keyCount);
}

void KFCurve::KeyModifyEnd() {
    if (--mModifyDepth > 0)
        return;
    // Keys may have been written in place, which does not touch the candidate, so it is dropped
    // here.
    ForgetCandidate();
    CallbackEnable(true);
}

void KFCurve::KeyModifyEnd(int keyCount) {
    // KeyModifyBegin does not report a failed reservation; the limit keeps the count within the
    // room that exists.
    mKeyCount = std::min(keyCount, mKeys.GetCapacity());
    KeyModifyEnd();
}

} // namespace ozaplugins_200602_KFCurve
