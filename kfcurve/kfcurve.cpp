#include "kfcurve/kfcurve.h"

#include "kfcurve/kfcurvedistances.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

namespace ozaplugins_200602_KFCurve {

KTime gsTimeEpsilon;
std::int32_t gRecordingMemory = 0;

namespace {

// What a block of keys and a step of the block table count, on every machine.
constexpr int kRecordedBlockBytes = 1024;
constexpr int kRecordedTableStepBytes = 256;

/// The block table grows by this many keys.
constexpr int kKeysPerTableStep = 2048;

void* AllocateRecorded(std::size_t size, std::int32_t recordedSize) {
    gRecordingMemory += recordedSize;
    void* memory = ozaplugins_200602::OzaSdkMalloc(size);
    return memory ? std::memset(memory, 0, size) : nullptr;
}

void FreeRecorded(void* memory, std::int32_t recordedSize) {
    if (memory)
        gRecordingMemory -= recordedSize;
    ozaplugins_200602::OzaSdkFree(memory);
}

void FreeTable(void* table, int keyCapacity) {
    FreeRecorded(table, keyCapacity / kKeysPerTableStep * kRecordedTableStepBytes);
}

int GetTableSteps(int keyCount) { return keyCount / kKeysPerTableStep + (keyCount % kKeysPerTableStep != 0); }

} // namespace

int GetRecordingMemory() { return gRecordingMemory; }

void* WatchMalloc(unsigned size) { return AllocateRecorded(size, static_cast<std::int32_t>(size)); }

void WatchFree(void* memory, unsigned size) { FreeRecorded(memory, static_cast<std::int32_t>(size)); }

// Life and settings.

KFCurve* KFCurveCreate() { return new KFCurve; }

KFCurve::KFCurve() : mCallbacks(4), mCallbackData(4) { gsTimeEpsilon.SetSecondDouble(0.00001); }

KFCurve::~KFCurve() {
    KeyClear();
    mCallbacksImmediate = true;
    mRecordsEvents = true;
    CallbackAddEvent(kCurveDestroyed, -1);
}

void KFCurve::Destroy(int) { delete this; }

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

// The key store.

KFCurve::KeyBlock** KFCurve::AllocateTable(int keyCount) {
    const int steps = GetTableSteps(keyCount);
    mKeyCapacity = steps * kKeysPerTableStep;
    return static_cast<KeyBlock**>(
        AllocateRecorded(GetBlockCapacity() * sizeof(KeyBlock*), steps * kRecordedTableStepBytes));
}

void KFCurve::FreeBlock(int block) {
    FreeRecorded(mBlocks[block], kRecordedBlockBytes);
    mBlocks[block] = nullptr;
}

void KFCurve::ReplaceTable(int keyCount) {
    KeyBlock** const oldTable = mBlocks;
    const int oldCapacity = mKeyCapacity;
    mBlocks = AllocateTable(keyCount);
    std::copy_n(oldTable, mLastBlock + 1, mBlocks);
    FreeTable(oldTable, oldCapacity);
}

void KFCurve::InitBuffers(int keyCount) {
    ForgetCandidate();
    if (keyCount <= 0)
        return;
    if (mKeyCapacity < keyCount)
        ReplaceTable(keyCount);
    while (mLastBlock < (keyCount - 1) / kKeysPerBlock)
        mBlocks[++mLastBlock] =
            static_cast<KeyBlock*>(AllocateRecorded(sizeof(KeyBlock), kRecordedBlockBytes));
}

void KFCurve::FreeStore() {
    for (int block = mLastBlock; block >= 0; --block)
        FreeBlock(block);
    FreeTable(mBlocks, mKeyCapacity);
    mBlocks = nullptr;
    mKeyCapacity = 0;
    mLastBlock = -1;
}

void KFCurve::KeyShrink() {
    if (mKeyCount == 0) {
        FreeStore();
        return;
    }
    while (mLastBlock > (mKeyCount - 1) / kKeysPerBlock)
        FreeBlock(mLastBlock--);

    // A table with only one step to spare stays, so that keys may come and go.
    if (mKeyCapacity / kKeysPerTableStep > mKeyCount / kKeysPerTableStep + 1)
        ReplaceTable(mKeyCount);
}

void KFCurve::KeyClear() {
    KFCurveModification modification(*this);
    ForgetCandidate();
    const int formerCount = mKeyCount;
    mKeyCount = 0;
    FreeStore();
    CallbackAddEvent(kCurveKeyRemoved, 0);
    CallbackAddEvent(kCurveKeyRemoved, formerCount);
}

void KFCurve::MoveKeys(int from, int to, int count) {
    // Pieces that cross no block border are moved at once, from the side that nothing is moved onto.
    while (count > 0) {
        if (to < from) {
            const int piece =
                std::min({count, kKeysPerBlock - from % kKeysPerBlock, kKeysPerBlock - to % kKeysPerBlock});
            std::copy_n(KeyGetPtr(from), piece, KeyGetPtr(to));
            from += piece;
            to += piece;
            count -= piece;
        } else {
            const int lastFrom = from + count - 1;
            const int lastTo = to + count - 1;
            const int piece = std::min({count, lastFrom % kKeysPerBlock + 1, lastTo % kKeysPerBlock + 1});
            const KFCurveKey* end = KeyGetPtr(lastFrom) + 1;
            std::copy_backward(end - piece, end, KeyGetPtr(lastTo) + 1);
            count -= piece;
        }
    }
}

void KFCurve::RemoveRange(int first, int last) {
    // Whole blocks between the ends of the gap go at once.
    const int firstFreed = first / kKeysPerBlock + 1;
    const int freedBlocks = std::max(0, (last + 1) / kKeysPerBlock - firstFreed);
    if (freedBlocks > 0) {
        for (int block = firstFreed; block < firstFreed + freedBlocks; ++block)
            FreeBlock(block);
        std::copy(mBlocks + firstFreed + freedBlocks, mBlocks + mLastBlock + 1, mBlocks + firstFreed);
        std::fill_n(mBlocks + mLastBlock + 1 - freedBlocks, freedBlocks, nullptr);
        mLastBlock -= freedBlocks;
        mKeyCount -= freedBlocks * kKeysPerBlock;
        last -= freedBlocks * kKeysPerBlock;
    }
    MoveKeys(last + 1, first, mKeyCount - last - 1);
    mKeyCount -= last + 1 - first;
}

bool KFCurve::CheckCurve() const {
    if (!mBlocks)
        return mLastBlock == -1 && mKeyCount == 0;
    if (mLastBlock == -1)
        return false;
    const int lastNeeded = std::max(mLastBlock, (mKeyCount - 1) / kKeysPerBlock);
    for (int block = 0; block < GetBlockCapacity(); ++block)
        if ((mBlocks[block] != nullptr) != (block <= lastNeeded))
            return false;
    return true;
}

// Finding keys.

int KFCurve::FindAtOrAfter(KTime time, int start) const {
    // Widen the step away from the start until the answer lies between low and high, then halve that span.
    // The keys before low are earlier than the time, those from high on are not.
    int low = 0;
    int high = mKeyCount;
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
    return next == 0 || next == mKeyCount ? next - 0.5 : next - 1 + GetSegmentPart(next - 1, time);
}

double KFCurve::GetSegmentPart(int index, KTime time) const {
    const KTime start = KeyGetTime(index);
    return static_cast<double>(GetTicksBetween(start, time)) / GetTicksBetween(start, KeyGetTime(index + 1));
}

// Adding and removing keys.

KFCurveKey& KFCurve::AppendSlot() {
    InitBuffers(mKeyCount + 1);
    return *KeyGetPtr(mKeyCount++) = KFCurveKey();
}

int KFCurve::KeyAdd(KTime time, const KFCurveKey& key, int* last) {
    // The key may be one of this curve, and be moved.
    KFCurveKey added = key;
    added.SetTime(time);

    InitBuffers(mKeyCount + 1);
    const int index = KeyFindAtOrAfter(time, last);
    if (IsKeyAt(index, time)) {
        KeySet(index, added);
        return index;
    }

    MoveKeys(index, index + 1, mKeyCount - index);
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
    const KFCurveKey& model = *KeyGetPtr(std::max(std::min(next, mKeyCount - 1) - 1, 0));
    return {static_cast<int>(model.GetInterpolation()), static_cast<int>(model.GetTangeantMode())};
}

int KFCurve::KeyInsert(KTime time, int* last) {
    if (mKeyCount == 0)
        return KeyAdd(time, last);
    const int index = KeyFindAtOrAfter(time, last);
    if (IsKeyAt(index, time))
        return index;
    if (time == kPlusInfinity)
        return mKeyCount - 1;
    const SegmentKind kind = GetSegmentKind(index);
    CandidateEvaluate(time, last);
    CandidateKey(last, kind.Interpolation, kind.TangeantMode, kContinuityInsert);
    return index;
}

int KFCurve::KeyInsertValue(KTime time, float value, int* last) {
    const int index = KeyFindAtOrAfter(time, last);
    const SegmentKind kind = mKeyCount > 0 ? GetSegmentKind(index) : SegmentKind{kCurveCubic, kTangeantAuto};
    CandidateSet(time, value);
    CandidateKey(last, kind.Interpolation, kind.TangeantMode, kContinuitySmooth, true);
    return index;
}

int KFCurve::KeyAppend(KTime time, const KFCurve* source, int sourceIndex) {
    KFCurveKey key = source->KeyGet(sourceIndex);
    key.SetTime(time);
    AppendSlot() = key;
    CallbackAddEvent(kCurveKeyAdded, mKeyCount - 1);
    return mKeyCount - 1;
}

int KFCurve::KeyAppendFast(KTime time, float value) {
    AppendSlot().Set(time, value, kCurveCubic, kTangeantAuto, 0.0f, 0.0f);
    IncrementUpdateId(1);
    return mKeyCount - 1;
}

bool KFCurve::KeyRemove(int index) {
    if (index < 0 || index >= mKeyCount)
        return false;
    KFCurveModification modification(*this);
    if (mKeyCount == 1)
        SetValue(KeyGetValue(0));

    // The tangent that arrives at the next key is stored in the key that goes.
    const KFCurveTangeantInfo nextLeft = GetArrivingTangeant(index + 1);
    RemoveRange(index, index);
    KeyRestoreLeftDerivativeInfo(index, nextLeft);
    CallbackAddEvent(kCurveKeyRemoved, index);
    return true;
}

// Whole keys.

KFCurveKey& KFCurve::GetSlotToSet(int index, int& eventType) {
    if (index < mKeyCount) {
        eventType = kCurveKeyReplaced;
        return *KeyGetPtr(index);
    }
    eventType = kCurveKeyAdded;
    return AppendSlot();
}

void KFCurve::TellOfSetKey(int eventType, int index) {
    // A new key is two changes: there is one more, and it has its values.
    if (eventType == kCurveKeyAdded)
        CallbackAddEvent(eventType, index);
    CallbackAddEvent(eventType, index);
}

bool KFCurve::KeySet(int index, const KFCurveKey& key) {
    ForgetCandidate();
    if (index >= 1 && !(KeyGetTime(index - 1) < key.GetTime()))
        return false;
    if (index < mKeyCount - 1 && !(key.GetTime() < KeyGetTime(index + 1)))
        return false;
    const KFCurveKey copy = key;
    int eventType;
    GetSlotToSet(index, eventType) = copy;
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
    GetSlotToSet(index, eventType)
        .Set(time, value, interpolation, tangeantMode, data0, data1, weightMode, weight0, weight1, velocity0,
             velocity1);
    TellOfSetKey(eventType, index);
}

void KFCurve::KeySetTCB(int index, KTime time, float value, float tension, float continuity, float bias) {
    int eventType;
    GetSlotToSet(index, eventType).SetTCB(time, value, tension, continuity, bias);
    TellOfSetKey(eventType, index);
}

// Changes and who hears of them.

void KFCurveEvent::Add(int type, int index) {
    Type |= type;
    ++Count;
    if (FirstIndex == -1 || index < FirstIndex)
        FirstIndex = index;
    if (index > LastIndex)
        LastIndex = index;
}

void KFCurve::CallbackAddEvent(int type, int index) {
    if (!mRecordsEvents)
        return;
    mPendingEvent.Add(type, index);
    IncrementUpdateId(type & kCurveDisplayChanged ? 0x10000 : 1);
    if (mCallbacksImmediate)
        DeliverEvents();
}

void KFCurve::DeliverEvents() {
    // A callback that changes the curve ends up here again; its changes wait for the loop below.
    if (mDeliveryIndex >= 0)
        return;
    while (mCallbacksImmediate && mPendingEvent.Count > 0) {
        KFCurveEvent event = mPendingEvent;
        mPendingEvent.Clear();
        for (mDeliveryIndex = 0; mDeliveryIndex < mCallbacks.GetCount(); ++mDeliveryIndex)
            mCallbacks[mDeliveryIndex](this, &event, mCallbackData[mDeliveryIndex]);
        mDeliveryIndex = -1;
    }
}

void KFCurve::CallbackEnable(bool enable) {
    if (enable == mCallbacksImmediate)
        return;
    mCallbacksImmediate = enable;
    if (enable)
        DeliverEvents();
}

void KFCurve::CallbackRegister(Callback callback, void* data) {
    mCallbacks.Add(callback);
    mCallbackData.Add(data);
}

void KFCurve::CallbackUnregister(Callback callback, void* data) {
    for (int index = mCallbacks.GetCount() - 1; index >= 0; --index) {
        if (mCallbacks[index] != callback || mCallbackData[index] != data)
            continue;
        mCallbacks.RemoveAt(index);
        mCallbackData.RemoveAt(index);
        // During a delivery, the registrations after the removed one still get their call.
        if (index <= mDeliveryIndex)
            --mDeliveryIndex;
        return;
    }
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
    ForgetCandidate();
    CallbackEnable(true);
}

void KFCurve::KeyModifyEnd(int keyCount) {
    mKeyCount = keyCount;
    KeyModifyEnd();
}

} // namespace ozaplugins_200602_KFCurve
